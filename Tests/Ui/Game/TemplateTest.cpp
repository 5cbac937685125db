#include "Game/Client/AcctCliTemplate.h"
#include "Game/Client/ChCliAttrib.h"
#include "Tests/Ui/Game/SkillPlayer.h"
#include "Ui/Game/Template/Templates.h"
#include "Ui/Game/Template/TemplatesHelpers.h"

namespace {

constexpr u32 PLAYER_AGENT = SkillPlayer::PLAYER_AGENT;

struct TemplatesTest : testing::Test {
    template <typename Record>
    void Open(u32 event, const Record& record) {
        player.net.Do([&] { FrameBroadcastMessage(event, &record); });
        player.Settle();
    }
    SkillPlayer player{SERVER_TOWN};
};

}  // namespace

TEST_F(TemplatesTest, BuildCanBeSavedLoadedRenamedAndDeleted) {
    constexpr u32 brawn = 17;
    const SkillPlayer::Bar saved = player.GetSkills();
    player.net.Do([] { CharCliAttribRaise(PLAYER_AGENT, brawn); });
    Open(UI_MSG_TEMPLATE_SAVE_OPEN, TemplateSaveMsg{TEMPLATE_SKILLS, PLAYER_AGENT});
    EXPECT_TRUE(player.WaitForText("/Templates/Skills/"));
    player.Type(u"First");
    player.ClickText("\"Save\"");
    EXPECT_TRUE(player.WaitForWindow(GM_WINDOW_TEMPLATE_SAVE_SKILL, false));

    player.SwapSlots(0, 7);
    player.net.Do([] { CharCliAttribLower(PLAYER_AGENT, brawn); });
    ASSERT_NE(player.GetSkills(), saved);
    Open(UI_MSG_TEMPLATE_LOAD_OPEN, TemplateLoadMsg{TEMPLATE_SKILLS, PLAYER_AGENT});
    player.ClickText("\"First\"");
    player.SaveScreenshot("TemplateLoad");
    player.ClickText("\"Refresh\"");                // keeps the selection
    player.ClickText("\"Load\"");
    EXPECT_EQ(player.GetBuild().bar, saved);
    EXPECT_EQ(player.GetBuild().ranks[brawn], 1u);

    Open(UI_MSG_TEMPLATE_MANAGE_OPEN, TemplateManageMsg{});
    player.ClickText("\"First\"");
    player.ClickText("\"Rename\"");
    player.Type(u"Second");
    player.SaveScreenshot("TemplateManage");
    player.PressKey(EvtKeyEnter);
    EXPECT_TRUE(player.WaitForText("is now called \"Second\""));
    player.ClickText("\"Second\"");
    player.ClickText("\"Delete\"");
    player.net.Do([] {
        u32 id = 0;
        EXPECT_FALSE(AcctCliTemplateNextTemplate(TEMPLATE_SKILLS, u"\\", id));
    });
}

TEST_F(TemplatesTest, DoubleClickLoadsLastVisibleRow) {
    player.net.Do([] {
        for (char16_t name[] = u"\\A"; name[1] <= u'Z'; ++name[1])
            EXPECT_EQ(TemplatesSave(name, TemplatesCapture(PLAYER_AGENT, TEMPLATE_SKILLS)), TEMPLATE_OK);
    });
    Open(UI_MSG_TEMPLATE_LOAD_OPEN, TemplateLoadMsg{TEMPLATE_SKILLS, PLAYER_AGENT});
    char lastRow = 'Z';
    while (!IsDrawn("\"" + std::string(1, lastRow) + "\""))
        --lastRow;
    --lastRow;                                      // the last row is cut off
    player.DoubleClick(player.FindText("\"" + std::string(1, lastRow) + "\""));
    EXPECT_TRUE(player.WaitForWindow(GM_WINDOW_TEMPLATE_LOAD_SKILL, false)) << lastRow;
}

TEST_F(TemplatesTest, TypingFolderNameOpensFolder) {
    const auto openSaveWindow = [&] {
        Open(UI_MSG_TEMPLATE_SAVE_OPEN, TemplateSaveMsg{TEMPLATE_SKILLS, PLAYER_AGENT});
    };
    openSaveWindow();
    player.Type(u"Sets\\Inner");
    player.ClickText("\"Save\"");
    openSaveWindow();
    player.Type(u"sets\\");
    player.PressKey(EvtKeyEnter);
    EXPECT_TRUE(player.WaitForText("/Templates/Skills/Sets/"));
    player.Type(u"inner");
    player.ClickText("\"Save\"");
    player.net.Do([] {
        u32 id = 0, count = 0;
        while (AcctCliTemplateNextTemplate(TEMPLATE_SKILLS, u"\\Sets\\", id))
            ++count;
        EXPECT_EQ(count, 1u) << "the existing template is overwritten";
    });
}

