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
