#pragma once
#include "Base/rtl/Array.h"

// The account's data from the game server: its features, its promotions, and what it has unlocked for all
// characters.

// The client broadcasts these events after changes, like those in ChCliEvent.h.
enum AcctClientEvent : u32 {
    UI_MSG_ACCOUNT_FEATURE_CHANGED = 0x10000001,    // AcctFeature
    UI_MSG_TEMPLATE_ADDED = 0x10000002,             // u32: the template's id
    UI_MSG_TEMPLATE_REMOVED = 0x10000003,           // u32: the template's id
    UI_MSG_TEMPLATE_KIND_LOADED = 0x10000004,       // u32: the template's type
    UI_MSG_TEMPLATE_CHANGED = 0x10000005,           // u32: the template's id
    UI_MSG_HERO_LOCKED = 0x100000A4,                // u32 hero
    UI_MSG_UPGRADE_LOCKED = 0x100000A5,             // u32 upgrade
    UI_MSG_SKILL_LOCKED = 0x100000A6,               // u32 skill
    UI_MSG_HERO_UNLOCKED = 0x100000BB,              // HeroUnlockedMsg
    UI_MSG_HEROES_CHANGED = 0x100000BC,
    UI_MSG_UPGRADE_UNLOCKED = 0x100000BD,           // UpgradeUnlockedMsg
    UI_MSG_SKILL_UNLOCKED = 0x100000C0,             // u32 skill
    UI_MSG_SKILLS_CHANGED = 0x100000C1,
    UI_MSG_ACCOUNT_TEXT = 0x100000C3,               // const char16_t: the text
    UI_MSG_UPGRADES_CHANGED = 0x100000F9,
    UI_MSG_PROMOTION_ENDED = 0x10000142,            // PromotionMsg
    UI_MSG_PROMOTION_STARTED = 0x10000143,          // PromotionMsg
    UI_MSG_PROMOTION_REMINDER = 0x10000144,         // PromotionMsg
};
struct AcctFeature { u32 feature, total, used; };
struct HeroUnlockedMsg { u32 hero, value; u32 appearance[2]; };
struct UpgradeUnlockedMsg {
    u32 upgrade;
    const char16_t* name;
    const char16_t* description;                    // or null
    u32 imageFile;
};
struct PromotionMsg {
    u32 promotion = 0;
    u32 secondsLeft = 0;
    u32 finalSecondsLeft = 0;                       // until `finalEnd`
    u32 finalEnd = 0;                               // when the promotion ends for good, as of TimeGetSeconds
    bool isLast = false;                            // no other reminder follows
};

u32  AcctCliGetFeatureAvailable(u32 feature);       // remaining uses
u32  AcctCliGetFeatureTotal(u32 feature);           // 0: the account doesn't have it
constexpr u32 PROMOTION_NONE = 10;
u32  AcctCliGetPromotion();                         // the current one, or PROMOTION_NONE

const TBitArray& AcctCliGetUnlockedUpgrades();      // indexed by the numbers in ConstItemPvp.h
const TBitArray& AcctCliGetUnlockedSkills();
bool AcctCliIsUpgradeListReceived();
struct UpgradeTexts {
    const char16_t* name = nullptr;
    const char16_t* description = nullptr;
};
UpgradeTexts AcctCliDescribeUpgrade(u32 upgrade, u32 flags);

void AcctCliGameEnter();                            // call before the data of a map arrives
void AcctCliGameLeave();                            // call after leaving a map; keeps only what is unlocked
void AcctCliClearUnlocked();                        // call before another account logs in