TEST_F(TemplatesTest, OpenListShowsFolderOfNewTemplate) {
    Open(UI_MSG_TEMPLATE_MANAGE_OPEN, TemplateManageMsg{});
    player.net.Do([] { EXPECT_EQ(AcctCliTemplateSaveSkill(u"Kits\\Water\\Healer", {}), TEMPLATE_OK); });
    player.DoubleClick(player.FindText("\"Kits\""));
    player.DoubleClick(player.FindText("\"Water\""));
    EXPECT_TRUE(player.WaitForText("\"Healer\""));
}

TEST_F(TemplatesTest, SavesCurrentSkillsUnderTypedName) {
    const auto openSaveWindow = [&] {
        Open(UI_MSG_TEMPLATE_SAVE_OPEN, TemplateSaveMsg{TEMPLATE_SKILLS, PLAYER_AGENT});
    };
    const auto findTemplate = [&](const char16_t* name, SkillTemplate* build = nullptr) {
        bool isFound = false;
        player.net.Do([&] {
            const u32 id = AcctCliTemplateFind(TEMPLATE_SKILLS, name);
            isFound = id && (!build || AcctCliTemplateLoadSkill(id, *build));
        });
        return isFound;
    };
    openSaveWindow();
    player.Type(u"Sets\\First");
    player.ClickText("\"Save\"");
    openSaveWindow();
    player.Type(u"Sets\\Wa?ter");                   // the folder exists now
    const u32 lastSkill = player.GetSkills()[7];
    player.SwapSlots(0, 7);
    player.ClickText("\"Save\"");
    SkillTemplate saved;
    ASSERT_TRUE(findTemplate(u"\\Sets\\Water", &saved));
    EXPECT_EQ(saved.skills[0], lastSkill);
    EXPECT_TRUE(player.WaitForText("\"Sets\\Water\" was saved"));

    // A typed name is kept when a folder is opened. A double click overwrites no template.
    openSaveWindow();
    player.Type(u"Mine");
    player.DoubleClick(player.FindText("\"Sets\""));
    EXPECT_TRUE(player.WaitForText("/Templates/Skills/Sets/"));
    EXPECT_TRUE(IsDrawn("\"Mine\""));
    player.SwapSlots(0, 7);
    player.DoubleClick(player.FindText("\"Water\""));
    ASSERT_TRUE(player.WaitForWindow(GM_WINDOW_TEMPLATE_SAVE_SKILL));
    ASSERT_TRUE(findTemplate(u"\\Sets\\Water", &saved));
    EXPECT_EQ(saved.skills[0], lastSkill);
}

TEST_F(TemplatesTest, LoadsOnlyCodesThatSuitCharacter) {
    player.SwapSlots(0, 7);
    const SkillPlayer::Bar before = player.GetSkills();
    const struct { const char16_t* code; bool isLoaded; } cases[] = {
        {u"!", false}, {u"OwAAAAAAAAAAAAAA", false}, {u"OQQAQBAkBByCyDyEyFyAAA", true},
    };
    for (const auto& [code, isLoaded] : cases) {
        Open(UI_MSG_TEMPLATE_CODE_OPEN, TemplateCodeMsg{0, TEMPLATE_SKILLS, code, u"Mine"});
        player.ClickText("\"Load\"");
        EXPECT_EQ(player.GetSkills() != before, isLoaded);
    }
}

TEST_F(TemplatesTest, DoubleClickOnBackDoesNotSave) {
    Open(UI_MSG_TEMPLATE_SAVE_OPEN, TemplateSaveMsg{TEMPLATE_SKILLS, PLAYER_AGENT});
    player.Type(u"Sets\\First");
    player.ClickText("\"Save\"");
    Open(UI_MSG_TEMPLATE_SAVE_OPEN, TemplateSaveMsg{TEMPLATE_SKILLS, PLAYER_AGENT});
    player.Type(u"Sets\\Water");
    player.ClickText("\"..\"");
    player.DoubleClick(player.FindText("\"Back\""));
    EXPECT_TRUE(player.WaitForWindow(GM_WINDOW_TEMPLATE_SAVE_SKILL));
    EXPECT_TRUE(player.WaitForText("Templates/Skills/\""));
}

TEST_F(TemplatesTest, TabMovesFocusFromNameToCode) {
    Open(UI_MSG_TEMPLATE_CODE_OPEN, TemplateCodeMsg{0, TEMPLATE_SKILLS, u"", u"Mine"});
    player.ClickAt(player.FindText("\"Name\"") + Vec2{100, 0});
    player.PressKey(EvtKeyTab);
    player.Type(u"!code");
    EXPECT_TRUE(player.WaitForText("\"!code\""));
}

TEST_F(TemplatesTest, DoubleClickAddsCodeToChatOnce) {
    Open(UI_MSG_TEMPLATE_CODE_OPEN, TemplateCodeMsg{0, TEMPLATE_SKILLS, u"OQQAQBAkBByCyDyEyFyAAA", u"Mine"});
    player.Click("\"Send to chat\"", 2);
    player.Settle();
    for (u32 i = 0; i < 2; ++i)                     // the first one moves to the chat line, the second one sends it
        player.PressKey(EvtKeyEnter);
    EXPECT_TRUE(player.WaitForLog("\"![Mine;OQQAQBAkBByCyDyEyFyAAA]\"")) << player.net.Log();
}
