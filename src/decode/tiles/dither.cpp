// A plan tells which byte of the generator's output becomes the noise of which coefficient.

#include "decode/tiles/dither.h"

#include "decode/tiles/coefficient_layout.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace zelk {
namespace {

// Built at compile time for one layout variant and scale. The number of outputs is what the
// generator draws for each macroblock, even where the maps use fewer bytes. For each output,
// amplitudeRows names the row of DitherAmplitudeTable that sets the strength of its eight bytes.
struct DitherPlan {
    struct Placement {
        uint16_t source; // index of a byte in the outputs for a macroblock
        uint16_t position;
    };
    struct Placements {
        // Four neighbouring coefficients whose bytes are neighbours too are copied at once.
        std::array<Placement, 144> single{}, fours{};
        size_t singleCount = 0, foursCount = 0;
    };

    size_t outputs = 0;
    std::array<uint8_t, maxDitherOutputs> amplitudeRows{};
    Placements full, half;
};

// Two octal digits reach only 077, so this can't be mistaken for a byte of the eight outputs that
// a map can address.
constexpr uint8_t none = 0377;
constexpr uint8_t halfPlaneRow = 4;

// Where the noise of each coefficient comes from, as [horizontal][vertical frequency]. The octal digits are the number
// of the output and the byte in it.
template <size_t columns, size_t rows>
using NoiseMap = std::array<std::array<uint8_t, rows>, columns>;

// clang-format off
constexpr NoiseMap<9, 9> cellsFull{{
    {none, 001, 002, 003, 004, 005, 006, 007, 010},
    {014, 015, 016, 017, 000, 021, 024, 025, 026},
    {030, 031, 032, 033, 034, 035, 036, 037, 027},
    {020, 011, 012, 013, 050, 051, 052, 053, none},
    {040, 041, 042, 043, 044, 045, 046, 047, none},
    {054, 055, 056, 057, 022, 023, 060, none, none},
    {070, 071, 072, 073, 074, 075, 076, none, none},
    {061, 062, 063, 064, 077, none, none, none, none},
    {065, 066, 067, none, none, none, none, none, none}}};
constexpr NoiseMap<6, 3> cellsHalf8x4{{
    {none, 001, 002}, {003, 004, 005}, {010, 011, none}, {012, 013, none}, {006, none, none}, {007, none, none}}};
constexpr NoiseMap<6, 3> cellsHalf12x6{{
    {none, 001, 002}, {003, 004, 010}, {011, 012, none}, {005, 006, none}, {013, none, none}, {014, none, none}}};
constexpr NoiseMap<4, 2> cellsHalf4x2{{{none, 001}, {002, 003}, {014, 015}, {016, 017}}};
constexpr NoiseMap<6, 6> threePlanesFull{{
    {none, 037, 027, 035, 026, 036},
    {000, 001, 002, 003, 004, 005},
    {010, 011, 012, 013, 014, 015},
    {020, 021, 022, 023, 024, 025},
    {030, 031, 032, 033, 034, none},
    {006, 016, 007, 017, none, none}}};
constexpr NoiseMap<4, 2> threePlanesHalf{{{none, 001}, {004, 005}, {002, 003}, {006, none}}};
// Both blocks share one set of outputs here, so the maps differ in their bytes: the right block
// takes its noise from output 1 and the left one from output 0.
constexpr NoiseMap<2, 2> smallestLeft{{{none, 001}, {002, 003}}}, smallestRight{{{none, 015}, {016, 017}}};
constexpr NoiseMap<2, 1> smallestHalf1{{{none}, {001}}}, smallestHalf2{{{none}, {002}}};
// clang-format on

// Smaller blocks use the corner of a map with the lowest frequencies.
template <size_t columns, size_t rows>
constexpr void place(DitherPlan::Placements& placements, BlockSize shape, size_t block,
    const NoiseMap<columns, rows>& map, size_t firstOutput)
{
    const size_t usedRows = std::min<size_t>(rows, shape.rows);
    for (size_t u = 0; u < std::min<size_t>(columns, shape.columns); ++u) {
        for (size_t v = 0; v < usedRows; ++v) {
            const auto follows = [&](size_t i) { return map[u][v + i] == map[u][v] + i && map[u][v] != none; };
            // pairPosition keeps only rows 4n to 4n + 3 of a block adjacent, so a group must start
            // at a multiple of four. The bounds check has to come before the calls of follows,
            // which would otherwise read beyond the column.
            const bool isFour = v % 4 == 0 && v + 4 <= usedRows && follows(1) && follows(2) && follows(3);
            if (map[u][v] == none) continue;
            // In block 1 of threePlanesFull, with 8 columns, u = 2 and v = 5 hold 015. The source
            // is byte 4 * 8 + 13 = 45, and the position is (1 * 8 + 2) * 8 + 4 + 1 = 85.
            const DitherPlan::Placement placement{
                uint16_t(firstOutput * 8 + map[u][v]), uint16_t(pairPosition(shape, block, u, v))};
            if (isFour) {
                placements.fours[placements.foursCount++] = placement;
                // The loop adds the fourth step itself.
                v += 3;
            } else {
                placements.single[placements.singleCount++] = placement;
            }
        }
    }
}

constexpr DitherPlan threePlanes(uint32_t scaleIndex)
{
    const BlockShapes shapes = blockShapes(0, scaleIndex);
    DitherPlan plan;
    if (scaleIndex == 3) { // only the mean of the full-size plane is needed, and that gets no noise
        // The first four outputs are placed nowhere but still drawn. Leaving them out would shift
        // the generator for everything after them.
        plan.outputs = 6;
        plan.amplitudeRows = {0, 1, 2, 3, 4, 4};
    } else {
        plan.outputs = 10;
        plan.amplitudeRows = {0, 1, 2, 3, 0, 1, 2, 3, 4, 4};
        for (size_t block : {0, 1}) place(plan.full, shapes.full, block, threePlanesFull, 4 * block);
    }
    // The last two outputs belong to the half-size planes, one for each block: 4 and 5 at scale
    // index 3, otherwise 8 and 9.
    for (size_t block : {0, 1}) place(plan.half, shapes.half, block, threePlanesHalf, plan.outputs - 2 + block);
    return plan;
}

constexpr DitherPlan cells(uint32_t layoutVariant, uint32_t scaleIndex)
{
    const BlockShapes shapes = blockShapes(layoutVariant, scaleIndex);
    DitherPlan plan;
    // An empty plan draws no outputs and places nothing, so fill leaves the coefficients alone.
    if (shapes.full.columns == 1) return plan;
    if (shapes.full.columns == 2) {
        // The maps take bytes only from outputs 0, 1 and 8. The other nine are drawn to keep the
        // generator in step.
        plan.outputs = 12;
        plan.amplitudeRows = {6, 7, 8, 9, 9, 10, 11, 11, 4, 4, 4, 4};
        place(plan.full, shapes.full, 0, smallestLeft, 0);
        place(plan.full, shapes.full, 1, smallestRight, 0);
        place(plan.half, shapes.half, 0, smallestHalf1, 8);
        place(plan.half, shapes.half, 1, smallestHalf2, 8);
        return plan;
    }
    plan.outputs = 20;
    // Eight outputs for each full-size block come first, then two for each half-size block. The
    // offsets 8 * block and 16 + 2 * block below rely on this order.
    plan.amplitudeRows = {6, 7, 8, 9, 9, 10, 11, 11, 6, 7, 8, 9, 9, 10, 11, 11, 4, 4, 4, 4};
    for (size_t block : {0, 1}) {
        place(plan.full, shapes.full, block, cellsFull, 8 * block);
        // The width of the shape chooses the map. With a width other than these three, the
        // half-size blocks get no noise.
        if (shapes.half.columns == 12) place(plan.half, shapes.half, block, cellsHalf12x6, 16 + 2 * block);
        if (shapes.half.columns == 8) place(plan.half, shapes.half, block, cellsHalf8x4, 16 + 2 * block);
        if (shapes.half.columns == 4) place(plan.half, shapes.half, block, cellsHalf4x2, 16 + 2 * block);
    }
    return plan;
}

template <uint32_t layoutVariant, uint32_t scaleIndex>
constexpr DitherPlan ditherPlan = layoutVariant == 0 ? threePlanes(scaleIndex) : cells(layoutVariant, scaleIndex);

// All places are constants, so the loops become plain rows of copies.
template <const DitherPlan& plan, DitherPlan::Placements DitherPlan::*part>
void scatter(const int16_t* noise, int16_t* coefficients)
{
#pragma GCC unroll 144
    // These copies replace what is there and don't add to it, so a level written earlier at one of
    // these places would be lost. Eight bytes are four coefficients.
    for (size_t i = 0; i < (plan.*part).foursCount; ++i)
        std::memcpy(coefficients + (plan.*part).fours[i].position, noise + (plan.*part).fours[i].source, 8);
#pragma GCC unroll 144
    for (size_t i = 0; i < (plan.*part).singleCount; ++i)
        coefficients[(plan.*part).single[i].position] = noise[(plan.*part).single[i].source];
}

} // namespace

