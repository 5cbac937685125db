#include "Ui/UiReconnect.h"
#include "Base/rtl/File.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlDef.h"
#include "Engine/Controls/CtlImg.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Frame/FrInput.h"
#include "Ui/Controls/UiCountdown.h"
#include "Ui/UiArt.h"
#include "Ui/UiContentFiles.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

namespace {

enum : u32 { CHILD_ICON, CHILD_MESSAGE, CHILD_TIMER, CHILD_YES, CHILD_NO };

HandlePtr<HFrameImageList> s_icons;

class CReconnect : public CUiPage {
public:
    static constexpr UiBase BASE = {CtlDefProc, FRAME_STYLE_MODAL};

    // With a countdown, the player can't answer Yes before it ends.
    void OnCreate(FrameArg param) override {
        ASSERT(param);
        const auto& question = param.Ref<const UiReconnectQuestion>();
        FrameAddProc(frame, UiCtlDlgProc);
        constexpr u32 iconCell = 1;
        const CtlImageCell icon = {s_icons.get(), iconCell};
        FrameCreate(frame, 0, CHILD_ICON, CtlImageListProc, &icon, u"ImgIcon");
        const CtlContent message = {0, CtlTextMlProc, question.text};
        FrameCreate(frame, CTL_VIEW_VERTICAL, CHILD_MESSAGE, UiViewProc, &message, u"TxtMessage");
        AddButton(CHILD_YES, UI_TEXT_YES, CTL_BTN_DEFAULT, u"BtnYes");
        AddButton(CHILD_NO, UI_TEXT_NO, CTL_BTN_CANCEL, u"BtnNo");
        if (!question.hasCountdown) {
            FrameSetFocus(frame);
        } else {
            constexpr f32 countdownSeconds = 3;
            m_countdown.Start(countdownSeconds);
            Enable(CHILD_YES, false);
            AddText(CHILD_TIMER, m_countdown.GetText(), CTL_TEXT_MIDDLE | CTL_TEXT_RIGHT, u"TxtTimer");
            FrameRegisterMessage(frame, FRAME_MSG_TICK);
        }
        FrameApplyForm(frame, u"DlgReconnect");
    }

    void OnTimeTick(const FrameTickMsg& tick) override {
        const bool hasChanged = m_countdown.Advance(tick.smoothed);
        HFrame timer = Child(CHILD_TIMER);
        if (m_countdown.IsOver()) {
            FrameDestroy(timer);
            Enable(CHILD_YES, true);
            FrameSetFocus(frame);                 // not earlier, because the player may still have been typing
            FrameUnregisterMessage(frame, FRAME_MSG_TICK);
        } else if (hasChanged) {
            CtlTextSetText(timer, m_countdown.GetText());
        }
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        if (notify.childId == CHILD_YES)
            FrameNotifyParent(frame, UI_RECONNECT_NOTIFY_YES);
        else if (notify.childId == CHILD_NO)
            FrameNotifyParent(frame, UI_RECONNECT_NOTIFY_NO);
    }

private:
    UiCountdown m_countdown;
};

}  // namespace

intptr_t UiReconnectProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_PROC_FIRST_USE:
        ASSERT(!s_icons);
        s_icons.reset(FrameImageListCreateFromTexture(IMG_ARGB_8888, UI_ART_BLEND, UI_ART_TEXTURE, {64, 64}, {256, 64},
                                                      FileIdToName(UI_FILE_QUESTION_ICONS), 3));
        return 0;
    case FRAME_MSG_PROC_RELEASE: s_icons.reset(); return 0;
    }
    return UiCtlInstance<CReconnect>(msg, a, b);
}
