/*
 * Builds the two windows in which the player commands a hero or a pet, on a shared base that makes
 * the common child frames and places the effects outside the window. Clicks arrive as
 * notifications from the child buttons and leave as CharCli commands; events from the game then
 * make the windows read the state again and redraw title, buttons and tips. The hero window gets
 * its agent by message and can change it, while the pet window gets it on creation and keeps it.
 * Child frames must exist before an agent is shown, because showing it sends messages to them.
 */
#include "Ui/Game/Agent/GmCommander.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/Frame/FrTip.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliLook.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/MsCli.h"
#include "Item/ItCli.h"
#include "Item/ItCliName.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Agent/GmAgentDoll.h"
#include "Ui/Game/Agent/GmAgentNameLabel.h"
#include "Ui/Game/Agent/GmAgentStatus.h"
#include "Ui/Game/Agent/GmHeroCommander.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Game/Item/GmDoll.h"
#include "Ui/Game/Skill/GmEffect.h"
#include "Ui/Game/Skill/GmSkBar.h"
#include "Ui/UiPage.h"

namespace {

bool IsCharacter(u32 agent) { return AgentViewIsLive(agent) && AgentViewGetKind(agent) == AV_KIND_CHARACTER; }
bool IsAttackable(u32 agent) {
    const u32 relation = AgentViewGetAllegiance(agent);
    return IsCharacter(agent) && (relation == CHAR_RELATION_ANIMAL || relation == CHAR_RELATION_ENEMY);
}
// Falls back to a general word, so that a locked target that is no longer a live character still
// gives a complete tooltip.
const char16_t* GetCharacterName(u32 agent) {
    return IsCharacter(agent) ? CharCliGetAgentName(agent) : TextEncodeId(UI_TEXT_SOMEBODY);
}

// Returns the tooltip for the button that locks a target, which depends on what a click would do.
const char16_t* GetTargetTip(const char16_t* name, u32 locked) {
    enum : u32 { LOCK = 56285, UNLOCK = 56286, NO_TARGET = 56287 };
    // A locked target wins over the selected one, because a click would release it whatever is
    // selected. Only without a lock does it matter whether the selection can be attacked.
    const u32 target = locked ? locked : AgentViewGetEffectiveTarget();
    if (!locked && !IsAttackable(target))
        return TextEncodeIdArgs(NO_TARGET, {{TextEncoded1, name}});
    return TextEncodeIdArgs(locked ? UNLOCK : LOCK, {{TextEncoded1, name}, {TextEncoded2, GetCharacterName(target)}});
}

// With OrderProc, buttons give their orders when the mouse button is pressed, not when it is released.
constexpr u32 NOTIFY_ORDER = CTL_BTN_NOTIFY_CLICK + 1;
// Added on top of the buttons' own procedure, so each message is still passed on. The separate
// code NOTIFY_ORDER keeps the press apart from the ordinary click, which the windows ignore;
// otherwise one click could give two orders. A button that is disabled, or inside something
// disabled, gives no order.
intptr_t OrderProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_MOUSE_DOWN && a.Ref<FrameMouseMsg>().button == EvtButtonLeft &&
        FrameIsEnabledInTree(msg.frame))
        FrameNotifyParent(msg.frame, NOTIFY_ORDER);
    return FrameDefaultProc(msg, a, b);
}

// The base class of the commander windows for heroes and pets.
class CCommander : public CUiPage {
public:
    // The same query reaches each open window, so the answer is merged with |=. A plain assignment
    // would let a window for another agent erase a yes.
    void IsOpenFor(CommanderQuery& query) { query.isOpen |= query.agent == m_agent; }

protected:
    // The ids below HERO_MODES are the buttons for the modes.
    enum : u32 { DOLL = HERO_MODES, EFFECTS, SKILLS, ENERGY, HEALTH, TARGET, UPKEEP };
    static constexpr f32 SMALL_ICON = 26;

    ~CCommander() = default;

