/*
 * Builds the nodes of a DVD tree and adds options that pass calls on to the disc's items or read
 * the node's metadata. Root and lower nodes share one AddDiscChild, which initializes a node with
 * its whole branch, then names it after its place. Clients can keep an option longer than its
 * node, so the options hold only links to what the node owns, and ReleaseOwner cuts them.
 */
#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorDvd.h"

#include "Runtime/KMRuntimeLogger.h"

#include <cmath>

namespace
{
using Reduction = IVideoDvdItemReduction;

// Passes calls on to the disc's item.
template <class Interface> class COptionOfDisc : public COptionObject<Interface>, public IOwnedOption
{
public:
    // The link is made from a plain pointer. The node's own reference keeps the item alive until
    // after FinalRelease, where the links are cut.
    void SetDiscItem(IVideoDiscItem* pItem) { m_item.Set(pItem); }
    void ReleaseOwner() override { m_item.Set(nullptr); }

protected:
    // Arguments is deduced from the method and from the values, and both must agree exactly: a
    // method that takes LONG* needs the address of a LONG.
    template <class... Arguments> HRESULT Reduce(HRESULT (Reduction::*method)(Arguments...), Arguments... arguments)
    {
        return m_item.Use([&](IVideoDiscItem* pItem) -> HRESULT {
            // Asked for on each call, so an item that has no such interface shows up as a failed
            // call and not when the option is made.
            CComPtr<Reduction> pReduction;
            KM_TRY(pItem->QueryInterface(&pReduction));
            // The raw pointer is needed because ->* doesn't go through the smart pointer's own ->
            // operator.
            return (pReduction.p->*method)(arguments...);
        });
    }

private:
    COwnerLink<IVideoDiscItem*> m_item;
};

class COptionReducibility : public COptionOfDisc<IKMTranscoderOptionReducibility>
{
public:
    HRESULT GetReductionValues(double* pFirst, double* pSecond, double* pThird) override
    {
        // Clears whatever was given before testing it: with only pSecond null, the first and third
        // values become 0, the disc isn't asked and the result is E_POINTER.
        for (double* const pValue : {pFirst, pSecond, pThird})
            if (pValue)
                *pValue = 0.0;
        return pFirst && pSecond && pThird ? Reduce(&Reduction::GetReductionValues, pFirst, pSecond, pThird)
                                           : E_POINTER;
    }
    HRESULT GetReductionFlag(VARIANT_BOOL* pFlag) override
    {
        // The flag is set before the call, so it is false even when the item can't be reached.
        KM_OUT(pFlag);
        *pFlag = VARIANT_FALSE;
        return Reduce(&Reduction::GetReductionFlag, pFlag);
    }
    HRESULT SetReductionValue(double value) override { return Reduce(&Reduction::SetReductionValue, value); }
    HRESULT GetFirstReductionInt64(LONGLONG* pValue) override
    {
        return Reduce(&Reduction::GetFirstReductionInt64, pValue);
    }
    HRESULT GetSecondReductionInt64(LONGLONG* pValue) override
    {
        return Reduce(&Reduction::GetSecondReductionInt64, pValue);
    }
};

class COptionDisableStrategy : public COptionOfDisc<IKMTranscoderOptionDisableStrategy>
{
public:
    HRESULT GetStrategy(LONG* pStrategy) override
    {
        KM_OUT(pStrategy);
        *pStrategy = 0;
        // Read into a local so that the client never sees a value outside 1 to 4. If the disc
        // answers 7, the client gets 0 together with the disc's success code.
        LONG strategy = 0;
        const HRESULT hr = Reduce(&Reduction::GetStrategy, &strategy);
        if (SUCCEEDED(hr) && strategy >= 1 && strategy <= 4)
            *pStrategy = strategy;
        return hr;
    }
    HRESULT InvokeStrategy2() override { return Reduce(&Reduction::InvokeStrategy2); }
    HRESULT InvokeStrategy3() override { return Reduce(&Reduction::InvokeStrategy3); }
    HRESULT InvokeStrategy4(LONG value) override { return Reduce(&Reduction::InvokeStrategy4, value); }
    HRESULT InvokeStrategy5(LONG first, LONG second, LONG third, SAFEARRAY* pData) override
    {
        // The array is handed on as it is; nothing here copies or frees it.
        return Reduce(&Reduction::InvokeStrategy5, first, second, third, pData);
    }
    HRESULT InvokeStrategy6() override { return Reduce(&Reduction::InvokeStrategy6); }
};

// The node's metadata, as long as there is the node.
class CNodeMetaData : public COwnerLink<CMetaDataMap*>
{
public:
    template <class T> HRESULT GetMetaDataValue(const wchar_t* key, T* pValue)
    {
        *pValue = 0;
        // The value is already 0 here, so a lookup that writes nothing leaves 0, which is
        // VARIANT_FALSE for a flag.
        return Use([&](CMetaDataMap* pMetaData) { return pMetaData->GetMetaDataValue(key, pValue); });
    }
};

// What the disc's analysis has left in the node's metadata.
class COptionDvdAnalysisResult : public COptionObject<IKMTranscoderOptionVideoAnalysisResult>, public IOwnedOption
{
public:
    // Links to the node's live map and not to a copy, so values that RefreshMetaData reads later
    // show up here.
    void SetMetaData(CMetaDataMap* pMetaData) { m_MetaData.Set(pMetaData); }
    void ReleaseOwner() override { m_MetaData.Set(nullptr); }

