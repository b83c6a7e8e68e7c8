#include "Timeline.h"

#include "Failure.h"

#include <comutils.h>

bool IsTimeline(const std::wstring& input)
{
    const size_t dot = input.rfind(L'.');
    return dot != input.npos && _wcsicmp(input.c_str() + dot, L".timeline") == 0;
}

CComPtr<ClipWatch> ClipWatch::Register(IKMTranscoderOptionCallbackRegistry* registry)
{
    CComPtr<ClipWatch> watch;
    LONG cookie = 0;
    Check(CComUtils::CreateComObject<ClipWatch>(&watch), L"there is not enough memory");
    Check(registry->Register(CComVariant(watch->GetUnknown()), &cookie), L"the engine takes no callbacks");
    return watch;
}

HRESULT ClipWatch::OnEditingEngineError(LONG, BSTR text, GUID, LONG, BSTR context, LONG* pAction)
{
    *pAction = 1; // stop
    return Guarded([&] {
        const std::lock_guard lock(m_lock);
        m_message = std::wstring(context) + L": " + text;
        return S_OK;
    });
}

void ClipWatch::CheckClips()
{
    const std::lock_guard lock(m_lock);
    if (!m_message.empty())
        throw Failure{m_message};
}
