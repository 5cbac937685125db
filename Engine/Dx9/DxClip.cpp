#include "Engine/Dx9/DxClip.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

// x with m * x = b; false when there is none. The matrices of wide views have tiny determinants, hence the doubles.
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

void MatrixObliqueClip(const GrMatrix44& view, const GrMatrix44& projection, const GrPlane& plane, GrMatrix44& out) {
    out = projection;
    f64 toClip[4][4] = {}, world[4] = {plane.a, plane.b, plane.c, plane.d}, clip[4];
    for (int r = 0; r < 4; ++r)
        for (int c = 0; c < 4; ++c)
            for (int k = 0; k < 4; ++k)
                toClip[r][c] += f64(view.m[r][k]) * projection.m[k][c];
    if (!Solve(toClip, world, clip))
        return;

    // The depth becomes the distance from the plane. Scaled so that the farthest corner of the view comes to 1 at
    // most, nothing in it falls behind the far plane.
    f64 largest = std::fabs(clip[0]) + std::fabs(clip[1]) + std::max(clip[2], 0.0) + clip[3];
    for (int r = 0; r < 4; ++r) {
        f64 depth = 0;
        for (int k = 0; k < 4; ++k)
            depth += projection.m[r][k] * clip[k];
        out.m[r][2] = f32(largest > 0 ? depth / largest : depth);
    }
}
