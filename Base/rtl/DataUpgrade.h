#pragma once
#include "Base/rtl/Array.h"

// Converts a stored record from one version to the next. Returns false on failure.
using DataUpgradeStep = bool (*)(u32 size, const u8* data, void* context, TArray<u8>& result);

// Converts a stored record from `fromVersion` to `toVersion`. steps[i] converts version i to i + 1. Returns the version
// of `result`, which is lower than `toVersion` if a step is missing or fails.
u32 DataUpgradeChain(u32 size, const u8* data, u32 fromVersion, u32 toVersion, const DataUpgradeStep* steps,
                     void* context, TArray<u8>& result);
