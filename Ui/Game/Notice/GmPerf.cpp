/*
 * Keeps a line of rendering and network figures current and feeds a graph with sound statistics.
 * OnCreate builds both and calls OnTimer directly, which writes the first text and requests its
 * own next call. The graph runs separately from that timer: it gets one sample for each draw
 * message.
 */
#include "Ui/Game/Notice/GmPerf.h"
#include "Engine/Graphics/GrPerf.h"
#include "Engine/Sound/Snd.h"
#include "Engine/Text/Text.h"
#include "Net/Msg/MsgPerf.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiPage.h"

namespace {

class CPerf final : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CPerf::AddSample>(FRAME_MSG_DRAW)}; }

    void OnCreate(FrameArg) override {
        // The names, the colors and the values in AddSample belong together by position, so a new
        // series needs an entry in all three.
        static const char16_t* const series[] = {u"Sounds", u"Streams", u"Scripts", u"Memory", u"Cache Misses"};
        static constexpr GrColor colors[] = {0xFF00FF00, 0xFFFFFF40, 0xFF8080FF, 0xFFFF0000, 0xFFFF00FF};
        m_graph.reset(GrPerfGraphCreate(u"Sounds", std::size(series), series, colors, {0, 100}));
        UiIgnoreMouse(frame);
        UiStyleText(AddText(TEXT, nullptr, FRAME_STYLE_FILL | CTL_TEXT_SINGLE_LINE), UI_FONT_BODY, UI_WHITE);
        OnTimer({});
    }

    void OnTimer(const FrameTimerMsg&) override {
        constexpr u32 textValues = 1115;
        // Of the two message rates, only the larger one is shown: 300 and 1200 give 1200.
        CtlTextSetText(Child(TEXT), TextEncodeIdArgs(textValues, {
            {TextNum1, GrPerfGet(GR_PERF_TRIANGLES, GR_PERF_FRAME_AVERAGE)},
            {TextNum2, GrPerfGet(GR_PERF_FRAMES, GR_PERF_PER_SECOND)},
            {TextNum3, std::max(MsgPerfGetRate(0), MsgPerfGetRate(1))}}));
        FrameSetTimer(frame, 0, 1);
    }

    void OnMeasure(const FrameMeasureMsg& measure) override { UiCtlMeasureChild(frame, TEXT, measure); }

    void AddSample() {
        constexpr f32 megabyte = 1 << 20;
        // The conversion to f32 comes before the division, so fractions survive: 1572864 is
        // plotted as 1.5.
        const f32 values[] = {f32(SndGetStat(SND_STAT_SOUNDS)), f32(SndGetStat(SND_STAT_STREAMS)),
                              f32(SndGetStat(SND_STAT_SCRIPTS)), f32(SndGetStat(SND_STAT_UNUSED)) / megabyte,
                              f32(SndGetStat(SND_STAT_DECODES))};
        GrPerfGraphAddSample(m_graph.get(), values);
    }

private:
    enum : u32 { TEXT };
    HandlePtr<HGrPerfGraph> m_graph;
};

}  // namespace

intptr_t GmPerfProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CPerf>(msg, a, b); }
