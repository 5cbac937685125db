#include "Ui/DlgNetCancel.h"
#include "Engine/Controls/DlgMsg.h"
#include "Engine/Frame/FrInput.h"
#include "Engine/Text/Text.h"
#include "Net/Conn/GcRequest.h"
#include "Ui/UiApi.h"
#include "Ui/UiCtl.h"
#include "Ui/UiSkin.h"

// A "Connecting" box that only appears if the answer takes a while. Its parameter is the type of the requests that the
// Cancel button cancels, or 0 if the parent handles the button.
intptr_t DlgNetCancelProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr u32 showTimer = 0;
    switch (msg.message) {
    case FRAME_MSG_QUERY_BASE:
        a.Ref<FrameProcQuery>().baseProc = UiDlgFrameProc;
        a.Ref<FrameProcQuery>().baseParam = {};
        *a.Ref<FrameProcQuery>().style |= DLG_MSG_STAYS | DLG_MSG_HAS_CANCEL | FRAME_STYLE_HIDDEN;
        return 0;
    case FRAME_MSG_CREATE: {
        constexpr u32 cancelText = 24, connectingText = 342;
        constexpr f32 delaySeconds = 3;
        *msg.instance = a.Ref<FrameArg>().Ptr();    // the request type
        FrameAddProc(msg.frame, UiCtlDlgProc);    // before the text, because the border needs space
        FrameSendMessage(msg.frame, DLG_MSG_LABEL_CANCEL, TextEncodeId(cancelText));
        FrameSendMessage(msg.frame, DLG_MSG_SET_TEXT, TextEncodeId(connectingText));
        FrameSetTimer(msg.frame, showTimer, delaySeconds);
        break;
    }
    case FRAME_MSG_NOTIFY_SELF:
        if (*msg.instance && a.Ref<FrameNotify>().code == DLG_MSG_NOTIFY_CANCEL) {
            const FrameArg requestType = *msg.instance;
            FrameEnable(msg.frame, false);
            GcCancelRequest(u16(requestType.U32()));
        }
        break;
    case FRAME_MSG_TIMER:
        ASSERT(a.Ref<FrameTimerMsg>().id == showTimer);
        FrameShow(msg.frame, true);
        // In the game, the player may be typing or walking, so the keyboard focus doesn't move.
        if (UiApiGetScreenKind() != UI_SCREEN_GAME)
            FrameSetFocus(msg.frame);
        break;
    }
    return FrameDefaultProc(msg, a, b);
}
