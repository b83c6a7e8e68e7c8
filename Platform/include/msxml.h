// The XML documents of the platform, as far as they are used. The order of the methods is this layer's own.
#pragma once

#include <oleauto.h>

// Tried in this order.
inline constexpr CLSID CLSID_DOMDocument60 = "{88D96A05-F192-11D4-A65F-0040963251E5}"_guid;
inline constexpr CLSID CLSID_DOMDocument30 = "{F5078F32-C551-11D3-89B9-0000F81FE221}"_guid;
inline constexpr CLSID CLSID_DOMDocument26 = "{F6D90F11-9C73-11D3-B32E-00C04F990BB4}"_guid;

struct IXMLDOMNode : IUnknown
{
    static constexpr IID iid = "{2933BF80-7B36-11D2-B20E-00C04F983E60}"_guid;
    virtual HRESULT get_nodeName(BSTR* name) = 0; // of texts "#text", of comments "#comment"
    virtual HRESULT get_firstChild(IXMLDOMNode** child) = 0; // S_FALSE and null: there is none
    virtual HRESULT get_nextSibling(IXMLDOMNode** sibling) = 0;
    virtual HRESULT appendChild(IXMLDOMNode* child, IXMLDOMNode** appended) = 0; // appended may be null
    virtual HRESULT get_xml(BSTR* xml) = 0;
};

struct IXMLDOMElement : IXMLDOMNode
{
    static constexpr IID iid = "{2933BF86-7B36-11D2-B20E-00C04F983E60}"_guid;
    virtual HRESULT getAttribute(BSTR name, VARIANT* value) = 0; // S_FALSE and VT_NULL: there is none
    virtual HRESULT setAttribute(BSTR name, VARIANT value) = 0;
};

struct IXMLDOMDocument : IXMLDOMNode
{
    static constexpr IID iid = "{2933BF81-7B36-11D2-B20E-00C04F983E60}"_guid;
    virtual HRESULT get_documentElement(IXMLDOMElement** element) = 0; // S_FALSE and null: there is none
    virtual HRESULT createElement(BSTR name, IXMLDOMElement** element) = 0;
    virtual HRESULT createTextNode(BSTR text, IXMLDOMNode** node) = 0;
    // VARIANT_FALSE when the text isn't well formed, declares a document type or is deeper or longer than allowed.
    virtual HRESULT loadXML(BSTR xml, VARIANT_BOOL* successful) = 0;
};
