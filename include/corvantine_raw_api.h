// The public interface of the library, which opens raw camera clips, develops their frames and exports parts of them.
//
// Objects are counted. The caller releases whatever an operation hands out: an object, a string, a value. Arguments
// stay the caller's, and pointers into an object's memory stay the object's.
//
// Every operation may be called from any thread. Several threads at once may use the factory, codecs, configurations,
// clips, frames, jobs and everything that never changes. Iterators, devices, texture helpers, values and the settings
// that CloneProcessingAttributes gives are for one thread at a time.
//
// Operations return S_OK if they succeed, E_POINTER if the pointer for a result is null, and E_FAIL for whatever goes
// wrong inside. The comments name their other results. A failed operation leaves its results unchanged, null or empty.
//
// Texts and paths are UTF-8. SaveSidecarFile writes changed settings and metadata into a file beside the clip
// ("A001.sidecar" for "A001.zelk"); the clip itself is never changed.
//
// Start with CreateCorvantineRawFactoryInstance. QueryInterface leads from an object to these others:
//   codec          IZelkConfiguration, IZelkConfigurationAdvanced, IZelkConstants, IZelkToneCurve,
//                  IZelkManualDecoderCpu, IZelkManualDecoderGpu
//   configuration  IZelkConfiguration and IZelkConfigurationAdvanced, but not its codec
//   clip           IZelkClipEx, IZelkClipResolutions, IZelkClipScaleInfo, IZelkClipAudio, IZelkClipGyroscope,
//                  IZelkClipAccelerometer, IZelkClipMotionCombined, IZelkClipProcessingAttributes, IZelkMetadataAccess,
//                  and its IZelkCodec
//   frame          IZelkFrameSizes, IZelkFrameProcessingAttributes, IZelkMetadataAccess, and its IZelkClip
//   picture        its IZelkCodec
//
// To shut down, release every job, then call WaitForJobs and SetCallback(nullptr). After that the callback may be
// destroyed, and pictures, frames, clips, codec and factory may be released in any order.
//
// A plug-in does all this in a function that its host calls before dlclose, not in the destructor of a static object:
// the loader's lock is held there, and threads that are still starting wait for it, so the host would hang. For the
// same reason the constructors of its static objects must not shut down, wait for a job or call PreparePipeline.
//
// A source file can't include this header together with another one that defines IUnknown or HRESULT.

#pragma once

#include <cstdint>

#pragma GCC visibility push(default)
extern "C" {
using CFStringRef = const struct CFStringObject*;
constexpr uint32_t kCFStringEncodingUTF8 = 0x08000100;
// Makes an immutable, counted UTF-8 string. Returns null for a null text, another encoding, or text that isn't UTF-8.
CFStringRef CFStringCreateWithCString(const void* allocator, const char* text, uint32_t encoding);
// Returns the same string and adds a reference to it.
CFStringRef CFStringCreateCopy(const void* allocator, CFStringRef string);
// Copies the text into the buffer. Returns false if it doesn't fit there with its final zero.
bool CFStringGetCString(CFStringRef string, char* buffer, long bufferSize, uint32_t encoding);
// The text's length in UTF-16 units.
long CFStringGetLength(CFStringRef string);
// The most bytes that a text of this length can take, without the final zero.
long CFStringGetMaximumSizeForEncoding(long length, uint32_t encoding);
// Removes a reference to a string. Null is ignored.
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

// Makes an identifier from its text in capitals. In memory its bytes have the same order as in the text.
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

// Makes a four-character code. The first character is the most significant byte.
constexpr uint32_t code(const char (&text)[5])
{
    uint32_t value = 0;
    for (int i = 0; i < 4; ++i) value = value << 8 | uint8_t(text[i]);
    return value;
}

} // namespace zelk

// Where frames are developed. Every pipeline but the first needs a library of its own, which is looked for beside this
// one and in the folders "CorvantineRawAPI.framework/Libraries" and "CorvantineRawAPI" there. Its file has exactly the
// name given here, without "lib" or ".so".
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

// The layout of a picture in memory: its samples in the order of their addresses, each in the host's byte order. Rows
// and planes follow one another without a gap. Alpha is always opaque: 255, 65535 or 1. 8- and 16-bit pictures end at
// black and white, and have few levels in the shadows, fewer at a high ISO and with highlight recovery. Float pictures
// have values beyond and more levels: use them for finishing.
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

// The size of a picture. As a rule each step halves width and height; IZelkClipResolutions gives a clip's exact sizes.
// Without an anamorphic ratio, everything in a smaller picture lies up to one of its own pixels further up and left
// than in the full one.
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
    ZelkAnamorphicDefault = zelk::code("dflt"),  // no override: no squeeze, unless SetAnamorphicFromMetadata is on
    ZelkAnamorphicDisabled = zelk::code("dsbl"), // no squeeze
    ZelkAnamorphic133 = zelk::code("133x"),      // 1.33x: 3 rows for every 4
    ZelkAnamorphic150 = zelk::code("15x_"),      // 1.5x: 2 for 3
    ZelkAnamorphic166 = zelk::code("166x"),      // 1.66x: 3 for 5
    ZelkAnamorphic180 = zelk::code("18x_"),      // 1.8x: 5 for 9
    ZelkAnamorphic200 = zelk::code("2x__")       // 2x: 1 for 2
};

// The settings of a clip, each with the VariantType of its value. Ranges include both ends.
//
// Pictures have the gamma and the gamut that the clip names. For a monitor or a video file set both to "Rec.709" and
// the LUT mode to "Disabled"; otherwise the clip's 3D LUT is applied on top. In 8- and 16-bit pictures, "Rec.709" cuts
// off light that is more than 2.5 stops above middle grey; "Corvantine Extended Video" keeps most of it. In "Linear",
// middle grey is 0.18.
//   Gammas  "Corvantine Film" "Corvantine Video" "Corvantine Extended Video" "Corvantine Custom" "Linear"
//           "Rec.2100 Hybrid Log Gamma" "Rec.2100 ST2084 (PQ)" "Rec.709" "ACEScct" "V-Log" "Canon Log2" "ARRI LogC3"
//           "N-Log" "Meridian Intermediate" "L-Log" "ARRI LogC4"
//   Gamuts  "Corvantine" "Rec.709" "Rec.2020" "DCI-P3 D65" "DCI-P3 Theater" "ACES AP0" "ACES AP1" "CIE 1931 XYZ D65"
//           "CIE 1931 XYZ D50 (PCS)" "V-Gamut" "Canon Cinema Gamut" "ARRI Wide Gamut 3" "Meridian Wide Gamut"
//           "ARRI Wide Gamut 4"
enum ZelkClipAttribute : uint32_t {
    ZelkClipAttributeGamma = zelk::code("gama"),             // String, a name from the list above
    ZelkClipAttributeGamut = zelk::code("gamt"),             // String, likewise. With generation 5 and the gamma
                                                             // "Corvantine Video", "Corvantine" gives the same
                                                             // pictures as "Rec.709".
    ZelkClipAttributeColourScience = zelk::code("csgn"),     // U16, its generation: 4 or 5
    ZelkClipAttributeHighlightRecovery = zelk::code("hlry"), // U16, 0 or 1; some cameras lack it. If on, deep
                                                             // shadows show steps in 8- and 16-bit pictures, but
                                                             // not in float pictures.
    ZelkClipAttributeGamutCompression = zelk::code("gace"),  // U16, 0 or 1; if never set, 1 with generation 5.
                                                             // Softens strong colours, even some that the gamut
                                                             // could hold.

