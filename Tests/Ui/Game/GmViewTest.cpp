#include "Engine/Agent/AgApi.h"
#include "Tests/Ui/Player.h"
#include "Ui/Game/GmView.h"
#include "Ui/UiApi.h"

TEST(GameView, Look) {
    Player player;
    player.EntersWorld();
    EXPECT_EQ(player.Screen(), UI_SCREEN_GAME);
    player.Picture("World");
}
