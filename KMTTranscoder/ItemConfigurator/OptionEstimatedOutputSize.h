// How large an item's output will be, computed from its current options at each call.
#pragma once

#include "Interfaces/KMTItems.h"
#include "Interfaces/KMTOptions.h"
#include "KMTTranscoder/Options/OptionObject.h"

#include <functional>

class CProfileWrapper;

struct EstimatedSize
{
    LONGLONG minimum = 0, expected = 0, maximum = 0; // bytes
};

// The interface over one computation that item and root differ in.
class COptionEstimatedOutputSizeBase : public COptionObject<IKMTranscoderOptionEstimatedOutputSize>, public IOwnedOption
{
public:
    HRESULT GetEstimatedSize(LONGLONG* pSize) override;
    HRESULT GetEstimatedSizeRange(LONGLONG* pMinimum, LONGLONG* pMaximum) override;
    void ReleaseOwner() override { m_item.Set(nullptr); }

protected:
    virtual HRESULT EstimateItem(IKMTranscoderItemConfigurator* item, EstimatedSize& size) = 0;
    COwnerLink<IKMTranscoderItemConfigurator*> m_item;

private:
    HRESULT Estimate(EstimatedSize* size);
};

class COptionEstimatedOutputSize : public COptionEstimatedOutputSizeBase
{
public:
    // Fills the wrapper with the item's current profile.
    using ProfileSource = std::function<HRESULT(CProfileWrapper*)>;

    // The stream counts hold for an item without used stream items. The profile is that of the item's generic-profile
    // option.
    HRESULT Initialize(IKMTranscoderItemConfigurator* item, ULONG durationMs, LONG videoStreams, LONG audioStreams);
    HRESULT InitializeForListItem(IKMTranscoderItemConfigurator* item, ULONG durationMs, LONG videoStreams,
                                  LONG audioStreams, ProfileSource profileSource);

private:
    HRESULT EstimateItem(IKMTranscoderItemConfigurator* item, EstimatedSize& size) override;

    ULONG m_durationMs = 0;
    LONG m_videoStreams = 0, m_audioStreams = 0;
    ProfileSource m_profileSource; // used under the item's lock; empty: the generic-profile option
};

// The sum over the used items below a root; a DVD title that is split counts through its chapters.
class COptionEstimatedOutputSizeRoot : public COptionEstimatedOutputSizeBase
{
public:
    HRESULT Initialize(IKMTranscoderItemConfigurator* root);

private:
    HRESULT EstimateItem(IKMTranscoderItemConfigurator* root, EstimatedSize& size) override;
};
