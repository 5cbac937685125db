/*
 * Acts out clicks, typing and server messages in the client's windows, and compares the request
 * that results with the entry that was chosen. A row of a table holds a name, the steps, the text
 * shown before the last step, and the request that the last step causes. Check gets a step that
 * prepares the window, a finder for that text, and the rows. The constructors of the fixtures send
 * the guild or the parties that their tests start from. Changes such as a departed member or a
 * whisper's recipient last beyond their row, so the order of the rows matters.
 */
#include "Game/Client/CommCli.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/PyCli.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerSocial.h"
#include "Tests/Ui/Game/Guilds.h"
#include "Tests/Ui/SentAsShown/SentAsShown.h"
#include "Ui/Game/Chat/GmChat.h"
#include "Ui/Game/GmViewInt.h"

#include <regex>

namespace {

// Tests requests that concern other players: friends, chat, guilds and parties. SentAsShown.h explains the tables.

constexpr const char* MENU_BUTTON = "@151338";      // an image; opens the menu of a row with a friend or member

// The list keeps the name under which a friend was added, but a whisper has to reach the name that
// the friend uses now. Ida Corrin is renamed to Pim Alder for this reason: her menu still sends
// "Ida Corrin", while the whisper goes to "Pim Alder".
TEST_F(SentAsShown, FriendsAreChangedAsNamed) {
    OpenWindow(GM_WINDOW_FRIENDS);
    RunOnAuthServer([](ServerLink& link) {
        constexpr u32 online = 1;
        link.Send(AUTH_MSG_FRIEND, 101, SERVER_TOWN, FRIEND_FRIEND, online, u"Ida Corrin");
        link.Send(AUTH_MSG_FRIEND_RENAMED, 101, u"Ida Corrin", u"Pim Alder");
        link.Send(AUTH_MSG_FRIEND, 102, SERVER_TOWN, FRIEND_FRIEND, online, u"Hob Tanner");
        // Both messages carry the number 103, so the second one changes the entry of the first.
        // The row "stop ignoring" needs Tam Birchley to be in the list of ignored players.
        for (u32 type : {FRIEND_FRIEND, FRIEND_IGNORED})            // moved to the other list
            link.Send(AUTH_MSG_FRIEND, 103, SERVER_TOWN, type, online, u"Tam Birchley");
        // Two ignored players are needed: one becomes a friend when the name is typed, the other
        // through the menu.
        link.Send(AUTH_MSG_FRIEND, 104, SERVER_TOWN, FRIEND_IGNORED, online, u"Abel Reed");
        link.Send(AUTH_MSG_FRIEND, 105, SERVER_TOWN, FRIEND_IGNORED, online, u"Sorrel Finch");
    });
    // Press the mouse button on the row's menu button, move to the entry, and release the button there.
    const auto choose = [&](const char* name, const char* entry) {
        // The step runs after this lambda has returned, so it holds copies of the two pointers
        // instead of references to the parameters.
        return [=, this] {
            // Many rows have the same button image. Only its column is taken from the one that is
            // found; the height comes from the name, which picks the row.
            net.Window().Move(FindText(MENU_BUTTON).x, FindText(name).y);
            Settle();
            net.Window().Press();
            Settle();
            // The entry is looked up only now, because the menu isn't there until the button is
            // held down.
            const Vec2 position = FindText(entry);
            net.Window().Move(position.x, position.y);
            Settle();
            net.Window().Release();
        };
    };
    const auto doubleClick = [&](const char* name) { return [=, this] { Click(name, 2); }; };
    // The number after "friend" is the list that the player goes to: 1 for friends, 2 for ignored
    // players, 0 for neither. A new player's name is sent twice, that of a player who is already
    // in a list once.
    const Row rows[] = {
        {"add", {"Type a name to add", u"Pell Harrow", pressEnter}, "", "friend 1, \"Pell Harrow\", \"Pell Harrow\""},
        {"ignore", {"Type a name to ignore", u"Wren Ashby", pressEnter},
         "", "friend 2, \"Wren Ashby\", \"Wren Ashby\""},
        {"add an ignored player", {"Type a name to add", u"Abel Reed", pressEnter}, "", "friend 1, \"Abel Reed\""},
        {"remove", {choose("Hob Tanner", "Remove Hob Tanner")}, "", "friend 0, \"Hob Tanner\""},
        {"stop ignoring", {choose("Tam Birchley", "Stop ignoring")}, "", "friend 0, \"Tam Birchley\""},
        {"whisper", {doubleClick("Ida Corrin"), u"Hello", pressEnter}, "", "chat \"\"Pim Alder,Hello\", 0"},
        {"ignore a friend", {choose("Ida Corrin", "Ignore Ida Corrin")}, "", "friend 2, \"Ida Corrin\""},
        {"befriend an ignored player", {choose("Sorrel Finch", "Add Sorrel Finch")}, "", "friend 1, \"Sorrel Finch\""},
    };
    Check(forgetRequests, noDescription, rows);

    // The window shows the status that others see, also when it opens again.
    for (const auto& [shown, chosen, status] :
         {std::tuple{"\"Online\"", "\"Busy\"", FRIEND_BUSY}, {"\"Busy\"", "\"Online\"", FRIEND_ONLINE}}) {
        // This click is also the check that the window shows the right status. The second pass can
        // only find "Busy" if the window that the first pass opened again still shows it.
        Click(shown);
        Click(chosen);
        EXPECT_TRUE(WaitForLog(StrFormat("online status       %u", status)));
        net.Do([] { GmViewCloseWindow(GM_WINDOW_FRIENDS); });
        OpenWindow(GM_WINDOW_FRIENDS);
    }
}

// The rows share one chat window and build on each other: the recipient that the third row chooses
// is used by the next two, until "Nearby" is chosen.
TEST_F(SentAsShown, ChatReachesOnlyChosenChannel) {
    // Someone else's whisper must not redirect the next one. After this step, the whisper key
    // still has to lead to Ida Corrin, to whom the row before wrote.
    const Step hobWhispers = [&] { net.Do([] { ChatEditNoteWhisper(u"Hob Tanner"); }); };
    // The row before types a letter that isn't sent, so its line is still being edited. Without
    // this step, that letter would get into the whisper to Tam Birchley.
    const Step discardLine = [&] { PressKey(EvtKeyEscape); };
    const Step tamSpeaks = [&] {
        net.Do([] { GmViewSendToChild(GM_CHILD_CHAT, GM_CHAT_OPEN_FULL); });    // names only work in the open chat
        // The text comes first and its author in the next message; together they make one line.
        // The query copies the encoded text into a string, and this temporary string lives until
        // Receive has returned, so the pointer from c_str() stays valid during the call.
        Receive(MSG_TEXT, Query([] { return std::u16string(TextEncodePlain(u"Hello")); }).c_str());
        Receive(MSG_TEXT_FROM_NAME, CHAT_ALL, u"Tam Birchley", u"");
    };
    // Shift and apostrophe give a double quote on a US keyboard, the character with which whispers
    // begin in the requests below. Shift has to be released again, or it would be held during the
    // typing that follows.
    const Step pressWhisperKey = [&] {
        constexpr u32 apostrophe = 3;
        net.Window().KeyDown(EvtKeyShift);
        net.Window().Key(apostrophe);
        net.Window().KeyUp(EvtKeyShift);
    };
    // The first character of a chat request names the channel: ! for the one selected at the
    // start, # for the one whose prefix was typed, and a double quote for a whisper, followed by
    // recipient, comma and text. "/report" becomes a report only while a whisper's recipient is
    // chosen; otherwise it is sent as plain chat.
    const Row rows[] = {
        {"selected channel", {pressEnter, u"Hello", pressEnter}, "", "chat \"!Hello\", 0"},
        {"channel of a prefix", {pressEnter, u"#Only for us", pressEnter}, "", "chat \"#Only for us\", 0"},
        {"whisper", {pressEnter, "\"Whisper\"", u"Ida Corrin", pressEnter, u"Psst", pressEnter},
         "", "chat \"\"Ida Corrin,Psst\", 0"},
        {"whisper to the same recipient after another whisper", {hobWhispers, pressWhisperKey, u"Psst", pressEnter},
         "", "chat \"\"Ida Corrin,Psst\", 0"},
        {"report of the recipient", {pressEnter, u"/report", pressEnter, "\"Report\""},
         "", "report player \"Ida Corrin\", 0"},
        {"report without a recipient", {pressEnter, "\"Nearby\"", u"/report", pressEnter}, "", "chat \"/report\", 0"},
        {"letters that others can't read", {pressEnter, u"\u0416", pressEnter}, "", ""},
        {"whisper to the author of a line", {discardLine, tamSpeaks, "\"Tam Birchley\"", u"Psst", pressEnter},
         "", "chat \"\"Tam Birchley,Psst\", 0"},
    };
    // Hide the filters, which have the same names as the channels.
    net.Do([] { GmViewSendToChild(GM_CHILD_CHAT, GM_CHAT_COLLAPSE); });
    Check(forgetRequests, noDescription, rows);
}

// Puts the player at the head of a guild whose members cover the ranks that the commands depend
// on, and provides steps for its window. The steps look up texts when they run, so they can be
// created before the window is open.
class GuildRequests : public SentAsShown {
protected:
    // The requests show a guild either by this number, as in "remove ally 3", or by its key, as in
    // "<03>".
    static constexpr u32 MILL_WARDENS = 2, HILL_GUARD = 3, REED_SINGERS = 4;        // other guilds

