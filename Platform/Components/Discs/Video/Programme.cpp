/*
 * Measures and trims the list of pieces that make up a programme, and holds small helpers for
 * errors, paths and names.
 */
#include "Programme.h"

#include "Windows/Paths.h"
#include "Windows/ThreadLocale.h"

#include <algorithm>
#include <strings.h>

namespace Discs
{
Ticks Programme::GetLength() const
{
    Ticks length = 0;
    for (const Piece& piece : pieces)
        length += piece.end - piece.begin;
    return length;
}

// Of two pieces of 100 ticks, 50 to 150 leaves the second half of the first and the first half of
// the second. The end is set before begin moves, as both count from the old begin. A piece cut
// short loses its rest, since its own pictures follow there.
void Programme::Cut(Ticks from, Ticks to)
{
    Ticks place = 0;
    for (Piece& piece : pieces)
    {
        const Ticks length = piece.end - piece.begin;
        if (to < place + length)
            piece.rest = 0;
        piece.end = piece.begin + std::clamp<Ticks>(to - place, 0, length);
        piece.begin += std::clamp<Ticks>(from - place, 0, length);
        place += length;
    }
    std::erase_if(pieces, [](const Piece& piece) { return piece.end <= piece.begin; });
}

void ThrowDamaged()
{
    AtlThrow(HRESULT_FROM_WIN32(ERROR_INVALID_DATA));
}

std::filesystem::path FindDisc(const wchar_t* uri)
{
    std::wstring local;
    if (const HRESULT hr = ResolveFileUrl(uri, &local); FAILED(hr))
        AtlThrow(hr);
    // A path that can't be resolved comes back empty and so ends in the same error as one of the
    // wrong kind.
    std::error_code error;
    const std::filesystem::path path = std::filesystem::canonical(NativePath(local.c_str()), error);
    const std::filesystem::file_status status = std::filesystem::status(path, error);
    // Opening a pipe would wait for ever.
    if (!is_directory(status) && !is_regular_file(status) && !is_block_file(status))
        AtlThrow(HRESULT_FROM_WIN32(ERROR_FILE_NOT_FOUND));
    return path;
}

bool IsSameName(const std::string& first, const std::string& second)
{
    return strcasecmp_l(first.c_str(), second.c_str(), GetPlainLocale()) == 0;
}
} // namespace Discs
