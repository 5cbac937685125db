#include "Practice/ArtSkills.h"
#include "Base/rtl/Math.h"
#include "Practice/ArtPainting.h"

#include <functional>

namespace {

using E = ArtEmblem;
using Painter = std::function<void(ArtCanvas& cell, u32 index)>;

constexpr u32 GOLD = 0xF4DFA8, BRONZE = 0x8E7350, NIGHT = 0x14110E, RED = 0xE0483C, GREEN = 0x8FD46A, BLUE = 0x6AA8F0,
              GREY = 0x808080;

ArtFile Sheet(u32 width, u32 height, u32 cellWidth, u32 cellHeight, u32 count, const Painter& paint) {
    ArtCanvas sheet(width, height);
    for (u32 i = 0, columns = width / cellWidth; i < count; ++i) {
        ArtCanvas cell(cellWidth, cellHeight);
        paint(cell, i);
        for (u32 y = 0; y < cellHeight; ++y)
            std::copy_n(&cell.pixels[y * cellWidth], cellWidth,
                        &sheet.pixels[(i / columns * cellHeight + y) * width + i % columns * cellWidth]);
    }
    return sheet.ToTga();
}
ArtFile Single(u32 size, u32 cell, const Painter& paint) { return Sheet(size, size, cell, cell, 1, paint); }

ArtPoint Middle(const ArtCanvas& cell) { return {f32(cell.width) / 2, f32(cell.height) / 2}; }

// Negative inside a rectangle with round corners, this far from the cell's edges.
auto Rounded(const ArtCanvas& cell, f32 inset, f32 radius) {
    return [=, middle = Middle(cell)](f32 x, f32 y) {
        const f32 dx = std::abs(x - middle.x) - middle.x + inset + radius,
                  dy = std::abs(y - middle.y) - middle.y + inset + radius;
        return std::hypot(std::max(dx, 0.f), std::max(dy, 0.f)) + std::min(std::max(dx, dy), 0.f) - radius;
    };
}
void Outline(ArtCanvas& cell, const ArtColor& color, f32 inset, f32 thickness, f32 radius = 4) {
    cell.Fill(color, [=, box = Rounded(cell, inset + thickness / 2, radius)](f32 x, f32 y) {
        return std::abs(box(x, y)) - thickness / 2;
    });
}
void Plate(ArtCanvas& cell, u32 ground, u32 edge) {
    cell.Fill(ArtRgb(ground), Rounded(cell, 0.5f, 4));
    Outline(cell, ArtRgb(edge), 0.5f, 1.2f);
}
void Disc(ArtCanvas& cell, const ArtColor& color, ArtPoint centre, f32 radius) {
    cell.Line(color, centre, centre, 2 * radius);
}
void Ring(ArtCanvas& cell, const ArtColor& color, ArtPoint centre, f32 radius, f32 thickness) {
    cell.Fill(color,
              [=](f32 x, f32 y) { return std::abs(std::hypot(x - centre.x, y - centre.y) - radius) - thickness / 2; });
}
// It points down for a positive height.
void Arrow(ArtCanvas& cell, const ArtColor& color, ArtPoint centre, f32 halfWidth, f32 halfHeight) {
    const f32 side = std::copysign(halfWidth, halfHeight);
    cell.Polygon(color, {{centre.x - side, centre.y - halfHeight}, {centre.x + side, centre.y - halfHeight},
                         {centre.x, centre.y + halfHeight}});
}
void Cross(ArtCanvas& cell, const ArtColor& color, f32 inset, f32 thickness) {
    const f32 far = f32(cell.width) - inset;
    cell.Line(color, {inset, inset}, {far, far}, thickness);
    cell.Line(color, {far, inset}, {inset, far}, thickness);
}
void Badge(ArtCanvas& cell, ArtPoint centre, f32 radius, E emblem, u32 color) {
    Disc(cell, ArtRgb(NIGHT, 0.9f), centre, radius);
    ArtPaintEmblem(cell, emblem, centre, radius * 0.75f, color);
}
void Shade(ArtCanvas& cell, const std::function<ArtColor(f32 u, f32 v)>& colorAt) {
    cell.pixels = ArtCompute(cell.width, cell.height, colorAt).pixels;
}

// Middle grey changes nothing, lighter shines.
void Glow(ArtCanvas& cell, const std::function<f32(f32 u, f32 v)>& strength) {
    Shade(cell,
          [&](f32 u, f32 v) { return ArtMix(ArtRgb(GREY), ArtRgb(0xFFF4D8), std::clamp(strength(u, v), 0.f, 1.f)); });
}
f32 ToEdge(f32 u, f32 v) { return 2 * std::max(std::abs(u - 0.5f), std::abs(v - 0.5f)); }

void PaintIcon(ArtCanvas& cell, E emblem, u32 color) {
    Shade(cell, [&](f32 u, f32 v) {
        return ArtMix(ArtRgb(color), ArtRgb(NIGHT), std::min(std::hypot(u - 0.4f, v - 0.3f) * 1.1f, 1.f));
    });
    const ArtPoint middle = Middle(cell);
    ArtPaintEmblem(cell, emblem, {middle.x + 1, middle.y + 1.5f}, 20, NIGHT);
    ArtPaintEmblem(cell, emblem, middle, 20);
}
void PaintBorder(ArtCanvas& cell, u32 color, bool isElite) {
    cell.Fill(ArtRgb(NIGHT), [box = Rounded(cell, 1, 5)](f32 x, f32 y) { return -box(x, y); });
    Outline(cell, ArtRgb(color), 1, 1.5f);
    if (isElite)
        Outline(cell, ArtRgb(0xFFC83C), 1.5f, 3);
}

void AddIcons(std::vector<ContentFile>& files) {
    constexpr struct { E emblem; u32 color; } icons[] = {
        {E::Plus, 0xB88A30},    {E::Moon, 0x2E8A7A},   {E::Figure, 0x4C9A50},    {E::Leaf, 0xC8642C},
        {E::Star, 0x3A78C8},    {E::Banner, 0xB83838}, {E::Staff, 0x8A6AC8},     {E::Book, 0x6A7A8A},
        {E::Sword, 0xB88A30},   {E::Swords, 0xB86A28}, {E::Bow, 0x6A9A30},       {E::Plus, 0x48A0D0},
        {E::Daggers, 0x2E8A5A}, {E::Eye, 0xA040A0},    {E::Lightning, 0xC04030},
        {E::Daggers, 0x6A3AA0}, {E::Drum, 0x2E8A9A},   {E::Banner, 0xC8A03C},    {E::Staff, 0xB86A28},
    };
    for (u32 file = 915'001; const auto& icon : icons) {
        ArtCanvas cell(64, 64);
        PaintIcon(cell, icon.emblem, icon.color);
        files.push_back({{file++}, ArtCompressIcon(cell)});
    }
    const auto counter = [](E emblem, u32 color) {
        return [=](ArtCanvas& cell, u32) {
            Shade(cell, [&](f32, f32 v) { return ArtMix(ArtRgb(NIGHT), ArtRgb(color), v); });
            ArtPaintEmblem(cell, emblem, {28, 38}, 12);
        };
    };
    files.push_back({{32745}, Single(64, 56, counter(E::Banner, 0x3C8A48))});           // morale, high and low
    files.push_back({{32746}, Single(64, 56, counter(E::Moon, 0x9A3030))});
    files.push_back({{193167}, Single(64, 56, counter(E::Star, 0x3A64B8))});
    files.push_back({{293028}, Sheet(128, 64, 56, 56, 2, [](ArtCanvas& cell, u32 isDone) {
                         PaintIcon(cell, E::Swords, isDone ? 0xB89A30 : 0x9A3030);
                         PaintBorder(cell, BRONZE, false);
                     })});
    files.push_back({{265559}, Single(64, 64, [](ArtCanvas& cell, u32) {  // an empty slot
                         Shade(cell,
                               [](f32 u, f32 v) { return ArtMix(ArtRgb(0x2A241E), ArtRgb(NIGHT), ToEdge(u, v)); });
                     })});
    files.push_back({{265556}, Sheet(256, 256, 56, 56, 12, [](ArtCanvas& cell, u32 i) {
                         constexpr u32 colors[] = {BRONZE, 0x4E9C49, 0xDFB13E, 0xA8D438, 0xE93DB5, 0xBE9F49};
                         PaintBorder(cell, colors[i / 2], i % 2);
                     })});
    files.push_back({{104946}, Sheet(256, 128, 56, 56, 5, [](ArtCanvas& cell, u32 i) {
                         if (i == 1)
                             cell.Fill(ArtRgb(0x2A241E), Rounded(cell, 0, 0));
                         if (i < 3)
                             PaintBorder(cell, BRONZE, i == 2);
                         else
                             Badge(cell, {44, 12}, 10, i == 3 ? E::Plus : E::Star, GOLD);
                     })});
}

void AddOverlays(std::vector<ContentFile>& files) {
    files.push_back({{143772}, Sheet(256, 256, 64, 64, 16, [](ArtCanvas& cell, u32 i) {
                         Shade(cell, [&](f32 u, f32 v) {
                             const f32 flame = 0.05f + 0.025f * std::sin(TURN * (3 * u + f32(i) / 16));
                             return v < flame ? ArtRgb(0x505050) : ArtMix(ArtRgb(0xFFC070), ArtRgb(0xFFFFFF), v);
                         });
                     })});
    files.push_back({{143774}, Sheet(256, 256, 64, 64, 16, [](ArtCanvas& cell, u32 i) {
                         Glow(cell, [&](f32 u, f32 v) {
                             const f32 angle = std::atan2(v - 0.5f, u - 0.5f) - TURN * f32(i) / 16;
                             return 0.2f + std::pow(ToEdge(u, v), 2.f) * std::max(std::cos(angle), 0.f);
                         });
                     })});
    files.push_back({{144753, 152636, 152639},
                     Single(64, 64, [](ArtCanvas& cell, u32) { Glow(cell, [](f32, f32) { return 0.35f; }); })});
    files.push_back({{143776}, Single(64, 64, [](ArtCanvas& cell, u32) {
                         Glow(cell, [](f32, f32 v) { return 0.25f * (1 - v); });
                     })});
    files.push_back({{122685}, Single(64, 56, [](ArtCanvas& cell, u32) {
                         cell.Fill(ArtRgb(0), Rounded(cell, 0, 0));
                         Cross(cell, ArtRgb(0xC0C0C0), 12, 5);
                     })});
    files.push_back({{265557}, Single(64, 56, [](ArtCanvas& cell, u32) { Cross(cell, ArtRgb(RED), 10, 5); })});
    files.push_back({{265562}, Single(64, 56, [](ArtCanvas& cell, u32) { Outline(cell, ArtRgb(0xFFFFFF), 0, 3); })});
    files.push_back({{257172}, Single(64, 56, [](ArtCanvas& cell, u32) {
                         Arrow(cell, ArtRgb(GOLD), {28, 28}, 12, 9);
                     })});
    files.push_back(
        {{158162}, Single(64, 56, [](ArtCanvas& cell, u32) { cell.Fill(ArtRgb(0, 0.45f), Rounded(cell, 0, 0)); })});

    // Steps of a chain of attacks, a blessing, a curse, a weapon's spell: of the skill at the right, of its target at
    // the left.
    for (const auto& [file, x] : {std::pair{164476u, 22.f}, {164477, 10}})
        files.push_back({{file}, Sheet(128, 64, 32, 32, 6, [x](ArtCanvas& cell, u32 i) {
                             if (i == 2 || i == 4) {
                                 Arrow(cell, ArtRgb(NIGHT), {x, 10}, 8, i == 2 ? -7 : 7);
                                 Arrow(cell, ArtRgb(i == 2 ? 0xA8D438 : 0xE93DB5), {x, i == 2 ? 10.5f : 9.5f}, 5.5f,
                                       i == 2 ? -5 : 5);
                             } else {
                                 Badge(cell, {x, 10}, 8,
                                       i == 5   ? E::Sword
                                       : i == 3 ? E::Swords
                                                : E::Daggers,
                                       i == 1 ? BLUE : GOLD);
                             }
                         })});
    files.push_back({{158160}, Sheet(128, 128, 21, 64, 9, [](ArtCanvas& cell, u32 i) {
                         constexpr E weapons[] = {E::Bow,    E::Sword,  E::Drum, E::Sword, E::Daggers,
                                                  E::Swords, E::Banner, E::Bow,  E::Moon};
                         Badge(cell, {10.5f, 12}, 10, weapons[i], RED);
                     })});
    files.push_back({{85012}, ArtCompute(128, 128, [](f32 u, f32 v) {
                                  const f32 dx = u - 0.195f, dy = v - 0.227f,
                                            rays = std::pow(std::abs(std::cos(3 * std::atan2(dy, dx))), 8.f);
                                  const f32 star = (1 - std::hypot(dx, dy) / 0.19f) * (0.25f + rays);
                                  const f32 ring = 1 - std::abs(std::hypot(u - 0.703f, v - 0.687f) - 0.22f) / 0.04f;
                                  return ArtRgb(GOLD, std::clamp(std::max(star, ring), 0.f, 1.f));
                              }).ToTga()});
    for (const auto& [file, color] : {std::pair{155927u, GREEN}, {155929, 0xFFFFFF}, {155931, 0xC060E0}})
        files.push_back({{file}, ArtCompute(16, 16, [color](f32 u, f32 v) {
                                     return ArtRgb(color, std::pow(ToEdge(u, v), 2.f));
                                 }).ToTga()});
}

void AddBars(std::vector<ContentFile>& files) {
    const auto ground = [](u32 edge) { return Single(64, 64, [=](ArtCanvas& cell, u32) {
        cell.Fill(ArtRgb(NIGHT, 0.85f), Rounded(cell, 4, 6));
        Outline(cell, ArtRgb(edge), 4, 1.5f, 6);
    }); };
    files.push_back({{143021, 143022}, ground(BRONZE)});
    files.push_back({{143023, 143024}, ground(GOLD)});
    files.push_back({{144758}, Sheet(128, 64, 64, 64, 2, [](ArtCanvas& cell, u32 isHighlight) {
                         isHighlight ? Outline(cell, ArtRgb(GOLD), 0.5f, 2.5f) : Plate(cell, 0x2A241E, BRONZE);
                     })});
    files.push_back({{134732}, ArtDrawBox(128, 32, ArtBox::Raised)});
}

void PaintClock(ArtCanvas& cell, ArtPoint centre, f32 radius, u32 color) {
    Ring(cell, ArtRgb(color), centre, radius, 1.5f);
    cell.Line(ArtRgb(color), centre, {centre.x, centre.y - radius * 0.6f}, 1.4f);
    cell.Line(ArtRgb(color), centre, {centre.x + radius * 0.5f, centre.y + 1}, 1.4f);
}
void PaintHourglass(ArtCanvas& cell, ArtPoint centre, f32 radius, u32 color) {
    for (f32 side : {-1.f, 1.f})
        Arrow(cell, ArtRgb(color), {centre.x, centre.y - side * radius / 2}, radius * 0.75f, side * radius * 0.55f);
}
void PaintGrid(ArtCanvas& cell, u32 columns, u32 rows, u32 color) {
    const f32 width = 14.f / f32(columns), height = 14.f / f32(rows);
    for (u32 i = 0; i < columns * rows; ++i) {
        const f32 x = 5.5f + width * f32(i % columns), y = 5.5f + height * f32(i / columns);
        cell.Polygon(ArtRgb(color),
                     {{x, y}, {x + width - 1.5f, y}, {x + width - 1.5f, y + height - 1.5f}, {x, y + height - 1.5f}});
    }
}

void AddWindowSigns(std::vector<ContentFile>& files) {
    files.push_back({{9131}, Sheet(128, 32, 16, 16, 11, [](ArtCanvas& cell, u32 i) {    // costs and times
                         constexpr ArtPoint middle = {8, 8};
                         switch (i) {
                         case 0: return Arrow(cell, ArtRgb(BLUE), middle, 5.5f, 5);
                         case 1: return Disc(cell, ArtRgb(BLUE), middle, 5.5f);
                         case 2: return PaintHourglass(cell, middle, 6.5f, GOLD);
                         case 3: return PaintClock(cell, middle, 5.5f, GOLD);
                         case 4: return ArtPaintEmblem(cell, E::Lightning, middle, 7, 0xFFA040);
                         default: return Disc(cell, ArtRgb(i == 7 ? RED : GREY), middle, 5.5f);
                         }
                     })});
    const auto button = [](ArtCanvas& cell, bool isDown) { Plate(cell, isDown ? 0x6A5638 : 0x3A3026, BRONZE); };
    files.push_back({{293022}, Sheet(64, 64, 24, 24, 3, [&](ArtCanvas& cell, u32 i) { button(cell, i == 2); })});
    files.push_back({{265577}, Sheet(64, 32, 24, 24, 2, button)});
    files.push_back(
        {{277156}, Sheet(256, 128, 24, 24, 36, [](ArtCanvas& cell, u32 i) {  // how a list is shown and grouped
             const u32 color = i % 2 ? 0xFFFFFF : GOLD;
             const auto emblem = [&](E which) { ArtPaintEmblem(cell, which, {12, 12}, 8, color); };
             switch (i / 2) {
             case 0: return PaintGrid(cell, 1, 3, color);
             case 1: return PaintGrid(cell, 3, 3, color);
             case 2: return PaintGrid(cell, 2, 2, color);
             case 6: return emblem(E::Star);
             case 9: return emblem(E::Leaf);
             case 10: return emblem(E::Book);
             case 11: return Disc(cell, ArtRgb(BLUE), {12, 12}, 6);
             case 13: return PaintClock(cell, {12, 12}, 6.5f, color);
             case 14: return emblem(E::Swords);
             case 15: return PaintHourglass(cell, {12, 12}, 7, color);
             case 17: return emblem(E::Chest);
             default: return emblem(E::Figure);
             }
         })});
    files.push_back({{265579}, Sheet(128, 64, 24, 24, 10, [](ArtCanvas& cell, u32 i) {   // the menu of templates
                         const u32 sign = i / 2;
                         if (sign == 1 || sign == 2)
                             Arrow(cell, ArtRgb(GOLD), {12, 12}, 7, sign == 1 ? -6 : 6);
                         else
                             ArtPaintEmblem(cell, sign == 3 ? E::Chest : sign ? E::Eye : E::Book, {12, 12}, 8);
                     })});
    files.push_back({{283991}, Sheet(64, 16, 16, 16, 3, [](ArtCanvas& cell, u32 i) {  // folder, up, template
                         i == 1 ? Arrow(cell, ArtRgb(GOLD), {8, 8}, 6, -5)
                                : ArtPaintEmblem(cell, i ? E::Book : E::Chest, {8, 8}, 7);
                     })});
    files.push_back({{277152}, Sheet(64, 64, 64, 16, 4, [](ArtCanvas& cell, u32 i) {
                         Plate(cell, i % 2 ? 0x6A5638 : 0x3A3026, BRONZE);
                         Arrow(cell, ArtRgb(GOLD), {32, 7}, 7, i / 2 ? 3.5f : -3.5f);
                     })});
    files.push_back({{109042}, Sheet(128, 64, 32, 32, 8, [](ArtCanvas& cell, u32 i) {  // an attribute down and up
                         constexpr u32 colors[2][4] = {{0x7A3028, 0xA04034, 0x5A241E, 0x38322C},
                                                       {0x2E6034, 0x3E8046, 0x224626, 0x38322C}};
                         const auto shape = [&](u32 color, f32 grow) {
                             const f32 way = i / 4 ? -1 : 1, side = way * (11 + grow);
                             cell.Polygon(ArtRgb(color), {{16 - side, 16 - way * (8 + grow)},
                                                          {16 + side, 16 - way * (8 + grow)},
                                                          {16 + side, 16 + way * (3 + grow)},
                                                          {16, 16 + way * (9 + grow)},
                                                          {16 - side, 16 + way * (3 + grow)}});
                         };
                         shape(BRONZE, 1);
                         shape(colors[i / 4][i % 4], 0);
                     })});

    for (const auto& [file, emblem] :
         {std::pair{191406u, E::Leaf}, {191408, E::Chest}, {191412, E::Swords}, {369945, E::Banner}})
        files.push_back({{file}, Single(32, 32, [emblem](ArtCanvas& cell, u32) {
                             ArtPaintMedallion(cell, emblem, {16, 16}, 15);
                         })});
    const Painter medal = [](ArtCanvas& cell, u32 place) {
        constexpr u32 metals[] = {0xF0C040, 0xD0D4DC, 0xC07840, BRONZE};
        const f32 radius = f32(cell.width) * 0.45f;
        Disc(cell, ArtRgb(metals[place]), Middle(cell), radius);
        Badge(cell, Middle(cell), radius * 0.8f, E::Star, metals[place]);
    };
    files.push_back({{193161}, Sheet(128, 32, 32, 32, 3, medal)});
    files.push_back({{193163}, Sheet(256, 128, 64, 96, 4, medal)});

    // A vendor's filters, each plain and pressed: professions, and kinds of upgrades.
    const auto filters = [&](std::vector<E> emblems) {
        return Sheet(256, 128, 32, 32, u32(2 * emblems.size()), [&](ArtCanvas& cell, u32 i) {
            button(cell, i % 2);
            ArtPaintEmblem(cell, emblems[i / 2], {16, 16}, 11);
        });
    };
    files.push_back({{152638},
                     filters({E::Sword, E::Bow, E::Eye, E::Lightning, E::Moon, E::Leaf, E::Daggers, E::Drum, E::Staff,
                              E::Banner, E::Star})});
    files.push_back({{152635},
                     filters({E::Figure, E::Sword, E::Swords, E::Drum, E::Bow, E::Staff, E::Daggers, E::Moon, E::Banner,
                              E::Book, E::Star, E::Lightning})});
    files.push_back({{152641}, Single(32, 32, [](ArtCanvas& cell, u32) { Outline(cell, ArtRgb(GOLD), 0, 2); })});
}

}  // namespace

void ContentAddSkillArt(std::vector<ContentFile>& files) {
    AddIcons(files);
    AddOverlays(files);
    AddBars(files);
    AddWindowSigns(files);
}
