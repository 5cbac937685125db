#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Controls/CtlScroll.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliObserve.h"
#include "Game/Const/ConstColor.h"
#include "Ui/Game/Quest/Score.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiMesh.h"

#include <algorithm>
#include <set>

namespace {

constexpr s32 TICK = 32;                          // width of half a minute, in UI units
constexpr f32 SAMPLE_STEP = TICK / 15.f;          // width between two samples, which are two seconds apart
constexpr u32 HIGHEST_SCORE = 255;
constexpr u32 HISTORY_NOTIFY_PLACED = 6;

u32 s_column = 2;                                 // the type of score that was selected last

std::vector<u32> GetTeams() {
    std::vector<u32> teams;
    for (u32 cursor = 0, team; (team = CharCliNextScoreEntry(cursor));)
        teams.push_back(team);
    return teams;
}

TArray<u32> GetSamples(u32 team) {
    TArray<u32> samples;
    CharCliGetScoreColumn(team, s_column, samples);
    return samples;
}

// The area where the window draws its chart. It notifies the window when it has been placed.
intptr_t HistoryProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_PLACED)
        FrameNotifyParent(msg.frame, HISTORY_NOTIFY_PLACED);
    return FrameDefaultProc(msg, a, b);
}

class CScoreChart : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CScoreChart::ShowLine>(SCORE_CHART_SHOW_LINE), On<&CScoreChart::OnLoaded>(UI_MSG_SCORES_LOADED),
            On<&CScoreChart::UpdateRange>(UI_MSG_SCORE_ADDED),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr struct { u32 column, text; } columns[] = {{2, 53736}, {0, 53227}, {1, 53228}};
        HFrame columnList = FrameCreate(frame, SIZES, CHILD_COLUMN, UiDropListProc, {}, u"ScoreDroplist");
        for (const auto [column, text] : columns)
            CtlDropListAddItem(columnList, TextEncodeId(text), column);
        CtlDropListSelectValue(columnList, s_column);
        UiIgnoreMouse(FrameCreate(frame, 0, CHILD_HISTORY, HistoryProc, {}, u"History"));
        FrameCreate(frame, CTL_SCROLL_HORIZONTAL, CHILD_BAR, UiScrollProc, {}, u"Scrollbar");
        ApplyForm(u"ScoreChart");
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_COLUMN, CTL_DROP_LIST_NOTIFY_CHOSEN)) {
            s_column = u32(CtlDropListGetValue(notify.frame));
            FrameInvalidate(frame);
        } else if (notify.Is(CHILD_HISTORY, HISTORY_NOTIFY_PLACED)) {
            const FrameGeometry area = FrameGetGeometry(notify.frame);
            const FramePoint corner = area.position;
            m_chart = {corner.x, corner.y, corner.x + area.size.width, corner.y + area.size.height};
            UpdateRange();
        } else if (notify.childId == CHILD_BAR) {
            OnScroll(notify);
        }
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (m_chart.Width() <= 0 || m_chart.Height() <= FontHeight())
            return;
        if (UiIsBuilding(content, LAYER)) {
            DrawGrid();
            DrawLines();
        }
        if (UiIsBuilding(content, FrameTextLayer))
            DrawTimes();
    }

    void ShowLine(const ScoreChartLine& line) {
        const auto [index, isShown] = line;
        if (isShown)
            m_hiddenLines.erase(index);
        else
            m_hiddenLines.insert(index);
        FrameInvalidate(frame);
    }
    void OnLoaded() {
        m_hiddenLines.clear();
        UpdateRange();
    }
    // If the newest samples were visible, scrolls so that they stay visible.
    void UpdateRange() {
        size_t sampleCount = 0;
        for (u32 team : GetTeams())
            sampleCount = std::max<size_t>(sampleCount, GetSamples(team).Count());
        const bool isAtEnd = m_offset >= m_range.maximum - TICK;
        m_range.maximum = std::max(s32(f32(sampleCount) * SAMPLE_STEP - m_chart.Width()) + TICK, 0);
        Send(CHILD_BAR, CTL_SCROLL_SET_RANGE, &m_range);
        ScrollTo(isAtEnd ? m_range.maximum : m_offset);
    }

