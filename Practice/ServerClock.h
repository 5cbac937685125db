#pragma once
#include <chrono>

// The clock that all practice servers go by. Tests of screens have another one in its place.
using ServerTime = std::chrono::steady_clock::time_point;
ServerTime ServerNow();
