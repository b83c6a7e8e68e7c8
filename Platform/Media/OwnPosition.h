// A transform that holds much back says itself how far it is; else its output tells the position of the source.
#pragma once

#include <dshow.h>

#include <optional>

class OwnPosition
{
public:
    // In source time; any thread. None: that of the source will do.
    virtual std::optional<REFERENCE_TIME> GetOwnPosition() const = 0;

protected:
    ~OwnPosition() = default;
};
