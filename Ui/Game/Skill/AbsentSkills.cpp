/*
 * Supplies weak definitions, which give way at link time to a normal definition of the same
 * function in another object file. Until then, the windows get only the default frame handling,
 * and the item queries answer 0 or false.
 */
#include "Engine/Frame/Frame.h"

// Stands in for the windows of skills that are still being built.

#define ABSENT [[gnu::weak]]
#define ABSENT_PROC(name) \
    ABSENT intptr_t name(const FrameMsg& msg, FrameArg a, FrameArg b) { return FrameDefaultProc(msg, a, b); }

ABSENT_PROC(VnLearnSkillProc)
ABSENT_PROC(VnUnlockSkillProc)
ABSENT_PROC(VnUnlockItemProc)
ABSENT_PROC(VnUnlockHeroProc)
ABSENT_PROC(VnProfessionButtonProc)
ABSENT_PROC(UnlockTagButtonProc)

ABSENT u32  GmItemGetAgentItems(u32) { return 0; }
ABSENT bool GmItemHasArmorSlot(u32) { return false; }
ABSENT bool GmItemHasWeaponSlot(u32) { return false; }
ABSENT u32  GmItemOfDrag(const struct FrameDragMsg&) { return 0; }
ABSENT void GmItemShowDropCursor(HFrame, bool) {}
ABSENT void GmTipItemSet(HFrame, u32) {}
