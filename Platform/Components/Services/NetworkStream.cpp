#include "NetworkStream.h"

#include "Media/Library.h"

#include <WorkInProgress.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <curl/curl.h>
#include <fcntl.h>
#include <filesystem>
#include <map>
#include <unistd.h>

namespace Services
{
namespace
{
// It sets up libraries that `exit` takes down, the latest first. Here they come before whoever waits there for the last
// fetch.
[[maybe_unused]] const CURLcode isCurlReady = curl_global_init(CURL_GLOBAL_DEFAULT);

// What both libraries are told that open addresses: whatever one of them opens must open with the other, too.
constexpr char UserAgent[] = LIBAVFORMAT_IDENT;
constexpr char Protocols[] = "http,https,ftp"; // wherever a server sends us on: never to local files
constexpr long ChecksCertificates = 0;         // servers at home have their own, and some machines know none
constexpr std::chrono::seconds AnswerLimit{30};
// The codec library also takes one with spaces.
std::string GetRequestAddress(const std::wstring& address)
{
    std::string text = Utf8FromWide(address);
    for (size_t i = 0; (i = text.find(' ', i)) != std::string::npos;)
        text.replace(i, 1, "%20");
    return text;
}

// Of what may never end, as live television. Nobody can cancel it: the client waits for its call.
constexpr std::chrono::minutes LongestFetch{5};
constexpr std::uintmax_t LargestFile = uintmax_t{16} << 30;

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

class ServerFile : public Storage
{
public:
    explicit ServerFile(const std::wstring& address) : m_address(address) {}
    HRESULT Write(ULONGLONG, const void*, ULONG, ULONG*) override { return STG_E_ACCESSDENIED; }
    HRESULT Resize(ULONGLONG) override { return STG_E_ACCESSDENIED; }
    HRESULT Describe(STATSTG* stat) override
    {
        stat->cbSize.QuadPart = static_cast<ULONGLONG>(m_size);
        stat->grfMode = STGM_READ;
        return S_OK;
    }
    std::wstring Name() const override { return m_address; }

protected:
    const std::wstring m_address;
    int64_t m_size = 0;
};

class NetworkFile : public ServerFile
{
public:
    explicit NetworkFile(const std::wstring& address) : ServerFile(address)
    {
        Media::Dictionary options;
        options.Set("rw_timeout", std::chrono::microseconds(AnswerLimit).count());
        options.Set("user_agent", UserAgent);
        options.Set("protocol_whitelist", (Protocols + std::string(",tcp,tls,httpproxy")).c_str());
        options.Set("tls_verify", ChecksCertificates);
        AVIOContext* io = nullptr;
        CheckAnswer(avio_open2(&io, GetRequestAddress(address).c_str(), AVIO_FLAG_READ, nullptr, &options));
        m_io.reset(io);
        m_size = avio_size(io);
    }
    int64_t GetSize() const { return m_size; } // an unknown one may read as none
    bool TakesRanges() const { return m_io->seekable & AVIO_SEEKABLE_NORMAL; }
    // Then its size is that of what is sent, which the connection counts, too.
    bool IsCompressed()
    {
        avio_r8(m_io.get());
        return m_io->seek(m_io->opaque, 0, SEEK_CUR) != m_io->pos;
    }
    // It tells its name with its answer, and never ends.
    bool IsRadio() const
    {
        uint8_t* texts = nullptr;
        av_opt_get(m_io.get(), "icy_metadata_headers", AV_OPT_SEARCH_CHILDREN, &texts);
        const std::unique_ptr<uint8_t, decltype(&av_free)> owner(texts, av_free);
        return texts && *texts;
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

private:
    struct Close
    {
        void operator()(AVIOContext* io) const { avio_close(io); }
    };
    std::mutex m_lock; // of the connection
    std::unique_ptr<AVIOContext, Close> m_io;
};

// The whole of a file that can't be had in pieces, or whose size the server doesn't tell: only its end does, and
// everybody who reads files asks for that first. The codec library takes a connection that breaks off for the end, so
// this is left to another one.
class FetchedFile : public ServerFile
{
public:
    explicit FetchedFile(const std::wstring& address) : ServerFile(address)
    {
        std::string path = std::filesystem::temp_directory_path() / "networkXXXXXX";
        m_file = mkostemp(path.data(), O_CLOEXEC);
        if (m_file < 0)
            AtlThrow(HRESULT_FROM_WIN32(ErrorFromErrno(errno)));
        unlink(path.c_str()); // it goes with the process, at the latest
    }
    ~FetchedFile() override { close(m_file); }

