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

struct Animation { u32 file = 0, sequence = 0; };
// Flags of CompletionMsg: `flagsA` has the objectives that were reached before, `flagsB` those reached just now.
enum : u32 { OBJECTIVE_MAIN = 0x1, OBJECTIVE_BONUS = 0x2 };

Animation ChooseAnimation(u32 event, const CompletionMsg& completion) {
    constexpr u32 hardFile = 293044;
    // Sequences
    constexpr u32 plain = 0x35E6AE29, mainObjective = 0xEED59343, bonusObjective = 0xEFFC3528;
    constexpr u32 bothObjectives = 0x36375250;
    const u32 world = ConstMissionGet(MsCliGetMapId()).world;
    const bool isHard = PyCliGetPartyMode();
    switch (event) {
    case UI_MSG_QUEST_COMPLETE: return {301094, plain};
    case UI_MSG_MISSION_COMPLETE: return {301107, plain};
    case UI_MSG_VANQUISH_COMPLETE: return {hardFile, 0xD08981E2};
    case UI_MSG_MAP_STATUS_LIST: {
        const u32 ranks[] = {isHard ? mainObjective : 0x31E4DA33, bothObjectives, 0x3000A470};
        if (completion.rank - 1 >= std::size(ranks) || (world != 2 && world != 4 && world != 5))
            return {};
        const u32 file = world == 2 ? 175190 : 229493;
        return {isHard ? hardFile : file, ranks[completion.rank - 1]};
    }
    }
    const u32 objectives =
        (isHard ? completion.flagsA | completion.flagsB : completion.flagsB) & (OBJECTIVE_MAIN | OBJECTIVE_BONUS);
    if (world > 1 || !objectives)
        return {};
    if (isHard && objectives == (OBJECTIVE_MAIN | OBJECTIVE_BONUS))
        return {hardFile, bothObjectives};
    if (isHard)
        return {hardFile, objectives == OBJECTIVE_MAIN ? mainObjective : bonusObjective};
    if (objectives & OBJECTIVE_MAIN)
        return {9179, completion.flagsA & OBJECTIVE_BONUS ? 0xCB8A2E7F : mainObjective};
    return {9179, completion.flagsA & OBJECTIVE_MAIN ? 0xB23844D1 : bonusObjective};
}

class CCompletion : public CUiPage {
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
        const f32 barHeight = GmCinematicBarHeight(screen.Size());
        UiPlacer placer(screen.Size(), false);
        placer.AddGap(MARGINS_TOP, barHeight + 70);
        placer.AddGap(MARGINS_BOTTOM, barHeight + 60);
        placer.Place(Child(TITLE), MARGINS_CENTRE | MARGINS_TOP);
        placer.Place(Child(REWARDS), MARGINS_CENTRE | MARGINS_BOTTOM);
    }

    void OnCustomRender(const FrameSelfDrawMsg& draw) override {
        constexpr Vec3 camera = {0, 250, -35};
        constexpr f32 fieldOfView = 1.3089969f, farDistance = 1000;
        if (m_model)
            Ctl3dModelDraw(frame, m_model.get(), m_zone.get(), {camera, fieldOfView, farDistance}, draw.seconds);
    }

    void Celebrate(FrameArg a, FrameArg b) {
        const auto& completion = a.Ref<const CompletionMsg>();
        const u32 event = b.U32();
        Play(ChooseAnimation(event, completion));
        ShowText(TITLE, completion.title, CTL_TEXT_SINGLE_LINE);
        if (Child(TITLE))
            CommCliPostText(CHAT_NOTICE, completion.title);
        for (const auto& [objective, text] : {std::pair{OBJECTIVE_MAIN, 1235u}, std::pair{OBJECTIVE_BONUS, 1236u}})
            if (event == UI_MSG_MAP_STATUS_FLAGS && completion.flagsB & objective)
                CommCliPostText(CHAT_NOTICE, TextEncodeId(text));
        ShowRewards(completion.rewards, event != UI_MSG_QUEST_COMPLETE);
    }
    static constexpr UiMessage<CCompletion> MESSAGES[] = {{GM_COMPLETION_SHOW, &CCompletion::Celebrate}};

private:
    enum : u32 { TITLE, REWARDS, TIMER_MODEL, TIMER_CHECK };        // a child's timer has the same id as the child

    // Plays the animation, unless its file isn't downloaded yet: the texts are sufficient.
    void Play(const Animation& animation) {
        constexpr u32 modelFlags = 18, sequenceFlags = 4, onlyOwnLights = 1;
        FrameKillTimer(frame, TIMER_MODEL);
        m_model.reset();
        if (animation.file && UiIsFileAvailable(animation.file))
            m_model.reset(ModelCreate(FileIdToName(animation.file), {0, 0, 0}, modelFlags));
        u32 count = 0, sequence = 0;
        if (m_model)
            ModelFindSequence(m_model.get(), animation.sequence, count, sequence);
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
        constexpr u32 kindOfSum = 4, textHeading = 33631, textLineBreak = 2, textLine = 33630, textChatLine = 33632;
        const auto formatReward = [](u32 textId, const Reward& reward) {
            return TextEncodeIdArgs(textId, {{TextNum1, reward.a}, {TextNum2, reward.b}, {TextNum3, reward.c},
                                             {TextCoded1, TextEncodeId(ConstCharGetRewardName(reward.kind))},
                                             {TextCoded2, TextEncodeId(ConstMissionGet(MsCliGetMapId()).name)}});
        };
        TArray<char16_t> rewardList;
        if (!rewards.empty() && rewards[0].kind == kindOfSum) {
            enum : u32 {
                TEXT_NOTHING = 3, TEXT_EXPERIENCE = 1237, TEXT_WITH_GOLD = 61802, TEXT_WITH_SKILL_POINTS = 64899,
                TEXT_WITH_BOTH = 61803,
            };
            const auto [kind, experience, gold, skillPoints] = rewards[0];
            u32 textId = TEXT_EXPERIENCE;
            if (!experience)
                textId = TEXT_NOTHING;
            else if (gold && skillPoints)
                textId = TEXT_WITH_BOTH;
            else if (gold)
                textId = TEXT_WITH_GOLD;
            else if (skillPoints)
                textId = TEXT_WITH_SKILL_POINTS;
            const char16_t* sum = TextEncodeIdArgs(
                textId, {{TextNum1, experience}, {TextNum2, gold ? gold : skillPoints}, {TextNum3, skillPoints}});
            ShowText(REWARDS, sum);
            if (isForChat)
                CommCliPostText(CHAT_NOTICE, sum);
            return;
        }
        const char16_t* rewardText = nullptr;
        for (const Reward& reward : rewards) {
            if (!reward.kind || reward.kind >= kindOfSum)
                continue;
            if (!rewardText)
                TextAppendIdTo(rewardList, textHeading);
            TextAppendIdTo(rewardList, textLineBreak);
            rewardText = TextAppendCodedTo(rewardList, formatReward(textLine, reward));
            if (isForChat)
                CommCliPostText(CHAT_NOTICE, formatReward(textChatLine, reward));
        }
        ShowText(REWARDS, rewardText);
    }

    HandlePtr<HGrLightZone> m_zone;
    HandlePtr<HGrLight>     m_light;
    HandlePtr<HModel>       m_model;
};

}  // namespace

intptr_t GmQuestCompleteProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstanceOn<CCompletion>(nullptr, msg, a, b, FRAME_STYLE_VIEW);
}
