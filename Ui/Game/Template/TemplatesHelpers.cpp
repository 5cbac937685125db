#include "Ui/Game/Template/TemplatesHelpers.h"
#include "Game/Client/ChCliAttrib.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/ChCliSkill.h"
#include "Game/Client/CharData.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PyCli.h"
#include "Game/Const/ConstChapter.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstItemPvp.h"
#include "Game/Const/ConstSkill.h"
#include "Item/ItCliRequest.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/Game/Skill/GmSkHelpers.h"

#include <ranges>

namespace {

std::span<const EquipmentTemplate::Item> GetItems(const EquipmentTemplate& source) {
    return std::span(source.items).first(source.itemCount);
}

// Checks whether the account has the secondary profession's campaign, which is separate for normal and PvP characters.
// Returns 0 if the player's type of character has it. Otherwise, returns the problems of both types, because the text
// for the player mentions both.
u32 GetCampaignProblems(u32 secondary) {
    const u32 campaignBit = 1u << ConstCharGetProfessionChapter(secondary);
    u32 problems = 0;
    if (!(MsCliGetChapterMask() & campaignBit))
        problems |= TEMPLATE_PROBLEM_CAMPAIGN;
    if (!(MsCliGetPvpCampaignMask() & campaignBit))
        problems |= TEMPLATE_PROBLEM_CAMPAIGN_PVP;
    const bool isPvpCharacter = CharCliIsOwnFlag800();
    const u32 problemForCharacter = isPvpCharacter ? TEMPLATE_PROBLEM_CAMPAIGN_PVP : TEMPLATE_PROBLEM_CAMPAIGN;
    return problems & problemForCharacter ? problems : 0;
}

// Checks the primary profession, and for the player's character also whether it can have the secondary one.
TemplateVerdict TemplatesCheckSkills(u32 agent, const SkillTemplate& source) {
    TemplateVerdict verdict = {.primary = u32(source.primary), .secondary = u32(source.secondary)};
    if (CharCliGetPrimaryProfession(agent) != verdict.primary)
        verdict.problems |= TEMPLATE_PROBLEM_PROFESSION;
    if (agent != CharCliGetOwnAgentId() || !AcctTemplateUsesSecondary(source))
        return verdict;
    verdict.problems |= GetCampaignProblems(verdict.secondary);
    const bool canChooseSecondary = CharCliGetProfessionBits(agent) >> verdict.secondary & 1;
    if (!canChooseSecondary)
        verdict.problems |= TEMPLATE_PROBLEM_SECONDARY;
    return verdict;
}

// Updates the verdict for a piece of armour or an upgrade that only this profession can use.
void CheckProfession(u32 agent, u32 profession, TemplateVerdict& verdict) {
    if (profession == PVP_ANY_PROFESSION)
        return;
    verdict.primary = profession;
    if (profession != CharCliGetPrimaryProfession(agent))
        verdict.problems |= TEMPLATE_PROBLEM_PROFESSION;
}
// Checks the profession of the armour. Heroes wear their own armour, so a template for a hero only contains upgrades
// for it.
TemplateVerdict TemplatesCheckEquipment(u32 agent, const EquipmentTemplate& source) {
    TemplateVerdict verdict = {.primary = PVP_ANY_PROFESSION};
    for (const EquipmentTemplate::Item& item : GetItems(source)) {
        const bool isArmor = GmItemHasArmorSlot(1u << item.slot);
        if (!isArmor)
            continue;
        if (item.item) {
            CheckProfession(agent, ConstItemPvpGetItem(item.item).profession, verdict);
            continue;
        }
        // Check the first upgrade last, so that it determines `primary`.
        for (u32 i = item.upgradeCount; i > 0; --i)
            CheckProfession(agent, ConstItemPvpGetMod(item.upgrades[i - 1]).profession, verdict);
    }
    return verdict;
}

void TemplatesApplySkills(u32 agent, const SkillTemplate& source) {
    if (AcctTemplateUsesSecondary(source))
        CharCliSendRequest71(agent, u32(source.secondary));
    if (CharCliAttribHasAgent(agent))
        CharCliAttribApplyAll(agent, std::span(source.attributes).first(source.attributeCount),
                              std::span(source.ranks).first(source.attributeCount));
    CharCliSkillbarChangeAll(agent, source.skills);
}

// Returns the item that the template puts into a slot. An entry without an item only has upgrades: for the player's
// character, they apply to the PvP item that it wears there. Heroes have no PvP items, so they keep what they wear (0).
u32 GetNewItem(const EquipmentTemplate::Item& entry, u32 worn, bool isPlayer) {
    if (isPlayer && !entry.item)
        return ItCliGetPvpItemId(worn);
    return entry.item;
}

// Never replaces equipment that was found or bought in the world. Returns false if nothing was changed.
bool TemplatesApplyEquipment(u32 agent, const EquipmentTemplate& source) {
    constexpr u32 fromTemplate = 255;
    const u32 inventory = GmItemGetAgentItems(agent);
    const bool isPlayer = agent == CharCliGetOwnAgentId();
    bool hasChanged = false;
    for (const EquipmentTemplate::Item& item : GetItems(source)) {
        const u32 worn = ItCliGetEquippedItem(inventory, item.slot);
        const bool isWornFromWorld = worn && !(ItCliGetItemInfo(worn).flags & ITEM_PVP);
        if (isWornFromWorld)
            continue;
        const u32 newItem = GetNewItem(item, worn, isPlayer);
        const bool hasNothingToChange = isPlayer && !newItem;       // heroes can still get the upgrades
        if (hasNothingToChange)
            continue;
        const auto upgrades = std::span(item.upgrades).first(item.upgradeCount);
        ItCliSetPvpEquipment(inventory, newItem, upgrades, item.color, item.slot, fromTemplate);
        hasChanged = true;
    }
    return hasChanged;
}

// Adds the attributes that have ranks.
void CaptureAttributes(u32 agent, SkillTemplate& captured) {
    constexpr u32 maxCount = SkillTemplate::MAX_ATTRIBUTES - 1;     // a template code has room for one fewer
    if (!CharCliAttribHasAgent(agent))
        return;
    u32 cursor = 0;
    while (captured.attributeCount < maxCount) {
        const AttributeEntry* entry = CharCliAttribNextListed(agent, cursor);
        if (!entry)
            return;
        if (entry->rank <= 0)
            continue;
        const u32 index = captured.attributeCount;
        captured.attributes[index] = entry->attribute;
        captured.ranks[index] = std::min(u32(entry->rank), CHAR_MAX_RANK);
        ++captured.attributeCount;
    }
}
// Creates a template from the agent's professions, attributes and skills.
SkillTemplate TemplatesCaptureSkills(u32 agent) {
    const auto validOrNone = [](u32 profession) { return profession < PROFESSION_COUNT ? s32(profession) : 0; };
    SkillTemplate captured = {.primary = validOrNone(CharCliGetPrimaryProfession(agent)),
                              .secondary = validOrNone(CharCliGetSecondaryProfession(agent))};
    CaptureAttributes(agent, captured);
    for (u32 slot = 0; slot < SKILLBAR_SLOTS; ++slot) {
        const u32 skill = GmSkGetStoredSkill(CharCliGetSkillbarSlot(agent, slot).skill);
        // Leave out skills that aren't allowed in templates. They would make the template's code invalid.
        captured.skills[slot] = ConstSkillGet(skill).isInTemplates ? skill : 0;
    }
    AcctTemplateDropSecondaryIfIdle(captured);
    return captured;
}

// `problems` has at least one of the two problems with the campaign.
u32 GetCampaignProblemText(u32 problems) {
    enum : u32 { TEXT_NO_CAMPAIGN = 47353, TEXT_CAMPAIGN_ONLY_PVP = 47354, TEXT_CAMPAIGN_NOT_PVP = 47355 };
    const bool lacksCampaign = problems & TEMPLATE_PROBLEM_CAMPAIGN;
    const bool lacksPvpCampaign = problems & TEMPLATE_PROBLEM_CAMPAIGN_PVP;
    if (lacksCampaign && lacksPvpCampaign)
        return TEXT_NO_CAMPAIGN;
    return lacksCampaign ? TEXT_CAMPAIGN_ONLY_PVP : TEXT_CAMPAIGN_NOT_PVP;
}

}  // namespace

