#include "Base/rtl/File.h"
#include "Base/rtl/MissingFiles.h"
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

constexpr u32 FILE_HARD_MODE = 293044;              // the same for all worlds
enum : u32 {                                        // sequences of the animations
    SEQUENCE_PLAIN = 0x35E6AE29, SEQUENCE_VANQUISH = 0xD08981E2,
    SEQUENCE_MAIN = 0xEED59343, SEQUENCE_BONUS = 0xEFFC3528, SEQUENCE_BOTH = 0x36375250,
    SEQUENCE_MAIN_AFTER_BONUS = 0xCB8A2E7F, SEQUENCE_BONUS_AFTER_MAIN = 0xB23844D1,
    SEQUENCE_RANK_1 = 0x31E4DA33, SEQUENCE_RANK_3 = 0x3000A470,
};

// Returns the animation for a mission that was completed with a rank from 1 to 3. Only some worlds have such missions.
// Some ranks use the same sequences as the main and bonus objectives of other missions.
Animation ChooseRankAnimation(u32 rank, u32 world, bool isHard) {
    constexpr u32 fileOfWorld2 = 175190, fileOfOtherWorlds = 229493;
    constexpr u32 normalSequences[] = {SEQUENCE_RANK_1, SEQUENCE_BOTH, SEQUENCE_RANK_3};
    constexpr u32 hardSequences[] = {SEQUENCE_MAIN, SEQUENCE_BOTH, SEQUENCE_RANK_3};
    const bool hasRanks = world == 2 || world == 4 || world == 5;
    if (!hasRanks || rank < 1 || rank > 3)
        return {};
    if (isHard)
        return {FILE_HARD_MODE, hardSequences[rank - 1]};
    return {world == 2 ? fileOfWorld2 : fileOfOtherWorlds, normalSequences[rank - 1]};
}

// In hard mode, the animation shows everything that has been reached so far.
Animation ChooseHardObjectiveAnimation(u32 reached) {
    switch (reached) {
    case 0: return {};
    case OBJECTIVE_MAIN: return {FILE_HARD_MODE, SEQUENCE_MAIN};
    case OBJECTIVE_BONUS: return {FILE_HARD_MODE, SEQUENCE_BONUS};
    default: return {FILE_HARD_MODE, SEQUENCE_BOTH};
    }
}

// For missions with a main and a bonus objective. In normal mode, the animation shows the objective that has just been
// reached, next to the one that was reached before.
Animation ChooseObjectiveAnimation(const CompletionMsg& completion, u32 world, bool isHard) {
    constexpr u32 normalFile = 9179, allObjectives = OBJECTIVE_MAIN | OBJECTIVE_BONUS;
    constexpr u32 lastWorldWithObjectives = 1;
    const u32 reachedBefore = completion.flagsA & allObjectives;
    const u32 reachedNow = completion.flagsB & allObjectives;
    if (world > lastWorldWithObjectives)
        return {};
    if (isHard)
        return ChooseHardObjectiveAnimation(reachedBefore | reachedNow);
    if (reachedNow & OBJECTIVE_MAIN)
        return {normalFile, reachedBefore & OBJECTIVE_BONUS ? SEQUENCE_MAIN_AFTER_BONUS : SEQUENCE_MAIN};
    if (reachedNow & OBJECTIVE_BONUS)
        return {normalFile, reachedBefore & OBJECTIVE_MAIN ? SEQUENCE_BONUS_AFTER_MAIN : SEQUENCE_BONUS};
    return {};
}

// Returns file 0 if there is no animation for what was completed.
Animation ChooseAnimation(u32 event, const CompletionMsg& completion) {
    const u32 world = ConstMissionGet(MsCliGetMapId()).world;
    const bool isHard = PyCliGetPartyMode();
    switch (event) {
    case UI_MSG_QUEST_COMPLETE: return {301094, SEQUENCE_PLAIN};
    case UI_MSG_MISSION_COMPLETE: return {301107, SEQUENCE_PLAIN};
    case UI_MSG_VANQUISH_COMPLETE: return {FILE_HARD_MODE, SEQUENCE_VANQUISH};
    case UI_MSG_MAP_STATUS_LIST: return ChooseRankAnimation(completion.rank, world, isHard);        // with a rank
    default: return ChooseObjectiveAnimation(completion, world, isHard);        // UI_MSG_MAP_STATUS_FLAGS
    }
}

class CCompletion : public CUiPage {
public:
    static constexpr UiBase BASE = {nullptr, FRAME_STYLE_VIEW};
    static constexpr auto Messages() { return UiMessages{On<&CCompletion::Celebrate>(GM_COMPLETION_SHOW)}; }

