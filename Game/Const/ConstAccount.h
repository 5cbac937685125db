#pragma once
#include "Base/rtl/Types.h"

// Strings and images of account features and promotions, as text and file ids.

constexpr u32 ACCOUNT_FEATURES = 132, PROMOTIONS = 10;

u32 ConstAccountGetFeatureText(u32 feature);

// For promotions that offer a single feature. The first three functions return the promotion's strings.
u32 ConstAccountGetFeatureHeading(u32 feature);     // when it has ended
u32 ConstAccountGetFeatureText2(u32 feature);       // when it starts
u32 ConstAccountGetFeatureText3(u32 feature);       // a reminder before it ends
u32 ConstAccountGetFeaturePicture(u32 feature);     // 0: none

u32 ConstAccountGetPromotionTitle(u32 promotion, u32 feature);
u32 ConstAccountGetPromotionPicture(u32 promotion);
u32 ConstAccountGetPromotionBody(u32 promotion, u32 feature);
