/*
 * Puts a simulated player into the world of a practice server and then disturbs the journey: links
 * are closed, transfers doubled, messages delayed or withheld, and time is advanced past timeouts.
 * Tests on the `Travel` fixture are themselves the player, while others build a Player whose
 * `answer` callback sees the client's records first and returns true when it has dealt with one.
 * Client state is read and changed through `net.Do` and `Query`, server state through
 * `RunOnServer` and `net.server.Do`. A log must be cleared before the step whose line is awaited,
 * or an older line would satisfy the wait.
 */
#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Engine/Frame/FrEvent.h"
#include "Game/Client/ChCliMove.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/MsCliEvent.h"
#include "Game/Client/PyCli.h"
#include "Item/ItCli.h"
#include "Net/Conn/GcAuthMsg.h"
#include "Net/Conn/GcGame.h"
#include "Net/Conn/MsgNames.h"
#include "Net/Msg/MsgCipher.h"
#include "Practice/ArtCanvas.h"
#include "Practice/World.h"
#include "Tests/Base/rtl/DelayedFile.h"
#include "Tests/Game/TestGameServer.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/Guild/GuildPages.h"
#include "Ui/UiApi.h"
#include "Ui/UiGame.h"
#include "Ui/UiStart.h"

#include <arpa/inet.h>
#include <unistd.h>

// Tests for travelling between maps. Whether answers are late, missing or sent twice, the player can always continue.

namespace {

// The fixture is the player, so tests call EnterWorld, Click or WaitForText without an object.
// GoogleTest creates a new fixture object for each test, so no connection or character carries
// over from one to the next.
class Travel : public testing::Test, protected Player {
protected:
    // Makes the game server transfer the player to the town, on a server with this address.
    void SendTransfer(u32 address, u32 times = 1) {
        // `address` comes in host byte order, like INADDR_LOOPBACK, and is stored in network
        // order. The port stays 0, which is why a SilentServer has to listen on the same port
        // number as the practice server.
        const HostAddress server = {AF_INET, 0, htonl(address), {}};
        net.server.Do([&] {
            net.server.ForEachLink([&](ServerLink& link) {
                // The kind is tested in the loop condition, so links that aren't to the game
                // server get nothing. With `times` = 2 both transfers go out back to back.
                for (u32 i = 0; i < times && link.Kind() == ServerKind::Game; ++i)
                    link.Send(MSG_SERVER_TRANSFER, &server, 1, 0, SERVER_TOWN, 0, SERVER_TOWN);
            });
        });
    }
};

// The client is told that its map has ended and then loses the link without having received a
// transfer. It must report this instead of waiting for a destination.
TEST_F(Travel, MissingTransferIsReportedAsLostConnection) {
    EnterWorld();
    // Has to come before the link is closed, so that the loss happens between two maps and not
    // during play.
    Receive(MSG_INSTANCE_ENDED);
    RunOnServer([](ServerLink& link) { link.Close(); });
    EXPECT_TRUE(WaitForText("was lost")) << GetDrawing();
}

// A game server at another address of this machine. It either accepts no connections, or accepts a player but never
// sends a map.
class SilentServer {
public:
    static constexpr u32 ADDRESS = INADDR_LOOPBACK + 1;

