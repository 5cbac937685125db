/*
 * Keeps an ordered list of child frames, stacks them from top to bottom, and in a second variant
 * lets one of them be selected by click, key or message. The functions at the end pack their
 * arguments into messages for the list frame, and OnMessage turns these into work on m_items,
 * whose order drives layout, measuring and searching. Removing an item by id destroys its frame,
 * and the notification of that takes it out of the vector. The selecting class looks at each
 * message first and passes on what it doesn't finish; it must see the destruction of the selected
 * item before the base erases it.
 */
#include "Engine/Controls/CtlFrameList.h"

#include "Engine/Controls/CtlInstance.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Frame/FrInput.h"

#include <algorithm>
#include <utility>

namespace {

class CtlFrameList {
public:
    explicit CtlFrameList(const FrameMsg& msg) : m_frame(msg.frame) {}

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        switch (msg.message) {
        case FRAME_MSG_CHILD_NOTIFY: return OnNotify(a.Ref<FrameNotify>());
        // Leaves the switch instead of returning, so the default procedure gets the new size too.
        case FRAME_MSG_CLIENT_SIZE: Layout(a.Ref<FrameClientSizeMsg>().Size()); break;
        case FRAME_MSG_MEASURE:
            *a.Ref<FrameMeasureMsg>().size = Measure(a.Ref<FrameMeasureMsg>().Available());
            return 0;
        case CTL_FRAME_LIST_CLEAR: Clear(); return 0;
        case CTL_FRAME_LIST_ADD: return CtlAnswer(b, Add(a.Ref<CtlFrameListItem>()));
        // An unknown id is ignored here, while the commands that use GetItem assert that the item
        // exists.
        case CTL_FRAME_LIST_REMOVE:
            if (const HFrame item = FindItem(a.U32()))
                FrameDestroy(item);
            return 0;
        case CTL_FRAME_LIST_GET_ADJACENT: return CtlAnswer(b, GetAdjacent(a.Ref<CtlFrameListAdjacent>(), false));
        case CTL_FRAME_LIST_GET_ADJACENT_SHOWN: return CtlAnswer(b, GetAdjacent(a.Ref<CtlFrameListAdjacent>(), true));
        case CTL_FRAME_LIST_GET_ITEM: return CtlAnswer(b, FindItem(a.U32()));
        case CTL_FRAME_LIST_GET_RECT: {
            const auto& query = a.Ref<CtlFrameListRect>();
            // Turns position and size into two corners: an item at (0, 60) of size 200 x 20 gives
            // {0, 60, 200, 80}.
            const FrameGeometry item = FrameGetGeometry(GetItem(query.id));
            *query.rect = {item.position.x, item.position.y, item.position.x + item.size.width,
                           item.position.y + item.size.height};
            return 0;
        }
        case CTL_FRAME_LIST_IS_EMPTY: return CtlAnswer(b, m_items.empty());
        case CTL_FRAME_LIST_IS_SHOWN: return CtlAnswer(b, FrameIsShown(GetItem(a.U32())));
        case CTL_FRAME_LIST_MOVE: {
            const auto& move = a.Ref<CtlFrameListMove>();
            Move(GetItem(move.id), move.position);
            return 0;
        }
        case CTL_FRAME_LIST_SORT: Sort(); return 0;
        case CTL_FRAME_LIST_RESORT: Resort(GetItem(a.U32())); return 0;
        case CTL_FRAME_LIST_SET_LAYOUT: m_layout = CtlToFunction<CtlFrameListLayout>(a); UpdateLayout(); return 0;
        case CTL_FRAME_LIST_SET_MEASURE: m_measure = CtlToFunction<CtlFrameListMeasure>(a); UpdateLayout(); return 0;
        // Existing items are sorted at once. A null function keeps the present order, and later
        // items are appended.
        case CTL_FRAME_LIST_SET_SORT: m_compare = CtlToFunction<CtlFrameListCompare>(a); Sort(); return 0;
        case CTL_FRAME_LIST_SHOW: {
            const auto& show = a.Ref<CtlFrameListShow>();
            FrameShow(GetItem(show.id), show.shown);
            UpdateLayout();
            return 0;
        }
        }
        return FrameDefaultProc(msg, a, b);
    }

protected:
    // Returns the first or last item, or the one next to `reference`. Returns 0 if there is none.
    HFrame FindAdjacent(CtlAdjacent mode, HFrame reference, bool onlyShown) const {
        // A copy, because searching backwards is done by reversing the list and searching
        // forwards. With A, B, C and CTL_PREVIOUS from B, the copy is C, B, A and the item after B
        // is A.
        std::vector<HFrame> items = m_items;
        if (mode == CTL_PREVIOUS || mode == CTL_LAST)
            std::ranges::reverse(items);
        // The search begins at the first item, or after the reference.
        auto found = items.begin();
        if (mode == CTL_NEXT || mode == CTL_PREVIOUS) {
            // The reference itself may be hidden, since only the items after it are filtered. If
            // it isn't in the list, the search starts at the end and the result is 0.
            found = std::ranges::find(items, reference);
            if (found != items.end())
                ++found;
        }
        found = std::find_if(found, items.end(), [onlyShown](HFrame item) { return !onlyShown || FrameIsShown(item); });
        return found == items.end() ? 0 : *found;
    }

