/*
 * Keeps metadata as named values of several types and hands them to the caller through receiver
 * objects. A container owns one general property set and a list of sets for the streams, addressed
 * by index. In a set, reads and writes by name go to one sorted map; with tracking on, they also
 * mark the entry as used, and the key queries compare these marks with a fixed table of known
 * names. Nothing here locks, so a set and its container need one user at a time.
 */
#include "KMTTranscoder/Helper/Metadata/MetadataContainers.h"

#include "Runtime/Foundation.h"

#include <string_view>

namespace KaMetaData
{
namespace
{
// A key that ends with a dot stands for all that begin with it.
constexpr const wchar_t* KnownMetaDataKeys[] = {
    L"KMDS.MetaData.Creator",
    L"KMDS.MetaData.Title",
    L"KMDS.MetaData.Album",
    L"KMDS.MetaData.AlbumArtist",
    L"KMDS.MetaData.DiscNumber",
    L"KMDS.MetaData.Genre",
    L"KMDS.MetaData.Comment",
    L"KMDS.MetaData.Composer",
    L"KMDS.MetaData.Director",
    L"KMDS.MetaData.GracenoteFileID",
    L"KMDS.MetaData.GracenoteExtData",
    L"KMDS.MetaData.TrackNumber",
    L"KMDS.MetaData.ProductionYear",
    L"KMDS.MetaData.ReplayGainTrackGain",
    L"KMDS.MetaData.ReplayGainTrackPeak",
    L"KMDS.MetaData.ReplayGainAlbumGain",
    L"KMDS.MetaData.ReplayGainAlbumPeak",
    L"KMDS.MetaData.CoverArtFrontMimeType.",
    L"KMDS.MetaData.CoverArtFrontImage.",
    L"KMDS.MetaData.CoverArtFrontDescription.",
    L"KMDS.MetaData.CoverArtBackMimeType.",
    L"KMDS.MetaData.CoverArtBackImage.",
    L"KMDS.MetaData.CoverArtBackDescription.",
    L"KMDS.MetaData.CoverArtBookletMimeType.",
    L"KMDS.MetaData.CoverArtBookletImage.",
    L"KMDS.MetaData.CoverArtBookletDescription.",
    L"KMDS.MetaData.CoverArtOtherMimeType.",
    L"KMDS.MetaData.CoverArtOtherImage.",
    L"KMDS.MetaData.CoverArtOtherDescription.",
    L"KMDS.MetaData.Exif.ThumbnailFile",
    L"KMDS.MetaData.Exif.GPSLatitudeRef",
    L"KMDS.MetaData.Exif.GPSLatitude",
    L"KMDS.MetaData.Exif.GPSLongitudeRef",
    L"KMDS.MetaData.Exif.GPSLongitude",
    L"KMDS.MetaData.Exif.DateTimeOriginal",
    L"KMDS.MetaData.SubTitle",
    L"KMDS.MetaData.NumberOfTracks",
    L"KMDS.UserData.Rating",
    L"KMDS.MetaData.Summary",
    L"KMDS.MetaData.Subject",
    L"KMDS.MetaData.Producer",
    L"KMDS.MetaData.OfficialWWW",
    L"KMDS.MetaData.Studio",
    L"KMDS.MetaData.ReleaseDate",
    L"KMDS.UserData.HeadwordList",
    L"KMDS.MetaData.GPano.ProjectionType",
    L"KMDS.MetaData.GPano.CroppedAreaImageWidthPixels",
    L"KMDS.MetaData.GPano.CroppedAreaImageHeightPixels",
    L"KMDS.MetaData.GPano.FullPanoWidthPixels",
    L"KMDS.MetaData.GPano.FullPanoHeightPixels",
    L"KMDS.MetaData.GPano.CroppedAreaLeftPixels",
    L"KMDS.MetaData.GPano.CroppedAreaTopPixels",
};

bool IsKnownKey(std::wstring_view name)
{
    // "KMDS.MetaData.CoverArtFrontImage.0" is known through the entry with the final dot.
    // "KMDS.MetaData.Title.0" is not, because the entry for Title has no dot and must match in
    // full.
    for (const std::wstring_view key : KnownMetaDataKeys)
        if (name == key || (key.ends_with(L'.') && name.starts_with(key)))
            return true;
    return false;
}

// In the user's format; empty when the time can't be written.
std::wstring ToText(const FILETIME& value)
{
    SYSTEMTIME time{};
    wchar_t date[128] = L"", clock[128] = L"";
    // The time is written as it is stored, without a shift to the local time zone.
    if (!FileTimeToSystemTime(&value, &time))
        return {};
    GetDateFormatW(LOCALE_USER_DEFAULT, 0, &time, nullptr, date, 128);
    const bool hasClock = GetTimeFormatW(LOCALE_USER_DEFAULT, 0, &time, nullptr, clock, 128) > 0;
    // If only the clock can't be written, the date stands alone.
    return hasClock ? std::wstring(date) + L" " + clock : date;
}
std::wstring ToText(const std::wstring& value)
{
    return value;
}
std::wstring ToText(bool value)
{
    return value ? L"TRUE" : L"FALSE";
}
std::wstring ToText(double value)
{
    // %g keeps six significant digits: 29.97 stays 29.97, but 1234567 becomes 1.23457e+06.
    return FormatText(L"%g", value);
}
std::wstring ToText(LONG value)
{
    return std::to_wstring(value);
}
std::wstring ToText(LONGLONG value)
{
    return std::to_wstring(value);
}
std::wstring ToText(const MetaDataIntPair& value)
{
    return ToText(value.first) + L" x " + ToText(value.second);
}
// Last resort of the visit in GetValueText: an overload for the exact type wins over it, so byte
// blocks and the empty state land here. A type newly added to Value without its own overload would
// silently read as empty text.
template <class Other> std::wstring ToText(const Other&)
{
    return {};
}
} // namespace

CPropertyContainerImpl::MetaDataPropertyValue* CPropertyContainerImpl::Find(const WCHAR* name)
{
    // The map's transparent comparison takes the raw text, so no std::wstring is built for a
    // lookup. The pointer stays valid until this entry is erased; adding others doesn't move it.
    const auto found = m_properties.find(name);
    return found == m_properties.end() ? nullptr : &found->second;
}

CPropertyContainerImpl::Properties::iterator CPropertyContainerImpl::At(int index)
{
    // With three properties, -1 gives the first and 3 gives the end. The map is walked step by
    // step, so the cost grows with the index, and adding or removing a name shifts the numbers
    // after it.
    return index >= GetCount() ? m_properties.end() : std::next(m_properties.begin(), std::max(index, 0));
}

LONG CPropertyContainerImpl::GetString(const WCHAR* name, IStringReceiver* receiver)
{
    // The text is a temporary copy that lives only until Receive returns, so the receiver has to
    // copy what it wants to keep. A missing name arrives as empty text.
    return receiver->Receive(Read<std::wstring>(name).c_str());
}

LONG CPropertyContainerImpl::GetBytes(const WCHAR* name, IDataReceiver* receiver)
{
    MetaDataPropertyValue* const property = Find(name);
    const auto* const bytes = property ? std::get_if<std::vector<BYTE>>(&property->value) : nullptr;
    // Missing, of another type and empty all look the same to the receiver: null and 0 bytes. None
    // of them is marked as used.
    if (!bytes || bytes->empty())
        return receiver->Receive(nullptr, 0);
    MarkUsed(*property);
    // The receiver sees the stored bytes themselves, not a copy; they hold only as long as this
    // property isn't changed or removed.
    return receiver->Receive(bytes->data(), static_cast<ULONG>(bytes->size()));
}

bool CPropertyContainerImpl::SetString(const WCHAR* name, const WCHAR* value)
{
    return Store(name, std::wstring(value));
}

bool CPropertyContainerImpl::SetBytes(const WCHAR* name, const void* data, ULONG size)
{
    const BYTE* const bytes = static_cast<const BYTE*>(data);
    // Null data is refused, but a size of 0 with a valid pointer is stored; HasProperty then finds
    // the name although GetBytes delivers nothing.
    return name && data && Store(name, std::vector<BYTE>(bytes, bytes + size));
}

LONG CPropertyContainerImpl::RemoveProperty(const WCHAR* name)
{
    if (const auto found = m_properties.find(name); found != m_properties.end())
        m_properties.erase(found);
    return 0;
}

LONG CPropertyContainerImpl::Clear()
{
    m_properties.clear();
    return 0;
}

LONG CPropertyContainerImpl::GetPropertyName(int index, IStringReceiver* receiver)
{
    const auto property = At(index);
    // Asking for a name doesn't mark the property, unlike GetValueText, so listing the names
    // leaves the usage as it is.
    return receiver->Receive(property == m_properties.end() ? L"" : property->first.c_str());
}

void CPropertyContainerImpl::GetValueText(int index, IStringReceiver* receiver)
{
    std::wstring text;
    if (const auto property = At(index); property != m_properties.end())
    {
        MarkUsed(property->second);
        text = std::visit([](const auto& value) { return ToText(value); }, property->second.value);
    }
    receiver->Receive(text.c_str());
}

void CPropertyContainerImpl::ResetUsedFlags()
{
    // Values and the tracking switch stay as they are; only the marks go, so that a new pass can
    // be observed.
    for (auto& [name, property] : m_properties)
        property.used = false;
}

void CPropertyContainerImpl::SendKeys(IDataReceiver* receiver, bool used)
{
    std::wstring keys;
    // Goes by the table, so keys arrive in its order and not in that of the map. Find doesn't
    // mark, so asking for the usage doesn't change it.
    for (const wchar_t* const key : KnownMetaDataKeys)
        if (const MetaDataPropertyValue* const property = Find(key); property && property->used == used)
            keys.append(key).push_back(L'\0');
    // The size is in bytes and includes each closing zero: KMDS.MetaData.Title alone has 19
    // characters, so 20 * 2 = 40 bytes are sent.
    if (!keys.empty())
        receiver->Receive(keys.data(), static_cast<ULONG>(keys.size() * sizeof(wchar_t)));
}

HRESULT CPropertyContainerImpl::GetKeyUsage(const WCHAR* name, ULONG* usage)
{
    if (!usage)
        return E_POINTER;
    // A known key that isn't stored counts as not used. A name outside the table gives 2 even if
    // it is stored and was read.
    const MetaDataPropertyValue* const property = Find(name);
    *usage = !IsKnownKey(name) ? 2 : property && property->used ? 0 : 1;
    return S_OK;
}

HRESULT CMetaDataContainerImpl::GetStreamCount(int* count)
{
    if (!count)
        return E_POINTER;
    *count = static_cast<int>(m_streams.size());
    return S_OK;
}

HRESULT CMetaDataContainerImpl::GetStreamMetaData(int index, IPropertyContainer** out)
{
    if (!out)
        return E_POINTER;
    return HasStream(index) ? m_streams[index].CopyTo(out) : E_INVALIDARG;
}

HRESULT CMetaDataContainerImpl::InsertStreamMetaData(int index)
try
{
    // An index in range inserts before that stream and moves the rest up; any other appends. With
    // two streams, 1 goes between them, while 2 and -1 go to the end. The new set starts with a
    // count of 0 and gets its first reference from the list's CComPtr.
    m_streams.emplace(HasStream(index) ? m_streams.begin() + index : m_streams.end(), CPropertyContainerImpl::Create());
    return S_OK;
}
KM_END_METHOD

HRESULT CMetaDataContainerImpl::RemoveStreamMetaData(int index)
{
    if (!HasStream(index))
        return E_INVALIDARG;
    // Only the list's reference goes. Whoever still holds the set keeps it with its contents, and
    // later streams move down by one.
    m_streams.erase(m_streams.begin() + index);
    return S_OK;
}

HRESULT CMetaDataContainerImpl::Clear()
{
    // The sets are emptied before the list lets go of them, since afterwards they could no longer
    // be reached from here.
    for (const auto& stream : m_streams)
        stream->Clear();
    m_streams.clear();
    // The general set is emptied but never replaced, so pointers from GetGeneralMetaData still
    // refer to the container's own set.
    m_general->Clear();
    return S_OK;
}
} // namespace KaMetaData
