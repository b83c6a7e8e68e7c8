// The items of the list: their root, and the three configurators through which a client adds them.
#pragma once

#include "KMTTranscoder/TranscoderList/ListWorker.h"
#include "Runtime/LockedValue.h"

// A run takes its items when it begins; the object's lock guards what it takes.
class CListSources : public CKMItemConfiguratorBase,
                     public IKMTranscoderConfiguratorSourceFilesList,
                     public IKMTranscoderConfiguratorSourceAudioCd,
                     public IKMTranscoderConfiguratorTimeline
{
public:
    HRESULT FinalConstruct();

    HRESULT GetChild(BSTR name, IKMTranscoderItemConfigurator** ppChild) override;

    // Tracks count as files.
    HRESULT GetFilesCount(LONG* pCount) override { return GetCount(Kind::File, pCount); }
    HRESULT GetFile(LONG index, BSTR* pUri) override;
    HRESULT AddFile(LONG lInsertBefore, BSTR bstrUri) override;
    HRESULT RemoveFile(LONG index) override;

    HRESULT SetCdRipDiscAccess(IUnknown* pDiscAccess) override;
    HRESULT SetMetaDataFromSource(IUnknown* pSource) override { return TakeMetaDataFromSource(pSource, true); }
    HRESULT MergeMetaDataFromSource(IUnknown* pSource) override { return TakeMetaDataFromSource(pSource, false); }
    HRESULT RefreshMetaDataFromDisc() override;

    HRESULT GetTimelinesCount(LONG* pCount) override { return GetCount(Kind::Timeline, pCount); }
    HRESULT GetTimelineName(LONG index, BSTR* pName) override;
    HRESULT AddTimeline(LONG lInsertBefore, IUnknown* pTimelineStream) override;
    HRESULT RemoveTimeline(LONG index) override { return RemoveItem(Kind::Timeline, index); }
    HRESULT SetKaeEffectsBasePath(BSTR path) override;
    HRESULT SetAutoRotation(VARIANT_BOOL) override { return E_NOTIMPL; }

protected:
    HRESULT GetDrivePath(BSTR* pPath) const { return m_bstrDrivePath.Get().CopyTo(pPath); }
    HRESULT SetDrivePath(BSTR path);
    std::vector<ListItem> GetItems();

    CComPtr<CTranscoderProgress> m_pRootProgress;
    CLockedValue<CComPtr<IKMCdRipDiscAccess>> m_pCdRipDiscAccess;

private:
    using Kind = CKMTranscoderItemConfigurator::Kind;

    CComPtr<CKMTranscoderItemConfigurator> GetItem(LONG place) const
    {
        return GetChildAs<CKMTranscoderItemConfigurator>(place);
    }
    HRESULT GetCount(Kind kind, LONG* pCount) const;
    // Where the index-th item of a kind stands among all items; -1 when there is none.
    LONG FindPlace(Kind kind, LONG index) const;
    // The same, but -1 as the index is the end of the list.
    LONG FindInsertPlace(Kind kind, LONG insertBefore);
    HRESULT RemoveItem(Kind kind, LONG index);
    std::vector<CComPtr<CKMTranscoderItemConfigurator>> GetTracks() const;

    std::wstring MakeName(const wchar_t* format);

    HRESULT LoadCdRipDiscAccess(IUnknown* pDiscAccess);
    HRESULT ReadDiscMetaData(IKMCdRipDiscAccess* pDiscAccess);
    HRESULT AddTracks(IKMCdRipDiscAccess* pDiscAccess);
    void RemoveAudioCdItems();
    HRESULT TakeMetaDataFromSource(IUnknown* pSource, bool replace);
    // Passes the result on; a failure gives the root this code, unless it has one.
    HRESULT Report(HRESULT hr, KMT_Error code);

    // Numbers files and timelines, refused ones too.
    KMRuntimeLogger::CRuntimeLoggerWatchedVariable<LONGLONG> m_llId{
        0, L"m_llId", KMRuntimeLogger::Severity::Trace, L"KMTTranscoder", this, L"CKMTranscoderList"};
    CLockedValue<CComBSTR> m_bstrDrivePath, m_bstrKaeEffectsBasePath;
};