    // The tone curve of the gamma "Corvantine Custom".
    ZelkClipAttributeContrast = zelk::code("tcon"),        // Float32, 0.002 to 1.998
    ZelkClipAttributeSaturation = zelk::code("tsat"),      // Float32, 0 to 4
    ZelkClipAttributeMidpoint = zelk::code("tmid"),        // Float32, 0 to 1
    ZelkClipAttributeHighlights = zelk::code("thih"),      // Float32, 0 to 1.998
    ZelkClipAttributeShadows = zelk::code("tsha"),         // Float32, 0.002 to 2
    ZelkClipAttributeBlackLevel = zelk::code("tblk"),      // Float32, -1 to 1
    ZelkClipAttributeWhiteLevel = zelk::code("twit"),      // Float32, 0 to 2
    ZelkClipAttributeVideoBlackLevel = zelk::code("tvbl"), // U16, 0 or 1

    // Chooses the 3D LUT. To use your own, set its name, title, size and data in any order (S_FALSE until it is
    // complete), then the mode "Sidecar". A mode whose table is missing is refused. Save only a complete table: parts
    // of one may be gone when the clip is next opened.
    ZelkClipAttributeLutMode = zelk::code("lutm"),         // String: "Embedded", "Sidecar" or "Disabled"
    ZelkClipAttributeSidecarLutName = zelk::code("scln"),  // String
    ZelkClipAttributeSidecarLutTitle = zelk::code("sclt"), // String
    ZelkClipAttributeSidecarLutSize = zelk::code("scls"),  // U16, entries along each edge; no frame can be developed
                                                           // with more than 255
    ZelkClipAttributeSidecarLutData = zelk::code("scld"),  // SafeArray of Float32, as IZelkPost3DLut::GetResourceCpu

    // What the camera recorded. These can only be read.
    ZelkClipAttributeEmbeddedLutName = zelk::code("emln"),     // String
    ZelkClipAttributeEmbeddedLutTitle = zelk::code("emlt"),    // String
    ZelkClipAttributeEmbeddedLutSize = zelk::code("emls"),     // U16
    ZelkClipAttributeEmbeddedLutData = zelk::code("emld"),     // SafeArray of Float32
    ZelkClipAttributeAnalogGain = zelk::code("gain"),          // Float32, a factor
    ZelkClipAttributeAnalogGainIsConstant = zelk::code("agic") // U16, 0 or 1
};

// The settings of a frame, each with the VariantType of its value.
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
    uint32_t vt; // the elements' type: U8, U16, U32 or Float32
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
    // Gives another interface of this object or a related one (see the top of this file). E_NOINTERFACE: it has none.
    virtual HRESULT QueryInterface(REFIID, void** out) = 0;
    // Adds a reference and returns how many there are now.
    virtual uint32_t AddRef() = 0;
    // Removes a reference and returns how many are left. The object ends with the last one.
    virtual uint32_t Release() = 0;

protected: // the last Release ends an object; never delete one
    ~IUnknown() = default;
};

// The metadata keys, listed by the VariantType of their values; brackets mean a SafeArray. A clip may lack some.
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
// A key that holds a ZelkClipAttribute or ZelkFrameAttribute has the same range. anamorphic_enable is 0 or 1; unless
// it is 1, anamorphic has no effect. anamorphic is "Disabled", "1.33x", "1.5x", "1.66x", "1.8x" or "2x"; rotation is
// "Disabled", "Clockwise90", "Clockwise180" or "Clockwise270", but the library doesn't rotate pictures.
// format_frame_rate counts in steps of 1/65536. A text that you set must have no quotation mark or backslash and at
// most 4,095 bytes for a clip, 23 for a frame.

// Steps through metadata key by key. It starts on the first key, so read that before you call Next.
struct IZelkMetadataIterator : IUnknown {
    static constexpr REFIID id = zelk::iid("F85AE78D-5DC2-40BC-8C1D-D0D805523ADA");
    // Moves to the next key. S_FALSE: there is none, so it is now at the end. E_FAIL: it was there already, or the clip
    // can't be read.
    virtual HRESULT Next() = 0;
    // The name of the key. E_FAIL at the end.
    virtual HRESULT GetKey(CFStringRef*) = 0;
    // The value, in the type that belongs to the key. Clear it with VariantClear. E_FAIL at the end.
    virtual HRESULT GetData(VARIANT*) = 0;

protected:
    ~IZelkMetadataIterator() = default;
};

// The metadata of a clip or a frame, with a choice of keys.
struct IZelkMetadataAccess : IUnknown {
    static constexpr REFIID id = zelk::iid("70049056-E996-432A-8A4C-07A8640CF1E3");
    // Filter 1 gives the keys meant for users, 2 gives all. With any other the iterator is at its end from the start.
    virtual HRESULT GetMetadataIterator(uint32_t filter, IZelkMetadataIterator** iterator) = 0;
    // The same as IZelkClip::GetMetadata or IZelkFrame::GetMetadata.
    virtual HRESULT GetMetadata(CFStringRef key, VARIANT* value) = 0;
    // The same as IZelkClip::SetMetadata or IZelkFrame::SetMetadata.
    virtual HRESULT SetMetadata(CFStringRef key, const VARIANT* value) = 0;

protected:
    ~IZelkMetadataAccess() = default;
};

// Work that runs in the background. A submitted job ends exactly once: with an Abort that returns S_OK, or with a call
// to the callback that was set when the job was created. You may release it as soon as it is submitted.
struct IZelkJob : IUnknown {
    static constexpr REFIID id = zelk::iid("34C05ACF-7118-45EA-8B71-887E0515395D");
    // Starts the job. Its callback may come on another thread before Submit returns, or while the callback that called
    // Submit is still running.
    // For a processing job, Submit waits while the codec is developing 32 frames. Finished pictures that wait for the
    // callback don't count among these and have no limit. To bound memory, keep only a few frames in flight between the
    // Submit of the read and the end of ProcessComplete.
    // A Submit that fails brings no completion call of its own; that of an earlier Submit still comes. E_FAIL: the job
    // was submitted before, or it is a processing job that was aborted or whose frame is damaged. E_INVALIDARG: its
    // frame has an ISO or an analog gain that the camera doesn't know. A processing job that couldn't start, for
    // example for lack of memory (E_OUTOFMEMORY), can be submitted again.
    virtual HRESULT Submit() = 0;
    // Cancels the job. S_OK: there will be no completion call, but a TrimProgress may still begin. E_FAIL: it is too
    // late, or the job was aborted before. A processing job can be aborted only before it is submitted, a read until it
    // starts, an export until it completes.
    virtual HRESULT Abort() = 0;
    // Stores a pointer for the caller; the library never looks at it. Set it before Submit to find it in the callback.
    // After the Abort of an export, keep what it points to until WaitForJobs has returned.
    virtual HRESULT SetUserData(void* userData) = 0;
    // The pointer from SetUserData; null if none was set.
    virtual HRESULT GetUserData(void**) = 0;

protected:
    ~IZelkJob() = default;
};

// A developed picture. Its last Release frees the pixels, unless they are in a buffer that the caller gave to a manual
// decoder.
struct IZelkProcessedImage : IUnknown {
    static constexpr REFIID id = zelk::iid("D87A0F72-A883-42BB-8488-0089411C5035");
    // The width in pixels.
    virtual HRESULT GetWidth(uint32_t*) = 0;
    // The height in pixels.
    virtual HRESULT GetHeight(uint32_t*) = 0;
    // The pixels: packed rows in host memory, or a resource of the device that developed them.
    virtual HRESULT GetResource(void**) = 0;
    // Tells which of the two it is.
    virtual HRESULT GetResourceType(ZelkResourceType*) = 0;
    // The format that was chosen with IZelkFrame::SetResourceFormat.
    virtual HRESULT GetResourceFormat(ZelkResourceFormat*) = 0;
    // The size of the buffer, which may be larger than the picture.
    virtual HRESULT GetResourceSizeBytes(uint32_t*) = 0;
    // The handles that the job ran with; null if it ran on the processor.
    virtual HRESULT GetResourceContextAndCommandQueue(void** context, void** commandQueue) = 0;

protected:
    ~IZelkProcessedImage() = default;
};

