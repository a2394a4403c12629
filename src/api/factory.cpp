// The factory lives from the first call of the exported function until its last release. Back-end libraries stay loaded
// for the same time.

#include "api/factory.h"

#include "api/clip/anamorphic.h"
#include "api/codec.h"
#include "api/devices/pipeline_devices.h"
#include "decode/services/plugin_manager.h"
#include "platform/cpu_info.h"
#include "platform/process_wide.h"

#include <mutex>

namespace zelk {
namespace {

std::mutex factoryMutex;
ZelkFactory* factoryInstance = nullptr; // guarded by the mutex

} // namespace

IZelkFactory* ZelkFactory::acquire()
{
    const std::lock_guard lock(factoryMutex);
    if (!probeCpuInfo().hasNeon) return nullptr;
    if (factoryInstance) {
        factoryInstance->AddRef();
    } else {
        decoderPluginManager().useOwnDirectory();
        decoderPluginManager().getDecoderServices(CpuBackEnd);
        factoryInstance = new ZelkFactory;
        isLibraryInUse = true;
    }
    return factoryInstance;
}

// Counts down under the mutex, so that acquire() finds either a live factory or none.
uint32_t ZelkFactory::Release()
{
    const std::lock_guard lock(factoryMutex);
    const uint32_t left = --references;
    if (left == 0) {
        decoderPluginManager().unloadAll();
        factoryInstance = nullptr;
        isLibraryInUse = false;
        delete this;
    }
    return left;
}

HRESULT ZelkFactory::queryFurther(REFIID id, void** out)
{
    if (id != IID_DecoderPluginManager) return E_NOINTERFACE;
    *out = &decoderPluginManager();
    return S_OK;
}

HRESULT ZelkFactory::CreateCodec(IZelkCodec** codec)
{
    return giveObject(codec, [&] { return new ZelkCodec(*this); });
}

HRESULT ZelkFactory::CreatePipelineIterator(uint32_t interop, IZelkPipelineIterator** iterator)
{
    return giveObject(iterator, [&] { return new ZelkPipelineIterator(interop, *this); });
}

HRESULT ZelkFactory::CreatePipelineDeviceIterator(
    ZelkPipeline pipeline, uint32_t interop, IZelkPipelineDeviceIterator** iterator)
{
    return giveObject(iterator, [&] { return new ZelkPipelineDeviceIterator(pipeline, interop, *this); });
}

HRESULT ZelkFactory::CreateAnamorphicOverride(IZelkAnamorphicOverride** anamorphic)
{
    return giveObject(anamorphic, [] { return new ZelkAnamorphicOverride; });
}

} // namespace zelk

IZelkFactory* CreateCorvantineRawFactoryInstance()
try {
    return zelk::ZelkFactory::acquire();
} catch (...) {
    return nullptr;
}
