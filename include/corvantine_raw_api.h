// The public interface: open raw camera clips, read and develop their frames, change their settings, export ranges.
//
// Objects are counted. What an operation hands out (an object, a string, a value) is the caller's to release;
// arguments, and pointers into an object's memory, are lent. A device's context and command queue that are passed to an
// operation must outlive the codec and its resource manager; SetFromPipelineDevice sees to that for those it takes.
//
// Every operation may be called from any thread. The factory, codecs, configurations, clips, frames, jobs and
// everything that never changes serve several threads at once. Iterators, devices, texture helpers, copied settings and
// values are for one thread at a time.
//
// Results: S_OK; E_POINTER for a null pointer where a result should go; E_FAIL for whatever goes wrong inside. Comments
// name the others. A failed operation leaves what it should have filled as it was, null or empty.
//
// Texts are UTF-8, and so are paths. Changed settings and metadata are kept in a sidecar file beside the clip, never in
// the clip itself: that of "A001.zelk" is "A001.sidecar".
//
// The way in is CreateCorvantineRawFactoryInstance. Beside its own interface, QueryInterface of an object gives:
//   codec          IZelkConfiguration, IZelkConfigurationAdvanced, IZelkConstants, IZelkToneCurve,
//                  IZelkManualDecoderCpu, IZelkManualDecoderGpu
//   configuration  IZelkConfiguration and IZelkConfigurationAdvanced, but not its codec
//   clip           IZelkClipEx, IZelkClipResolutions, IZelkClipScaleInfo, IZelkClipAudio, IZelkClipGyroscope,
//                  IZelkClipAccelerometer, IZelkClipMotionCombined, IZelkClipProcessingAttributes, IZelkMetadataAccess,
//                  and its IZelkCodec
//   frame          IZelkFrameSizes, IZelkFrameProcessingAttributes, IZelkMetadataAccess, and its IZelkClip
//   picture        its IZelkCodec
//
// The way out: release every job, WaitForJobs, SetCallback(nullptr). From then on the callback may go, and pictures,
// frames, clips, codec and factory may be released in any order.

#pragma once

#include <cstdint>

#pragma GCC visibility push(default)
extern "C" {
using CFStringRef = const struct CFStringObject*;
constexpr uint32_t kCFStringEncodingUTF8 = 0x08000100;
// A string is an immutable, counted UTF-8 text. Null without a text, for another encoding, or when it is not UTF-8.
CFStringRef CFStringCreateWithCString(const void* allocator, const char* text, uint32_t encoding);
// The same string, one reference more.
CFStringRef CFStringCreateCopy(const void* allocator, CFStringRef string);
// Copies the text. False when it doesn't fit with its final zero.
bool CFStringGetCString(CFStringRef string, char* buffer, long bufferSize, uint32_t encoding);
// The text's length in UTF-16 units.
long CFStringGetLength(CFStringRef string);
// The most bytes that a text of this length can take, without the final zero.
long CFStringGetMaximumSizeForEncoding(long length, uint32_t encoding);
// One reference less. Null is ignored.
void CFRelease(const void* object);
}
#pragma GCC visibility pop

using HRESULT = int32_t;
constexpr HRESULT S_OK = 0, S_FALSE = 1, E_NOTIMPL = HRESULT(0x80000001), E_OUTOFMEMORY = HRESULT(0x80000002),
                  E_INVALIDARG = HRESULT(0x80000003), E_NOINTERFACE = HRESULT(0x80000004),
                  E_POINTER = HRESULT(0x80000005), E_FAIL = HRESULT(0x80000008), E_UNEXPECTED = HRESULT(0x8000FFFF);

struct CFUUIDBytes {
    uint8_t bytes[16];
    constexpr bool operator==(const CFUUIDBytes& other) const
    {
        for (int i = 0; i < 16; ++i)
            if (bytes[i] != other.bytes[i]) return false;
        return true;
    }
    constexpr bool operator!=(const CFUUIDBytes& other) const { return !(*this == other); }
};
using REFIID = CFUUIDBytes; // by value, never a reference

namespace zelk {

// An identifier from its text; the text's byte order is the memory order.
constexpr REFIID iid(const char (&text)[37])
{
    REFIID id{};
    int digits = 0;
    for (char c : text) {
        if (c == '-' || c == 0) continue;
        uint8_t& byte = id.bytes[digits++ / 2];
        byte = uint8_t(byte << 4 | (c <= '9' ? c - '0' : c - 'A' + 10));
    }
    return id;
}

// A four-character code: the first character is the most significant byte.
constexpr uint32_t code(const char (&text)[5])
{
    uint32_t value = 0;
    for (int i = 0; i < 4; ++i) value = value << 8 | uint8_t(text[i]);
    return value;
}

} // namespace zelk

// Where frames are developed. All but the first need a library of their own. It is looked for beside this one, and in
// the folders "CorvantineRawAPI.framework/Libraries" and "CorvantineRawAPI" there.
enum ZelkPipeline : uint32_t {
    ZelkPipelineCpu = zelk::code("cpub"),       // on the processor
    ZelkPipelineMetal = zelk::code("metl"),     // the library DecoderMetal
    ZelkPipelineCuda = zelk::code("cuda"),      // DecoderCUDA
    ZelkPipelineOpenCL = zelk::code("opcl"),    // DecoderOpenCL
    ZelkPipelineReference = zelk::code("reff"), // DecoderRef
    ZelkPipelineHalide = zelk::code("hald")     // DecoderHalide
};

// Whose memory a buffer is: the host's, or that of a pipeline's device.
enum ZelkResourceType : uint32_t {
    ZelkResourceTypeHost = zelk::code("cpub"),      // a plain pointer
    ZelkResourceTypeMetal = zelk::code("metb"),     // of ZelkPipelineMetal
    ZelkResourceTypeCuda = zelk::code("cudb"),      // of ZelkPipelineCuda
    ZelkResourceTypeOpenCL = zelk::code("oclb"),    // of ZelkPipelineOpenCL
    ZelkResourceTypeReference = zelk::code("refb"), // of ZelkPipelineReference
    ZelkResourceTypeHalide = zelk::code("halb")     // of ZelkPipelineHalide
};

// Who reads and writes a buffer.
enum ZelkResourceUsage : uint32_t {
    ZelkResourceUsageHost = zelk::code("rcwc"),        // the host does both
    ZelkResourceUsageDevice = zelk::code("rgwg"),      // the device does both
    ZelkResourceUsageHostToDevice = zelk::code("rgwc") // the host writes, the device reads
};

// The samples of a picture in the order of their addresses, each in the host's byte order. Rows and planes follow one
// another without a gap. Alpha is always opaque: 255, 65535 or 1.
enum ZelkResourceFormat : uint32_t {
    ZelkResourceFormatRgba8 = zelk::code("rgba"),       // uint8_t R, G, B, A
    ZelkResourceFormatBgra8 = zelk::code("bgra"),       // uint8_t B, G, R, A
    ZelkResourceFormatRgb16 = zelk::code("16il"),       // uint16_t R, G, B
    ZelkResourceFormatRgba16 = zelk::code("16al"),      // uint16_t R, G, B, A
    ZelkResourceFormatBgra16 = zelk::code("16la"),      // uint16_t B, G, R, A
    ZelkResourceFormatPlanar16 = zelk::code("16pl"),    // uint16_t, a plane each of R, G, B
    ZelkResourceFormatRgbFloat = zelk::code("f32s"),    // float R, G, B
    ZelkResourceFormatPlanarFloat = zelk::code("f32p"), // float, a plane each of R, G, B
    ZelkResourceFormatBgraFloat = zelk::code("f32a")    // float B, G, R, A
};

