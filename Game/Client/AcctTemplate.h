#pragma once
#include "Base/rtl/Array.h"

// A template is a skill bar with its attributes, or a set of PvP equipment. Players share templates as short codes.
//
// A code is a bit stream in the characters of the base64 alphabet. Each character contains six bits, and the lowest bit
// of each field comes first. Before fields that may grow, a field w contains their extra width.
//
//     skills     type 14 (4 bits), version 0 (4), w (2), primary and secondary profession (4 + 2w each),
//                count (4), w (4), count times: attribute (4 + w), rank (4); w (4), eight skills (8 + w each)
//     equipment  type 15 (4), version 0 (4), item width (4), upgrade width (4), count (3),
//                count times: slot (3), item, upgrade count (2), colour (4), upgrades
//
// Codes of older clients have no version. AcctTemplateDecode treats those of type 1 as equipment, and those of any
// other type as skills.

struct SkillTemplate {
    static constexpr u32 MAX_ATTRIBUTES = 12;
    s32 primary = 0;
    s32 secondary = 0;
    u32 attributeCount = 0;
    u32 attributes[MAX_ATTRIBUTES] = {};
    u32 ranks[MAX_ATTRIBUTES] = {};
    u32 skills[8] = {};
    bool operator==(const SkillTemplate&) const = default;
};
struct EquipmentTemplate {
    static constexpr u32 MAX_ITEMS = 7, MAX_UPGRADES = 3;
    struct Item {
        u32 slot = 0;
        u32 item = 0;                           // index of a PvP item
        u32 upgradeCount = 0;
        u32 upgrades[MAX_UPGRADES] = {};
        u32 color = 0;
        bool operator==(const Item&) const = default;
    };
    u32  itemCount = 0;
    Item items[MAX_ITEMS] = {};
    bool operator==(const EquipmentTemplate&) const = default;
};

// The template must be valid. The code ends with a terminator.
void AcctTemplateEncodeSkill(const SkillTemplate& source, TArray<char16_t>& code);
void AcctTemplateEncodeEquipment(const EquipmentTemplate& source, TArray<char16_t>& code);

// Both ignore any text after the code. If the code is invalid, they return false and clear the template.
bool AcctTemplateDecodeSkill(const char16_t* code, SkillTemplate& skills);
bool AcctTemplateDecodeEquipment(const char16_t* code, EquipmentTemplate& equipment);
enum AcctTemplateKind : u32 { TEMPLATE_SKILLS, TEMPLATE_EQUIPMENT, TEMPLATE_KINDS, TEMPLATE_INVALID = TEMPLATE_KINDS };
u32  AcctTemplateDecode(const char16_t* code);                  // returns the type, or TEMPLATE_INVALID

bool AcctTemplateUsesSecondary(const SkillTemplate& source);
bool AcctTemplateDropSecondaryIfIdle(SkillTemplate& source);    // returns whether the profession is used
