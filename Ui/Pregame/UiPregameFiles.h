#pragma once
#include "Base/rtl/Types.h"

// Images and sounds of the screens for selecting and creating characters, by their numbers in the archive.
enum UiPregameFile : u32 {
    UI_SOUND_CARD_HOVER = 175324,
    UI_SOUND_CARD_TURN = 175326,
    UI_SOUND_BUTTON = 175328,
    UI_SOUND_PICK = 175330,
    UI_SOUND_SLIDE = 175332,
    UI_SOUND_TYPE = 175334,

    UI_FILE_CARD_FRAME = 164307,                  // border of a whole card, upside down
    UI_FILE_CARD_EMPTY = 164398,
    UI_FILE_CARD_ROLEPLAY = 164471,
    UI_FILE_CARD_PVP = 164473,
    UI_FILE_SELECTOR_BAND = 200570,               // 512 x 256: its last columns are repeated in the middle
    UI_FILE_INFO_SHADOW = 296984,                 // 128 x 128
    UI_FILE_STAGE_RING = 164377,                  // model under the displayed character
    UI_FILE_STAGE_MARKER = 301072,                // model at its head

    UI_FILE_SLOT_ICONS = 122641,                  // 128 x 64: eight of 32 x 32
    UI_FILE_STEP_DOTS = 144533,                   // 64 x 64: four of 32 x 32
    UI_FILE_STEP_BAR = 164424,                    // 64 x 32
    UI_FILE_OPTION_FRAME = 164435,                // 64 x 64
    UI_FILE_OPTION_BACKGROUND = 164437,           // 128 x 128
    UI_FILE_LABEL_BACKGROUND = 164439,            // 256 x 64
    UI_FILE_SIZE_TRACK = 164459,                  // 256 x 32: a line that ends in a knob
    UI_FILE_SIZE_BAND = 164461,                   // 32 x 32
    UI_FILE_SIZE_MARKER = 164463,                 // 32 x 32
    UI_FILE_CAMERA_HELP = 175120,                 // 64 x 128
    UI_FILE_BOTTOM_SHADOW = 914'000,              // 64 x 64: a shadow behind the buttons at the bottom
};

constexpr u32 UI_FILES_REGION[] = {               // backgrounds of portraits, by the region of a map
    164400, 164406, 164414, 164418, 164410, 164402, 164422, 164404, 164420, 164408, 164416, 164412, 256676, 256674,
    256670, 256672, 256678, 283980, 283986, 283982, 283984, 293931, 256674, 283984, 164412, 164400, 164400,
};
constexpr u32 UI_FILES_CAMPAIGN_CARD[] = {164429, 164431, 205456};
constexpr u32 UI_FILES_CAMPAIGN_POSTER[] = {205458, 164433, 205460};
constexpr u32 UI_FILES_PROFESSION_CARD[] = {164455, 164451, 164447, 164449, 164445,
                                            164443, 164441, 164453, 205464, 205462};
constexpr u32 UI_FILES_SEX_CARD[] = {164467, 164465};
