#include "Ui/Controls/UiCtlHideUi.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrInput.h"
#include "Ui/Controls/UiCountdown.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlInstance.h"

namespace {

constexpr u32 TEXT_HIDE = 50513;
constexpr u32 TIMER = 1;
constexpr f32 QUIET_SECONDS = 1, COUNTDOWN_SECONDS = 10;      // without input before it begins, and its length

class CHideUi : public CUiCtl {
public:
    static inline CHideUi* s_current = nullptr;

    void OnCreate(FrameArg) override {
        if (s_current)
            FrameDestroy(s_current->frame);
        s_current = this;
        CtlBtnSetText(frame, TextEncodeId(TEXT_HIDE));
    }
    void OnDestroy() override {
        ASSERT(s_current == this);
        ShowUi();
        RemoveHandlers();
        s_current = nullptr;
    }

    void Arm(bool on) {
        RemoveHandlers();
        StopCountdown();
        if (!on)
            return;
        m_hasHandlers = true;
        for (u32 type : INPUTS)
            EvtSetHandler(type, OnInput, BEFORE_FRAMES);
        FrameSetTimer(frame, TIMER, QUIET_SECONDS);
    }

    void OnNotifyPreRoute(const FrameNotify& notify, intptr_t&) override {
        if (notify.code == CTL_BTN_NOTIFY_CHECKED || notify.code == CTL_BTN_NOTIFY_UNCHECKED)
            Arm(notify.code == CTL_BTN_NOTIFY_CHECKED);
    }

    void OnTimer(const FrameTimerMsg& timer) override {
        if (timer.id != TIMER || !FrameSendMessage(frame, CTL_BTN_IS_CHECKED))
            return;
        m_countdown.Start(COUNTDOWN_SECONDS);
        ShowCountdown();
        FrameRegisterMessage(frame, FRAME_MSG_TICK);
    }

    void OnTimeTick(const FrameTickMsg& tick) override {
        if (m_countdown.Advance(tick.smoothed))
            ShowCountdown();
        if (!m_countdown.IsOver())
            return;
        StopCountdown();
        m_isHidden = true;
        FrameShowUi(false);
        FrameShowCursor(false);
    }

private:
    static constexpr s32 BEFORE_FRAMES = 1;     // so that a click finds the control that it brings back
    static constexpr u32 INPUTS[] = {EvtTypeMouseMove, EvtTypeMouseDown, EvtTypeKeyDown};

    static void OnInput(const EvtDispatchInfo&, const void*) {
        s_current->StopCountdown();
        s_current->ShowUi();
        FrameSetTimer(s_current->frame, TIMER, QUIET_SECONDS);
    }

    void ShowCountdown() {
        const char16_t* blank = TextEncodePlain(u" ");
        CtlBtnSetText(frame, TextConcat(TextConcat(TextEncodeId(TEXT_HIDE), blank), m_countdown.GetText()));
    }
    void StopCountdown() {
        FrameUnregisterMessage(frame, FRAME_MSG_TICK);
        CtlBtnSetText(frame, TextEncodeId(TEXT_HIDE));
    }
    void ShowUi() {
        if (!std::exchange(m_isHidden, false))
            return;
        FrameShowUi(true);
        FrameShowCursor(true);
    }
    void RemoveHandlers() {
        if (std::exchange(m_hasHandlers, false))
            for (u32 type : INPUTS)
                EvtRemoveHandler(type, OnInput);
    }

    UiCountdown m_countdown;
    bool m_hasHandlers = false, m_isHidden = false;
};

}  // namespace

intptr_t UiCtlHideUiProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE) {
        a.Ref<FrameProcQuery>().baseProc = UiCtlBtnProc;
        *a.Ref<FrameProcQuery>().style |= CTL_BTN_CHECK;
        return 0;
    }
    if (msg.message == CTL_BTN_SET_CHECKED)
        CHideUi::s_current->Arm(bool(a));
    return UiCtlInstance<CHideUi>(msg, a, b);
}
