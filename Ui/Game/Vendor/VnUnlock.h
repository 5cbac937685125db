#pragma once
#include "Engine/Frame/Frame.h"

// Pages of the vendor window on which the player learns or unlocks something. Create parameter: the VendorOffer.

intptr_t VnLearnSkillProc(const FrameMsg& msg, FrameArg a, FrameArg b);     // for the character, from a trainer
intptr_t VnUnlockSkillProc(const FrameMsg& msg, FrameArg a, FrameArg b);    // for the account, like the next two
intptr_t VnUnlockItemProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t VnUnlockHeroProc(const FrameMsg& msg, FrameArg a, FrameArg b);
