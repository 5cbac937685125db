#include "Ui/Game/Vendor/VnFrame.h"
#include "Ui/Game/Vendor/VnHeroDetail.h"

// Stands in for windows that are still being built. Weak: each of them replaces its part by being there.

#define ABSENT(name) \
    [[gnu::weak]] intptr_t name(const FrameMsg& msg, FrameArg a, FrameArg b) { return FrameDefaultProc(msg, a, b); }

