// Finds the registry keys of the family's product lines and applications. One thread at a time.
// Not used by the engine itself.
#pragma once

#include "KMTTranscoder/System/Installation/RegistryKey.h"

#include <memory>

class TiXmlDocument;
class TiXmlElement;

// What the file "<executable>.manifest" calls the application; empty when it doesn't.
std::wstring ReadManifestAssemblyName();

class InstallationLocator
{
public:
    enum TableKind : LONG
    {
        Products = 0,
        Modules = 1,
    };
    enum KeyKind : LONG
    {
        SharedForAll = 0,
        SharedForLines = 1,
        SharedForApplications = 2,
        Installation = 3,
        Application = 4,
    };
    struct ApplicationInfo
    {
        std::wstring subkey, folder;
    };
    using Hive = RegistryKey::Root; // the machine's or the user's

    // Unless it is writable, only the keys of generation 2022 can be changed.
    explicit InstallationLocator(bool writable = false);
    ~InstallationLocator();

    void LoadTable(TableKind kind);                                 // the first one stays
    void SelectProductLine(LONG id, const std::wstring& name = {}); // by name with the id -1
    // Of the selected line; by name when there is one.
    ApplicationInfo FindApplication(LONG id, const std::wstring& name) const;
    std::wstring GetHiveAttribute(const char* element, Hive hive) const;

    // The application counts for its own kind of key. With the id 0, an empty name means that of the manifest, and
    // "APPLICATIONSROOT" the key above all applications.
    std::wstring GetRegistryPath(Hive hive, KeyKind kind, LONG applicationId, std::wstring applicationName,
                                 LONG productLineId);
    RegistryKey MakeRegistryKey(Hive hive, DWORD access, KeyKind kind, LONG applicationId,
                                const std::wstring& applicationName, LONG productLineId);

    HRESULT GetInstallationKey(Hive hive, DWORD access, LONG productLineId, RegistryKey& key);
    HRESULT GetSharedForAllKey(Hive hive, DWORD access, LONG productLineId, RegistryKey& key);
    HRESULT GetSharedForApplicationsKey(Hive hive, DWORD access, LONG productLineId, RegistryKey& key);

private:
    const TiXmlElement& GetProductLine() const;

    LONG m_generationId = -1;
    std::unique_ptr<TiXmlDocument> m_document;
    const TiXmlElement* m_productLine = nullptr;
    LONG m_productLineId = -1;
    std::wstring m_productLineName;
    const bool m_writable;
};
