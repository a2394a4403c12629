// The public interface: open raw camera clips, read and develop their frames, change their settings, export ranges.

#pragma once

#include <cstdint>

#pragma GCC visibility push(default)
extern "C" {
using CFStringRef = const struct CFStringObject*;
constexpr uint32_t kCFStringEncodingUTF8 = 0x08000100;
CFStringRef CFStringCreateWithCString(const void* allocator, const char* text, uint32_t encoding);
CFStringRef CFStringCreateCopy(const void* allocator, CFStringRef string);
bool CFStringGetCString(CFStringRef string, char* buffer, long bufferSize, uint32_t encoding);
long CFStringGetLength(CFStringRef string);
long CFStringGetMaximumSizeForEncoding(long length, uint32_t encoding);
void CFRelease(const void* object);
}
#pragma GCC visibility pop

using HRESULT = int32_t;
constexpr HRESULT S_OK = 0, S_FALSE = 1, E_NOTIMPL = HRESULT(0x80000001), E_OUTOFMEMORY = HRESULT(0x80000002),
                  E_INVALIDARG = HRESULT(0x80000003), E_NOINTERFACE = HRESULT(0x80000004),
                  E_POINTER = HRESULT(0x80000005), E_FAIL = HRESULT(0x80000008), E_UNEXPECTED = HRESULT(0x8000FFFF);

struct CFUUIDBytes {
    uint8_t bytes[16];
    bool operator==(const CFUUIDBytes&) const = default;
};
using REFIID = CFUUIDBytes; // by value, never a reference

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
    static constexpr REFIID id = iid("00000000-0000-0000-C000-000000000046");
    virtual HRESULT QueryInterface(REFIID, void** out) = 0;
    virtual uint32_t AddRef() = 0;
    virtual uint32_t Release() = 0;
};

struct IZelkMetadataIterator : IUnknown {
    static constexpr REFIID id = iid("F85AE78D-5DC2-40BC-8C1D-D0D805523ADA");
    virtual HRESULT Next() = 0;
    virtual HRESULT GetKey(CFStringRef*) = 0;
    virtual HRESULT GetData(VARIANT*) = 0;
};

struct IZelkMetadataAccess : IUnknown {
    static constexpr REFIID id = iid("70049056-E996-432A-8A4C-07A8640CF1E3");
    virtual HRESULT GetMetadataIterator(uint32_t filter, IZelkMetadataIterator** iterator) = 0;
    virtual HRESULT GetMetadata(CFStringRef key, VARIANT* value) = 0;
    virtual HRESULT SetMetadata(CFStringRef key, const VARIANT* value) = 0;
};

struct IZelkJob : IUnknown {
    static constexpr REFIID id = iid("34C05ACF-7118-45EA-8B71-887E0515395D");
    virtual HRESULT Submit() = 0;
    virtual HRESULT Abort() = 0;
    virtual HRESULT SetUserData(void* userData) = 0;
    virtual HRESULT GetUserData(void**) = 0;
};

struct IZelkProcessedImage : IUnknown {
    static constexpr REFIID id = iid("D87A0F72-A883-42BB-8488-0089411C5035");
    virtual HRESULT GetWidth(uint32_t*) = 0;
    virtual HRESULT GetHeight(uint32_t*) = 0;
    virtual HRESULT GetResource(void**) = 0;
    virtual HRESULT GetResourceType(uint32_t*) = 0;
    virtual HRESULT GetResourceFormat(uint32_t*) = 0;
    virtual HRESULT GetResourceSizeBytes(uint32_t*) = 0;
    virtual HRESULT GetResourceContextAndCommandQueue(void** context, void** commandQueue) = 0;
};

struct IZelkPost3DLut : IUnknown {
    static constexpr REFIID id = iid("86052BC4-0231-48C6-B3C8-C771112AAD68");
    virtual HRESULT GetName(CFStringRef*) = 0;
    virtual HRESULT GetTitle(CFStringRef*) = 0;
    virtual HRESULT GetSize(uint32_t*) = 0;
    virtual HRESULT GetResourceGpu(void* context, void* commandQueue, uint32_t* type, void** resource) = 0;
    virtual HRESULT GetResourceCpu(void**) = 0;
    virtual HRESULT GetResourceSizeBytes(uint32_t*) = 0;
    virtual HRESULT WriteCubeFile(CFStringRef path) = 0;
};

