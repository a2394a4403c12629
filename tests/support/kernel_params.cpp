// The values treat no two channels alike, so that a mistake in any stage shows in the picture.

#include "kernel_params.h"

#include <cmath>
#include <cstring>

namespace zelk::test {

std::unique_ptr<OutputKernelParams> makeKernelParams(uint32_t format, uint32_t flags, uint32_t anamorphicMode)
{
    auto params = std::make_unique<OutputKernelParams>();
    // Takes the low two bits of the format index, so formats 1 and 5 share phase 1.
    params->colourSitePhase = format & 3;
    params->curveSlope = 4;
    params->curveOffset = 128.5f;
    params->curveQuadratic = 0.0035f;
    params->curveLinear = 1.7f;
    params->curveConstant = 317.3f;
    params->curveKnee = 96;
    params->curveColourOffset = 512.75f;
    params->gradientFloor = 30;
    params->saturationFactor = -0.1f;
    params->lutScale = flags & OutputKernelFlags::HighlightRecovery ? 0.0625f : 0.5f;
    params->inputLevel0 = 512;
    params->inputLevel1 = 256;
    params->colourMatrix = {1.6f, -0.4f, -0.2f, 1.4f, 0.05f, -0.5f};
    params->compressionMatrix = {1.37f, -0.29f, -0.07f, 1.15f, 0.09f, -0.37f};
    params->channelGain = {1.9f, 1, 1.5f};
    params->channelOffset = {-716.8f, -256, -512};
    params->colourSubsampleX = params->colourSubsampleY = 2;
    // The weights repeat every four entries: A runs 0.1, 0.2, 0.3, 0.4 while B runs 0.4, 0.3, 0.2,
    // 0.1. Swapped tables or a shifted index therefore change the result.
    for (size_t i = 0; i < 20; ++i) {
        params->cellWeightsA[i] = 0.1f + float(i % 4) / 10;
        params->cellWeightsB[i] = 0.4f - float(i % 4) / 10;
    }
    params->highlightScale = 10.f / 40000;
    params->highlightOffset = -9;
    params->highlightPasses = {{{1, 2, 1.9f, 1.5f}, {2, 1, 1.27f, 0.67f}}};
    params->gamutParams = {1 / 700.f, 0, 0.34375f, 0.375f, 3.5555556f, 0.5714286f};
    params->rollOffParams = {0, 0.02f, 0.5f, -0.5f, -0.2f, -0.3f};
    params->anamorphicMode = anamorphicMode;
    const bool needsFloats = flags & (OutputKernelFlags::Saturation | OutputKernelFlags::Post3DLut);
    // With either of these flags the table holds floats, whatever the output format is. Otherwise
    // an entry is as wide as a sample of the format.
    const int entryBytes = needsFloats ? 4 : outputFormats[format].sampleBytes;
    // A square root curve from 0 to 1. Entry 8192 is about 0.5, which is 127 as a byte, and entry
    // 32767 is 1, which is 255 or 65535.
    for (size_t i = 0; i < 32768; ++i) {
        const float value = std::sqrt(float(i) / 32767);
        const uint8_t narrow = uint8_t(value * 255);
        const uint16_t wide = uint16_t(value * 65535);
        // The table is addressed in bytes, so the index is multiplied by the entry size, and
        // memcpy avoids writing through a pointer of another type.
        if (entryBytes == 4)
            std::memcpy(&params->outputLut[4 * i], &value, 4);
        else if (entryBytes == 2)
            std::memcpy(&params->outputLut[2 * i], &wide, 2);
        else
            std::memcpy(&params->outputLut[i], &narrow, 1);
    }
    return params;
}

} // namespace zelk::test
