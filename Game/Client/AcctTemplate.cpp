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

enum : u32 { TYPE_OLD_EQUIPMENT = 1, TYPE_SKILLS = 14, TYPE_EQUIPMENT = 15 };
constexpr u32 VERSION = 0;
constexpr u32 MIN_PROFESSION_BITS = 4, MIN_ATTRIBUTE_BITS = 4, MIN_SKILL_BITS = 8;
constexpr u32 MAX_RANK = 12, SLOT_COUNT = 9;
constexpr u32 DYE_COUNT = 14, NO_DYE = 1;                   // there is no colour 1
constexpr std::u16string_view ALPHABET = u"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

u32 GetBitWidth(u32 maximum, u32 minWidth) { return std::max(u32(std::bit_width(maximum)), minWidth); }

void BytesToCode(const TArray<u8>& bytes, TArray<char16_t>& code) {
    code.Clear();
    for (BitReader reader(bytes); !reader.AtEnd();)
        code.Add(ALPHABET[reader.Read(6)]);
    code.Add(u'\0');
}

// Ignores whitespace before the code, which is often copied with it. The code ends at the first character that isn't in
// the alphabet.
void CodeToBytes(const char16_t* code, TArray<u8>& bytes) {
    constexpr std::u16string_view whitespace = u" \t\r\n\u00A0\uFEFF";
    while (*code && whitespace.find(*code) != whitespace.npos)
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

// Returns true if a character with the template's professions has the attribute.
bool IsAttributeAvailable(u32 attribute, const SkillTemplate& skillTemplate) {
    if (attribute >= ATTRIBUTE_COUNT)
        return false;
    const u32 profession = ConstAttribGetProfession(attribute);
    if (profession == ATTRIBUTE_NO_PROFESSION)
        return false;
    return s32(profession) == skillTemplate.primary ||
           (s32(profession) == skillTemplate.secondary && !ConstAttribGetPrimaryOnly(attribute));
}

// Returns true if a character with the template's professions can use the skill. 0 is an empty slot.
bool IsSkillAvailable(u32 skill, const SkillTemplate& skillTemplate) {
    if (skill == 0)
        return true;
    if (skill >= SKILL_COUNT || !ConstSkillGet(skill).isInTemplates)
        return false;
    const s32 profession = ConstSkillGet(skill).profession;
    return profession == 0 || profession == skillTemplate.primary || profession == skillTemplate.secondary;
}

// Reads a skill template as described in the header. Returns false at the first invalid value.
bool ReadSkills(BitReader& reader, SkillTemplate& result) {
    const u32 professionBits = MIN_PROFESSION_BITS + 2 * reader.Read(2);
    result.primary = s32(reader.Read(professionBits));
    result.secondary = s32(reader.Read(professionBits));
    if (result.primary <= 0 || result.primary >= s32(PROFESSION_COUNT) || result.secondary >= s32(PROFESSION_COUNT))
        return false;
    result.attributeCount = reader.Read(4);
    if (result.attributeCount >= SkillTemplate::MAX_ATTRIBUTES)
        return false;
    const u32 attributeBits = MIN_ATTRIBUTE_BITS + reader.Read(4);
    for (u32 i = 0; i < result.attributeCount; ++i) {
        result.attributes[i] = reader.Read(attributeBits);
        result.ranks[i] = reader.Read(4);
        if (result.ranks[i] > MAX_RANK || !IsAttributeAvailable(result.attributes[i], result))
            return false;
    }
    const u32 skillBits = MIN_SKILL_BITS + reader.Read(4);
    for (u32& skill : result.skills) {
        skill = reader.Read(skillBits);
        if (!IsSkillAvailable(skill, result))
            return false;
    }
    return !reader.Overflow();
}

// Reads an equipment template as described in the header. Returns false at the first invalid value.
bool ReadEquipment(BitReader& reader, EquipmentTemplate& result) {
    constexpr u32 itemCountBits = 3, upgradeCountBits = 2;
    static_assert((1 << itemCountBits) - 1 <= EquipmentTemplate::MAX_ITEMS);
    static_assert((1 << upgradeCountBits) - 1 <= EquipmentTemplate::MAX_UPGRADES);
    const u32 itemBits = reader.Read(4), upgradeBits = reader.Read(4);
    result.itemCount = reader.Read(itemCountBits);
    for (EquipmentTemplate::Item& item : std::span(result.items).first(result.itemCount)) {
        item.slot = reader.Read(3);
        item.item = reader.Read(itemBits);
        item.upgradeCount = reader.Read(upgradeCountBits);
        item.color = reader.Read(4);
        const bool isValidColor = item.color < DYE_COUNT && item.color != NO_DYE;
        if (item.item >= PVP_ITEMS || item.slot >= SLOT_COUNT || !isValidColor)
            return false;
        for (u32& upgrade : std::span(item.upgrades).first(item.upgradeCount)) {
            upgrade = reader.Read(upgradeBits);
            if (upgrade >= PVP_UPGRADES)
                return false;
        }
    }
    return !reader.Overflow();
}

// Reads the beginning of a code: its type, and usually its version. Returns false if the code can't be a template of
// this type. `otherType` marks the other kind of template.
bool ReadHeader(BitReader& reader, u32 type, u32 otherType) {
    const u32 codeType = reader.Read(4);
    if (codeType == otherType)
        return false;
    if (codeType == type)
        return reader.Read(4) == VERSION;
    // Codes of older clients begin with any other type, and have no version.
    return true;
}

// Decodes a template with `Read`, which is ReadSkills or ReadEquipment. If the code is invalid, clears the result and
// returns false.
template <typename T, bool (*Read)(BitReader&, T&)>
bool Decode(const char16_t* code, u32 type, u32 otherType, T& result) {
    ASSERT(code);
    TArray<u8> bytes;
    CodeToBytes(code, bytes);
    BitReader reader(bytes);
    result = {};
    if (ReadHeader(reader, type, otherType) && Read(reader, result))
        return true;
    result = {};
    return false;
}

void WriteAttributes(BitWriter& writer, const SkillTemplate& source) {
    const std::span attributes = std::span(source.attributes).first(source.attributeCount);
    const u32 maxAttribute = attributes.empty() ? 0 : *std::ranges::max_element(attributes);
    const u32 attributeBits = GetBitWidth(maxAttribute, MIN_ATTRIBUTE_BITS);
    writer.Write(4, source.attributeCount);
    writer.Write(4, attributeBits - MIN_ATTRIBUTE_BITS);
    for (u32 i = 0; i < source.attributeCount; ++i) {
        ASSERT(source.attributes[i] < ATTRIBUTE_COUNT && source.ranks[i] <= MAX_RANK);
        writer.Write(attributeBits, source.attributes[i]);
        writer.Write(4, source.ranks[i]);
    }
}

void WriteSkills(BitWriter& writer, const SkillTemplate& source) {
    const u32 maxSkill = *std::ranges::max_element(source.skills);
    const u32 skillBits = GetBitWidth(maxSkill, MIN_SKILL_BITS);
    writer.Write(4, skillBits - MIN_SKILL_BITS);
    for (u32 skill : source.skills) {
        ASSERT(skill < SKILL_COUNT);
        writer.Write(skillBits, skill);
    }
}

}  // namespace

