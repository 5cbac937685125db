/*
 * Shows what affects an agent as icons: the effects of a skill, a maintained buff, or a counter
 * such as morale. A base class keeps the create parameters and runs the tooltip and the pop
 * animation, while derived classes supply children, clicks and tooltip contents. Game events reach
 * an icon through its message table. The skill icon and the counters then read the current state
 * from the client again rather than adding up changes, and redraw. Icons don't close themselves:
 * they tell the parent that they have changed or become empty. The counters share a template whose
 * argument supplies their events, announcement and text.
 */
#include "Ui/Game/Skill/GmEffectIcon.h"
#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Str.h"
#include "Base/rtl/Time.h"
#include "Engine/AgentView/AtApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Controls/CtlImg.h"
#include "Engine/Frame/FrTip.h"
#include "Game/Client/ChCliBuff.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliMap.h"
#include "Game/Client/ChCliObserve.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstMission.h"
#include "Ui/Controls/UiCtlProgress.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Agent/GmAgentStatus.h"
#include "Ui/Game/Chat/GmChat.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Game/Skill/GmCtlSkImageEffect.h"
#include "Ui/Game/Skill/GmEffect.h"
#include "Ui/Game/Skill/GmEffectFloater.h"
#include "Ui/Game/Skill/GmTipSkill.h"
#include "Ui/UiArt.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiIcon.h"
#include "Ui/UiPage.h"

namespace {

// Morale is stored with 100 as the neutral value, so 110 is shown as +10% and 85 as -15%.
constexpr s32 NORMAL_MORALE = 100;
// These numbers are the first argument of CharCliSendRequest40. A Counter carries one of the first
// three, and SkillIcon sends the last one itself.
enum Announcement : u32 { ANNOUNCE_PROGRESS = 4, ANNOUNCE_VALUE = 6, ANNOUNCE_MORALE = 7, ANNOUNCE_BUILD_EFFECT = 8 };

// Base of the icons. The child ids are shared, but a derived class creates just the children it
// needs, so code here must cope with a missing TEXT or BAR.
class Icon : public CUiPage {
public:
    // A derived class has a Messages() of its own, which hides this one. It must therefore list
    // Icon::Messages() in its table, or the icon would lose the pop animation and the tooltip
    // updates.
    static constexpr auto Messages() {
        return UiMessages{
            On<&Icon::Pop>(EFFECT_ICON_POP), On<&Icon::UpdateTooltip>(FRAME_MSG_CREATED),
            On<&Icon::OnPreferenceChanged>(PrMessageFlag),
        };
    }

    virtual ~Icon() = default;

    void OnCreate(FrameArg params) override {
        // The parameters are stored before CreateChildren is called, because the derived classes
        // read the agent and the id from m_params there.
        m_params = params.Ref<EffectIconParams>();
        CreateChildren();
    }
    void OnPreferenceChanged(const PrChange& change) {
        if (change.index == PrFlagNoEffectTips)
            UpdateTooltip();
    }
    void OnMouseDown(const FrameMouseMsg& mouse) override {
        if (mouse.button == EvtButtonLeft && mouse.inside)
            OnClick(mouse.doubleClick);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(POP, FLOATER_NOTIFY_DONE)) {
            // Closing the floater also allows the next pop, as Pop does nothing while this child
            // exists.
            Close(POP);
            ShowContent(true);
        }
    }

protected:
    enum : u32 { IMAGE, TEXT, BAR, POP };

    virtual void CreateChildren() = 0;
    virtual void OnClick(bool isDoubleClick) = 0;
    virtual void SetTooltip() = 0;
    // Returns the picture that Pop enlarges. The caller owns the model and must release it. This
    // version works if IMAGE is a skill image; CounterIcon has an image list there and overrides
    // it.
    virtual SkImageModel MakeImageModel() {
        SkImageModel image = {};
        Send(IMAGE, SK_IMAGE_GET_MODEL, {}, &image);
        return image;
    }

