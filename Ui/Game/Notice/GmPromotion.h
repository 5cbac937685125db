#pragma once
#include "Engine/Frame/Frame.h"

// Tells of an edition that the account may try, and for how long. Create parameter: GmPromotion.
intptr_t GmPromotionProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct PromotionMsg;
struct GmPromotion {
    u32 event;                                    // UI_MSG_PROMOTION_ENDED, ..._STARTED or ..._REMINDER
    const PromotionMsg* data;                     // its argument
};
