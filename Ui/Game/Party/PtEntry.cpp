#include "Ui/Game/Party/PtEntry.h"
#include "Base/rtl/Str.h"
#include "Engine/AgentView/AtApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Frame/FrTip.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCli.h"
#include "Game/Const/ConstKey.h"
#include "Ui/Controls/GmCtlSelection.h"
#include "Ui/Controls/UiCtlDropMenu.h"
#include "Ui/Controls/UiMenuFace.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Agent/GmAgentNameLabel.h"
#include "Ui/Game/Agent/GmAgentStatus.h"
#include "Ui/Game/Agent/GmCommander.h"
#include "Ui/Game/Agent/GmHeroCommander.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Game/Party/PtRoster.h"
#include "Ui/Game/Party/PtUtil.h"
#include "Ui/Game/Vendor/VnItem.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"

namespace {

constexpr f32 BAR_INDENT = 24;                      // space for a button in front of a member's bar

bool IsOutpost() { return MsCliGetInstanceType() == MS_OUTPOST; }
// Players can report whether they are ready, but only while they are in an outpost.
bool HasReadyButton() { return IsOutpost() && !MsCliIsObserving(); }

constexpr u32 COMMANDER_BUTTON_SIZE = 20;
void DrawCommanderButton(HFrame button, const FrameDrawPartMsg& part) {
    constexpr UiSheet backgrounds = {PT_FILE_COMMANDER, {64, 32}, {COMMANDER_BUTTON_SIZE, COMMANDER_BUTTON_SIZE}};
    const u32 isChecked = u32(FrameSendMessage(button, CTL_BTN_IS_CHECKED));
    backgrounds.Draw(button, part.rect, isChecked, part.layer);
    if (FrameIsMouseOver(button))
        UiDrawButtonHover(button, part.rect, part.layer + 1);
}
// A check button with the number of a hero or pet. It is checked while the window for commanding them is open.
intptr_t CommanderButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr GrColor hoveredColor = 0xFFFFFF00;
    if (UiCtlAnswerBase(msg, a, CtlBtnProc, CTL_BTN_CHECK | CTL_BTN_BACKGROUND))
        return 0;
    switch (msg.message) {
    case FRAME_MSG_CREATE:
        FrameSetDoubleClicks(msg.frame, FRAME_DOUBLE_CLICKS_IGNORE);
        break;
    case FRAME_MSG_MEASURE:
        *a.Ref<FrameMeasureMsg>().size = {COMMANDER_BUTTON_SIZE, COMMANDER_BUTTON_SIZE};
        return 0;
    case FRAME_MSG_DRAW_PART:
        DrawCommanderButton(msg.frame, a.Ref<FrameDrawPartMsg>());
        return 0;
    case CTL_BTN_LABEL:
        CtlDrawLabel(msg, a.Ref<FrameDrawMsg>(), FrameIsMouseOver(msg.frame) ? hoveredColor : UI_WHITE);
        return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

// An arrow next to the window, for a party member who has called a target. The arrow of the newest call also shows the
// key for targeting the same agent. The user data consists of these flags, and is also the cell of the image.
enum : u32 { ASSIST_AT_RIGHT = 0x1, ASSIST_NEWEST = 0x2 };

// Sets the button's text to the key for the called target.
void UpdateAssistKey(HFrame button) {
    u32 cursor = 0, key = 0;
    const bool isBound = FrameKeyMapFind(GM_KEY_CALLED_TARGET, &cursor, &key);
    CtlBtnSetText(button, isBound ? ConstKeyGetName(key) : TextEncodeId(UI_TEXT_EMPTY));
}

// The arrow is larger while the pointer is over it.
void DrawAssistArrow(HFrame button, const FrameDrawPartMsg& part) {
    constexpr UiSheet arrows = {PT_FILE_ASSIST, {64, 32}, {32, 16}};
    constexpr f32 growth = 0.1f;                        // at each edge, as a fraction of the size
    FrameRect rect = part.rect;
    if (FrameIsMouseOver(button)) {
        const f32 x = part.rect.Width() * growth, y = part.rect.Height() * growth;
        rect = {rect.left - x, rect.bottom - y, rect.right + x, rect.top + y};
    }
    arrows.Draw(button, rect, FrameGetUserData(button).U32(), part.layer);
}

void DrawAssistKey(const FrameMsg& msg, FrameDrawMsg label) {
    constexpr u32 maxLength = 2;                        // longer names don't fit on the arrow
    constexpr FrameRect rightRect = {12, 0, 32, 16}, leftRect = {0, 0, 20, 16};     // without the point of the arrow
    const u32 flags = FrameGetUserData(msg.frame).U32();
    label.rect = flags & ASSIST_AT_RIGHT ? rightRect : leftRect;
    if (flags & ASSIST_NEWEST && StrLenW(label.text) <= maxLength)
        CtlDrawLabel(msg, label, UI_WHITE);
}

// An arrow beside a player who has called a target. A click selects that target.
intptr_t AssistButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (UiCtlAnswerBase(msg, a, CtlBtnProc))
        return 0;
    switch (msg.message) {
    case FRAME_MSG_CREATE:
        FrameRegisterMessage(msg.frame, FRAME_MSG_KEY_MAP);
        UpdateAssistKey(msg.frame);
        break;
    case FRAME_MSG_KEY_MAP: UpdateAssistKey(msg.frame); break;
    case FRAME_MSG_DRAW_PART: DrawAssistArrow(msg.frame, a.Ref<FrameDrawPartMsg>()); return 0;
    case CTL_BTN_LABEL: DrawAssistKey(msg, a.Ref<FrameDrawMsg>()); return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

// The button of the menu in which the player reports whether they are ready. Its state is a PtIcon.
intptr_t ReadyButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (UiCtlAnswerBase(msg, a, UiCtlDropMenuButtonProc))
        return 0;
    if (msg.message == FRAME_MSG_MEASURE) {
        *a.Ref<FrameMeasureMsg>().size = {22, 22};
        return 0;
    }
    if (msg.message != FRAME_MSG_DRAW_PART)
        return FrameDefaultProc(msg, a, b);
    const auto& part = a.Ref<FrameDrawPartMsg>();
    if (part.part == UI_MENU_PART_ICON_OPEN || part.part == UI_MENU_PART_ICON_CLOSED)
        PT_ICONS.Draw(msg.frame, part.rect, u32(part.state), part.layer);
    else if (part.part == UI_MENU_PART_HIGHLIGHT)
        UiDrawButtonHover(msg.frame, part.rect, part.layer);
    return 0;
}

// A row with a member's health bar, and in some rows a small button in front of it.
class CMember : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CMember::SetSelection>(PT_ENTRY_SET_SELECTION)}; }

    void SetSelection(const PtSelection& selection) {
        if (m_member.kind != PtSelection::NONE)
            Send(STATUS, GM_STATUS_SET_SELECTED, selection == m_member);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(STATUS, GM_STATUS_NOTIFY_SELECTED) && m_member.kind != PtSelection::NONE)
            FrameNotifyParent(frame, PT_ENTRY_NOTIFY_SELECT, &m_member);
    }
    void OnEnable(bool enabled) override { EnableChildren(enabled); }
    void OnGetInsets(FrameRect& insets) override { insets = {0, 1, 0, 1}; }

