/*
 * Answers seeking questions for objects that know only media time, and joins several such objects
 * into one. The base class settles formats, rate and preroll by itself and builds its other
 * answers on the virtual getters for capabilities, duration and positions, which derived classes
 * supply. The group supplies these by fetching its members anew through GetSeekings for each call,
 * so it stores no list and no position. Guarded surrounds that work because fetching the list may
 * throw.
 */
#include "DirectShow/Seeking.h"

HRESULT CMediaTimeSeeking::CheckCapabilities(DWORD* capabilities)
{
    if (!capabilities)
        return E_POINTER;
    // The argument is both question and answer, so the question is saved first. Asking for
    // forwards and backwards where only forwards is present leaves forwards and gives S_FALSE;
    // with neither present it is E_FAIL. Asking for nothing gives S_OK.
    const DWORD asked = *capabilities;
    DWORD present = 0;
    const HRESULT hr = GetCapabilities(&present);
    *capabilities = SUCCEEDED(hr) ? asked & present : 0;
    if (FAILED(hr))
        return hr;
    return *capabilities == asked ? S_OK : *capabilities ? S_FALSE : E_FAIL;
}
HRESULT CMediaTimeSeeking::IsFormatSupported(const GUID* format)
{
    if (!format)
        return E_POINTER;
    return *format == TIME_FORMAT_MEDIA_TIME ? S_OK : S_FALSE;
}
HRESULT CMediaTimeSeeking::QueryPreferredFormat(GUID* format)
{
    return GetTimeFormat(format);
}
HRESULT CMediaTimeSeeking::GetTimeFormat(GUID* format)
{
    if (!format)
        return E_POINTER;
    *format = TIME_FORMAT_MEDIA_TIME;
    return S_OK;
}
HRESULT CMediaTimeSeeking::IsUsingTimeFormat(const GUID* format)
{
    return IsFormatSupported(format);
}
HRESULT CMediaTimeSeeking::SetTimeFormat(const GUID* format)
{
    const HRESULT hr = IsFormatSupported(format);
    // S_FALSE would look like success to a caller who tests with SUCCEEDED, so an unknown format
    // becomes an error here. E_POINTER for null passes through.
    return hr == S_FALSE ? E_INVALIDARG : hr;
}
HRESULT CMediaTimeSeeking::ConvertTimeFormat(LONGLONG* target, const GUID* targetFormat, LONGLONG source,
                                             const GUID* sourceFormat)
{
    if (!target)
        return E_POINTER;
    // With one format there is nothing to calculate. Both sides are only checked, and the target
    // isn't written if either is foreign.
    for (const GUID* format : {targetFormat, sourceFormat}) // null: the one in use
    {
        if (format && *format != TIME_FORMAT_MEDIA_TIME)
            return E_INVALIDARG;
    }
    *target = source;
    return S_OK;
}
HRESULT CMediaTimeSeeking::GetPositions(LONGLONG* current, LONGLONG* stop)
{
    // Either pointer may be null and is then skipped. If the current position fails, the stop
    // position isn't asked for.
    const HRESULT hr = current ? GetCurrentPosition(current) : S_OK;
    return SUCCEEDED(hr) && stop ? GetStopPosition(stop) : hr;
}
HRESULT CMediaTimeSeeking::GetAvailable(LONGLONG* earliest, LONGLONG* latest)
{
    if (earliest)
        *earliest = 0;
    // The whole length counts as available, from 0 to the duration.
    return latest ? GetDuration(latest) : S_OK;
}
HRESULT CMediaTimeSeeking::SetRate(double rate)
{
    return rate == 1 ? S_OK : E_INVALIDARG;
}
HRESULT CMediaTimeSeeking::GetRate(double* rate)
{
    if (!rate)
        return E_POINTER;
    *rate = 1;
    return S_OK;
}
HRESULT CMediaTimeSeeking::GetPreroll(LONGLONG* preroll)
{
    if (!preroll)
        return E_POINTER;
    *preroll = 0;
    return S_OK;
}

