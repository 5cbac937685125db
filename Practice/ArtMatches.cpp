#include "Practice/ArtMaps.h"
#include "Practice/ArtIcons.h"
#include "Ui/Game/Observe/ObArt.h"
#include "Ui/Game/Quest/Score.h"

namespace {

using namespace Icons;

constexpr u32 GOLD = 0xE0B848, STEEL = 0xC8D0D8;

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

}  // namespace

void ContentAddMatchArt(std::vector<ContentFile>& files) {
    files.push_back(PaintSheetFile(OB_MATCH_ICONS, 31, [](ArtCanvas& canvas, u32 cell, ArtPoint middle) {
        if (cell == 0 || cell == 30)
            DrawShield(canvas, cell ? 0xC05040 : 0x4A78C0, middle, 11);
        else if (cell < 3)
            DrawSwords(canvas, cell == 1 ? STEEL : GOLD, middle, 11);
        else
            DrawCup(canvas, cell == 3 ? GOLD : STEEL, middle, 11);
    }));
    files.push_back(PaintSheetFile(OB_BATTLE_IMAGES, 4, [](ArtCanvas& canvas, u32 cell, ArtPoint middle) {
        constexpr u32 backgrounds[] = {0x30402C, 0x283850, 0x483048, 0x582820};
        DrawPlate(canvas, backgrounds[cell]);
        if (cell == 1)
            DrawShield(canvas, 0x4A78C0, middle, 26);
        if (cell != 2)
            DrawSwords(canvas, STEEL, middle, 26);
        if (cell >= 2)
            DrawCup(canvas, GOLD, middle, cell == 2 ? 26 : 18);
    }));
    files.push_back(PaintSheetFile(OB_SORT_ICONS, 4, [](ArtCanvas& canvas, u32 cell, ArtPoint) {
        constexpr f32 rows[2][4] = {{6, 10, 14, 18}, {6, 9, 15, 18}};
        for (f32 y : rows[cell / 2])
            canvas.Line(ArtRgb(cell % 2 ? WHITE : LIGHT), {7, y}, {17, y}, 2);
    }));
    files.push_back({{OB_FILE_PAIR_BRACKET}, PaintSingle(64, [](ArtCanvas& canvas, ArtPoint) {
        canvas.Line(ArtRgb(LIGHT), {21, 16}, {21, 48}, 2);
        for (f32 y : {16, 48})
            canvas.Line(ArtRgb(LIGHT), {21, y}, {28, y}, 2.5f);
    })});
    files.push_back({{SCORE_FILE_ICONS}, PaintCells({512, 128}, {52, 52}, 18, [](auto& canvas, u32 i, ArtPoint middle) {
        constexpr void (*shapes[])(ArtCanvas&, u32, ArtPoint, f32) = {DrawShield, DrawSwords, DrawCup};
        constexpr u32 red = 0xE05848;               // the hue that the tints start from
        shapes[i % std::size(shapes)](canvas, red, middle, 24);
    })});
}