    HRESULT get_AvgTimePerFrame(LONGLONG* pllValue) override
    {
        KM_CHECK_RETVAL(pllValue);
        double dblFramerate = 0.0;
        const HRESULT hr =
            KM_CALL(m_MetaData.GetMetaDataValue(CComBSTR(KMT_DVDITEM_METADATA_VIDEO_FRAMERATE), &dblFramerate));
        // The time is in units of 100 ns: 25 frames per second give 400000. A rate of 0 counts as
        // 1 and gives 10000000, one second. The limit of 9e18 lies just below the largest
        // LONGLONG, since converting a larger double is undefined; a tiny rate such as 1e-12 would
        // give 1e19 and so becomes 0. NaN fails the comparison and gives 0 too.
        const double time = 10'000'000.0 / (dblFramerate == 0.0 ? 1.0 : dblFramerate);
        *pllValue = std::abs(time) < 9e18 ? static_cast<LONGLONG>(time) : 0;
        return hr;
    }
    // This getter and those below hand on the stored value unchanged. A 0 may be stored or just
    // preset, so clients need the result as well.
    HRESULT get_IsTelecined(VARIANT_BOOL* pbValue) override
    {
        KM_CHECK_RETVAL(pbValue);
        return KM_CALL(m_MetaData.GetMetaDataValue(KMT_DVDITEM_METADATA_VIDEO_TELECINE, pbValue));
    }
    HRESULT get_IsInterlaced(VARIANT_BOOL* pbValue) override
    {
        KM_CHECK_RETVAL(pbValue);
        return KM_CALL(m_MetaData.GetMetaDataValue(KMT_DVDITEM_METADATA_VIDEO_INTERLACED, pbValue));
    }
    HRESULT get_IsTopFieldFirst(VARIANT_BOOL* pbValue) override
    {
        KM_CHECK_RETVAL(pbValue);
        return KM_CALL(m_MetaData.GetMetaDataValue(KMT_DVDITEM_METADATA_VIDEO_TOPFIELDFIRST, pbValue));
    }
    HRESULT get_Width(LONG* plValue) override
    {
        KM_CHECK_RETVAL(plValue);
        return KM_CALL(m_MetaData.GetMetaDataValue(KMT_DVDITEM_METADATA_VIDEO_WIDTH, plValue));
    }
    HRESULT get_Height(LONG* plValue) override
    {
        KM_CHECK_RETVAL(plValue);
        return KM_CALL(m_MetaData.GetMetaDataValue(KMT_DVDITEM_METADATA_VIDEO_HEIGHT, plValue));
    }
    HRESULT get_CropTop(LONG* plValue) override
    {
        KM_CHECK_RETVAL(plValue);
        return KM_CALL(m_MetaData.GetMetaDataValue(KMT_DVDITEM_METADATA_VIDEO_CROPTOP, plValue));
    }
    HRESULT get_CropLeft(LONG* plValue) override
    {
        KM_CHECK_RETVAL(plValue);
        return KM_CALL(m_MetaData.GetMetaDataValue(KMT_DVDITEM_METADATA_VIDEO_CROPLEFT, plValue));
    }
    HRESULT get_CropRight(LONG* plValue) override
    {
        KM_CHECK_RETVAL(plValue);
        return KM_CALL(m_MetaData.GetMetaDataValue(KMT_DVDITEM_METADATA_VIDEO_CROPRIGHT, plValue));
    }
    HRESULT get_CropBottom(LONG* plValue) override
    {
        KM_CHECK_RETVAL(plValue);
        return KM_CALL(m_MetaData.GetMetaDataValue(KMT_DVDITEM_METADATA_VIDEO_CROPBOTTOM, plValue));
    }

private:
    CNodeMetaData m_MetaData;
};

// Inherits the root's type table, interface map and AddDiscChild, so a node at any depth makes its
// children the same way. Its Initialize takes an item and hides the root's, which takes a disc.
class CKMItemConfiguratorDvd : public CKMItemConfiguratorDvdRoot
{
public:
    HRESULT Initialize(IVideoDiscItem* pItem)
    {
        // Comes first because it sets the disc item that the options below link to, and the type
        // that is tested next.
        KM_TRY(InitializeNode(pItem));
        if (GetType() == DiscItemType::StreamVideo)
            KM_TRY(AddOption<COptionDvdAnalysisResult>(KMT_OPTION_VIDEOANALYSISRESULT, [this](auto& option) {
                // The map is a member of this node, so the option must lose this pointer before
                // the node is destroyed.
                option.SetMetaData(&m_MetaData);
                return S_OK;
            }));
        // Added whatever the type is, even one that the table doesn't list.
        KM_TRY(AddOptionOfDisc<COptionReducibility>(KMT_OPTION_REDUCIBILITY));
        return AddOptionOfDisc<COptionDisableStrategy>(KMT_OPTION_DISABLESTRATEGY);
    }
};
} // namespace

