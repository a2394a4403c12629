// The keys under which a clip can have metadata, for the whole clip or for each frame. Their tables tell the name and
// type of each, and which new values it accepts.

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace zelk {

struct CameraCalibration;
struct MetadataEntry;

enum class ZelkMetadataType : uint32_t {
    Blob,
    U16,
    U32,
    U32Pair,
    S16,
    S32,
    Float,
    FloatPair,
    ShortString, // 24 bytes with the terminator; only frame keys have it
    String,
    None
};

enum class ZelkMetadataKey : uint32_t {
    Manufacturer,
    CameraId,
    CameraType,
    FirmwareVersion,
    EncoderDeviceManufacturer,
    EncoderDeviceName,
    EncoderDeviceVersion,
    EncoderDeviceSerial,
    ZelkCompressionRatio,
    ZelkCodecBitrate,
    SensorAreaCaptured,
    TimeLapseInterval,
    CropOrigin,
    CropSize,
    AnalogGain,
    AnalogGainIsConstant,
    MulticardVolumeNumber,
    MulticardVolumeCount,
    FormatFrameRate,
    SensorLineTime,
    OisEnable,
    Offspeed,
    ClipNumber,
    ReelName,
    Scene,
    Angle,
    Take,
    ShotType,
    TakeType,
    GoodTake,
    Environment,
    DayNight,
    ShutterType,
    LensType,
    Filters,
    ProductionName,
    Director,
    CameraNumber,
    CameraOperator,
    FrameguideAspectRatio,
    SafeArea,
    Anamorphic,
    AnamorphicEnable,
    ApertureType,
    ToneCurveContrast,
    ToneCurveSaturation,
    ToneCurveMidpoint,
    ToneCurveHighlights,
    ToneCurveShadows,
    ToneCurveBlackLevel,
    ToneCurveWhiteLevel,
    ToneCurveVideoBlackLevel,
    HighlightRecovery,
    Post3DLutMode,
    Post3DLutEmbeddedName,
    Post3DLutEmbeddedTitle,
    Post3DLutEmbeddedCvnGamma,
    Post3DLutEmbeddedSize,
    Post3DLutEmbeddedData,
    Post3DLutSidecarName,
    Post3DLutSidecarTitle,
    Post3DLutSidecarSize,
    Post3DLutSidecarData,
    ViewingGamma,
    ViewingGamut,
    ViewingCvngen,
    DateRecorded,
    Location,
    FastSensorReadout,
    GamutCompressionEnable,
    Rotation,
    TimelineId,
    MulticardTimecode,
    Count
};

enum class ZelkMetadataPerFrameKey : uint32_t {
    SensorRate,
    ShutterValue,
    InternalNd,
    AnalogGain,
    AsShotKelvin,
    AsShotTint,
    Aperture,
    Exposure,
    FocalLength,
    Distance,
    Iso,
    WhiteBalanceKelvin,
    WhiteBalanceTint,
    Count
};

constexpr size_t clipMetadataKeyCount = size_t(ZelkMetadataKey::Count);
constexpr size_t frameMetadataKeyCount = size_t(ZelkMetadataPerFrameKey::Count);

// Tells whether a new value may be stored. A null entry removes a value and is always accepted.
using ZelkMetadataValidator = bool (*)(const CameraCalibration&, const MetadataEntry&);

struct ZelkMetadataKeyInfo {
    const char* name;
    ZelkMetadataKey key;
    ZelkMetadataType valueType;
    ZelkMetadataValidator validator;
    bool sidecarWritable;
    bool internal; // hidden from callers unless they ask for every key
};

struct ZelkMetadataPerFrameKeyInfo {
    const char* name;
    ZelkMetadataPerFrameKey key;
    uint32_t tag; // marks the value in the atom before the compressed frame
    ZelkMetadataType valueType;
    size_t size;
    size_t recordOffset; // in ZelkMetadataPerFrameRecord
    ZelkMetadataValidator validator;
    bool editable;
};

// These return all rows, in key order.
const std::array<ZelkMetadataKeyInfo, clipMetadataKeyCount>& clipMetadataKeyInfo();
const std::array<ZelkMetadataPerFrameKeyInfo, frameMetadataKeyCount>& frameMetadataKeyInfo();

// These return one row. They throw std::out_of_range for Count and beyond.
const ZelkMetadataKeyInfo& clipMetadataKeyInfo(ZelkMetadataKey key);
const ZelkMetadataPerFrameKeyInfo& frameMetadataKeyInfo(ZelkMetadataPerFrameKey key);

// These return the row with a name, or null. Both tables have an "analog_gain".
const ZelkMetadataKeyInfo* findClipMetadataKey(std::string_view name);
const ZelkMetadataPerFrameKeyInfo* findFrameMetadataKey(std::string_view name);

// Returns the size of a value, or 0 when values of this type can have any length.
constexpr size_t metadataValueSize(ZelkMetadataType type)
{
    using enum ZelkMetadataType;
    switch (type) {
    case U16:
    case S16:
        return 2;
    case U32:
    case S32:
    case Float:
        return 4;
    case U32Pair:
    case FloatPair:
        return 8;
    case ShortString:
        return 24;
    default:
        return 0;
    }
}

bool isKeySupportedByCamera(const CameraCalibration& calibration, ZelkMetadataKey key);
bool isFrameKeyEditableForCamera(const CameraCalibration& calibration, ZelkMetadataPerFrameKey key);

} // namespace zelk
