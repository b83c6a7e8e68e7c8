// A client of a transcoder.
#pragma once

#include "EventRecorder.h"
#include "KMTTranscoder/Options/OptionContainer.h"
#include "Tests/Support/MediaGraph.h"

#include <algorithm>
#include <condition_variable>

using Events = std::vector<std::wstring>;
using Names = std::vector<std::string>;

// The engine as a client sees it, with one folder for its files.
class TranscoderClient : public testing::Test
{
protected:
    explicit TranscoderClient(const wchar_t* kindOfTranscoder) : kind(kindOfTranscoder) {}

    // Each step needs the one before. An assertion that fails here ends SetUp, and GoogleTest then
    // skips the test's body.
    void SetUp() override
    {
        CComPtr<IKMTranscoderManager> manager;
        ASSERT_EQ(manager.CoCreateInstance(CLSID_KMTranscoderManager), S_OK);
        ASSERT_EQ(manager->CreateTranscoder(CComBSTR(kind), &transcoder), S_OK);
        events = Record(transcoder);
        // Null for a kind that takes no list of files; Add can't be used then.
        files = Source<IKMTranscoderConfiguratorSourceFilesList>(KMT_CONFIGURATOR_SOURCE_FILESLIST);
        std::filesystem::create_directory(folder.Path("out"));
        // SetTargetFolder asserts too, but that leaves only the method itself. The temporary
        // string lives until the call is over.
        SetTargetFolder(CComBSTR(folder.WidePath("out")));
    }

    // Null when this kind has no such configurator.
    template <class T> CComPtr<T> Source(const wchar_t* name)
    {
        CComPtr<IKMTranscoderSource> source;
        CComVariant value;
        CComPtr<T> configurator;
        EXPECT_EQ(transcoder->GetSource(&source), S_OK);
        // The result is ignored on purpose: without such a configurator the variant stays empty,
        // and the caller gets null instead of a failed test.
        source->GetConfigurator(CComBSTR(name), &value);
        CComUtils::CopyVariantToComPointer(&value, &configurator);
        return configurator;
    }
    // Asserts rather than expects, as each pointer is used by the next step.
    void SetTargetFolder(BSTR newPath)
    {
        CComPtr<IKMTranscoderTarget> target;
        CComPtr<IKMTranscoderConfiguratorFolderPath> path;
        CComVariant value;
        ASSERT_EQ(transcoder->GetTarget(&target), S_OK);
        ASSERT_EQ(target->GetConfigurator(CComBSTR(KMT_CONFIGURATOR_FOLDERPATH), &value), S_OK);
        ASSERT_EQ(CComUtils::CopyVariantToComPointer(&value, &path), S_OK);
        ASSERT_EQ(path->SetFolderPath(newPath), S_OK);
    }
    HRESULT Add(const std::string& path) { return files->AddFile(-1, CComBSTR(WideFromUtf8(path))); }

    // Goes from the root to the child's name, from there to the child and then to its option,
    // since children are fetched by name and not by index.
    template <class T> CComPtr<T> Option(LONG item, const wchar_t* key)
    {
        CComPtr<IKMTranscoderItemConfigurator> root, child;
        CComPtr<T> option;
        CComBSTR name;
        EXPECT_EQ(transcoder->GetItemConfigurator(&root), S_OK);
        EXPECT_EQ(root->GetChildName(item, &name), S_OK);
        EXPECT_EQ(root->GetChild(name, &child), S_OK);
        EXPECT_EQ(GetOptionById(child.p, key, &option), S_OK);
        return option;
    }
    template <class T> CComPtr<T> TranscoderOption(const wchar_t* key)
    {
        CComPtr<IKMTranscoderOptions> options;
        CComPtr<T> option;
        EXPECT_EQ(transcoder->GetOptions(&options), S_OK);
        EXPECT_EQ(GetOptionById(options.p, key, &option), S_OK);
        return option;
    }
    void Register(IUnknown* callback)
    {
        // The cookie is dropped, so a test can't use it to take the callback back.
        LONG cookie = 0;
        const auto registry = TranscoderOption<IKMTranscoderOptionCallbackRegistry>(KMT_OPTION_CALLBACKREGISTRY);
        EXPECT_EQ(registry->Register(CComVariant(callback), &cookie), S_OK);
    }

