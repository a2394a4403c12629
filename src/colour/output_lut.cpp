/*
 * Fills the output table, which turns linear values into codes of the chosen gamma. buildOutputLut
 * derives a LinearRamp from the camera's grey and black levels, then samples a published, video or
 * film curve along it. Up to generation 4 the film curve is fitted to the camera's constants by
 * fitFilmCurve; later generations use fixed formulas. The extended video and custom gammas also
 * pass through the tone curve, and the video, extended video and custom ones may end on the video
 * range.
 */
#include "colour/output_lut.h"

#include "colour/names.h"
#include "colour/tone_curve.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <span>

namespace zelk {
namespace {

// On the film scale of 1024: 64 / 1024 = 0.0625, about the same as videoRangeBlack.
constexpr int32_t videoBlackCode = 64;
constexpr double filmToe = 0.005; // film curves are straight below this linear value

// Video range runs from 16 to 16 + 219 = 235 on a scale of 255.
constexpr double videoRangeBlack = 16 / 255.0;
constexpr double videoRangeScale = 219 / 255.0;

double rec709(double x)
{
    // Negative values stay on the straight part, so pow never gets a negative base.
    return x < 0.018 ? 4.5 * x : 1.099 * std::pow(x, 0.45) - 0.099;
}

double hybridLogGamma(double x)
{
    const double e = x / 12;
    // Mirrors the square root for values below black, which would otherwise give NaN.
    if (e < 0) return -std::sqrt(-3 * e);
    if (e < 1 / 12.0) return std::sqrt(3 * e);
    // Both parts give 0.5 at x = 1, and x = 12 reaches code 1.
    return 0.17883277 * std::log(12 * e - 0.28466892) + 0.5599107;
}

// Shows BT.709 video as a display of 100 cd/m2 does.
double perceptualQuantizer(double x)
{
    const double e = 0.01 * x;
    const double scene = e > 0.0003014913 ? 1.099 * std::pow(59.520847 * e, 0.45) - 0.099 : 268.66443 * e;
    constexpr double exponent = 0.1593017578125; // of ST 2084; we apply it in one step with the display's gamma of 2.4
    // The factor 0.01 is the display's 100 cd/m2 as a share of the 10000 that PQ covers. The power
    // needs the magnitude; copysign below restores the sign.
    const double p = std::pow(std::fabs(scene), 2.4 * exponent) * std::pow(0.01, exponent);
    const double code = std::pow((0.8359375 + 18.8515625 * p) / (1 + 18.6875 * p), 78.84375);
    return std::min(std::copysign(code, scene), 1.0);
}

double acesCct(double x)
{
    // The limit is 2^-7, where both parts give 0.155. The straight part also keeps zero and
    // negative values away from log2.
    return x <= 0.0078125 ? 10.540237 * x + 0.07290553 : (std::log2(x) + 9.72) / 17.52;
}

double vLog(double x)
{
    return x < 0.01 ? 5.6 * x + 0.125 : 0.241514 * std::log10(x + 0.00873) + 0.598206;
}

double canonLog2(double x)
{
    // Negative values mirror the curve around the code of black, 0.0929.
    return std::copysign(0.24136077 * std::log10(87.09937 * std::fabs(x) + 1), x) + 0.092864126;
}

double logC3(double x)
{
    return x > 0.010591 ? 0.24719 * std::log10(5.555556 * x + 0.052272) + 0.385537 : 5.367655 * x + 0.092809;
}

double nLog(double x)
{
    // cbrt accepts negative arguments, so values below -0.0075 still give a number, where pow
    // would give NaN.
    return x >= 0.328 ? (150 * std::log(x) + 619) / 1023 : 650 * std::cbrt(x + 0.0075) / 1023;
}

double intermediateLog(double x)
{
    return x > 0.00262409 ? (std::log2(x + 0.0075) + 7) * 0.07329248 : 10.444268 * x;
}

double lLog(double x)
{
    return x <= 0.006 ? 8 * x + 0.09 : 0.27 * std::log10(1.3 * x + 0.0115) + 0.6;
}

double logC4(double x)
{
    constexpr double toe = -0.018056994;
    // The line is 0 at the toe and negative below it; the logarithmic part also comes to 0 there.
    if (x < toe) return (x - toe) / 0.11359722;
    return (std::log2(2231.8264 * x + 64) - 6) / 14 * 0.9071359 + 0.092864126;
}

double videoGeneration4(double x)
{
    // Both parts give 0.849 at 0.72. From there highlights are compressed: x = 1 gives 0.952
    // instead of 1.
    return x < 0.72 ? rec709(x) : 1.038477 + 0.116534255 * std::log(x - 0.52331275);
}

double videoGeneration5(double x)
{
    if (x < 0.12727922) return rec709(x);
    const double l = std::log(x);
    if (x < 1.44) return 0.195592 * l + 0.73883677;
    // A cubic in the logarithm, which meets the part before it at 1.44, where both give 0.810.
    if (x < 11.52) return ((0.008849969 * l - 0.08055327) * l + 0.25080818) * l + 0.7289842;
    return 0.0026768667 * std::log(x - 9.54922) + 0.9881839;
}

double filmGeneration5FromLiftedBlack(double x)
{
    return x < filmToe ? 0.09246575 + 8.283606 * x : 0.5300133 + 0.08692876 * std::log(x + 0.0054940726);
}

double filmGeneration5FromVideoBlack(double x)
{
    return x < filmToe ? 15.992304 * x : 0.5318469 + 0.08658999 * std::log(x + 0.00041447912);
}

using Curve = double (*)(double);

// The curves that are the same for every camera, in the order of their gammas.
constexpr uint32_t firstPublishedGamma = customGamma + 1;
// The order must follow gammaNames from index 4 on. Nothing checks this, so two swapped curves
// would compile.
constexpr std::array<Curve, gammaNames.size() - firstPublishedGamma> publishedCurves = {[](double x) { return x; },
    hybridLogGamma, perceptualQuantizer, rec709, acesCct, vLog, canonLog2, logC3, nLog, intermediateLog, lLog, logC4};
// With too few curves the array ends in null pointers, so testing the last one is enough.
static_assert(publishedCurves.back(), "a gamma has no curve");

// Gives the linear value of each entry of the table. A grey card has 0.18.
struct LinearRamp {
    double scale;
    int32_t headroom;
    int32_t blackLevel;

