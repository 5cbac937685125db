#pragma once
#include "Base/rtl/Array.h"

// Turns a stored record of one version into the next one. False when it cannot.
using DataUpgradeStep = bool (*)(u32 size, const u8* data, void* context, TArray<u8>& out);

// Runs the step of each version up to toVersion (excluded) and leaves the last result in `out`. The version reached:
// less than toVersion when a step is missing or failed.
u32 DataUpgradeChain(u32 size, const u8* data, u32 fromVersion, u32 toVersion, const DataUpgradeStep* steps,
                     void* context, TArray<u8>& out);
