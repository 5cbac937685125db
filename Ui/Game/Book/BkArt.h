#pragma once
#include "Engine/Frame/FrInput.h"
#include "Engine/Graphics/GrTypes.h"

#include <utility>

// The look of books.

enum BookFile : u32 {
    // 256 x 512, of which a page is the upper 450 rows; the band is half as wide
    BOOK_FILE_LEFT_IMAGE_PAGE = 329742, BOOK_FILE_LEFT_PAGE = 329744, BOOK_FILE_RIGHT_PAGE = 329746,
    BOOK_FILE_MODEL_PAGE = 332762, BOOK_FILE_MODEL_BAND = 329763,
    BOOK_FILE_LETTER = 329768,                    // 512 x 512, of which 400 x 500
    BOOK_FILE_GRID = 332773,                      // 256 x 512, of which the upper half
    BOOK_FILE_MISSING_PAGE = 329765,              // 128 x 128, of which 101 x 103
    BOOK_FILE_SHADOW_LEFT = 332766, BOOK_FILE_SHADOW_RIGHT = 332768,      // of a fold at that side of them
    BOOK_FILE_CORNER = 332770,                    // 64 x 64, as the next two: of a right page, bent up
    BOOK_FILE_MODEL_SLOT = 335309, BOOK_FILE_GRID_SLOT = 332775,
    BOOK_FILE_ICONS = 329741,                     // 256 x 64: five times three of 32 x 32
    BOOK_FILE_CLOSE_TAB = 329767, BOOK_FILE_CONTENTS_TAB = 332772,        // 64 x 128: three of 64 x 36
    BOOK_FILE_SCROLL_ARROWS = 329770,             // 64 x 16: down, up, and both pressed
    BOOK_FILE_SCROLL_THUMB = 329771, BOOK_FILE_SCROLL_TRACK = 329772,     // 16 x 16
    BOOK_FILE_MODEL = 329762,

    BOOK_SOUND_RELEASE = 332785, BOOK_SOUND_TURN = 332789, BOOK_SOUND_LEAF = 332791,
};

constexpr FrameSize BOOK_PAGE_SIZE = {256, 450};
enum BookFont : u32 { BOOK_FONT_BODY = 12, BOOK_FONT_HEADING, BOOK_FONT_TITLE };

// Over the rectangle, the part of the picture at its upper left that is `used` large.
void BookDraw(HFrame frame, const FrameRect& rect, u32 file, const ImgSize& texture, FrameSize used, u32 layer = 0);
void BookDrawCorner(HFrame frame, const FrameContentMsg& content, bool isLeftPage);

// Buttons. Create parameter of the first: its file; of the second: a BookIcon.
intptr_t BookTabButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t BookIconButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr FrameSize BOOK_TAB_SIZE = {64, 36};
enum BookIcon : u32 { BOOK_ICON_MODEL_PUT_IN = 2, BOOK_ICON_FILLED, BOOK_ICON_PUT_IN, BOOK_ICON_NONE };

// The picture of a page, as large as the frame. Create parameter: BookPicture.
intptr_t BookPictureProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct BookPicture {
    u32  file;
    bool isOfModel = false;                       // the file is an item's model, which has a picture for windows
    bool isLarge = false;                         // 240 x 330 instead of 64 x 64
    bool isGrey = false;
};

// A view that scrolls up and down, with a bar of ink.
HFrame BookCreateView(HFrame parent, u32 childId, FrameProc content);
intptr_t BookMarkupProc(const FrameMsg& msg, FrameArg a, FrameArg b);             // CtlTextMlProc in ink

// Pulls something out of a book once the pointer has moved a little with the button held.
class BookDragStart {
public:
    void Press(const FrameMouseMsg& press) { m_isPressed = press.button == EvtButtonLeft, m_point = press.Point(); }
    void Release() { m_isPressed = false; }
    bool Move(const FrameMouseMsg& move) {
        return Vec2Length(move.Point() - m_point) >= 3 && std::exchange(m_isPressed, false);
    }

private:
    bool m_isPressed = false;
    FramePoint m_point;
};
void BookShowDragAnswer(HFrame source, const FrameDragMsg& drag);
void BookEndDrag(HFrame source);
