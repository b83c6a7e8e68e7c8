// ShrinkDvd DISC FOLDER BYTES [MODE]: copies a DVD with its menus into FOLDER/VIDEO_TS, in at most so many bytes. The
// mode is None, Smooth, SmoothMax, Sharp or SharpMax.
// ShrinkDvd DISC fast|full: analyses it, and prints the results in their saved form.
#include "../Steps.h"

#include <KMTProfileProperties.h>
#include <KMTProfiles.h>
#include <UnfinishedFiles.h>

#include <cstdio>
#include <string>
#include <string_view>

namespace
{
using Transcoder = CComPtr<IKMTranscoder>;

// Both jobs begin here. A refused disc throws, so a caller that gets a transcoder back has one
// with the disc in it.
Transcoder Open(const wchar_t* kind, const char* disc)
{
    const Transcoder transcoder = CreateTranscoder(kind);
    Check(OpenDisc(transcoder, disc), L"no such disc, or an encrypted one");
    return transcoder;
}

// Starts the first job and waits until it ends. All options and the target folder must be set
// before, as both callers do.
void Run(const Transcoder& transcoder)
{
    Check(transcoder->StartTranscoder(), L"the job can't be started");
    const Job job = GetJob(transcoder, 0);
    if (!Finishes(job))
        throw Failure{L"the job failed with code " + std::to_wstring(GetErrorCode(job))};
}

void Shrink(const char* disc, const char* folder, LONGLONG bytes, const std::string& mode)
{
    const Transcoder transcoder = Open(KMT_TRANSCODERID_DVDTODVD, disc);
    const auto option = Option<IKMTranscoderOptionGenericProfile>(transcoder, KMT_OPTION_GENERICPROFILE);
    CComPtr<IKMTranscoderProfileGeneric> profile;
    CComPtr<IKMProfilePropertyContainer> general;
    Check(option->GetProfile(&profile), L"no profile");
    Check(profile->GetGeneralProperties(&general), L"no settings");
    // The size goes in as a 64-bit number, for that of a two-layer disc, such as 8500000000,
    // doesn't fit into 32 bits.
    Check(general->SetValue(CComBSTR(KMTGeneralProperty::TargetSize), CComVariant(bytes)), L"not a possible size");
    Check(general->SetValue(CComBSTR(KMTGeneralProperty::KeepMenus), CComVariant(1)), L"menus can't be kept");
    // The mode goes by its name: "Sharp" becomes "AecMode.Sharp". A misspelt one is noticed here,
    // by the engine's refusal.
    Check(
        general->SetValue(CComBSTR(KMTGeneralProperty::AecMode), CComVariant(WideFromUtf8("AecMode." + mode).c_str())),
        L"no such mode");
    Check(option->SetProfile(profile), L"the disc refuses the settings"); // only now they reach it
    SetTargetFolder(transcoder, folder);
    Run(transcoder);
}

void Analyse(const char* disc, KMT_AnalysisMode mode)
{
    const Transcoder transcoder = Open(KMT_TRANSCODERID_DVDANALYSIS, disc);
    Option<IKMTranscoderOptionDvdAnalysisMode>(transcoder, KMT_OPTION_DVDANALYSISMODE)->SetAnalysisMode(mode);
    Run(transcoder);
    CComPtr<IStream> state;
    // TRUE lets the stream free its memory with its last reference, so nothing has to be freed by
    // hand.
    Check(CreateStreamOnHGlobal(nullptr, TRUE, &state), L"no memory");
    Check(Option<IKMTranscoderOptionSerialization>(transcoder, KMT_OPTION_SERIALIZATION)
              ->Serialize(state, KMT_SerializationType_Xml),
          L"the results can't be saved");
    // Saving leaves the position behind the last byte; without going back, the first read would
    // find nothing.
    state->Seek({}, STREAM_SEEK_SET, nullptr);
    char text[4096];
    // The text has no closing zero, so each piece is written by its size. A read of 0 bytes ends
    // the loop, and so does a failed one.
    for (ULONG size = 0; SUCCEEDED(state->Read(text, sizeof(text), &size)) && size > 0;)
        std::fwrite(text, 1, size, stdout);
    std::puts("");
}
} // namespace

int main(int count, char** arguments)
try
{
    CleanUpOnSignals();
    // Only with exactly two arguments can the second be a mode of analysis: "ShrinkDvd DISC fast
    // 4700000000" copies into a folder named fast.
    const std::string_view mode = count == 3 ? arguments[2] : "";
    if (mode == "fast" || mode == "full")
        Analyse(arguments[1], mode == "fast" ? KMT_AnalysisMode_Fast : KMT_AnalysisMode_Full);
    else if (count == 4 || count == 5)
        Shrink(arguments[1], arguments[2], std::stoll(arguments[3]), count == 5 ? arguments[4] : "Sharp");
    else
        throw Failure{L"usage: ShrinkDvd DISC FOLDER BYTES [MODE], or ShrinkDvd DISC fast|full"};
}
catch (const std::exception& failure)
{
    // A size that is no number ends here too: what std::stoll throws is also a std::exception.
    return Report(failure);
}
