#include "Engine/Model/MdlLoad.h"
#include "Practice/ArtMaps.h"
#include "Practice/ArtPainting.h"
#include "Practice/ArtIcons.h"
#include "Ui/Game/Book/BkArt.h"

namespace {

using namespace Icons;

constexpr u32 PAPER = 0xEADBB8, SEPIA = 0x5A4020, LEATHER = 0x5A2C1C;

// Paints a stained sheet of paper that is darker towards its edges. It is in the upper left of the texture.
ArtFile PaintPaper(u32 width, FrameSize paperSize, u32 color = PAPER) {
    constexpr u32 height = 512;
    return PaintPixels(width, height, [&](f32 u, f32 v) {
        const f32 x = u * f32(width), y = v * height;
        const f32 edgeDistance = std::max(std::min({x, y, paperSize.width - x, paperSize.height - y}), 0.f);
        const f32 light = (.92f + .1f * ArtNoise(x / 60, y / 60, 3)) * (1 - .14f * std::exp(-edgeDistance / 10)) *
                          (edgeDistance < 1.5f ? .6f : 1);
        const ArtColor base = ArtRgb(color);
        return ArtColor{base.r * light, base.g * light, base.b * light * light, 1};
    });
}

void PaintCross(ArtCanvas& canvas, u32 color, ArtPoint centre, f32 radius) {
    for (f32 side : {-radius, radius})
        canvas.Line(ArtRgb(color), {centre.x - radius, centre.y - side}, {centre.x + radius, centre.y + side}, 3);
}

ArtFile PaintTab(bool isForContents) {
    return PaintCells({64, 128}, {64, 36}, 3, [&](ArtCanvas& canvas, u32 state, ArtPoint middle) {
        constexpr u32 leathers[] = {LEATHER, 0x7C4028, 0x3C1C10};
        const ArtPoint inner = {isForContents ? 64.f : 0, middle.y};
        canvas.Line(ArtRgb(INK), inner, middle, 32);
        canvas.Line(ArtRgb(leathers[state]), inner, middle, 29);
        if (!isForContents)
            return PaintCross(canvas, LIGHT, middle, 5);
        for (f32 y : {-6, 0, 6})
            canvas.Line(ArtRgb(LIGHT), {28, middle.y + y}, {42, middle.y + y}, 2);
    });
}

void PaintLeaf(ArtCanvas& canvas, const ArtColor& color, ArtPoint centre, f32 radius, f32 thickness) {
    const ArtPoint corners[] = {{-.7f, -1}, {.3f, -1}, {.7f, -.6f}, {.7f, 1}, {-.7f, 1}, {-.7f, -1}};
    for (u32 i = 1; i < std::size(corners); ++i)
        canvas.Line(color, {centre.x + radius * corners[i - 1].x, centre.y + radius * corners[i - 1].y},
                    {centre.x + radius * corners[i].x, centre.y + radius * corners[i].y}, thickness);
}

ArtFile PaintSlot(u32 background) {
    return PaintPixels(64, 64, [=](f32 u, f32 v) {
        const f32 edgeDistance = 64 * std::min({u, v, 1 - u, 1 - v});
        return edgeDistance < 2 ? ArtColor{} : edgeDistance < 3.5f ? ArtRgb(EDGE) : ArtRgb(background, .6f);
    });
}

// Adds the covers of the books, and the images on their pages.
void AddImages(std::vector<ContentFile>& files) {
    const std::vector<u32> covers = {339651, 339653, 339655, 339657, 346497};
    constexpr u32 modelIcons[] = {153951, 281760, 284836, 284839, 9403}, firstPageImage = 332817,
                  lastPageImage = 332841;
    ArtCanvas cover(256, 512);
    ArtPaintLand(cover, ArtLand::Dusk, 4);
    ArtPaintMedallion(cover, ArtEmblem::Book, {120, 160}, 80);
    files.push_back({covers, cover.ToTga()});
    // The images are numbered, beginning with the icons of models.
    std::vector<u32> images(std::begin(modelIcons), std::end(modelIcons));
    for (u32 file = firstPageImage; file <= lastPageImage; file += 2)
        images.push_back(file);
    for (u32 i = 0; i < images.size(); ++i) {
        const bool isModelIcon = i < std::size(modelIcons);
        const u32 side = isModelIcon ? 64 : 128;
        ArtCanvas canvas(side, side);
        ArtPaintLand(canvas, ArtLand(i % u32(ArtLand::Count)), i);
        ArtPaintNumber(canvas, i + 1, {f32(side) / 2, f32(side) / 2}, f32(side) / 3);
        files.push_back({{images[i]}, canvas.ToTga(), u8(isModelIcon ? MDL_STREAM_UI_IMAGE : 0)});
    }
}

}  // namespace

