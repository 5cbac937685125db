#pragma once
#include <string>

// The desktop's state as windows see it while the recorder replaces the renderer. Tests can change it.
struct RecorderDesktop {
    std::u16string clipboard;
    bool isFrench = false;                          // swaps A and Q, as on a French keyboard
    bool isShiftDown = false;                       // either Shift key
};
RecorderDesktop& RecorderGetDesktop();
