// Lets callers go through metadata, with names as strings and values as variants.

#pragma once

#include "api/clip/clip.h"
#include "api/values/object.h"
#include "container/metadata_iterators.h"

namespace zelk {

// A filter chooses the keys that a caller sees. Any number other than these two hides all keys.
constexpr uint32_t publicKeys = 1, allKeys = 2;
bool metadataKeyPassesFilter(bool isInternal, uint32_t filter);

class ZelkClipMetadataIterator final : public Object<IZelkMetadataIterator> {
public:
    ZelkClipMetadataIterator(ZelkClip& clip, uint32_t filter);

    HRESULT Next() override;
    HRESULT GetKey(CFStringRef* key) override;
    HRESULT GetData(VARIANT* value) override;

private:
    ZelkClipMetadataIterator(ZelkClip& clip, const ZelkClip::Session& session, uint32_t filter);
    bool passes() const;

    const Ref<ZelkClip> clip;
    const uint32_t filter;
    ZelkMetadataIterator current; // use it only within a session of the clip
};

class ZelkFrameMetadataIterator final : public Object<IZelkMetadataIterator> {
public:
    ZelkFrameMetadataIterator(const ZelkMetadataPerFrameRecord& record, uint32_t filter);

    HRESULT Next() override;
    HRESULT GetKey(CFStringRef* key) override;
    HRESULT GetData(VARIANT* value) override;

private:
    ZelkMetadataPerFrameIterator current;
};

} // namespace zelk
