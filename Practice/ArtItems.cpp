#include "Practice/ArtItems.h"
#include "Ui/Controls/GmKeyLabel.h"
#include "Engine/Model/MdlLoad.h"
#include "Practice/ArtPainting.h"
#include "Practice/ContentShipped.h"
#include "Practice/Shape.h"
#include "Ui/Game/Item/InvSlot.h"
#include "Ui/Game/Item/ItemArt.h"

#include <functional>
#include <optional>

namespace {

constexpr u32 GOLD = 0xE2B857, STEEL = 0xC4CCD4, WOOD = 0x8A5C34, LEATHER = 0x9A6A3C, DARK = 0x241C14, RED = 0xC83830,
              PALE = 0xF0E6D0, LINEN = 0xB8AC94;

// Draws into one cell of a sheet, in coordinates of a size of its own. With an ink everything has that one colour.
class Pen {
public:
    explicit Pen(f32 units, u32 width, u32 height) : canvas(width, height), m_scale(f32(height) / units) {}

    void Line(u32 color, ArtPoint a, ArtPoint b, f32 width) {
        canvas.Line(Color(color), At(a), At(b), width * m_scale);
    }
    void Dot(u32 color, ArtPoint centre, f32 radius) { Line(color, centre, centre, 2 * radius); }
    void Shape(u32 color, std::vector<ArtPoint> corners) {
        for (ArtPoint& corner : corners)
            corner = At(corner);
        canvas.Polygon(Color(color), corners);
    }
    void Box(u32 color, ArtPoint from, ArtPoint to, f32 round = 0, f32 outline = 0) {
        const ArtPoint a = At(from), b = At(to);
        const f32 r = round * m_scale, half = outline * m_scale / 2;
        canvas.Fill(Color(color), [=](f32 x, f32 y) {
            const f32 dx = std::max(a.x + r - x, x - b.x + r), dy = std::max(a.y + r - y, y - b.y + r);
            const f32 distance = std::hypot(std::max(dx, 0.f), std::max(dy, 0.f)) + std::min(std::max(dx, dy), 0.f) - r;
            return half ? std::abs(distance + half) - half : distance;
        });
    }
    void Ring(u32 color, ArtPoint c, f32 radius, f32 width) {
        Box(color, {c.x - radius, c.y - radius}, {c.x + radius, c.y + radius}, radius, width);
    }
    void Path(u32 color, const std::vector<ArtPoint>& points, f32 width) {
        for (size_t i = 1; i < points.size(); ++i)
            Line(color, points[i - 1], points[i], width);
    }

    ArtCanvas canvas;
    std::optional<u32> ink;
    f32 alpha = 1;

private:
    ArtColor Color(u32 color) const { return ArtRgb(ink.value_or(color), alpha); }
    ArtPoint At(ArtPoint p) const { return {p.x * m_scale, p.y * m_scale}; }

