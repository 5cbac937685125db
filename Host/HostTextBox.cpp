#include "Host/HostTextBox.h"

#include "Host/HostDialogLook.h"
#include "Host/HostInput.h"

namespace {

constexpr s32 PADDING = 4;

bool IsWordPart(char16_t c) {
    return c > 0x7F || std::isalnum(c) || c == '_';
}

}  // namespace

void HostScrollBarDraw(HostCanvas& canvas, const HostRect& box, s32 topRow, s32 visibleRows, s32 rowCount) {
    if (rowCount <= visibleRows)
        return;
    s32 trackLength = box.Height() - 4;
    s32 length = std::max(trackLength * visibleRows / rowCount, 20);
    s32 begin = box.top + 2 + (trackLength - length) * topRow / (rowCount - visibleRows);
    canvas.Box({box.right - HostScrollBarWidth + 1, begin, box.right - 3, begin + length}, 3, HostLookBar, HostLookBar);
}

void HostTextBox::SetText(std::u16string_view text) {
    m_text.clear();
    for (char16_t c : text) {
        if (c == '\t')
            m_text += u"    ";
        else if (c == '\n' && !m_isMultiLine)
            m_text += u' ';
        else if (c != '\r')
            m_text += c;
    }
    m_caret = m_anchor = m_isMultiLine ? 0 : m_text.size();
    m_topLine = m_scrollX = 0;
    Layout(m_layoutWidth);
}

std::u16string HostTextBox::GetText() const {
    std::u16string text;
    for (char16_t c : m_text) {
        if (c == '\n')
            text += '\r';
        text += c;
    }
    return text;
}

void HostTextBox::SelectAll() {
    m_anchor = 0;
    m_caret = m_text.size();
}

void HostTextBox::Layout(s32 width) {
    m_layoutWidth = width;
    m_lines.clear();
    if (!m_isMultiLine || width < 0) {
        m_lines.push_back({0, m_text.size()});
        return;
    }
    for (std::u16string_view line : HostTextWrap(m_font, m_text, width)) {
        size_t begin = size_t(line.data() - m_text.data());
        m_lines.push_back({begin, begin + line.size()});
    }
}

size_t HostTextBox::FindLine(size_t position) const {
    size_t line = m_lines.size() - 1;
    while (line && m_lines[line].begin > position)
        --line;
    return line;
}

size_t HostTextBox::GetLastPosition(size_t line) const {
    // The position after the last character of a wrapped line belongs to the next line.
    bool isWrapped = line + 1 < m_lines.size() && m_lines[line].end == m_lines[line + 1].begin;
    return isWrapped ? Step(m_lines[line].end, -1) : m_lines[line].end;
}

s32 HostTextBox::RowCount() const {
    return std::max((m_height - 2 * PADDING) / std::max(s32(HostFontHeight(m_font)), 1), 1);
}

size_t HostTextBox::FindPosition(s32 x, s32 y) const {
    s32 row = m_isMultiLine ? m_topLine + (y - PADDING) / s32(HostFontHeight(m_font)) : 0;
    size_t line = size_t(std::clamp(row, 0, s32(m_lines.size()) - 1));
    size_t position = m_lines[line].begin, last = GetLastPosition(line);
    for (s32 charX = PADDING - m_scrollX; position < last;) {
        size_t nextPosition = Step(position, 1);
        s32 advance = GetTextWidth(position, nextPosition);
        if (x < charX + advance / 2)
            break;
        charX += advance;
        position = nextPosition;
    }
    return position;
}

size_t HostTextBox::Step(size_t position, s32 direction) const {
    auto isSecondHalf = [&](size_t i) {
        return i > 0 && i < m_text.size() && (m_text[i] & 0xFC00) == 0xDC00 && (m_text[i - 1] & 0xFC00) == 0xD800;
    };
    if (direction < 0 ? position == 0 : position >= m_text.size())
        return position;
    position += size_t(direction);
    return isSecondHalf(position) ? position + size_t(direction) : position;
}

size_t HostTextBox::StepWord(size_t position, s32 direction) const {
    if (direction < 0) {
        while (position > 0 && !IsWordPart(m_text[position - 1]))
            --position;
        while (position > 0 && IsWordPart(m_text[position - 1]))
            --position;
    } else {
        while (position < m_text.size() && IsWordPart(m_text[position]))
            ++position;
        while (position < m_text.size() && !IsWordPart(m_text[position]))
            ++position;
    }
    return position;
}

void HostTextBox::MoveCaret(size_t position, bool extend) {
    m_caret = position;
    if (!extend)
        m_anchor = position;
    ScrollToCaret();
}

void HostTextBox::ScrollToCaret() {
    s32 line = s32(FindLine(m_caret));
    if (m_isMultiLine) {
        m_topLine = std::clamp(m_topLine, line - RowCount() + 1, line);
        return;
    }
    s32 x = GetTextWidth(0, m_caret), visibleWidth = m_width - 2 * PADDING - 1;
    m_scrollX = std::clamp(m_scrollX, std::max(x - visibleWidth, 0), x);
}

