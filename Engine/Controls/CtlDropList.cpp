#include "Engine/Controls/CtlDropList.h"

#include "Engine/Controls/CtlCaption.h"
#include "Engine/Controls/CtlInstance.h"
#include "Engine/Controls/CtlList.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Frame/FrInput.h"

#include <algorithm>

namespace {

constexpr u32 POPUP = 0;                        // child id, by which skins find the pop-up

class CtlDropList {
public:
    explicit CtlDropList(const FrameMsg& msg) : m_frame(msg.frame) {}

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        switch (msg.message) {
        case FRAME_MSG_CREATE: FrameSetDoubleClicks(m_frame, FRAME_DOUBLE_CLICKS_IGNORE); break;
        case FRAME_MSG_LANGUAGE: RequestTexts(); break;
        case FRAME_MSG_TEXT:
            for (Item& item : m_items) {
                if (item.text.OnMessage(msg, a)) {
                    Sort();
                    break;                      // no other item has this text
                }
            }
            break;
        case FRAME_MSG_ENABLE:
        case FRAME_MSG_MOUSE_OVER: FrameInvalidate(m_frame); break;
        case FRAME_MSG_FONT: UpdateContent(); break;
        case FRAME_MSG_MOUSE_DOWN:
            m_pressedAt = a.Ref<FrameMouseMsg>().Point();
            if (a.Ref<FrameMouseMsg>().button == EvtButtonLeft)
                OnPress();
            break;
        case FRAME_MSG_MOUSE_UP:
            if (a.Ref<FrameMouseMsg>().button == EvtButtonLeft)
                OnRelease(a.Ref<FrameMouseMsg>().Point());
            break;
        case FRAME_MSG_MEASURE: *a.Ref<FrameMeasureMsg>().size = Measure(); return 0;
        case FRAME_MSG_CONTENT_BUILT: DrawSelected(msg, a.Ref<FrameContentMsg>()); break;
        case FRAME_MSG_CHILD_NOTIFY: OnPopupNotify(a.Ref<FrameNotify>()); return 0;
        case CTL_DROP_LIST_ADD: return CtlAnswer(b, Add(a.Ref<CtlDropListItem>(), false));
        case CTL_DROP_LIST_ADD_DISABLED: return CtlAnswer(b, Add(a.Ref<CtlDropListItem>(), true));
        case CTL_DROP_LIST_CLEAR:
            Close();
            m_items.clear();
            m_selected = -1;
            UpdateContent();
            return 0;
        case CTL_DROP_LIST_CLOSE:
            // The owner can send this when it is notified that the list is about to open. The list then stays closed.
            m_mayOpen = false;
            Close();
            return 0;
        case CTL_DROP_LIST_GET_COUNT: return CtlAnswer(b, intptr_t(m_items.size()));
        case CTL_DROP_LIST_GET_SELECTED: return CtlAnswer(b, m_selected);
        case CTL_DROP_LIST_GET_TEXT:
            CtlAnswerText(a.Ref<CtlDropListText>().text, GetItem(a.Ref<CtlDropListText>().index).text.Text());
            return 0;
        case CTL_DROP_LIST_GET_VALUE: {
            auto& query = a.Ref<CtlDropListValue>();
            const s32 index = query.index < 0 ? m_selected : query.index;
            query.value = index < 0 ? 0 : GetItem(index).value;
            return CtlAnswer(b, query.value);
        }
        case CTL_DROP_LIST_OPEN: Open(); return 0;
        case CTL_DROP_LIST_SET_WIDTH: m_width = a.Ref<f32>(); return 0;
        case CTL_DROP_LIST_SELECT:
            ASSERT(a.S32() < s32(m_items.size()));
            m_selected = std::max(a.S32(), -1);
            FrameInvalidate(m_frame);
            return 0;
        case CTL_DROP_LIST_SET_SORT: m_compare = CtlToFunction<CtlDropListCompare>(a); Sort(); return 0;
        case CTL_DROP_LIST_SET_VALUE: {
            const auto& item = a.Ref<CtlDropListValue>();
            GetItem(item.index).value = item.value;
            return 0;
        }
        case CTL_DROP_LIST_LABEL: CtlDrawLabel(msg, a.Ref<FrameDrawMsg>()); return 0;
        case CTL_DROP_LIST_QUERY_METRICS: return 0;
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    struct Item {
        CtlCaption text;
        intptr_t   value;
        bool       isDisabled;
        u32        id;                          // unique in this list; also the value of the entry in the pop-up
    };

    Item& GetItem(s32 index) {
        ASSERT(index >= 0 && size_t(index) < m_items.size());
        return m_items[size_t(index)];
    }

    // Requests the items' strings in the current language. A string may arrive immediately, which sorts the items, so
    // this loops over a copy of them. FRAME_MSG_TEXT contains the key of the item, so each string still reaches the
    // original.
    void RequestTexts() {
        for (Item& item : std::vector(m_items))
            item.text.Refresh(m_frame);
    }

    void DrawSelected(const FrameMsg& msg, const FrameContentMsg& content) const {
        const bool isTextLayerBuilt = content.layers & 1u << FrameTextLayer;
        if (!isTextLayerBuilt || m_selected < 0)
            return;
        CtlSendLabel(msg, CTL_DROP_LIST_LABEL, m_items[size_t(m_selected)].text.Text(), content.client,
                     FRAME_TEXT_MIDDLE | FRAME_TEXT_SINGLE_LINE, 0, FrameIsEnabledInTree(m_frame) ? 0 : CTL_LABEL_GREY);
    }

    void UpdateContent() {
        FrameInvalidate(m_frame);
        FrameUpdateSize(m_frame);
    }

    s32 GetIndex(u32 id) const { return s32(std::ranges::find(m_items, id, &Item::id) - m_items.begin()); }

    s32 Add(const CtlDropListItem& item, bool isDisabled) {
        const u32 id = m_nextId++;
        m_items.push_back({CtlCaption(id), item.value, isDisabled, id});
        m_items.back().text.Set(m_frame, item.text);
        Sort();
        return GetIndex(id);
    }

    void Sort() {
        const u32 selectedId = m_selected < 0 ? ~0u : m_items[size_t(m_selected)].id;
        if (m_compare)
            std::ranges::stable_sort(m_items, [this](const Item& a, const Item& b) {
                return m_compare(b.text.Text().c_str(), b.value, a.text.Text().c_str(), a.value);
            });
        m_selected = m_selected < 0 ? -1 : GetIndex(selectedId);
        UpdateContent();
    }

    CtlDropListMetrics GetMetrics() const {
        CtlDropListMetrics metrics{.arrowWidth = 16,
                                   .entryHeight = FrameGetFontHeight(m_frame) + 2,
                                   .list = CtlListProc,
                                   .view = CtlViewProc,
                                   .maxRows = 10};
        FrameSendMessage(m_frame, CTL_DROP_LIST_QUERY_METRICS, &metrics);
        return metrics;
    }

    FrameSize Measure() const {
        FrameSize size{0, FrameGetFontHeight(m_frame)};
        for (const Item& item : m_items)
            size.width = std::max(size.width, CtlTextWidth(m_frame, item.text.Text()));
        return size;
    }

    // Opens or closes the list. The owner is notified before the list opens. It can then fill the list, open it itself,
    // or send CLOSE to prevent this click from opening it.
    void OnPress() {
        if (m_popup) {
            Close();
            return;
        }
        m_mayOpen = true;
        FrameNotifyParent(m_frame, CTL_DROP_LIST_NOTIFY_OPENING);
        if (FrameIsValid(m_frame) && m_mayOpen)
            Open();
    }

    // The player can also press the mouse button on the control, and release it over an item. The list may be longer
    // than the pop-up, so only its visible part is considered.
    void OnRelease(FramePoint point) {
        constexpr f32 minDistance = 8;              // a click at the control's edge may slip to the first item
        const HFrame list = m_popup ? CtlViewGetContent(m_popup) : 0;
        if (!list || Vec2LengthSq(point - m_pressedAt) < minDistance * minDistance ||
            !FrameGetVisibleRect(list).Contains(FrameMapPoint(m_frame, point, 0)))
            return;
        const FramePoint listPoint = FrameMapPoint(m_frame, point, list);
        FrameSendMessage(list, CTL_LIST_CHOOSE_AT, &listPoint);
    }

    void Open() {
        if (m_popup || m_items.empty())
            return;
        const CtlDropListMetrics metrics = GetMetrics();
        const CtlContent content{0, metrics.list};
        m_popup = FrameCreate(m_frame, FRAME_STYLE_POPUP | FRAME_STYLE_WINDOW | CTL_VIEW_VERTICAL, POPUP, metrics.view,
                              &content);
        if (metrics.border)
            FrameAddProc(m_popup, metrics.border);
        for (size_t i = 0; i < m_items.size(); ++i) {
            const Item& item = m_items[i];
            const CtlListEntry entry{.flags = item.isDisabled ? u32(CTL_LIST_ENTRY_DISABLED) : 0,
                                     .value = item.id,
                                     .position = -1,
                                     .text = item.text.Encoded().c_str()};
            FrameSendMessage(m_popup, CTL_LIST_ADD, &entry);
        }
        if (m_selected >= 0)
            FrameSendMessage(m_popup, CTL_LIST_SELECT, m_items[size_t(m_selected)].id);
        CaptureKeys(CtlViewGetContent(m_popup));
        PlacePopup(metrics);
        FrameInvalidate(m_frame);
    }

    // The open list gets all keys although it doesn't have the focus, so the player can navigate and search it. While
    // it is open, only function keys and mouse buttons still trigger the game's commands.
    static void CaptureKeys(HFrame list) {
        constexpr u32 flags = FRAME_HOTKEY_FIRST | FRAME_HOTKEY_REPEAT;
        for (u32 key = EvtKeyBackspace; key < EvtKeyExtraButton; ++key) {
            if (key >= EvtKeyF1 && key <= EvtKeyF12)
                continue;
            FrameRegisterHotkey(list, key, flags);
            FrameRegisterHotkey(list, key, flags | FRAME_HOTKEY_SHIFT);
        }
        FrameCaptureKeys(list, flags);
    }

    // Places the pop-up below the control, or above it if there isn't enough space. It is wide enough for all items.
    void PlacePopup(const CtlDropListMetrics& metrics) {
        const FrameRect popupInsets = FrameGetInsets(m_popup), insets = FrameGetInsets(m_frame);
        const FrameSize controlSize = FrameGetGeometry(m_frame).size;
        const f32 rows = f32(std::min<size_t>(m_items.size(), metrics.maxRows));
        const f32 barWidth = m_items.size() > metrics.maxRows ? metrics.arrowWidth : 0;
        const f32 neededWidth = FrameGetDesiredSize(m_popup, {}).width + barWidth;
        const FrameSize size{std::max(m_width > 0 ? m_width : controlSize.width, neededWidth),
                             rows * metrics.entryHeight + popupInsets.bottom + popupInsets.top};
        // Positions of the pop-up's lower left corner. They are relative to the control's client area, which begins
        // inside its border, so the control's own corner is at (-insets.left, -insets.bottom). y points up.
        const FramePoint below{-insets.left, -insets.bottom - size.height};
        const FramePoint above{-insets.left, controlSize.height - insets.bottom};
        constexpr HFrame screen = 0;
        const bool isBelowScreen = FrameMapPoint(m_frame, below, screen).y < 0;
        FrameSetRect(m_popup, isBelowScreen ? above : below, size);
    }

    void Close() {
        if (m_popup)
            FrameDestroy(m_popup);
    }

    void OnPopupNotify(const FrameNotify& notify) {
        if (notify.frame != m_popup)
            return;
        if (notify.code == FRAME_NOTIFY_DESTROYING) {
            m_popup = 0;
            if (!FrameIsDestroying(m_frame))
                FrameInvalidate(m_frame);
        } else if (notify.code == CTL_LIST_NOTIFY_CHOSEN) {
            m_selected = GetIndex(notify.a.U32());
            Close();
            FrameInvalidate(m_frame);
            FrameNotifyParent(m_frame, CTL_DROP_LIST_NOTIFY_CHOSEN, m_selected);
        }
    }

    HFrame             m_frame;
    HFrame             m_popup = 0;
    std::vector<Item>  m_items;
    u32                m_nextId = 0;
    bool               m_mayOpen = true;        // false: the owner has sent CLOSE to keep the list closed
    s32                m_selected = -1;
    f32                m_width = 0;             // of the pop-up; 0: the control's
    FramePoint         m_pressedAt;
    CtlDropListCompare m_compare = nullptr;
};

s32 AddItem(HFrame list, u32 message, const char16_t* text, intptr_t value) {
    const CtlDropListItem item{text, value};
    return s32(FrameSendMessage(list, message, &item));
}

} // namespace

intptr_t CtlDropListProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return TCtlInstance<CtlDropList>::Proc(msg, a, b);
}

s32 CtlDropListAddItem(HFrame list, const char16_t* text, intptr_t value) {
    return AddItem(list, CTL_DROP_LIST_ADD, text, value);
}
s32 CtlDropListAddDisabledItem(HFrame list, const char16_t* text, intptr_t value) {
    return AddItem(list, CTL_DROP_LIST_ADD_DISABLED, text, value);
}
void CtlDropListGetItemText(HFrame list, s32 index, TArray<char16_t>& text) {
    const CtlDropListText query{index, &text};
    FrameSendMessage(list, CTL_DROP_LIST_GET_TEXT, &query);
}
intptr_t CtlDropListGetValue(HFrame list, s32 index) {
    CtlDropListValue query{index, 0};
    return FrameSendMessage(list, CTL_DROP_LIST_GET_VALUE, &query);
}
s32 CtlDropListSelectValue(HFrame list, intptr_t value) {
    s32 index = s32(FrameSendMessage(list, CTL_DROP_LIST_GET_COUNT)) - 1;
    while (index >= 0 && CtlDropListGetValue(list, index) != value)
        --index;
    FrameSendMessage(list, CTL_DROP_LIST_SELECT, index);
    return index;
}
