// What all samples have in common: times, flags, type.
#pragma once

#include <streams.h>

// Derived classes add the memory, its length and the reference count. Nothing here is locked, so
// one thread at a time should change a sample.
class CSampleBase : public IMediaSample
{
public:
    virtual ~CSampleBase() = default;
    HRESULT QueryInterface(REFIID id, void** out) override;

    HRESULT GetTime(REFERENCE_TIME* start, REFERENCE_TIME* end) override;
    HRESULT SetTime(REFERENCE_TIME* start, REFERENCE_TIME* end) override;
    // The flags are answered with S_OK or S_FALSE. Both are successes, so compare with S_OK
    // instead of using SUCCEEDED.
    HRESULT IsSyncPoint() override { return m_isSyncPoint ? S_OK : S_FALSE; }
    HRESULT SetSyncPoint(BOOL isSyncPoint) override;
    HRESULT IsPreroll() override { return m_isPreroll ? S_OK : S_FALSE; }
    HRESULT SetPreroll(BOOL isPreroll) override;
    HRESULT GetMediaType(AM_MEDIA_TYPE** type) override;
    HRESULT SetMediaType(AM_MEDIA_TYPE* type) override;
    HRESULT IsDiscontinuity() override { return m_isDiscontinuity ? S_OK : S_FALSE; }
    HRESULT SetDiscontinuity(BOOL discontinuity) override;
    HRESULT GetMediaTime(LONGLONG* start, LONGLONG* end) override;
    HRESULT SetMediaTime(LONGLONG* start, LONGLONG* end) override;

protected:
    // Marks a time that isn't set; 0 and negative times remain usable.
    static constexpr LONGLONG None = INT64_MIN;
    struct Range
    {
        LONGLONG start = None, end = None;
        void Set(const LONGLONG* newStart, const LONGLONG* newEnd);
        HRESULT Get(LONGLONG* outStart, LONGLONG* outEnd, HRESULT ifNone) const;
    };
    // To be called before a sample is used again, or it would carry the last user's times and
    // flags.
    void ResetProperties();

    Range m_time, m_mediaTime;
    bool m_isSyncPoint = false, m_isPreroll = false, m_isDiscontinuity = false;
    // Counts only while m_hasType is true.
    CMediaType m_type;
    bool m_hasType = false; // the sample changes the stream's type
};
