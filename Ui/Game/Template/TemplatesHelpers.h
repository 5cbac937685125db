#pragma once
#include "Game/Client/AcctCliTemplate.h"

#include <string>

// The rules that the template windows share.

// A template of either kind.
struct AnyTemplate {
    u32 kind = TEMPLATE_INVALID;                    // none
    SkillTemplate skills = {};
    EquipmentTemplate equipment = {};
    bool operator==(const AnyTemplate&) const = default;
};
u32  TemplatesLoad(u32 id, AnyTemplate& out);       // both: AcctTemplateResult
u32  TemplatesSave(const char16_t* name, const AnyTemplate& source);
std::u16string TemplatesEncode(const AnyTemplate& source);
bool TemplatesDecode(u32 kind, const char16_t* code, AnyTemplate& out);     // false: an empty one of that kind

enum TemplateProblem : u32 {
    TEMPLATE_PROBLEM_LOCKED = 0x1,                  // not here and now
    TEMPLATE_PROBLEM_SECONDARY = 0x2,               // the character can't take that profession
    TEMPLATE_PROBLEM_CAMPAIGN = 0x4,                // the account lacks the campaign that brought it
    TEMPLATE_PROBLEM_CAMPAIGN_PVP = 0x8,
    TEMPLATE_PROBLEM_PROFESSION = 0x10,             // it is for another primary profession
};
struct TemplateVerdict {
    bool isUsable = false;
    u32  problems = 0;                              // may be none though it isn't usable
    u32  primary = 0, secondary = 0;                // of equipment: what its armour is for, PROFESSION_UNKNOWN for all
};
TemplateVerdict TemplatesCheck(u32 agent, const AnyTemplate& source);
const char16_t* TemplatesGetProblemText(u32 agent, const TemplateVerdict& verdict);     // or null
bool TemplatesCanApply(u32 agent, const AnyTemplate& source);       // skills also wait while the party is locked
bool TemplatesApply(u32 agent, const AnyTemplate& source);          // false: nothing was sent

// What an agent has now. Its equipment has to be asked for: call the second with each UI_MSG_EQUIPMENT_TEMPLATE_READY.
AnyTemplate TemplatesCapture(u32 agent, u32 kind);                  // none yet of equipment
bool TemplatesCaptureEquipment(u32 agent, u32 inventory, AnyTemplate& out);

const char16_t* TemplatesGetKindName(u32 kind);
const char16_t* TemplatesGetOwnerTitle(u32 kind, const char16_t* codedName);
const char16_t* TemplatesWrapWarning(const char16_t* coded);
