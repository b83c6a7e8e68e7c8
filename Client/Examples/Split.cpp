// Split FILE FOLDER LIMIT: cuts an MP4 or QuickTime film into MP4 files that play on their own, without encoding
// anything again. The limit of a part: bytes, from 1048576 on, or minutes as in "30min", from 18 on.
#include "../Steps.h"

#include <UnfinishedFiles.h>

#include <cstdlib>

namespace
{
void Split(const char* source, const char* target, KMT_SplitMode mode, LONGLONG limit)
{
    const auto transcoder = CreateTranscoder(KMT_TRANSCODERID_FILESPLIT);
    Check(AddFile(transcoder, FullPath(source)), L"the film can't be read");
    SetTargetFolder(transcoder, target);
    const auto option = Option<IKMTranscoderOptionSplitLimit>(Child(RootItem(transcoder), 0), KMT_OPTION_SPLITLIMIT);
    Check(option->SetSplitMode(mode), L"parts can't have such a limit");
    Check(option->SetSplitLimit(limit), L"parts can't have such a limit");

    Check(transcoder->StartTranscoder(), L"the split can't be started");
    if (const Job job = GetJob(transcoder, 0); !Finishes(job))
        throw Failure{GetErrorCode(job) == KMT_Error_NotValidSource ? L"the film is damaged, or can't be copied"
                                                                    : L"the parts can't be written"};
}
} // namespace

int main(int count, char** arguments)
try
{
    CleanUpOnSignals();
    char* unit = nullptr;
    const LONGLONG limit = count == 4 ? std::strtoll(arguments[3], &unit, 10) : 0;
    const bool isTime = limit > 0 && std::string(unit) == "min";
    if (limit <= 0 || (*unit && !isTime))
        throw Failure{L"usage: Split FILE FOLDER BYTES|MINUTESmin"};
    if (limit < (isTime ? 18 : 1 << 20)) // the engine would take more without a word
        throw Failure{isTime ? L"parts can't be shorter than 18 minutes"
                             : L"parts can't be smaller than 1048576 bytes"};
    CoInitializeEx(nullptr, COINIT_MULTITHREADED);
    Split(arguments[1], arguments[2], isTime ? KMT_SplitMode_Time : KMT_SplitMode_Size, isTime ? limit * 60000 : limit);
}
catch (const std::exception& failure)
{
    return Report(failure);
}
