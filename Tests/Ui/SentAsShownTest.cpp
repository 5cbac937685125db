/*
 * Drives the client's windows the way a player does, and compares two things: the text drawn just
 * before the last action, and the requests which that action sends. A test lists its cases in
 * tables and hands them to Check, which plays each case in the same running client: a start step,
 * the choosing steps, the comparison of the text, the confirming step, the comparison of the
 * requests. The fixtures derive from RowTest and add steps that open a window, drag things, or
 * send what a server would send. Because the client isn't restarted between the rows of a test,
 * changes made by one row are seen by the next, so the order of rows matters wherever a step
 * alters items, gold or lists.
 */
#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlPage.h"
#include "Engine/Controls/CtlView.h"
#include "Game/Client/AcctCliTemplate.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliObject.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/ChCliSkill.h"
#include "Game/Client/CharData.h"
#include "Game/Client/CommCli.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/Lang.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCli.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstColor.h"
#include "Net/Conn/GcAccountState.h"
#include "Practice/ArtItems.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerQuest.h"
#include "Practice/ServerSkill.h"
#include "Practice/ServerSocial.h"
#include "Practice/ServerText.h"
#include "Practice/ServerWorld.h"
#include "Practice/World.h"
#include "Tests/Ui/Game/ItemStage.h"
#include "Ui/Game/Agent/GmAgentDoll.h"
#include "Ui/Game/Chat/GmChat.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/GmCoreAction.h"
#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/Item/GmDoll.h"
#include "Ui/Game/Item/GmStylistParts.h"
#include "Ui/Game/Item/InvSlot.h"
#include "Ui/Game/Template/Templates.h"
#include "Ui/Game/Vendor/VnFrame.h"
#include "Ui/Store/Store.h"
#include "Ui/UiPregame.h"

#include <atomic>
#include <filesystem>
#include <regex>
#include <variant>

// What players see is what they get: the item, the number and the price on the screen are those in the request.
// To test another window in which the player chooses something, add a test with a table of `Row`s: for the first choice,
// another one, a second order in the same window, and for anything that can change in the meantime.

namespace {

// What a player does: click on a text, type, or anything else.
using Step = std::variant<const char*, const char16_t*, std::function<void()>>;

using Finder = std::function<HFrame()>;             // returns 0 if there is no such frame

// One case of a table. Check compares both texts in full. An empty `shown` therefore means that
// the pane is missing or has no text and that no preview was recorded, and an empty `requested`
// means that the last step must send nothing.
struct Row {
    const char* name;
    // There has to be at least one step, because Check takes the last one off. A row with a single
    // step compares the text right after the start step.
    std::vector<Step> steps;                        // the last one confirms what the player has chosen
    // The row only keeps a pointer, here and in `requested`. Text that is put together at run time
    // has to live until Check returns, as the two strings in DonateShownPoints do.
    const char* shown;                              // the texts that describe the choice before the last step
    // Several requests stand in the order in which they were sent, separated by "; ", as in
    // "weapon set 2; equip 8".
    const char* requested;                          // all requests that the last step causes
};

// The server only answers if a test sends its answer, so that all rows begin with the same items.
std::atomic<bool> s_isServerSilent = false;

// Servers that write everything into their log.
ServerOptions CreateOptions() {
    // The flag is read whenever the server asks, so a test can silence a server that is already
    // running. The other kinds of server keep their usual answers, which is why tests that need
    // the authentication server still work while the game server is silent.
    return {.logsBytesAndSecrets = true, .answer = [](ServerLink& link, const u32*) {
                return s_isServerSilent && link.Kind() == ServerKind::Game;
            }};
}

// A space and what the preview of a window shows, in the same form as in the request. Stays empty unless the test adds
// RecordPreview to the preview.
std::string s_preview;
// Is added with FrameAddProc to the frame that shows the preview, and keeps the last change in
// s_preview. It doesn't consume any message: whether it recorded something or not, it passes the
// message on. A preview that was set before the procedure was added isn't recorded, and several
// tests count on this.
intptr_t RecordPreview(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == DOLL_SET_APPEARANCE) {
        // The space in front joins the number to the text that Check reads from the pane: "Blue"
        // and item 4 become "Blue 4". The same space separates the number from the name of the
        // request in AppearanceChangesAsPreviewed.
        s_preview = StrFormat(" %u", a.U32());
    } else if (msg.message == DOLL_SET_SLOT && a.Ref<DollSlot>().dye) {
        // Slots without a dye are passed over, so when a preview sets several slots, the text
        // still names the item that is being dyed.
        s_preview = StrFormat(" %u", a.Ref<DollSlot>().item);
    } else if (msg.message == GM_AGENT_DOLL_SET_CAPE) {
        // The cast compiles only if the tabard and the design have the same size, and the binding
        // only if there are exactly seven words. A change to either type shows up here at once.
        const auto [a0, a1, a2, a3, a4, a5, a6] = std::bit_cast<CapeDesign>(a.Ref<GuildTabard>()).words;
        s_preview = StrFormat(" %u, %u, %u, %u, %u, %u, %u", a0, a1, a2, a3, a4, a5, a6);
    }
    // Hands on recorded messages as well, so that recording doesn't replace what is otherwise done
    // with them.
    return FrameDefaultProc(msg, a, b);
}

// Runs the rows of a table. `Stage` is a test fixture that is derived from Player.
template <typename Stage>
class RowTest : public Stage {
protected:
    using Stage::AdvanceTime, Stage::Click, Stage::GetGeometry, Stage::net, Stage::PressKey, Stage::Query;
    using Stage::Stage, Stage::TakeAllSent, Stage::Type;

    // Leaves out what differs in each run.
    virtual std::string HideChanges(const std::string& text) { return text; }

    // Runs one step. The type of the literal decides what happens: "Timber" is clicked, u"15" is
    // typed, and a function is called. A missing prefix therefore turns typing into a click on a
    // label.
    void Do(const Step& step) {
        // Labels are looked up in the drawn lines, where a text stands in quotes. "\"OK\"" thus
        // has to be the whole text, "\"Titles" its beginning, and "Road Ends" may be any part of
        // it.
        if (const auto* label = std::get_if<const char*>(&step))
            Click(*label);
        else if (const auto* text = std::get_if<const char16_t*>(&step))
            Type(*text);
        else
            std::get<std::function<void()>>(step)();
        // Also runs after the last step, so the requests are collected only after the client has
        // had this time to send them.
        net.AdvanceTime(60);                        // until the window shows the change
    }

    // Each row begins with `start`. `pane` finds the frame that describes the choice.
    void Check(const Step& start, const Finder& pane, std::span<const Row> rows) {
        // The rows share one client. Whatever the start step doesn't reset, such as a sorted bag,
        // lost gold or a chosen recipient, is still there in the next row.
        for (const Row& row : rows) {
            // Adds the name of the row to each failure, as all rows fail at the same two lines.
            SCOPED_TRACE(row.name);
            // Has to happen before the start step. Otherwise a row whose preview didn't change
            // would be compared with the number left by the row before.
            s_preview.clear();
            Do(start);
            AdvanceTime(500);                       // until a new window has stopped moving
            // Runs all steps but the last. For {"Timber", "\"Sell\""} that is the click on
            // "Timber"; for a single step the range is empty. An empty list of steps would make
            // the count wrap around.
            for (const Step& step : std::span(row.steps).first(row.steps.size() - 1))
                Do(step);
            // The frame is looked up now and not earlier, because in many rows the choosing steps
            // are what opens it. The recorded preview is added after the text, so "Red" and " 8"
            // are compared as "Red 8".
            EXPECT_EQ(HideChanges(ReadTexts(pane())) + s_preview, row.shown);
            // Throws away what the choosing steps have sent. Without this, `requested` would also
            // have to list requests such as the first order in a row about the second one.
            TakeAllSent();
            Do(row.steps.back());
            // Takes everything that was sent since the line above, so a request too many fails the
            // row just as a missing one does.
            EXPECT_EQ(HideChanges(TakeAllSent()), row.requested);
        }
    }

    // Returns the visible texts within the frame, from top to bottom and from left to right.
    std::string ReadTexts(HFrame frame) {
        // `top` comes first because texts are ordered by line and then from left to right.
        struct Text { f32 top, left; std::string text; };
        // This makes noDescription work: its frame is 0, so the text is empty and matches rows
        // that leave `shown` empty.
        if (!frame)
            return "";
        // The frame's own origin in the coordinates of the drawn lines. It is the lower left
        // corner, since the area below is found by adding the width and the height to it.
        const Vec2 corner = Query([=] { return FrameMapPoint(frame, {}, 0); });
        const FrameSize size = GetGeometry(frame).size;
        // Returns true if the first rectangle contains the second one, apart from rounding.
        const auto contains = [](const FrameRect& a, const FrameRect& b) {
            // Each side may be off by less than this. With a left side of 100, a text that begins
            // at 98.5 still counts as inside, because 100 is less than 98.5 + 2.
            constexpr f32 margin = 2;
            return a.left < b.left + margin && a.bottom < b.bottom + margin && a.right > b.right - margin &&
                   a.top > b.top - margin;
        };
        const FrameRect area = {corner.x, corner.y, corner.x + size.width, corner.y + size.height};
        std::vector<Text> texts;
        // The lines have to come in the order of drawing. Only then can a background that comes
        // later remove the texts beneath it.
        for (const std::string& line : GetDrawnLines()) {
            FrameRect drawn;
            // A line begins with the left, bottom, right and top of what was drawn. Lines without
            // these four numbers are skipped.
            if (std::sscanf(line.c_str(), "%f %f %f %f", &drawn.left, &drawn.bottom, &drawn.right, &drawn.top) != 4)
                continue;
            // A line without a quote was drawn without text, for example a background. In the
            // others, the text goes from the first quote to the last one, so quotes within the
            // text are kept.
            const size_t quote = line.find('"');
            // A shape counts as a background only if it covers the whole area. A smaller one, such
            // as a button, leaves the texts that were read so far. In the other branch, a text
            // that reaches out of the area is left out altogether.
            if (quote == line.npos && contains(drawn, area))
                texts.clear();                      // the background of a window hides what was drawn before
            else if (quote != line.npos && contains(area, drawn))
                texts.push_back({drawn.top, drawn.left, line.substr(quote + 1, line.rfind('"') - quote - 1)});
        }
        // The y axis points upwards, so the top is negated to put higher texts first: tops of 200
        // and 150 become -200 and -150. Texts at the same place keep the order in which they were
        // drawn.
        std::ranges::stable_sort(texts, {}, [](const Text& text) { return std::pair(-text.top, text.left); });
        std::string all;
        // Puts a space between two texts, but none in front of the first one.
        for (const Text& text : texts)
            all += (all.empty() ? "" : " ") + text.text;
        return all;
    }

    // Finds a visible modal frame among the descendants.
    static HFrame FindModal(HFrame parent) {
        // Goes through the children in order and looks into each before it goes on to the next, so
        // the first modal frame on this path is returned even if there are several.
        for (HFrame frame = FrameGetRelative(parent, FRAME_FIRST); frame;
             frame = FrameGetRelative(parent, FRAME_NEXT, frame)) {
            // A hidden frame is skipped together with all that it contains, since a closed
            // question below it wouldn't be seen either.
            if (!FrameIsVisible(frame))
                continue;
            // A frame that is modal itself wins over its descendants, so the text of the whole
            // question is read and not that of an inner part.
            if (const HFrame found = FrameTestStyle(frame, FRAME_STYLE_MODAL) ? frame : FindModal(frame))
                return found;
        }
        return 0;
    }

    // For choices that are named by what the player clicks.
    const Finder noDescription = [] { return HFrame(0); };
    // The tooltip is the child of the root with the id ~0u. It is looked up anew at each call,
    // after the pointer has been moved.
    const Finder tooltip = [this] { return Query([] { return FrameGetChild(0, ~0u); }); };
    // Searches from the root, so a row needn't know which window has asked the question.
    const Finder question = [this] { return Query([] { return FindModal(0); }); };
    // Most tables use this as their start step. An unanswered request of one row could otherwise
    // keep the client from sending the same request in the next row.
    const Step forgetRequests = [this] { AdvanceTime(5100); };      // the client stops waiting for the silent server
    const Step pressEnter = [this] { PressKey(EvtKeyEnter); };
    const Step pressBackspace = [this] { PressKey(EvtKeyBackspace); };
};

// Base of the tests that play in the game world with a silent server. Requests have no
// consequences there unless a step sends them, so an abandoned quest, a sold item or a deleted
// friend is still there in the next row.
class SentAsShown : public RowTest<ItemStage> {
protected:
    // The flag is set in the body, after the base classes have been constructed, so the server
    // still answers whatever they ask for while they set up the game.
    explicit SentAsShown(u32 map = SERVER_TOWN) : RowTest(map, CreateOptions()) { s_isServerSilent = true; }
    // Runs before the destructors of the base classes, so the server answers again while they shut
    // down, and for the tests that follow in this process.
    ~SentAsShown() override { s_isServerSilent = false; }
    // The description of the selected skill, in a window with a list of skills
    Finder SelectedSkill(u32 window) {
        // The ids that lead from the window to the description: the list, and within it the card
        // of the selected skill. The tome and the capture window share this layout.
        enum : u32 { LIST = 2, CARD = 4 };
        return [=, this] { return FindFrame(window, {LIST, CARD}); };
    }
};

// The question doesn't name the quest, so the request is what shows which one was meant. Each row
// first selects "Restless Wisp", and the second row then changes its mind, which proves that the
// last selection counts. The third row receives another quest while the question is open, and the
// request must still be for 22.
TEST_F(SentAsShown, QuestsAreAbandonedAsSelected) {
    constexpr u32 road = 100'811, wisp = 100'817, camp = 100'949;           // numbers of strings
    // Returns a step that can also stand in a row. The inner lambda copies `quest` and `name`,
    // because it runs long after this call has returned.
    const auto addQuest = [&](u32 quest, u32 name) {
        return [=, this] {
            // Kept in a variable, since three fields of the message below point to the same text.
            const std::u16string text = ServerEncoded(name);
            Receive(MSG_QUEST, quest, 0.f, 0.f, 0, SERVER_TOWN, 0, text.c_str(), text.c_str(), text.c_str(), 0);
            AdvanceTime(300);
        };
    };
    // Both quests have to arrive before the window opens and the table begins, as the rows select
    // them by name.
    Do(addQuest(21, road));
    Do(addQuest(22, wisp));
    OpenWindow(GM_WINDOW_QUESTS);
    const Row rows[] = {
        {"quest", {"Restless Wisp", "\"Abandon\"", "\"OK\""},
         "Abandon this quest? All your progress on it will be lost. OK Cancel", "abandon quest 22"},
        {"another quest", {"Restless Wisp", "Road Ends", "\"Abandon\"", "\"OK\""},
         "Abandon this quest? All your progress on it will be lost. OK Cancel", "abandon quest 21"},
        {"new quest while the question is open", {"Restless Wisp", "\"Abandon\"", addQuest(23, camp), "\"OK\""},
         "Abandon this quest? All your progress on it will be lost. OK Cancel", "abandon quest 22"},
    };
    // The quests stay in the list during the table because the server never confirms that they
    // were abandoned.
    Check(forgetRequests, question, rows);

    // The compass leads to the selected quest, also on the next map.
    TakeSent(REQUEST_SET_CURRENT_QUEST);
    // The selections made in the table have asked for the current quest, too. They were removed
    // from the record just before, so the comparison below sees this click alone.
    Click("Restless Wisp");
    EXPECT_EQ(TakeSent(REQUEST_SET_CURRENT_QUEST), "22, 0");
    // Adds goals of the mission as another entry in the window. Selecting them instead of a quest
    // has to clear the current quest.
    Receive(MSG_OBJECTIVE, 1, 0, ServerEncoded(camp).c_str());
    AdvanceTime(300);
    Click("\"Mission goals\"");
    EXPECT_EQ(CountSent(REQUEST_CLEAR_CURRENT_QUEST), 1u);
}

TEST_F(SentAsShown, TravelGoesToNamedPlace) {
    // The quote at the beginning ties the label to the start of the drawn text. There is none at
    // the end, because more text may follow.
    const char* ownDistrict = "\"America (English), district 1";
    // The question is the same in both rows, so only the second number tells the districts apart:
    // 0 for the player's own region and 254 for "International, any".
    const Row rows[] = {
        {"district", {ownDistrict, "\"America (English), any", "\"Yes\""},
         "Do you want to change to that district? Yes No", "travel 799, 0, 0, 0, 1"},
        {"another region", {ownDistrict, "International, any", "\"Yes\""},
         "Do you want to change to that district? Yes No", "travel 799, 254, 0, 0, 1"},
    };
    Check(forgetRequests, question, rows);

    // Clicks 40 units above a name on the map, where the symbol of the place is. With `times` at 2
    // it is a double click, which travels at once.
    const auto clickAbove = [&](const char* name, u32 times = 1) {
        return [=, this] {
            const Vec2 label = FindText(name);
            net.Window().Click(label.x, label.y + 40, times);
            AdvanceTime(500);
        };
    };
    // The map is toggled only if it isn't open, since toggling an open map would close it. The
    // wait at the beginning is needed because the previous row has asked to travel and got no
    // answer.
    const Step openMap = [&] {
        Do(forgetRequests);
        if (!GetChild(GM_CHILD_WORLD_MAP))
            net.Do(GmViewToggleWorldMap);
        AdvanceTime(1500);
    };
    const char* districts = "\"America (English), any";
    // Sends all five sets as empty, so the client knows no places any more. The row then unlocks
    // one place and checks that the map offers it without being opened again.
    const Step forgetPlaces = [&] {
        Receive(MSG_MAP_SETS, 0, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0, nullptr);
    };
    // Unlocks the same place that the first row travels to. The expected request is therefore the
    // same: 798 in both rows.
    const Step discoverGreyReach = [&] {
        constexpr u32 mapUnlocked = 154;
        Receive(mapUnlocked, SERVER_CAMP, 0);
        AdvanceTime(500);
    };
    // The map has no text that describes the choice, so the rows check only the requests. In
    // "another place", two places are clicked, and 194 shows that Enter travels to the second one.
    const Row places[] = {
        {"place", {clickAbove("The Grey Reach"), pressEnter}, "", "travel 798, 0, 0, 0, 1"},
        {"another place", {clickAbove("The Grey Reach"), clickAbove("Alder Quay"), pressEnter},
         "", "travel 194, 0, 0, 0, 1"},
        {"another district", {clickAbove("The Grey Reach"), districts, "International, any", "\"Travel\""},
         "", "travel 798, 254, 0, 0, 1"},
        {"new place", {forgetPlaces, discoverGreyReach, clickAbove("The Grey Reach"), pressEnter},
         "", "travel 798, 0, 0, 0, 1"},
        {"double click", {clickAbove("The Grey Reach", 2)}, "", "travel 798, 0, 0, 0, 1"},
    };
    Check(openMap, noDescription, places);
}

// Fills the friend list once and then names each friend by the text on the screen. The silent game
// server doesn't matter for the list itself, which comes from the authentication server.
TEST_F(SentAsShown, FriendsAreChangedAsNamed) {
    OpenWindow(GM_WINDOW_FRIENDS);
    // All entries have to be sent before the rows begin, because nothing adds them later.
    RunOnAuthServer([](ServerLink& link) {
        constexpr u32 online = 1, characterMessage = 11;
        link.Send(AUTH_MSG_FRIEND, 101, SERVER_TOWN, FRIEND_FRIEND, online, u"Ida Corrin");
        // Gives this friend a character with another name. The whisper row double-clicks "Ida
        // Corrin" and expects the line to go to "Pim Alder", the character that is online.
        link.Send(characterMessage, 101, u"Ida Corrin", u"Pim Alder");
        link.Send(AUTH_MSG_FRIEND, 102, SERVER_TOWN, FRIEND_FRIEND, online, u"Hob Tanner");
        for (u32 type : {FRIEND_FRIEND, FRIEND_IGNORED})            // moved to the other list
            link.Send(AUTH_MSG_FRIEND, 103, SERVER_TOWN, type, online, u"Tam Birchley");
        link.Send(AUTH_MSG_FRIEND, 104, SERVER_TOWN, FRIEND_IGNORED, online, u"Abel Reed");
        link.Send(AUTH_MSG_FRIEND, 105, SERVER_TOWN, FRIEND_IGNORED, online, u"Sorrel Finch");
    });
    // Press the mouse button on the row's menu button, move to the entry, and release the button there.
    const auto choose = [&](const char* name, const char* entry) {
        // The menu buttons stand in a column: the x comes from the button's drawn text and the y
        // from the row with the name. The entry can be looked up only after the button has been
        // pressed, since the menu opens then. Each Settle lets the client follow before the next
        // movement.
        return [=, this] {
            net.Window().Move(FindText("@151338").x, FindText(name).y);
            Settle();
            net.Window().Press();
            Settle();
            const Vec2 position = FindText(entry);
            net.Window().Move(position.x, position.y);
            Settle();
            net.Window().Release();
        };
    };
    // Captures the pointer to the name by value, so the step stays valid in the table.
    const auto doubleClick = [&](const char* name) { return [=, this] { Click(name, 2); }; };
    // New names are sent twice, but a player who is on one of the lists already is sent with one
    // name. In the whisper row, the quote after the opening one belongs to the line itself: it is
    // the prefix that marks a whisper.
    const Row rows[] = {
        {"add", {"Type a name to add", u"Pell Harrow", pressEnter}, "", "friend 1, \"Pell Harrow\", \"Pell Harrow\""},
        {"ignore",
         {"Type a name to ignore", u"Wren Ashby", pressEnter},
         "",
         "friend 2, \"Wren Ashby\", \"Wren Ashby\""},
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
        // In the second pass this click fails unless the reopened window shows "Busy", so it also
        // checks that the status from the first pass was kept.
        Click(shown);
        Click(chosen);
        // The status goes to the authentication server, so it is looked for in the log instead of
        // the requests to the game server.
        EXPECT_TRUE(WaitForLog(StrFormat("online status       %u", status)));
        net.Do([] { GmViewCloseWindow(GM_WINDOW_FRIENDS); });
        OpenWindow(GM_WINDOW_FRIENDS);
    }
}

// Each channel has a prefix in the request: "!" for the selected channel in the first row, "#" as
// typed in the second, and a quote for whispers. The rows build on one another, because the client
// remembers the recipient and the channel.
TEST_F(SentAsShown, ChatReachesOnlyChosenChannel) {
    // Notes a whisper from another player, which could replace the recipient. The row expects that
    // the key still addresses "Ida Corrin", who was chosen in the row before.
    const Step hobWhispers = [&] { net.Do([] { ChatEditNoteWhisper(u"Hob Tanner"); }); };
    // The row about unreadable letters leaves its line in the edit field, as nothing was sent. It
    // has to be discarded before the next row can type.
    const Step discardLine = [&] { PressKey(EvtKeyEscape); };
    // The text comes first and the message with the author's name completes the line, so the order
    // of the two can't be swapped. The chat has to be open in full beforehand.
    const Step tamSpeaks = [&] {
        net.Do([] { GmViewSendToChild(GM_CHILD_CHAT, GM_CHAT_OPEN_FULL); });    // names only work in the open chat
        Receive(MSG_TEXT, Query([] { return std::u16string(TextEncodePlain(u"Hello")); }).c_str());
        Receive(MSG_TEXT_FROM_NAME, CHAT_ALL, u"Tam Birchley", u"");
    };
    // Shift stays down while the other key is pressed, and is released afterwards so that later
    // steps type without it.
    const Step pressWhisperKey = [&] {
        constexpr u32 apostrophe = 3;
        net.Window().KeyDown(EvtKeyShift);
        net.Window().Key(apostrophe);
        net.Window().KeyUp(EvtKeyShift);
    };
    // The order matters. The third row chooses "Ida Corrin", and the fourth and fifth use her
    // without naming her. The sixth switches to "Nearby", where there is no recipient, so
    // "/report" goes out as an ordinary line. A letter that others can't read sends nothing at
    // all.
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
    // The filters were hidden once for all rows. Only the last row opens the full chat again, so
    // its place at the end keeps the labels of the other rows unambiguous.
    Check(forgetRequests, noDescription, rows);
}

