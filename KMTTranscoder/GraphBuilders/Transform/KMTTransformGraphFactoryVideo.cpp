// Decides which pictures are processed by filters of their own before they are encoded.
#include "KMTTranscoder/GraphBuilders/GraphFactories.h"

namespace
{
// The renderer of MP4 files and their family does all of it itself, and a timeline delivers finished pictures.
bool NeedsPictureStages(const CProfileWrapper& profileWrapper, IKMRTTObjectInfo* pObjectInfo)
{
    LONG flags = 0;
    if (pObjectInfo)
        pObjectInfo->get_SourceFlags(&flags);
    return !profileWrapper.IsKdProfile() && flags != SourceFlagTimeline;
}

class CKMTTransformGraphFactoryVideo : public IKMTTransformGraphFactory
{
public:
    HRESULT CreateTransformGraph(IKMTranscoderOptions*, IKMRTTObjectInfo* pObjectInfo, CProfileWrapper& profileWrapper,
                                 IGraphBuilder* pGraph, PinList& videoPinList, PinList&) override
    {
        if (!NeedsPictureStages(profileWrapper, pObjectInfo))
            return S_FALSE;
        if (!pGraph)
            return E_POINTER;
        return videoPinList.empty() ? S_FALSE : E_NOTIMPL; // no target that needs stages is built yet
    }
    bool CanValidateProfile(IKMTranscoderOptions*, IKMRTTObjectInfo* pObjectInfo,
                            IKMTranscoderProfile* pProfile) override
    {
        return NeedsPictureStages(CProfileWrapper(pProfile), pObjectInfo);
    }
};
} // namespace

std::unique_ptr<IKMTTransformGraphFactory> GraphBuilders::CreateTransformGraphFactoryVideo()
{
    return std::make_unique<CKMTTransformGraphFactoryVideo>();
}