    // The base class is constructed first, so messages can already be received here. The test
    // framework creates a new fixture for each test, which therefore starts with all five members
    // again.
    GuildRequests() {
        constexpr u32 date = 45'100, online = 1;
        const std::pair<const char16_t*, u32> members[] = {
            {u"Corin Ash", GUILD_RANK_OFFICER}, {u"Ida Corrin", GUILD_RANK_MEMBER}, {u"Hob Tanner", GUILD_RANK_MEMBER},
            {u"Tam Birchley", GUILD_RANK_INVITED}, {u"Sorrel Finch", GUILD_RANK_GUEST}};
        Receive(MSG_OWN_GUILD_RANK, GUILD_RANK_LEADER);
        for (const auto& [name, rank] : members)
            Receive(MSG_GUILD_MEMBER, name, u"", u"Maud Ferrow", u"", 0, date, online, 0, rank);
    }
    // Requests about the guild begin with a number that counts up.
    std::string HideChanges(const std::string& text) override {
        // With a counter of 7, "remove ally 7, 3" becomes "remove ally 3". The pattern needs a
        // comma after the number, so a number at the end stays, and only the first match is
        // removed, which keeps later arguments comparable.
        return std::regex_replace(text, std::regex(" \\d+, "), " ", std::regex_constants::format_first_only);
    }
    // Opens the window again, which forgets the requests that the silent server hasn't answered.
    Step OpenPage(const char* tab) {
        // The tab's name is copied into the step, which runs after OpenPage has returned. A null
        // tab leaves the page with which the window opens.
        return [=, this] {
            net.Do([] { GmViewCloseWindow(GM_WINDOW_GUILD); });
            OpenWindow(GM_WINDOW_GUILD);
            // Make the window large enough for all members.
            net.Do([] { FrameSetRect(GmViewGetWindow(GM_WINDOW_GUILD), {60, 100}, {440, 600}); });
            AdvanceTime(500);
            if (tab)
                Click(tab);
        };
    }
    // The button's column and the member's height together give the point to click, as the same
    // image stands in several rows. Time then passes so that the next step finds the open menu.
    Step OpenMenu(const char* member) {
        return [=, this] {
            const f32 menuButton = FindText(MENU_BUTTON).x;
            net.Window().Click(menuButton, FindText(member).y);
            AdvanceTime(500);
        };
    }
    // The vertical axis points up, so subtracting 25 from the label's height leads to the input
    // field below it.
    Step ClickBelow(const char* label) {
        return [=, this] {
            const Vec2 position = FindText(label);
            net.Window().Click(position.x, position.y - 25);
        };
    }
};

// Commands from a member's menu ask a question first. The request must name the member in that
// question, even if the list changes or an earlier question was answered with no.
TEST_F(GuildRequests, ApplyToNamedMember) {
    // Hob Tanner isn't added again, so the row that promotes him has to come before the one that
    // uses this step. His departure moves the list while the question about Ida Corrin is open.
    const Step hobLeaves = [&] { Receive(MSG_GUILD_MEMBER_LEFT, u"Hob Tanner"); };
    // The number sent with invitations is their kind: 2 for a member, 1 for a guest. In the row
    // that answers no, the first question is about handing over the guild and the second about
    // expelling the same member, so a command left over from the first would show.
    const Row rows[] = {
        {"promote", {OpenMenu("\"Hob Tanner"), "Make Hob Tanner", "\"Yes\""},
         "Make Hob Tanner an officer? Yes No", "promote guild member \"Hob Tanner\""},
        {"demote", {OpenMenu("\"Corin Ash"), "Demote Corin Ash", "\"Yes\""},
         "Demote Corin Ash to member? Yes No", "demote guild member \"Corin Ash\""},
        {"hand over", {OpenMenu("\"Corin Ash"), "to Corin Ash", "\"Yes\""},
         "Hand the guild over to Corin Ash? You will no longer lead it. Yes No", "hand over guild \"Corin Ash\""},
        {"cancel an invitation", {OpenMenu("\"Tam Birchley"), "Withdraw", "\"Yes\""},
         "Withdraw the invitation to Tam Birchley? Yes No", "cancel guild invitation 2, \"Tam Birchley\""},
        {"remove a guest", {OpenMenu("\"Sorrel Finch"), "Sorrel Finch's visit", "\"Yes\""},
         "End Sorrel Finch's visit? Yes No", "remove guest \"Sorrel Finch\""},
        {"expel while another member leaves", {OpenMenu("\"Ida Corrin"), "Expel Ida", hobLeaves, "\"Yes\""},
         "Expel Ida Corrin from the guild? Yes No", "remove guild member \"Ida Corrin\""},
        {"another command after answering no",
         {OpenMenu("\"Corin Ash"), "to Corin Ash", "\"No\"", OpenMenu("\"Corin Ash"), "Expel Corin", "\"Yes\""},
         "Expel Corin Ash from the guild? Yes No", "remove guild member \"Corin Ash\""},
        {"invite a member", {ClickBelow("Invite a player"), u"Pim Alder", pressEnter, "\"Yes\""},
         "Invite Pim Alder into your guild for 100 gold? Yes No", "invite to guild \"Pim Alder\", 2"},
        {"invite a guest", {ClickBelow("Invite a guest"), u"Pim Alder", pressEnter, "\"Yes\""},
         "Invite Pim Alder as a guest for 100 gold? Yes No", "invite to guild \"Pim Alder\", 1"},
    };
    Check(OpenPage("\"Members\""), question, rows);
}

// Selecting a second guild must replace the first one: after "Hill Guard" and then "Mill Wardens",
// the request has to contain 2 instead of 3.
TEST_F(GuildRequests, ApplyToSelectedGuild) {
    Receive(MSG_GUILD_FACTION, SERVER_GUILD, 0, 700);
    const struct { u32 id; const char16_t* name; u32 role; } allies[] = {
        {MILL_WARDENS, u"Mill Wardens", GUILD_ALLY_MEMBER}, {HILL_GUARD, u"Hill Guard", GUILD_ALLY_MEMBER},
        {REED_SINGERS, u"Reed Singers", GUILD_ALLY_INVITED}};
    // SendAlly passes only a number and a role, so SendGuild has to provide the name that the list
    // shows and the rows click.
    for (const auto& [id, name, role] : allies) {
        SendGuild(*this, {id, name});
        SendAlly(*this, id, role);
    }
    // Changes the player's own guild and rank for the rest of the test, so the row that uses it is
    // the last one. The hall's key must then be that of Hill Guard, <03>.
    const Step joinHillGuard = [&] {
        Receive(MSG_OWN_GUILD, HILL_GUARD, GetGuildKey(HILL_GUARD).data(), GUILD_RANK_MEMBER);
    };
    // Invitations to the alliance have kind 0, both when they are sent and when they are
    // withdrawn.
    const Row rows[] = {
        {"expel", {"Hill Guard", "\"Expel\"", "\"Yes\""},
         "Expel Hill Guard from the alliance? Yes No", "remove ally 3"},
        {"expel another guild", {"Hill Guard", "Mill Wardens", "\"Expel\"", "\"Yes\""},
         "Expel Mill Wardens from the alliance? Yes No", "remove ally 2"},
        {"another guild after answering no",
         {"Hill Guard", "\"Expel\"", "\"No\"", "Mill Wardens", "\"Expel\"", "\"Yes\""},
         "Expel Mill Wardens from the alliance? Yes No", "remove ally 2"},
        {"visit", {"Hill Guard", "Visit the hall"}, "", "travel to hall <03>, 1"},
        {"withdraw an invitation", {"Reed Singers", "\"Withdraw\"", "\"Yes\""},
         "Withdraw the invitation to Reed Singers? Yes No", "cancel guild invitation 0, \"Reed Singers\""},
        {"invite a guild", {ClickBelow("Invite a guild"), u"Stone Choir", pressEnter, "\"Yes\""},
         "Invite Stone Choir into your alliance for 1 platinum? Yes No", "invite to guild \"Stone Choir\", 0"},
        {"go to the hall after joining another guild", {joinHillGuard, "\"Guild hall\""}, "", "travel to hall <03>, 1"},
    };
    Check(OpenPage("\"Alliance\""), question, rows);
}

// The player answers invitations from several guilds while some of them end or arrive. The 2 at
// the end of the requests is the kind, an invitation to become a member.
TEST_F(GuildRequests, AnswerSelectedInvitation) {
    const auto endInvitation = [&](u32 guild, u32 kind = GUILD_INVITE_MEMBER) {
        Receive(MSG_GUILD_INVITATION_ENDED, GetGuildKey(guild).data(), kind);
    };
    // The new invitation arrives after the first was declined, so the selection must not stay with
    // the guild that has gone.
    const Step replaceInvitation = [&] {
        endInvitation(MILL_WARDENS);
        SendGuildInvitation(*this, REED_SINGERS, u"Reed Singers", GUILD_INVITE_MEMBER);
    };
    // Mill Wardens then have two invitations of different kinds. Ending the one for a guest must
    // leave the one for a member, which the row accepts.
    const Step endInvitationToVisit = [&] {
        SendGuildInvitation(*this, MILL_WARDENS, u"Mill Wardens", GUILD_INVITE_GUEST);
        endInvitation(MILL_WARDENS, GUILD_INVITE_GUEST);
    };
    // Runs before the rows to restore both invitations. The first message takes away the guild
    // that the constructor set up, since invitations are for players without one.
    const Step receiveInvitations = [&] {
        Receive(MSG_NO_GUILD);
        for (const auto& [guild, name] : {std::pair{MILL_WARDENS, u"Mill Wardens"}, {HILL_GUARD, u"Hill Guard"}}) {
            // Ending an invitation before sending it again prevents duplicates, whatever the row
            // before did with it.
            endInvitation(guild);
            SendGuildInvitation(*this, guild, name, GUILD_INVITE_MEMBER);
        }
        Do(OpenPage(nullptr));
    };
    const Row rows[] = {
        {"accept", {"Mill Wardens", "\"Accept\""}, "", "accept guild invitation <02>, 2"},
        {"accept another one", {"Mill Wardens", "Hill Guard", "\"Accept\""}, "", "accept guild invitation <03>, 2"},
        {"decline", {"Hill Guard", "\"Decline\""}, "", "decline guild invitation <03>, 2"},
        {"accept a new one after declining",
         {"Mill Wardens", "\"Decline\"", replaceInvitation, "Reed Singers", "\"Accept\""},
         "", "accept guild invitation <04>, 2"},
        {"accept after the invitation to visit has ended", {endInvitationToVisit, "Mill Wardens", "\"Accept\""},
         "", "accept guild invitation <02>, 2"},
    };
    Check(receiveInvitations, noDescription, rows);
}

// Tam Birchley is in the player's party, with the hireling Odo Brackle. Ida Corrin and Hob Tanner, players 8 and 9,
// have invited the player to their parties, which have the same numbers.
class PartyRequests : public SentAsShown {
protected:
    // The same number, 40, in "remove henchman 40" and "remove player 40" shows that the window
    // remembers which of the two was selected, and not just a number.
    static constexpr u32 TAM = SERVER_HIRELING;     // a player can have the same number as a hireling

