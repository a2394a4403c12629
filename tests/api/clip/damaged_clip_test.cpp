// Opens clips with random damage, develops their frames and exports them.

#include "decode/frame_header.h"
#include "frame_encoder.h"
#include "fuzz.h"
#include "temporary_folder.h"
#include "test_caller.h"
#include "values.h"

#include <algorithm>
#include <array>

namespace zelk::test {
namespace {

// Each round stores one of four frame layouts with a few bytes changed. A failure at any step just
// skips the frame or ends the round, so the counts at the end are what shows that enough rounds
// still got through: a codec that refused everything would pass without them.
TEST_F(CodecTest, DamagedClipsGivePicturesOrFailures)
{
    constexpr ZelkResolutionScale scales[] = {ZelkResolutionScaleFull, ZelkResolutionScaleHalf,
        ZelkResolutionScaleQuarter, ZelkResolutionScaleEighth, ZelkResolutionScaleFullFlipped,
        ZelkResolutionScaleEighthFlipped};
    constexpr ZelkResourceFormat formats[] = {
        ZelkResourceFormatRgba8, ZelkResourceFormatPlanar16, ZelkResourceFormatBgraFloat};
    ClipSettings settings{.frames = 2, .width = 192, .height = 96, .alignment = 64};
    std::vector<Bytes> frames;
    for (uint32_t variant = 0; variant < 4; ++variant) {
        const auto [width, height] = variant == 3 ? std::pair(288u, 72u) : std::pair(192u, 96u); // as stored
        frames.push_back(encodeFrame({.width = width, .height = height, .layoutVariant = variant}, movingScene(0)));
    }
    const TemporaryFolder folder;
    const std::string path = folder / "clip.zelk", exportPath = folder / "export.zelk";
    std::array<uint32_t, 4> pictures{}; // of each layout variant
    uint32_t exports = 0;
    fuzz(300, [&](std::mt19937& random, uint32_t round) {
        settings.frame = [&](uint32_t) {
            Bytes frame = frames[round % frames.size()];
            const bool inHeader = random() % 2;
            // Bytes 0 to 7 stay as they are. About half of the frames are changed in bytes 8 to
            // 199 and the others behind the header, so both regions are hit equally often whatever
            // their sizes.
            const size_t start = inHeader ? 8 : frameHeaderSize, end = inHeader ? 200 : frame.size();
            // Zero to seven changes, so about one frame in eight stays whole.
            for (uint32_t changes = random() % 8; changes != 0; --changes) {
                frame[start + random() % (end - start)] = uint8_t(random());
            }
            return frame;
        };
        writeClip(path, settings);
        if (random() % 2) writeFile(path, damageFile(readFile(path), random()));

        Ref<IZelkClip> clip;
        if (codec->OpenClip(Text(path), Out(clip)) != S_OK) return;
        IZelkJob* job = nullptr;
        for (uint64_t index = 0; index < settings.frames; ++index) {
            if (read(*clip, index) != S_OK) continue;
            // Keeps a reference of its own to the fixture's current frame until the job has
            // finished.
            const Ref<IZelkFrame> source = frame;
            source->SetResolutionScale(scales[random() % std::size(scales)]);
            source->SetResourceFormat(formats[random() % std::size(formats)]);
            if (source->CreateDecodeAndProcessJob(nullptr, nullptr, &job) == S_OK && finish(job) == S_OK)
                ++pictures[round % frames.size()];
        }
        if (random() % 4 != 0) return;
        if (clip->CreateTrimJob(Text(exportPath), 0, 2, nullptr, nullptr, &job) != S_OK) return;
        if (finish(job) != S_OK) return;
        openClip(*codec, exportPath);
        // An export fails when its target exists, so the file must go before a later round uses
        // the path again.
        std::filesystem::remove(exportPath);
        ++exports;
    });
    // Each layout gets 75 of 300 rounds with two frames each, so 150 pictures is the most it can
    // reach.
    EXPECT_GT(*std::ranges::min_element(pictures), 25u);
    EXPECT_GT(exports, 10u);
}

} // namespace
} // namespace zelk::test
