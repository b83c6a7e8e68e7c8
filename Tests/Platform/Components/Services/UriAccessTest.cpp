/*
 * Opens files, folders and HTTP addresses through the URI access factory and checks the streams,
 * metadata and directories that come out. Tests get an interface from Open, which gives null when
 * the factory refuses, and read short pieces with ReadAll. The HTTP tests talk to SimpleServer, a
 * thread of the same process on a loopback port; it counts its answers, so a test can tell whether
 * something was fetched again. Its answer is fixed or made from the request, with AnswerRange
 * playing a server that can begin anywhere. The server must live as long as its address is read,
 * for its destructor ends the thread.
 */
#include "Support/MediaGraph.h"
#include "Support/ProcessState.h"

#include <KavoServices.h>
#include <comutils.h>

#include <atomic>
#include <netinet/in.h>
#include <optional>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

namespace
{
// Asks the factory for the accessor and takes interface T out of the variant it returns. A refusal
// isn't a failure here, it gives null, so callers can expect either outcome. An object that lacks
// T does fail the test.
template <class T> CComPtr<T> Open(const std::wstring& uri, const wchar_t* accessor)
{
    CComPtr<IKMDSUriAccessFactory> factory;
    CComVariant object;
    CComPtr<T> out;
    EXPECT_EQ(factory.CoCreateInstance(CLSID_KMDSUriAccessFactory), S_OK);
    if (SUCCEEDED(factory->OpenUriAs(CComBSTR(uri), CComBSTR(accessor), &object)))
    {
        EXPECT_EQ(CComUtils::CopyVariantToComPointer(&object, &out), S_OK);
    }
    return out;
}

// Makes a single Read of at most 100 bytes from the current position, so a longer stream gives
// only its next 100. Any success code passes, as a short read may return S_FALSE.
std::string ReadAll(IStream* stream)
{
    char buffer[100];
    ULONG read = 0;
    EXPECT_GE(stream->Read(buffer, sizeof(buffer), &read), 0);
    return {buffer, read};
}

LONG GetLong(IKMCFPropertyHolder* holder, const wchar_t* name)
{
    // The call's result isn't checked; if value is left alone, the -1 matches none of the expected
    // numbers.
    LONG value = -1;
    CComQIPtr<IKMCFTypedContainer>(holder)->GetLong(CComBSTR(name), &value);
    return value;
}
std::wstring GetString(IKMCFPropertyHolder* holder, const wchar_t* name)
{
    CComBSTR value;
    CComQIPtr<IKMCFTypedContainer>(holder)->GetString(CComBSTR(name), &value);
    return value.Text();
}

TEST(UriAccess, WritesATargetThatDoesNotExistYetAndReadsIt)
{
    const MediaFolder folder;
    const std::wstring path = folder.WidePath("new file.txt");
    const auto target = Open<IKMDSCreateStream>(path, KMDS_ACCESSOR_CREATE_STREAM);
    ASSERT_TRUE(target);
    CComPtr<IStream> stream, other;
    // The target could be opened although the file doesn't exist, but reading from it must fail
    // until something is written.
    EXPECT_LT(target->CreateStream(&stream), 0);
    ASSERT_EQ(target->CreateStreamEx(StreamAccessModeWrite, 1, &stream), S_OK);
    EXPECT_EQ(stream->Write("long text", 9, nullptr), S_OK);
    ASSERT_EQ(target->CreateStreamEx(StreamAccessModeRead | StreamAccessModeWrite, 3, &stream), S_OK); // emptied
    // If the old content had stayed, these four bytes would leave "text text" to be read below.
    EXPECT_EQ(stream->Write("text", 4, nullptr), S_OK);

    // The same file by its address, where %20 must be turned back into the space.
    const auto source =
        Open<IKMDSCreateStream2>(L"file://" + folder.WidePath("new%20file.txt"), KMDS_ACCESSOR_CREATE_STREAM);
    ASSERT_TRUE(source);
    ASSERT_EQ(source->CreateStreamEx2(SC_UseDefault, &stream), S_OK);
    // Both streams are open at once, and each must read from the start with a position of its own.
    ASSERT_EQ(source->CreateStream(&other), S_OK);
    EXPECT_EQ(ReadAll(stream), "text");
    EXPECT_EQ(ReadAll(other), "text");
}

TEST(UriAccess, TellsWhatIsInAFile)
{
    const MediaFolder folder;
    // The maps put the sound first in the file, yet the video is expected as stream 0 below, with
    // 1 as its original number.
    folder.Make(
        "a.mp4",
        "-f lavfi -i sine=duration=2.2 -f lavfi -i testsrc=size=64x48:duration=2.2 -map 0 -map 1 -c:v libx264 -c:a aac "
        "-vf setsar=4/3 -metadata title=Film -metadata track=7 -metadata:s:a language=deu");
    const std::wstring path = folder.WidePath("a.mp4");
    const auto mediaType = Open<IKMDSGetObjectMediaType>(path, KMDS_ACCESSOR_GET_OBJECT_MEDIA_TYPE);
    const auto source = Open<IKMDSGetObjectMetaData>(path, KMDS_ACCESSOR_GET_OBJECT_META_DATA);
    ASSERT_TRUE(mediaType && source);
    CComBSTR text;
    EXPECT_EQ(mediaType->GetObjectMediaType(1, &text), S_OK);
    EXPECT_STREQ(text, L"CONTAINER.MPEG4{VIDEO.AVC,AUDIO.AAC}");

    // The extractor fills the same.
    CComPtr<IKMDSObjectMetaData> opened, extracted;
    CComPtr<IKMDSObjectMetaDataFactory> factory;
    CComPtr<IKMDSMetaDataExtractor> extractor;
    CComPtr<IStream> stream;
    ASSERT_EQ(source->GetObjectMetaData(0x10, nullptr, &opened), S_OK);
    ASSERT_EQ(factory.CoCreateInstance(CLSID_KMDSObjectMetaDataFactory), S_OK);
    ASSERT_EQ(factory->CreateObjectMetaData(&extracted), S_OK);
    ASSERT_EQ(extractor.CoCreateInstance(CLSID_KMDSMetaDataExtractor), S_OK);
    // The extractor gets a plain stream of the same file and no name, so it must recognise the
    // format from the content.
    ASSERT_EQ(CComQIPtr<IKMDSCreateStream>(source)->CreateStream(&stream), S_OK);
    ASSERT_EQ(extractor->Extract(nullptr, stream, extracted), S_OK);
    // Metadata from the file's address and from the extractor must pass the same checks.
    for (IKMDSObjectMetaData* const object : {opened.p, extracted.p})
    {
        CComPtr<IKMCFPropertyHolder> general, video, audio;
        LONG count = 0;
        EXPECT_EQ(object->GetStreamCount(&count), S_OK);
        ASSERT_EQ(count, 2);
        ASSERT_EQ(object->GetGeneralMetaData(&general), S_OK);
        ASSERT_EQ(object->GetStreamMetaData(0, &video), S_OK);
        ASSERT_EQ(object->GetStreamMetaData(1, &audio), S_OK);
        EXPECT_EQ(GetString(general, L"KMDS.MetaData.ContainerFormat"), L"MPEG4");
        EXPECT_EQ(GetString(general, L"KMDS.MetaData.Title"), L"Film");
        EXPECT_EQ(GetLong(general, L"KMDS.MetaData.TrackNumber"), 7);
        // The plain duration is in whole seconds, so 2.2 becomes 2; the precise one is checked
        // below.
        EXPECT_EQ(GetLong(general, L"KMDS.MetaData.Duration"), 2);
        EXPECT_EQ(GetString(video, L"KMDS.MetaData.StreamType"), L"VIDEO");
        EXPECT_EQ(GetLong(video, L"KMDS.MetaData.OriginalStreamNumber"), 1);
        double aspect = 0, duration = 0;
        CComQIPtr<IKMCFTypedContainer>(video)->GetDouble(CComBSTR(L"KMDS.MetaData.AspectRatio"), &aspect);
        CComQIPtr<IKMCFTypedContainer>(audio)->GetDouble(CComBSTR(L"KMDS.MetaData.DurationPrecise"), &duration);
        // The aspect is that of the shown picture, not of its pixels: 64/48 * 4/3 = 16/9.
        EXPECT_NEAR(aspect, 16.0 / 9, 1e-6);
        // AAC stores whole frames of 1024 samples, so the length can't be exactly 2.2.
        EXPECT_NEAR(duration, 2.2, 0.05);
        EXPECT_EQ(GetString(audio, L"KMDS.MetaData.StreamLanguage"), L"deu");
    }
}

TEST(UriAccess, OpensEntriesOfFoldersAndVirtualFolders)
{
    const MediaFolder folder;
    std::ofstream(folder.Path("a.txt")) << "a";
    std::ofstream(folder.Path("b.txt")) << "b";
    const auto info = Open<IKMDSGetParentInfoForUri>(folder.WidePath("a.txt"), KMDS_ACCESSOR_GET_PARENT_INFO);
    ASSERT_TRUE(info);
    CComPtr<IKMDSDirectory> directory;
    CComBSTR id;
    ASSERT_EQ(info->GetParentDirectory(&directory), S_OK);
    EXPECT_EQ(info->GetEntryId(&id), S_OK);
    EXPECT_STREQ(id, L"a.txt");

    // Each step needs the object from the one before, and || stops at the first failure. Any
    // failure gives "none", which no file here contains.
    const auto read = [](IKMDSDirectory* from, const wchar_t* entry) {
        CComVariant object;
        CComPtr<IKMDSCreateStream> source;
        CComPtr<IStream> stream;
        if (FAILED(from->OpenEntryAs(CComBSTR(entry), CComBSTR(KMDS_ACCESSOR_CREATE_STREAM), &object)) ||
            FAILED(CComUtils::CopyVariantToComPointer(&object, &source)) || FAILED(source->CreateStream(&stream)))
            return std::string("none");
        return ReadAll(stream);
    };
    EXPECT_EQ(read(directory, L"b.txt"), "b");
    EXPECT_EQ(read(directory, L"c.txt"), "none");

    CComPtr<IKMDSVirtualDirectoryFactory> factory;
    CComPtr<IKMDSVirtualDirectory> virtualDirectory;
    CComPtr<IKMDSVirtualDirectoryItem> item;
    ASSERT_EQ(factory.CoCreateInstance(CLSID_KMDSVirtualDirectoryFactory), S_OK);
    ASSERT_EQ(factory->CreateVirtualDirectory(&virtualDirectory), S_OK);
    ASSERT_EQ(factory->CreateVirtualDirectoryItemFromUri(CComBSTR(folder.WidePath("b.txt")), &item), S_OK);
    ASSERT_EQ(virtualDirectory->AppendChildWithId(item, CComBSTR(L"id"), CComBSTR(L"name")), S_OK);
    // Children of a virtual folder are found by their id; the name is only for show and must not
    // open anything.
    EXPECT_EQ(read(CComQIPtr<IKMDSDirectory>(virtualDirectory), L"id"), "b");
    EXPECT_EQ(read(CComQIPtr<IKMDSDirectory>(virtualDirectory), L"name"), "none");

    // Three refusals: a file is no directory, the accessor is unknown, and the address is empty.
    EXPECT_FALSE(Open<IUnknown>(folder.WidePath("a.txt"), KMDS_ACCESSOR_DIRECTORY));
    EXPECT_FALSE(Open<IUnknown>(folder.WidePath("a.txt"), L"KMDS.Accessor.Other"));
    EXPECT_FALSE(Open<IUnknown>(L"", KMDS_ACCESSOR_CREATE_STREAM));
}

// Sends an answer to whoever asks, always from its start.
class SimpleServer
{
public:
    // The lambda copies the answer, so the caller's string may be a temporary.
    explicit SimpleServer(const std::string& answer) : SimpleServer([=](const std::string&) { return answer; }) {}
    explicit SimpleServer(std::function<std::string(const std::string& request)> makeAnswer)
        : m_makeAnswer(std::move(makeAnswer))
    {
        unsetenv("http_proxy"); // which doesn't reach this machine
        sockaddr_in address{};
        address.sin_family = AF_INET;
        // The port stays 0, so the system picks a free one and getsockname reads it back. Tests
        // therefore can't collide over a fixed port.
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof(address);
        EXPECT_EQ(bind(m_socket, reinterpret_cast<sockaddr*>(&address), size), 0);
        EXPECT_EQ(getsockname(m_socket, reinterpret_cast<sockaddr*>(&address), &size), 0);
        EXPECT_EQ(listen(m_socket, 5), 0);
        port = ntohs(address.sin_port);
        // Started last, when the socket already listens and port is set. Clients can connect as
        // soon as the constructor returns, for the system queues them until accept.
        m_thread = std::thread([this] {
            // Clients are served one after another, with one request for each connection. The
            // close stands in the loop's step so that continue also reaches it. A failing accept
            // ends the thread.
            for (int client; (client = accept(m_socket, nullptr, nullptr)) >= 0; close(client))
            {
                char request[4096];
                const ssize_t size = recv(client, request, sizeof(request), 0);
                if (size <= 0)
                    continue;
                // Counted before the answer is sent, so whoever has received an answer also finds
                // it in the count. Connections that close without a request don't count.
                ++answers;
                const std::string answer = m_makeAnswer({request, static_cast<size_t>(size)});
                for (size_t sent = 0; sent < answer.size();)
                {
                    // A client may leave in the middle of a long answer; without MSG_NOSIGNAL that
                    // could end the whole test process with SIGPIPE. Send may also take only a
                    // part, hence the loop.
                    const ssize_t part = send(client, &answer[sent], answer.size() - sent, MSG_NOSIGNAL);
                    if (part <= 0)
                        break;
                    sent += static_cast<size_t>(part);
                }
            }
        });
    }
    ~SimpleServer()
    {
        // The order matters: shutdown wakes the thread out of accept, join waits for it, and only
        // then is the socket closed, so the thread never uses a closed descriptor.
        shutdown(m_socket, SHUT_RDWR);
        m_thread.join();
        close(m_socket);
    }

