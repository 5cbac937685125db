#include "Game/Client/AcctTemplate.h"

#include "Base/rtl/BitStream.h"
#include "Game/Const/ConstAttrib.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstColor.h"
#include "Game/Const/ConstItemPvp.h"
#include "Game/Const/ConstSkill.h"

#include <algorithm>
#include <bit>
#include <string_view>

namespace {

enum : u32 { OLD_EQUIPMENT = 1, SKILLS = 14, EQUIPMENT = 15 };
constexpr u32 VERSION = 0;
constexpr u32 MIN_PROFESSION_BITS = 4, MIN_ATTRIBUTE_BITS = 4, MIN_SKILL_BITS = 8;
constexpr u32 MAX_RANK = 12, SLOTS = 9;
constexpr u32 DYES = 14, NO_DYE = 1;                        // a number that no colour has
constexpr std::u16string_view ALPHABET = u"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

u32 BitsFor(u32 largest, u32 atLeast) { return std::max(u32(std::bit_width(largest)), atLeast); }

void ToText(const TArray<u8>& bytes, TArray<char16_t>& code) {
    code.Clear();
    for (BitReader reader(bytes); !reader.AtEnd();)
        code.Add(ALPHABET[reader.Read(6)]);
    code.Add(u'\0');
}

// Up to the first character that no code has.
void ToBytes(const char16_t* code, TArray<u8>& bytes) {
    constexpr std::u16string_view copiedWithIt = u" \t\r\n\u00A0\uFEFF";
    while (*code && copiedWithIt.find(*code) != copiedWithIt.npos)
        ++code;
    BitWriter writer(bytes);
    for (; *code; ++code) {
        const size_t value = ALPHABET.find(*code);
        if (value == ALPHABET.npos)
            break;
        writer.Write(6, u32(value));
    }
    writer.Flush();
}

bool IsAttributeOf(u32 attribute, const SkillTemplate& of) {
    if (attribute >= ATTRIBUTE_COUNT)
        return false;
    const u32 profession = ConstAttribGetProfession(attribute);
    if (profession == ATTRIBUTE_NO_PROFESSION)
        return false;
    return s32(profession) == of.primary ||
           (s32(profession) == of.secondary && !ConstAttribGetPrimaryOnly(attribute));
}

bool IsSkillOf(u32 skill, const SkillTemplate& of) {
    if (skill == 0)
        return true;
    if (skill >= SKILL_COUNT || !ConstSkillGet(skill).isInTemplates)
        return false;
    const s32 profession = ConstSkillGet(skill).profession;
    return profession == 0 || profession == of.primary || profession == of.secondary;
}

bool ReadSkills(BitReader& reader, SkillTemplate& out) {
    const u32 professionBits = MIN_PROFESSION_BITS + 2 * reader.Read(2);
    out.primary = s32(reader.Read(professionBits));
    out.secondary = s32(reader.Read(professionBits));
    bool isValid = out.primary > 0 && out.primary < s32(PROFESSION_COUNT) && out.secondary < s32(PROFESSION_COUNT);
    out.attributeCount = reader.Read(4);
    isValid &= out.attributeCount < SkillTemplate::MAX_ATTRIBUTES;
    const u32 attributeBits = MIN_ATTRIBUTE_BITS + reader.Read(4);
    for (u32 i = 0; i < std::min(out.attributeCount, SkillTemplate::MAX_ATTRIBUTES); ++i) {
        out.attributes[i] = reader.Read(attributeBits);
        out.ranks[i] = reader.Read(4);
        isValid = isValid && out.ranks[i] <= MAX_RANK && IsAttributeOf(out.attributes[i], out);
    }
    const u32 skillBits = MIN_SKILL_BITS + reader.Read(4);
    for (u32& skill : out.skills) {
        skill = reader.Read(skillBits);
        isValid = isValid && IsSkillOf(skill, out);
    }
    return isValid && !reader.Overflow();
}

bool ReadEquipment(BitReader& reader, EquipmentTemplate& out) {
    const u32 itemBits = reader.Read(4), upgradeBits = reader.Read(4);
    out.itemCount = reader.Read(3);
    bool isValid = true;
    for (EquipmentTemplate::Item& item : std::span(out.items).first(out.itemCount)) {
        item.slot = reader.Read(3);
        item.item = reader.Read(itemBits);
        item.upgradeCount = reader.Read(2);
        item.color = reader.Read(4);
        isValid &= item.item < PVP_ITEMS && item.slot < SLOTS && item.color < DYES && item.color != NO_DYE;
        for (u32& upgrade : std::span(item.upgrades).first(item.upgradeCount)) {
            upgrade = reader.Read(upgradeBits);
            isValid &= upgrade < PVP_UPGRADES;
        }
    }
    return isValid && !reader.Overflow();
}

// Both kinds may come without a version, then of any other type.
template <typename T, bool (*Read)(BitReader&, T&)>
bool Decode(const char16_t* code, u32 type, u32 otherType, T& out) {
    ASSERT(code);
    TArray<u8> bytes;
    ToBytes(code, bytes);
    BitReader reader(bytes);
    out = {};
    const u32 found = reader.Read(4);
    if (found != otherType && (found != type || reader.Read(4) == VERSION) && Read(reader, out))
        return true;
    out = {};
    return false;
}

}  // namespace

