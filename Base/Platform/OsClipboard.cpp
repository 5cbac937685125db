/*
 * Reads and writes clipboard text through the host layer.
 */
#include "Base/Platform/OsClipboard.h"
#include "Host/HostInput.h"

#include <algorithm>

std::u16string OsClipboardGetText(u32 limit) {
    ASSERT(limit);
    std::u16string text(limit, u'\0');
    // With a limit of 16, at most 15 units remain.
    text.resize(std::min(HostClipboardGet(text.data(), limit), limit - 1));
    return text;
}

bool OsClipboardSetText(const char16_t* text) {
    ASSERT(text);
    return HostClipboardSet(text);
}
