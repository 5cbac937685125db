#include "Engine/Graphics/GrMatrix.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

// Squared lengths of rows are treated as equal if they don't differ by more than this.
constexpr f32 SCALE_TOLERANCE = 0.01f;

f32 LengthSq(const f32* row) {
    return f32(f64(row[0]) * row[0] + f64(row[1]) * row[1] + f64(row[2]) * row[2]);
}

bool Differs(f32 a, f32 b) {
    return std::fabs(a - b) > SCALE_TOLERANCE;
}

// Calculates a * b. The fourth row of both matrices is (0, 0, 0, 1).
void MultiplyRows(f32 (&product)[3][4], const f32* const a[3], const f32* const b[3]) {
    for (int r = 0; r < 3; ++r) {
        for (int c = 0; c < 4; ++c) {
            f64 sum = f64(a[r][0]) * b[0][c] + f64(a[r][1]) * b[1][c] + f64(a[r][2]) * b[2][c];
            product[r][c] = f32(c == 3 ? sum + a[r][3] : sum);
        }
    }
}

}  // namespace

Vec3 GrMatrix34::TransformVector(const Vec3& v) const {
    return {m[0][0] * v.x + m[0][1] * v.y + m[0][2] * v.z,
            m[1][0] * v.x + m[1][1] * v.y + m[1][2] * v.z,
            m[2][0] * v.x + m[2][1] * v.y + m[2][2] * v.z};
}

Vec3 GrMatrix34::TransformPoint(const Vec3& p) const {
    Vec3 rotated = TransformVector(p);
    return {rotated.x + m[0][3], rotated.y + m[1][3], rotated.z + m[2][3]};
}

void GrMatrixIdentity(GrMatrix34& m) {
    m = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}, 0};
}

GrMatrix34& GrMatrixMultiply(GrMatrix34& result, const GrMatrix34& a, const GrMatrix34& b) {
    const f32* const rowsA[3] = {a.m[0], a.m[1], a.m[2]};
    const f32* const rowsB[3] = {b.m[0], b.m[1], b.m[2]};
    MultiplyRows(result.m, rowsA, rowsB);
    result.flags = a.flags | b.flags;
    return result;
}

void GrMatrixMultiplyRows(GrMatrix34& result, const GrMatrix34& src, const GrRow& row0, const GrRow& row1,
                          const GrRow& row2, u32 flags) {
    const f32* const rowsA[3] = {src.m[0], src.m[1], src.m[2]};
    const f32* const rowsB[3] = {row0, row1, row2};
    MultiplyRows(result.m, rowsA, rowsB);
    result.flags = src.flags | flags;
}

void GrMatrixPreMultiplyRows(GrMatrix34& result, const GrRow& row0, const GrRow& row1, const GrRow& row2, u32 flags,
                             const GrMatrix34& src) {
    const f32* const rowsA[3] = {row0, row1, row2};
    const f32* const rowsB[3] = {src.m[0], src.m[1], src.m[2]};
    MultiplyRows(result.m, rowsA, rowsB);
    result.flags = flags | src.flags;
}

void GrMatrixTranslate(GrMatrix34& result, const GrMatrix34& src, const Vec3& v) {
    result = src;
    for (auto& row : result.m)
        row[3] = f32(f64(row[0]) * v.x + f64(row[1]) * v.y + f64(row[2]) * v.z + row[3]);
}

void GrMatrixPreTranslate(GrMatrix34& result, const Vec3& v, const GrMatrix34& src) {
    result = src;
    result.m[0][3] += v.x;
    result.m[1][3] += v.y;
    result.m[2][3] += v.z;
}

void GrMatrixInvert(GrMatrix34& matrix) {
    const GrMatrix34 original = matrix;
    const auto& m = original.m;
    // Returns the determinant of the 2 x 2 matrix in the rows r0 and r1 and the columns c0 and c1 of `m`.
    auto getMinor = [&m](int r0, int c0, int r1, int c1) {
        return f64(m[r0][c0]) * m[r1][c1] - f64(m[r0][c1]) * m[r1][c0];
    };
    f64 det = getMinor(0, 0, 1, 1) * m[2][2] - getMinor(0, 0, 2, 1) * m[1][2] + getMinor(1, 0, 2, 1) * m[0][2];
    // Matrices that can't be inverted become 0. So do those that mirror, whose determinant is negative, and those whose
    // determinant isn't a number.
    if (!(det > 1e-8)) {
        std::memset(matrix.m, 0, sizeof(matrix.m));
        return;
    }

    f32 scale = f32(1.0 / det);
    matrix.m[0][0] = f32(getMinor(1, 1, 2, 2) * scale);
    matrix.m[0][1] = f32(-getMinor(0, 1, 2, 2) * scale);
    matrix.m[0][2] = f32(getMinor(0, 1, 1, 2) * scale);
    matrix.m[1][0] = f32(-getMinor(1, 0, 2, 2) * scale);
    matrix.m[1][1] = f32(getMinor(0, 0, 2, 2) * scale);
    matrix.m[1][2] = f32(-getMinor(0, 0, 1, 2) * scale);
    matrix.m[2][0] = f32(getMinor(1, 0, 2, 1) * scale);
    matrix.m[2][1] = f32(-getMinor(0, 0, 2, 1) * scale);
    matrix.m[2][2] = f32(getMinor(0, 0, 1, 1) * scale);
    for (auto& row : matrix.m)
        row[3] = f32(-(f64(row[0]) * m[0][3] + f64(row[1]) * m[1][3] + f64(row[2]) * m[2][3]));
}

