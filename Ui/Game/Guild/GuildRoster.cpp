#include "Engine/Controls/DlgMsg.h"
#include "Engine/Frame/FrTip.h"
#include "Engine/Graphics/FntColor.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstTime.h"
#include "Ui/Controls/UiCtlDropMenu.h"
#include "Ui/Controls/UiCtlLabels.h"
#include "Ui/Controls/UiMenuFace.h"
#include "Ui/Controls/UiTabard.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Game/Guild/Guild.h"
#include "Ui/Game/Guild/GuildPages.h"
#include "Ui/Game/Guild/GuildTransaction.h"
#include "Ui/Game/Vendor/VnItem.h"
#include "Ui/UiSkin.h"

#include <map>

namespace {

using Name = std::u16string_view;

bool IsOnline(const GuildMember& member) { return member.status != FRIEND_OFFLINE; }
bool IsPlayer(const GuildMember& member) {
    return GuCliGetPlayerName() && Name(member.displayName) == GuCliGetPlayerName();
}

const char16_t* GetStatusText(const GuildMember& member) {
    constexpr u32 texts[] = {493, 494, 492, 491};
    return TextEncodeId(member.status < std::size(texts) ? texts[member.status] : UI_TEXT_EMPTY);
}

u32 GetSecondsOffline(const GuildMember& member) {
    const u64 seconds = (TimeGetMs() - member.receivedMs) / 1000 + u64(member.minutesOffline) * 60;
    return member.minutesOffline ? u32(std::min<u64>(seconds, ~0u)) : 0;
}

// Sorts a group: online members first, then the others by how long they have been offline (rounded, as displayed), and
// last those for whom that is unknown.
auto GetSortKey(const GuildMember& member) {
    TimeUnit unit = {};
    u32 count = 0;
    if (!IsOnline(member))
        TimeSplitDuration(GetSecondsOffline(member), &unit, &count);
    return std::tuple(!IsOnline(member), !IsOnline(member) && !member.minutesOffline, unit, count,
                      Name(member.displayName));
}

// The tooltip of a member's row. Create parameter: the address of the member's id.
class CDetail : public CUiPage {
public:
    static constexpr UiBase BASE = {UiCtlTipProc};
    static constexpr auto Messages() { return UiMessages{On<&CDetail::Refresh>(UI_MSG_GUILD_MEMBER_CHANGED)}; }

    void OnCreate(FrameArg param) override {
        m_id = param.Ref<const u32>();
        Add(HEADING, UiCtlHeadingProc);
        for (u32 id = ACCOUNT; id < LINES; ++id)
            AddText(id, nullptr);
        UiIgnoreMouse(frame);
        Refresh();
    }
    void OnTimer(const FrameTimerMsg&) override { Refresh(); }

private:
    enum : u32 { HEADING, ACCOUNT, DATE, INVITER, TITLE, STATUS, LINES };

    // Updates the lines, and hides those that have no content.
    void Refresh() {
        constexpr f32 refreshSeconds = 30;
        const GuildMember* member = GuCliFindMember(m_id);
        if (!member)
            return;
        SetLine(HEADING, TextEncodePlain(member->displayName));
        SetLine(ACCOUNT, FormatAccount(*member));
        SetLine(DATE, FormatDate(*member));
        SetLine(INVITER, FormatInviter(*member));
        const bool isMember = member->rank >= GUILD_RANK_MEMBER;
        const bool hasTitle = *member->title;
        SetLine(TITLE, isMember && hasTitle ? member->title : nullptr);
        SetLine(STATUS, isMember ? FormatStatus(*member) : nullptr);
        FrameSetTimer(frame, 0, refreshSeconds);
    }
    void SetLine(u32 id, const char16_t* textOrNull) const {
        if (textOrNull)
            CtlTextSetText(Child(id), textOrNull);
        Show(id, textOrNull);
    }

