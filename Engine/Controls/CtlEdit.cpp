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

constexpr u32 MARK_LAYER = 5;                   // below the text
constexpr GrColor TEXT_COLOR = 0xFFF0F0F0;
constexpr f32 UNLIMITED = 4e6f;                 // space for any number of lines
constexpr u32 KEY_RIGHT_CONTROL = 115;          // not a modifier elsewhere: the player can assign a command to it

bool IsBlank(char16_t c) { return c <= u' ' || c == 0x3000; }
bool IsHighSurrogate(char16_t c) { return c >= 0xD800 && c < 0xDC00; }
bool IsLowSurrogate(char16_t c) { return c >= 0xDC00 && c < 0xE000; }

size_t NextCharacter(u16string_view text, size_t index) {
    if (index < text.size())
        ++index;
    return index < text.size() && IsLowSurrogate(text[index]) ? index + 1 : index;
}
size_t PreviousCharacter(u16string_view text, size_t index) {
    if (index > 0)
        --index;
    return index > 0 && index < text.size() && IsLowSurrogate(text[index]) ? index - 1 : index;
}
size_t NextWord(u16string_view text, size_t index) {
    while (index < text.size() && !IsBlank(text[index]))
        ++index;
    while (index < text.size() && IsBlank(text[index]))
        ++index;
    return index;
}
size_t PreviousWord(u16string_view text, size_t index) {
    while (index > 0 && IsBlank(text[index - 1]))
        --index;
    while (index > 0 && !IsBlank(text[index - 1]))
        --index;
    return index;
}

class CtlEdit {
public:
    explicit CtlEdit(const FrameMsg& msg) : m_frame(msg.frame), m_style(msg.style) {
        if (!IsSecret())
            return;
        // Reserve enough memory that the text isn't moved while it grows, which would leave copies of the secret.
        constexpr size_t maxSecretLength = 1024;
        m_text.reserve(maxSecretLength);
        s_secrets.AddTail(this);
        // Overwrite the secrets of all boxes before an error report is written. EdErrorAddWipe does nothing if an
        // earlier box has already added this function.
        EdErrorAddWipe([] {
            for (CtlEdit& edit : s_secrets)
                EdErrorWipe(edit.m_text.data(), edit.m_text.size() * sizeof(char16_t));
        });
    }
    ~CtlEdit() { Wipe(m_text); }
    CtlEdit(const CtlEdit&) = delete;
    CtlEdit& operator=(const CtlEdit&) = delete;

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b);

