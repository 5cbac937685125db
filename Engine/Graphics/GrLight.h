#pragma once
#include "Engine/Graphics/GrTypes.h"

// Lights belong to zones. A model is lit by its own zone, or by the current one if it has none.

enum GrLightKind : u32 { GR_LIGHT_DIRECTIONAL, GR_LIGHT_POINT };

HGrLight GrLightCreate(u32 kind, GrColor color, f32 intensity);               // in the default zone
HGrLight GrLightCreateInZone(HGrLightZone zone, u32 kind, GrColor color, f32 intensity);
void GrLightEnable(HGrLight light);
void GrLightDisable(HGrLight light);
void GrLightSetDiffuse(HGrLight light, GrColor color, f32 intensity);
void GrLightSetAmbient(HGrLight light, GrColor color, f32 intensity);
void GrLightSetRange(HGrLight light, f32 start, f32 end);
// If `throughWorld` is true, the vector is transformed by the current world matrix.
void GrLightSetDirection(HGrLight light, const Vec3& direction, bool throughWorld);
void GrLightSetPosition(HGrLight light, const Vec3& position, bool throughWorld);

HGrLightZone GrLightZoneCreate(u32 flags);
void GrLightZoneSetCurrent(HGrLightZone zone);
void GrLightZoneResetCurrent();                   // back to the default zone
// Adds a grid that finds the point lights near a model quickly, for maps with many of them. A null zone is the default
// one. The cells are 96 * `cellFactor` units wide; the factor is 2, 4, 8, 16 or 32.
void GrLightZoneSetPartition(HGrLightZone zone, const Rect& bounds, u32 cellFactor);
