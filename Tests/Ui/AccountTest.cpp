#include "Base/Platform/Pr.h"
#include "Practice/ServerItems.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/Vendor/VnFrame.h"
#include "Ui/Pregame/ActAccount.h"
#include "Ui/Pregame/ActPage.h"

TEST(AccountWindows, ItsWindowStandsInForTheCharactersAndLeadsBack) {
    Player player;
    player.LogIn();
    player.Click("Account\"");
    ASSERT_TRUE(player.WaitForText("our account"));
    player.SaveScreenshot("AccountEdit");
    player.Click("\"Cancel\"");
    EXPECT_TRUE(player.WaitForText("\"Ada Practice\""));
}

TEST(AccountWindows, ANewOneNeedsEveryPageComplete) {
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
    player.Click("\"Next\"");                     // no country yet
    player.Click("Choose a country");
    player.Click("Canada");
    player.SaveScreenshot("AccountAddress");
    player.Click("\"Next\"");
    ASSERT_TRUE(player.WaitForText("is your account name"));
    for (const char16_t* text : {u" ann@example.org ", u"ann@example.org", u"seven77", u"seven77"}) {
        player.Type(text);
        player.PressKey(EvtKeyTab);
    }
    player.SaveScreenshot("AccountEmail");
    player.Click("\"Back\"");
    EXPECT_TRUE(player.WaitForText("Where can we reach"));
    player.Click("\"Next\"");
    player.Click("\"Create\"");                   // blanks that were pasted do no harm
    EXPECT_TRUE(player.WaitForText("\"OK\"")) << "the answer";
}

TEST(AccountWindows, TheShortDescriptionsAreOfferedWithASample) {
    Player player;
    player.LogIn();
    player.net.Do([] { FrameCreate(0, FRAME_STYLE_WINDOW, 9, ActDlgConciseSkillTextOfferProc); });
    ASSERT_TRUE(player.WaitForText("Warm Hearth"));
    player.SaveScreenshot("AccountConcise");
    player.Click("Keep it short");
    EXPECT_TRUE(player.WaitUntil([] { return PrGetFlag(PrFlagConciseSkillText); }));
}

TEST(AccountWindows, WhatAnAccountHoldsIsListed) {
    Player player;
    player.LogIn();
    player.net.Do([] {
        FrameSetRect(FrameCreate(0, FRAME_STYLE_WINDOW, 9, ActEdContentProc), {192, 140}, {640, 480});
    });
    EXPECT_TRUE(player.WaitForText("Extra character slots: 2"));
    player.SaveScreenshot("AccountContent");
}

TEST(AccountWindows, TheNameOfAnAccountIsTypedAgainBeforeItIsSent) {
    Player player;
    player.EnterWorld(SERVER_TOWN);
    player.Receive(197, SERVER_MERCHANT);
    const u32 nothing = 0;
    player.Receive(132, 1, &nothing);
    player.Receive(198, VENDOR_ACCOUNT_NAME, u"");
    player.Click("Use this name");
    ASSERT_TRUE(player.WaitForText("to make it"));
    player.Type(u"Ada Practice");
    player.SaveScreenshot("AccountName");

    constexpr u32 state = 241, dead = 0x10;       // they ask for nothing, and may do so later
    player.Receive(state, SERVER_PLAYER_AGENT, dead);
    player.PressKey(EvtKeyEnter);
    player.Receive(state, SERVER_PLAYER_AGENT, 0);
    EXPECT_EQ(player.net.Log().find("<  84"), std::string::npos);
    player.Click("Use this name");
    ASSERT_TRUE(player.WaitForText("to make it"));
    player.Type(u"Ada Practice");
    player.PressKey(EvtKeyEnter);
    EXPECT_TRUE(player.WaitForLog("<  84                     0"));
}
