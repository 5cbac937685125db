#include "Ui/Game/Notice/GmNotice.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Ui/Controls/UiFrameQueue.h"
#include "Ui/Game/GmApi.h"

static constexpr u32 TIMER = 0;

void CGmNotice::OnTimer(const FrameTimerMsg&) {
    FadeOut();
    FrameNotifyParent(frame, UI_QUEUE_NOTIFY_LEAVE);
}

intptr_t CGmNotice::OnTurn(FrameArg, FrameArg) {
    constexpr f32 patienceSeconds = 5;
    if (m_seconds > 0)
        Show();
    else
        FrameSetTimer(frame, TIMER, patienceSeconds);       // an empty text never comes, and others wait
    return 0;
}

intptr_t CGmNotice::OnQueryHide(FrameArg, FrameArg hide) {
    hide.Ref<u32>() = 0;
    FadeOut();
    return 0;
}

void CGmNotice::TakeReadingTime(HFrame text, f32 minSeconds) {
    if (m_seconds == 0) {
        TArray<char16_t> shown;
        CtlTextMlGetLiteral(text, shown);
        m_seconds = std::max(GmApiReadingTime(&shown[0]), minSeconds);
    }
    if (FrameNotifyParent(frame, UI_QUEUE_NOTIFY_IS_SHOWN))
        Show();
}

// Once only: its text comes again when the language changes.
void CGmNotice::Show() {
    if (std::exchange(m_wasShown, true))
        return;
    FrameAnimateAlpha(frame, 0, 0, 1, FADE_SECONDS);
    FrameSetTimer(frame, TIMER, m_seconds + FADE_SECONDS);
    OnShown();
    FrameActivate(frame);
}

void CGmNotice::FadeOut() {
    FrameKillTimer(frame, TIMER);
    FrameAnimateAlpha(frame, FRAME_FADE_DESTROY, 1, 0, FADE_SECONDS);
}