    HRESULT Read(ULONGLONG offset, void* buffer, ULONG size, ULONG* read) override
    {
        const ssize_t done = pread(m_file, buffer, size, static_cast<off_t>(std::min<ULONGLONG>(offset, INT64_MAX)));
        *read = static_cast<ULONG>(std::max<ssize_t>(done, 0));
        return done < 0 ? STG_E_READFAULT : S_OK;
    }

    static int64_t GetMostBytes() // 0: the folder can't be used
    {
        std::error_code error;
        const std::filesystem::path folder = std::filesystem::temp_directory_path(error);
        if (error || access(folder.c_str(), W_OK) != 0)
            return 0;
        return static_cast<int64_t>(std::min(std::filesystem::space(folder).available / 2, LargestFile));
    }
    HRESULT Fetch(bool mayNeverEnd)
    {
        const WorkInProgress work;
        if (work.IsTooLate())
            return E_ABORT;
        const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> request(curl_easy_init(), curl_easy_cleanup);
        if (!request)
            return E_OUTOFMEMORY;
        const auto set = [&](CURLoption option, auto value) { curl_easy_setopt(request.get(), option, value); };
        const long limit = static_cast<long>(AnswerLimit.count());
        set(CURLOPT_URL, GetRequestAddress(m_address).c_str());
        set(CURLOPT_USERAGENT, UserAgent);
        set(CURLOPT_PROTOCOLS_STR, Protocols);
        set(CURLOPT_REDIR_PROTOCOLS_STR, Protocols);
        set(CURLOPT_SSL_VERIFYPEER, ChecksCertificates);
        set(CURLOPT_SSL_VERIFYHOST, ChecksCertificates);
        // What the codec library does by itself.
        set(CURLOPT_HTTP_VERSION, CURL_HTTP_VERSION_1_1);
        set(CURLOPT_FOLLOWLOCATION, 1L);
        set(CURLOPT_COOKIEFILE, "");              // keeps them for this request
        set(CURLOPT_ACCEPT_ENCODING, "identity"); // what comes compressed nevertheless is unpacked
        set(CURLOPT_HTTPAUTH, CURLAUTH_BASIC | CURLAUTH_DIGEST);
        const char* const proxy = _wcsnicmp(m_address.c_str(), L"ftp", 3) ? getenv("http_proxy") : nullptr;
        set(CURLOPT_PROXY, proxy && std::string_view(proxy).starts_with("http://") ? proxy : "");
        set(CURLOPT_FAILONERROR, 1L);
        set(CURLOPT_NOSIGNAL, 1L);
        set(CURLOPT_CONNECTTIMEOUT, limit);
        set(CURLOPT_TIMEOUT, mayNeverEnd ? static_cast<long>(std::chrono::seconds(LongestFetch).count()) : 0);
        set(CURLOPT_LOW_SPEED_LIMIT, 1L);
        set(CURLOPT_LOW_SPEED_TIME, limit);
        set(CURLOPT_NOPROGRESS, 0L);
        set(
            CURLOPT_XFERINFOFUNCTION,
            +[](void*, curl_off_t, curl_off_t, curl_off_t, curl_off_t) -> int { return IsProcessEnding(); });
        set(CURLOPT_WRITEDATA, this);
        set(
            CURLOPT_WRITEFUNCTION, +[](const char* bytes, size_t, size_t size, void* file) {
                return static_cast<FetchedFile*>(file)->Add(bytes, size) ? size : 0;
            });
        char fault[CURL_ERROR_SIZE] = "";
        set(CURLOPT_ERRORBUFFER, fault);
        const CURLcode code = curl_easy_perform(request.get());
        // Many servers just close the connection, which TLS takes for a fault.
        const bool isJustClosed = std::strstr(fault, "GnuTLS recv error (-110)");
        if (code == CURLE_OK || (isJustClosed && m_size > 0 && EndsWithConnection(request.get())))
            return S_OK;
        const bool isDiskFull = code == CURLE_WRITE_ERROR && m_size < static_cast<int64_t>(LargestFile);
        return isDiskFull ? HRESULT_FROM_WIN32(ERROR_HANDLE_DISK_FULL) : STG_E_READFAULT;
    }

private:
    // Neither a length nor pieces tell where the file ends.
    static bool EndsWithConnection(CURL* request)
    {
        curl_header* pieces = nullptr;
        curl_off_t length = 0;
        curl_easy_getinfo(request, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &length);
        return length < 0 &&
               curl_easy_header(request, "Transfer-Encoding", 0, CURLH_HEADER, -1, &pieces) == CURLHE_MISSING;
    }
    bool Add(const char* bytes, size_t size)
    {
        for (size_t done = 0; done < size;)
        {
            const ssize_t count = m_size < m_mostBytes ? write(m_file, bytes + done, size - done) : -1;
            if (count < 0)
                return false;
            done += static_cast<size_t>(count);
            m_size += count;
        }
        return true;
    }

