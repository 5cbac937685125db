#pragma once
#include "Base/rtl/Types.h"

// How materials are written in files, and what the renderer calls the same.

u32 MdlTranslateMaterialFlags(u32 flags);
u32 MdlTranslateMaterialSubFlags(u32 flags);
u32 MdlTranslateSortOrder(u32 order);
u32 MdlTranslateOp(u32 op);
u32 MdlTranslateStageFlags(u32 flags);            // the lower 17 bits
u32 MdlTranslateBlit(u32 blit);
