#pragma once
#include "Engine/Frame/Frame.h"

// Describes an edition of the game that the account can try, and for how long. Create parameter: GmPromotion.
intptr_t GmPromotionProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct PromotionMsg;
struct GmPromotion {
    u32 event;                                    // UI_MSG_PROMOTION_ENDED, ..._STARTED or ..._REMINDER
    const PromotionMsg* data;                     // the event's argument
};
