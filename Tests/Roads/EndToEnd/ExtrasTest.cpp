// What goes with pictures and sound: subtitles, languages, marks, tags and chapters.
#include "Support/Conversions.h"
#include "Support/Film.h"

#include "Interfaces/KMTProfileProperties.h"
#include "Interfaces/KMTProfileValues.h"
#include "Support/MediaGraph.h"
#include "Support/PictureSubtitles.h"

namespace
{
namespace Video = KMTVideoProperty;

// Both end in a space so that more arguments can be joined on directly. They are plain arrays, so
// one side of each + has to be a std::string; hence the parentheses around "-i '" +
// folder.Path(...) further down. The picture gives 5 * 4 = 20 frames.
constexpr char Picture[] = "-f lavfi -i color=s=64x48:r=5:d=4 ", Tone[] = "-f lavfi -i sine=d=4 ";

// A file with a table of texts, as desktop programs write it: "IART" has that of the artist.
std::string TagFile(const std::string& file, const std::string& name, const std::string& text)
{
    std::string tagged = file;
    const size_t at = tagged.find(name);
    EXPECT_NE(at, tagged.npos) << name;
    // A RIFF chunk starts with four bytes of name and four of length, so its text begins at + 8.
    // Overwriting as many bytes as the new text has leaves the file's length and the lengths
    // stored in it valid. The text must not be longer than the one it covers.
    return tagged.replace(at + 8, text.size(), text);
}

// Texts of WebVTT as the tools of Matroska write them, in the place of SubRip's: the name of the track makes room.
std::string ToWebVtt(std::string file, const std::string& name)
{
    // The range runs from the header of the name element, two bytes of ID and one of length, to
    // the end of the codec's name, whose text has 11 characters. It relies on the name standing
    // before the codec and on being shorter than 127 bytes, or its length would take more than one
    // byte.
    const size_t begin = file.find(name) - 3, end = file.find("S_TEXT/UTF8") + 11;
    // Lengths have the top bit set: 0x8D is 13 for "S_TEXT/WEBVTT", 0x86 is 6 for "WEBVTT". The
    // last byte, 0xEC, opens a Void element, which readers skip.
    std::string texts = "\x86\x8DS_TEXT/WEBVTT\x63\xA2\x86WEBVTT\xEC";
    // The Void element swallows what is left of the range; the 1 is this length byte itself. A
    // name of 40 and the codec make 43 + 13 = 56 bytes, of which 25 are written so far, so at
    // least 56 - 25 - 1 = 30 remain to be skipped.
    texts += static_cast<char>(0x80 | (end - begin - texts.size() - 1));
    // Just the 26 new bytes are overwritten. The old ones behind them stay as content of the Void
    // element, so the file keeps its length and the positions and sizes stored elsewhere in it
    // still hold.
    return file.replace(begin, texts.size(), texts);
}

// Sources are made with ffmpeg, converted in one run, and then each target is asked a question on
// the command line whose answer is compared as text. A new case needs a source made here and a row
// in the table.
TEST(Extras, ArriveAsTheyWere)
{
    const MediaFolder folder;
    // The first text lasts from 0.5 to 3 s and encloses the second and third; the last two share
    // their times. The row for signs.mp4 expects a new entry at each change, with the texts on
    // show joined: "A sign", "A sign line", "A sign next", "A sign".
    folder.Write("signs.srt", "1\n00:00:00,500 --> 00:00:03,000\nA sign\n\n2\n00:00:01,000 --> 00:00:01,500\nline\n\n"
                              "3\n00:00:01,500 --> 00:00:02,000\nnext\n\n4\n00:00:03,400 --> 00:00:03,800\none\n\n"
                              "5\n00:00:03,400 --> 00:00:03,800\ntwo\n");
    // The first line is nothing but a drawing and has to vanish altogether. Of the second the text
    // remains: the drawing and the overrides go, and \h becomes a space, which gives "a bc".
    folder.Write(
        "drawn.ass",
        "[Script Info]\nScriptType: v4.00+\n\n[V4+ Styles]\nFormat: Name, Fontname, PrimaryColour, Fontsize\n"
        "Style: Default,Arial,&HFFFFFF,20\n\n[Events]\nFormat: Layer, Start, End, Style, Name, MarginL, MarginR, "
        "MarginV, Effect, Text\n"
        "Dialogue: 0,0:00:00.50,0:00:01.00,Default,,0,0,0,,{\\an7\\p1}m 0 0 l 100 0 100 100{\\p0}\n"
        "Dialogue: 0,0:00:01.00,0:00:02.00,Default,,0,0,0,,{\\p1}m 0 0 l 9 9{\\p0}a\\hb{\\fs90\\pos(1,2)}c\n");
    // Covers a blank first line, braces that are text, tags closed in the wrong order, an overlap
    // from 1.5 to 2 s, and a nested font that gives a colour but no size. Blue is therefore
    // expected to inherit the size 60 of the font around it.
    folder.Write(
        "colored.srt",
        "1\n00:00:00,000 --> 00:00:01,000\n \nHe said <i>no</i> and left {x}\n\n"
        "2\n00:00:01,000 --> 00:00:02,000\n<i>slanted<b>both</i>bold</b>\n\n"
        "3\n00:00:01,500 --> 00:00:02,000\nupright\n\n"
        "4\n00:00:03,000 --> 00:00:04,000\n<font size=60 color=red>red<font color=blue>blue</font></font>white\n");
    // This is WebVTT markup in a SubRip file. It is copied into spoken.mkv rather than encoded, so
    // the tags and &amp; reach ToWebVtt untouched.
    folder.Write("spoken.srt", "1\n00:00:01,000 --> 00:00:02,000\n<v Bob>one &amp; <c.red>two</c>\n");
    folder.Write("styled.vtt",
                 "WEBVTT\n\nSTYLE\n::cue { color: red }\n\nREGION\nid:a\n\n00:01.000 --> 00:02.000\ntext\n");
    // Times are in milliseconds: One covers 0 to 6 s, Two 6 to 9 s. The films made with it last 4
    // s, so whether Two is reached depends on when the film begins.
    folder.Write("chapters.txt", ";FFMETADATA1\n[CHAPTER]\nTIMEBASE=1/1000\nSTART=0\nEND=6000\ntitle=One\n[CHAPTER]\n"
                                 "TIMEBASE=1/1000\nSTART=6000\nEND=9000\ntitle=Two\n");
    // The inputs are numbered in this order: 0 is the picture, 1 and 2 are the tones and 3 the
    // texts, which the -map arguments below refer to.
    const std::string film = std::string(Picture) + Tone + Tone, texts = "-i '" + folder.Path("signs.srt") + "' ";
    folder.Make("signs.mkv", Picture + texts + "-c:s srt");
    // Long enough to make room for the 26 bytes of ToWebVtt, short enough for a length of one
    // byte, and unlikely to occur elsewhere in the file, where it is searched for.
    const std::string longName(40, 'x');
    folder.Make("spoken.mkv",
                Picture + ("-i '" + folder.Path("spoken.srt")) + "' -c:s copy -metadata:s:s title=" + longName);
    folder.Write("webvtt.mkv", ToWebVtt(ReadBytes(folder.Path("spoken.mkv")), longName));
    folder.Make("drawn.mkv", Picture + ("-i '" + folder.Path("drawn.ass")) + "' -c:s ass");
    folder.Make("colored.mkv", Picture + ("-i '" + folder.Path("colored.srt")) + "' -c:s copy");
    // The languages come in three forms: one of three letters, one in capitals and one with a
    // region. The rows expect "eng" for EN, and for de-AT "deu" in MP4 but "ger" in Matroska, as
    // ISO 639-2 has two codes for German.
    folder.Make("languages.mkv",
                film + texts +
                    "-map 0 -map 1 -map 2 -map 3 -c:s srt -metadata:s:a:0 language=yue "
                    "-metadata:s:a:1 language=EN -metadata:s:s:0 language=de-AT -disposition:a:0 0 "
                    "-disposition:a:1 default -disposition:s:0 forced -metadata date_released=1987-05-06");
    // Two sounds are marked as default at once, and the second of two equal subtitles. Matroska is
    // expected to keep both marks on the sounds, MP4 just the first.
    folder.Make("shown.mkv", film + texts +
                                 "-map 0 -map 1 -map 2 -map 3 -map 3 -c:s srt -disposition:a default "
                                 "-disposition:s:0 0 -disposition:s:1 default");
    // The pictures begin at 5 s. In the target, which begins at 0, Two is expected at 6 - 5 = 1 s,
    // and One, which began before the pictures, at 0.
    folder.Make("late.mkv", Picture + ("-i '" + folder.Path("chapters.txt")) +
                                "' -map_metadata 1 -map_chapters 1 -output_ts_offset 5");
    // Opus begins before 0.
    folder.Make("early.mkv", Picture + std::string(Tone) + "-i '" + folder.Path("chapters.txt") +
                                 "' -map_metadata 2 -map_chapters 2 -c:a libopus");
    std::string crowd;
    // A text begins each millisecond, number 1234 at 00:00:01,234, and they all end at 3.5 s, so
    // up to 1500 are due at once. The row expects 101 words from the last end time on: that time
    // and 50 texts of two words.
    for (int i = 0; i < 1500; ++i)
        crowd += FormatNarrow("%d\n00:00:%02d,%03d --> 00:00:03,500\ntext %d\n\n", i + 1, i / 1000, i % 1000, i);
    folder.Write("crowd.srt", crowd);
    folder.Make("crowd.mkv", Picture + ("-i '" + folder.Path("crowd.srt")) + "' -c:s srt");
    // Six characters reserve the six bytes that TagFile overwrites.
    const std::string plain = " -metadata artist=123456 -metadata title=123456";
    // One byte for each of ü and ß, as in Windows-1252, makes six bytes in all. The literal is
    // split because the e would otherwise be read as a further digit of \xDF.
    folder.Write("western.avi", TagFile(ReadBytes(folder.Make("a.avi", film + plain)), "IART",
                                        "Gr\xFC\xDF"
                                        "e!"));
    folder.Write("western.wav", TagFile(ReadBytes(folder.Make("a.wav", Tone + plain)), "IART",
                                        "Gr\xFC\xDF"
                                        "e!"));
    // The same six bytes, now as UTF-8, where ü and ß take two each. Both kinds of file have to be
    // told apart by their content. It reuses a.wav, which the statement before has made.
    folder.Write("modern.wav", TagFile(ReadBytes(folder.Path("a.wav")), "IART", "Gr\xC3\xBC\xC3\x9F"));

    // The inner function runs later, in the loop that adds the conversions, so it copies both
    // pointers and refers to the folder, which outlives it. The language may be a code or free
    // text: the rows expect "For the Deaf" to end up as the title.
    const auto addTexts = [&](const char* file, const wchar_t* language) {
        return [=, &folder](Conversions& conversions, LONG item) {
            conversions.Option<IKMTranscoderOptionSubtitle>(KMT_OPTION_SUBTITLE, {item})
                ->AddSubtitleStream(1, CComBSTR(folder.WidePath(file)), CComBSTR(language), 0, 0, 0, 0, 0);
        };
    };
    // Blank lines and the WEBVTT header are dropped and the rest is joined into one line. {}
    // stands for the path of the target.
    const std::string shown = "ffmpeg -v error -i '{}' -map 0:s -f webvtt - | grep -v '^$' | tail -n +2 | tr '\\n' ' '";
    // Keeping just the lines with a small letter removes numbers and times, so a text needs one to
    // be seen here.
    const std::string styles = "ffmpeg -v error -i '{}' -map 0:s -f srt - | grep '[a-z]' | tr -d '\\r' | tr '\\n' ' '";
    const auto tell = [](const std::string& entries) {
        return "ffprobe -v error -of csv=p=0 -show_entries " + entries + " '{}' | tr '\\n' ' '";
    };
    const struct
    {
        const char *source, *target;
        std::string question, answer;
        // Called for every row, so those without options of their own need a function that does
        // nothing.
        std::function<void(Conversions&, LONG)> prepare = [](Conversions&, LONG) {};
    } cases[] = {
        {"signs.mkv", "signs.mp4", shown,
         "00:00.500 --> 00:01.000 A sign 00:01.000 --> 00:01.500 A sign line 00:01.500 --> 00:02.000 A sign next "
         "00:02.000 --> 00:03.000 A sign 00:03.400 --> 00:03.800 one two "},
        {"colored.mkv", "colored.mp4", styles,
         "He said <i>no</i> and left {x} <i>slanted</i><b><i>both</i></b><b>bold</b> "
         "<i>slanted</i><b><i>both</i></b><b>bold </b>upright "
         "<font size=\"60\"><font color=\"#ff0000\">red</font></font>"
         "<font size=\"60\"><font color=\"#0000ff\">blue</font></font>white "},
        {"colored.mkv", "colored.mkv.mkv", styles,
         "He said <i>no</i> and left {x} <i>slanted<b>both</b></i><b>bold</b> upright "
         "<font size=\"60\"><font color=\"#ff0000\">red</font><font color=\"#0000ff\">blue</font></font>white "},
        {"drawn.mkv", "drawn.mp4", shown, "00:01.000 --> 00:02.000 a bc "},
        {"drawn.mkv", "sizes.mp4", styles, "a bc "},
        {"languages.mkv", "languages.mp4", tell("stream=codec_type:stream_tags=language:stream_disposition=default"),
         "video,1,und audio,0,yue audio,1,eng subtitle,0,deu "},
        {"languages.mkv", "languages.mkv.mkv",
         tell("stream=codec_type:stream_tags=language,title:stream_disposition=default"),
         "video,1 audio,0,yue audio,1,eng subtitle,0,ger "},
        {"languages.mkv", "forced.mkv", tell("stream=codec_type:stream_disposition=forced"),
         "video,0 audio,0 audio,0 subtitle,1 "},
        {"languages.mkv", "forced.mp4", tell("stream=codec_type:stream_disposition=forced"),
         "video,0 audio,0 audio,0 subtitle,1 "},
        {"shown.mkv", "shown.mkv.mkv", tell("stream=codec_type:stream_disposition=default"),
         "video,1 audio,1 audio,1 subtitle,0 subtitle,1 "},
        {"shown.mkv", "shown.mp4", tell("stream=codec_type:stream_disposition=default"),
         "video,1 audio,1 audio,0 subtitle,0 subtitle,1 "},
        {"languages.mkv", "year.mp4", tell("format_tags=date"), "1987 "},
        {"late.mkv", "late.mp4", tell("chapter=start_time:chapter_tags=title"), "0.000000,One 1.000000,Two "},
        {"early.mkv", "early.mp4", tell("chapter=start_time:chapter_tags=title"), "0.000000,One "}, // Two is behind it
        // All of them each time would take minutes.
        {"crowd.mkv", "crowd.mp4", shown + " | grep -o '00:03.500.*' | wc -w", "101\n"},
        {"western.avi", "avi.mp4", tell("format_tags=artist"), "Grüße! "},
        {"western.wav", "wav.mp3", tell("format_tags=artist"), "Grüße! "},
        {"modern.wav", "modern.mp3", tell("format_tags=artist"), "Grüß "},
        {"webvtt.mkv", "webvtt.mp4", shown, "00:01.000 --> 00:02.000 one & two "},
        {"western.avi", "styled.mkv", shown, "00:01.000 --> 00:02.000 text ", addTexts("styled.vtt", L"")},
        {"western.avi", "austria.mkv", tell("stream=codec_type:stream_tags=language,title"),
         "video audio subtitle,ger ", addTexts("signs.srt", L"de-AT")},
        {"western.avi", "german.mkv", tell("stream=codec_type:stream_tags=language,title"), "video audio subtitle,ger ",
         addTexts("signs.srt", L"DEU")},
        {"western.avi", "titled.mkv", tell("stream=codec_type:stream_tags=language,title"),
         "video audio subtitle,eng,For the Deaf ", addTexts("signs.srt", L"For the Deaf")},
    };
    Conversions conversions;
    // Each row adds exactly one conversion, so the counter is the index of the conversion whose
    // options prepare changes.
    for (LONG item = 0; const auto& row : cases)
    {
        const std::string name = row.target;
        const bool isSound = name.ends_with(".mp3");
        ASSERT_EQ(conversions.Add(folder.WidePath(row.source),
                                  isSound ? KMT_PROFILETYPE_AUDIO_MP3 : KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
                                  folder.WidePath(name),
                                  isSound ? Settings()
                                          : FilmAsSource(name.ends_with(".mkv")   ? KMTContainer::Mkv
                                                         : name.ends_with(".mov") ? KMTContainer::Mov
                                                                                  : KMTContainer::Mp4)),
                  S_OK);
        row.prepare(conversions, item++);
    }
    EXPECT_EQ(conversions.Run(), std::vector<std::string>(std::size(cases), "Finished"));
    for (const auto& row : cases)
    {
        std::string question = row.question;
        question.replace(question.find("{}"), 2, folder.Path(row.target));
        EXPECT_EQ(RunTool(question), row.answer) << row.target;
    }
    // Most players look for the mark elsewhere in MP4.
    using namespace std::string_literals;
    // The suffix s matters: without it the text would end at the first zero and any "tx3g" would
    // do. Behind the name come six reserved bytes and a two-byte index of 1, then the flags, which
    // have to begin with 0xC0.
    EXPECT_NE(ReadBytes(folder.Path("forced.mp4")).find("tx3g\0\0\0\0\0\0\0\1\xC0"s), std::string::npos);
}

// A player that is told nothing takes the colours of large pictures for others than those of small ones, and those of
// photos always for the same.
TEST(Colors, StayWhereTheFileCannotTellThem)
{
    const MediaFolder folder;
    // The 0x00BA00 of the sources, as 0xBA is 186.
    constexpr std::array Green{0, 186, 0};
    // Each source uses the matrix usual for its size and says so. Mixing them up shows clearly:
    // this green written with BT.709 and read with BT.601 comes out near 218 instead of 186, the
    // other way round near 157.
    for (const auto& [name, size, matrix] :
         {std::tuple("large.mkv", "1280x720", "bt709"), {"small.mkv", "320x240", "bt601"}})
        folder.Make(name, "-f lavfi -i color=0x00BA00:s=" + std::string(size) +
                              ":r=25:d=0.4 -vf scale=out_color_matrix=" + matrix +
                              " -preset ultrafast -qp 4 -colorspace " +
                              (matrix == std::string("bt709") ? "bt709" : "smpte170m"));
    // The same green, taken through linear light to BT.2020 with the HLG curve and 10 bits. The
    // targets are expected to bring it back to the ordinary green.
    folder.Make("hdr.mkv", "-f lavfi -i color=0x00BA00:s=640x360:r=25:d=0.4 -vf \"scale=out_color_matrix=bt709,"
                           "setparams=color_primaries=bt709:color_trc=bt709:colorspace=bt709:range=tv,format=yuv444p,"
                           "zscale=t=linear:npl=100,format=gbrpf32le,"
                           "zscale=p=bt2020:t=arib-std-b67:m=bt2020nc:r=tv:npl=100,format=yuv420p10le\" -qp 4 "
                           "-color_primaries bt2020 -color_trc arib-std-b67 -colorspace bt2020nc");
    // The sizes lie on either side of the border, so converting large.mkv to small and small.mkv
    // to large forces a change of matrix.
    const Settings small{{Video::Width, 160}, {Video::Height, 90}}, large{{Video::Width, 1280}, {Video::Height, 960}};
    const auto film = [](REFGUID container, const wchar_t* encoding) {
        return FilmAsSource(container) + Settings{{Video::Encoding, encoding}};
    };
    const struct
    {
        const char *source, *target;
        const wchar_t* profile;
        Settings settings;
        // Enough for rounding and lossy coding, far less than a wrong matrix causes. The HDR rows
        // allow 20 because their colours also pass through other primaries and another curve.
        double tolerance = 5;
    } cases[] = {
        {"hdr.mkv", "hdr.avi", KMT_PROFILETYPE_KAVODIGITAL_GENERIC, film(KMTContainer::Avi, KMTVideoEncoding::Mpeg4),
         20},
        {"hdr.mkv", "hdr.wmv", KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC, small, 20},
        {"hdr.mkv", "hdr.mpg", KMT_PROFILETYPE_VIDEO_MPEG, {{Video::Encoding, KMTVideoEncoding::Dvd}}, 20},
        {"large.mkv", "small.avi", KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
         film(KMTContainer::Avi, KMTVideoEncoding::Mpeg4) + small},
        {"small.mkv", "large.avi", KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
         film(KMTContainer::Avi, KMTVideoEncoding::Mpeg4) + large},
        {"large.mkv", "small.mp4", KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
         film(KMTContainer::Mp4, KMTVideoEncoding::Mpeg4) + small},
        {"large.mkv", "photos.avi", KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
         film(KMTContainer::Avi, KMTVideoEncoding::Mjpg)},
        {"large.mkv", "photos.mov", KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
         film(KMTContainer::Mov, KMTVideoEncoding::Mjpg)},
        {"large.mkv", "vcd.mpg", KMT_PROFILETYPE_VIDEO_MPEG, {{Video::Encoding, KMTVideoEncoding::Vcd}}},
        {"large.mkv", "dvd.mpg", KMT_PROFILETYPE_VIDEO_MPEG, {{Video::Encoding, KMTVideoEncoding::Dvd}}},
        {"large.mkv", "small.flv", KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
         film(KMTContainer::Flv, KMTVideoEncoding::H263) + small},
        {"large.mkv", "small.wmv", KMT_PROFILETYPE_WINDOWSMEDIA_GENERIC, small},
    };
    Conversions conversions;
    for (const auto& row : cases)
        ASSERT_EQ(conversions.Add(folder.WidePath(row.source), row.profile, folder.WidePath(row.target), row.settings),
                  S_OK)
            << row.target;
    EXPECT_EQ(conversions.Run(), std::vector<std::string>(std::size(cases), "Finished"));
    for (const auto& row : cases)
    {
        SCOPED_TRACE(row.target);
        const std::array<int, 3> color = Film(folder.Path(row.target)).pictures.at(0).At(0.5, 0.5);
        for (size_t i = 0; i < 3; ++i)
            EXPECT_NEAR(color[i], Green[i], row.tolerance) << "channel " << i;
    }
    // Players of discs don't ask the file.
    EXPECT_EQ(AskAbout(folder.Path("dvd.mpg"), "stream=color_space -select_streams v"), "smpte170m");
}

TEST(Colors, AreThoseOfTheFilmInWhatIsLaidOverIt)
{
    const MediaFolder folder;
    // Grey has none of the three colours counted below, so whatever is counted comes from the
    // overlays.
    folder.Make("film.mkv", "-f lavfi -i color=gray:s=1280x720:r=5:d=1.4 -preset ultrafast -qp 4 -colorspace bt709");
    folder.Make("mark.png", "-f lavfi -i color=lime:s=8x8,format=rgb24 -frames:v 1");
    // The stream is a temporary, so the file is closed and complete when the statement ends.
    std::ofstream(folder.Path("text.srt")) << "1\n00:00:00,000 --> 00:00:02,000\n<font color=\"#E02030\">####</font>\n";
    MakeBoxSubtitles(folder);
    const std::vector<std::string> targets{"film.mp4", "film.mpg"};
    Conversions conversions;
    for (LONG file = 0; const std::string& target : targets)
    {
        const bool isMpeg = target == "film.mpg";
        ASSERT_EQ(conversions.Add(folder.WidePath("film.mkv"),
                                  isMpeg ? KMT_PROFILETYPE_VIDEO_MPEG : KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
                                  folder.WidePath(target),
                                  isMpeg ? Settings{{Video::Width, 1280}, {Video::Height, 720}}
                                         : FilmAsSource(KMTContainer::Mp4)),
                  S_OK);
        const auto mark = conversions.Option<IKMTranscoderOptionWatermark>(KMT_OPTION_WATERMARK, {file});
        CComPtr<IStream> picture;
        SHCreateStreamOnFileW(folder.WidePath("mark.png").c_str(), STGM_READ, &picture);
        mark->put_Bitmap(picture);
        mark->put_Position(1000, 0, 256, 144);
        mark->put_Enabled(VARIANT_TRUE);
        // The counter moves on here, after the watermark has used it, so both options belong to
        // the same conversion.
        const auto text = conversions.Option<IKMTranscoderOptionSubtitle>(KMT_OPTION_SUBTITLE, {file++});
        text->AddSubtitleFile(CComBSTR(folder.WidePath("text.srt")), 0, 0, 0, 0, 0);
        text->AddSubtitleFile(CComBSTR(folder.WidePath("box.idx")), 0, 0, 0, 0, 0);
        text->SetFontSize(250);
        text->SetSubtitleEnabled(VARIANT_TRUE);
    }
    EXPECT_EQ(conversions.Run(), std::vector<std::string>(targets.size(), "Finished"));
    for (const std::string& target : targets)
    {
        SCOPED_TRACE(target);
        const Film film(folder.Path(target));
        ASSERT_FALSE(film.pictures.empty());
        // The :: is needed, as Picture alone means the arguments at the top. The film ends at 1.4
        // s and the text at 2 s, so even the last picture shows it.
        const ::Picture& shown = film.pictures.back();
        // A tolerance of 4 for each channel is tight enough to notice a wrong matrix: pure green
        // laid over with BT.601 and read as BT.709 would have about 215 instead of 255.
        const auto isNear = [](const uint8_t* rgb, const std::array<int, 3>& color) {
            return std::equal(color.begin(), color.end(), rgb, [](int a, int b) { return std::abs(a - b) <= 4; });
        };
        int green = 0, red = 0, yellow = 0;
        for (size_t i = 0; i < shown.rgb.size(); i += 3)
        {
            green += isNear(&shown.rgb[i], {0, 255, 0});
            red += isNear(&shown.rgb[i], {0xE0, 0x20, 0x30});
            yellow += isNear(&shown.rgb[i], {255, 255, 0});
        }
        // The mark covers 256 * 144 = 36864 pixels; 35000 leaves room for blurred edges.
        EXPECT_GT(green, 250 * 140);
        EXPECT_GT(red, 5000);
        EXPECT_GT(yellow, 1500);
    }
}

// Containers have codes of their own for raw pictures, and some lie upside down.
TEST(Colors, StayInRawPictures)
{
    const MediaFolder folder;
    // The part before the dot is handed to ffmpeg as the pixel format, so a new case needs nothing
    // but a name.
    const std::vector<std::string> names{"yuv420p.avi", "yuv420p.mkv", "yuv422p.avi", "yuv444p.avi",
                                         "yuyv422.avi", "uyvy422.mov", "nv12.mkv",    "gray.mkv",
                                         "bgr24.avi",   "bgra.avi",    "rgb24.mov",   "argb.mov"};
    // The blue box fills the top left quarter, 32x24 of 64x48, and the rest is red.
    for (const std::string& name : names)
        folder.Make(name, "-f lavfi -i color=red:s=64x48:r=25:d=0.08,drawbox=w=32:h=24:c=blue:t=fill -pix_fmt " +
                              name.substr(0, name.find('.')) + " -c:v rawvideo");
    Conversions conversions;
    // Appending to the whole name keeps the targets of yuv420p.avi and yuv420p.mkv apart.
    for (const std::string& name : names)
        ASSERT_EQ(conversions.Add(folder.WidePath(name), KMT_PROFILETYPE_KAVODIGITAL_GENERIC,
                                  folder.WidePath(name + ".mp4"), FilmAsSource(KMTContainer::Mp4)),
                  S_OK);
    EXPECT_EQ(conversions.Run(), std::vector<std::string>(names.size(), "Finished"));
    for (const std::string& name : names)
    {
        SCOPED_TRACE(name);
        // The source as decoded is the measure rather than pure red and blue, since gray.mkv has
        // no colours to compare.
        const ::Picture source = Film(folder.Path(name)).pictures.at(0);
        const ::Picture result = Film(folder.Path(name + ".mp4")).pictures.at(0);
        // Blue, red, red. In a picture upside down blue would move to the third point, in a
        // mirrored one to the second.
        for (const auto& [x, y] : {std::pair{0.25, 0.25}, {0.75, 0.25}, {0.25, 0.75}})
        {
            for (size_t i = 0; i < 3; ++i)
                EXPECT_NEAR(result.At(x, y)[i], source.At(x, y)[i], 12) << "channel " << i;
        }
    }
}
} // namespace