struct IZelkClipProcessingAttributes : IUnknown {
    static constexpr REFIID id = iid("1F53C8AE-2295-4C8E-B17F-5931F4F146AC");
    virtual HRESULT GetClipAttribute(uint32_t attribute, VARIANT* value) = 0;
    virtual HRESULT SetClipAttribute(uint32_t attribute, const VARIANT* value) = 0;
    virtual HRESULT GetClipAttributeRange(uint32_t attribute, VARIANT* low, VARIANT* high, bool* readOnly) = 0;
    virtual HRESULT GetClipAttributeList(uint32_t attribute, VARIANT* values, uint32_t* count, bool* readOnly) = 0;
    virtual HRESULT GetIsoList(uint32_t* values, uint32_t* count, bool* readOnly) = 0;
    virtual HRESULT GetPost3DLut(IZelkPost3DLut**) = 0;
};

struct IZelkFrameProcessingAttributes : IUnknown {
    static constexpr REFIID id = iid("5F7C5C0F-7138-445A-9D0D-6111B6409D17");
    virtual HRESULT GetFrameAttribute(uint32_t attribute, VARIANT* value) = 0;
    virtual HRESULT SetFrameAttribute(uint32_t attribute, const VARIANT* value) = 0;
    virtual HRESULT GetFrameAttributeRange(uint32_t attribute, VARIANT* low, VARIANT* high, bool* readOnly) = 0;
    virtual HRESULT GetFrameAttributeList(uint32_t attribute, VARIANT* values, uint32_t* count, bool* readOnly) = 0;
    virtual HRESULT GetIsoList(uint32_t* values, uint32_t* count, bool* readOnly) = 0;
};

struct IZelkFrame : IUnknown {
    static constexpr REFIID id = iid("A500B253-1808-4EF2-8692-D23C692404EA");
    virtual HRESULT GetFrameIndex(uint64_t*) = 0;
    virtual HRESULT GetTimecode(CFStringRef*) = 0;
    virtual HRESULT GetMetadataIterator(IZelkMetadataIterator**) = 0;
    virtual HRESULT GetMetadata(CFStringRef key, VARIANT* value) = 0;
    virtual HRESULT SetMetadata(CFStringRef key, const VARIANT* value) = 0;
    virtual HRESULT CloneProcessingAttributes(IZelkFrameProcessingAttributes**) = 0;
    virtual HRESULT SetResolutionScale(uint32_t scale) = 0;
    virtual HRESULT GetResolutionScale(uint32_t*) = 0;
    virtual HRESULT SetResourceFormat(uint32_t format) = 0;
    virtual HRESULT GetResourceFormat(uint32_t*) = 0;
    virtual HRESULT GetSensorRate(float*) = 0;
    virtual HRESULT CreateDecodeAndProcessJob(
        IZelkClipProcessingAttributes*, IZelkFrameProcessingAttributes*, IZelkJob** job) = 0;
};

struct IZelkFrameSizes : IUnknown {
    static constexpr REFIID id = iid("F8C6C374-D7FB-4BD3-AD0B-C533464FF450");
    virtual HRESULT GetBitstreamSize(uint32_t*) = 0;
    virtual HRESULT GetProcessedResolution(uint32_t* width, uint32_t* height) = 0;
};

struct IZelkAnamorphicOverride : IUnknown {
    static constexpr REFIID id = iid("82F9970A-BCBF-44EB-88E0-EE9E61A43598");
    virtual HRESULT GetOverride(uint32_t*) = 0;
    virtual HRESULT SetOverride(uint32_t anamorphic) = 0;
};

