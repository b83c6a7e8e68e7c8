// A filter over a picture chain: it says what is to happen, the chain does it.
#pragma once

#include "Media/Component.h"
#include "Media/MediaTransform.h"
#include "Media/PictureChain.h"

namespace Media
{
class PictureStage : public CMediaTransform
{
public:
    PictureStage(const wchar_t* name, IUnknown* outer, REFCLSID clsid) : CMediaTransform(name, outer, clsid) {}

protected:
    // Under the settings lock. The first is asked often, the second once for a run: for what takes time and doesn't
    // change the size. start: the source time of pictures at time 0.
    virtual void AddSteps(const PictureFormat& source, PictureSteps& steps) = 0;
    virtual void AddDetails(const PictureFormat& result, REFERENCE_TIME start, PictureSteps& steps) {}
    virtual std::vector<AVPixelFormat> GetPixelFormats() { return {AV_PIX_FMT_YUV420P}; } // best first

    // For every setting.
    template <class Function> HRESULT Change(const Function& change)
    {
        {
            const CAutoLock lock(&m_settingsLock);
            change();
        }
        return OutputChanged();
    }

    HRESULT CheckInput(int input, const CMediaType& type) override;
    std::vector<MediaStream> GetOutputs() override;
    HRESULT Process(int input, MediaUnit unit) override;
    HRESULT OnInputEnd(int input) override;
    void OnStop() override { m_chain.reset(); }

    CCritSec m_settingsLock;

private:
    HRESULT GiveReady();

    std::unique_ptr<PictureChain> m_chain;
};
} // namespace Media
