#pragma once
#include "Base/rtl/Math.h"

// A matrix row: three factors and a translation. x' = x * r[0] + y * r[1] + z * r[2] + r[3]
using GrRow = f32[4];

// Properties of a matrix. Code that runs for each vertex uses them to skip work.
enum GrMatrixKind : u32 {
    GR_MATRIX_ROTATED = 0x1,
    GR_MATRIX_SCALED = 0x2,
    GR_MATRIX_NON_UNIFORM = 0x4,      // only together with GR_MATRIX_SCALED
    GR_MATRIX_PERSPECTIVE = 0x8,
    GR_MATRIX_ORTHOGRAPHIC = 0x10,
};

// The three rows of an affine transform for column vectors. In a product, the right-hand factor is applied first.
struct GrMatrix34 {
    f32 m[3][4];
    u32 flags;                        // GrMatrixKind

    Vec3 TransformPoint(const Vec3& p) const;
    Vec3 TransformVector(const Vec3& v) const;
};

void GrMatrixIdentity(GrMatrix34& m);

// `result` must not be one of the operands.
GrMatrix34& GrMatrixMultiply(GrMatrix34& result, const GrMatrix34& a, const GrMatrix34& b);
void GrMatrixMultiplyRows(GrMatrix34& result, const GrMatrix34& src, const GrRow& row0, const GrRow& row1,
                          const GrRow& row2, u32 flags);
void GrMatrixPreMultiplyRows(GrMatrix34& result, const GrRow& row0, const GrRow& row1, const GrRow& row2, u32 flags,
                             const GrMatrix34& src);
void GrMatrixTranslate(GrMatrix34& result, const GrMatrix34& src, const Vec3& v);
void GrMatrixPreTranslate(GrMatrix34& result, const Vec3& v, const GrMatrix34& src);

// Matrices that mirror or can't be inverted become all zeros.
void GrMatrixInvert(GrMatrix34& m);
// Only for rotations with a uniform scale.
void GrMatrixInvertOrthogonal(GrMatrix34& m);
f32  GrMatrixGetMaxScale(const GrMatrix34& m);

enum GrMatrixPart : u32 { GR_STRIP_TRANSLATION = 1, GR_STRIP_ROTATION = 2, GR_STRIP_SCALE = 4 };
void GrMatrixStrip(GrMatrix34& m, u32 parts);

void GrMatrixSetRows(GrMatrix34& result, const GrRow& row0, const GrRow& row1, const GrRow& row2);
// Creates a matrix for texture coordinates. The third value of each row is the translation.
void GrMatrixSet2d(GrMatrix34& result, const f32 (&row0)[3], const f32 (&row1)[3]);
// Creates a view matrix: x points right, y up, and z along `forward`, which is a unit vector.
void GrMatrixLookDirection(GrMatrix34& result, const Vec3& eye, const Vec3& forward, const Vec3& up);
