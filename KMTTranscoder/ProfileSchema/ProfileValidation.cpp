/*
 * Repairs a typed profile by reading its settings through a helper, or by reading them and writing
 * them back. Validation collects the properties of the main helper and of the extension helpers in
 * one map, then reads them so that each comes after those it depends on. Normalising the
 * resolution needs no such map: it takes two properties in a fixed order.
 */
#include "KMTTranscoder/ProfileSchema/ProfileValidation.h"

#include "KMTTranscoder/ObjectMap.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <algorithm>
#include <map>
#include <set>

namespace
{
struct Property
{
    // Holds a reference because the local pointer to an extension's helper is gone before the
    // properties are read.
    CComPtr<IKMTranscoderProfileHelper> helper;
    CComBSTR name;
    std::set<std::wstring> dependencies;
};
// By name; those of extensions by "name@key".
using Properties = std::map<std::wstring, Property>;

HRESULT CreateHelperFor(IKMTranscoderProfile* pProfile, ProfileHelperKind kind, IKMTranscoderProfileHelper** ppHelper)
{
    CComBSTR type;
    CComPtr<IKMTProfileHelperFactory> factory;
    KM_TRY(pProfile->GetType(&type));
    KM_TRY(CreateProfileHelperFactory(&factory));
    KM_TRY(factory->CreateHelper(type, kind, ppHelper));
    // The helper must know its profile before the caller asks it for properties or values.
    return (*ppHelper)->SetProfile(pProfile);
}

HRESULT ReadDependencies(Property& property)
{
    LONG count = 0;
    KM_TRY(property.helper->GetDependencyCount(property.name, &count));
    for (LONG i = 0; i < count; ++i)
    {
        CComBSTR name;
        KM_TRY(property.helper->GetDependencyName(property.name, i, &name));
        property.dependencies.insert(name.Text());
    }
    return S_OK;
}

HRESULT AddProperties(IKMTranscoderProfileHelper* pHelper, const std::wstring& suffix, Properties& properties)
{
    LONG count = 0;
    KM_TRY(pHelper->GetPropertyCount(&count));
    for (LONG i = 0; i < count; ++i)
    {
        Property property = {pHelper};
        KM_TRY(pHelper->GetPropertyName(i, &property.name));
        KM_TRY(ReadDependencies(property));
        properties[property.name.Text() + suffix] = property;
    }
    return S_OK;
}

// Extensions without a helper are passed over.
HRESULT AddExtensionProperties(IKMTranscoderProfileHelper* pHelper, Properties& properties)
{
    LONG count = 0;
    KM_TRY(pHelper->GetExtensionCount(&count));
    for (LONG i = 0; i < count; ++i)
    {
        CComBSTR key;
        CComPtr<IKMTranscoderProfileHelper> extension;
        // What AddProperties returns is dropped on purpose of the loop: an extension that fails
        // halfway keeps the properties already added, and the next one still gets its turn.
        if (SUCCEEDED(pHelper->GetExtensionKey(i, &key)) && SUCCEEDED(pHelper->GetExtensionHelper(key, &extension)))
            AddProperties(extension, L"@" + key.Text(), properties);
    }
    return S_OK;
}

// Reading repairs. A property that depends on one that isn't there stays as it is, as does one that can't be read.
void ReadInOrderOfDependency(Properties waiting)
{
    // Must stay a sorted set, as the dependencies are, because std::ranges::includes works only on
    // sorted ranges.
    std::set<std::wstring> done;
    const auto readIfReady = [&done](const Properties::value_type& entry) {
        const Property& property = entry.second;
        if (!std::ranges::includes(done, property.dependencies))
            return false;
        CComVariant value;
        // The result isn't looked at: a property that can't be read still counts as done, so those
        // that depend on it are read too.
        property.helper->GetValue(property.name, &value);
        done.insert(property.name.Text());
        return true;
    };
    // Goes on until a pass removes nothing. If A depends on B, the first pass skips A and reads B,
    // the second reads A and the third removes nothing. Properties that depend on each other in a
    // circle are never ready and don't keep the loop running.
    while (std::erase_if(waiting, readIfReady))
    {
    }
}
} // namespace

HRESULT CreateProfileHelperFactory(IKMTProfileHelperFactory** ppFactory)
{
    KM_OUT(ppFactory);
    return CreateKMTProfileHelperFactory(nullptr, IKMTProfileHelperFactory::iid, reinterpret_cast<void**>(ppFactory));
}

HRESULT ValidateEncoderProfile(IKMTranscoderProfile* pProfile, ProfileHelperKind kind, IKMTranscoderOptions* pOptions)
try
{
    KM_CHECK_POINTER(pProfile);
    KM_CHECK_POINTER(pOptions);
    CComPtr<IKMTranscoderProfileHelper> helper;
    Properties properties;
    KM_TRY(CreateHelperFor(pProfile, kind, &helper));
    KM_TRY(AddProperties(helper, L"", properties));
    KM_TRY(AddExtensionProperties(helper, properties));
    ReadInOrderOfDependency(std::move(properties));
    return S_OK;
}
KM_END_METHOD

HRESULT NormalizeTypedProfileResolution(IKMTranscoderProfile* pProfile)
try
{
    if (!pProfile)
        return E_POINTER;
    CComPtr<IKMTranscoderProfileHelper> helper;
    KM_TRY(CreateHelperFor(pProfile, ProfileHelperKind_AudioVideo, &helper));
    // Each value is written back before the next is read. A failure ends the loop, so the width
    // may already be written when the height fails.
    for (const CComBSTR name : {L"ResolutionX", L"ResolutionY"})
    {
        CComVariant value;
        KM_TRY(helper->GetValue(name, &value));
        KM_TRY(helper->SetValue(name, &value, VARIANT_TRUE));
    }
    return S_OK;
}
KM_END_METHOD
