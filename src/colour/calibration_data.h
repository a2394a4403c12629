/*
 * Declares the constant table of 43 camera models that model lookups search.
 */
#pragma once

#include "colour/camera_calibration.h"

namespace zelk {

extern const std::array<CameraCalibrationTable, 43> cameraCalibrationTables;

} // namespace zelk
