// The value object that overrides a clip's anamorphic ratio.

#pragma once

#include "api/values/object.h"

#include <array>
#include <optional>

namespace zelk {

// In the order of anamorphicNames.
inline constexpr std::array<ZelkAnamorphic, 6> anamorphicSettings = {ZelkAnamorphicDisabled, ZelkAnamorphic133,
    ZelkAnamorphic150, ZelkAnamorphic166, ZelkAnamorphic180, ZelkAnamorphic200};

// The mode that an override asks for; nothing when it has none set.
std::optional<uint32_t> overriddenAnamorphicMode(IZelkAnamorphicOverride* anamorphic);

class ZelkAnamorphicOverride final : public Object<IZelkAnamorphicOverride> {
public:
    explicit ZelkAnamorphicOverride(ZelkAnamorphic setting = ZelkAnamorphicDefault) : setting(setting) {}

    HRESULT GetOverride(ZelkAnamorphic* anamorphic) override;
    HRESULT SetOverride(ZelkAnamorphic anamorphic) override;

private:
    std::atomic<ZelkAnamorphic> setting;
};

} // namespace zelk
