// Generic profiles: a type, a description, and properties whose values their schema keeps in order.
#pragma once

#include "KMTTranscoder/ProfileSchema/ProfileBase.h"

#include <KMTProfiles.h>
#include <atlcom.h>

// The profile, its containers and its streams share one schema object, and its lock.
using ProfileSchemaPtr = std::shared_ptr<KMTProfile::ProfileBase>;

class CKMTranscoderProfileGeneric : public CComObjectRootEx<CComMultiThreadModel>, public IKMTranscoderProfileGeneric
{
    BEGIN_COM_MAP(CKMTranscoderProfileGeneric)
    COM_INTERFACE_ENTRY(IKMTranscoderProfileGeneric)
    END_COM_MAP()

public:
    // One of these comes first. The schema's type, its default streams and values:
    HRESULT Initialize(BSTR typeKey);
    // Type, streams and values from a text.
    HRESULT ReadGenericProfileXml(BSTR xml);
    // Those of another one, also values that don't go together.
    HRESULT CopyFrom(const CKMTranscoderProfileGeneric& other);

    HRESULT GetType(BSTR* pType) override { return m_typeKey.CopyTo(pType); }
    HRESULT GetDescription(BSTR* pDescription) override;
    HRESULT SetDescription(BSTR description) override;

    HRESULT GetMaxVideoStreamCount(LONG* pCount) override;
    HRESULT GetVideoStreamCount(LONG* pCount) override;
    HRESULT AddVideoStream() override;
    HRESULT RemoveVideoStream(LONG index) override;
    HRESULT GetMaxAudioStreamCount(LONG* pCount) override;
    HRESULT GetAudioStreamCount(LONG* pCount) override;
    HRESULT AddAudioStream() override;
    HRESULT RemoveAudioStream(LONG index) override;
    HRESULT GetMaxSubpictureStreamCount(LONG* pCount) override;
    HRESULT GetSubpictureStreamCount(LONG* pCount) override;
    HRESULT AddSubpictureStream() override;
    HRESULT RemoveSubpictureStream(LONG index) override;

    HRESULT GetGeneralProperties(IKMProfilePropertyContainer** ppContainer) override;
    HRESULT GetVideoStreamProperties(LONG index, IKMProfilePropertyContainer** ppContainer) override;
    HRESULT GetAudioStreamProperties(LONG index, IKMProfilePropertyContainer** ppContainer) override;
    HRESULT GetSubpictureStreamProperties(LONG index, IKMProfilePropertyContainer** ppContainer) override;

    HRESULT SaveToXml(BSTR* pXml) override;

private:
    HRESULT GetMaxStreamCount(KMTProfile::StreamKind kind, LONG* pCount);
    HRESULT GetStreamCount(KMTProfile::StreamKind kind, LONG* pCount);
    HRESULT AddStream(KMTProfile::StreamKind kind);
    HRESULT RemoveStream(KMTProfile::StreamKind kind, LONG index);
    HRESULT GetProperties(KMTProfile::StreamKind kind, LONG index, IKMProfilePropertyContainer** ppContainer);

    CComBSTR m_typeKey;
    CComBSTR m_description;
    ProfileSchemaPtr m_schema;
};
