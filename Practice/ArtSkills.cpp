#include "Practice/ArtSkills.h"
#include "Base/rtl/Math.h"
#include "Practice/ArtPainting.h"

#include <functional>

namespace {

using enum ArtEmblem;
using Palette::BRONZE, Palette::GOLD, Palette::NIGHT;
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
    FILE_ITEM_FILTER_HOVER = 152636, FILE_FILTER_SELECTED = 152641, FILE_TITLE_BANNER = 134732,
};

constexpr u32 RED = 0xE0483C, GREEN = 0x8FD46A, BLUE = 0x6AA8F0, GREY = 0x808080;

// Paints the cell in the upper left corner of a square image.
ArtFile PaintSingle(u32 size, u32 cellSize, const std::function<void(ArtCanvas& cell)>& paint) {
    return ArtPaintSheet({{size, size}, {cellSize, cellSize}, 1}, [&](ArtCanvas& cell, u32) { paint(cell); });
}
void PaintPlate(ArtCanvas& cell, u32 background, u32 edge) {
    cell.InnerBox(background, 0.5f, 4);
    cell.InnerBox(edge, 0.5f, 4.6f, 1.2f);
}
// Paints an arrowhead that points down, or up if `halfHeight` is negative.
void PaintArrow(ArtCanvas& cell, u32 color, ArtPoint centre, f32 halfWidth, f32 halfHeight) {
    const f32 side = std::copysign(halfWidth, halfHeight);         // keeps the corners in clockwise order
    cell.Polygon(color, {{centre.x - side, centre.y - halfHeight}, {centre.x + side, centre.y - halfHeight},
                         {centre.x, centre.y + halfHeight}});
}
void PaintCross(ArtCanvas& cell, u32 color, f32 inset, f32 thickness) {
    const f32 far = f32(cell.width) - inset;
    cell.Line(color, {inset, inset}, {far, far}, thickness);
    cell.Line(color, {far, inset}, {inset, far}, thickness);
}
void PaintBadge(ArtCanvas& cell, ArtPoint centre, f32 radius, ArtEmblem emblem, u32 color) {
    cell.Disc(ArtRgb(NIGHT, 0.9f), centre, radius);
    ArtPaintEmblem(cell, emblem, centre, radius * 0.75f, color);
}
void PaintPixels(ArtCanvas& cell, const std::function<ArtColor(f32 u, f32 v)>& colorAt) {
    cell.pixels = ArtCompute(cell.width, cell.height, colorAt).pixels;
}

// Paints a texture that lightens what is below it. Where the strength is 0, it is middle grey and changes nothing.
void PaintGlow(ArtCanvas& cell, const std::function<f32(f32 u, f32 v)>& strength) {
    PaintPixels(cell, [&](f32 u, f32 v) { return ArtMix(GREY, 0xFFF4D8, strength(u, v)); });
}
// Returns 0 in the middle of the cell and 1 at its edges.
f32 NearnessToEdge(f32 u, f32 v) { return 2 * std::max(std::abs(u - 0.5f), std::abs(v - 0.5f)); }

// Paints a skill icon: an emblem in front of a coloured glow.
void PaintIcon(ArtCanvas& cell, ArtEmblem emblem, u32 color) {
    PaintPixels(cell, [&](f32 u, f32 v) {
        const f32 fromLight = std::hypot(u - 0.4f, v - 0.3f);
        return ArtMix(color, NIGHT, fromLight * 1.1f);
    });
    const ArtPoint middle = cell.Middle();
    ArtPaintEmblem(cell, emblem, {middle.x + 1, middle.y + 1.5f}, 20, NIGHT);      // the shadow
    ArtPaintEmblem(cell, emblem, middle, 20);
}
// Paints the border of a skill icon. Elite skills have a second, golden line.
void PaintBorder(ArtCanvas& cell, u32 color, bool isElite) {
    cell.Fill(NIGHT, [&](f32 x, f32 y) {          // outside the box
        return -ArtGetBoxDistance(x, y, {1, 1}, {f32(cell.width) - 1, f32(cell.height) - 1}, 5);
    });
    cell.InnerBox(color, 1, 4.75f, 1.5f);
    if (isElite)
        cell.InnerBox(0xFFC83C, 1.5f, 5.5f, 3);
}

