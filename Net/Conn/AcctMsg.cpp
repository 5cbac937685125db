#include "Game/Client/AcctCliServer.h"
#include "Net/Conn/GameMsg.h"

static constexpr MsgRecvEntry Receive[] = {
    MsgIn<16, u16, u16, u16>::To<AcctCliOnFeature>,
    MsgIn<17, u8>::To<AcctCliOnHeroLocked>,
    MsgIn<18, u16>::To<AcctCliOnUpgradeLocked>,
    MsgIn<19, u16>::To<AcctCliOnSkillLocked>,
    MsgIn<20, u8>::To<AcctCliOnPromotionRemoved>,
    MsgIn<21, u8, u32, u32>::To<AcctCliOnPromotion>,
    MsgIn<22, u8, u32>::To<AcctCliOnPromotionShortened>,
    MsgIn<23, MsgText<122>>::To<AcctCliOnText>,
    MsgIn<24, u8, u8, u32, u32, u8>::To<AcctCliOnHeroUnlocked>,
    MsgIn<25, MsgList<u32, 8>>::To<AcctCliOnHeroes>,
    MsgIn<26, u16, u8, MsgRows<64, u32>>::To<AcctCliOnUpgradeUnlocked>,
    MsgIn<27, u16, MsgRows<64, u32>>::To<AcctCliOnUpgradeOfList>,
    MsgIn<28>::To<AcctCliOnUpgradeListEnd>,
    MsgIn<29, u16, u8>::To<AcctCliOnSkillUnlocked>,
    MsgIn<30, MsgList<u32, 128>>::To<AcctCliOnSkills>,
};

const MsgTables AcctMsgTables = {{}, Receive};
