#include "Practice/ArtPainting.h"
#include "Practice/ArtPregame.h"
#include "Ui/Store/StoreFiles.h"

#include <utility>

namespace {

constexpr u32 INK = 0x0E0A08, WOOD = 0x241A14, BRASS = 0xB4946A, GOLD = 0xF4DFA8;

ArtCanvas Land(u32 width, u32 height, ArtLand land, u32 seed) {
    ArtCanvas canvas(width, height);
    ArtPaintLand(canvas, land, seed);
    return canvas;
}

void Box(ArtCanvas& canvas, const ArtColor& color, ArtPoint centre, ArtPoint half, f32 radius) {
    canvas.Fill(color, [=](f32 x, f32 y) {
        const f32 dx = std::abs(x - centre.x) - half.x + radius, dy = std::abs(y - centre.y) - half.y + radius;
        return std::hypot(std::max(dx, 0.f), std::max(dy, 0.f)) + std::min(std::max(dx, dy), 0.f) - radius;
    });
}

void PaintPhone(ArtCanvas& canvas, ArtPoint at, f32 height, ArtEmblem shown) {
    Box(canvas, ArtRgb(GOLD), at, {height * 0.28f, height / 2}, height * 0.08f);
    Box(canvas, ArtRgb(WOOD), {at.x, at.y - height * 0.04f}, {height * 0.24f, height * 0.4f}, height * 0.03f);
    ArtPaintEmblem(canvas, shown, {at.x, at.y - height * 0.04f}, height * 0.19f);
}

// Their files are named in the catalogue.
void AddCovers(std::vector<ContentFile>& files) {
    using enum ArtEmblem;
    using enum ArtLand;
    constexpr struct { u32 file; ArtLand land; ArtEmblem emblem; f32 width; } covers[] = {
        {200964, Vale, Sword, 185},     {914'100, Isles, Daggers, 185}, {914'101, Dusk, Banner, 185},
        {914'102, Snow, Star, 185},     {914'103, Dusk, Plus, 256},     {914'104, Night, Book, 185},
        {339447, Vale, Book, 185},      {914'105, Forest, Figure, 256}, {914'106, Embers, Eye, 256},
        {914'107, Isles, Chest, 256},   {914'108, Night, Chest, 256},   {257903, Dusk, Book, 256},
    };
    for (const auto& [file, land, emblem, width] : covers) {
        ArtCanvas cover = Land(256, 256, land, file);
        ArtPaintMedallion(cover, emblem, {width / 2, 128}, 64);
        ArtPaintBorder(cover, 0, 0, width, 256);
        files.push_back({{file}, cover.ToTga()});
    }
}

void AddBanners(std::vector<ContentFile>& files) {
    for (u32 kind = 0; kind < STORE_BANNERS; ++kind) {
        ArtCanvas banner = Land(512, 128, ArtLand(kind % u32(ArtLand::Count)), 12 + kind);
        const bool hasTextLeft = kind == 1 || kind == 4;
        ArtPaintMedallion(banner, ArtEmblem(kind % 16), {hasTextLeft ? 372.f : 140.f, 64}, 46);
        for (u32 y = 0; y < banner.height; ++y)
            for (u32 x = 0; x < banner.width; ++x) {
                ArtColor& pixel = banner.pixels[y * banner.width + x];
                const f32 from = f32(hasTextLeft ? banner.width - x : x);
                const f32 forText = std::clamp((from - 240) / 150, 0.f, 0.7f), edge = std::max(1 - from / 40, 0.f);
                pixel = ArtMix(pixel, ArtRgb(INK), std::max({forText, edge, (from - 450) / 62}));
            }
        files.push_back({{STORE_FILE_FIRST_BANNER + kind}, banner.ToTga()});
    }

    ArtCanvas promotion = Land(1024, 256, ArtLand::Night, 5);
    ArtPaintMedallion(promotion, ArtEmblem::Star, {530, 128}, 76);
    files.push_back({{STORE_FILE_PROMOTION_BANNER}, promotion.ToTga()});
}

void AddTabs(std::vector<ContentFile>& files) {
    for (u32 file : {STORE_FILE_TAB_GAMES, STORE_FILE_TAB_EXTRAS, STORE_FILE_TAB_CART, STORE_FILE_TAB_CHECKOUT,
                     STORE_FILE_TAB_LEAVE}) {
        ArtCanvas sheet = ArtCompute(128, 128, [](f32 u, f32 v) {
            return ArtRgb(GOLD, std::clamp(0.6f - std::abs(std::hypot(u - 0.75f, v - 0.75f) - 0.2f) * 13, 0.f, 1.f));
        });
        for (const auto& [at, color] :
             {std::pair<ArtPoint, u32>{{32, 32}, BRASS}, {{96, 32}, 0xFFFFFF}, {{32, 96}, GOLD}}) {
            const auto line = [&](f32 x0, f32 y0, f32 x1, f32 y1) {
                sheet.Line(ArtRgb(color), {at.x + x0, at.y + y0}, {at.x + x1, at.y + y1}, 6);
            };
            sheet.Line(ArtRgb(color), at, at, 58);
            sheet.Line(ArtRgb(WOOD), at, at, 52);
            if (file == STORE_FILE_TAB_LEAVE)
                line(-10, -10, 10, 10), line(-10, 10, 10, -10);
            else if (file == STORE_FILE_TAB_CHECKOUT)
                line(-12, 1, -4, 10), line(-4, 10, 12, -10);
            else
                ArtPaintEmblem(sheet, file == STORE_FILE_TAB_CART    ? ArtEmblem::Chest
                                      : file == STORE_FILE_TAB_GAMES ? ArtEmblem::Book
                                                                     : ArtEmblem::Star, at, 19, color);
        }
        files.push_back({{file}, sheet.ToTga()});
    }
}

void AddGrounds(std::vector<ContentFile>& files) {
    const auto add = [&](u32 file, u32 side, auto colorAt) {
        files.push_back({{file}, ArtCompute(side, side, colorAt).ToTga()});
    };
    add(STORE_FILE_BACKDROP, 128, [](f32 u, f32 v) {
        return ArtRgb(INK, std::min(0.5f + 0.7f * std::hypot(u - 0.5f, v - 0.35f), 0.94f));
    });
    add(STORE_FILE_TOP_BAR, 64, [](f32, f32 v) {
        return v > 0.97f ? ArtRgb(BRASS) : ArtMix(ArtRgb(0x33261C), ArtRgb(0x17110D), v);
    });
    add(STORE_FILE_BANNER_FILLER, 64, [](f32, f32) { return ArtRgb(INK); });
    add(STORE_FILE_RULE, 32, [](f32, f32 v) { return v < 0.03f ? ArtRgb(BRASS) : ArtRgb(INK, 0.7f - 0.6f * v); });
    add(STORE_FILE_LINE, 16, [](f32, f32 v) { return ArtRgb(BRASS, std::abs(v - 0.5f) < 0.05f ? 0.5f : 0.f); });
    files.push_back({{STORE_FILE_STRIP}, ArtCompute(256, 64, [](f32 u, f32) {          // light that is added
        const f32 light = 0.6f * std::min(u, 6 * (1 - u));
        return ArtColor{light, 0.8f * light, 0.45f * light, light};
    }).ToTga()});
    add(STORE_FILE_PROMOTION_BACKGROUND, 64, [](f32, f32 v) { return ArtRgb(0x1A2240, 0.6f * (1 - v)); });
    files.push_back({{STORE_FILE_HIGHLIGHT}, ArtDrawBox(32, 32, ArtBox::Highlight)});

    // A border reaches further beyond its frame than it seems to: most at the top, least at the right.
    ArtCanvas border(128, 128);
    constexpr ArtPoint centre = {65, 69};
    Box(border, ArtRgb(INK, 0.4f), centre, {62, 53}, 14);
    Box(border, ArtRgb(BRASS), centre, {60, 51}, 12);
    Box(border, ArtRgb(WOOD), centre, {59, 50}, 11);
    for (u32 y = 23; y < 115; ++y)
        for (u32 x = 10; x < 120; ++x)
            border.pixels[y * border.width + x].a = 0.98f;
    files.push_back({{STORE_FILE_BORDER, STORE_FILE_CART_BORDER}, border.ToTga()});
}

void AddSigns(std::vector<ContentFile>& files) {
    const auto add = [&](u32 file, u32 width, u32 height, auto paint) {
        ArtCanvas canvas(width, height);
        paint(canvas);
        files.push_back({{file}, canvas.ToTga()});
    };
    using enum ArtEmblem;
    add(STORE_FILE_LOGO, 512, 128, [](ArtCanvas& c) { ArtPaintMedallion(c, Chest, {64, 64}, 54); });
    add(STORE_FILE_PROMOTION, 256, 256, [](ArtCanvas& c) { ArtPaintMedallion(c, Chest, {128, 128}, 110); });
    add(STORE_FILE_PROMOTION_BULLET, 32, 32, [](ArtCanvas& c) { ArtPaintEmblem(c, Star, {16, 16}, 13); });
    add(STORE_FILE_LINK, 256, 128, [](ArtCanvas& c) {
        c.Line(ArtRgb(BRASS), {64, 64}, {192, 64}, 4);
        ArtPaintMedallion(c, Figure, {60, 64}, 48);
        ArtPaintMedallion(c, Chest, {196, 64}, 48);
    });
    add(STORE_FILE_DATED_CARDS, 64, 64, [](ArtCanvas& c) {
        Box(c, ArtRgb(BRASS), {18, 12}, {16, 10}, 2);
        Box(c, ArtRgb(GOLD), {30, 17}, {16, 10}, 2);
        Box(c, ArtRgb(INK), {30, 13}, {16, 2}, 0);
    });
    add(STORE_FILE_CODE_HINT, 128, 32, [](ArtCanvas& c) {
        Box(c, ArtRgb(BRASS), {26, 16}, {24, 14}, 3);
        Box(c, ArtRgb(INK), {26, 9}, {24, 3}, 0);
        Box(c, ArtRgb(0xFFFFFF), {26, 20}, {19, 3}, 0);
        Box(c, ArtRgb(0xC03020), {40, 20}, {5, 3}, 0);
    });
    add(STORE_FILE_PHONE, 128, 128, [](ArtCanvas& c) { PaintPhone(c, {64, 64}, 120, Star); });
    add(STORE_FILE_PHONE_CALL, 128, 128, [](ArtCanvas& c) { PaintPhone(c, {64, 64}, 120, Figure); });
    add(STORE_FILE_PHONE_MESSAGE, 128, 128, [](ArtCanvas& c) { PaintPhone(c, {64, 64}, 120, Book); });
    add(STORE_FILE_PHONE_PROVIDER, 128, 64, [](ArtCanvas& c) { ArtPaintMedallion(c, Lightning, {105, 22}, 20); });
    add(STORE_FILE_PHONE_NETWORKS, 256, 32, [](ArtCanvas& c) {
        for (f32 bar = 0; bar < 4; ++bar)
            c.Line(ArtRgb(BRASS), {192 + 8 * bar, 23}, {192 + 8 * bar, 19 - 5 * bar}, 5);
    });
    add(STORE_FILE_PHONE_STEPS, 512, 64, [](ArtCanvas& c) {
        for (f32 x = 41.5f; ArtEmblem step : {Plus, Figure, Book, Eye, Star, Chest})
            PaintPhone(c, {std::exchange(x, x + 83), 30}, 54, step);
    });
}

}  // namespace

void ContentAddStoreArt(std::vector<ContentFile>& files) {
    AddCovers(files);
    AddBanners(files);
    AddTabs(files);
    AddGrounds(files);
    AddSigns(files);
}
