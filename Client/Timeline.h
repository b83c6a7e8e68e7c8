// Edited projects as input.
#pragma once

#include "Source.h"

#include <KMTOptions.h>
#include <atlcom.h>

#include <mutex>
#include <string>

bool IsTimeline(const std::wstring& input);
// The length of a project, its clips, and the formats of its audio groups.
SourceFacts ReadTimelineFacts(const std::wstring& uri);

// Ends a conversion at the first clip that can't be read. The lock guards the message.
class ClipWatch : public CComObjectRootEx<CComMultiThreadModel>, public IKMTCallbackEditingEngineError
{
public:
    BEGIN_COM_MAP(ClipWatch)
    COM_INTERFACE_ENTRY(IKMTCallbackEditingEngineError)
    END_COM_MAP()

    static CComPtr<ClipWatch> Register(IKMTranscoderOptionCallbackRegistry* registry);
    HRESULT OnEditingEngineError(LONG code, BSTR text, GUID id, LONG number, BSTR context, LONG* pAction) override;
    void CheckClips(); // a Failure that names the clip's file, when there was one

private:
    std::mutex m_lock;
    std::wstring m_message;
};
