#pragma once
#include "Base/rtl/Types.h"

#include <span>
#include <string_view>
#include <vector>

// The pictures of the practice interface, drawn in code: frames, signs, bars and the pointer. All as uncompressed
// 32-bit TGA files, top row first.

using ArtFile = std::vector<u8>;

enum class ArtSign {
    None, Cross, Up, Down, Left, Right, Tick, Box, TickedBox, Dot, Minimise, Restore, Info, Question, Warning,
    Circle, ChosenCircle,
    Close,                                        // a cross in line with a window's title, whose cell lies lower
};
// A veil is a panel for a coloured ground, a field one that is being typed in, a mark a highlight that is laid two
// pixels around its row, and Hover a mark without its outline. A glow lightens what it is laid over: middle grey leaves
// it as it is.
enum class ArtBox { Panel, Veil, Field, Raised, Pressed, Highlight, Mark, Hover, Glow, Edge };
// To be drawn in nine parts. The sign stands at the right end; so many rows above the box are empty.
ArtFile ArtDrawBox(u32 width, u32 height, ArtBox look, ArtSign sign = ArtSign::None, u32 above = 0);
// A box with a dark lower edge. Labels of buttons are in the middle of the part above it.
ArtFile ArtDrawButton(ArtBox look);

struct ArtCell {
    ArtSign sign;
    bool lit = false;                             // as under the pointer
};
// Cells from left to right, then down.
ArtFile ArtDrawSheet(u32 width, u32 height, u32 cell, const std::vector<ArtCell>& cells);

// 0xRRGGBB up to a column; what is behind it is dark, or clear as the bar itself is.
ArtFile ArtDrawBar(u32 width, u32 height, u32 color, u32 filled, bool isClear = false);
ArtFile ArtDrawPointer(u32 size, u32 color);
// A word in gold capitals, from the glyphs of a font file that begins with "!".
ArtFile ArtDrawLogo(u32 width, u32 height, std::string_view word, std::span<const u8> glyphs);
