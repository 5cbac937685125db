/*
 * Collects short lines of text in a list that fades in, stays for a while and fades out again. The
 * frame is a child of a queue: a new line asks to join it, and the queue answers with a message
 * that leads to Show(). From there, one timer starts the fade and a second one reports its end.
 * Hiding keeps the lines, so they appear again together with later ones until they are cleared or
 * a line marked as the first arrives.
 */
#include "Ui/Game/Notice/GmMessageBlurb.h"
#include "Base/rtl/File.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Frame/EvtOs.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliMap.h"
#include "Ui/Controls/UiCtlMarks.h"
#include "Ui/Controls/UiFrameQueue.h"
#include "Ui/UiApi.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

namespace {

class CLine final : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        const auto& line = param.Ref<const BlurbMsg>();
        const bool isTitle = line.flags & BLURB_TITLE;
        UiIgnoreMouse(frame);
        const HFrame text = UiIgnoreMouse(FrameCreate(frame, SIZES, TEXT, CtlTextMlProc, line.text));
        if (isTitle) {
            FrameSetFont(text, UI_FONT_HEADING);
            CtlTextMlSetColor(text, UI_COLOR_LABEL);
        } else {
            FrameSetFont(text, UI_FONT_LABEL);
            FrameCreate(frame, SIZES, BULLET, UiCtlBulletProc);
            Send(BULLET, UI_BULLET_SET_DONE, 0);
        }
    }
    void OnGetInsets(FrameRect& insets) override { insets = {0, 2, 0, 2}; }

    // Has no effect on a title, which has no bullet. The text is placed beside the bullet, so a
    // change needs a new arrangement.
    void ShowBullet(bool show) {
        if (HFrame bullet = Child(BULLET)) {
            FrameShow(bullet, show);
            Rearrange();
        }
    }

private:
    enum : u32 { TEXT, BULLET };

    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(BULLET), MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH);
        placer.Place(Child(TEXT), MARGINS_FULL_WIDTH | MARGINS_TOP | MARGINS_TAKE_WIDTH);
    }
};

class CMessageBlurb final : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CMessageBlurb::Show>(UI_QUEUE_CHILD_SHOWN), On<&CMessageBlurb::OnQueryHide>(UI_QUEUE_CHILD_QUERY_HIDE),
            On<&CMessageBlurb::OnLineAdded>(UI_MSG_BLURB_LINE),
            On<&CMessageBlurb::OnLinesCleared>(UI_MSG_BLURB_CLEARED),
        };
    }

    void OnCreate(FrameArg) override {
        UiIgnoreMouse(FrameCreate(frame, FRAME_STYLE_FILL | SIZES, LIST, CtlFrameListProc));
        FrameAddProc(frame, UiCtlTipProc, UI_TIP_CLOSABLE);
        // Add the lines that arrived before this frame was created.
        BlurbLine line;
        // The call itself advances the cursor and returns false after the last line.
        for (u32 cursor = 0; CharCliNextNamedValue(cursor, line);)
            Add({line.text, line.flags});
        // Stays invisible until Show() fades it in.
        FrameSetAlpha(frame, 0);
        if (CtlFrameListIsEmpty(Child(LIST)))
            FrameNotifyParent(frame, UI_QUEUE_NOTIFY_DONE);
    }

    // Closing only hides the lines.
    void OnQueryClose(u32& refuse) override {
        // Refusing keeps the frame alive, so that it can still receive later lines.
        refuse = 1;
        HideImmediately();
    }

    void OnMouseDown(const FrameMouseMsg& mouse) override {
        if (mouse.button == EvtButtonLeft && mouse.doubleClick && mouse.inside)
            HideImmediately();
    }

    void OnMeasure(const FrameMeasureMsg& measure) override {
        // An offered width of 800 is cut to 500, while 300 stays as it is.
        UiCtlMeasureChild(frame, LIST, {std::min(measure.width, MAX_WIDTH), measure.height, measure.size});
    }

    // The two timers run one after the other: the first starts the fade, which sets TIMER_HIDE,
    // and that one tells the queue that the fade is over.
    void OnTimer(const FrameTimerMsg& timer) override {
        if (timer.id == TIMER_HIDE)
            FrameNotifyParent(frame, UI_QUEUE_NOTIFY_HIDE);
        else
            FadeOutAndLeave();
    }

    void Show() {
        // Also runs while the frame is visible or fading out. A timer left from before would hide
        // the new line too early.
        FrameKillTimer(frame, TIMER_HIDE);
        FrameKillTimer(frame, TIMER_FADE_OUT);
        FrameAnimateAlpha(frame, 0, 0, 1, FADE_SECONDS);
        FrameSetTimer(frame, TIMER_FADE_OUT, SHOWN_SECONDS);
        if (m_hasNewLines) {
            m_hasNewLines = false;
            UiPlaySound(FileIdToName(SOUND_FILE), false);
        }
        FrameActivate(frame);
    }

    void OnQueryHide(FrameArg, u32& shouldHide) {
        // Tells the queue not to hide the frame at once. TIMER_HIDE reports to it when the fade
        // has ended, one second later.
        shouldHide = 0;
        FadeOut();
    }

    // Shows the line immediately if the frame is visible, and otherwise when it is its turn in the queue.
    void OnLineAdded(const BlurbMsg& line) {
        Add(line);
        if (FrameNotifyParent(frame, UI_QUEUE_NOTIFY_IS_SHOWN))
            return Show();
        // Set before joining, so that the flag is ready even if the queue shows the frame during
        // that call.
        m_hasNewLines = true;
        FrameNotifyParent(frame, UI_QUEUE_NOTIFY_JOIN);
    }

    void OnLinesCleared() {
        // The old lines stay in the list for now, so that they remain readable during the fade.
        // Add() removes them.
        m_areLinesOutdated = true;
        FadeOutAndLeave();
    }

