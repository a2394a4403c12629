// The metadata that stands before every compressed frame: its record in memory and the atom that stores it.

#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace zelk {

constexpr size_t maxFrameMetadataSize = 256; // the atom as written; a foreign one may be larger

// Callers receive this record byte for byte, so its layout stands and its gaps are zero.
struct ZelkMetadataPerFrameRecord {
    uint32_t sensorRate[2]; // numerator, denominator
    char shutterValue[24];
    float internalNd;
    float analogGain;
    uint32_t asShotKelvin;
    int16_t asShotTint;
    char aperture[24];
    uint16_t gapBeforeExposure;
    float exposure;
    char focalLength[24];
    char distance[24];
    uint32_t iso;
    uint32_t whiteBalanceKelvin;
    int16_t whiteBalanceTint;
    uint16_t gapAtEnd;
};
static_assert(sizeof(ZelkMetadataPerFrameRecord) == 136);

// Holds for every value that a frame's atom does not supply.
constexpr ZelkMetadataPerFrameRecord defaultFrameMetadata{
    .sensorRate = {1, 1}, .iso = 800, .whiteBalanceKelvin = 5500, .whiteBalanceTint = 3};

void encodeFrameMetadata(std::span<uint8_t, maxFrameMetadataSize> block, const ZelkMetadataPerFrameRecord& record);

// Reads the atom at the start of a sample and answers its size; the compressed frame follows it. Throws
// std::invalid_argument for a damaged one.
size_t decodeFrameMetadata(std::span<const uint8_t> sample, ZelkMetadataPerFrameRecord& record);

} // namespace zelk
