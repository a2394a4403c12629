// Keeps the settings and metadata that a user has changed in a JSON file beside the clip.

#pragma once

#include "colour/camera_calibration.h"
#include "metadata/metadata_entry.h"
#include "metadata/metadata_keys.h"
#include "sidecar/sidecar_cache.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace zelk {

enum class ZelkSidecarReadStatus : uint8_t { NotRead, NoFile, ReadFailure, ParseFailure, Success };

// Gets a warning when a value is skipped, and an error when the whole file is refused or a new one can't be created.
// Line 0 means no line.
class ZelkSidecarErrorDelegate {
public:
    virtual void reportWarning(std::string_view path, uint64_t line, std::string_view message) = 0;
    virtual void reportError(std::string_view path, uint64_t line, std::string_view message) = 0;

protected:
    ~ZelkSidecarErrorDelegate() = default;
};

// What the sidecar has to know of its clip.
struct ZelkSidecarClip {
    CameraCalibration calibration;
    uint64_t frameCount = 0;
    uint32_t startFrame = 0; // of the timecode
    uint32_t timecodeRate = 0;
    bool dropFrame = false;
    bool perFrameTimeline = true; // if not, a new value for one frame applies to all
};

class ZelkSidecarFile {
public:
    // The delegate may be null.
    ZelkSidecarFile(std::string_view clipPath, const ZelkSidecarClip& clip, ZelkSidecarErrorDelegate* errorDelegate);

    void reportTo(ZelkSidecarErrorDelegate& delegate) { errorDelegate = &delegate; }
    ZelkSidecarReadStatus status() const { return readStatus; }

    // Reads the file, unless that has been tried. Call it before you read or set any value.
    void refresh();
    // Reads the file again and forgets what has not been saved.
    bool load();
    // Replaces the file in one step; on failure the old one stays. It replaces a broken document, but not a file that
    // we haven't read or couldn't read, because we would lose its values.
    bool save() const;

    // These return null when there is no value. A value that is set for a frame applies until the next one.
    const MetadataEntry* getClipValue(ZelkMetadataKey key) const;
    const MetadataEntry* getPerFrameValue(uint64_t frame, ZelkMetadataPerFrameKey key) const;

    // A null entry removes the value. These return false when the key, the value or the camera doesn't allow the
    // change.
    bool setClipValue(ZelkMetadataKey key, MetadataEntry entry);
    bool setPerFrameValue(uint64_t frame, ZelkMetadataPerFrameKey key, MetadataEntry entry);

private:
    const MetadataEntry* findPerFrameEntry(uint64_t frame, ZelkMetadataPerFrameKey key) const;

    std::string path;
    ZelkSidecarClip clip;
    ZelkSidecarErrorDelegate* errorDelegate;
    ZelkSidecarReadStatus readStatus = ZelkSidecarReadStatus::NotRead;
    ZelkSidecarCache cache;
};

} // namespace zelk
