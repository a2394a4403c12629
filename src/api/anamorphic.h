// The anamorphic ratios, and the value object that overrides that of a clip. A picture is squeezed in height.

#pragma once

#include "api/object.h"

#include <array>
#include <optional>

namespace zelk {

struct AnamorphicRatio {
    uint32_t setting; // of an override
    const char* text; // in metadata
    uint32_t divisor;
    uint32_t multiplier;

    uint32_t squeezed(uint32_t height) const { return height / divisor * multiplier; }
};

// By the index that a clip and the output kernels use; 0 leaves the picture as it is.
inline constexpr std::array<AnamorphicRatio, 6> anamorphicRatios = {{
    {code("dsbl"), "Disabled", 1, 1},
    {code("133x"), "1.33x", 4, 3},
    {code("15x_"), "1.5x", 3, 2},
    {code("166x"), "1.66x", 5, 3},
    {code("18x_"), "1.8x", 9, 5},
    {code("2x__"), "2x", 2, 1},
}};

// The index of a metadata text, 0 for any unknown one.
uint32_t anamorphicIndexOf(std::string_view text);

// The index that an override asks for; nothing when it has none set.
std::optional<uint32_t> overriddenAnamorphicIndex(IZelkAnamorphicOverride* anamorphic);

class ZelkAnamorphicOverride final : public Object<IZelkAnamorphicOverride> {
public:
    explicit ZelkAnamorphicOverride(uint32_t setting = code("dflt")) : setting(setting) {}

    HRESULT GetOverride(uint32_t* anamorphic) override;
    HRESULT SetOverride(uint32_t anamorphic) override;

private:
    std::atomic<uint32_t> setting;
};

} // namespace zelk
