#include "Ui/Pregame/CrLook.h"
#include "Base/rtl/Random.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstColor.h"

namespace {

// The fields of an appearance that decide which options its other fields have.
struct CharacterType {
    explicit CharacterType(u32 appearance)
        : campaign(CharCliUnpackAppearance(CHAR_CAMPAIGN, appearance)),
          profession(CharCliUnpackAppearance(CHAR_PROFESSION, appearance)),
          sex(CharCliUnpackAppearance(CHAR_SEX, appearance)) {}
    bool Exists() const { return campaign < CR_CAMPAIGN_COUNT && profession > 0 && profession < PROFESSION_COUNT; }
    const u32 campaign, profession, sex;
};

// Returns the value of a field's first option. The values of a campaign follow those of the earlier ones.
u32 GetFirstValue(u32 appearance, CharAppearance field) {
    const CharacterType type(appearance);
    if (!type.Exists())
        return 0;
    switch (field) {
    case CHAR_HAIR_COLOR: return ConstCharGetHairColor(0, type.campaign, type.profession);
    case CHAR_SKIN_COLOR: return ConstCharGetSkinColor(0, type.campaign, type.profession);
    case CHAR_HAIR_STYLE: return ConstCharGetHairStyle(0, type.campaign, type.profession, type.sex);
    case CHAR_FACE: {
        u32 first = 0;
        for (u32 earlier = 0; earlier < type.campaign; ++earlier)
            first += ConstCharGetAppearanceCount(CHAR_FACE, earlier, type.profession, type.sex);
        return first;
    }
    default: return 0;
    }
}

// Random appearances don't use all colours. Bit 0 marks those that they use.
bool IsUsedAtRandom(CharAppearance field, u32 option) {
    switch (field) {
    case CHAR_HAIR_COLOR: return ConstColorHairGetValue(option) & 1;
    case CHAR_SKIN_COLOR: return ConstColorSkinGetValue(option) & 1;
    default: return true;
    }
}

}  // namespace

u32 CrLookWithField(u32 appearance, CharAppearance field, u32 value) {
    const u32 maxValue = CharCliUnpackAppearance(field, ~0u);
    return (appearance & ~CharCliPackAppearance(field, maxValue)) | CharCliPackAppearance(field, value & maxValue);
}

// The size is a signed 4-bit number.
s32 CrLookGetSize(u32 appearance) { return s32(CharCliUnpackAppearance(CHAR_SIZE, appearance) ^ 8) - 8; }

// Returns how many options a field has for this type of character.
u32 CrLookCountOptions(u32 appearance, CharAppearance field) {
    const CharacterType type(appearance);
    return type.Exists() ? ConstCharGetAppearanceCount(field, type.campaign, type.profession, type.sex) : 0;
}

u32 CrLookWithOption(u32 appearance, CharAppearance field, u32 option) {
    return CrLookWithField(appearance, field, GetFirstValue(appearance, field) + option);
}

u32 CrLookGetOption(u32 appearance, CharAppearance field) {
    const u32 value = CharCliUnpackAppearance(field, appearance), first = GetFirstValue(appearance, field);
    return value >= first ? value - first : value;
}

// Returns a random appearance, or 0 if the campaign doesn't have this profession.
u32 CrLookCreateRandom(u32 campaignIndex, u32 profession, u32 sex) {
    u32 appearance = CharCliPackAppearance(CHAR_CAMPAIGN, campaignIndex) |
                     CharCliPackAppearance(CHAR_PROFESSION, profession) | CharCliPackAppearance(CHAR_SEX, sex);
    for (CharAppearance field : {CHAR_FACE, CHAR_HAIR_STYLE, CHAR_HAIR_COLOR, CHAR_SKIN_COLOR}) {
        std::vector<u32> options;
        for (u32 option = 0, count = CrLookCountOptions(appearance, field); option < count; ++option)
            if (IsUsedAtRandom(field, option))
                options.push_back(option);
        if (options.empty())
            return 0;
        appearance = CrLookWithOption(appearance, field, options[RandomU32() % options.size()]);
    }
    return CrLookWithField(appearance, CHAR_SIZE, RandomU32());
}

s32 CrFindDyeIndex(u32 dye) {
    for (u32 i = 0; i < CR_DYE_COUNT; ++i)
        if (ConstItemColorCreationDye(i) == dye)
            return s32(i);
    return -1;
}

u32 CrGetRandomDye() { return ConstItemColorCreationDye(RandomU32() % CR_DYE_COUNT); }
