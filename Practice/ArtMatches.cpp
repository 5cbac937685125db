#include "Practice/ArtMaps.h"
#include "Practice/ArtIcons.h"
#include "Ui/Game/Observe/ObArt.h"
#include "Ui/Game/Quest/Score.h"

namespace {

using namespace Icons;

constexpr u32 GOLD = 0xE0B848, STEEL = 0xC8D0D8, BLUE = 0x4A78C0;

// The next three icons fill a circle with the given radius. Each is drawn twice: a little larger in a dark colour, then
// in its own colour.

// Draws two crossed swords with a dark border.
void DrawSwords(ArtCanvas& canvas, u32 color, ArtPoint centre, f32 radius) {
    const auto drawSword = [&](const ArtColor& layerColor, f32 side, f32 border) {
        const auto point = [&](f32 x, f32 y) { return ArtPoint{centre.x + side * x * radius, centre.y + y * radius}; };
        canvas.Line(layerColor, point(-.75f, .75f), point(.75f, -.75f), radius / 6 + border);      // the blade
        canvas.Line(layerColor, point(-.65f, .25f), point(-.25f, .65f), radius / 7 + border);      // the guard
    };
    for (f32 side : {-1.f, 1.f}) {
        drawSword(ArtRgb(INK), side, 2);
        drawSword(ArtRgb(color), side, 0);
    }
}

// Draws a cup with two handles, enlarged by half of `border` on each side.
void DrawCupLayer(ArtCanvas& canvas, const ArtColor& color, ArtPoint centre, f32 radius, f32 border) {
    const auto point = [&](f32 x, f32 y) { return ArtPoint{centre.x + x * radius, centre.y + y * radius}; };
    const ArtPoint leftHandle = point(-.55f, -.4f), rightHandle = point(.55f, -.4f);
    Ring(canvas, color, leftHandle, radius / 4, radius / 10 + border);
    Ring(canvas, color, rightHandle, radius / 4, radius / 10 + border);
    canvas.Line(color, point(0, 0), point(0, .7f), radius / 5 + border);                   // the stem
    canvas.Line(color, point(-.35f, .75f), point(.35f, .75f), radius / 5 + border);        // the foot
    // The bowl is the lower half of an ellipse.
    const ArtPoint rim = point(0, -.75f);
    canvas.Fill(color, [&](f32 x, f32 y) {
        const f32 fromEllipse = std::hypot(x - rim.x, (y - rim.y) * .6f) - .58f * radius;
        const f32 aboveRim = rim.y - y;
        return std::max(fromEllipse, aboveRim) - border / 2;       // `max` cuts off what is above the rim
    });
}
void DrawCup(ArtCanvas& canvas, u32 color, ArtPoint centre, f32 radius) {
    DrawCupLayer(canvas, ArtRgb(INK), centre, radius, 2);
    DrawCupLayer(canvas, ArtRgb(color), centre, radius, 0);
}

void DrawShieldLayer(ArtCanvas& canvas, u32 color, ArtPoint centre, f32 halfWidth) {
    const f32 left = centre.x - halfWidth, right = centre.x + halfWidth;
    const f32 top = centre.y - halfWidth, sideEnd = centre.y + halfWidth / 2, tip = centre.y + halfWidth * 1.3f;
    canvas.Polygon(ArtRgb(color), {{left, top}, {right, top}, {right, sideEnd}, {centre.x, tip}, {left, sideEnd}});
}
void DrawShield(ArtCanvas& canvas, u32 color, ArtPoint centre, f32 radius) {
    DrawShieldLayer(canvas, INK, centre, radius * .75f);
    DrawShieldLayer(canvas, color, centre, radius * .75f - 1.5f);
}

// Fills the canvas, with a border in another colour.
void DrawPlate(ArtCanvas& canvas, u32 color) {
    const f32 half = f32(canvas.width) / 2;
    const auto fill = [&](u32 layerColor, f32 inset) {
        canvas.Fill(ArtRgb(layerColor), [&](f32 x, f32 y) {
            return std::max(std::abs(x - half), std::abs(y - half)) - half + inset;
        });
    };
    fill(EDGE, 0);
    fill(color, 1.5f);
}

template <typename Draw>
ContentFile PaintSheetFile(const UiSheet& sheet, u32 count, Draw draw) {
    return {{sheet.file}, PaintCells(sheet.size, sheet.cell, count, draw)};
}

// Draws the icon for a type of match. The client chooses the cell by the match's event, or else by its map.
void DrawMatchIcon(ArtCanvas& canvas, u32 cell, ArtPoint middle) {
    // All cells that aren't listed are for events.
    enum : u32 { GUILD_BATTLE = 0, SMALL_PARTIES = 1, LARGE_PARTIES = 2, FINAL = 3, FACTION_BATTLE = 30 };
    constexpr f32 radius = 11;
    switch (cell) {
    case GUILD_BATTLE: return DrawShield(canvas, BLUE, middle, radius);
    case FACTION_BATTLE: return DrawShield(canvas, 0xC05040, middle, radius);
    case SMALL_PARTIES: return DrawSwords(canvas, STEEL, middle, radius);
    case LARGE_PARTIES: return DrawSwords(canvas, GOLD, middle, radius);
    case FINAL: return DrawCup(canvas, GOLD, middle, radius);
    default: return DrawCup(canvas, STEEL, middle, radius);
    }
}

// Draws the image for a type of battle.
void DrawBattleImage(ArtCanvas& canvas, u32 cell, ArtPoint middle) {
    enum : u32 { CHALLENGE, RATED_BATTLE, TOURNAMENT_ENTRY, TOURNAMENT_MATCH };
    constexpr u32 backgrounds[] = {0x30402C, 0x283850, 0x483048, 0x582820};
    DrawPlate(canvas, backgrounds[cell]);
    switch (cell) {
    case CHALLENGE:
        DrawSwords(canvas, STEEL, middle, 26);
        break;
    case RATED_BATTLE:
        DrawShield(canvas, BLUE, middle, 26);
        DrawSwords(canvas, STEEL, middle, 26);
        break;
    case TOURNAMENT_ENTRY:
        DrawCup(canvas, GOLD, middle, 26);
        break;
    case TOURNAMENT_MATCH:
        DrawSwords(canvas, STEEL, middle, 26);
        DrawCup(canvas, GOLD, middle, 18);
        break;
    }
}

// Draws four lines, the symbol for a list. In the last two cells, the lines are grouped in pairs. Every second cell is
// highlighted.
void DrawSortIcon(ArtCanvas& canvas, u32 cell, ArtPoint) {
    constexpr f32 plainList[] = {6, 10, 14, 18}, pairs[] = {6, 9, 15, 18};
    const bool isPlainList = cell < 2;
    const bool isHighlighted = cell % 2;
    for (f32 y : isPlainList ? plainList : pairs)
        canvas.Line(ArtRgb(isHighlighted ? WHITE : LIGHT), {7, y}, {17, y}, 2);
}

// Draws the bracket that connects two matches of a tournament.
void DrawPairBracket(ArtCanvas& canvas, ArtPoint) {
    constexpr f32 left = 21, right = 28, top = 16, bottom = 48;
    canvas.Line(ArtRgb(LIGHT), {left, top}, {left, bottom}, 2);
    canvas.Line(ArtRgb(LIGHT), {left, top}, {right, top}, 2.5f);
    canvas.Line(ArtRgb(LIGHT), {left, bottom}, {right, bottom}, 2.5f);
}

// Draws the icons of scores. There are more scores than icons, so the icons repeat.
void DrawScoreIcon(ArtCanvas& canvas, u32 cell, ArtPoint middle) {
    constexpr u32 red = 0xE05848;                   // the hue that the tints start from
    constexpr f32 radius = 24;
    switch (cell % 3) {
    case 0: return DrawShield(canvas, red, middle, radius);
    case 1: return DrawSwords(canvas, red, middle, radius);
    default: return DrawCup(canvas, red, middle, radius);
    }
}

}  // namespace

void ContentAddMatchArt(std::vector<ContentFile>& files) {
    files.push_back(PaintSheetFile(OB_MATCH_ICONS, 31, DrawMatchIcon));
    files.push_back(PaintSheetFile(OB_BATTLE_IMAGES, 4, DrawBattleImage));
    files.push_back(PaintSheetFile(OB_SORT_ICONS, 4, DrawSortIcon));
    files.push_back({{OB_FILE_PAIR_BRACKET}, PaintSingle(64, DrawPairBracket)});
    files.push_back({{SCORE_FILE_ICONS}, PaintCells({512, 128}, {52, 52}, 18, DrawScoreIcon)});
}
