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
        constexpr u32 invitedBy = 522;
        m_index = param.U32();
        const GuildInvitation& invitation = *GuCliGetInvitation(m_index);
        UiStyleText(AddLine(TITLE, GuildTitleText(invitation.guildName, invitation.tag), 0, u"TxtGuild"), UI_FONT_BODY,
                    {}, FONT_SHADOW);
        const char16_t* from =
            TextEncodeIdArgs(invitedBy, {{TextStr1, invitation.inviter}, {TextCoded2, GuildDateText(invitation.date)}});
        UiStyleText(AddLine(INVITER, from, 0, u"TxtInviter"), UI_FONT_FAINT);
        if (invitation.kind == GUILD_INVITE_GUEST) {
            UiStyleText(AddLine(TIME, nullptr, CTL_TEXT_RIGHT, u"TxtTime"), UI_FONT_FAINT);
            ShowTimeLeft();
        }
        FrameApplyForm(frame, u"GuildInvitation");
    }
    void OnTimer(const FrameTimerMsg&) override { ShowTimeLeft(); }

private:
    enum : u32 { TITLE = UI_ROW_TEXT, INVITER, TIME };

    void ShowTimeLeft() const {
        enum : u32 { GUEST_MINUTES = 480, TEXT_HOURS = 519, TEXT_MINUTES = 520 };
        constexpr f32 refreshSeconds = 30;
        const GuildInvitation* invitation = GuCliGetInvitation(m_index);
        if (!invitation)
            return;
        const u64 elapsed = u64(invitation->minutesElapsed) + (TimeGetMs() - invitation->receivedMs) / 60'000;
        const u32 left = GUEST_MINUTES - u32(std::min<u64>(elapsed, GUEST_MINUTES));
        CtlTextSetText(Child(TIME), left >= 60 ? TextEncodeIdArgs(TEXT_HOURS, {{TextNum1, (left + 59) / 60}})
                                               : TextEncodeIdArgs(TEXT_MINUTES, {{TextNum1, left}}));
        FrameSetTimer(frame, 0, refreshSeconds);
    }

    u32 m_index = 0;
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
        Fill();
    }

    void OnMessage(u32 event, FrameArg a, FrameArg) {
        // What has been accepted takes a while to show: until then nothing else of this list can be.
        if (const auto* answer = event == UI_MSG_GUILD_RESULT ? a.Ptr<const GuildResultMsg>() : nullptr;
            answer && answer->result != GUILD_DONE) {
            std::erase_if(m_pending, [=](const auto& entry) { return entry.second == answer->transaction; });
            if (m_accepting == answer->transaction)
                m_accepting = 0;
        }
        if (event == UI_MSG_GUILD_INVITATION_REMOVED)
            m_pending.erase(a.U32());               // the next invitation may get its index
        if (event == UI_MSG_ALLIANCE_ADDED && a.Ref<GuildAllianceEntry>().guild == GuCliGetOwnGuildIndex())
            m_accepting = 0;                        // what was accepted has shown, or is left again
        Fill();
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

    const GuildInvitation* Selected() const {
        u32 index;
        return CtlFrameListGetSelection(GetList(LIST), &index) ? GuCliGetInvitation(index) : nullptr;
    }

    void Fill() {
        std::vector<UiRow> rows;
        for (u32 cursor = 0; const GuildInvitation* invitation = GuCliNextInvitation(cursor);)
            if (invitation->kind == m_kind)
                rows.push_back({InvitationProc, invitation->index});
        u32 before = 0, now = 0;
        const bool hadSelected = CtlFrameListGetSelection(GetList(LIST), &before);
        UiListSetRows(GetList(LIST), rows);
        // The list selects the neighbour of one that is gone, and what was meant for that one would answer it.
        if (hadSelected && CtlFrameListGetSelection(GetList(LIST), &now) && now != before)
            CtlFrameListClearSelection(GetList(LIST));
        UpdateButtons();
    }

    void UpdateButtons() const {
        const bool decides = m_kind == GUILD_INVITE_MEMBER ||
                             (m_kind == GUILD_INVITE_ALLIANCE && GuCliGetOwnRank() == GUILD_RANK_LEADER);
        const bool accepts = decides || (m_kind == GUILD_INVITE_GUEST && GuildMayTravel());
        const bool isFree = Selected() && !m_pending.contains(Selected()->index);
        Show(ACCEPT, accepts);
        Show(DECLINE, decides);
        Enable(ACCEPT, accepts && isFree && !m_accepting);
        Enable(DECLINE, decides && isFree);
        FrameApplyForm(frame, decides   ? u"GuildInvitationList-AcceptDecline"
                              : accepts ? u"GuildInvitationList-Accept" : u"GuildInvitationList");
    }

    void Answer(bool accepts) {
        if (!Selected())
            return;
        const GuildInvitation invitation = *Selected();
        if (m_kind == GUILD_INVITE_GUEST)
            return FrameBroadcastMessage(UI_MSG_TRAVEL_GUILD_HALL, &invitation.key);
        const u32 kind = m_kind == GUILD_INVITE_MEMBER
                             ? accepts ? GUILD_TX_ACCEPT_MEMBER_INVITE : GUILD_TX_DECLINE_MEMBER_INVITE
                             : accepts ? GUILD_TX_ACCEPT_ALLIANCE_INVITE : GUILD_TX_DECLINE_INVITE;
        if (const u32 id = GuildTransactionStart(kind, invitation.guildName, invitation.index)) {
            m_pending[invitation.index] = id;
            m_accepting = accepts ? id : m_accepting;
        }
        UpdateButtons();
    }

    u32 m_kind = 0, m_accepting = 0;
    std::map<u32, u32> m_pending;                   // transactions by invitation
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

// Where a name is typed. Create parameter: a GuildInviteKind.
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
    struct Terms { u32 cost, tooPoorText, capacity, transaction, question; };
    static constexpr Terms TERMS[GUILD_INVITE_KINDS] = {{1000, 28231, 32, GUILD_TX_INVITE_GUILD, 523},
                                                        {100, 28232, 20, GUILD_TX_INVITE_GUEST, 524},
                                                        {100, 28233, 20, GUILD_TX_INVITE_MEMBER, 525}};

    void Confirm() {
        const std::u16string name = CtlEditGetText(Child(EDIT));
        auto text = [&](u32 id, u32 gold) {
            return TextEncodeIdArgs(id, {{TextCoded1, ItCliFormatGold(gold, false)}, {TextStr2, name.c_str()}});
        };
        Close(NOTICE);
        if (const u32 carried = ItCliGetGoldCharacter(); carried < m_terms->cost)
            UiMessageBoxCreate(frame, NOTICE, text(m_terms->tooPoorText, m_terms->cost - carried));
        else
            Ask(QUESTION, text(m_terms->question, m_terms->cost));
    }

    const Terms* m_terms = nullptr;
};
intptr_t InviteEditProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CInviteEdit>(msg, a, b); }

struct Hint {
    u32  text;
    bool mayInvite = false;
};
Hint HintFor(u32 kind) {
    const bool isOfficer = GuCliGetOwnRank() >= GUILD_RANK_OFFICER;
    const u32 level = GuCliGetGuildFeatureLevel(0);
    if (kind == GUILD_INVITE_MEMBER)
        return isOfficer ? Hint{516, true} : Hint{36693};
    if (kind == GUILD_INVITE_GUEST)
        return !isOfficer ? Hint{36694} : level < GUILD_LEVEL_HALL ? Hint{36695} : Hint{515, true};
    if (!GuCliIsAllianceLeader())
        return {33164};
    if (level < GUILD_LEVEL_TABARD)
        return {33165};
    return GuCliGetGuildFaction(0).faction == GUILD_NO_FACTION ? Hint{33162} : Hint{514, true};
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
        const Hint hint = HintFor(m_kind);
        CtlTextMlSetText(Child(HINT), TextEncodeId(hint.text));
        if (!hint.mayInvite)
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
