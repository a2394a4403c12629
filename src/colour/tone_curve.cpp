/*
 * Turns tone settings into a curve of three parts: a Bezier toe, a straight line through the pivot
 * and a Bezier shoulder. buildToneCurve limits the settings and places the parts, and
 * tabulateToneCurve samples them at even steps. evaluateToneCurve returns such a table directly,
 * whereas sampleToneCurve looks its values up in a table of its own and extends the curve beyond 0
 * and 1. The functions at the end choose the settings that belong to a gamma.
 */
#include "colour/tone_curve.h"

#include "colour/names.h"
#include "colour/setting_limits.h"
#include "platform/numbers.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace zelk {
namespace {

// The input at which the line is anchored. The film settings below use it as the midpoint too.
constexpr float defaultPivot = 0.38356164f;

// Widths and slopes up to this size count as zero, which keeps them out of divisions.
constexpr double epsilon = 1e-6;

struct Point {
    double x;
    double y;
};

Point operator+(Point a, Point b)
{
    return {a.x + b.x, a.y + b.y};
}
Point operator-(Point a, Point b)
{
    return {a.x - b.x, a.y - b.y};
}
Point operator*(double factor, Point p)
{
    return {factor * p.x, factor * p.y};
}
double distance(Point a, Point b)
{
    return std::hypot(a.x - b.x, a.y - b.y);
}

// Control points of a cubic Bezier curve, from left to right.
using Arc = std::array<Point, 4>;

struct ToneCurveGeometry {
    double slope;
    Arc toe;
    Arc shoulder;
    Point toeCorner; // where the line would have to turn to end where the toe starts
    Point shoulderCorner;
};

// NaN counts as the lower limit.
double limit(double value, double low, double high)
{
    return std::fmin(std::fmax(value, low), high);
}
double limit(double value, const Limits<float>& limits)
{
    return limit(value, limits.low, limits.high);
}

// Returns the point of the line that is equally far from both ends of an arc.
Point cornerBetween(Point left, Point right, Point outer, Point pivot, double slope)
{
    // The wanted point is where the chord's perpendicular bisector meets the line. For ends (0, 0)
    // and (0.4, 0.3) and a line of slope 2 through (0.5, 0.5), the chord is 0.75 and the corner
    // (0.275, 0.05), about 0.28 from both ends. A flat chord has a vertical bisector without a
    // finite slope, so the outer end serves as the corner.
    const double chord = right.x - left.x > epsilon ? (right.y - left.y) / (right.x - left.x) : 1;
    if (chord <= epsilon) return outer;
    const Point middle = 0.5 * (left + right);
    const double normal = -1 / chord;
    const double x = (slope * pivot.x + middle.y - pivot.y - middle.x * normal) / (slope - normal);
    return {x, pivot.y + slope * (x - pivot.x)};
}

ToneCurveGeometry buildToneCurve(const ToneCurveParameters& p)
{
    const double black = limit(p.blackLevel, blackLevelLimits);
    // The lower limit rises to the black level, so white can't fall below black and the pivot lies
    // between them.
    const double white = limit(p.whiteLevel, std::fmax(p.blackLevel, whiteLevelLimits.low), whiteLevelLimits.high);
    const double contrast = limit(p.contrast, contrastLimits);
    // Contrast 0.5 gives slope 0.5, 1.5 gives 1 / 0.5 = 2, and the upper limit 1.998 gives about
    // 500. Both formulas give 1 at contrast 1. The limits also keep the slope above 0, which the
    // divisions below need.
    const double slope = contrast <= 1 ? contrast : 1 / (2 - contrast);
    const double pivotInput = limit(p.pivotInput, 0, 1);
    const Point pivot = {pivotInput, black + (white - black) * limit(p.midpoint, midpointLimits)};
    const auto lineAt = [&](double x) { return Point{x, pivot.y + slope * (x - pivot.x)}; };

    // The line leaves the square at the black or white level, or else at the edge.
    const double lowerExit = std::fmax(pivot.x + (black - pivot.y) / slope, 0);
    const double upperExit = std::fmin(pivot.x + (white - pivot.y) / slope, 1);
    // The two settings work in opposite directions: more shadows shorten the line, more highlights
    // lengthen it. With the pivot at 0.4, the lower exit at 0.1 and shadows 0.5, 0.75 of the lower
    // part stays and the line starts at 0.4 - 0.3 * 0.75 = 0.175.
    const double keptBelow = 1 - limit(p.shadows, shadowsLimits) / 2;
    const double keptAbove = limit(p.highlights, highlightsLimits) / 2;
    const Point lineStart = lineAt(pivot.x + (lowerExit - pivot.x) * keptBelow);
    const Point lineEnd = lineAt(pivot.x + (upperExit - pivot.x) * keptAbove);

    // Unlike the exits above, these aren't held within 0 and 1, so they may lie outside the
    // square.
    const Point blackExit = {pivot.x + (black - pivot.y) / slope, black};
    const Point whiteExit = {pivot.x + (white - pivot.y) / slope, white};
    // The toe reaches as far beyond the exit as the line was shortened before it, which makes both
    // sides of the corner equally long. If the line meets the left edge above black, the toe runs
    // down that edge instead, but not below black.
    const Point toeStart = {std::fmax(blackExit.x - distance(lineStart, blackExit), 0),
        std::fmax(lineAt(0).y - distance(lineStart, lineAt(0)), black)};
    const Point shoulderEnd = {std::fmin(whiteExit.x + distance(lineEnd, whiteExit), 1),
        std::fmin(lineAt(1).y + distance(lineEnd, lineAt(1)), white)};

    // The corners are worked out anew because the limits above may have cut the outer ends short.
    const Point toeCorner = cornerBetween(toeStart, lineStart, toeStart, pivot, slope);
    const Point shoulderCorner = cornerBetween(lineEnd, shoulderEnd, shoulderEnd, pivot, slope);
    // The inner control points move from the ends towards the corner. As the corner lies on the
    // line, the arc joins the line without a kink.
    const auto arc = [](Point start, Point corner, Point end, double shape) {
        return Arc{start, start + shape * (corner - start), end + shape * (corner - end), end};
    };
    return {slope, arc(toeStart, toeCorner, lineStart, limit(p.toeShape, 0, 1)),
        arc(lineEnd, shoulderCorner, shoulderEnd, limit(p.shoulderShape, 0, 1)), toeCorner, shoulderCorner};
}

// Finds the Bezier parameter for an x between the arc's ends. It uses Newton's method and stays inside a bracket that
// narrows.
double solveArc(const Arc& arc, double x, double t)
{
    // Coefficients of x as a polynomial in t, so that the error and its derivative are cheap to
    // evaluate.
    const double linear = 3 * (arc[1].x - arc[0].x);
    const double quadratic = 3 * (arc[0].x - 2 * arc[1].x + arc[2].x);
    const double cubic = arc[3].x - arc[0].x + 3 * (arc[1].x - arc[2].x);
    double low = 0;
    double high = 1;
    for (int step = 0; step < 100; ++step) {
        const double error = arc[0].x + t * (linear + t * (quadratic + t * cubic)) - x;
        if (std::fabs(error) < 1e-9) break;
        (error < 0 ? low : high) = t;
        t -= error / (linear + t * (2 * quadratic + t * 3 * cubic));
        // Written as a negation so that NaN, from a derivative of 0, also leads to bisection.
        if (!(t > low && t < high)) t = (low + high) / 2;
    }
    return t;
}

double ordinate(const Arc& arc, double t)
{
    const double s = 1 - t;
    return arc[0].y * s * s * s + 3 * t * s * (arc[1].y * s + arc[2].y * t) + arc[3].y * t * t * t;
}

// Fills the entries from first to end. Those beside the arc get the height of its nearer end.
void tabulateArc(std::span<float> table, size_t first, size_t end, const Arc& arc)
{
    const double last = double(table.size() - 1);
    const double width = std::max(arc[3].x - arc[0].x, epsilon);
    double previous = 0;
    double t = 0;
    for (size_t i = first; i < end; ++i) {
        const double x = double(i) / last;
        if (x <= arc[0].x) {
            table[i] = float(arc[0].y);
        } else if (x >= arc[3].x) {
            table[i] = float(arc[3].y);
        } else {
            // The guess continues the last step of t: after 0.25 and 0.30 it tries 0.35. The first
            // entry inside the arc has no such history and takes its share of the width.
            const double guess = t > 0 ? std::min(2 * t - previous, 1.0) : (x - arc[0].x) / width;
            previous = t;
            t = solveArc(arc, x, guess);
            table[i] = float(ordinate(arc, t));
        }
    }
}

void tabulateToneCurve(std::span<float> table, const ToneCurveGeometry& curve)
{
    // The table needs at least two entries, because this is a divisor.
    const double last = double(table.size() - 1);
    const Point lineStart = curve.toe[3];
    // The first entry to the right of the toe. With 1024 entries and a line from 0.2 to 0.8, 204.6
    // gives 205 and 818.4 gives 819, so the line fills entries 205 to 818.
    const auto lineFirst = size_t(lineStart.x * last) + 1;
    const auto lineEnd = size_t(curve.shoulder[0].x * last) + 1;
    table[0] = float(curve.toe[0].y);
    tabulateArc(table, 1, lineFirst, curve.toe);
    for (size_t i = lineFirst; i < lineEnd; ++i)
        table[i] = float(lineStart.y + curve.slope * (double(i) / last - lineStart.x));
    tabulateArc(table, lineEnd, table.size(), curve.shoulder);
}

} // namespace

