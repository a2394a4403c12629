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

// "com.corvantine" stands in for the prefix of real cameras. If you change it, do so in clip_maker.cpp, too.
// ClipReader.OpensClipsOfEveryLayout then still fails, since the clips in tests/data keep this prefix, and
// DamagedMovieTest.GivesWhatIsStillSound may fail if the new one has another length.
const std::array<CVNQTMovie::MetadataKeyDescriptor, 2>& motionDataDescriptors()
{
    static ProcessWide descriptors(std::array{
        describe(code("mogy"), "com.corvantine.motiondata.gyroscope"),
        describe(code("moac"), "com.corvantine.motiondata.accelerometer"),
    });
    return *descriptors;
}

} // namespace zelk
