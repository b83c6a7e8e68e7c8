// A source or target as a client names it (path, file URL, any other URL, or a URI inside another in brackets), parsed.
#pragma once

#include <windows.h>

#include <memory>
#include <string>
#include <vector>

enum KMFURI_HOSTNAME_TYPE : LONG
{
    KMFURI_HOSTNAME_OTHER = 0,
    KMFURI_HOSTNAME_DOMAIN = 1,
    KMFURI_HOSTNAME_IPV4 = 2,
    KMFURI_HOSTNAME_IPV6 = 3,
    KMFURI_HOSTNAME_UNKNOWN = 4, // not parsed yet
    KMFURI_HOSTNAME_NESTED = 16, // scheme:[another URI]
};

class CKMFUri
{
public:
    CKMFUri() = default;
    virtual ~CKMFUri() = default;

    // Null when the text can't be parsed. escaped: the text is a URI whose characters are escaped already.
    static std::unique_ptr<CKMFUri> Create(const wchar_t* text, bool escaped = false);
    // On failure the object keeps what it held.
    bool Parse(const wchar_t* text, bool escaped = false);

    // Every character that can't stand in a URI as the escapes of its UTF-8 bytes; valid escapes stay.
    static std::wstring Escape(const wchar_t* text);

    // Not used by the engine.
    void SetPath(const wchar_t* path);
    void SetLocalPath(const wchar_t* path);
    void SetUserInfo(const wchar_t* userInfo);

    bool m_bDefaultPort = false; // the scheme's, or none given
    bool m_bLocalFile = false;   // a file URL or a path
    bool m_bLocalHost = false;
    bool m_bUNC = false;
    LONG m_nPort = -1;
    BOOL m_bEscaped = FALSE;
    KMFURI_HOSTNAME_TYPE m_eHostType = KMFURI_HOSTNAME_UNKNOWN;
    std::wstring m_strPath; // from the first '/' behind the host, escaped
    std::wstring m_strUri;  // all of it, escaped
    std::wstring m_strAuthority;
    std::wstring m_strFragment; // with its '#'
    std::wstring m_strHost;
    std::wstring m_strLocalPath; // a file's path as the file system takes it
    std::wstring m_strRequest;   // path and query
    std::wstring m_strQuery;     // with its '?'
    std::wstring m_strScheme;
    std::wstring m_strUserInfo;
    std::vector<std::wstring> m_segments; // "/", "a/", "b/", "c.txt"
};
