// The stored form of dictionaries. One function for each kind of value both stores and loads it; numbers have 32 bits
// and are little-endian.
#pragma once

#include "KMTTranscoder/System/Localization/Language.h"

#include <map>
#include <span>

class IArchive
{
public:
    // Thrown by value.
    enum EXCEPTION
    {
        OutOfMemory = 0,
        WrongHeader = 1,
        EndOfData = 2,
    };

    virtual ~IArchive() = default;
    virtual bool IsStoring() = 0;
    virtual void Write(const void* data, unsigned size) = 0;
    virtual unsigned Read(void* data, unsigned size) = 0; // how many bytes there were
};

// Reads bytes that outlive it.
class CArchive : public IArchive
{
public:
    explicit CArchive(std::span<const BYTE> bytes) : m_rest(bytes) {}
    bool IsStoring() override { return false; }
    void Write(const void*, unsigned) override {}
    unsigned Read(void* data, unsigned size) override;

private:
    std::span<const BYTE> m_rest;
};

class ISerializableObject
{
public:
    virtual void Serialize(IArchive& archive) = 0;

protected:
    ~ISerializableObject() = default;
};

void SerializeValue(IArchive& archive, uint32_t& number);
void SerializeValue(IArchive& archive, std::string& text);   // length and bytes; loaded up to the first zero
void SerializeValue(IArchive& archive, CLanguage& language); // the three letters of its code, or zeros
inline void SerializeValue(IArchive& archive, ISerializableObject& object)
{
    object.Serialize(archive);
}

// The count, then the pairs. Loading adds to what is there, and a key that is there keeps its value.
template <class Key, class Value> class serializable_map final : public std::map<Key, Value>, public ISerializableObject
{
public:
    void Serialize(IArchive& archive) override
    {
        auto count = static_cast<uint32_t>(this->size());
        SerializeValue(archive, count);
        if (archive.IsStoring())
        {
            for (std::pair<Key, Value> pair : *this)
                SerializePair(archive, pair);
            return;
        }
        for (; count > 0; --count)
        {
            std::pair<Key, Value> pair;
            SerializePair(archive, pair);
            this->insert(std::move(pair));
        }
    }

private:
    static void SerializePair(IArchive& archive, std::pair<Key, Value>& pair)
    {
        SerializeValue(archive, pair.first);
        SerializeValue(archive, pair.second);
    }
};
