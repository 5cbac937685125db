/*
 * Plays the player's way between login, character list and maps while the practice servers answer
 * late, twice, wrongly or not at all. Most tests enter the world, send one message out of turn or
 * break the line, and then wait for the text, screen or log entry that shows the way on. Journey
 * adds transfers to the world fixture, and SilentServer is a bare socket to which such a transfer,
 * or the auth server's answer, can lead. Tests that must change a server's answers pass an answer
 * function to their own Player instead.
 */
#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Time.h"
#include "Engine/Agent/AgApi.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/MsCliEvent.h"
#include "Game/Client/PyCli.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Net/Conn/GcGame.h"
#include "Net/Msg/MsgCipher.h"
#include "Practice/ArtCanvas.h"
#include "Practice/ServerCodes.h"
#include "Practice/World.h"
#include "Tests/Base/rtl/DelayedFile.h"
#include "Tests/Game/TestGameServer.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Game/WorldTest.h"
#include "Ui/Game/Guild/GuildPages.h"
#include "Ui/UiApi.h"
#include "Ui/UiGame.h"
#include "Ui/UiStart.h"

#include <arpa/inet.h>
#include <unistd.h>

// What late, doubled and missing answers do to the way from map to map: the player always has a way on.

namespace {

constexpr u32 TRANSFER = 422, INSTANCE_ENDS = 400, LOAD_MAP = 407, INSTANCE = 411;

class Journey : public WorldTest {
protected:
    // Takes the address in host byte order and sends it in network order, with port 0. Links that
    // are not game links are passed over; a game link gets the same message the given number of
    // times in a row.
    void TransfersTo(u32 address, u32 times = 1) {
        const HostAddress server = {AF_INET, 0, htonl(address), {}};
        net.server.Do([&] {
            net.server.ForEachLink([&](ServerLink& link) {
                for (u32 i = 0; i < times && link.Kind() == ServerKind::Game; ++i)
                    link.Send(TRANSFER, &server, 1, 0, SERVER_TOWN, 0, SERVER_TOWN);
            });
        });
    }
};

TEST_F(Journey, AnAnnouncedTransferThatNeverComesEndsWithAQuestion) {
    EnterWorld();
    // The end of the instance is announced, but no TRANSFER follows before the line closes. The
    // client must not go on waiting for one.
    Receive(INSTANCE_ENDS);
    RunOnServer([](ServerLink& link) { link.Close(); });
    EXPECT_TRUE(WaitForText("was lost")) << GetDrawing();
}

// A game server at another address of this machine. It says nothing, or takes the player but never names the map.
class SilentServer {
public:
    static constexpr u32 ADDRESS = INADDR_LOOPBACK + 1;

    // Binds the practice server's own port number, which works because the address differs. The
    // client can thus be led here by an address that names no port.
    explicit SilentServer(u16 port) {
        const sockaddr_in address = {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(ADDRESS)}};
        EXPECT_EQ(bind(m_listener, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
        // From here on the system completes connections by itself. A client that is not accepted
        // still gets a line, on which it hears nothing.
        EXPECT_EQ(listen(m_listener, 8), 0);
    }
    ~SilentServer() {
        for (int line : m_lines)
            close(line);
        close(m_listener);
    }
    // Accepts the waiting client and sends it the key record, so that the client counts as
    // connected; nothing more is ever sent. A failed ASSERT leaves just this method, and the
    // calling test goes on.
    void Takes(Player& player) {
        // The record begins with its kind and its whole length, these two bytes included. The
        // length has to fit into one byte, or the braces would not compile.
        constexpr u8 key[2 + MsgKeySize] = {u8(MsgKeyRecord::Server), sizeof key};
        int line = -1;
        // The listener does not block: accept gives -1 until a client is there, and WaitUntil asks
        // again.
        ASSERT_TRUE(player.net.WaitUntil([&] { return (line = accept(m_listener, nullptr, nullptr)) >= 0; }));
        // Kept open until the destructor, for closing it here would show the client a broken line
        // instead of a silent one.
        m_lines.push_back(line);
        ASSERT_EQ(send(line, key, sizeof key, 0), ssize_t(sizeof key));
        ASSERT_TRUE(player.WaitUntil(MsCliHasConnection));
    }

private:
    const int m_listener = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0);
    std::vector<int> m_lines;
};

TEST_F(Journey, TheWayToASilentServerCanBeGivenUp) {
    SilentServer silent(net.server.Port());
    EnterWorld();
    // First the server takes the player and then says nothing about the map; the second time it
    // doesn't even accept him. Each round ends in the world again, from where the next transfer
    // can start.
    for (const bool takesHim : {true, false}) {
        TransfersTo(silent.ADDRESS);
        // The old view is gone, so the transfer has begun and Cancel is about the new connection.
        ASSERT_TRUE(WaitUntil([] { return !GmViewGetFrame(); }));
        if (takesHim)
            silent.Takes(*this);
        AdvanceTime(3000);
        Click("\"Cancel\"");
        EXPECT_TRUE(WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; }))
            << GetScreen() << GetDrawing();
        Click("\"Play\"");
        EXPECT_TRUE(WaitForWorld()) << GetDrawing();
    }
}

