// The platform's XML documents: a tree of plain nodes and small objects that point into it.
#include <ClassTable.h>
#include <msxml.h>

#include <algorithm>
#include <deque>

namespace
{
// Documents come from outside too.
constexpr size_t LongestText = 8 << 20; // characters
// This bounds the elements open at once. Write calls itself once for each level, so it also bounds
// the recursion for a document as it was read.
constexpr int Deepest = 256;
// Attributes compares each new name with all earlier ones, so a full element costs 0 + 1 + ... +
// 255 = 32640 comparisons and no more.
constexpr size_t MostAttributes = 256; // of one element

// The order matters: get_nodeName uses the value as an index into its table of names.
enum class NodeKind
{
    Document,
    Element,
    Text,
    CData,
    Comment,
    Instruction, // the XML declaration too
};

// The pointers own nothing, for the tree holds the nodes. While a node has a parent,
// parent->children[position] is the node itself; Append and Remove keep this true.
struct Node
{
    NodeKind kind;
    std::wstring name; // of elements and instructions
    std::wstring text; // of all others
    std::vector<std::pair<std::wstring, std::wstring>> attributes;
    Node* parent = nullptr;
    size_t position = 0; // among the parent's children
    std::vector<Node*> children;
};

// All nodes of a document live as long as one of its objects.
struct Tree
{
    // A deque that grows at its end leaves its elements where they are, so every Node* stays
    // valid; a vector would move them. It has to stand before `document`, whose initializer
    // already adds to it.
    std::deque<Node> nodes;
    Node* document = New(NodeKind::Document);

    // The new node has no parent until Append. One that is never attached, or is taken out again,
    // still stays in memory until the tree goes.
    Node* New(NodeKind kind, std::wstring name = {}, std::wstring text = {})
    {
        return &nodes.emplace_back(Node{kind, std::move(name), std::move(text)});
    }
};

// The child must have a parent. Those behind it move up and are renumbered: without the one at 1
// of four, 2 and 3 become 1 and 2. The child's own position is stale until the next Append.
void Remove(Node* child)
{
    auto& siblings = child->parent->children;
    siblings.erase(siblings.begin() + static_cast<ptrdiff_t>(child->position));
    for (size_t i = child->position; i < siblings.size(); ++i)
        siblings[i]->position = i;
    child->parent = nullptr;
}

// The child must not be in another list any more, or two lists would hold it with only one
// position.
void Append(Node* parent, Node* child)
{
    child->position = parent->children.size();
    parent->children.push_back(child);
    child->parent = parent;
}

bool IsBlank(wchar_t c)
{
    return c == ' ' || c == '\t' || c == '\n' || c == '\r';
}

// May the character stand in a document at all?
bool IsAllowed(uint32_t c)
{
    // Below 0x20 only tab, line feed and carriage return pass. The ranges above leave out the
    // surrogates 0xD800 to 0xDFFF as well as 0xFFFE and 0xFFFF.
    return c < 0x20 ? IsBlank(static_cast<wchar_t>(c))
                    : c < 0xD800 || (c >= 0xE000 && c < 0xFFFE) || (c >= 0x10000 && c < 0x110000);
}

// Digits, '-' and '.' can't come first: "a1" is a name and "1a" isn't. From 0x80 up there is no
// finer distinction.
bool IsNameCharacter(wchar_t c, bool first)
{
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || c == ':' || c >= 0x80 ||
           (!first && ((c >= '0' && c <= '9') || c == '-' || c == '.'));
}

bool IsName(std::wstring_view name)
{
    for (size_t i = 0; i < name.size(); ++i)
        if (!IsNameCharacter(name[i], i == 0))
            return false;
    return !name.empty();
}

struct Entity
{
    std::wstring_view name;
    wchar_t character;
};
// Used in both directions: Reference looks for the name, WriteEscaped for the character.
constexpr Entity Entities[] = {{L"amp", '&'}, {L"lt", '<'}, {L"gt", '>'}, {L"quot", '"'}, {L"apos", '\''}};

// --------------------------------------------------------------------------------------------------------- reading
struct NotWellFormed
{
};

// Takes the text from the front: m_rest is what is still unread, and each step shortens it. Any
// error leaves by way of NotWellFormed with the nodes made so far still in the tree, so the caller
// has to throw that tree away. The text must outlive the reader, which only looks at it.
class Reader
{
public:
    Reader(std::wstring_view text, Tree* tree) : m_rest(text), m_tree(tree) {}