    // The black level becomes 0, and entries below it become negative, so the curves must cope
    // with negative input.
    double operator()(int32_t entry) const { return scale * (headroom * entry - blackLevel); }
};

template <class Function>
void sampleCurve(std::span<float, outputLutSize> lut, const LinearRamp& ramp, const Function& curve)
{
    for (size_t i = 0; i < lut.size(); ++i) lut[i] = float(curve(ramp(int32_t(i))));
}

void sampleFilmCurve(std::span<float, outputLutSize> lut, const LinearRamp& ramp, const ColourScienceData& data,
    int32_t blackCode, uint32_t iso)
{
    if (data.version <= 4) {
        const FilmCurve film = fitFilmCurve(data, blackCode, iso);
        sampleCurve(lut, ramp, [&](double x) {
            // The fitted curve takes exposure relative to 18 % grey, so a grey card has t = 1.
            const double t = x / 0.18;
            const double code = x < filmToe
                                    ? film.blackCode + film.linearSlope * t
                                    : film.logOutputOffset + film.logSlope * std::log10(film.logInputOffset + t);
            // Stretches the video range to 0 to 1: a code of 16 / 255 becomes 0 and 235 / 255
            // becomes 1.
            return (code - videoRangeBlack) / videoRangeScale;
        });
    } else {
        // Only a black code of exactly 64 selects the first curve. The ISO has no influence in
        // these generations.
        sampleCurve(
            lut, ramp, blackCode == videoBlackCode ? filmGeneration5FromVideoBlack : filmGeneration5FromLiftedBlack);
    }
}

} // namespace

FilmCurve fitFilmCurve(const ColourScienceData& data, int32_t filmBlackCode, uint32_t iso)
{
    // Must agree with filmToe, where sampleFilmCurve changes parts: 0.005 / 0.18 = 1 / 36.
    constexpr double join = 1 / 36.0; // where the straight and the logarithmic part meet
    const double black = filmBlackCode / 1024.0;
    const double middleGrey = data.filmMiddleGreyCode / 1024.0;
    const double white = data.filmWhiteCode / 1024.0;
    // The exposure of clipped light relative to grey. With a filmClipExposure of 1, a reference
    // ISO of 1600 gives 64 and 800 gives 32.
    const double whiteExposure = data.filmReferenceIso / 1600.0 * 64 * data.filmClipExposure;

    // Except for black, these are starting values that the iteration below replaces.
    FilmCurve film = {black, 0.83, 0.33, 0.15, 0.37};
    // One round towards a smooth join. The first step makes both parts meet there, the second puts
    // grey, at exposure 1, on its code, and the third gives the straight part the logarithm's
    // slope at the join. Each step disturbs the ones before it, hence the repetition.
    const auto fitJoin = [&] {
        film.logInputOffset =
            std::pow(10, (film.linearSlope * join + black - film.logOutputOffset) / film.logSlope) - join;
        film.logOutputOffset = middleGrey - film.logSlope * std::log10(film.logInputOffset + 1);
        film.linearSlope = film.logSlope / ((film.logInputOffset + join) * std::numbers::ln10);
    };
    for (int i = 0; i < 100; ++i) {
        fitJoin();
        // Aims the logarithmic part at the white code for clipped light, which changes the slope
        // that fitJoin relied on.
        film.logSlope = (white - film.logOutputOffset) / std::log10(whiteExposure + film.logInputOffset);
    }
    // The factor is 1 at the reference ISO. With an exponent of 0.5, four times that ISO halves
    // the slope.
    film.logSlope *= std::pow(double(data.filmReferenceIso) / iso, data.filmIsoExponent);
    // The new slope breaks the join and moves grey, so both are fitted again. White is left out
    // this time, or the change of slope would be undone.
    for (int i = 0; i < 100; ++i) fitJoin();
    return film;
}

// Set parameters.saturation before the call, since it decides on the range of the table. On false
// the table is untouched.
bool buildOutputLut(ProcessingParameters& parameters, const ColourScienceData& data, const ProcessingKey& key,
    int32_t headroom, uint32_t isoLevelIso)
{
    if (key.gamma >= gammaNames.size()) return false;

    // There must be at least one ISO level, as front() on an empty span is undefined.
    const IsoLevelEntry& base = data.isoLevels.front();
    // The linear value that the base level's grey code stands for at this ISO. With a base of 400,
    // ISO 800 gives 0.36, since grey then lies half as far above black.
    const double grey = 0.18 * isoLevelIso / base.iso;
    // Exposure is in stops: 1 doubles every linear value.
    const double exposure = std::exp2(double(key.exposure));
    const LinearRamp ramp = {
        exposure * grey / (base.middleGreyCode - data.outputBlackLevel), headroom, data.outputBlackLevel};

    const std::span lut(parameters.outputLut);
    // Published curves are used as they are, so they leave before the tone curve and the video
    // range.
    if (key.gamma >= firstPublishedGamma) {
        sampleCurve(lut, ramp, publishedCurves[key.gamma - firstPublishedGamma]);
        return true;
    }
    const bool generation4 = data.version <= 4;
    if (key.gamma == videoGamma) {
        sampleCurve(lut, ramp, generation4 ? videoGeneration4 : videoGeneration5);
    } else {
        // Extended video has video black only up to generation 4. The custom gamma chooses it by
        // the key in every generation.
        const bool videoBlack =
            (key.gamma == extendedVideoGamma && generation4) || (key.gamma == customGamma && key.videoBlackLevel != 0);
        sampleFilmCurve(lut, ramp, data, videoBlack ? videoBlackCode : data.filmBlackCode, isoLevelIso);
    }
    // Film stays as sampled, without tone curve or video range.
    if (key.gamma == filmGamma) return true;

    // The video gamma skips the tone curve. Extended video takes the camera's defaults, and only
    // the custom gamma uses the values of the key.
    if (key.gamma != videoGamma) {
        const ToneCurveValues tone = key.gamma == customGamma ? key.toneCurve : defaultToneCurve(data);
        sampleToneCurve(lut, toneCurveParameters(tone, data));
    }
    // The kernels change saturation on the video range, so bring the curve there.
    if (parameters.saturation != 1)
        for (float& value : lut) value = value * float(videoRangeScale) + float(videoRangeBlack);
    return true;
}

} // namespace zelk
