// Starting programs: real ones as children, built-in ones on a thread of this process.
#include "Handles.h"
#include "Paths.h"

#include <BuiltInModules.h>

#include <algorithm>
#include <cerrno>
#include <fstream>
#include <iterator>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

namespace
{
class Process final : public EndingObject
{
};

struct Program
{
    std::wstring name;
    ProgramMain main;
};

struct Programs
{
    std::mutex mutex;
    std::vector<Program> all;
};

Programs& BuiltIn()
{
    static Programs& programs = *new Programs;
    return programs;
}

ProgramMain FindProgram(const std::wstring& path)
{
    const std::wstring name = path.substr(path.find_last_of(L"\\/") + 1);
    Programs& programs = BuiltIn();
    const std::lock_guard lock(programs.mutex);
    for (auto program = programs.all.rbegin(); program != programs.all.rend(); ++program)
        if (_wcsicmp(program->name.c_str(), name.c_str()) == 0)
            return program->main;
    return {};
}

// Words are separated by blanks; quotation marks hold blanks together, \" is a quotation mark.
std::vector<std::string> SplitCommandLine(const std::wstring& line)
{
    std::vector<std::string> words;
    std::wstring word;
    bool inWord = false, quoted = false;
    for (size_t i = 0; i < line.size(); ++i)
    {
        const wchar_t c = line[i];
        if (!quoted && (c == ' ' || c == '\t'))
        {
            if (inWord)
                words.push_back(Utf8FromWide(word));
            word.clear();
            inWord = false;
            continue;
        }
        inWord = true;
        if (c == '\\' && i + 1 < line.size() && line[i + 1] == '"')
            word += line[++i];
        else if (c == '"')
            quoted = !quoted;
        else
            word += c;
    }
    if (inWord)
        words.push_back(Utf8FromWide(word));
    return words;
}

// A bare name stands beside this program or on the search path, never in the working folder.
std::string FindExecutable(const std::string& program)
{
    if (program.find('/') != std::string::npos)
        return access(program.c_str(), F_OK) == 0 ? program : std::string();
    const std::string own = Utf8FromWide(GetModuleFileName(nullptr));
    std::string folders = own.substr(0, own.rfind('/'));
    if (const char* path = getenv("PATH"))
        (folders += ':') += path;
    for (size_t start = 0; start < folders.size();)
    {
        const size_t end = std::min(folders.find(':', start), folders.size());
        const std::string candidate = folders.substr(start, end - start) + "/" + program;
        if (end > start && access(candidate.c_str(), X_OK) == 0)
            return candidate;
        start = end + 1;
    }
    return {};
}

int Spawn(const std::string& executable, const std::vector<std::string>& words, const std::string& folder, pid_t* child)
{
    std::vector<char*> arguments;
    for (const std::string& word : words)
        arguments.push_back(const_cast<char*>(word.c_str()));
    arguments.push_back(nullptr);
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    if (!folder.empty())
        posix_spawn_file_actions_addchdir_np(&actions, folder.c_str());
    const int error = posix_spawn(child, executable.c_str(), &actions, nullptr, arguments.data(), environ);
    posix_spawn_file_actions_destroy(&actions);
    return error;
}
} // namespace

ProgramRegistration::ProgramRegistration(std::wstring name, ProgramMain main) : m_name(std::move(name))
{
    Programs& programs = BuiltIn();
    const std::lock_guard lock(programs.mutex);
    programs.all.push_back({m_name, std::move(main)});
}

ProgramRegistration::~ProgramRegistration()
{
    Programs& programs = BuiltIn();
    const std::lock_guard lock(programs.mutex);
    const auto found = std::find_if(programs.all.rbegin(), programs.all.rend(),
                                    [this](const auto& program) { return program.name == m_name; });
    programs.all.erase(std::prev(found.base()));
}

BOOL CreateProcessW(LPCWSTR application, LPWSTR commandLine, void* processSecurity, void* threadSecurity, BOOL inherit,
                    DWORD flags, void* environment, LPCWSTR folder, STARTUPINFOW* startup, PROCESS_INFORMATION* process)
{
    const std::wstring line = commandLine ? commandLine : application ? application : L"";
    const std::vector<std::string> words = SplitCommandLine(line);
    if (words.empty() || !process || environment)
    {
        SetLastError(ERROR_INVALID_PARAMETER);
        return FALSE;
    }
    *process = {};
    const std::string program = application ? Utf8FromWide(application) : words[0];
    const std::string executable = FindExecutable(program);
    const auto object = std::make_shared<Process>();
    DWORD id = GetCurrentProcessId();
    bool started;
    if (!executable.empty())
    {
        pid_t child = 0;
        if (const int error = Spawn(executable, words, folder ? NativePath(folder) : std::string(), &child))
        {
            SetLastError(ErrorFromErrno(error));
            return FALSE;
        }
        id = static_cast<DWORD>(child);
        started = StartThread([object, child] {
            int status = 0;
            while (waitpid(child, &status, 0) < 0 && errno == EINTR)
                ;
            object->End(static_cast<DWORD>(WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status)));
        });
    }
    else if (const ProgramMain main = FindProgram(WideFromUtf8(program)))
        started = StartThread([object, main, line] {
            const DWORD code = main(line);
            AbandonMutexes();
            object->End(code);
        });
    else
    {
        SetLastError(ERROR_FILE_NOT_FOUND);
        return FALSE;
    }
    if (!started)
        return FALSE;
    *process = {AddHandle(object), AddHandle(object), id, id};
    return TRUE;
}

BOOL GetExitCodeProcess(HANDLE process, DWORD* code)
{
    const auto object = ObjectOf<Process>(process);
    if (!object || !code)
        return FALSE;
    *code = object->ExitCode();
    return TRUE;
}

HANDLE GetCurrentProcess()
{
    return reinterpret_cast<HANDLE>(static_cast<intptr_t>(-1));
}

DWORD GetCurrentProcessId()
{
    return static_cast<DWORD>(getpid());
}

LPCWSTR GetCommandLineW()
{
    static const std::wstring& line = *new std::wstring([] {
        std::ifstream file("/proc/self/cmdline", std::ios::binary);
        std::wstring joined;
        for (std::string argument; std::getline(file, argument, '\0');)
        {
            const bool quoted = argument.empty() || argument.find_first_of(" \t") != std::string::npos;
            joined += joined.empty() ? L"" : L" ";
            joined += quoted ? L'"' + WideFromUtf8(argument) + L'"' : WideFromUtf8(argument);
        }
        return joined;
    }());
    return line.c_str();
}
