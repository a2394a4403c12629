// Sizes follow from the crop, which is kept in whole blocks at every scale.

#include "api/clip/clip_resolutions.h"

#include "api/clip/resolution_scale.h"
#include "kernels/params.h"

namespace zelk {

std::vector<Resolution> resolutionsOf(
    const ZelkFrameHeader& header, const FrameRectangle& cropRect, uint32_t anamorphicMode)
{
    // Stops once the geometry reports index 3, so a clip whose scales get there early has a
    // shorter list. The test comes after the push, so the size at that index is still included.
    const BlockSize& block = blockSizePair(header);
    std::vector<Resolution> resolutions;
    for (uint32_t scale = 0; scale < resolutionScales.size(); ++scale) {
        const ScaledGeometry geometry = computeScaledGeometry(header, cropRect, scale);
        const BlockSize& scaled = MacroblockScaleTable[header.layoutVariant][geometry.scaleIndex].plane0;
        // Multiplies before dividing, as scaled.rows / block.rows alone would be cut to 0 for a
        // smaller block. With 16 rows scaled to 8, a height of 1088 gives 1088 * 8 / 16 = 544.
        const uint32_t height = geometry.rectangle.height * scaled.rows / block.rows;
        resolutions.push_back(
            {geometry.rectangle.width * scaled.columns / block.columns, rowGroups[anamorphicMode].squeeze(height)});
        if (geometry.scaleIndex == 3) break;
    }
    return resolutions;
}

HRESULT ZelkClipScaleInfo::GetBlockHeight(ZelkResolutionScale scale, int32_t* rows)
{
    const uint32_t effective = effectiveScaleIndex(resolutionScaleToIndex(scale).index, header);
    return give(int32_t(MacroblockScaleTable[header.layoutVariant][effective].plane0.rows), rows);
}

HRESULT ZelkClipScaleInfo::GetEffectiveScale(ZelkResolutionScale scale, ZelkResolutionScale* effectiveScale)
{
    // The flip plays no part in finding the effective scale, so it is set aside and then put back
    // into the result.
    const auto [index, flip] = resolutionScaleToIndex(scale);
    return give(indexToResolutionScale(effectiveScaleIndex(index, header), flip), effectiveScale);
}

} // namespace zelk
