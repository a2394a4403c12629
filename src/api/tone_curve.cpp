/*
 * Translates names of cameras and gammas into indices and looks up or evaluates tone curves with
 * them. GetToneCurve gives the settings for a camera, gamma and generation; a caller can adjust
 * these and pass them to EvaluateToneCurve, which combines them with the camera's calibration.
 * Neither method keeps anything between calls.
 */
#include "api/tone_curve.h"

#include "colour/names.h"
#include "colour/tone_curve.h"

#include <optional>

namespace zelk {
namespace {

// GetToneCurve gives these for the custom gamma. Callers set the white level themselves before they evaluate the curve.
constexpr ToneCurveSettings customSettings = {{.contrast = 1,
    .saturation = 1,
    .midpoint = extendedVideoMidpoint,
    .highlights = 1,
    .shadows = 1,
    .blackLevel = 0,
    .whiteLevel = 0}};

// A null name gives the same empty result as an unknown one, so the callers need only one check.
std::optional<uint32_t> find(std::optional<uint32_t> (*look)(std::string_view), CFStringRef name)
{
    return name ? look(cfStringToString(name)) : std::nullopt;
}

} // namespace

HRESULT ZelkToneCurve::GetToneCurve(CFStringRef cameraType, CFStringRef gamma, uint32_t generation, float* contrast,
    float* saturation, float* midpoint, float* highlights, float* shadows, float* blackLevel, float* whiteLevel,
    uint16_t* videoBlackLevel)
{
    if (!contrast || !saturation || !midpoint || !highlights || !shadows || !blackLevel || !whiteLevel ||
        !videoBlackLevel)
        return E_POINTER;
    const auto gammaIndex = find(gammaFromName, gamma);
    const auto camera = find(cameraModelFromName, cameraType);
    if (!gammaIndex || !camera) return E_INVALIDARG;
    const auto settings = getToneCurveParameters(*gammaIndex, *camera, generation, customSettings);
    // The outputs are written after the last check, so a refused call leaves all eight unchanged.
    if (!settings) return E_INVALIDARG;
    *contrast = settings->contrast;
    *saturation = settings->saturation;
    *midpoint = settings->midpoint;
    *highlights = settings->highlights;
    *shadows = settings->shadows;
    *blackLevel = settings->blackLevel;
    *whiteLevel = settings->whiteLevel;
    *videoBlackLevel = settings->videoBlackLevel;
    return S_OK;
}

// The unnamed parameter is the video black level, which has no influence on the samples.
HRESULT ZelkToneCurve::EvaluateToneCurve(CFStringRef cameraType, uint32_t generation, uint16_t, float* values,
    uint32_t count, float contrast, float saturation, float midpoint, float highlights, float shadows, float blackLevel,
    float whiteLevel)
{
    if (!values) return E_POINTER;
    const auto camera = find(cameraModelFromName, cameraType);
    if (count == 0 || !camera) return E_INVALIDARG;
    // The curve depends on the camera's calibration data as well as on the tone values, so a
    // camera and generation without a record can't be evaluated.
    const CameraCalibration calibration = findCameraCalibration(*camera, 1, generation);
    if (!calibration.found) return E_INVALIDARG;
    const ToneCurveValues tone = {contrast, saturation, midpoint, highlights, shadows, blackLevel, whiteLevel};
    evaluateToneCurve({values, count}, toneCurveParameters(tone, *calibration.record->data));
    return S_OK;
}

} // namespace zelk
