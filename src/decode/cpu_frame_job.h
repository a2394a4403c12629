// Decodes and develops one frame on the processor: lays out its planes, builds its task graph and does the work of each
// task. The scheduler uses the object again for later frames, so that their memory is already there.

#pragma once

#include "decode/decode_state.h"
#include "decode/services/instruction_set_services.h"
#include "decode/tile_geometry.h"
#include "decode/tiles/dequantisation.h"
#include "platform/memory.h"
#include "platform/task_graph.h"

#include <memory>
#include <vector>

namespace zelk {

// The planes are those of the whole frame.
TileDecodeJob buildTileDecodeJob(const ZelkFrameHeader& header, const TileGeometry& geometry,
    const MacroblockPlanes& planes, uint32_t tileColumn, uint32_t tileRow);

class CpuFrameJob {
public:
    // Lays the frame out. Returns false when the frame can't be decoded or a buffer is missing. The request must stay
    // until the graph has run.
    bool prepare(uint32_t jobFlags, const FrameJobRequest& request, InstructionSetServices& instructionSet);

    // When makesPicture() is true, the caller gets a parameter block for outputRequest() and hands it to
    // preparePicture(), which chooses the kernels. That returns false when the format has no kernel or when memory runs
    // out. The job holds the block until releaseParams().
    bool makesPicture() const { return jobFlags & JobFlagProcess; }
    OutputRequest outputRequest() const;
    bool preparePicture(std::shared_ptr<const OutputKernelParams> params, InstructionSetServices& instructionSet);
    void releaseParams() { params = nullptr; }

    TaskGraph& buildGraph();
    void freeReconstructionBuffer();

private:
    using Work = void (CpuFrameJob::*)(uint32_t index);
    struct StageTask {
        uint32_t firstRow, endRow; // rows of plane 0 that the task finishes
        TaskGraph::Node node;
    };

    void placePlanes();
    DecodedPlanes decodedPlanes() const;
    template <Work work>
    static void run(void* job, uint32_t index);
    template <Work work>
    void addTasks(uint32_t first, uint32_t count, uint32_t firstRow, uint32_t endRow);
    template <Work work>
    void addBands(uint32_t rows);
    void endStage();

    void decodeTileTask(uint32_t tile);
    void filterTileBoundariesTask(uint32_t);
    void reconstructionTask(uint32_t band);
    void outputKernelTask(uint32_t band);

    uint32_t jobFlags;
    const FrameJobRequest* request;
    const ZelkFrameHeader* header;
    TileGeometry geometry;
    MacroblockPlanes planes;

    DequantisationBlock factors;
    TileDecoder tileDecoder;

    std::shared_ptr<const OutputKernelParams> params;
    OutputKernel kernel;
    ReconstructionDriver reconstruction; // null when the kernel reads the decoded planes
    ReconstructedPlanes reconstructed;
    AlignedBuffer<uint16_t> reconstructionBuffer;
    size_t reconstructionSamples = 0;

    TaskGraph graph;
    std::vector<StageTask> previousStage, stage;
};

} // namespace zelk
