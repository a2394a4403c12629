// For each macroblock, tile by tile, the encoder transforms, quantises and writes codes.

#include "frame_encoder.h"

#include "bitstream_format.h"
#include "decode/tiles/dequantisation.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <future>
#include <numbers>
#include <utility>

namespace zelk::test {
namespace {

// The camera's curve at base gain: light as 16-bit levels with black at 512, and 12-bit codes with black at 96.
float levelOf(float light)
{
    // Light 0 gives 512 and light 1 gives 65535; anything brighter is cut off here, so scenes may
    // go beyond 1.
    return 512 + 65023 * std::clamp(light, 0.0f, 1.0f);
}

// Solves level = square * code² + linear * code + constant for the code: 512 gives 96 and 65535
// gives 4095. Callers pass at least 512, which keeps the root's argument positive.
float codeOf(float level)
{
    constexpr float square = 0.0035658453f, linear = 1.3153577f, constant = 352.86282f;
    return (std::sqrt(linear * linear + 4 * square * (level - constant)) - linear) / (2 * square);
}

// Collects bits from the highest bit of each byte down: the first three bits 101 make the byte
// 0xA0.
class BitWriter {
public:
    // The code is text made of the digits 0 and 1, one character for each bit.
    void put(std::string_view code)
    {
        for (char bit : code) put(bit - '0', 1);
    }
    // Writes the lowest count bits, highest first, and ignores those above them. A count of 0
    // writes nothing, which the value bits of a zero difference rely on.
    void put(uint32_t bits, int count)
    {
        for (int i = count - 1; i >= 0; --i, ++bitCount) {
            if (bitCount % 8 == 0) bytes.push_back(0);
            bytes.back() |= uint8_t((bits >> i & 1) << (7 - bitCount % 8));
        }
    }

    // Partitions begin at multiples of 8 bytes. An empty one must not come before one with data.
    Bytes finish()
    {
        // Fills up with zero bytes: 9 bytes become 16, and an empty partition still takes 8.
        bytes.resize(std::max<size_t>((bytes.size() + 7) / 8 * 8, 8));
        // The bytes move out but bitCount stays, so a writer must take no more bits after this.
        return std::move(bytes);
    }

private:
    Bytes bytes;
    size_t bitCount = 0;
};

// Returns how many bits a level takes. Negative levels begin with a zero bit.
int sizeOf(int value)
{
    return std::bit_width(uint32_t(std::abs(value)));
}
void putValue(BitWriter& writer, int value, int size)
{
    // A negative value is stored as value + 2^size - 1. With size 3, 5 becomes 101 and -5 becomes
    // 010, so the first bit tells the sign.
    writer.put(uint32_t(value < 0 ? value + (1 << size) - 1 : value), size);
}

using Partitions = std::vector<BitWriter>;

// Writes levels in coding order. Symbols of partitions that the frame leaves out are dropped.
void putLevels(Partitions& partitions, const BlockFormat& format, const std::vector<int>& levels, int& predictor)
{
    // Takes the symbols of partitions that are left out, so that the code below needs no special
    // case. Its bits are thrown away on return.
    BitWriter dropped;
    const auto partitionAfter = [&](int index) -> BitWriter& {
        const auto& ends = format.partitionEnds;
        // Each end is the last index that belongs to its partition, and the ends must ascend. If
        // the ends were 5 and 20, index 5 would go to the first partition and index 6 to the
        // second.
        const size_t i = size_t(std::lower_bound(ends.begin(), ends.end(), index) - ends.begin());
        return i < partitions.size() ? partitions[i] : dropped;
    };

    // The first level is coded as its difference from that of the previous block of the same kind:
    // 7 after 10 gives -3, which has category 2 and the bits 00. Levels reach 4095 either way, so
    // a difference can need 13 bits.
    const int difference = levels[0] - predictor, category = sizeOf(difference);
    predictor = levels[0];
    partitions[0].put(dcCode(category));
    putValue(partitions[0], difference, category);

    int last = 0;
    for (int i = 1; i < int(levels.size()); ++i) {
        if (levels[size_t(i)] == 0) continue;
        // One code covers a run of at most 15 zeros, so longer runs first skip 16 positions at a
        // time. From last = 0 to i = 20, one skip moves last to 16, and a run of 3 remains.
        for (; i - last > 16; last += 16) partitionAfter(last).put(coefficientCode(15, 0));
        const int size = sizeOf(levels[size_t(i)]);
        // The position of the previous symbol picks the partition, not i, because i becomes known
        // only through the code itself.
        BitWriter& writer = partitionAfter(last);
        writer.put(coefficientCode(i - last - 1, size));
        putValue(writer, levels[size_t(i)], size);
        last = i;
    }
    // The end code is written even when the last position holds a level.
    partitionAfter(last).put(coefficientCode(0, 0));
}

// Writes blocks of samples with an orthonormal DCT and a division by the quantisation steps.
class BlockCoder {
public:
    BlockCoder(const BlockFormat& format, const uint16_t* steps, float scale)
        : format(format), across(basis(format.columns)), down(basis(format.rows))
    {
        // Positions in the coding order count down the columns, but the steps lie row by row. With
        // 8 rows and 8 columns, position 10 is column 1, row 2, and its step is number 17.
        for (int position : format.order)
            scaledSteps.push_back(scale * steps[position % format.rows * format.columns + position / format.rows]);
    }

