#pragma once
#include "Game/Client/AcctCliTemplate.h"

#include <string>

// Functions that the template windows share.

// A template for skills or for equipment.
struct AnyTemplate {
    u32 kind = TEMPLATE_INVALID;                    // no template
    SkillTemplate skills = {};
    EquipmentTemplate equipment = {};
    bool operator==(const AnyTemplate&) const = default;
};
u32  TemplatesLoad(u32 id, AnyTemplate& loaded);    // like TemplatesSave, returns an AcctTemplateResult
u32  TemplatesSave(const char16_t* name, const AnyTemplate& source);
std::u16string TemplatesEncode(const AnyTemplate& source);
bool TemplatesDecode(u32 kind, const char16_t* code, AnyTemplate& decoded);    // false: `decoded` is empty

enum TemplateProblem : u32 {
    TEMPLATE_PROBLEM_LOCKED = 0x1,                  // templates can only be applied in an outpost
    TEMPLATE_PROBLEM_SECONDARY = 0x2,               // the character can't choose that secondary profession
    TEMPLATE_PROBLEM_CAMPAIGN = 0x4,                // the account doesn't have the secondary profession's campaign
    TEMPLATE_PROBLEM_CAMPAIGN_PVP = 0x8,            // the same for PvP characters
    TEMPLATE_PROBLEM_PROFESSION = 0x10,             // the template is for another primary profession
};
struct TemplateVerdict {
    bool isUsable = false;
    u32  problems = 0;                              // may be 0 even if the template isn't usable
    u32  primary = 0, secondary = 0;                // for equipment: the armour's profession, PROFESSION_UNKNOWN: any
};
TemplateVerdict TemplatesCheck(u32 agent, const AnyTemplate& source);
const char16_t* TemplatesGetProblemText(u32 agent, const TemplateVerdict& verdict);     // null: no known problem
bool TemplatesCanApply(u32 agent, const AnyTemplate& source);       // skills can't be applied while the party is locked
bool TemplatesApply(u32 agent, const AnyTemplate& source);          // false: nothing was sent

// Creates a template from the agent's current skills. For equipment, it only requests the data and returns no template:
// call TemplatesCaptureEquipment for each UI_MSG_EQUIPMENT_TEMPLATE_READY.
AnyTemplate TemplatesCapture(u32 agent, u32 kind);
bool TemplatesCaptureEquipment(u32 agent, u32 inventory, AnyTemplate& captured);

const char16_t* TemplatesGetKindName(u32 kind);
const char16_t* TemplatesGetOwnerTitle(u32 kind, const char16_t* encodedName);
const char16_t* TemplatesWrapWarning(const char16_t* encoded);
