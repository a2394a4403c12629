/*
 * Turns a processing key into the numbers for the pixel kernels. The camera's calibration is
 * looked up first, then the entries for ISO and analog gain, and these supply the input curve and
 * the levels. White balance gains and colour matrices follow from the key's temperature, tint and
 * gamut. The output table comes last, because it needs the saturation and the headroom chosen
 * before. When the build returns false, the block may be partly filled and must not be used.
 */
#include "colour/processing_parameters.h"

#include "colour/camera_calibration.h"
#include "colour/names.h"
#include "colour/output_lut.h"
#include "colour/white_balance.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace zelk {
namespace {

// Codes beyond the sensor's full scale become full scale.
int32_t scaleTo16Bits(int32_t level, int32_t bitDepth)
{
    // With 12 bits, 256 becomes 256 << 4 = 4096. A level of 4096 would become 65536, so it is cut
    // to 65535.
    return bitDepth >= 16 ? level >> (bitDepth - 16) : std::min(level << (16 - bitDepth), 65535);
}

// Both pointers lead into the calibration data and own nothing.
struct IsoSelection {
    const AnalogGainEntry* gain;
    const IsoLevelEntry* level;
};

// Finds the entries for an ISO at its analog gain, or else one entry for the ISO and one for the gain. Damaged frame
// metadata may hold an impossible gain; the ISO then decides alone.
std::optional<IsoSelection> selectIso(
    const CameraCalibrationTable& table, const ColourScienceData& data, uint32_t iso, float analogGain)
{
    const bool isGain = std::isfinite(analogGain) && analogGain > 0;
    if (const IsoEntry* entry = isGain ? findIsoEntryForGain(table, iso, analogGain) : findIsoEntry(table, iso))
        return IsoSelection{&data.analogGains[entry->analogGainIndex], &data.isoLevels[entry->isoLevelIndex]};
    // No single entry joins this ISO and this gain, so the curve comes from the gain's entry and
    // the level from the ISO's. Both must exist.
    const AnalogGainEntry* gain = findAnalogGainEntry(data, analogGain);
    const IsoEntry* entry = findIsoEntry(table, iso);
    if (!gain || !entry) return std::nullopt;
    return IsoSelection{gain, &data.isoLevels[entry->isoLevelIndex]};
}

// Some sensor data already contains the white balance of the shot. The gains then lead from there to the wanted one.
Vector3 whiteBalanceGains(const CameraCalibration& calibration, const ProcessingKey& key)
{
    constexpr Vector3 unchanged = {1, 1, 1};
    if (calibration.isWhiteBalanceReadOnly()) return unchanged;
    const Vector3 gains = computeWhiteBalanceGains(calibration, key.whiteBalanceKelvin, key.whiteBalanceTint);
    if (!calibration.appliesAsShotWhiteBalance()) return gains;

    const bool asShot = key.asShotKelvin == key.whiteBalanceKelvin && key.asShotTint == key.whiteBalanceTint;
    // An as-shot temperature of 0 has no value in mired, so no ratio can be formed from it.
    if (asShot || key.asShotKelvin == 0) return unchanged;
    const Vector3 applied = computeWhiteBalanceGains(calibration, key.asShotKelvin, key.asShotTint);
    // Dividing by the green ratio brings green back to 1. With wanted gains {2, 1, 1.5} and
    // applied gains {1, 1.25, 2}, green is 0.8 and the result is {2.5, 1, 0.9375}.
    const float green = gains[1] / applied[1];
    return {gains[0] / applied[0] / green, 1, gains[2] / applied[2] / green};
}

} // namespace