    void Read()
    {
        Skip(L"\xFEFF");
        Node* document = m_tree->document;
        // The blank tells the declaration from other instructions, such as "<?xml-stylesheet".
        // Content refuses a declaration, so it must be taken here first.
        if (m_rest.starts_with(L"<?xml") && m_rest.size() > 5 && IsBlank(m_rest[5]))
            Instruction(document);
        Content(document);
        const auto isElement = [](const Node* node) { return node->kind == NodeKind::Element; };
        // Comments and instructions may stand beside the one outermost element, but neither none
        // nor a second element will do.
        Check(std::ranges::count_if(document->children, isElement) == 1);
    }

private:
    static void Check(bool isWellFormed)
    {
        if (!isWellFormed)
            throw NotWellFormed();
    }
    bool Skip(std::wstring_view mark)
    {
        const bool is = m_rest.starts_with(mark);
        if (is)
            m_rest.remove_prefix(mark.size());
        return is;
    }
    // Tells whether there was any blank, for Attributes asks for one before each name.
    bool SkipBlanks()
    {
        const size_t before = m_rest.size();
        while (!m_rest.empty() && IsBlank(m_rest[0]))
            m_rest.remove_prefix(1);
        return m_rest.size() < before;
    }
    // Everything before the mark, which is passed too.
    std::wstring_view Until(std::wstring_view mark)
    {
        // The result is a view into the source, not a copy. A missing mark ends the reading
        // instead of giving the rest.
        const size_t end = m_rest.find(mark);
        Check(end != m_rest.npos);
        const std::wstring_view text = m_rest.substr(0, end);
        m_rest.remove_prefix(end + mark.size());
        return text;
    }
    std::wstring Name()
    {
        size_t length = 0;
        while (length < m_rest.size() && IsNameCharacter(m_rest[length], length == 0))
            ++length;
        Check(length > 0);
        std::wstring name(m_rest.substr(0, length));
        m_rest.remove_prefix(length);
        return name;
    }

    // Plain text with its line ends made one character and its references resolved.
    static std::wstring Text(std::wstring_view raw, bool isAttribute)
    {
        std::wstring out;
        out.reserve(raw.size());
        for (size_t i = 0; i < raw.size(); ++i)
        {
            // Of "\r\n" only the second character is kept, and a lone '\r' becomes '\n'. In an
            // attribute each of these blanks becomes a space, but one that is written as a
            // reference, such as "&#10;", stays as it is.
            const wchar_t c = raw[i];
            Check(IsAllowed(static_cast<uint32_t>(c)));
            if (c == '&')
            {
                const size_t end = raw.find(L';', i);
                Check(end != raw.npos);
                out += Reference(raw.substr(i + 1, end - i - 1));
                // Now at the semicolon, which the loop steps over: in "a&lt;b" i goes from 1 to 4,
                // then on to 'b' at 5. The resolved character isn't looked at again, so "&amp;lt;"
                // gives "&lt;" and not '<'.
                i = end;
            }
            else if (c == '\r' && i + 1 < raw.size() && raw[i + 1] == '\n')
                continue;
            else if (IsBlank(c))
                out += isAttribute ? L' ' : c == '\r' ? L'\n' : c;
            else
                out += c;
        }
        return out;
    }
    // Gets what stands between '&' and ';'. A document type is refused, so no names can be
    // declared beyond those in the table.
    static wchar_t Reference(std::wstring_view name)
    {
        if (!name.starts_with(L'#'))
        {
            const auto entity = std::ranges::find(Entities, name, &Entity::name);
            Check(entity != std::end(Entities));
            return entity->character;
        }
        name.remove_prefix(1);
        const int radix = name.starts_with(L'x') ? 16 : 10;
        name.remove_prefix(radix == 16);
        // Eight digits are at most 0xFFFFFFFF, which fits the 64-bit value with room to spare. The
        // first one is checked here so that no sign or blank gets to the conversion.
        Check(!name.empty() && name.size() <= 8 && iswxdigit(static_cast<wint_t>(name[0])));
        const std::wstring digits(name);
        const wchar_t* end = nullptr;
        const int64_t value = WideToInt64(digits.c_str(), &end, radix);
        // The conversion must have used every character, so "#12z" fails, while "#x41" and "#65"
        // both give 'A'.
        Check(*end == 0 && value > 0 && value < 0x110000 && IsAllowed(static_cast<uint32_t>(value)));
        return static_cast<wchar_t>(value);
    }

