// The component for video DVDs.
#include "DiscItem.h"
#include "DvdProgramme.h"

#include <ClassTable.h>

namespace Discs
{
namespace
{
class VideoDvd : public CComObjectRoot, public IKMVideoDvd, public IVideoDvdSourceFilter
{
public:
    BEGIN_COM_MAP(VideoDvd)
    COM_INTERFACE_ENTRY(IKMVideoDvd)
    COM_INTERFACE_ENTRY(IVideoDvdSourceFilter)
    END_COM_MAP()

    void Open(const std::filesystem::path& path)
    {
        m_disc = std::make_shared<DvdDisc>(path);
        m_root = DiscItem::CreateRoot(L"DvdItem.MetaData.");
        for (const DvdTitle& title : m_disc->GetTitles())
            AddTitle(title);
    }

    HRESULT GetRootItem(IVideoDiscItem** root) override { return root ? m_root.QueryInterface(root) : E_POINTER; }
    HRESULT Serialize(IStream*, VideoDvdSerializationType) override { return E_NOTIMPL; }
    HRESULT Deserialize(IStream*, VideoDvdSerializationType) override { return E_NOTIMPL; }

    HRESULT CreateSourceFilter(VARIANT* filter) override
    {
        if (!filter)
            return E_POINTER;
        VariantInit(filter);
        return Guarded([&] {
            const DiscItem* const item = m_root->FindMarked();
            return item ? CComVariant(item->CreateSource().p).Detach(filter) : E_UNEXPECTED;
        });
    }
    // A filter belongs to whoever asked for it.
    HRESULT DeleteSourceFilter() override { return S_OK; }

private:
    void AddTitle(const DvdTitle& title)
    {
        const std::wstring name = L"Title " + std::to_wstring(title.number);
        if (title.angles.size() > 1)
        {
            DiscItem& item = m_root->AddChild(L"TitleMultiAngle", name);
            for (size_t i = 0; i < title.angles.size(); ++i)
                SetChapters(item.AddChild(L"Angle", L"Angle " + std::to_wstring(i + 1)), *title.set, title.angles[i]);
            return;
        }
        DiscItem& item = m_root->AddChild(L"Title", name);
        const std::vector<DvdCells>& chapters = title.angles.front();
        SetChapters(item, *title.set, chapters);
        for (size_t i = 0; i < chapters.size(); ++i)
            SetCells(item.AddChild(L"Chapter", name + L" Chapter " + std::to_wstring(i + 1)), *title.set, chapters[i]);
    }
    void SetChapters(DiscItem& item, const DvdTitleSet& set, const std::vector<DvdCells>& chapters) const
    {
        DvdCells cells;
        std::vector<Ticks> starts;
        Ticks start = 0;
        for (const DvdCells& chapter : chapters)
        {
            starts.push_back(std::exchange(start, start + GetLength(chapter)));
            cells.insert(cells.end(), chapter.begin(), chapter.end());
        }
        item.SetChapters(std::move(starts));
        SetCells(item, set, cells);
    }
    void SetCells(DiscItem& item, const DvdTitleSet& set, const DvdCells& cells) const
    {
        item.SetProgramme([disc = m_disc, &set, cells] { return GetProgramme(disc, set, cells); }, GetTracks(cells),
                          GetLength(cells));
    }

    std::shared_ptr<const DvdDisc> m_disc;
    CComPtr<DiscItem> m_root;
};

class VideoDvdFactory : public CComObjectRoot, public IKMVideoDvdFactory
{
public:
    BEGIN_COM_MAP(VideoDvdFactory)
    COM_INTERFACE_ENTRY(IKMVideoDvdFactory)
    END_COM_MAP()

    HRESULT OpenDvdByUri(BSTR path, IKMVideoDvd** out) override { return OpenDisc<VideoDvd>(path, out); }
};

const ClassRegistration registration({CLSID_KMVideoDvdFactory, CreateComponent<VideoDvdFactory>, L"KMVideoDvdFactory"});
} // namespace
} // namespace Discs
