#pragma once
#include "Ui/UiPage.h"

// Functions that many windows share.

// Styles for a child that determines its parent's size, and for a single centred line of text.
constexpr u32 UI_STYLE_RESIZE_PARENT = FRAME_STYLE_RELAYOUT_PARENT | FRAME_STYLE_RESIZE_PARENT;
constexpr u32 UI_STYLE_CENTRED_LINE = CTL_TEXT_SINGLE_LINE | CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE;

// Handles FRAME_MSG_QUERY_BASE: names the base procedure and adds to the frame's style. Returns false for any other
// message.
bool UiCtlAnswerBase(const FrameMsg& msg, FrameArg a, FrameProc base, u32 style = 0);
// The whole procedure of a push button with a fixed label.
intptr_t UiCtlBtnSetupClassText(const FrameMsg& msg, FrameArg a, FrameArg b, u32 label);

inline FrameRect UiCtlClientRect(const FrameClientSizeMsg& client) { return {0, 0, client.width, client.height}; }
// These two handle FRAME_MSG_MEASURE. The first one returns the desired size of a child, the second one the height of a
// line of text with margins.
void UiCtlMeasureChild(HFrame frame, u32 childId, const FrameMeasureMsg& measure);
void UiCtlMeasureRow(HFrame frame, const FrameMeasureMsg& measure);

// Makes an edit box accept only digits. A click selects the whole number, so that typing replaces it.
void UiEditAcceptOnlyDigits(HFrame edit);

// Items of a select list. A click on an item sends the list CTL_ITEM_NOTIFY_CLICK, and a double click sends this.
constexpr u32 UI_ITEM_NOTIFY_DOUBLE_CLICK = 8;
void FrameClickNotify(HFrame item, const FrameMouseMsg& mouse);
// Scrolls a horizontal view until an item of its list is at the left edge.
void GmScrollToSelected(HFrame view, u32 itemId);

// Returns the preference for whether vendors list the items of a bag, or PrFlagCount if there is none.
u32 VnBagPrefFlagId(u32 bag);
