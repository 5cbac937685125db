#include "Engine/AgentView/AvMusic.h"

#include "Engine/AgentView/AvChar.h"
#include "Engine/AgentView/AvManager.h"

namespace IAgentView {

namespace {

enum : u32 { MUSIC_CALM = 0, MUSIC_BATTLE = 2 };
// What the music's scripts read, and what they call to ask whether it is over
constexpr u32 PARAM_BOSS_BEATEN = 0xCCBDD8BD, PARAM_OUTMATCHED = 0x44F40CE5, PARAM_BATTLE = 0x8F249BB0;
constexpr u32 CALLBACK_MAY_END = 0x4F262824;
constexpr f32 LONG_PEACE = 30, SHORT_PEACE = 5;

struct Battle {
    bool isOn = false;
    f32  peace = LONG_PEACE;            // seconds since the last blow
    f32  sinceMeasured = 0;
    f32  danger = 0;                    // the levels of the enemies around, against those of the party
    bool hasBoss = false;
} s;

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
            s.hasBoss |= character->IsBoss();
        }
    }
    s.danger = f32(threat) / f32(std::max(strength, 1u));
}

bool PartyIsAlert() {
    return std::ranges::any_of(GetViews(), [](const auto& pair) {
        const CChar* character = Find<CChar>(pair.first);
        return character && character->IsInParty() && character->IsInCombat();
    });
}

void MayEnd(uintptr_t) {
    if (s.isOn && SndGetMusicState() == MUSIC_BATTLE && s.danger <= 0.2f) {
        s.isOn = false;
        SndSetMusicState(MUSIC_CALM, 0);
    }
}

}  // namespace

void BattleMusicInit() {
    s = {};
    SndRegisterScriptCallback(CALLBACK_MAY_END, MayEnd, 0);
}
void BattleMusicShutdown() { SndUnregisterScriptCallback(CALLBACK_MAY_END); }
void BattleMusicMark() { s.peace = 0; }

void BattleMusicTick(f32 seconds) {
    s.hasBoss = false;
    if ((s.sinceMeasured += seconds) >= 1) {
        s.sinceMeasured = 0;
        MeasureDanger();
    }
    s.peace += seconds;
    if (s.isOn)
        s.isOn = (s.peace < LONG_PEACE || PartyIsAlert()) && (s.danger > 0.1f || s.peace < SHORT_PEACE);
    else
        s.isOn = s.peace < LONG_PEACE && s.danger >= 0.5f && PartyIsAlert();

    if (SndGetMusicState() == (s.isOn ? MUSIC_CALM : MUSIC_BATTLE)) {
        SndSetParam(PARAM_BOSS_BEATEN, !s.isOn && s.hasBoss);
        SndSetParam(PARAM_OUTMATCHED, !s.isOn && s.danger >= 1.5f);
        SndSetMusicState(s.isOn ? MUSIC_BATTLE : MUSIC_CALM, 0);
    }
    SndSetParam(PARAM_BATTLE, s.isOn);
}

}  // namespace IAgentView