    // The mode buttons get the ids 0 to HERO_MODES - 1, so a child id can be sent directly as a
    // mode. The image of 128 x 64 has four cells of 32 x 32 in each of two rows, numbered in the
    // order that ShowMode relies on.
    void CreateChildren(u32 modesFile) {
        constexpr DollMouse noMouse = {false, false, DOLL_VIEW_NONE};
        constexpr u32 effectStyle = u32(FRAME_STYLE_RELAYOUT_PARENT) | EFFECTS_SMALL_POP;
        for (u32 mode = 0; mode < HERO_MODES; ++mode) {
            const HFrame button = AddIcon(mode, {{modesFile, {128, 64}, {32, 32}}}, UI_CELL_BUTTON);
            FrameAddProc(button, OrderProc);
        }
        Add(DOLL, GmAgentDollProc, GM_AGENT_DOLL_FRAMED);
        Send(DOLL, GM_AGENT_DOLL_SET_MOUSE, &noMouse);
        Add(HEALTH, GmAgentStatusProc, GM_STATUS_NUMBERS | GM_STATUS_HEALTH);
        FrameCreate(frame, effectStyle, EFFECTS, GmEffectProc);
        FrameCreate(frame, effectStyle | EFFECTS_UPKEEP, UPKEEP, GmEffectProc);
    }

    // Passes the agent to the children that both windows have. Title and buttons are left alone,
    // so callers must run their Update afterwards, and the hero window must also inform its energy
    // bar and skills.
    void ShowAgent(u32 agent) {
        constexpr DollFocus portrait = {DOLL_VIEW_PORTRAIT, true};
        m_agent = agent;
        Send(HEALTH, GM_STATUS_SET_AGENT, agent);
        Send(EFFECTS, EFFECTS_SET_AGENT, agent);
        Send(UPKEEP, EFFECTS_SET_AGENT, agent);
        Send(DOLL, GM_AGENT_DOLL_SET_AGENT, agent);
        Send(DOLL, GM_AGENT_DOLL_SET_POSE, &portrait);
    }

    // Each mode has a pair of cells, off and then on. If mode 1 is current, its button shows cell
    // 2 * 1 + 1 = 3, while mode 0 shows cell 0.
    void ShowMode(u32 current) const {
        for (u32 mode = 0; mode < HERO_MODES; ++mode)
            Send(mode, UI_CELL_SET, 2 * mode + (mode == current));
    }

    // The choice between below and above depends on the window's position, so the children need a
    // new layout even if the window moved without changing its size.
    void OnLayout(const FramePlacedMsg&) override { FrameInvalidateLayout(frame); }
    // Places the effects below the window, or above it if there isn't enough space below. The positions are measured
    // upwards from the lower edge of the client area.
    void PlaceEffects(FrameSize clientSize, f32 iconSize) const {
        constexpr f32 borderHeight = 9, titleHeight = 32, gap = 3;
        // The icon sizes must be sent before getSize is called, since the frames' desired sizes
        // depend on them.
        const f32 upkeepIconSize = std::min(iconSize, SMALL_ICON);
        Send(UPKEEP, EFFECTS_SET_ICON_SIZE, &upkeepIconSize);
        Send(EFFECTS, EFFECTS_SET_ICON_SIZE, &iconSize);

        const auto getSize = [&](u32 id) { return FrameGetDesiredSize(Child(id), {clientSize.width, 0}); };
        const f32 spaceBelow = FrameGetGeometry(frame).position.y;
        const bool isBelow = spaceBelow >= getSize(UPKEEP).height + gap + getSize(EFFECTS).height;
        // Below, a window with an upkeep height of 26 and an effects height of 40 gets bottoms of
        // -9 - 26 = -35 and -(9 + 26 + 3) - 40 = -78. Above, with a client height of 100, they are
        // 132 and 132 + 26 + 3 = 161. Upkeep comes first, so it stays nearest to the window in
        // both cases.
        f32 distanceFromLowerEdge = isBelow ? borderHeight : clientSize.height + titleHeight;
        for (u32 id : {UPKEEP, EFFECTS}) {
            const FrameSize size = getSize(id);
            const f32 bottom = isBelow ? -distanceFromLowerEdge - size.height : distanceFromLowerEdge;
            FrameSetRect(Child(id), {0, bottom}, size);
            distanceFromLowerEdge += size.height + gap;
        }
    }

