#include "CodedPictures.h"

#include <algorithm>
#include <cstring>

namespace Discs
{
namespace
{
constexpr uint8_t PictureCode = 0, LastSliceCode = 0xAF, UserDataCode = 0xB2, SequenceCode = 0xB3, ExtensionCode = 0xB5,
                  EndCode = 0xB7, GroupCode = 0xB8;
constexpr uint32_t DisplayExtension = 7, CodingExtension = 8;
// In the eighth and the ninth byte of the coding extension.
constexpr uint8_t TopFirst = 0x80, NonLinear = 0x10, RepeatsField = 0x02, ProgressiveColours = 0x01, Progressive = 0x80;
constexpr uint32_t TopField = 1, WholeFrame = 3;
constexpr size_t SequenceHeaderSize = 12, MostPictures = 80;
constexpr uint8_t NonLinearScale[32] = {0,  1,  2,  3,  4,  5,  6,  7,  8,  10, 12, 14, 16, 18, 20,  22,
                                        24, 28, 32, 36, 40, 44, 48, 52, 56, 64, 72, 80, 88, 96, 104, 112};

// The stream's size when there is none.
size_t FindStartCode(ByteView stream, size_t from)
{
    for (size_t at = from + 2; at + 1 < stream.size(); ++at)
    {
        const void* const one = std::memchr(&stream[at], 1, stream.size() - 1 - at);
        if (!one)
            break;
        at = static_cast<const uint8_t*>(one) - stream.data();
        if (stream[at - 1] == 0 && stream[at - 2] == 0)
            return at - 2;
    }
    return stream.size();
}

bool IsSlice(uint8_t code)
{
    return code != PictureCode && code <= LastSliceCode;
}

// Takes a stream piece by piece, each from its start code to the next.
class Parser
{
public:
    void Take(ByteView piece, size_t end)
    {
        const uint8_t code = piece[3];
        result.endsSequence = code == EndCode;
        if (code == PictureCode)
            BeginPicture(piece);
        else if (code == SequenceCode || code == GroupCode || code == EndCode || !m_isInPicture)
            TakeHeader(piece);
        else if (IsSlice(code))
            TakeSlice(piece);
        else if (code == ExtensionCode && Get(piece, 4, 1) >> 4 == CodingExtension)
            TakeCoding(piece);
        else if (code == UserDataCode || (Get(piece, 4, 1) >> 4 == DisplayExtension && m_fields == 0))
            Append(result.pictures.back().extras, piece);
        if (m_isInPicture)
            result.pictures.back().end = end;
    }

    CodedPictures result;

private:
    void TakeHeader(ByteView piece)
    {
        m_isInPicture = false;
        if (piece[3] == GroupCode)
        {
            m_next.beginsGroup = true;
            m_next.isGroupClosed = Get(piece, 7, 1) & 0x40;
        }
        if (piece[3] != SequenceCode)
            return Append(m_next.headers, piece);
        const uint32_t last = Get(piece, SequenceHeaderSize - 1, 1);
        result.isPal = (piece[7] & 15) == 3;
        Append(m_next.headers, piece.first(SequenceHeaderSize - 1));
        m_next.headers.push_back(last & ~3); // no matrices follow
    }
    void BeginPicture(ByteView piece)
    {
        if (m_isInPicture && m_fields == 1)
            return;
        const uint32_t head = Get(piece, 4, 2), type = head >> 3 & 7;
        if (type < AV_PICTURE_TYPE_I || type > AV_PICTURE_TYPE_B || result.pictures.size() == MostPictures ||
            (m_next.beginsGroup ? type != AV_PICTURE_TYPE_I : !m_next.headers.empty()))
            ThrowDamaged();
        m_next.begin = result.pictures.empty() ? 0 : result.pictures.back().end;
        m_next.type = static_cast<AVPictureType>(type);
        m_next.number = static_cast<int>(head >> 6);
        result.pictures.push_back(std::exchange(m_next, {}));
        m_isInPicture = true;
        m_fields = m_slices = 0;
    }
    void TakeCoding(ByteView piece)
    {
        CodedPicture& picture = result.pictures.back();
        const uint32_t structure = Get(piece, 6, 1) & 3, flags = Get(piece, 7, 1);
        m_isNonLinear = flags & NonLinear;
        if (structure != WholeFrame && m_fields++ > 0)
            return;
        picture.isMpeg2 = true;
        picture.isFieldPair = structure != WholeFrame;
        picture.isTopFirst = structure == WholeFrame ? (flags & TopFirst) != 0 : structure == TopField;
        picture.repeatsField = flags & RepeatsField;
        picture.isProgressive = Get(piece, 8, 1) & Progressive;
    }
    void TakeSlice(ByteView piece)
    {
        const uint32_t code = std::max(Get(piece, 4, 1) >> 3, 1u);
        double& mean = result.pictures.back().quantiser;
        mean += ((m_isNonLinear ? NonLinearScale[code] / 2.0 : code) - mean) / ++m_slices;
    }