    const f32 m_scale;
};
using Painter = std::function<void(Pen&)>;

ArtFile Picture(u32 side, f32 units, const Painter& paint) {
    Pen pen(units, side, side);
    paint(pen);
    return pen.canvas.ToTga();
}

ArtFile Glow(u32 side, f32 units, const Painter& paint) {
    Pen pen(units, side, side);
    paint(pen);
    return pen.canvas.ToGlow().WithBrightnessInAlpha().ToTga();
}

ArtFile Sheet(u32 width, u32 height, ArtPoint cell, f32 units, u32 count, const std::function<void(Pen&, u32)>& paint) {
    ArtCanvas sheet(width, height);
    const u32 columns = u32(f32(width) / cell.x + 0.01f);
    for (u32 i = 0; i < count; ++i) {
        Pen pen(units, u32(cell.x), u32(cell.y));
        paint(pen, i);
        const u32 left = u32(std::lround(f32(i % columns) * cell.x)), top = i / columns * u32(cell.y);
        for (u32 y = 0; y < pen.canvas.height; ++y)
            std::copy_n(&pen.canvas.pixels[y * pen.canvas.width], pen.canvas.width,
                        &sheet.pixels[(top + y) * width + left]);
    }
    return sheet.ToTga();
}

// Things, in a cell of 52 x 64

void Sword(Pen& p) {
    p.Shape(STEEL, {{41, 8}, {43, 17}, {22, 45}, {16, 40}, {35, 12}});
    p.Line(0xF4F8FC, {39, 13}, {20, 41}, 1.2f);
    p.Line(WOOD, {18, 44}, {11, 54}, 4.5f);
    p.Line(GOLD, {11, 37}, {26, 49}, 4);
    p.Dot(GOLD, {10, 55}, 3.4f);
}
void Staff(Pen& p) {
    p.Line(WOOD, {12, 58}, {35, 18}, 4);
    p.Line(LEATHER, {18, 48}, {23, 39}, 5);
    p.Ring(GOLD, {38, 14}, 9, 2.5f);
    p.Dot(0x70C8F0, {38, 14}, 4.5f);
}
void Bow(Pen& p) {
    p.Line(PALE, {11, 12}, {39, 54}, 0.8f);
    p.Path(WOOD, {{10, 11}, {27, 12}, {40, 25}, {44, 40}, {40, 55}}, 3);
    p.Line(LEATHER, {32, 17}, {39, 25}, 4.5f);
}
void Shield(Pen& p) {
    p.Dot(STEEL, {26, 32}, 21);
    p.Dot(0xA03830, {26, 32}, 18);
    p.Dot(STEEL, {26, 32}, 6);
}
void Chest(Pen& p) {
    p.Path(ARMOR_CLOTH, {{7, 38}, {11, 20}, {20, 15}}, 8);
    p.Path(ARMOR_CLOTH, {{45, 38}, {41, 20}, {32, 15}}, 8);
    p.Shape(ARMOR_CLOTH, {{16, 12}, {36, 12}, {38, 54}, {14, 54}});
    p.Shape(DARK, {{21, 11.5f}, {31, 11.5f}, {26, 21}});
    p.Box(WOOD, {14, 41}, {38, 46});
}
void Legs(Pen& p) {
    p.Shape(ARMOR_CLOTH, {{14, 12}, {28, 12}, {22, 56}, {11, 56}});
    p.Shape(ARMOR_CLOTH, {{24, 12}, {38, 12}, {41, 56}, {30, 56}});
    p.Box(WOOD, {13, 10}, {39, 16}, 1);
}
void Boots(Pen& p) {
    p.Box(ARMOR_CLOTH, {13, 14}, {29, 48}, 2);
    p.Box(ARMOR_CLOTH, {13, 38}, {44, 51}, 6);
    p.Box(WOOD, {11, 12}, {31, 19}, 2);
    p.Box(WOOD, {12, 49}, {45, 53}, 1);
}
void Gloves(Pen& p) {
    for (f32 i = 0; i < 4; ++i)
        p.Line(ARMOR_CLOTH, {18 + 6 * i, 32}, {17 + 6.8f * i, 14 + 2 * std::abs(i - 1.3f)}, 5);
    p.Line(ARMOR_CLOTH, {18, 40}, {9, 30}, 5.5f);
    p.Box(ARMOR_CLOTH, {15, 28}, {39, 48}, 5);
    p.Box(WOOD, {15, 46}, {39, 55}, 2);
}
void Helm(Pen& p) {
    p.Box(ARMOR_CLOTH, {11, 14}, {41, 46}, 14);
    p.Box(ARMOR_CLOTH, {11, 30}, {21, 52}, 2);
    p.Box(ARMOR_CLOTH, {31, 30}, {41, 52}, 2);
    p.Box(WOOD, {10, 28}, {42, 33}, 2);
}
void Hat(Pen& p) {
    p.Shape(LINEN, {{30, 10}, {38, 44}, {15, 44}});
    p.Line(LINEN, {8, 45}, {44, 45}, 6);
}
void Cloak(Pen& p) { p.Shape(0x3C5C8C, {{19, 10}, {33, 10}, {43, 52}, {26, 57}, {9, 52}}); }
void Backpack(Pen& p) {
    p.Ring(WOOD, {26, 16}, 8, 3);
    p.Box(LEATHER, {9, 16}, {43, 56}, 7);
    p.Box(0x7A4E28, {9, 16}, {43, 34}, 7);
    p.Box(GOLD, {22, 29}, {30, 39}, 2);
}
void Pouch(Pen& p) {
    p.Shape(LEATHER, {{16, 13}, {36, 13}, {29, 27}, {23, 27}});
    p.Box(LEATHER, {10, 24}, {42, 55}, 15);
    p.Line(GOLD, {20, 24}, {32, 24}, 3);
}
void Flask(Pen& p, u32 liquid) {
    p.Box(0xA8BCC4, {21, 15}, {31, 30}, 1);
    p.Dot(0xA8BCC4, {26, 41}, 15);
    p.Dot(liquid, {26, 41}, 12.5f);
    p.Box(WOOD, {20, 10}, {32, 17}, 2);
    p.Line(PALE, {19, 38}, {22, 34}, 2.5f);
}
void Kit(Pen& p) {
    p.Line(WOOD, {13, 54}, {34, 22}, 5);
    p.Shape(STEEL, {{25, 9}, {47, 23}, {41, 32}, {19, 18}});
}
void Loupe(Pen& p) {
    p.Line(WOOD, {32, 38}, {43, 52}, 6);
    p.Dot(0xB8D4E0, {23, 26}, 13);
    p.Ring(GOLD, {23, 26}, 14, 3.5f);
    p.Line(PALE, {16, 24}, {22, 18}, 2.5f);
}
void Timber(Pen& p) {
    for (f32 y : {26.f, 37.f, 48.f}) {
        p.Line(WOOD, {13, y}, {40, y - 7}, 10);
        p.Dot(0xD8B080, {13, y}, 4.4f);
    }
}
void Cloth(Pen& p) {
    p.Shape(0xD8CCB4, {{14, 24}, {42, 20}, {45, 50}, {18, 54}});
    p.Line(PALE, {13, 23}, {39, 18}, 12);
    p.Ring(LINEN, {13, 23}, 4, 1.5f);
}
void Ingot(Pen& p) {
    p.Shape(0x7C848C, {{11, 34}, {41, 34}, {46, 48}, {6, 48}});
    p.Shape(STEEL, {{17, 23}, {35, 23}, {41, 34}, {11, 34}});
}
void Feather(Pen& p) {
    p.Shape(0x78B4C8, {{42, 9}, {40, 30}, {20, 47}, {17, 36}, {27, 17}});
    p.Line(PALE, {38, 15}, {12, 56}, 1.6f);
}
void Gem(Pen& p) {
    p.Shape(0x9860D0, {{16, 20}, {36, 20}, {44, 31}, {26, 52}, {8, 31}});
    p.Shape(0xC8A0F0, {{19, 22}, {33, 22}, {38, 30}, {14, 30}});
}
void Book(Pen& p, u32 cover) {
    p.Box(PALE, {14, 15}, {43, 53}, 2);
    p.Box(cover, {10, 11}, {40, 50}, 3);
    p.Line(LINEN, {20, 23}, {32, 23}, 3);
}
void Coins(Pen& p) {
    for (const ArtPoint& at : {ArtPoint{17, 40}, {34, 44}, {27, 29}})
        p.Dot(0x8C6820, {at.x, at.y + 1}, 10.5f), p.Dot(GOLD, at, 9.5f), p.Ring(0x8C6820, at, 6.5f, 1.5f);
}
void Edge(Pen& p) {
    p.Shape(STEEL, {{40, 8}, {44, 16}, {19, 54}, {10, 49}});
    p.Line(0xF4F8FC, {41, 13}, {16, 51}, 1.6f);
}
void Lock(Pen& p) {
    p.Ring(0x909498, {26, 27}, 11, 4);
    p.Box(0x909498, {12, 29}, {40, 51}, 3);
    p.Line(DARK, {26, 37}, {26, 44}, 4);
}
void Bin(Pen& p) {
    p.Shape(0x8C8478, {{12, 22}, {52, 22}, {47, 60}, {17, 60}});
    p.Line(LINEN, {10, 17}, {54, 17}, 6);
    p.Line(LINEN, {27, 10}, {37, 10}, 5);
    for (f32 x : {23.f, 32.f, 41.f})
        p.Line(DARK, {x, 30}, {x, 52}, 2.5f);
}

void Ground(Pen& p, u32 color, f32 alpha = 1) {
    p.alpha = alpha;
    p.Box(color, {1, 1}, {51, 63}, 4);
    p.alpha = 1;
}
void Hint(Pen& p, const Painter& thing) {
    Ground(p, 0x201C18, 0.85f);
    p.ink = 0x453D33;
    thing(p);
}

void SlotPicture(Pen& p, u32 picture) {
    switch (picture) {
    case INV_IMAGE_HEAD: return Hint(p, Helm);
    case INV_IMAGE_CHEST: return Hint(p, Chest);
    case INV_IMAGE_GLOVES: return Hint(p, Gloves);
    case INV_IMAGE_LEGS: return Hint(p, Legs);
    case INV_IMAGE_BOOTS: return Hint(p, Boots);
    case INV_IMAGE_MAIN_HAND: return Hint(p, Sword);
    case INV_IMAGE_OFF_HAND: return Hint(p, Shield);
    case INV_IMAGE_COSTUME_HEAD: return Hint(p, Hat);
    case INV_IMAGE_COSTUME: return Hint(p, Chest);
    case INV_IMAGE_BACKPACK: return Hint(p, Backpack);
    case INV_IMAGE_BAG:
    case INV_IMAGE_POUCH: return Hint(p, Pouch);
    case INV_IMAGE_NO_CAPE: return Hint(p, Cloak);
    case INV_IMAGE_CAPE: return Ground(p, 0x383028), Cloak(p);
    case INV_IMAGE_OPEN: return Ground(p, 0x6C5830);
    case INV_IMAGE_WORN: return Ground(p, 0x383028);
    }
}

// In a cell of 20 x 20, with a dark edge.
void Digit(Pen& p, u32 digit, ArtPoint at = {}, u32 color = 0xFFEAB8) {
    std::vector<ArtPoint> path = ArtGetDigit(digit);
    for (ArtPoint& point : path)
        point = {point.x + at.x, point.y + at.y};
    p.Path(0x000000, path, 5);
    p.Path(color, path, 2.3f);
}

// In the lower right corner of a square of 36. Function keys are told apart by their colour.
void KeyLabel(Pen& p, u32 cell) {
    constexpr u32 digitKeys = 10, functionKeyColor = 0xA8D4FF;
    const u32 number = cell < digitKeys ? (cell + 1) % 10 : cell - digitKeys + 1;
    if (number >= 10)
        Digit(p, 1, {6, 14}, functionKeyColor);
    Digit(p, number % 10, {15, 14}, cell < digitKeys ? 0xFFEAB8 : functionKeyColor);
}

// Signs, in a square of 32

void Pointer(Pen& p, u32 color) {
    p.Shape(DARK, {{0, -1}, {17, 14}, {0, 21}});
    p.Shape(color, {{1.5f, 2.5f}, {13.5f, 13.5f}, {1.5f, 18.5f}});
}
void Hand(Pen& p) {
    for (auto [color, more] : {std::pair{DARK, 2.f}, {0xE8D3A6u, 0.f}}) {
        for (f32 i = 0; i < 4; ++i)
            p.Line(color, {9 + 3.6f * i, 15}, {8 + 4.2f * i, 5 + std::abs(i - 1.3f)}, 3 + more);
        p.Line(color, {9, 20}, {4, 14}, 3.2f + more);
        p.Line(color, {13, 18}, {15, 18}, 11 + more);
    }
}
void Tool(Pen& p, u32 color) {
    p.Line(DARK, {5, 5}, {22, 22}, 6);
    p.Line(WOOD, {5, 5}, {22, 22}, 3.5f);
    p.Line(DARK, {3, 11}, {11, 3}, 8);
    p.Line(color, {3, 11}, {11, 3}, 5.5f);
}
void Plate(Pen& p, u32 fill, u32 edge) {
    p.Box(fill, {1, 1}, {31, 31}, 5);
    p.Box(edge, {1, 1}, {31, 31}, 5, 1.5f);
}
void Coin(Pen& p, u32 color, u32 shade) {
    p.Dot(shade, {16, 16.5f}, 11);
    p.Dot(color, {16, 15.5f}, 10);
    p.Ring(shade, {16, 15.5f}, 7, 1.4f);
}
void Arrow(Pen& p, f32 x, f32 y) {
    p.Path(
        PALE,
        {{16 - 3 * x - 7 * y, 16 - 3 * y - 7 * x}, {16 + 4 * x, 16 + 4 * y}, {16 - 3 * x + 7 * y, 16 - 3 * y + 7 * x}},
        3.5f);
}
// Always, only in the field, only in towns, never
void Eye(Pen& p, u32 state) {
    constexpr u32 colors[] = {0x88C060, 0xE09850, 0x70A8E0, 0x807870};
    p.Shape(PALE, {{5, 16}, {11, 10}, {21, 10}, {27, 16}, {21, 22}, {11, 22}});
    p.Dot(colors[state], {16, 16}, 5.5f);
    p.Dot(DARK, {16, 16}, 2.2f);
    if (state == 3)
        p.Line(RED, {7, 25}, {25, 7}, 3);
}

void AddCursors(std::vector<ContentFile>& files) {
    const std::pair<u32, Painter> cursors[] = {
        {ITEM_FILE_CURSOR_REFUSED, [](Pen& p) { Pointer(p, 0xB0A490); }},
        {ITEM_FILE_CURSOR_ACCEPTED, [](Pen& p) { Pointer(p, 0xA8E088); }},
        {ITEM_FILE_CURSOR_USE, [](Pen& p) { Pointer(p, GOLD); }},
        {ITEM_FILE_CURSOR_NO,
         [](Pen& p) {
             Pointer(p, PALE), p.Ring(RED, {22, 22}, 8, 2.5f), p.Line(RED, {17, 27}, {27, 17}, 2.5f);
         }},
        {ITEM_FILE_CURSOR_DYE,
         [](Pen& p) {
             Pointer(p, PALE), p.Shape(RED, {{22, 11}, {27, 21}, {17, 21}}), p.Dot(RED, {22, 23}, 5.5f);
         }},
        {ITEM_FILE_CURSOR_TOOL, [](Pen& p) { Tool(p, STEEL); }},
        {ITEM_FILE_CURSOR_SALVAGE_PARTS, [](Pen& p) { Tool(p, GOLD); }},
        {ITEM_FILE_CURSOR_LENS,
         [](Pen& p) {
             Pointer(p, PALE), p.Line(WOOD, {24, 24}, {30, 30}, 3), p.Ring(GOLD, {20, 20}, 7, 2);
         }},
        {ITEM_FILE_CURSOR_GRAB, Hand},
        {ITEM_FILE_CURSOR_TURN,
         [](Pen& p) {
             for (auto [color, width] : {std::pair{DARK, 5.f}, {PALE, 2.5f}})
                 p.Path(color, {{9, 11}, {4, 16}, {9, 21}, {4, 16}, {28, 16}, {23, 11}, {28, 16}, {23, 21}}, width);
         }},
    };
    for (const auto& [file, paint] : cursors)
        files.push_back({{file}, Picture(32, 32, paint)});
}

void AddCells(std::vector<ContentFile>& files) {
    files.push_back({{ITEM_FILE_CELLS}, Sheet(128, 128, {52, 64}, 64, 4, [](Pen& p, u32 cell) {
        constexpr u32 colors[] = {0x484440, 0, 0x786840, 0x303030};
        Ground(p, colors[cell], 0.8f);
    })});
    files.push_back({{ITEM_FILE_CELL_FRAMES}, Sheet(128, 128, {52, 64}, 64, 4, [](Pen& p, u32 cell) {
        constexpr u32 colors[] = {0x6C5E48, 0xFFE098, 0xA09880, 0x484848};
        p.alpha = cell == 2 ? 0.4f : 1;
        p.Box(colors[cell], {1, 1}, {51, 63}, 4, cell == 1 ? 3 : 1.4f);
    })});
    files.push_back({{ITEM_FILE_DIGITS}, Sheet(128, 64, {20, 20}, 20, 12, [](Pen& p, u32 cell) {
        if (cell < 10)
            Digit(p, cell);
        if (cell == 11)
            p.Dot(DARK, {10, 10}, 8), p.Path(0x98D870, {{6, 10}, {9, 14}, {14, 6}}, 2.5f);
    })});
    files.push_back({{UI_FILE_KEY_LABELS, UI_FILE_SKILL_KEY_LABELS}, Sheet(128, 128, {24, 24}, 36, 22, KeyLabel)});
    files.push_back({{ITEM_FILE_SLOTS_0, ITEM_FILE_SLOTS_1}, Sheet(256, 256, {51.2f, 64}, 64, 20, SlotPicture)});
    files.push_back({{ITEM_FILE_LOCKED}, Picture(64, 64, Lock)});
    files.push_back({{ITEM_FILE_PROTECTED}, Picture(32, 64, [](Pen& p) { p.ink = GOLD, Lock(p); })});
    files.push_back({{ITEM_FILE_TRASH}, Picture(32, 64, Bin)});
    files.push_back({{ITEM_FILE_COINS}, Sheet(64, 32, {32, 32}, 32, 2, [](Pen& p, u32 cell) {
        Coin(p, cell ? GOLD : 0xD8E0E8, cell ? 0x8C6820 : 0x707C88);
    })});
    files.push_back({{ITEM_FILE_SKILL_POINT}, Picture(16, 32, [](Pen& p) { Coin(p, 0x88B8F0, 0x305888); })});
    files.push_back({{ITEM_FILE_MATERIALS}, Sheet(128, 128, {16, 16}, 56, 41, [](Pen& p, u32 material) {
        constexpr void (*things[])(Pen&) = {Timber, Cloth, Ingot, Feather, Gem};
        things[material % std::size(things)](p);
    })});
    files.push_back({{ITEM_FILE_MATERIAL_BACKGROUND}, Picture(16, 32, [](Pen& p) { Plate(p, 0x383028, 0x6C5E48); })});
}

void AddControls(std::vector<ContentFile>& files) {
    const auto border = [](u32 color, f32 width) {
        return Picture(32, 32, [=](Pen& p) { p.Box(color, {0, 0}, {32, 32}, 2, width); });
    };
    files.push_back({{ITEM_FILE_BAG_FRAME, ITEM_FILE_TILE_FRAME}, border(0x6C5E48, 1.5f)});
    files.push_back({{ITEM_FILE_TILE_CHOSEN}, border(0xFFE098, 3)});
    files.push_back({{ITEM_FILE_BAG_BUTTON_LIT},
                     Glow(32, 32, [](Pen& p) {
        p.alpha = 0.25f;
        p.Box(0xFFF0C0, {1, 1}, {31, 31}, 5);
    })});
    files.push_back({{ITEM_FILE_SWATCH}, Sheet(128, 32, {32, 32}, 32, 4, [](Pen& p, u32 cell) {
        p.Box(cell == 3 ? RED : cell == 2 ? 0xFFE098 : 0x6C5E48, {1, 1}, {31, 31}, 4, cell == 3 ? 0 : 2);
    })});
    files.push_back(
        {{ITEM_FILE_VISIBILITY}, Sheet(128, 64, {24, 24}, 32, 8, [](Pen& p, u32 cell) { Eye(p, cell / 2); })});
    files.push_back({{ITEM_FILE_VISIBILITY_BUTTON}, Sheet(64, 32, {24, 24}, 32, 2, [](Pen& p, u32 isOpen) {
        Plate(p, isOpen ? 0x6C5830 : 0x282420, 0x6C5E48);
    })});
    files.push_back({{ITEM_FILE_ELEMENT_ICONS}, Sheet(128, 64, {21, 21}, 32, 10, [](Pen& p, u32 cell) {
        enum { FAR_BACK, BACK, ON, FAR_ON, ZOOM };
        const u32 icon = cell / 2;
        Plate(p, cell % 2 ? 0x6C5830 : 0x383028, 0x8C7A58);
        if (icon != ZOOM)
            Arrow(p, icon <= BACK ? -1 : 1, 0);
        if (icon == FAR_BACK || icon == FAR_ON)     // as far as it goes
            p.Line(PALE, {icon == FAR_BACK ? 6.f : 26.f, 9}, {icon == FAR_BACK ? 6.f : 26.f, 23}, 3);
        if (icon == ZOOM)
            p.Ring(PALE, {14, 14}, 8, 2.5f), p.Line(PALE, {19, 19}, {25, 25}, 3);
    })});
    files.push_back({{ITEM_FILE_BAG_BUTTONS}, Sheet(256, 128, {32, 32}, 64, 20, [](Pen& p, u32 cell) {
        const bool isOn = cell % 4 >= 2;
        p.Box(isOn ? 0x6C5830 : 0x282420, {1, 1}, {53, 63}, 8);
        if (!isOn)
            p.ink = cell % 2 ? 0x383028 : 0x605648;
        (cell / 4 == 4 ? Chest : cell / 4 ? Pouch : Backpack)(p);
    })});
    // They are drawn to the right and below the middle of their tabs.
    files.push_back({{ITEM_FILE_STORAGE_TABS}, Sheet(256, 256, {32, 32}, 40, 18, [](Pen& p, u32 cell) {
        constexpr u32 numbers[] = {1, 2, 3, 4, 9, 10, 11, 12, 5, 6, 7, 8, 13, 0, 0, 0, 14};
        if (cell == std::size(numbers))
            return p.Box(WOOD, {6, 15}, {22, 20}, 2), p.Box(STEEL, {4, 22}, {24, 28}, 1);
        if (numbers[cell] >= 10)
            Digit(p, 1, {-1, 11});
        Digit(p, numbers[cell] % 10, {numbers[cell] >= 10 ? 8.f : 4.f, 11});
    })});

    const auto alcove = [](u32 light) {
        return ArtCompute(64, 64,
                          [=](f32 x, f32 y) {
                              return ArtMix(ArtRgb(light), ArtRgb(0x14110E),
                                            std::min(1.f, 1.9f * std::hypot(x - 0.5f, (y - 0.55f) * 0.8f)));
                          })
            .ToTga();
    };
    files.push_back({{ITEM_FILE_EQUIPMENT_OWN}, alcove(0x5C5040)});
    files.push_back({{ITEM_FILE_EQUIPMENT_HERO}, alcove(0x405060)});
    files.push_back({{ITEM_FILE_GLOW_RAYS}, alcove(0xD0D0D0)});
    files.push_back({{ITEM_FILE_GLOW_CLOUDS}, ArtCompute(64, 64, [](f32 x, f32 y) {
        const f32 light = 0.93f + 0.07f * std::sin(TURN * x + std::sin(TURN * y)) * std::cos(TURN * y);
        return ArtColor{light, light, light, 1};
    }).ToTga()});
}

// The mask is the icon itself, or what is painted for it: that part takes a dye.
void AddIcon(std::vector<ContentFile>& files, u32 file, const Painter& icon, const Painter& mask) {
    files.push_back({{file}, Picture(64, 64, icon), MDL_STREAM_UI_IMAGE});
    if (mask)
        files.push_back({{file}, Picture(64, 64, mask), MDL_STREAM_UI_IMAGE2});
}

// What is too small to have a shape of its own.
void AddLump(std::vector<ContentFile>& files, u32 file, u32 color) {
    const u32 texture = file + 100;
    files.push_back({{texture}, Picture(4, 1, [&](Pen& p) { p.Box(color, {-1, -1}, {2, 2}); })});
    ModelFile model = {.meshes = {{}}, .materials = {{texture}}, .bones = {{}}, .sequences = {{1, 0, {}}}};
    model.radius = model.height = 12;
    ShapeAddRound(model.meshes[0], 0, {{{0, 0, -7}, 4, 4}, {{0, 0, -4}, 4, 4}}, {}, 8, 2);
    files.push_back(ContentModel({file}, model));
}

void AddItems(std::vector<ContentFile>& files) {
    constexpr u32 noIcon = 54560, noMask = 54561;
    files.push_back({{noIcon}, Picture(64, 64, [](Pen& p) {
        p.Path(0xB0A490, {{17, 22}, {21, 13}, {31, 13}, {36, 21}, {33, 29}, {26, 35}, {26, 42}}, 5);
        p.Dot(0xB0A490, {26, 52}, 3.4f);
    })});
    files.push_back({{noMask}, Picture(4, 4, [](Pen&) {})});
    AddIcon(files, 19872, Kit, {});
    AddIcon(files, 281705, Feather, {});          // on the album's pages, which show 240 x 330 of the others
    const std::pair<u32, Painter> finds[] = {{281702, Gem}, {281699, Pouch}, {281696, Coins}};
    for (const auto& [file, icon] : finds) {
        Pen page(512 / (240 / 64.f), 256, 512);
        icon(page);
        files.push_back({{file}, page.canvas.ToTga(), MDL_STREAM_UI_IMAGE});
    }
    AddIcon(files, 175623, Staff, {});
    for (u32 sword : {ITEM_MODEL_SWORD, ITEM_MODEL_MOONLIT})
        AddIcon(files, sword, Sword, [](Pen& p) { p.Line(PALE, {18, 44}, {11, 54}, 4.5f); });
    AddIcon(files, ITEM_MODEL_BOW, Bow, [](Pen& p) { p.Line(PALE, {32, 17}, {39, 25}, 4.5f); });
    AddIcon(files, ITEM_MODEL_STAFF, Staff, [](Pen& p) { p.Line(PALE, {18, 48}, {23, 39}, 5); });
    AddIcon(files, ITEM_MODEL_SHIELD, Shield, [](Pen& p) { p.Ring(PALE, {26, 32}, 12, 12); });
    struct Item { u32 file, color; Painter icon, mask; };
    const Item items[] = {
        {ITEM_MODEL_BACKPACK, LEATHER, Backpack},
        {ITEM_MODEL_POUCH, LEATHER, Pouch},
        {ITEM_MODEL_TONIC, 0xD8A030, [](Pen& p) { Flask(p, 0xD8A030); }},
        {ITEM_MODEL_DYE, PALE, [](Pen& p) { Flask(p, RED); }, [](Pen& p) { p.Dot(PALE, {26, 41}, 12.5f); }},
        {ITEM_MODEL_KIT, STEEL, Kit},
        {ITEM_MODEL_TIMBER, WOOD, Timber},
        {ITEM_MODEL_CLOTH, PALE, Cloth},
        {ITEM_MODEL_INGOT, STEEL, Ingot},
        {ITEM_MODEL_FEATHER, 0x78B4C8, Feather},
        {ITEM_MODEL_GEM, 0x9860D0, Gem},
        {ITEM_MODEL_BOOK, LEATHER, [](Pen& p) { Book(p, 0x7C4028); }},
        {ITEM_MODEL_ALBUM, LEATHER, [](Pen& p) { Book(p, 0x3C6848); }},
        {ITEM_MODEL_PRIMER, LEATHER, [](Pen& p) { Book(p, 0x3C5C8C); }},
        {ITEM_MODEL_GOLD, GOLD, Coins},
        {ITEM_MODEL_EDGE, STEEL, Edge},
        {ITEM_MODEL_LOUPE, GOLD, Loupe},
    };
    for (const Item& item : items) {
        AddLump(files, item.file, item.color);
        AddIcon(files, item.file, item.icon, item.mask);
    }
}

}  // namespace

void ContentAddItemArt(std::vector<ContentFile>& files) {
    AddCursors(files);
    AddCells(files);
    AddControls(files);
    AddItems(files);
}

void ContentAddArmorIcon(std::vector<ContentFile>& files, u32 modelFile, CharacterPart part) {
    const Painter icon = part == CharacterPart::Torso  ? Chest
                         : part == CharacterPart::Legs ? Legs
                         : part == CharacterPart::Feet ? Boots
                         : part == CharacterPart::Helm ? Helm
                                                       : Gloves;
    AddIcon(files, modelFile, icon, icon);
}