    HFrame m_frame;
    std::vector<HFrame> m_items;

private:
    HFrame FindItem(u32 id) const {
        const auto item = std::ranges::find_if(m_items, [id](HFrame frame) { return FrameGetChildId(frame) == id; });
        return item == m_items.end() ? 0 : *item;
    }
    HFrame GetItem(u32 id) const {
        const HFrame item = FindItem(id);
        ASSERT(item);
        return item;
    }

    void UpdateLayout() { CtlUpdateLayout(m_frame); }

    // Codes from FRAME_NOTIFY_USER on are passed to the owner with the item's frame and id, and
    // the owner's answer goes back to the item.
    intptr_t OnNotify(const FrameNotify& notify) {
        const auto item = std::ranges::find(m_items, notify.frame);
        if (notify.code == FRAME_NOTIFY_DESTROYING && item != m_items.end()) {
            m_items.erase(item);
            UpdateLayout();
        } else if (notify.code == FRAME_NOTIFY_SIZE) {
            UpdateLayout();
        } else if (notify.code >= FRAME_NOTIFY_USER) {
            const CtlItemNotify itemNotify{notify.frame, notify.childId, notify.code, notify.a, notify.b};
            return FrameNotifyParent(m_frame, CTL_FRAME_LIST_NOTIFY_ITEM, &itemNotify);
        }
        return 0;
    }

    void Clear() {
        // Empties m_items before destroying anything. The destruction notifications then find no
        // item to erase, so the vector being walked stays intact and the layout is updated once at
        // the end.
        for (HFrame item : std::exchange(m_items, {}))
            FrameDestroy(item);
        UpdateLayout();
    }

    HFrame Add(const CtlFrameListItem& item) {
        const HFrame frame = FrameCreate(m_frame, item.style, item.id, item.procedure, item.param);
        // A frame that isn't valid after its creation is kept out of the list, but its handle is
        // still returned for the caller to check.
        if (FrameIsValid(frame))
            Insert(frame);
        return frame;
    }

    // Inserts the item after those that are equal to it, or at the end if there is no sort function.
    void Insert(HFrame item) {
        // m_compare(x, y) tells whether x belongs after y. Adding a 2 to 1, 2, 3 gives true for 1
        // and 2 and false for 3, so the new item lands between 2 and 3. The binary search needs a
        // list that is already in this order.
        const auto isBefore = [this, item](HFrame other) { return !m_compare || !m_compare(other, item); };
        const auto position = std::ranges::partition_point(m_items, isBefore);
        m_items.insert(position, item);
        UpdateLayout();
    }

    void Sort() {
        // The arguments are swapped because stable_sort asks whether a comes before b, which holds
        // when b belongs after a. Equal items keep their order, so m_compare must return false for
        // them.
        if (m_compare)
            std::ranges::stable_sort(m_items, [this](HFrame a, HFrame b) { return m_compare(b, a); });
        UpdateLayout();
    }

    void Resort(HFrame item) {
        if (!m_compare)
            return;
        // The item must be out of the list before Insert searches it: its changed sort value could
        // break the order that the binary search relies on.
        std::erase(m_items, item);
        Insert(item);
    }

