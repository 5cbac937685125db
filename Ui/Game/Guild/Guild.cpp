/*
 * Fills the guild window with a single child: tabbed pages under a guild summary for a guild
 * member, or just the invitation page for a player without a guild. CGuild chooses that child
 * again whenever a membership message arrives, and hands results to the pending transactions.
 * CNavigation keeps the selected tab in s_context, which outlives both frames, so a rebuilt or
 * reopened window returns to it. The free functions at the end give the pages the same titles,
 * dates, tabards, travel checks and collapsed groups.
 */
#include "Ui/Game/Guild/Guild.h"
#include "Base/Platform/OsTime.h"
#include "Engine/Controls/CtlPage.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstMission.h"
#include "Game/Const/ConstTime.h"
#include "Ui/Controls/UiCtlLabels.h"
#include "Ui/Controls/UiTabard.h"
#include "Ui/Game/Guild/GuildPages.h"
#include "Ui/Game/Guild/GuildTransaction.h"
#include "Ui/UiApi.h"
#include "Ui/UiCtl.h"
#include "Ui/UiGame.h"

namespace {

GuildContext s_context;

class CNavigation : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CNavigation::Refresh>(UI_MSG_GUILD_RECORD_ADDED, UI_MSG_GUILD_RECORD_CHANGED, UI_MSG_ALLIANCE_ADDED,
                                      UI_MSG_ALLIANCE_REMOVED, UI_MSG_GUILD_TOURNAMENT_POINTS,
                                      UI_MSG_GUILD_FACTION_CHANGED, UI_MSG_GUILD_LEVEL_CHANGED,
                                      UI_MSG_GUILD_LADDER_RANK, UI_MSG_GUILD_RATING, UI_MSG_GUILD_REFRESH),
        };
    }

    void OnCreate(FrameArg) override {
        const u32 selectedPage = s_context.selectedPage;    // adding pages changes s_context
        Add(TITLE, UiCtlHeadingProc, CTL_TEXT_SINGLE_LINE | CTL_TEXT_MIDDLE, {}, u"TxtGuild");
        const u32 travelLabel = GuildIsInOwnHall() ? GUILD_TEXT_LEAVE_HALL : GUILD_TEXT_TO_HALL;
        const HFrame travelButton = AddButton(TRAVEL, travelLabel, 0, u"BtnTravel");
        FrameSetPriority(travelButton, 1);
        UiIgnoreMouse(AddMarkup(STATUS, nullptr, 0, u"TxtStatus"));
        AddPages();
        // Has to follow AddPages, which creates the PAGES frame that receives this message.
        Send(PAGES, CTL_PAGE_SELECT, selectedPage);
        FrameApplyForm(frame, u"GuildNav");
        // Fills in the status text, which was created empty, and decides whether the travel button
        // starts enabled.
        Refresh();
    }

    // Runs after the delay set in Travel. It works out the button's state afresh instead of just
    // enabling it, as the map or the guild may have changed meanwhile.
    void OnTimer(const FrameTimerMsg&) override { Refresh(); }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(PAGES, CTL_PAGE_NOTIFY_CHANGED))
            s_context.selectedPage = notify.a.U32();
        else if (notify.Is(TRAVEL, CTL_BTN_NOTIFY_CLICK))
            Travel();
    }

private:
    enum : u32 { TITLE, STATUS, TRAVEL, PAGES };

    void AddPages() {
        enum : u32 { TEXT_ALLIANCE = 533, TEXT_INVITATIONS = 534, TEXT_ROSTER = 535, TEXT_STATUS = 536 };
        // A page's position is its key and also what s_context.selectedPage refers to: 0, the
        // default, opens the roster and 3 the alliance. Reordering the rows changes which tab a
        // remembered selection opens.
        constexpr struct { u32 label; FrameProc procedure; } pages[] = {
            {TEXT_ROSTER, GuildRosterProc},
            {TEXT_STATUS, GuildStatusProc},
            {TEXT_INVITATIONS, GuildInvitationsProc},
            {TEXT_ALLIANCE, GuildAllianceProc},
        };
        FrameCreate(frame, 0, PAGES, UiPageTabProc, {}, u"Pages");
        for (u32 key = 0; key < std::size(pages); ++key)
            CtlPageAdd(Child(PAGES), TextEncodeId(pages[key].label), 0, key, pages[key].procedure);
    }

    // Takes the player to the guild hall or, from there, back to the last outpost. The server doesn't report a refusal,
    // so the button is enabled again after a while.
    void Travel() const {
        constexpr f32 retrySeconds = 3;
        Enable(TRAVEL, false);
        FrameSetTimer(frame, 0, retrySeconds);
        const GuildKey hall = GuCliGetOwnHallLocation();
        if (GuildIsInOwnHall())
            NotifyWindows(UI_MSG_TRAVEL_OTHER);
        else
            NotifyWindows(UI_MSG_TRAVEL_GUILD_HALL, hall);
    }

    // Describes the guild, and enables the button if the player can travel to its hall.
    void Refresh() {
        const GuildRecord* found = GuCliFindGuild(GUILD_OWN);
        // Without a record for the player's guild, a default one stands in, so that the code below
        // needs no null checks.
        const GuildRecord guild = found ? *found : GuildRecord();
        Enable(TRAVEL, GuildCanTravel() && guild.featureLevel >= GUILD_LEVEL_HALL);
        CtlTextSetText(Child(TITLE), GuildFormatTitle(guild.name, guild.tag));
        CtlTextMlSetText(Child(STATUS), FormatSummary(guild));
    }
    static const char16_t* FormatSummary(const GuildRecord& guild) {
        enum : u32 { TEXT_SUMMARY = 31242, TEXT_NONE = 537 };
        const auto [faction, factionPoints] = GuCliGetAllianceFaction();
        const u32 region = UiApiGetRegionTextId(s32(guild.region));
        // Rank 0 means that there is no rank, and shows the same text as a missing faction.
        const char16_t* rank = guild.ladderRank ? TextEncodeNumber(guild.ladderRank) : TextEncodeId(TEXT_NONE);
        const u32 factionName = faction < GUILD_NO_FACTION ? ConstCharGetFactionName(faction) : TEXT_NONE;
        return TextEncodeIdArgs(TEXT_SUMMARY, {
                                                  {TextNum1, guild.rating},
                                                  {TextNum2, factionPoints},
                                                  {TextNum3, guild.tournamentPoints},
                                                  {TextEncoded1, TextEncodeId(region)},
                                                  {TextEncoded2, rank},
                                                  {TextEncoded3, TextEncodeId(factionName)},
                                              });
    }
};

