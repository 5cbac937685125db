#pragma once
#include "Host/HostCanvas.h"

#include <string>

// The text, caret and selection of an edit box. Line ends are '\n' internally and "\r\n" outside.
class HostTextBox {
public:
    HostTextBox(bool lines, bool readOnly) : m_manyLines(lines), m_readOnly(readOnly) {}

    void SetText(std::u16string_view text);
    std::u16string GetText() const;
    void SetFont(HostFont* font) { m_font = font; m_laidOut = -1; }
    void SetLimit(u32 units) { m_limit = units; }
    void SelectAll();

    void Key(u32 virtualKey, bool shift, bool ctrl);
    void Type(char16_t unit);
    void Compose(std::u16string_view text);           // shown at the caret until an empty text is set
    void Press(s32 x, s32 y, bool extend);            // relative to the box
    void Drag(s32 x, s32 y);
    void Release() { m_dragsBar = false; }
    void PressTwice();                                // selects the word at the caret
    void Scroll(s32 lines) { m_top = std::clamp(m_top + lines, 0, MaxTop()); }

    void Draw(HostCanvas& canvas, const HostRect& rect, bool focus, bool enabled);
    HostRect CaretRect() const { return m_caretRect; }      // as last drawn

private:
    struct Line { size_t begin, end; };

    void Layout(s32 width);
    size_t LineOf(size_t at) const;
    size_t LastOf(size_t line) const;                 // position of the caret at the end of the line
    size_t Hit(s32 x, s32 y) const;
    size_t Step(size_t at, s32 direction) const;
    size_t Word(size_t at, s32 direction) const;
    void   MoveTo(size_t at, bool extend);
    void   Replace(std::u16string_view text);         // replaces the selection
    void   Copy() const;
    void   ShowCaret();
    s32    RowCount() const;
    s32    MaxTop() const { return std::max(s32(m_lines.size()) - RowCount(), 0); }
    bool   HasBar() const { return m_manyLines && MaxTop() > 0; }
    s32 WidthOf(size_t from, size_t to) const {
        return s32(HostFontWidth(m_font, m_text.data() + from, u32(to - from)));
    }

    std::u16string    m_text, m_composition;
    std::vector<Line> m_lines = {{0, 0}};
    HostFont*         m_font = nullptr;
    size_t            m_caret = 0, m_anchor = 0;      // the selection is between them
    u32               m_limit = 30000;
    s32               m_top = 0;                      // first visible line
    s32               m_left = 0;                     // pixels that a single line is scrolled by
    s32               m_laidOut = -1;                 // width that the lines were broken for; -1 at first
    s32               m_width = 0, m_height = 0;
    HostRect          m_caretRect = {};
    bool              m_manyLines, m_readOnly, m_dragsBar = false;
};

// The scroll bar at the right edge of a box; nothing if all rows fit.
constexpr s32 HostBarWidth = 10;
void HostBarDraw(HostCanvas& canvas, const HostRect& box, s32 top, s32 shown, s32 count);