// The auth server names it while isNamed.
class ToSilentServer : public testing::Test {
protected:
    // The order of these members matters. The answer function reads isNamed through this, so it
    // stands before player and outlives it; silent needs the port of player's server and comes
    // after it.
    bool isNamed = false;
    Player player{0, {.answer = [this](ServerLink& link, const u32* record) {
                      const HostAddress elsewhere = {AF_INET, 0, htonl(SilentServer::ADDRESS), {}};
                      // False leaves the request to the practice server. Just the auth server's
                      // answer to entering a map is replaced, and just while isNamed is set.
                      if (!isNamed || link.Kind() != ServerKind::Auth || record[0] != AuthEnterMap.MsgCode)
                          return false;
                      // The second word of the request goes back with the answer, which names the
                      // silent server instead of a practice one.
                      link.Send(9, record[1], 1, 0, &elsewhere, 0);
                      return true;
                  }}};
    SilentServer silent{player.net.server.Port()};

    // Clicks the button that begins the journey, lets the silent server take the player and passes
    // 3.5 seconds, after which the box with "Connecting" must be there. The name is set before the
    // click, since the answer may come at once, and taken back at the end, so that the next try
    // reaches the practice server.
    void Waits(const char* begin) {
        isNamed = true;
        player.Click(begin);
        silent.Takes(player);
        for (u32 i = 0; i < 35; ++i)
            player.net.AdvanceTime(100);
        isNamed = false;
        EXPECT_TRUE(player.WaitForText("\"Connecting\"")) << GetDrawing();
    }
};

TEST_F(ToSilentServer, WhoCancelsIsAmongHisCharacters) {
    player.LogIn();
    player.Click("\"Create\"");
    Waits("\"Next\"");
    player.Click("\"Cancel\"");
    player.Click("\"Next\"");                       // the old line is still closing
    // The message comes beside the old line, which was given up. The player must land on the first
    // page of the creation all the same.
    player.net.Do([] { TestGameServer(TestGameServer::Beside{}).Send(MSG_CREATION_READY); });     // over that one
    EXPECT_EQ(player.GetScreen(), UI_SCREEN_CHARACTER_KIND);
    EXPECT_TRUE(player.WaitForText("where to begin")) << GetDrawing();
    // The first step back leads to the choice of the kind, the second to the list with the
    // existing character.
    for (const char* title : {"What kind", "Ada Practice"}) {
        player.Click("\"Back\"");
        EXPECT_TRUE(player.WaitForText(title)) << GetDrawing();
    }
    // The same once more with an existing character. Whoever cancels must be offline to his
    // friends and still be able to play.
    Waits("\"Play\"");
    player.Click("\"Cancel\"");
    player.net.Do([] { EXPECT_EQ(FriendGetOwnStatus(), FRIEND_OFFLINE); });
    player.Click("\"Play\"");
    EXPECT_TRUE(player.WaitForWorld()) << GetDrawing();
}

TEST_F(ToSilentServer, WhoLogsOutCanLogInAgain) {
    player.LogIn();
    Waits("\"Play\"");
    // Opens the box whose "Yes" logs out, here while the connection to the silent server still
    // stands.
    player.PressKey(EvtKeyF1 + 11);
    player.Click("\"Yes\"");
    player.LogIn();
    player.Click("\"Play\"");
    EXPECT_TRUE(player.WaitForWorld()) << GetDrawing();
}

TEST_F(Journey, ACharacterThatWasMadeInTheWorldHidesNoBrokenLine) {
    constexpr u32 creationEnded = 395;
    EnterWorld();
    // The message belongs to making a character, but arrives in the world. A client that took the
    // following close for the end of the creation would say nothing about the lost line.
    Receive(creationEnded);
    RunOnServer([](ServerLink& link) { link.Close(); });
    EXPECT_TRUE(WaitForText("was lost")) << GetDrawing();
}

