// The component for Blu-rays.
#include "BluRayDisc.h"
#include "DiscItem.h"

#include <ClassTable.h>

namespace Discs
{
namespace
{
// Shows the playlists of a Blu-ray folder as a tree of items and puts source filters for them into
// a graph. Open comes first, for it makes the root that the other calls use. A playlist with one
// angle becomes a title that holds the programme itself, one with several becomes a title with an
// item for each angle. CreateSourceFilter walks the same tree by index to find the item.
class VideoBD : public CComObjectRoot, public IKMVideoBD, public IVideoBDSourceFilter
{
public:
    BEGIN_COM_MAP(VideoBD)
    COM_INTERFACE_ENTRY(IKMVideoBD)
    COM_INTERFACE_ENTRY(IVideoBDSourceFilter)
    END_COM_MAP()

    void Open(const std::filesystem::path& path)
    {
        // The BDMV folder and the folder that holds it both lead to the latter: D:\Film\BDMV gives
        // D:\Film.
        m_path = IsSameName(path.filename(), "BDMV") ? path.parent_path() : path;
        m_root = DiscItem::CreateRoot(L"BdItem.MetaData.");
        for (Playlist& playlist : ReadPlaylists(m_path))
            AddTitle(std::make_shared<const Playlist>(std::move(playlist)));
    }

    HRESULT GetRootItem(IVideoDiscItem** root) override { return root ? m_root.QueryInterface(root) : E_POINTER; }
    HRESULT Query(LONG, LONG, LONG*, BSTR*) override { return E_NOTIMPL; }

    HRESULT CreateSourceFilter(IGraphBuilder* graph, LONG title, LONG angle, VARIANT* filter) override
    {
        if (!graph || !filter)
            return E_POINTER;
        // Emptied before the search, so that a failure below leaves the caller an empty VARIANT.
        VariantInit(filter);
        return Guarded([&] {
            const DiscItem* item = GetChild(m_root, title);
            // A title that can play stands for its angle 0. Otherwise the angle is the index of a
            // child, counted from 0: angle 1 of a title with several gives "Angle 2".
            if (item && (!item->CanPlay() || angle != 0))
                item = GetChild(item, angle);
            if (!item || !item->CanPlay())
                return E_INVALIDARG;
            const CComPtr<IBaseFilter> source = item->CreateSource();
            const HRESULT hr = graph->AddFilter(source, L"BD Source");
            return FAILED(hr) ? hr : CComVariant(source.p).Detach(filter);
        });
    }
    // A filter belongs to whoever asked for it.
    HRESULT DeleteSourceFilter() override { return S_OK; }

private:
    static const DiscItem* GetChild(const DiscItem* parent, LONG index)
    {
        // The cast turns a negative index into a huge one, so that a single comparison refuses
        // both ends. The pointer is borrowed from the tree.
        return static_cast<size_t>(index) < parent->GetChildren().size() ? parent->GetChildren()[index].p : nullptr;
    }
    void AddTitle(const std::shared_ptr<const Playlist>& playlist)
    {
        const std::wstring id = WideFromUtf8(playlist->number);
        const size_t angles = playlist->GetAngleCount();
        DiscItem& title = m_root->AddChild(angles > 1 ? L"TitleMultiAngle" : L"Title",
                                           L"Title " + std::to_wstring(m_root->GetChildren().size() + 1));
        title.SetValue(L"Id", CComVariant(id.c_str()));
        // A lone angle needs no level of its own. With more, the title gets an Id but no
        // programme.
        if (angles == 1)
            return SetPlaylist(title, playlist, 0);
        for (size_t i = 0; i < angles; ++i)
        {
            const std::wstring place = std::to_wstring(i + 1);
            DiscItem& angle = title.AddChild(L"Angle", L"Angle " + place);
            angle.SetValue(L"Id", CComVariant((id + L"-" + place).c_str()));
            SetPlaylist(angle, playlist, i);
        }
    }
    void SetPlaylist(DiscItem& item, const std::shared_ptr<const Playlist>& playlist, size_t angle) const
    {
        const std::vector<Track> tracks = playlist->GetTracks();
        item.SetChapters(playlist->chapterStarts);
        // The function holds copies of the path and the shared playlist, not this object, so it
        // does not depend on the component's lifetime.
        item.SetProgramme([path = m_path, playlist, angle] { return GetProgramme(path, *playlist, angle); }, tracks,
                          playlist->GetLength());
        for (size_t i = 0; i < tracks.size(); ++i)
        {
            // Relies on SetProgramme having made the children, one for each track and in the same
            // order.
            item.GetChildren()[i]->SetValue(L"Id", CComVariant(std::to_wstring(tracks[i].id).c_str()));
            item.GetChildren()[i]->SetValue(L"Stream.PID", CComVariant(static_cast<ULONG>(tracks[i].id)));
        }
    }

    std::filesystem::path m_path;
    CComPtr<DiscItem> m_root;
};

class VideoBDFactory : public CComObjectRoot, public IKMVideoBDFactory
{
public:
    BEGIN_COM_MAP(VideoBDFactory)
    COM_INTERFACE_ENTRY(IKMVideoBDFactory)
    END_COM_MAP()

    // Only the playlists are read, so there is no progress to tell.
    HRESULT OpenBDByUri(BSTR path, IKMTCallbackProgress*, VARIANT_BOOL, IKMVideoBD** out) override
    {
        return OpenDisc<VideoBD>(path, out);
    }
};

const ClassRegistration registration({CLSID_KMVideoBDFactory, CreateComponent<VideoBDFactory>, L"KMVideoBDFactory"});
} // namespace
} // namespace Discs