template <uint32_t layoutVariant, uint32_t scaleIndex>
TileDither<layoutVariant, scaleIndex>::TileDither(const DitherAmplitudeTable& amplitudes, const uint64_t (&seed)[2])
    : state{seed[0], seed[1]}
{
    constexpr const DitherPlan& plan = ditherPlan<layoutVariant, scaleIndex>;
    // Amplitudes are spread out to one for each byte, so that fill can use the same index for
    // bytes, amplitudes, scales and noise.
    for (size_t i = 0; i < plan.outputs * 8; ++i) {
        const uint8_t row = plan.amplitudeRows[i / 8];
        byteAmplitudes[i] = amplitudes[row][i % 8];
        byteScales[i] = row == halfPlaneRow ? 16 : 32;
        hasNoise |= byteAmplitudes[i] != 0;
    }
    // The first output is thrown away. The next ones are drawn at once, because fill expects them
    // to be ready.
    step();
    drawOutputs();
}

// The generator is xoroshiro128+.
template <uint32_t layoutVariant, uint32_t scaleIndex>
uint64_t TileDither<layoutVariant, scaleIndex>::step()
{
    // Both values come from the old state. The output must not see the update, and state[1] still
    // needs the old state[0] after that has been replaced.
    const uint64_t output = state[0] + state[1], mixed = state[0] ^ state[1];
    state[0] = std::rotl(state[0], 55) ^ mixed ^ (mixed << 14);
    state[1] = std::rotl(mixed, 36);
    return output;
}

