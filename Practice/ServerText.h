#pragma once
#include "Net/Msg/MsgFormat.h"

#include <string>

// A message as a line of the log: who sent it, its code and name, and its fields. '<' comes from the client, '>' goes
// to it. What lies in a blob is not shown, it may be a token; nor are the fields of the store's messages.
const char* ServerNameMessage(const char* server, char direction, u32 code);         // empty: it has no name
std::string ServerDescribeMessage(const char* server, char direction, const MsgFormat& format, const u32* record);
std::string ServerDescribe(const char* server, char direction, u32 code, const char* name, const std::string& fields);
