#include "Ui/Game/Skill/GmSkBar.h"
#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Frame/FrTip.h"
#include "Game/Client/AcctCli.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/ChCliSkill.h"
#include "Game/Client/CommCli.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstSealedDeck.h"
#include "Game/Const/ConstSkill.h"
#include "Ui/Game/Chat/GmChat.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/Game/Skill/GmCtlSkImageEffect.h"
#include "Ui/Game/Skill/GmSkHelpers.h"
#include "Ui/Game/Skill/GmTipSkill.h"
#include "Ui/UiArt.h"
#include "Ui/UiPage.h"

#include <bit>

namespace {

// The number of the first slot in UI_MSG_FLASH_CONTROL.
constexpr u32 FIRST_SLOT_CONTROL = 6;

bool IsInOutpost() { return MsCliGetInstanceType() == MS_OUTPOST; }
bool IsInCombat() { return MsCliGetInstanceType() == MS_COMBAT; }

// Returns how many copies of a skill the agent can have on its skill bar.
u32 CountCopies(u32 agent, u32 skill) {
    if (agent != CharCliGetOwnAgentId())
        return CharCliFindHeroByAgent(agent) && AcctCliGetUnlockedSkills().Get(skill);
    const u32 map = MsCliGetMapId(), seed = PrGetInt(PrIntSealedSeed);
    const bool isProvided =
        ConstSealedDeckIsFreeMap(map) || (ConstSealedDeckIsSealedMap(map) && seed && GmSkIsInSealedDeck(skill, seed));
    return std::max<u32>(CharCliIsSkillUnlocked(skill), isProvided);
}

void ClearSlot(u32 agent, u32 slot) { CharCliSkillbarChangeSlot(agent, slot, 0, 0); }

// Removes the skills that can't be on the skill bar together with a new one.
void RemoveConflictingSkills(u32 agent, u32 newSkill, u32 newSlot) {
    constexpr u32 textTooManyLimited = 72196, maxLimited = 3;
    u32 bar[SKILLBAR_SLOTS];
    for (u32 slot = 0; slot < SKILLBAR_SLOTS; ++slot)
        bar[slot] = CharCliGetSkillbarSlot(agent, slot).skill;
    const u32 conflictingSlots = ConstSkillBarConflicts(newSkill, newSlot, bar);        // a bit for each
    for (u32 slot = 0; slot < SKILLBAR_SLOTS; ++slot) {
        const bool isConflicting = conflictingSlots >> slot & 1;
        if (!isConflicting)
            continue;
        ClearSlot(agent, slot);
        const SkillRecord& removed = ConstSkillGet(bar[slot]);
        if (removed.flags & SKILL_LIMITED)
            CommCliPostText(CHAT_NOTICE,
                            TextEncodeIdArgs(textTooManyLimited,
                                             {{TextNum1, maxLimited}, {TextEncoded1, TextEncodeId(removed.name)}}));
    }
}

// Returns the lowest copy number that this skill doesn't use yet on the skill bar.
u32 FindUnusedCopy(u32 agent, u32 skill) {
    u32 usedCopies = 0;                             // a bit for each
    for (u32 slot = 0; slot < SKILLBAR_SLOTS; ++slot) {
        const SkillCopy held = CharCliGetSkillbarSlot(agent, slot);
        if (held.skill == skill && held.copy < SKILLBAR_SLOTS)
            usedCopies |= 1u << held.copy;
    }
    return u32(std::countr_one(usedCopies));
}
// The first copy, which has the number 0, must be on the bar.
u32 FindSlotOfFirstCopy(u32 agent, u32 skill) {
    u32 found = 0;
    for (u32 slot = 0; slot < SKILLBAR_SLOTS; ++slot) {
        const SkillCopy held = CharCliGetSkillbarSlot(agent, slot);
        if (held.skill == skill && held.copy == 0)
            found = slot;
    }
    return found;
}

// Puts a skill from a list on the skill bar, and removes skills that can't be combined with it. A character can have
// several copies of a skill, each of which can be on the bar once. If all of them are, moves the first one.
void PlaceSkill(u32 agent, u32 slot, u32 droppedSkill) {
    const u32 storedSkill = GmSkGetStoredSkill(droppedSkill);       // the dropped skill may be a variant for this map
    const u32 copyCount = CountCopies(agent, storedSkill);
    if (!copyCount)
        return;
    const u32 newCopy = FindUnusedCopy(agent, storedSkill);
    if (newCopy < copyCount) {
        RemoveConflictingSkills(agent, droppedSkill, slot);
        CharCliSkillbarChangeSlot(agent, slot, storedSkill, newCopy);
    } else {
        ClearSlot(agent, FindSlotOfFirstCopy(agent, storedSkill));
        CharCliSkillbarChangeSlot(agent, slot, storedSkill, 0);
    }
}

// Darkens a slot.
intptr_t ShadeProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CONTENT_BUILT && UiIsBuilding(a.Ref<FrameContentMsg>(), 0))
        CtlFillRect(msg.frame, a.Ref<FrameContentMsg>().client, 0xA0000000, 0);
    return FrameDefaultProc(msg, a, b);
}

