#include "container/metadata_encoding.h"

namespace zelk {
namespace {

using enum CVNQTMovie::WellKnownDataType;

constexpr struct {
    size_t elementSize; // of each number, whose bytes are big-endian in the file
    CVNQTMovie::WellKnownDataType wellKnownType;
} encodings[] = {
    {1, BigEndianUnsigned},    // Blob
    {2, BigEndianU16},         // U16
    {4, BigEndianU32},         // U32
    {4, {}},                   // U32Pair
    {2, {}},                   // S16
    {4, {}},                   // S32
    {4, BigEndianFloat32},     // Float
    {4, BigEndianFloat32Pair}, // FloatPair
    {1, {}},                   // ShortString
    {1, Utf8},                 // String
    {1, {}},                   // None
};

} // namespace

CVNQTMovie::WellKnownDataType wellKnownTypeOf(ZelkMetadataType type)
{
    return encodings[size_t(type)].wellKnownType;
}

void swapMetadataValue(ZelkMetadataType type, std::span<char> value)
{
    CVNQTMovie::reverseEach(value, encodings[size_t(type)].elementSize);
}

} // namespace zelk
