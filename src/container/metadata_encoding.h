// How the values of metadata stand in a movie file.

#pragma once

#include "container/qtmovie/sample_description.h"
#include "metadata/metadata_keys.h"

#include <span>

namespace zelk {

// The type of the movie's item, for the types that clip keys have.
CVNQTMovie::WellKnownDataType wellKnownTypeOf(ZelkMetadataType type);

// Turns a value from host order into the order of the file, or back.
void swapMetadataValue(ZelkMetadataType type, std::span<char> value);

} // namespace zelk