    // Failures are reported with EXPECT because GoogleTest's ASSERT macros return from the
    // function, which a constructor doesn't allow.
    explicit SilentServer(u16 port) {
        const sockaddr_in address = {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(ADDRESS)}};
        EXPECT_EQ(bind(m_listener, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
        // From here on the kernel completes handshakes by itself and queues the connections. If
        // Accept isn't called, the client's connection can therefore still be established, but no
        // key ever arrives on it.
        EXPECT_EQ(listen(m_listener, 8), 0);
    }
    // Accepted connections stay open until here, so during a test the client never sees this side
    // hang up.
    ~SilentServer() {
        for (int connection : m_connections)
            close(connection);
        close(m_listener);
    }
    // Lets the player get as far as a working connection, after which nothing more is sent. A
    // failed ASSERT only leaves this function, so the calling test goes on.
    void Accept(Player& player) {
        // The record starts with its kind and its total length, which includes these two bytes.
        // The braces make the compiler reject a length that doesn't fit into a byte.
        constexpr u8 key[2 + MsgKeySize] = {u8(MsgKeyRecord::Server), sizeof key};
        int connection = -1;
        // While nobody is connecting, accept returns -1 and the wait continues, which gives the
        // client time to connect. The assignment inside the condition keeps the descriptor of the
        // successful call.
        ASSERT_TRUE(player.net.WaitUntil([&] { return (connection = accept(m_listener, nullptr, nullptr)) >= 0; }));
        m_connections.push_back(connection);
        ASSERT_EQ(send(connection, key, sizeof key, 0), ssize_t(sizeof key));
        // The client only counts as connected after it has received the key, so this wait has to
        // follow the send.
        ASSERT_TRUE(player.WaitUntil(MsCliHasConnection));
    }

private:
    // The listener must not block: accept is polled inside WaitUntil, and a blocking call would
    // stop the very client that is supposed to connect.
    const int m_listener = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0);
    std::vector<int> m_connections;
};

// In the first round the connection is set up but no map follows; in the second nobody calls
// accept. Both rounds end in the world, so the second one starts from the same situation as the
// first.
TEST_F(Travel, TransferToSilentServerCanBeCancelled) {
    SilentServer silent(net.server.Port());
    EnterWorld();
    for (const bool isAccepted : {true, false}) {
        SendTransfer(silent.ADDRESS);
        // The game view disappears when the client leaves the old map. Only then is it on its way
        // to the silent server.
        ASSERT_TRUE(WaitUntil([] { return !GmViewGetFrame(); }));
        if (isAccepted)
            silent.Accept(*this);
        AdvanceTime(3000);
        Click("\"Cancel\"");
        EXPECT_TRUE(WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; }))
            << GetScreen() << GetDrawing();
        Click("\"Play\"");
        EXPECT_TRUE(WaitForWorld()) << GetDrawing();
    }
}

// While `isRedirecting` is set, the auth server sends the player to a silent game server.
class SilentServerTest : public testing::Test {
protected:
    // The order of the members matters: the callback of `player` reads this flag, and `silent`
    // needs the port of the server that `player` has started.
    bool isRedirecting = false;
    // Only the auth server's answer to a request to enter a map is replaced. For any other record
    // the callback returns false, and the practice server answers as usual. The flag is read on
    // each request, so a test can switch the redirection while the client is running.
    Player player{0, {.answer = [this](ServerLink& link, const u32* record) {
                      const HostAddress address = {AF_INET, 0, htonl(SilentServer::ADDRESS), {}};
                      if (!isRedirecting || link.Kind() != ServerKind::Auth || record[0] != AuthEnterMap.MsgCode)
                          return false;
                      // The request's second value is passed back in the answer.
                      link.Send(AUTH_MSG_GAME_SERVER, record[1], 1, 0, &address, 0);
                      return true;
                  }}};
    SilentServer silent{player.net.server.Port()};

    // Clicks on a button that enters a map, and waits until the player can cancel the connection to the silent server.
    void ConnectToSilentServer(const char* button) {
        // Must be set before the click, because the click makes the client ask for a game server.
        isRedirecting = true;
        player.Click(button);
        silent.Accept(player);
        player.AdvanceTime(3500);
        // The player is connected to the silent server by now. Switching the redirection off here
        // lets the next click on the same button reach the practice server.
        isRedirecting = false;
        EXPECT_TRUE(player.WaitForText("\"Connecting\"")) << GetDrawing();
    }
};

