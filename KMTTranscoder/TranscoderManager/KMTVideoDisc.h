// What the transcoders ask of an opened DVD or Blu-ray. Inside the process only.
#pragma once

#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorDisc.h"

// These belong together, even when the wrapper is opened again meanwhile.
struct OpenedDisc
{
    std::wstring path;
    CComPtr<IVideoDisc> pDisc;
    CComPtr<CKMItemConfiguratorDisc> pRoot;
};

// The getters answer E_POINTER while no disc is open.
struct IKMTVideoDiscPrivate : IUnknown
{
    virtual HRESULT GetVideoDisc(IVideoDisc** ppDisc) = 0;
    // The next request builds a new tree from the disc.
    virtual HRESULT ReleaseItemTree() = 0;
    virtual HRESULT GetOpenedDisc(OpenedDisc* pOpened) = 0;
};
struct IKMTVideoBDPrivate : IKMTVideoDiscPrivate
{
    static constexpr IID iid = "{A0F23582-D54B-4D51-82CA-EA30A5D0795D}"_guid;
};
struct IKMTVideoDvdPrivate : IKMTVideoDiscPrivate
{
    static constexpr IID iid = "{534B0D6A-3146-4D63-A897-14B3FA59AC62}"_guid;
};
