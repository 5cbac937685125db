#include "Engine/AgentView/AvApi.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlView.h"
#include "Game/Client/ChCliMap.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PendingChange.h"
#include "Game/Const/ConstHero.h"
#include "Game/Const/ConstMission.h"
#include "Net/Conn/GcEvent.h"
#include "Ui/Controls/UiCtlGroupHeader.h"
#include "Ui/Controls/UiCtlSmall.h"
#include "Ui/Controls/UiMenuFace.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/GmStartMenu.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Game/Party/PtBody.h"
#include "Ui/Game/Party/PtFrame.h"
#include "Ui/Game/Party/PtRoster.h"
#include "Ui/Game/Party/PtUtil.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

namespace {

bool CanChangeParty() { return PyCliIsLeader() && !PyCliIsPartyLocked(); }

PtSelection GetSelection(HFrame roster) {
    PtSelection selection;
    if (roster)
        FrameSendMessage(roster, PT_ROSTER_GET_SELECTION, &selection);
    return selection;
}

// Places two buttons side by side at the bottom, with the same width. If only one of them is shown, it gets the whole
// width.
void PlaceButtonPair(UiPlacer& placer, HFrame left, HFrame right) {
    constexpr f32 gap = 4;
    const bool isPair = left && right && FrameIsShown(left) && FrameIsShown(right);
    const MarginsSize size = {MARGINS_WIDTH_EXACT,
                              isPair ? std::max((placer.remaining.Width() - gap) / 2, 0.f) : placer.remaining.Width()};
    UiPlacer row = placer;
    const f32 height = std::max(row.Place(left, MARGINS_BOTTOM | MARGINS_LEFT, size).height,
                                row.Place(right, MARGINS_BOTTOM | MARGINS_RIGHT, size).height);
    placer.AddGap(MARGINS_BOTTOM, height > 0 ? height + gap : 0);
}

HFrame MakeSlim(HFrame button) {
    FrameSetProcFlags(button, UiCtlBtnProc, UI_BUTTON_SLIM, UI_BUTTON_SLIM);
    return button;
}

u32 GetInviteIcon(HFrame button) {
    if (!FrameIsEnabledInTree(button))
        return PT_ICON_INVITE_DISABLED;
    return CtlQuery(button, CTL_BTN_IS_HIGHLIGHTED) != 0 ? PT_ICON_INVITE_DOWN : PT_ICON_INVITE;
}
// A small button with an icon, for inviting somebody to the party.
intptr_t InviteButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (UiCtlAnswerBase(msg, a, CtlBtnProc, CTL_BTN_BACKGROUND))
        return 0;
    switch (msg.message) {
    case FRAME_MSG_MEASURE:
        *a.Ref<FrameMeasureMsg>().size = {22, 22};
        return 0;
    case FRAME_MSG_DRAW_PART: {
        const auto& part = a.Ref<FrameDrawPartMsg>();
        PT_ICONS.Draw(msg.frame, part.rect, GetInviteIcon(msg.frame), part.layer);
        UiDrawButtonHover(msg.frame, part.rect, part.layer);
        return 0;
    }
    }
    return FrameDefaultProc(msg, a, b);
}