    void UpdateTooltip() {
        if (PrGetFlag(PrFlagNoEffectTips))
            FrameClearTooltip(frame);
        else
            SetTooltip();
    }
    void AddSkillImage(u32 style, u32 skill) {
        // The image ignores the mouse so that clicks reach the icon's own frame, where OnMouseDown
        // handles them.
        UiIgnoreMouse(FrameCreate(frame, FRAME_STYLE_FILL | style, IMAGE, GmCtlSkImageProc));
        Send(IMAGE, SK_IMAGE_SET_SKILL, skill);
    }
    void NotifyChanged() const { FrameNotifyParent(frame, EFFECT_ICON_NOTIFY_CHANGED); }
    void NotifyEmpty() const { FrameNotifyParent(frame, EFFECT_ICON_NOTIFY_EMPTY); }

    EffectIconParams m_params = {};

private:
    void ShowContent(bool isVisible) {
        for (u32 child : {IMAGE, TEXT, BAR})
            if (Child(child))
                FrameShow(Child(child), isVisible);
    }
    // Replaces the icon for a moment with a larger image that fades in, grows and then shrinks to the icon's size.
    void Pop() {
        // A pop that is requested while another one is running is dropped, not queued.
        if (Child(POP))
            return;
        constexpr f32 fadeSeconds = 0.2f, growSeconds = 0.2f, shrinkSeconds = 0.3f, firstSize = 0.25f;
        const f32 maxSize = HasStyle(EFFECTS_SMALL_POP) ? 1.6f : 4;
        const Vec2 centre = {0.5f, 0.5f};
        const FloaterKey<f32> opacity[] = {{0, FLOATER_HOLD, 0}, {fadeSeconds, FLOATER_SLOW_END, 1}};
        const FloaterKey<Vec2> position[] = {{0, FLOATER_HOLD, centre}};
        // The image starts at a quarter of the icon's size, grows to 4 times the size (1.6 times
        // with EFFECTS_SMALL_POP) and ends at exactly 1, so that the real content can replace it
        // without a visible jump.
        const FloaterKey<f32> scale[] = {{0, FLOATER_HOLD, firstSize},
                                         {growSeconds, FLOATER_SLOW_END, maxSize},
                                         {shrinkSeconds, FLOATER_SLOW_START, 1}};
        const SkImageModel image = MakeImageModel();
        // Takes ownership of the model, which is released when this method returns, after the
        // floater has been created.
        const HandlePtr<HGrModel> model(image.model);
        const FloaterParams params = {.model = image.model,
                                      .modelRect = image.rect,
                                      .size = {1, 1},
                                      .opacity = opacity,
                                      .position = position,
                                      .scale = scale};
        FrameCreate(frame, u32(FRAME_STYLE_FILL) | FLOATER_RELATIVE, POP, GmEffectFloaterProc, &params);
        ShowContent(false);
    }
};

// One icon for all effects that a skill has on the agent. UpdateEffects compares the client's list
// with what is shown, and the countdown runs locally between server events: RestartCountdown
// computes it anew, ExtendCountdown can only lengthen it, and OnTimeTick lets it run down.
class SkillIcon : public Icon {
public:
    static constexpr auto Messages() {
        return UiMessages{
            Icon::Messages(), On<&SkillIcon::OnAdded>(EFFECT_ICON_ADD_BUFF),
            On<&SkillIcon::OnRenewed>(UI_MSG_BUFF_RENEWED), On<&SkillIcon::OnRemoved>(UI_MSG_BUFF_REMOVED),
        };
    }

