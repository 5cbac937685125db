#pragma once
#include "Engine/Frame/Frame.h"

// The object that belongs to a frame. It is created with the frame, and outlives the frame until the last running call
// to the object has returned. So a handler that has sent messages can still use its members, and only needs to check
// whether the frame still exists.
template <typename T>
struct CtlObject {
    T    object;
    u32  runningCalls = 0;
    bool isDestroyed = false;

    // Creates the object for a new frame. `args` are the arguments of its constructor.
    template <typename... Args>
    static void Make(const FrameMsg& msg, const Args&... args) {
        ASSERT(!*msg.instance);
        *msg.instance = new CtlObject{T(args...)};
    }
    static CtlObject& Get(const FrameMsg& msg) {
        ASSERT(msg.instance && *msg.instance);
        return *msg.Instance<CtlObject>();
    }
    // Returns the result of handle(CtlObject&). A message can destroy the frame while the object is still handling an
    // earlier one. The running calls are counted so that the object stays until the last of them has returned.
    template <typename Handle>
    static intptr_t Call(const FrameMsg& msg, Handle handle) {
        CtlObject& state = Get(msg);
        ++state.runningCalls;
        const intptr_t result = handle(state);
        if (msg.message == FRAME_MSG_DESTROY) {
            state.isDestroyed = true;
            *msg.instance = nullptr;
        }
        if (--state.runningCalls == 0 && state.isDestroyed)
            delete &state;
        return result;
    }
};

// The procedure of a control whose class handles all messages in one function. Windows and pages use UiCtlInstance
// instead.
//
//     class Lamp {
//     public:
//         explicit Lamp(const FrameMsg& msg);                          // before the frame gets FRAME_MSG_CREATE
//         intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b);
//     };
//     intptr_t LampProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return TCtlInstance<Lamp>::Proc(msg, a, b); }
//
// OnMessage gets all messages of the frame and ends with FrameDefaultProc, unless it consumes the message. Messages to
// the procedure itself, such as FRAME_MSG_QUERY_BASE, go to a static OnClassMessage, if there is one.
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
        case FRAME_MSG_CREATE: CtlObject<T>::Make(msg, msg); break;    // the message is also the constructor's argument
        }
        return CtlObject<T>::Call(msg, [&](CtlObject<T>& state) { return state.object.OnMessage(msg, a, b); });
    }

    static T& GetObject(const FrameMsg& msg) { return CtlObject<T>::Get(msg).object; }
};
