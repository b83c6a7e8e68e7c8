// The sink that takes everything and keeps nothing.
#include "Media/MediaSink.h"

#include <ClassTable.h>

namespace
{
class CNullRenderer final : public CMediaSink
{
public:
    CNullRenderer(IUnknown* outer, HRESULT*) : CMediaSink(L"Null Renderer", outer, CLSID_NullRenderer) {}

protected:
    HRESULT CheckInput(int, const CMediaType&) override { return S_OK; }
    HRESULT Process(int, MediaUnit) override { return S_OK; }
    bool WantsData() override { return false; } // nobody needs to look into the samples
};

const ClassRegistration registration({CLSID_NullRenderer, CreateComponent<CNullRenderer>, L"Null Renderer"});
} // namespace
