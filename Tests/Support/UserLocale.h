// A locale of another country, made for the test.
#pragma once

#include "Support/Tools.h"

#include <clocale>
#include <cstdlib>
#include <string>

// For as long as it lives, the process has it, as a client that takes over its user's settings.
class UserLocale
{
public:
    explicit UserLocale(const std::string& name) // such as "de_DE"
    {
        int status = 0;
        const std::string said =
            RunTool("localedef -i " + name + " -f UTF-8 " + m_folder.Path(name + ".UTF-8"), &status);
        EXPECT_EQ(status, 0) << said;
        setenv("LOCPATH", m_folder.Path().c_str(), 1);
        EXPECT_TRUE(setlocale(LC_ALL, (name + ".UTF-8").c_str())) << name;
    }
    ~UserLocale()
    {
        setlocale(LC_ALL, m_before.c_str());
        unsetenv("LOCPATH");
    }
    UserLocale(const UserLocale&) = delete;
    UserLocale& operator=(const UserLocale&) = delete;

private:
    const TempFolder m_folder;
    const std::string m_before = setlocale(LC_ALL, nullptr);
};
