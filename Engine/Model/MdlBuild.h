#pragma once
#include "Engine/Model/MdlData.h"

// Creates the renderer's geosets for each level of detail, unless they exist already.
void MdlCreateGeosets(ModelGeometry& geometry);
u32  MdlCountSkinBones(const MdlSkeleton& skeleton);            // the bones that move vertices
