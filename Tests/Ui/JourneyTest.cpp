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
#include "Tests/Base/rtl/LateFile.h"
#include "Tests/Game/GameWire.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Game/InWorld.h"
#include "Ui/Game/Guild/GuildPages.h"
#include "Ui/UiApi.h"
#include "Ui/UiGame.h"
#include "Ui/UiStart.h"

#include <arpa/inet.h>
#include <unistd.h>

// What late, doubled and missing answers do to the way from map to map: the player always has a way on.

namespace {

constexpr u32 TRANSFER = 422, INSTANCE_ENDS = 400, LOAD_MAP = 407, INSTANCE = 411;

class Journey : public InWorld {
protected:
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
    EntersWorld();
    Hears(INSTANCE_ENDS);
    AtGameServer([](ServerLink& link) { link.Close(); });
    EXPECT_TRUE(Sees("was lost")) << Drawn();
}

// A game server at another address of this machine. It says nothing, or takes the player but never names the map.
class SilentServer {
public:
    static constexpr u32 ADDRESS = INADDR_LOOPBACK + 1;

    explicit SilentServer(u16 port) {
        const sockaddr_in address = {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(ADDRESS)}};
        EXPECT_EQ(bind(m_listener, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
        EXPECT_EQ(listen(m_listener, 8), 0);
    }
    ~SilentServer() {
        for (int line : m_lines)
            close(line);
        close(m_listener);
    }
    void Takes(Player& player) {
        constexpr u8 key[2 + MsgKeySize] = {u8(MsgKeyRecord::Server), sizeof key};
        int line = -1;
        ASSERT_TRUE(player.net.Until([&] { return (line = accept(m_listener, nullptr, nullptr)) >= 0; }));
        m_lines.push_back(line);
        ASSERT_EQ(send(line, key, sizeof key, 0), ssize_t(sizeof key));
        ASSERT_TRUE(player.Until(MsCliHasConnection));
    }

private:
    const int m_listener = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0);
    std::vector<int> m_lines;
};

TEST_F(Journey, TheWayToASilentServerCanBeGivenUp) {
    SilentServer silent(net.server.Port());
    EntersWorld();
    for (const bool takesHim : {true, false}) {
        TransfersTo(silent.ADDRESS);
        ASSERT_TRUE(Until([] { return !GmViewGetFrame(); }));
        if (takesHim)
            silent.Takes(*this);
        Pass(3000);
        Clicks("\"Cancel\"");
        EXPECT_TRUE(Until([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; })) << Screen() << Drawn();
        Clicks("\"Play\"");
        EXPECT_TRUE(StandsInWorld()) << Drawn();
    }
}

// The auth server names it while isNamed.
class ToSilentServer : public testing::Test {
protected:
    bool isNamed = false;
    Player player{0, {.answer = [this](ServerLink& link, const u32* record) {
                      const HostAddress elsewhere = {AF_INET, 0, htonl(SilentServer::ADDRESS), {}};
                      if (!isNamed || link.Kind() != ServerKind::Auth || record[0] != AuthEnterMap.MsgCode)
                          return false;
                      link.Send(9, record[1], 1, 0, &elsewhere, 0);
                      return true;
                  }}};
    SilentServer silent{player.net.server.Port()};