    // The icon blinks faster and faster during its last seconds. Then it stays transparent until the server removes the
    // effect.
    void OnTimeTick(const FrameTickMsg& tick) override {
        constexpr f32 lowOpacity = 0.25f;
        m_secondsLeft -= tick.smoothed;
        if (m_secondsLeft < 0) {
            FrameSetAlpha(Child(IMAGE), lowOpacity);
            // Without ticks m_secondsLeft stays slightly below 0 until a new time is set.
            // ExtendCountdown allows for that.
            FrameUnregisterMessage(frame, FRAME_MSG_TICK);
        } else if (m_secondsLeft < m_nextBlink) {
            // Switches between full and low opacity, at most once per tick.
            FrameSetAlpha(Child(IMAGE), FrameGetAlpha(Child(IMAGE)) > lowOpacity ? lowOpacity : 1);
            // The pause before the next blink is an eighth of the remaining time, within limits.
            // At 4 seconds that would be 1/2, which is cut to 1/3; at 2 seconds it is 1/4; from
            // half a second down it stays at 1/16.
            m_nextBlink -= std::clamp(m_nextBlink / 8, 1.f / 16, 1.f / 3);
        }
    }

private:
    void CreateChildren() override { AddSkillImage(SK_IMAGE_TYPE_BORDER, m_params.id); }

    // Returns the effects of the skill, the weakest first. The server adds 100 to the rank of an effect that takes
    // precedence over others.
    std::vector<TargetBuff> GetEffects() const {
        std::vector<TargetBuff> effects;
        for (u32 cursor = 0; const TargetBuff* buff = CharCliBuffNextTarget(m_params.agent, cursor);)
            if (buff->skill == m_params.id)
                effects.push_back(*buff);
        // The sort is stable, so effects of equal rank keep the client's order. Callers rely on
        // the ascending order: back() is the strongest effect, and the last match in a loop is the
        // strongest match.
        std::ranges::stable_sort(effects, {}, &TargetBuff::value);
        return effects;
    }

