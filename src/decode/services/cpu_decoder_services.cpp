/*
 * Keeps a list of instruction sets and presents it as the devices of the processor back-end. The
 * constructor enters the built-in set if hasKernelInstructions() allows it; loadPlugins() then
 * appends sets from libraries and moves the selection to the last entry. Device queries go by
 * position in the list, kernel queries by id.
 */
#include "decode/services/cpu_decoder_services.h"

#include "decode/services/instruction_set_services.h"
#include "platform/dynamic_library.h"
#include "platform/gl_texture.h"

namespace zelk {

InstructionSetRegistry::InstructionSetRegistry()
{
    if (hasKernelInstructions()) add(&neonInstructionSetServices());
    selectLast();
}

void InstructionSetRegistry::add(InstructionSetServices* services)
{
    // A set that finds the array full is dropped without notice, so another plug-in needs a larger
    // array.
    if (entryCount < entries.size()) entries[entryCount++] = services;
}

const char* InstructionSetRegistry::getDeviceName(uint64_t index)
{
    return index < entryCount ? entries[index]->getName() : nullptr;
}

uint32_t InstructionSetRegistry::getDeviceId(uint64_t index)
{
    return index < entryCount ? entries[index]->getId() : 0;
}

bool InstructionSetRegistry::createContextAndCommandQueue(uint64_t, void** contextOut, void** commandQueueOut)
{
    *contextOut = *commandQueueOut = nullptr;
    return true;
}

uint32_t InstructionSetRegistry::getSelectedId()
{
    return getDeviceId(selectedIndex);
}

InstructionSetServices* InstructionSetRegistry::findInstructionSet(uint32_t id)
{
    for (uint64_t i = 0; i < entryCount; ++i) {
        if (entries[i]->getId() == id) return entries[i];
    }
    return nullptr;
}

InstructionSetKernels* InstructionSetRegistry::getKernels(uint32_t id)
{
    InstructionSetServices* services = findInstructionSet(id);
    return services ? services->getKernels() : nullptr;
}

bool InstructionSetRegistry::loadPlugins(const std::string& directory, const CpuInfo& cpu)
{
    // AVX goes before AVX2, so that AVX2 ends up last, and thus selected, where the processor has
    // both. A failure returns before selectLast() and leaves the selection as it was.
    if (cpu.hasAvx && !loadPlugin(avx, directory)) return false;
    if (cpu.hasAvx2 && !loadPlugin(avx2, directory)) return false;
    selectLast();
    return true;
}

bool InstructionSetRegistry::loadPlugin(Plugin& plugin, const std::string& directory)
{
    if (plugin.loaded) return true;
    // The name is appended as it stands, so the directory must end with a separator.
    void* library = openDynamicLibrary((directory + plugin.name).c_str());
    const auto getServices =
        reinterpret_cast<InstructionSetServices* (*)()>(findDynamicSymbol(library, "GetInstructionSetServices"));
    if (!getServices) {
        closeDynamicLibrary(library);
        return false;
    }
    // The handle isn't kept. The library stays open from here on, because the list points to its
    // services.
    add(getServices());
    return plugin.loaded = true;
}

uint32_t CpuDecoderServices::getPreferredTextureFormat()
{
    return preferredGlTextureFormat;
}

TextureResource* CpuDecoderServices::createTextureResource(void*, void*, uint32_t width, uint32_t height, uint32_t)
{
    return createGLTextureResource(width, height).release();
}

} // namespace zelk
