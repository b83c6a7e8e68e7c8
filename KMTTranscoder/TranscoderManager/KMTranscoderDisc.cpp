// Converts titles, angles and chapters of a DVD or Blu-ray into files.
#include "KMTTranscoder/Helper/EncoderCapabilities/OptionKavoDigitalExtraProfile.h"
#include "KMTTranscoder/ItemProcessor/KMItemProcessorDisc.h"
#include "KMTTranscoder/TranscoderManager/TranscoderKinds.h"
#include "KMTTranscoder/TranscoderManager/VideoDiscSource.h"

#include <algorithm>

using KMRuntimeLogger::Location;

namespace
{
// A node that becomes a job.
struct ChosenItem
{
    // Holds a reference of its own, so the node stays alive until a job has taken it over.
    CComPtr<CKMItemConfiguratorDisc> pItem;
    std::wstring name;
};
using ChosenItems = std::vector<ChosenItem>;

// Filters its own copy of the child list, so the node keeps its children. The result is empty when
// no child of that type is used, which FindDvdItems takes as the sign to fall back to the first
// angle.
DiscNodes GetUsedChildren(CKMItemConfiguratorDisc& node, DiscItemType type)
{
    DiscNodes children = node.GetChildren();
    std::erase_if(children, [&](const auto& child) { return child->GetType() != type || !child->IsItemUsed(); });
    return children;
}

// The used titles and the used angles.
void FindBluRayItems(CKMItemConfiguratorDisc& node, ChosenItems& items)
{
    // A title with angles is entered whether it is marked as used or not, and never becomes an
    // item itself. Its angles are then found by the same test as plain titles. Nodes of other
    // types are passed over together with their children.
    for (const auto& child : node.GetChildren())
    {
        const DiscItemType type = child->GetType();
        if (type == DiscItemType::TitleMultiAngle)
            FindBluRayItems(*child, items);
        else if ((type == DiscItemType::Title || type == DiscItemType::Angle) && child->IsItemUsed())
            items.push_back({child, child->GetText(KMT_BDITEM_METADATA_ID)});
    }
}

// The used titles, or their used chapters where they are split. Titles with angles are only listed.
void FindDvdTitles(CKMItemConfiguratorDisc& node, ChosenItems& items, DiscNodes& multiAngleTitles)
{
    for (const auto& child : node.GetChildren())
    {
        const DiscItemType type = child->GetType();
        const bool isChoice =
            type == DiscItemType::Title || type == DiscItemType::Chapter || type == DiscItemType::TitleMultiAngle;
        // An unused title is dropped here with everything below it, so a used chapter or angle in
        // it makes no job.
        if (isChoice && !child->IsItemUsed())
            continue;
        // Nodes that are no choice of the user are just walked through to reach the titles below
        // them. A split title takes the same way, so that its used chapters are added in its
        // place.
        if (!isChoice || child->IsSplitByChapter())
            FindDvdTitles(*child, items, multiAngleTitles);
        else if (type == DiscItemType::TitleMultiAngle)
            multiAngleTitles.push_back(child);
        else
            items.push_back({child, child->GetText(KMT_DVDITEM_METADATA_NAME)});
    }
}

// Behind them come the used angles of the used titles, or else the first of each.
void FindDvdItems(CKMItemConfiguratorDisc& root, ChosenItems& items)
{
    // Collecting these titles first puts their angles behind everything else. With title 1, title
    // 2 with used angles A and B, and title 3, the items are 1, 3, 2 A, 2 B.
    DiscNodes multiAngleTitles;
    FindDvdTitles(root, items, multiAngleTitles);
    for (const auto& title : multiAngleTitles)
    {
        DiscNodes angles = GetUsedChildren(*title, DiscItemType::Angle);
        // The test for an empty list is made for each child, so it stops adding after the first
        // angle. If GetUsedChildren found some, nothing is added here, and a title without angle
        // nodes gives no item.
        for (const auto& child : title->GetChildren())
            if (angles.empty() && child->GetType() == DiscItemType::Angle)
                angles.push_back(child);
        for (const auto& angle : angles)
            items.push_back(
                {angle, title->GetText(KMT_DVDITEM_METADATA_NAME) + L" " + angle->GetText(KMT_DVDITEM_METADATA_NAME)});
    }
}

// Holds what differs between the two discs, so that one job class and one transcoder template
// serve both. Jobs keep a reference to their row, which must therefore live as long as the
// program, as the constants below do.
struct DiscKind
{
    void (*findItems)(CKMItemConfiguratorDisc& root, ChosenItems& items);
    const wchar_t* nameKey; // names the file of a job without a name
    DiscProcessorMaker* makeProcessor;
    const wchar_t *jobClass, *createGraphText; // in the log
};
constexpr DiscKind BluRay{FindBluRayItems, KMT_BDITEM_METADATA_NAME, MakeItemProcessorBD, L"CTranscoderJobBD",
                          L"m_pItemProcessorBd->CreateGraph()"};
constexpr DiscKind Dvd{FindDvdItems, KMT_DVDITEM_METADATA_NAME, MakeItemProcessorDvd, L"CTranscoderJobDvd",
                       L"m_pItemProcessorDvd->CreateGraph()"};

// Converts one chosen node. It holds references to the disc and the item, so both stay alive until
// the job is gone, even if the transcoder gets another disc.
class CTranscoderJobDisc : public CTranscoderGraphJob
{
public:
    CTranscoderJobDisc(const DiscKind& kind, IVideoDisc* pDisc, CKMItemConfiguratorDisc* pItem,
                       CTranscoderProgress* pProgress, std::wstring strTargetPath,
                       std::shared_ptr<CExistingTargets> pExistingTargets)
        : CTranscoderGraphJob(pProgress, std::move(strTargetPath), std::move(pExistingTargets)), m_kind(kind),
          m_pDisc(pDisc), m_pItem(pItem)
    {
    }

