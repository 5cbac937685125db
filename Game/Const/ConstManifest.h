#pragma once
#include "Base/rtl/Types.h"

#include <span>

// What the patcher looks after: files that have to be in the archive (kind 0 to 2), and the number of this program.
std::span<const u32> ConstManifestGet(u32 kind);
u32 ConstManifestGetExeNumber();
