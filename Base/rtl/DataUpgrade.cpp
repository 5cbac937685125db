#include "Base/rtl/DataUpgrade.h"

u32 DataUpgradeChain(u32 size, const u8* data, u32 fromVersion, u32 toVersion, const DataUpgradeStep* steps,
                     void* context, TArray<u8>& result) {
    TArray<u8> current(256), next(256);
    current.AddMany(data, size);
    u32 version = fromVersion;
    for (; version < toVersion && steps[version]; ++version) {
        next.Clear();
        if (!steps[version](current.Count(), current.Data(), context, next))
            break;
        std::swap(current, next);
    }
    result = std::move(current);
    return version;
}
