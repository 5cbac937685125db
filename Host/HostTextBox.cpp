#include "Host/HostTextBox.h"

#include "Host/HostDialogLook.h"
#include "Host/HostInput.h"

namespace {

constexpr s32 PAD = 4;

bool IsWordPart(char16_t c) {
    return c > 0x7F || std::isalnum(c) || c == '_';
}

}  // namespace

void HostBarDraw(HostCanvas& canvas, const HostRect& box, s32 top, s32 shown, s32 count) {
    if (count <= shown)
        return;
    s32 room = box.Height() - 4;
    s32 length = std::max(room * shown / count, 20);
    s32 begin = box.top + 2 + (room - length) * top / (count - shown);
    canvas.Box({box.right - HostBarWidth + 1, begin, box.right - 3, begin + length}, 3, HostLookBar, HostLookBar);
}

void HostTextBox::SetText(std::u16string_view text) {
    m_text.clear();
    for (char16_t c : text) {
        if (c == '\t')
            m_text += u"    ";
        else if (c != '\r')
            m_text += c == '\n' && !m_manyLines ? u' ' : c;
    }
    m_caret = m_anchor = m_manyLines ? 0 : m_text.size();
    m_top = m_left = 0;
    Layout(m_laidOut);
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
    m_laidOut = width;
    m_lines.clear();
    if (!m_manyLines || width < 0) {
        m_lines.push_back({0, m_text.size()});
        return;
    }
    for (std::u16string_view line : HostTextWrap(m_font, m_text, width)) {
        size_t begin = size_t(line.data() - m_text.data());
        m_lines.push_back({begin, begin + line.size()});
    }
}

size_t HostTextBox::LineOf(size_t at) const {
    size_t line = m_lines.size() - 1;
    while (line && m_lines[line].begin > at)
        --line;
    return line;
}

size_t HostTextBox::LastOf(size_t line) const {
    // The place behind a wrapped line's last character is the next line's first.
    bool wrapped = line + 1 < m_lines.size() && m_lines[line].end == m_lines[line + 1].begin;
    return wrapped ? Step(m_lines[line].end, -1) : m_lines[line].end;
}

s32 HostTextBox::RowCount() const {
    return std::max((m_height - 2 * PAD) / std::max(s32(HostFontHeight(m_font)), 1), 1);
}

size_t HostTextBox::Hit(s32 x, s32 y) const {
    s32 row = m_manyLines ? m_top + (y - PAD) / s32(HostFontHeight(m_font)) : 0;
    size_t line = size_t(std::clamp(row, 0, s32(m_lines.size()) - 1)), at = m_lines[line].begin, last = LastOf(line);
    for (s32 pen = PAD - m_left; at < last;) {
        size_t next = Step(at, 1);
        s32 advance = WidthOf(at, next);
        if (x < pen + advance / 2)
            break;
        pen += advance;
        at = next;
    }
    return at;
}

size_t HostTextBox::Step(size_t at, s32 direction) const {
    auto isSecond = [&](size_t i) {
        return i > 0 && i < m_text.size() && (m_text[i] & 0xFC00) == 0xDC00 && (m_text[i - 1] & 0xFC00) == 0xD800;
    };
    if (direction < 0 ? at == 0 : at >= m_text.size())
        return at;
    at += size_t(direction);
    return isSecond(at) ? at + size_t(direction) : at;
}

size_t HostTextBox::Word(size_t at, s32 direction) const {
    if (direction < 0) {
        while (at > 0 && !IsWordPart(m_text[at - 1]))
            --at;
        while (at > 0 && IsWordPart(m_text[at - 1]))
            --at;
    } else {
        while (at < m_text.size() && IsWordPart(m_text[at]))
            ++at;
        while (at < m_text.size() && !IsWordPart(m_text[at]))
            ++at;
    }
    return at;
}

void HostTextBox::MoveTo(size_t at, bool extend) {
    m_caret = at;
    if (!extend)
        m_anchor = at;
    ShowCaret();
}

