// Metadata values as the variants that callers see.

#pragma once

#include "corvantine_raw_api.h"
#include "metadata/metadata_entry.h"
#include "metadata/metadata_keys.h"

namespace zelk {

// Fills a fresh variant; E_FAIL for a type that has none, and then it is empty.
HRESULT metadataValueToVariant(ZelkMetadataType type, const MetadataEntry& entry, VARIANT& variant);

// The other way round, for a new value. E_INVALIDARG for a variant of another type than the key's, E_FAIL for keys
// whose values can't be set.
HRESULT variantToMetadataValue(ZelkMetadataType type, const VARIANT& variant, MetadataEntry& entry);

} // namespace zelk
