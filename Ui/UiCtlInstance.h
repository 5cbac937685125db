#pragma once
#include "Engine/Controls/CtlInstance.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrInput.h"

// Windows and pages are objects that exist as long as their frame.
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

// An entry in a window's list of messages: its own messages, and broadcast ones such as game events. The frame
// registers for those automatically after OnCreate. A message without a handler uses that of the next entry.
//
// A handler takes the arguments that it needs: none, `a` as a number or FrameArg, both arguments, or the message number
// before them, to handle several messages in a switch. If it returns a value, the message is consumed. Otherwise, the
// message is passed on to the base procedures. A window that is based on another procedure should therefore return a
// value for message numbers that have a different meaning there.
template <typename T>
struct UiMessage {
    constexpr UiMessage(u32 message) : message(message) {}
    constexpr UiMessage(u32 message, intptr_t (T::*f)(FrameArg a, FrameArg b)) : message(message), answers(f) {}
    constexpr UiMessage(u32 message, void (T::*f)(u32, FrameArg, FrameArg)) : message(message), takesAll(f) {}
    constexpr UiMessage(u32 message, void (T::*f)(FrameArg a, FrameArg b)) : message(message), takesBoth(f) {}
    constexpr UiMessage(u32 message, void (T::*f)(FrameArg a)) : message(message), takes(f) {}
    constexpr UiMessage(u32 message, void (T::*f)(u32 a)) : message(message), takesNumber(f) {}
    constexpr UiMessage(u32 message, void (T::*f)()) : message(message), runs(f) {}

    constexpr bool HasHandler() const { return answers || takesAll || takesBoth || takes || takesNumber || runs; }
    constexpr bool IsBroadcast() const {
        return message >= FRAME_MSG_GAME_EVENT || (message >= FRAME_MSG_PRE_DRAW && message < FRAME_MSG_USER);
    }
    void Call(T& object, u32 heard, FrameArg a, FrameArg b) const {
        if (takesAll)
            (object.*takesAll)(heard, a, b);
        else if (takesBoth)
            (object.*takesBoth)(a, b);
        else if (takes)
            (object.*takes)(a);
        else if (takesNumber)
            (object.*takesNumber)(a.U32());
        else
            (object.*runs)();
    }

    u32 message;
    intptr_t (T::*answers)(FrameArg, FrameArg) = nullptr;
    void (T::*takesAll)(u32, FrameArg, FrameArg) = nullptr;
    void (T::*takesBoth)(FrameArg, FrameArg) = nullptr;
    void (T::*takes)(FrameArg) = nullptr;
    void (T::*takesNumber)(u32) = nullptr;
    void (T::*runs)() = nullptr;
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
    virtual void OnNotifyPreRoute(const FrameNotify&, intptr_t& answer) {}        // non-zero stops the notification

    virtual void OnMeasure(const FrameMeasureMsg&) {}
    virtual void OnLayout(const FramePlacedMsg&) {}
    virtual void OnLayoutChildren(const FrameClientSizeMsg&) {}
    virtual void OnGetInsets(FrameRect& insets) {}
    virtual void OnContentBuilt(const FrameContentMsg&) {}
    virtual void OnDrawPart(const FrameDrawPartMsg&) {}           // for a control in the chain, or by FrameDrawPart
    virtual void OnCustomRender(const FrameSelfDrawMsg&) {}       // with FRAME_STYLE_VIEW

    virtual void OnMouseDown(const FrameMouseMsg&) {}             // other buttons than the left: FrameSetMouseFlags
    virtual void OnMouseUp(const FrameMouseMsg&) {}
    virtual void OnMouseMove(const FrameMouseMsg&) {}
    virtual void OnMouseOver(bool over) {}
    virtual void OnKeyDown(const FrameKeyMsg&) {}                 // with the focus, or after FrameRegisterHotkey
    virtual void OnHotkey(const FrameKeyMsg&) {}                  // a character; focus or FrameCaptureKeys
    virtual void OnTimer(const FrameTimerMsg&) {}                 // after FrameSetTimer, once
    virtual void OnTextReady(const FrameTextMsg&) {}              // after FrameTextSetKeyed

    virtual void OnKeyMapChanged() {}
    virtual void OnLanguageChanged(const FrameLanguageMsg&) {}

    // These require that the frame is registered for the message, with CUiPage::RegisterMessages or
    // FrameRegisterMessage:
    virtual void OnFrameUpdate(const FramePreDrawMsg&) {}         // FRAME_MSG_PRE_DRAW, before each frame is drawn
    virtual void OnTimeTick(const FrameTickMsg&) {}               // FRAME_MSG_TICK
    virtual void OnRender(f32 seconds) {}                         // FRAME_MSG_DRAW
    virtual void OnEvent(const FrameAppEventMsg&) {}              // FRAME_MSG_APP_EVENT, answers from servers

    void HandleMessage(const FrameMsg& msg, FrameArg a,
                       FrameArg b);    // calls the operation of a message, if it has one

protected:
    ~CUiCtl() = default;
};

template <typename T>
intptr_t UiCtlInstance(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CREATE) {
        CtlObject<T>::Make(msg);
        CtlObject<T>::Get(msg).object.frame = msg.frame;
    }
    if (!msg.instance || !*msg.instance)
        return 0;                                 // to the procedure as such, before there is a frame
    return CtlObject<T>::Call(msg, [&](CtlObject<T>& state) -> intptr_t {
        bool isOwn = false;
        if constexpr (requires { T::MESSAGES; }) {
            for (auto own = std::begin(T::MESSAGES); own != std::end(T::MESSAGES) && !isOwn; ++own) {
                isOwn = own->message == msg.message;
                if (!isOwn)
                    continue;
                while (!own->HasHandler())
                    ++own;
                if (own->answers)
                    return (state.object.*own->answers)(a, b);
                own->Call(state.object, msg.message, a, b);
            }
        }
        if (!isOwn)
            state.object.HandleMessage(msg, a, b);
        if (state.isDestroyed && msg.message != FRAME_MSG_DESTROY)
            return 0;
        if (msg.message == FRAME_MSG_CREATE) {
            if constexpr (!std::is_same_v<decltype(&T::OnKeyMapChanged), decltype(&CUiCtl::OnKeyMapChanged)>)
                FrameRegisterMessage(msg.frame, FRAME_MSG_KEY_MAP);
            if constexpr (!std::is_same_v<decltype(&T::OnLanguageChanged), decltype(&CUiCtl::OnLanguageChanged)>)
                FrameRegisterMessage(msg.frame, FRAME_MSG_LANGUAGE);
            if constexpr (requires { T::MESSAGES; })
                for (const auto& own : T::MESSAGES)
                    if (own.IsBroadcast())
                        FrameRegisterMessage(msg.frame, own.message);
        }
        return FrameDefaultProc(msg, a, b);
    });
}

// The same for one that is made of another procedure. Its frame gets this style besides its own.
template <typename T>
intptr_t UiCtlInstanceOn(FrameProc base, const FrameMsg& msg, FrameArg a, FrameArg b, u32 style = 0) {
    if (msg.message != FRAME_MSG_QUERY_BASE)
        return UiCtlInstance<T>(msg, a, b);
    a.Ref<FrameProcQuery>().baseProc = base;
    *a.Ref<FrameProcQuery>().style |= style;
    return 0;
}