// A 3D look-up table that is applied after all colour processing. Values below 0 and above 1 are cut off before it,
// even in float pictures. It never changes.
struct IZelkPost3DLut : IUnknown {
    static constexpr REFIID id = zelk::iid("86052BC4-0231-48C6-B3C8-C771112AAD68");
    // The name that it was stored under.
    virtual HRESULT GetName(CFStringRef*) = 0;
    // The title for .cube files.
    virtual HRESULT GetTitle(CFStringRef*) = 0;
    // The number of entries along each edge.
    virtual HRESULT GetSize(uint32_t*) = 0;
    // A copy on the device. It is made at the first request for these handles and belongs to the table. E_UNEXPECTED:
    // the codec works on the processor. E_OUTOFMEMORY: there is no room for the copy.
    virtual HRESULT GetResourceGpu(void* context, void* commandQueue, ZelkResourceType* type, void** resource) = 0;
    // The entries, each three floats: red, green, blue. The red index changes slowest, but in a .cube file it changes
    // fastest. They live as long as the table.
    virtual HRESULT GetResourceCpu(void**) = 0;
    // The size of that buffer in bytes: whole pages, perhaps more than the entries need.
    virtual HRESULT GetResourceSizeBytes(uint32_t*) = 0;
    // Writes the table as a .cube file. E_INVALIDARG: no path.
    virtual HRESULT WriteCubeFile(CFStringRef path) = 0;

protected:
    ~IZelkPost3DLut() = default;
};

// How a clip is developed. A clip has this interface for its own settings; CloneProcessingAttributes gives a copy.
struct IZelkClipProcessingAttributes : IUnknown {
    static constexpr REFIID id = zelk::iid("1F53C8AE-2295-4C8E-B17F-5931F4F146AC");
    // The value in force. Clear it with VariantClear. E_INVALIDARG: no such attribute. E_FAIL: there is no such 3D LUT.
    virtual HRESULT GetClipAttribute(ZelkClipAttribute attribute, VARIANT* value) = 0;
    // On a clip this changes its sidecar values (see SaveSidecarFile), on a copy only the copy. S_FALSE: the value was
    // accepted, but the parts of the 3D LUT don't make a table yet. E_INVALIDARG: wrong attribute, type or value. A
    // clip refuses some values with E_FAIL.
    virtual HRESULT SetClipAttribute(ZelkClipAttribute attribute, const VARIANT* value) = 0;
    // The smallest and the largest value that are allowed, and whether the camera rules out a change. `readOnly` may be
    // null, and so may `low` and `high` together. E_INVALIDARG: the attribute has no range.
    virtual HRESULT GetClipAttributeRange(ZelkClipAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly) = 0;
    // All values that gamma, gamut, LUT mode or colour science can have. First ask for the count, with null for the
    // values: the whole list is written, however small the array is. Clear each value. E_INVALIDARG: the attribute has
    // no list.
    virtual HRESULT GetClipAttributeList(
        ZelkClipAttribute attribute, VARIANT* values, uint32_t* count, bool* readOnly) = 0;
    // The ISO values that the camera offers. Set `count` to the size of the array; it receives how many values were
    // written or, if `values` is null, how many there are. `readOnly` is also true if the frames' analog gains differ;
    // IZelkFrameProcessingAttributes::GetFrameAttributeList tells whether a frame's ISO can be set.
    virtual HRESULT GetIsoList(uint32_t* values, uint32_t* count, bool* readOnly) = 0;
    // The 3D LUT in force; null if there is none.
    virtual HRESULT GetPost3DLut(IZelkPost3DLut**) = 0;

protected:
    ~IZelkClipProcessingAttributes() = default;
};

// How one frame is developed. A frame has this interface for its own settings; CloneProcessingAttributes gives a copy.
struct IZelkFrameProcessingAttributes : IUnknown {
    static constexpr REFIID id = zelk::iid("5F7C5C0F-7138-445A-9D0D-6111B6409D17");
    // The value in force. E_INVALIDARG: no such attribute. E_UNEXPECTED: the frame has no analog gain.
    virtual HRESULT GetFrameAttribute(ZelkFrameAttribute attribute, VARIANT* value) = 0;
    // On a frame this changes the sidecar values of its clip (see IZelkFrame::SetMetadata), on a copy only the copy.
    // E_INVALIDARG: wrong attribute or type. A value out of range, an ISO that GetIsoList doesn't give, and any value
    // of a read-only attribute are refused with E_FAIL on a frame and with E_INVALIDARG on a copy. Some cameras list
    // ISO values that can't be set.
    virtual HRESULT SetFrameAttribute(ZelkFrameAttribute attribute, const VARIANT* value) = 0;
    // The same as IZelkClipProcessingAttributes::GetClipAttributeRange.
    virtual HRESULT GetFrameAttributeRange(
        ZelkFrameAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly) = 0;
    // The values of ZelkFrameAttributeIso. Use it like IZelkClipProcessingAttributes::GetClipAttributeList.
    virtual HRESULT GetFrameAttributeList(
        ZelkFrameAttribute attribute, VARIANT* values, uint32_t* count, bool* readOnly) = 0;
    // The same as IZelkClipProcessingAttributes::GetIsoList.
    virtual HRESULT GetIsoList(uint32_t* values, uint32_t* count, bool* readOnly) = 0;

protected:
    ~IZelkFrameProcessingAttributes() = default;
};

// A frame that was read and is still compressed.
struct IZelkFrame : IUnknown {
    static constexpr REFIID id = zelk::iid("A500B253-1808-4EF2-8692-D23C692404EA");
    // The frame's place in the clip, counted from 0.
    virtual HRESULT GetFrameIndex(uint64_t*) = 0;
    // The same as IZelkClip::GetTimecodeForFrame.
    virtual HRESULT GetTimecode(CFStringRef*) = 0;
    // Steps through the frame's values. Sidecar values replace recorded ones, and what was not recorded has a default.
    virtual HRESULT GetMetadataIterator(IZelkMetadataIterator**) = 0;
    // One value by the name of its key. E_INVALIDARG: no name. E_FAIL: no such key.
    virtual HRESULT GetMetadata(CFStringRef key, VARIANT* value) = 0;
    // Changes a value on this frame and those after it, up to the next one with a change of its own. If
    // SetPerFrameTimeline is off, it changes the whole clip. Null brings back the recorded value.
    // To change frames 2 to 4 only, set the value on frame 2, then set on frame 5 what it had before, or null if that
    // was the recorded value. In place of a frame that was dropped from the recording, take the next one that wasn't.
    // If an earlier frame's change already gives this value, the call does nothing, and the frame goes on following
    // that change.
    // SaveSidecarFile saves all changes. An ISO has no effect on frames whose GetIsoList doesn't give it.
    // E_INVALIDARG: the value has another type. E_FAIL: the key can't be changed, or the value is refused.
    virtual HRESULT SetMetadata(CFStringRef key, const VARIANT* value) = 0;
    // A copy of the frame's settings, which you can change and pass to jobs for this frame. It also has the frame's
    // analog gain and as-shot white balance, so other frames may get wrong colours from it.
    virtual HRESULT CloneProcessingAttributes(IZelkFrameProcessingAttributes**) = 0;
    // Applies to jobs that are created from now on. An unknown code counts as the full scale.
    virtual HRESULT SetResolutionScale(ZelkResolutionScale scale) = 0;
    // The code that was set; ZelkResolutionScaleFull at first.
    virtual HRESULT GetResolutionScale(ZelkResolutionScale*) = 0;
    // Applies to jobs that are created from now on. E_INVALIDARG: no such format.
    virtual HRESULT SetResourceFormat(ZelkResourceFormat format) = 0;
    // The format that was set; ZelkResourceFormatRgba8 at first.
    virtual HRESULT GetResourceFormat(ZelkResourceFormat*) = 0;
    // How many frames the sensor took in a second; 1 if that wasn't recorded.
    virtual HRESULT GetSensorRate(float*) = 0;
    // Creates the job that develops this frame; IZelkCallback::ProcessComplete gets the picture. Pass null for the
    // settings of the clip or the frame itself. All settings are taken as they are at this call; later changes don't
    // reach the job. E_INVALIDARG: no callback is set, or the attributes aren't objects of this library. E_FAIL: the
    // frame holds no more than its header, or the pipeline doesn't work here.
    virtual HRESULT CreateDecodeAndProcessJob(
        IZelkClipProcessingAttributes*, IZelkFrameProcessingAttributes*, IZelkJob** job) = 0;

protected:
    ~IZelkFrame() = default;
};