    // Is 0 in a hero window until GM_COMMANDER_SET_AGENT arrives.
    u32 m_agent = 0;
};

class CHeroCommander : public CCommander {
public:
    // The update methods take no agent, so they also run for events about others. They work
    // everything out again from m_agent, which makes such extra calls merely redundant.
    static constexpr auto Messages() {
        return UiMessages{
            On<&CHeroCommander::SetAgent>(GM_COMMANDER_SET_AGENT),
            On<&CHeroCommander::IsOpenFor>(UI_MSG_COMMANDER_IS_OPEN), On<&CHeroCommander::Update>(UI_MSG_AGENT_RENAMED),
            On<&CHeroCommander::UpdateTitle>(UI_MSG_AGENT_LEVEL, UI_MSG_AGENT_PROFESSIONS, UI_MSG_COMMANDER_RENUMBERED),
            On<&CHeroCommander::UpdateButtons>(UI_MSG_HERO_MODE, UI_MSG_HERO_TARGET, UI_MSG_SELECTION_CHANGED,
                                               UI_MSG_BUNDLE_TAKEN, UI_MSG_BUNDLE_DROPPED, UI_MSG_AGENT_APPEARED),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr u32 firstModeTip = 44156;
        CreateChildren(GM_FILE_HERO_MODES);
        for (u32 mode = 0; mode < HERO_MODES; ++mode)
            UiTipSetText(Child(mode), TextEncodeId(firstModeTip + mode));
        Add(ENERGY, GmAgentStatusProc, GM_STATUS_NUMBERS | GM_STATUS_ENERGY);
        u32 skillsStyle = SK_BAR_USABLE | SK_BAR_ONE_ROW;
        if (MsCliGetInstanceType() == MS_OUTPOST)
            skillsStyle |= SK_BAR_OPENS_DECK;
        Add(SKILLS, GmSkBarProc, skillsStyle);
        FrameAddProc(AddIcon(TARGET, {{GM_FILE_HERO_TARGET, {128, 32}, {32, 32}}}, UI_CELL_BUTTON), OrderProc);
        // Sent last, so that a parent that replies with GM_COMMANDER_SET_AGENT finds all the
        // children in place.
        FrameNotifyParent(frame, GM_COMMANDER_NOTIFY_CREATED);
    }
    void OnQueryClose(u32&) override { FrameNotifyParent(frame, GM_COMMANDER_NOTIFY_CLOSING); }
    void OnDestroy() override { NotifyWindows(UI_MSG_COMMANDER_CLOSED, m_agent); }

    // Sends commands without touching the display, which follows when UI_MSG_HERO_MODE or
    // UI_MSG_HERO_TARGET arrives. A carried item comes before a locked target, in the same order
    // as in GetTargetCell and GetTargetButtonTip; the three must agree, or the button would
    // announce something other than what it does.
    void OnChildNotify(const FrameNotify& notify) override {
        const ActiveHero* hero = CharCliFindHeroByAgent(m_agent);
        if (notify.code != NOTIFY_ORDER || !hero)
            return;
        if (notify.childId < HERO_MODES)
            CharCliSendCommandMode(m_agent, notify.childId);
        else if (notify.childId == TARGET && FindCarriedItem())
            CharCliSendCommandClear(m_agent);    // drops the item
        else if (notify.childId == TARGET)
            CharCliSendCommandTarget(m_agent, CharCliGetHeroTarget(m_agent) ? 0 : AgentViewGetEffectiveTarget());
    }

    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {}; }
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        constexpr f32 rowGap = 3;
        UiPlacer placer(client.Size(), false);
        // PlaceLowerRow works on a copy of the placer, so the space it used must be taken off
        // here. Skills 40 high remove 40 + 3 = 43 from the bottom; skills 25 high remove 32 + 3 =
        // 35, because the target button is then the taller one.
        const f32 skillSize = PlaceLowerRow(placer);
        placer.AddGap(MARGINS_BOTTOM, std::max(skillSize, TARGET_SIDE) + rowGap);
        PlaceUpperRow(placer);
        PlaceEffects(client.Size(), skillSize);
    }

