/*
 * Finds, loads and unloads the back-ends, and works out the directories in which their libraries
 * are sought. getDecoderServices() first reads an atomic pointer without locking, and takes the
 * mutex to load only when that is null. Changing the directory unloads the back-ends under the
 * same mutex, so the next request searches the new place. Service pointers that came from a
 * library must not be used after that.
 */
#include "decode/services/plugin_manager.h"

#include "decode/services/cpu_decoder_services.h"
#include "platform/dynamic_library.h"
#include "platform/process_wide.h"

#include <filesystem>

namespace zelk {
namespace {

struct BackEndDescription {
    const char* libraryStem;
    const char* displayName;
};

// Indexed by BackEnd, so the order of the rows must match the enumeration. The CPU row's library
// stem isn't used for loading, because that back-end is built in.
constexpr std::array<BackEndDescription, backEndCount> decoderBackendTable = {{
    {"DecoderMetal", "Metal"},
    {"DecoderCUDA", "CUDA"},
    {"DecoderOpenCL", "OpenCL"},
    {"DecoderCPU", "CPU"},
    {"DecoderRef", "Reference"},
    {"DecoderHalide", "Halide"},
}};

ProcessWide<CpuDecoderServices> cpuDecoderServices;
ProcessWide<DecoderPluginManager> manager;

} // namespace

std::string pluginDirectoryOfModule(std::string directory)
{
    // The comparisons below expect no slash at the end. "/opt/CorvantineRawAPI.framework/" becomes
    // "/opt/CorvantineRawAPI.framework/Libraries/", while "/opt/bin/" comes back unchanged.
    if (directory.ends_with('/')) directory.pop_back();
    if (directory.ends_with("CorvantineRawAPI.framework") ||
        directory.ends_with("CorvantineRawAPI.framework/Versions/A")) {
        directory += "/Libraries";
    }
    return directory + '/';
}

std::string pluginDirectoryFromAddress(const void* address)
{
    if (!address) return {};
    return std::filesystem::absolute(pluginDirectoryOfModule(moduleDirectoryOf(address)));
}

DecoderPluginManager& decoderPluginManager()
{
    return *manager;
}

// The address of a function in this library serves to find the library's own directory.
// ownDirectory must stay declared before pluginDirectory, which is initialised from it.
DecoderPluginManager::DecoderPluginManager()
    : ownDirectory(pluginDirectoryFromAddress(reinterpret_cast<const void*>(&decoderPluginManager))),
      pluginDirectory(ownDirectory)
{
    parameters[0] = parameters[1] = 1;
}

DecoderPluginManager::~DecoderPluginManager()
{
    unloadEntries();
}

const char* DecoderPluginManager::getDecoderName(uint64_t index)
{
    return index < backEndCount ? decoderBackendTable[index].displayName : nullptr;
}

DecoderServices* DecoderPluginManager::getDecoderServices(uint64_t index)
{
    if (index >= backEndCount) return nullptr;
    std::atomic<DecoderServices*>& services = entries[index].services;
    // Pairs with the release store in loadDecoderLibrary(): a thread that sees the pointer also
    // sees what was written before it.
    if (DecoderServices* const loaded = services.load(std::memory_order_acquire)) return loaded;
    const std::lock_guard lock(mutex);
    return loadDecoderLibrary(index) ? services.load() : nullptr;
}

bool DecoderPluginManager::loadDecoderLibrary(uint64_t index)
{
    DecoderBackendEntry& entry = entries[index];
    // Another thread may have loaded the back-end while this one waited for the mutex.
    if (entry.services) return true;
    if (index == CpuBackEnd) {
        // entry.library stays null here, so unloading merely clears the pointer. Instruction sets
        // that were already added remain in the registry, even when the directory changes.
        entry.services = &*cpuDecoderServices;
        return cpuDecoderServices->loadInstructionSetPlugins(pluginDirectory);
    }
    for (const std::string& folder : {pluginDirectory, ownDirectory,
             ownDirectory + "CorvantineRawAPI.framework/Libraries/", ownDirectory + "CorvantineRawAPI/"}) {
        void* const library = openDynamicLibrary((folder + decoderBackendTable[index].libraryStem).c_str());
        const auto getServices = reinterpret_cast<DecoderServices* (*)()>(findDynamicSymbol(library, "GetServices"));
        DecoderServices* const services = getServices ? getServices() : nullptr;
        // A library without GetServices, or whose GetServices returns null, counts as not found,
        // and the search goes on in the next folder.
        if (!services) {
            closeDynamicLibrary(library);
            continue;
        }
        entry.library = library;
        entry.services.store(services, std::memory_order_release);
        return true;
    }
    return false;
}

void DecoderPluginManager::unloadEntries()
{
    for (DecoderBackendEntry& entry : entries) {
        // Cleared before the library closes, so that the lock-free path stops handing out the
        // pointer. The exchange leaves a null handle, so a second unloading doesn't close the
        // library again.
        entry.services = nullptr;
        closeDynamicLibrary(std::exchange(entry.library, nullptr));
    }
}

void DecoderPluginManager::unloadAll()
{
    const std::lock_guard lock(mutex);
    unloadEntries();
}

void DecoderPluginManager::useOwnDirectory()
{
    setPluginDirectory(ownDirectory);
}

int DecoderPluginManager::setPluginDirectoryFromAddress(const void* address)
{
    return setPluginDirectory(pluginDirectoryFromAddress(address));
}

int DecoderPluginManager::setPluginDirectory(const char* directory)
{
    // The explicit std::string selects the other overload; a plain pointer would call this one
    // again. Null becomes an empty string, which is refused with 0.
    return setPluginDirectory(std::string(directory ? directory : ""));
}

int DecoderPluginManager::setPluginDirectory(const std::string& directory)
{
    // Refused before anything is unloaded, so a failed call changes nothing.
    if (directory.empty()) return 0;
    const std::lock_guard lock(mutex);
    unloadEntries();
    pluginDirectory = directoryWithTrailingSlash(directory);
    return 1;
}

float DecoderPluginManager::getParameter(int32_t index)
{
    return index >= 0 && index < int32_t(parameters.size()) ? parameters[index] : 0;
}

void DecoderPluginManager::setParameter(int32_t index, float value)
{
    if (index >= 0 && index < int32_t(parameters.size())) parameters[index] = value;
}

InstructionSetLookup* DecoderPluginManager::getInstructionSetLookup()
{
    // This doesn't load the CPU back-end. Until getDecoderServices() has done so, the look-up
    // knows the built-in set at most.
    return cpuDecoderServices->getInstructionSetLookup();
}

} // namespace zelk
