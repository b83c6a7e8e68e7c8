#include "Runtime/Streams.h"
#include "Runtime/TargetStream.h"
#include "Support/Com.h"
#include "Support/TempFolder.h"

#include <ClassTable.h>
#include <KavoServices.h>

namespace
{
LARGE_INTEGER Large(LONGLONG value)
{
    return {value};
}

CComPtr<IStream> Open(const std::wstring& path, DWORD mode)
{
    CComPtr<IStream> stream;
    EXPECT_EQ(CLocalFileSystemStream::Create(path.c_str(), mode, &stream), S_OK);
    return stream;
}

// Bytes that tell their offset.
std::string Pattern(size_t size)
{
    std::string bytes(size, '\0');
    for (size_t i = 0; i < size; ++i)
        bytes[i] = static_cast<char>((i * 2654435761u) >> 13);
    return bytes;
}
} // namespace

TEST(LocalStream, ReadsWritesAndSeeks)
{
    const TempFolder folder;
    const std::wstring path = folder / L"ä file";
    const auto stream = Open(path, KMStreamRead | KMStreamWrite | KMStreamCreate);
    ULONG count = 0;
    EXPECT_EQ(stream->Write("0123456789", 10, &count), S_OK);
    EXPECT_EQ(count, 10u);

    ULARGE_INTEGER position{};
    EXPECT_EQ(stream->Seek(Large(-4), STREAM_SEEK_END, &position), S_OK);
    EXPECT_EQ(position.QuadPart, 6u);
    EXPECT_EQ(stream->Seek(Large(0), 3, nullptr), STG_E_INVALIDFUNCTION);
    EXPECT_EQ(stream->Seek(Large(-7), STREAM_SEEK_CUR, nullptr), STG_E_INVALIDFUNCTION);

    CComPtr<IStream> clone; // with a position of its own
    ASSERT_EQ(stream->Clone(&clone), S_OK);
    char buffer[8];
    EXPECT_EQ(clone->Read(buffer, 8, &count), S_FALSE);
    EXPECT_EQ(std::string(buffer, count), "6789");
    EXPECT_EQ(clone->Read(buffer, 8, &count), S_FALSE);
    EXPECT_EQ(count, 0u);
    EXPECT_EQ(clone->Read(nullptr, 8, &count), STG_E_INVALIDPOINTER);

    EXPECT_EQ(stream->SetSize({100}), S_OK);
    EXPECT_EQ(stream->Seek(Large(0), STREAM_SEEK_CUR, &position), S_OK);
    EXPECT_EQ(position.QuadPart, 6u);

    STATSTG stat{};
    ASSERT_EQ(clone->Stat(&stat, STATFLAG_DEFAULT), S_OK);
    EXPECT_EQ(stat.pwcsName, path);
    EXPECT_EQ(stat.cbSize.QuadPart, 100u);
    CoTaskMemFree(stat.pwcsName);

    CComPtr<IMarshal> marshal;
    EXPECT_EQ(stream.QueryInterface(&marshal), S_OK);
}

TEST(LocalStream, SaysWhatFailed)
{
    const TempFolder folder;
    const std::wstring path = folder.Write(L"a", "text");
    CComPtr<IStream> stream;
    EXPECT_EQ(CLocalFileSystemStream::Create(L"", KMStreamRead, &stream), E_INVALIDARG);
    EXPECT_EQ(CLocalFileSystemStream::Create(path.c_str(), KMStreamShareRead, &stream), E_INVALIDARG);
    EXPECT_EQ(CLocalFileSystemStream::Create((folder / L"none").c_str(), KMStreamRead, &stream), E_FAIL);
    EXPECT_EQ(CLocalFileSystemStream::Create((folder / L"").c_str(), KMStreamWrite, &stream), STG_E_ACCESSDENIED);

    stream = Open(path, KMStreamOpenSource);
    EXPECT_EQ(stream->Write("x", 1, nullptr), STG_E_ACCESSDENIED);
    EXPECT_TRUE(FAILED(stream->SetSize({1})));
    EXPECT_EQ(ReadBytes(path), "text");
    STATSTG stat{};
    ASSERT_EQ(stream->Stat(&stat, STATFLAG_NONAME), S_OK);
    EXPECT_EQ(stat.grfMode, STGM_READ | STGM_SHARE_DENY_WRITE);
    EXPECT_EQ(stat.pwcsName, nullptr);

    const auto full = Open(L"/dev/full", KMStreamWrite);
    EXPECT_EQ(full->Write("x", 1, nullptr), STG_E_MEDIUMFULL);
}

