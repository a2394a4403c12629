/*
 * Drives the variant and safe-array functions with good and bad arguments and compares their
 * result codes and outputs. Arrays are created from a bound, read through the bound functions or
 * arrayElements, and given back either directly with SafeArrayDestroy or through the VariantClear
 * of a variant that holds them. The cases share no state, so they can run in any order.
 */
#include "api/values/variant.h"

#include <gtest/gtest.h>

namespace zelk {
namespace {

TEST(Variant, ArraysExistForFourElementTypes)
{
    const SafeArrayBound bound{0, 3};
    for (uint32_t type = 0; type < 12; ++type) {
        SAFEARRAY* array = SafeArrayCreate(type, 1, &bound);
        const bool allowed =
            type == VariantTypeU8 || type == VariantTypeU16 || type == VariantTypeU32 || type == VariantTypeFloat32;
        ASSERT_EQ(array != nullptr, allowed) << type;
        // Also runs for the refused types, where array is null and the destroy call must answer
        // E_FAIL.
        EXPECT_EQ(SafeArrayDestroy(array), allowed ? S_OK : E_FAIL);
    }
    EXPECT_EQ(SafeArrayCreate(VariantTypeU8, 2, &bound), nullptr);
    EXPECT_EQ(SafeArrayCreate(VariantTypeU8, 1, nullptr), nullptr);
}

TEST(Variant, BoundsAreUnsigned)
{
    struct Case {
        SafeArrayBound bound;
        int64_t lower, upper;
    };
    // The upper bound is lower + count - 1 in unsigned 32-bit arithmetic. An empty array from 0
    // gives 0 + 0 - 1 = 4294967295, and a lower bound of -2 reads back as 4294967294.
    for (const Case& row : {Case{{0, 3}, 0, 2}, Case{{0, 0}, 0, 4294967295}, Case{{-2, 2}, 4294967294, 4294967295}}) {
        SAFEARRAY* array = SafeArrayCreate(VariantTypeU32, 1, &row.bound);
        int64_t lower = 0, upper = 0;
        EXPECT_EQ(SafeArrayGetLBound(array, 1, &lower), S_OK);
        EXPECT_EQ(SafeArrayGetUBound(array, 1, &upper), S_OK);
        EXPECT_EQ(lower, row.lower);
        EXPECT_EQ(upper, row.upper);
        // Dimensions count from 1, so 2 is outside this one-dimensional array.
        EXPECT_EQ(SafeArrayGetUBound(array, 2, &upper), E_INVALIDARG);
        EXPECT_EQ(SafeArrayGetUBound(array, 1, nullptr), E_POINTER);
        SafeArrayDestroy(array);
    }
}

TEST(Variant, ClearReleasesWhatTheRecordOwns)
{
    VARIANT variant;
    setVariantText(variant, "reel");
    EXPECT_EQ(VariantClear(&variant), S_OK);
    EXPECT_EQ(variant.vt, VariantTypeEmpty);

    const float values[] = {1, 2, 3};
    setVariantArray<float>(variant, values);
    EXPECT_EQ(arrayElements<float>(variant).size(), 3u);
    EXPECT_EQ(arrayElements<float>(variant)[2], 3);
    // Asking for another element type gives no elements, not the bytes of the floats.
    EXPECT_TRUE(arrayElements<uint8_t>(variant).empty());
    EXPECT_EQ(VariantClear(&variant), S_OK);

    setVariant(variant, static_cast<SAFEARRAY*>(nullptr));
    EXPECT_EQ(VariantClear(&variant), E_FAIL);
    // A clear that fails must leave the type as it was; only a successful one sets it to empty.
    EXPECT_EQ(variant.vt, VariantTypeSafeArray);
}

TEST(Variant, NullArgumentsHaveTheirCodes)
{
    SAFEARRAY empty{VariantTypeU8, 1, nullptr, 0, 0};
    int64_t bound = 0;
    uint32_t type = 0;
    void* data = nullptr;
    EXPECT_EQ(VariantInit(nullptr), E_POINTER);
    EXPECT_EQ(VariantClear(nullptr), E_POINTER);
    EXPECT_EQ(SafeArrayDestroy(nullptr), E_FAIL);
    EXPECT_EQ(SafeArrayGetLBound(nullptr, 1, &bound), E_FAIL);
    EXPECT_EQ(SafeArrayGetVartype(nullptr, &type), E_FAIL);
    EXPECT_EQ(SafeArrayGetVartype(&empty, nullptr), E_POINTER);
    EXPECT_EQ(SafeArrayAccessData(&empty, &data), E_FAIL);
    // This record has no memory either, so the missing output pointer must be noticed first to
    // give E_POINTER.
    EXPECT_EQ(SafeArrayAccessData(&empty, nullptr), E_POINTER);
    EXPECT_EQ(SafeArrayUnaccessData(&empty), E_FAIL);
}

TEST(Variant, AnArrayWithoutMemoryHasNoElements)
{
    SAFEARRAY array{VariantTypeFloat32, 1, nullptr, 0, 2};
    VARIANT variant;
    setVariant(variant, &array);
    EXPECT_TRUE(arrayElements<float>(variant).empty());
}

// If the library calculated this size in 32 bits, it would allocate almost no memory for the array.
TEST(Variant, AHugeArrayHasRoomForAllOrIsNull)
{
    // At 4 bytes each, 0x40000001 elements take 0x100000004 bytes, which 32 bits would cut to 4.
    const SafeArrayBound bound{0, 0x40000001};
    SAFEARRAY* array = SafeArrayCreate(VariantTypeU32, 1, &bound);
    // Null is a valid answer, since the system may refuse 4 GiB.
    if (!array) return;
    // Writes the last element, 4 GiB past the start, which only a full-size allocation contains.
    static_cast<uint32_t*>(array->data)[0x40000000] = 1;
    SafeArrayDestroy(array);
}

} // namespace
} // namespace zelk
