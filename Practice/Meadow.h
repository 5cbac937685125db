#pragma once
#include "Engine/Services/MapTypes.h"
#include "Practice/Content.h"
#include "Practice/Ground.h"

// The ground of the practice maps: a level village green with footpaths, surrounded by wooded hills. The landing map
// also has a lake in the west.

// An upright cone or cylinder that casts a shadow.
struct MeadowShadow {
    Vec2 position;
    f32  low, high;                               // relative to the ground
    f32  lowRadius, highRadius;
};
// Returns the height of the ground at a position.
using MeadowHeightFunction = f32(const Vec2& position);
MeadowHeightFunction MeadowHeight, MeadowLandingHeight;
// Returns the ground with its textures and shadows. `shadows` lists the objects that cast a shadow.
GroundFile MeadowDescribe(const Rect& rect, MeadowHeightFunction* height, f32 sunAngle,
                          std::vector<MeadowShadow> shadows);
// Returns true if a footpath is at most `halfWidth` away.
bool MeadowIsOnPath(const Vec2& position, f32 halfWidth);

MapNames MeadowTextureNames();
void MeadowAddTextures(std::vector<ContentFile>& files);
