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

void PaintPlate(ArtCanvas& canvas, f32 left, f32 top, f32 right, f32 bottom, ArtColor ground, bool isLit = false) {
    canvas.Fill(ArtRgb(isLit ? 0xF4DFA8 : GOLD, 0.9f), RoundedBox(left, top, right, bottom, 4));
    canvas.Fill(ground, RoundedBox(left + 1, top + 1, right - 1, bottom - 1, 3));
}

// state: 1 lit, 2 pressed
ArtColor ButtonGround(u32 state) { return ArtRgb(state & 2 ? 0x201A14 : state & 1 ? 0x5A4830 : 0x3A3024); }

// The practice maps have the last one. The others are smaller, and numbered.
ArtFile DrawLoading(u32 picture) {
    const bool isOwn = picture == GM_LOADING_IMAGES;
    const u32 width = isOwn ? 1024 : 256, height = width / 2;
    constexpr u32 columns = 2, rows = 3;            // of a pixel, for smooth edges; it is stretched to four by three
    ArtCanvas shown(width * columns, height * rows), canvas(width, height);
    ArtPaintLand(shown, isOwn ? ArtLand::Vale : ArtLand(picture % u32(ArtLand::Count)), isOwn ? 7 : picture);
    if (!isOwn)
        ArtPaintNumber(shown, picture, {f32(width), f32(height)}, 120);
    for (u32 y = 0; y < height * rows; ++y)
        for (u32 x = 0; x < width * columns; ++x) {
            constexpr f32 share = 1.f / (columns * rows);
            const ArtColor& from = shown.pixels[y * width * columns + x];
            ArtColor& to = canvas.pixels[y / rows * width + x / columns];
            to = {to.r + share * from.r, to.g + share * from.g, to.b + share * from.b, to.a + share * from.a};
        }
    ArtShade(canvas, f32(height) * 0.66f, f32(height) * 0.88f, 0.85f);
    return canvas.ToTga();
}

ArtFile DrawLights() {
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

// The button has the size of the plate, 84 x 21.
ArtFile DrawMenuButton() {
    ArtCanvas canvas(128, 128);
    for (u32 state = 0; state < 4; ++state) {
        const f32 top = f32(27 * state + 3);
        PaintPlate(canvas, 0, top, 84, top + 21, ButtonGround(state), state & 1);
        for (f32 y : {6.5f, 10.5f, 14.5f})
            canvas.Line(ArtRgb(state & 1 ? 0xF4DFA8 : GOLD), {8, top + y}, {17, top + y}, 1.5f);
    }
    return canvas.ToTga();
}

ArtFile DrawMenuIcons() {
    using E = ArtEmblem;
    constexpr ArtEmblem icons[] = {E::Figure, E::Sword,  E::Chest, E::Lightning, E::Plus,   E::Book,
                                   E::Star,   E::Banner, E::Drum,  E::Moon,      E::Swords, E::Staff,
                                   E::Leaf,   E::Bow,    E::Eye,   E::Daggers,   E::Plus,   E::Plus};
    ArtCanvas canvas(256, 256);
    for (u32 cell = 0; cell < 4 * std::size(icons); ++cell) {
        ArtCanvas icon(21, 21);
        PaintPlate(icon, 0, 0, 21, 21, ButtonGround(cell % 4), cell & 1);
        ArtPaintEmblem(icon, icons[cell / 4], {10.5f, 10.5f}, 8);
        for (u32 row = 0; row < icon.height; ++row)
            std::copy_n(&icon.pixels[row * icon.width], icon.width,
                        &canvas.pixels[(cell / 10 * 24 + row) * canvas.width + cell % 10 * 24]);
    }
    return canvas.ToTga();
}

// The menu's lower 15 lines lie over its button.
ArtFile DrawMenuGround() {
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
    using S = ArtSign;
    for (u32 picture = 0; picture <= GM_LOADING_IMAGES; ++picture)
        files.push_back({{GM_FILE_LOADING + picture}, DrawLoading(picture)});
    files.push_back({{GM_FILE_LOADING_BAND},
                     ArtCompute(32, 32, [](f32, f32 y) { return ArtRgb(0, 0.7f * y); }).ToTga()});
    files.push_back({{GM_FILE_CONNECTION}, DrawLights()});
    files.push_back({{GM_FILE_DOWNLOADING}, ArtDrawSheet(16, 16, 16, {{S::Down, true}})});
    files.push_back({{GM_FILE_CLEAR_TARGET}, ArtDrawSheet(64, 16, 16, {{S::Cross}, {S::Cross, true}, {S::Cross}})});
    files.push_back({{GM_FILE_MENU_BUTTON}, DrawMenuButton()});
    files.push_back({{GM_FILE_MENU_ICONS}, DrawMenuIcons()});
    files.push_back({{GM_FILE_MENU_BACKGROUND}, DrawMenuGround()});
    files.push_back({{UI_FILE_DUAL_BAR_TINTED}, ArtDrawBar(16, 16, 0xFFFFFF, 6)});
    files.push_back({{UI_FILE_DUAL_BAR_OVERLAY},
                     ArtCompute(16, 16, [](f32, f32 y) { return ArtRgb(0xFFFFFF, 0.15f * (1 - y)); }).ToTga()});
    files.push_back({{UI_FILE_DUAL_BAR_BORDER}, ArtDrawBox(16, 16, ArtBox::Edge)});
    files.push_back({{GM_FILE_POINTER_FOE}, ArtDrawPointer(32, 0xE04838)});
}
