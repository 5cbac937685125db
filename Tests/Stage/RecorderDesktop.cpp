#include "Tests/Stage/RecorderDesktop.h"
#include "Base/Platform/OsClipboard.h"
#include "Base/Platform/OsInput.h"

RecorderDesktop& RecorderGetDesktop() {
    static RecorderDesktop desktop;
    return desktop;
}

// These functions replace the real ones of the same names.
std::u16string OsClipboardGetText(u32) { return RecorderGetDesktop().clipboard; }
bool OsClipboardSetText(const char16_t* text) {
    RecorderGetDesktop().clipboard = text;
    return true;
}
bool OsInputIsShiftDown(u32) { return RecorderGetDesktop().isShiftDown; }
char16_t OsInputKeyToChar(u32 key) {
    const bool isSwapped = RecorderGetDesktop().isFrench && (key == 'A' || key == 'Q');
    return char16_t(isSwapped ? 'A' + 'Q' - key : key);
}
