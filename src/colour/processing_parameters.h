// Everything that the pixel kernels need to know of a camera and of the chosen settings. It is built once for each key.

#pragma once

#include "colour/matrix3.h"
#include "colour/processing_key.h"

#include <array>
#include <cstddef>
#include <cstdint>

namespace zelk {

inline constexpr size_t outputLutSize = 32768;

// Decode back-ends receive the whole block, so its layout is fixed. Levels are on 16 bits.
struct ProcessingParameters {
    uint32_t reconstructionMode;
    float curveLinearSlope; // input curve below the threshold
    float curveLinearOffset;
    float curveQuadratic2; // input curve from the threshold on
    float curveQuadratic1;
    float curveQuadratic0;
    float curveThreshold;
    float curveValueAtThreshold;
    float isoCurveValue;
    int32_t inputBlackLevel;
    int32_t outputBlackLevel;
    uint32_t clipLevel;
    Vector3 whiteBalanceGains;
    float gamutCompressionThreshold;
    float gamutMeasureLevel;
    float gamutCompressionLimit;
    float gamutMeasureFloor;
    int32_t reconstructionLevel;
    uint32_t gamut;
    Matrix3 colourMatrix;      // white-balanced camera to output
    Matrix3 compressionMatrix; // the same with less saturation
    std::array<float, outputLutSize> outputLut;
    float saturation;
    float headroomScale;
    uint32_t headroomShift;
    std::array<float, outputLutSize> reservedTable; // always 0
    uint16_t colourTableVersion;
    bool gamutCompressionActive;
    bool highlightRecoveryActive;
    bool chromaRollOffActive;
    uint64_t generation; // every block that is built gets another number, never 0
    ProcessingKey key;
};

static_assert(offsetof(ProcessingParameters, outputLut) == 156);
static_assert(offsetof(ProcessingParameters, colourTableVersion) == 262312);
static_assert(offsetof(ProcessingParameters, generation) == 262320);
static_assert(sizeof(ProcessingParameters) == 262408);

// The setting is 1 for on, 0 for off and -1 for automatic, which means on from generation 5.
constexpr bool isGamutCompressionEnabled(int32_t setting, uint32_t colourScienceGeneration)
{
    return setting == 1 || (setting == -1 && colourScienceGeneration > 4);
}

// Fills everything except the reserved table, the generation and the key. Returns false when it can't serve the key.
bool buildProcessingParameters(ProcessingParameters& parameters, const ProcessingKey& key);

} // namespace zelk
