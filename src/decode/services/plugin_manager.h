// Knows the six decode back-ends, loads their libraries when they are first asked for, and hands out their services.
// The back-end for the processor is built in.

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
    virtual int setPluginDirectoryFromAddress(const void* address); // returns 1, or 0 for a null address
    virtual int setPluginDirectory(const char* directory);
    virtual float getParameter(int32_t index);
    virtual void setParameter(int32_t index, float value);
    virtual InstructionSetLookup* getInstructionSetLookup();
    virtual ~DecoderPluginManager();
    virtual int setPluginDirectory(const std::string& directory); // unloads every back-end; returns 0 for an empty one

    void useOwnDirectory(); // goes back to the directory that the library was loaded from

private:
    struct DecoderBackendEntry {
        std::atomic<DecoderServices*> services = nullptr;
        void* library = nullptr;
    };
    bool loadDecoderLibrary(uint64_t index); // call it under the mutex
    void unloadEntries();                    // call it under the mutex

    std::array<DecoderBackendEntry, backEndCount> entries;
    std::mutex mutex;
    // This must be absolute from the start. The loader may know the library by a relative path, and the working
    // directory may change later.
    const std::string ownDirectory;
    std::string pluginDirectory; // searched first; ends with '/', like ownDirectory
    std::array<float, 12> parameters{};
};

// Returns the only manager of the process. It is made when the library is loaded.
DecoderPluginManager& decoderPluginManager();

// Returns the plug-in directory for the library or program that holds this address: a bundle's "Libraries" folder, or
// else its own directory.
std::string pluginDirectoryFromAddress(const void* address);
std::string pluginDirectoryOfModule(std::string moduleDirectory);

} // namespace zelk
