#pragma once
#include "Base/rtl/Array.h"

// Templates: a skill bar with its attributes, or a set of PvP equipment, as a short code that players share.
//
// The code is a bit stream, lowest bit of each field first, in the characters of the base64 alphabet: the first
// character contains the first six bits. Before fields whose size may grow, there is a width code w.
//
//     skills     type 14 (4 bits), version 0 (4), w (2), primary and secondary profession (4 + 2w each),
//                count (4), w (4), count times: attribute (4 + w), rank (4); w (4), eight skills (8 + w each)
//     equipment  type 15 (4), version 0 (4), item width (4), upgrade width (4), count (3),
//                count times: slot (3), item, upgrade count (2), colour (4), upgrades
//
// Codes of older clients have no version and another type: 1 is equipment, anything else a skill template.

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

// The result includes a terminator. The template must be valid.
void AcctTemplateEncodeSkill(const SkillTemplate& source, TArray<char16_t>& code);
void AcctTemplateEncodeEquipment(const EquipmentTemplate& source, TArray<char16_t>& code);

// Text after the code is ignored. Return false for an invalid code; the template is then empty.
bool AcctTemplateDecodeSkill(const char16_t* code, SkillTemplate& out);
bool AcctTemplateDecodeEquipment(const char16_t* code, EquipmentTemplate& out);
enum AcctTemplateKind : u32 { TEMPLATE_SKILLS, TEMPLATE_EQUIPMENT, TEMPLATE_KINDS, TEMPLATE_INVALID = TEMPLATE_KINDS };
u32  AcctTemplateDecode(const char16_t* code);

bool AcctTemplateUsesSecondary(const SkillTemplate& source);
bool AcctTemplateDropSecondaryIfIdle(SkillTemplate& source);    // returns whether it was removed