// Adds the icons of the practice skills. They are in the order of Game/Const/Data/Skills.txt, which names their files.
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

// Adds the backgrounds of the counters, such as morale, that are displayed next to the effects on a character.
void AddCounters(std::vector<ContentFile>& files) {
    const auto addCounter = [&](u32 file, ArtEmblem emblem, u32 color) {
        const auto paint = [&](ArtCanvas& cell) {
            PaintPixels(cell, [&](f32, f32 v) { return ArtMix(NIGHT, color, v); });
            ArtPaintEmblem(cell, emblem, {28, 38}, 12);
        };
        files.push_back({{file}, PaintSingle(64, 56, paint)});
    };
    addCounter(FILE_MORALE_HIGH, Banner, 0x3C8A48);
    addCounter(FILE_MORALE_LOW, Moon, 0x9A3030);
    addCounter(FILE_AGENT_VALUE, Star, 0x3A64B8);
}

void PaintMapProgress(ArtCanvas& cell, u32 isDone) {
    PaintIcon(cell, Swords, isDone ? 0xB89A30 : 0x9A3030);
    PaintBorder(cell, BRONZE, false);
}

void PaintEmptyIcon(ArtCanvas& cell) {
    PaintPixels(cell, [](f32 u, f32 v) { return ArtMix(0x2A241E, NIGHT, NearnessToEdge(u, v)); });
}

// Paints the border for a type of skill. Each type has two cells, for normal and for elite skills.
void PaintTypeBorder(ArtCanvas& cell, u32 index) {
    constexpr u32 colors[] = {
        BRONZE,                                   // if the type isn't shown
        0x4E9C49,                                 // all types without a border of their own
        0xDFB13E,                                 // ailments
        0xA8D438,                                 // blessings
        0xE93DB5,                                 // curses
        0xBE9F49,                                 // the blessings of one profession
    };
    const u32 type = index / 2;
    const bool isElite = index % 2;
    PaintBorder(cell, colors[type], isElite);
}

// Paints one of the parts from which Ui/UiIcon.cpp assembles skill icons.
void PaintIconCell(ArtCanvas& cell, u32 index) {
    enum { BORDER, EMPTY, ELITE_BORDER, PLUS, STAR };
    switch (index) {
    case BORDER: return PaintBorder(cell, BRONZE, false);
    case EMPTY:
        cell.InnerBox(0x2A241E, 0);
        return PaintBorder(cell, BRONZE, false);
    case ELITE_BORDER: return PaintBorder(cell, BRONZE, true);
    case PLUS: return PaintBadge(cell, {44, 12}, 10, Plus, GOLD);
    case STAR: return PaintBadge(cell, {44, 12}, 10, Star, GOLD);
    }
}

// Adds the empty icon, the borders of icons, and the marks on them.
void AddIconParts(std::vector<ContentFile>& files) {
    constexpr ArtSheet mapProgress = {.size = {128, 64}, .cell = {56, 56}, .count = 2};
    constexpr ArtSheet borders = {.size = {256, 256}, .cell = {56, 56}, .count = 12};
    constexpr ArtSheet iconCells = {.size = {256, 128}, .cell = {56, 56}, .count = 5};
    files.push_back({{FILE_MAP_PROGRESS}, ArtPaintSheet(mapProgress, PaintMapProgress)});
    files.push_back({{FILE_EMPTY_ICON}, PaintSingle(64, 64, PaintEmptyIcon)});
    files.push_back({{FILE_BORDERS}, ArtPaintSheet(borders, PaintTypeBorder)});
    files.push_back({{FILE_ICON_CELLS}, ArtPaintSheet(iconCells, PaintIconCell)});
}

constexpr u32 ANIMATION_FRAMES = 16;

