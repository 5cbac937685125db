#pragma once
#include "Engine/Text/Text.h"

#include <span>

// The rules of all skills.

constexpr u32 SKILL_COUNT = 3410;
constexpr u32 SKILL_NONE = SKILL_COUNT;             // used in fields that refer to a skill; an empty slot contains 0
constexpr u32 SKILL_NO_EFFECT = 2077;
constexpr u32 ATTRIBUTE_NONE = 51;
constexpr u32 TITLE_NONE = 48;

enum SkillType : u32 {                              // the types that the client uses
    SKILL_TYPE_NONE = 0, SKILL_TYPE_POSTURE = 3, SKILL_TYPE_CURSE, SKILL_TYPE_SPELL, SKILL_TYPE_BLESSING,
    SKILL_TYPE_AILMENT = 8, SKILL_TYPE_PLAIN = 10, SKILL_TYPE_RUNE = 12, SKILL_TYPE_ATTACK = 14, SKILL_TYPE_CALL,
    SKILL_TYPE_PLAIN_2, SKILL_TYPE_PASSIVE, SKILL_TYPE_READYING = 19, SKILL_TYPE_PET_ATTACK, SKILL_TYPE_RITUAL = 22,
    SKILL_TYPE_WEAPON_SPELL = 25, SKILL_TYPE_CHANT = 27, SKILL_TYPE_DISGUISE = 29,
    SKILL_TYPE_LAST = SKILL_TYPE_DISGUISE,
};
enum SkillFlag : u32 {
    SKILL_SHOWS_STRAIN = 0x1,
    SKILL_ELITE = 0x4,                              // only one on a skill bar
    SKILL_REPEATABLE = 0x10,                        // several copies can be on a skill bar
    SKILL_LIMITED = 0x80000,                        // at most three on a skill bar, and none on some maps
    SKILL_REPLACED = 0x400000,                      // displayed as its base skill
    SKILL_KEEPS_WALKING = 0x800000,
};

enum SkillTarget : u8 {                             // possible targets of a skill
    SKILL_ON_SELF, SKILL_ON_ANY, SKILL_ON_OTHERS, SKILL_ON_FRIEND, SKILL_ON_OTHER_FRIEND, SKILL_ON_FOE,
    SKILL_ON_DEAD_MEMBER, SKILL_ON_DEAD_PET, SKILL_ON_NONE, SKILL_ON_RESIDENT, SKILL_ON_NONE_2,
    SKILL_ON_DEAD_PLAYER, SKILL_ON_PLAYER, SKILL_ON_OTHER_PLAYER, SKILL_ON_MINION, SKILL_ON_DEAD_FRIEND,
    SKILL_ON_FOE_2, SKILL_ON_FRIENDLY_SPIRIT = 18, SKILL_ON_SPIRIT,
};

struct SkillScale { s32 atRank0 = 0, atRank15 = 0; };
struct SkillRecord {
    u8  chapter = 0;                                // 0: in all campaigns
    u32 type = 0;                                   // SkillType
    u32 flags = 0;                                  // SkillFlag
    u32 typeValues[5] = {};                         // distinguish skills of one type; the last one: an attack's weapons
    u8  profession = 0;
    u8  attribute = ATTRIBUTE_NONE;
    u8  title = TITLE_NONE;
    u32 baseSkill = SKILL_NONE;                     // the skill that this one is a version of
    u8  comboState = 0;
    u8  targetKind = SKILL_ON_SELF;                 // SkillTarget, for CharCliAgentMatchesTarget
    bool isInTemplates = false;
    u8  stat9 = 99;                                 // strain; 99: none
    u8  energyCode = 0;                             // for ConstSkillGetEnergy
    u8  sacrificePercent = 0;
    u8  castKind = 0;
    u16 adrenaline = 0;                             // 25 for each strike; 0: none needed
    f32 activationSeconds = 0;
    f32 aftercastSeconds = 0;
    SkillScale scales[3];
    u32 rechargeSeconds = 0;
    u32 sequences[2] = {};                          // of the caster's model
    u32 effects[6] = {SKILL_NO_EFFECT, SKILL_NO_EFFECT, SKILL_NO_EFFECT, SKILL_NO_EFFECT, SKILL_NO_EFFECT,
                      SKILL_NO_EFFECT};
    u32 iconFile = 0;
    u32 alternateIconFile = 0;
    u32 name = TextIdNone;
    u32 description = TextIdNone;
    u32 conciseDescription = TextIdNone;
};
const SkillRecord& ConstSkillGet(u32 skill);

s32  ConstSkillGetEnergy(u32 energyCode);           // -1: described in the skill's text
s32  ConstSkillScaleValue(s32 rank, s32 atRank0, s32 atRank15);
bool ConstSkillIsTypeGroup(u32 type);               // usable while walking

// Returns the slots, one bit for each, whose skills must be removed when the skill is put into the target slot.
u32  ConstSkillBarConflicts(u32 skill, u32 targetSlot, std::span<const u32, 8> bar);
