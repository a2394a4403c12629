// The parameter block that kernels read, what it is made from, and the formats of pictures.

#pragma once

#include "colour/processing_parameters.h"
#include "corvantine_raw_api.h"

#include <array>
#include <cstddef>
#include <cstdint>

namespace zelk {

// The part of plane 0 that becomes the picture, in samples at the decode scale.
struct OutputRect {
    uint32_t x;
    uint32_t y;
    uint32_t width;
    uint32_t height;

    bool operator==(const OutputRect&) const = default;
};

struct PlaneRect {
    uint32_t width;
    uint32_t height;
    uint32_t x;
    uint32_t y;
};

// An anamorphic mode turns groups of plane rows into fewer output rows.
struct RowGroup {
    int planeRows;
    int outputRows;

    uint32_t squeeze(uint32_t rows) const { return rows / planeRows * outputRows; }
};
constexpr std::array<RowGroup, 6> rowGroups{{{1, 1}, {4, 3}, {3, 2}, {5, 3}, {9, 5}, {2, 1}}};

// Lifts a clipped channel to what the reference channel and the other channel make likely.
struct HighlightPass {
    uint16_t target;
    uint16_t partner;
    float refRatio;
    float partnerRatio;
};

// The weights for one colour plane of the cell layouts at reduced scale. cellWeights() in params.cpp describes the five
// groups of four.
using CellWeightSet = std::array<float, 20>;

// Everything that kernels and plane reconstruction read of a frame's processing parameters and geometry. Libraries with
// kernels for other instruction sets receive this block too, so its layout is fixed. The built-in kernels don't read
// inputBias, lutShift and colourSubsampleX.
struct OutputKernelParams {
    uint32_t colourSitePhase;
    float curveSlope; // input curve below the knee
    float curveOffset;
    float curveQuadratic; // input curve from the knee on
    float curveLinear;
    float curveConstant;
    float curveKnee;
    float curveColourOffset; // value of the curve at the knee
    float inputBias;
    float gradientFloor; // steps below it count as noise
    float saturationFactor;
    uint32_t lutShift;
    float lutScale;
    float inputLevel0;                 // black before the gains
    float inputLevel1;                 // black after them
    std::array<float, 6> colourMatrix; // the first two columns; the third follows, since each row sums to 1
    std::array<float, 6> compressionMatrix;
    std::array<float, 3> channelOffset;
    std::array<float, 3> channelGain;
    PlaneRect planeRect;
    PlaneRect chromaPlaneRect;
    uint32_t colourSubsampleX;
    uint32_t colourSubsampleY;
    uint32_t planeRows; // rows of plane 0, or 0 when they are not known
    CellWeightSet cellWeightsA;
    CellWeightSet cellWeightsB;
    float highlightScale;
    float highlightOffset;
    uint32_t highlightLowChannel;
    std::array<HighlightPass, 2> highlightPasses;
    std::array<float, 6> gamutParams;
    std::array<float, 6> rollOffParams;
    uint32_t anamorphicMode;
    uint8_t highlightRecovery;
    uint8_t gamutCompression;
    uint8_t chromaRollOff;
    uint8_t reserved;
    alignas(4) std::array<std::byte, 4 * outputLutSize> outputLut; // entries of u8, u16 or float

    int rowLimit() const { return planeRows ? int(planeRows) : 1 << 30; }
};
static_assert(offsetof(OutputKernelParams, planeRect) == 132 && offsetof(OutputKernelParams, cellWeightsA) == 176 &&
              offsetof(OutputKernelParams, gamutParams) == 372 && offsetof(OutputKernelParams, outputLut) == 428 &&
              sizeof(OutputKernelParams) == 131500);

// What the parameter block depends on besides the processing parameters.
struct OutputRequest {
    uint32_t layoutVariant;
    uint32_t scaleIndex;
    ZelkResourceFormat resourceFormat;
    uint32_t lutSize;
    uint32_t anamorphicMode;
    OutputRect rect; // the crop in plane 0, and the same crop in planes 1 and 2
    OutputRect chromaRect;
    uint32_t planeRows;

    bool operator==(const OutputRequest&) const = default;
};

void fillOutputKernelParams(
    OutputKernelParams& params, const ProcessingParameters& processing, const OutputRequest& request);

struct OutputFormat {
    ZelkResourceFormat code;
    int sampleBytes; // 1 and 2 are integers, 4 is a float
    int samples;     // in a pixel; with 1, each channel has a plane of its own
    bool blueFirst = false;

    constexpr uint32_t pixelBytes() const { return uint32_t(sampleBytes * (samples == 1 ? 3 : samples)); }
};

// The columns of the kernel tables have the same order.
inline constexpr std::array<OutputFormat, 9> outputFormats{{
    {ZelkResourceFormatRgba8, 1, 4},
    {ZelkResourceFormatBgra8, 1, 4, true},
    {ZelkResourceFormatRgb16, 2, 3},
    {ZelkResourceFormatRgba16, 2, 4},
    {ZelkResourceFormatBgra16, 2, 4, true},
    {ZelkResourceFormatPlanar16, 2, 1},
    {ZelkResourceFormatRgbFloat, 4, 3},
    {ZelkResourceFormatPlanarFloat, 4, 1},
    {ZelkResourceFormatBgraFloat, 4, 4, true},
}};

// Returns null for an unknown code.
const OutputFormat* findOutputFormat(ZelkResourceFormat code);

} // namespace zelk
