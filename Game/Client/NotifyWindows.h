#pragma once
#include "Engine/Frame/Frame.h"

// Broadcasts an event to the windows. `argument` is a number, a text or the event's record. Each event needs a unique
// number. For a new event, choose any number: if it is taken, Tests/EventNumberTest.cpp suggests a free one.
template <typename T>
void NotifyWindows(u32 event, const T& argument) {
    if constexpr (std::is_class_v<T>)
        FrameBroadcastMessage(event, &argument);
    else
        FrameBroadcastMessage(event, argument);
}
inline void NotifyWindows(u32 event) { FrameBroadcastMessage(event); }