private:
    static constexpr f32 TARGET_SIDE = 32;

    // Places the target button and, to the right of it, the skills. Returns the height of the skills.
    f32 PlaceLowerRow(UiPlacer row) const {
        constexpr f32 gap = 2;
        row.Place(Child(TARGET), MARGINS_LEFT | MARGINS_BOTTOM | MARGINS_TAKE_WIDTH,
                  ExactSize(TARGET_SIDE, TARGET_SIDE));
        row.AddGap(MARGINS_LEFT, gap);
        return row.Place(Child(SKILLS), MARGINS_BOTTOM | MARGINS_FULL_WIDTH).height;
    }

    // Places the portrait, the bars for health and energy, and the mode buttons.
    void PlaceUpperRow(UiPlacer& placer) const {
        constexpr f32 leftMargin = 3, verticalMargin = 2, modeMargins = 4, portraitGap = 4, modesGap = 2;
        placer.AddGap(MARGINS_LEFT, leftMargin);
        // The portrait is placed before the vertical margins are added, so it uses the full height
        // of the row.
        const f32 portraitSide = placer.remaining.Height();
        placer.Place(Child(DOLL), UiPlacer::ROW, ExactSize(portraitSide, portraitSide));
        placer.AddGap(MARGINS_BOTTOM | MARGINS_TOP, verticalMargin);
        // Place the modes from the right, so the last one comes first.
        const f32 modeSide = std::min(placer.remaining.Height() - modeMargins, TARGET_SIDE);
        // The test comes before the decrement, so the body sees HERO_MODES - 1 down to 0 and the
        // unsigned counter never wraps inside it.
        for (u32 mode = HERO_MODES; mode-- > 0;)
            placer.Place(Child(mode), ROW_RIGHT, ExactSize(modeSide, modeSide));
        placer.AddGap(MARGINS_LEFT, portraitGap);
        placer.AddGap(MARGINS_RIGHT, modesGap);
        placer.Place(Child(HEALTH), UiPlacer::STACK_WIDE, {MARGINS_HEIGHT_EXACT, 0, placer.remaining.Height() / 2});
        placer.Place(Child(ENERGY), FILL);
    }

    // Returns 0 as well when the agent has a bundle but the client has no such item, as its name
    // is needed for the tooltip.
    u32 FindCarriedItem() const {
        const u32 item = CharCliGetAgentBundle(m_agent);
        return item && ItCliItemExists(item) ? item : 0;
    }

    // The closing event must go out before ShowAgent replaces m_agent, and the opening event after
    // all children show the new agent. Setting the same agent again sends neither.
    void SetAgent(u32 agent) {
        if (agent == m_agent)
            return;
        if (m_agent)
            NotifyWindows(UI_MSG_COMMANDER_CLOSED, m_agent);
        ShowAgent(agent);
        Send(ENERGY, GM_STATUS_SET_AGENT, agent);
        Send(SKILLS, SK_BAR_SET_AGENT, agent);
        Update();
        NotifyWindows(UI_MSG_COMMANDER_OPENED, agent);
    }

    void Update() {
        UpdateTitle();
        UpdateButtons();
    }

    void UpdateTitle() {
        enum : u32 { PLAIN = 44155, NUMBERED = 50497 };
        const ActiveHero* hero = CharCliFindHeroByAgent(m_agent);
        // Slots count from 0 and titles from 1, so the first slot gives 1. That leaves 0 free to
        // mean no hero, which selects the text without a number.
        const u32 number = hero ? u32(HeroSlotIndex(hero->hero) + 1) : 0;
        FrameSetTitle(frame, TextEncodeIdArgs(number ? NUMBERED : PLAIN,
                                              {{TextNum1, number},
                                               {TextEncoded1, GmFormatAgentProfessionLevel(m_agent, true)},
                                               {TextEncoded2, CharCliGetAgentName(m_agent)}}));
    }

    // Shows the hero's mode, and what a click on the target button would do.
    void UpdateButtons() {
        const bool isHero = CharCliFindHeroByAgent(m_agent);
        const u32 item = FindCarriedItem(), target = CharCliGetHeroTarget(m_agent);
        // A locked target is enough by itself, so that it can be unlocked while nothing attackable
        // is selected.
        const bool hasOrder = item || target || IsAttackable(AgentViewGetEffectiveTarget());
        const bool isEnabled = isHero && MsCliGetInstanceType() == MS_COMBAT && hasOrder;
        ShowMode(CharCliGetHeroMode(m_agent));
        Enable(TARGET, isEnabled);
        Send(TARGET, UI_CELL_SET, GetTargetCell(isEnabled, item, target));
        if (isHero)
            UiTipSetText(Child(TARGET), GetTargetButtonTip(item, target));
        else
            FrameClearTooltip(Child(TARGET));
    }

    // Returns the image for the target button. `item` is what the hero carries, and `target` is the locked target.
    static u32 GetTargetCell(bool isEnabled, u32 item, u32 target) {
        // The order is that of the cells in GM_FILE_HERO_TARGET.
        enum : u32 { CELL_LOCK, CELL_LOCKED, CELL_DISABLED, CELL_DROP };
        if (!isEnabled)
            return CELL_DISABLED;
        if (item)
            return CELL_DROP;
        return target ? CELL_LOCKED : CELL_LOCK;
    }

    const char16_t* GetTargetButtonTip(u32 item, u32 target) const {
        enum : u32 { NOT_IN_OUTPOSTS = 56288, DROP = 57912 };
        const char16_t* name = CharCliGetAgentName(m_agent);
        if (item)
            return TextEncodeIdArgs(DROP, {{TextEncoded1, name}, {TextEncoded2, ItCliBuildItemName(item, 0)}});
        if (MsCliGetInstanceType() == MS_OUTPOST)
            return TextEncodeIdArgs(NOT_IN_OUTPOSTS, {{TextEncoded1, name}});
        return GetTargetTip(name, target);
    }
};