    // Updates the rank in the tooltip and, if an effect has ended, the remaining time. Notifies the parent if no effect
    // is left. Returns the effects.
    std::vector<TargetBuff> UpdateEffects() {
        const std::vector<TargetBuff> effects = GetEffects();
        if (effects.empty()) {
            NotifyEmpty();
            return effects;
        }
        ShowRank(effects.back());
        // On the first call m_effectCount is 0, so this can't be true. An added effect doesn't
        // restart the countdown here, because OnAdded extends it.
        const bool hasLostEffect = effects.size() < m_effectCount;
        m_effectCount = effects.size();
        if (hasLostEffect)
            RestartCountdown(effects);
        return effects;
    }
    void ShowRank(const TargetBuff& strongest) {
        constexpr u32 precedenceBonus = 100;
        // A value of 112 stands for rank 12 with precedence. The bonus matters for sorting but
        // must not appear in the tooltip.
        u32 rank = strongest.value;
        if (rank >= precedenceBonus)
            rank -= precedenceBonus;
        if (rank != m_rank) {
            // Must be stored before UpdateTooltip, because SetTooltip reads m_rank.
            m_rank = rank;
            UpdateTooltip();
        }
    }
    void OnAdded(const TargetBuff& effect) {
        if (UpdateEffects().empty())
            return;
        // An effect of 0 seconds has no time limit. It leaves a countdown of other effects as it
        // is.
        if (effect.seconds > 0)
            ExtendCountdown(GetSecondsLeft(effect));
        NotifyChanged();
    }
    void OnRenewed(const BuffRenewedMsg& renewed) {
        const std::vector<TargetBuff> effects = UpdateEffects();
        // The event may concern another agent or another skill, so the buff is looked up among
        // this icon's effects. If none are left, UpdateEffects has already notified the parent and
        // the lookup fails.
        const bool isShown = std::ranges::count(effects, renewed.buff, &TargetBuff::id) != 0;
        if (renewed.agent != m_params.agent || !isShown)
            return;
        // A renewed effect can have less time than before, which ExtendCountdown alone would
        // ignore.
        RestartCountdown(effects);
        NotifyChanged();
    }
    // Needs no details of the event: if the removed effect belonged to another icon, the count and
    // the rank are unchanged and nothing happens.
    void OnRemoved() { UpdateEffects(); }
    // Shows the time that is left of the longest effect. The effect that has ended or become shorter may have been the
    // longest one, so all are checked again.
    void RestartCountdown(const std::vector<TargetBuff>& effects) {
        // Both are reset so that ExtendCountdown accepts a time shorter than the one shown.
        // Example: one effect has 10 of 30 seconds left, another 15 of 20. The first sets 10 of
        // 30, then the second replaces it with 15 of 20.
        m_secondsLeft = m_totalSeconds = 0;
        for (const TargetBuff& effect : effects) {
            const bool isLongest = effect.seconds > 0 && GetSecondsLeft(effect) > m_secondsLeft;
            if (!isLongest)
                continue;
            // Set before the call, because ExtendCountdown sends the total to the image along with
            // the time left.
            m_totalSeconds = effect.seconds;
            ExtendCountdown(GetSecondsLeft(effect));    // updates m_secondsLeft
        }
        if (m_totalSeconds)
            return;
        const SkTime noDuration = {};               // none of the effects has a time limit
        Send(IMAGE, SK_IMAGE_SET_DURATION, &noDuration);
        // The countdown may have stopped at a moment when the icon was transparent.
        FrameSetAlpha(Child(IMAGE), 1);
        FrameUnregisterMessage(frame, FRAME_MSG_TICK);
    }
    // An effect of 30 seconds that started 12500 ms ago has 17.5 seconds left. The result is
    // negative if the time is over but the server hasn't removed the effect yet.
    static f32 GetSecondsLeft(const TargetBuff& effect) {
        return effect.seconds - f32(TimeGetMs() - effect.startMs) / 1000;
    }
    // Shows the time that is left, unless the bar already shows more.
    void ExtendCountdown(f32 seconds) {
        // After the countdown has ended, m_secondsLeft is negative. Comparing with at least 0
        // keeps out times that are already over.
        const bool isLonger = seconds > std::max(m_secondsLeft, 0.f);
        if (!isLonger)
            return;
        m_secondsLeft = seconds;
        // The total doesn't shrink here. With 5 of 20 seconds left, a new effect of 12 seconds
        // gives 12 of 20.
        m_totalSeconds = std::max(m_totalSeconds, seconds);
        // The icon blinks during the last fifth of the time, but for at least 2 and at most 4 seconds.
        const f32 blinkingSeconds = std::clamp(seconds / 5, 2.f, 4.f);
        // 60 seconds give 4 seconds of blinking, 15 give 3, and 5 give 2. An effect with 1 second
        // left blinks from the start, because the blinking can't begin before the countdown does.
        m_nextBlink = std::min(seconds, blinkingSeconds);
        FrameSetAlpha(Child(IMAGE), 1);
        const SkTime time = {seconds, m_totalSeconds};
        Send(IMAGE, SK_IMAGE_SET_DURATION, &time);
        RegisterMessages({FRAME_MSG_TICK});
    }

    // Selects the character that has caused the effect. With the action key, also announces the effect.
    void OnClick(bool isDoubleClick) override {
        constexpr u32 buildSkill = 2854;                // its effect has an announcement of its own
        if (const u32 caster = FindLiveCaster()) {
            const u32 click = isDoubleClick ? SELECT_REQUEST_DOUBLE_CLICK : SELECT_REQUEST_CLICK;
            const SelectRequestMsg request = {SELECT_REQUEST_ONLY | click, caster};
            NotifyWindows(UI_MSG_SELECT_REQUEST, request);
        }
        // Independent of the selection above: the effect is announced even if no caster is nearby.
        if (!IsActionKeyHeld())
            return;
        if (m_params.id == buildSkill)
            CharCliSendRequest40(ANNOUNCE_BUILD_EFFECT, m_params.agent);
        else
            CharCliSendRequest39(m_params.agent, m_params.id);
    }
    // Returns the caster of the strongest effect, ignoring effects whose caster isn't nearby. Returns 0 if there is
    // none.
    u32 FindLiveCaster() const {
        // The effects come weakest first and later matches overwrite earlier ones, so the
        // strongest effect with a live source wins.
        u32 caster = 0;
        for (const TargetBuff& effect : GetEffects())
            if (AgentViewIsLive(effect.source))
                caster = effect.source;
        return caster;
    }
    void SetTooltip() override {
        GmTipSkillSet(frame, {.skill = m_params.id, .mode = SKILL_TIP_GIVEN_RANK, .rank = m_rank});
    }

