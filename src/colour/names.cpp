/*
 * Turns names into the indices that processing uses, or into nullopt when nothing matches. Gammas,
 * gamuts and camera types are compared by their FNV-1a hash, LUT modes and anamorphic ratios by
 * their text. For a gamma or gamut the index is the position in the list of names, apart from one
 * alias each; a camera type carries its model index, so several types can share a model.
 */
#include "colour/names.h"

#include "platform/fnv1a.h"

#include <algorithm>
#include <functional>
#include <span>

namespace zelk {
namespace {

struct NamedIndex {
    uint32_t hash;
    uint32_t index;

    constexpr NamedIndex(uint32_t hash, uint32_t index) : hash(hash), index(index) {}
    // The tables are constexpr, so their names are hashed at compile time and a lookup compares
    // integers only.
    constexpr NamedIndex(const char* name, uint32_t index) : hash(hashFnv1a(name)), index(index) {}
};

// The camera types as clips record them. These are stand-ins, which tests need: add a real camera's name beside that of
// its model. If you don't know the model, add a new one (see calibration_data.cpp).
constexpr NamedIndex cameraTypes[] = {{"Corvantine Camera 00", 0}, {"Corvantine Camera 01", 1},
    {"Corvantine Camera 02", 2}, {"Corvantine Camera 03", 3}, {"Corvantine Camera 04", 4}, {"Corvantine Camera 05", 5},
    {"Corvantine Camera 06", 6}, {"Corvantine Camera 07", 7}, {"Corvantine Camera 07 B", 7},
    {"Corvantine Camera 08", 8}, {"Corvantine Camera 08 B", 8}, {"Corvantine Camera 08 C", 8},
    {"Corvantine Camera 09", 9}, {"Corvantine Camera 10", 10}, {"Corvantine Camera 10 B", 10},
    {"Corvantine Camera 11", 11}, {"Corvantine Camera 12", 12}, {"Corvantine Camera 13", 13},
    {"Corvantine Camera 14", 14}, {"Corvantine Camera 15", 15}, {"Corvantine Camera 16", 16},
    {"Corvantine Camera 17", 17}, {"Corvantine Camera 18", 18}, {"Corvantine Camera 19", 19},
    {"Corvantine Camera 20", 20}, {"Corvantine Camera 21", 21}, {"Corvantine Camera 22", 22},
    {"Corvantine Camera 23", 23}, {"Corvantine Camera 24", 24}, {"Corvantine Camera 25", 25},
    {"Corvantine Camera 26", 26}, {"Corvantine Camera 27", 27}, {"Corvantine Camera 28", 28},
    {"Corvantine Camera 29", 29}, {"Corvantine Camera 30", 30}, {"Corvantine Camera 31", 31},
    {"Corvantine Camera 31 B", 31}, {"Corvantine Camera 32", 32}, {"Corvantine Camera 33", 33},
    {"Corvantine Camera 34", 34}, {"Corvantine Camera 35", 35}, {"Corvantine Camera 36", 36},
    {"Corvantine Camera 37", 37}, {"Corvantine Camera 38", 38}, {"Corvantine Camera 39", 39},
    {"Corvantine Camera 40", 40}, {"Corvantine Camera 41", 41}, {"Corvantine Camera 42", 42}};

// Index 11 has a second name in both lists. We know only its hash.
constexpr NamedIndex gammaAlias = {0x2B7BC2C0, 11};
constexpr NamedIndex gamutAlias = {0xF66107CD, 11};

template <class Value, class Projection = std::identity>
std::optional<uint32_t> find(std::span<const char* const> names, Value value, Projection projection = {})
{
    // A string_view value compares characters with each name, not pointers. With hashFnv1a as the
    // projection, the names are hashed as the search goes and compared with a hash.
    const auto name = std::ranges::find(names, value, projection);
    if (name == names.end()) return std::nullopt;
    // The position is the index, so reordering a list of names changes what each index means.
    return uint32_t(name - names.begin());
}

std::optional<uint32_t> findHash(std::span<const char* const> names, NamedIndex alias, uint32_t hash)
{
    // The alias has no text in the list, so it has to be tested separately. Both ways in, by name
    // and by hash, pass through here and therefore accept the same names.
    return hash == alias.hash ? alias.index : find(names, hash, hashFnv1a);
}

} // namespace

std::optional<uint32_t> gammaFromName(std::string_view name)
{
    return findHash(gammaNames, gammaAlias, hashFnv1a(name));
}

std::optional<uint32_t> gamutFromName(std::string_view name)
{
    return findHash(gamutNames, gamutAlias, hashFnv1a(name));
}

std::optional<uint32_t> lutModeFromName(std::string_view name)
{
    // The order of the list must match LutMode: "Sidecar" is at position 1, which is
    // sidecarLutMode.
    return find(post3dLutModeNames, name);
}

std::optional<uint32_t> anamorphicModeFromName(std::string_view name)
{
    return find(anamorphicNames, name);
}

std::optional<uint32_t> cameraModelFromName(std::string_view cameraType)
{
    const auto type = std::ranges::find(cameraTypes, hashFnv1a(cameraType), &NamedIndex::hash);
    if (type == std::end(cameraTypes)) return std::nullopt;
    // The stored index counts, not the position: "Corvantine Camera 07 B" is at position 8 but
    // belongs to model 7.
    return type->index;
}

bool isKnownGammaName(uint32_t nameHash)
{
    // Only whether there is an index matters here, so the hash of the alias counts as known too.
    return findHash(gammaNames, gammaAlias, nameHash).has_value();
}

bool isKnownGamutName(uint32_t nameHash)
{
    return findHash(gamutNames, gamutAlias, nameHash).has_value();
}

} // namespace zelk
