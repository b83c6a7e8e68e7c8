// What the log calls a place in the sources.
#include "Runtime/KMRuntimeLogger.h"

#include <cxxabi.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <string_view>

namespace
{
// The log's category and file for code that it knows under other names than the tree. A file without a row is called
// by its path without top folder and extension.
struct FolderCategory
{
    // This is a prefix of the path below the source root. Its closing slash keeps "Helper/" from
    // fitting a folder whose name merely begins with Helper.
    std::string_view folder;
    const wchar_t* category;
};
constexpr FolderCategory FolderCategories[] = {
    {"Helper/", L"KMPCHelper"},
    {"DirectShowFilter/", L"KMPCHelper"},
    {"KMTTranscoder/ATCPatcher/", L"ATCPatcher"},
    {"KMTTranscoder/TransportStreamConverter/", L"TransportStreamConverter"},
};

// The rows name a namespace, a class or a method, so they hold wherever its code moves. The first that fits counts.
struct LoggedName
{
    std::wstring_view code;
    const wchar_t* file;
    // A row without a third value keeps the function's own name, so it changes only the file.
    std::wstring_view name = code;
};
constexpr wchar_t WindowsMedia[] = L"Helper\\KMTWindowsMediaTools",
                  KavoDigital[] = L"GraphBuilders\\Encode\\KMTEncoderGraphFactoryKavoDigital",
                  KavoDigitalGraph[] = L"CKMTEncoderGraphFactoryKavoDigital::CreateEncoderGraph",
                  MpegRealtime[] = L"GraphBuilders\\Encode\\KMTEncoderGraphFactoryMpeg",
                  Processor[] = L"ItemProcessor\\KMItemProcessorDirectShow",
                  ProcessorBD[] = L"ItemProcessor\\KMItemProcessorBD",
                  ProcessorDvd[] = L"ItemProcessor\\KMItemProcessorDvd",
                  DvdAnalysis[] = L"TranscoderManager\\KMTranscoderDvdAnalysis",
                  DvdToDvd[] = L"TranscoderManager\\KMTranscoderDvdToDvd", Job[] = L"TranscoderManager\\TranscoderJob",
                  List[] = L"TranscoderList\\KMTranscoderList";
// A method's row must stand before the row of its class. CGraphRun::RunPass is logged as
// CKMItemProcessorDirectShow::WaitForGraphStop; behind the row for CGraphRun it would come out as
// CKMItemProcessorDirectShow::RunPass.
constexpr LoggedName LoggedNames[] = {
    {L"KMTWindowsMedia", WindowsMedia},
    {L"CKMTEncoderGraphFactoryKavoDigital::ApplyHWA", KavoDigital, KavoDigitalGraph},
    {L"CKMTEncoderGraphFactoryKavoDigital::ApplyCrop", KavoDigital, KavoDigitalGraph},
    {L"CKMTEncoderGraphFactoryKavoDigital::AdjustMediaType", KavoDigital, KavoDigitalGraph},
    {L"CKMTEncoderGraphFactoryKavoDigital::Connect", KavoDigital, KavoDigitalGraph},
    {L"CKMTEncoderGraphFactoryMp3Hd", L"GraphBuilders\\Encode\\KMTEncoderGraphFactoryMp3Hd"},
    {L"CKMTEncoderGraphFactoryMpegRealtime", MpegRealtime},
    {L"EnsureVideoMediaSubType", MpegRealtime},
    {L"CGraphRun::RunPass", Processor, L"CKMItemProcessorDirectShow::WaitForGraphStop"},
    {L"CGraphRun::HandleEvent", Processor, L"CKMItemProcessorDirectShow::WaitForGraphStop"},
    {L"CGraphRun::WaitWhilePaused", Processor, L"CKMItemProcessorDirectShow::WaitForGraphStop"},
    {L"CGraphRun", Processor, L"CKMItemProcessorDirectShow"},
    {L"CGraphTarget::Bind", Processor, L"CKMItemProcessorDirectShow::BuildEncoderPart"},
    {L"CGraphTarget::BindFileAsStream", Processor, L"CKMItemProcessorDirectShow::BuildEncoderPart"},
    {L"CGraphTarget", Processor, L"CKMItemProcessorDirectShow"},
    {L"CEncodingPasses", Processor, L"CKMItemProcessorDirectShow"},
    {L"ItemGraph", Processor, L"CKMItemProcessorDirectShow"},
    {L"CKMItemProcessorBD::CreateSourceFilter", ProcessorBD, L"CKMItemProcessorBD::OnCreateCustomGraph"},
    {L"CKMItemProcessorBD", ProcessorBD},
    {L"CKMItemProcessorDvd::CreateSourceFilter", ProcessorDvd, L"CKMItemProcessorDvd::OnCreateCustomGraph"},
    {L"CKMItemProcessorDvd", ProcessorDvd},
    {L"COptionDvdAnalysisResult", L"ItemConfigurator\\KMItemConfiguratorDvd", L"CKMItemConfiguratorDvd"},
    {L"CKMTranscoderDvdAnalysis", DvdAnalysis},
    {L"CTranscoderJobDvdAnalysis::Start", DvdAnalysis, L"CTranscoderJobDvdAnalysis::OnTranscode"},
    {L"CTranscoderJobDvdAnalysis::Finish", DvdAnalysis, L"CTranscoderJobDvdAnalysis::OnTranscode"},
    {L"CTranscoderJobDvdAnalysis", DvdAnalysis},
    {L"CKMTranscoderDvdToDvd", DvdToDvd},
    {L"CTranscoderJobDvdToDvd", DvdToDvd},
    {L"CTranscoderGraphJob::RunGraph", Job, L"CTranscoderJob::OnTranscode"},
    {L"CTranscoderGraphJob::DeleteGraph", Job, L"CTranscoderJob::OnFinishTranscode"},
    {L"CTranscoderGraphJob", Job, L"CTranscoderJob"},
    {L"CListSources", List, L"CKMTranscoderList"},
    {L"CListWorker", List, L"CKMTranscoderList"},
    {L"CKMTTranscoderDirectShowDefault", L"GraphBuilders\\KMTTranscoderDirectShowDefault"},
    {L"CKMTTranscoderDirectShowDefaultSession::CompleteGraph", L"Realtime\\Session",
     L"CKMTTranscoderDirectShowDefaultSession::StartSessionRealtime"},
    {L"CKMTTranscoderPictureGdiPlus", L"KMTTranscoderPictureGdiPlus"},
    {L"PictureTranscoding", L"KMTTranscoderPictureGdiPlus", L"CKMTTranscoderPictureGdiPlus"},
    {L"COptionKavoDigitalExtraProfile", L"Options\\OptionKavoDigitalExtraProfile"},
    {L"KDHelper", L"Helper\\KMTKavoDigitalHelper"},
};

// The folder that the sources stand in: what precedes this file's own place in it.
constexpr std::string_view SourceRoot(__FILE__, sizeof __FILE__ - sizeof "Runtime/LogLocation.cpp");

// Some builds name the sources from their own folder.
std::string_view PathInSources(std::string_view path)
{
    if (path.starts_with(SourceRoot))
        path.remove_prefix(SourceRoot.size());
    // Every leading step up goes, so "../../Helper/A.cpp" becomes "Helper/A.cpp", the form that
    // the folder rows and GetFile expect.
    while (path.starts_with("../"))
        path.remove_prefix(3);
    return path;
}

// The name of a function in the form class, two colons, method, out of the compiler's full signature.
std::wstring FunctionName(std::string_view signature)
{
    // In "HRESULT CLogToFile::Log(LONG, BSTR)" the last space before the parameters sets begin to
    // 8 and the parenthesis sets end to 23, which leaves "CLogToFile::Log".
    size_t begin = 0, end = signature.size();
    // Spaces and parentheses count only at depth zero; otherwise the arguments in "Foo<int, void
    // (int)>::Bar()" would cut the name.
    int depth = 0; // inside template arguments
    for (size_t i = 0; i < signature.size(); ++i)
    {
        // An operator's name may hold a space, angle brackets or parentheses, so the scan stops
        // here and keeps the begin found so far: "operator bool" stays whole and "operator<"
        // doesn't raise the depth.
        if (signature.compare(i, 8, "operator") == 0)
        {
            end = signature.find('(', i + 8);
            // The call operator's own pair of parentheses is part of its name, so the search for
            // the parameters starts behind it.
            if (signature.compare(i, 10, "operator()") == 0)
                end = signature.find('(', i + 10);
            break;
        }
        const char c = signature[i];
        if (c == '<')
            ++depth;
        else if (c == '>')
            --depth;
        else if (c == ' ' && depth == 0)
            begin = i + 1;
        else if (c == '(' && depth == 0)
        {
            // Stopping at the first parenthesis outside template arguments keeps the spaces
            // between parameters from moving begin.
            end = i;
            break;
        }
    }
    std::string name(signature.substr(begin, end - begin));
    // A returned pointer or reference may be written against the name: "char *A::Get()" leaves
    // "*A::Get" after the cut at the last space.
    name.erase(0, name.find_first_not_of("*&"));
    static constexpr std::string_view unnamed = "{anonymous}::";
    for (size_t at; (at = name.find(unnamed)) != std::string::npos;)
        name.erase(at, unnamed.size());
    return WideFromUtf8(name);
}

// Without namespaces and without the CComObject<> that objects are made with.
std::wstring ClassName(const std::type_info& type)
{
    int status = 0;
    // The demangler allocates its text with malloc, so it has to be released with free, not
    // delete.
    const std::unique_ptr<char, decltype(&std::free)> text(abi::__cxa_demangle(type.name(), nullptr, nullptr, &status),
                                                           &std::free);
    std::string name(text ? text.get() : type.name());
    // "ATL::CComObject<CGraph>" becomes "CGraph>" here and "CGraph" in the next step. A name
    // without either character stays whole, because npos + 1 is 0.
    name.erase(0, name.find_last_of(":<") + 1);
    name.erase(std::min(name.find('>'), name.size()));
    return WideFromUtf8(name);
}

// Null for what the log knows as the tree does.
const LoggedName* FindLoggedName(std::wstring_view function)
{
    const auto found = std::ranges::find_if(LoggedNames, [&](const LoggedName& row) {
        // substr throws for a start beyond the end, so the start is limited for functions shorter
        // than the row's code.
        const std::wstring_view rest = function.substr(std::min(row.code.size(), function.size()));
        // The code must stop where a name stops: CGraphRun fits "CGraphRun" and "CGraphRun::Start"
        // but not "CGraphRunner".
        return function.starts_with(row.code) && (rest.empty() || rest.starts_with(L"::"));
    });
    return found == std::end(LoggedNames) ? nullptr : found;
}
} // namespace

