// The gyroscope and accelerometer tracks of a clip, as its reader and its writer know them.

#pragma once

#include "container/qtmovie/sample_description.h"

#include <array>

namespace zelk {

enum class ZelkMotionDataKind : uint32_t { Gyroscope, Accelerometer };

// The keys that name the tracks, in the order of the kinds.
const std::array<CVNQTMovie::MetadataKeyDescriptor, 2>& motionDataDescriptors();

// A sample is its size and its track's local key id, both big-endian, and then little-endian floats.
constexpr uint64_t motionSampleHeaderSize = 8;
constexpr uint64_t motionSampleSize(uint32_t floatCount)
{
    return motionSampleHeaderSize + floatCount * uint64_t(sizeof(float));
}

} // namespace zelk
