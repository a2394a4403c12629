// What the reader and the writer of a clip both have to know of its gyroscope and accelerometer tracks.

#pragma once

#include "container/qtmovie/sample_description.h"

#include <array>

namespace zelk {

enum class ZelkMotionDataKind : uint32_t { Gyroscope, Accelerometer };

// A track is recognised by its key. These are in the order of ZelkMotionDataKind.
const std::array<CVNQTMovie::MetadataKeyDescriptor, 2>& motionDataDescriptors();

// A sample begins with its size and its track's local key id, both big-endian. Little-endian floats follow.
constexpr uint64_t motionSampleHeaderSize = 8;
constexpr uint64_t motionSampleSize(uint32_t floatCount)
{
    return motionSampleHeaderSize + floatCount * uint64_t(sizeof(float));
}

} // namespace zelk
