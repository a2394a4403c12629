// Knows the six decode back-ends, finds and loads their libraries at the first request and hands out their services.
// The one for the processor is built in.

#pragma once

#include "decode/services/back_end.h"

#include <array>
#include <atomic>
#include <mutex>
#include <string>

namespace zelk {

enum BackEnd : uint64_t {
    MetalBackEnd,
    CudaBackEnd,
    OpenClBackEnd,
    CpuBackEnd,
    ReferenceBackEnd,
    HalideBackEnd,
    backEndCount
};

// Callers reach it through the factory's private identifier, so the order of its operations is fixed.
class DecoderPluginManager {
public:
    DecoderPluginManager();

    virtual const char* getDecoderName(uint64_t index);          // null for an unknown index
    virtual DecoderServices* getDecoderServices(uint64_t index); // null when it can't be loaded
    virtual void unloadAll();
    virtual int setPluginDirectoryFromAddress(const void* address); // 1, or 0 for a null address
    virtual int setPluginDirectory(const char* directory);
    virtual float getParameter(int32_t index);
    virtual void setParameter(int32_t index, float value);
    virtual InstructionSetLookup* getInstructionSetLookup();
    virtual ~DecoderPluginManager();
    virtual int setPluginDirectory(const std::string& directory); // unloads every back-end; 0 for an empty one

    void useOwnDirectory(); // the one that the library was loaded from, as at first

private:
    struct DecoderBackendEntry {
        std::atomic<DecoderServices*> services = nullptr;
        void* library = nullptr;
    };
    bool loadDecoderLibrary(uint64_t index); // under the mutex
    void unloadEntries();                    // under the mutex

    std::array<DecoderBackendEntry, backEndCount> entries;
    std::mutex mutex;
    // Absolute from the start: the loader may know the library by a path from the working directory of that moment.
    const std::string ownDirectory;
    std::string pluginDirectory; // looked through first; ends with '/', like the other
    std::array<float, 12> parameters{};
};

// The process-wide one, made when the library is loaded.
DecoderPluginManager& decoderPluginManager();

// The plug-in directory that belongs to the image holding the address: a bundle's "Libraries" folder or the
// image's own directory.
std::string pluginDirectoryFromAddress(const void* address);
std::string pluginDirectoryOfModule(std::string moduleDirectory);

} // namespace zelk
