#pragma once
#include "Practice/ServerCodes.h"
#include "Practice/ServerText.h"

#include <string>

// Returns the line that the practice servers log for a request to the game server, up to the given fields.
inline std::string RequestLine(u32 request, const std::string& fields = "") {
    return ServerDescribe("game", '<', request, ServerNameMessage("game", '<', request), fields);
}
