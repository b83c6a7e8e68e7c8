// The steps that every client of a transcoder takes. What can't be had is a Failure.
#pragma once

#include "Failure.h"

#include <KMTTranscoders.h>
#include <comutils.h>

#include <filesystem>
#include <string>

// The engine takes full paths: "a: b.flac" would read as a URL, or as a file on a drive.
inline CComBSTR FullPath(const std::string& name)
{
    return CComBSTR(WideFromUtf8(std::filesystem::absolute(name).native()));
}

inline CComPtr<IKMTranscoder> CreateTranscoder(const wchar_t* kind)
{
    CComPtr<IKMTranscoderManager> manager;
    CComPtr<IKMTranscoder> transcoder;
    Check(manager.CoCreateInstance(CLSID_KMTranscoderManager), L"the engine can't be loaded");
    Check(manager->CreateTranscoder(CComBSTR(kind), &transcoder), std::wstring(L"the engine has no ") + kind);
    return transcoder;
}

// Configurators and options are asked for by key, and come in a VARIANT.
template <class T> CComPtr<T> Unpack(const VARIANT& value, const wchar_t* key)
{
    CComPtr<T> object;
    Check(CComUtils::CopyVariantToComPointer(&value, &object), std::wstring(L"the engine has no ") + key);
    return object;
}
template <class T> CComPtr<T> Source(IKMTranscoder* transcoder, const wchar_t* key)
{
    CComPtr<IKMTranscoderSource> source;
    CComVariant value;
    if (SUCCEEDED(transcoder->GetSource(&source)))
        source->GetConfigurator(CComBSTR(key), &value);
    return Unpack<T>(value, key);
}
inline HRESULT AddFile(IKMTranscoder* transcoder, BSTR path)
{
    return Source<IKMTranscoderConfiguratorSourceFilesList>(transcoder, KMT_CONFIGURATOR_SOURCE_FILESLIST)
        ->AddFile(-1, path);
}
// path: of a drive, an image or a disc's folder.
inline HRESULT OpenDisc(IKMTranscoder* transcoder, const char* path)
{
    return Source<IKMTranscoderConfiguratorFolderPath>(transcoder, KMT_CONFIGURATOR_FOLDERPATH)
        ->SetFolderPath(FullPath(path));
}
inline void SetTargetFolder(IKMTranscoder* transcoder, const char* path)
{
    CComPtr<IKMTranscoderTarget> target;
    CComVariant value;
    if (SUCCEEDED(transcoder->GetTarget(&target)))
        target->GetConfigurator(CComBSTR(KMT_CONFIGURATOR_FOLDERPATH), &value);
    const auto folder = Unpack<IKMTranscoderConfiguratorFolderPath>(value, KMT_CONFIGURATOR_FOLDERPATH);
    Check(folder->SetFolderPath(FullPath(path)), WideFromUtf8(path) + L": not a possible folder");
}

using Item = CComPtr<IKMTranscoderItemConfigurator>;

inline Item RootItem(IKMTranscoder* transcoder)
{
    Item root;
    Check(transcoder->GetItemConfigurator(&root), L"the engine lists no items");
    return root;
}
// Null behind the last.
inline Item Child(const Item& item, LONG index)
{
    CComBSTR name;
    Item child;
    if (SUCCEEDED(item->GetChildName(index, &name)))
        item->GetChild(name, &child);
    return child;
}

// Of an item; empty when it has no such option.
inline CComVariant FindOption(const Item& item, const wchar_t* key)
{
    CComPtr<IKMTranscoderOptions> options;
    CComVariant value;
    if (item && SUCCEEDED(item->GetItemOptions(&options)))
        options->GetOption(CComBSTR(key), &value);
    return value;
}
inline bool HasOption(const Item& item, const wchar_t* key)
{
    return FindOption(item, key).vt != VT_EMPTY;
}
template <class T> CComPtr<T> Option(const Item& item, const wchar_t* key)
{
    return Unpack<T>(FindOption(item, key), key);
}
// Of a transcoder or a job.
template <class T, class Owner> CComPtr<T> Option(const CComPtr<Owner>& owner, const wchar_t* key)
{
    CComPtr<IKMTranscoderOptions> options;
    CComVariant value;
    if (SUCCEEDED(owner->GetOptions(&options)))
        options->GetOption(CComBSTR(key), &value);
    return Unpack<T>(value, key);
}

// A start returns at once; the progress tree, with a child for each job, tells the rest.
using Job = CComPtr<IKMTranscoderProgress>;

inline Job GetJob(IKMTranscoder* transcoder, LONG index)
{
    Job root, job;
    Check(transcoder->GetProgress(&root), L"the engine tells no progress");
    Check(root->GetChild(index, &job), L"the engine tells no progress");
    return job;
}
// Waits for its end; false when it has failed or was aborted.
inline bool Finishes(const Job& job)
{
    TranscoderJobState state = TranscoderJobState_Pending;
    while (SUCCEEDED(job->GetJobState(&state)) && state < TranscoderJobState_Finished)
        Sleep(5);
    return state == TranscoderJobState_Finished;
}
inline KMT_Error GetErrorCode(const Job& job)
{
    KMT_Error code = KMT_Error_General;
    Option<IKMTranscoderProgressOptionErrorReport>(job, KMT_OPTION_ERROR_REPORT)->GetErrorCode(&code);
    return code;
}
