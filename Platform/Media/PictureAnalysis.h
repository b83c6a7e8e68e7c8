// Measures a film from its pictures: frame time, size, fields, telecine and black bars.
#pragma once

#include "PictureChain.h"

namespace Media
{
// Put pictures of any format in their order, as many as should count, and ask at any time. One thread at a time.
class PictureAnalysis
{
public:
    // Without a rate the frame time comes from the pictures' times.
    explicit PictureAnalysis(AVRational frameRate = {0, 1});

    // Null: the end. Each picture is measured when the next one, or the end, has come.
    HRESULT Put(const AVFrame* picture, AVRational timeBase);
    int Count() const { return m_count; } // of the pictures that were measured
    bool IsBlack() const { return IsRectEmpty(&m_content); }
    // Zeros without a picture. The bars are those that all pictures have, widened to whole colour samples.
    VideoAnalysisResults GetResults() const;

private:
    struct Tally
    {
        int topFirst = 0, bottomFirst = 0, progressive = 0; // pictures that look so
        int topRepeated = 0, bottomRepeated = 0;            // fields that are those of the picture before
    };
    void Measure(const AVFrame& picture);
    REFERENCE_TIME GetFrameTime() const;
    void JudgeFields(VideoAnalysisResults& results) const;
    void JudgeBars(VideoAnalysisResults& results) const;

    PictureChain m_chain;
    AVRational m_frameRate;
    int m_count = 0;
    int m_width = 0, m_height = 0;
    REFERENCE_TIME m_firstTime = NoMediaTime, m_lastTime = NoMediaTime;
    Tally m_tally;
    int m_pulledDown = 0;       // pictures that tell the player to show a field once more
    bool m_beginsOnTop = false; // the first of those
    RECT m_content{};           // around all that isn't black
};
} // namespace Media
