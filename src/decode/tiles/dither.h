// Adds noise to the coefficients that the stream leaves at zero. Each tile seeds its own generator, so a frame decodes
// to the same samples on any number of threads.

#pragma once

#include "decode/tiles/dequantisation.h"

#include <cstdint>

namespace zelk {

constexpr size_t maxDitherOutputs = 20; // outputs of the generator for one macroblock, eight bytes each

template <uint32_t layoutVariant, uint32_t scaleIndex>
class TileDither {
public:
    TileDither(const DitherAmplitudeTable& amplitudes, const uint64_t (&seed)[2]);

    // Returns false when all noise is zero.
    bool active() const { return hasNoise; }

    // Replaces the noise of the last macroblock by that of the next one. The other coefficients of the two pairs stay.
    void fill(int16_t* full, int16_t* half);

private:
    uint64_t step();
    void drawOutputs();

    uint64_t state[2];
    bool hasNoise = false;
    alignas(32) uint64_t outputs[maxDitherOutputs]{};
    alignas(32) int16_t byteAmplitudes[maxDitherOutputs * 8]{}; // one for each byte of the outputs
    alignas(32) int16_t byteScales[maxDitherOutputs * 8]{};
};

} // namespace zelk
