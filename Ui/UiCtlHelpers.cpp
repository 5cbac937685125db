#include "Ui/UiCtlHelpers.h"
#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Text/Text.h"
#include "Ui/UiCtl.h"
#include "Ui/UiSkin.h"

bool UiCtlAnswerBase(const FrameMsg& msg, FrameArg a, FrameProc base, u32 style) {
    if (msg.message != FRAME_MSG_QUERY_BASE)
        return false;
    a.Ref<FrameProcQuery>().baseProc = base;
    *a.Ref<FrameProcQuery>().style |= style;
    return true;
}

intptr_t UiCtlBtnSetupClassText(const FrameMsg& msg, FrameArg a, FrameArg b, u32 label) {
    if (!UiCtlAnswerBase(msg, a, UiCtlBtnProc, CTL_BTN_BACKGROUND))
        return FrameDefaultProc(msg, a, b);
    a.Ref<FrameProcQuery>().baseParam = TextEncodeId(label);
    return 0;
}

void UiCtlMeasureChild(HFrame frame, u32 childId, const FrameMeasureMsg& measure) {
    *measure.size = FrameGetDesiredSize(FrameGetChild(frame, childId), measure.Available());
}

void UiCtlMeasureRow(HFrame frame, const FrameMeasureMsg& measure) {
    *measure.size = {measure.width, FrameGetFontHeight(frame) + 6};
}

// Returns true for characters that a number doesn't contain. Control characters, such as backspace, are accepted.
static bool IsRejected(u32 character) { return character >= ' ' && (character < '0' || character > '9'); }

// Only accepts digits. If the number is 0, a click always selects it, because there is nothing to edit in it.
static intptr_t NumberEditProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CHAR && IsRejected(a.Ref<FrameKeyMsg>().code))
        return 0;
    if (msg.message == FRAME_MSG_NOTIFY_SELF && a.Ref<FrameNotify>().code == CTL_EDIT_NOTIFY_CHANGED) {
        std::u16string text = CtlEditGetText(msg.frame);            // may contain other characters if it was pasted
        if (std::erase_if(text, IsRejected))
            CtlEditSetText(msg.frame, text.c_str());
    }
    const bool isLeftClick =
        msg.message == FRAME_MSG_MOUSE_DOWN && a.Ref<FrameMouseMsg>().button == EvtButtonLeft;
    const bool selectsAll = isLeftClick && (!FrameHasFocus(msg.frame) || CtlEditGetText(msg.frame) == u"0");
    if (!selectsAll)
        return FrameDefaultProc(msg, a, b);
    // The first click, or a click on 0, selects the whole number.
    FrameSetFocus(msg.frame);
    CtlEditSetSelection(msg.frame, 0, CTL_EDIT_END);
    return 0;
}
void UiEditAcceptOnlyDigits(HFrame edit) { FrameAddProc(edit, NumberEditProc); }

void FrameClickNotify(HFrame item, const FrameMouseMsg& mouse) {
    if (mouse.button == EvtButtonLeft && mouse.inside)
        FrameNotifyParent(item, mouse.doubleClick & 1 ? UI_ITEM_NOTIFY_DOUBLE_CLICK : u32(CTL_ITEM_NOTIFY_CLICK));
}

void GmScrollToSelected(HFrame view, u32 itemId) {
    const HFrame list = CtlViewGetContent(view);
    if (CtlFrameListGetItem(list, itemId))
        CtlViewSetHorzScrollPos(view, s32(CtlFrameListGetItemRect(list, itemId).left));
}

u32 VnBagPrefFlagId(u32 bag) {
    constexpr u32 bagFlags[] = {PrFlagVendorListsBag1, PrFlagVendorListsBag2, PrFlagVendorListsBag3,
                                PrFlagVendorListsBag4, PrFlagVendorListsBag5};
    return bag < std::size(bagFlags) ? bagFlags[bag] : PrFlagCount;
}