protected:
    enum : u32 { STATUS, BUTTON };

    ~CMember() = default;
    u32 Party() const { return FrameGetUserData(FrameGetParent(frame)).U32(); }

    void CreateStatus(PtSelection member, u32 agent, bool isDimmedIfAbsent = true) {
        m_member = member;
        UiIgnoreMouse(frame);
        u32 style = GM_STATUS_MEMBER | GM_STATUS_HEALTH | GM_STATUS_HIGHLIGHT;
        if (isDimmedIfAbsent)
            style |= GM_STATUS_DIM_ABSENT;
        if (HasStyle(PT_ROSTER_BRIEF))
            style |= GM_STATUS_BRIEF;
        if (HasStyle(PT_ROSTER_TEAM_COLOR))
            style |= GM_STATUS_TEAM_COLOR;
        if (HasStyle(PT_ROSTER_FAINT))
            style |= GM_STATUS_FAINT;
        Add(STATUS, GmAgentStatusProc, style, agent);
    }

    // Creates or updates the numbered button that opens the window for commanding this member. `isOpenMessage` asks
    // whether that window is open.
    void ShowCommanderButton(u32 number, FrameEvent<CommanderQuery&> isOpenMessage) {
        if (!Child(BUTTON))
            Add(BUTTON, CommanderButtonProc);
        CtlBtnSetText(Child(BUTTON), TextEncodeNumber(number));
        CommanderQuery query = {m_member.id};
        NotifyWindows(isOpenMessage, query);
        Send(BUTTON, CTL_BTN_SET_CHECKED, query.isOpen);
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 largeTextExtra = 4;
        const f32 buttonWidth = placer.Place(Child(BUTTON), UiPlacer::ROW).width;
        // All bars of a roster are aligned, even in rows without a button.
        const bool isIndented = buttonWidth > 0 || m_member.kind == PtSelection::HERO || HasReadyButton();
        placer.AddGap(MARGINS_LEFT, isIndented ? BAR_INDENT - buttonWidth : 0);
        placer.Place(Child(STATUS), FILL);
        placer.totalSize.height =
            FrameSnapToPixel(placer.totalSize.height + (FrameGetPixelSize() > 1 ? largeTextExtra : 0));
    }

    PtSelection m_member;
};

