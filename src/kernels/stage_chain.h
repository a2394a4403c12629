// What happens to a strip of pixels between the planes and the finished values: channels, highlight recovery, gains,
// colour matrix, gamut compression, output curve, saturation and 3D LUT. Each stage is a plain loop over the strip.
// Channels 0, 1 and 2 are red, green and blue.

#pragma once

#include "kernels/input_curve.h"
#include "kernels/row_source.h"

#include <cmath>

namespace zelk {

// From (R + 2G + B) / 4, (B - G) / 2 and (R - G) / 2 in camera codes.
inline void rebuildThreePlaneChannels(const OutputKernelParams& params, PixelStrip& pixels)
{
    const InputCurve curve(params);
    auto& [red, green, blue] = pixels.values;
    for (int i = 0; i < stripLength; ++i) {
        const float p0 = red[i], p1 = green[i], p2 = blue[i], base = p0 - 0.5f * p1;
        red[i] = curve(atMost(atLeast(base + 1.5f * p2, 0), 4095));
        green[i] = curve(atMost(atLeast(base - 0.5f * p2, 0), 4095));
        blue[i] = curve(atMost(atLeast(p0 + 1.5f * p1 - 0.5f * p2, 0), 4095));
    }
}

// Draws the colour differences near black towards those of grey.
inline void rollOffChroma(const OutputKernelParams& params, PixelStrip& pixels)
{
    const float black = params.inputLevel0;
    const auto [start, scale, base, slope, neutral1, neutral2] = params.rollOffParams;
    auto& [brightness, difference1, difference2] = pixels.values;
    for (int i = 0; i < stripLength; ++i) {
        const float level = brightness[i] - black;
        const float place = atLeast(atMost((level - start) * scale, 1), 0);
        const float weight = atLeast(atMost(std::fma(slope, place, base), 1), 0);
        difference1[i] = std::fma(weight, neutral1 * level - difference1[i], difference1[i]);
        difference2[i] = std::fma(weight, neutral2 * level - difference2[i], difference2[i]);
    }
}

// From (R + G + B) / 3, (B - G) / 2 and (R - G) / 2 in linear values.
template <bool fusedRed>
void rebuildCellChannels(PixelStrip& pixels)
{
    constexpr float more = 0x1.555556p+0f, less = -0x1.555556p-1f; // 4/3 and -2/3
    auto& [red, green, blue] = pixels.values;
    for (int i = 0; i < stripLength; ++i) {
        const float p0 = red[i], p1 = green[i], p2 = blue[i];
        const float base = std::fma(less, p1, p0), share = less * p2;
        red[i] = atLeast(atMost(fusedRed ? std::fma(more, p2, base) : base + more * p2, 65535), 0);
        green[i] = atLeast(atMost(base + share, 65535), 0);
        blue[i] = atLeast(atMost(std::fma(more, p1, p0) + share, 65535), 0);
    }
}

// Lifts clipped channels to what the others make likely.
inline void recoverHighlights(const OutputKernelParams& params, PixelStrip& pixels)
{
    const float scale = params.highlightScale, offset = params.highlightOffset;
    const auto ramp = [=](float value) { return atLeast(atMost(std::fma(value, scale, offset), 1), 0); };
    const float* const reference = pixels.values[params.highlightLowChannel];
    for (const auto [targetChannel, partnerChannel, refRatio, partnerRatio] : params.highlightPasses) {
        float* const target = pixels.values[targetChannel];
        const float* const partner = pixels.values[partnerChannel];
#pragma GCC ivdep
        for (int i = 0; i < stripLength; ++i) {
            const float weight = std::fma(-ramp(partner[i]), 0.5f, 0.5f);
            const float fromReference = refRatio * reference[i], fromPartner = partnerRatio * partner[i];
            const float estimate = std::fma(fromPartner - fromReference, weight, fromReference);
            const float lifted = std::fma(estimate - target[i], ramp(target[i]), target[i]);
            target[i] = estimate > target[i] ? lifted : target[i];
        }
    }
}

// Gains, colour matrix and, for strong colours, a share of the less saturated matrix.
template <bool compressGamut>
void applyMatrix(const OutputKernelParams& params, float highest, PixelStrip& pixels)
{
    const auto gain = params.channelGain, offset = params.channelOffset;
    const auto matrix = params.colourMatrix, softMatrix = params.compressionMatrix;
    const auto [weightScale, weightOffset, slope, intercept, strength, knee] = params.gamutParams;
    const float black = params.inputLevel1;
    auto& channels = pixels.values;
    for (int i = 0; i < stripLength; ++i) {
        float z[3], output[3];
        for (int c = 0; c < 3; ++c) z[c] = atMost(std::fma(gain[c], channels[c][i], offset[c]), highest);
        const float d0 = z[0] - z[2], d1 = z[1] - z[2];
        for (int c = 0; c < 3; ++c) output[c] = std::fma(matrix[2 * c + 1], d1, std::fma(matrix[2 * c], d0, z[2]));
        if constexpr (compressGamut) {
            const float e0 = output[0] - black, e1 = output[1] - black, e2 = output[2] - black;
            const float sum = atLeast(e0 + e1 + e2, 0x1.a36e2ep-14f);
            const float weight = atLeast(atMost(std::fma(weightScale, sum, weightOffset), 1), 0);
            const float low = atMost(atMost(e1, e2), e0), high = atLeast(atLeast(e1, e2), e0);
            const float strong = (sum + (low * -4 + high)) * 0.5f / sum;
            const float softened = strong > knee ? std::fma(slope, strong, intercept) : strong;
            const float change = strong > 0 ? softened / strong - 1 : 0;
            const float share = weight * -strength * change;
            for (int c = 0; c < 3; ++c) {
                const float difference = z[2] - output[c] + softMatrix[2 * c] * d0 + softMatrix[2 * c + 1] * d1;
                output[c] = std::fma(share, difference, output[c]);
            }
        }
        for (int c = 0; c < 3; ++c) channels[c][i] = output[c];
    }
}

constexpr int lastCurveEntry = 32767;

template <class Entry>
const Entry* outputCurve(const OutputKernelParams& params)
{
    return reinterpret_cast<const Entry*>(params.outputLut.data());
}

using Places = int[3][stripLength];

// The entry of the output curve that each value falls on. Values that are no number fall on the first.
inline void findEntries(const OutputKernelParams& params, const PixelStrip& pixels, Places& places)
{
    for (int c = 0; c < 3; ++c)
        for (int i = 0; i < stripLength; ++i) {
            const float place = pixels.values[c][i] * params.lutScale;
            places[c][i] = int(atMost(place > 0 ? place : 0, lastCurveEntry));
        }
}

inline void lookUpCurve(const OutputKernelParams& params, PixelStrip& pixels)
{
    Places places;
    findEntries(params, pixels, places);
    for (int c = 0; c < 3; ++c)
        for (int i = 0; i < stripLength; ++i) pixels.values[c][i] = outputCurve<float>(params)[places[c][i]];
}

// The output curve between two entries.
inline void interpolateCurve(const OutputKernelParams& params, PixelStrip& pixels)
{
    const float* const curve = outputCurve<float>(params);
    for (auto& values : pixels.values) {
        int places[stripLength];
        float low[stripLength], high[stripLength];
        for (int i = 0; i < stripLength; ++i) {
            values[i] = atMost(atLeast(values[i] * params.lutScale, 0), lastCurveEntry - 1);
            places[i] = int(values[i] > 0 ? values[i] : 0);
        }
        for (int i = 0; i < stripLength; ++i) {
            low[i] = curve[places[i]];
            high[i] = curve[places[i] + 1];
        }
        for (int i = 0; i < stripLength; ++i)
            values[i] = std::fma(high[i] - low[i], values[i] - float(places[i]), low[i]);
    }
}

// Saturation, and from video range to full range.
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

// Tetrahedral interpolation in a cube of size x size x size colours, red slowest: from the colour below the pixel's
// own one step along each axis, the axis with the largest fraction first.
inline void apply3DLut(const float* lut, int size, PixelStrip& pixels)
{
    const float scale = float(size) - 1;
    const int blueStep = size > 1 ? 3 : 0, greenStep = blueStep * size, redStep = greenStep * size;
    auto& [reds, greens, blues] = pixels.values;
    int places[4][stripLength];
    float weights[4][stripLength];
    for (int i = 0; i < stripLength; ++i) {
        const auto onScale = [=](float value) { return atLeast(atMost(value, 0x1.fff2e4p-1f), 0) * scale; };
        const float red = onScale(reds[i]), green = onScale(greens[i]), blue = onScale(blues[i]);
        const int wholeRed = int(red > 0 ? red : 0), wholeGreen = int(green > 0 ? green : 0),
                  wholeBlue = int(blue > 0 ? blue : 0);
        const float r = red - float(wholeRed), g = green - float(wholeGreen), b = blue - float(wholeBlue);

        // Equal fractions matter only beside infinite colours, whose weight may be 0.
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
    for (int i = 0; i < stripLength; ++i)
        for (int c = 0; c < 3; ++c) {
            float value = lut[places[0][i] + c];
            for (int corner = 0; corner < 4; ++corner)
                value = std::fma(weights[corner][i], lut[places[corner][i] + c], value);
            pixels.values[c][i] = value;
        }
}

} // namespace zelk
