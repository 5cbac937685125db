#pragma once
#include "Engine/AgentView/GrEffect.h"

// Ribbons behind the moving parts of a model. Each is swept by two points, which leave a pair behind them at even
// steps; those drift on and fade. A ribbon advances by seconds or, if it asks for that, by the way of its first point.

using HGrStreak = HGrGeometry;

enum GrRibbonFlags : u32 {
    GR_RIBBON_NO_FADE = 0x1,
    GR_RIBBON_TEXTURE_STAYS = 0x2,      // where it was laid; else it moves with the head
    GR_RIBBON_BY_DISTANCE = 0x4,
};
struct GrRibbonEdge { Vec3 position, velocity; };

HGrStreak GrStreakCreate(u32 transformSlot);
// Its number, from 0; -1 for nonsense.
s32  GrStreakAddRibbon(HGrStreak streak, u32 flags, f32 lifetime, f32 spacing, f32 textureScale);
void GrStreakUpdateRibbon(HGrStreak streak, u32 ribbon, f32 seconds, const GrRibbonEdge& first,
                          const GrRibbonEdge& second, const Vec3& acceleration);
void GrStreakSetColor(HGrStreak streak, u32 ribbon, GrColor color);
void GrStreakUpdateBounds(HGrStreak streak);
