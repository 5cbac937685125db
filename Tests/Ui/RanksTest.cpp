/*
 * Drives the client through clicks, key presses and server messages, and compares the text of what
 * it then requests with tables of expected strings. The fixture Ranks enters a world while the
 * server still answers, then silences it, so the state a command is tried in changes through
 * messages that the tests send themselves. GuildRanks and PartyRanks build on it with helpers that
 * set a guild rank or a party role, reopen windows and use their controls, and further fixtures
 * move the player to other maps. A typical test sends the rank or role, opens the window, uses a
 * button and takes the requests. Taking also discards them, so leftovers of a setup step have to
 * be taken before the step that is compared.
 */
#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlMsg.h"
#include "Engine/Controls/CtlPage.h"
#include "Engine/Frame/FrInput.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/ChCliSkill.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCli.h"
#include "Game/Const/ConstKey.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerHero.h"
#include "Practice/ServerSocial.h"
#include "Practice/ServerWorld.h"
#include "Practice/World.h"
#include "Tests/Ui/Game/Followers.h"
#include "Tests/Ui/Game/Guilds.h"
#include "Tests/Ui/Player.h"
#include "Ui/Controls/UiCtlDropMenu.h"
#include "Ui/Game/Agent/GmCommander.h"
#include "Ui/Game/Chat/GmChat.h"
#include "Ui/Game/Compass/Compass.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/GmContext.h"
#include "Ui/Game/GmStartMenu.h"
#include "Ui/Game/GmView.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/Guild/Guild.h"
#include "Ui/Game/Map/GmMapHelpers.h"
#include "Ui/Game/Party/PtUtil.h"
#include "Ui/Game/Skill/GmSkBar.h"
#include "Ui/Game/Template/TemplatesHelpers.h"
#include "Ui/Game/Vendor/VnFrame.h"

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <regex>

// Which commands the client offers to whom, and what each of them requests: for each rank in a guild, for the leader
// and the members of a party, and for observers.
//
// To test another command, add a row to the table for its window. `use` does what the player does, and returns what the
// client requests. Most tables then expect a result for each rank or role: the request, HIDDEN or DISABLED.

namespace {

// The results of commands that can't be used
const std::string HIDDEN = "hidden", DISABLED = "disabled";

// A player whose requests the server doesn't answer, so that all commands can be tried in the same situation.
class Ranks : public testing::Test, protected Player {
protected:
    // Entering the world needs a server that answers, so the flag is set after EnterWorld. The
    // requests made while loading are then dropped, and the first command of a test starts with
    // nothing pending.
    explicit Ranks(u32 map = SERVER_TOWN)
        : Player(0, {.answer = [this](ServerLink& link, const u32*) {
                     // Messages on links of another kind are still answered, so only the game
                     // server falls silent.
                     return link.Kind() == ServerKind::Game && m_isServerSilent;
                 }}) {
        EnterWorld(map);
        m_isServerSilent = true;
        TakeAllSent();
    }

    // Calls the function for the frame and everything in it.
    static void ForEachFrame(HFrame frame, const std::function<void(HFrame)>& function) {
        // The frame itself is passed before its children, so FindFrames can return the root as
        // well, and lists a parent ahead of what it contains.
        function(frame);
        CtlForEachChild(frame, [&](HFrame child) { ForEachFrame(child, function); });
    }

    // Returns the visible frames in a window or a part of it that have this procedure.
    std::vector<HFrame> FindFrames(HFrame parent, FrameProc procedure) {
        std::vector<HFrame> found;
        // Frame functions are called inside net.Do or Query in these tests, and the search follows
        // that. The result is empty if nothing matches, which callers such as reportReady test
        // for.
        net.Do([&] {
            ForEachFrame(parent, [&](HFrame frame) {
                if (FrameHasProc(frame, procedure) && FrameIsVisible(frame))
                    found.push_back(frame);
            });
        });
        return found;
    }

    // Returns the text that is drawn in a frame.
    std::string GetLabel(HFrame frame) {
        // Works from what is drawn instead of from the control, so it yields the text that a
        // player would read. The result is empty if no text has its centre in the frame.
        const Vec2 centre = GetCentre(frame);
        const FrameSize size = GetGeometry(frame).size;
        std::string label;
        for (const std::string& line : GetDrawnLines()) {
            f32 left = 0, bottom = 0, right = 0, top = 0;
            const size_t quote = line.find('"');
            // A drawn text is a line with four numbers followed by the text in quotes, such as 10
            // 20 50 40 "Close". Lines without a quote, or without four numbers at the start, are
            // skipped.
            if (quote == line.npos || std::sscanf(line.c_str(), "%f %f %f %f", &left, &bottom, &right, &top) != 4)
                continue;
            // Compares centres, because a text can be wider than its frame. A text from 10 to 50
            // has its centre at 30, so a frame with centre 45 and width 40 contains it: the
            // distance 15 is less than 20.
            const bool isInside = std::abs((left + right) / 2 - centre.x) < size.width / 2 &&
                                  std::abs((bottom + top) / 2 - centre.y) < size.height / 2;
            // There is no early exit, so the text that is drawn last wins if several have their
            // centre in the frame. Searching for the closing quote from the end keeps quotes
            // within the text.
            if (isInside)
                label = line.substr(quote + 1, line.rfind('"') - quote - 1);
        }
        return label;
    }

    // Returns what the client has requested, without the keys of guilds.
    virtual std::string TakeRequests() { return std::regex_replace(TakeAllSent(), std::regex("<[^>]*>"), "<key>"); }

    using Player::Click;
    // The using-declaration above keeps the inherited overloads, such as the one for a text, which
    // this one would otherwise hide. Time passes before the click so that consecutive clicks are
    // apart for the client.
    void Click(Vec2 position) {
        net.AdvanceTime(500);
        net.Window().Click(position.x, position.y);
        net.Window().Run();
    }

    // Clicks the button, and confirms that if necessary. Returns what the client has requested.
    std::string Use(HFrame button) {
        // A frame that doesn't exist counts as hidden, so callers can pass what FindFrame or
        // FindInParty returns without a check of their own.
        if (!button || !Query([=] { return FrameIsVisible(button); }))
            return HIDDEN;
        // Read before the click, because the click can change the button or close its window. A
        // disabled button is clicked nevertheless, to show that it really requests nothing.
        const bool isEnabled = Query([=] { return FrameIsEnabledInTree(button); });
        Click(GetCentre(button));
        if (IsDrawn("\"Yes\""))
            Click("\"Yes\"");
        // The requests are taken first and refused afterwards, so whatever the refusal causes
        // isn't part of the result.
        const std::string requests = TakeRequests();
        RefuseRequests();
        // An enabled button that requests nothing gives an empty string, and a disabled one gives
        // "disabled". If a disabled button did send something, the request would follow that word
        // and the comparison would fail.
        return (isEnabled ? "" : DISABLED) + requests;
    }
    // Clicks the text. Returns what the client has requested.
    std::string Use(const std::string& text) {
        // Unlike the overload for a frame, this one doesn't notice whether the control is enabled,
        // so it can't return DISABLED. It also neither confirms a question nor refuses the
        // requests.
        if (!IsDrawn(text))
            return HIDDEN;
        Click(text);
        return TakeRequests();
    }
    // Uses each button that is a direct child of the frame, and returns a line for each with what the client requests.
    // Leaves out those that request nothing, such as "Close". `open` is called before each button: it opens the window
    // again, so that the previous button has no influence.
    std::string UseButtons(const std::function<HFrame()>& open) {
        // Looks only at direct children, so `open` has to return the frame that holds the buttons,
        // which can be a page deep inside the window.
        const auto findButtons = [&] {
            const HFrame parent = open();
            std::vector<HFrame> buttons;
            net.Do([&] {
                CtlForEachChild(parent, [&](HFrame child) {
                    if (FrameHasProc(child, CtlBtnProc) && FrameIsVisible(child))
                        buttons.push_back(child);
                });
            });
            return buttons;
        };
        std::string lines;
        // The handles from this first search aren't used again, as reopening the window makes them
        // stale. With three buttons, `open` runs four times: once for the count, then before each
        // button. The window must offer as many buttons each time, or at() throws.
        const size_t count = findButtons().size();
        for (size_t i = 0; i < count; ++i) {
            const HFrame button = findButtons().at(i);
            // The label is read before the button is used, as the text may be gone after the
            // click. Declarations in one statement are evaluated from left to right, so this order
            // holds.
            const std::string label = GetLabel(button), result = Use(button);
            // The result of a disabled button is "disabled", not empty, so it gets a line too.
            // What is left out are enabled buttons without a request.
            if (!result.empty())
                lines += label + ": " + result + "\n";
        }
        return lines;
    }

    // Lets the client send the same request again.
    void RefuseRequests() {
        // Use calls this after clicking a button. Tests that click a text have to call it
        // themselves if the next step repeats a request.
        constexpr u32 withoutMessage = 0;
        Receive(MSG_PARTY_CANNOT_ENTER, withoutMessage);
    }

    // Switched off for steps that need replies, such as adding a hero or travelling to another
    // map, and on again before commands are compared.
    void SetServerSilent(bool isSilent) { m_isServerSilent = isSilent; }

    // Plays the messages with which the server starts an instance for an observer, and then waits
    // for the world. The callers let the server answer beforehand, since loading takes requests of
    // the client as well. A failed assertion leaves only this function, not the test that called
    // it.
    void Observe() {
        Receive(MSG_INSTANCE, SERVER_PLAYER, SERVER_MEADOW, MS_COMBAT, 0, 0, true);
        Receive(MSG_LOAD_MAP, WORLD_MAP, 0.0f, 0.0f, 0, 0, 0);
        ASSERT_TRUE(WaitForWorld());
    }

private:
    // Atomic because the test writes it while the callback that is passed to Player can read it on
    // another thread.
    std::atomic<bool> m_isServerSilent = false;
};

// Continues after the inserted text, so a replacement that contains `part` isn't replaced again.
// `part` must not be empty: the search would then succeed at every position, and the loop wouldn't
// end.
std::string Replace(std::string text, const std::string& part, const std::string& replacement) {
    for (size_t position = 0; (position = text.find(part, position)) != text.npos; position += replacement.size())
        text.replace(position, part.size(), replacement);
    return text;
}

// Commands in the guild window act on what the window shows, so the helpers open a page, find a
// row or a button by its text, and use it.
class GuildRanks : public Ranks {
protected:
    // The values go to the client as the selected page and as the argument of CTL_PAGE_GET, so
    // they have to follow the order of its pages.
    enum Page : u32 { MEMBERS, NEWS, INVITATIONS, ALLIANCE };

    explicit GuildRanks(u32 map = SERVER_TOWN) : Ranks(map) {}

    // Returns what the client has requested, without the number that identifies a request about the guild.
    std::string TakeRequests() override {
        // Removes the first number after the words at the start: promote guild member 17, "Pell
        // Harrow" becomes promote guild member "Pell Harrow". Just one number goes, so remove ally
        // 17, 2 keeps the 2. Requests whose words are followed by <key> or a quote stay as they
        // are. As Use calls this virtual function, its results are shortened in the same way.
        return std::regex_replace(Ranks::TakeRequests(), std::regex("^([a-z ]+) [0-9]+,?"), "$1");
    }

    // Opens the window again, which also discards what it is waiting for.
    void OpenGuild(Page page) {
        // The page is written to the context before the new window is created, because the window
        // takes its first page from there.
        net.Do([=] {
            GuildContextGet().selectedPage = page;
            GmViewCloseWindow(GM_WINDOW_GUILD);
        });
        OpenWindow(GM_WINDOW_GUILD);
        // Tests click at positions that they read from drawn text, so the window gets the same
        // rectangle at each opening. Time passes afterwards so that the new layout is drawn before
        // anything looks for text in it.
        net.Do([] { FrameSetRect(GmViewGetWindow(GM_WINDOW_GUILD), {60, 10}, {440, 740}); });
        net.AdvanceTime(100);
    }

