#pragma once
#include "Base/rtl/Types.h"

// Taking items apart. What the player chooses from the server's offer names no item: the server means the one that it
// heard of last. So each waits until the one before it is done.

void ItCliStartSalvage(u32 kit, u32 item);
void ItCliCancelSalvage();
void ItCliSalvageMaterials();
void ItCliSalvageComponent(u32 component);          // 0 to 2
void ItCliConfirmSalvage();                         // that what was chosen has been won

struct SalvageOrder {
    u32 kit = 0, item = 0;
    bool operator==(const SalvageOrder&) const = default;
};
SalvageOrder ItCliGetSalvage();                     // the one that the server heard of last
