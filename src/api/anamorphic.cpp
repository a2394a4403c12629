// The settings of an anamorphic override.

#include "api/anamorphic.h"

#include <algorithm>

namespace zelk {
namespace {

// A mode is the position of its setting in anamorphicSettings: code("15x_") stands third and gives
// 2. code("dflt") isn't in the table and gives nothing.
std::optional<uint32_t> modeOfSetting(uint32_t setting)
{
    const auto found = std::ranges::find(anamorphicSettings, setting);
    if (found == anamorphicSettings.end()) return {};
    return uint32_t(found - anamorphicSettings.begin());
}

} // namespace

std::optional<uint32_t> overriddenAnamorphicMode(IZelkAnamorphicOverride* anamorphic)
{
    // The start value has no mode, so an object that succeeds without writing anything counts as
    // one without an override.
    uint32_t value = code("dflt");
    if (!anamorphic || anamorphic->GetOverride(&value) < 0) return {};
    return modeOfSetting(value);
}

HRESULT ZelkAnamorphicOverride::GetOverride(uint32_t* anamorphic)
{
    return give(setting.load(), anamorphic);
}

HRESULT ZelkAnamorphicOverride::SetOverride(uint32_t anamorphic)
{
    if (anamorphic == code("dflt") || modeOfSetting(anamorphic)) setting = anamorphic;
    return S_OK;
}

} // namespace zelk
