#include "Game/Client/GuCli.h"
#include "Net/Conn/GuMsg.h"
#include "Tests/Ui/Game/ItemStage.h"
#include "Ui/Game/Vendor/VnFrame.h"
#include "Ui/UiContentFiles.h"

namespace {

class GuildWindowTest : public ItemStage {
protected:
    GuildWindowTest() { OpenWindow(GM_WINDOW_GUILD); }
};

TEST_F(GuildWindowTest, TabMovesFocusToNextName) {
    // Make the window large enough for both names.
    net.Do([] { FrameSetRect(GmViewGetWindow(GM_WINDOW_GUILD), {60, 150}, {440, 500}); });
    const Vec2 plus = FindText("\"+\"");
    net.Window().Click(plus.x - 60, plus.y);
    Type(u"Ida");
    PressKey(EvtKeyTab);
    Type(u"Hob");
    EXPECT_TRUE(IsDrawn("\"Ida\"") && IsDrawn("\"Hob\""));
}

TEST_F(GuildWindowTest, MessageCanBeEditedAgainBeforeServerAnswers) {
    const std::string highlight = StrFormat("@%u", UI_FILE_EDIT_FOCUS);
    Click("\"News\"");
    Click("are lit.");
    net.AdvanceTime(100);
    EXPECT_FALSE(IsDrawn(highlight)) << "the message can't be edited yet";
    Click("\"Edit\"");
    EXPECT_TRUE(WaitForText(highlight));
    Hold(GAME);
    Type(u" Hush!");
    PressKey(EvtKeyEnter);
    Click("\"Edit\"");
    Type(u" Quiet!");
    PressKey(EvtKeyEnter);
    Restore();
    EXPECT_TRUE(WaitForLog("lit. Hush! Quiet!"));
}

TEST_F(GuildWindowTest, InvitationIsDeclinedOnceDespiteSlowServer) {
    constexpr u8 key[16] = {2};
    constexpr u32 minutes = 0, date = 45'100;
    Receive(MSG_NO_GUILD);
    Receive(MSG_GUILD_INVITATION, key, u"Mill Wardens", u"Mill", u"Ida Corrin", minutes, date,
            GUILD_INVITE_MEMBER);
    Hold(GAME);
    Click("\"Decline\"");
    net.AdvanceTime(6'000);
    Click("\"Decline\"");
    Restore();
    EXPECT_EQ(TakeSent(GuMsgSendDecline.MsgCode), "1, <16 bytes>, 2");
}

TEST_F(GuildWindowTest, ClickOnExpiredInvitationDoesNotDeclineNextOne) {
    constexpr u8 keys[][16] = {{2}, {3}};
    Receive(MSG_NO_GUILD);
    for (const auto& key : keys)
        Receive(MSG_GUILD_INVITATION, key, u"Mill Wardens", u"Mill", u"Ida Corrin", 0, 45'100,
                GUILD_INVITE_MEMBER);
    net.AdvanceTime(1000);
    Receive(MSG_GUILD_INVITATION_ENDED, keys[0], GUILD_INVITE_MEMBER);
    Click("\"Decline\"");
    RunOnServer([](ServerLink&) {});
    EXPECT_EQ(TakeSent(GuMsgSendDecline.MsgCode), "");
}

// The guild can't buy a service that it already has.
TEST_F(GuildWindowTest, HallServiceIsBoughtOnce) {
    constexpr u32 allServices = ~0u, onlyRuneDealer = 1 << 2, gold = 100'000, refusal = 2;
    const auto hire = [&](const std::string& service) {
        Click(service);
        Click("\"Hire\"");
        return TakeSent(REQUEST_BUY_HALL_SERVICE);
    };
    Receive(MSG_GOLD_GAINED, OWN, gold);
    Receive(MSG_OFFER_VENDOR, SERVER_WARDEN);
    Receive(MSG_OFFER_TWO_VALUES, VENDOR_GUILD_SERVICE, allServices, onlyRuneDealer);
    EXPECT_EQ(hire("\"Rune dealer\""), "");
    EXPECT_EQ(hire("\"Storekeeper\""), "10000, 1, []");
    Receive(MSG_DEAL_FAILED, VENDOR_GUILD_SERVICE, refusal);
    PressKey(EvtKeyEscape);                         // closes the message
    EXPECT_EQ(hire("\"Storekeeper\""), "10000, 1, []");
    Receive(MSG_DEAL_DONE, VENDOR_GUILD_SERVICE);
    EXPECT_TRUE(WaitForText("New in your hall: Storekeeper."));
    EXPECT_EQ(hire("\"Storekeeper\""), "");
}

}  // namespace
