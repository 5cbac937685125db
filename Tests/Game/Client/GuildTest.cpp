/*
 * Sets a new message of the day as an officer and checks that it shows at once, that an answer
 * with another transaction number leaves it alone, and that a refusal restores the old text.
 */
#include "Game/Client/GuCli.h"
#include "Tests/Game/Client/ClientTest.h"

using GuildClient = ClientTest;

TEST_F(GuildClient, RefusedMessageOfTheDayIsReverted) {
    constexpr u32 transaction = 0;
    RecordEvent(UI_MSG_GUILD_MOTD, "motd");
    GetServer().Send(MSG_OWN_GUILD_RANK, GUILD_RANK_OFFICER);
    GetServer().Send(MSG_GUILD_MESSAGE, u"Old", u"Maud Ferrow");
    GuCliRequestSetMotd(u"New", transaction);
    // Drops the events of the setup, so that the next ones come from the answers.
    TakeEvents();
    EXPECT_EQ(Send(MSG_GUILD_RESULT, transaction + 1, GUILD_RANK_TOO_LOW), "") << "the answer is for another request";
    EXPECT_EQ(GuCliGetMotd(), u"New");
    EXPECT_EQ(Send(MSG_GUILD_RESULT, transaction, GUILD_RANK_TOO_LOW), "motd");
    EXPECT_EQ(GuCliGetMotd(), u"Old");
}