private:
    // A displayed line: the index of its first character in the text, and the number of characters.
    struct Line { size_t start, length; };
    struct Range { size_t start, end; };
    // A string that may contain a secret, and therefore overwrites its characters when it is destroyed.
    struct SecretString : u16string {
        explicit SecretString(u16string_view text) : u16string(text) {}
        SecretString(const SecretString&) = default;
        ~SecretString() { explicit_bzero(data(), size() * sizeof(char16_t)); }
    };
    // A position between two characters. If a line is wrapped within a word, the end of that line and the start of the
    // next one have the same index.
    struct CaretPosition {
        size_t index;
        bool   isAtLineEnd = false;             // not at the start of the next line
    };

    bool HasStyle(u32 style) const { return m_style & style; }
    bool IsSecret() const { return m_style & (CTL_EDIT_MASKED | CTL_EDIT_SECRET); }
    bool IsSingleLine() const { return !HasStyle(CTL_EDIT_MULTILINE); }
    Range GetSelection() const { return {std::min(m_caret, m_anchor), std::max(m_caret, m_anchor)}; }
    bool HasSelection() const { return m_caret != m_anchor; }
    Range GetVisibleSelection() const;          // empty while the box doesn't have the focus

    // Editing
    void SetText(u16string_view text);
    void Wipe(u16string& text) const;           // clears the text, and overwrites it in boxes for secrets
    bool Replace(Range range, u16string_view replacement);
    void Insert(u16string_view text);
    void Erase(Range range);
    bool CanComplete(const u16string& entry, u16string_view start) const;
    void Complete();
    void ChangeCompletion(bool isForward);
    void OnTextChanged();

    // Keyboard
    void OnChar(const FrameKeyMsg& key);
    size_t GetStepTarget(bool isForward, bool isWholeWord) const;
    void EraseStep(bool isForward, bool isWholeWord);
    void MoveStep(bool isForward, bool isWholeWord, bool isSelecting);
    bool OnKeyDown(const FrameKeyMsg& key);
    bool HandleShortcut(const FrameKeyMsg& key);
    void MoveCaret(CaretPosition position, bool isSelecting);
    void SelectAll();
    void PassOnKey(u32 notification, const FrameKeyMsg& key);
    void Copy() const;
    void Paste();
    void OnFocusChanged(bool hasFocus);

    // Mouse
    void OnPress(const FrameMouseMsg& mouse);
    void SelectWord(size_t index);

    // Layout. `shown` comes from GetShownText, and `lines` from GetLines.
    SecretString GetShownText() const;
    std::vector<Line> GetLines(const u16string& shown) const;
    f32 GetWidth(u16string_view text) const { return CtlTextWidth(m_frame, text); }
    f32 GetLineHeight() const { return FrameGetFontHeight(m_frame) + LINE_GAP * FrameGetPixelSize(); }
    size_t FindLine(const std::vector<Line>& lines, size_t index) const;
    size_t FindCaretLine(const std::vector<Line>& lines) const;
    FramePoint GetPointInLine(const u16string& shown, const std::vector<Line>& lines, size_t line, size_t index) const;
    FramePoint GetPoint(const u16string& shown, const std::vector<Line>& lines, size_t index) const {
        return GetPointInLine(shown, lines, FindLine(lines, index), index);
    }
    FramePoint GetCaretPoint(const u16string& shown, const std::vector<Line>& lines) const;
    static CaretPosition GetLineEnd(const u16string& shown, const std::vector<Line>& lines, size_t line);
    size_t FindLastIndexBefore(u16string_view text, f32 x) const;
    size_t FindIndexAt(u16string_view text, f32 x) const;
    size_t FindLineAt(f32 y, size_t lineCount) const;
    CaretPosition FindCaretPosition(FramePoint point) const;
    size_t ToTextIndex(size_t shownIndex) const;
    CaretPosition FindPositionBelow(s32 lineCount) const;
    void MoveToLineEdge(bool isEnd, bool isSelecting);
    void ScrollToCaret();
    // Converts a point of the text to the client area. Scrolling moves the text to the left and up, and y points up.
    FramePoint ScrollPoint(FramePoint point) const { return {point.x - m_scroll.x, point.y + m_scroll.y}; }
    void RedrawText();

    // Drawing
    void Draw(const FrameMsg& msg, const FrameContentMsg& content);
    void DrawText(const FrameMsg& msg, const FrameContentMsg& content, const u16string& shown,
                  const std::vector<Line>& lines) const;
    void DrawMarksAndSelection(const u16string& shown, const std::vector<Line>& lines) const;
    void DrawInputMode(const FrameContentMsg& content) const;
    void DrawCaret(const u16string& shown, const std::vector<Line>& lines) const;
    void DrawRange(const u16string& shown, const std::vector<Line>& lines, Range range, s32 part) const;
    void UpdateCapsTip();
    void EnableInputMethod(bool enable) const;
    void PlaceCandidates(FramePoint caret) const;

    static constexpr f32 LINE_GAP = 2;

    TLink      m_secretLink;
    static TList<CtlEdit, &CtlEdit::m_secretLink> s_secrets;

    HFrame     m_frame;
    u32        m_style;
    u16string  m_text;
    size_t     m_caret = 0, m_anchor = 0;
    bool       m_isAtLineEnd = false;           // the caret is at the end of a line, not at the start of the next one
    u16string  m_composition;                   // what an input method is composing, displayed at the caret
    char16_t   m_highSurrogate = 0;             // the first unit of a surrogate pair that is being typed
    u32        m_maxLength = 0;    // with the terminator; 0: no limit
    bool       m_isReadOnly = false;
    bool       m_isPressed = false;    // the left button is held
    bool       m_hasCapsTip = false;
    Vec2       m_scroll;                        // how far the text is scrolled, to the left and upwards
    FrameSize  m_size;
    CtlCaption m_initialText{0}, m_hint{1};
    std::vector<u32>       m_marks;
    std::vector<u16string> m_completions;
};

constinit TList<CtlEdit, &CtlEdit::m_secretLink> CtlEdit::s_secrets;