// Cancels twice, once on the way to character creation and once on the way to a map. After each
// the same button is clicked again and has to work.
TEST_F(SilentServerTest, CancellingReturnsToPreviousScreen) {
    player.LogIn();
    player.Click("\"Create\"");
    ConnectToSilentServer("\"Next\"");
    player.Click("\"Cancel\"");
    // The connection to the silent server is still closing. A message that arrives from there must have no effect.
    player.Click("\"Next\"");
    // The message is injected as if from a game server while the second attempt is under way. If
    // the client took it for the answer to that attempt, it would leave the choice of kind too
    // early; the next two lines check that it stays there and then moves on when the real answer
    // comes.
    player.net.Do([] { TestGameServer(TestGameServer::Beside{}).Send(MSG_CREATION_READY); });
    EXPECT_EQ(player.GetScreen(), UI_SCREEN_CHARACTER_KIND);
    EXPECT_TRUE(player.WaitForText("where to begin")) << GetDrawing();
    // The first step back leads to the choice of kind, the second to the list with the existing
    // character.
    for (const char* title : {"What kind", "Ada Practice"}) {
        player.Click("\"Back\"");
        EXPECT_TRUE(player.WaitForText(title)) << GetDrawing();
    }
    ConnectToSilentServer("\"Play\"");
    player.Click("\"Cancel\"");
    // Entering the map was cancelled, so friends must not see the player as online.
    player.net.Do([] { EXPECT_EQ(FriendGetOwnStatus(), FRIEND_OFFLINE); });
    player.Click("\"Play\"");
    EXPECT_TRUE(player.WaitForWorld()) << GetDrawing();
}

// Here the attempt is ended by logging out instead of by the button. Nothing of the unfinished
// connection may get in the way of the second login.
TEST_F(SilentServerTest, LoggingOutAllowsNewLogin) {
    player.LogIn();
    ConnectToSilentServer("\"Play\"");
    player.PressKey(Player::LOG_OUT_KEY);
    player.Click("\"Yes\"");
    player.LogIn();
    player.Click("\"Play\"");
    EXPECT_TRUE(player.WaitForWorld()) << GetDrawing();
}

TEST_F(Travel, ConnectionLossIsReportedAfterCharacterCreation) {
    EnterWorld();
    Receive(MSG_CREATION_ENDED);
    RunOnServer([](ServerLink& link) { link.Close(); });
    EXPECT_TRUE(WaitForText("was lost")) << GetDrawing();
}

// Two textures are slow for different reasons, one because of its size and one because it has yet
// to arrive. The load screen has to stay until both kinds are ready, so the first frame without it
// must show them.
TEST_F(Travel, GuardsAndHousesAreVisibleWhenLoadScreenEnds) {
    constexpr u32 guardTexture = 940'012;             // made so large that it is loaded in the background
    constexpr u32 propTexture = 940'035;              // still to be downloaded
    // Created inside `net.Do` but needed until the end of the test, hence the optional outside the
    // lambda.
    std::optional<DelayedFile> delayedTexture;
    LogIn();
    net.Do([&] {
        delayedTexture.emplace(propTexture);
        ArtCanvas purple(1024, 1024);
        // Adds 0 to 49 to the lowest byte, so it runs from 0xC8 to 0xF9 and never carries into the
        // green byte, which stays 0. The product wraps around for large `i`, but the remainder is
        // still below 50.
        for (u32 i = 0; i < purple.pixels.size(); ++i)
            purple.pixels[i] = ArtRgb(0xC800C8 + i * 7919 % 50);
        const std::vector<u8> bytes = purple.ToTga();
        // The texture has to be replaced before "Play" is clicked, as the map loads it on arrival.
        const HandlePtr<HFile> file(FileOpenInArchive(nullptr, guardTexture, 0, ExeFileWrite));
        FileWrite(file.get(), bytes.data(), u32(bytes.size()));
    });
    Click("\"Play\"");
    ASSERT_TRUE(WaitForWorld());
    // Skips the rest of the fade, so that the saved frame isn't darkened by the load screen.
    net.Do(FrameEndAnimations);
    const std::vector<u32> firstFrame = StageSaveNextFrame(net.Window(), "Arrival");
    // Counts purple pixels by ratio, so that shaded ones count too. Black doesn't, because 0 is
    // not greater than 0.
    EXPECT_GT(std::ranges::count_if(firstFrame, [](u32 pixel) {
        const Color32 color = Color32::FromArgb(pixel);
        return color.r > 2 * color.g && color.b > 2 * color.g;
    }), 300) << "the guards are missing";
    // Counts opaque black pixels. The limit is about 2.5% of a window of 1024 x 768.
    EXPECT_LT(std::ranges::count(firstFrame, 0xFF000000), 20'000) << "the houses are black";
}

TEST_F(Travel, RetryPromptClosesWhenPlayerTravelsElsewhere) {
    EnterWorld();
    // The encoded text is kept in a string of its own, because Receive is given a pointer to it.
    const std::u16string prompt = Query([] { return TextEncodePlain(u"Leave them behind?"); });
    Receive(MSG_ASK_TO_TRAVEL, prompt.c_str());
    ASSERT_TRUE(WaitForText("Leave them behind?"));
    // Starts a journey in the way the interface does, without answering the prompt.
    net.Do([] { NotifyWindows(UI_MSG_TRAVEL_MAP, UiLocation{SERVER_TOWN}); });
    net.Window().Run();
    EXPECT_FALSE(IsDrawn("Leave them behind?"));
}

TEST_F(Travel, SecondTransferReplacesFirst) {
    EnterWorld();
    // Both transfers lead to the practice server itself, so the first one would also have worked
    // alone.
    SendTransfer(INADDR_LOOPBACK, 2);
    // Both conditions are needed: the id alone doesn't show that there is a game view again.
    EXPECT_TRUE(WaitUntil([] { return MsCliGetMapId() == SERVER_TOWN && GmViewGetFrame(); }))
        << GetScreen() << GetDrawing();
}

TEST_F(Travel, ReturningToCharactersSetsStatusOffline) {
    EnterWorld();
    // Removes the lines about the status that were logged on entering, so that the last line can
    // only find the new one.
    net.ClearLog();
    PressKey(LOG_OUT_KEY);
    Click("\"Change character\"");
    EXPECT_TRUE(WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; }));
    EXPECT_TRUE(WaitForLog("online status       0")) << net.Log();
}

