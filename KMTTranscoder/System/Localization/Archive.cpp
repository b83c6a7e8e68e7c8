/*
 * Moves numbers, texts and language codes between memory and an archive. Loading goes through
 * SerializeBytes, which turns a short read into a thrown EndOfData, so the code above it needs no
 * check after each value. No value carries a mark of its type: they must be loaded in the order in
 * which they were stored.
 */
#include "KMTTranscoder/System/Localization/Archive.h"

#include <algorithm>
#include <bit>
#include <new>

namespace
{
void SerializeBytes(IArchive& archive, void* data, unsigned size)
{
    if (archive.IsStoring())
        archive.Write(data, size);
    else if (archive.Read(data, size) != size)
        throw IArchive::EndOfData;
}

// In pieces, so that a wrong length takes no more memory than the archive has bytes.
std::string LoadBytes(IArchive& archive, uint32_t length)
try
{
    std::string bytes;
    // A length of 10,000 is read as 4096, 4096 and 1808 bytes; a length of 0 reads nothing.
    for (char piece[4096]; bytes.size() < length;)
    {
        const auto size = static_cast<unsigned>(std::min(sizeof(piece), length - bytes.size()));
        SerializeBytes(archive, piece, size);
        bytes.append(piece, size);
    }
    return bytes;
}
catch (const std::bad_alloc&)
{
    throw IArchive::OutOfMemory;
}
} // namespace

unsigned CArchive::Read(void* data, unsigned size)
{
    const size_t count = std::min<size_t>(size, m_rest.size());
    std::copy_n(m_rest.begin(), count, static_cast<BYTE*>(data));
    m_rest = m_rest.subspan(count);
    return static_cast<unsigned>(count);
}

void SerializeValue(IArchive& archive, uint32_t& number)
{
    static_assert(std::endian::native == std::endian::little);
    SerializeBytes(archive, &number, sizeof(number));
}

void SerializeValue(IArchive& archive, std::string& text)
{
    auto length = static_cast<uint32_t>(text.size());
    SerializeValue(archive, length);
    // Loading consumes all bytes of the length even when a zero cuts the text short, so the next
    // value starts at the right place.
    if (archive.IsStoring())
        archive.Write(text.data(), length);
    else
        text = LoadBytes(archive, length).c_str();
}

// Codes are plain letters, the same in every code page.
void SerializeValue(IArchive& archive, CLanguage& language)
{
    // The fourth byte stays zero and ends the text. A language without a code is stored as three
    // zeros, which load as none.
    char code[4] = {};
    Utf8FromWide(language.GetCode()).copy(code, 3);
    SerializeBytes(archive, code, 3);
    if (!archive.IsStoring())
        language = CLanguage::FromCode(WideFromUtf8(code).c_str(), false);
}
