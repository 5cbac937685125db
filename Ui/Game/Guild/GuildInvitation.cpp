/*
 * Shows the guild invitations that the player has received and lets the player answer or send
 * them. CInvitations places one CInvitationList per kind, each list fills itself with CInvitation
 * rows, and CInviteRow wraps a CInviteEdit for sending. Data is read from the GuCli functions on
 * each update, so the pages mostly keep indexes and transaction numbers instead of records.
 * Answers and new invitations go out through GuildTransactionStart. Messages then bring the
 * outcome back and trigger another update, which also decides which buttons are usable.
 */
#include "Base/rtl/Time.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/DlgMsg.h"
#include "Engine/Graphics/FntColor.h"
#include "Item/ItCli.h"
#include "Item/ItCliName.h"
#include "Ui/Controls/UiCtlLabels.h"
#include "Ui/Game/Guild/GuildPages.h"
#include "Ui/Game/Guild/GuildTransaction.h"
#include "Ui/Game/Item/GmGold.h"
#include "Ui/UiCtl.h"
#include "Ui/UiError.h"
#include "Ui/UiGame.h"

#include <map>

namespace {

// Create parameter: the invitation's index.
class CInvitation : public CUiPage {
public:
    static constexpr UiBase BASE = {UiCtlRowProc};
    void OnCreate(FrameArg param) override {
        constexpr u32 textInvitedBy = 522;
        m_invitationIndex = param.U32();
        // The invitation has to exist when its row is created. UpdateList takes the index from the
        // current invitations, whereas UpdateRemainingTime runs later and has to check again.
        const GuildInvitation& invitation = *GuCliGetInvitation(m_invitationIndex);
        UiStyleText(AddLine(TITLE, GuildFormatTitle(invitation.guildName, invitation.tag), 0, u"TxtGuild"),
                    UI_FONT_BODY, {}, FONT_SHADOW);
        const char16_t* inviterText = TextEncodeIdArgs(
            textInvitedBy, {{TextStr1, invitation.inviter}, {TextEncoded2, GuildFormatDate(invitation.date)}});
        UiStyleText(AddLine(INVITER, inviterText, 0, u"TxtInviter"), UI_FONT_FAINT);
        // Only guest rows have a TIME line. The timer is first set inside UpdateRemainingTime, so
        // rows of other kinds never start it.
        if (invitation.kind == GUILD_INVITE_GUEST) {
            UiStyleText(AddLine(TIME, nullptr, CTL_TEXT_RIGHT, u"TxtTime"), UI_FONT_FAINT);
            UpdateRemainingTime();
        }
        FrameApplyForm(frame, u"GuildInvitation");
    }
    void OnTimer(const FrameTimerMsg&) override { UpdateRemainingTime(); }

private:
    enum : u32 { TITLE = UI_ROW_TEXT, INVITER, TIME };

    // Guests can visit for a limited time. It is shown in hours (rounded up), or in minutes during the last one.
    void UpdateRemainingTime() const {
        enum : u32 { GUEST_MINUTES = 480, TEXT_HOURS = 519, TEXT_MINUTES = 520 };
        constexpr f32 refreshSeconds = 30;
        const GuildInvitation* invitation = GuCliGetInvitation(m_invitationIndex);
        if (!invitation)
            return;
        // Adds the age that the invitation had on arrival to the whole minutes since then. With
        // minutesElapsed = 400 and 150,000 ms since receipt, this gives 400 + 2 = 402.
        const u64 elapsed = u64(invitation->minutesElapsed) + (TimeGetMs() - invitation->receivedMs) / 60'000;
        // Elapsed time is capped before the subtraction, because the unsigned result would wrap
        // otherwise: 500 minutes count as 480 and leave 0. The 402 minutes above leave 78.
        const u32 minutesLeft = GUEST_MINUTES - u32(std::min<u64>(elapsed, GUEST_MINUTES));
        // Adding 59 rounds up: 78 minutes become 137 / 60 = 2 hours, and exactly 60 become 1.
        // Below 60, the text uses minutesLeft instead.
        const u32 hoursLeft = (minutesLeft + 59) / 60;
        if (minutesLeft >= 60)
            CtlTextSetText(Child(TIME), TextEncodeIdArgs(TEXT_HOURS, {{TextNum1, hoursLeft}}));
        else
            CtlTextSetText(Child(TIME), TextEncodeIdArgs(TEXT_MINUTES, {{TextNum1, minutesLeft}}));
        // Every update sets the timer for the next one, so the text keeps counting down without
        // any message.
        FrameSetTimer(frame, 0, refreshSeconds);
    }

