#include "Base/Platform/OsPath.h"
#include "Game/Client/AcctCli.h"
#include "Game/Client/AcctCliTemplate.h"
#include "Game/Client/AcctTemplate.h"
#include "Tests/Game/Client/ClientStage.h"
#include "Tests/Seed.h"

using Account = ClientStage;

TEST_F(Account, FeaturesAndUnlocksFollowTheServer) {
    using List = std::vector<u32>;
    Watch(UI_MSG_ACCOUNT_FEATURE_CHANGED, "feature", "uuu");
    Watch(UI_MSG_UPGRADE_LOCKED, "no upgrade", "=");
    Watch(UI_MSG_SKILL_UNLOCKED, "skill", "=");
    EXPECT_EQ(Send(16, 5u, 4u, 1u), "feature 5 4 1");
    EXPECT_EQ(AcctCliGetFeatureAvailable(5), 3u);
    Send(16, 5u, 4u, 9u);
    EXPECT_EQ(AcctCliGetFeatureAvailable(5), 0u);
    EXPECT_EQ(AcctCliGetFeatureTotal(6), 0u);

    EXPECT_EQ(Send(29, 100u, 0u), "skill 100");
    EXPECT_EQ(Send(29, 101u, 1u), "");
    EXPECT_TRUE(AcctCliGetUnlockedSkills().Get(101));
    Send(30, List{2});
    EXPECT_FALSE(AcctCliGetUnlockedSkills().Get(101));

    // A whole list counts once it is there.
    GetServer().Send(27, 12u, 2u, 7u, 8u);
    EXPECT_FALSE(AcctCliGetUnlockedUpgrades().Get(12));
    GetServer().Send(28);
    EXPECT_TRUE(AcctCliGetUnlockedUpgrades().Get(12));
    EXPECT_EQ(Send(18, 12u), "no upgrade 12");
    EXPECT_EQ(Send(18, 12u), "");

    CRandom random(TestSeed());
    for (u32 i = 0; i < 10'000; ++i)
        GetServer().SendRandomMessage(AcctMsgTables, random);
}

TEST_F(Account, PromotionsRunOneAfterTheOther) {
    Watch(UI_MSG_PROMOTION_STARTED, "runs", "uuu");
    Watch(UI_MSG_PROMOTION_REMINDER, "left", "uu");
    Watch(UI_MSG_PROMOTION_ENDED, "over", "u");
    EXPECT_EQ(AcctCliGetPromotion(), PROMOTION_NONE);
    EXPECT_EQ(Send(21, 3u, 1000u, 5000u), "runs 3 1000 5000");
    EXPECT_EQ(Send(21, 4u, 400u, 9000u), "");
    EXPECT_EQ(Send(22, 3u, 550u), "left 3 550");
    EXPECT_EQ(Send(22, 3u, 900u), "");                      // never longer
    EXPECT_EQ(Send(22, 3u, 20u), "left 3 20; left 3 20; left 3 20");
    EXPECT_EQ(Send(20, 3u), "over 3; runs 4 400 9000");
    EXPECT_EQ(Send(20, 3u), "");
    EXPECT_EQ(AcctCliGetPromotion(), 4u);
}

static std::string CodeOf(const auto& source, auto encode) {
    TArray<char16_t> code;
    encode(source, code);
    return StrToUtf8(code.Data());
}

TEST(AccountTemplate, CodesAreReadAndWritten) {
    SkillTemplate skills{.primary = 1};
    EXPECT_EQ(CodeOf(skills, AcctTemplateEncodeSkill), "OQAAAAAAAAAAAAAA");
    EXPECT_EQ(CodeOf(EquipmentTemplate(), AcctTemplateEncodeEquipment), "PkJA");

    constexpr u32 strength = 17, axe = 18, deathMagic = 5;      // professions 1, 1 and 4
    skills = {.primary = 1, .secondary = 4, .attributeCount = 3, .attributes = {strength, axe, deathMagic},
              .ranks = {12, 0, 8}, .skills = {100, 1, 0, 1}};
    TArray<char16_t> code;
    AcctTemplateEncodeSkill(skills, code);
    const std::u16string text = code.Data();
    SkillTemplate read;
    EXPECT_TRUE(AcctTemplateDecodeSkill((text + u"] and more").c_str(), read));
    EXPECT_EQ(read, skills);
    EXPECT_EQ(AcctTemplateDecode((u"\uFEFF\t " + text).c_str()), u32(TEMPLATE_SKILLS)) << "as it was copied";

    EquipmentTemplate equipment{.itemCount = 2, .items = {{.slot = 1, .item = 339, .color = 13},
                                                          {.item = 1, .upgradeCount = 3, .upgrades = {1, 2, 389}}}};
    AcctTemplateEncodeEquipment(equipment, code);
    EquipmentTemplate readEquipment;
    EXPECT_TRUE(AcctTemplateDecodeEquipment(code.Data(), readEquipment));
    EXPECT_EQ(readEquipment, equipment);
    EXPECT_EQ(AcctTemplateDecode(code.Data()), u32(TEMPLATE_EQUIPMENT));

    // Cut short, of the other kind, or against a rule
    EXPECT_FALSE(AcctTemplateDecodeSkill(text.substr(0, text.size() - 3).c_str(), read));
    EXPECT_EQ(read, SkillTemplate());
    EXPECT_FALSE(AcctTemplateDecodeSkill(code.Data(), read));
    EXPECT_EQ(AcctTemplateDecode(u"hello"), u32(TEMPLATE_INVALID));
    EXPECT_EQ(AcctTemplateDecode(u""), u32(TEMPLATE_INVALID));
    SkillTemplate wrong = skills;
    std::swap(wrong.primary, wrong.secondary);                  // only a primary profession 1 has strength
    AcctTemplateEncodeSkill(wrong, code);
    EXPECT_FALSE(AcctTemplateDecodeSkill(code.Data(), read));
    equipment.items[0].color = 1;
    AcctTemplateEncodeEquipment(equipment, code);
    EXPECT_FALSE(AcctTemplateDecodeEquipment(code.Data(), readEquipment));

    skills.attributeCount = 2;
    skills.skills[0] = 0;
    EXPECT_FALSE(AcctTemplateDropSecondaryIfIdle(skills));
    EXPECT_EQ(skills.secondary, 0);
}

TEST_F(Account, TemplatesAreFilesInFolders) {
    Watch(UI_MSG_TEMPLATE_ADDED, "added", "=");
    Watch(UI_MSG_TEMPLATE_CHANGED, "changed", "=");
    Watch(UI_MSG_TEMPLATE_REMOVED, "removed", "=");
    const SkillTemplate skills{.primary = 1, .skills = {1}};
    const auto names = [](const char16_t* folder) {
        std::string all;
        for (u32 id = 0; AcctCliTemplateNextTemplate(TEMPLATE_SKILLS, folder, id);)
            all += StrToUtf8(AcctCliTemplateGetName(id)) + ";";
        return all;
    };
    EXPECT_EQ(AcctCliTemplateSaveSkill(u" ? ..", skills), u32(TEMPLATE_BAD_NAME));
    EXPECT_EQ(AcctCliTemplateSaveSkill(u"  ..my.build?  ", skills), u32(TEMPLATE_OK));
    EXPECT_EQ(AcctCliTemplateSaveSkill(u"\\PvP\\..\\..\\Healer", skills), u32(TEMPLATE_OK));
    EXPECT_EQ(AcctCliTemplateSaveSkill(u"Old\\PvP\\Other", skills), u32(TEMPLATE_OK));
    EXPECT_EQ(TakeEvents(), "added 1; added 3; added 6") << "their folders have numbers, too";
    EXPECT_EQ(AcctCliTemplateSaveSkill(u"My.Build", skills), u32(TEMPLATE_OK));
    EXPECT_EQ(TakeEvents(), "changed 1");

    // The same from the disk
    AcctCliTemplateForget(TEMPLATE_SKILLS);
    EXPECT_EQ(names(u""), "");
    AcctCliTemplateList(TEMPLATE_SKILLS);
    EXPECT_EQ(names(u"\\"), "my.build;");
    EXPECT_EQ(names(u"pvp\\"), "Healer;");
    u32 healer = 0, other = 0, folder = 0;
    ASSERT_TRUE(AcctCliTemplateNextTemplate(TEMPLATE_SKILLS, u"\\PvP\\", healer));
    ASSERT_TRUE(AcctCliTemplateNextTemplate(TEMPLATE_SKILLS, u"\\Old\\PvP\\", other));
    EXPECT_TRUE(AcctCliTemplateNextFolder(TEMPLATE_SKILLS, u"\\Old\\", folder));
    EXPECT_STREQ(StrToUtf8(AcctCliTemplateGetFolderName(folder)).c_str(), "\\Old\\PvP");

    // One that was never read keeps its content under another name, and nothing is written over.
    EXPECT_EQ(AcctCliTemplateRename(healer, u"MY.BUILD."), u32(TEMPLATE_FILE_FAILED));
    EXPECT_EQ(AcctCliTemplateRename(other, u"Old\\PvP\\OTHER"), u32(TEMPLATE_OK));
    EXPECT_STREQ(StrToUtf8(AcctCliTemplateGetName(other)).c_str(), "OTHER");
    EXPECT_EQ(AcctCliTemplateRename(healer, u"Monk"), u32(TEMPLATE_OK));
    u32 id = 0;
    for (;
         AcctCliTemplateNextTemplate(TEMPLATE_SKILLS, u"", id) && StrCompareNW(AcctCliTemplateGetName(id), u"Monk");) {
    }
    ASSERT_NE(id, 0u);
    SkillTemplate read;
    EXPECT_EQ(AcctCliTemplateLoadSkill(id, read), u32(TEMPLATE_OK));
    EXPECT_EQ(read, skills);
    char16_t path[TEMPLATE_PATH_SIZE];
    AcctCliTemplateGetFolderPath(TEMPLATE_SKILLS, path);
    const std::u16string file = std::u16string(path) + u"\\Old\\PvP\\Other.txt";
    EXPECT_TRUE(OsWriteFile(file.c_str(), "?", 1));
    EXPECT_EQ(AcctCliTemplateLoadSkill(other, read), u32(TEMPLATE_BAD_CODE));
    for (u32 next = 0; AcctCliTemplateNextTemplate(TEMPLATE_SKILLS, u"", next); next = 0)
        EXPECT_EQ(AcctCliTemplateDelete(next), u32(TEMPLATE_OK));
    EXPECT_EQ(AcctCliTemplateDelete(other), u32(TEMPLATE_OK));
}

// Files that others pass on are called as they like.
TEST_F(Account, TemplatesKeepTheNamesOfTheirFiles) {
    char16_t folder[TEMPLATE_PATH_SIZE];
    AcctCliTemplateGetFolderPath(TEMPLATE_SKILLS, folder);
    OsCreateDirectoryPath(folder, OsPathWithParents);
    const std::u16string names[] = {u"Build 1.5", u"Build 15", u"Dr. No", u"Who?", u"A: b", u"Trail ", u"v2.."};
    for (const std::u16string& name : names)
        EXPECT_TRUE(OsWriteFile((folder + (u"\\" + name) + u".txt").c_str(), "OQAAAAAAAAAAAAAA", 16));
    AcctCliTemplateList(TEMPLATE_SKILLS);
    size_t count = 0;
    SkillTemplate read;
    for (u32 id = 0; AcctCliTemplateNextTemplate(TEMPLATE_SKILLS, u"", id); ++count)
        EXPECT_EQ(AcctCliTemplateLoadSkill(id, read), u32(TEMPLATE_OK)) << StrToUtf8(AcctCliTemplateGetName(id));
    EXPECT_EQ(count, std::size(names));

    // A save takes the place of the template that has the name, whatever its file is called, and of no other.
    EXPECT_EQ(AcctCliTemplateSaveSkill(u"Who", {.primary = 2}), u32(TEMPLATE_OK));
    EXPECT_EQ(AcctCliTemplateSaveSkill(u"Build 1.5", {.primary = 3}), u32(TEMPLATE_OK));
    AcctCliTemplateForget(TEMPLATE_SKILLS);
    AcctCliTemplateList(TEMPLATE_SKILLS);
    const struct { const char16_t* name; u32 primary; } kept[] = {{u"Who", 2}, {u"Build 1.5", 3}, {u"Build 15", 1}};
    for (const auto& [name, primary] : kept) {
        const u32 id = AcctCliTemplateFind(TEMPLATE_SKILLS, name);
        ASSERT_NE(id, 0u);
        EXPECT_EQ(AcctCliTemplateLoadSkill(id, read), u32(TEMPLATE_OK));
        EXPECT_EQ(read.primary, primary) << StrToUtf8(name);
    }
    for (u32 next = 0; AcctCliTemplateNextTemplate(TEMPLATE_SKILLS, u"", next); next = 0)
        ASSERT_EQ(AcctCliTemplateDelete(next), u32(TEMPLATE_OK));
}
