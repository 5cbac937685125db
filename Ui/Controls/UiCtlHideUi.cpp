/*
 * A check button that hides the interface and the cursor while the player is idle. While it is
 * checked, mouse and key events restart a timer of one second; when that runs out, ticks drive a
 * countdown of ten seconds in the button's text, so hiding takes about 11 seconds without input.
 * The next input shows everything again. The event handlers are static and find the button through
 * s_current, so only one can exist at a time.
 */
#include "Ui/Controls/UiCtlHideUi.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrInput.h"
#include "Ui/Controls/UiCountdown.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlInstance.h"

namespace {

constexpr u32 TEXT_HIDE_UI = 50513;
constexpr u32 TIMER = 1;
constexpr f32 IDLE_SECONDS = 1;                 // without input before the countdown begins
constexpr f32 COUNTDOWN_SECONDS = 10;

class CHideUi : public CUiCtl {
public:
    static constexpr UiBase BASE = {UiCtlBtnProc, CTL_BTN_CHECK};
    static constexpr auto Messages() { return UiMessages{On<&CHideUi::SetActive>(CTL_BTN_SET_CHECKED)}; }

    void OnCreate(FrameArg) override {
        // Destroying the old button runs its OnDestroy, which expects s_current to be itself and
        // then clears it. The new button must therefore be stored afterwards.
        if (s_current)
            FrameDestroy(s_current->frame);
        s_current = this;
        CtlBtnSetText(frame, TextEncodeId(TEXT_HIDE_UI));
    }
    // A button that goes away must not leave the interface hidden. The handlers are removed before
    // s_current is cleared, because OnInput uses it without a test.
    void OnDestroy() override {
        ASSERT(s_current == this);
        ShowUi();
        RemoveHandlers();
        s_current = nullptr;
    }

    // While the box is checked, any input restarts the time until the interface is hidden.
    void SetActive(bool isActive) {
        // Removing first keeps a second activation from registering the handlers twice.
        RemoveHandlers();
        StopCountdown();
        if (!isActive)
            return;
        m_hasHandlers = true;
        for (u32 type : INPUT_EVENTS)
            EvtSetHandler(type, OnInput, PRIORITY_BEFORE_FRAMES);
        FrameSetTimer(frame, TIMER, IDLE_SECONDS);
    }

    void OnNotifyPreRoute(const FrameNotify& notify, intptr_t&) override {
        if (notify.code == CTL_BTN_NOTIFY_CHECKED || notify.code == CTL_BTN_NOTIFY_UNCHECKED)
            SetActive(notify.code == CTL_BTN_NOTIFY_CHECKED);
    }

    // Called when the player has been idle for a moment.
    void OnTimer(const FrameTimerMsg& timer) override {
        // The timer isn't stopped when the box is unchecked, so it can still fire once; the test
        // ignores that.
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
        // Ends the ticks and restores the plain label, so that no old countdown is seen when the
        // interface returns.
        StopCountdown();
        m_isHidden = true;
        FrameShowUi(false);
        FrameShowCursor(false);
    }

private:
    // The interface has to be visible again before frames get the input, so that a click reaches the right control.
    static constexpr s32 PRIORITY_BEFORE_FRAMES = 1;
    static constexpr u32 INPUT_EVENTS[] = {EvtTypeMouseMove, EvtTypeMouseDown, EvtTypeKeyDown};

    static void OnInput(const EvtDispatchInfo&, const void*) {
        s_current->StopCountdown();
        s_current->ShowUi();
        FrameSetTimer(s_current->frame, TIMER, IDLE_SECONDS);
    }

    void ShowCountdown() {
        const char16_t* space = TextEncodePlain(u" ");
        CtlBtnSetText(frame, TextConcat(TextConcat(TextEncodeId(TEXT_HIDE_UI), space), m_countdown.GetText()));
    }
    void StopCountdown() {
        FrameUnregisterMessage(frame, FRAME_MSG_TICK);
        CtlBtnSetText(frame, TextEncodeId(TEXT_HIDE_UI));
    }
    void ShowUi() {
        // OnInput calls this at every event, but the interface and cursor are touched only if this
        // button hid them.
        if (!std::exchange(m_isHidden, false))
            return;
        FrameShowUi(true);
        FrameShowCursor(true);
    }
    void RemoveHandlers() {
        if (std::exchange(m_hasHandlers, false))
            for (u32 type : INPUT_EVENTS)
                EvtRemoveHandler(type, OnInput);
    }

    static inline CHideUi* s_current = nullptr;

    UiCountdown m_countdown;
    bool m_hasHandlers = false, m_isHidden = false;
};

}  // namespace

intptr_t UiCtlHideUiProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CHideUi>(msg, a, b); }
