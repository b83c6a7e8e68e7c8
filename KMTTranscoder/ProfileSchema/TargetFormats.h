// What is true of each format that files are written in: who treats formats differently asks here.
//
// A new format is a row in the table, a new fact a field. What needs higher floors (the typed profile, its helper, the
// encoder's graph) has a row there, under the same profile type.
#pragma once

#include "KMTTranscoder/ProfileSchema/ProfileBase.h"

class CProfileWrapper;
struct BitrateEstimate;

struct TargetFormat
{
    enum Source
    {
        None, // it isn't made from files, tracks, titles or timelines
        Any,
        Pictures,
        Sound, // the target has nothing else
    };

    const wchar_t* profileType = L"";
    KMTProfile::ProfileDefinitionPtr (*getDefinition)() = nullptr; // of generic profiles; null: it has none
    bool hasTypedProfile = false;
    Source source = None; // what it must have
    const wchar_t* extension = L"";
    const wchar_t* soundExtension = nullptr; // without pictures, where that is another

    bool isWindowsMedia = false;
    bool readsSourceTwice = false;      // pictures and sound of a local file through source filters of their own
    bool convertsSoundItself = false;   // the encoder
    bool hasLanguages = false;          // of sound and subtitles
    bool hasSquarePixels = false;       // players know no other
    bool isMpegVideo = false;           // as in realtime formats
    bool writesFirstPass = false;       // of two: the encoder needs a file there too
    bool isProgressive = false;         // its codec has no fields
    bool needsStream = false;           // the sink goes back to its header: a path isn't enough
    bool hasVbrHeader = false;          // a list asks the encoder for it at the end, to put it in front
    bool tagsLengthOfRange = false;     // in jobs of a list
    bool needsLengthAtStart = false;    // likewise
    const wchar_t* listClass = nullptr; // what the log calls a list's job; null: lists don't write it
    // In bytes per second; null: can't be told.
    BitrateEstimate (*estimateSound)(const CProfileWrapper& profile) = nullptr;
    BitrateEstimate (*estimatePictures)(const CProfileWrapper& profile) = nullptr;

    bool HasGenericProfile() const { return getDefinition; }
    bool HasPictures() const { return source == Any || source == Pictures; }
    bool CanLeaveOutPictures() const { return source == Any; }
};

// In the order in which clients see the generic profiles.
std::span<const TargetFormat> GetTargetFormats();
// Those that fit a source, in the order in which an item offers them: the ones named here first.
std::vector<const TargetFormat*> GetTargetFormatsFor(bool hasPictures, bool hasSound,
                                                     std::initializer_list<const wchar_t*> first);
// An empty row for an unknown type.
const TargetFormat& FindTargetFormat(std::wstring_view profileType);

// The containers of the MP4/AVC/HEVC encoder.
struct TargetContainer
{
    GUID type{};
    const wchar_t* extension = L".mp4";
    bool takesAllSubpictures = false;
};
// That of MP4 for an unknown one.
const TargetContainer& FindTargetContainer(REFGUID type);
