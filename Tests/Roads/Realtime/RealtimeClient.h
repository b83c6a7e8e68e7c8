// Realtime sessions as any client runs them, beginning at the registry.
#pragma once

#include "Interfaces/KMTItems.h"
#include "Interfaces/KMTRealtime.h"
#include "Support/MediaGraph.h"
#include "Support/TypedProfiles.h"

#include <fstream>
#include <string>

using RealtimeProfile = CComPtr<IKMTranscoderProfileRealTime>;

// A new profile with only its name set.
inline RealtimeProfile NewRealtimeProfile(const wchar_t* name)
{
    const CComQIPtr<IKMTranscoderProfileRealTime> profile(TypedProfiles::Create(KMT_PROFILETYPE_REALTIME));
    EXPECT_EQ(profile->SetProfileName(CComBSTR(name)), S_OK);
    return profile;
}

// Get(profile, &IKMTranscoderProfileRealTime::GetChannels)
template <class Object, class Interface, class T> T Get(const Object& object, HRESULT (Interface::*getter)(T*))
{
    T value{};
    EXPECT_EQ((object.p->*getter)(&value), S_OK);
    return value;
}

// A running session, as its client holds it.
struct Viewer
{
    // Up to so many bytes; fewer when the stream ends or fails before, which `result` then tells.
    std::string Read(size_t most = SIZE_MAX)
    {
        std::string bytes;
        for (ULONG read = 1; read > 0 && bytes.size() < most;)
        {
            char buffer[16384];
            result = stream->Read(buffer, static_cast<ULONG>(std::min(sizeof buffer, most - bytes.size())), &read);
            bytes.append(buffer, read);
        }
        return bytes;
    }
    // The rest of a stream that must end well, as a file for Film and the tools. Returns the path.
    std::string Save(const std::string& path)
    {
        std::ofstream(path, std::ios::binary) << Read();
        EXPECT_GE(result, 0) << "the stream broke off";
        return path;
    }
    LONGLONG Duration() const { return Get(stats, &IKMRTTTranscoderSessionStats::GetDuration); }
    LONGLONG Estimate() const { return Get(stats, &IKMRTTTranscoderSessionStats::GetEstimatedTargetSize); }
    LONGLONG Position() const { return Get(stats, &IKMRTTTranscoderSessionStats::GetCurrentPosition); }

    HRESULT result = S_OK; // of the start, then of the last read
    CComPtr<IKMRTTTranscoderSessionStarterRealtime> starter;
    CComPtr<ISequentialStream> stream;
    CComPtr<IKMRTTTranscoderSessionStats> stats;
    CComPtr<IKMRTTTranscoderSessionRealtime> session;
};

class RealtimeClient
{
public:
    RealtimeClient() { EXPECT_EQ(m_registry.CoCreateInstance(CLSID_KMRTTTranscoderRegistry), S_OK); }
    IKMRTTTranscoderRegistry* operator->() const { return m_registry; }

    CComPtr<IKMRTTObjectInfo> Describe(const std::string& path) const
    {
        CComPtr<IKMRTTObjectInfo> source;
        EXPECT_EQ(m_registry->CreateObjectInfo(CComBSTR(WideFromUtf8(path)), nullptr, nullptr, nullptr, 0, &source),
                  S_OK);
        return source;
    }
    // Null when there is none.
    RealtimeProfile MakeValid(IKMRTTObjectInfo* source, IKMTranscoderProfile* profile) const
    {
        CComPtr<IKMTranscoderProfile> valid;
        m_registry->CreateValidProfileFromProfile(source, profile, &valid);
        return CComQIPtr<IKMTranscoderProfileRealTime>(valid);
    }
    bool Accepts(IKMRTTObjectInfo* source, IKMTranscoderProfile* profile) const
    {
        VARIANT_BOOL can = VARIANT_TRUE;
        EXPECT_EQ(m_registry->CanCreateTranscoderSessionStarterRealtime(source, profile, &can), S_OK);
        return can == VARIANT_TRUE;
    }

    // With a valid copy of the profile; the viewer's result tells the first failure. start: milliseconds.
    Viewer Start(IKMRTTObjectInfo* source, IKMTranscoderProfile* profile, LONGLONG start = 0) const
    {
        CComPtr<IKMTranscoderProfile> valid;
        CComPtr<IKMRTTTranscoderSessionStarterRealtime> starter;
        HRESULT hr = m_registry->CreateValidProfileFromProfile(source, profile, &valid);
        if (SUCCEEDED(hr))
            hr = m_registry->CreateTranscoderSessionStarterRealtime(source, valid, &starter);
        return SUCCEEDED(hr) ? Start(starter, start) : Viewer{.result = hr};
    }
    Viewer Start(const std::string& path, const wchar_t* name, LONGLONG start = 0) const
    {
        return Start(Describe(path), NewRealtimeProfile(name), start);
    }
    static Viewer Start(IKMRTTTranscoderSessionStarterRealtime* starter, LONGLONG start = 0)
    {
        Viewer viewer{.starter = starter};
        viewer.result = starter->StartTranscoderRealtime(start, 1.0, &viewer.stream, &viewer.stats, &viewer.session);
        return viewer;
    }

private:
    CComPtr<IKMRTTTranscoderRegistry> m_registry;
};
