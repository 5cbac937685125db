#include "Practice/ArtPainting.h"
#include "Practice/ArtPregame.h"
#include "Ui/Store/StoreFiles.h"

#include <utility>

namespace {

using namespace Palette;

void PaintPhone(ArtCanvas& canvas, ArtPoint centre, f32 height, ArtEmblem emblem) {
    canvas.origin = centre;
    canvas.scale = height;
    canvas.Box(GOLD, {-0.28f, -0.5f}, {0.28f, 0.5f}, 0.08f);
    canvas.Box(DARK, {-0.24f, -0.44f}, {0.24f, 0.36f}, 0.03f);
    ArtPaintEmblem(canvas, emblem, {0, -0.04f}, 0.19f);
}

// Adds the covers of the products in the catalogue. A cover that the store shows as a box is cut off at the right.
void AddCovers(std::vector<ContentFile>& files) {
    using enum ArtEmblem;
    using enum ArtLand;
    constexpr f32 boxWidth = 185, fullWidth = 256;
    constexpr struct { u32 file; ArtLand land; ArtEmblem emblem; f32 width; } covers[] = {
        {200964, Vale, Sword, boxWidth},      {914'100, Isles, Daggers, boxWidth},  {914'101, Dusk, Banner, boxWidth},
        {914'102, Snow, Star, boxWidth},      {914'103, Dusk, Plus, fullWidth},     {914'104, Night, Book, boxWidth},
        {339447, Vale, Book, boxWidth},       {914'105, Forest, Person, fullWidth}, {914'106, Embers, Eye, fullWidth},
        {914'107, Isles, Chest, fullWidth},   {914'108, Night, Chest, fullWidth},   {257903, Dusk, Book, fullWidth},
    };

    for (const auto& [file, land, emblem, width] : covers) {
        ArtCanvas cover = ArtPaintLand(256, 256, land, file);
        ArtPaintMedallion(cover, emblem, {width / 2, 128}, 64);
        ArtPaintBorder(cover, 0, 0, width, 256);
        files.push_back({{file}, cover.ToTga()});
    }
}

// Darkens both edges of a banner, and the half with the text.
void ShadeBanner(ArtCanvas& canvas, bool isTextOnLeft) {
    // Distances from the edge without text, for a banner 512 pixels wide
    constexpr f32 nearShadeEnd = 40, textShadeStart = 240, farShadeStart = 450, farShadeWidth = 512 - farShadeStart;
    for (u32 y = 0; y < canvas.height; ++y)
        for (u32 x = 0; x < canvas.width; ++x) {
            const f32 distance = f32(isTextOnLeft ? canvas.width - x : x);
            const f32 textShade = std::clamp((distance - textShadeStart) / 150, 0.f, 0.7f);
            const f32 nearEdgeShade = std::max(1 - distance / nearShadeEnd, 0.f);
            const f32 farEdgeShade = (distance - farShadeStart) / farShadeWidth;
            ArtColor& pixel = canvas.pixels[y * canvas.width + x];
            pixel = ArtMix(pixel, INK, std::max({textShade, nearEdgeShade, farEdgeShade}));
        }
}

// Adds the banners of the catalogue. Their text is in the half without the emblem.
void AddBanners(std::vector<ContentFile>& files) {
    constexpr u32 firstSeed = 12, emblemCount = u32(ArtEmblem::Swords) + 1;
    for (u32 banner = 0; banner < STORE_BANNER_COUNT; ++banner) {
        const bool isTextOnLeft = banner == 1 || banner == 4;              // as on the store's first page
        const ArtPoint emblemCentre = {isTextOnLeft ? 372.f : 140.f, 64};
        ArtCanvas canvas = ArtPaintLand(512, 128, ArtLand(banner % u32(ArtLand::Count)), firstSeed + banner);
        ArtPaintMedallion(canvas, ArtEmblem(banner % emblemCount), emblemCentre, 46);
        ShadeBanner(canvas, isTextOnLeft);
        files.push_back({{STORE_FILE_FIRST_BANNER + banner}, canvas.ToTga()});
    }

    ArtCanvas promotion = ArtPaintLand(1024, 256, ArtLand::Night, 5);
    ArtPaintMedallion(promotion, ArtEmblem::Star, {530, 128}, 76);
    files.push_back({{STORE_FILE_PROMOTION_BANNER}, promotion.ToTga()});
}

// Paints the symbol of a tab: an emblem, a tick or a cross.
void PaintTabSymbol(ArtCanvas& sheet, u32 file, ArtPoint centre, u32 color) {
    const auto line = [&](ArtPoint from, ArtPoint to) {
        sheet.Line(color, {centre.x + from.x, centre.y + from.y}, {centre.x + to.x, centre.y + to.y}, 6);
    };
    switch (file) {
    case STORE_FILE_TAB_GAMES: return ArtPaintEmblem(sheet, ArtEmblem::Book, centre, 19, color);
    case STORE_FILE_TAB_EXTRAS: return ArtPaintEmblem(sheet, ArtEmblem::Star, centre, 19, color);
    case STORE_FILE_TAB_CART: return ArtPaintEmblem(sheet, ArtEmblem::Chest, centre, 19, color);
    case STORE_FILE_TAB_CHECKOUT:                 // a tick
        line({-12, 1}, {-4, 10});
        return line({-4, 10}, {12, -10});
    case STORE_FILE_TAB_LEAVE:                    // a cross
        line({-10, -10}, {10, 10});
        return line({-10, 10}, {10, -10});
    }
}

// Paints the symbol of a tab on a disc.
void PaintTab(ArtCanvas& sheet, u32 file, ArtPoint centre, u32 color) {
    sheet.Disc(color, centre, 29);
    sheet.Disc(DARK, centre, 26);
    PaintTabSymbol(sheet, file, centre, color);
}

// Adds a sheet of four cells for each tab: normal, hovered, selected, and a glow in the shape of a ring.
void AddTabs(std::vector<ContentFile>& files) {
    for (u32 file : {STORE_FILE_TAB_GAMES, STORE_FILE_TAB_EXTRAS, STORE_FILE_TAB_CART, STORE_FILE_TAB_CHECKOUT,
                     STORE_FILE_TAB_LEAVE}) {
        ArtCanvas sheet = ArtCompute(128, 128, [](f32 u, f32 v) {
            const f32 fromRing = std::abs(std::hypot(u - 0.75f, v - 0.75f) - 0.2f);
            return ArtRgb(GOLD, std::clamp(0.6f - fromRing * 13, 0.f, 1.f));
        });
        PaintTab(sheet, file, {32, 32}, BRASS);
        PaintTab(sheet, file, {96, 32}, WHITE);
        PaintTab(sheet, file, {32, 96}, GOLD);
        files.push_back({{file}, sheet.ToTga()});
    }
}

// Adds the backgrounds of the pages and their parts. `u` and `v` go from 0 to 1, from the upper left corner.
void AddBackgrounds(std::vector<ContentFile>& files) {
    const auto addSquare = [&](u32 file, u32 side, auto colorAt) {
        files.push_back({{file}, ArtCompute(side, side, colorAt).ToTga()});
    };
    // A shade that is weakest above the middle
    addSquare(STORE_FILE_BACKDROP, 128, [](f32 u, f32 v) {
        return ArtRgb(INK, std::min(0.5f + 0.7f * std::hypot(u - 0.5f, v - 0.35f), 0.94f));
    });
    // Wood that gets darker towards a line at the bottom
    addSquare(STORE_FILE_TOP_BAR, 64, [](f32, f32 v) {
        return v > 0.97f ? ArtRgb(BRASS) : ArtMix(0x33261C, 0x17110D, v);
    });
    addSquare(STORE_FILE_BANNER_FILLER, 64, [](f32, f32) { return ArtRgb(INK); });
    // A line with a shadow below it
    addSquare(STORE_FILE_RULE, 32, [](f32, f32 v) { return v < 0.03f ? ArtRgb(BRASS) : ArtRgb(INK, 0.7f - 0.6f * v); });
    // A faint line in the middle
    addSquare(STORE_FILE_LINE, 16, [](f32, f32 v) { return ArtRgb(BRASS, std::abs(v - 0.5f) < 0.05f ? 0.5f : 0.f); });
    // A strip of light, whose colours are added to what is below it
    files.push_back({{STORE_FILE_STRIP}, ArtCompute(256, 64, [](f32 u, f32) {
        const f32 light = 0.6f * std::min(u, 6 * (1 - u));
        return ArtColor{light, 0.8f * light, 0.45f * light, light};
    }).ToTga()});
    // Blue that fades out towards the bottom
    addSquare(STORE_FILE_PROMOTION_BACKGROUND, 64, [](f32, f32 v) { return ArtRgb(0x1A2240, 0.6f * (1 - v)); });
    files.push_back({{STORE_FILE_HIGHLIGHT}, ArtDrawBox(32, 32, ArtBox::Highlight)});
}

// Adds the border of pages, a slightly transparent box. The image extends beyond the visible border: most at the top,
// least at the right.
void AddBorder(std::vector<ContentFile>& files) {
    constexpr u32 left = 10, top = 23, right = 120, bottom = 115;          // the part inside the border
    ArtCanvas border(128, 128);
    border.Box(ArtRgb(INK, 0.4f), {3, 16}, {127, 122}, 14);
    border.Box(BRASS, {5, 18}, {125, 120}, 12);
    border.Box(DARK, {6, 19}, {124, 119}, 11);
    for (u32 y = top; y < bottom; ++y)
        for (u32 x = left; x < right; ++x)
            border.pixels[y * border.width + x].a = 0.98f;
    files.push_back({{STORE_FILE_BORDER, STORE_FILE_CART_BORDER}, border.ToTga()});
}

// Paints two overlapping cards, the symbol for payment cards that may have a start date.
void PaintDatedCards(ArtCanvas& canvas) {
    canvas.Box(BRASS, {2, 2}, {34, 22}, 2);
    canvas.Box(GOLD, {14, 7}, {46, 27}, 2);
    canvas.Box(INK, {14, 11}, {46, 15});
}

// Paints the back of a payment card, with the security code highlighted.
void PaintCodeHint(ArtCanvas& canvas) {
    canvas.Box(BRASS, {2, 2}, {50, 30}, 3);
    canvas.Box(INK, {2, 6}, {50, 12});                    // the magnetic stripe
    canvas.Box(WHITE, {7, 17}, {45, 23});
    canvas.Box(0xC03020, {35, 17}, {45, 23});
}

// Paints the symbol for linking accounts: a person and a chest, joined by a line.
void PaintAccountLink(ArtCanvas& canvas) {
    canvas.Line(BRASS, {64, 64}, {192, 64}, 4);
    ArtPaintMedallion(canvas, ArtEmblem::Person, {60, 64}, 48);
    ArtPaintMedallion(canvas, ArtEmblem::Chest, {196, 64}, 48);
}

// Paints the bars for the strength of a signal.
void PaintNetworks(ArtCanvas& canvas) {
    for (f32 bar = 0; bar < 4; ++bar)
        canvas.Line(BRASS, {192 + 8 * bar, 23}, {192 + 8 * bar, 19 - 5 * bar}, 5);
}

// Paints a phone for each step of paying by phone.
void PaintPhoneSteps(ArtCanvas& canvas) {
    using enum ArtEmblem;
    constexpr f32 stepWidth = 83;
    f32 x = stepWidth / 2;
    for (ArtEmblem step : {Plus, Person, Book, Eye, Star, Chest}) {
        PaintPhone(canvas, {x, 30}, 54, step);
        x += stepWidth;
    }
}

// Adds the images on the pages of the store.
void AddIcons(std::vector<ContentFile>& files) {
    const auto addImage = [&](u32 file, u32 width, u32 height, auto paint) {
        ArtCanvas canvas(width, height);
        paint(canvas);
        files.push_back({{file}, canvas.ToTga()});
    };
    using enum ArtEmblem;
    addImage(STORE_FILE_LOGO, 512, 128, [](ArtCanvas& canvas) { ArtPaintMedallion(canvas, Chest, {64, 64}, 54); });
    addImage(STORE_FILE_PROMOTION, 256, 256, [](ArtCanvas& canvas) {
        ArtPaintMedallion(canvas, Chest, {128, 128}, 110);
    });
    addImage(STORE_FILE_PROMOTION_BULLET, 32, 32, [](ArtCanvas& canvas) {
        ArtPaintEmblem(canvas, Star, {16, 16}, 13);
    });
    addImage(STORE_FILE_LINK, 256, 128, PaintAccountLink);
    addImage(STORE_FILE_DATED_CARDS, 64, 64, PaintDatedCards);
    addImage(STORE_FILE_CODE_HINT, 128, 32, PaintCodeHint);
    addImage(STORE_FILE_PHONE, 128, 128, [](ArtCanvas& canvas) { PaintPhone(canvas, {64, 64}, 120, Star); });
    addImage(STORE_FILE_PHONE_CALL, 128, 128, [](ArtCanvas& canvas) { PaintPhone(canvas, {64, 64}, 120, Person); });
    addImage(STORE_FILE_PHONE_MESSAGE, 128, 128, [](ArtCanvas& canvas) { PaintPhone(canvas, {64, 64}, 120, Book); });
    addImage(STORE_FILE_PHONE_PROVIDER, 128, 64, [](ArtCanvas& canvas) {
        ArtPaintMedallion(canvas, Lightning, {105, 22}, 20);
    });
    addImage(STORE_FILE_PHONE_NETWORKS, 256, 32, PaintNetworks);
    addImage(STORE_FILE_PHONE_STEPS, 512, 64, PaintPhoneSteps);
}

}  // namespace

void ContentAddStoreArt(std::vector<ContentFile>& files) {
    AddCovers(files);
    AddBanners(files);
    AddTabs(files);
    AddBackgrounds(files);
    AddBorder(files);
    AddIcons(files);
}