TEST_F(Travel, LoginOffersReturnToCharacterStillInGame) {
    EnterWorld();
    // Done before the transfer, so that the id is already in use when the character arrives in the
    // town.
    net.Do([] {                                     // all players have this id on the practice servers
        MsCliSetCharacter({'p', 'r', 'a', 'c', 't', 'i', 'c', 'e'}, MsCliGetCharacterName());
    });
    SendTransfer(INADDR_LOOPBACK);
    ASSERT_TRUE(WaitUntil([] { return MsCliGetMapId() == SERVER_TOWN && GmViewGetFrame(); }));
    // "Yes" has to be the first answer, because it puts the character back into the game, where
    // the second round needs it in order to be asked again.
    for (const auto& [answer, screen] : {std::pair{"\"Yes\"", UI_SCREEN_GAME}, {"\"No\"", UI_SCREEN_CHARACTERS}}) {
        PressKey(LOG_OUT_KEY);
        Click("\"Yes\"");
        LogIn();
        ASSERT_TRUE(WaitForText("still in the game")) << GetDrawing();
        AdvanceTime(4000);
        Click(answer);
        AdvanceTime(1000);
        EXPECT_TRUE(WaitUntil([=] { return UiApiGetScreenKind() == screen; })) << answer << GetDrawing();
        // The answer also decides what friends see: online after the return, offline in the list
        // of characters.
        EXPECT_EQ(Query(FriendGetOwnStatus), u32(screen == UI_SCREEN_GAME ? FRIEND_ONLINE : FRIEND_OFFLINE))
            << "what friends see";
    }
}

// Creating a character also uses a connection to a game server. Logging out from there must not
// make the next login ask about a character who is still in the game.
TEST_F(Travel, LoginOffersNoReturnToCharacterCreation) {
    EnterWorld();
    net.Do([] { MsCliSetCharacter({'p', 'r', 'a', 'c', 't', 'i', 'c', 'e'}, MsCliGetCharacterName()); });
    PressKey(LOG_OUT_KEY);
    Click("\"Change character\"");
    Click("\"Create\"");
    Click("\"Next\"");
    ASSERT_TRUE(WaitForText("where to begin")) << GetDrawing();
    PressKey(LOG_OUT_KEY);
    Click("\"Yes\"");
    LogIn();
    Click("\"Play\"");                              // without a question that blocks it
    EXPECT_TRUE(WaitForWorld()) << GetScreen() << GetDrawing();
}

