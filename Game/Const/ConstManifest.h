#pragma once
#include "Base/rtl/Types.h"

#include <span>

// What the patcher needs: the files that must be in the archive (kind 0 to 2), and this program's number.
std::span<const u32> ConstManifestGet(u32 kind);
u32 ConstManifestGetExeNumber();
