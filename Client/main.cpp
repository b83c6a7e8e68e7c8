// Transcodes one file: a small client of the engine. A signal may end it at any time.
#include "Failure.h"
#include "OutputFormats.h"
#include "Run.h"

#include <UnfinishedFiles.h>
#include <comutils.h>

#include <clocale>
#include <cstdio>

int main(int count, char** values)
try
{
    CleanUpOnSignals();
    std::setlocale(LC_ALL, "");
    CoInitializeEx(nullptr, COINIT_MULTITHREADED);
    const Arguments arguments = Parse(count, values);
    if (arguments.wantsHelp)
        std::printf("%s\n%sextensions of OUTPUT: %s\n", Usage, Examples, Utf8FromWide(GetKnownExtensions()).c_str());
    else
        Transcode(arguments);
}
catch (const std::exception& failure)
{
    return Report(failure);
}
