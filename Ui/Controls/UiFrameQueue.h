#pragma once
#include "Engine/Frame/FrEvent.h"

// A container that gives each child the size it needs. Horizontally and vertically, it aligns its children to the edge
// of the screen that is nearest to the container, or centres them if the container is closer to the centre.
intptr_t UiPlacementContainerProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct UiContainerChild {
    u32       style;
    u32       childId;
    FrameProc procedure;
    FrameArg  param;
};
enum : u32 {
    UI_CONTAINER_ADD = 64,                        // a: UiContainerChild; returns the frame; b: HFrame, receives it, too
    UI_CONTAINER_REMOVE = 65,                     // a: child id
    UI_CONTAINER_GET = 66,                        // a: child id; returns the frame like UI_CONTAINER_ADD, 0: none
};

// A container for notices that must not cover each other. Of the children of all queues, only one is shown at a time,
// in the order of the queues' priorities and then of their arrival. Children of a hidden queue wait. Create parameter:
// the priority, a number.
intptr_t UiFrameQueueProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { UI_QUEUE_ENDS_EMPTY = 0x400 };       // style: destroyed with its last child
enum : u32 {
    UI_QUEUE_CLEAR = 67,
    UI_QUEUE_REMOVE = 68,                         // a: child id; ignores children that are fading out
    UI_QUEUE_ADD = 69,                            // as UI_CONTAINER_ADD
    UI_QUEUE_GET = 71,                            // like UI_CONTAINER_GET; ignores children that are fading out
};
// The queue stores its own data in the user data of its children. A child that sets its user data to this value during
// its creation isn't shown until it sends UI_QUEUE_NOTIFY_JOIN.
constexpr u32 UI_QUEUE_NOT_WAITING = ~0u;
enum : u32 {                                      // messages to a child
    UI_QUEUE_CHILD_SHOWN = 64,
    UI_QUEUE_CHILD_QUERY_HIDE = 65,               // being removed; b: u32, clear it if the child fades out itself
    UI_QUEUE_CHILD_FOLLOWED = 66,                 // another child is waiting now
};
enum : u32 {                                      // from a child
    UI_QUEUE_NOTIFY_DONE = 6,                     // hides the child, and shows the next one
    UI_QUEUE_NOTIFY_LEAVE = 7,                    // shows the next one while this one is still visible
    UI_QUEUE_NOTIFY_HIDE = 8,                     // doesn't show the next one yet
    UI_QUEUE_NOTIFY_JOIN = 9,                     // waits again until it can be shown
    UI_QUEUE_NOTIFY_IS_SHOWN = 10,                // returns true if the child is shown
    UI_QUEUE_NOTIFY_IS_FOLLOWED = 11,             // returns true if another child is waiting
};
constexpr FrameEvent<bool> UI_MSG_QUEUED_FRAME_SHOWN = 0x10000099;
