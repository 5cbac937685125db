#pragma once
#include "Ui/UiPage.h"

// An entry of a UiFrameQueue that fades in at its turn, stays as long as it takes to read, and goes.
class CGmNotice : public CUiPage {
public:
    void OnTimer(const FrameTimerMsg&) override;
    intptr_t OnTurn(FrameArg, FrameArg);                    // UI_QUEUE_CHILD_SHOWN
    intptr_t OnQueryHide(FrameArg, FrameArg hide);          // UI_QUEUE_CHILD_QUERY_HIDE

protected:
    ~CGmNotice() = default;
    virtual void OnShown() {}
    // Its markup text is there. Unless a time was set, that of reading it counts.
    void TakeReadingTime(HFrame text, f32 minSeconds = 0);

    static constexpr f32 FADE_SECONDS = 1;
    f32 m_seconds = 0;                                      // 0: not known yet, and it waits unseen

private:
    void Show();
    void FadeOut();
    bool m_wasShown = false;
};
