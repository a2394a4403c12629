// The object by which callers override a clip's anamorphic ratio.

#pragma once

#include "api/values/object.h"

#include <array>
#include <optional>

namespace zelk {

// The order is that of anamorphicNames.
inline constexpr std::array<ZelkAnamorphic, 6> anamorphicSettings = {ZelkAnamorphicDisabled, ZelkAnamorphic133,
    ZelkAnamorphic150, ZelkAnamorphic166, ZelkAnamorphic180, ZelkAnamorphic200};

// Returns the mode that an override sets, or nothing when it sets none.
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
