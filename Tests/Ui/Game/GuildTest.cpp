#include "Game/Client/GuCli.h"
#include "Net/Conn/GuMsg.h"
#include "Tests/Ui/Game/ItemStage.h"

namespace {

class GuildWindowTest : public ItemStage {
protected:
    GuildWindowTest() { Open(GM_WINDOW_GUILD); }
};

TEST_F(GuildWindowTest, TabMovesFocusToNextName) {
    // Make the window large enough for both names.
    player.net.Do([] { FrameSetRect(GmViewGetWindow(GM_WINDOW_GUILD), {60, 150}, {440, 500}); });
    const Vec2 plus = player.FindText("\"+\"");
    player.net.Window().Click(plus.x - 60, plus.y);
    player.Type(u"Ida");
    player.PressKey(EvtKeyTab);
    player.Type(u"Hob");
    EXPECT_TRUE(IsDrawn("\"Ida\"") && IsDrawn("\"Hob\""));
}

TEST_F(GuildWindowTest, MessageCanBeEditedAgainBeforeServerAnswers) {
    player.Click("\"News\"");
    player.Click("\"Edit\"");
    line.Hold(Relay::GAME);
    player.Type(u" Hush!");
    player.PressKey(EvtKeyEnter);
    player.Click("\"Edit\"");
    player.Type(u" Quiet!");
    player.PressKey(EvtKeyEnter);
    line.Restore();
    EXPECT_TRUE(player.WaitForLog("lit. Hush! Quiet!"));
}

TEST_F(GuildWindowTest, InvitationIsDeclinedOnceDespiteSlowServer) {
    constexpr u8 key[16] = {2};
    constexpr u32 minutes = 0, date = 45'100;
    player.Receive(MSG_NO_GUILD);
    player.Receive(MSG_GUILD_INVITATION, key, u"Mill Wardens", u"Mill", u"Ida Corrin", minutes, date,
                   GUILD_INVITE_MEMBER);
    line.Hold(Relay::GAME);
    player.Click("\"Decline\"");
    player.net.AdvanceTime(6'000);
    player.Click("\"Decline\"");
    line.Restore();
    EXPECT_EQ(TakeSent(GuMsgSendDecline.MsgCode), "1, <16 bytes>, 2");
}

TEST_F(GuildWindowTest, ClickOnExpiredInvitationDoesNotDeclineNextOne) {
    constexpr u8 keys[][16] = {{2}, {3}};
    player.Receive(MSG_NO_GUILD);
    for (const auto& key : keys)
        player.Receive(MSG_GUILD_INVITATION, key, u"Mill Wardens", u"Mill", u"Ida Corrin", 0, 45'100,
                       GUILD_INVITE_MEMBER);
    player.net.AdvanceTime(1000);
    player.Receive(MSG_GUILD_INVITATION_ENDED, keys[0], GUILD_INVITE_MEMBER);
    player.Click("\"Decline\"");
    player.RunOnServer([](ServerLink&) {});
    EXPECT_EQ(TakeSent(GuMsgSendDecline.MsgCode), "");
}

}  // namespace