void ContentAddBookArt(std::vector<ContentFile>& files) {
    files.push_back({{BOOK_FILE_LEFT_PAGE, BOOK_FILE_LEFT_IMAGE_PAGE, BOOK_FILE_RIGHT_PAGE, BOOK_FILE_MODEL_PAGE},
                     PaintPaper(256, BOOK_PAGE_SIZE)});
    files.push_back({{BOOK_FILE_MODEL_BAND}, PaintPaper(128, {128, BOOK_PAGE_SIZE.height})});
    files.push_back({{BOOK_FILE_LETTER}, PaintPaper(512, {400, 500})});
    files.push_back({{BOOK_FILE_GRID}, PaintPaper(256, {256, 256}, LEATHER)});
    files.push_back({{BOOK_FILE_MODEL_SLOT}, PaintSlot(0xB8A478)});
    files.push_back({{BOOK_FILE_GRID_SLOT}, PaintSlot(INK)});
    for (u32 file : {BOOK_FILE_SHADOW_LEFT, BOOK_FILE_SHADOW_RIGHT})
        files.push_back({{file}, PaintPixels(32, 32, [&](f32 u, f32) {
            return ArtRgb(INK, .4f * std::pow(file == BOOK_FILE_SHADOW_LEFT ? 1 - u : u, 3.f));
        })});
    files.push_back({{BOOK_FILE_CORNER}, PaintSingle(64, [](ArtCanvas& canvas, ArtPoint) {
        canvas.Polygon(ArtRgb(0xB8A478), {{62, 38}, {62, 63}, {37, 63}});
        canvas.Polygon(ArtRgb(SEPIA, .5f), {{38, 39}, {63, 37}, {36, 64}});
        canvas.Polygon(ArtRgb(0xF8EED4), {{40, 41}, {61, 39}, {38, 62}});
    })});
    files.push_back({{BOOK_FILE_MISSING_PAGE}, PaintSingle(128, [](ArtCanvas& canvas, ArtPoint) {
        PaintLeaf(canvas, ArtRgb(0xB09C70), {50, 51}, 44, 3);
    })});
    const auto paintIcon = [](ArtCanvas& canvas, u32 cell, ArtPoint centre) {
        const bool isFilled = cell / 3 == BOOK_ICON_FILLED;
        const ArtColor ink = ArtRgb(isFilled ? SEPIA : cell % 3 == 1 ? 0x48A028 : 0x2C6818);
        PaintLeaf(canvas, ink, centre, 9, 1.5f);
        for (f32 y : {-4, 0, 4})
            if (isFilled || y == 0)
                canvas.Line(ink, {centre.x - 3, centre.y + y}, {centre.x + 3, centre.y + y}, 1.5f);
        if (!isFilled)
            canvas.Line(ink, {centre.x, centre.y - 3}, {centre.x, centre.y + 3}, 1.5f);
    };
    files.push_back({{BOOK_FILE_ICONS}, PaintCells({256, 64}, {32, 32}, 15, paintIcon)});
    files.push_back({{BOOK_FILE_CLOSE_TAB}, PaintTab(false)});
    files.push_back({{BOOK_FILE_CONTENTS_TAB}, PaintTab(true)});
    files.push_back({{BOOK_FILE_SCROLL_ARROWS}, PaintSheet(4, 1, 16, [](ArtCanvas& canvas, u32 cell, ArtPoint centre) {
        const f32 turns = cell % 2 ? 0 : .5f;
        canvas.Polygon(ArtRgb(cell < 2 ? SEPIA : INK),
                       {PointOnCircle(centre, turns, 6), PointOnCircle(centre, turns + .33f, 6),
                        PointOnCircle(centre, turns - .33f, 6)});
    })});
    files.push_back({{BOOK_FILE_SCROLL_THUMB}, PaintSingle(16, [](ArtCanvas& canvas, ArtPoint centre) {
        Disc(canvas, ArtRgb(SEPIA), centre, 4);
    })});
    AddImages(files);
    files.push_back({{BOOK_FILE_SCROLL_TRACK}, PaintSingle(16, [](ArtCanvas& canvas, ArtPoint) {
        canvas.Line(ArtRgb(SEPIA, .4f), {8, 0}, {8, 16}, 2);
    })});
}
