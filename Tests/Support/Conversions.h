// Jobs of the file transcoder as any client runs them: one list of files, each with a profile and a target of its own.
#pragma once

#include "Support/GenericProfiles.h"
#include "Support/TranscoderDriver.h"

#include <string>
#include <vector>

class Conversions : public TranscoderDriver
{
public:
    explicit Conversions(const wchar_t* kind = KMT_TRANSCODERID_FILE) { Create(kind); }

    // start, stop: the part to convert, in seconds; -1: to the end. A failure: the engine refuses the file, or the file
    // has nothing for this profile.
    HRESULT Add(const std::wstring& source, const wchar_t* profileType, const std::wstring& target,
                const Settings& settings = {}, double start = 0, double stop = -1)
    {
        const auto files = Source<IKMTranscoderConfiguratorSourceFilesList>(KMT_CONFIGURATOR_SOURCE_FILESLIST);
        LONG index = 0;
        EXPECT_EQ(files->GetFilesCount(&index), S_OK);
        const HRESULT hr = files->AddFile(-1, CComBSTR(source));
        return FAILED(hr) ? hr : Configure({index}, profileType, target, settings, start, stop);
    }
    // The same for an item that is there.
    HRESULT Configure(const Path& item, const wchar_t* profileType, const std::wstring& target,
                      const Settings& settings = {}, double start = 0, double stop = -1)
    {
        const CComPtr<IKMTranscoderProfileGeneric> profile = MakeGenericProfile(profileType, settings);
        EXPECT_EQ(Option<IKMTranscoderOptionSetOutputFileName>(KMT_OPTION_SETOUTPUTFILENAME, item)
                      ->SetOutputFileName(CComBSTR(target), VARIANT_FALSE),
                  S_OK);
        const auto units = [](double seconds) { return seconds < 0 ? -1 : static_cast<LONGLONG>(seconds * 1e7); };
        EXPECT_EQ(Option<IKMTranscoderOptionRange>(KMT_OPTION_RANGE, item)->SetRange(units(start), units(stop)), S_OK);
        return Option<IKMTranscoderOptionGenericProfile>(KMT_OPTION_GENERICPROFILE, item)->SetProfile(profile);
    }

    HRESULT Cancel() { return transcoder->CancelTranscoder(); }
    IKMTranscoder* operator->() const { return transcoder; }
    void Start() { EXPECT_EQ(transcoder->StartTranscoder(), S_OK); }
    // Gives the progress at which it was paused.
    double PauseOnceBegun()
    {
        WaitForProgress();
        const double progress = ProgressOf(AllJobs());
        EXPECT_EQ(transcoder->Pause(), S_OK);
        EXPECT_GT(progress, 0);
        return progress;
    }
    // Gives the jobs' results.
    std::vector<std::string> Wait()
    {
        for (LONG i = 0; i < CountJobs(); ++i)
        {
            const CComPtr<IKMTranscoderProgress> job = Job(i);
            if (!Eventually([&] { return HasEnded(job); }))
            {
                ADD_FAILURE() << "job " << i << " hangs";
                break;
            }
        }
        const std::vector<std::string> results = JobResults();
        Cancel(); // a failure shows before its job has tidied up: this waits for the rest
        return results;
    }
    std::vector<std::string> Run()
    {
        Start();
        return Wait();
    }
};
