#include "Tests/Ui/Game/ItemStage.h"

namespace {

class Guild : public ItemStage {
protected:
    Guild() { Open(GM_WINDOW_GUILD); }
};

TEST_F(Guild, TabLeadsFromOneNameToTheNext) {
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

}  // namespace