intptr_t CtlEdit::OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (m_initialText.OnMessage(msg, a))
        SetText(m_initialText.Text());
    if (m_hint.OnMessage(msg, a))
        RedrawText();
    switch (msg.message) {
    case FRAME_MSG_CREATE:
        FrameSetContentOffset(m_frame, {0, 0});             // clips the text at the edge of the client area
        m_initialText.Set(m_frame, a.Ref<FrameArg>().Ptr<char16_t>());
        break;
    case FRAME_MSG_CHAR: OnChar(a.Ref<FrameKeyMsg>()); return 0;
    case FRAME_MSG_KEY_DOWN:
        if (OnKeyDown(a.Ref<FrameKeyMsg>()))
            return 0;
        break;
    case FRAME_MSG_IME_COMPOSITION: {
        const auto& composition = a.Ref<FrameImeCompositionMsg>();
        m_composition = m_isReadOnly ? u16string() : u16string(composition.text, composition.length);
        ScrollToCaret();
        return 0;
    }
    case FRAME_MSG_FOCUS: OnFocusChanged(bool(a)); break;
    case FRAME_MSG_DESTROY:                                 // the box doesn't get FRAME_MSG_FOCUS any more
        if (FrameHasFocus(m_frame))
            EnableInputMethod(false);
        break;
    case FRAME_MSG_MOUSE_DOWN:
        if (a.Ref<FrameMouseMsg>().button == EvtButtonLeft)
            OnPress(a.Ref<FrameMouseMsg>());
        break;
    case FRAME_MSG_MOUSE_MOVE:
        if (m_isPressed)
            MoveCaret(FindCaretPosition(a.Ref<FrameMouseMsg>().Point()), true);
        break;
    case FRAME_MSG_MOUSE_UP:
        if (a.Ref<FrameMouseMsg>().button == EvtButtonLeft)
            m_isPressed = false;
        break;
    case FRAME_MSG_ENABLE:
    case FRAME_MSG_MOUSE_OVER: FrameInvalidate(m_frame); break;
    case FRAME_MSG_FONT:
        FrameUpdateSize(m_frame);
        ScrollToCaret();
        break;
    case FRAME_MSG_CLIENT_SIZE:
        m_size = a.Ref<FrameClientSizeMsg>().Size();
        ScrollToCaret();
        break;
    case FRAME_MSG_MEASURE: {
        const auto& measure = a.Ref<FrameMeasureMsg>();
        *measure.size = {measure.width, IsSingleLine() ? FrameGetFontHeight(m_frame) : measure.height};
        return 0;
    }
    case FRAME_MSG_CONTENT_BUILT: Draw(msg, a.Ref<FrameContentMsg>()); break;

    case CTL_EDIT_SET_SELECTION: {
        const auto& selection = a.Ref<CtlEditSelection>();
        const auto toIndex = [this](s32 position) {
            return position < 0 ? m_text.size() : std::min(size_t(position), m_text.size());
        };
        m_anchor = toIndex(selection.start);
        m_caret = toIndex(selection.end);
        ScrollToCaret();
        return 0;
    }
    case CTL_EDIT_GET_TEXT: {
        const auto& buffer = a.Ref<CtlEditBuffer>();
        ASSERT(buffer.capacity > 0 && buffer.text);
        const size_t length = m_text.copy(buffer.text, buffer.capacity - 1);
        buffer.text[length] = 0;
        return 0;
    }
    case CTL_EDIT_GET_LENGTH: return CtlAnswer(b, intptr_t(m_text.size()));
    case CTL_EDIT_SET_MARKS: {
        const auto& marks = a.Ref<CtlEditMarks>();
        m_marks.assign(marks.marks, marks.marks + marks.count);
        RedrawText();
        return 0;
    }
    case CTL_EDIT_SET_MAX_LENGTH:
        m_maxLength = a.U32();
        SetText(m_text);
        return 0;
    case CTL_EDIT_SET_READ_ONLY: m_isReadOnly = bool(a); FrameInvalidate(m_frame); return 0;
    case CTL_EDIT_IS_READ_ONLY: return CtlAnswer(b, m_isReadOnly);
    case CTL_EDIT_SET_HINT: m_hint.Set(m_frame, a.Ptr<char16_t>()); RedrawText(); return 0;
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
    u16string copy(text);                       // `text` may be a part of m_text
    Wipe(m_text);
    m_caret = m_anchor = 0;
    Replace({0, 0}, copy);
    Wipe(copy);
    OnTextChanged();
}

void CtlEdit::Wipe(u16string& text) const {
    if (IsSecret()) {
        text.resize(text.capacity());
        explicit_bzero(text.data(), text.size() * sizeof(char16_t));
    }
    text.clear();
}

// Truncates the text to the maximum length, without splitting a surrogate pair.
u16string_view Truncate(u16string_view text, size_t maxLength) {
    if (text.size() <= maxLength)
        return text;
    const bool splitsPair = maxLength > 0 && IsLowSurrogate(text[maxLength]);
    return text.substr(0, splitsPair ? maxLength - 1 : maxLength);
}

// Replaces a part of the text, and puts the caret at the end of the new part. Truncates the new part if the text would
// become too long. Returns false if there is nothing to change.
bool CtlEdit::Replace(Range range, u16string_view replacement) {
    if (m_maxLength > 0) {
        const size_t maxLength = m_maxLength - 1;       // without the terminator
        const size_t keptLength = m_text.size() - (range.end - range.start);
        const bool isFull = keptLength >= maxLength;
        replacement = Truncate(replacement, isFull ? 0 : maxLength - keptLength);
    }
    if (replacement.empty() && range.start == range.end)
        return false;
    m_text.replace(range.start, range.end - range.start, replacement);
    m_caret = m_anchor = range.start + replacement.size();
    m_isAtLineEnd = false;
    return true;
}

void CtlEdit::OnTextChanged() {
    m_marks.clear();
    ScrollToCaret();
}

// Insert, Erase and ChangeCompletion are called for changes by the player, so they also notify the owner.
void CtlEdit::Insert(u16string_view text) {
    if (m_isReadOnly || !Replace(GetSelection(), text))
        return;
    Complete();
    OnTextChanged();
    FrameNotifyParent(m_frame, CTL_EDIT_NOTIFY_CHANGED);
}

void CtlEdit::Erase(Range range) {
    if (m_isReadOnly || !Replace(range, {}))
        return;
    OnTextChanged();
    FrameNotifyParent(m_frame, CTL_EDIT_NOTIFY_CHANGED);
}

static bool IsSameText(const u16string& a, const u16string& b) { return StrCompareNIW(a.c_str(), b.c_str()) == 0; }

// Returns true if the entry begins with `start`, is longer than that, and doesn't exceed the maximum length.
bool CtlEdit::CanComplete(const u16string& entry, u16string_view start) const {
    const bool fits = m_maxLength == 0 || entry.size() < m_maxLength;
    return fits && entry.size() > start.size() &&
           StrCompareNIW(entry.c_str(), u16string(start).c_str(), start.size()) == 0;
}

