#pragma once
#include "Net/Msg/MsgTable.h"

// Handlers for the game server's messages about the account. If `isQuiet` is set, the windows aren't notified.

void AcctCliOnFeature(u32 feature, u32 total, u32 used);
void AcctCliOnHeroLocked(u32 hero);
void AcctCliOnUpgradeLocked(u32 upgrade);
void AcctCliOnSkillLocked(u32 skill);
void AcctCliOnPromotionRemoved(u32 promotion);
// Starts a promotion, or queues it behind the current one.
void AcctCliOnPromotion(u32 promotion, u32 seconds, u32 finalSeconds);
void AcctCliOnPromotionShortened(u32 promotion, u32 seconds);
void AcctCliOnText(const char16_t* text);
void AcctCliOnHeroUnlocked(u32 hero, u32 value, u32 appearanceA, u32 appearanceB, u32 isQuiet);
void AcctCliOnHeroes(std::span<const u32> bits);
void AcctCliOnUpgradeUnlocked(u32 upgrade, u32 isQuiet, MsgRowList<u32> modifiers);
void AcctCliOnUpgradeOfList(u32 upgrade, MsgRowList<u32> modifiers);    // an entry of the complete list
void AcctCliOnUpgradeListEnd();                                         // the list is complete
void AcctCliOnSkillUnlocked(u32 skill, u32 isQuiet);
void AcctCliOnSkills(std::span<const u32> bits);