    // Returns the name that identifies the member, or null if the character being played has the same name.
    static const char16_t* FormatAccount(const GuildMember& member) {
        constexpr u32 textAccount = 559;
        const bool hasOtherName = Name(member.name) != member.displayName;
        return hasOtherName ? TextEncodeIdArgs(textAccount, {{TextStr1, member.name}}) : nullptr;
    }
    static const char16_t* FormatDate(const GuildMember& member) {
        enum : u32 { TEXT_INVITED_ON = 553, TEXT_JOINED_ON = 554 };
        const u32 text = member.rank >= GUILD_RANK_MEMBER ? TEXT_JOINED_ON : TEXT_INVITED_ON;
        return TextEncodeIdArgs(text, {{TextEncoded1, GuildFormatDate(member.joined)}});
    }
    static const char16_t* FormatInviter(const GuildMember& member) {
        constexpr u32 textInvitedBy = 555;
        return *member.inviter ? TextEncodeIdArgs(textInvitedBy, {{TextStr1, member.inviter}}) : nullptr;
    }
    static const char16_t* FormatStatus(const GuildMember& member) {
        enum : u32 { TEXT_STATUS = 557, TEXT_STATUS_SINCE = 38395 };
        const char16_t* duration = ConstTimeFormatDurationUnit(GetSecondsOffline(member));
        return TextEncodeIdArgs(member.minutesOffline ? TEXT_STATUS_SINCE : TEXT_STATUS,
                                {{TextEncoded1, GetStatusText(member)}, {TextEncoded2, duration}});
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 lineGap = 2;
        for (u32 id = HEADING; id < LINES; ++id) {
            placer.Place(Child(id), UiPlacer::STACK);
            if (id == ACCOUNT)
                placer.AddGap(MARGINS_TOP, FontHeight() / 2);
            else if (IsShown(id))
                placer.AddGap(MARGINS_TOP, lineGap);
        }
    }

