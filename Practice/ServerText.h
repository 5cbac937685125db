#pragma once
#include "Net/Msg/MsgFormat.h"

#include <string>

// Describe messages for the log: the server, the direction ('<' from the client, '>' to the client), the code, the
// name, and the fields. Blobs are left out because they may contain tokens, and so are the fields of requests that
// contain passwords, card numbers or security answers. With `isComplete`, nothing is left out: blobs are in
// hexadecimal, without the zeros at their end.
std::string ServerNameMessage(const char* server, char direction, u32 code);         // returns "" if it has no name
std::string ServerDescribeMessage(const char* server, char direction, const MsgFormat& format, const u32* record,
                                  bool isComplete = false);
std::string ServerDescribe(const char* server, char direction, u32 code, const std::string& name,
                           const std::string& fields);