    // Adds a member, or changes the member's rank.
    void SendMember(const char16_t* name, u32 rank, const char16_t* character = u"", u32 status = FRIEND_OFFLINE) {
        // A member who is sent with a character and as online is found in the roster by the
        // character's name, such as "Pell". Without these, the row shows the member's own name,
        // such as "Pell Harrow". UseMenu needs the name that is shown.
        constexpr u32 minutesOffline = 0, date = 45'000, unused = 0;
        Receive(MSG_GUILD_MEMBER, name, character, u"", u"", minutesOffline, date, status, unused, rank);
    }

    // Copies of what a menu entry showed, so UseMenu can still use the label and the state after
    // its click has closed the menu.
    struct Entry {
        std::string label;
        bool isEnabled;
        Vec2 centre;
    };
    // Opens the menu in a member's row, and returns its entries.
    std::vector<Entry> OpenMenu(const std::string& member) {
        const std::string menuButton = "@151338";
        OpenGuild(MEMBERS);
        // The buttons stand in one column, so the x of whichever button is found fits all rows,
        // and the y comes from the member's name. With a button at (400, 90) and the name at (120,
        // 250), the click goes to (400, 250).
        const f32 x = FindText(menuButton).x, y = FindText('"' + member + '"').y;
        net.AdvanceTime(500);
        net.Window().Click(x, y);
        net.AdvanceTime(100);
        std::vector<Entry> entries;
        // Searches the whole guild window, because just the visible entries are returned and these
        // belong to the menu that was opened. For a member without commands the list is empty, and
        // UseMenu returns an empty string.
        for (HFrame frame : FindFrames(FindFrame(GM_WINDOW_GUILD), UiCtlDropMenuEntryProc))
            entries.push_back({GetLabel(frame), Query([=] { return FrameIsEnabled(frame); }), GetCentre(frame)});
        return entries;
    }
    // Uses each command in the menu of a member's row, and returns a line for each with what the client requests.
    std::string UseMenu(const std::string& member) {
        std::string lines;
        // As in UseButtons, the first opening only counts, and the menu is opened again for each
        // entry, since using one closes it and may leave the window waiting.
        const size_t count = OpenMenu(member).size();
        for (size_t i = 0; i < count; ++i) {
            const Entry entry = OpenMenu(member).at(i);
            net.Window().Click(entry.centre.x, entry.centre.y);
            net.Window().Run();
            // Commands with consequences ask for confirmation. An enabled entry that asks nothing
            // is taken for the whisper, so a new command without a question would get "Hello"
            // typed after it. A disabled entry gets neither.
            if (IsDrawn("\"Yes\"")) {
                Click("\"Yes\"");
            } else if (entry.isEnabled) {           // the player can whisper now
                Type(u"Hello");
                PressKey(EvtKeyEnter);
            }
            // Every entry gets a line, even one that requests nothing, so the expected strings
            // also fix which entries the menu has and in which order.
            lines += entry.label + ": " + (entry.isEnabled ? "" : DISABLED) + TakeRequests() + "\n";
        }
        return lines;
    }

    // Opens the page about the alliance, and selects a guild.
    HFrame OpenAlliance(const std::string& guild) {
        // The buttons depend on the selected guild, so the row is clicked before the page is
        // returned. The buttons are children of the page and not of the window, and UseButtons
        // looks no deeper than that.
        OpenGuild(ALLIANCE);
        Click(guild);
        net.Window().Run();
        // The control that holds the pages is asked for the frame of one page, which comes back as
        // the result of the message.
        const HFrame pages = FindFrame(GM_WINDOW_GUILD, {0, 3});
        return Query([=] { return HFrame(FrameSendMessage(pages, CTL_PAGE_GET, ALLIANCE)); });
    }
};
// The same helpers for a player who stands in a guild hall, where the travel button of the guild
// window leads elsewhere.
struct GuildHallRanks : GuildRanks {
    GuildHallRanks() : GuildRanks(SERVER_HALL) {}
};

}  // namespace

// Each command is only offered for members of certain ranks.
TEST_F(GuildRanks, RosterOffersCommandsByRank) {
    // Only the first value is tied to the client's constant, so the short names are right as long
    // as the ranks are consecutive and in this order.
    enum : u32 { INVITED = GUILD_RANK_INVITED, GUEST, MEMBER, OFFICER, LEADER };
    using RankList = std::vector<u32>;
    // The rows stand in the order of the menu, because the expected text is put together from top
    // to bottom. An empty list means that nobody is offered the command to a player of that rank.
    const struct {
        std::string label, request;
        RankList forMember, forOfficer, forLeader;  // on whom the player can use it, depending on their own rank
    } commands[] = {
        {"Whisper to *", "chat \"\"*,Hello\", 0",
         {INVITED, GUEST, MEMBER, OFFICER, LEADER}, {INVITED, GUEST, MEMBER, OFFICER, LEADER},
         {INVITED, GUEST, MEMBER, OFFICER, LEADER}},
        {"Withdraw the invitation to *", "cancel guild invitation 2, \"NAME\"", {}, {INVITED}, {INVITED}},
        {"Make * an officer", "promote guild member \"NAME\"", {}, {MEMBER}, {MEMBER}},
        {"End *'s visit", "remove guest \"NAME\"", {}, {GUEST}, {GUEST}},
        {"Expel *", "remove guild member \"NAME\"", {}, {MEMBER}, {MEMBER, OFFICER}},
        {"Hand the guild over to *", "hand over guild \"NAME\"", {}, {}, {MEMBER, OFFICER, LEADER}},
        {"Demote * to member", "demote guild member \"NAME\"", {}, {}, {OFFICER}},
    };
    // Members are identified by a name that can differ from that of the character being played.
    const struct { u32 rank; const char16_t *name, *character; } members[] = {
        {INVITED, u"Ida Corrin", u"Ida"}, {GUEST, u"Hob Tanner", u"Hob"}, {MEMBER, u"Pell Harrow", u"Pell"},
        {OFFICER, u"Corin Ash", u"Corin"}, {LEADER, u"Maud Ferrow", u"Maud"},
    };
    // Everybody is sent as online and with a character, because the table expects that all of them
    // can be whispered to.
    for (const auto& [rank, name, character] : members)
        SendMember(name, rank, character, FRIEND_ONLINE);
    for (u32 ownRank : {MEMBER, OFFICER, LEADER}) {
        Receive(MSG_OWN_GUILD_RANK, ownRank);
        for (const auto& [rank, name, character] : members) {
            std::string expected;
            for (const auto& command : commands) {
                // Picks the column for the player's own rank, and the rank of the member is then
                // looked up in it. For an officer and the guest Hob, the rows "Whisper to *" and
                // "End *'s visit" remain.
                const RankList& ranks = ownRank == MEMBER    ? command.forMember
                                        : ownRank == OFFICER ? command.forOfficer
                                                             : command.forLeader;
                if (std::ranges::count(ranks, rank))
                    expected += command.label + ": " + command.request + "\n";
            }
            // The star becomes the character's name and NAME the member's: for Pell, "Expel *"
            // turns into "Expel Pell", with the request for "Pell Harrow". The whisper has a star
            // in its request too, since it is addressed to the character.
            expected = Replace(Replace(expected, "*", StrToUtf8(character)), "NAME", StrToUtf8(name));
            EXPECT_EQ(UseMenu(StrToUtf8(character)), expected) << "own rank " << ownRank;
        }
    }
}

TEST_F(GuildRanks, OnlyLastLeaderCanDisbandGuild) {
    constexpr u32 otherGuild = 2;
    // The cases build on each other, so their order matters. Maud becomes a guest and Pell is then
    // still a member; only when Pell is changed to an invited player is nobody left who could take
    // over. The alliance cases need that state, or the missing second leader would be what
    // prevents the player from leaving.
    const struct { const char* name; u32 rank; std::function<void()> change; const char* command; } cases[] = {
        {"guest", GUILD_RANK_GUEST, [] {}, ""},
        {"member", GUILD_RANK_MEMBER, [] {}, "Leave the guild: leave guild\n"},
        {"officer", GUILD_RANK_OFFICER, [] {}, "Leave the guild: leave guild\n"},
        {"leader of others", GUILD_RANK_LEADER, [] {},
         "Lantern Keepers needs another leader before you can leave: disabled\n"},
        {"leader of one member", GUILD_RANK_LEADER, [&] { SendMember(u"Maud Ferrow", GUILD_RANK_GUEST); },
         "Lantern Keepers needs another leader before you can leave: disabled\n"},
        {"leader of a guest and an invited player", GUILD_RANK_LEADER,
         [&] { SendMember(u"Pell Harrow", GUILD_RANK_INVITED); },
         "Disband the guild: leave guild\n"},
        {"leader of an alliance", GUILD_RANK_LEADER,
         [&] { SendAlly(*this, otherGuild, GUILD_ALLY_MEMBER); },
         "Lantern Keepers cannot be disbanded while it leads an alliance: disabled\n"},
        {"leader of an allied guild", GUILD_RANK_LEADER,
         [&] {
             // Swaps the roles of the case before: the player's guild becomes an ordinary ally
             // while the other one leads. So it is leading the alliance that prevents disbanding,
             // not belonging to one.
             SendAlly(*this, SERVER_GUILD, GUILD_ALLY_MEMBER);
             SendAlly(*this, otherGuild, GUILD_ALLY_LEADING);
         },
         "Disband the guild: leave guild\n"},
    };
    for (const auto& [name, rank, change, command] : cases) {
        Receive(MSG_OWN_GUILD_RANK, rank);
        change();
        // The command to leave is in the player's own row, and for a guest that row has no
        // commands at all.
        EXPECT_EQ(UseMenu("Ada Practice"), command) << name;
    }
}

