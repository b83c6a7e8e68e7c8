// Seeking of a filter, asked of the pin in front of it.
#include "DirectShow/Objects.h"

#include <cmath>

// The result argument has no name and stays untouched, so a caller must set it before the call and
// can't learn anything from it here. The pin is what later calls start from.
CPosPassThru::CPosPassThru(const wchar_t* name, IUnknown* outer, HRESULT*, IPin* input)
    : CUnknown(name, outer), m_pPin(input)
{
}

// The casts choose which of the two bases the caller gets. IDispatch is answered with the position
// interface, which derives from it, and what isn't known here goes to CUnknown.
HRESULT CPosPassThru::NonDelegatingQueryInterface(REFIID id, void** out)
{
    if (id == IMediaSeeking::iid)
        return GetInterface(static_cast<IMediaSeeking*>(this), out);
    if (id == IMediaPosition::iid || id == IDispatch::iid)
        return GetInterface(static_cast<IMediaPosition*>(this), out);
    return CUnknown::NonDelegatingQueryInterface(id, out);
}

// Finds the seeking interface of the pin that ours is connected to. It is looked up anew for each
// call, so a reconnection is followed without any state here. If the pin isn't connected or its
// peer has no seeking, out stays null and the failure is returned.
HRESULT CPosPassThru::GetPeerSeeking(IMediaSeeking** out)
{
    *out = nullptr;
    CComPtr<IPin> peer;
    const HRESULT hr = m_pPin->ConnectedTo(&peer);
    return SUCCEEDED(hr) ? peer->QueryInterface(out) : hr;
}

// Calls the method on the peer only if the lookup succeeded, since the pointer is null otherwise.
// A failed lookup becomes the answer itself.
template <class Method, class... Arguments>
static HRESULT Ask(HRESULT found, IMediaSeeking* peer, Method method, Arguments... arguments)
{
    return SUCCEEDED(found) ? (peer->*method)(arguments...) : found;
}
// Declares two locals and returns, so it has to be the whole body of a method. The comma before
// the arguments appears only when there are some. The peer's reference is dropped when the method
// returns.
#define PASS(method, ...)                                                                                              \
    CComPtr<IMediaSeeking> peer;                                                                                       \
    const HRESULT found = GetPeerSeeking(&peer);                                                                       \
    return Ask(found, peer, &IMediaSeeking::method __VA_OPT__(, ) __VA_ARGS__)

// Here and in the forwarding methods below, arguments go on unchecked: a null pointer is for the
// peer to judge, and its result comes back unchanged.
HRESULT CPosPassThru::GetCapabilities(DWORD* capabilities)
{
    PASS(GetCapabilities, capabilities);
}
HRESULT CPosPassThru::CheckCapabilities(DWORD* capabilities)
{
    PASS(CheckCapabilities, capabilities);
}
HRESULT CPosPassThru::IsFormatSupported(const GUID* format)
{
    PASS(IsFormatSupported, format);
}
HRESULT CPosPassThru::QueryPreferredFormat(GUID* format)
{
    PASS(QueryPreferredFormat, format);
}
HRESULT CPosPassThru::GetTimeFormat(GUID* format)
{
    PASS(GetTimeFormat, format);
}
HRESULT CPosPassThru::IsUsingTimeFormat(const GUID* format)
{
    PASS(IsUsingTimeFormat, format);
}
HRESULT CPosPassThru::SetTimeFormat(const GUID* format)
{
    PASS(SetTimeFormat, format);
}
HRESULT CPosPassThru::GetDuration(LONGLONG* duration)
{
    PASS(GetDuration, duration);
}
HRESULT CPosPassThru::GetStopPosition(LONGLONG* stop)
{
    PASS(GetStopPosition, stop);
}
HRESULT CPosPassThru::GetCurrentPosition(LONGLONG* current)
{
    PASS(GetCurrentPosition, current);
}
// A null format stands for the one in use, which the peer knows.
// CRendererPosPassThru::GetMediaTime relies on this.
HRESULT CPosPassThru::ConvertTimeFormat(LONGLONG* target, const GUID* targetFormat, LONGLONG source,
                                        const GUID* sourceFormat)
{
    PASS(ConvertTimeFormat, target, targetFormat, source, sourceFormat);
}
HRESULT CPosPassThru::SetPositions(LONGLONG* current, DWORD currentFlags, LONGLONG* stop, DWORD stopFlags)
{
    PASS(SetPositions, current, currentFlags, stop, stopFlags);
}
HRESULT CPosPassThru::GetPositions(LONGLONG* current, LONGLONG* stop)
{
    PASS(GetPositions, current, stop);
}
HRESULT CPosPassThru::GetAvailable(LONGLONG* earliest, LONGLONG* latest)
{
    PASS(GetAvailable, earliest, latest);
}
HRESULT CPosPassThru::SetRate(double rate)
{
    PASS(SetRate, rate);
}
HRESULT CPosPassThru::GetRate(double* rate)
{
    PASS(GetRate, rate);
}
HRESULT CPosPassThru::GetPreroll(LONGLONG* preroll)
{
    PASS(GetPreroll, preroll);
}

