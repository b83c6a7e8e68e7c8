// DVDs and Blu-rays as sources. Their wrappers, configurators and most keys of their items stand in KMTItems.h.
//
// Titles, angles and streams start as unused. A DVD's angle becomes a job when its title is used too, and a used title
// without a used angle takes its first; a Blu-ray's angle needs only itself. An item without any used video or audio
// stream takes its first of each; one with a used audio stream and no used video stream becomes sound alone. A chapter
// of a split DVD title has streams and a profile of its own: those of the title don't count for it.
//
// Transcoders that share a wrapper share its tree of items; opening the wrapper again gives a new tree. QueryVideoBD
// answers E_NOTIMPL, and the callback of OpenVideoBD isn't called.
//
// The analysis of a DVD leaves its results with the opened disc; the video streams' items tell them. The serialization
// option saves and loads them at the stream's position, and refuses another disc's state and a damaged one with
// ERROR_INVALID_DATA. After loading, only DVD to DVD refreshes a tree that was asked for before.
//
// DVD to DVD writes VIDEO_TS into a target folder that exists and has none; any other fails the job with
// KMT_Error_NotValidTarget. Its settings reach the disc when the profile is set, so open the disc first. A disc does one
// analysis or copy at a time. Its items answer the Reducibility and DisableStrategy options with E_NOINTERFACE, and it
// sends no previews, thumbnails or changes of items.
#pragma once

#include "KMTItems.h"

// What opening an encrypted disc answers. Encryption that begins later fails the job with KMT_Error_CopyProtected.
inline constexpr HRESULT KMT_E_DISC_COPY_PROTECTED = static_cast<HRESULT>(0x80030309);

// The languages of a DVD's streams: two letters, or empty.
inline constexpr wchar_t KMT_DVDITEM_METADATA_AUDIO_ISO639ALPHA2[] = L"DvdItem.MetaData.Audio.ISO639Alpha2";
inline constexpr wchar_t KMT_DVDITEM_METADATA_SUBTITLE_ISO639ALPHA2[] = L"DvdItem.MetaData.Subtitle.ISO639Alpha2";
