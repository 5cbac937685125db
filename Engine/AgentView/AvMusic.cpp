#include "Engine/AgentView/AvMusic.h"

#include "Engine/AgentView/AvChar.h"
#include "Engine/AgentView/AvManager.h"

#include <algorithm>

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

// Returns what an enemy adds to the danger. Bosses count more, and distant enemies less.
u32 GetThreat(const CChar& enemy, f32 distance) {
    constexpr f32 nearDistance = 1200;
    constexpr u32 bossFactor = 4, distantDivisor = 3;
    u32 threat = enemy.shown.level;
    if (enemy.IsBoss())
        threat *= bossFactor;
    if (distance > nearDistance)
        threat /= distantDivisor;
    return threat;
}

// Compares the levels of the party with those of the enemies near the camera.
void MeasureDanger() {
    constexpr f32 maxDistance = 2400;
    constexpr u32 partyMask = AV_ALLIES | AV_RESIDENTS | AV_PLAYERS | AV_NO_DEAD, enemyMask = AV_ENEMIES | AV_NO_DEAD;
    u32 strength = 0, threat = 0;
    for (auto& [agent, view] : GetViews()) {
        const CChar* character = Find<CChar>(agent);
        if (!character)
            continue;
        const f32 distance = CameraDistance(view->Position());
        if (character->IsInParty() && view->CategoryTest(partyMask))
            strength += character->shown.level;
        if (distance < maxDistance && view->CategoryTest(enemyMask)) {
            threat += GetThreat(*character, distance);
            if (character->IsBoss())
                s_battle.hasBoss = true;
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

// Decides whether there is a battle. It begins when the party fights strong enemies, and ends when nobody has been hit
// for a while or the enemies are gone.
static void UpdateBattle() {
    constexpr f32 minDangerToBegin = 0.5f, minDangerToContinue = 0.1f;
    const bool wasHitRecently = s_battle.secondsSinceHit < LONG_PEACE;
    if (s_battle.isOn) {
        const bool isFighting = wasHitRecently || IsPartyInCombat();
        const bool isInDanger = s_battle.danger > minDangerToContinue || s_battle.secondsSinceHit < SHORT_PEACE;
        s_battle.isOn = isFighting && isInDanger;
    } else {
        s_battle.isOn = wasHitRecently && s_battle.danger >= minDangerToBegin && IsPartyInCombat();
    }
}

void BattleMusicTick(f32 seconds) {
    constexpr f32 minDangerOutmatched = 1.5f;
    // Reset in each frame on purpose: a boss only counts if the battle ends in a frame that measures the danger.
    s_battle.hasBoss = false;
    s_battle.secondsSinceMeasured += seconds;
    if (s_battle.secondsSinceMeasured >= 1) {
        s_battle.secondsSinceMeasured = 0;
        MeasureDanger();
    }
    s_battle.secondsSinceHit += seconds;
    UpdateBattle();

    // Other states of the music don't change when a battle begins or ends.
    const u32 state = SndGetMusicState(), wantedState = s_battle.isOn ? MUSIC_BATTLE : MUSIC_CALM;
    const bool isCalmOrBattle = state == MUSIC_CALM || state == MUSIC_BATTLE;
    if (isCalmOrBattle && state != wantedState) {
        // The first two parameters tell the music's scripts how a battle has ended. They are reset when one begins.
        const bool hasEnded = !s_battle.isOn;
        SndSetParam(PARAM_BOSS_NEARBY, hasEnded && s_battle.hasBoss);
        SndSetParam(PARAM_OUTMATCHED, hasEnded && s_battle.danger >= minDangerOutmatched);
        SndSetMusicState(wantedState, 0);
    }
    SndSetParam(PARAM_BATTLE, s_battle.isOn);
}

}  // namespace IAgentView
