// The transfer functions use the parameters of their publications, and the tone curve is found by bisection.

#include "reference_curves.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace zelk::reference {
namespace {

// Evaluates the gammas and the tone curve that output tables are compared with. gammaCurve picks
// the path: gamma 1 is the video curve, gammas from 4 up are published curves, gamma 0 is the film
// curve, and gammas 2 and 3 send the film curve through a sampled tone curve. ToneCurve works out
// its whole geometry in its constructor, a straight line between two arcs, and later calls only
// evaluate it. The returned functions hold copies of what they need, so they may outlive the
// arguments.
struct Point {
    double x, y;
};

Point blend(Point a, Point b, double t)
{
    return {a.x + t * (b.x - a.x), a.y + t * (b.y - a.y)};
}

// This is a cubic Bezier curve bent towards the corner. A shape of 0 gives the straight chord, and
// 1 puts both inner control points on the corner.
struct Arc {
    Point start, corner, end;
    double shape;

    double operator()(double x) const
    {
        // The curve is level outside the arc. These two returns also handle an arc without width.
        if (x <= start.x) return start.y;
        if (x >= end.x) return end.y;
        const Point first = blend(start, corner, shape);
        const Point second = blend(end, corner, shape);
        const auto at = [&](double t) {
            const Point a = blend(start, first, t);
            const Point b = blend(first, second, t);
            const Point c = blend(second, end, t);
            return blend(blend(a, b, t), blend(b, c, t), t);
        };
        double low = 0;
        double high = 1;
        // Bisection needs x to grow with t, so the corner has to lie between the two ends. 60
        // halvings leave an interval of 2^-60.
        for (int i = 0; i < 60; ++i) {
            const double middle = (low + high) / 2;
            (at(middle).x < x ? low : high) = middle;
        }
        return at(low).y;
    }
};

struct ToneCurve {
    double slope;
    Arc toe, shoulder;

    explicit ToneCurve(const ToneCurveParameters& p)
    {
        const double black = std::clamp<double>(p.blackLevel, -1, 1);
        const double white = std::min(2.0, std::max<double>({p.whiteLevel, p.blackLevel, 0}));
        const double contrast = std::clamp(p.contrast, 0.002f, 1.998f);
        // Contrasts above 1 give the reciprocal of their mirror image: 0.5 gives a slope of 0.5,
        // and 1.5 gives 2. The limits on contrast keep the slope between 0.002 and 500.
        slope = contrast > 1 ? 1 / (2 - contrast) : contrast;
        const Point pivot = {
            std::clamp<double>(p.pivotInput, 0, 1), black + (white - black) * std::clamp<double>(p.midpoint, 0, 1)};
        // The two settings work in opposite directions. Shadows of 2 start the toe at the pivot
        // and smaller values move it away, while highlights of 0 start the shoulder at the pivot
        // and larger values move it away.
        const double below = 1 - std::clamp<double>(p.shadows, 0.002, 2) / 2;
        const double above = std::clamp<double>(p.highlights, 0, 1.998) / 2;

        // Going down, the line through the pivot ends at the black level or at x = 0. With pivot
        // (0.5, 0.5) and black 0, a slope of 2 ends at (0.25, 0) and a slope of 0.5 at (0, 0.25).
        const bool meetsBlack = slope * pivot.x > pivot.y - black;
        const Point lower =
            meetsBlack ? Point{pivot.x - (pivot.y - black) / slope, black} : Point{0, pivot.y - slope * pivot.x};
        const bool meetsWhite = slope * (1 - pivot.x) > white - pivot.y;
        const Point upper =
            meetsWhite ? Point{pivot.x + (white - pivot.y) / slope, white} : Point{1, pivot.y + slope * (1 - pivot.x)};
        toe.end = blend(pivot, lower, below);
        shoulder.start = blend(pivot, upper, above);

        const auto run = [&](Point a, Point b) { return std::fabs(a.x - b.x) * std::sqrt(1 + slope * slope); };
        const Point atBlack = {pivot.x - (pivot.y - black) / slope, black};
        const Point atLeft = {0, pivot.y - slope * pivot.x};
        const Point atWhite = {pivot.x + (white - pivot.y) / slope, white};
        const Point atRight = {1, pivot.y + slope * (1 - pivot.x)};
        // The toe starts as far past the line's end as toe.end lies before it, but within the
        // picture. With slope 2, pivot (0.5, 0.5), black 0 and toe.end (0.3, 0.1), the run is 0.05
        // * sqrt(5) = 0.112, so the toe starts at (0.138, 0).
        toe.start = {
            std::max(atBlack.x - run(toe.end, atBlack), 0.0), std::max(atLeft.y - run(toe.end, atLeft), black)};
        shoulder.end = {std::min(atWhite.x + run(shoulder.start, atWhite), 1.0),
            std::min(atRight.y + run(shoulder.start, atRight), white)};
        // equidistant reads the slope, so this has to follow its assignment, and it needs both
        // ends of the arc. In the example above the corner is (0.25, 0), where the line meets
        // black.
        toe.corner = equidistant(toe.start, toe.end, toe.start, pivot);
        shoulder.corner = equidistant(shoulder.start, shoulder.end, shoulder.end, pivot);
        toe.shape = std::clamp<double>(p.toeShape, 0, 1);
        shoulder.shape = std::clamp<double>(p.shoulderShape, 0, 1);
    }

