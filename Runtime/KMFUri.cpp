#include "Runtime/KMFUri.h"
#include "Runtime/Paths.h"

#include <algorithm>
#include <optional>
#include <string_view>

namespace
{
bool IsLetter(wchar_t c)
{
    return (c >= L'a' && c <= L'z') || (c >= L'A' && c <= L'Z');
}
bool IsDigit(wchar_t c)
{
    return c >= L'0' && c <= L'9';
}
bool IsLetterOrDigit(wchar_t c)
{
    return IsLetter(c) || IsDigit(c);
}
bool IsHexDigit(wchar_t c)
{
    return IsDigit(c) || (c >= L'a' && c <= L'f') || (c >= L'A' && c <= L'F');
}
bool IsOneOf(wchar_t c, std::wstring_view set)
{
    return set.find(c) != set.npos;
}

// ---------------------------------------------------------------------------------------------------------- grammar
struct ParsedUri
{
    std::wstring scheme, host, request, path, query, fragment;
    std::optional<std::wstring> userInfo;
    std::vector<std::wstring> segments;
    KMFURI_HOSTNAME_TYPE hostType = KMFURI_HOSTNAME_OTHER;
    LONG port = -1;
};

// Ordered choice without going back: the first alternative that matches is taken for good, also when the rest of the
// text then doesn't match. A rule moves on when it matches and stays where it is when it doesn't.
class uri_parser
{
public:
    explicit uri_parser(std::wstring_view text) : m_text(text) {}

    // The whole text must match.
    std::optional<ParsedUri> Parse()
    {
        if ((Begin() && NestedForm()) || (Begin() && FileForm()) || (Begin() && GenericForm()))
            if (AtEnd())
                return std::move(m_uri);
        return {};
    }

private:
    bool Begin()
    {
        m_at = 0;
        m_uri = {};
        return true;
    }
    bool AtEnd() const { return m_at == m_text.size(); }
    bool Is(size_t at, bool (*accept)(wchar_t)) const { return at < m_text.size() && accept(m_text[at]); }
    std::wstring From(size_t begin) const { return std::wstring(m_text.substr(begin, m_at - begin)); }
    bool Back(size_t begin)
    {
        m_at = begin;
        return false;
    }

    bool Text(std::wstring_view text)
    {
        if (!m_text.substr(m_at).starts_with(text))
            return false;
        m_at += text.size();
        return true;
    }
    template <class Accept> bool OneOrMore(Accept accept)
    {
        const size_t begin = m_at;
        while (!AtEnd() && accept(m_text[m_at]))
            ++m_at;
        return m_at > begin;
    }
    // One or more characters that stand in a URI as they are, escapes, and the given ones.
    bool Characters(std::wstring_view more)
    {
        const size_t begin = m_at;
        while (!AtEnd())
        {
            const wchar_t c = m_text[m_at];
            if (c == L'%' && Is(m_at + 1, IsHexDigit) && Is(m_at + 2, IsHexDigit))
                m_at += 3;
            else if (IsLetterOrDigit(c) || IsOneOf(c, L"$-_.+!*'(), {}|\\^~[]`") || (c >= 0x80 && c <= 0xFF) ||
                     IsOneOf(c, more))
                ++m_at;
            else
                break;
        }
        return m_at > begin;
    }

    // scheme:[another URI], and behind it nothing or path, query and fragment
    bool NestedForm()
    {
        if (!Scheme())
            return false;
        m_uri.scheme = From(0);
        if (!Text(L":["))
            return false;
        const size_t host = m_at;
        if (!NestedText())
            return false;
        m_uri.host = From(host);
        m_uri.hostType = KMFURI_HOSTNAME_NESTED;
        if (!Text(L"]"))
            return false;
        if (!AtEnd())
            return PathQueryFragment();
        m_uri.segments = {L"/"};
        return true;
    }
    // The inner URI may itself hold another one, to any depth.
    bool NestedText()
    {
        const auto plain = [](wchar_t c) { return c != L'[' && c != L']'; };
        size_t depth = 0, begin = m_at;
        for (; Scheme() && Text(L":["); begin = m_at)
            ++depth;
        m_at = begin;
        if (!OneOrMore(plain))
            return false;
        for (; depth > 0; --depth)
        {
            if (!Text(L"]"))
                return false;
            OneOrMore(plain);
        }
        return true;
    }

