// TransportStream FORM INPUT OUTPUT: gives a transport stream another form of packets: 188, 192, dlna, hdv or bdav.
#include "../Failure.h"

#include <KMTTransportStream.h>
#include <UnfinishedFiles.h>
#include <atlbase.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <map>
#include <vector>

namespace
{
// The keys are what the user types, and must match exactly; main asks for the key before Convert
// gets its value.
const std::map<std::string, TransportStreamType> Forms{
    {"188", TransportStreamType_Default_188},   {"192", TransportStreamType_Default_192},
    {"dlna", TransportStreamType_DLNA_TTS_192}, {"hdv", TransportStreamType_HDV_192},
    {"bdav", TransportStreamType_BDAV_192},
};

// Feeds the input to the converter in pieces and fetches after each what is ready. It closes the
// output itself, so that main keeps only a file whose last bytes were checked.
void Convert(TransportStreamType form, std::istream& input, std::ofstream& output)
{
    CComPtr<IKMTTransportStreamConverter> converter;
    Check(converter.CoCreateInstance(CLSID_KMTTransportStreamConverter), L"the engine can't be loaded");
    Check(converter->SetTargetType(form), L"the engine has no such form");

    constexpr LONG size = 0x10000;
    std::vector<BYTE> bytes(size);
    // One buffer serves both directions: a piece has been handed to the converter before the
    // output overwrites it.
    char* const buffer = reinterpret_cast<char*>(bytes.data());
    // One fetch may not be enough, since packets can grow: 65536 bytes in packets of 188 make
    // about 66930 in packets of 192.
    const auto writeWhatIsDone = [&] {
        for (LONG read = 0; SUCCEEDED(converter->GetData(size, bytes.data(), &read)) && read;)
            output.write(buffer, read);
    };
    // The last piece is mostly short, which already counts as a failed read, so the loop goes by
    // the bytes: a file of 70000 gives 65536, then 4464, then 0.
    while (input.read(buffer, size).gcount())
    {
        LONG written = 0;
        Check(converter->PutData(static_cast<LONG>(input.gcount()), bytes.data(), &written), L"the input has no clock");
        if (!written) // although all output was read
            throw Failure{L"the input is no transport stream"};
        writeWhatIsDone();
    }
    // The loop also ends when reading breaks off; only the end of the file sets eof.
    Check(input.eof() ? S_OK : E_FAIL, L"the input can't be read");
    Check(converter->PutEndOfStream(), L"the input is no transport stream, or has no clock");
    // The end of the stream can release packets that were held back until now.
    writeWhatIsDone();
    output.close(); // network folders may tell only now that it isn't whole
    // A failed write leaves its mark on the stream, so this one test covers all the writes above
    // and the closing.
    Check(output ? S_OK : E_FAIL, L"the output can't be written");
}
} // namespace

int main(int count, char** arguments)
try
{
    CleanUpOnSignals();
    if (count != 4 || !Forms.contains(arguments[1]))
        throw Failure{L"usage: TransportStream 188|192|dlna|hdv|bdav INPUT OUTPUT"};
    // Must come before the output is opened, which would empty the input.
    if (IsSameFile(WideFromUtf8(arguments[2]).c_str(), WideFromUtf8(arguments[3]).c_str()))
        throw Failure{L"the output is the input"};
    std::ifstream input(arguments[2], std::ios::binary);
    // Also before the output is opened: a missing input leaves an existing output as it was.
    Check(input ? S_OK : E_FAIL, L"the input can't be read");
    std::ofstream output;
    CUnfinishedFile unfinished; // as long as it isn't kept
    const auto open = [&] {
        output.open(arguments[3], std::ios::binary);
        return WideFromUtf8(arguments[3]);
    };
    // With an error code to fill, a path that doesn't exist yet is simply not a pipe, instead of
    // an exception.
    std::error_code none;
    if (std::filesystem::is_other(arguments[3], none))
        open(); // a pipe waits for its reader, and within `Begin` signals would wait, too
    else
        unfinished.Begin(open);
    Convert(Forms.at(arguments[1]), input, output);
    // Reached only when Convert has thrown nothing.
    unfinished.Keep();
}
catch (const std::exception& failure)
{
    return Report(failure);
}
