/*
 * Ties the controls of an options page to the sound engine and to the stored preferences. A change
 * in a control goes to one of the setters, which passes the value to the engine and stores it.
 * Refresh works the other way and copies the preferences into the controls, so it can only run
 * once they have been created. Reset uses both directions. The table of volumes drives creation,
 * notifications, reset and refresh alike.
 */
#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlScroll.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Sound/Snd.h"
#include "Engine/Text/Text.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlInstance.h"
#include "Ui/UiOptions.h"

// The page of volumes and of the sound's quality. Each change can be heard at once.

namespace {

// The id is that of the slider, and its label gets the id below it, so the table takes up ids 1 to
// 10. The next one, 11, is already CHILD_SILENT, so a new volume can't simply continue the
// sequence.
constexpr struct Volume {
    u32 id;
    const char16_t *labelName, *name;
    u32 text, preference, channel;
} s_volumes[] = {
    {2, u"TxtMusic", u"SliderMusic", 1413, PrIntVolMusic, SND_MUSIC},
    {4, u"TxtBackground", u"SliderBackground", 1411, PrIntVolBackground, SND_BACKGROUND},
    {6, u"TxtEffect", u"SliderEffect", 1412, PrIntVolEffect, SND_EFFECT},
    {8, u"TxtDialog", u"SliderDialog", 38705, PrIntVolDialog, SND_DIALOG},
    {10, u"TxtUi", u"SliderUi", 38706, PrIntVolUi, SND_UI},
};

class COptSound : public CUiCtl {
public:
    void OnCreate(FrameArg) override {
        enum : u32 { RESET = 22, HEADER = 1410, QUALITY = 1414, WHEN_INACTIVE = 50543, LOW = 50541, HIGH = 50542 };
        constexpr u32 headerFont = 8;
        constexpr CtlRange percent = {0, 100}, levels = {0, 4};
        FrameSetFont(FrameCreate(frame, 0, 0, CtlTextProc, TextEncodeId(HEADER), u"TxtHeader"), headerFont);
        for (const Volume& volume : s_volumes) {
            FrameCreate(frame, CTL_TEXT_MIDDLE, volume.id - 1, CtlTextProc, TextEncodeId(volume.text),
                        volume.labelName);
            FrameSendMessage(FrameCreate(frame, 0, volume.id, UiSliderProc, {}, volume.name), CTL_SLIDER_SET_RANGE,
                             &percent);
        }
        FrameCreate(frame, CTL_BTN_CHECK, CHILD_SILENT, UiCtlBtnProc, TextEncodeId(WHEN_INACTIVE), u"ChkSilent");
        FrameCreate(frame, CTL_TEXT_MIDDLE, 12, CtlTextProc, TextEncodeId(QUALITY), u"TxtQuality");
        FrameCreate(frame, CTL_TEXT_MIDDLE, 13, CtlTextProc, TextEncodeId(LOW), u"TxtQualityLow");
        FrameCreate(frame, CTL_TEXT_MIDDLE | CTL_TEXT_RIGHT, 14, CtlTextProc, TextEncodeId(HIGH), u"TxtQualityHigh");
        FrameSendMessage(FrameCreate(frame, 0, CHILD_QUALITY, UiSliderProc, {}, u"SliderQuality"), CTL_SLIDER_SET_RANGE,
                         &levels);
        FrameCreate(frame, CTL_BTN_BACKGROUND, CHILD_RESET, UiCtlBtnProc, TextEncodeId(RESET), u"BtnReset");
        Refresh();
        FrameApplyForm(frame, u"Options-Sound");
    }

    void OnChildNotify(const FrameNotify& notify) override {
        for (const Volume& volume : s_volumes)
            if (volume.id == notify.childId && notify.code == CTL_SLIDER_NOTIFY_MOVE)
                SetVolume(volume, notify.a.S32());
        switch (notify.childId) {
        case CHILD_SILENT:
            // The box means the opposite of the flag: checking it turns global focus off. Refresh
            // inverts the flag in the same way, so both must change together.
            if (notify.code == CTL_BTN_NOTIFY_CHECKED || notify.code == CTL_BTN_NOTIFY_UNCHECKED)
                SetGlobalFocus(notify.code == CTL_BTN_NOTIFY_UNCHECKED);
            break;
        case CHILD_QUALITY:
            if (notify.code == CTL_SLIDER_NOTIFY_MOVE)
                SetQuality(notify.a.U32());
            break;
        case CHILD_RESET:
            if (notify.code == CTL_BTN_NOTIFY_CLICK)
                Reset();
            break;
        }
    }

private:
    enum : u32 { CHILD_SILENT = 11, CHILD_QUALITY = 15, CHILD_RESET = 18 };

    // The engine gets a fraction and the preference keeps the percentage: 75 is applied as 0.75
    // but stored as 75, which Refresh can hand to the slider unchanged.
    static void SetVolume(const Volume& volume, s32 percent) {
        SndSetChannelVolume(volume.channel, f32(percent) * 0.01f);
        PrSetInt(volume.preference, percent);
    }
    static void SetGlobalFocus(bool on) {
        SndSetGlobalFocus(on);
        PrSetFlag(PrFlagSoundGlobalFocus, on);
    }
    static void SetQuality(u32 level) {
        SndSetQualityLevel(level);
        PrSetInt(PrIntSoundQuality, s32(level));
    }
    // The setters don't move the controls, so Refresh has to follow them. Afterwards each volume
    // is at 75, the box is checked and the quality is 2, the middle of the range 0 to 4.
    void Reset() {
        constexpr s32 usual = 75;
        constexpr u32 good = 2;
        for (const Volume& volume : s_volumes)
            SetVolume(volume, usual);
        SetGlobalFocus(false);
        SetQuality(good);
        Refresh();
    }
    void Refresh() {
        for (const Volume& volume : s_volumes)
            FrameSendMessage(FrameGetChild(frame, volume.id), CTL_SLIDER_SET_POS, PrGetInt(volume.preference));
        FrameSendMessage(FrameGetChild(frame, CHILD_SILENT), CTL_BTN_SET_CHECKED, !PrGetFlag(PrFlagSoundGlobalFocus));
        FrameSendMessage(FrameGetChild(frame, CHILD_QUALITY), CTL_SLIDER_SET_POS, PrGetInt(PrIntSoundQuality));
    }
};

}  // namespace

intptr_t DlgOptSoundProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<COptSound>(msg, a, b); }