// Each command requires a rank. For lower ranks, it is hidden.
TEST_F(GuildRanks, PagesOfferCommandsByRank) {
    constexpr u32 otherGuild = 2;
    // Serves for players and guilds alike, as the three boxes differ only in their hint. If the
    // hint isn't drawn, the box isn't offered for this rank, and nothing is typed that could reach
    // another control.
    const auto invite = [&](const std::string& hint) {
        if (!IsDrawn(hint))
            return HIDDEN;
        // The hint is a text of its own beside the box, so the click goes to a point 25 away from
        // it to give the box the focus.
        const Vec2 box = FindText(hint) - Vec2{0, 25};
        net.Window().Click(box.x, box.y);
        Type(u"Hill Guard");
        PressKey(EvtKeyEnter);
        Click("\"Yes\"");
        return TakeRequests();
    };
    // `rank` is the lowest rank that is offered the command, and `request` is what it sends from
    // that rank on.
    const struct { const char* name; Page page; std::function<std::string()> use; u32 rank; const char* request; }
    commands[] = {
        {"invite a member", MEMBERS, [&] { return invite("Invite a player into your guild"); }, GUILD_RANK_OFFICER,
         "invite to guild \"Hill Guard\", 2"},
        {"invite a guest", MEMBERS, [&] { return invite("Invite a guest to your hall"); }, GUILD_RANK_OFFICER,
         "invite to guild \"Hill Guard\", 1"},
        {"invite a guild", ALLIANCE, [&] { return invite("Invite a guild into your alliance"); }, GUILD_RANK_LEADER,
         "invite to guild \"Hill Guard\", 0"},
        {"edit the message", NEWS,
         [&] {
             // The typed text is added to the existing message, so the expected request contains
             // the old sentences and then "Hush!". Without the button there is no field to type
             // into, so the function returns before that.
             if (!IsDrawn("\"Edit\""))
                 return HIDDEN;
             Click("\"Edit\"");
             Type(u" Hush!");
             Click("\"OK\"");
             return TakeRequests();
         },
         GUILD_RANK_OFFICER, "set guild message \"We meet at the well when the lamps are lit. Hush!\""},
        {"join an alliance", ALLIANCE, [&] { return Use("\"Accept\""); }, GUILD_RANK_LEADER,
         "accept guild invitation <key>, 0"},
        {"decline an alliance", ALLIANCE, [&] { return Use("\"Decline\""); }, GUILD_RANK_LEADER,
         "decline guild invitation <key>, 0"},
        {"visit another guild", INVITATIONS, [&] { return Use("\"Visit\""); }, GUILD_RANK_MEMBER,
         "travel to hall <key>, 1"},
        {"go to the hall", MEMBERS, [&] { return Use("\"Guild hall\""); }, GUILD_RANK_MEMBER,
         "travel to hall <key>, 1"},
    };
    // A guild without a faction can't have allies, so the commands about alliances need this
    // first.
    Receive(MSG_GUILD_FACTION, SERVER_GUILD, 0, 0);
    // Another guild's invitations are what the buttons "Accept", "Decline" and "Visit" act on. As
    // the server is silent, using these doesn't use them up, and they serve for all ranks.
    for (u32 kind : {GUILD_INVITE_ALLIANCE, GUILD_INVITE_GUEST})
        SendGuildInvitation(*this, otherGuild, u"Mill Wardens", kind);
    // The groups for invitations are always visible if they aren't empty.
    SendMember(u"Ida Corrin", GUILD_RANK_INVITED);
    SendMember(u"Hob Tanner", GUILD_RANK_GUEST);
    SendAlly(*this, otherGuild, GUILD_ALLY_INVITED);
    for (u32 ownRank : {GUILD_RANK_MEMBER, GUILD_RANK_OFFICER, GUILD_RANK_LEADER}) {
        for (const auto& [name, page, use, rank, request] : commands) {
            // The page is opened with a contrasting rank, and the real one arrives while it is
            // open. For a member it starts with the commands of a leader, which have to disappear;
            // for a leader it starts as for a member, and they have to appear.
            Receive(MSG_OWN_GUILD_RANK, ownRank == GUILD_RANK_LEADER ? GUILD_RANK_MEMBER : GUILD_RANK_LEADER);
            OpenGuild(page);
            Receive(MSG_OWN_GUILD_RANK, ownRank);   // the open page is updated
            net.AdvanceTime(100);
            // Ranks are compared as numbers, so a command for officers is expected as HIDDEN for a
            // member and as the request for an officer or a leader.
            EXPECT_EQ(use(), ownRank >= rank ? request : HIDDEN) << name << ", own rank " << ownRank;
        }
    }

    // The loop ended with the leader's rank, so the message can be edited here. The rank is then
    // lowered while the field is open.
    OpenGuild(NEWS);
    Click("\"Edit\"");
    Receive(MSG_OWN_GUILD_RANK, GUILD_RANK_MEMBER);
    net.AdvanceTime(100);
    EXPECT_FALSE(IsDrawn("\"OK\"")) << "a member can't go on editing the message";
}

// The buttons depend on the player's rank, on the selected guild, and on the role of the player's guild.
TEST_F(GuildRanks, AllianceOffersCommandsByRole) {
    // As with the ranks, the short names follow from the first value, so the client's roles have
    // to be consecutive.
    enum : u32 { INVITED = GUILD_ALLY_INVITED, ALLY, LEADING };
    constexpr u32 mill = 2, hill = 3;
    // This guild is one level short of a hall, so visiting it is disabled whatever its role is.
    // The next one is sent with the helper's default level: as an ally it can be visited, but not
    // while it is merely invited.
    SendGuild(*this, {mill, u"Mill Wardens", GUILD_LEVEL_HALL - 1});
    SendGuild(*this, {hill, u"Hill Guard"});
    const std::string visit = "Visit the hall: travel to hall <key>, 1\n", noVisit = "Visit the hall: disabled\n";
    // The lines of each result are in the order of the buttons, and disabled buttons have a line
    // as well. Members and officers share a column because an officer has no more rights here than
    // a member.
    const struct {
        u32 ownRole, millRole, hillRole;
        const char* selected;
        std::string forOthers, forLeader;           // what the guild's members and officers can do, and its leader
    } cases[] = {
        {LEADING, ALLY, INVITED, "\"Lantern Keepers (", visit, "Leave: disabled\n" + visit},
        {LEADING, ALLY, INVITED, "\"Mill Wardens (", noVisit, "Expel: remove ally 2\n" + noVisit},
        {LEADING, ALLY, INVITED, "\"Hill Guard (", noVisit,
         "Withdraw: cancel guild invitation 0, \"Hill Guard\"\n" + noVisit},
        {ALLY, LEADING, ALLY, "\"Lantern Keepers (", visit, "Leave: leave alliance\n" + visit},
        {ALLY, LEADING, ALLY, "\"Mill Wardens (", noVisit, noVisit},
        {ALLY, LEADING, ALLY, "\"Hill Guard (", visit, visit},
    };
    for (const auto& [ownRole, millRole, hillRole, selected, forOthers, forLeader] : cases) {
        // All three roles are sent for each case, because the client keeps those of the case
        // before.
        for (const auto& [guild, role] : {std::pair{SERVER_GUILD, ownRole}, {mill, millRole}, {hill, hillRole}})
            SendAlly(*this, guild, role);
        for (u32 rank : {GUILD_RANK_MEMBER, GUILD_RANK_OFFICER, GUILD_RANK_LEADER}) {
            Receive(MSG_OWN_GUILD_RANK, rank);
            // The function that is passed selects the guild again before each button, as opening
            // the window anew loses the selection.
            EXPECT_EQ(UseButtons([&] { return OpenAlliance(selected); }),
                      rank == GUILD_RANK_LEADER ? forLeader : forOthers)
                << selected << ", role " << ownRole << ", rank " << rank;
        }
    }
}

// The registrar founds guilds for players without one. All members can give points to a faction, but only the leader
// can change the guild's cape.
TEST_F(GuildRanks, VendorsServeByRank) {
    // A vendor's window takes two messages: who offers something, then what it is and its price.
    // The price of 50 returns in the requests for the cape and for founding a guild.
    const auto offer = [&](u32 kind) {
        Receive(MSG_OFFER_VENDOR, SERVER_WARDEN);
        Receive(MSG_OFFER_PRICE, kind, 50);
        net.AdvanceTime(100);
    };
    // Being without a guild isn't sent as a rank but has a message of its own.
    const auto setRank = [&](u32 rank) {
        if (rank == GUILD_RANK_NONE)
            Receive(MSG_NO_GUILD);
        else
            Receive(MSG_OWN_GUILD_RANK, rank);
        net.AdvanceTime(100);
    };
    // The window opens with a contrasting rank, so that the update to the tested one is tried as
    // well. For everybody but the leader, it starts with the leader's rank.
    const auto buyCape = [&](u32 rank) {
        setRank(rank == GUILD_RANK_LEADER ? GUILD_RANK_MEMBER : GUILD_RANK_LEADER);
        offer(VENDOR_GUILD_CAPE);
        setRank(rank);                              // the open window is updated
        // For members and officers the window stays open, but "Accept" sends nothing, so the table
        // has an empty string for them. Without a guild the window is gone, which gives HIDDEN.
        if (!IsDrawn("\"Random\""))
            return HIDDEN;
        Click("\"Random\"");
        Click("\"Accept\"");
        // Taken without TakeRequests, which would remove the price as if it identified a request.
        // If nothing was sent, the substring of the empty text is empty too.
        return TakeAllSent().substr(0, std::strlen("change cape 50"));      // the rest is random
    };
    // The window opens in the opposite situation, with a guild for those who end without one and
    // the other way round. At the end, the player has the tested rank again.
    const auto found = [&](u32 rank) {
        const auto setHasGuild = [&](bool hasGuild) {
            if (hasGuild)
                Receive(MSG_OWN_GUILD, SERVER_GUILD, GetGuildKey(SERVER_GUILD).data(), rank);
            else
                Receive(MSG_NO_GUILD);
            net.AdvanceTime(100);
        };
        setHasGuild(rank == GUILD_RANK_NONE);
        offer(VENDOR_GUILD_REGISTER);
        setHasGuild(rank != GUILD_RANK_NONE);       // the open window is updated
        if (!IsDrawn("\"Accept\""))
            return HIDDEN;
        // The field for the name has the focus when the window opens, and Tab leads to the one for
        // the short name.
        Type(u"Mill Wardens");
        PressKey(EvtKeyTab);
        Type(u"Mill");
        Click("\"Accept\"");
        // As with the cape, TakeRequests would remove the 50 that the table expects.
        return TakeAllSent();
    };
    // Sets no rank itself. It relies on `found`, which leaves the player with the tested rank, so
    // it has to be called after that.
    const auto donate = [&] {
        Receive(MSG_OFFER_VENDOR, SERVER_WARDEN);
        Receive(MSG_OFFER_ONE_VALUE, VENDOR_GUILD_FACTION, 0);
        net.AdvanceTime(100);
        if (!IsDrawn("Your name"))
            return HIDDEN;
        // The player confirms the gift by typing the character's name, and only then "Give" sends
        // it.
        Click("Your name");
        Type(u"Ada Practice");
        Click("\"Give\"");
        return TakeAllSent();
    };
    const std::string donation = "donate to faction 0, 0, 5000";
    const struct { u32 rank; std::string cape, guild, donation; } cases[] = {
        {GUILD_RANK_MEMBER, "", HIDDEN, donation},
        {GUILD_RANK_OFFICER, "", HIDDEN, donation},
        {GUILD_RANK_LEADER, "change cape 50", HIDDEN, donation},
        {GUILD_RANK_NONE, HIDDEN, "found guild 50, \"Mill Wardens\", \"Mill\"", HIDDEN},
    };
    Receive(MSG_GUILD_FACTION, SERVER_GUILD, 0, 0);
    // Gives the player the points to donate, the same 5000 that the expected request contains.
    Receive(MSG_COUNTER_CHANGED, COUNTER_FACTION_1, 5000);
    for (const auto& [rank, cape, guild, points] : cases) {
        EXPECT_EQ(buyCape(rank), cape) << "rank " << rank;
        EXPECT_EQ(found(rank), guild) << "rank " << rank;
        EXPECT_EQ(donate(), points) << "rank " << rank;
    }
}

// Only guilds with a hall can have guests, and only those with a cape and a faction can have allies.
TEST_F(GuildRanks, CommandsDependOnWhatGuildHas) {
    constexpr u32 travelButton = 2;
    // The levels lie on both sides of each limit. One level below the hall, guests and the journey
    // are lost while allies remain; one level below the tabard, allies are lost too. Without a
    // faction, allies are lost even with a hall.
    const struct { u32 level, faction; std::string travel; bool hasGuests, hasAllies; } cases[] = {
        {GUILD_LEVEL_HALL, 0, "travel to hall <key>, 1", true, true},
        {GUILD_LEVEL_HALL, GUILD_NO_FACTION, "travel to hall <key>, 1", true, false},
        {GUILD_LEVEL_HALL - 1, 0, DISABLED, false, true},
        {GUILD_LEVEL_TABARD, 0, DISABLED, false, true},
        {GUILD_LEVEL_TABARD - 1, 0, DISABLED, false, false},
    };
    Receive(MSG_OWN_GUILD_RANK, GUILD_RANK_LEADER);
    for (const auto& [level, faction, travel, hasGuests, hasAllies] : cases) {
        // The guild is first sent with level 0 and then gets its level in a separate message, so
        // the pages also have to take notice of a change that comes alone.
        SendGuild(*this, {.id = SERVER_GUILD, .name = u"Lantern Keepers", .level = 0, .faction = faction});
        Receive(MSG_GUILD_LEVEL, SERVER_GUILD, level);
        OpenGuild(MEMBERS);
        EXPECT_EQ(Use(FindFrame(GM_WINDOW_GUILD, {0, travelButton})), travel) << "level " << level;
        EXPECT_EQ(IsDrawn("Invite a guest"), hasGuests) << "level " << level;
        OpenGuild(ALLIANCE);
        EXPECT_EQ(IsDrawn("Invite a guild"), hasAllies) << "level " << level << ", faction " << faction;
    }
}