    u32 m_invitationIndex = 0;
};

// Two fields limit what can be answered. m_pendingTransactions blocks a second answer to the same
// invitation, and m_acceptTransaction blocks accepting another one meanwhile. Both are changed
// before UpdateButtons runs, since it derives the state of the buttons from them.
class CInvitationList : public CUiPage {
public:
    // A change of rank leads to UpdateList because that ends in UpdateButtons, where the rank
    // decides who may answer for an alliance.
    static constexpr auto Messages() {
        return UiMessages{
            On<&CInvitationList::OnResult>(UI_MSG_GUILD_RESULT),
            On<&CInvitationList::OnInvitationRemoved>(UI_MSG_GUILD_INVITATION_REMOVED),
            On<&CInvitationList::OnAllianceAdded>(UI_MSG_ALLIANCE_ADDED),
            On<&CInvitationList::UpdateList>(UI_MSG_GUILD_RANK_CHANGED, UI_MSG_GUILD_INVITATION_ADDED),
        };
    }

    // The buttons and the list must exist before UpdateList is called, as it fills the list and
    // then shows, hides and enables the buttons. The kind is also an index into the headers, so it
    // must be below GUILD_INVITE_KINDS.
    void OnCreate(FrameArg param) override {
        enum : u32 { TEXT_VISIT = 518, TEXT_ACCEPT = 528, TEXT_DECLINE = 529 };
        constexpr u32 headers[GUILD_INVITE_KINDS] = {517, 530, 27727};
        m_kind = param.U32();
        Add(HEADER, UiCtlHeadingProc, CTL_TEXT_SINGLE_LINE, TextEncodeId(headers[m_kind]), u"TxtHeader");
        AddButton(ACCEPT, m_kind == GUILD_INVITE_GUEST ? TEXT_VISIT : TEXT_ACCEPT, 0, u"BtnAccept");
        AddButton(DECLINE, TEXT_DECLINE, 0, u"BtnDecline");
        AddList(LIST, CtlFrameListSelectProc, CTL_FRAME_LIST_SELECT_NEXT | CTL_FRAME_LIST_SELECT_FIRST, u"ListInvites");
        UpdateList();
    }

    // After a failure, the player can answer the invitation again.
    void OnResult(const GuildResultMsg& answer) {
        // After a success, the pending entry stays, which keeps the buttons disabled for that
        // invitation until it is removed. The map is searched by value because it is keyed by
        // invitation, while the answer is matched by transaction. Results of transactions that
        // this list didn't start match no entry.
        if (answer.result != GUILD_DONE) {
            std::erase_if(m_pendingTransactions, [&](const auto& entry) { return entry.second == answer.transaction; });
            if (m_acceptTransaction == answer.transaction)
                m_acceptTransaction = 0;
        }
        UpdateList();
    }
    // The entry has to be erased before UpdateList, because UpdateButtons looks it up for the
    // selected invitation.
    void OnInvitationRemoved(u32 index) {
        m_pendingTransactions.erase(index);         // a new invitation may reuse its index
        UpdateList();
    }
    void OnAllianceAdded(const GuildAllianceEntry& entry) {
        // Entries of other guilds leave the acceptance pending.
        if (entry.guild == GuCliGetOwnGuildIndex())
            m_acceptTransaction = 0;                // it has taken effect: the guild's entry is new or has changed
        UpdateList();
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == LIST) {
            // A double click on a row is turned into a click on ACCEPT, so both ways of accepting
            // go through the same branch below.
            if (UiListIsDoubleClick(notify))
                Send(ACCEPT, CTL_BTN_CLICK);
            else if (notify.code == CTL_FRAME_LIST_NOTIFY_SELECTED || notify.code == CTL_FRAME_LIST_NOTIFY_DESELECTED)
                UpdateButtons();
        } else if (notify.code == CTL_BTN_NOTIFY_CLICK) {
            if (notify.childId == ACCEPT || notify.childId == DECLINE)
                Answer(notify.childId == ACCEPT);
        }
    }

private:
    enum : u32 { HEADER, LIST, ACCEPT, DECLINE };