    // Names are sent before the players join, because the later messages refer to players by
    // number only.
    PartyRequests() {
        constexpr u32 isPresent = 1, level = 20;
        for (const auto& [number, name] : {std::pair{8u, u"Ida Corrin"}, {9u, u"Hob Tanner"}, {TAM, u"Tam Birchley"}})
            Receive(MSG_PLAYER_NAME, number, name);
        Receive(MSG_HENCHMAN_JOINED, SERVER_PARTY, SERVER_HIRELING, ServerEncoded(100'910).c_str(), 1, level);
        Receive(MSG_PLAYER_JOINED, SERVER_PARTY, TAM, isPresent);
        // The number serves both as the party and as its leader. The party must exist and have its
        // leader before the invitation refers to it.
        for (u32 party : {8, 9}) {
            Receive(MSG_PARTY, party);
            Receive(MSG_PLAYER_JOINED, party, party, isPresent);
            Receive(MSG_INVITED_BY_PARTY, party);
        }
    }
};

// Covers the lists of the party window: own members, invitations that were received, those that
// were sent, and heroes.
TEST_F(PartyRequests, ApplyToSelectedPlayer) {
    constexpr u32 hero = 1, level = 13, profession = 3;         // the player has another hero, too
    Receive(MSG_HERO_AVAILABLE, hero, level, profession, 0, CHARACTER_GUARD_FILE, 0, 0, 0);
    // These two parties were invited by the player, unlike parties 8 and 9, so the button
    // withdraws the invitation.
    for (const auto& [party, name] : {std::pair{11u, u"Sorrel Finch"}, {12u, u"Abel Reed"}}) {
        constexpr u32 isPresent = 1;
        Receive(MSG_PLAYER_NAME, party, name);
        Receive(MSG_PARTY, party);
        Receive(MSG_PLAYER_JOINED, party, party, isPresent);
        Receive(MSG_PARTY_INVITED, party);
    }
    // Removes Ida Corrin's invitation for good, so the rows that select it come earlier.
    const Step idaWithdraws = [&] { Receive(MSG_RECEIVED_INVITATION_ENDED, 8); };
    // Tam Birchley leaves while he is selected. The second press of "Dismiss" must then send
    // nothing, instead of dismissing whoever comes next in the list. The mouse moves to the lower
    // left corner, away from the button.
    const Step tamLeaves = [&] {
        Receive(MSG_PLAYER_LEFT, SERVER_PARTY, TAM);
        net.Window().Move(1, 1);
        AdvanceTime(1000);                          // until the button's tooltip has closed
    };
    const Row rows[] = {
        {"accept", {"Ida Corrin", "\"Accept\""}, "", "accept party invitation 8"},
        {"accept another invitation", {"Ida Corrin", "Hob Tanner", "\"Accept\""}, "", "accept party invitation 9"},
        {"decline", {"Hob Tanner", "\"Decline\""}, "", "decline party invitation 9"},
        {"dismiss a hireling", {"Odo Brackle", "\"Dismiss\""}, "", "remove henchman 40"},
        {"dismiss a player", {"Odo Brackle", "Tam Birchley", "\"Dismiss\""}, "", "remove player 40"},
        {"invite by name", {"Type a name", u"Pim Alder", pressEnter}, "", "invite by name \"Pim Alder\""},
        {"withdraw an invitation", {"Abel Reed", "\"Dismiss\""}, "", "cancel party invitation 12"},
        {"add a hero", {"Add a hero", "Brenna Holt"}, "", "add hero 1"},
        {"next invitation", {idaWithdraws, "Hob Tanner", "\"Accept\""}, "", "accept party invitation 9"},
        {"dismiss only one player", {"Tam Birchley", "\"Dismiss\"", tamLeaves, "\"Dismiss\""}, "", ""},
    };
    Check(forgetRequests, noDescription, rows);
}

// Choosing a mission and its rules must lead to both numbers in the request. The description that
// is shown belongs to the rules: 7 has "Where the Road Ends", and 8 has "The Restless Wisp".
TEST_F(PartyRequests, EnterSelectedMission) {
    enum : u32 { DESCRIPTION = 6 };
    const Step offerMissions = [&] {
        constexpr u32 iron = 100'955, duskstone = 100'950, road = 100'811, wisp = 100'817;      // numbers of strings
        constexpr u32 maps[] = {SERVER_TOWN, SERVER_MEADOW};
        // An option consists of its number in the request, its name and its description.
        constexpr PartyEntryOption rules[] = {{7, iron, road}, {8, duskstone, wisp}};
        // Ends the entry that the row before requested, so that the choices can be offered again.
        Receive(MSG_ENTRY_CANCELLED);
        net.Do([&] { NotifyWindows(UI_MSG_PARTY_ENTRY_CHOICES, PartyEntryChoices{maps, rules}); });
    };
    // The list of rules is opened by clicking its current choice. That is "Any" at first and
    // "Iron" after the first choice, so the second row names "Iron" twice: once to choose it, once
    // to open the list again.
    const Row rows[] = {
        {"mission and rules", {"Larkfield Market", "\"Any\"", "\"Iron\"", "\"Enter\""},
         "Where the Road Ends", "enter mission 799, 7, 0"},
        {"another mission and other rules",
         {"Larkfield Market", "The Practice Ground", "\"Any\"", "\"Iron\"", "\"Iron\"", "\"Duskstone\"", "\"Enter\""},
         "The Restless Wisp", "enter mission 796, 8, 0"},
    };
    Check(offerMissions, InWindow(GM_WINDOW_SELECT_MISSION, {DESCRIPTION}), rows);
}

// Joining sends the number of the battle and a name, which is empty unless the player has to name
// the other team's leader.
TEST_F(PartyRequests, JoinSelectedBattle) {
    enum : u32 { NAME = 4, LIST };
    const Step openBattles = [&] {
        enum : u32 { NAMED_TEAM = 3, CHALLENGE, TOURNAMENT = 6 };
        constexpr u32 cup = 7, title = 2697, schedule = 88'057, start = 800'000'000, points = 3, fee = 5;
        Do(forgetRequests);
        // The tournament has to be known before battle 4 refers to it by its number, 7. The fee of
        // 5 appears in the list as "costs your team 5 tokens".
        Receive(MSG_TOURNAMENT_CHANGED, cup, 0, title, schedule, start, start, start, 0, 4, 0, 2, 2, 0, 900, 1400,
                points, 0, 0, fee, 0, 0, 0, 1);
        Receive(MSG_BATTLE, 1, CHALLENGE, u"Otters", 1200, 0, 0);
        Receive(MSG_BATTLE, 2, CHALLENGE, u"Herons", 1000, 0, 0);
        Receive(MSG_BATTLE, 3, NAMED_TEAM, u"", 0, 0, 0);
        Receive(MSG_BATTLE, 4, TOURNAMENT, u"", 0, 0, cup);
        // None of the battles has the number 0, so the player is in none of them when a row
        // begins.
        Receive(MSG_BATTLE_ENTERED, 0);
        OpenWindow(GM_WINDOW_PARTY_BATTLE);
    };
    // Typing goes to the field only after it was clicked.
    const Step clickName = [&] { Click(FindFrame(GM_WINDOW_PARTY_BATTLE, {NAME})); };
    // The order differs from that of the messages: tournament and named team first, then the
    // challenges, with the rating of 1,200 above 1,000.
    const char* battles =
        "The Spring Cup Signing up costs your team 5 tokens. "
        "Challenge a team Name the leader of the team that you want to meet. The match is unrated. "
        "Challenge from  Otters Otters , rated 1,200, is waiting for an opponent. "
        "Challenge from  Herons Herons , rated 1,000, is waiting for an opponent.";
    // The third row follows the one that types "Bo", and expects an empty name: what was typed for
    // one battle must not be sent with another.
    const Row rows[] = {
        {"team", {"Herons", "Otters", "\"Join\""}, battles, "join battle 1, \"\""},
        {"named team", {"Challenge a team", clickName, u"Bo", "\"Challenge\""}, battles, "join battle 3, \"Bo\""},
        {"another team after naming one", {"Herons", "\"Join\""}, battles, "join battle 2, \"\""},
        {"tournament", {"The Spring Cup", "\"Sign up\""}, battles, "join battle 4, \"\""},
    };
    Check(openBattles, InWindow(GM_WINDOW_PARTY_BATTLE, {LIST}), rows);
}

// The request to advertise a party contains the category (0: hunting, 1: missions), the description, and the listing of
// the party to join.
TEST_F(PartyRequests, AnswerSelectedListing) {
    // Apart from the player's own listing, these numbers appear at the end of the requests to
    // join: 55 is the stag, 50 the bear.
    constexpr u32 ownListing = 6, wolf = 57, bear = 50, stag = 55;
    const auto sendListing = [&](u32 id, const char16_t* description, const char16_t* leader) {
        constexpr u32 district = 1, hunting = 0, flags = 0, language = 0, size = 1, heroCount = 0, profession = 3,
                      secondary = 0, level = 12, order = 1;
        Receive(MSG_LISTING, id, district, hunting, flags, language, size, heroCount, description, leader, profession,
                secondary, level, order);
    };
    // Sends the three listings again before each row, so the bear that leaves in one row is back
    // in the next. The window is closed first and opens with the complete list.
    const Step openSearch = [&] {
        Do(forgetRequests);
        net.Do([] { GmViewCloseWindow(GM_WINDOW_PARTY_SEARCH); });
        sendListing(wolf, u"A wolf", u"Ida Corrin");
        sendListing(bear, u"A bear", u"Hob Tanner");
        sendListing(stag, u"A stag", u"Tam Birchley");
        OpenWindow(GM_WINDOW_PARTY_SEARCH);
    };
    // Clicking a text places the cursor somewhere inside it. The End key makes sure that "er"
    // follows "A heal".
    const Step pressEnd = [&] { PressKey(EvtKeyEnd); };
    const Step changeCategory = [&] { Receive(MSG_LISTING_CATEGORY, ownListing, 1, 0); };
    const Step bearLeaves = [&] { Receive(MSG_LISTING_REMOVED, bear); };
    // The player's own listing must arrive before the message that declares it as such, and before
    // the requests, which name it as their target. It has category 0 and no description.
    const Step receiveRequests = [&] {
        sendListing(ownListing, u"", u"Ada Practice");
        Receive(MSG_OWN_LISTING, ownListing);
        for (u32 listing : {wolf, stag})
            Receive(MSG_SEARCH_REQUEST, listing, ownListing);
    };
    // The window starts with category 1, so the first row sends 1 without choosing. Once the
    // player has a listing, its category counts: 0 after receiveRequests, 1 after changeCategory.
    // When the listing arrives between "A heal" and "er", its empty description must not erase
    // what was typed, while its category is still adopted.
    const Row rows[] = {
        {"advertise", {"What are you looking for?", u"A healer", pressEnter}, "", "advertise party 1, \"A healer\", 0"},
        {"advertise in another category", {"\"Missions\"", "\"Hunting\"", "\"Advertise\""},
         "", "advertise party 0, \"\", 0"},
        {"join", {"A stag", "\"Join\""}, "", "advertise party 1, \"\", 55"},
        {"join another party", {"A stag", "A bear", "\"Join\""}, "", "advertise party 1, \"\", 50"},
        {"join after another party has left the list", {"A wolf", bearLeaves, "\"Join\""},
         "", "advertise party 1, \"\", 57"},
        {"accept a request", {receiveRequests, "A wolf", "A stag", "\"Accept\""}, "", "accept or ask 55"},
        {"decline a request", {receiveRequests, "A stag", "A wolf", "\"Decline\""}, "", "decline or withdraw 57"},
        {"change the category", {receiveRequests, "\"Hunting\"", "\"Missions\""}, "", "set search type 1"},
        {"change the description", {receiveRequests, "What are you looking for?", u"A healer", pressEnter},
         "", "advertise party 0, \"A healer\", 0"},
        {"whisper", {"A stag", "\"Whisper\"", u"Hello", pressEnter}, "", "chat \"\"Tam Birchley,Hello\", 0"},
        {"report", {"A wolf", "A stag", "\"Report\"", "An offensive name", "\"Report\""},
         "", "report player \"Tam Birchley\", 2"},
        {"longer description after choosing a category",
         {"What are you looking for?", u"A heal", pressEnter, "\"Hunting\"", "\"Missions\"", "\"A heal\"", pressEnd,
          u"er", pressEnter},
         "", "advertise party 1, \"A healer\", 0"},
        {"description that was typed while the party changed",
         {"What are you looking for?", u"A heal", receiveRequests, u"er", pressEnter}, "",
         "advertise party 0, \"A healer\", 0"},
        {"change the description in a new category",
         {receiveRequests, changeCategory, "What are you looking for?", u"A healer", pressEnter},
         "", "advertise party 1, \"A healer\", 0"},
    };
    Check(openSearch, noDescription, rows);
}

}  // namespace
