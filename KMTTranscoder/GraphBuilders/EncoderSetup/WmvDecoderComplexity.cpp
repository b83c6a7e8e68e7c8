#include "KMTTranscoder/GraphBuilders/EncoderSetup/WmvDecoderComplexity.h"

std::wstring GraphBuilders::GetWmvDecoderComplexityProfile(LONG bitrate, LONG framesPerSecond, LONG width, LONG height)
{
    static constexpr struct
    {
        LONG bitrate, framesPerSecond, width, height;
        const wchar_t* profile;
    } limits[] = {
        {96'000, 15, 176, 144, L"SP"},       {384'000, 15, 352, 288, L"SP"},     {384'000, 24, 320, 240, L"SP"},
        {2'000'000, 30, 352, 288, L"MP"},    {10'000'000, 25, 720, 576, L"MP"},  {10'000'000, 30, 720, 480, L"MP"},
        {20'000'000, 30, 1920, 1080, L"MP"}, {20'000'000, 60, 1280, 720, L"MP"},
    };
    for (const auto& most : limits)
    {
        if (bitrate <= most.bitrate && framesPerSecond <= most.framesPerSecond && width <= most.width &&
            height <= most.height)
            return most.profile;
    }
    return {};
}
