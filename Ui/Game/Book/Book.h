#pragma once
#include "Engine/Frame/Frame.h"

// The book that the player has opened. A top-level window; it destroys itself when the book is closed.
intptr_t BookWindowProc(const FrameMsg& msg, FrameArg a, FrameArg b);

constexpr u32 BOOK_MSG_OPEN = 64;                 // a: BookMsg; closes the book that is open already

// What is dragged out of a book, for whoever takes it back into a bag.
constexpr u32 GM_DRAG_BOOK_PAGE = 1;
struct BookPageDrag {
    u32 book;
    u32 pageIndex;                                // from 0, as the server counts; BookState has the cover as page 0
};
