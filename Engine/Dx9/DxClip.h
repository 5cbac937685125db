#pragma once
#include "Engine/Graphics/GrServices.h"

// Tilts the near plane of a projection so that it clips everything on the negative side of a plane in the world. The
// camera must be on that negative side, as it is for reflections. Otherwise, distant objects would cover near ones.
// This replaces the devices' own clip planes, which differ too much between drivers.
void MatrixObliqueClip(const GrMatrix44& view, const GrMatrix44& projection, const GrPlane& plane, GrMatrix44& out);
