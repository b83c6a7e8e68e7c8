/*
 * Turns the XML text of a timeline into a Project and back. ReadProject decodes the stream, has
 * MSXML parse it and walks the elements; ReadFormat takes a group's attributes, and ReadClip takes
 * one clip and gets the end of the clip in front as its earliest place. Faults of the text are
 * thrown as ProjectFault by Require, failed calls by ThrowIfFailed. WriteProject builds a new
 * document from the value, with attribute names that must match those of the reading half.
 */
#include "Project.h"

#include "Windows/Paths.h"

#include <msxml.h>

#include <algorithm>
#include <climits>
#include <optional>

namespace Media::Editing
{
namespace
{
constexpr size_t MostBytes = 8 << 20;
// Bounds each time that is read, 3.6e12 units, so the sums in Clip::End() stay far from the limit
// of 64 bits.
constexpr REFERENCE_TIME LatestTime = 100LL * 3600 * Second;
constexpr size_t Decimals = 7; // of a second
constexpr int MostAudioGroups = 8;

// A plain function, so callers build the message even when the condition holds; what they put into
// it must be valid in both cases.
void Require(bool condition, const std::wstring& fault)
{
    if (!condition)
        throw ProjectFault{fault};
}

CComPtr<IXMLDOMDocument> NewDocument()
{
    CComPtr<IXMLDOMDocument> document;
    ThrowIfFailed(document.CoCreateInstance(CLSID_DOMDocument60));
    return document;
}

// --------------------------------------------------------------------------------------------------------- reading
std::wstring ReadText(IStream* stream)
{
    ThrowIfFailed(stream->Seek({0}, STREAM_SEEK_SET, nullptr));
    std::string bytes;
    char block[16384];
    // The 1 only gets the loop started. A short block doesn't end it, only one without bytes does.
    for (ULONG read = 1; read > 0;)
    {
        read = 0;
        ThrowIfFailed(stream->Read(block, sizeof(block), &read));
        bytes.append(block, std::min<size_t>(read, sizeof(block)));
        // Tested after each block, so an endless stream is given up soon after the limit.
        Require(bytes.size() <= MostBytes, L"more than 8 MiB");
    }
    if (bytes.starts_with("\xEF\xBB\xBF"))
        bytes.erase(0, 3);
    std::wstring text = WideFromUtf8(bytes);
    // Bytes that aren't valid UTF-8 don't survive the way there and back, so the comparison finds
    // them.
    Require(Utf8FromWide(text) == bytes, L"not in UTF-8");
    return text;
}

// Takes plain digits only: no sign, no space, not an empty text. The limit is tested after each
// digit, so the number can't overflow for the limits used here. With most = 240, "1234" fails at
// its last digit.
std::optional<int64_t> ToNumber(std::wstring_view digits, int64_t most)
{
    int64_t number = 0;
    for (const wchar_t digit : digits)
    {
        if (digit < '0' || digit > '9')
            return {};
        number = number * 10 + (digit - '0');
        if (number > most)
            return {};
    }
    return digits.empty() ? std::nullopt : std::optional(number);
}

// Joins the digits before the point with the decimals, filled up to seven. "1.5" becomes "1" and
// "5000000", so 15000000. Without a point there are eight zeros, of which substr(1) drops one as
// if it were the point. "1." is refused, ".5" is half a second.
std::optional<REFERENCE_TIME> ToTime(const std::wstring& text)
{
    const size_t point = std::min(text.find('.'), text.size());
    const std::wstring decimals = text.substr(point);
    if (decimals.size() == 1 || decimals.size() > Decimals + 1)
        return {};
    // As a whole number of 100 ns.
    return ToNumber(text.substr(0, point) + (decimals + std::wstring(Decimals + 1 - decimals.size(), '0')).substr(1),
                    LatestTime);
}

// A side that isn't a number counts as 0 and fails the test, as "25/" does. "25" gets 1 below the
// stroke, "50/2" is reduced to 25/1, and "1/2" is refused because rates start at 1.
std::optional<AVRational> ToRate(const std::wstring& text, int most)
{
    const size_t stroke = text.find('/');
    const int64_t above = ToNumber(text.substr(0, stroke), INT_MAX).value_or(0);
    const int64_t below = stroke == text.npos ? 1 : ToNumber(text.substr(stroke + 1), INT_MAX).value_or(0);
    if (below < 1 || above < below || above > most * below)
        return {};
    AVRational rate{};
    av_reduce(&rate.num, &rate.den, above, below, INT_MAX);
    return rate;
}

class Element
{
public:
    explicit Element(IXMLDOMElement* element) : m_element(element) {}

