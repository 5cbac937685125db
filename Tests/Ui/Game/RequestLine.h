#pragma once
#include "Base/rtl/Str.h"
#include "Practice/ServerCodes.h"
#include "Practice/ServerText.h"

#include <string>

// Returns the line that the practice servers log for a request to the game server, up to the given fields.
inline std::string RequestLine(u32 request, const std::string& fields = "") {
    return StrFormat("game < %3u %-20s%s", request, ServerNameMessage("game", '<', request), fields.c_str());
}
