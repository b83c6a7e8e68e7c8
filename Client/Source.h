// What the source tells about itself.
#pragma once

#include <KavoServices.h>
#include <atlbase.h>

#include <string>
#include <vector>

// 0: unknown.
struct SourceFacts
{
    HRESULT opened = S_OK;             // what came of opening it
    CComPtr<IKMDSCreateStream> opener; // what it has fetched from a server stays for the job
    double seconds = 0;
    std::vector<double> pictureSeconds, soundSeconds;     // of each stream
    bool tellsLength = false;                             // so that what is missing at its end can be told
    bool isCutOff = false;                                // it ends early, and nothing tells how long it was
    bool isPhoto = false;                                 // a still picture
    bool isMedia = false;                                 // in a container that is known
    bool hasChapters = false, hasCover = false;
    LONG lines = 0;                                       // of the first picture stream
    double aspect = 0;                                    // its width / its height, as it is shown
    LONG channels = 0, sampleRate = 0, bitsPerSample = 0; // of the first sound; lossy sound has no bits
    std::vector<LONG> channelsOfTracks;                   // of each sound, the first one too
    std::vector<std::wstring> subtitles;                  // the format of each, or "text"
    std::vector<std::wstring> clips;                      // the files of a timeline
    std::wstring fault;                                   // of a text that is no timeline
};

SourceFacts ReadSourceFacts(const std::wstring& uri);
