#include "Engine/Controls/DlgMsg.h"

#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlImg.h"
#include "Engine/Controls/CtlInstance.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Frame/FrInput.h"

#include <algorithm>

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
            const auto* coded = a.Ref<FrameArg>().Ptr<char16_t>();
            m_text = coded ? coded : u"";
            break;
        }
        case FRAME_MSG_CREATED:
            MakeChildren();
            TakeKeys();
            break;
        case FRAME_MSG_ACTIVATE:
            if (a)
                TakeKeys();
            break;
        case FRAME_MSG_KEY_DOWN:
            if (!a.Ref<FrameKeyMsg>().repeat && OnKey(a.Ref<FrameKeyMsg>().code))
                return 0;
            break;
        case FRAME_MSG_CHAR: m_isTypedOver |= !a.Ref<FrameKeyMsg>().repeat && a.Ref<FrameKeyMsg>().code >= ' '; break;
        case FRAME_MSG_CHILD_NOTIFY: OnNotify(a.Ref<FrameNotify>()); return 0;
        case FRAME_MSG_CLIENT_SIZE: {
            FrameSize ignored;
            Arrange({0, 0, a.Ref<FrameClientSizeMsg>().width, a.Ref<FrameClientSizeMsg>().height}, true, ignored);
            break;
        }
        case FRAME_MSG_MEASURE:
            Arrange({0, 0, a.Ref<FrameMeasureMsg>().width, a.Ref<FrameMeasureMsg>().height}, false,
                    *a.Ref<FrameMeasureMsg>().size);
            return 0;
        case DLG_MSG_QUERY_PROCS: return 0;
        case DLG_MSG_IS_CHECKED:
            return CtlAnswer(b, Child(DLG_MSG_CHECK) && FrameSendMessage(Child(DLG_MSG_CHECK), CTL_BTN_IS_CHECKED));
        case DLG_MSG_SET_TEXT:
            MakeChildren();
            FrameSendMessage(Child(DLG_MSG_TEXT), CTL_TEXT_ML_SET, a);
            return 0;
        case DLG_MSG_SHOW_CHECK: FrameSendMessage(MakeButton(DLG_MSG_CHECK), CTL_BTN_SET_CHECKED, bool(a)); return 0;
        case DLG_MSG_LABEL_CANCEL: FrameSendMessage(MakeButton(DLG_MSG_CANCEL), CTL_BTN_SET_TEXT, a); return 0;
        case DLG_MSG_LABEL_CHECK: FrameSendMessage(MakeButton(DLG_MSG_CHECK), CTL_BTN_SET_TEXT, a); return 0;
        case DLG_MSG_LABEL_NO: FrameSendMessage(MakeButton(DLG_MSG_NO), CTL_BTN_SET_TEXT, a); return 0;
        case DLG_MSG_LABEL_OK: FrameSendMessage(MakeButton(DLG_MSG_OK), CTL_BTN_SET_TEXT, a); return 0;
        case DLG_MSG_LABEL_YES: FrameSendMessage(MakeButton(DLG_MSG_YES), CTL_BTN_SET_TEXT, a); return 0;
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    static constexpr f32 GAP = 8, ICON = 64, LEAST_BUTTON = 100, WIDEST_TEXT = 400, HIGHEST_TEXT = 300;

    HFrame Child(u32 id) const { return FrameGetChild(m_frame, id); }

    // Later than the frame, as the skin on top of it is asked for the procedures.
    void MakeChildren() {
        if (Child(DLG_MSG_TEXT))
            return;
        for (u32 cell = 0; cell < 3; ++cell) {
            if (m_style & DLG_MSG_ICON_0 << cell && s_icons) {
                const CtlImageCell icon{s_icons.get(), cell};
                FrameCreate(m_frame, 0, DLG_MSG_ICON, CtlImageListProc, &icon);
                break;
            }
        }
        const CtlContent text{m_style & DLG_MSG_ALIGN_LEFT ? 0 : u32(CTL_TEXT_ML_CENTRE), CtlTextMlProc,
                              m_text.c_str()};
        FrameCreate(m_frame, CTL_VIEW_VERTICAL, DLG_MSG_TEXT, GetProcs().view, &text);
        for (const auto& button : BUTTONS) {
            if (m_style & button.style)
                MakeButton(button.child);
        }
        if (m_style & DLG_MSG_HAS_CHECK)
            MakeButton(DLG_MSG_CHECK);
        Changed();
    }

    DlgMsgProcs GetProcs() const {
        DlgMsgProcs procs{CtlBtnProc, CtlViewProc};
        FrameSendMessage(m_frame, DLG_MSG_QUERY_PROCS, &procs);
        return procs;
    }

    HFrame MakeButton(u32 child) {
        MakeChildren();
        if (const HFrame button = Child(child))
            return button;
        return FrameCreate(m_frame, child == DLG_MSG_CHECK ? CTL_BTN_CHECK : CTL_BTN_BACKGROUND, child,
                           GetProcs().button);
    }

    void Changed() {
        FrameInvalidateLayout(m_frame);
        FrameUpdateSize(m_frame);
        Centre();
    }

    // In its parent, until its owner puts it elsewhere. A modal window is centred anyway.
    void Centre() {
        if (m_style & FRAME_STYLE_MODAL || !(FrameGetAnchors(m_frame) == m_anchors))
            return;
        const FrameSize size = FrameGetDesiredSize(m_frame, {0, 0}), parent = FrameGetGeometry(m_frame).parentSize;
        FrameSetAnchoredRect(m_frame, {(parent.width - size.width) / 2, (parent.height - size.height) / 2}, size, 0);
        m_anchors = FrameGetAnchors(m_frame);
    }

    void OnNotify(const FrameNotify& notify) {
        if (notify.code == FRAME_NOTIFY_SIZE && !FrameIsDestroying(m_frame))
            Changed();
        if (notify.childId == DLG_MSG_TEXT && notify.code == CTL_TEXT_ML_NOTIFY_CLICK)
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

    // Who walks or types doesn't stop for a question that stands beside, and the Enter that begins or sends his line is
    // no answer to it.
    void TakeKeys() const {
        if (m_style & FRAME_STYLE_MODAL || !GetProcs().isBesideGame)
            FrameSetFocus(m_frame);
        else
            FrameRegisterHotkey(m_frame, EvtKeyEscape, FRAME_HOTKEY_ANY);
    }

    bool OnKey(u32 key) {
        const auto Click = [this](std::initializer_list<u32> children) {
            if (!FrameWasShownLongEnough(m_frame))
                return true;
            for (u32 child : children) {
                if (!Child(child))
                    continue;
                FrameSendMessage(Child(child), CTL_BTN_CLICK);
                return true;
            }
            return false;
        };
        if (key == EvtKeyEnter || key == EvtKeyKeypadEnter)
            return m_isTypedOver || Click({DLG_MSG_YES, DLG_MSG_OK});
        return key == EvtKeyEscape && Click({DLG_MSG_CANCEL, DLG_MSG_NO, DLG_MSG_OK});
    }

    // The icon beside the text, below them the check box, and the buttons at the lower right.
    void Arrange(FrameRect room, bool places, FrameSize& total) const {
        const auto Place = [places](HFrame frame, FramePoint at, FrameSize size) {
            if (places)
                FrameSetRect(frame, at, size);
        };
        f32 right = room.right, row = 0;
        for (size_t i = std::size(BUTTONS); i-- > 0;) {
            const HFrame button = Child(BUTTONS[i].child);
            if (!button)
                continue;
            FrameSize size = FrameGetDesiredSize(button, {0, 0});
            size.width = std::max(size.width, LEAST_BUTTON);
            right -= size.width;
            Place(button, {right, 0}, size);
            right -= GAP;
            row = std::max(row, size.height + GAP);
        }
        f32 bottom = row, checkWidth = 0;
        if (const HFrame check = Child(DLG_MSG_CHECK)) {
            const FrameSize size = FrameGetDesiredSize(check, {0, 0});
            Place(check, {0, bottom}, size);
            bottom += size.height + GAP;
            checkWidth = size.width;
        }
        const HFrame icon = Child(DLG_MSG_ICON), text = Child(DLG_MSG_TEXT);
        const f32 left = icon ? ICON + GAP : 0;
        FrameSize wanted = text ? FrameGetDesiredSize(text, {WIDEST_TEXT, 0}) : FrameSize{};
        wanted = {std::min(wanted.width, WIDEST_TEXT), std::min(wanted.height, HIGHEST_TEXT)};
        if (icon)
            Place(icon, {0, room.top - ICON}, {ICON, ICON});
        // A short text is level with the icon's middle.
        const f32 above = icon ? std::max(ICON - wanted.height, 0.0f) / 2 : 0;
        if (text)
            Place(text, {left, bottom}, {std::max(room.right - left, 0.0f), std::max(room.top - bottom - above, 0.0f)});
        total = {std::max({left + wanted.width, room.right - right - GAP, checkWidth}),
                 bottom + std::max(wanted.height, icon ? ICON : 0)};
    }

    HFrame         m_frame;
    u32            m_style;
    std::u16string m_text;
    FrameAnchors   m_anchors;                   // the last ones that were not the owner's
    bool m_isTypedOver = false;    // he was writing a line when it came, and Enter would only end that
};

} // namespace

intptr_t DlgMsgProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return TCtlInstance<DlgMsg>::Proc(msg, a, b); }
