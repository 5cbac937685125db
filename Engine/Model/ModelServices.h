#pragma once
#include "Engine/Graphics/GrTypes.h"

// What models ask of modules that are still being built. Each line moves to its module's own header with the module.

// Maps: a new handle to what things reflect there, or null.
HGrTextureCube MapGetCubeMap(u32 kind);