// Sizes of a frame.
struct IZelkFrameSizes : IUnknown {
    static constexpr REFIID id = zelk::iid("F8C6C374-D7FB-4BD3-AD0B-C533464FF450");
    // The size in bytes of the buffer that holds the compressed frame.
    virtual HRESULT GetBitstreamSize(uint32_t*) = 0;
    // The size of the picture at the chosen scale, with the anamorphic ratio in force.
    virtual HRESULT GetProcessedResolution(uint32_t* width, uint32_t* height) = 0;

protected:
    ~IZelkFrameSizes() = default;
};

// An anamorphic ratio that replaces the clip's own.
struct IZelkAnamorphicOverride : IUnknown {
    static constexpr REFIID id = zelk::iid("82F9970A-BCBF-44EB-88E0-EE9E61A43598");
    // The ratio that was set.
    virtual HRESULT GetOverride(ZelkAnamorphic*) = 0;
    // Sets the ratio. An unknown code changes nothing.
    virtual HRESULT SetOverride(ZelkAnamorphic anamorphic) = 0;

protected:
    ~IZelkAnamorphicOverride() = default;
};

// An open clip.
struct IZelkClip : IUnknown {
    static constexpr REFIID id = zelk::iid("D42D7932-CF36-4F9E-98A2-DCBB75D2697B");
    // The width of a picture at full scale.
    virtual HRESULT GetWidth(uint32_t*) = 0;
    // The height of a picture at full scale, with the anamorphic ratio applied.
    virtual HRESULT GetHeight(uint32_t*) = 0;
    // Frames a second in steps of 1/65536: 24000/1001 reads as 23.976028.
    virtual HRESULT GetFrameRate(float*) = 0;
    // The number of frames, including those that were dropped from the recording.
    virtual HRESULT GetFrameCount(uint64_t*) = 0;
    // A text such as "01:00:00:00", with ";" before the frames of a drop-frame timecode. E_INVALIDARG: no such frame.
    // E_UNEXPECTED: the clip has no timecode.
    virtual HRESULT GetTimecodeForFrame(uint64_t frame, CFStringRef* timecode) = 0;
    // Steps through the keys that have a value and are meant for users. Sidecar values replace recorded ones.
    virtual HRESULT GetMetadataIterator(IZelkMetadataIterator**) = 0;
    // One value by the name of its key, also of keys not meant for users. E_INVALIDARG: the clip has no such value.
    virtual HRESULT GetMetadata(CFStringRef key, VARIANT* value) = 0;
    // Changes a value, which must have the type of its key; null brings back the recorded one. The change stays in
    // memory until SaveSidecarFile. S_FALSE: as for SetClipAttribute. E_INVALIDARG: the key can't be changed, or the
    // type or value is wrong. Some wrong values give E_FAIL.
    virtual HRESULT SetMetadata(CFStringRef key, const VARIANT* value) = 0;
    // The name by which IZelkConstants and IZelkToneCurve know the camera.
    virtual HRESULT GetCameraType(CFStringRef*) = 0;
    // A copy of the clip's settings, which you can change and pass to jobs for this clip's frames. Another clip's
    // pictures would be cut to this one's size and get its camera, or Submit would fail. To give that clip this look,
    // set the values there.
    virtual HRESULT CloneProcessingAttributes(IZelkClipProcessingAttributes**) = 0;
    // Always returns E_NOTIMPL.
    virtual HRESULT UnsupportedOperation1() = 0;
    // Always returns E_NOTIMPL.
    virtual HRESULT UnsupportedOperation2() = 0;
    // Whether a sidecar file was read.
    virtual HRESULT GetSidecarFileAttached(bool*) = 0;
    // Writes all sidecar values of this object into the file beside the clip. This also replaces a file that was
    // refused with "PARSE FAILURE" (see SidecarParseError), and drops members that the library doesn't know. If a clip
    // is open twice, the last save wins. To keep what the other object saved, call ReloadSidecarFile after that save
    // has returned and before you change anything.
    // E_FAIL: the file can't be written, and the old one is as it was. Saving also fails while the old file has not
    // been read: on a clone before its metadata is read or anything is set, and after a "READ FAILURE" or an
    // "ALLOCATION FAILURE" until ReloadSidecarFile can read it.
    // Saves into one folder take turns: this call waits for an advisory lock (flock) on it, if it can be locked. Other
    // threads can use the clip meanwhile, except to reload or clone it.
    virtual HRESULT SaveSidecarFile() = 0;
    // Reads the file again and discards changes that were not saved. S_OK even if the file can't be read;
    // SidecarParseError tells.
    virtual HRESULT ReloadSidecarFile() = 0;
    // Creates the job that reads a frame; IZelkCallback::ReadComplete gets it. E_INVALIDARG: no such frame, or no
    // callback is set.
    virtual HRESULT CreateReadJob(uint64_t frame, IZelkJob** job) = 0;
    // Creates the job that exports a range of frames, with sound and metadata, as a new clip. Nothing may exist at its
    // path yet; a relative path counts from the working directory at this call. The export also fails if there is a
    // file with this name and a 2 behind it ("new.zelk2"): that would become the new clip's second card. An old
    // ".sidecar" beside the path is left as it is and overrides the exported settings when the new clip is opened.
    // Don't copy the source's there: what was changed on single frames may be lost or land on others.
    // The given settings are copied at this call; those of a frame apply to all frames, with its analog gain and
    // as-shot white balance. Pass null for those of the clip and its frames. Don't change these until the export has
    // ended, or colours may jump in the new clip: the clip's are read when the export begins, and those of each frame
    // when it is copied.
    // The new clip embeds at most one 3D LUT: the one in force or else, still disabled, the sidecar's or the embedded
    // one. An anamorphic override isn't exported. If the first frame of the range was dropped, the new clip begins with
    // the last one before it that wasn't. E_INVALIDARG: no path, no such range, or no callback is set.
    virtual HRESULT CreateTrimJob(CFStringRef path, uint64_t firstFrame, uint64_t frameCount,
        IZelkClipProcessingAttributes*, IZelkFrameProcessingAttributes*, IZelkJob** job) = 0;
    // A new object with the ratio in force.
    virtual HRESULT GetAnamorphicOverride(IZelkAnamorphicOverride**) = 0;
    // Opens the clip once more with another ratio; ZelkAnamorphicDefault keeps the one in force. The clone reads the
    // clip and the saved sidecar, so call SaveSidecarFile first: otherwise it has only some of the changes.
    // E_INVALIDARG: `anamorphic` is null.
    virtual HRESULT CloneWithAnamorphicOverride(IZelkAnamorphicOverride* anamorphic, IZelkClip** clip) = 0;

protected:
    ~IZelkClip() = default;
};