// Adds the remaining part of the first completion that begins with the text. That part is selected, so that further
// typing replaces it. If the text itself is in the list, it isn't completed to a longer one.
void CtlEdit::Complete() {
    const auto isTyped = [this](const u16string& entry) { return IsSameText(entry, m_text); };
    if (m_caret != m_text.size() || m_text.empty() || std::ranges::any_of(m_completions, isTyped))
        return;
    const auto match =
        std::ranges::find_if(m_completions, [this](const u16string& entry) { return CanComplete(entry, m_text); });
    if (match == m_completions.end())
        return;
    m_anchor = m_text.size();
    m_text += match->substr(m_text.size());
    m_caret = m_text.size();
}

// Returns the index after or before `index`. Wraps around at the ends of the list.
static size_t GetNeighbour(size_t index, size_t count, bool isForward) {
    if (isForward)
        return index + 1 < count ? index + 1 : 0;
    return index > 0 ? index - 1 : count - 1;
}

// Replaces the completion with the next or previous one for the typed part. A completion is always selected, so what
// the player has typed is the text before the selection. If the text isn't a completion yet, takes the first one.
void CtlEdit::ChangeCompletion(bool isForward) {
    const u16string typed = m_text.substr(0, GetSelection().start);
    std::vector<u16string> matches;
    std::ranges::copy_if(m_completions, std::back_inserter(matches),
                         [&](const u16string& entry) { return CanComplete(entry, typed); });
    if (matches.empty() || m_isReadOnly)
        return;
    const auto isCurrent = [this](const u16string& entry) { return IsSameText(entry, m_text); };
    const size_t current = size_t(std::ranges::find_if(matches, isCurrent) - matches.begin());
    const bool hasCurrent = current < matches.size();
    m_text = matches[hasCurrent ? GetNeighbour(current, matches.size(), isForward) : 0];
    m_anchor = typed.size();
    m_caret = m_text.size();
    OnTextChanged();
    FrameNotifyParent(m_frame, CTL_EDIT_NOTIFY_CHANGED);
}

// Inserts a character that the player has typed. Characters beyond 0xFFFF arrive as two units, a surrogate pair.
void CtlEdit::OnChar(const FrameKeyMsg& key) {
    constexpr char16_t deleteCharacter = 127;
    const char16_t character = char16_t(key.code);
    const char16_t previousHighSurrogate = m_highSurrogate;
    m_highSurrogate = 0;
    if (IsHighSurrogate(character)) {
        m_highSurrogate = character;            // wait for the second unit
    } else if (IsLowSurrogate(character)) {
        const char16_t pair[] = {previousHighSurrogate, character};
        if (previousHighSurrogate)
            Insert({pair, 2});
    } else if (character >= u' ' && character != deleteCharacter) {
        Insert({&character, 1});
    }
}

// Returns the index that the caret reaches when it moves by one character or word.
size_t CtlEdit::GetStepTarget(bool isForward, bool isWholeWord) const {
    if (isWholeWord)
        return isForward ? NextWord(m_text, m_caret) : PreviousWord(m_text, m_caret);
    return isForward ? NextCharacter(m_text, m_caret) : PreviousCharacter(m_text, m_caret);
}

// Erases the selection. If there is none, erases the character or word before or after the caret.
void CtlEdit::EraseStep(bool isForward, bool isWholeWord) {
    const size_t target = GetStepTarget(isForward, isWholeWord);
    Erase(HasSelection() ? GetSelection() : Range{std::min(m_caret, target), std::max(m_caret, target)});
}

// Moves the caret by one character or word. Moving by a character cancels a selection: the caret then goes to the start
// or the end of the selection, depending on the direction.
void CtlEdit::MoveStep(bool isForward, bool isWholeWord, bool isSelecting) {
    const bool cancelsSelection = HasSelection() && !isSelecting && !isWholeWord;
    size_t target = GetStepTarget(isForward, isWholeWord);
    if (cancelsSelection)
        target = isForward ? GetSelection().end : GetSelection().start;
    MoveCaret({target}, isSelecting);
}

// Returns false if the box ignores the key.
bool CtlEdit::OnKeyDown(const FrameKeyMsg& key) {
    // `modifiers` doesn't include the right Control key, since the player can assign a command to it. Here, it acts
    // like the left one.
    const bool isControlHeld = key.modifiers & EvtModControl || EvtIsKeyDown(KEY_RIGHT_CONTROL);
    const bool isSelecting = key.modifiers & EvtModShift;
    UpdateCapsTip();
    switch (key.code) {
    case EvtKeyBackspace:
    case EvtKeyDelete: EraseStep(key.code == EvtKeyDelete, isControlHeld); return true;
    case EvtKeyLeft:
    case EvtKeyRight: MoveStep(key.code == EvtKeyRight, isControlHeld, isSelecting); return true;
    case EvtKeyHome:
    case EvtKeyEnd: MoveToLineEdge(key.code == EvtKeyEnd, isSelecting); return true;
    case EvtKeyUp:
    case EvtKeyDown:
        if (!m_completions.empty())
            ChangeCompletion(key.code == EvtKeyDown);
        else if (!IsSingleLine())
            MoveCaret(FindPositionBelow(key.code == EvtKeyDown ? 1 : -1), isSelecting);
        else
            return false;
        return true;
    case EvtKeyEnter:
    case EvtKeyKeypadEnter:
        if (!IsSingleLine())
            Insert(u"\n");
        else if (!key.repeat)
            PassOnKey(CTL_EDIT_NOTIFY_ENTER, key);
        return true;
    case EvtKeyEscape:
        if (!key.repeat)
            PassOnKey(CTL_EDIT_NOTIFY_ESCAPE, key);
        return true;
    case EvtKeyTab: PassOnKey(CTL_EDIT_NOTIFY_TAB, key); return true;
    }
    return isControlHeld && HandleShortcut(key);
}

