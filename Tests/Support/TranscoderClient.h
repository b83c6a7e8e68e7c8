// A client of a transcoder.
#pragma once

#include "Support/EventRecorder.h"
#include "Support/GenericProfiles.h"
#include "Support/MediaGraph.h"
#include "Support/TranscoderDriver.h"

#include <atomic>
#include <filesystem>
#include <functional>
#include <string>
#include <vector>

using Events = std::vector<std::wstring>;
using Names = std::vector<std::string>;

// The engine as a client sees it, with one folder for its files.
class TranscoderClient : public testing::Test, protected TranscoderDriver
{
protected:
    // Keeps the pointer, not a copy of the text, so pass a literal or something else that outlives
    // the test. The transcoder itself is made in SetUp.
    explicit TranscoderClient(const wchar_t* kindOfTranscoder) : kind(kindOfTranscoder) {}
    // While the folder is there.
    ~TranscoderClient() override { transcoder = nullptr; }

    void SetUp() override
    {
        // The assertions in Create leave only Create. Without this macro SetUp would go on with a
        // null transcoder.
        ASSERT_NO_FATAL_FAILURE(Create(kind));
        events = Record(transcoder);
        files = Source<IKMTranscoderConfiguratorSourceFilesList>(KMT_CONFIGURATOR_SOURCE_FILESLIST);
        std::filesystem::create_directory(folder.Path("out"));
        SetTargetFolder(folder.WidePath("out"));
    }

    HRESULT Add(const std::string& path) { return files->AddFile(-1, CComBSTR(WideFromUtf8(path))); }
    HRESULT SetGeneric(LONG item, const wchar_t* type, const Settings& settings = {})
    {
        return Option<IKMTranscoderOptionGenericProfile>(item, KMT_OPTION_GENERICPROFILE)
            ->SetProfile(MakeGenericProfile(type, settings));
    }
    void Register(IUnknown* callback)
    {
        LONG cookie = 0;
        const auto registry = TranscoderOption<IKMTranscoderOptionCallbackRegistry>(KMT_OPTION_CALLBACKREGISTRY);
        EXPECT_EQ(registry->Register(CComVariant(callback), &cookie), S_OK);
    }

    // Starts and waits for the last event; cancels when a number of jobs has ended.
    Events Run(int cancelAfter = 0)
    {
        // Atomic, as the handler may write it on another thread while this one polls it.
        std::atomic<bool> isCompleted = false;
        events->then = [&](const std::wstring& event) {
            // With 2 the counter goes 2, 1, 0 and the second job to end cancels. With the default
            // 0 it starts at -1 and goes further down, so nothing is cancelled here.
            if (event == L"Item.Completed" && --cancelAfter == 0)
                transcoder->CancelTranscoder();
            isCompleted = event == L"Completed";
        };
        EXPECT_EQ(transcoder->StartTranscoder(), S_OK);
        EXPECT_TRUE(Eventually([&] { return isCompleted.load(); }));
        transcoder->CancelTranscoder(); // the handler is left too
        // The handler refers to locals of this call, so it must not outlive it.
        events->then = nullptr;
        return events->Take();
    }
    Names Files(const std::string& name = "out") const { return NamesIn(folder.Path(name)); }
    std::string Out(const std::string& name) const { return folder.Path("out/" + name); }

    const wchar_t* const kind;
    // Members are destroyed before base classes, so this goes before the driver's transcoder
    // would. That is why the destructor lets go of the transcoder first.
    MediaFolder folder;
    CComPtr<IKMTranscoderConfiguratorSourceFilesList> files;
    CComPtr<CComObject<EventRecorder>> events;
};

// Says what to do about target files that exist.
struct TargetCallback : FakeObject<IKMTCallbackTargetFileError>
{
    HRESULT OnTargetFileError(KMT_Error code, BSTR, BSTR targetPath, LONG* pAction, BSTR* pNewPath) override
    {
        asked.push_back(targetPath);
        EXPECT_EQ(code, KMT_Error_FileExists);
        *pAction = action;
        *pNewPath = newPath.Copy();
        // The answer is filled in, but the job gets it only on return: what runs here happens
        // between question and answer.
        if (then)
            then();
        return S_OK;
    }
    std::vector<std::wstring> asked;
    LONG action = 0;
    // Each answer gets a copy, which the caller has to free, so one callback can answer many
    // times.
    CComBSTR newPath;
    std::function<void()> then; // on the job's thread
};