u32 TemplatesLoad(u32 id, AnyTemplate& loaded) {
    loaded = {};
    if (!AcctCliTemplateExists(id))
        return TEMPLATE_FILE_FAILED;
    const u32 kind = AcctCliTemplateGetKind(id);
    const u32 result = kind == TEMPLATE_SKILLS ? AcctCliTemplateLoadSkill(id, loaded.skills)
                                               : AcctCliTemplateLoadEquipment(id, loaded.equipment);
    if (result == TEMPLATE_OK)
        loaded.kind = kind;
    return result;
}

u32 TemplatesSave(const char16_t* name, const AnyTemplate& source) {
    return source.kind == TEMPLATE_SKILLS ? AcctCliTemplateSaveSkill(name, source.skills)
                                          : AcctCliTemplateSaveEquipment(name, source.equipment);
}

std::u16string TemplatesEncode(const AnyTemplate& source) {
    TArray<char16_t> code;
    if (source.kind == TEMPLATE_SKILLS)
        AcctTemplateEncodeSkill(source.skills, code);
    else
        AcctTemplateEncodeEquipment(source.equipment, code);
    return code.Data();
}

bool TemplatesDecode(u32 kind, const char16_t* code, AnyTemplate& decoded) {
    decoded = {kind};
    return kind == TEMPLATE_SKILLS ? AcctTemplateDecodeSkill(code, decoded.skills)
                                   : AcctTemplateDecodeEquipment(code, decoded.equipment);
}

