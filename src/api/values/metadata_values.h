// Converts metadata values to the variants that callers see, and back.

#pragma once

#include "corvantine_raw_api.h"
#include "metadata/metadata_entry.h"
#include "metadata/metadata_keys.h"

namespace zelk {

// Doesn't release what the variant held before. Returns E_FAIL and leaves the variant empty when there is no value.
HRESULT metadataValueToVariant(ZelkMetadataType type, const MetadataEntry& entry, VARIANT& variant);

// Returns E_FAIL for types that callers can't set. When the variant has another type, it returns E_INVALIDARG, or
// E_FAIL where a pair is expected.
HRESULT variantToMetadataValue(ZelkMetadataType type, const VARIANT& variant, MetadataEntry& entry);

} // namespace zelk
