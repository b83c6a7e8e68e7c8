// The transcoder manager and the transcoders that it creates.
//
// A client creates the manager by its class id, asks it for a transcoder by key, adds sources and sets options on the
// transcoder's items and starts it; the call returns at once.
#pragma once

#include "KMTEvents.h"
#include "KMTItems.h"
#include "KMTOptions.h"
#include "KMTProgress.h"

inline constexpr CLSID CLSID_KMTranscoderManager = "{75B9BD92-280E-4B7F-9DB2-70AF704A7A14}"_guid;
// The same manager, made by the DLL host. That is a thread of this process, so it keeps no crash away from the client.
inline constexpr CLSID CLSID_KMTranscoderManager_OutOfProcess = "{83BC4D85-C6F4-46D5-81BC-73F90417D827}"_guid;

// Transcoders

inline constexpr wchar_t KMT_TRANSCODERID_LIST[] = L"KMT.TranscoderId.List..{C39BCCFF-1BBB-4c4f-830E-B7359F1D32AF}";
inline constexpr wchar_t KMT_TRANSCODERID_BDTOFILE[] =
    L"KMT.TranscoderId.BdToFile..{40CD3572-130F-45F7-8557-4AC5010B1D96}";
inline constexpr wchar_t KMT_TRANSCODERID_DVDTOFILE[] =
    L"KMT.TranscoderId.DvdToFile..{BF73B917-6BEB-4D03-9E3F-6EC8C5CE4996}";
inline constexpr wchar_t KMT_TRANSCODERID_FILE[] = L"KMT.TranscoderId.File..{3E857FFE-9C32-4BC5-A1A7-016B2C4926EB}";
inline constexpr wchar_t KMT_TRANSCODERID_AUDIOCD[] =
    L"KMT.TranscoderId.AudioCd..{0172FF09-838B-47cc-BD28-FAA4FF3DC1AD}";
inline constexpr wchar_t KMT_TRANSCODERID_TIMELINE[] =
    L"KMT.TranscoderId.Timeline..{1DEEF8A5-F0C0-4179-ADD4-11DAD26F5E87}";
inline constexpr wchar_t KMT_TRANSCODERID_FILESPLIT[] =
    L"KMT.TranscoderId.FileSplit..{DAB056B5-52AC-4EC9-B858-D820035CC37F}";
inline constexpr wchar_t KMT_TRANSCODERID_DVDTODVD[] =
    L"KMT.TranscoderId.DvdToDvd..{FE5CDA7D-A153-43b8-B933-9C981FDF7019}";
inline constexpr wchar_t KMT_TRANSCODERID_DVDANALYSIS[] =
    L"KMT.TranscoderId.DvdAnalysis..{49364807-0457-46DE-93DF-045790C8A070}";
inline constexpr wchar_t KMT_TRANSCODERID_FILEANALYSIS[] =
    L"KMT.TranscoderId.FileAnalysis..{B9FACCA1-63F9-4AAD-9808-193F49CBAC85}";

// The configurators that a transcoder offers: KMT_CONFIGURATOR_… with the interfaces of KMTItems.h.
struct IKMTranscoderSource : IUnknown
{
    static constexpr IID iid = "{D0CB4D5A-5A7C-41FB-9C61-D0302C571192}"_guid;
    virtual HRESULT GetConfiguratorCount(LONG* pCount) = 0;
    virtual HRESULT GetConfiguratorName(LONG index, BSTR* pName) = 0;
    // VT_UNKNOWN.
    virtual HRESULT GetConfigurator(BSTR name, VARIANT* pConfigurator) = 0;
};

struct IKMTranscoderTarget : IUnknown
{
    static constexpr IID iid = "{7CF4C6F1-1BD2-4ADB-B3DE-D4B8302297D7}"_guid;
    virtual HRESULT GetConfiguratorCount(LONG* pCount) = 0;
    virtual HRESULT GetConfiguratorName(LONG index, BSTR* pName) = 0;
    // VT_UNKNOWN.
    virtual HRESULT GetConfigurator(BSTR name, VARIANT* pConfigurator) = 0;
};

