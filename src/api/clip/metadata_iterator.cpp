/*
 * Steps through the metadata of a clip or a frame and turns each entry into a name and a variant.
 * Both iterators start on the first key that passes the filter, so callers read first and then
 * call Next. The clip's iterator opens a session for every access to its position, while the
 * frame's works on a record and needs none.
 */
#include "api/clip/metadata_iterator.h"

#include "api/values/metadata_values.h"

namespace zelk {
namespace {

// Moves on to the next key that passes the filter.
template <class Iterator, class Passes>
HRESULT advance(Iterator& iterator, Passes&& passes)
{
    if (iterator.atEnd()) return E_FAIL;
    // Steps at least once, as the current key has already been visited.
    do {
        iterator.next();
    } while (!iterator.atEnd() && !passes());
    // With two visible keys, the first Next returns S_OK, the second S_FALSE as it passes the last
    // key, and a third E_FAIL.
    return iterator.atEnd() ? S_FALSE : S_OK;
}

} // namespace

bool metadataKeyPassesFilter(bool isInternal, uint32_t filter)
{
    return filter == allKeys || (filter == publicKeys && !isInternal);
}

// The temporary session lives until the delegated constructor has finished, so it also covers the
// search for the first key there.
ZelkClipMetadataIterator::ZelkClipMetadataIterator(ZelkClip& clip, uint32_t filter)
    : ZelkClipMetadataIterator(clip, ZelkClip::Session(clip), filter)
{
}

ZelkClipMetadataIterator::ZelkClipMetadataIterator(ZelkClip& clip, const ZelkClip::Session& session, uint32_t filter)
    : clip(&clip), filter(filter), current(*session)
{
    // The result can be ignored: if no key passes, the iterator is at its end and GetKey and
    // GetData return E_FAIL.
    if (!current.atEnd() && !passes()) advance(current, [&] { return passes(); });
}

bool ZelkClipMetadataIterator::passes() const
{
    return metadataKeyPassesFilter(clipMetadataKeyInfo(current.key()).internal, filter);
}

HRESULT ZelkClipMetadataIterator::Next()
{
    // Opened for this call only, so no session stays open between a caller's steps.
    const ZelkClip::Session session(*clip);
    return guarded([&] { return advance(current, [&] { return passes(); }); });
}

HRESULT ZelkClipMetadataIterator::GetKey(CFStringRef* key)
{
    if (!key) return E_POINTER;
    const ZelkClip::Session session(*clip);
    return current.atEnd() ? E_FAIL : giveString(clipMetadataKeyInfo(current.key()).name, key);
}

HRESULT ZelkClipMetadataIterator::GetData(VARIANT* value)
{
    if (!value) return E_POINTER;
    const ZelkClip::Session session(*clip);
    if (current.atEnd()) return E_FAIL;
    return guarded(
        [&] { return metadataValueToVariant(clipMetadataKeyInfo(current.key()).valueType, current.value(), *value); });
}

ZelkFrameMetadataIterator::ZelkFrameMetadataIterator(const ZelkMetadataPerFrameRecord& record, uint32_t filter)
    : current(record)
{
    while (!current.atEnd() && !metadataKeyPassesFilter(false, filter)) current.next();
}

HRESULT ZelkFrameMetadataIterator::Next()
{
    // Frame keys all count as public, so the filter lets through either all or none. The
    // constructor has settled that, and no test is needed here.
    return advance(current, [] { return true; });
}

HRESULT ZelkFrameMetadataIterator::GetKey(CFStringRef* key)
{
    if (!key) return E_POINTER;
    return current.atEnd() ? E_FAIL : giveString(frameMetadataKeyInfo(current.key()).name, key);
}

HRESULT ZelkFrameMetadataIterator::GetData(VARIANT* value)
{
    if (!value) return E_POINTER;
    if (current.atEnd()) return E_FAIL;
    return guarded(
        [&] { return metadataValueToVariant(frameMetadataKeyInfo(current.key()).valueType, current.value(), *value); });
}

} // namespace zelk