// A pet only fights while the player has locked a target for it. When that target is unlocked, the pet returns to its
// previous mode.
class CPetCommander : public CCommander {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CPetCommander::GetAgent>(GM_PET_COMMANDER_GET_AGENT),
            On<&CPetCommander::IsOpenFor>(UI_MSG_PET_COMMANDER_IS_OPEN), On<&CPetCommander::Update>(UI_MSG_PET_RENAMED),
            On<&CPetCommander::UpdateTitle>(UI_MSG_PET_ADDED, UI_MSG_HERO_ACTIVATED, UI_MSG_HERO_DEACTIVATED),
            On<&CPetCommander::UpdateButtons>(UI_MSG_SELECTION_CHANGED),
            On<&CPetCommander::OnRemoved>(UI_MSG_PET_REMOVED), On<&CPetCommander::OnModeChanged>(UI_MSG_PET_MODE),
            On<&CPetCommander::OnTargetChanged>(UI_MSG_PET_TARGET),
        };
    }

    void OnCreate(FrameArg param) override {
        enum : u32 { GUARD_TIP = 58775, AVOID_TIP = 58776 };
        CreateChildren(GM_FILE_PET_MODES);
        UiTipSetText(Child(HERO_GUARD), TextEncodeId(GUARD_TIP));
        UiTipSetText(Child(HERO_AVOID), TextEncodeId(AVOID_TIP));
        ShowAgent(param.U32());
        // If the pet isn't found, the defaults remain: guard, with no locked target.
        if (PetData pet; CharCliFindPet(m_agent, pet)) {
            m_modeWithoutTarget = pet.freeMode;
            m_target = pet.target;
        }
        Update();
        NotifyWindows(UI_MSG_PET_COMMANDER_OPENED, m_agent);
    }
    void OnDestroy() override { NotifyWindows(UI_MSG_PET_COMMANDER_CLOSED, m_agent); }

    void OnRemoved(u32 agent) {
        // Destroying the frame ends this window, so nothing here may use its members afterwards.
        if (agent == m_agent)
            FrameDestroy(frame);
        else
            UpdateTitle();                      // the pets after it get new numbers
    }
    void OnModeChanged(const AgentValueMsg& mode) {
        if (mode.agent != m_agent)
            return;
        if (!m_target)                              // otherwise, this is the mode for the locked target
            m_modeWithoutTarget = mode.value;
        UpdateButtons();
    }
    void OnTargetChanged(const AgentValueMsg& target) {
        if (target.agent != m_agent)
            return;
        m_target = target.value;
        UpdateButtons();
    }
    intptr_t GetAgent(FrameArg, FrameArg b) { return CtlAnswer(b, m_agent); }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code != NOTIFY_ORDER || notify.childId >= HERO_MODES)
            return;
        u32 mode = notify.childId;
        if (mode == HERO_FIGHT) {
            // Lock the player's target. If it is locked already or can't be attacked, unlock it and stop fighting.
            const u32 target = AgentViewGetEffectiveTarget();
            // With 12 locked, a click while 12 is selected unlocks it, and a click while an
            // attackable 15 is selected moves the lock to 15.
            const bool canLock = target != m_target && IsAttackable(target);
            m_target = canLock ? target : 0;
            if (!m_target)
                mode = m_modeWithoutTarget;
        } else {
            m_target = 0;
        }
        // m_target is already set when the commands go out, so a fight mode reported back for a
        // new lock isn't stored in m_modeWithoutTarget.
        CharCliSendCommandTarget(m_agent, m_target);
        CharCliSendCommandMode(m_agent, mode);
        UpdateButtons();
    }

    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {}; }
    // The portrait is on the left. Next to it, the mode buttons are above the health bar.
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        constexpr f32 barHeight = 20, leftMargin = 3, gap = 2;
        UiPlacer placer(client.Size(), false);
        placer.AddGap(MARGINS_LEFT, leftMargin);
        placer.Place(Child(DOLL), UiPlacer::ROW, ExactSize(client.height, client.height));
        placer.AddGap(MARGINS_BOTTOM | MARGINS_TOP | MARGINS_LEFT, gap);
        UiPlacer row = placer;
        // The 20 includes the gap above the bar: 60 of height leaves 40 for buttons, and then 60 -
        // 42 = 18 for the bar. Narrow windows shrink the buttons, and the bar takes the height
        // they free.
        const f32 heightAboveBar = std::max(row.remaining.Height() - barHeight, 0.f);
        const f32 buttonSide = std::min(heightAboveBar, row.remaining.Width() / f32(HERO_MODES));
        for (u32 mode = 0; mode < HERO_MODES; ++mode)
            row.Place(Child(mode), MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH, ExactSize(buttonSide, buttonSide));
        placer.AddGap(MARGINS_TOP, buttonSide + gap);
        placer.Place(Child(HEALTH), FILL);
        PlaceEffects(client.Size(), SMALL_ICON);
    }