TEST_F(Travel, LoadScreenBlocksMouseFromGameView) {
    LogIn();
    Click("\"Play\"");                              // the skill bar will appear under the mouse
    // Waits until the skill bar exists while the load screen still covers it.
    ASSERT_TRUE(WaitUntil([] { return GmViewGetFrame() && FrameGetChild(GmViewGetFrame(), GM_CHILD_SKILL_BAR); }));
    // Runs the window first, so that the frame under the mouse is up to date. If there is no frame
    // under the mouse, the result is false and FrameContains isn't called.
    const auto isMouseOverView = [&] {
        net.Window().Run();
        return Query([] { return FrameGetMouseOver() && FrameContains(GmViewGetFrame(), FrameGetMouseOver()); });
    };
    EXPECT_FALSE(isMouseOverView());
    // The mouse isn't moved between the two checks. Only the end of the load screen makes the
    // difference.
    net.Do(FrameEndAnimations);
    EXPECT_TRUE(isMouseOverView());
}

TEST_F(Travel, SecondMapReplacesFirst) {
    EnterWorld(SERVER_TOWN);
    net.ClearLog();
    // Loads another map over the existing connection, without a transfer before it.
    Receive(MSG_LOAD_MAP, WORLD_MAP, 0.f, 0.f, 0, 64, 0);
    EXPECT_TRUE(WaitForLog("game < 141"));
    EXPECT_TRUE(WaitForWorld()) << GetDrawing();
}

