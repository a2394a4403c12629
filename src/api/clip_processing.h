// The settings that decide how a clip is developed: condensed from its metadata into one block, and the detached copy
// of them that a caller may change and hand to a job.

#pragma once

#include "api/object.h"
#include "api/post_3d_lut.h"
#include "colour/camera_calibration.h"
#include "colour/names.h"
#include "colour/processing_key.h"
#include "decode/frame_header.h"

#include <string>

namespace zelk {

class ZelkCodec;

// A clip and a copy of its attributes answer it with a new copy of their block, which belongs to whoever asked.
constexpr REFIID IID_ClipProcessingBlock = iid("9843BE21-955E-421D-905B-76E35CDC69FE");

struct ClipProcessingBlock {
    CameraCalibration calibration; // the block counts as filled only when it is found
    FrameRectangle cropRect{};
    uint16_t highlightRecovery = 0;
    uint16_t colourScienceGeneration = 4;
    uint32_t gamut = 0;
    uint32_t gamma = 0;
    int32_t gamutCompression = -1; // 1 on, 0 off, -1 automatic
    float analogGain = 1;
    bool analogGainIsConstant = true;
    ToneCurveValues toneCurve{1, 1, 0.5f, 1, 1, 0, 1};
    uint16_t videoBlackLevel = 0;
    uint32_t lutMode = lutDisabled;
    Ref<ZelkPost3DLut> embeddedLut;
    Ref<ZelkPost3DLut> sidecarLut;
    uint32_t anamorphicMode = 0;
    bool anamorphicOverridden = false;

    // The 3D LUT that the mode chooses; null without one.
    ZelkPost3DLut* activePost3DLut() const { return lutFor(lutMode); }
    ZelkPost3DLut* lutFor(uint32_t mode) const;
    bool allowsLutMode(uint32_t mode) const { return mode == lutDisabled || lutFor(mode); }
};

// Calls `visit(attribute, value)` for every setting that is a plain number.
template <class Block, class Visit>
void visitNumbers(Block& block, Visit&& visit)
{
    visit(code("tcon"), block.toneCurve.contrast);
    visit(code("tsat"), block.toneCurve.saturation);
    visit(code("tmid"), block.toneCurve.midpoint);
    visit(code("thih"), block.toneCurve.highlights);
    visit(code("tsha"), block.toneCurve.shadows);
    visit(code("tblk"), block.toneCurve.blackLevel);
    visit(code("twit"), block.toneCurve.whiteLevel);
    visit(code("tvbl"), block.videoBlackLevel);
    visit(code("hlry"), block.highlightRecovery);
    visit(code("csgn"), block.colourScienceGeneration);
}

// Calls `visit(attribute, index, name, indexOfName)` for every setting that is chosen by name.
template <class Block, class Visit>
void visitNames(Block& block, Visit&& visit)
{
    visit(code("gama"), block.gamma, gammaNames[block.gamma], gammaFromName);
    visit(code("gamt"), block.gamut, gamutNames[block.gamut], gamutFromName);
    visit(code("lutm"), block.lutMode, post3dLutModeNames[block.lutMode], lutModeFromName);
}

// The block behind an interface that a caller hands in. False for an object that is not this library's.
bool readProcessingBlock(IZelkClipProcessingAttributes& attributes, ClipProcessingBlock& block);

// Reads an attribute of the block; E_FAIL for one of an absent 3D LUT.
HRESULT getClipAttribute(const ClipProcessingBlock& block, uint32_t attribute, VARIANT* value);

class ZelkClipProcessingAttributes final : public Object<IZelkClipProcessingAttributes> {
public:
    ZelkClipProcessingAttributes(ClipProcessingBlock block, ZelkCodec& codec);

    HRESULT GetClipAttribute(uint32_t attribute, VARIANT* value) override;
    HRESULT SetClipAttribute(uint32_t attribute, const VARIANT* value) override;
    HRESULT GetClipAttributeRange(uint32_t attribute, VARIANT* low, VARIANT* high, bool* readOnly) override;
    HRESULT GetClipAttributeList(uint32_t attribute, VARIANT* values, uint32_t* count, bool* readOnly) override;
    HRESULT GetIsoList(uint32_t* values, uint32_t* count, bool* readOnly) override;
    HRESULT GetPost3DLut(IZelkPost3DLut** lut) override;

private:
    HRESULT queryFurther(REFIID id, void** out) override;
    HRESULT setNumber(uint32_t attribute, const VARIANT& value);
    HRESULT setName(uint32_t attribute, const VARIANT& value);
    HRESULT setLutPart(uint32_t attribute, const VARIANT& value);

    Ref<ZelkCodec> codec;
    ClipProcessingBlock block;
    // What the sidecar's 3D LUT is made of. Callers set the parts one by one.
    Ref<SharedFloatBuffer> lutData;
    std::string lutName;
    std::string lutTitle;
    uint16_t lutSize = 0;
};

} // namespace zelk
