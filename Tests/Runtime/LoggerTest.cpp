/*
 * Exercises the logging macros, the logger API of a thread and the log file, and compares what
 * arrives word for word. The logger tests mostly create a RecordingLogger, run code on a new
 * thread through OnNewThread, and then read the lines, profiles, variables or dumps that its
 * service kept. The new thread matters: a thread looks for a logger once and keeps the answer, so
 * the recorder has to exist before the thread's first log call. The log file tests go through a
 * registry value instead, in a registry of their own set by PlatformSettingsScope.
 */
#include "Runtime/KMRuntimeLogger.h"
#include "Runtime/LogToFile.h"
#include "Runtime/WatchedVariable.h"
#include "Support/RecordingLogger.h"
#include "Support/TempFolder.h"

#include <PlatformSettings.h>

#include <fstream>
#include <stdexcept>

using namespace KMRuntimeLogger;
using Strings = std::vector<std::wstring>;

// Declared here because the tests call it, while its body has to stand behind the #line mark at
// the end.
static void LogFromToolkit();

namespace
{
// Runs the check macros one after another, so that arguments can be chosen to pass the earlier
// checks and fail at a given one. The macros log their arguments as source text, so renaming a
// parameter or rewriting an expression here changes the messages that ChecksReturnAndSayWhatFailed
// expects.
struct Checked
{
    HRESULT Call(const Checked* pGraph, Checked** ppNewPin, size_t pins, HRESULT result)
    {
        KM_CHECK_POINTER(pGraph);
        // Besides refusing null, this clears the caller's pointer, so a later failure can't leave
        // an old value in it.
        KM_CHECK_RETVAL(ppNewPin);
        KM_CHECK_CONDITION(pins > 0, E_INVALIDARG);
        KM_CHECK_CALL(Echo(result, L"text"));
        // Hands its value on and logs it if it is a failure: S_OK for result becomes E_ABORT,
        // which gets a line of its own.
        return KM_EXPRESSION(result == S_OK ? E_ABORT : S_OK);
    }
    static HRESULT Echo(HRESULT result, const wchar_t*) { return result; }
};

// Some formats are classes, others are rows that have a class of their own in the log.
struct Format
{
    virtual ~Format() = default;
    // typeid gives the class of the actual object, not Format, because the type is polymorphic. A
    // format that is a mere row overrides this and gives a class name as text.
    virtual Location Place(const Location& location) const { return location.Of(typeid(*this)); }

    HRESULT Create(HRESULT result) const
    {
        // Taken here and not in Place, so that line and method are those of Create; Place changes
        // the class alone.
        const Location location = Place(Location::current());
        // Logs on entry and on exit. Create therefore leaves two lines when it succeeds and three
        // when Finish fails in between.
        KM_TRACE_SCOPE(location);
        return Finish(result, location);
    }
    // A default argument is evaluated where the call stands, so without a location the line names
    // the caller and not Finish.
    static HRESULT Finish(HRESULT result, const Location& location = Location::current())
    {
        KM_CHECK_CALL_AT(location, result);
        return S_OK;
    }
};
// The dynamic type is then Wrapped<Format>, yet the log is expected to say Format::Create: the
// wrapper must not show.
template <class Base> struct Wrapped : Base // as COM objects are
{
};
struct FormatOfTable : Format
{
    // The leading C belongs to the class name; the file expected in the log is called the same
    // without it.
    Location Place(const Location& location) const override { return location.Of(L"CKMTEncoderGraphFactoryMp3Hd"); }
};

// Return type and parameter put angle brackets and commas into the full signature. The log has to
// cut all this down to LogFromTemplate.
template <class T> std::vector<T> LogFromTemplate(const std::map<T, T>&)
{
    KM_LOG(Warning, L"template");
    return {};
}
} // namespace