    // Returns null if nothing is selected or if the selected invitation no longer exists. Rows are
    // created with the invitation's index as their parameter, and that is what the list reports as
    // its selection.
    const GuildInvitation* GetSelectedInvitation() const {
        u32 index;
        return CtlFrameListGetSelection(GetList(LIST), &index) ? GuCliGetInvitation(index) : nullptr;
    }

    void UpdateList() {
        std::vector<UiRow> rows;
        // The cursor walks over invitations of every kind, and each list keeps only its own.
        for (u32 cursor = 0; const GuildInvitation* invitation = GuCliNextInvitation(cursor);)
            if (invitation->kind == m_kind)
                rows.push_back({UiCtlInstance<CInvitation>, invitation->index});
        const HFrame list = GetList(LIST);
        u32 previousIndex = 0;
        // The selection must be read before the rows are replaced, because that can move it.
        const bool hadSelection = CtlFrameListGetSelection(list, &previousIndex);
        UiListSetRows(list, rows);
        // If the selected invitation has been removed, the list selects its neighbour. Clear that selection: a click
        // that was meant for the old invitation would answer the new one.
        u32 newIndex = 0;
        // If invitation 3 was selected and the list now reports 5, the selection is cleared. If
        // nothing was selected before, whatever the list selects by itself is kept.
        if (hadSelection && CtlFrameListGetSelection(list, &newIndex) && newIndex != previousIndex)
            CtlFrameListClearSelection(list);
        // This comes last because the buttons depend on the final selection.
        UpdateButtons();
    }

    // Only the guild's leader can answer an invitation to an alliance. An invitation to visit as a guest can be
    // accepted, but not declined.
    void UpdateButtons() const {
        // Members' invitations can be decided by the player alone, whatever the rank.
        const bool canDecide = m_kind == GUILD_INVITE_MEMBER ||
                               (m_kind == GUILD_INVITE_ALLIANCE && GuCliGetOwnRank() == GUILD_RANK_LEADER);
        const bool canAccept = canDecide || (m_kind == GUILD_INVITE_GUEST && GuildCanTravel());
        const GuildInvitation* selected = GetSelectedInvitation();
        // True only for a selected invitation that has no transaction under way.
        const bool isUnanswered = selected && !m_pendingTransactions.contains(selected->index);
        Show(ACCEPT, canAccept);
        Show(DECLINE, canDecide);
        // While invitation 3 is being accepted, ACCEPT stays disabled for invitation 5 too, but
        // DECLINE can still be used for 5.
        Enable(ACCEPT, canAccept && isUnanswered && !m_acceptTransaction);
        Enable(DECLINE, canDecide && isUnanswered);
        // The form has to match the buttons shown above. canDecide implies canAccept, so it must
        // be tested first.
        if (canDecide)
            FrameApplyForm(frame, u"GuildInvitationList-AcceptDecline");
        else if (canAccept)
            FrameApplyForm(frame, u"GuildInvitationList-Accept");
        else
            FrameApplyForm(frame, u"GuildInvitationList");
    }

