#include "Engine/Agent/AgApi.h"
#include "Game/Client/ChCliContext.h"
#include "Game/Client/ChCliMove.h"
#include "Net/Conn/CommMsg.h"
#include "Net/Conn/MsMsg.h"
#include "Tests/Net/Conn/NetStage.h"

#include <arpa/inet.h>

// The player's character on the practice map: what it is told to do, the server hears and confirms.

TEST(PracticeWorld, TheCharacterEntersActsAndWalks) {
    const HostAddress here = {AF_INET, 0, htonl(INADDR_LOOPBACK), {}};
    NetStage net;
    net.LogIn();
    EXPECT_EQ(net.WaitForResult<GcLoginResult>(GcEventLogin).result, 0u);
    const auto until = [&net](auto test) {
        return net.WaitUntil([&] {
            bool isSo = false;
            net.Do([&] { isSo = test(); });
            return isSo;
        });
    };
    net.Do([&] {
        AgSetMapBounds({-3072, -3072, 3072, 3072});
        GcConnectGameServer(1, 2, here, 3, 4, 5);
    });
    EXPECT_EQ(net.WaitForResult<GcGameServerResult>(GcEventGameServer).result, 0u);
    net.Do([] { MsMsgSendMapLoads(); });
    ASSERT_TRUE(until([] { return CharacterObject::Own() != nullptr; }));
    net.Do([] {
        const u32 own = CharCliGetOwnAgentId();
        EXPECT_STREQ(StrToUtf8(CharCliGetPlayerPlainName(1)).c_str(), "Ada Practice");
        EXPECT_EQ(CharCliGetAgentLevel(own), 20u);
        CharCliUseSkill(own, 0, 0, false);
        EXPECT_TRUE(CharCliSkillbarIsSlotPending(own, 0));
        CharCliWalkTo({100, 0, 0});
        CommMsgSendChat(u"!Hello [all]", 0);
    });
    EXPECT_TRUE(until([] { return CharCliSkillbarIsSlotActive(1, 0); }));
    EXPECT_TRUE(until([] { return !CharCliSkillbarIsSlotPending(1, 0); }));
    EXPECT_TRUE(until([] { return AgGetPosition(1).x > 99; }));
    EXPECT_TRUE(until([] { return CharCliSkillbarGetRecharge(1, 0) != 0; }));
    EXPECT_NE(net.Log().find("Hello \\[all\\]"), std::string::npos);
}