    // Returns the point of the line through the pivot that is equally far from a and b, or the outer end for a level
    // chord.
    Point equidistant(Point a, Point b, Point outer, Point pivot) const
    {
        // A chord without width is replaced by a diagonal, which keeps the divisor below positive.
        const Point chord = b.x - a.x > 1e-6 ? Point{b.x - a.x, b.y - a.y} : Point{1, 1};
        if (chord.y <= 1e-6 * chord.x) return outer;
        const Point middle = blend(a, b, 0.5);
        // This is where the line through the pivot crosses the perpendicular bisector of the
        // chord, as a distance in x from the pivot.
        const double run =
            ((middle.x - pivot.x) * chord.x + (middle.y - pivot.y) * chord.y) / (chord.x + slope * chord.y);
        return {pivot.x + run, pivot.y + slope * run};
    }

    double operator()(double x) const
    {
        if (x <= toe.end.x) return toe(x);
        if (x >= shoulder.start.x) return shoulder(x);
        return toe.end.y + slope * (x - toe.end.x);
    }
};

// The output table sees the tone curve through 1024 samples, with straight continuations at both ends.
Curve sampledToneCurve(const ToneCurveParameters& parameters)
{
    const ToneCurve curve(parameters);
    std::vector<double> table(1024);
    for (size_t i = 0; i < table.size(); ++i) table[i] = curve(double(i) / 1023);
    return [curve, table](double x) {
        const auto extend = [&](Point a, Point b) { return b.x - a.x > 1e-6 ? (b.y - a.y) / (b.x - a.x) : 0; };
        // The curve continues in the direction from the first sample to the toe's corner, or level
        // if both are at the same x.
        if (x < 0) return table.front() + x * extend({0, table.front()}, curve.toe.corner);
        if (x >= 1) return table.back() + (x - 1) * extend(curve.shoulder.corner, {1, table.back()});
        // x = 0.5 gives 511.5, halfway between samples 511 and 512. The limit on the second index
        // covers an x just below 1 whose product rounds up to 1023.
        const auto i = size_t(x * 1023);
        return std::lerp(table[i], table[std::min<size_t>(i + 1, 1023)], x * 1023 - double(i));
    };
}

Curve filmCurve(const ColourScienceData& data, int blackCode, uint32_t iso)
{
    // Generation 5 has fixed curves, so the ISO and the film fields of the record play no part in
    // them.
    if (data.version == 5) {
        if (blackCode == 64)
            return [](double x) {
                return x < 0.005 ? 15.992304 * x : 0.5318469 + 0.08658999 * std::log(x + 0.00041447912);
            };
        return [](double x) {
            return x < 0.005 ? 0.09246575 + 8.283606 * x : 0.5300133 + 0.08692876 * std::log(x + 0.0054940726);
        };
    }
    const double black = blackCode / 1024.0;
    const double grey = data.filmMiddleGreyCode / 1024.0;
    const double white = data.filmWhiteCode / 1024.0;
    const double clip = data.filmReferenceIso / 1600.0 * 64 * data.filmClipExposure;
    double a = 0.83, b = 0.33, c = 0.15, d = 0.37;
    // Light is counted in multiples of grey, so the join at x = 0.005 is 1 / 36. Each round makes
    // the pieces meet there, gives grey its code and matches the slopes. The first 100 rounds also
    // fit b so that the clip point reaches white. Then b is scaled once for the ISO and held while
    // the other values settle again.
    for (int i = 0; i < 200; ++i) {
        if (i == 100) b *= std::pow(double(data.filmReferenceIso) / iso, data.filmIsoExponent);
        c = std::pow(10, (a / 36 + black - d) / b) - 1 / 36.0;
        d = grey - b * std::log10(c + 1);
        a = b / ((c + 1 / 36.0) * std::log(10.0));
        if (i < 100) b = (white - d) / std::log10(clip + c);
    }
    return [=](double x) {
        const double t = x / 0.18;
        const double code = x < 0.005 ? black + a * t : d + b * std::log10(c + t);
        // This takes the code from the video range to the full range: 400 / 1024 = 0.390625
        // becomes 0.3818.
        return (code * 255 - 16) / 219;
    };
}

double rec709(double x)
{
    return x < 0.018 ? 4.5 * x : 1.099 * std::pow(x, 0.45) - 0.099;
}

double videoCurve(double x, int version)
{
    // The logarithm takes over at 0.72, where both pieces give about 0.849.
    if (version == 4) return x < 0.72 ? rec709(x) : 1.038477 + 0.116534255 * std::log(x - 0.52331275);
    if (x < 0.12727922) return rec709(x);
    if (x < 1.44) return 0.195592 * std::log(x) + 0.73883677;
    // This test has to precede the cubic in log x, which holds only from 1.44 to 11.52.
    if (x >= 11.52) return 0.0026768667 * std::log(x - 9.54922) + 0.9881839;
    const double l = std::log(x);
    return 0.008849969 * l * l * l - 0.08055327 * l * l + 0.25080818 * l + 0.7289842;
}

// BT.2100 defines this as the light that a display of 100 cd/m2 shows for BT.709 video, on the scale of ST 2084.
double perceptualQuantizer(double x)
{
    const double scene = 0.01 * x;
    const double video = scene > 0.0003014913 ? 1.099 * std::pow(59.520847 * scene, 0.45) - 0.099 : 268.66443 * scene;
    // A fractional power of a negative number is NaN, so the magnitude is used and the sign
    // restored at the end. Dividing by 100 puts 100 cd/m2 on a scale that ends at 10000.
    const double light = std::pow(std::fabs(video), 2.4) / 100;
    const double m1 = 2610 / 16384.0, m2 = 2523 / 4096.0 * 128;
    const double c1 = 3424 / 4096.0, c2 = 2413 / 4096.0 * 32, c3 = 2392 / 4096.0 * 32;
    const double code = std::pow((c1 + c2 * std::pow(light, m1)) / (1 + c3 * std::pow(light, m1)), m2);
    return video < 0 ? -code : std::min(code, 1.0);
}

double hybridLogGamma(double x)
{
    const double a = 0.17883277, b = 1 - 4 * a, c = 0.5 - a * std::log(4 * a);
    // An x of 12 is the peak: 1 gives 0.5 and 12 gives 1. Negative light mirrors the square root.
    const double e = x / 12;
    if (e < 0) return -std::sqrt(-3 * e);
    return e <= 1 / 12.0 ? std::sqrt(3 * e) : a * std::log(12 * e - b) + c;
}

double logC4(double x)
{
    const double a = (262144 - 16) / 117.45, b = (1023 - 95) / 1023.0, c = 95 / 1023.0;
    const double s = 7 * std::log(2.0) * std::exp2(7 - 14 * c / b) / (a * b);
    // t is the light with code 0, and s is the inverse of the slope there, so the straight part
    // continues without a kink.
    const double t = (std::exp2(14 * -c / b + 6) - 64) / a;
    return x >= t ? (std::log2(a * x + 64) - 6) / 14 * b + c : (x - t) / s;
}

double publishedCurve(uint32_t gamma, double x)
{
    const double canon = 0.24136077 * std::log10(1 + 87.09937 * std::fabs(x));
    switch (gamma) {
    case 5:
        return hybridLogGamma(x);
    case 6:
        return perceptualQuantizer(x);
    case 7:
        return rec709(x);
    case 8:
        return x <= 0.0078125 ? 10.5402377416545 * x + 0.0729055341958355 : (std::log2(x) + 9.72) / 17.52;
    case 9:
        return x < 0.01 ? 5.6 * x + 0.125 : 0.241514 * std::log10(x + 0.00873) + 0.598206;
    case 10:
        return 0.092864125 + (x < 0 ? -canon : canon);
    case 11:
        return x > 0.010591 ? 0.247190 * std::log10(5.555556 * x + 0.052272) + 0.385537 : 5.367655 * x + 0.092809;
    case 12:
        return (x < 0.328 ? 650 * std::cbrt(x + 0.0075) : 150 * std::log(x) + 619) / 1023;
    case 13:
        return x <= 0.00262409 ? x * 10.44426855 : (std::log2(x + 0.0075) + 7) * 0.07329248;
    case 14:
        return x <= 0.006 ? 8 * x + 0.09 : 0.27 * std::log10(1.3 * x + 0.0115) + 0.6;
    case 15:
        return logC4(x);
    // Gamma 4 ends up here and stays linear.
    default:
        return x;
    }
}

} // namespace