class Slot : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&Slot::OnMouseOverChanged>(FRAME_MSG_MOUSE_OVER_CHANGED), On<&Slot::OnDragMove>(FRAME_MSG_DRAG_MOVE),
            On<&Slot::OnDragEnd>(FRAME_MSG_DRAG_END), On<&Slot::OnDragOver>(FRAME_MSG_DRAG_OVER),
            On<&Slot::OnDrop>(FRAME_MSG_DROP), On<&Slot::OnDropTarget>(FRAME_MSG_DROP_TARGET),
            On<&Slot::OnAdrenalineGained>(UI_MSG_ADRENALINE_GAINED),
            On<&Slot::OnAdrenalineChanged>(UI_MSG_ADRENALINE_CHANGED), On<&Slot::OnSkillPending>(UI_MSG_SKILL_PENDING),
            On<&Slot::OnSkillActive>(UI_MSG_SKILL_ACTIVE), On<&Slot::OnSkillRecharge>(UI_MSG_SKILL_RECHARGE),
            On<&Slot::OnFlagChanged>(UI_MSG_SKILLBAR_FLAG), On<&Slot::OnSkillbarChanged>(UI_MSG_SKILLBAR_CHANGED),
            On<&Slot::OnPreferenceChanged>(PrMessageFlag), On<&Slot::ShadeWhileEditing>(UI_MSG_DECK_AGENT_CHANGED),
            On<&Slot::OnFlashControl>(UI_MSG_FLASH_CONTROL),
        };
    }

    void SetAgent(u32 agent) {
        m_agent = agent;
        Send(IMAGE, SK_IMAGE_SET_OWNER, agent);
        UpdateDoubleClicks();
        Refresh();
        OnKeyMapChanged();
        u32 editedAgent = 0;                        // in the skills window
        NotifyWindows(UI_MSG_DECK_AGENT_QUERY, editedAgent);
        ShadeWhileEditing(editedAgent);
    }
    void OnMouseOverChanged(const FrameMouseOverMsg& over) { HighlightWithBar(over.frame); }
    void OnDragMove(const FrameDragMsg& drag) { GmItemShowDropCursor(frame, drag.answer); }
    void OnDrop(const FrameDragMsg& drag) {
        Drop(drag);
        Send(IMAGE, SK_IMAGE_SET_SELECTED, false);
    }
    void OnDropTarget(bool isOver) {
        if (!isOver)
            Send(IMAGE, SK_IMAGE_SET_SELECTED, false);
    }

    void OnCreate(FrameArg slot) override {
        m_slot = slot.U32();
        UiIgnoreMouse(FrameCreate(frame, u32(FRAME_STYLE_FILL) | SK_IMAGE_LIVE, IMAGE, GmCtlSkImageProc));
        FrameSetMouseFlags(frame, FRAME_MOUSE_DROP, 0);
    }
    void OnMouseOver(bool over) override {
        if (!HasStyle(SK_BAR_OPENS_DECK))
            Send(IMAGE, SK_IMAGE_SET_HOVER, over && m_held.skill);
    }
    void OnKeyMapChanged() override {
        const bool hasKey = HasStyle(SK_BAR_USABLE) && IsPlayer();
        Send(IMAGE, SK_IMAGE_SET_KEY, hasKey ? SkFindKey(GM_KEY_SKILL + m_slot) : EvtKeyCount);
    }
    // The effect of a click depends on the keys that are held, and on the purpose of this bar.
    void OnMouseDown(const FrameMouseMsg& mouse) override {
        constexpr u32 announceBuild = 9;
        if (mouse.button != EvtButtonLeft || !m_agent)
            return;
        const bool isHeroSkill = m_held.skill && CharCliFindHeroByAgent(m_agent);
        if (isHeroSkill && IsSuppressKeyHeld())
            CharCliSendSlotCommand(m_agent, m_slot);    // toggles the suppression
        else if (IsActionKeyHeld() && IsInOutpost())
            CharCliSendRequest40(announceBuild, m_agent);
        else if (HasStyle(SK_BAR_OPENS_DECK))
            NotifyWindows(UI_MSG_TOGGLE_DECK_BUILDER, m_agent);
        else if (IsUsable())
            UseSkill();
        else if (m_held.skill)
            SkImageBeginDrag(frame, {m_held.skill, m_agent, m_slot}, FrameGetGeometry(frame).size);
    }