    int m_file = -1;
    const int64_t m_mostBytes = GetMostBytes();
};
} // namespace

bool IsNetworkAddress(const std::wstring& uri)
{
    return std::ranges::any_of(
        std::initializer_list<std::wstring_view>{L"http://", L"https://", L"ftp://"},
        [&](std::wstring_view scheme) { return _wcsnicmp(uri.c_str(), scheme.data(), scheme.size()) == 0; });
}

std::shared_ptr<NetworkSource> NetworkSource::Get(const std::wstring& address)
{
    static std::mutex lock;
    static std::map<std::wstring, std::weak_ptr<NetworkSource>> all;
    const std::lock_guard guard(lock);
    std::erase_if(all, [](const auto& entry) { return entry.second.expired(); });
    std::shared_ptr<NetworkSource> source = all[address].lock();
    if (!source)
        all[address] = source = std::make_shared<NetworkSource>(address);
    return source;
}

HRESULT NetworkSource::Open(IStream** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    return Guarded([&] {
        const std::lock_guard guard(m_lock);
        if (FAILED(m_fetchFailure))
            return m_fetchFailure;
        if (m_fetched)
            return CreateStorageStream(m_fetched, out);
        auto file = std::make_shared<NetworkFile>(m_address);
        const int64_t size = file->GetSize();
        const bool isRead = file->TakesRanges() || size > FetchedFile::GetMostBytes();
        if (size > 0 && isRead && !file->IsCompressed())
        {
            m_size = size;
            return CreateStorageStream(std::move(file), out);
        }
        if (size <= 0 && file->IsRadio())
            return E_NOTIMPL;
        if (m_size && size != m_size) // a page that tells of a trouble
            return STG_E_READFAULT;
        file.reset(); // some servers answer one after the other
        const auto fetched = std::make_shared<FetchedFile>(m_address);
        const HRESULT hr = fetched->Fetch(size <= 0);
        if (FAILED(hr))
            return m_size ? hr : m_fetchFailure = hr;
        m_fetched = fetched;
        return CreateStorageStream(m_fetched, out);
    });
}
} // namespace Services