// Doesn't use Check, because the expected numbers depend on the character's appearance at the
// start. For each of four pickers it chooses the next option, and at the end it tries the random
// button. In each case the request has to carry the number that the preview showed last.
TEST_F(SentAsShown, AppearanceChangesAsPreviewed) {
    enum : u32 { APPLY = 0, RANDOM = 3, PREVIEW = 4, FIRST_PICKER = 14 };
    constexpr u32 accountFeature = 16, makeovers = 101;
    // Gives the account makeovers, since the question below offers to use one. What was sent up to
    // here is then discarded, because `apply` compares all requests.
    Receive(accountFeature, makeovers, 9, 0);
    TakeAllSent();
    // The recorder is added at each opening, after the window has had time to build its preview.
    const auto openWindow = [&] {
        OpenWindow(GM_WINDOW_HAIR_STYLE);
        AdvanceTime(1000);
        net.Do([&] { FrameAddProc(FrameGetChild(GmViewGetWindow(GM_WINDOW_HAIR_STYLE), PREVIEW), RecordPreview); });
    };
    // The question must appear before anything is sent. The request is compared with s_preview and
    // not with a constant, so the same lambda serves the chosen and the random appearances.
    const auto apply = [&] {
        Click(FindFrame(GM_WINDOW_HAIR_STYLE, {APPLY}));
        EXPECT_EQ(ReadTexts(question()), "Use one makeover for this? Yes No");
        Click("\"Yes\"");
        EXPECT_EQ(TakeAllSent(), "change hair style" + s_preview);
    };
    // Read once. The server doesn't confirm any change, so the character keeps this appearance and
    // each pass starts from the same number.
    const u32 appearance = Query(StylistGetOwnAppearance);
    // The pickers have consecutive ids in the order of these fields: the hairstyle is at 14, the
    // hair colour at 15, the face at 16 and the skin at 17.
    for (u32 picker = FIRST_PICKER; const u32 field : {CHAR_HAIR_STYLE, CHAR_HAIR_COLOR, CHAR_FACE, CHAR_SKIN_COLOR}) {
        openWindow();
        // The option after the current one. It has to exist, otherwise there is no tile to click.
        const u32 option = CharCliUnpackAppearance(field, appearance) + 1;
        const HFrame options = FindFrame(GM_WINDOW_HAIR_STYLE, {picker++});
        // The options have no text, so the frame of the tile is asked from the control and then
        // clicked.
        Click(Query([=] { return HFrame(FrameSendMessage(options, STYLIST_OPTIONS_GET_TILE, option)); }));
        // The appearance packs several fields into one number. Packing a 1 for this field and
        // adding it raises the field by one, as long as it doesn't run over into its neighbour.
        EXPECT_EQ(s_preview, StrFormat(" %u", appearance + CharCliPackAppearance(field, 1)));
        apply();
    }
    openWindow();
    // Starts from the unchanged appearance, so the loop goes on until the recorder reports a
    // different one. After nine clicks it gives up, and `apply` compares whatever is shown.
    s_preview = StrFormat(" %u", appearance);
    for (u32 i = 0; i < 9 && s_preview == StrFormat(" %u", appearance); ++i)        // it can choose the same again
        Click(FindFrame(GM_WINDOW_HAIR_STYLE, {RANDOM}));
    apply();
}

// The slots in the window stand for heroes, and the requests name the hero: slot 1 is 29 and slot
// 2 is 30. Slots 0 and 1 are filled at the start, so slot 2 is the first free one.
TEST_F(SentAsShown, MercenaryInSelectedSlotIsDismissed) {
    constexpr u32 picker = 7;
    constexpr u32 accountFeature = 16, mercenaries = 119, available = 116;
    // Makes four slots available, which are numbered from 0. The last row uses slot 3.
    Receive(accountFeature, mercenaries, 4, 0);
    // Fills a slot in the way the server would report it. The number of the hero is looked up from
    // the slot, and the appearance is the player's own.
    const auto addMercenary = [&](u32 slot, const char16_t* name) {
        return [=, this] {
            Receive(available, Query([=] { return ConstCharGetMercenaryHero(slot); }), 20, 1, 0, 0, 0, 0, 0,
                    Query(StylistGetOwnAppearance), 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, name);
        };
    };
    // The second pair of parentheses runs the step at once, as these two aren't part of a row.
    addMercenary(0, u"Old Friend")();
    addMercenary(1, u"New Friend")();
    // Looks up the tile when the step runs, since each row opens a new window.
    const auto select = [&](u32 slot) {
        return [=, this] {
            const HFrame slots = FindFrame(GM_WINDOW_MERCENARIES, {picker});
            Click(Query([=] { return HFrame(FrameSendMessage(slots, STYLIST_OPTIONS_GET_TILE, slot)); }));
        };
    };
    // Closes the window first, so the selected slot and the voice of the previous row are
    // forgotten.
    const Step openWindow = [&] {
        net.Do([] { GmViewCloseWindow(GM_WINDOW_MERCENARIES); });
        OpenWindow(GM_WINDOW_MERCENARIES);
    };
    // The upper half of the spinner is the arrow for the next voice, so the click goes a quarter
    // of its height above the centre.
    const Step nextVoice = [&] {
        constexpr u32 arrows = 4;
        const HFrame spinner = FindFrame(GM_WINDOW_MERCENARIES, {arrows});
        net.Window().Click(GetCentre(spinner).x, GetCentre(spinner).y + GetGeometry(spinner).size.height / 4);
    };
    // Enlisting first removes the hero and then sets it, with the voice as the last number: 1
    // without a click on the arrow, 2 after one. Dismissing sends 0 there and needs the typed
    // name. In the last row the player's own character is in slot 2 already, so enlisting it in
    // slot 3 sends nothing.
    const Row rows[] = {
        {"enlist in the free slot", {select(2), "\"Enlist\""}, "", "remove hero 30; set mercenary 30, 1"},
        {"enlist with another voice", {select(2), nextVoice, "\"Enlist\""}, "", "remove hero 30; set mercenary 30, 2"},
        {"dismiss", {select(1), "\"Dismiss\"", u"New Friend", pressEnter}, "", "remove hero 29; set mercenary 29, 0"},
        {"enlist the same character again", {addMercenary(2, u"Ada Practice"), select(3), "\"Enlist\""}, "", ""},
    };
    Check(openWindow, noDescription, rows);
}

// The same click does two things, depending on whether the title is worn. In the second row the
// first click puts it on, and its request is discarded before the comparison; the second click
// then has to take it off, even though the server hasn't confirmed the first one.
TEST_F(SentAsShown, ClickedTitleIsWornOrTakenOff) {
    OpenWindow(GM_WINDOW_ATTRIBUTES);
    Click("\"Titles");
    const Row rows[] = {
        {"wear", {"\"Stroller"}, "", "wear title 0"},
        {"take off", {"\"Stroller", "\"Stroller"}, "", "remove title"},
    };
    Check(forgetRequests, noDescription, rows);
}

