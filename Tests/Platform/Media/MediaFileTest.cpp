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
    unsigned stream = 0;
    MediaUnit unit;
    const auto readOn = [&] {
        HRESULT hr = S_OK;
        while (hr == S_OK)
            hr = file.Read(&stream, &unit);
        return hr;
    };
    file.Interrupt(true);
    EXPECT_EQ(readOn(), E_ABORT);
    file.Interrupt(false);
    ASSERT_EQ(file.Seek(100'000'000), S_OK);
    ASSERT_EQ(file.Read(&stream, &unit), S_OK);
    EXPECT_NEAR(static_cast<double>(unit.Start()), 100'000'000, 10'000'000);
    EXPECT_EQ(readOn(), S_FALSE); // the end, not the failure from before
}
} // namespace Media