class CHenchman : public CMember {
public:
    void OnCreate(FrameArg agent) override { CreateStatus({PtSelection::HENCHMAN, agent.U32()}, agent.U32()); }
};

class CPlayer : public CMember {
public:
    static constexpr auto Messages() {
        return UiMessages{
            CMember::Messages(), On<&CPlayer::OnPlayerLive>(UI_MSG_PARTY_PLAYER_LIVE),
            On<&CPlayer::Update>(UI_MSG_PARTY_MEMBER_TARGET, UI_MSG_PARTY_PLAYER_REMOVED, UI_MSG_PARTY_PLAYER_NOT_LIVE,
                                 UI_MSG_PARTY_PLAYER_READY),
            On<&CPlayer::OnLevelChanged>(UI_MSG_AGENT_LEVEL),
            On<&CPlayer::OnProfessionsChanged>(UI_MSG_AGENT_PROFESSIONS),
        };
    }

    void OnCreate(FrameArg player) override {
        CreateStatus({PtSelection::PLAYER, player.U32()}, 0);
        Send(STATUS, GM_STATUS_SET_PLAYER, player);
        if (m_member.id == MsCliGetPlayerNumber() && HasReadyButton()) {
            const UiDropMenuButton button = {ReadyButtonProc};
            Add(BUTTON, UiCtlDropMenuProc, 0, &button);
        }
        Update();
    }

    void OnPlayerLive(const PartyMemberMsg& player) {
        if (player.member == m_member.id)
            Send(STATUS, GM_STATUS_SET_PLAYER, m_member.id);
        Update();
    }
    void OnLevelChanged(const AgentValueMsg& level) { OnAgentChanged(level.agent); }
    void OnProfessionsChanged(const ProfessionMsg& professions) { OnAgentChanged(professions.agent); }
    // Called when the level or the professions of any agent change. While this row's player is still travelling here,
    // the status bar doesn't follow such changes by itself.
    void OnAgentChanged(u32 agent) {
        const PartyPlayer* player = PyCliFindPlayer(Party(), m_member.id);
        if (player && !(player->flags & PARTY_PLAYER_LIVE) && agent == CharCliGetPlayerAgentId(m_member.id)) {
            Send(STATUS, GM_STATUS_SET_PLAYER, m_member.id);
            Update();
        }
    }

    void OnChildNotify(const FrameNotify& notify) override {
        const PartyPlayer* player = PyCliFindPlayer(Party(), m_member.id);
        if (notify.Is(ASSIST_ARROW, CTL_BTN_NOTIFY_CLICK) && player) {
            if (SelectIsSelectable(player->calledTarget))
                AgentViewSelect(player->calledTarget);
        } else if (notify.Is(BUTTON, UI_MENU_NOTIFY_FILL)) {
            FillReadyMenu();
        } else if (notify.Is(BUTTON, UI_MENU_NOTIFY_CHOSEN)) {
            const bool reportsReady = bool(notify.a);
            if (reportsReady != IsReady())
                PyCliRequestPlayerFlag2(reportsReady);
        } else {
            CMember::OnChildNotify(notify);
        }
    }