// The size of a picture. As a rule each step halves width and height; IZelkClipResolutions has a clip's own sizes.
enum ZelkResolutionScale : uint32_t {
    ZelkResolutionScaleFull = zelk::code("full"),        // as recorded
    ZelkResolutionScaleHalf = zelk::code("half"),        // one step smaller
    ZelkResolutionScaleQuarter = zelk::code("qrtr"),     // two steps
    ZelkResolutionScaleEighth = zelk::code("eith"),      // three steps
    ZelkResolutionScaleFullFlipped = zelk::code("lluf"), // the same four with the bottom row first
    ZelkResolutionScaleHalfFlipped = zelk::code("flah"),
    ZelkResolutionScaleQuarterFlipped = zelk::code("rtrq"),
    ZelkResolutionScaleEighthFlipped = zelk::code("htie")
};

// The ratio of an anamorphic lens. Pictures keep their width and are squeezed in height.
enum ZelkAnamorphic : uint32_t {
    ZelkAnamorphicDefault = zelk::code("dflt"),  // no override: the clip's own ratio holds
    ZelkAnamorphicDisabled = zelk::code("dsbl"), // no squeeze
    ZelkAnamorphic133 = zelk::code("133x"),      // 1.33x: 3 rows for every 4
    ZelkAnamorphic150 = zelk::code("15x_"),      // 1.5x: 2 for 3
    ZelkAnamorphic166 = zelk::code("166x"),      // 1.66x: 3 for 5
    ZelkAnamorphic180 = zelk::code("18x_"),      // 1.8x: 5 for 9
    ZelkAnamorphic200 = zelk::code("2x__")       // 2x: 1 for 2
};

// The settings of a clip, each with the VariantType of its value. Ranges include both ends.
//
// Pictures have the gamma and the gamut that the clip names. For a monitor or a video file set both to "Rec.709".
//   Gammas  "Corvantine Film" "Corvantine Video" "Corvantine Extended Video" "Corvantine Custom" "Linear"
//           "Rec.2100 Hybrid Log Gamma" "Rec.2100 ST2084 (PQ)" "Rec.709" "ACEScct" "V-Log" "Canon Log2" "ARRI LogC3"
//           "N-Log" "Meridian Intermediate" "L-Log" "ARRI LogC4"
//   Gamuts  "Corvantine" "Rec.709" "Rec.2020" "DCI-P3 D65" "DCI-P3 Theater" "ACES AP0" "ACES AP1" "CIE 1931 XYZ D65"
//           "CIE 1931 XYZ D50 (PCS)" "V-Gamut" "Canon Cinema Gamut" "ARRI Wide Gamut 3" "Meridian Wide Gamut"
//           "ARRI Wide Gamut 4"
enum ZelkClipAttribute : uint32_t {
    ZelkClipAttributeGamma = zelk::code("gama"),             // String, a name from the list above
    ZelkClipAttributeGamut = zelk::code("gamt"),             // String, likewise
    ZelkClipAttributeColourScience = zelk::code("csgn"),     // U16, its generation: 4 or 5
    ZelkClipAttributeHighlightRecovery = zelk::code("hlry"), // U16, 0 or 1; not with every camera. With it, deep
                                                             // shadows show steps in 8- and 16-bit pictures that
                                                             // float pictures don't have.
    ZelkClipAttributeGamutCompression = zelk::code("gace"),  // U16, 0 or 1; until it is set, 1 with generation 5

    // The tone curve of the gamma "Corvantine Custom".
    ZelkClipAttributeContrast = zelk::code("tcon"),        // Float32, 0.002 to 1.998
    ZelkClipAttributeSaturation = zelk::code("tsat"),      // Float32, 0 to 4
    ZelkClipAttributeMidpoint = zelk::code("tmid"),        // Float32, 0 to 1
    ZelkClipAttributeHighlights = zelk::code("thih"),      // Float32, 0 to 1.998
    ZelkClipAttributeShadows = zelk::code("tsha"),         // Float32, 0.002 to 2
    ZelkClipAttributeBlackLevel = zelk::code("tblk"),      // Float32, -1 to 1
    ZelkClipAttributeWhiteLevel = zelk::code("twit"),      // Float32, 0 to 2
    ZelkClipAttributeVideoBlackLevel = zelk::code("tvbl"), // U16, 0 or 1

    // Which 3D LUT is applied, and the parts of the sidecar's. "Sidecar" and "Embedded" need their table to be there.
    ZelkClipAttributeLutMode = zelk::code("lutm"),         // String: "Embedded", "Sidecar" or "Disabled"
    ZelkClipAttributeSidecarLutName = zelk::code("scln"),  // String
    ZelkClipAttributeSidecarLutTitle = zelk::code("sclt"), // String
    ZelkClipAttributeSidecarLutSize = zelk::code("scls"),  // U16, entries along each edge
    ZelkClipAttributeSidecarLutData = zelk::code("scld"),  // SafeArray of Float32, as IZelkPost3DLut::GetResourceCpu

    // What the camera recorded, to read only.
    ZelkClipAttributeEmbeddedLutName = zelk::code("emln"),     // String
    ZelkClipAttributeEmbeddedLutTitle = zelk::code("emlt"),    // String
    ZelkClipAttributeEmbeddedLutSize = zelk::code("emls"),     // U16
    ZelkClipAttributeEmbeddedLutData = zelk::code("emld"),     // SafeArray of Float32
    ZelkClipAttributeAnalogGain = zelk::code("gain"),          // Float32, a factor
    ZelkClipAttributeAnalogGainIsConstant = zelk::code("agic") // U16, 0 or 1
};

// The settings of a frame, likewise.
enum ZelkFrameAttribute : uint32_t {
    ZelkFrameAttributeKelvin = zelk::code("wbkv"),    // U32, white balance: 2000 to 50000 kelvin
    ZelkFrameAttributeTint = zelk::code("wbtn"),      // S16, its tint: -150 to 150
    ZelkFrameAttributeExposure = zelk::code("expo"),  // Float32, -5 to 5 stops
    ZelkFrameAttributeIso = zelk::code("fiso"),       // U32, a value from GetIsoList
    ZelkFrameAttributeAnalogGain = zelk::code("agpf") // Float32, a factor; to read only
};

enum VariantType : uint32_t {
    VariantTypeEmpty,
    VariantTypeU8,
    VariantTypeS16,
    VariantTypeU16,
    VariantTypeS32,
    VariantTypeU32,
    VariantTypeFloat32,
    VariantTypeString,
    VariantTypeSafeArray
};

struct SafeArrayBound {
    int32_t lowerBound;
    uint32_t elementCount;
};

struct SAFEARRAY {
    uint32_t vt; // of the elements: U8, U16, U32 or Float32
    uint32_t dimensionCount;
    void* data;
    int32_t lowerBound;
    uint32_t elementCount;
};

// A value that owns its string or array. Operations that fill one don't release what it held before.
struct VARIANT {
    uint32_t vt;
    union {
        uint8_t u8;
        int16_t s16;
        uint16_t u16;
        int32_t s32;
        uint32_t u32;
        float f32;
        CFStringRef string;
        SAFEARRAY* array;
    } value;
};

struct IUnknown {
    static constexpr REFIID id = zelk::iid("00000000-0000-0000-C000-000000000046");
    // Another interface of the object, or of one that belongs to it, with a reference. E_NOINTERFACE: it has none.
    virtual HRESULT QueryInterface(REFIID, void** out) = 0;
    // One reference more. Answers how many there are.
    virtual uint32_t AddRef() = 0;
    // One reference less. The last one ends the object.
    virtual uint32_t Release() = 0;

protected: // an object ends with its last Release, never by delete
    ~IUnknown() = default;
};

