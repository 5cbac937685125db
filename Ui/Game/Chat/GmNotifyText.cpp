/*
 * Shows a centred, outlined text as a notice that lets the mouse through. The frame starts with
 * alpha 0, and when the text control reports that its text is shown, the notice sets its reading
 * time, with 3 seconds as the minimum.
 */
#include "Ui/Game/Chat/GmNotifyText.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Graphics/FntColor.h"
#include "Ui/Game/Notice/GmNotice.h"
#include "Ui/UiCtlHelpers.h"

namespace {

class CNotifyText : public CGmNotice {
public:
    void OnCreate(FrameArg param) override {
        UiIgnoreMouse(frame);
        FrameSetAlpha(frame, 0);
        const HFrame text = FrameCreate(frame, SIZES | FRAME_STYLE_FILL | CTL_TEXT_ML_CENTRE, TEXT, CtlTextMlProc);
        FrameSetFont(text, UI_FONT_HEADING);
        CtlTextMlSetColor(text, UI_COLOR_TEXT);
        FrameSendMessage(text, CTL_TEXT_ML_SET_EFFECTS, FONT_OUTLINE);
        CtlTextMlSetText(text, param.Ptr<const char16_t>());
    }
    // The height depends on the width, so the text is measured at the width on offer.
    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {measure.width, FrameGetDesiredSize(Child(TEXT), {measure.width, 0}).height};
    }
    void OnChildNotify(const FrameNotify& notify) override {
        constexpr f32 minSeconds = 3;
        if (notify.code == CTL_TEXT_ML_NOTIFY_SHOWN)
            SetReadingTime(notify.frame, minSeconds);
    }

private:
    enum : u32 { TEXT };
};

}  // namespace

intptr_t GmNotifyTextProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CNotifyText>(msg, a, b); }