TEST(Logger, ChecksReturnAndSayWhatFailed)
{
    RecordingLogger logger;
    Checked graph, *pin = &graph;
    logger.OnNewThread([&] {
        // Five calls, each getting one check further than the call before, and each leaving one
        // line.
        EXPECT_EQ(graph.Call(nullptr, &pin, 1, S_OK), E_POINTER);
        EXPECT_EQ(graph.Call(&graph, nullptr, 1, S_OK), E_POINTER);
        EXPECT_EQ(graph.Call(&graph, &pin, 0, S_OK), E_INVALIDARG);
        // The pin pointed to graph until the third call, which cleared it before it failed on the
        // number of pins.
        EXPECT_EQ(pin, nullptr);
        EXPECT_EQ(graph.Call(&graph, &pin, 1, E_FAIL), E_FAIL);
        EXPECT_EQ(graph.Call(&graph, &pin, 1, S_OK), E_ABORT);
    });
    // The call and the expression appear as they are written in Checked::Call, with the macros'
    // arguments unexpanded. E_FAIL is 0x80004005 and E_ABORT is 0x80004004.
    EXPECT_EQ(logger.Messages(), (Strings{
                                     L"ERROR: pointer pGraph is null",
                                     L"ERROR: retval pointer ppNewPin is null",
                                     L"ERROR: pins > 0 is false",
                                     L"ERROR: hr=0x80004005 (\"Unspecified error\"), from call Echo(result, L\"text\")",
                                     L"ERROR: hr=0x80004004 (\"" + HResultToString(E_ABORT) +
                                         L"\"), from expression result == S_OK ? E_ABORT : S_OK",
                                 }));
    for (const LogLine& line : logger.service->lines)
    {
        // Failed checks count as errors, one above the 2 that a warning gets in
        // LinesNameTheirPlace.
        EXPECT_EQ(line.severity, 3);
        EXPECT_EQ(line.category, L"KMTTranscoder");
        EXPECT_EQ(line.function, L"Checked::Call");
    }
}

TEST(Logger, LinesNameTheirPlace)
{
    RecordingLogger logger;
    logger.OnNewThread([] {
        LogFromTemplate<int>({});
        // Strings of three kinds go to %s without a conversion at the call; TextOrNull turns the
        // null pointer into the visible text <null>.
        [] { KM_LOG(Info, L"%s %s %s", std::wstring(L"a"), CComBSTR(L"b"), TextOrNull(nullptr)); }();
        LogFromToolkit();
    });
    ASSERT_EQ(logger.service->lines.size(), 3u);
    EXPECT_EQ(logger.service->lines[0].function, L"LogFromTemplate");
    EXPECT_EQ(logger.service->lines[0].file, L"Runtime\\LoggerTest");
    EXPECT_EQ(logger.service->lines[0].severity, 2);
    EXPECT_EQ(logger.service->lines[1].message, L"a b <null>");
    // Category and file both follow from the path set by #line at the end:
    // Helper/DirectShowHelper.cpp is logged without its folder, whereas this file keeps Runtime in
    // front.
    EXPECT_EQ(logger.service->lines[2].category, L"KMPCHelper");
    EXPECT_EQ(logger.service->lines[2].file, L"DirectShowHelper");
}

TEST(Logger, ALocationIsPassedOn)
{
    RecordingLogger logger;
    logger.OnNewThread([] {
        // Three lines: scope entered, call failed, scope left. The successful Create below adds
        // two and the bare Finish one, which makes the six places.
        FormatOfTable().Create(E_FAIL);
        Wrapped<Format>().Create(S_OK);
        Format::Finish(E_FAIL);
    });
    std::vector<std::pair<std::wstring, std::wstring>> places;
    for (const LogLine& line : logger.service->lines)
        places.emplace_back(line.file, line.function);
    const std::pair<std::wstring, std::wstring> mp3Hd{L"GraphBuilders\\Encode\\KMTEncoderGraphFactoryMp3Hd",
                                                      L"CKMTEncoderGraphFactoryMp3Hd::Create"},
        other{L"Runtime\\LoggerTest", L"Format::Create"};
    ASSERT_EQ(places.size(), 6u);
    EXPECT_EQ(std::vector(places.begin(), places.begin() + 5), (std::vector{mp3Hd, mp3Hd, mp3Hd, other, other}));
    EXPECT_EQ(places[5].first, L"Runtime\\LoggerTest");
    // The call stands in a lambda inside the test's body, and the lambda itself leaves no trace in
    // the name.
    EXPECT_TRUE(places[5].second.ends_with(L"TestBody")) << "the caller's";
}

