#include "KMTTranscoder/System/Installation/KavoSXSError.h"

#include "KMTTranscoder/System/SystemMessage.h"

const char* CKavoSXSError::what() const noexcept
try
{
    const std::string text = FormatNarrow("CKavoSXSError 0x%.8X -> 0x%.8X [ %S ]", m_errorCode, m_context,
                                          GetSystemMessage(m_errorCode).c_str());
    m_text[text.copy(m_text, sizeof(m_text) - 1)] = 0;
    return m_text;
}
catch (const std::exception&)
{
    return m_text;
}
