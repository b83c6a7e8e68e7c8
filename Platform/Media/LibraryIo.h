// libavformat's reading and writing over our own bytes.
#pragma once

#include "Media/mediafilters.h"

// What a context reads from or writes to. Results as the library's: a count or position, or AVERROR.
struct IoSource : IoState
{
    virtual int Read(uint8_t*, int) { return AVERROR(ENOSYS); }
    virtual int Write(const uint8_t*, int) { return AVERROR(ENOSYS); }
    virtual int64_t Seek(int64_t position) = 0; // from the start
    virtual int64_t GetSize() { return AVERROR(ENOSYS); }

    int64_t position = 0;
};
// May throw.
IoPtr OpenIo(std::unique_ptr<IoSource> source, bool writes, bool seekable);
