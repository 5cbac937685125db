#pragma once
#include "Base/rtl/Types.h"

#include <span>
#include <string_view>
#include <vector>

// Draws the images of the practice interface: boxes, icons, bars and the mouse pointer. All are uncompressed 32-bit TGA
// files with the top row first.

using ArtFile = std::vector<u8>;

enum class ArtIcon {
    None, Cross, Up, Down, Left, Right, Tick, Box, TickedBox, Dot, Minimise, Restore, Info, Question, Warning,
    Circle, SelectedCircle,
    Close,                                        // a cross in the upper part of the cell, next to a window's title
};
enum class ArtBox {
    Panel,
    Veil,                                         // a translucent panel above a coloured background
    Field,                                        // a panel in which text is being typed
    Raised, Pressed,                              // buttons
    Highlight,
    Mark,                                         // a highlight that extends two pixels beyond its row
    Hover,                                        // a Mark without the outline
    Glow,                                         // lightens what is below it; middle grey changes nothing
    Edge,                                         // only an outline
};
// Draws a box for nine-slice scaling: its corners keep their size when the client stretches it. The icon is at the
// right end. The top `emptyRows` rows stay empty.
ArtFile ArtDrawBox(u32 width, u32 height, ArtBox style, ArtIcon icon = ArtIcon::None, u32 emptyRows = 0);
// Draws the background of a button, with a dark lower edge. The client centres the label in the part above the edge.
ArtFile ArtDrawButton(ArtBox style);

struct ArtCell {
    ArtIcon icon;
    bool isHighlighted = false;
};
// Draws square cells with sides of `cellSize` pixels, row by row.
ArtFile ArtDrawSheet(u32 width, u32 height, u32 cellSize, const std::vector<ArtCell>& cells);

// Draws a bar with the colour 0xRRGGBB in the first `filledColumns` columns. The others are dark, or transparent if
// `isTranslucent`.
ArtFile ArtDrawBar(u32 width, u32 height, u32 color, u32 filledColumns, bool isTranslucent = false);
// Draws a mouse pointer with the colour 0xRRGGBB. The image has 32 x 32 pixels.
ArtFile ArtDrawPointer(u32 color);
// Draws a word in gold capitals. `glyphs` is a font file whose first character is "!".
ArtFile ArtDrawLogo(u32 width, u32 height, std::string_view word, std::span<const u8> glyphs);
