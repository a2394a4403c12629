// The stages that turn a strip of pixels into finished values: channels, highlight recovery, gains, colour matrix,
// gamut compression, output curve, saturation and 3D LUT. Each stage is a plain loop over the strip. Channels 0, 1 and
// 2 are red, green and blue.

#pragma once

#include "kernels/bounds.h"
#include "kernels/input_curve.h"
#include "kernels/strip.h"

#include <cmath>

namespace zelk {

// Takes (R + 2G + B) / 4, (B - G) / 2 and (R - G) / 2 in camera codes.
inline void rebuildThreePlaneChannels(const OutputKernelParams& params, PixelStrip& pixels)
{
    const InputCurve curve(params);
    const Range codes(0, 4095);
    auto& [red, green, blue] = pixels.values;
    for (int i = 0; i < stripLength; ++i) {
        // These results are exact, so fusing changes nothing.
        const float p0 = red[i], p1 = green[i], p2 = blue[i];
        const float ownGreen = std::fma(-0.5f, p1 + p2, p0);
        red[i] = curve(codes.limit(std::fma(2.0f, p2, ownGreen)));
        green[i] = curve(codes.limit(ownGreen));
        blue[i] = curve(codes.limit(std::fma(2.0f, p1, ownGreen)));
    }
}

// Moves the colour differences near black towards those of grey.
inline void rollOffChroma(const OutputKernelParams& params, PixelStrip& pixels)
{
    const float black = params.inputLevel0;
    const auto [start, scale, base, slope, neutral1, neutral2] = params.rollOffParams;
    const Range unit(0, 1);
    auto& [brightness, difference1, difference2] = pixels.values;
    for (int i = 0; i < stripLength; ++i) {
        const float level = brightness[i] - black;
        const float place = unit.limit((level - start) * scale);
        const float weight = unit.limit(std::fma(slope, place, base));
        difference1[i] = std::fma(weight, neutral1 * level - difference1[i], difference1[i]);
        difference2[i] = std::fma(weight, neutral2 * level - difference2[i], difference2[i]);
    }
}

// Takes (R + G + B) / 3, (B - G) / 2 and (R - G) / 2 in linear values.
template <bool fusedRed>
void rebuildCellChannels(PixelStrip& pixels)
{
    constexpr float more = 4.0f / 3, less = -2.0f / 3;
    const Range linear(0, 65535);
    auto& [red, green, blue] = pixels.values;
    for (int i = 0; i < stripLength; ++i) {
        const float p0 = red[i], p1 = green[i], p2 = blue[i];
        const float base = std::fma(less, p1, p0), share = less * p2;
        red[i] = linear.limit(fusedRed ? std::fma(more, p2, base) : base + more * p2);
        green[i] = linear.limit(base + share);
        blue[i] = linear.limit(std::fma(more, p1, p0) + share);
    }
}

// Lifts clipped channels to the level that the others make likely.
inline void recoverHighlights(const OutputKernelParams& params, PixelStrip& pixels)
{
    const float scale = params.highlightScale, offset = params.highlightOffset;
    const Range unit(0, 1);
    const auto ramp = [=](float value) { return unit.limit(std::fma(value, scale, offset)); };
    const float* const reference = pixels.values[params.highlightLowChannel];
    for (const auto [targetChannel, partnerChannel, refRatio, partnerRatio] : params.highlightPasses) {
        float* const target = pixels.values[targetChannel];
        const float* const partner = pixels.values[partnerChannel];
        ZELK_INDEPENDENT_ROUNDS
        for (int i = 0; i < stripLength; ++i) {
            const float weight = std::fma(-ramp(partner[i]), 0.5f, 0.5f);
            const float fromReference = refRatio * reference[i], fromPartner = partnerRatio * partner[i];
            const float estimate = std::fma(fromPartner - fromReference, weight, fromReference);
            const float lifted = std::fma(estimate - target[i], ramp(target[i]), target[i]);
            target[i] = estimate > target[i] ? lifted : target[i];
        }
    }
}

// Applies the gains and the colour matrix. Each row of a matrix sums to 1, so we only need blue and how far red and
// green lie above it. `keep` receives these three values of each pixel.
template <class Keep>
void applyMatrix(const OutputKernelParams& params, float highest, PixelStrip& pixels, Keep keep)
{
    const auto gain = params.channelGain, offset = params.channelOffset;
    const auto matrix = params.colourMatrix;
    auto& channels = pixels.values;
    for (int i = 0; i < stripLength; ++i) {
        float gained[3];
        for (int c = 0; c < 3; ++c) gained[c] = atMost(std::fma(gain[c], channels[c][i], offset[c]), highest);
        const float blue = gained[2], red = gained[0] - blue, green = gained[1] - blue;
        for (int c = 0; c < 3; ++c)
            channels[c][i] = std::fma(matrix[2 * c + 1], green, std::fma(matrix[2 * c], red, blue));
        keep(i, red, green, blue);
    }
}

// Does the same and then mixes in the less saturated matrix for strong colours. The two divisions are in separate
// loops, because in one loop the processor would wait for them.
inline void applyCompressingMatrix(const OutputKernelParams& params, float highest, PixelStrip& pixels)
{
    float reds[stripLength], greens[stripLength], blues[stripLength], strengths[stripLength], shares[stripLength];
    applyMatrix(params, highest, pixels, [&](int i, float red, float green, float blue) {
        reds[i] = red;
        greens[i] = green;
        blues[i] = blue;
    });
    const auto [weightScale, weightOffset, slope, intercept, amount, knee] = params.gamutParams;
    const float black = params.inputLevel1, smallestSum = hidden(0.0001f);
    const Range unit(0, 1);
    auto& channels = pixels.values;
    for (int i = 0; i < stripLength; ++i) {
        const float red = channels[0][i] - black, green = channels[1][i] - black, blue = channels[2][i] - black;
        const float sum = atLeast(red + green + blue, smallestSum);
        const float low = atMost(atMost(green, blue), red), high = atLeast(atLeast(green, blue), red);
        strengths[i] = (sum + (low * -4 + high)) * 0.5f / sum;
        shares[i] = unit.limit(std::fma(weightScale, sum, weightOffset)) * -amount;
    }
    for (int i = 0; i < stripLength; ++i) {
        const float strength = strengths[i];
        const float softened = strength > knee ? std::fma(slope, strength, intercept) : strength;
        shares[i] *= strength > 0 ? softened / strength - 1 : 0;
    }
    const auto matrix = params.compressionMatrix;
    for (int i = 0; i < stripLength; ++i)
        for (int c = 0; c < 3; ++c) {
            const float step = blues[i] - channels[c][i] + matrix[2 * c] * reds[i] + matrix[2 * c + 1] * greens[i];
            channels[c][i] = std::fma(shares[i], step, channels[c][i]);
        }
}

constexpr int lastCurveEntry = outputLutSize - 1;

template <class Entry>
const Entry* outputCurve(const OutputKernelParams& params)
{
    return reinterpret_cast<const Entry*>(params.outputLut.data());
}

using Entries = uint32_t[3][stripLength]; // unsigned, since widening them to addresses is then free

// Finds the entry of the output curve for each value. NaN gives the first entry.
inline void findEntries(const OutputKernelParams& params, const PixelStrip& pixels, Entries& entries)
{
    const float scale = params.lutScale;
    const Range range(0, lastCurveEntry);
    for (int c = 0; c < 3; ++c)
        for (int i = 0; i < stripLength; ++i) entries[c][i] = int(range.limitToNumber(pixels.values[c][i] * scale));
}

inline void lookUpCurve(const OutputKernelParams& params, PixelStrip& pixels)
{
    Entries entries;
    findEntries(params, pixels, entries);
    for (int c = 0; c < 3; ++c)
        for (int i = 0; i < stripLength; ++i) pixels.values[c][i] = outputCurve<float>(params)[entries[c][i]];
}

// Applies the output curve and interpolates between its entries.
inline void interpolateCurve(const OutputKernelParams& params, PixelStrip& pixels)
{
    const float* const curve = outputCurve<float>(params);
    const float scale = params.lutScale;
    const Range range(0, lastCurveEntry - 1);
    for (auto& values : pixels.values) {
        int entries[stripLength];
        float ends[stripLength][2];
        for (int i = 0; i < stripLength; ++i) {
            entries[i] = int(range.limitToNumber(values[i] * scale));
            values[i] = range.limit(values[i] * scale) - float(entries[i]);
        }
#pragma GCC unroll 4
        for (int i = 0; i < stripLength; ++i) std::memcpy(ends[i], curve + entries[i], sizeof ends[i]);
        for (int i = 0; i < stripLength; ++i) values[i] = std::fma(ends[i][1] - ends[i][0], values[i], ends[i][0]);
    }
}

// Stretches the 876 levels of video range to all 1024.
constexpr float videoToFullRange = 1024.0f / 876;

// Changes the saturation and stretches video range to full range. `range` is videoToFullRange times the value of white.
inline void saturate(float factor, float range, PixelStrip& pixels)
{
    auto& [red, green, blue] = pixels.values;
    for (int i = 0; i < stripLength; ++i) {
        const float x = red[i] - blue[i], y = green[i] - red[i], v = blue[i] - green[i];
        const float values[]{
            std::fma(factor, y - x, red[i]), std::fma(factor, v - y, green[i]), std::fma(factor, x - v, blue[i])};
        for (int c = 0; c < 3; ++c) pixels.values[c][i] = std::fma(values[c], range, -range / 16);
    }
}

// Interpolates in a cube of size x size x size colours, in which red varies slowest. It starts at the colour below the
// pixel's own and takes one step along each axis, beginning with the axis that has the largest fraction.
inline void apply3DLut(const float* lut, int size, PixelStrip& pixels)
{
    const float scale = float(size) - 1;
    const int blueStep = size > 1 ? 3 : 0, greenStep = blueStep * size, redStep = greenStep * size;
    const Range inside(0, 0.9999f); // so that a step up each axis stays in the cube
    auto& [reds, greens, blues] = pixels.values;
    int places[4][stripLength];
    float weights[4][stripLength];
    for (int i = 0; i < stripLength; ++i) {
        const auto whole = [=](float value) { return int(inside.limitToNumber(value) * scale); };
        const auto fraction = [=](float value) { return inside.limit(value) * scale - float(whole(value)); };
        const int wholeRed = whole(reds[i]), wholeGreen = whole(greens[i]), wholeBlue = whole(blues[i]);
        const float r = fraction(reds[i]), g = fraction(greens[i]), b = fraction(blues[i]);

        // The order of equal fractions matters only next to infinite colours, where a weight of 0 gives NaN.
        const bool greenFirst = (g >= b) & ((g > r) | (b >= r)), blueFirst = (b > r) & (b > g);
        const bool redLast = (b >= r) & (g >= r), blueLast = (r > b) & (g > b);
        const float largest = greenFirst ? g : blueFirst ? b : r, smallest = redLast ? r : blueLast ? b : g;
        const float middle = atLeast(atMost(b, atLeast(r, g)), atMost(r, g));

        const int first = wholeRed * redStep + wholeGreen * greenStep + wholeBlue * blueStep;
        const int last = first + redStep + greenStep + blueStep;
        places[0][i] = first;
        places[1][i] = first + (greenFirst ? greenStep : blueFirst ? blueStep : redStep);
        places[2][i] = last - (redLast ? redStep : blueLast ? blueStep : greenStep);
        places[3][i] = last;
        weights[0][i] = -largest;
        weights[1][i] = largest - middle;
        weights[2][i] = middle - smallest;
        weights[3][i] = smallest;
    }
    // Each colour is read together with the float after it, to fill a vector. Nothing follows the last colour of the
    // cube, so we read a copy of it. Only a pixel's last corner can lie there.
    float lastColour[4]{}, colours[stripLength][4];
    const int lastPlace = (size - 1) * (redStep + greenStep + blueStep);
    std::copy_n(lut + lastPlace, 3, lastColour);
    if (size == 1) lut = lastColour;
    for (int i = 0; i < stripLength; ++i) {
        const float* const corners[]{lut + places[0][i], lut + places[1][i], lut + places[2][i],
            places[3][i] == lastPlace ? lastColour : lut + places[3][i]};
#pragma GCC unroll 1
        for (int c = 0; c < 4; ++c) {
            float value = corners[0][c];
            for (int corner = 0; corner < 4; ++corner) value = std::fma(weights[corner][i], corners[corner][c], value);
            colours[i][c] = value;
        }
    }
    for (int i = 0; i < stripLength; ++i)
        for (int c = 0; c < 3; ++c) pixels.values[c][i] = colours[i][c];
}

} // namespace zelk