    // Starts and waits for the last event; cancels when a number of jobs has ended.
    Events Run(int cancelAfter = 0)
    {
        // The handler below refers to these locals. It has to be taken away before they go.
        std::mutex lock;
        std::condition_variable ended;
        bool isCompleted = false;
        events->then = [&](const std::wstring& event) {
            // Counts down before it compares: 3 cancels at the third ended job, while 0 starts at
            // -1 and never gets back to zero in a run. It comes before the lock, because
            // std::mutex isn't recursive and an event raised inside the cancel would block on it.
            if (event == L"Item.Completed" && --cancelAfter == 0)
                transcoder->CancelTranscoder();
            const std::lock_guard guard(lock);
            // An event that comes later would turn this false again: "Completed" has to be the
            // last one.
            isCompleted = event == L"Completed";
            ended.notify_all();
        };
        EXPECT_EQ(transcoder->StartTranscoder(), S_OK);
        // Taken only after the start, so that events raised meanwhile don't wait for this thread.
        std::unique_lock guard(lock);
        // Gives the lock up while it sleeps. The condition is looked at first, so a run that is
        // over by now isn't missed. After 60 seconds the test fails instead of hanging.
        EXPECT_TRUE(ended.wait_for(guard, std::chrono::seconds(60), [&] { return isCompleted; }));
        // Events during the cancel need the lock, so it can't be held across that call.
        guard.unlock();
        transcoder->CancelTranscoder(); // the handler is left too
        // The locals end with this call, and a handler left behind would write to them.
        events->then = nullptr;
        return events->Take();
    }
    // "Finished", "Failed 6" and so on, a word for each job.
    std::vector<std::string> Results()
    {
        CComPtr<IKMTranscoderProgress> root;
        LONG count = 0;
        EXPECT_EQ(transcoder->GetProgress(&root), S_OK);
        EXPECT_EQ(root->GetChildCount(&count), S_OK);
        std::vector<std::string> results;
        // Jobs are listed in the order of the progress tree, whatever order they ended in.
        for (LONG i = 0; i < count; ++i)
        {
            CComPtr<IKMTranscoderProgress> job;
            CComPtr<IKMTranscoderOptions> options;
            CComPtr<IKMTranscoderProgressOptionErrorReport> report;
            TranscoderJobState state = TranscoderJobState_Pending;
            KMT_Error code = KMT_Error_NoError;
            EXPECT_EQ(root->GetChild(i, &job), S_OK);
            EXPECT_EQ(job->GetJobState(&state), S_OK);
            EXPECT_EQ(job->GetOptions(&options), S_OK);
            EXPECT_EQ(GetOptionById(options.p, KMT_OPTION_ERROR_REPORT, &report), S_OK);
            EXPECT_EQ(report->GetErrorCode(&code), S_OK);
            // Indexed by the state, so the order must be that of TranscoderJobState.
            constexpr const char* names[] = {"Pending", "Running", "Paused", "Finished", "Aborted", "Failed"};
            // State 4 with code 0 gives "Aborted", state 5 with code 6 "Failed 6".
            results.push_back(names[state] + (code ? " " + std::to_string(code) : std::string()));
        }
        return results;
    }
    // The names in a folder, sorted.
    std::vector<std::string> Files(const std::string& name = "out")
    {
        std::vector<std::string> names;
        // Names only, without the folder's path. A folder inside is listed like a file, and its
        // contents are not.
        for (const auto& entry : std::filesystem::directory_iterator(folder.Path(name)))
            names.push_back(entry.path().filename());
        // The iterator promises no order, so tests could not compare the names without this.
        // Capitals come before small letters.
        std::ranges::sort(names);
        return names;
    }

    const wchar_t* const kind;
    // Declared before the transcoder and therefore destroyed after it: the files are still there
    // while the engine is let go.
    MediaFolder folder;
    CComPtr<IKMTranscoder> transcoder;
    CComPtr<IKMTranscoderConfiguratorSourceFilesList> files;
    CComPtr<CComObject<EventRecorder>> events;
};

// Says what to do about target files that exist.
struct TargetCallback : FakeObject<IKMTCallbackTargetFileError>
{
    HRESULT OnTargetFileError(KMT_Error code, BSTR, BSTR targetPath, LONG* pAction, BSTR* pNewPath) override
    {
        // Noted before anything else, so then already finds this question in the list.
        asked.push_back(targetPath);
        EXPECT_EQ(code, KMT_Error_FileExists);
        *pAction = action;
        *pNewPath = newPath.Copy();
        // Runs after the answer is set and before the job gets it, so a test can act while the job
        // waits.
        if (then)
            then();
        return S_OK;
    }
    // The target paths asked about, in order. The job's thread adds to it, so read it when the run
    // is over.
    std::vector<std::wstring> asked;
    LONG action = 0;
    // Copied for each answer, and the caller frees the copy.
    CComBSTR newPath;
    std::function<void()> then; // on the job's thread
};