    // No query and no fragment.
    bool FileForm()
    {
        if (!Text(L"file://"))
            return false;
        m_uri.scheme = L"file";
        HostWithPort();
        if (Path())
            m_uri.request = m_uri.path;
        return true;
    }

    bool GenericForm()
    {
        if (!Scheme())
            return false;
        m_uri.scheme = From(0);
        if (!Text(L":"))
            return false;
        Text(L"//");
        UserInfo();
        if (!HostWithPort())
            return PathQueryFragment();
        PathQueryFragment();
        return true;
    }

    // At least two characters: a drive letter is no scheme.
    bool Scheme()
    {
        const size_t begin = m_at;
        if (!Is(m_at, IsLetter))
            return false;
        ++m_at;
        return OneOrMore([](wchar_t c) { return IsLetterOrDigit(c) || IsOneOf(c, L"+-."); }) || Back(begin);
    }

    bool UserInfo()
    {
        const size_t begin = m_at;
        if (!Characters(L";?&="))
            return false;
        if (const size_t colon = m_at; Text(L":") && !Characters(L";?&="))
            m_at = colon;
        std::wstring userInfo = From(begin);
        if (!Text(L"@"))
            return Back(begin);
        m_uri.userInfo = std::move(userInfo);
        return true;
    }

    bool HostWithPort()
    {
        const size_t begin = m_at;
        if (Ipv4Address())
            m_uri.hostType = KMFURI_HOSTNAME_IPV4;
        else if (Ipv6Reference())
            m_uri.hostType = KMFURI_HOSTNAME_IPV6;
        else if (DomainName())
            m_uri.hostType = KMFURI_HOSTNAME_DOMAIN;
        else if (Characters(L""))
            m_uri.hostType = KMFURI_HOSTNAME_OTHER;
        else
            return false;
        m_uri.host = From(begin);
        Port();
        return true;
    }
    bool Port()
    {
        const size_t begin = m_at;
        if (!Text(L":") || !OneOrMore(IsDigit))
            return Back(begin);
        LONGLONG port = 0;
        for (const wchar_t c : m_text.substr(begin + 1, m_at - begin - 1))
            if ((port = port * 10 + (c - L'0')) > INT32_MAX)
                return Back(begin);
        m_uri.port = static_cast<LONG>(port);
        return true;
    }
    bool Ipv4Address()
    {
        const size_t begin = m_at;
        for (int group = 0; group < 4; ++group)
        {
            if (group > 0 && !Text(L"."))
                return Back(begin);
            size_t digits = 0;
            for (; digits < 3 && Is(m_at, IsDigit); ++digits)
                ++m_at;
            if (digits == 0)
                return Back(begin);
        }
        return true;
    }
    bool Ipv6Reference()
    {
        const size_t begin = m_at;
        return (Text(L"[") && OneOrMore([](wchar_t c) { return IsHexDigit(c) || IsOneOf(c, L":."); }) && Text(L"]")) ||
               Back(begin);
    }
    // Labels with a dot behind each and a top label, or a single label.
    bool DomainName()
    {
        const size_t begin = m_at;
        size_t top = begin;
        while (Label(IsLetterOrDigit) && Text(L"."))
            top = m_at;
        m_at = top;
        return (top > begin && Label(IsLetter)) || (Back(begin), Label(IsLetterOrDigit));
    }
    // Dashes stand only between letters or digits.
    bool Label(bool (*first)(wchar_t))
    {
        if (!Is(m_at, first))
            return false;
        for (size_t next = ++m_at; next < m_text.size(); ++next)
            if (IsLetterOrDigit(m_text[next]))
                m_at = next + 1;
            else if (m_text[next] != L'-')
                break;
        return true;
    }

