// Transcoders whose source is a DVD or Blu-ray: a path that they open, or a wrapper that the client has opened. The
// tree of items is the wrapper's. What they do with the disc is left to the classes on top.
#pragma once

#include "KMTTranscoder/TranscoderManager/KMTVideoDisc.h"
#include "KMTTranscoder/TranscoderManager/KMTranscoderBase.h"

class CKMTranscoderDiscSource : public CKMTranscoderBase
{
public:
    HRESULT FinalConstruct();

    // For the serialization option.
    virtual HRESULT Serialize(IStream* pStream, KMT_SerializationType type) { return E_FAIL; }
    virtual HRESULT Deserialize(IStream* pStream, KMT_SerializationType type) { return E_FAIL; }

protected:
    using CKMTranscoderBase::CKMTranscoderBase;

    // Makes a wrapper the source; the texts name the two calls in the log, as those of the caller.
    HRESULT TakeDisc(IUnknown* pWrapper, REFIID privateId, const wchar_t* queryText, const wchar_t* getText,
                     const KMRuntimeLogger::Location& caller = KMRuntimeLogger::Location::current());
    // And opened it by the same path. Either wrapper may be null.
    static bool HaveSameDisc(IUnknown* pWrapper, IUnknown* pOther, REFIID privateId);
    // E_POINTER without a disc.
    HRESULT GetOpenedDisc(OpenedDisc* pOpened);

    // What jobs work with. Null after a refused path, while the items stay: their disc may come back.
    CLockedValue<CComPtr<IKMTVideoDiscPrivate>> m_pDiscWrapper;
};

class CKMTranscoderBDSource : public CKMTranscoderDiscSource, public IKMTranscoderConfiguratorSourceVideoBD
{
public:
    BEGIN_COM_MAP(CKMTranscoderBDSource)
    COM_INTERFACE_ENTRY(IKMTranscoderConfiguratorSourceVideoBD)
    COM_INTERFACE_ENTRY_CHAIN(CKMTranscoderBase)
    END_COM_MAP()

    HRESULT get_VideoBD(IKMTVideoBD** ppVideoBD) override;
    HRESULT put_VideoBD(IKMTVideoBD* pVideoBD) override;
    HRESULT GetItemConfigurator(IKMTranscoderItemConfigurator** ppRoot) override;

protected:
    explicit CKMTranscoderBDSource(std::initializer_list<const wchar_t*> targets)
        : CKMTranscoderDiscSource({KMT_CONFIGURATOR_FOLDERPATH, KMT_CONFIGURATOR_SOURCE_VIDEOBD}, targets)
    {
    }
    const wchar_t* GetRootName() const override { return L"BD"; }
    HRESULT OnSetSourcePath(BSTR bstrPath) override;

private:
    CLockedValue<CComPtr<IKMTVideoBD>> m_pVideoBDWrapper;
};

class CKMTranscoderDvdSource : public CKMTranscoderDiscSource, public IKMTranscoderConfiguratorSourceVideoDvd
{
public:
    BEGIN_COM_MAP(CKMTranscoderDvdSource)
    COM_INTERFACE_ENTRY(IKMTranscoderConfiguratorSourceVideoDvd)
    COM_INTERFACE_ENTRY_CHAIN(CKMTranscoderBase)
    END_COM_MAP()

    HRESULT get_VideoDvd(IKMTVideoDvd** ppVideoDvd) override;
    HRESULT put_VideoDvd(IKMTVideoDvd* pVideoDvd) override;
    HRESULT GetItemConfigurator(IKMTranscoderItemConfigurator** ppRoot) override;
    HRESULT Serialize(IStream* pStream, KMT_SerializationType type) override;
    HRESULT Deserialize(IStream* pStream, KMT_SerializationType type) override;
    // The tree reads the values of its items from the disc again.
    HRESULT RefreshItems();

protected:
    explicit CKMTranscoderDvdSource(std::initializer_list<const wchar_t*> targets)
        : CKMTranscoderDiscSource({KMT_CONFIGURATOR_SOURCE_VIDEODVD, KMT_CONFIGURATOR_FOLDERPATH}, targets)
    {
    }
    const wchar_t* GetRootName() const override { return L"DVD"; }
    HRESULT OnSetSourcePath(BSTR bstrPath) override;
    // The one that the wrapper has open now; null without any.
    CComPtr<IKMVideoDvd> GetVideoDvd();

private:
    CLockedValue<CComPtr<IKMTVideoDvd>> m_pVideoDvdWrapper;
};