// Shortcuts follow the letters of the keyboard layout. On a layout without Latin letters, they use the same keys as on
// an English keyboard.
bool CtlEdit::HandleShortcut(const FrameKeyMsg& key) {
    const char16_t letter = OsInputKeyToChar(key.code);
    const bool isLatin = letter >= u'A' && letter <= u'Z';
    const u32 shortcut = isLatin ? letter : key.code - EvtKeyA + 'A';
    switch (shortcut) {
    case 'A':
        SelectAll();
        ScrollToCaret();
        return true;
    case 'C': Copy(); return true;
    case 'X':
        Copy();
        if (!HasStyle(CTL_EDIT_MASKED))
            Erase(GetSelection());
        return true;
    case 'V': Paste(); return true;
    }
    return false;
}

void CtlEdit::MoveCaret(CaretPosition position, bool isSelecting) {
    m_caret = position.index;
    m_isAtLineEnd = position.isAtLineEnd;
    if (!isSelecting)
        m_anchor = position.index;
    ScrollToCaret();
}

void CtlEdit::SelectAll() {
    m_anchor = 0;
    m_caret = m_text.size();
    m_isAtLineEnd = false;
}

// Returns the frame that handles the keys that the edit box ignores, which is the dialog around the box. Without a
// dialog, the window handles Tab, which moves to the next edit box. Returns 0 if no frame handles the key.
HFrame FindKeyHandler(HFrame edit, u32 key) {
    for (HFrame frame = FrameGetParent(edit); frame; frame = FrameGetParent(frame)) {
        if (FrameHasProc(frame, CtlDefProc))
            return frame;
    }
    if (key != EvtKeyTab)
        return 0;
    HFrame window = edit;
    while (window && !FrameTestStyle(window, FRAME_STYLE_WINDOW))
        window = FrameGetParent(window);
    return window;
}

// Notifies the owner of a key, then passes it on to the dialog. If neither handles Escape, the box gives up the focus,
// so that the next Escape reaches the window.
void CtlEdit::PassOnKey(u32 notification, const FrameKeyMsg& key) {
    if (FrameNotifyParent(m_frame, notification) || !FrameIsValid(m_frame) || !FrameHasFocus(m_frame))
        return;
    const HFrame handler = FindKeyHandler(m_frame, key.code);
    const bool isHandled = handler && CtlDefHandleKey(handler, key.code, key.modifiers);
    if (!isHandled && key.code == EvtKeyEscape)
        FrameSetFocus(0);
}

void CtlEdit::Copy() const {
    const Range selection = GetSelection();
    if (HasSelection() && !HasStyle(CTL_EDIT_MASKED))
        OsClipboardSetText(m_text.substr(selection.start, selection.end - selection.start).c_str());
}

void CtlEdit::Paste() {
    constexpr u32 maxLength = 64 * 1024;
    u16string text = OsClipboardGetText(maxLength);
    std::erase(text, u'\r');
    if (IsSingleLine()) {
        // Remove the line breaks at both ends: a copied line often includes its own.
        text.erase(text.find_last_not_of(u'\n') + 1);
        text.erase(0, text.find_first_not_of(u'\n'));
        std::ranges::replace(text, u'\n', u' ');
    }
    std::ranges::replace(text, u'\t', u' ');
    std::erase_if(text, [](char16_t c) { return c < u' ' && c != u'\n'; });
    if (!text.empty())
        Insert(text);
}

void CtlEdit::OnFocusChanged(bool hasFocus) {
    if (hasFocus && HasStyle(CTL_EDIT_SELECT_ON_FOCUS) && !m_isPressed)
        SelectAll();
    m_composition.clear();
    EnableInputMethod(hasFocus);
    UpdateCapsTip();
    FrameInvalidate(m_frame);
    ScrollToCaret();
    FrameNotifyParent(m_frame, hasFocus ? CTL_EDIT_NOTIFY_FOCUS : CTL_EDIT_NOTIFY_FOCUS_LOST);
}

void CtlEdit::OnPress(const FrameMouseMsg& mouse) {
    m_isPressed = true;
    const CaretPosition position = FindCaretPosition(mouse.Point());
    if (mouse.doubleClick)
        SelectWord(position.index);
    else
        MoveCaret(position, mouse.modifiers & EvtModShift);
    FrameSetFocus(m_frame);
}