void GrMatrixInvertOrthogonal(GrMatrix34& matrix) {
    ASSERT(!(matrix.flags & (GR_MATRIX_NON_UNIFORM | GR_MATRIX_PERSPECTIVE)));
    const GrMatrix34 original = matrix;
    // The inverse of a rotation is its transposed matrix. If the matrix also scales, the result has to be divided by
    // the square of the scale.
    const f32 inverseScaleSq = 1 / LengthSq(original.m[0]);
    for (int r = 0; r < 3; ++r) {
        f64 translation = 0;
        for (int c = 0; c < 3; ++c) {
            matrix.m[r][c] = original.m[c][r] * inverseScaleSq;
            translation += f64(original.m[c][r]) * original.m[c][3];
        }
        matrix.m[r][3] = f32(-translation) * inverseScaleSq;
    }
}

f32 GrMatrixGetMaxScale(const GrMatrix34& m) {
    if (!(m.flags & GR_MATRIX_SCALED))
        return 1;
    if (!(m.flags & GR_MATRIX_NON_UNIFORM))
        return MathFastSqrt(LengthSq(m.m[0]));
    // The columns are the transformed axes. If they aren't perpendicular to each other, a vector between them may grow
    // more than any of them. So calculate an upper limit for all vectors: the sums are those of the rows of
    // transpose(M) * M, and the largest one is never below the square of the largest scale.
    f32 maximum = 0;
    for (int i = 0; i < 3; ++i) {
        f32 sum = 0;
        for (int j = 0; j < 3; ++j)
            sum += std::fabs(m.m[0][i] * m.m[0][j] + m.m[1][i] * m.m[1][j] + m.m[2][i] * m.m[2][j]);
        maximum = std::max(maximum, sum);
    }
    return MathFastSqrt(maximum);
}

void GrMatrixStrip(GrMatrix34& m, u32 parts) {
    if (parts & GR_STRIP_ROTATION) {              // only the scale remains, if anything
        for (int r = 0; r < 3; ++r) {
            f32 length = parts & GR_STRIP_SCALE ? 1 : MathFastSqrt(LengthSq(m.m[r]));
            for (int c = 0; c < 3; ++c)
                m.m[r][c] = r == c ? length : 0;
        }
    } else if (parts & GR_STRIP_SCALE) {
        for (auto& row : m.m) {
            f32 factor = MathFastRsqrt(LengthSq(row));
            for (int c = 0; c < 3; ++c)
                row[c] *= factor;
        }
    }
    if (parts & GR_STRIP_TRANSLATION) {
        for (auto& row : m.m)
            row[3] = 0;
    }
    if (parts & GR_STRIP_SCALE)
        m.flags &= ~u32(GR_MATRIX_SCALED | GR_MATRIX_NON_UNIFORM);
    if (parts & GR_STRIP_ROTATION)
        m.flags &= ~u32(GR_MATRIX_ROTATED);
}

// Copies the rows and detects the matrix's properties (GrMatrixKind).
void GrMatrixSetRows(GrMatrix34& result, const GrRow& row0, const GrRow& row1, const GrRow& row2) {
    std::memcpy(result.m[0], row0, sizeof(GrRow));
    std::memcpy(result.m[1], row1, sizeof(GrRow));
    std::memcpy(result.m[2], row2, sizeof(GrRow));

    result.flags = 0;
    if (row0[1] != 0 || row0[2] != 0 || row1[0] != 0 || row1[2] != 0 || row2[0] != 0 || row2[1] != 0)
        result.flags = GR_MATRIX_ROTATED;
    f32 lengthSq0 = LengthSq(row0), lengthSq1 = LengthSq(row1), lengthSq2 = LengthSq(row2);
    if (Differs(lengthSq0, 1) || Differs(lengthSq1, 1) || Differs(lengthSq2, 1)) {
        result.flags |= GR_MATRIX_SCALED;
        if (Differs(lengthSq0, lengthSq1) || Differs(lengthSq0, lengthSq2))
            result.flags |= GR_MATRIX_NON_UNIFORM;
    }
}

void GrMatrixSet2d(GrMatrix34& result, const f32 (&row0)[3], const f32 (&row1)[3]) {
    result = {{{row0[0], row0[1], 0, row0[2]}, {row1[0], row1[1], 0, row1[2]}, {0, 0, 1, 0}}, 0};
    if (row0[1] != 0 || row1[0] != 0)
        result.flags = GR_MATRIX_ROTATED;
    f32 lengthSq0 = row0[0] * row0[0] + row0[1] * row0[1], lengthSq1 = row1[0] * row1[0] + row1[1] * row1[1];
    if (Differs(lengthSq0, 1) || Differs(lengthSq1, 1)) {
        result.flags |= GR_MATRIX_SCALED;
        if (Differs(lengthSq0, lengthSq1))
            result.flags |= GR_MATRIX_NON_UNIFORM;
    }
}

void GrMatrixLookDirection(GrMatrix34& result, const Vec3& eye, const Vec3& forward, const Vec3& up) {
    Vec3 side = Vec3Normalize(Vec3Cross(up, forward));
    Vec3 upright = Vec3Normalize(Vec3Cross(forward, side));
    const Vec3 axes[3] = {side, upright, forward};
    for (int r = 0; r < 3; ++r) {
        const Vec3& axis = axes[r];
        result.m[r][0] = axis.x;
        result.m[r][1] = axis.y;
        result.m[r][2] = axis.z;
        result.m[r][3] = -Vec3Dot(axis, eye);
    }
    result.flags = GR_MATRIX_ROTATED;
}
