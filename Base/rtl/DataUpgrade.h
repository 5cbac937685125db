#pragma once
#include "Base/rtl/Array.h"

// Converts a stored record from one version to the next. Returns false if it can't.
using DataUpgradeStep = bool (*)(u32 size, const u8* data, void* context, TArray<u8>& out);

// Runs the steps from fromVersion until toVersion is reached, and leaves the last result in `out`. Returns the version
// reached, which is lower than toVersion if a step is missing or failed.
u32 DataUpgradeChain(u32 size, const u8* data, u32 fromVersion, u32 toVersion, const DataUpgradeStep* steps,
                     void* context, TArray<u8>& out);
