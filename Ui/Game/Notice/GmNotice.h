#pragma once
#include "Ui/Controls/UiFrameQueue.h"
#include "Ui/UiPage.h"

// A child of a UiFrameQueue. It fades in when it is its turn, stays for as long as it takes to read, and fades out.
class CGmNotice : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CGmNotice::OnTurn>(UI_QUEUE_CHILD_SHOWN), On<&CGmNotice::OnQueryHide>(UI_QUEUE_CHILD_QUERY_HIDE),
        };
    }

    void OnTimer(const FrameTimerMsg&) override;
    void OnTurn();
    void OnQueryHide(FrameArg, u32& shouldHide);

protected:
    ~CGmNotice() = default;
    virtual void OnShown() {}
    // Call this when the notice's markup text is available. It shows the notice for `m_seconds` or, if that is 0, for
    // as long as the text takes to read.
    void SetReadingTime(HFrame text, f32 minSeconds = 0);

    static constexpr f32 FADE_SECONDS = 1;
    f32 m_seconds = 0;                                      // 0: not known yet, so the notice stays hidden

private:
    void Show();
    void FadeOut();
    bool m_wasShown = false;
};