TEST_F(GuildHallRanks, PlayersLeaveOnlyTheirOwnHall) {
    // The second value is a flag of the guild. With it the player is taken to be in the hall of
    // another guild, so the button leads to the own hall instead of back.
    constexpr u32 travelButton = 2, inOthersHall = 0x4;
    for (const auto& [flags, request] :
         {std::pair{0u, "travel back"}, {inOthersHall, "travel to hall <key>, 1"}}) {
        SendGuild(*this, {.id = SERVER_GUILD, .name = u"Lantern Keepers", .flags = flags});
        OpenGuild(MEMBERS);
        EXPECT_EQ(Use(FindFrame(GM_WINDOW_GUILD, {0, travelButton})), request);
    }
    // The flag from the last pass is still set, so this also shows that the world map's button
    // leads back even from another guild's hall.
    constexpr u32 leaveButton = 1;
    net.Do(GmViewToggleWorldMap);
    AdvanceTime(1000);
    const HFrame map = GetChild(GM_CHILD_WORLD_MAP);
    EXPECT_EQ(Use(Query([=] { return FrameGetChild(map, leaveButton); })), "travel back");
}

TEST_F(GuildRanks, ChatReachesGuildOnlyAsMember) {
    // Enter opens the input, where the channel is changed from "Nearby" to the wanted one. The
    // first character of the sent text tells which channel was used: @ for the guild, % for the
    // allies and ! for nearby.
    const auto say = [&](const std::string& channel) {
        PressKey(EvtKeyEnter);
        Click("\"Nearby\"");
        Click(channel);
        Type(u"Hello");
        PressKey(EvtKeyEnter);
        return TakeAllSent();
    };
    // Hide the filters, which have the same names as the channels.
    net.Do([] { GmViewSendToChild(GM_CHILD_CHAT, GM_CHAT_COLLAPSE); });
    EXPECT_EQ(say("\"Guild\""), "chat \"@Hello\", 0");
    EXPECT_EQ(say("\"Allies\""), "chat \"%Hello\", 0");
    // Without a guild, the clicks on these channels don't change anything, so the text still goes
    // out with the sign for nearby.
    Receive(MSG_NO_GUILD);
    for (const char* channel : {"\"Guild\"", "\"Allies\""})
        EXPECT_EQ(say(channel), "chat \"!Hello\", 0") << "the tab is disabled";
}

// The menu follows when the member is promoted, and when the player joins the guild with another rank.
TEST_F(GuildRanks, RosterFollowsNewRanks) {
    // These are an officer's commands for a member in the table of RosterOffersCommandsByRank, so
    // the player starts this test as an officer.
    const std::string promote = "Make Pell Harrow an officer: promote guild member \"Pell Harrow\"\n",
                      expel = "Expel Pell Harrow: remove guild member \"Pell Harrow\"\n";
    EXPECT_EQ(UseMenu("Pell Harrow"), promote + expel);
    // The message with the rank names nobody. It belongs to the member who is named at the
    // beginning of the change, so the three have to be sent together and in this order.
    RunOnServer([](ServerLink& link) {
        link.Send(MSG_GUILD_MEMBER_CHANGE_BEGIN, u"Pell Harrow");
        link.Send(MSG_GUILD_MEMBER_RANK, GUILD_RANK_OFFICER);
        link.Send(MSG_GUILD_MEMBER_CHANGE_END, u"Pell Harrow");
    });
    // An officer has no power over another officer, so promoting Pell leaves the menu empty.
    EXPECT_EQ(UseMenu("Pell Harrow"), "");
    // The members stay as they are, so Pell is still an officer, and as a leader the player gets
    // the commands for one.
    Receive(MSG_OWN_GUILD, SERVER_GUILD, GetGuildKey(SERVER_GUILD).data(), GUILD_RANK_LEADER);
    EXPECT_EQ(UseMenu("Pell Harrow"), expel +
                                          "Hand the guild over to Pell Harrow: hand over guild \"Pell Harrow\"\n"
                                          "Demote Pell Harrow to member: demote guild member \"Pell Harrow\"\n");
}

namespace {

// A player in an outpost, alone or in a party with others.
class PartyRanks : public Ranks {
protected:
    // The values are also the columns of the tables, so their order has to match that of the
    // expected results. ROLES is the number of roles and sets the length of these arrays.
    enum Role : u32 { ALONE, LEADER, MEMBER, LOCKED_LEADER, ROLES };    // nobody can change a locked party
    // Several of these numbers return in the expected requests: 2 in "invite player 2", 8 in
    // "cancel party invitation 8" and 9 in "accept party invitation 9".
    enum : u32 { TAM = 2, TAMS_AGENT = 102, TAMS_HERO = 92, INVITED_PARTY = 8, INVITING_PARTY = 9 };
    enum : u32 { LOCKED = 1, UNLOCKED = 255 };      // how MSG_PARTY_LOCKED changes the number of locks; 255: -1

    // Adds Tam to the world: the name, the player with the number of the agent, and the agent
    // itself. Tam isn't in the player's party yet, as this depends on the role that SetRole is
    // given.
    explicit PartyRanks(u32 map = SERVER_CAMP) : Ranks(map) {
        RunOnServer([](ServerLink& link) {
            link.Send(MSG_PLAYER_NAME, TAM, u"Tam Birchley");
            link.Send(MSG_PLAYER, TAM, TAMS_AGENT, 0, 0, 0, 0, u"Tam Birchley");
            ServerAddAgent(link, TAMS_AGENT, AG_CHARACTER, CHAR_DEFINITION_PLAYER + TAM, {-200, 0},
                           SERVER_PLAYER_GROUP);
        });
    }

    // Forms the party again, and creates a new party window.
    void SetRole(Role role) {
        // May be called again and again with any role. It first undoes the lock of the role
        // before, then sends the whole party anew, so companions from earlier steps don't remain.
        constexpr u32 isPresent = 1;
        if (m_role == LOCKED_LEADER)
            Receive(MSG_PARTY_LOCKED, UNLOCKED);
        // The changes add up to 1 + 1 - 1 = 1, so the party is still locked although one lock has
        // ended. That is also why a single UNLOCKED is enough to free it.
        if (role == LOCKED_LEADER)
            for (u32 change : {LOCKED, LOCKED, UNLOCKED})       // two things prevent changes, and one of them ends
                Receive(MSG_PARTY_LOCKED, change);
        m_role = role;
        net.Do([] { AgentViewSelect(0); });         // the window would select the same character
        // The order of joining puts the leader first: Tam joins before the player for MEMBER and
        // after the player for the roles of a leader. The last message tells the client whether
        // the player leads, which is also true for ALONE.
        RunOnServer([=](ServerLink& link) {
            link.Send(MSG_PARTY, SERVER_PARTY);
            if (role == MEMBER)
                link.Send(MSG_PLAYER_JOINED, SERVER_PARTY, TAM, isPresent);
            link.Send(MSG_PLAYER_JOINED, SERVER_PARTY, SERVER_PLAYER, isPresent);
            if (role == LEADER || role == LOCKED_LEADER)
                link.Send(MSG_PLAYER_JOINED, SERVER_PARTY, TAM, isPresent);
            link.Send(MSG_OWN_PARTY, SERVER_PARTY, u32(role != MEMBER));
        });
        net.AdvanceTime(300);
    }

    // The player can add this hero to the party.
    void OfferHero() {
        // The level is what the test clicks in the list as "12 Healer", and the hero's number
        // returns in "add hero 1".
        constexpr u32 hero = 1, level = 12, profession = 3;
        Receive(MSG_HERO_AVAILABLE, hero, level, profession, 0, CHARACTER_GUARD_FILE, 0, 0, 0);
    }

    // Returns the frame in the party window to which these child ids lead, or 0.
    HFrame FindInParty(std::initializer_list<u32> childIds) {
        // Goes down one level for each id and stays at 0 as soon as a child is missing. {8, 1},
        // for example, is child 1 of child 8 of the window. As Use takes 0 for hidden, a missing
        // part needs no check of its own.
        HFrame frame = FindInParty();
        for (u32 id : childIds)
            frame = frame ? Query([=] { return FrameGetChild(frame, id); }) : 0;
        return frame;
    }
    // Looked up on each call, because SetRole replaces the window and an older handle would belong
    // to the former one.
    HFrame FindInParty() { return Query([=] { return FrameGetChild(GmViewChildFrame(GM_CHILD_PARTY), 0); }); }

private:
    // Remembered so that SetRole knows whether there is a lock to undo.
    Role m_role = ALONE;
};
// A player in town with a hero, who has skills and equipment.
struct HeroRanks : Ranks {
    // The hero comes from a real request, so the server has to answer until the client knows the
    // hero's agent. An expectation is used because the asserting macros return from the function,
    // which a constructor doesn't allow.
    HeroRanks() {
        SetServerSilent(false);
        net.Do([] { CharCliRequestHeroAdd(2); });
        EXPECT_TRUE(WaitUntil([] { return CharCliFindHeroByAgent(SERVER_HERO) != nullptr; }));
        SetServerSilent(true);
        TakeAllSent();
    }
    // Deletes the saved templates. Otherwise, they would appear in the next tests in this process.
    ~HeroRanks() override { std::filesystem::remove_all(std::getenv("XDG_DATA_HOME") + std::string("/Templates")); }
};
struct HallRanks : PartyRanks {
    HallRanks() : PartyRanks(SERVER_HALL) {}
};
struct CombatRanks : PartyRanks {
    static constexpr u32 BUNDLE = 70;

    CombatRanks() : PartyRanks(SERVER_MEADOW) {}
    // The item is sent before the message that puts it into the hands, since that refers to it by
    // number. With 0 the item still exists, but the hands are empty.
    void Carry(u32 agent, u32 bundle) {             // 0: nothing
        constexpr u32 hands = 0;
        RunOnServer([=](ServerLink& link) {
            ServerSendItem(link, BUNDLE, {.info = {.type = ITEM_TYPE_BUNDLE}});
            link.Send(MSG_EQUIPMENT_PIECE, agent, hands, bundle);
        });
    }
};

}  // namespace

// The player changes the builds of heroes in the same window as their own.
TEST_F(HeroRanks, BuildsAreForSelectedCharacter) {
    // Numbers of children in the window. In the roster, each character's child has the number of
    // the agent, so the loop can select a character directly.
    enum : u32 { ROSTER, TEMPLATES = 2, PROFESSIONS = 4 };
    constexpr Vec2 raiseButton = {-82, 0};          // from the attribute's name
    // Cuts each request from its first comma to the next semicolon: "raise attribute 7, 21; skill
    // bar 7, 4" becomes "raise attribute 7; skill bar 7". What remains shows whom each request is
    // for.
    const std::regex detailsAfterAgent(",[^;]*");
    const auto openTemplates = [&](const std::string& command) {
        Click(GetCentre(FindFrame(GM_WINDOW_DECK_BUILDER, {TEMPLATES})));
        Click(command);
        net.AdvanceTime(300);
    };
    OpenWindow(GM_WINDOW_DECK_BUILDER);
    net.AdvanceTime(300);
    for (u32 agent : {SERVER_PLAYER_AGENT, SERVER_HERO}) {
        Click(GetCentre(FindFrame(GM_WINDOW_DECK_BUILDER, {ROSTER, agent})));
        // The build is saved and loaded for the same character, so the template is certain to suit
        // it. The two templates have different names, so each pass can pick its own from the list.
        openTemplates("Save as a template");
        Type(agent == SERVER_HERO ? u"Hero" : u"Player");
        Click("\"Save\"");
        openTemplates("Load a template");
        Click(agent == SERVER_HERO ? "\"Hero\"" : "\"Player\"");
        Click("\"Load\"");
        Click(FindText("\"Ill Wishing\"") + raiseButton);
        Click(GetCentre(FindFrame(GM_WINDOW_DECK_BUILDER, {PROFESSIONS})));
        Click("/ Healer");
        // Loading gives the first three requests, the click beside "Ill Wishing" raises the
        // attribute, and "/ Healer" sets the profession. The same agent is expected in all five,
        // so one that went to the other character would be noticed.
        EXPECT_EQ(std::regex_replace(TakeRequests(), detailsAfterAgent, ""),
                  Replace("set secondary profession *; set all attributes *; skill bar *; raise attribute *; "
                          "set secondary profession *",
                          "*", std::to_string(agent)));
    }

    // A click on a hero's skills opens the window for this hero.
    constexpr u32 skills = HERO_MODES + 2;
    // The window for builds is closed first, so that it can only be open later because of the
    // click on the hero's skills.
    net.Do([] {
        GmViewCloseWindow(GM_WINDOW_DECK_BUILDER);
        GmViewOnKeyDown({GM_KEY_COMMAND_HERO});
    });
    net.AdvanceTime(300);
    Click(GetCentre(FindFrame(GM_WINDOW_HERO_COMMANDER, {skills, 0})));
    // The open window answers the notification by writing its agent here. The 0 would remain if no
    // window answered.
    u32 selected = 0;
    net.Do([&] { NotifyWindows(UI_MSG_DECK_AGENT_QUERY, selected); });
    EXPECT_EQ(selected, SERVER_HERO);
}

