// What all media components need of the codec libraries beyond samples and streams: owners for more of their objects,
// and files opened through a byte reader.
#pragma once

#include "Media/LibraryIo.h"

#include <atlcom.h>

#include <array>
#include <chrono>
#include <string>
#include <utility>

extern "C"
{
#include <libavformat/avformat.h>
#include <libavutil/avstring.h>
#include <libavutil/display.h>
#include <libavutil/opt.h>
}

namespace Media
{
template <auto Free> struct LibraryDeleter
{
    template <class T> void operator()(T* object) const { Free(&object); }
};
using CodecPtr = std::unique_ptr<AVCodecContext, LibraryDeleter<avcodec_free_context>>;

// New objects; std::bad_alloc when there is no memory.
FramePtr NewFrame();
// How far a picture must be turned clockwise: 0, 90, 180 or 270. Null: no matrix.
int GetRotation(const uint8_t* displayMatrix);
bool IsFilm(const AVStream& stream);      // pictures that are no cover
bool IsLive(const AVFormatContext& file); // more of it may not be there yet
PacketPtr NewPacket();
bool IsEmpty(const AVPacket& packet);      // it only tells a time
size_t CountBytes(const AVPacket& packet); // with what it takes beside its data
CodecPtr NewCodec(const AVCodec* codec);
// As avcodec_open2, which reads numbers in many settings.
int OpenCodec(AVCodecContext* context, const AVCodec* codec, AVDictionary** options = nullptr);
// NS_E_INVALID_CODEC_SETTING when the encoder refuses its settings: jobs tell their clients that it was the encoder.
HRESULT OpenEncoder(AVCodecContext& context, const AVCodec& codec, AVDictionary** options = nullptr);
// AtlThrow for a failure of the library.
void Check(int code);

class Dictionary
{
public:
    Dictionary() = default;
    Dictionary(const Dictionary&) = delete;
    Dictionary& operator=(const Dictionary&) = delete;
    ~Dictionary() { av_dict_free(&m_entries); }
    void Set(const char* key, const char* value) { av_dict_set(&m_entries, key, value, 0); }
    void Set(const char* key, int64_t value) { av_dict_set_int(&m_entries, key, value, 0); }
    AVDictionary** operator&() { return &m_entries; }

private:
    AVDictionary* m_entries = nullptr;
};

// Reads a stream at any position. The stream belongs to the reader from then on.
HRESULT CreateStreamReader(IStream* stream, IByteReader** out);

// A path or a file URL; no folders.
HRESULT OpenFileStream(const std::wstring& path, IStream** out);
// A copy that CoTaskMemFree frees.
HRESULT CopyText(const std::wstring& text, LPOLESTR* out);

// An open media file. One thread at a time; the byte reader's SetInterrupted ends what it is waiting for.
class Input
{
public:
    Input() = default;
    Input(Input&& other) noexcept { *this = std::move(other); }
    Input& operator=(Input&& other) noexcept;
    ~Input() { Close(); }

    // Finds the container by its content and refuses those that the component doesn't open; GUID_NULL takes all that
    // are known. What stands in the file never makes it open another one.
    HRESULT Open(IByteReader* reader, REFCLSID component = GUID_NULL);
    // Bytes that come one after the other, in a container that is known. So much of its playing time is looked at.
    HRESULT OpenLive(IoPtr io, const char* format, std::chrono::microseconds lookAhead);
    void Close();
    // Goes on with another reader of the same file. Null: nothing is read until the next one comes.
    void SetReader(IByteReader* reader);
    // Whether that is possible, and all that had to be looked at could be read.
    bool CanChangeReader() const { return m_reader && m_isWhole && SUCCEEDED(GetReadFailure()); }
    HRESULT Read(AVPacket* packet); // S_FALSE: the end
    // Why bytes couldn't be had, or S_OK. Read tells it only after the packet that was cut short by it.
    HRESULT GetReadFailure() const;

    AVFormatContext* operator->() const { return m_context; }
    AVFormatContext* Context() const { return m_context; }
    const std::array<BYTE, 16>& Head() const { return m_head; }  // the first bytes of the file
    bool HasOverfullTexts() const { return m_hasOverfullTexts; } // which read as empty

private:
    HRESULT OpenContainer(const AVInputFormat* format, Dictionary& options); // null: an unknown one

    CComPtr<IByteReader> m_reader;
    IoPtr m_io;
    AVFormatContext* m_context = nullptr;
    std::array<BYTE, 16> m_head{};
    bool m_isWhole = false; // it was opened in time
    bool m_hasOverfullTexts = false;
};
} // namespace Media
