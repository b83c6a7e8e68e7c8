// Binds the sink of a graph to a stream, a file or a reader, by the interfaces that the sink answers.
#include "KMTTranscoder/GraphBuilders/GraphFactories.h"

#include "KMTTranscoder/Helper/EncoderCapabilities/KMTWindowsMedia.h"
#include "Runtime/KMFUri.h"
#include "Runtime/KMRuntimeLogger.h"

#include <KavoFilters.h>

namespace
{
// A null filter or one without the interface gives an empty pointer, so callers can test the
// result like a bool. The reference taken by the query is dropped with the returned pointer.
template <class T> CComQIPtr<T> Query(IBaseFilter* pSinkFilter)
{
    return CComQIPtr<T>(pSinkFilter);
}

// Both methods ask for the same two interfaces, so a sink that CanConfigureStreamTarget accepts
// finds its branch in ConfigureStreamTarget.
class CKMTStreamTargetConfiguratorCustomFileWriter : public IKMTStreamTargetConfigurator
{
public:
    bool CanConfigureStreamTarget(IBaseFilter* pSinkFilter) override
    {
        return Query<ICustomKavoDigitalFileWriterSink>(pSinkFilter) || Query<ICustomFileWriterSink>(pSinkFilter);
    }
    HRESULT ConfigureStreamTarget(IBaseFilter* pSinkFilter, IStream* pStream) override
    {
        if (!pSinkFilter)
            return E_POINTER;
        // The order decides for a sink that answers both interfaces: it gets the stream through
        // this one, and a failure of SetSinkStream is returned without trying the other.
        if (const auto pSink = Query<ICustomKavoDigitalFileWriterSink>(pSinkFilter))
            return pSink->SetSinkStream(pStream);
        if (const auto pSink = Query<ICustomFileWriterSink>(pSinkFilter))
            return pSink->SetSinkStream(pStream);
        return E_NOINTERFACE;
    }
};

// Local files are written through a file sink of the Windows Media runtime.
class CKMTUriTargetConfiguratorWMAsfWriter : public IKMTUriTargetConfigurator
{
public:
    bool CanConfigureUriTarget(IBaseFilter* pSinkFilter, BSTR bstrUri) override
    {
        // A URI that gives no object, or that isn't a local file, is refused before the sink is
        // looked at.
        const auto pUri = CKMFUri::Create(bstrUri);
        return pUri && pUri->m_bLocalFile && KMTWindowsMedia::IsAsfWriter(pSinkFilter);
    }
    HRESULT ConfigureUriTarget(IBaseFilter* pSinkFilter, BSTR bstrUri) override
    {
        if (!pSinkFilter || !bstrUri)
            return E_POINTER;
        // Whether the URI is local is asked in CanConfigureUriTarget and not again here, so that
        // method has to have agreed first.
        const auto pUri = CKMFUri::Create(bstrUri);
        return pUri ? KMTWindowsMedia::SetFileSink(pSinkFilter, pUri->m_strLocalPath.c_str()) : E_FAIL;
    }
};

// Here the interface alone decides. The URI plays no part in the choice and goes to the sink as it
// came, without being parsed.
class CKMTUriTargetConfiguratorIFileSinkFilter : public IKMTUriTargetConfigurator
{
public:
    bool CanConfigureUriTarget(IBaseFilter* pSinkFilter, BSTR) override
    {
        return Query<IFileSinkFilter>(pSinkFilter) != nullptr;
    }
    HRESULT ConfigureUriTarget(IBaseFilter* pSinkFilter, BSTR bstrUri) override
    {
        const auto pSink = Query<IFileSinkFilter>(pSinkFilter);
        // E_POINTER stands both for a null filter and for one that lacks the interface.
        return pSink ? pSink->SetFileName(bstrUri, nullptr) : E_POINTER;
    }
};

// Narrower than the stream target above: a sink that answers just ICustomFileWriterSink can be
// given a stream but provides no reader here.
class CKMTSequentialReaderProviderCustomFileWriter : public IKMTSequentialReaderProvider
{
public:
    bool CanProvideSequentialReader(IBaseFilter* pSinkFilter) override
    {
        return Query<ICustomKavoDigitalFileWriterSink>(pSinkFilter) != nullptr;
    }
    HRESULT ProvideSequentialReader(IBaseFilter* pSinkFilter, IKMPCSequentialReader** ppReader) override
    {
        KM_OUT(ppReader);
        if (!pSinkFilter)
            return E_POINTER;
        CComPtr<ICustomKavoDigitalFileWriterSink> pSink;
        KM_TRY(pSinkFilter->QueryInterface(&pSink));
        return pSink->CreateSequentialReader(ppReader);
    }
};
} // namespace

std::unique_ptr<IKMTStreamTargetConfigurator> GraphBuilders::CreateStreamTargetConfiguratorCustomFileWriter()
{
    return std::make_unique<CKMTStreamTargetConfiguratorCustomFileWriter>();
}
std::unique_ptr<IKMTUriTargetConfigurator> GraphBuilders::CreateUriTargetConfiguratorWMAsfWriter()
{
    return std::make_unique<CKMTUriTargetConfiguratorWMAsfWriter>();
}
// A sink that is an ASF writer and also answers IFileSinkFilter fits both URI configurators when
// the file is local, so the order in which they are asked decides which one binds it.
std::unique_ptr<IKMTUriTargetConfigurator> GraphBuilders::CreateUriTargetConfiguratorIFileSinkFilter()
{
    return std::make_unique<CKMTUriTargetConfiguratorIFileSinkFilter>();
}
std::unique_ptr<IKMTSequentialReaderProvider> GraphBuilders::CreateSequentialReaderProviderCustomFileWriter()
{
    return std::make_unique<CKMTSequentialReaderProviderCustomFileWriter>();
}