    void OnLayout(const FramePlacedMsg&) override { PlaceAssistArrow(); }

private:
    enum : u32 { ASSIST_ARROW = BUTTON + 1 };

    bool IsReady() const { return PyCliGetPlayerFlag2(Party(), m_member.id); }
    void FillReadyMenu() const {
        for (bool isReady : {true, false}) {
            const UiSheetCell icon = {PT_ICONS, GetReadyIcon(isReady)};
            const UiDropMenuItem item = {isReady, GetReadyText(isReady), UiSheetCellProc, &icon};
            Send(BUTTON, UI_MENU_ADD, &item);
        }
    }
    static u32 GetReadyIcon(bool isReady) { return isReady ? PT_ICON_READY : PT_ICON_NOT_READY; }
    static const char16_t* GetReadyText(bool isReady) {
        constexpr u32 textReady = 65933, textNotReady = 68603;
        return TextEncodeId(isReady ? textReady : textNotReady);
    }

    // Shows whether the player has arrived and is ready, and whether they have called a target.
    void Update() {
        const PartyPlayer* player = PyCliFindPlayer(Party(), m_member.id);
        if (!player)
            return;
        const bool hasArrived = player->flags & PARTY_PLAYER_LIVE;
        if (!hasArrived)
            Send(STATUS, GM_STATUS_SET_AVAILABLE, false);
        if (Child(BUTTON)) {
            const bool isReady = IsReady();
            Send(BUTTON, UI_MENU_SET_STATE, GetReadyIcon(isReady));
            UiTipSetText(HFrame(Send(BUTTON, UI_MENU_GET_BUTTON)), GetReadyText(isReady));
        }
        const bool hasCalledTarget = hasArrived && player->calledTarget;
        if (hasCalledTarget && !Child(ASSIST_ARROW))
            FrameCreate(frame, FRAME_STYLE_WINDOW | FRAME_STYLE_HIDDEN, ASSIST_ARROW, AssistButtonProc);
        Show(ASSIST_ARROW, hasCalledTarget);
        PlaceAssistArrow();
    }

    // Returns the right edge of the view that contains the row, relative to the row. If there is a scroll bar, that is
    // beyond the row's own edge.
    f32 GetViewRight() const {
        HFrame view = frame;
        while (FrameGetParent(view) && !FrameHasProc(view, CtlViewProc))
            view = FrameGetParent(view);
        return FrameMapPoint(view, {FrameGetGeometry(view).size.width, 0}, frame).x;
    }
    // Returns how the arrow is drawn. The player who called a target last has a special one.
    u32 GetAssistFlags(bool isAtRight) const {
        const std::span<const PartyTargetCall> calls = PyCliGetTargetCalls();
        const bool isNewest = !calls.empty() && calls.front().player == m_member.id;
        u32 flags = 0;
        if (isAtRight)
            flags |= ASSIST_AT_RIGHT;
        if (isNewest)
            flags |= ASSIST_NEWEST;
        return flags;
    }
    // Places the arrow on the side of the window that faces the middle of the screen.
    void PlaceAssistArrow() const {
        constexpr FrameSize arrowSize = {32, 16};
        constexpr f32 distance = 12;
        const HFrame arrow = Child(ASSIST_ARROW);
        if (!arrow)
            return;
        const FrameSize rowSize = FrameGetGeometry(frame).size;
        const f32 rowCentre = FrameMapPoint(frame, {rowSize.width / 2, 0}, 0).x;
        const bool isAtRight = rowCentre <= FrameGetScreenSize().width / 2;
        FrameSetUserData(arrow, GetAssistFlags(isAtRight));
        f32 x = -arrowSize.width - distance;
        if (isAtRight)
            x = std::max(rowSize.width, GetViewRight()) + distance;     // also beside the scroll bar
        FrameSetRect(arrow, {x, (rowSize.height - arrowSize.height) / 2}, arrowSize);
        FrameInvalidate(arrow);
    }
};

