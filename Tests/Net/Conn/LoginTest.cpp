#include "Net/Conn/GcAccount.h"
#include "Net/Conn/GcGame.h"
#include "Net/Conn/GcPortal.h"
#include "Net/Conn/GcRequests.h"
#include "Tests/Net/Conn/NetStage.h"

namespace {

void LogIn(NetStage& net, const char16_t* account) {
    net.Do([=] { GcLoginPortal(account, u"secret password", nullptr, u""); });
}

}  // namespace

TEST(Login, FromTheNameLookUpToTheGameServer) {
    NetStage net;
    LogIn(net, u"ann@practice");
    const auto login = net.AwaitResult<GcLoginResult>(GcEventLogin);
    EXPECT_EQ(login.result, 0u);
    EXPECT_EQ(std::u16string(login.accountName), u"ann@practice");
    EXPECT_EQ(login.licence, 17u);
    EXPECT_EQ(net.AwaitResult<u32>(GcEventLoggedIn), 1u);
    GcCharacterRecord character;
    net.Do([&] {
        EXPECT_TRUE(GcGetCharacter(0, &character));
        EXPECT_FALSE(GcGetCharacter(1, &character));
        GcGetCharacterByName(nullptr, &character);
        GcPlayCharacter(character.name);
    });
    EXPECT_EQ(std::u16string(character.name), u"Ada Practice");

    const auto played = net.AwaitResult<GcPlayResult>(GcEventCharacterPlayed);
    EXPECT_EQ(played.result, 0u);
    net.Do([&] { GcEnterMapWith(1, 796, 0, GcRegionCurrent, played.name, played.gameToken, {}, 0); });
    const auto map = net.AwaitResult<GcEnterMapResult>(GcEventEnterMap);
    EXPECT_EQ(map.result, 0u);
    net.Do([&] { GcConnectGameServer(map.a, map.b, map.address, map.c, map.d, map.e); });
    EXPECT_EQ(net.AwaitResult<GcGameServerResult>(GcEventGameServer).result, 0u);
    puts(net.Log().c_str());
}
