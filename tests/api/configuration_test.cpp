// Tests what callers use before they open a clip: configuration, constants, pipelines and devices.

#include "../back_end/fake_back_end.h"
#include "api/devices/pipeline_devices.h"
#include "api/devices/resource_manager.h"
#include "api/values/variant.h"
#include "decode/services/plugin_manager.h"
#include "joining_thread.h"
#include "platform/dynamic_library.h"
#include "scarce_memory.h"
#include "test_caller.h"

#include <algorithm>
#include <array>
#include <atomic>

namespace zelk::test {
namespace {

// Checks the settings, resource managers, pipeline and device iterators and camera constants that
// a codec offers without a clip. ConfigurationTest gets both configuration interfaces from the
// codec of its base fixture, and DeviceLifetimeTest adds a loaded back-end and a device that only
// the configuration keeps. A setting is mostly written through one call and read back through
// another, so a value that was refused or ignored shows up. Pipelines must be chosen before they
// are set up, and whatever came from a back-end must be released before that back-end is unloaded.
constexpr ZelkPipeline processor = ZelkPipelineCpu, metal = ZelkPipelineMetal, unknown = ZelkPipeline(code("abcd"));

class ConfigurationTest : public CodecTest {
protected:
    // The members, and the base's codec, would otherwise be released after this body, when the
    // back-end is already unloaded. Ending one of its devices would then call code that is gone,
    // so all three references are dropped first.
    ~ConfigurationTest() override
    {
        configuration = nullptr;
        advanced = nullptr;
        codec = nullptr;
        decoderPluginManager().setPluginDirectory("./"); // unloads the back-end that a test has loaded
    }

    // GetPipeline accepts null for the parts that a caller doesn't want, here the context and the
    // queue.
    ZelkPipeline pipeline()
    {
        ZelkPipeline value{};
        EXPECT_EQ(configuration->GetPipeline(&value, nullptr, nullptr), S_OK);
        return value;
    }