TEST(Logger, ClassIdsAreLoggedByTheirClass)
{
    // The name counts here, not the value: the log turns CLSID_Missing in the call's text into
    // __uuidof(Missing).
    constexpr CLSID CLSID_Missing = GUID_NULL;
    RecordingLogger logger;
    logger.OnNewThread([&] {
        CComPtr<IUnknown> pObject;
        EXPECT_TRUE(FAILED(KM_CALL(pObject.CoCreateInstance(CLSID_Missing))));
        // Here the name is followed by a comma instead of the closing bracket, and the rest of the
        // arguments must survive the replacement.
        EXPECT_TRUE(FAILED(KM_CALL(pObject.CoCreateInstance(CLSID_Missing, nullptr))));
    });
    const Strings messages = logger.Messages();
    ASSERT_EQ(messages.size(), 2u);
    EXPECT_TRUE(messages[0].ends_with(L"from call pObject.CoCreateInstance(__uuidof(Missing))"));
    EXPECT_TRUE(messages[1].ends_with(L"from call pObject.CoCreateInstance(__uuidof(Missing), nullptr)"));
}

TEST(Logger, WithoutListenerNothingIsFormatted)
{
    RecordingLogger::OnNewThread([] {
        bool formatted = false;
        // The assignment is an argument, so the flag would turn true if the macro evaluated its
        // arguments without a listener.
        KM_LOG(Info, L"%d", formatted = true);
        EXPECT_FALSE(formatted);
        EXPECT_FALSE(IsLoggerAvailable());
        // This logger comes too late for the running thread, which has already looked and found
        // none.
        RecordingLogger late;
        EXPECT_FALSE(IsLoggerAvailable()) << "a thread looks once";
    });
}

TEST(Logger, NoExceptionLeavesASite)
{
    RecordingLogger logger;
    const auto fail = []() -> int { throw std::runtime_error("no text"); };
    // The exception is thrown while the arguments are evaluated. The macro swallows it and drops
    // the whole line instead of logging half of it.
    logger.OnNewThread([&] { KM_LOG(Info, L"%d", fail()); });
    EXPECT_TRUE(logger.service->lines.empty());
}

TEST(Logger, ScopesLogTheirEnd)
{
    RecordingLogger logger;
    logger.OnNewThread([] {
        HRESULT hr = S_OK;
        {
            KM_TRACE_SCOPE(Severity::Info, L"Working");
            // Keeps the address, not the value, and reads hr when the scope ends. That is how the
            // E_FAIL assigned below is seen.
            KM_HRESULT_SCOPE(&hr, L"named");
            KM_HRESULT_SCOPE(&hr);
            hr = E_FAIL;
        }
        // The variable holds a failure on entry already, so leaving this scope adds no message:
        // only a change to failure counts.
        KM_HRESULT_SCOPE(&hr); // failed before
    });
    const Strings messages = logger.Messages();
    // Scopes end in reverse order, so the unnamed one reports before the named one and the trace
    // scope comes last.
    ASSERT_EQ(messages.size(), 4u);
    EXPECT_EQ(messages[0], L"Working");
    EXPECT_TRUE(messages[1].ends_with(L" failed on exit scope: HRESULT 0x80004005 (\"Unspecified error\")"));
    EXPECT_TRUE(messages[2].ends_with(L" failed on exit scope (named): HRESULT 0x80004005 (\"Unspecified error\")"));
    EXPECT_TRUE(messages[3].starts_with(L"Working LEAVING... TIME:   0.0")) << "eight places, four decimals";
    // The last decimals vary from run to run, so the full length is compared and not the digits.
    EXPECT_EQ(messages[3].size(), std::wstring_view(L"Working LEAVING... TIME:   0.0000").size());
}

