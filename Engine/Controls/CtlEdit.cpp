#include "Engine/Controls/CtlEdit.h"

#include "Base/Platform/EdError.h"
#include "Base/Platform/OsClipboard.h"
#include "Base/Platform/OsInput.h"
#include "Base/rtl/List.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlCaption.h"
#include "Engine/Controls/CtlDef.h"
#include "Engine/Controls/CtlInstance.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Frame/FrTip.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Text/Text.h"

#include <algorithm>
#include <cmath>

using std::u16string;
using std::u16string_view;

namespace {

constexpr u32 MARK_LAYER = 5;                   // behind the text
constexpr GrColor TEXT_COLOR = 0xFFF0F0F0;
constexpr f32 UNLIMITED = 4e6f;                 // room for any number of lines
constexpr u32 KEY_RIGHT_CONTROL = 115;          // no modifier elsewhere, as it can be given a command of its own

bool IsBlank(char16_t c) { return c <= u' ' || c == 0x3000; }
bool IsLeading(char16_t c) { return c >= 0xD800 && c < 0xDC00; }
bool IsTrailing(char16_t c) { return c >= 0xDC00 && c < 0xE000; }

size_t Next(u16string_view text, size_t at) {
    at += at < text.size();
    return at < text.size() && IsTrailing(text[at]) ? at + 1 : at;
}
size_t Previous(u16string_view text, size_t at) {
    at -= at > 0;
    return at > 0 && at < text.size() && IsTrailing(text[at]) ? at - 1 : at;
}
size_t NextWord(u16string_view text, size_t at) {
    while (at < text.size() && !IsBlank(text[at]))
        ++at;
    while (at < text.size() && IsBlank(text[at]))
        ++at;
    return at;
}
size_t PreviousWord(u16string_view text, size_t at) {
    while (at > 0 && IsBlank(text[at - 1]))
        --at;
    while (at > 0 && !IsBlank(text[at - 1]))
        --at;
    return at;
}

class CtlEdit {
public:
    explicit CtlEdit(const FrameMsg& msg) : m_frame(msg.frame), m_style(msg.style) {
        constexpr size_t longestSecret = 1024;      // the text does not move while it grows, and leaves no copies
        if (!IsSecret())
            return;
        m_text.reserve(longestSecret);
        s_secrets.AddTail(this);
        EdErrorAddWipe([] {
            for (CtlEdit& edit : s_secrets)
                EdErrorWipe(edit.m_text.data(), edit.m_text.size() * sizeof(char16_t));
        });
    }
    ~CtlEdit() { Forget(m_text); }
    CtlEdit(const CtlEdit&) = delete;
    CtlEdit& operator=(const CtlEdit&) = delete;

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b);

private:
    // A line on the screen: where it begins in the text, and how much of it belongs to the line.
    struct Line { size_t start, length; };
    struct Range { size_t start, end; };
    // Leaves nothing of a secret behind.
    struct Wiped : u16string {
        explicit Wiped(u16string_view text) : u16string(text) {}
        Wiped(const Wiped&) = default;
        ~Wiped() { explicit_bzero(data(), size() * sizeof(char16_t)); }
    };
    // Between two characters. Where a line is cut within a word, this is behind the line as well as before the next
    // one.
    struct Gap {
        size_t at;
        bool isBehindLine = false;
    };

    bool Has(u32 style) const { return m_style & style; }
    bool IsSecret() const { return m_style & (CTL_EDIT_MASKED | CTL_EDIT_SECRET); }
    bool IsSingle() const { return !Has(CTL_EDIT_MULTILINE); }
    Range Selection() const { return {std::min(m_caret, m_anchor), std::max(m_caret, m_anchor)}; }
    bool HasSelection() const { return m_caret != m_anchor; }
    Range ShownSelection() const;               // empty: none

    // What is typed
    void SetText(u16string_view text);
    void Forget(u16string& text) const;         // wipes what a box for secrets held
    bool Replace(Range range, u16string_view with);
    void Insert(u16string_view text);
    void Erase(Range range);
    void Complete();
    void Step(bool isForward);
    void TextChanged();

    // The keyboard
    void Type(const FrameKeyMsg& key);
    bool KeyDown(const FrameKeyMsg& key);
    bool Shortcut(const FrameKeyMsg& key);
    void MoveCaret(Gap to, bool isSelecting);
    void OfferKey(u32 code, const FrameKeyMsg& key);
    void Copy() const;
    void Paste();
    void FocusChanged(bool hasFocus);

