/*
 * Answers questions about attribute ranges, value lists and ISO lists for a camera that is known
 * only by its name. Each method wraps its arguments in a lambda and hands it to one template,
 * which turns the name into a model, finds the calibration of that model and runs the lambda on
 * it. The answer itself comes from the attribute functions, and no state is kept between calls.
 */
#include "api/constants.h"

#include "api/clip/clip_attributes.h"
#include "api/clip/frame_attributes.h"
#include "colour/names.h"

namespace zelk {
namespace {

// Runs the operation on the calibration of the named camera, in the newest colour science.
template <class Operation>
HRESULT withCamera(CFStringRef cameraType, Operation&& operation)
{
    return guarded([&]() -> HRESULT {
        const auto model = cameraType ? cameraModelFromName(cfStringToString(cameraType)) : std::nullopt;
        // A null name and an unknown one end alike here, before any calibration is looked up.
        if (!model) return E_INVALIDARG;
        const CameraCalibration calibration = findCameraCalibration(*model, 1, 5);
        // A known model without a calibration gives E_FAIL, so callers can tell it from a bad
        // name.
        return calibration.found ? operation(calibration) : E_FAIL;
    });
}

} // namespace

HRESULT ZelkConstants::GetClipAttributeRange(
    CFStringRef cameraType, ZelkClipAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly)
{
    // This check comes before the look-up, so a null output gives E_POINTER even when the camera
    // is unknown too.
    if (!low || !high) return E_POINTER;
    return withCamera(cameraType, [&](const CameraCalibration& calibration) {
        return getClipAttributeRange(calibration, attribute, low, high, readOnly);
    });
}

HRESULT ZelkConstants::GetClipAttributeList(
    CFStringRef cameraType, ZelkClipAttribute attribute, VARIANT* values, uint32_t* count, bool* readOnly)
{
    return withCamera(cameraType, [&](const CameraCalibration& calibration) {
        return getClipAttributeList(calibration, attribute, values, count, readOnly);
    });
}

HRESULT ZelkConstants::GetFrameAttributeRange(
    CFStringRef cameraType, ZelkFrameAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly)
{
    if (!low || !high) return E_POINTER;
    return withCamera(cameraType, [&](const CameraCalibration& calibration) {
        return getFrameAttributeRange(calibration, attribute, low, high, readOnly);
    });
}

HRESULT ZelkConstants::GetFrameAttributeList(
    CFStringRef cameraType, ZelkFrameAttribute attribute, VARIANT* values, uint32_t* count, bool* readOnly)
{
    return withCamera(cameraType, [&](const CameraCalibration& calibration) {
        return getFrameAttributeList(calibration, attribute, values, count, readOnly, 1);
    });
}

HRESULT ZelkConstants::GetIsoList(CFStringRef cameraType, uint32_t gainIsConstant, uint32_t* values, uint32_t* count,
    bool* readOnly, float analogGain)
{
    return withCamera(cameraType, [&](const CameraCalibration& calibration) {
        // Any value but 0 counts as true, so 2 means the same as 1.
        return getIsoList(calibration, gainIsConstant != 0, values, count, readOnly, analogGain);
    });
}

} // namespace zelk
