// What the installation locator and its registry keys throw. Their methods that give an HRESULT throw nothing.
#pragma once

#include <windows.h>

#include <exception>

class CKavoSXSError : public std::exception
{
public:
    enum Context : DWORD
    {
        TableContent = 0x10000,
        NoTable = 0x20000,
        NoSubkey = 0x30000,
        Manifest = 0x40000, // also an unknown kind of key
        Registry = 0x50000,
    };

    CKavoSXSError(DWORD errorCode, Context context) : m_errorCode(errorCode), m_context(context) {}
    const char* what() const noexcept override;
    DWORD GetErrorCode() const { return m_errorCode; }

private:
    DWORD m_errorCode;
    Context m_context;
    mutable char m_text[1024] = "CKavoSXSError";
};

template <class Function> HRESULT CatchSXSErrors(const Function& function)
try
{
    function();
    return S_OK;
}
catch (const CKavoSXSError& error)
{
    return HRESULT_FROM_WIN32(static_cast<LONG>(error.GetErrorCode()));
}
catch (const std::exception&)
{
    return E_UNEXPECTED;
}
