#include "Engine/Dx9/DxClip.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

// Solves m * x = b by Gaussian elimination. Returns false if there is no unique solution. The matrices of wide views
// have tiny determinants, which is why this uses doubles.
bool Solve(f64 (&m)[4][4], f64 (&b)[4], f64 (&x)[4]) {
    for (int column = 0; column < 4; ++column) {
        int pivot = column;
        for (int row = column + 1; row < 4; ++row)
            if (std::fabs(m[row][column]) > std::fabs(m[pivot][column]))
                pivot = row;
        if (m[pivot][column] == 0)
            return false;
        std::swap(m[pivot], m[column]);
        std::swap(b[pivot], b[column]);
        for (int row = column + 1; row < 4; ++row) {
            f64 factor = m[row][column] / m[column][column];
            for (int k = column; k < 4; ++k)
                m[row][k] -= factor * m[column][k];
            b[row] -= factor * b[column];
        }
    }
    for (int row = 3; row >= 0; --row) {
        f64 sum = b[row];
        for (int k = row + 1; k < 4; ++k)
            sum -= m[row][k] * x[k];
        x[row] = sum / m[row][row];
    }
    return true;
}

}  // namespace

// Makes `plane` the near plane of a projection. The device clips everything whose depth is below 0, so the depth is
// replaced with the distance from the plane.
void MatrixObliqueClip(const GrMatrix44& view, const GrMatrix44& projection, const GrPlane& plane, GrMatrix44& out) {
    f64 worldToClip[4][4] = {};
    for (int r = 0; r < 4; ++r)
        for (int c = 0; c < 4; ++c)
            for (int k = 0; k < 4; ++k)
                worldToClip[r][c] += f64(view.m[r][k]) * projection.m[k][c];
    out = projection;

    // Convert the plane to clip space. For every point p in the world, the distance must stay the same:
    // p * worldToClip * clipPlane = p * worldPlane
    f64 worldPlane[4] = {plane.a, plane.b, plane.c, plane.d}, clipPlane[4];
    if (!Solve(worldToClip, worldPlane, clipPlane))
        return;                                   // use the projection as it is

    // Scale the distance so that it is at most 1 in the farthest corner of the view. Then the far plane clips nothing.
    // In clip space, x and y are from -1 to 1, and z is from 0 to 1.
    f64 maxDistance = std::fabs(clipPlane[0]) + std::fabs(clipPlane[1]) + std::max(clipPlane[2], 0.0) + clipPlane[3];
    // The third column of the projection calculates the depth.
    for (int r = 0; r < 4; ++r) {
        f64 depth = 0;
        for (int k = 0; k < 4; ++k)
            depth += projection.m[r][k] * clipPlane[k];
        out.m[r][2] = f32(maxDistance > 0 ? depth / maxDistance : depth);
    }
}
