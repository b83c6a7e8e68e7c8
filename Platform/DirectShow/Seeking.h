// IMediaSeeking, where media time is the only format and the rate is always 1.
#pragma once

#include <streams.h>

class CMediaTimeSeeking : public IMediaSeeking
{
public:
    HRESULT CheckCapabilities(DWORD* capabilities) override;
    HRESULT IsFormatSupported(const GUID* format) override;
    HRESULT QueryPreferredFormat(GUID* format) override;
    HRESULT GetTimeFormat(GUID* format) override;
    HRESULT IsUsingTimeFormat(const GUID* format) override;
    HRESULT SetTimeFormat(const GUID* format) override;
    HRESULT ConvertTimeFormat(LONGLONG* target, const GUID* targetFormat, LONGLONG source,
                              const GUID* sourceFormat) override;
    HRESULT GetPositions(LONGLONG* current, LONGLONG* stop) override;
    HRESULT GetAvailable(LONGLONG* earliest, LONGLONG* latest) override;
    HRESULT SetRate(double rate) override;
    HRESULT GetRate(double* rate) override;
    HRESULT GetPreroll(LONGLONG* preroll) override;
};

// Stands for several others: seeks go to all of them, questions to the first that answers.
class CSeekingGroup : public CMediaTimeSeeking
{
public:
    HRESULT GetCapabilities(DWORD* capabilities) override;
    HRESULT GetDuration(LONGLONG* duration) override;
    HRESULT GetStopPosition(LONGLONG* stop) override;
    HRESULT GetCurrentPosition(LONGLONG* current) override;
    HRESULT SetPositions(LONGLONG* current, DWORD currentFlags, LONGLONG* stop, DWORD stopFlags) override;

protected:
    using List = std::vector<CComPtr<IMediaSeeking>>;
    virtual List GetSeekings() = 0; // may throw

    static HRESULT FirstAnswer(const List& list, HRESULT (IMediaSeeking::*question)(LONGLONG*), LONGLONG* answer);
};