// The roster of the player's party, above a row for invitations. They go to the player whose name is typed, or else to
// the target.
class CMembersPanel : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CMembersPanel::Update>(PT_MEMBERSHIP_EVENTS, UI_MSG_SELECTION_CHANGED, UI_MSG_PARTY_LEADER,
                                       UI_MSG_PARTY_LOCK_CHANGED, UI_MSG_PARTY_INVITED, UI_MSG_PARTY_INVITATION_ENDED),
        };
    }

    enum : u32 { VIEW, INVITE, NAME };

    void OnCreate(FrameArg) override {
        constexpr u32 inviteTip = 68602;
        const CtlContent roster = {0, PtRosterProc, PARTY_OWN};
        Add(VIEW, UiViewProc, CTL_VIEW_VERTICAL, &roster);
        UiTipSetText(Add(INVITE, InviteButtonProc), TextEncodeId(inviteTip));
        const HFrame name = Add(NAME, UiCtlEditReleaseFocusProc, CTL_EDIT_INPUT_METHODS);
        // Don't release the focus when Enter is pressed: losing it clears the name, which Invite still needs.
        FrameSetProcFlags(name, UiCtlEditReleaseFocusProc, UI_EDIT_KEEP_ON_ENTER, UI_EDIT_KEEP_ON_ENTER);
        Send(NAME, CTL_EDIT_SET_MAX_LENGTH, GcNameSize);
        Update();
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(VIEW, PT_ROSTER_NOTIFY_SELECTION)) {
            FrameNotifyParent(frame, notify.code, notify.a);
        } else if (notify.Is(INVITE, CTL_BTN_NOTIFY_CLICK) || notify.Is(NAME, CTL_EDIT_NOTIFY_ENTER)) {
            Invite();
        } else if (notify.Is(NAME, CTL_EDIT_NOTIFY_CHANGED)) {
            Update();
        } else if (notify.Is(NAME, CTL_EDIT_NOTIFY_FOCUS_LOST) && IsAlive()) {
            // The player has turned to something else, so clear the name. A click on the button still needs it.
            const bool isClickingInvite = FrameIsMouseOver(Child(INVITE));
            if (isClickingInvite)
                return;
            CtlEditSetText(Child(NAME), u"");
            Update();
        }
    }

    // Called a second after an invitation was sent. Sends the next one.
    void OnTimer(const FrameTimerMsg&) override {
        m_invitees.erase(m_invitees.begin());
        if (!m_invitees.empty())
            SendFirstInvitation();
    }

private:
    // Returns 0 if the player's target can't be invited.
    static u32 GetInvitableTarget() {
        return PtUtilCanInviteAgent(AgentViewGetEffectiveTarget()) ? AgentViewGetEffectiveTarget() : 0;
    }

    // Shows the row for invitations if the player can invite somebody. Without a typed name, the hint names the target.
    void Update() {
        constexpr u32 nameHint = 101244;
        const MapRecord& map = PtUtilGetMap();
        const bool hasFreeSlot =
            PtUtilGetPartySize(PARTY_OWN) < map.maxParty && PyCliGetPlayers(PARTY_OWN).size() < map.maxPlayers;
        const bool isSizeLimited = map.kind != MAP_KIND_GUILD_HALL;
        const bool canInvite = CanChangeParty() && (hasFreeSlot || !isSizeLimited);
        const u32 target = GetInvitableTarget();
        Show(INVITE, canInvite);
        Show(NAME, canInvite);
        Enable(INVITE, target || Send(NAME, CTL_EDIT_GET_LENGTH));
        Send(NAME, CTL_EDIT_SET_HINT, target ? CharCliGetAgentName(target) : TextEncodeId(nameHint));
    }

    // Adds an invitation to the queue, from which one is sent per second. Those that are already queued are ignored.
    void Invite() {
        Invitee invitee = GetInvitee();
        CtlEditSetText(Child(NAME), u"");           // otherwise, the next name would be appended to it
        if (FrameHasFocus(Child(NAME)))
            FrameSetFocus(0);
        Update();
        const bool isNobody = invitee == Invitee();
        if (isNobody || std::ranges::count(m_invitees, invitee))
            return;
        m_invitees.push_back(std::move(invitee));
        if (m_invitees.size() == 1)
            SendFirstInvitation();
    }
    void SendFirstInvitation() {
        const Invitee& invitee = m_invitees.front();
        if (!invitee.name.empty())
            PyCliInviteByName(invitee.name.c_str());
        else if (invitee.player)
            PyCliInvitePlayer(invitee.player);
        else
            PyCliAddHenchman(invitee.henchman);
        FrameSetTimer(frame, 0, 1);
    }

    void Arrange(UiPlacer& placer) override {
        UiPlacer row = placer;
        const f32 buttonHeight = row.Place(Child(INVITE), MARGINS_LEFT | MARGINS_BOTTOM | MARGINS_TAKE_WIDTH).height;
        row.AddGap(MARGINS_LEFT, 2);
        const f32 editHeight =
            row.Place(Child(NAME), MARGINS_BOTTOM | MARGINS_FULL_WIDTH, {MARGINS_HEIGHT_MIN, 0, buttonHeight}).height;
        placer.AddGap(MARGINS_BOTTOM, std::max(buttonHeight, editHeight) + 2);
        placer.Place(Child(VIEW), FILL | MARGINS_TAKE_HEIGHT);
    }

    struct Invitee {
        std::u16string name;
        u32 player = 0, henchman = 0;
        bool operator==(const Invitee&) const = default;
    };
    // Returns the player whose name is typed, or else the target, which is a player or a henchman.
    Invitee GetInvitee() const {
        Invitee invitee = {CtlEditGetText(Child(NAME))};
        if (!invitee.name.empty())
            return invitee;
        const u32 target = GetInvitableTarget();
        invitee.player = AgentViewGetPlayerNumber(target);
        if (!invitee.player)
            invitee.henchman = target;
        return invitee;
    }
    std::vector<Invitee> m_invitees;                // the first one was invited less than a second ago
};