void CtlEdit::SelectWord(size_t index) {
    m_anchor = m_caret = index;
    while (m_anchor > 0 && !IsBlank(m_text[m_anchor - 1]))
        --m_anchor;
    while (m_caret < m_text.size() && !IsBlank(m_text[m_caret]))
        ++m_caret;
    m_isPressed = false;                        // moving the mouse before the release doesn't change the selection
    ScrollToCaret();
}

CtlEdit::SecretString CtlEdit::GetShownText() const {
    SecretString shown(m_text);
    if (HasStyle(CTL_EDIT_MASKED))
        std::ranges::fill(shown, u'*');
    shown.insert(m_caret, m_composition);
    return shown;
}

// Returns the lines as they are displayed. If the text ends with a line break, the last line is empty.
std::vector<CtlEdit::Line> CtlEdit::GetLines(const u16string& shown) const {
    if (IsSingleLine())
        return {{0, shown.size()}};
    std::vector<FrameTextLine> textLines;
    FrameTextOut out;
    out.lines = &textLines;
    FrameTextParams params;
    params.text = shown.c_str();
    params.rect = {0, -UNLIMITED, std::max(m_size.width, 1.0f), 0};
    params.out = &out;
    FrameLayoutText(m_frame, params);
    std::vector<Line> lines;
    for (const FrameTextLine& line : textLines)
        lines.push_back({size_t(line.text - shown.c_str()), line.consumed});
    if (shown.empty() || shown.back() == u'\n')
        lines.push_back({shown.size(), 0});
    return lines;
}

// Returns the last line that doesn't begin after the index.
size_t CtlEdit::FindLine(const std::vector<Line>& lines, size_t index) const {
    size_t line = lines.size() - 1;
    while (line > 0 && lines[line].start > index)
        --line;
    return line;
}

size_t CtlEdit::FindCaretLine(const std::vector<Line>& lines) const {
    const size_t line = FindLine(lines, m_caret);
    const bool isAtPreviousEnd = m_isAtLineEnd && line > 0 && lines[line].start == m_caret;
    return isAtPreviousEnd ? line - 1 : line;
}

// Returns the lower left corner of a character, ignoring the scroll position.
FramePoint CtlEdit::GetPointInLine(const u16string& shown, const std::vector<Line>& lines, size_t line,
                                   size_t index) const {
    const f32 x = GetWidth(u16string_view(shown).substr(lines[line].start, index - lines[line].start));
    if (IsSingleLine())
        return {x, (m_size.height - FrameGetFontHeight(m_frame)) / 2};
    return {x, m_size.height - f32(line) * GetLineHeight() - FrameGetFontHeight(m_frame)};
}

FramePoint CtlEdit::GetCaretPoint(const u16string& shown, const std::vector<Line>& lines) const {
    return m_composition.empty() ? GetPointInLine(shown, lines, FindCaretLine(lines), m_caret)
                                 : GetPoint(shown, lines, m_caret + m_composition.size());
}

// Returns the last caret position of a line. The space or line break at its end belongs to the line, but the caret
// stays before it.
CtlEdit::CaretPosition CtlEdit::GetLineEnd(const u16string& shown, const std::vector<Line>& lines, size_t line) {
    const size_t end = lines[line].start + lines[line].length;
    if (line + 1 == lines.size())
        return {end};
    return shown[end - 1] <= u' ' ? CaretPosition{end - 1} : CaretPosition{end, true};
}

// Returns the last index in a line's text whose position isn't to the right of x. Ignores surrogate pairs.
size_t CtlEdit::FindLastIndexBefore(u16string_view text, f32 x) const {
    size_t low = 0, high = text.size();         // binary search
    while (low < high) {
        const size_t middle = (low + high + 1) / 2;
        if (GetWidth(text.substr(0, middle)) <= x)
            low = middle;
        else
            high = middle - 1;
    }
    return low;
}

// Returns the index in a line's text whose position is nearest to x.
size_t CtlEdit::FindIndexAt(u16string_view text, f32 x) const {
    const size_t left = FindLastIndexBefore(text, x), right = NextCharacter(text, left);
    const f32 leftDistance = x - GetWidth(text.substr(0, left));
    const f32 rightDistance = GetWidth(text.substr(0, right)) - x;
    const size_t nearest = rightDistance < leftDistance ? right : left;
    // `left` can be in the middle of a surrogate pair. The caret goes before that character.
    const bool isInPair = nearest < text.size() && IsLowSurrogate(text[nearest]);
    return isInPair ? nearest - 1 : nearest;
}

// Converts an index of the shown text, which contains the composition at the caret, to one of m_text.
size_t CtlEdit::ToTextIndex(size_t shownIndex) const {
    const size_t compositionEnd = m_caret + m_composition.size();
    if (shownIndex <= m_caret)
        return shownIndex;
    return shownIndex <= compositionEnd ? m_caret : shownIndex - m_composition.size();
}

// Returns the index of the line that is nearest to y.
size_t CtlEdit::FindLineAt(f32 y, size_t lineCount) const {
    if (IsSingleLine())
        return 0;
    const f32 row = std::floor((m_size.height - y + m_scroll.y) / GetLineHeight());
    return size_t(std::clamp(row, 0.0f, f32(lineCount - 1)));
}

