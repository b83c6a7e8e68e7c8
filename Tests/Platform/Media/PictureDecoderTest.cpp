#include "Media/MediaFile.h"
#include "Media/StreamDecoders.h"
#include "Support/ProcessState.h"
#include "Support/Tools.h"

#include <optional>

namespace Media
{
// The codec library leaves such pictures out, and says nothing. Here those of another size need new memory.
TEST(PictureDecoder, FailsWithoutMemoryForAPicture)
{
    const MediaFolder folder;
    for (const char* const name : {"small.h264", "large.h264"})
        folder.Make(name, std::string("-f lavfi -i testsrc=d=2:s=") + (*name == 's' ? "64x48" : "96x64"));
    const std::string path =
        folder.Write("film.h264", ReadBytes(folder.Path("small.h264")) + ReadBytes(folder.Path("large.h264")));
    CComPtr<IStream> stream;
    CComPtr<IByteReader> reader;
    ASSERT_EQ(OpenFileStream(WideFromUtf8(path), &stream), S_OK);
    ASSERT_EQ(CreateStreamReader(stream, &reader), S_OK);
    MediaFile film([](unsigned) { return true; });
    ASSERT_EQ(film.Open(reader), S_OK);

    std::optional<MemoryLimit> limit;
    PictureDecoder decoder(film.Describe(film.GetFacts().streams[0]), [&](FramePtr, AVRational) {
        if (!limit)
            limit.emplace(1 << 20); // less than new pictures take
        return S_OK;
    });
    HRESULT hr = S_OK;
    MediaUnit unit;
    for (unsigned index = 0; hr == S_OK && film.Read(&index, &unit) == S_OK;)
        hr = unit ? decoder.Put(std::move(unit)) : S_OK;
    if (hr == S_OK)
        hr = decoder.End();
    limit.reset();
    EXPECT_EQ(hr, E_OUTOFMEMORY);
}
} // namespace Media
