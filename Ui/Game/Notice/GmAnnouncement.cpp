/*
 * Puts the text of an announcement into a vertically scrolling view that fills the frame, so that
 * a long text stays readable; the base procedure gets each message first.
 */
#include "Ui/Game/Notice/GmAnnouncement.h"
#include "Engine/Controls/CtlDef.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"

intptr_t GmAnnouncementProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (UiCtlAnswerBase(msg, a, CtlDefProc))
        return 0;
    if (msg.message == FRAME_MSG_CREATE) {
        const CtlContent text = {0, CtlTextMlProc, a.Ref<FrameArg>()};
        FrameCreate(msg.frame, u32(CTL_VIEW_VERTICAL) | FRAME_STYLE_FILL, 0, UiViewProc, &text);
    }
    return FrameDefaultProc(msg, a, b);
}