    HRESULT OnBeginTranscode(bool* bSkipThisJob) override
    {
        // The path comes in as an argument, so BeginTranscode decides which file the processor
        // writes to.
        const auto makeProcessor = [this](const wchar_t* path) {
            return m_kind.makeProcessor(m_pDisc, m_pItem, path, m_pProgress);
        };
        // Both kinds of disc share this class, so the log gets the class name from the table
        // instead.
        return BeginTranscode(bSkipThisJob, makeProcessor, m_kind.createGraphText,
                              Location::current().Of(m_kind.jobClass));
    }

private:
    const DiscKind& m_kind;
    const CComPtr<IVideoDisc> m_pDisc;
    const CComPtr<CKMItemConfiguratorDisc> m_pItem;
};

// The kind is a template argument, so each disc gets a class of its own, with its own source as
// the base, and needs no member for the kind.
template <class Source, const DiscKind& Kind> class CKMTranscoderDisc : public Source
{
public:
    CKMTranscoderDisc() : Source({KMT_CONFIGURATOR_FOLDERPATH}) {}

    HRESULT FinalConstruct()
    {
        KM_TRY(Source::FinalConstruct());
        KM_TRY(this->AddOption(KMT_OPTION_ACTIONONERROR, &m_pActionOnError));
        return this->template AddOption<COptionKavoDigitalExtraProfile>(KMT_OPTION_KAVODIGITAL_EXTRA);
    }

protected:
    // Makes one job for each chosen node, in the order of the list. The first failure ends the
    // loop and is returned, so a single item without a usable target stops the whole start.
    HRESULT FindItemsToTranscode() override
    {
        OpenedDisc disc;
        ChosenItems items;
        // The disc, its root item and its path are fetched together, and the loop below uses this
        // one set for all jobs.
        KM_TRY(this->GetOpenedDisc(&disc));
        Kind.findItems(*disc.pRoot, items);
        // All jobs share this object, so what is protected for one of them is known to the others.
        // Each job holds a share in it, as it is needed after this method has returned.
        const auto pExistingTargets =
            std::make_shared<CExistingTargets>(m_pActionOnError, this->m_pOptionCallbackRegistry);
        pExistingTargets->Protect(pExistingTargets->ProtectSource(disc.path)); // also a path that is no URI
        for (const ChosenItem& item : items)
        {
            std::wstring target;
            CComPtr<CTranscoderProgress> pProgress;
            // The target comes before the progress entry, so an item that fails here leaves no
            // entry without a job.
            KM_TRY(FindTargetPath(item, target));
            KM_TRY(this->m_pRootProgress->AddChild(CComBSTR(item.name), &pProgress));
            KM_TRY(pProgress->SetName(CComBSTR(item.name)));
            this->m_jobs.push_back(std::make_unique<CTranscoderJobDisc>(Kind, disc.pDisc, item.pItem, pProgress, target,
                                                                        pExistingTargets));
            KM_LOG_AT(Location::current().Of(typeid(*this)), Info, L"Job: %s, file: %s", item.name, target);
        }
        return S_OK;
    }

private:
    // Tries three names in turn: the one found with the item, the text under the kind's own key,
    // and the name of the root. For Blu-ray the first two come from different keys. For a plain
    // DVD title or chapter they come from the same key, so an empty one leads straight to the name
    // of the root.
    HRESULT FindTargetPath(const ChosenItem& item, std::wstring& target)
    {
        // An item needs somewhere to go: either the transcoder has a target folder or the item
        // brings its own output stream.
        if (!this->m_bstrTargetPath.Get() && !HasItemOutputStream(item.pItem))
            return E_POINTER;
        const std::wstring name = item.name.empty() ? item.pItem->GetText(Kind.nameKey) : item.name;
        return this->GetItemTargetFilePath(item.pItem, name.empty() ? this->GetRootName() : name, MediaKind::Video,
                                           target);
    }

    CComPtr<COptionActionOnError> m_pActionOnError;
};
class CKMTranscoderBD : public CKMTranscoderDisc<CKMTranscoderBDSource, BluRay>
{
};
class CKMTranscoderDvd : public CKMTranscoderDisc<CKMTranscoderDvdSource, Dvd>
{
};
} // namespace

HRESULT CreateTranscoderBD(IKMTranscoder** ppTranscoder)
{
    return CreateTranscoderOfKind<CKMTranscoderBD>(ppTranscoder);
}

HRESULT CreateTranscoderDvd(IKMTranscoder** ppTranscoder)
{
    return CreateTranscoderOfKind<CKMTranscoderDvd>(ppTranscoder);
}
