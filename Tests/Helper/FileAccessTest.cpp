/*
 * Checks how FileAccess finds a directory entry for a URI, which URI it reports as compatible, and
 * how it makes temporary files. The fixture registers fake objects under three class ids, so code
 * that creates those classes receives the fakes. One object plays every role in the URI-access
 * chain and hands itself out under the next interface, which brings all opens of a test into a
 * single ordered log. Tests set up the fake's failures and metadata first, run the wrapper, then
 * compare that log or the returned text.
 */
#include "Helper/FileAccess.h"
#include "Support/Com.h"

#include <ClassTable.h>

#include <set>

using Calls = std::vector<std::wstring>;

namespace
{
// A URI-access component that writes down what it is asked, and knows what a test tells it.
struct UriAccess : FakeObject<IKMDSUriAccessFactory, IKMDSGetParentInfoForUri, IKMDSDirectory, IKMDSSourceInfo,
                              IKMDSVirtualDirectoryFactory, IKMDSVirtualDirectory, IKMDSVirtualDirectoryItem,
                              IKMDSGetObjectMetaData, IKMDSObjectMetaData, IKMCFPropertyHolder, IKMCFTypedContainer>
{
    // Logs the call before deciding its outcome, so a refused open still appears in the log. The
    // logged text is also the key looked up in the failing set. On success, Detach moves the
    // variant and its object reference to the caller; on failure the output is left untouched.
    HRESULT Answer(const std::wstring& call, VARIANT* out)
    {
        calls.push_back(call);
        return failing.contains(call) ? E_FAIL : CComVariant(GetUnknown()).Detach(out);
    }
    // Works through QueryInterface, so the caller receives a counted reference that it must
    // release.
    template <class T> HRESULT Give(T** out) { return _InternalQueryInterface(T::iid, reinterpret_cast<void**>(out)); }
    HRESULT OpenUriAs(BSTR uri, BSTR accessor, VARIANT* out) override
    {
        return Answer(std::wstring(uri) + L" " + accessor, out);
    }
    HRESULT OpenEntryAs(BSTR entry, BSTR accessor, VARIANT* out) override
    {
        // The word "as" sets opens through a directory apart from opens by URI, which have only a
        // space between the two parts.
        return Answer(std::wstring(entry) + L" as " + accessor, out);
    }
    HRESULT GetParentDirectory(IKMDSDirectory** out) override { return Give(out); }
    // A fixed id: seeing "entry as X" in the log proves that the name came from the parent info
    // and not from the URI.
    HRESULT GetEntryId(BSTR* id) override { return CComBSTR(L"entry").CopyTo(id); }
    HRESULT GetUri(BSTR* uri) override { return CComBSTR(L"source info").CopyTo(uri); }
    HRESULT CreateVirtualDirectoryItemFromUri(BSTR uri, IKMDSVirtualDirectoryItem** out) override
    {
        calls.push_back(std::wstring(L"item ") + uri);
        return Give(out);
    }
    HRESULT CreateVirtualDirectory(IKMDSVirtualDirectory** out) override { return Give(out); }
    HRESULT AppendChildWithId(IKMDSVirtualDirectoryItem*, BSTR id, BSTR name) override
    {
        calls.push_back(std::wstring(L"append ") + id + L" " + name);
        return S_OK;
    }
    HRESULT GetObjectMetaData(LONG mode, IKMCFConstStringList*, IKMDSObjectMetaData** out) override
    {
        EXPECT_EQ(mode, 0x10);
        return Give(out);
    }
    HRESULT GetGeneralMetaData(IKMCFPropertyHolder** out) override { return Give(out); }
    HRESULT GetStreamMetaData(LONG, IKMCFPropertyHolder**) override { return E_NOTIMPL; }
    HRESULT GetStreamCount(LONG*) override { return E_NOTIMPL; }
    HRESULT AddStream(LONG) override { return E_NOTIMPL; }
    HRESULT GetValue(BSTR, IKMCFPropertyValue**) override { return E_NOTIMPL; }
    HRESULT CreateValue(BSTR, IKMCFPropertyValue**) override { return E_NOTIMPL; }
    HRESULT SetValue(BSTR, IKMCFPropertyValue*) override { return E_NOTIMPL; }
    HRESULT GetPropertyCollection(IKMCFPropertyCollection**) override { return E_NOTIMPL; }
    HRESULT SetString(BSTR, BSTR) override { return E_NOTIMPL; }
    HRESULT SetLong(BSTR, LONG) override { return E_NOTIMPL; }
    HRESULT SetDimension(BSTR, LONG, LONG) override { return E_NOTIMPL; }
    HRESULT GetString(BSTR name, BSTR* value) override
    {
        EXPECT_STREQ(name, L"KMDS.MetaData.OriginalURI");
        return CComBSTR(original).CopyTo(value);
    }
    HRESULT GetLong(BSTR, LONG*) override { return E_NOTIMPL; }
    HRESULT GetDouble(BSTR, double*) override { return E_NOTIMPL; }
    // An empty original plays the missing property, which is how a test gets the fallback to the
    // entry's own URI.
    HRESULT HasProperty(BSTR, VARIANT_BOOL* has) override
    {
        *has = original.empty() ? VARIANT_FALSE : VARIANT_TRUE;
        return S_OK;
    }
    Calls calls;
    // Holds complete log texts, such as "/media/a b.flac KMDS.Accessor.GetParentInfoForUri", not
    // bare URIs.
    std::set<std::wstring> failing;
    std::wstring original;
};
// Accepts strings without keeping them. Only the read-only view can be obtained; asking for its
// count or items fails.
struct StringList : FakeObject<IKMCFStringList, IKMCFConstStringList>
{
    HRESULT Add(BSTR) override { return S_OK; }
    HRESULT GetConstAccessor(IKMCFConstStringList** out) override
    {
        return _InternalQueryInterface(IKMCFConstStringList::iid, reinterpret_cast<void**>(out));
    }
    HRESULT GetCount(LONG*) override { return E_NOTIMPL; }
    HRESULT GetItem(LONG, BSTR*) override { return E_NOTIMPL; }
};

class FileAccessTest : public testing::Test
{
protected:
    // The creator captures a raw pointer and takes no reference, so the object must outlive the
    // registration. Each creation yields the same object, which is why state set on the fake
    // reaches whatever the wrapper creates.
    static ClassEntry Entry(REFCLSID clsid, IUnknown* object)
    {
        return {clsid, [=](IUnknown*, REFIID id, void** out) { return object->QueryInterface(id, out); }, L"Fake"};
    }
    // EXPECT_EQ does not end the test, so a failed open returns a null pointer that the caller has
    // to check before use.
    CComPtr<FileAccess::CDirEntryWrapper> Open(const wchar_t* uri)
    {
        CComPtr<FileAccess::CDirEntryWrapper> entry;
        EXPECT_EQ(FileAccess::CDirEntryWrapper::CreateFromURI(uri, &entry), S_OK);
        return entry;
    }
    CComPtr<CComObject<UriAccess>> m_access = Make<UriAccess>();
    CComPtr<CComObject<StringList>> m_list = Make<StringList>();
    // Must stay below the two objects: members are built in declaration order and destroyed in
    // reverse, so the raw pointers in the entries are valid for the registration's whole life.
    ClassRegistration m_registration{{Entry(CLSID_KMDSUriAccessFactory, m_access->GetUnknown()),
                                      Entry(CLSID_KMDSVirtualDirectoryFactory, m_access->GetUnknown()),
                                      Entry(CLSID_KMCFStringList, m_list->GetUnknown())}};
};
} // namespace