private:
    enum : u32 { IMAGE, SHADE };

    static bool IsSuppressKeyHeld() {
        bool isHeld = false;
        NotifyWindows(UI_MSG_IS_SUPPRESS_KEY_HELD, isHeld);
        return isHeld;
    }

    bool IsPlayer() const { return m_agent && m_agent == CharCliGetOwnAgentId(); }
    bool IsUsable() const { return HasStyle(SK_BAR_USABLE) && m_held.skill && IsInCombat(); }
    template <typename Event>
    bool ConcernsSkill(const Event& event) const {
        return event.agent == m_agent && event.skill == m_held.skill && event.copy == m_held.copy;
    }

    // If a click opens the skills window, all slots of the bar are highlighted together.
    void HighlightWithBar(HFrame hovered) const {
        if (!HasStyle(SK_BAR_OPENS_DECK))
            return;
        const HFrame bar = FrameGetParent(frame);
        Send(IMAGE, SK_IMAGE_SET_HOVER, hovered && (hovered == bar || FrameContains(bar, hovered)));
    }
    // Removes the skill from the bar if the player has dropped it outside.
    void OnDragEnd(const FrameDragMsg& drag) const {
        FrameClearCursor(frame);
        FrameDetachFromCursor();
        if (drag.answer == GM_DROP_REMOVE)
            CharCliSkillbarChangeSlot(m_agent, m_slot, 0, 0);
    }
    void OnDragOver(const FrameDragMsg& drag) const {
        const bool canDrop = CanDrop(drag);
        *drag.accept = canDrop ? GM_DROP_MOVE : GM_DROP_REFUSE;
        Send(IMAGE, SK_IMAGE_SET_SELECTED, canDrop);
    }

    // These update the image if the event is about the slot's skill.
    void OnAdrenalineGained(const AgentFloatMsg& gain) {
        const f32 secondsUntilLoss = gain.value;
        if (gain.agent == m_agent)
            Send(IMAGE, SK_IMAGE_SET_ADRENALINE_TIME, &secondsUntilLoss);
    }
    void OnAdrenalineChanged(u32 agent) {
        if (agent == m_agent)
            ShowAdrenaline();
    }
    void OnSkillPending(const SkillbarSkillMsg& skill) {
        if (ConcernsSkill(skill))
            Send(IMAGE, SK_IMAGE_SET_PENDING, skill.on);
    }
    void OnSkillActive(const SkillbarSkillMsg& skill) {
        if (ConcernsSkill(skill))
            Send(IMAGE, SK_IMAGE_SET_ACTIVE, skill.on);
    }
    void OnSkillRecharge(const SkillRechargeMsg& skill) {
        if (ConcernsSkill(skill))
            ShowRecharge({skill.remaining, skill.total});
    }
    void OnFlagChanged(const SkillbarFlagMsg& flag) {
        if (flag.agent != m_agent || flag.slot != m_slot)
            return;
        Send(IMAGE, SK_IMAGE_SET_SUPPRESSED, m_held.skill && flag.value);
        SetTooltip();
    }
    // A skill that appears during combat has just been captured.
    void OnSkillbarChanged(u32 agent) {
        if (agent != m_agent)
            return;
        const u32 previousSkill = m_held.skill;
        Refresh();
        const bool isNewSkill = m_held.skill && m_held.skill != previousSkill;
        if (isNewSkill && IsInCombat())
            Send(IMAGE, SK_IMAGE_CELEBRATE);
    }
    void OnPreferenceChanged(const PrChange& change) {
        if (change.index == PrFlagNoSkillBarTips)
            SetTooltip();
    }
    void OnFlashControl(u32 control) {
        if (control == FIRST_SLOT_CONTROL + m_slot && IsPlayer())
            Send(IMAGE, SK_IMAGE_CELEBRATE);
    }

    // The second press of a double click would cancel the order that a hero has just received, or close the skills
    // window again. For the player's own skills it is accepted, because a skill may have become ready since the first
    // press.
    void UpdateDoubleClicks() const {
        const bool acceptsDoubleClicks = IsPlayer() && !HasStyle(SK_BAR_OPENS_DECK);
        FrameSetDoubleClicks(frame, acceptsDoubleClicks ? FRAME_DOUBLE_CLICKS_ACCEPT : FRAME_DOUBLE_CLICKS_IGNORE);
    }

    // Shows the state of the slot's skill.
    void Refresh() {
        m_held = CharCliGetSkillbarSlot(m_agent, m_slot);
        const bool isFilled = m_held.skill;
        Send(IMAGE, SK_IMAGE_SET_SKILL, m_held.skill);
        ShowAdrenaline();
        Send(IMAGE, SK_IMAGE_SET_SUPPRESSED, isFilled && CharCliSkillbarGetSlotFlag(m_agent, m_slot));
        Send(IMAGE, SK_IMAGE_SET_PENDING, CharCliSkillbarIsSlotPending(m_agent, m_slot));
        Send(IMAGE, SK_IMAGE_SET_ACTIVE, isFilled && CharCliSkillbarIsSlotActive(m_agent, m_slot));
        ShowRecharge(GetRecharge());
        Send(IMAGE, SK_IMAGE_SET_UNAVAILABLE, !GmSkIsSkillAvailable(m_held.skill));
        SetTooltip();
    }
    // Returns the remaining and the total recharge time. The total is the skill's normal time, unless more remains.
    SkTime GetRecharge() const {
        const u32 remainingMs = CharCliSkillbarGetRecharge(m_agent, m_slot);
        const f32 remaining = remainingMs == SKILL_RECHARGE_NEVER ? INFINITY : f32(remainingMs) / 1000;
        const u32 normalSeconds = ConstSkillGet(m_held.skill).rechargeSeconds;
        if (normalSeconds == SKILL_RECHARGE_NEVER)
            return {remaining, remaining};
        return {remaining, std::max(remaining, f32(normalSeconds))};
    }
    // The animation may end before the server reports that a skill of the player is ready. Until then, clicks have no
    // effect, so the skill isn't shown as usable.
    void ShowRecharge(const SkTime& time) {
        Send(IMAGE, SK_IMAGE_SET_RECHARGE, &time);
        Send(IMAGE, SK_IMAGE_SET_USABLE, IsUsable() && !(IsPlayer() && CharCliSkillbarGetRecharge(m_agent, m_slot)));
    }
    void ShowAdrenaline() {
        const SkAdrenaline adrenaline = {CharCliSkillbarGetShownAdrenaline(m_agent, m_slot),
                                         ConstSkillGet(m_held.skill).adrenaline};
        Send(IMAGE, SK_IMAGE_SET_ADRENALINE, IsInCombat() ? &adrenaline : nullptr);
    }
    void SetTooltip() {
        const bool hasTooltip = HasStyle(SK_BAR_ALWAYS_TIPS) || !PrGetFlag(PrFlagNoSkillBarTips);
        GmTipSkillSet(frame, {hasTooltip ? m_held.skill : 0, GetTooltipHint(), SKILL_TIP_AGENT_RANK, m_agent});
    }
    // The player can suppress a hero's skill. The hero then no longer uses it of their own accord.
    u32 GetTooltipHint() const {
        if (IsPlayer())
            return SKILL_TIP_NO_HINT;
        const bool isSuppressed = CharCliSkillbarGetSlotFlag(m_agent, m_slot);
        return isSuppressed ? SKILL_TIP_HOW_TO_ALLOW : SKILL_TIP_HOW_TO_SUPPRESS;
    }

    // While the skills window is open, this bar is dark, because the window has a bar of its own.
    void ShadeWhileEditing(bool isEditing) {
        const bool isShaded = isEditing && HasStyle(SK_BAR_OPENS_DECK);
        Send(IMAGE, SK_IMAGE_SET_DIM, isShaded);
        if (!isShaded)
            Close(SHADE);
        else if (!Child(SHADE))
            FrameSetPriority(UiIgnoreMouse(FrameCreate(frame, FRAME_STYLE_FILL, SHADE, ShadeProc)), 1);
    }

    void UseSkill() {
        if (IsPlayer())
            GmSkUseSkillbarSlot(m_agent, m_slot);
        else if (CharCliSkillbarIsSlotActive(m_agent, m_slot))
            CharCliSkillbarCancelHeroSkill(m_agent, m_slot);
        else
            CharCliSkillbarUseHeroSkill(m_agent, m_slot, AgentViewGetEffectiveTarget());
    }

    bool CanDrop(const FrameDragMsg& drag) const {
        if (drag.kind != GM_DRAG_SKILL)
            return false;
        const auto& dragged = *static_cast<const GmSkillDrag*>(drag.payload);
        return m_agent && dragged.agent == m_agent && dragged.skill != m_held.skill &&
               (IsInOutpost() || dragged.slot != SKILL_FROM_LIST);
    }
    void Drop(const FrameDragMsg& drag) {
        if (!CanDrop(drag))
            return;
        const auto dragged = *static_cast<const GmSkillDrag*>(drag.payload);
        if (dragged.slot == SKILL_FROM_LIST)
            PlaceSkill(m_agent, m_slot, dragged.skill);
        else if (CharCliGetSkillbarSlot(m_agent, dragged.slot).skill == dragged.skill)
            CharCliSkillbarMoveSlot(m_agent, dragged.slot, m_slot);
    }

    u32 m_agent = 0, m_slot = 0;
    SkillCopy m_held;
};