void HostTextBox::ReplaceSelection(std::u16string_view text) {
    size_t begin = std::min(m_caret, m_anchor), end = std::max(m_caret, m_anchor);
    size_t remainingLength = m_text.size() - (end - begin);
    size_t capacity = m_limit > remainingLength ? m_limit - remainingLength : 0;
    std::u16string added;
    for (char16_t c : text)
        if (c >= ' ' || (c == '\n' && m_isMultiLine))
            added += c;
    if (added.size() > capacity) {
        added.resize(capacity);
        if (!added.empty() && (added.back() & 0xFC00) == 0xD800)
            added.pop_back();             // no half of a surrogate pair
    }
    m_text.replace(begin, end - begin, added);
    Layout(m_layoutWidth);
    MoveCaret(begin + added.size(), false);
}

void HostTextBox::CopySelection() const {
    size_t begin = std::min(m_caret, m_anchor), end = std::max(m_caret, m_anchor);
    if (begin != end)
        HostClipboardSet(m_text.substr(begin, end - begin).c_str());
}

static std::u16string ReadClipboard() {
    constexpr u32 maxLength = 64 * 1024;
    std::u16string text(maxLength, u'\0');
    const u32 length = HostClipboardGet(text.data(), maxLength);    // may be longer than what was written
    text.resize(std::min(length, maxLength - 1));
    return text;
}

void HostTextBox::Key(u32 virtualKey, bool shift, bool ctrl) {
    if (ctrl) {
        switch (HostKeyToShortcut(virtualKey)) {
        case 'A':
            SelectAll();
            return;
        case 'C':
            CopySelection();
            return;
        case 'X':
            CopySelection();
            if (!m_isReadOnly)
                ReplaceSelection({});
            return;
        case 'V':
            if (!m_isReadOnly)
                ReplaceSelection(ReadClipboard());
            return;
        }
    }
    size_t line = FindLine(m_caret);
    // Moves the caret up or down. Scrolls the new line into view, and chooses the position in it that is nearest to the
    // caret's current x.
    auto moveRows = [&](s32 rows) {
        s32 newLine = std::clamp(s32(line) + rows, 0, s32(m_lines.size()) - 1);
        m_topLine = std::clamp(m_topLine, newLine - RowCount() + 1, newLine);
        s32 x = PADDING - m_scrollX + GetTextWidth(m_lines[line].begin, m_caret);
        s32 y = PADDING + (newLine - m_topLine) * s32(HostFontHeight(m_font));
        MoveCaret(FindPosition(x, y), shift);
    };
    switch (virtualKey) {
    case HostVkLeft:
        MoveCaret(ctrl ? StepWord(m_caret, -1) : Step(m_caret, -1), shift);
        break;
    case HostVkRight:
        MoveCaret(ctrl ? StepWord(m_caret, 1) : Step(m_caret, 1), shift);
        break;
    case HostVkUp:
        moveRows(-1);
        break;
    case HostVkDown:
        moveRows(1);
        break;
    case HostVkPageUp:
        moveRows(-RowCount());
        break;
    case HostVkPageDown:
        moveRows(RowCount());
        break;
    case HostVkHome:
        MoveCaret(ctrl ? 0 : m_lines[line].begin, shift);
        break;
    case HostVkEnd:
        MoveCaret(ctrl ? m_text.size() : GetLastPosition(line), shift);
        break;
    case HostVkBackspace:
    case HostVkDelete:
        if (m_isReadOnly)
            break;
        if (m_caret == m_anchor) {
            s32 direction = virtualKey == HostVkBackspace ? -1 : 1;
            m_anchor = ctrl ? StepWord(m_caret, direction) : Step(m_caret, direction);
        }
        ReplaceSelection({});
        break;
    }
}

void HostTextBox::Type(char16_t unit) {
    if (m_isReadOnly)
        return;
    char16_t c = unit == '\r' ? u'\n' : unit;
    ReplaceSelection({&c, 1});
}

void HostTextBox::Compose(std::u16string_view text) {
    if (!text.empty() && m_caret != m_anchor)
        ReplaceSelection({});
    m_composition = text;
}

void HostTextBox::Press(s32 x, s32 y, bool extend) {
    if (HasScrollBar() && x >= m_width - HostScrollBarWidth) {
        m_isDraggingBar = true;
        Drag(x, y);
    } else {
        MoveCaret(FindPosition(x, y), extend);
    }
}

void HostTextBox::Drag(s32 x, s32 y) {
    if (m_isDraggingBar)
        m_topLine = std::clamp(s32(m_lines.size()) * y / std::max(m_height, 1) - RowCount() / 2, 0, MaxTop());
    else
        MoveCaret(FindPosition(x, y), true);
}