TEST(Logger, StatisticsComeMoreAndMoreRarely)
{
    // Statistics belong to the place in the source, hence two lambdas: each has a place of its
    // own, however often it is called.
    const auto profiled = [] { KM_PROFILE_SCOPE(L"place"); };
    const auto reachedBefore = [] { KM_PROFILE_SCOPE(L"first reached without a logger"); };
    // The first pass happens without a logger. The place stays silent from then on, even when it
    // is reached again with one, so it is absent from the expected list.
    RecordingLogger::OnNewThread(reachedBefore);
    RecordingLogger logger;
    RecordingLogger::OnNewThread([&] {
        reachedBefore();
        for (int i = 0; i < 12; ++i)
            profiled();
    });
    std::vector<std::pair<std::wstring, ULONGLONG>> expected;
    // The gap between reports grows by one: 1, then 2, 4, 7 and 11. Twelve passes thus give five
    // reports.
    for (const ULONGLONG exits : {1, 2, 4, 7, 11})
        expected.emplace_back(L"place", exits);
    EXPECT_EQ(logger.service->profiles, expected);
}

TEST(Logger, WatchedVariablesReportChanges)
{
    RecordingLogger logger;
    logger.OnNewThread([] {
        CObjectLifetime lifetime(nullptr, L"CSink");
        CRuntimeLoggerWatchedVariable<bool> flag(false, L"m_bFlag", Severity::Info, L"KMTTranscoder", nullptr,
                                                 L"CSink");
        // Assigning the value it already has reports nothing, as does adding 0 further down.
        flag = false;
        flag = true;
        // Without a class name the part before the dot stays empty.
        CRuntimeLoggerWatchedVariable<LONGLONG> size(5, L"m_llSize", Severity::Info, L"KMTTranscoder", nullptr,
                                                     nullptr);
        size += 0;
        size += 5;
    });
    // The initial value is reported on construction, 5 + 5 as 0xA / 10, and the ends follow in
    // reverse order of declaration with the last value and "gone".
    EXPECT_EQ(logger.service->variables, (Strings{
                                             L"CSink.=0x00000000 / 0",
                                             L"CSink.m_bFlag=false",
                                             L"CSink.m_bFlag=true",
                                             L".m_llSize=0x0000000000000005 / 5",
                                             L".m_llSize=0x000000000000000A / 10",
                                             L".m_llSize=0x000000000000000A / 10 gone",
                                             L"CSink.m_bFlag=true gone",
                                             L"CSink.=0x00000000 / 0 gone",
                                         }));
}

TEST(Logger, AsksOnceForARememberedAnswer)
{
    RecordingLogger logger;
    logger.OnNewThread([] {
        // The place and the default answer 7 are the same for all questions, so just the text and
        // the wish to remember can make a difference.
        const auto ask = [](const wchar_t* question, bool remember) {
            return GetThreadLoggerAPI()->AskQuestion(Severity::Error, L"c", L"f", 1, L"F", question, nullptr, 7,
                                                     remember);
        };
        EXPECT_EQ(ask(L"first", true), 1);
        // The recorder's answers go up by one with each question that reaches it, so a second 1
        // means that the remembered answer was used.
        EXPECT_EQ(ask(L"first", true), 1);
        EXPECT_EQ(ask(L"second", true), 2);
        // Without the wish to remember the question is asked again, although an answer to the same
        // text is stored.
        EXPECT_EQ(ask(L"first", false), 3);
        GetThreadLoggerAPI()->LogWithDump(Severity::Critical, L"c", L"f", 1, L"F", L"dump", 0);
    });
    ASSERT_EQ(logger.service->dumps.size(), 1u);
    EXPECT_NE(logger.service->dumps[0].thread, 0);
}

TEST(Logger, LinesStandInForQuestionsAndDumps)
{
    RecordingLogger logger;
    // The service now takes nothing but lines, so questions and dumps have to be turned into
    // lines.
    logger.service->onlyLines = true;
    logger.OnNewThread([] {
        IKMRuntimeLoggerAPI& api = *GetThreadLoggerAPI();
        // Nobody can answer, so the default 7 comes back, and the null question is logged as
        // <null>.
        EXPECT_EQ(api.AskQuestion(Severity::Error, L"c", L"f", 1, L"F", nullptr, nullptr, 7, true), 7);
        api.LogWithDump(Severity::Critical, L"c", L"f", 1, L"F", L"Crash", 5);
    });
    EXPECT_EQ(logger.Messages(), (Strings{L"Cannot ask question: <null>", L"Crash <a dump could not be created>"}));
    // The thread number handed in is kept, unlike the 0 in the test before, which was replaced.
    EXPECT_EQ(logger.service->lines.back().thread, 5);
}