// Automation is never used: the position interface is called directly.
HRESULT CPosPassThru::GetTypeInfoCount(UINT* count)
{
    // Zero says that there is no type information, which fits the three methods below that aren't
    // implemented.
    if (!count)
        return E_POINTER;
    *count = 0;
    return S_OK;
}
HRESULT CPosPassThru::GetTypeInfo(UINT, LCID, ITypeInfo**)
{
    return E_NOTIMPL;
}
HRESULT CPosPassThru::GetIDsOfNames(REFIID, LPOLESTR*, UINT, LCID, DISPID*)
{
    return E_NOTIMPL;
}
HRESULT CPosPassThru::Invoke(DISPID, REFIID, LCID, WORD, DISPPARAMS*, VARIANT*, EXCEPINFO*, UINT*)
{
    return E_NOTIMPL;
}

// The position interface counts in seconds and stands on the seeking interface.
static constexpr double UnitsPerSecond = 10'000'000;
// Runs one of the seeking getters and turns its units of 100 ns into seconds: 25,000,000 becomes
// 2.5. If the getter fails, the caller's value is left as it was.
template <class Getter> static HRESULT GetSeconds(double* seconds, Getter get)
{
    if (!seconds)
        return E_POINTER;
    LONGLONG time = 0;
    const HRESULT hr = get(&time);
    if (SUCCEEDED(hr))
        *seconds = static_cast<double>(time) / UnitsPerSecond;
    return hr;
}
// Rounds to the nearest unit instead of cutting off: 1.23456789 seconds are 12,345,678.9 units and
// become 12,345,679.
static LONGLONG FromSeconds(double seconds)
{
    return std::llround(seconds * UnitsPerSecond);
}

HRESULT CPosPassThru::get_Duration(double* seconds)
{
    return GetSeconds(seconds, [&](LONGLONG* time) { return GetDuration(time); });
}
HRESULT CPosPassThru::get_CurrentPosition(double* seconds)
{
    return GetSeconds(seconds, [&](LONGLONG* time) { return GetCurrentPosition(time); });
}
HRESULT CPosPassThru::get_StopTime(double* seconds)
{
    return GetSeconds(seconds, [&](LONGLONG* time) { return GetStopPosition(time); });
}
HRESULT CPosPassThru::get_PrerollTime(double* seconds)
{
    return GetSeconds(seconds, [&](LONGLONG* time) { return GetPreroll(time); });
}
// Moves only the current position; the stop position has no pointer and a flag that leaves it
// alone. The time is a local variable because SetPositions takes a pointer it may write through.
HRESULT CPosPassThru::put_CurrentPosition(double seconds)
{
    LONGLONG time = FromSeconds(seconds);
    return SetPositions(&time, AM_SEEKING_AbsolutePositioning, nullptr, AM_SEEKING_NoPositioning);
}
// The mirror image: only the stop position changes, and playback stays where it is.
HRESULT CPosPassThru::put_StopTime(double seconds)
{
    LONGLONG time = FromSeconds(seconds);
    return SetPositions(nullptr, AM_SEEKING_NoPositioning, &time, AM_SEEKING_AbsolutePositioning);
}
HRESULT CPosPassThru::put_PrerollTime(double)
{
    return E_NOTIMPL;
}
HRESULT CPosPassThru::put_Rate(double rate)
{
    return SetRate(rate);
}
HRESULT CPosPassThru::get_Rate(double* rate)
{
    return GetRate(rate);
}
HRESULT CPosPassThru::CanSeekForward(LONG* can)
{
    if (!can)
        return E_POINTER;
    // The value goes in as the question and may come back with fewer bits, so it is set afresh for
    // each call. Only S_OK counts as yes. S_FALSE and failures, such as an unconnected pin, give
    // 0, and the method itself still succeeds.
    DWORD capabilities = AM_SEEKING_CanSeekForwards;
    *can = CheckCapabilities(&capabilities) == S_OK ? -1 : 0; // an automation truth
    return S_OK;
}
HRESULT CPosPassThru::CanSeekBackward(LONG* can)
{
    if (!can)
        return E_POINTER;
    DWORD capabilities = AM_SEEKING_CanSeekBackwards;
    *can = CheckCapabilities(&capabilities) == S_OK ? -1 : 0;
    return S_OK;
}
// No position is kept in this class, so there is nothing to report. The renderer's class below
// keeps one.
HRESULT CPosPassThru::GetMediaTime(LONGLONG*, LONGLONG*)
{
    return E_FAIL;
}