void HostTextBox::ShowCaret() {
    s32 line = s32(LineOf(m_caret));
    if (m_manyLines) {
        m_top = std::clamp(m_top, line - RowCount() + 1, line);
        return;
    }
    s32 x = WidthOf(0, m_caret), room = m_width - 2 * PAD - 1;
    m_left = std::clamp(m_left, std::max(x - room, 0), x);
}

void HostTextBox::Replace(std::u16string_view text) {
    size_t begin = std::min(m_caret, m_anchor), end = std::max(m_caret, m_anchor);
    size_t room = m_limit > m_text.size() - (end - begin) ? m_limit - (m_text.size() - (end - begin)) : 0;
    std::u16string added;
    for (char16_t c : text)
        if (c >= ' ' || (c == '\n' && m_manyLines))
            added += c;
    if (added.size() > room) {
        added.resize(room);
        if (!added.empty() && (added.back() & 0xFC00) == 0xD800)
            added.pop_back();             // no half characters
    }
    m_text.replace(begin, end - begin, added);
    Layout(m_laidOut);
    MoveTo(begin + added.size(), false);
}

void HostTextBox::Copy() const {
    if (m_caret != m_anchor)
        HostClipboardSet(
            m_text.substr(std::min(m_caret, m_anchor), m_caret > m_anchor ? m_caret - m_anchor : m_anchor - m_caret)
                .c_str());
}

void HostTextBox::Key(u32 virtualKey, bool shift, bool ctrl) {
    if (ctrl) {
        switch (HostKeyToShortcut(virtualKey)) {
        case 'A':
            SelectAll();
            return;
        case 'C':
            Copy();
            return;
        case 'X':
            Copy();
            if (!m_readOnly)
                Replace({});
            return;
        case 'V':
            if (!m_readOnly) {
                constexpr u32 longest = 64 * 1024;
                std::u16string text(longest, u'\0');
                text.resize(std::min(HostClipboardGet(text.data(), longest), longest - 1));
                Replace(text);
            }
            return;
        }
    }
    size_t line = LineOf(m_caret);
    auto jump = [&](s32 rows) {
        s32 to = std::clamp(s32(line) + rows, 0, s32(m_lines.size()) - 1);
        s32 x = WidthOf(m_lines[line].begin, m_caret);
        m_top = std::clamp(m_top, to - RowCount() + 1, to);
        MoveTo(Hit(x + PAD - m_left, (to - m_top) * s32(HostFontHeight(m_font)) + PAD), shift);
    };
    switch (virtualKey) {
    case HostVkLeft:
        MoveTo(ctrl ? Word(m_caret, -1) : Step(m_caret, -1), shift);
        break;
    case HostVkRight:
        MoveTo(ctrl ? Word(m_caret, 1) : Step(m_caret, 1), shift);
        break;
    case HostVkUp:
        jump(-1);
        break;
    case HostVkDown:
        jump(1);
        break;
    case HostVkPageUp:
        jump(-RowCount());
        break;
    case HostVkPageDown:
        jump(RowCount());
        break;
    case HostVkHome:
        MoveTo(ctrl ? 0 : m_lines[line].begin, shift);
        break;
    case HostVkEnd:
        MoveTo(ctrl ? m_text.size() : LastOf(line), shift);
        break;
    case HostVkBackspace:
    case HostVkDelete:
        if (m_readOnly)
            break;
        if (m_caret == m_anchor) {
            s32 direction = virtualKey == HostVkBackspace ? -1 : 1;
            m_anchor = ctrl ? Word(m_caret, direction) : Step(m_caret, direction);
        }
        Replace({});
        break;
    }
}

void HostTextBox::Type(char16_t unit) {
    if (m_readOnly)
        return;
    char16_t c = unit == '\r' ? u'\n' : unit;
    Replace({&c, 1});
}

