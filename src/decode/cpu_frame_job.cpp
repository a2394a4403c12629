/*
 * Splits the work on one frame into row-based tasks and carries them out. prepare() comes first:
 * it checks the request, divides the decoded buffer into planes and picks the tile decoder. If a
 * picture is wanted, preparePicture() then picks the kernels, and buildGraph() turns these choices
 * into a graph. Tile tasks fill the planes; later stages filter them, optionally rebuild them in a
 * separate buffer and write the output. The graph's nodes point back to the job, so the job, its
 * request and its parameter block must stay in place until the graph has run.
 */
#include "decode/cpu_frame_job.h"

#include "decode/tiles/tile_boundary_filter.h"

#include <algorithm>
#include <utility>

namespace zelk {
namespace {

// A band reads at most this many rows above and below its own, whichever kernel and resampling it uses.
constexpr uint32_t rowsAbove = 3, rowsBelow = 4;

constexpr uint32_t bandRows = 16;

// Rounds the band height up to whole row groups, so that no group is split between two bands.
// Groups of 6 rows would give bands of 18.
uint32_t outputBandRows(uint32_t anamorphicMode)
{
    return uint32_t(roundUp(bandRows, uint64_t(rowGroups[anamorphicMode].planeRows)));
}

} // namespace

TileDecodeJob buildTileDecodeJob(const ZelkFrameHeader& header, const TileGeometry& geometry,
    const MacroblockPlanes& planes, uint32_t tileColumn, uint32_t tileRow)
{
    const TileSpan &columns = geometry.columns[tileColumn], &rows = geometry.rows[tileRow];
    // Partition entries from scaleCount on stay zero, which lets them pass the offset check in
    // decodeTileTask().
    TileDecodeJob tile{};
    for (size_t i = 0; i < planes.size(); ++i) tile.planes[i] = planes[i].startingAt(columns.first, rows.first);
    tile.widthBlocks = columns.decoded;
    tile.heightBlocks = rows.decoded;
    tile.header = &header;
    tile.ditherState[0] = header.ditherSeed[0];
    // The tile's number is repeated in all four 16-bit parts of the state. Column 2, row 3 gives
    // 67, or 0x43, so the seed is combined with 0x0043004300430043. The result depends on the
    // tile's position and not on the order in which tiles are decoded.
    tile.ditherState[1] = header.ditherSeed[1] ^ (tileColumn * 32 + tileRow) * 0x0001000100010001;
    for (uint32_t i = 0; i < header.scaleCount; ++i) {
        const TilePartition range = tilePartition(header, i, tileColumn, tileRow);
        tile.partitionOffsets[i] = range.offset;
        tile.partitionSizes[i] = range.size;
    }
    return tile;
}

bool CpuFrameJob::prepare(uint32_t flags, const FrameJobRequest& frame, InstructionSetServices& instructionSet)
{
    // These three members are set before the checks because makesPicture() and placePlanes() read
    // them.
    jobFlags = flags;
    request = &frame;
    header = frame.frameHeader;
    const JobBufferSet& buffers = frame.buffers;
    if ((flags & JobFlagsCpuStages) == 0) return false;
    if ((flags & JobFlagDecode) && !buffers.decodedBuffer.pointer) return false;
    if (frame.lutSize > 255) return false;
    // A table size and a table pointer must come together: one without the other is refused.
    if (makesPicture() && (frame.lutSize == 0) != (buffers.lutBuffer.pointer == nullptr)) return false;
    const auto layout = computeTileGeometry(*header, frame.scaleIndex, *frame.scaledGeometry);
    // The sizes themselves aren't used here. The call only finds out whether they can be computed
    // for this frame.
    if (!layout || !computeBufferSizes(*header, 0, 0, flags, frame.scaleIndex, frame.resourceFormat)) return false;
    geometry = *layout;
    placePlanes();

    instructionSet.prepareTileDecoding(factors, frame.scaleIndex, *header, frame);
    tileDecoder = instructionSet.selectTileDecoder(flags, frame.scaleIndex, *header);
    return tileDecoder != nullptr;
}

// The decoded buffer holds the three planes and then the aux plane. For back-ends it holds coefficients instead of
// samples: one record for each macroblock, or three planes in which each macroblock's coefficients lie together.
void CpuFrameJob::placePlanes()
{
    // The job is used again, and buildGraph() takes a non-null planes[3].data as a sign that there
    // is an aux plane. One left from an earlier frame must not remain.
    planes = {};
    const uint32_t across = geometry.blocksAcross, down = geometry.blocksDown;
    auto* next = static_cast<uint8_t*>(request->buffers.decodedBuffer.pointer);
    // Places a plane at next and moves next behind it, so the order of the calls is the order in
    // memory.
    const auto place = [&](MacroblockPlane& plane, BlockSize block) {
        plane = makeSamplePlane(next, block, across);
        next += down * block.rows * plane.pitch;
    };
    if (jobFlags & JobFlagCoefficientPlanes) {
        const BlockSize &block = blockSizePair(*header), &subBlock = subBlockSizePair(*header);
        const size_t lineBytes = header->width * sizeof(uint16_t);
        // The samples of a block lie together. With blocks of 16 by 16 and a width of 1920, a
        // block takes 512 bytes and a row of blocks 16 * 3840 = 61440.
        planes[0] = {next, 1, block.rows * block.columns * sizeof(uint16_t), block.rows * lineBytes};
        next += header->height * lineBytes;
        place(planes[1], {1, subBlock.rows * subBlock.columns});
        place(planes[2], {1, subBlock.rows * subBlock.columns});
    } else if ((jobFlags & JobFlagDecode) && !(jobFlags & JobFlagAuxPlane)) {
        place(planes[0], {1, InterleavedBlockSamples[header->layoutVariant][request->scaleIndex]});
    } else {
        place(planes[0], geometry.block.plane0);
        place(planes[1], geometry.block.chroma);
        place(planes[2], geometry.block.chroma);
    }
    if (hasAuxPlane(*header, request->scaleIndex)) planes[3] = {next, 1, auxBytes(*header), across * auxBytes(*header)};
}

DecodedPlanes CpuFrameJob::decodedPlanes() const
{
    return {planes[0].at<uint16_t>(0, 0), planes[1].at<int16_t>(0, 0), planes[2].at<int16_t>(0, 0),
        int(geometry.planeWidth), int(geometry.planeHeight)};
}

OutputRequest CpuFrameJob::outputRequest() const
{
    return {header->layoutVariant, request->scaleIndex, request->resourceFormat, request->lutSize,
        request->anamorphicMode, geometry.rectangle, geometry.chromaRectangle, geometry.planeHeight};
}

bool CpuFrameJob::preparePicture(
    std::shared_ptr<const OutputKernelParams> pictureParams, InstructionSetServices& instructionSet)
{
    params = std::move(pictureParams);
    const uint32_t variant = header->layoutVariant, scale = request->scaleIndex;
    kernel = instructionSet.selectOutputKernel(
        variant, request->resourceFormat, scale, *params, request->flipVertical == 1, request->lutSize);
    if (!kernel) return false;

    // Null tells buildGraph() and outputKernelTask() that the kernel reads the decoded planes. It
    // must be reset here because the returns below may leave it untouched.
    reconstruction = nullptr;
    const bool cells = variant != 0;
    if (request->anamorphicMode == 0 || (!cells && scale != 0)) return true;
    reconstruction = instructionSet.selectReconstructionDriver(variant, scale);
    const size_t planeSamples = size_t(geometry.planeWidth) * geometry.planeHeight;
    // Cells need all three planes rebuilt. Otherwise only the two colour planes are, and plane 0
    // is read from the decoded buffer.
    const size_t samples = planeSamples * (cells ? 3 : 2);
    if (samples > reconstructionSamples) {
        // The buffer only grows, so smaller frames use it again. The old one is freed first, which
        // avoids holding both, and its size is zeroed, so a failed allocation is tried again next
        // time.
        freeReconstructionBuffer();
        reconstructionBuffer = makeAlignedBuffer<uint16_t>(samples, 32);
        if (!reconstructionBuffer) return false;
        reconstructionSamples = samples;
    }
    auto* colour = reinterpret_cast<int16_t*>(reconstructionBuffer.get());
    reconstructed = {planes[0].at<uint16_t>(0, 0), colour, colour + planeSamples};
    // Plane 0 lies behind the two colour planes. For 1920 by 1080 samples it starts at sample
    // 4147200.
    if (cells) reconstructed.plane0 = reconstructionBuffer.get() + 2 * planeSamples;
    return true;
}

void CpuFrameJob::freeReconstructionBuffer()
{
    reconstructionSamples = 0;
    reconstructionBuffer = nullptr;
}

// The graph calls a plain function with an untyped pointer. Each method gets its own instance of
// this one, which turns the pointer back into the job.
template <CpuFrameJob::Work work>
void CpuFrameJob::run(void* job, uint32_t index)
{
    (static_cast<CpuFrameJob*>(job)->*work)(index);
}

template <CpuFrameJob::Work work>
void CpuFrameJob::addTasks(uint32_t first, uint32_t count, uint32_t firstRow, uint32_t endRow)
{
    const TaskGraph::Node node = graph.add({run<work>, this, first, count});
    for (const StageTask& before : previousStage) {
        // The new tasks read from firstRow - 3 up to endRow + 4. Rows 16 to 32 thus need 13 to 36,
        // and wait for earlier bands that start at 0, 16 and 32 but not for the one at 48. The
        // margin is added to before.endRow because firstRow - 3 would wrap at the top of the
        // picture.
        if (before.firstRow < endRow + rowsBelow && firstRow < before.endRow + rowsAbove)
            graph.addDependency(before.node, node);
    }
    stage.push_back({firstRow, endRow, node});
}

template <CpuFrameJob::Work work>
void CpuFrameJob::addBands(uint32_t rows)
{
    // Bands count from the top of the crop, and the last may be shorter. A crop at y = 8 with 1080
    // rows has 68 bands of 16; band 67 covers rows 1080 to 1088.
    const OutputRect& crop = geometry.rectangle;
    if (crop.width == 0) return;
    // The last rows go first: they were just decoded and are still in the processor's cache.
    for (uint32_t band = (crop.height + rows - 1) / rows; band-- > 0;)
        addTasks<work>(band, 1, crop.y + band * rows, crop.y + std::min((band + 1) * rows, crop.height));
}

// The stages are tile rows, boundary filter, reconstruction and output. A task waits only for the tasks of the stage
// before that finish rows it reads.
TaskGraph& CpuFrameJob::buildGraph()
{
    graph.clear();
    previousStage.clear();
    stage.clear();
    if (jobFlags & JobFlagDecode) {
        const uint32_t blockRows = geometry.block.plane0.rows;
        for (uint32_t i = 0; i < geometry.tileRows; ++i) {
            const TileSpan& rows = geometry.rows[i];
            // One node holds all tiles of a tile row, numbered row by row as decodeTileTask()
            // expects. The range uses covered, not decoded, because the task also clears the
            // blocks that aren't decoded.
            addTasks<&CpuFrameJob::decodeTileTask>(i * geometry.tileColumns, geometry.tileColumns,
                rows.first * blockRows, (rows.first + rows.covered) * blockRows);
        }
        endStage();
    }
    if ((jobFlags & JobFlagBoundaryFilter) && request->boundaryFilterEnabled && planes[3].data) {
        // A single task for the whole height: it waits for all tile rows, and whatever follows
        // waits for it.
        addTasks<&CpuFrameJob::filterTileBoundariesTask>(0, 1, 0, geometry.planeHeight);
        endStage();
    }
    // A skipped stage doesn't call endStage(), so previousStage still holds the last stage that
    // was added and the bands wait for that one.
    if (makesPicture() && reconstruction) {
        addBands<&CpuFrameJob::reconstructionTask>(bandRows);
        endStage();
    }
    if (makesPicture()) addBands<&CpuFrameJob::outputKernelTask>(outputBandRows(request->anamorphicMode));
    return graph;
}

void CpuFrameJob::endStage()
{
    // Swapping before clearing lets both vectors keep their memory for the next stage.
    std::swap(previousStage, stage);
    stage.clear();
}

void CpuFrameJob::decodeTileTask(uint32_t tileIndex)
{
    // Undoes the numbering of buildGraph(): with 4 columns, index 6 is column 2 of row 1.
    const uint32_t tileColumn = tileIndex % geometry.tileColumns, tileRow = tileIndex / geometry.tileColumns;
    const TileDecodeJob tile = buildTileDecodeJob(*header, geometry, planes, tileColumn, tileRow);
    const TileSpan &columns = geometry.columns[tileColumn], &rows = geometry.rows[tileRow];
    // Clear whatever no decoder will write. Otherwise the picture shows what the buffer held before.
    const bool readable = std::all_of(tile.partitionOffsets, std::end(tile.partitionOffsets),
        [&](uint32_t offset) { return offset <= header->frameSize; });
    // This must run before the decoder, which then writes over the cleared blocks. A tile with an
    // offset beyond the frame's data is cleared and not decoded at all.
    if (!readable || columns.decoded != columns.covered || rows.decoded != rows.covered)
        for (const MacroblockPlane& plane : tile.planes) plane.clear(0, 0, columns.covered, rows.covered);
    if (readable) tileDecoder(tile, factors, static_cast<const uint8_t*>(request->buffers.bitstream.pointer));
}

void CpuFrameJob::filterTileBoundariesTask(uint32_t)
{
    if (auxBits(*header) % 8 != 0) return; // values of 4 or 12 bits hold no weights for these edges
    filterTileBoundaries({planes[0], planes[3], header->edgeFilterWeights.data()}, geometry);
}

void CpuFrameJob::reconstructionTask(uint32_t band)
{
    // Must use the same band height as the addBands() call for this stage. In a crop of 1080 rows,
    // band 67 starts at row 1072 and has 8 rows left.
    const uint32_t row = band * bandRows, height = geometry.rectangle.height;
    reconstruction(
        reconstructed, decodedPlanes(), *params, geometry.rectangle.y + row, std::min(bandRows, height - row));
}

void CpuFrameJob::outputKernelTask(uint32_t band)
{
    const DecodedPlanes decoded = decodedPlanes();
    const uint16_t* plane0 = reconstruction ? reconstructed.plane0 : decoded.plane0;
    const int16_t* plane1 = reconstruction ? reconstructed.plane1 : decoded.plane1;
    const int16_t* plane2 = reconstruction ? reconstructed.plane2 : decoded.plane2;
    // The decoded stride also fits the rebuilt planes, as they are planeWidth samples wide too.
    // The kernel gets the band's number and height instead of a row, so the height must equal the
    // one in buildGraph().
    kernel(static_cast<uint8_t*>(request->buffers.processedBuffer.pointer), params.get(), plane0, plane1, plane2,
        &geometry.rectangle, uint16_t(decoded.stride), uint16_t(band),
        uint16_t(outputBandRows(request->anamorphicMode)),
        static_cast<const float*>(request->buffers.lutBuffer.pointer), request->lutSize);
}

} // namespace zelk
