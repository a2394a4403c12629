// Each stage of an output kernel is a function of one pixel here.

#include "plain_kernel.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <type_traits>

namespace zelk::test {
namespace {

using Flags = OutputKernelFlags;

// Computes an output picture one pixel at a time, as a reference to compare with. pixelInputs
// reads the three planes, cameraChannels turns its values into camera channels, outputChannels
// applies the gains and the colour matrix, and finishedValues applies the output table, saturation
// and cube. convert runs these in that order for each pixel and stores the result. The stages
// share nothing but their arguments, so each can also be called alone. The order of additions and
// the choice between std::fma and separate operations are part of the result, because both affect
// the rounding.
constexpr int groupOutputs[]{1, 3, 2, 3, 5, 1};

// Keeps the low 16 bits as a signed number: 32768 becomes -32768 and 40000 becomes -25536.
int16_t wrap(int value)
{
    return int16_t(uint16_t(value));
}
// Stops at the ends of the 16-bit range where wrap would go round: 40000 becomes 32767.
int saturate(int value)
{
    return std::clamp(value, -32768, 32767);
}
// A NaN fails the comparison, so this and raise both pass it on rather than replace it with the
// bound.
float lower(float value, float bound)
{
    return value > bound ? bound : value;
}
float raise(float value, float bound)
{
    return value < bound ? bound : value;
}

// Repeats the edge samples for places outside the plane. The stride is also taken as the number of
// columns.
template <class Sample>
Sample at(const Sample* plane, int stride, int rows, int row, int column)
{
    return plane[ptrdiff_t(std::clamp(row, 0, rows - 1)) * stride + std::clamp(column, 0, stride - 1)];
}

// A weight in 1 / 100,000 and the offset of the row that it belongs to.
struct Weight {
    // Counted from the first plane row of the group: negative in the group before, and
    // groupRows[mode] or more in the group after.
    int row;
    int weight;
};
// Indexed by mode - 1 and by the output row within its group. The weights of each output row add
// up to 100,000, give or take one: the first has -2930 + 7389 + 72023 + 29642 - 6124 = 100000.
const std::vector<Weight> squeezeWeights[5][5]{
    {{{-2, -2930}, {-1, 7389}, {0, 72023}, {1, 29642}, {2, -6124}},
        {{-1, -319}, {0, -4450}, {1, 54769}, {2, 54769}, {3, -4450}, {4, -319}},
        {{1, -6124}, {2, 29642}, {3, 72023}, {4, 7389}, {5, -2930}}},
    {{{-2, -4204}, {-1, 9304}, {0, 62324}, {1, 37838}, {2, -4747}, {3, -515}},
        {{-1, -515}, {0, -4747}, {1, 37838}, {2, 62324}, {3, 9304}, {4, -4204}}},
    {{{-2, -4731}, {-1, 10527}, {0, 54727}, {1, 42108}, {3, -2632}},
        {{-1, -674}, {0, -4665}, {1, 25686}, {2, 59307}, {3, 25686}, {4, -4665}, {5, -674}},
        {{1, -2632}, {3, 42108}, {4, 54727}, {5, 10527}, {6, -4731}}},
    {{{-2, -185}, {-1, -4701}, {0, 11127}, {1, 49610}, {2, 43428}, {3, 4750}, {4, -4029}},
        {{0, -776}, {1, -4509}, {2, 18818}, {3, 53647}, {4, 35737}, {6, -2917}},
        {{2, -1739}, {3, -3043}, {4, 27262}, {5, 55039}, {6, 27262}, {7, -3043}, {8, -1739}},
        {{4, -2917}, {6, 35737}, {7, 53647}, {8, 18818}, {9, -4509}, {10, -776}},
        {{6, -4029}, {7, 4750}, {8, 43428}, {9, 49610}, {10, 11127}, {11, -4701}, {12, -185}}},
    {{{-3, -886}, {-2, -4194}, {-1, 11650}, {0, 43430}, {1, 43430}, {2, 11650}, {3, -4194}, {4, -886}}},
};

template <class Sample>
float squeezed(
    const Sample* plane, const DecodedPlanes& planes, const OutputRect& rect, int mode, int outputRow, int column)
{
    const int top = int(rect.y), end = top + int(rect.height);
    // In mode 1, output row 4 belongs to the second group, which starts at top + 4 / 3 * 4 = top +
    // 4. The division must come first.
    const int first = top + outputRow / groupOutputs[mode] * groupRows[mode];
    float sum = 0;
    bool started = false;
    for (const auto [offset, weight] : squeezeWeights[mode - 1][outputRow % groupOutputs[mode]]) {
        int row = first + offset;
        // A row above the rectangle is replaced by the first row of the group, not of the
        // rectangle: in mode 5 the second group's offset -3 means top - 1, which becomes top + 2.
        // Rows below the rectangle become its last row.
        if (offset < 0 && row < top) row = first;
        if (offset >= groupRows[mode] && row >= end) row = end - 1;
        const float sample = at(plane, planes.stride, planes.rows, row, column), factor = float(weight) / 100000;
        sum = started ? std::fma(factor, sample, sum) : factor * sample;
        started = true;
    }
    using Limits = std::numeric_limits<Sample>;
    // Negative weights can carry the sum past the range of the sample type, so it is limited
    // before it is used.
    return std::clamp<float>(std::nearbyint(sum), Limits::min(), Limits::max());
}

// The plane holds one site in each 2 x 2 block, at the given parity of row and column. A pixel on
// a site takes it unchanged, one between two sites interpolates along its row or column, and the
// rest average both diagonals.
float rebuiltColour(
    const int16_t* plane, int siteRow, int siteColumn, const DecodedPlanes& planes, int floor, int row, int column)
{
    // Steps by two so that a mirrored place keeps its parity and still falls on a site: column -1
    // becomes 1, and column 300 of 300 becomes 298.
    const auto inside = [](int place, int size) { return place < 0 ? place + 2 : place >= size ? place - 2 : place; };
    const auto guide = [&](int r, int c) {
        return int16_t(planes.plane0[inside(r, planes.rows) * planes.stride + inside(c, planes.stride)]);
    };
    const auto site = [&](int r, int c) {
        return plane[inside(r, planes.rows) / 2 * (planes.stride / 2) + inside(c, planes.stride) / 2];
    };
    const auto between = [&](int r0, int c0, int r1, int c1) {
        return interpolateSites(guide(r0, c0), guide(row, column), guide(r1, c1), site(r0, c0), site(r1, c1), floor);
    };
    const bool sameRow = row % 2 == siteRow, sameColumn = column % 2 == siteColumn;
    if (sameRow && sameColumn) return site(row, column);
    // The interpolated value is four times the colour, so adding 2 before the shift rounds it: 50
    // becomes 52 >> 2 = 13.
    if (sameRow) return wrap(between(row, column - 1, row, column + 1) + 2) >> 2;
    if (sameColumn) return wrap(between(row - 1, column, row + 1, column) + 2) >> 2;
    // Two values of four times the colour make eight times, hence the 4 and the shift by 3. Sites
    // of 4096 already make the sum wrap, as 8 * 4096 = 32768.
    return wrap(between(row - 1, column - 1, row + 1, column + 1) + between(row + 1, column - 1, row - 1, column + 1) +
                4) >>
           3;
}

float curve(const OutputKernelParams& p, float x)
{
    if (x >= p.curveKnee) return std::fma(std::fma(p.curveQuadratic, x, p.curveLinear), x, p.curveConstant);
    return std::fma(p.curveSlope, x, p.curveOffset);
}
// Levels serve as divisors in cellInputs, so a positive gradientFloor keeps dark samples from
// giving a level of zero or less.
float level(const OutputKernelParams& p, float x)
{
    return raise(curve(p, x) - p.inputLevel0, p.gradientFloor);
}
float difference(const OutputKernelParams& p, float d)
{
    // The size of d goes through the curve and the sign is put back afterwards. As u is never
    // below the knee, the quadratic branch of curve is enough.
    const float u = std::abs(4 * d) + p.curveKnee;
    return (d < 0 ? -0.5f : 0.5f) *
           std::fma(std::fma(p.curveQuadratic, u, p.curveLinear), u, p.curveConstant - p.curveColourOffset);
}

// The row and column are those of the pixel's own sample.
Values cellInputs(const OutputKernelParams& p, const DecodedPlanes& planes, bool full, int row, int column)
{
    const int pitch = planes.stride / 2;
    const float own = planes.plane0[row * planes.stride + column], ownLevel = level(p, own);
    const auto A = [&](int r, int c) { return level(p, at(planes.plane0, planes.stride, planes.rows, r, c)); };

    if (!full && p.colourSubsampleY == 1) {
        // Two pixels of a row share one colour sample, and each scales it by its own level over
        // the mean of the pair: levels of 300 and 100 take 1.5 and 0.5 times the difference.
        const float mean = 0.5f * (A(row, column & ~1) + A(row, column | 1));
        const int place = row * pitch + column / 2;
        return {curve(p, own), difference(p, planes.plane1[place]) * ownLevel / mean,
            difference(p, planes.plane2[place]) * ownLevel / mean};
    }

    const int left = int(p.planeRect.x), top = int(p.planeRect.y);
    const int chromaLeft = int(p.chromaPlaneRect.x), chromaTop = int(p.chromaPlaneRect.y);
    // Without full resolution, pixelInputs has added one row and one column, which !full takes off
    // again. iq and jq give the place within a 2 x 2 cell: i = 5 means iq = 1 and cellRow = 2.
    const int i = row - top - !full, j = column - left - !full, iq = i & 1, jq = j & 1;
    const int cellRow = (i - iq) / 2, cellColumn = (j - jq) / 2;
    if (full) {
        const int Y = row - iq, X = column - jq;
        const auto V = [&](int r, int c) { return A(Y + r, X + c); };
        const auto D = [&](const int16_t* plane, int r, int c) {
            return difference(
                p, at(plane, pitch, planes.rows / 2, chromaTop + cellRow + r, chromaLeft + cellColumn + c));
        };
        const auto P1 = [&](int r, int c) { return D(planes.plane1, r, c); };
        const auto P2 = [&](int r, int c) { return D(planes.plane2, r, c); };
        Values in{curve(p, own), 0, 0};
        // Plane 1 has its sample at place (0, 0) of a cell and plane 2 at (1, 1). A missing colour
        // is the sum of the nearest differences over the sum of the levels at the same places,
        // times the pixel's own level: 40 / 400 * 50 = 5.
        if (!iq && !jq) {
            in[1] = P1(0, 0);
            in[2] = V(0, 0) * ((P2(0, 0) + P2(-1, 0)) + (P2(-1, -1) + P2(0, -1))) /
                    ((V(1, 1) + V(1, -1)) + (V(-1, -1) + V(-1, 1)));
        } else if (!iq) {
            in[1] = V(0, 1) * (P1(0, 0) + P1(0, 1)) / (V(0, 2) + V(0, 0));
            in[2] = V(0, 1) * (P2(0, 0) + P2(-1, 0)) / (V(1, 1) + V(-1, 1));
        } else if (!jq) {
            in[1] = V(1, 0) * (P1(1, 0) + P1(0, 0)) / (V(2, 0) + V(0, 0));
            in[2] = V(1, 0) * (P2(0, 0) + P2(0, -1)) / (V(1, 1) + V(1, -1));
        } else {
            in[1] =
                V(1, 1) * (((P1(0, 0) + P1(0, 1)) + P1(1, 0)) + P1(1, 1)) / ((V(2, 0) + V(0, 0)) + (V(0, 2) + V(2, 2)));
            in[2] = P2(0, 0);
        }
        return in;
    }

    // Returns the nearest whole cell. Samples and difference are both taken from it.
    const auto nearest = [](int cell, int origin, int size, int chromaOrigin) {
        while (origin + 2 * cell < 0 || chromaOrigin + cell < 0) ++cell;
        while (origin + 2 * cell + 1 >= size || chromaOrigin + cell >= size / 2) --cell;
        return cell;
    };
    Values in{curve(p, own), 0, 0};
    for (int plane = 0; plane < 2; ++plane) {
        const auto& W = plane == 0 ? p.cellWeightsA : p.cellWeightsB;
        // The first 16 entries hold four cell weights for each place in the cell, so iq = 1 and jq
        // = 0 start at entry 8. Entries 16 to 19 weigh the four samples of a cell into one level.
        const float* const w = &W[4 * (2 * iq + jq)];
        const auto S = [&](int r, int c) {
            const int Y = top + 2 * nearest(cellRow + r, top, planes.rows, chromaTop);
            const int X = left + 2 * nearest(cellColumn + c, left, planes.stride, chromaLeft);
            return ((W[17] * A(Y + 1, X + 1) + W[16] * A(Y + 1, X)) + W[18] * A(Y, X + 1)) + W[19] * A(Y, X);
        };
        const auto D = [&](int r, int c) {
            const int Y = chromaTop + nearest(cellRow + r, top, planes.rows, chromaTop);
            const int X = chromaLeft + nearest(cellColumn + c, left, planes.stride, chromaLeft);
            return difference(p, (plane == 0 ? planes.plane1 : planes.plane2)[Y * pitch + X]);
        };
        // num and den must pair each weight with the same cell. A common factor in the four
        // weights then cancels out.
        const float num = std::fma(w[3], D(0, 0), std::fma(w[2], D(0, 1), std::fma(w[1], D(1, 1), w[0] * D(1, 0))));
        const float den = ((w[0] * S(1, 0) + w[1] * S(1, 1)) + w[2] * S(0, 1)) + w[3] * S(0, 0);
        in[1 + plane] = num * ownLevel / den;
    }
    return in;
}

// Drops the fraction and stops at entry 32767; a negative place or a NaN gives entry 0. The table
// is raw bytes, so Entry decides both the spacing and the meaning of the entries.
template <class Entry>
float entryAt(const OutputKernelParams& params, float place)
{
    Entry entry;
    std::memcpy(
        &entry, &params.outputLut[sizeof(Entry) * size_t(place > 0 ? std::min(place, 32767.f) : 0)], sizeof entry);
    return entry;
}

float interpolatedEntry(const OutputKernelParams& params, float place)
{
    // The limit is 32766 so that whole + 1 is at most the last entry. A place of 10.25 gives entry
    // 10 plus a quarter of the step to entry 11.
    place = lower(raise(place, 0), 32766);
    const float whole = place > 0 ? std::floor(place) : 0;
    const float low = entryAt<float>(params, whole), high = entryAt<float>(params, whole + 1);
    return std::fma(high - low, place - whole, low);
}

template <class Sample>
void store(const Options& options, const Values& values, size_t place, size_t planeSize, std::vector<uint8_t>& picture)
{
    const auto put = [&](size_t index, Sample sample) {
        std::memcpy(&picture[index * sizeof sample], &sample, sizeof sample);
    };
    // Conversion to an integer needs a value in range and drops fractions. finishedValues has
    // already limited and rounded the values for integer formats.
    const Sample red = Sample(values[0]), green = Sample(values[1]), blue = Sample(values[2]);
    const Sample opaque = std::is_same_v<Sample, float> ? Sample(1) : std::numeric_limits<Sample>::max();
    const auto pixel = [&](std::initializer_list<Sample> samples) {
        size_t index = place * samples.size();
        for (Sample sample : samples) put(index++, sample);
    };
    switch (outputFormats[options.format].code) {
    case ZelkResourceFormatRgba8:
    case ZelkResourceFormatRgba16:
        return pixel({red, green, blue, opaque});
    case ZelkResourceFormatBgra8:
    case ZelkResourceFormatBgra16:
    case ZelkResourceFormatBgraFloat:
        return pixel({blue, green, red, opaque});
    case ZelkResourceFormatRgb16:
    case ZelkResourceFormatRgbFloat:
        return pixel({red, green, blue});
    default:
        // The remaining formats keep each channel in a plane of its own. planeSize counts samples
        // here, and put turns them into bytes.
        put(place, red), put(place + planeSize, green), put(place + 2 * planeSize, blue);
    }
}

} // namespace

int interpolateSites(int guide0, int centre, int guide1, int site0, int site1, int floor)
{
    // Holding the centre between the guides keeps the result between the two sites, unless the
    // 16-bit arithmetic wraps or saturates.
    const int between = std::clamp(centre, std::min(guide0, guide1), std::max(guide0, guide1));
    const int near = wrap(std::abs(wrap(between - guide0))), span = wrap(std::abs(wrap(guide1 - guide0)));
    // The guide shifts the result away from the mean: guides 0 and 100, centre 25 and sites 10 and
    // 20 give n = (50 - 100) * 20 = -1000, a shift of -10 and 60 - 10 = 50, four times 12.5. A
    // floor of 200 halves that shift.
    const int divisor = std::max(span, floor), n = wrap(2 * near - span) * wrap(2 * saturate(site1 - site0));
    int shift = 0;
    // Equal guides with a floor of zero or less leave nothing to divide by. The shift stays 0 and
    // the result is the plain mean.
    if (divisor > 0) {
        int exponent = 0;
        while (divisor >> (exponent + 1)) ++exponent;
        // Scales the divisor to 256 to 511 for a rough reciprocal, which one Newton step then
        // sharpens. For 100, i is 400 and the estimate 327 / 32768 = 0.00998; the step brings it
        // close to 0.01.
        const int i = 256 + ((divisor - (1 << exponent)) * 256 >> exponent);
        const float estimate = std::ldexp(float(((1 << 19) / (2 * i + 1) + 1) >> 1), -exponent - 9);
        const float reciprocal = std::fma(-estimate, float(divisor), 2.f) * estimate;
        shift = int(std::clamp(std::nearbyint(float(n) * reciprocal), -32768.f, 32767.f));
    }
    return saturate(shift + wrap(2 * saturate(site0 + site1)));
}

Values pixelInputs(const Options& options, const OutputKernelParams& params, const DecodedPlanes& planes,
    const OutputRect& rect, int row, int column)
{
    const int mode = int(params.anamorphicMode);
    const bool full = options.has(Flags::FullResolution), cells = options.cells && mode == 0;
    // Cells count from params.planeRect instead of rect. The extra row and column can lead past
    // the plane, which the limits on the next lines catch.
    int r = row + int(cells ? params.planeRect.y : rect.y) + (cells && !full);
    int c = column + int(cells ? params.planeRect.x : rect.x) + (cells && !full);
    r = std::min(r, planes.rows - 1), c = std::min(c, planes.stride - 1);
    if (mode != 0)
        return {squeezed(planes.plane0, planes, rect, mode, row, c),
            squeezed(planes.plane1, planes, rect, mode, row, c), squeezed(planes.plane2, planes, rect, mode, row, c)};
    if (cells) return cellInputs(params, planes, full, r, c);
    const int place = r * planes.stride + c;
    if (!full) return {float(planes.plane0[place]), float(planes.plane1[place]), float(planes.plane2[place])};
    // The sites of plane 2 lie diagonally opposite those of plane 1: phase 0 puts them at (0, 1)
    // and (1, 0).
    constexpr int siteRows[]{1, 0, 1, 0}, siteColumns[]{0, 1, 1, 0};
    const int siteRow = siteRows[params.colourSitePhase], siteColumn = siteColumns[params.colourSitePhase];
    const int floor = wrap(int(params.gradientFloor));
    return {float(planes.plane0[place]), rebuiltColour(planes.plane1, siteRow, siteColumn, planes, floor, r, c),
        rebuiltColour(planes.plane2, 1 - siteRow, 1 - siteColumn, planes, floor, r, c)};
}

Values cameraChannels(const Options& options, const OutputKernelParams& params, Values inputs)
{
    auto [p0, p1, p2] = inputs;
    Values c;
    if (!options.cells) {
        // Inputs of 100, 20 and 40 give h = 90 and the channels 150, 70 and 110. The curve comes
        // after this step here, whereas cellInputs has already applied it.
        const float h = p0 - 0.5f * p1;
        c = {h + 1.5f * p2, h - 0.5f * p2, (p0 + 1.5f * p1) - 0.5f * p2};
        for (float& value : c) value = curve(params, lower(raise(value, 0), 4095));
    } else {
        if (options.has(Flags::ChromaRollOff)) {
            const auto& r = params.rollOffParams;
            const float v = p0 - params.inputLevel0, t = raise(lower((v - r[0]) * r[1], 1), 0);
            // w says how far both differences move towards a fixed multiple of v: 0 leaves them
            // alone and 1 replaces them.
            const float w = raise(lower(std::fma(r[3], t, r[2]), 1), 0);
            p1 = std::fma(w, r[4] * v - p1, p1);
            p2 = std::fma(w, r[5] * v - p2, p2);
        }
        // has is true if one of the bits is set, so fused needs a float format and none of these
        // four steps. It affects only the rounding of the first channel.
        const bool fused = options.format >= 6 && !options.has(Flags::HighlightRecovery | Flags::Saturation |
                                                               Flags::Post3DLut | Flags::GamutCompression);
        // The factors are 2/3 and 4/3, which makes p0 the mean of the channels: inputs of 90, 30
        // and 15 give h = 70, e = -10 and the channels 90, 60 and 120.
        const float h = std::fma(-0x1.555556p-1f, p1, p0), e = -0x1.555556p-1f * p2;
        c = {fused ? std::fma(0x1.555556p+0f, p2, h) : h + 0x1.555556p+0f * p2, h + e,
            std::fma(0x1.555556p+0f, p1, p0) + e};
        for (float& value : c) value = raise(lower(value, 65535), 0);
    }
    if (options.has(Flags::HighlightRecovery)) {
        const auto ramp = [&](float v) {
            return raise(lower(std::fma(v, params.highlightScale, params.highlightOffset), 1), 0);
        };
        // The order of the passes matters, since a channel raised by one pass can be the partner
        // or the reference of the next.
        for (const HighlightPass& pass : params.highlightPasses) {
            const float w = std::fma(-ramp(c[pass.partner]), 0.5f, 0.5f);
            const float u = pass.refRatio * c[params.highlightLowChannel], v = pass.partnerRatio * c[pass.partner];
            // The estimate is the mean of u and v while the partner's ramp is 0, and u alone once
            // it is 1. It can only raise the target: an estimate of 150 lifts 120 to 135 at a ramp
            // of 0.5.
            const float e = std::fma(v - u, w, u);
            float& target = c[pass.target];
            if (e > target) target = std::fma(e - target, ramp(target), target);
        }
    }
    return c;
}

Values outputChannels(const Options& options, const OutputKernelParams& params, Values camera)
{
    Values z, o;
    for (int i = 0; i < 3; ++i) {
        z[i] = std::fma(params.channelGain[i], camera[i], params.channelOffset[i]);
        if (!options.has(Flags::HighlightRecovery)) z[i] = lower(z[i], 65535);
    }
    // The matrix weighs only differences from the third channel, so three equal channels pass
    // through unchanged.
    const float d0 = z[0] - z[2], d1 = z[1] - z[2];
    for (int i = 0; i < 3; ++i)
        o[i] = std::fma(params.colourMatrix[2 * i + 1], d1, std::fma(params.colourMatrix[2 * i], d0, z[2]));
    if (!options.has(Flags::GamutCompression)) return o;

    const auto& k = params.gamutParams;
    const float e0 = o[0] - params.inputLevel1, e1 = o[1] - params.inputLevel1, e2 = o[2] - params.inputLevel1;
    // The bound of about 0.0001 keeps the division by sum below from failing on black.
    const float sum = raise((e0 + e1) + e2, 0x1.a36e2ep-14f);
    const float w = raise(lower(std::fma(k[0], sum, k[1]), 1), 0);
    // m is 0 for equal channels and 1 when only one is above zero: 60, 30 and 10 give (100 - 40 +
    // 60) * 0.5 / 100 = 0.6. Up to k[5], f equals m, so q and share are 0 and the colour stays as
    // it is.
    const float m = ((sum + (std::min({e0, e1, e2}) * -4 + std::max({e0, e1, e2}))) * 0.5f) / sum;
    const float f = m > k[5] ? std::fma(k[2], m, k[3]) : m, q = m > 0 ? f / m - 1 : 0;
    const float share = (w * -k[4]) * q;
    const auto& C = params.compressionMatrix;
    for (int i = 0; i < 3; ++i) o[i] = std::fma(share, ((z[2] - o[i]) + C[2 * i] * d0) + C[2 * i + 1] * d1, o[i]);
    return o;
}

Values sample3DLut(const Lut3D& lut, Values values)
{
    float f[3];
    size_t n[3];
    for (int i = 0; i < 3; ++i) {
        // The limit of about 0.9999 keeps the index below the last entry, so that a step to the
        // next one stays in the cube: with size 33, 1.0 becomes 31.997 and the index 31.
        const float v = raise(lower(values[i], 0x1.fff2e4p-1f), 0) * (float(lut.size) - 1);
        n[i] = v > 0 ? size_t(v) : 0;
        f[i] = v - float(n[i]);
    }
    // Sorts the axes from the largest fraction to the smallest. This initial order remains when
    // none of the tests below applies, as for fractions 0.5, 0.2 and 0.3.
    int order[3]{0, 2, 1};
    const auto take = [&](int a, int b, int c) { order[0] = a, order[1] = b, order[2] = c; };
    if (f[1] >= f[2] && f[2] >= f[0])
        take(1, 2, 0);
    else if (f[2] > f[0] && f[0] > f[1])
        take(2, 0, 1);
    else if (f[1] >= f[0] && f[2] > f[1])
        take(2, 1, 0);
    else if (f[0] >= f[1] && f[1] > f[2])
        take(0, 1, 2);
    else if (f[1] > f[0] && f[0] >= f[2])
        take(1, 0, 2);
    const float fa = f[order[0]], fb = f[order[1]], fc = f[order[2]];
    // Fractions 0.5, 0.2 and 0.3 give the weights 0.2, 0.1 and 0.2, and the first corner takes the
    // other 1 - 0.5. Together they make 1.
    const float weights[]{0, fa - fb, fb - fc, fc};
    Values result;
    for (int corner = 0; corner < 4; ++corner) {
        // Walks from the low corner to the high one, one axis at a time. A cube of size 1 has no
        // neighbour to step to.
        if (corner > 0 && lut.size > 1) ++n[order[corner - 1]];
        const float* const entry = lut.data + 3 * ((n[0] * lut.size + n[1]) * lut.size + n[2]);
        for (int i = 0; i < 3; ++i)
            result[i] =
                corner == 0 ? std::fma(-fa, entry[i], entry[i]) : std::fma(weights[corner], entry[i], result[i]);
    }
    return result;
}

Values finishedValues(const Options& options, const OutputKernelParams& params, const Lut3D& lut, Values output)
{
    const bool saturation = options.has(Flags::Saturation), cube = options.has(Flags::Post3DLut);
    const int bits = options.format < 2 ? 8 : options.format < 6 ? 16 : 32;
    for (float& value : output) {
        // Turns the value into a place in the table. The entries are final integers only if
        // neither saturation nor the cube follows; otherwise they are floats.
        value *= params.lutScale;
        if (!saturation && !cube && bits == 8)
            value = entryAt<uint8_t>(params, value);
        else if (!saturation && !cube && bits == 16)
            value = entryAt<uint16_t>(params, value);
        else if (bits == 32 || (bits == 16 && options.cells))
            value = interpolatedEntry(params, value);
        else
            value = entryAt<float>(params, value);
    }
    if (!saturation && !cube) return output;
    if (saturation) {
        const auto [r, g, b] = output;
        const float s = params.saturationFactor, x = r - b, y = g - r, v = b - g;
        // The scale includes the highest value of an integer format unless a cube follows, which
        // needs values from 0 to 1. Subtracting scale / 16 maps 1/16 to 0.
        const float scale = cube || bits == 32 ? 0x1.2b404ap+0f : bits == 16 ? 0x1.2b3f1ep+16f : 0x1.2a150ap+8f;
        // The three changes cancel out, so the sum stays the same: s = 0.1 turns 60, 30, 30 into
        // 54, 33, 33. A negative s spreads the channels.
        output = {std::fma(s, y - x, r), std::fma(s, v - y, g), std::fma(s, x - v, b)};
        for (float& value : output) value = std::fma(value, scale, -scale / 16);
    }
    if (cube) output = sample3DLut(lut, output);
    if (bits == 32) return output;
    const float highest = bits == 8 ? 255 : 65535;
    for (float& value : output) {
        if (cube) value *= highest;
        // A NaN fails the comparison and becomes 0, so store gets a whole number in range.
        value = value > 0 ? std::min(std::nearbyint(value), highest) : 0;
    }
    return output;
}

uint32_t outputRowCount(const OutputKernelParams& params, const OutputRect& rect)
{
    // Dividing first drops an incomplete last group: 10 rows in mode 1 make 2 groups and 6 output
    // rows.
    return rect.height / groupRows[params.anamorphicMode] * groupOutputs[params.anamorphicMode];
}

std::vector<uint8_t> convert(const Options& options, const OutputKernelParams& params, const DecodedPlanes& planes,
    const OutputRect& rect, const Lut3D& lut)
{
    // Bytes per pixel by format, counting all three planes where the channels are stored apart.
    constexpr size_t pixelSizes[]{4, 4, 6, 8, 8, 6, 12, 12, 16};
    static_assert(std::size(pixelSizes) == outputFormats.size());
    const size_t rows = outputRowCount(params, rect), planeSize = rows * rect.width;
    std::vector<uint8_t> picture(planeSize * pixelSizes[options.format]);
    for (size_t row = 0; row < rows; ++row)
        for (size_t column = 0; column < rect.width; ++column) {
            Values values = pixelInputs(options, params, planes, rect, int(row), int(column));
            values = outputChannels(options, params, cameraChannels(options, params, values));
            values = finishedValues(options, params, lut, values);
            // Only the place in the picture is flipped; the stages see the unflipped row. In
            // formats with separate planes, each plane is flipped within itself.
            const size_t place = (options.has(Flags::FlipVertical) ? rows - 1 - row : row) * rect.width + column;
            if (options.format < 2)
                store<uint8_t>(options, values, place, planeSize, picture);
            else if (options.format < 6)
                store<uint16_t>(options, values, place, planeSize, picture);
            else
                store<float>(options, values, place, planeSize, picture);
        }
    return picture;
}

} // namespace zelk::test