// Returns the position in the text that is nearest to a point.
CtlEdit::CaretPosition CtlEdit::FindCaretPosition(FramePoint point) const {
    const SecretString shown = GetShownText();
    const std::vector<Line> lines = GetLines(shown);
    const size_t lineIndex = FindLineAt(point.y, lines.size());
    const Line line = lines[lineIndex];
    const u16string_view text = u16string_view(shown).substr(line.start, line.length);
    const size_t index = FindIndexAt(text, point.x + m_scroll.x);
    const CaretPosition shownPosition =
        index == text.size() ? GetLineEnd(shown, lines, lineIndex) : CaretPosition{line.start + index};
    // The composition is only in the shown text. Positions after its start have another index in m_text. They also lose
    // `isAtLineEnd`, because the lines may end elsewhere without the composition.
    const bool isAfterCompositionStart = !m_composition.empty() && shownPosition.index > m_caret;
    if (isAfterCompositionStart)
        return {ToTextIndex(shownPosition.index)};
    return shownPosition;
}

// Returns the position that is `lineCount` lines below the caret.
CtlEdit::CaretPosition CtlEdit::FindPositionBelow(s32 lineCount) const {
    const SecretString shown = GetShownText();
    const std::vector<Line> lines = GetLines(shown);
    const FramePoint caret = GetPointInLine(shown, lines, FindCaretLine(lines), m_caret);
    const f32 middle = FrameGetFontHeight(m_frame) / 2;
    return FindCaretPosition({caret.x - m_scroll.x, caret.y + middle - f32(lineCount) * GetLineHeight() + m_scroll.y});
}

void CtlEdit::MoveToLineEdge(bool isEnd, bool isSelecting) {
    const std::vector<Line> lines = GetLines(m_text);
    const size_t line = FindCaretLine(lines);
    MoveCaret(isEnd ? GetLineEnd(m_text, lines, line) : CaretPosition{lines[line].start}, isSelecting);
}

void CtlEdit::RedrawText() {
    FrameInvalidateLayers(m_frame, 1u << MARK_LAYER | 1u << FrameTextLayer | 1u << FrameCaretLayer);
}

// Returns the scroll position nearest to `scroll` at which everything from `start` to `end` is visible.
static f32 GetScrollToShow(f32 scroll, f32 start, f32 end, f32 visibleLength) {
    return std::max(std::min(std::max(scroll, end - visibleLength), start), 0.0f);
}

// Scrolls as far as needed to show the caret, and redraws the text.
void CtlEdit::ScrollToCaret() {
    if (m_size.width <= 0)
        return;
    const SecretString shown = GetShownText();
    const std::vector<Line> lines = GetLines(shown);
    const FramePoint caret = GetCaretPoint(shown, lines);
    const f32 pixel = FrameGetPixelSize(), height = FrameGetFontHeight(m_frame);
    if (IsSingleLine()) {
        // When characters at the end are deleted, the rest of the text moves back to the right.
        const f32 maxScroll = std::max(GetWidth(shown) + pixel - m_size.width, 0.0f);
        m_scroll.x = std::min(GetScrollToShow(m_scroll.x, caret.x, caret.x + pixel, m_size.width), maxScroll);
    } else {
        const f32 top = m_size.height - caret.y - height;
        m_scroll.y = GetScrollToShow(m_scroll.y, top, top + height, m_size.height);
    }
    PlaceCandidates(ScrollPoint(caret));
    RedrawText();
}

// Draws a skin's part, such as the selection, behind a range of the text: one rectangle for each line.
void CtlEdit::DrawRange(const u16string& shown, const std::vector<Line>& lines, Range range, s32 part) const {
    for (const Line& line : lines) {
        const size_t first = std::max(range.start, line.start), end = std::min(range.end, line.start + line.length);
        if (first >= end)
            continue;
        const FramePoint corner = ScrollPoint(GetPoint(shown, lines, first));
        const f32 width = GetWidth(u16string_view(shown).substr(first, end - first));
        FrameDrawPart(m_frame, part, 0, {corner.x, corner.y, corner.x + width, corner.y + FrameGetFontHeight(m_frame)},
                      MARK_LAYER, 0);
    }
}

void CtlEdit::DrawMarksAndSelection(const u16string& shown, const std::vector<Line>& lines) const {
    // Draw each series of marked characters as one range.
    const size_t count = std::min(m_marks.size(), m_text.size());
    size_t start = 0;
    while (start < count) {
        size_t end = start;
        while (end < count && m_marks[end])
            ++end;
        if (end > start)
            DrawRange(shown, lines, {start, end}, CTL_EDIT_PART_MARK);
        start = end + 1;                        // the character at `end` isn't marked
    }
    DrawRange(shown, lines, GetVisibleSelection(), CTL_EDIT_PART_SELECTION);
}

CtlEdit::Range CtlEdit::GetVisibleSelection() const {
    return m_composition.empty() && FrameHasFocus(m_frame) ? GetSelection() : Range{};
}

// Draws the icon that shows the state of the input method, at the right end of the box.
void CtlEdit::DrawInputMode(const FrameContentMsg& content) const {
    constexpr f32 iconSize = 17;
    const f32 bottom = (content.height - iconSize) / 2;
    FrameDrawPart(m_frame, CTL_EDIT_PART_MODE, 0, {content.width - iconSize, bottom, content.width, bottom + iconSize},
                  MARK_LAYER, 0);
}