struct IZelkClip : IUnknown {
    static constexpr REFIID id = iid("D42D7932-CF36-4F9E-98A2-DCBB75D2697B");
    virtual HRESULT GetWidth(uint32_t*) = 0;
    virtual HRESULT GetHeight(uint32_t*) = 0;
    virtual HRESULT GetFrameRate(float*) = 0;
    virtual HRESULT GetFrameCount(uint64_t*) = 0;
    virtual HRESULT GetTimecodeForFrame(uint64_t frame, CFStringRef* timecode) = 0;
    virtual HRESULT GetMetadataIterator(IZelkMetadataIterator**) = 0;
    virtual HRESULT GetMetadata(CFStringRef key, VARIANT* value) = 0;
    virtual HRESULT SetMetadata(CFStringRef key, const VARIANT* value) = 0;
    virtual HRESULT GetCameraType(CFStringRef*) = 0;
    virtual HRESULT CloneProcessingAttributes(IZelkClipProcessingAttributes**) = 0;
    virtual HRESULT UnsupportedOperation1() = 0;
    virtual HRESULT UnsupportedOperation2() = 0;
    virtual HRESULT GetSidecarFileAttached(bool*) = 0;
    virtual HRESULT SaveSidecarFile() = 0;
    virtual HRESULT ReloadSidecarFile() = 0;
    virtual HRESULT CreateReadJob(uint64_t frame, IZelkJob** job) = 0;
    virtual HRESULT CreateTrimJob(CFStringRef path, uint64_t firstFrame, uint64_t frameCount,
        IZelkClipProcessingAttributes*, IZelkFrameProcessingAttributes*, IZelkJob** job) = 0;
    virtual HRESULT GetAnamorphicOverride(IZelkAnamorphicOverride**) = 0;
    virtual HRESULT CloneWithAnamorphicOverride(IZelkAnamorphicOverride* anamorphic, IZelkClip** clip) = 0;
};

struct IZelkClipEx : IUnknown {
    static constexpr REFIID id = iid("D260C7D0-93BD-4D68-B600-93B4CAB7F870");
    virtual HRESULT GetMaxRawFrameBufferSize(uint32_t*) = 0;
    virtual HRESULT GetRawFrameBufferSize(uint64_t frame, uint32_t* size) = 0;
    virtual HRESULT CreateReadJobIntoBuffer(uint64_t frame, void* buffer, uint32_t size, IZelkJob** job) = 0;
    virtual HRESULT GetTimecodeInfo(uint32_t* startFrame, bool* dropFrame) = 0;
};

struct IZelkClipResolutions : IUnknown {
    static constexpr REFIID id = iid("3070805E-ABE3-498C-9D77-8C991B2B77E5");
    virtual HRESULT GetResolutionCount(uint32_t*) = 0;
    virtual HRESULT GetResolution(uint32_t index, uint32_t* width, uint32_t* height) = 0;
    virtual HRESULT GetResolutionForScale(uint32_t scale, uint32_t* width, uint32_t* height) = 0;
    virtual HRESULT GetClosestScaleForResolution(uint32_t width, uint32_t height, uint32_t flip, uint32_t* scale) = 0;
};

struct IZelkClipAudio : IUnknown {
    static constexpr REFIID id = iid("76D4ACED-E0D6-45BB-B547-56B7435B2A1D");
    virtual HRESULT GetAudioFormat(uint32_t*) = 0;
    virtual HRESULT GetAudioBitDepth(uint32_t*) = 0;
    virtual HRESULT GetAudioChannelCount(uint32_t*) = 0;
    virtual HRESULT GetAudioSampleRate(uint32_t*) = 0;
    virtual HRESULT GetAudioSampleCount(uint64_t*) = 0;
    virtual HRESULT ReadAudioSamples(uint64_t firstSample, void* buffer, uint32_t bufferSize, uint32_t sampleCount,
        uint32_t* samplesRead, uint32_t* bytesRead) = 0;
};

struct IZelkClipMotionStream : IUnknown { // no identifier of its own
    virtual HRESULT GetSampleRate(float*) = 0;
    virtual HRESULT GetSampleCount(uint32_t*) = 0;
    virtual HRESULT GetAxisCount(uint32_t*) = 0;
    virtual HRESULT ReadSamples(uint64_t firstSample, uint32_t count, float* values, uint32_t* samplesRead) = 0;
};
struct IZelkClipGyroscope : IZelkClipMotionStream {
    static constexpr REFIID id = iid("00543A2C-FDED-4C79-A60C-A460415F0296");
};
struct IZelkClipAccelerometer : IZelkClipMotionStream {
    static constexpr REFIID id = iid("983AACBB-F469-40C9-AA81-345B0B7CCD05");
};
struct IZelkClipMotionCombined : IZelkClipMotionStream {
    static constexpr REFIID id = iid("03449FD6-F99F-4083-9A4B-5BF527497F22");
};