    void Move(HFrame item, s32 position) {
        std::erase(m_items, item);
        // The position counts in the list without the item: moving A to 1 in A, B, C gives B, A,
        // C. Negative positions and those past the end both mean the end.
        const size_t index = position < 0 ? m_items.size() : std::min(size_t(position), m_items.size());
        m_items.insert(m_items.begin() + std::ptrdiff_t(index), item);
        UpdateLayout();
    }

    // Returns the item with the id `query.reference`. If several items have that id, returns `*query.frame` if that is
    // one of them, and otherwise the first one.
    HFrame FindReference(const CtlFrameListAdjacent& query) const {
        // The caller's frame is input as well as output. Passing back the last result lets a walk
        // continue through items that share an id, where the id alone would lead back to the first
        // of them.
        const HFrame item = query.frame ? *query.frame : 0;
        const bool isInList = std::ranges::find(m_items, item) != m_items.end();
        return isInList && FrameGetChildId(item) == query.reference ? item : FindItem(query.reference);
    }

    // Finds the item next to the reference, and writes it to `query.frame` and its id to `query.id`.
    bool GetAdjacent(const CtlFrameListAdjacent& query, bool onlyShown) const {
        // CTL_FIRST and CTL_LAST ignore the reference. If nothing is found, the caller's variables
        // keep their values.
        const HFrame item = FindAdjacent(query.mode, FindReference(query), onlyShown);
        if (item && query.frame)
            *query.frame = item;
        if (item && query.id)
            *query.id = FrameGetChildId(item);
        return item != 0;
    }

    void Layout(FrameSize size) {
        // A layout function replaces the stacking below completely, including the skipping of
        // hidden items.
        if (m_layout) {
            m_layout(m_frame, size);
            return;
        }
        // Items are placed from the highest y downwards. With a height of 100 and items 20 and 30
        // high, the first is placed at y 80 and the second at 50. Items that don't fit get
        // negative positions.
        f32 top = size.height;
        // Use a copy: items may be added or removed while they are measured.
        for (HFrame item : std::vector(m_items)) {
            // The copy may still hold frames that were destroyed while an earlier item was
            // measured.
            if (!FrameIsValid(item) || !FrameIsShown(item))
                continue;
            const f32 height = FrameGetDesiredSize(item, {size.width, 0}).height;
            top -= height;
            FrameSetRect(item, {0, top}, {size.width, height});
        }
    }

    // The built-in size is the widest shown item by the sum of the heights: 100 x 20 and 150 x 30
    // give 150 x 50. It must count the same items as Layout, or the list would get too much or too
    // little room.
    FrameSize Measure(FrameSize available) const {
        if (m_measure)
            return m_measure(m_frame, available);
        FrameSize total;
        for (HFrame item : m_items) {
            if (!FrameIsShown(item))
                continue;
            const FrameSize size = FrameGetDesiredSize(item, {available.width, 0});
            total = {std::max(total.width, size.width), total.height + size.height};
        }
        return total;
    }

    // Null means that items stay in the order in which they were added or moved.
    CtlFrameListCompare m_compare = nullptr;
    CtlFrameListLayout  m_layout = nullptr;
    CtlFrameListMeasure m_measure = nullptr;
};