    // Accepts or declines the selected invitation.
    void Answer(bool isAccepted) {
        if (!GetSelectedInvitation())
            return;
        // Works on a copy, so the index used after the transaction has started doesn't depend on
        // the record still being there.
        const GuildInvitation invitation = *GetSelectedInvitation();
        // An invitation to visit as a guest can only be accepted. That takes the player to the guild hall.
        if (m_kind == GUILD_INVITE_GUEST)
            return NotifyWindows(UI_MSG_TRAVEL_GUILD_HALL, invitation.key);
        const u32 transaction =
            GuildTransactionStart(GetAnswerRequest(isAccepted), invitation.guildName, invitation.index);
        // Zero means that no transaction was started. Nothing is recorded then, and the invitation
        // can still be answered.
        if (transaction) {
            m_pendingTransactions[invitation.index] = transaction;
            if (isAccepted)
                m_acceptTransaction = transaction;
        }
        UpdateButtons();
    }
    // Answer returns early for guests, so anything that isn't a member invitation is one to an
    // alliance here.
    GuildTransactionKind GetAnswerRequest(bool isAccepted) const {
        if (m_kind == GUILD_INVITE_MEMBER)
            return isAccepted ? GUILD_TX_ACCEPT_MEMBER_INVITE : GUILD_TX_DECLINE_MEMBER_INVITE;
        return isAccepted ? GUILD_TX_ACCEPT_ALLIANCE_INVITE : GUILD_TX_DECLINE_INVITE;
    }

    u32 m_kind = 0;
    // The transaction that accepts an invitation, or 0. It takes effect after a while. Until then, no other invitation
    // in this list can be accepted.
    u32 m_acceptTransaction = 0;
    std::map<u32, u32> m_pendingTransactions;       // by the invitation's index
};

// Guest invitations are shown to everyone, while the member invitations and the advice on founding
// a guild are only for players without one. The choice is made once, on creation.
class CInvitations : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        enum : u32 { TITLE, TEXT, AS_MEMBER, AS_GUEST };
        enum : u32 { TEXT_NO_GUILD = 526, TEXT_HOW_TO_FOUND = 527 };
        FrameCreate(frame, 0, AS_GUEST, GuildInvitationListProc, u32(GUILD_INVITE_GUEST), u"InviteGuest");
        // A guild index of 0 means that the player has no guild.
        if (GuCliGetOwnGuildIndex())
            return FrameApplyForm(frame, u"GuildInviteIncoming-Guilded");
        UiStyleText(AddLine(TITLE, TextEncodeId(TEXT_NO_GUILD), 0, u"TxtCreateTitle"), UI_FONT_HEADING, UI_COLOR_LABEL);
        AddText(TEXT, TextEncodeId(TEXT_HOW_TO_FOUND), 0, u"TxtCreate");
        FrameCreate(frame, 0, AS_MEMBER, GuildInvitationListProc, u32(GUILD_INVITE_MEMBER), u"InviteMember");
        FrameApplyForm(frame, u"GuildInviteIncoming-Unguilded");
    }
};

// The edit box for the name of the player or guild to invite, with the price. Create parameter: a GuildInviteKind.
class CInviteEdit : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        // The pointer stays valid because TERMS is static. The kind must be below
        // GUILD_INVITE_KINDS.
        m_terms = &TERMS[param.U32()];
        const HFrame inviteButton =
            Add(INVITE, UiCtlBtnProc, CTL_BTN_BACKGROUND, TextEncodePlain(u"+"), u"BtnInvite");
        // The edit box starts empty, so there is no name to send yet. Typing enables the button.
        FrameEnable(inviteButton, false);
        AddEdit(EDIT, m_terms->capacity, CTL_EDIT_INPUT_METHODS, u"EditInvite");
        const HFrame price = Add(PRICE, GmGoldProc, GOLD_LEFT | GOLD_PRICE, {}, u"Gold");
        FrameSendMessage(price, GOLD_SET, m_terms->cost);
        FrameApplyForm(frame, u"GuildInviteEdit");
        UiIgnoreMouse(frame);
    }

    // After entering a name, the player has to confirm the price. Only then is the invitation sent.
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(EDIT, CTL_EDIT_NOTIFY_CHANGED)) {
            // The length serves as the condition: the button is disabled again once the box is
            // empty.
            Enable(INVITE, Send(EDIT, CTL_EDIT_GET_LENGTH));
        } else if (notify.Is(EDIT, CTL_EDIT_NOTIFY_ENTER)) {
            // Enter takes the same path as the button, so it can't skip the confirmation.
            Send(INVITE, CTL_BTN_CLICK);
        } else if (notify.Is(INVITE, CTL_BTN_NOTIFY_CLICK)) {
            Confirm();
        } else if (notify.Is(QUESTION, DLG_MSG_NOTIFY_YES)) {
            GuildTransactionStart(m_terms->transaction, CtlEditGetText(Child(EDIT)).c_str());
            // The text is cleared only after the name has been passed on. Together with the
            // disabled button, this restores the editor's initial state.
            CtlEditSetText(Child(EDIT), u"");
            Enable(INVITE, false);
        }
    }