    std::wstring GetName() const
    {
        CComBSTR name;
        ThrowIfFailed(m_element->get_nodeName(&name));
        return name.Text();
    }
    // Texts and comments are passed over.
    std::vector<Element> GetChildren() const
    {
        std::vector<Element> children;
        CComPtr<IXMLDOMNode> node;
        for (ThrowIfFailed(m_element->get_firstChild(&node)); node;)
        {
            if (const CComQIPtr<IXMLDOMElement> child(node); child)
                children.emplace_back(child);
            // Empties node before the next call fills it, while before keeps the old node alive as
            // long as it is asked.
            const CComPtr<IXMLDOMNode> before = std::exchange(node, nullptr);
            ThrowIfFailed(before->get_nextSibling(&node));
        }
        return children;
    }
    // The attribute as convert reads it; without a default it must be there. possible: for the message.
    template <class Convert>
    auto Get(const wchar_t* name, const std::wstring& possible, const Convert& convert,
             decltype(convert(L"")) byDefault = {}) const
    {
        const std::optional<std::wstring> text = Find(name);
        const auto value = text ? convert(*text) : byDefault;
        // Gives, for example, <clip> needs out; possible is ..., or with a bad value <clip> can't
        // have out="x"; possible is .... A bad value never falls back to the default.
        Require(value.has_value(), L"<" + GetName() + L"> " + (text ? L"can't have " : L"needs ") + name +
                                       (text ? L"=\"" + *text + L"\"" : L"") + L"; possible is " + possible);
        return *value;
    }
    std::wstring GetFile() const
    {
        return Get(L"file", L"a path or file URL", [](const std::wstring& text) {
            std::wstring file;
            return !text.empty() && SUCCEEDED(ResolveFileUrl(text, &file)) ? std::optional(file) : std::nullopt;
        });
    }
    // Values must be multiples of step itself, not steps counted from least: 8 to 32 by 8 allows
    // 8, 16, 24 and 32. A default isn't checked against the range.
    int GetNumber(const wchar_t* name, int least, int most, int step = 1, std::optional<int64_t> byDefault = {}) const
    {
        const wchar_t* const kind = step == 2 ? L", even" : step == 8 ? L", by 8" : L"";
        const auto convert = [&](const std::wstring& text) {
            const std::optional<int64_t> number = ToNumber(text, most);
            return number && *number >= least && *number % step == 0 ? number : std::nullopt;
        };
        return static_cast<int>(Get(name, FormatText(L"%d to %d%ls", least, most, kind), convert, byDefault));
    }
    REFERENCE_TIME GetTime(const wchar_t* name, std::optional<REFERENCE_TIME> byDefault = {}) const
    {
        return Get(name, L"a time in seconds, up to 360000, with at most seven decimals", ToTime, byDefault);
    }

private:
    std::optional<std::wstring> Find(const wchar_t* name) const
    {
        CComVariant value;
        ThrowIfFailed(m_element->getAttribute(CComBSTR(name), &value));
        // A missing attribute comes as a null variant with a success code. An empty one is a
        // string and must stay different, so that it is refused and not replaced by the default.
        if (value.vt != VT_BSTR)
            return {};
        return value.bstrVal ? value.bstrVal : L"";
    }