struct IZelkClipScaleInfo : IUnknown {
    static constexpr REFIID id = iid("F0BD457F-DF75-4A12-957A-D019FAE91E8A");
    virtual HRESULT GetBlockHeight(uint32_t scale, int32_t* rows) = 0;
    virtual HRESULT GetEffectiveScale(uint32_t scale, uint32_t* effectiveScale) = 0;
};

struct IZelkOpenGLInteropHelper : IUnknown { // no identifier; 2B0D350D-... gives its device
    virtual HRESULT GetPreferredResourceFormat(uint32_t*) = 0;
    virtual HRESULT SetImage(IZelkProcessedImage* image, uint32_t* texture, uint32_t* target) = 0;
};

struct IZelkPipelineDevice : IUnknown { // no identifier
    virtual HRESULT SetBestInstructionSet() = 0;
    virtual HRESULT SetInstructionSet(uint32_t instructionSet) = 0;
    virtual HRESULT GetInstructionSet(uint32_t*) = 0;
    virtual HRESULT GetIndex(uint32_t*) = 0;
    virtual HRESULT GetName(CFStringRef*) = 0;
    virtual HRESULT GetInterop(uint32_t*) = 0;
    virtual HRESULT GetPipeline(uint32_t* pipeline, void** context, void** commandQueue) = 0;
    virtual HRESULT GetPipelineName(CFStringRef*) = 0;
    virtual HRESULT GetOpenGLInteropHelper(IZelkOpenGLInteropHelper**) = 0;
};

struct IZelkPipelineDeviceIterator : IUnknown { // no identifier
    virtual HRESULT Next() = 0;
    virtual HRESULT GetPipeline(uint32_t*) = 0;
    virtual HRESULT GetInterop(uint32_t*) = 0;
    virtual HRESULT CreateDevice(IZelkPipelineDevice**) = 0;
};

struct IZelkPipelineIterator : IUnknown {
    static constexpr REFIID id = iid("051ED792-3D9D-4ED0-BB1F-3873E08773CB");
    virtual HRESULT Next() = 0;
    virtual HRESULT GetName(CFStringRef*) = 0;
    virtual HRESULT GetInterop(uint32_t*) = 0;
    virtual HRESULT GetPipeline(uint32_t*) = 0;
};

// A caller may implement this one and install it with SetResourceManager.
struct IZelkResourceManager : IUnknown {
    static constexpr REFIID id = iid("3C5C3C4A-812C-4AF0-99F0-06C6E197C189");
    virtual HRESULT CreateResource(
        void* context, void* commandQueue, uint32_t size, uint32_t type, uint32_t usage, void** resource) = 0;
    virtual HRESULT ReleaseResource(void* context, void* commandQueue, void* resource, uint32_t type) = 0;
    virtual HRESULT CopyResource(void* context, void* commandQueue, void* source, uint32_t sourceType,
        void* destination, uint32_t destinationType, uint32_t size, bool asynchronous) = 0;
    virtual HRESULT GetResourceHostPointer(
        void* context, void* commandQueue, void* resource, uint32_t type, void** pointer) = 0;
};

// Implemented by the caller. Every pointer is lent for the length of the call; AddRef keeps an object.
struct IZelkCallback : IUnknown {
    virtual void ReadComplete(IZelkJob* job, HRESULT result, IZelkFrame* frame) = 0;
    virtual void DecodeComplete(IZelkJob* job, HRESULT result) = 0;
    virtual void ProcessComplete(IZelkJob* job, HRESULT result, IZelkProcessedImage* image) = 0;
    virtual void TrimProgress(IZelkJob* job, float progress) = 0;
    virtual void TrimComplete(IZelkJob* job, HRESULT result) = 0;
    virtual void SidecarParseWarning(IZelkClip* clip, CFStringRef path, uint64_t line, CFStringRef message) = 0;
    virtual void SidecarParseError(IZelkClip* clip, CFStringRef path, uint64_t line, CFStringRef message) = 0;
    virtual void PreparePipelineComplete(void* userData, HRESULT result) = 0;
};

