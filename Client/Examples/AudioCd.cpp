// AudioCd DISC FOLDER: rips all tracks of a drive or of a BIN/CUE image into FLAC files.
#include "../Steps.h"

#include <KMTProfiles.h>
#include <UnfinishedFiles.h>

#include <string>

namespace
{
// Gives one track a FLAC profile of its own, made anew on each call, through the track's option
// for generic profiles. Each step that fails throws, so Rip never starts with a track left without
// its profile.
void ChooseFlac(const Item& track)
{
    CComPtr<IKMProfileFactoryGeneric> factory;
    CComPtr<IKMTranscoderProfileGeneric> profile;
    Check(factory.CoCreateInstance(CLSID_KMProfileFactoryGeneric), L"the engine makes no profiles");
    Check(factory->CreateProfile(CComBSTR(KMT_PROFILETYPE_AUDIO_FLAC), &profile), L"the engine has no FLAC");
    Check(Option<IKMTranscoderOptionGenericProfile>(track, KMT_OPTION_GENERICPROFILE)->SetProfile(profile),
          L"the track can't become FLAC");
}

void Rip(const char* source, const char* target)
{
    const auto transcoder = CreateTranscoder(KMT_TRANSCODERID_AUDIOCD);
    Check(OpenDisc(transcoder, source), L"no audio CD that can be read");
    SetTargetFolder(transcoder, target);
    LONG tracks = 0;
    // The tracks aren't counted beforehand: the first index without a child ends the loop, and
    // tracks is then their number, used again for the jobs below.
    for (; const Item track = Child(RootItem(transcoder), tracks); ++tracks)
        ChooseFlac(track);

    Check(transcoder->StartTranscoder(), L"the rip can't be started");
    // Job i belongs to track i, and messages count from 1, so job 0 is "track 1". The first
    // failure throws, and later tracks are no longer waited for.
    for (LONG i = 0; i < tracks; ++i)
    {
        if (!Finishes(GetJob(transcoder, i)))
            throw Failure{L"track " + std::to_wstring(i + 1) + L" can't be read or written"};
    }
}
} // namespace

int main(int count, char** arguments)
try
{
    CleanUpOnSignals();
    // Empty names are refused along with a wrong number of arguments.
    if (count != 3 || !*arguments[1] || !*arguments[2])
        throw Failure{L"usage: AudioCd DRIVE|IMAGE FOLDER"};
    CoInitializeEx(nullptr, COINIT_MULTITHREADED);
    Rip(arguments[1], arguments[2]);
}
catch (const std::exception& failure)
{
    return Report(failure);
}
