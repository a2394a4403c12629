/*
 * Describes the metadata keys of clips and of frames in two tables built at compile time. A row
 * holds a key's name, type, validator and flags; rows for frames add a tag and the place of the
 * value in the frame record, through which those values are read and written. Rows stand in the
 * order of the key enums, so a lookup by key is a plain index, while a lookup by name searches the
 * table. What depends on the camera isn't in the flags: a validator gets the calibration, and two
 * functions at the end answer the rest.
 */
#include "metadata/metadata_keys.h"

#include "colour/camera_calibration.h"
#include "colour/names.h"
#include "colour/setting_limits.h"
#include "corvantine_raw_api.h"
#include "metadata/frame_metadata.h"
#include "metadata/metadata_entry.h"
#include "platform/fnv1a.h"

#include <algorithm>
#include <stdexcept>

namespace zelk {
namespace {

// The validator takes these spellings exactly, so "clockwise90" is refused.
constexpr std::array rotationNames = {"Disabled", "Clockwise90", "Clockwise180", "Clockwise270"};

// The default for keys without limits. It gives every row a validator that can be called, so no
// row needs a null pointer.
bool acceptAnyValue(const CameraCalibration&, const MetadataEntry&)
{
    return true;
}

// This refuses NaN, too: it fails both comparisons.
template <auto limits>
bool validateRange(const CameraCalibration&, const MetadataEntry& entry)
{
    // The limits decide how the bytes are read, so they must have the number type of the key. With
    // 32-bit limits, a 16-bit tint of -3 would fill only the low half of a zeroed number on a
    // little-endian machine and read as 65533. Missing bytes count as zero.
    const auto value = entry.as<decltype(limits.low)>();
    // A null entry passes, so a value can be removed whatever its limits are. Both limits are
    // themselves valid.
    return entry.isNull || (limits.low <= value && value <= limits.high);
}

// Takes the list by reference as a template argument, so each list gets its own plain function,
// which fits the validator pointer in a row.
template <const auto& names>
bool validateName(const CameraCalibration&, const MetadataEntry& entry)
{
    // Compares characters, not pointers. The length counts too: an entry that carries a
    // terminating zero byte doesn't match.
    return entry.isNull || std::ranges::find(names, std::string_view(entry.data)) != names.end();
}

// The known names are looked up by hash, so the text itself isn't compared here. A null entry
// passes before anything is hashed.
bool validateViewingGamma(const CameraCalibration&, const MetadataEntry& entry)
{
    return entry.isNull || isKnownGammaName(hashFnv1a(entry.data));
}

bool validateViewingGamut(const CameraCalibration&, const MetadataEntry& entry)
{
    return entry.isNull || isKnownGamutName(hashFnv1a(entry.data));
}

// The one validator that uses the calibration: the same ISO can be valid for one camera and not
// for another. The table must exist unless the entry is null, since the null test comes first and
// skips it.
bool validateIso(const CameraCalibration& calibration, const MetadataEntry& entry)
{
    return entry.isNull || findIsoEntry(*calibration.table, entry.as<uint32_t>());
}

using enum ZelkMetadataType;

// The camera recorded these values, and they can't be changed.
constexpr ZelkMetadataKeyInfo recorded(
    ZelkMetadataKey key, const char* name, ZelkMetadataType type, ZelkMetadataValidator validator = acceptAnyValue)
{
    // The last two flags are true for editable and for internal keys, so both are false here. A
    // recorded key can still have a validator, as ois_enable does.
    return {name, key, type, validator, false, false};
}

// Without a validator, any bytes pass, which suits free text such as a scene or a location.
constexpr ZelkMetadataKeyInfo editable(
    ZelkMetadataKey key, const char* name, ZelkMetadataType type, ZelkMetadataValidator validator = acceptAnyValue)
{
    return {name, key, type, validator, true, false};
}

// The flag marks these keys, not the dot that begins some of their names: fast_sensor_readout has
// none. They take no validator, as none of them has limits.
constexpr ZelkMetadataKeyInfo internal(ZelkMetadataKey key, const char* name, ZelkMetadataType type)
{
    return {name, key, type, acceptAnyValue, false, true};
}

using Key = ZelkMetadataKey;
// Add a row at the position its key has in the enum. A row left out in the middle shifts those
// after it, and the assertion below then stops the build.
constexpr std::array<ZelkMetadataKeyInfo, clipMetadataKeyCount> clipKeys{
    recorded(Key::Manufacturer, "manufacturer", String),
    recorded(Key::CameraId, "camera_id", String),
    recorded(Key::CameraType, "camera_type", String),
    recorded(Key::FirmwareVersion, "firmware_version", String),
    recorded(Key::EncoderDeviceManufacturer, "encoder_device_manufacturer", String),
    recorded(Key::EncoderDeviceName, "encoder_device_name", String),
    recorded(Key::EncoderDeviceVersion, "encoder_device_version", String),
    recorded(Key::EncoderDeviceSerial, "encoder_device_serial", String),
    recorded(Key::ZelkCompressionRatio, "zelk_compression_ratio", String),
    recorded(Key::ZelkCodecBitrate, "zelk_codec_bitrate", U32),
    recorded(Key::SensorAreaCaptured, "sensor_area_captured", FloatPair),
    recorded(Key::TimeLapseInterval, "time_lapse_interval", String),
    recorded(Key::CropOrigin, "crop_origin", FloatPair),
    recorded(Key::CropSize, "crop_size", FloatPair),
    recorded(Key::AnalogGain, "analog_gain", Float),
    recorded(Key::AnalogGainIsConstant, "analog_gain_is_constant", U16),
    recorded(Key::MulticardVolumeNumber, "multicard_volume_number", U32),
    recorded(Key::MulticardVolumeCount, "multicard_volume_count", U32),
    recorded(Key::FormatFrameRate, "format_frame_rate", U32),
    recorded(Key::SensorLineTime, "sensor_line_time", Float),
    recorded(Key::OisEnable, "ois_enable", U16, validateRange<flagLimits>),
    recorded(Key::Offspeed, "offspeed", U16),
    editable(Key::ClipNumber, "clip_number", String),
    editable(Key::ReelName, "reel_name", String),
    editable(Key::Scene, "scene", String),
    editable(Key::Angle, "angle", String),
    editable(Key::Take, "take", String),
    editable(Key::ShotType, "shot_type", String),
    editable(Key::TakeType, "take_type", String),
    editable(Key::GoodTake, "good_take", String),
    editable(Key::Environment, "environment", String),
    editable(Key::DayNight, "day_night", String),
    editable(Key::ShutterType, "shutter_type", String),
    editable(Key::LensType, "lens_type", String),
    editable(Key::Filters, "filters", String),
    editable(Key::ProductionName, "production_name", String),
    editable(Key::Director, "director", String),
    editable(Key::CameraNumber, "camera_number", String),
    editable(Key::CameraOperator, "camera_operator", String),
    editable(Key::FrameguideAspectRatio, "frameguide_aspect_ratio", String),
    editable(Key::SafeArea, "safe_area", FloatPair),
    editable(Key::Anamorphic, "anamorphic", String, validateName<anamorphicNames>),
    editable(Key::AnamorphicEnable, "anamorphic_enable", U16, validateRange<flagLimits>),
    editable(Key::ApertureType, "aperture_type", String),
    editable(Key::ToneCurveContrast, "tone_curve_contrast", Float, validateRange<contrastLimits>),
    editable(Key::ToneCurveSaturation, "tone_curve_saturation", Float, validateRange<saturationLimits>),
    editable(Key::ToneCurveMidpoint, "tone_curve_midpoint", Float, validateRange<midpointLimits>),
    editable(Key::ToneCurveHighlights, "tone_curve_highlights", Float, validateRange<highlightsLimits>),
    editable(Key::ToneCurveShadows, "tone_curve_shadows", Float, validateRange<shadowsLimits>),
    editable(Key::ToneCurveBlackLevel, "tone_curve_black_level", Float, validateRange<blackLevelLimits>),
    editable(Key::ToneCurveWhiteLevel, "tone_curve_white_level", Float, validateRange<whiteLevelLimits>),
    editable(Key::ToneCurveVideoBlackLevel, "tone_curve_video_black_level", U16, validateRange<flagLimits>),
    editable(Key::HighlightRecovery, "highlight_recovery", U16, validateRange<flagLimits>),
    editable(Key::Post3DLutMode, "post_3dlut_mode", String, validateName<post3dLutModeNames>),
    recorded(Key::Post3DLutEmbeddedName, "post_3dlut_embedded_name", String),
    recorded(Key::Post3DLutEmbeddedTitle, "post_3dlut_embedded_title", String),
    recorded(Key::Post3DLutEmbeddedCvnGamma, "post_3dlut_embedded_cvn_gamma", String),
    recorded(Key::Post3DLutEmbeddedSize, "post_3dlut_embedded_size", U16),
    recorded(Key::Post3DLutEmbeddedData, "post_3dlut_embedded_data", Blob),
    editable(Key::Post3DLutSidecarName, "post_3dlut_sidecar_name", String),
    editable(Key::Post3DLutSidecarTitle, "post_3dlut_sidecar_title", String),
    editable(Key::Post3DLutSidecarSize, "post_3dlut_sidecar_size", U16),
    editable(Key::Post3DLutSidecarData, "post_3dlut_sidecar_data", Blob),
    editable(Key::ViewingGamma, "viewing_gamma", String, validateViewingGamma),
    editable(Key::ViewingGamut, "viewing_gamut", String, validateViewingGamut),
    editable(Key::ViewingCvngen, "viewing_cvngen", U16, validateRange<colourScienceGenerationLimits>),
    editable(Key::DateRecorded, "date_recorded", String),
    editable(Key::Location, "location", String),
    internal(Key::FastSensorReadout, "fast_sensor_readout", String),
    editable(Key::GamutCompressionEnable, "gamut_compression_enable", U16, validateRange<flagLimits>),
    editable(Key::Rotation, "rotation", String, validateName<rotationNames>),
    internal(Key::TimelineId, ".timeline_id", String),
    internal(Key::MulticardTimecode, ".multicard_timecode", U32),
};

using FrameKey = ZelkMetadataPerFrameKey;
using Record = ZelkMetadataPerFrameRecord;

// A tag has exactly four characters; the fifth is the terminator, and another length doesn't
// compile. The size comes from the type, not from the field of the record, so the two must agree.
// With U32 for as_shot_tint, which takes bytes 44 and 45, a write would also cover the first two
// characters of the aperture at 46.
constexpr ZelkMetadataPerFrameKeyInfo recorded(FrameKey key, const char* name, const char (&tag)[5],
    ZelkMetadataType type, size_t recordOffset, ZelkMetadataValidator validator = acceptAnyValue)
{
    return {name, key, code(tag), type, metadataValueSize(type), recordOffset, validator, false};
}

// The flag set here holds for all cameras. For ISO and white balance, isFrameKeyEditableForCamera
// can still say no.
constexpr ZelkMetadataPerFrameKeyInfo editable(FrameKey key, const char* name, const char (&tag)[5],
    ZelkMetadataType type, size_t recordOffset, ZelkMetadataValidator validator = acceptAnyValue)
{
    return {name, key, code(tag), type, metadataValueSize(type), recordOffset, validator, true};
}

// The as-shot white balance and the editable one share their limits but have separate fields, so a
// change to the second leaves the recorded values as they were.
constexpr std::array<ZelkMetadataPerFrameKeyInfo, frameMetadataKeyCount> frameKeys{
    recorded(FrameKey::SensorRate, "sensor_rate", "srte", U32Pair, offsetof(Record, sensorRate)),
    recorded(FrameKey::ShutterValue, "shutter_value", "shtv", ShortString, offsetof(Record, shutterValue)),
    recorded(FrameKey::InternalNd, "internal_nd", "innd", Float, offsetof(Record, internalNd)),
    recorded(FrameKey::AnalogGain, "analog_gain", "agpf", Float, offsetof(Record, analogGain)),
    recorded(FrameKey::AsShotKelvin, "as_shot_kelvin", "asct", U32, offsetof(Record, asShotKelvin),
        validateRange<kelvinLimits>),
    recorded(
        FrameKey::AsShotTint, "as_shot_tint", "asti", S16, offsetof(Record, asShotTint), validateRange<tintLimits>),
    editable(FrameKey::Aperture, "aperture", "aptr", ShortString, offsetof(Record, aperture)),
    editable(FrameKey::Exposure, "exposure", "expo", Float, offsetof(Record, exposure), validateRange<exposureLimits>),
    editable(FrameKey::FocalLength, "focal_length", "fcln", ShortString, offsetof(Record, focalLength)),
    editable(FrameKey::Distance, "distance", "dsnc", ShortString, offsetof(Record, distance)),
    editable(FrameKey::Iso, "iso", "isoe", U32, offsetof(Record, iso), validateIso),
    editable(FrameKey::WhiteBalanceKelvin, "white_balance_kelvin", "wkel", U32, offsetof(Record, whiteBalanceKelvin),
        validateRange<kelvinLimits>),
    editable(FrameKey::WhiteBalanceTint, "white_balance_tint", "wtin", S16, offsetof(Record, whiteBalanceTint),
        validateRange<tintLimits>),
};

// Runs at compile time and checks that each row's key equals its index.
template <class Rows>
constexpr bool inKeyOrder(const Rows& rows)
{
    for (size_t i = 0; i < rows.size(); ++i)
        if (size_t(rows[i].key) != i) return false;
    return true;
}
// rowOf relies on this. Two swapped frame rows would otherwise give each key the other's offset
// and size, and a write would land in the wrong field.
static_assert(inKeyOrder(clipKeys) && inKeyOrder(frameKeys));

// The reference points into a table that lasts as long as the program, so callers may keep it. Key
// is the template parameter here and hides the alias of that name.
template <class Rows, class Key>
const auto& rowOf(const Rows& rows, Key key)
{
    // The index below isn't checked, so Count itself and numbers beyond it, which a cast can
    // produce, must stop here.
    if (key >= Key::Count) throw std::out_of_range("array::at");
    return rows[size_t(key)];
}

// Gives a pointer into the table, or null for an unknown name. The match is exact: "iso" is found
// among the frame keys, "ISO" isn't.
template <class Rows>
auto findName(const Rows& rows, std::string_view name)
{
    const auto row = std::ranges::find(rows, name, [](const auto& info) { return std::string_view(info.name); });
    return row == rows.end() ? nullptr : &*row;
}

} // namespace

// For walking through all keys; the index of a row is the number of its key.
const std::array<ZelkMetadataKeyInfo, clipMetadataKeyCount>& clipMetadataKeyInfo()
{
    return clipKeys;
}

const std::array<ZelkMetadataPerFrameKeyInfo, frameMetadataKeyCount>& frameMetadataKeyInfo()
{
    return frameKeys;
}

// Throws std::out_of_range for a key outside the table, unlike the search by name, which gives
// null.
const ZelkMetadataKeyInfo& clipMetadataKeyInfo(ZelkMetadataKey key)
{
    return rowOf(clipKeys, key);
}

// Reading and writing a frame's values goes through this, so they throw for an invalid key as
// well.
const ZelkMetadataPerFrameKeyInfo& frameMetadataKeyInfo(ZelkMetadataPerFrameKey key)
{
    return rowOf(frameKeys, key);
}

// Searches clip keys only. A name can be in both tables, as analog_gain is, so the caller has to
// choose the right search.
const ZelkMetadataKeyInfo* findClipMetadataKey(std::string_view name)
{
    return findName(clipKeys, name);
}

const ZelkMetadataPerFrameKeyInfo* findFrameMetadataKey(std::string_view name)
{
    return findName(frameKeys, name);
}

// Highlight recovery is the only key that depends on the camera. Any other key gives true, without
// a check that it is in the table.
bool isKeySupportedByCamera(const CameraCalibration& calibration, ZelkMetadataKey key)
{
    return key != ZelkMetadataKey::HighlightRecovery || calibration.supportsHighlightRecovery();
}

// Answers only whether the camera locks the value. Callers must also look at the editable flag of
// the key's row.
bool isFrameKeyEditableForCamera(const CameraCalibration& calibration, ZelkMetadataPerFrameKey key)
{
    switch (key) {
    case ZelkMetadataPerFrameKey::Iso:
        return !calibration.isIsoReadOnly();
    case ZelkMetadataPerFrameKey::WhiteBalanceKelvin:
    // Temperature and tint are locked together, independently of ISO.
    case ZelkMetadataPerFrameKey::WhiteBalanceTint:
        return !calibration.isWhiteBalanceReadOnly();
    // This includes recorded keys: analog_gain gives true here although its row isn't editable.
    default:
        return true;
    }
}

} // namespace zelk
