// Audio CDs for tests: BIN/CUE images, and a drive that misbehaves.
#pragma once

#include "Support/Com.h"

#include <KavoDiscs.h>

#include <cmath>
#include <cstdio>
#include <fstream>
#include <functional>
#include <random>
#include <vector>

struct CdTrack
{
    int blocks;          // 75 in a second
    std::string lines{}; // of the sheet, such as TITLE "Intro"
    std::string mode = "AUDIO";
};

// Track n, counted from 1, has a tone of n x 300 Hz under a little noise, so that no two places are alike.
struct CdImage
{
    static constexpr size_t BlockSize = 2352;

    explicit CdImage(std::initializer_list<CdTrack> tracks, const std::string& discLines = "")
        : CdImage(std::vector(tracks), discLines)
    {
    }
    explicit CdImage(const std::vector<CdTrack>& tracks, const std::string& discLines = "")
        : sheet(discLines + "\r\nFILE \"disc.bin\" BINARY\r\n")
    {
        std::minstd_rand noise;
        for (const CdTrack& track : tracks)
        {
            const int number = static_cast<int>(samples.size()) + 1, first = static_cast<int>(bytes.size() / BlockSize);
            char text[64];
            std::snprintf(text, sizeof text, "  TRACK %02d %s\r\n", number, track.mode.c_str());
            sheet += text + track.lines;
            std::snprintf(text, sizeof text, "\r\n    INDEX 01 %02d:%02d:%02d\r\n", first / 4500, first / 75 % 60,
                          first % 75);
            sheet += text;
            std::string& sound = samples.emplace_back();
            for (int i = 0; i < track.blocks * 588 * 2; ++i)
            {
                const int value = static_cast<int>(8000 * std::sin(i / 2 * number * 300 * 2 * M_PI / 44100)) +
                                  static_cast<int>(noise() % 200);
                sound += {static_cast<char>(value), static_cast<char>(value >> 8)};
            }
            bytes += sound;
        }
    }

    // As disc.cue and disc.bin; gives the sheet's path.
    std::string Write(const std::string& folder) const
    {
        std::ofstream(folder + "/disc.bin", std::ios::binary) << bytes;
        std::ofstream(folder + "/disc.cue", std::ios::binary) << sheet;
        return folder + "/disc.cue";
    }

    std::string sheet, bytes;
    std::vector<std::string> samples; // of each track
};

// A real disc whose reads a test sees and changes.
struct WatchedCd : FakeObject<IKMCdRipDiscAccess, IKMCdRipBlockAccess>
{
    static CComPtr<CComObject<WatchedCd>> Open(const std::string& path)
    {
        const auto cd = Make<WatchedCd>();
        CComPtr<IKMCdRipDiscAccessFactory> factory;
        EXPECT_EQ(factory.CoCreateInstance(CLSID_KMCdRipDiscAccessFactory), S_OK);
        EXPECT_EQ(factory->CreateDiscAccessFromDrive(CComBSTR(WideFromUtf8(path)), 0, nullptr, &cd->disc), S_OK);
        EXPECT_EQ(cd->disc->GetBlockAccess(&cd->blocks), S_OK);
        return cd;
    }
    HRESULT GetDiscInfo(IKMCdRipDiscInfo** info) override { return disc->GetDiscInfo(info); }
    HRESULT GetBlockAccess(IKMCdRipBlockAccess** out) override
    {
        return CComPtr<IKMCdRipBlockAccess>(this).CopyTo(out);
    }
    HRESULT ReadBlocks(ULONG first, ULONG count, ULONG size, BYTE* buffer, ULONG* read, ULONG) override
    {
        EXPECT_EQ(blocks->ReadBlocks(first, count, size, buffer, read, 0), S_OK);
        return afterRead ? afterRead(first, count, *read) : S_OK;
    }

    std::function<HRESULT(ULONG first, ULONG count, ULONG& bytesRead)> afterRead;
    CComPtr<IKMCdRipDiscAccess> disc;
    CComPtr<IKMCdRipBlockAccess> blocks;
};
