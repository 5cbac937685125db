/*
 * Turns one skill and a chosen criterion into the list group the skill belongs to: a key that
 * identifies the group, its sort order and its heading. SkListGetGroup reads the skill's record
 * and hands the relevant field to one helper per criterion. Nothing is stored between calls, and
 * the agent matters only when grouping by profession. Keys of different criteria overlap, so they
 * can be compared only within one grouping.
 */
#include "Ui/Game/Skill/SkListGrouping.h"
#include "Game/Client/ChCliAttrib.h"
#include "Game/Client/ChCliSkill.h"
#include "Game/Const/ConstChapter.h"
#include "Game/Const/ConstSkill.h"
#include "Game/Const/ConstTitle.h"
#include "Ui/Game/Skill/GmCtlSkStat.h"
#include "Ui/Game/Skill/GmSkHelpers.h"

#include <cmath>

namespace {

// Names without a number continue from the one before, so TEXT_OTHER_PROFESSION is 57819.
// Inserting a name shifts those after it.
enum : u32 {
    TEXT_NO_ATTRIBUTE = 886, TEXT_ALL_CAMPAIGNS = 888, TEXT_NO_COST = 892,
    TEXT_NO_PROFESSION = 57818, TEXT_OTHER_PROFESSION, TEXT_PRIMARY, TEXT_OF_PROFESSION, TEXT_SECONDARY,
    TEXT_ADRENALINE = 58915, TEXT_ENERGY, TEXT_NO_RECHARGE, TEXT_NEVER_RECHARGES, TEXT_RECHARGE, TEXT_INSTANT,
    TEXT_ACTIVATION,
    TEXT_ELITE = 59869, TEXT_COMMON,
};

// The key is also the order, so these groups sort by number.
SkListGroup MakeNumberedGroup(u32 key, u32 text, u32 number) {
    return {key, key, TextEncodeIdArgs(text, {{TextNum1, number}})};
}

SkListGroup GroupByAttribute(u32 skill) {
    const SkillRecord& record = ConstSkillGet(skill);
    if (record.attribute != ATTRIBUTE_NONE)
        return {record.attribute, 0, GmSkGetAttributeText(skill)};
    // Title keys start just above ATTRIBUTE_NONE, so that title 0 doesn't share the key of the
    // last group. Order 1 puts titles after all attributes.
    if (record.title != TITLE_NONE)
        return {ATTRIBUTE_NONE + 1u + record.title, 1, TextEncodeId(ConstTitleGetName(record.title))};
    return {ATTRIBUTE_NONE, 2, TextEncodeId(TEXT_NO_ATTRIBUTE)};
}

SkListGroup GroupByCost(u32 skill) {
    // The bases keep equal amounts apart and sort the kinds: no cost (0), then adrenaline, then
    // energy. 5 strikes give 0x10005, 5 energy 0x20005.
    constexpr u32 adrenalineKeys = 0x10000, energyKeys = 0x20000;
    // Energy is checked first, so a skill that also needs adrenaline is grouped by its energy.
    if (const s32 energy = ConstSkillGetEnergy(ConstSkillGet(skill).energyCode); energy > 0)
        return MakeNumberedGroup(energyKeys + u32(energy), TEXT_ENERGY, u32(energy));
    const u32 strikes = SkStatGetAdrenalineStrikes(skill);
    return strikes ? MakeNumberedGroup(adrenalineKeys + strikes, TEXT_ADRENALINE, strikes)
                   : MakeNumberedGroup(0, TEXT_NO_COST, 0);
}

// Skills without a profession are first, then those of the agent's professions.
SkListGroup GroupByProfession(u32 profession, u32 agent) {
    enum Order : u32 { NONE, PRIMARY, SECONDARY, OTHER, WITHOUT_AGENT, ORDER_COUNT };
    // Indexed by Order, so both lists must keep the same sequence.
    constexpr u32 texts[ORDER_COUNT] = {TEXT_NO_PROFESSION, TEXT_PRIMARY, TEXT_SECONDARY, TEXT_OTHER_PROFESSION,
                                        TEXT_OF_PROFESSION};
    // Remains if the agent has neither profession. Such groups share this order but keep separate
    // keys.
    Order order = OTHER;
    if (!profession)
        order = NONE;
    else if (!agent)
        order = WITHOUT_AGENT;
    else if (profession == CharCliGetPrimaryProfession(agent))
        order = PRIMARY;
    else if (profession == CharCliGetSecondaryProfession(agent))
        order = SECONDARY;
    const char16_t* label = TextEncodeIdArgs(texts[order], {{TextEncoded1, GmSkProfessionText(profession)}});
    return {.key = profession, .order = order, .label = label};
}

SkListGroup GroupByChapter(u32 chapter) {
    const u32 text = chapter ? ConstChapterGetText2(chapter) : u32(TEXT_ALL_CAMPAIGNS);
    return {.key = chapter, .order = chapter, .label = TextEncodeId(text)};
}

SkListGroup GroupByRarity(bool isElite) {
    if (isElite)
        return {.key = 0, .order = 0, .label = TextEncodeId(TEXT_ELITE)};
    return {.key = 1, .order = 1, .label = TextEncodeId(TEXT_COMMON)};
}

SkListGroup GroupByRecharge(u32 seconds) {
    // Must come first, or the special value would be shown as a number of seconds.
    if (seconds == SKILL_RECHARGE_NEVER)
        return MakeNumberedGroup(seconds, TEXT_NEVER_RECHARGES, 0);
    return MakeNumberedGroup(seconds, seconds ? TEXT_RECHARGE : TEXT_NO_RECHARGE, seconds);
}

SkListGroup GroupByActivation(f32 seconds) {
    // Whole milliseconds make a exact key from a fraction: 0.75 gives 750. Anything that rounds to
    // 0 counts as instant.
    const u32 ms = u32(std::lround(seconds * 1000));
    const char16_t* label = TextEncodeId(TEXT_INSTANT);
    if (ms)
        label = TextEncodeIdArgs(TEXT_ACTIVATION, {{TextEncoded1, GmSkFormatTime(seconds)}});
    return {.key = ms, .order = ms, .label = label};
}

// Returns the key of a group by type. Types with different names have different keys.
u32 GetTypeKey(const SkillRecord& record) {
    constexpr u32 noCombo = 4, noProfession = 11;       // the smallest values that no skill has
    u32 type = record.type, variant = 0, combo = noCombo, profession = noProfession;
    // Types not listed here keep the defaults and differ by type alone.
    switch (record.type) {
    case SKILL_TYPE_PLAIN_2:
        type = SKILL_TYPE_PLAIN;
        break;
    case SKILL_TYPE_ATTACK:
        variant = record.typeValues[4];             // the weapons
        combo = record.comboState;
        break;
    case SKILL_TYPE_BLESSING:
        variant = record.flags & SKILL_KEEPS_WALKING ? 1 : 0;
        break;
    case SKILL_TYPE_RITUAL:
        profession = record.profession;
        break;
    }
    // Profession takes bits 0 to 7, type 8 to 15, variant 16 to 27 and combo 28 to 31. A larger
    // value would spill into the next field.
    return combo << 28 | variant << 16 | type << 8 | profession;
}

}  // namespace

SkListGroup SkListGetGroup(u32 grouping, u32 skill, u32 agent) {
    const SkillRecord& record = ConstSkillGet(skill);
    switch (grouping) {
    case SKLIST_GROUP_CHAPTER: return GroupByChapter(record.chapter);
    case SKLIST_GROUP_COST: return GroupByCost(skill);
    case SKLIST_GROUP_RARITY: return GroupByRarity(record.flags & SKILL_ELITE);
    case SKLIST_GROUP_PROFESSION: return GroupByProfession(record.profession, agent);
    case SKLIST_GROUP_RECHARGE: return GroupByRecharge(record.rechargeSeconds);
    case SKLIST_GROUP_TYPE: return {.key = GetTypeKey(record), .order = 0, .label = GmSkGetTypeText(skill)};
    case SKLIST_GROUP_ACTIVATION: return GroupByActivation(record.activationSeconds);
    // Also handles unknown criteria.
    default: return GroupByAttribute(skill);
    }
}