    // The rank without the bonus for precedence, as shown in the tooltip.
    u32 m_rank = 0;
    // Number of effects at the last update that found some. A smaller number at the next one means
    // that an effect has ended.
    size_t m_effectCount = 0;
    // The time left, counted down by ticks, and the length of the whole bar. The total is 0 while
    // no time limit is shown.
    f32 m_secondsLeft = 0, m_totalSeconds = 0;
    f32 m_nextBlink = 0;                            // value of m_secondsLeft at which the icon blinks next
};

// Shows a buff that the agent maintains on a target. Here m_params.id is a buff, not a skill, so
// the skill for the image has to be looked up first.
class UpkeepIcon : public Icon {
public:
    static constexpr auto Messages() {
        return UiMessages{
            Icon::Messages(), On<&UpkeepIcon::OnRemoved>(UI_MSG_UPKEEP_REMOVED),
        };
    }

private:
    void CreateChildren() override {
        for (u32 cursor = 0; const SourceBuff* buff = CharCliBuffNextSource(m_params.agent, cursor);)
            if (buff->id == m_params.id)
                m_buff = *buff;
        AddSkillImage(0, m_buff.skill);
    }
    void OnRemoved(const AgentValueMsg& buff) {
        // Both must match, since the event is also sent for other agents and other buffs.
        if (buff.agent == m_params.agent && buff.value == m_buff.id)
            NotifyEmpty();
    }
    void OnClick(bool isDoubleClick) override {
        if (isDoubleClick)
            return CharCliSendRequest47(m_buff.id);
        // If the target isn't nearby, the click does nothing at all, so the announcement is
        // skipped too.
        if (!AgentViewIsLive(m_buff.target))
            return;
        AgentViewSelect(m_buff.target);
        if (IsActionKeyHeld())
            CharCliSendRequest38(m_params.agent, m_buff.id);
    }
    void SetTooltip() override {
        const GmUpkeepInfo info = {m_buff.skill, m_buff.target};
        FrameSetTooltip(frame, 0, GmUpkeepInfoProc, &info, sizeof info);
    }

    SourceBuff m_buff = {};
};

// An icon with a number. `Kind` defines what it counts.
struct Counter {
    // CounterTip registers both entries, so a counter with a single event repeats it.
    u32 events[2];
    Announcement announcement;
    const char16_t* (*describe)(u32 agent);
};

// Tooltip whose text is made on request, so it shows the current number. The template argument is
// a reference, which is why the counters are constants at namespace scope.
template <const Counter& Kind>
class CounterTip : public UiTipObject {
public:
    explicit CounterTip(const UiTipSource& source) : m_agent(source.id) {}
    const char16_t* GetText() override { return Kind.describe(m_agent); }
    void CollectEvents(std::vector<u32>& events) override {
        events.insert(events.end(), {Kind.events[0], Kind.events[1]});
    }
    bool IsInvalidatedBy(const FrameMsg& msg, FrameArg, FrameArg) override {
        // Doesn't look at the agent: an event about another agent merely causes the same text to
        // be built again.
        return msg.message >= FRAME_MSG_GAME_EVENT;
    }

private:
    u32 m_agent;
};

// Base of the icons with a number. CreateChildren of a derived class must fill m_images first and
// then call CreateImageAndText, which ends with the first Refresh.
template <const Counter& Kind>
class CounterIcon : public Icon {
protected:
    virtual bool Refresh() = 0;                     // false: there is nothing left to show