// Paints a frame of the flames for adrenaline. Their upper edge is wavy and moves. Above it, the cell is dark.
void PaintFlames(ArtCanvas& cell, u32 frame) {
    PaintPixels(cell, [&](f32 u, f32 v) {
        const f32 wave = std::sin(TURN * (3 * u + f32(frame) / ANIMATION_FRAMES));
        const f32 edge = 0.05f + 0.025f * wave;
        if (v < edge)
            return ArtRgb(0x505050);
        return ArtMix(0xFFC070, 0xFFFFFF, v);
    });
}

// Paints a frame of the light that moves around the icon of a pending skill.
void PaintShimmer(ArtCanvas& cell, u32 frame) {
    PaintGlow(cell, [&](f32 u, f32 v) {
        const f32 angle = std::atan2(v - 0.5f, u - 0.5f) - TURN * f32(frame) / ANIMATION_FRAMES;
        return 0.2f + std::pow(NearnessToEdge(u, v), 2.f) * std::max(std::cos(angle), 0.f);
    });
}

void PaintUnavailable(ArtCanvas& cell) {
    cell.InnerBox(0, 0);
    PaintCross(cell, 0xC0C0C0, 12, 5);
}

// Returns the colour at a point of the texture for captured skills, which has a six-pointed star and a ring.
ArtColor GetCaptureColor(f32 u, f32 v) {
    const f32 x = u - 0.195f, y = v - 0.227f;     // from the star's centre
    const f32 ray = std::pow(std::abs(std::cos(3 * std::atan2(y, x))), 8.f);       // 1 in the middle of a ray
    const f32 star = (1 - std::hypot(x, y) / 0.19f) * (0.25f + ray);
    const f32 ring = 1 - std::abs(std::hypot(u - 0.703f, v - 0.687f) - 0.22f) / 0.04f;
    return ArtRgb(GOLD, std::clamp(std::max(star, ring), 0.f, 1.f));
}

// Returns a light that is strongest at the edges.
ArtFile PaintFlare(u32 color) {
    return ArtCompute(16, 16, [=](f32 u, f32 v) {
        return ArtRgb(color, std::pow(NearnessToEdge(u, v), 2.f));
    }).ToTga();
}

// Adds the overlays of skill icons. They show, for example, that a skill is pending, usable or unavailable.
void AddOverlays(std::vector<ContentFile>& files) {
    constexpr ArtSheet animation = {.size = {256, 256}, .cell = {64, 64}, .count = ANIMATION_FRAMES};
    const auto add = [&](const std::vector<u32>& ids, ArtFile image) { files.push_back({ids, std::move(image)}); };
    add({FILE_FLAMES}, ArtPaintSheet(animation, PaintFlames));
    add({FILE_SHIMMER}, ArtPaintSheet(animation, PaintShimmer));
    add({FILE_HOVER, FILE_ITEM_FILTER_HOVER, FILE_PROFESSION_FILTER_HOVER}, PaintSingle(64, 64, [](ArtCanvas& cell) {
        PaintGlow(cell, [](f32, f32) { return 0.35f; });
    }));
    add({FILE_USABLE}, PaintSingle(64, 64, [](ArtCanvas& cell) {
        PaintGlow(cell, [](f32, f32 v) { return 0.25f * (1 - v); });
    }));
    add({FILE_UNAVAILABLE}, PaintSingle(64, 56, PaintUnavailable));
    add({FILE_REPLACED}, PaintSingle(64, 56, [](ArtCanvas& cell) { PaintCross(cell, RED, 10, 5); }));
    add({FILE_SELECTED}, PaintSingle(64, 56, [](ArtCanvas& cell) { cell.InnerBox(0xFFFFFF, 0, 5.5f, 3); }));
    add({FILE_DOWNLOADING}, PaintSingle(64, 56, [](ArtCanvas& cell) { PaintArrow(cell, GOLD, {28, 28}, 12, 9); }));
    add({FILE_REQUIREMENT_UNMET}, PaintSingle(64, 56, [](ArtCanvas& cell) {
        cell.InnerBox(ArtRgb(0, 0.45f), 0);
    }));
}