struct IZelkCodec : IUnknown {
    static constexpr REFIID id = iid("1B63C1B6-8104-459F-80ED-734FA020C3BD");
    virtual HRESULT OpenClip(CFStringRef path, IZelkClip** clip) = 0;
    virtual HRESULT OpenClipWithAnamorphicOverride(
        CFStringRef path, IZelkAnamorphicOverride* anamorphic, IZelkClip** clip) = 0;
    virtual HRESULT SetCallback(IZelkCallback*) = 0;
    virtual HRESULT PreparePipeline(uint32_t pipeline, void* context, void* commandQueue, void* userData) = 0;
    virtual HRESULT PreparePipelineForDevice(IZelkPipelineDevice* device, void* userData) = 0;
    virtual HRESULT WaitForJobs() = 0;
};

struct IZelkConfiguration : IUnknown {
    static constexpr REFIID id = iid("020026C4-F2EC-453E-BC26-7F3B5A1E208D");
    virtual HRESULT SetPipeline(uint32_t pipeline, void* context, void* commandQueue) = 0;
    virtual HRESULT GetPipeline(uint32_t* pipeline, void** context, void** commandQueue) = 0;
    virtual HRESULT IsPipelineSupported(uint32_t pipeline, bool* supported) = 0;
    virtual HRESULT SetCpuThreadCount(uint32_t count) = 0;
    virtual HRESULT GetCpuThreadCount(uint32_t*) = 0;
    virtual HRESULT GetMaxCpuThreadCount(uint32_t*) = 0;
    virtual HRESULT SetPerFrameTimeline(bool) = 0;
    virtual HRESULT GetPerFrameTimeline(bool*) = 0;
    virtual HRESULT SetFromPipelineDevice(IZelkPipelineDevice*) = 0;
    virtual HRESULT GetAnamorphicFromMetadata(bool*) = 0;
    virtual HRESULT SetAnamorphicFromMetadata(bool) = 0;
};

struct IZelkConfigurationAdvanced : IUnknown {
    static constexpr REFIID id = iid("ACE9078F-ABA0-4B26-A954-EDA108DADA5A");
    virtual HRESULT GetResourceManager(IZelkResourceManager**) = 0;
    virtual HRESULT SetResourceManager(IZelkResourceManager*) = 0;
    virtual HRESULT GetInstructionSet(uint32_t*) = 0;
    virtual HRESULT SetInstructionSet(uint32_t instructionSet) = 0;
};

struct IZelkConstants : IUnknown {
    static constexpr REFIID id = iid("DE64F929-93A1-45A9-BA69-166A7DEF9FB3");
    virtual HRESULT GetClipAttributeRange(
        CFStringRef cameraType, uint32_t attribute, VARIANT* low, VARIANT* high, bool* readOnly) = 0;
    virtual HRESULT GetClipAttributeList(
        CFStringRef cameraType, uint32_t attribute, VARIANT* values, uint32_t* count, bool* readOnly) = 0;
    virtual HRESULT GetFrameAttributeRange(
        CFStringRef cameraType, uint32_t attribute, VARIANT* low, VARIANT* high, bool* readOnly) = 0;
    virtual HRESULT GetFrameAttributeList(
        CFStringRef cameraType, uint32_t attribute, VARIANT* values, uint32_t* count, bool* readOnly) = 0;
    virtual HRESULT GetIsoList(CFStringRef cameraType, uint32_t gainIsConstant, uint32_t* values, uint32_t* count,
        bool* readOnly, float analogGain) = 0;
};