private:
    enum : u32 { CHILD_HISTORY, CHILD_COLUMN, CHILD_BAR };
    static constexpr u32 LAYER = 4;

    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(CHILD_COLUMN), UiPlacer::STACK, {MARGINS_WIDTH_MIN, 200});
        placer.Place(Child(CHILD_BAR), MARGINS_BOTTOM | MARGINS_FULL_WIDTH | MARGINS_TAKE_HEIGHT,
                     {MARGINS_HEIGHT_EXACT, 0, 16});
        placer.AddGap(MARGINS_TOP | MARGINS_BOTTOM, 4);
        placer.Place(Child(CHILD_HISTORY), FILL);
    }

    void OnScroll(const FrameNotify& notify) {
        constexpr s32 page = 4 * TICK;
        switch (notify.code) {
        case CTL_SCROLL_NOTIFY_FORWARD: return ScrollTo(m_offset + TICK);
        case CTL_SCROLL_NOTIFY_BACK: return ScrollTo(m_offset - TICK);
        case CTL_SCROLL_NOTIFY_PAGE_FORWARD: return ScrollTo(m_offset + page);
        case CTL_SCROLL_NOTIFY_PAGE_BACK: return ScrollTo(m_offset - page);
        case CTL_SCROLL_NOTIFY_DRAG: return ScrollTo(notify.a.S32());
        }
    }
    void ScrollTo(s32 offset) {
        m_offset = std::clamp(offset, 0, m_range.maximum);
        Send(CHILD_BAR, CTL_SCROLL_SET_POS, m_offset);
        FrameInvalidate(frame);
    }

    // These return positions in the window. ToX takes a distance from the start of the whole chart, and ToY a score as
    // a fraction of the highest one. The space below score 0 is for the times.
    f32 ToX(f32 chartX) const { return m_chart.left + chartX - f32(m_offset); }
    f32 ToY(f32 fraction) const { return std::lerp(m_chart.bottom + FontHeight() + 6, m_chart.top - 2, fraction); }

    // Returns the first multiple of `step` that is visible.
    s32 GetFirstVisible(s32 step) const { return (m_offset + step - 1) / step * step; }

    // Draws the background, dashed lines at a quarter, a half and three quarters of the highest score, and the axis.
    void DrawGrid() const {
        constexpr f32 dash = 4;
        UiMesh background, dashes;
        background.AddRect(m_chart);
        for (f32 x = m_chart.left; x + dash <= m_chart.right; x += 2 * dash)
            for (f32 fraction : {0.25f, 0.5f, 0.75f})
                dashes.AddRect({x, ToY(fraction), x + dash, ToY(fraction) + 1});
        background.Draw(frame, m_white.get(), LAYER, 0xC0000000);
        dashes.Draw(frame, m_white.get(), LAYER, 0xFF808080);
        DrawAxis();
    }
    // Draws a line at score 0, with a mark at each tick.
    void DrawAxis() const {
        constexpr f32 markBelow = 4, markAbove = 3;
        const f32 y = ToY(0);
        UiMesh axis;
        axis.AddRect({m_chart.left, y - 1, m_chart.right, y});
        for (s32 chartX = GetFirstVisible(TICK); ToX(f32(chartX)) < m_chart.right; chartX += TICK) {
            const f32 x = ToX(f32(chartX));
            axis.AddRect({x, y - markBelow, x + 1, y + markAbove});
        }
        axis.Draw(frame, m_white.get(), LAYER);
    }

    // Draws a line for each team that isn't hidden.
    void DrawLines() const {
        u32 index = 0;                            // in the list of teams
        for (u32 team : GetTeams()) {
            if (!m_hiddenLines.contains(index))
                DrawLine(team);
            ++index;
        }
    }
    // Draws the visible part of a team's line.
    void DrawLine(u32 team) const {
        constexpr f32 width = 3;
        constexpr u32 alpha = 192;
        const Vec2 chartCorners[] = {m_chart.Corner(), {m_chart.right, m_chart.bottom}, {m_chart.right, m_chart.top},
                                     {m_chart.left, m_chart.top}};
        const TArray<u32> samples = GetSamples(team);
        const auto getPoint = [&](u32 i) {
            const f32 fraction = f32(std::min(samples[i], HIGHEST_SCORE)) / HIGHEST_SCORE;
            return Vec2{ToX(f32(i) * SAMPLE_STEP), ToY(fraction)};
        };
        UiMesh line;
        line.ClipTo(chartCorners);
        const u32 firstVisible = u32(f32(m_offset) / SAMPLE_STEP);
        for (u32 i = firstVisible; i + 1 < samples.Count() && getPoint(i).x < m_chart.right; ++i) {
            line.AddLine(getPoint(i), getPoint(i + 1), width);
            line.AddSprite(getPoint(i), {width / 2.5f, width / 2.5f}, 0);     // fills the gap at the bend
        }
        const u32 teamColor = ConstColorGetTeamColor(team).Argb() & 0xFFFFFF;
        line.Draw(frame, m_white.get(), LAYER, alpha << 24 | teamColor);
    }

    // Returns the time at a position on the axis, which is rounded down to a tick.
    static std::u16string FormatTime(s32 chartX) {
        constexpr s32 secondsPerTick = 30, hour = 3600;
        const s32 time = chartX / TICK * secondsPerTick;
        const s32 minutes = time / 60, seconds = time % 60;
        if (time < hour)
            return StrFormatW(u"%02d:%02d", minutes, seconds);
        return StrFormatW(u"%d:%02d:%02d", minutes / 60, minutes % 60, seconds);
    }
    // Returns the width of a time label, including a gap. Measures the last visible time, because it is the widest.
    f32 MeasureTime() const {
        constexpr f32 gap = 4;
        const std::u16string lastTime = FormatTime(s32(f32(m_offset) + m_chart.Width()));
        const FrameRect maxRect = {0, 0, m_chart.Width(), FontHeight()};
        const FrameSize size =
            FrameMeasureText(frame, lastTime.c_str(), ~0u, maxRect, FRAME_TEXT_SINGLE_LINE, UI_FONT_FAINT, 0);
        return gap + size.width;
    }
    // Draws the times at all ticks, or only at some of them if there isn't enough space.
    void DrawTimes() const {
        const f32 textWidth = MeasureTime();
        const s32 ticksPerTime = std::max(s32(std::ceil(textWidth / TICK)), 1);
        const s32 step = TICK * ticksPerTime;
        for (s32 chartX = GetFirstVisible(step); ToX(f32(chartX)) + textWidth < m_chart.right; chartX += step) {
            const f32 x = ToX(f32(chartX));
            const std::u16string time = FormatTime(chartX);
            FrameAddText(frame, {.text = time.c_str(),
                                 .rect = {x, m_chart.bottom, x + textWidth, ToY(0) - 4},
                                 .flags = FRAME_TEXT_SINGLE_LINE, .style = UI_FONT_FAINT, .color = UI_COLOR_LABEL},
                         FrameTextLayer);
        }
    }

    const UiMaterial m_white = UiMaterialFromColor(UI_WHITE);
    FrameRect m_chart;
    CtlRange m_range;
    s32 m_offset = 0;
    std::set<u32> m_hiddenLines;                  // indices in the list of teams
};

}  // namespace

intptr_t ScoreChartProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CScoreChart>(msg, a, b); }
