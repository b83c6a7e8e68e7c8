// Other programs make the files that tests begin with, and judge what comes out.
#pragma once

#include "Support/TempFolder.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <string>

#include <sys/wait.h>

// What a shell command prints, with the complaints of its last program. If that one is missing, the test fails.
inline std::string RunTool(const std::string& command, int* exitStatus = nullptr)
{
    constexpr int notFound = 127;
    std::string out;
    FILE* const pipe = popen((command + " 2>&1").c_str(), "r");
    char buffer[65536];
    for (size_t read; pipe && (read = fread(buffer, 1, sizeof(buffer), pipe)) > 0;)
        out.append(buffer, read);
    const int end = pipe ? pclose(pipe) : -1, status = WIFEXITED(end) ? WEXITSTATUS(end) : -1;
    EXPECT_NE(status, notFound) << command << ": " << out;
    if (exitStatus)
        *exitStatus = status;
    return out;
}
inline void ExpectSuccess(const std::string& command)
{
    int status = 0;
    const std::string said = RunTool(command, &status);
    EXPECT_EQ(status, 0) << command << ": " << said;
}

class MediaFolder : public TempFolder
{
public:
    // arguments: of ffmpeg, without the name of the result.
    std::string Make(const std::string& name, const std::string& arguments) const
    {
        ExpectSuccess("ffmpeg -nostdin -v error -y " + arguments + " '" + Path(name) + "'");
        return Path(name);
    }
};

// The sound of a file as plain samples, or what the tool had to say against it.
inline std::string DecodeSound(const std::string& path, const std::string& format = "s16le",
                               const std::string& more = "")
{
    return RunTool("ffmpeg -nostdin -v error -i '" + path + "' -vn " + more + " -f " + format + " -");
}
inline double SecondsOfSound(const std::string& path)
{
    return static_cast<double>(DecodeSound(path, "u8", "-ac 1 -ar 8000").size()) / 8000;
}
// "44100,2" for entries "stream=sample_rate,channels"
inline std::string AskAbout(const std::string& path, const std::string& entries)
{
    std::string text = RunTool("ffprobe -v error -of csv=p=0 -show_entries " + entries + " '" + path + "'");
    while (!text.empty() && (text.back() == '\n' || text.back() == ','))
        text.pop_back();
    return text;
}
