#pragma once
#include "Engine/Controls/CtlInstance.h"
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrInput.h"

// Windows and pages are objects behind their frame: made with it, destroyed with it.
//
//     class CDoor : public CUiPage {
//     public:
//         void OnCreate(FrameArg) override;                            // what it shows
//         void Paint();
//         void Open(u32 angle);
//         static constexpr UiMessage<CDoor> MESSAGES[] = {             // what it hears
//             {DOOR_MSG_OPEN, &CDoor::Open}, UI_MSG_DAWN, {UI_MSG_DUSK, &CDoor::Paint},
//         };
//     };
//     intptr_t DoorProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CDoor>(msg, a, b); }
//
// Every operation runs before the frame's default handling.

// One line of a window's list of messages: its own, and those that are broadcast, such as the game's events, for which
// the frame registers by itself once OnCreate is back. A message without a handler has that of the next line.
//
// A handler takes what it needs: nothing, `a` as a number or as it is, both arguments, or the message before them, for
// one that sorts several in a switch. One that answers uses the message up. After one without an answer it goes on to
// the procedures below, so a window made of another procedure answers the numbers that mean something else there.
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
    virtual void OnNotifyPreRoute(const FrameNotify&, intptr_t& answer) {}        // other than 0 stops the notification

    virtual void OnMeasure(const FrameMeasureMsg&) {}
    virtual void OnLayout(const FramePlacedMsg&) {}
    virtual void OnLayoutChildren(const FrameClientSizeMsg&) {}
    virtual void OnGetInsets(FrameRect& insets) {}
    virtual void OnContentBuilt(const FrameContentMsg&) {}
    virtual void OnDrawPart(const FrameDrawPartMsg&) {}           // of a control in the chain, or by FrameDrawPart
    virtual void OnCustomRender(const FrameSelfDrawMsg&) {}       // with FRAME_STYLE_VIEW

    virtual void OnMouseDown(const FrameMouseMsg&) {}             // other buttons than the left: FrameSetMouseFlags
    virtual void OnMouseUp(const FrameMouseMsg&) {}
    virtual void OnMouseMove(const FrameMouseMsg&) {}
    virtual void OnMouseOver(bool over) {}
    virtual void OnKeyDown(const FrameKeyMsg&) {}                 // with the focus, or after FrameRegisterHotkey
    virtual void OnHotkey(const FrameKeyMsg&) {}                  // a character; likewise, or after FrameCaptureKeys
    virtual void OnTimer(const FrameTimerMsg&) {}                 // after FrameSetTimer, once
    virtual void OnTextReady(const FrameTextMsg&) {}              // after FrameTextSetKeyed

    virtual void OnKeyMapChanged() {}
    virtual void OnLanguageChanged(const FrameLanguageMsg&) {}

    // Only for a frame that has registered for the message, with CUiPage::Hears or FrameRegisterMessage:
    virtual void OnFrameUpdate(const FramePreDrawMsg&) {}         // FRAME_MSG_PRE_DRAW, before each picture
    virtual void OnTimeTick(const FrameTickMsg&) {}               // FRAME_MSG_TICK
    virtual void OnRender(f32 seconds) {}                         // FRAME_MSG_DRAW
    virtual void OnEvent(const FrameAppEventMsg&) {}              // FRAME_MSG_APP_EVENT, what servers answer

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