// The parties that have invited the player's party, with buttons to accept or decline.
class CJoinPanel : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CJoinPanel::Update>(UI_MSG_PARTY_LEADER, UI_MSG_PARTY_REFUSED),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr u32 titleText = 534, acceptText = 1219, declineText = 1220;
        UiStyleText(AddLine(TITLE, TextEncodeId(titleText)), UI_FONT_BODY, UI_COLOR_LABEL);
        MakeSlim(AddButton(ACCEPT, acceptText));
        MakeSlim(AddButton(DECLINE, declineText));
        const CtlContent roster = {PT_ROSTER_INVITATIONS, PtRosterProc, PARTY_OWN};
        Add(VIEW, UiViewProc, CTL_VIEW_VERTICAL, &roster);
        Update();
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(VIEW, PT_ROSTER_NOTIFY_SELECTION))
            Update();
        const bool isButton = notify.childId == ACCEPT || notify.childId == DECLINE;
        if (!isButton || notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        const u32 party = GetSelection(Child(VIEW)).id;
        if (notify.childId == ACCEPT)
            PyCliAcceptInvite(party);
        else
            PyCliDeclineInvite(party);
        // The buttons stay disabled until the invitation is removed, or until the timer ends the wait.
        Enable(ACCEPT, false);
        Enable(DECLINE, false);
        FrameSetTimer(frame, 0, ANSWER_TIMEOUT_SECONDS);
    }
    void OnTimer(const FrameTimerMsg&) override { Update(); }

private:
    enum : u32 { VIEW, ACCEPT, DECLINE, TITLE };

    void Update() {
        const u32 party = GetSelection(Child(VIEW)).id;         // after an answer, the next invitation is selected
        for (u32 button : {ACCEPT, DECLINE}) {
            Show(button, PyCliIsLeader());
            Enable(button, party);
            FrameSetDoubleClicks(Child(button), FRAME_DOUBLE_CLICKS_IGNORE, party);
        }
    }
    // The list always has the same height, so that the buttons don't move when an invitation arrives or is answered.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 viewHeight = 66;                  // three parties; the view scrolls to the others
        PlaceButtonPair(placer, Child(ACCEPT), Child(DECLINE));
        placer.Place(Child(TITLE), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, 2);
        placer.Place(Child(VIEW), UiPlacer::STACK_WIDE, {MARGINS_HEIGHT_EXACT, 0, viewHeight});
    }
};

