// What a generic profile hands out: the properties of one section, the values that a property can have, and lists of
// values.
#pragma once

#include "KMTTranscoder/ProfileSchema/ProfileBase.h"

#include <KMTProfiles.h>
#include <atlcom.h>

// A section is named by its kind and number. When streams before it are removed, it is the one that has its number
// then.
class CKMProfilePropertyContainer : public CComObjectRootEx<CComMultiThreadModel>, public IKMProfilePropertyContainer
{
    BEGIN_COM_MAP(CKMProfilePropertyContainer)
    COM_INTERFACE_ENTRY(IKMProfilePropertyContainer)
    END_COM_MAP()

public:
    // The schema is shared, not copied: containers made with the same pointer see each other's
    // changes.
    static HRESULT Create(std::shared_ptr<KMTProfile::ProfileBase> schema, KMTProfile::StreamKind kind,
                          LONG streamIndex, IKMProfilePropertyContainer** ppContainer);

    HRESULT GetCount(LONG* pCount) override;
    // Indexes run from 0 to the count less one, and are only good until the section changes.
    HRESULT GetName(LONG index, BSTR* pName) override;
    HRESULT HasProperty(BSTR name, VARIANT_BOOL* pHas) override;
    HRESULT IsReadOnly(BSTR name, VARIANT_BOOL* pReadOnly) override;
    HRESULT GetValue(BSTR name, VARIANT* pValue) override;
    // The value may have another type than the property, as long as it can be converted.
    HRESULT SetValue(BSTR name, VARIANT value) override;
    HRESULT GetValueType(BSTR name, BSTR* pTypeName) override;
    HRESULT GetSchemaRestriction(BSTR name, IKMProfilePropertyValues** ppValues) override;
    HRESULT GetEffectiveRestriction(BSTR name, IKMProfilePropertyValues** ppValues) override;

private:
    // Joins the section and a name into the key under which the schema looks properties up.
    KMTProfile::PropertyKey MakeKey(BSTR name) const;

    // Keeps the schema alive while a client holds the container. Its m_lock guards the lookups.
    std::shared_ptr<KMTProfile::ProfileBase> m_schema;
    KMTProfile::StreamKind m_kind = KMTProfile::StreamKind_General;
    // Counts within the kind, so it has a meaning only together with m_kind.
    LONG m_streamIndex = 0;
};

// A snapshot of one restriction. Create fills it before a client gets it and no method changes it,
// so the getters take no lock.
class CKMProfilePropertyValues : public CComObjectRootEx<CComMultiThreadModel>, public IKMProfilePropertyValues
{
    BEGIN_COM_MAP(CKMProfilePropertyValues)
    COM_INTERFACE_ENTRY(IKMProfilePropertyValues)
    END_COM_MAP()

public:
    // Takes the restriction by value, so a caller that is done with its own can move it in.
    static HRESULT Create(KMTProfile::ProfilePropertyRestriction restriction, IKMProfilePropertyValues** ppValues);

    HRESULT GetRestrictionType(BSTR* pType) override;
    HRESULT GetValueList(IKMVariantList** ppList) override;
    HRESULT GetMinimum(VARIANT* pValue) override;
    HRESULT GetMaximum(VARIANT* pValue) override;
    HRESULT GetStep(VARIANT* pValue) override;

private:
    KMTProfile::ProfilePropertyRestriction m_restriction;
};

// A fixed list: the values are set once in Create, and clients can only read them.
class CKMVariantList : public CComObjectRootEx<CComMultiThreadModel>, public IKMVariantList
{
    BEGIN_COM_MAP(CKMVariantList)
    COM_INTERFACE_ENTRY(IKMVariantList)
    END_COM_MAP()

public:
    static HRESULT Create(const KMTProfile::PropertyValueSet& values, IKMVariantList** ppList);

    HRESULT GetCount(LONG* pCount) override;
    HRESULT GetItem(LONG index, VARIANT* pValue) override;

private:
    // Holds the values in their own types. They become variants only when GetItem is called.
    std::vector<KMTProfile::PropertyValue> m_values;
};
