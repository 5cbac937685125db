#include "Ui/Game/GmViewInt.h"
#include "Ui/Game/Mission/GmMission.h"

// Stands in for modules that are still being built. Weak: each of them replaces its part by being there.

#define ABSENT [[gnu::weak]]
#define ABSENT_PROC(name) \
    ABSENT intptr_t name(const FrameMsg& msg, FrameArg a, FrameArg b) { \
        if (msg.message == FRAME_MSG_CREATE) \
            FrameSetMouseFlags(msg.frame, 0, ~0u); \
        return FrameDefaultProc(msg, a, b); \
    }


const std::span<const GmViewHandler> GmViewDevHandlers;
ABSENT void GmViewRegisterDevKeys() {}
ABSENT bool GmViewOnDevKeyDown(const FrameKeyMsg&) { return false; }
ABSENT void GmViewOnDevKeyUp(u32) {}
ABSENT void GmViewExamine() {}
