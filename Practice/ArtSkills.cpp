#include "Practice/ArtSkills.h"
#include "Base/rtl/Math.h"
#include "Practice/ArtIcons.h"
#include "Practice/ArtPainting.h"

#include <functional>

namespace {

using enum ArtEmblem;
using Painter = std::function<void(ArtCanvas& cell, u32 index)>;

// The files that the skill windows show.
enum SkillArtFile : u32 {
    FILE_MORALE_HIGH = 32745, FILE_MORALE_LOW = 32746, FILE_AGENT_VALUE = 193167, FILE_MAP_PROGRESS = 293028,
    FILE_EMPTY_ICON = 265559, FILE_BORDERS = 265556, FILE_ICON_CELLS = 104946,
    FILE_FLAMES = 143772, FILE_SHIMMER = 143774, FILE_HOVER = 144753, FILE_USABLE = 143776, FILE_UNAVAILABLE = 122685,
    FILE_REPLACED = 265557, FILE_SELECTED = 265562, FILE_DOWNLOADING = 257172, FILE_REQUIREMENT_UNMET = 158162,
    FILE_SKILL_TYPES = 164476, FILE_TARGET_NEEDS = 164477, FILE_TARGET_WEAPONS = 158160, FILE_CAPTURE = 85012,
    FILE_FLARE_SUCCESS = 155927, FILE_FLARE_BREAK = 155929, FILE_FLARE_AFTERGLOW = 155931,
    FILE_BAR = 143021, FILE_BAR_UPRIGHT = 143022, FILE_BAR_EDITABLE = 143023, FILE_BAR_EDITABLE_UPRIGHT = 143024,
    FILE_WEAPON_SLOT = 144758,
    FILE_STAT_ICONS = 9131, FILE_LIST_MENU_BUTTON = 293022, FILE_LIST_MENU_ICONS = 277156,
    FILE_TEMPLATE_MENU_BUTTON = 265577, FILE_TEMPLATE_MENU_ICONS = 265579, FILE_TEMPLATE_ICONS = 283991,
    FILE_DECK_ARROWS = 277152, FILE_ATTRIBUTE_ARROWS = 109042, FILE_FACTION_1 = 191406, FILE_FACTION_2 = 191408,
    FILE_FACTION_3 = 369945, FILE_REWARD = 191412, FILE_MEDALS = 193161, FILE_TROPHIES = 193163,
    FILE_PROFESSION_FILTERS = 152638, FILE_PROFESSION_FILTER_HOVER = 152639, FILE_ITEM_FILTERS = 152635,
    FILE_ITEM_FILTER_HOVER = 152636, FILE_FILTER_SELECTED = 152641,
};

constexpr u32 GOLD = 0xF4DFA8, BRONZE = 0x8E7350, NIGHT = 0x14110E, RED = 0xE0483C, GREEN = 0x8FD46A, BLUE = 0x6AA8F0,
              GREY = 0x808080;

// Paints `count` cells of a sheet, row by row.
ArtFile PaintSheet(u32 width, u32 height, u32 cellWidth, u32 cellHeight, u32 count, const Painter& paint) {
    return Icons::PaintCells({width, height}, {cellWidth, cellHeight}, count,
                             [&](ArtCanvas& cell, u32 index, ArtPoint) { paint(cell, index); });
}
ArtFile PaintSingle(u32 size, u32 cellSize, const std::function<void(ArtCanvas& cell)>& paint) {
    return PaintSheet(size, size, cellSize, cellSize, 1, [&](ArtCanvas& cell, u32) { paint(cell); });
}

ArtPoint GetMiddle(const ArtCanvas& cell) { return {f32(cell.width) / 2, f32(cell.height) / 2}; }

// Returns the distance from a rounded box that keeps `inset` pixels from the cell's edges.
auto RoundedBox(const ArtCanvas& cell, f32 inset, f32 radius) {
    return [=, middle = GetMiddle(cell)](f32 x, f32 y) {
        const f32 dx = std::abs(x - middle.x) - middle.x + inset + radius,
                  dy = std::abs(y - middle.y) - middle.y + inset + radius;
        return std::hypot(std::max(dx, 0.f), std::max(dy, 0.f)) + std::min(std::max(dx, dy), 0.f) - radius;
    };
}
void PaintOutline(ArtCanvas& cell, u32 color, f32 inset, f32 thickness, f32 radius = 4) {
    cell.Fill(ArtRgb(color), [=, box = RoundedBox(cell, inset + thickness / 2, radius)](f32 x, f32 y) {
        return std::abs(box(x, y)) - thickness / 2;
    });
}
void PaintPlate(ArtCanvas& cell, u32 background, u32 edge) {
    cell.Fill(ArtRgb(background), RoundedBox(cell, 0.5f, 4));
    PaintOutline(cell, edge, 0.5f, 1.2f);
}
void PaintDisc(ArtCanvas& cell, const ArtColor& color, ArtPoint centre, f32 radius) {
    cell.Line(color, centre, centre, 2 * radius);
}
void PaintRing(ArtCanvas& cell, u32 color, ArtPoint centre, f32 radius, f32 thickness) {
    cell.Fill(ArtRgb(color),
              [=](f32 x, f32 y) { return std::abs(std::hypot(x - centre.x, y - centre.y) - radius) - thickness / 2; });
}
// Paints an arrowhead that points down, or up if `halfHeight` is negative.
void PaintArrow(ArtCanvas& cell, u32 color, ArtPoint centre, f32 halfWidth, f32 halfHeight) {
    const f32 side = std::copysign(halfWidth, halfHeight);
    cell.Polygon(ArtRgb(color), {{centre.x - side, centre.y - halfHeight}, {centre.x + side, centre.y - halfHeight},
                                 {centre.x, centre.y + halfHeight}});
}
void PaintCross(ArtCanvas& cell, u32 color, f32 inset, f32 thickness) {
    const f32 far = f32(cell.width) - inset;
    cell.Line(ArtRgb(color), {inset, inset}, {far, far}, thickness);
    cell.Line(ArtRgb(color), {far, inset}, {inset, far}, thickness);
}
void PaintBadge(ArtCanvas& cell, ArtPoint centre, f32 radius, ArtEmblem emblem, u32 color) {
    PaintDisc(cell, ArtRgb(NIGHT, 0.9f), centre, radius);
    ArtPaintEmblem(cell, emblem, centre, radius * 0.75f, color);
}
void PaintPixels(ArtCanvas& cell, const std::function<ArtColor(f32 u, f32 v)>& colorAt) {
    cell.pixels = ArtCompute(cell.width, cell.height, colorAt).pixels;
}

// Paints a texture that lightens what is below it. Where the strength is 0, it is middle grey and changes nothing.
void PaintGlow(ArtCanvas& cell, const std::function<f32(f32 u, f32 v)>& strength) {
    PaintPixels(cell, [&](f32 u, f32 v) {
        return ArtMix(ArtRgb(GREY), ArtRgb(0xFFF4D8), std::clamp(strength(u, v), 0.f, 1.f));
    });
}
// Returns 0 in the middle of the cell and 1 at its edges.
f32 NearnessToEdge(f32 u, f32 v) { return 2 * std::max(std::abs(u - 0.5f), std::abs(v - 0.5f)); }

void PaintIcon(ArtCanvas& cell, ArtEmblem emblem, u32 color) {
    PaintPixels(cell, [&](f32 u, f32 v) {
        return ArtMix(ArtRgb(color), ArtRgb(NIGHT), std::min(std::hypot(u - 0.4f, v - 0.3f) * 1.1f, 1.f));
    });
    const ArtPoint middle = GetMiddle(cell);
    ArtPaintEmblem(cell, emblem, {middle.x + 1, middle.y + 1.5f}, 20, NIGHT);
    ArtPaintEmblem(cell, emblem, middle, 20);
}
void PaintBorder(ArtCanvas& cell, u32 color, bool isElite) {
    cell.Fill(ArtRgb(NIGHT), [box = RoundedBox(cell, 1, 5)](f32 x, f32 y) { return -box(x, y); });
    PaintOutline(cell, color, 1, 1.5f);
    if (isElite)
        PaintOutline(cell, 0xFFC83C, 1.5f, 3);
}

void AddSkillIcons(std::vector<ContentFile>& files) {
    constexpr u32 firstSkillIcon = 915'001;
    constexpr struct { ArtEmblem emblem; u32 color; } icons[] = {
        {Plus, 0xB88A30},    {Moon, 0x2E8A7A},   {Person, 0x4C9A50},    {Leaf, 0xC8642C},
        {Star, 0x3A78C8},    {Banner, 0xB83838}, {Staff, 0x8A6AC8},     {Book, 0x6A7A8A},
        {Sword, 0xB88A30},   {Swords, 0xB86A28}, {Bow, 0x6A9A30},       {Plus, 0x48A0D0},
        {Daggers, 0x2E8A5A}, {Eye, 0xA040A0},    {Lightning, 0xC04030},
        {Daggers, 0x6A3AA0}, {Drum, 0x2E8A9A},   {Banner, 0xC8A03C},    {Staff, 0xB86A28},
    };
    for (u32 i = 0; i < std::size(icons); ++i) {
        ArtCanvas cell(64, 64);
        PaintIcon(cell, icons[i].emblem, icons[i].color);
        files.push_back({{firstSkillIcon + i}, ArtCompressIcon(cell)});
    }
}

// Adds the backgrounds of the counters next to the effects.
void AddCounters(std::vector<ContentFile>& files) {
    const auto addCounter = [&](u32 file, ArtEmblem emblem, u32 color) {
        const auto paint = [&](ArtCanvas& cell) {
            PaintPixels(cell, [&](f32, f32 v) { return ArtMix(ArtRgb(NIGHT), ArtRgb(color), v); });
            ArtPaintEmblem(cell, emblem, {28, 38}, 12);
        };
        files.push_back({{file}, PaintSingle(64, 56, paint)});
    };
    addCounter(FILE_MORALE_HIGH, Banner, 0x3C8A48);
    addCounter(FILE_MORALE_LOW, Moon, 0x9A3030);
    addCounter(FILE_AGENT_VALUE, Star, 0x3A64B8);
}

// Adds the empty icon, the borders of icons, and the marks on them.
void AddIconParts(std::vector<ContentFile>& files) {
    const auto add = [&](u32 file, ArtFile image) { files.push_back({{file}, std::move(image)}); };
    add(FILE_MAP_PROGRESS, PaintSheet(128, 64, 56, 56, 2, [](ArtCanvas& cell, u32 isDone) {
            PaintIcon(cell, Swords, isDone ? 0xB89A30 : 0x9A3030);
            PaintBorder(cell, BRONZE, false);
        }));
    add(FILE_EMPTY_ICON, PaintSingle(64, 64, [](ArtCanvas& cell) {
            PaintPixels(cell,
                        [](f32 u, f32 v) { return ArtMix(ArtRgb(0x2A241E), ArtRgb(NIGHT), NearnessToEdge(u, v)); });
        }));
    add(FILE_BORDERS, PaintSheet(256, 256, 56, 56, 12, [](ArtCanvas& cell, u32 i) {
            constexpr u32 colors[] = {BRONZE, 0x4E9C49, 0xDFB13E, 0xA8D438, 0xE93DB5, 0xBE9F49};
            PaintBorder(cell, colors[i / 2], i % 2);
        }));
    add(FILE_ICON_CELLS, PaintSheet(256, 128, 56, 56, 5, [](ArtCanvas& cell, u32 i) {
            enum { BORDER, EMPTY, ELITE_BORDER, PLUS, STAR };
            if (i == EMPTY)
                cell.Fill(ArtRgb(0x2A241E), RoundedBox(cell, 0, 0));
            if (i <= ELITE_BORDER)
                PaintBorder(cell, BRONZE, i == ELITE_BORDER);
            else
                PaintBadge(cell, {44, 12}, 10, i == PLUS ? Plus : Star, GOLD);
        }));
}

// Adds the overlays of skill icons.
void AddOverlays(std::vector<ContentFile>& files) {
    const auto add = [&](std::vector<u32> ids, ArtFile image) { files.push_back({std::move(ids), std::move(image)}); };
    add({FILE_FLAMES}, PaintSheet(256, 256, 64, 64, 16, [](ArtCanvas& cell, u32 i) {
            PaintPixels(cell, [&](f32 u, f32 v) {
                const f32 flame = 0.05f + 0.025f * std::sin(TURN * (3 * u + f32(i) / 16));
                return v < flame ? ArtRgb(0x505050) : ArtMix(ArtRgb(0xFFC070), ArtRgb(0xFFFFFF), v);
            });
        }));
    add({FILE_SHIMMER}, PaintSheet(256, 256, 64, 64, 16, [](ArtCanvas& cell, u32 i) {
            PaintGlow(cell, [&](f32 u, f32 v) {
                const f32 angle = std::atan2(v - 0.5f, u - 0.5f) - TURN * f32(i) / 16;
                return 0.2f + std::pow(NearnessToEdge(u, v), 2.f) * std::max(std::cos(angle), 0.f);
            });
        }));
    add({FILE_HOVER, FILE_ITEM_FILTER_HOVER, FILE_PROFESSION_FILTER_HOVER},
        PaintSingle(64, 64, [](ArtCanvas& cell) { PaintGlow(cell, [](f32, f32) { return 0.35f; }); }));
    add({FILE_USABLE}, PaintSingle(64, 64, [](ArtCanvas& cell) {
        PaintGlow(cell, [](f32, f32 v) { return 0.25f * (1 - v); });
    }));
    add({FILE_UNAVAILABLE}, PaintSingle(64, 56, [](ArtCanvas& cell) {
            cell.Fill(ArtRgb(0), RoundedBox(cell, 0, 0));
            PaintCross(cell, 0xC0C0C0, 12, 5);
        }));
    add({FILE_REPLACED}, PaintSingle(64, 56, [](ArtCanvas& cell) { PaintCross(cell, RED, 10, 5); }));
    add({FILE_SELECTED}, PaintSingle(64, 56, [](ArtCanvas& cell) { PaintOutline(cell, 0xFFFFFF, 0, 3); }));
    add({FILE_DOWNLOADING}, PaintSingle(64, 56, [](ArtCanvas& cell) { PaintArrow(cell, GOLD, {28, 28}, 12, 9); }));
    add({FILE_REQUIREMENT_UNMET},
        PaintSingle(64, 56, [](ArtCanvas& cell) { cell.Fill(ArtRgb(0, 0.45f), RoundedBox(cell, 0, 0)); }));

    // The type of the skill, in the right half of the cell, and what its target needs, in the left half. Both sheets
    // have the same symbols, although the cells of the second one have other meanings.
    for (const auto& [file, x] : {std::pair{FILE_SKILL_TYPES, 22.f}, {FILE_TARGET_NEEDS, 10}})
        add({file}, PaintSheet(128, 64, 32, 32, 6, [x](ArtCanvas& cell, u32 type) {
                enum { FIRST_ATTACK, SECOND_ATTACK, BLESSING, THIRD_ATTACK, CURSE, WEAPON_SPELL };
                if (type == BLESSING || type == CURSE) {
                    const bool isUp = type == BLESSING;
                    PaintArrow(cell, NIGHT, {x, 10}, 8, isUp ? -7 : 7);
                    PaintArrow(cell, isUp ? 0xA8D438 : 0xE93DB5, {x, isUp ? 10.5f : 9.5f}, 5.5f, isUp ? -5 : 5);
                    return;
                }
                const ArtEmblem emblem = type == WEAPON_SPELL ? Sword : type == THIRD_ATTACK ? Swords : Daggers;
                PaintBadge(cell, {x, 10}, 8, emblem, type == SECOND_ATTACK ? BLUE : GOLD);
            }));
    add({FILE_TARGET_WEAPONS}, PaintSheet(128, 128, 21, 64, 9, [](ArtCanvas& cell, u32 i) {
            constexpr ArtEmblem weapons[] = {Bow, Sword, Drum, Sword, Daggers, Swords, Banner, Bow, Moon};
            PaintBadge(cell, {10.5f, 12}, 10, weapons[i], RED);
        }));
    add({FILE_CAPTURE}, ArtCompute(128, 128, [](f32 u, f32 v) {
        const f32 dx = u - 0.195f, dy = v - 0.227f, rays = std::pow(std::abs(std::cos(3 * std::atan2(dy, dx))), 8.f);
        const f32 star = (1 - std::hypot(dx, dy) / 0.19f) * (0.25f + rays);
        const f32 ring = 1 - std::abs(std::hypot(u - 0.703f, v - 0.687f) - 0.22f) / 0.04f;
        return ArtRgb(GOLD, std::clamp(std::max(star, ring), 0.f, 1.f));
    }).ToTga());
    for (const auto& [file, color] :
         {std::pair{FILE_FLARE_SUCCESS, GREEN}, {FILE_FLARE_BREAK, 0xFFFFFF}, {FILE_FLARE_AFTERGLOW, 0xC060E0}})
        add({file}, ArtCompute(16, 16, [color](f32 u, f32 v) {
                        return ArtRgb(color, std::pow(NearnessToEdge(u, v), 2.f));
                    }).ToTga());
}

void AddBars(std::vector<ContentFile>& files) {
    const auto paintBar = [](u32 edge) {
        return PaintSingle(64, 64, [=](ArtCanvas& cell) {
            cell.Fill(ArtRgb(NIGHT, 0.85f), RoundedBox(cell, 4, 6));
            PaintOutline(cell, edge, 4, 1.5f, 6);
        });
    };
    files.push_back({{FILE_BAR, FILE_BAR_UPRIGHT}, paintBar(BRONZE)});
    files.push_back({{FILE_BAR_EDITABLE, FILE_BAR_EDITABLE_UPRIGHT}, paintBar(GOLD)});
    files.push_back({{FILE_WEAPON_SLOT}, PaintSheet(128, 64, 64, 64, 2, [](ArtCanvas& cell, u32 isHighlight) {
                         isHighlight ? PaintOutline(cell, GOLD, 0.5f, 2.5f) : PaintPlate(cell, 0x2A241E, BRONZE);
                     })});
    files.push_back({{134732}, ArtDrawBox(128, 32, ArtBox::Raised)});
}

void PaintClock(ArtCanvas& cell, ArtPoint centre, f32 radius, u32 color) {
    PaintRing(cell, color, centre, radius, 1.5f);
    cell.Line(ArtRgb(color), centre, {centre.x, centre.y - radius * 0.6f}, 1.4f);
    cell.Line(ArtRgb(color), centre, {centre.x + radius * 0.5f, centre.y + 1}, 1.4f);
}
void PaintHourglass(ArtCanvas& cell, ArtPoint centre, f32 radius, u32 color) {
    for (f32 side : {-1.f, 1.f})
        PaintArrow(cell, color, {centre.x, centre.y - side * radius / 2}, radius * 0.75f, side * radius * 0.55f);
}
void PaintGrid(ArtCanvas& cell, u32 columns, u32 rows, u32 color) {
    const f32 width = 14.f / f32(columns), height = 14.f / f32(rows);
    for (u32 i = 0; i < columns * rows; ++i) {
        const f32 x = 5.5f + width * f32(i % columns), y = 5.5f + height * f32(i / columns);
        cell.Polygon(ArtRgb(color),
                     {{x, y}, {x + width - 1.5f, y}, {x + width - 1.5f, y + height - 1.5f}, {x, y + height - 1.5f}});
    }
}

// Adds the icons and buttons of the skill windows. Sheets for buttons have a highlighted or pressed cell after each
// normal one.
void AddWindowIcons(std::vector<ContentFile>& files) {
    const auto add = [&](u32 file, ArtFile image) { files.push_back({{file}, std::move(image)}); };
    add(FILE_STAT_ICONS, PaintSheet(128, 32, 16, 16, 11, [](ArtCanvas& cell, u32 i) {
            constexpr ArtPoint middle = {8, 8};
            switch (i) {
            case 0: return PaintArrow(cell, BLUE, middle, 5.5f, 5);                           // upkeep
            case 1: return PaintDisc(cell, ArtRgb(BLUE), middle, 5.5f);                       // energy
            case 2: return PaintHourglass(cell, middle, 6.5f, GOLD);                          // activation
            case 3: return PaintClock(cell, middle, 5.5f, GOLD);                              // recharge
            case 4: return ArtPaintEmblem(cell, Lightning, middle, 7, 0xFFA040);              // adrenaline
            default: return PaintDisc(cell, ArtRgb(i == 7 ? RED : GREY), middle, 5.5f);       // 7: health
            }
        }));
    const auto paintButton = [](ArtCanvas& cell, bool isPressed) {
        PaintPlate(cell, isPressed ? 0x6A5638 : 0x3A3026, BRONZE);
    };
    add(FILE_LIST_MENU_BUTTON,
        PaintSheet(64, 64, 24, 24, 3, [&](ArtCanvas& cell, u32 i) { paintButton(cell, i == 2); }));
    add(FILE_TEMPLATE_MENU_BUTTON, PaintSheet(64, 32, 24, 24, 2, paintButton));
    // Icons for the ways in which a list of skills can be displayed, grouped and filtered
    add(FILE_LIST_MENU_ICONS, PaintSheet(256, 128, 24, 24, 36, [](ArtCanvas& cell, u32 i) {
            enum { ROWS, SMALL_ICONS, LARGE_ICONS, RARITY = 6, ATTRIBUTE = 9, CAMPAIGN, COST, PROFESSION, RECHARGE,
                   TYPE, ACTIVATION, DECK = 17 };
            const u32 color = i % 2 ? 0xFFFFFF : GOLD;
            const auto paintEmblem = [&](ArtEmblem emblem) { ArtPaintEmblem(cell, emblem, {12, 12}, 8, color); };
            switch (i / 2) {
            case ROWS: return PaintGrid(cell, 1, 3, color);
            case SMALL_ICONS: return PaintGrid(cell, 3, 3, color);
            case LARGE_ICONS: return PaintGrid(cell, 2, 2, color);
            case RARITY: return paintEmblem(Star);
            case ATTRIBUTE: return paintEmblem(Leaf);
            case CAMPAIGN: return paintEmblem(Book);
            case COST: return PaintDisc(cell, ArtRgb(BLUE), {12, 12}, 6);
            case RECHARGE: return PaintClock(cell, {12, 12}, 6.5f, color);
            case TYPE: return paintEmblem(Swords);
            case ACTIVATION: return PaintHourglass(cell, {12, 12}, 7, color);
            case DECK: return paintEmblem(Chest);
            default: return paintEmblem(Person);
            }
        }));
    add(FILE_TEMPLATE_MENU_ICONS, PaintSheet(128, 64, 24, 24, 10, [](ArtCanvas& cell, u32 i) {
            const u32 icon = i / 2;
            if (icon == 1 || icon == 2)
                PaintArrow(cell, GOLD, {12, 12}, 7, icon == 1 ? -6 : 6);
            else
                ArtPaintEmblem(cell, icon == 3 ? Chest : icon ? Eye : Book, {12, 12}, 8);
        }));
    add(FILE_TEMPLATE_ICONS, PaintSheet(64, 16, 16, 16, 3, [](ArtCanvas& cell, u32 icon) {
            enum { FOLDER, PARENT_FOLDER, TEMPLATE };
            if (icon == PARENT_FOLDER)
                PaintArrow(cell, GOLD, {8, 8}, 6, -5);
            else
                ArtPaintEmblem(cell, icon == TEMPLATE ? Book : Chest, {8, 8}, 7);
        }));
    add(FILE_DECK_ARROWS, PaintSheet(64, 64, 64, 16, 4, [](ArtCanvas& cell, u32 i) {
            PaintPlate(cell, i % 2 ? 0x6A5638 : 0x3A3026, BRONZE);
            PaintArrow(cell, GOLD, {32, 7}, 7, i / 2 ? 3.5f : -3.5f);
        }));
    // The buttons that lower and raise an attribute, each in four states
    add(FILE_ATTRIBUTE_ARROWS, PaintSheet(128, 64, 32, 32, 8, [](ArtCanvas& cell, u32 i) {
            constexpr u32 colors[2][4] = {{0x7A3028, 0xA04034, 0x5A241E, 0x38322C},
                                          {0x2E6034, 0x3E8046, 0x224626, 0x38322C}};
            const auto paintArrow = [&](u32 color, f32 border) {
                const f32 down = i / 4 ? -1 : 1, side = down * (11 + border);
                cell.Polygon(ArtRgb(color), {{16 - side, 16 - down * (8 + border)},
                                             {16 + side, 16 - down * (8 + border)},
                                             {16 + side, 16 + down * (3 + border)},
                                             {16, 16 + down * (9 + border)},
                                             {16 - side, 16 + down * (3 + border)}});
            };
            paintArrow(BRONZE, 1);
            paintArrow(colors[i / 4][i % 4], 0);
        }));

    for (const auto& [file, emblem] :
         {std::pair{FILE_FACTION_1, Leaf}, {FILE_FACTION_2, Chest}, {FILE_REWARD, Swords}, {FILE_FACTION_3, Banner}})
        add(file, PaintSingle(32, 32, [emblem](ArtCanvas& cell) {
            ArtPaintMedallion(cell, emblem, {16, 16}, 15);
        }));
    const Painter paintMedal = [](ArtCanvas& cell, u32 rank) {
        constexpr u32 metals[] = {0xF0C040, 0xD0D4DC, 0xC07840, BRONZE};
        const f32 radius = f32(cell.width) * 0.45f;
        PaintDisc(cell, ArtRgb(metals[rank]), GetMiddle(cell), radius);
        PaintBadge(cell, GetMiddle(cell), radius * 0.8f, Star, metals[rank]);
    };
    add(FILE_MEDALS, PaintSheet(128, 32, 32, 32, 3, paintMedal));
    add(FILE_TROPHIES, PaintSheet(256, 128, 64, 96, 4, paintMedal));

    // The filters of vendors: professions, and types of upgrades
    const auto addFilters = [&](u32 file, std::vector<ArtEmblem> emblems) {
        add(file, PaintSheet(256, 128, 32, 32, u32(2 * emblems.size()), [&](ArtCanvas& cell, u32 i) {
            paintButton(cell, i % 2);
            ArtPaintEmblem(cell, emblems[i / 2], {16, 16}, 11);
        }));
    };
    addFilters(FILE_PROFESSION_FILTERS,
               {Sword, Bow, Eye, Lightning, Moon, Leaf, Daggers, Drum, Staff, Banner, Star});
    addFilters(FILE_ITEM_FILTERS,
               {Person, Sword, Swords, Drum, Bow, Staff, Daggers, Moon, Banner, Book, Star, Lightning});
    add(FILE_FILTER_SELECTED, PaintSingle(32, 32, [](ArtCanvas& cell) { PaintOutline(cell, GOLD, 0, 2); }));
}

}  // namespace

void ContentAddSkillArt(std::vector<ContentFile>& files) {
    AddSkillIcons(files);
    AddCounters(files);
    AddIconParts(files);
    AddOverlays(files);
    AddBars(files);
    AddWindowIcons(files);
}