TEST_F(Journey, EverybodyIsThereWhenTheWorldComesIntoSight) {
    constexpr u32 pictureOfGuards = 940'012;          // here as large as real ones, which are read on the side
    constexpr u32 pictureOfProps = 940'035;           // still to be downloaded
    std::optional<DelayedFile> late;
    LogIn();
    // Both pictures have to be prepared before "Play", since the map begins to load them from then
    // on.
    net.Do([&] {
        late.emplace(pictureOfProps);
        ArtCanvas purple(1024, 1024);
        // The noise adds 0 to 49 to the lowest byte: 0xC8 is 200, so it stays within 200 to 249
        // and carries nothing over into green, which remains 0. Each pixel therefore counts as
        // purple below.
        for (u32 i = 0; i < purple.pixels.size(); ++i)
            purple.pixels[i] = ArtRgb(0xC800C8 + i * 7919 % 50);
        const std::vector<u8> bytes = purple.ToTga();
        const HandlePtr<HFile> file(FileOpenInArchive(nullptr, pictureOfGuards, 0, ExeFileWrite));
        FileWrite(file.get(), bytes.data(), u32(bytes.size()));
    });
    Click("\"Play\"");
    ASSERT_TRUE(WaitForWorld());
    // Ends the fading in, so that the very next frame shows the world itself. Just that one frame
    // is judged: guards who appear a frame later would be missed.
    net.Do(FrameEndAnimations);
    const std::vector<u32> first = StageSaveNextFrame(net.Window(), "Arrival");
    EXPECT_GT(std::ranges::count_if(first, [](u32 pixel) {
        const Color32 c = Color32::FromArgb(pixel);
        return c.r > 2 * c.g && c.b > 2 * c.g;
    }), 300) << "nobody stands there";
    // Opaque black is what props without their picture would show; some black may be in the scene
    // anyway.
    EXPECT_LT(std::ranges::count(first, 0xFF000000), 20'000) << "black houses";
}

TEST_F(Journey, WhoAgreesIsTakenWhereTheQuestionWasAbout) {
    constexpr u32 askRetry = 485;
    EnterWorld();
    std::u16string question;
    // The server sends encoded text, so the plain question is wrapped first.
    net.Do([&] { question = TextEncodePlain(u"Leave them behind?"); });
    Receive(askRetry, question.c_str());
    ASSERT_TRUE(WaitForText("Leave them behind?"));
    const UiLocation town = {SERVER_TOWN};
    // Stands for the answer to the question: the journey to the town begins, and one more frame
    // must be enough to take the box away.
    Broadcast(UI_MSG_TRAVEL_MAP, town);
    net.Window().Run();
    EXPECT_FALSE(IsDrawn("Leave them behind?"));
}

TEST_F(Journey, ASecondTransferTakesThePlaceOfTheFirst) {
    EnterWorld();
    // Two equal transfers in a row, both back to the practice server. The second arrives while the
    // first is under way, and the player must still end up in the town with a view.
    TransfersTo(INADDR_LOOPBACK, 2);
    EXPECT_TRUE(WaitUntil([] { return MsCliGetMapId() == SERVER_TOWN && GmViewGetFrame(); }))
        << GetScreen() << GetDrawing();
}

TEST_F(Journey, FriendsHearThatThePlayerIsBackAmongTheCharacters) {
    EnterWorld();
    // Entering the world may have logged a status as well; without clearing, an old entry could
    // satisfy the wait below.
    net.ClearLog();
    PressKey(EvtKeyF1 + 11);
    Click("\"Change character\"");
    EXPECT_TRUE(WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; }));
    EXPECT_TRUE(WaitForLog("online status       0")) << net.Log();
}

TEST_F(Journey, WhoLogsInWhileTheCharacterIsStillInTheGameMayGoBack) {
    EnterWorld();
    net.Do([] {                                     // the practice servers call everybody so
        MsCliSetCharacter({'p', 'r', 'a', 'c', 't', 'i', 'c', 'e'}, MsCliGetCharacterName());
    });
    // Moves the character to the town, so that there is a place in the game to which he can return
    // after logging in again.
    TransfersTo(INADDR_LOOPBACK);
    ASSERT_TRUE(WaitUntil([] { return MsCliGetMapId() == SERVER_TOWN && GmViewGetFrame(); }));
    PressKey(EvtKeyF1 + 11);
    Click("\"Yes\"");
    LogIn();
    ASSERT_TRUE(WaitForText("still in the game")) << GetDrawing();
    AdvanceTime(4000);
    Click("\"Yes\"");
    EXPECT_TRUE(WaitUntil([] { return GmViewGetFrame() != 0; })) << GetScreen() << GetDrawing();
}

