#include "Game/Client/AcctCliTemplate.h"
#include "Game/Client/ChCliAttrib.h"
#include "Game/Client/ChCliPlayer.h"
#include "Item/ItCliRequest.h"
#include "Practice/ServerItems.h"
#include "Tests/Ui/Game/SkillPlayer.h"
#include "Ui/Game/Template/Templates.h"
#include "Ui/Game/Template/TemplatesHelpers.h"

#include <cstdlib>
#include <filesystem>

namespace {

struct TemplatesTest : testing::Test, SkillPlayer {
    TemplatesTest() : SkillPlayer(SERVER_TOWN) {}
    // Deletes the saved templates. Otherwise, they would fill the lists of the next tests in this process.
    ~TemplatesTest() override { std::filesystem::remove_all(std::getenv("XDG_DATA_HOME") + std::string("/Templates")); }
    template <typename Record>
    void Open(u32 event, const Record& record) {
        net.Do([&] { FrameBroadcastMessage(event, &record); });
        Settle();
    }
};

}  // namespace

TEST_F(TemplatesTest, BuildCanBeSavedLoadedRenamedAndDeleted) {
    constexpr u32 brawn = 17;
    SwapSlots(4, 7);                                // the last slot was empty
    const SkillPlayer::Bar saved = GetSkills();
    net.Do([] { CharCliAttribRaise(PLAYER_AGENT, brawn); });
    Open(UI_MSG_TEMPLATE_SAVE_OPEN, TemplateSaveMsg{TEMPLATE_SKILLS, PLAYER_AGENT});
    EXPECT_TRUE(WaitForText("/Templates/Skills/"));
    Type(u"First");
    ClickText("\"Save\"");
    EXPECT_TRUE(WaitForWindow(GM_WINDOW_TEMPLATE_SAVE_SKILL, false));

    SwapSlots(0, 7);
    net.Do([] { CharCliAttribLower(PLAYER_AGENT, brawn); });
    ASSERT_NE(GetSkills(), saved);
    Open(UI_MSG_TEMPLATE_LOAD_OPEN, TemplateLoadMsg{TEMPLATE_SKILLS, PLAYER_AGENT});
    ClickText("\"First\"");
    SaveScreenshot("TemplateLoad");
    ClickText("\"Refresh\"");                       // keeps the selection
    ClickText("\"Load\"");
    EXPECT_EQ(GetBuild().bar, saved);
    EXPECT_EQ(GetBuild().ranks[brawn], 1u);

    Open(UI_MSG_TEMPLATE_MANAGE_OPEN, TemplateManageMsg{});
    ClickText("\"First\"");
    ClickText("\"Rename\"");
    Type(u"Second");
    SaveScreenshot("TemplateManage");
    PressKey(EvtKeyEnter);
    EXPECT_TRUE(WaitForText("is now called \"Second\""));
    net.Do([] { AcctCliTemplateSaveSkill(u"Third", {}); });
    ClickText("\"Second\"");
    Click("\"Delete\"", 2);                         // only deletes one
    Settle();
    net.Do([] {
        EXPECT_FALSE(AcctCliTemplateFind(TEMPLATE_SKILLS, u"Second"));
        EXPECT_TRUE(AcctCliTemplateFind(TEMPLATE_SKILLS, u"Third"));
    });
}

TEST_F(TemplatesTest, DoubleClickLoadsLastVisibleRow) {
    net.Do([] {
        for (char16_t name[] = u"\\A"; name[1] <= u'Z'; ++name[1])
            EXPECT_EQ(TemplatesSave(name, TemplatesCapture(PLAYER_AGENT, TEMPLATE_SKILLS)), TEMPLATE_OK);
    });
    Open(UI_MSG_TEMPLATE_LOAD_OPEN, TemplateLoadMsg{TEMPLATE_SKILLS, PLAYER_AGENT});
    char lastRow = 'Z';
    while (!IsDrawn("\"" + std::string(1, lastRow) + "\""))
        --lastRow;
    --lastRow;                                      // the last row is cut off
    DoubleClick(FindText("\"" + std::string(1, lastRow) + "\""));
    EXPECT_TRUE(WaitForWindow(GM_WINDOW_TEMPLATE_LOAD_SKILL, false)) << lastRow;
}

