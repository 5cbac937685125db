#pragma once
#include "Engine/AgentView/GrEffect.h"

// Short-lived jagged bolts from sources to targets, each a band that faces the camera. Times are seconds.

using HGrLightning = HGrGeometry;

struct GrLightningDesc {
    u32  transformSlot = 0;
    GrRange lifetime = {1, 1};
    bool hasOwnPhases = false;          // each bolt shows another part of the texture
    f32  reshapeRate = 0;               // how often a second
    u32  segments = 1;
    f32  scrollRate = 0, repeatLength = 1;      // of the texture
    f32  halfWidth = 1, jaggedness = 0;
};
HGrLightning GrLightningCreate(const GrLightningDesc& desc);    // null for nonsense

// Bolts begin and end somewhere around a place: on a level ring, on the side that faces the other end, or anywhere.
enum class GrBoltShape : u32 { Ring, Hemisphere, Ball };
struct GrBoltEnd {
    GrBoltShape shape = GrBoltShape::Ring;
    GrRange radius;
    Vec3 position;
};
// They count from 0. Both are false for nonsense and for a 33rd.
bool GrLightningAddSource(HGrLightning lightning, const GrBoltEnd& end, f32 interval, u32 targetMask);
bool GrLightningAddTarget(HGrLightning lightning, const GrBoltEnd& end);
void GrLightningSetSource(HGrLightning lightning, u32 source, const Vec3& position);    // its bolts move along
void GrLightningSetTarget(HGrLightning lightning, u32 target, const Vec3& position);
void GrLightningSetColors(HGrLightning lightning, std::span<const GrKey<GrColor>> keys);
bool GrLightningUpdate(HGrLightning lightning, u32 sourceMask, f32 seconds, u32 targetMask);    // whether it has bolts