    void OnCreate(FrameArg) override {
        UiIgnoreMouse(frame);
        FrameSetTimer(frame, TIMER_CHECK, 1);
    }
    // Each part disappears after its own time. When nothing is left, the frame destroys itself.
    void OnTimer(const FrameTimerMsg& timer) override {
        if (timer.id == TIMER_MODEL)
            m_model.reset();
        else if (timer.id != TIMER_CHECK)
            FrameAnimateAlpha(Child(timer.id), FRAME_FADE_DESTROY, 1, 0, 1);
        else if (m_model || m_missingAnimation.file || Child(TITLE) || Child(REWARDS))
            FrameSetTimer(frame, TIMER_CHECK, 1);
        else
            FrameDestroy(frame);
    }

    void OnLayoutChildren(const FrameClientSizeMsg& screen) override {
        constexpr f32 gapAbove = 70, gapBelow = 60;
        const f32 barHeight = GmCinematicBarHeight(screen.Size());
        UiPlacer placer(screen.Size(), false);
        placer.AddGap(MARGINS_TOP, barHeight + gapAbove);
        placer.AddGap(MARGINS_BOTTOM, barHeight + gapBelow);
        placer.Place(Child(TITLE), MARGINS_CENTRE | MARGINS_TOP);
        placer.Place(Child(REWARDS), MARGINS_CENTRE | MARGINS_BOTTOM);
    }

    void OnCustomRender(const FrameSelfDrawMsg& draw) override {
        constexpr Vec3 camera = {0, 250, -35};
        constexpr f32 fieldOfView = 1.3089969f, farDistance = 1000;
        if (m_model)
            Ctl3dModelDraw(frame, m_model.get(), m_zone.get(), {camera, fieldOfView, farDistance}, draw.seconds);
    }

    // Shows the animation, the title and the rewards, and posts the texts in the chat.
    void Celebrate(const CompletionMsg& completion, u32 event) {
        Play(ChooseAnimation(event, completion));
        ShowText(TITLE, completion.title, CTL_TEXT_SINGLE_LINE);
        if (Child(TITLE))
            CommCliPostText(CHAT_NOTICE, completion.title);
        if (event == UI_MSG_MAP_STATUS_FLAGS)
            PostReachedObjectives(completion.flagsB);
        const bool isForChat = event != UI_MSG_QUEST_COMPLETE;
        ShowRewards(completion.rewards, isForChat);
    }

private:
    enum : u32 { TITLE, REWARDS, TIMER_MODEL, TIMER_CHECK };        // a child's timer has the same id as the child
    static constexpr u32 REWARD_SUM = 4;            // the type of the record with the sum

    static void PostReachedObjectives(u32 reachedNow) {
        enum : u32 { TEXT_MAIN_REACHED = 1235, TEXT_BONUS_REACHED = 1236 };
        if (reachedNow & OBJECTIVE_MAIN)
            CommCliPostText(CHAT_NOTICE, TextEncodeId(TEXT_MAIN_REACHED));
        if (reachedNow & OBJECTIVE_BONUS)
            CommCliPostText(CHAT_NOTICE, TextEncodeId(TEXT_BONUS_REACHED));
    }

    // Stops the previous animation and plays this one. If its file is missing, it plays when the file has arrived.
    // `animation` is a copy, because it can come from m_missingAnimation, which this function clears.
    void Play(Animation animation) {
        FrameKillTimer(frame, TIMER_MODEL);
        m_model.reset();
        m_missing.Clear();
        m_missingAnimation = {};
        if (!animation.file)
            return;
        if (!UiIsFileAvailable(animation.file)) {
            m_missingAnimation = animation;
            return m_missing.Add(animation.file, FILE_USE_REQUESTED);
        }
        const FileStreamName fileName = FileIdToName(animation.file);
        m_model.reset(ModelCreate(fileName, {0, 0, 0}, MODEL_NO_IMPOSTOR | MODEL_FULL_DETAIL));
        u32 sequenceCount = 0, sequence = 0;
        if (m_model)
            ModelFindSequence(m_model.get(), animation.sequence, sequenceCount, sequence);
        if (!sequenceCount)
            return m_model.reset();
        ModelPlaySequence(m_model.get(), sequence, MODEL_SEQ_HOLD);
        FrameSetTimer(frame, TIMER_MODEL, ModelGetSequenceInfo(m_model.get(), sequence).seconds);
        FrameSetCacheNotify(frame, true);           // OnCustomRender draws the model
        if (!m_light)
            CreateLight();
    }
    // Creates a light that only shines on the model.
    void CreateLight() {
        constexpr u32 onlyOwnLights = 1;
        m_zone.reset(GrLightZoneCreate(onlyOwnLights));
        m_light.reset(GrLightCreateInZone(m_zone.get(), GR_LIGHT_DIRECTIONAL, UI_WHITE, 1));
        GrLightSetDirection(m_light.get(), {1, -1, 1}, false);
        GrLightSetAmbient(m_light.get(), UI_WHITE, 0.5f);
        GrLightEnable(m_light.get());
    }