Curve toneCurve(const ToneCurveParameters& parameters)
{
    // This is the exact curve, without the 1024 samples that gammaCurve puts in between.
    return ToneCurve(parameters);
}

Curve gammaCurve(const ColourScienceData& data, const ProcessingKey& key, uint32_t isoLevelIso)
{
    if (key.gamma >= 4) return [gamma = key.gamma](double x) { return publishedCurve(gamma, x); };
    if (key.gamma == 1) return [version = data.version](double x) { return videoCurve(x, version); };
    if (key.gamma == 0) return filmCurve(data, data.filmBlackCode, isoLevelIso);

    const bool custom = key.gamma == 3;
    // Gamma 3 starts from black code 64 if the key asks for it, gamma 2 if the data is of
    // generation 4.
    const bool fromVideoBlack = custom ? key.videoBlackLevel != 0 : data.version == 4;
    const Curve film = filmCurve(data, fromVideoBlack ? 64 : data.filmBlackCode, isoLevelIso);
    const ToneDefaults& d = data.toneDefaults;
    const ToneCurveValues& t = key.toneCurve;
    // Gamma 3 takes levels, midpoint, contrast, shadows and highlights from the key, gamma 2 its
    // own from the defaults. The shapes come from the record for both.
    const Curve tone =
        sampledToneCurve(custom ? ToneCurveParameters{t.blackLevel, t.whiteLevel, 0.38356164f, t.midpoint, t.contrast,
                                      t.shadows, t.highlights, d.toeShape, d.shoulderShape}
                                : ToneCurveParameters{d.blackLevel, d.whiteLevel, 0.38356164f, 0.40900773f, d.contrast,
                                      d.shadows, d.highlights, d.toeShape, d.shoulderShape});
    return [film, tone](double x) { return tone(film(x)); };
}

} // namespace zelk::reference
