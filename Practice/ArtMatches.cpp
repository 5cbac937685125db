#include "Practice/ArtMaps.h"
#include "Practice/ArtCanvas.h"
#include "Ui/Game/Observe/ObArt.h"
#include "Ui/Game/Quest/Score.h"

namespace {

using Palette::BRONZE, Palette::INK, Palette::LIGHT, Palette::WHITE;

constexpr u32 GOLD = 0xE0B848, STEEL = 0xC8D0D8, BLUE = 0x4A78C0;

// The next three icons fill a circle with the given radius around (0, 0). Each is drawn twice: a little larger in a
// dark colour, then in its own colour.

// Draws two crossed swords with a dark border.
void DrawSwords(ArtCanvas& canvas, u32 color, f32 radius) {
    const auto drawSword = [&](u32 layerColor, f32 side, f32 border) {
        const auto point = [&](f32 x, f32 y) { return ArtPoint{side * x * radius, y * radius}; };
        canvas.Line(layerColor, point(-.75f, .75f), point(.75f, -.75f), radius / 6 + border);      // the blade
        canvas.Line(layerColor, point(-.65f, .25f), point(-.25f, .65f), radius / 7 + border);      // the guard
    };
    for (f32 side : {-1.f, 1.f}) {
        drawSword(INK, side, 2);
        drawSword(color, side, 0);
    }
}

// Draws a cup with two handles, enlarged by half of `border` on each side.
void DrawCupLayer(ArtCanvas& canvas, u32 color, f32 radius, f32 border) {
    for (f32 side : {-.55f, .55f})
        canvas.Ring(color, {side * radius, -.4f * radius}, radius / 4, radius / 10 + border);
    canvas.Line(color, {0, 0}, {0, .7f * radius}, radius / 5 + border);                            // the stem
    canvas.Line(color, {-.35f * radius, .75f * radius}, {.35f * radius, .75f * radius}, radius / 5 + border);
    // The bowl is the lower half of an ellipse.
    const ArtPoint rim = canvas.ToPixels({0, -.75f * radius});
    canvas.Fill(color, [&](f32 x, f32 y) {
        const f32 fromEllipse = std::hypot(x - rim.x, (y - rim.y) * .6f) - .58f * radius;
        const f32 aboveRim = rim.y - y;
        return std::max(fromEllipse, aboveRim) - border / 2;       // `max` cuts off what is above the rim
    });
}
void DrawCup(ArtCanvas& canvas, u32 color, f32 radius) {
    DrawCupLayer(canvas, INK, radius, 2);
    DrawCupLayer(canvas, color, radius, 0);
}

void DrawShieldLayer(ArtCanvas& canvas, u32 color, f32 size) {
    canvas.Polygon(color, {{-size, -size}, {size, -size}, {size, size / 2}, {0, size * 1.3f}, {-size, size / 2}});
}
void DrawShield(ArtCanvas& canvas, u32 color, f32 radius) {
    DrawShieldLayer(canvas, INK, radius * .75f);
    DrawShieldLayer(canvas, color, radius * .75f - 1.5f);
}

template <typename Draw>
ContentFile PaintSheetFile(const UiSheet& sheet, u32 count, Draw draw) {
    const auto drawCell = [&](ArtCanvas& canvas, u32 cell) {
        canvas.origin = canvas.Middle();
        draw(canvas, cell);
    };
    return {{sheet.file}, ArtPaintSheet({sheet.size, sheet.cell, count}, drawCell)};
}

// Draws the icon for a type of match. The client chooses the cell by the match's event, or else by its map.
void DrawMatchIcon(ArtCanvas& canvas, u32 cell) {
    // All cells that aren't listed are for events.
    enum : u32 { GUILD_BATTLE = 0, SMALL_PARTIES = 1, LARGE_PARTIES = 2, FINAL = 3, FACTION_BATTLE = 30 };
    constexpr f32 radius = 11;
    switch (cell) {
    case GUILD_BATTLE: return DrawShield(canvas, BLUE, radius);
    case FACTION_BATTLE: return DrawShield(canvas, 0xC05040, radius);
    case SMALL_PARTIES: return DrawSwords(canvas, STEEL, radius);
    case LARGE_PARTIES: return DrawSwords(canvas, GOLD, radius);
    case FINAL: return DrawCup(canvas, GOLD, radius);
    default: return DrawCup(canvas, STEEL, radius);
    }
}

// Draws the image for a type of battle.
void DrawBattleImage(ArtCanvas& canvas, u32 cell) {
    enum : u32 { CHALLENGE, RATED_BATTLE, TOURNAMENT_ENTRY, TOURNAMENT_MATCH };
    constexpr u32 backgrounds[] = {0x30402C, 0x283850, 0x483048, 0x582820};
    canvas.InnerBox(BRONZE, 0);
    canvas.InnerBox(backgrounds[cell], 1.5f);
    switch (cell) {
    case CHALLENGE:
        DrawSwords(canvas, STEEL, 26);
        break;
    case RATED_BATTLE:
        DrawShield(canvas, BLUE, 26);
        DrawSwords(canvas, STEEL, 26);
        break;
    case TOURNAMENT_ENTRY:
        DrawCup(canvas, GOLD, 26);
        break;
    case TOURNAMENT_MATCH:
        DrawSwords(canvas, STEEL, 26);
        DrawCup(canvas, GOLD, 18);
        break;
    }
}

// Draws four lines, the symbol for a list. In the last two cells, the lines are grouped in pairs. Every second cell is
// highlighted.
void DrawSortIcon(ArtCanvas& canvas, u32 cell) {
    constexpr f32 plainList[] = {-6, -2, 2, 6}, pairs[] = {-6, -3, 3, 6};
    const bool isPlainList = cell < 2;
    const bool isHighlighted = cell % 2;
    for (f32 y : isPlainList ? plainList : pairs)
        canvas.Line(isHighlighted ? WHITE : LIGHT, {-5, y}, {5, y}, 2);
}

// Draws the bracket that connects two matches of a tournament.
void DrawPairBracket(ArtCanvas& canvas) {
    constexpr f32 left = 21, right = 28, top = 16, bottom = 48;
    canvas.Line(LIGHT, {left, top}, {left, bottom}, 2);
    canvas.Line(LIGHT, {left, top}, {right, top}, 2.5f);
    canvas.Line(LIGHT, {left, bottom}, {right, bottom}, 2.5f);
}

// Draws the icons of scores. There are more scores than icons, so the icons repeat.
void DrawScoreIcon(ArtCanvas& canvas, u32 cell) {
    constexpr u32 red = 0xE05848;                   // the hue that the tints start from
    constexpr f32 radius = 24;
    switch (cell % 3) {
    case 0: return DrawShield(canvas, red, radius);
    case 1: return DrawSwords(canvas, red, radius);
    default: return DrawCup(canvas, red, radius);
    }
}

}  // namespace

void ContentAddMatchArt(std::vector<ContentFile>& files) {
    files.push_back(PaintSheetFile(OB_MATCH_ICONS, 31, DrawMatchIcon));
    files.push_back(PaintSheetFile(OB_BATTLE_IMAGES, 4, DrawBattleImage));
    files.push_back(PaintSheetFile(OB_SORT_ICONS, 4, DrawSortIcon));
    files.push_back({{OB_FILE_PAIR_BRACKET}, ArtPaint(64, DrawPairBracket)});
    files.push_back(PaintSheetFile({SCORE_FILE_ICONS, {512, 128}, {52, 52}}, 18, DrawScoreIcon));
}