    // The mouse
    void Press(const FrameMouseMsg& mouse);
    void SelectWord(size_t at);

    // Where things are
    Wiped Shown() const;
    std::vector<Line> Lines(const u16string& shown) const;
    f32 Width(u16string_view text) const { return CtlTextWidth(m_frame, text); }
    f32 LineHeight() const { return FrameGetFontHeight(m_frame) + LINE_GAP * FrameGetPixelSize(); }
    size_t LineOf(const std::vector<Line>& lines, size_t at) const;
    size_t CaretLine(const std::vector<Line>& lines) const;
    FramePoint PointOn(const u16string& shown, const std::vector<Line>& lines, size_t line, size_t at) const;
    FramePoint PointOf(const u16string& shown, const std::vector<Line>& lines, size_t at) const {
        return PointOn(shown, lines, LineOf(lines, at), at);
    }
    FramePoint CaretPoint(const u16string& shown, const std::vector<Line>& lines) const;
    static Gap EndOf(const u16string& shown, const std::vector<Line>& lines, size_t line);
    Gap  GapAt(FramePoint point) const;
    Gap  MoveByLines(s32 lines) const;
    void MoveToLineEnd(bool isEnd, bool isSelecting);
    void ShowCaret();
    void Refresh();

    void Draw(const FrameMsg& msg, const FrameContentMsg& content);
    void DrawMarks(const u16string& shown, const std::vector<Line>& lines) const;
    void DrawRange(const u16string& shown, const std::vector<Line>& lines, Range range, s32 part) const;
    void UpdateCapsTip();
    void EnableInputMethod(bool on) const;
    void TellInputMethod(FramePoint caret) const;

    static constexpr f32 LINE_GAP = 2;

    TLink      m_secretLink;
    static TList<CtlEdit, &CtlEdit::m_secretLink> s_secrets;

    HFrame     m_frame;
    u32        m_style;
    u16string  m_text;
    size_t     m_caret = 0, m_anchor = 0;
    bool       m_isBehindLine = false;          // the caret, where it could also be before the next one
    u16string  m_composition;                   // by an input method, at the caret
    char16_t   m_leading = 0;                   // the first unit of a pair that is being typed
    u32        m_maxLength = 0;
    bool       m_isReadOnly = false;
    bool       m_isPressed = false;
    bool       m_hasCapsTip = false;
    Vec2       m_scroll;                        // how far the text is moved to the left and upwards
    FrameSize  m_size;
    CtlCaption m_initial{0}, m_hint{1};
    std::vector<u32>       m_marks;
    std::vector<u16string> m_completions;
};

constinit TList<CtlEdit, &CtlEdit::m_secretLink> CtlEdit::s_secrets;

