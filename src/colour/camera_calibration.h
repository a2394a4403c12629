// What we know of each camera model: the constants of its sensor for each generation of the colour science, and the ISO
// values that it offers. The numbers are in calibration_data.cpp.

#pragma once

#include "colour/matrix3.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace zelk {

// The constants of one analog gain. The input curve turns the 12-bit codes of a frame into linear 16-bit sensor values.
struct AnalogGainEntry {
    float analogGain;             // linear
    uint32_t reconstructionLevel; // what counts as noise: best left as it is
    float curveLinearSlope;       // below the threshold
    float curveLinearOffset;
    float curveQuadratic2; // from the threshold on
    float curveQuadratic1;
    float curveQuadratic0;
    int32_t curveThreshold; // the code of black
    uint32_t isoCurveValue; // the built-in kernels don't use it
};

// (middleGreyCode - outputBlackLevel) * iso is the same in all levels of a camera. Of the greys, only the first is
// used.
struct IsoLevelEntry {
    float exposureRatio; // to the base ISO; not used
    uint32_t iso;
    float middleGreyCode; // 18 % grey after white balance, on the scale of outputBlackLevel
};

struct GammaSaturationEntry {
    uint32_t gamma;
    float saturation;
};

struct ToneDefaults {
    float blackLevel;
    float whiteLevel;
    float contrast;
    float shadows;
    float highlights;
    float toeShape;
    float shoulderShape;
};

// The constants of a sensor in one generation of the colour science.
struct ColourScienceData {
    uint16_t version; // the generation
    // Which of two by two pixels has the colour of plane 1, in frames with three planes: 0 is the lower left one, 1 the
    // upper right, 2 the lower right, 3 the upper left.
    uint32_t reconstructionMode;
    float filmWhiteCode;       // film codes are on a scale of 1024
    uint32_t filmReferenceIso; // at which clipped light gets filmWhiteCode; 0 in generation 5
    float filmIsoExponent;
    int32_t outputBlackLevel; // after white balance
    int32_t inputBlackLevel;  // before it: half the value that every input curve has for black
    int32_t filmBlackCode;
    int32_t filmMiddleGreyCode;
    int32_t blackLevelBitDepth; // must be 15
    float filmClipExposure;     // of clipped light relative to 18 % grey at ISO 1600, divided by 64
    ToneDefaults toneDefaults;
    std::span<const GammaSaturationEntry> gammaSaturations;
    float gamutCompressionThreshold; // this and the next three tell how strong colours are softened: best left alone
    int32_t gamutMeasureLevel;
    int32_t gamutMeasureLevelBitDepth;
    float gamutCompressionLimit;
    bool asShotWhiteBalanceApplied; // the sensor data already contains it
    bool whiteBalanceEditable;
    bool isoEditable;
    std::span<const AnalogGainEntry> analogGains;
    std::span<const IsoLevelEntry> isoLevels;
    uint32_t clipLevel; // the linear 16-bit value at which the sensor clips
};

// The camera's colours under two illuminants, the warmer one first. Between them we interpolate in 1 / K.
struct IlluminantCalibration {
    std::array<uint16_t, 2> calibrationKelvin;
    std::array<uint16_t, 2> matrixKelvin; // the forward matrices are extrapolated up to these
    std::array<Matrix3, 2> colourMatrix;  // CIE XYZ of a surface under this illuminant to camera, before white balance
    std::array<Matrix3, 2> forwardMatrix; // white-balanced camera to CIE XYZ under D65
    float gainScale;                      // the smallest gain of the white balance; it must bring clipLevel to 65535
};

struct ColourScienceRecord {
    uint16_t generation;
    const ColourScienceData* data;
    const IlluminantCalibration* illuminants;
};

struct CalibrationVariantRow {
    uint32_t variantNumber; // counted from 1
    std::span<const ColourScienceRecord> records;
    bool chromaRollOff;
};

// An ISO value and the analog gain at which the camera offers it.
struct IsoEntry {
    uint32_t iso;
    int32_t gainIndex;        // in sixths of a stop above the model's base
    uint64_t analogGainIndex; // in ColourScienceData::analogGains
    uint64_t isoLevelIndex;   // in ColourScienceData::isoLevels
};

using IsoTable = std::span<const IsoEntry>;

struct CameraCalibrationTable {
    uint32_t modelId;
    std::span<const CalibrationVariantRow> variantRows;
    std::span<const IsoTable> isoTables; // one for each range of analog gains
    uint64_t isoValueCount;              // distinct values in all tables
    int32_t isoGainIndexBase;
};

// A camera in one generation of the colour science. The pointers are set, to constant data, when found is true.
struct CameraCalibration {
    const CameraCalibrationTable* table = nullptr;
    const CalibrationVariantRow* variantRow = nullptr;
    const ColourScienceRecord* record = nullptr;
    bool found = false;

    bool isWhiteBalanceReadOnly() const;
    bool isIsoReadOnly() const;
    bool supportsHighlightRecovery() const;
    bool appliesAsShotWhiteBalance() const;
};

// Returns null for an unknown model.
const CameraCalibrationTable* cameraCalibrationTable(uint32_t modelId);

// The variant counts from 1.
CameraCalibration findCameraCalibration(
    uint32_t modelId, uint32_t calibrationVariant, uint32_t colourScienceGeneration);

// Returns null when no entry has the gain to within 0.001.
const AnalogGainEntry* findAnalogGainEntry(const ColourScienceData& data, float analogGain);

// Returns false and leaves the saturation as it is when the camera has none for the gamma.
bool findGammaSaturation(float& saturation, const ColourScienceData& data, uint32_t gamma);

// Returns the index that ISO entries use for an analog gain.
int32_t gainIndexOf(const CameraCalibrationTable& table, float analogGain);

// Returns the analog gain that an ISO entry belongs to, rounded to a sixth of a stop.
float analogGainOf(const CameraCalibrationTable& table, const IsoEntry& entry);

// These return the first entry of an ISO value, at any analog gain or at the given one. They return null when there is
// none.
const IsoEntry* findIsoEntry(const CameraCalibrationTable& table, uint32_t iso);
const IsoEntry* findIsoEntryForGain(const CameraCalibrationTable& table, uint32_t iso, float analogGain);

// Returns how many ISO values the camera offers at an analog gain.
size_t countIsoValues(const CameraCalibrationTable& table, float analogGain);

// Writes the ISO values that the camera offers at an analog gain in ascending order, and returns how many. When they
// don't all fit, it writes the first ones of the tables, not the smallest.
size_t listIsoValues(const CameraCalibrationTable& table, std::span<uint32_t> values, float analogGain);

} // namespace zelk
