// A transcoder of any kind as its client sees it: configurators, items, options and the progress tree.
#pragma once

#include "Support/Waiting.h"

#include <KMTTranscoders.h>
#include <comutils.h>

#include <gtest/gtest.h>

#include <string>
#include <vector>

// Drives a transcoder through its COM interfaces and turns unexpected results into test failures.
// Create has to come first, since the other calls that reach the engine go through the one
// transcoder pointer it fills. From there, settings are reached by way of source, target or a path
// of child indexes, and results by way of the progress tree, whose children are the jobs. Options
// and configurators arrive in variants and are converted to the interface asked for. Most checks
// are EXPECTs, which don't stop the test, so a failed lookup can hand back a null pointer.
template <class T> CComPtr<T> GetOption(IKMTranscoderOptions* options, const wchar_t* key)
{
    CComVariant value;
    CComPtr<T> option;
    EXPECT_EQ(options->GetOption(CComBSTR(key), &value), S_OK) << Utf8FromWide(key);
    EXPECT_EQ(CComUtils::CopyVariantToComPointer(&value, &option), S_OK);
    return option;
}
template <class T> CComPtr<T> GetOption(IKMTranscoderItemConfigurator* item, const wchar_t* key)
{
    CComPtr<IKMTranscoderOptions> options;
    EXPECT_EQ(item->GetItemOptions(&options), S_OK);
    return GetOption<T>(options, key);
}
// Children are fetched by name, so the index is first turned into one.
inline CComPtr<IKMTranscoderItemConfigurator> ChildOf(IKMTranscoderItemConfigurator* item, LONG index)
{
    CComBSTR name;
    CComPtr<IKMTranscoderItemConfigurator> child;
    EXPECT_EQ(item->GetChildName(index, &name), S_OK);
    EXPECT_EQ(item->GetChild(name, &child), S_OK);
    return child;
}

// A failed call fails the test and reads as pending, so HasEnded doesn't take it for an ended job.
inline TranscoderJobState StateOf(IKMTranscoderProgress* node)
{
    TranscoderJobState state = TranscoderJobState_Pending;
    EXPECT_EQ(node->GetJobState(&state), S_OK);
    return state;
}
// Relies on the order of the states: Finished, Aborted and Failed come after Pending, Running and
// Paused, as in the table of JobResults.
inline bool HasEnded(IKMTranscoderProgress* node)
{
    return StateOf(node) >= TranscoderJobState_Finished;
}
inline double ProgressOf(IKMTranscoderProgress* node)
{
    // Stays when the call fails, and is not past the 0 that WaitForProgress has as its default.
    double progress = -2;
    EXPECT_EQ(node->GetProgress(&progress), S_OK);
    return progress;
}
inline KMT_Error ErrorOf(IKMTranscoderProgress* node)
{
    CComPtr<IKMTranscoderOptions> options;
    // A failed call must not look like a job without an error.
    KMT_Error code = KMT_Error_General;
    EXPECT_EQ(node->GetOptions(&options), S_OK);
    EXPECT_EQ(GetOption<IKMTranscoderProgressOptionErrorReport>(options, KMT_OPTION_ERROR_REPORT)->GetErrorCode(&code),
              S_OK);
    return code;
}

class TranscoderDriver
{
public:
    using Path = std::vector<LONG>; // the places of children, from the root down

    // In place of the one before.
    void Create(const wchar_t* kind)
    {
        CComPtr<IKMTranscoderManager> manager;
        // The old one goes first: CreateTranscoder writes through the pointer's address, and a
        // reference still held there would be lost.
        transcoder = nullptr;
        // Leaves only this method, with a null transcoder. Callers have to check for that before
        // they go on.
        ASSERT_EQ(manager.CoCreateInstance(CLSID_KMTranscoderManager), S_OK);
        ASSERT_EQ(manager->CreateTranscoder(CComBSTR(kind), &transcoder), S_OK);
    }