intptr_t CtlEdit::OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (m_initial.OnMessage(msg, a))
        SetText(m_initial.Text());
    if (m_hint.OnMessage(msg, a))
        Refresh();
    switch (msg.message) {
    case FRAME_MSG_CREATE:
        FrameSetContentOffset(m_frame, {0, 0});             // cuts the text at the client area's edge
        m_initial.Set(m_frame, a.Ref<FrameArg>().Ptr<char16_t>());
        break;
    case FRAME_MSG_CHAR: Type(a.Ref<FrameKeyMsg>()); return 0;
    case FRAME_MSG_KEY_DOWN:
        if (KeyDown(a.Ref<FrameKeyMsg>()))
            return 0;
        break;
    case FRAME_MSG_IME_COMPOSITION: {
        const auto& composition = a.Ref<FrameImeCompositionMsg>();
        m_composition = m_isReadOnly ? u16string() : u16string(composition.text, composition.length);
        ShowCaret();
        return 0;
    }
    case FRAME_MSG_FOCUS: FocusChanged(bool(a)); break;
    case FRAME_MSG_DESTROY:                                 // it won't hear that it loses the focus
        if (FrameHasFocus(m_frame))
            EnableInputMethod(false);
        break;
    case FRAME_MSG_MOUSE_DOWN:
        if (a.Ref<FrameMouseMsg>().button == EvtButtonLeft)
            Press(a.Ref<FrameMouseMsg>());
        break;
    case FRAME_MSG_MOUSE_MOVE:
        if (m_isPressed)
            MoveCaret(GapAt(a.Ref<FrameMouseMsg>().Point()), true);
        break;
    case FRAME_MSG_MOUSE_UP: m_isPressed &= a.Ref<FrameMouseMsg>().button != EvtButtonLeft; break;
    case FRAME_MSG_ENABLE:
    case FRAME_MSG_MOUSE_OVER: FrameInvalidate(m_frame); break;
    case FRAME_MSG_FONT:
        FrameUpdateSize(m_frame);
        ShowCaret();
        break;
    case FRAME_MSG_CLIENT_SIZE:
        m_size = a.Ref<FrameClientSizeMsg>().Size();
        ShowCaret();
        break;
    case FRAME_MSG_MEASURE: {
        const auto& measure = a.Ref<FrameMeasureMsg>();
        *measure.size = {measure.width, IsSingle() ? FrameGetFontHeight(m_frame) : measure.height};
        return 0;
    }
    case FRAME_MSG_CONTENT_BUILT: Draw(msg, a.Ref<FrameContentMsg>()); break;

    case CTL_EDIT_SET_SELECTION: {
        const auto& selection = a.Ref<CtlEditSelection>();
        const auto ToIndex = [this](s32 at) { return at < 0 ? m_text.size() : std::min(size_t(at), m_text.size()); };
        m_anchor = ToIndex(selection.start);
        m_caret = ToIndex(selection.end);
        ShowCaret();
        return 0;
    }
    case CTL_EDIT_GET_TEXT: {
        const auto& buffer = a.Ref<CtlEditBuffer>();
        ASSERT(buffer.capacity > 0 && buffer.text);
        buffer.text[m_text.copy(buffer.text, buffer.capacity - 1)] = 0;
        return 0;
    }
    case CTL_EDIT_GET_LENGTH: return CtlAnswer(b, intptr_t(m_text.size()));
    case CTL_EDIT_SET_MARKS: {
        const auto& marks = a.Ref<CtlEditMarks>();
        m_marks.assign(marks.marks, marks.marks + marks.count);
        Refresh();
        return 0;
    }
    case CTL_EDIT_SET_MAX_LENGTH:
        m_maxLength = a.U32();
        SetText(m_text);
        return 0;
    case CTL_EDIT_SET_READ_ONLY: m_isReadOnly = bool(a); FrameInvalidate(m_frame); return 0;
    case CTL_EDIT_SET_HINT: m_hint.Set(m_frame, a.Ptr<char16_t>()); Refresh(); return 0;
    case CTL_EDIT_SET_COMPLETIONS: {
        const auto& completions = a.Ref<CtlEditCompletions>();
        m_completions.assign(completions.texts, completions.texts + completions.count);
        return 0;
    }
    case CTL_EDIT_SET_TEXT: SetText(a.Ptr<char16_t>()); return 0;
    case CTL_EDIT_LABEL: CtlDrawLabel(msg, a.Ref<FrameDrawMsg>()); return 0;
    case CTL_EDIT_QUERY_CAPS_TIP:
    case CTL_EDIT_QUERY_IME:
    case CTL_EDIT_QUERY_POPUP: return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

void CtlEdit::SetText(u16string_view text) {
    u16string copy(text);                       // it may be our own
    Forget(m_text);
    m_caret = m_anchor = 0;
    Replace({0, 0}, copy);
    Forget(copy);
    TextChanged();
}

void CtlEdit::Forget(u16string& text) const {
    if (IsSecret()) {
        text.resize(text.capacity());
        explicit_bzero(text.data(), text.size() * sizeof(char16_t));
    }
    text.clear();
}

// The caret ends behind the new text. What does not fit is cut, but no pair of units is.
bool CtlEdit::Replace(Range range, u16string_view with) {
    const size_t rest = m_text.size() - (range.end - range.start);
    const size_t room = m_maxLength == 0 ? with.size() : std::max<size_t>(m_maxLength - 1, rest) - rest;
    if (room < with.size())
        with = with.substr(0, IsTrailing(with[room]) && room > 0 ? room - 1 : room);
    if (with.empty() && range.start == range.end)
        return false;
    m_text.replace(range.start, range.end - range.start, with);
    m_caret = m_anchor = range.start + with.size();
    m_isBehindLine = false;
    return true;
}

void CtlEdit::TextChanged() {
    m_marks.clear();
    ShowCaret();
}

// By the player, as the next ones.
void CtlEdit::Insert(u16string_view text) {
    if (m_isReadOnly || !Replace(Selection(), text))
        return;
    Complete();
    TextChanged();
    FrameNotifyParent(m_frame, CTL_EDIT_NOTIFY_CHANGED);
}

void CtlEdit::Erase(Range range) {
    if (m_isReadOnly || !Replace(range, {}))
        return;
    TextChanged();
    FrameNotifyParent(m_frame, CTL_EDIT_NOTIFY_CHANGED);
}

static bool BeginsWith(const u16string& text, u16string_view start) {
    return text.size() > start.size() && StrCompareNIW(text.c_str(), u16string(start).c_str(), start.size()) == 0;
}

// What is added is selected, so that typing on replaces it. A whole entry may begin a longer one, and is meant itself.
void CtlEdit::Complete() {
    const auto isTyped = [this](const u16string& c) { return StrCompareNIW(c.c_str(), m_text.c_str()) == 0; };
    if (m_caret != m_text.size() || m_text.empty() || std::ranges::any_of(m_completions, isTyped))
        return;
    const auto match =
        std::ranges::find_if(m_completions, [this](const u16string& c) { return BeginsWith(c, m_text); });
    if (match == m_completions.end())
        return;
    m_anchor = m_text.size();
    m_text += match->substr(m_text.size());
    m_caret = m_text.size();
}

// To the next or previous completion of what was typed.
void CtlEdit::Step(bool isForward) {
    const u16string typed = m_text.substr(0, Selection().start);
    std::vector<u16string> matches;
    std::ranges::copy_if(m_completions, std::back_inserter(matches),
                         [&](const u16string& c) { return BeginsWith(c, typed); });
    if (matches.empty() || m_isReadOnly)
        return;
    const auto IsCurrent = [this](const u16string& c) { return StrCompareNIW(c.c_str(), m_text.c_str()) == 0; };
    const size_t current = size_t(std::ranges::find_if(matches, IsCurrent) - matches.begin());
    const size_t next =
        current == matches.size() ? 0 : (current + (isForward ? 1 : matches.size() - 1)) % matches.size();
    m_text = matches[next];
    m_anchor = typed.size();
    m_caret = m_text.size();
    TextChanged();
    FrameNotifyParent(m_frame, CTL_EDIT_NOTIFY_CHANGED);
}

void CtlEdit::Type(const FrameKeyMsg& key) {
    constexpr char16_t deleteChar = 127;
    const char16_t pair[] = {std::exchange(m_leading, u'\0'), char16_t(key.code)}, c = pair[1];
    if (IsLeading(c))
        m_leading = c;
    else if (IsTrailing(c) && pair[0])
        Insert({pair, 2});
    else if (c >= u' ' && c != deleteChar && !IsTrailing(c))
        Insert({&c, 1});
}

bool CtlEdit::KeyDown(const FrameKeyMsg& key) {
    const bool isWord = key.modifiers & EvtModControl || EvtIsKeyDown(KEY_RIGHT_CONTROL);
    const bool isSelecting = key.modifiers & EvtModShift;
    const bool leavesSelection = HasSelection() && !isSelecting && !isWord;
    const Range selection = Selection();
    const size_t back = isWord ? PreviousWord(m_text, m_caret) : Previous(m_text, m_caret);
    const size_t forward = isWord ? NextWord(m_text, m_caret) : Next(m_text, m_caret);
    UpdateCapsTip();
    switch (key.code) {
    case EvtKeyBackspace: Erase(HasSelection() ? selection : Range{back, m_caret}); return true;
    case EvtKeyDelete: Erase(HasSelection() ? selection : Range{m_caret, forward}); return true;
    case EvtKeyLeft: MoveCaret({leavesSelection ? selection.start : back}, isSelecting); return true;
    case EvtKeyRight: MoveCaret({leavesSelection ? selection.end : forward}, isSelecting); return true;
    case EvtKeyHome:
    case EvtKeyEnd: MoveToLineEnd(key.code == EvtKeyEnd, isSelecting); return true;
    case EvtKeyUp:
    case EvtKeyDown:
        if (!m_completions.empty())
            Step(key.code == EvtKeyDown);
        else if (!IsSingle())
            MoveCaret(MoveByLines(key.code == EvtKeyDown ? 1 : -1), isSelecting);
        else
            return false;
        return true;
    case EvtKeyEnter:
    case EvtKeyKeypadEnter:
        if (!IsSingle())
            Insert(u"\n");
        else if (!key.repeat)
            OfferKey(CTL_EDIT_NOTIFY_ENTER, key);
        return true;
    case EvtKeyEscape:
        if (!key.repeat)
            OfferKey(CTL_EDIT_NOTIFY_ESCAPE, key);
        return true;
    case EvtKeyTab: OfferKey(CTL_EDIT_NOTIFY_TAB, key); return true;
    }
    return isWord && Shortcut(key);
}

// By the letter on the key; a layout without Latin letters has them where an English one does.
bool CtlEdit::Shortcut(const FrameKeyMsg& key) {
    const char16_t letter = OsInputKeyToChar(key.code);
    switch (letter >= u'A' && letter <= u'Z' ? letter : key.code - EvtKeyA + 'A') {
    case 'A':
        m_anchor = 0;
        m_caret = m_text.size();
        ShowCaret();
        return true;
    case 'C': Copy(); return true;
    case 'X':
        Copy();
        if (!Has(CTL_EDIT_MASKED))
            Erase(Selection());
        return true;
    case 'V': Paste(); return true;
    }
    return false;
}

void CtlEdit::MoveCaret(Gap to, bool isSelecting) {
    m_caret = to.at;
    m_isBehindLine = to.isBehindLine;
    if (!isSelecting)
        m_anchor = to.at;
    ShowCaret();
}

// The owner comes first, then the dialog around. An Escape that nobody wants gives up the focus, so that the next one
// reaches the window.
void CtlEdit::OfferKey(u32 code, const FrameKeyMsg& key) {
    const HFrame frame = m_frame;
    const FrameKeyMsg copy = key;
    if (FrameNotifyParent(frame, code) || !FrameIsValid(frame) || !FrameHasFocus(frame))
        return;
    HFrame dialog = FrameGetParent(frame);
    while (dialog && !FrameHasProc(dialog, CtlDefProc))
        dialog = FrameGetParent(dialog);
    if (!dialog && copy.code == EvtKeyTab)      // leads to the next box in any window
        for (dialog = frame; dialog && !FrameTestStyle(dialog, FRAME_STYLE_WINDOW);)
            dialog = FrameGetParent(dialog);
    const bool isTaken = dialog && CtlDefHandleKey(dialog, copy.code, copy.modifiers);
    if (!isTaken && copy.code == EvtKeyEscape)
        FrameSetFocus(0);
}

void CtlEdit::Copy() const {
    const Range selection = Selection();
    if (HasSelection() && !Has(CTL_EDIT_MASKED))
        OsClipboardSetText(m_text.substr(selection.start, selection.end - selection.start).c_str());
}

void CtlEdit::Paste() {
    constexpr u32 longest = 64 * 1024;
    u16string text = OsClipboardGetText(longest);
    std::erase(text, u'\r');
    if (IsSingle()) {                           // a copied line often has its end with it
        text.erase(text.find_last_not_of(u'\n') + 1);
        text.erase(0, text.find_first_not_of(u'\n'));
        std::ranges::replace(text, u'\n', u' ');
    }
    std::ranges::replace(text, u'\t', u' ');
    std::erase_if(text, [](char16_t c) { return c < u' ' && c != u'\n'; });
    if (!text.empty())
        Insert(text);
}

void CtlEdit::FocusChanged(bool hasFocus) {
    if (hasFocus && Has(CTL_EDIT_SELECT_ON_FOCUS) && !m_isPressed) {
        m_anchor = 0;
        m_caret = m_text.size();
    }
    m_composition.clear();
    EnableInputMethod(hasFocus);
    UpdateCapsTip();
    FrameInvalidate(m_frame);
    ShowCaret();
    FrameNotifyParent(m_frame, hasFocus ? CTL_EDIT_NOTIFY_FOCUS : CTL_EDIT_NOTIFY_FOCUS_LOST);
}

void CtlEdit::Press(const FrameMouseMsg& mouse) {
    m_isPressed = true;
    const Gap gap = GapAt(mouse.Point());
    if (mouse.doubleClick)
        SelectWord(gap.at);
    else
        MoveCaret(gap, mouse.modifiers & EvtModShift);
    FrameSetFocus(m_frame);
}

void CtlEdit::SelectWord(size_t at) {
    m_anchor = m_caret = at;
    while (m_anchor > 0 && !IsBlank(m_text[m_anchor - 1]))
        --m_anchor;
    while (m_caret < m_text.size() && !IsBlank(m_text[m_caret]))
        ++m_caret;
    m_isPressed = false;                        // the word stays as it is while the button comes up
    ShowCaret();
}

CtlEdit::Wiped CtlEdit::Shown() const {
    Wiped shown(m_text);
    if (Has(CTL_EDIT_MASKED))
        std::ranges::fill(shown, u'*');
    shown.insert(m_caret, m_composition);
    return shown;
}

// A text that ends with a line break has an empty line behind it.
std::vector<CtlEdit::Line> CtlEdit::Lines(const u16string& shown) const {
    if (IsSingle())
        return {{0, shown.size()}};
    std::vector<FrameTextLine> found;
    FrameTextOut out;
    out.lines = &found;
    FrameTextParams params;
    params.text = shown.c_str();
    params.rect = {0, -UNLIMITED, std::max(m_size.width, 1.0f), 0};
    params.out = &out;
    FrameLayoutText(m_frame, params);
    std::vector<Line> lines;
    for (const FrameTextLine& line : found)
        lines.push_back({size_t(line.text - shown.c_str()), line.consumed});
    if (shown.empty() || shown.back() == u'\n')
        lines.push_back({shown.size(), 0});
    return lines;
}

size_t CtlEdit::LineOf(const std::vector<Line>& lines, size_t at) const {
    size_t line = lines.size() - 1;
    while (line > 0 && lines[line].start > at)
        --line;
    return line;
}

size_t CtlEdit::CaretLine(const std::vector<Line>& lines) const {
    const size_t line = LineOf(lines, m_caret);
    return line - (m_isBehindLine && line > 0 && lines[line].start == m_caret);
}

// The lower left corner of the character, without the scrolling.
FramePoint CtlEdit::PointOn(const u16string& shown, const std::vector<Line>& lines, size_t line, size_t at) const {
    const f32 x = Width(u16string_view(shown).substr(lines[line].start, at - lines[line].start));
    if (IsSingle())
        return {x, (m_size.height - FrameGetFontHeight(m_frame)) / 2};
    return {x, m_size.height - f32(line) * LineHeight() - FrameGetFontHeight(m_frame)};
}

FramePoint CtlEdit::CaretPoint(const u16string& shown, const std::vector<Line>& lines) const {
    return m_composition.empty() ? PointOn(shown, lines, CaretLine(lines), m_caret)
                                 : PointOf(shown, lines, m_caret + m_composition.size());
}

// The blank or line break at which a line ends belongs to it, but the caret stays before that.
CtlEdit::Gap CtlEdit::EndOf(const u16string& shown, const std::vector<Line>& lines, size_t line) {
    const size_t end = lines[line].start + lines[line].length;
    if (line + 1 == lines.size())
        return {end};
    return shown[end - 1] <= u' ' ? Gap{end - 1} : Gap{end, true};
}

// The nearest one.
CtlEdit::Gap CtlEdit::GapAt(FramePoint point) const {
    const Wiped shown = Shown();
    const std::vector<Line> lines = Lines(shown);
    const f32 row = IsSingle() ? 0 : std::floor((m_size.height - point.y + m_scroll.y) / LineHeight());
    const size_t number = size_t(std::clamp(row, 0.0f, f32(lines.size() - 1)));
    const Line line = lines[number];
    const u16string_view text = u16string_view(shown).substr(line.start, line.length);
    const f32 x = point.x + m_scroll.x;
    size_t low = 0, high = text.size();         // the last gap that is not right of x
    while (low < high) {
        const size_t middle = (low + high + 1) / 2;
        if (Width(text.substr(0, middle)) <= x)
            low = middle;
        else
            high = middle - 1;
    }
    const size_t next = Next(text, low);
    if (next > low && Width(text.substr(0, next)) - x < x - Width(text.substr(0, low)))
        low = next;
    const bool isInPair = low < text.size() && IsTrailing(text[low]);
    const Gap gap = low == text.size() ? EndOf(shown, lines, number) : Gap{line.start + low - isInPair};
    if (gap.at <= m_caret || m_composition.empty())
        return gap;
    return {std::max(m_caret, gap.at - std::min(gap.at, m_composition.size()))};
}

CtlEdit::Gap CtlEdit::MoveByLines(s32 count) const {
    const Wiped shown = Shown();
    const std::vector<Line> lines = Lines(shown);
    const FramePoint caret = PointOn(shown, lines, CaretLine(lines), m_caret);
    const f32 middle = FrameGetFontHeight(m_frame) / 2;
    return GapAt({caret.x - m_scroll.x, caret.y + middle - f32(count) * LineHeight() + m_scroll.y});
}

void CtlEdit::MoveToLineEnd(bool isEnd, bool isSelecting) {
    const std::vector<Line> lines = Lines(m_text);
    const size_t line = CaretLine(lines);
    MoveCaret(isEnd ? EndOf(m_text, lines, line) : Gap{lines[line].start}, isSelecting);
}

void CtlEdit::Refresh() {
    FrameInvalidateLayers(m_frame, 1u << MARK_LAYER | 1u << FrameTextLayer | 1u << FrameCaretLayer);
}

// Moves as little as brings the span into the window.
static f32 ScrollTo(f32 scroll, f32 start, f32 end, f32 window) {
    return std::max(std::min(std::max(scroll, end - window), start), 0.0f);
}

// Scrolls so that the caret is in sight.
void CtlEdit::ShowCaret() {
    if (m_size.width <= 0)
        return;
    const Wiped shown = Shown();
    const std::vector<Line> lines = Lines(shown);
    const FramePoint caret = CaretPoint(shown, lines);
    const f32 pixel = FrameGetPixelSize(), height = FrameGetFontHeight(m_frame);
    if (IsSingle()) {
        const f32 most = std::max(Width(shown) + pixel - m_size.width, 0.0f);
        m_scroll.x = std::min(ScrollTo(m_scroll.x, caret.x, caret.x + pixel, m_size.width), most);
    } else {
        const f32 top = m_size.height - caret.y - height;
        m_scroll.y = ScrollTo(m_scroll.y, top, top + height, m_size.height);
    }
    TellInputMethod({caret.x - m_scroll.x, caret.y + m_scroll.y});
    Refresh();
}

void CtlEdit::DrawRange(const u16string& shown, const std::vector<Line>& lines, Range range, s32 part) const {
    for (const Line& line : lines) {
        const size_t start = std::max(range.start, line.start), end = std::min(range.end, line.start + line.length);
        if (start >= end)
            continue;
        const FramePoint from = PointOf(shown, lines, start);
        const f32 x = from.x - m_scroll.x, y = from.y + m_scroll.y;
        const f32 width = Width(u16string_view(shown).substr(start, end - start));
        FrameDrawPart(m_frame, part, 0, {x, y, x + width, y + FrameGetFontHeight(m_frame)}, MARK_LAYER, 0);
    }
}

void CtlEdit::DrawMarks(const u16string& shown, const std::vector<Line>& lines) const {
    for (size_t i = 0; i < std::min(m_marks.size(), m_text.size()); ++i) {
        const size_t start = i;
        while (i < m_marks.size() && m_marks[i])
            ++i;
        if (i > start)
            DrawRange(shown, lines, {start, std::min(i, m_text.size())}, CTL_EDIT_PART_MARK);
    }
    DrawRange(shown, lines, ShownSelection(), CTL_EDIT_PART_SELECTION);
}

CtlEdit::Range CtlEdit::ShownSelection() const {
    return m_composition.empty() && FrameHasFocus(m_frame) ? Selection() : Range{};
}

void CtlEdit::Draw(const FrameMsg& msg, const FrameContentMsg& content) {
    const Wiped shown = Shown();
    const std::vector<Line> lines = Lines(shown);
    const f32 height = FrameGetFontHeight(m_frame), pixel = FrameGetPixelSize();
    const u32 state = FrameIsEnabledInTree(m_frame) ? 0 : CTL_LABEL_GREY;
    const Range selection = ShownSelection();
    if (content.layers & 1u << MARK_LAYER) {
        DrawMarks(shown, lines);
        if (Has(CTL_EDIT_INPUT_METHODS)) {
            constexpr f32 sign = 17;
            const f32 bottom = (content.height - sign) / 2;
            FrameDrawPart(m_frame, CTL_EDIT_PART_MODE, 0, {content.width - sign, bottom, content.width, bottom + sign},
                          MARK_LAYER, 0);
        }
    }
    if (content.layers & 1u << FrameTextLayer) {
        for (const Line& line : lines) {
            const f32 y = PointOf(shown, lines, line.start).y + m_scroll.y;
            if (y > content.height || y + height < 0)
                continue;
            size_t end = line.start + line.length;
            if (line.length && shown[end - 1] == u'\n')
                --end;
            // What is selected stands out from its ground.
            const size_t from = std::clamp(selection.start, line.start, end), to = std::clamp(selection.end, from, end);
            auto draw = [&](size_t first, size_t last, u32 look) {
                // The renderer keeps texts and their pictures for the next time: of a secret it only sees characters.
                const size_t step = Has(CTL_EDIT_SECRET) ? 1 : last - first;
                for (; first < last; first += step)
                    CtlSendLabel(msg, CTL_EDIT_LABEL, Wiped(u16string_view(shown).substr(first, step)),
                                 {PointOf(shown, lines, first).x - m_scroll.x, y, UNLIMITED, y + height},
                                 FRAME_TEXT_SINGLE_LINE, 0, look);
            };
            draw(line.start, from, state);
            draw(from, to, state | CTL_LABEL_SELECTED);
            draw(to, end, state);
        }
        if (shown.empty() && !m_hint.Text().empty())
            CtlSendLabel(msg, CTL_EDIT_LABEL, m_hint.Text(), content.client,
                         FRAME_TEXT_MIDDLE | (IsSingle() ? u32(FRAME_TEXT_SINGLE_LINE) : 0), 0, CTL_LABEL_GREY);
        // What an input method composes is underlined.
        const FramePoint start = PointOf(shown, lines, m_caret);
        const FramePoint end = PointOf(shown, lines, m_caret + m_composition.size());
        if (end.x > start.x)
            CtlFillRect(m_frame,
                        {start.x - m_scroll.x, start.y + m_scroll.y, end.x - m_scroll.x, start.y + m_scroll.y + pixel},
                        TEXT_COLOR, FrameTextLayer);
    }
    if (content.layers & 1u << FrameCaretLayer) {
        const FramePoint at = CaretPoint(shown, lines);
        const f32 x = at.x - m_scroll.x, y = at.y + m_scroll.y;
        CtlFillRect(m_frame, {x, y, x + pixel, y + height}, TEXT_COLOR, FrameCaretLayer);
    }
}

// The tooltip of a masked box while Caps Lock is on: a text in the skin's tip.
intptr_t CapsTipProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE) {
        auto& query = a.Ref<FrameProcQuery>();
        query.baseProc = CtlTextProc;
        query.baseParam = TextEncodeId(query.param.Ref<CtlEditCapsTip>().text);
    } else if (msg.message == FRAME_MSG_CREATE) {
        FrameAddProc(msg.frame, a.Ref<FrameArg>().Ref<CtlEditCapsTip>().procedure);
    }
    return FrameDefaultProc(msg, a, b);
}

