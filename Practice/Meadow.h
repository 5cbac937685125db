#pragma once
#include "Engine/Services/MapTypes.h"
#include "Practice/Content.h"
#include "Practice/Ground.h"

// The ground of the practice maps: a level green with trodden paths, in a bowl of wooded hills. At the landing, a lake
// lies in their west.

struct MeadowShade {                              // what throws a shadow: an upright cone or cylinder
    Vec2 at;
    f32  low, high;                               // above the ground
    f32  lowRadius, highRadius;
};
using MeadowForm = f32(const Vec2& at);            // the height
MeadowForm MeadowHeight, MeadowLandingHeight;
GroundFile MeadowDescribe(const Rect& rect, MeadowForm* height, f32 sunAngle, std::vector<MeadowShade> shades);
bool MeadowIsOnPath(const Vec2& at, f32 halfWidth);

MapNames MeadowTextureNames();
void MeadowAddTextures(std::vector<ContentFile>& files);
