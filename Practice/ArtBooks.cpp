#include "Practice/ModelFile.h"
#include "Practice/ArtMaps.h"
#include "Practice/ArtPainting.h"
#include "Ui/Game/Book/BkArt.h"

namespace {

using namespace Palette;

constexpr u32 PAPER = 0xEADBB8, SEPIA = 0x5A4020, LEATHER = 0x5A2C1C;
enum ButtonState : u32 { NORMAL, HOVERED, PRESSED, BUTTON_STATES };

// Paints a stained sheet of paper that is darker towards its edges. It is in the upper left of the texture.
ArtFile PaintPaper(u32 width, FrameSize paperSize, u32 color = PAPER) {
    constexpr u32 height = 512;
    const ArtColor base = color;
    return ArtCompute(width, height, [&](f32 u, f32 v) {
        const f32 x = u * f32(width), y = v * height;
        const f32 edgeDistance = std::max(std::min({x, y, paperSize.width - x, paperSize.height - y}), 0.f);
        const f32 stains = .92f + .1f * ArtNoise(x / 60, y / 60, 3);
        const f32 edgeShade = 1 - .14f * std::exp(-edgeDistance / 10);
        const f32 outline = edgeDistance < 1.5f ? .6f : 1;
        const f32 light = stains * edgeShade * outline;
        return ArtColor{base.r * light, base.g * light, base.b * light * light, 1};    // darker paper is yellower
    }).ToTga();
}

// Paints the symbol for the table of contents: three lines.
void PaintLines(ArtCanvas& canvas, u32 color, f32 left, f32 right, f32 middle) {
    for (f32 y : {-6, 0, 6})
        canvas.Line(color, {left, middle + y}, {right, middle + y}, 2);
}

void PaintCross(ArtCanvas& canvas, u32 color, ArtPoint centre, f32 radius) {
    for (f32 side : {-radius, radius})
        canvas.Line(color, {centre.x - radius, centre.y - side}, {centre.x + radius, centre.y + side}, 3);
}

// Paints a leather tab at the side of a book, in three states. The tab at the left side opens the table of contents,
// and the tab at the right side closes the book.
ArtFile PaintTab(bool isForContents) {
    return ArtPaintSheet({{64, 128}, {64, 36}, BUTTON_STATES}, [&](ArtCanvas& canvas, u32 state) {
        constexpr u32 leathers[BUTTON_STATES] = {LEATHER, 0x7C4028, 0x3C1C10};
        // A thick line with a round end, which begins at the edge next to the book.
        const ArtPoint middle = canvas.Middle();
        const ArtPoint bookEdge = {isForContents ? 64.f : 0, middle.y};
        canvas.Line(INK, bookEdge, middle, 32);
        canvas.Line(leathers[state], bookEdge, middle, 29);
        if (isForContents)
            PaintLines(canvas, LIGHT, 28, 42, middle.y);
        else
            PaintCross(canvas, LIGHT, middle, 5);
    });
}

// Paints the outline of a page with a cut corner, around (0, 0).
void PaintLeaf(ArtCanvas& canvas, const ArtColor& color, f32 radius, f32 thickness) {
    const f32 side = .7f * radius, cut = .4f * radius;
    const ArtPoint topLeft = {-side, -radius};
    canvas.Path(color, {topLeft, {side - cut, -radius}, {side, cut - radius}, {side, radius}, {-side, radius}, topLeft},
                thickness);
}

// Paints a translucent square with an outline and a transparent margin.
ArtFile PaintSlot(u32 background) {
    return ArtCompute(64, 64, [=](f32 u, f32 v) {
        const f32 edgeDistance = 64 * std::min({u, v, 1 - u, 1 - v});
        if (edgeDistance < 2)
            return ArtColor{};
        if (edgeDistance < 3.5f)
            return ArtRgb(BRONZE);
        return ArtRgb(background, .6f);
    }).ToTga();
}

// Paints the shadow of a fold, which is darkest at the left or the right edge.
ArtFile PaintFoldShadow(bool isAtLeft) {
    return ArtCompute(32, 32, [&](f32 u, f32) {
        const f32 nearness = isAtLeft ? 1 - u : u;
        return ArtRgb(INK, .4f * std::pow(nearness, 3.f));
    }).ToTga();
}

// Paints the curled corner of a right-hand page.
ArtFile PaintCorner() {
    return ArtPaint(64, [](ArtCanvas& canvas) {
        canvas.Polygon(0xB8A478, {{62, 38}, {62, 63}, {37, 63}});          // the next page
        canvas.Polygon(ArtRgb(SEPIA, .5f), {{38, 39}, {63, 37}, {36, 64}});        // the fold's shadow
        canvas.Polygon(0xF8EED4, {{40, 41}, {61, 39}, {38, 62}});          // the back of the page
    });
}

// Paints five icons, each in three states. A leaf with writing stands for a page that is already in the book. The
// others are for adding a page, and all show a leaf with a plus.
ArtFile PaintPageIcons() {
    constexpr u32 iconCount = 5;
    const auto paintCell = [](ArtCanvas& canvas, u32 cell) {
        const u32 icon = cell / BUTTON_STATES, state = cell % BUTTON_STATES;
        canvas.origin = canvas.Middle();
        if (icon == BOOK_ICON_FILLED) {
            PaintLeaf(canvas, SEPIA, 9, 1.5f);
            for (f32 y : {-4, 0, 4})
                canvas.Line(SEPIA, {-3, y}, {3, y}, 1.5f);
        } else {
            const u32 green = state == HOVERED ? 0x48A028 : 0x2C6818;
            PaintLeaf(canvas, green, 9, 1.5f);
            canvas.Line(green, {-3, 0}, {3, 0}, 1.5f);
            canvas.Line(green, {0, -3}, {0, 3}, 1.5f);
        }
    };
    return ArtPaintSheet({{256, 64}, {32, 32}, iconCount * BUTTON_STATES}, paintCell);
}

// Paints the arrows of a scroll bar.
ArtFile PaintScrollArrows() {
    enum { DOWN, UP, PRESSED_DOWN, PRESSED_UP, CELLS };
    return ArtPaintSheet({{16 * CELLS, 16}, {16, 16}, CELLS}, [](ArtCanvas& canvas, u32 cell) {
        const bool isUp = cell == UP || cell == PRESSED_UP;
        const bool isPressed = cell == PRESSED_DOWN || cell == PRESSED_UP;
        const f32 turns = isUp ? 0 : .5f;
        const ArtPoint centre = canvas.Middle();
        canvas.Polygon(isPressed ? INK : SEPIA,
                       {ArtPointOnCircle(centre, turns, 6), ArtPointOnCircle(centre, turns + .33f, 6),
                        ArtPointOnCircle(centre, turns - .33f, 6)});
    });
}

// Adds the image that all books have on their covers.
void AddCover(std::vector<ContentFile>& files) {
    const std::vector<u32> covers = {339651, 339653, 339655, 339657, 346497};
    ArtCanvas cover = ArtPaintLand(256, 512, ArtLand::Dusk, 4);
    ArtPaintMedallion(cover, ArtEmblem::Book, {120, 160}, 80);
    files.push_back({covers, cover.ToTga()});
}

// Paints a landscape with the number `index` + 1 on it.
ArtFile PaintNumberedLand(u32 side, u32 index) {
    const f32 middle = f32(side) / 2;
    ArtCanvas canvas = ArtPaintLand(side, side, ArtLand(index % u32(ArtLand::Count)), index);
    ArtPaintNumber(canvas, index + 1, {middle, middle}, f32(side) / 3);
    return canvas.ToTga();
}

// Adds the images on the pages: icons of item models, and landscapes.
void AddPageImages(std::vector<ContentFile>& files) {
    constexpr u32 modelIcons[] = {153951, 281760, 284836, 284839, 9403};
    constexpr u32 firstLandscape = 332817, lastLandscape = 332841;
    u32 index = 0;
    for (u32 file : modelIcons) {
        files.push_back({{file}, ModelWrite({.icon = PaintNumberedLand(64, index)})});
        ++index;
    }
    for (u32 file = firstLandscape; file <= lastLandscape; file += 2) {    // the books use every other number
        files.push_back({{file}, PaintNumberedLand(128, index)});
        ++index;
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
    files.push_back({{BOOK_FILE_SHADOW_LEFT}, PaintFoldShadow(true)});
    files.push_back({{BOOK_FILE_SHADOW_RIGHT}, PaintFoldShadow(false)});
    files.push_back({{BOOK_FILE_CORNER}, PaintCorner()});
    files.push_back({{BOOK_FILE_MISSING_PAGE}, ArtPaint(128, [](ArtCanvas& canvas) {
        canvas.origin = {50, 51};
        PaintLeaf(canvas, 0xB09C70, 44, 3);
    })});
    files.push_back({{BOOK_FILE_ICONS}, PaintPageIcons()});
    files.push_back({{BOOK_FILE_CLOSE_TAB}, PaintTab(false)});
    files.push_back({{BOOK_FILE_CONTENTS_TAB}, PaintTab(true)});
    files.push_back({{BOOK_FILE_SCROLL_ARROWS}, PaintScrollArrows()});
    files.push_back({{BOOK_FILE_SCROLL_THUMB}, ArtPaint(16, [](ArtCanvas& canvas) {
        canvas.Disc(SEPIA, canvas.Middle(), 4);
    })});
    AddCover(files);
    AddPageImages(files);
    files.push_back({{BOOK_FILE_SCROLL_TRACK}, ArtPaint(16, [](ArtCanvas& canvas) {
        canvas.Line(ArtRgb(SEPIA, .4f), {8, 0}, {8, 16}, 2);
    })});
}
