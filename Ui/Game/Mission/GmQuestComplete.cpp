#include "Base/rtl/File.h"
#include "Engine/Controls/Ctl3dModel.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Graphics/GrLight.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Model/MdlSeq.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/CommCli.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCli.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstMission.h"
#include "Ui/Game/GmCinematicEffects.h"
#include "Ui/Game/Mission/GmMission.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

namespace {

struct Celebration { u32 file = 0, sequence = 0; };
enum : u32 { GOAL_MAIN = 0x1, GOAL_BONUS = 0x2 };           // flagsA: reached before, flagsB: just now

Celebration ChooseCelebration(u32 event, const CompletionMsg& done) {
    constexpr u32 hardFile = 293044, plain = 0x35E6AE29, main = 0xEED59343, bonus = 0xEFFC3528, both = 0x36375250;
    const u32 world = ConstMissionGet(MsCliGetMapId()).world;
    const bool isHard = PyCliGetPartyMode();
    switch (event) {
    case UI_MSG_QUEST_COMPLETE: return {301094, plain};
    case UI_MSG_MISSION_COMPLETE: return {301107, plain};
    case UI_MSG_VANQUISH_COMPLETE: return {hardFile, 0xD08981E2};
    case UI_MSG_MAP_STATUS_LIST: {
        const u32 ranks[] = {isHard ? main : 0x31E4DA33, both, 0x3000A470};
        if (done.rank - 1 >= std::size(ranks) || (world != 2 && world != 4 && world != 5))
            return {};
        return {isHard ? hardFile : world == 2 ? 175190 : 229493, ranks[done.rank - 1]};
    }
    }
    const u32 goals = (isHard ? done.flagsA | done.flagsB : done.flagsB) & (GOAL_MAIN | GOAL_BONUS);
    if (world > 1 || !goals)
        return {};
    if (isHard)
        return {hardFile, goals == GOAL_MAIN ? main : goals == GOAL_BONUS ? bonus : both};
    if (goals & GOAL_MAIN)
        return {9179, done.flagsA & GOAL_BONUS ? 0xCB8A2E7F : main};
    return {9179, done.flagsA & GOAL_MAIN ? 0xB23844D1 : bonus};
}

class CShow : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        UiIgnoreMouse(frame);
        FrameSetTimer(frame, TIMER_CHECK, 1);
    }
    void OnTimer(const FrameTimerMsg& timer) override {
        if (timer.id == TIMER_MODEL)
            m_model.reset();
        else if (timer.id != TIMER_CHECK)
            FrameAnimateAlpha(Child(timer.id), FRAME_FADE_DESTROY, 1, 0, 1);
        else if (m_model || Child(TITLE) || Child(REWARDS))
            FrameSetTimer(frame, TIMER_CHECK, 1);
        else
            FrameDestroy(frame);
    }

    void OnLayoutChildren(const FrameClientSizeMsg& screen) override {
        const f32 bar = GmCinematicBarHeight(screen.Size());
        UiPlacer placer(screen.Size(), false);
        placer.AddGap(MARGINS_TOP, bar + 70);
        placer.AddGap(MARGINS_BOTTOM, bar + 60);
        placer.Place(Child(TITLE), MARGINS_CENTRE | MARGINS_TOP);
        placer.Place(Child(REWARDS), MARGINS_CENTRE | MARGINS_BOTTOM);
    }

    void OnCustomRender(const FrameSelfDrawMsg& draw) override {
        constexpr Vec3 eye = {0, 250, -35};
        constexpr f32 fieldOfView = 1.3089969f, farDistance = 1000;
        if (m_model)
            Ctl3dModelDraw(frame, m_model.get(), m_zone.get(), {eye, fieldOfView, farDistance}, draw.seconds);
    }

    void Celebrate(FrameArg a, FrameArg b) {
        const auto& done = a.Ref<const CompletionMsg>();
        const u32 event = b.U32();
        Play(ChooseCelebration(event, done));
        ShowText(TITLE, done.title, CTL_TEXT_SINGLE_LINE);
        if (Child(TITLE))
            CommCliPostText(CHAT_NOTICE, done.title);
        for (const auto& [goal, text] : {std::pair{GOAL_MAIN, 1235u}, std::pair{GOAL_BONUS, 1236u}})
            if (event == UI_MSG_MAP_STATUS_FLAGS && done.flagsB & goal)
                CommCliPostText(CHAT_NOTICE, TextEncodeId(text));
        ShowRewards(done.rewards, event != UI_MSG_QUEST_COMPLETE);
    }
    static constexpr UiMessage<CShow> MESSAGES[] = {{GM_COMPLETION_SHOW, &CShow::Celebrate}};