    // Transforms across first, then down, one coefficient at a time in coding order. It changes
    // nothing in the coder, so threads can share one as long as each has its own partitions and
    // predictor.
    void put(Partitions& partitions, const float* samples, size_t stride, int& predictor) const
    {
        const size_t columns = size_t(format.columns), rows = size_t(format.rows);
        // The fixed size limits blocks to 12 samples in each direction.
        float half[12][12] = {}; // [horizontal frequency][row]
        for (size_t y = 0; y < rows; ++y)
            for (size_t u = 0; u < columns; ++u)
                for (size_t x = 0; x < columns; ++x) half[u][y] += samples[y * stride + x] * across[u * columns + x];
        std::vector<int> levels;
        for (size_t i = 0; i < format.order.size(); ++i) {
            const size_t u = size_t(format.order[i]) / rows, v = size_t(format.order[i]) % rows;
            float sum = 0;
            for (size_t y = 0; y < rows; ++y) sum += half[u][y] * down[v * rows + y];
            // Rounds to the nearest level. The limit keeps each level within 12 bits besides its
            // sign.
            levels.push_back(std::clamp(int(std::lround(sum / scaledSteps[i])), -4095, 4095));
        }
        putLevels(partitions, format, levels, predictor);
    }

private:
    static std::vector<float> basis(int size)
    {
        // Row k holds the cosine of frequency k, scaled to length 1. With size 8, row 0 is about
        // 0.354 throughout, so an 8 x 8 block of equal samples c gets a first coefficient of 8c.
        std::vector<float> values;
        for (int k = 0; k < size; ++k)
            for (int n = 0; n < size; ++n)
                values.push_back(float(
                    std::sqrt((k ? 2.0 : 1.0) / size) * std::cos((2 * n + 1) * k * std::numbers::pi / (2 * size))));
        return values;
    }

