#include "Base/Platform/Pr.h"
#include "Practice/ServerItems.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/Vendor/VnFrame.h"
#include "Ui/Pregame/ActAccount.h"
#include "Ui/Pregame/ActPage.h"

TEST(AccountWindows, ItsWindowStandsInForTheCharactersAndLeadsBack) {
    Player player;
    player.LogsIn();
    player.Clicks("Account\"");
    ASSERT_TRUE(player.Sees("our account"));
    player.Picture("AccountEdit");
    player.Clicks("\"Cancel\"");
    EXPECT_TRUE(player.Sees("\"Ada Practice\""));
}

TEST(AccountWindows, ANewOneNeedsEveryPageComplete) {
    Player player;
    player.Clicks("Create an account");
    player.Clicks("make a new account");
    player.Picture("AccountWelcome");
    player.Clicks("\"Next\"");
    ASSERT_TRUE(player.Sees("Where can we reach"));
    for (const char16_t* text : {u"Ann", u"Smith", u"", u"", u"Leeds", u"LS1"}) {
        player.Types(text);
        player.Presses(EvtKeyTab);
    }
    player.Clicks("\"Next\"");                    // no country yet
    player.Clicks("Choose a country");
    player.Clicks("Canada");
    player.Picture("AccountAddress");
    player.Clicks("\"Next\"");
    ASSERT_TRUE(player.Sees("is your account name"));
    for (const char16_t* text : {u" ann@example.org ", u"ann@example.org", u"seven77", u"seven77"}) {
        player.Types(text);
        player.Presses(EvtKeyTab);
    }
    player.Picture("AccountEmail");
    player.Clicks("\"Back\"");
    EXPECT_TRUE(player.Sees("Where can we reach"));
    player.Clicks("\"Next\"");
    player.Clicks("\"Create\"");                  // blanks that were pasted do no harm
    EXPECT_TRUE(player.Sees("\"OK\"")) << "the answer";
}

TEST(AccountWindows, TheShortDescriptionsAreOfferedWithASample) {
    Player player;
    player.LogsIn();
    player.net.Do([] { FrameCreate(0, FRAME_STYLE_WINDOW, 9, ActDlgConciseSkillTextOfferProc); });
    ASSERT_TRUE(player.Sees("Warm Hearth"));
    player.Picture("AccountConcise");
    player.Clicks("Keep it short");
    EXPECT_TRUE(player.Until([] { return PrGetFlag(PrFlagConciseSkillText); }));
}

TEST(AccountWindows, WhatAnAccountHoldsIsListed) {
    Player player;
    player.LogsIn();
    player.net.Do([] {
        FrameSetRect(FrameCreate(0, FRAME_STYLE_WINDOW, 9, ActEdContentProc), {192, 140}, {640, 480});
    });
    EXPECT_TRUE(player.Sees("Extra character slots: 2"));
    player.Picture("AccountContent");
}

TEST(AccountWindows, TheNameOfAnAccountIsTypedAgainBeforeItIsSent) {
    Player player;
    player.EntersWorld(SERVER_TOWN);
    player.Hears(197, SERVER_MERCHANT);
    const u32 nothing = 0;
    player.Hears(132, 1, &nothing);
    player.Hears(198, VENDOR_ACCOUNT_NAME, u"");
    player.Clicks("Use this name");
    ASSERT_TRUE(player.Sees("to make it"));
    player.Types(u"Ada Practice");
    player.Picture("AccountName");

    constexpr u32 state = 241, dead = 0x10;       // they ask for nothing, and may do so later
    player.Hears(state, SERVER_OWN_AGENT, dead);
    player.Presses(EvtKeyEnter);
    player.Hears(state, SERVER_OWN_AGENT, 0);
    EXPECT_EQ(player.net.Log().find("<  84"), std::string::npos);
    player.Clicks("Use this name");
    ASSERT_TRUE(player.Sees("to make it"));
    player.Types(u"Ada Practice");
    player.Presses(EvtKeyEnter);
    EXPECT_TRUE(player.HasSent("<  84                     0"));
}
