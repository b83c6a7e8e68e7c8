#include "NetworkStream.h"

#include "Media/Library.h"
#include "Windows/StorageStream.h"

#include <algorithm>

namespace Services
{
namespace
{
constexpr int64_t AnswerLimit = 30'000'000; // microseconds

// The status of a server's answer as the platform codes it. Of rare ones the library tells only the kind.
void CheckAnswer(int code)
{
    constexpr std::pair<int, ULONG> Answers[] = {
        {AVERROR_HTTP_BAD_REQUEST, 0x80190190}, {AVERROR_HTTP_UNAUTHORIZED, 0x80190191},
        {AVERROR_HTTP_FORBIDDEN, 0x80190193},   {AVERROR_HTTP_NOT_FOUND, 0x80190194},
        {AVERROR_HTTP_OTHER_4XX, 0x80190004},   {AVERROR_HTTP_SERVER_ERROR, 0x80190005},
    };
    if (const auto* row = std::ranges::find(Answers, code, &std::pair<int, ULONG>::first); row != std::end(Answers))
        AtlThrow(static_cast<HRESULT>(row->second));
    Media::Check(code);
}

class NetworkFile : public Storage
{
public:
    explicit NetworkFile(const std::wstring& address) : m_address(address)
    {
        Media::Dictionary options;
        options.Set("rw_timeout", AnswerLimit);
        // Wherever a server sends us on: never to local files.
        options.Set("protocol_whitelist", "http,https,ftp,tcp,tls,httpproxy");
        AVIOContext* io = nullptr;
        CheckAnswer(avio_open2(&io, Utf8FromWide(address).c_str(), AVIO_FLAG_READ, nullptr, &options));
        m_io.reset(io);
        m_size = avio_size(io);
        Media::Check(static_cast<int>(std::min<int64_t>(m_size, 0)));
    }

    HRESULT Read(ULONGLONG offset, void* buffer, ULONG size, ULONG* read) override
    {
        const std::lock_guard lock(m_lock);
        const auto from = static_cast<int64_t>(std::min<ULONGLONG>(offset, static_cast<ULONGLONG>(m_size)));
        const auto count = static_cast<int>(std::min<int64_t>({size, m_size - from, INT32_MAX}));
        // A server that can't begin anywhere sends the file from the start again.
        if (avio_tell(m_io.get()) != from && avio_seek(m_io.get(), from, SEEK_SET) != from &&
            (avio_seek(m_io.get(), 0, SEEK_SET) != 0 || avio_seek(m_io.get(), from, SEEK_SET) != from))
            return STG_E_READFAULT;
        const int done = count > 0 ? avio_read(m_io.get(), static_cast<unsigned char*>(buffer), count) : 0;
        *read = static_cast<ULONG>(std::max(done, 0));
        return done < count ? STG_E_READFAULT : S_OK;
    }
    HRESULT Write(ULONGLONG, const void*, ULONG, ULONG*) override { return STG_E_ACCESSDENIED; }
    HRESULT Resize(ULONGLONG) override { return STG_E_ACCESSDENIED; }
    HRESULT Describe(STATSTG* stat) override
    {
        stat->cbSize.QuadPart = static_cast<ULONGLONG>(m_size);
        stat->grfMode = STGM_READ;
        return S_OK;
    }
    std::wstring Name() const override { return m_address; }

private:
    struct Close
    {
        void operator()(AVIOContext* io) const { avio_close(io); }
    };
    const std::wstring m_address;
    std::mutex m_lock; // of the connection
    std::unique_ptr<AVIOContext, Close> m_io;
    int64_t m_size = 0;
};
} // namespace

bool IsNetworkAddress(const std::wstring& uri)
{
    return std::ranges::any_of(
        std::initializer_list<std::wstring_view>{L"http://", L"https://", L"ftp://"},
        [&](std::wstring_view scheme) { return _wcsnicmp(uri.c_str(), scheme.data(), scheme.size()) == 0; });
}

HRESULT OpenNetworkStream(const std::wstring& address, IStream** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    return Guarded([&] { return CreateStorageStream(std::make_shared<NetworkFile>(address), out); });
}
} // namespace Services
