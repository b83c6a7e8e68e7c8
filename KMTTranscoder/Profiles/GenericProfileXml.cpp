// Generic profiles as XML: the type, the description, and a section of named values for each stream.
#include "KMTTranscoder/Profiles/GenericProfile.h"
#include "Runtime/Foundation.h"
#include "Runtime/KMRuntimeLogger.h"

#include <comutils.h>
#include <msxml.h>

#include <algorithm>

using namespace KMTProfile;

namespace
{
// Writes a generic profile as an XML document through MSXML and reads such a text back. Saving
// walks Sections in order and writes one element for each stream, with a property element for each
// value. Reading checks the version, makes a new schema from the type, takes each section as the
// next stream of its kind and assigns its properties one by one; the schema's own validation comes
// last. Both directions share FormatVersion and Sections, so a change to either affects saving and
// reading alike.
constexpr LONG FormatVersion = 2;
constexpr LONG MostStreams = 256; // of one kind: a text from outside must not fill the memory

struct Section
{
    const wchar_t* name;
    StreamKind kind;
};
// This is also the order of the sections in a saved text. A kind without a row here would not be
// written, and a section under its name would be read as a general one.
constexpr Section Sections[] = {
    {L"general", StreamKind_General},
    {L"videoStream", StreamKind_Video},
    {L"audioStream", StreamKind_Audio},
    {L"subpictureStream", StreamKind_Subpicture},
};

HRESULT CreateXmlDocument(IXMLDOMDocument** ppDocument)
{
    KM_OUT(ppDocument);
    HRESULT hr = E_FAIL;
    // The newest parser is tried first and the first one that can be created is used. If none can,
    // the caller gets the error of the last attempt.
    for (const CLSID& clsid : {CLSID_DOMDocument60, CLSID_DOMDocument30, CLSID_DOMDocument26})
    {
        hr = CoCreateInstance(clsid, nullptr, CLSCTX_ALL, IID_PPV_ARGS(ppDocument));
        if (SUCCEEDED(hr))
            break;
    }
    return hr;
}

// --------------------------------------------------------------------------------------------------------- writing
// Text nodes with line breaks lay the document out.
HRESULT AppendText(IXMLDOMDocument* pDocument, IXMLDOMNode* pParent, const wchar_t* text)
{
    CComPtr<IXMLDOMNode> node;
    KM_TRY(pDocument->createTextNode(CComBSTR(text), &node));
    return pParent->appendChild(node, nullptr);
}

HRESULT WritePropertySection(IKMProfilePropertyContainer* pContainer, const wchar_t* sectionName,
                             IXMLDOMDocument* pDocument, IXMLDOMElement* pRoot)
{
    CComPtr<IXMLDOMElement> section;
    // The layout is made by hand: a section starts two spaces in, its properties four, and the
    // break after the last property brings the closing tag back to two.
    KM_TRY(AppendText(pDocument, pRoot, L"\n  "));
    KM_TRY(pDocument->createElement(CComBSTR(sectionName), &section));
    LONG count = 0;
    KM_TRY(pContainer->GetCount(&count));
    for (LONG i = 0; i < count; ++i)
    {
        // Declared inside the loop so that each turn starts with empty holders: taking the address
        // of a CComBSTR that is still filled asserts or leaks the old text.
        CComBSTR name, type;
        CComVariant value;
        KM_TRY(pContainer->GetName(i, &name));
        KM_TRY(pContainer->GetValue(name, &value));
        KM_TRY(pContainer->GetValueType(name, &type));
        CComPtr<IXMLDOMElement> property;
        KM_TRY(AppendText(pDocument, section, L"\n    "));
        KM_TRY(pDocument->createElement(CComBSTR(L"property"), &property));
        KM_TRY(property->setAttribute(CComBSTR(L"name"), CComVariant(name)));
        KM_TRY(property->setAttribute(CComBSTR(L"value"), value));
        // Written for whoever reads the text. ReadPropertySection does not look at it and takes
        // the type from the schema.
        KM_TRY(property->setAttribute(CComBSTR(L"type"), CComVariant(type)));
        KM_TRY(section->appendChild(property, nullptr));
    }
    KM_TRY(AppendText(pDocument, section, L"\n  "));
    return pRoot->appendChild(section, nullptr);
}

// --------------------------------------------------------------------------------------------------------- reading
template <class T> HRESULT ReadAttribute(IXMLDOMElement* pElement, const wchar_t* name, T* pValue)
{
    CComVariant value;
    // To MSXML a missing attribute is no error: it returns S_FALSE and a null variant, so the
    // conversion in the next step decides what becomes of it.
    KM_TRY(pElement->getAttribute(CComBSTR(name), &value));
    return CComUtils::VariantCopyTo(value, pValue);
}

// Calls a function with each child element and its name; texts and comments are passed over.
template <class Function> HRESULT ForEachElement(IXMLDOMElement* pParent, const Function& function)
{
    CComPtr<IXMLDOMNode> node;
    KM_TRY(pParent->get_firstChild(&node));
    while (node)
    {
        // Only element nodes answer this interface; for a text node, such as the line breaks that
        // saving adds, the pointer is null and the node is skipped.
        if (const CComQIPtr<IXMLDOMElement> element = node)
        {
            CComBSTR name;
            KM_TRY(element->get_nodeName(&name));
            KM_TRY(function(element, name));
        }
        CComPtr<IXMLDOMNode> next;
        // After the last child MSXML gives a null sibling, and that ends the loop.
        KM_TRY(node->get_nextSibling(&next));
        node = next;
    }
    return S_OK;
}

// A number as far as the text is one, else 0.
PropertyValue ParseValue(const CComBSTR& text, const PropertyValue& model)
{
    // The type of the model decides, not the look of the text: "12" becomes the integer 12 for an
    // int64_t model, 12.0 for a double and stays "12" for a string. A null text counts as zero.
    if (std::holds_alternative<int64_t>(model))
        return text ? WideToInt64(text) : 0;
    if (std::holds_alternative<double>(model))
        return text ? WideToDouble(text) : 0.0;
    if (std::holds_alternative<std::wstring>(model))
        return text.Text();
    return {};
}

HRESULT ReadPropertySection(ProfileBase& schema, StreamKind kind, LONG streamIndex, IXMLDOMElement* pSection)
{
    return ForEachElement(pSection, [&](IXMLDOMElement* pProperty, const CComBSTR& elementName) {
        if (!IsEqualString(elementName, L"property"))
            return S_OK;
        CComBSTR name, value;
        KM_TRY(ReadAttribute(pProperty, L"name", &name));
        KM_TRY(ReadAttribute(pProperty, L"value", &value));
        const std::wstring key = name.Text();
        // The name must be known to the schema, whose default value then serves as the model for
        // parsing. An unknown name or a refused value ends the whole reading, because
        // ForEachElement stops at the first failure.
        const ProfilePropertyRestriction* description = schema.GetPropertyDescription(key);
        if (!description || !schema.AssignValue({kind, streamIndex, key}, ParseValue(value, description->defaultValue)))
            return E_POINTER;
        return S_OK;
    });
}
} // namespace

