/*
 * Binds account message numbers to the handlers of the account client through one constant table.
 * Each row gives the number, the types of the message's fields in order and the function that
 * receives them.
 */
#include "Game/Client/AcctCliServer.h"
#include "Net/Conn/GameMsg.h"

// Upgrades of the list come one per message, and a message without fields marks its end.
static constexpr MsgRecvEntry Receive[] = {
    MsgIn<MSG_ACCOUNT_FEATURE, u16, u16, u16>::To<AcctCliOnFeature>,
    MsgIn<MSG_HERO_LOCKED, u8>::To<AcctCliOnHeroLocked>,
    MsgIn<MSG_PVP_UPGRADE_LOCKED, u16>::To<AcctCliOnUpgradeLocked>,
    MsgIn<MSG_SKILL_LOCKED, u16>::To<AcctCliOnSkillLocked>,
    MsgIn<MSG_PROMOTION_ENDED, u8>::To<AcctCliOnPromotionRemoved>,
    MsgIn<MSG_PROMOTION, u8, u32, u32>::To<AcctCliOnPromotion>,
    MsgIn<MSG_PROMOTION_SHORTENED, u8, u32>::To<AcctCliOnPromotionShortened>,
    MsgIn<23, MsgText<122>>::To<AcctCliOnText>,
    MsgIn<MSG_HERO_UNLOCKED, u8, u8, u32, u32, u8>::To<AcctCliOnHeroUnlocked>,
    MsgIn<MSG_UNLOCKED_HEROES, MsgList<u32, 8>>::To<AcctCliOnHeroes>,
    MsgIn<MSG_PVP_UPGRADE_UNLOCKED, u16, u8, MsgRows<64, u32>>::To<AcctCliOnUpgradeUnlocked>,
    MsgIn<MSG_PVP_UPGRADE, u16, MsgRows<64, u32>>::To<AcctCliOnUpgradeOfList>,
    MsgIn<MSG_PVP_UPGRADES_END>::To<AcctCliOnUpgradeListEnd>,
    MsgIn<MSG_SKILL_UNLOCKED, u16, u8>::To<AcctCliOnSkillUnlocked>,
    MsgIn<MSG_UNLOCKED_SKILLS, MsgList<u32, 128>>::To<AcctCliOnSkills>,
};

// The send half is empty, as this set only receives.
const MsgTables AcctMsgTables = {{}, Receive};
