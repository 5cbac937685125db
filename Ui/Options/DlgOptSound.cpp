/*
 * Builds the sound page from a table of volume channels, a quality slider and three check boxes.
 * The page keeps no copy of the settings, because the sound engine holds the current state. A
 * notification from a control first changes the engine; Store then copies the engine's values into
 * the preferences, and Refresh copies them into the controls. A new setting therefore needs its
 * setter call before Store, and a line in both Store and Refresh.
 */
#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlScroll.h"
#include "Engine/Sound/Snd.h"
#include "Ui/Options/UiOptions.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"

// The page with the volumes and the sound quality. Each change is audible immediately.

namespace {

// The ids are even because the id below each one belongs to the slider's label: slider 2 has label
// 1, slider 10 has label 9. Together they fill 1 to 10, between HEADER and SILENT. A further row
// with id 12 would collide with QUALITY_LABEL, so the later ids would have to move up first.
constexpr struct Volume { u32 id, text, preference, channel; } VOLUMES[] = {           // `id`: of the slider
    {2, 1413, PrIntVolMusic, SND_MUSIC},    {4, 1411, PrIntVolBackground, SND_BACKGROUND},
    {6, 1412, PrIntVolEffect, SND_EFFECT},  {8, 38705, PrIntVolDialog, SND_DIALOG},
    {10, 38706, PrIntVolUi, SND_UI},
};

class COptSound : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        enum : u32 {
            TEXT_RESET = 22, TEXT_HEADER = 1410, TEXT_QUALITY = 1414, TEXT_LOW = 50541, TEXT_HIGH = 50542,
            TEXT_SILENT = 50543, TEXT_HARDWARE = 38707, TEXT_ECHOES = 38708,
        };
        constexpr u32 headerFont = 8;
        constexpr CtlRange percentRange = {0, 100}, levelRange = {0, 4};
        FrameSetFont(AddText(HEADER, TextEncodeId(TEXT_HEADER)), headerFont);
        for (const Volume& volume : VOLUMES) {
            AddText(GetLabelId(volume), TextEncodeId(volume.text), CTL_TEXT_MIDDLE);
            Add(volume.id, UiSliderProc);
            Send(volume.id, CTL_SLIDER_SET_RANGE, &percentRange);
        }
        Add(SILENT, UiCtlBtnProc, CTL_BTN_CHECK, TextEncodeId(TEXT_SILENT));
        AddText(QUALITY_LABEL, TextEncodeId(TEXT_QUALITY), CTL_TEXT_MIDDLE);
        AddText(LOW, TextEncodeId(TEXT_LOW));
        AddText(HIGH, TextEncodeId(TEXT_HIGH), CTL_TEXT_RIGHT);
        Add(QUALITY, UiSliderProc);
        Send(QUALITY, CTL_SLIDER_SET_RANGE, &levelRange);
        Add(HARDWARE, UiCtlBtnProc, CTL_BTN_CHECK, TextEncodeId(TEXT_HARDWARE));
        Add(ECHOES, UiCtlBtnProc, CTL_BTN_CHECK, TextEncodeId(TEXT_ECHOES));
        AddButton(RESET, TEXT_RESET);
        // Comes last because it sends positions and check marks to controls that must already
        // exist, with their ranges set.
        Refresh();
    }

    // Applies the change and stores it. Sliders don't affect other controls, so the page is only updated for other
    // changes.
    void OnChildNotify(const FrameNotify& notify) override {
        const bool isChecked = notify.code == CTL_BTN_NOTIFY_CHECKED;
        switch (notify.childId) {
        case RESET:
            if (notify.code != CTL_BTN_NOTIFY_CLICK)
                return;
            SndResetOptions();
            break;
        case SILENT:
        case HARDWARE:
        case ECHOES:
            // isChecked is also false for unrelated notifications. Without this test, they would
            // be handled as if the box had been cleared.
            if (!isChecked && notify.code != CTL_BTN_NOTIFY_UNCHECKED)
                return;
            // This box shows the inverse of the engine's flag: ticking it turns the global focus
            // off. Refresh inverts the flag in the same way.
            if (notify.childId == SILENT)
                SndSetGlobalFocus(!isChecked);
            else if (notify.childId == HARDWARE)
                SndSetHardwareAccel(isChecked);
            else
                SndSetEaxEnabled(isChecked);
            break;
        default:
            if (notify.code == CTL_SLIDER_NOTIFY_MOVE) {
                SetSlider(notify.childId, notify.a.S32());
                Store();
            }
            return;
        }
        Store();
        Refresh();
    }