    void CreateImageAndText(u32 textStyle) {
        const CtlImageCell image = {m_images.get(), 0};
        FrameCreate(frame, FRAME_STYLE_FILL, IMAGE, CtlImageListProc, &image);
        FrameSetPriority(AddText(TEXT, nullptr, CTL_TEXT_SINGLE_LINE | textStyle), 1);
        // The result is ignored: while it is being created, an icon doesn't report that it is
        // empty.
        Refresh();
    }
    void CreateWithFiles(std::initializer_list<u32> files) {
        m_images.reset(UiIconCreateSkillImage(u32(files.size()), UI_ICON_PLAIN));
        // The cells have the order of the files, and the cell numbers passed to ShowCell depend on
        // it.
        for (u32 cell = 0; u32 file : files)
            UiIconDrawImageFile(m_images.get(), cell++, FileIdToName(file));
        CreateImageAndText(u32(FRAME_STYLE_FILL) | CTL_TEXT_CENTRE | CTL_TEXT_TOP);
        FrameSetFont(Child(TEXT), HasStyle(EFFECTS_SMALL_POP) ? UI_FONT_BODY : UI_FONT_HEADING);
    }
    void ShowCell(u32 cell) {
        // Remembered for MakeImageModel, so that the pop animation shows the same picture as the
        // icon.
        m_cell = cell;
        Send(IMAGE, CTL_IMAGE_LIST_SET_CELL, cell);
    }

    void OnCountChanged() {
        if (Refresh())
            NotifyChanged();
        else
            NotifyEmpty();
    }
    void OnAgentCountChanged(const AgentValueMsg& count) {
        if (count.agent == m_params.agent)
            OnCountChanged();
    }

    HandlePtr<HFrameImageList> m_images;

private:
    void OnClick(bool) override {
        if (IsActionKeyHeld())
            CharCliSendRequest40(Kind.announcement, m_params.agent);
    }
    void SetTooltip() override { UiTipSetObject(frame, {UiTipMake<CounterTip<Kind>>, m_params.agent}); }
    SkImageModel MakeImageModel() override {
        constexpr FrameRect unit = {0, 0, 1, 1};
        FrameSize extent;
        Vec2 origin;
        // The material is released at the end of this method, while the model is handed to the
        // caller, which owns it.
        const HandlePtr<HGrMaterial> material(FrameImageListGetCell(m_images.get(), m_cell, extent, origin));
        return {SkImageMakeQuadModel(unit, material.get(), origin, extent), unit};
    }

    u32 m_cell = 0;
};

// The player is addressed with a text of their own. The text for others also needs the agent's
// name.
const char16_t* DescribeAgent(u32 agent, u32 textForPlayer, u32 textForOthers, u32 number) {
    if (agent == CharCliGetOwnAgentId())
        return TextEncodeIdArgs(textForPlayer, {{TextNum1, number}});
    return TextEncodeIdArgs(textForOthers, {{TextNum1, number}, {TextEncoded1, CharCliGetAgentName(agent)}});
}

const char16_t* DescribeValue(u32 agent) {
    constexpr u32 textForPlayer = 50499, textForOthers = 50498;
    return DescribeAgent(agent, textForPlayer, textForOthers, CharCliGetKeyedValue(agent));
}
constexpr Counter VALUE = {{UI_MSG_AGENT_VALUE, UI_MSG_AGENT_VALUE}, ANNOUNCE_VALUE, DescribeValue};

class ValueIcon : public CounterIcon<VALUE> {
public:
    static constexpr auto Messages() {
        return UiMessages{
            Icon::Messages(), On<&ValueIcon::OnAgentCountChanged>(UI_MSG_AGENT_VALUE),
        };
    }

private:
    void CreateChildren() override { CreateWithFiles({193167}); }
    bool Refresh() override {
        const u32 value = CharCliGetKeyedValue(m_params.agent);
        CtlTextSetText(Child(TEXT), TextEncodeNumber(value));
        // A value of 0 becomes false, and OnCountChanged then reports the icon as empty.
        return value;
    }
};

