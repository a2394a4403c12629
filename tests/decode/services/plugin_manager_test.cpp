// Checks where we look for back-end libraries, and what the built-in back-end returns.

#include "corvantine_raw_api.h"
#include "decode/services/cpu_decoder_services.h"
#include "decode/services/instruction_set_services.h"
#include "decode/services/plugin_manager.h"

#include <gtest/gtest.h>

namespace zelk {
namespace {

// Checks path rules, the manager's caching and the processor back end, with fresh managers and
// registries in each test. The path helpers work on strings alone. The manager hands out services
// by back-end number and keeps them until it accepts another directory or unloads. The processor
// tests go through the manager to its device list and instruction-set lookup, then load libraries
// straight into a registry.
TEST(PluginManager, LooksInABundlesLibrariesFolder)
{
    EXPECT_EQ(pluginDirectoryOfModule("/opt/x/"), "/opt/x/");
    const std::string bundle = "/opt/CorvantineRawAPI.framework";
    EXPECT_EQ(pluginDirectoryOfModule(bundle + "/"), bundle + "/Libraries/");
    EXPECT_EQ(pluginDirectoryOfModule(bundle + "/Versions/A/"), bundle + "/Versions/A/Libraries/");
    // Versions/A gains the Libraries folder but Versions/B comes back unchanged, so the rule does
    // not hold for every version folder.
    EXPECT_EQ(pluginDirectoryOfModule(bundle + "/Versions/B/"), bundle + "/Versions/B/");
    EXPECT_EQ(pluginDirectoryFromAddress(nullptr), "");
}

TEST(PluginManager, HasParametersAndNamesForItsBackEnds)
{
    DecoderPluginManager manager;
    EXPECT_STREQ(manager.getDecoderName(ReferenceBackEnd), "Reference");
    // A number without a back end gives null from both getters, unlike an unknown parameter below,
    // which reads as 0.
    EXPECT_EQ(manager.getDecoderName(6), nullptr);
    EXPECT_EQ(manager.getDecoderServices(6), nullptr);
    // A negative index must be ignored: the 5 written here never shows up, and reading -1 still
    // gives 0. Parameter 1 is not set here, so its 1 is the default.
    manager.setParameter(-1, 5);
    manager.setParameter(2, 3);
    EXPECT_EQ(manager.getParameter(1), 1);
    EXPECT_EQ(manager.getParameter(2), 3);
    EXPECT_EQ(manager.getParameter(12), 0);
    EXPECT_EQ(manager.getParameter(-1), 0);
}

TEST(PluginManager, KeepsWhatIsLoadedUntilItGetsAnotherDirectory)
{
    DecoderPluginManager manager;
    // This lookup fails first on purpose. The failure must not be remembered, because the same
    // manager has to find the back end once it has a directory.
    EXPECT_EQ(manager.getDecoderServices(MetalBackEnd), nullptr);
    EXPECT_EQ(manager.setPluginDirectory(ZELK_BACK_END_FOLDER), 1);
    DecoderServices* const metal = manager.getDecoderServices(MetalBackEnd);
    ASSERT_NE(metal, nullptr);
    // Refused directories return 0 and must leave the loaded back end alone, so the same pointer
    // comes back afterwards.
    EXPECT_EQ(manager.setPluginDirectory(""), 0);
    EXPECT_EQ(manager.setPluginDirectory(static_cast<const char*>(nullptr)), 0);
    EXPECT_EQ(manager.setPluginDirectoryFromAddress(nullptr), 0);
    EXPECT_EQ(manager.getDecoderServices(MetalBackEnd), metal);
    // The 1 means that the directory was accepted, not that it holds a back end. Accepting it
    // drops the earlier one, so the old pointer is not used from here on.
    EXPECT_EQ(manager.setPluginDirectory("."), 1);
    EXPECT_EQ(manager.getDecoderServices(MetalBackEnd), nullptr);

    DecoderServices* const processor = manager.getDecoderServices(CpuBackEnd);
    ASSERT_NE(processor, nullptr);
    manager.unloadAll();
    EXPECT_EQ(manager.getDecoderServices(CpuBackEnd), processor);
}

TEST(CpuBackEnd, OffersOneInstructionSetAndNoDeviceMemory)
{
    DecoderPluginManager manager;
    DecoderServices& services = *manager.getDecoderServices(CpuBackEnd);
    DecoderDeviceList& devices = *services.getDeviceList(0, 0);
    InstructionSetLookup& lookup = *manager.getInstructionSetLookup();
    EXPECT_EQ(devices.getDeviceCount(), 1u);
    EXPECT_EQ(devices.getDefaultDeviceIndex(), 0u);
    EXPECT_STREQ(devices.getDeviceName(0), "NEON");
    EXPECT_EQ(devices.getDeviceName(1), nullptr);
    EXPECT_EQ(devices.getDeviceId(0), code("neon"));
    EXPECT_EQ(lookup.getSelectedId(), code("neon"));
    EXPECT_EQ(lookup.findInstructionSet(code("neon")), &neonInstructionSetServices());
    EXPECT_EQ(lookup.getKernels(code("neon")), neonInstructionSetServices().getKernels());
    EXPECT_FALSE(lookup.hasInstructionSet(code("avx2")));
    EXPECT_EQ(lookup.getKernels(code("avx2")), nullptr);

    int data = 0;
    // Both pointers start out non-null, so the checks below prove that the call clears them.
    void *context = &data, *queue = &data;
    EXPECT_TRUE(devices.createContextAndCommandQueue(0, &context, &queue));
    EXPECT_EQ(context, nullptr);
    EXPECT_EQ(queue, nullptr);
    char memory[8192];
    // Mapping is plain arithmetic here: the given address moved on by the offset 4096, which stays
    // inside the 8192 bytes.
    EXPECT_EQ(services.mapResource(nullptr, nullptr, memory, 1, 4096, 3), memory + 4096);
    EXPECT_EQ(services.allocateResource(nullptr, nullptr, 4096, ZelkResourceUsageHost), nullptr);
    EXPECT_FALSE(services.copyHostToDevice(nullptr, nullptr, memory, 1, memory, 0, true));
    EXPECT_EQ(services.createDecodePipeline(), nullptr);
}

TEST(CpuBackEnd, TakesFurtherInstructionSetsFromLibraries)
{
    InstructionSetRegistry registry;
    CpuInfo cpu = probeCpuInfo();
    // The flag is set by hand, so the test asks for this library whatever the probe found.
    cpu.hasAvx = true;
    EXPECT_FALSE(registry.loadPlugins("/nowhere/", cpu));
    EXPECT_EQ(registry.getDeviceCount(), 1u);
    for (int i = 0; i < 2; ++i) { // the second time it is already loaded
        EXPECT_TRUE(registry.loadPlugins(ZELK_BACK_END_FOLDER "/", cpu));
        EXPECT_EQ(registry.getDeviceCount(), 2u);
        EXPECT_EQ(registry.getDefaultDeviceIndex(), 1u);
        EXPECT_STREQ(registry.getDeviceName(1), "NEON");
    }
    cpu.hasAvx2 = true; // there is no library for it
    // One missing library is enough for false, yet the two devices from before stay registered.
    EXPECT_FALSE(registry.loadPlugins(ZELK_BACK_END_FOLDER "/", cpu));
    EXPECT_EQ(registry.getDeviceCount(), 2u);
}

} // namespace
} // namespace zelk
