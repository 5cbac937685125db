#include "Practice/ArtView.h"
#include "Practice/ArtPainting.h"
#include "Ui/Controls/UiCtlProgress.h"
#include "Ui/Game/GmViewArt.h"

namespace {

using Palette::GOLD, Palette::NIGHT;
constexpr u32 EDGE = 0xC8A860;

void PaintPlate(ArtCanvas& canvas, f32 top, f32 width, f32 height, const ArtColor& background, bool isHighlighted) {
    canvas.Box(ArtRgb(isHighlighted ? GOLD : EDGE, 0.9f), {0, top}, {width, top + height}, 4);
    canvas.Box(background, {1, top + 1}, {width - 1, top + height - 1}, 3);
}

// Bits of a button's state, which is also its cell in a sheet.
constexpr u32 HIGHLIGHTED = 1, PRESSED = 2, STATES = 4;

ArtColor GetButtonColor(u32 state) {
    if (state & PRESSED)
        return 0x201A14;
    if (state & HIGHLIGHTED)
        return 0x5A4830;
    return 0x3A3024;
}

// Returns an image whose pixels are the averages of `columns` x `rows` pixels each.
ArtCanvas Reduce(const ArtCanvas& image, u32 columns, u32 rows) {
    const f32 weight = 1.f / f32(columns * rows);
    ArtCanvas reduced(image.width / columns, image.height / rows);
    for (u32 y = 0; y < image.height; ++y)
        for (u32 x = 0; x < image.width; ++x) {
            const ArtColor& from = image.pixels[y * image.width + x];
            ArtColor& to = reduced.pixels[y / rows * reduced.width + x / columns];
            to = {to.r + weight * from.r, to.g + weight * from.g, to.b + weight * from.b, to.a + weight * from.a};
        }
    return reduced;
}

// Draws a loading screen. The last one is for the practice maps. The others are smaller and have numbers.
ArtFile DrawLoadingScreen(u32 image) {
    const bool isPracticeMap = image == GM_LOADING_IMAGES;
    const u32 width = isPracticeMap ? 1024 : 256, height = width / 2;
    // The landscape is painted larger and then reduced, which smooths the edges. The height is reduced more than the
    // width, because the image is stretched to 4:3 on the screen.
    constexpr u32 columnsPerPixel = 2, rowsPerPixel = 3;
    const ArtLand land = isPracticeMap ? ArtLand::Vale : ArtLand(image % u32(ArtLand::Count));
    ArtCanvas large = ArtPaintLand(width * columnsPerPixel, height * rowsPerPixel, land, isPracticeMap ? 7 : image);
    if (!isPracticeMap) {
        const ArtPoint numberCentre = {f32(width), f32(height)};           // in the middle, a third from the top
        ArtPaintNumber(large, image, numberCentre, 120);
    }
    ArtCanvas canvas = Reduce(large, columnsPerPixel, rowsPerPixel);
    ArtShade(canvas, f32(height) * 0.66f, f32(height) * 0.88f, 0.85f);
    return canvas.ToTga();
}

// Draws the lights for a good, a slow and a bad connection.
ArtFile DrawConnectionLights() {
    ArtCanvas canvas(64, 16);
    f32 x = 8;
    for (u32 color : {0x58C050, 0xE0B030, 0xD84030}) {
        canvas.Disc(NIGHT, {x, 8}, 7);
        canvas.Disc(color, {x, 8}, 5.5f);
        canvas.Disc(ArtRgb(0xFFFFFF, 0.5f), {x - 2, 6}, 1.5f);      // a reflection
        x += 16;
    }
    return canvas.ToTga();
}

// Draws the button that opens the menu, once for each state. The button is 84 x 21 pixels.
ArtFile DrawMenuButton() {
    constexpr u32 pitch = 27, margin = 3;         // rows per state, and rows above the plate
    constexpr f32 width = 84, height = 21;
    ArtCanvas canvas(128, 128);
    for (u32 state = 0; state < STATES; ++state) {
        const bool isHighlighted = state & HIGHLIGHTED;
        const f32 top = f32(pitch * state + margin);
        PaintPlate(canvas, top, width, height, GetButtonColor(state), isHighlighted);
        for (f32 y : {6.5f, 10.5f, 14.5f})
            canvas.Line(isHighlighted ? GOLD : EDGE, {8, top + y}, {17, top + y}, 1.5f);
    }
    return canvas.ToTga();
}

// Draws the icons of the menu, each in all states. They are smaller than their cells.
ArtFile DrawMenuIcons() {
    using enum ArtEmblem;
    constexpr ArtEmblem emblems[] = {Person, Bag,    Chest, Lightning, Plus,   Book, Star, Banner, Heart,
                                     Door,   Swords, Gear,  Map,       People, Eye,  Eye,  Plus,   Question};
    constexpr f32 side = 21;
    return ArtPaintSheet({{256, 256}, {24, 24}, STATES * std::size(emblems)}, [&](ArtCanvas& cell, u32 index) {
        const u32 state = index % STATES;
        PaintPlate(cell, 0, side, side, GetButtonColor(state), state & HIGHLIGHTED);
        ArtPaintEmblem(cell, emblems[index / STATES], {side / 2, side / 2}, 8);
    });
}

// Leaves the lowest 15 rows empty, because they overlap the button that opens the menu.
ArtFile DrawMenuBackground() {
    constexpr f32 opacity = 0.98f, width = 128, height = width - 15;
    ArtCanvas canvas(128, 128);
    canvas.Box(ArtRgb(NIGHT, opacity), {0, 0}, {width, height}, 4);
    canvas.Box(ArtRgb(EDGE, opacity * 0.8f), {0.5f, 0.5f}, {width - 0.5f, height - 0.5f}, 3.5f, 1);
    return canvas.ToTga();
}

}  // namespace

void ContentAddViewArt(std::vector<ContentFile>& files) {
    using enum ArtIcon;
    for (u32 image = 0; image <= GM_LOADING_IMAGES; ++image)
        files.push_back({{GM_FILE_LOADING + image}, DrawLoadingScreen(image)});
    files.push_back({{GM_FILE_LOADING_BAND},
                     ArtCompute(32, 32, [](f32, f32 y) { return ArtRgb(0, 0.7f * y); }).ToTga()});
    files.push_back({{GM_FILE_CONNECTION}, DrawConnectionLights()});
    files.push_back({{GM_FILE_DOWNLOADING}, ArtDrawSheet(16, 16, 16, {{Down, true}})});
    files.push_back({{GM_FILE_CLEAR_TARGET}, ArtDrawSheet(64, 16, 16, {{Cross}, {Cross, true}, {Cross}})});
    files.push_back({{GM_FILE_MENU_BUTTON}, DrawMenuButton()});
    files.push_back({{GM_FILE_MENU_ICONS}, DrawMenuIcons()});
    files.push_back({{GM_FILE_MENU_BACKGROUND}, DrawMenuBackground()});
    files.push_back({{UI_FILE_DUAL_BAR_TINTED}, ArtDrawBar(16, 16, 0xFFFFFF, 6)});
    files.push_back({{UI_FILE_DUAL_BAR_OVERLAY},
                     ArtCompute(16, 16, [](f32, f32 y) { return ArtRgb(0xFFFFFF, 0.15f * (1 - y)); }).ToTga()});
    files.push_back({{UI_FILE_DUAL_BAR_BORDER}, ArtDrawBox(16, 16, ArtBox::Edge)});
    files.push_back({{GM_FILE_POINTER_FOE}, ArtDrawPointer(0xE04838)});
}
