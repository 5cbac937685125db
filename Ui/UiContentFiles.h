#pragma once
#include "Base/rtl/Types.h"

// Content files that the program names itself, by their numbers in the archive.
enum UiContentFile : u32 {
    UI_FILE_FORMS = 96337,
    UI_FILE_MODEL_EFFECTS = 206255,

    UI_FILE_CONTROL_ART = 900'001,                // 16 x 16 cells for every control
    UI_FILE_MESSAGE_ICONS,                        // 256 x 64: three of 64 x 64
    UI_FILE_CAPTION_BUTTONS,                      // 128 x 32: six of 21 x 21
    UI_FILE_CURSOR_0,                             // six pointer images, 32 x 32
    UI_FILE_CURSOR_1,
    UI_FILE_CURSOR_2,
    UI_FILE_CURSOR_3,
    UI_FILE_CURSOR_4,
    UI_FILE_CURSOR_5,
    UI_FILE_ICON,                                 // 16 x 16
    UI_FILE_PANEL,                                // 128 x 128, drawn in nine parts, as all below
    UI_FILE_HIGHLIGHT_SELECTED,                   // 32 x 32
    UI_FILE_HIGHLIGHT_HOVER,
    UI_FILE_HIGHLIGHT_BOTH,
    UI_FILE_DIALOG_PLAIN,                         // 128 x 128: without a title bar, ...
    UI_FILE_DIALOG_SIZE_XY,                       // ... with one, by what can be dragged
    UI_FILE_DIALOG_SIZE_X,
    UI_FILE_DIALOG_SIZE_Y,
    UI_FILE_DIALOG_HIGHLIGHT,
    UI_FILE_DIALOG,
    UI_FILE_DIALOG_TITLE,                         // 128 x 32
    UI_FILE_CLOSE_BUTTON,                         // 64 x 16: three of 16 x 16
    UI_FILE_TIP,                                  // 32 x 32
};