    void Waits(const char* begin) {
        isNamed = true;
        player.Clicks(begin);
        silent.Takes(player);
        for (u32 i = 0; i < 35; ++i)
            player.net.Pass(100);
        isNamed = false;
        EXPECT_TRUE(player.Sees("\"Connecting\"")) << Drawn();
    }
};

TEST_F(ToSilentServer, WhoCancelsIsAmongHisCharacters) {
    player.LogsIn();
    player.Clicks("\"Create\"");
    Waits("\"Next\"");
    player.Clicks("\"Cancel\"");
    player.Clicks("\"Next\"");                      // the old line is still closing
    player.net.Do([] { GameWire(GameWire::Beside{}).Send(MSG_CREATION_BEGINS); });      // over that one
    EXPECT_EQ(player.Screen(), UI_SCREEN_CHARACTER_KIND);
    EXPECT_TRUE(player.Sees("where to begin")) << Drawn();
    for (const char* title : {"What kind", "Ada Practice"}) {
        player.Clicks("\"Back\"");
        EXPECT_TRUE(player.Sees(title)) << Drawn();
    }
    Waits("\"Play\"");
    player.Clicks("\"Cancel\"");
    player.net.Do([] { EXPECT_EQ(FriendGetOwnStatus(), FRIEND_OFFLINE); });
    player.Clicks("\"Play\"");
    EXPECT_TRUE(player.StandsInWorld()) << Drawn();
}

TEST_F(ToSilentServer, WhoLogsOutCanLogInAgain) {
    player.LogsIn();
    Waits("\"Play\"");
    player.Presses(EvtKeyF1 + 11);
    player.Clicks("\"Yes\"");
    player.LogsIn();
    player.Clicks("\"Play\"");
    EXPECT_TRUE(player.StandsInWorld()) << Drawn();
}

TEST_F(Journey, ACharacterThatWasMadeInTheWorldHidesNoBrokenLine) {
    constexpr u32 creationEnded = 395;
    EntersWorld();
    Hears(creationEnded);
    AtGameServer([](ServerLink& link) { link.Close(); });
    EXPECT_TRUE(Sees("was lost")) << Drawn();
}

TEST_F(Journey, EverybodyIsThereWhenTheWorldComesIntoSight) {
    constexpr u32 pictureOfGuards = 940'012;          // here as large as real ones, which are read on the side
    constexpr u32 pictureOfProps = 940'035;           // still to be downloaded
    std::optional<LateFile> late;
    LogsIn();
    net.Do([&] {
        late.emplace(pictureOfProps);
        ArtCanvas purple(1024, 1024);
        for (u32 i = 0; i < purple.pixels.size(); ++i)
            purple.pixels[i] = ArtRgb(0xC800C8 + i * 7919 % 50);
        const std::vector<u8> bytes = purple.ToTga();
        const HandlePtr<HFile> file(FileOpenInArchive(nullptr, pictureOfGuards, 0, ExeFileWrite));
        FileWrite(file.get(), bytes.data(), u32(bytes.size()));
    });
    Clicks("\"Play\"");
    ASSERT_TRUE(StandsInWorld());
    net.Do(FrameEndAnimations);
    const std::vector<u32> first = StageSnapshot(net.Window(), "Arrival");
    EXPECT_GT(std::ranges::count_if(first, [](u32 pixel) {
        const Color32 c = Color32::FromArgb(pixel);
        return c.r > 2 * c.g && c.b > 2 * c.g;
    }), 300) << "nobody stands there";
    EXPECT_LT(std::ranges::count(first, 0xFF000000), 20'000) << "black houses";
}

TEST_F(Journey, WhoAgreesIsTakenWhereTheQuestionWasAbout) {
    constexpr u32 askRetry = 485;
    EntersWorld();
    std::u16string question;
    net.Do([&] { question = TextEncodePlain(u"Leave them behind?"); });
    Hears(askRetry, question.c_str());
    ASSERT_TRUE(Sees("Leave them behind?"));
    const UiLocation town = {SERVER_TOWN};
    Broadcast(UI_MSG_TRAVEL_MAP, town);
    net.Window().Run();
    EXPECT_FALSE(Draws("Leave them behind?"));
}

TEST_F(Journey, ASecondTransferTakesThePlaceOfTheFirst) {
    EntersWorld();
    TransfersTo(INADDR_LOOPBACK, 2);
    EXPECT_TRUE(Until([] { return MsCliGetMapId() == SERVER_TOWN && GmViewGetFrame(); })) << Screen() << Drawn();
}

TEST_F(Journey, FriendsHearThatThePlayerIsBackAmongTheCharacters) {
    EntersWorld();
    net.Forget();
    Presses(EvtKeyF1 + 11);
    Clicks("\"Change character\"");
    EXPECT_TRUE(Until([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; }));
    EXPECT_TRUE(HasSent("online status       0")) << net.Log();
}

TEST_F(Journey, WhoLogsInWhileTheCharacterIsStillInTheGameMayGoBack) {
    EntersWorld();
    net.Do([] {                                     // the practice servers call everybody so
        MsCliSetCharacter({'p', 'r', 'a', 'c', 't', 'i', 'c', 'e'}, MsCliGetCharacterName());
    });
    TransfersTo(INADDR_LOOPBACK);
    ASSERT_TRUE(Until([] { return MsCliGetMapId() == SERVER_TOWN && GmViewGetFrame(); }));
    Presses(EvtKeyF1 + 11);
    Clicks("\"Yes\"");
    LogsIn();
    ASSERT_TRUE(Sees("still in the game")) << Drawn();
    Pass(4000);
    Clicks("\"Yes\"");
    EXPECT_TRUE(Until([] { return GmViewGetFrame() != 0; })) << Screen() << Drawn();
}

TEST_F(Journey, NobodyGoesBackToWhereCharactersAreMade) {
    EntersWorld();
    net.Do([] { MsCliSetCharacter({'p', 'r', 'a', 'c', 't', 'i', 'c', 'e'}, MsCliGetCharacterName()); });
    Presses(EvtKeyF1 + 11);
    Clicks("\"Change character\"");
    Clicks("\"Create\"");
    Clicks("\"Next\"");
    ASSERT_TRUE(Sees("where to begin")) << Drawn();
    Presses(EvtKeyF1 + 11);
    Clicks("\"Yes\"");
    LogsIn();
    Clicks("\"Play\"");                             // no question is in the way
    EXPECT_TRUE(StandsInWorld()) << Screen() << Drawn();
}

TEST_F(Journey, TheLoadScreenKeepsThePointerFromWhatNobodySeesYet) {
    LogsIn();
    Clicks("\"Play\"");                             // where the skills come
    ASSERT_TRUE(Until([] { return GmViewGetFrame() && FrameGetChild(GmViewGetFrame(), GM_CHILD_SKILL_BAR); }));
    const auto isOnView = [&] {
        net.Window().Run();
        bool is = false;
        net.Do([&] { is = FrameGetMouseOver() && FrameContains(GmViewGetFrame(), FrameGetMouseOver()); });
        return is;
    };
    EXPECT_FALSE(isOnView());
    net.Do(FrameEndAnimations);
    EXPECT_TRUE(isOnView());
}

TEST_F(Journey, ASecondMapTakesThePlaceOfTheFirst) {
    EntersWorld(SERVER_TOWN);
    net.Forget();
    Hears(LOAD_MAP, WORLD_MAP, 0.f, 0.f, 0, 64, 0);
    EXPECT_TRUE(HasSent("game < 141"));
    EXPECT_TRUE(StandsInWorld()) << Drawn();
}

TEST_F(Journey, ACinematicThatNeverComesHoldsNobodyUp) {
    EntersWorld(SERVER_TOWN);
    net.Forget();
    Hears(LOAD_MAP, WORLD_MAP, 0.f, 0.f, 0, 64, u32(MAP_LOAD_ARRIVAL_CINEMATIC));
    ASSERT_TRUE(HasSent("game < 141"));
    ASSERT_TRUE(StandsInWorld()) << Drawn();
    const auto isLoading = [] { return FrameGetChild(FrameGetParent(GmViewGetFrame()), 0) != 0; };
    const auto hasCompass = [] { return FrameIsVisible(FrameGetChild(GmViewGetFrame(), GM_CHILD_COMPASS)); };
    Pass(25'000);
    EXPECT_TRUE(Ask(isLoading));
    EXPECT_FALSE(Ask(hasCompass));
    Pass(10'000);
    EXPECT_FALSE(Ask(isLoading));
    EXPECT_TRUE(Ask(hasCompass));
    EXPECT_FALSE(Draws("0 0 1024 768 #FF000000")) << Drawn();
    Picture("JourneyWithoutCinematic");
}

TEST(LateAnswers, TheDistrictsAreOfferedWithoutThem) {
    Player player(0, {.answer = [](ServerLink&, const u32* record) {
        return record[0] == AuthDistrictCounts.MsgCode;
    }});
    player.EntersWorld(SERVER_TOWN);
    player.Clicks("district 1");
    for (u32 second = 0; second < 6; ++second)
        player.net.Pass(1000);
    EXPECT_TRUE(player.Sees("Other districts"));
}

TEST(LateAnswers, WhoIsNotTakenToADistrictMayAskAgain) {
    for (const bool isRefused : {true, false}) {
        std::atomic<bool> travels = true;
        Player player(0, {.answer = [&](ServerLink& link, const u32* record) {
                          if (travels || link.Kind() != ServerKind::Game || record[0] != ASK_TRAVEL)
                              return false;
                          if (isRefused)
                              link.Send(MSG_PARTY_CANNOT_ENTER, u32(PARTY_NOT_NOW));
                          return true;
                      }});
        player.EntersWorld(SERVER_TOWN);
        travels = false;
        for (u32 i = 0; i < 2; ++i) {
            player.net.Forget();
            player.Clicks("district 1");
            player.Clicks("any district");
            player.Clicks("\"Yes\"");
            EXPECT_TRUE(player.HasSent("< 183 travel")) << isRefused << i << Drawn();
            for (u32 second = 0; second < 6 && !isRefused; ++second)
                player.net.Pass(1000);
        }
    }
}

TEST(LateAnswers, WhatIsChangedJustBeforeLoggingOutIsKept) {
    Player player;
    player.LogsIn();
    const u32 kept = 1 - (PrGetFlag(PrFlagInvertMouse) != 0);
    player.net.Do([=] { PrSetFlag(PrFlagInvertMouse, kept); });
    player.Clicks("\"Log out\"");
    ASSERT_TRUE(player.Sees("\"Account\""));
    player.LogsIn();
    player.net.Do([=] { EXPECT_EQ(PrGetFlag(PrFlagInvertMouse) != 0, kept != 0); });
}

TEST_F(Journey, AMapThatBeginsWhileThePlayerLeavesIsNotEntered) {
    EntersWorld();
    net.Do([=] {
        GcLeaveGameServer();
        GameWire(GameWire::Beside{}).Send(INSTANCE, SERVER_PLAYER, SERVER_TOWN, MS_OUTPOST, 1, 0, 0);
        EXPECT_EQ(MsCliGetMapId(), SERVER_MEADOW);
    });
}

TEST_F(Journey, AnObserverMayHavePlayedNowhereYet) {
    constexpr u32 observes = 1;
    net.Do([=] {
        GameWire(GameWire::Beside{}).Send(INSTANCE, SERVER_PLAYER, SERVER_MEADOW, MS_COMBAT, 0, 0, observes);
        EXPECT_TRUE(GuildMayTravel());
    });
}

}  // namespace

TEST_F(Journey, EachHourTellsOfTheTimePlayed) {
    constexpr u32 hourMs = 3'600'000;
    EntersWorld(SERVER_TOWN);
    UiContextGet().playStart -= hourMs;
    UiContextGet().lastNotice -= hourMs;
    net.Pass(301'000);
    EXPECT_TRUE(Sees("You have been playing for 1 hour")) << Drawn();
}

TEST(TimePlayed, DoesNotGoOnAtTheLogin) {
    constexpr u32 minuteMs = 60'000;
    Player player;
    player.LogsIn();
    player.Clicks("\"Log out\"");
    ASSERT_TRUE(player.Sees("\"Account\""));
    for (u32 minutes = 0; minutes < 60; minutes += 5)
        player.net.Pass(5 * minuteMs);
    player.LogsIn();
    player.Plays("Ada Practice");
    player.net.Pass(5 * minuteMs + 1000);
    EXPECT_FALSE(player.Sees("You have been playing"));
}
