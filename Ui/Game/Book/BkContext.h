#pragma once
#include "Engine/Frame/Frame.h"
#include "Game/Const/ConstItem.h"
#include "Item/ItCli.h"

// The open book. Its pages are numbered from 1; page 0 is the table of contents.

enum BookLayout : u32 { BOOK_SPREAD, BOOK_MODEL, BOOK_SLOT_GRID, BOOK_LETTER, BOOK_LAYOUTS };
constexpr u32 BOOK_HAS_MISSION = 0x2;        // flag of a BookRecord

struct BookState {
    u32 item = 0;
    BookRecord record;
    u32 filledPages = 0;                          // bit 0 is page 1
    HFrame layout = 0;

    u32  PageCount() const { return u32(record.pages.size()) + 1; }
    bool HasPage(u32 page) const { return page > 0 && page < PageCount(); }
    bool IsFilled(u32 page) const { return HasPage(page) && filledPages >> (page - 1) & 1; }
    BookPage Entry(u32 page) const { return HasPage(page) ? record.pages[page - 1] : BookPage{~0u, 0, 0, 0}; }
    BookPageTexts Texts(u32 page) const;
    const char16_t* Title(u32 page) const;        // encoded string; null if there is none
    const char16_t* Name() const;

    u32  FindItemOfPage(u32 page, u32 after = 0) const;           // in the player's bags, or 0
    u32  FindPageOfItem(u32 carriedItem) const;                   // or 0
    void PutIn(u32 page) const;
    void TakeOut(u32 page) const;
};
BookState& BookStateGet();

// The layouts. The book's window has one of them as its only child.
intptr_t BookSpreadProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t BookModelProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t BookSlotGridProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t BookLetterProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {
    BOOK_LAYOUT_OPEN = 64,
    BOOK_LAYOUT_REFRESH = 65,                     // the book or the player's items have changed
    // Sent by the layout's pages. a: the page
    BOOK_LAYOUT_GO_TO = 67, BOOK_LAYOUT_PUT_IN = 68, BOOK_LAYOUT_TAKE_OUT = 69,
};
constexpr u32 BOOK_LAYOUT_NOTIFY_CLOSE = 6;