// ----------------------------------------------------------------------------------------------------------- the group
HRESULT CSeekingGroup::FirstAnswer(const List& list, HRESULT (IMediaSeeking::*question)(LONGLONG*), LONGLONG* answer)
{
    if (!answer)
        return E_POINTER;
    *answer = 0;
    // Remembers the first failure that says more than E_NOTIMPL: after E_NOTIMPL,
    // VFW_E_NOT_CONNECTED and E_FAIL, the result is VFW_E_NOT_CONNECTED. An empty list gives
    // E_NOTIMPL and an answer of 0.
    HRESULT failure = E_NOTIMPL;
    for (IMediaSeeking* seeking : list)
    {
        // A member that fails may still have written something, so the answer is set back to 0
        // before the next one is asked.
        const HRESULT hr = (seeking->*question)(answer);
        if (SUCCEEDED(hr))
            return hr;
        *answer = 0;
        if (failure == E_NOTIMPL)
            failure = hr;
    }
    return failure;
}
HRESULT CSeekingGroup::GetDuration(LONGLONG* duration)
{
    return Guarded([&] { return FirstAnswer(GetSeekings(), &IMediaSeeking::GetDuration, duration); });
}
HRESULT CSeekingGroup::GetStopPosition(LONGLONG* stop)
{
    return Guarded([&] { return FirstAnswer(GetSeekings(), &IMediaSeeking::GetStopPosition, stop); });
}
HRESULT CSeekingGroup::GetCurrentPosition(LONGLONG* current)
{
    return Guarded([&] { return FirstAnswer(GetSeekings(), &IMediaSeeking::GetCurrentPosition, current); });
}

// Seeking needs all of them, an answer only one.
HRESULT CSeekingGroup::GetCapabilities(DWORD* capabilities)
{
    if (!capabilities)
        return E_POINTER;
    *capabilities = 0;
    return Guarded([&] {
        constexpr DWORD seeks = AM_SEEKING_CanSeekAbsolute | AM_SEEKING_CanSeekForwards | AM_SEEKING_CanSeekBackwards;
        // Seek bits start full and are narrowed, the others start empty and are gathered. If one
        // member can seek forwards and tell its duration, and another can seek both ways, the
        // group can seek forwards and tell the duration.
        DWORD all = seeks, any = 0;
        bool answered = false;
        for (IMediaSeeking* seeking : GetSeekings())
        {
            DWORD one = 0;
            // A member that can't answer is left out, so it doesn't take the seek bits away from
            // the rest.
            if (FAILED(seeking->GetCapabilities(&one)))
                continue;
            answered = true;
            all &= one;
            any |= one;
        }
        // Without this, a group with no answers would claim all the seek bits it started with.
        if (!answered)
            return E_NOTIMPL;
        *capabilities = all | (any & ~seeks);
        return S_OK;
    });
}

HRESULT CSeekingGroup::SetPositions(LONGLONG* current, DWORD currentFlags, LONGLONG* stop, DWORD stopFlags)
{
    return Guarded([&] {
        bool sought = false;
        HRESULT failure = E_NOTIMPL;
        for (IMediaSeeking* seeking : GetSeekings())
        {
            // Both pointers are always given, each time with the caller's values.
            LONGLONG start = current ? *current : 0, end = stop ? *stop : 0;
            const HRESULT hr = seeking->SetPositions(&start, currentFlags, &end, stopFlags);
            sought |= SUCCEEDED(hr);
            // A branch that has no seeking at all doesn't spoil it for the others.
            if (FAILED(hr) && hr != E_NOTIMPL && hr != E_NOINTERFACE && hr != E_POINTER && hr != VFW_E_NOT_CONNECTED)
                failure = hr;
        }
        // Success needs at least one member that sought and no real failure. S_OK with E_NOTIMPL
        // gives S_OK, S_OK with E_FAIL gives E_FAIL although one member has moved, and of several
        // real failures the last is returned.
        return sought && failure == E_NOTIMPL ? S_OK : failure;
    });
}