CKMItemConfiguratorDvdRoot::CKMItemConfiguratorDvdRoot()
    : CKMItemConfiguratorDisc([]() -> const Kind& {
          // The lambda runs before the base class is constructed, so it can't use the object, and
          // its tables are static because the base class goes on referring to them. Chapters are
          // the only rows that start used.
          static constexpr TypeRow types[] = {
              {KMT_DVDITEM_METADATA_TYPE_TITLE, DiscItemType::Title, HasOutput | HasChapters | HasSplit},
              {KMT_DVDITEM_METADATA_TYPE_TITLEMULTIANGLE, DiscItemType::TitleMultiAngle, 0},
              {KMT_DVDITEM_METADATA_TYPE_ANGLE, DiscItemType::Angle, HasOutput | HasChapters | HasSplit},
              {KMT_DVDITEM_METADATA_TYPE_CHAPTER, DiscItemType::Chapter, HasOutput | StartsUsed},
              {KMT_DVDITEM_METADATA_TYPE_STREAMVIDEO, DiscItemType::StreamVideo, 0},
              {KMT_DVDITEM_METADATA_TYPE_STREAMAUDIO, DiscItemType::StreamAudio, HasOrder},
              {KMT_DVDITEM_METADATA_TYPE_STREAMSUBTITLE, DiscItemType::StreamSubtitle, HasOrder},
          };
          static constexpr Kind kind{KMT_DVDITEM_METADATA_TYPE, KMT_DVDITEM_METADATA_DURATION,
                                     IVideoDvdChapterList::iid, types};
          return kind;
      }())
{
}

HRESULT CKMItemConfiguratorDvdRoot::Create(IVideoDisc* pDisc, CKMItemConfiguratorDisc** ppRoot)
{
    // The caller gets the root only when the whole tree was made; after a failure the pointer is
    // null and the partial tree is released.
    return CreateTree<CKMItemConfiguratorDvdRoot>(pDisc, ppRoot);
}

HRESULT CKMItemConfiguratorDvdRoot::Initialize(IVideoDisc* pDisc)
{
    // Must come before the option, which links to the disc item that this call fetches.
    KM_TRY(InitializeRoot(pDisc));
    return AddOptionOfDisc<COptionReducibility>(KMT_OPTION_REDUCIBILITY);
}

HRESULT CKMItemConfiguratorDvdRoot::AddDiscChild(LONG index, IVideoDiscItem* pItem)
{
    CComPtr<CComObject<CKMItemConfiguratorDvd>> pNode;
    KM_TRY(CComUtils::CreateComObject<CKMItemConfiguratorDvd>(&pNode));
    // The node is complete before it is appended, so one that fails never joins the tree.
    KM_TRY(pNode->Initialize(pItem));
    // Eight hexadecimal digits: index 10 becomes "0000000A". Names are unique below one parent,
    // and GetChild compares them exactly, zeros and capitals included.
    AppendChild(KMRuntimeLogger::FormatString(L"%08X", index), pNode);
    return S_OK;
}
