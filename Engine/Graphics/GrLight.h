#pragma once
#include "Engine/Graphics/GrTypes.h"

// Lights, gathered in zones. A model is lit by its zone, or by the one that is current when it is drawn.

enum GrLightKind : u32 { GR_LIGHT_DIRECTIONAL, GR_LIGHT_POINT };

HGrLight GrLightCreate(u32 kind, GrColor color, f32 intensity);               // in the default zone
HGrLight GrLightCreateInZone(HGrLightZone zone, u32 kind, GrColor color, f32 intensity);
void GrLightEnable(HGrLight light);
void GrLightDisable(HGrLight light);
void GrLightSetDiffuse(HGrLight light, GrColor color, f32 intensity);
void GrLightSetAmbient(HGrLight light, GrColor color, f32 intensity);
void GrLightSetRange(HGrLight light, f32 start, f32 end);
// `throughWorld` moves the vector by the current matrix of the world stack.
void GrLightSetDirection(HGrLight light, const Vec3& direction, bool throughWorld);
void GrLightSetPosition(HGrLight light, const Vec3& position, bool throughWorld);

HGrLightZone GrLightZoneCreate(u32 flags);
void GrLightZoneSetCurrent(HGrLightZone zone);
void GrLightZoneResetCurrent();                   // back to the default zone
// Finds the lamps near a model without asking each one: a grid over the ground, for a map with many. Null: the default
// zone. The cells are `cellFactor` times 96 units wide (2, 4, 8, 16 or 32).
void GrLightZoneSetPartition(HGrLightZone zone, const Rect& bounds, u32 cellFactor);
