// The tree of progress nodes, from which clients read how far a transcoder's jobs are.
#pragma once

#include "KMTOptions.h"

// Finished shows once the target can be opened. It doesn't tell that the source ended early, as a broken download does:
// compare the lengths that IKMDSMetaDataExtractor (KavoServices.h) reads. Failed may show before the job has removed
// its unfinished target.
enum TranscoderJobState : LONG
{
    TranscoderJobState_Pending = 0,
    TranscoderJobState_Running = 1,
    TranscoderJobState_Paused = 2, // only DVD analysis and DVD to DVD; other jobs read Running while they are paused
    TranscoderJobState_Finished = 3,
    TranscoderJobState_Aborted = 4,
    TranscoderJobState_Failed = 5,
};

// A run has ended when the root's state is TranscoderJobState_Finished or a later one: until then the root reads
// Running, also behind a job that has failed. It has also ended once CancelTranscoder returns, which waits until what a
// failed job left is gone. Jobs that it kept from beginning stay Pending, and so does the root if none had begun. A
// node's error code is in its options, under KMT_OPTION_ERROR_REPORT. A failed job of a list reads Running, without a
// code, until its retries are used up.
struct IKMTranscoderProgress : IUnknown
{
    static constexpr IID iid = "{F484984C-41AE-4DED-B107-7CAAABA2AA65}"_guid;
    virtual HRESULT GetName(BSTR* pName) = 0;
    virtual HRESULT GetJobState(TranscoderJobState* pState) = 0;
    // 0 to 1; the average of its children for a node without a value of its own.
    virtual HRESULT GetProgress(double* pProgress) = 0;
    virtual HRESULT GetChildCount(LONG* pCount) = 0;
    virtual HRESULT GetChild(LONG index, IKMTranscoderProgress** ppChild) = 0;
    virtual HRESULT GetOptions(IKMTranscoderOptions** ppOptions) = 0;
};
