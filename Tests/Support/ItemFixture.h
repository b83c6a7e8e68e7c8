// File items and their jobs on real little files.
#pragma once

#include "Interfaces/KMTTranscoders.h"
#include "KMTTranscoder/Helper/Metadata/MetadataHelper.h"
#include "KMTTranscoder/Options/ItemTree.h"
#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorFile.h"
#include "KMTTranscoder/ItemProcessor/KMItemProcessorFile.h"
#include "Interfaces/KMTProfileProperties.h"
#include "KMTTranscoder/Progress/TranscoderProgress.h"
#include "Runtime/KMFUri.h"
#include "Support/Com.h"
#include "Support/MediaGraph.h"
#include "Support/GenericProfiles.h"
#include "Support/TranscoderDriver.h"

#include <functional>

// The transcoder as a job sees it.
struct FakeController : IKMTranscoderController
{
    LONG PreventPause() override { return ++blockers; }
    LONG AllowPause() override { return --blockers; }
    bool IsAbortRequested() override
    {
        // The hook runs before the flag is read, so a test can set isAborted in it and have this
        // same poll report it.
        if (onPoll)
            onPoll();
        return isAborted;
    }
    bool IsPauseRequested() override { return isPaused; }
    void WaitForResume() override
    {
        // Returns as soon as the hook does; clearing the flag afterwards ends the pause, so the
        // next IsPauseRequested says no.
        if (onWait)
            onWait();
        isPaused = false;
    }

    // Calls of PreventPause that AllowPause has not yet matched; 0 when they are balanced.
    LONG blockers = 0;
    bool isAborted = false, isPaused = false;
    std::function<void()> onPoll, onWait;
};

class ItemTest : public testing::Test
{
protected:
    ItemTest() { EXPECT_EQ(CKMItemConfiguratorFileRoot::Create(&root), S_OK); }
    ~ItemTest() override
    {
        // The members would be released only after this body, so both are let go by hand before
        // the locks are counted.
        root = nullptr;
        progress = nullptr;
        EXPECT_EQ(_pAtlModule->GetLockCount(), locks) << "an object is left";
    }

    HRESULT Add(const std::wstring& uri, LONG before = -1)
    {
        return root->AddChildItemConfigurator(before, CComBSTR(uri));
    }
    CComPtr<CKMItemConfiguratorFile> GetItem(LONG index = 0) const
    {
        return root->GetChildAs<CKMItemConfiguratorFile>(index);
    }
    static CComPtr<IKMTranscoderProfileGeneric> SetProfile(IKMTranscoderItemConfigurator* item, const wchar_t* type)
    {
        const auto profile = MakeGenericProfile(type);
        const auto option = GetOption<IKMTranscoderOptionGenericProfile>(item, KMT_OPTION_GENERICPROFILE);
        EXPECT_EQ(option->SetProfile(profile), S_OK);
        return profile;
    }

    // What a job does with a processor.
    HRESULT Run(CKMItemProcessorDirectShow& processor)
    {
        // The first failure is the result, and the steps up to the wait that stand behind it are
        // left out. StopGraph is called even when CreateGraph failed, and its own failure doesn't
        // change the result; DeleteGraph follows only when StopGraph succeeded.
        HRESULT hr = processor.CreateGraph();
        if (SUCCEEDED(hr))
            hr = processor.StartGraph();
        if (SUCCEEDED(hr))
            hr = processor.WaitForGraphStop(&controller);
        if (SUCCEEDED(processor.StopGraph()))
        {
            EXPECT_EQ(processor.DeleteGraph(), S_OK);
        }
        return hr;
    }
    HRESULT Convert(const std::wstring& target, LONG index = 0)
    {
        // Each job gets a fresh progress, so GetError and GetProgress tell of the latest Convert
        // and have nothing to read before the first.
        progress = Make<CTranscoderProgress>().p;
        CKMItemProcessorFile processor(progress, GetItem(index), GetItem(index)->GetSourceUri().c_str(),
                                       target.c_str());
        return Run(processor);
    }
    KMT_Error GetError() const { return ErrorOf(progress); }
    double GetProgress() const { return ProgressOf(progress); }

    // Declared before root, and so counted before the constructor makes it; the destructor expects
    // the same number again.
    const LONG locks = _pAtlModule->GetLockCount();
    const MediaFolder folder;
    CComPtr<CKMItemConfiguratorFileRoot> root;
    CComPtr<CTranscoderProgress> progress; // of the last job
    FakeController controller;
};
