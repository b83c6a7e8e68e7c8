// A node that mirrors an item of a DVD or Blu-ray, with everything below it.
#pragma once

#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorBase.h"
#include "Runtime/KMRuntimeLogger.h"

#include <KavoVideoDiscs.h>

#include <span>

enum class DiscItemType
{
    Other, // the root too
    Title,
    TitleMultiAngle,
    Angle,
    Chapter,
    StreamVideo,
    StreamAudio,
    StreamSubtitle,
};

// Inside the process only. Each kind of disc has it under an id of its own.
struct IItemConfiguratorDiscPrivate : IUnknown
{
    virtual HRESULT GetDiscItem(IVideoDiscItem** ppItem) = 0;
    // Reads the metadata of the node, and of all below it, from the disc again.
    virtual HRESULT RefreshMetaData() = 0;
};

class CKMItemConfiguratorDisc;
using DiscNodes = std::vector<CComPtr<CKMItemConfiguratorDisc>>;

// The tree is complete before anybody sees it, and keeps its shape.
class CKMItemConfiguratorDisc : public CKMItemConfiguratorBase, public IItemConfiguratorDiscPrivate
{
public:
    ULONG AddRef() override = 0;
    ULONG Release() override = 0;

    HRESULT GetDiscItem(IVideoDiscItem** ppItem) override;
    HRESULT RefreshMetaData() override;

    DiscItemType GetType() const { return m_type; }
    DiscNodes GetChildren() const;
    // Empty when the value can't be read.
    std::wstring GetText(const wchar_t* key);
    bool IsSplitByChapter();
    // What there is below the node: the same text on two roots means the same disc.
    std::wstring Describe();

protected:
    using Location = KMRuntimeLogger::Location;

    // The options that a type of node has, beside the use flag.
    enum Options
    {
        HasOutput = 1, // it can be a job: target, profile, changes to the picture, range and size estimate
        HasChapters = 2,
        HasSplit = 4,
        HasOrder = 8,
        StartsUsed = 16,
    };
    struct TypeRow
    {
        const wchar_t* name;
        DiscItemType type;
        int options;
    };
    // What differs between the kinds of discs.
    struct Kind
    {
        const wchar_t *typeKey, *durationKey;
        IID chapterList;
        std::span<const TypeRow> types;
    };
    explicit CKMItemConfiguratorDisc(const Kind& kind) : m_kind(kind) {}

    // The tree of a disc, with a root of that class.
    template <class Root> static HRESULT CreateTree(IVideoDisc* pDisc, CKMItemConfiguratorDisc** ppRoot);
    HRESULT InitializeRoot(IVideoDisc* pDisc);
    HRESULT InitializeNode(IVideoDiscItem* pItem, const Location& location = Location::current());
    // Makes and appends the node of the child item at that place.
    virtual HRESULT AddDiscChild(LONG index, IVideoDiscItem* pItem) = 0;

    CComPtr<IVideoDiscItem> m_pDiscItem;

private:
    HRESULT ReadMetaData();
    HRESULT Mirror();
    HRESULT AddOptions(int options, const Location& location);
    HRESULT AddOutputOptions(const Location& location);
    HRESULT ReadChapters(IKMTranscoderOptionChapters& option);
    void CountStreams(LONG& video, LONG& audio, LONG& subtitles) const;

    const Kind& m_kind;
    DiscItemType m_type = DiscItemType::Other;
};

template <class Root> HRESULT CKMItemConfiguratorDisc::CreateTree(IVideoDisc* pDisc, CKMItemConfiguratorDisc** ppRoot)
{
    if (!ppRoot)
        return E_POINTER;
    *ppRoot = nullptr;
    CComPtr<CKMItemConfiguratorDisc> root;
    HRESULT hr = pDisc ? CComUtils::CreateComObject<Root>(&root) : E_POINTER;
    if (SUCCEEDED(hr))
        hr = Guarded([&] { return static_cast<Root*>(root.p)->Initialize(pDisc); });
    if (SUCCEEDED(hr))
        *ppRoot = root.Detach();
    return hr;
}