    // Only a reference is kept, so the format must outlive the coder.
    const BlockFormat& format;
    std::vector<float> across, down; // [frequency][sample]
    std::vector<float> scaledSteps;  // in coding order
};

// The vectors take their sizes from the three numbers, and red copies blue, so the order of the
// members matters.
struct MacroblockSamples {
    size_t columns, rows, halfRows; // layout variant 3 halves the colour differences only across
    std::vector<float> full = std::vector<float>(columns * rows); // around 0
    std::vector<float> blue = std::vector<float>(columns / 2 * halfRows), red = blue;
};

// With three planes, a macroblock holds the brightness and the colour differences of the codes. With cells, it holds
// the code of each sample's brightness, and codes of the colour differences for the first and the last sample of a
// cell.
void fillMacroblock(MacroblockSamples& block, bool cells, const std::vector<Light>& light)
{
    // The curve has no negative side, so it is applied to the size of the difference, and the sign
    // is put back afterwards. Equal channels give about 0, and the largest difference gives about
    // 1000.
    const auto cellDifference = [](float channel, float green) {
        const float difference = levelOf(channel) - levelOf(green);
        return std::copysign((codeOf(512 + std::abs(difference)) - 96) / 4, difference);
    };
    for (size_t i = 0; i < light.size(); ++i) {
        const float red = levelOf(light[i].red), green = levelOf(light[i].green), blue = levelOf(light[i].blue);
        // Cells take the code of the mean level, while planes take a mean of the codes that counts
        // green twice. Subtracting 2048 centres the range: black at 96 becomes -1952.
        block.full[i] =
            (cells ? codeOf((red + green + blue) / 3) : (codeOf(red) + 2 * codeOf(green) + codeOf(blue)) / 4) - 2048;
    }
    // This is 1 when the colour differences are halved only across, otherwise 2.
    const size_t cellRows = block.rows / block.halfRows;
    for (size_t i = 0; i < block.blue.size(); ++i) {
        // Finds the top left sample of cell i. With 16 columns and cells of two rows, i = 9 gives
        // x = 2 and y = 2.
        const size_t x = i % (block.columns / 2) * 2, y = i / (block.columns / 2) * cellRows;
        const Light* cell = &light[y * block.columns + x];
        if (cells) {
            // The last sample is the bottom right one, or the right neighbour when a cell has one
            // row.
            const Light &first = cell[0], &last = cell[(cellRows - 1) * block.columns + 1];
            block.blue[i] = cellDifference(first.blue, first.green);
            block.red[i] = cellDifference(last.red, last.green);
            continue;
        }
        // The block is used again for each macroblock, so the sums must start from 0. Dividing by
        // 8 takes the mean of four corners and halves it. The lower corners need cells of two
        // rows.
        block.blue[i] = block.red[i] = 0;
        for (size_t corner : {size_t(0), size_t(1), block.columns, block.columns + 1}) {
            const float green = codeOf(levelOf(cell[corner].green));
            block.blue[i] += (codeOf(levelOf(cell[corner].blue)) - green) / 8;
            block.red[i] += (codeOf(levelOf(cell[corner].red)) - green) / 8;
        }
    }
}

struct TileGrid {
    std::vector<uint16_t> columnWidths; // in stored samples, as is the next one
    uint32_t rowHeight;
    uint32_t rows;
};

// Widths given in the settings are used as they are, and so is the number of rows when a row
// height is given. Otherwise whole macroblocks are shared out.
TileGrid layTiles(const FrameSettings& settings, uint32_t blockColumns, uint32_t blockRows)
{
    TileGrid grid{settings.columnWidths, settings.rowHeight, settings.tileRows};
    const uint32_t across = settings.width / blockColumns, down = settings.height / blockRows;
    if (grid.columnWidths.empty()) {
        // No more tiles than macroblocks, so that none is empty, but at least one. The differences
        // of rounded products spread the remainder: 10 macroblocks in 4 tiles give 2, 3, 2 and 3.
        const uint32_t count = std::clamp(settings.tileColumns, 1u, std::max(across, 1u));
        for (uint32_t i = 0; i < count; ++i)
            grid.columnWidths.push_back(uint16_t((across * (i + 1) / count - across * i / count) * blockColumns));
        // Samples that fill no macroblock count towards the last tile's width, though encodeTile
        // leaves them out.
        grid.columnWidths.back() = uint16_t(grid.columnWidths.back() + settings.width % blockColumns);
    }
    if (grid.rowHeight == 0) {
        grid.rows = std::clamp(settings.tileRows, 1u, std::max(down, 1u));
        // Rounds down to whole macroblocks. The last row takes the rest, since encodeFrame extends
        // it to the frame's height.
        grid.rowHeight = down / grid.rows * blockRows;
    }
    return grid;
}

// All tile threads share one coder, so picture and settings.auxValue are called from several
// threads at once and must allow that.
struct FrameCoder {
    const FrameSettings& settings;
    const Picture& picture;
    BlockCoder full, half;
    uint32_t columns, rows, halfRows; // of a macroblock
    uint32_t partitions;
    uint32_t auxBits;

