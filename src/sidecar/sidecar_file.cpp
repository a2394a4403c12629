#include "sidecar/sidecar_file.h"

#include "platform/file.h"
#include "platform/folder_lock.h"
#include "platform/input_file.h"
#include "sidecar/sidecar_reader.h"
#include "sidecar/sidecar_writer.h"

#include <cmath>
#include <cstdio>
#include <iterator>
#include <system_error>

namespace zelk {
namespace {

constexpr std::string_view clipExtension = ".zelk";

// Drops the last ".zelk" of the file's own name, wherever it stands there.
std::string sidecarPath(std::string clipPath)
{
    const size_t extension = clipPath.rfind(clipExtension);
    if (extension != clipPath.npos && clipPath.find('/', extension) == clipPath.npos)
        clipPath.erase(extension, clipExtension.size());
    return clipPath + ".sidecar";
}

bool meansNoFile(const std::error_code& error)
{
    return error == std::errc::no_such_file_or_directory || error == std::errc::not_a_directory ||
           error == std::errc::filename_too_long;
}

// Tells whether the value has the size of its type, and can be read again once it is written.
bool fitsFile(ZelkMetadataType type, const MetadataEntry& entry)
{
    using enum ZelkMetadataType;
    if (entry.isNull) return true;
    if (type == String || type == ShortString) return isValidSidecarText(type, entry.data);
    const auto pair = entry.as<std::array<float, 2>>();
    if (type == FloatPair && !(std::isfinite(pair[0]) && std::isfinite(pair[1]))) return false;
    const size_t size = metadataValueSize(type);
    return size == 0 || entry.data.size() == size;
}

bool writeToDisk(File& file, std::string_view text)
try {
    for (size_t written = 0; written < text.size();) {
        const int64_t count = file.writeAt(text.data() + written, text.size() - written, int64_t(written));
        if (count <= 0) return false;
        written += size_t(count);
    }
    file.sync();
    return true;
} catch (const std::system_error&) {
    return false;
}

} // namespace

ZelkSidecarFile::ZelkSidecarFile(
    std::string_view clipPath, const ZelkSidecarClip& clip, ZelkSidecarErrorDelegate* errorDelegate)
    : path(sidecarPath(std::string(clipPath))), clip(clip), errorDelegate(errorDelegate)
{
}

void ZelkSidecarFile::refresh()
{
    if (readStatus == ZelkSidecarReadStatus::NotRead) load();
}

bool ZelkSidecarFile::load()
{
    cache = {};
    readStatus = ZelkSidecarReadStatus::NotRead; // in case the reading throws
    if (!clip.calibration.found) return false;

    ZelkSidecarCache values;
    try {
        InputFile file(path);
        readStatus = readSidecar(file, path, clip, errorDelegate, values);
    } catch (const std::system_error& error) {
        readStatus = meansNoFile(error.code()) ? ZelkSidecarReadStatus::NoFile : ZelkSidecarReadStatus::ReadFailure;
        if (readStatus == ZelkSidecarReadStatus::ReadFailure && errorDelegate)
            errorDelegate->reportError(path, 0, "READ FAILURE");
    }
    if (readStatus != ZelkSidecarReadStatus::Success) return false;
    cache = std::move(values);
    return true;
}

bool ZelkSidecarFile::save() const
{
    // We would lose the values of a file that we haven't read.
    if (readStatus == ZelkSidecarReadStatus::NotRead || readStatus == ZelkSidecarReadStatus::ReadFailure) return false;
    const std::string text = writeSidecar(cache, clip);

    // All processes and threads that save this clip write the same new file, so they have to take turns.
    const FolderLock folderLock(path);
    const std::string newPath = path + ".new";
    // A save that was interrupted may have left these.
    std::remove(newPath.c_str());
    std::remove((path + ".recover").c_str());

    File file;
    try {
        createNewFile(file, newPath.c_str(), path.c_str());
    } catch (const std::system_error&) {
        if (errorDelegate) errorDelegate->reportError(newPath, 0, "FILE CREATION FAILURE");
        return false;
    }
    const bool isSaved = writeToDisk(file, text) && std::rename(newPath.c_str(), path.c_str()) == 0;
    if (!isSaved) file.closeAndRemove(newPath.c_str());
    return isSaved;
}

const MetadataEntry* ZelkSidecarFile::getClipValue(ZelkMetadataKey key) const
{
    const MetadataEntry* entry = cache.findClipValue(key);
    return entry && !entry->isNull ? entry : nullptr;
}

const MetadataEntry* ZelkSidecarFile::findPerFrameEntry(uint64_t frame, ZelkMetadataPerFrameKey key) const
{
    const ZelkSidecarTimeline* timeline = cache.findPerFrameTimeline(key);
    if (!timeline) return nullptr;
    const auto next = timeline->upper_bound(frame);
    return next == timeline->begin() ? nullptr : &std::prev(next)->second;
}

const MetadataEntry* ZelkSidecarFile::getPerFrameValue(uint64_t frame, ZelkMetadataPerFrameKey key) const
{
    const MetadataEntry* entry = findPerFrameEntry(frame, key);
    return entry && !entry->isNull ? entry : nullptr;
}

bool ZelkSidecarFile::setClipValue(ZelkMetadataKey key, MetadataEntry entry)
{
    const ZelkMetadataKeyInfo& info = clipMetadataKeyInfo(key);
    return clip.calibration.found && fitsFile(info.valueType, entry) && info.validator(clip.calibration, entry) &&
           cache.storeClipValue(clip.calibration, key, std::move(entry));
}

bool ZelkSidecarFile::setPerFrameValue(uint64_t frame, ZelkMetadataPerFrameKey key, MetadataEntry entry)
{
    const ZelkMetadataPerFrameKeyInfo& info = frameMetadataKeyInfo(key);
    const MetadataEntry* current = findPerFrameEntry(frame, key);
    if (clip.perFrameTimeline && current && *current == entry) return true;
    if (!clip.calibration.found || !fitsFile(info.valueType, entry) || !info.validator(clip.calibration, entry))
        return false;
    return clip.perFrameTimeline ? cache.storePerFrameValue(clip.calibration, frame, key, std::move(entry))
                                 : cache.storeForAllFrames(clip.calibration, key, std::move(entry));
}

} // namespace zelk
