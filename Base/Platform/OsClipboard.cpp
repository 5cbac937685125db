#include "Base/Platform/OsClipboard.h"
#include "Host/HostInput.h"

#include <algorithm>

std::u16string OsClipboardGetText(u32 limit) {
    ASSERT(limit);
    std::u16string text(std::min(HostClipboardGet(nullptr, 0), limit - 1), u'\0');
    if (text.empty())
        return text;
    text.resize(std::min<size_t>(HostClipboardGet(text.data(), u32(text.size()) + 1), text.size()));
    return text;
}

bool OsClipboardSetText(const char16_t* text) {
    ASSERT(text);
    return HostClipboardSet(text);
}