    int port = 0;
    // Atomic because the server's thread writes it while the test reads it.
    std::atomic<int> answers = 0;

private:
    const std::function<std::string(const std::string&)> m_makeAnswer;
    const int m_socket = socket(AF_INET, SOCK_STREAM, 0);
    std::thread m_thread;
};

// What a server sends that can begin anywhere. size: as it tells it.
std::string AnswerRange(const std::string& request, const std::string& file, size_t size)
{
    // The request must have a range; 6 is the length of "bytes=", and stoull stops at the dash. If
    // size is larger than the file, the headers promise more than is sent. The min below then
    // keeps substr from throwing when from lies past the real end, and the body is empty.
    const size_t from = std::stoull(request.substr(request.find("bytes=") + 6));
    return "HTTP/1.1 206 Partial Content\r\nContent-Range: bytes " + std::to_string(from) + "-" +
           std::to_string(size - 1) + "/" + std::to_string(size) +
           "\r\nContent-Length: " + std::to_string(size - from) + "\r\n\r\n" + file.substr(std::min(from, file.size()));
}

TEST(UriAccess, ReadsFilesOfServersAnywhere)
{
    // The dots, 300,000 of them, keep the start and the end far apart, so one small read can't
    // fetch both.
    const std::string file = "start" + std::string(300000, '.') + "end";
    const std::string whole = "HTTP/1.0 200 OK\r\nContent-Length: " + std::to_string(file.size()) + "\r\n\r\n" + file;
    // First a server that takes ranges, then one that sends the whole file whatever is asked.
    for (const bool takesRanges : {true, false})
    {
        const SimpleServer server(
            [&](const std::string& request) { return takesRanges ? AnswerRange(request, file, file.size()) : whole; });
        const std::wstring address = L"http://127.0.0.1:" + std::to_wstring(server.port) + L"/a.bin";
        const auto source = Open<IKMDSCreateStream>(address, KMDS_ACCESSOR_CREATE_STREAM);
        ASSERT_TRUE(source);
        CComPtr<IStream> stream, target;
        ASSERT_EQ(source->CreateStream(&stream), S_OK);
        STATSTG stat{};
        EXPECT_EQ(stream->Stat(&stat, STATFLAG_NONAME), S_OK);
        EXPECT_EQ(stat.cbSize.QuadPart, file.size());
        for (int i = 0; i < 3; ++i)
        {
            // Jumping between both ends three times makes a server without ranges costly unless
            // the file is kept after it came once.
            EXPECT_EQ(stream->Seek({-3}, STREAM_SEEK_END, nullptr), S_OK);
            EXPECT_EQ(ReadAll(stream), "end");
            EXPECT_EQ(stream->Seek({0}, STREAM_SEEK_SET, nullptr), S_OK);
            EXPECT_EQ(ReadAll(stream), file.substr(0, 100));
        }
        EXPECT_TRUE(takesRanges || server.answers <= 2) << "the file is sent again and again";

        // An address on a server can be neither written nor asked for its parent folder.
        EXPECT_LT(source->CreateStreamEx(StreamAccessModeWrite, 1, &target), 0);
        EXPECT_FALSE(Open<IUnknown>(address, KMDS_ACCESSOR_GET_PARENT_INFO));
    }
}

TEST(UriAccess, AConnectionThatBreaksOffIsNoEnd)
{
    const std::string half(300000, '.');
    // Promises 600,000 bytes but has only 300,000. Asking again from the break brings an empty
    // body, so the missing half never comes.
    const SimpleServer server([&](const std::string& request) { return AnswerRange(request, half, 2 * half.size()); });
    const auto source = Open<IKMDSCreateStream>(L"http://127.0.0.1:" + std::to_wstring(server.port) + L"/a.bin",
                                                KMDS_ACCESSOR_CREATE_STREAM);
    CComPtr<IStream> stream;
    ASSERT_EQ(source->CreateStream(&stream), S_OK);
    std::string bytes(2 * half.size(), ' ');
    ULONG read = 0;
    // The read must report an error. A short read with success would look like the end of the
    // file.
    EXPECT_TRUE(FAILED(stream->Read(bytes.data(), static_cast<ULONG>(bytes.size()), &read)));
}

TEST(UriAccess, ReadsFilesThatComeOnlyWholeWithoutAFolderForThem)
{
    const OwnTemporaryFiles folder;
    // No temporary file can be made in a folder that doesn't exist, yet seeking back must work
    // although this server never sends a part.
    setenv("TMPDIR", "/nonexistent", 1);
    const SimpleServer server("HTTP/1.0 200 OK\r\nContent-Length: 5\r\n\r\nstart");
    const auto source = Open<IKMDSCreateStream>(L"http://127.0.0.1:" + std::to_wstring(server.port) + L"/a.bin",
                                                KMDS_ACCESSOR_CREATE_STREAM);
    CComPtr<IStream> stream;
    ASSERT_EQ(source->CreateStream(&stream), S_OK);
    EXPECT_EQ(stream->Seek({-3}, STREAM_SEEK_END, nullptr), S_OK);
    EXPECT_EQ(ReadAll(stream), "art");
    EXPECT_EQ(stream->Seek({0}, STREAM_SEEK_SET, nullptr), S_OK);
    EXPECT_EQ(ReadAll(stream), "start");
}

TEST(UriAccess, FetchesFilesThatComeOnlyWholeOrWhoseSizeNobodyTells)
{
    // Unfinished on purpose: the headers and a first piece of four bytes. The cases below complete
    // it, break it inside the second piece or leave it as it is.
    const std::string chunked = "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n4\r\nstar\r\n";
    // The length is given because the bytes contain zeros, at the first of which the string would
    // otherwise end.
    const std::string packed(
        "\x1f\x8b\x08\x00\x00\x00\x00\x00\x02\x03\x2b\x2e\x49\x2c\x2a\x01\x00\x8f\x55\x79\x9f\x05\x00\x00\x00", 25);
    // The length told is that of the packed bytes, 25, while the file unpacks to the 5 bytes of
    // "start".
    const std::string unasked = "Content-Encoding: gzip\r\nContent-Length: " + std::to_string(packed.size()) + "\r\n";
    const struct
    {
        std::string answer;
        std::optional<std::string> file; // nothing: it can't be had
    } cases[] = {
        {"HTTP/1.0 200 OK\r\n\r\nstart", "start"},
        {"HTTP/1.1 200 OK\r\nConnection: close\r\n\r\nstart", "start"},
        {"HTTP/1.1 206 Partial Content\r\nContent-Range: bytes 0-4/*\r\n\r\nstart", "start"},
        {chunked + "1\r\nt\r\n0\r\n\r\n", "start"},
        {"HTTP/1.1 200 OK\r\n" + unasked + "\r\n" + packed, "start"},
        {"HTTP/1.1 200 OK\r\nAccept-Ranges: bytes\r\n" + unasked + "\r\n" + packed, "start"},
        {"HTTP/1.0 200 OK\r\nContent-Length: 9\r\n\r\nstart", {}},
        {chunked + "9\r\nt", {}},
        {chunked, {}},                                               // breaks off between two pieces
        {"HTTP/1.0 200 OK\r\nicy-name: a station\r\n\r\nstart", {}}, // whose programme never ends
        {"HTTP/1.0 200 OK\r\nicy-name: a podcast\r\nContent-Length: 5\r\n\r\nstart", "start"},
    };
    for (const auto& [answer, file] : cases)
    {
        SCOPED_TRACE(answer);
        const SimpleServer server(answer);
        const std::wstring address = L"http://127.0.0.1:" + std::to_wstring(server.port) + L"/a.bin";
        const auto source = Open<IKMDSCreateStream>(address, KMDS_ACCESSOR_CREATE_STREAM);
        CComPtr<IStream> stream;
        // Data that breaks off must be noticed when the stream is created, not only while it is
        // read.
        EXPECT_EQ(SUCCEEDED(source->CreateStream(&stream)), file.has_value());
        const int answers = server.answers;
        if (!stream)
        {
            EXPECT_TRUE(FAILED(source->CreateStream(&stream)));
            // One more request is allowed for the second attempt, but not a series of them.
            EXPECT_LE(server.answers, answers + 1) << "it is fetched again";
            continue;
        }
        EXPECT_EQ(ReadAll(stream), file);
        // Whoever else opens it while it is in use has the same.
        EXPECT_EQ(Open<IKMDSCreateStream>(address, KMDS_ACCESSOR_CREATE_STREAM)->CreateStream(&stream), S_OK);
        EXPECT_EQ(stream->Seek({-3}, STREAM_SEEK_END, nullptr), S_OK);
        EXPECT_EQ(ReadAll(stream), "art");
        // Neither the second opening nor the seek back may have asked the server again.
        EXPECT_EQ(server.answers, answers);
    }
}

// Another library reads those without a size.
TEST(UriAccess, OpensTheSameAddressesWithAndWithoutASize)
{
    // The server sends the file only if wanted occurs in the request, and refusal otherwise. So
    // the space must arrive as %20, the cookie must come back after the redirect, and the name
    // must be sent after the 401.
    const struct
    {
        std::wstring user, name;
        std::string wanted; // in the request
        std::string refusal;
    } cases[] = {
        {L"", L"a film.bin", "/a%20film.bin", "400 Bad Request\r\n"},
        {L"", L"a.bin", "Cookie: visit=1", "302 Found\r\nSet-Cookie: visit=1; path=/\r\nLocation: /b.bin\r\n"},
        {L"me:pass%20word@", L"a.bin", "Authorization: Digest username=\"me\"",
         "401 Unauthorized\r\nWWW-Authenticate: Digest realm=\"x\", nonce=\"y\", qop=\"auth\"\r\n"},
    };
    setenv("all_proxy", "http://127.0.0.1:1", 1); // only that one would go there
    for (const auto& [user, name, wanted, refusal] : cases)
        for (const char* const size : {"Content-Length: 5\r\n", ""})
        {
            SCOPED_TRACE(wanted + size);
            const SimpleServer server([&](const std::string& request) {
                return request.find(wanted) == std::string::npos
                           ? "HTTP/1.1 " + refusal + "Content-Length: 0\r\nConnection: close\r\n\r\n"
                           : std::string("HTTP/1.1 200 OK\r\nConnection: close\r\n") + size + "\r\nstart";
            });
            const auto source =
                Open<IKMDSCreateStream>(L"http://" + user + L"127.0.0.1:" + std::to_wstring(server.port) + L"/" + name,
                                        KMDS_ACCESSOR_CREATE_STREAM);
            CComPtr<IStream> stream;
            EXPECT_EQ(source->CreateStream(&stream), S_OK);
            // If the stream couldn't be created, the comparison with "" fails the test instead of
            // reading through null.
            EXPECT_EQ(stream ? ReadAll(stream) : "", "start");
        }
    // The environment belongs to the whole process, so later tests would still see the proxy.
    unsetenv("all_proxy");
}

TEST(UriAccess, TellsWhatAServerAnswers)
{
    // The results are 0x80190000 plus the HTTP status: 404 is 0x194 and 403 is 0x193. The literals
    // are unsigned, hence the cast to the signed HRESULT below.
    for (const auto& [status, result] : {std::pair{"404 Not Found", 0x80190194}, {"403 Forbidden", 0x80190193}})
    {
        const SimpleServer server(std::string("HTTP/1.0 ") + status + "\r\nContent-Length: 0\r\n\r\n");
        const auto source = Open<IKMDSCreateStream>(L"http://127.0.0.1:" + std::to_wstring(server.port) + L"/a.bin",
                                                    KMDS_ACCESSOR_CREATE_STREAM);
        // Opening the address succeeds even here; the server's refusal shows only when the stream
        // is created.
        ASSERT_TRUE(source);
        CComPtr<IStream> stream;
        EXPECT_EQ(source->CreateStream(&stream), static_cast<HRESULT>(result)) << status;
    }
}
} // namespace
