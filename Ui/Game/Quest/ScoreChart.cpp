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

constexpr s32 TICK = 32;                          // units of the chart for half a minute
constexpr f32 SAMPLE_STEP = TICK / 15.f;          // a sample is two seconds
constexpr u32 HIGHEST_SCORE = 255;
constexpr u32 HISTORY_NOTIFY_PLACED = 6;

u32 s_column = 2;                                 // of the samples that was looked at last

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

// Where the window draws its chart; it tells when it is placed.
intptr_t HistoryProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_PLACED)
        FrameNotifyParent(msg.frame, HISTORY_NOTIFY_PLACED);
    return FrameDefaultProc(msg, a, b);
}

class CScoreChart : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr struct { u32 column, text; } kinds[] = {{2, 53736}, {0, 53227}, {1, 53228}};
        HFrame choice = FrameCreate(frame, SIZES, CHILD_KIND, UiDropListProc, {}, u"ScoreDroplist");
        for (const auto [column, text] : kinds)
            CtlDropListAddItem(choice, TextEncodeId(text), column);
        CtlDropListSelectValue(choice, s_column);
        UiIgnoreMouse(FrameCreate(frame, 0, CHILD_HISTORY, HistoryProc, {}, u"History"));
        FrameCreate(frame, CTL_SCROLL_HORIZONTAL, CHILD_BAR, UiScrollProc, {}, u"Scrollbar");
        ApplyForm(u"ScoreChart");
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == CHILD_KIND && notify.code == CTL_DROP_LIST_NOTIFY_CHOSEN) {
            s_column = u32(CtlDropListGetValue(notify.frame));
            FrameInvalidate(frame);
        } else if (notify.childId == CHILD_HISTORY && notify.code == HISTORY_NOTIFY_PLACED) {
            const FrameGeometry place = FrameGetGeometry(notify.frame);
            m_chart = {place.position.x, place.position.y, place.position.x + place.size.width,
                       place.position.y + place.size.height};
            UpdateRange();
        } else if (notify.childId == CHILD_BAR) {
            switch (notify.code) {
            case CTL_SCROLL_NOTIFY_FORWARD: return ScrollTo(m_offset + TICK);
            case CTL_SCROLL_NOTIFY_BACK: return ScrollTo(m_offset - TICK);
            case CTL_SCROLL_NOTIFY_PAGE_FORWARD: return ScrollTo(m_offset + 4 * TICK);
            case CTL_SCROLL_NOTIFY_PAGE_BACK: return ScrollTo(m_offset - 4 * TICK);
            case CTL_SCROLL_NOTIFY_DRAG: return ScrollTo(notify.a.S32());
            }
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

    void ShowLine(FrameArg a) {
        const auto [index, isShown] = a.Ref<const ScoreChartLine>();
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
    // A view of the newest samples stays on the newest.
    void UpdateRange() {
        size_t samples = 0;
        for (u32 team : GetTeams())
            samples = std::max<size_t>(samples, GetSamples(team).Count());
        const bool isAtEnd = m_offset >= m_range.maximum - TICK;
        m_range.maximum = std::max(s32(f32(samples) * SAMPLE_STEP - m_chart.Width()) + TICK, 0);
        Send(CHILD_BAR, CTL_SCROLL_SET_RANGE, &m_range);
        ScrollTo(isAtEnd ? m_range.maximum : m_offset);
    }
    static constexpr UiMessage<CScoreChart> MESSAGES[] = {{SCORE_CHART_SHOW_LINE, &CScoreChart::ShowLine},
                                                          {UI_MSG_SCORES_LOADED, &CScoreChart::OnLoaded},
                                                          {UI_MSG_SCORE_ADDED, &CScoreChart::UpdateRange}};

private:
    enum : u32 { CHILD_HISTORY, CHILD_KIND, CHILD_BAR };
    static constexpr u32 LAYER = 4;

    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(CHILD_KIND), UiPlacer::STACK, {MARGINS_WIDTH_MIN, 200});
        placer.Place(Child(CHILD_BAR), MARGINS_BOTTOM | MARGINS_FULL_WIDTH | MARGINS_TAKE_HEIGHT,
                     {MARGINS_HEIGHT_EXACT, 0, 16});
        placer.AddGap(MARGINS_TOP | MARGINS_BOTTOM, 4);
        placer.Place(Child(CHILD_HISTORY), FILL);
    }

    void ScrollTo(s32 offset) {
        m_offset = std::clamp(offset, 0, m_range.maximum);
        Send(CHILD_BAR, CTL_SCROLL_SET_POS, m_offset);
        FrameInvalidate(frame);
    }

    // The times stand below the line of 0.
    f32 X(f32 along) const { return m_chart.left + along - f32(m_offset); }
    f32 Y(f32 share) const { return std::lerp(m_chart.bottom + FontHeight() + 6, m_chart.top - 2, share); }

    void DrawGrid() const {
        constexpr f32 dash = 4;
        UiMesh ground, dashes, axis;
        ground.AddRect(m_chart);
        for (f32 x = m_chart.left; x + dash <= m_chart.right; x += 2 * dash)
            for (f32 share : {0.25f, 0.5f, 0.75f})
                dashes.AddRect({x, Y(share), x + dash, Y(share) + 1});
        axis.AddRect({m_chart.left, Y(0) - 1, m_chart.right, Y(0)});
        for (s32 along = (m_offset + TICK - 1) / TICK * TICK; X(f32(along)) < m_chart.right; along += TICK)
            axis.AddRect({X(f32(along)), Y(0) - 4, X(f32(along)) + 1, Y(0) + 3});
        ground.Draw(frame, m_white.get(), LAYER, 0xC0000000);
        dashes.Draw(frame, m_white.get(), LAYER, 0xFF808080);
        axis.Draw(frame, m_white.get(), LAYER);
    }

    void DrawLines() const {
        constexpr f32 width = 3;
        const Vec2 outline[] = {m_chart.Corner(), {m_chart.right, m_chart.bottom}, {m_chart.right, m_chart.top},
                                {m_chart.left, m_chart.top}};
        u32 index = 0;
        for (u32 team : GetTeams()) {
            if (m_hiddenLines.contains(index++))
                continue;
            const TArray<u32> samples = GetSamples(team);
            auto point = [&](u32 i) {
                return Vec2{X(f32(i) * SAMPLE_STEP), Y(f32(std::min(samples[i], HIGHEST_SCORE)) / HIGHEST_SCORE)};
            };
            UiMesh line;
            line.ClipTo(outline);
            for (u32 i = u32(f32(m_offset) / SAMPLE_STEP); i + 1 < samples.Count() && point(i).x < m_chart.right; ++i) {
                line.AddLine(point(i), point(i + 1), width);
                line.AddSprite(point(i), {width / 2.5f, width / 2.5f}, 0);        // fills the bend
            }
            constexpr u32 alpha = 192;
            line.Draw(frame, m_white.get(), LAYER, alpha << 24 | (ConstColorGetTeamColor(team).Argb() & 0xFFFFFF));
        }
    }

    // At each tick, or at as many as there is room for.
    void DrawTimes() const {
        constexpr s32 secondsPerTick = 30, hour = 3600;
        constexpr f32 gap = 4;
        const auto format = [](s32 seconds) {
            const s32 minutes = seconds / 60;
            return seconds < hour ? StrFormatW(u"%02d:%02d", minutes, seconds % 60)
                                  : StrFormatW(u"%d:%02d:%02d", minutes / 60, minutes % 60, seconds % 60);
        };
        const std::u16string last = format(s32((f32(m_offset) + m_chart.Width()) / TICK) * secondsPerTick);
        const f32 width = gap + FrameMeasureText(frame, last.c_str(), ~0u, {0, 0, m_chart.Width(), FontHeight()},
                                                 FRAME_TEXT_SINGLE_LINE, UI_FONT_FAINT, 0).width;
        const s32 step = TICK * std::max(s32(std::ceil(width / TICK)), 1);
        for (s32 along = (m_offset + step - 1) / step * step; X(f32(along)) + width < m_chart.right; along += step) {
            const f32 x = X(f32(along));
            FrameAddText(frame, {.text = format(along / TICK * secondsPerTick).c_str(),
                                 .rect = {x, m_chart.bottom, x + width, Y(0) - 4}, .flags = FRAME_TEXT_SINGLE_LINE,
                                 .style = UI_FONT_FAINT, .color = UI_COLOR_LABEL}, FrameTextLayer);
        }
    }

    const UiMaterial m_white = UiMaterialFromColor(UI_WHITE);
    FrameRect m_chart;
    CtlRange m_range;
    s32 m_offset = 0;
    std::set<u32> m_hiddenLines;
};

}  // namespace

intptr_t ScoreChartProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CScoreChart>(msg, a, b); }
