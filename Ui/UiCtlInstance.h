#pragma once
#include "Engine/Frame/FrInput.h"
#include "Engine/Frame/FrContent.h"

// Windows and pages are objects behind their frame: made with it, destroyed with it.
//
//     class CDoor : public CUiCtl {
//     public:
//         void OnChildNotify(const FrameNotify& notify) override;
//         intptr_t Open(FrameArg a, FrameArg b);
//         static constexpr UiMessage<CDoor> MESSAGES[] = {{DOOR_MSG_OPEN, &CDoor::Open}};
//     };
//     intptr_t DoorProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CDoor>(msg, a, b); }
//
// Every operation runs before the frame's default handling. A message of the class's own list is used up by its handler.
class CUiCtl {
public:
    HFrame frame = 0;

    virtual void OnFrameUpdate(const FramePreDrawMsg&) {}         // before each picture; the frame registers for it
    virtual void OnTimeTick(const FrameTickMsg&) {}
    virtual void OnDrawPart(const FrameDrawPartMsg&) {}
    virtual void OnHotkey(const FrameKeyMsg&) {}
    virtual void OnQueryClose(u32& refuse) {}
    virtual void OnContentBuilt(const FrameContentMsg&) {}
    virtual void OnCreate(FrameArg param) {}
    virtual void OnDestroy() {}
    virtual void OnEnable(bool enabled) {}
    virtual void OnGetInsets(FrameRect& insets) {}
    virtual void OnKeyDown(const FrameKeyMsg&) {}
    virtual void OnKeyMapChanged() {}
    virtual void OnLanguageChanged(const FrameLanguageMsg&) {}
    virtual void OnMouseDown(const FrameMouseMsg&) {}
    virtual void OnMouseOver(bool over) {}
    virtual void OnMouseMove(const FrameMouseMsg&) {}
    virtual void OnMouseUp(const FrameMouseMsg&) {}
    virtual void OnEvent(const FrameAppEventMsg&) {}
    virtual void OnChildNotify(const FrameNotify&) {}
    virtual void OnNotifyPreRoute(const FrameNotify&, intptr_t& answer) {}        // other than 0 stops the notification
    virtual void OnLayout(const FramePlacedMsg&) {}
    virtual void OnRender(f32 seconds) {}
    virtual void OnCustomRender(const FrameSelfDrawMsg&) {}
    virtual void OnShow(bool shown) {}
    virtual void OnLayoutChildren(const FrameClientSizeMsg&) {}
    virtual void OnMeasure(const FrameMeasureMsg&) {}
    virtual void OnTextReady(const FrameTextMsg&) {}
    virtual void OnTimer(const FrameTimerMsg&) {}

    void Hear(const FrameMsg& msg, FrameArg a, FrameArg b);       // calls the operation of a message, if it has one

protected:
    ~CUiCtl() = default;
};

template <typename T>
struct UiMessage {
    u32 message;
    intptr_t (T::*handler)(FrameArg a, FrameArg b);
};

template <typename T>
intptr_t UiCtlInstance(const FrameMsg& msg, FrameArg a, FrameArg b) {
    // An object whose handler destroys the frame lives until that handler is back.
    struct State {
        T    object;
        u32  calls = 0;
        bool isGone = false;
    };
    if (msg.message == FRAME_MSG_CREATE) {
        ASSERT(!*msg.instance);
        auto* made = new State;
        made->object.frame = msg.frame;
        *msg.instance = made;
    }
    if (!msg.instance || !*msg.instance)
        return 0;                                 // to the procedure as such, before there is a frame
    State& state = *msg.Instance<State>();
    ++state.calls;
    intptr_t result = 0;
    bool isOwn = false;
    if constexpr (requires { T::MESSAGES; })
        for (const UiMessage<T>& own : T::MESSAGES)
            if (own.message == msg.message) {
                isOwn = true;
                result = (state.object.*own.handler)(a, b);
                break;
            }
    if (!isOwn) {
        state.object.Hear(msg, a, b);
        if (!state.isGone || msg.message == FRAME_MSG_DESTROY)
            result = FrameDefaultProc(msg, a, b);
    }
    if (msg.message == FRAME_MSG_DESTROY) {
        state.isGone = true;
        *msg.instance = nullptr;
    }
    if (--state.calls == 0 && state.isGone)
        delete &state;
    return result;
}
