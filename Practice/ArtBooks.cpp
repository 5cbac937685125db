#include "Engine/Model/MdlLoad.h"
#include "Practice/ArtMaps.h"
#include "Practice/ArtPainting.h"
#include "Practice/ArtSigns.h"
#include "Ui/Game/Book/BkArt.h"

namespace {

using namespace Signs;

constexpr u32 PAPER = 0xEADBB8, SEPIA = 0x5A4020, LEATHER = 0x5A2C1C;

// A sheet at the upper left, stained, and darker towards its edges.
ArtFile Paper(u32 width, FrameSize used, u32 color = PAPER) {
    constexpr u32 height = 512;
    return Paint(width, height, [&](f32 u, f32 v) {
        const f32 x = u * f32(width), y = v * height;
        const f32 edge = std::max(std::min({x, y, used.width - x, used.height - y}), 0.f);
        const f32 light = (.92f + .1f * ArtNoise(x / 60, y / 60, 3)) * (1 - .14f * std::exp(-edge / 10)) *
                          (edge < 1.5f ? .6f : 1);
        const ArtColor base = ArtRgb(color);
        return ArtColor{base.r * light, base.g * light, base.b * light * light, 1};
    });
}

void Cross(ArtCanvas& canvas, u32 color, ArtPoint at, f32 r) {
    for (f32 side : {-r, r})
        canvas.Line(ArtRgb(color), {at.x - r, at.y - side}, {at.x + r, at.y + side}, 3);
}

ArtFile Tab(bool isForContents) {
    return Cells({64, 128}, {64, 36}, 3, [&](ArtCanvas& canvas, u32 state, ArtPoint middle) {
        constexpr u32 leathers[] = {LEATHER, 0x7C4028, 0x3C1C10};
        const ArtPoint inBook = {isForContents ? 64.f : 0, middle.y};
        canvas.Line(ArtRgb(INK), inBook, middle, 32);
        canvas.Line(ArtRgb(leathers[state]), inBook, middle, 29);
        if (!isForContents)
            return Cross(canvas, LIGHT, middle, 5);
        for (f32 y : {-6, 0, 6})
            canvas.Line(ArtRgb(LIGHT), {28, middle.y + y}, {42, middle.y + y}, 2);
    });
}

void Leaf(ArtCanvas& canvas, const ArtColor& color, ArtPoint at, f32 r, f32 thickness) {
    const ArtPoint corners[] = {{-.7f, -1}, {.3f, -1}, {.7f, -.6f}, {.7f, 1}, {-.7f, 1}, {-.7f, -1}};
    for (u32 i = 1; i < std::size(corners); ++i)
        canvas.Line(color, {at.x + r * corners[i - 1].x, at.y + r * corners[i - 1].y},
                    {at.x + r * corners[i].x, at.y + r * corners[i].y}, thickness);
}

ArtFile Slot(u32 ground) {
    return Paint(64, 64, [=](f32 u, f32 v) {
        const f32 edge = 64 * std::min({u, v, 1 - u, 1 - v});
        return edge < 2 ? ArtColor{} : edge < 3.5f ? ArtRgb(EDGE) : ArtRgb(ground, .6f);
    });
}

}  // namespace