TEST(LocalStream, CopiesUntilTheTargetIsFull)
{
    const TempFolder folder;
    const std::string bytes = Pattern(40000);
    const auto source = Open(folder.Write(L"a", bytes), KMStreamRead);
    const std::wstring path = folder / L"b";
    ULARGE_INTEGER read{}, written{};
    EXPECT_EQ(source->CopyTo(Open(path, KMStreamWrite | KMStreamCreate), {1u << 30}, &read, &written), S_OK);
    EXPECT_EQ(read.QuadPart, 40000u);
    EXPECT_EQ(written.QuadPart, 40000u);
    EXPECT_EQ(ReadBytes(path), bytes);

    source->Seek(Large(0), STREAM_SEEK_SET, nullptr);
    EXPECT_EQ(source->CopyTo(Open(L"/dev/full", KMStreamWrite), {20000}, &read, &written), STG_E_MEDIUMFULL);
    EXPECT_EQ(written.QuadPart, 0u);
}

TEST(TargetStream, CopiesAndClonesTheFileAlone)
{
    const TempFolder folder;
    const auto client = Open(folder / L"client", KMStreamRead | KMStreamWrite | KMStreamCreate);
    const auto copy = Open(folder / L"copy", KMStreamRead | KMStreamWrite | KMStreamCreate);
    CComPtr<CTargetStream> target;
    CComPtr<IStream> clone;
    ASSERT_EQ(client->Write("front", 5, nullptr), S_OK);
    ASSERT_EQ(CTargetStream::Create(client, &target), S_OK);
    ASSERT_EQ(target->BeginFile(), S_OK);
    ASSERT_EQ(target->Write("abc", 3, nullptr), S_OK);
    ASSERT_EQ(target->Clone(&clone), S_OK);
    EXPECT_EQ(clone->Write("def", 3, nullptr), S_OK);

    ULARGE_INTEGER read{}, written{};
    EXPECT_EQ(clone->Seek({0}, STREAM_SEEK_SET, nullptr), S_OK);
    EXPECT_EQ(clone->CopyTo(copy, {2}, &read, &written), S_OK);
    EXPECT_EQ(target->CopyTo(copy, {100}, &read, &written), S_OK); // from its own position
    EXPECT_EQ(written.QuadPart, 3u);
    char text[16] = {};
    copy->Seek({0}, STREAM_SEEK_SET, nullptr);
    copy->Read(text, sizeof text - 1, nullptr);
    EXPECT_STREQ(text, "abdef");
    EXPECT_EQ(target->EndFile(), S_OK);
}

TEST(StreamWrapper, MovesData)
{
    const TempFolder folder;
    const std::string bytes = Pattern(600000); // more than one piece
    for (const auto& [from, to] : std::vector<std::pair<size_t, size_t>>{
             {100, 50}, {50, 100}, {0, 0}, {0, 300000}, {300000, 0}, {600000, 10}, {600000, 700000}, {599999, 0}})
    {
        const std::wstring path = folder.Write(L"a", bytes);
        CStream stream(Open(path, KMStreamRead | KMStreamWrite));
        EXPECT_TRUE(stream.MoveData(static_cast<LONGLONG>(from), static_cast<LONGLONG>(to)));
        std::string expected = bytes.substr(0, std::min(from, to));
        if (to > from) // the gap keeps what was there
            expected = bytes.substr(0, to), expected.resize(to);
        expected += bytes.substr(from);
        EXPECT_TRUE(ReadBytes(path) == expected) << from << " to " << to;
    }
    CStream stream(Open(folder / L"a", KMStreamRead | KMStreamWrite));
    for (const auto& [from, to] : std::vector<std::pair<LONGLONG, LONGLONG>>{{-1, 0}, {0, -1}, {1 << 30, 0}})
    {
        EXPECT_FALSE(stream.MoveData(from, to));
        EXPECT_EQ(stream.GetLastResult(), E_INVALIDARG);
    }
    EXPECT_FALSE(CStream(nullptr).MoveData(0, 1));
}