class CGuild : public CUiPage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    static constexpr auto Messages() {
        return UiMessages{
            On<&CGuild::Build>(UI_MSG_GUILD_JOINED, UI_MSG_GUILD_LEFT, UI_MSG_GUILD_READY),
            On<&CGuild::OnResult>(UI_MSG_GUILD_RESULT),
        };
    }

    void OnCreate(FrameArg) override { Build(); }
    // Results reach the transactions through OnResult, so none could be completed this way once
    // the window is gone.
    void OnDestroy() override { GuildTransactionDiscardAll(); }
    void OnMeasure(const FrameMeasureMsg&) override {}
    void OnResult(const GuildResultMsg& result) { GuildTransactionComplete(result); }

private:
    enum : u32 { CONTENT };

    // Closes the old content first, so that joining or leaving a guild swaps the page. Until the
    // guild data is ready the window stays empty; UI_MSG_GUILD_READY then calls this again.
    void Build() {
        Close(CONTENT);
        if (GuCliIsDataReady())
            Add(CONTENT, GuCliGetOwnGuildIndex() ? UiCtlInstance<CNavigation> : GuildInvitationsProc);
    }
    void Arrange(UiPlacer& placer) override { placer.Place(Child(CONTENT), FILL); }
};

}  // namespace

intptr_t GuildProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CGuild>(msg, a, b); }

// Returns a reference, so that callers change the remembered state in place, as the alliance page
// does with its collapsed groups.
GuildContext& GuildContextGet() { return s_context; }
void GuildContextReset() { s_context = {}; }

// A guild hall map alone isn't enough: flag 4 of the player's own guild must also be unset.
bool GuildIsInOwnHall() { return MsCliGetMapType() == MAP_KIND_GUILD_HALL && !GuCliIsGuildFlag4Set(GUILD_OWN); }

// Refuses travel from maps of the beginners' world. While observing, the last unflagged map counts
// instead of the current one.
bool GuildCanTravel() {
    constexpr u32 beginnersWorld = 1;
    const u32 map = MsCliIsObserving() ? MsCliGetLastUnflaggedMapId() : MsCliGetMapId();
    // The range check comes first because an id from MAP_COUNT up has no entry to look up; such a
    // map doesn't prevent travel.
    return map >= MAP_COUNT || ConstMissionGet(map).world != beginnersWorld;
}

// A null or empty name gives the empty text, whatever the tag is. A null tag is replaced by an
// empty string.
const char16_t* GuildFormatTitle(const char16_t* name, const char16_t* tag) {
    constexpr u32 nameAndTag = 510;
    if (!name || !*name)
        return TextEncodeId(UI_TEXT_EMPTY);
    return TextEncodeIdArgs(nameAndTag, {{TextStr1, name}, {TextStr2, tag ? tag : u""}});
}

const char16_t* GuildFormatDate(u32 packedDate) {
    constexpr u32 format = 1;
    return ConstTimeFormatDate(format, OsTimeFromPackedDate(packedDate));
}

// Shows a guild's tabard. Hides the view if there is none.
void GuildShowTabard(HFrame view, u32 guild) {
    const UiTabard tabard = {0, guild ? GuCliGetGuildTabard(guild) : nullptr};
    // Passes the address of a local variable, so the view must not keep the pointer after the
    // call.
    if (tabard.design)
        FrameSendMessage(view, UI_TABARD_SET, &tabard);
    FrameShow(view, tabard.design);
}

// Returns false if no group was toggled. `collapsed` has one bit for each group.
bool GuildSaveToggledGroup(const FrameNotify& notify, u32& collapsed) {
    // Both are filled in by UiListIsGroupToggled and are only used if it returns true.
    u32 group;
    bool isOpen;
    if (!UiListIsGroupToggled(notify, group, isOpen))
        return false;
    // A set bit means closed. With `collapsed` at 0b001, closing group 2 gives 0b101, and opening
    // it again gives 0b001. The group number must be below 32 for the shift to be valid.
    if (isOpen)
        collapsed &= ~(1u << group);
    else
        collapsed |= 1u << group;
    return true;
}