TEST_F(Journey, NobodyGoesBackToWhereCharactersAreMade) {
    EnterWorld();
    net.Do([] { MsCliSetCharacter({'p', 'r', 'a', 'c', 't', 'i', 'c', 'e'}, MsCliGetCharacterName()); });
    PressKey(EvtKeyF1 + 11);
    Click("\"Change character\"");
    Click("\"Create\"");
    Click("\"Next\"");
    // Now the character stands where new ones are made. Logging out from there must not lead to
    // the question whether to go back.
    ASSERT_TRUE(WaitForText("where to begin")) << GetDrawing();
    PressKey(EvtKeyF1 + 11);
    Click("\"Yes\"");
    LogIn();
    Click("\"Play\"");                              // no question is in the way
    EXPECT_TRUE(WaitForWorld()) << GetScreen() << GetDrawing();
}

TEST_F(Journey, TheLoadScreenKeepsThePointerFromWhatNobodySeesYet) {
    LogIn();
    Click("\"Play\"");                              // where the skills come
    // Waits for the view and its skill bar to exist, not for WaitForWorld: the load screen must
    // still lie over them when the pointer is first asked about.
    ASSERT_TRUE(WaitUntil([] { return GmViewGetFrame() && FrameGetChild(GmViewGetFrame(), GM_CHILD_SKILL_BAR); }));
    const auto isOnView = [&] {
        // One run of the window brings the frame under the pointer up to date. There may be none,
        // hence the check before FrameContains.
        net.Window().Run();
        bool is = false;
        net.Do([&] { is = FrameGetMouseOver() && FrameContains(GmViewGetFrame(), FrameGetMouseOver()); });
        return is;
    };
    EXPECT_FALSE(isOnView());
    // Ends the fading of the load screen. The pointer has not moved since "Play", yet now it is on
    // the view.
    net.Do(FrameEndAnimations);
    EXPECT_TRUE(isOnView());
}

TEST_F(Journey, ASecondMapTakesThePlaceOfTheFirst) {
    EnterWorld(SERVER_TOWN);
    // The first map left its entries in the log; the one awaited below must come from the second.
    net.ClearLog();
    Receive(LOAD_MAP, WORLD_MAP, 0.f, 0.f, 0, 64, 0);
    EXPECT_TRUE(WaitForLog("game < 141"));
    EXPECT_TRUE(WaitForWorld()) << GetDrawing();
}

