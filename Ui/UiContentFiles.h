#pragma once
#include "Base/rtl/Types.h"

// The numbers of the content files that the program itself refers to.
enum UiContentFile : u32 {
    UI_FILE_BAR_MARKS = 31522,                    // 32 x 16: left and right mark, 10 x 16 each
    UI_FILE_FORMS = 96337,
    UI_FILE_SCENE_SOUND = 96693,                  // played when the screens before the game start
    UI_FILE_RATING = 106033,                      // 256 x 128: Korean age rating and its reason
    UI_FILE_SLIDER_THUMB = 134729,                // 32 x 32
    UI_FILE_SLIDER_TRACK = 134730,                // 32 x 16
    UI_FILE_LOGO = 134737,                        // 512 x 128
    UI_FILE_SCENE_MUSIC = 134812,
    UI_FILE_QUESTION_ICONS = 144535,              // 256 x 64: three of 64 x 64
    UI_FILE_LOGO_CHT = 164309,                    // 512 x 256
    UI_FILE_NEWS_PANEL = 192406,                  // 128 x 128
    UI_FILE_LOGO_CHS = 199311,                    // 512 x 256
    UI_FILE_SCENE_OVERLAY = 229360,               // models of the background behind the screens before the game
    UI_FILE_SCENE_TREES_SHADERS = 300851,
    UI_FILE_SCENE_TREES = 300852,
    UI_FILE_SCENE_LAND = 301007,
    UI_FILE_SCENE_EXTRA_1 = 301016,
    UI_FILE_SCENE_EXTRA_2 = 301026,
    UI_FILE_SCENE_SKY = 301069,
    UI_FILE_WIDE_BAR = 205419,                    // four files of 256 x 16; the bar ends between columns 180 and 186
    UI_FILE_WIDE_BAR_PULSE_0 = 205423,            // 32 x 32, like the next two
    UI_FILE_WIDE_BAR_BORDER = 205424,
    UI_FILE_WIDE_BAR_PULSE_1 = 205425,
    UI_FILE_BAR = 205426,                         // nine files of 16 x 16; the bar ends at the left edge
    UI_FILE_BAR_SECOND = 205433,                  // one of them, for the second value
    UI_FILE_BAR_TEAM = 205435,                    // laid out like UI_FILE_BAR; tinted
    UI_FILE_BAR_LAST = 205436,
    UI_FILE_BAR_BORDER_OPEN = 205437,             // 32 x 32
    UI_FILE_BAR_BORDER = 205438,                  // 16 x 16, like the next three
    UI_FILE_BAR_LIT_0 = 205439,
    UI_FILE_BAR_LIT_1 = 205440,
    UI_FILE_BAR_LIT_BOTH = 205441,
    UI_FILE_SLIDER_THUMB_DISABLED = 205451,
    UI_FILE_SLIDER_TRACK_DISABLED = 205452,
    UI_FILE_MODEL_EFFECTS = 206255,

    UI_FILE_CONTROL_ART = 900'001,                // 16 x 16 cells for every control
    UI_FILE_MESSAGE_ICONS,                        // 256 x 64: three of 64 x 64
    UI_FILE_CAPTION_BUTTONS,                      // 128 x 32: six of 21 x 21
    UI_FILE_CURSOR_0,                             // six cursors, 32 x 32
    UI_FILE_CURSOR_1,
    UI_FILE_CURSOR_2,
    UI_FILE_CURSOR_3,
    UI_FILE_CURSOR_4,
    UI_FILE_CURSOR_5,
    UI_FILE_ICON,                                 // 16 x 16
    UI_FILE_PANEL,                                // 128 x 128, drawn as nine slices, like all files below
    UI_FILE_HIGHLIGHT_SELECTED,                   // 32 x 32
    UI_FILE_HIGHLIGHT_HOVER,
    UI_FILE_HIGHLIGHT_BOTH,
    UI_FILE_DIALOG_PLAIN,                         // 128 x 128: without a title bar, ...
    UI_FILE_DIALOG_SIZE_XY,                       // ... with one, by the edges that can be dragged
    UI_FILE_DIALOG_SIZE_X,
    UI_FILE_DIALOG_SIZE_Y,
    UI_FILE_DIALOG_HIGHLIGHT,
    UI_FILE_DIALOG,
    UI_FILE_DIALOG_TITLE,                         // 128 x 32
    UI_FILE_CLOSE_BUTTON,                         // 64 x 16: three of 16 x 16
    UI_FILE_TIP,                                  // 32 x 32
    UI_FILE_HINT_1,                               // 32 x 32, three types of hint
    UI_FILE_HINT_2,
    UI_FILE_HINT_3,
    UI_FILE_TITLE_BANNER,                         // 512 x 32
    UI_FILE_BUTTON,                               // 32 x 32
    UI_FILE_BUTTON_DOWN,
    UI_FILE_BUTTON_DISABLED,
    UI_FILE_BUTTON_SLIM,
    UI_FILE_BUTTON_SLIM_DOWN,
    UI_FILE_BUTTON_SLIM_DISABLED,
    UI_FILE_BUTTON_DEFAULT,                       // clicked by Enter or Escape
    UI_FILE_BUTTON_DEFAULT_DOWN,
    UI_FILE_GLOW,
    UI_FILE_CHECK_MARKS,                          // 128 x 32: six of 21 x 21
    UI_FILE_EXPAND_ARROWS,                        // 32 x 32: four of 16 x 16
    UI_FILE_SMALL_BUTTON,                         // 32 x 32
    UI_FILE_WINDOW_FRAME,                         // 32 x 32, by type of window
    UI_FILE_WINDOW_FRAME_1,
    UI_FILE_WINDOW_FRAME_2,
    UI_FILE_WINDOW_FRAME_4,
    UI_FILE_WINDOW_FRAME_PLAIN,
    UI_FILE_WINDOW_FRAME_OVER,
    UI_FILE_EDIT,                                 // 32 x 16
    UI_FILE_EDIT_FOCUS,
    UI_FILE_INPUT_MODES,                          // 128 x 128: 24 of 17 x 17
    UI_FILE_SCROLL_ARROWS,                        // 64 x 16: four of 16 x 16
    UI_FILE_SCROLL_ARROWS_SPINNER,
    UI_FILE_SCROLL_TRACK,                         // 16 x 16
    UI_FILE_SCROLL_THUMB,
    UI_FILE_DROP_LIST,                                // 128 x 32
    UI_FILE_DROP_LIST_OPEN,
    UI_FILE_DROP_LIST_DISABLED,
    UI_FILE_TAB_AREA,                             // 32 x 32
    UI_FILE_TAB,
    UI_FILE_TAB_CURRENT,
    UI_FILE_RADIO_MARKS,                          // laid out like UI_FILE_CHECK_MARKS
};
