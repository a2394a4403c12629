// The public operations open a session, which locks the clip's mutex. The functions behind them expect a session and
// must not open another, which would wait for ever.

#include "api/clip/clip.h"

#include "api/clip/anamorphic.h"
#include "api/clip/clip_attributes.h"
#include "api/clip/frame_attributes.h"
#include "api/clip/metadata_iterator.h"
#include "api/clip/read_job.h"
#include "api/clip/resolution_scale.h"
#include "api/clip/trim_job.h"
#include "api/codec.h"
#include "api/values/metadata_values.h"
#include "api/values/variant.h"
#include "platform/numbers.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <stdexcept>
#include <utility>

namespace zelk {
namespace {

using Key = ZelkMetadataKey;

// Some models aren't supported, although we have calibration data for them.
bool isSupportedCameraModel(uint32_t model)
{
    constexpr std::array<uint32_t, 6> refused = {0, 2, 19, 34, 35, 41};
    return std::ranges::count(refused, model) == 0;
}

// The four keys that together describe one table. makePost3DLut picks a set by the table's source
// and then reads both kinds in the same way.
struct LutKeys {
    Key name, title, size, data;
};
constexpr LutKeys embeddedLutKeys = {
    Key::Post3DLutEmbeddedName, Key::Post3DLutEmbeddedTitle, Key::Post3DLutEmbeddedSize, Key::Post3DLutEmbeddedData};
constexpr LutKeys sidecarLutKeys = {
    Key::Post3DLutSidecarName, Key::Post3DLutSidecarTitle, Key::Post3DLutSidecarSize, Key::Post3DLutSidecarData};

// Returns 0 for a frame without data, and for one that needs a larger buffer than a caller can give.
uint32_t bufferSizeFor(uint64_t sampleSize)
{
    // The zero test is needed because frameBufferSize adds a page even to an empty sample. Sizes
    // beyond 32 bits become 0 as well, since a truncated one would look like a small but valid
    // size. Callers of this function turn 0 into E_FAIL.
    const uint64_t size = sampleSize ? frameBufferSize(sampleSize) : 0;
    return size <= std::numeric_limits<uint32_t>::max() ? uint32_t(size) : 0;
}

// Returns zeros for a clip without sound.
CVNQTMovie::AudioTrackInfo soundOf(const ZelkMovieInfo& clip)
{
    return clip.audio ? clip.audio->info : CVNQTMovie::AudioTrackInfo{};
}

} // namespace

uint64_t frameBufferSize(uint64_t sampleSize)
{
    return inWholePages(sampleSize + roomAfterFrame) + systemPageSize();
}

void SidecarReports::reportWarning(std::string_view path, uint64_t line, std::string_view message)
{
    // The report is only stored, because it can arise while a lock is held, and a callback that
    // used the clip would then wait for ever. The strings are copied, as the list outlives the
    // views.
    list.push_back({&IZelkCallback::SidecarParseWarning, std::string(path), line, std::string(message)});
}

void SidecarReports::reportError(std::string_view path, uint64_t line, std::string_view message)
{
    list.push_back({&IZelkCallback::SidecarParseError, std::string(path), line, std::string(message)});
}

void SidecarReports::passOn(ZelkClip& clip) const
{
    const Ref keptClip(&clip); // a callback may release the last reference before the next one is called
    for (const SidecarReport& report : list) {
        // Each report has a guarded call of its own, so an exception from one doesn't keep the
        // others from being passed on.
        guarded([&] {
            clip.codec().reportSidecar(clip, report);
            return S_OK;
        });
    }
}

// The order matters. The reports and the replaced table are taken while the lock is held, and
// callbacks run only after it is released, so they may open sessions themselves. The old table is
// released at the end, also outside the lock. Nothing may use the clip after passOn, whose
// reference may have been the last.
ZelkClip::Session::~Session()
{
    const SidecarReports reports = std::exchange(clip.reports, {});
    const Ref<ZelkPost3DLut> replacedLut = std::move(clip.replacedLut);
    lock.unlock();
    reports.passOn(clip);
}

ZelkClip::ZelkClip(ZelkCodec& codec, std::string path, IZelkAnamorphicOverride* anamorphic, ZelkClip* source)
    : owner(&codec)
{
    // The override may be the caller's own object, so it is asked before any session is open.
    const auto overridden = overriddenAnamorphicMode(anamorphic);
    reader.open(path, &reports, codec.configuration().perFrameTimelineFlag());
    if (!isSupportedCameraModel(info().calibration.table->modelId)) {
        throw std::runtime_error("Invalid camera.");
    }
    // A clone starts with a copy of the source's settings and shares its tables instead of making
    // them again. If the source's block was stale, the copy is too, and is filled from this clip's
    // own reader at first use.
    if (source) {
        const Session session(*source);
        block = source->block;
        block.isInherited = true;
        blockIsValid = source->blockIsValid;
    } else {
        block.embeddedLut = makePost3DLut(embeddedLutMode);
        block.sidecarLut = makePost3DLut(sidecarLutMode);
    }
    // This comes after the copying, so that the new override replaces the source's mode. The flag
    // makes fillBlock keep the mode and ignore the one in the metadata.
    if (overridden) {
        block.anamorphicMode = *overridden;
        block.anamorphicOverridden = true;
    }
    const Session reportsNow(*this); // the clip is ready, so the caller now gets the sidecar's reports
}

// The codec answers for its own interface, and a processing block is a new copy. The other objects
// are members of the clip, so callers get a reference to the clip, which keeps the member alive.
HRESULT ZelkClip::queryFurther(REFIID id, void** out)
{
    if (id == IZelkCodec::id) return owner->QueryInterface(id, out);
    if (id == IID_ClipProcessingBlock) {
        return guarded([&] {
            *out = new ClipProcessingBlock(processingBlock());
            return S_OK;
        });
    }
    guarded([&] {
        if (id == IZelkClipGyroscope::id) {
            *out = static_cast<IZelkClipGyroscope*>(&gyroscope);
        } else if (id == IZelkClipAccelerometer::id) {
            *out = static_cast<IZelkClipAccelerometer*>(&accelerometer);
        } else if (id == IZelkClipMotionCombined::id) {
            motionStreamInfo({}); // throws when the two can't be described together
            *out = static_cast<IZelkClipMotionCombined*>(&motionCombined);
        } else if (id == IZelkClipScaleInfo::id) {
            const Session session(*this);
            // Made once and then kept, so pointers that were given out earlier stay valid. The
            // session keeps two threads from making it at the same time.
            if (!scaleInfo) scaleInfo.emplace(static_cast<IZelkClip&>(*this), firstFrameHeader());
            *out = static_cast<IZelkClipScaleInfo*>(&*scaleInfo);
        }
        return S_OK;
    });
    // An unknown id and an exception above both end here. The test works only if *out was null on
    // entry.
    if (!*out) return E_NOINTERFACE;
    AddRef();
    return S_OK;
}

// With a kind, describes that stream alone. Without one, it calls itself for both and describes
// them as one: different rates give an empty result, while equal rates with different counts, such
// as 1000 and 999, throw, and queryFurther then refuses the combined interface.
MotionStreamInfo ZelkClip::motionStreamInfo(std::optional<ZelkMotionDataKind> kind) const
{
    if (kind) return {reader.motionDataTimeScale(*kind), reader.motionDataSampleCount(*kind)};
    const MotionStreamInfo gyroscope = motionStreamInfo(ZelkMotionDataKind::Gyroscope);
    const MotionStreamInfo accelerometer = motionStreamInfo(ZelkMotionDataKind::Accelerometer);
    if (gyroscope.sampleRate != accelerometer.sampleRate) return {};
    if (gyroscope.sampleCount != accelerometer.sampleCount) {
        throw std::runtime_error("Mismatched gyroscope and accelerometer sample counts");
    }
    return gyroscope;
}

// Size, rate and time

HRESULT ZelkClip::GetWidth(uint32_t* width)
{
    return width ? GetResolution(0, width, nullptr) : E_POINTER;
}

HRESULT ZelkClip::GetHeight(uint32_t* height)
{
    return height ? GetResolution(0, nullptr, height) : E_POINTER;
}

// Rounds the rate to a multiple of 1 / 65536.
HRESULT ZelkClip::GetFrameRate(float* rate)
{
    const uint64_t duration = info().frameDuration;
    // Works in units of 1 / 65536 and rounds to the nearest: a time scale of 24000 with a duration
    // of 1001 gives 1571293, which is about 23.976. The shift needs 64 bits, since a time scale of
    // 65536 or more would overflow 32.
    const uint64_t partRate = ((uint64_t(info().videoTimeScale) << 16) + duration / 2) / duration;
    // The rate of one part is rounded before it is multiplied by the number of parts. The lower
    // limit of 1 keeps the result above zero.
    return give(float(std::max<uint64_t>(partRate * info().partCount, 1)) / 65536, rate);
}

HRESULT ZelkClip::GetFrameCount(uint64_t* count)
{
    return give(frameCount(), count);
}

HRESULT ZelkClip::GetTimecodeForFrame(uint64_t frame, CFStringRef* timecode)
{
    if (!timecode) return E_POINTER;
    if (frame >= frameCount()) return E_INVALIDARG;
    // A clip without timecode gives E_UNEXPECTED here but E_FAIL in GetTimecodeInfo.
    if (!info().hasTimecode) return E_UNEXPECTED;
    return guarded([&] { return giveString(reader.formatTimecode(frame), timecode); });
}

HRESULT ZelkClip::GetTimecodeInfo(uint32_t* startFrame, bool* dropFrame)
{
    if (!startFrame || !dropFrame) return E_POINTER;
    if (!info().hasTimecode) return E_FAIL;
    *startFrame = info().timecode.startFrame;
    *dropFrame = info().timecode.dropFrame;
    return S_OK;
}

// Returns the header of the first frame that was recorded. Frames before it may have been dropped.
ZelkFrameHeader ZelkClip::firstFrameHeader()
{
    // Asking for frame 0 in this way gives the number of the frame that is really there, which is
    // then the one to read.
    const uint64_t first = reader.getFrameSampleInfo(0, acceptDroppedFrame).frame;
    std::vector<uint8_t> bytes(frameHeaderSize);
    reader.readFrame(first, nullptr, bytes, convertedFrameHeader);
    ZelkFrameHeader header;
    // The bytes are copied into the header, as a byte vector can't simply be read as another type.
    // frameHeaderSize must be no smaller than the struct.
    std::memcpy(&header, bytes.data(), sizeof header);
    return header;
}

// Expects a session. The list is built at first use, because that takes reading a frame from the
// file, and is then kept.
const std::vector<Resolution>& ZelkClip::buildResolutionList()
{
    if (resolutions.empty()) {
        const ClipProcessingBlock& settings = initProcessingBlock();
        resolutions = resolutionsOf(firstFrameHeader(), settings.cropRect, settings.anamorphicMode);
    }
    return resolutions;
}

HRESULT ZelkClip::GetResolutionCount(uint32_t* count)
{
    if (!count) return E_POINTER;
    return withReader([&] {
        *count = uint32_t(buildResolutionList().size());
        return S_OK;
    });
}

HRESULT ZelkClip::GetResolution(uint32_t index, uint32_t* width, uint32_t* height)
{
    return withReader([&] {
        const auto& list = buildResolutionList();
        // An index past the end gives the last entry: with four entries, 9 is treated as 3. The
        // list must have at least one entry.
        const Resolution& resolution = list[std::min<size_t>(index, list.size() - 1)];
        if (width) *width = resolution.width;
        if (height) *height = resolution.height;
        return S_OK;
    });
}

HRESULT ZelkClip::GetResolutionForScale(ZelkResolutionScale scale, uint32_t* width, uint32_t* height)
{
    const auto [index, flip] = resolutionScaleToIndex(scale);
    // Converting there and back tests the scale. A value that doesn't return unchanged isn't one
    // that the two functions know, and is refused before any size is looked up.
    return indexToResolutionScale(index, flip) == scale ? GetResolution(index, width, height) : E_INVALIDARG;
}

HRESULT ZelkClip::GetClosestScaleForResolution(
    uint32_t width, uint32_t height, uint32_t flip, ZelkResolutionScale* scale)
{
    if (!scale) return E_POINTER;
    return withReader([&] {
        const auto& list = buildResolutionList();
        const auto fits = [&](const Resolution& size) { return size.width <= width && size.height <= height; };
        // Takes the first entry, in list order, that exceeds neither limit. If the list began with
        // 8192 x 4320 and 4096 x 2160, a request for 5000 x 3000 would give index 1. When nothing
        // fits, index 3 is used.
        const auto found = std::find_if(list.begin(), list.end(), fits);
        const uint32_t index = found == list.end() ? 3 : uint32_t(found - list.begin());
        *scale = indexToResolutionScale(index, flip != 0);
        return S_OK;
    });
}

// Metadata and sidecar

HRESULT ZelkClip::GetMetadataIterator(IZelkMetadataIterator** iterator)
{
    return GetMetadataIterator(publicKeys, iterator);
}

HRESULT ZelkClip::GetMetadataIterator(uint32_t filter, IZelkMetadataIterator** iterator)
{
    return giveObject(iterator, [&] { return new ZelkClipMetadataIterator(*this, filter); });
}

HRESULT ZelkClip::GetMetadata(CFStringRef name, VARIANT* value)
{
    if (!name) return E_INVALIDARG;
    if (!value) return E_POINTER;
    return withReader([&]() -> HRESULT {
        const ZelkMetadataKeyInfo* const key = findClipMetadataKey(cfStringToString(name));
        // A name that isn't known and a key that this clip has no value for give the same error.
        if (!key || !reader.hasMetadata(key->key)) return E_INVALIDARG;
        return metadataValueToVariant(key->valueType, reader.metadata(key->key), *value);
    });
}

// Unlike SetClipAttribute, this lets a null value through, and writeClipAttribute then hands the
// sidecar an empty entry.
HRESULT ZelkClip::SetMetadata(CFStringRef name, const VARIANT* value)
{
    if (!name) return E_INVALIDARG;
    return withReader([&]() -> HRESULT {
        const ZelkMetadataKeyInfo* const key = findClipMetadataKey(cfStringToString(name));
        if (!key || !key->sidecarWritable) return E_INVALIDARG;
        return writeClipAttribute(key->key, value);
    });
}

// Expects a session. The value is converted and checked before anything is stored, so a refused
// value leaves both the sidecar and the processing block as they were.
HRESULT ZelkClip::writeClipAttribute(Key key, const VARIANT* value)
{
    MetadataEntry entry;
    if (value) {
        HRESULT result = variantToMetadataValue(clipMetadataKeyInfo(key).valueType, *value, entry);
        if (result == S_OK) result = validateClipAttribute(key, entry);
        if (result != S_OK) return result;
    }
    if (!reader.sidecar().setClipValue(key, std::move(entry))) return E_FAIL;
    blockIsValid = false;
    const LutKeys& lut = sidecarLutKeys;
    // fillBlock only carries the tables over, so a change to one of their four parts must renew
    // the table here.
    if (key != lut.name && key != lut.title && key != lut.size && key != lut.data) return S_OK;
    renewSidecarLut();
    // S_FALSE means that the value was stored but the parts don't make a table yet, as when a
    // caller has set the name and has still to set title, size and data.
    return block.sidecarLut ? S_OK : S_FALSE;
}

// Checks the values for which callers get E_INVALIDARG. The sidecar checks all others, and callers get E_FAIL when it
// refuses one.
HRESULT ZelkClip::validateClipAttribute(Key key, const MetadataEntry& entry)
{
    switch (key) {
    case Key::ToneCurveContrast:
    case Key::ToneCurveSaturation:
    case Key::ToneCurveMidpoint:
    case Key::ToneCurveHighlights:
    case Key::ToneCurveShadows:
    case Key::ToneCurveVideoBlackLevel:
    case Key::GamutCompressionEnable:
    case Key::ViewingGamma:
    case Key::ViewingGamut:
    case Key::ViewingCvngen:
        return clipMetadataKeyInfo(key).validator(info().calibration, entry) ? S_OK : E_INVALIDARG;
    case Key::Post3DLutMode:
        // This may use the block even when it is stale, because its tables are renewed apart from
        // the other settings.
        return block.namesAbsentLut(entry.data) ? E_INVALIDARG : S_OK;
    default:
        return S_OK;
    }
}

HRESULT ZelkClip::GetCameraType(CFStringRef* cameraType)
{
    return giveString(info().cameraType, cameraType);
}

HRESULT ZelkClip::GetSidecarFileAttached(bool* attached)
{
    if (!attached) return E_POINTER;
    return withReader([&] {
        *attached = reader.sidecarAsItIs().status() == ZelkSidecarReadStatus::Success;
        return S_OK;
    });
}

// Saves a copy, so that the clip can be used while the disk is writing. Calls take turns from before they copy, so that
// the values of the last one remain.
HRESULT ZelkClip::SaveSidecarFile()
{
    // The copy reports to a list of its own, since the clip's list belongs to sessions and none is
    // open while the file is written.
    SidecarReports saveReports;
    const HRESULT result = guarded([&] {
        const std::lock_guard turn(saving);
        // The temporary session ends with this statement, so the clip is already unlocked when the
        // copy is saved.
        ZelkSidecarFile copy = Session(*this)->sidecarAsItIs();
        copy.reportTo(saveReports);
        return copy.save() ? S_OK : E_FAIL;
    });
    // The turn has ended by now, so a callback may save again without waiting for itself.
    saveReports.passOn(*this);
    return result;
}

// Waits for a save that is under way, since it would replace the file with other values than we read. The next save
// can't copy the old values, because it waits for the session. We mustn't hold up saves any longer: when the session
// ends, the caller's callback may save.
HRESULT ZelkClip::ReloadSidecarFile()
{
    return guarded([&] {
        std::unique_lock turn(saving);
        const Session session(*this);
        turn.unlock();
        reader.sidecarAsItIs().load();
        blockIsValid = false;
        renewSidecarLut();
        return S_OK;
    });
}

// Processing settings

ClipProcessingBlock ZelkClip::processingBlock()
{
    // The caller gets a copy, which can be used after the session has ended. Code that already has
    // a session must call initProcessingBlock instead.
    const Session session(*this);
    return initProcessingBlock();
}

const ClipProcessingBlock& ZelkClip::initProcessingBlock()
{
    if (!blockIsValid) fillBlock();
    return block;
}

// Expects a session. Everything is gathered in a fresh block that replaces the old one at the end.
// If reading throws, the old block stays, still marked as stale, and the next use tries again.
void ZelkClip::fillBlock()
{
    ClipProcessingBlock fresh;
    fresh.calibration = info().calibration;
    fresh.analogGain = info().analogGain;
    fresh.analogGainIsConstant = info().analogGainIsConstant;
    // The default crop leaves out 16 pixels at the left and top and rounds the width down to a
    // multiple of 32: a picture of 4100 x 2160 gives 4064 x 2128. Metadata may replace it below.
    fresh.cropRect = {16, 16, (info().video.width - 32) & ~31u, info().video.height - 32};
    // These four don't come from the attribute loop. The tables are costly to make and are renewed
    // elsewhere, and the mode may be a caller's override.
    fresh.embeddedLut = block.embeddedLut;
    fresh.sidecarLut = block.sidecarLut;
    fresh.anamorphicMode = block.anamorphicMode;
    fresh.anamorphicOverridden = block.anamorphicOverridden;

    const auto readPair = [&](Key key, uint32_t& first, uint32_t& second) {
        const MetadataEntry entry = reader.metadata(key);
        // A missing entry keeps the default, so a clip may set the crop's origin without its size,
        // or the reverse.
        if (entry.isNull) return;
        const auto pair = entry.as<std::array<float, 2>>();
        first = truncateToInteger<uint32_t>(pair[0]);
        second = truncateToInteger<uint32_t>(pair[1]);
    };
    readPair(Key::CropOrigin, fresh.cropRect.x, fresh.cropRect.y);
    readPair(Key::CropSize, fresh.cropRect.width, fresh.cropRect.height);
    for (const ClipAttributeInfo& attribute : clipAttributeInfo()) {
        const MetadataEntry entry = attribute.isSetting() ? reader.metadata(attribute.key) : MetadataEntry();
        if (!entry.isNull) attribute.fromMetadata(fresh, entry);
    }
    // Metadata decides the mode only if the codec is configured so and no caller has overridden
    // it. When it is disabled, or its name is unknown, the mode is 0, the first of
    // anamorphicSettings.
    if (owner->configuration().anamorphicFromMetadataFlag() && !fresh.anamorphicOverridden) {
        const bool isEnabled = reader.metadata(Key::AnamorphicEnable).as<uint16_t>() != 0;
        fresh.anamorphicMode =
            isEnabled ? anamorphicModeFromName(reader.metadata(Key::Anamorphic).data).value_or(0) : 0;
    }
    block = std::move(fresh);
    blockIsValid = true;
}

// Returns null unless all four parts are there and fit together.
Ref<ZelkPost3DLut> ZelkClip::makePost3DLut(LutMode source)
{
    const LutKeys& keys = source == embeddedLutMode ? embeddedLutKeys : sidecarLutKeys;
    const MetadataEntry name = reader.metadata(keys.name);
    const MetadataEntry title = reader.metadata(keys.title);
    const MetadataEntry size = reader.metadata(keys.size);
    if (name.isNull || title.isNull || size.isNull) return nullptr;
    const MetadataEntry data = reader.metadata(keys.data);
    // The data must consist of whole floats: 10 bytes, for example, are refused.
    if (data.isNull || data.data.size() % sizeof(float) != 0) return nullptr;
    std::vector<float> floats(data.data.size() / sizeof(float));
    // The bytes are copied into a vector of floats because the metadata's own storage need not be
    // aligned for them.
    std::ranges::copy(data.data, reinterpret_cast<char*>(floats.data()));
    return ZelkPost3DLut::make(owner->heldPipeline(), name.data, title.data, size.as<uint16_t>(),
        Ref<SharedFloatBuffer>::take(new SharedFloatBuffer(floats)));
}

// The old table is of no more use, even if there is no memory for a new one.
void ZelkClip::renewSidecarLut()
{
    // The old table moves to replacedLut, which the session releases after unlocking. Because it
    // moves first, the block holds no table if making the new one throws.
    replacedLut = std::move(block.sidecarLut);
    block.sidecarLut = makePost3DLut(sidecarLutMode);
}

HRESULT ZelkClip::CloneProcessingAttributes(IZelkClipProcessingAttributes** attributes)
{
    return giveObject(
        attributes, [&] { return new ZelkClipProcessingAttributes(processingBlock(), owner->heldPipeline()); });
}

HRESULT ZelkClip::GetClipAttribute(ZelkClipAttribute attribute, VARIANT* value)
{
    return guarded([&] { return getClipAttribute(processingBlock(), attribute, value); });
}

HRESULT ZelkClip::SetClipAttribute(ZelkClipAttribute attribute, const VARIANT* value)
{
    const ClipAttributeInfo* const row = findWritableClipAttribute(attribute);
    // The attribute must be writable and the camera must support its key. Both are checked before
    // the clip is locked.
    if (!value || !row || !isKeySupportedByCamera(info().calibration, row->key)) return E_INVALIDARG;
    return withReader([&] { return writeClipAttribute(row->key, value); });
}

HRESULT ZelkClip::GetClipAttributeRange(ZelkClipAttribute attribute, VARIANT* low, VARIANT* high, bool* readOnly)
{
    return getClipAttributeRange(info().calibration, attribute, low, high, readOnly);
}

HRESULT ZelkClip::GetClipAttributeList(ZelkClipAttribute attribute, VARIANT* values, uint32_t* count, bool* readOnly)
{
    return guarded([&] { return getClipAttributeList(info().calibration, attribute, values, count, readOnly); });
}

HRESULT ZelkClip::GetIsoList(uint32_t* values, uint32_t* count, bool* readOnly)
{
    return getIsoList(info().calibration, info().analogGainIsConstant, values, count, readOnly, info().analogGain);
}

HRESULT ZelkClip::GetPost3DLut(IZelkPost3DLut** lut)
{
    // The pointer comes from a temporary copy of the block, so a Ref takes a reference of its own
    // before that copy is gone, and release hands it to the caller.
    return giveObject(lut, [&] { return Ref(processingBlock().activePost3DLut()).release(); });
}

HRESULT ZelkClip::GetAnamorphicOverride(IZelkAnamorphicOverride** anamorphic)
{
    // A mode is an index into the settings, so 2 gives ZelkAnamorphic150. The object is new, and
    // changing it doesn't change the clip.
    return giveObject(
        anamorphic, [&] { return new ZelkAnamorphicOverride(anamorphicSettings[processingBlock().anamorphicMode]); });
}

HRESULT ZelkClip::CloneWithAnamorphicOverride(IZelkAnamorphicOverride* anamorphic, IZelkClip** clip)
{
    if (!anamorphic) return E_INVALIDARG;
    return giveObject(clip, [&] {
        {
            // The lock is held only for a moment, to wait. It must be free again before the clone
            // is made, because the constructor passes on reports, and a callback may save.
            const std::lock_guard turn(saving); // the clone shall read what a save that is under way writes
        }
        return new ZelkClip(*owner, info().path, anamorphic, this);
    });
}

// Frames

HRESULT ZelkClip::GetMaxRawFrameBufferSize(uint32_t* size)
{
    if (!size) return E_POINTER;
    return guarded([&] {
        const uint32_t largest = bufferSizeFor(Session(*this)->maxFrameSize());
        return largest ? give(largest, size) : E_FAIL;
    });
}

HRESULT ZelkClip::GetRawFrameBufferSize(uint64_t frame, uint32_t* size)
{
    if (!size) return E_POINTER;
    return guarded([&] {
        const ZelkFrameSample sample = Session(*this)->getFrameSampleInfo(frame, convertedFrameHeader);
        const uint32_t needed = bufferSizeFor(sample.byteCount);
        return needed ? give(needed, size) : E_FAIL;
    });
}

HRESULT ZelkClip::CreateReadJob(uint64_t frame, IZelkJob** job)
{
    // Cleared before the checks, so a caller who ignores the error doesn't find an old pointer
    // here.
    if (job) *job = nullptr;
    return frame < frameCount() ? createReadJob(*this, frame, {}, job) : E_INVALIDARG;
}

HRESULT ZelkClip::CreateReadJobIntoBuffer(uint64_t frame, void* buffer, uint32_t size, IZelkJob** job)
{
    if (job) *job = nullptr;
    if (!buffer || !job) return E_POINTER;
    if (size == 0 || frame >= frameCount()) return E_INVALIDARG;
    // The size goes along with the buffer. Only an empty buffer is refused here; whether the frame
    // fits isn't checked at this point.
    return createReadJob(*this, frame, {static_cast<uint8_t*>(buffer), size}, job);
}

HRESULT ZelkClip::CreateTrimJob(CFStringRef path, uint64_t firstFrame, uint64_t count,
    IZelkClipProcessingAttributes* clipAttributes, IZelkFrameProcessingAttributes* frameAttributes, IZelkJob** job)
{
    if (job) *job = nullptr;
    if (!path) return E_INVALIDARG;
    if (!job) return E_POINTER;
    return guarded([&] {
        return createTrimJob(*this, cfStringToString(path), firstFrame, count, clipAttributes, frameAttributes, job);
    });
}

ZelkMetadataPerFrameRecord ZelkClip::frameAttributeRecord(uint64_t frame, const ZelkMetadataPerFrameRecord& record)
{
    // The temporary session lasts until the call has returned, so the lock covers it. Code that
    // already has a session mustn't call this.
    return Session(*this)->applySidecarFrameMetadata(frame, record);
}

HRESULT ZelkClip::setSidecarFrameValue(uint64_t frame, ZelkMetadataPerFrameKey key, MetadataEntry entry)
{
    return guarded(
        [&] { return Session(*this)->sidecar().setPerFrameValue(frame, key, std::move(entry)) ? S_OK : E_FAIL; });
}

// Sound, which only the first part has

HRESULT ZelkClip::GetAudioFormat(uint32_t* format)
{
    return give(code("pcml"), format);
}

HRESULT ZelkClip::GetAudioBitDepth(uint32_t* bits)
{
    return give(soundOf(info()).bitsPerSample, bits);
}

HRESULT ZelkClip::GetAudioChannelCount(uint32_t* channels)
{
    return give(soundOf(info()).channels, channels);
}

HRESULT ZelkClip::GetAudioSampleRate(uint32_t* rate)
{
    return give(soundOf(info()).sampleRate, rate);
}

HRESULT ZelkClip::GetAudioSampleCount(uint64_t* count)
{
    return give(info().audio ? info().audio->sampleCount : 0, count);
}

HRESULT ZelkClip::ReadAudioSamples(uint64_t firstSample, void* buffer, uint32_t bufferSize, uint32_t sampleCount,
    uint32_t* samplesRead, uint32_t* bytesRead)
{
    if (!buffer) return E_POINTER;
    return guarded([&] {
        std::span<uint8_t> space(static_cast<uint8_t*>(buffer), bufferSize);
        uint32_t samples = 0;
        // The samples may lie in several runs, so the loop asks again for the rest: of 1000
        // samples, a first run may bring 600 and a second 400. Each run has its own session, which
        // lets other threads use the clip in between.
        while (samples < sampleCount) {
            const CVNQTMovie::SampleRun run =
                Session(*this)->getAudioSampleInfo(firstSample + samples, sampleCount - samples, space);
            // An empty run ends the loop without an error. The caller learns from samplesRead that
            // there are fewer samples than were asked for.
            if (run.count == 0) break;
            samples += run.count;
            space = space.subspan(run.byteCount);
        }
        if (samplesRead) *samplesRead = samples;
        // The bytes read are what is no longer free: with 1096 of 4096 bytes left, 3000 were read.
        // If a run throws, neither count is written.
        if (bytesRead) *bytesRead = uint32_t(bufferSize - space.size());
        return S_OK;
    });
}

} // namespace zelk
