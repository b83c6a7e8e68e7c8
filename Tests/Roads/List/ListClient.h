// A client of the list transcoder.
#pragma once

#include "Support/CdImage.h"
#include "Support/TypedProfiles.h"
#include "Support/TimelineClient.h"

// Drives a transcoder that works through a list of files, disc tracks and timelines, and reads
// back what became of it. Tests add sources first, then set profiles and options by item index,
// then run. Indexes are positions in the current list, so they shift when a source is put in front
// or removed. Helpers that return nothing report failures through the test framework.
class ListClient : public TimelineClient
{
protected:
    ListClient() : TimelineClient(KMT_TRANSCODERID_LIST) {}

    std::string MakeSong(const std::string& name, int frequency = 440)
    {
        return folder.Make(name, "-f lavfi -i sine=" + std::to_string(frequency) + ":d=1 -ac 2");
    }
    void AddProject(const std::string& groups)
    {
        EXPECT_EQ(Timelines()->AddTimeline(-1, StreamWith("<timeline>" + groups + "</timeline>")), S_OK);
    }
    CComPtr<IKMTranscoderConfiguratorSourceAudioCd> Cd()
    {
        return Source<IKMTranscoderConfiguratorSourceAudioCd>(KMT_CONFIGURATOR_SOURCE_AUDIOCD);
    }
    // The image goes into the test's own folder, where a later disc can overwrite it.
    CComPtr<CComObject<WatchedCd>> Insert(const CdImage& image)
    {
        const auto cd = WatchedCd::Open(image.Write(folder.Path("")));
        EXPECT_EQ(Cd()->SetCdRipDiscAccess(cd->GetUnknown()), S_OK);
        return cd;
    }
    Names Items()
    {
        const CComQIPtr<IKMTranscoderItemConfigurator> root(transcoder);
        Names names;
        // Asks for names until an index fails. The string is emptied each time, because taking its
        // address again would otherwise lose the old one.
        for (CComBSTR name; root->GetChildName(static_cast<LONG>(names.size()), &name) == S_OK; name.Empty())
            names.push_back(Utf8FromWide(name.Text()));
        return names;
    }
    // Gives -1 for an empty list, so SetAll then does nothing.
    LONG Last() { return static_cast<LONG>(Items().size()) - 1; }

    CComPtr<IKMTranscoderProfile> SetTyped(LONG item, const wchar_t* type)
    {
        const auto profile = TypedProfiles::Create(type);
        EXPECT_EQ(Option<IKMTranscoderOptionSetEncoderProfile>(item, KMT_OPTION_SETENCODERPROFILE)->SetProfile(profile),
                  S_OK);
        return profile;
    }
    void SetAll(const wchar_t* type)
    {
        for (LONG item = 0; item <= Last(); ++item)
            SetTyped(item, type);
    }
    // The list adds the extension.
    void SetName(LONG item, const std::string& name)
    {
        Option<IKMTranscoderOptionSetOutputFileName>(item, KMT_OPTION_SETOUTPUTFILENAME)
            ->SetOutputFileName(CComBSTR(WideFromUtf8(name)), VARIANT_TRUE);
    }
    void SetAction(KMT_Error code, LONG action)
    {
        EXPECT_EQ(TranscoderOption<IKMTranscoderOptionActionOnError>(KMT_OPTION_ACTIONONERROR)->SetAction(code, action),
                  S_OK);
    }
    void RunAllItems()
    {
        Run();
        // Expects one finished job for each item, so it doesn't suit a list with an item switched
        // off. A failed assertion leaves just this helper; the test goes on.
        ASSERT_EQ(JobResults(), Names(Items().size(), "Finished"));
    }

    static double SoundLength(const Film& film)
    {
        // Measures the first sound alone; a film without sound counts as 0.
        if (film.sounds.empty())
            return 0;
        const Film::Sound& sound = film.sounds.begin()->second;
        return static_cast<double>(sound.samples.size()) / sound.rate;
    }
};
