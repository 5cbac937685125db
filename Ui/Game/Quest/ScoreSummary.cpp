#include "Engine/Graphics/FntColor.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Const/ConstColor.h"
#include "Ui/Game/Compass/Compass.h"
#include "Ui/Game/Quest/Score.h"
#include "Ui/UiCtlHelpers.h"

namespace {

// Both sides use the first of these fonts in which both scores fit.
constexpr u32 FONTS[] = {10, UI_FONT_HEADING, UI_FONT_BODY};

// The current scores of a match.
class CScoreSummary : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CScoreSummary::SetSummary>(SCORE_SUMMARY_SET)}; }

    void OnCreate(FrameArg summary) override {
        UiIgnoreMouse(frame);
        SetSummary(summary.Ref<const ScoreSummaryMsg>());
    }

    // If there are colours, each side has a text of its own. Otherwise, there is only one text.
    void SetSummary(const ScoreSummaryMsg& summary) {
        if (summary.colorA || summary.colorB) {
            Close(CHILD_LINE);
            SetSide(0, summary.colorA, summary.textA);
            SetSide(1, summary.colorB, summary.textB);
        } else {
            Close(CHILD_SIDE_A);
            Close(CHILD_SIDE_B);
            UiStyleText(SetText(CHILD_LINE, CTL_TEXT_CENTRE, summary.textA), UI_FONT_HEADING, UI_WHITE, FONT_OUTLINE);
        }
        m_texts[0] = summary.textA ? summary.textA : u"";     // SetSide compares the next strings with these
        m_texts[1] = summary.textB ? summary.textB : u"";
    }

private:
    enum : u32 { CHILD_SIDE_A, CHILD_SIDE_B, CHILD_FLASH, CHILD_LINE = 4 };      // CHILD_FLASH: plus the side, 0 or 1

    HFrame SetText(u32 id, u32 alignment, const char16_t* text) {
        HFrame label = Child(id) ? Child(id) : AddText(id, nullptr, alignment | CTL_TEXT_SINGLE_LINE | CTL_TEXT_MIDDLE);
        if (text)
            CtlTextSetText(label, text);
        return label;
    }

    // Shows the score of a side, which flashes if it has changed.
    void SetSide(u32 side, u32 team, const char16_t* text) {
        constexpr GrColor defaultColor = 0;
        HFrame score = SetText(CHILD_SIDE_A + side, side ? CTL_TEXT_RIGHT : CTL_TEXT_LEFT, text);
        m_font = 0;                                 // Arrange selects a smaller one if the new text needs it
        UiStyleText(score, FONTS[0], team ? ConstColorGetTeamColorAlt(team).Argb() : defaultColor, FONT_OUTLINE);
        if (text && !m_texts[side].empty() && m_texts[side] != text)
            FlashSide(side, FrameGetGeometry(score));
    }
    void FlashSide(u32 side, const FrameGeometry& score) {
        constexpr f32 inset = 12;                 // from the outer end of the score
        const f32 radius = 2 * std::max(score.size.height, 24.f);
        Close(CHILD_FLASH + side);
        const HFrame flash =
            FrameCreate(frame, FRAME_STYLE_WINDOW, CHILD_FLASH + side, CompassQuestEffectProc, &radius);
        const Vec2 offset = {side ? score.size.width - inset : inset, score.size.height / 2};
        FrameSetRect(flash, score.position + offset, {1, 1});
    }

    // Each side has half of the width.
    void Arrange(UiPlacer& placer) override {
        const MarginsSize halfWidth = {MARGINS_WIDTH_EXACT, placer.remaining.Width() / 2};
        placer.totalSize.width = placer.remaining.Width();
        while (m_font + 1 < std::size(FONTS) && IsTextWiderThan(halfWidth.width))
            SetNextFont();
        placer.Place(Child(CHILD_LINE), MARGINS_BOTTOM | MARGINS_FULL_WIDTH);
        placer.Place(Child(CHILD_SIDE_A), MARGINS_BOTTOM | MARGINS_LEFT, halfWidth);
        placer.Place(Child(CHILD_SIDE_B), MARGINS_BOTTOM | MARGINS_RIGHT, halfWidth);
    }
    // Returns true if one of the sides doesn't fit.
    bool IsTextWiderThan(f32 width) const {
        for (u32 id : {CHILD_SIDE_A, CHILD_SIDE_B})
            if (Child(id) && FrameGetDesiredSize(Child(id), {}).width > width)
                return true;
        return false;
    }
    // Both sides get the next smaller font, and keep it until a new score arrives.
    void SetNextFont() {
        ++m_font;
        FrameSetFont(Child(CHILD_SIDE_A), FONTS[m_font]);
        FrameSetFont(Child(CHILD_SIDE_B), FONTS[m_font]);
    }

    std::u16string m_texts[2];                    // encoded strings, as last received
    u32 m_font = 0;
};

}  // namespace

intptr_t ScoreSummaryProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CScoreSummary>(msg, a, b);
}