void HostTextBox::SelectWord() {
    m_anchor = m_caret;
    while (m_anchor > 0 && IsWordPart(m_text[m_anchor - 1]))
        --m_anchor;
    while (m_caret < m_text.size() && IsWordPart(m_text[m_caret]))
        ++m_caret;
}

// Draws the lines of a text box. `x` and `y` are the top-left corner of a line.
struct HostTextBox::LinePainter {
    HostCanvas& canvas;
    HostFont* font;
    u32 colour;
    bool hasFocus;

    s32 GetWidth(std::u16string_view text) const { return s32(HostFontWidth(font, text.data(), u32(text.size()))); }

    // Draws the line with the caret. An input method's composition is shown at the caret, underlined, and moves the end
    // of the line to the right. Returns the caret's x, which is after the composition.
    s32 DrawWithCaret(s32 x, s32 y, std::u16string_view line, size_t caret, std::u16string_view composition) const {
        const std::u16string_view textBefore = line.substr(0, caret), textAfter = line.substr(caret);
        canvas.TextAt(x, y, font, colour, textBefore);
        const s32 compositionBegin = x + GetWidth(textBefore);
        s32 compositionEnd = compositionBegin;
        if (!composition.empty()) {
            compositionEnd += GetWidth(composition);
            const s32 bottom = y + s32(HostFontHeight(font));
            canvas.TextAt(compositionBegin, y, font, colour, composition);
            canvas.Fill({compositionBegin, bottom - 1, compositionEnd, bottom}, HostLookAccent);
        }
        canvas.TextAt(compositionEnd, y, font, colour, textAfter);
        return compositionEnd;
    }

    // Draws the selected part of a line again, in other colours.
    void DrawSelection(s32 x, s32 y, std::u16string_view line, size_t begin, size_t end) const {
        const s32 left = x + GetWidth(line.substr(0, begin)), right = x + GetWidth(line.substr(0, end));
        canvas.Fill({left, y, right, y + s32(HostFontHeight(font))}, hasFocus ? HostLookAccent : HostLookLine);
        canvas.TextAt(left, y, font, hasFocus ? HostLookOnAccent : HostLookText, line.substr(begin, end - begin));
    }
};

// Draws a line of the text, with its selected part. If the caret is in this line, stores the caret's position.
void HostTextBox::DrawLine(const LinePainter& painter, size_t index, s32 x, s32 y) {
    const Line& line = m_lines[index];
    const std::u16string_view text = std::u16string_view(m_text).substr(line.begin, line.end - line.begin);
    const bool hasCaret = index == FindLine(m_caret);
    if (hasCaret) {
        const s32 caretX = painter.DrawWithCaret(x, y, text, m_caret - line.begin, m_composition);
        m_caretRect = {caretX, y, caretX + 1, y + s32(HostFontHeight(m_font))};
    } else {
        painter.canvas.TextAt(x, y, m_font, painter.colour, text);
    }
    const size_t selectedBegin = std::max(std::min(m_caret, m_anchor), line.begin);
    const size_t selectedEnd = std::min(std::max(m_caret, m_anchor), line.end);
    if (selectedBegin < selectedEnd)
        painter.DrawSelection(x, y, text, selectedBegin - line.begin, selectedEnd - line.begin);
}

void HostTextBox::Draw(HostCanvas& canvas, const HostRect& rect, bool hasFocus, bool isEnabled) {
    m_width = rect.Width();
    m_height = rect.Height();
    const s32 layoutWidth = m_width - 2 * PADDING - (m_isMultiLine ? HostScrollBarWidth : 0);
    if (layoutWidth != m_layoutWidth)
        Layout(layoutWidth);
    m_topLine = std::clamp(m_topLine, 0, MaxTop());
    bool canEdit = isEnabled && !m_isReadOnly;
    canvas.Box(rect, HostLookRadius, canEdit ? HostLookField : HostLookReadOnly,
               hasFocus ? HostLookAccent : HostLookLine);
    canvas.SetClip({rect.left + 2, rect.top + 2, rect.right - 2, rect.bottom - 2});

    s32 rowHeight = s32(HostFontHeight(m_font));
    s32 y = m_isMultiLine ? rect.top + PADDING : (rect.top + rect.bottom - rowHeight) / 2;
    const LinePainter painter = {canvas, m_font, isEnabled ? HostLookText : HostLookDisabled, hasFocus};
    for (size_t i = size_t(m_topLine); i < m_lines.size() && y < rect.bottom; ++i, y += rowHeight)
        DrawLine(painter, i, rect.left + PADDING - m_scrollX, y);
    if (hasFocus && canEdit)
        canvas.Fill(m_caretRect, HostLookText);
    canvas.ClearClip();
    if (m_isMultiLine)
        HostScrollBarDraw(canvas, rect, m_topLine, RowCount(), s32(m_lines.size()));
}