class CHero : public CMember {
public:
    static constexpr auto Messages() {
        return UiMessages{
            CMember::Messages(), On<&CHero::OnHeroRemoved>(UI_MSG_PARTY_HERO_REMOVED),
            On<&CHero::OnCommanderToggled<true>>(UI_MSG_COMMANDER_OPENED),
            On<&CHero::OnCommanderToggled<false>>(UI_MSG_COMMANDER_CLOSED),
        };
    }

    void OnCreate(FrameArg agent) override {
        const PartyHero& hero = *PyCliFindHero(Party(), agent.U32());
        m_hero = hero.hero;
        CreateStatus({PtSelection::HERO, hero.agent}, hero.agent, !IsOutpost());
        if (hero.owner != MsCliGetPlayerNumber())
            return;
        ShowCommanderButton(CommanderNumber(), UI_MSG_COMMANDER_IS_OPEN);
    }

    // The heroes after the removed one get new numbers.
    void OnHeroRemoved() {
        if (Child(BUTTON))
            ShowCommanderButton(CommanderNumber(), UI_MSG_COMMANDER_IS_OPEN);
    }
    template <bool IsOpen>
    void OnCommanderToggled(u32 agent) {
        if (agent == m_member.id)
            Send(BUTTON, CTL_BTN_SET_CHECKED, IsOpen);
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(BUTTON, CTL_BTN_NOTIFY_CHECKED))
            NotifyWindows(UI_MSG_HERO_COMMANDER_OPEN, m_hero);
        else if (notify.Is(BUTTON, CTL_BTN_NOTIFY_UNCHECKED))
            NotifyWindows(UI_MSG_HERO_COMMANDER_CLOSE, m_hero);
        else
            CMember::OnChildNotify(notify);
    }

private:
    u32 CommanderNumber() const { return u32(HeroSlotIndex(m_hero) + 1); }
    u32 m_hero = 0;
};

class CTeamAgent : public CMember {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CTeamAgent::Update>(UI_MSG_PET_ADDED, UI_MSG_PET_REMOVED, UI_MSG_HERO_ACTIVATED,
                                    UI_MSG_HERO_DEACTIVATED),
            On<&CTeamAgent::GetNumber>(UI_MSG_PET_GET_NUMBER),
            On<&CTeamAgent::OnCommanderToggled<true>>(UI_MSG_PET_COMMANDER_OPENED),
            On<&CTeamAgent::OnCommanderToggled<false>>(UI_MSG_PET_COMMANDER_CLOSED),
        };
    }

    void OnCreate(FrameArg agent) override {
        CreateStatus({PtSelection::NONE, agent.U32()}, agent.U32());
        Update();
    }

    // Answers UI_MSG_PET_GET_NUMBER if it asks for the number of this row's pet.
    void GetNumber(PetNumberQuery& query) {
        if (query.agent == m_member.id)
            query.number = CommanderNumber();
    }
    template <bool IsOpen>
    void OnCommanderToggled(u32 agent) {
        if (agent == m_member.id)
            Send(BUTTON, CTL_BTN_SET_CHECKED, IsOpen);
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(BUTTON, CTL_BTN_NOTIFY_CHECKED))
            NotifyWindows(UI_MSG_PET_COMMANDER_OPEN, m_member.id);
        else if (notify.Is(BUTTON, CTL_BTN_NOTIFY_UNCHECKED))
            NotifyWindows(UI_MSG_PET_COMMANDER_CLOSE, m_member.id);
    }

private:
    // Pets are numbered after the heroes. Returns 0 if the agent isn't one of the player's pets.
    u32 CommanderNumber() const {
        PetData pet;
        for (u32 cursor = 0, number = CharCliGetHeroCount() + 1; CharCliNextPet(cursor, pet); ++number)
            if (pet.agent == m_member.id)
                return number;
        return 0;
    }
    void Update() {
        if (CommanderNumber())
            ShowCommanderButton(CommanderNumber(), UI_MSG_PET_COMMANDER_IS_OPEN);
        else
            Close(BUTTON);
    }
};