// Switches the party between normal and hard mode.
class CModeSwitch : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CModeSwitch::Update>(UI_MSG_PARTY_MODE, UI_MSG_PARTY_LEADER, UI_MSG_PARTY_LOCK_CHANGED),
        };
    }

    void OnCreate(FrameArg) override {
        for (u32 mode : {NORMAL, HARD})
            UiTipSetText(AddIcon(mode, {PT_MODES}, UI_CELL_BUTTON), TextEncodeId(NAME_TEXTS[mode]));
        AddLine(CAPTION, nullptr);
        Update();
    }
    void Update() {
        enum : u32 { AVAILABLE, SELECTED, DISABLED, STATE_COUNT };      // cells of PT_MODES for each mode
        const u32 current = PyCliGetPartyMode();
        for (u32 mode : {NORMAL, HARD}) {
            Enable(mode, CanChangeParty());
            const u32 state = mode == current ? SELECTED : CanChangeParty() ? AVAILABLE : DISABLED;
            Send(mode, UI_CELL_SET, mode * STATE_COUNT + state);
        }
        CtlTextSetText(Child(CAPTION), TextEncodeId(NAME_TEXTS[current]));
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId != CAPTION && notify.code == CTL_BTN_NOTIFY_CLICK)
            PyCliSetPartyMode(notify.childId == HARD);
    }

private:
    enum : u32 { NORMAL, HARD, CAPTION };
    static constexpr u32 NAME_TEXTS[] = {64897, 61769};

    void Arrange(UiPlacer& placer) override {
        for (u32 id : {NORMAL, HARD, CAPTION}) {
            placer.Place(Child(id), UiPlacer::ROW);
            placer.AddGap(MARGINS_LEFT, 4);
        }
    }
};

// The party window's content in an outpost.
class CFormation : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CFormation::GetState>(PT_FRAME_GET_STATE), On<&CFormation::GetView>(PT_BODY_GET_VIEW),
            On<&CFormation::SetChoosing>(PT_FRAME_SET_CHOOSING), On<&CFormation::EnterMap>(PT_FRAME_ENTER_MAP),
            On<&CFormation::OnEntryChoices>(UI_MSG_PARTY_ENTRY_CHOICES),
            On<&CFormation::AskServerQuestion>(UI_MSG_PARTY_ENTRY_QUESTION),
            On<&CFormation::OnRefused>(UI_MSG_PARTY_REFUSED), On<&CFormation::OnBattle>(UI_MSG_PARTY_BATTLE),
            On<&CFormation::JoinBattle>(UI_MSG_PARTY_JOIN_BATTLE),
            On<&CFormation::Update>(PT_MEMBERSHIP_EVENTS, UI_MSG_PARTY_REQUEST, UI_MSG_PARTY_ENTRY_PENDING,
                                    UI_MSG_PARTY_LOCK_CHANGED, UI_MSG_PARTY_LEADER, UI_MSG_PARTY_MODES,
                                    UI_MSG_PARTY_INVITED_BY, UI_MSG_PARTY_INVITATION_ENDED),
        };
    }

    void OnCreate(FrameArg) override {
        if (PtUtilMapHasStartButton())
            AddSlimButton(START, GetStartText());
        if (GmStartMenuCanActivate(GM_MENU_PARTY_SEARCH))
            AddSlimButton(SEARCH, TEXT_SEARCH, TEXT_SEARCH_TIP);
        if (PtUtilCanFormParty()) {
            FrameAddProc(Add(MEMBERS, UiCtlInstance<CMembersPanel>), UiWindowFrameProc);
            AddSlimButton(REMOVE, TEXT_KICK);
            AddSlimButton(LEAVE, TEXT_LEAVE, TEXT_LEAVE_TIP);
            FrameAddProc(Add(INVITATIONS, UiCtlInstance<CJoinPanel>), UiWindowFrameProc);
            Add(INVITATIONS_BAR, UiCtlGroupSeparatorProc, UI_SEPARATOR_BAR);
            Add(MODE, UiCtlInstance<CModeSwitch>);
        }
        Update();
    }

    // Called when the player has to choose one of several missions. The parent opens the window for that.
    void OnEntryChoices(const PartyEntryChoices& choices) {
        SetChoosing(true);
        FrameNotifyParent(frame, PT_FRAME_NOTIFY_CHOOSE_MAP, &choices);
    }
    void SetChoosing(bool isChoosing) {
        m_isChoosing = isChoosing;
        Update();
    }
    // Enters the mission that the player has chosen in another window.
    void EnterMap(const PtMapChoice& choice) {
        SetChoosing(false);
        PyCliRequestMapEntry(choice.map, choice.value, ENTRY_CONFIRMED);
    }
    // Only asks the leader. The box isn't modal, because the player may be typing.
    void AskServerQuestion(const PartyQuestionMsg& question) {
        constexpr u32 battleQuestion = 8;           // the game view asks this one
        if (PyCliIsLeader() && question.reason != battleQuestion)
            UiAsk(frame, SERVER_QUESTION, question.text, UI_ASK_YES_NO);
        Update();                                   // closes the box if the answer would come too late
    }
    void OnRefused() { m_battleKey = 0; }
    // Called when the party has been entered for battles, or when that has been cancelled. If the party was entered in
    // order to join a certain battle, requests to join it.
    void OnBattle(bool isEntered) {
        const u32 battleKey = std::exchange(m_battleKey, 0);
        if (battleKey)
            PyCliSendBattleRequest(battleKey);
        else if (isEntered)
            NotifyWindows(UI_MSG_SHOW_PARTY_BATTLE, true);
        Update();
    }

    intptr_t GetState() {
        if (!Child(MEMBERS))
            return PT_STATE_NO_FORMING;
        return IsShown(INVITATIONS) ? PT_STATE_INVITED : PT_STATE_FORMING;
    }
    intptr_t GetView() { return GetRosterView(); }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(MEMBERS, PT_ROSTER_NOTIFY_SELECTION)) {
            m_removable = notify.a.Ref<const PtSelection>();
            return UpdateRemoveButton();
        }
        if (notify.Is(SERVER_QUESTION, DLG_MSG_NOTIFY_YES))
            return StartOrCancel(ENTRY_CONFIRMED);
        if (notify.Is(SIZE_QUESTION, DLG_MSG_NOTIFY_YES))
            return StartOrCancel(ENTRY_MAY_ASK);
        if (notify.code == CTL_BTN_NOTIFY_CLICK)
            OnButtonClicked(notify.childId);
    }