TEST_F(TemplatesTest, TypingFolderNameOpensFolder) {
    const auto openSaveWindow = [&] {
        Open(UI_MSG_TEMPLATE_SAVE_OPEN, TemplateSaveMsg{TEMPLATE_SKILLS, PLAYER_AGENT});
    };
    openSaveWindow();
    Type(u"Sets\\Inner");
    ClickText("\"Save\"");
    openSaveWindow();
    Type(u"sets\\");
    PressKey(EvtKeyEnter);
    EXPECT_TRUE(WaitForText("/Templates/Skills/Sets/"));
    Type(u"inner");
    ClickText("\"Save\"");
    net.Do([] {
        u32 id = 0, count = 0;
        while (AcctCliTemplateNextTemplate(TEMPLATE_SKILLS, u"\\Sets\\", id))
            ++count;
        EXPECT_EQ(count, 1u) << "the existing template is overwritten";
    });
}

TEST_F(TemplatesTest, NewTemplateIsListedAndKeepsItsFolderWhenRenamed) {
    Open(UI_MSG_TEMPLATE_MANAGE_OPEN, TemplateManageMsg{});
    net.Do([] { EXPECT_EQ(AcctCliTemplateSaveSkill(u"Kits\\Water\\Healer", {}), TEMPLATE_OK); });
    DoubleClick(FindText("\"Kits\""));
    DoubleClick(FindText("\"Water\""));
    PointAt({10, 10});                              // closes the tooltip, which has the same name
    DoubleClick(FindText("\"Healer\""));            // only selects the template
    ClickText("\"Rename\"");
    Type(u"Mender");
    PressKey(EvtKeyEnter);
    EXPECT_TRUE(WaitUntil([] { return AcctCliTemplateFind(TEMPLATE_SKILLS, u"Kits\\Water\\Mender") != 0; }));
}

TEST_F(TemplatesTest, SavesCurrentSkillsUnderTypedName) {
    const auto openSaveWindow = [&] {
        Open(UI_MSG_TEMPLATE_SAVE_OPEN, TemplateSaveMsg{TEMPLATE_SKILLS, PLAYER_AGENT});
    };
    const auto findTemplate = [&](const char16_t* name, SkillTemplate* build = nullptr) {
        return Query([=] {
            const u32 id = AcctCliTemplateFind(TEMPLATE_SKILLS, name);
            return id && (!build || AcctCliTemplateLoadSkill(id, *build));
        });
    };
    openSaveWindow();
    Type(u"Sets\\First");
    ClickText("\"Save\"");
    openSaveWindow();
    Type(u"Sets\\Wa?ter");                          // the folder exists now
    const u32 lastSkill = GetSkills()[7];
    SwapSlots(0, 7);
    ClickText("\"Save\"");
    SkillTemplate saved;
    ASSERT_TRUE(findTemplate(u"\\Sets\\Water", &saved));
    EXPECT_EQ(saved.skills[0], lastSkill);
    EXPECT_TRUE(WaitForText("\"Sets\\Water\" was saved"));

    // A typed name is kept when a folder is opened. A double click overwrites no template.
    openSaveWindow();
    Type(u"Mine");
    DoubleClick(FindText("\"Sets\""));
    EXPECT_TRUE(WaitForText("/Templates/Skills/Sets/"));
    EXPECT_TRUE(IsDrawn("\"Mine\""));
    SwapSlots(0, 7);
    DoubleClick(FindText("\"Water\""));
    ASSERT_TRUE(WaitForWindow(GM_WINDOW_TEMPLATE_SAVE_SKILL));
    ASSERT_TRUE(findTemplate(u"\\Sets\\Water", &saved));
    EXPECT_EQ(saved.skills[0], lastSkill);
}

TEST_F(TemplatesTest, SkillsThatCannotBeSavedStayInTheWindow) {
    net.Do([] {
        AcctCliTemplateSaveSkill(u"File", {});
        AcctCliTemplateSaveSkill(u"Folder.txt\\First", {});
    });
    for (const char16_t* name : {u"File.txt\\Second", u"Folder"}) {
        Open(UI_MSG_TEMPLATE_SAVE_OPEN, TemplateSaveMsg{TEMPLATE_SKILLS, PLAYER_AGENT});
        Type(name);
        ClickText("\"Save\"");
        EXPECT_TRUE(WaitForText("can't be written"));
        EXPECT_TRUE(WaitForWindow(GM_WINDOW_TEMPLATE_SAVE_SKILL));
    }
}

TEST_F(TemplatesTest, LoadsOnlyCodesThatSuitCharacter) {
    SwapSlots(0, 7);
    const SkillPlayer::Bar before = GetSkills();
    const struct { const char16_t* code; bool isLoaded; } cases[] = {
        {u"!", false}, {u"OwAAAAAAAAAAAAAA", false}, {u"OQQAQBAkBByCyDyEyFyAAA", true},
    };
    for (const auto& [code, isLoaded] : cases) {
        Open(UI_MSG_TEMPLATE_CODE_OPEN, TemplateCodeMsg{0, TEMPLATE_SKILLS, code, u"Mine"});
        ClickText("\"Load\"");
        EXPECT_EQ(GetSkills() != before, isLoaded);
    }
    Open(UI_MSG_TEMPLATE_CODE_OPEN, TemplateCodeMsg{0, TEMPLATE_SKILLS, u"!", u"Mine"});
    ClickText("\"Save\"");
    EXPECT_TRUE(WaitForWindow(GM_WINDOW_TEMPLATE_SAVE_SKILL, false)) << "there is nothing to save";
}