    // Must stay above the advanced interface, which is queried from it: members are initialised in
    // the order of their declaration.
    Ref<IZelkConfiguration> configuration = query<IZelkConfiguration>(*codec);
    Ref<IZelkConfigurationAdvanced> advanced = query<IZelkConfigurationAdvanced>(*configuration);
};

TEST_F(ConfigurationTest, BeginsWithTheProcessorAndAllItsThreads)
{
    uint32_t threads = 0, most = 0, instructionSet = 0;
    // Each flag starts with the opposite of its expected default, so a getter that writes nothing
    // is noticed.
    bool timeline = false, anamorphic = true, supported = false;
    EXPECT_EQ(pipeline(), processor);
    EXPECT_EQ(configuration->GetCpuThreadCount(&threads), S_OK);
    EXPECT_EQ(configuration->GetMaxCpuThreadCount(&most), S_OK);
    EXPECT_EQ(threads, most);
    EXPECT_EQ(configuration->GetPerFrameTimeline(&timeline), S_OK);
    EXPECT_TRUE(timeline);
    EXPECT_EQ(configuration->GetAnamorphicFromMetadata(&anamorphic), S_OK);
    EXPECT_FALSE(anamorphic);
    EXPECT_EQ(advanced->GetInstructionSet(&instructionSet), S_OK);
    EXPECT_EQ(instructionSet, code("neon"));
    // Asking about a pipeline that isn't there is no error: the call returns S_OK and the answer
    // is false.
    for (const ZelkPipeline known : {processor, unknown, ZelkPipelineCuda}) {
        EXPECT_EQ(configuration->IsPipelineSupported(known, &supported), S_OK);
        EXPECT_EQ(supported, known == processor);
    }
}

TEST_F(ConfigurationTest, KeepsWhatItIsTold)
{
    uint32_t threads = 0, most = 0;
    configuration->GetMaxCpuThreadCount(&most);
    // A count above the maximum is kept as it is, and 0 chooses the maximum. If the maximum is 8,
    // then 13 reads back as 13 and 0 reads back as 8.
    for (const auto& [count, kept] : {std::pair(most + 5, most + 5), std::pair(0u, most)}) {
        EXPECT_EQ(configuration->SetCpuThreadCount(count), S_OK);
        EXPECT_EQ(configuration->GetCpuThreadCount(&threads), S_OK);
        EXPECT_EQ(threads, kept);
    }
    bool timeline = true, anamorphic = false;
    EXPECT_EQ(configuration->SetPerFrameTimeline(false), S_OK);
    EXPECT_EQ(configuration->SetAnamorphicFromMetadata(true), S_OK);
    EXPECT_EQ(configuration->GetPerFrameTimeline(&timeline), S_OK);
    EXPECT_EQ(configuration->GetAnamorphicFromMetadata(&anamorphic), S_OK);
    EXPECT_FALSE(timeline);
    EXPECT_TRUE(anamorphic);

    // Only the addresses matter. The first round stores that of handles[0]; the second offers that
    // of handles[1], yet handles[0] must be read back.
    int handles[2];
    void *context = nullptr, *queue = nullptr;
    for (int& handle : handles) {
        EXPECT_EQ(configuration->SetPipeline(metal, &handle, &handle), S_OK);
        EXPECT_EQ(configuration->GetPipeline(nullptr, &context, &queue), S_OK);
        EXPECT_EQ(context, &handles[0]); // choosing the same pipeline again changes nothing
        EXPECT_EQ(queue, &handles[0]);
    }
    // The processor uses no handles, so even those given here are read back as null.
    EXPECT_EQ(configuration->SetPipeline(processor, &handles, &handles), S_OK);
    EXPECT_EQ(configuration->GetPipeline(nullptr, &context, &queue), S_OK);
    EXPECT_EQ(context, nullptr);
    EXPECT_EQ(queue, nullptr);
}

TEST_F(ConfigurationTest, RefusesWhatItDoesNotKnowAndChangesNothing)
{
    EXPECT_EQ(configuration->SetPipeline(unknown, nullptr, nullptr), E_FAIL);
    EXPECT_EQ(pipeline(), processor);
    EXPECT_EQ(advanced->SetInstructionSet(code("avx2")), E_FAIL);
    // Starts as 0, so the check below also proves that the getter wrote the value that was there
    // before the refusal.
    uint32_t instructionSet = 0;
    advanced->GetInstructionSet(&instructionSet);
    EXPECT_EQ(instructionSet, code("neon"));
    // The two getters answer a null pointer with different codes. Callers can see that, so both
    // are pinned here.
    EXPECT_EQ(configuration->GetCpuThreadCount(nullptr), E_INVALIDARG);
    EXPECT_EQ(configuration->GetMaxCpuThreadCount(nullptr), E_POINTER);
    EXPECT_EQ(configuration->SetFromPipelineDevice(nullptr), E_POINTER);
}

TEST_F(ConfigurationTest, KeepsTheCallersResourceManagerAcrossPipelines)
{
    const auto own = Ref<IZelkResourceManager>::take(new ZelkResourceManager(processor, nullptr, *factory));
    // The pointer is returned after its Ref has ended. It stays usable because the configuration
    // holds the manager until another replaces it.
    const auto current = [&] {
        Ref<IZelkResourceManager> manager;
        EXPECT_EQ(advanced->GetResourceManager(Out(manager)), S_OK);
        return manager.get();
    };
    EXPECT_NE(current(), nullptr);
    EXPECT_EQ(advanced->SetResourceManager(own.get()), S_OK);
    EXPECT_EQ(configuration->SetPipeline(metal, nullptr, nullptr), S_OK);
    EXPECT_EQ(current(), own.get());
    // Null doesn't leave the configuration without a manager: it goes back to one that the library
    // makes.
    EXPECT_EQ(advanced->SetResourceManager(nullptr), S_OK);
    EXPECT_NE(current(), own.get());

    // Now each pipeline gets a manager of its own, which knows only the memory of its device.
    for (const auto& [pipeline, type] :
        {std::pair(ZelkPipelineCuda, ZelkResourceTypeCuda), std::pair(processor, ZelkResourceTypeHost)}) {
        // Changing the pipeline is what replaces the library's manager, so each round asks a
        // different one.
        EXPECT_EQ(configuration->SetPipeline(pipeline, nullptr, nullptr), S_OK);
        void* resource = nullptr;
        // Both rounds ask for CUDA memory. The manager of the CUDA pipeline knows that type but
        // can't get any, while the processor's manager refuses the type itself.
        const HRESULT expected = type == ZelkResourceTypeCuda ? E_OUTOFMEMORY : E_INVALIDARG; // no such device is here
        EXPECT_EQ(
            current()->CreateResource(nullptr, nullptr, 4096, ZelkResourceTypeCuda, ZelkResourceUsageDevice, &resource),
            expected);
    }
}

// The manager calls the configuration from its destructor. If the configuration released it with its mutex locked, this
// test would hang.
TEST_F(ConfigurationTest, ReleasesAReplacedResourceManagerWithoutALock)
{
    struct AskingManager final : ScarceMemory {
        explicit AskingManager(IZelkConfiguration& configuration) : configuration(configuration) {}
        ~AskingManager() override { EXPECT_EQ(configuration.SetPipeline(metal, nullptr, nullptr), S_OK); }
        IZelkConfiguration& configuration;
    };
    // The temporary Ref ends here and leaves the configuration with the last reference, so the
    // next call runs the destructor.
    advanced->SetResourceManager(Ref<IZelkResourceManager>::take(new AskingManager(*configuration)).get());
    EXPECT_EQ(advanced->SetResourceManager(nullptr), S_OK);
    // The destructor chose Metal, so this also proves that it ran and that its choice was kept.
    EXPECT_EQ(pipeline(), metal);
}

// If the library took the caller's manager for its own, it would call functions that the manager doesn't have.
TEST_F(ConfigurationTest, TellsResourceManagersApartWhileTheyChange)
{
    const auto callers = Ref<IZelkResourceManager>::take(new ZelkResourceManager(processor, nullptr, *factory));
    std::atomic<bool> done = false;
    const JoiningThread changing([&] {
        // Even rounds set the caller's manager and odd rounds the library's own, until the flag
        // stops the loop.
        for (int i = 0; !done; ++i) advanced->SetResourceManager(i % 2 == 0 ? callers.get() : nullptr);
    });
    PipelineContext context;
    // Stops at the first mismatch, which would otherwise be reported up to 100000 times.
    for (int i = 0; i < 100000 && !HasFailure(); ++i) {
        // The manager and the flag that tells whose it is must be taken together. If the other
        // thread could change the manager between the two, the flag would describe the wrong one.
        context.setUp(static_cast<ZelkConfiguration&>(*configuration));
        EXPECT_EQ(context.ownsResourceManager, context.resourceManager.get() != callers.get());
    }
    // Must be set before the scope ends, since nothing else stops the other thread's loop.
    done = true;
}

TEST_F(ConfigurationTest, ListsTheProcessorAsTheOnlyPipelineAndDevice)
{
    Ref<IZelkPipelineIterator> pipelines;
    // The iterator hands the interop value back as it was given: 7 goes in here and 7 comes out
    // below.
    ASSERT_EQ(factory->CreatePipelineIterator(7, Out(pipelines)), S_OK);
    ZelkPipeline pipeline{};
    uint32_t interop = 0;
    // An iterator starts on its first entry, so no call of Next is needed before reading.
    EXPECT_EQ(pipelines->GetPipeline(&pipeline), S_OK);
    EXPECT_EQ(pipeline, processor);
    EXPECT_EQ(pipelines->GetInterop(&interop), S_OK);
    EXPECT_EQ(interop, 7u);
    EXPECT_EQ(textFrom([&](CFStringRef* name) { return pipelines->GetName(name); }), "CPU");
    // Stepping past the last entry gives S_FALSE once. From then on, reading and stepping both
    // give E_FAIL.
    EXPECT_EQ(pipelines->Next(), S_FALSE);
    EXPECT_EQ(pipelines->GetPipeline(&pipeline), E_FAIL);
    EXPECT_EQ(pipelines->Next(), E_FAIL);

    Ref<IZelkPipelineDeviceIterator> devices;
    Ref<IZelkPipelineDevice> device;
    ASSERT_EQ(factory->CreatePipelineDeviceIterator(processor, 0, Out(devices)), S_OK);
    ASSERT_EQ(devices->CreateDevice(Out(device)), S_OK);
    EXPECT_EQ(textFrom([&](CFStringRef* name) { return device->GetName(name); }), "NEON");
    EXPECT_EQ(textFrom([&](CFStringRef* name) { return device->GetPipelineName(name); }), "CPU");
    EXPECT_EQ(device->SetInstructionSet(code("avx2")), E_FAIL);
    EXPECT_EQ(configuration->SetFromPipelineDevice(device.get()), S_OK);
    EXPECT_EQ(codec->PreparePipelineForDevice(device.get(), nullptr), S_OK);
    // The device's pipeline has to be set up by the time of the next check, which expects the
    // configuration to refuse a change.
    codec->WaitForJobs();
    EXPECT_EQ(configuration->SetFromPipelineDevice(device.get()), E_FAIL); // the pipeline is already set up
    EXPECT_EQ(devices->Next(), S_FALSE);
    EXPECT_EQ(devices->CreateDevice(Out<IZelkPipelineDevice>()), E_FAIL);

    void* found = &found;
    EXPECT_EQ(device->QueryInterface(IZelkClip::id, &found), E_NOINTERFACE);
    EXPECT_EQ(found, nullptr);
}

TEST_F(ConfigurationTest, AnUnknownPipelineHasNoDevices)
{
    // Making the iterator succeeds even when there is nothing to list. With no first entry to
    // leave, Next gives E_FAIL at once instead of S_FALSE.
    for (const ZelkPipeline pipeline : {unknown, ZelkPipelineCuda}) {
        Ref<IZelkPipelineDeviceIterator> devices;
        ASSERT_EQ(factory->CreatePipelineDeviceIterator(pipeline, 0, Out(devices)), S_OK);
        EXPECT_EQ(devices->Next(), E_FAIL);
        EXPECT_EQ(devices->CreateDevice(Out<IZelkPipelineDevice>()), E_FAIL);
    }
}

TEST_F(ConfigurationTest, ABackEndLibraryOffersItsDevicesTheDefaultFirst)
{
    EXPECT_EQ(decoderPluginManager().setPluginDirectory(ZELK_BACK_END_FOLDER), 1);
    Ref<IZelkPipelineDeviceIterator> devices;
    ASSERT_EQ(factory->CreatePipelineDeviceIterator(metal, 0, Out(devices)), S_OK);
    // Holds both devices beyond the loop, because the checks below use the first one and then drop
    // them together.
    std::array<Ref<IZelkPipelineDevice>, 2> made;
    for (uint32_t position = 0; position < 2; ++position) {
        ASSERT_EQ(devices->CreateDevice(Out(made[position])), S_OK);
        EXPECT_EQ(textFrom([&](CFStringRef* name) { return made[position]->GetName(name); }),
            position == 0 ? "Fast device" : "Slow device");
        // From the first device there is another to go to. From the second there is none, hence
        // S_FALSE.
        EXPECT_EQ(devices->Next(), position == 0 ? S_OK : S_FALSE);
    }

    // The device starts without a valid instruction set, so callers must choose one before they use it.
    EXPECT_EQ(configuration->SetFromPipelineDevice(made[0].get()), E_FAIL);
    EXPECT_EQ(made[0]->SetBestInstructionSet(), S_OK);
    EXPECT_EQ(configuration->SetFromPipelineDevice(made[0].get()), S_OK);
    ZelkPipeline found{};
    void *context = nullptr, *deviceContext = nullptr, *queue = nullptr;
    // The context must be the device's own and not a copy, which is why the device has to live as
    // long as the configuration uses it.
    EXPECT_EQ(configuration->GetPipeline(&found, &context, nullptr), S_OK);
    EXPECT_EQ(made[0]->GetPipeline(&found, &deviceContext, &queue), S_OK);
    EXPECT_EQ(found, metal);
    EXPECT_EQ(context, deviceContext);
    made = {}; // the configuration keeps the device whose handles it uses
    devices = nullptr;
    EXPECT_EQ(*static_cast<uint64_t*>(context), 1u);
}

// These tests use a back-end that ends the process when a device is destroyed too early.
class DeviceLifetimeTest : public ConfigurationTest {
protected:
    // The folder comes before the device, since the Metal device is made from the back-end found
    // there. The members below are already initialised when this body runs.
    DeviceLifetimeTest()
    {
        decoderPluginManager().setPluginDirectory(ZELK_BACK_END_FOLDER);
        callback->onPrepare = [this](void*, HRESULT result) { prepared = result; };
        useNewDevice();
    }
    // Runs before the base's destructor, which releases the codec and then unloads the back-end.
    // Only the handle that this fixture opened is closed here.
    ~DeviceLifetimeTest() override { closeDynamicLibrary(library); }

