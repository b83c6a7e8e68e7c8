// Media files whose reader was interrupted.
#include "Media/Library.h"
#include "Media/MediaFile.h"
#include "Support/Tools.h"

namespace Media
{
namespace
{
struct MediaFiles : testing::Test
{
    CComPtr<IByteReader> Read(const std::string& path)
    {
        CComPtr<IStream> stream;
        CComPtr<IByteReader> reader;
        EXPECT_EQ(OpenFileStream(WideFromUtf8(path), &stream), S_OK);
        EXPECT_EQ(CreateStreamReader(stream, &reader), S_OK);
        return reader;
    }
    MediaFolder folder;
};
} // namespace

TEST_F(MediaFiles, AnInterruptedOneReadsOnAfterASeek)
{
    const std::string path = folder.Make("song.wav", "-f lavfi -i sine=d=20");
    MediaFile file([](unsigned) { return true; });
    ASSERT_EQ(file.Open(Read(path)), S_OK);
    for (const REFERENCE_TIME position : {0, 100'000'000})
    {
        unsigned stream = 0;
        MediaUnit unit;
        HRESULT hr = S_OK;
        file.Interrupt(true);
        while (hr == S_OK)
            hr = file.Read(&stream, &unit);
        EXPECT_EQ(hr, E_ABORT);
        file.Interrupt(false);
        ASSERT_EQ(file.Seek(position), S_OK);
        ASSERT_EQ(file.Read(&stream, &unit), S_OK);
        EXPECT_LE(unit.Start(), position);
        EXPECT_GE(unit.Start(), position - 10'000'000);
    }
}
} // namespace Media