void AcctTemplateEncodeSkill(const SkillTemplate& source, TArray<char16_t>& code) {
    ASSERT(source.primary >= 0 && source.primary < s32(PROFESSION_COUNT));
    ASSERT(source.secondary >= 0 && source.secondary < s32(PROFESSION_COUNT));
    ASSERT(source.attributeCount < SkillTemplate::MAX_ATTRIBUTES);
    const std::span attributes = std::span(source.attributes).first(source.attributeCount);
    TArray<u8> bytes;
    BitWriter writer(bytes);
    writer.Write(4, SKILLS);
    writer.Write(4, VERSION);
    writer.Write(2, 0);                                     // the width of professions, which all fit the smallest
    writer.Write(MIN_PROFESSION_BITS, u32(source.primary));
    writer.Write(MIN_PROFESSION_BITS, u32(source.secondary));

    const u32 attributeBits =
        BitsFor(attributes.empty() ? 0 : *std::ranges::max_element(attributes), MIN_ATTRIBUTE_BITS);
    writer.Write(4, source.attributeCount);
    writer.Write(4, attributeBits - MIN_ATTRIBUTE_BITS);
    for (u32 i = 0; i < source.attributeCount; ++i) {
        ASSERT(source.attributes[i] < ATTRIBUTE_COUNT && source.ranks[i] <= MAX_RANK);
        writer.Write(attributeBits, source.attributes[i]);
        writer.Write(4, source.ranks[i]);
    }
    const u32 skillBits = BitsFor(*std::ranges::max_element(source.skills), MIN_SKILL_BITS);
    writer.Write(4, skillBits - MIN_SKILL_BITS);
    for (u32 skill : source.skills) {
        ASSERT(skill < SKILL_COUNT);
        writer.Write(skillBits, skill);
    }
    writer.Flush();
    ToText(bytes, code);
}

void AcctTemplateEncodeEquipment(const EquipmentTemplate& source, TArray<char16_t>& code) {
    constexpr u32 itemBits = std::bit_width(PVP_ITEMS + 1), upgradeBits = std::bit_width(PVP_UPGRADES + 1);
    ASSERT(source.itemCount <= EquipmentTemplate::MAX_ITEMS);
    TArray<u8> bytes;
    BitWriter writer(bytes);
    writer.Write(4, EQUIPMENT);
    writer.Write(4, VERSION);
    writer.Write(4, itemBits);
    writer.Write(4, upgradeBits);
    writer.Write(3, source.itemCount);
    for (const EquipmentTemplate::Item& item : std::span(source.items).first(source.itemCount)) {
        ASSERT(item.upgradeCount <= EquipmentTemplate::MAX_UPGRADES);
        writer.Write(3, item.slot);
        writer.Write(itemBits, item.item);
        writer.Write(2, item.upgradeCount);
        writer.Write(4, item.color);
        for (u32 upgrade : std::span(item.upgrades).first(item.upgradeCount))
            writer.Write(upgradeBits, upgrade);
    }
    writer.Flush();
    ToText(bytes, code);
}

bool AcctTemplateDecodeSkill(const char16_t* code, SkillTemplate& out) {
    return Decode<SkillTemplate, ReadSkills>(code, SKILLS, EQUIPMENT, out);
}
bool AcctTemplateDecodeEquipment(const char16_t* code, EquipmentTemplate& out) {
    return Decode<EquipmentTemplate, ReadEquipment>(code, EQUIPMENT, SKILLS, out);
}

u32 AcctTemplateDecode(const char16_t* code) {
    ASSERT(code);
    TArray<u8> bytes;
    ToBytes(code, bytes);
    const u32 type = BitReader(bytes).Read(4);
    if (type == EQUIPMENT || type == OLD_EQUIPMENT) {
        EquipmentTemplate equipment;
        return AcctTemplateDecodeEquipment(code, equipment) ? TEMPLATE_EQUIPMENT : TEMPLATE_INVALID;
    }
    SkillTemplate skills;
    return AcctTemplateDecodeSkill(code, skills) ? TEMPLATE_SKILLS : TEMPLATE_INVALID;
}

bool AcctTemplateUsesSecondary(const SkillTemplate& source) {
    if (source.secondary == 0)
        return false;
    const u32 secondary = u32(source.secondary);
    const auto attributes =
        std::span(source.attributes).first(std::min(source.attributeCount, SkillTemplate::MAX_ATTRIBUTES));
    return std::ranges::any_of(attributes, [=](u32 attribute) {
               return attribute < ATTRIBUTE_COUNT && ConstAttribGetProfession(attribute) == secondary;
           }) ||
           std::ranges::any_of(source.skills, [=](u32 skill) {
               return skill < SKILL_COUNT && ConstSkillGet(skill).profession == secondary;
           });
}

bool AcctTemplateDropSecondaryIfIdle(SkillTemplate& source) {
    const bool isUsed = AcctTemplateUsesSecondary(source);
    if (!isUsed)
        source.secondary = 0;
    return isUsed;
}
