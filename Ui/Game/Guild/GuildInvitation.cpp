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

namespace {

// Create parameter: the invitation's index.
class CInvitation : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        constexpr u32 textInvitedBy = 522;
        m_invitationIndex = param.U32();
        const GuildInvitation& invitation = *GuCliGetInvitation(m_invitationIndex);
        UiStyleText(AddLine(TITLE, GuildFormatTitle(invitation.guildName, invitation.tag), 0, u"TxtGuild"),
                    UI_FONT_BODY, {}, FONT_SHADOW);
        const char16_t* inviterText = TextEncodeIdArgs(
            textInvitedBy, {{TextStr1, invitation.inviter}, {TextCoded2, GuildFormatDate(invitation.date)}});
        UiStyleText(AddLine(INVITER, inviterText, 0, u"TxtInviter"), UI_FONT_FAINT);
        if (invitation.kind == GUILD_INVITE_GUEST) {
            UiStyleText(AddLine(TIME, nullptr, CTL_TEXT_RIGHT, u"TxtTime"), UI_FONT_FAINT);
            UpdateRemainingTime();
        }
        FrameApplyForm(frame, u"GuildInvitation");
    }
    void OnTimer(const FrameTimerMsg&) override { UpdateRemainingTime(); }

private:
    enum : u32 { TITLE = UI_ROW_TEXT, INVITER, TIME };

    // Guests can visit for a limited time. It is shown in hours, or in minutes during the last one.
    void UpdateRemainingTime() const {
        enum : u32 { GUEST_MINUTES = 480, TEXT_HOURS = 519, TEXT_MINUTES = 520 };
        constexpr f32 refreshSeconds = 30;
        const GuildInvitation* invitation = GuCliGetInvitation(m_invitationIndex);
        if (!invitation)
            return;
        const u64 elapsed = u64(invitation->minutesElapsed) + (TimeGetMs() - invitation->receivedMs) / 60'000;
        const u32 minutesLeft = GUEST_MINUTES - u32(std::min<u64>(elapsed, GUEST_MINUTES));
        CtlTextSetText(Child(TIME), minutesLeft >= 60
                                        ? TextEncodeIdArgs(TEXT_HOURS, {{TextNum1, (minutesLeft + 59) / 60}})
                                        : TextEncodeIdArgs(TEXT_MINUTES, {{TextNum1, minutesLeft}}));
        FrameSetTimer(frame, 0, refreshSeconds);
    }

    u32 m_invitationIndex = 0;
};
intptr_t InvitationProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstanceOn<CInvitation>(UiCtlRowProc, msg, a, b);
}

class CInvitationList : public CUiPage {
public:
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

    void OnMessage(u32 event, FrameArg a, FrameArg) {
        // An accepted invitation takes effect after a while. Until then, no other one in this list can be
        // accepted.
        const auto* answer = event == UI_MSG_GUILD_RESULT ? a.Ptr<const GuildResultMsg>() : nullptr;
        if (answer && answer->result != GUILD_DONE) {
            std::erase_if(m_pendingTransactions,
                          [=](const auto& entry) { return entry.second == answer->transaction; });
            if (m_acceptTransaction == answer->transaction)
                m_acceptTransaction = 0;
        }
        if (event == UI_MSG_GUILD_INVITATION_REMOVED)
            m_pendingTransactions.erase(a.U32());    // a new invitation may reuse its index
        if (event == UI_MSG_ALLIANCE_ADDED && a.Ref<GuildAllianceEntry>().guild == GuCliGetOwnGuildIndex())
            m_acceptTransaction = 0;                // the guild has joined the alliance, or left it again
        UpdateList();
    }
    static constexpr UiMessage<CInvitationList> MESSAGES[] = {
        UI_MSG_GUILD_RANK_CHANGED, UI_MSG_GUILD_INVITATION_ADDED, UI_MSG_GUILD_INVITATION_REMOVED,
        UI_MSG_ALLIANCE_ADDED, {UI_MSG_GUILD_RESULT, &CInvitationList::OnMessage},
    };

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == LIST && UiListIsDoubleClick(notify))
            Send(ACCEPT, CTL_BTN_CLICK);
        else if (notify.childId == LIST &&
                 (notify.code == CTL_FRAME_LIST_NOTIFY_SELECTED || notify.code == CTL_FRAME_LIST_NOTIFY_DESELECTED))
            UpdateButtons();
        else if ((notify.childId == ACCEPT || notify.childId == DECLINE) && notify.code == CTL_BTN_NOTIFY_CLICK)
            Answer(notify.childId == ACCEPT);
    }

