// Which IMediaSeeking of a graph tells and takes the positions of its source.
#pragma once

#include <atlbase.h>
#include <dshow.h>

#include <string>

// The first filter that has the class or the name; GUID_NULL and an empty name match none.
CComPtr<IBaseFilter> FindFilterByClsidOrName(IFilterGraph* pGraph, REFCLSID clsid, const std::wstring& name);
// Of the sound output of the filter with that class, with that name, or of a known source; else the graph's own.
CComPtr<IMediaSeeking> GetAudioMediaSeeking(IFilterGraph* pGraph, REFCLSID clsid = GUID_NULL,
                                            const std::wstring& name = {});
// Of the picture output of a known source; else null.
CComPtr<IMediaSeeking> GetVideoMediaSeeking(IFilterGraph* pGraph);
