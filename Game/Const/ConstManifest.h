#pragma once
#include "Base/rtl/Types.h"

#include <span>

// Data for the patcher: the files that must be in the archive, in three lists (`kind` 0 to 2), and the build number of
// this program.
std::span<const u32> ConstManifestGet(u32 kind);
u32 ConstManifestGetExeNumber();
