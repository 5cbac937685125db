#pragma once
#include "Engine/Model/MdlData.h"

// Creates the renderer's geosets for each level of detail, unless they exist already.
void MdlCreateGeosets(ModelGeometry& geometry);
// Returns the number of transform slots that belong to bones: one for each bone that moves vertices, but at least 1. If
// no bone does, as in most effects, slot 0 contains the transform of the whole model.
u32  MdlCountSkinBones(const MdlSkeleton& skeleton);
