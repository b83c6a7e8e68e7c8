// Hands out the filters that have no class id of their own. Two of them the engine brings.
#include "Components/Muxers/Packagers.h"
#include "Components/Sources/LiveTv.h"
#include "Components/Sources/LpcmSource.h"

#include <ClassTable.h>
#include <KavoFilters.h>

#include <mutex>
#include <vector>

namespace
{
std::mutex makersLock;
// The pointers aren't owned: what they point to must stay valid until RemoveCustomFilterMakers.
// makersLock guards the list.
std::vector<const CustomFilterMakers*> makers; // the newest is the last

// Returns a copy, so that the maker itself runs without the lock and may take its time or call
// back into this code.
CustomFilterMakers GetMakers()
{
    const std::lock_guard lock(makersLock);
    return makers.empty() ? CustomFilterMakers{} : *makers.back();
}

HRESULT Make(CustomFilterMaker maker, IUnknown** out)
{
    // out is checked and emptied before the maker runs. Where there is no maker, the caller gets
    // the error for a class that isn't registered.
    if (!out)
        return E_POINTER;
    *out = nullptr;
    return maker ? maker(out) : REGDB_E_CLASSNOTREG;
}

class FilterFactory : public CComObjectRoot, public IKMPCCustomFilterFactory
{
public:
    BEGIN_COM_MAP(FilterFactory)
    COM_INTERFACE_ENTRY(IKMPCCustomFilterFactory)
    END_COM_MAP()

    HRESULT CreateCustomFileWriterFilter(IUnknown** out) override { return Make(GetMakers().fileWriter, out); }
    // Looked up at each call, so makers added after the factory was created count too.
    HRESULT CreateMediaDetectFilter(IUnknown** out) override { return Make(GetMakers().mediaDetect, out); }
    HRESULT CreateAdtsPackager(IUnknown** out) override { return Make(Media::CreateAdtsPackager, out); }
    HRESULT CreateWavePackager(IUnknown** out) override { return Make(Media::CreateWavePackager, out); }
    HRESULT CreateMultipleAudioSource(IUnknown** out) override { return Make(Media::CreateLpcmSource, out); }
    HRESULT CreateTvStreamSource(IUnknown** out) override { return Make(Media::CreateTvStreamSource, out); }
    HRESULT CreateTvDemultiplexer(IUnknown** out) override { return Make(Media::CreateTvDemultiplexer, out); }
    HRESULT CreateAiffPackager(IUnknown** out) override { return Make(Media::CreateAiffPackager, out); }
};

const ClassRegistration registration(ClassEntry{CLSID_KMPCCustomFilterFactory, CreateComponent<FilterFactory>,
                                                L"Custom filter factory"});
} // namespace

void AddCustomFilterMakers(const CustomFilterMakers* added)
{
    const std::lock_guard lock(makersLock);
    makers.push_back(added);
}
void RemoveCustomFilterMakers(const CustomFilterMakers* removed)
{
    const std::lock_guard lock(makersLock);
    // Works at any position. After adding A and then B, B is used; removing B brings A back, and
    // removing A changes nothing for B.
    std::erase(makers, removed);
}
