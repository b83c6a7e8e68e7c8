/*
 * Saves the analysis results of a DVD to a stream and reads them back, in binary or as XML. Both
 * forms go through one row of numbers, with three in the head and thirteen for each result.
 * Writing fills the row, puts the check sum in and then encodes it; reading decodes it and makes
 * results only after size, check sum, version and disc mark have agreed. The check sum is taken
 * over the binary form in either case, so spacing in the XML doesn't affect it.
 */
#include "DvdState.h"

#include <msxml.h>

#include <array>
#include <set>
#include <span>
#include <zlib.h>

extern "C"
{
#include <libavutil/intreadwrite.h>
}

namespace Discs
{
namespace
{
// Both forms hold one row of numbers: those of the head, then those of each result. The binary form has them in 32
// bits.
using Numbers = std::vector<LONG>;
constexpr std::array HeadNames{"check", "version", "disc"};
constexpr std::array ResultNames{"title", "angle",  "chapter", "frameTime", "telecine",  "interlaced", "topFieldFirst",
                                 "width", "height", "cropTop", "cropLeft",  "cropRight", "cropBottom"};
using Results = VideoAnalysisResults;
// These must keep the order of the last nine names in ResultNames, since the XML pairs names and
// numbers by position alone. Before them come the three numbers of the place and the frame time.
constexpr std::array Values{&Results::Telecined, &Results::Interlaced, &Results::TopFieldFirst,
                            &Results::Width,     &Results::Height,     &Results::CropTop,
                            &Results::CropLeft,  &Results::CropRight,  &Results::CropBottom};
constexpr LONG Version = 1;
constexpr size_t MostBytes = 16 << 20;

void Require(bool condition)
{
    if (!condition)
        ThrowDamaged();
}

LONG GetMark(const DvdDisc& disc)
{
    // The manager's tables always count. The set has its numbers in rising order and once each,
    // which the running check sum needs to come out the same at each call.
    std::set<int> sets{0};
    for (const DvdTitle& title : disc.GetTitles())
        sets.insert(title.set->number);
    uLong mark = 0;
    for (const int set : sets)
    {
        const std::vector<uint8_t> tables = disc.ReadSoundTables(set);
        mark = crc32_z(mark, tables.data(), tables.size());
    }
    return static_cast<LONG>(mark);
}

std::string ToBinary(std::span<const LONG> numbers)
{
    std::string bytes(4 * numbers.size(), '\0');
    // The highest byte goes first whatever the machine, so 1 becomes 00 00 00 01.
    for (size_t i = 0; i < numbers.size(); ++i)
        AV_WB32(&bytes[4 * i], numbers[i]);
    return bytes;
}

Numbers FromBinary(const std::string& bytes)
{
    Require(bytes.size() % 4 == 0);
    Numbers numbers;
    for (size_t at = 0; at < bytes.size(); at += 4)
        numbers.push_back(static_cast<LONG>(AV_RB32(&bytes[at])));
    return numbers;
}

LONG GetCheck(std::span<const LONG> numbers)
{
    // The first number is left out, because the check sum itself goes there. The row must not be
    // empty.
    const std::string bytes = ToBinary(numbers.subspan(1));
    return static_cast<LONG>(crc32_z(0, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size()));
}

std::string ToXml(const Numbers& numbers)
{
    std::string text = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n";
    auto next = numbers.begin();
    const auto addTag = [&](const char* begin, const auto& names, const char* end) {
        // Each call moves the shared iterator on by as many numbers as there are names, so the row
        // has to hold whole groups.
        text += begin;
        for (const char* const name : names)
            text += std::string(" ") + name + "=\"" + std::to_string(*next++) + "\"";
        text += end;
    };
    addTag("<dvd", HeadNames, ">\n");
    while (next != numbers.end())
        addTag("  <video", ResultNames, "/>\n");
    return text + "</dvd>";
}

void ReadAttributes(IXMLDOMElement& element, std::span<const char* const> names, Numbers& numbers)
{
    for (const char* const name : names)
    {
        CComVariant value;
        // A missing attribute gives S_FALSE, which is a success code, hence the comparison with
        // S_OK.
        Require(element.getAttribute(CComBSTR(WideFromUtf8(name)), &value) == S_OK &&
                SUCCEEDED(value.ChangeType(VT_I4)));
        numbers.push_back(value.lVal);
    }
}

Numbers FromXml(const std::string& text)
{
    CComPtr<IXMLDOMDocument> document;
    CComPtr<IXMLDOMElement> root;
    VARIANT_BOOL isWellFormed = VARIANT_FALSE;
    if (const HRESULT hr = document.CoCreateInstance(CLSID_DOMDocument60); FAILED(hr))
        AtlThrow(hr);
    document->loadXML(CComBSTR(WideFromUtf8(text)), &isWellFormed);
    Require(isWellFormed && document->get_documentElement(&root) == S_OK);
    Numbers numbers;
    ReadAttributes(*root, HeadNames, numbers);
    CComPtr<IXMLDOMNode> node;
    root->get_firstChild(&node);
    // The exchange empties node before get_nextSibling fills it again; behind the last child it
    // stays null and the loop ends.
    while (const CComPtr<IXMLDOMNode> current = std::exchange(node, nullptr))
    {
        // Comments and other nodes that aren't elements fail this query and are passed over.
        if (const CComQIPtr<IXMLDOMElement> element{current.p})
            ReadAttributes(*element, ResultNames, numbers);
        current->get_nextSibling(&node);
    }
    return numbers;
}

std::string ReadRest(IStream& stream)
{
    std::string bytes;
    // A read may give less than a whole block; only one that gives nothing is the end. The first
    // value of count just lets the loop begin.
    for (ULONG count = 1; count > 0;)
    {
        char block[4096];
        if (const HRESULT hr = stream.Read(block, sizeof(block), &count); FAILED(hr))
            AtlThrow(hr);
        // The size is tested again at the last, empty read, so what gets through is shorter than
        // MostBytes.
        Require(count <= sizeof(block) && bytes.size() < MostBytes);
        bytes.append(block, count);
    }
    return bytes;
}
} // namespace

void WriteState(IStream& stream, VideoDvdSerializationType type, const DvdDisc& disc, const DvdResults& results)
{
    Numbers numbers{0, Version, GetMark(disc)};
    for (const auto& [place, result] : results)
    {
        numbers.insert(numbers.end(),
                       {place.title, place.angle, place.chapter, static_cast<LONG>(result.AvgTimePerFrame)});
        for (const auto value : Values)
            numbers.push_back(result.*value);
    }
    // Comes last, as it covers all the numbers behind it.
    numbers[0] = GetCheck(numbers);
    const std::string bytes = type == VDST_Xml ? ToXml(numbers) : ToBinary(numbers);
    ULONG written = 0;
    const HRESULT hr = stream.Write(bytes.data(), static_cast<ULONG>(bytes.size()), &written);
    // A stream may report success and still have taken only a part.
    if (FAILED(hr) || written != bytes.size())
        AtlThrow(FAILED(hr) ? hr : STG_E_MEDIUMFULL);
}

DvdResults ReadState(IStream& stream, VideoDvdSerializationType type, const DvdDisc& disc)
{
    const Numbers numbers = (type == VDST_Xml ? FromXml : FromBinary)(ReadRest(stream));
    // True for 3, 16 or 29 numbers: a head and whole results. It has to come before the next
    // check, which reads the first three.
    Require(numbers.size() % ResultNames.size() == HeadNames.size());
    Require(numbers[0] == GetCheck(numbers) && numbers[1] == Version && numbers[2] == GetMark(disc));
    DvdResults results;
    for (auto next = numbers.begin() + HeadNames.size(); next != numbers.end();)
    {
        Results& result = results[{next[0], next[1], next[2]}];
        result.AvgTimePerFrame = next[3];
        next += 4;
        for (const auto value : Values)
            result.*value = *next++;
    }
    return results;
}
} // namespace Discs
