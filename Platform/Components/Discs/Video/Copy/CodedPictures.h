// The pictures of a unit as MPEG-1 or MPEG-2 has them, and how new ones take their places.
#pragma once

#include "Buffer.h"

namespace Discs
{
// A frame, or its two fields.
struct CodedPicture
{
    size_t begin = 0, end = 0; // in the stream, with the headers in front of it
    AVPictureType type = AV_PICTURE_TYPE_NONE;
    int number = 0; // in its group, as shown
    bool isMpeg2 = false, isTopFirst = false, repeatsField = false, isProgressive = true;
    bool isFieldPair = false; // each field is a picture of its own
    double quantiser = 1;     // the mean of its slices

    // Of the first picture of a group; the sequence's header has lost its matrices.
    Buffer headers;
    bool beginsGroup = false, isGroupClosed = false;
    Buffer extras; // captions, and the window for pan and scan

    int GetFieldCount() const { return repeatsField ? 3 : 2; }
};

struct CodedPictures
{
    std::vector<CodedPicture> pictures; // as stored; none unless the stream is made of whole groups
    std::vector<size_t> shown;          // their indexes in the order of showing
    bool isPal = false;
    bool endsSequence = false;
};

bool BeginsSequence(ByteView stream);
CodedPictures ReadPictures(ByteView stream);
// Appends what an encoder has made of a picture, without the encoder's headers, with the source's number and fields.
void AppendPicture(Buffer& stream, ByteView encoded, const CodedPicture& source);
void AppendSequenceEnd(Buffer& stream);
} // namespace Discs
