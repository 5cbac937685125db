#pragma once
#include "Engine/Frame/Frame.h"

// An event is a message that is broadcast to all frames that have registered for it. `Data` is the type of the data
// that they get: an integer, a pointer to a string, or a record. FrameEvent<> has no data.
//
//     struct WeatherMsg { f32 wind, rain; };
//     constexpr FrameEvent<WeatherMsg> UI_MSG_WEATHER = 0x10000xxx;
//     constexpr FrameEvent<> UI_MSG_DAWN = 0x10000xxx;
//
//     NotifyWindows(UI_MSG_WEATHER, {.wind = 3});
//     NotifyWindows(UI_MSG_DAWN);
//
// If `Data` is a reference, the event is a query, and a frame that knows the answer writes it to the variable:
//
//     constexpr FrameEvent<bool&> UI_MSG_IS_IT_RAINING = 0x10000xxx;
//     bool isRaining = false;
//     NotifyWindows(UI_MSG_IS_IT_RAINING, isRaining);
//
// Each event needs a unique number of the form 0x1000xxxx. If it is taken, Tests/EventNumberTest.cpp suggests a free
// one. Events that only one screen uses, such as the store, have the form 0x2000xxxx.
template <typename Data = void>
class FrameEvent {
public:
    // The type that handlers get. A record is only valid while the event is sent.
    using Argument = std::conditional_t<std::is_class_v<Data>, std::add_lvalue_reference_t<const Data>, Data>;

    // Windows aren't registered for messages with lower numbers, so such an event would never arrive. If the event is a
    // constant, the compiler reports this.
    constexpr FrameEvent(u32 number) : m_number(number) { ASSERT(number >= FRAME_MSG_GAME_EVENT); }
    // Lists can contain events whose records are derived from the list's record.
    template <std::derived_from<Data> Derived>
    constexpr FrameEvent(FrameEvent<Derived> event) : m_number(event) {}
    constexpr operator u32() const { return m_number; }

    // For procedures that handle messages in a switch: returns the data from the message's first argument.
    static Argument Read(FrameArg a) { return a.As<Argument>(); }

private:
    u32 m_number;
};

template <typename Data>
void NotifyWindows(FrameEvent<Data> event, typename FrameEvent<Data>::Argument data) {
    if constexpr (std::is_reference_v<decltype(data)>)
        FrameBroadcastMessage(u32(event), &data);
    else
        FrameBroadcastMessage(u32(event), data);
}
inline void NotifyWindows(FrameEvent<> event) { FrameBroadcastMessage(u32(event)); }

template <typename Data, typename... Arguments>
void FrameBroadcastMessage(FrameEvent<Data> event, Arguments...) = delete;     // use NotifyWindows