// Reads frames into the caller's own memory.
struct IZelkClipEx : IUnknown {
    static constexpr REFIID id = zelk::iid("D260C7D0-93BD-4D68-B600-93B4CAB7F870");
    // The buffer size in bytes that is enough for every frame of the clip.
    virtual HRESULT GetMaxRawFrameBufferSize(uint32_t*) = 0;
    // The buffer size in bytes for one frame. E_FAIL: there is no such frame, or it was dropped.
    virtual HRESULT GetRawFrameBufferSize(uint64_t frame, uint32_t* size) = 0;
    // Does the same as IZelkClip::CreateReadJob with a buffer of the caller. The buffer must start on a page and have
    // whole pages, at least as many as GetRawFrameBufferSize asks for. A buffer of 4,608 bytes gets the header alone:
    // such a frame has its metadata and sizes but can't be developed. The buffer also holds what lies around the frame
    // in the file, so compare pictures, not buffers.
    // The buffer is in use until the last job that was submitted for the frame completes, whatever the result. So you
    // may reuse it from ProcessComplete on (with a manual decoder, from DecodeComplete on), or from a ReadComplete
    // without S_OK. The frame then still has its metadata and sizes, but must not be developed any more: the job would
    // give a wrong picture with S_OK.
    virtual HRESULT CreateReadJobIntoBuffer(uint64_t frame, void* buffer, uint32_t size, IZelkJob** job) = 0;
    // The frame number at which the timecode begins. E_FAIL: the clip has no timecode.
    virtual HRESULT GetTimecodeInfo(uint32_t* startFrame, bool* dropFrame) = 0;

protected:
    ~IZelkClipEx() = default;
};

// The sizes in which the clip can be developed.
struct IZelkClipResolutions : IUnknown {
    static constexpr REFIID id = zelk::iid("3070805E-ABE3-498C-9D77-8C991B2B77E5");
    // The number of sizes: 4, or fewer for a clip that was recorded at a smaller scale.
    virtual HRESULT GetResolutionCount(uint32_t*) = 0;
    // Index 0 is the largest size; an index beyond the last gives the smallest.
    virtual HRESULT GetResolution(uint32_t index, uint32_t* width, uint32_t* height) = 0;
    // The size at a scale. Flipped scales have the same sizes as the plain ones. E_INVALIDARG: no such scale.
    virtual HRESULT GetResolutionForScale(ZelkResolutionScale scale, uint32_t* width, uint32_t* height) = 0;
    // The scale of the largest picture that fits into this size, or the eighth if none does; flipped if `flip` isn't 0.
    virtual HRESULT GetClosestScaleForResolution(
        uint32_t width, uint32_t height, uint32_t flip, ZelkResolutionScale* scale) = 0;

protected:
    ~IZelkClipResolutions() = default;
};

// The clip's first intact sound track, which is also the only one that an export copies. If it begins later than the
// picture, silence comes first. Without sound all numbers are 0. Frame f begins at sample f * sample rate / frame rate,
// rounded down. GetFrameRate rounds 24000 / 1001 and its like, which are called 23.976, 29.97, 47.952, 59.94 and
// 119.88, so calculate with the fraction, in integers: f * sample rate * 1001 / 24000. Read on after the last frame for
// the rest.
struct IZelkClipAudio : IUnknown {
    static constexpr REFIID id = zelk::iid("76D4ACED-E0D6-45BB-B547-56B7435B2A1D");
    // Always "pcml", which means little-endian signed integers. Unsigned and float samples are not converted, though,
    // and nothing tells them apart.
    virtual HRESULT GetAudioFormat(uint32_t*) = 0;
    // The bits of each sample. Samples are packed: 24 bits take 3 bytes.
    virtual HRESULT GetAudioBitDepth(uint32_t*) = 0;
    // The number of channels. Their samples are interleaved.
    virtual HRESULT GetAudioChannelCount(uint32_t*) = 0;
    // Samples a second.
    virtual HRESULT GetAudioSampleRate(uint32_t*) = 0;
    // The number of samples in each channel.
    virtual HRESULT GetAudioSampleCount(uint64_t*) = 0;
    // Reads as many samples as there are, up to `sampleCount` for each channel. In a damaged clip they may end before
    // GetAudioSampleCount, so stop when you get none. The last two pointers may be null. E_FAIL: the samples don't fit
    // into the buffer, or can't be read.
    virtual HRESULT ReadAudioSamples(uint64_t firstSample, void* buffer, uint32_t bufferSize, uint32_t sampleCount,
        uint32_t* samplesRead, uint32_t* bytesRead) = 0;

protected:
    ~IZelkClipAudio() = default;
};