private:
    const char16_t* GetPetName() const {
        PetData pet;
        return CharCliFindPet(m_agent, pet) && pet.name && *pet.name ? pet.name : TextEncodeId(UI_TEXT_SOMEBODY);
    }

    void Update() {
        UpdateTitle();
        UpdateButtons();
    }

    void UpdateTitle() {
        constexpr u32 numbered = 63271;
        // The number stays 0 if nobody answers, and the title is then the name alone.
        PetNumberQuery query = {m_agent};
        NotifyWindows(UI_MSG_PET_GET_NUMBER, query);
        const char16_t* title = GetPetName();
        if (query.number)
            title = TextEncodeIdArgs(numbered, {{TextNum1, query.number}, {TextEncoded1, title}});
        FrameSetTitle(frame, title);
    }

    void UpdateButtons() {
        // A locked target shows as fighting, whatever mode was last reported.
        ShowMode(m_target ? HERO_FIGHT : m_modeWithoutTarget);
        Enable(HERO_FIGHT, m_target || IsAttackable(AgentViewGetEffectiveTarget()));
        UiTipSetText(Child(HERO_FIGHT), GetTargetTip(GetPetName(), m_target));
    }

    u32 m_modeWithoutTarget = HERO_GUARD;           // returns after a fight with a locked target
    u32 m_target = 0;
};

}  // namespace

intptr_t GmAgentCommanderProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CHeroCommander>(msg, a, b);
}
intptr_t GmPetCommanderProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CPetCommander>(msg, a, b);
}
