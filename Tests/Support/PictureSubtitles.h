// Subtitles as discs have them.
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

// One subtitle as Blu-rays have them, a white box of 40 x 16 pixels: "One" as a picture.
inline std::string MakeBluRaySubtitle(double begin, double end)
{
    std::string file;
    const auto number = [](size_t value, size_t bytes) {
        std::string text;
        while (bytes--)
            text += static_cast<char>(value >> 8 * bytes);
        return text;
    };
    const auto add = [&](double time, int kind, const std::string& data) {
        file += "PG" + number(static_cast<size_t>(time * 90000), 4) + number(0, 4) + number(kind, 1) +
                number(data.size(), 2) + data;
    };
    const std::string size = number(96, 2) + number(80, 2) + number(0x10, 1), place = number(28, 2) + number(56, 2),
                      box = number(40, 2) + number(16, 2);
    std::string lines;
    for (int i = 0; i < 16; ++i)
        lines += number(0x00A801, 3) + number(0, 2);
    const auto clear = [&](double time, size_t count) {
        add(time, 0x16, size + number(count, 2) + number(0, 4));
        add(time, 0x17, number(0x0100, 2) + place + box);
        add(time, 0x80, "");
    };
    clear(0, 0);
    add(begin, 0x16, size + number(1, 2) + number(0x80, 1) + number(0, 2) + number(1, 1) + number(0, 4) + place);
    add(begin, 0x17, number(0x0100, 2) + place + box);
    add(begin, 0x14, number(0, 2) + number(0x01EB8080, 4) + number(0xFF, 1));
    add(begin, 0x15, number(0, 3) + number(0xC0, 1) + number(lines.size() + 4, 3) + box + lines);
    add(begin, 0x80, "");
    clear(end, 2);
    return file;
}
