// The nodes of a Blu-ray: titles, angles and their streams.
#pragma once

#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorDisc.h"

struct IItemConfiguratorBDRootPrivate : IItemConfiguratorDiscPrivate
{
    static constexpr IID iid = "{FB0A02C4-1F24-45B5-8143-9C65D3B9A0C9}"_guid;
};

// On all nodes but the root. What doesn't apply to a node is 0.
struct IItemConfiguratorBDPrivate : IUnknown
{
    static constexpr IID iid = "{A7C75D99-39A0-40EA-A3B3-66259CFE79B4}"_guid;
    virtual HRESULT GetTitle(LONG* pTitle) = 0; // the place of its title below the root
    virtual HRESULT GetAngle(LONG* pAngle) = 0;
    virtual HRESULT GetAudioStreamIndex(LONG* pIndex) = 0;
    virtual HRESULT GetPID(USHORT* pPID) = 0;
};

class CKMItemConfiguratorBdRoot : public CKMItemConfiguratorDisc
{
public:
    BEGIN_COM_MAP(CKMItemConfiguratorBdRoot)
    COM_INTERFACE_ENTRY(IKMTranscoderItemConfigurator)
    COM_INTERFACE_ENTRY_IID(IItemConfiguratorBDRootPrivate::iid, IItemConfiguratorDiscPrivate)
    END_COM_MAP()

    CKMItemConfiguratorBdRoot();
    static HRESULT Create(IVideoDisc* pDisc, CKMItemConfiguratorDisc** ppRoot);
    HRESULT Initialize(IVideoDisc* pDisc) { return InitializeRoot(pDisc); }

protected:
    HRESULT AddDiscChild(LONG index, IVideoDiscItem* pItem) override { return AddNode(index, 0, pItem); }
    HRESULT AddNode(LONG lTitle, LONG index, IVideoDiscItem* pItem);

private:
    LONG m_nAudioStreams = 0; // among the children so far
};
