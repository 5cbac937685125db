#pragma once
#include "Engine/Controls/CtlInstance.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrInput.h"

// A window or page is an object that exists as long as its frame.
//
//     class CDoor : public CUiPage {
//     public:
//         void OnCreate(FrameArg) override;                            // creates the children
//         void Paint();
//         void Open(u32 angle);
//         static constexpr UiMessage<CDoor> MESSAGES[] = {             // the messages that it handles
//             {DOOR_MSG_OPEN, &CDoor::Open}, UI_MSG_DAWN, {UI_MSG_DUSK, &CDoor::Paint},
//         };
//     };
//     intptr_t DoorProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CDoor>(msg, a, b); }
//
// All handlers run before the frame's default handling.

// An entry in a window's list of messages. These are messages that are sent to the window, and broadcast ones such as
// game events. The frame is automatically registered for broadcast messages after OnCreate. An entry without a handler
// uses that of the next entry.
//
// A handler takes the arguments that it needs: none, `a` as a number or FrameArg, both arguments, or the message number
// before them, to handle several messages in a switch. If it returns a value, the message is consumed. Otherwise, the
// message is passed on to the base procedures. A window that is based on another procedure should therefore return a
// value for message numbers that have a different meaning there.
template <typename T>
struct UiMessage {
    constexpr UiMessage(u32 message) : message(message) {}
    constexpr UiMessage(u32 message, intptr_t (T::*handler)(FrameArg a, FrameArg b))
        : message(message), resultHandler(handler) {}
    constexpr UiMessage(u32 message, void (T::*handler)(u32 message, FrameArg a, FrameArg b))
        : message(message), anyMessageHandler(handler) {}
    constexpr UiMessage(u32 message, void (T::*handler)(FrameArg a, FrameArg b))
        : message(message), bothArgsHandler(handler) {}
    constexpr UiMessage(u32 message, void (T::*handler)(FrameArg a)) : message(message), argHandler(handler) {}
    constexpr UiMessage(u32 message, void (T::*handler)(u32 a)) : message(message), numberHandler(handler) {}
    constexpr UiMessage(u32 message, void (T::*handler)()) : message(message), plainHandler(handler) {}

    constexpr bool HasHandler() const {
        return resultHandler || anyMessageHandler || bothArgsHandler || argHandler || numberHandler || plainHandler;
    }
    constexpr bool IsBroadcast() const {
        return message >= FRAME_MSG_GAME_EVENT || (message >= FRAME_MSG_PRE_DRAW && message < FRAME_MSG_USER);
    }
    void Call(T& object, u32 receivedMessage, FrameArg a, FrameArg b) const {
        if (anyMessageHandler)
            (object.*anyMessageHandler)(receivedMessage, a, b);
        else if (bothArgsHandler)
            (object.*bothArgsHandler)(a, b);
        else if (argHandler)
            (object.*argHandler)(a);
        else if (numberHandler)
            (object.*numberHandler)(a.U32());
        else
            (object.*plainHandler)();
    }

    u32 message;
    intptr_t (T::*resultHandler)(FrameArg, FrameArg) = nullptr;
    void (T::*anyMessageHandler)(u32, FrameArg, FrameArg) = nullptr;
    void (T::*bothArgsHandler)(FrameArg, FrameArg) = nullptr;
    void (T::*argHandler)(FrameArg) = nullptr;
    void (T::*numberHandler)(u32) = nullptr;
    void (T::*plainHandler)() = nullptr;
};

class CUiCtl {
public:
    HFrame frame = 0;

    virtual void OnCreate(FrameArg param) {}
    virtual void OnDestroy() {}
    virtual void OnShow(bool shown) {}
    virtual void OnEnable(bool enabled) {}
    virtual void OnQueryClose(u32& refuse) {}
    virtual void OnChildNotify(const FrameNotify&) {}
    // FRAME_MSG_NOTIFY_SELF: a notification that this frame sends. A non-zero answer stops it.
    virtual void OnNotifyPreRoute(const FrameNotify&, intptr_t& answer) {}

    virtual void OnMeasure(const FrameMeasureMsg&) {}
    virtual void OnLayout(const FramePlacedMsg&) {}               // FRAME_MSG_PLACED
    virtual void OnLayoutChildren(const FrameClientSizeMsg&) {}   // FRAME_MSG_CLIENT_SIZE
    virtual void OnGetInsets(FrameRect& insets) {}
    virtual void OnContentBuilt(const FrameContentMsg&) {}
    virtual void OnDrawPart(const FrameDrawPartMsg&) {}           // a part of a control, or sent by FrameDrawPart
    virtual void OnCustomRender(const FrameSelfDrawMsg&) {}       // FRAME_MSG_SELF_DRAW, with FRAME_STYLE_VIEW

