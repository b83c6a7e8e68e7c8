// The nodes of a DVD: titles, angles, chapters and their streams.
#pragma once

#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorDisc.h"

// Must stay without methods of its own: the map below answers this id with a plain
// IItemConfiguratorDiscPrivate pointer.
struct IItemConfiguratorDvdPrivate : IItemConfiguratorDiscPrivate
{
    static constexpr IID iid = "{DDDB7385-B2CF-458E-9092-06EC758DF59D}"_guid;
};

class CKMItemConfiguratorDvdRoot : public CKMItemConfiguratorDisc
{
public:
    BEGIN_COM_MAP(CKMItemConfiguratorDvdRoot)
    COM_INTERFACE_ENTRY(IKMTranscoderItemConfigurator)
    COM_INTERFACE_ENTRY_IID(IItemConfiguratorDvdPrivate::iid, IItemConfiguratorDiscPrivate)
    END_COM_MAP()

    CKMItemConfiguratorDvdRoot();
    static HRESULT Create(IVideoDisc* pDisc, CKMItemConfiguratorDisc** ppRoot);
    HRESULT Initialize(IVideoDisc* pDisc);

protected:
    // Serves the root and, by inheritance, the nodes below it.
    HRESULT AddDiscChild(LONG index, IVideoDiscItem* pItem) override;
    // Needs m_pDiscItem, so call it only after InitializeRoot or InitializeNode has set that.
    template <class Option> HRESULT AddOptionOfDisc(const wchar_t* key)
    {
        return AddOption<Option>(key, [this](auto& option) {
            option.SetDiscItem(m_pDiscItem);
            return S_OK;
        });
    }
};
