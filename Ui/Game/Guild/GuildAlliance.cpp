#include "Engine/Controls/DlgMsg.h"
#include "Engine/Graphics/FntColor.h"
#include "Game/Client/MsCli.h"
#include "Ui/Controls/UiTabard.h"
#include "Ui/Game/Guild/Guild.h"
#include "Ui/Game/Guild/GuildPages.h"
#include "Ui/Game/Guild/GuildTransaction.h"
#include "Ui/UiGame.h"

#include <map>

namespace {

const char16_t* GetGuildNameOrEmpty(u32 guild) {
    const char16_t* name = GuCliGetGuildName(guild);
    return name ? name : u"";
}

class CAlly : public CUiPage {
public:
    static constexpr UiBase BASE = {UiCtlRowProc};
    void OnCreate(FrameArg) override {
        FrameCreate(frame, 0, TABARD, UiTabardViewProc, {}, u"Tabard");
        UiStyleText(AddLine(TITLE, nullptr, 0, u"TxtTitle"), UI_FONT_LABEL, UI_COLOR_TEXT, FONT_SHADOW);
        UiStyleText(AddLine(FACTION, nullptr, 0, u"TxtFaction"), UI_FONT_FAINT, {}, FONT_SHADOW);
        UiStyleText(AddLine(DATE, nullptr, 0, u"TxtJoinDate"), UI_FONT_FAINT, {}, FONT_SHADOW);
        FrameApplyForm(frame, u"GuildAllianceMember");
    }

    void ShowEntry(const GuildAllianceEntry& entry) {
        enum : u32 { TEXT_JOINED = 566, TEXT_INVITED = 31678, TEXT_POINTS = 34456 };
        const u32 factionPoints = GuCliGetGuildFaction(entry.guild).amount;
        const u32 dateText = entry.kind == GUILD_ALLY_INVITED ? TEXT_INVITED : TEXT_JOINED;
        CtlTextSetText(Child(TITLE), GuildFormatTitle(GuCliGetGuildName(entry.guild), GuCliGetGuildTag(entry.guild)));
        CtlTextSetText(Child(FACTION), TextEncodeIdArgs(TEXT_POINTS, {{TextNum1, factionPoints}}));
        CtlTextSetText(Child(DATE), TextEncodeIdArgs(dateText, {{TextEncoded1, GuildFormatDate(entry.date)}}));
        Show(DATE, entry.date);
        GuildShowTabard(Child(TABARD), entry.guild);
    }

private:
    enum : u32 { TITLE = UI_ROW_TEXT, TABARD, FACTION, DATE };
};

class CAlliance : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CAlliance::OnResult>(UI_MSG_GUILD_RESULT),
            On<&CAlliance::OnAllianceChanged>(UI_MSG_ALLIANCE_ADDED, UI_MSG_ALLIANCE_REMOVED, UI_MSG_ALLIANCE_CLEARED,
                                              UI_MSG_GUILD_RANK_CHANGED, UI_MSG_GUILD_RECORD_ADDED,
                                              UI_MSG_GUILD_RECORD_CHANGED, UI_MSG_GUILD_FACTION_CHANGED,
                                              UI_MSG_GUILD_LEVEL_CHANGED, UI_MSG_GUILD_INVITATION_ADDED,
                                              UI_MSG_GUILD_INVITATION_REMOVED),
        };
    }

    void OnCreate(FrameArg) override {
        AddList(LIST, CtlFrameListSelectProc);
        Add(TABARD, UiTabardViewProc, UI_TABARD_LARGE | UI_TABARD_FOLDS);
        enum : u32 { TEXT_CANCEL = 509, TEXT_REMOVE = 507, TEXT_LEAVE = 565, TEXT_TRAVEL = 508 };
        AddButton(CANCEL, TEXT_CANCEL);
        AddButton(REMOVE, TEXT_REMOVE);
        AddButton(LEAVE, TEXT_LEAVE);
        if (GuildIsInOwnHall())
            AddButton(LEAVE_HALL, GUILD_TEXT_LEAVE_HALL);
        if (GuildCanTravel())
            AddButton(TRAVEL, TEXT_TRAVEL);
        SelectFirstVisibleGuild(UpdateList());
    }
    void OnMeasure(const FrameMeasureMsg&) override {}
    void OnGetInsets(FrameRect& insets) override { insets = {4, 4, 4, 4}; }

    void OnResult(const GuildResultMsg& result) {
        if (result.transaction == m_pendingTransaction)
            m_pendingTransaction = 0;
        UpdateList();
    }
    void OnAllianceChanged() { UpdateList(); }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == LIST)
            OnListNotify(notify);
        else if (notify.Is(QUESTION, DLG_MSG_NOTIFY_YES))
            SendConfirmedRequest();
        else if (notify.code == CTL_BTN_NOTIFY_CLICK)
            OnButton(notify.childId);
    }

