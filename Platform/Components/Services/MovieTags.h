// Tags of films in containers that TagLib doesn't know. Nothing in the file moves: its index holds positions.
#pragma once

#include <tfile.h>
#include <tpropertymap.h>

#include <vector>

namespace Services
{
class MovieFile : public TagLib::File
{
public:
    TagLib::Tag* tag() const override { return nullptr; }
    TagLib::AudioProperties* audioProperties() const override { return nullptr; }

    TagLib::PropertyMap texts; // by TagLib's keys

protected:
    explicit MovieFile(TagLib::IOStream* stream) : File(stream) {}
    void Write(long at, const TagLib::ByteVector& bytes);
};

// Takes the room that writers leave in front of the pictures, and for what doesn't fit there the end of the file.
class AviFile : public MovieFile
{
public:
    AviFile(TagLib::IOStream* stream, bool);
    bool save() override;

private:
    long m_begin = 0, m_end = 0; // of the room
    long m_rest = 0;             // where texts at the end begin, or would; 0: there can't be any
};

// Puts the tags behind everything else and enters them in the list of contents at the start, and the title where
// players look for it.
class MatroskaFile : public MovieFile
{
public:
    MatroskaFile(TagLib::IOStream* stream, bool);
    bool save() override;

    struct Element
    {
        unsigned id = 0; // 0: none
        long begin = 0, data = 0, end = 0;
    };

private:
    Element ReadElement(long at, long limit);
    std::vector<Element> ReadChildren(const Element& parent);
    TagLib::ByteVector ReadBytes(long from, long to);
    void ReadTags(const Element& tags);
    TagLib::ByteVector MakeHead(const std::vector<Element>& head, long headEnd, const TagLib::String& title);
    TagLib::ByteVector MakeTags(bool withTitle);

    Element m_segment;
    std::vector<Element> m_oldTags, m_contents; // the latter without tags
    long m_tagBytes = 0;
    TagLib::ByteVector m_otherTags; // as they are
};
} // namespace Services