// It runs its jobs one after another. For several at once, or to cancel a single one, give each its own transcoder.
struct IKMTranscoder : IUnknown
{
    static constexpr IID iid = "{B1B358A4-1715-44BE-BF16-4B4EC9E59CD8}"_guid;
    virtual HRESULT GetOptions(IKMTranscoderOptions** ppOptions) = 0;
    virtual HRESULT GetSource(IKMTranscoderSource** ppSource) = 0;
    virtual HRESULT GetTarget(IKMTranscoderTarget** ppTarget) = 0;
    virtual HRESULT GetItemConfigurator(IKMTranscoderItemConfigurator** ppRoot) = 0;
    // The context may be null.
    virtual HRESULT Subscribe(IKMCFEventHandler* pHandler, IKMCFEventContext* pContext,
                              IKMCFEventSubscription** ppSubscription) = 0;
    // Returns at once. Every used item needs a target folder, an absolute output name or an output stream; without, the
    // start fails (files: E_FAIL, video discs: E_POINTER). Beside an absolute name a video disc wants the folder, too:
    // an empty text is enough.
    virtual HRESULT StartTranscoder() = 0;
    // Returns once the jobs have ended, and with them the callbacks that are open: so don't cancel on the thread on
    // which a callback waits for an answer, such as that of a window. A callback may cancel itself.
    virtual HRESULT CancelTranscoder() = 0;
    virtual HRESULT CanPause(VARIANT_BOOL* pCanPause) = 0;
    // E_UNEXPECTED, and no effect, while the running job can't pause. A list never can: all four are E_NOTIMPL.
    virtual HRESULT Pause() = 0;
    virtual HRESULT IsPaused(VARIANT_BOOL* pPaused) = 0;
    virtual HRESULT Resume() = 0;
    virtual HRESULT GetProgress(IKMTranscoderProgress** ppRoot) = 0;
};

// For clients made before transcoders could pause.
struct IKMTranscoderOld : IUnknown
{
    static constexpr IID iid = "{2557D86B-509D-45A3-8A04-F6C7CD021C65}"_guid;
    virtual HRESULT GetOptions(IKMTranscoderOptions** ppOptions) = 0;
    virtual HRESULT GetSource(IKMTranscoderSource** ppSource) = 0;
    virtual HRESULT GetTarget(IKMTranscoderTarget** ppTarget) = 0;
    virtual HRESULT GetItemConfigurator(IKMTranscoderItemConfigurator** ppRoot) = 0;
    virtual HRESULT Subscribe(IKMCFEventHandler* pHandler, IKMCFEventContext* pContext,
                              IKMCFEventSubscription** ppSubscription) = 0;
    virtual HRESULT StartTranscoder() = 0;
    virtual HRESULT CancelTranscoder() = 0;
    virtual HRESULT GetProgress(IKMTranscoderProgress** ppRoot) = 0;
};

struct IKMTranscoderManager : IUnknown
{
    static constexpr IID iid = "{8A7C90E7-1027-41CE-899D-917A2623E315}"_guid;
    // LANGID of the engine's texts, for the whole process.
    virtual HRESULT SetLanguage(USHORT language) = 0;
    virtual HRESULT GetTranscoderCount(LONG* pCount) = 0;
    virtual HRESULT GetTranscoderId(LONG index, BSTR* pKey) = 0;
    virtual HRESULT CreateTranscoder(BSTR key, IKMTranscoder** ppTranscoder) = 0;
};

// What a running job asks of its transcoder. Not a COM interface: it stays inside the engine.
struct IKMTranscoderController
{
    // Both give the event's result when the answer of CanPause changes, else the number of reasons not to pause.
    virtual LONG PreventPause() = 0;
    virtual LONG AllowPause() = 0;
    virtual bool IsAbortRequested() = 0;
    virtual bool IsPauseRequested() = 0;
    virtual void WaitForResume() = 0;
    virtual HANDLE GetAbortEvent() { return nullptr; } // null: it must be asked now and then

protected:
    ~IKMTranscoderController() = default;
};
