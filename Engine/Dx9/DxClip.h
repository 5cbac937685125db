#pragma once
#include "Engine/Graphics/GrServices.h"

// Turns the near plane of a projection onto a plane of the world, whose positive side stays. The eye must be on the
// other side, as it is for reflections: else far things would cover near ones. The devices' own clip planes differ too
// much between drivers.
void MatrixObliqueClip(const GrMatrix44& view, const GrMatrix44& projection, const GrPlane& plane, GrMatrix44& out);
