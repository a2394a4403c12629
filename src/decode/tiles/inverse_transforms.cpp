// Separable inverse DCTs in single precision, first across and then down. Frames must decode to the same samples
// everywhere, so the order of operations and every std::fma are part of the format. Don't reorder them.

#include "decode/tiles/inverse_transforms.h"

#include "decode/tiles/coefficient_layout.h"

#include <algorithm>
#include <cmath>

namespace zelk {
namespace {

// From 2048 to 4096 neighbouring floats lie 1/4096 apart, so the point of a sum at which this is
// added decides which low bits are lost.
constexpr float middle = 2048.5f; // the full-size plane is stored around 2048; the half rounds

// Factors for the frequencies of one direction. The name tells how many samples come out of a block: all of them, or
// fewer, made from the lowest frequencies alone. The damped factors are for the full-size plane. They weaken the
// highest frequencies: the last of four to 3/4, the last two of eight to 7/8 and 5/8.
using Factors = std::array<float, 12>;
// Entry k is cos(k * pi / 16) / 2, except that entry 0 equals entry 4. The arithmetic in
// EightPoints supplies the rest of the DCT. Entries that a list leaves out are zero.
constexpr Factors all8{
    0.353553385f, 0.490392625f, 0.461939752f, 0.415734798f, 0.353553385f, 0.277785122f, 0.191341713f, 0.0975451618f};
constexpr Factors keep4Of8Damped{0.353553385f, 0.270598054f, 0.353553385f, 0.489961118f};
// This is all4 divided by sqrt(8 / 4). In one direction a DC coefficient c gives eight samples of
// c / sqrt(8) = 0.3536 c, and the four samples made in their place must keep that level. The other
// undamped keep factors follow the same rule with their own sizes.
constexpr Factors keep4Of8{0.353553385f, 0.270598054f, 0.353553385f, 0.65328151f};
constexpr Factors keep2Of8{0.353553385f, 0.353553385f};
// Entry k is sqrt(2 / 12) / (2 * cos(k * pi / 24)), but entry 0 is half of 1 / sqrt(12), because
// TwelvePoints doubles the sum that it goes into. The factors in all6 are built alike for
// SixPoints.
constexpr Factors all12{0.144337565f, 0.20588553f, 0.211324871f, 0.220942378f, 0.235702261f, 0.257292867f, 0.288675129f,
    0.335310578f, 0.408248305f, 0.533402085f, 0.788675129f, 1.56385577f};
constexpr Factors keep8Of12Damped{
    0.288675129f, 0.400403917f, 0.377172232f, 0.339446038f, 0.288675129f, 0.226810604f, 0.136701122f, 0.049778305f};
constexpr Factors keep8Of12{
    0.288675129f, 0.400403917f, 0.377172232f, 0.339446038f, 0.288675129f, 0.226810604f, 0.156229854f, 0.079645291f};
constexpr Factors keep4Of12Damped{0.288675129f, 0.220942378f, 0.288675129f, 0.400051564f};
constexpr Factors keep4Of12{0.288675129f, 0.220942378f, 0.288675129f, 0.533402085f};
constexpr Factors keep2Of12{0.288675129f, 0.288675129f};
constexpr Factors all6{0.204124153f, 0.298858494f, 0.333333343f, 0.408248305f, 0.577350259f, 1.11535501f};
// These are all8 times sqrt(8 / 6), with the last two damped, so that a DC coefficient c keeps the
// level c / sqrt(6) = 0.4082 c.
constexpr Factors stretch6To8Damped{
    0.408248305f, 0.566256642f, 0.533402085f, 0.480049193f, 0.408248305f, 0.320758611f, 0.193324581f, 0.0703971535f};
constexpr Factors keep4Of6Damped{0.408248305f, 0.312459707f, 0.408248305f, 0.565758348f};
constexpr Factors keep2Of6{0.408248305f, 0.408248305f};
constexpr Factors all4{0.5f, 0.382683426f, 0.5f, 0.923879504f};
constexpr Factors keep2Of4{0.5f, 0.5f};
constexpr Factors keep4Of6{0.408248305f, 0.312459707f, 0.408248305f, 0.754344463f};
constexpr Factors ones{1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1};

// These make four points from eight, each the mean of two. A frequency k above the fourth folds back onto 8 - k.
constexpr Factors foldFactors(float f1, float f2, float f3)
{
    // Frequency 4 has opposite values in the two samples of a pair, so its mean is zero. The
    // entries above it are positive here, and EightToFour subtracts them.
    return {all8[0], all8[1] * f1, all8[2] * f2, all8[3] * f3, 0, all8[5] * f3, all8[6] * f2, all8[7] * f1};
}
constexpr Factors fold8to4 = foldFactors(0.541196100f, 0.707106781f, 1.30656296f);
// Means of four samples. The even frequencies above 0 cancel out in them. The alternating signs of
// the odd ones are applied in EightToTwo.
constexpr Factors fold8to2{0.353553391f, 0.320364431f, 0, 0.112497282f, 0, 0.0751682905f, 0, 0.0637244955f};
constexpr Factors fold4to2{0.5f, 0.461939766f, 0, 0.191341716f};
// At one eighth of the size, frequency 3 has the weight of frequency 1. A true mean would have another one.
constexpr Factors fold8to2Eighth{0.176776695f, 0.160182215f, 0, 0.160182215f, 0, 0.0375841453f, 0, 0.0318622477f};
// The product of both directions, 0.3536 * 0.3536, which is why it is paired with `ones` for the
// pass down. A DC coefficient of 800 gives 100 + 2048.5, which is stored as 2148.
constexpr Factors eighth{0.125f};

// A fused operation rounds once and the plain one twice, so the two can differ in the last bit.
// The plain branch relies on a build in which the compiler doesn't fuse a * b + c by itself.
template <bool fused>
float multiplyAdd(float a, float b, float c)
{
    return fused ? std::fma(a, b, c) : a * b + c;
}

template <bool raised>
float raise(float value)
{
    return raised ? middle + value : value;
}

// One-dimensional transforms. They take `inputs` frequencies x with their factors f and give `outputs` samples y. For
// the full-size plane they add `middle` to each sample.

template <bool fusedEven, bool fusedOdd, bool raised = false, bool raisedFirst = false>
struct EightPoints {
    static constexpr int inputs = 8, outputs = 8;
    // The even frequencies give e0 to e3 and the odd ones o4 to o7. A sample and its mirror image
    // have the same even part and opposite odd parts, so eight samples need four sums and four
    // differences.
    static void run(const float* frequencies, const float* f, float* y)
    {
        constexpr float k1 = 1.41421354f, k2 = 1.84775901f, k3 = 2.61312604f, k4 = 1.08239222f;
        float x[inputs];
        for (int i = 0; i < inputs; ++i) x[i] = frequencies[i] * f[i];
        const float a = x[0] + x[4], b = x[0] - x[4], c = x[2] + x[6];
        const float d = multiplyAdd<fusedEven>(x[2] - x[6], k1, -c);
        // Both forms add the same three terms, but floating-point sums depend on their grouping:
        // middle + (a + c) may round differently from a + (middle + c).
        const float e0 = raisedFirst ? a + raise<raised>(c) : raise<raised>(a + c);
        const float e1 = d + raise<raised>(b), e2 = raise<raised>(b - d), e3 = raise<raised>(a - c);
        const float z13 = x[5] + x[3], z10 = x[5] - x[3], z11 = x[1] + x[7], z12 = x[1] - x[7];
        const float o7 = z11 + z13, o11 = (z11 - z13) * k1, z5 = (z12 + z10) * k2;
        // Each odd part is built from the ones before it, so o7, o6, o5 and o4 must come in this
        // order. With x[1] = 1 alone they are 1, 0.848, 0.567 and 0.199. Times all8[1] that is
        // 0.490, 0.416, 0.278 and 0.098, the cosine wave of frequency 1.
        const float o6 = z5 - multiplyAdd<fusedOdd>(z10, k3, o7);
        const float o5 = o11 - o6;
        const float o4 = z5 - (z12 * k4 + o5);
        y[0] = e0 + o7, y[7] = e0 - o7;
        y[1] = e1 + o6, y[6] = e1 - o6;
        y[2] = e2 + o5, y[5] = e2 - o5;
        y[3] = e3 + o4, y[4] = e3 - o4;
    }
};

template <bool fusedEven, bool raised = false>
struct TwelvePoints {
    static constexpr int inputs = 12, outputs = 12;
    static void run(const float* x, const float* f, float* y)
    {
        // k6 is the sine of 60 degrees, and k7 is k5 * k6, so that j takes one multiplication
        // instead of two.
        constexpr float k5 = 0.707106769f, k6 = 0.866025388f, k7 = 0.612372398f;
        const float p2 = x[2] * f[2], p10 = x[10] * f[10], s2 = p2 + p10, e6 = std::fma(x[6], f[6], s2);
        // The doubling makes up for the halved entry 0 of the factors: with a DC coefficient
        // alone, q2 is c * 0.2887 and becomes all twelve samples.
        const float p8 = x[8] * f[8], q = multiplyAdd<fusedEven>(x[0], f[0], p8), q2 = q + q, E = e6 + q2;
        const float p1 = x[1] * f[1], p7 = x[7] * f[7], s1 = p1 + p7, o9 = std::fma(x[9], f[9], s1);
        const float p5 = x[5] * f[5], p11 = x[11] * f[11], s5 = p5 + p11, o3 = std::fma(x[3], f[3], s5);
        const float m = o9 + o3, h = (o3 - o9) * k5, O = m + h, P = E + O;
        const float r4 = x[4] * (f[4] * 1.5f), r8 = p8 * 1.5f, k = r4 - r8;
        const float u = s1 * 1.5f, w = s5 * 1.5f, l = (u - w) * k5, R = k + l;
        const float d1 = p1 - p7, d5 = p5 - p11, i = (p2 - p10) * k6, j = (d1 + d5) * k7, S = i + j, T = R + S;
        // With `raised`, G already holds `middle` and passes it on to y[1], y[6] and y[9]. Terms
        // added to G later must not be raised again. F and h stay plain because L needs them too.
        const float F = q2 - e6, G = F + raise<raised>(h), v = s2 * 1.5f, n = r8 + r4, H = v - n;
        const float I = (d5 - d1) * k6, J = H - I;
        const float L = F - h, M = u + w, N = v + n, Q = M - N, U = E - O;
        const float V = k - l, W = i - j, Z = V - W, a = R - S, b = N + M, c = H + I, d = V + W;
        // Carries `middle` into y[2], y[5] and y[10].
        const float raisedL = raise<raised>(L);
        y[0] = P + raise<raised>(T);
        y[1] = T + (G + J);
        y[2] = J + raisedL;
        y[3] = U + raise<raised>(Q);
        // Takes `middle` over from y[3], so y[3] must be finished first. In the same way y[7] is
        // built on y[8], which is why y[8] is computed before it.
        y[4] = Z + y[3];
        y[5] = Z + raisedL;
        y[6] = a + G;
        y[8] = P + raise<raised>(-b);
        y[7] = a + y[8];
        y[9] = c + G;
        // Both branches add L, c and d, but in another order, and thus with other roundings. They
        // can't be merged into one expression.
        y[10] = raised ? raisedL + (c + d) : d + (L + c);
        y[11] = U + raise<raised>(d);
    }
};

// Works like TwelvePoints, with the doubled q and the factors 1.5 and k6, but adds no `middle`, so
// it suits the half-size planes alone. y[4] is derived from y[3] and must follow it.
struct SixPoints {
    static constexpr int inputs = 6, outputs = 6;
    static void run(const float* x, const float* f, float* y)
    {
        constexpr float k6 = 0.866025388f;
        const float p1 = x[1] * f[1], p5 = x[5] * f[5], s = p1 + p5, o3 = std::fma(x[3], f[3], s);
        const float p0 = x[0] * f[0], p4 = x[4] * f[4], q = p0 + p4, q2 = q + q, E = o3 + q2;
        const float i = (p1 - p5) * k6, p2 = x[2] * f[2], k = (p4 - p2) * 1.5f, T = i - k;
        const float g = q2 - o3, F = g - k, v = s * 1.5f, w = (p2 + p4) * 1.5f, H = v - w;
        y[0] = E + T;
        y[1] = F + (i + H);
        y[2] = g + H;
        y[3] = E - (v + w);
        y[4] = y[3] - (k + i);
        y[5] = F - i;
    }
};

template <bool raised>
void fourPoints(float x0, float x1, float x2, float x3, float* y)
{
    // The inputs are already multiplied by their factors, which lets FourPoints and EightToFour
    // share this. Here `middle` is added last, after the even and odd parts have been joined,
    // unlike in EightPoints.
    const float s0 = x0 + x2, d0 = x0 - x2, s1 = x1 + x3, d1 = (x1 - x3) * 0.707106769f, e = s1 + d1;
    y[0] = raise<raised>(s0 + e);
    y[1] = raise<raised>(d0 + d1);
    y[2] = raise<raised>(d0 - d1);
    y[3] = raise<raised>(s0 - e);
}

template <bool raised = false>
struct FourPoints {
    static constexpr int inputs = 4, outputs = 4;
    static void run(const float* x, const float* f, float* y)
    {
        fourPoints<raised>(x[0] * f[0], x[1] * f[1], x[2] * f[2], x[3] * f[3], y);
    }
};

template <bool raised = false>
struct EightToFour {
    static constexpr int inputs = 8, outputs = 4;
    static void run(const float* x, const float* f, float* y)
    {
        // Frequencies 7, 6 and 5 look like 1, 2 and 3 with the opposite sign once pairs of samples
        // are averaged, hence the differences. x[4] has no influence.
        fourPoints<raised>(
            x[0] * f[0], x[1] * f[1] - x[7] * f[7], x[2] * f[2] - x[6] * f[6], x[3] * f[3] - x[5] * f[5], y);
    }
};

template <bool raised = false>
struct EightToTwo {
    static constexpr int inputs = 8, outputs = 2;
    static void run(const float* x, const float* f, float* y)
    {
        // Raising the even part is enough, since both samples contain it once. TwoPoints raises
        // the finished sums instead, which rounds differently.
        const float even = raise<raised>(x[0] * f[0]);
        const float odd = x[1] * f[1] - x[3] * f[3] + x[5] * f[5] - x[7] * f[7];
        y[0] = even + odd;
        y[1] = even - odd;
    }
};

struct FourToTwo {
    static constexpr int inputs = 4, outputs = 2;
    static void run(const float* x, const float* f, float* y)
    {
        // x[2] is left out because its mean over each half of the four samples is zero.
        const float even = x[0] * f[0], odd = x[1] * f[1] - x[3] * f[3];
        y[0] = even + odd;
        y[1] = even - odd;
    }
};

template <bool raised = false>
struct TwoPoints {
    static constexpr int inputs = 2, outputs = 2;
    static void run(const float* x, const float* f, float* y)
    {
        const float x0 = x[0] * f[0], x1 = x[1] * f[1];
        y[0] = raise<raised>(x0 + x1);
        y[1] = raise<raised>(x0 - x1);
    }
};

template <bool raised = false>
struct OnePoint {
    static constexpr int inputs = 1, outputs = 1;
    static void run(const float* x, const float* f, float* y) { y[0] = raise<raised>(x[0] * f[0]); }
};

// Factors for the pass across, one for each lane of a coefficient pair.
using LaneFactors = std::array<std::array<float, pairLanes>, maxPairSize / pairLanes>;

template <int columns>
constexpr LaneFactors spread(const Factors& across, const Factors& down)
{
    LaneFactors factors{};
    // A pair is stored in groups of four vertical frequencies v. Within a group, each horizontal
    // frequency u has one row of lanes: 0 to 3 for the first block, 4 to 7 for the second. With 8
    // columns, u = 3 and v = 6 in the second block belong to factors[11][6]. Three groups are
    // filled even if the transform uses fewer.
    for (int v = 0; v < 12; ++v)
        for (int u = 0; u < columns; ++u)
            for (int block = 0; block < 2; ++block)
                factors[v / 4 * columns + u][block * 4 + v % 4] = across[u] * down[v];
    return factors;
}

template <class Step>
void transformAcross(
    const float* __restrict input, const LaneFactors::value_type* __restrict factors, float* __restrict output)
{
    // One lane is one vertical frequency of one block, so the lanes are independent of each other.
    // The local arrays gather its values, which lie pairLanes apart in memory.
    for (int lane = 0; lane < pairLanes; ++lane) {
        float x[Step::inputs], f[Step::inputs], y[Step::outputs];
        for (int i = 0; i < Step::inputs; ++i) x[i] = input[i * pairLanes + lane];
        for (int i = 0; i < Step::inputs; ++i) f[i] = factors[i][lane];
        Step::run(x, f, y);
        for (int i = 0; i < Step::outputs; ++i) output[i * pairLanes + lane] = y[i];
    }
}

template <class Step, int lanes>
void transformDown(const float* __restrict input, const Factors& down, float* __restrict output)
{
    const Factors factors = down; // a copy, so that the compiler knows that no output changes them
    // A lane is a column of samples here, and the columns of both blocks go through the same step.
    for (int lane = 0; lane < lanes; ++lane) {
        float x[Step::inputs], y[Step::outputs];
        for (int i = 0; i < Step::inputs; ++i) x[i] = input[i * lanes + lane];
        Step::run(x, factors.data(), y);
        for (int i = 0; i < Step::outputs; ++i) output[i * lanes + lane] = y[i];
    }
}

// Turns the columns of both blocks into four lines in which the blocks stand side by side.
template <int width>
void turnIntoLines(const float* __restrict columns, float* __restrict lines)
{
    for (int x = 0; x < width; ++x)
        for (int lane = 0; lane < pairLanes; ++lane)
            lines[lane % 4 * 2 * width + lane / 4 * width + x] = columns[x * pairLanes + lane];
}

template <int size>
bool isZero(const float* coefficients)
{
    // Negative zero counts as zero too. The loop runs to the end without branching, which suits
    // vector instructions.
    int different = 0;
    for (int i = 0; i < size; ++i) different |= coefficients[i] != 0;
    return different == 0;
}

// Transforms both blocks of a pair. In the result their rows stand side by side. First transforms the lowest four
// vertical frequencies, Others the rest.
template <class First, class Others, class Down>
void transformPair(const float* coefficients, const LaneFactors& across, const Factors& down, float* samples)
{
    constexpr int columns = First::inputs, width = First::outputs, rows = Down::inputs;
    // The lines come in groups of four, so the number of rows is rounded up. SixPoints gets eight
    // lines and leaves the last two unread; OnePoint reads one of four.
    alignas(32) float spectrum[(rows + 3) / 4 * 4][2 * width];
    // This array doesn't stand in the loop, because g++ 12 then gives its memory to another array that is still needed.
    alignas(32) float output[width * pairLanes];
    // The first group holds the DC coefficients and is transformed without a test for zero. First
    // and Others must agree in their numbers of inputs and outputs, because they share the layout
    // and `output`.
    transformAcross<First>(coefficients, &across[0], output);
    turnIntoLines<width>(output, spectrum[0]);
    for (int group = 1; group < (rows + 3) / 4; ++group) {
        // The distance between groups follows from the inputs of the transform, not from the size
        // of the coded block. With eight inputs the second group begins at coefficient 64, even
        // where the block has twelve columns, so the coefficients must be stored to match the
        // chosen scale.
        const float* input = coefficients + group * columns * pairLanes;
        float* lines = spectrum[group * 4];
        if (isZero<columns * pairLanes>(input)) {
            // The transforms are linear, so zeros in give zeros out and the work can be skipped.
            // The lines still have to be written, as `spectrum` starts uninitialised and the pass
            // down reads them.
            std::fill_n(lines, 4 * 2 * width, 0.0f);
            continue;
        }
        transformAcross<Others>(input, &across[group * columns], output);
        turnIntoLines<width>(output, lines);
    }
    transformDown<Down, 2 * width>(spectrum[0], down, samples);
}

template <class First, class Others, class Down, const LaneFactors& across, const Factors& down>
[[gnu::flatten]] void fullPlane(const float* coefficients, uint16_t* samples, ptrdiff_t stride)
{
    constexpr int width = 2 * First::outputs;
    alignas(32) float values[Down::outputs * width];
    transformPair<First, Others, Down>(coefficients, across, down, values);
    // The conversion cuts off the fraction, and the 0.5 in `middle` turns that into rounding with
    // halves going up: 0.5 becomes 2049 and -0.5 becomes 2048. The clamp comes after the
    // conversion, so the values must fit an int.
    for (int y = 0; y < Down::outputs; ++y)
        for (int x = 0; x < width; ++x)
            samples[y * stride + x] = uint16_t(std::clamp(int(values[y * width + x]), 0, 4095));
}

template <class First, class Others, class Down, const LaneFactors& across, const Factors& down>
[[gnu::flatten]] void halfPlane(const float* coefficients, int16_t* plane1, int16_t* plane2, ptrdiff_t stride)
{
    constexpr int width = First::outputs;
    alignas(32) float values[Down::outputs * 2 * width];
    alignas(32) int16_t rounded[Down::outputs * 2 * width];
    transformPair<First, Others, Down>(coefficients, across, down, values);
    for (int i = 0; i < Down::outputs * 2 * width; ++i) {
        // 2.5 becomes 3 and -2.5 becomes -3. The full-size plane rounds its negative halves the
        // other way.
        const float away = values[i] + std::copysign(0.5f, values[i]); // halves are rounded away from zero
        rounded[i] = int16_t(std::clamp(int(away), -2048, 2047));
    }
    // Each row of `rounded` holds a line of the first block and then one of the second. They go to
    // different planes, so a row is split in two.
    for (int y = 0; y < Down::outputs; ++y) {
        std::copy_n(rounded + 2 * y * width, width, plane1 + y * stride);
        std::copy_n(rounded + (2 * y + 1) * width, width, plane2 + y * stride);
    }
}

// By default only the factors across are merged into the lanes, and the pass down applies its own.
// If `down` is given here as well, the pass down must get `ones`, or its factors would count
// twice.
template <int columns, const Factors& across, const Factors& down = ones>
constexpr LaneFactors inLanes = spread<columns>(across, down);

using Eight = EightPoints<false, false>;
using EightFusedEven = EightPoints<true, false>;
using EightFusedOdd = EightPoints<false, true>;
using EightDown = EightPoints<false, false, true>;
using EightDownPlain = EightPoints<false, false, true, true>;
using Four = FourPoints<>;
using FourDown = FourPoints<true>;
using Two = TwoPoints<>;
using TwoDown = TwoPoints<true>;
using One = OnePoint<>;
using OneDown = OnePoint<true>;

// The group with the lowest four vertical frequencies uses the fused even part and the next group
// the plain one. The results differ in the last bits, so the two steps can't be swapped.
template <const Factors& across, const Factors& down>
constexpr FullPlaneTransform full8x8 = fullPlane<EightFusedEven, Eight, EightDown, inLanes<8, across>, down>;
template <const Factors& across, const Factors& down>
constexpr FullPlaneTransform full4x4 = fullPlane<Four, Four, FourDown, inLanes<4, across>, down>;
template <const Factors& across, const Factors& down>
constexpr FullPlaneTransform full2x2 = fullPlane<Two, Two, TwoDown, inLanes<2, across>, down>;
// The pass down takes four frequencies, which are all in the first group. The step for the other
// groups is therefore never run here, and the same holds for the other half-size shortcuts.
template <const Factors& across, const Factors& down>
constexpr HalfPlaneTransform half8x4 = halfPlane<EightFusedEven, Eight, Four, inLanes<8, across>, down>;
template <const Factors& across, const Factors& down>
constexpr HalfPlaneTransform half4x2 = halfPlane<Four, Four, Two, inLanes<4, across>, down>;
template <const Factors& across, const Factors& down>
constexpr HalfPlaneTransform half2x1 = halfPlane<Two, Two, One, inLanes<2, across>, down>;

} // namespace

// The first row averages samples when it scales down, while the others drop high frequencies. Its
// full-size entry multiplies both factors into the lanes, which rounds differently from applying
// them one after the other. The last row has no transform at scale index 0, so a caller must not
// call that entry.
const std::array<std::array<FullPlaneTransform, 4>, 4> fullPlaneTransforms{{
    {fullPlane<EightFusedOdd, Eight, EightDownPlain, inLanes<8, all8, all8>, ones>,
        fullPlane<EightToFour<>, EightToFour<>, EightToFour<true>, inLanes<8, fold8to4>, fold8to4>,
        fullPlane<EightToTwo<>, EightToTwo<>, EightToTwo<true>, inLanes<8, fold8to2>, fold8to2>,
        fullPlane<One, One, OneDown, inLanes<1, eighth>, ones>},
    {full8x8<all8, all8>, full4x4<keep4Of8Damped, keep4Of8Damped>, full2x2<keep2Of8, keep2Of8>,
        fullPlane<One, One, OneDown, inLanes<1, keep2Of8>, keep2Of8>},
    {fullPlane<TwelvePoints<true>, TwelvePoints<false>, TwelvePoints<false, true>, inLanes<12, all12>, all12>,
        full8x8<keep8Of12Damped, keep8Of12Damped>, full4x4<keep4Of12Damped, keep4Of12Damped>,
        full2x2<keep2Of12, keep2Of12>},
    {nullptr, full8x8<keep8Of12Damped, stretch6To8Damped>, full4x4<keep4Of12Damped, keep4Of6Damped>,
        full2x2<keep2Of12, keep2Of6>},
}};

// The first row gives 8x4 samples at both of its first two scales. Its last entry makes 2x1
// samples: fold8to2Eighth already contains the vertical factor of 0.5, so the pass down uses
// `ones`. As above, the entry at [3][0] is null.
const std::array<std::array<HalfPlaneTransform, 4>, 4> halfPlaneTransforms{{
    {half8x4<all8, all4>, half8x4<all8, all4>,
        halfPlane<EightToFour<>, EightToFour<>, FourToTwo, inLanes<8, fold8to4>, fold4to2>,
        halfPlane<EightToTwo<>, EightToTwo<>, One, inLanes<8, fold8to2Eighth>, ones>},
    {half8x4<all8, all4>, half4x2<keep4Of8, keep2Of4>, half2x1<keep2Of8, keep2Of4>,
        halfPlane<One, One, One, inLanes<1, keep2Of8>, keep2Of4>},
    {halfPlane<TwelvePoints<true>, TwelvePoints<false>, SixPoints, inLanes<12, all12>, all6>,
        half8x4<keep8Of12, keep4Of6>, half4x2<keep4Of12, keep2Of6>, half2x1<keep2Of12, keep2Of6>},
    {nullptr, half8x4<keep8Of12, keep4Of6>, half4x2<keep4Of12, keep2Of6>, half2x1<keep2Of12, keep2Of6>},
}};

} // namespace zelk
