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

// Draws one cell of a sheet, in coordinates that don't depend on its size in pixels. If `ink` is set, everything has
// that colour.
class Pen {
public:
    // `unitHeight` is the height of the cell in drawing coordinates.
    explicit Pen(f32 unitHeight, u32 width, u32 height)
        : canvas(width, height), m_scale(f32(height) / unitHeight) {}

    void Line(u32 color, ArtPoint a, ArtPoint b, f32 width) {
        canvas.Line(Color(color), At(a), At(b), width * m_scale);
    }
    void Dot(u32 color, ArtPoint centre, f32 radius) { Line(color, centre, centre, 2 * radius); }
    void Shape(u32 color, std::vector<ArtPoint> corners) {
        for (ArtPoint& corner : corners)
            corner = At(corner);
        canvas.Polygon(Color(color), corners);
    }
    void Box(u32 color, ArtPoint from, ArtPoint to, f32 cornerRadius = 0, f32 outline = 0) {
        const ArtPoint topLeft = At(from), bottomRight = At(to);
        const f32 radius = cornerRadius * m_scale, half = outline * m_scale / 2;
        canvas.Fill(Color(color), [=](f32 x, f32 y) {
            const f32 dx = std::max(topLeft.x + radius - x, x - bottomRight.x + radius),
                      dy = std::max(topLeft.y + radius - y, y - bottomRight.y + radius);
            const f32 distance =
                std::hypot(std::max(dx, 0.f), std::max(dy, 0.f)) + std::min(std::max(dx, dy), 0.f) - radius;
            return half ? std::abs(distance + half) - half : distance;
        });
    }
    void Ring(u32 color, ArtPoint centre, f32 radius, f32 width) {
        Box(color, {centre.x - radius, centre.y - radius}, {centre.x + radius, centre.y + radius}, radius, width);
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
    ArtPoint At(ArtPoint point) const { return {point.x * m_scale, point.y * m_scale}; }

    const f32 m_scale;
};
using Painter = std::function<void(Pen&)>;

ArtFile PaintImage(u32 side, f32 unitHeight, const Painter& paint) {
    Pen pen(unitHeight, side, side);
    paint(pen);
    return pen.canvas.ToTga();
}

ArtFile PaintGlow(u32 side, f32 unitHeight, const Painter& paint) {
    Pen pen(unitHeight, side, side);
    paint(pen);
    return pen.canvas.ToGlow().WithBrightnessInAlpha().ToTga();
}

ArtFile PaintSheet(u32 width, u32 height, ArtPoint cellSize, f32 unitHeight, u32 count,
                   const std::function<void(Pen&, u32)>& paint) {
    ArtCanvas sheet(width, height);
    const u32 columns = u32(f32(width) / cellSize.x + 0.01f);
    for (u32 i = 0; i < count; ++i) {
        Pen pen(unitHeight, u32(cellSize.x), u32(cellSize.y));
        paint(pen, i);
        const u32 left = u32(std::lround(f32(i % columns) * cellSize.x)), top = i / columns * u32(cellSize.y);
        for (u32 y = 0; y < pen.canvas.height; ++y)
            std::copy_n(&pen.canvas.pixels[y * pen.canvas.width], pen.canvas.width,
                        &sheet.pixels[(top + y) * width + left]);
    }
    return sheet.ToTga();
}

// Items, in a cell of 52 x 64.

void DrawSword(Pen& pen) {
    pen.Shape(STEEL, {{41, 8}, {43, 17}, {22, 45}, {16, 40}, {35, 12}});
    pen.Line(0xF4F8FC, {39, 13}, {20, 41}, 1.2f);
    pen.Line(WOOD, {18, 44}, {11, 54}, 4.5f);
    pen.Line(GOLD, {11, 37}, {26, 49}, 4);
    pen.Dot(GOLD, {10, 55}, 3.4f);
}
void DrawStaff(Pen& pen) {
    pen.Line(WOOD, {12, 58}, {35, 18}, 4);
    pen.Line(LEATHER, {18, 48}, {23, 39}, 5);
    pen.Ring(GOLD, {38, 14}, 9, 2.5f);
    pen.Dot(0x70C8F0, {38, 14}, 4.5f);
}
void DrawBow(Pen& pen) {
    pen.Line(PALE, {11, 12}, {39, 54}, 0.8f);
    pen.Path(WOOD, {{10, 11}, {27, 12}, {40, 25}, {44, 40}, {40, 55}}, 3);
    pen.Line(LEATHER, {32, 17}, {39, 25}, 4.5f);
}
void DrawShield(Pen& pen) {
    pen.Dot(STEEL, {26, 32}, 21);
    pen.Dot(0xA03830, {26, 32}, 18);
    pen.Dot(STEEL, {26, 32}, 6);
}
void DrawChest(Pen& pen) {
    pen.Path(ARMOR_CLOTH, {{7, 38}, {11, 20}, {20, 15}}, 8);
    pen.Path(ARMOR_CLOTH, {{45, 38}, {41, 20}, {32, 15}}, 8);
    pen.Shape(ARMOR_CLOTH, {{16, 12}, {36, 12}, {38, 54}, {14, 54}});
    pen.Shape(DARK, {{21, 11.5f}, {31, 11.5f}, {26, 21}});
    pen.Box(WOOD, {14, 41}, {38, 46});
}
void DrawLegs(Pen& pen) {
    pen.Shape(ARMOR_CLOTH, {{14, 12}, {28, 12}, {22, 56}, {11, 56}});
    pen.Shape(ARMOR_CLOTH, {{24, 12}, {38, 12}, {41, 56}, {30, 56}});
    pen.Box(WOOD, {13, 10}, {39, 16}, 1);
}
void DrawBoots(Pen& pen) {
    pen.Box(ARMOR_CLOTH, {13, 14}, {29, 48}, 2);
    pen.Box(ARMOR_CLOTH, {13, 38}, {44, 51}, 6);
    pen.Box(WOOD, {11, 12}, {31, 19}, 2);
    pen.Box(WOOD, {12, 49}, {45, 53}, 1);
}
void DrawGloves(Pen& pen) {
    for (f32 i = 0; i < 4; ++i)
        pen.Line(ARMOR_CLOTH, {18 + 6 * i, 32}, {17 + 6.8f * i, 14 + 2 * std::abs(i - 1.3f)}, 5);
    pen.Line(ARMOR_CLOTH, {18, 40}, {9, 30}, 5.5f);
    pen.Box(ARMOR_CLOTH, {15, 28}, {39, 48}, 5);
    pen.Box(WOOD, {15, 46}, {39, 55}, 2);
}
void DrawHelm(Pen& pen) {
    pen.Box(ARMOR_CLOTH, {11, 14}, {41, 46}, 14);
    pen.Box(ARMOR_CLOTH, {11, 30}, {21, 52}, 2);
    pen.Box(ARMOR_CLOTH, {31, 30}, {41, 52}, 2);
    pen.Box(WOOD, {10, 28}, {42, 33}, 2);
}
void DrawHat(Pen& pen) {
    pen.Shape(LINEN, {{30, 10}, {38, 44}, {15, 44}});
    pen.Line(LINEN, {8, 45}, {44, 45}, 6);
}
void DrawCloak(Pen& pen) { pen.Shape(0x3C5C8C, {{19, 10}, {33, 10}, {43, 52}, {26, 57}, {9, 52}}); }
void DrawBackpack(Pen& pen) {
    pen.Ring(WOOD, {26, 16}, 8, 3);
    pen.Box(LEATHER, {9, 16}, {43, 56}, 7);
    pen.Box(0x7A4E28, {9, 16}, {43, 34}, 7);
    pen.Box(GOLD, {22, 29}, {30, 39}, 2);
}
void DrawPouch(Pen& pen) {
    pen.Shape(LEATHER, {{16, 13}, {36, 13}, {29, 27}, {23, 27}});
    pen.Box(LEATHER, {10, 24}, {42, 55}, 15);
    pen.Line(GOLD, {20, 24}, {32, 24}, 3);
}
void DrawFlask(Pen& pen, u32 liquid) {
    pen.Box(0xA8BCC4, {21, 15}, {31, 30}, 1);
    pen.Dot(0xA8BCC4, {26, 41}, 15);
    pen.Dot(liquid, {26, 41}, 12.5f);
    pen.Box(WOOD, {20, 10}, {32, 17}, 2);
    pen.Line(PALE, {19, 38}, {22, 34}, 2.5f);
}
void DrawKit(Pen& pen) {
    pen.Line(WOOD, {13, 54}, {34, 22}, 5);
    pen.Shape(STEEL, {{25, 9}, {47, 23}, {41, 32}, {19, 18}});
}
void DrawLoupe(Pen& pen) {
    pen.Line(WOOD, {32, 38}, {43, 52}, 6);
    pen.Dot(0xB8D4E0, {23, 26}, 13);
    pen.Ring(GOLD, {23, 26}, 14, 3.5f);
    pen.Line(PALE, {16, 24}, {22, 18}, 2.5f);
}
void DrawTimber(Pen& pen) {
    for (f32 y : {26.f, 37.f, 48.f}) {
        pen.Line(WOOD, {13, y}, {40, y - 7}, 10);
        pen.Dot(0xD8B080, {13, y}, 4.4f);
    }
}
void DrawCloth(Pen& pen) {
    pen.Shape(0xD8CCB4, {{14, 24}, {42, 20}, {45, 50}, {18, 54}});
    pen.Line(PALE, {13, 23}, {39, 18}, 12);
    pen.Ring(LINEN, {13, 23}, 4, 1.5f);
}
void DrawIngot(Pen& pen) {
    pen.Shape(0x7C848C, {{11, 34}, {41, 34}, {46, 48}, {6, 48}});
    pen.Shape(STEEL, {{17, 23}, {35, 23}, {41, 34}, {11, 34}});
}
void DrawFeather(Pen& pen) {
    pen.Shape(0x78B4C8, {{42, 9}, {40, 30}, {20, 47}, {17, 36}, {27, 17}});
    pen.Line(PALE, {38, 15}, {12, 56}, 1.6f);
}
void DrawGem(Pen& pen) {
    pen.Shape(0x9860D0, {{16, 20}, {36, 20}, {44, 31}, {26, 52}, {8, 31}});
    pen.Shape(0xC8A0F0, {{19, 22}, {33, 22}, {38, 30}, {14, 30}});
}
void DrawBook(Pen& pen, u32 cover) {
    pen.Box(PALE, {14, 15}, {43, 53}, 2);
    pen.Box(cover, {10, 11}, {40, 50}, 3);
    pen.Line(LINEN, {20, 23}, {32, 23}, 3);
}
void DrawCoins(Pen& pen) {
    for (const ArtPoint& centre : {ArtPoint{17, 40}, {34, 44}, {27, 29}})
        pen.Dot(0x8C6820, {centre.x, centre.y + 1}, 10.5f), pen.Dot(GOLD, centre, 9.5f),
            pen.Ring(0x8C6820, centre, 6.5f, 1.5f);
}
void DrawBlade(Pen& pen) {
    pen.Shape(STEEL, {{40, 8}, {44, 16}, {19, 54}, {10, 49}});
    pen.Line(0xF4F8FC, {41, 13}, {16, 51}, 1.6f);
}
void DrawLock(Pen& pen) {
    pen.Ring(0x909498, {26, 27}, 11, 4);
    pen.Box(0x909498, {12, 29}, {40, 51}, 3);
    pen.Line(DARK, {26, 37}, {26, 44}, 4);
}
void DrawBin(Pen& pen) {
    pen.Shape(0x8C8478, {{12, 22}, {52, 22}, {47, 60}, {17, 60}});
    pen.Line(LINEN, {10, 17}, {54, 17}, 6);
    pen.Line(LINEN, {27, 10}, {37, 10}, 5);
    for (f32 x : {23.f, 32.f, 41.f})
        pen.Line(DARK, {x, 30}, {x, 52}, 2.5f);
}

void FillBackground(Pen& pen, u32 color, f32 alpha = 1) {
    pen.alpha = alpha;
    pen.Box(color, {1, 1}, {51, 63}, 4);
    pen.alpha = 1;
}
// Draws the dark silhouette of an item, which shows what an empty slot is for.
void DrawSlotHint(Pen& pen, const Painter& drawItem) {
    FillBackground(pen, 0x201C18, 0.85f);
    pen.ink = 0x453D33;
    drawItem(pen);
}

void DrawSlotImage(Pen& pen, u32 image) {
    switch (image) {
    case INV_IMAGE_HEAD: return DrawSlotHint(pen, DrawHelm);
    case INV_IMAGE_CHEST: return DrawSlotHint(pen, DrawChest);
    case INV_IMAGE_GLOVES: return DrawSlotHint(pen, DrawGloves);
    case INV_IMAGE_LEGS: return DrawSlotHint(pen, DrawLegs);
    case INV_IMAGE_BOOTS: return DrawSlotHint(pen, DrawBoots);
    case INV_IMAGE_MAIN_HAND: return DrawSlotHint(pen, DrawSword);
    case INV_IMAGE_OFF_HAND: return DrawSlotHint(pen, DrawShield);
    case INV_IMAGE_COSTUME_HEAD: return DrawSlotHint(pen, DrawHat);
    case INV_IMAGE_COSTUME: return DrawSlotHint(pen, DrawChest);
    case INV_IMAGE_BACKPACK: return DrawSlotHint(pen, DrawBackpack);
    case INV_IMAGE_BAG:
    case INV_IMAGE_POUCH: return DrawSlotHint(pen, DrawPouch);
    case INV_IMAGE_NO_CAPE: return DrawSlotHint(pen, DrawCloak);
    case INV_IMAGE_CAPE: return FillBackground(pen, 0x383028), DrawCloak(pen);
    case INV_IMAGE_OPEN: return FillBackground(pen, 0x6C5830);
    case INV_IMAGE_WORN: return FillBackground(pen, 0x383028);
    }
}

// Draws a digit with a dark edge, in a cell of 20 x 20.
void DrawDigit(Pen& pen, u32 digit, ArtPoint corner = {}, u32 color = 0xFFEAB8) {
    std::vector<ArtPoint> path = ArtGetDigit(digit);
    for (ArtPoint& point : path)
        point = {point.x + corner.x, point.y + corner.y};
    pen.Path(0x000000, path, 5);
    pen.Path(color, path, 2.3f);
}

// Draws the name of a key in the lower right corner of a square of 36 x 36. Function keys have another colour than
// digits.
void DrawKeyLabel(Pen& pen, u32 cell) {
    constexpr u32 digitKeys = 10, functionKeyColor = 0xA8D4FF;
    const u32 number = cell < digitKeys ? (cell + 1) % 10 : cell - digitKeys + 1;
    if (number >= 10)
        DrawDigit(pen, 1, {6, 14}, functionKeyColor);
    DrawDigit(pen, number % 10, {15, 14}, cell < digitKeys ? 0xFFEAB8 : functionKeyColor);
}

// Cursors and icons, in a square of 32 x 32.

void DrawPointer(Pen& pen, u32 color) {
    pen.Shape(DARK, {{0, -1}, {17, 14}, {0, 21}});
    pen.Shape(color, {{1.5f, 2.5f}, {13.5f, 13.5f}, {1.5f, 18.5f}});
}
void DrawHand(Pen& pen) {
    for (auto [color, border] : {std::pair{DARK, 2.f}, {0xE8D3A6u, 0.f}}) {
        for (f32 i = 0; i < 4; ++i)
            pen.Line(color, {9 + 3.6f * i, 15}, {8 + 4.2f * i, 5 + std::abs(i - 1.3f)}, 3 + border);
        pen.Line(color, {9, 20}, {4, 14}, 3.2f + border);
        pen.Line(color, {13, 18}, {15, 18}, 11 + border);
    }
}
void DrawTool(Pen& pen, u32 color) {
    pen.Line(DARK, {5, 5}, {22, 22}, 6);
    pen.Line(WOOD, {5, 5}, {22, 22}, 3.5f);
    pen.Line(DARK, {3, 11}, {11, 3}, 8);
    pen.Line(color, {3, 11}, {11, 3}, 5.5f);
}
void DrawPlate(Pen& pen, u32 fill, u32 edge) {
    pen.Box(fill, {1, 1}, {31, 31}, 5);
    pen.Box(edge, {1, 1}, {31, 31}, 5, 1.5f);
}
void DrawCoin(Pen& pen, u32 color, u32 shade) {
    pen.Dot(shade, {16, 16.5f}, 11);
    pen.Dot(color, {16, 15.5f}, 10);
    pen.Ring(shade, {16, 15.5f}, 7, 1.4f);
}
// `direction` is 1 for an arrow to the right and -1 for one to the left.
void DrawArrow(Pen& pen, f32 direction) {
    pen.Path(PALE, {{16 - 3 * direction, 9}, {16 + 4 * direction, 16}, {16 - 3 * direction, 23}}, 3.5f);
}
// Draws the icon that says when a piece of armour is visible: always, only in explorable areas, only in towns, never.
void DrawEye(Pen& pen, u32 state) {
    constexpr u32 colors[] = {0x88C060, 0xE09850, 0x70A8E0, 0x807870};
    pen.Shape(PALE, {{5, 16}, {11, 10}, {21, 10}, {27, 16}, {21, 22}, {11, 22}});
    pen.Dot(colors[state], {16, 16}, 5.5f);
    pen.Dot(DARK, {16, 16}, 2.2f);
    if (state == 3)
        pen.Line(RED, {7, 25}, {25, 7}, 3);
}

void AddCursors(std::vector<ContentFile>& files) {
    const std::pair<u32, Painter> cursors[] = {
        {ITEM_FILE_CURSOR_REFUSED, [](Pen& pen) { DrawPointer(pen, 0xB0A490); }},
        {ITEM_FILE_CURSOR_ACCEPTED, [](Pen& pen) { DrawPointer(pen, 0xA8E088); }},
        {ITEM_FILE_CURSOR_USE, [](Pen& pen) { DrawPointer(pen, GOLD); }},
        {ITEM_FILE_CURSOR_NO,
         [](Pen& pen) {
             DrawPointer(pen, PALE), pen.Ring(RED, {22, 22}, 8, 2.5f), pen.Line(RED, {17, 27}, {27, 17}, 2.5f);
         }},
        {ITEM_FILE_CURSOR_DYE,
         [](Pen& pen) {
             DrawPointer(pen, PALE), pen.Shape(RED, {{22, 11}, {27, 21}, {17, 21}}), pen.Dot(RED, {22, 23}, 5.5f);
         }},
        {ITEM_FILE_CURSOR_TOOL, [](Pen& pen) { DrawTool(pen, STEEL); }},
        {ITEM_FILE_CURSOR_SALVAGE_PARTS, [](Pen& pen) { DrawTool(pen, GOLD); }},
        {ITEM_FILE_CURSOR_LENS,
         [](Pen& pen) {
             DrawPointer(pen, PALE), pen.Line(WOOD, {24, 24}, {30, 30}, 3), pen.Ring(GOLD, {20, 20}, 7, 2);
         }},
        {ITEM_FILE_CURSOR_GRAB, DrawHand},
        {ITEM_FILE_CURSOR_TURN,
         [](Pen& pen) {
             for (auto [color, width] : {std::pair{DARK, 5.f}, {PALE, 2.5f}})
                 pen.Path(color, {{9, 11}, {4, 16}, {9, 21}, {4, 16}, {28, 16}, {23, 11}, {28, 16}, {23, 21}}, width);
         }},
    };
    for (const auto& [file, paint] : cursors)
        files.push_back({{file}, PaintImage(32, 32, paint)});
}

void AddCells(std::vector<ContentFile>& files) {
    files.push_back({{ITEM_FILE_CELLS}, PaintSheet(128, 128, {52, 64}, 64, 4, [](Pen& pen, u32 cell) {
        constexpr u32 colors[] = {0x484440, 0, 0x786840, 0x303030};
        FillBackground(pen, colors[cell], 0.8f);
    })});
    files.push_back({{ITEM_FILE_CELL_FRAMES}, PaintSheet(128, 128, {52, 64}, 64, 4, [](Pen& pen, u32 cell) {
        constexpr u32 colors[] = {0x6C5E48, 0xFFE098, 0xA09880, 0x484848};
        pen.alpha = cell == 2 ? 0.4f : 1;
        pen.Box(colors[cell], {1, 1}, {51, 63}, 4, cell == 1 ? 3 : 1.4f);
    })});
    files.push_back({{ITEM_FILE_DIGITS}, PaintSheet(128, 64, {20, 20}, 20, 12, [](Pen& pen, u32 cell) {
        if (cell < 10)
            DrawDigit(pen, cell);
        if (cell == 11)
            pen.Dot(DARK, {10, 10}, 8), pen.Path(0x98D870, {{6, 10}, {9, 14}, {14, 6}}, 2.5f);
    })});
    files.push_back(
        {{UI_FILE_KEY_LABELS, UI_FILE_SKILL_KEY_LABELS}, PaintSheet(128, 128, {24, 24}, 36, 22, DrawKeyLabel)});
    files.push_back({{ITEM_FILE_SLOTS_0, ITEM_FILE_SLOTS_1}, PaintSheet(256, 256, {51.2f, 64}, 64, 20, DrawSlotImage)});
    files.push_back({{ITEM_FILE_LOCKED}, PaintImage(64, 64, DrawLock)});
    files.push_back({{ITEM_FILE_PROTECTED}, PaintImage(32, 64, [](Pen& pen) { pen.ink = GOLD, DrawLock(pen); })});
    files.push_back({{ITEM_FILE_TRASH}, PaintImage(32, 64, DrawBin)});
    files.push_back({{ITEM_FILE_COINS}, PaintSheet(64, 32, {32, 32}, 32, 2, [](Pen& pen, u32 cell) {
        DrawCoin(pen, cell ? GOLD : 0xD8E0E8, cell ? 0x8C6820 : 0x707C88);
    })});
    files.push_back({{ITEM_FILE_SKILL_POINT}, PaintImage(16, 32, [](Pen& pen) { DrawCoin(pen, 0x88B8F0, 0x305888); })});
    files.push_back({{ITEM_FILE_MATERIALS}, PaintSheet(128, 128, {16, 16}, 56, 41, [](Pen& pen, u32 material) {
        constexpr void (*drawMaterial[])(Pen&) = {DrawTimber, DrawCloth, DrawIngot, DrawFeather, DrawGem};
        drawMaterial[material % std::size(drawMaterial)](pen);
    })});
    files.push_back({{ITEM_FILE_MATERIAL_BACKGROUND},
                     PaintImage(16, 32, [](Pen& pen) { DrawPlate(pen, 0x383028, 0x6C5E48); })});
}

void AddControls(std::vector<ContentFile>& files) {
    const auto border = [](u32 color, f32 width) {
        return PaintImage(32, 32, [=](Pen& pen) { pen.Box(color, {0, 0}, {32, 32}, 2, width); });
    };
    files.push_back({{ITEM_FILE_BAG_FRAME, ITEM_FILE_TILE_FRAME}, border(0x6C5E48, 1.5f)});
    files.push_back({{ITEM_FILE_TILE_SELECTED}, border(0xFFE098, 3)});
    files.push_back({{ITEM_FILE_BAG_BUTTON_HIGHLIGHTED},
                     PaintGlow(32, 32, [](Pen& pen) {
        pen.alpha = 0.25f;
        pen.Box(0xFFF0C0, {1, 1}, {31, 31}, 5);
    })});
    files.push_back({{ITEM_FILE_SWATCH}, PaintSheet(128, 32, {32, 32}, 32, 4, [](Pen& pen, u32 cell) {
        pen.Box(cell == 3 ? RED : cell == 2 ? 0xFFE098 : 0x6C5E48, {1, 1}, {31, 31}, 4, cell == 3 ? 0 : 2);
    })});
    files.push_back({{ITEM_FILE_VISIBILITY},
                     PaintSheet(128, 64, {24, 24}, 32, 8, [](Pen& pen, u32 cell) { DrawEye(pen, cell / 2); })});
    files.push_back({{ITEM_FILE_VISIBILITY_BUTTON}, PaintSheet(64, 32, {24, 24}, 32, 2, [](Pen& pen, u32 isOpen) {
        DrawPlate(pen, isOpen ? 0x6C5830 : 0x282420, 0x6C5E48);
    })});
    files.push_back({{ITEM_FILE_ELEMENT_ICONS}, PaintSheet(128, 64, {21, 21}, 32, 10, [](Pen& pen, u32 cell) {
        enum { FAR_BACK, BACK, FORWARD, FAR_FORWARD, ZOOM };
        const u32 icon = cell / 2;
        DrawPlate(pen, cell % 2 ? 0x6C5830 : 0x383028, 0x8C7A58);
        if (icon != ZOOM)
            DrawArrow(pen, icon <= BACK ? -1 : 1);
        if (icon == FAR_BACK || icon == FAR_FORWARD) {       // a bar at the arrow's tip
            const f32 x = icon == FAR_BACK ? 6 : 26;
            pen.Line(PALE, {x, 9}, {x, 23}, 3);
        }
        if (icon == ZOOM)
            pen.Ring(PALE, {14, 14}, 8, 2.5f), pen.Line(PALE, {19, 19}, {25, 25}, 3);
    })});
    files.push_back({{ITEM_FILE_BAG_BUTTONS}, PaintSheet(256, 128, {32, 32}, 64, 20, [](Pen& pen, u32 cell) {
        const bool isOn = cell % 4 >= 2;
        pen.Box(isOn ? 0x6C5830 : 0x282420, {1, 1}, {53, 63}, 8);
        if (!isOn)
            pen.ink = cell % 2 ? 0x383028 : 0x605648;
        (cell / 4 == 4 ? DrawChest : cell / 4 ? DrawPouch : DrawBackpack)(pen);
    })});
    // The tabs show the numbers of their panes, to the right of and below the middle. The cells 13 to 15 aren't used.
    // The last tab, for materials, shows a beam and an ingot.
    files.push_back({{ITEM_FILE_STORAGE_TABS}, PaintSheet(256, 256, {32, 32}, 40, 18, [](Pen& pen, u32 cell) {
        constexpr u32 numbers[] = {1, 2, 3, 4, 9, 10, 11, 12, 5, 6, 7, 8, 13, 0, 0, 0, 14};
        if (cell == std::size(numbers))
            return pen.Box(WOOD, {6, 15}, {22, 20}, 2), pen.Box(STEEL, {4, 22}, {24, 28}, 1);
        if (numbers[cell] >= 10)
            DrawDigit(pen, 1, {-1, 11});
        DrawDigit(pen, numbers[cell] % 10, {numbers[cell] >= 10 ? 8.f : 4.f, 11});
    })});
}

// Adds what is drawn behind models of characters and items.
void AddModelBackgrounds(std::vector<ContentFile>& files) {
    const auto drawAlcove = [](u32 light) {
        return ArtCompute(64, 64,
                          [=](f32 x, f32 y) {
                              return ArtMix(ArtRgb(light), ArtRgb(0x14110E),
                                            std::min(1.f, 1.9f * std::hypot(x - 0.5f, (y - 0.55f) * 0.8f)));
                          })
            .ToTga();
    };
    files.push_back({{ITEM_FILE_EQUIPMENT_OWN}, drawAlcove(0x5C5040)});
    files.push_back({{ITEM_FILE_EQUIPMENT_HERO}, drawAlcove(0x405060)});
    files.push_back({{ITEM_FILE_GLOW_RAYS}, drawAlcove(0xD0D0D0)});
    files.push_back({{ITEM_FILE_GLOW_CLOUDS}, ArtCompute(64, 64, [](f32 x, f32 y) {
        const f32 light = 0.93f + 0.07f * std::sin(TURN * x + std::sin(TURN * y)) * std::cos(TURN * y);
        return ArtColor{light, light, light, 1};
    }).ToTga()});
}

// Adds the icon of an item, and a mask of the area that can be dyed. The mask may be the same as the icon.
void AddIcon(std::vector<ContentFile>& files, u32 file, const Painter& icon, const Painter& mask) {
    files.push_back({{file}, PaintImage(64, 64, icon), MDL_STREAM_UI_IMAGE});
    if (mask)
        files.push_back({{file}, PaintImage(64, 64, mask), MDL_STREAM_UI_IMAGE2});
}

// Adds the model of an item that is too small to need a shape of its own.
void AddSmallItemModel(std::vector<ContentFile>& files, u32 file, u32 color) {
    const u32 texture = file + 100;
    files.push_back({{texture}, PaintImage(4, 1, [&](Pen& pen) { pen.Box(color, {-1, -1}, {2, 2}); })});
    ModelFile model = {.meshes = {{}}, .materials = {{texture}}, .bones = {{}}, .sequences = {{1, 0, {}}}};
    model.radius = model.height = 12;
    ShapeAddRound(model.meshes[0], 0, {{{0, 0, -7}, 4, 4}, {{0, 0, -4}, 4, 4}}, {}, 8, 2);
    files.push_back(ContentMakeModel({file}, model));
}

void AddItems(std::vector<ContentFile>& files) {
    constexpr u32 noIcon = 54560, noMask = 54561;
    files.push_back({{noIcon}, PaintImage(64, 64, [](Pen& pen) {
        pen.Path(0xB0A490, {{17, 22}, {21, 13}, {31, 13}, {36, 21}, {33, 29}, {26, 35}, {26, 42}}, 5);
        pen.Dot(0xB0A490, {26, 52}, 3.4f);
    })});
    files.push_back({{noMask}, PaintImage(4, 4, [](Pen&) {})});
    AddIcon(files, 19872, DrawKit, {});
    AddIcon(files, 281705, DrawFeather, {});      // also on a page of the album
    // The album's pages show 240 x 330 pixels of these images.
    const std::pair<u32, Painter> albumItems[] = {{281702, DrawGem}, {281699, DrawPouch}, {281696, DrawCoins}};
    for (const auto& [file, icon] : albumItems) {
        constexpr f32 iconSize = 64, scale = 240 / iconSize;
        Pen page(512 / scale, 256, 512);
        icon(page);
        files.push_back({{file}, page.canvas.ToTga(), MDL_STREAM_UI_IMAGE});
    }
    AddIcon(files, 175623, DrawStaff, {});
    for (u32 sword : {ITEM_MODEL_SWORD, ITEM_MODEL_MOONLIT})
        AddIcon(files, sword, DrawSword, [](Pen& pen) { pen.Line(PALE, {18, 44}, {11, 54}, 4.5f); });
    AddIcon(files, ITEM_MODEL_BOW, DrawBow, [](Pen& pen) { pen.Line(PALE, {32, 17}, {39, 25}, 4.5f); });
    AddIcon(files, ITEM_MODEL_STAFF, DrawStaff, [](Pen& pen) { pen.Line(PALE, {18, 48}, {23, 39}, 5); });
    AddIcon(files, ITEM_MODEL_SHIELD, DrawShield, [](Pen& pen) { pen.Ring(PALE, {26, 32}, 12, 12); });
    struct Item { u32 file, color; Painter icon, mask; };
    const Item items[] = {
        {ITEM_MODEL_BACKPACK, LEATHER, DrawBackpack},
        {ITEM_MODEL_POUCH, LEATHER, DrawPouch},
        {ITEM_MODEL_TONIC, 0xD8A030, [](Pen& pen) { DrawFlask(pen, 0xD8A030); }},
        {ITEM_MODEL_DYE, PALE, [](Pen& pen) { DrawFlask(pen, RED); }, [](Pen& pen) { pen.Dot(PALE, {26, 41}, 12.5f); }},
        {ITEM_MODEL_KIT, STEEL, DrawKit},
        {ITEM_MODEL_TIMBER, WOOD, DrawTimber},
        {ITEM_MODEL_CLOTH, PALE, DrawCloth},
        {ITEM_MODEL_INGOT, STEEL, DrawIngot},
        {ITEM_MODEL_FEATHER, 0x78B4C8, DrawFeather},
        {ITEM_MODEL_GEM, 0x9860D0, DrawGem},
        {ITEM_MODEL_BOOK, LEATHER, [](Pen& pen) { DrawBook(pen, 0x7C4028); }},
        {ITEM_MODEL_ALBUM, LEATHER, [](Pen& pen) { DrawBook(pen, 0x3C6848); }},
        {ITEM_MODEL_PRIMER, LEATHER, [](Pen& pen) { DrawBook(pen, 0x3C5C8C); }},
        {ITEM_MODEL_GOLD, GOLD, DrawCoins},
        {ITEM_MODEL_EDGE, STEEL, DrawBlade},
        {ITEM_MODEL_LOUPE, GOLD, DrawLoupe},
    };
    for (const Item& item : items) {
        AddSmallItemModel(files, item.file, item.color);
        AddIcon(files, item.file, item.icon, item.mask);
    }
}

}  // namespace

void ContentAddItemArt(std::vector<ContentFile>& files) {
    AddCursors(files);
    AddCells(files);
    AddControls(files);
    AddModelBackgrounds(files);
    AddItems(files);
}

void ContentAddArmorIcon(std::vector<ContentFile>& files, u32 modelFile, CharacterPart part) {
    const Painter icon = part == CharacterPart::Torso  ? DrawChest
                         : part == CharacterPart::Legs ? DrawLegs
                         : part == CharacterPart::Feet ? DrawBoots
                         : part == CharacterPart::Helm ? DrawHelm
                                                       : DrawGloves;
    AddIcon(files, modelFile, icon, icon);
}
