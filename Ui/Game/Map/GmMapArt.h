#pragma once
#include "Ui/UiMesh.h"

// The files for drawing the compass and the maps.
enum GmMapFile : u32 {
    MAP_FILE_BEYOND = 9153,                       // repeats beyond the map's edges, one texel per pixel
    MAP_FILE_PLAYER = 23867, MAP_FILE_OBSERVER = 158487,      // 32 x 32, pointing up
    MAP_FILE_DOTS = 50465,                        // 2 x 2 cells: two dots in the upper row. Strokes use the left one
    MAP_FILE_TARGET_RINGS = 50466,                // rings around the dots, in the same cells
    MAP_FILE_PING_RING = 49225, MAP_FILE_PING = 50468,
    MAP_FILE_FOOTPRINT = 66630,
    MAP_FILE_GRAIN = 72168, MAP_FILE_CLOUD_SHADOWS = 72304, MAP_FILE_HIGH_CLOUDS = 78880, MAP_FILE_CLOUDS = 78881,
    MAP_FILE_QUEST = 111829,                      // left half: the marker; right half: an arrow to the right
    MAP_FILE_BURST = 111831,
    MAP_FILE_EXPLORED_RAMP = 52024,               // opacity from unexplored to explored, along the diagonal
    MAP_FILE_MARKER_GLOW = 191421,
    MAP_FILE_FLAGS = 256682,                      // 4 x 2 cells: flags 0 to 3; below, the same for flags on a marker
    MAP_FILE_FRONTIER_0 = 265588, MAP_FILE_FRONTIER_1 = 265590,
    MAP_FILE_TABARD_FRAME = 175175,               // 32 x 32

    COMPASS_FILE_FACE = 143016, COMPASS_FILE_GLASS = 143015,
    COMPASS_FILE_ROSE = 143017,                   // rotates with the camera; north is up
    COMPASS_FILE_BUTTON_RING = 256680,
    COMPASS_FILE_BUTTONS = 256681,                // 4 x 8 cells

    COMPASS_SOUND_PING = 63533, COMPASS_SOUND_QUEST = 122702, COMPASS_SOUND_FLAG = 918'001,

    // Pointer images
    MAP_CURSOR_TRAVEL = 36880, MAP_CURSOR_ZOOM_IN = 52793, MAP_CURSOR_ZOOM_OUT = 52795, MAP_CURSOR_DRAG = 89821,
    MAP_CURSOR_REFUSED = 89820,                   // drawn over another pointer image
    COMPASS_CURSOR_FLAG = 265536,                 // for flag 0; add 2, 4 or 6 for flags 1 to 3
};

// Returns the texture coordinates of a square cell with sides of `side` texels. Cells are numbered row by row.
constexpr Rect MapArtCell(u32 cell, u32 columns, u32 rows, f32 side) {
    return UiTexels(Vec2{f32(cell % columns), f32(cell / columns)} * side, {side, side},
                    Vec2{f32(columns), f32(rows)} * side);
}
constexpr Rect MAP_QUEST_MARKER = MapArtCell(0, 2, 1, 32), MAP_QUEST_ARROW = MapArtCell(1, 2, 1, 32);
