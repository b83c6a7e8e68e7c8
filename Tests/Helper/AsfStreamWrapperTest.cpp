/*
 * Builds small ASF files in memory and checks two things on them: the search for the first
 * packet's send time, and a wrapper stream that shows those four bytes as zero and leaves the
 * others alone. The search must put the stream back to its start, and the wrapper accepts it
 * nowhere else.
 */
#include "Helper/AsfStreamWrapper.h"
#include "Support/Com.h"

#include <functional>

namespace
{
constexpr GUID headerObject = "{75B22630-668E-11CF-A6D9-00AA0062CE6C}"_guid;
constexpr GUID dataObject = "{75B22636-668E-11CF-A6D9-00AA0062CE6C}"_guid;
constexpr GUID otherObject = "{33000890-E5B1-11CF-89F4-00A0C90349CB}"_guid;

struct Asf
{
    std::string bytes;
    Asf& Add(std::initializer_list<int> values)
    {
        for (const int value : values)
            bytes.push_back(static_cast<char>(value));
        return *this;
    }
    // Writes the 16 bytes of the id and the 8 of the size, then filler. The size is what the
    // object claims, counted with these 24 bytes; it may differ from what follows, which the
    // broken files below make use of.
    Asf& Object(const GUID& id, ULONGLONG size, size_t content)
    {
        bytes.append(reinterpret_cast<const char*>(&id), sizeof id);
        bytes.append(reinterpret_cast<const char*>(&size), sizeof size);
        bytes.append(content, 'x');
        return *this;
    }
    CComPtr<IStream> Stream() const
    {
        CComPtr<IStream> stream;
        EXPECT_EQ(CreateStreamOnHGlobal(nullptr, TRUE, &stream), S_OK);
        EXPECT_EQ(stream->Write(bytes.data(), static_cast<ULONG>(bytes.size()), nullptr), S_OK);
        // Writing has left the position at the end, where the code under test would find nothing.
        EXPECT_EQ(stream->Seek({0}, STREAM_SEEK_SET, nullptr), S_OK);
        return stream;
    }
};

// A first packet with error correction data (2 bytes), several payloads, a 2-byte padding length, then its send time.
Asf File(std::initializer_list<int> sendTime = {1, 2, 3, 0x84})
{
    return Asf()
        .Object(headerObject, 30, 6)
        .Object(otherObject, 24, 0)
        .Object(dataObject, 1000, 26)
        .Add({0x82, 0, 0, 0x11, 0x5D, 7, 7})
        .Add(sendTime)
        .Add({9, 9});
}
// The three objects before the packet take 24 + 6, 24 and 24 + 26 bytes; with seven bytes of the
// packet in front of it, the send time is at 111.
constexpr ULONGLONG sendTimeAt = 30 + 24 + 50 + 7;

ULONGLONG Position(IStream* stream)
{
    ULARGE_INTEGER position{};
    EXPECT_EQ(stream->Seek({0}, STREAM_SEEK_CUR, &position), S_OK);
    return position.QuadPart;
}
} // namespace

TEST(AsfStreamWrapper, FindsTheFirstSendTimeThatNeedsIt)
{
    // The sizes 0 and ~0 - 23 are there because a search that trusted them would stand still or
    // wrap from 24 to 0, and so go round for good. A data object of 49 bytes is one short of the
    // 50 that it has in the good file.
    const struct
    {
        Asf file;
        HRESULT result;
    } rows[] = {
        {File(), S_OK},
        {File({1, 2, 3, 4}), E_FAIL},
        {Asf().Add({1, 2, 3}), E_FAIL},
        {Asf().Object(dataObject, 100, 100), E_FAIL},
        {Asf().Object(headerObject, 24, 0), E_UNEXPECTED},
        {Asf().Object(headerObject, 24, 0).Object(otherObject, 0, 0), E_UNEXPECTED},
        {Asf().Object(headerObject, 24, 0).Object(otherObject, ~0ull - 23, 0), E_UNEXPECTED}, // back to the start
        {Asf().Object(headerObject, 24, 0).Object(dataObject, 49, 100), E_FAIL},
        {Asf().Object(headerObject, 24, 0).Object(dataObject, 100, 26).Add({0x11, 0, 1}), E_UNEXPECTED},
    };
    for (const auto& row : rows)
    {
        const auto stream = row.file.Stream();
        ULONGLONG offset = 0;
        EXPECT_EQ(CAsfStreamWrapper::FindFirstSendTime(stream, &offset), row.result) << "row " << &row - rows;
        // Holds for the failures too: the caller can go on using the stream whatever the result
        // was.
        EXPECT_EQ(Position(stream), 0u);
        if (row.result == S_OK)
        {
            EXPECT_EQ(offset, sendTimeAt);
        }
    }
}

TEST(AsfStreamWrapper, TheSendTimeReadsAsZero)
{
    const auto stream = File().Stream();
    CComPtr<IStream> wrapper, clone;
    ASSERT_EQ(CAsfStreamWrapper::Create(stream, &sendTimeAt, &wrapper), S_OK);
    std::string expected = File().bytes;
    expected.replace(sendTimeAt, 4, 4, '\0');

    // Filled with a character that differs from zero, so bytes the wrapper leaves untouched can't
    // pass for blanked ones.
    std::string whole(expected.size(), '?');
    EXPECT_EQ(wrapper->Read(whole.data(), static_cast<ULONG>(whole.size()), nullptr), S_OK);
    EXPECT_EQ(whole, expected);

    ASSERT_EQ(wrapper->Clone(&clone), S_OK);
    EXPECT_EQ(clone->Seek({0}, STREAM_SEEK_SET, nullptr), S_OK);
    std::string single;
    // Single bytes make four separate reads out of the send time, so blanking has to work for a
    // part of it as well. The limit on the size ends the loop even if the clone found no end.
    for (char c; single.size() < expected.size() && clone->Read(&c, 1, nullptr) == S_OK;)
        single.push_back(c);
    EXPECT_EQ(single, expected);

    EXPECT_EQ(CAsfStreamWrapper::Create(stream, &sendTimeAt, &wrapper), E_UNEXPECTED); // not at its start
}
