#include "Ui/Controls/UiTabard.h"
#include "Ui/Game/Guild/Guild.h"
#include "Ui/Game/Guild/VnGuild.h"
#include "Ui/Game/Item/GmGold.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/Game/Vendor/VnItem.h"

// Stands in for modules that are still being built. Weak: each of them replaces its part by being there.

#define ABSENT [[gnu::weak]]
#define ABSENT_PROC(name) \
    ABSENT intptr_t name(const FrameMsg& msg, FrameArg a, FrameArg b) { return FrameDefaultProc(msg, a, b); }

ABSENT_PROC(GuildProc)
ABSENT_PROC(VnGuildAddServiceProc)
ABSENT_PROC(VnGuildAdjustFactionProc)
ABSENT_PROC(VnGuildRegisterProc)
ABSENT_PROC(VnGuildTabardProc)
ABSENT_PROC(UiTabardViewProc)
ABSENT void GuildContextReset() {}
ABSENT u32  GmGoldMaxWithdraw() { return 0; }
ABSENT u32  GmItemOfDrag(const FrameDragMsg&) { return 0; }
ABSENT bool GmItemHasArmorSlot(u32) { return false; }
ABSENT bool GmItemHasWeaponSlot(u32) { return false; }
ABSENT u32  GmItemGetAgentItems(u32) { return 0; }
ABSENT void VnItemPlaceTooltip(HFrame, const FramePlacedMsg&) {}