private:
    // The last two are dialogs, which Confirm creates when they are needed.
    enum : u32 { INVITE, EDIT, PRICE, NOTICE, QUESTION };
    // Both texts are ids of strings that take an amount of gold and the typed name. The capacity
    // is that of the edit box.
    struct Terms { u32 cost, notEnoughGoldText, capacity, transaction, question; };
    // Indexed by GuildInviteKind, so the order of the rows must follow that enum.
    static constexpr Terms TERMS[GUILD_INVITE_KINDS] = {{1000, 28231, 32, GUILD_TX_INVITE_GUILD, 523},
                                                        {100, 28232, 20, GUILD_TX_INVITE_GUEST, 524},
                                                        {100, 28233, 20, GUILD_TX_INVITE_MEMBER, 525}};

    // Asks for confirmation or, if the player can't pay, shows how much gold is missing.
    void Confirm() {
        // Removes an earlier notice, whose missing amount may be out of date.
        Close(NOTICE);
        const u32 carriedGold = ItCliGetGoldCharacter();
        // Having exactly the price is enough. With 750 gold and a cost of 1000, the notice names
        // 250. The subtraction can't wrap because it is only done in this branch.
        if (carriedGold < m_terms->cost)
            UiMessageBoxCreate(frame, NOTICE, FormatTerms(m_terms->notEnoughGoldText, m_terms->cost - carriedGold));
        else
            Ask(QUESTION, FormatTerms(m_terms->question, m_terms->cost));
    }
    // Inserts an amount of gold and the name that the player has typed.
    const char16_t* FormatTerms(u32 text, u32 gold) const {
        // The local string must live until TextEncodeIdArgs has read the pointer to its
        // characters.
        const std::u16string name = CtlEditGetText(Child(EDIT));
        return TextEncodeIdArgs(text, {{TextEncoded1, ItCliFormatGold(gold, false)}, {TextStr2, name.c_str()}});
    }

    const Terms* m_terms = nullptr;
};

// CInviteRow shows the text in either case, and offers the editor only if canInvite is set.
struct Hint {
    u32  text;                                      // explains how to invite, or why the player can't
    bool canInvite;
};

Hint Allow(u32 text) { return {.text = text, .canInvite = true}; }
Hint Refuse(u32 text) { return {.text = text, .canInvite = false}; }

