// The tree of items that a DVD or Blu-ray shows: titles, angles, chapters and streams.
#pragma once

#include "DirectShow/Objects.h"
#include "Programme.h"

#include <KavoVideoDiscs.h>

#include <map>
#include <mutex>

namespace Discs
{
// What both factories do: a new disc object, opened by its Open.
template <class Disc, class Interface> HRESULT OpenDisc(const wchar_t* uri, Interface** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    return Guarded([&] {
        if (!uri)
            return E_POINTER;
        const auto disc = MakeObject<Disc>();
        disc->Open(FindDisc(uri));
        return disc.QueryInterface(out);
    });
}

// The tree is complete before anybody sees it. Later only values, marks and ranges change; the lock guards the values.
class DiscItem : public CComObjectRoot,
                 public IVideoDiscItem,
                 public IVideoDiscChapterList,
                 public IVideoDiscItemSelection,
                 public IVideoDvdItemRange
{
public:
    BEGIN_COM_MAP(DiscItem)
    COM_INTERFACE_ENTRY(IVideoDiscItem)
    COM_INTERFACE_ENTRY_IID(IVideoBDChapterList::iid, IVideoDiscChapterList)
    COM_INTERFACE_ENTRY_IID(IVideoDvdChapterList::iid, IVideoDiscChapterList)
    COM_INTERFACE_ENTRY_IID(IVideoBDItemSelection::iid, IVideoDiscItemSelection)
    COM_INTERFACE_ENTRY_IID(IVideoDvdItemSelection::iid, IVideoDiscItemSelection)
    COM_INTERFACE_ENTRY(IVideoDvdItemRange)
    END_COM_MAP()
    HRESULT QueryInterface(REFIID id, void** out) override = 0;
    ULONG AddRef() override = 0;
    ULONG Release() override = 0;

    // What all keys and types of the tree begin with: "DvdItem.MetaData.". The calls below take the rest.
    static CComPtr<DiscItem> CreateRoot(const wchar_t* prefix);
    DiscItem& AddChild(const wchar_t* type, const std::wstring& name);
    void SetValue(const wchar_t* key, const CComVariant& value);
    void RemoveValue(const wchar_t* key);
    // Makes it an item that can be played, with a child for each track; they come before any other.
    void SetProgramme(std::function<Programme()> programme, const std::vector<Track>& tracks, Ticks length);
    void SetChapters(std::vector<Ticks> starts) { m_chapterStarts = std::move(starts); }

    const std::vector<CComPtr<DiscItem>>& GetChildren() const { return m_children; }
    bool CanPlay() const { return static_cast<bool>(m_programme); }
    Programme GetProgramme() const { return m_programme(); }
    // This item or the first below it that has marked streams; null without any.
    DiscItem* FindMarked();
    // For its marked streams, and its range.
    CComPtr<IBaseFilter> CreateSource() const;

    HRESULT GetMetaData(IKMCFPropertyView** metaData) override;
    HRESULT GetChildCount(LONG* count) override;
    HRESULT GetChild(LONG index, IVideoDiscItem** child) override;
    HRESULT GetChapterCount(LONG* count) override;
    HRESULT GetChapter(LONG index, BSTR* name, BSTR* language, LONGLONG* start, LONGLONG* end) override;
    HRESULT Select(LONG selected) override;
    HRESULT SelectAll(LONG selected) override;
    HRESULT SetRangeStart(LONG start) override;
    HRESULT SetRangeEnd(LONG end) override;

private:
    std::vector<size_t> GetMarkedTracks() const;

    const wchar_t* m_prefix = L"";
    std::mutex m_lock;
    std::map<std::wstring, CComVariant> m_values;
    std::vector<CComPtr<DiscItem>> m_children;

    std::function<Programme()> m_programme;
    size_t m_trackCount = 0;
    Ticks m_length = 0;
    std::vector<Ticks> m_chapterStarts;

    std::atomic<bool> m_isMarked{false};
    std::atomic<LONG> m_rangeStart{0}, m_rangeEnd{0};
};
} // namespace Discs
