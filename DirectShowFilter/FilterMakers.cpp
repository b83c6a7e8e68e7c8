// The family's factory of filters makes two of them through the engine.
#include "DirectShowFilter/KaCustomFileWriter/CustomKavoDigitalFileWriter.h"
#include "DirectShowFilter/KaMediaDetectRenderer/KaMediaDetectRenderer.h"
#include "Runtime/KMRuntimeLogger.h"

namespace
{
// Runs a maker of filters and hands its result out as an IUnknown. Detach passes the one reference
// on to the caller.
template <class Create> HRESULT Make(Create create, IUnknown** out)
{
    KM_OUT(out);
    CComPtr<IBaseFilter> pFilter;
    KM_TRY(create(&pFilter));
    *out = pFilter.Detach();
    return S_OK;
}
HRESULT MakeFileWriter(IUnknown** out)
{
    // The FIFO holds 0x100000 = 1,048,576 bytes.
    return Make(
        [](IBaseFilter** ppFilter) { return CCustomKavoDigitalFileWriter::CreateCustomFileWriter(ppFilter, 0x100000); },
        out);
}
HRESULT MakeMediaDetectRenderer(IUnknown** out)
{
    return Make(CKaMediaDetectRenderer::CreateMediaDetectRenderer, out);
}

// The constructor of this static object registers the two makers when the module is loaded, and
// the destructor removes them when it is unloaded. The registration is by address, so the object
// has to live in between.
const struct FilterMakers : CustomFilterMakers
{
    FilterMakers() : CustomFilterMakers{MakeFileWriter, MakeMediaDetectRenderer} { AddCustomFilterMakers(this); }
    ~FilterMakers() { RemoveCustomFilterMakers(this); }
} filterMakers;
} // namespace
