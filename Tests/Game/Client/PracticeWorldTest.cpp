#include "Engine/Agent/AgApi.h"
#include "Game/Client/ChCliContext.h"
#include "Game/Client/ChCliMove.h"
#include "Net/Conn/CommMsg.h"
#include "Net/Conn/MsMsg.h"
#include "Practice/ServerAgents.h"
#include "Tests/Net/Conn/NetStage.h"

#include <arpa/inet.h>

// Tests the player's character on the practice map: the server receives its requests and confirms them.

TEST(PracticeWorld, CharacterCanEnterUseSkillsAndWalk) {
    const HostAddress localhost = {AF_INET, 0, htonl(INADDR_LOOPBACK), {}};
    NetStage net;
    net.LogIn();
    EXPECT_EQ(net.WaitForResult(GcEventLogin).result, 0u);
    const auto waitUntil = [&net](auto condition) {
        return net.WaitUntil([&] {
            bool isTrue = false;
            net.Do([&] { isTrue = condition(); });
            return isTrue;
        });
    };
    net.Do([&] {
        AgSetMapBounds({-3072, -3072, 3072, 3072});
        GcConnectGameServer(1, 2, localhost, 3, 4, 5);
    });
    EXPECT_EQ(net.WaitForResult(GcEventGameServer).result, 0u);
    net.Do([] { MsMsgSendMapLoaded(); });
    ASSERT_TRUE(waitUntil([] { return CharacterObject::Own() != nullptr; }));
    net.Do([] {
        const u32 ownAgent = CharCliGetOwnAgentId();
        EXPECT_STREQ(StrToUtf8(CharCliGetPlayerPlainName(SERVER_PLAYER)).c_str(), "Ada Practice");
        EXPECT_EQ(CharCliGetAgentLevel(ownAgent), 20u);
        CharCliUseSkill(ownAgent, 0, 0, false);
        EXPECT_TRUE(CharCliSkillbarIsSlotPending(ownAgent, 0));
        CommMsgSendChat(u"!Hello [all]", 0);
    });
    EXPECT_TRUE(waitUntil([] { return CharCliSkillbarIsSlotActive(SERVER_PLAYER_AGENT, 0); }));
    EXPECT_TRUE(waitUntil([] { return !CharCliSkillbarIsSlotPending(SERVER_PLAYER_AGENT, 0); }));
    EXPECT_TRUE(waitUntil([] { return CharCliSkillbarGetRecharge(SERVER_PLAYER_AGENT, 0) != 0; }));
    net.Do([] { CharCliWalkTo({100, 0, 0}); });
    EXPECT_TRUE(waitUntil([] { return AgGetPosition(SERVER_PLAYER_AGENT).x > 99; }));
    EXPECT_NE(net.Log().find("Hello \\[all\\]"), std::string::npos);
}
