// Subtitles as DVDs have them.
#pragma once

#include "Tools.h"

#include <fstream>

// A file of two: a yellow box in the second second, and again from 2.8 s on. Gives the path of its index.
inline std::string MakeBoxSubtitles(const MediaFolder& folder)
{
    using namespace std::string_literals;
    constexpr int lines = 16;
    std::string picture = "\0\x42\0\x24"s; // sizes: all, up to the commands
    for (int i = 0; i < lines; ++i)
        picture += "\0\x01"s;                                         // the whole line in colour 1
    picture += "\0\0\0\x3C\x03\x32\x10\x04\xFF\xFF"                   // at once, the colours as they are, solid
               "\x05\x06\x40\xA3\x06\x40\x73\x06\0\x04\0\x14\x01\xFF" // at 100, 100, 64 x 16
               "\0\x58\0\x3C\x02\xFF"s;                               // away after a second
    EXPECT_EQ(picture.size(), 0x42u);
    const std::string box = "\0\0\x01\xBA\x44\0\x04\0\x04\x01\x01\x89\xC3\xF8\0\0\x01\xBD\0"s +
                            static_cast<char>(picture.size() + 9) + "\x81\x80\x05\x21\0\x01\0\x01\x20"s + picture;
    EXPECT_EQ(box.size(), 0x5Fu);
    std::ofstream(folder.Path("box.sub"), std::ios::binary) << box << box;
    std::ofstream(folder.Path("box.idx"))
        << "# VobSub index file, v7 (do not modify this line!)\nsize: 720x576\n"
           "palette: 000000, ffff00, ffff00, ffff00, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0\n"
           "id: en, index: 0\ntimestamp: 00:00:01:000, filepos: 000000000\n"
           "timestamp: 00:00:02:800, filepos: 00000005F\n";
    return folder.Path("box.idx");
}
