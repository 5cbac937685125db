#include "Base/Platform/Pr.h"
#include "Tests/Ui/Player.h"
#include "Ui/Pregame/ActAccount.h"
#include "Ui/UiApi.h"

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
    ASSERT_TRUE(player.Sees("\"Password"));
    player.net.Do([] { FrameCreate(0, FRAME_STYLE_WINDOW, 9, ActCreateProc); });
    player.Clicks("make a new account");
    player.Picture("AccountWelcome");
    player.Clicks("\"Next\"");
    ASSERT_TRUE(player.Sees("Where can we reach"));
    player.Types(u"Ann");
    player.Picture("AccountAddress");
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
