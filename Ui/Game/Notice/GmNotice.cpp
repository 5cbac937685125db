#include "Ui/Game/Notice/GmNotice.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Ui/Game/GmApi.h"

static constexpr u32 TIMER = 0;

void CGmNotice::OnTimer(const FrameTimerMsg&) {
    FadeOut();
    FrameNotifyParent(frame, UI_QUEUE_NOTIFY_LEAVE);
}

void CGmNotice::OnTurn() {
    constexpr f32 maxWaitSeconds = 5;
    if (m_seconds > 0)
        Show();
    else
        FrameSetTimer(frame, TIMER, maxWaitSeconds);        // in case the text is empty and never arrives
}

void CGmNotice::OnQueryHide(FrameArg, u32& shouldHide) {
    shouldHide = 0;
    FadeOut();
}

void CGmNotice::SetReadingTime(HFrame text, f32 minSeconds) {
    if (m_seconds == 0) {
        TArray<char16_t> literal;
        CtlTextMlGetLiteral(text, literal);
        m_seconds = std::max(GmApiReadingTime(&literal[0]), minSeconds);
    }
    if (FrameNotifyParent(frame, UI_QUEUE_NOTIFY_IS_SHOWN))
        Show();
}

// Only has an effect the first time. It is called again when the language changes, because that loads the text again.
void CGmNotice::Show() {
    if (m_wasShown)
        return;
    m_wasShown = true;
    FrameAnimateAlpha(frame, 0, 0, 1, FADE_SECONDS);
    FrameSetTimer(frame, TIMER, m_seconds + FADE_SECONDS);
    OnShown();
    FrameActivate(frame);
}

void CGmNotice::FadeOut() {
    FrameKillTimer(frame, TIMER);
    FrameAnimateAlpha(frame, FRAME_FADE_DESTROY, 1, 0, FADE_SECONDS);
}
