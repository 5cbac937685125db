#pragma once
#include "Engine/Frame/FrInput.h"
#include "Engine/Graphics/GrTypes.h"

#include <utility>

// The images, sounds, fonts and controls that all books use.

enum BookFile : u32 {
    // 256 x 512, of which a page uses the upper 450 rows. The band that unrolls after a page is half as wide.
    BOOK_FILE_LEFT_IMAGE_PAGE = 329742, BOOK_FILE_LEFT_PAGE = 329744, BOOK_FILE_RIGHT_PAGE = 329746,
    BOOK_FILE_MODEL_PAGE = 332762, BOOK_FILE_MODEL_BAND = 329763,
    BOOK_FILE_LETTER = 329768,                    // 512 x 512, of which 400 x 500 are used
    BOOK_FILE_GRID = 332773,                      // 256 x 512, of which the upper half is used
    BOOK_FILE_MISSING_PAGE = 329765,              // 128 x 128, of which 101 x 103 are used
    BOOK_FILE_SHADOW_LEFT = 332766, BOOK_FILE_SHADOW_RIGHT = 332768,      // the shadow of a fold at that edge
    BOOK_FILE_CORNER = 332770,                    // 64 x 64, like the next two: the bent corner of a right page
    BOOK_FILE_MODEL_SLOT = 335309, BOOK_FILE_GRID_SLOT = 332775,
    BOOK_FILE_ICONS = 329741,                     // 256 x 64: five icons of 32 x 32, each in three states
    BOOK_FILE_CLOSE_TAB = 329767, BOOK_FILE_CONTENTS_TAB = 332772,        // 64 x 128: three states of 64 x 36
    BOOK_FILE_SCROLL_ARROWS = 329770,             // 64 x 16: down, up, and the same pressed
    BOOK_FILE_SCROLL_THUMB = 329771, BOOK_FILE_SCROLL_TRACK = 329772,     // 16 x 16
    BOOK_FILE_MODEL = 329762,

    BOOK_SOUND_RELEASE = 332785, BOOK_SOUND_TURN = 332789, BOOK_SOUND_LEAF = 332791,
};

constexpr FrameSize BOOK_PAGE_SIZE = {256, 450};
enum BookFont : u32 { BOOK_FONT_BODY = 12, BOOK_FONT_HEADING, BOOK_FONT_TITLE };

// Fills the rectangle with the upper left part of an image. `used` is the size of that part.
void BookDraw(HFrame frame, const FrameRect& rect, u32 file, const ImgSize& texture, FrameSize used, u32 layer = 0);
void BookDrawCorner(HFrame frame, const FrameContentMsg& content, bool isLeftPage);

// Buttons. The create parameter of the first is its file, that of the second a BookIcon.
intptr_t BookTabButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t BookIconButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr FrameSize BOOK_TAB_SIZE = {64, 36};
enum BookIcon : u32 { BOOK_ICON_MODEL_PUT_IN = 2, BOOK_ICON_FILLED, BOOK_ICON_PUT_IN, BOOK_ICON_NONE };

// The image of a page, as large as the frame. Create parameter: BookImage.
intptr_t BookImageProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct BookImage {
    u32  file;
    bool isModelFile = false;                     // the file is an item's model, which contains an image for windows
    bool isLarge = false;                         // 240 x 330 instead of 64 x 64
    bool isGrey = false;
};

// A view that scrolls vertically, with a scroll bar that is drawn in ink.
HFrame BookCreateView(HFrame parent, u32 childId, FrameProc content);
intptr_t BookMarkupProc(const FrameMsg& msg, FrameArg a, FrameArg b);             // a CtlTextMlProc in ink

// Detects when the player begins to drag something out of a book: the mouse moves a little with the left button held.
class BookDragStart {
public:
    void Press(const FrameMouseMsg& press) { m_isPressed = press.button == EvtButtonLeft, m_point = press.Point(); }
    void Release() { m_isPressed = false; }
    // Returns true when the drag begins.
    bool Move(const FrameMouseMsg& move) {
        return Vec2Length(move.Point() - m_point) >= 3 && std::exchange(m_isPressed, false);
    }

private:
    bool m_isPressed = false;
    FramePoint m_point;
};
// Sets the cursor that shows whether the item can be dropped at the pointer.
void BookShowDragAnswer(HFrame source, const FrameDragMsg& drag);
void BookEndDrag(HFrame source);
