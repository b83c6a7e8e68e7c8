// The nodes of a DVD: titles, angles, chapters and their streams.
#pragma once

#include "KMTTranscoder/ItemConfigurator/KMItemConfiguratorDisc.h"

struct IItemConfiguratorDvdPrivate : IItemConfiguratorDiscPrivate
{
    static constexpr IID iid = "{DDDB7385-B2CF-458E-9092-06EC758DF59D}"_guid;
};

// Nodes answer some of their options themselves.
class CKMItemConfiguratorDvdRoot : public CKMItemConfiguratorDisc, public IKMTranscoderOptionReducibility
{
public:
    BEGIN_COM_MAP(CKMItemConfiguratorDvdRoot)
    COM_INTERFACE_ENTRY(IKMTranscoderItemConfigurator)
    COM_INTERFACE_ENTRY_IID(IItemConfiguratorDvdPrivate::iid, IItemConfiguratorDiscPrivate)
    COM_INTERFACE_ENTRY(IKMTranscoderOptionReducibility)
    END_COM_MAP()

    CKMItemConfiguratorDvdRoot();
    static HRESULT Create(IVideoDisc* pDisc, CKMItemConfiguratorDisc** ppRoot);
    HRESULT Initialize(IVideoDisc* pDisc);

    HRESULT GetReductionValues(double* pFirst, double* pSecond, double* pThird) override;
    HRESULT GetReductionFlag(VARIANT_BOOL* pFlag) override;
    HRESULT SetReductionValue(double value) override;
    HRESULT GetFirstReductionInt64(LONGLONG* pValue) override;
    HRESULT GetSecondReductionInt64(LONGLONG* pValue) override;

protected:
    HRESULT AddDiscChild(LONG index, IVideoDiscItem* pItem) override;
    // Passes a call on to the disc's item.
    template <class... Arguments>
    HRESULT Reduce(HRESULT (IVideoDvdItemReduction::*method)(Arguments...), Arguments... arguments)
    {
        CComPtr<IVideoDvdItemReduction> pReduction;
        const HRESULT hr = m_pDiscItem ? m_pDiscItem.QueryInterface(&pReduction) : E_POINTER;
        return FAILED(hr) ? hr : (pReduction.p->*method)(arguments...);
    }
};
