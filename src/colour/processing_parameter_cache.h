// Keeps the 32 blocks of processing parameters that were used last, for all codecs of the process.

#pragma once

#include "colour/processing_parameters.h"

#include <memory>

namespace zelk {

// Returns the block for a key and builds it if necessary, or returns null when it can't be built. Any thread may call
// this. A block never changes, and callers may keep theirs after the cache has dropped it.
std::shared_ptr<const ProcessingParameters> lookupProcessingParameters(const ProcessingKey& key);

// Returns whether one block serves both keys. Tone values and video black level count only for the custom gamma.
bool processingKeysEqual(const ProcessingKey& a, const ProcessingKey& b);

} // namespace zelk