// Calculated with signed 64-bit numbers, so a morale below 100 gives a negative change instead of
// wrapping around.
s64 GetMoraleChange(u32 agent) { return s64(CharCliGetMorale(agent)) - NORMAL_MORALE; }
const char16_t* DescribeMorale(u32 agent) {
    constexpr u32 textPlayerGained = 50501, textOtherGained = 50500, textPlayerLost = 50503, textOtherLost = 50502;
    const s64 change = GetMoraleChange(agent);
    // The texts for a loss expect a positive number: a morale of 85 gives -15 and is described
    // with 15.
    return change > 0 ? DescribeAgent(agent, textPlayerGained, textOtherGained, u32(change))
                      : DescribeAgent(agent, textPlayerLost, textOtherLost, u32(-change));
}
constexpr Counter MORALE = {{UI_MSG_MORALE, UI_MSG_MORALE}, ANNOUNCE_MORALE, DescribeMorale};

class MoraleIcon : public CounterIcon<MORALE> {
public:
    static constexpr auto Messages() {
        return UiMessages{
            Icon::Messages(), On<&MoraleIcon::OnAgentCountChanged>(UI_MSG_MORALE),
        };
    }

private:
    void CreateChildren() override { CreateWithFiles({32745, 32746}); }    // positive, negative
    bool Refresh() override {
        constexpr s64 maxShown = 9999;
        const s32 change = s32(std::clamp(GetMoraleChange(m_params.agent), -maxShown, maxShown));
        const std::string text = StrFormat("%+i%%", change);
        // The text consists of a sign, digits and a percent sign, so its characters can be widened
        // one by one.
        CtlTextSetLiteral(Child(TEXT), std::u16string(text.begin(), text.end()).c_str());
        // False is cell 0, the positive picture, and true is cell 1, the negative one.
        ShowCell(change < 0);
        return GmEffectHasMoraleChange(m_params.agent);
    }
};

// A map is complete when all its enemies have been defeated. A mission is complete when it has been finished with its
// bonus.
constexpr u32 MISSION_WITH_BONUS = 3;
bool IsMission() {
    constexpr u32 otherMissionKind = 6;
    return MsCliGetMapType() == MAP_KIND_MISSION || MsCliGetMapType() == otherMissionKind;
}
// The order of the cases matters and is the same as in DescribeProgress: the number of enemies
// decides on maps that can be cleared, even if they are missions. Maps of neither kind count as
// complete.
bool IsMapComplete() {
    const auto [remaining, defeated] = CharCliGetPairValue();
    if (MsCliGetMapFlags() & MAP_CAN_BE_CLEARED)
        return !remaining && defeated;          // both 0: the enemies haven't been counted yet
    return !IsMission() || CharCliGetIdStateA(MsCliGetMapId()) == MISSION_WITH_BONUS;
}
// Describes the progress on the current map, which is the same for all agents.
const char16_t* DescribeProgress(u32) {
    constexpr u32 textComplete = 64875, textNeedsBonus = 64876, textNeedsMastery = 64877, textNothingToDo = 64878,
                  textDefeated = 64879, textAllDefeated = 64880;
    const auto [remaining, defeated] = CharCliGetPairValue();
    if (MsCliGetMapFlags() & MAP_CAN_BE_CLEARED)
        return TextEncodeIdArgs(remaining ? textDefeated : textAllDefeated, {{TextNum1, defeated}});
    if (!IsMission())
        return TextEncodeId(textNothingToDo);
    // Only missions get here, so this tests whether the bonus has been achieved.
    if (IsMapComplete())
        return TextEncodeId(textComplete);
    const u32 world = MsCliGetMapWorld();
    // True for worlds 2, 4, 5 and 6.
    const bool hasMastery = world == 2 || (world >= 4 && world <= 6);       // instead of a bonus
    return TextEncodeId(hasMastery ? textNeedsMastery : textNeedsBonus);
}
constexpr Counter PROGRESS = {{UI_MSG_PROGRESS, UI_MSG_VANQUISH_COMPLETE}, ANNOUNCE_PROGRESS, DescribeProgress};