// Adds a selection of at most one item. m_selected is 0 or the selected item, and is set to 0
// before handlers hear of a deselection, so that they can query the list or select something else.
class CtlFrameListSelect : public CtlFrameList {
public:
    explicit CtlFrameListSelect(const FrameMsg& msg) : CtlFrameList(msg), m_style(msg.style) {}

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        switch (msg.message) {
        case FRAME_MSG_CHILD_NOTIFY: {
            const auto& notify = a.Ref<FrameNotify>();
            // A click ends here and isn't forwarded to the owner, who learns of it through the
            // selection notifications.
            if (notify.code == CTL_ITEM_NOTIFY_CLICK) {
                Select(notify.frame);
                return 0;
            }
            // While the list itself is being destroyed, no other item is selected and the owner
            // isn't notified.
            if (notify.code == FRAME_NOTIFY_DESTROYING && notify.frame == m_selected && !FrameIsDestroying(m_frame))
                OnSelectedDestroyed();
            break;
        }
        case FRAME_MSG_KEY_DOWN:
            if (OnKeyDown(a.Ref<FrameKeyMsg>().code))
                return 0;
            break;
        // The owner gets no deselection notification for a cleared list.
        case CTL_FRAME_LIST_CLEAR:
            m_selected = 0;                     // so that its destruction doesn't select another item
            break;
        case CTL_FRAME_LIST_ADD: {
            // Must be read before the base adds the item. A list that has been emptied counts as
            // new, so its next item is selected again.
            const bool isFirst = m_items.empty();
            const HFrame item = HFrame(CtlFrameList::OnMessage(msg, a, b));
            if (isFirst && m_style & CTL_FRAME_LIST_SELECT_FIRST && FrameIsValid(item))
                Select(item);
            return item;
        }
        case CTL_FRAME_LIST_CLEAR_SELECTION: Deselect(); return 0;
        case CTL_FRAME_LIST_GET_SELECTION:
            // Without b, the caller just asks whether there is a selection. The id is left
            // unwritten if there is none.
            if (b && m_selected)
                b.Ref<u32>() = FrameGetChildId(m_selected);
            return m_selected != 0;
        case CTL_FRAME_LIST_SELECT: {
            const HFrame item = CtlFrameListGetItem(m_frame, a.U32());
            ASSERT(item && FrameIsShown(item));
            Select(item);
            return 0;
        }
        }
        return CtlFrameList::OnMessage(msg, a, b);
    }

private:
    void Deselect() {
        // Clearing m_selected first makes a nested call from a message handler return at once, so
        // the deselection is reported once.
        const HFrame deselected = std::exchange(m_selected, 0);
        if (!deselected)
            return;
        // Read before the item gets its message, as its handler might destroy it.
        const u32 id = FrameGetChildId(deselected);
        FrameSendMessage(deselected, CTL_ITEM_DESELECTED);
        FrameNotifyParent(m_frame, CTL_FRAME_LIST_NOTIFY_DESELECTED, id);
    }

    // Message handlers may select another item: the owner when it is notified of the deselection, or `item` when it
    // gets CTL_ITEM_SELECTED. The other item then stays selected.
    void Select(HFrame item) {
        if (item == m_selected)
            return;
        Deselect();
        // Checked after Deselect, whose handlers may have selected another item or destroyed this
        // one.
        if (m_selected || std::ranges::find(m_items, item) == m_items.end())
            return;
        m_selected = item;
        CtlViewFollow(item);
        FrameSendMessage(item, CTL_ITEM_SELECTED);
        if (m_selected == item)
            FrameNotifyParent(m_frame, CTL_FRAME_LIST_NOTIFY_SELECTED, FrameGetChildId(item));
    }

    // Like FindAdjacent, but skips hidden items, and titles between the items, which ignore the mouse.
    HFrame FindSelectable(CtlAdjacent mode, HFrame reference) const {
        // After the first hit, the search must go on inwards from that end. If a title comes
        // first, CTL_FIRST finds it, and CTL_NEXT then leads to the item below it; repeating
        // CTL_FIRST would find the title forever.
        const CtlAdjacent direction = mode == CTL_FIRST || mode == CTL_NEXT ? CTL_NEXT : CTL_PREVIOUS;
        HFrame item = FindAdjacent(mode, reference, true);
        while (item && !FrameSetMouseFlags(item, 0, 0))
            item = FindAdjacent(direction, item, true);
        return item;
    }

    // Called before the item is removed from the list.
    void OnSelectedDestroyed() {
        const HFrame destroyed = std::exchange(m_selected, 0);
        HFrame next = 0;
        if (m_style & CTL_FRAME_LIST_SELECT_NEXT) {
            // The search needs the destroyed item's place in the list, so it comes before the
            // notification and before the base erases the item. In A, B, C, losing B selects C,
            // and losing C selects B.
            next = FindSelectable(CTL_NEXT, destroyed);
            if (!next)
                next = FindSelectable(CTL_PREVIOUS, destroyed);
        }
        FrameNotifyParent(m_frame, CTL_FRAME_LIST_NOTIFY_DESELECTED, FrameGetChildId(destroyed));
        if (next)
            Select(next);
    }

    // Without a selection, Down starts at the first item and Up at the last. The four keys count
    // as handled even if there is nothing to move to, so at the end of the list the selection
    // stays.
    bool OnKeyDown(u32 key) {
        CtlAdjacent mode;
        switch (key) {
        case EvtKeyDown: mode = m_selected ? CTL_NEXT : CTL_FIRST; break;
        case EvtKeyUp: mode = m_selected ? CTL_PREVIOUS : CTL_LAST; break;
        case EvtKeyHome: mode = CTL_FIRST; break;
        case EvtKeyEnd: mode = CTL_LAST; break;
        default: return false;
        }
        if (const HFrame item = FindSelectable(mode, m_selected))
            Select(item);
        return true;
    }

    // The style from the list's creation.
    u32    m_style;
    HFrame m_selected = 0;
};

