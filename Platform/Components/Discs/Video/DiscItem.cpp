/*
 * Builds the tree of items and answers the COM calls on it. An item becomes playable through
 * SetProgramme, which stores a function that makes the programme and adds a child for each track.
 * Callers mark those children with Select or SelectAll and may set a range; CreateSource then
 * turns marks and range into a source filter. Displayed values live in a map of their own under a
 * lock, while marks and ranges are atomic.
 */
#include "DiscItem.h"

#include "DiscSource.h"

#include <algorithm>

namespace Discs
{
namespace
{

constexpr struct
{
    AVMediaType kind;
    const wchar_t *type, *name;
} StreamItems[] = {
    {AVMEDIA_TYPE_VIDEO, L"StreamVideo", L"Video "},
    {AVMEDIA_TYPE_AUDIO, L"StreamAudio", L"Audio "},
    {AVMEDIA_TYPE_SUBTITLE, L"StreamSubtitle", L"Subtitle "},
};
} // namespace

CComPtr<DiscItem> DiscItem::CreateRoot(const wchar_t* prefix)
{
    const CComPtr<DiscItem> root = MakeObject<DiscItem>().p;
    root->m_prefix = prefix;
    return root;
}

// The parent holds the child through a smart pointer, so the returned reference stays good when
// more children are added.
DiscItem& DiscItem::AddChild(const wchar_t* type, const std::wstring& name)
{
    DiscItem& child = *m_children.emplace_back(CreateRoot(m_prefix));
    child.SetValue(L"Type", CComVariant((std::wstring(m_prefix) + L"Type." + type).c_str()));
    child.SetValue(L"Name", CComVariant(name.c_str()));
    return child;
}

void DiscItem::SetValue(const wchar_t* key, const CComVariant& value)
{
    const std::lock_guard lock(m_lock);
    m_values[std::wstring(m_prefix) + key] = value;
}

void DiscItem::RemoveValue(const wchar_t* key)
{
    const std::lock_guard lock(m_lock);
    m_values.erase(std::wstring(m_prefix) + key);
}

// Must run before any other child is added: GetMarkedTracks takes child i for track i.
void DiscItem::SetProgramme(std::function<Programme()> programme, const std::vector<Track>& tracks, Ticks length)
{
    m_programme = std::move(programme);
    m_trackCount = tracks.size();
    m_length = length;
    // The value has 32 bits of milliseconds, so anything above about 49.7 days is capped instead
    // of wrapping round.
    SetValue(L"Duration", CComVariant(static_cast<ULONG>(std::min<Ticks>(length / Millisecond, UINT32_MAX))));
    std::map<AVMediaType, int> counts;
    for (const Track& track : tracks)
    {
        // Each track must be of one of the three kinds in the table, as the row is used without a
        // check.
        const auto& row = *std::ranges::find_if(StreamItems, [&](const auto& each) { return each.kind == track.kind; });
        // Numbers run separately for each kind, from 1: "Audio 1", "Audio 2", "Subtitle 1".
        DiscItem& stream = AddChild(row.type, row.name + std::to_wstring(++counts[track.kind]));
        if (track.kind != AVMEDIA_TYPE_VIDEO)
            stream.SetValue(track.kind == AVMEDIA_TYPE_AUDIO ? L"Audio.ISO639Alpha2" : L"Subtitle.ISO639Alpha2",
                            CComVariant(track.language.c_str()));
    }
}

std::vector<size_t> DiscItem::GetMarkedTracks() const
{
    std::vector<size_t> tracks;
    for (size_t i = 0; i < m_trackCount; ++i)
        if (m_children[i]->m_isMarked)
            tracks.push_back(i);
    return tracks;
}

// Searches depth first. A mark on the item itself doesn't count, only those on its streams.
DiscItem* DiscItem::FindMarked()
{
    if (!GetMarkedTracks().empty())
        return this;
    for (const CComPtr<DiscItem>& child : m_children)
        if (DiscItem* const found = child->FindMarked())
            return found;
    return nullptr;
}

CComPtr<IBaseFilter> DiscItem::CreateSource() const
{
    const std::vector<size_t> tracks = GetMarkedTracks();
    // A marked track also proves that SetProgramme was called, so m_programme can be called below.
    if (tracks.empty())
        AtlThrow(E_UNEXPECTED);
    Programme programme = m_programme();
    // The range is in milliseconds, and an end of 0 or less means the programme's own end: 60000
    // and 0 play all but the first minute. Only this new programme is cut.
    programme.Cut(m_rangeStart * Millisecond, m_rangeEnd > 0 ? m_rangeEnd * Millisecond : programme.GetLength());
    return CreateDiscSource(programme, tracks);
}

HRESULT DiscItem::GetMetaData(IKMCFPropertyView** metaData)
{
    if (!metaData)
        return E_POINTER;
    *metaData = nullptr;
    return Guarded([&] {
        CComPtr<IKMCFPropertyCollection> collection;
        HRESULT hr = collection.CoCreateInstance(CLSID_KMCFPropertyCollection);
        const std::lock_guard lock(m_lock);
        // After the first failure nothing more is added, and that error is returned.
        for (const auto& [key, value] : m_values)
            hr = FAILED(hr) ? hr : collection->Add(CComBSTR(key), value);
        return FAILED(hr) ? hr : collection->GetView(metaData);
    });
}

HRESULT DiscItem::GetChildCount(LONG* count)
{
    if (!count)
        return E_POINTER;
    *count = static_cast<LONG>(m_children.size());
    return S_OK;
}

HRESULT DiscItem::GetChild(LONG index, IVideoDiscItem** child)
{
    if (!child)
        return E_POINTER;
    *child = nullptr;
    // A negative index becomes a huge unsigned number, so this one comparison refuses it too.
    return static_cast<size_t>(index) < m_children.size() ? m_children[index].QueryInterface(child) : E_INVALIDARG;
}

HRESULT DiscItem::GetChapterCount(LONG* count)
{
    if (!count)
        return E_POINTER;
    *count = static_cast<LONG>(m_chapterStarts.size());
    return S_OK;
}

HRESULT DiscItem::GetChapter(LONG index, BSTR* name, BSTR* language, LONGLONG* start, LONGLONG* end)
{
    if (!name || !language || !start || !end)
        return E_POINTER;
    *name = *language = nullptr;
    *start = *end = 0;
    const auto place = static_cast<size_t>(index);
    if (place >= m_chapterStarts.size())
        return E_INVALIDARG;
    return Guarded([&] {
        // Both strings are made before either is handed out, so a failed allocation leaves the
        // caller with nulls and nothing to free.
        CComBSTR nameText(L"Chapter " + std::to_wstring(index + 1)), languageText(L"");
        *name = nameText.Detach();
        *language = languageText.Detach();
        *start = ToMediaTime(m_chapterStarts[place], TickBase);
        *end = ToMediaTime(place + 1 < m_chapterStarts.size() ? m_chapterStarts[place + 1] : m_length, TickBase);
        return S_OK;
    });
}

HRESULT DiscItem::Select(LONG selected)
{
    m_isMarked = selected != 0;
    return S_OK;
}

HRESULT DiscItem::SelectAll(LONG selected)
{
    for (const CComPtr<DiscItem>& child : m_children)
        child->SelectAll(selected);
    return Select(selected);
}

HRESULT DiscItem::SetRangeStart(LONG start)
{
    // Takes effect with the next CreateSource; a filter that was made before keeps its own range.
    m_rangeStart = start;
    return S_OK;
}

HRESULT DiscItem::SetRangeEnd(LONG end)
{
    m_rangeEnd = end;
    return S_OK;
}
} // namespace Discs
