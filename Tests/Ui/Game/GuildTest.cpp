#include "Game/Client/GuCli.h"
#include "Net/Conn/GuMsg.h"
#include "Tests/Ui/Game/ItemStage.h"

namespace {

class Guild : public ItemStage {
protected:
    Guild() { Open(GM_WINDOW_GUILD); }
};

TEST_F(Guild, TabLeadsFromOneNameToTheNext) {
    player.net.Do([] { FrameSetRect(GmViewGetWindow(GM_WINDOW_GUILD), {60, 150}, {440, 500}); });  // to see both
    const Vec2 plus = player.Finds("\"+\"");
    player.net.Window().Click(plus.x - 60, plus.y);
    player.Types(u"Ida");
    player.Presses(EvtKeyTab);
    player.Types(u"Hob");
    EXPECT_TRUE(Draws("\"Ida\"") && Draws("\"Hob\""));
}

TEST_F(Guild, TheMessageIsEditedAgainBeforeTheAnswer) {
    player.Clicks("\"News\"");
    player.Clicks("\"Edit\"");
    line.Hold(Relay::GAME);
    player.Types(u" Hush!");
    player.Presses(EvtKeyEnter);
    player.Clicks("\"Edit\"");
    player.Types(u" Quiet!");
    player.Presses(EvtKeyEnter);
    line.Mend();
    EXPECT_TRUE(player.HasSent("lit. Hush! Quiet!"));
}

TEST_F(Guild, AnInvitationIsAnsweredOnceHoweverSlowTheServerIs) {
    constexpr u8 key[16] = {2};
    constexpr u32 minutes = 0, date = 45'100;
    player.Hears(MSG_NO_GUILD);
    player.Hears(MSG_GUILD_INVITATION, key, u"Mill Wardens", u"Mill", u"Ida Corrin", minutes, date,
                 GUILD_INVITE_MEMBER);
    line.Hold(Relay::GAME);
    player.Clicks("\"Decline\"");
    player.net.Pass(6'000);
    player.Clicks("\"Decline\"");
    line.Mend();
    EXPECT_EQ(Sent(GuMsgSendDecline.MsgCode), "1, <16 bytes>, 2");
}

TEST_F(Guild, AnInvitationThatEndsUnderThePressLeavesTheNextOneAlone) {
    constexpr u8 keys[][16] = {{2}, {3}};
    player.Hears(MSG_NO_GUILD);
    for (const auto& key : keys)
        player.Hears(MSG_GUILD_INVITATION, key, u"Mill Wardens", u"Mill", u"Ida Corrin", 0, 45'100,
                     GUILD_INVITE_MEMBER);
    player.net.Pass(1000);
    player.Hears(MSG_INVITATION_ENDS, keys[0], GUILD_INVITE_MEMBER);
    player.Clicks("\"Decline\"");
    player.AtGameServer([](ServerLink&) {});
    EXPECT_EQ(Sent(GuMsgSendDecline.MsgCode), "");
}

}  // namespace