// The metadata keys, by the VariantType of their values; brackets mean a SafeArray. A clip need not have them all.
//
// Of a clip, to read only:
//   String      manufacturer camera_id camera_type firmware_version encoder_device_manufacturer encoder_device_name
//               encoder_device_version encoder_device_serial zelk_compression_ratio time_lapse_interval
//               post_3dlut_embedded_name post_3dlut_embedded_title post_3dlut_embedded_cvn_gamma
//   U16         analog_gain_is_constant ois_enable offspeed post_3dlut_embedded_size
//   U32         zelk_codec_bitrate multicard_volume_number multicard_volume_count format_frame_rate
//   Float32     analog_gain sensor_line_time
//   Float32[2]  sensor_area_captured crop_origin crop_size
//   U8[]        post_3dlut_embedded_data
// Of a clip, to read only and not meant for users:
//   String      fast_sensor_readout .timeline_id
//   U32         .multicard_timecode
// Of a clip, to read and set:
//   String      clip_number reel_name scene angle take shot_type take_type good_take environment day_night shutter_type
//               lens_type filters production_name director camera_number camera_operator frameguide_aspect_ratio
//               anamorphic aperture_type post_3dlut_mode post_3dlut_sidecar_name post_3dlut_sidecar_title viewing_gamma
//               viewing_gamut date_recorded location rotation
//   U16         anamorphic_enable tone_curve_video_black_level highlight_recovery post_3dlut_sidecar_size
//               viewing_cvngen gamut_compression_enable
//   Float32     tone_curve_contrast tone_curve_saturation tone_curve_midpoint tone_curve_highlights tone_curve_shadows
//               tone_curve_black_level tone_curve_white_level
//   Float32[2]  safe_area
//   U8[]        post_3dlut_sidecar_data
// Of a frame, to read only:
//   String      shutter_value
//   S16         as_shot_tint
//   U32         as_shot_kelvin
//   Float32     internal_nd analog_gain
//   U32[2]      sensor_rate
// Of a frame, to read and set:
//   String      aperture focal_length distance
//   S16         white_balance_tint
//   U32         iso white_balance_kelvin
//   Float32     exposure
//
// A key that keeps a ZelkClipAttribute or ZelkFrameAttribute has its range. anamorphic_enable is 0 or 1; anamorphic is
// "Disabled", "1.33x", "1.5x", "1.66x", "1.8x" or "2x"; rotation is "Disabled", "Clockwise90", "Clockwise180" or
// "Clockwise270", and the library turns no picture for it. A text that is set holds no quotation mark or backslash,
// and at most 4,095 bytes for a clip, 23 for a frame.

// Walks metadata key by key. It stands on the first key from the start: read it before the first Next.
struct IZelkMetadataIterator : IUnknown {
    static constexpr REFIID id = zelk::iid("F85AE78D-5DC2-40BC-8C1D-D0D805523ADA");
    // S_OK: on the next key. S_FALSE: stepped off the end. E_FAIL: was at the end already, or the clip can't be read.
    virtual HRESULT Next() = 0;
    // The name of the key. E_FAIL at the end.
    virtual HRESULT GetKey(CFStringRef*) = 0;
    // The value, in the type that belongs to the key. Clear it with VariantClear. E_FAIL at the end.
    virtual HRESULT GetData(VARIANT*) = 0;

protected:
    ~IZelkMetadataIterator() = default;
};

// Metadata of a clip or a frame with the choice of keys.
struct IZelkMetadataAccess : IUnknown {
    static constexpr REFIID id = zelk::iid("70049056-E996-432A-8A4C-07A8640CF1E3");
    // Filter 1 is for the keys meant for users, 2 for all. Any other gives an iterator that is at its end.
    virtual HRESULT GetMetadataIterator(uint32_t filter, IZelkMetadataIterator** iterator) = 0;
    // As IZelkClip::GetMetadata and IZelkFrame::GetMetadata.
    virtual HRESULT GetMetadata(CFStringRef key, VARIANT* value) = 0;
    // As IZelkClip::SetMetadata and IZelkFrame::SetMetadata.
    virtual HRESULT SetMetadata(CFStringRef key, const VARIANT* value) = 0;

protected:
    ~IZelkMetadataAccess() = default;
};

// Work that runs in the background. A submitted job ends exactly once: with an Abort that answers S_OK, or with a call
// of the callback that was set when the job was made. It may be released as soon as it is submitted.
struct IZelkJob : IUnknown {
    static constexpr REFIID id = zelk::iid("34C05ACF-7118-45EA-8B71-887E0515395D");
    // Starts the job. Its callback may come on another thread before this call returns, or the callback that makes it.
    // For a processing job this waits while 32 frames of the codec are being developed.
    // E_FAIL: it was submitted before, or (processing job) aborted. A processing job that could not start, as for lack
    // of memory (E_OUTOFMEMORY), can be submitted again. E_INVALIDARG: its frame has an ISO that the camera doesn't
    // know. Finished pictures that wait for the callback don't count among the 32 and have no limit. To bound memory,
    // keep only a few frames in flight between the Submit of the read and the end of ProcessComplete.
    virtual HRESULT Submit() = 0;
    // S_OK: no completion call will come, but a TrimProgress may still begin. E_FAIL: too late, or aborted before. A
    // processing job can be aborted only before it is submitted, a read until it starts, an export until it completes.
    virtual HRESULT Abort() = 0;
    // A pointer of the caller's, kept and never looked at. Set it before Submit to find it in the callback. After the
    // Abort of an export, what it points to must stay until WaitForJobs has returned.
    virtual HRESULT SetUserData(void* userData) = 0;
    // That pointer; null if none was set.
    virtual HRESULT GetUserData(void**) = 0;

protected:
    ~IZelkJob() = default;
};

// A developed picture. It owns its pixels, unless they are in a buffer that the caller gave to a manual decoder, and
// frees them with its last reference.
struct IZelkProcessedImage : IUnknown {
    static constexpr REFIID id = zelk::iid("D87A0F72-A883-42BB-8488-0089411C5035");
    // In pixels.
    virtual HRESULT GetWidth(uint32_t*) = 0;
    // In pixels.
    virtual HRESULT GetHeight(uint32_t*) = 0;
    // The pixels: packed rows in memory of the host, or a resource of the device that made them.
    virtual HRESULT GetResource(void**) = 0;
    // Which of the two it is.
    virtual HRESULT GetResourceType(ZelkResourceType*) = 0;
    // As IZelkFrame::SetResourceFormat chose it.
    virtual HRESULT GetResourceFormat(ZelkResourceFormat*) = 0;
    // Of the buffer, which may be larger than the picture.
    virtual HRESULT GetResourceSizeBytes(uint32_t*) = 0;
    // Those that the job ran with; null when it ran on the processor.
    virtual HRESULT GetResourceContextAndCommandQueue(void** context, void** commandQueue) = 0;

protected:
    ~IZelkProcessedImage() = default;
};

// A 3D look-up table that is applied after all colour processing. It never changes.
struct IZelkPost3DLut : IUnknown {
    static constexpr REFIID id = zelk::iid("86052BC4-0231-48C6-B3C8-C771112AAD68");
    // The name that it was stored under.
    virtual HRESULT GetName(CFStringRef*) = 0;
    // The title that .cube files carry.
    virtual HRESULT GetTitle(CFStringRef*) = 0;
    // The number of entries along each edge.
    virtual HRESULT GetSize(uint32_t*) = 0;
    // A copy on the device, made at the first request for these handles and owned by the table. E_UNEXPECTED: the
    // codec works on the processor. E_OUTOFMEMORY: no room.
    virtual HRESULT GetResourceGpu(void* context, void* commandQueue, ZelkResourceType* type, void** resource) = 0;
    // The entries, three floats each: red, green, blue, with the red index slowest. They live as long as the table.
    virtual HRESULT GetResourceCpu(void**) = 0;
    // Of the buffer: whole pages, perhaps more than the entries need.
    virtual HRESULT GetResourceSizeBytes(uint32_t*) = 0;
    // Writes the table as .cube text. E_INVALIDARG: no path.
    virtual HRESULT WriteCubeFile(CFStringRef path) = 0;

protected:
    ~IZelkPost3DLut() = default;
};

