// Anamorphic codes, texts and indices.

#include "api/anamorphic.h"

namespace zelk {
namespace {

std::optional<uint32_t> indexOfCode(uint32_t anamorphic)
{
    for (uint32_t index = 0; index < anamorphicRatios.size(); ++index) {
        if (anamorphicRatios[index].setting == anamorphic) return index;
    }
    return {};
}

} // namespace

uint32_t anamorphicIndexOf(std::string_view text)
{
    for (uint32_t index = 0; index < anamorphicRatios.size(); ++index) {
        if (text == anamorphicRatios[index].text) return index;
    }
    return 0;
}

std::optional<uint32_t> overriddenAnamorphicIndex(IZelkAnamorphicOverride* anamorphic)
{
    uint32_t value = code("dflt");
    if (!anamorphic || anamorphic->GetOverride(&value) < 0) return {};
    return indexOfCode(value);
}

HRESULT ZelkAnamorphicOverride::GetOverride(uint32_t* anamorphic)
{
    return give(setting.load(), anamorphic);
}

HRESULT ZelkAnamorphicOverride::SetOverride(uint32_t anamorphic)
{
    if (anamorphic == code("dflt") || indexOfCode(anamorphic)) setting = anamorphic;
    return S_OK;
}

} // namespace zelk