TEST_F(TemplatesTest, DoubleClickOnBackDoesNotSave) {
    Open(UI_MSG_TEMPLATE_SAVE_OPEN, TemplateSaveMsg{TEMPLATE_SKILLS, PLAYER_AGENT});
    Type(u"Sets\\Inner\\First");
    ClickText("\"Save\"");
    Open(UI_MSG_TEMPLATE_SAVE_OPEN, TemplateSaveMsg{TEMPLATE_SKILLS, PLAYER_AGENT});
    Type(u"Sets\\Inner\\Water");
    ClickText("\"..\"");
    DoubleClick(FindText("\"Back\""));
    EXPECT_TRUE(WaitForWindow(GM_WINDOW_TEMPLATE_SAVE_SKILL));
    EXPECT_TRUE(WaitForText("Templates/Skills/Sets/\""));
}

TEST_F(TemplatesTest, TabMovesFocusFromNameToCode) {
    Open(UI_MSG_TEMPLATE_CODE_OPEN, TemplateCodeMsg{0, TEMPLATE_SKILLS, u"", u"Mine"});
    ClickAt(FindText("\"Name\"") + Vec2{100, 0});
    PressKey(EvtKeyTab);
    Type(u"!code");
    EXPECT_TRUE(WaitForText("\"!code\""));
}

TEST_F(TemplatesTest, DoubleClickAddsCodeToChatOnce) {
    Open(UI_MSG_TEMPLATE_CODE_OPEN, TemplateCodeMsg{0, TEMPLATE_SKILLS, u"OQQAQBAkBByCyDyEyFyAAA", u"Mine"});
    Click("\"Send to chat\"", 2);
    Settle();
    for (u32 i = 0; i < 2; ++i)                     // the first one moves to the chat line, the second one sends it
        PressKey(EvtKeyEnter);
    EXPECT_TRUE(WaitForLog("\"![Mine;OQQAQBAkBByCyDyEyFyAAA]\"")) << net.Log();
}

// Only PvP equipment is replaced, not what the character has found.
TEST_F(TemplatesTest, EquipmentCanBeSavedAppliedAndReplaced) {
    enum : u32 { SWORD_ITEM = 2, OTHER_SWORD = 3, UPGRADE = 2 };
    const auto order = [&](u32 item, std::vector<u32> upgrades) {
        net.Do([&] { ItCliSetPvpEquipment(SERVER_INVENTORY, item, upgrades, 9, EQUIP_MAIN_HAND, 0); });
        Settle();
        TakeAllSent();
    };
    const auto save = [&] {
        Open(UI_MSG_TEMPLATE_SAVE_OPEN, TemplateSaveMsg{TEMPLATE_EQUIPMENT, PLAYER_AGENT});
        Type(u"Arena");
        ClickText("\"Save\"");
        EXPECT_TRUE(WaitForWindow(GM_WINDOW_TEMPLATE_SAVE_EQUIP, false)) << GetDrawing();
    };
    const auto load = [&] {
        Open(UI_MSG_TEMPLATE_LOAD_OPEN, TemplateLoadMsg{TEMPLATE_EQUIPMENT, PLAYER_AGENT});
        ClickText("\"Arena\"");
        TakeAllSent();
        ClickText("\"Load\"");
        return TakeSent(REQUEST_SET_PVP_EQUIPMENT);
    };
    Receive(MSG_PLAYER, SERVER_PLAYER, PLAYER_AGENT, 0, 0, CHAR_PVP, 0, u"Ada Practice");
    order(SWORD_ITEM, {UPGRADE});
    save();
    order(OTHER_SWORD, {});
    EXPECT_EQ(load(), StrFormat("%u, 2, [2], 9, 0, 255", SERVER_INVENTORY));
    order(OTHER_SWORD, {});
    save();
    order(SWORD_ITEM, {});
    EXPECT_EQ(load(), StrFormat("%u, 3, [], 9, 0, 255", SERVER_INVENTORY));
    Receive(MSG_PLAYER, SERVER_PLAYER, PLAYER_AGENT, 0, 0, 0, 0, u"Ada Practice");
    EXPECT_EQ(load(), "") << "only for PvP characters";
}