// How a clip is developed.
// A clip offers this interface for its own settings; CloneProcessingAttributes gives a copy that belongs to the caller.
struct IZelkClipProcessingAttributes : IUnknown {
    static constexpr REFIID id = zelk::iid("1F53C8AE-2295-4C8E-B17F-5931F4F146AC");
    // Clear the value with VariantClear. E_INVALIDARG: no such attribute. E_FAIL: the 3D LUT is absent.
    virtual HRESULT GetClipAttribute(ZelkClipAttribute attribute, VARIANT* value) = 0;
    // On a clip the change goes to its sidecar values (see SaveSidecarFile), on a copy nowhere else. S_FALSE: accepted,
    // but the parts of the 3D LUT don't make a table yet. E_INVALIDARG: wrong attribute, type or value. A clip refuses
    // some values with E_FAIL.
    virtual HRESULT SetClipAttribute(ZelkClipAttribute attribute, const VARIANT* value) = 0;
    // Smallest and largest value, both allowed, and whether the camera rules out a change. Pointers may be null.
    // E_INVALIDARG: the attribute has no range.
    virtual HRESULT GetClipAttributeRange(ZelkClipAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly) = 0;
    // All values of gamma, gamut, LUT mode or colour science. Ask for the count first, with null for the values: the
    // list is written whole, whatever the array holds. Clear each value. E_INVALIDARG: the attribute has no list.
    virtual HRESULT GetClipAttributeList(
        ZelkClipAttribute attribute, VARIANT* values, uint32_t* count, bool* readOnly) = 0;
    // The ISO values that the camera offers. `count` says how many the array holds and receives how many were written;
    // with null for the values, how many there are.
    virtual HRESULT GetIsoList(uint32_t* values, uint32_t* count, bool* readOnly) = 0;
    // The table in force; null without one.
    virtual HRESULT GetPost3DLut(IZelkPost3DLut**) = 0;

protected:
    ~IZelkClipProcessingAttributes() = default;
};

// How one frame is developed.
// A frame offers this interface for its own settings; CloneProcessingAttributes gives a copy that belongs to the
// caller.
struct IZelkFrameProcessingAttributes : IUnknown {
    static constexpr REFIID id = zelk::iid("5F7C5C0F-7138-445A-9D0D-6111B6409D17");
    // The value in force. E_INVALIDARG: no such attribute. E_UNEXPECTED: the frame has no analog gain.
    virtual HRESULT GetFrameAttribute(ZelkFrameAttribute attribute, VARIANT* value) = 0;
    // On a frame the change goes to the sidecar values of its clip, on a copy nowhere else. E_INVALIDARG: wrong
    // attribute or type. A value out of range, or an ISO that GetIsoList doesn't give: E_FAIL from a frame,
    // E_INVALIDARG from a copy.
    virtual HRESULT SetFrameAttribute(ZelkFrameAttribute attribute, const VARIANT* value) = 0;
    // Smallest and largest value, both allowed, and whether the camera rules out a change. Pointers may be null.
    // E_INVALIDARG: the attribute has no range.
    virtual HRESULT GetFrameAttributeRange(
        ZelkFrameAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly) = 0;
    // The values of ZelkFrameAttributeIso, as GetClipAttributeList gives lists.
    virtual HRESULT GetFrameAttributeList(
        ZelkFrameAttribute attribute, VARIANT* values, uint32_t* count, bool* readOnly) = 0;
    // As IZelkClipProcessingAttributes::GetIsoList.
    virtual HRESULT GetIsoList(uint32_t* values, uint32_t* count, bool* readOnly) = 0;

protected:
    ~IZelkFrameProcessingAttributes() = default;
};

// A frame that was read, still compressed.
struct IZelkFrame : IUnknown {
    static constexpr REFIID id = zelk::iid("A500B253-1808-4EF2-8692-D23C692404EA");
    // Its place in the clip, from 0.
    virtual HRESULT GetFrameIndex(uint64_t*) = 0;
    // As IZelkClip::GetTimecodeForFrame.
    virtual HRESULT GetTimecode(CFStringRef*) = 0;
    // Over the values that were recorded with this frame, with what the sidecar has in their place.
    virtual HRESULT GetMetadataIterator(IZelkMetadataIterator**) = 0;
    // One value by the name of its key. E_INVALIDARG: no name. E_FAIL: no such key.
    virtual HRESULT GetMetadata(CFStringRef key, VARIANT* value) = 0;
    // Changes a value from this frame on, among the clip's sidecar values; null takes the change back. E_INVALIDARG:
    // another type. E_FAIL: no key that can be changed, or a value that is refused.
    virtual HRESULT SetMetadata(CFStringRef key, const VARIANT* value) = 0;
    // A copy of the frame's settings, to be changed and handed to a job.
    virtual HRESULT CloneProcessingAttributes(IZelkFrameProcessingAttributes**) = 0;
    // For jobs that are made from now on. An unknown code counts as the full scale.
    virtual HRESULT SetResolutionScale(ZelkResolutionScale scale) = 0;
    // The code as it was set; ZelkResolutionScaleFull at first.
    virtual HRESULT GetResolutionScale(ZelkResolutionScale*) = 0;
    // For jobs that are made from now on. E_INVALIDARG: no such format.
    virtual HRESULT SetResourceFormat(ZelkResourceFormat format) = 0;
    // ZelkResourceFormatRgba8 at first.
    virtual HRESULT GetResourceFormat(ZelkResourceFormat*) = 0;
    // Frames a second, as the sensor took them.
    virtual HRESULT GetSensorRate(float*) = 0;
    // Makes the job that develops this frame, with the given settings or, for null, those of clip and frame.
    // IZelkCallback::ProcessComplete gets the picture. E_INVALIDARG: no callback is set, or attributes that this
    // library hasn't made. E_FAIL: the frame holds no more than its header, or the pipeline doesn't work here.
    virtual HRESULT CreateDecodeAndProcessJob(
        IZelkClipProcessingAttributes*, IZelkFrameProcessingAttributes*, IZelkJob** job) = 0;

protected:
    ~IZelkFrame() = default;
};

// Sizes of a frame.
struct IZelkFrameSizes : IUnknown {
    static constexpr REFIID id = zelk::iid("F8C6C374-D7FB-4BD3-AD0B-C533464FF450");
    // Bytes of the buffer that holds the compressed frame.
    virtual HRESULT GetBitstreamSize(uint32_t*) = 0;
    // Of the picture at the chosen scale, with the clip's own anamorphic ratio.
    virtual HRESULT GetProcessedResolution(uint32_t* width, uint32_t* height) = 0;

protected:
    ~IZelkFrameSizes() = default;
};

// An anamorphic ratio that takes the place of the clip's own.
struct IZelkAnamorphicOverride : IUnknown {
    static constexpr REFIID id = zelk::iid("82F9970A-BCBF-44EB-88E0-EE9E61A43598");
    // The ratio as it was set.
    virtual HRESULT GetOverride(ZelkAnamorphic*) = 0;
    // An unknown code changes nothing.
    virtual HRESULT SetOverride(ZelkAnamorphic anamorphic) = 0;

protected:
    ~IZelkAnamorphicOverride() = default;
};