    bool PathQueryFragment()
    {
        const size_t begin = m_at;
        const bool path = Path();
        const bool request = Marked(L"?", &m_uri.query) || path;
        m_uri.request = From(begin);
        return Marked(L"#", &m_uri.fragment) || request;
    }
    bool Path()
    {
        const size_t begin = m_at;
        if (!Text(L"/"))
            return false;
        m_uri.segments.emplace_back(L"/");
        for (size_t segment = m_at;; segment = m_at)
        {
            const bool named = Characters(L";:|@&=");
            if (!Text(L"/") && !named)
                break;
            m_uri.segments.push_back(From(segment));
        }
        m_uri.path = From(begin);
        return true;
    }
    // The mark and whatever follows it.
    bool Marked(std::wstring_view mark, std::wstring* part)
    {
        const size_t begin = m_at;
        if (!Text(mark))
            return false;
        Characters(L";/?:@&=");
        *part = From(begin);
        return true;
    }

    std::wstring_view m_text;
    size_t m_at = 0;
    ParsedUri m_uri;
};

// ------------------------------------------------------------------------------------------------------ preparation
bool EqualIgnoringCase(const std::wstring& a, const wchar_t* b)
{
    return _wcsicmp(a.c_str(), b) == 0;
}

// The platform's URL functions take and give one byte of UTF-8 in each wide character.
std::wstring WideFromBytes(const std::string& bytes)
{
    std::wstring text;
    for (const char c : bytes)
        text += static_cast<unsigned char>(c);
    return text;
}
std::string BytesFromWide(const std::wstring& text)
{
    std::string bytes;
    for (const wchar_t c : text)
        bytes += static_cast<char>(c);
    return bytes;
}

std::wstring UrlFromPath(const std::wstring& path)
{
    const std::wstring absolute = Paths::IsAbsolute(path) ? path : GetFullPathName(path);
    std::wstring url;
    return SUCCEEDED(UrlCreateFromPath(WideFromBytes(Utf8FromWide(absolute)), &url)) ? url : absolute;
}

// file:///C|/x means drive C, and several slashes count as one.
void TidyFileUrl(std::wstring& url)
{
    constexpr size_t start = std::wstring_view(L"file:///").size();
    if (url.size() <= start + 1 || _wcsnicmp(url.c_str(), L"file://", start - 1) != 0)
        return;
    if (url[start + 1] == L'|' && IsLetter(url[start]) && (url.size() == start + 2 || url[start + 2] == L'/'))
        url[start + 1] = L':';
    url.erase(
        std::unique(url.begin() + start - 1, url.end(), [](wchar_t a, wchar_t b) { return a == L'/' && b == L'/'; }),
        url.end());
}

// Where another URI stands in brackets behind the scheme: position and length with the brackets, or no length.
std::pair<size_t, size_t> FindNestedUri(const std::wstring& text)
{
    const size_t begin = text.find(L':') + 1;
    if (begin == 0 || begin >= text.size() || text[begin] != L'[')
        return {};
    size_t depth = 0;
    for (size_t at = begin; at < text.size(); ++at)
        if (text[at] == L'[')
            ++depth;
        else if (text[at] == L']' && --depth == 0)
            return {begin, at + 1 - begin};
    return {};
}

struct SchemePort
{
    const wchar_t* scheme;
    LONG port;
};
constexpr SchemePort SchemePorts[] = {
    {L"ftp", 21}, {L"http", 80}, {L"https", 443}, {L"mailto", 25}, {L"gopher", 70}, {L"news", 119}, {L"nntp", 119},
};

LONG DefaultPort(const std::wstring& scheme)
{
    for (const SchemePort& row : SchemePorts)
        if (EqualIgnoringCase(scheme, row.scheme))
            return row.port;
    return -1;
}

bool IsThisMachine(const std::wstring& host, KMFURI_HOSTNAME_TYPE type)
{
    if (type != KMFURI_HOSTNAME_IPV4)
        return EqualIgnoringCase(host, L"localhost");
    constexpr unsigned char loopback[] = {127, 0, 0, 1}; // as it goes over the network
    const uint32_t address = PlatformInetAddr(Utf8FromWide(host).c_str());
    return std::memcmp(&address, loopback, sizeof address) == 0;
}
} // namespace

std::unique_ptr<CKMFUri> CKMFUri::Create(const wchar_t* text, bool escaped)
{
    auto uri = std::make_unique<CKMFUri>();
    return uri->Parse(text, escaped) ? std::move(uri) : nullptr;
}