// The format is described in the header.
void AcctTemplateEncodeSkill(const SkillTemplate& source, TArray<char16_t>& code) {
    ASSERT(source.primary >= 0 && source.primary < s32(PROFESSION_COUNT));
    ASSERT(source.secondary >= 0 && source.secondary < s32(PROFESSION_COUNT));
    ASSERT(source.attributeCount < SkillTemplate::MAX_ATTRIBUTES);
    TArray<u8> bytes;
    BitWriter writer(bytes);
    writer.Write(4, TYPE_SKILLS);
    writer.Write(4, VERSION);
    writer.Write(2, 0);                                     // extra width of professions, which always fit the minimum
    writer.Write(MIN_PROFESSION_BITS, u32(source.primary));
    writer.Write(MIN_PROFESSION_BITS, u32(source.secondary));
    WriteAttributes(writer, source);
    WriteSkills(writer, source);
    writer.Flush();
    BytesToCode(bytes, code);
}

// The format is described in the header.
void AcctTemplateEncodeEquipment(const EquipmentTemplate& source, TArray<char16_t>& code) {
    // The + 1 isn't needed for the indices, but the width is part of the format: other clients write the same codes.
    constexpr u32 itemBits = std::bit_width(PVP_ITEMS + 1), upgradeBits = std::bit_width(PVP_UPGRADES + 1);
    ASSERT(source.itemCount <= EquipmentTemplate::MAX_ITEMS);
    TArray<u8> bytes;
    BitWriter writer(bytes);
    writer.Write(4, TYPE_EQUIPMENT);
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
    BytesToCode(bytes, code);
}

bool AcctTemplateDecodeSkill(const char16_t* code, SkillTemplate& skills) {
    return Decode<SkillTemplate, ReadSkills>(code, TYPE_SKILLS, TYPE_EQUIPMENT, skills);
}
bool AcctTemplateDecodeEquipment(const char16_t* code, EquipmentTemplate& equipment) {
    return Decode<EquipmentTemplate, ReadEquipment>(code, TYPE_EQUIPMENT, TYPE_SKILLS, equipment);
}

// Returns which type of template the code contains, or TEMPLATE_INVALID. It only decodes the template to check it.
u32 AcctTemplateDecode(const char16_t* code) {
    ASSERT(code);
    TArray<u8> bytes;
    CodeToBytes(code, bytes);
    const u32 type = BitReader(bytes).Read(4);
    if (type == TYPE_EQUIPMENT || type == TYPE_OLD_EQUIPMENT) {
        EquipmentTemplate equipment;
        return AcctTemplateDecodeEquipment(code, equipment) ? TEMPLATE_EQUIPMENT : TEMPLATE_INVALID;
    }
    SkillTemplate skills;
    return AcctTemplateDecodeSkill(code, skills) ? TEMPLATE_SKILLS : TEMPLATE_INVALID;
}

// Returns true if the template has attributes or skills of its secondary profession.
bool AcctTemplateUsesSecondary(const SkillTemplate& source) {
    if (source.secondary == 0)
        return false;
    const u32 secondary = u32(source.secondary);
    const auto attributes =
        std::span(source.attributes).first(std::min(source.attributeCount, SkillTemplate::MAX_ATTRIBUTES));
    const auto isSecondaryAttribute = [=](u32 attribute) {
        return attribute < ATTRIBUTE_COUNT && ConstAttribGetProfession(attribute) == secondary;
    };
    const auto isSecondarySkill = [=](u32 skill) {
        return skill < SKILL_COUNT && ConstSkillGet(skill).profession == secondary;
    };
    return std::ranges::any_of(attributes, isSecondaryAttribute) ||
           std::ranges::any_of(source.skills, isSecondarySkill);
}

bool AcctTemplateDropSecondaryIfIdle(SkillTemplate& source) {
    const bool isUsed = AcctTemplateUsesSecondary(source);
    if (!isUsed)
        source.secondary = 0;
    return isUsed;
}
