#include "Practice/ArtView.h"
#include "Practice/ArtPainting.h"
#include "Ui/Controls/UiCtlProgress.h"
#include "Ui/Game/GmViewArt.h"

namespace {

constexpr u32 GOLD = 0xC8A860, DARK = 0x14110E;

auto RoundedBox(f32 left, f32 top, f32 right, f32 bottom, f32 radius) {
    return [=](f32 x, f32 y) {
        return std::hypot(std::max({left + radius - x, x - right + radius, 0.f}),
                          std::max({top + radius - y, y - bottom + radius, 0.f})) - radius;
    };
}

void PaintPlate(ArtCanvas& canvas, f32 left, f32 top, f32 right, f32 bottom, ArtColor background,
                bool isHighlighted = false) {
    canvas.Fill(ArtRgb(isHighlighted ? 0xF4DFA8 : GOLD, 0.9f), RoundedBox(left, top, right, bottom, 4));
    canvas.Fill(background, RoundedBox(left + 1, top + 1, right - 1, bottom - 1, 3));
}

// Bits of a button's state, which is also its cell in a sheet.
constexpr u32 HIGHLIGHTED = 1, PRESSED = 2;

ArtColor GetButtonColor(u32 state) {
    return ArtRgb(state & PRESSED ? 0x201A14 : state & HIGHLIGHTED ? 0x5A4830 : 0x3A3024);
}

// Draws a loading screen. The last one is for the practice maps. The others are smaller and have numbers.
ArtFile DrawLoadingScreen(u32 image) {
    const bool isPracticeMap = image == GM_LOADING_IMAGES;
    const u32 width = isPracticeMap ? 1024 : 256, height = width / 2;
    // Each pixel is the average of several samples, which smooths the edges. There are more of them vertically, because
    // the image is stretched to 4:3 on the screen.
    constexpr u32 samplesX = 2, samplesY = 3;
    ArtCanvas samples(width * samplesX, height * samplesY), canvas(width, height);
    ArtPaintLand(samples, isPracticeMap ? ArtLand::Vale : ArtLand(image % u32(ArtLand::Count)),
                 isPracticeMap ? 7 : image);
    if (!isPracticeMap)
        ArtPaintNumber(samples, image, {f32(width), f32(height)}, 120);
    for (u32 y = 0; y < height * samplesY; ++y)
        for (u32 x = 0; x < width * samplesX; ++x) {
            constexpr f32 weight = 1.f / (samplesX * samplesY);
            const ArtColor& from = samples.pixels[y * width * samplesX + x];
            ArtColor& to = canvas.pixels[y / samplesY * width + x / samplesX];
            to = {to.r + weight * from.r, to.g + weight * from.g, to.b + weight * from.b, to.a + weight * from.a};
        }
    ArtShade(canvas, f32(height) * 0.66f, f32(height) * 0.88f, 0.85f);
    return canvas.ToTga();
}

ArtFile DrawConnectionLights() {
    ArtCanvas canvas(64, 16);
    f32 x = 8;
    for (u32 color : {0x58C050, 0xE0B030, 0xD84030}) {
        canvas.Line(ArtRgb(DARK), {x, 8}, {x, 8}, 14);
        canvas.Line(ArtRgb(color), {x, 8}, {x, 8}, 11);
        canvas.Line(ArtRgb(0xFFFFFF, 0.5f), {x - 2, 6}, {x - 2, 6}, 3);
        x += 16;
    }
    return canvas.ToTga();
}

// The button is as large as its plate, 84 x 21.
ArtFile DrawMenuButton() {
    ArtCanvas canvas(128, 128);
    for (u32 state = 0; state < 4; ++state) {
        const f32 top = f32(27 * state + 3);
        PaintPlate(canvas, 0, top, 84, top + 21, GetButtonColor(state), state & HIGHLIGHTED);
        for (f32 y : {6.5f, 10.5f, 14.5f})
            canvas.Line(ArtRgb(state & HIGHLIGHTED ? 0xF4DFA8 : GOLD), {8, top + y}, {17, top + y}, 1.5f);
    }
    return canvas.ToTga();
}

ArtFile DrawMenuIcons() {
    using enum ArtEmblem;
    constexpr ArtEmblem icons[] = {Person, Sword,  Chest, Lightning, Plus,   Book,
                                   Star,   Banner, Drum,  Moon,      Swords, Staff,
                                   Leaf,   Bow,    Eye,   Daggers,   Plus,   Plus};
    ArtCanvas canvas(256, 256);
    for (u32 cell = 0; cell < 4 * std::size(icons); ++cell) {
        ArtCanvas icon(21, 21);
        PaintPlate(icon, 0, 0, 21, 21, GetButtonColor(cell % 4), cell & HIGHLIGHTED);
        ArtPaintEmblem(icon, icons[cell / 4], {10.5f, 10.5f}, 8);
        for (u32 row = 0; row < icon.height; ++row)
            std::copy_n(&icon.pixels[row * icon.width], icon.width,
                        &canvas.pixels[(cell / 10 * 24 + row) * canvas.width + cell % 10 * 24]);
    }
    return canvas.ToTga();
}

// The lowest 15 rows of the menu's background overlap the button that opens it.
ArtFile DrawMenuBackground() {
    constexpr f32 opacity = 0.98f, width = 128, height = width - 15;
    ArtCanvas canvas(128, 128);
    canvas.Fill(ArtRgb(DARK, opacity), RoundedBox(0, 0, width, height, 4));
    canvas.Fill(ArtRgb(GOLD, opacity * 0.8f), [&](f32 x, f32 y) {
        return std::fabs(RoundedBox(1, 1, width - 1, height - 1, 3)(x, y)) - 0.5f;
    });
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
    files.push_back({{GM_FILE_POINTER_FOE}, ArtDrawPointer(32, 0xE04838)});
}
