#pragma once
#include "Engine/Services/MapTypes.h"
#include "Practice/Content.h"
#include "Practice/Ground.h"

// The ground of the practice map: a level green with trodden paths, in a bowl of wooded hills.

struct MeadowShade {                              // what throws a shadow: an upright cone or cylinder
    Vec2 at;
    f32  low, high;                               // above the ground
    f32  lowRadius, highRadius;
};
GroundFile MeadowDescribe(const Rect& rect, f32 sunAngle, std::vector<MeadowShade> shades);
f32  MeadowHeight(const Vec2& at);
bool MeadowIsOnPath(const Vec2& at, f32 halfWidth);

MapNames MeadowTextureNames();
void MeadowAddTextures(std::vector<ContentFile>& files);
