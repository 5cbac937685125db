#pragma once
#include "Base/rtl/Types.h"

// Content files that the agent view uses directly.
enum AvFile : u32 {
    // Textures
    AV_FILE_SHADOW = 9087,
    AV_FILE_RING = 9089,
    AV_FILE_RING_HOSTILE = 9091,
    AV_FILE_BAR = 95099,                // 256 x 128, four strips: full, full and highlighted, empty, right end
    AV_FILE_POINTER = 104587,           // above the health bar of the selected agent
    AV_FILE_FOOTPRINTS = 87548,         // 4 x 2 cells
    AV_FILE_FOOTPRINT_BUMPS = 191423,
    AV_FILE_PARTY_ICON = 9125,
    AV_FILE_NAME_MARK = 379423,
    AV_FILE_NAME_PANEL = 143005,
    AV_FILE_BALLOON = 144538,
    AV_FILE_DIGITS_HEALED = 265565,     // 4 x 4 cells: the digits, minus, plus
    AV_FILE_DIGITS_OTHER = 265566,
    AV_FILE_DIGITS_TAKEN = 265567,
    AV_FILE_DIGITS_DEALT = 265568,
    AV_FILE_DIGITS_ENERGY = 265569,

    // Models
    AV_FILE_MOVE_MARKER = 9097,
    AV_FILE_FLAG_PARTY = 254690,
    AV_FILE_FLAG_1 = 254695,
    AV_FILE_FLAG_2 = 254696,
    AV_FILE_FLAG_3 = 254697,
    AV_FILE_NOCKED_ARROW = 8502,
    AV_FILE_PLAYER_MARK = 14930,
    AV_FILE_STATE_PROP = 195371,
    AV_FILE_SPARK = 9172,
    AV_FILE_SPARK_BLOCKED = 284021,
    AV_FILE_SPARK_CRITICAL = 80843,
    AV_FILE_DRAINED = 9182,
    AV_FILE_HEALED = 9185,
    AV_FILE_LEVEL_UP = 9190,
    AV_FILE_FIZZLE = 22223,
    AV_FILE_ITEM_GLINT = 23098,
    AV_FILE_ITEM_DROP = 84584,
};