// For an unknown agent, returns the default verdict: the template can't be used, but no problem is given.
TemplateVerdict TemplatesCheck(u32 agent, const AnyTemplate& source) {
    if (source.kind == TEMPLATE_INVALID || !agent)
        return {};
    if (MsCliIsObserving())
        return {.problems = TEMPLATE_PROBLEM_LOCKED};
    // The player's character can only use equipment templates if it is a PvP character. There is no text for this
    // problem, so the verdict doesn't name one.
    const bool isPlayersCharacter = agent == CharCliGetOwnAgentId(), isPvpCharacter = CharCliIsOwnFlag800();
    if (source.kind == TEMPLATE_EQUIPMENT && isPlayersCharacter && !isPvpCharacter)
        return {.isUsable = false, .problems = 0, .primary = PVP_ANY_PROFESSION};
    TemplateVerdict verdict = source.kind == TEMPLATE_SKILLS ? TemplatesCheckSkills(agent, source.skills)
                                                             : TemplatesCheckEquipment(agent, source.equipment);
    if (MsCliGetInstanceType() != MS_OUTPOST)
        verdict.problems |= TEMPLATE_PROBLEM_LOCKED;
    verdict.isUsable = !verdict.problems;
    return verdict;
}

// Only describes the main problem.
const char16_t* TemplatesGetProblemText(u32 agent, const TemplateVerdict& verdict) {
    enum : u32 { TEXT_SECONDARY = 47352, TEXT_PROFESSION = 47356 };
    if (verdict.problems & TEMPLATE_PROBLEM_PROFESSION)
        return TextEncodeIdArgs(TEXT_PROFESSION,
                                {{TextEncoded1, GmSkProfessionText(verdict.primary)},
                                 {TextEncoded2, GmSkProfessionText(CharCliGetPrimaryProfession(agent))},
                                 {TextEncoded3, CharCliGetAgentName(agent)}});
    const TextArg secondary = {TextEncoded1, GmSkProfessionText(verdict.secondary)};
    if (verdict.problems & (TEMPLATE_PROBLEM_CAMPAIGN | TEMPLATE_PROBLEM_CAMPAIGN_PVP)) {
        const u32 chapter = ConstCharGetProfessionChapter(verdict.secondary);
        const TextArg campaign = {TextEncoded2, TextEncodeId(ConstChapterGetText2(chapter))};
        return TextEncodeIdArgs(GetCampaignProblemText(verdict.problems), {secondary, campaign});
    }
    if (verdict.problems & TEMPLATE_PROBLEM_SECONDARY)
        return TextEncodeIdArgs(TEXT_SECONDARY, {secondary});
    return nullptr;
}

bool TemplatesCanApply(u32 agent, const AnyTemplate& source) {
    return TemplatesCheck(agent, source).isUsable && !(source.kind == TEMPLATE_SKILLS && PyCliIsPartyLocked());
}

bool TemplatesApply(u32 agent, const AnyTemplate& source) {
    if (!TemplatesCanApply(agent, source))
        return false;
    if (source.kind == TEMPLATE_EQUIPMENT)
        return TemplatesApplyEquipment(agent, source.equipment);
    TemplatesApplySkills(agent, source.skills);
    return true;
}

AnyTemplate TemplatesCapture(u32 agent, u32 kind) {
    if (kind == TEMPLATE_SKILLS)
        return {kind, TemplatesCaptureSkills(agent)};
    ItCliRequestEquipmentTemplate(GmItemGetAgentItems(agent));
    return {};
}

static bool CanBeInTemplate(const EquipmentTemplate::Item& item) {
    const auto isKnownUpgrade = [](u32 upgrade) { return upgrade < PVP_UPGRADES; };
    return item.slot < EQUIP_COSTUME && item.item < PVP_ITEMS && std::ranges::all_of(item.upgrades, isKnownUpgrade);
}

bool TemplatesCaptureEquipment(u32 agent, u32 inventory, AnyTemplate& captured) {
    EquipmentTemplate worn;
    const bool isOfAgent = agent && inventory == GmItemGetAgentItems(agent);    // the server may have sent another one
    if (!isOfAgent || !ItCliGetEquipmentTemplate(inventory, &worn))
        return false;
    captured = {TEMPLATE_EQUIPMENT};
    for (const EquipmentTemplate::Item& item : GetItems(worn))
        if (CanBeInTemplate(item))
            captured.equipment.items[captured.equipment.itemCount++] = item;
    return true;
}

const char16_t* TemplatesGetKindName(u32 kind) {
    enum : u32 { TEXT_EQUIPMENT = 54245, TEXT_SKILLS = 54246 };
    return TextEncodeId(kind == TEMPLATE_SKILLS ? TEXT_SKILLS : TEXT_EQUIPMENT);
}

const char16_t* TemplatesGetOwnerTitle(u32 kind, const char16_t* encodedName) {
    enum : u32 { TEXT_EQUIPMENT_OF = 58903, TEXT_SKILLS_OF = 58904 };
    return TextEncodeIdArgs(kind == TEMPLATE_SKILLS ? TEXT_SKILLS_OF : TEXT_EQUIPMENT_OF,
                            {{TextEncoded1, encodedName}});
}

const char16_t* TemplatesWrapWarning(const char16_t* encoded) { return GmSkColorText(u"@Warning", encoded); }
