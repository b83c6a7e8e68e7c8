// The command line.
#pragma once

#include <optional>
#include <string>
#include <vector>

struct Arguments
{
    std::wstring input, output;
    std::vector<std::wstring> settings;
    std::optional<std::pair<double, double>> range; // seconds
    bool wantsHelp = false;                         // nothing else counts then
};

extern const char Usage[], Examples[];

Arguments Parse(int count, char** values);
