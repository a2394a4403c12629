// Checks that there is one factory for the process, from the first call to the last release.

#include "api/factory.h"
#include "decode/services/plugin_manager.h"
#include "joining_thread.h"

#include <gtest/gtest.h>
#include <vector>

namespace zelk {
namespace {

// Follows the one factory of the process through its reference count, which Release and AddRef
// return. Each call of CreateCorvantineRawFactoryInstance gives the caller a reference that must
// be released, by hand on raw pointers or by a Ref that takes it over. The tests bring the count
// down to zero, pass null and unknown interfaces, and let four threads get and drop the factory at
// once.
TEST(Factory, IsOneUntilItsLastRelease)
{
    IZelkFactory* const factory = CreateCorvantineRawFactoryInstance();
    ASSERT_NE(factory, nullptr);
    // This call adds a second reference to the same object, so the Release below leaves 1.
    EXPECT_EQ(CreateCorvantineRawFactoryInstance(), factory);
    EXPECT_EQ(factory->Release(), 1u);

    IZelkCodec* codec = nullptr;
    ASSERT_EQ(factory->CreateCodec(&codec), S_OK);
    EXPECT_NE(factory->Release(), 0u); // the codec holds it
    EXPECT_EQ(CreateCorvantineRawFactoryInstance(), factory);
    EXPECT_EQ(codec->Release(), 0u);
    EXPECT_EQ(factory->Release(), 0u);

    IZelkFactory* const next = CreateCorvantineRawFactoryInstance();
    // A count of 2 shows that this factory began with one reference of its own. The address proves
    // nothing, as the allocator may reuse it.
    EXPECT_EQ(next->AddRef(), 2u);
    next->Release();
    next->Release();
}

TEST(Factory, RefusesNullAndUnknownInterfaces)
{
    const auto factory = Ref<IZelkFactory>::take(CreateCorvantineRawFactoryInstance());
    EXPECT_EQ(factory->CreateCodec(nullptr), E_POINTER);
    EXPECT_EQ(factory->CreatePipelineIterator(0, nullptr), E_POINTER);
    EXPECT_EQ(factory->CreatePipelineDeviceIterator(ZelkPipelineCpu, 0, nullptr), E_POINTER);
    EXPECT_EQ(factory->CreateAnamorphicOverride(nullptr), E_POINTER);
    EXPECT_EQ(factory->QueryInterface(IUnknown::id, nullptr), E_POINTER);

    // Starts out non-null, so the check for nullptr shows that the failed query cleared it.
    void* found = &found;
    EXPECT_EQ(factory->QueryInterface(IZelkCodec::id, &found), E_NOINTERFACE);
    EXPECT_EQ(found, nullptr);
    EXPECT_EQ(factory->QueryInterface(IID_DecoderPluginManager, &found), S_OK);
    EXPECT_EQ(found, &decoderPluginManager());
    EXPECT_EQ(factory->AddRef(), 2u); // the manager came without a reference
    factory->Release();
}

TEST(Factory, ComesAndGoesWhileOtherThreadsAskForIt)
{
    std::vector<JoiningThread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([] {
            for (int round = 0; round < 300; ++round) {
                const auto factory = Ref<IZelkFactory>::take(CreateCorvantineRawFactoryInstance());
                IZelkPipelineIterator* pipelines = nullptr;
                ZelkPipeline pipeline{};
                // A failed ASSERT leaves the lambda, so a null iterator is not used below.
                ASSERT_EQ(factory->CreatePipelineIterator(0, &pipelines), S_OK);
                EXPECT_EQ(pipelines->GetPipeline(&pipeline), S_OK);
                EXPECT_EQ(pipeline, ZelkPipelineCpu);
                pipelines->Release();
            }
        });
    }
}

} // namespace
} // namespace zelk
