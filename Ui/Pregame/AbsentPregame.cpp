#include "Ui/Store/Store.h"

// Stands in for windows that are still being built.

#define ABSENT(name) \
    [[gnu::weak]] intptr_t name(const FrameMsg& msg, FrameArg a, FrameArg b) { return FrameDefaultProc(msg, a, b); }

ABSENT(StoreRootProc)