    // Encodes the stored samples from x to endX and from y to endY, as far as they fill macroblocks.
    std::vector<Bytes> encodeTile(uint32_t x, uint32_t y, uint32_t endX, uint32_t endY) const
    {
        Partitions writers(partitions);
        MacroblockSamples block{columns, rows, halfRows};
        std::vector<Light> light(columns * rows);
        // Prediction starts from 0 in each tile, so tiles can be encoded in any order. There is
        // one predictor each for full, blue and red.
        int predictors[3] = {};
        // The divisions round down, so a tile should begin at a multiple of the macroblock's size.
        const uint32_t firstRow = y / rows, endRow = firstRow + (endY - y) / rows;
        const uint32_t firstColumn = x / columns, endColumn = firstColumn + (endX - x) / columns;
        for (uint32_t row = firstRow; row < endRow; ++row) {
            for (uint32_t column = firstColumn; column < endColumn; ++column) {
                // The picture is asked for the middle of each sample, as a fraction of the frame's
                // width and height.
                for (uint32_t i = 0; i < light.size(); ++i)
                    light[i] = picture((float(column * columns + i % columns) + 0.5f) / float(settings.width),
                        (float(row * rows + i / columns) + 0.5f) / float(settings.height));
                fillMacroblock(block, settings.layoutVariant != 0, light);
                // The two full blocks lie side by side, hence the stride of a whole macroblock.
                // They share a predictor, so the right one is predicted from the left.
                for (size_t side : {0, 1})
                    full.put(writers, block.full.data() + side * columns / 2, columns, predictors[0]);
                half.put(writers, block.blue.data(), columns / 2, predictors[1]);
                half.put(writers, block.red.data(), columns / 2, predictors[2]);
                // The value follows the macroblock's four blocks in the first partition. Column
                // and row count from the frame's corner, not the tile's. Without a function, zeros
                // fill the place.
                const uint32_t auxValue = settings.auxValue ? settings.auxValue(column, row) : 0;
                writers[0].put(auxValue, int(auxBits));
            }
        }
        std::vector<Bytes> bytes;
        for (BitWriter& writer : writers) bytes.push_back(writer.finish());
        return bytes;
    }
};

float noise(float x, float y, float time)
{
    // Depends on nothing but the arguments, so a frame encoded twice is the same. Adding both
    // halves of the hash makes values near 0 the most frequent, within -1 to just under 1.
    uint32_t hash = std::bit_cast<uint32_t>(x) * 0x9E3779B1 ^ std::bit_cast<uint32_t>(y) * 0x85EBCA77 ^
                    std::bit_cast<uint32_t>(time) * 0xC2B2AE3D;
    for (int i = 0; i < 2; ++i) hash = (hash ^ hash >> 15) * 0x2C1B3C6D;
    return (float(hash >> 16) + float(hash & 0xFFFF)) / 65536 - 1;
}

} // namespace

// Encodes all tiles in parallel, then fills in the header and appends the partitions while noting
// their offsets.
Bytes encodeFrame(const FrameSettings& settings, const Picture& picture)
{
    const uint32_t variant = settings.layoutVariant, blockMode = variant == 0 ? 0 : variant - 1;
    const BlockFormat &fullFormat = blockFormat(variant, false), &halfFormat = blockFormat(variant, true);
    const uint32_t columns = uint32_t(fullFormat.columns) * 2, rows = uint32_t(fullFormat.rows);
    // scaleOffset is the number of partitions left out at the end. At least one must remain,
    // because putLevels writes the first level to partition 0 in any case.
    const uint32_t partitions = variant == 0 ? 1 : 4, kept = partitions - settings.scaleOffset;
    const TileGrid grid = layTiles(settings, columns, rows);

    // Use the built-in quantisation steps. Frames of three planes carry their own table, and we give them the same
    // steps.
    ZelkFrameHeader tables{};
    tables.layoutVariant = 1;
    tables.flags = uint16_t(blockMode << 3);
    tables.quantTableSelect = settings.quantTableSelect;
    const uint16_t *fullSteps = fullPlaneQuantTable(tables), *halfSteps = halfPlaneQuantTable(tables);
    // Higher values give coarser steps. At quality 28, full blocks use the table's steps as they
    // are (32 / 32) and half blocks use half of theirs (16 / 32). Half blocks never go below 4 /
    // 32.
    const float quality = float(settings.quality) + 4;
    const FrameCoder coder{settings, picture, BlockCoder(fullFormat, fullSteps, quality / 32),
        BlockCoder(halfFormat, halfSteps, std::max(std::ceil(quality / 2), 4.0f) / 32), columns, rows,
        uint32_t(halfFormat.rows), kept, settings.auxDepthCode * (blockMode == 1 ? 8u : 4u)};

    std::vector<std::future<std::vector<Bytes>>> tiles; // column after column
    uint32_t x = 0;
    for (uint32_t width : grid.columnWidths) {
        for (uint32_t row = 0; row < grid.rows; ++row) {
            const uint32_t y = row * grid.rowHeight;
            const uint32_t endY = row + 1 < grid.rows ? y + grid.rowHeight : settings.height;
            // Copies the coordinates, as x and y change while the tile is being encoded. The coder
            // is declared before the futures, whose destructors wait for their tasks, so it
            // outlives them even after an exception.
            tiles.push_back(
                std::async(std::launch::async, [=, &coder] { return coder.encodeTile(x, y, x + width, endY); }));
        }
        x += width;
    }

    // The header takes 4608 bytes, zero where nothing is set below, and the tiles' data follows
    // it.
    Bytes frame(4608);
    std::copy_n("zelk", 4, frame.begin());
    frame[8] = variant == 0 ? 2 : 4;
    frame[9] = settings.quality;
    frame[10] = uint8_t(grid.columnWidths.size());
    frame[11] = uint8_t(grid.rows);
    put16(frame, 12, uint16_t(settings.width));
    put16(frame, 14, uint16_t(settings.height));
    put16(frame, 16, uint16_t(grid.rowHeight));
    // auxDepthCode has just two bits before blockMode begins: 1, 2 and a scaleOffset of 1 give 2 +
    // 16 + 256 = 274.
    put16(frame, 18, uint16_t(settings.auxDepthCode << 1 | blockMode << 3 | settings.scaleOffset << 8));
    std::copy(settings.edgeWeights.begin(), settings.edgeWeights.end(), frame.begin() + 20);
    put16(frame, 28, settings.ditherLevel);
    put16(frame, 30, settings.ditherLevel);
    put16(frame, 32, 0xFFFF); // no limit for the DC steps
    put16(frame, 34, 0xFFFF);
    frame[36] = settings.quantTableSelect;
    // There is room for 32 widths before the partition offsets begin at 128.
    for (size_t i = 0; i < grid.columnWidths.size(); ++i) put16(frame, 64 + 2 * i, grid.columnWidths[i]);
    // Offsets and steps share the header: 1024 offsets fit between 128 and this table.
    for (size_t i = 0; variant == 0 && i < 64; ++i) put16(frame, 4224 + 2 * i, fullSteps[i]);
    for (size_t i = 0; variant == 0 && i < 32; ++i) put16(frame, 4352 + 2 * i, halfSteps[i]);
    put64(frame, 4592, settings.ditherSeed[0]);
    put64(frame, 4600, settings.ditherSeed[1]);

    // For each tile column, the first partitions of all its tiles come first, then the second ones and so on.
    size_t entry = 128;
    for (size_t column = 0; column < grid.columnWidths.size(); ++column) {
        std::vector<std::vector<Bytes>> columnTiles;
        // Waits for the tile and passes on its exception, if there was one.
        for (size_t row = 0; row < grid.rows; ++row) columnTiles.push_back(tiles[column * grid.rows + row].get());
        for (size_t partition = 0; partition < partitions; ++partition) {
            for (const auto& tile : columnTiles) {
                // Offsets count from the start of the frame. A partition that is left out still
                // gets an entry, equal to the offset of whatever comes next, but adds no bytes.
                put32(frame, entry, uint32_t(frame.size()));
                entry += 4;
                if (partition < kept) frame.insert(frame.end(), tile[partition].begin(), tile[partition].end());
            }
        }
    }
    // The total size is known only now that all partitions are in place.
    put32(frame, 4, uint32_t(frame.size()));
    return frame;
}

Picture movingScene(float time, float grain)
{
    // Everything is captured by value and nothing is changed, so the scene can be called from many
    // threads.
    return [=](float x, float y) {
        // These are reflectances: a white wall has 0.9. The sun is far brighter.
        Light light{0.25f + 0.5f * y, 0.35f + 0.4f * y, 0.65f + 0.1f * y};
        // The sun moves right with time. The factor 9/16 makes it round in a picture of 16:9.
        const float sunX = x - 0.2f - 0.05f * time, sunY = (y - 0.2f) * 0.5625f;
        // The small constant prevents a division by zero and limits the glow to 40 at the centre.
        const float glow = 0.0004f / (sunX * sunX + sunY * sunY + 0.00001f);
        light = {light.red + glow, light.green + 0.9f * glow, light.blue + 0.7f * glow};
        // Goes from the farthest hill to the nearest, and each one replaces what is behind it, the
        // sun included. Nearer hills begin lower and move faster.
        for (int hill = 0; hill < 4; ++hill) {
            const float h = float(hill), along = x + 0.02f * time * (h + 1);
            const float top = 0.45f + 0.12f * h + 0.05f * std::sin(along * (5 + 3 * h)) + 0.01f * std::sin(along * 47);
            if (y < top) continue;
            const float leaves = 0.8f + 0.3f * std::sin(along * 400) * std::sin((y - top) * 300 + 9 * along);
            light = {(0.32f - 0.06f * h) * leaves, (0.36f - 0.05f * h) * leaves, (0.30f - 0.08f * h) * leaves};
        }
        // A reflectance of 0.18 becomes a light of 1/60. The sun's centre reaches about 3.7 and is
        // cut off by levelOf. Grain scales all three channels alike, so it changes brightness but
        // not hue.
        const float exposure = (1 + grain * noise(x, y, time)) / (60 * 0.18f);
        return Light{light.red * exposure, light.green * exposure, light.blue * exposure};
    };
}

} // namespace zelk::test