    void Instruction(Node* parent)
    {
        m_rest.remove_prefix(2); // "<?"
        std::wstring name = Name();
        const std::wstring_view text = Until(L"?>");
        Check(text.empty() || IsBlank(text[0]));
        // With nothing but blanks the search gives npos, which the minimum turns into the length,
        // so that substr gives an empty text instead of throwing.
        const size_t start = std::min(text.find_first_not_of(L" \t\r\n"), text.size());
        Append(parent, m_tree->New(NodeKind::Instruction, std::move(name), std::wstring(text.substr(start))));
    }

    // Everything between the tags of an element, or all of a document.
    void Content(Node* root)
    {
        // Goes down and up by moving `parent`, without recursion, so nested elements cost no stack
        // here.
        Node* parent = root;
        int depth = 0;
        while (!m_rest.empty())
        {
            if (m_rest[0] != '<')
            {
                // Without another '<' the search gives npos, and substr then takes all that is
                // left.
                const std::wstring_view raw = m_rest.substr(0, m_rest.find(L'<'));
                m_rest.remove_prefix(raw.size());
                // Judged before references are resolved: the space in "<a> <b/></a>" makes no
                // node, but "&#32;" does. Outside the outermost element only blanks are accepted.
                const bool isBlank = std::ranges::all_of(raw, IsBlank);
                Check(isBlank || (parent != root && raw.find(L"]]>") == raw.npos));
                if (!isBlank)
                    Append(parent, m_tree->New(NodeKind::Text, {}, Text(raw, false)));
            }
            else if (Skip(L"<!--"))
            {
                // The first "--" has to be the end, so a comment with "--" inside fails at the
                // next check.
                const std::wstring_view text = Until(L"--");
                Check(Skip(L">"));
                Append(parent, m_tree->New(NodeKind::Comment, {}, std::wstring(text)));
            }
            else if (m_rest.starts_with(L"<?"))
            {
                Check(!m_rest.starts_with(L"<?xml ")); // only at the very beginning
                Instruction(parent);
            }
            else if (parent != root && Skip(L"<![CDATA["))
                Append(parent, m_tree->New(NodeKind::CData, {}, std::wstring(Until(L"]]>"))));
            else if (Skip(L"</"))
            {
                // At the top level there is nothing to close, and this is found before the name is
                // read. "<a></b>" fails because the names differ.
                Check(parent != root && Name() == parent->name);
                SkipBlanks();
                Check(Skip(L">"));
                parent = parent->parent;
                --depth;
            }
            else
            {
                // What is left must be a start tag. CDATA at the top level comes here too and
                // fails because '!' can't begin a name.
                m_rest.remove_prefix(1);
                Node* element = m_tree->New(NodeKind::Element, Name()); // "<!DOCTYPE" is no name
                Append(parent, element);
                if (Attributes(element))
                {
                    parent = element;
                    // Only open elements count: 256 within each other are accepted, the next one
                    // isn't. An empty element never becomes the parent and leaves the depth alone.
                    Check(++depth <= Deepest);
                }
            }
        }
        // The text may end with elements still open, as in "<a>", and then `parent` isn't back at
        // the root.
        Check(parent == root);
    }

    // Reads up to the end of a start tag; false when the element is empty.
    bool Attributes(Node* element)
    {
        for (;;)
        {
            const bool separated = SkipBlanks();
            if (Skip(L"/>"))
                return false;
            if (Skip(L">"))
                return true;
            // The blank is needed only if another attribute follows: <a b="1"> is fine, but <a
            // b="1"c="2"> isn't.
            Check(separated && element->attributes.size() < MostAttributes);
            std::wstring name = Name();
            SkipBlanks();
            Check(Skip(L"="));
            SkipBlanks();
            Check(!m_rest.empty() && (m_rest[0] == '"' || m_rest[0] == '\''));
            // The value ends at the same kind of quote that began it, so the other kind may stand
            // inside.
            const std::wstring quote(1, m_rest[0]);
            m_rest.remove_prefix(1);
            const std::wstring_view raw = Until(quote);
            Check(raw.find(L'<') == raw.npos);
            for (const auto& attribute : element->attributes)
                Check(attribute.first != name);
            element->attributes.emplace_back(std::move(name), Text(raw, true));
        }
    }