// Paints the mark for a type of skill. `x` is the middle of the mark.
void PaintTypeMark(ArtCanvas& cell, u32 type, f32 x) {
    enum { FIRST_ATTACK, SECOND_ATTACK, BLESSING, THIRD_ATTACK, CURSE, WEAPON_SPELL };
    switch (type) {
    case FIRST_ATTACK: return PaintBadge(cell, {x, 10}, 8, Daggers, GOLD);
    case SECOND_ATTACK: return PaintBadge(cell, {x, 10}, 8, Daggers, BLUE);
    case THIRD_ATTACK: return PaintBadge(cell, {x, 10}, 8, Swords, GOLD);
    case WEAPON_SPELL: return PaintBadge(cell, {x, 10}, 8, Sword, GOLD);
    case BLESSING:                                // an arrow that points up
        PaintArrow(cell, NIGHT, {x, 10}, 8, -7);
        return PaintArrow(cell, 0xA8D438, {x, 10.5f}, 5.5f, -5);
    case CURSE:                                   // an arrow that points down
        PaintArrow(cell, NIGHT, {x, 10}, 8, 7);
        return PaintArrow(cell, 0xE93DB5, {x, 9.5f}, 5.5f, 5);
    }
}

// Paints the mark for a weapon that the target has to hold.
void PaintTargetWeapon(ArtCanvas& cell, u32 weapon) {
    constexpr ArtEmblem emblems[] = {Bow, Sword, Drum, Sword, Daggers, Swords, Banner, Bow, Moon};
    PaintBadge(cell, {10.5f, 12}, 10, emblems[weapon], RED);
}

// Adds the marks on skill icons, and the effects when a skill is captured, completed or interrupted. One sheet has
// marks for the type of a skill, in the right half of each cell. Another sheet has marks for what the skill requires of
// its target, in the left half. For simplicity, both sheets have the same symbols.
void AddMarksAndEffects(std::vector<ContentFile>& files) {
    constexpr ArtSheet types = {.size = {128, 64}, .cell = {32, 32}, .count = 6};
    constexpr ArtSheet weapons = {.size = {128, 128}, .cell = {21, 64}, .count = 9};
    files.push_back(
        {{FILE_SKILL_TYPES}, ArtPaintSheet(types, [](ArtCanvas& cell, u32 type) { PaintTypeMark(cell, type, 22); })});
    files.push_back(
        {{FILE_TARGET_NEEDS}, ArtPaintSheet(types, [](ArtCanvas& cell, u32 type) { PaintTypeMark(cell, type, 10); })});
    files.push_back({{FILE_TARGET_WEAPONS}, ArtPaintSheet(weapons, PaintTargetWeapon)});
    files.push_back({{FILE_CAPTURE}, ArtCompute(128, 128, GetCaptureColor).ToTga()});
    files.push_back({{FILE_FLARE_SUCCESS}, PaintFlare(GREEN)});
    files.push_back({{FILE_FLARE_BREAK}, PaintFlare(0xFFFFFF)});
    files.push_back({{FILE_FLARE_AFTERGLOW}, PaintFlare(0xC060E0)});
}

// Returns the background of the skill bar.
ArtFile PaintBar(u32 edge) {
    return PaintSingle(64, 64, [=](ArtCanvas& cell) {
        cell.InnerBox(ArtRgb(NIGHT, 0.85f), 4, 6);
        cell.InnerBox(edge, 4, 6.75f, 1.5f);
    });
}

void PaintWeaponSlot(ArtCanvas& cell, u32 isHighlight) {
    if (isHighlight)
        cell.InnerBox(GOLD, 0.5f, 5.25f, 2.5f);
    else
        PaintPlate(cell, 0x2A241E, BRONZE);
}

// Adds the backgrounds of the skill bar, the weapon bar, and the titles of panels.
void AddBars(std::vector<ContentFile>& files) {
    constexpr ArtSheet weaponSlots = {.size = {128, 64}, .cell = {64, 64}, .count = 2};
    files.push_back({{FILE_BAR, FILE_BAR_UPRIGHT}, PaintBar(BRONZE)});
    files.push_back({{FILE_BAR_EDITABLE, FILE_BAR_EDITABLE_UPRIGHT}, PaintBar(GOLD)});
    files.push_back({{FILE_WEAPON_SLOT}, ArtPaintSheet(weaponSlots, PaintWeaponSlot)});
    files.push_back({{FILE_TITLE_BANNER}, ArtDrawBox(128, 32, ArtBox::Raised)});
}

