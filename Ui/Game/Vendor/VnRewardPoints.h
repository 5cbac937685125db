#pragma once
#include "Engine/Frame/Frame.h"

// How an unlock is paid for: with a free unlock of the account if there is one, otherwise with reward points.

enum VnUnlockType : u32 { VN_UNLOCK_RUNE, VN_UNLOCK_UPGRADE, VN_UNLOCK_SKILL, VN_UNLOCK_ELITE, VN_UNLOCK_NONE };
struct VnUnlockPrice {
    VnUnlockType type = VN_UNLOCK_NONE;
    u32 points = 0;
};
bool VnUnlockCanPay(const VnUnlockPrice& price);

intptr_t VnRewardPointsProc(const FrameMsg& msg, FrameArg a, FrameArg b);       // text: the price or the balance
enum : u32 {                                        // style
    VN_REWARD_WARNS = 0x400,                        // uses another colour if the player can't pay
    VN_REWARD_BALANCE = 0x800,                      // shows the balance instead of the price
};

// Lists the account's free unlocks in a sentence, and highlights the one that would pay the price.
intptr_t VnAccountFeaturesSummaryProc(const FrameMsg& msg, FrameArg a, FrameArg b);
bool VnHasFreeUnlocks();

enum : u32 { VN_REWARD_SET_PRICE = 65 };            // for both procedures; a: VnUnlockPrice
