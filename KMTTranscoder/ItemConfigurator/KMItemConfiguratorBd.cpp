/*
 * Builds the nodes of a Blu-ray tree and numbers them by title, angle and audio stream. The base
 * class walks the disc's items and calls AddDiscChild, which leads to AddNode on the root and on
 * the nodes below it. AddNode initializes the new node, and with it the whole branch below, before
 * it names and appends it.
 */
#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorBd.h"

#include "Runtime/KMRuntimeLogger.h"

namespace
{
class CKMItemConfiguratorBd : public CKMItemConfiguratorBdRoot, public IItemConfiguratorBDPrivate
{
public:
    BEGIN_COM_MAP(CKMItemConfiguratorBd)
    COM_INTERFACE_ENTRY(IItemConfiguratorBDPrivate)
    COM_INTERFACE_ENTRY_CHAIN(CKMItemConfiguratorBdRoot)
    END_COM_MAP()

    HRESULT Initialize(LONG lTitle, IVideoDiscItem* pItem)
    {
        // Must be set before InitializeNode, which already makes the children: they get their
        // title number from this member.
        m_lTitle = lTitle;
        return InitializeNode(pItem);
    }

    HRESULT GetTitle(LONG* pTitle) override { return Tell(m_lTitle, pTitle); }
    HRESULT GetAngle(LONG* pAngle) override { return Tell(m_lAngle, pAngle); }
    HRESULT GetAudioStreamIndex(LONG* pIndex) override { return Tell(m_lAudioStreamIndex, pIndex); }
    HRESULT GetPID(USHORT* pPID) override { return Tell(m_usPID, pPID); }

    LONG m_lTitle = 0, m_lAngle = 0, m_lAudioStreamIndex = 0;
    USHORT m_usPID = 0;

protected:
    HRESULT AddDiscChild(LONG index, IVideoDiscItem* pItem) override { return AddNode(m_lTitle, index, pItem); }

private:
    template <class T> static HRESULT Tell(T value, T* out) { return out ? (*out = value, S_OK) : E_POINTER; }
};
} // namespace

CKMItemConfiguratorBdRoot::CKMItemConfiguratorBdRoot()
    : CKMItemConfiguratorDisc([]() -> const Kind& {
          // Static, because the base class keeps a reference to the kind, and the kind a view of
          // the rows. No row has StartsUsed, so these nodes begin with a use flag of 0.
          static constexpr TypeRow types[] = {
              {KMT_BDITEM_METADATA_TYPE_TITLE, DiscItemType::Title, HasOutput | HasChapters},
              {KMT_BDITEM_METADATA_TYPE_TITLEMULTIANGLE, DiscItemType::TitleMultiAngle, 0},
              {KMT_BDITEM_METADATA_TYPE_ANGLE, DiscItemType::Angle, HasOutput | HasChapters},
              {KMT_BDITEM_METADATA_TYPE_STREAMVIDEO, DiscItemType::StreamVideo, 0},
              {KMT_BDITEM_METADATA_TYPE_STREAMAUDIO, DiscItemType::StreamAudio, HasOrder},
          };
          static constexpr Kind kind{KMT_BDITEM_METADATA_TYPE, KMT_BDITEM_METADATA_DURATION, IVideoBDChapterList::iid,
                                     types};
          return kind;
      }())
{
}

HRESULT CKMItemConfiguratorBdRoot::Create(IVideoDisc* pDisc, CKMItemConfiguratorDisc** ppRoot)
{
    return CreateTree<CKMItemConfiguratorBdRoot>(pDisc, ppRoot);
}

HRESULT CKMItemConfiguratorBdRoot::AddNode(LONG lTitle, LONG index, IVideoDiscItem* pItem)
{
    CComPtr<CComObject<CKMItemConfiguratorBd>> pNode;
    KM_TRY(CComUtils::CreateComObject<CKMItemConfiguratorBd>(&pNode));
    KM_TRY(pNode->Initialize(lTitle, pItem));
    // The type is known only after Initialize. Angles count from 0 by their place below the
    // parent.
    if (pNode->GetType() == DiscItemType::Angle)
        pNode->m_lAngle = index;
    if (pNode->GetType() == DiscItemType::StreamAudio)
    {
        ULONG pid = 0;
        pNode->m_MetaData.GetMetaDataValue(KMT_BDITEM_METADATA_STREAM_PID, &pid);
        pNode->m_usPID = static_cast<USHORT>(pid);
        // The counter belongs to the parent, so numbering begins again below each one: for a video
        // and two audio streams, the audio streams get 0 and 1.
        pNode->m_lAudioStreamIndex = m_nAudioStreams++;
    }
    AppendChild(pNode->GetText(KMT_BDITEM_METADATA_ID) + L" " + pNode->GetText(KMT_BDITEM_METADATA_NAME), pNode);
    return S_OK;
}
