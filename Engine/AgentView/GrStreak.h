#pragma once
#include "Engine/AgentView/GrEffect.h"

// Ribbons behind the moving parts of a model. Each ribbon has two edges, which leave a pair of points behind at regular
// intervals. The points drift and fade out. The intervals and the lifetime are in seconds or, with
// GR_RIBBON_BY_DISTANCE, in units that the first edge has moved.

using HGrStreak = HGrGeometry;

enum GrRibbonFlags : u32 {
    GR_RIBBON_NO_FADE = 0x1,
    GR_RIBBON_TEXTURE_STAYS = 0x2,      // where it was created, instead of moving with the ribbon's head
    GR_RIBBON_BY_DISTANCE = 0x4,
};
struct GrRibbonEdge { Vec3 position, velocity; };

HGrStreak GrStreakCreate(u32 transformSlot);
// Returns the ribbon's index, or -1 if a value is invalid.
s32  GrStreakAddRibbon(HGrStreak streak, u32 flags, f32 lifetime, f32 spacing, f32 textureScale);
void GrStreakUpdateRibbon(HGrStreak streak, u32 ribbon, f32 seconds, const GrRibbonEdge& first,
                          const GrRibbonEdge& second, const Vec3& acceleration);
void GrStreakSetColor(HGrStreak streak, u32 ribbon, GrColor color);
void GrStreakUpdateBounds(HGrStreak streak);
