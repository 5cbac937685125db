#pragma once
#include "Engine/Frame/Frame.h"

// Broadcasts an event to the windows, with a number, a text or the event's record. Each event needs a unique number. To
// add one, choose any: if it is taken, Tests/EventNumberTest.cpp suggests a free one.
template <typename T>
void NotifyWindows(u32 event, const T& what) {
    if constexpr (std::is_class_v<T>)
        FrameBroadcastMessage(event, &what);
    else
        FrameBroadcastMessage(event, what);
}
inline void NotifyWindows(u32 event) { FrameBroadcastMessage(event); }
