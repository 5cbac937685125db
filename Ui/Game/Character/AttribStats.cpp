/*
 * Shows the player's level, skill points and experience, and in a separate page the account's
 * tournament record. Each view builds its children in OnCreate and then calls Refresh, which reads
 * the current values from the client and sends them to the children. The messages listed in
 * Messages() run the same Refresh again. No value is stored here, so Refresh can run at any time
 * once the children exist.
 */
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Frame/FrTip.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliMap.h"
#include "Ui/Controls/GmCharStat.h"
#include "Ui/Controls/UiCtlLabels.h"
#include "Ui/Controls/UiCtlProgress.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Character/AttribPages.h"
#include "Ui/UiPage.h"

namespace {

// Tells how much experience is left until the next level, or until the next skill point from level
// 20 on. The text is computed when it is asked for, and a counter change makes it out of date.
class ExperienceTip : public UiTipObject {
public:
    explicit ExperienceTip(const UiTipSource&) {}
    const char16_t* GetText() override {
        constexpr u32 textToLevel = 774, textToSkillPoint = 775, maxLevel = 20;
        const u32 experience = CharCliGetCounter(COUNTER_EXPERIENCE), next = CharCliGetLevelXpBounds(experience).next;
        // The inner minimum stops the unsigned subtraction from wrapping: with a bound of 4600,
        // 3000 experience leaves 1600, and 5000 leaves 4600 - 4600 = 0.
        return TextEncodeIdArgs(CharCliGetCounter(COUNTER_LEVEL) < maxLevel ? textToLevel : textToSkillPoint,
                                {{TextNum1, next - std::min(next, experience)}});
    }
    void CollectEvents(std::vector<u32>& events) override { events.push_back(UI_MSG_COUNTER_CHANGED); }
    bool IsInvalidatedBy(const FrameMsg& msg, FrameArg, FrameArg) override {
        return msg.message == UI_MSG_COUNTER_CHANGED;
    }
};

class Stats : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&Stats::Refresh>(UI_MSG_COUNTER_CHANGED)}; }

    void OnCreate(FrameArg) override {
        // The two figures get their counter as the create parameter. Refresh only updates the bar.
        FrameCreate(frame, SIZES, LEVEL, GmCharStatProc, COUNTER_LEVEL);
        FrameCreate(frame, SIZES, SKILL_POINTS, GmCharStatProc, COUNTER_SKILL_POINTS);
        const HFrame bar = FrameCreate(frame, SIZES, BAR, UiCtlProgressStyleProc);
        FrameSetMouseFlags(bar, FRAME_MOUSE_DEFAULT, 0);
        Send(BAR, UI_BAR_SET_STYLE, UI_BAR_EXPERIENCE);
        UiTipSetObject(bar, {UiTipMake<ExperienceTip>});
        FrameSetTooltipPlacement(bar, FRAME_TIP_TOP, FRAME_TIP_BOTTOM, {});
        // Refresh sends to BAR, so it has to come after the bar's creation. Without this call, the
        // bar would get no values until the next counter change.
        Refresh();
    }
    void Refresh() {
        constexpr u32 textExperience = 776;
        const u32 experience = CharCliGetCounter(COUNTER_EXPERIENCE);
        const auto [start, next] = CharCliGetLevelXpBounds(experience);
        // A level without an upper bound, or with one that is already reached, gets a full bar: 1
        // of 1. Otherwise, the bar counts from the start of the level: with bounds of 2000 and
        // 4600, 3000 experience is 1000 of 2600.
        const bool isHighestLevel = next == ~0u || next <= experience;
        Send(BAR, CTL_PROGRESS_SET_MAXIMUM, isHighestLevel ? 1 : next - start);
        Send(BAR, CTL_PROGRESS_SET_VALUE, isHighestLevel ? 1 : experience - start);
        Send(BAR, CTL_PROGRESS_SET_CAPTION, TextEncodeIdArgs(textExperience, {{TextNum1, experience}}));
    }

private:
    enum : u32 { BAR, LEVEL, SKILL_POINTS };

    void Arrange(UiPlacer& placer) override {
        // The two figures share a line that is placed through a copy. `placer` itself still has to
        // be moved below them: heights of 20 and 24 give a gap of 26.
        UiPlacer row = placer;
        const f32 levelHeight = row.Place(Child(LEVEL), MARGINS_TOP | MARGINS_LEFT | MARGINS_TAKE_WIDTH).height;
        const f32 pointsHeight = row.Place(Child(SKILL_POINTS), MARGINS_TOP | MARGINS_RIGHT).height;
        placer.AddGap(MARGINS_TOP, std::max(levelHeight, pointsHeight) + 2);
        placer.Place(Child(BAR), UiPlacer::STACK_WIDE);
    }
};

// The account's name in tournaments, and the points that it has won in them.
class RecordPage : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&RecordPage::Refresh>(UI_MSG_ACCOUNT_RECORD_OPENED, UI_MSG_ACCOUNT_RECORD_NAME,
                                     UI_MSG_ACCOUNT_RECORD_VALUES),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr u32 textAbout = 59946, textPoints = 68598, textPointsTip = 68599, textHeading = 68600;
        FrameCreate(frame, SIZES, NAME, CtlTextMlProc);
        FrameCreate(frame, SIZES, ABOUT, CtlTextMlProc, TextEncodeId(textAbout));
        FrameSetFont(AddText(HEADING, TextEncodeId(textHeading)), UI_FONT_HEADING);
        const HFrame points = FrameCreate(frame, SIZES, POINTS, UiCtlStatProc);
        Send(POINTS, UI_STAT_SET_NAME, TextEncodeId(textPoints));
        UiTipSetText(points, TextEncodeId(textPointsTip), UI_TIP_NARROW);
        FrameSetTooltipPlacement(points, FRAME_TIP_TOP | FRAME_TIP_RIGHT, FRAME_TIP_BOTTOM | FRAME_TIP_LEFT, {});
        Refresh();
    }
    // Shows the player's record in tournaments. The server stores it as a name and several values for the account.
    void Refresh() {
        constexpr u32 textName = 59947, pointsValue = 5;
        const AccountRecord* record = CharCliGetOpenDialog();
        // Both the record and its text can be null, so the order of these tests matters.
        const bool hasName = record && record->text && *record->text;
        FrameShow(Child(NAME), hasName);
        if (hasName)
            CtlTextMlSetText(Child(NAME), TextEncodeIdArgs(textName, {{TextStr1, record->text}}));
        // Without a record, the points keep what they showed before.
        if (record)
            Send(POINTS, UI_STAT_SET_NUMBER, record->values[pointsValue]);
        // Showing or hiding the name changes the space that the children below it get.
        FrameInvalidateLayout(frame);
    }

private:
    enum : u32 { NAME, ABOUT, HEADING, POINTS };

    void Arrange(UiPlacer& placer) override {
        // A text that takes up no height doesn't get a blank line below it.
        for (u32 text : {NAME, ABOUT})
            if (placer.Place(Child(text), UiPlacer::STACK_WIDE).height)
                placer.AddGap(MARGINS_TOP, FontHeight());
        placer.Place(Child(HEADING), UiPlacer::STACK);
        placer.Place(Child(POINTS), UiPlacer::STACK, {MARGINS_WIDTH_MIN, 120});
    }
};

}  // namespace

intptr_t AttribStatsProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<Stats>(msg, a, b); }
intptr_t AttribRecordPageProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<RecordPage>(msg, a, b);
}