// The query and the variables it points to live with the caller, and are filled in before
// FrameSendMessage returns.
bool GetAdjacent(HFrame list, u32 message, CtlAdjacent mode, u32 reference, HFrame* frame, u32* id) {
    const CtlFrameListAdjacent query{mode, reference, frame, id};
    return FrameSendMessage(list, message, &query);
}

} // namespace

intptr_t CtlFrameListProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return TCtlInstance<CtlFrameList>::Proc(msg, a, b);
}
intptr_t CtlFrameListSelectProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return TCtlInstance<CtlFrameListSelect>::Proc(msg, a, b);
}

HFrame CtlFrameListAddItem(HFrame list, u32 style, u32 id, FrameProc procedure, FrameArg param) {
    const CtlFrameListItem item{style, id, procedure, param};
    return HFrame(FrameSendMessage(list, CTL_FRAME_LIST_ADD, &item));
}
// To walk the list, start with CTL_FIRST and then pass the received id and frame back with
// CTL_NEXT until this returns false. Either pointer may be null.
bool CtlFrameListGetAdjacentItem(HFrame list, CtlAdjacent mode, u32 reference, HFrame* frame, u32* id) {
    return GetAdjacent(list, CTL_FRAME_LIST_GET_ADJACENT, mode, reference, frame, id);
}
bool CtlFrameListGetAdjacentVisible(HFrame list, CtlAdjacent mode, u32 reference, HFrame* frame, u32* id) {
    return GetAdjacent(list, CTL_FRAME_LIST_GET_ADJACENT_SHOWN, mode, reference, frame, id);
}
HFrame CtlFrameListGetItem(HFrame list, u32 id) { return HFrame(FrameSendMessage(list, CTL_FRAME_LIST_GET_ITEM, id)); }
// The item must exist.
FrameRect CtlFrameListGetItemRect(HFrame list, u32 id) {
    FrameRect rect;
    const CtlFrameListRect query{id, &rect};
    FrameSendMessage(list, CTL_FRAME_LIST_GET_RECT, &query);
    return rect;
}
bool CtlFrameListIsEmpty(HFrame list) { return FrameSendMessage(list, CTL_FRAME_LIST_IS_EMPTY); }
void CtlFrameListMoveItem(HFrame list, u32 id, s32 position) {
    const CtlFrameListMove move{id, position};
    FrameSendMessage(list, CTL_FRAME_LIST_MOVE, &move);
}
void CtlFrameListResortItem(HFrame list, u32 id) { FrameSendMessage(list, CTL_FRAME_LIST_RESORT, id); }
void CtlFrameListSetSortFunc(HFrame list, CtlFrameListCompare compare) {
    FrameSendMessage(list, CTL_FRAME_LIST_SET_SORT, CtlFromFunction(compare));
}
void CtlFrameListClearSelection(HFrame list) { FrameSendMessage(list, CTL_FRAME_LIST_CLEAR_SELECTION); }
// The id goes in the second argument, and may be null to test for a selection.
bool CtlFrameListGetSelection(HFrame list, u32* id) {
    return FrameSendMessage(list, CTL_FRAME_LIST_GET_SELECTION, {}, id);
}
// The item must exist and be shown. Selecting the selected item again does nothing and notifies
// nobody.
void CtlFrameListSelectItem(HFrame list, u32 id) { FrameSendMessage(list, CTL_FRAME_LIST_SELECT, id); }