private:
    enum : u32 { HEADER, LIST, ACCEPT, DECLINE };

    const GuildInvitation* GetSelectedInvitation() const {
        u32 index;
        return CtlFrameListGetSelection(GetList(LIST), &index) ? GuCliGetInvitation(index) : nullptr;
    }

    void UpdateList() {
        std::vector<UiRow> rows;
        for (u32 cursor = 0; const GuildInvitation* invitation = GuCliNextInvitation(cursor);)
            if (invitation->kind == m_kind)
                rows.push_back({InvitationProc, invitation->index});
        u32 previousIndex = 0, newIndex = 0;
        const bool hadSelected = CtlFrameListGetSelection(GetList(LIST), &previousIndex);
        UiListSetRows(GetList(LIST), rows);
        // If the selected invitation has been removed, the list selects its neighbour. Clear that selection: a click
        // that was meant for the old invitation would answer the new one.
        if (hadSelected && CtlFrameListGetSelection(GetList(LIST), &newIndex) && newIndex != previousIndex)
            CtlFrameListClearSelection(GetList(LIST));
        UpdateButtons();
    }

    // Only the guild's leader can answer an invitation to an alliance. An invitation to visit as a guest can be
    // accepted, but not declined.
    void UpdateButtons() const {
        const bool canDecide = m_kind == GUILD_INVITE_MEMBER ||
                               (m_kind == GUILD_INVITE_ALLIANCE && GuCliGetOwnRank() == GUILD_RANK_LEADER);
        const bool canAccept = canDecide || (m_kind == GUILD_INVITE_GUEST && GuildCanTravel());
        const bool isUnanswered =
            GetSelectedInvitation() && !m_pendingTransactions.contains(GetSelectedInvitation()->index);
        Show(ACCEPT, canAccept);
        Show(DECLINE, canDecide);
        Enable(ACCEPT, canAccept && isUnanswered && !m_acceptTransaction);
        Enable(DECLINE, canDecide && isUnanswered);
        const char16_t* form = u"GuildInvitationList";
        if (canDecide)
            form = u"GuildInvitationList-AcceptDecline";
        else if (canAccept)
            form = u"GuildInvitationList-Accept";
        FrameApplyForm(frame, form);
    }

    // Accepts or declines the selected invitation. Accepting a guest invitation takes the player to the guild hall.
    void Answer(bool isAccepted) {
        if (!GetSelectedInvitation())
            return;
        const GuildInvitation invitation = *GetSelectedInvitation();
        if (m_kind == GUILD_INVITE_GUEST)
            return FrameBroadcastMessage(UI_MSG_TRAVEL_GUILD_HALL, &invitation.key);
        u32 request = isAccepted ? GUILD_TX_ACCEPT_ALLIANCE_INVITE : GUILD_TX_DECLINE_INVITE;
        if (m_kind == GUILD_INVITE_MEMBER)
            request = isAccepted ? GUILD_TX_ACCEPT_MEMBER_INVITE : GUILD_TX_DECLINE_MEMBER_INVITE;
        const u32 transaction = GuildTransactionStart(request, invitation.guildName, invitation.index);
        if (transaction) {
            m_pendingTransactions[invitation.index] = transaction;
            if (isAccepted)
                m_acceptTransaction = transaction;
        }
        UpdateButtons();
    }

    u32 m_kind = 0;
    u32 m_acceptTransaction = 0;                    // the pending one that accepts an invitation; 0: none
    std::map<u32, u32> m_pendingTransactions;       // by the invitation's index
};

class CInvitations : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        enum : u32 { TITLE, TEXT, AS_MEMBER, AS_GUEST };
        enum : u32 { TEXT_NO_GUILD = 526, TEXT_HOW_TO_FOUND = 527 };
        FrameCreate(frame, 0, AS_GUEST, GuildInvitationListProc, u32(GUILD_INVITE_GUEST), u"InviteGuest");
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
        m_terms = &TERMS[param.U32()];
        FrameEnable(Add(INVITE, UiCtlBtnProc, CTL_BTN_BACKGROUND, TextEncodePlain(u"+"), u"BtnInvite"), false);
        AddEdit(EDIT, m_terms->capacity, CTL_EDIT_INPUT_METHODS, u"EditInvite");
        FrameSendMessage(Add(PRICE, GmGoldProc, GOLD_LEFT | GOLD_PRICE, {}, u"Gold"), GOLD_SET, m_terms->cost);
        FrameApplyForm(frame, u"GuildInviteEdit");
        UiIgnoreMouse(frame);
    }

    // After entering a name, the player has to confirm the price. Only then is the invitation sent.
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == EDIT && notify.code == CTL_EDIT_NOTIFY_CHANGED) {
            Enable(INVITE, Send(EDIT, CTL_EDIT_GET_LENGTH));
        } else if (notify.childId == EDIT && notify.code == CTL_EDIT_NOTIFY_ENTER) {
            Send(INVITE, CTL_BTN_CLICK);
        } else if (notify.childId == INVITE && notify.code == CTL_BTN_NOTIFY_CLICK) {
            Confirm();
        } else if (notify.childId == QUESTION && notify.code == DLG_MSG_NOTIFY_YES) {
            GuildTransactionStart(m_terms->transaction, CtlEditGetText(Child(EDIT)).c_str());
            CtlEditSetText(Child(EDIT), u"");
            Enable(INVITE, false);
        }
    }

