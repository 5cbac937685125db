#include "Game/Client/GuCli.h"
#include "Tests/Game/Client/ClientStage.h"

using GuildClient = ClientStage;

TEST_F(GuildClient, ARefusedMessageGivesWayToTheOldOne) {
    constexpr u32 transaction = 0;
    Watch(UI_MSG_GUILD_MOTD, "message");
    Wire().Send(MSG_OWN_RANK, GUILD_RANK_OFFICER);
    Wire().Send(MSG_GUILD_MESSAGE, u"Old", u"Maud Ferrow");
    GuCliRequestSetMotd(u"New", transaction);
    Heard();
    EXPECT_EQ(Send(MSG_GUILD_ANSWER, transaction + 1, GUILD_RANK_TOO_LOW), "") << "to another request";
    EXPECT_EQ(GuCliGetMotd(), u"New");
    EXPECT_EQ(Send(MSG_GUILD_ANSWER, transaction, GUILD_RANK_TOO_LOW), "message");
    EXPECT_EQ(GuCliGetMotd(), u"Old");
}
