// Jobs of the file transcoder as any client runs them: one list of files, each with a profile and a target of its own.
#pragma once

#include "Interfaces/KMTProfiles.h"
#include "Interfaces/KMTTranscoders.h"

#include <comutils.h>

#include <gtest/gtest.h>

#include <string>
#include <utility>
#include <vector>

// Holds one transcoder and the list of its source files. Add or Configure prepares the jobs, Start
// begins them, and Wait collects their results and then cancels the transcoder. A path such as {2,
// 0} means the first child of the third child of the root.
class Conversions
{
public:
    using Settings = std::vector<std::pair<const wchar_t*, CComVariant>>;
    using Path = std::vector<LONG>; // the places of children, from the root down

    // The delegated constructor makes the transcoder, which has to exist before it can be asked
    // for its source. That other constructor doesn't set m_files, on which Add depends.
    Conversions() : Conversions(KMT_TRANSCODERID_FILE)
    {
        CComPtr<IKMTranscoderSource> source;
        CComVariant value;
        EXPECT_EQ(m_transcoder->GetSource(&source), S_OK);
        EXPECT_EQ(source->GetConfigurator(CComBSTR(KMT_CONFIGURATOR_SOURCE_FILESLIST), &value), S_OK);
        EXPECT_EQ(CComUtils::CopyVariantToComPointer(&value, &m_files), S_OK);
    }

    static CComPtr<IKMTranscoderProfileGeneric> MakeProfile(const wchar_t* profileType, const Settings& settings)
    {
        CComPtr<IKMProfileFactoryGeneric> factory;
        CComPtr<IKMTranscoderProfileGeneric> profile;
        EXPECT_EQ(factory.CoCreateInstance(CLSID_KMProfileFactoryGeneric), S_OK);
        EXPECT_EQ(factory->CreateProfile(CComBSTR(profileType), &profile), S_OK);
        CComPtr<IKMProfilePropertyContainer> general, video, audio;
        profile->GetGeneralProperties(&general);
        profile->GetVideoStreamProperties(0, &video);
        profile->GetAudioStreamProperties(0, &audio);
        for (const auto& [property, value] : settings)
        {
            const std::wstring_view name(property);
            // The start of the name decides where a setting goes: "KMT.Audio" to the first audio
            // stream, "KMT.Video" to the first video stream, anything else to the general section.
            // A new group of names with a section of its own would need a branch here, or it would
            // land in the general one.
            const auto& section = name.starts_with(L"KMT.Audio")   ? audio
                                  : name.starts_with(L"KMT.Video") ? video
                                                                   : general;
            EXPECT_EQ(section->SetValue(CComBSTR(property), value), S_OK) << Utf8FromWide(property);
        }
        return profile;
    }

    // start, stop: the part to convert, in seconds; -1: to the end. A failure: the engine refuses the file, or the file
    // has nothing for this profile.
    HRESULT Add(const std::wstring& source, const wchar_t* profileType, const std::wstring& target,
                const Settings& settings = {}, double start = 0, double stop = -1)
    {
        LONG index = 0;
        // The count before the file is added is the index that the new one gets at the end of the
        // list: with two files there, it is 2. Asking afterwards would give one too many.
        EXPECT_EQ(m_files->GetFilesCount(&index), S_OK);
        const HRESULT hr = m_files->AddFile(-1, CComBSTR(source));
        return FAILED(hr) ? hr : Configure({index}, profileType, target, settings, start, stop);
    }
    // The same for an item that is there.
    HRESULT Configure(const Path& item, const wchar_t* profileType, const std::wstring& target,
                      const Settings& settings = {}, double start = 0, double stop = -1)
    {
        const CComPtr<IKMTranscoderProfileGeneric> profile = MakeProfile(profileType, settings);
        EXPECT_EQ(Option<IKMTranscoderOptionSetOutputFileName>(KMT_OPTION_SETOUTPUTFILENAME, item)
                      ->SetOutputFileName(CComBSTR(target), VARIANT_FALSE),
                  S_OK);
        // Seconds become units of 100 nanoseconds, so 1.5 turns into 15000000. A negative number
        // of seconds becomes exactly -1, whatever its size.
        const auto units = [](double seconds) { return seconds < 0 ? -1 : static_cast<LONGLONG>(seconds * 1e7); };
        EXPECT_EQ(Option<IKMTranscoderOptionRange>(KMT_OPTION_RANGE, item)->SetRange(units(start), units(stop)), S_OK);
        // The one step whose failure goes back to the caller, as a file may have nothing for the
        // profile. The target and the range are set before it and are expected to work in any
        // case.
        return Option<IKMTranscoderOptionGenericProfile>(KMT_OPTION_GENERICPROFILE, item)->SetProfile(profile);
    }
    // Goes down one level for each index, asking the parent for the child's name and then for the
    // child of that name. An empty path gives the root itself.
    CComPtr<IKMTranscoderItemConfigurator> Item(const Path& path)
    {
        CComPtr<IKMTranscoderItemConfigurator> item;
        EXPECT_EQ(m_transcoder->GetItemConfigurator(&item), S_OK);
        for (const LONG index : path)
        {
            // Taking the address of a CComPtr that still holds something would lose its reference,
            // so the item is moved out and left empty before GetChild fills it again.
            const CComPtr<IKMTranscoderItemConfigurator> parent = std::exchange(item, nullptr);
            CComBSTR name;
            EXPECT_EQ(parent->GetChildName(index, &name), S_OK);
            EXPECT_EQ(parent->GetChild(name, &item), S_OK);
        }
        return item;
    }
    // Of a file; with a second index, of one of its streams.
    template <class T> CComPtr<T> Option(const wchar_t* key, const Path& path)
    {
        // The interface T has to be the one that belongs to the key, otherwise the copy out of the
        // variant fails and the returned pointer is null.
        CComPtr<IKMTranscoderOptions> options;
        EXPECT_EQ(Item(path)->GetItemOptions(&options), S_OK);
        return GetOption<T>(options, key);
    }