private:
    enum : u32 {
        START, REMOVE, LEAVE, SEARCH = 4, INVITATIONS_BAR = 6, MODE, MEMBERS, INVITATIONS, SERVER_QUESTION,
        SIZE_QUESTION,
    };
    enum : u32 {
        TEXT_KICK = 1209, TEXT_WITHDRAW = 1211, TEXT_LEAVE = 1212, TEXT_LEAVE_TIP = 39942, TEXT_SEARCH = 57810,
        TEXT_SEARCH_TIP = 52266, TEXT_NOT_YOUR_HERO = 51805, TEXT_NOT_LEADER = 51806,
    };
    static constexpr u32 MAP_HAS_CHOICES = 0x100000;
    // Whether the server may ask a question before the party enters.
    enum EntryMode : u32 { ENTRY_CONFIRMED, ENTRY_MAY_ASK };

    void AddSlimButton(u32 id, u32 text, u32 tip = 0) {
        const HFrame button = MakeSlim(AddButton(id, text));
        if (tip)
            UiTipSetText(button, TextEncodeId(tip));
    }
    void OnButtonClicked(u32 id) {
        constexpr u32 allHeroes = HERO_COUNT;
        switch (id) {
        case START:
            m_battleKey = 0;                        // don't join a battle that the player chose earlier
            AskOrStart();
            break;
        case REMOVE:
            Remove(std::exchange(m_removable, {}));
            UpdateRemoveButton();
            break;
        case SEARCH:
            NotifyWindows(UI_MSG_TOGGLE_PARTY_SEARCH);
            break;
        case LEAVE:
            PyCliLeaveParty();
            CharCliRequestHeroRemove(allHeroes);
            break;
        }
    }

    HFrame GetRosterView() const { return Child(MEMBERS) ? FrameGetChild(Child(MEMBERS), CMembersPanel::VIEW) : 0; }

    // Returns the text of the start button. It says what the party enters from this outpost.
    static u32 GetStartText() {
        enum : u32 {
            TEXT_CHOOSE_MISSION = 1214, TEXT_ENTER_CHALLENGE = 61768, TEXT_CHALLENGE_GUILD = 61767,
            TEXT_ENTER_CONTEST = 36701, TEXT_ENTER = 31436, TEXT_BEGIN_MISSION = 31437,
        };
        constexpr u32 contestMapType = 9;
        if (MsCliGetMapFlags() & MAP_HAS_CHOICES)
            return TEXT_CHOOSE_MISSION;
        const bool isForBattles = PtUtilIsTownOfType4Or15();
        if (isForBattles)
            return MsCliGetMapType() == MAP_KIND_CHALLENGES ? TEXT_ENTER_CHALLENGE : TEXT_CHALLENGE_GUILD;
        if (MsCliGetMapType() == contestMapType)
            return TEXT_ENTER_CONTEST;
        return MsCliGetMapFlags() & MAP_PVP ? TEXT_ENTER : TEXT_BEGIN_MISSION;
    }

    // Updates which buttons and panels are visible and enabled.
    void Update() {
        if (!IsAlive())                             // a message may have closed the window
            return;
        const bool isLocked = PyCliIsPartyLocked();
        UpdateStartButton();
        if (IsEntering() || !CanChangeParty())      // answering "Yes" would now cancel the entry, or do nothing
            for (u32 question : {SERVER_QUESTION, SIZE_QUESTION})
                Close(question);

        Show(SEARCH, !isLocked);
        // The party's size also includes extra members, of which only the number is known.
        const u32 knownMemberCount = PtUtilGetPartySize(PARTY_OWN) - PyCliGetExtraMemberCount(PARTY_OWN);
        Show(LEAVE, !isLocked && knownMemberCount > 1);
        Show(REMOVE, !isLocked);
        const bool canChangeMode = CharCliGetServerWord1() != 0;
        Show(MODE, canChangeMode);
        const bool isInvited = !PyCliGetInvitingParties().empty();
        Show(INVITATIONS, isInvited);
        Show(INVITATIONS_BAR, isInvited);
        UpdateRemoveButton();
    }
    // While the party is entering a mission or is entered for battles, the button cancels that.
    void UpdateStartButton() const {
        Show(START, CanChangeParty());
        Enable(START, !m_isChoosing && !PyCliIsRequestPending());
        const HFrame button = Child(START);
        if (!button)
            return;
        CtlBtnSetText(button, TextEncodeId(IsEntering() ? u32(UI_TEXT_CANCEL) : GetStartText()));
        FrameSetDoubleClicks(button, FRAME_DOUBLE_CLICKS_IGNORE, IsEntering());
    }

    // Only the leader can remove members, but each player can remove their own heroes.
    void UpdateRemoveButton() const {
        if (!Child(REMOVE))
            return;
        const PtSelection& selected = m_removable;
        const u32 ownPlayer = MsCliGetPlayerNumber();
        const PartyHero* hero = selected.kind == PtSelection::HERO ? PyCliFindHero(PARTY_OWN, selected.id) : nullptr;
        const bool canRemove = hero ? hero->owner == ownPlayer : PyCliIsLeader();
        const bool isSelf = selected == PtSelection{PtSelection::PLAYER, ownPlayer};
        Enable(REMOVE, selected.id && canRemove && !isSelf);

        u32 tip = TEXT_KICK;
        if (selected.id && !canRemove)
            tip = hero ? TEXT_NOT_YOUR_HERO : TEXT_NOT_LEADER;
        else if (selected.kind == PtSelection::INVITED)
            tip = TEXT_WITHDRAW;
        UiTipSetText(Child(REMOVE), TextEncodeId(tip));
    }

    static void Remove(const PtSelection& selected) {
        if (selected.kind == PtSelection::HENCHMAN)
            PyCliKickHenchman(selected.id);
        else if (selected.kind == PtSelection::INVITED)
            PyCliCancelInvite(selected.id);
        else if (selected.kind == PtSelection::PLAYER)
            PyCliKickPlayer(selected.id);
        else if (const PartyHero* hero = PyCliFindHero(PARTY_OWN, selected.id); hero && hero->hero)
            CharCliRequestHeroRemove(hero->hero);
    }

    // Joins another party's battle. The player's party has to be entered for battles first.
    void JoinBattle(u32 key) {
        if (PyCliIsBattleEntered()) {
            PyCliSendBattleRequest(key);
            return NotifyWindows(UI_MSG_SHOW_PARTY_BATTLE, false);
        }
        m_battleKey = key;                          // a refusal, which may arrive immediately, clears it
        if (Child(START) && FrameIsEnabled(Child(START)))
            AskOrStart();
        Update();                                   // closes a question that only the leader may answer
    }

    // Returns true if the party is entering a mission or is entered for battles. The start button then cancels that.
    static bool IsEntering() { return PtUtilIsTownOfType4Or15() ? PyCliIsBattleEntered() : PyCliIsEntryPending(); }

    // Asks for a confirmation first if the party is too small for the map.
    void AskOrStart() {
        constexpr u32 tooFewText = 1223;
        if (IsEntering())
            return StartOrCancel(ENTRY_MAY_ASK);
        const MapRecord& map = PtUtilGetMap();
        const u32 size = PtUtilGetPartySize(PARTY_OWN);
        const bool warnsSmallParty = map.flags & MAP_WARNS_SMALL_PARTY && PtUtilCanFormParty();
        if (!warnsSmallParty || size >= map.minParty)
            return StartOrCancel(ENTRY_MAY_ASK);
        // The text recommends a full party, although a smaller one is enough to avoid the question.
        Ask(SIZE_QUESTION,
            TextEncodeIdArgs(tooFewText,
                             {{TextEncoded1, TextEncodeId(map.name)}, {TextNum1, map.maxParty}, {TextNum2, size}}));
    }

    // Enters the mission or battle, or cancels that.
    static void StartOrCancel(EntryMode mode) {
        const bool isForBattles = PtUtilIsTownOfType4Or15();
        if (isForBattles) {
            if (PyCliIsBattleEntered())
                PyCliPartyBattleCancel();
            else
                PyCliPartyBattleEnter();
        } else if (PyCliIsEntryPending()) {
            PyCliCancelEntry();
        } else if (MsCliGetMapFlags() & MAP_HAS_CHOICES) {
            PyCliRequestEntryChoices();
        } else {
            PyCliRequestCurrentMapEntry(mode);
        }
    }

    // The mode is at the top, the invitations and the buttons are at the bottom, and the members are between them.
    void Arrange(UiPlacer& placer) override {
        const f32 gap = FontHeight() / 2;
        if (placer.Place(Child(MODE), UiPlacer::STACK).height > 0)
            placer.AddGap(MARGINS_TOP, gap);
        if (placer.Place(Child(INVITATIONS), MARGINS_BOTTOM | MARGINS_FULL_WIDTH | MARGINS_TAKE_HEIGHT).height > 0) {
            placer.AddGap(MARGINS_BOTTOM, gap);
            placer.Place(Child(INVITATIONS_BAR), MARGINS_BOTTOM | MARGINS_FULL_WIDTH | MARGINS_TAKE_HEIGHT);
            placer.AddGap(MARGINS_BOTTOM, gap);
        }
        PlaceButtonPair(placer, Child(SEARCH), 0);
        PlaceButtonPair(placer, Child(START), 0);
        PlaceButtonPair(placer, Child(REMOVE), Child(LEAVE));
        placer.Place(Child(MEMBERS), FILL | MARGINS_TAKE_HEIGHT);
    }

    PtSelection m_removable;                        // selected in the roster; cleared when its removal is requested
    u32  m_battleKey = 0;                           // of the battle to join once the party is entered
    bool m_isChoosing = false;                      // the player is choosing a mission in another window
};

}  // namespace

intptr_t PtFormationProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CFormation>(msg, a, b); }
