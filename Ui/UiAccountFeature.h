#pragma once
#include "Base/rtl/Types.h"

// The five services that are sold per use. Two of them cover two features each.
constexpr u32 UI_FEATURE_KIND_COUNT = 5, UI_FEATURE_KIND_NONE = UI_FEATURE_KIND_COUNT;

u32 UiAccountFeatureGetCount(u32 kind);           // remaining uses
u32 UiAccountFeatureGetNameId(u32 kind);          // text id
u32 UiAccountFeatureKindOf(u32 feature);
