/*
 * Lets the player report another player for one of six reasons. The id of each radio button is its
 * index in REASONS, so a click leads straight to the entry with its server value and description.
 * A click on a reason saves it in the preferences and shows its description, but nothing is sent
 * until REPORT is clicked. Both REPORT and CANCEL close the dialog.
 */
#include "Ui/Game/Chat/GmVote.h"
#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Frame/FrTip.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliRequest.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/UiContentFiles.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"

namespace {

// In the order of their buttons. `value` identifies the reason on the server and in the preferences.
constexpr struct Reason { u32 value, text, description; } REASONS[] = {
    {2, 77613, 77614}, {1, 77610, 77611}, {4, 77617, 77618}, {0, 77608, 77609}, {5, 83740, 83741}, {3, 77615, 77616},
};
constexpr u32 REASON_COUNT = std::size(REASONS);

class CVote : public CUiPage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    void OnCreate(FrameArg param) override {
        enum : u32 { TEXT_REPORT = 77606, TEXT_HEADING = 77607 };
        const auto& report = param.Ref<const ReportPlayerMsg>();
        // Copied, because the name is needed again when the report is sent, long after this
        // message has been handled.
        m_name = report.name;
        AddIcon(ICON, {{UI_FILE_QUESTION_ICONS, {256, 64}, {64, 64}}, 1});
        AddMarkup(HEADING, TextEncodeIdArgs(TEXT_HEADING, {{TextStr1, report.name}}));
        for (u32 id = 0; id < REASON_COUNT; ++id)
            Add(id, UiCtlBtnProc, CTL_BTN_RADIO, TextEncodeId(REASONS[id].text));
        const bool hasLastReason = report.flag;     // only the server can set this
        if (!hasLastReason)
            DisableLastReason();
        AddMarkup(DESCRIPTION, nullptr);
        AddButton(CANCEL, UI_TEXT_CANCEL, CTL_BTN_CANCEL);
        AddButton(REPORT, TEXT_REPORT);
        HandleDialogKeys();
        // Comes last, because it needs the radio buttons, the description and the enabled state of
        // the last reason.
        SelectSavedReason();
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code != CTL_BTN_NOTIFY_CLICK || notify.childId > REPORT)
            return;
        if (notify.childId < REASON_COUNT) {
            // Saves the server's value instead of the button's index, so that reordering REASONS
            // doesn't change what was saved. The third button, for example, has id 2 and saves 4.
            PrSetInt(PrIntVote, s32(REASONS[notify.childId].value));
            return SelectReason(notify.childId);
        }
        if (notify.childId == REPORT)
            CharCliSendVote(m_name.c_str(), REASONS[m_selected].value);
        FrameDestroy(frame);
    }

    void OnMeasure(const FrameMeasureMsg& measure) override {
        constexpr f32 width = 514;
        // Measures with the capped width, so that the height suits text of that width. The width
        // is then set to the cap itself, whatever the content needs: 514 if 800 is available, 400
        // if only 400 is.
        CUiPage::OnMeasure({std::min(width, measure.width), measure.height, measure.size});
        measure.size->width = std::min(width, measure.width);
    }

private:
    // The reasons take the ids 0 to 5, so CANCEL is 6 and REPORT is 7. The ids after REPORT aren't
    // buttons, which OnChildNotify relies on.
    enum : u32 { CANCEL = REASON_COUNT, REPORT, ICON, DESCRIPTION, HEADING };

    void DisableLastReason() const {
        constexpr u32 notHere = 77612;
        const HFrame lastButton = Child(REASON_COUNT - 1);
        FrameEnable(lastButton, false);
        UiTipSetText(lastButton, TextEncodeId(notHere));
        FrameSetTooltipPlacement(lastButton, FRAME_TIP_LEFT | FRAME_TIP_TOP, FRAME_TIP_BOTTOM | FRAME_TIP_RIGHT,
                                 {0, 0});
    }

    // Selects the reason of the player's last report, or the first reason if that isn't available.
    void SelectSavedReason() {
        const auto saved = std::ranges::find(REASONS, u32(PrGetInt(PrIntVote)), &Reason::value);
        const u32 id = u32(saved - REASONS);
        // An unknown value gives the index 6, which is the id of CANCEL. The test for the end
        // therefore comes before the child is asked.
        const bool isAvailable = saved != std::end(REASONS) && FrameIsEnabled(Child(id));
        SelectReason(isAvailable ? id : 0);
    }
    // Runs at the start as well as after a click, so it checks the radio button itself.
    void SelectReason(u32 id) {
        m_selected = id;
        Send(id, CTL_BTN_SET_CHECKED, true);
        CtlTextMlSetText(Child(DESCRIPTION), TextEncodeId(REASONS[id].description));
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 buttonWidth = 100, descriptionHeight = 80;
        const f32 lineHeight = FontHeight();
        placer.PlaceButtons({Child(CANCEL), Child(REPORT)}, buttonWidth);
        // The text is next to the icon, so the icon mustn't take any height away from it.
        UiPlacer iconPlacer = placer;
        const f32 iconWidth = iconPlacer.Place(Child(ICON), MARGINS_LEFT | MARGINS_TOP).width;
        placer.AddGap(MARGINS_LEFT, iconWidth + lineHeight);
        placer.Place(Child(HEADING), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, lineHeight / 2);
        for (u32 id = 0; id < REASON_COUNT; ++id) {
            placer.AddGap(MARGINS_TOP, lineHeight / 2);
            placer.Place(Child(id), UiPlacer::STACK_WIDE);
        }
        placer.AddGap(MARGINS_TOP, lineHeight / 2);
        // The minimum height keeps the layout steady when another reason is selected, as long as
        // its description fits.
        placer.Place(Child(DESCRIPTION), UiPlacer::STACK_WIDE, {MARGINS_HEIGHT_MIN, 0, descriptionHeight});
    }

    std::u16string m_name;
    // An index into REASONS, not the value that the server gets.
    u32 m_selected = 0;
};

}  // namespace

intptr_t GmVoteProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CVote>(msg, a, b); }
