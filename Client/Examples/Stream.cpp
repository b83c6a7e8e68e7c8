// Stream NAME INPUT [SECONDS]: writes a file to the standard output as a realtime stream, from a position on.
// The name "photo" makes a JPEG within 1920 x 1080 of a still picture.
#include "../Steps.h"

#include <KMTItems.h>
#include <KMTProfiles.h>
#include <KMTRealtime.h>
#include <UnfinishedFiles.h>
#include <atlbase.h>

#include <cstdio>
#include <cstdlib>
#include <map>
#include <string>

namespace
{
// Start recognises "photo" and "flv" by comparing these pointers, not the text behind them, so its
// name has to be taken from this map.
const std::map<std::string, const wchar_t*> Names{
    {"aac", KMT_PROFILENAME_LCAAC_REALTIME},         {"aac-ts", KMT_PROFILENAME_LCAAC_TTS_REALTIME},
    {"mp3", KMT_PROFILENAME_MP3_REALTIME},           {"lpcm", KMT_PROFILENAME_LPCM_REALTIME},
    {"wave", KMT_PROFILENAME_PCMWAVE_REALTIME},      {"wma", KMT_PROFILENAME_WMA_REALTIME},
    {"dvd", KMT_PROFILENAME_DVD_REALTIME},           {"mpeg2-ts", KMT_PROFILENAME_MPEG2_TTS_REALTIME},
    {"avc-ts", KMT_PROFILENAME_AVCAAC_TTS_REALTIME}, {"wmv", KMT_PROFILENAME_WMV_REALTIME},
    {"flv", KMT_PROFILENAME_FLV_REALTIME},           {"photo", KMT_PROFILENAME_JPEG_REALTIME},
};

// Describes the wanted format in a profile, has the registry fit that to the input, and starts a
// session with the fitted one. Each step needs the result of the one before, and the first that
// fails throws with its own message.
CComPtr<ISequentialStream> Start(const wchar_t* name, BSTR input, LONGLONG milliseconds)
{
    CComPtr<IKMTranscoderProfileFactory> profiles;
    CComPtr<IKMTranscoderProfile> wanted, valid;
    Check(profiles.CoCreateInstance(CLSID_KMTranscoderProfileFactory), L"the engine can't be loaded");
    Check(profiles->CreateProfile(CComBSTR(KMT_PROFILETYPE_REALTIME), nullptr, &wanted), L"there is no such profile");
    const CComQIPtr<IKMTranscoderProfileRealTime> settings(wanted);
    settings->SetProfileName(CComBSTR(name));
    if (name == Names.at("photo"))
    {
        settings->SetTvFormat(CComBSTR(L"")); // the shape of the photo, not that of a television
        // The two sizes are bounds, as the shape is kept: a photo of 4000 x 3000 becomes 1440 x
        // 1080.
        settings->SetResolutionX(1920);
        settings->SetResolutionY(1080);
        settings->SetKeepAspectRatio(VARIANT_TRUE);
        settings->SetQuality(0.85);
    }

    CComPtr<IKMRTTTranscoderRegistry> registry;
    CComPtr<IKMRTTObjectInfo> source;
    CComPtr<IKMRTTTranscoderSessionStarterRealtime> starter;
    Check(registry.CoCreateInstance(CLSID_KMRTTTranscoderRegistry), L"the engine can't be loaded");
    // Asked before the engine opens the input, so that a mistyped name isn't reported as a file
    // that can't be read.
    Check(PathFileExistsW(input) ? S_OK : E_FAIL, L"there is no such file");
    Check(registry->CreateObjectInfo(input, nullptr, nullptr, nullptr, 0, &source), L"the input can't be read");
    // From here on only the fitted profile counts; the wanted one may ask for what this input
    // can't give.
    Check(registry->CreateValidProfileFromProfile(source, wanted, &valid),
          L"the input can't be read, or has nothing for this format");
    Check(registry->CreateTranscoderSessionStarterRealtime(source, valid, &starter), L"nothing can encode it");

    // The stream alone keeps its session alive.
    CComPtr<ISequentialStream> stream;
    CComPtr<IKMRTTTranscoderSessionStats> stats;
    const HRESULT hr = starter->StartTranscoderRealtime(milliseconds, 1.0, &stream, &stats, nullptr);
    // At position 0 the position can't be at fault, so any failure of "flv" is put down to a
    // missing picture or sound. Further on, only E_INVALIDARG is. This chooses the message alone:
    // a success passes the check below either way.
    const bool lacksStream = name == Names.at("flv") && (hr == E_INVALIDARG || milliseconds == 0);
    Check(hr, lacksStream ? L"this format wants a picture and sound, and the input has only one of them"
                          : L"the stream can't be started at this position");
    return stream;
}

// Passes the stream on piece by piece until a read gives nothing, then closes the output, which
// can't be used afterwards.
void Copy(ISequentialStream* stream, std::FILE* output)
{
    char buffer[4096]; // a read waits until it is full
    // The 1 only lets the loop begin; each read replaces it.
    for (ULONG read = 1; read > 0;)
    {
        Check(stream->Read(buffer, sizeof buffer, &read), L"the stream broke off");
        // Flushing after each piece hands it to the reader at once, and shows a closed pipe early.
        // The last round has 0 bytes, writes 0 and so still counts as written.
        const bool isWritten = std::fwrite(buffer, 1, read, output) == read && std::fflush(output) == 0;
        Check(isWritten ? S_OK : E_FAIL, L"the output can't be written");
    }
    // Closing can fail as well, and is the last chance to learn that something wasn't written.
    Check(std::fclose(output) == 0 ? S_OK : E_FAIL, L"the output can't be written");
}
} // namespace

int main(int count, char** arguments)
try
{
    CleanUpOnSignals();
    char* rest = nullptr;
    // Without SECONDS, rest stays null and the stream starts at 0.
    const double seconds = count == 4 ? std::strtod(arguments[3], &rest) : 0;
    // The count is tested first, for the other tests read the arguments. Text behind the number,
    // as in "12s", is refused. The range is written as a negation so that NaN, which fails every
    // comparison, is refused too. Below 1e9 seconds, the milliseconds fit easily into 64 bits.
    if (count < 3 || count > 4 || !Names.contains(arguments[1]) || (rest && *rest) || !(seconds >= 0 && seconds < 1e9))
        throw Failure{L"usage: Stream aac|aac-ts|mp3|lpcm|wave|wma|dvd|mpeg2-ts|avc-ts|wmv|flv|photo INPUT [SECONDS]"};
    // "1.5" becomes 1500 milliseconds. The pointer that Start returns lives until Copy is done,
    // and with it the session.
    Copy(Start(Names.at(arguments[1]), FullPath(arguments[2]), static_cast<LONGLONG>(seconds * 1000)), stdout);
}
catch (const std::exception& failure)
{
    return Report(failure);
}