// The layout of a bar depends on the edge of its parent that it is nearest to. The background images are made for the
// bottom and left edges, and mirrored for the others.
struct Side {
    bool isVertical, isMirrored;
    FrameRect margins;                              // of the background around the slots
    u32  tipAnchor, tipAlignment;
    Vec2 tipOffset;
};
constexpr u32 TOP_LEFT = FRAME_TIP_TOP | FRAME_TIP_LEFT, TOP_RIGHT = FRAME_TIP_TOP | FRAME_TIP_RIGHT,
              BOTTOM_LEFT = FRAME_TIP_BOTTOM | FRAME_TIP_LEFT;
constexpr Side AT_BOTTOM = {false, false, {16, 11, 16, 7}, TOP_LEFT, BOTTOM_LEFT, {0, 18}};
constexpr Side AT_LEFT = {true, false, {11, 16, 7, 16}, TOP_RIGHT, TOP_LEFT, {18, 0}};
constexpr Side AT_RIGHT = {true, true, {7, 16, 11, 16}, TOP_LEFT, TOP_RIGHT, {-18, 0}};
constexpr Side AT_TOP = {false, true, {16, 7, 16, 11}, BOTTOM_LEFT, TOP_LEFT, {0, -18}};

class Bar : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&Bar::GetSlotSize>(SK_BAR_GET_SLOT_SIZE), On<&Bar::SetAgent>(SK_BAR_SET_AGENT),
        };
    }

    void GetSlotSize(FrameArg, FrameSize& size) { size = FrameGetGeometry(Child(0)).size; }
    void SetAgent(u32 agent) {
        if (m_agent == agent)
            return;
        m_agent = agent;
        CtlForEachChild(frame, [=](HFrame slot) { UiCall(slot, &Slot::SetAgent, agent); });
    }

    void OnCreate(FrameArg) override {
        const u32 style = FrameTestStyle(frame, SK_BAR_ALWAYS_TIPS | SK_BAR_OPENS_DECK | SK_BAR_USABLE);
        for (u32 slot = 0; slot < SKILLBAR_SLOTS; ++slot)
            FrameCreate(frame, style, slot, UiCtlInstance<Slot>, slot);
        SetSide(AT_BOTTOM);
    }
    void OnLayout(const FramePlacedMsg& placed) override {
        if (placed.height > placed.width)
            SetSide(placed.x + placed.width / 2 <= placed.parentWidth / 2 ? AT_LEFT : AT_RIGHT);
        else
            SetSide(placed.y + placed.height / 2 <= placed.parentHeight / 2 ? AT_BOTTOM : AT_TOP);
    }
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        const auto [columns, cell] = ChooseGrid(size.Size());
        for (u32 slot = 0; slot < SKILLBAR_SLOTS; ++slot)
            FrameSetRect(Child(slot), {f32(slot % columns) * cell, size.height - f32(slot / columns + 1) * cell},
                         {cell, cell});
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        const auto [columns, cell] = ChooseGrid(measure.Available());
        *measure.size = {f32(columns) * cell, f32(SKILLBAR_SLOTS / columns) * cell};
    }
    // Draws the background, which is larger than the slots.
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 firstFile = 143021;           // horizontal and vertical, then both for outposts
        if (!HasStyle(SK_BAR_BACKGROUND) || !UiIsBuilding(content, 0))
            return;
        u32 file = firstFile;
        if (m_side->isVertical)
            file += 1;
        if (IsInOutpost())
            file += 2;
        const FrameRect& margins = m_side->margins;
        FrameRect rect = {-margins.left, -margins.bottom, content.width + margins.right, content.height + margins.top};
        // A rectangle with swapped edges is drawn mirrored.
        if (m_side->isMirrored && m_side->isVertical)
            std::swap(rect.left, rect.right);
        else if (m_side->isMirrored)
            std::swap(rect.bottom, rect.top);
        FrameAddNineSlice(frame, rect, FileIdToName(file), {64, 64}, UI_ART_BLEND, UI_ART_TEXTURE, 0);
    }

private:
    struct Grid { u32 columns; f32 cell; };

    // Chooses the grid whose aspect ratio is closest to that of the frame. The ratio is columns / rows, which is the
    // same as columns * columns / SKILLBAR_SLOTS.
    Grid ChooseGrid(FrameSize size) const {
        u32 columns = SKILLBAR_SLOTS;
        if (size.height > 0 && !HasStyle(SK_BAR_ONE_ROW))
            columns = std::ranges::min({1u, 2u, 4u, 8u}, {}, [&](u32 columnCount) {
                return std::abs(size.width / size.height - f32(columnCount * columnCount) / SKILLBAR_SLOTS);
            });
        return {columns, std::min(size.width / f32(columns), size.height / f32(SKILLBAR_SLOTS / columns))};
    }
    void SetSide(const Side& side) {
        if (m_side == &side)
            return;
        m_side = &side;
        CtlForEachChild(frame, [&](HFrame slot) {
            FrameSetTooltipPlacement(slot, side.tipAnchor, side.tipAlignment, side.tipOffset);
        });
        FrameInvalidate(frame);
    }

    u32 m_agent = 0;
    const Side* m_side = nullptr;
};

}  // namespace

intptr_t GmSkBarProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Bar>(msg, a, b); }