    std::wstring_view m_rest;
    Tree* m_tree;
};

// --------------------------------------------------------------------------------------------------------- writing
void WriteEscaped(const std::wstring& text, bool isAttribute, std::wstring* out)
{
    for (const wchar_t c : text)
    {
        // Write puts attributes in double quotes, so '"' needs its entity only there and '\''
        // never does. In an attribute, a quote and a line feed become "&quot;" and "&#10;", which
        // Text turns back into the same characters.
        const auto entity = std::ranges::find(Entities, c, &Entity::character);
        if (!IsAllowed(static_cast<uint32_t>(c)))
            *out += L'\xFFFD'; // would make the document unreadable
        else if (entity != std::end(Entities) && c != '\'' && (c != '"' || isAttribute))
            ((*out += L'&') += entity->name) += L';';
        else if (c == '\r' || (isAttribute && (c == '\n' || c == '\t'))) // a reader would make another blank of it
            *out += L"&#" + std::to_wstring(static_cast<int>(c)) + L";";
        else
            *out += c;
    }
}

// Adds to what is already in `out`. CDATA, comments and instructions go out as they are, for the
// reader doesn't resolve references in them either.
void Write(const Node& node, std::wstring* out)
{
    switch (node.kind)
    {
    case NodeKind::Text:
        WriteEscaped(node.text, false, out);
        return;
    case NodeKind::CData:
        *out += L"<![CDATA[" + node.text + L"]]>";
        return;
    case NodeKind::Comment:
        *out += L"<!--" + node.text + L"-->";
        return;
    case NodeKind::Instruction:
        *out += L"<?" + node.name + (node.text.empty() ? L"" : L" ") + node.text + L"?>";
        return;
    case NodeKind::Document:
    case NodeKind::Element:
        break;
    }
    const bool isElement = node.kind == NodeKind::Element;
    if (isElement)
    {
        (*out += L'<') += node.name;
        for (const auto& [name, value] : node.attributes)
        {
            ((*out += L' ') += name) += L"=\"";
            WriteEscaped(value, true, out);
            *out += L'"';
        }
        // An element that was read as "<a></a>" has no children either, so it comes out as "<a/>".
        if (node.children.empty())
        {
            *out += L"/>";
            return;
        }
        *out += L'>';
    }
    for (const Node* child : node.children)
        Write(*child, out);
    if (isElement)
        ((*out += L"</") += node.name) += L'>';
}

// --------------------------------------------------------------------------------------------------------- objects
// The way from an object to its node, for appendChild.
struct INodeAccess : IUnknown
{
    // Asking an object for this id is how appendChild finds out whether a node is one of ours
    // before it relies on the tree behind it.
    static constexpr IID iid = "{6E2F7B0C-5C1D-4A2E-9E57-31D0B7C4A98F}"_guid;
    virtual const std::shared_ptr<Tree>& GetTree() = 0;
    virtual Node* GetNode() = 0;
};

// Declared early because the objects make one another: the methods of NodeObject need it, and its
// definition needs ElementObject.
HRESULT CreateNodeObject(const std::shared_ptr<Tree>& tree, Node* node, REFIID id, void** out);

// S_FALSE and null for no node, as the interfaces answer.
template <class Interface> HRESULT ReturnNode(const std::shared_ptr<Tree>& tree, Node* node, Interface** out)
{
    if (!out)
        return E_INVALIDARG;
    *out = nullptr;
    // The id belongs to the same interface as `out`, which is what makes the cast right.
    return node ? CreateNodeObject(tree, node, Interface::iid, reinterpret_cast<void**>(out)) : S_FALSE;
}

HRESULT ReturnText(const std::wstring& text, BSTR* out)
{
    // The length is passed along, so zeros within the text survive. An empty text gives an empty
    // string, not null, so null can only mean a failed allocation.
    if (!out)
        return E_INVALIDARG;
    *out = SysAllocStringLen(text.c_str(), static_cast<UINT>(text.size()));
    return *out ? S_OK : E_OUTOFMEMORY;
}

std::wstring TextOf(BSTR text)
{
    // A null BSTR counts as empty, for SysStringLen gives 0 for it.
    return {text ? text : L"", SysStringLen(text)};
}

// A light handle: it shares the tree and points to one node. Asking twice for the same node gives
// two objects, so compare nodes and not interface pointers. Both members must be set before a
// method is called.
template <class Interface>
class NodeObject : public CComObjectRootEx<CComMultiThreadModel>, public Interface, public INodeAccess
{
public:
    BEGIN_COM_MAP(NodeObject)
    COM_INTERFACE_ENTRY(Interface)
    COM_INTERFACE_ENTRY(IXMLDOMNode)
    COM_INTERFACE_ENTRY(INodeAccess)
    END_COM_MAP()

