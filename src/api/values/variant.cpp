/*
 * Creates, clears and inspects tagged value records and the one-dimensional arrays that they can
 * own. A record's type code decides what clearing it frees: a string is released, an array is
 * destroyed, and the record is then marked empty, so a second clear frees nothing. An array
 * consists of a header and a separate block of bytes, both made and deleted here. The query
 * functions check their pointers before they write a result.
 */
#include "api/values/variant.h"

#include "platform/strings.h"

#include <array>
#include <cstddef>
#include <new>

namespace zelk {

void setVariantText(VARIANT& variant, std::string_view text)
{
    const CFStringRef string = createCFString(text);
    setVariant(variant, string ? string : createCFString(""));
}

void setVariantTexts(VARIANT* variants, std::span<const char* const> texts)
{
    // Counts the filled records. If the third text throws, it is 2, so records 1 and 0 are cleared
    // and the third, which may never have been filled, is left alone.
    size_t made = 0;
    try {
        for (; made < texts.size(); ++made) setVariantText(variants[made], texts[made]);
    } catch (...) {
        while (made > 0) VariantClear(&variants[--made]);
        throw;
    }
}

} // namespace zelk

HRESULT VariantInit(VARIANT* variant)
{
    if (!variant) return E_POINTER;
    variant->vt = VariantTypeEmpty;
    return S_OK;
}

HRESULT VariantClear(VARIANT* variant)
{
    if (!variant) return E_POINTER;
    if (variant->vt == VariantTypeString) zelk::releaseCFString(variant->value.string);
    if (variant->vt == VariantTypeSafeArray && SafeArrayDestroy(variant->value.array) != S_OK) return E_FAIL;
    return VariantInit(variant);
}

SAFEARRAY* SafeArrayCreate(uint32_t elementType, uint32_t dimensionCount, const SafeArrayBound* bound)
{
    // Bytes per element, indexed by type code. A 0 marks a type that an array can't hold.
    constexpr std::array<uint64_t, 7> elementSizes = {0, 1, 0, 2, 0, 4, 4};
    if (dimensionCount != 1 || !bound || elementType >= elementSizes.size() || elementSizes[elementType] == 0) {
        return nullptr;
    }
    auto* array = new (std::nothrow) SAFEARRAY{elementType, 1, nullptr, bound->lowerBound, bound->elementCount};
    if (!array) return nullptr;
    // With a count of 0 this still yields a non-null pointer, so an empty array passes the data
    // checks below.
    array->data = new (std::nothrow) std::byte[elementSizes[elementType] * bound->elementCount];
    if (!array->data) {
        delete array;
        return nullptr;
    }
    return array;
}

HRESULT SafeArrayDestroy(SAFEARRAY* array)
{
    if (!array) return E_FAIL;
    delete[] static_cast<std::byte*>(array->data);
    delete array;
    return S_OK;
}

HRESULT SafeArrayGetLBound(const SAFEARRAY* array, uint32_t dimension, int64_t* bound)
{
    if (!array) return E_FAIL;
    if (dimension != 1) return E_INVALIDARG;
    if (!bound) return E_POINTER;
    *bound = uint32_t(array->lowerBound);
    return S_OK;
}

// The bound is an unsigned 32-bit number, so an empty array that starts at 0 ends at 4294967295.
HRESULT SafeArrayGetUBound(const SAFEARRAY* array, uint32_t dimension, int64_t* bound)
{
    const HRESULT result = SafeArrayGetLBound(array, dimension, bound);
    if (result == S_OK) *bound = uint32_t(*bound + array->elementCount - 1);
    return result;
}

HRESULT SafeArrayGetVartype(const SAFEARRAY* array, uint32_t* elementType)
{
    if (!array) return E_FAIL;
    if (!elementType) return E_POINTER;
    *elementType = array->vt;
    return S_OK;
}

HRESULT SafeArrayAccessData(SAFEARRAY* array, void** data)
{
    if (!array) return E_FAIL;
    if (!data) return E_POINTER;
    if (!array->data) return E_FAIL;
    *data = array->data;
    return S_OK;
}

HRESULT SafeArrayUnaccessData(SAFEARRAY* array)
{
    return array && array->data ? S_OK : E_FAIL;
}
