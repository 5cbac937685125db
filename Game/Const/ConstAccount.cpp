/*
 * Maps account features and promotions to fixed text and file ids. Promotions have a table with
 * default strings and an image, and a few features replace the title or the body with their own.
 * The other functions choose by the feature number alone and return a fallback for numbers they
 * don't list.
 */
#include "Game/Const/ConstAccount.h"

#include "Engine/Text/Text.h"

#include <iterator>

namespace {

// Features that a promotion can offer individually. Such promotions have strings of their own.
enum : u32 { FIRST_OFFERED_FEATURE = 78, LAST_OFFERED_FEATURE = 97 };

struct Promotion { u32 title, imageFile, body; };
const Promotion& GetPromotion(u32 promotion) {
    static constexpr Promotion promotions[PROMOTIONS] = {
        {91, 164429, 73491}, {92, 164431, 73491}, {51763, 205456, 73491}, {91, 164429, 73491}, {91, 164429, 73491},
        {92, 164431, 73491}, {51763, 205456, 73491}, {57877, 326477, 73491}, {82798, 257830, 73491},
        {82798, 257830, 73491},
    };
    // The promotion number is the row index. All three promotion functions come through here, so
    // each of them checks it.
    ASSERT(promotion < PROMOTIONS);
    return promotions[promotion];
}

}  // namespace

// Returns the text for what the feature unlocks.
u32 ConstAccountGetFeatureText(u32 feature) {
    ASSERT(feature < ACCOUNT_FEATURES);
    switch (feature) {
    case 1: return 2073;
    case 2: case 44: return 2074;       // skills
    case 3: case 45: return 2075;       // elite skills
    case 4: return 2077;                // weapon upgrades
    case 5: return 2076;                // runes
    case 36: return 78987;              // any upgrade
    default: return TextIdNone;
    }
}

u32 ConstAccountGetFeatureHeading(u32 feature) {
    if (feature == FIRST_OFFERED_FEATURE)
        return 82404;
    // Feature 78 has been handled above. 79 to 97 share one heading, and numbers outside the
    // range, such as 77 or 98, get the general one.
    return feature > FIRST_OFFERED_FEATURE && feature <= LAST_OFFERED_FEATURE ? 82405 : 81955;
}

u32 ConstAccountGetFeatureText2(u32 feature) { return feature == FIRST_OFFERED_FEATURE ? 82799 : 81953; }
u32 ConstAccountGetFeatureText3(u32 feature) { return feature == FIRST_OFFERED_FEATURE ? 82800 : 81954; }

u32 ConstAccountGetFeaturePicture(u32 feature) {
    switch (feature) {
    case 79: return 345011;
    case 80: return 344388;
    case 81: return 359267;
    case 82: return 359265;
    default: return 0;
    }
}

u32 ConstAccountGetPromotionTitle(u32 promotion, u32 feature) {
    // Looked up before the feature is considered, so an invalid promotion is caught even when the
    // feature's own title is returned.
    const Promotion& defaults = GetPromotion(promotion);
    return feature == 79 ? 82764 : defaults.title;
}

u32 ConstAccountGetPromotionPicture(u32 promotion) { return GetPromotion(promotion).imageFile; }

u32 ConstAccountGetPromotionBody(u32 promotion, u32 feature) {
    const Promotion& defaults = GetPromotion(promotion);
    switch (feature) {
    case 79: return 82766;
    case 81: return 88083;
    case 82: return 88082;
    default: return defaults.body;
    }
}
