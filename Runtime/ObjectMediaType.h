// What a media object is made of: "CONTAINER.MPEG4{VIDEO.AVC,AUDIO.AAC}".
#pragma once

#include <windows.h>

#include <map>
#include <string>

struct IUnknown;
struct IKMDSObjectMetaData;

// Names are compared exactly, case-sensitive.
class CObjectMediaType
{
public:
    std::wstring Serialize() const;
    bool Deserialize(const wchar_t* text); // false, and nothing changed, for a text of another form

    // Each gives an empty value when the facts can't be had.
    static CObjectMediaType FromMetaDataContainer(IKMDSObjectMetaData* pMetaData);
    static CObjectMediaType FromObjectMetaData(IUnknown* pSource);
    static CObjectMediaType FromUri(const wchar_t* uri);

    std::wstring GetContainerFormat() const { return m_container; }
    std::wstring GetStreamFormat(ULONG index) const; // empty when there is none
    ULONG GetStreamCount() const { return m_streamCount; }

    bool IsValid() const { return !m_container.empty(); }
    bool IsAudio() const { return FirstStreamIs(L"AUDIO."); }
    bool IsVideo() const { return FirstStreamIs(L"VIDEO."); }
    bool IsImage() const { return FirstStreamIs(L"IMAGE."); }
    bool IsContainerASF() const { return m_container == L"CONTAINER.ASF"; }
    bool IsContainerAVI() const { return m_container == L"CONTAINER.AVI"; }
    bool IsContainerMP4() const { return m_container == L"CONTAINER.MOV" || m_container == L"CONTAINER.MPEG4"; }
    bool IsMpeg2ProgramStream() const;
    bool HasSlideShow() const;

private:
    bool FirstStreamIs(const wchar_t* type) const;

    std::map<ULONG, std::wstring> m_streams;
    std::wstring m_container;
    ULONG m_streamCount = 0; // may exceed the entries: a missing one reads as empty
};