private:
    enum : u32 { INVITE, EDIT, PRICE, NOTICE, QUESTION };
    struct Terms { u32 cost, notEnoughGoldText, capacity, transaction, question; };
    static constexpr Terms TERMS[GUILD_INVITE_KINDS] = {{1000, 28231, 32, GUILD_TX_INVITE_GUILD, 523},
                                                        {100, 28232, 20, GUILD_TX_INVITE_GUEST, 524},
                                                        {100, 28233, 20, GUILD_TX_INVITE_MEMBER, 525}};

    // Asks for confirmation or, if the player can't pay, shows how much gold is missing.
    void Confirm() {
        const std::u16string name = CtlEditGetText(Child(EDIT));
        auto text = [&](u32 id, u32 gold) {
            return TextEncodeIdArgs(id, {{TextCoded1, ItCliFormatGold(gold, false)}, {TextStr2, name.c_str()}});
        };
        Close(NOTICE);
        if (const u32 carriedGold = ItCliGetGoldCharacter(); carriedGold < m_terms->cost)
            UiMessageBoxCreate(frame, NOTICE, text(m_terms->notEnoughGoldText, m_terms->cost - carriedGold));
        else
            Ask(QUESTION, text(m_terms->question, m_terms->cost));
    }

    const Terms* m_terms = nullptr;
};
intptr_t InviteEditProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CInviteEdit>(msg, a, b); }

// Explains how to invite, or why the player can't.
struct Hint {
    u32  text;
    bool canInvite = false;
};
Hint GetInviteHint(u32 kind) {
    enum : u32 {
        INVITE_GUILD = 514, INVITE_GUEST = 515, INVITE_PLAYER = 516, NEEDS_FACTION = 33162,
        ONLY_LEADER_INVITES_GUILDS = 33164, NEEDS_CAPE = 33165, ONLY_OFFICERS_INVITE_PLAYERS = 36693,
        ONLY_OFFICERS_INVITE_GUESTS = 36694, NEEDS_HALL = 36695,
    };
    const bool isOfficer = GuCliGetOwnRank() >= GUILD_RANK_OFFICER;
    const u32 level = GuCliGetGuildFeatureLevel(0);
    if (kind == GUILD_INVITE_MEMBER)
        return isOfficer ? Hint{INVITE_PLAYER, true} : Hint{ONLY_OFFICERS_INVITE_PLAYERS};
    if (kind == GUILD_INVITE_GUEST) {
        if (!isOfficer)
            return {ONLY_OFFICERS_INVITE_GUESTS};
        return level < GUILD_LEVEL_HALL ? Hint{NEEDS_HALL} : Hint{INVITE_GUEST, true};
    }
    if (!GuCliIsAllianceLeader())
        return {ONLY_LEADER_INVITES_GUILDS};
    if (level < GUILD_LEVEL_TABARD)
        return {NEEDS_CAPE};
    return GuCliGetGuildFaction(0).faction == GUILD_NO_FACTION ? Hint{NEEDS_FACTION} : Hint{INVITE_GUILD, true};
}

class CInviteRow : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        m_kind = param.U32();
        AddMarkup(HINT, nullptr);
        UiIgnoreMouse(frame);
        Refresh();
    }
    void OnGetInsets(FrameRect& insets) override { insets = {GUILD_INDENT, 6, 4, 4}; }

private:
    enum : u32 { HINT, EDITOR };

    void Refresh() {
        const Hint hint = GetInviteHint(m_kind);
        CtlTextMlSetText(Child(HINT), TextEncodeId(hint.text));
        if (!hint.canInvite)
            Close(EDITOR);
        else if (!Child(EDITOR))
            Add(EDITOR, InviteEditProc, 0, m_kind);
    }
    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(HINT), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, Child(EDITOR) ? 4 : 0);
        placer.Place(Child(EDITOR), UiPlacer::STACK_WIDE);
    }

    u32 m_kind = 0;

public:
    static constexpr UiMessage<CInviteRow> MESSAGES[] = {
        UI_MSG_GUILD_RANK_CHANGED, UI_MSG_GUILD_LEVEL_CHANGED, UI_MSG_GUILD_FACTION_CHANGED,
        UI_MSG_GUILD_RECORD_ADDED, UI_MSG_GUILD_RECORD_CHANGED, UI_MSG_ALLIANCE_REMOVED, UI_MSG_ALLIANCE_CLEARED,
        {UI_MSG_ALLIANCE_ADDED, &CInviteRow::Refresh},
    };
};

}  // namespace

intptr_t GuildInvitationsProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CInvitations>(msg, a, b);
}
intptr_t GuildInvitationListProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CInvitationList>(msg, a, b);
}
intptr_t GuildInviteRowProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CInviteRow>(msg, a, b);
}
