#include "KMTTranscoder/System/Installation/InstallationLocator.h"

#include "KMTTranscoder/System/Installation/InstallationTables.h"

#include <tinyxml.h>

namespace
{
constexpr LONG WritableGeneration = 2022;
constexpr LONG LineWithOneSharedKey = 708;

// By kind of key.
constexpr const char* KeyElements[] = {"REGISTRY-SHARED-FOR-ALL", "REGISTRY-SHARED-FOR-LINES",
                                       "REGISTRY-SHARED-FOR-APPLICATIONS", "REGISTRY-INSTALLATION",
                                       "REGISTRY-APPLICATIONS"};

std::wstring GetText(const TiXmlElement& element, const char* attribute)
{
    const char* const text = element.Attribute(attribute);
    return WideFromUtf8(text ? text : "");
}

LONG GetId(const TiXmlElement& element)
{
    int id = -1;
    element.QueryIntAttribute("id", &id);
    return id;
}

// Null: there is none.
const TiXmlElement* FindChild(const TiXmlElement& parent, const char* tag, bool byName, LONG id,
                              const std::wstring& name)
{
    const TiXmlElement* child = parent.FirstChildElement(tag);
    while (child && !(byName ? GetText(*child, "name") == name : GetId(*child) == id))
        child = child->NextSiblingElement(tag);
    return child;
}
} // namespace

std::wstring ReadManifestAssemblyName()
{
    const std::wstring executable = GetModuleFileName(nullptr);
    if (executable.empty())
        throw CKavoSXSError(ERROR_MOD_NOT_FOUND, CKavoSXSError::Manifest);
    TiXmlDocument manifest;
    if (!manifest.LoadFile(Utf8FromWide(executable) + ".manifest", TIXML_ENCODING_UTF8))
        return {};
    const TiXmlElement* const identity =
        TiXmlHandle(&manifest).FirstChildElement("assembly").FirstChildElement("assemblyIdentity").ToElement();
    return identity ? GetText(*identity, "name") : std::wstring();
}

InstallationLocator::InstallationLocator(bool writable) : m_writable(writable) {}

InstallationLocator::~InstallationLocator() = default;

void InstallationLocator::LoadTable(TableKind kind)
{
    if (m_document)
        return;
    if (kind != Products && kind != Modules)
        throw CKavoSXSError(ERROR_FILE_NOT_FOUND, CKavoSXSError::NoTable);
    auto document = std::make_unique<TiXmlDocument>();
    document->Parse(kind == Products ? ProductTable : ModuleTable);
    if (document->Error())
        throw CKavoSXSError(ERROR_INVALID_DATA, CKavoSXSError::TableContent);
    m_document = std::move(document);
}

void InstallationLocator::SelectProductLine(LONG id, const std::wstring& name)
{
    const bool byName = id == -1;
    if (m_productLine && (byName ? name == m_productLineName : id == m_productLineId))
        return;
    if (!m_document)
        throw CKavoSXSError(ERROR_INVALID_DATA, CKavoSXSError::NoTable);
    const TiXmlElement* generation =
        TiXmlHandle(m_document.get()).FirstChildElement("KAVO").FirstChildElement("GENERATION").ToElement();
    for (; generation; generation = generation->NextSiblingElement("GENERATION"))
        if (const TiXmlElement* const line = FindChild(*generation, "PRODUCT-LINE", byName, id, name))
        {
            m_productLineName = GetText(*line, "name");
            m_productLineId = GetId(*line);
            m_generationId = GetId(*generation);
            m_productLine = line;
            return;
        }
    throw CKavoSXSError(ERROR_UNSUPPORTED_TYPE, CKavoSXSError::TableContent);
}

const TiXmlElement& InstallationLocator::GetProductLine() const
{
    if (!m_productLine)
        throw CKavoSXSError(ERROR_INVALID_DATA, CKavoSXSError::NoTable);
    return *m_productLine;
}

InstallationLocator::ApplicationInfo InstallationLocator::FindApplication(LONG id, const std::wstring& name) const
{
    const TiXmlElement* const application = FindChild(GetProductLine(), "APPLICATION", !name.empty(), id, name);
    if (!application)
        throw CKavoSXSError(ERROR_UNSUPPORTED_TYPE, CKavoSXSError::TableContent);
    return {GetText(*application, "subkey"), GetText(*application, "folder")};
}

std::wstring InstallationLocator::GetHiveAttribute(const char* element, Hive hive) const
{
    const TiXmlElement* const paths = GetProductLine().FirstChildElement(element);
    if (!paths || (hive != RegistryKey::LocalMachine && hive != RegistryKey::CurrentUser))
        throw CKavoSXSError(ERROR_INVALID_DATA, CKavoSXSError::TableContent);
    const char* const path = paths->Attribute(hive == RegistryKey::LocalMachine ? "HKLM" : "HKCU");
    if (!path)
        throw CKavoSXSError(ERROR_INVALID_BLOCK, CKavoSXSError::TableContent);
    return WideFromUtf8(path);
}

std::wstring InstallationLocator::GetRegistryPath(Hive hive, KeyKind kind, LONG applicationId,
                                                  std::wstring applicationName, LONG productLineId)
{
    if (kind == Application && applicationId == 0 && applicationName.empty())
        applicationName = ReadManifestAssemblyName();
    LoadTable(Products);
    SelectProductLine(productLineId);
    if (m_productLineId == LineWithOneSharedKey && (kind == SharedForLines || kind == SharedForApplications))
        kind = SharedForAll;
    if (kind < SharedForAll || kind > Application)
        throw CKavoSXSError(ERROR_INVALID_FUNCTION, CKavoSXSError::Manifest);

    const std::wstring path = GetHiveAttribute(KeyElements[kind], hive);
    if (kind != Application || (applicationId == 0 && applicationName == L"APPLICATIONSROOT"))
        return path;
    const std::wstring subkey = FindApplication(applicationId, applicationName).subkey;
    if (subkey.empty())
        throw CKavoSXSError(ERROR_PATH_NOT_FOUND, CKavoSXSError::NoSubkey);
    return JoinRegistryPath(path, subkey);
}

RegistryKey InstallationLocator::MakeRegistryKey(Hive hive, DWORD access, KeyKind kind, LONG applicationId,
                                                 const std::wstring& applicationName, LONG productLineId)
{
    std::wstring path = GetRegistryPath(hive, kind, applicationId, applicationName, productLineId);
    if (m_generationId != WritableGeneration && !m_writable)
        access &= ~DWORD{KEY_SET_VALUE | KEY_CREATE_SUB_KEY};
    return {hive, std::move(path), access};
}

HRESULT InstallationLocator::GetInstallationKey(Hive hive, DWORD access, LONG productLineId, RegistryKey& key)
{
    return CatchSXSErrors(
        [&] { key = MakeRegistryKey(hive, access, Installation, 0, L"INSTALLATION", productLineId); });
}

HRESULT InstallationLocator::GetSharedForAllKey(Hive hive, DWORD access, LONG productLineId, RegistryKey& key)
{
    return CatchSXSErrors([&] { key = MakeRegistryKey(hive, access, SharedForAll, 0, {}, productLineId); });
}

HRESULT InstallationLocator::GetSharedForApplicationsKey(Hive hive, DWORD access, LONG productLineId, RegistryKey& key)
{
    return CatchSXSErrors([&] { key = MakeRegistryKey(hive, access, SharedForApplications, 0, {}, productLineId); });
}