// An open clip.
struct IZelkClip : IUnknown {
    static constexpr REFIID id = zelk::iid("D42D7932-CF36-4F9E-98A2-DCBB75D2697B");
    // Of the picture at full scale.
    virtual HRESULT GetWidth(uint32_t*) = 0;
    // Of the picture at full scale, with the anamorphic ratio applied.
    virtual HRESULT GetHeight(uint32_t*) = 0;
    // Frames a second in steps of 1/65536: 24000/1001 reads as 23.976028.
    virtual HRESULT GetFrameRate(float*) = 0;
    // Those that were dropped from the recording count as well.
    virtual HRESULT GetFrameCount(uint64_t*) = 0;
    // As "01:00:00:00", with ";" before the frames of a drop-frame timecode. E_INVALIDARG: no such frame. E_UNEXPECTED:
    // the clip has no timecode.
    virtual HRESULT GetTimecodeForFrame(uint64_t frame, CFStringRef* timecode) = 0;
    // Over the keys meant for users that have a value. The sidecar's value comes before the recorded one.
    virtual HRESULT GetMetadataIterator(IZelkMetadataIterator**) = 0;
    // One value by the name of its key, whoever it is meant for. E_INVALIDARG: the clip has no such value.
    virtual HRESULT GetMetadata(CFStringRef key, VARIANT* value) = 0;
    // Changes a value in the type of its key; null takes the change back. It is kept in memory until SaveSidecarFile.
    // S_FALSE as from SetClipAttribute. E_INVALIDARG: no key that can be changed, or a wrong type or value. E_FAIL: the
    // value is refused.
    virtual HRESULT SetMetadata(CFStringRef key, const VARIANT* value) = 0;
    // The name by which IZelkConstants and IZelkToneCurve know the camera.
    virtual HRESULT GetCameraType(CFStringRef*) = 0;
    // A copy of the clip's settings, to be changed and handed to a job.
    virtual HRESULT CloneProcessingAttributes(IZelkClipProcessingAttributes**) = 0;
    // E_NOTIMPL.
    virtual HRESULT UnsupportedOperation1() = 0;
    // E_NOTIMPL.
    virtual HRESULT UnsupportedOperation2() = 0;
    // Whether a sidecar file was read.
    virtual HRESULT GetSidecarFileAttached(bool*) = 0;
    // Writes all values that this object holds into the file beside the clip. If a clip is open twice, the last save
    // wins; call ReloadSidecarFile before a change to keep what the other one saved. E_FAIL: the file can't be written,
    // and the old one is as it was. E_FAIL also while the old one has not been read: on a clone that has not looked for
    // it yet, and after a "READ FAILURE" (see SidecarParseError) until ReloadSidecarFile can read it.
    // Processes take turns: it waits for an advisory lock (flock) on the clip's folder, where one can be had.
    virtual HRESULT SaveSidecarFile() = 0;
    // Reads the file again and forgets changes that were not saved.
    virtual HRESULT ReloadSidecarFile() = 0;
    // Makes the job that reads a frame; IZelkCallback::ReadComplete gets it. E_INVALIDARG: no such frame, or no
    // callback.
    virtual HRESULT CreateReadJob(uint64_t frame, IZelkJob** job) = 0;
    // Makes the job that copies a range of frames, with sound and metadata, into a new clip at a path where nothing
    // stands yet; a relative path counts from the working directory at this call. The export also fails beside a file
    // of that name with a 2 behind it, which would become the new clip's second card. Settings are copied at this call;
    // for null they are those of clip and frames. An old ".sidecar" beside the path is left as it is, and overrides the
    // exported settings when the new clip is opened. E_INVALIDARG: no path, no such range, or no callback.
    virtual HRESULT CreateTrimJob(CFStringRef path, uint64_t firstFrame, uint64_t frameCount,
        IZelkClipProcessingAttributes*, IZelkFrameProcessingAttributes*, IZelkJob** job) = 0;
    // A new object with the ratio in force.
    virtual HRESULT GetAnamorphicOverride(IZelkAnamorphicOverride**) = 0;
    // Opens the clip once more with another ratio. The clone takes along the 3D LUTs, and the clip attributes as they
    // were last used (by GetClipAttribute, or for a processing job) if no clip value was set or reloaded since; it
    // keeps these attributes until it sets or reloads one itself. All else it reads from the clip and the saved
    // sidecar, so call SaveSidecarFile first to pass on every change. E_INVALIDARG: no ratio.
    virtual HRESULT CloneWithAnamorphicOverride(IZelkAnamorphicOverride* anamorphic, IZelkClip** clip) = 0;

protected:
    ~IZelkClip() = default;
};

// Reading frames into the caller's own memory.
struct IZelkClipEx : IUnknown {
    static constexpr REFIID id = zelk::iid("D260C7D0-93BD-4D68-B600-93B4CAB7F870");
    // Bytes that are enough for every frame of the clip.
    virtual HRESULT GetMaxRawFrameBufferSize(uint32_t*) = 0;
    // Bytes for one frame. E_FAIL: no such frame, or it was dropped.
    virtual HRESULT GetRawFrameBufferSize(uint64_t frame, uint32_t* size) = 0;
    // As IZelkClip::CreateReadJob. The buffer starts on a page and has whole pages, at least as many as
    // GetRawFrameBufferSize asks for. 4,608 bytes hold the header alone: such a frame can be asked but not developed.
    // The buffer is in use until the last job that was submitted for the frame completes, whatever the result. So it
    // is free in ProcessComplete (of a manual decoder, in DecodeComplete) and in a ReadComplete without S_OK. The frame
    // can still be asked then, but not developed.
    virtual HRESULT CreateReadJobIntoBuffer(uint64_t frame, void* buffer, uint32_t size, IZelkJob** job) = 0;
    // The frame number that the timecode begins with. E_FAIL: the clip has none.
    virtual HRESULT GetTimecodeInfo(uint32_t* startFrame, bool* dropFrame) = 0;

protected:
    ~IZelkClipEx() = default;
};

// The sizes in which the clip can be developed.
struct IZelkClipResolutions : IUnknown {
    static constexpr REFIID id = zelk::iid("3070805E-ABE3-498C-9D77-8C991B2B77E5");
    // 4, or fewer for a clip that was recorded at a smaller scale.
    virtual HRESULT GetResolutionCount(uint32_t*) = 0;
    // 0 is the largest; an index beyond the last gives the smallest.
    virtual HRESULT GetResolution(uint32_t index, uint32_t* width, uint32_t* height) = 0;
    // The same size by its scale; flipped scales have that of the plain ones. E_INVALIDARG: no such scale.
    virtual HRESULT GetResolutionForScale(ZelkResolutionScale scale, uint32_t* width, uint32_t* height) = 0;
    // The scale whose picture is the largest that fits, or the eighth when none does; bottom-up if `flip` is not 0.
    virtual HRESULT GetClosestScaleForResolution(
        uint32_t width, uint32_t height, uint32_t flip, ZelkResolutionScale* scale) = 0;

protected:
    ~IZelkClipResolutions() = default;
};

// The clip's sound. All numbers are 0 without any.
struct IZelkClipAudio : IUnknown {
    static constexpr REFIID id = zelk::iid("76D4ACED-E0D6-45BB-B547-56B7435B2A1D");
    // Always "pcml", which stands for little-endian signed integers. Samples come as the file holds them, though:
    // big-endian, unsigned and float ones are neither converted nor told apart.
    virtual HRESULT GetAudioFormat(uint32_t*) = 0;
    // Of each sample. They are packed: 24 bits take 3 bytes.
    virtual HRESULT GetAudioBitDepth(uint32_t*) = 0;
    // The channels of a sample stand together.
    virtual HRESULT GetAudioChannelCount(uint32_t*) = 0;
    // Samples a second.
    virtual HRESULT GetAudioSampleRate(uint32_t*) = 0;
    // Of each channel.
    virtual HRESULT GetAudioSampleCount(uint64_t*) = 0;
    // As many as there are, up to the given count. E_FAIL: they don't fit into the buffer. The last two pointers may be
    // null.
    virtual HRESULT ReadAudioSamples(uint64_t firstSample, void* buffer, uint32_t bufferSize, uint32_t sampleCount,
        uint32_t* samplesRead, uint32_t* bytesRead) = 0;

protected:
    ~IZelkClipAudio() = default;
};

