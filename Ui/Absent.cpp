#include "Base/Platform/InInstall.h"
#include "Base/Platform/OsUrl.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Str.h"
#include "Engine/Graphics/GrDev.h"
#include "Host/HostDialog.h"
#include "Ui/UiError.h"
#include "Ui/UiServices.h"

// Stands in for modules that are still being built. Weak: each of them replaces its part by being there.

#define ABSENT [[gnu::weak]]

// A screen that isn't there yet says so, and its owner goes on when that was read.
static intptr_t SayAbsent(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CREATED)
        UiErrorShowResult(msg.frame, 0, GcResultNotPossible);
    if (msg.message == FRAME_MSG_CHILD_NOTIFY && a.Ref<FrameNotify>().code == UI_ERROR_NOTIFY_CLOSED) {
        FrameNotifyParent(msg.frame, UI_ERROR_NOTIFY_CLOSED);
        FrameDestroy(msg.frame);
        return 0;
    }
    return FrameDefaultProc(msg, a, b);
}



ABSENT intptr_t ActCreateProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return SayAbsent(msg, a, b); }
ABSENT intptr_t ActEditProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return SayAbsent(msg, a, b); }

ABSENT void OsUrlFormat(u32, u32 n, char* out) { StrCopy(out, "", n); }
ABSENT bool OsShellOpen(const char*) { return false; }
