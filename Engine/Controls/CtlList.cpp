/*
 * Implements a selectable line of text, a scrolling list of strings with values, and a string
 * comparison that understands numbers. Both controls pass each message to their captions first,
 * because a message can bring a new string, and then handle it themselves. Input changes the state
 * and invalidates the frame, and the drawing happens later in FRAME_MSG_CONTENT_BUILT. Labels are
 * drawn by way of messages that the controls also answer themselves. Notifying the parent can
 * change or destroy the control, so the code finishes its own changes first and checks the frame
 * before it notifies again.
 */
#include "Engine/Controls/CtlList.h"

#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlCaption.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlInstance.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Frame/FrInput.h"

#include <algorithm>
#include <cmath>

using std::u16string;

namespace {

constexpr u32 HIGHLIGHT_LAYER = 5;              // below the text

// The item doesn't select itself. A press only notifies the parent, and the highlight changes when
// CTL_ITEM_SELECTED or CTL_ITEM_DESELECTED arrives, so the parent alone decides which item is
// selected.
class CtlTextSelectable {
public:
    explicit CtlTextSelectable(const FrameMsg& msg)
        : m_frame(msg.frame), m_isCentred(msg.style & CTL_SELECTABLE_CENTRE) {}

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        if (m_caption.OnMessage(msg, a))
            UpdateContent();
        switch (msg.message) {
        case FRAME_MSG_CREATE: m_caption.Set(m_frame, a.Ref<FrameArg>().Ptr<char16_t>()); break;
        case FRAME_MSG_ENABLE:
        case FRAME_MSG_MOUSE_OVER: FrameInvalidate(m_frame); break;
        case FRAME_MSG_FONT: UpdateContent(); break;
        case FRAME_MSG_MOUSE_DOWN:
            if (a.Ref<FrameMouseMsg>().button == EvtButtonLeft)
                OnPress(a.Ref<FrameMouseMsg>().doubleClick);
            break;
        case FRAME_MSG_MEASURE:
            *a.Ref<FrameMeasureMsg>().size = {CtlTextWidth(m_frame, m_caption.Text()), FrameGetFontHeight(m_frame)};
            return 0;
        case FRAME_MSG_CONTENT_BUILT: Draw(msg, a.Ref<FrameContentMsg>()); break;
        case CTL_ITEM_DESELECTED:
        case CTL_ITEM_SELECTED:
            m_isSelected = msg.message == CTL_ITEM_SELECTED;
            FrameInvalidate(m_frame);
            return 0;
        case CTL_SELECTABLE_GET_TEXT: CtlAnswerText(a, m_caption.Text()); return 0;
        case CTL_SELECTABLE_LABEL:
        case CTL_SELECTABLE_LABEL_CENTRED: CtlDrawLabel(msg, a.Ref<FrameDrawMsg>()); return 0;
        // Draws no background by default. The message is answered here so that it doesn't reach
        // FrameDefaultProc.
        case CTL_SELECTABLE_BACKGROUND: return 0;
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    void UpdateContent() {
        FrameInvalidate(m_frame);
        FrameUpdateSize(m_frame);
    }

    void OnPress(bool isDoubleClick) {
        FrameNotifyParent(m_frame, CTL_ITEM_NOTIFY_CLICK);
        // The parent may destroy the frame while it handles the click. CtlObject keeps this object
        // until the call returns, so m_frame can still be read, but the frame must be checked
        // before the second notification.
        if (isDoubleClick && FrameIsValid(m_frame))
            FrameNotifyParent(m_frame, CTL_SELECTABLE_NOTIFY_DOUBLE_CLICK);
    }

    void Draw(const FrameMsg& msg, const FrameContentMsg& content) const {
        // Sent whichever layers are being built, so a handler has to check content.layers itself.
        // Only the label below is limited to the text layer.
        FrameSendMessage(m_frame, CTL_SELECTABLE_BACKGROUND, &content, m_isSelected);
        if (!(content.layers & 1u << FrameTextLayer))
            return;
        const u32 state =
            (m_isSelected ? CTL_LABEL_SELECTED : 0) | (FrameIsEnabledInTree(m_frame) ? 0 : CTL_LABEL_GREY);
        const u32 alignment = FRAME_TEXT_SINGLE_LINE | (m_isCentred ? u32(FRAME_TEXT_CENTRE) : 0);
        CtlSendLabel(msg, m_isCentred ? CTL_SELECTABLE_LABEL_CENTRED : CTL_SELECTABLE_LABEL, m_caption.Text(),
                     content.client, alignment, 0, state);
    }

    HFrame     m_frame;
    bool       m_isCentred;
    bool       m_isSelected = false;
    CtlCaption m_caption;
};

// m_selected and m_hovered are indices into m_entries, or -1 for none, so they must be corrected
// whenever entries are inserted or removed. Points and rectangles have y = 0 at the bottom,
// whereas m_scroll counts down from the top of the first entry.
class CtlList {
public:
    explicit CtlList(const FrameMsg& msg) : m_frame(msg.frame) {}

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        // Check the number of entries each time: a new string can change the size of the list, and the owner may add
        // entries when it is notified of that.
        for (size_t i = 0; i < m_entries.size(); ++i) {
            if (m_entries[i].text.OnMessage(msg, a))
                UpdateContent();
        }
        switch (msg.message) {
        case FRAME_MSG_ENABLE: FrameInvalidate(m_frame); break;
        case FRAME_MSG_FONT: UpdateContent(); break;
        case FRAME_MSG_MOUSE_OVER:
            // A zero argument means that the mouse has left the list.
            if (!a)
                SetHovered(-1);
            break;
        case FRAME_MSG_MOUSE_MOVE: SetHovered(FindEntryAt(a.Ref<FrameMouseMsg>().Point())); break;
        case FRAME_MSG_MOUSE_DOWN:
            if (a.Ref<FrameMouseMsg>().button == EvtButtonLeft)
                Choose(FindEntryAt(a.Ref<FrameMouseMsg>().Point()));
            break;
        // For this message, the button field holds the signed wheel movement.
        case FRAME_MSG_MOUSE_WHEEL: OnWheel(s32(a.Ref<FrameMouseMsg>().button)); return 0;
        case FRAME_MSG_KEY_DOWN:
            if (OnKeyDown(a.Ref<FrameKeyMsg>().code))
                return 0;
            break;
        case FRAME_MSG_CHAR: SelectByLetter(char16_t(a.Ref<FrameKeyMsg>().code)); return 0;
        case FRAME_MSG_CLIENT_SIZE:
            m_size = a.Ref<FrameClientSizeMsg>().Size();
            // Limits the old position again, since a higher list can't scroll as far.
            ScrollTo(m_scroll);
            break;
        case FRAME_MSG_MEASURE: *a.Ref<FrameMeasureMsg>().size = Measure(); return 0;
        case FRAME_MSG_CONTENT_BUILT: Draw(msg, a.Ref<FrameContentMsg>()); break;
        case CTL_LIST_CLEAR:
            m_entries.clear();
            m_selected = m_hovered = -1;
            UpdateContent();
            return 0;
        case CTL_LIST_ADD: Add(a.Ref<CtlListEntry>()); return 0;
        case CTL_LIST_REMOVE: Remove(FindEntry(intptr_t(a.Word()))); return 0;
        case CTL_LIST_GET_SELECTED: return CtlAnswer(b, m_selected < 0 ? -1 : m_entries[size_t(m_selected)].value);
        case CTL_LIST_SELECT:
            // A value that isn't in the list clears the selection. The index is set here and not
            // through Select, which would notify the owner.
            m_selected = FindEntry(intptr_t(a.Word()));
            ShowSelected();
            return 0;
        case CTL_LIST_CHOOSE_AT: Choose(FindEntryAt(a.Ref<FramePoint>())); return 0;
        case CTL_LIST_LABEL:
        case CTL_LIST_LABEL_GREY:
        case CTL_LIST_LABEL_SELECTED: CtlDrawLabel(msg, a.Ref<FrameDrawMsg>()); return 0;
        // Leaves the metrics as they are, so that the defaults from GetMetrics apply.
        case CTL_LIST_QUERY_METRICS: return 0;
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    struct Entry {
        bool       isDisabled;
        intptr_t   value;
        CtlCaption text;
    };

    CtlListMetrics GetMetrics() const {
        // With a font height of 12, entries are 14 high unless the message changes that. The
        // metrics are queried at each use, so a change of font takes effect without a cached value
        // to refresh.
        CtlListMetrics metrics{FrameGetFontHeight(m_frame) + 2, 2, 2};
        FrameSendMessage(m_frame, CTL_LIST_QUERY_METRICS, &metrics);
        return metrics;
    }
    s32 Count() const { return s32(m_entries.size()); }
    s32 FindEntry(intptr_t value) const {
        // If several entries share a value, the first one is found.
        const auto entry = std::ranges::find(m_entries, value, &Entry::value);
        return entry == m_entries.end() ? -1 : s32(entry - m_entries.begin());
    }
    s32 FindEntryAt(FramePoint point) const {
        // For example, with a height of 100, entries 20 high and no scrolling, y = 70 gives (100 -
        // 70) / 20 = 1.5, so entry 1. Scrolled by 20, the same point gives 2.5, so entry 2.
        const f32 row = std::floor((m_size.height - point.y + m_scroll) / GetMetrics().entryHeight);
        const bool isInside = point.x >= 0 && point.x < m_size.width && point.y >= 0 && point.y < m_size.height;
        return isInside && row < f32(Count()) ? s32(row) : -1;
    }

    void UpdateContent() {
        FrameInvalidate(m_frame);
        FrameUpdateSize(m_frame);
        // The number of entries or their height may have changed, so the scroll position must be
        // brought back into range.
        ScrollTo(m_scroll);
    }

    void Add(const CtlListEntry& entry) {
        // A negative position, or one beyond the end, appends the entry.
        const size_t index = entry.position < 0 ? m_entries.size() : std::min(size_t(entry.position), m_entries.size());
        // The counter isn't reset when entries are removed or the list is cleared, so a new
        // caption doesn't take over the number of an earlier one.
        m_entries.insert(m_entries.begin() + std::ptrdiff_t(index),
                         {bool(entry.flags & CTL_LIST_ENTRY_DISABLED), entry.value, CtlCaption(m_nextTextNumber++)});
        // Keeps the same entry selected: if entry 2 is selected and one is inserted at 1, the
        // selection becomes 3. With no selection, -1 is below any index and stays.
        if (m_selected >= s32(index))
            ++m_selected;
        m_entries[index].text.Set(m_frame, entry.text);
        UpdateContent();
    }

    void Remove(s32 index) {
        if (index < 0)
            return;
        m_entries.erase(m_entries.begin() + index);
        m_hovered = -1;
        // Removing the selected entry leaves none selected, and the owner isn't notified. If entry
        // 3 is selected and entry 1 is removed, the selection becomes 2.
        if (m_selected == index)
            m_selected = -1;
        else if (m_selected > index)
            --m_selected;
        UpdateContent();
    }

    void SetHovered(s32 index) {
        // Mouse moves within one entry end here and cause no redraw.
        if (index == m_hovered)
            return;
        m_hovered = index;
        FrameInvalidateLayers(m_frame, 1u << HIGHLIGHT_LAYER);
    }

    // Selects an entry without confirming it, for example when the player presses an arrow key. A click or Enter calls
    // Choose, which also confirms the entry.
    void Select(s32 index) {
        // Apart from the index that is already selected, `index` must be that of an existing
        // entry, because its value is read below. The notification comes last, since the owner may
        // change the list or destroy the frame in response.
        if (index == m_selected)
            return;
        m_selected = index;
        ShowSelected();
        FrameNotifyParent(m_frame, CTL_LIST_NOTIFY_SELECTED, m_entries[size_t(index)].value);
    }
    void Choose(s32 index) {
        if (index < 0 || m_entries[size_t(index)].isDisabled)
            return;
        // Read before Select, whose notification lets the owner remove entries, after which the
        // index could mean another entry or none.
        const intptr_t value = m_entries[size_t(index)].value;
        Select(index);
        if (FrameIsValid(m_frame))
            FrameNotifyParent(m_frame, CTL_LIST_NOTIFY_CHOSEN, value);
    }

    // Returns false if the list ignores the key.
    bool OnKeyDown(u32 key) {
        // A page is one entry less than fits, so that one stays in sight: a height of 100 with
        // entries 20 high gives 4. It is at least 1, so the keys also move in a very low list.
        const s32 page = std::max(s32(m_size.height / GetMetrics().entryHeight) - 1, 1);
        struct { s32 start, direction; } search;        // for an enabled entry
        switch (key) {
        case EvtKeyUp: search = {m_selected - 1, -1}; break;
        case EvtKeyDown: search = {m_selected + 1, 1}; break;
        case EvtKeyPageUp: search = {m_selected - page, -1}; break;
        case EvtKeyPageDown: search = {m_selected + page, 1}; break;
        case EvtKeyHome: search = {0, 1}; break;
        case EvtKeyEnd: search = {Count() - 1, -1}; break;
        case EvtKeyEnter:
        case EvtKeyKeypadEnter: Choose(m_selected); return true;
        default: return false;
        }
        // The inner max keeps the upper limit at 0 for an empty list, as std::clamp requires
        // limits in order. The loop then skips disabled entries in the direction of the key. If it
        // runs off the list, the selection stays, but the key still counts as handled.
        s32 index = std::clamp(search.start, 0, std::max(Count() - 1, 0));
        while (index >= 0 && index < Count() && m_entries[size_t(index)].isDisabled)
            index += search.direction;
        if (index >= 0 && index < Count())
            Select(index);
        return true;
    }

    // Selects the next entry that begins with the letter. The search wraps around at the end.
    void SelectByLetter(char16_t letter) {
        // With 5 entries and entry 3 selected, the order is 4, 0, 1, 2, 3, so the current entry
        // comes last. With no selection, the search starts at 0. An empty list never reaches the
        // modulo.
        for (s32 i = 1; i <= Count(); ++i) {
            const s32 index = (m_selected + i) % Count();
            const Entry& entry = m_entries[size_t(index)];
            if (!entry.isDisabled && !entry.text.Text().empty() &&
                StrCharToLowerW(entry.text.Text()[0]) == StrCharToLowerW(letter)) {
                Select(index);
                return;
            }
        }
    }

    void OnWheel(s32 delta) {
        constexpr f32 notch = 120;
        // A movement of 120 scrolls by one entry, and a positive one scrolls towards the top.
        ScrollTo(m_scroll - f32(delta) / notch * GetMetrics().entryHeight);
    }

    void ScrollTo(f32 scroll) {
        // Ten entries of 20 in a list 120 high can scroll by 80. If all entries fit, the limit is
        // 0.
        const f32 maxScroll = std::max(f32(Count()) * GetMetrics().entryHeight - m_size.height, 0.0f);
        m_scroll = std::clamp(scroll, 0.0f, maxScroll);
        // The mouse wheel scrolls the surrounding view, unless this list has something to scroll.
        constexpr f32 tolerance = 0.5f;
        const u32 wheel = maxScroll > tolerance ? u32(FRAME_MOUSE_WHEEL) : 0;
        FrameSetMouseFlags(m_frame, wheel, FRAME_MOUSE_WHEEL);
        FrameInvalidate(m_frame);
    }

    // Scrolls as little as needed to make the selected entry completely visible.
    void ShowSelected() {
        FrameInvalidate(m_frame);
        if (m_selected < 0)
            return;
        const f32 height = GetMetrics().entryHeight, top = f32(m_selected) * height, bottom = top + height;
        // The entry is completely visible at all scroll positions between these two. If the list isn't high enough for
        // an entry, minScroll exceeds `top`, and the lower edge of the entry is shown.
        const f32 minScroll = std::max(bottom - m_size.height, 0.0f);
        const f32 maxScroll = std::max(top, minScroll);
        // For entry 6 with a height of 20 in a list 100 high, the limits are 40 and 120. A scroll
        // position of 0 becomes 40, and one of 60 stays.
        ScrollTo(std::clamp(m_scroll, minScroll, maxScroll));
        ScrollView(top, bottom);
    }

    // If the list is the content of a view, it has its full height, and the view has to scroll instead. `top` and
    // `bottom` are the edges of the part that must become visible, measured from the top of the list.
    void ScrollView(f32 top, f32 bottom) const {
        // The view is the parent of the list's parent.
        const HFrame clip = FrameGetParent(m_frame), view = clip ? FrameGetParent(clip) : 0;
        if (!view || !FrameHasProc(view, CtlViewProc))
            return;
        const CtlViewScroll scroll = CtlViewGetVertScroll(view);
        // Rounding the top down and the bottom up keeps a fraction of the entry from being cut
        // off. With a page of 100 at position 50, a bottom edge of 180 moves the view to 80.
        if (f32(scroll.position) > top)
            CtlViewSetVertScrollPos(view, s32(top));
        else if (f32(scroll.position + scroll.page) < bottom)
            CtlViewSetVertScrollPos(view, s32(std::ceil(bottom)) - scroll.page);
    }

    // Asks for the full height of all entries, without regard to scrolling. Disabled entries count
    // towards the width too.
    FrameSize Measure() const {
        const CtlListMetrics metrics = GetMetrics();
        f32 textWidth = 0;
        for (const Entry& entry : m_entries)
            textWidth = std::max(textWidth, CtlTextWidth(m_frame, entry.text.Text()));
        return {textWidth + metrics.leftMargin + metrics.rightMargin, f32(Count()) * metrics.entryHeight};
    }

    void Draw(const FrameMsg& msg, const FrameContentMsg& content) const {
        const CtlListMetrics metrics = GetMetrics();
        for (s32 i = 0; i < Count(); ++i) {
            // The inverse of FindEntryAt, so both must change together: in a list 100 high without
            // scrolling, entry 1 of height 20 covers 60 to 80.
            const f32 top = content.height + m_scroll - f32(i) * metrics.entryHeight;
            const FrameRect row{metrics.leftMargin, top - metrics.entryHeight, content.width - metrics.rightMargin,
                                top};
            // Entries that are only partly inside are drawn as well. A list narrower than its
            // margins draws none.
            const bool isVisible = row.bottom <= content.height && row.top >= 0 && row.right >= row.left;
            if (isVisible)
                DrawEntry(msg, content.layers, i, row);
        }
    }

    void DrawEntry(const FrameMsg& msg, u32 layers, s32 index, const FrameRect& row) const {
        const Entry& entry = m_entries[size_t(index)];
        const bool isSelected = index == m_selected;
        // The mouse doesn't highlight a disabled entry, but one selected through CTL_LIST_SELECT
        // is highlighted, with its label still grey.
        const bool isHighlighted = isSelected || (index == m_hovered && !entry.isDisabled);
        if (layers & 1u << HIGHLIGHT_LAYER && isHighlighted)
            FrameDrawPart(m_frame, CTL_LIST_PART_HIGHLIGHT, isSelected, row, HIGHLIGHT_LAYER, 0);
        if (!(layers & 1u << FrameTextLayer))
            return;
        constexpr u32 alignment = FRAME_TEXT_MIDDLE | FRAME_TEXT_SINGLE_LINE;
        if (entry.isDisabled)
            CtlSendLabel(msg, CTL_LIST_LABEL_GREY, entry.text.Text(), row, alignment, 0, CTL_LABEL_GREY);
        else
            CtlSendLabel(msg, isSelected ? CTL_LIST_LABEL_SELECTED : CTL_LIST_LABEL, entry.text.Text(), row, alignment);
    }

    HFrame             m_frame;
    std::vector<Entry> m_entries;
    u32                m_nextTextNumber = 0;
    s32                m_selected = -1, m_hovered = -1;
    f32                m_scroll = 0;
    // The client size from the last FRAME_MSG_CLIENT_SIZE, which can be smaller than what Measure
    // asked for.
    FrameSize          m_size;
};

bool IsDigit(char16_t c) { return c >= u'0' && c <= u'9'; }

// Both functions return the value at the start of the text, and advance `text` past it.
u64 TakeNumber(const char16_t*& text) {
    // Leading zeros don't matter: "007" gives 7.
    u64 number = 0;
    for (; IsDigit(*text); ++text)
        number = number * 10 + u64(*text - u'0');
    return number;
}
u64 TakeLowerCaseLetter(const char16_t*& text) {
    const char16_t letter = *text;
    ++text;
    return StrCharToLowerW(letter);
}

} // namespace

// Numbers within the strings are compared by their value, so "a2" comes before "a10".
s32 CtlTextSelectableCompareNumeric(const char16_t* a, const char16_t* b) {
    while (*a && *b) {
        // Numbers are taken whole only if both strings have a digit here. Otherwise one character
        // of each is compared by its lower-case code, so a digit can also be compared with a
        // letter. Both pointers advance in each pass, which ends the loop.
        const bool areNumbers = IsDigit(*a) && IsDigit(*b);
        const u64 valueA = areNumbers ? TakeNumber(a) : TakeLowerCaseLetter(a);
        const u64 valueB = areNumbers ? TakeNumber(b) : TakeLowerCaseLetter(b);
        if (valueA != valueB)
            return valueA > valueB ? 1 : -1;
    }
    // One string has ended without a difference, so the longer one comes after it. A result of 0
    // doesn't mean identical strings: "x07" and "X7" compare as equal.
    if (*a)
        return 1;
    return *b ? -1 : 0;
}

intptr_t CtlTextSelectableProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return TCtlInstance<CtlTextSelectable>::Proc(msg, a, b);
}
intptr_t CtlListProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return TCtlInstance<CtlList>::Proc(msg, a, b); }
