// Keeps the 32 blocks of processing parameters that were used last, for all codecs of the process.

#pragma once

#include "colour/processing_parameters.h"

#include <memory>

namespace zelk {

// The block for a key, built when it is not there, or null when none can be built. Safe from any thread. The block
// never changes: whoever holds it keeps it, even when the cache has dropped it.
std::shared_ptr<const ProcessingParameters> lookupProcessingParameters(const ProcessingKey& key);

// Whether one block serves both keys. Tone values and video black level count for the custom gamma alone.
bool processingKeysEqual(const ProcessingKey& a, const ProcessingKey& b);

} // namespace zelk