TEST_F(Journey, ACinematicThatNeverComesHoldsNobodyUp) {
    EnterWorld(SERVER_TOWN);
    net.ClearLog();
    // Loads the map as before, except that the last field promises a cinematic, which is not sent.
    Receive(LOAD_MAP, WORLD_MAP, 0.f, 0.f, 0, 64, u32(MAP_LOAD_ARRIVAL_CINEMATIC));
    ASSERT_TRUE(WaitForLog("game < 141"));
    ASSERT_TRUE(WaitForWorld()) << GetDrawing();
    const auto isLoading = [] { return FrameGetChild(FrameGetParent(GmViewGetFrame()), 0) != 0; };
    const auto hasCompass = [] { return FrameIsVisible(FrameGetChild(GmViewGetFrame(), GM_CHILD_COMPASS)); };
    // After 25 seconds the load screen still waits for the cinematic, and after 35 it must have
    // given up: the limit lies between the two checks.
    AdvanceTime(25'000);
    EXPECT_TRUE(Query(isLoading));
    EXPECT_FALSE(Query(hasCompass));
    AdvanceTime(10'000);
    EXPECT_FALSE(Query(isLoading));
    EXPECT_TRUE(Query(hasCompass));
    // A black rectangle over the whole window would hide the world even with the load screen gone.
    EXPECT_FALSE(IsDrawn("0 0 1024 768 #FF000000")) << GetDrawing();
    SaveScreenshot("JourneyWithoutCinematic");
}

TEST(LateAnswers, TheDistrictsAreOfferedWithoutThem) {
    // True without sending anything withholds the answer: the client asks for the counts of the
    // districts and hears nothing.
    Player player(0, {.answer = [](ServerLink&, const u32* record) {
        return record[0] == AuthDistrictCounts.MsgCode;
    }});
    player.EnterWorld(SERVER_TOWN);
    player.Click("district 1");
    // Six seconds of silence are enough for the list to open without the counts.
    for (u32 second = 0; second < 6; ++second)
        player.net.AdvanceTime(1000);
    EXPECT_TRUE(player.WaitForText("Other districts"));
}

TEST(LateAnswers, WhoIsNotTakenToADistrictMayAskAgain) {
    // The server either refuses the journey or leaves the request without any answer. Both must
    // leave the player free to ask again.
    for (const bool isRefused : {true, false}) {
        // Written by the test and read in the answer function, hence atomic. It is true at first
        // so that a travel request made on the way into the world is still served, and it is
        // declared before the player, whose servers refer to it.
        std::atomic<bool> travels = true;
        Player player(0, {.answer = [&](ServerLink& link, const u32* record) {
                          if (travels || link.Kind() != ServerKind::Game || record[0] != REQUEST_TRAVEL)
                              return false;
                          if (isRefused)
                              link.Send(MSG_PARTY_CANNOT_ENTER, u32(PARTY_NOT_NOW));
                          return true;
                      }});
        player.EnterWorld(SERVER_TOWN);
        travels = false;
        // The second round is the real test: the request must go out again, which the freshly
        // cleared log shows.
        for (u32 i = 0; i < 2; ++i) {
            player.net.ClearLog();
            player.Click("district 1");
            player.Click("any district");
            player.Click("\"Yes\"");
            EXPECT_TRUE(player.WaitForLog("< 183 travel")) << isRefused << i << GetDrawing();
            // A refusal frees the player at once. Without an answer, time has to pass before he
            // may ask again.
            for (u32 second = 0; second < 6 && !isRefused; ++second)
                player.net.AdvanceTime(1000);
        }
    }
}

TEST(LateAnswers, WhatIsChangedJustBeforeLoggingOutIsKept) {
    Player player;
    player.LogIn();
    // The opposite of what is set now, 1 for 0 and 0 for 1, so that the check at the end can't
    // pass by chance.
    const u32 kept = 1 - (PrGetFlag(PrFlagInvertMouse) != 0);
    player.net.Do([=] { PrSetFlag(PrFlagInvertMouse, kept); });
    player.Click("\"Log out\"");
    ASSERT_TRUE(player.WaitForText("\"Account\""));
    player.LogIn();
    player.net.Do([=] { EXPECT_EQ(PrGetFlag(PrFlagInvertMouse) != 0, kept != 0); });
}

TEST_F(Journey, AMapThatBeginsWhileThePlayerLeavesIsNotEntered) {
    EnterWorld();
    // Leaving and the message happen in one go, with no time between them for the leaving to
    // finish. The late map must not replace the one the player was on.
    net.Do([=] {
        GcLeaveGameServer();
        TestGameServer(TestGameServer::Beside{}).Send(INSTANCE, SERVER_PLAYER, SERVER_TOWN, MS_OUTPOST, 1, 0, 0);
        EXPECT_EQ(MsCliGetMapId(), SERVER_MEADOW);
    });
}

TEST_F(Journey, AnObserverMayHavePlayedNowhereYet) {
    constexpr u32 observes = 1;
    // There is no EnterWorld before this: the observed map is the first one of all, with no
    // earlier place to fall back on.
    net.Do([=] {
        TestGameServer(TestGameServer::Beside{})
            .Send(INSTANCE, SERVER_PLAYER, SERVER_MEADOW, MS_COMBAT, 0, 0, observes);
        EXPECT_TRUE(GuildMayTravel());
    });
}

}  // namespace

TEST_F(Journey, EachHourTellsOfTheTimePlayed) {
    constexpr u32 hourMs = 3'600'000;
    EnterWorld(SERVER_TOWN);
    // Moves the start and the last notice an hour back, which saves playing for an hour. Both are
    // needed, for a recent notice could hold the next one up.
    UiContextGet().playStart -= hourMs;
    UiContextGet().lastNotice -= hourMs;
    net.AdvanceTime(301'000);
    EXPECT_TRUE(WaitForText("You have been playing for 1 hour")) << GetDrawing();
}

TEST(TimePlayed, DoesNotGoOnAtTheLogin) {
    constexpr u32 minuteMs = 60'000;
    Player player;
    player.LogIn();
    player.Click("\"Log out\"");
    ASSERT_TRUE(player.WaitForText("\"Account\""));
    // Twelve steps make an hour at the login screen. With the five minutes in the world it would
    // be more than enough for the notice, if that hour counted.
    for (u32 minutes = 0; minutes < 60; minutes += 5)
        player.net.AdvanceTime(5 * minuteMs);
    player.LogIn();
    player.PlayCharacter("Ada Practice");
    player.net.AdvanceTime(5 * minuteMs + 1000);
    EXPECT_FALSE(player.WaitForText("You have been playing"));
}
