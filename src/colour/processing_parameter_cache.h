// Keeps the 32 blocks of processing parameters that were used last, for all codecs of the process.

#pragma once

#include "colour/processing_parameters.h"

namespace zelk {

/// The block for a key, built when it is not there, or null when none can be built. Safe from any thread. Copy what
/// you need at once: the block may be rebuilt for another key after 31 look-ups of other keys.
const ProcessingParameters* lookupProcessingParameters(const ProcessingKey& key);

} // namespace zelk
