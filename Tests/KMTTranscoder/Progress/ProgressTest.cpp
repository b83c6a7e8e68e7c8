/*
 * Checks a tree of progress nodes in which a root sums up the state, error and progress of the
 * jobs below it. The values are worked out from the children when they are asked for, except that
 * a progress set on the node itself takes precedence. A final state becomes visible only after
 * CommitDelayedState, whereas an error code takes effect at once. The helpers below add jobs and
 * bring them into a given state in the order the nodes need.
 */
#include "KMTTranscoder/Progress/TranscoderProgress.h"
#include "Support/RecordingLogger.h"
#include "Support/TranscoderDriver.h"

namespace
{
using Node = CComPtr<CTranscoderProgress>;

Node AddChild(CTranscoderProgress* parent)
{
    Node child;
    EXPECT_EQ(parent->AddChild(CComBSTR(L"job"), &child), S_OK);
    return child;
}
void Write(CTranscoderProgress* node, TranscoderJobState state)
{
    node->SetJobState(state);
    // Relies on the final states being numbered from Finished upwards. Without the commit the job
    // would go on showing its earlier state.
    if (state >= TranscoderJobState_Finished)
        node->CommitDelayedState();
    // A failed job needs an error code to go with its state, since a node whose state and error
    // contradict each other is logged.
    if (state == TranscoderJobState_Failed)
        node->SetErrorCode(KMT_Error_CannotUseSource);
}
} // namespace

TEST(Progress, ParentsTellTheStateOfTheirJobs)
{
    constexpr auto Pending = TranscoderJobState_Pending, Running = TranscoderJobState_Running,
                   Paused = TranscoderJobState_Paused, Finished = TranscoderJobState_Finished,
                   Aborted = TranscoderJobState_Aborted, Failed = TranscoderJobState_Failed;
    // Jobs that aren't done outweigh those that are: one running job keeps the root running even
    // after another has failed. Paused goes before Running. Once all jobs are over, Failed goes
    // before Aborted, and Aborted before Finished.
    const struct
    {
        std::vector<TranscoderJobState> jobs;
        TranscoderJobState root;
    } cases[] = {
        {{}, Pending},
        {{Finished, Finished, Running}, Running},
        {{Finished, Aborted, Failed}, Failed},
        {{Finished, Aborted}, Aborted},
        {{Finished, Finished}, Finished},
        {{Pending, Finished}, Pending},
        {{Failed, Running}, Running},
        {{Running, Paused}, Paused},
    };
    for (const auto& row : cases)
    {
        const auto root = Make<CTranscoderProgress>();
        for (const TranscoderJobState state : row.jobs)
            Write(AddChild(root), state);
        EXPECT_EQ(StateOf(root), row.root) << testing::PrintToString(row.jobs);
    }
}

TEST(Progress, FinalStatesShowOnceTheyAreCommitted)
{
    const auto job = Make<CTranscoderProgress>();
    job->SetJobState(TranscoderJobState_Running);
    job->SetJobState(TranscoderJobState_Finished);
    EXPECT_EQ(StateOf(job), TranscoderJobState_Running);
    job->CommitDelayedState();
    EXPECT_EQ(StateOf(job), TranscoderJobState_Finished);
}

TEST(Progress, TheFirstErrorDecidesUntilTheNextRun)
{
    const auto root = Make<CTranscoderProgress>();
    const Node job = AddChild(root);
    job->SetErrorCode(KMT_Error_BuildEncoderGraph);
    job->SetErrorCode(KMT_Error_CannotUseSource);
    EXPECT_EQ(ErrorOf(job), KMT_Error_BuildEncoderGraph);
    // The error alone makes the job failed, with no state set and nothing to commit.
    EXPECT_EQ(StateOf(job), TranscoderJobState_Failed);
    EXPECT_EQ(ErrorOf(root), KMT_Error_BuildEncoderGraph);

    // A client reads it through the node's options.
    CComPtr<IKMTranscoderOptions> options;
    CComPtr<IKMTranscoderProgressOptionErrorReport> report;
    KMT_Error code = KMT_Error_NoError;
    ASSERT_EQ(job->GetOptions(&options), S_OK);
    ASSERT_EQ(GetOptionById(options.p, KMT_OPTION_ERROR_REPORT, &report), S_OK);
    EXPECT_EQ(report->GetErrorCode(&code), S_OK);
    EXPECT_EQ(code, KMT_Error_BuildEncoderGraph);

    const Node stopped = AddChild(root);
    // Not every code means a failure: this one makes the job read as aborted.
    stopped->SetErrorCode(static_cast<KMT_Error>(4));
    EXPECT_EQ(StateOf(stopped), TranscoderJobState_Aborted);

    ASSERT_EQ(root->SetName(CComBSTR(L"Root")), S_OK);
    // Clears the error and drops the children but keeps the name, so the root can serve for
    // another run.
    root->Reset();
    EXPECT_EQ(ErrorOf(root), KMT_Error_NoError);
    EXPECT_EQ(Text([&](BSTR* out) { return root->GetName(out); }), L"Root");
    LONG count = -1;
    EXPECT_EQ(root->GetChildCount(&count), S_OK);
    EXPECT_EQ(count, 0);
    EXPECT_EQ(ErrorOf(job), KMT_Error_BuildEncoderGraph); // the client's node goes on
}

TEST(Progress, IsTheAverageOfTheJobsUnlessItIsSet)
{
    const auto root = Make<CTranscoderProgress>();
    EXPECT_EQ(ProgressOf(root), 0);
    // The returned pointer is released at once; the root keeps the job alive.
    AddChild(root)->SetProgress(0.5);
    AddChild(root)->SetProgress(1);
    // The average of 0.5 and 1. These numbers are exact in binary, so they can be compared for
    // equality.
    EXPECT_EQ(ProgressOf(root), 0.75);
    // From here on the value set on the root hides the average of its jobs.
    root->SetProgress(0.2);
    EXPECT_EQ(ProgressOf(root), 0.2);

    CComPtr<IKMTranscoderProgress> child;
    EXPECT_EQ(root->GetChild(1, &child), S_OK);
    EXPECT_EQ(ProgressOf(child), 1);
    EXPECT_EQ(root->GetChild(2, &child), E_INVALIDARG);
    EXPECT_EQ(root->GetChild(-1, &child), E_INVALIDARG);
    EXPECT_EQ(root->GetChild(0, nullptr), E_POINTER);
}

TEST(Progress, LogsStatesThatContradictErrors)
{
    const RecordingLogger logger;
    RecordingLogger::OnNewThread([] {
        const auto root = Make<CTranscoderProgress>();
        Write(AddChild(root), TranscoderJobState_Failed);
        Write(AddChild(root), TranscoderJobState_Running);
        // Asking for the state is what writes the message: the root is running because of its
        // second job but carries the error of the first. The result itself isn't needed.
        StateOf(root);
    });
    // Exactly one message is expected, and its text is compared letter by letter.
    EXPECT_EQ(logger.Messages(), std::vector<std::wstring>{L"Inconsistend transcoder job state and error code "
                                                           L"(TranscoderJobState_Running, KMT_Error_CannotUseSource)"});
    EXPECT_EQ(logger.service->lines.at(0).function, L"CTranscoderProgress::GetJobState");
    // A number without a name is put into the text instead of causing an error.
    EXPECT_EQ(JobStateToString(static_cast<TranscoderJobState>(6)), L"<invalid value for transcoder job state 6>");
}