// What the motion sensors measured; there may be no samples. Frame f begins at sample f * sample rate / sensor rate,
// rounded down. The frame's metadata has the exact sensor_rate, as a fraction.
struct IZelkClipMotionStream : IUnknown { // no identifier of its own
    // Samples a second.
    virtual HRESULT GetSampleRate(float*) = 0;
    // The number of samples in the whole clip.
    virtual HRESULT GetSampleCount(uint32_t*) = 0;
    // The number of floats in a sample: 3. The combined stream, whose samples can't be read, says 4.
    virtual HRESULT GetAxisCount(uint32_t*) = 0;
    // Reads a range of samples; from sample 0, a count of 0 stands for all. If they can't be read, `samplesRead` is 0.
    // E_INVALIDARG: the stream is empty, or the range isn't within it. E_NOTIMPL: this is the combined stream, which
    // only describes the other two.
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
// Describes both sensors together. It has no samples if their rates differ. If the rates are equal but the numbers of
// samples aren't, the clip doesn't have this interface.
struct IZelkClipMotionCombined : IZelkClipMotionStream {
    static constexpr REFIID id = zelk::iid("03449FD6-F99F-4083-9A4B-5BF527497F22");

protected:
    ~IZelkClipMotionCombined() = default;
};

// What the scales mean for this clip.
struct IZelkClipScaleInfo : IUnknown {
    static constexpr REFIID id = zelk::iid("F0BD457F-DF75-4A12-957A-D019FAE91E8A");
    // How many rows of the picture are decoded together.
    virtual HRESULT GetBlockHeight(ZelkResolutionScale scale, int32_t* rows) = 0;
    // The scale relative to the sensor's full size, as a clip may have been recorded at a smaller scale.
    virtual HRESULT GetEffectiveScale(ZelkResolutionScale scale, ZelkResolutionScale* effectiveScale) = 0;

protected:
    ~IZelkClipScaleInfo() = default;
};

// Shows pictures as OpenGL textures, which have 8 bits a channel. A helper serves one OpenGL context, which must be
// current in every call, the last Release included; in another one, the helper would overwrite and delete the caller's
// own textures. If the context is gone, release the helper while none is current. The last Release leaves no texture
// bound. QueryInterface with 2B0D350D-8C17-431F-88AD-1E7945DF2F9F gives the helper's device.
struct IZelkOpenGLInteropHelper : IUnknown { // no identifier
    // The format to develop pictures in: if they also have one size, they take turns in the same two textures. In any
    // other format each picture needs new textures.
    virtual HRESULT GetPreferredResourceFormat(ZelkResourceFormat*) = 0;
    // Puts a picture into a texture, which belongs to the helper and stays bound. It shows this picture until the next
    // call, or until the one after if that uses the same two textures. E_POINTER: also for a null image. E_FAIL: no
    // OpenGL context is current, or OpenGL can't take the picture.
    virtual HRESULT SetImage(IZelkProcessedImage* image, uint32_t* texture, uint32_t* target) = 0;

protected:
    ~IZelkOpenGLInteropHelper() = default;
};

// A device that a pipeline can run on. It owns a context and a command queue.
struct IZelkPipelineDevice : IUnknown { // no identifier
    // Chooses the best instruction set for the work that stays on the processor. An instruction set must be chosen
    // before SetFromPipelineDevice, except for devices of the processor.
    virtual HRESULT SetBestInstructionSet() = 0;
    // Chooses this instruction set. E_FAIL: there is no such set.
    virtual HRESULT SetInstructionSet(uint32_t instructionSet) = 0;
    // The instruction set. "neon" is the built-in one on every processor.
    virtual HRESULT GetInstructionSet(uint32_t*) = 0;
    // The device's number in its pipeline. Its place in the iterator may differ, as that begins with the default
    // device.
    virtual HRESULT GetIndex(uint32_t*) = 0;
    // A name by which users can choose.
    virtual HRESULT GetName(CFStringRef*) = 0;
    // The interop code that its iterator was created with.
    virtual HRESULT GetInterop(uint32_t*) = 0;
    // The pipeline and the device's two handles, which live as long as the device.
    virtual HRESULT GetPipeline(ZelkPipeline* pipeline, void** context, void** commandQueue) = 0;
    // The same as IZelkPipelineIterator::GetName.
    virtual HRESULT GetPipelineName(CFStringRef*) = 0;
    // Creates a helper, which keeps the device alive.
    virtual HRESULT GetOpenGLInteropHelper(IZelkOpenGLInteropHelper**) = 0;

protected:
    ~IZelkPipelineDevice() = default;
};

// The devices of a pipeline, the default one first.
struct IZelkPipelineDeviceIterator : IUnknown { // no identifier
    // The same as IZelkMetadataIterator::Next.
    virtual HRESULT Next() = 0;
    // The pipeline that the iterator was created for.
    virtual HRESULT GetPipeline(ZelkPipeline*) = 0;
    // The interop code that it was created with.
    virtual HRESULT GetInterop(uint32_t*) = 0;
    // Creates the device that the iterator stands on. E_FAIL: it is at the end, or the device can't be used.
    virtual HRESULT CreateDevice(IZelkPipelineDevice**) = 0;

protected:
    ~IZelkPipelineDeviceIterator() = default;
};

// The pipelines that work on this machine.
struct IZelkPipelineIterator : IUnknown {
    static constexpr REFIID id = zelk::iid("051ED792-3D9D-4ED0-BB1F-3873E08773CB");
    // The same as IZelkMetadataIterator::Next.
    virtual HRESULT Next() = 0;
    // "CPU", "Metal", "CUDA", "OpenCL", "Reference" or "Halide". E_FAIL at the end.
    virtual HRESULT GetName(CFStringRef*) = 0;
    // The interop code that the iterator was created with.
    virtual HRESULT GetInterop(uint32_t*) = 0;
    // The code for IZelkConfiguration::SetPipeline. E_FAIL at the end.
    virtual HRESULT GetPipeline(ZelkPipeline*) = 0;

protected:
    ~IZelkPipelineIterator() = default;
};

// Provides the buffers for pictures and exports, and for copies of 3D LUTs on a device. A caller may implement this
// interface and install it with SetResourceManager; it is then called from several threads. Like IZelkCallback, it
// never changes.
struct IZelkResourceManager : IUnknown {
    static constexpr REFIID id = zelk::iid("3C5C3C4A-812C-4AF0-99F0-06C6E197C189");
    // Allocates a buffer. Host memory needs ZelkResourceUsageHost and begins on a page. E_INVALIDARG: the type is
    // another pipeline's, or the size is 0. E_OUTOFMEMORY: there is no such memory.
    virtual HRESULT CreateResource(void* context, void* commandQueue, uint32_t size, ZelkResourceType type,
        ZelkResourceUsage usage, void** resource) = 0;
    // Frees a buffer; null is ignored. Release each buffer only once, with the handles and the type that it was created
    // with. E_INVALIDARG: it was created with others.
    virtual HRESULT ReleaseResource(void* context, void* commandQueue, void* resource, ZelkResourceType type) = 0;
    // Copies a buffer, between host and device in whole pages. E_INVALIDARG: wrong size, or the source's type is
    // another pipeline's; the destination's isn't checked. E_NOTIMPL: these types can't be copied to each other, or not
    // in the background.
    virtual HRESULT CopyResource(void* context, void* commandQueue, void* source, ZelkResourceType sourceType,
        void* destination, ZelkResourceType destinationType, uint32_t size, bool asynchronous) = 0;
    // The address at which the host sees a resource; null if it can't. E_INVALIDARG: the type is another pipeline's.
    virtual HRESULT GetResourceHostPointer(
        void* context, void* commandQueue, void* resource, ZelkResourceType type, void** pointer) = 0;

protected:
    ~IZelkResourceManager() = default;
};

// The caller implements this interface. Its operations must not throw. The codec has one thread that reports reads, one
// for pictures, one for exports and one for each preparation. Reports on a sidecar file come from the thread that reads
// or writes it, in the middle of the operation: until that returns, keep the objects that it works with. The library
// holds no lock meanwhile, so a callback may call anything but WaitForJobs. Objects and texts are lent for the length
// of the call; call AddRef to keep an object.
//
// This interface never changes, since programs that were built before would then be called in the wrong place. New
// operations get an interface of their own.
struct IZelkCallback : IUnknown {
    // A read has ended. `frame` is null unless the result is S_OK. E_UNEXPECTED: the frame was dropped from the
    // recording. E_OUTOFMEMORY: there is no room for it.
    virtual void ReadComplete(IZelkJob* job, HRESULT result, IZelkFrame* frame) = 0;
    // A manual decoder has decoded the planes of a frame.
    virtual void DecodeComplete(IZelkJob* job, HRESULT result) = 0;
    // A picture has been developed, or has failed. Pictures come in the order in which their jobs were submitted.
    // `image` is null unless the result is S_OK. S_OK also comes for a frame with damaged data; the damaged parts
    // of the picture are then wrong.
    virtual void ProcessComplete(IZelkJob* job, HRESULT result, IZelkProcessedImage* image) = 0;
    // How far an export is: from 0 towards 1, which it never reaches.
    virtual void TrimProgress(IZelkJob* job, float progress) = 0;
    // An export has ended. S_OK: the new clip is complete on the disk. E_FAIL: there is no new clip, mostly because it
    // can't be written or the clip is damaged.
    virtual void TrimComplete(IZelkJob* job, HRESULT result) = 0;
    // A key or value in the sidecar file was ignored. A known key with capitals or spaces is reported, too, but its
    // value is used. A 3D LUT with wrong data is dropped without a report. Line 0 means that the message is about no
    // line in particular.
    virtual void SidecarParseWarning(IZelkClip* clip, CFStringRef path, uint64_t line, CFStringRef message) = 0;
    // The whole sidecar file was refused, or a new one can't be created. If it can't be written, only SaveSidecarFile
    // tells.
    virtual void SidecarParseError(IZelkClip* clip, CFStringRef path, uint64_t line, CFStringRef message) = 0;
    // A preparation has ended. `userData` is the pointer that was given to PreparePipeline.
    virtual void PreparePipelineComplete(void* userData, HRESULT result) = 0;

protected:
    ~IZelkCallback() = default;
};

// Opens clips and owns all threads. Clips, frames, jobs and pictures keep their codec and its threads alive.
struct IZelkCodec : IUnknown {
    static constexpr REFIID id = zelk::iid("1B63C1B6-8104-459F-80ED-734FA020C3BD");
    // A clip from several cards needs their files beside it ("A001.zelk2"). Without the second, you get the first
    // card's frames alone; if only later ones are missing, it fails. E_INVALIDARG: no path. E_FAIL: the file is no
    // clip, is damaged or incomplete, or comes from a camera that isn't supported; the pipeline doesn't work here, or
    // its threads can't be started.
    virtual HRESULT OpenClip(CFStringRef path, IZelkClip** clip) = 0;
    // Does the same with another anamorphic ratio. Null stands for ZelkAnamorphicDefault, with which even a clip that
    // was recorded at 2x isn't squeezed unless SetAnamorphicFromMetadata is on.
    virtual HRESULT OpenClipWithAnamorphicOverride(
        CFStringRef path, IZelkAnamorphicOverride* anamorphic, IZelkClip** clip) = 0;
    // Sets the callback for jobs that are created from now on, and for reports of preparations and sidecars. The codec
    // releases the old one; null sets none.
    virtual HRESULT SetCallback(IZelkCallback*) = 0;
    // Sets up in the background what the first picture would otherwise wait for, then calls PreparePipelineComplete.
    // S_FALSE: this is already under way for these handles, and no further call will come. That ends only when
    // PreparePipelineComplete has returned, so don't try again inside it. E_INVALIDARG: this isn't the configured
    // pipeline.
    virtual HRESULT PreparePipeline(ZelkPipeline pipeline, void* context, void* commandQueue, void* userData) = 0;
    // Does the same for the device's pipeline and handles.
    virtual HRESULT PreparePipelineForDevice(IZelkPipelineDevice* device, void* userData) = 0;
    // Waits until there is no job object and no preparation left. Release your jobs first, submitted or not, or it
    // never returns. On the codec's own threads it fails at once with E_FAIL: in callbacks, and in the destructor of a
    // callback that is released with its last job.
    virtual HRESULT WaitForJobs() = 0;

protected:
    ~IZelkCodec() = default;
};

// Settings of the codec. The first OpenClip sets the pipeline up, even if the file is no clip, and so does the first
// preparation. Once that has succeeded, the pipeline can't be changed, and a new thread count, resource manager or
// instruction set has no effect.
struct IZelkConfiguration : IUnknown {
    static constexpr REFIID id = zelk::iid("020026C4-F2EC-453E-BC26-7F3B5A1E208D");
    // Chooses the pipeline; it is ZelkPipelineCpu at first. A device's context and command queue, here and wherever
    // else you pass them, must outlive the codec and its resource manager. A pipeline that is already chosen keeps its
    // handles. E_FAIL: the pipeline is unknown, or it is too late.
    virtual HRESULT SetPipeline(ZelkPipeline pipeline, void* context, void* commandQueue) = 0;
    // The pipeline with its handles. Pass null for what you don't need.
    virtual HRESULT GetPipeline(ZelkPipeline* pipeline, void** context, void** commandQueue) = 0;
    // Whether the pipeline is built in or its library can be loaded.
    virtual HRESULT IsPipelineSupported(ZelkPipeline pipeline, bool* supported) = 0;
    // Sets how many threads decode. 0 stands for one on each processor thread, which is also the most.
    virtual HRESULT SetCpuThreadCount(uint32_t count) = 0;
    // The count that was set. A null pointer gives E_INVALIDARG here, not E_POINTER.
    virtual HRESULT GetCpuThreadCount(uint32_t*) = 0;
    // The number of threads that the processor has.
    virtual HRESULT GetMaxCpuThreadCount(uint32_t*) = 0;
    // If on, as at first, a value that is changed on a frame holds from that frame to the next change; if off, for the
    // whole clip. This applies to clips that are opened afterwards.
    virtual HRESULT SetPerFrameTimeline(bool) = 0;
    // Whether SetPerFrameTimeline is on.
    virtual HRESULT GetPerFrameTimeline(bool*) = 0;
    // Takes over the pipeline, handles and instruction set of a device and keeps the device alive. As with SetPipeline,
    // a pipeline that is already chosen keeps its handles. E_FAIL: no instruction set was chosen for the device, or it
    // is too late.
    virtual HRESULT SetFromPipelineDevice(IZelkPipelineDevice*) = 0;
    // Whether SetAnamorphicFromMetadata is on.
    virtual HRESULT GetAnamorphicFromMetadata(bool*) = 0;
    // If on, a clip without an override follows the anamorphic ratio in its metadata. Off at first. Set it before you
    // open clips. If that metadata changes later, pictures and IZelkFrameSizes follow, but the clip's own sizes stay as
    // you first got them.
    virtual HRESULT SetAnamorphicFromMetadata(bool) = 0;

protected:
    ~IZelkConfiguration() = default;
};

// Further settings of the codec, to be made before the pipeline is set up (see IZelkConfiguration).
struct IZelkConfigurationAdvanced : IUnknown {
    static constexpr REFIID id = zelk::iid("ACE9078F-ABA0-4B26-A954-EDA108DADA5A");
    // The caller's manager or the library's own. One that was set too late is given, too, but isn't in use.
    virtual HRESULT GetResourceManager(IZelkResourceManager**) = 0;
    // Installs the caller's manager; null brings back the library's own.
    virtual HRESULT SetResourceManager(IZelkResourceManager*) = 0;
    // The same as IZelkPipelineDevice::GetInstructionSet.
    virtual HRESULT GetInstructionSet(uint32_t*) = 0;
    // Chooses the instruction set. E_FAIL: there is no such set.
    virtual HRESULT SetInstructionSet(uint32_t instructionSet) = 0;

protected:
    ~IZelkConfigurationAdvanced() = default;
};

// The ranges and lists of attributes for a type of camera, without a clip. E_INVALIDARG: no such camera or attribute.
struct IZelkConstants : IUnknown {
    static constexpr REFIID id = zelk::iid("DE64F929-93A1-45A9-BA69-166A7DEF9FB3");
    // The same as in IZelkClipProcessingAttributes, but `low` and `high` must be given.
    virtual HRESULT GetClipAttributeRange(
        CFStringRef cameraType, ZelkClipAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly) = 0;
    // The same as in IZelkClipProcessingAttributes.
    virtual HRESULT GetClipAttributeList(
        CFStringRef cameraType, ZelkClipAttribute attribute, VARIANT* values, uint32_t* count, bool* readOnly) = 0;
    // The same as in IZelkFrameProcessingAttributes, but `low` and `high` must be given.
    virtual HRESULT GetFrameAttributeRange(
        CFStringRef cameraType, ZelkFrameAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly) = 0;
    // The same as in IZelkFrameProcessingAttributes, at an analog gain of 1.
    virtual HRESULT GetFrameAttributeList(
        CFStringRef cameraType, ZelkFrameAttribute attribute, VARIANT* values, uint32_t* count, bool* readOnly) = 0;
    // The same as in IZelkClipProcessingAttributes, at this analog gain; also read-only if the gain isn't constant.
    virtual HRESULT GetIsoList(CFStringRef cameraType, uint32_t gainIsConstant, uint32_t* values, uint32_t* count,
        bool* readOnly, float analogGain) = 0;

protected:
    ~IZelkConstants() = default;
};

// Decodes and develops a frame in two jobs, in buffers of the caller. Those of the decoded planes and of the picture
// must begin at a multiple of 32 bytes. Keep the buffers and the state until the job has completed.
struct IZelkManualDecoderCpu : IUnknown {
    static constexpr REFIID id = zelk::iid("278815A6-A3C1-47C7-A0A6-6754DEAE5E7A");
    // Writes into `state` all that the jobs need to know of the frame. Pass null for the settings of the clip or the
    // frame itself. E_INVALIDARG: the frame or the settings aren't objects of this library, or the state is too small.
    virtual HRESULT FillDecodeState(IZelkFrame* frame, IZelkClipProcessingAttributes*, IZelkFrameProcessingAttributes*,
        void* state, uint32_t stateSize) = 0;
    // The size of a state in bytes.
    virtual HRESULT GetDecodeStateSize(uint32_t*) = 0;
    // The size of the decoded planes in bytes. E_INVALIDARG: no state.
    virtual HRESULT GetDecodedBufferSize(const void* state, uint32_t* size) = 0;
    // The size of the picture's buffer in bytes. E_INVALIDARG: no state.
    virtual HRESULT GetProcessedBufferSize(const void* state, uint32_t* size) = 0;
    // The size of the 3D LUT in bytes; 0 if there is none. E_INVALIDARG: no state.
    virtual HRESULT GetPost3DLutBufferSize(const void* state, uint32_t* size) = 0;
    // Creates the job that decodes the frame and ends with IZelkCallback::DecodeComplete. The bitstream is the buffer
    // that the frame was read into (see CreateReadJobIntoBuffer). E_INVALIDARG: a buffer is missing or misaligned, the
    // frame holds no more than its header, or no callback is set.
    virtual HRESULT CreateDecodeJob(void* state, void* bitstream, void* decoded, IZelkJob** job) = 0;
    // Creates the job that develops the decoded planes and ends with IZelkCallback::ProcessComplete. Submit it after
    // DecodeComplete: it doesn't wait for the planes, and the picture would be wrong despite S_OK. `lut` holds the
    // entries that IZelkPost3DLut::GetResourceCpu gives; it must be null if no 3D LUT is in force, and only then.
    // E_INVALIDARG: as for CreateDecodeJob.
    virtual HRESULT CreateProcessJob(void* state, void* decoded, void* processed, void* lut, IZelkJob** job) = 0;

protected:
    ~IZelkManualDecoderCpu() = default;
};

// Does the same with the second job on a device.
struct IZelkManualDecoderGpu : IUnknown {
    static constexpr REFIID id = zelk::iid("DBEC4C39-B4C2-4A65-AA8C-2B3C7F4777E3");
    // The same as in IZelkManualDecoderCpu. The state serves only this decoder's jobs.
    virtual HRESULT FillDecodeState(IZelkFrame* frame, IZelkClipProcessingAttributes*, IZelkFrameProcessingAttributes*,
        void* state, uint32_t stateSize) = 0;
    // The size of a state in bytes.
    virtual HRESULT GetDecodeStateSize(uint32_t*) = 0;
    // The size of the decoded planes in bytes.
    virtual HRESULT GetDecodedBufferSize(const void* state, uint32_t* size) = 0;
    // Always 0.
    virtual HRESULT GetWorkingBufferSize(const void* state, uint32_t* size) = 0;
    // The size of the picture's buffer in bytes.
    virtual HRESULT GetProcessedBufferSize(const void* state, uint32_t* size) = 0;
    // The size of the 3D LUT in bytes; 0 if there is none. E_INVALIDARG: no state.
    virtual HRESULT GetPost3DLutBufferSize(const void* state, uint32_t* size) = 0;
    // The same as in IZelkManualDecoderCpu, into host memory.
    virtual HRESULT CreateDecodeJob(void* state, void* bitstream, void* decoded, IZelkJob** job) = 0;
    // The same as in IZelkManualDecoderCpu, but all buffers are resources of the device; `working` is not used.
    // E_INVALIDARG: a buffer is missing, or the codec works on the processor.
    virtual HRESULT CreateProcessJob(void* context, void* commandQueue, void* state, void* decoded, void* working,
        void* processed, void* lut, IZelkJob** job) = 0;

protected:
    ~IZelkManualDecoderGpu() = default;
};

// The tone curve behind the gamma "Corvantine Custom".
struct IZelkToneCurve : IUnknown {
    static constexpr REFIID id = zelk::iid("7E40C13D-3575-46B5-B2B7-85DAE1EEFD77");
    // The values of "Corvantine Film", "Corvantine Extended Video" or "Corvantine Custom". For the last the white level
    // is 0, which makes everything black: choose another before you call EvaluateToneCurve or set it on a clip.
    // E_INVALIDARG: another gamma, no such camera or, for "Corvantine Extended Video" only, no such generation.
    virtual HRESULT GetToneCurve(CFStringRef cameraType, CFStringRef gamma, uint32_t generation, float* contrast,
        float* saturation, float* midpoint, float* highlights, float* shadows, float* blackLevel, float* whiteLevel,
        uint16_t* videoBlackLevel) = 0;
    // Fills the array with the curve, from the value for an input of 0 to that for 1. The input is a value in
    // "Corvantine Film". The curve leaves out saturation and video black level, though pictures have them.
    // E_INVALIDARG: `count` is 0, or there is no such camera or generation.
    virtual HRESULT EvaluateToneCurve(CFStringRef cameraType, uint32_t generation, uint16_t videoBlackLevel,
        float* values, uint32_t count, float contrast, float saturation, float midpoint, float highlights,
        float shadows, float blackLevel, float whiteLevel) = 0;

protected:
    ~IZelkToneCurve() = default;
};

// Creates codecs and lists what this machine offers.
struct IZelkFactory : IUnknown {
    static constexpr REFIID id = zelk::iid("B89CACB6-18E6-4394-80E9-14AC02C41292");
    // Creates a codec, which has threads of its own.
    virtual HRESULT CreateCodec(IZelkCodec**) = 0;
    // Lists the pipelines, and loads their libraries to see which work. Pass 0 for the interop code.
    virtual HRESULT CreatePipelineIterator(uint32_t interop, IZelkPipelineIterator** iterator) = 0;
    // Lists the devices of a pipeline. One that doesn't work here has none. Pass 0 for the interop code.
    virtual HRESULT CreatePipelineDeviceIterator(
        ZelkPipeline pipeline, uint32_t interop, IZelkPipelineDeviceIterator** iterator) = 0;
    // Creates an override, which is ZelkAnamorphicDefault until you set another ratio.
    virtual HRESULT CreateAnamorphicOverride(IZelkAnamorphicOverride**) = 0;

protected:
    ~IZelkFactory() = default;
};

#pragma GCC visibility push(default)
extern "C" {
// Returns the factory. It is the same one at every call, and the caller releases it each time. Returns null on a
// processor without the vector instructions that the library needs.
IZelkFactory* CreateCorvantineRawFactoryInstance();
// Makes a new value empty. What it held is not released.
HRESULT VariantInit(VARIANT* variant);
// Releases the string or array that the value owns and makes it empty. E_FAIL: its array is missing.
HRESULT VariantClear(VARIANT* variant);
// Creates an array of VariantTypeU8, U16, U32 or Float32 in one dimension, not initialised. Returns null for anything
// else.
SAFEARRAY* SafeArrayCreate(uint32_t elementType, uint32_t dimensionCount, const SafeArrayBound* bound);
// Frees an array that no value owns.
HRESULT SafeArrayDestroy(SAFEARRAY* array);
// The index of the first element, as an unsigned 32-bit number. E_INVALIDARG: the dimension is not 1.
HRESULT SafeArrayGetLBound(const SAFEARRAY* array, uint32_t dimension, int64_t* bound);
// The index of the last element, also unsigned: 4,294,967,295 for an empty array from 0.
HRESULT SafeArrayGetUBound(const SAFEARRAY* array, uint32_t dimension, int64_t* bound);
// The type of the elements.
HRESULT SafeArrayGetVartype(const SAFEARRAY* array, uint32_t* elementType);
// The elements; they stay where they are until the array is destroyed.
HRESULT SafeArrayAccessData(SAFEARRAY* array, void** data);
// Does nothing; callers need not call it.
HRESULT SafeArrayUnaccessData(SAFEARRAY* array);
}
#pragma GCC visibility pop