// Templates replace only PvP items. Heroes have none, and only get upgrades.
TEST_F(HeroRanks, EquipmentTemplatesSuitWearer) {
    // `found` is an item without flags, so not a PvP item, while `nothing` means that the hand is
    // empty.
    constexpr u32 wornItem = 100, found = 0;
    constexpr std::optional<u32> nothing;
    // The 4 is the new item and [2] the list of upgrades, both as in the template below. A
    // template with an upgrade alone has 0 in place of the 4.
    const std::string order = StrFormat("set pvp equipment %u, 4, [2], 9, 1, 255", SERVER_INVENTORY);
    const struct {
        const char* name;
        u32 agent, characterFlags;
        std::optional<u32> wornFlags;               // of the item that the template would replace
        u32 newItem;                                // 0: only the upgrade
        std::string request;
    } cases[] = {
        {"normal character", SERVER_PLAYER_AGENT, 0, nothing, 4, ""},
        {"PvP character", SERVER_PLAYER_AGENT, CHAR_PVP, nothing, 4, order},
        {"found item", SERVER_PLAYER_AGENT, CHAR_PVP, found, 4, ""},
        {"PvP item", SERVER_PLAYER_AGENT, CHAR_PVP, ITEM_PVP, 4, order},
        {"upgrade for nothing", SERVER_PLAYER_AGENT, CHAR_PVP, nothing, 0, ""},
        {"hero", SERVER_HERO, 0, nothing, 0, "set pvp equipment 2, 0, [2], 9, 1, 255"},
        {"hero's found item", SERVER_HERO, 0, found, 0, ""},
    };
    for (const auto& c : cases) {
        // Each case starts with the character's flags and an empty hand, so the item of the case
        // before is removed even if no other follows.
        RunOnServer([&](ServerLink& link) {
            const bool isHero = c.agent == SERVER_HERO;
            link.Send(MSG_PLAYER, SERVER_PLAYER, SERVER_PLAYER_AGENT, 0, 0, c.characterFlags, 0, u"Ada Practice");
            link.Send(MSG_ITEM_REMOVED, wornItem);
            if (!c.wornFlags)
                return;
            ServerSendItem(link, wornItem, {.info = {.type = ITEM_TYPE_SHIELD, .flags = *c.wornFlags}});
            link.Send(MSG_ITEM_ADDED, isHero ? SERVER_HERO_INVENTORY : SERVER_INVENTORY, wornItem,
                      isHero ? SERVER_HERO_WORN : SERVER_WORN, EQUIP_OFF_HAND);
        });
        EquipmentTemplate equipment = {.itemCount = 1};
        // The template fills the off hand, the place where the worn item is put above, so the two
        // compete for it.
        equipment.items[0] = {EQUIP_OFF_HAND, c.newItem, 1, {2}, 9};
        net.Do([&] { TemplatesApply(c.agent, {TEMPLATE_EQUIPMENT, {}, equipment}); });
        EXPECT_EQ(TakeRequests(), c.request) << c.name;
    }
}

TEST_F(Ranks, OnlyPvpCharactersOrderEquipment) {
    // The character without the flag comes first, because the windows aren't closed: once they are
    // open, their absence could no longer be tested.
    for (u32 flags : {0u, u32(CHAR_PVP)}) {
        Receive(MSG_PLAYER, SERVER_PLAYER, SERVER_PLAYER_AGENT, 0, 0, flags, 0, u"Ada Practice");
        for (const auto& [key, window] : {std::pair{GM_KEY_PVP_EQUIPMENT, GM_WINDOW_PVP_EQUIPMENT},
                                          {GM_KEY_TEMPLATES, GM_WINDOW_TEMPLATE_LOAD_EQUIP}}) {
            net.Do([&] { GmViewOnKeyDown({key}); });
            EXPECT_EQ(FindFrame(window) != 0, flags == CHAR_PVP) << "key " << key;
        }
    }
}

// Other characters can travel to the lobby, too, as soon as they know an outpost.
TEST_F(Ranks, PvpCharactersTravelOnlyToLobby) {
    constexpr u32 lobby = 248, lobbyWorld = 3;
    const auto getDestinations = [&](u32 world) { return Query([=] { return MapGetOutpostList(world); }); };
    for (u32 flags : {0u, u32(CHAR_PVP)}) {
        Receive(MSG_PLAYER, SERVER_PLAYER, SERVER_PLAYER_AGENT, 0, 0, flags, 0, u"Ada Practice");
        // A PvP character gets map 248 alone for world 0 and nothing for the lobby's own world.
        // Others get the same two maps for both.
        EXPECT_EQ(getDestinations(0), flags ? std::vector{lobby} : std::vector({SERVER_LANDING, lobby}));
        EXPECT_EQ(getDestinations(lobbyWorld), flags ? std::vector<u32>() : std::vector({SERVER_LANDING, lobby}));
    }
}

