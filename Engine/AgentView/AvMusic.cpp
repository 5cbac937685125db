#include "Engine/AgentView/AvMusic.h"

#include "Engine/AgentView/AvChar.h"
#include "Engine/AgentView/AvManager.h"

namespace IAgentView {

namespace {

enum : u32 { MUSIC_CALM = 0, MUSIC_BATTLE = 2 };
// Parameters that the music's scripts read, and the function that they call to ask whether the battle may end.
constexpr u32 PARAM_BOSS_BEATEN = 0xCCBDD8BD, PARAM_OUTMATCHED = 0x44F40CE5, PARAM_BATTLE = 0x8F249BB0;
constexpr u32 CALLBACK_MAY_END = 0x4F262824;
constexpr f32 LONG_PEACE = 30, SHORT_PEACE = 5;     // seconds

struct Battle {
    bool isOn = false;
    f32  secondsSinceHit = LONG_PEACE;
    f32  secondsSinceMeasured = 0;
    f32  danger = 0;                    // levels of the nearby enemies, divided by those of the party
    bool hasBoss = false;
} s_battle;

void MeasureDanger() {
    constexpr f32 NEAR = 1200, FAR = 2400;
    u32 strength = 0, threat = 0;
    for (auto& [agent, view] : GetViews()) {
        const CChar* character = Find<CChar>(agent);
        if (!character)
            continue;
        const f32 distance = CameraDistance(view->Position());
        if (character->IsInParty() && view->CategoryTest(AV_ALLIES | AV_RESIDENTS | AV_PLAYERS | AV_NO_DEAD))
            strength += character->shown.level;
        if (distance < FAR && view->CategoryTest(AV_ENEMIES | AV_NO_DEAD)) {
            threat += character->shown.level * (character->IsBoss() ? 4 : 1) / (distance > NEAR ? 3 : 1);
            s_battle.hasBoss |= character->IsBoss();
        }
    }
    s_battle.danger = f32(threat) / f32(std::max(strength, 1u));
}

bool IsPartyInCombat() {
    return std::ranges::any_of(GetViews(), [](const auto& pair) {
        const CChar* character = Find<CChar>(pair.first);
        return character && character->IsInParty() && character->IsInCombat();
    });
}

void EndIfSafe(uintptr_t) {
    if (s_battle.isOn && SndGetMusicState() == MUSIC_BATTLE && s_battle.danger <= 0.2f) {
        s_battle.isOn = false;
        SndSetMusicState(MUSIC_CALM, 0);
    }
}

}  // namespace

void BattleMusicInit() {
    s_battle = {};
    SndRegisterScriptCallback(CALLBACK_MAY_END, EndIfSafe, 0);
}
void BattleMusicShutdown() { SndUnregisterScriptCallback(CALLBACK_MAY_END); }
void BattleMusicMark() { s_battle.secondsSinceHit = 0; }

void BattleMusicTick(f32 seconds) {
    s_battle.hasBoss = false;
    s_battle.secondsSinceMeasured += seconds;
    if (s_battle.secondsSinceMeasured >= 1) {
        s_battle.secondsSinceMeasured = 0;
        MeasureDanger();
    }
    s_battle.secondsSinceHit += seconds;
    if (s_battle.isOn)
        s_battle.isOn = (s_battle.secondsSinceHit < LONG_PEACE || IsPartyInCombat()) &&
                        (s_battle.danger > 0.1f || s_battle.secondsSinceHit < SHORT_PEACE);
    else
        s_battle.isOn = s_battle.secondsSinceHit < LONG_PEACE && s_battle.danger >= 0.5f && IsPartyInCombat();

    if (SndGetMusicState() == (s_battle.isOn ? MUSIC_CALM : MUSIC_BATTLE)) {
        SndSetParam(PARAM_BOSS_BEATEN, !s_battle.isOn && s_battle.hasBoss);
        SndSetParam(PARAM_OUTMATCHED, !s_battle.isOn && s_battle.danger >= 1.5f);
        SndSetMusicState(s_battle.isOn ? MUSIC_BATTLE : MUSIC_CALM, 0);
    }
    SndSetParam(PARAM_BATTLE, s_battle.isOn);
}

}  // namespace IAgentView
