// The value object that overrides a clip's anamorphic ratio.

#pragma once

#include "api/object.h"

#include <array>
#include <optional>

namespace zelk {

// In the order of anamorphicNames.
inline constexpr std::array<uint32_t, 6> anamorphicSettings = {
    code("dsbl"), code("133x"), code("15x_"), code("166x"), code("18x_"), code("2x__")};

// The mode that an override asks for; nothing when it has none set.
std::optional<uint32_t> overriddenAnamorphicMode(IZelkAnamorphicOverride* anamorphic);

class ZelkAnamorphicOverride final : public Object<IZelkAnamorphicOverride> {
public:
    explicit ZelkAnamorphicOverride(uint32_t setting = code("dflt")) : setting(setting) {}

    HRESULT GetOverride(uint32_t* anamorphic) override;
    HRESULT SetOverride(uint32_t anamorphic) override;

private:
    std::atomic<uint32_t> setting;
};

} // namespace zelk
