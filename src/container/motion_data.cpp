#include "container/motion_data.h"

#include "platform/process_wide.h"

namespace zelk {
namespace {

CVNQTMovie::MetadataKeyDescriptor describe(uint32_t localKeyId, const char* name)
{
    constexpr uint32_t fieldNamespace = code("fiel");
    constexpr uint32_t textDatatype = 1;
    return {localKeyId, fieldNamespace, name, textDatatype, 0, name};
}

} // namespace

const std::array<CVNQTMovie::MetadataKeyDescriptor, 2>& motionDataDescriptors()
{
    static ProcessWide descriptors(std::array{
        describe(code("mogy"), "com.corvantine.motiondata.gyroscope"),
        describe(code("moac"), "com.corvantine.motiondata.accelerometer"),
    });
    return *descriptors;
}

} // namespace zelk
