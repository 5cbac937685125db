#pragma once
#include "Engine/Frame/Frame.h"

// The window of the book that the player has opened. It destroys itself when the book is closed.
intptr_t BookWindowProc(const FrameMsg& msg, FrameArg a, FrameArg b);

constexpr u32 BOOK_MSG_OPEN = 64;                 // a: BookMsg; closes the book if it is open already

// The data of an item that is being dragged out of a book, for the bag that it is dropped on.
constexpr u32 GM_DRAG_BOOK_PAGE = 1;
struct BookPageDrag {
    u32 book;
    u32 pageIndex;                                // from 0, as on the server. BookState counts from 1
};