// A drop-down list for adding one of the player's heroes to the party.
class CHeroAdd : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        Add(LIST, UiDropListProc);
        Clear();
    }
    // The list is only filled when it opens. While it is open, it doesn't change, even if a hero joins the party.
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == CTL_DROP_LIST_NOTIFY_OPENING) {
            Fill();
            m_screenPosition = ScreenPosition();    // OnLayout keeps the open list there
        }
        if (notify.code != CTL_DROP_LIST_NOTIFY_CHOSEN)
            return;
        const HeroData* hero = CharCliFindHeroData(u32(CtlDropListGetValue(notify.frame)));
        if (hero && !hero->agent)
            CharCliRequestHeroAdd(hero->hero);
        constexpr u32 prompt = 0;                   // the first entry
        Send(LIST, CTL_DROP_LIST_SELECT, prompt);
    }
    void OnGetInsets(FrameRect& insets) override { insets = {BAR_INDENT, 1, 0, 1}; }
    // The row of a new hero is inserted above this one and moves it. Keep the open list where it is on the screen.
    void OnLayout(const FramePlacedMsg&) override {
        if (const HFrame openList = FrameGetChild(Child(LIST), 0))
            FrameMoveTo(openList, FrameGetGeometry(openList).position + m_screenPosition - ScreenPosition());
        m_screenPosition = ScreenPosition();
    }

private:
    enum : u32 { LIST };

    FramePoint ScreenPosition() const { return FrameMapPoint(frame, {}, 0); }
    void Clear() {
        constexpr u32 addHeroText = 50539;
        Send(LIST, CTL_DROP_LIST_CLEAR);
        CtlDropListAddItem(Child(LIST), TextEncodeId(addHeroText), 0);
        Send(LIST, CTL_DROP_LIST_SELECT, 0);
    }
    void Fill() {
        Clear();
        for (const HeroData* hero : PtUtilGetHeroesByProfession())
            if (!hero->agent) {
                const auto addItem = hero->isDisabled ? CtlDropListAddDisabledItem : CtlDropListAddItem;
                addItem(Child(LIST), PtUtilGetHeroText(*hero), hero->hero);
            }
    }
    void Arrange(UiPlacer& placer) override { placer.Place(Child(LIST), FILL); }

    FramePoint m_screenPosition;
};

// A tooltip that lists the members of a party, one per line.
class CMembersTip : public UiTipObject {
public:
    explicit CMembersTip(const UiTipSource& source) : m_party(source.id) {}

    // Lists each player with their heroes, and then the henchmen.
    const char16_t* GetText() override {
        const char16_t* text = nullptr;
        for (const PartyPlayer& player : PyCliGetPlayers(m_party)) {
            text = AddLine(text, FormatPlayer(player.player));
            for (const PartyHero& hero : PyCliGetHeroes(m_party))
                if (hero.owner == player.player)
                    text = AddLine(text, FormatHero(hero.agent));
        }
        for (const PartyHenchman& henchman : PyCliGetHenchmen(m_party))
            text = AddLine(text, PtUtilGetAgentText(henchman.agent));
        return text ? text : TextEncodeId(UI_TEXT_EMPTY);
    }
    void CollectEvents(std::vector<u32>& events) override {
        events.insert(events.end(), std::begin(PT_MEMBERSHIP_EVENTS), std::end(PT_MEMBERSHIP_EVENTS));
    }
    bool IsInvalidatedBy(const FrameMsg& msg, FrameArg a, FrameArg) override {
        return PtUtilIsMembershipEvent(msg.message) && FrameEvent<PartyMsg>::Read(a).party == m_party;
    }

private:
    static const char16_t* AddLine(const char16_t* text, const char16_t* line) {
        if (!text)
            return line;
        return TextConcat(TextConcat(text, TextEncodePlain(u"\n")), line);
    }
    static const char16_t* FormatPlayer(u32 player) {
        const char16_t* name = CharCliGetPlayerName(player);            // also if the player is out of sight
        return PtUtilFormatMember(PT_TEXT_MEMBER, CharCliGetPlayerAgentId(player),
                                  name ? name : TextEncodeId(UI_TEXT_EMPTY));
    }
    static const char16_t* FormatHero(u32 agent) {
        constexpr u32 heroText = 50540;
        return PtUtilFormatMember(heroText, agent, CharCliGetAgentName(agent));
    }

