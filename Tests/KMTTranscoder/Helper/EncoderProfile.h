// A profile of the encoder with just what a test writes into it.
#pragma once

#include "KMTTranscoder/Helper/EncoderCapabilities/KDParameters.h"
#include "Support/Com.h"

#include <vector>

// FinalConstruct has to succeed before the object is of use, since Number, Text and GetParamSet
// depend on the set it makes. The other members are filled directly by a test, and the getters
// report them as they stand.
class EncoderProfile : public FakeObject<IKDProfile, IObjectParamSet, IKDAudioFormats>
{
public:
    HRESULT FinalConstruct() { return set.CoCreateInstance(KavoDigital::CLSID_KavoDigital_ParamSet); }

    HRESULT GetId(GUID* out) override { return *out = id, S_OK; }
    HRESULT GetName(BSTR* out) override { return name.empty() ? E_FAIL : CComBSTR(name).CopyTo(out); }
    HRESULT SetRateControlMode(LONG) override { return S_OK; }
    HRESULT Clone(IKDProfile**) override { return E_FAIL; }
    HRESULT SetParamSet(IParamSet*, const char*) override { return E_NOTIMPL; }
    // Hands out the set itself and no copy, so what a caller writes shows up in the profile.
    HRESULT GetParamSet(IParamSet** out, const char*) override { return set.CopyTo(out); }
    HRESULT GetAudioFormats(ULONG* count, KDAudioFormatRecord** out) override
    {
        *count = static_cast<ULONG>(records.size());
        *out = static_cast<KDAudioFormatRecord*>(CoTaskMemAlloc(records.size() * sizeof(KDAudioFormatRecord)));
        // The array is filled whatever audioResult says. The caller owns it and frees it with
        // CoTaskMemFree.
        std::copy(records.begin(), records.end(), *out);
        return audioResult;
    }

    void Number(const char* key, const char* group, int value)
    {
        KDHelper::SetParamInt(GetUnknown(), value, key, group);
    }
    void Text(const char* key, const char* group, const wchar_t* value)
    {
        KDHelper::SetParamString(GetUnknown(), value, key, group);
    }
    void Sound(const char* codec, const char* mode, LONG channels, ULONG sampleRates, LONG bitrate)
    {
        KDAudioFormatRecord& record = records.emplace_back();
        record = {channels, 0, sampleRates, bitrate, 0, {}, {}};
        // codec and mode must fit, with their final zero, into the record's fixed arrays.
        strcpy(record.codec, codec);
        strcpy(record.mode, mode);
    }

    GUID id{};
    std::wstring name;
    CComPtr<IParamSet> set;
    std::vector<KDAudioFormatRecord> records;
    HRESULT audioResult = S_OK;
};