    HRESULT Cancel() { return m_transcoder->CancelTranscoder(); }
    IKMTranscoder* operator->() const { return m_transcoder; }
    void Start() { EXPECT_EQ(m_transcoder->StartTranscoder(), S_OK); }
    double GetProgress() const
    {
        CComPtr<IKMTranscoderProgress> root;
        double progress = 0;
        EXPECT_EQ(m_transcoder->GetProgress(&root), S_OK);
        EXPECT_EQ(root->GetProgress(&progress), S_OK);
        return progress;
    }
    // Returns the progress that it has seen.
    double PauseOnceBegun()
    {
        double progress = 0;
        // The subtraction is unsigned and so survives the tick count's return to 0: from
        // 0xFFFFFFF0 to 0x10 it gives 32. After a minute without progress the loop gives up, and
        // the check below fails.
        for (const DWORD begin = GetTickCount(); progress == 0 && GetTickCount() - begin < 60000; Sleep(1))
            progress = GetProgress();
        EXPECT_EQ(m_transcoder->Pause(), S_OK);
        EXPECT_GT(progress, 0);
        // Read before the call to Pause, so the job may have come a little further than this.
        return progress;
    }
    // "Finished", or "Failed" and the error code, for each job.
    std::vector<std::string> Wait()
    {
        CComPtr<IKMTranscoderProgress> root;
        LONG count = 0;
        EXPECT_EQ(m_transcoder->GetProgress(&root), S_OK);
        EXPECT_EQ(root->GetChildCount(&count), S_OK);
        std::vector<std::string> results;
        for (LONG i = 0; i < count; ++i)
        {
            CComPtr<IKMTranscoderProgress> job;
            CComPtr<IKMTranscoderOptions> options;
            // These values count if a query fails: a state that can't be read stays pending and is
            // reported as "hangs".
            TranscoderJobState state = TranscoderJobState_Pending;
            KMT_Error code = KMT_Error_NoError;
            EXPECT_EQ(root->GetChild(i, &job), S_OK);
            // The minute starts anew for each job, so a list of three may take up to three minutes
            // before this returns.
            const DWORD begin = GetTickCount();
            // Relies on the order of the enumeration: a state below Finished counts as still under
            // way. A job that is neither finished nor failed after its minute is listed as
            // "hangs", which makes the caller's comparison fail instead of blocking the test.
            while (SUCCEEDED(job->GetJobState(&state)) && state < TranscoderJobState_Finished &&
                   GetTickCount() - begin < 60000)
                Sleep(2);
            EXPECT_EQ(job->GetOptions(&options), S_OK);
            GetOption<IKMTranscoderProgressOptionErrorReport>(options, KMT_OPTION_ERROR_REPORT)->GetErrorCode(&code);
            results.push_back(state == TranscoderJobState_Finished ? "Finished"
                              : state == TranscoderJobState_Failed ? "Failed " + std::to_string(code)
                                                                   : "hangs");
        }
        Cancel(); // a failure shows before its job has tidied up: this waits for the rest
        return results;
    }

protected:
    // For transcoders with other sources.
    explicit Conversions(const wchar_t* kind)
    {
        // The manager is needed just for this call; the transcoder is kept in m_transcoder.
        CComPtr<IKMTranscoderManager> manager;
        EXPECT_EQ(manager.CoCreateInstance(CLSID_KMTranscoderManager), S_OK);
        EXPECT_EQ(manager->CreateTranscoder(CComBSTR(kind), &m_transcoder), S_OK);
    }
    template <class T> static CComPtr<T> GetOption(IKMTranscoderOptions* options, const wchar_t* key)
    {
        CComVariant value;
        CComPtr<T> option;
        EXPECT_EQ(options->GetOption(CComBSTR(key), &value), S_OK);
        EXPECT_EQ(CComUtils::CopyVariantToComPointer(&value, &option), S_OK);
        return option;
    }

    CComPtr<IKMTranscoder> m_transcoder;
    CComPtr<IKMTranscoderConfiguratorSourceFilesList> m_files;
};

// Takes the first list by value, so a shared set of basic settings can be extended without being
// changed. MakeProfile goes through the result in order and therefore sets those of the second
// list last.
inline Conversions::Settings operator+(Conversions::Settings settings, const Conversions::Settings& more)
{
    settings.insert(settings.end(), more.begin(), more.end());
    return settings;
}
