// DVDs and Blu-rays as sources. Their wrappers, configurators and most keys of their items stand in KMTItems.h.
//
// Titles, angles and streams start as unused. A DVD's angle becomes a job when its title is used too, and a used title
// without a used angle takes its first; a Blu-ray's angle needs only itself. An item without any used video or audio
// stream takes its first of each; one with a used audio stream and no used video stream becomes sound alone. A chapter
// of a split DVD title has streams and a profile of its own: those of the title don't count for it.
//
// Transcoders that share a wrapper share its tree of items; opening the wrapper again gives a new tree. QueryVideoBD
// answers E_NOTIMPL, and the callback of OpenVideoBD isn't called.
#pragma once

#include "KMTItems.h"

// What opening an encrypted disc answers. Encryption that begins later fails the job with KMT_Error_CopyProtected.
inline constexpr HRESULT KMT_E_DISC_COPY_PROTECTED = static_cast<HRESULT>(0x80030309);

// The languages of a DVD's streams: two letters, or empty.
inline constexpr wchar_t KMT_DVDITEM_METADATA_AUDIO_ISO639ALPHA2[] = L"DvdItem.MetaData.Audio.ISO639Alpha2";
inline constexpr wchar_t KMT_DVDITEM_METADATA_SUBTITLE_ISO639ALPHA2[] = L"DvdItem.MetaData.Subtitle.ISO639Alpha2";
