#pragma once
#include "Base/rtl/Types.h"

// Salvaging items. The messages that choose from the server's offer don't contain the item: the server applies them to
// the last item that salvaging was started for. So each salvage waits until the previous one is complete.

void ItCliStartSalvage(u32 kit, u32 item);
void ItCliCancelSalvage();
void ItCliSalvageMaterials();
void ItCliSalvageComponent(u32 component);          // 0 to 2
void ItCliConfirmSalvage();                         // that the salvage was successful

struct SalvageOrder {
    u32 kit = 0, item = 0;
    bool operator==(const SalvageOrder&) const = default;
};
SalvageOrder ItCliGetSalvage();                     // the last one sent to the server
