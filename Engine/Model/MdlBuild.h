#pragma once
#include "Engine/Model/MdlData.h"

// Makes the geosets of a file, for each level of detail, unless they are there.
void MdlMakeLevels(ModelGeometry& geometry);
u32  MdlSkinBones(const MdlSkeleton& skeleton);                 // bones that move vertices
