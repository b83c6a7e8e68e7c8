// A tree of items with options and metadata, and a view of metadata, for tests of what reads them.
#pragma once

#include "KMTTranscoder/Options/MetadataKeys.h"
#include "KMTTranscoder/Options/OptionContainer.h"
#include "Support/Com.h"

#include <vector>

// Plays the item tree, options and metadata that the code under test walks through. FakeItem keeps
// them in public fields, which a test fills directly or with AddChild and AddOption, and answers
// the COM calls from there. Metadata goes out as a FakeView, which is read by name or through an
// enumerator. Views and enumerators work on copies, so a later change of an item's metadata
// doesn't reach a view that was handed out.
class FakeView : public FakeObject<IKMCFPropertyView>
{
public:
    HRESULT Read(BSTR name, VARIANT* value) override
    {
        const auto found = values.find(name);
        return found == values.end() ? E_FAIL : VariantCopy(value, &found->second);
    }
    HRESULT GetEnumerator(IKMCFPropertyViewEnumerator** out) override
    {
        const auto entries = Make<Entries>();
        entries->values = values;
        // Must follow the copy: Next compares this iterator with the end of the enumerator's own
        // list.
        entries->next = entries->values.begin();
        return entries->QueryInterface(out);
    }

    MetadataList values;

private:
    class Entries : public FakeObject<IKMCFPropertyViewEnumerator>
    {
    public:
        HRESULT Next(VARIANT_BOOL* current) override
        {
            *current = next == values.end() ? VARIANT_FALSE : VARIANT_TRUE;
            // Leaves entry on the current pair and next behind it. GetName and GetValue need a
            // Next that gave VARIANT_TRUE before them.
            if (*current)
                entry = next++;
            return S_OK;
        }
        HRESULT GetName(BSTR* name) override { return CComBSTR(entry->first).CopyTo(name); }
        HRESULT GetValue(VARIANT* value) override { return VariantCopy(value, &entry->second); }

        MetadataList values;
        MetadataList::iterator next, entry;
    };
};

inline CComPtr<CComObject<FakeView>> MakeView(MetadataList values)
{
    auto view = Make<FakeView>();
    view->values = std::move(values);
    return view;
}

class FakeItem : public FakeObject<IKMTranscoderItemConfigurator>
{
public:
    // ATL calls this while it creates the object, so options is there before AddOption or
    // GetItemOptions use it.
    HRESULT FinalConstruct() { return CComUtils::CreateComObject<COptionContainer>(&options); }

    HRESULT GetItemMetaData(IKMCFPropertyView** ppMetaData) override
    {
        return MakeView(metaData)->QueryInterface(ppMetaData);
    }
    HRESULT GetItemOptions(IKMTranscoderOptions** ppOptions) override { return options->QueryInterface(ppOptions); }
    HRESULT GetChildCount(LONG* pCount) override
    {
        *pCount = static_cast<LONG>(children.size());
        return S_OK;
    }
    // A child's name is its index, "0" for the first. GetChild turns it back into a number, and at
    // throws if there is no such child.
    HRESULT GetChildName(LONG index, BSTR* pName) override { return CComBSTR(std::to_wstring(index)).CopyTo(pName); }
    HRESULT GetChild(BSTR name, IKMTranscoderItemConfigurator** ppChild) override
    {
        return children.at(std::stoul(name))->QueryInterface(ppChild);
    }

    template <class T> CComPtr<CComObject<T>> AddOption(const wchar_t* key)
    {
        const auto option = Make<T>();
        EXPECT_EQ(options->AddOptionFromObject(key, option), S_OK);
        return option;
    }
    CComPtr<CComObject<FakeItem>> AddChild()
    {
        children.push_back(Make<FakeItem>());
        return children.back();
    }

    MetadataList metaData;
    CComPtr<CComObject<COptionContainer>> options;
    std::vector<CComPtr<CComObject<FakeItem>>> children;
};
