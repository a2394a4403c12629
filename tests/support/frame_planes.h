// Decodes a whole frame tile by tile on the calling thread, with the library's tile decoders or with others.

#pragma once

#include "clip_maker.h"
#include "decode/tiles/tile_decode_job.h"

#include <cstdint>
#include <vector>

namespace zelk::test {

// What the decoded buffer of a processor job holds before the edges between tiles are smoothed.
struct FramePlanes {
    std::vector<uint16_t> plane0;
    std::vector<int16_t> plane1, plane2;
    Bytes auxPlane;
    bool intact = false; // true when no tile ran out of data

    bool operator==(const FramePlanes&) const = default;
};

// Converts the header of the frame at the start of the buffer. Returns false when the header is refused.
bool convertFrame(Bytes& frame);

// Takes a converted frame. The planes are empty when its tiles make no sense. Without a decoder it uses the library's
// own. It reuses the memory of the planes that it is given.
FramePlanes decodeFrame(const Bytes& frame, uint32_t scaleIndex, bool dither = true, TileDecoder decoder = nullptr,
    FramePlanes planes = {});

// Smooths the edges between tiles, as a frame job does afterwards.
void smoothTileBoundaries(FramePlanes& planes, const Bytes& frame, uint32_t scaleIndex);

// These decoders follow the format without any thought of speed. They read codes bit by bit through one table and
// transform by sums of cosines. They add no dither, and samples may be one apart where a sum lies near a half.
TileDecoder plainTileDecoder(uint32_t scaleIndex);

} // namespace zelk::test