    u32 m_id = 0;
};

// Commands in the menu of a member's row. Their ids are GuildTransactionKinds, or WHISPER. The label and the question
// are text ids.
constexpr u32 WHISPER = GUILD_TX_END;
struct Command {
    u32 id, label;
    u32 question = 0;                               // 0: disabled, except for WHISPER
};

// Returns true if the player leads an alliance that has other guilds in it.
bool HasAlliesToLead() {
    if (!GuCliIsAllianceLeader())
        return false;
    for (u32 cursor = 0; const GuildAllianceEntry* ally = GuCliNextAllianceEntry(cursor);)
        if (ally->guild != GuCliGetOwnGuildIndex())
            return true;
    return false;
}

// Returns the commands in the player's own row: to leave the guild or, for the leader, to disband it. The leader can
// only do that when no other members or allies are left. Otherwise, the command is disabled (it has no question), and
// its label says why.
std::vector<Command> GetOwnCommands() {
    enum : u32 { TEXT_LEAVE = 564, TEXT_DISBAND = 567, TEXT_HAS_MEMBERS = 641, TEXT_HAS_ALLIES = 1852 };
    enum : u32 { ASK_LEAVE = 614, ASK_DISBAND = 640 };
    const u32 rank = GuCliGetOwnRank();
    if (rank < GUILD_RANK_MEMBER)
        return {};
    if (rank < GUILD_RANK_LEADER)
        return {{GUILD_TX_LEAVE, TEXT_LEAVE, ASK_LEAVE}};
    if (HasAlliesToLead())
        return {{GUILD_TX_LEAVE_AS_LEADER, TEXT_HAS_ALLIES}};
    if (GuCliCountFullMembers() > 1)
        return {{GUILD_TX_LEAVE_AS_LEADER, TEXT_HAS_MEMBERS}};
    return {{GUILD_TX_LEAVE_AS_LEADER, TEXT_DISBAND, ASK_DISBAND}};
}

void AddOfficerCommands(std::vector<Command>& commands, u32 ownRank, u32 rank) {
    enum : u32 {
        TEXT_CANCEL_INVITATION = 548, TEXT_KICK = 562, TEXT_REMOVE_GUEST = 563, TEXT_PROMOTE = 568,
        ASK_REMOVE_GUEST = 611, ASK_KICK = 613, ASK_PROMOTE = 615, ASK_CANCEL_INVITATION = 616,
    };
    if (rank == GUILD_RANK_INVITED)
        commands.push_back({GUILD_TX_CANCEL_MEMBER_INVITE, TEXT_CANCEL_INVITATION, ASK_CANCEL_INVITATION});
    if (rank == GUILD_RANK_MEMBER)
        commands.push_back({GUILD_TX_PROMOTE, TEXT_PROMOTE, ASK_PROMOTE});
    if (rank == GUILD_RANK_GUEST)
        commands.push_back({GUILD_TX_REMOVE_GUEST, TEXT_REMOVE_GUEST, ASK_REMOVE_GUEST});
    if (rank >= GUILD_RANK_MEMBER && rank < ownRank)
        commands.push_back({GUILD_TX_KICK, TEXT_KICK, ASK_KICK});
}
void AddLeaderCommands(std::vector<Command>& commands, u32 rank) {
    enum : u32 { TEXT_DEMOTE = 560, TEXT_MAKE_LEADER = 561, ASK_DEMOTE = 608, ASK_MAKE_LEADER = 609 };
    if (rank >= GUILD_RANK_MEMBER)
        commands.push_back({GUILD_TX_MAKE_LEADER, TEXT_MAKE_LEADER, ASK_MAKE_LEADER});
    if (rank == GUILD_RANK_OFFICER)
        commands.push_back({GUILD_TX_DEMOTE, TEXT_DEMOTE, ASK_DEMOTE});
}

// Returns the commands that the player's rank allows for a member.
std::vector<Command> GetCommands(const GuildMember& member) {
    constexpr u32 textWhisper = 443;
    if (IsPlayer(member))
        return GetOwnCommands();
    std::vector<Command> commands;
    if (IsOnline(member))
        commands.push_back({WHISPER, textWhisper});
    const u32 ownRank = GuCliGetOwnRank();
    if (ownRank >= GUILD_RANK_OFFICER)
        AddOfficerCommands(commands, ownRank, member.rank);
    if (ownRank == GUILD_RANK_LEADER)
        AddLeaderCommands(commands, member.rank);
    return commands;
}

// A member's row. Create parameter: the member's id.
class CMember : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        m_memberId = param.U32();
        const UiDropMenuButton button = {UiRowMenuButtonProc};
        Add(MENU, UiCtlDropMenuProc, 0, &button);
        for (u32 id : {NAME, STATUS})
            UiStyleText(AddLine(id, nullptr), UI_FONT_BODY, {}, FONT_SHADOW);
        FrameSetTooltip(frame, 0, UiCtlInstance<CDetail>, &m_memberId, sizeof m_memberId);
        Refresh();
    }
    void OnGetInsets(FrameRect& insets) override { insets = {GUILD_INDENT, 2, 4, 2}; }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        constexpr f32 menuHeight = 16;
        *measure.size = {measure.width, std::max(FrameGetFontHeight(Child(NAME)), menuHeight)};
    }
    void OnLayout(const FramePlacedMsg& placed) override { VnItemPlaceTooltip(frame, placed); }
    void OnMouseDown(const FrameMouseMsg& press) override {
        if (press.button == EvtButtonLeft && press.doubleClick)
            Whisper();
    }

    void Refresh() {
        const GuildMember* member = GuCliFindMember(m_memberId);
        if (!member)
            return;
        const bool showsTime = !IsOnline(*member) && member->minutesOffline;
        const char16_t* status =
            showsTime ? ConstTimeFormatDurationUnit(GetSecondsOffline(*member)) : GetStatusText(*member);
        CtlTextSetText(Child(NAME), TextEncodePlain(member->displayName));
        CtlTextSetText(Child(STATUS), status);
        for (u32 id : {NAME, STATUS})
            CtlTextSetColor(Child(id), IsOnline(*member) ? UI_COLOR_SELECTED : UI_COLOR_GREY);
        Show(STATUS, member->rank != GUILD_RANK_INVITED);
        Enable(MENU, !GetCommands(*member).empty());
    }

    void OnChildNotify(const FrameNotify& notify) override {
        const GuildMember* member = GuCliFindMember(m_memberId);
        if (!member)
            return;
        if (notify.Is(QUESTION, DLG_MSG_NOTIFY_YES))
            SendConfirmedRequest(*member);
        else if (notify.Is(MENU, UI_MENU_NOTIFY_FILL))
            FillMenu(*member);
        else if (notify.Is(MENU, UI_MENU_NOTIFY_CHOSEN))
            RunCommand(*member, notify.a.U32());
    }

