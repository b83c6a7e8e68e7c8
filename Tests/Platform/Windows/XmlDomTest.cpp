/*
 * Exercises the MSXML document object through COM: a tree is built and written out, parsed text is
 * walked node by node, and malformed text is refused. The fixture creates a new document for each
 * test, and its helpers share it, so a Load replaces what Xml and Attribute see next. Attribute
 * reads from the root element and therefore needs a document that has one.
 */
#include <atlbase.h>
#include <msxml.h>

#include <gtest/gtest.h>

class XmlDom : public testing::Test
{
protected:
    // A fatal failure in SetUp keeps the test body from running, so the helpers can use m_document
    // without a null check.
    void SetUp() override { ASSERT_EQ(m_document.CoCreateInstance(CLSID_DOMDocument60), S_OK); }
    bool Load(const std::wstring& text)
    {
        // Malformed text is no failing HRESULT: loadXML then returns S_FALSE, which SUCCEEDED
        // accepts, and the verdict comes through this flag.
        VARIANT_BOOL loaded = VARIANT_FALSE;
        EXPECT_TRUE(SUCCEEDED(m_document->loadXML(CComBSTR(text), &loaded)));
        return loaded == VARIANT_TRUE;
    }
    std::wstring Xml()
    {
        CComBSTR xml;
        EXPECT_EQ(m_document->get_xml(&xml), S_OK);
        return xml.Text();
    }
    std::wstring Attribute(const wchar_t* name)
    {
        CComPtr<IXMLDOMElement> root;
        CComVariant value;
        EXPECT_EQ(m_document->get_documentElement(&root), S_OK);
        return root->getAttribute(CComBSTR(name), &value) == S_OK ? CComBSTR(value.bstrVal).Text() : L"<none>";
    }

    CComPtr<IXMLDOMDocument> m_document;
};

TEST_F(XmlDom, WritesWhatWasBuilt)
{
    CComPtr<IXMLDOMElement> root, child;
    CComPtr<IXMLDOMNode> text;
    ASSERT_EQ(m_document->createElement(CComBSTR(L"profile"), &root), S_OK);
    ASSERT_EQ(m_document->createElement(CComBSTR(L"property"), &child), S_OK);
    ASSERT_EQ(m_document->createTextNode(CComBSTR(L"\n  "), &text), S_OK);
    // One value for each kind of VARIANT that has to become text: a small integer, a 64-bit one, a
    // double, a null string and characters that need escaping.
    const std::pair<const wchar_t*, CComVariant> attributes[] = {
        {L"z", 2},
        {L"a", LONGLONG{1} << 40},
        {L"double", 0.1},
        {L"null", CComVariant(static_cast<const wchar_t*>(nullptr))},
        {L"text", L"<a & \"b\">\n"}};
    for (const auto& [name, value] : attributes)
        EXPECT_EQ(child->setAttribute(CComBSTR(name), value), S_OK);
    EXPECT_EQ(child->setAttribute(CComBSTR(L"z"), CComVariant(3)), S_OK); // keeps its place
    EXPECT_TRUE(FAILED(child->setAttribute(CComBSTR(L"not a name"), CComVariant(3))));
    EXPECT_EQ(root->appendChild(text, nullptr), S_OK);
    EXPECT_EQ(root->appendChild(child, nullptr), S_OK);
    // The child already sits in root, so this would close a cycle in the tree.
    EXPECT_TRUE(FAILED(child->appendChild(root, nullptr)));
    EXPECT_EQ(m_document->appendChild(root, nullptr), S_OK);
    // The line break in the attribute is written as &#10; because a reader turns a literal one
    // into a space. The refused name leaves no trace here.
    const std::wstring wanted = L"<profile>\n  <property z=\"3\" a=\"1099511627776\" double=\"0.1\" null=\"\" "
                                L"text=\"&lt;a &amp; &quot;b&quot;&gt;&#10;\"/></profile>";
    EXPECT_EQ(Xml(), wanted);
    EXPECT_TRUE(Load(wanted));
    EXPECT_EQ(Xml(), L"<profile>" + wanted.substr(wanted.find(L"<property"))); // the blank text is dropped
}

TEST_F(XmlDom, ReadsInDocumentOrder)
{
    // The text opens with a byte order mark. In b, the pair \r\n first becomes one line end and
    // then one space, which is why the value is a single blank.
    ASSERT_TRUE(Load(L"\xFEFF<?xml version=\"1.0\"?>\r\n<!-- c --><r a='1&#x20;&apos;' b=\"\r\n\">\n "
                     L"<x/>text<!--c--><y><![CDATA[<]]></y> </r>\n"));
    EXPECT_EQ(Attribute(L"a"), L"1 '");
    EXPECT_EQ(Attribute(L"b"), L" ");
    EXPECT_EQ(Attribute(L"c"), L"<none>");
    CComPtr<IXMLDOMElement> root;
    CComPtr<IXMLDOMNode> node;
    ASSERT_EQ(m_document->get_documentElement(&root), S_OK);
    m_document = nullptr; // its nodes stay
    std::wstring names;
    ASSERT_EQ(root->get_firstChild(&node), S_OK);
    while (node)
    {
        CComBSTR name;
        EXPECT_EQ(node->get_nodeName(&name), S_OK);
        // A star marks the nodes that answer to the element interface.
        names += name.Text() + (CComQIPtr<IXMLDOMElement>(node) ? L"* " : L" ");
        CComPtr<IXMLDOMNode> next;
        const HRESULT hr = node->get_nextSibling(&next);
        // The last sibling is reported as S_FALSE with a null pointer, and that null ends the
        // loop.
        EXPECT_EQ(hr, next ? S_OK : S_FALSE);
        node = next;
    }
    // The blank runs before x and after y give no nodes, and the CDATA section is a child of y, so
    // it does not show at this level.
    EXPECT_EQ(names, L"x* #text #comment y* ");
}

TEST_F(XmlDom, RefusesWhatIsNotWellFormed)
{
    // This text is well-formed, so its refusal is about the depth of 300 levels alone.
    std::wstring nested;
    for (int i = 0; i < 300; ++i)
        nested += L"<a>";
    for (int i = 0; i < 300; ++i)
        nested += L"</a>";
    for (const std::wstring& text : {std::wstring(L""),
                                     std::wstring(L"text"),
                                     std::wstring(L"<a>"),
                                     std::wstring(L"<a></b>"),
                                     std::wstring(L"<a/><b/>"),
                                     std::wstring(L"<a b/>"),
                                     std::wstring(L"<a b='1' b='2'/>"),
                                     std::wstring(L"<a b='1'c='2'/>"),
                                     std::wstring(L"<a b='<'/>"),
                                     std::wstring(L"<a>&unknown;</a>"),
                                     std::wstring(L"<a>&#0;</a>"),
                                     std::wstring(L"<a>&#x110000;</a>"),
                                     std::wstring(L"<a>\x01</a>"),
                                     std::wstring(L"<!DOCTYPE a><a/>"),
                                     std::wstring(L"<a><!-- -- --></a>"),
                                     std::wstring(L"<a/>text"),
                                     std::wstring(L"<"),
                                     std::wstring(L"<a"),
                                     std::wstring(L"<a b='"),
                                     nested})
    {
        EXPECT_FALSE(Load(text)) << Utf8FromWide(text);
        CComPtr<IXMLDOMElement> root;
        // A failed load must leave the document without a root, not with the part read so far.
        EXPECT_EQ(m_document->get_documentElement(&root), S_FALSE);
    }
    EXPECT_TRUE(Load(L"<a/>"));
}
