#pragma once
#include "Base/rtl/Types.h"

u32 ConstGuildGetServiceCost(u32 service);          // 0 to 14; gold

// The parts of a cape, as texture files. 0: there is none.
struct GuildPattern { u32 baseFile, trimFile; };
u32 ConstGuildGetEmblem(u32 emblem);                // from 1 on
u32 ConstGuildGetEmblemCount();
GuildPattern ConstGuildGetPattern(u32 pattern);     // the first one for a number that none has
u32 ConstGuildGetPatternCount();
u32 ConstGuildGetTabardFile(u32 shape);             // from 1 on
u32 ConstGuildGetTabardFileCount();
