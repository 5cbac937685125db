#pragma once
#include "Engine/AgentView/GrEffect.h"

// Short-lived, jagged bolts from sources to targets. Each is a strip that faces the camera. Times are in seconds.

using HGrLightning = HGrGeometry;

struct GrLightningDesc {
    u32  transformSlot = 0;
    GrRange lifetime = {1, 1};
    bool hasOwnPhases = false;          // each bolt shows a random part of the texture
    f32  reshapeRate = 0;               // times per second
    u32  segments = 1;
    f32  scrollRate = 0, repeatLength = 1;      // of the texture
    f32  halfWidth = 1, jaggedness = 0;
};
HGrLightning GrLightningCreate(const GrLightningDesc& desc);    // null if a value is invalid

// Bolts begin and end at random points around a position: on a horizontal ring, on the side that faces the other end,
// or anywhere.
enum class GrBoltShape : u32 { Ring, Hemisphere, Ball };
struct GrBoltEnd {
    GrBoltShape shape = GrBoltShape::Ring;
    GrRange radius;
    Vec3 position;
};
// Sources and targets are numbered from 0. Returns false if a value is invalid, or if there are already 32.
bool GrLightningAddSource(HGrLightning lightning, const GrBoltEnd& end, f32 interval, u32 targetMask);
bool GrLightningAddTarget(HGrLightning lightning, const GrBoltEnd& end);
void GrLightningSetSource(HGrLightning lightning, u32 source, const Vec3& position);    // its bolts move along
void GrLightningSetTarget(HGrLightning lightning, u32 target, const Vec3& position);
void GrLightningSetColors(HGrLightning lightning, std::span<const GrKey<GrColor>> keys);
bool GrLightningUpdate(HGrLightning lightning, u32 sourceMask, f32 seconds, u32 targetMask);    // true if it has bolts