// What the motion sensors measured. A clip without them has no samples.
struct IZelkClipMotionStream : IUnknown { // no identifier of its own
    // Samples a second.
    virtual HRESULT GetSampleRate(float*) = 0;
    // Of the whole clip.
    virtual HRESULT GetSampleCount(uint32_t*) = 0;
    // Floats in a sample.
    virtual HRESULT GetAxisCount(uint32_t*) = 0;
    // A count of 0 asks for all. When they can't be read, `samplesRead` is 0. E_INVALIDARG: not within the stream.
    // E_NOTIMPL from the combined stream, which only describes the other two.
    virtual HRESULT ReadSamples(uint64_t firstSample, uint32_t count, float* values, uint32_t* samplesRead) = 0;

protected:
    ~IZelkClipMotionStream() = default;
};
struct IZelkClipGyroscope : IZelkClipMotionStream {
    static constexpr REFIID id = zelk::iid("00543A2C-FDED-4C79-A60C-A460415F0296");

protected:
    ~IZelkClipGyroscope() = default;
};
struct IZelkClipAccelerometer : IZelkClipMotionStream {
    static constexpr REFIID id = zelk::iid("983AACBB-F469-40C9-AA81-345B0B7CCD05");

protected:
    ~IZelkClipAccelerometer() = default;
};
struct IZelkClipMotionCombined : IZelkClipMotionStream {
    static constexpr REFIID id = zelk::iid("03449FD6-F99F-4083-9A4B-5BF527497F22");

protected:
    ~IZelkClipMotionCombined() = default;
};

// What the scales mean for this clip.
struct IZelkClipScaleInfo : IUnknown {
    static constexpr REFIID id = zelk::iid("F0BD457F-DF75-4A12-957A-D019FAE91E8A");
    // Rows of the picture that are decoded together.
    virtual HRESULT GetBlockHeight(ZelkResolutionScale scale, int32_t* rows) = 0;
    // Relative to the sensor's full size; a clip may have been recorded at a smaller scale.
    virtual HRESULT GetEffectiveScale(ZelkResolutionScale scale, ZelkResolutionScale* effectiveScale) = 0;

protected:
    ~IZelkClipScaleInfo() = default;
};

// Shows pictures as OpenGL textures. The caller's context is current in every call, the last Release included.
struct IZelkOpenGLInteropHelper : IUnknown { // no identifier; 2B0D350D-... gives its device
    // Pictures of one size in this format go into the same two textures by turns. Any other needs new ones each time.
    virtual HRESULT GetPreferredResourceFormat(ZelkResourceFormat*) = 0;
    // The texture belongs to the helper. It shows this picture until the next call, or the one after if that uses the
    // same textures. E_POINTER: also without an image. E_FAIL: no current context of OpenGL, or a picture that is out
    // of its reach.
    virtual HRESULT SetImage(IZelkProcessedImage* image, uint32_t* texture, uint32_t* target) = 0;

protected:
    ~IZelkOpenGLInteropHelper() = default;
};

// A device that a pipeline can run on. It owns a context and a command queue.
struct IZelkPipelineDevice : IUnknown { // no identifier
    // Chooses the best there is. Needed before SetFromPipelineDevice, except for devices of the processor.
    virtual HRESULT SetBestInstructionSet() = 0;
    // For the work that stays on the processor. E_FAIL: there is no such set.
    virtual HRESULT SetInstructionSet(uint32_t instructionSet) = 0;
    // "neon" is the built-in one, on every processor.
    virtual HRESULT GetInstructionSet(uint32_t*) = 0;
    // Among the devices of its pipeline.
    virtual HRESULT GetIndex(uint32_t*) = 0;
    // For users to choose by.
    virtual HRESULT GetName(CFStringRef*) = 0;
    // The code that its iterator was made with.
    virtual HRESULT GetInterop(uint32_t*) = 0;
    // The two handles live as long as the device.
    virtual HRESULT GetPipeline(ZelkPipeline* pipeline, void** context, void** commandQueue) = 0;
    // As IZelkPipelineIterator::GetName.
    virtual HRESULT GetPipelineName(CFStringRef*) = 0;
    // A new helper, which keeps the device.
    virtual HRESULT GetOpenGLInteropHelper(IZelkOpenGLInteropHelper**) = 0;

protected:
    ~IZelkPipelineDevice() = default;
};

// The devices of a pipeline, the default one first.
struct IZelkPipelineDeviceIterator : IUnknown { // no identifier
    // As IZelkMetadataIterator::Next.
    virtual HRESULT Next() = 0;
    // The pipeline that it was made for.
    virtual HRESULT GetPipeline(ZelkPipeline*) = 0;
    // The interop code that it was made with.
    virtual HRESULT GetInterop(uint32_t*) = 0;
    // The device it stands on. E_FAIL: at the end, or the device can't be used.
    virtual HRESULT CreateDevice(IZelkPipelineDevice**) = 0;

protected:
    ~IZelkPipelineDeviceIterator() = default;
};

// The pipelines that work on this machine.
struct IZelkPipelineIterator : IUnknown {
    static constexpr REFIID id = zelk::iid("051ED792-3D9D-4ED0-BB1F-3873E08773CB");
    // As IZelkMetadataIterator::Next.
    virtual HRESULT Next() = 0;
    // "CPU", "Metal", "CUDA", "OpenCL", "Reference" or "Halide". E_FAIL at the end.
    virtual HRESULT GetName(CFStringRef*) = 0;
    // The interop code that it was made with.
    virtual HRESULT GetInterop(uint32_t*) = 0;
    // The code for IZelkConfiguration::SetPipeline. E_FAIL at the end.
    virtual HRESULT GetPipeline(ZelkPipeline*) = 0;

protected:
    ~IZelkPipelineIterator() = default;
};

// Where buffers come from. A caller may implement this one and install it with SetResourceManager; it is then called
// from several threads.
struct IZelkResourceManager : IUnknown {
    static constexpr REFIID id = zelk::iid("3C5C3C4A-812C-4AF0-99F0-06C6E197C189");
    // Memory of the host needs ZelkResourceUsageHost and begins on a page. E_INVALIDARG: another pipeline's type, or no
    // size. E_OUTOFMEMORY: there is no such memory.
    virtual HRESULT CreateResource(void* context, void* commandQueue, uint32_t size, ZelkResourceType type,
        ZelkResourceUsage usage, void** resource) = 0;
    // With the handles and the type that it was made with; null is ignored. E_INVALIDARG: it was made with others, or
    // has been released.
    virtual HRESULT ReleaseResource(void* context, void* commandQueue, void* resource, ZelkResourceType type) = 0;
    // Between host and device in whole pages. E_INVALIDARG: another size, or another pipeline's type. E_NOTIMPL: not
    // between these types, or not in the background.
    virtual HRESULT CopyResource(void* context, void* commandQueue, void* source, ZelkResourceType sourceType,
        void* destination, ZelkResourceType destinationType, uint32_t size, bool asynchronous) = 0;
    // Where the host sees a resource; null when it can't. E_INVALIDARG: another pipeline's type.
    virtual HRESULT GetResourceHostPointer(
        void* context, void* commandQueue, void* resource, ZelkResourceType type, void** pointer) = 0;

protected:
    ~IZelkResourceManager() = default;
};