bool CKMFUri::Parse(const wchar_t* text, bool escaped)
{
    m_bEscaped = escaped;
    if (!text || !*text)
        return false;
    std::wstring url = PathIsURLW(text) ? text : UrlFromPath(text);
    TidyFileUrl(url);

    // What stands in brackets is nobody's business here: it passes as a host of the same length.
    const auto [nestedAt, nestedLength] = FindNestedUri(url);
    const std::wstring nested = url.substr(nestedAt, nestedLength);
    if (nestedLength)
        url.replace(nestedAt, nestedLength, L"//" + std::wstring(nestedLength - 2, L'x'));
    if (std::wstring canonical; SUCCEEDED(UrlCanonicalize(url, &canonical)))
        url = std::move(canonical);
    if (!escaped)
        url = Escape(url.c_str());
    url.replace(nestedAt, nestedLength, nested);

    std::optional<ParsedUri> parsed = uri_parser(url).Parse();
    if (!parsed)
        return false;

    CKMFUri uri;
    uri.m_bEscaped = escaped;
    uri.m_eHostType = parsed->hostType;
    uri.m_strPath = std::move(parsed->path);
    uri.m_strFragment = std::move(parsed->fragment);
    uri.m_strHost = std::move(parsed->host);
    uri.m_strRequest = std::move(parsed->request);
    uri.m_strQuery = std::move(parsed->query);
    uri.m_strScheme = std::move(parsed->scheme);
    uri.m_strUserInfo = std::move(parsed->userInfo).value_or(L"");
    uri.m_segments = std::move(parsed->segments);
    uri.m_bLocalFile = UrlIsW(url.c_str(), URLIS_FILEURL);
    uri.m_bLocalHost = IsThisMachine(uri.m_strHost, uri.m_eHostType);
    uri.m_strLocalPath = uri.m_strPath;
    if (uri.m_bLocalFile)
    {
        std::wstring path;
        const bool converted = SUCCEEDED(PathCreateFromUrl(url, &path));
        if (!converted || uri.m_strHost.empty())
            uri.m_bLocalHost = true;
        if (converted)
        {
            // The drive takes the place of the leading slash.
            auto& segments = uri.m_segments;
            if (uri.m_bLocalHost && segments.size() >= 2 && segments[0] == L"/" && segments[1].size() <= 3 &&
                Paths::IsWindowsForm(segments[1]))
            {
                segments[0] = segments[1].substr(0, 2);
                segments[1] = L"/";
                uri.m_strPath.erase(0, 1);
            }
            uri.m_strLocalPath = WideFromUtf8(BytesFromWide(path));
            uri.m_bUNC = PathIsUNCW(uri.m_strLocalPath.c_str());
        }
    }

    const LONG defaultPort = DefaultPort(uri.m_strScheme);
    uri.m_bDefaultPort = parsed->port < 0 || parsed->port == defaultPort;
    uri.m_nPort = parsed->port < 0 ? defaultPort : parsed->port;
    uri.m_strAuthority = uri.m_strHost;
    if (!uri.m_bDefaultPort)
        uri.m_strAuthority += L":" + std::to_wstring(uri.m_nPort);
    uri.m_strUri = std::move(url);
    *this = std::move(uri);
    return true;
}

std::wstring CKMFUri::Escape(const wchar_t* text)
{
    if (!text)
        return {};
    const std::string bytes = Utf8FromWide(text);
    std::wstring escaped;
    escaped.reserve(3 * bytes.size());
    for (size_t i = 0; i < bytes.size(); ++i)
    {
        const auto byte = static_cast<unsigned char>(bytes[i]);
        const bool isEscape = byte == '%' && i + 2 < bytes.size() &&
                              IsHexDigit(static_cast<unsigned char>(bytes[i + 1])) &&
                              IsHexDigit(static_cast<unsigned char>(bytes[i + 2]));
        if (isEscape || IsLetterOrDigit(byte) || IsOneOf(byte, L"$-_.+!*'(),/:@;?&=|#"))
            escaped += byte;
        else
            escaped += FormatText(L"%%%02X", byte);
    }
    return escaped;
}

void CKMFUri::SetPath(const wchar_t* path)
{
    if (path)
        m_strPath = path;
}

void CKMFUri::SetLocalPath(const wchar_t* path)
{
    if (path)
        m_strLocalPath = path;
}

void CKMFUri::SetUserInfo(const wchar_t* userInfo)
{
    if (userInfo)
        m_strUserInfo = userInfo;
}