void PaintClock(ArtCanvas& cell, ArtPoint centre, f32 radius, u32 color) {
    cell.Ring(color, centre, radius, 1.5f);
    cell.Line(color, centre, {centre.x, centre.y - radius * 0.6f}, 1.4f);
    cell.Line(color, centre, {centre.x + radius * 0.5f, centre.y + 1}, 1.4f);
}
void PaintHourglass(ArtCanvas& cell, ArtPoint centre, f32 radius, u32 color) {
    for (f32 side : {-1.f, 1.f})
        PaintArrow(cell, color, {centre.x, centre.y - side * radius / 2}, radius * 0.75f, side * radius * 0.55f);
}
// Paints a grid of rectangles in the middle of a cell of 24 x 24.
void PaintGrid(ArtCanvas& cell, u32 columns, u32 rows, u32 color) {
    constexpr f32 size = 14, margin = 5.5f, gap = 1.5f;
    const f32 width = size / f32(columns), height = size / f32(rows);
    for (u32 row = 0; row < rows; ++row)
        for (u32 column = 0; column < columns; ++column) {
            const f32 left = margin + width * f32(column), right = left + width - gap;
            const f32 top = margin + height * f32(row), bottom = top + height - gap;
            cell.Polygon(color, {{left, top}, {right, top}, {right, bottom}, {left, bottom}});
        }
}

// The icons and buttons of the skill windows. Sheets for buttons have a highlighted or pressed cell after each normal
// one.

// Paints the icon next to a property of a skill.
void PaintStatIcon(ArtCanvas& cell, u32 icon) {
    enum { UPKEEP, ENERGY, ACTIVATION, RECHARGE, ADRENALINE, HEALTH = 7 };
    constexpr ArtPoint middle = {8, 8};
    switch (icon) {
    case UPKEEP: return PaintArrow(cell, BLUE, middle, 5.5f, 5);
    case ENERGY: return cell.Disc(BLUE, middle, 5.5f);
    case ACTIVATION: return PaintHourglass(cell, middle, 6.5f, GOLD);
    case RECHARGE: return PaintClock(cell, middle, 5.5f, GOLD);
    case ADRENALINE: return ArtPaintEmblem(cell, Lightning, middle, 7, 0xFFA040);
    case HEALTH: return cell.Disc(RED, middle, 5.5f);
    default: return cell.Disc(GREY, middle, 5.5f);
    }
}

void PaintButton(ArtCanvas& cell, bool isPressed) { PaintPlate(cell, isPressed ? 0x6A5638 : 0x3A3026, BRONZE); }

// The first cell isn't used.
void PaintListMenuButton(ArtCanvas& cell, u32 state) {
    constexpr u32 open = 2;
    PaintButton(cell, state == open);
}

// Paints an icon for a way in which a list of skills can be displayed, grouped or filtered.
void PaintListMenuIcon(ArtCanvas& cell, u32 index) {
    enum {
        ROWS, SMALL_ICONS, LARGE_ICONS, RARITY = 6, ATTRIBUTE = 9, CAMPAIGN, COST, PROFESSION, RECHARGE, TYPE,
        ACTIVATION, DECK = 17
    };
    constexpr ArtPoint middle = {12, 12};
    const u32 icon = index / 2;
    const bool isHighlighted = index % 2;
    const u32 color = isHighlighted ? 0xFFFFFF : GOLD;
    const auto paintEmblem = [&](ArtEmblem emblem) { ArtPaintEmblem(cell, emblem, middle, 8, color); };
    switch (icon) {
    case ROWS: return PaintGrid(cell, 1, 3, color);
    case SMALL_ICONS: return PaintGrid(cell, 3, 3, color);
    case LARGE_ICONS: return PaintGrid(cell, 2, 2, color);
    case RARITY: return paintEmblem(Star);
    case ATTRIBUTE: return paintEmblem(Leaf);
    case CAMPAIGN: return paintEmblem(Book);
    case COST: return cell.Disc(BLUE, middle, 6);
    case PROFESSION: return paintEmblem(Person);
    case RECHARGE: return PaintClock(cell, middle, 6.5f, color);
    case TYPE: return paintEmblem(Swords);
    case ACTIVATION: return PaintHourglass(cell, middle, 7, color);
    case DECK: return paintEmblem(Chest);
    default: return paintEmblem(Person);          // the other icons aren't used
    }
}