private:
    enum : u32 { HEADER = 0, SILENT = 11, QUALITY_LABEL, LOW, HIGH, QUALITY, HARDWARE, ECHOES, RESET };

    // The quality slider passes its position of 0 to 4 unchanged, while a volume of 75 becomes
    // 0.75. QUALITY matches no id in the table, so the loop does nothing for it.
    static void SetSlider(u32 slider, s32 position) {
        if (slider == QUALITY)
            SndSetQualityLevel(position);
        for (const Volume& volume : VOLUMES)
            if (volume.id == slider)
                SndSetChannelVolume(volume.channel, f32(position) * 0.01f);
    }

    static u32 GetLabelId(const Volume& volume) { return volume.id - 1; }
    // Rounds because the scaled fraction may fall just short of a whole number: 56.99999 gives 57,
    // where a plain cast would give 56.
    static s32 GetPercent(const Volume& volume) { return s32(std::lround(SndGetChannelVolume(volume.channel) * 100)); }

    static void Store() {
        for (const Volume& volume : VOLUMES)
            PrSetInt(volume.preference, GetPercent(volume));
        PrSetInt(PrIntSoundQuality, s32(SndGetQualityLevel()));
        PrSetFlag(PrFlagSoundGlobalFocus, SndGetGlobalFocus());
        PrSetFlag(PrFlagSoundHardware3d, SndGetHardwareAccel());
        PrSetFlag(PrFlagSoundEax, SndGetEaxEnabled());
    }

    // Only hardware sound can have echoes.
    void Refresh() {
        const bool isHardware = SndHasHardware3D() && SndGetHardwareAccel(), canEcho = isHardware && SndHasEax();
        for (const Volume& volume : VOLUMES)
            Send(volume.id, CTL_SLIDER_SET_POS, GetPercent(volume));
        Send(QUALITY, CTL_SLIDER_SET_POS, SndGetQualityLevel());
        Send(SILENT, CTL_BTN_SET_CHECKED, !SndGetGlobalFocus());
        Send(HARDWARE, CTL_BTN_SET_CHECKED, isHardware);
        Send(ECHOES, CTL_BTN_SET_CHECKED, canEcho && SndGetEaxEnabled());
        // Depends on the capability alone, not on isHardware. Otherwise, clearing the box would
        // disable it, and the player couldn't tick it again.
        Enable(HARDWARE, SndHasHardware3D());
        Enable(ECHOES, canEcho);
    }

    // Places each slider to the right of its label, and the check boxes one below the other.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 labelWidth = 204, minWidth = 150;
        const f32 gap = FontHeight() / 2, leftEdge = placer.remaining.left;
        const auto indent = [&](f32 width) { MarginsShrink(MARGINS_LEFT, placer.remaining, width); };
        const auto placeRow = [&](u32 label, u32 slider) {
            // The label gets the slider's height, so that its vertically centred text lines up
            // with the slider.
            const f32 height = FrameGetDesiredSize(Child(slider), {minWidth, 0}).height;
            placer.Place(Child(label), MARGINS_LEFT | MARGINS_TOP, ExactSize(labelWidth, height));
            indent(labelWidth);
            placer.Place(Child(slider), UiPlacer::STACK_WIDE, {MARGINS_WIDTH_MIN, minWidth});
        };
        const auto startNextRow = [&] {
            // Undoes the indents of the previous row. Otherwise, each slider row would start 204
            // further to the right.
            placer.remaining.left = leftEdge;
            placer.AddGap(MARGINS_TOP, gap);
        };
        placer.Place(Child(HEADER), UiPlacer::STACK_WIDE);
        startNextRow();
        for (const Volume& volume : VOLUMES) {
            placeRow(GetLabelId(volume), volume.id);
            startNextRow();
        }
        placer.Place(Child(SILENT), UiPlacer::STACK);
        startNextRow();
        placeRow(QUALITY_LABEL, QUALITY);
        // The left edge is still indented by placeRow, so both texts lie below the slider and not
        // below its label. LOW doesn't take its height from the remaining area, which leaves HIGH
        // on the same line; HIGH then takes it for both.
        placer.Place(Child(LOW), MARGINS_LEFT | MARGINS_TOP);
        placer.Place(Child(HIGH), MARGINS_RIGHT | MARGINS_TOP | MARGINS_TAKE_HEIGHT);
        startNextRow();
        placer.Place(Child(HARDWARE), UiPlacer::STACK);
        indent(20);
        placer.Place(Child(ECHOES), UiPlacer::STACK);
        startNextRow();
        placer.Place(Child(RESET), UiPlacer::STACK, {MARGINS_WIDTH_MIN, 120});
    }
};

}  // namespace

intptr_t DlgOptSoundProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<COptSound>(msg, a, b); }
