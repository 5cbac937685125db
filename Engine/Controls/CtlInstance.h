#pragma once
#include "Engine/Frame/Frame.h"

// The object behind a frame: made with the frame, destroyed with it. It outlives its frame until the last of its calls
// has returned. So a handler that told somebody else something only has to ask whether the frame is still there before
// it goes on with it.
template <typename T>
struct CtlObject {
    T    object;
    u32  calls = 0;
    bool isDestroyed = false;

    template <typename... Args>
    static void Make(const FrameMsg& msg, const Args&... args) {
        ASSERT(!*msg.instance);
        *msg.instance = new CtlObject{T(args...)};
    }
    static CtlObject& Get(const FrameMsg& msg) {
        ASSERT(msg.instance && *msg.instance);
        return *msg.Instance<CtlObject>();
    }
    // What handle(CtlObject&) answers.
    template <typename Handle>
    static intptr_t Call(const FrameMsg& msg, Handle handle) {
        CtlObject& state = Get(msg);
        ++state.calls;
        const intptr_t result = handle(state);
        if (msg.message == FRAME_MSG_DESTROY) {
            state.isDestroyed = true;
            *msg.instance = nullptr;
        }
        if (--state.calls == 0 && state.isDestroyed)
            delete &state;
        return result;
    }
};

// Controls hear everything in one place. Windows and pages are written with UiCtlInstance.
//
//     class Lamp {
//     public:
//         explicit Lamp(const FrameMsg& msg);                          // before the frame's message 9
//         intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b);
//     };
//     intptr_t LampProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return TCtlInstance<Lamp>::Proc(msg, a, b); }
//
// OnMessage ends with FrameDefaultProc, unless the message is used up. It hears all messages of the frame; those to the
// procedure as such (4 to 6) go to a static OnClassMessage, if there is one.
template <typename T>
class TCtlInstance {
public:
    static intptr_t Proc(const FrameMsg& msg, FrameArg a, FrameArg b) {
        switch (msg.message) {
        case FRAME_MSG_QUERY_BASE:
        case FRAME_MSG_PROC_FIRST_USE:
        case FRAME_MSG_PROC_RELEASE:
            if constexpr (requires { T::OnClassMessage(msg, a); })
                T::OnClassMessage(msg, a);
            return 0;
        case FRAME_MSG_CREATE: CtlObject<T>::Make(msg, msg); break;
        }
        return CtlObject<T>::Call(msg, [&](CtlObject<T>& state) { return state.object.OnMessage(msg, a, b); });
    }

    static T& GetObject(const FrameMsg& msg) { return CtlObject<T>::Get(msg).object; }
};
