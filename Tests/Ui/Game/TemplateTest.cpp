#include "Game/Client/AcctCliTemplate.h"
#include "Game/Client/ChCliAttrib.h"
#include "Tests/Ui/Game/SkillPlayer.h"
#include "Ui/Game/Template/Templates.h"

namespace {

constexpr u32 OWN = SkillPlayer::OWN;

struct Templates : testing::Test {
    template <typename Record>
    void Open(u32 event, const Record& record) {
        player.net.Do([&] { FrameBroadcastMessage(event, &record); });
        player.Settles();
    }
    SkillPlayer player{SERVER_TOWN};
};

}  // namespace

TEST_F(Templates, ABuildIsSavedLoadedRenamedAndDeleted) {
    constexpr u32 brawn = 17;
    const SkillPlayer::Bar saved = player.Skills();
    player.net.Do([] { CharCliAttribRaise(OWN, brawn); });
    Open(UI_MSG_TEMPLATE_SAVE_OPEN, TemplateSaveMsg{TEMPLATE_SKILLS, OWN});
    EXPECT_TRUE(player.Sees("/Templates/Skills/"));
    player.Types(u"First");
    player.Chooses("\"Save\"");
    EXPECT_TRUE(player.HasOpen(GM_WINDOW_TEMPLATE_SAVE_SKILL, false));

    player.SwapsSlots(0, 7);
    player.net.Do([] { CharCliAttribLower(OWN, brawn); });
    ASSERT_NE(player.Skills(), saved);
    Open(UI_MSG_TEMPLATE_LOAD_OPEN, TemplateLoadMsg{TEMPLATE_SKILLS, OWN});
    player.Chooses("\"First\"");
    player.Picture("TemplateLoad");
    player.Chooses("\"Load\"");
    EXPECT_EQ(player.Build().bar, saved);
    EXPECT_EQ(player.Build().ranks[brawn], 1u);

    Open(UI_MSG_TEMPLATE_MANAGE_OPEN, TemplateManageMsg{});
    player.Chooses("\"First\"");
    player.Chooses("\"Rename\"");
    player.Types(u"Second");
    player.Picture("TemplateManage");
    player.Presses(EvtKeyEnter);
    EXPECT_TRUE(player.Sees("is now called \"Second\""));
    player.Chooses("\"Second\"");
    player.Chooses("\"Delete\"");
    player.net.Do([] {
        u32 id = 0;
        EXPECT_FALSE(AcctCliTemplateNextTemplate(TEMPLATE_SKILLS, u"\\", id));
    });
}

TEST_F(Templates, AFolderIsOpenedByItsName) {
    const auto opensSave = [&] { Open(UI_MSG_TEMPLATE_SAVE_OPEN, TemplateSaveMsg{TEMPLATE_SKILLS, OWN}); };
    opensSave();
    player.Types(u"Sets\\Inner");
    player.Chooses("\"Save\"");
    opensSave();
    player.Types(u"sets\\");
    player.Presses(EvtKeyEnter);
    EXPECT_TRUE(player.Sees("/Templates/Skills/Sets/"));
    player.Types(u"inner");
    player.Chooses("\"Save\"");
    player.net.Do([] {
        u32 id = 0, count = 0;
        while (AcctCliTemplateNextTemplate(TEMPLATE_SKILLS, u"\\Sets\\", id))
            ++count;
        EXPECT_EQ(count, 1u) << "the same one is written anew";
    });
}

TEST_F(Templates, OnlyACodeThatSuitsTheCharacterIsLoaded) {
    player.SwapsSlots(0, 7);
    const SkillPlayer::Bar before = player.Skills();
    const struct { const char16_t* code; bool suits; } cases[] = {
        {u"!", false}, {u"OwAAAAAAAAAAAAAA", false}, {u"OQQAQBAkBByCyDyEyFyAAA", true},
    };
    for (const auto& [code, suits] : cases) {
        Open(UI_MSG_TEMPLATE_CODE_OPEN, TemplateCodeMsg{0, TEMPLATE_SKILLS, code, u"Mine"});
        player.Chooses("\"Load\"");
        EXPECT_EQ(player.Skills() != before, suits);
    }
}
