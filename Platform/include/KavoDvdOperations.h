// What an opened video DVD does by itself: analysing its pictures, and writing a smaller copy. One at a time.
//
// A start returns at once. The end is told to the callback before the running flag turns false. Aborting, pausing and
// resuming may be repeated, also after the end. The last call answers how the run has ended.
#pragma once

#include <KavoVideoDiscs.h>

struct IKMVideoDvdAnalysis : IUnknown
{
    static constexpr IID iid = "{0C9D16AA-8AE0-48A5-9874-EFA6B582029E}"_guid;
    virtual HRESULT StartAnalysis(VARIANT_BOOL fast, IKMVideoDvdProgressCallback* callback) = 0;
    virtual HRESULT AbortAnalysis() = 0;
    virtual HRESULT PauseAnalysis() = 0;
    virtual HRESULT ResumeAnalysis() = 0;
    virtual HRESULT IsAnalysisRunning(VARIANT_BOOL* running) = 0;
    virtual HRESULT PostProcessAnalysis() = 0; // the video streams' items get the results
};

// From StartRecompilation: the folder can't be written to, has a VIDEO_TS, or lies in that of the source.
inline constexpr HRESULT VIDEODVD_E_BAD_TARGET = static_cast<HRESULT>(0x80040D01);

struct IKMVideoDvdRecompilation : IUnknown
{
    static constexpr IID iid = "{13401CCF-7232-4CC5-BFBF-212A16FDE1C0}"_guid;
    virtual HRESULT StartRecompilation(BSTR folder, IKMVideoDvdProgressCallback* callback) = 0;
    virtual HRESULT AbortRecompilation() = 0;
    virtual HRESULT PauseRecompilation() = 0;
    virtual HRESULT ResumeRecompilation() = 0;
    virtual HRESULT IsRecompilationRunning(VARIANT_BOOL* running) = 0;
    virtual HRESULT FinishRecompilation() = 0;
};

enum VideoDvdSetting : LONG
{
    VideoDvdSetting_Threads = 0,
    VideoDvdSetting_QualityFocus = 1, // 0 none, 1 main movie, 2 extra titles
    VideoDvdSetting_Puo = 3,
    VideoDvdSetting_LayerBreak = 4,
    VideoDvdSetting_AecMode = 5, // 0 none, 1 smooth, 2 smooth max, 3 sharp, 4 sharp max
    VideoDvdSetting_TargetSize = 6,
    VideoDvdSetting_SplitSize = 7,
    VideoDvdSetting_KeepMenus = 8,
};
// The settings of recompilations that start later.
struct IKMVideoDvdConfig : IUnknown
{
    static constexpr IID iid = "{1196FDE9-4C80-4617-A3DE-147746B37DF3}"_guid;
    KAVO_SLOT(3)
    virtual HRESULT SetProperty(LONG id, VARIANT value) = 0;
    virtual HRESULT put_ItemChangeCallback(IKMVideoDvdItemChangeCallback* callback) = 0;
};