bool buildProcessingParameters(ProcessingParameters& parameters, const ProcessingKey& key)
{
    const CameraCalibration calibration =
        findCameraCalibration(key.cameraModelId, key.calibrationVariant, key.colourScienceGeneration);
    if (!calibration.found) return false;
    const ColourScienceData& data = *calibration.record->data;
    const auto iso = selectIso(*calibration.table, data, key.iso, key.analogGain);
    if (!iso) return false;

    const AnalogGainEntry& gain = *iso->gain;
    const auto threshold = float(gain.curveThreshold);
    parameters.curveLinearSlope = gain.curveLinearSlope;
    parameters.curveLinearOffset = gain.curveLinearOffset;
    parameters.curveQuadratic2 = gain.curveQuadratic2;
    parameters.curveQuadratic1 = gain.curveQuadratic1;
    parameters.curveQuadratic0 = gain.curveQuadratic0;
    parameters.curveThreshold = threshold;
    // The quadratic part evaluated at the threshold itself, stored so that it needn't be worked
    // out again for each pixel.
    parameters.curveValueAtThreshold =
        gain.curveQuadratic2 * (threshold * threshold) + (gain.curveQuadratic1 * threshold + gain.curveQuadratic0);
    parameters.isoCurveValue = float(gain.isoCurveValue);
    parameters.reconstructionLevel = int32_t(gain.reconstructionLevel);

    parameters.reconstructionMode = data.reconstructionMode;
    parameters.inputBlackLevel = scaleTo16Bits(data.inputBlackLevel, data.blackLevelBitDepth);
    parameters.outputBlackLevel = scaleTo16Bits(data.outputBlackLevel, data.blackLevelBitDepth);
    parameters.clipLevel = data.clipLevel;
    parameters.colourTableVersion = data.version;
    parameters.chromaRollOffActive = calibration.variantRow->chromaRollOff;

    // Highlight recovery needs room for three stops above the sensor's clip level.
    parameters.highlightRecoveryActive = calibration.supportsHighlightRecovery() && key.highlightRecovery != 0;
    const int32_t headroom = parameters.highlightRecoveryActive ? 8 : 1;
    // Scale and shift express the same division and must change together: 0.5 / 8 = 1 / 2^4 with
    // highlight recovery, 0.5 / 1 = 1 / 2^1 without.
    parameters.headroomScale = 0.5f / float(headroom);
    parameters.headroomShift = parameters.highlightRecoveryActive ? 4 : 1;

    // The saturation must be set before buildOutputLut runs. A lookup that finds nothing doesn't
    // end the build here.
    parameters.saturation = 1;
    if (key.gamma == customGamma)
        parameters.saturation = key.toneCurve.saturation;
    else
        findGammaSaturation(parameters.saturation, data, key.gamma);

    parameters.whiteBalanceGains = whiteBalanceGains(calibration, key);

    parameters.gamut = key.gamut;
    // From version 5 on, the video gamma in the native gamut gets the Rec. 709 matrix, while the
    // gamut field above still reports the key's choice.
    const bool videoInNativeGamut = data.version >= 5 && key.gamma == videoGamma && key.gamut == nativeGamut;
    const auto colourMatrix =
        buildColourMatrix(calibration, key.whiteBalanceKelvin, videoInNativeGamut ? rec709Gamut : key.gamut);
    if (!colourMatrix) return false;
    parameters.colourMatrix = *colourMatrix;

    parameters.gamutCompressionActive = isGamutCompressionEnabled(key.gamutCompression, data.version);
    parameters.gamutCompressionThreshold = data.gamutCompressionThreshold;
    parameters.gamutCompressionLimit = data.gamutCompressionLimit;
    parameters.gamutMeasureLevel = float(3 * scaleTo16Bits(data.gamutMeasureLevel, data.gamutMeasureLevelBitDepth));
    parameters.gamutMeasureFloor = 0;
    // The desaturation stands on the left, so it acts on output colours after the camera matrix.
    // Without compression both matrices are equal.
    parameters.compressionMatrix = parameters.gamutCompressionActive
                                       ? desaturationMatrix(data.gamutCompressionLimit) * *colourMatrix
                                       : *colourMatrix;

    return buildOutputLut(parameters, data, key, headroom, iso->level->iso);
}

} // namespace zelk
