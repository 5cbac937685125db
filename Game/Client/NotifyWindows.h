#pragma once
#include "Engine/Frame/Frame.h"

// Tells the windows of a change, with a number, a text or the record that belongs to the event. The event's number is
// its own: for a new one take any, and Tests/EventNumberTest.cpp names the next that is free when it is taken.
template <typename T>
void NotifyWindows(u32 event, const T& what) {
    if constexpr (std::is_class_v<T>)
        FrameBroadcastMessage(event, &what);
    else
        FrameBroadcastMessage(event, what);
}
inline void NotifyWindows(u32 event) { FrameBroadcastMessage(event); }
