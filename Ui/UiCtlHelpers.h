#pragma once
#include "Ui/UiPage.h"

// What many windows do in the same way.

// Styles: of a child whose parent is as large as it needs, and of one line in the middle of its frame.
constexpr u32 UI_STYLE_SIZES = FRAME_STYLE_SIZE_PARENT | FRAME_STYLE_SIZE_PARENTS;
constexpr u32 UI_STYLE_CENTRED_LINE = CTL_TEXT_SINGLE_LINE | CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE;
constexpr u32 UI_LAYOUT_FILL = MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT;          // all that is left

// Answers FRAME_MSG_QUERY_BASE, adding to the frame's style; false for any other message.
bool UiCtlAnswerBase(const FrameMsg& msg, FrameArg a, FrameProc base, u32 style = 0);
// The whole procedure of a push button with a fixed label.
intptr_t UiCtlBtnSetupClassText(const FrameMsg& msg, FrameArg a, FrameArg b, u32 label);

inline FrameRect UiCtlClientRect(const FrameClientSizeMsg& client) { return {0, 0, client.width, client.height}; }
void UiCtlMeasureChild(HFrame frame, u32 childId, const FrameMeasureMsg& measure);        // as large as that child
void UiCtlMeasureRow(HFrame frame, const FrameMeasureMsg& measure);                       // a line of text, and air

// Makes an edit box one for a number: it takes digits only, and a click into it selects the number, so that what is
// typed takes its place.
void UiEditTakesNumber(HFrame edit);

// Items of a select list. A press on one tells the list CTL_ITEM_NOTIFY_CLICK, or this.
constexpr u32 UI_ITEM_NOTIFY_DOUBLE_CLICK = 8;
void FrameClickNotify(HFrame item, const FrameMouseMsg& press);
// Brings an item of the list in a horizontal view to the view's left edge.
void GmScrollToSelected(HFrame view, u32 itemId);

// The flag preference that tells whether vendors list a bag; PrFlagCount: it has none.
u32 VnBagPrefFlagId(u32 bag);