private:
    enum : u32 { MENU, NAME, STATUS, QUESTION };

    // Inserts the member's name into a string, or the guild's name if the member is the player.
    static const char16_t* InsertName(const GuildMember& member, u32 text) {
        const char16_t* name = IsPlayer(member) ? GuCliGetGuildName(GUILD_OWN) : member.displayName;
        return TextEncodeIdArgs(text, {{TextStr1, name ? name : u""}});
    }

    void Whisper() const {
        const GuildMember* member = GuCliFindMember(m_memberId);
        if (member && IsOnline(*member))
            NotifyWindows(UI_MSG_WHISPER_TO, member->displayName);
    }

    void FillMenu(const GuildMember& member) const {
        const std::vector<Command> commands = GetCommands(member);
        for (const Command& command : commands) {
            const UiDropMenuItem item = {command.id, InsertName(member, command.label)};
            const bool isEnabled = command.question || command.id == WHISPER;
            Send(MENU, isEnabled ? UI_MENU_ADD : UI_MENU_ADD_DISABLED, &item);
            if (command.id == WHISPER && commands.size() > 1)
                Send(MENU, UI_MENU_ADD_SEPARATOR);
        }
    }

    // Whispers immediately, or asks the player to confirm any other command. The member's rank may have changed since
    // the menu was opened.
    void RunCommand(const GuildMember& member, u32 id) {
        if (id == WHISPER)
            return Whisper();
        for (const Command& command : GetCommands(member)) {
            if (command.id == id && command.question) {
                m_questionCommand = id;
                Ask(QUESTION, InsertName(member, command.question));
            }
        }
    }

    // Called when the player has confirmed the command. It may no longer be possible: a player who has become the
    // leader since the question "Leave the guild?" appeared would disband the guild. The message about the result names
    // the member or, if the player leaves, the guild.
    void SendConfirmedRequest(const GuildMember& member) const {
        const std::vector<Command> commands = GetCommands(member);
        const auto command = std::ranges::find(commands, m_questionCommand, &Command::id);
        if (command == commands.end() || !command->question)
            return;
        const bool isLeaving = m_questionCommand == GUILD_TX_LEAVE || m_questionCommand == GUILD_TX_LEAVE_AS_LEADER;
        GuildTransactionStart(m_questionCommand, isLeaving ? GuCliGetGuildName(GUILD_OWN) : member.name);
    }

    // The menu and the name are on the left, and the status is on the right.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 statusWidth = 100;
        placer.Place(Child(MENU), UiPlacer::ROW);
        placer.AddGap(MARGINS_LEFT, 4);
        placer.Place(Child(STATUS), ROW_RIGHT, {MARGINS_WIDTH_EXACT, statusWidth});
        placer.AddGap(MARGINS_RIGHT, 8);
        placer.Place(Child(NAME), ROW_REST);
    }

    u32 m_memberId = 0, m_questionCommand = 0;
};

constexpr u32 INVITES_NOBODY = GUILD_INVITE_KINDS;
constexpr struct Group {
    u32 rank, title;
    u32 invites = INVITES_NOBODY;                   // the GuildInviteKind that can be sent here
} GROUPS[] = {
    {GUILD_RANK_LEADER, 36697},
    {GUILD_RANK_OFFICER, 36699},
    {GUILD_RANK_MEMBER, 36696},
    {GUILD_RANK_INVITED, 35881, GUILD_INVITE_MEMBER},
    {GUILD_RANK_GUEST, 36692, GUILD_INVITE_GUEST},
};
using Members = std::vector<const GuildMember*>;

