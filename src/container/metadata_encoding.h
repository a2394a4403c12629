// How a movie file stores metadata values.

#pragma once

#include "container/qtmovie/sample_description.h"
#include "metadata/metadata_keys.h"

#include <span>

namespace zelk {

// Returns the type that the movie's item gives for a value. Only types of clip keys have one.
CVNQTMovie::WellKnownDataType wellKnownTypeOf(ZelkMetadataType type);

// Converts a value from the host's byte order to the file's, or back.
void swapMetadataValue(ZelkMetadataType type, std::span<char> value);

} // namespace zelk
