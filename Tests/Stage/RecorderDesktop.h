#pragma once
#include <string>

// What windows are told of the desktop while the recorder stands in for the renderer. A test sets it.
struct RecorderDesktop {
    std::u16string clipboard;
    bool isFrench = false;                          // A and Q have changed their places
    bool isShiftDown = false;                       // one of the two, at this moment
};
RecorderDesktop& RecorderGetDesktop();
