/*
 * Measures the pictures of a DVD's chapters and sums them up for each angle of each title.
 * AnalyseDvd builds Chapters, which collects the distinct chapters and runs Measure on each one,
 * decoding either all of it or, when fast, a few short stretches. Then it walks through titles,
 * angles and chapters again, looks up what was measured, and has Combine make one result for the
 * whole angle. Progress goes out through the checkpoint as a share between 0 and 1.
 */
#include "DvdAnalysis.h"

#include "DvdProgramme.h"
#include "Media/PictureAnalysis.h"
#include "Media/StreamDecoders.h"
#include "ProgrammeReader.h"

#include <algorithm>
#include <tuple>

namespace Discs
{
namespace
{
constexpr int Stretches = 3;
constexpr Ticks StretchLength = 2 * TicksPerSecond;

struct Measured
{
    VideoAnalysisResults results;
    Ticks length;
    bool isBlack;
};

// Progress is told in time that was read.
void PutPictures(const Programme& programme, Media::PictureAnalysis& analysis,
                 const std::function<void(Ticks)>& progress)
{
    // Reads only track 0, which must be the video.
    ProgrammeReader reader(programme, {0});
    Media::PictureDecoder decoder(reader.GetStream(0),
                                  [&](FramePtr picture, AVRational base) { return analysis.Put(picture.get(), base); });
    HRESULT hr = S_OK;
    for (PacketPtr packet; SUCCEEDED(hr) && (packet = reader.Read());)
    {
        // Times outside the programme are pulled to its ends. A packet without a time has a hugely
        // negative one in FFmpeg and so counts as 0.
        progress(std::clamp<Ticks>(packet->pts, 0, programme.GetLength()));
        hr = decoder.Put({std::move(packet), TickBase});
    }
    if (FAILED(hr) || FAILED(hr = decoder.End()))
        AtlThrow(hr);
}

// False where one of them has no picture, as behind a still, or can't be read.
bool PutStretches(const Programme& programme, Media::PictureAnalysis& analysis, const Checkpoint& checkpoint)
{
    const HRESULT hr = Guarded([&] {
        for (int i = 0; i < Stretches; ++i)
        {
            // The stretches lie around the middles of equal parts. For 60 seconds these are at 10,
            // 30 and 50, so 9 to 11, 29 to 31 and 49 to 51 are read.
            const Ticks middle = programme.GetLength() * (2 * i + 1) / (2 * Stretches);
            // Each cut starts from a fresh copy, because its times count from the start of the
            // whole chapter.
            Programme stretch = programme;
            stretch.Cut(middle - StretchLength / 2, middle + StretchLength / 2);
            PutPictures(stretch, analysis, [&](Ticks) { checkpoint(static_cast<double>(i) / Stretches); });
        }
        return S_OK;
    });
    // Only invalid data leads to false, and so to a full reading in Measure. Any other failure,
    // such as one thrown by the checkpoint, goes on to the caller.
    if (FAILED(hr) && hr != HRESULT_FROM_WIN32(ERROR_INVALID_DATA))
        AtlThrow(hr);
    return SUCCEEDED(hr);
}

std::optional<Measured> Measure(Programme programme, bool isFast, const Checkpoint& checkpoint)
{
    const Ticks length = programme.GetLength();
    if (length <= 0)
        return {};
    programme.Cut(0, length); // drops empty pieces
    Media::PictureAnalysis analysis(programme.tracks.front().frameRate);
    // Up to 6 seconds the stretches would cover the whole chapter anyway, so it is read in one go.
    if (!isFast || length <= Stretches * StretchLength || !PutStretches(programme, analysis, checkpoint))
        PutPictures(programme, analysis, [&](Ticks time) { checkpoint(static_cast<double>(time) / length); });
    // The null picture tells the analysis that no more will come, before its results are asked
    // for.
    if (const HRESULT hr = analysis.Put(nullptr, TickBase); FAILED(hr))
        AtlThrow(hr);
    if (analysis.Count() == 0)
        return {};
    return Measured{analysis.GetResults(), length, analysis.IsBlack()};
}

// The kind of pictures that is shown longest, and the bars that all have. Black chapters say nothing about either.
VideoAnalysisResults Combine(std::vector<Measured> chapters)
{
    // If all are black they stay, so at least one chapter is left for the maximum below. The
    // caller must pass at least one.
    if (!std::ranges::all_of(chapters, &Measured::isBlack))
        std::erase_if(chapters, [](const Measured& chapter) { return chapter.isBlack; });
    const auto kind = [](const Measured& chapter) {
        const VideoAnalysisResults& results = chapter.results; // with telecine, the first field changes all the time
        return std::tuple(results.Telecined, results.Interlaced, results.Interlaced && results.TopFieldFirst);
    };
    std::map<std::tuple<LONG, LONG, LONG>, Ticks> lengths;
    for (const Measured& chapter : chapters)
        lengths[kind(chapter)] += chapter.length;
    // Lengths are added up by kind: with 5 minutes progressive and 4 and 3 interlaced, interlaced
    // wins by 7 to 5. The first chapter of that kind supplies the results.
    VideoAnalysisResults all =
        std::ranges::max(chapters, {}, [&](const Measured& chapter) { return lengths[kind(chapter)]; }).results;
    using Results = VideoAnalysisResults;
    // The smallest margin wins, so that no chapter loses any of its picture: tops of 72 and 60
    // give 60.
    for (const Measured& chapter : chapters)
        for (const auto margin : {&Results::CropTop, &Results::CropLeft, &Results::CropRight, &Results::CropBottom})
            all.*margin = std::min(all.*margin, chapter.results.*margin);
    return all;
}

// Titles and angles often share chapters; each is measured once.
class Chapters
{
public:
    Chapters(const std::shared_ptr<const DvdDisc>& disc, bool isFast, const Checkpoint& checkpoint)
    {
        double total = 0, done = 0;
        // In fast mode each chapter counts the same; otherwise its length counts as well. The 1
        // keeps the total above 0 even for empty chapters.
        const auto effort = [&](const DvdCells& cells) { return 1.0 + (isFast ? 0 : GetLength(cells)); };
        for (const DvdTitle& title : disc->GetTitles())
            for (const std::vector<DvdCells>& angle : title.angles)
                for (const DvdCells& cells : angle)
                    if (m_chapters.try_emplace(GetKey(title, cells), Chapter{&cells}).second)
                        total += effort(cells);
        for (auto& [key, chapter] : m_chapters)
        {
            const double part = effort(*chapter.cells);
            checkpoint(done / total);
            // The chapter's own progress is scaled to its part of the whole. Halfway through the
            // second of four equal chapters, (1 + 0.5) / 4 gives 0.375.
            chapter.measured = Measure(GetProgramme(disc, *key.first, *chapter.cells), isFast,
                                       [&](double progress) { checkpoint((done + progress * part) / total); });
            done += part;
        }
    }
    const std::optional<Measured>& Get(const DvdTitle& title, const DvdCells& cells) const
    {
        return m_chapters.at(GetKey(title, cells)).measured;
    }

private:
    using Key = std::pair<const DvdTitleSet*, std::vector<uint32_t>>;
    struct Chapter
    {
        const DvdCells* cells;
        std::optional<Measured> measured = {};
    };
    // Chapters are the same when they play the same cells of the same title set. Cells of units 0
    // to 499 and 500 to 999 give 0, 499, 500, 999.
    static Key GetKey(const DvdTitle& title, const DvdCells& cells)
    {
        Key key{title.set, {}};
        for (const DvdCell& cell : cells)
            key.second.insert(key.second.end(), {cell.entry->firstUnit, cell.entry->lastUnit});
        return key;
    }

    std::map<Key, Chapter> m_chapters;
};
} // namespace

DvdResults AnalyseDvd(const std::shared_ptr<const DvdDisc>& disc, bool isFast, const Checkpoint& checkpoint)
{
    const Chapters chapters(disc, isFast, checkpoint);
    DvdResults results;
    for (const DvdTitle& title : disc->GetTitles())
    {
        for (int angle = 0; angle < std::ssize(title.angles); ++angle)
        {
            std::vector<Measured> all;
            // Chapters are numbered from 1 in the results, as 0 stands for the whole angle. Those
            // without a measurement get no entry.
            for (int i = 0; i < std::ssize(title.angles[angle]); ++i)
                if (const std::optional<Measured>& chapter = chapters.Get(title, title.angles[angle][i]))
                    results[{title.number, angle, i + 1}] = all.emplace_back(*chapter).results;
            if (!all.empty())
                results[{title.number, angle, 0}] = Combine(std::move(all));
        }
    }
    // Not one chapter had a picture that could be measured, so the disc counts as damaged.
    if (results.empty())
        ThrowDamaged();
    return results;
}
} // namespace Discs