// The map announces a cinematic that never starts. The load screen has to wait for it, but not
// forever.
TEST_F(Travel, MissingCinematicEndsLoadingAfterTimeout) {
    EnterWorld(SERVER_TOWN);
    net.ClearLog();
    Receive(MSG_LOAD_MAP, WORLD_MAP, 0.f, 0.f, 0, 64, u32(MAP_LOAD_ARRIVAL_CINEMATIC));
    ASSERT_TRUE(WaitForLog("game < 141"));
    ASSERT_TRUE(WaitForWorld()) << GetDrawing();
    // The load screen is the first child of the game view's parent, so it lies beside the view and
    // not inside it.
    const auto isLoading = [] { return FrameGetChild(FrameGetParent(GmViewGetFrame()), 0) != 0; };
    const auto hasCompass = [] { return FrameIsVisible(FrameGetChild(GmViewGetFrame(), GM_CHILD_COMPASS)); };
    // After 25 seconds the client is still waiting, and after 35 it has given up, so the timeout
    // must lie between the two. The compass serves as the sign that the interface is back.
    AdvanceTime(25'000);
    EXPECT_TRUE(Query(isLoading));
    EXPECT_FALSE(Query(hasCompass));
    AdvanceTime(10'000);
    EXPECT_FALSE(Query(isLoading));
    EXPECT_TRUE(Query(hasCompass));
    // No black rectangle may be left over the whole window.
    EXPECT_FALSE(IsDrawn("0 0 1024 768 #FF000000")) << GetDrawing();
    SaveScreenshot("ArrivalWithoutCinematic");
}

TEST(ArrivalCinematic, CanBeginBeforePlayersCharacterArrives) {
    // Shared with the callback, which reads them while the test is waiting. `hasCinematic` stays
    // false until the player has entered the first map normally.
    std::atomic<bool> hasCinematic = false, isShort = false;
    Player player(0, {.answer = [&](ServerLink& link, const u32* record) {
                      if (hasCinematic && link.Kind() == ServerKind::Game && record[0] == REQUEST_MAP_LOADED) {
                          // The cinematic starts as soon as the client reports that the map is
                          // loaded. Because the callback returns false, the practice server
                          // handles the same record afterwards and brings the character in.
                          link.Send(MSG_CINEMATIC_STARTED, 0);
                          if (isShort)
                              link.Send(MSG_CINEMATIC_ENDED);
                      }
                      return false;
                  }});
    player.EnterWorld(SERVER_TOWN);
    hasCinematic = true;
    // In the first round the cinematic goes on until the test ends it. In the second its end
    // follows the start at once, before the character is there.
    for (bool endsBeforeArrival : {false, true}) {
        isShort = endsBeforeArrival;
        player.net.ClearLog();
        player.Receive(MSG_LOAD_MAP, WORLD_MAP, 0.f, 0.f, 0, 64, u32(MAP_LOAD_ARRIVAL_CINEMATIC));
        ASSERT_TRUE(player.WaitForLog("game < 141"));
        ASSERT_TRUE(player.WaitForWorld()) << GetDrawing();
        if (!endsBeforeArrival) {
            EXPECT_TRUE(player.WaitForText("Please wait"));
            player.Receive(MSG_CINEMATIC_ENDED);
        }
        player.AdvanceTime(2000);                   // the load screen fades out
        EXPECT_TRUE(IsDrawn("Press Enter to talk")) << GetDrawing();
        const std::vector<u32> frame = StageSaveNextFrame(player.net.Window(), "AfterEarlyCinematic");
        EXPECT_LT(std::ranges::count(frame, 0xFF000000), 20'000) << "the world is black";
    }
}

// With a lag of 600 ms the client can give several more orders before the server's transfer
// arrives. Only the first journey may count: the one to the landing, the mission and the walk all
// come too late.
TEST(SlowTravel, OrdersAfterDepartureAreIgnored) {
    Player player(0, {.lagMs = 600});
    player.EnterWorld(SERVER_CAMP);
    const u32 gold = player.Query(ItCliGetGoldCharacter);
    for (u32 map : {SERVER_TOWN, SERVER_LANDING})
        player.net.Do([=] { NotifyWindows(UI_MSG_TRAVEL_MAP, UiLocation{map}); });
    player.net.Do([] {
        PyCliRequestCurrentMapEntry(0);             // begins the camp's mission after five seconds
        CharCliWalkTo({300, -300, 0});
    });
    // Long enough for the mission to begin if its request had been accepted.
    player.AdvanceTime(8000);
    player.net.Do([&] {
        EXPECT_EQ(MsCliGetMapId(), SERVER_TOWN);
        EXPECT_EQ(ItCliGetGoldCharacter(), gold) << "the character has entered the map twice";
    });
    player.RunOnServer([](ServerLink& link) {
        EXPECT_EQ(ServerGetPlayerPosition(link.visit), Vec2()) << "the character has walked on the new map";
    });
}

// The request for the hero follows the departure immediately. It may take effect on one of the two
// maps, but not on both.
TEST(SlowTravel, HeroAddedAfterDepartureJoinsOnce) {
    Player player(0, {.lagMs = 600});
    player.EnterWorld(SERVER_TOWN);
    player.net.Do([] {
        NotifyWindows(UI_MSG_TRAVEL_MAP, UiLocation{SERVER_MEADOW});
        CharCliRequestHeroAdd(2);
    });
    EXPECT_TRUE(player.WaitForLog("hero joined"));
    player.AdvanceTime(8000);
    const std::string log = player.net.Log();
    // Equal positions mean a single occurrence. They would also be equal if there were none, which
    // the wait above excludes.
    EXPECT_EQ(log.find("hero joined"), log.rfind("hero joined")) << "the hero attacks twice as often";
}

TEST(DistrictTravel, OffersDistrictsWithoutPlayerCounts) {
    // Swallows the client's questions about player counts, so that they are never answered.
    Player player(0, {.answer = [](ServerLink&, const u32* record) {
        return record[0] == AuthDistrictCounts.MsgCode;
    }});
    player.EnterWorld(SERVER_TOWN);
    player.Click("district 1");
    // Lets six seconds pass in steps of one second, after which the list has to appear without the
    // counts.
    player.AdvanceTime(6000, 1000);
    EXPECT_TRUE(player.WaitForText("Other districts"));
}

// The server either refuses the journey or doesn't react at all. In both cases the second attempt
// has to send a request again.
TEST(DistrictTravel, CanBeRequestedAgainAfterFailure) {
    for (const bool isRefused : {true, false}) {
        // Starts as true, because the player has to reach the town before the server stops
        // working.
        std::atomic<bool> isServerWorking = true;
        Player player(0, {.answer = [&](ServerLink& link, const u32* record) {
                          if (isServerWorking || link.Kind() != ServerKind::Game || record[0] != REQUEST_TRAVEL)
                              return false;
                          if (isRefused)
                              link.Send(MSG_PARTY_CANNOT_ENTER, u32(PARTY_NOT_NOW));
                          return true;
                      }});
        player.EnterWorld(SERVER_TOWN);
        isServerWorking = false;
        for (u32 i = 0; i < 2; ++i) {
            // Without this, the second attempt would find the request of the first.
            player.net.ClearLog();
            player.Click("district 1");
            player.Click("any district");
            player.Click("\"Yes\"");
            EXPECT_TRUE(player.WaitForLog("< 183 travel")) << isRefused << i << GetDrawing();
            // A refusal frees the client at once. Without an answer it has to stop waiting by
            // itself, which takes time.
            if (!isRefused)
                player.AdvanceTime(6000, 1000);
        }
    }
}

TEST(Logout, KeepsOptionsChangedJustBefore) {
    Player player;
    player.LogIn();
    // Turns 0 into 1 and any other value into 0, so the test changes the option whatever it was.
    const u32 isInverted = 1 - (PrGetFlag(PrFlagInvertMouse) != 0);
    // The log-out follows directly, so the change has to be kept although there was hardly any
    // time for it.
    player.net.Do([=] { PrSetFlag(PrFlagInvertMouse, isInverted); });
    player.Click("\"Log out\"");
    ASSERT_TRUE(player.WaitUntil([] { return UiApiGetScreenKind() == UI_SCREEN_LOGIN; }));
    player.LogIn();
    player.net.Do([=] { EXPECT_EQ(PrGetFlag(PrFlagInvertMouse) != 0, isInverted != 0); });
}

TEST_F(Travel, MapIsIgnoredWhileLeavingServer) {
    EnterWorld();
    // Everything happens in one call, so the message arrives after the client has begun to leave,
    // but before anything else can finish the departure. The map has to remain the one that
    // EnterWorld chose.
    net.Do([=] {
        GcLeaveGameServer();
        TestGameServer(TestGameServer::Beside{}).Send(MSG_INSTANCE, SERVER_PLAYER, SERVER_TOWN, MS_OUTPOST, 1, 0, 0);
        EXPECT_EQ(MsCliGetMapId(), SERVER_MEADOW);
    });
}

TEST_F(Travel, ObserverCanTravelWithoutHavingPlayed) {
    constexpr u32 observes = 1;
    // There was no login, so the client knows of no earlier map. The message about an observed
    // instance must be enough.
    net.Do([=] {
        TestGameServer(TestGameServer::Beside{})
            .Send(MSG_INSTANCE, SERVER_PLAYER, SERVER_MEADOW, MS_COMBAT, 0, 0, observes);
        EXPECT_TRUE(GuildCanTravel());
    });
}

}  // namespace

TEST_F(Travel, TimePlayedIsShownEveryHour) {
    constexpr u32 hourMs = 3'600'000;
    EnterWorld(SERVER_TOWN);
    // Moves both times back by an hour, as if the player had started then and had not seen a
    // notice since. The clock then advances by just over five minutes.
    UiContextGet().playStart -= hourMs;
    UiContextGet().lastNotice -= hourMs;
    net.AdvanceTime(301'000);
    EXPECT_TRUE(WaitForText("You have been playing for 1 hour")) << GetDrawing();
}

TEST(TimePlayed, StopsAtLoginScreen) {
    constexpr u32 minuteMs = 60'000;
    Player player;
    player.LogIn();
    player.Click("\"Log out\"");
    ASSERT_TRUE(player.WaitForText("\"Account\""));
    // An hour passes at the login screen. If it counted, the play time below would be about 65
    // minutes and the notice would appear.
    player.AdvanceTime(60 * minuteMs, 5 * minuteMs);
    player.LogIn();
    player.PlayCharacter("Ada Practice");
    player.net.AdvanceTime(5 * minuteMs + 1000);
    EXPECT_FALSE(player.WaitForText("You have been playing"));
}
