/*
 * Builds drop-down lists of countries and states and reads back the chosen entry. Each item
 * carries its two-letter code, packed into one integer, as its value, so the code can be recovered
 * from the selection without looking up its name. Both create functions fill the list and select
 * an item before they install the sort function.
 */
#include "Ui/Controls/UiPlaceList.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Text/Text.h"
#include "Game/Const/ConstCountry.h"
#include "Ui/UiCtl.h"

#include <algorithm>

namespace {

// The first letter goes into the upper 16 bits and the second into the lower ones: "US" becomes
// 0x550053.
constexpr intptr_t PackCode(const char16_t* code) { return code[0] << 16 | code[1]; }

bool IsNameAfter(const char16_t* textA, intptr_t, const char16_t* textB, intptr_t) {
    return StrCompareNIW(textA, textB) > 0;
}

// Sorts by name, but the countries where most players live come first. Their rank is the position in the table.
bool IsCountryAfter(const char16_t* textA, intptr_t a, const char16_t* textB, intptr_t b) {
    static constexpr intptr_t preferred[] = {PackCode(UI_PLACE_NONE), PackCode(u"CA"), PackCode(u"FR"),
                                             PackCode(u"DE"),         PackCode(u"IT"), PackCode(u"ES"),
                                             PackCode(u"GB"),         PackCode(u"US")};
    const auto rankA = std::ranges::find(preferred, a), rankB = std::ranges::find(preferred, b);
    // A country missing from the table gets the end position as its rank, so it follows the
    // preferred ones. Two such countries tie and are ordered by name.
    return rankA != rankB ? rankA > rankB : IsNameAfter(textA, a, textB, b);
}

}  // namespace

HFrame UiCountryListCreate(HFrame parent, u32 style, u32 childId, const char16_t* name) {
    constexpr u32 textChoose = 79;
    HFrame list = FrameCreate(parent, style, childId, UiDropListProc, {}, name);
    CtlDropListAddItem(list, TextEncodeId(textChoose), PackCode(UI_PLACE_NONE));
    for (u32 i = 0; ConstCountryGetCode(i); ++i)
        CtlDropListAddItem(list, ConstCountryGetName(i), PackCode(ConstCountryGetCode(i)));
    // Item 0 is the placeholder added above. Its rank of 0 also puts it first in the sorted order.
    FrameSendMessage(list, CTL_DROP_LIST_SELECT, 0);
    FrameSendMessage(list, CTL_DROP_LIST_SET_SORT, CtlFromFunction(IsCountryAfter));
    return list;
}

HFrame UiStateListCreate(HFrame parent, u32 style, u32 childId) {
    HFrame list = FrameCreate(parent, style, childId, UiDropListProc);
    for (u32 i = 0; ConstRegionGetCode(i); ++i)
        CtlDropListAddItem(list, ConstRegionGetName(i), PackCode(ConstRegionGetCode(i)));
    FrameSendMessage(list, CTL_DROP_LIST_SELECT, 1);
    FrameSendMessage(list, CTL_DROP_LIST_SET_SORT, CtlFromFunction(IsNameAfter));
    return list;
}

std::u16string UiPlaceListGetCode(HFrame list) {
    const intptr_t value = CtlDropListGetValue(list);
    // Reverses PackCode. The cast to 16 bits drops the first letter, so 0x550053 gives 'U' and
    // then 'S'.
    return {char16_t(value >> 16), char16_t(value)};
}

std::u16string UiPlaceListGetName(HFrame list) {
    TArray<char16_t> text;
    CtlDropListGetItemText(list, s32(FrameSendMessage(list, CTL_DROP_LIST_GET_SELECTED)), text);
    return text.Count() ? &text[0] : u"";
}