    CComPtr<IXMLDOMElement> m_element;
};

Clip ReadClip(const Element& element, REFERENCE_TIME endOfLast, const std::filesystem::path& folder)
{
    Require(element.GetName() == L"clip" && element.GetChildren().empty(), L"a group holds only <clip/>");
    Clip clip{.file = element.GetFile()};
    // Joining with an absolute path gives that path alone, so only relative names really count
    // from the folder.
    if (!IsWindowsForm(clip.file))
        clip.file = WideFromUtf8((folder / Utf8FromWide(clip.file)).native());
    clip.in = element.GetTime(L"in", 0);
    clip.out = element.GetTime(L"out");
    clip.place = element.GetTime(L"place", endOfLast);
    Require(clip.out > clip.in, L"a <clip> ends before it begins: its out is not above its in");
    // Keeps the clips of a group sorted and free of overlaps; GetDuration relies on it when it
    // looks at the last clip alone.
    Require(clip.place >= endOfLast, L"a <clip> has its place before the end of the one in front");
    // Each time passed its own limit, but not their sum: a clip of 2 hours placed at 99 hours ends
    // at 101.
    Require(clip.End() <= LatestTime, L"more than 100 hours");
    return clip;
}

GroupFormat ReadFormat(const Element& element)
{
    GroupFormat format{.isVideo = element.GetName() == L"video"};
    if (format.isVideo)
    {
        // Width and height must be even because the pictures have colour planes of half the size.
        constexpr int MostRate = 240;
        format.width = element.GetNumber(L"width", 16, 8192, 2);
        format.height = element.GetNumber(L"height", 16, 8192, 2);
        format.frameRate = element.Get(L"rate", L"25 or 30000/1001, 1 to 240",
                                       [](const std::wstring& text) { return ToRate(text, MostRate); });
        return format;
    }
    Require(element.GetName() == L"audio", L"<" + element.GetName() + L"> is neither <video> nor <audio>");
    format.sampleRate = element.GetNumber(L"rate", 8000, 192000);
    format.channels = element.GetNumber(L"channels", 1, 8);
    format.bits = element.GetNumber(L"bits", 8, 32, 8, 16);
    return format;
}

// --------------------------------------------------------------------------------------------------------- writing
using Attributes = std::initializer_list<std::pair<const wchar_t*, std::wstring>>;

// The document makes the element, the parent takes it; for the root both are the document. Values
// go in as they are, since MSXML escapes them when it writes the text.
CComPtr<IXMLDOMElement> AddElement(IXMLDOMDocument* document, IXMLDOMNode* parent, const wchar_t* name,
                                   Attributes attributes = {})
{
    CComPtr<IXMLDOMElement> element;
    ThrowIfFailed(document->createElement(CComBSTR(name), &element));
    for (const auto& [key, value] : attributes)
        ThrowIfFailed(element->setAttribute(CComBSTR(key), CComVariant(value.c_str())));
    ThrowIfFailed(parent->appendChild(element, nullptr));
    return element;
}

// Adding a whole second puts a 1 in front of the remainder, which keeps its leading zeros until
// substr drops the 1: 500 becomes "10000500" and then "0.0000500". Times must not be negative.
std::wstring ToText(REFERENCE_TIME time)
{
    return std::to_wstring(time / Second) + L"." + std::to_wstring(Second + time % Second).substr(1);
}

CComPtr<IXMLDOMElement> AddGroup(IXMLDOMDocument* document, IXMLDOMNode* root, const GroupFormat& format)
{
    using std::to_wstring;
    if (format.isVideo)
        return AddElement(document, root, L"video",
                          {{L"width", to_wstring(format.width)},
                           {L"height", to_wstring(format.height)},
                           {L"rate", to_wstring(format.frameRate.num) + L"/" + to_wstring(format.frameRate.den)}});
    return AddElement(document, root, L"audio",
                      {{L"rate", to_wstring(format.sampleRate)},
                       {L"channels", to_wstring(format.channels)},
                       {L"bits", to_wstring(format.bits)}});
}
} // namespace

REFERENCE_TIME Project::GetDuration() const
{
    REFERENCE_TIME duration = 0;
    for (const Group& group : groups)
        duration = std::max(duration, group.clips.empty() ? 0 : group.clips.back().End());
    return duration;
}

// The type is looked up before opening, since opening a pipe can already wait. With the error
// code, status doesn't throw; a missing file isn't "other" and so gets its error from
// OpenFileStream.
HRESULT OpenRegularFile(const std::wstring& path, IStream** stream)
{
    std::error_code missing;
    const std::filesystem::file_status status = std::filesystem::status(NativePath(path.c_str()), missing);
    return std::filesystem::is_other(status) ? E_ACCESSDENIED : OpenFileStream(path, stream);
}

Project ReadProject(IStream* stream, const std::filesystem::path& folder)
{
    const CComPtr<IXMLDOMDocument> document = NewDocument();
    CComPtr<IXMLDOMElement> top;
    VARIANT_BOOL isWellFormed = VARIANT_FALSE;
    ThrowIfFailed(document->loadXML(CComBSTR(ReadText(stream)), &isWellFormed));
    // Bad XML is reported by the flag, not by a failing HRESULT, so ThrowIfFailed alone would let
    // it pass.
    Require(isWellFormed && document->get_documentElement(&top) == S_OK, L"no well-formed XML");
    const Element root(top);
    Require(root.GetName() == L"timeline", L"<" + root.GetName() + L"> is no <timeline>");

    Project project;
    int videoGroups = 0, audioGroups = 0;
    for (const Element& element : root.GetChildren())
    {
        Group& group = project.groups.emplace_back();
        group.format = ReadFormat(element);
        Require(group.format.isVideo ? ++videoGroups <= 1 : ++audioGroups <= MostAudioGroups,
                L"more than one <video> or eight <audio>");
        for (const Element& clip : element.GetChildren())
            group.clips.push_back(ReadClip(clip, group.clips.empty() ? 0 : group.clips.back().End(), folder));
    }
    return project;
}

std::string WriteProject(const Project& project)
{
    const CComPtr<IXMLDOMDocument> document = NewDocument();
    const CComPtr<IXMLDOMElement> root = AddElement(document, document, L"timeline");
    for (const Group& group : project.groups)
    {
        const CComPtr<IXMLDOMElement> element = AddGroup(document, root, group.format);
        for (const Clip& clip : group.clips)
            AddElement(document, element, L"clip",
                       {{L"file", clip.file},
                        {L"in", ToText(clip.in)},
                        {L"out", ToText(clip.out)},
                        {L"place", ToText(clip.place)}});
    }
    CComBSTR text;
    // The text comes as UTF-16 from the root alone, so the declaration is added by hand to name
    // the encoding that is really written.
    ThrowIfFailed(root->get_xml(&text));
    return "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n" + Utf8FromWide(text.Text()) + "\n";
}
} // namespace Media::Editing