    CodedPicture m_next;
    bool m_isInPicture = false, m_isNonLinear = false;
    int m_fields = 0, m_slices = 0;
};

// Each I- and P-picture is shown behind the B-pictures that follow it.
std::vector<size_t> GetShownOrder(const std::vector<CodedPicture>& pictures)
{
    std::vector<size_t> shown;
    for (size_t i = 0; i < pictures.size(); ++i)
        shown.insert(shown.end() - (pictures[i].type == AV_PICTURE_TYPE_B), i);
    return shown;
}
} // namespace

bool BeginsSequence(ByteView stream)
{
    const size_t first = FindStartCode(stream, 0);
    return first < stream.size() && stream[first + 3] == SequenceCode &&
           std::ranges::all_of(stream.first(first), [](uint8_t byte) { return byte == 0; });
}

CodedPictures ReadPictures(ByteView stream)
{
    Parser parser;
    const HRESULT hr = !BeginsSequence(stream) ? E_FAIL : Guarded([&] {
        for (size_t at = FindStartCode(stream, 0), end = 0; at < stream.size(); at = end)
        {
            end = FindStartCode(stream, at + 4);
            parser.Take(stream.subspan(at, end - at), end);
        }
        return S_OK;
    });
    if (FAILED(hr) || parser.result.pictures.empty() || !parser.result.pictures.front().beginsGroup)
        return {};
    parser.result.shown = GetShownOrder(parser.result.pictures);
    return std::move(parser.result);
}

void AppendPicture(Buffer& stream, ByteView encoded, const CodedPicture& source)
{
    size_t picture = FindStartCode(encoded, 0);
    while (Get(encoded, picture + 3, 1) != PictureCode)
        picture = FindStartCode(encoded, picture + 4);
    encoded = encoded.subspan(picture);
    const size_t second = FindStartCode(encoded, 4),
                 slices = source.isMpeg2 ? FindStartCode(encoded, second + 4) : second;

    Buffer head(encoded.begin(), encoded.begin() + slices);
    Put(head, 4, source.number << 6 | (Get(head, 4, 2) & 0x3F), 2);
    if (source.isMpeg2)
    {
        const uint32_t kept =
            Get(head, second + 7, 2) & ~((TopFirst | RepeatsField | ProgressiveColours) << 8 | Progressive);
        const uint32_t fields = (source.isTopFirst ? TopFirst : 0) | (source.repeatsField ? RepeatsField : 0);
        Put(head, second + 7, kept | fields << 8 | (source.isProgressive ? ProgressiveColours << 8 | Progressive : 0),
            2);
    }
    Append(stream, head);
    Append(stream, source.extras);
    Append(stream, encoded.subspan(slices));
}

void AppendSequenceEnd(Buffer& stream)
{
    constexpr uint8_t end[] = {0, 0, 1, EndCode};
    Append(stream, end);
}
} // namespace Discs