class ProgressIcon : public CounterIcon<PROGRESS> {
public:
    static constexpr auto Messages() {
        return UiMessages{
            Icon::Messages(), On<&ProgressIcon::OnCountChanged>(UI_MSG_PROGRESS, UI_MSG_VANQUISH_COMPLETE),
        };
    }

    void CreateChildren() override {
        constexpr u32 file = 293028;
        // One texture holds both pictures, unlike in CreateWithFiles, which reads a file for each
        // cell. Cell 1 is for a complete map.
        m_images.reset(FrameImageListCreateFromTexture(IMG_ARGB_8888, UI_ART_BLEND, UI_ART_TEXTURE, {56, 56}, {128, 64},
                                                       FileIdToName(file), 2));
        // The bar must exist before CreateImageAndText is called, because the Refresh at its end
        // already reads and sets the bar's value.
        FrameSetPriority(UiIgnoreMouse(FrameCreate(frame, 0, BAR, UiCtlProgressThinProc)), 2);
        CreateImageAndText(CTL_TEXT_RIGHT | CTL_TEXT_BOTTOM);
    }
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        SkPlaceThinBar(Child(BAR), size.Size());
        FrameSetRect(Child(TEXT), {0, size.height / 8}, {size.width * 0.89f, size.height * 7 / 8});
    }

private:
    // Shows the number of defeated enemies, and a bar for the proportion of all enemies that have been defeated.
    bool Refresh() override {
        constexpr GrColor completeColor = 0xFFCCAA00, incompleteColor = 0xFFCC0000;
        const auto [remaining, defeated] = CharCliGetPairValue();
        const bool isComplete = IsMapComplete();
        const GrColor color = isComplete ? completeColor : incompleteColor;
        ShowCell(isComplete);
        // The number disappears when no enemies remain.
        CtlTextSetText(Child(TEXT), remaining ? TextEncodeNumber(defeated) : nullptr);
        const bool hasEnemies = remaining || defeated;
        // The bar is made transparent rather than closed, as the code below always uses it.
        FrameSetAlpha(Child(BAR), hasEnemies ? 1 : 0);
        // The bar itself remembers the previous number. It must be read before the new value is
        // set, and the bar flashes only if the number has grown.
        const u32 shownCount = u32(CtlQuery(Child(BAR), CTL_PROGRESS_GET_VALUE));
        if (defeated > shownCount)
            Send(BAR, UI_THIN_BAR_FLASH);
        // If the sum wraps around, it is smaller than either number, and the maximum falls back to
        // defeated. The bar is then full instead of exceeding its range.
        const u32 total = std::max(remaining + defeated, defeated);     // the sum could overflow
        // The maximum is set first, so that a larger value isn't set against the old, smaller
        // maximum.
        Send(BAR, CTL_PROGRESS_SET_MAXIMUM, total);
        Send(BAR, CTL_PROGRESS_SET_VALUE, defeated);
        Send(BAR, UI_THIN_BAR_SET_COLOR, color);
        // This icon always has something to show, so it never reports itself as empty.
        return true;
    }
};

}  // namespace

// A morale of 0 counts as no change, although the difference would be -100. MoraleIcon uses the
// same test to decide whether it is empty.
bool GmEffectHasMoraleChange(u32 agent) { return CharCliGetMorale(agent) && GetMoraleChange(agent); }

intptr_t GmEffectSkillProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<SkillIcon>(msg, a, b); }
intptr_t GmEffectValueProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<ValueIcon>(msg, a, b); }
intptr_t GmEffectUpkeepProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<UpkeepIcon>(msg, a, b);
}
intptr_t GmEffectMoraleProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<MoraleIcon>(msg, a, b);
}
intptr_t GmEffectProgressProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<ProgressIcon>(msg, a, b);
}
