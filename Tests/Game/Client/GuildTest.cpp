#include "Game/Client/GuCli.h"
#include "Tests/Game/Client/ClientStage.h"

using GuildClient = ClientStage;

TEST_F(GuildClient, ARefusedMessageGivesWayToTheOldOne) {
    constexpr u32 transaction = 0;
    Watch(UI_MSG_GUILD_MOTD, "message");
    GetServer().Send(MSG_OWN_RANK, GUILD_RANK_OFFICER);
    GetServer().Send(MSG_GUILD_MOTD, u"Old", u"Maud Ferrow");
    GuCliRequestSetMotd(u"New", transaction);
    TakeEvents();
    EXPECT_EQ(Send(MSG_GUILD_RESULT, transaction + 1, GUILD_RANK_TOO_LOW), "") << "to another request";
    EXPECT_EQ(GuCliGetMotd(), u"New");
    EXPECT_EQ(Send(MSG_GUILD_RESULT, transaction, GUILD_RANK_TOO_LOW), "message");
    EXPECT_EQ(GuCliGetMotd(), u"Old");
}