ToneCurveParameters toneCurveParameters(const ToneCurveValues& values, const ColourScienceData& data)
{
    // The two structures order their members differently, so this list must follow
    // ToneCurveParameters.
    return {values.blackLevel, values.whiteLevel, defaultPivot, values.midpoint, values.contrast, values.shadows,
        values.highlights, data.toneDefaults.toeShape, data.toneDefaults.shoulderShape};
}

void evaluateToneCurve(std::span<float> values, const ToneCurveParameters& parameters)
{
    tabulateToneCurve(values, buildToneCurve(parameters));
}

void sampleToneCurve(std::span<float> values, const ToneCurveParameters& parameters)
{
    const ToneCurveGeometry curve = buildToneCurve(parameters);
    std::array<float, 1024> table;
    tabulateToneCurve(table, curve);

    // Outside the table the curve continues as a line from the corner of its toe or shoulder.
    const auto slopeBetween = [](Point a, Point b) {
        return float(b.x - a.x > epsilon ? (b.y - a.y) / (b.x - a.x) : 0);
    };
    // If the toe starts to the right of 0, the table's first entry and the corner are both at
    // black. The slope is then 0 and negative inputs stay at black.
    const float lowerSlope = slopeBetween({0, table.front()}, curve.toeCorner);
    const float upperSlope = slopeBetween(curve.shoulderCorner, {1, table.back()});

    constexpr int32_t last = table.size() - 1;
    for (float& value : values) {
        if (value >= 1) {
            value = table.back() + (value - 1) * upperSlope;
        } else if (value < 0) {
            value = table.front() + value * lowerSlope;
        } else {
            // An input of 0.5 gives position 511.5, halfway between entries 511 and 512.
            const float position = value * last;
            const int32_t index = truncateToInteger<int32_t>(position);
            // The limit keeps the read inside the table if the index is already the last one.
            const float next = table[std::min(index + 1, last)];
            value = table[index] + (position - float(index)) * (next - table[index]);
        }
    }
}