    u32 m_party;
};

// A party that has sent or received an invitation.
class CPartyEntry : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CPartyEntry::SetSelection>(PT_ENTRY_SET_SELECTION),
            On<&CPartyEntry::OnTargetChanged>(UI_MSG_SELECTION_CHANGED),
            On<&CPartyEntry::OnMembersChanged>(PT_MEMBERSHIP_EVENTS),
        };
    }

    void OnCreate(FrameArg party) override {
        m_party = {HasStyle(PT_ROSTER_INVITATIONS) ? PtSelection::INVITED_BY : PtSelection::INVITED, party.U32()};
        FrameSetPriority(Add(HIGHLIGHT, GmCtlSelectionProc, 0, {}, u"Selection"), -1);
        Add(NAME, GmAgentNameLabelProc, GM_NAME_LABEL_CHARACTER, {}, u"NameProf");
        AddLine(COUNT, nullptr, CTL_TEXT_RIGHT, u"TxtCount");
        Update();
        SelectIfMember(AgentViewGetEffectiveTarget());
    }

    void SetSelection(const PtSelection& selection) {
        const bool isSelected = selection == m_party;
        const GrColor color = isSelected ? UI_COLOR_SELECTED : UI_COLOR_TEXT;
        Send(HIGHLIGHT, SELECTION_SET_SELECTED, isSelected);
        Send(NAME, GM_NAME_LABEL_SET_COLOR, &color);
        CtlTextSetColor(Child(COUNT), color);
    }
    void OnTargetChanged(const SelectionMsg& selection) { SelectIfMember(selection.effective); }
    void OnMembersChanged(const PartyMsg& change) {
        if (change.party == m_party.id)
            Update();
    }

    void OnMouseOver(bool over) override { Send(HIGHLIGHT, SELECTION_SET_HOVER, over); }
    void OnLayout(const FramePlacedMsg& placed) override { VnItemPlaceTooltip(frame, placed); }
    void OnMouseDown(const FrameMouseMsg& press) override {
        if (press.button != EvtButtonLeft)
            return;
        const SelectRequestMsg request = {
            press.doubleClick ? SELECT_REQUEST_DOUBLE_CLICK : SELECT_REQUEST_CLICK | SELECT_REQUEST_ONLY, Leader()};
        if (Leader())
            NotifyWindows(UI_MSG_SELECT_PLAYER_REQUEST, request);
        FrameNotifyParent(frame, PT_ENTRY_NOTIFY_SELECT, &m_party);
    }

private:
    enum : u32 { NAME, HIGHLIGHT, COUNT };

    u32 Leader() const { return PyCliGetPlayers(m_party.id).empty() ? 0 : PyCliGetPlayers(m_party.id).front().player; }

    // Selects this party when the player targets one of its members.
    void SelectIfMember(u32 agent) {
        if (PyCliFindPlayer(m_party.id, AgentViewGetPlayerNumber(agent)))
            FrameNotifyParent(frame, PT_ENTRY_NOTIFY_SELECT, &m_party);
    }

    void Update() {
        constexpr u32 countText = 1221;
        const u32 size = PtUtilGetPartySize(m_party.id);
        Send(NAME, GM_NAME_LABEL_SET_PLAYER, Leader());
        CtlTextSetText(Child(COUNT), TextEncodeIdArgs(countText, {{TextNum1, size}}));
        Show(COUNT, size > 1);
        if (size > 1)
            UiTipSetObject(frame, {UiTipMake<CMembersTip>, m_party.id});
        else
            FrameClearTooltip(frame);
        FrameApplyForm(frame, size > 1 ? u"PartyEntry" : u"PartyEntry-NoCount");
    }

    PtSelection m_party;
};

}  // namespace

intptr_t PtPlayerProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CPlayer>(msg, a, b); }
intptr_t PtHeroProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CHero>(msg, a, b); }
intptr_t PtHenchmanProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CHenchman>(msg, a, b); }
intptr_t PtTeamAgentProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CTeamAgent>(msg, a, b); }
intptr_t PtPartyEntryProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CPartyEntry>(msg, a, b); }
intptr_t PtHeroAddProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CHeroAdd>(msg, a, b); }
