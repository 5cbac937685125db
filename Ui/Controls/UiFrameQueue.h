#pragma once
#include "Engine/Frame/Frame.h"

// Gives each child the size that it wants, at the edges of the screen that the container itself is nearest to.
intptr_t UiPlacementContainerProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct UiContainerChild {
    u32       style;
    u32       childId;
    FrameProc procedure;
    FrameArg  param;
};
enum : u32 {
    UI_CONTAINER_ADD = 64,                        // a: UiContainerChild; answers the frame, also through b: HFrame
    UI_CONTAINER_REMOVE = 65,                     // a: child id
    UI_CONTAINER_GET = 66,                        // a: child id; answers the frame in the same way, 0: none
};

// Such a container for notices that must not cover each other: of the children of all queues one is shown at a time,
// by the priority of their queue and then in the order of their arrival. Those of a hidden queue wait. Create
// parameter: the priority, a number.
intptr_t UiFrameQueueProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { UI_QUEUE_ENDS_EMPTY = 0x400 };       // style: goes with its last child
enum : u32 {
    UI_QUEUE_CLEAR = 67,
    UI_QUEUE_REMOVE = 68,                         // a: child id, but of none that already fades
    UI_QUEUE_ADD = 69,                            // as UI_CONTAINER_ADD
    UI_QUEUE_GET = 71,                            // as UI_CONTAINER_GET, with the same exception
};
// To a child. Its user data is the queue's; one that sets this value while it is made does not wait yet.
constexpr u32 UI_QUEUE_NOT_WAITING = ~0u;
enum : u32 {
    UI_QUEUE_CHILD_SHOWN = 64,
    UI_QUEUE_CHILD_QUERY_HIDE = 65,               // it is being removed; b: u32, cleared by one that fades out itself
    UI_QUEUE_CHILD_FOLLOWED = 66,                 // another one waits behind it now
};
enum : u32 {                                      // from a child
    UI_QUEUE_NOTIFY_DONE = 6,                     // hides it, and the next one comes
    UI_QUEUE_NOTIFY_LEAVE = 7,                    // the next one comes while it is still seen
    UI_QUEUE_NOTIFY_HIDE = 8,                     // the next one does not come yet
    UI_QUEUE_NOTIFY_JOIN = 9,                     // waits for its turn again
    UI_QUEUE_NOTIFY_IS_SHOWN = 10,                // answered, as the next
    UI_QUEUE_NOTIFY_IS_FOLLOWED = 11,
};
constexpr u32 UI_MSG_QUEUED_FRAME_SHOWN = 0x10000099;         // a: 1 shown, 0 hidden