// Paints an icon of the menu for templates. Each icon has two identical cells.
void PaintTemplateMenuIcon(ArtCanvas& cell, u32 index) {
    enum { MENU, LOAD, SAVE, MANAGE, CODE };
    constexpr ArtPoint middle = {12, 12};
    const u32 icon = index / 2;
    switch (icon) {
    case MENU: return ArtPaintEmblem(cell, Book, middle, 8);
    case LOAD: return PaintArrow(cell, GOLD, middle, 7, -6);
    case SAVE: return PaintArrow(cell, GOLD, middle, 7, 6);
    case MANAGE: return ArtPaintEmblem(cell, Chest, middle, 8);
    case CODE: return ArtPaintEmblem(cell, Eye, middle, 8);
    }
}

// Paints an icon of the list of templates.
void PaintTemplateIcon(ArtCanvas& cell, u32 icon) {
    enum { FOLDER, PARENT_FOLDER, TEMPLATE };
    constexpr ArtPoint middle = {8, 8};
    switch (icon) {
    case FOLDER: return ArtPaintEmblem(cell, Chest, middle, 7);
    case PARENT_FOLDER: return PaintArrow(cell, GOLD, middle, 6, -5);
    case TEMPLATE: return ArtPaintEmblem(cell, Book, middle, 7);
    }
}

// Paints the buttons that move the deck of skills up and down.
void PaintDeckArrow(ArtCanvas& cell, u32 index) {
    const bool isDown = index / 2, isPressed = index % 2;
    PaintButton(cell, isPressed);
    PaintArrow(cell, GOLD, {32, 7}, 7, isDown ? 3.5f : -3.5f);
}

// Paints an arrow with a short shaft, in a cell of 32 x 32. `direction` is 1 if it points down, and -1 if it points up.
void PaintWideArrow(ArtCanvas& cell, u32 color, f32 direction, f32 border) {
    constexpr f32 middle = 16;
    const f32 side = direction * (11 + border);   // keeps the corners in clockwise order
    const f32 shaft = middle - direction * (8 + border);
    const f32 head = middle + direction * (3 + border);
    const f32 tip = middle + direction * (9 + border);
    cell.Polygon(color, {{middle - side, shaft}, {middle + side, shaft}, {middle + side, head}, {middle, tip},
                         {middle - side, head}});
}

// Paints the buttons that lower and raise an attribute, each in four states.
void PaintAttributeArrow(ArtCanvas& cell, u32 index) {
    constexpr u32 states = 4;
    constexpr u32 lowerColors[states] = {0x7A3028, 0xA04034, 0x5A241E, 0x38322C};
    constexpr u32 raiseColors[states] = {0x2E6034, 0x3E8046, 0x224626, 0x38322C};
    const bool isRaising = index / states;
    const u32 state = index % states;
    const f32 direction = isRaising ? -1 : 1;
    PaintWideArrow(cell, BRONZE, direction, 1);
    PaintWideArrow(cell, isRaising ? raiseColors[state] : lowerColors[state], direction, 0);
}

// Paints the medal or trophy for a rank. Rank 0 is the best.
void PaintMedal(ArtCanvas& cell, u32 rank) {
    constexpr u32 metals[] = {0xF0C040, 0xD0D4DC, 0xC07840, BRONZE};
    const f32 radius = f32(cell.width) * 0.45f;
    cell.Disc(metals[rank], cell.Middle(), radius);
    PaintBadge(cell, cell.Middle(), radius * 0.8f, Star, metals[rank]);
}

