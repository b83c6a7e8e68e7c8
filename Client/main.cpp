// Transcodes one file: a small client of the engine.
#include "Failure.h"
#include "OutputFormats.h"
#include "Run.h"

#include <comutils.h>

#include <clocale>
#include <cstdio>

static volatile std::sig_atomic_t g_cancel = 0;

int main(int count, char** values)
{
    std::setlocale(LC_ALL, "");
    const auto cancel = [](int signal) {
        g_cancel = 1;
        std::signal(signal, SIG_DFL); // the second one ends at once
    };
    for (const int signal : {SIGINT, SIGTERM, SIGHUP})
    {
        if (std::signal(signal, cancel) == SIG_IGN) // as nohup wants it
            std::signal(signal, SIG_IGN);
    }
    try
    {
        CoInitializeEx(nullptr, COINIT_MULTITHREADED);
        const Arguments arguments = Parse(count, values);
        if (arguments.wantsHelp)
            std::printf("%s%sextensions of OUTPUT: %s\n", usage, examples, Utf8FromWide(GetKnownExtensions()).c_str());
        else
            Transcode(arguments, g_cancel);
        return 0;
    }
    catch (const std::exception& failure)
    {
        return Report(failure);
    }
}