// Sends a conversation with all kinds of answers, and checks that each click returns the number
// that was sent with this answer. The labels come from string numbers, the results from the
// numbers 1 to 5, so a mix-up of the order would be noticed.
TEST_F(SentAsShown, ConversationsContinueAsAnswered) {
    enum : u32 { LIST = 3, BUTTON = 12, WEB_PAGE = 28 };
    // An answer with the number `closes` ends the conversation in the client. Its row expects no
    // request.
    constexpr u32 noSkill = ~0u, closes = 128, page = 1;
    // The speech and the speaker come before the answers. As the start step it is sent again for
    // each row, because an answer given in the previous row has used up the conversation.
    const Step talk = [&] {
        Receive(MSG_SPEECH, ServerEncoded(100'902).c_str());
        Receive(MSG_SPEAKER, SERVER_WARDEN);
        Receive(MSG_DIALOG_ANSWER, LIST, ServerEncoded(25).c_str(), 1, noSkill);
        Receive(MSG_DIALOG_ANSWER, LIST, ServerEncoded(26).c_str(), 2, noSkill);
        Receive(MSG_DIALOG_ANSWER, BUTTON, ServerEncoded(35).c_str(), 3, noSkill);
        Receive(MSG_DIALOG_ANSWER, BUTTON, ServerEncoded(19).c_str(), 4, noSkill);
        Receive(MSG_DIALOG_ANSWER, WEB_PAGE, ServerEncoded(697).c_str(), 5, page);
        Receive(MSG_DIALOG_ANSWER, LIST, ServerEncoded(40).c_str(), closes, noSkill);
    };
    // Presses the button on the answer but releases it in a corner of the screen. A click counts
    // only if it also ends on the answer.
    const Step pressAndLeaveYes = [&] { Drag(FindText("\"Yes\""), {1, 1}); };
    // A chest asks with messages of its own, and then offers an answer with the same label but the
    // number 6. The request must be the one for gadgets, although a conversation with a character
    // came before.
    const Step openChest = [&] {
        constexpr u32 gadgetText = 270, gadgetAsks = 271, chest = 7;
        Receive(gadgetText, ServerEncoded(100'902).c_str());
        Receive(gadgetAsks, chest);
        Receive(MSG_DIALOG_ANSWER, LIST, ServerEncoded(25).c_str(), 6, noSkill);
    };
    // Talks to the same character again while the conversation is open. The silent server sends no
    // new answers, so the old ones have to stay usable.
    const Step talkAgain = [&] {
        net.Do([] {
            AgentViewSelect(SERVER_WARDEN);
            GmCoreActionPerform(GM_ACTION_TALK, SERVER_WARDEN, true);
        });
    };
    // A dead character can't answer. The click on "No" in this state mustn't close the
    // conversation, otherwise "Yes" wouldn't work after the revival.
    const Step die = [&] { Receive(MSG_AGENT_STATE, SERVER_PLAYER_AGENT, COMBAT_DEAD); };
    const Step revive = [&] { Receive(MSG_AGENT_STATE, SERVER_PLAYER_AGENT, 0); };
    // In the row with the web page, the question about opening it is answered with "Cancel", and
    // the answer 5 is sent all the same.
    const Row rows[] = {
        {"first answer", {"\"Yes\""}, "", "answer 1"},
        {"second answer", {"\"No\""}, "", "answer 2"},
        {"first button", {"\"Accept\""}, "", "answer 3"},
        {"second button", {"\"Decline\""}, "", "answer 4"},
        {"after a web page was declined", {"\"Destinations\"", "\"Cancel\""}, "", "answer 5"},
        {"end of the conversation", {"\"Close\""}, "", ""},
        {"pointer leaves the answer", {pressAndLeaveYes}, "", ""},
        {"after turning to the same character again", {talkAgain, "\"Yes\""}, "", "answer 1"},
        {"question of a chest", {openChest, "\"Yes\""}, "", "answer gadget 6"},
        {"after an answer that a dead character couldn't give", {die, "\"No\"", revive, "\"Yes\""}, "", "answer 1"},
    };
    // The question and its answers are named by the labels, so no text is compared.
    Check(talk, noDescription, rows);
}

// Adds the vendor's window to the fixture: Offer opens it with a page of goods or a price,
// FindInPage reaches frames on the open page, and the members below name the parts that most
// vendors share. Gold and items are counted by the client, so the rows can check what it still
// lets the player order.
class VendorRequests : public SentAsShown {
protected:
    // Goods are numbered from here in the order in which they are offered. In the requests, 200 is
    // the first one and 201 the second.
    static constexpr u32 FIRST_OFFERED = 200;

    // Opens the vendor's window with one page. `wanted` is what a collector wants.
    void Offer(VendorKind kind, std::initializer_list<ServerItem> goods = {}, u32 price = 0, u32 wanted = 0) {
        // The list begins with what a collector wants, and with 0 for other vendors. Two goods
        // give {0, 200, 201}.
        std::vector<u32> ids = {wanted};
        // Each item has to be known to the client before the list names it. emplace_back returns
        // the new number, which is passed straight on.
        for (u32 id = FIRST_OFFERED; const ServerItem& item : goods)
            Give(ids.emplace_back(id++), item);
        // The vendor and the list are sent first; the offer at the end makes use of both.
        Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
        Receive(MSG_FIRST_LIST, ids.size(), ids.data());
        // Without goods the message carries a price instead. This covers services, and also
        // selling, where the goods are the player's own.
        if (goods.size())
            Receive(MSG_OFFER_ITEMS, kind, u"");
        else
            Receive(MSG_OFFER_PRICE, kind, price);
    }
    HFrame FindInPage(const std::vector<u32>& ids) {            // in the page whose tab is open
        const HFrame pages = FindFrame(GM_WINDOW_VENDOR, {0});
        // Asks the tabs for the number of the open page and then for its frame, so the same ids
        // work whichever tab was opened. The ids then lead down step by step, and an empty list
        // returns the page itself.
        return Query([=] {
            HFrame frame = HFrame(FrameSendMessage(pages, CTL_PAGE_GET, FrameSendMessage(pages, CTL_PAGE_GET_CURRENT)));
            for (u32 id : ids)
                frame = FrameGetChild(frame, id);
            return frame;
        });
    }

    Step ClickInPage(std::initializer_list<u32> ids) {
        // The list is copied into a vector. An initializer_list only refers to a temporary array,
        // which is gone when the step runs.
        return [=, this, ids = std::vector(ids)] { Click(FindInPage(ids)); };
    }

    const Finder page = [this] { return FindInPage({}); };
    // ARROWS follows EDIT and is therefore 1. Both are children of the quantity field, which is
    // itself part of the detail.
    enum : u32 { DETAIL = 4, QUANTITY = 6, EDIT = 0, ARROWS };      // child ids
    // The detail shows the price, name and number of the selected item, so it is the text that
    // most vendor tables compare.
    const Finder selectedItem = [this] { return FindInPage({DETAIL}); };
    // Sets the focus on the number. What is typed next replaces it, so 15 gives 15 and not 115.
    const Step clickQuantity = ClickInPage({DETAIL, QUANTITY, EDIT});
    // The fifth field of the info is the item's value. A merchant asks for twice as much: 120 for
    // this sword with 60, and 8 for one timber with 4.
    const ServerItem sword = {100'942, {ITEM_MODEL_SWORD, 27, 0, 0, 60}, 1, 0, 1};
    const ServerItem timber = {2527, {ITEM_MODEL_TIMBER, ITEM_TYPE_MATERIAL, 0, 0, 4, ITEM_STACKS}};
};

// The player has 1250 gold, and the client limits the number to what this can pay for. Prices are
// compared as shown, with platinum apart, so "1 200" is 1200 in the request.
TEST_F(VendorRequests, BuyWhatIsShownAtMerchant) {
    // Opening the shop again for each row also resets the chosen number and the gold that was set
    // aside for unanswered orders.
    const Step openShop = [&] { Offer(VENDOR_BUY, {sword, timber}); };
    // Really takes the gold away and isn't undone by opening the shop, so the row that uses it has
    // to be the last one.
    const Step loseGold = [&] { Receive(MSG_GOLD_LOST, OWN, 1000); };
    // The arrow for one more is in the upper half, a quarter of the height above the centre.
    const Step clickUpArrow = [&] {
        const HFrame arrows = FindInPage({DETAIL, QUANTITY, ARROWS});
        net.Window().Click(GetCentre(arrows).x, GetCentre(arrows).y + GetGeometry(arrows).size.height / 4);
    };
    // Ten swords cost 1200, and an eleventh would need 1320, so 9999 becomes 10. In "second
    // order", five swords set aside 600 of the 1250 gold; the remaining 650 pay for 81 timber at
    // 8, which is 648. In the last row only 250 are left, so 100 falls to 31 timber for 248.
    const Row rows[] = {
        {"one", {"\"Buy\""},
         "Wayfarer's Blade 120 Damage: 12 to 16 x 1", "vendor deal quantities 1, 120, [], [], 0, [200], [1]"},
        {"several", {"Timber", clickQuantity, u"15", "\"Buy\""},
         "Timber 120 x 15", "vendor deal quantities 1, 120, [], [], 0, [201], [15]"},
        {"shortened number", {"Timber", clickQuantity, u"125", pressBackspace, "\"Buy\""},
         "Timber 96 x 12", "vendor deal quantities 1, 96, [], [], 0, [201], [12]"},
        {"arrow for one more", {"Timber", clickQuantity, u"15", clickUpArrow, "\"Buy\""},
         "Timber 128 x 16", "vendor deal quantities 1, 128, [], [], 0, [201], [16]"},
        {"more than the player can pay", {clickQuantity, u"9999", pressEnter, "\"Buy\""},
         "Wayfarer's Blade 1 200 Damage: 12 to 16 x 10", "vendor deal quantities 1, 1200, [], [], 0, [200], [10]"},
        {"another item after choosing a number", {clickQuantity, u"5", "Timber", "\"Buy\""},
         "Timber 8 x 1", "vendor deal quantities 1, 8, [], [], 0, [201], [1]"},
        {"second order", {clickQuantity, u"5", "\"Buy\"", "Timber", clickQuantity, u"100", pressEnter, "\"Buy\""},
         "Timber 648 x 81", "vendor deal quantities 1, 648, [], [], 0, [201], [81]"},
        {"less gold than before", {"Timber", clickQuantity, u"100", loseGold, "\"Buy\""},
         "Timber 248 x 31", "vendor deal quantities 1, 248, [], [], 0, [201], [31]"},
    };
    Check(openShop, selectedItem, rows);
}

// Selling pays the value itself: 4 for each timber, 10 for each tonic. The item is identified by
// its number and not by its slot, and the client keeps track of what was sold but isn't confirmed
// yet. Messages that arrive between the selection and the order change the stacks for all later
// rows as well.
TEST_F(VendorRequests, SellWhatIsShownAtMerchant) {
    const Step openShop = [&] { Offer(VENDOR_SELL); };
    const auto setQuantity = [&](u32 item, u32 quantity) {
        return [=, this] { Receive(MSG_ITEM_QUANTITY, item, quantity); };
    };
    // Swaps two items in the bag. The selected tonics keep the number 10, so the order has to stay
    // the same even though another item is now in their slot.
    const Step sortItems = [&] { Receive(MSG_ITEMS_SWAPPED, OWN, TONICS, LINEN); };
    // Removes the item that is selected. The window then has to select another one, and it must
    // describe that one before it can be sold.
    const Step loseLinen = [&] { Receive(MSG_ITEM_REMOVED, LINEN); };
    // Replaces the description of the tonics with one that is worth 35. Twenty of them then bring
    // 700 instead of 200.
    const Step identify = [&] {
        constexpr u32 newDescription = 347, value = 35;
        Receive(newDescription, TONICS, ITEM_MODEL_TONIC, ITEM_STACKS, value);
    };
    // A selected number shrinks with its stack, 125 to 60, but doesn't grow with it: the tonics
    // stay at 12 when the stack rises to 20. Later rows therefore find 60 timber and 20 tonics. In
    // "rest of a stack", three of eight linen are sold, so 100 becomes 5, for 20 gold. After a
    // whole stack is sold, the selection moves on to an item that isn't sold yet.
    const Row rows[] = {
        {"stack", {"Timber", "\"Sell\""},
         "Timber 500 Crafting material: Timber x 125", "vendor deal quantities 11, 0, [12], [125], 500, [], []"},
        {"part of a stack", {"Timber", clickQuantity, u"15", "\"Sell\""},
         "Timber 60 Crafting material: Timber x 15", "vendor deal quantities 11, 0, [12], [15], 60, [], []"},
        {"another item after choosing a number", {"Timber", clickQuantity, u"15", "Linen", "\"Sell\""},
         "Linen 32 Crafting material: Linen x 8", "vendor deal quantities 11, 0, [13], [8], 32, [], []"},
        {"after the items were sorted", {"Nettle Tonic", sortItems, "\"Sell\""},
         "Nettle Tonic 120 Double-click it to regain 120 health. x 12",
         "vendor deal quantities 11, 0, [10], [12], 120, [], []"},
        {"smaller stack than before", {"Timber", setQuantity(TIMBER, 60), "\"Sell\""},
         "Timber 240 Crafting material: Timber x 60", "vendor deal quantities 11, 0, [12], [60], 240, [], []"},
        {"larger stack than before", {"Nettle Tonic", setQuantity(TONICS, 20), "\"Sell\""},
         "Nettle Tonic 120 Double-click it to regain 120 health. x 12",
         "vendor deal quantities 11, 0, [10], [12], 120, [], []"},
        {"rest of a stack", {"Linen", clickQuantity, u"3", "\"Sell\"", clickQuantity, u"100", pressEnter, "\"Sell\""},
         "Linen 20 Crafting material: Linen x 5", "vendor deal quantities 11, 0, [13], [5], 20, [], []"},
        {"next item that isn't sold yet", {"Timber", "\"Sell\"", "Vial of Red Dye", "\"Sell\"", "\"Sell\""},
         "Nettle Tonic 200 Double-click it to regain 120 health. x 20",
         "vendor deal quantities 11, 0, [10], [20], 200, [], []"},
        {"next item after the selected one was lost", {"Linen", loseLinen, "\"Sell\""},
         "Vial of Red Dye 30 Double-click it, then choose what to dye.",
         "vendor deal quantities 11, 0, [11], [1], 30, [], []"},
        {"more valuable than before", {"Nettle Tonic", identify, "\"Sell\""},
         "Nettle Tonic 700 Double-click it to regain 120 health. x 20",
         "vendor deal quantities 11, 0, [10], [20], 700, [], []"},
    };
    Check(openShop, selectedItem, rows);

    // Gives the shield the unique flag, so that selling it leads to a question like the one for
    // the staff.
    Give(SHIELD, {100'944, {ITEM_MODEL_SHIELD, 24, 0, 0, 45, ITEM_UNIQUE}, 1, 0, 1, FIRST_BAG_ID, 1});
    enum : u32 { OWN_ITEMS = 3, BAG_SELECT = 0, FIRST_BAG = 0 };
    // Hides or shows the first bag in the list of the player's items. The state lasts beyond a
    // row: it is switched in the third row and switched back in the fifth.
    const Step toggleBag = ClickInPage({OWN_ITEMS, BAG_SELECT, FIRST_BAG});
    // Moves the gem, the one item that was still offered, into the bag that is hidden at this
    // point.
    const Step moveToFirstBag = [&] { Receive(MSG_NEW_ITEM_SLOT, OWN, GEM, FIRST_BAG_ID, 10); };
    // Here the last click answers the question, and the question names the item. When the bag is
    // hidden, the selected staff disappears and the gem 15 takes its place. Once the gem has gone
    // into the hidden bag as well, there is nothing to sell: no question appears, and waiting
    // sends nothing. The fifth row needs the first bag, so it has to come after these two.
    const Row valuableItems[] = {
        {"another item after answering no",
         {"Staff of Still Water", "\"Sell\"", "\"No\"", "Red Buckler", "\"Sell\"", "\"Yes\""},
         "Do you really want to sell  Red Buckler ? Yes No", "vendor deal 11, 0, [9], 45, []"},
        {"valuable item", {"Staff of Still Water", "\"Sell\"", "\"Yes\""},
         "Do you really want to sell  Staff of Still Water ? Yes No", "vendor deal 11, 0, [8], 140, []"},
        {"item in another bag, after the first bag was hidden",
         {"Staff of Still Water", toggleBag, "\"Sell\"", "\"Yes\""},
         "Do you really want to sell  Duskstone ? Yes No", "vendor deal 11, 0, [15], 400, []"},
        {"nothing after the selected item was moved to the hidden bag", {moveToFirstBag, "\"Sell\"", forgetRequests},
         "", ""},
        {"item in the first bag, after it was shown again",
         {toggleBag, "Staff of Still Water", "\"Sell\"", "\"Yes\""},
         "Do you really want to sell  Staff of Still Water ? Yes No", "vendor deal 11, 0, [8], 140, []"},
    };
    Check(openShop, question, valuableItems);
}

// One piece costs 50 gold, 2 linen and 10 timber, and the client chooses which stacks to use. It
// takes the smaller stack of timber first: 100 with its 30 pieces before 12 with its 125. The
// request lists the stacks, each with a 1, and then the number of pieces.
TEST_F(VendorRequests, OrderWhatIsShownAtCrafter) {
    const ServerItem buckler = {100'944, {}, 1, 0, 1};
    // A second stack of timber, so that larger orders have to draw on two. With 30 pieces it is
    // enough for three orders.
    Give(100,
         {2527, {ITEM_MODEL_TIMBER, ITEM_TYPE_MATERIAL, 0, 0, 4, ITEM_STACKS}, 30, 592 << 20, ITEM_NO_RECIPE, 1, 10});
    Give(101,
         {2527, {.type = ITEM_TYPE_SWORD}, 1, 592 << 20, ITEM_NO_RECIPE, 1, 11});    // made of timber, but no material
    // Yields three tonics at a time. The materials shown are three times as many, 6 and 30, while
    // the number in the request stays 1.
    const ServerItem threeTonics = {100'947, {ITEM_MODEL_TONIC, ITEM_TYPE_USABLE, 0, 0, 0, ITEM_STACKS}, 3, 0, 1};
    const Step openShop = [&] { Offer(VENDOR_CRAFT, {sword, buckler, threeTonics}); };
    // Leaves 100 of the 1250 gold, which is enough for two pieces at 50.
    const Step loseGold = [&] { Receive(MSG_GOLD_LOST, OWN, 1150); };
    // Leaves 5 pieces in stack 12, so together with stack 100 there are 35. This makes 12 the
    // smaller stack, and it comes first from then on. The change stays for the rows below.
    const Step loseTimber = [&] { Receive(MSG_ITEM_QUANTITY, TIMBER, 5); };
    // Four swords need 8 linen, which is all there is, and 40 timber from both stacks. After an
    // order for two, 4 linen are left, so 100 becomes 2. With 35 timber, four become three. Where
    // only one piece is possible, no number is shown, which is why "x 1" is absent in the last two
    // rows.
    const Row rows[] = {
        {"one", {"\"Craft\""},
         "50 Wayfarer's Blade x 1 2 10 Damage: 12 to 16",
         "vendor deal quantities 3, 50, [100, 13], [1, 1], 0, [200], [1]"},
        {"several", {clickQuantity, u"4", "\"Craft\""},
         "200 Wayfarer's Blade x 4 8 40 Damage: 12 to 16",
         "vendor deal quantities 3, 200, [100, 12, 13], [1, 1, 1], 0, [200], [4]"},
        {"another item after choosing a number", {clickQuantity, u"4", "Red Buckler", "\"Craft\""},
         "50 Red Buckler x 1 2 10 Armour: 12 less damage from each blow",
         "vendor deal quantities 3, 50, [100, 13], [1, 1], 0, [201], [1]"},
        {"second order",
         {clickQuantity, u"2", "\"Craft\"", "Red Buckler", clickQuantity, u"100", pressEnter, "\"Craft\""},
         "100 Red Buckler x 2 4 20 Armour: 12 less damage from each blow",
         "vendor deal quantities 3, 100, [100, 12, 13], [1, 1, 1], 0, [201], [2]"},
        {"fewer materials than before", {clickQuantity, u"4", loseTimber, "\"Craft\""},
         "150 Wayfarer's Blade x 3 6 30 Damage: 12 to 16",
         "vendor deal quantities 3, 150, [12, 100, 13], [1, 1, 1], 0, [200], [3]"},
        {"three for three times the materials", {"Nettle Tonic", "\"Craft\""},
         "50 Nettle Tonic 6 30 Double-click it to regain 120 health.",
         "vendor deal quantities 3, 50, [12, 100, 13], [1, 1, 1], 0, [202], [1]"},
        {"second order when there is gold for two", {loseGold, "\"Craft\"", "Red Buckler", "\"Craft\""},
         "50 Red Buckler 2 10 Armour: 12 less damage from each blow",
         "vendor deal quantities 3, 50, [100, 13], [1, 1], 0, [201], [1]"},
    };
    Check(openShop, selectedItem, rows);
}

// The collector wants two of an item. The player has such items as 14, and the request has to name
// these and not the collector's own sample, which is 100.
TEST_F(VendorRequests, ExchangeWhatIsShownAtCollector) {
    constexpr u32 wanted = 100;
    // The sample that the list names first. What the player has is matched by the key, 26, and the
    // quantity says how many are wanted.
    Give(wanted, {.name = 100'949, .info = {ITEM_MODEL_FEATHER, 30, 0, 0, 0, ITEM_STACKS}, .quantity = 2, .key = 26});
    Receive(MSG_ITEM_REMOVED, STAFF);               // makes space for an item that only has the same number
    // Has the same number as its key but a flag that makes it a different kind of key, so it isn't
    // what the collector wants. The client may not hand it over, and the requests name 14 alone.
    // It goes into slot 0, which the staff has just left.
    Give(101, {.info = {.flags = ITEM_FLAGGED_KEY}, .bag = FIRST_BAG_ID, .slot = 0, .key = 26});
    // Passes the sample as the last argument, so it becomes the first entry of the list, before
    // 200 and 201.
    const Step openShop = [&] { Offer(VENDOR_COLLECT, {sword, timber}, 0, wanted); };
    const Row rows[] = {
        {"first reward", {"\"Exchange\""},
         "2 Wayfarer's Blade Timber Wayfarer's Blade Damage: 12 to 16 Exchange Goodbye",
         "vendor deal quantities 2, 0, [14], [2], 0, [200], [1]"},
        {"another reward", {"Timber", "\"Exchange\""},
         "2 Wayfarer's Blade Timber Timber Exchange Goodbye", "vendor deal quantities 2, 0, [14], [2], 0, [201], [1]"},
    };
    // The whole page is compared, because it also shows how many items are wanted.
    Check(openShop, page, rows);
}

// The price is 1000, shown as "1 0". After one order 250 of the 1250 gold are left, so the second
// order in the last row sends nothing, although the window still describes the selected item.
TEST_F(VendorRequests, CustomiseWhatIsShown) {
    // A second item that can be customised, next to the sword 3 that the list selects at first.
    Give(100, {100'944, {ITEM_MODEL_SHIELD, 24, 0, 0, 0, ITEM_CUSTOMIZABLE}, 1, 0, 1, FIRST_BAG_ID, 10});
    const Step openShop = [&] { Offer(VENDOR_CUSTOMIZE, {}, 1000); };
    const Row rows[] = {
        {"first item", {"\"Customise\""}, "Wayfarer's Blade 1 0 Damage: 12 to 16", "vendor deal 4, 1000, [3], 0, []"},
        {"another item", {"Red Buckler", "\"Customise\""},
         "Red Buckler 1 0 Armour: 12 less damage from each blow", "vendor deal 4, 1000, [100], 0, []"},
        {"second order when there is gold for one", {"\"Customise\"", "Red Buckler", "\"Customise\""},
         "Red Buckler 1 0 Armour: 12 less damage from each blow", ""},
    };
    Check(openShop, selectedItem, rows);
}

// Services are paid with much more gold than the player has at first, and the window is opened
// once for both rows.
TEST_F(VendorRequests, HireSelectedGuildService) {
    enum : u32 { DETAIL = 4 };
    // The rank and the gold have to be there before the offer arrives.
    Receive(MSG_OWN_RANK, GUILD_RANK_LEADER);
    // Together with the 1250 from the start this pays for both services, 10,000 and 25,000.
    Receive(MSG_GOLD_GAINED, OWN, 98'000);
    Receive(MSG_OFFER_VENDOR, SERVER_WARDEN);
    Receive(MSG_OFFER_TWO, VENDOR_GUILD_SERVICE, ~0u, 0x4);
    // Confirms the order of the previous row, so the window accepts the next one. This takes the
    // place of opening it again. For the first row there is nothing to confirm.
    const Step finishOrder = [&] { Receive(MSG_DEAL_DONE, VENDOR_GUILD_SERVICE); };
    // "10 0" is 10 platinum and 0 gold, or 10000 in the request. The number after the price is the
    // service.
    const Row rows[] = {
        {"first service", {"\"Hire\""},
         "Storekeeper 10 0 Opens your storage in the hall.", "buy hall service 10000, 1, []"},
        {"second service", {"\"Merchant\"", "\"Hire\""},
         "Merchant 25 0 Sells supplies, and buys what you have found.", "buy hall service 25000, 6, []"},
    };
    Check(finishOrder, [&] { return FindInPage({DETAIL}); }, rows);
}

// The designer begins with the guild's cape, whose fields are 135, 132, 63, 1, 6, 12, 0.
TEST_F(VendorRequests, BuyDesignedCape) {
    // The ids count on from DOLL: the colours are 2, the emblems 3 and the patterns 4.
    enum : u32 { DOLL = 1, COLOR, EMBLEM, PATTERN, PRICE = 9 };         // children of the page
    // Ids within those children. The sequence starts again twice, so NEXT_PATTERN is 2 and
    // NEXT_CUT is 3 among the patterns, while 2 and 3 mean PATTERN_BUTTON and SHADE among the
    // colours.
    enum : u32 { BACKGROUND_BUTTON, PATTERN_BUTTON = 2, SHADE, PALETTE, NEXT_PATTERN = 2, NEXT_CUT, EMBLEMS = 0 };
    Receive(MSG_OWN_RANK, GUILD_RANK_LEADER);
    // Each opening starts with the guild's cape again, so a row differs from it in one field. The
    // recorder is added to the new doll, and the clicks that follow make it report the whole
    // design.
    const Step openDesigner = [&] {
        Offer(VENDOR_GUILD_CAPE, {}, 1100);
        const HFrame doll = FindInPage({DOLL});
        net.Do([=] { FrameAddProc(doll, RecordPreview); });
    };
    // A click on the sixth colour. Which field it changes depends on the button that was pressed
    // before it: the emblem is preset, and the other two rows press a button first.
    const Step blue = ClickInPage({COLOR, PALETTE, 5});
    // Emblems are drawn without text, so item 13 of the list is looked up by its index. The
    // current emblem is 12.
    const Step nextEmblem = [&] {
        const HFrame emblems = FindInPage({EMBLEM, EMBLEMS});
        Click(Query([=] { return CtlFrameListGetItem(CtlViewGetContent(emblems), 13); }));
    };
    // The text is the price, "1 100", followed by the recorded design, and the request repeats
    // both. Blue puts 5 times 16 in place of the old multiple and keeps the remainder: 135 is 8 *
    // 16 + 7 and becomes 87, 132 becomes 84, and 63 becomes 95.
    const Row rows[] = {
        {"pattern", {ClickInPage({PATTERN, NEXT_PATTERN}), "\"Accept\""},
         "1 100 135, 132, 63, 1, 7, 12, 0", "change cape 1100, 135, 132, 63, 1, 7, 12, 0"},
        {"cut", {ClickInPage({PATTERN, NEXT_CUT}), "\"Accept\""},
         "1 100 135, 132, 63, 2, 6, 12, 0", "change cape 1100, 135, 132, 63, 2, 6, 12, 0"},
        {"emblem", {nextEmblem, "\"Accept\""},
         "1 100 135, 132, 63, 1, 6, 13, 0", "change cape 1100, 135, 132, 63, 1, 6, 13, 0"},
        {"brightness of the emblem", {ClickInPage({COLOR, SHADE}), "\"Accept\""},
         "1 100 135, 132, 56, 1, 6, 12, 0", "change cape 1100, 135, 132, 56, 1, 6, 12, 0"},
        {"colour of the emblem", {blue, "\"Accept\""},
         "1 100 135, 132, 95, 1, 6, 12, 0", "change cape 1100, 135, 132, 95, 1, 6, 12, 0"},
        {"colour of the background", {ClickInPage({COLOR, BACKGROUND_BUTTON}), blue, "\"Accept\""},
         "1 100 87, 132, 63, 1, 6, 12, 0", "change cape 1100, 87, 132, 63, 1, 6, 12, 0"},
        {"colour of the pattern", {ClickInPage({COLOR, PATTERN_BUTTON}), blue, "\"Accept\""},
         "1 100 135, 84, 63, 1, 6, 12, 0", "change cape 1100, 135, 84, 63, 1, 6, 12, 0"},
    };
    // The pane is the price alone; the design comes from s_preview.
    Check(openDesigner, [&] { return FindInPage({PRICE}); }, rows);
}

TEST_F(VendorRequests, FoundGuildWithTypedNames) {
    enum : u32 { PRICE = 4 };
    // The player must have no guild, otherwise the registrar has nothing to found.
    Receive(MSG_NO_GUILD);
    // Moves from the name to the short name.
    const Step pressTab = [&] { PressKey(EvtKeyTab); };
    // Nothing is clicked before typing, so the name has the focus when the page opens. The second
    // row corrects the last letter and expects the same request as the first.
    const Row rows[] = {
        {"names", {u"Mill Wardens", pressTab, u"Mill", "\"Accept\""},
         "1 100", "found guild 1100, \"Mill Wardens\", \"Mill\""},
        {"corrected name", {u"Mill Wardenx", pressBackspace, u"s", pressTab, u"Mill", "\"Accept\""},
         "1 100", "found guild 1100, \"Mill Wardens\", \"Mill\""},
    };
    // The offer is sent for each row, which empties the two fields again.
    Check([&] { Offer(VENDOR_GUILD_REGISTER, {}, 1100); }, [&] { return FindInPage({PRICE}); }, rows);
}

// Buys two heroes one after the other in the same window. The answer is 234881024 plus the number
// of the hero, so 234881025 is the first and 234881026 the second.
TEST_F(VendorRequests, UnlockSelectedHero) {
    constexpr u32 heroes = 120;
    // Brings the points to the 9,000 that the window shows, which is exactly what both heroes cost
    // together: 3,000 and 6,000.
    Receive(MSG_COUNTER_CHANGED, COUNTER_REWARD, 5000);
    Offer(VENDOR_UNLOCK_HERO);
    // After the number of heroes, five values follow for each: first its number and its
    // profession. 1 and 1 is the fighter, 2 and 3 is the healer.
    Receive(heroes, VENDOR_UNLOCK_HERO, 2, 1, 1, 0, 0, 0, 2, 3, 0, 0, 0);
    // Completes the previous order. In the second row the first hero is therefore shown as
    // "Unlocked" in place of its price, while the points remain at 9,000 because no message has
    // changed them.
    const Step finishOrder = [&] { Receive(MSG_DEAL_DONE, VENDOR_UNLOCK_HERO); };
    // The second hero is selected by clicking on its price, which is drawn once at this moment;
    // the names also occur in the description.
    const Row rows[] = {
        {"first hero", {"\"Unlock\""},
         "A hero you unlock can join any PvP character on your account. Your arena points: 9,000 Brenna Holt 3,000 "
         "Fighter Corvin Ashby 6,000 Healer Brenna Holt Fighter Cost: 3,000 arena points Unlock Goodbye",
         "answer 234881025"},
        {"second hero", {"6,000", "\"Unlock\""},
         "A hero you unlock can join any PvP character on your account. Your arena points: 9,000 Brenna Holt Unlocked "
         "Fighter Corvin Ashby 6,000 Healer Corvin Ashby Healer Cost: 6,000 arena points Unlock Goodbye",
         "answer 234881026"},
    };
    Check(finishOrder, page, rows);
}

TEST_F(VendorRequests, NameAccountAfterSelectedCharacter) {
    // Adds a second character directly to the account's data on the client, so that there is
    // something to choose from.
    net.Do([] { g_account.characters.push_back({.name = u"Bram Willow"}); });
    const Step offerNames = [&] { Offer(VENDOR_ACCOUNT_NAME); };
    // The name has to be typed as confirmation. In the second row another character was selected
    // and cancelled before, and neither the question nor the request may still refer to it.
    const Row rows[] = {
        {"first character", {"Use this name", u"Ada Practice", pressEnter},
         "Type \"Ada Practice\" to make it the name of your account. Ada Practice Use this name Cancel",
         "name account 0, \"Ada Practice\""},
        {"another character after cancelling",
         {"Bram Willow", "Use this name", "\"Cancel\"", "\"Ada Practice", "Use this name", u"Ada Practice", pressEnter},
         "Type \"Ada Practice\" to make it the name of your account. Ada Practice Use this name Cancel",
         "name account 0, \"Ada Practice\""},
        {"another character", {"Bram Willow", "Use this name", u"Bram Willow", pressEnter},
         "Type \"Bram Willow\" to make it the name of your account. Bram Willow Use this name Cancel",
         "name account 0, \"Bram Willow\""},
    };
    Check(offerNames, question, rows);
}

// Goes through two factions. In the first case the guild stands alone; at the end of that pass it
// joins an alliance, so the second case has to name the leading guild instead.
TEST_F(VendorRequests, DonateShownPoints) {
    enum : u32 { MILL_WARDENS = 2 };
    // The first byte is the guild's number, and the other bytes are 0.
    constexpr u8 key[16] = {MILL_WARDENS};
    Receive(MSG_GUILD, MILL_WARDENS, key, u"Mill Wardens", u"Mill", 40, 0, 0x58, 0x18, 0xFF, 4, 3, 2, 2, 1, 200, 0, 0,
            0, 0);
    // The second alliance has 900 points: 700 of the player's guild and 200 that the message above
    // gives to the leading guild.
    const struct { u32 faction, counter; const char *leadingGuild, *alliancePoints; } cases[] = {
        {0, COUNTER_FACTION_1, "Lantern Keepers", "700"},           // has no allies
        {1, COUNTER_FACTION_2, "Mill Wardens", "900"},
    };
    for (const auto& c : cases) {
        // Sends the points of the guild and of the player before the envoy opens, as the text is
        // made from them.
        const Step openEnvoy = [&] {
            Receive(MSG_GUILD_FACTION, SERVER_GUILD, c.faction, 700);
            Receive(MSG_COUNTER_CHANGED, c.counter, 5000);
            Receive(MSG_OFFER_VENDOR, SERVER_WARDEN);
            Receive(MSG_OFFER_ONE, VENDOR_GUILD_FACTION, c.faction);
        };
        // Both strings belong to this pass of the loop and are still alive when Check compares
        // them.
        const std::string shown = StrFormat(
            "Warden Ilse Welcome, Ada Practice. You have 5,000 points with us, and can give 5,000 of them to the "
            "alliance of %s, which has %s. A gift takes 5,000 points, and brings the alliance 5,000. "
            "Deed of gift Sign as Ada Practice to give the points to the alliance of %s. Ada Practice Give Goodbye",
            c.leadingGuild, c.alliancePoints, c.leadingGuild);
        const std::string request = StrFormat("donate to faction 0, %u, 5000", c.faction);
        // The gift has to be signed: the name is typed into the field that shows "Your name"
        // before "Give" is clicked.
        const Row rows[] = {{"points", {"Your name", u"Ada Practice", "\"Give\""}, shown.c_str(), request.c_str()}};
        Check(openEnvoy, [&] { return FindFrame(GM_WINDOW_VENDOR_TALK); }, rows);
        // The guild joins an alliance.
        Receive(MSG_ALLIED_GUILD, SERVER_GUILD, Query([] { return GuildKey(GuCliGetOwnHallLocation()); }).data(),
                GUILD_ALLY_MEMBER, 45'100);
        // The other guild leads the alliance and the player's guild is a member, so the text of
        // the next pass names "Mill Wardens".
        Receive(MSG_ALLIED_GUILD, MILL_WARDENS, key, GUILD_ALLY_LEADING, 45'100);
    }
}

// A trader has no fixed prices. The player asks for a price, the server names one, and the order
// has to contain exactly this price for exactly this item. Materials are traded ten at a time.
class TraderRequests : public VendorRequests {
protected:
    void OfferMaterials(VendorKind kind, std::initializer_list<ServerItem> items = {}) {
        // There are two prices, and as many are sent as there are items, so at most two items can
        // be offered.
        constexpr u32 batch = 10, prices[] = {100, 200};
        std::vector<u32> ids;
        // The size is read before the element is added, so the first item gets 200 and the second
        // 201.
        for (const ServerItem& item : items)
            Give(ids.emplace_back(FIRST_OFFERED + ids.size()), item);
        // The lists of items and prices have to arrive before the last message, which applies them
        // to the page.
        Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
        Receive(MSG_OFFER_MATERIALS, kind, ITEM_TYPE_MATERIAL, batch, 0);
        Receive(MSG_FIRST_LIST, ids.size(), ids.data());
        Receive(MSG_SECOND_LIST, ids.size(), prices);
        Receive(MSG_VENDOR_PRICES, kind);
    }
    // Asks for a price and then answers in place of the silent server. `item` must be the one that
    // is selected, because this is what the question was about.
    Step GetQuote(u32 item, u32 price) {
        return [=, this] {
            Click("Ask the price");
            Receive(MSG_ITEM_PRICE, item, price);
        };
    }
};

// Selecting another item makes a quote invalid: the row comes back to "Timber" and has to ask
// again, and then 140 counts and no longer 120.
TEST_F(TraderRequests, BuyAtShownPrice) {
    constexpr u32 firstItem = FIRST_OFFERED, secondItem = FIRST_OFFERED + 1;
    const ServerItem linen = {2554, {ITEM_MODEL_TIMBER, ITEM_TYPE_MATERIAL, 0, 0, 4, ITEM_STACKS}};
    const Step openShop = [&] { OfferMaterials(VENDOR_TRADER_BUY, {timber, linen}); };
    // A copy of this step stands in each row, so each begins with the same quote of 120.
    const Step quote = GetQuote(firstItem, 120);
    // The "10" in front of the name is the size of a batch. The price 1130 is shown as "1 130".
    const Row rows[] = {
        {"quote", {quote, "\"Buy\""}, "10 Timber 120", "vendor deal 12, 120, [], 0, [200]"},
        {"quote for another item", {quote, "Linen", GetQuote(secondItem, 1130), "\"Buy\""},
         "10 Linen 1 130", "vendor deal 12, 1130, [], 0, [201]"},
        {"new quote for the same item", {quote, "Linen", "Timber", GetQuote(firstItem, 140), "\"Buy\""},
         "10 Timber 140", "vendor deal 12, 140, [], 0, [200]"},
    };
    Check(openShop, selectedItem, rows);
}

// The same rules as for buying, now with the player's items 12 and 13, whose numbers appear in the
// first list of the request. The price moves to the other end of it.
TEST_F(TraderRequests, SellAtShownPrice) {
    // The player has 8 linen at first, less than a batch of ten, so it couldn't be sold.
    Receive(MSG_ITEM_QUANTITY, LINEN, 30);
    const Step openShop = [&] { OfferMaterials(VENDOR_TRADER_SELL); };
    const Step quote = GetQuote(TIMBER, 90);
    const Row rows[] = {
        {"quote", {"Timber", quote, "\"Sell\""},
         "10 Timber 90 Crafting material: Timber", "vendor deal 13, 0, [12], 90, []"},
        {"quote for another item", {"Timber", quote, "Linen", GetQuote(LINEN, 1070), "\"Sell\""},
         "10 Linen 1 70 Crafting material: Linen", "vendor deal 13, 0, [13], 1070, []"},
        {"new quote for the same item", {"Timber", quote, "Linen", "Timber", GetQuote(TIMBER, 80), "\"Sell\""},
         "10 Timber 80 Crafting material: Timber", "vendor deal 13, 0, [12], 80, []"},
    };
    Check(openShop, selectedItem, rows);
}

// Opens the inventory and adds steps for dragging, splitting and pointing. The numbers in the
// requests follow from the bag: the items in slots 0 to 5 are 8 to 13, so slot 2 is the tonics 10
// and slot 4 the timber 12.
class ItemRequests : public SentAsShown {
protected:
    enum : u32 { BAGS = 6, EQUIPMENT = 7, TRASH = 5, EQUIPMENT_SLOTS = 3, GOLD = 13 };

    // The map can be chosen by derived fixtures. The window is opened here, once for all rows of a
    // test.
    explicit ItemRequests(u32 map = SERVER_TOWN) : SentAsShown(map) {
        OpenWindow(GM_WINDOW_INVENTORY);
        Click(FindFrame(GM_WINDOW_INVENTORY, {BAGS, 0}));
        Receive(MSG_AGENT_REMOVED, SERVER_HIRELING);            // whose name can be behind a tooltip
    }
    // Returns a way to find the slot and not the slot itself, so that it is looked up when the
    // step runs.
    Finder Slot(u32 slot) {
        return [=, this] { return FindFrame(GM_WINDOW_INVENTORY, {0, slot}); };
    }
    Step PointAtSlot(u32 slot) {
        return [=, this] {
            PointAt(Slot(slot)());
            AdvanceTime(1000);                      // until the tooltip has appeared
        };
    }
    // `target` is copied into the step even though it was passed by reference, so temporaries such
    // as Slot(12) can be given.
    Step DragSlot(u32 slot, const Finder& target) {
        return [=, this] { Drag(Slot(slot)(), target()); };
    }
    // Shift has to be held during the whole drag, since this makes the game ask for a number. It
    // is released at the end, or all later clicks would be taken with Shift.
    Step SplitSlot(u32 slot, const Finder& target) {
        return [=, this] {
            net.Window().KeyDown(EvtKeyShift);
            Drag(Slot(slot)(), target());
            net.Window().KeyUp(EvtKeyShift);
        };
    }
    Step Protect(u32 item) {                        // the game then asks before it is moved away
        constexpr u32 protectionChanged = 316;
        return [=, this] { Receive(protectionChanged, item, 1); };
    }
    // Changes a stack in the way the server would, also while a question about it is open.
    Step SetQuantity(u32 item, u32 quantity) {
        return [=, this] { Receive(MSG_ITEM_QUANTITY, item, quantity); };
    }
};

// Asks how many to move, and turns the answer into one of two requests: "split stack" for a part,
// and "move item" when the number is the whole stack. The last two numbers are the bag and the
// slot that the stack was dropped on.
TEST_F(ItemRequests, MovePartOfStackAsShown) {
    // The open question belongs to the tonics even if other items are in their slot now, so 10 is
    // expected. As this swaps the items for good, its row is the last one.
    const Step sortItems = [&] { Receive(MSG_ITEMS_SWAPPED, OWN, TONICS, TIMBER); };
    // In "smaller stack than before", 100 was typed and the stack shrinks to 60. The number
    // follows, and since it is then the whole stack, the request becomes "move item". The last row
    // splits the tonics, which this doesn't affect.
    const Row rows[] = {
        {"one", {SplitSlot(2, Slot(10)), "\"Move\""},
         "How many do you want to move? 1 All (12) Move Cancel", "split stack 10, 1, 1, 10"},
        {"several", {SplitSlot(2, Slot(10)), u"4", "\"Move\""},
         "How many do you want to move? 4 All (12) Move Cancel", "split stack 10, 4, 1, 10"},
        {"shortened number", {SplitSlot(4, Slot(11)), u"125", pressBackspace, pressEnter},
         "How many do you want to move? 12 All (125) Move Cancel", "split stack 12, 12, 1, 11"},
        {"all", {SplitSlot(4, Slot(10)), "All", "\"Move\""},
         "How many do you want to move? 125 All (125) Move Cancel", "move item 12, 1, 10"},
        {"smaller stack than before", {SplitSlot(4, Slot(10)), u"100", SetQuantity(TIMBER, 60), "\"Move\""},
         "How many do you want to move? 60 All (60) Move Cancel", "move item 12, 1, 10"},
        {"after the items were sorted", {SplitSlot(2, Slot(10)), u"4", sortItems, "\"Move\""},
         "How many do you want to move? 4 All (12) Move Cancel", "split stack 10, 4, 1, 10"},
    };
    Check(forgetRequests, question, rows);
}

// The tooltip names the item in a slot.
TEST_F(ItemRequests, UseItemUnderPointer) {
    // Exchanges the tonics and the staff. It isn't undone: the last row relies on the tonics being
    // in slot 0.
    const Step swapItems = [&] { Receive(MSG_ITEMS_SWAPPED, OWN, TONICS, STAFF); };
    // Finds other parts of the window, such as a bag or a worn item, by the two ids that lead
    // there.
    const auto frame = [&](u32 parent, u32 child) {
        return [=, this] { return FindFrame(GM_WINDOW_INVENTORY, {parent, child}); };
    };
    // The second argument makes it a double click.
    const Step doubleClick = [&] { Click(Slot(0)(), true); };
    // The text is the tooltip, so the row proves that the item named there is the one in the
    // request. 255 stands in place of a slot when the item is dropped on a bag as a whole. A
    // double click depends on the item: the staff is equipped, the tonics are used.
    const Row rows[] = {
        {"move to a free slot", {PointAtSlot(0), DragSlot(0, Slot(12))},
         "Staff of Still Water Damage: 14 to 22 Needs Rain Making 3 for its full effect Energy: 10 more",
         "move item 8, 1, 12"},
        {"move to another bag", {PointAtSlot(0), DragSlot(0, frame(BAGS, 1))},
         "Staff of Still Water Damage: 14 to 22 Needs Rain Making 3 for its full effect Energy: 10 more",
         "move item 8, 2, 255"},
        {"equip", {PointAtSlot(0), DragSlot(0, frame(EQUIPMENT, EQUIPMENT_SLOTS + EQUIP_MAIN_HAND))},
         "Staff of Still Water Damage: 14 to 22 Needs Rain Making 3 for its full effect Energy: 10 more", "equip 8"},
        {"equip with a double click", {PointAtSlot(0), doubleClick},
         "Staff of Still Water Damage: 14 to 22 Needs Rain Making 3 for its full effect Energy: 10 more", "equip 8"},
        {"another item in the slot", {swapItems, PointAtSlot(0), DragSlot(0, Slot(12))},
         "12 Nettle Tonics Double-click it to regain 120 health.", "move item 10, 1, 12"},
        {"use with a double click", {PointAtSlot(0), doubleClick},
         "12 Nettle Tonics Double-click it to regain 120 health.", "use item 10"},
    };
    Check(forgetRequests, tooltip, rows);
}

TEST_F(ItemRequests, DropItemsOnSlotUnderPointer) {
    // The bag lies in slot 10 as an ordinary item. `freeBag` is the third id after the first bag,
    // where none is equipped yet.
    constexpr u32 bag = 100, bagSlot = 10, freeBag = 3, emptySlot = 12;
    const auto inInventory = [&](u32 parent, u32 child) {
        return [=, this] { return FindFrame(GM_WINDOW_INVENTORY, {parent, child}); };
    };
    // Takes a worn item and drops it on a target. The worn items are children of the same parent
    // as other things, so their ids begin at EQUIPMENT_SLOTS.
    const auto takeOff = [&](u32 slot, const Finder& target) {
        return [=, this] { Drag(inInventory(EQUIPMENT, EQUIPMENT_SLOTS + slot)(), target()); };
    };
    const Step doubleClickBag = [&] { Click(Slot(bagSlot)(), true); };
    Give(bag, {.info = {.type = ITEM_TYPE_CONTAINER}, .bag = FIRST_BAG_ID, .slot = bagSlot});
    // The bags in the requests count from 1 and the ids in the window from 0: a drop on the child
    // 1 gives bag 2, and one on the child 3 gives 4. For the double click no place was chosen, and
    // the request has 0.
    const Row rows[] = {
        {"worn item on a slot", {takeOff(EQUIP_CHEST, Slot(emptySlot))}, "", "unequip 2, 1, 12"},
        {"worn item on a bag", {takeOff(EQUIP_CHEST, inInventory(BAGS, 1))}, "", "unequip 2, 2, 255"},
        {"part of a stack on a bag", {SplitSlot(2, inInventory(BAGS, 1)), "\"Move\""},
         "How many do you want to move? 1 All (12) Move Cancel", "split stack 10, 1, 2, 255"},
        {"new bag on a free place", {DragSlot(bagSlot, inInventory(BAGS, freeBag))}, "", "equip bag 100, 4"},
        {"double-clicked bag", {doubleClickBag}, "", "equip bag 100, 0"},
    };
    Check(forgetRequests, question, rows);
}

TEST_F(ItemRequests, DestroyWhatIsShown) {
    // Captured by the steps as a finder, so the frame is looked up at the time of each drag.
    const Finder trash = [&] { return FindFrame(GM_WINDOW_INVENTORY, {BAGS, TRASH}); };
    const Step sortItems = [&] { Receive(MSG_ITEMS_SWAPPED, OWN, TONICS, TIMBER); };
    // The question names the stack, and the item has to stay the same when the bag is sorted below
    // it. Sorting swaps slots 2 and 4, so the row after it uses slots 0 and 5. There, a cancelled
    // question must leave nothing behind.
    const Row rows[] = {
        {"stack", {DragSlot(4, trash), "\"OK\""},
         "Destroy 125 Timber? This cannot be undone. OK Cancel", "destroy item 12"},
        {"after the items were sorted", {DragSlot(2, trash), sortItems, "\"OK\""},
         "Destroy 12 Nettle Tonics? This cannot be undone. OK Cancel", "destroy item 10"},
        {"another item after cancelling", {DragSlot(0, trash), "Cancel", DragSlot(5, trash), "\"OK\""},
         "Destroy 8 Linen? This cannot be undone. OK Cancel", "destroy item 13"},
    };
    Check(forgetRequests, question, rows);
}

TEST_F(ItemRequests, SalvageSelectedComponent) {
    // The kind of a kit is part of its modifier, shifted by 8 bits. UseKitOnClickedItem builds its
    // kits in the same way.
    constexpr u32 kit = 100, sword = 101, edge = 102, pommel = 103, kitKind = 606 << 20 | KIT_SALVAGE << 8;
    // The order counts: the request names the component by its index in this list, 0 for the edge
    // and 1 for the pommel.
    const u32 components[] = {edge, pommel};
    Give(kit, {100'958, {ITEM_MODEL_KIT, ITEM_TYPE_KIT, 0, 0, 5, ITEM_USABLE}, 1, kitKind, ITEM_NO_RECIPE, 1, 10});
    Give(sword, {100'942, {ITEM_MODEL_SWORD, 2, 0, 0, 5, ITEM_PREFIX | ITEM_SUFFIX}, 1, 0, 1, FIRST_BAG_ID, 11});
    Give(edge, {100'958, {ITEM_MODEL_GEM, ITEM_TYPE_UPGRADE}});
    Give(pommel, {101'031, {ITEM_MODEL_GEM, ITEM_TYPE_UPGRADE}});
    // A double click on the kit takes it up, and the next click chooses the sword. The server
    // would then send its components, so the test does it.
    const Step useKit = [&] {
        Click(Slot(10)(), true);
        Click(Slot(11)());
        Receive(MSG_SALVAGE_OFFER, OWN, sword, std::size(components), components);
    };
    const Step confirm = [&] { Click(FindFrame(GM_WINDOW_SALVAGE, {2})); };
    // The second row selects one component and then another, and expects the second alone.
    const Row rows[] = {
        {"first component", {"Keen Edge", confirm}, "", "salvage component 0"},
        {"second component", {"Keen Edge", "Duskstone Pommel", confirm}, "", "salvage component 1"},
    };
    Check(useKit, noDescription, rows);
}

// The tooltip gives the dye, and the recorder gives the item in the preview. Both have to match
// the request, which lists the item and then the dyes.
TEST_F(ItemRequests, DyeShownItem) {
    enum : u32 { APPLY = 0, DYES = 2, PREVIEW = 6 };
    constexpr u32 blue = 100;
    const ItemInfo blueDye = {ITEM_MODEL_DYE, ITEM_TYPE_DYE, 0, 2, 0, ITEM_STACKS | ITEM_IS_DYED};
    // A second dye, next to the DYE 11 that the window is opened with. It lies in slot 10 and is
    // 100 in the requests.
    Give(blue, {100'962, blueDye, 2, 0, ITEM_NO_RECIPE, FIRST_BAG_ID, 10});
    // Can neither be used as a dye nor be dyed, which two rows check by dropping it on both
    // places.
    Give(101, {.info = {ITEM_MODEL_SWORD, ITEM_TYPE_SWORD, 0, 2}, .bag = FIRST_BAG_ID, .slot = 11});
    const auto inWindow = [&](u32 child) { return [=, this] { return FindFrame(GM_WINDOW_DYE, {child}); }; };
    // Pointing is the last step before the comparison, because the tooltip has to be visible then.
    const auto pointAtDye = [&](u32 slot) {
        return [=, this] {
            PointAt(inWindow(DYES + slot)());
            AdvanceTime(1000);
        };
    };
    // Opens the window for an item, also when it is open already. The recorder is added after the
    // first preview was set, so rows that change neither the dye nor the item show "Red" without a
    // number.
    const auto useDyeOn = [&](u32 target) {
        return [=, this] {
            const DyeRequest request = {DYE, target};
            OpenWindow(GM_WINDOW_DYE, &request);
            const HFrame preview = inWindow(PREVIEW)();
            net.Do([=] { FrameAddProc(preview, RecordPreview); });
        };
    };
    const Step apply = [&] { Click(inWindow(APPLY)()); };
    const auto takeOut = [&](u32 slot) {
        return [=, this] { Drag(inWindow(DYES + slot)(), Slot(19)()); };
    };
    // Puts an item into storage while the window is open. It can't be used from there, so the
    // window has to let go of it.
    const auto store = [&](u32 item, u32 slot) {
        return [=, this] {
            Receive(MSG_NEW_ITEM_SLOT, OWN, item, Query([] { return ItCliGetBagId(BAG_STORAGE); }), slot);
        };
    };
    // "Blue 4" means that the preview was set again, with item 4. The dropped sword changes
    // nothing, so these rows expect the same as "dye". If the coat is stored, nothing may be sent;
    // if the first dye is stored or taken out, the request keeps the other dye alone.
    const Row rows[] = {
        {"dye", {pointAtDye(0), apply}, "Red", "dye item 4, [11]"},
        {"replaced dye", {DragSlot(10, inWindow(DYES)), pointAtDye(0), apply}, "Blue 4", "dye item 4, [100]"},
        {"two dyes", {DragSlot(10, inWindow(DYES + 1)), pointAtDye(1), apply}, "Blue 4", "dye item 4, [11, 100]"},
        {"another item", {DragSlot(0, inWindow(PREVIEW)), pointAtDye(0), apply}, "Red 8", "dye item 8, [11]"},
        {"another item while the window is open", {useDyeOn(STAFF), pointAtDye(0), apply}, "Red", "dye item 8, [11]"},
        {"dye that was taken out again", {DragSlot(10, inWindow(DYES + 1)), takeOut(0), pointAtDye(1), apply}, "Blue 4",
         "dye item 4, [100]"},
        {"item that is no dye", {DragSlot(11, inWindow(DYES + 1)), pointAtDye(0), apply}, "Red", "dye item 4, [11]"},
        {"item that takes no dye", {DragSlot(11, inWindow(PREVIEW)), pointAtDye(0), apply}, "Red", "dye item 4, [11]"},
        {"worn item that was stored", {store(COAT, 0), pointAtDye(0), apply}, "Red", ""},
        {"dye that was stored", {DragSlot(10, inWindow(DYES + 1)), store(DYE, 1), pointAtDye(1), apply}, "Blue 4",
         "dye item 4, [100]"},
    };
    Check(useDyeOn(COAT), tooltip, rows);
}

TEST_F(ItemRequests, UseKitOnClickedItem) {
    constexpr u32 kit = 100, kitSlot = 10, anyOtherKit = 4;
    // Gives the same kit again with another kind, then double-clicks it and clicks on the target.
    // Both clicks belong to one step, which is the last of its row, so the requests of both are
    // compared.
    const auto useKit = [&](u32 type, u32 targetSlot) {
        return [=, this] {
            Give(kit, {100'958, {ITEM_MODEL_KIT, ITEM_TYPE_KIT, 0, 0, 5, ITEM_USABLE}, 1, 606u << 20 | type << 8,
                       ITEM_NO_RECIPE, FIRST_BAG_ID, kitSlot});
            Click(Slot(kitSlot)(), true);
            Click(Slot(targetSlot)());
        };
    };
    // With a target, the request names the kit and the item 9 in slot 1. A kit that needs none is
    // used by the double click, and the click on the shield then adds nothing. The kit isn't a
    // target for itself.
    const Row rows[] = {
        {"identification", {useKit(KIT_IDENTIFY, 1)}, "", "use kit 100, 9"},
        {"another use", {useKit(anyOtherKit, 1)}, "", "use kit 100, 9"},
        {"without a target", {useKit(KIT_WITHOUT_TARGET, 1)}, "", "use item 100"},
        {"the kit itself", {useKit(KIT_IDENTIFY, kitSlot)}, "", ""},
    };
    Check(forgetRequests, noDescription, rows);
}

// The chest is clicked while another character is selected.
TEST_F(ItemRequests, UseItemOnClickedChest) {
    // `chest` is the number of the agent, and `takesItems` goes into the definition, so that the
    // chest accepts an item.
    constexpr u32 chest = 7, takesItems = 4, potion = 100, potionSlot = 10;
    Give(potion, {.info = {.type = ITEM_TYPE_APPLIED, .flags = ITEM_USABLE}, .bag = FIRST_BAG_ID, .slot = potionSlot});
    Receive(MSG_GADGET_DEFINITION, 1, THING_CHEST, takesItems, 100, ServerEncoded(100'901).c_str());
    // The definition has to be sent before, since the agent refers to it by its number 1.
    RunOnServer([](ServerLink& link) { ServerAddAgent(link, chest, AG_GADGET, 1, {-80, 60}, 0); });
    // Shows the labels of gadgets, so the chest can be found by its name, and selects another
    // character, which mustn't receive the item.
    net.Do([] {
        AgentViewSetLabelMask(AV_KIND_GADGET);
        AgentViewSelect(SERVER_MERCHANT);
    });
    AdvanceTime(3000);                              // until the camera is at rest
    const Vec2 label = FindText("\"Meadow Wisp\"");
    // The model stands 25 units above its label.
    const Vec2 model = label + Vec2{0, 25};
    // Does the same twice, first with a window over the chest and then without. The item is taken
    // up anew in each pass.
    for (const bool isCovered : {true, false}) {
        Click(Slot(potionSlot)(), true);
        net.Window().Move(model.x, model.y);
        // The client needs this time to notice what is under the pointer.
        AdvanceTime(500);
        if (isCovered) {
            OpenWindow(GM_WINDOW_FRIENDS);
            // Puts the window around the point: its corner is 100 units to the left and below, and
            // it is 300 units wide and high.
            net.Do([=] { FrameSetRect(GmViewGetWindow(GM_WINDOW_FRIENDS), model - Vec2{100, 100}, {300, 300}); });
        }
        // Discards what was sent so far, so the comparison covers the click on the chest alone.
        TakeAllSent();
        net.Window().Click(model.x, model.y);
        // A click that a window catches mustn't reach the world behind it.
        EXPECT_EQ(TakeAllSent(), isCovered ? "" : "use item on gadget 7, 100");
        net.Do([] { GmViewCloseWindow(GM_WINDOW_FRIENDS); });
    }
}

// The server first answers with the parts that the item has, and then needs the type of the new one.
TEST_F(ItemRequests, ApplyUpgradeToClickedItem) {
    // The type of item that an upgrade fits is part of its modifier. Two of the three values are
    // used with a sword, which the one for armour doesn't fit.
    constexpr u32 part = 100, blade = 101, partSlot = 10, bladeSlot = 11, forArmor = 603 << 20,
                  forAnyWeapon = 603 << 20 | 37 << 8;
    // The defaults describe an upgrade that fits and a sword that takes no inscription, so a row
    // states only what differs.
    const auto useUpgrade = [&](u32 partFlags, u32 bladeFlags = 0, u32 partType = forAnyWeapon) {
        return [=, this] {
            // Ends the upgrade of the previous row. The two items are then given again, because
            // one row removes the part.
            Receive(MSG_UPGRADE_CLOSED);
            Give(part, {100'958, {ITEM_MODEL_GEM, ITEM_TYPE_UPGRADE, 0, 0, 5, ITEM_USABLE | partFlags}, 1,
                        partType, ITEM_NO_RECIPE, FIRST_BAG_ID, partSlot});
            Give(blade, {100'942, {ITEM_MODEL_SWORD, ITEM_TYPE_SWORD, 0, 0, 5, bladeFlags}, 1, 0, 1, FIRST_BAG_ID,
                         bladeSlot});
            Click(Slot(partSlot)(), true);
            Click(Slot(bladeSlot)());
        };
    };
    // Reports the sword's upgrades as an empty list, which is what the client waits for before it
    // sends the type.
    const Step answer = [&] { Receive(MSG_UPGRADE_OPENED, OWN, blade, 0, nullptr); };
    const Step loseUpgrade = [&] { Receive(MSG_ITEM_REMOVED, part); };
    // Without an answer there is just the first request. With one, the first request has been
    // discarded, and the second gives the type: 0 for a prefix, 1 for a suffix, 2 for an
    // inscription and 3 for others. Upgrades that don't fit send nothing. If the part is lost
    // before the answer, the client has to cancel.
    const Row rows[] = {
        {"item", {useUpgrade(0)}, "", "start upgrade 1, 101"},
        {"prefix", {useUpgrade(ITEM_PREFIX), answer}, "", "choose upgrade 0, 100"},
        {"suffix", {useUpgrade(ITEM_SUFFIX), answer}, "", "choose upgrade 1, 100"},
        {"inscription", {useUpgrade(ITEM_INSCRIPTION, ITEM_TAKES_INSCRIPTION), answer}, "", "choose upgrade 2, 100"},
        {"other upgrade", {useUpgrade(0), answer}, "", "choose upgrade 3, 100"},
        {"inscription for an item that takes none", {useUpgrade(ITEM_INSCRIPTION)}, "", ""},
        {"upgrade for another type of item", {useUpgrade(0, 0, forArmor)}, "", ""},
        {"lost upgrade", {useUpgrade(ITEM_PREFIX), loseUpgrade, answer}, "", "cancel upgrade"},
    };
    Check(forgetRequests, noDescription, rows);
}

// Weapons are always put into the set that is selected on the server, so the client selects the set first.
TEST_F(ItemRequests, EquipWeaponInSetUnderPointer) {
    // The inner lambda uses neither the fixture nor the window, so it can be handed to Query as it
    // is.
    const auto set = [&](u32 number) {
        const auto find = [=] { return FrameGetChild(GmViewChildFrame(GM_CHILD_WEAPON_BAR), number); };
        return [=, this] { return Query(find); };
    };
    // Puts a bundle into the character's hands. The weapon is then not in use, but the request to
    // equip it has to stay the same.
    const Step takeBundle = [&] {
        constexpr u32 bundle = 100;
        Give(bundle, {.info = {.type = ITEM_TYPE_BUNDLE}});
        Receive(MSG_EQUIPMENT_PIECE, Query(CharCliGetOwnAgentId), 0, bundle);
    };
    // The keys for the sets follow each other, so F1 + 1 selects the second one.
    const Step selectSecondSet = [&] { PressKey(EvtKeyF1 + 1); };
    // The first set is selected at the beginning and stays so, as the server doesn't confirm the
    // change in the second row. In the last row a change to the second set is still open.
    // Selecting a third one now could put the weapon into the wrong set, so nothing is sent.
    const Row rows[] = {
        {"selected set", {DragSlot(0, set(0))}, "", "equip 8"},
        {"another set", {DragSlot(0, set(2))}, "", "weapon set 2; equip 8"},
        {"selected set, with full hands", {takeBundle, DragSlot(0, set(0))}, "", "equip 8"},
        {"third set, before the second is selected", {selectSecondSet, DragSlot(0, set(2))}, "", ""},
    };
    Check(forgetRequests, noDescription, rows);
}

// Any item can stand for the tome here, since the message that opens it names the item: 10 in most
// rows, 15 for the second tome. The request has to combine the tome that is open with the skill
// that is described.
TEST_F(ItemRequests, LearnSelectedSkillFromTome) {
    const Step openTome = [&] { Receive(MSG_TOME_OPENED, TONICS, 1, 0); };
    // Learning another skill changes the list while a skill is selected. The selection may not
    // move to its neighbour.
    const Step learnGlow = [&] {
        constexpr u32 glow = 3202;
        Receive(MSG_LEARNT_SKILL, glow, 1);
    };
    const Step openSecondTome = [&] { Receive(MSG_TOME_OPENED, GEM, 1, 0); };
    const Row rows[] = {
        {"another skill than the first", {"\"Sweeping Cut", "\"Learn\""},
         "Sweeping Cut 4 Blade Attack. + 8  damage. (Blade Work)", "learn from tome 10, 3211"},
        {"second tome", {openSecondTome, "\"Sweeping Cut", "\"Learn\""},
         "Sweeping Cut 4 Blade Attack. + 8  damage. (Blade Work)", "learn from tome 15, 3211"},
        {"learnt another skill in the meantime", {"\"Sweeping Cut", learnGlow, "\"Learn\""},
         "Sweeping Cut 4 Blade Attack. + 8  damage. (Blade Work)", "learn from tome 10, 3211"},
    };
    constexpr u32 sweepingCut = 3211;
    // Has to come before the first tome is opened, as each row chooses this skill.
    Receive(MSG_UNLOCKED_SKILL, sweepingCut, 0);
    Check(openTome, SelectedSkill(GM_WINDOW_SKILL_TOME), rows);
}

// The album is opened anew for each row with the same two pages filled, and the requests name the
// album, the item and the page.
TEST_F(ItemRequests, CollectNamedItemInAlbum) {
    constexpr u32 album = 100;
    const Step openAlbum = [&] {
        ServerItem item = ServerGetAlbum();
        // The bits for pages 0 and 3 are set. This agrees with the rows that take something out:
        // "A Feather" is on page 0 and "Something Found" on page 3. The stone's page 1 is empty
        // and can be filled.
        item.pages = 0b1001;
        // Removes the old book, so that the new one opens at its beginning and not on the page of
        // the previous row.
        net.Do([] { GmViewDestroyChildren(GM_CHILD_BOOK); });
        Give(album, item);
        // The album has to be known as an item first, and is then opened by the code that the
        // server uses.
        RunOnServer([&](ServerLink& link) { ServerOpenBook(link, album, item); });
    };
    // Waits until the page has been turned, because the label that is clicked next is on the new
    // page.
    const Step waitForPage = [&] { AdvanceTime(2000); };
    // The symbol is 35 units to the left of the title on the same line. A click on the title
    // itself would open the page.
    const auto clickIconOf = [&](const char* title) {
        return [=, this] {
            const Vec2 position = FindText(title);
            net.Window().Click(position.x - 35, position.y);
        };
    };
    const Row rows[] = {
        {"put in", {clickIconOf("A Stone")}, "", "add to book 100, 15, 1"},
        {"put in on its page", {"A Stone", waitForPage, clickIconOf("it in.")}, "", "add to book 100, 15, 1"},
        {"take out", {"A Feather", waitForPage, "Take out"}, "", "take from book 100, 0, 0, 255"},
        {"take out the last one", {"Something Found", waitForPage, "Take out"}, "", "take from book 100, 3, 0, 255"},
    };
    Check(openAlbum, noDescription, rows);
}

// The device has several pages for the same item, and the player chooses one of them.
TEST_F(ItemRequests, UseOpenDeviceOrBook) {
    constexpr u32 book = 100, stone = 101, device = 12, missionBook = 20, stoneKey = 27'976, stoneSlot = 14;
    // Makes a book of the given type, which is part of the modifier, with the given pages filled.
    // 0b10 fills page 1, and the request to take it out has this 1.
    const auto open = [&](u32 type, u32 filledPages) {
        return [=, this] {
            const ServerItem item = {
                .info = {.type = ITEM_TYPE_BOOK}, .modifier = 647u << 20 | type << 8, .pages = filledPages};
            net.Do([] { GmViewDestroyChildren(GM_CHILD_BOOK); });
            Give(book, item);
            RunOnServer([&](ServerLink& link) { ServerOpenBook(link, book, item); });
            AdvanceTime(1000);
        };
    };
    const Step waitForPage = [&] { AdvanceTime(2000); };
    // The part of the book on which an item can be dropped. It is looked up after the book was
    // opened, as a new one replaces it in each row.
    const Finder model = [&] {
        return Query([] { return FrameGetChild(FrameGetChild(GmViewChildFrame(GM_CHILD_BOOK), 0), 1); });
    };
    // The key is what links the stone to pages of the device.
    Give(stone,
         {.info = {ITEM_MODEL_GEM, ITEM_TYPE_MATERIAL}, .bag = FIRST_BAG_ID, .slot = stoneSlot, .key = stoneKey});
    // In the first row the stone fits several pages, so dropping it leads to a choice and sends
    // nothing yet; "The Maps" is page 1. The mission can begin because its page 0 is filled.
    const Row rows[] = {
        {"second page", {open(device, 0), DragSlot(stoneSlot, model), "The Maps"}, "", "add to book 100, 101, 1"},
        {"take out", {open(device, 0b10), "Take out"}, "", "take from book 100, 1, 0, 255"},
        {"mission", {open(missionBook, 0b1), "The Compass", waitForPage, "Begin the mission"}, "",
         "begin mission of book 100"},
    };
    Check(forgetRequests, noDescription, rows);
}

TEST_F(ItemRequests, QuestionAboutProtectedItemLeadsToItsRequest) {
    // The items are protected for the whole test, so each attempt to equip one of them leads to
    // the question.
    for (u32 item : {STAFF, SHIELD, TIMBER})
        Do(Protect(item));
    // Moves the staff from slot 0 to slot 2 while the question about it is open. It stays there,
    // so the next row drags slot 2 to get the staff.
    const Step swapItems = [&] { Receive(MSG_ITEMS_SWAPPED, OWN, STAFF, TONICS); };
    const Finder hand = [&] { return FindFrame(GM_WINDOW_INVENTORY, {EQUIPMENT, EQUIPMENT_SLOTS + EQUIP_MAIN_HAND}); };
    const Finder offHand = [&] {
        return FindFrame(GM_WINDOW_INVENTORY, {EQUIPMENT, EQUIPMENT_SLOTS + EQUIP_OFF_HAND});
    };
    // All three rows expect 8, the staff. In the last one, the question about the shield was
    // cancelled first, and its item and slot may not return with the second question.
    const Row rows[] = {
        {"equip", {DragSlot(0, hand), "\"Continue\""},
         "Staff of Still Water  is protected. Equip it anyway? Continue Cancel", "equip 8"},
        {"equip after the items were sorted", {DragSlot(0, hand), swapItems, "\"Continue\""},
         "Staff of Still Water  is protected. Equip it anyway? Continue Cancel", "equip 8"},
        {"another item after cancelling", {DragSlot(1, offHand), "\"Cancel\"", DragSlot(2, hand), "\"Continue\""},
         "Staff of Still Water  is protected. Equip it anyway? Continue Cancel", "equip 8"},
    };
    Check(forgetRequests, question, rows);
}

// Opens the storage next to the inventory. The tabs, the gold and the question about gold are its
// children.
class StorageRequests : public ItemRequests {
protected:
    // TABS is 0 and STORED_GOLD is 1. MATERIALS is the id of a tab and not of a child of the
    // window.
    enum : u32 { TABS, STORED_GOLD, DEPOSIT_QUESTION = 4, MATERIALS = 14 };

    StorageRequests() { Receive(MSG_SERVICE_OPENED, SERVER_KEEPER, 0, 1); }
    // Goes down from the window one id at a time when the step runs. The ids are copied, since the
    // list in the call doesn't live that long.
    Finder InStorage(std::initializer_list<u32> ids) {
        return [=, this, ids = std::vector(ids)] {
            HFrame frame = FindFrame(GM_WINDOW_STORAGE);
            for (u32 id : ids)
                frame = Query([=] { return FrameGetChild(frame, id); });
            return frame;
        };
    }
};

// The request doesn't contain the amount that is moved but both results, first the bags and then
// the storage. The player begins with 1250 and 4000, so a deposit of 250 gives 1000 and 4250. The
// server doesn't answer, so each row starts from these amounts.
TEST_F(StorageRequests, MoveGoldAsShown) {
    enum : u32 { EDIT = 1, PLATINUM = 1, GOLD_COIN = 0 };
    const auto coin = [&] { return FindFrame(GM_WINDOW_INVENTORY, {EQUIPMENT, GOLD, GOLD_COIN}); };
    const auto storedCoin = InStorage({STORED_GOLD, GOLD_COIN});
    // Platinum and gold have a field each. Gold has the focus at first, so a row has to click
    // before it can type platinum.
    const Step clickPlatinum = [&] { Click(InStorage({DEPOSIT_QUESTION, EDIT, PLATINUM})()); };
    const Step clickGold = [&] { Click(InStorage({DEPOSIT_QUESTION, EDIT, 0})()); };
    // Dragging the coin leads to the same question as the button, without an amount.
    const Step dragToStorage = [&] { Drag(coin(), FindFrame(GM_WINDOW_STORAGE, {TABS})); };
    const Step dragToBags = [&] { Drag(storedCoin(), FindFrame(GM_WINDOW_INVENTORY, {EQUIPMENT})); };
    // The limit follows at once: "All" was chosen for 1250, and 1200 remain. The gold isn't given
    // back, so the withdrawals below begin with 1200 in the bags.
    const Step loseGold = [&] { Receive(MSG_GOLD_LOST, OWN, 50); };
    // 1 platinum and 15 gold are 1015, which leaves 235 and makes 5015, in whichever order the
    // fields are filled. Typing 215 and deleting a digit leaves 21, for 1229 and 4021.
    const Row deposits[] = {
        {"gold", {"Deposit gold", u"250", "\"Deposit\""},
         "How much gold do you want to deposit? All (1p 250g) 0 250 Deposit Cancel", "store gold 1000, 4250"},
        {"platinum and gold", {"Deposit gold", u"15", clickPlatinum, u"1", "\"Deposit\""},
         "How much gold do you want to deposit? All (1p 250g) 1 15 Deposit Cancel", "store gold 235, 5015"},
        {"platinum before gold", {"Deposit gold", clickPlatinum, u"1", clickGold, u"15", "\"Deposit\""},
         "How much gold do you want to deposit? All (1p 250g) 1 15 Deposit Cancel", "store gold 235, 5015"},
        {"shortened amount", {"Deposit gold", u"215", pressBackspace, pressEnter},
         "How much gold do you want to deposit? All (1p 250g) 0 21 Deposit Cancel", "store gold 1229, 4021"},
        {"all", {"Deposit gold", "All", "\"Deposit\""},
         "How much gold do you want to deposit? All (1p 250g) 1 250 Deposit Cancel", "store gold 0, 5250"},
        {"dragged coin", {dragToStorage, u"30", "\"Deposit\""},
         "How much gold do you want to deposit? All (1p 250g) 0 30 Deposit Cancel", "store gold 1220, 4030"},
        {"less gold than before", {"Deposit gold", "All", loseGold, "\"Deposit\""},
         "How much gold do you want to deposit? All (1p 200g) 1 200 Deposit Cancel", "store gold 0, 5200"},
    };
    Check(forgetRequests, question, deposits);
    // Now the sum is 5200. Taking 250 gives 1450 and 3750, and taking all gives 5200 and 0.
    const Row withdrawals[] = {
        {"gold", {"Withdraw gold", u"250", "\"Withdraw\""},
         "How much gold do you want to withdraw? All (4 platinum) 0 250 Withdraw Cancel", "store gold 1450, 3750"},
        {"all", {"Withdraw gold", "All", "\"Withdraw\""},
         "How much gold do you want to withdraw? All (4 platinum) 4 0 Withdraw Cancel", "store gold 5200, 0"},
        {"dragged coin", {dragToBags, u"30", "\"Withdraw\""},
         "How much gold do you want to withdraw? All (4 platinum) 0 30 Withdraw Cancel", "store gold 1230, 3970"},
    };
    Check(forgetRequests, question, withdrawals);
    Receive(MSG_STORED_GOLD_GAINED, OWN, 50);
    // 50 gold were added to the 4000, which the window has to show without being opened again.
    EXPECT_EQ(ReadTexts(InStorage({STORED_GOLD})()), "4 50");
}

TEST_F(StorageRequests, StoreItemsUnderPointer) {
    // Opens the tab, so that the page itself can be a target.
    const Step openMaterials = [&] { Click(InStorage({TABS, MATERIALS})()); };
    // Asks the tabs for the frame of the page. It is only looked up when the item is dropped,
    // after the page was opened.
    const auto materialsPage = [&] {
        const HFrame tabs = FindFrame(GM_WINDOW_STORAGE, {TABS});
        return Query([=] { return HFrame(FrameSendMessage(tabs, CTL_PAGE_GET, MATERIALS)); });
    };
    // On an ordinary tab the slot is left open, with 255. Materials have a fixed place: timber
    // goes to 0 and linen to 1, whether it is dropped on the tab or on any part of the page.
    const Row rows[] = {
        {"item dragged to a tab", {PointAtSlot(0), DragSlot(0, InStorage({TABS, 1}))},
         "Staff of Still Water Damage: 14 to 22 Needs Rain Making 3 for its full effect Energy: 10 more",
         "move item 8, 9, 255"},
        {"materials dragged to their tab", {PointAtSlot(4), DragSlot(4, InStorage({TABS, MATERIALS}))},
         "125 Timber Crafting material: Timber", "move item 12, 6, 0"},
        {"materials dragged to their page", {openMaterials, PointAtSlot(5), DragSlot(5, materialsPage)},
         "8 Linen Crafting material: Linen", "move item 13, 6, 1"},
    };
    Check(forgetRequests, tooltip, rows);
    // The same targets for a part of a stack, with the number in between: 5 tonics to the bag 9,
    // 30 timber to the place 0.
    const Row stacks[] = {
        {"part of a stack", {SplitSlot(2, InStorage({TABS, 1})), u"5", "\"Move\""},
         "How many do you want to move? 5 All (12) Move Cancel", "split stack 10, 5, 9, 255"},
        {"part of the materials", {SplitSlot(4, InStorage({TABS, MATERIALS})), u"30", "\"Move\""},
         "How many do you want to move? 30 All (125) Move Cancel", "split stack 12, 30, 6, 0"},
    };
    Check(forgetRequests, question, stacks);
}

TEST_F(StorageRequests, TakeCountedMaterials) {
    // `material` is both the slot of the iron and the id of its frame on the page.
    constexpr u32 iron = 100, material = 2;
    const ItemInfo info = {ITEM_MODEL_INGOT, ITEM_TYPE_MATERIAL, 0, 0, 0, ITEM_STACKS};
    Give(iron, {.name = 100'955, .info = info, .quantity = 40, .bag = SERVER_MATERIALS, .slot = material});
    // Runs another step within this one, so the pause and the opening of the tab are repeated
    // together for each row.
    const Step openMaterials = [&] {
        Do(forgetRequests);
        Click(InStorage({TABS, MATERIALS})());
    };
    // Serves twice: as the pane, where it shows the quantity, and as the place from which the iron
    // is dragged.
    const Finder storedIron = [&] {
        const HFrame tabs = FindFrame(GM_WINDOW_STORAGE, {TABS});
        return Query([=] { return FrameGetChild(HFrame(FrameSendMessage(tabs, CTL_PAGE_GET, MATERIALS)), material); });
    };
    const Step takeIron = [&] { Drag(storedIron(), Slot(10)()); };
    // The quantity has to follow a change while the page is open. The request names the whole
    // stack in both rows, without a number.
    const Row rows[] = {
        {"materials", {takeIron}, "40", "move item 100, 1, 10"},
        {"more materials than before", {SetQuantity(iron, 60), takeIron}, "60", "move item 100, 1, 10"},
    };
    Check(openMaterials, storedIron, rows);
}

TEST_F(StorageRequests, QuestionAboutProtectedItemKeepsItsTarget) {
    for (u32 item : {STAFF, SHIELD, TIMBER})
        Do(Protect(item));
    // The question has to keep the item and also the target. In the last row two questions follow
    // each other: the first about the protection, the second about the number. The text is that of
    // the second.
    const Row rows[] = {
        {"store", {DragSlot(0, InStorage({TABS, 1})), "\"Continue\""},
         "Staff of Still Water  is protected. Store it anyway? Continue Cancel", "move item 8, 9, 255"},
        {"materials", {DragSlot(4, InStorage({TABS, MATERIALS})), "\"Continue\""},
         "125 Timber is protected. Store it anyway? Continue Cancel", "move item 12, 6, 0"},
        {"part of the materials", {SplitSlot(4, InStorage({TABS, MATERIALS})), "\"Continue\"", u"30", "\"Move\""},
         "How many do you want to move? 30 All (125) Move Cancel", "split stack 12, 30, 6, 0"},
    };
    Check(forgetRequests, question, rows);
}

// Plays on another map than the other item tests, and adds steps that drop things on the ground.
class DropRequests : public ItemRequests {
protected:
    DropRequests() : ItemRequests(SERVER_MEADOW) {}
    Step DropSlot(u32 slot) {
        return [=, this] { DropOnGround(Slot(slot)()); };
    }
    // Picks the thing up, moves it out of the windows and lets go. The point must not be covered
    // by a window, or the item would land there. The client needs the pause to notice the movement
    // before the button is released.
    void DropOnGround(HFrame frame) {
        PickUp(frame);
        net.Window().Move(400, 200);
        Settle(1);
        net.Window().Release();
    }
};

TEST_F(DropRequests, DropWhatIsShown) {
    const Step dropGold = [&] { DropOnGround(FindFrame(GM_WINDOW_INVENTORY, {EQUIPMENT, GOLD, 0})); };
    // The edit field for platinum is a child of the question, next to the one for gold that has
    // the focus first.
    const Step clickPlatinum = [&] {
        const HFrame question = GetChild(GM_CHILD_DROP_GOLD);
        Click(Query([=] { return FrameGetChild(FrameGetChild(question, 1), 1); }));
    };
    const Step sortItems = [&] { Receive(MSG_ITEMS_SWAPPED, OWN, TONICS, TIMBER); };
    // Unlike moving, dropping a whole stack sends its number as well: 125. The sorting row swaps
    // slots 2 and 4, so the last row finds the timber in slot 2, and there the number falls from
    // 125 to 60.
    const Row items[] = {
        {"one", {DropSlot(2), "\"Drop\""}, "How many do you want to drop? 1 All (12) Drop Cancel", "drop item 10, 1"},
        {"several", {DropSlot(2), u"4", "\"Drop\""},
         "How many do you want to drop? 4 All (12) Drop Cancel", "drop item 10, 4"},
        {"all", {DropSlot(4), "All", "\"Drop\""},
         "How many do you want to drop? 125 All (125) Drop Cancel", "drop item 12, 125"},
        {"after the items were sorted", {DropSlot(4), u"7", sortItems, "\"Drop\""},
         "How many do you want to drop? 7 All (125) Drop Cancel", "drop item 12, 7"},
        {"protected stack", {Protect(LINEN), DropSlot(5), "\"Continue\"", u"3", "\"Drop\""},
         "How many do you want to drop? 3 All (8) Drop Cancel", "drop item 13, 3"},
        {"smaller stack than before", {DropSlot(2), "All", SetQuantity(TIMBER, 60), "\"Drop\""},
         "How many do you want to drop? 60 All (60) Drop Cancel", "drop item 12, 60"},
    };
    Check(forgetRequests, question, items);
    // The fields are added up: 1 platinum and 30 gold are 1030. Nothing is taken from the player,
    // so all 1250 are still there in the last row.
    const Row gold[] = {
        {"gold", {dropGold, u"25", "\"Drop\""},
         "How much gold do you want to drop? All (1p 250g) 0 25 Drop Cancel", "drop gold 25"},
        {"platinum and gold", {dropGold, u"30", clickPlatinum, u"1", "\"Drop\""},
         "How much gold do you want to drop? All (1p 250g) 1 30 Drop Cancel", "drop gold 1030"},
        {"all gold", {dropGold, "All", "\"Drop\""},
         "How much gold do you want to drop? All (1p 250g) 1 250 Drop Cancel", "drop gold 1250"},
    };
    Check(forgetRequests, question, gold);
}

// Adds a player to trade with. Each step of a trade needs the server's part, which the rows send
// themselves, so they can also delay an answer.
class TradeRequests : public ItemRequests {
protected:
    enum : u32 { CART = 8, OWN_GOLD = 10 };

    TradeRequests() {
        constexpr u32 bob = 7, agent = 70;
        Receive(MSG_PLAYER_NAME, bob, u"Bob Barter");
        Receive(MSG_PLAYER, bob, agent, 0, 0, 0, 0, u"Bob Barter");
    }
    // An empty list of ids returns the whole window.
    Finder InTrade(std::initializer_list<u32> ids) {
        return [=, this, ids = std::vector(ids)] {
            HFrame frame = FindFrame(GM_WINDOW_TRADE);
            for (u32 id : ids)
                frame = Query([=] { return FrameGetChild(frame, id); });
            return frame;
        };
    }

    // The trade of the previous row has to end before another one can begin. 7 is the number of
    // the player from the constructor.
    const Step startTrade = [this] {
        Receive(MSG_TRADE_ENDED, 0);
        Receive(MSG_TRADE_STARTED, 0, 7);
    };
    // Confirms the last change of the trade. Until it comes, the client doesn't treat an item or
    // offer as accepted.
    const Step answer = [this] { Receive(MSG_TRADE_ANSWER, 0); };
    const Step clickGold = [this] { Click(InTrade({OWN_GOLD, 0})()); };
};

TEST_F(TradeRequests, OfferWhatIsShown) {
    enum : u32 { PLATINUM = 1 };
    const Step clickPlatinum = [&] { Click(InTrade({OWN_GOLD, PLATINUM})()); };
    const Step loseGold = [&] { Receive(MSG_GOLD_LOST, OWN, 1000); };
    const Finder cart = InTrade({CART, 0});
    // A double click on an offered item takes it out again.
    const Step takeBack = [&] { Click(cart(), true); };
    // The last click of the fifth row drags the item into a second place; as it is offered
    // already, nothing is sent. What is taken back has the number that was offered, 4, and not the
    // 12 of the stack.
    const Row stacks[] = {
        {"one", {DragSlot(2, cart), "\"Offer\""},
         "How many do you want to offer? 1 All (12) Offer Cancel", "add trade item 10, 1"},
        {"several", {DragSlot(2, cart), u"4", "\"Offer\""},
         "How many do you want to offer? 4 All (12) Offer Cancel", "add trade item 10, 4"},
        {"all", {DragSlot(4, cart), "All", "\"Offer\""},
         "How many do you want to offer? 125 All (125) Offer Cancel", "add trade item 12, 125"},
        {"smaller stack than before", {DragSlot(4, cart), "All", SetQuantity(TIMBER, 60), "\"Offer\""},
         "How many do you want to offer? 60 All (60) Offer Cancel", "add trade item 12, 60"},
        {"item that is offered already", {DragSlot(0, cart), answer, DragSlot(0, InTrade({CART, 1}))}, "", ""},
        {"several that are taken back", {DragSlot(2, cart), u"4", "\"Offer\"", answer, takeBack}, "",
         "remove trade item 10, 4"},
    };
    Check(startTrade, question, stacks);
    // An offer can be changed only after the server has confirmed it. If the player changes it
    // earlier, the client waits and sends the retraction when the answer comes, so there the
    // answer is the last step. In the last row 250 gold are left, and the platinum that was typed
    // turns into "0 250".
    const Row gold[] = {
        {"gold", {clickGold, u"250", "Submit offer"}, "0 250", "submit trade offer 250"},
        {"platinum and gold", {clickGold, u"30", clickPlatinum, u"1", "Submit offer"},
         "1 30", "submit trade offer 1030"},
        {"shortened amount", {clickGold, u"250", pressBackspace, "Submit offer"}, "0 25", "submit trade offer 25"},
        {"second offer",
         {clickGold, u"250", "Submit offer", answer, "Change offer", answer, clickGold, u"30", "Submit offer"},
         "0 30", "submit trade offer 30"},
        {"second offer before the answer to the first",
         {clickGold, u"250", "Submit offer", "Change offer", clickGold, u"30", "Submit offer", answer}, "0 30",
         "retract trade offer"},
        {"less gold than before", {clickPlatinum, u"1", loseGold, "Submit offer"}, "0 250", "submit trade offer 250"},
    };
    Check(startTrade, InTrade({OWN_GOLD}), gold);
}

TEST_F(TradeRequests, TradeWithChosenPlayer) {
    // `isRequest` marks a trade that the other player has asked for but that hasn't begun yet.
    constexpr u32 bob = 7, bobsAgent = 70, tam = 8, tamsAgent = 71, isRequest = 1;
    // Both players need a name and an agent in the world, since the client finds the player
    // through the agent.
    RunOnServer([&](ServerLink& link) {
        link.Send(MSG_PLAYER_NAME, tam, u"Tam Birchley");
        link.Send(MSG_PLAYER, tam, tamsAgent, 0, 0, 0, 0, u"Tam Birchley");
        for (const auto& [agent, player] : {std::pair{bobsAgent, bob}, {tamsAgent, tam}})
            ServerAddAgent(link, agent, AG_CHARACTER, CHAR_DEFINITION_PLAYER + player, {-200, 0}, SERVER_PLAYER_GROUP);
    });
    // Begins each row with an open question from the first player.
    const Step bobAsks = [&] {
        Receive(MSG_TRADE_ENDED, 0);
        Receive(MSG_TRADE_STARTED, isRequest, bob);
    };
    // Sends the message by which other windows ask for a trade with an agent.
    const auto askToTrade = [&](u32 agent) {
        return [=, this] { net.Do([=] { NotifyWindows(UI_MSG_TRADE_REQUESTED, agent); }); };
    };
    // If the chosen player is the one who has asked, the trade just starts. For anyone else, the
    // open request has to be ended first, so two requests are sent in this order.
    const Row rows[] = {
        {"player who has asked, too", {askToTrade(bobsAgent)}, "", "start trade 7"},
        {"another player", {askToTrade(tamsAgent)}, "", "end trade; start trade 8"},
    };
    Check(bobAsks, noDescription, rows);
}

TEST_F(TradeRequests, AcceptWhatIsShown) {
    constexpr u32 tonics = 100, shield = 101;
    // The partner's stack has 12 pieces, but the rows offer 5 or 3. The window and the tooltip
    // have to show the offered number.
    Give(tonics, {100'947, {ITEM_MODEL_TONIC, ITEM_TYPE_USABLE, 0, 0, 0, ITEM_STACKS}, 12});
    Give(shield, {100'944, {ITEM_MODEL_SHIELD, 24}});
    // The first message clears the partner's previous offer, so the gold and the item that follow
    // are the whole new one. Offering 1250 and a shield and then 0 and tonics must leave no trace
    // of the first.
    const auto receiveOffer = [&](u32 gold, u32 item, u32 quantity) {
        return [=, this] {
            Receive(MSG_NEW_PARTNER_OFFER);
            Receive(MSG_PARTNER_GOLD, gold);
            Receive(MSG_PARTNER_ITEM, item, quantity);
            AdvanceTime(1200);                      // until the new offer can be accepted
        };
    };
    // Named steps, because the label "Submit offer" and the accepting click occur in all rows.
    const Step submit = "Submit offer", accept = "\"Accept\"";
    // The player can accept only after submitting an own offer and after the pause in
    // receiveOffer. The request has no contents, so the window's text is what shows the player
    // what it means.
    const Row rows[] = {
        {"part of the partner's stack", {clickGold, u"250", submit, answer, receiveOffer(0, tonics, 5), accept},
         "Trade with Bob Barter Bob Barter offers: 0 gold 5 Nettle Tonics The offer was changed. Look at it again. "
         "You offer: 0 250 Accept Change offer Cancel",
         "accept trade"},
        {"part of the player's stack",
         {DragSlot(2, InTrade({CART, 0})), u"4", "\"Offer\"", answer, submit, answer, receiveOffer(1250, shield, 1),
          accept},
         "Trade with Bob Barter Bob Barter offers: 1,250 gold 1 Red Buckler The offer was changed. Look at it again. "
         "You offer: 0 0 4 Nettle Tonics Accept Change offer Cancel",
         "accept trade"},
        {"partner's second offer",
         {submit, answer, receiveOffer(1250, shield, 1), receiveOffer(0, tonics, 3), accept},
         "Trade with Bob Barter Bob Barter offers: 0 gold 3 Nettle Tonics The offer was changed. Look at it again. "
         "You offer: 0 0 Accept Change offer Cancel",
         "accept trade"},
    };
    // Reads the whole window, as an offer consists of several parts of it.
    Check(startTrade, InTrade({}), rows);
    // The tooltip is a second description of the same offer, so it is compared in a table of its
    // own.
    const Step pointAtOffer = [&] {
        constexpr u32 partnerCart = 7;
        PointAt(InTrade({partnerCart, 0})());
        AdvanceTime(1000);
    };
    const Row details[] = {
        {"part of the partner's stack", {submit, answer, receiveOffer(0, tonics, 5), pointAtOffer, accept},
         "5 Nettle Tonics Double-click it to regain 120 health.", "accept trade"},
    };
    Check(startTrade, tooltip, details);
}

class SkillVendorRequests : public VendorRequests {
protected:
    // Sends an upgrade whose name is displayed as its id. The list has a group for each profession.
    void SendUpgrade(u32 item, u32 profession, u32 cost) {
        // A text of one encoded character: 0x100 plus the number, ended by 0. For 30001 that is
        // 30257, which fits into 16 bits.
        const char16_t name[] = {char16_t(0x100 + item), 0};
        // Two modifiers: one says what the upgrade fits, the other carries its price in the lower
        // bits.
        constexpr u32 forArmor = 603 << 20, costs = 614 << 20;
        Receive(MSG_ITEM, item, 0, ITEM_TYPE_UPGRADE, 0, 0, ITEM_NO_RECIPE, profession, 0, 0, 0, 1, name, 2, forArmor,
                costs | cost);
    }

    // Account features
    enum FreeUnlock : u32 {
        FREE_SKILL = 2, FREE_WEAPON_UPGRADE = 4, FREE_RUNE = 5, FREE_ITEM = 36, FREE_ELITE_SKILL = 45,
    };
    // Gives the account one free unlock of a kind. It isn't taken back, so it also holds for the
    // rows that follow.
    Step ReceiveFreeUnlock(FreeUnlock feature) {
        return [=, this] { Receive(MSG_ACCOUNT_FEATURE, u32(feature), 1, 0); };
    }

    // The text with the price, which changes to a free unlock when there is a suitable one.
    const Finder unlockCost = [this] { return FindInPage({7}); };
};

TEST_F(SkillVendorRequests, LearnSelectedSkill) {
    // The server's own code opens the tutor here, since this takes more than a few messages.
    const Step openTutor = [&] { RunOnServer(ServerOpenTutor); };
    // The answer contains the skill: 167772160 + 3211 for the first and + 3212 for the second.
    // Both cost the same, so only this number shows that the last selection counts.
    const Row lessons[] = {
        {"skill", {"\"Sweeping Cut", "\"Learn\""}, "Cost: 1 skill point, 50 gold", "answer 167775371"},
        {"another skill", {"\"Sweeping Cut", "\"Stand Firm", "\"Learn\""},
         "Cost: 1 skill point, 50 gold", "answer 167775372"},
    };
    Check(openTutor, [&] { return FindInPage({4}); }, lessons);
    // On this page the answers begin at 268435456, and 3211 gives 268438667. An unlock for items
    // changes nothing, while one for skills replaces the price. The other skill is an elite skill,
    // with a higher price and an unlock of its own. As the unlocks remain, rows that show a price
    // have to come before the ones that replace it.
    const Row unlocks[] = {
        {"skill", {"\"Unlock skills", "\"Sweeping Cut", "\"Unlock\""}, "Cost: 1,000 arena points", "answer 268438667"},
        {"another skill", {"\"Unlock skills", "\"Sweeping Cut", "\"Stand Firm", "\"Unlock\""},
         "Cost: 3,000 arena points", "answer 268438668"},
        {"free unlock for items", {"\"Unlock skills", ReceiveFreeUnlock(FREE_ITEM), "\"Sweeping Cut", "\"Unlock\""},
         "Cost: 1,000 arena points", "answer 268438667"},
        {"free unlock", {"\"Unlock skills", ReceiveFreeUnlock(FREE_SKILL), "\"Sweeping Cut", "\"Unlock\""},
         "Cost: 1 free unlock (for skills)", "answer 268438667"},
        {"free unlock for elite skills",
         {"\"Unlock skills", ReceiveFreeUnlock(FREE_ELITE_SKILL), "\"Stand Firm", "\"Unlock\""},
         "Cost: 1 free unlock (for elite skills)", "answer 268438668"},
    };
    Check(openTutor, unlockCost, unlocks);
}

TEST_F(SkillVendorRequests, TakeOfferedSkillAsSelected) {
    // The two skills are also selected by name below, "Sweeping Cut" and "Stand Firm".
    constexpr u32 firstSlot = 9, skills[] = {3211, 3212}, foes[] = {SERVER_WARDEN};
    // Offers one skill, and the window asks for the slot in which to put it.
    const Step offerSkill = [&] { Receive(MSG_SKILL_OFFERED, SERVER_WARDEN, skills[0]); };
    const auto clickSlot = [&](u32 slot) {
        return [=, this] {
            Click(FindFrame(GM_WINDOW_SKILL_PLACE, {firstSlot + slot}));
            AdvanceTime(1000);                      // until the tooltip appears
        };
    };
    // The tooltip shows what would be replaced. The last slot is empty, so there is no text, and
    // the request still has to name 7 and no longer 0.
    const Row places[] = {
        {"first slot", {clickSlot(0), "\"Take\""},
         "Catch Your Breath 2 4 Knack. Regain  60  health. (Field Craft)", "place skill 0"},
        {"last slot after another one", {clickSlot(0), clickSlot(7), "\"Take\""}, "", "place skill 7"},
    };
    Check(offerSkill, tooltip, places);
    // Two lists come first, the skills and the foes that have them; the third message opens the
    // window with both.
    const Step offerCapture = [&] {
        Receive(MSG_CAPTURABLE_SKILLS, std::size(skills), skills);
        Receive(MSG_SECOND_LIST, std::size(foes), foes);
        Receive(MSG_SKILLS_TO_CAPTURE);
    };
    // The request has the number of the skill and not its position in the list.
    const Row captures[] = {
        {"another skill", {"\"Sweeping Cut", "\"Stand Firm", "\"Capture\""},
         "Stand Firm 5 20 Elite Posture. ( 5  seconds.) Block  20 %. (Brawn)", "capture skill 3212"},
    };
    Check(offerCapture, SelectedSkill(GM_WINDOW_SKILL_CAPTURE), captures);
    constexpr u32 captureEnds = 214;
    // Opens the window again and then reports the end of the time, after which it has to close by
    // itself.
    Do(offerCapture);
    Receive(captureEnds);
    EXPECT_FALSE(FindFrame(GM_WINDOW_SKILL_CAPTURE)) << "it is too late";
}

TEST_F(SkillVendorRequests, UnlockSelectedUpgrade) {
    // Two upgrades belong to one profession and the third to all, so the list has two groups. The
    // selection has to be unique across them.
    constexpr u32 items[] = {30'001, 30'002, 30'003}, upgradesOffered = 133, everyProfession = 0, fighter = 1;
    const Step offerUpgrades = [&] {
        // The price ends with the last digit of the number: 101, 102 and 103. Each text about the
        // price thus identifies one upgrade.
        for (u32 item : items)
            SendUpgrade(item, item == items[2] ? everyProfession : fighter, 100 + item % 10);
        Offer(VENDOR_UNLOCK_ITEM);
        Receive(MSG_FIRST_LIST, std::size(items), items);
        Receive(upgradesOffered, VENDOR_UNLOCK_ITEM);
    };
    // The third and fourth rows go to the other group and back. The free unlock for weapons must
    // not count for these upgrades, which fit armour, and the one for runes does. It stays with
    // the account, so it is used in the last row.
    const Row rows[] = {
        {"upgrade", {"\"30002", "\"Unlock\""},
         "Cost: 102 arena points", "vendor deal quantities 15, 0, [], [], 0, [30002], [1]"},
        {"another upgrade", {"\"30002", "\"30001", "\"Unlock\""},
         "Cost: 101 arena points", "vendor deal quantities 15, 0, [], [], 0, [30001], [1]"},
        {"another group", {"\"30002", "\"30003", "\"Unlock\""},
         "Cost: 103 arena points", "vendor deal quantities 15, 0, [], [], 0, [30003], [1]"},
        {"back to the first upgrade", {"\"30002", "\"30003", "\"30002", "\"Unlock\""},
         "Cost: 102 arena points", "vendor deal quantities 15, 0, [], [], 0, [30002], [1]"},
        {"free unlock for other upgrades", {ReceiveFreeUnlock(FREE_WEAPON_UPGRADE), "\"30002", "\"Unlock\""},
         "Cost: 102 arena points", "vendor deal quantities 15, 0, [], [], 0, [30002], [1]"},
        {"free unlock", {ReceiveFreeUnlock(FREE_RUNE), "\"30002", "\"Unlock\""},
         "Cost: 1 free unlock (for runes)", "vendor deal quantities 15, 0, [], [], 0, [30002], [1]"},
    };
    Check(offerUpgrades, unlockCost, rows);
    // Compares the description instead of the price. The free unlock from above would hide the
    // price by now.
    const Row details[] = {
        {"another upgrade", {"\"30002", "\"30001", "\"Unlock\""},
         "30001 Improves armour", "vendor deal quantities 15, 0, [], [], 0, [30001], [1]"},
    };
    Check(offerUpgrades, selectedItem, details);
}

// Fills a guild with one member of each rank that the rows need, and with the player as its
// leader. The window is opened again for each row, which makes the silent server's missing answers
// harmless.
class GuildRequests : public SentAsShown {
protected:
    GuildRequests() {
        constexpr u32 date = 45'100, online = 1;
        const std::pair<const char16_t*, u32> members[] = {
            {u"Corin Ash", GUILD_RANK_OFFICER}, {u"Ida Corrin", GUILD_RANK_MEMBER}, {u"Hob Tanner", GUILD_RANK_MEMBER},
            {u"Tam Birchley", GUILD_RANK_INVITED}, {u"Sorrel Finch", GUILD_RANK_GUEST}};
        // Without this rank the commands about other members wouldn't be offered.
        Receive(MSG_OWN_RANK, GUILD_RANK_LEADER);
        for (const auto& [name, rank] : members)
            Receive(MSG_GUILD_MEMBER, name, u"", u"Maud Ferrow", u"", 0, date, online, 0, rank);
    }
    // Requests about the guild begin with a number that counts up.
    std::string HideChanges(const std::string& text) override {
        // Removes the first number that is followed by a comma, and no other. The counter goes,
        // but a kind after it stays, as in "cancel guild invitation 2, ...". Requests without such
        // a number, like the one to travel to a hall, are left as they are.
        return std::regex_replace(text, std::regex(" \\d+, "), " ", std::regex_constants::format_first_only);
    }
    // Opens the window again, which forgets the requests that the silent server hasn't answered.
    Step OpenPage(const char* tab) {
        // `tab` may be null, which keeps the page that the window opens with.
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
    // The button has no text of its own that names the member, so its x comes from the symbol and
    // its y from the member's line.
    Step OpenMenu(const char* member) {
        return [=, this] {
            const f32 menuButton = FindText("@151338").x;
            net.Window().Click(menuButton, FindText(member).y);
            AdvanceTime(500);
        };
    }
    // The field for the name lies 25 units below its label.
    Step ClickBelow(const char* label) {
        return [=, this] {
            const Vec2 position = FindText(label);
            net.Window().Click(position.x, position.y - 25);
        };
    }
};

TEST_F(GuildRequests, ApplyToNamedMember) {
    // Makes the list shorter while a question is open. The question is about another member and
    // has to keep its name. This member is gone afterwards, so the rows that need him come first.
    const Step hobLeaves = [&] { Receive(MSG_GUILD_MEMBER_LEFT, u"Hob Tanner"); };
    // The question and the request both name the member. For invitations the number gives the
    // kind: 2 for a member, 1 for a guest, and 0 for a guild in the next test.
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

TEST_F(GuildRequests, ApplyToSelectedGuild) {
    constexpr u32 date = 45'100;
    // The first byte of a key is the number of the guild, so "<03>" in a request is "Hill Guard".
    constexpr u8 keys[][16] = {{2}, {3}, {4}};
    const char16_t* names[] = {u"Mill Wardens", u"Hill Guard", u"Reed Singers"};
    Receive(MSG_GUILD_FACTION, SERVER_GUILD, 0, 700);
    // The guilds are numbered 2, 3 and 4. The first two belong to the alliance, and the third is
    // invited, so it can be withdrawn but not expelled.
    for (u32 i = 0; i < std::size(keys); ++i) {
        const u32 guild = 2 + i, kind = i == 2 ? GUILD_ALLY_INVITED : GUILD_ALLY_MEMBER;
        Receive(MSG_GUILD, guild, keys[i], names[i], u"Tag", 40, 0, 0x58, 0x18, 0xFF, 4, 3, 2, 2, 4, 900, 0, 0, 0, 0);
        Receive(MSG_ALLIED_GUILD, guild, keys[i], kind, date);
    }
    // Makes another guild the player's own. "Guild hall" then has to lead to its hall, and since
    // this can't be undone, the row is the last one.
    const Step joinHillGuard = [&] { Receive(MSG_OWN_GUILD, 3, keys[1], GUILD_RANK_MEMBER); };
    // The guilds are removed by their number and invited by their name. For a visit, the key is
    // sent instead.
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

TEST_F(GuildRequests, AnswerSelectedInvitation) {
    constexpr u32 minutes = 0, date = 45'100;
    constexpr u8 keys[][16] = {{2}, {3}}, reedKey[16] = {4};
    // One invitation goes and another one comes while the window is open, and the new one has to
    // be selectable at once.
    const Step replaceInvitation = [&] {
        Receive(MSG_GUILD_INVITATION_ENDED, keys[0], GUILD_INVITE_MEMBER);
        Receive(MSG_GUILD_INVITATION, reedKey, u"Reed Singers", u"Tag", u"Ida Corrin", minutes, date,
                GUILD_INVITE_MEMBER);
    };
    // The same guild sends a second invitation of another kind, which then ends. The one to become
    // a member must survive, so the two may not be told apart by the key alone.
    const Step endInvitationToVisit = [&] {
        Receive(MSG_GUILD_INVITATION, keys[0], u"Mill Wardens", u"Tag", u"Ida Corrin", minutes, date,
                GUILD_INVITE_GUEST);
        Receive(MSG_GUILD_INVITATION_ENDED, keys[0], GUILD_INVITE_GUEST);
    };
    // Ends and sends both invitations again for each row, since a row may have removed them. The
    // player has to be without a guild, or the window would show the guild's pages.
    const Step receiveInvitations = [&] {
        Receive(MSG_NO_GUILD);
        for (u32 i : {0, 1}) {
            Receive(MSG_GUILD_INVITATION_ENDED, keys[i], GUILD_INVITE_MEMBER);
            Receive(MSG_GUILD_INVITATION, keys[i], i ? u"Hill Guard" : u"Mill Wardens", u"Tag", u"Ida Corrin", minutes,
                    date, GUILD_INVITE_MEMBER);
        }
        Do(OpenPage(nullptr));
    };
    // The key belongs to the selected guild, and the 2 says that it is an invitation to become a
    // member.
    const Row rows[] = {
        {"accept", {"Mill Wardens", "\"Accept\""}, "", "accept guild invitation <02>, 2"},
        {"accept another one", {"Mill Wardens", "Hill Guard", "\"Accept\""}, "", "accept guild invitation <03>, 2"},
        {"decline", {"Hill Guard", "\"Decline\""}, "", "decline guild invitation <03>, 2"},
        {"accept a new one after declining",
         {"Mill Wardens", "\"Decline\"", replaceInvitation, "Reed Singers", "\"Accept\""},
         "",
         "accept guild invitation <04>, 2"},
        {"accept after the invitation to visit has ended",
         {endInvitationToVisit, "Mill Wardens", "\"Accept\""},
         "",
         "accept guild invitation <02>, 2"},
    };
    Check(receiveInvitations, noDescription, rows);
}

// Prepares a party with another player and a hireling, and two other parties that have invited it.
// Each of these has the number of its only player, so "Ida Corrin" stands for party 8 and "Hob
// Tanner" for party 9.
class PartyRequests : public SentAsShown {
protected:
    PartyRequests() {
        constexpr u32 isPresent = 1, level = 20;
        // The names have to be known before the players join, because the list shows them.
        for (const auto& [number, name] : {std::pair{8u, u"Ida Corrin"}, {9u, u"Hob Tanner"}, {10u, u"Tam Birchley"}})
            Receive(MSG_PLAYER_NAME, number, name);
        Receive(MSG_PLAYER_JOINED, SERVER_PARTY, 10, isPresent);
        Receive(MSG_HIRELING_JOINED, SERVER_PARTY, SERVER_HIRELING, ServerEncoded(100'910).c_str(), 1, level);
        // A party has to exist and have a player before its invitation can be shown under that
        // player's name.
        for (u32 party : {8, 9}) {
            Receive(MSG_PARTY, party);
            Receive(MSG_PLAYER_JOINED, party, party, isPresent);
            Receive(MSG_INVITED_BY_PARTY, party);
        }
    }
};

TEST_F(PartyRequests, ApplyToSelectedPlayer) {
    constexpr u32 hero = 1, level = 13, profession = 3;         // the player has another hero, too
    Receive(MSG_HERO_AVAILABLE, hero, level, profession, 0, CHARACTER_GUARD_FILE, 0, 0, 0);
    // Two parties that the player's own party has invited, the other direction of the ones in the
    // constructor.
    for (const auto& [party, name] : {std::pair{11u, u"Sorrel Finch"}, {12u, u"Abel Reed"}}) {
        constexpr u32 isPresent = 1;
        Receive(MSG_PLAYER_NAME, party, name);
        Receive(MSG_PARTY, party);
        Receive(MSG_PLAYER_JOINED, party, party, isPresent);
        Receive(MSG_PARTY_INVITED, party);
    }
    // The selected invitation may disappear before the click. Another one is then selected and has
    // to be accepted with its own number.
    const Step idaWithdraws = [&] { Receive(MSG_INVITATION_ENDED, 8); };
    // After the player has left, the second click on "Dismiss" must not hit whoever comes next in
    // the list.
    const Step tamLeaves = [&] {
        Receive(MSG_PLAYER_LEFT, SERVER_PARTY, 10);
        net.Window().Move(1, 1);
        AdvanceTime(1000);                          // until the button's tooltip has closed
    };
    // The same button sends different requests, depending on what is selected: a hireling, a
    // player, or an invitation that the party has sent. The last two rows change the list for good
    // and therefore stand at the end.
    const Row rows[] = {
        {"accept", {"Ida Corrin", "\"Accept\""}, "", "accept party invitation 8"},
        {"accept another invitation", {"Ida Corrin", "Hob Tanner", "\"Accept\""}, "", "accept party invitation 9"},
        {"decline", {"Hob Tanner", "\"Decline\""}, "", "decline party invitation 9"},
        {"dismiss a hireling", {"Odo Brackle", "\"Dismiss\""}, "", "remove hireling 40"},
        {"dismiss a player", {"Odo Brackle", "Tam Birchley", "\"Dismiss\""}, "", "remove player 10"},
        {"invite by name", {"Type a name", u"Pim Alder", pressEnter}, "", "invite by name \"Pim Alder\""},
        {"withdraw an invitation", {"Abel Reed", "\"Dismiss\""}, "", "cancel party invitation 12"},
        {"add a hero", {"Add a hero", "Brenna Holt"}, "", "add hero 1"},
        {"next invitation", {idaWithdraws, "Hob Tanner", "\"Accept\""}, "", "accept party invitation 9"},
        {"dismiss only one player", {"Tam Birchley", "\"Dismiss\"", tamLeaves, "\"Dismiss\""}, "", ""},
    };
    Check(forgetRequests, noDescription, rows);
}

TEST_F(PartyRequests, EnterSelectedMission) {
    enum : u32 { DESCRIPTION = 6 };
    // Ends the previous choice and offers the same missions and rules again, so each row begins
    // without a selection.
    const Step offerMissions = [&] {
        constexpr u32 iron = 100'955, duskstone = 100'950, road = 100'811, wisp = 100'817;      // numbers of strings
        constexpr u32 maps[] = {SERVER_TOWN, SERVER_MEADOW};
        // Each rule has a number for the request, a name for the list and a text for the
        // description.
        constexpr PartyEntryOption rules[] = {{7, iron, road}, {8, duskstone, wisp}};
        Receive(MSG_ENTRY_CANCELLED);
        net.Do([&] { NotifyWindows(UI_MSG_PARTY_ENTRY_CHOICES, PartyEntryChoices{maps, rules}); });
    };
    // The description belongs to the rule, the first number of the request to the map. The second
    // row chooses both twice, so a value from the first choice would show up in either the text or
    // the request.
    const Row rows[] = {
        {"mission and rules", {"Larkfield Market", "\"Any\"", "\"Iron\"", "\"Enter\""},
         "Where the Road Ends", "enter mission 799, 7, 0"},
        {"another mission and other rules",
         {"Larkfield Market", "The Practice Ground", "\"Any\"", "\"Iron\"", "\"Iron\"", "\"Duskstone\"", "\"Enter\""},
         "The Restless Wisp", "enter mission 796, 8, 0"},
    };
    Check(offerMissions, [&] { return FindFrame(GM_WINDOW_SELECT_MISSION, {DESCRIPTION}); }, rows);
}

TEST_F(PartyRequests, JoinSelectedBattle) {
    // LIST follows NAME and is 5.
    enum : u32 { NAME = 4, LIST };
    const Step openBattles = [&] {
        // CHALLENGE follows NAMED_TEAM and is 4.
        enum : u32 { NAMED_TEAM = 3, CHALLENGE, TOURNAMENT = 6 };
        // The tournament has to be known before the battle that refers to it by `cup`. The fee of
        // 5 appears in the list.
        constexpr u32 cup = 7, title = 2697, schedule = 88'057, start = 800'000'000, points = 3, fee = 5;
        Do(forgetRequests);
        Receive(MSG_TOURNAMENT, cup, 0, title, schedule, start, start, start, 0, 4, 0, 2, 2, 0, 900, 1400, points, 0, 0,
                fee, 0, 0, 0, 1);
        // Four battles of three kinds, numbered from 1 to 4. The numbers are what the requests
        // have to contain.
        Receive(MSG_BATTLE, 1, CHALLENGE, u"Otters", 1200, 0, 0);
        Receive(MSG_BATTLE, 2, CHALLENGE, u"Herons", 1000, 0, 0);
        Receive(MSG_BATTLE, 3, NAMED_TEAM, u"", 0, 0, 0);
        Receive(MSG_BATTLE, 4, TOURNAMENT, u"", 0, 0, cup);
        Receive(MSG_BATTLE_ENTERED, 0);
        OpenWindow(GM_WINDOW_PARTY_BATTLE);
    };
    const Step clickName = [&] { Click(FindFrame(GM_WINDOW_PARTY_BATTLE, {NAME})); };
    // The same for all rows, because the list describes all battles whichever is selected. The
    // request is what tells them apart.
    const char* battles =
        "The Spring Cup Signing up costs your team 5 tokens. "
        "Challenge a team Name the leader of the team that you want to meet. The match is unrated. "
        "Challenge from  Otters Otters , rated 1,200, is waiting for an opponent. "
        "Challenge from  Herons Herons , rated 1,000, is waiting for an opponent.";
    // A name is sent only for the battle that needs one. After "Bo" was typed in the second row,
    // the third has to send an empty name again.
    const Row rows[] = {
        {"team", {"Herons", "Otters", "\"Join\""}, battles, "join battle 1, \"\""},
        {"named team", {"Challenge a team", clickName, u"Bo", "\"Challenge\""}, battles, "join battle 3, \"Bo\""},
        {"another team after naming one", {"Herons", "\"Join\""}, battles, "join battle 2, \"\""},
        {"tournament", {"The Spring Cup", "\"Sign up\""}, battles, "join battle 4, \"\""},
    };
    Check(openBattles, [&] { return FindFrame(GM_WINDOW_PARTY_BATTLE, {LIST}); }, rows);
}

TEST_F(PartyRequests, AnswerSelectedListing) {
    // The number of the player's own listing. It has to differ from the other three.
    constexpr u32 ownListing = 6;
    // Reopens the window and sends the three listings again, so the one that a row removes is back
    // in the next. Their numbers aren't in order, so a position in the list can't be mistaken for
    // a number.
    const Step openSearch = [&] {
        Do(forgetRequests);
        net.Do([] { GmViewCloseWindow(GM_WINDOW_PARTY_SEARCH); });
        const struct { u32 id; const char16_t *text, *leader; } listings[] = {
            {57, u"A wolf", u"Ida Corrin"}, {50, u"A bear", u"Hob Tanner"}, {55, u"A stag", u"Tam Birchley"}};
        for (const auto& [id, text, leader] : listings)
            Receive(MSG_LISTING, id, 1, 0, 0, 0, 1, 0, text, leader, 3, 0, 12, 1);
        OpenWindow(GM_WINDOW_PARTY_SEARCH);
    };
    const Step pressEnd = [&] { PressKey(EvtKeyEnd); };
    // Changes the category of the player's own party on the server's side while the window is
    // open.
    const Step changeCategory = [&] { Receive(MSG_LISTING_CATEGORY, ownListing, 1, 0); };
    const Step bearLeaves = [&] { Receive(MSG_LISTING_REMOVED, 50); };
    // Turns the party into one that is listed itself. Two others ask to join it, so the buttons
    // are now about their requests.
    const Step receiveRequests = [&] {
        Receive(MSG_LISTING, ownListing, 1, 0, 0, 0, 1, 0, u"", u"Ada Practice", 1, 0, 20, 2);
        Receive(MSG_OWN_LISTING, ownListing);
        for (u32 listing : {57, 55})
            Receive(MSG_SEARCH_REQUEST, listing, ownListing);
    };
    // An advertisement has the category, the description and the party to join, or 0. Clicking a
    // second listing replaces the first. If the party's listing appears while the text is being
    // typed, the text has to stay and the category becomes that of the listing, 0. In the next
    // row, the category that came from the server, 1, is used.
    const Row rows[] = {
        {"advertise", {"What are you looking for?", u"A healer", pressEnter}, "", "advertise party 1, \"A healer\", 0"},
        {"advertise in another category", {"\"Missions\"", "\"Hunting\"", "\"Advertise\""},
         "", "advertise party 0, \"\", 0"},
        {"join", {"A stag", "\"Join\""}, "", "advertise party 1, \"\", 55"},
        {"join another party", {"A stag", "A bear", "\"Join\""}, "", "advertise party 1, \"\", 50"},
        {"join after another party has left the list", {"A wolf", bearLeaves, "\"Join\""},
         "", "advertise party 1, \"\", 57"},
        {"accept a request", {receiveRequests, "A wolf", "A stag", "\"Accept\""}, "", "accept or ask 55"},
        {"decline a request", {receiveRequests, "A stag", "A wolf", "\"Decline\""}, "", "decline to join 57"},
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

// Opens the window for skills and attributes, whose bar of skills has no labels. The steps
// therefore work with positions.
class BuildRequests : public SentAsShown {
protected:
    enum : u32 { DECK = 7, BAR = 2 };

    BuildRequests() { OpenWindow(GM_WINDOW_DECK_BUILDER); }
    // The centre of a slot, looked up at each call because the window can be built anew.
    Vec2 GetSlot(u32 slot) { return GetCentre(FindFrame(GM_WINDOW_DECK_BUILDER, {DECK, BAR, slot})); }
    Step PointAtSlot(u32 slot) {
        return [=, this] {
            const Vec2 position = GetSlot(slot);
            net.Window().Move(position.x, position.y);
            AdvanceTime(1000);
        };
    }
    // The slots are where a drag begins and ends. The positions are taken when the step runs and
    // not when the table is made.
    Step DragSlot(u32 from, u32 to) {
        return [=, this] { Drag(GetSlot(from), GetSlot(to)); };
    }
    // Clicks to the left of an attribute's name, where the buttons are that change its rank.
    Step ClickLeftOf(const char* attribute, f32 distance) {
        return [=, this] {
            const Vec2 name = FindText(attribute);
            net.Window().Click(name.x - distance, name.y);
        };
    }
    // Distances from the name of the attribute: the button that lowers is 28 units further to the
    // left.
    static constexpr f32 RAISE = 82, LOWER = 110;
};

// Each row points at a slot first, so the tooltip names the skill that is dragged away. The client
// moves skills at once without waiting for the server, so the second row finds in slot 0 what the
// first row has brought there, and the request names 3201.
TEST_F(BuildRequests, MoveSkillUnderPointer) {
    // A swap names both skills, each followed by a 0. A move to the empty slot 7 names the skill
    // and the slot instead.
    const Row rows[] = {
        {"swap", {PointAtSlot(0), DragSlot(0, 2)},
         "Catch Your Breath 2 4 Knack. Regain  60  health. (Field Craft)", "swap skills 1, 1, 0, 3201, 0"},
        {"the skill that is there now", {PointAtSlot(0), DragSlot(0, 4)},
         "Fleet of Foot 5 15 Posture. (10 seconds.) Run 25% faster.", "swap skills 1, 3201, 0, 3203, 0"},
        {"to an empty slot", {PointAtSlot(1), DragSlot(1, 7)},
         "Creeping Chill 10 2 20 Spell. Deals  15  damage. Chills for 30 seconds. (Ill Wishing)",
         "move skill 1, 100, 0, 7"},
    };
    Click("\"No attribute (");                        // the tooltips would cover this group
    Check(forgetRequests, tooltip, rows);
}

TEST_F(BuildRequests, ChangeNamedSkillAndAttribute) {
    // Drags a skill from the list, found by its name, to a slot of the bar.
    const auto equip = [&](const char* skill, u32 slot) {
        return [=, this] { Drag(FindText(skill), GetSlot(slot)); };
    };
    // Adds an elite skill to the list. The bar already contains another one.
    const Step learnElite = [&] {
        constexpr u32 standFirm = 3212;
        Receive(MSG_LEARNT_SKILL, standFirm, 1);
    };
    constexpr u32 skillLost = 223, hearthGlow = 3202;
    // Checks that a lost skill disappears from the list while the window is open. It is learnt
    // again at once, because the first row needs it.
    Receive(skillLost, hearthGlow);
    AdvanceTime(500);
    EXPECT_FALSE(IsDrawn("\"Hearth Glow"));
    Receive(MSG_LEARNT_SKILL, hearthGlow, 1);
    // Picking up and dropping are separate steps here, so that a message can change the slot in
    // between.
    const Step pickUpSkill = [&] { PickUp(FindFrame(GM_WINDOW_DECK_BUILDER, {DECK, BAR, 0})); };
    const Step replaceSkill = [&] { Receive(MSG_SKILL_IN_SLOT, SERVER_PLAYER_AGENT, 0, 3205, 0); };
    const Step dropSkill = [&] { DropOn(FindFrame(GM_WINDOW_DECK_BUILDER, {DECK, BAR, 2})); };
    // A skill can be on the bar once, and only one elite skill can, so the first and third rows
    // empty the other slot before they fill the new one. A drag whose skill was replaced meanwhile
    // sends nothing. In the requests about ranks, the number after the agent counts the changes:
    // 0, 1 and 2.
    const Row rows[] = {
        {"equip a skill", {equip("\"Hearth Glow", 7)},
         "", "put skill in slot 1, 3, 0, 0; put skill in slot 1, 7, 3202, 0"},
        {"move a skill that has been replaced in the meantime", {pickUpSkill, replaceSkill, dropSkill}, "", ""},
        {"equip a second elite skill", {learnElite, "\"Brawn (", equip("\"Stand Firm", 0)},
         "", "put skill in slot 1, 6, 0, 0; put skill in slot 1, 0, 3212, 0"},
        {"raise", {ClickLeftOf("\"Ill Wishing\"", RAISE)}, "", "raise rank 1, 0, 7"},
        {"raise another attribute", {ClickLeftOf("\"Brawn\"", RAISE)}, "", "raise rank 1, 1, 17"},
        {"lower", {ClickLeftOf("\"Brawn\"", LOWER)}, "", "lower rank 1, 2, 17"},
    };
    Check(forgetRequests, noDescription, rows);
}

// The hero has a profession of a campaign that the account doesn't own.
TEST_F(BuildRequests, ApplyToSelectedCharacter) {
    enum : u32 { ROSTER = 0, TEMPLATES = 2, PROFESSIONS = 4 };
    // The hero's agent has the number 40 in the requests, while the player's has 1.
    constexpr u32 hero = 3, agent = SERVER_HIRELING, level = 20, points = 20, profession = 7, knifeWork = 29,
                  glow = 3202, ownCampaigns = 1, noSkills[SKILLBAR_SLOTS] = {};
    // The account owns one campaign, which isn't the one of the hero's profession.
    Receive(MSG_CAMPAIGNS, ownCampaigns, ownCampaigns, 1, 1);
    Receive(MSG_UNLOCKED_SKILL, glow, 1);
    Receive(MSG_HERO_AVAILABLE, hero, level, profession, 0, 0, 0, 0, 0);
    // The hero gets its agent here. The attributes, professions and skills after it are addressed
    // to this agent, so they can't come earlier.
    Receive(MSG_HERO_ACTIVATED, hero, agent, 0, 0);
    Receive(MSG_ATTRIBUTES_BEGIN, agent, points, points);
    Receive(MSG_PROFESSIONS, agent, profession, 0, 0);
    Receive(MSG_SKILL_BAR, agent, std::size(noSkills), noSkills, std::size(noSkills), noSkills, 1);
    Receive(MSG_HERO_JOINED, SERVER_PARTY, SERVER_PLAYER, agent, hero, level);
    // Contains no skills, so loading it sets one rank and an empty bar.
    const SkillTemplate build = {.primary = profession, .attributeCount = 1, .attributes = {knifeWork}, .ranks = {2}};
    // Saved templates outlast the test, so it is deleted again after the table.
    net.Do([&] { AcctCliTemplateSaveSkill(u"Knives", build); });

    const auto select = [&](u32 character) {
        return [=, this] { Click(FindFrame(GM_WINDOW_DECK_BUILDER, {ROSTER, character})); };
    };
    // Takes the frame of the bar when the table is built, so the window has to be open by then.
    // The constructor sees to that.
    const auto dragGlowTo = [&](HFrame bar) {
        return [=, this] { Drag(FindText("\"Hearth Glow"), GetCentre(Query([=] { return FrameGetChild(bar, 7); }))); };
    };
    const Step openTemplates = [&] { Click(FindFrame(GM_WINDOW_DECK_BUILDER, {TEMPLATES})); };
    const Step openProfessions = [&] { Click(FindFrame(GM_WINDOW_DECK_BUILDER, {PROFESSIONS})); };
    // Removes the selected hero. The window has to go back to the player, and because the hero
    // doesn't return, the row is the last one.
    const Step heroLeaves = [&] {
        Receive(MSG_HERO_LEFT, SERVER_PARTY, SERVER_PLAYER, agent);
        Receive(MSG_HERO_DEACTIVATED, agent);
    };
    // Each request begins with the selected character's agent. A skill from the hero's list can't
    // be dropped on the player's own bar. The changes of ranks are counted for each character: the
    // hero's first is 0, and so is the player's first.
    const Row rows[] = {
        {"raise", {select(agent), ClickLeftOf("\"Knife Work\"", RAISE)}, "", "raise rank 40, 0, 29"},
        {"second profession", {select(agent), openProfessions, "/ Healer"}, "", "set secondary profession 40, 3"},
        {"equip a skill", {select(agent), dragGlowTo(FindFrame(GM_WINDOW_DECK_BUILDER, {DECK, BAR}))},
         "", "put skill in slot 40, 7, 3202, 0"},
        {"drop it on the player's bar", {select(agent), dragGlowTo(GetChild(GM_CHILD_SKILL_BAR))}, "", ""},
        {"template", {select(agent), openTemplates, "Load a template", "\"Knives\"", "\"Load\""},
         "", "set all ranks 40, [29], [2]; skill bar 40, [0, 0, 0, 0, 0, 0, 0, 0]"},
        {"player after the hero", {select(agent), select(SERVER_PLAYER_AGENT), ClickLeftOf("\"Ill Wishing\"", RAISE)},
         "", "raise rank 1, 0, 7"},
        {"player after the hero has left", {select(agent), heroLeaves, ClickLeftOf("\"Brawn\"", RAISE)},
         "", "raise rank 1, 1, 17"},
    };
    Check(forgetRequests, noDescription, rows);
    net.Do([] { AcctCliTemplateDelete(AcctCliTemplateFind(TEMPLATE_SKILLS, u"Knives")); });
}

class PvpRequests : public SentAsShown {
protected:
    PvpRequests() {
        // Sends the player's own data again with the flag for PvP characters, as the windows in
        // these tests are for them.
        Receive(MSG_PLAYER, Query(MsCliGetPlayerNumber), SERVER_PLAYER_AGENT, Query(StylistGetOwnAppearance), 0,
                CHAR_PVP, 0, u"Ada Practice");
    }
};

TEST_F(PvpRequests, CreateSelectedItem) {
    // Closes the window to forget the choices of the previous row, and then sends an empty list of
    // equipment.
    const Step openWindow = [&] {
        net.Do([] { GmViewCloseWindow(GM_WINDOW_PVP_EQUIPMENT); });
        OpenWindow(GM_WINDOW_PVP_EQUIPMENT);
        Receive(MSG_ARENA_EQUIPMENT, OWN, 0);
    };
    // The colours have no labels. The page is asked from the tabs by its number, and the colour is
    // found within its dyes.
    const Step clickBlue = [&] {
        enum : u32 { TABS = 3, OFF_HAND = 2, DYES = 0, BLUE = 1 };
        const HFrame tabs = FindFrame(GM_WINDOW_PVP_EQUIPMENT, {TABS});
        Click(Query([=] {
            const HFrame page = HFrame(FrameSendMessage(tabs, CTL_PAGE_GET, OFF_HAND));
            return FrameGetChild(FrameGetChild(page, DYES), BLUE);
        }));
    };
    // Arrives after an upgrade was chosen. Filling in what the character already has may not
    // overwrite this choice.
    const Step receiveEquipment = [&] { Receive(MSG_ARENA_EQUIPMENT, OWN, 1, EQUIP_MAIN_HAND, 2, 1, 2, 0, 0, 9); };
    // Clicking on "Equip it at once" turns this off, so the item goes into the bags.
    const char *offHand = "\"Off hand\"", *intoBags = "Equip it at once", *create = "\"Create\"";
    // After the inventory come the item, its upgrades and its colour, which is 9 unless blue was
    // chosen, which gives 2. The last number is 255 for the bags and 0 if the item is equipped at
    // once. Choosing another item has to drop the upgrades of the first.
    const Row rows[] = {
        {"sword", {intoBags, create}, "", "set pvp equipment 1, 2, [], 9, 9, 255"},
        {"upgrade", {"Grip of Patience", intoBags, create}, "", "set pvp equipment 1, 2, [3], 9, 9, 255"},
        {"upgrade that was chosen before the list of equipment arrived",
         {"Grip of Patience", receiveEquipment, intoBags, create}, "", "set pvp equipment 1, 2, [3], 9, 9, 255"},
        {"two upgrades", {"Keen Edge", "Grip of Patience", intoBags, create},
         "", "set pvp equipment 1, 2, [2, 3], 9, 9, 255"},
        {"another item after choosing an upgrade", {"Keen Edge", "\"Chest\"", intoBags, create},
         "", "set pvp equipment 1, 5, [], 9, 9, 255"},
        {"shield in the hand", {offHand, create}, "", "set pvp equipment 1, 4, [], 9, 1, 0"},
        {"dyed shield", {offHand, clickBlue, create}, "", "set pvp equipment 1, 4, [], 2, 1, 0"},
    };
    Check(openWindow, noDescription, rows);
}

// Saves two templates of each kind before the test. They differ in the order of the skills, the
// rank and the colour, so each request shows which one was loaded.
class TemplateRequests : public PvpRequests {
protected:
    TemplateRequests() {
        SkillTemplate skills = {.primary = 1,
                                .secondary = 4,
                                .attributeCount = 1,
                                .attributes = {17},
                                .ranks = {2},
                                .skills = {1, 3201}};
        EquipmentTemplate equipment = {1, {{.slot = EQUIP_OFF_HAND, .item = 4, .color = 9}}};
        net.Do([&] {
            AcctCliTemplateSaveSkill(u"First", skills);
            AcctCliTemplateSaveEquipment(u"First", equipment);
            // The same objects are changed for the second templates, after the first were saved:
            // the two skills change places, the rank becomes 3 and the colour 2.
            std::swap(skills.skills[0], skills.skills[1]);
            skills.ranks[0] = 3;
            equipment.items[0].color = 2;
            AcctCliTemplateSaveSkill(u"Second", skills);
            AcctCliTemplateSaveEquipment(u"Second", equipment);
        });
    }
    // Deletes the templates. Otherwise, they would appear in the next tests in this process.
    ~TemplateRequests() override {
        // The templates are files below this directory, so XDG_DATA_HOME has to be set.
        std::filesystem::remove_all(std::getenv("XDG_DATA_HOME") + std::string("/Templates"));
    }
    // The keys that open the lists of templates
    enum : u32 { EQUIPMENT_KEY = GM_KEY_TEMPLATES, SKILLS_KEY };
    // Hands the command to the game's key handler, so the test doesn't depend on which key it is
    // assigned to.
    Step Press(u32 command) {
        return [=, this] { net.Do([=] { GmViewOnKeyDown({command}); }); };
    }
};

TEST_F(TemplateRequests, LoadSelectedTemplate) {
    // Puts an item that was found into the hand. Loading a template may not replace it, and since
    // it stays there, the row comes last.
    const Step wearFoundShield = [&] {
        Give(100, {100'944, {ITEM_MODEL_SHIELD, ITEM_TYPE_SHIELD}, 1, 0, 1, SERVER_WORN, EQUIP_OFF_HAND});
    };
    // The summary shows the rank and the request sets it, 2 or 3. Reading the list again mustn't
    // lose the selection.
    const Row rows[] = {
        {"template", {"\"First\"", "\"Load\""},
         "First Fighter 2 Brawn Template code", "set all ranks 1, [17], [2]; skill bar 1, [1, 3201, 0, 0, 0, 0, 0, 0]"},
        {"another template", {"\"First\"", "\"Second\"", "\"Load\""},
         "Second Fighter 3 Brawn Template code", "set all ranks 1, [17], [3]; skill bar 1, [3201, 1, 0, 0, 0, 0, 0, 0]"},
        {"template in a list that was read again", {"\"First\"", "\"Refresh\"", "\"Load\""},
         "First Fighter 2 Brawn Template code", "set all ranks 1, [17], [2]; skill bar 1, [1, 3201, 0, 0, 0, 0, 0, 0]"},
    };
    const Finder summary = [&] {
        constexpr u32 id = 6;
        return FindFrame(GM_WINDOW_TEMPLATE_LOAD_SKILL, {id});
    };
    Check(Press(SKILLS_KEY), summary, rows);
    // Opens the window for codes by the same message that other windows use.
    const Step openCodes = [&] {
        const TemplateCodeMsg request = {0, TEMPLATE_SKILLS, u"", u"Mine"};
        net.Do([&] { NotifyWindows(UI_MSG_TEMPLATE_CODE_OPEN, request); });
    };
    // The field for the code has to be clicked before typing.
    const Step clickCode = [&] {
        constexpr u32 code = 4;
        Click(FindFrame(GM_WINDOW_TEMPLATE_CODE_SKILL, {code}));
    };
    const Step closeCodes = [&] { net.Do([] { GmViewCloseWindow(GM_WINDOW_TEMPLATE_CODE_SKILL); }); };
    // In the second row the code is saved under a name, and the template is then loaded from the
    // list, so the same request proves that nothing was lost. The window for codes is closed
    // before the name is typed, so the second "Save" can't mean its button.
    const Row codes[] = {
        {"typed code", {clickCode, u"OQQAQBAkBByCyDyEyFyAAA", "\"Load\""},
         "",
         "set secondary profession 1, 4; set all ranks 1, [], []; skill bar 1, [1, 100, 3201, 3202, 3203, 3204, 3205, 0]"},
        {"saved code",
         {clickCode, u"OQQAQBAkBByCyDyEyFyAAA", "\"Save\"", closeCodes, u"Gift", "\"Save\"", Press(SKILLS_KEY),
          "\"Gift\"", "\"Load\""},
         "",
         "set secondary profession 1, 4; set all ranks 1, [], []; skill bar 1, [1, 100, 3201, 3202, 3203, 3204, 3205, 0]"},
    };
    Check(openCodes, noDescription, codes);
    // The colour is what differs: 9 for the first template and 2 for the second.
    const Row equipment[] = {
        {"template", {"\"First\"", "\"Load\""}, "", "set pvp equipment 1, 4, [], 9, 1, 255"},
        {"another template", {"\"First\"", "\"Second\"", "\"Load\""}, "", "set pvp equipment 1, 4, [], 2, 1, 255"},
        {"instead of a found shield", {wearFoundShield, "\"First\"", "\"Load\""}, "", ""},
    };
    Check(Press(EQUIPMENT_KEY), noDescription, equipment);
}

// Loads what has just been saved, so that the request shows what it was.
TEST_F(TemplateRequests, SaveAndLoadForSelectedCharacter) {
    // The hero has the same profession as the player, so the templates fit both.
    constexpr u32 self = SERVER_PLAYER_AGENT, heroAgent = SERVER_HIRELING, hero = 3, fighter = 1, brawn = 17;
    constexpr u32 bar[8] = {1, 3201}, copies[8] = {};
    Receive(MSG_HERO_AVAILABLE, hero, 20, fighter, 0, 0, 0, 0, 0);
    Receive(MSG_HERO_ACTIVATED, hero, heroAgent, SERVER_HERO_INVENTORY, 0);
    Receive(MSG_HERO_JOINED, SERVER_PARTY, Query(MsCliGetPlayerNumber), heroAgent, hero, 20);
    Receive(MSG_ATTRIBUTES_BEGIN, heroAgent, 200, 200);
    Receive(MSG_PROFESSIONS, heroAgent, fighter, 0, 0);
    Receive(MSG_RANK, heroAgent, brawn, 5, 7);      // the armour adds two ranks
    Receive(MSG_SKILL_BAR, heroAgent, std::size(bar), bar, std::size(copies), copies, 1);
    constexpr u32 equipmentBag = 2;
    // Gives the hero a bag for worn items, without which its equipment has no place.
    Receive(MSG_BAG, SERVER_HERO_INVENTORY, equipmentBag, BAG_INDEX_NONE, SERVER_HERO_WORN, EQUIP_NONE, 0);
    const Step receiveEquipment = [&] {             // the server also sends the hero's
        Receive(MSG_ARENA_EQUIPMENT, OWN, 2, EQUIP_OFF_HAND, 4, 0, 0, 0, 0, 9, EQUIP_GLOVES, 6, 0, 0, 0, 0, 9);
        Receive(MSG_ARENA_EQUIPMENT, SERVER_HERO_INVENTORY, 1, EQUIP_OFF_HAND, 5, 0, 0, 0, 0, 9);
    };
    // Lowers the rank after the window for saving was opened. The template has to contain the rank
    // at the time of saving, and without the bonus of the armour: 4, neither 5 nor 6.
    const Step lowerRank = [&] { Receive(MSG_RANK, heroAgent, brawn, 4, 6); };
    // Selects a character in the roster and then an entry from the menu for templates.
    const auto choose = [&](u32 agent, const char* command) {
        return [=, this] {
            enum : u32 { ROSTER, MENU = 2 };
            Click(FindFrame(GM_WINDOW_DECK_BUILDER, {ROSTER, agent}));
            Click(FindFrame(GM_WINDOW_DECK_BUILDER, {MENU, 0}));
            Click(command);
        };
    };
    const char *load = "Load a template", *save = "Save as a template";
    // In the first row "First" is typed, but then "Second" is clicked in the list, so that one is
    // replaced. The other rows load "First" and find it unchanged, with rank 2. The agent at the
    // beginning of the requests is the one that was selected last, 40 for the hero and 1 for the
    // player.
    const Row rows[] = {
        {"replace a template with the hero's skills",
         {choose(heroAgent, save), receiveEquipment, lowerRank, u"First", "\"Second\"", "\"Save\"",
          choose(self, load), "\"Second\"", "\"Load\""},
         "", "set all ranks 1, [17], [4]; skill bar 1, [1, 3201, 0, 0, 0, 0, 0, 0]"},
        {"load for the hero", {choose(heroAgent, load), "\"First\"", "\"Load\""},
         "", "set all ranks 40, [17], [2]; skill bar 40, [1, 3201, 0, 0, 0, 0, 0, 0]"},
        {"load for the player", {choose(heroAgent, load), "\"Cancel\"", choose(self, load), "\"First\"", "\"Load\""},
         "", "set all ranks 1, [17], [2]; skill bar 1, [1, 3201, 0, 0, 0, 0, 0, 0]"},
    };
    Check([&] { OpenWindow(GM_WINDOW_DECK_BUILDER); }, noDescription, rows);

    // Takes off the gloves that the character has found. Worn items of this kind keep a template
    // from changing their slot, so the gloves of the saved template wouldn't show up in a request.
    Receive(MSG_ITEM_REMOVED, Query([] { return ItCliGetEquippedItem(OWN, EQUIP_GLOVES); }));
    const Step saveEquipment = [&] {
        const TemplateSaveMsg request = {TEMPLATE_EQUIPMENT, self};
        net.Do([&] { NotifyWindows(UI_MSG_TEMPLATE_SAVE_OPEN, request); });
    };
    // Saving leads to nothing in the first row, so the window is still open and has to be closed
    // by hand.
    const Step closeWindow = [&] { net.Do([] { GmViewCloseWindow(GM_WINDOW_TEMPLATE_SAVE_EQUIP); }); };
    // Puts the shield on and back into the bag. Each of the two changes makes the client ask for
    // the equipment again.
    const Step changeShield = [&] {
        Receive(MSG_NEW_ITEM_SLOT, OWN, SHIELD, SERVER_WORN, EQUIP_OFF_HAND);
        Receive(MSG_NEW_ITEM_SLOT, OWN, SHIELD, FIRST_BAG_ID, 1);
    };
    const auto loadInInventory = [&](u32 agent) {
        return [=, this] {
            enum : u32 { EQUIPMENT = 7, ROSTER = 9, MENU = 16 };
            OpenWindow(GM_WINDOW_INVENTORY);
            Click(FindFrame(GM_WINDOW_INVENTORY, {ROSTER, agent}));
            Click(FindFrame(GM_WINDOW_INVENTORY, {EQUIPMENT, MENU, 0}));
            Click(load);
        };
    };
    // Until the equipment has arrived there is nothing to save, so "Second" keeps its colour 2.
    // Afterwards "Third" contains both pieces that were received, and each of them leads to a
    // request. For the hero, the request begins with its inventory, 2.
    const Row equipment[] = {
        {"template that can't be replaced before the equipment is received",
         {u"Second", "\"Save\"", closeWindow, Press(EQUIPMENT_KEY), "\"Second\"", "\"Load\""},
         "", "set pvp equipment 1, 4, [], 2, 1, 255"},
        {"equipment", {receiveEquipment, u"Third", "\"Save\"", Press(EQUIPMENT_KEY), "\"Third\"", "\"Load\""},
         "", "set pvp equipment 1, 4, [], 9, 1, 255; set pvp equipment 1, 6, [], 9, 6, 255"},
        {"load equipment for the hero", {loadInInventory(heroAgent), "\"First\"", "\"Load\""},
         "", "set pvp equipment 2, 4, [], 9, 1, 255"},
        {"equipment that changes before it is saved", {changeShield}, "", "get pvp equipment 1; get pvp equipment 1"},
    };
    Check(saveEquipment, noDescription, equipment);
}

// Makes a player who is still outside the game world usable as the stage of a RowTest.
struct Pregame : testing::Test, protected Player {
    using Player::Player;
};

// Tests the login screen. The servers answer as usual here, so a login succeeds and causes more
// requests; what is compared is the first one, up to the semicolon. A text without a semicolon is
// kept whole.
class LoginRequests : public RowTest<Pregame> {
protected:
    LoginRequests() : RowTest(0, CreateOptions()) {}
    // After the login, the client also sends other requests.
    std::string HideChanges(const std::string& text) override { return text.substr(0, text.find(';')); }
    // Fills in the login and waits until the client has reacted, for example with the list of game
    // accounts.
    Step LogInAs(const char16_t* account) {
        return [=, this] {
            TypeLogin(account);
            AdvanceTime(500);
        };
    }
};

// The end of the second number identifies the game account.
TEST_F(LoginRequests, UseSelectedAccountAndTypedCode) {
    // Returns to the login screen, so each row logs in anew.
    const Step logOut = [&] {
        net.Do([] {
            PrSetString(PrStringEmail, u"");        // clears the account field for the next login
            NotifyWindows(UI_MSG_LEAVE_TO_LOGIN, {1, false});
        });
    };
    // Follows the ids from the screen down to the cells of the security card.
    const Finder card = [&] {
        return Query([] {
            constexpr u32 game = 2, pregame = 5, login = 0, dialog = 11, cells = 5;
            HFrame frame = FrameGetChild(0, 0);
            for (const u32 id : {game, pregame, login, dialog, cells})
                frame = frame ? FrameGetChild(frame, id) : 0;
            return frame;
        });
    };
    // Tells the client that it is in another region, where a name without a domain is completed
    // differently. As it stays there, the row stands last in its table.
    const Step moveToKorea = [&] {
        RunOnAuthServer([](ServerLink& link) { link.Send(AUTH_MSG_HELLO, 0, REGION_KOREA, 0, 0); });
    };
    const Row accounts[] = {
        {"first account", {LogInAs(u"many@practice"), "\"Practice\"", "\"Log in\""}, "",
         "log in <6d616e79407072616374696365>, <c3e0fd1a3754718eabc8e502>, \"\", \"\""},
        {"second account", {LogInAs(u"many@practice"), "\"Practice 2\"", "\"Log in\""}, "",
         "log in <6d616e79407072616374696365>, <c3e0fd1a3754718eabc8e502a9a90be2>, \"\", \"\""},
        {"name that the region completes to ann@ombrix", {moveToKorea, LogInAs(u"ann")}, "",
         "log in <616e6e406f6d62726978>, <c3e0fd1a3754718eabc8e502>, \"\", \"\""},
    };
    Check(logOut, noDescription, accounts);
    // "Clear" has to remove the first digit, so 7 and 2 are sent without the 4. The text lists the
    // cells of the card from top to bottom.
    const Row codes[] = {
        {"security card", {LogInAs(u"card@practice"), "\"4\"", "\"Clear\"", "\"7\"", "\"2\"", "\"Send\""},
         "A B C D E F G H I 1 1 2 3 4 5 2 6 7 8 9 3", "card answer \"72\""},
    };
    Check(logOut, card, codes);
}

// Begins with an account that has several characters. The server isn't silent in these tests, so a
// deleted or renamed character stays so for the following rows.
class CharacterRequests : public RowTest<Pregame> {
protected:
    CharacterRequests() : RowTest(0, CreateOptions()) { LogIn(u"crowd@practice"); }
    // Presses the key until the name is drawn, at most eight times. The quotes demand the whole
    // text, so a name within a sentence doesn't count. If the name isn't found, the comparison in
    // the row fails.
    Step Select(const std::string& name) {          // the arrow keys select another card
        return [=, this] {
            for (u32 i = 0; i < 8 && !IsDrawn('"' + name + '"'); ++i) {
                PressKey(EvtKeyRight);
                AdvanceTime(300);
            }
        };
    }
};

// The names are checked twice: in the question and in the request. The last row plays the
// character that the row before has renamed, so the rows can't change places.
TEST_F(CharacterRequests, ApplyToShownCharacter) {
    const Step pressTab = [&] { PressKey(EvtKeyTab); };
    // The first rename needs the current name and the new one, with Tab between the fields, and
    // then a second confirmation. For the other the server demands a new name when "Play" is
    // clicked, so just this is typed.
    const Row rows[] = {
        {"delete", {Select("Bram Willow"), "\"Delete\"", u"Bram Willow", pressEnter},
         "Do you really want to delete Bram Willow? This cannot be undone. Type the name to confirm. Bram Willow "
         "Delete Cancel",
         "delete character \"Bram Willow\""},
        {"rename",
         {Select("Ysolde Marsh"), "\"Rename\"", u"Ysolde Marsh", pressTab, u"Aaron Oak", pressEnter, "\"Yes\""},
         "Give Ysolde Marsh another name. Renames left: 1 The account has a rename left. Type the current name: Ysolde "
         "Marsh This is the current name. Type the new name: Use one of the account's renames now? Aaron Oak This name "
         "will do. Others will know you by this name. Yes No At most 19 characters At least 3 characters Several "
         "spaces in a row count as one Only letters and spaces Rename Cancel",
         "paid rename \"Ysolde Marsh\", \"Aaron Oak\""},
        {"rename as the server demands", {Select("Nameless"), "\"Play\"", u"Zed Willow", pressEnter},
         "The name \"Nameless\" can no longer be used. Please choose another one. Zed Willow This name will do. Others "
         "will know you by this name. At most 19 characters At least 3 characters Several spaces in a row count as one "
         "Only letters and spaces Rename Cancel",
         "rename character \"Nameless\", \"Zed Willow\""},
        {"play", {Select("Zed Willow"), "\"Play\""}, "", "play character \"Zed Willow\"; enter map 1, 796, 0, 0, 0"},
    };
    Check([&] { AdvanceTime(1000); }, question, rows);
}

// The status is chosen on the screen with the characters and has to be still in force after the
// character has entered the world.
TEST_F(CharacterRequests, FriendsSeeSelectedStatus) {
    Click("\"Online\"");
    Click("\"Offline\"");
    PlayCharacter("Ada Practice");
    EXPECT_EQ(Query(FriendGetOwnStatus), u32(FRIEND_OFFLINE));
}

// Chooses the sixth slot, the last profession, the second hairstyle, hair colour and face, the last skin, another
// height, and dyes for the head. The bytes in the request contain the numbers of the options from the profession to the
// height.
TEST_F(CharacterRequests, CreateCharacterAsShown) {
    // Moves the pointer and waits before it clicks, as the options have no labels and the client
    // has to see what is below the pointer.
    const auto clickAt = [&](f32 x, f32 y) {
        return [=, this] {
            net.Window().Move(x, y);
            AdvanceTime(500);
            net.Window().Click(x, y);
            AdvanceTime(1000);
        };
    };
    const Step next = [&] {
        Click("\"Next\"");
        AdvanceTime(1500);
    };
    // The first slot is selected at the beginning, so five presses lead to the sixth.
    const Step selectSixthSlot = [&] {
        for (u32 i = 1; i < 6; ++i) {
            PressKey(EvtKeyRight);
            AdvanceTime(300);
        }
    };
    const Step selectPreviousTwice = [&] {          // the one before the first option is the last one
        for (u32 i = 0; i < 2; ++i)
            PressKey(EvtKeyLeft);
    };
    const Step selectLast = [&] {                   // faster than the server answers
        for (u32 i = 0; i < 7; ++i)
            net.Window().Key(EvtKeyRight);
    };
    const Step chooseTwoDyes = [&] {                // without a pause, so the second one has to wait
        for (const f32 x : {164.f, 196.f})
            net.Window().Click(x, 597);
    };
    // The steps in the order of the screens, with a click on "Next" between them. They aren't
    // rows, because one long path leads to a single request.
    const std::vector<Step> steps = {
        selectSixthSlot, "\"Create\"", next, next, selectLast, next, clickAt(300, 400), next,
        clickAt(136, 570), clickAt(136, 430), clickAt(812, 570), clickAt(812, 430), selectPreviousTwice, next,
        clickAt(878, 570), chooseTwoDyes, next, u"Wren Ashby", pressEnter,
    };
    for (const Step& step : steps)
        Do(step);
    // The bytes combine the choices of all screens, so a single wrong option would change them.
    EXPECT_TRUE(WaitUntilSent(REQUEST_CREATE_CHARACTER, "\"Wren Ashby\", <64c5a489>")) << net.Log();
    EXPECT_TRUE(WaitUntilSent(REQUEST_NEW_PROFESSION, "3, 10"));
    EXPECT_TRUE(WaitUntilSent(REQUEST_DYE_CREATION_ITEM, "4, 7"));
    EXPECT_TRUE(WaitForLog(", 1, 796, 0, 0, ")) << "another map than the server has named";
    // The order in which the characters are listed, as their slots.
    const std::u16string slotsByName = Query([] { return std::u16string(PrGetString(PrStringSlotOrder)); });
    // The 6 is the new character's slot, and it stands in the fourth place.
    EXPECT_EQ(slotsByName, u"\1\2\3\6\4") << "the new name is the fourth";
}

TEST_F(CharacterRequests, CreatePvpCharacterIfSelected) {
    constexpr u32 firstCampaign = 0x3, allCampaigns = 0xF;
    Click("\"Create\"");
    ASSERT_TRUE(WaitForText("What kind"));
    // Selects the second kind of character, the one for PvP.
    PressKey(EvtKeyRight);
    Click("\"Next\"");
    // Presses the arrow key this often. Returns all requests, which begin with 0: PvP characters belong to no campaign.
    const auto selectProfession = [&](u32 steps) {
        // Starts on the page of the campaigns and ends on that of the professions. What was sent
        // before is discarded, so the result contains one request for each press of the key.
        Click("\"Next\"");
        EXPECT_TRUE(WaitForText("a profession"));
        TakeAllSent();
        for (u32 i = 0; i < steps; ++i) {
            PressKey(EvtKeyRight);
            AdvanceTime(500);
        }
        return TakeSent(REQUEST_NEW_PROFESSION);
    };
    ASSERT_TRUE(WaitForText("where to begin"));
    // The account owns one campaign for ordinary characters but all for PvP. The professions of
    // the other campaigns therefore have to be available here.
    Receive(MSG_CAMPAIGNS, firstCampaign, allCampaigns, 1, 1);      // for other characters, and for PvP
    // Four presses go through the professions 2 to 5.
    EXPECT_EQ(selectProfession(4), "0, 2; 0, 3; 0, 4; 0, 5");
    Click("\"Back\"");
    ASSERT_TRUE(WaitForText("where to begin"));
    PressKey(EvtKeyLeft);                           // the previous campaign has two other professions
    EXPECT_EQ(selectProfession(3), "0, 6; 0, 7; 0, 8");
}

TEST_F(CharacterRequests, ReturnToLastDistrictOrGuildHall) {
    // The fields are looked for in the log, each up to the end of the line, so that no further
    // field can follow.
    const struct { u32 map; const char* fields; } cases[] = {        // of the request to enter a map
        {SERVER_TOWN, ", 10, 799, 0, 2, 3\n"},
        {SERVER_HALL, ", 2, 0, 0, 2, <01>\n"},               // the last field is the guild's key
    };
    PlayCharacter("Bram Willow");
    for (const auto& [map, fields] : cases) {
        TravelTo(map);
        // Leaves the world for the screen with the characters, after changing the settings for the
        // district.
        net.Do([] {
            PrSetInt(PrIntDistrictRegion, REGION_EUROPE);
            PrSetInt(PrIntDistrictLanguage, TextGerman);
            NotifyWindows(UI_MSG_LEAVE_TO_LOGIN, {1, true});
        });
        ASSERT_TRUE(WaitForText("\"Play\""));
        TakeAllSent();
        Click("\"Play\"");                            // without selecting the character again
        EXPECT_TRUE(WaitForLog(fields)) << net.Log();
        // The next pass travels, which needs the world to be there.
        ASSERT_TRUE(WaitForWorld());
    }
}

// Opens the store from the screen with the characters. The servers answer here, so prices and
// totals appear after a while, and the steps have to wait for them.
class StoreRequests : public RowTest<Pregame> {
protected:
    StoreRequests() : RowTest(0, CreateOptions()) {
        constexpr u32 game = 2, pregame = 5;
        // Passed on by its address, so it has to live until the call below has returned.
        const StoreOpening opening = {.offersPriced = true};
        LogIn();
        net.Do([&] {
            // The path to the frame that reports to its parent that the store was clicked.
            const HFrame screen = FrameGetChild(FrameGetChild(FrameGetChild(0, 0), game), pregame);
            FrameNotifyParent(screen, UI_PREGAME_NOTIFY_STORE, &opening);
        });
    }
    // The encrypted card and the years differ. Of the screen, only the cart matters.
    std::string HideChanges(const std::string& text) override {
        // Cuts off everything up to "Your cart" and everything from "Back" on. If the text has no
        // cart, as when paying by phone, it stays whole.
        const std::string cart = std::regex_replace(text, std::regex("^Store .*Your cart | Back .*"), "");
        // Replaces both the encrypted bytes and any year from 2000 to 2099 by dots, so "12/" and a
        // year becomes "12/...".
        return std::regex_replace(cart, std::regex("<[0-9a-f]+>|20\\d\\d"), "...");
    }
    // Types the texts into fields that follow each other, with Tab after each. The first field
    // needs the focus, and a field that is to stay as it is can't be skipped.
    Step FillFields(std::initializer_list<const char16_t*> fields) {
        return [=, this, fields = std::vector(fields)] {
            AdvanceTime(2000);
            for (const char16_t* text : fields) {
                Type(text);
                PressKey(EvtKeyTab);
            }
        };
    }
    // The pages move in and are filled by the server. A click right after the text appears could
    // miss it, so it waits until the text has come to rest.
    Step ClickWhenStill(const char* text) {
        return [=, this] {
            EXPECT_TRUE(WaitForText(text));
            AdvanceTime(2000);
            Click(text);
            AdvanceTime(1000);
        };
    }

    // Steps that the tests of the store share.
    const Step slot = ClickWhenStill("\"Character slot\""), addToCart = ClickWhenStill("Add to cart"),
               checkOut = ClickWhenStill("\"Checkout\""), next = ClickWhenStill("\"Next\""),
               chooseCountry = ClickWhenStill("Choose a country"), canada = ClickWhenStill("\"Canada\"");
    // The whole screen, from which HideChanges then keeps what matters.
    const Finder screen = [this] { return Query([] { return FrameGetChild(0, 0); }); };
};

TEST_F(StoreRequests, PayForWhatIsInCart) {
    // With two products, "1" and "Remove" are each drawn twice. The expected results show that the
    // click hits the second one, the character slot.
    const Step newName = ClickWhenStill("\"A new name\""), haveAccount = ClickWhenStill("I have one"),
               lastQuantity = ClickWhenStill("\"1\""), lastRemove = ClickWhenStill("\"Remove\""),
               buy = ClickWhenStill("\"Buy\""), keepShopping = ClickWhenStill("Keep shopping");
    // The first order fills in the address as well. The client keeps it, so the later ones type
    // only the name, the number and the code of the card.
    const Step logIn = FillFields({u"ann", u"hunter22"}), newCard = FillFields({u"Bea Smith", u"42226789", u"456"}),
               firstForm = FillFields({u"Ann Smith", u"41112345", u"123", u"High Street", u"Flat 2", u"Leeds", u"LS1"});
    // The total is calculated by the server after each change. Buying before it arrives would
    // compare an old sum.
    const Step waitForTotal = [&] { AdvanceTime(2000); };
    // The list is 130 units to the right of its label. It has to open before the month can be
    // clicked.
    const auto chooseMonthAt = [&](const char* label, const char* month) {
        const Vec2 position = FindText(label);
        net.Window().Click(position.x + 130, position.y);
        Do(ClickWhenStill(month));
    };
    const Step chooseMonth = [&] { chooseMonthAt("Valid until", "\"December\""); };
    const Step chooseStart = [&] { chooseMonthAt("Valid from", "\"March\""); };
    // The tax is a tenth: 9.99 and three times 4.99 are 24.96, with 2.50 of tax 27.46. The numbers
    // and quantities at the end of the request have the order of the cart, [38, 3] and [1, 3]. For
    // a card with a start date, 7 and 3 are the typed number and March; "no start date" has to
    // turn the 3 back into 0. Each later row begins by leaving the finished order.
    const Row rows[] = {
        {"first order",
         {slot, addToCart, checkOut, haveAccount, logIn, next, firstForm, chooseCountry, canada, chooseMonth, buy},
         "Character slot $4.99 Quantity 1 Remove Subtotal $4.99 Tax $0.50 Total $5.49",
         "pay 0, 1, 0, 0, 0, ..., \"2345\", \"Ann Smith\", \"High Street|Flat 2\", \"Leeds\", \"Ot\", \"CA\", \"LS1\", "
         "\"12/...\", \"\", \"\", \"\", \"\", \"\", [3], [1]"},
        {"two products and a changed quantity",
         {keepShopping, newName, addToCart, slot, addToCart, checkOut, newCard, chooseMonth, lastQuantity, u"3",
          pressEnter, waitForTotal, buy},
         "A new name $9.99 Quantity 1 Remove Character slot $4.99 Quantity 3 Remove Subtotal $24.96 Tax $2.50 Total "
         "$27.46",
         "pay 0, 1, 0, 0, 0, ..., \"6789\", \"Bea Smith\", \"High Street|Flat 2\", \"Leeds\", \"Ot\", \"CA\", \"LS1\", "
         "\"12/...\", \"\", \"\", \"\", \"\", \"\", [38, 3], [1, 3]"},
        {"removed product",
         {keepShopping, newName, addToCart, slot, addToCart, checkOut, newCard, chooseMonth, lastRemove, waitForTotal,
          buy},
         "A new name $9.99 Quantity 1 Remove Subtotal $9.99 Tax $1.00 Total $10.99",
         "pay 0, 1, 0, 0, 0, ..., \"6789\", \"Bea Smith\", \"High Street|Flat 2\", \"Leeds\", \"Ot\", \"CA\", \"LS1\", "
         "\"12/...\", \"\", \"\", \"\", \"\", \"\", [38], [1]"},
        {"card with a start date",
         {keepShopping, slot, addToCart, checkOut, ClickWhenStill("\"Credit card\""), ClickWhenStill("\"Bank card\""),
          FillFields({u"42221357", u"456", u"7"}), chooseMonth, chooseStart, waitForTotal, buy},
         "Character slot $4.99 Quantity 1 Remove Subtotal $4.99 Tax $0.50 Total $5.49",
         "pay 0, 8, 7, 3, 0, ..., \"1357\", \"Bea Smith\", \"High Street|Flat 2\", \"Leeds\", \"Ot\", \"CA\", \"LS1\", "
         "\"12/...\", \"\", \"\", \"\", \"\", \"\", [3], [1]"},
        {"card without a start date",
         {keepShopping, slot, addToCart, checkOut, ClickWhenStill("\"Credit card\""), ClickWhenStill("\"Bank card\""),
          FillFields({u"42221357", u"456", u"7"}), chooseMonth, chooseStart, ClickWhenStill("no start date"), buy},
         "Character slot $4.99 Quantity 1 Remove Subtotal $4.99 Tax $0.50 Total $5.49",
         "pay 0, 8, 7, 0, 0, ..., \"1357\", \"Bea Smith\", \"High Street|Flat 2\", \"Leeds\", \"Ot\", \"CA\", \"LS1\", "
         "\"12/...\", \"\", \"\", \"\", \"\", \"\", [3], [1]"},
    };
    Check([&] { AdvanceTime(1000); }, screen, rows);
}

TEST_F(StoreRequests, RegisterWithTypedDetails) {
    // The answer to the security question is a step of its own, so that a row can try to go on
    // without it.
    const Step newAccount = ClickWhenStill("a new one"),
               person = FillFields(
                   {u"Ann", u"Smith", u"High Street", u"Flat 2", u"Leeds", u"LS1", u"01134960000", u"ann@example.org"}),
               login = FillFields({u"annsmith", u"hunter22", u"hunter22", u"Who?"}), answer = FillFields({u"Me"});
    // The form is found through the field that has the focus, so this has to follow the typing of
    // the person's data. Each list gets its own id as the index: day 8, month 9 and year 10, which
    // become the 9th, the 10th month and 1910 in the request.
    const Step chooseBirthday = [&] {
        net.Do([] {
            const HFrame form = FrameGetParent(FrameGetFocus());
            for (u32 dayMonthOrYear : {8, 9, 10})
                FrameSendMessage(FrameGetChild(form, dayMonthOrYear), CTL_DROP_LIST_SELECT, dayMonthOrYear);
        });
    };
    // The first row stops at the missing answer and sends nothing. The second goes on in the same
    // form, where the answer has the focus, and sends everything that was typed before.
    const Row rows[] = {
        {"without the answer to the security question",
         {slot, addToCart, checkOut, newAccount, next, person, chooseBirthday, chooseCountry, canada, next, login,
          next}, "", ""},
        {"details", {answer, next}, "",
         "billing form 1910, 10, 9, 0, 0, \"annsmith\", \"hunter22\", \"Who?\", \"Me\", \"Ann\", \"Smith\", \"High "
         "Street\", \"Flat 2\", \"Leeds\", \"Ot\", \"\", \"CA\", \"\", \"LS1\", \"01134960000\", \"ann@example.org\"; "
         "prices?; total? [3], [1]"},
    };
    Check([&] { AdvanceTime(1000); }, noDescription, rows);
}

TEST_F(StoreRequests, PayByPhoneForShownProduct) {
    // The field for the code has the focus. There is no Tab afterwards, as it is the only one.
    const Step typeCode = [&] {
        AdvanceTime(2000);
        Type(u"9876");
    };
    const Step payByPhone = ClickWhenStill("Pay by phone"), send = ClickWhenStill("\"Send\"");
    // Calling and sending a text have different prices and instructions, and the window changes
    // between the two. In the request the second number tells them apart: 1 for the call and 0 for
    // the text. The code is typed anew in both rows.
    const Row rows[] = {
        {"call",
         {slot, payByPhone, ClickWhenStill("I have one"), FillFields({u"ann", u"hunter22"}), next,
          ClickWhenStill("Make a call"), typeCode, send},
         "Store Character slot $5.99 Call 555 0142. How does this work? $6.49 Type the number that you get: Send a "
         "text Send 9876 $5.99 The amount is added to your phone bill. Make a call",
         "pay by phone 3, 1, 1, \"9876\""},
        {"text message", {ClickWhenStill("Keep shopping"), slot, payByPhone, ClickWhenStill("Send a"), typeCode, send},
         "Store Character slot $6.49 Text the word TOLVANE to 555 0142. $6.49 Type the number that you get: Send a "
         "text Send 9876 $5.99 The amount is added to your phone bill. Make a call",
         "pay by phone 3, 0, 1, \"9876\""},
    };
    // Compares the whole screen, because the price is part of the instructions and not of a cart.
    Check([&] { AdvanceTime(1000); }, screen, rows);
}

}  // namespace
