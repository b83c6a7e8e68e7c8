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
constexpr REFERENCE_TIME LatestTime = 100LL * 3600 * Second;
constexpr size_t Decimals = 7; // of a second
constexpr int MostAudioGroups = 8;

void Require(bool condition)
{
    if (!condition)
        AtlThrow(HRESULT_FROM_WIN32(ERROR_INVALID_DATA));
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
    for (ULONG read = 1; read > 0;)
    {
        read = 0;
        ThrowIfFailed(stream->Read(block, sizeof(block), &read));
        bytes.append(block, std::min<size_t>(read, sizeof(block)));
        Require(bytes.size() <= MostBytes);
    }
    if (bytes.starts_with("\xEF\xBB\xBF"))
        bytes.erase(0, 3);
    std::wstring text = WideFromUtf8(bytes);
    Require(Utf8FromWide(text) == bytes);
    return text;
}

int64_t ToNumber(std::wstring_view digits, int64_t least, int64_t most)
{
    int64_t number = 0;
    Require(!digits.empty());
    for (const wchar_t digit : digits)
    {
        Require(digit >= '0' && digit <= '9');
        number = number * 10 + (digit - '0');
        Require(number <= most);
    }
    Require(number >= least);
    return number;
}

class Element
{
public:
    explicit Element(IXMLDOMElement* element) : m_element(element) {}

    bool Is(const wchar_t* name) const
    {
        CComBSTR own;
        ThrowIfFailed(m_element->get_nodeName(&own));
        return own == name;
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
            const CComPtr<IXMLDOMNode> before = std::exchange(node, nullptr);
            ThrowIfFailed(before->get_nextSibling(&node));
        }
        return children;
    }
    // An attribute without a default must be there.
    std::wstring GetText(const wchar_t* name) const
    {
        const std::optional<std::wstring> text = Find(name);
        Require(text && !text->empty());
        return *text;
    }
    int GetNumber(const wchar_t* name, int least, int most, std::optional<int> byDefault = {}) const
    {
        return byDefault && !Find(name) ? *byDefault : static_cast<int>(ToNumber(GetText(name), least, most));
    }
    REFERENCE_TIME GetTime(const wchar_t* name, std::optional<REFERENCE_TIME> byDefault = {}) const
    {
        if (byDefault && !Find(name))
            return *byDefault;
        const std::wstring text = GetText(name);
        const size_t point = text.find('.');
        REFERENCE_TIME time = ToNumber(text.substr(0, point), 0, LatestTime / Second) * Second;
        if (point != text.npos)
        {
            const std::wstring decimals = text.substr(point + 1);
            Require(!decimals.empty() && decimals.size() <= Decimals);
            time += ToNumber(decimals + std::wstring(Decimals - decimals.size(), '0'), 0, Second);
        }
        Require(time <= LatestTime);
        return time;
    }
    AVRational GetFraction(const wchar_t* name, int least, int most) const
    {
        const std::wstring text = GetText(name);
        const size_t stroke = text.find('/');
        const int64_t above = ToNumber(text.substr(0, stroke), 1, INT_MAX);
        const int64_t below = stroke == text.npos ? 1 : ToNumber(text.substr(stroke + 1), 1, INT_MAX);
        Require(above >= least * below && above <= most * below);
        AVRational fraction{};
        av_reduce(&fraction.num, &fraction.den, above, below, INT_MAX);
        return fraction;
    }

private:
    std::optional<std::wstring> Find(const wchar_t* name) const
    {
        CComVariant value;
        ThrowIfFailed(m_element->getAttribute(CComBSTR(name), &value));
        if (value.vt != VT_BSTR)
            return {};
        return value.bstrVal ? value.bstrVal : L"";
    }

    CComPtr<IXMLDOMElement> m_element;
};

Clip ReadClip(const Element& element, REFERENCE_TIME endOfLast, const std::filesystem::path& folder)
{
    Require(element.Is(L"clip") && element.GetChildren().empty());
    Clip clip;
    Require(SUCCEEDED(ResolveFileUrl(element.GetText(L"file"), &clip.file)));
    if (!IsWindowsForm(clip.file))
        clip.file = WideFromUtf8((folder / Utf8FromWide(clip.file)).native());
    clip.in = element.GetTime(L"in", 0);
    clip.out = element.GetTime(L"out");
    clip.place = element.GetTime(L"place", endOfLast);
    Require(clip.out > clip.in && clip.place >= endOfLast && clip.End() <= LatestTime);
    return clip;
}

GroupFormat ReadFormat(const Element& element)
{
    GroupFormat format{.isVideo = element.Is(L"video")};
    if (format.isVideo)
    {
        format.width = element.GetNumber(L"width", 16, 8192);
        format.height = element.GetNumber(L"height", 16, 8192);
        format.frameRate = element.GetFraction(L"rate", 1, 240);
        Require(format.width % 2 == 0 && format.height % 2 == 0);
        return format;
    }
    Require(element.Is(L"audio"));
    format.sampleRate = element.GetNumber(L"rate", 8000, 192000);
    format.channels = element.GetNumber(L"channels", 1, 8);
    format.bits = element.GetNumber(L"bits", 8, 32, 16);
    Require(format.bits % 8 == 0);
    return format;
}

// --------------------------------------------------------------------------------------------------------- writing
using Attributes = std::initializer_list<std::pair<const wchar_t*, std::wstring>>;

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
    Require(isWellFormed && document->get_documentElement(&top) == S_OK);
    const Element root(top);
    Require(root.Is(L"timeline"));

    Project project;
    int videoGroups = 0, audioGroups = 0;
    for (const Element& element : root.GetChildren())
    {
        Group& group = project.groups.emplace_back();
        group.format = ReadFormat(element);
        Require(group.format.isVideo ? ++videoGroups <= 1 : ++audioGroups <= MostAudioGroups);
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
    ThrowIfFailed(root->get_xml(&text));
    return "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n" + Utf8FromWide(text.Text()) + "\n";
}
} // namespace Media::Editing
