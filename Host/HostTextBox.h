#pragma once
#include "Host/HostCanvas.h"

#include <algorithm>
#include <string>

// The text, caret and selection of an edit box. Lines end with '\n' internally, and with "\r\n" for callers.
class HostTextBox {
public:
    HostTextBox(bool isMultiLine, bool isReadOnly) : m_isMultiLine(isMultiLine), m_isReadOnly(isReadOnly) {}

    void SetText(std::u16string_view text);
    std::u16string GetText() const;
    void SetFont(HostFont* font) { m_font = font; m_layoutWidth = -1; }
    void SetLimit(u32 units) { m_limit = units; }
    void SelectAll();

    void Key(u32 virtualKey, bool shift, bool ctrl);
    void Type(char16_t unit);
    void Compose(std::u16string_view text);           // shown at the caret; an empty string removes it
    void Press(s32 x, s32 y, bool extend);            // x and y are relative to the box
    void Drag(s32 x, s32 y);
    void Release() { m_isDraggingBar = false; }
    void SelectWord();                                // at the caret
    void Scroll(s32 lines) { m_topLine = std::clamp(m_topLine + lines, 0, MaxTop()); }

    void Draw(HostCanvas& canvas, const HostRect& rect, bool focus, bool enabled);
    HostRect CaretRect() const { return m_caretRect; }      // as last drawn

private:
    struct Line { size_t begin, end; };
    struct LinePainter;

    void DrawLine(const LinePainter& painter, size_t index, s32 x, s32 y);
    void Layout(s32 width);
    size_t FindLine(size_t position) const;
    size_t GetLastPosition(size_t line) const;        // of the caret in the line
    size_t FindPosition(s32 x, s32 y) const;
    size_t Step(size_t position, s32 direction) const;
    size_t StepWord(size_t position, s32 direction) const;
    void   MoveCaret(size_t position, bool extend);
    void   ReplaceSelection(std::u16string_view text);
    void   CopySelection() const;
    void   ScrollToCaret();
    s32    RowCount() const;
    s32    MaxTop() const { return std::max(s32(m_lines.size()) - RowCount(), 0); }
    bool   HasScrollBar() const { return m_isMultiLine && MaxTop() > 0; }
    s32 GetTextWidth(size_t from, size_t to) const {
        return s32(HostFontWidth(m_font, m_text.data() + from, u32(to - from)));
    }

    std::u16string    m_text, m_composition;
    std::vector<Line> m_lines = {{0, 0}};
    HostFont*         m_font = nullptr;
    size_t            m_caret = 0, m_anchor = 0;      // the selection is between them
    u32               m_limit = 30000;
    s32               m_topLine = 0;                  // first visible line
    s32               m_scrollX = 0;                  // pixels that a single line is scrolled by
    s32               m_layoutWidth = -1;             // that the lines were broken for; -1 before the first layout
    s32               m_width = 0, m_height = 0;
    HostRect          m_caretRect = {};
    bool              m_isMultiLine, m_isReadOnly, m_isDraggingBar = false;
};

constexpr s32 HostScrollBarWidth = 10;
// Draws a scroll bar at the right edge of a box, unless all rows fit.
void HostScrollBarDraw(HostCanvas& canvas, const HostRect& box, s32 topRow, s32 visibleRows, s32 rowCount);