void ContentAddBookArt(std::vector<ContentFile>& files) {
    files.push_back({{BOOK_FILE_LEFT_PAGE, BOOK_FILE_LEFT_IMAGE_PAGE, BOOK_FILE_RIGHT_PAGE, BOOK_FILE_MODEL_PAGE},
                     Paper(256, BOOK_PAGE_SIZE)});
    files.push_back({{BOOK_FILE_MODEL_BAND}, Paper(128, {128, BOOK_PAGE_SIZE.height})});
    files.push_back({{BOOK_FILE_LETTER}, Paper(512, {400, 500})});
    files.push_back({{BOOK_FILE_GRID}, Paper(256, {256, 256}, LEATHER)});
    files.push_back({{BOOK_FILE_MODEL_SLOT}, Slot(0xB8A478)});
    files.push_back({{BOOK_FILE_GRID_SLOT}, Slot(INK)});
    for (u32 file : {BOOK_FILE_SHADOW_LEFT, BOOK_FILE_SHADOW_RIGHT})
        files.push_back({{file}, Paint(32, 32, [&](f32 u, f32) {
            return ArtRgb(INK, .4f * std::pow(file == BOOK_FILE_SHADOW_LEFT ? 1 - u : u, 3.f));
        })});
    files.push_back({{BOOK_FILE_CORNER}, Single(64, [](ArtCanvas& canvas, ArtPoint) {
        canvas.Polygon(ArtRgb(0xB8A478), {{62, 38}, {62, 63}, {37, 63}});
        canvas.Polygon(ArtRgb(SEPIA, .5f), {{38, 39}, {63, 37}, {36, 64}});
        canvas.Polygon(ArtRgb(0xF8EED4), {{40, 41}, {61, 39}, {38, 62}});
    })});
    files.push_back({{BOOK_FILE_MISSING_PAGE}, Single(128, [](ArtCanvas& canvas, ArtPoint) {
        Leaf(canvas, ArtRgb(0xB09C70), {50, 51}, 44, 3);
    })});
    files.push_back({{BOOK_FILE_ICONS}, Cells({256, 64}, {32, 32}, 15, [](ArtCanvas& canvas, u32 cell, ArtPoint at) {
        const bool isFilled = cell / 3 == BOOK_ICON_FILLED;
        const ArtColor ink = ArtRgb(isFilled ? SEPIA : cell % 3 == 1 ? 0x48A028 : 0x2C6818);
        Leaf(canvas, ink, at, 9, 1.5f);
        for (f32 y : {-4, 0, 4})
            if (isFilled || y == 0)
                canvas.Line(ink, {at.x - 3, at.y + y}, {at.x + 3, at.y + y}, 1.5f);
        if (!isFilled)
            canvas.Line(ink, {at.x, at.y - 3}, {at.x, at.y + 3}, 1.5f);
    })});
    files.push_back({{BOOK_FILE_CLOSE_TAB}, Tab(false)});
    files.push_back({{BOOK_FILE_CONTENTS_TAB}, Tab(true)});
    files.push_back({{BOOK_FILE_SCROLL_ARROWS}, Sheet(4, 1, 16, [](ArtCanvas& canvas, u32 cell, ArtPoint at) {
        const f32 turns = cell % 2 ? 0 : .5f;
        canvas.Polygon(ArtRgb(cell < 2 ? SEPIA : INK),
                       {Around(at, turns, 6), Around(at, turns + .33f, 6), Around(at, turns - .33f, 6)});
    })});
    files.push_back({{BOOK_FILE_SCROLL_THUMB}, Single(16, [](ArtCanvas& canvas, ArtPoint at) {
        Disc(canvas, ArtRgb(SEPIA), at, 4);
    })});
    ArtCanvas cover(256, 512);
    ArtPaintLand(cover, ArtLand::Dusk, 4);
    ArtPaintMedallion(cover, ArtEmblem::Book, {120, 160}, 80);
    files.push_back({{339651, 339653, 339655, 339657, 346497}, cover.ToTga()});
    // On the pages, each with its number. Those of finds are the icons of models.
    std::vector<u32> pictures = {153951, 281760, 284836, 284839, 9403};
    const size_t finds = pictures.size();
    for (u32 file = 332817; file <= 332841; file += 2)
        pictures.push_back(file);
    for (u32 i = 0; i < pictures.size(); ++i) {
        const u32 side = i < finds ? 64 : 128;
        ArtCanvas picture(side, side);
        ArtPaintLand(picture, ArtLand(i % u32(ArtLand::Count)), i);
        ArtPaintNumber(picture, i + 1, {f32(side) / 2, f32(side) / 2}, f32(side) / 3);
        files.push_back({{pictures[i]}, picture.ToTga(), u8(i < finds ? MDL_STREAM_UI_IMAGE : 0)});
    }
    files.push_back({{BOOK_FILE_SCROLL_TRACK}, Single(16, [](ArtCanvas& canvas, ArtPoint) {
        canvas.Line(ArtRgb(SEPIA, .4f), {8, 0}, {8, 16}, 2);
    })});
}
