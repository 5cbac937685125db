#include "Practice/ArtMaps.h"
#include "Practice/ArtIcons.h"
#include "Ui/Game/Observe/ObArt.h"
#include "Ui/Game/Quest/Score.h"

namespace {

using namespace Icons;

constexpr u32 GOLD = 0xE0B848, STEEL = 0xC8D0D8, BLUE = 0x4A78C0;

// The next three icons fill a circle with the given radius.
void DrawSwords(ArtCanvas& canvas, u32 color, ArtPoint centre, f32 radius) {
    for (f32 side : {-1.f, 1.f})
        for (const auto& [layerColor, border] : {std::pair{INK, 2.f}, {color, 0.f}}) {
            const auto point = [&](f32 x, f32 y) {
                return ArtPoint{centre.x + side * x * radius, centre.y + y * radius};
            };
            canvas.Line(ArtRgb(layerColor), point(-.75f, .75f), point(.75f, -.75f), radius / 6 + border);
            canvas.Line(ArtRgb(layerColor), point(-.65f, .25f), point(-.25f, .65f), radius / 7 + border);
        }
}
void DrawCup(ArtCanvas& canvas, u32 color, ArtPoint centre, f32 radius) {
    for (const auto& [layerColor, border] : {std::pair{INK, 2.f}, {color, 0.f}}) {
        const auto point = [&](f32 x, f32 y) { return ArtPoint{centre.x + x * radius, centre.y + y * radius}; };
        for (f32 side : {-.55f, .55f})
            Ring(canvas, ArtRgb(layerColor), point(side, -.4f), radius / 4, radius / 10 + border);
        canvas.Line(ArtRgb(layerColor), point(0, 0), point(0, .7f), radius / 5 + border);
        canvas.Line(ArtRgb(layerColor), point(-.35f, .75f), point(.35f, .75f), radius / 5 + border);
        canvas.Fill(ArtRgb(layerColor), [&](f32 x, f32 y) {
            const ArtPoint rim = point(0, -.75f);
            return std::max(std::hypot(x - rim.x, (y - rim.y) * .6f) - .58f * radius, rim.y - y) - border / 2;
        });
    }
}
void DrawShield(ArtCanvas& canvas, u32 color, ArtPoint centre, f32 radius) {
    for (const auto& [layerColor, halfSize] : {std::pair{INK, radius * .75f}, {color, radius * .75f - 1.5f}})
        canvas.Polygon(ArtRgb(layerColor), {{centre.x - halfSize, centre.y - halfSize},
                                            {centre.x + halfSize, centre.y - halfSize},
                                            {centre.x + halfSize, centre.y + halfSize / 2},
                                            {centre.x, centre.y + halfSize * 1.3f},
                                            {centre.x - halfSize, centre.y + halfSize / 2}});
}

void DrawPlate(ArtCanvas& canvas, u32 color) {
    const f32 half = f32(canvas.width) / 2;
    for (const auto& [layerColor, inset] : {std::pair{EDGE, 0.f}, {color, 1.5f}})
        canvas.Fill(ArtRgb(layerColor), [&](f32 x, f32 y) {
            return std::max(std::abs(x - half), std::abs(y - half)) - half + inset;
        });
}

template <typename Draw>
ContentFile PaintSheetFile(const UiSheet& sheet, u32 count, Draw draw) {
    return {{sheet.file}, PaintCells(sheet.size, sheet.cell, count, draw)};
}

void DrawMatchIcon(ArtCanvas& canvas, u32 cell, ArtPoint middle) {
    // All other cells are for events.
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

// Draws four lines of text, which are closer together in pairs in the last two cells. Every second cell is highlighted.
void DrawSortIcon(ArtCanvas& canvas, u32 cell, ArtPoint) {
    constexpr f32 plainList[] = {6, 10, 14, 18}, pairs[] = {6, 9, 15, 18};
    const bool isHighlighted = cell % 2;
    for (f32 y : cell < 2 ? plainList : pairs)
        canvas.Line(ArtRgb(isHighlighted ? WHITE : LIGHT), {7, y}, {17, y}, 2);
}

void DrawPairBracket(ArtCanvas& canvas, ArtPoint) {
    constexpr f32 left = 21, right = 28, top = 16, bottom = 48;
    canvas.Line(ArtRgb(LIGHT), {left, top}, {left, bottom}, 2);
    canvas.Line(ArtRgb(LIGHT), {left, top}, {right, top}, 2.5f);
    canvas.Line(ArtRgb(LIGHT), {left, bottom}, {right, bottom}, 2.5f);
}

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