void HostTextBox::Compose(std::u16string_view text) {
    if (!text.empty() && m_caret != m_anchor)
        Replace({});
    m_composition = text;
}

void HostTextBox::Press(s32 x, s32 y, bool extend) {
    if (HasBar() && x >= m_width - HostBarWidth) {
        m_dragsBar = true;
        Drag(x, y);
    } else {
        MoveTo(Hit(x, y), extend);
    }
}

void HostTextBox::Drag(s32 x, s32 y) {
    if (m_dragsBar)
        m_top = std::clamp(s32(m_lines.size()) * y / std::max(m_height, 1) - RowCount() / 2, 0, MaxTop());
    else
        MoveTo(Hit(x, y), true);
}

void HostTextBox::PressTwice() {
    m_anchor = m_caret;
    while (m_anchor > 0 && IsWordPart(m_text[m_anchor - 1]))
        --m_anchor;
    while (m_caret < m_text.size() && IsWordPart(m_text[m_caret]))
        ++m_caret;
}

void HostTextBox::Draw(HostCanvas& canvas, const HostRect& rect, bool focus, bool enabled) {
    m_width = rect.Width();
    m_height = rect.Height();
    if (s32 width = m_width - 2 * PAD - (m_manyLines ? HostBarWidth : 0); width != m_laidOut)
        Layout(width);
    m_top = std::clamp(m_top, 0, MaxTop());
    bool plain = !enabled || m_readOnly;
    canvas.Box(rect, HostLookRadius, plain ? HostLookQuiet : HostLookField, focus ? HostLookAccent : HostLookLine);
    canvas.SetClip({rect.left + 2, rect.top + 2, rect.right - 2, rect.bottom - 2});

    s32 rowHeight = s32(HostFontHeight(m_font));
    s32 y = m_manyLines ? rect.top + PAD : (rect.top + rect.bottom - rowHeight) / 2;
    u32 colour = enabled ? HostLookText : HostLookFaint;
    size_t from = std::min(m_caret, m_anchor), to = std::max(m_caret, m_anchor), caretLine = LineOf(m_caret);
    for (size_t i = size_t(m_top); i < m_lines.size() && y < rect.bottom; ++i, y += rowHeight) {
        const Line& line = m_lines[i];
        std::u16string_view text = std::u16string_view(m_text).substr(line.begin, line.end - line.begin);
        s32 x = rect.left + PAD - m_left;
        if (i == caretLine) {
            // The composition stands at the caret and pushes the rest of the line.
            s32 caret = x + WidthOf(line.begin, m_caret);
            size_t before = m_caret - line.begin;
            canvas.TextAt(x, y, m_font, colour, text.substr(0, before));
            s32 end = caret;
            if (!m_composition.empty()) {
                end += s32(HostFontWidth(m_font, m_composition.data(), u32(m_composition.size())));
                canvas.TextAt(caret, y, m_font, colour, m_composition);
                canvas.Fill({caret, y + rowHeight - 1, end, y + rowHeight}, HostLookAccent);
            }
            canvas.TextAt(end, y, m_font, colour, text.substr(before));
            m_caretRect = {end, y, end + 1, y + rowHeight};
        } else {
            canvas.TextAt(x, y, m_font, colour, text);
        }
        size_t first = std::max(from, line.begin), last = std::min(to, line.end);
        if (first < last) {
            HostRect chosen = {x + WidthOf(line.begin, first), y, x + WidthOf(line.begin, last), y + rowHeight};
            canvas.Fill(chosen, focus ? HostLookAccent : HostLookLine);
            canvas.TextAt(chosen.left, y, m_font, focus ? HostLookOnAccent : HostLookText,
                          std::u16string_view(m_text).substr(first, last - first));
        }
    }
    if (focus && enabled && !m_readOnly)
        canvas.Fill(m_caretRect, HostLookText);
    canvas.ClearClip();
    if (m_manyLines)
        HostBarDraw(canvas, rect, m_top, RowCount(), s32(m_lines.size()));
}