// Implemented by the caller. Every pointer is lent for the length of the call; AddRef keeps an object. The library
// holds no lock meanwhile, so a callback may call anything but WaitForJobs. It must not throw. Calls come from threads
// of the codec: reads, pictures, exports and preparations each have their own.
struct IZelkCallback : IUnknown {
    // A frame was read. E_UNEXPECTED: it was dropped from the recording. E_OUTOFMEMORY: no room for it. Without S_OK
    // there is no frame.
    virtual void ReadComplete(IZelkJob* job, HRESULT result, IZelkFrame* frame) = 0;
    // A manual decoder has decoded the planes of a frame.
    virtual void DecodeComplete(IZelkJob* job, HRESULT result) = 0;
    // A picture is developed. They come in the order in which their jobs were submitted. Without S_OK there is no
    // image.
    virtual void ProcessComplete(IZelkJob* job, HRESULT result, IZelkProcessedImage* image) = 0;
    // How far an export is, from 0 to 1.
    virtual void TrimProgress(IZelkJob* job, float progress) = 0;
    // An export has ended. S_OK: the new clip is complete on the disk. Otherwise there is none.
    virtual void TrimComplete(IZelkJob* job, HRESULT result) = 0;
    // A value of the sidecar was passed over. Comes from the thread whose call read the file. Line 0 is no line.
    virtual void SidecarParseWarning(IZelkClip* clip, CFStringRef path, uint64_t line, CFStringRef message) = 0;
    // The whole sidecar file is refused, or a new one can't be written. Comes as the warnings do.
    virtual void SidecarParseError(IZelkClip* clip, CFStringRef path, uint64_t line, CFStringRef message) = 0;
    // A preparation has ended. The pointer is the one that was given to it.
    virtual void PreparePipelineComplete(void* userData, HRESULT result) = 0;

protected:
    ~IZelkCallback() = default;
};

// What a caller works through: it opens clips and owns all threads. Clips, frames, jobs and pictures hold their codec,
// which ends with its threads when the last of them has gone.
struct IZelkCodec : IUnknown {
    static constexpr REFIID id = zelk::iid("1B63C1B6-8104-459F-80ED-734FA020C3BD");
    // From here on the pipeline can't be changed. E_INVALIDARG: no path. E_FAIL: no clip, a damaged one, a pipeline
    // that doesn't work here, or no threads for its workers.
    virtual HRESULT OpenClip(CFStringRef path, IZelkClip** clip) = 0;
    // The same with another anamorphic ratio; null for the clip's own.
    virtual HRESULT OpenClipWithAnamorphicOverride(
        CFStringRef path, IZelkAnamorphicOverride* anamorphic, IZelkClip** clip) = 0;
    // For jobs that are made from now on, and for reports of preparations and sidecars. Null ends the codec's hold on
    // the old one.
    virtual HRESULT SetCallback(IZelkCallback*) = 0;
    // Sets up in the background what the first picture would otherwise wait for, and calls PreparePipelineComplete.
    // S_FALSE: already under way for these handles; no further call will come. E_INVALIDARG: not the configured
    // pipeline.
    virtual HRESULT PreparePipeline(ZelkPipeline pipeline, void* context, void* commandQueue, void* userData) = 0;
    // The same for the device's pipeline and handles.
    virtual HRESULT PreparePipelineForDevice(IZelkPipelineDevice* device, void* userData) = 0;
    // Returns when no job object and no preparation is left, submitted or not: release the jobs first. E_FAIL at once
    // on the codec's own threads, so in callbacks, and in the destructor of a callback that goes with its last job.
    virtual HRESULT WaitForJobs() = 0;

protected:
    ~IZelkCodec() = default;
};

// Choices for the codec. The pipeline can be changed until the first clip is opened or the first preparation begins.
struct IZelkConfiguration : IUnknown {
    static constexpr REFIID id = zelk::iid("020026C4-F2EC-453E-BC26-7F3B5A1E208D");
    // ZelkPipelineCpu at first. The handles are the caller's and must outlive the codec. Asking for the pipeline in
    // force changes nothing, nor its handles. E_FAIL: unknown, or too late.
    virtual HRESULT SetPipeline(ZelkPipeline pipeline, void* context, void* commandQueue) = 0;
    // The pipeline with its handles. Pointers that are not wanted may be null.
    virtual HRESULT GetPipeline(ZelkPipeline* pipeline, void** context, void** commandQueue) = 0;
    // Whether the pipeline is built in or its library can be loaded.
    virtual HRESULT IsPipelineSupported(ZelkPipeline pipeline, bool* supported) = 0;
    // How many threads decode; 0 for one on each processor thread, which is also the most. Later changes don't reach a
    // pipeline that is set up.
    virtual HRESULT SetCpuThreadCount(uint32_t count) = 0;
    // The count as it was set. E_INVALIDARG, not E_POINTER, for a null pointer.
    virtual HRESULT GetCpuThreadCount(uint32_t*) = 0;
    // The threads of the processor.
    virtual HRESULT GetMaxCpuThreadCount(uint32_t*) = 0;
    // On, as at first: a frame's changed value holds from that frame to the next change. Off: for the whole clip. For
    // clips that are opened afterwards.
    virtual HRESULT SetPerFrameTimeline(bool) = 0;
    // Whether it is on.
    virtual HRESULT GetPerFrameTimeline(bool*) = 0;
    // Takes pipeline, handles and instruction set of a device and keeps the device; as with SetPipeline, the pipeline
    // in force keeps its handles. E_FAIL: no instruction set was chosen for it, or too late.
    virtual HRESULT SetFromPipelineDevice(IZelkPipelineDevice*) = 0;
    // Whether it is on.
    virtual HRESULT GetAnamorphicFromMetadata(bool*) = 0;
    // On: a clip without an override follows the anamorphic ratio in its metadata. Off at first.
    virtual HRESULT SetAnamorphicFromMetadata(bool) = 0;

protected:
    ~IZelkConfiguration() = default;
};

// Further choices for the codec.
struct IZelkConfigurationAdvanced : IUnknown {
    static constexpr REFIID id = zelk::iid("ACE9078F-ABA0-4B26-A954-EDA108DADA5A");
    // Where the codec gets its buffers.
    virtual HRESULT GetResourceManager(IZelkResourceManager**) = 0;
    // Null brings back the library's own. Later changes don't reach a pipeline that is set up.
    virtual HRESULT SetResourceManager(IZelkResourceManager*) = 0;
    // "neon" is the built-in one, on every processor.
    virtual HRESULT GetInstructionSet(uint32_t*) = 0;
    // Later changes don't reach a pipeline that is set up. E_FAIL: there is no such set.
    virtual HRESULT SetInstructionSet(uint32_t instructionSet) = 0;

protected:
    ~IZelkConfigurationAdvanced() = default;
};

// Ranges and lists of attributes without a clip, for a camera by its type. E_INVALIDARG: no such camera or attribute.
struct IZelkConstants : IUnknown {
    static constexpr REFIID id = zelk::iid("DE64F929-93A1-45A9-BA69-166A7DEF9FB3");
    // As that of IZelkClipProcessingAttributes, but `low` and `high` must be given.
    virtual HRESULT GetClipAttributeRange(
        CFStringRef cameraType, ZelkClipAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly) = 0;
    // As that of IZelkClipProcessingAttributes.
    virtual HRESULT GetClipAttributeList(
        CFStringRef cameraType, ZelkClipAttribute attribute, VARIANT* values, uint32_t* count, bool* readOnly) = 0;
    // As that of IZelkFrameProcessingAttributes, but `low` and `high` must be given.
    virtual HRESULT GetFrameAttributeRange(
        CFStringRef cameraType, ZelkFrameAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly) = 0;
    // As that of IZelkFrameProcessingAttributes, at an analog gain of 1.
    virtual HRESULT GetFrameAttributeList(
        CFStringRef cameraType, ZelkFrameAttribute attribute, VARIANT* values, uint32_t* count, bool* readOnly) = 0;
    // As that of IZelkClipProcessingAttributes, at the given analog gain. It is read-only unless the gain is constant.
    virtual HRESULT GetIsoList(CFStringRef cameraType, uint32_t gainIsConstant, uint32_t* values, uint32_t* count,
        bool* readOnly, float analogGain) = 0;

protected:
    ~IZelkConstants() = default;
};