private:
    enum : u32 { LIST };
    enum : u32 { TIMER_FADE_OUT, TIMER_HIDE };
    static constexpr f32 SHOWN_SECONDS = 21, FADE_SECONDS = 1, MAX_WIDTH = 500;
    static constexpr u32 SOUND_FILE = 144773;

    void Add(const BlurbMsg& line) {
        HFrame list = Child(LIST);
        if (m_areLinesOutdated || line.flags & BLURB_FIRST)
            FrameSendMessage(list, CTL_FRAME_LIST_CLEAR);
        m_areLinesOutdated = false;
        const bool isFirstLine = CtlFrameListIsEmpty(list);
        // Keeps a flag that is already set. Lines added to a visible list that isn't empty
        // therefore play no sound.
        m_hasNewLines |= isFirstLine;
        CtlFrameListAddItem(list, SIZES, 0, UiCtlInstance<CLine>, &line);
        // A line that is alone needs no bullet. Item 0 has it hidden at first, and gets it back
        // when a second line is added.
        UiCall(CtlFrameListGetItem(list, 0), &CLine::ShowBullet, !isFirstLine);
    }

    void FadeOut() {
        FrameKillTimer(frame, TIMER_FADE_OUT);
        FrameKillTimer(frame, TIMER_HIDE);
        FrameAnimateAlpha(frame, 0, 1, 0, FADE_SECONDS);
        FrameSetTimer(frame, TIMER_HIDE, FADE_SECONDS);
    }

    // Gives up the place in the queue right away, while the fade is still running.
    void FadeOutAndLeave() {
        FadeOut();
        FrameNotifyParent(frame, UI_QUEUE_NOTIFY_LEAVE);
    }

    // Stops both timers, because otherwise one of them would start a fade or send another
    // notification after the frame is already hidden.
    void HideImmediately() {
        FrameKillTimer(frame, TIMER_FADE_OUT);
        FrameKillTimer(frame, TIMER_HIDE);
        FrameSetAlpha(frame, 0);
        FrameNotifyParent(frame, UI_QUEUE_NOTIFY_DONE);
    }

    bool m_areLinesOutdated = false;              // removes the lines before the next one is added
    bool m_hasNewLines = false;                   // plays a sound when the frame is shown
};

}  // namespace

intptr_t GmMessageBlurbProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CMessageBlurb>(msg, a, b);
}