    virtual void OnMouseDown(const FrameMouseMsg&) {}             // other buttons than the left: FrameSetMouseFlags
    virtual void OnMouseUp(const FrameMouseMsg&) {}
    virtual void OnMouseMove(const FrameMouseMsg&) {}
    virtual void OnMouseOver(bool over) {}
    virtual void OnKeyDown(const FrameKeyMsg&) {}                 // with the focus, or after FrameRegisterHotkey
    // Despite its name, this handles FRAME_MSG_CHAR: a typed character. The frame only gets it while it has the focus,
    // or after FrameCaptureKeys.
    virtual void OnHotkey(const FrameKeyMsg&) {}
    virtual void OnTimer(const FrameTimerMsg&) {}                 // once, after FrameSetTimer
    virtual void OnTextReady(const FrameTextMsg&) {}              // after FrameTextSetKeyed

    virtual void OnKeyMapChanged() {}
    virtual void OnLanguageChanged(const FrameLanguageMsg&) {}

    // These require that the frame is registered for the message, with CUiPage::RegisterMessages or
    // FrameRegisterMessage:
    virtual void OnFrameUpdate(const FramePreDrawMsg&) {}         // FRAME_MSG_PRE_DRAW, before each frame is drawn
    virtual void OnTimeTick(const FrameTickMsg&) {}               // FRAME_MSG_TICK
    virtual void OnRender(f32 seconds) {}                         // FRAME_MSG_DRAW
    virtual void OnEvent(const FrameAppEventMsg&) {}              // FRAME_MSG_APP_EVENT, answers from servers

    // Calls the handler for a message of the frame, if there is one.
    void HandleMessage(const FrameMsg& msg, FrameArg a, FrameArg b);

protected:
    ~CUiCtl() = default;
};

// Returns the entry with the handler for the message, or null if the message isn't in the list.
template <typename T, size_t Count>
const UiMessage<T>* UiFindMessageHandler(const UiMessage<T> (&entries)[Count], u32 message) {
    for (const UiMessage<T>* entry = entries; entry != entries + Count; ++entry) {
        if (entry->message != message)
            continue;
        while (!entry->HasHandler())
            ++entry;                              // it uses the handler of the next entry
        return entry;
    }
    return nullptr;
}

// Returns the entry with the handler for the message, or null if the class has no list with this message.
template <typename T>
auto UiFindMessageHandler(u32 message) {
    if constexpr (requires { T::MESSAGES; })
        return UiFindMessageHandler(T::MESSAGES, message);
    else
        return static_cast<const UiMessage<T>*>(nullptr);
}

// Registers the frame for the broadcast messages that the class handles.
template <typename T>
void UiRegisterHandledMessages(HFrame frame) {
    if constexpr (!std::is_same_v<decltype(&T::OnKeyMapChanged), decltype(&CUiCtl::OnKeyMapChanged)>)
        FrameRegisterMessage(frame, FRAME_MSG_KEY_MAP);
    if constexpr (!std::is_same_v<decltype(&T::OnLanguageChanged), decltype(&CUiCtl::OnLanguageChanged)>)
        FrameRegisterMessage(frame, FRAME_MSG_LANGUAGE);
    if constexpr (requires { T::MESSAGES; })
        for (const auto& entry : T::MESSAGES)
            if (entry.IsBroadcast())
                FrameRegisterMessage(frame, entry.message);
}

// Passes a message of the frame to the handler of its object. A handler in MESSAGES that returns a result replaces the
// default procedure. All other handlers, including the virtual functions, run before the default procedure.
template <typename T>
intptr_t UiHandleFrameMessage(CtlObject<T>& state, const FrameMsg& msg, FrameArg a, FrameArg b) {
    const auto* entry = UiFindMessageHandler<T>(msg.message);
    if (entry && entry->resultHandler)
        return (state.object.*entry->resultHandler)(a, b);
    if (entry)
        entry->Call(state.object, msg.message, a, b);
    else
        state.object.HandleMessage(msg, a, b);
    if (state.isDestroyed && msg.message != FRAME_MSG_DESTROY)
        return 0;                                 // the handler has destroyed the frame
    if (msg.message == FRAME_MSG_CREATE)
        UiRegisterHandledMessages<T>(msg.frame);
    return FrameDefaultProc(msg, a, b);
}

// The procedure of a window that is an object of class T. The object is created with the frame, and gets its messages.
template <typename T>
intptr_t UiCtlInstance(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CREATE) {
        CtlObject<T>::Make(msg);
        CtlObject<T>::Get(msg).object.frame = msg.frame;
    }
    if (!msg.instance || !*msg.instance)
        return 0;                                 // a message to the procedure itself, such as FRAME_MSG_QUERY_BASE
    return CtlObject<T>::Call(msg, [&](CtlObject<T>& state) { return UiHandleFrameMessage(state, msg, a, b); });
}

// Like UiCtlInstance, for a window that is based on another procedure. `style` is added to the frame's style.
template <typename T>
intptr_t UiCtlInstanceOn(FrameProc base, const FrameMsg& msg, FrameArg a, FrameArg b, u32 style = 0) {
    if (msg.message != FRAME_MSG_QUERY_BASE)
        return UiCtlInstance<T>(msg, a, b);
    a.Ref<FrameProcQuery>().baseProc = base;
    *a.Ref<FrameProcQuery>().style |= style;
    return 0;
}