void CtlEdit::DrawCaret(const u16string& shown, const std::vector<Line>& lines) const {
    const FramePoint corner = ScrollPoint(GetCaretPoint(shown, lines));
    CtlFillRect(m_frame,
                {corner.x, corner.y, corner.x + FrameGetPixelSize(), corner.y + FrameGetFontHeight(m_frame)},
                TEXT_COLOR, FrameCaretLayer);
}

void CtlEdit::Draw(const FrameMsg& msg, const FrameContentMsg& content) {
    const SecretString shown = GetShownText();
    const std::vector<Line> lines = GetLines(shown);
    if (content.layers & 1u << MARK_LAYER) {
        DrawMarksAndSelection(shown, lines);
        if (HasStyle(CTL_EDIT_INPUT_METHODS))
            DrawInputMode(content);
    }
    if (content.layers & 1u << FrameTextLayer)
        DrawText(msg, content, shown, lines);
    if (content.layers & 1u << FrameCaretLayer)
        DrawCaret(shown, lines);
}

// Draws the text line by line, with the selected part highlighted, then the hint and the composition's underline.
void CtlEdit::DrawText(const FrameMsg& msg, const FrameContentMsg& content, const u16string& shown,
                       const std::vector<Line>& lines) const {
    const f32 height = FrameGetFontHeight(m_frame);
    const u32 state = FrameIsEnabledInTree(m_frame) ? 0 : CTL_LABEL_GREY;
    const Range selection = GetVisibleSelection();
    for (const Line& line : lines) {
        const f32 y = GetPoint(shown, lines, line.start).y + m_scroll.y;
        if (y > content.height || y + height < 0)
            continue;
        const auto drawPart = [&](size_t start, size_t end, u32 partState) {
            // The renderer caches strings and their images. Draw each character of a secret separately, so that the
            // cache never contains the whole text.
            const size_t step = HasStyle(CTL_EDIT_SECRET) ? 1 : end - start;
            for (; start < end; start += step)
                CtlSendLabel(msg, CTL_EDIT_LABEL, SecretString(u16string_view(shown).substr(start, step)),
                             {GetPoint(shown, lines, start).x - m_scroll.x, y, UNLIMITED, y + height},
                             FRAME_TEXT_SINGLE_LINE, 0, partState);
        };
        size_t lineEnd = line.start + line.length;
        if (line.length && shown[lineEnd - 1] == u'\n')
            --lineEnd;
        const size_t selectionStart = std::clamp(selection.start, line.start, lineEnd);
        const size_t selectionEnd = std::clamp(selection.end, selectionStart, lineEnd);
        drawPart(line.start, selectionStart, state);
        drawPart(selectionStart, selectionEnd, state | CTL_LABEL_SELECTED);
        drawPart(selectionEnd, lineEnd, state);
    }
    if (shown.empty() && !m_hint.Text().empty())
        CtlSendLabel(msg, CTL_EDIT_LABEL, m_hint.Text(), content.client,
                     FRAME_TEXT_MIDDLE | (IsSingleLine() ? u32(FRAME_TEXT_SINGLE_LINE) : 0), 0, CTL_LABEL_GREY);
    // Underline the composition.
    const FramePoint start = ScrollPoint(GetPoint(shown, lines, m_caret));
    const FramePoint end = ScrollPoint(GetPoint(shown, lines, m_caret + m_composition.size()));
    if (end.x > start.x)
        CtlFillRect(m_frame, {start.x, start.y, end.x, start.y + FrameGetPixelSize()}, TEXT_COLOR, FrameTextLayer);
}

// The tooltip of a masked box while Caps Lock is on: a text control, to which the skin's procedure is added.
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

// Shows or hides the tooltip that warns of Caps Lock. The skin provides its content.
void CtlEdit::UpdateCapsTip() {
    const bool isOn = HasStyle(CTL_EDIT_MASKED) && FrameHasFocus(m_frame) && EvtIsKeyToggled(EvtKeyCapsLock);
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

void CtlEdit::EnableInputMethod(bool enable) const {
    const bool isPlain = !HasStyle(CTL_EDIT_INPUT_METHODS) || HasStyle(CTL_EDIT_MASKED);
    GrDevInputMethod(nullptr, enable, isPlain, 0);
}

// Tells the desktop's input method where to display its list of candidates. The position is in pixels from the top left
// corner of the window.
void CtlEdit::PlaceCandidates(FramePoint caret) const {
    if (!HasStyle(CTL_EDIT_INPUT_METHODS) || !FrameHasFocus(m_frame))
        return;
    const FrameSize screen = FrameGetScreenSize();
    const f32 pixelsPerUnit = f32(EvtGetScreenSize().height) / screen.height;
    const FramePoint position = FrameMapPoint(m_frame, caret, 0);
    const auto toPixels = [pixelsPerUnit](f32 length) { return u32(std::max(length * pixelsPerUnit, 0.0f)); };
    OsInputSetCompositionRect(toPixels(position.x), toPixels(screen.height - position.y - FrameGetFontHeight(m_frame)),
                              toPixels(position.x) + 1, toPixels(screen.height - position.y));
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
