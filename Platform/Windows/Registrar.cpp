// Registrar scripts:
//
//     HKCR { NoRemove CLSID { ForceRemove {…} = s 'Thing Class' { InprocServer32 = s '%MODULE%' { val A = s 'b' } } } }
//
// Adding writes every key and value. Removing takes the keys away again, except those marked NoRemove.
#include <atlcom.h>

namespace
{
constexpr HRESULT InvalidScript = HRESULT_FROM_WIN32(ERROR_INVALID_DATA);
constexpr int Deepest = 32;

struct CKey
{
    HKEY key = nullptr;
    CKey() = default;
    ~CKey()
    {
        if (key)
            RegCloseKey(key);
    }
    CKey(const CKey&) = delete;
    CKey& operator=(const CKey&) = delete;
};

class Registrar
{
public:
    Registrar(const std::wstring& script, const std::map<std::wstring, std::wstring>& replacements, bool add)
        : m_rest(script), m_replacements(replacements), m_add(add)
    {
        Advance();
    }

    HRESULT Run()
    {
        constexpr std::pair<const wchar_t*, uintptr_t> roots[] = {
            {L"HKCR", 0x80000000u}, {L"HKEY_CLASSES_ROOT", 0x80000000u},
            {L"HKCU", 0x80000001u}, {L"HKEY_CURRENT_USER", 0x80000001u},
            {L"HKLM", 0x80000002u}, {L"HKEY_LOCAL_MACHINE", 0x80000002u},
        };
        HRESULT hr = S_OK;
        while (SUCCEEDED(hr) && !m_token.empty())
        {
            HKEY root = nullptr;
            for (const auto& [name, key] : roots)
                if (m_token == name)
                    root = reinterpret_cast<HKEY>(key);
            Advance();
            hr = root ? Block(root, 0) : InvalidScript;
        }
        return hr;
    }

private:
    // A word, a quoted text ('' stands for a quotation mark) or one of { } =; m_quoted tells texts from marks.
    void Advance()
    {
        m_token.clear();
        m_quoted = false;
        const size_t start = m_rest.find_first_not_of(L" \t\r\n");
        m_rest.remove_prefix(std::min(start, m_rest.size()));
        if (m_rest.starts_with(L'\''))
        {
            m_quoted = true;
            for (m_rest.remove_prefix(1); !m_rest.empty(); m_rest.remove_prefix(1))
            {
                if (m_rest[0] == '\'')
                {
                    m_rest.remove_prefix(1);
                    if (!m_rest.starts_with(L'\''))
                        return;
                }
                m_token += m_rest[0];
            }
            m_failed = true;
            return;
        }
        m_token = m_rest.substr(0, m_rest.find_first_of(L" \t\r\n"));
        m_rest.remove_prefix(m_token.size());
    }
    bool Is(const wchar_t* mark) const { return !m_quoted && m_token == mark; }
    bool Skip(const wchar_t* mark)
    {
        const bool is = Is(mark);
        if (is)
            Advance();
        return is;
    }

    // The token with its %NAMES% replaced; an unknown name is an error.
    HRESULT Text(std::wstring* out)
    {
        if (m_failed || (!m_quoted && m_token.empty()))
            return InvalidScript;
        out->clear();
        for (size_t i = 0; i < m_token.size(); ++i)
        {
            if (m_token[i] != '%')
            {
                *out += m_token[i];
                continue;
            }
            const size_t end = m_token.find(L'%', i + 1);
            if (end == m_token.npos)
                return InvalidScript;
            const auto replacement = m_replacements.find(m_token.substr(i + 1, end - i - 1));
            if (end != i + 1 && replacement == m_replacements.end())
                return InvalidScript;
            *out += end == i + 1 ? L"%" : replacement->second;
            i = end;
        }
        Advance();
        return S_OK;
    }

    // "= s 'text'" or "= d 'number'" behind a name, when there is one.
    HRESULT Value(HKEY key, const std::wstring& name)
    {
        if (!Skip(L"="))
            return S_OK;
        const bool isNumber = Is(L"d");
        if (!isNumber && !Is(L"s"))
            return InvalidScript;
        Advance();
        std::wstring text;
        const HRESULT hr = Text(&text);
        if (FAILED(hr) || !m_add)
            return hr;
        const DWORD number = static_cast<DWORD>(WideToInt64(text.c_str(), nullptr, 0));
        const LONG error =
            isNumber ? RegSetValueExW(key, name.c_str(), 0, REG_DWORD, reinterpret_cast<const BYTE*>(&number),
                                      sizeof(number))
                     : RegSetValueExW(key, name.c_str(), 0, REG_SZ, reinterpret_cast<const BYTE*>(text.c_str()),
                                      static_cast<DWORD>((text.size() + 1) * sizeof(wchar_t)));
        return HRESULT_FROM_WIN32(error);
    }

    HRESULT Block(HKEY parent, int depth)
    {
        if (depth > Deepest || !Skip(L"{"))
            return InvalidScript;
        while (!Skip(L"}"))
        {
            const HRESULT hr = Entry(parent, depth);
            if (FAILED(hr))
                return hr;
        }
        return S_OK;
    }

    HRESULT Entry(HKEY parent, int depth)
    {
        std::wstring name;
        if (Skip(L"val"))
        {
            const HRESULT hr = Text(&name);
            if (FAILED(hr))
                return hr;
            if (!m_add && parent)
                RegDeleteValueW(parent, name.c_str());
            return Value(parent, name);
        }
        const bool keep = Skip(L"NoRemove");
        const bool force = !keep && Skip(L"ForceRemove");
        HRESULT hr = Text(&name);
        if (FAILED(hr))
            return hr;
        if (name.empty() || name.find(L'\\') != name.npos)
            return InvalidScript;

        // What is removed may be gone already; the script is still read to its end.
        if (parent && (m_add ? force : !keep))
        {
            const LONG error = RegDeleteTreeW(parent, name.c_str());
            if (error != ERROR_SUCCESS && error != ERROR_FILE_NOT_FOUND)
                return HRESULT_FROM_WIN32(error);
        }
        CKey key;
        LONG error = ERROR_SUCCESS;
        if (m_add)
            error =
                RegCreateKeyExW(parent, name.c_str(), 0, nullptr, 0, KEY_READ | KEY_WRITE, nullptr, &key.key, nullptr);
        else if (parent)
            error = RegOpenKeyExW(parent, name.c_str(), 0, KEY_READ | KEY_WRITE, &key.key);
        if (error != ERROR_SUCCESS && (m_add || error != ERROR_FILE_NOT_FOUND))
            return HRESULT_FROM_WIN32(error);
        hr = Value(key.key, L"");
        return SUCCEEDED(hr) && Is(L"{") ? Block(key.key, depth + 1) : hr;
    }

    std::wstring_view m_rest;
    const std::map<std::wstring, std::wstring>& m_replacements;
    const bool m_add;
    std::wstring m_token;
    bool m_quoted = false;
    bool m_failed = false;
};
} // namespace

HRESULT RunRegistrarScript(const std::wstring& script, const std::map<std::wstring, std::wstring>& replacements,
                           BOOL add)
{
    return Guarded([&] { return Registrar(script, replacements, add).Run(); });
}