    const std::shared_ptr<Tree>& GetTree() override { return m_tree; }
    Node* GetNode() override { return m_node; }

    HRESULT get_nodeName(BSTR* name) override
    {
        // Elements and instructions bring their own names; for the other kinds the entry is picked
        // by the value of NodeKind.
        constexpr const wchar_t* names[] = {L"#document", L"", L"#text", L"#cdata-section", L"#comment", L""};
        return ReturnText(m_node->name.empty() ? names[static_cast<size_t>(m_node->kind)] : m_node->name, name);
    }
    HRESULT get_firstChild(IXMLDOMNode** child) override
    {
        return ReturnNode(m_tree, m_node->children.empty() ? nullptr : m_node->children.front(), child);
    }
    HRESULT get_nextSibling(IXMLDOMNode** sibling) override
    {
        // The parent is checked first because a node that was taken out still has its old
        // position.
        const Node* parent = m_node->parent;
        const size_t next = m_node->position + 1;
        return ReturnNode(m_tree, parent && next < parent->children.size() ? parent->children[next] : nullptr, sibling);
    }
    HRESULT appendChild(IXMLDOMNode* child, IXMLDOMNode** appended) override
    {
        if (appended)
            *appended = nullptr;
        const CComQIPtr<INodeAccess> access = child;
        // A node of another document is refused: it would be gone with its own tree while this one
        // still pointed to it.
        if (!access || access->GetTree() != m_tree)
            return E_INVALIDARG;
        Node* node = access->GetNode();
        const bool takesChildren = m_node->kind == NodeKind::Element || m_node->kind == NodeKind::Document;
        // Going up from here finds the node itself or one above it, which would close a circle and
        // make Write go on without end. The loop runs at least once, so it also turns away kinds
        // that take no children.
        for (const Node* above = m_node; above; above = above->parent)
            if (above == node || !takesChildren)
                return E_FAIL;
        return Guarded([&] {
            // Makes room before anything changes: if memory runs out, the node is still in its old
            // place, and the later push_back needs no allocation. A node that is already a child
            // here moves to the end: a, b, c becomes b, c, a.
            m_node->children.reserve(m_node->children.size() + 1);
            if (node->parent)
                Remove(node);
            Append(m_node, node);
            return appended ? child->QueryInterface(appended) : S_OK;
        });
    }
    HRESULT get_xml(BSTR* xml) override
    {
        return Guarded([&] {
            std::wstring text;
            Write(*m_node, &text);
            return ReturnText(text, xml);
        });
    }

