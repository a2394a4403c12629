// Row-major 3 x 3 matrices.

#pragma once

#include <array>

namespace zelk {

using Vector3 = std::array<float, 3>;
using Matrix3 = std::array<float, 9>;

constexpr Vector3 operator*(const Matrix3& m, const Vector3& v)
{
    return {m[0] * v[0] + m[1] * v[1] + m[2] * v[2], m[3] * v[0] + m[4] * v[1] + m[5] * v[2],
        m[6] * v[0] + m[7] * v[1] + m[8] * v[2]};
}

// The product applies b first: (a * b) * v equals a * (b * v), apart from rounding.
constexpr Matrix3 operator*(const Matrix3& a, const Matrix3& b)
{
    // The braces set all nine elements to zero, which the loops need because they add to them.
    Matrix3 product{};
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column)
            for (int i = 0; i < 3; ++i) product[3 * row + column] += a[3 * row + i] * b[3 * i + column];
    return product;
}

} // namespace zelk
