/*
 * Runs single steps of picture making over whole planes: rebuilding the colour planes, turning
 * planes into linear channels, and applying the matrix and output table. These three take their
 * settings from the parameter block and write to separate output pointers. The fourth operation
 * needs no parameter block and smooths the rows on both sides of block boundaries in place.
 */
#include "kernels/plane_operations.h"

#include "kernels/input_curve.h"
#include "kernels/rebuilt_source.h"
#include "kernels/stage_chain.h"

#include <algorithm>
#include <cmath>

namespace zelk {

void reconstructPlanes(const OutputKernelParams& params, const int32_t rectangle[4], uint32_t phase, uint32_t width,
    const int16_t* plane0, const int16_t* plane1, const int16_t* plane2, int16_t* output0, int16_t* output1,
    int16_t* output2)
{
    constexpr int group = 16;
    const int endColumn = rectangle[0] + rectangle[2], endRow = rectangle[1] + rectangle[3];
    // With planeRows 0 the limit is 1 << 30, so nothing is mirrored at the bottom and the row
    // after the rectangle must exist.
    const DecodedPlanes planes{
        reinterpret_cast<const uint16_t*>(plane0), plane1, plane2, int(width), params.rowLimit()};
    for (int row = rectangle[1]; row < endRow; ++row) {
        for (int column = rectangle[0]; column < endColumn; column += group) {
            const int count = std::min(group, int(width) - column); // the last group may pass the row's end
            std::copy_n(plane0 + ptrdiff_t(row) * width + column, count, output0);
            // RebuiltSource uses only the low two bits of the phase, so a larger value would pass
            // as a valid one there. From 4 on, outputs 1 and 2 stay unwritten.
            if (phase < 4) {
                PixelStrip pixels;
                RebuiltSource(planes, phase, params.gradientFloor, column).load(row, pixels);
                std::copy_n(pixels.values[1], count, output1);
                std::copy_n(pixels.values[2], count, output2);
            }
            // Advances by a whole group even after a short one: a full row of 40 samples takes 48
            // places, and the last 8 are not written.
            output0 += group;
            output1 += group;
            output2 += group;
        }
    }
}

void convertPlanesToRgb(const OutputKernelParams& params, uint32_t width, uint32_t height, const uint16_t* plane0,
    const int16_t* plane1, const int16_t* plane2, float* const outputs[3])
{
    const InputCurve inputCurve(params);
    const size_t count = size_t(width) * height / 8 * 8;
    for (size_t i = 0; i < count; ++i) {
        const int32_t y = plane0[i], a = plane1[i], b = plane2[i];
        // The shifts round down, also below zero: y 1000, a 5 and b -3 give halves 2 and -2, and
        // channels 993, 1000 and 1009.
        const int32_t halfA = a >> 1, halfB = b >> 1;
        const int32_t channels[3] = {y - halfA + b + halfB, y - halfA - halfB, y + a + halfA - halfB};
        for (int channel = 0; channel < 3; ++channel) {
            // Wrapping comes before clamping, so a sum of 40000 turns negative and ends as 0, not
            // 4095.
            const int16_t wrapped = int16_t(channels[channel]);
            outputs[channel][i] = std::fmin(inputCurve(std::clamp<int16_t>(wrapped, 0, 4095)), 65535.0f);
        }
    }
}

void applyColourMatrix(const OutputKernelParams& params, uint32_t width, uint32_t height, const float* const inputs[3],
    float* const outputs[3])
{
    const size_t count = (size_t(width) + 7) / 8 * 8 * height;
    for (size_t first = 0; first < count; first += stripLength) {
        const size_t length = std::min<size_t>(stripLength, count - first);
        PixelStrip pixels{};
        for (int i = 0; i < 3; ++i) std::copy_n(inputs[i] + first, length, pixels.values[i]);
        applyMatrix(params, 65535, pixels, [](auto...) {});
        interpolateCurve(params, pixels);
        for (int i = 0; i < 3; ++i) std::copy_n(pixels.values[i], length, outputs[i] + first);
    }
}

uint16_t* blockBoundaryFilter(uint16_t* plane, uint32_t firstRow, uint32_t endRow, uint32_t firstColumn,
    uint32_t endColumn, uint32_t stride, const uint8_t* auxPlane, const uint8_t* edgeWeights)
{
    uint16_t* end = plane;
    if (firstColumn >= endColumn) return end;
    for (uint32_t row = firstRow; row < endRow; row += 8) {
        for (uint32_t column = firstColumn; column < endColumn; column += 16) {
            // One byte covers 16 columns and 8 rows. Its top two bits choose the weight pair for
            // the left eight columns, bits 2 and 3 that for the right eight: 0x84 chooses pairs 2
            // and 1, counted from 0.
            const uint8_t aux = auxPlane[size_t(row / 8) * (stride / 16) + column / 16];
            uint16_t* samples = plane + size_t(row) * stride + column;
            for (uint32_t i = 0; i < 16; ++i, ++samples) {
                const uint8_t* weights = edgeWeights + 2 * (i < 8 ? aux >> 6 : aux >> 2 & 3);
                const uint32_t neighbour = weights[0], centre = weights[1];
                const uint32_t before = *(samples - stride), after = *samples;
                // Both results are computed from the old samples before either is stored. Two rows
                // above each boundary are read, so they must exist.
                const uint16_t above = neighbour * (*(samples - 2 * size_t(stride)) + after) + centre * before;
                const uint16_t below = neighbour * (before + samples[stride]) + centre * after;
                // Only the middle four of eight samples are divided by 16 again. This operation is defined that way;
                // the frame job doesn't use it.
                const bool scaled = i % 8 >= 2 && i % 8 < 6;
                *(samples - stride) = scaled ? above >> 4 : above;
                *samples = scaled ? below >> 4 : below;
            }
            // Points at the first column of the last block, one row below the boundary row.
            end = samples - 16 + stride;
        }
    }
    return end;
}

} // namespace zelk
