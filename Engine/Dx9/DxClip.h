#pragma once
#include "Engine/Graphics/GrServices.h"

// Turns the near plane of a projection onto a plane of the world, whose positive side stays. The devices' own clip
// planes differ too much between drivers.
void MatrixObliqueClip(const GrMatrix44& view, const GrMatrix44& projection, const GrPlane& plane, GrMatrix44& out);