private:
    enum : u32 { LIST, TABARD, INVITATIONS, REMOVE, LEAVE, LEAVE_HALL, CANCEL, TRAVEL, QUESTION };

    u32 GetSelectedGuild() const { return UiListGetSelected(GetList(LIST)); }

    void SelectFirstVisibleGuild(const std::vector<UiRow>& rows) const {
        for (const UiRow& row : rows) {
            if (row.procedure == UiCtlInstance<CAlly> && row.isShown) {
                CtlFrameListSelectItem(GetList(LIST), row.id);
                return;
            }
        }
    }

    // A double click on a guild travels there.
    void OnListNotify(const FrameNotify& notify) {
        if (GuildSaveToggledGroup(notify, GuildContextGet().collapsedAllianceCategories))
            UpdateList();
        else if (UiListIsDoubleClick(notify))
            Send(IsShown(LEAVE_HALL) ? LEAVE_HALL : TRAVEL, CTL_BTN_CLICK);
        else if (notify.code == CTL_FRAME_LIST_NOTIFY_SELECTED || notify.code == CTL_FRAME_LIST_NOTIFY_DESELECTED)
            UpdateButtons();
    }

    // Called when the player has answered the question with yes. The guild may have left the alliance since the
    // question appeared.
    void SendConfirmedRequest() {
        if (GuCliGetAllianceKind(m_questionGuild) != GUILD_ALLY_NONE) {
            // When the player's guild leaves an alliance, the message to the player names the alliance's leading guild.
            const bool isLeaving = m_questionTransaction == GUILD_TX_LEAVE_ALLIANCE;
            const u32 namedGuild = isLeaving ? GuCliGetAllianceLeader() : m_questionGuild;
            m_pendingTransaction =
                GuildTransactionStart(m_questionTransaction, GetGuildNameOrEmpty(namedGuild), m_questionGuild);
        }
        UpdateButtons();
    }

    using EntriesByKind = std::map<u32, std::vector<GuildAllianceEntry>>;

    static EntriesByKind GetEntriesByKind() {
        EntriesByKind entriesByKind;
        for (u32 cursor = 0; const GuildAllianceEntry* entry = GuCliNextAllianceEntry(cursor);)
            entriesByKind[entry->kind].push_back(*entry);
        return entriesByKind;
    }

    static bool IsExpanded(u32 kind) { return !(GuildContextGet().collapsedAllianceCategories >> kind & 1); }

    // Returns a group's title, which also says how many guilds there are if there is more than one.
    static const char16_t* FormatGroupTitle(u32 title, u32 guildCount) {
        if (guildCount <= 1)
            return TextEncodeId(title);
        return TextEncodeIdArgs(GUILD_TEXT_WITH_COUNT, {{TextEncoded1, TextEncodeId(title)}, {TextNum1, guildCount}});
    }

    // Adds the title and the rows of a group. An empty group is only visible if the player can invite guilds into it.
    // The entries are sorted by the guilds' names.
    static void AddGroup(std::vector<UiRow>& rows, u32 kind, u32 title, std::vector<GuildAllianceEntry>& entries) {
        const bool hasInviteRow = kind == GUILD_ALLY_INVITED && !MsCliIsObserving();
        const bool canInvite = hasInviteRow && GuCliIsAllianceLeader();
        if (entries.empty() && !canInvite)
            return;
        const bool isExpanded = IsExpanded(kind);
        rows.push_back(UiGroupTitle(kind, FormatGroupTitle(title, u32(entries.size())), isExpanded));
        if (hasInviteRow)
            rows.push_back({GuildInviteRowProc, GUILD_INVITE_ALLIANCE, isExpanded});    // or says why the player can't
        std::ranges::stable_sort(entries, {},
                                 [](auto& entry) { return std::u16string_view(GetGuildNameOrEmpty(entry.guild)); });
        for (const GuildAllianceEntry& entry : entries)
            rows.push_back({UiCtlInstance<CAlly>, entry.guild, isExpanded});
    }

    // Rebuilds the list, which has a group for each kind of entry, and updates everything else. Returns the new rows.
    std::vector<UiRow> UpdateList() {
        enum : u32 { TEXT_LEADING = 504, TEXT_MEMBERS = 505, TEXT_INVITED = 506 };
        EntriesByKind entriesByKind = GetEntriesByKind();
        std::vector<UiRow> rows;
        AddGroup(rows, GUILD_ALLY_LEADING, TEXT_LEADING, entriesByKind[GUILD_ALLY_LEADING]);
        AddGroup(rows, GUILD_ALLY_MEMBER, TEXT_MEMBERS, entriesByKind[GUILD_ALLY_MEMBER]);
        AddGroup(rows, GUILD_ALLY_INVITED, TEXT_INVITED, entriesByKind[GUILD_ALLY_INVITED]);
        const HFrame list = GetList(LIST);
        UiListSetRows(list, rows);
        for (const auto& [kind, entries] : entriesByKind)
            for (const GuildAllianceEntry& entry : entries)
                UiCall(UiListFindRow(list, UiCtlInstance<CAlly>, entry.guild), &CAlly::ShowEntry, entry);

        ShowInvitations();
        GuildShowTabard(Child(TABARD), GuCliGetAllianceLeader());
        UpdateButtons();
        return rows;
    }

    // Shows the list of invitations while there are any.
    void ShowInvitations() {
        if (!GuCliGetInvitationCount(GUILD_INVITE_ALLIANCE))
            Close(INVITATIONS);
        else if (!Child(INVITATIONS))
            Add(INVITATIONS, GuildInvitationListProc, 0, u32(GUILD_INVITE_ALLIANCE));
    }

    // Shows the buttons that suit the selected guild. None is enabled while a request is pending.
    void UpdateButtons() const {
        const u32 guild = GetSelectedGuild();
        const u32 kind = guild ? GuCliGetAllianceKind(guild) : GUILD_ALLY_NONE;
        const bool isOwnGuild = guild && guild == GuCliGetOwnGuildIndex();
        const bool isInvited = kind == GUILD_ALLY_INVITED;

        const bool showsRemove = GuCliIsAllianceLeader() && !isOwnGuild && !isInvited;
        UpdateButton(REMOVE, showsRemove);

        const bool showsLeave = isOwnGuild && GuCliGetOwnRank() == GUILD_RANK_LEADER;
        const bool canLeave = kind != GUILD_ALLY_LEADING;
        UpdateButton(LEAVE, showsLeave, canLeave);

        UpdateButton(LEAVE_HALL, isOwnGuild);

        const bool showsCancel = GuCliIsAllianceLeader() && isInvited;
        UpdateButton(CANCEL, showsCancel);

        // For the player's own guild, the button to leave the guild hall takes the place of the travel button.
        const bool canTravel = !isInvited && GuCliGetGuildFeatureLevel(guild) >= GUILD_LEVEL_HALL;
        UpdateButton(TRAVEL, !IsShown(LEAVE_HALL), canTravel);
        Rearrange();
    }
    void UpdateButton(u32 id, bool isShown, bool isAvailable = true) const {
        Show(id, isShown);
        Enable(id, isShown && isAvailable && GetSelectedGuild() && !m_pendingTransaction);
    }

    // Handles a click. Changes to the alliance have to be confirmed, but travelling doesn't.
    void OnButton(u32 id) {
        enum : u32 { ASK_LEAVE = 597, ASK_REMOVE = 612, ASK_CANCEL = 1850 };
        switch (id) {
        case REMOVE: return AskToConfirm(GUILD_TX_REMOVE_GUILD, ASK_REMOVE);
        case LEAVE: return AskToConfirm(GUILD_TX_LEAVE_ALLIANCE, ASK_LEAVE);
        case CANCEL: return AskToConfirm(GUILD_TX_CANCEL_GUILD_INVITE, ASK_CANCEL);
        case LEAVE_HALL: return NotifyWindows(UI_MSG_TRAVEL_OTHER);
        case TRAVEL: return TravelToSelectedGuild();
        }
    }

    // SendConfirmedRequest is called if the player agrees.
    void AskToConfirm(u32 transaction, u32 question) {
        m_questionTransaction = transaction;
        m_questionGuild = GetSelectedGuild();
        Ask(QUESTION, TextEncodeIdArgs(question, {{TextStr1, GetGuildNameOrEmpty(m_questionGuild)}}));
    }

    void TravelToSelectedGuild() const {
        const GuildKey* location = GuCliGetAllianceEntryLocation(GetSelectedGuild());
        if (!location)
            return;
        const GuildKey hall = *location;            // a copy, as the alliance may change while the message is handled
        NotifyWindows(UI_MSG_TRAVEL_GUILD_HALL, hall);
    }

    // Returns the visible buttons, from the right. There are never more than three; unused elements are 0.
    std::array<HFrame, 3> GetVisibleButtons() const {
        std::array<HFrame, 3> buttons = {};
        u32 count = 0;
        for (u32 id : {CANCEL, REMOVE, LEAVE, LEAVE_HALL, TRAVEL})
            if (IsShown(id) && count < buttons.size())
                buttons[count++] = Child(id);
        return buttons;
    }

    // Pending invitations are at the top, the tabard is on the right, and the buttons are at the bottom.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 invitationsHeight = 130, buttonWidth = 100, gap = 6;
        if (Child(INVITATIONS)) {
            placer.Place(Child(INVITATIONS), UiPlacer::STACK_WIDE, {MARGINS_HEIGHT_EXACT, 0, invitationsHeight});
            placer.AddGap(MARGINS_TOP, gap);
        }
        const auto [right, middle, left] = GetVisibleButtons();
        placer.PlaceButtons({right, middle, left}, buttonWidth);
        placer.AddGap(MARGINS_BOTTOM, gap);
        const FrameSize tabardSize = placer.Place(Child(TABARD), MARGINS_TOP | MARGINS_RIGHT | MARGINS_TAKE_WIDTH);
        if (tabardSize.width > 0)
            placer.AddGap(MARGINS_RIGHT, gap);
        placer.Place(Child(LIST), FILL);
    }

    u32 m_pendingTransaction = 0;                   // whose answer is missing; 0: none
    u32 m_questionTransaction = 0, m_questionGuild = 0;     // what the open question is about
};

}  // namespace

intptr_t GuildAllianceProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CAlliance>(msg, a, b); }