    // Leaves the only reference to the device with the configuration.
    void useNewDevice()
    {
        const auto device = Ref<IZelkPipelineDevice>::take(new ZelkPipelineDevice(ZelkPipelineMetal, 0, 0, *factory));
        device->SetBestInstructionSet();
        // Leaves Metal first. Calling SetPipeline with the current pipeline keeps the old handles,
        // so going through the processor makes sure that the new device counts as a change.
        EXPECT_EQ(configuration->SetPipeline(ZelkPipelineCpu, nullptr, nullptr), S_OK);
        EXPECT_EQ(configuration->SetFromPipelineDevice(device.get()), S_OK);
    }

    // Makes a resource with the handles of the current device and gives it back at once, so what
    // remains of it is up to the manager. A test can keep the returned manager longer than the
    // configuration does.
    Ref<IZelkResourceManager> managerWithCachedResource()
    {
        Ref<IZelkResourceManager> manager;
        void *context = nullptr, *queue = nullptr, *resource = nullptr;
        advanced->GetResourceManager(Out(manager));
        configuration->GetPipeline(nullptr, &context, &queue);
        EXPECT_EQ(manager->CreateResource(context, queue, 9, ZelkResourceTypeMetal, ZelkResourceUsageDevice, &resource),
            S_OK);
        EXPECT_EQ(manager->ReleaseResource(context, queue, resource, ZelkResourceTypeMetal), S_OK);
        return manager;
    }