// Decoding and developing as two jobs in buffers of the caller. Buffers begin at a multiple of 32 bytes. They and the
// state stay until the job has completed.
struct IZelkManualDecoderCpu : IUnknown {
    static constexpr REFIID id = zelk::iid("278815A6-A3C1-47C7-A0A6-6754DEAE5E7A");
    // Writes all that the jobs need to know of the frame, with the given settings or, for null, those of clip and
    // frame. E_INVALIDARG: no frame or settings of this library, or too small a state.
    virtual HRESULT FillDecodeState(IZelkFrame* frame, IZelkClipProcessingAttributes*, IZelkFrameProcessingAttributes*,
        void* state, uint32_t stateSize) = 0;
    // Bytes of a state.
    virtual HRESULT GetDecodeStateSize(uint32_t*) = 0;
    // Bytes for the planes. E_INVALIDARG: no state.
    virtual HRESULT GetDecodedBufferSize(const void* state, uint32_t* size) = 0;
    // Bytes for the picture. E_INVALIDARG: no state.
    virtual HRESULT GetProcessedBufferSize(const void* state, uint32_t* size) = 0;
    // Bytes of the 3D LUT; 0 without one. E_INVALIDARG: no state.
    virtual HRESULT GetPost3DLutBufferSize(const void* state, uint32_t* size) = 0;
    // Ends with IZelkCallback::DecodeComplete. The bitstream is the buffer that the frame was read into (see
    // CreateReadJobIntoBuffer). E_INVALIDARG: a buffer is missing or misplaced, or no callback.
    virtual HRESULT CreateDecodeJob(void* state, void* bitstream, void* decoded, IZelkJob** job) = 0;
    // Ends with IZelkCallback::ProcessComplete. The LUT holds the entries that IZelkPost3DLut::GetResourceCpu gives;
    // null if and only if none is in force. E_INVALIDARG as from CreateDecodeJob.
    virtual HRESULT CreateProcessJob(void* state, void* decoded, void* processed, void* lut, IZelkJob** job) = 0;

protected:
    ~IZelkManualDecoderCpu() = default;
};

// The same with the second job on a device.
struct IZelkManualDecoderGpu : IUnknown {
    static constexpr REFIID id = zelk::iid("DBEC4C39-B4C2-4A65-AA8C-2B3C7F4777E3");
    // As that of IZelkManualDecoderCpu. The state serves this decoder's jobs only.
    virtual HRESULT FillDecodeState(IZelkFrame* frame, IZelkClipProcessingAttributes*, IZelkFrameProcessingAttributes*,
        void* state, uint32_t stateSize) = 0;
    // Bytes of a state.
    virtual HRESULT GetDecodeStateSize(uint32_t*) = 0;
    // Bytes for the planes.
    virtual HRESULT GetDecodedBufferSize(const void* state, uint32_t* size) = 0;
    // Always 0.
    virtual HRESULT GetWorkingBufferSize(const void* state, uint32_t* size) = 0;
    // Bytes for the picture.
    virtual HRESULT GetProcessedBufferSize(const void* state, uint32_t* size) = 0;
    // Bytes of the 3D LUT; 0 without one. E_INVALIDARG: no state.
    virtual HRESULT GetPost3DLutBufferSize(const void* state, uint32_t* size) = 0;
    // As that of IZelkManualDecoderCpu, into memory of the host.
    virtual HRESULT CreateDecodeJob(void* state, void* bitstream, void* decoded, IZelkJob** job) = 0;
    // All buffers are resources of the device; `working` is not used. E_INVALIDARG: one is missing, or the codec works
    // on the processor.
    virtual HRESULT CreateProcessJob(void* context, void* commandQueue, void* state, void* decoded, void* working,
        void* processed, void* lut, IZelkJob** job) = 0;

protected:
    ~IZelkManualDecoderGpu() = default;
};

// The tone curve behind the gamma "Corvantine Custom".
struct IZelkToneCurve : IUnknown {
    static constexpr REFIID id = zelk::iid("7E40C13D-3575-46B5-B2B7-85DAE1EEFD77");
    // The values behind "Corvantine Film", "Corvantine Extended Video" or "Corvantine Custom". For the last the white
    // level is 0: set it before you evaluate. E_INVALIDARG: another gamma, or no such camera.
    virtual HRESULT GetToneCurve(CFStringRef cameraType, CFStringRef gamma, uint32_t generation, float* contrast,
        float* saturation, float* midpoint, float* highlights, float* shadows, float* blackLevel, float* whiteLevel,
        uint16_t* videoBlackLevel) = 0;
    // Fills the values with the curve: the first is that for an input of 0, the last that for 1. Saturation and video
    // black level don't enter. E_INVALIDARG: no values, or no such camera.
    virtual HRESULT EvaluateToneCurve(CFStringRef cameraType, uint32_t generation, uint16_t videoBlackLevel,
        float* values, uint32_t count, float contrast, float saturation, float midpoint, float highlights,
        float shadows, float blackLevel, float whiteLevel) = 0;

protected:
    ~IZelkToneCurve() = default;
};

// Makes codecs and lists what this machine offers.
struct IZelkFactory : IUnknown {
    static constexpr REFIID id = zelk::iid("B89CACB6-18E6-4394-80E9-14AC02C41292");
    // A codec with threads of its own.
    virtual HRESULT CreateCodec(IZelkCodec**) = 0;
    // Loads the libraries of the other pipelines, to see which work. Pass 0 for the interop code.
    virtual HRESULT CreatePipelineIterator(uint32_t interop, IZelkPipelineIterator** iterator) = 0;
    // A pipeline that doesn't work here has no devices. Pass 0 for the interop code.
    virtual HRESULT CreatePipelineDeviceIterator(
        ZelkPipeline pipeline, uint32_t interop, IZelkPipelineDeviceIterator** iterator) = 0;
    // One that follows the clip, to be changed.
    virtual HRESULT CreateAnamorphicOverride(IZelkAnamorphicOverride**) = 0;

protected:
    ~IZelkFactory() = default;
};

#pragma GCC visibility push(default)
extern "C" {
// The way in: the same factory at every call, with a reference for the caller. Null on a processor without the vector
// instructions that the library needs.
IZelkFactory* CreateCorvantineRawFactoryInstance();
// Makes a fresh record empty. What it held is not released.
HRESULT VariantInit(VARIANT* variant);
// Releases the string or array that the record owns and makes it empty. E_FAIL: an array type without array.
HRESULT VariantClear(VARIANT* variant);
// An array of VariantTypeU8, U16, U32 or Float32 in one dimension, not initialised. Null for anything else.
SAFEARRAY* SafeArrayCreate(uint32_t elementType, uint32_t dimensionCount, const SafeArrayBound* bound);
// Frees an array that no record owns.
HRESULT SafeArrayDestroy(SAFEARRAY* array);
// The index of the first element, as an unsigned 32-bit number. E_INVALIDARG: the dimension is not 1.
HRESULT SafeArrayGetLBound(const SAFEARRAY* array, uint32_t dimension, int64_t* bound);
// The index of the last element, likewise: 4,294,967,295 for an empty array from 0.
HRESULT SafeArrayGetUBound(const SAFEARRAY* array, uint32_t dimension, int64_t* bound);
// The type of the elements.
HRESULT SafeArrayGetVartype(const SAFEARRAY* array, uint32_t* elementType);
// The elements; they stay where they are until the array is destroyed.
HRESULT SafeArrayAccessData(SAFEARRAY* array, void** data);
// Ends the use of the elements. Nothing needs it.
HRESULT SafeArrayUnaccessData(SAFEARRAY* array);
}
#pragma GCC visibility pop
