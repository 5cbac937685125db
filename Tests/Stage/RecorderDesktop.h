#pragma once
#include <string>

// The desktop that windows see while the recorder replaces the renderer. Tests can change it.
struct RecorderDesktop {
    std::u16string clipboard;
    bool isFrench = false;                          // A and Q are swapped
    bool isShiftDown = false;                       // either one, right now
};
RecorderDesktop& RecorderGetDesktop();
