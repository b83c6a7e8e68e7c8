/*
 * Finds the orientation entry in the Exif data of a JPEG or PNG file. It walks the segments or
 * chunks up to the Exif one, then searches the first directory of the TIFF structure in there. All
 * bytes come through ReadNumber, whose 0 for unreadable ones also ends the walks. The result is
 * empty where there is no entry; otherwise it holds the entry's type and value as the file has
 * them, unchecked.
 */
#include "ExifOrientation.h"

namespace Media
{
namespace
{
// 0 where the file has no such bytes.
uint32_t ReadNumber(IByteReader* file, LONGLONG position, ULONG size, bool isBigEndian = true)
{
    // size must not be more than 4. With the low byte first, 12 01 is read from its end and gives
    // 0x0112.
    BYTE bytes[4];
    ULONG read = 0;
    if (FAILED(file->ReadAt(position, bytes, size, &read)) || read != size)
        return 0;
    uint32_t number = 0;
    for (ULONG i = 0; i < size; ++i)
        number = number << 8 | bytes[isBigEndian ? i : size - 1 - i];
    return number;
}

// Looks through the first directory of the TIFF structure between two positions.
std::optional<ExifOrientation> ReadFromTiff(IByteReader* file, LONGLONG start, LONGLONG end)
{
    constexpr uint32_t BigEndian = 0x4D4D002A, LittleEndian = 0x49492A00, OrientationTag = 0x0112, EntrySize = 12;
    const uint32_t order = ReadNumber(file, start, 4);
    if (order != BigEndian && order != LittleEndian)
        return {};
    const auto number = [&](LONGLONG at, ULONG size) { return ReadNumber(file, at, size, order == BigEndian); };
    // Offsets count from the start of the TIFF structure, not of the file. With start 100 and
    // offset 8 the directory is at 108, its first entry behind the two-byte count at 110, the next
    // at 122.
    const LONGLONG directory = start + number(start + 4, 4);
    LONGLONG entry = directory + 2;
    // The count may be wrong, so an entry must also fit in before the end.
    for (uint32_t left = number(directory, 2); left > 0 && entry + EntrySize <= end; --left, entry += EntrySize)
    {
        if (number(entry, 2) == OrientationTag)
            return ExifOrientation{static_cast<WORD>(number(entry + 2, 2)), static_cast<WORD>(number(entry + 8, 2))};
    }
    return {};
}

std::optional<ExifOrientation> ReadFromPng(IByteReader* file)
{
    constexpr uint32_t Exif = 0x65584966, End = 0x49454E44;
    constexpr int MostChunks = 100'000; // the pixels come in parts of some KB, and the tag may stand behind them
    LONGLONG position = 8;
    for (int i = 0; i < MostChunks; ++i)
    {
        // The length covers the data alone, not name or checksum. A chunk at 8 with length 13 has
        // its data from 16 to 29, and the next one begins at 33.
        const LONGLONG data = position + 8, end = data + ReadNumber(file, position, 4);
        const uint32_t name = ReadNumber(file, position + 4, 4);
        if (name == Exif)
            return ReadFromTiff(file, data, end);
        if (name == End || name == 0)
            break;
        position = end + 4; // behind the checksum
    }
    return {};
}
} // namespace

std::optional<ExifOrientation> ReadExifOrientation(IByteReader* file)
{
    constexpr uint32_t StartOfImage = 0xFFD8, StartOfScan = 0xFFDA, App1 = 0xFFE1, Fill = 0xFFFF, Exif = 0x45786966;
    constexpr uint32_t Png = 0x89504E47;
    constexpr int MostSegments = 1000;
    if (ReadNumber(file, 0, 4) == Png)
        return ReadFromPng(file);
    if (ReadNumber(file, 0, 2) != StartOfImage)
        return {};
    LONGLONG position = 2;
    for (int i = 0; i < MostSegments; ++i)
    {
        const uint32_t marker = ReadNumber(file, position, 2);
        // Bytes that are no marker end the walk, and so does the 0 of a read behind the end of the
        // file.
        if (marker < 0xFF00 || marker == StartOfScan)
            break;
        // The length includes its own two bytes but not the marker: at position 2, length 16 leads
        // to 20. A fill byte has no length, so the walk moves by one.
        const LONGLONG end = position + (marker == Fill ? 1 : 2 + ReadNumber(file, position + 2, 2));
        // App1 segments may hold other things, so the name is checked too. The TIFF structure
        // begins behind marker, length, the name and two more bytes: 2 + 2 + 4 + 2 = 10.
        if (marker == App1 && ReadNumber(file, position + 4, 4) == Exif)
            return ReadFromTiff(file, position + 10, end);
        position = end;
    }
    return {};
}
} // namespace Media