private:
    enum : u32 { TITLE, REWARDS, TIMER_MODEL, TIMER_CHECK };        // the children's ids are those of their timers

    // A file that hasn't been fetched is no reason to wait: the texts tell all.
    void Play(const Celebration& celebration) {
        constexpr u32 modelFlags = 18, sequenceFlags = 4, onlyOwnLights = 1;
        FrameKillTimer(frame, TIMER_MODEL);
        m_model.reset();
        if (celebration.file && UiIsFileAvailable(celebration.file))
            m_model.reset(ModelCreate(FileIdToName(celebration.file), {0, 0, 0}, modelFlags));
        u32 count = 0, sequence = 0;
        if (m_model)
            ModelFindSequence(m_model.get(), celebration.sequence, count, sequence);
        if (!count)
            return m_model.reset();
        ModelPlaySequence(m_model.get(), sequence, sequenceFlags);
        FrameSetTimer(frame, TIMER_MODEL, ModelGetSequenceInfo(m_model.get(), sequence).seconds);
        FrameSetCacheNotify(frame, true);
        if (m_light)
            return;
        m_zone.reset(GrLightZoneCreate(onlyOwnLights));
        m_light.reset(GrLightCreateInZone(m_zone.get(), GR_LIGHT_DIRECTIONAL, UI_WHITE, 1));
        GrLightSetDirection(m_light.get(), {1, -1, 1}, false);
        GrLightSetAmbient(m_light.get(), UI_WHITE, 0.5f);
        GrLightEnable(m_light.get());
    }

    void ShowText(u32 id, const char16_t* text, u32 style = 0) {
        FrameKillTimer(frame, id);
        Close(id);
        if (!text || !*text)
            return;
        const HFrame box = FrameCreate(frame, FRAME_STYLE_SIZE_PARENT | style, id, CtlTextMlProc, text);
        FrameAddProc(box, UiCtlTipProc);
        FrameSetMouseFlags(box, 0, ~0u);
        FrameSetTimer(frame, id, 7);
        FrameInvalidateLayout(frame);
    }

    void ShowRewards(std::span<const Reward> rewards, bool isForChat) {
        constexpr u32 ofNoRank = 4, heading = 33631, lineBreak = 2, line = 33630, chatLine = 33632;
        const auto Tell = [](u32 text, const Reward& reward) {
            return TextEncodeIdArgs(text, {{TextNum1, reward.a}, {TextNum2, reward.b}, {TextNum3, reward.c},
                                           {TextCoded1, TextEncodeId(ConstCharGetRewardName(reward.kind))},
                                           {TextCoded2, TextEncodeId(ConstMissionGet(MsCliGetMapId()).name)}});
        };
        TArray<char16_t> text;
        if (!rewards.empty() && rewards[0].kind == ofNoRank) {
            const auto [kind, a, b, c] = rewards[0];
            const u32 id = !a ? 3 : b && c ? 61803 : b ? 61802 : c ? 64899 : 1237;
            const char16_t* sum = TextEncodeIdArgs(id, {{TextNum1, a}, {TextNum2, b ? b : c}, {TextNum3, c}});
            ShowText(REWARDS, sum);
            if (isForChat)
                CommCliPostText(CHAT_NOTICE, sum);
            return;
        }
        const char16_t* all = nullptr;
        for (const Reward& reward : rewards) {
            if (!reward.kind || reward.kind >= ofNoRank)
                continue;
            if (!all)
                TextAppendIdTo(text, heading);
            TextAppendIdTo(text, lineBreak);
            all = TextAppendCodedTo(text, Tell(line, reward));
            if (isForChat)
                CommCliPostText(CHAT_NOTICE, Tell(chatLine, reward));
        }
        ShowText(REWARDS, all);
    }

    HandlePtr<HGrLightZone> m_zone;
    HandlePtr<HGrLight>     m_light;
    HandlePtr<HModel>       m_model;
};

}  // namespace

intptr_t GmQuestCompleteProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstanceOn<CShow>(nullptr, msg, a, b, FRAME_STYLE_VIEW);
}