// ------------------------------------------------------------------------------------------- renderers know a position
HRESULT CRendererPosPassThru::RegisterMediaTime(IMediaSample* sample)
{
    if (!sample)
        return E_POINTER;
    // The sample's stream times are registered, not the media times it may also carry. A sample
    // without an end still succeeds in GetTime and is registered; one without any time leaves the
    // last position in place.
    LONGLONG start = 0, end = 0;
    const HRESULT hr = sample->GetTime(&start, &end);
    return SUCCEEDED(hr) ? RegisterMediaTime(start, end) : hr;
}
HRESULT CRendererPosPassThru::RegisterMediaTime(LONGLONG start, LONGLONG end)
{
    // The pair and the flag change under one lock, so that GetMediaTime can't mix the start of one
    // sample with the end of another.
    CAutoLock lock(&m_PositionLock);
    m_StartMedia = start;
    m_EndMedia = end;
    m_bReset = false;
    return S_OK;
}
HRESULT CRendererPosPassThru::GetMediaTime(LONGLONG* start, LONGLONG* end)
{
    if (!start)
        return E_POINTER;
    LONGLONG startMedia, endMedia;
    {
        CAutoLock lock(&m_PositionLock);
        // Until something is registered after a reset, there is no position, and the zeros in the
        // fields must not pass for one.
        if (m_bReset)
            return E_FAIL;
        startMedia = m_StartMedia;
        endMedia = m_EndMedia;
    }
    // To the format that is in use: it may have to be asked upstream, so no lock is held.
    HRESULT hr = ConvertTimeFormat(start, nullptr, startMedia, &TIME_FORMAT_MEDIA_TIME);
    // The end is optional. If its conversion fails, the start has already been written.
    if (SUCCEEDED(hr) && end)
        hr = ConvertTimeFormat(end, nullptr, endMedia, &TIME_FORMAT_MEDIA_TIME);
    return hr;
}
// The flag, not the zeros, marks the position as unknown: 0 is also a valid time.
HRESULT CRendererPosPassThru::ResetMediaTime()
{
    CAutoLock lock(&m_PositionLock);
    m_StartMedia = m_EndMedia = 0;
    m_bReset = true;
    return S_OK;
}
// Puts the position at the stop time once the stream has ended, so that it doesn't stay at the
// start of the last sample. With a stop at 50,000,000, start and end both become 50,000,000. If
// nothing was registered since the last reset, it fails and changes nothing.
HRESULT CRendererPosPassThru::EOS()
{
    {
        CAutoLock lock(&m_PositionLock);
        if (m_bReset)
            return E_FAIL;
    }
    // Asked after the lock is released, because the question goes upstream.
    LONGLONG stop = 0;
    const HRESULT hr = GetStopPosition(&stop);
    return SUCCEEDED(hr) ? RegisterMediaTime(stop, stop) : hr;
}
