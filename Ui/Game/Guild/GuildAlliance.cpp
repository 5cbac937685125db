#include "Engine/Controls/DlgMsg.h"
#include "Engine/Graphics/FntColor.h"
#include "Game/Client/MsCli.h"
#include "Ui/Controls/UiTabard.h"
#include "Ui/Game/Guild/Guild.h"
#include "Ui/Game/Guild/GuildPages.h"
#include "Ui/Game/Guild/GuildTransaction.h"
#include "Ui/UiGame.h"

namespace {

const char16_t* NameOf(u32 guild) { return GuCliGetGuildName(guild) ? GuCliGetGuildName(guild) : u""; }

constexpr u32 ROW_SET = 66;                         // a: GuildAllianceEntry

class CAlly : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        FrameCreate(frame, 0, TABARD, UiTabardViewProc, {}, u"Tabard");
        UiStyleText(AddLine(TITLE, nullptr, 0, u"TxtTitle"), UI_FONT_LABEL, UI_COLOR_TEXT, FONT_SHADOW);
        UiStyleText(AddLine(FACTION, nullptr, 0, u"TxtFaction"), UI_FONT_FAINT, {}, FONT_SHADOW);
        UiStyleText(AddLine(DATE, nullptr, 0, u"TxtJoinDate"), UI_FONT_FAINT, {}, FONT_SHADOW);
        FrameApplyForm(frame, u"GuildAllianceMember");
    }

    void Set(FrameArg a) {
        enum : u32 { TEXT_JOINED = 566, TEXT_INVITED = 31678, TEXT_POINTS = 34456 };
        const auto& entry = a.Ref<const GuildAllianceEntry>();
        CtlTextSetText(Child(TITLE), GuildTitleText(GuCliGetGuildName(entry.guild), GuCliGetGuildTag(entry.guild)));
        CtlTextSetText(Child(FACTION),
                       TextEncodeIdArgs(TEXT_POINTS, {{TextNum1, GuCliGetGuildFaction(entry.guild).amount}}));
        CtlTextSetText(Child(DATE), TextEncodeIdArgs(entry.kind == GUILD_ALLY_INVITED ? TEXT_INVITED : TEXT_JOINED,
                                                     {{TextCoded1, GuildDateText(entry.date)}}));
        Show(DATE, entry.date);
        GuildShowTabard(Child(TABARD), entry.guild);
    }
    static constexpr UiMessage<CAlly> MESSAGES[] = {{ROW_SET, &CAlly::Set}};

private:
    enum : u32 { TITLE = UI_ROW_TEXT, TABARD, FACTION, DATE };
};
intptr_t AllyProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstanceOn<CAlly>(UiCtlRowProc, msg, a, b);
}

