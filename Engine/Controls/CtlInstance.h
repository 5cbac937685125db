#pragma once
#include "Engine/Frame/Frame.h"

// The object behind a frame's procedure: made with the frame, destroyed with it.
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
//
// An object outlives its frame until its last OnMessage has returned. So a handler that told somebody else something
// only has to ask whether the frame is still there before it goes on with it.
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
        case FRAME_MSG_CREATE:
            ASSERT(!*msg.instance);
            *msg.instance = new State{T(msg)};
            break;
        }
        State& state = GetState(msg);
        ++state.calls;
        const intptr_t result = state.object.OnMessage(msg, a, b);
        if (msg.message == FRAME_MSG_DESTROY)
            DestroyState(msg);
        if (--state.calls == 0 && state.isGone)
            delete &state;
        return result;
    }

    static T& GetObject(const FrameMsg& msg) { return GetState(msg).object; }

private:
    struct State {
        T    object;
        u32  calls = 0;
        bool isGone = false;
    };

    static State& GetState(const FrameMsg& msg) {
        ASSERT(msg.instance && *msg.instance);
        return *msg.Instance<State>();
    }
    static void DestroyState(const FrameMsg& msg) {
        GetState(msg).isGone = true;
        *msg.instance = nullptr;
    }
};
