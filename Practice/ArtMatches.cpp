#include "Practice/ArtMaps.h"
#include "Practice/ArtSigns.h"
#include "Ui/Game/Observe/ObArt.h"
#include "Ui/Game/Quest/Score.h"

namespace {

using namespace Signs;

constexpr u32 GOLD = 0xE0B848, STEEL = 0xC8D0D8;

// All three reach `r` from their middle.
void Swords(ArtCanvas& canvas, u32 color, ArtPoint at, f32 r) {
    for (f32 side : {-1.f, 1.f})
        for (const auto& [paint, grow] : {std::pair{INK, 2.f}, {color, 0.f}}) {
            const auto point = [&](f32 x, f32 y) { return ArtPoint{at.x + side * x * r, at.y + y * r}; };
            canvas.Line(ArtRgb(paint), point(-.75f, .75f), point(.75f, -.75f), r / 6 + grow);
            canvas.Line(ArtRgb(paint), point(-.65f, .25f), point(-.25f, .65f), r / 7 + grow);
        }
}
void Cup(ArtCanvas& canvas, u32 color, ArtPoint at, f32 r) {
    for (const auto& [paint, grow] : {std::pair{INK, 2.f}, {color, 0.f}}) {
        const auto point = [&](f32 x, f32 y) { return ArtPoint{at.x + x * r, at.y + y * r}; };
        for (f32 side : {-.55f, .55f})
            Ring(canvas, ArtRgb(paint), point(side, -.4f), r / 4, r / 10 + grow);
        canvas.Line(ArtRgb(paint), point(0, 0), point(0, .7f), r / 5 + grow);
        canvas.Line(ArtRgb(paint), point(-.35f, .75f), point(.35f, .75f), r / 5 + grow);
        canvas.Fill(ArtRgb(paint), [&](f32 x, f32 y) {
            const ArtPoint rim = point(0, -.75f);
            return std::max(std::hypot(x - rim.x, (y - rim.y) * .6f) - .58f * r, rim.y - y) - grow / 2;
        });
    }
}
void Shield(ArtCanvas& canvas, u32 color, ArtPoint at, f32 size) {
    for (const auto& [paint, r] : {std::pair{INK, size * .75f}, {color, size * .75f - 1.5f}})
        canvas.Polygon(ArtRgb(paint), {{at.x - r, at.y - r}, {at.x + r, at.y - r}, {at.x + r, at.y + r / 2},
                                       {at.x, at.y + r * 1.3f}, {at.x - r, at.y + r / 2}});
}

void Plate(ArtCanvas& canvas, u32 color) {
    const f32 half = f32(canvas.width) / 2;
    for (const auto& [paint, inset] : {std::pair{EDGE, 0.f}, {color, 1.5f}})
        canvas.Fill(ArtRgb(paint), [&](f32 x, f32 y) {
            return std::max(std::abs(x - half), std::abs(y - half)) - half + inset;
        });
}

template <typename Draw>
ContentFile FileOf(const UiSheet& sheet, u32 count, Draw draw) {
    return {{sheet.file}, Cells(sheet.size, sheet.cell, count, draw)};
}

}  // namespace

void ContentAddMatchArt(std::vector<ContentFile>& files) {
    files.push_back(FileOf(OB_MATCH_ICONS, 31, [](ArtCanvas& canvas, u32 cell, ArtPoint middle) {
        if (cell == 0 || cell == 30)
            Shield(canvas, cell ? 0xC05040 : 0x4A78C0, middle, 11);
        else if (cell < 3)
            Swords(canvas, cell == 1 ? STEEL : GOLD, middle, 11);
        else
            Cup(canvas, cell == 3 ? GOLD : STEEL, middle, 11);
    }));
    files.push_back(FileOf(OB_BATTLE_IMAGES, 4, [](ArtCanvas& canvas, u32 cell, ArtPoint middle) {
        constexpr u32 grounds[] = {0x30402C, 0x283850, 0x483048, 0x582820};
        Plate(canvas, grounds[cell]);
        if (cell == 1)
            Shield(canvas, 0x4A78C0, middle, 26);
        if (cell != 2)
            Swords(canvas, STEEL, middle, 26);
        if (cell >= 2)
            Cup(canvas, GOLD, middle, cell == 2 ? 26 : 18);
    }));
    files.push_back(FileOf(OB_SORT_ICONS, 4, [](ArtCanvas& canvas, u32 cell, ArtPoint) {
        constexpr f32 rows[2][4] = {{6, 10, 14, 18}, {6, 9, 15, 18}};
        for (f32 y : rows[cell / 2])
            canvas.Line(ArtRgb(cell % 2 ? WHITE : LIGHT), {7, y}, {17, y}, 2);
    }));
    files.push_back({{OB_FILE_PAIR_BRACKET}, Single(64, [](ArtCanvas& canvas, ArtPoint) {
        canvas.Line(ArtRgb(LIGHT), {21, 16}, {21, 48}, 2);
        for (f32 y : {16, 48})
            canvas.Line(ArtRgb(LIGHT), {21, y}, {28, y}, 2.5f);
    })});
    files.push_back({{SCORE_FILE_ICONS}, Cells({512, 128}, {52, 52}, 18, [](ArtCanvas& canvas, u32 cell, ArtPoint at) {
        constexpr void (*signs[])(ArtCanvas&, u32, ArtPoint, f32) = {Shield, Swords, Cup};
        signs[cell % std::size(signs)](canvas, 0xE05848, at, 24);      // red, which the tints begin with
    })});
}