    std::shared_ptr<Tree> m_tree;
    Node* m_node = nullptr;
};

class ElementObject : public NodeObject<IXMLDOMElement>
{
public:
    HRESULT getAttribute(BSTR name, VARIANT* value) override
    {
        if (!value)
            return E_INVALIDARG;
        // The type becomes VT_BSTR only once there is a string, so a missing attribute or a failed
        // allocation leaves VT_NULL, which the caller can clear without harm.
        VariantInit(value);
        value->vt = VT_NULL;
        const auto found = Find(TextOf(name));
        if (found == m_node->attributes.end())
            return S_FALSE;
        const HRESULT hr = ReturnText(found->second, &value->bstrVal);
        value->vt = SUCCEEDED(hr) ? VT_BSTR : VT_NULL;
        return hr;
    }
    HRESULT setAttribute(BSTR name, VARIANT value) override
    {
        return Guarded([&] {
            std::wstring key = TextOf(name);
            CComVariant text;
            // Values of other types are converted, so the number 5 is stored as "5". Nothing has
            // changed yet if the name or the conversion fails.
            const HRESULT hr = IsName(key) ? text.ChangeType(VT_BSTR, &value) : E_INVALIDARG;
            if (FAILED(hr))
                return hr;
            // A known attribute keeps its place, and a new one goes last; Write puts them out in
            // this order.
            const auto found = Find(key);
            if (found == m_node->attributes.end())
                m_node->attributes.emplace_back(std::move(key), TextOf(text.bstrVal));
            else
                found->second = TextOf(text.bstrVal);
            return S_OK;
        });
    }

private:
    // The iterator holds only until an attribute is added, which may move them all.
    std::vector<std::pair<std::wstring, std::wstring>>::iterator Find(const std::wstring& name)
    {
        return std::ranges::find(m_node->attributes, name, &std::pair<std::wstring, std::wstring>::first);
    }
};

class DocumentObject : public NodeObject<IXMLDOMDocument>
{
public:
    // Gives the object an empty document from the start, so nodes can be created without loadXML.
    HRESULT FinalConstruct()
    {
        NewTree();
        return S_OK;
    }
    HRESULT get_documentElement(IXMLDOMElement** element) override
    {
        // Comments and instructions may come before the outermost element, so the first child
        // won't do.
        const auto& all = m_node->children;
        const auto found = std::ranges::find(all, NodeKind::Element, &Node::kind);
        return ReturnNode(m_tree, found == all.end() ? nullptr : *found, element);
    }
    HRESULT createElement(BSTR name, IXMLDOMElement** element) override
    {
        return Guarded([&] {
            std::wstring text = TextOf(name);
            return IsName(text) ? ReturnNode(m_tree, m_tree->New(NodeKind::Element, std::move(text)), element)
                                : E_INVALIDARG;
        });
    }
    HRESULT createTextNode(BSTR text, IXMLDOMNode** node) override
    {
        return Guarded([&] { return ReturnNode(m_tree, m_tree->New(NodeKind::Text, {}, TextOf(text)), node); });
    }
    HRESULT loadXML(BSTR xml, VARIANT_BOOL* successful) override
    {
        if (!successful)
            return E_INVALIDARG;
        *successful = VARIANT_FALSE;
        return Guarded([&] {
            // Objects handed out earlier keep the old tree alive and go on working with it.
            // appendChild refuses them from now on, for their tree is no longer this one.
            NewTree();
            try
            {
                // Too long a text is answered like a malformed one: S_FALSE and an empty document.
                if (SysStringLen(xml) > LongestText)
                    throw NotWellFormed();
                Reader({xml ? xml : L"", SysStringLen(xml)}, m_tree.get()).Read();
                *successful = VARIANT_TRUE;
                return S_OK;
            }
            catch (const NotWellFormed&)
            {
                // Drops the nodes that were read before the error.
                NewTree();
                return S_FALSE;
            }
        });
    }

private:
    // Both must change together, for m_node points into the tree that m_tree keeps.
    void NewTree()
    {
        m_tree = std::make_shared<Tree>();
        m_node = m_tree->document;
    }
};

template <class Object> HRESULT CreateNodeObject(const std::shared_ptr<Tree>& tree, Node* node, REFIID id, void** out)
{
    CComObjectNoLock<Object>* object = nullptr;
    const HRESULT hr = CComObjectNoLock<Object>::Construct(&object);
    if (FAILED(hr))
        return hr;
    // Holds the object while it is filled in. If QueryInterface then fails, the holder still gives
    // back its reference.
    const CComPtr<INodeAccess> holder(object);
    object->m_tree = tree;
    object->m_node = node;
    return object->QueryInterface(id, out);
}

// Only elements have attributes, so only they get the larger interface.
HRESULT CreateNodeObject(const std::shared_ptr<Tree>& tree, Node* node, REFIID id, void** out)
{
    return node->kind == NodeKind::Element ? CreateNodeObject<ElementObject>(tree, node, id, out)
                                           : CreateNodeObject<NodeObject<IXMLDOMNode>>(tree, node, id, out);
}

// All three ids lead to the same class, so the version a client asks for makes no difference to
// how its document behaves.
const ClassRegistration registration({{CLSID_DOMDocument60, CreateComponent<DocumentObject>, L"XML document 6.0"},
                                      {CLSID_DOMDocument30, CreateComponent<DocumentObject>, L"XML document 3.0"},
                                      {CLSID_DOMDocument26, CreateComponent<DocumentObject>, L"XML document 2.6"}});
} // namespace
