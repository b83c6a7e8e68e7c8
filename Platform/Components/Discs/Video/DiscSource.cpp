/*
 * Plays chosen tracks of a programme as a DirectShow source filter. DiscSource makes one output
 * pin for each track and passes on the packets that its ProgrammeReader yields, converting between
 * ticks and media time on the way. Pausing the data flow holds the reading thread in Read until
 * the flow is resumed or the filter stops.
 */
#include "DiscSource.h"

#include "Media/Component.h"
#include "Media/MediaSplitter.h"
#include "ProgrammeReader.h"

#include <KavoVideoDiscs.h>

namespace Discs
{
namespace
{
constexpr CLSID CLSID_DiscSource = "{7C1E52B0-64A3-4F1D-8B7E-2A90D5C3E610}"_guid;

class DiscOutput : public Media::With<CSplitterOutput, IBDSourcePinStreamId>
{
public:
    DiscOutput(CMediaSplitter* filter, const Track& track, const MediaStream& stream)
        : With(filter, GetName(track), stream, GetMoreTypes(track)), m_id(track.id)
    {
    }
    // Gives the track's id, by which a caller can tell the pins apart from their names.
    HRESULT GetStreamId(LONG* pid, LONG* reserved) override
    {
        if (!pid || !reserved)
            return E_POINTER;
        *pid = m_id;
        *reserved = 0;
        return S_OK;
    }

private:
    static std::wstring GetName(const Track& track)
    {
        // The language comes first whatever the kind; the kind names the pin only where no
        // language is known.
        return !track.language.empty()            ? track.language
               : track.kind == AVMEDIA_TYPE_VIDEO ? L"Video"
               : track.kind == AVMEDIA_TYPE_AUDIO ? L"Audio"
                                                  : L"Subpicture";
    }
    static std::vector<CMediaType> GetMoreTypes(const Track& track)
    {
        if (track.kind != AVMEDIA_TYPE_SUBTITLE)
            return {};
        CMediaType type;
        type.majortype = MEDIATYPE_DVD_ENCRYPTED_PACK;
        type.subtype = MEDIASUBTYPE_DVD_SUBPICTURE;
        return {type};
    }

    const LONG m_id;
};

class DiscSource : public Media::With<CMediaSplitter, IDataFlowControl>
{
public:
    DiscSource(IUnknown* outer, const Programme& programme, const std::vector<size_t>& tracks)
        : With(L"Disc Source", outer, CLSID_DiscSource, false), m_reader(programme, tracks)
    {
        // Output i must belong to the reader's track i, because Read uses the packet's stream
        // index as the output number. A constructor has no result to return, so a failure is
        // thrown.
        for (size_t i = 0; i < tracks.size(); ++i)
            if (FAILED(AddOutput(std::make_unique<DiscOutput>(this, m_reader.GetTrack(i), m_reader.GetStream(i)))))
                throw std::bad_alloc();
        SetDuration(ToMediaTime(m_reader.GetLength(), TickBase));
    }

    HRESULT PauseDataFlow() override { return Hold(true); }
    HRESULT ResumeDataFlow() override { return Hold(false); }
    HRESULT Stop() override
    {
        // Lets go first, since a thread held in Read would otherwise stay there while the base
        // class stops.
        Hold(false);
        return With::Stop();
    }

protected:
    HRESULT Read(int* output, MediaUnit* unit) override
    {
        // Sleeps as long as the flag is true. A packet that is already being read when the hold
        // begins is still delivered.
        m_isHeld.wait(true);
        PacketPtr packet = m_reader.Read();
        // No packet means the end of the programme, which is told as S_FALSE and not as an error.
        if (!packet)
            return S_FALSE;
        *output = packet->stream_index;
        *unit = MediaUnit(std::move(packet), TickBase);
        return S_OK;
    }
    HRESULT Seek(REFERENCE_TIME position) override
    {
        m_reader.Seek(FromMediaTime(position, TickBase));
        return S_OK;
    }

private:
    HRESULT Hold(bool hold)
    {
        // The flag has to change before the waiters are woken, as they look at it again and go
        // back to sleep if it is still true.
        m_isHeld = hold;
        m_isHeld.notify_all();
        return S_OK;
    }

    ProgrammeReader m_reader;
    std::atomic<bool> m_isHeld{false};
};
} // namespace

CComPtr<IBaseFilter> CreateDiscSource(const Programme& programme, const std::vector<size_t>& tracks)
{
    CComPtr<IBaseFilter> filter;
    const HRESULT hr = Media::CreateFilter<DiscSource>(nullptr, IBaseFilter::iid, reinterpret_cast<void**>(&filter),
                                                       programme, tracks);
    if (FAILED(hr))
        AtlThrow(hr);
    return filter;
}
} // namespace Discs
