#pragma once
#include "Engine/Frame/Frame.h"

// What an unlock is paid with: a free use that the account has, or else reward points.

enum VnUnlockType : u32 { VN_UNLOCK_RUNE, VN_UNLOCK_UPGRADE, VN_UNLOCK_SKILL, VN_UNLOCK_ELITE, VN_UNLOCK_NONE };
struct VnUnlockPrice {
    VnUnlockType type = VN_UNLOCK_NONE;
    u32 points = 0;
};
bool VnUnlockCanPay(const VnUnlockPrice& price);

intptr_t VnRewardPointsProc(const FrameMsg& msg, FrameArg a, FrameArg b);       // a line: the price, or the balance
enum : u32 { VN_REWARD_WARNS = 0x400, VN_REWARD_BALANCE = 0x800 };              // style; it warns by its colour

// The free uses in a sentence; those that would pay the price stand out.
intptr_t VnAccountFeaturesSummaryProc(const FrameMsg& msg, FrameArg a, FrameArg b);
bool VnHasFreeUnlocks();

enum : u32 { VN_REWARD_SET_PRICE = 65 };            // to both; a: VnUnlockPrice