TEST_F(PartyRanks, WindowOffersCommandsByRole) {
    enum : u32 { START, LEAVE = 2, SEARCH = 4, MODE = 7, MEMBERS, INVITATIONS };
    // Numbers of children within the parts of the window. Several are 1, which is unambiguous
    // because each is used below a different parent.
    enum : u32 { NORMAL_MODE, HARD_MODE, INVITE = 1, ACCEPT = 1, DECLINE };
    // The button invites whoever is selected in the world, so the character is selected first.
    const auto invite = [&](u32 agent) {
        net.Do([=] { AgentViewSelect(agent); });
        return Use(FindInParty({MEMBERS, INVITE}));
    };
    // The menu is searched for by its procedure, and the first one that is visible in the list of
    // members is opened. If there is none, the player can't report anything.
    const auto reportReady = [&](const std::string& answer) {
        const std::vector<HFrame> menus = FindFrames(FindInParty({MEMBERS}), UiCtlDropMenuProc);
        if (menus.empty())
            return HIDDEN;
        Click(GetCentre(menus[0]));
        Click(answer);
        return TakeRequests();
    };
    const std::string start = "enter mission 877, 0, 1";                   // 877: the mission of this outpost
    const std::string leave = "leave party; remove hero 38";               // 38: all heroes
    // The columns are in the order of Role: alone, leader, member, and leader of a locked party.
    const struct {
        const char* name;
        std::function<std::string()> use;
        std::string expected[ROLES];
    } commands[] = {
        {"start", [&] { return Use(FindInParty({START})); }, {start, start, HIDDEN, HIDDEN}},
        {"start after closing a list of missions",
         [&] {
             // The choices open a window that is closed without choosing. The button to start must
             // then work as if the window had not been there.
             constexpr u32 maps[] = {SERVER_TOWN};
             net.Do([&] {
                 NotifyWindows(UI_MSG_PARTY_ENTRY_CHOICES, PartyEntryChoices{maps, {}});
                 FrameClose(GmViewGetWindow(GM_WINDOW_SELECT_MISSION));
             });
             return Use(FindInParty({START}));
         },
         {start, start, HIDDEN, HIDDEN}},
        {"cancel",
         [&] {
             // While the entry is pending, the same button cancels it. The cancellation is sent
             // afterwards, so that the button starts the mission again for the next command.
             Receive(MSG_ENTRY_PENDING, 10'000);
             const std::string request = Use(FindInParty({START}));
             Receive(MSG_ENTRY_CANCELLED);
             return request;
         },
         {"cancel entry", "cancel entry", HIDDEN, HIDDEN}},
        {"leave", [&] { return Use(FindInParty({LEAVE})); }, {HIDDEN, leave, leave, HIDDEN}},
        {"leave with a hireling",
         [&] {
             // With a hireling, even a player without other players in the party has something to
             // leave, so the first column differs from the row above.
             Receive(MSG_HENCHMAN_JOINED, SERVER_PARTY, SERVER_HIRELING, u"", 1, 8);
             return Use(FindInParty({LEAVE}));
         },
         {leave, leave, leave, HIDDEN}},
        {"open the party search",
         [&] {
             // Opening the window requests nothing, so an empty result means that the button is
             // there. The window is closed so that it doesn't cover the next commands.
             const std::string result = Use(FindInParty({SEARCH}));
             net.Do([] { GmViewCloseWindow(GM_WINDOW_PARTY_SEARCH); });
             return result;
         },
         {"", "", "", HIDDEN}},
        {"load skills",
         [&] {
             // Asks the client instead of using a control. The template is taken from the
             // character itself, so it suits the character, and a refusal comes from the party.
             return Query([] {
                 const AnyTemplate skills = TemplatesCapture(SERVER_PLAYER_AGENT, TEMPLATE_SKILLS);
                 return TemplatesCanApply(SERVER_PLAYER_AGENT, skills) ? std::string() : DISABLED;
             });
         },
         {"", "", "", DISABLED}},
        {"hard mode", [&] { return Use(FindInParty({MODE, HARD_MODE})); },
         {"set party mode 1", "set party mode 1", DISABLED, DISABLED}},
        {"normal mode", [&] { return Use(FindInParty({MODE, NORMAL_MODE})); },
         {"set party mode 0", "set party mode 0", DISABLED, DISABLED}},
        {"invite Tam, who may be a member already", [&] { return invite(TAMS_AGENT); },
         {"invite player 2", DISABLED, HIDDEN, HIDDEN}},
        {"invite a hireling", [&] { return invite(SERVER_HIRELING); },
         {"add henchman 40", "add henchman 40", HIDDEN, HIDDEN}},
        {"invite a hireling who has joined",
         [&] {
             Receive(MSG_HENCHMAN_JOINED, SERVER_PARTY, SERVER_HIRELING, u"", 1, 8);
             return invite(SERVER_HIRELING);
         },
         {DISABLED, DISABLED, HIDDEN, HIDDEN}},
        {"invite by name",
         [&] {
             const std::string hint = "\"Type a name to invite\"";
             if (!IsDrawn(hint))
                 return HIDDEN;
             // SetRole has cleared the selection, so the button now takes the typed name instead
             // of a selected character.
             Click(hint);
             Type(u"Ida Corrin");
             return Use(FindInParty({MEMBERS, INVITE}));
         },
         {"invite by name \"Ida Corrin\"", "invite by name \"Ida Corrin\"", HIDDEN, HIDDEN}},
        {"accept an invitation", [&] { return Use(FindInParty({INVITATIONS, ACCEPT})); },
         {"accept party invitation 9", "accept party invitation 9", HIDDEN, "accept party invitation 9"}},
        {"decline an invitation", [&] { return Use(FindInParty({INVITATIONS, DECLINE})); },
         {"decline party invitation 9", "decline party invitation 9", HIDDEN, "decline party invitation 9"}},
        {"report being ready", [&] { return reportReady("\"Ready\""); },
         {"set ready 1", "set ready 1", "set ready 1", "set ready 1"}},
        {"report not being ready", [&] { return reportReady("\"Not ready\""); },
         {"set ready 0", "set ready 0", "set ready 0", "set ready 0"}},
        {"add a hero",
         [&] {
             if (!IsDrawn("\"Add a hero\""))
                 return HIDDEN;
             Click("\"Add a hero\"");
             Click("12 Healer");
             return TakeRequests();
         },
         {"add hero 1", "add hero 1", "add hero 1", HIDDEN}},
    };
    OfferHero();
    // The inviting party has to exist before the invitation refers to it. Both are sent once,
    // because the silent server doesn't act on accepting or declining, and SetRole only renews the
    // player's own party.
    Receive(MSG_PARTY, INVITING_PARTY);
    Receive(MSG_INVITED_BY_PARTY, INVITING_PARTY);
    for (Role role : {ALONE, LEADER, MEMBER, LOCKED_LEADER}) {
        for (const auto& [name, use, expected] : commands) {
            // The role is set again for each command, not just for each role, so that a hireling
            // who joined in one row is gone in the next.
            SetRole(role);
            EXPECT_EQ(use(), expected[role]) << name << ", role " << role;
        }
    }
}

// The leader can dismiss everybody but the heroes of others, and members only their own heroes.
TEST_F(PartyRanks, MembersAreDismissedByRole) {
    constexpr u32 dismissButton = 1, level = 12;
    // Brenna Holt is the player's own hero and Sefa Lund is Tam's. So the leader can remove Tam
    // but not Tam's hero, and a member can remove nobody but the own hero.
    const struct { const char* selected; std::string byLeader, byMember; } cases[] = {
        {"Ada Practice\"", DISABLED, DISABLED},
        {"Brenna Holt\"", "remove hero 1", "remove hero 1"},
        {"Tam Birchley\"", "remove player 2", DISABLED},
        {"Sefa Lund\"", DISABLED, DISABLED},
        {"Odo Brackle\"", "remove henchman 40", DISABLED},
        {"Ida Corrin\"", "cancel party invitation 8", DISABLED},
    };
    // Ida is an invited player: the party with number 8 is formed, she joins it, and then it is
    // shown as invited. Dismissing her therefore withdraws the invitation.
    RunOnServer([](ServerLink& link) {
        SendFollowers(link);
        ServerAddCharacter(link, {TAMS_HERO, 100'915, CHARACTER_GUARD_FILE, {0, 90}, 0, SERVER_PLAYER_GROUP, level});
        link.Send(MSG_PARTY, INVITED_PARTY);
        link.Send(MSG_PLAYER_NAME, 3, u"Ida Corrin");
        link.Send(MSG_PLAYER_JOINED, INVITED_PARTY, 3, 1);
        link.Send(MSG_PARTY_INVITED, INVITED_PARTY);
    });
    for (Role role : {LEADER, MEMBER}) {
        for (const auto& [selected, byLeader, byMember] : cases) {
            SetRole(role);
            // SetRole has formed a party without companions, so they join again in each case.
            RunOnServer([=](ServerLink& link) {
                link.Send(MSG_HERO_JOINED, SERVER_PARTY, SERVER_PLAYER, HERO, 1, level);
                link.Send(MSG_HERO_JOINED, SERVER_PARTY, TAM, TAMS_HERO, 2, level);
                link.Send(MSG_HENCHMAN_JOINED, SERVER_PARTY, SERVER_HIRELING, u"", 1, level);
            });
            net.AdvanceTime(300);
            EXPECT_EQ(Use(FindInParty({dismissButton})), DISABLED) << "nobody is selected";
            // Use refuses the request at its end, so the second attempt shows that the button
            // works again after a refusal.
            for (const char* attempt : {"first attempt", "after a refusal"}) {
                Click(selected);
                // Drops what the selection itself may have requested, so that only the dismissal
                // is compared.
                TakeRequests();
                EXPECT_EQ(Use(FindInParty({dismissButton})), role == LEADER ? byLeader : byMember)
                    << selected << ", " << attempt;
            }
        }
    }
    SetRole(LOCKED_LEADER);
    EXPECT_EQ(Use(FindInParty({dismissButton})), HIDDEN);
}

// Leaders can do something with each listing, while members can only contact its author.
TEST_F(PartyRanks, SearchOffersCommandsByRole) {
    enum Tab { PARTIES, HEROES, HIRELINGS };
    // Apart from NO_ADVERT, all states include the player's own listing, so JOINED also counts as
    // advertised.
    enum State { NO_ADVERT, ADVERTISED, ASKED, ASKED_BY_THEM, ONLY_OWN, JOINED };
    constexpr u32 other = 7, own = 8, ownDistrict = 1, otherDistrict = 2;
    const std::string report = "Report: disabled\n", removeAdvert = "Advertise: remove advert\n";
    // What joining means depends on the own advert. Without one, the client advertises and names
    // listing 7; with one, it sends "accept or ask 7". Members see neither the advert's button nor
    // the answers.
    const struct { const char* name; Tab tab; State state; std::string forLeader, forMember; } cases[] = {
        {"join", PARTIES, NO_ADVERT,
         "Join: advertise party 1, \"\", 7\n" + report + "Advertise: advertise party 1, \"\", 0\n", report},
        {"join while advertised", PARTIES, ADVERTISED, "Join: accept or ask 7\n" + report + removeAdvert, report},
        {"answer", PARTIES, ASKED_BY_THEM,
         "Accept: accept or ask 7\nDecline: decline or withdraw 7\n" + report + removeAdvert, report},
        {"withdraw", PARTIES, ASKED, "Join: disabled\nWithdraw: decline or withdraw 7\n" + report + removeAdvert,
         report},
        {"own listing", PARTIES, ONLY_OWN, "Whisper: disabled\n" + removeAdvert, ""},
        {"heroes", HEROES, ADVERTISED, "Add to party: add hero 2\nDismiss: disabled\n" + removeAdvert,
         "Add to party: add hero 2\nDismiss: disabled\n"},
        {"hero in the party", HEROES, JOINED, "Add to party: disabled\nDismiss: remove hero 2\n" + removeAdvert,
         "Add to party: disabled\nDismiss: remove hero 2\n"},
        {"hirelings", HIRELINGS, ADVERTISED, "Hire: add henchman 40\nDismiss: disabled\n" + removeAdvert, ""},
        {"hireling in the party", HIRELINGS, JOINED, "Hire: disabled\nDismiss: remove henchman 40\n" + removeAdvert,
         ""},
    };
    const auto sendListing = [](ServerLink& link, u32 id, u32 district, const char16_t* leader) {
        // The number is also the last field, so listing 7 comes before 8. The first row is
        // therefore the other party's listing, and the own one is selected only if it is alone, as
        // in ONLY_OWN.
        constexpr u32 category = 0, flags = 0, language = 0, size = 1, heroCount = 0;
        constexpr u32 profession = 3, secondary = 0, level = 12;
        link.Send(MSG_LISTING, id, district, category, flags, language, size, heroCount, u"", leader, profession,
                  secondary, level, id);            // sorted by the last field
    };
    OfferHero();
    for (Role role : {LEADER, MEMBER}) {
        SetRole(role);
        for (const auto& [name, tab, state, forLeader, forMember] : cases) {
            // UseButtons calls this before each button, so it restores the whole situation: it
            // first removes companions and listings and then sends those that belong to the state.
            const auto open = [&] {
                RunOnServer([=](ServerLink& link) {
                    link.Send(MSG_HERO_DEACTIVATED, HERO);
                    link.Send(MSG_HENCHMEN_CLEARED, SERVER_PARTY);
                    if (state == JOINED) {
                        link.Send(MSG_HERO_ACTIVATED, 2, HERO, 0, 0);
                        link.Send(MSG_HENCHMAN_JOINED, SERVER_PARTY, SERVER_HIRELING, u"", 1, 8);
                    }
                    for (u32 listing : {own, other})
                        link.Send(MSG_LISTING_REMOVED, listing);
                    if (state != ONLY_OWN)
                        sendListing(link, other, otherDistrict, u"Ida Corrin");
                    if (state != NO_ADVERT)
                        sendListing(link, own, ownDistrict, u"Ada Practice");
                    // 0 tells the client that the player has no listing.
                    link.Send(MSG_OWN_LISTING, state != NO_ADVERT ? own : 0);
                    // The first number is the listing that asks and the second the one that is
                    // asked. The two conditions differ just in that order.
                    if (state == ASKED)
                        link.Send(MSG_SEARCH_REQUEST, own, other);
                    if (state == ASKED_BY_THEM)
                        link.Send(MSG_SEARCH_REQUEST, other, own);
                });
                // The tab is set while the window is closed, since a new window opens with the tab
                // that the context holds.
                net.Do([=] {
                    GmViewCloseWindow(GM_WINDOW_PARTY_SEARCH);
                    GmContextGet().partySearchTab = tab;
                });
                OpenWindow(GM_WINDOW_PARTY_SEARCH);         // selects the first row
                return FindFrame(GM_WINDOW_PARTY_SEARCH);
            };
            EXPECT_EQ(UseButtons(open), role == LEADER ? forLeader : forMember) << name;
        }
    }
}

// The server sends these to the whole party, but only the leader can answer.
TEST_F(PartyRanks, OnlyLeadersAnswerForParty) {
    const auto click = [&](const char* button) {
        net.AdvanceTime(100);                       // until it is shown
        return Use(button);
    };
    // `request` is what the leader sends. For members, each of these controls is expected to be
    // hidden, so there is no column for them.
    const struct { const char* name; std::function<std::string()> use; const char* request; } cases[] = {
        {"question",
         [&] {
             constexpr u32 unused = 1, reason = 1;
             // The request ends with 0, while the start button in the party window sends the same
             // mission with a 1.
             Receive(MSG_ENTRY_QUESTION, unused, reason, ServerEncoded(100'920).c_str());
             return click("\"Yes\"");
         },
         "enter mission 877, 0, 0"},
        {"message about a battle",
         [&] {
             // With this reason there is a message to close instead of a question to answer. The
             // leader's click requests nothing, which differs from HIDDEN, the result for members
             // who don't see it.
             constexpr u32 unused = 1, battleReason = 8;
             Receive(MSG_ENTRY_QUESTION, unused, battleReason, ServerEncoded(100'920).c_str());
             return click("\"OK\"");
         },
         ""},
        {"way back to town",
         [&] {
             Receive(MSG_PARTY_CAN_REDIRECT);
             return click("\"Back to town\"");
         },
         "go to district"},
        {"countdown",
         [&] {
             enum : u32 { CLOCK = 3, CANCEL = 1 };
             // The button to cancel is part of the mission's clock, so it takes both a pending
             // entry and a visible clock. The frame is reached through the children 0, 3 and 1,
             // and stays 0 if one is missing.
             Receive(MSG_ENTRY_PENDING, 10'000);
             Receive(MSG_CLOCK_SHOWN, ServerEncoded(100'920).c_str(), 0);
             const std::string request = Use(Query([] {
                 HFrame frame = GmViewChildFrame(GM_CHILD_MISSION_STATUS);
                 for (u32 id : {0u, u32(CLOCK), u32(CANCEL)})
                     frame = frame ? FrameGetChild(frame, id) : 0;
                 return frame;
             }));
             // Ends the countdown, which would otherwise continue into the next role.
             Receive(MSG_ENTRY_CANCELLED);
             return request;
         },
         "cancel entry"},
    };
    for (Role role : {LEADER, MEMBER}) {
        for (const auto& [name, use, request] : cases) {
            SetRole(role);
            EXPECT_EQ(use(), role == LEADER ? request : HIDDEN) << name << ", role " << role;
            // These clicks go by text, and that overload of Use doesn't refuse the requests by
            // itself.
            RefuseRequests();
        }
    }
}

TEST_F(PartyRanks, OpenWindowsFollowLeadership) {
    SetRole(LEADER);
    OpenWindow(GM_WINDOW_PARTY_SEARCH);
    // Tests a command in each of two open windows: the mission's start in the party window and the
    // advert in the party search.
    const auto expectCommands = [&](bool isLeader) {
        net.AdvanceTime(200);
        EXPECT_EQ(IsDrawn("\"Begin the mission\""), isLeader);
        EXPECT_EQ(IsDrawn("\"Advertise\""), isLeader);
    };
    expectCommands(true);
    for (bool isLeader : {false, true}) {           // somebody else becomes the leader, and gives it back
        Receive(MSG_PARTY_LEADERSHIP, u32(isLeader));
        expectCommands(isLeader);
    }
    for (bool isLeader : {false, true}) {           // the player joins another party, and leaves it
        Receive(MSG_OWN_PARTY, SERVER_PARTY, u32(isLeader));
        expectCommands(isLeader);
    }
    // Locking the party closes the party search. After a single unlock it can be opened again,
    // with the leader's commands.
    SetRole(LOCKED_LEADER);
    EXPECT_FALSE(FindFrame(GM_WINDOW_PARTY_SEARCH));
    Receive(MSG_PARTY_LOCKED, UNLOCKED);
    OpenWindow(GM_WINDOW_PARTY_SEARCH);
    expectCommands(true);
}

// Everybody sees which of the others are ready.
TEST_F(PartyRanks, ReadyMembersAreMarked) {
    // The mark is recognised by the text that is drawn for it.
    const std::string mark = "@301080";
    for (Role role : {LEADER, MEMBER}) {
        SetRole(role);
        for (bool isReady : {true, false}) {
            Receive(MSG_PLAYER_READY, SERVER_PARTY, TAM, u32(isReady));
            net.AdvanceTime(100);
            EXPECT_EQ(IsDrawn(mark), isReady) << "role " << role;
        }
        // The loop ended with Tam not being ready, so a mark here could only come from the
        // player's own report.
        net.Do([] { PyCliRequestPlayerFlag2(true); });
        net.AdvanceTime(100);
        EXPECT_FALSE(IsDrawn(mark)) << "only the player has reported to be ready";
    }
}

// The menu in the corner of the screen has other commands for observers. They have no character whose items, skills or
// quests they could open.
TEST_F(PartyRanks, MenuDependsOnSituation) {
    // Each row has the state of one command in three situations, which the test goes through from
    // left to right in a single session.
    const struct { u32 command; std::string inTown, inCombat, asObserver; } rows[] = {
        {GM_MENU_BAGS, "enabled", "enabled", DISABLED},
        {GM_MENU_HERO, "enabled", "enabled", DISABLED},
        {GM_MENU_SKILLS, "enabled", "enabled", DISABLED},
        {GM_MENU_INVENTORY, "enabled", "enabled", DISABLED},
        {GM_MENU_QUESTS, "enabled", "enabled", DISABLED},
        {GM_MENU_LOG_OUT, "enabled", "enabled", "enabled"},
        {GM_MENU_GUILD, "enabled", "enabled", "enabled"},
        {GM_MENU_OBSERVE, "enabled", DISABLED, HIDDEN},
        {GM_MENU_STOP_OBSERVING, HIDDEN, HIDDEN, "enabled"},
        {GM_MENU_PARTY, HIDDEN, "enabled", "enabled"},
        {GM_MENU_PARTY_SEARCH, "enabled", HIDDEN, HIDDEN},
    };
    const auto getState = [&](u32 command) {
        // Availability is asked first, because a command that isn't in the menu is expected as
        // hidden and not as disabled.
        if (!Query([=] { return GmStartMenuIsAvailable(command); }))
            return HIDDEN;
        return Query([=] { return GmStartMenuIsEnabled(command); }) ? "enabled" : DISABLED;
    };
    for (const auto& row : rows)
        EXPECT_EQ(getState(row.command), row.inTown) << "command " << row.command;
    // Travelling needs the server's replies. They stay on for the rest of the test, as observing
    // loads a world as well and no requests are compared here.
    SetServerSilent(false);
    TravelTo(SERVER_MEADOW);
    for (const auto& row : rows)
        EXPECT_EQ(getState(row.command), row.inCombat) << "command " << row.command;
    Observe();
    for (const auto& row : rows)
        EXPECT_EQ(getState(row.command), row.asObserver) << "command " << row.command;
}

TEST_F(HallRanks, PartiesCanAlwaysGrow) {
    constexpr u32 firstHireling = 500;
    SetRole(ALONE);
    // Adds as many hirelings as the limit allows members, and the player comes on top. With a
    // limit of 8 that would be 9 in the party, and the field for inviting still has to be there.
    for (u32 i = 0; i < Query(PtUtilGetMapPartyLimit); ++i)
        Receive(MSG_HENCHMAN_JOINED, SERVER_PARTY, firstHireling + i, ServerEncoded(100'910).c_str(), 1, 20);
    net.AdvanceTime(100);
    EXPECT_TRUE(IsDrawn("Type a name to invite"));
}

TEST_F(HallRanks, OnlyLeadersEnterBattles) {
    constexpr u32 startButton = 0, cancelButton = 1;
    for (Role role : {LEADER, MEMBER}) {
        const bool isLeader = role == LEADER;
        SetRole(role);
        EXPECT_EQ(Use(FindInParty({startButton})), isLeader ? "enter battle" : HIDDEN);
        // From here on, the same start button leaves the battle instead of entering one. Both this
        // button and the one in the battle's window are hidden for a member.
        Receive(MSG_BATTLE_ENTERED, 0);
        net.AdvanceTime(100);
        EXPECT_EQ(Use(FindFrame(GM_WINDOW_PARTY_BATTLE, {cancelButton})), isLeader ? "leave battle" : HIDDEN);
        // Tam leads if the player is a member, so the member sees a text about Tam where the
        // leader has the choice.
        EXPECT_EQ(IsDrawn("Tam Birchley is choosing"), !isLeader) << GetDrawing();
        EXPECT_EQ(Use(FindInParty({startButton})), isLeader ? "leave battle" : HIDDEN);
        // Ends the battle, so the next role starts with a button that enters one.
        Receive(MSG_BATTLE_LEFT);
    }
}

// Everybody sees that there is a battle to join. For that, the leader has to enter the party first.
TEST_F(HallRanks, OnlyLeadersJoinBattles) {
    constexpr u32 battle = 4, type = 0, number = 0, battleKey = 30, tournament = 0, canJoin = 1, seconds = 60;
    // Two battles are known: number 3 with key 29 and number 4 with key 30. They let the last line
    // tell which of them the client joins.
    Receive(MSG_BATTLE, battle - 1, type, u"Hill Guard", number, battleKey - 1, tournament);
    Receive(MSG_BATTLE, battle, type, u"Mill Wardens", number, battleKey, tournament);
    // The leader comes last, because the lines after the loop continue with the battle that the
    // leader has asked to enter.
    for (Role role : {MEMBER, LEADER}) {
        SetRole(role);
        for (u32 key : {battleKey - 1, battleKey}) {            // the player then prefers the second battle
            Receive(MSG_MISSION_EVENT, ServerEncoded(100'920).c_str(), canJoin, key, seconds);
            Click("\"Join\"");
        }
        // The leader clicks "Join" twice, but the party is entered once. The client only remembers
        // the choice until it has entered.
        EXPECT_EQ(TakeRequests(), role == LEADER ? "enter battle" : "");
        EXPECT_TRUE(role == LEADER || WaitForText("Only the party's leader can do that")) << GetDrawing();
    }
    Receive(MSG_BATTLE_ENTERED, 0);
    // Once the battle is entered, the client joins by itself, and it takes battle 4, whose button
    // was clicked last.
    EXPECT_EQ(TakeRequests(), "join battle 4, \"\"");
}

TEST_F(CombatRanks, CompanionsObeyOnlyTheirPlayer) {
    // Players without a hero can only place the party's flag, and only if they lead the party.
    enum Status { WITH_HERO, LEADS_OTHERS, FOLLOWS, STATUSES };
    // Single bits, so that a party can combine them: 1 | 2 | 4 has the player's hero and Tam's,
    // who leaves again.
    enum : u32 { OWN_HERO = 1, TAMS_SAME_HERO = 2, TAMS_HERO_LEAVES = 4, HIRELING = 8 };
    constexpr u32 targetButton = HERO_MODES + 5, skill = 3201, slots = SKILLBAR_SLOTS;
    const auto press = [&](u32 key) {
        net.Do([=] { GmViewOnKeyDown({key}); });
        net.AdvanceTime(100);
    };
    // The key starts placing a flag, and the compass is then told the point in the world. Key
    // number 0 is the party's flag and 1 that of the first hero.
    const auto placeFlag = [&](u32 flag) {
        net.Do([=] {
            constexpr Vec2 point = {100, 100};
            GmViewOnKeyDown({GM_KEY_FLAG + flag});
            FrameSendMessage(GmViewChildFrame(GM_CHILD_COMPASS), COMPASS_MSG_PLACE_AT_WORLD_POINT, &point);
        });
        return TakeRequests();
    };
    const auto command = [&](u32 button) {
        // Opens the hero's window if it is closed. Without an own hero it doesn't open, so the
        // frame is 0 and the result HIDDEN.
        if (!FindFrame(GM_WINDOW_HERO_COMMANDER))
            press(GM_KEY_COMMAND_HERO);
        return Use(FindFrame(GM_WINDOW_HERO_COMMANDER, {button}));
    };
    const auto useSkill = [&] {
        press(GM_KEY_HERO_SKILL);
        return TakeRequests();
    };
    // Each command that can be taken back is followed by the one that does it.
    const struct { const char* name; std::function<std::string()> use; std::string expected[STATUSES]; } commands[] = {
        {"place the party's flag", [&] { return placeFlag(0); },
         {"party flag 100, 100, 0", "party flag 100, 100, 0", ""}},
        {"place the hero's flag", [&] { return placeFlag(1); }, {"hero flag 90, 100, 100, 0", "", ""}},
        {"remove the flags",
         [&] {
             // A flag is removed by placing it at infinity. One key does so for the party and the
             // hero, as far as the player commands them.
             press(GM_KEY_CLEAR_FLAGS);
             return TakeRequests();
         },
         {"party flag inf, inf, 0; hero flag 90, inf, inf, 0", "party flag inf, inf, 0", ""}},
        {"change the hero's mode", [&] { return command(HERO_AVOID); }, {"hero mode 90, 2", HIDDEN, HIDDEN}},
        {"lock the hero's target",
         [&] {
             // The target is whoever is selected. The foe stays selected in the following rows,
             // and "use the hero's skill" expects it as its target, so that row has to come later.
             net.Do([] { AgentViewSelect(SERVER_FOE); });
             return command(targetButton);
         },
         {"hero target 90, " + std::to_string(SERVER_FOE), HIDDEN, HIDDEN}},
        {"unlock it", [&] { return command(targetButton); }, {"hero target 90, 0", HIDDEN, HIDDEN}},
        {"put down what the hero carries",
         [&] {
             // While the hero carries something, the button for the target puts it down instead.
             // The hands are emptied afterwards, so that the next row finds the hero as before.
             Carry(HERO, BUNDLE);
             const std::string request = command(targetButton);
             Carry(HERO, 0);
             return request;
         },
         {"drop hero bundle 90", HIDDEN, HIDDEN}},
        {"suppress the hero's skill",
         [&] {
             // The skill is suppressed with its key and then by clicking its slot. The two
             // requests cancel each other out, so the skill can be used in the next row. Without a
             // hero there is no slot, and nothing is added.
             net.Do([] { g_view.suppressesActions = true; });       // as long as the key is held
             std::string requests = useSkill();
             constexpr u32 skills = HERO_MODES + 2;
             if (const HFrame slot = FindFrame(GM_WINDOW_HERO_COMMANDER, {skills, 0}))
                 requests += "; " + Use(slot);
             net.Do([] { g_view.suppressesActions = false; });
             return requests;
         },
         {"toggle hero skill 90, 0; toggle hero skill 90, 0", "", ""}},
        {"use the hero's skill", useSkill, {"use hero skill 90, 3201, 0, " + std::to_string(SERVER_FOE), "", ""}},
        {"cancel it",
         [&] {
             // The client now takes the skill as being in use, so the same key cancels it.
             Receive(MSG_SKILL_ACTIVATED, HERO, skill, 0);
             return useSkill();
         },
         {"cancel hero skill 90, 3201, 0", "", ""}},
    };
    const struct { const char* name; Role role; u32 companions; Status status; } parties[] = {
        {"own hero", LEADER, OWN_HERO, WITH_HERO},
        {"own hero as a member", MEMBER, OWN_HERO, WITH_HERO},
        {"both have the same hero", LEADER, OWN_HERO | TAMS_SAME_HERO, WITH_HERO},
        {"Tam's hero has left", LEADER, OWN_HERO | TAMS_SAME_HERO | TAMS_HERO_LEAVES, WITH_HERO},
        {"Tam's hero", LEADER, TAMS_SAME_HERO, LEADS_OTHERS},
        {"Tam's hero as a member", MEMBER, TAMS_SAME_HERO, FOLLOWS},
        {"hireling", LEADER, HIRELING, LEADS_OTHERS},
        {"hireling as a member", MEMBER, HIRELING, FOLLOWS},
    };
    RunOnServer(SendFollowers);
    // The commands run one after the other in the same party, and the role is set just once for
    // each, so a row finds what the rows before it left.
    for (const auto& party : parties) {
        SetRole(party.role);
        RunOnServer([=](ServerLink& link) {
            constexpr u32 hero = 1, level = 12, skills[slots] = {skill}, copies[slots] = {};
            // One skill is in the first slot, and the other slots are zero because the initialiser
            // names no more values.
            link.Send(MSG_SKILL_BAR, HERO, slots, skills, slots, copies, 1);
            // Tam's hero has the same hero number and is sent first, so the client has to tell the
            // two apart by owner or agent.
            if (party.companions & TAMS_SAME_HERO)
                link.Send(MSG_HERO_JOINED, SERVER_PARTY, TAM, TAMS_HERO, hero, level);
            if (party.companions & OWN_HERO)
                link.Send(MSG_HERO_JOINED, SERVER_PARTY, SERVER_PLAYER, HERO, hero, level);
            else
                link.Send(MSG_HERO_DEACTIVATED, HERO);
            // Tam's hero leaves after both have joined. The player's hero with the same number
            // must remain under command.
            if (party.companions & TAMS_HERO_LEAVES)
                link.Send(MSG_HERO_LEFT, SERVER_PARTY, TAM, TAMS_HERO);
            if (party.companions & HIRELING)
                link.Send(MSG_HENCHMAN_JOINED, SERVER_PARTY, SERVER_HIRELING, u"", 1, level);
        });
        for (const auto& [name, use, expected] : commands)
            EXPECT_EQ(use(), expected[party.status]) << name << ", " << party.name;
    }
}

TEST_F(CombatRanks, PetsObeyOnlyTheirPlayer) {
    // Telling a pet to avoid fights takes two requests: its target is cleared and its mode set to
    // 2.
    const char* order = "hero target 91, 0; hero mode 91, 2";
    // A key of 0 means that no key is pressed, and the pet's button in the party window is clicked
    // instead.
    const struct { const char* name; u32 owner, key; std::string expected; } cases[] = {
        {"player's pet", SERVER_PLAYER_AGENT, GM_KEY_COMMAND_PET, order},
        {"player's pet, with the key for that of a hero", SERVER_PLAYER_AGENT, GM_KEY_COMMAND_PET + 1, HIDDEN},
        {"hero's pet", HERO, GM_KEY_COMMAND_PET + 1, order},
        {"another player's pet", u32(TAMS_AGENT), GM_KEY_COMMAND_PET, HIDDEN},
        {"another player's pet, with its button in the party window", u32(TAMS_AGENT), 0, HIDDEN},
    };
    RunOnServer(SendFollowers);
    for (const auto& [name, owner, key, expected] : cases) {
        // Removes the pet of the case before, so that it has just the owner who is sent next.
        Receive(MSG_PET_REMOVED, PET);
        Receive(MSG_PET, PET, owner, u"", 0, 0, 0);
        if (key)
            net.Do([=] { GmViewOnKeyDown({key}); });
        for (HFrame button : FindFrames(FindInParty(), CtlBtnProc))
            if (!key && GetLabel(button) == "2")    // the hero has number 1
                Click(GetCentre(button));
        net.AdvanceTime(100);
        HFrame button = 0;
        // The player's pet and that of a hero have windows with consecutive numbers, and the test
        // accepts either. If neither is open, the button stays 0 and counts as hidden.
        for (u32 window : {u32(GM_WINDOW_PET_COMMANDER), GM_WINDOW_PET_COMMANDER + 1u})
            if (FindFrame(window))
                button = FindFrame(window, {HERO_AVOID});
        EXPECT_EQ(Use(button), expected) << name;
    }
}

// A pet fights as long as it has a target. After that, it does again what it did before.
TEST_F(CombatRanks, PetsReturnToPreviousModeAfterFight) {
    RunOnServer(SendFollowers);
    Receive(MSG_PET_REMOVED, PET);
    Receive(MSG_PET, PET, SERVER_PLAYER_AGENT, u"", 0, 0, HERO_GUARD);
    const auto toggleWindow = [&] { net.Do([] { GmViewOnKeyDown({GM_KEY_COMMAND_PET}); }); };
    // The button works both ways: it starts the fight with the selected foe, and ends it while the
    // pet is fighting.
    const auto toggleFight = [&] { return Use(FindFrame(GM_WINDOW_PET_COMMANDER, {HERO_FIGHT})); };
    toggleWindow();
    net.Do([] { AgentViewSelect(SERVER_FOE); });
    // In the second pass the window is closed and opened during the fight, so the earlier mode has
    // to be remembered outside it.
    for (bool opensWindowAgain : {false, true}) {
        net.AdvanceTime(100);
        EXPECT_EQ(toggleFight(), StrFormat("hero target 91, %u; hero mode 91, 0", SERVER_FOE));
        // The server is silent, so the test itself confirms the target and the mode. Without this,
        // the client wouldn't take the pet as fighting.
        Receive(MSG_HERO_TARGET, PET, SERVER_FOE);
        Receive(MSG_HERO_MODE, PET, HERO_FIGHT);
        if (opensWindowAgain) {
            toggleWindow();
            toggleWindow();
            net.AdvanceTime(100);
        }
        // The target is cleared and the mode returns to 1, which is HERO_GUARD, the mode with
        // which the pet was sent.
        EXPECT_EQ(toggleFight(), "hero target 91, 0; hero mode 91, 1");
        // Confirms the end of the fight, so the second pass starts like the first.
        Receive(MSG_HERO_TARGET, PET, 0);
        Receive(MSG_HERO_MODE, PET, HERO_GUARD);
    }
}

// A dead player can follow the others with the camera.
TEST_F(CombatRanks, OnlyDeadPlayersWatchTheirParty) {
    RunOnServer(SendFollowers);
    SetRole(MEMBER);
    Receive(MSG_HERO_JOINED, SERVER_PARTY, SERVER_PLAYER, HERO, 1, 12);
    for (bool isDead : {false, true}) {
        // The state is set directly in the client's view, and 0 makes the player alive.
        net.Do([=] { AgentViewCharStateFlags(SERVER_PLAYER_AGENT, isDead ? u32(AV_STATE_DEAD) : 0); });
        net.AdvanceTime(100);
        const auto select = [&](u32 agent) {
            // Sends the request that a click on a character causes, so no position in the world or
            // in the party window is needed.
            const SelectRequestMsg click = {SELECT_REQUEST_CLICK | SELECT_REQUEST_ONLY, agent};
            net.Do([&] { NotifyWindows(UI_MSG_SELECT_REQUEST, click); });
            return TakeRequests();
        };
        EXPECT_EQ(select(TAMS_AGENT), isDead ? "watch player 2" : "");
        EXPECT_EQ(select(HERO), isDead ? "watch agent 90" : "");
        EXPECT_EQ(select(SERVER_WARDEN), "") << "isn't in the party";
    }
}

// Observers see the world from the position of the characters, but have none that they could control.
TEST_F(CombatRanks, ObserversCommandNobody) {
    // The requests that a player sends with these keys, without their fields. All other keys are only tried by the
    // observer.
    const std::pair<u32, const char*> requestsByKey[] = {
        {GM_KEY_ACT, "attack"}, {GM_KEY_WEAPON_SET + 1, "weapon set"}, {GM_KEY_STRAFE_LEFT, "walk direction"},
        {GM_KEY_TURN_LEFT, "turn"}, {GM_KEY_SKILL, "use skill"}, {GM_KEY_FORWARD, "walk direction"},
        {GM_KEY_CANCEL, "cancel"}, {GM_KEY_AUTORUN, "walk direction"}, {GM_KEY_FOLLOW, "follow"},
        {GM_KEY_TEMPLATES + 4, "save build"},
    };
    const auto press = [&](u32 command) {
        // The map binds the tested command to F12 and nothing to the other keys. So any command
        // can be tried with the same key, even those without a key by default.
        std::vector<u32> keys(ConstKeyCount, 0);
        keys[EvtKeyF12] = command;
        net.Do([&] {
            FrameSetKeyMap(ConstKeyCount, keys.data());
            AgentViewSelect(SERVER_FOE);
        });
        // Selecting the foe or the end of the previous command may have caused requests, which
        // don't belong to this one.
        TakeRequests();
        // The key is held for a while, because walking and turning last as long as their keys are
        // down.
        net.Window().KeyDown(EvtKeyF12);
        net.AdvanceTime(200);
        net.Window().KeyUp(EvtKeyF12);
        net.AdvanceTime(200);
        // Saving a build opens a window and sends nothing, so the window stands for it in the
        // result. This is tested before the windows are closed.
        const std::string requests = FindFrame(GM_WINDOW_TEMPLATE_SAVE_SKILL) ? "save build" : TakeRequests();
        if (command == GM_KEY_AUTORUN || command == GM_KEY_WORLD_MAP)
            net.Window().Key(EvtKeyF12);            // turns it off again
        // Leaves the client as it was: an open window or a focused field could take the next key
        // for itself.
        net.Do([] {
            GmViewCloseWindows();
            FrameSetFocus(0);
        });
        net.AdvanceTime(500);
        return requests;
    };
    RunOnServer(SendFollowers);
    // Compares just the beginning, as the fields depend on the position and the direction. For
    // "turn", the first four characters are enough.
    for (const auto& [command, request] : requestsByKey) {
        const std::string requests = press(command);
        EXPECT_EQ(requests.substr(0, std::strlen(request)), request) << "command " << command << ": " << requests;
    }
    // Tried apart from the table, because this command needs something to drop.
    Carry(SERVER_PLAYER_AGENT, BUNDLE);
    EXPECT_EQ(press(GM_KEY_DROP_BUNDLE), "drop bundle");

    const std::string followFirstMember = StrFormat("watch player %u", SERVER_PLAYER);
    // The world for observers only loads while the server answers. It is silenced again
    // afterwards, so that its replies don't influence the commands.
    SetServerSilent(false);
    Observe();
    SetServerSilent(true);
    // Goes through all numbers from the first command to the last, so a new command in this range
    // is tried for observers without a change here. Watching a member of the party is the one
    // request that is expected.
    for (u32 command = GM_KEY_ACT; command <= ConstKeyLastCommand; ++command)
        EXPECT_EQ(press(command), command == GM_KEY_MEMBER ? followFirstMember : "") << "command " << command;
}