struct IZelkManualDecoderCpu : IUnknown {
    static constexpr REFIID id = iid("278815A6-A3C1-47C7-A0A6-6754DEAE5E7A");
    virtual HRESULT FillDecodeState(IZelkFrame* frame, IZelkClipProcessingAttributes*, IZelkFrameProcessingAttributes*,
        void* state, uint32_t stateSize) = 0;
    virtual HRESULT GetDecodeStateSize(uint32_t*) = 0;
    virtual HRESULT GetDecodedBufferSize(const void* state, uint32_t* size) = 0;
    virtual HRESULT GetProcessedBufferSize(const void* state, uint32_t* size) = 0;
    virtual HRESULT GetPost3DLutBufferSize(const void* state, uint32_t* size) = 0;
    virtual HRESULT CreateDecodeJob(void* state, void* bitstream, void* decoded, IZelkJob** job) = 0;
    virtual HRESULT CreateProcessJob(void* state, void* decoded, void* processed, void* lut, IZelkJob** job) = 0;
};

struct IZelkManualDecoderGpu : IUnknown {
    static constexpr REFIID id = iid("DBEC4C39-B4C2-4A65-AA8C-2B3C7F4777E3");
    virtual HRESULT FillDecodeState(IZelkFrame* frame, IZelkClipProcessingAttributes*, IZelkFrameProcessingAttributes*,
        void* state, uint32_t stateSize) = 0;
    virtual HRESULT GetDecodeStateSize(uint32_t*) = 0;
    virtual HRESULT GetDecodedBufferSize(const void* state, uint32_t* size) = 0;
    virtual HRESULT GetWorkingBufferSize(const void* state, uint32_t* size) = 0;
    virtual HRESULT GetProcessedBufferSize(const void* state, uint32_t* size) = 0;
    virtual HRESULT GetPost3DLutBufferSize(const void* state, uint32_t* size) = 0;
    virtual HRESULT CreateDecodeJob(void* state, void* bitstream, void* decoded, IZelkJob** job) = 0;
    virtual HRESULT CreateProcessJob(void* context, void* commandQueue, void* state, void* decoded, void* working,
        void* processed, void* lut, IZelkJob** job) = 0;
};

struct IZelkToneCurve : IUnknown {
    static constexpr REFIID id = iid("7E40C13D-3575-46B5-B2B7-85DAE1EEFD77");
    virtual HRESULT GetToneCurve(CFStringRef cameraType, CFStringRef gamma, uint32_t generation, float* contrast,
        float* saturation, float* midpoint, float* highlights, float* shadows, float* blackLevel, float* whiteLevel,
        uint16_t* videoBlackLevel) = 0;
    virtual HRESULT EvaluateToneCurve(CFStringRef cameraType, uint32_t generation, uint16_t videoBlackLevel,
        float* values, uint32_t count, float contrast, float saturation, float midpoint, float highlights,
        float shadows, float blackLevel, float whiteLevel) = 0;
};

struct IZelkFactory : IUnknown {
    static constexpr REFIID id = iid("B89CACB6-18E6-4394-80E9-14AC02C41292");
    virtual HRESULT CreateCodec(IZelkCodec**) = 0;
    virtual HRESULT CreatePipelineIterator(uint32_t interop, IZelkPipelineIterator** iterator) = 0;
    virtual HRESULT CreatePipelineDeviceIterator(
        uint32_t pipeline, uint32_t interop, IZelkPipelineDeviceIterator** iterator) = 0;
    virtual HRESULT CreateAnamorphicOverride(IZelkAnamorphicOverride**) = 0;
};

#pragma GCC visibility push(default)
extern "C" {
IZelkFactory* CreateCorvantineRawFactoryInstance();
HRESULT VariantInit(VARIANT* variant);
HRESULT VariantClear(VARIANT* variant);
SAFEARRAY* SafeArrayCreate(uint32_t elementType, uint32_t dimensionCount, const SafeArrayBound* bound);
HRESULT SafeArrayDestroy(SAFEARRAY* array);
HRESULT SafeArrayGetLBound(const SAFEARRAY* array, uint32_t dimension, int64_t* bound);
HRESULT SafeArrayGetUBound(const SAFEARRAY* array, uint32_t dimension, int64_t* bound);
HRESULT SafeArrayGetVartype(const SAFEARRAY* array, uint32_t* elementType);
HRESULT SafeArrayAccessData(SAFEARRAY* array, void** data);
HRESULT SafeArrayUnaccessData(SAFEARRAY* array);
}
#pragma GCC visibility pop