class CAlliance : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        AddList(LIST, CtlFrameListSelectProc);
        Add(TABARD, UiTabardViewProc, UI_TABARD_LARGE | UI_TABARD_FOLDS);
        AddButton(CANCEL, 509, SIZES);
        AddButton(REMOVE, 507, SIZES);
        AddButton(LEAVE, 565, SIZES);
        if (GuildIsInOwnHall())
            AddButton(LEAVE_HALL, GUILD_TEXT_LEAVE_HALL, SIZES);
        if (GuildMayTravel())
            AddButton(TRAVEL, 508, SIZES);
        const std::vector<UiRow> rows = Fill();
        for (const UiRow& row : rows)
            if (row.procedure == AllyProc && row.isShown)
                return CtlFrameListSelectItem(GetList(LIST), row.id);
    }
    void OnMeasure(const FrameMeasureMsg&) override {}
    void OnGetInsets(FrameRect& insets) override { insets = {4, 4, 4, 4}; }

    void OnMessage(u32 event, FrameArg a, FrameArg) {
        if (event == UI_MSG_GUILD_RESULT && a.Ref<const GuildResultMsg>().transaction == m_pending)
            m_pending = 0;
        Fill();
    }
    static constexpr UiMessage<CAlliance> MESSAGES[] = {
        UI_MSG_ALLIANCE_ADDED, UI_MSG_ALLIANCE_REMOVED, UI_MSG_ALLIANCE_CLEARED, UI_MSG_GUILD_RANK_CHANGED,
        UI_MSG_GUILD_RECORD_ADDED, UI_MSG_GUILD_RECORD_CHANGED, UI_MSG_GUILD_FACTION_CHANGED,
        UI_MSG_GUILD_LEVEL_CHANGED, UI_MSG_GUILD_INVITATION_ADDED, UI_MSG_GUILD_INVITATION_REMOVED,
        {UI_MSG_GUILD_RESULT, &CAlliance::OnMessage},
    };

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == LIST) {
            if (GuildNoteToggledGroup(notify, GuildContextGet().collapsedAllianceCategories))
                Fill();
            else if (UiListIsDoubleClick(notify))
                Send(IsShown(LEAVE_HALL) ? LEAVE_HALL : TRAVEL, CTL_BTN_CLICK);
            else if (notify.code == CTL_FRAME_LIST_NOTIFY_SELECTED || notify.code == CTL_FRAME_LIST_NOTIFY_DESELECTED)
                UpdateButtons();
        } else if (notify.childId == QUESTION && notify.code == DLG_MSG_NOTIFY_YES) {
            const u32 named = m_asked == GUILD_TX_LEAVE_ALLIANCE ? GuCliGetAllianceLeader() : m_askedGuild;
            if (GuCliGetAllianceKind(m_askedGuild) != GUILD_ALLY_NONE)
                m_pending = GuildTransactionStart(m_asked, NameOf(named), m_askedGuild);
            UpdateButtons();
        } else if (notify.code == CTL_BTN_NOTIFY_CLICK) {
            OnButton(notify.childId);
        }
    }

