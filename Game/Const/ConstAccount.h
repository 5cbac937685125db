#pragma once
#include "Base/rtl/Types.h"

// Texts and images of account features and offers, as text and file ids.

constexpr u32 ACCOUNT_FEATURES = 132, PROMOTIONS = 10;

u32 ConstAccountGetFeatureText(u32 feature);
u32 ConstAccountGetFeatureHeading(u32 feature);     // this and the next three are for an offer of that feature
u32 ConstAccountGetFeatureText2(u32 feature);
u32 ConstAccountGetFeatureText3(u32 feature);
u32 ConstAccountGetFeaturePicture(u32 feature);     // 0: none
u32 ConstAccountGetPromotionTitle(u32 promotion, u32 feature);
u32 ConstAccountGetPromotionPicture(u32 promotion);
u32 ConstAccountGetPromotionBody(u32 promotion, u32 feature);
