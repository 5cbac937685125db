#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliObject.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCli.h"
#include "Item/ItCli.h"
#include "Host/HostThread.h"
#include "Practice/ContentArchive.h"
#include "Practice/ServerCodes.h"
#include "Practice/ServerFight.h"
#include "Practice/ServerHero.h"
#include "Practice/World.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmView.h"

#include <filesystem>

// What a newcomer does first. The pictures are for a person to look at.
TEST(Play, FromANewCharacterToTheEndOfTheQuest) {
    Player player;
    player.LogsIn(u"new@practice");
    for (const char* title :
         {"where to begin", "a profession", "a sex", "your looks", "height and colours", "a name"}) {
        player.Clicks("\"Next\"");
        ASSERT_TRUE(player.Sees(title)) << player.net.Log();
    }
    player.Types(u"Wren Ashby");
    player.Presses(EvtKeyEnter);
    ASSERT_TRUE(player.Until([] { return GmViewGetFrame() && AgExists(SERVER_OWN_AGENT); })) << player.net.Log();
    player.Picture("PlayBegin");

    const auto talks = [&] { player.net.Do([] { CharCliSendAgentAction2(SERVER_WARDEN, false); }); };
    talks();
    player.Clicks("What about the wisp?");
    ASSERT_TRUE(player.Sees("I will see to it."));
    player.Picture("PlayOffer");
    player.Clicks("I will see to it.");
    EXPECT_TRUE(player.Sees("New quest: The Restless Wisp"));

    const auto has = [&](u32 counter, u32 least) {
        return player.Until([=] { return CharCliGetCounter(counter) >= least; });
    };
    player.net.Do([] {
        AgentViewSelect(SERVER_FOE);
        CharCliSendAgentAction(SERVER_FOE, false);
    });
    EXPECT_TRUE(player.Until([] { return AgentViewGetHealthBar(SERVER_OWN_AGENT).fraction < 1; })) << "it strikes back";
    player.Picture("PlayFight");
    EXPECT_TRUE(has(COUNTER_EXPERIENCE, 2260)) << "it has fallen";
    player.Picture("PlayLoot");
    for (u32 found = 0; found < 2; ++found) {
        u32 item = 0;
        ASSERT_TRUE(player.Until([&] { return item = AgentViewTargetNearest(AV_KIND_ITEM); }));
        player.net.Do([=] { CharCliSendAgentAction3(item, false); });
        EXPECT_TRUE(player.Until([=] { return !AgExists(item); }));
    }
    EXPECT_TRUE(player.Until([] { return ItCliGetGoldCharacter() == 1270 && ItCliGetBagItems(0)[7]; }));

    talks();
    player.Clicks("Take the reward");
    EXPECT_TRUE(player.Sees("You receive 500 experience and 200 gold"));
    player.Picture("PlayReward");
    EXPECT_TRUE(has(COUNTER_EXPERIENCE, 2760));
}

TEST(Play, WhoFallsComesBack) {
    Player player;
    player.EntersWorld();
    player.AtGameServer([](ServerLink& link) {
        link.visit.health = 0.05f;
        ServerHurtFoe(link, 0.1f);
        ServerApproach(link, SERVER_FOE, [] {});
    });
    EXPECT_TRUE(player.Until([] { return !CharacterObject::Own(); })) << "it has killed the player";
    player.Picture("PlayDead");
    EXPECT_TRUE(player.Until([] { return CharacterObject::Own() && AgGetPosition2d(SERVER_OWN_AGENT) == Vec2(); }));
}

TEST(Play, AMissionIsWonWithAHeroAlong) {
    Player player;
    player.EntersWorld(SERVER_CAMP);
    player.net.Do([] { CharCliRequestHeroAdd(2); });
    ASSERT_TRUE(player.Until([] { return !PyCliGetHeroes(PARTY_OWN).empty(); }));
    player.Picture("PlayCamp");
    player.Clicks("\"Begin the mission\"");
    ASSERT_TRUE(player.Until([] { return MsCliGetInstanceType() == MS_COMBAT && AgExists(SERVER_HERO); }));

    player.net.Do([] {
        GmViewOpenWindow(GM_WINDOW_QUESTS);
        CharCliSendAgentAction(SERVER_FOE, false);
    });
    player.Clicks("Goals of the mission");
    EXPECT_TRUE(player.Sees("Quiet the wisp, too"));
    player.Picture("PlayMission");
    player.AtGameServer([](ServerLink& link) { link.visit.from = link.visit.to = {-200, -2000}; });
    ASSERT_TRUE(player.Sees("You receive 800 experience"));
    EXPECT_TRUE(player.Sees("skill point."));
    player.Picture("PlayWon");
    EXPECT_TRUE(player.Until([] { return MsCliGetInstanceType() == MS_OUTPOST; }));
}

// The server walks round houses, too: otherwise whoever runs against one comes out behind it.
TEST(Play, HousesAreInTheWay) {
    std::u16string content =
        std::filesystem::read_symlink("/proc/self/exe").replace_filename("Practice.dat").u16string();
    std::ranges::replace(content, u'/', u'\\');
    Player player(0, {.maps = ContentReadMaps(content.c_str())});
    player.EntersWorld();
    const auto place = [&] {                        // as the server has it
        Vec2 at;
        player.AtGameServer([&](ServerLink& link) { at = ServerGetPlayerPlace(link.visit); });
        return at;
    };
    for (const Vec2& hut : WORLD_HUTS) {
        const Vec2 start = hut + Vec2{20, -250};
        player.AtGameServer([&](ServerLink& link) {
            link.visit.from = link.visit.to = start;
            link.Send(MSG_AGENT_PLACE, SERVER_OWN_AGENT, start.x, start.y, 0);
        });
        bool wasBeside = false;
        player.net.Window().KeyDown('W');           // to the north
        using Clock = std::chrono::steady_clock;
        auto before = Clock::now();                 // the server walks in real time
        for (f32 passed = 0; passed < 3;) {
            HostSleep(40);
            const auto time = Clock::now();
            const f32 seconds = std::chrono::duration<f32>(time - std::exchange(before, time)).count();
            player.net.Pass(u32(seconds * 1000));
            passed += seconds;
            const Vec2 from = place() - hut;
            EXPECT_GT(Vec2Length(from), 70) << "he is inside";
            wasBeside |= std::fabs(from.y) < 70;
        }
        player.net.Window().KeyUp('W');
        player.net.Pass(100);
        EXPECT_TRUE(wasBeside);
        EXPECT_GT(place().y, hut.y) << "he has come past it";
    }
}
