// The sizes in which a clip can be developed, and what its scales mean.

#pragma once

#include "api/values/object.h"
#include "decode/frame_header.h"

#include <vector>

namespace zelk {

struct Resolution {
    uint32_t width;
    uint32_t height;
};

// Returns the picture's size at each scale, the largest first. A clip that is stored smaller has fewer scales.
std::vector<Resolution> resolutionsOf(
    const ZelkFrameHeader& header, const FrameRectangle& cropRect, uint32_t anamorphicMode);

class ZelkClipScaleInfo final : public TearOff<IZelkClipScaleInfo> {
public:
    ZelkClipScaleInfo(IUnknown& clip, const ZelkFrameHeader& header) : TearOff(clip), header(header) {}

    HRESULT GetBlockHeight(ZelkResolutionScale scale, int32_t* rows) override;
    HRESULT GetEffectiveScale(ZelkResolutionScale scale, ZelkResolutionScale* effectiveScale) override;

private:
    const ZelkFrameHeader header;
};

} // namespace zelk
