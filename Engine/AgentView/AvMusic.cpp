#include "Engine/AgentView/AvMusic.h"

#include "Engine/AgentView/AvChar.h"
#include "Engine/AgentView/AvManager.h"

namespace IAgentView {

namespace {

enum : u32 { MUSIC_CALM = 0, MUSIC_BATTLE = 2 };
// Parameters that the music's scripts read, and the function that they call to ask whether the battle may end.
constexpr u32 PARAM_BOSS_NEARBY = 0xCCBDD8BD, PARAM_OUTMATCHED = 0x44F40CE5, PARAM_BATTLE = 0x8F249BB0;
constexpr u32 CALLBACK_MAY_END = 0x4F262824;
constexpr f32 LONG_PEACE = 30, SHORT_PEACE = 5;     // seconds

struct Battle {
    bool isOn = false;
    f32  secondsSinceHit = LONG_PEACE;
    f32  secondsSinceMeasured = 0;
    f32  danger = 0;                    // levels of the nearby enemies, divided by those of the party
    bool hasBoss = false;               // only set in the frames in which the danger is measured
} s_battle;

// Compares the levels of the party with those of the enemies near the camera. Bosses have a higher weight, and distant
// enemies a lower one.
void MeasureDanger() {
    constexpr f32 nearDistance = 1200, maxDistance = 2400;
    constexpr u32 bossFactor = 4, distantDivisor = 3;
    u32 strength = 0, threat = 0;
    for (auto& [agent, view] : GetViews()) {
        const CChar* character = Find<CChar>(agent);
        if (!character)
            continue;
        const f32 distance = CameraDistance(view->Position());
        if (character->IsInParty() && view->CategoryTest(AV_ALLIES | AV_RESIDENTS | AV_PLAYERS | AV_NO_DEAD))
            strength += character->shown.level;
        if (distance < maxDistance && view->CategoryTest(AV_ENEMIES | AV_NO_DEAD)) {
            threat += character->shown.level * (character->IsBoss() ? bossFactor : 1) /
                      (distance > nearDistance ? distantDivisor : 1);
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
    const bool wasHitRecently = s_battle.secondsSinceHit < LONG_PEACE;
    if (s_battle.isOn) {
        const bool isFighting = wasHitRecently || IsPartyInCombat();
        const bool isInDanger = s_battle.danger > 0.1f || s_battle.secondsSinceHit < SHORT_PEACE;
        s_battle.isOn = isFighting && isInDanger;
    } else {
        s_battle.isOn = wasHitRecently && s_battle.danger >= 0.5f && IsPartyInCombat();
    }

    // Other states of the music don't change when a battle begins or ends.
    if (SndGetMusicState() == (s_battle.isOn ? MUSIC_CALM : MUSIC_BATTLE)) {
        SndSetParam(PARAM_BOSS_NEARBY, !s_battle.isOn && s_battle.hasBoss);
        SndSetParam(PARAM_OUTMATCHED, !s_battle.isOn && s_battle.danger >= 1.5f);
        SndSetMusicState(s_battle.isOn ? MUSIC_BATTLE : MUSIC_CALM, 0);
    }
    SndSetParam(PARAM_BATTLE, s_battle.isOn);
}

}  // namespace IAgentView