    // Null when this kind has no such configurator.
    template <class T> CComPtr<T> Source(const wchar_t* name) const
    {
        CComPtr<IKMTranscoderSource> source;
        EXPECT_EQ(transcoder->GetSource(&source), S_OK);
        // The raw pointer lets the compiler deduce Side, which it can't do from a CComPtr.
        return Configurator<T>(source.p, name);
    }
    HRESULT OpenDisc(const std::wstring& path) const
    {
        // The result goes to the caller unchecked, so a test can also open a folder that is
        // refused.
        return Source<IKMTranscoderConfiguratorFolderPath>(KMT_CONFIGURATOR_FOLDERPATH)->SetFolderPath(CComBSTR(path));
    }
    CComPtr<IKMTranscoderConfiguratorFolderPath> TargetFolder() const
    {
        CComPtr<IKMTranscoderTarget> target;
        EXPECT_EQ(transcoder->GetTarget(&target), S_OK);
        return Configurator<IKMTranscoderConfiguratorFolderPath>(target.p, KMT_CONFIGURATOR_FOLDERPATH);
    }
    void SetTargetFolder(const std::wstring& path) const
    {
        EXPECT_EQ(TargetFolder()->SetFolderPath(CComBSTR(path)), S_OK);
    }

    // {} is the root, {1} its second child and {1, 0} the first child of that.
    CComPtr<IKMTranscoderItemConfigurator> Item(const Path& path) const
    {
        CComPtr<IKMTranscoderItemConfigurator> item;
        EXPECT_EQ(transcoder->GetItemConfigurator(&item), S_OK);
        for (const LONG index : path)
            item = ChildOf(item, index);
        return item;
    }
    // Of a file; with a second index, of one of its streams.
    template <class T> CComPtr<T> Option(const wchar_t* key, const Path& path) const
    {
        return GetOption<T>(Item(path), key);
    }
    // The braces matter: Path{3} holds the one place 3, while Path(3) would hold three zeros.
    template <class T> CComPtr<T> Option(LONG item, const wchar_t* key) const { return Option<T>(key, Path{item}); }
    template <class T> CComPtr<T> TranscoderOption(const wchar_t* key) const
    {
        CComPtr<IKMTranscoderOptions> options;
        EXPECT_EQ(transcoder->GetOptions(&options), S_OK);
        return GetOption<T>(options, key);
    }

    CComPtr<IKMTranscoderProgress> AllJobs() const
    {
        CComPtr<IKMTranscoderProgress> root;
        EXPECT_EQ(transcoder->GetProgress(&root), S_OK);
        return root;
    }
    LONG CountJobs() const
    {
        LONG count = 0;
        EXPECT_EQ(AllJobs()->GetChildCount(&count), S_OK);
        return count;
    }
    CComPtr<IKMTranscoderProgress> Job(LONG index) const
    {
        CComPtr<IKMTranscoderProgress> job;
        EXPECT_EQ(AllJobs()->GetChild(index, &job), S_OK);
        return job;
    }
    // Until the first job is past that progress, or has ended.
    void WaitForProgress(double past = 0) const
    {
        // An ended job counts too, or one that fails early would hold up the test until Eventually
        // gives up. The job is fetched anew for each look, and there has to be a first one
        // already.
        EXPECT_TRUE(Eventually([&] { return ProgressOf(Job(0)) > past || HasEnded(Job(0)); }));
    }
    // "Finished", "Failed 6" and so on, a word for each job.
    std::vector<std::string> JobResults() const
    {
        // Indexed by the state, so the order must be that of TranscoderJobState.
        constexpr const char* names[] = {"Pending", "Running", "Paused", "Finished", "Aborted", "Failed"};
        std::vector<std::string> results;
        for (LONG i = 0; i < CountJobs(); ++i)
        {
            const TranscoderJobState state = StateOf(Job(i));
            const KMT_Error code = ErrorOf(Job(i));
            // State 5 with code 6 gives "Failed 6". Code 0 adds nothing, so state 3 with it is
            // just "Finished".
            results.push_back(names[state] + (code ? " " + std::to_string(code) : std::string()));
        }
        return results;
    }

    CComPtr<IKMTranscoder> transcoder;

private:
    template <class T, class Side> static CComPtr<T> Configurator(Side* side, const wchar_t* name)
    {
        CComVariant value;
        CComPtr<T> configurator;
        // A refusal is no test failure here: the pointer stays null and the caller decides what
        // that means.
        if (side->GetConfigurator(CComBSTR(name), &value) == S_OK)
            CComUtils::CopyVariantToComPointer(&value, &configurator);
        return configurator;
    }
};
