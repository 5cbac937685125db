#include "Game/Client/AcctCliTemplate.h"
#include "Game/Client/ChCliAttrib.h"
#include "Tests/Ui/Game/SkillPlayer.h"
#include "Ui/Game/Template/Templates.h"
#include "Ui/Game/Template/TemplatesHelpers.h"

namespace {

constexpr u32 OWN = SkillPlayer::OWN;

struct Templates : testing::Test {
    template <typename Record>
    void Open(u32 event, const Record& record) {
        player.net.Do([&] { FrameBroadcastMessage(event, &record); });
        player.Settle();
    }
    SkillPlayer player{SERVER_TOWN};
};

}  // namespace

TEST_F(Templates, ABuildIsSavedLoadedRenamedAndDeleted) {
    constexpr u32 brawn = 17;
    const SkillPlayer::Bar saved = player.GetSkills();
    player.net.Do([] { CharCliAttribRaise(OWN, brawn); });
    Open(UI_MSG_TEMPLATE_SAVE_OPEN, TemplateSaveMsg{TEMPLATE_SKILLS, OWN});
    EXPECT_TRUE(player.WaitForText("/Templates/Skills/"));
    player.Type(u"First");
    player.Choose("\"Save\"");
    EXPECT_TRUE(player.WaitForWindow(GM_WINDOW_TEMPLATE_SAVE_SKILL, false));

    player.SwapSlots(0, 7);
    player.net.Do([] { CharCliAttribLower(OWN, brawn); });
    ASSERT_NE(player.GetSkills(), saved);
    Open(UI_MSG_TEMPLATE_LOAD_OPEN, TemplateLoadMsg{TEMPLATE_SKILLS, OWN});
    player.Choose("\"First\"");
    player.SaveScreenshot("TemplateLoad");
    player.Choose("\"Refresh\"");                   // it stays chosen
    player.Choose("\"Load\"");
    EXPECT_EQ(player.GetBuild().bar, saved);
    EXPECT_EQ(player.GetBuild().ranks[brawn], 1u);

    Open(UI_MSG_TEMPLATE_MANAGE_OPEN, TemplateManageMsg{});
    player.Choose("\"First\"");
    player.Choose("\"Rename\"");
    player.Type(u"Second");
    player.SaveScreenshot("TemplateManage");
    player.PressKey(EvtKeyEnter);
    EXPECT_TRUE(player.WaitForText("is now called \"Second\""));
    player.Choose("\"Second\"");
    player.Choose("\"Delete\"");
    player.net.Do([] {
        u32 id = 0;
        EXPECT_FALSE(AcctCliTemplateNextTemplate(TEMPLATE_SKILLS, u"\\", id));
    });
}

TEST_F(Templates, TheLastRowInSightIsLoadedByADoubleClick) {
    player.net.Do([] {
        for (char16_t name[] = u"\\A"; name[1] <= u'Z'; ++name[1])
            EXPECT_EQ(TemplatesSave(name, TemplatesCapture(OWN, TEMPLATE_SKILLS)), TEMPLATE_OK);
    });
    Open(UI_MSG_TEMPLATE_LOAD_OPEN, TemplateLoadMsg{TEMPLATE_SKILLS, OWN});
    char last = 'Z';
    while (!IsDrawn("\"" + std::string(1, last) + "\""))
        --last;
    player.DoubleClick(player.FindText("\"" + std::string(1, --last) + "\""));     // the one below it is cut
    EXPECT_TRUE(player.WaitForWindow(GM_WINDOW_TEMPLATE_LOAD_SKILL, false)) << last;
}

TEST_F(Templates, AFolderIsOpenedByItsName) {
    const auto opensSave = [&] { Open(UI_MSG_TEMPLATE_SAVE_OPEN, TemplateSaveMsg{TEMPLATE_SKILLS, OWN}); };
    opensSave();
    player.Type(u"Sets\\Inner");
    player.Choose("\"Save\"");
    opensSave();
    player.Type(u"sets\\");
    player.PressKey(EvtKeyEnter);
    EXPECT_TRUE(player.WaitForText("/Templates/Skills/Sets/"));
    player.Type(u"inner");
    player.Choose("\"Save\"");
    player.net.Do([] {
        u32 id = 0, count = 0;
        while (AcctCliTemplateNextTemplate(TEMPLATE_SKILLS, u"\\Sets\\", id))
            ++count;
        EXPECT_EQ(count, 1u) << "the same one is written anew";
    });
}

TEST_F(Templates, AnOpenListShowsTheFolderOfANewOne) {
    Open(UI_MSG_TEMPLATE_MANAGE_OPEN, TemplateManageMsg{});
    player.net.Do([] { EXPECT_EQ(AcctCliTemplateSaveSkill(u"Kits\\Water\\Healer", {}), TEMPLATE_OK); });
    player.DoubleClick(player.FindText("\"Kits\""));
    player.DoubleClick(player.FindText("\"Water\""));
    EXPECT_TRUE(player.WaitForText("\"Healer\""));
}

