#include "Ui/Game/Item/GmCtlColorPick.h"
#include "Ui/Game/Item/GmCtlItemImage.h"
#include "Ui/Game/Item/GmDoll.h"
#include "Ui/Game/Item/GmGold.h"
#include "Ui/Game/Item/GmItemSplit.h"
#include "Ui/Game/Item/GmStylist.h"
#include "Ui/Game/Item/GmTipItem.h"
#include "Ui/Game/Item/GmTrade.h"
#include "Ui/Game/Item/Inv.h"
#include "Ui/Game/Item/MarpConfirmRemoval.h"
#include "Ui/Game/Item/PvpItemCreate.h"

// Stands in for windows that are still being built. Weak: each of them replaces its part by being there.

#define ABSENT(name) \
    [[gnu::weak]] intptr_t name(const FrameMsg& msg, FrameArg a, FrameArg b) { return FrameDefaultProc(msg, a, b); }

ABSENT(GmDyeProc)
ABSENT(GmHairStyleProc)
ABSENT(GmMercenaryRosterProc)
ABSENT(GmTipPvpItemProc)
ABSENT(GmTradeProc)
ABSENT(PvpItemCreateProc)
