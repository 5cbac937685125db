/*
 * Keeps a table with one row per agent and overwrites that row with each new report. CMonitor
 * receives the messages and finds rows in its list by agent id. CRow serves both as the heading
 * line and as a list row, so the same column fractions align the two. Its children are numbered by
 * column, and CMonitor relies on this to fill in texts from outside.
 */
#include "Ui/Game/GmAnim.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Graphics/FntColor.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

namespace {

// `left` and `width` are fractions of the row's width.
constexpr struct { const char16_t* heading; f32 left, width; } COLUMNS[] = {
    {u"Agent", 0, 0.085f}, {u"Name", 0.1f, 0.335f}, {u"Sequence", 0.45f, 0.16f}, {u"Animation", 0.625f, 0.375f}};
constexpr u32 COLUMN_COUNT = std::size(COLUMNS);

// A row of the list, or the headings above it.
class CRow : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        UiIgnoreMouse(frame);
        for (u32 i = 0; i < COLUMN_COUNT; ++i)
            FrameSendMessage(FrameCreate(frame, SIZES, i, CtlTextMlProc), CTL_TEXT_ML_SET_EFFECTS, FONT_OUTLINE);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        for (u32 i = 0; i < COLUMN_COUNT; ++i)
            m_height = std::max(m_height, FrameGetDesiredSize(Child(i), {measure.width * COLUMNS[i].width, 0}).height);
        *measure.size = {measure.width, m_height};
    }
    // The fractions leave gaps between columns: in a row 1000 wide, Name covers 100 to 435 and
    // Sequence starts at 450.
    void OnLayoutChildren(const FrameClientSizeMsg& row) override {
        for (u32 i = 0; i < COLUMN_COUNT; ++i)
            FrameSetRect(Child(i), {row.width * COLUMNS[i].left, 0}, {row.width * COLUMNS[i].width, row.height});
    }

private:
    f32 m_height = 0;                           // the maximum so far, so that rows don't jump
};

class CMonitor : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CMonitor::Report>(GM_ANIM_REPORT), On<&CMonitor::Remove>(GM_ANIM_END),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr GrColor cyan = 0xFF80FFFF;
        FrameAddProc(frame, UiCtlDlgProc, UI_DIALOG_CLOSABLE | UI_DIALOG_SIZE_X | UI_DIALOG_SIZE_Y);
        FrameSetTitle(frame, TextEncodePlain(u"Animation Monitor"));
        const HFrame headings = FrameCreate(frame, SIZES, HEADINGS, UiCtlInstance<CRow>);
        // The text children already exist here, because CRow::OnCreate makes them while the row is
        // being created.
        for (u32 i = 0; i < COLUMN_COUNT; ++i) {
            CtlTextMlSetColor(FrameGetChild(headings, i), cyan);
            CtlTextMlSetText(FrameGetChild(headings, i), TextEncodePlain(COLUMNS[i].heading));
        }
        AddList(LIST, CtlFrameListProc);
        FrameShow(frame, false);
    }
    // Hides the window but refuses to close it, so the rows stay and later reports still have a
    // list to go to.
    void OnQueryClose(u32& refuse) override {
        FrameShow(frame, false);
        refuse = 1;
    }

    void Report(const AnimationReport& report) {
        const auto& [agent, name, sequence, animation] = report;
        HFrame row = CtlFrameListGetItem(Child(LIST), agent);
        // Only a new row shows the window. Further reports for a listed agent leave it hidden if
        // the user has closed it.
        if (!row) {
            row = CtlFrameListAddItem(Child(LIST), SIZES, agent, UiCtlInstance<CRow>);
            FrameShow(frame, true);
        }
        // The order must match COLUMNS, since the index selects both the text and the child.
        const char16_t* texts[] = {TextEncodeNumber(agent), name, sequence, animation};
        for (u32 i = 0; i < COLUMN_COUNT; ++i)
            CtlTextMlSetText(FrameGetChild(row, i), texts[i]);
    }
    void Remove(u32 agent) {
        // An end for an agent without a row changes nothing, not even the window's visibility.
        if (CtlFrameListGetItem(Child(LIST), agent)) {
            Send(LIST, CTL_FRAME_LIST_REMOVE, agent);
            FrameShow(frame, !CtlFrameListIsEmpty(Child(LIST)));
        }
    }

private:
    enum : u32 { HEADINGS, LIST };
    void Arrange(UiPlacer& placer) override {
        // The headings go first, so that the list fills the space that they leave.
        placer.Place(Child(HEADINGS), UiPlacer::STACK_WIDE);
        placer.Place(Child(LIST), FILL);
    }
};

}  // namespace

intptr_t GmAnimProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CMonitor>(msg, a, b); }
