// The camera's input curve turns decoded samples into linear values on 16 bits.

#pragma once

#include "kernels/params.h"

#include <cmath>

namespace zelk {

// Copies the curve's coefficients out of the parameters and evaluates a straight line below the
// knee and a quadratic from the knee on.
struct InputCurve {
    float slope, offset;
    float quadratic, linear, constant;
    float knee;

    explicit InputCurve(const OutputKernelParams& params)
        : slope(params.curveSlope),
          offset(params.curveOffset),
          quadratic(params.curveQuadratic),
          linear(params.curveLinear),
          constant(params.curveConstant),
          knee(params.curveKnee)
    {
    }

    float operator()(float value) const
    {
        const float low = std::fma(slope, value, offset);
        const float high = std::fma(std::fma(quadratic, value, linear), value, constant);
        // A value exactly at the knee takes the quadratic. NaN fails the comparison and comes out
        // of the line as NaN.
        return value >= knee ? high : low;
    }
};

} // namespace zelk
