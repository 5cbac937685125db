#pragma once
#include "Base/rtl/Types.h"

u32 ConstGuildGetServiceCost(u32 service);          // in gold; service 0 to 14

// The parts of a cape, as texture files. 0 means none.
struct GuildPattern { u32 baseFile, trimFile; };
u32 ConstGuildGetEmblem(u32 emblem);                // numbered from 1
u32 ConstGuildGetEmblemCount();
GuildPattern ConstGuildGetPattern(u32 pattern);     // invalid numbers return the first one
u32 ConstGuildGetPatternCount();
u32 ConstGuildGetTabardFile(u32 shape);             // numbered from 1
u32 ConstGuildGetTabardFileCount();
