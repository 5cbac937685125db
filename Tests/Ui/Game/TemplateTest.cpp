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
    player.Chooses("\"Refresh\"");                  // it stays chosen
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

TEST_F(Templates, TheLastRowInSightIsLoadedByADoubleClick) {
    player.net.Do([] {
        for (char16_t name[] = u"\\A"; name[1] <= u'Z'; ++name[1])
            EXPECT_EQ(TemplatesSave(name, TemplatesCapture(OWN, TEMPLATE_SKILLS)), TEMPLATE_OK);
    });
    Open(UI_MSG_TEMPLATE_LOAD_OPEN, TemplateLoadMsg{TEMPLATE_SKILLS, OWN});
    char last = 'Z';
    while (!Draws("\"" + std::string(1, last) + "\""))
        --last;
    player.DoubleClicks(player.Finds("\"" + std::string(1, --last) + "\""));       // the one below it is cut
    EXPECT_TRUE(player.HasOpen(GM_WINDOW_TEMPLATE_LOAD_SKILL, false)) << last;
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

TEST_F(Templates, AnOpenListShowsTheFolderOfANewOne) {
    Open(UI_MSG_TEMPLATE_MANAGE_OPEN, TemplateManageMsg{});
    player.net.Do([] { EXPECT_EQ(AcctCliTemplateSaveSkill(u"Kits\\Water\\Healer", {}), TEMPLATE_OK); });
    player.DoubleClicks(player.Finds("\"Kits\""));
    player.DoubleClicks(player.Finds("\"Water\""));
    EXPECT_TRUE(player.Sees("\"Healer\""));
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
    player.Types(u"Sets\\First");
    player.Chooses("\"Save\"");
    opensSave();
    player.Types(u"Sets\\Wa?ter");                  // the folder exists now
    const u32 last = player.Skills()[7];
    player.SwapsSlots(0, 7);
    player.Chooses("\"Save\"");
    SkillTemplate saved;
    ASSERT_TRUE(find(u"\\Sets\\Water", &saved));
    EXPECT_EQ(saved.skills[0], last);
    EXPECT_TRUE(player.Sees("\"Sets\\Water\" was saved"));

    // A name that is there already goes into the folder that is opened afterwards; a double click overwrites nothing.
    opensSave();
    player.Types(u"Mine");
    player.DoubleClicks(player.Finds("\"Sets\""));
    EXPECT_TRUE(player.Sees("/Templates/Skills/Sets/"));
    EXPECT_TRUE(Draws("\"Mine\""));
    player.SwapsSlots(0, 7);
    player.DoubleClicks(player.Finds("\"Water\""));
    ASSERT_TRUE(player.HasOpen(GM_WINDOW_TEMPLATE_SAVE_SKILL));
    ASSERT_TRUE(find(u"\\Sets\\Water", &saved));
    EXPECT_EQ(saved.skills[0], last);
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

TEST_F(Templates, BackIsNotSave) {
    Open(UI_MSG_TEMPLATE_SAVE_OPEN, TemplateSaveMsg{TEMPLATE_SKILLS, OWN});
    player.Types(u"Sets\\First");
    player.Chooses("\"Save\"");
    Open(UI_MSG_TEMPLATE_SAVE_OPEN, TemplateSaveMsg{TEMPLATE_SKILLS, OWN});
    player.Types(u"Sets\\Water");
    player.Chooses("\"..\"");
    player.DoubleClicks(player.Finds("\"Back\""));
    EXPECT_TRUE(player.HasOpen(GM_WINDOW_TEMPLATE_SAVE_SKILL));
    EXPECT_TRUE(player.Sees("Templates/Skills/\""));
}

TEST_F(Templates, TabLeadsFromTheNameToTheCode) {
    Open(UI_MSG_TEMPLATE_CODE_OPEN, TemplateCodeMsg{0, TEMPLATE_SKILLS, u"", u"Mine"});
    player.ClicksAt(player.Finds("\"Name\"") + Vec2{100, 0});
    player.Presses(EvtKeyTab);
    player.Types(u"!code");
    EXPECT_TRUE(player.Sees("\"!code\""));
}

TEST_F(Templates, ADoubleClickPutsTheCodeIntoTheChatOnce) {
    Open(UI_MSG_TEMPLATE_CODE_OPEN, TemplateCodeMsg{0, TEMPLATE_SKILLS, u"OQQAQBAkBByCyDyEyFyAAA", u"Mine"});
    player.Clicks("\"Send to chat\"", 2);
    player.Settles();
    for (u32 i = 0; i < 2; ++i)                     // into the line, and off it goes
        player.Presses(EvtKeyEnter);
    EXPECT_TRUE(player.HasSent("\"![Mine;OQQAQBAkBByCyDyEyFyAAA]\"")) << player.net.Log();
}
