#include "Base/Platform/Pr.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/ServerItems.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/Vendor/VnFrame.h"
#include "Ui/Pregame/ActAccount.h"
#include "Ui/Pregame/ActPage.h"

TEST(AccountWindows, CancellingReturnsToCharacters) {
    Player player;
    player.LogIn();
    player.Click("Account\"");
    ASSERT_TRUE(player.WaitForText("our account"));
    player.SaveScreenshot("AccountEdit");
    player.Click("\"Cancel\"");
    EXPECT_TRUE(player.WaitForText("\"Ada Practice\""));
}

TEST(AccountWindows, CreationRequiresEveryPageToBeComplete) {
    Player player;
    player.Click("Create an account");
    player.Click("make a new account");
    player.SaveScreenshot("AccountWelcome");
    player.Click("\"Next\"");
    ASSERT_TRUE(player.WaitForText("Where can we reach"));
    for (const char16_t* text : {u"Ann", u"Smith", u"", u"", u"Leeds", u"LS1"}) {
        player.Type(text);
        player.PressKey(EvtKeyTab);
    }
    player.Click("\"Next\"");                     // no country is selected yet
    player.Click("Choose a country");
    player.Click("Canada");
    player.SaveScreenshot("AccountAddress");
    player.Click("\"Next\"");
    ASSERT_TRUE(player.WaitForText("is your account name"));
    for (const char16_t* text : {u" ann@example.org ", u"ann@example.org", u"seven77"}) {
        player.Type(text);
        player.PressKey(EvtKeyTab);
    }
    player.Type(u"seven7");
    player.PressKey(EvtKeyEnter);                 // the passwords differ
    player.Type(u"7");
    player.SaveScreenshot("AccountEmail");
    player.Click("\"Back\"");
    EXPECT_TRUE(player.WaitForText("Where can we reach"));
    player.Click("\"Next\"");
    player.Click("\"Create\"");                   // spaces around the pasted address are ignored
    EXPECT_TRUE(player.WaitForText("\"OK\"")) << "the server has not answered";
}

TEST(AccountWindows, ConciseSkillDescriptionsAreOfferedWithExample) {
    Player player;
    player.LogIn();
    player.net.Do([] {
        PrSetFlag(PrFlagConciseSkillText, false);
        FrameCreate(0, FRAME_STYLE_WINDOW, 9, ActDlgConciseSkillTextOfferProc);
    });
    ASSERT_TRUE(player.WaitForText("Warm Hearth"));
    player.SaveScreenshot("AccountConcise");
    player.Click("Keep it short");
    EXPECT_TRUE(player.WaitUntil([] { return PrGetFlag(PrFlagConciseSkillText); }));
}

TEST(AccountWindows, ContentPageListsPurchases) {
    Player player;
    player.LogIn();
    player.net.Do([] {
        FrameSetRect(FrameCreate(0, FRAME_STYLE_WINDOW, 9, ActEdContentProc), {192, 140}, {640, 480});
    });
    EXPECT_TRUE(player.WaitForText("Extra character slots: 2"));
    player.SaveScreenshot("AccountContent");
}

TEST(AccountWindows, DeadCharacterCannotSetAccountName) {
    Player player;
    player.EnterWorld(SERVER_TOWN);
    player.Receive(MSG_OFFER_VENDOR, SERVER_MERCHANT);
    const u32 nothing = 0;
    player.Receive(MSG_FIRST_LIST, 1, &nothing);
    player.Receive(MSG_OFFER_ITEMS, VENDOR_ACCOUNT_NAME, u"");
    player.Click("Use this name");
    ASSERT_TRUE(player.WaitForText("to make it"));
    player.Type(u"Ada Practice");
    player.SaveScreenshot("AccountName");

    constexpr u32 dead = 0x10;                    // a dead character can't use the vendor
    player.Receive(MSG_AGENT_STATE, SERVER_PLAYER_AGENT, dead);
    player.PressKey(EvtKeyEnter);
    player.Receive(MSG_AGENT_STATE, SERVER_PLAYER_AGENT, 0);
    EXPECT_EQ(player.CountSent(REQUEST_NAME_ACCOUNT), 0u);
    player.Click("Use this name");
    ASSERT_TRUE(player.WaitForText("to make it"));
    player.Type(u"Ada Practice");
    player.PressKey(EvtKeyEnter);
    EXPECT_TRUE(player.WaitUntilSent(REQUEST_NAME_ACCOUNT));
}