TEST_F(FileAccessTest, AnEntryIsFoundThroughItsParentItsFolderOrAFolderOfItsOwn)
{
    const std::wstring parent = L" KMDS.Accessor.GetParentInfoForUri";
    // With parent info, the entry id it supplies is opened. Without it, "/media/a b.flac" is split
    // into the folder "/media/" and the name "a b.flac". The http address instead gets a virtual
    // directory, where the whole URI serves as both id and name of the appended item.
    const struct
    {
        const wchar_t* uri;
        bool hasParent;
        Calls calls;
    } rows[] = {
        {L"/media/a b.flac", true, {L"/media/a b.flac" + parent, L"entry as X"}},
        {L"/media/a b.flac",
         false,
         {L"/media/a b.flac" + parent, L"/media/ KMDS.Accessor.Directory", L"a b.flac as X"}},
        {L"http://host/a.mp3",
         false,
         {L"http://host/a.mp3" + parent, L"item http://host/a.mp3", L"append http://host/a.mp3 http://host/a.mp3",
          L"http://host/a.mp3 as X"}},
    };
    for (const auto& row : rows)
    {
        m_access->calls.clear();
        // The fake is shared by the rows, so both its log and its failures are reset. Only the
        // parent lookup is made to fail, which pushes the wrapper to its next way of finding the
        // entry.
        m_access->failing = row.hasParent ? std::set<std::wstring>{} : std::set{row.uri + parent};
        const auto entry = Open(row.uri);
        ASSERT_NE(entry.p, nullptr);
        CComPtr<IKMDSSourceInfo> accessor;
        EXPECT_EQ(entry->GetAccessor(L"X", &accessor), S_OK);
        EXPECT_EQ(m_access->calls, row.calls);
        // The wrapper must report the URI it was opened with; the fake's own GetUri would answer
        // "source info".
        EXPECT_EQ(entry->GetUri(), row.uri);
    }
    CComPtr<FileAccess::CDirEntryWrapper> none;
    EXPECT_EQ(FileAccess::CDirEntryWrapper::CreateFromEntry(nullptr, L"x", &none), E_FAIL);
    EXPECT_EQ(none.p, nullptr);
}

TEST_F(FileAccessTest, TheCompatibleUriIsTheOriginalOneAndAskedForOnce)
{
    const auto plain = Open(L"/a.flac");
    EXPECT_EQ(plain->GetCompatibleUri(), L"/a.flac");

    // Set before a second entry is opened, because an entry keeps the compatible URI it has once
    // found.
    m_access->original = L"http://host/original";
    const auto entry = Open(L"/a.flac");
    EXPECT_EQ(entry->GetCompatibleUri(), L"http://host/original");
    // The log records opens, so an unchanged size after the repeated request shows that no
    // accessor was opened again.
    const size_t calls = m_access->calls.size();
    EXPECT_EQ(entry->GetCompatibleUri(), L"http://host/original");
    EXPECT_EQ(m_access->calls.size(), calls);
}

TEST(FileAccess, TemporaryFilesAreNewAndEmpty)
{
    const std::wstring first = FileAccess::CreateTempFilePath(), second = FileAccess::CreateTempFilePath();
    EXPECT_NE(first, second);
    for (const std::wstring& path : {first, second})
    {
        EXPECT_TRUE(std::wstring_view(PathFindFileNameW(path.c_str())).starts_with(L"KM"));
        // DeleteFileW succeeds only for an existing file, so this proves that the file was created
        // along with its path, and also cleans up.
        EXPECT_TRUE(DeleteFileW(path.c_str()));
    }
}