TEST_F(Templates, WhatHeTypesAndChangesIsSaved) {
    const auto opensSave = [&] { Open(UI_MSG_TEMPLATE_SAVE_OPEN, TemplateSaveMsg{TEMPLATE_SKILLS, OWN}); };
    const auto find = [&](const char16_t* name, SkillTemplate* build = nullptr) {
        bool isThere = false;
        player.net.Do([&] {
            const u32 id = AcctCliTemplateFind(TEMPLATE_SKILLS, name);
            isThere = id && (!build || AcctCliTemplateLoadSkill(id, *build));
        });
        return isThere;
    };
    opensSave();
    player.Type(u"Sets\\First");
    player.Choose("\"Save\"");
    opensSave();
    player.Type(u"Sets\\Wa?ter");                   // the folder exists now
    const u32 last = player.GetSkills()[7];
    player.SwapSlots(0, 7);
    player.Choose("\"Save\"");
    SkillTemplate saved;
    ASSERT_TRUE(find(u"\\Sets\\Water", &saved));
    EXPECT_EQ(saved.skills[0], last);
    EXPECT_TRUE(player.WaitForText("\"Sets\\Water\" was saved"));

    // A name that is there already goes into the folder that is opened afterwards; a double click overwrites nothing.
    opensSave();
    player.Type(u"Mine");
    player.DoubleClick(player.FindText("\"Sets\""));
    EXPECT_TRUE(player.WaitForText("/Templates/Skills/Sets/"));
    EXPECT_TRUE(IsDrawn("\"Mine\""));
    player.SwapSlots(0, 7);
    player.DoubleClick(player.FindText("\"Water\""));
    ASSERT_TRUE(player.WaitForWindow(GM_WINDOW_TEMPLATE_SAVE_SKILL));
    ASSERT_TRUE(find(u"\\Sets\\Water", &saved));
    EXPECT_EQ(saved.skills[0], last);
}

TEST_F(Templates, OnlyACodeThatSuitsTheCharacterIsLoaded) {
    player.SwapSlots(0, 7);
    const SkillPlayer::Bar before = player.GetSkills();
    const struct { const char16_t* code; bool suits; } cases[] = {
        {u"!", false}, {u"OwAAAAAAAAAAAAAA", false}, {u"OQQAQBAkBByCyDyEyFyAAA", true},
    };
    for (const auto& [code, suits] : cases) {
        Open(UI_MSG_TEMPLATE_CODE_OPEN, TemplateCodeMsg{0, TEMPLATE_SKILLS, code, u"Mine"});
        player.Choose("\"Load\"");
        EXPECT_EQ(player.GetSkills() != before, suits);
    }
}

TEST_F(Templates, BackIsNotSave) {
    Open(UI_MSG_TEMPLATE_SAVE_OPEN, TemplateSaveMsg{TEMPLATE_SKILLS, OWN});
    player.Type(u"Sets\\First");
    player.Choose("\"Save\"");
    Open(UI_MSG_TEMPLATE_SAVE_OPEN, TemplateSaveMsg{TEMPLATE_SKILLS, OWN});
    player.Type(u"Sets\\Water");
    player.Choose("\"..\"");
    player.DoubleClick(player.FindText("\"Back\""));
    EXPECT_TRUE(player.WaitForWindow(GM_WINDOW_TEMPLATE_SAVE_SKILL));
    EXPECT_TRUE(player.WaitForText("Templates/Skills/\""));
}

TEST_F(Templates, TabLeadsFromTheNameToTheCode) {
    Open(UI_MSG_TEMPLATE_CODE_OPEN, TemplateCodeMsg{0, TEMPLATE_SKILLS, u"", u"Mine"});
    player.ClickAt(player.FindText("\"Name\"") + Vec2{100, 0});
    player.PressKey(EvtKeyTab);
    player.Type(u"!code");
    EXPECT_TRUE(player.WaitForText("\"!code\""));
}

TEST_F(Templates, ADoubleClickPutsTheCodeIntoTheChatOnce) {
    Open(UI_MSG_TEMPLATE_CODE_OPEN, TemplateCodeMsg{0, TEMPLATE_SKILLS, u"OQQAQBAkBByCyDyEyFyAAA", u"Mine"});
    player.Click("\"Send to chat\"", 2);
    player.Settle();
    for (u32 i = 0; i < 2; ++i)                     // into the line, and off it goes
        player.PressKey(EvtKeyEnter);
    EXPECT_TRUE(player.WaitForLog("\"![Mine;OQQAQBAkBByCyDyEyFyAAA]\"")) << player.net.Log();
}