// Adds the icons and buttons of the skill windows.
void AddWindowIcons(std::vector<ContentFile>& files) {
    const auto add = [&](u32 file, const ArtSheet& layout, const Painter& paint) {
        files.push_back({{file}, ArtPaintSheet(layout, paint)});
    };
    add(FILE_STAT_ICONS, {.size = {128, 32}, .cell = {16, 16}, .count = 11}, PaintStatIcon);
    add(FILE_LIST_MENU_BUTTON, {.size = {64, 64}, .cell = {24, 24}, .count = 3}, PaintListMenuButton);
    add(FILE_TEMPLATE_MENU_BUTTON, {.size = {64, 32}, .cell = {24, 24}, .count = 2}, PaintButton);
    add(FILE_LIST_MENU_ICONS, {.size = {256, 128}, .cell = {24, 24}, .count = 36}, PaintListMenuIcon);
    add(FILE_TEMPLATE_MENU_ICONS, {.size = {128, 64}, .cell = {24, 24}, .count = 10}, PaintTemplateMenuIcon);
    add(FILE_TEMPLATE_ICONS, {.size = {64, 16}, .cell = {16, 16}, .count = 3}, PaintTemplateIcon);
    add(FILE_DECK_ARROWS, {.size = {64, 64}, .cell = {64, 16}, .count = 4}, PaintDeckArrow);
    add(FILE_ATTRIBUTE_ARROWS, {.size = {128, 64}, .cell = {32, 32}, .count = 8}, PaintAttributeArrow);
}

// Adds the icons of the window for ranks and rewards.
void AddRewardIcons(std::vector<ContentFile>& files) {
    constexpr ArtSheet medals = {.size = {128, 32}, .cell = {32, 32}, .count = 3};
    constexpr ArtSheet trophies = {.size = {256, 128}, .cell = {64, 96}, .count = 4};
    const auto addMedallion = [&](u32 file, ArtEmblem emblem) {
        const auto paint = [=](ArtCanvas& cell) { ArtPaintMedallion(cell, emblem, {16, 16}, 15); };
        files.push_back({{file}, PaintSingle(32, 32, paint)});
    };
    addMedallion(FILE_FACTION_1, Leaf);
    addMedallion(FILE_FACTION_2, Chest);
    addMedallion(FILE_REWARD, Swords);
    addMedallion(FILE_FACTION_3, Banner);
    files.push_back({{FILE_MEDALS}, ArtPaintSheet(medals, PaintMedal)});
    files.push_back({{FILE_TROPHIES}, ArtPaintSheet(trophies, PaintMedal)});
}

// Adds the filter buttons of the vendor windows, for professions and for types of upgrades.
void AddFilters(std::vector<ContentFile>& files) {
    const auto add = [&](u32 file, const std::vector<ArtEmblem>& emblems) {
        const ArtSheet layout = {.size = {256, 128}, .cell = {32, 32}, .count = u32(2 * emblems.size())};
        const auto paint = [&](ArtCanvas& cell, u32 index) {
            const bool isPressed = index % 2;
            PaintButton(cell, isPressed);
            ArtPaintEmblem(cell, emblems[index / 2], {16, 16}, 11);
        };
        files.push_back({{file}, ArtPaintSheet(layout, paint)});
    };
    add(FILE_PROFESSION_FILTERS, {Sword, Bow, Eye, Lightning, Moon, Leaf, Daggers, Drum, Staff, Banner, Star});
    add(FILE_ITEM_FILTERS, {Person, Sword, Swords, Drum, Bow, Staff, Daggers, Moon, Banner, Book, Star, Lightning});
    files.push_back(
        {{FILE_FILTER_SELECTED}, PaintSingle(32, 32, [](ArtCanvas& cell) { cell.InnerBox(GOLD, 0, 5, 2); })});
}

}  // namespace

void ContentAddSkillArt(std::vector<ContentFile>& files) {
    AddSkillIcons(files);
    AddCounters(files);
    AddIconParts(files);
    AddOverlays(files);
    AddMarksAndEffects(files);
    AddBars(files);
    AddWindowIcons(files);
    AddRewardIcons(files);
    AddFilters(files);
}