template <uint32_t layoutVariant, uint32_t scaleIndex>
void TileDither<layoutVariant, scaleIndex>::drawOutputs()
{
    // Each call moves the generator on by one macroblock. Noise therefore depends on how often
    // fill ran before, and leaving out a call would change the noise of all later macroblocks.
    for (size_t i = 0; i < ditherPlan<layoutVariant, scaleIndex>.outputs; ++i) outputs[i] = step();
}

template <uint32_t layoutVariant, uint32_t scaleIndex>
void TileDither<layoutVariant, scaleIndex>::fill(int16_t* full, int16_t* half)
{
    constexpr const DitherPlan& plan = ditherPlan<layoutVariant, scaleIndex>;
    const auto* bytes = reinterpret_cast<const uint8_t*>(outputs);
    alignas(32) int16_t noise[maxDitherOutputs * 8];
    for (size_t i = 0; i < plan.outputs * 8; ++i) {
        // At most one of the three subtractions applies to a value: 60 becomes 3, 50 becomes 5, 30
        // becomes 3 and 20 stays. Bit 7 gives the sign and bit 6 is ignored, so a byte of 188
        // yields -3.
        uint8_t magnitude = bytes[i] & 63; // the next lines bring it into 0..26
        magnitude -= magnitude > 57 ? 57 : 0;
        magnitude -= magnitude > 45 ? 45 : 0;
        magnitude -= magnitude >= 27 ? 27 : 0;
        const int8_t value = int8_t(bytes[i] < 128 ? magnitude : -magnitude);
        // At most 26 * 32 = 832 in size, so it fits. The product with the amplitude is then
        // divided by 32768 and rounded: a value of 20 gives 640, and with an amplitude of 1000 the
        // quotient 19.53 becomes 20.
        const int16_t scaled = int16_t(value * byteScales[i]);
        // This rounds like the vector multiplications that define the format.
        noise[i] = int16_t(((scaled * byteAmplitudes[i] >> 14) + 1) >> 1);
    }
    scatter<plan, &DitherPlan::full>(noise, full);
    scatter<plan, &DitherPlan::half>(noise, half);
    drawOutputs(); // for the next macroblock, so that the processor can do it alongside other work
}

// The members are defined in this source, so other sources can use only the combinations listed
// here. Layout variant 3 has none for scale index 0.
template class TileDither<0, 0>;
template class TileDither<0, 1>;
template class TileDither<0, 2>;
template class TileDither<0, 3>;
template class TileDither<1, 0>;
template class TileDither<1, 1>;
template class TileDither<1, 2>;
template class TileDither<1, 3>;
template class TileDither<2, 0>;
template class TileDither<2, 1>;
template class TileDither<2, 2>;
template class TileDither<2, 3>;
template class TileDither<3, 1>;
template class TileDither<3, 2>;
template class TileDither<3, 3>;

} // namespace zelk
