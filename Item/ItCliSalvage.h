#pragma once
#include "Base/rtl/Types.h"

// Salvaging items. The server offers what can be salvaged from an item, and the player chooses. The messages about the
// choice don't contain the item: the server applies them to the last item for which salvaging was started. So each
// salvage waits until the previous one is complete.

void ItCliStartSalvage(u32 kit, u32 item);

// These answer the server's offer.
void ItCliCancelSalvage();
void ItCliSalvageMaterials();
void ItCliSalvageComponent(u32 component);          // 0 to 2

void ItCliConfirmSalvage();                         // confirms that its result was received

struct SalvageOrder {
    u32 kit = 0, item = 0;
    bool operator==(const SalvageOrder&) const = default;
};
SalvageOrder ItCliGetSalvage();                     // the last one that was sent to the server
