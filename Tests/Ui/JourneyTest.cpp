#include "Engine/Agent/AgApi.h"
#include "Game/Client/MsCli.h"
#include "Net/Conn/GcGame.h"
#include "Practice/World.h"
#include "Tests/Game/GameWire.h"
#include "Tests/Ui/Game/InWorld.h"
#include "Ui/Game/Guild/GuildPages.h"
#include "Ui/UiApi.h"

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

TEST_F(Journey, TheWayToASilentServerCanBeGivenUp) {
    constexpr u32 elsewhere = INADDR_LOOPBACK + 1;
    const int silent = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address = {.sin_family = AF_INET, .sin_port = htons(net.server.Port()), .sin_addr = {htonl(elsewhere)}};
    ASSERT_EQ(bind(silent, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    ASSERT_EQ(listen(silent, 8), 0);
    EntersWorld();
    TransfersTo(elsewhere);
    ASSERT_TRUE(Until([] { return !GmViewGetFrame(); }));
    Pass(3000);
    Clicks("\"Cancel\"");
    EXPECT_TRUE(Until([] { return UiApiGetScreenKind() == UI_SCREEN_CHARACTERS; })) << Screen() << Drawn();
    close(silent);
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
    Clicks("\"Other character\"");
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

TEST_F(Journey, ASecondMapTakesThePlaceOfTheFirst) {
    EntersWorld(SERVER_TOWN);
    net.Forget();
    Hears(LOAD_MAP, WORLD_MAP, 0.f, 0.f, 0, 64, 0);
    EXPECT_TRUE(HasSent("game < 141"));
    EXPECT_TRUE(Until([] { return GmViewGetFrame() && AgExists(SERVER_OWN_AGENT); })) << Drawn();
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
