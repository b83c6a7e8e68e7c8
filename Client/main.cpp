// Transcodes one file: a small client of the engine.
#include "Failure.h"
#include "OutputFormats.h"
#include "Run.h"

#include <comutils.h>

#include <clocale>
#include <cstdio>

static volatile std::sig_atomic_t g_cancel = 0;

static int Run(int count, char** values)
try
{
    CoInitializeEx(nullptr, COINIT_MULTITHREADED);
    const Arguments arguments = Parse(count, values);
    if (arguments.wantsHelp)
        std::printf("%s%sextensions of OUTPUT: %s\n", Usage, Examples, Utf8FromWide(GetKnownExtensions()).c_str());
    else
        Transcode(arguments, g_cancel);
    return 0;
}
catch (const std::exception& failure)
{
    return Report(failure);
}

int main(int count, char** values)
{
    std::setlocale(LC_ALL, "");
    const auto cancel = [](int signal) {
        g_cancel = signal;
        std::signal(signal, SIG_DFL); // the second one ends at once
    };
    for (const int signal : {SIGINT, SIGTERM, SIGHUP})
    {
        if (std::signal(signal, cancel) == SIG_IGN) // as nohup wants it
            std::signal(signal, SIG_IGN);
    }
    const int status = Run(count, values);
    if (g_cancel)
        std::raise(g_cancel); // a shell ends its loop only for a program that a signal has ended
    return status;
}
