// The metadata that stands before every compressed frame, as a record in memory.

#pragma once

#include <cstdint>

namespace zelk {

struct MetadataEntry;
enum class ZelkMetadataPerFrameKey : uint32_t;

// Callers receive this record byte for byte, so its layout stands and its gaps are zero.
struct ZelkMetadataPerFrameRecord {
    uint32_t sensorRate[2] = {}; // numerator, denominator
    char shutterValue[24] = {};
    float internalNd = 0;
    float analogGain = 0;
    uint32_t asShotKelvin = 0;
    int16_t asShotTint = 0;
    char aperture[24] = {};
    uint16_t gapBeforeExposure = 0;
    float exposure = 0;
    char focalLength[24] = {};
    char distance[24] = {};
    uint32_t iso = 0;
    uint32_t whiteBalanceKelvin = 0;
    int16_t whiteBalanceTint = 0;
    uint16_t gapAtEnd = 0;
};
static_assert(sizeof(ZelkMetadataPerFrameRecord) == 136);

// Holds for every value that a frame's atom does not supply.
constexpr ZelkMetadataPerFrameRecord defaultFrameMetadata{
    .sensorRate = {1, 1}, .iso = 800, .whiteBalanceKelvin = 5500, .whiteBalanceTint = 3};

// One value of a record. A text ends before its terminator, and one that is too long is cut.
MetadataEntry frameMetadataValue(const ZelkMetadataPerFrameRecord& record, ZelkMetadataPerFrameKey key);
void setFrameMetadataValue(ZelkMetadataPerFrameRecord& record, ZelkMetadataPerFrameKey key, const MetadataEntry& value);

} // namespace zelk
