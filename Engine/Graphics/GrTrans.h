#pragma once
#include "Engine/Graphics/GrBounds.h"
#include "Engine/Graphics/GrTypes.h"

// The transform stacks, the projection, and snapshots of the view with which models are drawn. Screen coordinates range
// from -1 to 1, from left to right and from bottom to top. In view space, x points right, y up and z away from the
// camera.

enum GrTransStack : u32 {
    GR_TRANS_PROJECTION,
    GR_TRANS_VIEW,
    GR_TRANS_WORLD,
    GR_TRANS_TEXTURE,
    GR_TRANS_BUMP,
    GR_TRANS_STACKS,
};

void GrTransIdentity(u32 stack);
void GrTransPush(u32 stack);
void GrTransPop(u32 stack, u32 levels);
void GrTransPushPop(u32 stack, u32 levels);       // pops, then pushes; for going from one bone to the next
const GrMatrix34& GrTransGetMatrix(u32 stack);

// Starts with the identity matrix, and restores the stack's previous matrix at the end of the block.
class GrTransScope {
public:
    explicit GrTransScope(u32 stack) : m_stack(stack) {
        GrTransPush(stack);
        GrTransIdentity(stack);
    }
    ~GrTransScope() { GrTransPop(m_stack, 1); }
    GrTransScope(const GrTransScope&) = delete;
    GrTransScope& operator=(const GrTransScope&) = delete;

private:
    const u32 m_stack;
};

// These functions multiply the stack's matrix M by another one: M becomes M * T, so T is applied to points first.
void GrTransMultiply(u32 stack, const GrRow& row0, const GrRow& row1, const GrRow& row2);
void GrTransTranslate(u32 stack, const Vec3& v);
void GrTransScale(u32 stack, f32 factor);
void GrTransScaleVec(u32 stack, const Vec3& factors);
void GrTransScaleTranslate(u32 stack, const Vec3& factors, const Vec3& offset);
void GrTransRotate(u32 stack, const Vec3& axis, f32 radians);
void GrTransLookAt(u32 stack, const Vec3& eye, const Vec3& target, const Vec3& up);
void GrTransInvert(u32 stack);
void GrTransStripRotation(u32 stack, u32 parts);  // GrMatrixPart
void GrTransLoadModelTransform(HGrModel model, u32 slot);
void GrTransApplyTexGen(u32 stack);               // multiplies by the inverse view matrix
// Maps one rectangle to another. `depthFactor` is 1 if the result will be divided by its depth, otherwise 0.
void GrTransMapRect(u32 stack, const GrRect& from, const GrRect& to, f32 depthFactor);

// The near plane is always at 1/1024 of the far distance.
void GrTransFrustum(u32 stack, const GrRect& farRect, f32 farDistance);
void GrTransPerspective(u32 stack, f32 fieldOfView, f32 aspect, f32 farDistance);     // horizontal angle
void GrTransOrtho(u32 stack, const GrRect& rect, f32 depth);
// Converts a horizontal field of view to another aspect ratio, with the same vertical angle.
f32  GrTransConvertFov(f32 fieldOfView, f32 referenceAspect, f32 aspect);

void GrTransTransformPoints(u32 stack, bool inverse, u32 count, Vec3* points);
void GrTransTransformVectors(u32 stack, bool inverse, u32 count, Vec3* vectors);
void GrTransProjectVectors(u32 count, f32 (*vectors)[4]);         // view space to (x, y, depth, w); divide by w
Vec2 GrTransGetProjectionScale();
void GrTransUnproject(Vec3& point, bool far, const Vec2& screen);
void GrTransScreenDirection(Vec3& direction, const Vec2& screen);

struct GrFrustum {
    GrPlane planes[5];                // left, top, right, bottom, far; normals point outwards
    Vec3    points[5];                // camera; far corners: top left, top right, bottom right, bottom left
};
void GrTransGetFrustum(GrFrustum& frustum);

// Each occluder has four points in the world. Occluders are removed at the end of the frame.
void GrSetOccluders(u32 count, const Vec3 (*quads)[4]);
