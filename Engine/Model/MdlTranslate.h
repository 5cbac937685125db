#pragma once
#include "Base/rtl/Types.h"

// Convert the material settings of model files to those of the renderer.

u32 MdlTranslateMaterialFlags(u32 flags);
u32 MdlTranslateMaterialSubFlags(u32 flags);
u32 MdlTranslateSortOrder(u32 order);
u32 MdlTranslateOp(u32 op);
u32 MdlTranslateStageFlags(u32 flags);            // only the lower 17 bits
u32 MdlTranslateBlit(u32 blit);
