#pragma once

#include <cstdint>

namespace zelk {

struct MetadataEntry;
enum class ZelkMetadataPerFrameKey : uint32_t;

// The metadata of one frame. Callers get a copy of these bytes, so don't change the layout, and keep the gaps zero.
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

// A frame has these values where its atom doesn't supply one.
constexpr ZelkMetadataPerFrameRecord defaultFrameMetadata{
    .sensorRate = {1, 1}, .iso = 800, .whiteBalanceKelvin = 5500, .whiteBalanceTint = 3};

// These read and write one value of a record. Texts have no terminator; a text that is too long for the record is cut.
MetadataEntry frameMetadataValue(const ZelkMetadataPerFrameRecord& record, ZelkMetadataPerFrameKey key);
void setFrameMetadataValue(ZelkMetadataPerFrameRecord& record, ZelkMetadataPerFrameKey key, const MetadataEntry& value);

} // namespace zelk
