/*
 * Sends server messages to the account client and checks the events and state that follow, then
 * tests the codes of skill and equipment templates and the files that store them. The code tests
 * need no client: they encode, decode and compare, and WriteSkillCode builds codes with values out
 * of range. The file tests save, rename and delete through the client, then let it forget its list
 * and read the folders again, so that they check what is on disk and not just what is in memory.
 * They delete their templates at the end.
 */
#include "Base/Platform/OsPath.h"
#include "Base/rtl/BitStream.h"
#include "Game/Client/AcctCli.h"
#include "Game/Client/AcctCliTemplate.h"
#include "Game/Client/AcctTemplate.h"
#include "Game/Const/ConstItemPvp.h"
#include "Game/Const/ConstSkill.h"
#include "Tests/Game/Client/ClientTest.h"
#include "Tests/Seed.h"

#include <cstdlib>
#include <filesystem>
#include <set>

using AccountClient = ClientTest;

TEST_F(AccountClient, StoresFeaturesAndUnlockedContent) {
    using List = std::vector<u32>;
    RecordEvent(UI_MSG_ACCOUNT_FEATURE_CHANGED, "feature", "uuu");
    RecordEvent(UI_MSG_UPGRADE_LOCKED, "upgrade locked", "=");
    RecordEvent(UI_MSG_SKILL_UNLOCKED, "skill unlocked", "=");
    EXPECT_EQ(Send(MSG_ACCOUNT_FEATURE, 5u, 4u, 1u), "feature 5 4 1");
    // The available amount is the second value less the third: 4 - 1 = 3. With 4 and 9 it stops at
    // 0 and doesn't wrap around to a huge unsigned number.
    EXPECT_EQ(AcctCliGetFeatureAvailable(5), 3u);
    Send(MSG_ACCOUNT_FEATURE, 5u, 4u, 9u);
    EXPECT_EQ(AcctCliGetFeatureAvailable(5), 0u);
    EXPECT_EQ(AcctCliGetFeatureTotal(6), 0u);

    EXPECT_EQ(Send(MSG_SKILL_UNLOCKED, 100u, 0u), "skill unlocked 100");
    // A last value of 1 unlocks the skill without an event.
    EXPECT_EQ(Send(MSG_SKILL_UNLOCKED, 101u, 1u), "");
    EXPECT_TRUE(AcctCliGetUnlockedSkills().Get(101));
    // A full list replaces the earlier set instead of adding to it, so skill 101 is locked again.
    Send(MSG_UNLOCKED_SKILLS, List{2});
    EXPECT_FALSE(AcctCliGetUnlockedSkills().Get(101));

    // A list of upgrades applies when it is complete.
    GetServer().Send(MSG_PVP_UPGRADE, 12u, 2u, 7u, 8u);
    EXPECT_FALSE(AcctCliGetUnlockedUpgrades().Get(12));
    GetServer().Send(MSG_PVP_UPGRADES_END);
    EXPECT_TRUE(AcctCliGetUnlockedUpgrades().Get(12));
    EXPECT_EQ(Send(MSG_PVP_UPGRADE_LOCKED, 12u), "upgrade locked 12");
    EXPECT_EQ(Send(MSG_PVP_UPGRADE_LOCKED, 12u), "");

    // No results are expected here. The client has to survive 10,000 random messages on top of the
    // state from above.
    CRandom random(TestSeed());
    for (u32 i = 0; i < 10'000; ++i)
        GetServer().SendRandomMessage(AcctMsgTables, random);
}

TEST_F(AccountClient, PromotionsRunOneAtATime) {
    RecordEvent(UI_MSG_PROMOTION_STARTED, "started", "uuu");
    RecordEvent(UI_MSG_PROMOTION_REMINDER, "reminder", "uu");
    RecordEvent(UI_MSG_PROMOTION_ENDED, "ended", "u");
    EXPECT_EQ(AcctCliGetPromotion(), PROMOTION_NONE);
    EXPECT_EQ(Send(MSG_PROMOTION, 3u, 1000u, 5000u), "started 3 1000 5000");
    // Promotion 3 still runs, so this one waits without an event. It starts with its own values,
    // 400 and 9000, when 3 ends.
    EXPECT_EQ(Send(MSG_PROMOTION, 4u, 400u, 9000u), "");
    // Shortening from 1000 to 550 gives one reminder. Going on to 20 gives three at once, each
    // with the new time.
    EXPECT_EQ(Send(MSG_PROMOTION_SHORTENED, 3u, 550u), "reminder 3 550");
    EXPECT_EQ(Send(MSG_PROMOTION_SHORTENED, 3u, 900u), "");     // the server can't extend a promotion
    EXPECT_EQ(Send(MSG_PROMOTION_SHORTENED, 3u, 20u), "reminder 3 20; reminder 3 20; reminder 3 20");
    EXPECT_EQ(Send(MSG_PROMOTION_ENDED, 3u), "ended 3; started 4 400 9000");
    // Promotion 3 is no longer the current one, so a second end message must not end promotion 4.
    EXPECT_EQ(Send(MSG_PROMOTION_ENDED, 3u), "");
    EXPECT_EQ(AcctCliGetPromotion(), 4u);
}

static std::string EncodeTemplate(const auto& source, auto encode) {
    TArray<char16_t> code;
    encode(source, code);
    return StrToUtf8(code.Data());
}

TEST(AccountTemplate, CodesRoundTripAndInvalidOnesAreRejected) {
    SkillTemplate skills{.primary = 1};
    EXPECT_EQ(EncodeTemplate(skills, AcctTemplateEncodeSkill), "OQAAAAAAAAAAAAAA");
    EXPECT_EQ(EncodeTemplate(EquipmentTemplate(), AcctTemplateEncodeEquipment), "PkJA");

    constexpr u32 strength = 17, axe = 18, deathMagic = 5;      // of professions 1, 1 and 4
    // The values include cases that a codec could lose: a rank of 0, an empty skill slot between
    // others and the same skill twice.
    skills = {.primary = 1, .secondary = 4, .attributeCount = 3, .attributes = {strength, axe, deathMagic},
              .ranks = {12, 0, 8}, .skills = {100, 1, 0, 1}};
    TArray<char16_t> code;
    AcctTemplateEncodeSkill(skills, code);
    const std::u16string text = code.Data();
    SkillTemplate decoded;
    // A code can be followed by other text, which the decoder ignores from the bracket on.
    EXPECT_TRUE(AcctTemplateDecodeSkill((text + u"] and more").c_str(), decoded));
    EXPECT_EQ(decoded, skills);
    EXPECT_EQ(AcctTemplateDecode((u"\uFEFF\t " + text).c_str()), u32(TEMPLATE_SKILLS)) << "a copied code";

    EquipmentTemplate equipment{.itemCount = 2, .items = {{.slot = 1, .item = 339, .color = 13},
                                                          {.item = 1, .upgradeCount = 3, .upgrades = {1, 2, 389}}}};
    // The array still holds the skill code. The encoder must replace it, or the decoding below
    // would meet the wrong type.
    AcctTemplateEncodeEquipment(equipment, code);
    EquipmentTemplate decodedEquipment;
    EXPECT_TRUE(AcctTemplateDecodeEquipment(code.Data(), decodedEquipment));
    EXPECT_EQ(decodedEquipment, equipment);
    EXPECT_EQ(AcctTemplateDecode(code.Data()), u32(TEMPLATE_EQUIPMENT));

    // Rejects truncated codes, codes of the other type, other text, and templates that break a rule.
    EXPECT_FALSE(AcctTemplateDecodeSkill(text.substr(0, text.size() - 3).c_str(), decoded));
    // A failed decoding resets its output: this template was filled by the successful one above.
    EXPECT_EQ(decoded, SkillTemplate());
    EXPECT_FALSE(AcctTemplateDecodeSkill(code.Data(), decoded));
    EXPECT_EQ(AcctTemplateDecode(u"hello"), u32(TEMPLATE_INVALID));
    EXPECT_EQ(AcctTemplateDecode(u""), u32(TEMPLATE_INVALID));
    SkillTemplate invalid = skills;
    std::swap(invalid.primary, invalid.secondary);              // strength requires profession 1 as the primary one
    AcctTemplateEncodeSkill(invalid, code);
    EXPECT_FALSE(AcctTemplateDecodeSkill(code.Data(), decoded));
    // One item has color 1 instead of 13, the other the number PVP_ITEMS. The second item of the
    // template stays valid, so the first alone causes the rejection.
    for (const EquipmentTemplate::Item& invalidItem :
         {EquipmentTemplate::Item{.slot = 1, .item = 339, .color = 1}, {.slot = 1, .item = PVP_ITEMS, .color = 13}}) {
        equipment.items[0] = invalidItem;
        AcctTemplateEncodeEquipment(equipment, code);
        EXPECT_FALSE(AcctTemplateDecodeEquipment(code.Data(), decodedEquipment));
    }

    // The function returns whether the secondary profession stays. Without skill 100, attribute 5
    // still needs it. Lowering the count to 2 takes that attribute out, although the array still
    // contains it, and secondary becomes 0.
    skills.skills[0] = 0;
    EXPECT_TRUE(AcctTemplateDropSecondaryIfIdle(skills)) << "it has an attribute of the secondary profession";
    skills.attributeCount = 2;
    EXPECT_FALSE(AcctTemplateDropSecondaryIfIdle(skills));
    EXPECT_EQ(skills.secondary, 0);
}

// Writes a code without checking the values, as somebody could share it. All skills are the same, and all attributes.
static std::u16string WriteSkillCode(u32 profession, u32 attributeCount, u32 attribute, u32 rank, u32 skill) {
    constexpr u32 type = 14, version = 0, extraAttributeBits = 2, extraSkillBits = 4;
    TArray<u8> bytes;
    BitWriter writer(bytes);
    // A header of 26 bits. Its last field says how many bits an attribute takes beyond 4: 2 more
    // make 6, enough for 63. In the same way a skill takes 8 + 4 = 12 bits, enough for 4095; 11
    // bits would end at 2047, below the 3212 that a test needs.
    for (const auto& [bitCount, value] : {std::pair{4u, type}, {4, version}, {2, 0}, {4, profession}, {4, 0},
                                          {4, attributeCount}, {4, extraAttributeBits}})
        writer.Write(bitCount, value);
    for (u32 i = 0; i < attributeCount; ++i) {
        writer.Write(4 + extraAttributeBits, attribute);
        writer.Write(4, rank);
    }
    writer.Write(4, extraSkillBits);
    for (u32 i = 0; i < 8; ++i)
        writer.Write(8 + extraSkillBits, skill);
    writer.Flush();
    std::u16string code;
    for (BitReader reader(bytes); !reader.AtEnd();)
        code += u"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/"[reader.Read(6)];
    return code;
}

TEST(AccountTemplate, CodesWithValuesBeyondLimitsAreRejected) {
    constexpr u32 fighter = 1, lastProfession = 10, strength = 17, lastSkill = 3212;
    // Pairs of values at and beyond a limit: 11 and 12 attributes, rank 12 and 13, skill 3212 and
    // SKILL_COUNT, profession 10 and 11. Fields of four bits can hold up to 15, so the decoder has
    // to refuse the excess by itself.
    const struct { u32 profession, attributeCount, rank, skill; bool isValid; } cases[] = {
        {fighter, 11, 12, 3201, true},
        {fighter, 12, 12, 3201, false},
        {fighter, 1, 13, 3201, false},
        {fighter, 1, 0, lastSkill, true},
        {fighter, 1, 0, SKILL_COUNT, false},
        {0, 0, 0, 0, false},
        {lastProfession, 0, 0, 0, true},
        {lastProfession + 1, 0, 0, 0, false},
    };
    for (const auto& c : cases) {
        SkillTemplate decoded;
        const std::u16string code = WriteSkillCode(c.profession, c.attributeCount, strength, c.rank, c.skill);
        EXPECT_EQ(AcctTemplateDecodeSkill(code.c_str(), decoded), c.isValid)
            << c.profession << ", " << c.attributeCount << ", " << c.rank << ", " << c.skill;
    }
}

static void DeleteTemplatesInRootFolder() {
    // Starts from 0 again after each deletion, because the template to continue from is gone.
    // ASSERT_EQ leaves the function if a deletion fails; otherwise the loop could find the same
    // template forever.
    for (u32 id = 0; AcctCliTemplateNextTemplate(TEMPLATE_SKILLS, u"", id); id = 0)
        ASSERT_EQ(AcctCliTemplateDelete(id), u32(TEMPLATE_OK));
}

TEST_F(AccountClient, SavesTemplatesAsFilesInFolders) {
    RecordEvent(UI_MSG_TEMPLATE_ADDED, "added", "=");
    RecordEvent(UI_MSG_TEMPLATE_CHANGED, "changed", "=");
    RecordEvent(UI_MSG_TEMPLATE_REMOVED, "removed", "=");
    const SkillTemplate skills{.primary = 1, .skills = {1}};
    const auto listNames = [](const char16_t* folder) {
        std::string names;
        for (u32 id = 0; AcctCliTemplateNextTemplate(TEMPLATE_SKILLS, folder, id);)
            names += StrToUtf8(AcctCliTemplateGetName(id)) + ";";
        return names;
    };
    // Nothing is left of this name once spaces, dots and the question mark are removed.
    EXPECT_EQ(AcctCliTemplateSaveSkill(u" ? ..", skills), u32(TEMPLATE_BAD_NAME));
    EXPECT_EQ(AcctCliTemplateSaveSkill(u"  ..my.build?  ", skills), u32(TEMPLATE_OK));
    // The parts that consist of dots are dropped and don't lead upwards, so this becomes Healer in
    // the folder PvP.
    EXPECT_EQ(AcctCliTemplateSaveSkill(u"\\PvP\\..\\..\\Healer", skills), u32(TEMPLATE_OK));
    EXPECT_EQ(AcctCliTemplateSaveSkill(u"Old\\PvP\\Other", skills), u32(TEMPLATE_OK));
    // The ids in order: 1 is my.build, 2 PvP, 3 Healer, 4 Old, 5 the PvP inside Old, and 6 Other.
    EXPECT_EQ(TakeEvents(), "added 1; added 3; added 6") << "their folders have ids, too";
    // Names are compared without regard to case, so this overwrites template 1 instead of adding
    // one.
    EXPECT_EQ(AcctCliTemplateSaveSkill(u"My.Build", skills), u32(TEMPLATE_OK));
    EXPECT_EQ(TakeEvents(), "changed 1");

    // Reading the folders from the disk finds the same templates.
    AcctCliTemplateForget(TEMPLATE_SKILLS);
    EXPECT_EQ(listNames(u""), "");
    AcctCliTemplateList(TEMPLATE_SKILLS);
    // A listing covers the folder itself and not its subfolders. Case and a leading backslash make
    // no difference, as the next line shows.
    EXPECT_EQ(listNames(u"\\"), "my.build;");
    EXPECT_EQ(listNames(u"pvp\\"), "Healer;");
    u32 healer = 0, other = 0, folder = 0;
    ASSERT_TRUE(AcctCliTemplateNextTemplate(TEMPLATE_SKILLS, u"\\PvP\\", healer));
    ASSERT_TRUE(AcctCliTemplateNextTemplate(TEMPLATE_SKILLS, u"\\Old\\PvP\\", other));
    EXPECT_TRUE(AcctCliTemplateNextFolder(TEMPLATE_SKILLS, u"\\Old\\", folder));
    EXPECT_STREQ(StrToUtf8(AcctCliTemplateGetFolderName(folder)).c_str(), "\\Old\\PvP");

    // Renaming doesn't replace other templates, and keeps the content of one that was never loaded.
    EXPECT_EQ(AcctCliTemplateRename(healer, u"MY.BUILD."), u32(TEMPLATE_FILE_FAILED));
    EXPECT_EQ(AcctCliTemplateRename(other, u"Old\\PvP\\OTHER"), u32(TEMPLATE_OK));
    EXPECT_STREQ(StrToUtf8(AcctCliTemplateGetName(other)).c_str(), "OTHER");
    // A name without a folder means the root, so this moves the template out of PvP.
    EXPECT_EQ(AcctCliTemplateRename(healer, u"Archer"), u32(TEMPLATE_OK));
    const u32 renamed = AcctCliTemplateFind(TEMPLATE_SKILLS, u"Archer");
    ASSERT_NE(renamed, 0u);
    SkillTemplate loaded;
    EXPECT_EQ(AcctCliTemplateLoadSkill(renamed, loaded), u32(TEMPLATE_OK));
    EXPECT_EQ(loaded, skills);
    char16_t path[TEMPLATE_PATH_SIZE];
    AcctCliTemplateGetFolderPath(TEMPLATE_SKILLS, path);
    const std::u16string file = std::u16string(path) + u"\\Old\\PvP\\Other.txt";
    // Replaces the file without the client's knowledge. Loading has to read the new content and
    // reject it.
    EXPECT_TRUE(OsWriteFile(file.c_str(), "?", 1));
    EXPECT_EQ(AcctCliTemplateLoadSkill(other, loaded), u32(TEMPLATE_BAD_CODE));
    EXPECT_EQ(AcctCliTemplateRename(other, u"Scout"), u32(TEMPLATE_BAD_CODE)) << "an empty one would replace it";
    DeleteTemplatesInRootFolder();
    // This one is in a subfolder, which the function above doesn't visit.
    EXPECT_EQ(AcctCliTemplateDelete(other), u32(TEMPLATE_OK));
}

// Players share template files, and can give them names that the client itself wouldn't use.
TEST_F(AccountClient, LoadsTemplateFilesWithAnyName) {
    char16_t folder[TEMPLATE_PATH_SIZE];
    AcctCliTemplateGetFolderPath(TEMPLATE_SKILLS, folder);
    OsCreateDirectoryPath(folder, OsPathWithParents);
    const std::u16string names[] = {u"Build 1.5", u"Build 15", u"Dr. No", u"Who?",
                                    u"A: b",      u"Trail ",   u"v2..",   u" Lead"};
    // Written directly to the disk, because saving through the client would clean the names. 16 is
    // the length of the code.
    for (const std::u16string& name : names)
        EXPECT_TRUE(OsWriteFile((folder + (u"\\" + name) + u".txt").c_str(), "OQAAAAAAAAAAAAAA", 16));
    AcctCliTemplateList(TEMPLATE_SKILLS);
    size_t count = 0;
    SkillTemplate loaded;
    for (u32 id = 0; AcctCliTemplateNextTemplate(TEMPLATE_SKILLS, u"", id); ++count)
        EXPECT_EQ(AcctCliTemplateLoadSkill(id, loaded), u32(TEMPLATE_OK)) << StrToUtf8(AcctCliTemplateGetName(id));
    EXPECT_EQ(count, std::size(names));

    // Saving replaces the template with this name, even if its file is called differently, and no other template.
    for (const char16_t* name : {u"Who", u"Lead"})
        EXPECT_EQ(AcctCliTemplateSaveSkill(name, {.primary = 2}), u32(TEMPLATE_OK));
    // Must not touch Build 15, which differs just by the dot. The table below expects that one to
    // keep profession 1.
    EXPECT_EQ(AcctCliTemplateSaveSkill(u"Build 1.5", {.primary = 3}), u32(TEMPLATE_OK));
    AcctCliTemplateForget(TEMPLATE_SKILLS);
    AcctCliTemplateList(TEMPLATE_SKILLS);
    const struct { const char16_t* name; u32 primary; } expected[] = {
        {u"Who", 2}, {u"Lead", 2}, {u"Build 1.5", 3}, {u"Build 15", 1},
    };
    for (const auto& [name, primary] : expected) {
        const u32 id = AcctCliTemplateFind(TEMPLATE_SKILLS, name);
        ASSERT_NE(id, 0u);
        EXPECT_EQ(AcctCliTemplateLoadSkill(id, loaded), u32(TEMPLATE_OK));
        EXPECT_EQ(loaded.primary, primary) << StrToUtf8(name);
    }
    DeleteTemplatesInRootFolder();
}

// Lists the templates that the player will find after the next start, such as "Healer 1". The number is the primary
// profession or, for equipment, the item.
static std::string ReadTemplatesAgain() {
    // The set sorts the lines, so the result doesn't depend on the order in which templates are
    // listed.
    std::set<std::string> lines;
    for (u32 kind : {TEMPLATE_SKILLS, TEMPLATE_EQUIPMENT}) {
        AcctCliTemplateForget(kind);
        AcctCliTemplateList(kind);
        for (u32 id = 0; AcctCliTemplateNextTemplate(kind, u"\\", id);) {
            SkillTemplate skills;
            EquipmentTemplate equipment;
            const u32 result = kind == TEMPLATE_SKILLS ? AcctCliTemplateLoadSkill(id, skills)
                                                       : AcctCliTemplateLoadEquipment(id, equipment);
            EXPECT_EQ(result, u32(TEMPLATE_OK));
            const u32 content = kind == TEMPLATE_SKILLS ? u32(skills.primary) : equipment.items[0].item;
            lines.insert(StrFormat("%s %u", StrToUtf8(AcctCliTemplateGetName(id)).c_str(), content));
        }
    }
    std::string all;
    for (const std::string& line : lines)
        all += (all.empty() ? "" : ", ") + line;
    return all;
}

TEST_F(AccountClient, OtherTemplatesAreNeverLost) {
    const auto deleteAll = [] {
        // Works on the disk and not through the client, so files that the client doesn't know,
        // such as Gift.txt, go too.
        std::filesystem::remove_all(std::getenv("XDG_DATA_HOME") + std::string("/Templates"));
    };
    const auto renameHealer = [](const char16_t* newName) {
        return AcctCliTemplateRename(AcctCliTemplateFind(TEMPLATE_SKILLS, u"Healer"), newName);
    };
    // Each row expects the full content of both kinds after its change, so a lost template shows.
    // Skills and equipment can share a name, but two skill templates can't. In the row about a
    // folder, Water.txt is already a file, so no folder can take that name.
    const struct {
        const char* name;
        std::function<u32()> change;                // returns an AcctTemplateResult
        u32 result;
        const char* stored;
    } rows[] = {
        {"save", [] { return AcctCliTemplateSaveSkill(u"Archer", {.primary = 3}); }, TEMPLATE_OK,
         "Archer 3, Arena 40, Healer 1, Water 2"},
        {"rename", [&] { return renameHealer(u"Mender"); }, TEMPLATE_OK, "Arena 40, Mender 1, Water 2"},
        {"rename to capitals", [&] { return renameHealer(u"HEALER"); }, TEMPLATE_OK, "Arena 40, HEALER 1, Water 2"},
        {"rename to the name of equipment", [&] { return renameHealer(u"Arena"); }, TEMPLATE_OK,
         "Arena 1, Arena 40, Water 2"},
        {"rename to an existing name", [&] { return renameHealer(u"water"); }, TEMPLATE_FILE_FAILED,
         "Arena 40, Healer 1, Water 2"},
        {"rename to a file that was copied into the folder meanwhile",
         [&] {
             // The client listed the folder before this file appeared, so its own list can't warn
             // it. The rename has to notice the file on the disk.
             char16_t folder[TEMPLATE_PATH_SIZE];
             AcctCliTemplateGetFolderPath(TEMPLATE_SKILLS, folder);
             EXPECT_TRUE(OsWriteFile((folder + std::u16string(u"\\Gift.txt")).c_str(), "OgAAAAAAAAAAAAAA", 16));
             return renameHealer(u"Gift");
         },
         TEMPLATE_FILE_FAILED, "Arena 40, Gift 2, Healer 1, Water 2"},
        {"rename into a folder that can't be created", [&] { return renameHealer(u"Water.txt\\Healer"); },
         TEMPLATE_FILE_FAILED, "Arena 40, Healer 1, Water 2"},
        {"delete", [] { return AcctCliTemplateDelete(AcctCliTemplateFind(TEMPLATE_SKILLS, u"Healer")); }, TEMPLATE_OK,
         "Arena 40, Water 2"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        deleteAll();
        // The client still remembers the templates of the previous row. Reading the deleted
        // folders makes it forget them before new ones are saved.
        ReadTemplatesAgain();
        AcctCliTemplateSaveSkill(u"Healer", {.primary = 1});
        AcctCliTemplateSaveSkill(u"Water", {.primary = 2});
        AcctCliTemplateSaveEquipment(u"Arena", {1, {{.item = 40}}});
        EXPECT_EQ(row.change(), row.result);
        EXPECT_EQ(ReadTemplatesAgain(), row.stored);
    }
    deleteAll();
}
