#include "Ui/Pregame/CrLook.h"
#include "Base/rtl/Random.h"
#include "Engine/Model/CpsApi.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstColor.h"

namespace {

struct Kind {
    explicit Kind(u32 appearance)
        : campaign(CharCliUnpackAppearance(CHAR_CAMPAIGN, appearance)),
          profession(CharCliUnpackAppearance(CHAR_PROFESSION, appearance)),
          sex(CharCliUnpackAppearance(CHAR_SEX, appearance)) {}
    bool Exists() const { return campaign < CR_CAMPAIGN_COUNT && profession > 0 && profession < PROFESSION_COUNT; }
    const u32 campaign, profession, sex;
};

// The options of a campaign follow those of the earlier ones.
u32 FirstValue(u32 appearance, CharAppearance field) {
    const Kind kind(appearance);
    if (!kind.Exists())
        return 0;
    switch (field) {
    case CHAR_HAIR_COLOR: return ConstCharGetHairColor(0, kind.campaign, kind.profession);
    case CHAR_SKIN_COLOR: return ConstCharGetSkinColor(0, kind.campaign, kind.profession);
    case CHAR_HAIR_STYLE: return ConstCharGetHairStyle(0, kind.campaign, kind.profession, kind.sex);
    case CHAR_FACE: {
        u32 first = 0;
        for (u32 earlier = 0; earlier < kind.campaign; ++earlier)
            first += ConstCharGetAppearanceCount(CHAR_FACE, earlier, kind.profession, kind.sex);
        return first;
    }
    default: return 0;
    }
}

bool MayComeUp(CharAppearance field, u32 option) {
    return field == CHAR_HAIR_COLOR   ? ConstColorHairGetValue(option) & 1
           : field == CHAR_SKIN_COLOR ? ConstColorSkinGetValue(option) & 1
                                      : true;
}

}  // namespace

u32 CrLookWithField(u32 appearance, CharAppearance field, u32 value) {
    const u32 largest = CharCliUnpackAppearance(field, ~0u);
    return (appearance & ~CharCliPackAppearance(field, largest)) | CharCliPackAppearance(field, value & largest);
}

s32 CrLookGetSize(u32 appearance) { return s32(CharCliUnpackAppearance(CHAR_SIZE, appearance) ^ 8) - 8; }

u32 CrLookCountOptions(u32 appearance, CharAppearance field) {
    const Kind kind(appearance);
    const auto pieces = [&](u32 type) { return u32(CompositeGetList(type, kind.campaign, kind.profession).size()); };
    if (!kind.Exists())
        return 0;
    switch (field) {
    case CHAR_FACE: return pieces(kind.sex ? COMPOSITE_FACE_1 : COMPOSITE_FACE_0);
    case CHAR_HAIR_STYLE: return pieces(kind.sex ? COMPOSITE_HAIR_1 : COMPOSITE_HAIR_0);
    case CHAR_HAIR_COLOR: return u32(ConstColorHairGetPalette(kind.campaign, kind.sex, kind.profession).size());
    case CHAR_SKIN_COLOR: return u32(ConstColorSkinGetPalette(kind.campaign, kind.sex, kind.profession).size());
    default: return 0;
    }
}

u32 CrLookWithOption(u32 appearance, CharAppearance field, u32 option) {
    return CrLookWithField(appearance, field, FirstValue(appearance, field) + option);
}

u32 CrLookGetOption(u32 appearance, CharAppearance field) {
    const u32 value = CharCliUnpackAppearance(field, appearance), first = FirstValue(appearance, field);
    return value >= first ? value - first : value;
}

u32 CrLookCreateRandom(u32 campaignIndex, u32 profession, u32 sex) {
    u32 appearance = CharCliPackAppearance(CHAR_CAMPAIGN, campaignIndex) |
                     CharCliPackAppearance(CHAR_PROFESSION, profession) | CharCliPackAppearance(CHAR_SEX, sex);
    for (CharAppearance field : {CHAR_FACE, CHAR_HAIR_STYLE, CHAR_HAIR_COLOR, CHAR_SKIN_COLOR}) {
        std::vector<u32> options;
        for (u32 option = 0, count = CrLookCountOptions(appearance, field); option < count; ++option)
            if (MayComeUp(field, option))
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
