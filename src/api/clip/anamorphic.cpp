/*
 * Turns the setting of an anamorphic override into a mode, which is the setting's position in
 * anamorphicSettings, and holds such a setting in an atomic, so that reading and changing it need
 * no lock.
 */
#include "api/clip/anamorphic.h"

#include <algorithm>

namespace zelk {
namespace {

std::optional<uint32_t> modeOfSetting(ZelkAnamorphic setting)
{
    const auto found = std::ranges::find(anamorphicSettings, setting);
    if (found == anamorphicSettings.end()) return {};
    return uint32_t(found - anamorphicSettings.begin());
}

} // namespace

std::optional<uint32_t> overriddenAnamorphicMode(IZelkAnamorphicOverride* anamorphic)
{
    ZelkAnamorphic value = ZelkAnamorphicDefault;
    if (!anamorphic || anamorphic->GetOverride(&value) < 0) return {};
    return modeOfSetting(value);
}

HRESULT ZelkAnamorphicOverride::GetOverride(ZelkAnamorphic* anamorphic)
{
    return give(setting.load(), anamorphic);
}

HRESULT ZelkAnamorphicOverride::SetOverride(ZelkAnamorphic anamorphic)
{
    // An unknown value leaves the old setting in place.
    if (anamorphic == ZelkAnamorphicDefault || modeOfSetting(anamorphic)) setting = anamorphic;
    return S_OK;
}

} // namespace zelk
