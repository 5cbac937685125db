#include "Engine/Controls/DlgMsg.h"

#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlImg.h"
#include "Engine/Controls/CtlInstance.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Frame/FrInput.h"

#include <algorithm>
#include <ranges>

static HandlePtr<HFrameImageList> s_icons;

void DlgMsgSetIconList(HFrameImageList list) { s_icons.reset(list ? HandleDuplicate(list) : nullptr); }

namespace {

// The buttons from left to right.
constexpr struct { u32 child, style, notification; } BUTTONS[] = {
    {DLG_MSG_YES, DLG_MSG_HAS_YES, DLG_MSG_NOTIFY_YES},
    {DLG_MSG_OK, DLG_MSG_HAS_OK, DLG_MSG_NOTIFY_OK},
    {DLG_MSG_NO, DLG_MSG_HAS_NO, DLG_MSG_NOTIFY_NO},
    {DLG_MSG_CANCEL, DLG_MSG_HAS_CANCEL, DLG_MSG_NOTIFY_CANCEL},
};

class DlgMsg {
public:
    explicit DlgMsg(const FrameMsg& msg) : m_frame(msg.frame), m_style(msg.style) {}

    static void OnClassMessage(const FrameMsg& msg, FrameArg a) {
        if (msg.message == FRAME_MSG_QUERY_BASE)
            *a.Ref<FrameProcQuery>().style |= FRAME_STYLE_WINDOW;
    }

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        switch (msg.message) {
        case FRAME_MSG_CREATE: {
            const auto* encoded = a.Ref<FrameArg>().Ptr<char16_t>();
            m_text = encoded ? encoded : u"";
            break;
        }
        case FRAME_MSG_CREATED:
            CreateChildren();
            TakeFocus();
            break;
        case FRAME_MSG_ACTIVATE:
            if (a)
                TakeFocus();
            break;
        case FRAME_MSG_KEY_DOWN:
            if (!a.Ref<FrameKeyMsg>().repeat && OnKeyDown(a.Ref<FrameKeyMsg>().code))
                return 0;
            break;
        case FRAME_MSG_CHAR: {
            const auto& key = a.Ref<FrameKeyMsg>();
            const bool isPrintable = key.code >= ' ';
            if (isPrintable && !key.repeat)
                m_hasTyped = true;
            break;
        }
        case FRAME_MSG_CHILD_NOTIFY: OnNotify(a.Ref<FrameNotify>()); return 0;
        case FRAME_MSG_CLIENT_SIZE: Arrange(a.Ref<FrameClientSizeMsg>().Size(), PLACE); break;
        case FRAME_MSG_MEASURE:
            *a.Ref<FrameMeasureMsg>().size = Arrange(a.Ref<FrameMeasureMsg>().Available(), MEASURE);
            return 0;
        case DLG_MSG_QUERY_PROCS: return 0;
        case DLG_MSG_IS_CHECKED: {
            const HFrame check = FindChild(DLG_MSG_CHECK);
            return CtlAnswer(b, check && FrameSendMessage(check, CTL_BTN_IS_CHECKED));
        }
        case DLG_MSG_SET_TEXT:
            CreateChildren();
            FrameSendMessage(FindChild(DLG_MSG_TEXT), CTL_TEXT_ML_SET, a);
            return 0;
        case DLG_MSG_SHOW_CHECK:
            FrameSendMessage(GetOrCreateButton(DLG_MSG_CHECK), CTL_BTN_SET_CHECKED, bool(a));
            return 0;
        case DLG_MSG_LABEL_CANCEL: SetLabel(DLG_MSG_CANCEL, a); return 0;
        case DLG_MSG_LABEL_CHECK: SetLabel(DLG_MSG_CHECK, a); return 0;
        case DLG_MSG_LABEL_NO: SetLabel(DLG_MSG_NO, a); return 0;
        case DLG_MSG_LABEL_OK: SetLabel(DLG_MSG_OK, a); return 0;
        case DLG_MSG_LABEL_YES: SetLabel(DLG_MSG_YES, a); return 0;
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    static constexpr f32 GAP = 8, ICON_SIZE = 64, MIN_BUTTON_WIDTH = 100, MAX_TEXT_WIDTH = 400, MAX_TEXT_HEIGHT = 300;
    enum ArrangeMode { MEASURE, PLACE };

    HFrame FindChild(u32 id) const { return FrameGetChild(m_frame, id); }

    // Creates the icon that the style chooses, if any.
    void CreateIcon() {
        constexpr u32 iconCount = 3;
        if (!s_icons)
            return;
        for (u32 cell = 0; cell < iconCount; ++cell) {
            const u32 iconStyle = DLG_MSG_ICON_0 << cell;
            if (m_style & iconStyle) {
                const CtlImageCell icon{s_icons.get(), cell};
                FrameCreate(m_frame, 0, DLG_MSG_ICON, CtlImageListProc, &icon);
                return;
            }
        }
    }

    // Called for FRAME_MSG_CREATED, not FRAME_MSG_CREATE: the skin chooses the procedures, and it isn't ready until
    // then.
    void CreateChildren() {
        if (FindChild(DLG_MSG_TEXT))
            return;
        CreateIcon();
        const CtlContent text{m_style & DLG_MSG_ALIGN_LEFT ? 0 : u32(CTL_TEXT_ML_CENTRE), CtlTextMlProc,
                              m_text.c_str()};
        FrameCreate(m_frame, CTL_VIEW_VERTICAL, DLG_MSG_TEXT, GetProcs().view, &text);
        for (const auto& button : BUTTONS) {
            if (m_style & button.style)
                GetOrCreateButton(button.child);
        }
        if (m_style & DLG_MSG_HAS_CHECK)
            GetOrCreateButton(DLG_MSG_CHECK);
        UpdateLayout();
    }

    DlgMsgProcs GetProcs() const {
        DlgMsgProcs procs{CtlBtnProc, CtlViewProc};
        FrameSendMessage(m_frame, DLG_MSG_QUERY_PROCS, &procs);
        return procs;
    }

    HFrame GetOrCreateButton(u32 child) {
        CreateChildren();
        if (const HFrame button = FindChild(child))
            return button;
        return FrameCreate(m_frame, child == DLG_MSG_CHECK ? CTL_BTN_CHECK : CTL_BTN_BACKGROUND, child,
                           GetProcs().button);
    }

    void SetLabel(u32 child, FrameArg encoded) {
        FrameSendMessage(GetOrCreateButton(child), CTL_BTN_SET_TEXT, encoded);
    }

    void UpdateLayout() {
        FrameInvalidateLayout(m_frame);
        FrameUpdateSize(m_frame);
        Centre();
    }

    // Centres the box in its parent, unless the owner has moved the box. Modal boxes are already centred by the layout.
    void Centre() {
        if (m_style & FRAME_STYLE_MODAL || !(FrameGetAnchors(m_frame) == m_anchors))
            return;
        const FrameSize size = FrameGetDesiredSize(m_frame, {0, 0}), parent = FrameGetGeometry(m_frame).parentSize;
        FrameSetAnchoredRect(m_frame, {(parent.width - size.width) / 2, (parent.height - size.height) / 2}, size, 0);
        m_anchors = FrameGetAnchors(m_frame);
    }

    void OnNotify(const FrameNotify& notify) {
        if (notify.code == FRAME_NOTIFY_SIZE && !FrameIsDestroying(m_frame))
            UpdateLayout();
        if (notify.Is(DLG_MSG_TEXT, CTL_TEXT_ML_NOTIFY_CLICK))
            FrameNotifyParent(m_frame, DLG_MSG_NOTIFY_LINK, notify.a);
        if (notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        for (const auto& button : BUTTONS) {
            if (button.child != notify.childId)
                continue;
            FrameNotifyParent(m_frame, button.notification);
            if (FrameIsValid(m_frame) && !(m_style & DLG_MSG_STAYS))
                FrameDestroy(m_frame);
            return;
        }
    }

    // A box that appears during the game doesn't take the focus. The player can go on walking or typing, and doesn't
    // answer the box by pressing Enter to send a chat message.
    void TakeFocus() const {
        if (m_style & FRAME_STYLE_MODAL || !GetProcs().isGameVisible)
            FrameSetFocus(m_frame);
        else
            FrameRegisterHotkey(m_frame, EvtKeyEscape, FRAME_HOTKEY_ANY);
    }

    // Clicks the first of these buttons that exists. Returns false if there is none. Does nothing if the player hasn't
    // had time to read the text.
    bool ClickFirst(std::initializer_list<u32> children) const {
        if (!FrameWasShownLongEnough(m_frame))
            return true;
        for (u32 child : children) {
            if (const HFrame button = FindChild(child)) {
                FrameSendMessage(button, CTL_BTN_CLICK);
                return true;
            }
        }
        return false;
    }

    bool OnKeyDown(u32 key) const {
        if (key == EvtKeyEnter || key == EvtKeyKeypadEnter)
            return m_hasTyped || ClickFirst({DLG_MSG_YES, DLG_MSG_OK});
        return key == EvtKeyEscape && ClickFirst({DLG_MSG_CANCEL, DLG_MSG_NO, DLG_MSG_OK});
    }

    static void PlaceChild(HFrame child, FramePoint position, FrameSize size, ArrangeMode mode) {
        if (mode == PLACE)
            FrameSetRect(child, position, size);
    }

    // Arranges the buttons at the lower right. Returns their total size, including the gap above them.
    FrameSize ArrangeButtons(f32 availableWidth, ArrangeMode mode) const {
        f32 right = availableWidth, height = 0;
        for (const auto& entry : std::views::reverse(BUTTONS)) {
            const HFrame button = FindChild(entry.child);
            if (!button)
                continue;
            FrameSize size = FrameGetDesiredSize(button, {0, 0});
            size.width = std::max(size.width, MIN_BUTTON_WIDTH);
            right -= size.width;
            PlaceChild(button, {right, 0}, size, mode);
            right -= GAP;
            height = std::max(height, size.height + GAP);
        }
        // The first button has no gap on its left side. Without buttons, the width is negative, and Arrange ignores it.
        return {availableWidth - right - GAP, height};
    }

    // Arranges the check box above `bottom`, if there is one. Returns its size, including the gap above it.
    FrameSize ArrangeCheckBox(f32 bottom, ArrangeMode mode) const {
        const HFrame check = FindChild(DLG_MSG_CHECK);
        if (!check)
            return {};
        const FrameSize size = FrameGetDesiredSize(check, {0, 0});
        PlaceChild(check, {0, bottom}, size, mode);
        return {size.width, size.height + GAP};
    }

    // Arranges the icon, if there is one, at the top left, and the text next to it in the space above `bottom`. Returns
    // the size that they need.
    FrameSize ArrangeIconAndText(FrameSize available, f32 bottom, ArrangeMode mode) const {
        const HFrame icon = FindChild(DLG_MSG_ICON), text = FindChild(DLG_MSG_TEXT);
        FrameSize textSize;
        if (text)
            textSize = FrameGetDesiredSize(text, {MAX_TEXT_WIDTH, 0});
        textSize = {std::min(textSize.width, MAX_TEXT_WIDTH), std::min(textSize.height, MAX_TEXT_HEIGHT)};
        if (icon)
            PlaceChild(icon, {0, available.height - ICON_SIZE}, {ICON_SIZE, ICON_SIZE}, mode);
        const f32 iconHeight = icon ? ICON_SIZE : 0;
        const f32 textLeft = icon ? ICON_SIZE + GAP : 0;
        // The text is displayed at the top of its area. If the text is shorter than the icon, move its area down to
        // centre the text on the icon.
        const f32 topMargin = std::max(iconHeight - textSize.height, 0.0f) / 2;
        const FrameSize textArea{std::max(available.width - textLeft, 0.0f),
                                 std::max(available.height - bottom - topMargin, 0.0f)};
        if (text)
            PlaceChild(text, {textLeft, bottom}, textArea, mode);
        return {textLeft + textSize.width, std::max(textSize.height, iconHeight)};
    }

    // Arranges the buttons at the bottom, the check box above them, and the icon and the text at the top. Returns the
    // size that the box needs. y points up.
    FrameSize Arrange(FrameSize available, ArrangeMode mode) const {
        const FrameSize buttons = ArrangeButtons(available.width, mode);
        const FrameSize checkBox = ArrangeCheckBox(buttons.height, mode);
        const f32 bottom = buttons.height + checkBox.height;
        const FrameSize content = ArrangeIconAndText(available, bottom, mode);
        return {std::max({content.width, buttons.width, checkBox.width}), bottom + content.height};
    }

    HFrame         m_frame;
    u32            m_style;
    std::u16string m_text;
    FrameAnchors   m_anchors;                   // set by Centre; others if the owner has moved the box
    bool           m_hasTyped = false;          // the player is typing, so Enter isn't meant as an answer
};

} // namespace

intptr_t DlgMsgProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return TCtlInstance<DlgMsg>::Proc(msg, a, b); }
