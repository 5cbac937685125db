#pragma once
#include "Base/rtl/Types.h"

u32 ConstGuildGetServiceCost(u32 service);          // 0 to 14; gold

// The parts of a cape, as texture files. 0: none.
struct GuildPattern { u32 baseFile, trimFile; };
u32 ConstGuildGetEmblem(u32 emblem);                // starts at 1
u32 ConstGuildGetEmblemCount();
GuildPattern ConstGuildGetPattern(u32 pattern);     // unknown numbers return the first one
u32 ConstGuildGetPatternCount();
u32 ConstGuildGetTabardFile(u32 shape);             // starts at 1
u32 ConstGuildGetTabardFileCount();
