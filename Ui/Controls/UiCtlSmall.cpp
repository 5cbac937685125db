#include "Ui/Controls/UiCtlSmall.h"
#include "Base/rtl/File.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Text/Text.h"
#include "Ui/UiArt.h"
#include "Ui/UiCtl.h"

intptr_t UiCtlTitleBannerProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr u32 bannerFile = 134732, bannerLayer = 0, titleLayer = 3;
    constexpr f32 height = 20;
    if (msg.message == FRAME_MSG_GET_INSETS) {
        b.Ref<FrameRect>() = {0, 0, 0, height};
        return 0;
    }
    if (msg.message == FRAME_MSG_CONTENT_BUILT) {
        const auto& content = a.Ref<FrameContentMsg>();
        const FrameRect& all = content.frame;
        if (content.layers & 1 << bannerLayer)
            FrameAddNineSlice(msg.frame, {all.left + 5, all.top - height, all.right - 5, all.top + 12},
                              FileIdToName(bannerFile), {128, 32}, UI_ART_BLEND, UI_ART_TEXTURE, bannerLayer);
        if (content.layers & 1 << titleLayer)
            FrameAddText(msg.frame,
                         {.text = FrameGetTitle(msg.frame),
                          .rect = {all.left + 32, all.top - height, all.right - 32, all.top},
                          .flags = FRAME_TEXT_MIDDLE | FRAME_TEXT_SINGLE_LINE,
                          .style = 1,
                          .color = 0xFFDCDCDC},
                         titleLayer);
    }
    return FrameDefaultProc(msg, a, b);
}

intptr_t UiCtlPlusButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE) {
        auto& query = a.Ref<FrameProcQuery>();
        *query.style |= CTL_BTN_BACKGROUND;
        query.baseProc = UiCtlBtnProc;
        query.baseFlags |= UI_BUTTON_SLIM;
        query.baseParam = TextEncodePlain(u"+");
        return 0;
    }
    const intptr_t result = FrameDefaultProc(msg, a, b);
    if (msg.message == FRAME_MSG_MEASURE)
        a.Ref<FrameMeasureMsg>().size->width += 16;
    return result;
}

intptr_t UiCtlEditReleaseFocusProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE) {
        a.Ref<FrameProcQuery>().baseProc = UiEditBoxClass;
        return 0;
    }
    if (msg.message == FRAME_MSG_NOTIFY_SELF) {
        const u32 code = a.Ref<FrameNotify>().code;
        const bool isKey = code >= CTL_EDIT_NOTIFY_ENTER && code <= CTL_EDIT_NOTIFY_TAB;
        if (isKey && !(msg.procFlags & UI_EDIT_KEEP_ON_ENTER << (code - CTL_EDIT_NOTIFY_ENTER)))
            FrameSetFocus(0);
    }
    return FrameDefaultProc(msg, a, b);
}

intptr_t UiHoverFadeProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr f32 faded = 0.7f, seconds = 0.2f;
    switch (msg.message) {
    case FRAME_MSG_CREATE:
        FrameSetAlpha(msg.frame, faded);
        FrameRegisterMessage(msg.frame, FRAME_MSG_MOUSE_OVER_CHANGED);
        break;
    case FRAME_MSG_MOUSE_OVER_CHANGED: {
        const auto& over = a.Ref<FrameMouseOverMsg>();
        const bool isIn = over.frame && FrameContains(msg.frame, over.frame);
        const bool wasIn = over.previous && FrameContains(msg.frame, over.previous);
        if (isIn != wasIn)
            FrameAnimateAlpha(msg.frame, 0, isIn ? faded : 1, isIn ? 1 : faded, seconds);
        break;
    }
    }
    return FrameDefaultProc(msg, a, b);
}
