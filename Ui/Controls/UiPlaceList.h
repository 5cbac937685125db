#pragma once
#include "Engine/Frame/Frame.h"

#include <string>

// Drop-down lists of countries and states, for addresses. Countries and states are identified by two-letter codes.

constexpr char16_t UI_PLACE_NONE[] = u"__", UI_PLACE_OTHER[] = u"Ot";

HFrame UiCountryListCreate(HFrame parent, u32 style, u32 childId, const char16_t* name = nullptr);    // none selected
HFrame UiStateListCreate(HFrame parent, u32 style, u32 childId);
std::u16string UiPlaceListGetCode(HFrame list);
std::u16string UiPlaceListGetName(HFrame list);   // as displayed
