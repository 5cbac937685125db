#pragma once
#include "Base/rtl/Array.h"
#include "Engine/Frame/FrEvent.h"

// The account's data from the game server: its features, its promotions, and what it has unlocked for all
// characters.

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

// The client broadcasts these events after changes, like those in ChCliEvent.h.
constexpr FrameEvent<AcctFeature> UI_MSG_ACCOUNT_FEATURE_CHANGED = 0x10000001;
constexpr FrameEvent<u32> UI_MSG_TEMPLATE_ADDED = 0x10000002;               // the template's id
constexpr FrameEvent<u32> UI_MSG_TEMPLATE_REMOVED = 0x10000003;             // the template's id
constexpr FrameEvent<u32> UI_MSG_TEMPLATE_KIND_LOADED = 0x10000004;         // the template's type
constexpr FrameEvent<u32> UI_MSG_TEMPLATE_CHANGED = 0x10000005;             // the template's id
constexpr FrameEvent<u32> UI_MSG_HERO_LOCKED = 0x100000A4;                  // the hero
constexpr FrameEvent<u32> UI_MSG_UPGRADE_LOCKED = 0x100000A5;               // the upgrade
constexpr FrameEvent<u32> UI_MSG_SKILL_LOCKED = 0x100000A6;                 // the skill
constexpr FrameEvent<HeroUnlockedMsg> UI_MSG_HERO_UNLOCKED = 0x100000BB;
constexpr FrameEvent<> UI_MSG_HEROES_CHANGED = 0x100000BC;
constexpr FrameEvent<UpgradeUnlockedMsg> UI_MSG_UPGRADE_UNLOCKED = 0x100000BD;
constexpr FrameEvent<u32> UI_MSG_SKILL_UNLOCKED = 0x100000C0;               // the skill
constexpr FrameEvent<> UI_MSG_SKILLS_CHANGED = 0x100000C1;
constexpr FrameEvent<const char16_t*> UI_MSG_ACCOUNT_TEXT = 0x100000C3;     // the text
constexpr FrameEvent<> UI_MSG_UPGRADES_CHANGED = 0x100000F9;
constexpr FrameEvent<PromotionMsg> UI_MSG_PROMOTION_ENDED = 0x10000142;
constexpr FrameEvent<PromotionMsg> UI_MSG_PROMOTION_STARTED = 0x10000143;
constexpr FrameEvent<PromotionMsg> UI_MSG_PROMOTION_REMINDER = 0x10000144;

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