TEST(StreamWrapper, MovesMoreThanFourGigabytes)
{
    const TempFolder folder;
    const std::wstring path = folder / L"sparse";
    constexpr LONGLONG size = 5ll << 30;
    const std::string mark = Pattern(1000);
    const auto file = Open(path, KMStreamRead | KMStreamWrite | KMStreamCreate);
    CStream stream(file);
    ASSERT_TRUE(stream.SetSize(size) && stream.Seek(size - 1000));
    ASSERT_EQ(stream.Write(mark.data(), 1000), 1000);

    // Only what lies behind 4 GB moves, both ways.
    constexpr LONGLONG from = size - 50'000'000;
    const auto marked = [&](LONGLONG at) {
        std::string read(1000, '\0');
        return stream.Seek(at) && file->Read(read.data(), 1000, nullptr) == S_OK && read == mark;
    };
    EXPECT_TRUE(stream.MoveData(from, from + 12345));
    EXPECT_TRUE(marked(size - 1000 + 12345));
    EXPECT_TRUE(stream.MoveData(from + 12345, from));
    EXPECT_TRUE(marked(size - 1000));
    STATSTG stat{};
    file->Stat(&stat, STATFLAG_NONAME);
    EXPECT_EQ(stat.cbSize.QuadPart, static_cast<ULONGLONG>(size));
}

namespace
{
// URI access that only remembers what it was asked.
class FakeUriAccess : public FakeObject<IKMDSUriAccessFactory, IKMDSCreateStream2>
{
public:
    HRESULT _InternalQueryInterface(REFIID id, void** out)
    {
        return FakeObject::_InternalQueryInterface(id == IKMDSCreateStream::iid ? IKMDSCreateStream2::iid : id, out);
    }
    HRESULT OpenUriAs(BSTR uri, BSTR accessor, VARIANT* out) override
    {
        asked = std::wstring(accessor) + L" " + uri;
        if (answers)
            CComVariant(GetUnknown()).Detach(out);
        return S_OK;
    }
    HRESULT CreateStream(IStream**) override { return E_NOTIMPL; }
    HRESULT CreateStreamEx(LONG access, LONG share, IStream** out) override
    {
        asked += FormatText(L" %d %d", access, share);
        return CreateStreamOnHGlobal(nullptr, TRUE, out);
    }
    HRESULT CreateStreamEx2(LONG, IStream**) override { return E_NOTIMPL; }

    std::wstring asked;
    bool answers = true;
};
} // namespace

TEST(StreamForUri, LocalFilesDirectlyOthersThroughUriAccess)
{
    const TempFolder folder;
    const std::wstring path = folder.Write(L"a #1.txt", "text");
    const auto access = Make<FakeUriAccess>();
    CComPtr<IStream> stream;
    EXPECT_EQ(CreateStreamForUri(path.c_str(), KMStreamOpenSource, &stream, access->GetUnknown()), S_OK);
    EXPECT_EQ(access->asked, L"");

    CComPtr<IUnknown> used;
    EXPECT_EQ(CreateStreamForUri(L"http://host/x", KMStreamOpenSource, &stream, access->GetUnknown(), &used), S_OK);
    EXPECT_TRUE(stream);
    EXPECT_TRUE(used.IsEqualObject(access->GetUnknown()));
    EXPECT_EQ(access->asked, L"KMDS.Accessor.CreateStream http://host/x 1 1");
    // A text that isn't understood is URI access's business too.
    EXPECT_EQ(CreateStreamForUri(L"http://my_host/", KMStreamRead | KMStreamWrite, &stream, access->GetUnknown()),
              S_OK);
    EXPECT_EQ(access->asked, L"KMDS.Accessor.CreateStream http://my_host/ 3 0");

    access->answers = false;
    EXPECT_EQ(CreateStreamForUri(L"http://host/x", KMStreamRead, &stream, access->GetUnknown()), E_FAIL);
    access->asked.clear();
    EXPECT_EQ(CreateStreamForUri(L"http://host/x", 0, &stream, access->GetUnknown()), E_INVALIDARG);
    EXPECT_EQ(CreateStreamForUri(L"", KMStreamRead, &stream, access->GetUnknown()), E_INVALIDARG);
    EXPECT_EQ(CreateStreamForUri(L"http://host/x", KMStreamRead, nullptr, access->GetUnknown()), E_POINTER);
    EXPECT_EQ(access->asked, L"");
}
