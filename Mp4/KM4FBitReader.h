// Reads bits, first in the top bit, and looks into the headers of H.264 and MPEG-4 Part 2 streams.
#pragma once

#include "Mp4/KM4FTypes.h"

// With emulation prevention on, the 3 of every 00 00 03 is passed over.
struct KM4FBitReader
{
    const uint8_t* position = nullptr;
    const uint8_t* end = nullptr;
    uint32_t bitsLeft = 0;
    uint8_t current = 0;
    bool emulationPrevention = false;
    uint32_t zeroCount = 0;
};

void BitReaderInit(KM4FBitReader* reader, const uint8_t* data, uint32_t size, bool emulationPrevention);
// At most 32 bits; KM4F_End, and nothing read, when the data ends first.
KM4FError ReadBits(KM4FBitReader* reader, uint32_t count, uint32_t* value);
KM4FError SkipBits(KM4FBitReader* reader, uint32_t count);
KM4FError ReadUe(KM4FBitReader* reader, uint32_t* value);
KM4FError ReadSe(KM4FBitReader* reader, int32_t* value);

// Reads a header field by field; the first failure makes the rest read as 0 and stays.
class KM4FHeaderBits
{
public:
    KM4FHeaderBits(const uint8_t* data, uint32_t size, bool emulationPrevention)
    {
        BitReaderInit(&m_reader, data, size, emulationPrevention);
    }

    KM4FError Result() const { return m_result; }

    uint32_t Bits(uint32_t count)
    {
        uint32_t value = 0;
        if (!m_result)
            m_result = ReadBits(&m_reader, count, &value);
        return m_result ? 0 : value;
    }
    bool Flag() { return Bits(1) != 0; }
    uint32_t Ue()
    {
        uint32_t value = 0;
        if (!m_result)
            m_result = ReadUe(&m_reader, &value);
        return m_result ? 0 : value;
    }
    int32_t Se()
    {
        int32_t value = 0;
        if (!m_result)
            m_result = ReadSe(&m_reader, &value);
        return m_result ? 0 : value;
    }

private:
    KM4FBitReader m_reader;
    KM4FError m_result = KM4F_Ok;
};

struct KM4FAvcSpsInfo
{
    uint8_t profile = 0;
    uint8_t constraints = 0;
    uint8_t level = 0;
    uint16_t aspectWidth = 0;
    uint16_t aspectHeight = 0;
};

struct KM4FMpeg4VisualInfo
{
    uint8_t objectType = 0;
    uint8_t profileAndLevel = 0;
    uint8_t aspectWidth = 0;
    uint8_t aspectHeight = 0;
};

// Both take the parameter set without its NAL unit header.
KM4FError ParseAvcSps(KM4FAvcSpsInfo* info, const uint8_t* data, uint32_t size);
KM4FError ParseAvcPpsEntropyFlag(uint8_t* flag, const uint8_t* data, uint32_t size);

KM4FError ParseMpeg4VisualHeader(KM4FMpeg4VisualInfo* info, const uint8_t* data, uint32_t size);
void ForceMpeg4SimpleProfileLevel1(uint8_t* data, uint32_t size);
uint32_t StripMpeg4UserData(uint32_t size, uint8_t* data); // the new size