private:
    enum : u32 { LIST, TABARD, INVITATIONS, REMOVE, LEAVE, LEAVE_HALL, CANCEL, TRAVEL, QUESTION };

    u32 Selected() const { return UiListGetSelected(GetList(LIST)); }

    std::vector<UiRow> Fill() {
        constexpr struct { u32 kind, title; } groups[] = {
            {GUILD_ALLY_LEADING, 504}, {GUILD_ALLY_MEMBER, 505}, {GUILD_ALLY_INVITED, 506}};
        auto isOpen = [](u32 kind) { return !(GuildContextGet().collapsedAllianceCategories >> kind & 1); };
        std::map<u32, std::vector<GuildAllianceEntry>> byKind;
        for (u32 cursor = 0; const GuildAllianceEntry* entry = GuCliNextAllianceEntry(cursor);)
            byKind[entry->kind].push_back(*entry);

        std::vector<UiRow> rows;
        for (const auto& [kind, title] : groups) {
            const bool takesNames = kind == GUILD_ALLY_INVITED && !MsCliIsObserving();
            if (byKind[kind].empty() && !(takesNames && GuCliIsAllianceLeader()))
                continue;
            const u32 count = u32(byKind[kind].size());
            const char16_t* counted =
                TextEncodeIdArgs(GUILD_TEXT_COUNTED, {{TextCoded1, TextEncodeId(title)}, {TextNum1, count}});
            rows.push_back(UiGroupTitle(kind, count > 1 ? counted : TextEncodeId(title), isOpen(kind)));
            if (takesNames)
                rows.push_back({GuildInviteRowProc, GUILD_INVITE_ALLIANCE, isOpen(kind)});
            std::ranges::stable_sort(byKind[kind], {},
                                     [](auto& entry) { return std::u16string_view(NameOf(entry.guild)); });
            for (const GuildAllianceEntry& entry : byKind[kind])
                rows.push_back({AllyProc, entry.guild, isOpen(kind)});
        }
        const HFrame list = GetList(LIST);
        UiListSetRows(list, rows);
        for (const auto& [kind, entries] : byKind)
            for (const GuildAllianceEntry& entry : entries)
                FrameSendMessage(UiListFindRow(list, AllyProc, entry.guild), ROW_SET, &entry);

        if (!GuCliGetInvitationCount(GUILD_INVITE_ALLIANCE))
            Close(INVITATIONS);
        else if (!Child(INVITATIONS))
            Add(INVITATIONS, GuildInvitationListProc, 0, u32(GUILD_INVITE_ALLIANCE));
        GuildShowTabard(Child(TABARD), GuCliGetAllianceLeader());
        UpdateButtons();
        return rows;
    }

    void UpdateButtons() const {
        const u32 guild = Selected(), kind = guild ? GuCliGetAllianceKind(guild) : GUILD_ALLY_NONE;
        const bool isOwn = guild && guild == GuCliGetOwnGuildIndex(), isInvited = kind == GUILD_ALLY_INVITED;
        auto offer = [&](u32 id, bool isShown, bool isPossible = true) {
            Show(id, isShown);
            Enable(id, isShown && isPossible && guild && !m_pending);
        };
        offer(REMOVE, GuCliIsAllianceLeader() && !isOwn && !isInvited);
        offer(LEAVE, isOwn && GuCliGetOwnRank() == GUILD_RANK_LEADER, kind != GUILD_ALLY_LEADING);
        offer(LEAVE_HALL, isOwn);
        offer(CANCEL, GuCliIsAllianceLeader() && isInvited);
        offer(TRAVEL, !IsShown(LEAVE_HALL), !isInvited && GuCliGetGuildFeatureLevel(guild) >= GUILD_LEVEL_HALL);
        Rearrange();
    }

    void OnButton(u32 id) {
        auto confirm = [&](u32 transaction, u32 question) {
            m_asked = transaction;
            m_askedGuild = Selected();
            Ask(QUESTION, TextEncodeIdArgs(question, {{TextStr1, NameOf(m_askedGuild)}}));
        };
        switch (id) {
        case REMOVE: return confirm(GUILD_TX_REMOVE_GUILD, 612);
        case LEAVE: return confirm(GUILD_TX_LEAVE_ALLIANCE, 597);
        case CANCEL: return confirm(GUILD_TX_CANCEL_GUILD_INVITE, 1850);
        case LEAVE_HALL: return FrameBroadcastMessage(UI_MSG_TRAVEL_OTHER);
        case TRAVEL:
            if (const GuildKey* known = GuCliGetAllianceEntryLocation(Selected())) {
                const GuildKey hall = *known;
                FrameBroadcastMessage(UI_MSG_TRAVEL_GUILD_HALL, &hall);
            }
        }
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 invitationsHeight = 130, buttonWidth = 100, gap = 6;
        if (Child(INVITATIONS)) {
            placer.Place(Child(INVITATIONS), UiPlacer::STACK_WIDE, {MARGINS_HEIGHT_EXACT, 0, invitationsHeight});
            placer.AddGap(MARGINS_TOP, gap);
        }
        auto shown = [&](u32 id) { return IsShown(id) ? Child(id) : 0; };
        std::vector<HFrame> buttons = {shown(CANCEL), shown(REMOVE), shown(LEAVE), shown(LEAVE_HALL), shown(TRAVEL)};
        std::ranges::stable_partition(buttons, [](HFrame button) { return button != 0; });
        placer.PlaceButtons({buttons[0], buttons[1], buttons[2]}, buttonWidth);
        placer.AddGap(MARGINS_BOTTOM, gap);
        if (placer.Place(Child(TABARD), MARGINS_TOP | MARGINS_RIGHT | MARGINS_TAKE_WIDTH).width > 0)
            placer.AddGap(MARGINS_RIGHT, gap);
        placer.Place(Child(LIST), FILL);
    }

    u32 m_pending = 0;                              // a transaction
    u32 m_asked = 0, m_askedGuild = 0;
};

}  // namespace

intptr_t GuildAllianceProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CAlliance>(msg, a, b); }