HRESULT CKMTranscoderProfileGeneric::SaveToXml(BSTR* pXml)
try
{
    KM_OUT(pXml);
    CComPtr<IXMLDOMDocument> document;
    CComPtr<IXMLDOMElement> root;
    KM_TRY(CreateXmlDocument(&document));
    KM_TRY(document->createElement(CComBSTR(L"profile"), &root));
    // Taken before the first stream count and held until the text is made, so the counts and the
    // loops that rely on them run under one lock.
    const std::lock_guard lock(m_schema->m_lock);
    KM_TRY(root->setAttribute(CComBSTR(L"version"), CComVariant(FormatVersion)));
    KM_TRY(root->setAttribute(CComBSTR(L"type"), CComVariant(m_typeKey)));
    KM_TRY(root->setAttribute(CComBSTR(L"description"), CComVariant(m_description)));
    for (const Section& section : Sections)
    {
        LONG count = m_schema->GetStreamCount(section.kind);
        // At most one general section is written, while other kinds get one for each stream: one
        // general, two video and one audio stream give general, videoStream, videoStream,
        // audioStream.
        if (section.kind == StreamKind_General)
            count = std::min(count, 1);
        for (LONG i = 0; i < count; ++i)
        {
            CComPtr<IKMProfilePropertyContainer> container;
            KM_TRY(GetProperties(section.kind, i, &container));
            KM_TRY(WritePropertySection(container, section.name, document, root));
        }
    }
    KM_TRY(AppendText(document, root, L"\n"));
    // The finished tree is attached only now; until then the document is empty and its XML would
    // lack the profile.
    KM_TRY(document->appendChild(root, nullptr));
    return document->get_xml(pXml);
}
KM_END_METHOD

HRESULT CKMTranscoderProfileGeneric::ReadGenericProfileXml(BSTR xml)
try
{
    if (!xml)
        return E_POINTER;
    CComPtr<IXMLDOMDocument> document;
    CComPtr<IXMLDOMElement> root;
    VARIANT_BOOL loaded = VARIANT_FALSE;
    // The success of loadXML alone is not enough: for malformed text it returns S_FALSE, which
    // FAILED lets through, so the flag is tested as well. The root pointer is tested for the same
    // reason.
    if (FAILED(CreateXmlDocument(&document)) || FAILED(document->loadXML(xml, &loaded)) || !loaded ||
        FAILED(document->get_documentElement(&root)) || !root)
        return E_FAIL;
    LONG version = 0;
    // Only the version that SaveToXml writes is accepted: both 1 and 3 are refused.
    if (FAILED(ReadAttribute(root, L"version", &version)) || version != FormatVersion)
        return E_FAIL;
    KM_TRY(ReadAttribute(root, L"type", &m_typeKey));
    KM_TRY(ReadAttribute(root, L"description", &m_description));
    m_schema = CreateProfileSchema(m_typeKey.Text());
    if (!m_schema)
        return E_INVALIDARG;

    // Every section is a new stream, whatever the type's usual number; those with other names are general ones.
    KM_TRY(ForEachElement(root, [this](IXMLDOMElement* pSection, const CComBSTR& name) {
        const auto section =
            std::ranges::find_if(Sections, [&name](const Section& known) { return IsEqualString(known.name, name); });
        const StreamKind kind = section == std::end(Sections) ? StreamKind_General : section->kind;
        // Tested before the stream is made: with 256 streams of a kind present, one more section
        // of that kind fails the reading.
        if (m_schema->GetStreamCount(kind) == MostStreams)
            return E_FAIL;
        m_schema->CreateStreamProperties(kind);
        const LONG count = m_schema->GetStreamCount(kind);
        // A count of 0 after the call means that the schema made no stream of this kind, and the
        // section is passed over. Otherwise the values go to the last stream, so with three video
        // streams to index 2.
        return count == 0 ? S_OK : ReadPropertySection(*m_schema, kind, count - 1, pSection);
    }));
    // Comes after all sections, when every value from the text is in place.
    return m_schema->Validate() ? S_OK : E_UNEXPECTED;
}
KM_END_METHOD