TEST(Logger, TextsOfValues)
{
    enum class State : LONG
    {
        // Enumerations are logged as their bytes in memory order, lowest first: 0x04030201 gives
        // 01 02 03 04.
        Odd = 0x04030201
    };
    // A typed null pointer is logged as <null>, while a null text is logged as an empty one.
    const int* nothing = nullptr;
    const std::pair<std::wstring, const wchar_t*> cases[] = {
        {ToLogString(LONG(-1)), L"0xFFFFFFFF / -1"},
        {ToLogString(ULONG(0xFFFFFFFF)), L"0xFFFFFFFF / 4294967295"},
        {ToLogString(Strings(3).size()), L"0x00000003 / 3"},
        {ToLogString(LONGLONG(-2)), L"0xFFFFFFFFFFFFFFFE / -2"},
        {ToLogString(true), L"true"},
        {ToLogString(nothing), L"<null>"},
        {ToLogString(static_cast<const wchar_t*>(nullptr)), L""},
        {ToLogString(State::Odd), L"01 02 03 04"},
        {ToLogString(GUID_NULL), L"{00000000-0000-0000-0000-000000000000}"},
        {HResultToString(E_INVALIDARG), L"The parameter is incorrect."},
        {HResultToString(MakeHResult(0x8ABCDEF0)), L"8ABCDEF0 <no error message>"},
        {CDShowEventDescriptions().GetDescription(1), L"0x00000001 / 1 (EC_COMPLETE)"},
        {CHresultEventDescriptions().GetDescription(E_FAIL), L"Unspecified error (E_FAIL (Generic error))"},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(text, expected);

    RecordingLogger logger;
    // Code 77, 0x4D, has no entry. Asking for it still works but leaves a line about the gap.
    logger.OnNewThread([] { CDShowEventDescriptions().GetDescription(77); });
    EXPECT_EQ(logger.Messages(), (Strings{L"Missing Description for DirectShowEventCode: 0x0000004D / 77"}));
}

TEST(Logger, DescribesTheSystem)
{
    struct Case
    {
        DWORD major, minor;
        BYTE product;
        WORD suite, architecture;
        int metric;
        const wchar_t* name;
    };
    // Rows pair neighbours that are easily confused. Version 5.2 is a client for product 1 and a
    // server for product 3, and the suite mask makes it Home Server even though the R2 metric is
    // set too. An unknown version is given by its number, without the bits.
    const Case cases[] = {
        {5, 1, 1, 0, 0, SM_MEDIACENTER, L"Windows XP MCE (32bit)"},
        {5, 2, 1, 0, 9, 0, L"Windows XP Professional x64 Edition (64bit)"},
        {5, 2, 3, 0x8000, 0, SM_SERVERR2, L"Windows Home Server (32bit)"},
        {5, 2, 3, 0, 9, SM_SERVERR2, L"Windows Server 2003 R2 (64bit)"},
        {6, 0, 1, 0, 9, 0, L"Windows Vista (64bit)"},
        {6, 1, 3, 0, 9, 0, L"Windows Server 2008 R2 (64bit)"},
        {10, 0, 1, 0, 5, 0, L"Unknown (10.0)"},
    };
    for (const Case& row : cases)
    {
        PlatformSettingsScope settings([&](PlatformSettings& system) {
            system.version.dwMajorVersion = row.major;
            system.version.dwMinorVersion = row.minor;
            system.version.wProductType = row.product;
            system.version.wSuiteMask = row.suite;
            system.processorArchitecture = row.architecture;
            system.systemMetrics = {{row.metric, 1}};
        });
        RecordingLogger logger;
        logger.OnNewThread([] { LogProcessEnvironment(L"category"); });
        ASSERT_EQ(logger.service->lines.size(), 7u);
        // The system's name stands in the fourth of the seven lines, behind a label padded to a
        // fixed width.
        EXPECT_EQ(logger.service->lines[3].message, std::wstring(L"Current OS:                ") + row.name);
        EXPECT_EQ(logger.service->lines[3].category, L"category");
    }
}

namespace
{
// Writes to the registry in force, so call it inside a PlatformSettingsScope that names a registry
// file. It returns void because ASSERT_EQ needs that.
void SetLogFile(DWORD type, const std::wstring& path)
{
    HKEY key = nullptr;
    ASSERT_EQ(RegCreateKeyExW(HKEY_LOCAL_MACHINE, L"SOFTWARE\\Kavo\\KMRuntimeLogger", 0, nullptr, 0, KEY_WRITE, nullptr,
                              &key, nullptr),
              0);
    // The size is in bytes and includes the final null: five characters give 6 * sizeof(wchar_t).
    RegSetValueExW(key, L"LogFile", 0, type, reinterpret_cast<const BYTE*>(path.c_str()),
                   static_cast<DWORD>((path.size() + 1) * sizeof(wchar_t)));
    RegCloseKey(key);
}
} // namespace

TEST(LogFile, KeepsWholeLinesOfAllThreads)
{
    const TempFolder folder;
    PlatformSettingsScope settings([&](PlatformSettings& system) { system.registryFile = folder / L"registry"; });
    const std::wstring path = folder / L"ü.log";
    SetLogFile(REG_SZ, path);
    // The temporary stream is closed at the end of this statement, before the log opens the file.
    // The line must survive, which shows that the log appends.
    std::ofstream(Utf8FromWide(path)) << "earlier\n";
    {
        CLogToFile file;
        ASSERT_TRUE(file.IsOpen());
        std::vector<std::thread> threads;
        // The number is copied into each thread and serves as its TID, so the threads write four
        // different lines.
        for (LONG thread = 0; thread < 4; ++thread)
            threads.emplace_back([&file, thread] {
                for (int i = 0; i < 200; ++i)
                    file.Log(3, CComBSTR(L"KMTTranscoder"), 1, thread, CComBSTR(L"Dir\\File"), 12, CComBSTR(L"C::F"),
                             CComBSTR(L"größer"));
            });
        // All threads must have ended before the block closes the file they share.
        for (std::thread& thread : threads)
            thread.join();
    }
    std::ifstream log(Utf8FromWide(path));
    std::string line;
    std::getline(log, line);
    EXPECT_EQ(line, "earlier");
    // Counts equal lines. A torn or mixed line would become a key of its own, so four keys with
    // 200 for one thread show that lines stay whole.
    std::map<std::string, int> counts;
    while (std::getline(log, line))
        ++counts[line];
    ASSERT_EQ(counts.size(), 4u);
    EXPECT_EQ(counts["SEV: 3, CAT: KMTTranscoder, PID: 1, TID: 2, FILE: Dir\\File, LINE: 12, FUNC: C::F, MSG: größer"],
              200);
}

TEST(LogFile, OnlyAPlainTextNamesIt)
{
    const TempFolder folder;
    PlatformSettingsScope settings([&](PlatformSettings& system) { system.registryFile = folder / L"registry"; });
    EXPECT_FALSE(CLogToFile().IsOpen());
    // The path itself would do; it is the type of the value that is refused.
    SetLogFile(REG_EXPAND_SZ, folder / L"a.log");
    EXPECT_FALSE(CLogToFile().IsOpen());
    SetLogFile(REG_SZ, L"");
    EXPECT_FALSE(CLogToFile().IsOpen());
    // The folder of this path doesn't exist, and the log doesn't create it.
    SetLogFile(REG_SZ, folder / L"missing/a.log");
    EXPECT_FALSE(CLogToFile().IsOpen());
}

// At the end: what follows the mark counts as another file.
#line 1 "Helper/DirectShowHelper.cpp"
// Stays local to this file, since the declaration at the top is static.
void LogFromToolkit()
{
    KM_LOG(Info, L"toolkit");
}