const char16_t* FormatGroupTitle(const Group& group, const Members& members) {
    constexpr u32 textOnlineAndTotal = 35880;
    const u32 count = u32(members.size());
    if (group.rank == GUILD_RANK_LEADER || !count)
        return TextEncodeId(group.title);
    const TextArg title = {TextEncoded1, TextEncodeId(group.title)};
    if (group.rank == GUILD_RANK_INVITED)
        return TextEncodeIdArgs(GUILD_TEXT_WITH_COUNT, {title, {TextNum1, count}});
    const auto isOnline = [](const GuildMember* member) { return IsOnline(*member); };
    const u32 onlineCount = u32(std::ranges::count_if(members, isOnline));
    return TextEncodeIdArgs(textOnlineAndTotal, {title, {TextNum1, onlineCount}, {TextNum2, count}});
}

class CRoster : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CRoster::OnMemberChanged>(UI_MSG_GUILD_MEMBER_CHANGED),
            On<&CRoster::UpdateRows>(UI_MSG_GUILD_MEMBER_ADDED, UI_MSG_GUILD_MEMBER_REMOVED),
            On<&CRoster::Refresh>(UI_MSG_GUILD_RANK_CHANGED, UI_MSG_GUILD_RECORD_ADDED, UI_MSG_GUILD_LEVEL_CHANGED,
                                  UI_MSG_GUILD_RECORD_CHANGED),
        };
    }

    void OnCreate(FrameArg) override {
        AddList(LIST, CtlFrameListProc, 0, u"Members");
        FrameCreate(frame, UI_TABARD_LARGE | UI_TABARD_FOLDS, TABARD, UiTabardViewProc, {}, u"Tabard");
        FrameApplyForm(frame, u"GuildRoster");
        Refresh();
    }
    void OnTimer(const FrameTimerMsg&) override { Refresh(); }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == LIST && GuildSaveToggledGroup(notify, GuildContextGet().collapsedMemberCategories))
            Refresh();
    }

private:
    enum : u32 { LIST, TABARD };

    static bool IsExpanded(const Group& group) {
        return !(GuildContextGet().collapsedMemberCategories >> group.rank & 1);
    }

    void Refresh() {
        constexpr f32 refreshSeconds = 60;          // updates the times since members were online
        CtlForEachChild(GetList(LIST), [](HFrame row) { UiCall(row, &CMember::Refresh); });
        UpdateRows();
        GuildShowTabard(Child(TABARD), GuCliGetOwnGuildIndex());
        FrameSetTimer(frame, 0, refreshSeconds);
    }

    // Only refreshes the row of the member that has changed, because there may be a thousand rows. The content of the
    // others stays the same, but their order may change.
    void OnMemberChanged(const GuildMemberMsg& event) {
        UiCall(UiListFindRow(GetList(LIST), UiCtlInstance<CMember>, event.member->id), &CMember::Refresh);
        UpdateRows();
    }

    // Rebuilds the list, which has a group for each rank.
    void UpdateRows() {
        std::map<u32, Members> membersByRank;
        for (u32 cursor = 0; const GuildMember* member = GuCliNextMember(cursor);)
            membersByRank[member->rank].push_back(member);
        std::vector<UiRow> rows;
        for (const Group& group : GROUPS)
            AddGroup(rows, group, membersByRank[group.rank]);
        UiListSetRows(GetList(LIST), rows);
    }

    // Adds the title and the rows of a group. Without members, a group is only visible if the player can invite some.
    static void AddGroup(std::vector<UiRow>& rows, const Group& group, Members& members) {
        const bool hasInviteRow = group.invites != INVITES_NOBODY && !MsCliIsObserving();
        const bool canInvite = hasInviteRow && GuCliGetOwnRank() >= GUILD_RANK_OFFICER;
        if (members.empty() && !canInvite)
            return;
        rows.push_back(UiGroupTitle(group.rank, FormatGroupTitle(group, members), IsExpanded(group)));
        if (hasInviteRow)
            rows.push_back({GuildInviteRowProc, group.invites, IsExpanded(group)});     // or says why the player can't
        std::ranges::stable_sort(members, {}, [](const GuildMember* member) { return GetSortKey(*member); });
        for (const GuildMember* member : members)
            rows.push_back({UiCtlInstance<CMember>, member->id, IsExpanded(group)});
    }
};

}  // namespace

intptr_t GuildRosterProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CRoster>(msg, a, b); }