namespace KMRuntimeLogger
{
const wchar_t* Location::GetCategory() const
{
    // A path is tested from its start, so a file in "KMTTranscoder/Helper/" doesn't fit the row
    // "Helper/" and gets the default category.
    for (const auto& [folder, category] : FolderCategories)
        if (PathInSources(m_place.file_name()).starts_with(folder))
            return category;
    return L"KMTTranscoder";
}

std::wstring Location::GetFile() const
{
    // The rows are keyed by the names in the tree, so the lookup must not use GetFunction, whose
    // result may already be replaced.
    if (const LoggedName* const logged = FindLoggedName(GetFunctionInTree()))
        return logged->file;
    std::string name(PathInSources(m_place.file_name()));
    // The top folder goes with its slash: "KMTTranscoder/Realtime/Session.cpp" ends up as
    // "Realtime\Session".
    name.erase(0, name.find('/') + 1);
    // "Helper/Audio/Mixer.cpp" becomes "Helper/Mixer.cpp". The test looks for forward slashes, so
    // it has to come before they are turned into backslashes.
    if (name.starts_with("Helper/")) // the log knows the engine's helpers without their topics' folders
        name = "Helper" + name.substr(name.rfind('/'));
    name.erase(std::min(name.rfind('.'), name.size()));
    std::ranges::replace(name, '/', '\\');
    return WideFromUtf8(name);
}

std::wstring Location::GetFunction() const
{
    std::wstring name = GetFunctionInTree();
    // Only the part that the row names is replaced and the rest stays: CListWorker::Run becomes
    // CKMTranscoderList::Run.
    if (const LoggedName* const logged = FindLoggedName(name))
        name.replace(0, logged->code.size(), logged->name);
    return name;
}

std::wstring Location::GetFunctionInTree() const
{
    const std::wstring name = FunctionName(m_place.function_name());
    if (!m_class && !m_type)
        return name;
    // The signature names the class that the method is written in, which for an inherited method
    // is the base. Only the text behind the last "::" is kept and put behind the given class.
    const size_t method = name.rfind(L"::");
    // A class given as text goes before the type, which is demangled only when there is no such
    // text.
    return (m_class ? m_class : ClassName(*m_type)) + L"::" +
           (method == std::wstring::npos ? name : name.substr(method + 2));
}
} // namespace KMRuntimeLogger
