#pragma once
#include <chrono>

// The clock of all practice servers. Tests that control the client's time replace it.
using ServerTime = std::chrono::steady_clock::time_point;
ServerTime ServerNow();
