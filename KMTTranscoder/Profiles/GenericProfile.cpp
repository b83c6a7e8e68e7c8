/*
 * Implements the generic profile as a thin COM layer over a schema object that holds streams and
 * property values. Initialize or CopyFrom has to succeed before other methods are used, since
 * these take the lock that lives in the schema. The public methods for video, audio, subpictures
 * and general properties just fix the stream kind and pass on to a few private ones, which lock
 * and ask the schema.
 */
#include "KMTTranscoder/Profiles/GenericProfile.h"

#include "KMTTranscoder/Profiles/PropertyContainer.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

using namespace KMTProfile;

// Works on local objects and moves them into the members at the end, so a failure on the way
// leaves the profile as it was.
HRESULT CKMTranscoderProfileGeneric::Initialize(BSTR typeKey)
try
{
    if (!typeKey)
        return E_POINTER;
    // Copies by the length of the BSTR, not up to the first null character, so the whole key takes
    // part in the search for a schema.
    CComBSTR key(static_cast<int>(SysStringLen(typeKey)), typeKey);
    ProfileSchemaPtr schema = CreateProfileSchema({key, key.Length()});
    if (!schema)
        return E_INVALIDARG;
    schema->CreateDefaultStreams();
    m_typeKey = std::move(key);
    m_schema = std::move(schema);
    return S_OK;
}
KM_END_METHOD

HRESULT CKMTranscoderProfileGeneric::CopyFrom(const CKMTranscoderProfileGeneric& other)
try
{
    // Locks the source, whose streams and values could change meanwhile. This object's own lock
    // can't be taken, as it may have no schema yet; nobody else may be using it during the call.
    const std::lock_guard lock(other.m_schema->m_lock);
    m_typeKey = other.m_typeKey;
    m_description = other.m_description;
    // Gets a schema of its own, so later changes to one profile don't reach the other.
    m_schema = other.m_schema->Copy();
    return S_OK;
}
KM_END_METHOD

HRESULT CKMTranscoderProfileGeneric::GetDescription(BSTR* pDescription)
{
    const std::lock_guard lock(m_schema->m_lock);
    return m_description.CopyTo(pDescription);
}

HRESULT CKMTranscoderProfileGeneric::SetDescription(BSTR description)
try
{
    if (!description)
        return E_POINTER;
    // The copy is made before the lock is taken, so a failed allocation leaves the old description
    // in place. After the swap this variable holds the old text, and as it is declared before the
    // guard, it is freed after the lock is released.
    CComBSTR copy(static_cast<int>(SysStringLen(description)), description);
    const std::lock_guard lock(m_schema->m_lock);
    std::swap(m_description, copy);
    return S_OK;
}
KM_END_METHOD

// --------------------------------------------------------------------------------------------------------- streams
HRESULT CKMTranscoderProfileGeneric::GetMaxStreamCount(StreamKind kind, LONG* pCount)
try
{
    KM_OUT(pCount);
    const std::lock_guard lock(m_schema->m_lock);
    *pCount = m_schema->GetMaxStreamCount(kind);
    return S_OK;
}
KM_END_METHOD

HRESULT CKMTranscoderProfileGeneric::GetStreamCount(StreamKind kind, LONG* pCount)
{
    KM_OUT(pCount);
    const std::lock_guard lock(m_schema->m_lock);
    *pCount = m_schema->GetStreamCount(kind);
    return S_OK;
}

HRESULT CKMTranscoderProfileGeneric::AddStream(StreamKind kind)
try
{
    const std::lock_guard lock(m_schema->m_lock);
    m_schema->CreateStreamProperties(kind);
    return S_OK;
}
KM_END_METHOD

HRESULT CKMTranscoderProfileGeneric::RemoveStream(StreamKind kind, LONG index)
{
    const std::lock_guard lock(m_schema->m_lock);
    m_schema->RemoveStream(kind, index);
    return S_OK;
}

HRESULT CKMTranscoderProfileGeneric::GetProperties(StreamKind kind, LONG index,
                                                   IKMProfilePropertyContainer** ppContainer)
{
    KM_OUT(ppContainer);
    const std::lock_guard lock(m_schema->m_lock);
    // The check and the creation happen under one lock, so that no other thread can remove the
    // stream in between.
    if (!m_schema->FindStream(kind, index))
        return E_INVALIDARG;
    // The container gets the shared schema, not a copy, so it works on the values of this profile
    // and keeps the schema alive by itself.
    return CKMProfilePropertyContainer::Create(m_schema, kind, index, ppContainer);
}

// This and the following methods add no lock or check of their own; a change to locking or error
// codes belongs in the private method they call.
HRESULT CKMTranscoderProfileGeneric::GetMaxVideoStreamCount(LONG* pCount)
{
    return GetMaxStreamCount(StreamKind_Video, pCount);
}
HRESULT CKMTranscoderProfileGeneric::GetVideoStreamCount(LONG* pCount)
{
    return GetStreamCount(StreamKind_Video, pCount);
}
HRESULT CKMTranscoderProfileGeneric::AddVideoStream()
{
    return AddStream(StreamKind_Video);
}
HRESULT CKMTranscoderProfileGeneric::RemoveVideoStream(LONG index)
{
    return RemoveStream(StreamKind_Video, index);
}
HRESULT CKMTranscoderProfileGeneric::GetMaxAudioStreamCount(LONG* pCount)
{
    return GetMaxStreamCount(StreamKind_Audio, pCount);
}
HRESULT CKMTranscoderProfileGeneric::GetAudioStreamCount(LONG* pCount)
{
    return GetStreamCount(StreamKind_Audio, pCount);
}
HRESULT CKMTranscoderProfileGeneric::AddAudioStream()
{
    return AddStream(StreamKind_Audio);
}
HRESULT CKMTranscoderProfileGeneric::RemoveAudioStream(LONG index)
{
    return RemoveStream(StreamKind_Audio, index);
}
HRESULT CKMTranscoderProfileGeneric::GetMaxSubpictureStreamCount(LONG* pCount)
{
    return GetMaxStreamCount(StreamKind_Subpicture, pCount);
}
HRESULT CKMTranscoderProfileGeneric::GetSubpictureStreamCount(LONG* pCount)
{
    return GetStreamCount(StreamKind_Subpicture, pCount);
}
HRESULT CKMTranscoderProfileGeneric::AddSubpictureStream()
{
    return AddStream(StreamKind_Subpicture);
}
HRESULT CKMTranscoderProfileGeneric::RemoveSubpictureStream(LONG index)
{
    return RemoveStream(StreamKind_Subpicture, index);
}

// General properties are treated as a stream too, the one with index 0 of its kind. If the schema
// has no such stream, the result is E_INVALIDARG, as with a wrong index elsewhere.
HRESULT CKMTranscoderProfileGeneric::GetGeneralProperties(IKMProfilePropertyContainer** ppContainer)
{
    return GetProperties(StreamKind_General, 0, ppContainer);
}
HRESULT CKMTranscoderProfileGeneric::GetVideoStreamProperties(LONG index, IKMProfilePropertyContainer** ppContainer)
{
    return GetProperties(StreamKind_Video, index, ppContainer);
}
HRESULT CKMTranscoderProfileGeneric::GetAudioStreamProperties(LONG index, IKMProfilePropertyContainer** ppContainer)
{
    return GetProperties(StreamKind_Audio, index, ppContainer);
}
HRESULT CKMTranscoderProfileGeneric::GetSubpictureStreamProperties(LONG index,
                                                                   IKMProfilePropertyContainer** ppContainer)
{
    return GetProperties(StreamKind_Subpicture, index, ppContainer);
}
