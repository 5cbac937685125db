#pragma once
#include "Engine/Graphics/GrBounds.h"
#include "Engine/Graphics/GrTypes.h"

// A renderer model has parts, each with geometry and a material, and transform slots that place the geometry.

enum GrLayer : u32 {
    GR_LAYER_CHARACTERS = 1,
    GR_LAYER_EFFECTS = 2,
    GR_LAYER_PROPS = 3,
    GR_LAYER_SKY = 4,
    GR_LAYER_TERRAIN = 5,
    GR_LAYER_UI = 6,
    GR_LAYER_WATER = 7,
    GR_LAYER_GROUND_COVER = 8,
};

// The model has its own references, so the caller may close the handles.
HGrModel GrModelCreate(u32 partCount, const HGrGeometry* geometries, const HGrMaterial* materials, const void* unused,
                       const GrColor* colors);
HGrModel GrModelClone(HGrModel model);
HGrModel GrModelCreateQuad(const GrRect& rect, u32 mode, f32 z, HGrMaterial material);
HGrModel GrModelCreateDisc(const Vec3& centre, u32 segments, f32 radius, u32 mode, HGrMaterial material);
HGrModel GrModelCreateCylinder(const Vec2& centre, const Vec2& heights, f32 radius, u32 segments,
                               HGrMaterial material);

// Creates a model in which placed copies of the geosets are merged into one part. `uvRows` transforms the texture
// coordinates of each copy. A row is {factor of u, factor of v, offset}.
struct GrPlacement { f32 rows[3][4]; };
struct GrUvRows { f32 u[3], v[3]; };
HGrModel GrModelCreateMerged(u32 geosetCount, const HGrGeoset* geosets, HGrMaterial material,
                             const GrPlacement* placements, const GrUvRows* uvRows, u32 flags);

void GrModelSetGeosets(HGrModel model, u32 count, const HGrGeometry* geometries);
void GrModelSetPartGeoset(HGrModel model, u32 part, HGrGeometry geometry);
void GrModelSetMaterial(HGrModel model, HGrMaterial material);
void GrModelSetPartMaterial(HGrModel model, u32 part, HGrMaterial material);
void GrModelSetColor(HGrModel model, GrColor color);
void GrModelSetPartColor(HGrModel model, u32 part, GrColor color);
void GrModelSetAlpha(HGrModel model, u32 alpha);
void GrModelSetVisible(HGrModel model, bool isVisible);
void GrModelSetPartVisible(HGrModel model, u32 part, bool isVisible);
void GrModelSetPartConstant(HGrModel model, u32 part, u32 constantId, const f32 (&value)[4]);
void GrModelSetLayer(HGrModel model, u32 layer);
void GrModelSetDebugId(HGrModel model, u32 id);

// These functions store the current matrix of the world, texture or bump stack in a slot.
void GrModelSetTransform(HGrModel model, u32 slot);
void GrModelSetTexTransform(HGrModel model, u32 slot);
void GrModelSetTexTransformAlt(HGrModel model, u32 slot);         // from the bump stack

void GrModelsCaptureView(u32 count, const HGrModel* models);
void GrModelCaptureView(HGrModel model);
void GrModelsSetLightZone(u32 count, const HGrModel* models, HGrLightZone zone);
void GrModelsUseCurrentLightZone(u32 count, const HGrModel* models);

// Returns true if the ray hits the model nearer than `distance`, and updates `distance`. The radius of the ray grows by
// `spread` per unit, but only to decide which parts are tested exactly.
bool GrModelIntersectRay(HGrModel model, const Vec3& origin, const Vec3& direction, f32 spread, f32& distance);
void GrModelGetPartTransform(HGrModel model, u32 part, GrMatrix34& matrix);
// Measures how far the models reach from `centre` horizontally, and their range of z.
void GrModelsMeasureExtent(u32 count, const HGrModel* models, const Vec2& centre, f32& reach, Vec2& heights);