    void ShowText(u32 id, const char16_t* text, u32 style = 0) {
        constexpr f32 shownSeconds = 7;
        FrameKillTimer(frame, id);
        Close(id);
        if (!text || !*text)
            return;
        const HFrame box = FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT | style, id, CtlTextMlProc, text);
        FrameAddProc(box, UiCtlTipProc);
        UiIgnoreMouse(box);
        FrameSetTimer(frame, id, shownSeconds);
        FrameInvalidateLayout(frame);
    }

    // Shows the rewards: either a single record with the sum of everything, or a list.
    void ShowRewards(std::span<const Reward> rewards, bool isForChat) {
        if (!rewards.empty() && rewards[0].kind == REWARD_SUM)
            ShowRewardSum(rewards[0], isForChat);
        else
            ShowRewardList(rewards, isForChat);
    }

    // Returns the sentence that names the rewards that aren't 0. All of these sentences name the experience.
    static u32 GetRewardSumText(const Reward& reward) {
        enum : u32 {
            TEXT_NOTHING = 3, TEXT_EXPERIENCE = 1237, TEXT_WITH_GOLD = 61802, TEXT_WITH_SKILL_POINTS = 64899,
            TEXT_WITH_BOTH = 61803,
        };
        const auto [kind, experience, gold, skillPoints] = reward;
        if (!experience)
            return TEXT_NOTHING;
        if (gold && skillPoints)
            return TEXT_WITH_BOTH;
        if (gold)
            return TEXT_WITH_GOLD;
        return skillPoints ? TEXT_WITH_SKILL_POINTS : TEXT_EXPERIENCE;
    }
    // Shows the experience in one sentence, together with gold and skill points if there are any.
    void ShowRewardSum(const Reward& reward, bool isForChat) {
        const auto [kind, experience, gold, skillPoints] = reward;
        // A string with skill points but no gold has the skill points as its second number.
        const u32 secondNumber = gold ? gold : skillPoints;
        const char16_t* sum =
            TextEncodeIdArgs(GetRewardSumText(reward),
                             {{TextNum1, experience}, {TextNum2, secondNumber}, {TextNum3, skillPoints}});
        ShowText(REWARDS, sum);
        if (isForChat)
            CommCliPostText(CHAT_NOTICE, sum);
    }

    static const char16_t* FormatReward(u32 text, const Reward& reward) {
        const char16_t* rewardName = TextEncodeId(ConstCharGetRewardName(reward.kind));
        const char16_t* mapName = TextEncodeId(ConstMissionGet(MsCliGetMapId()).name);
        return TextEncodeIdArgs(text, {{TextNum1, reward.a}, {TextNum2, reward.b}, {TextNum3, reward.c},
                                       {TextEncoded1, rewardName}, {TextEncoded2, mapName}});
    }
    // Shows a heading, and a line for each reward. If `isForChat` is true, also posts each reward as a chat message.
    void ShowRewardList(std::span<const Reward> rewards, bool isForChat) {
        constexpr u32 textHeading = 33631, textLineBreak = 2, textLine = 33630, textChatLine = 33632;
        TArray<char16_t> rewardList;
        const char16_t* rewardText = nullptr;       // the text of `rewardList`, which may move when it grows
        for (const Reward& reward : rewards) {
            if (!reward.kind || reward.kind >= REWARD_SUM)
                continue;
            const bool isFirst = !rewardText;
            if (isFirst)
                TextAppendIdTo(rewardList, textHeading);
            TextAppendIdTo(rewardList, textLineBreak);
            rewardText = TextAppendCodedTo(rewardList, FormatReward(textLine, reward));
            if (isForChat)
                CommCliPostText(CHAT_NOTICE, FormatReward(textChatLine, reward));
        }
        ShowText(REWARDS, rewardText);
    }

    HandlePtr<HGrLightZone> m_zone;
    HandlePtr<HGrLight>     m_light;
    HandlePtr<HModel>       m_model;
    Animation    m_missingAnimation;            // plays when its file has arrived; file 0: none
    MissingFiles m_missing{[this](u32) { Play(m_missingAnimation); }};
};

}  // namespace

intptr_t GmQuestCompleteProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CCompletion>(msg, a, b);
}