void CtlEdit::UpdateCapsTip() {
    const bool isOn = Has(CTL_EDIT_MASKED) && FrameHasFocus(m_frame) && EvtIsKeyToggled(EvtKeyCapsLock);
    if (isOn == m_hasCapsTip)
        return;
    CtlEditCapsTip tip{};
    if (isOn)
        FrameSendMessage(m_frame, CTL_EDIT_QUERY_CAPS_TIP, &tip);
    m_hasCapsTip = tip.procedure;
    if (tip.procedure)
        FrameSetTooltip(m_frame, 0, CapsTipProc, &tip, sizeof tip);
    else
        FrameClearTooltip(m_frame);
}

void CtlEdit::EnableInputMethod(bool on) const {
    const bool isPlain = !Has(CTL_EDIT_INPUT_METHODS) || Has(CTL_EDIT_MASKED);
    GrDevInputMethod(nullptr, on, isPlain, 0);
}

// Where the desktop puts its candidates: in pixels from the window's top.
void CtlEdit::TellInputMethod(FramePoint caret) const {
    if (!Has(CTL_EDIT_INPUT_METHODS) || !FrameHasFocus(m_frame))
        return;
    const FrameSize screen = FrameGetScreenSize();
    const f32 perUnit = f32(EvtGetScreenSize().height) / screen.height;
    const FramePoint at = FrameMapPoint(m_frame, caret, 0);
    const auto ToPixels = [perUnit](f32 units) { return u32(std::max(units * perUnit, 0.0f)); };
    OsInputSetCompositionRect(ToPixels(at.x), ToPixels(screen.height - at.y - FrameGetFontHeight(m_frame)),
                              ToPixels(at.x) + 1, ToPixels(screen.height - at.y));
}

} // namespace

intptr_t CtlEditProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return TCtlInstance<CtlEdit>::Proc(msg, a, b); }

void CtlEditSetText(HFrame edit, const char16_t* text) { FrameSendMessage(edit, CTL_EDIT_SET_TEXT, text); }

void CtlEditGetText(HFrame edit, u32 capacity, char16_t* buffer) {
    const CtlEditBuffer record{capacity, buffer};
    FrameSendMessage(edit, CTL_EDIT_GET_TEXT, &record);
}

u16string CtlEditGetText(HFrame edit) {
    u16string text(size_t(FrameSendMessage(edit, CTL_EDIT_GET_LENGTH)), u'\0');
    CtlEditGetText(edit, u32(text.size()) + 1, text.data());
    return text;
}

void CtlEditSetSelection(HFrame edit, s32 start, s32 end) {
    const CtlEditSelection selection{start, end};
    FrameSendMessage(edit, CTL_EDIT_SET_SELECTION, &selection);
}
