// The built-in back-end. Its buffers are plain memory, so most of its operations have nothing to do. Its devices are
// the instruction sets that we have kernels for.

#pragma once

#include "decode/services/back_end.h"
#include "platform/cpu_info.h"

#include <array>
#include <string>

namespace zelk {

// Both interfaces read the same list: a device index is a position in the order of adding, while
// an id is what the set itself reports. Entries are never removed or moved, so an index stays
// valid.
class InstructionSetRegistry final : public DecoderDeviceList, public InstructionSetLookup {
public:
    InstructionSetRegistry();

    uint64_t getDeviceCount() override { return entryCount; }
    uint64_t getDefaultDeviceIndex() override { return selectedIndex; }
    const char* getDeviceName(uint64_t index) override;
    uint32_t getDeviceId(uint64_t index) override;
    bool createContextAndCommandQueue(uint64_t index, void** contextOut, void** commandQueueOut) override;
    void releaseContextAndCommandQueue(void*, void*) override {}
    void reserved7() override {}

    uint32_t getSelectedId() override;
    bool hasInstructionSet(uint32_t id) override { return findInstructionSet(id) != nullptr; }
    InstructionSetServices* findInstructionSet(uint32_t id) override;
    InstructionSetKernels* getKernels(uint32_t id) override;

    // Adds the instruction sets that libraries in the directory offer for the processor.
    bool loadPlugins(const std::string& directory, const CpuInfo& cpu);

private:
    // The flag keeps a repeated loadPlugins() call from adding the same set twice.
    struct Plugin {
        const char* name;
        bool loaded = false;
    };
    bool loadPlugin(Plugin& plugin, const std::string& directory);
    void add(InstructionSetServices* services);
    // With an empty list this wraps around to the largest uint64_t. The bounds checks in
    // getDeviceName() and getDeviceId() then yield null and 0, so getSelectedId() is 0 when there
    // is no set.
    void selectLast() { selectedIndex = entryCount - 1; }

    // The registry doesn't own these. Three slots are enough for the built-in set, AVX and AVX2;
    // those from entryCount on are null.
    std::array<InstructionSetServices*, 3> entries{};
    uint64_t entryCount = 0;
    uint64_t selectedIndex = 0;
    Plugin avx{"InstructionSetServicesAVX"};
    Plugin avx2{"InstructionSetServicesAVX2"};
};

// Allocation and copying aren't offered here: they return null and false. What remains is mapping,
// the device list and textures.
class CpuDecoderServices final : public DecoderServices {
public:
    void* allocateResource(void*, void*, uint64_t, uint32_t) override { return nullptr; }
    void releaseResource(void*, void*, void*) override {}
    void reserved5() override {}
    DecoderDeviceList* getDeviceList(uint32_t, uint32_t) override { return &registry; }
    void* reserved7() override { return nullptr; }
    void* reserved8() override { return nullptr; }
    void* reserved9() override { return nullptr; }
    bool copyDeviceToDevice(void*, void*, void*, uint64_t, void*, uint64_t, uint64_t, bool) override { return false; }
    bool copyHostToDevice(void*, void*, const void*, uint64_t, void*, uint64_t, bool) override { return false; }
    bool copyDeviceToHost(void*, void*, void*, uint64_t, void*, uint64_t, bool) override { return false; }
    void* reserved13() override { return nullptr; }
    void reserved14() override {}
    // A resource is itself a host address, so mapping just adds the offset in bytes, and
    // unmapResource() has nothing to undo. An offset of 256 gives the address 256 bytes past the
    // resource.
    void* mapResource(void*, void*, void* resource, uint64_t, uint64_t offset, uint32_t) override
    {
        return static_cast<char*>(resource) + offset;
    }
    void unmapResource(void*, void*, void*, void*, uint32_t) override {}
    void* getResourceHostPointer(void*) override { return nullptr; }
    void reserved18() override {}
    uint32_t getPreferredTextureFormat() override;
    TextureResource* createTextureResource(
        void* context, void* commandQueue, uint32_t width, uint32_t height, uint32_t format) override;
    DecoderPipeline* createDecodePipeline() override { return nullptr; }

    InstructionSetLookup* getInstructionSetLookup() { return &registry; }
    // The directory must end with a separator. A second call probes the processor again but skips
    // libraries that are already loaded, even if the directory is a different one.
    bool loadInstructionSetPlugins(const std::string& directory)
    {
        return registry.loadPlugins(directory, probeCpuInfo());
    }

private:
    InstructionSetRegistry registry;
};

} // namespace zelk
