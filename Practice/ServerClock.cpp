/*
 * Reads the steady clock, which doesn't jump when the system time is changed.
 */
#include "Practice/ServerClock.h"

ServerTime ServerNow() { return std::chrono::steady_clock::now(); }