    // PreparePipeline returns S_OK even if the preparation then fails. The real result comes
    // through the callback, so it may be read only after the wait.
    HRESULT prepare()
    {
        EXPECT_EQ(codec->PreparePipeline(ZelkPipelineMetal, nullptr, nullptr, nullptr), S_OK);
        codec->WaitForJobs();
        return prepared;
    }

    // Must stay above backEnd, whose initialiser looks up a symbol in this library.
    void* const library = openDynamicLibrary(ZELK_BACK_END_FOLDER "/DecoderMetal");
    // Refers to the object inside the loaded back-end, so changing it here changes how the
    // back-end behaves.
    FakeBackEnd& backEnd = *static_cast<FakeBackEnd*>(findDynamicSymbol(library, "fakeBackEnd"));
    // Neither result that the tests expect, so a report that never comes can't pass for one.
    HRESULT prepared = E_NOTIMPL;
};

TEST_F(DeviceLifetimeTest, CachedResourcesGoBeforeTheirDevice)
{
    // The result is dropped, so the configuration alone holds this manager when its device is
    // replaced.
    managerWithCachedResource();
    useNewDevice();
    // This manager is held by the test and so outlives its place in the configuration, but its
    // cached resource must still go before the device does.
    const auto ofReplacedDevice = managerWithCachedResource();
    useNewDevice();
    advanced->SetResourceManager(nullptr);
    // The same case once more, except that the end of the codec takes the device away while the
    // test still holds the manager.
    const auto ofEndedCodec = managerWithCachedResource();
    EXPECT_EQ(prepare(), S_OK);
    // Both interfaces count as references to the codec. With either left, the Release below
    // wouldn't return 0.
    configuration = nullptr;
    advanced = nullptr;
    EXPECT_EQ(codec.release()->Release(), 0u);
}

TEST_F(DeviceLifetimeTest, APipelineThatFailedGoesBeforeItsDeviceAndBeforeTheNextOne)
{
    // A manager of the caller's stays when the pipeline changes, so changing the device doesn't
    // replace it here.
    advanced->SetResourceManager(
        Ref<IZelkResourceManager>::take(new ZelkResourceManager(ZelkPipelineCpu, nullptr, *factory)).get());
    backEnd.mostPipelines = 0;
    backEnd.canInitialise = false;
    EXPECT_EQ(prepare(), E_FAIL);
    // Choosing another device must still work after a failed preparation, although a pipeline that
    // was set up refuses it.
    useNewDevice();
    backEnd.canInitialise = true;
    EXPECT_EQ(prepare(), S_OK);
    // Two preparations ran, yet the peak is 1. If the failed pipeline had still existed when the
    // second was made, it would be 2.
    EXPECT_EQ(backEnd.mostPipelines, 1);
}

TEST_F(ConfigurationTest, OutlastsTheCallback)
{
    struct WatchingCallback final : TestCallback {
        explicit WatchingCallback(IUnknown& manager) : manager(manager) {}
        ~WatchingCallback() override
        {
            // The count can be read only by changing it: AddRef followed by Release returns the
            // number without this probe. Had the configuration let go of the manager first, the
            // result would be 1.
            manager.AddRef();
            EXPECT_EQ(manager.Release(), 2u); // the test's and the configuration's
        }
        IUnknown& manager;
    };
    const auto manager = Ref<IZelkResourceManager>::take(new ZelkResourceManager(ZelkPipelineCpu, nullptr, *factory));
    advanced->SetResourceManager(manager.get());
    // The codec is left with the last reference, so the callback's destructor runs while the codec
    // ends.
    codec->SetCallback(Ref<IZelkCallback>::take(new WatchingCallback(*manager)).get());
    configuration = nullptr;
    advanced = nullptr;
    EXPECT_EQ(codec.release()->Release(), 0u);
}

TEST_F(CodecTest, ConstantsDescribeACameraWithoutAClip)
{
    const auto constants = query<IZelkConstants>(*codec);
    const Text camera("Corvantine Camera 29"), unknownCamera("Corvantine Camera 99");

    VARIANT low{}, high{};
    bool readOnly = true;
    uint32_t count = 0;
    EXPECT_EQ(constants->GetClipAttributeRange(camera, ZelkClipAttributeContrast, &low, &high, &readOnly), S_OK);
    EXPECT_EQ(low.value.f32, 0.002f);
    EXPECT_EQ(high.value.f32, 1.998f);
    EXPECT_FALSE(readOnly);
    // Gamma has a list of values and no range, so it is refused here and asked for as a list
    // below.
    EXPECT_EQ(constants->GetClipAttributeRange(camera, ZelkClipAttributeGamma, &low, &high, &readOnly), E_INVALIDARG);
    EXPECT_EQ(constants->GetClipAttributeRange(unknownCamera, ZelkClipAttributeContrast, &low, &high, &readOnly),
        E_INVALIDARG);
    EXPECT_EQ(
        constants->GetClipAttributeRange(nullptr, ZelkClipAttributeContrast, &low, &high, &readOnly), E_INVALIDARG);
    // The camera is unknown as well, but the null pointer is found first: the result is E_POINTER
    // and not E_INVALIDARG.
    EXPECT_EQ(constants->GetClipAttributeRange(unknownCamera, ZelkClipAttributeContrast, nullptr, &high, &readOnly),
        E_POINTER);
    // The read-only flag is optional. The type of the values depends on the attribute: a 16-bit
    // integer for the tint, a float for the contrast.
    EXPECT_EQ(constants->GetFrameAttributeRange(camera, ZelkFrameAttributeTint, &low, &high, nullptr), S_OK);
    EXPECT_EQ(low.value.s16, -150);

    std::array<VARIANT, 16> names{};
    EXPECT_EQ(constants->GetClipAttributeList(camera, ZelkClipAttributeGamma, names.data(), &count, nullptr), S_OK);
    ASSERT_EQ(count, names.size());
    EXPECT_EQ(cfStringToString(names[15].value.string), "ARRI LogC4");
    // The variants hold strings that the test has to release, or they would leak.
    for (VARIANT& name : names) VariantClear(&name);

    std::array<uint32_t, 64> isos{};
    // Goes in as the room in the array, 64, and comes back as the number of ISO values written.
    uint32_t isoCount = isos.size();
    // Without an array, the call tells only how many values there are.
    EXPECT_EQ(constants->GetFrameAttributeList(camera, ZelkFrameAttributeIso, nullptr, &count, nullptr), S_OK);
    EXPECT_EQ(constants->GetIsoList(camera, 1, isos.data(), &isoCount, &readOnly, 1), S_OK);
    EXPECT_EQ(isoCount, count);
    // Just the filled part is checked, because the zeros behind it would break the order.
    EXPECT_TRUE(std::is_sorted(isos.begin(), isos.begin() + isoCount));
    EXPECT_EQ(constants->GetIsoList(camera, 0, nullptr, &isoCount, &readOnly, 1), S_OK);
    EXPECT_TRUE(readOnly);
    EXPECT_EQ(constants->GetIsoList(camera, 1, isos.data(), nullptr, nullptr, 1), E_INVALIDARG);
}

} // namespace
} // namespace zelk::test