ToneCurveValues defaultToneCurve(const ColourScienceData& data)
{
    const ToneDefaults& defaults = data.toneDefaults;
    return {.contrast = defaults.contrast,
        .saturation = 1,
        .midpoint = extendedVideoMidpoint,
        .highlights = defaults.highlights,
        .shadows = defaults.shadows,
        .blackLevel = defaults.blackLevel,
        .whiteLevel = defaults.whiteLevel};
}

std::optional<ToneCurveSettings> getToneCurveParameters(
    uint32_t gamma, uint32_t cameraModelId, uint32_t colourScienceGeneration, const ToneCurveSettings& customSettings)
{
    if (gamma == customGamma) return customSettings;
    // Pivot input and midpoint are equal, the slope is 1 and the levels are 0 and 1, so output
    // equals input, toe and shoulder included.
    if (gamma == filmGamma) return ToneCurveSettings{{1, 1, defaultPivot, 1, 1, 0, 1}, 0};
    if (gamma != extendedVideoGamma) return std::nullopt;

    const CameraCalibration calibration = findCameraCalibration(cameraModelId, 1, colourScienceGeneration);
    if (!calibration.found) return std::nullopt;
    const ColourScienceData& data = *calibration.record->data;
    // The comparison becomes a video black level of 1 before generation 5 and of 0 from then on.
    // The neutral saturation is replaced on the next line.
    ToneCurveSettings settings = {defaultToneCurve(data), colourScienceGeneration < 5};
    if (!findGammaSaturation(settings.saturation, data, gamma)) return std::nullopt;
    return settings;
}

} // namespace zelk