Hint GetMemberInviteHint() {
    enum : u32 { TEXT_INVITE_PLAYER = 516, TEXT_ONLY_OFFICERS = 36693 };
    // Relies on ranks being numbered in ascending order of authority.
    if (GuCliGetOwnRank() < GUILD_RANK_OFFICER)
        return Refuse(TEXT_ONLY_OFFICERS);
    return Allow(TEXT_INVITE_PLAYER);
}
Hint GetGuestInviteHint() {
    enum : u32 { TEXT_INVITE_GUEST = 515, TEXT_ONLY_OFFICERS = 36694, TEXT_NEEDS_HALL = 36695 };
    // The rank is tested first, so a player below officer reads about the rank even if the guild
    // has no hall either.
    if (GuCliGetOwnRank() < GUILD_RANK_OFFICER)
        return Refuse(TEXT_ONLY_OFFICERS);
    if (GuCliGetGuildFeatureLevel(GUILD_OWN) < GUILD_LEVEL_HALL)
        return Refuse(TEXT_NEEDS_HALL);
    return Allow(TEXT_INVITE_GUEST);
}
Hint GetAllianceInviteHint() {
    enum : u32 {
        TEXT_INVITE_GUILD = 514, TEXT_NEEDS_FACTION = 33162, TEXT_ONLY_LEADER = 33164, TEXT_NEEDS_CAPE = 33165,
    };
    // The first condition that fails supplies the text. An alliance leader whose guild has reached
    // the tabard level but has no faction gets TEXT_NEEDS_FACTION, and anyone else only learns
    // that a leader is required.
    if (!GuCliIsAllianceLeader())
        return Refuse(TEXT_ONLY_LEADER);
    if (GuCliGetGuildFeatureLevel(GUILD_OWN) < GUILD_LEVEL_TABARD)
        return Refuse(TEXT_NEEDS_CAPE);
    if (GuCliGetGuildFaction(GUILD_OWN).faction == GUILD_NO_FACTION)
        return Refuse(TEXT_NEEDS_FACTION);
    return Allow(TEXT_INVITE_GUILD);
}

// Returns what the player needs to know about this type of invitation.
Hint GetInviteHint(u32 kind) {
    switch (kind) {
    case GUILD_INVITE_MEMBER: return GetMemberInviteHint();
    case GUILD_INVITE_GUEST: return GetGuestInviteHint();
    // Also handles any value that isn't one of the kinds above.
    default: return GetAllianceInviteHint();
    }
}

class CInviteRow : public CUiPage {
public:
    // These messages cover what the hint functions depend on: rank, guild level, faction and the
    // alliance. A new condition there may need another message here.
    static constexpr auto Messages() {
        return UiMessages{
            On<&CInviteRow::Refresh>(UI_MSG_GUILD_RANK_CHANGED, UI_MSG_GUILD_LEVEL_CHANGED,
                                     UI_MSG_GUILD_FACTION_CHANGED, UI_MSG_GUILD_RECORD_ADDED,
                                     UI_MSG_GUILD_RECORD_CHANGED, UI_MSG_ALLIANCE_REMOVED, UI_MSG_ALLIANCE_CLEARED,
                                     UI_MSG_ALLIANCE_ADDED),
        };
    }

    // The hint must be added before Refresh, which sets its text.
    void OnCreate(FrameArg param) override {
        m_kind = param.U32();
        AddMarkup(HINT, nullptr);
        UiIgnoreMouse(frame);
        Refresh();
    }
    void OnGetInsets(FrameRect& insets) override { insets = {GUILD_INDENT, 6, 4, 4}; }

private:
    enum : u32 { HINT, EDITOR };

    // An existing editor is left alone, so a name that is being typed survives unrelated updates.
    // It is closed, along with its text, once the player may no longer invite.
    void Refresh() {
        const Hint hint = GetInviteHint(m_kind);
        CtlTextMlSetText(Child(HINT), TextEncodeId(hint.text));
        if (!hint.canInvite)
            Close(EDITOR);
        else if (!Child(EDITOR))
            Add(EDITOR, UiCtlInstance<CInviteEdit>, 0, m_kind);
    }
    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(HINT), UiPlacer::STACK_WIDE);
        // The gap separates the hint from the editor, and is left out when there is no editor.
        placer.AddGap(MARGINS_TOP, Child(EDITOR) ? 4 : 0);
        placer.Place(Child(EDITOR), UiPlacer::STACK_WIDE);
    }

    u32 m_kind = 0;
};

}  // namespace

// These functions are the only access to the classes above from other files, since the classes are
// in an unnamed namespace.
intptr_t GuildInvitationsProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CInvitations>(msg, a, b);
}
intptr_t GuildInvitationListProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CInvitationList>(msg, a, b);
}
// The roster adds this row to its groups for invited players and guests, with the kind as the
// parameter.
intptr_t GuildInviteRowProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CInviteRow>(msg, a, b);
}
