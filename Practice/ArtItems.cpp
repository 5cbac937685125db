#include "Practice/ArtItems.h"
#include "Ui/Controls/GmKeyLabel.h"
#include "Item/ItCli.h"
#include "Practice/ArtPainting.h"
#include "Practice/Shape.h"
#include "Ui/Game/Item/InvSlot.h"
#include "Ui/Game/Item/ItemArt.h"
#include "Ui/Pregame/UiPregameFiles.h"

#include <functional>
#include <optional>

namespace {

constexpr u32 GOLD = 0xE2B857, STEEL = 0xC4CCD4, WOOD = 0x8A5C34, LEATHER = 0x9A6A3C, DARK = 0x241C14, RED = 0xC83830,
              PALE = 0xF0E6D0, LINEN = 0xB8AC94;

struct Canvas : ArtCanvas {
    using ArtCanvas::ArtCanvas;
    // Everything that is drawn after this call is the trim of armour, which dyes don't colour.
    void StartTrim() {
        if (trimInk)
            ink = trimInk;
    }
    std::optional<u32> trimInk;                   // if set, replaces the colour of the trim
};
using Painter = std::function<void(Canvas&)>;

// The drawings have coordinates that don't depend on their size in pixels. `unitHeight` is the height of an image or a
// cell in these coordinates.
Canvas PaintCanvas(const ImgSize& size, f32 unitHeight, const Painter& paint) {
    Canvas canvas(size.width, size.height);
    canvas.scale = f32(size.height) / unitHeight;
    paint(canvas);
    return canvas;
}
ArtFile PaintImage(u32 side, f32 unitHeight, const Painter& paint) {
    return PaintCanvas({side, side}, unitHeight, paint).ToTga();
}
void AddSheet(std::vector<ContentFile>& files, std::vector<u32> ids, const ArtSheet& sheet, f32 unitHeight,
              const std::function<void(Canvas&, u32)>& paint) {
    const auto paintCell = [&](Canvas& canvas, u32 cell) {
        canvas.scale = f32(canvas.height) / unitHeight;
        paint(canvas, cell);
    };
    files.push_back({std::move(ids), ArtPaintSheet<Canvas>(sheet, paintCell)});
}

// Items, in a cell of 52 x 64.

void DrawSword(Canvas& canvas) {
    canvas.Polygon(STEEL, {{41, 8}, {43, 17}, {22, 45}, {16, 40}, {35, 12}});
    canvas.Line(0xF4F8FC, {39, 13}, {20, 41}, 1.2f);
    canvas.Line(WOOD, {18, 44}, {11, 54}, 4.5f);
    canvas.Line(GOLD, {11, 37}, {26, 49}, 4);
    canvas.Disc(GOLD, {10, 55}, 3.4f);
}
void DrawStaff(Canvas& canvas) {
    canvas.Line(WOOD, {12, 58}, {35, 18}, 4);
    canvas.Line(LEATHER, {18, 48}, {23, 39}, 5);
    canvas.Ring(GOLD, {38, 14}, 7.75f, 2.5f);
    canvas.Disc(0x70C8F0, {38, 14}, 4.5f);
}
void DrawBow(Canvas& canvas) {
    canvas.Line(PALE, {11, 12}, {39, 54}, 0.8f);
    canvas.Path(WOOD, {{10, 11}, {27, 12}, {40, 25}, {44, 40}, {40, 55}}, 3);
    canvas.Line(LEATHER, {32, 17}, {39, 25}, 4.5f);
}
void DrawShield(Canvas& canvas) {
    canvas.Disc(STEEL, {26, 32}, 21);
    canvas.Disc(0xA03830, {26, 32}, 18);
    canvas.Disc(STEEL, {26, 32}, 6);
}

// Armour. The cloth has several shades of red, the hue that dyes start from. Dyes don't colour the trim.

constexpr u32 CLOTH_LIGHT = 0xD07858, CLOTH_DARK = 0x783020, BELT = 0x6C4424;

void DrawChest(Canvas& canvas) {
    canvas.Path(ARMOR_CLOTH, {{8, 40}, {11, 22}, {19, 16}}, 9);
    canvas.Path(CLOTH_DARK, {{44, 40}, {41, 22}, {33, 16}}, 9);
    canvas.Polygon(ARMOR_CLOTH, {{15, 11}, {37, 11}, {36, 40}, {40, 58}, {12, 58}, {16, 40}});
    canvas.Polygon(CLOTH_DARK, {{26, 11}, {37, 11}, {36, 40}, {40, 58}, {26, 58}});
    canvas.Path(CLOTH_LIGHT, {{9, 33}, {12, 22}, {17, 17}}, 2.5f);
    canvas.Line(CLOTH_LIGHT, {19, 24}, {19, 37}, 2.5f);
    canvas.StartTrim();
    canvas.Polygon(DARK, {{20, 10}, {32, 10}, {26, 22}});
    canvas.Path(GOLD, {{19, 11}, {26, 23}, {33, 11}}, 2.5f);
    canvas.Box(BELT, {14, 39}, {38, 45});
    canvas.Box(GOLD, {22, 38}, {30, 46}, 1);
}
void DrawLegs(Canvas& canvas) {
    canvas.Polygon(ARMOR_CLOTH, {{14, 12}, {27, 12}, {23, 57}, {11, 57}});
    canvas.Polygon(CLOTH_DARK, {{25, 12}, {38, 12}, {41, 57}, {29, 57}});
    canvas.Line(CLOTH_LIGHT, {18, 20}, {16.5f, 32}, 2.5f);
    canvas.StartTrim();
    canvas.Box(BELT, {12, 34}, {25, 41}, 2);
    canvas.Box(BELT, {27, 34}, {40, 41}, 2);
    canvas.Box(BELT, {13, 9}, {39, 16}, 1);
    canvas.Box(GOLD, {22, 8}, {30, 17}, 1);
}
void DrawBoots(Canvas& canvas) {
    canvas.Box(CLOTH_DARK, {27, 10}, {41, 46}, 2);
    canvas.Box(CLOTH_DARK, {27, 33}, {50, 46}, 6);
    canvas.Box(ARMOR_CLOTH, {8, 15}, {23, 54}, 2);
    canvas.Box(ARMOR_CLOTH, {8, 40}, {36, 54}, 7);
    canvas.Line(CLOTH_LIGHT, {12.5f, 24}, {12.5f, 46}, 2.5f);
    canvas.StartTrim();
    canvas.Box(BELT, {26, 8}, {43, 15}, 2);
    canvas.Box(BELT, {37, 45}, {50, 49}, 1);
    canvas.Box(BELT, {6, 12}, {25, 20}, 2);
    canvas.Box(BELT, {7, 53}, {37, 58}, 1);
    canvas.Line(GOLD, {9, 38}, {22, 38}, 3);
}
void DrawGloves(Canvas& canvas) {
    for (f32 i = 0; i < 4; ++i)
        canvas.Line(i < 2 ? ARMOR_CLOTH : CLOTH_DARK, {17 + 6.5f * i, 32}, {16 + 7.3f * i, 12 + 2 * std::abs(i - 1.3f)},
                    6);
    canvas.Line(ARMOR_CLOTH, {18, 41}, {8, 30}, 6.5f);
    canvas.Box(CLOTH_DARK, {14, 27}, {40, 48}, 5);
    canvas.Box(ARMOR_CLOTH, {14, 27}, {34, 48}, 5);
    canvas.Path(CLOTH_LIGHT, {{18, 30}, {24, 28.5f}, {30, 30}}, 2.5f);
    canvas.StartTrim();
    canvas.Box(BELT, {12, 45}, {42, 58}, 2);
    canvas.Line(GOLD, {13.5f, 46}, {40.5f, 46}, 3);
}
void DrawHelm(Canvas& canvas) {
    canvas.Box(ARMOR_CLOTH, {10, 11}, {42, 46}, 15);
    canvas.Box(CLOTH_DARK, {27, 12}, {42, 46}, 14);
    canvas.Box(ARMOR_CLOTH, {10, 30}, {21, 54}, 3);
    canvas.Box(CLOTH_DARK, {31, 30}, {42, 54}, 3);
    canvas.Path(CLOTH_LIGHT, {{15, 26}, {17, 20}, {21, 16}}, 2.5f);
    canvas.StartTrim();
    canvas.Box(DARK, {20, 32}, {32, 56});
    canvas.Box(GOLD, {9, 27}, {43, 33}, 2);
    canvas.Line(GOLD, {26, 12}, {26, 42}, 4);
}
void DrawHat(Canvas& canvas) {
    canvas.Polygon(LINEN, {{30, 10}, {38, 44}, {15, 44}});
    canvas.Line(LINEN, {8, 45}, {44, 45}, 6);
}
void DrawCloak(Canvas& canvas) { canvas.Polygon(0x3C5C8C, {{19, 10}, {33, 10}, {43, 52}, {26, 57}, {9, 52}}); }
void DrawBackpack(Canvas& canvas) {
    canvas.Ring(WOOD, {26, 16}, 6.5f, 3);
    canvas.Box(LEATHER, {9, 16}, {43, 56}, 7);
    canvas.Box(0x7A4E28, {9, 16}, {43, 34}, 7);
    canvas.Box(GOLD, {22, 29}, {30, 39}, 2);
}
void DrawPouch(Canvas& canvas) {
    canvas.Polygon(LEATHER, {{16, 13}, {36, 13}, {29, 27}, {23, 27}});
    canvas.Box(LEATHER, {10, 24}, {42, 55}, 15);
    canvas.Line(GOLD, {20, 24}, {32, 24}, 3);
}
void DrawFlask(Canvas& canvas, u32 liquid) {
    canvas.Box(0xA8BCC4, {21, 15}, {31, 30}, 1);
    canvas.Disc(0xA8BCC4, {26, 41}, 15);
    canvas.Disc(liquid, {26, 41}, 12.5f);
    canvas.Box(WOOD, {20, 10}, {32, 17}, 2);
    canvas.Line(PALE, {19, 38}, {22, 34}, 2.5f);
}
void DrawKit(Canvas& canvas) {
    canvas.Line(WOOD, {13, 54}, {34, 22}, 5);
    canvas.Polygon(STEEL, {{25, 9}, {47, 23}, {41, 32}, {19, 18}});
}
void DrawLoupe(Canvas& canvas) {
    canvas.Line(WOOD, {32, 38}, {43, 52}, 6);
    canvas.Disc(0xB8D4E0, {23, 26}, 13);
    canvas.Ring(GOLD, {23, 26}, 12.25f, 3.5f);
    canvas.Line(PALE, {16, 24}, {22, 18}, 2.5f);
}
void DrawTimber(Canvas& canvas) {
    for (f32 y : {26.f, 37.f, 48.f}) {
        canvas.Line(WOOD, {13, y}, {40, y - 7}, 10);
        canvas.Disc(0xD8B080, {13, y}, 4.4f);
    }
}
void DrawCloth(Canvas& canvas) {
    canvas.Polygon(0xD8CCB4, {{14, 24}, {42, 20}, {45, 50}, {18, 54}});
    canvas.Line(PALE, {13, 23}, {39, 18}, 12);
    canvas.Ring(LINEN, {13, 23}, 3.25f, 1.5f);
}
void DrawIngot(Canvas& canvas) {
    canvas.Polygon(0x7C848C, {{11, 34}, {41, 34}, {46, 48}, {6, 48}});
    canvas.Polygon(STEEL, {{17, 23}, {35, 23}, {41, 34}, {11, 34}});
}
void DrawFeather(Canvas& canvas) {
    canvas.Polygon(0x78B4C8, {{42, 9}, {40, 30}, {20, 47}, {17, 36}, {27, 17}});
    canvas.Line(PALE, {38, 15}, {12, 56}, 1.6f);
}
void DrawGem(Canvas& canvas) {
    canvas.Polygon(0x9860D0, {{16, 20}, {36, 20}, {44, 31}, {26, 52}, {8, 31}});
    canvas.Polygon(0xC8A0F0, {{19, 22}, {33, 22}, {38, 30}, {14, 30}});
}
void DrawBook(Canvas& canvas, u32 cover) {
    canvas.Box(PALE, {14, 15}, {43, 53}, 2);
    canvas.Box(cover, {10, 11}, {40, 50}, 3);
    canvas.Line(LINEN, {20, 23}, {32, 23}, 3);
}
void DrawCoins(Canvas& canvas) {
    constexpr u32 shade = 0x8C6820;
    for (const ArtPoint& centre : {ArtPoint{17, 40}, {34, 44}, {27, 29}}) {
        canvas.Disc(shade, {centre.x, centre.y + 1}, 10.5f);
        canvas.Disc(GOLD, centre, 9.5f);
        canvas.Ring(shade, centre, 5.75f, 1.5f);
    }
}
void DrawBlade(Canvas& canvas) {
    canvas.Polygon(STEEL, {{40, 8}, {44, 16}, {19, 54}, {10, 49}});
    canvas.Line(0xF4F8FC, {41, 13}, {16, 51}, 1.6f);
}
void DrawLock(Canvas& canvas) {
    canvas.Ring(0x909498, {26, 27}, 9, 4);
    canvas.Box(0x909498, {12, 29}, {40, 51}, 3);
    canvas.Line(DARK, {26, 37}, {26, 44}, 4);
}
void DrawBin(Canvas& canvas) {
    canvas.Polygon(0x8C8478, {{12, 22}, {52, 22}, {47, 60}, {17, 60}});
    canvas.Line(LINEN, {10, 17}, {54, 17}, 6);
    canvas.Line(LINEN, {27, 10}, {37, 10}, 5);
    for (f32 x : {23.f, 32.f, 41.f})
        canvas.Line(DARK, {x, 30}, {x, 52}, 2.5f);
}

// The backgrounds of buttons and slots
constexpr u32 SELECTED_FACE = 0x6C5830, PLAIN_FACE = 0x383028, OFF_FACE = 0x282420, PLAIN_EDGE = 0x6C5E48,
              SELECTED_EDGE = 0xFFE098;

void FillBackground(Canvas& canvas, const ArtColor& color) { canvas.Box(color, {1, 1}, {51, 63}, 4); }
// Draws the dark silhouette of an item, which shows what an empty slot is for.
void DrawSlotHint(Canvas& canvas, const Painter& drawItem) {
    FillBackground(canvas, ArtRgb(0x201C18, 0.85f));
    canvas.ink = 0x453D33;
    canvas.trimInk = 0x2E2822;
    drawItem(canvas);
}

void DrawSlotImage(Canvas& canvas, u32 image) {
    switch (image) {
    case INV_IMAGE_HEAD: return DrawSlotHint(canvas, DrawHelm);
    case INV_IMAGE_CHEST: return DrawSlotHint(canvas, DrawChest);
    case INV_IMAGE_GLOVES: return DrawSlotHint(canvas, DrawGloves);
    case INV_IMAGE_LEGS: return DrawSlotHint(canvas, DrawLegs);
    case INV_IMAGE_BOOTS: return DrawSlotHint(canvas, DrawBoots);
    case INV_IMAGE_MAIN_HAND: return DrawSlotHint(canvas, DrawSword);
    case INV_IMAGE_OFF_HAND: return DrawSlotHint(canvas, DrawShield);
    case INV_IMAGE_COSTUME_HEAD: return DrawSlotHint(canvas, DrawHat);
    case INV_IMAGE_COSTUME: return DrawSlotHint(canvas, DrawChest);
    case INV_IMAGE_BACKPACK: return DrawSlotHint(canvas, DrawBackpack);
    case INV_IMAGE_BAG:
    case INV_IMAGE_POUCH: return DrawSlotHint(canvas, DrawPouch);
    case INV_IMAGE_NO_CAPE: return DrawSlotHint(canvas, DrawCloak);
    case INV_IMAGE_CAPE:
        FillBackground(canvas, PLAIN_FACE);
        DrawCloak(canvas);
        return;
    case INV_IMAGE_OPEN: return FillBackground(canvas, SELECTED_FACE);
    case INV_IMAGE_WORN: return FillBackground(canvas, PLAIN_FACE);
    }
}

// Draws the icon of a piece of armour that is still being downloaded. The cell is the equipment slot.
void DrawDownloadedArmor(Canvas& canvas, u32 slot) {
    constexpr void (*drawArmor[])(Canvas&) = {DrawChest, DrawLegs, DrawHelm, DrawBoots, DrawGloves};
    if (slot < EQUIP_CHEST || slot > EQUIP_GLOVES)
        return;
    FillBackground(canvas, ArtRgb(0x201C18, 0.85f));
    canvas.ink = Palette::GOLD;
    canvas.trimInk = Palette::BRONZE;
    drawArmor[slot - EQUIP_CHEST](canvas);
}

constexpr u32 DIGIT_COLOR = 0xFFEAB8;

// Draws a digit with a dark edge, in a cell of 20 x 20.
void DrawDigit(Canvas& canvas, u32 digit, ArtPoint corner = {}, u32 color = DIGIT_COLOR) {
    std::vector<ArtPoint> path = ArtGetDigit(digit);
    for (ArtPoint& point : path)
        point = {point.x + corner.x, point.y + corner.y};
    canvas.Path(0x000000, path, 5);
    canvas.Path(color, path, 2.3f);
}

// Draws the name of a key in the lower right corner of a square of 36 x 36. The cells are the digit keys 1 to 9 and 0,
// and then the function keys, which have another colour.
void DrawKeyLabel(Canvas& canvas, u32 cell) {
    constexpr u32 digitKeys = 10, functionKeyColor = 0xA8D4FF;
    if (cell < digitKeys)
        return DrawDigit(canvas, (cell + 1) % 10, {15, 14});
    const u32 number = cell - digitKeys + 1;
    if (number >= 10)
        DrawDigit(canvas, 1, {6, 14}, functionKeyColor);
    DrawDigit(canvas, number % 10, {15, 14}, functionKeyColor);
}

// Cursors and icons, in a square of 32 x 32.

void DrawPointer(Canvas& canvas, u32 color) {
    canvas.Polygon(DARK, {{0, -1}, {17, 14}, {0, 21}});
    canvas.Polygon(color, {{1.5f, 2.5f}, {13.5f, 13.5f}, {1.5f, 18.5f}});
}
void DrawHand(Canvas& canvas) {
    for (auto [color, border] : {std::pair{DARK, 2.f}, {Palette::LIGHT, 0.f}}) {
        for (f32 i = 0; i < 4; ++i)
            canvas.Line(color, {9 + 3.6f * i, 15}, {8 + 4.2f * i, 5 + std::abs(i - 1.3f)}, 3 + border);
        canvas.Line(color, {9, 20}, {4, 14}, 3.2f + border);
        canvas.Line(color, {13, 18}, {15, 18}, 11 + border);
    }
}
void DrawTool(Canvas& canvas, u32 color) {
    canvas.Line(DARK, {5, 5}, {22, 22}, 6);
    canvas.Line(WOOD, {5, 5}, {22, 22}, 3.5f);
    canvas.Line(DARK, {3, 11}, {11, 3}, 8);
    canvas.Line(color, {3, 11}, {11, 3}, 5.5f);
}
void DrawPlate(Canvas& canvas, u32 fill, u32 edge) {
    canvas.Box(fill, {1, 1}, {31, 31}, 5);
    canvas.Box(edge, {1, 1}, {31, 31}, 5, 1.5f);
}
void DrawCoin(Canvas& canvas, u32 color, u32 shade) {
    canvas.Disc(shade, {16, 16.5f}, 11);
    canvas.Disc(color, {16, 15.5f}, 10);
    canvas.Ring(shade, {16, 15.5f}, 6.3f, 1.4f);
}
// `direction` is 1 for an arrow to the right and -1 for one to the left.
void DrawArrow(Canvas& canvas, f32 direction) {
    canvas.Path(PALE, {{16 - 3 * direction, 9}, {16 + 4 * direction, 16}, {16 - 3 * direction, 23}}, 3.5f);
}
// Draws an eye whose colour shows in which areas a piece of armour is visible.
void DrawEye(Canvas& canvas, u32 visibility) {
    enum { ALWAYS, IN_EXPLORABLE_AREAS, IN_TOWNS, NEVER };
    constexpr u32 colors[] = {0x88C060, 0xE09850, 0x70A8E0, 0x807870};
    canvas.Polygon(PALE, {{5, 16}, {11, 10}, {21, 10}, {27, 16}, {21, 22}, {11, 22}});
    canvas.Disc(colors[visibility], {16, 16}, 5.5f);
    canvas.Disc(DARK, {16, 16}, 2.2f);
    if (visibility == NEVER)
        canvas.Line(RED, {7, 25}, {25, 7}, 3);
}

// Mouse pointers, in a square of 32 x 32 with the hot spot in the upper left corner.

void DrawForbiddenCursor(Canvas& canvas) {
    DrawPointer(canvas, PALE);
    canvas.Ring(RED, {22, 22}, 6.75f, 2.5f);
    canvas.Line(RED, {17, 27}, {27, 17}, 2.5f);
}
void DrawDyeCursor(Canvas& canvas) {
    DrawPointer(canvas, PALE);
    canvas.Polygon(RED, {{22, 11}, {27, 21}, {17, 21}});
    canvas.Disc(RED, {22, 23}, 5.5f);
}
void DrawLensCursor(Canvas& canvas) {
    DrawPointer(canvas, PALE);
    canvas.Line(WOOD, {24, 24}, {30, 30}, 3);
    canvas.Ring(GOLD, {20, 20}, 6, 2);
}
// Draws an arrow with a head at each end.
void DrawTurnCursor(Canvas& canvas) {
    const std::vector<ArtPoint> arrow = {{9, 11}, {4, 16}, {9, 21}, {4, 16}, {28, 16}, {23, 11}, {28, 16}, {23, 21}};
    canvas.Path(DARK, arrow, 5);
    canvas.Path(PALE, arrow, 2.5f);
}

void AddCursors(std::vector<ContentFile>& files) {
    const auto add = [&](u32 file, const Painter& paint) { files.push_back({{file}, PaintImage(32, 32, paint)}); };
    add(ITEM_FILE_CURSOR_REFUSED, [](Canvas& canvas) { DrawPointer(canvas, 0xB0A490); });
    add(ITEM_FILE_CURSOR_ACCEPTED, [](Canvas& canvas) { DrawPointer(canvas, 0xA8E088); });
    add(ITEM_FILE_CURSOR_USE, [](Canvas& canvas) { DrawPointer(canvas, GOLD); });
    add(ITEM_FILE_CURSOR_NO, DrawForbiddenCursor);
    add(ITEM_FILE_CURSOR_DYE, DrawDyeCursor);
    add(ITEM_FILE_CURSOR_TOOL, [](Canvas& canvas) { DrawTool(canvas, STEEL); });
    add(ITEM_FILE_CURSOR_SALVAGE_PARTS, [](Canvas& canvas) { DrawTool(canvas, GOLD); });
    add(ITEM_FILE_CURSOR_LENS, DrawLensCursor);
    add(ITEM_FILE_CURSOR_GRAB, DrawHand);
    add(ITEM_FILE_CURSOR_TURN, DrawTurnCursor);
}

// Draws the background of an item's icon.
void DrawCell(Canvas& canvas, u32 cell) {
    constexpr u32 colors[] = {0x484440, 0, 0x786840, 0x303030};    // plain, unused, lifted, grey
    FillBackground(canvas, ArtRgb(colors[cell], 0.8f));
}

// Draws the border of an item's icon.
void DrawCellFrame(Canvas& canvas, u32 cell) {
    enum { PLAIN, TARGET, GHOST, GREY };
    constexpr u32 colors[] = {PLAIN_EDGE, SELECTED_EDGE, 0xA09880, 0x484848};
    const ArtColor color = ArtRgb(colors[cell], cell == GHOST ? 0.4f : 1);
    canvas.Box(color, {1, 1}, {51, 63}, 4, cell == TARGET ? 3 : 1.4f);
}

// Draws a digit, or the tick for items in use.
void DrawQuantityCell(Canvas& canvas, u32 cell) {
    constexpr u32 tick = 11;
    if (cell < 10)
        DrawDigit(canvas, cell);
    if (cell == tick) {
        canvas.Disc(DARK, {10, 10}, 8);
        canvas.Path(0x98D870, {{6, 10}, {9, 14}, {14, 6}}, 2.5f);
    }
}

void DrawProtectedMark(Canvas& canvas) {
    canvas.ink = GOLD;
    DrawLock(canvas);
}

void DrawCoinCell(Canvas& canvas, u32 cell) {
    enum { PLATINUM, GOLD_COIN };
    if (cell == PLATINUM)
        DrawCoin(canvas, 0xD8E0E8, 0x707C88);
    else
        DrawCoin(canvas, GOLD, 0x8C6820);
}

// Draws the icon of a crafting material. Several materials share an icon.
void DrawMaterial(Canvas& canvas, u32 material) {
    constexpr void (*drawMaterial[])(Canvas&) = {DrawTimber, DrawCloth, DrawIngot, DrawFeather, DrawGem};
    drawMaterial[material % std::size(drawMaterial)](canvas);
}

// Adds the images that make up an item's cell, such as the background, the frame and the digits.
void AddCells(std::vector<ContentFile>& files) {
    constexpr ArtSheet itemCells = {.size = {128, 128}, .cell = {52, 64}, .count = 4};
    AddSheet(files, {ITEM_FILE_CELLS}, itemCells, 64, DrawCell);
    AddSheet(files, {ITEM_FILE_CELL_FRAMES}, itemCells, 64, DrawCellFrame);
    AddSheet(files, {ITEM_FILE_DIGITS}, {.size = {128, 64}, .cell = {20, 20}, .count = 12}, 20, DrawQuantityCell);
    AddSheet(files, {UI_FILE_KEY_LABELS, UI_FILE_SKILL_KEY_LABELS}, {.size = {128, 128}, .cell = {24, 24}, .count = 22},
             36, DrawKeyLabel);
    AddSheet(files, {ITEM_FILE_SLOTS_0, ITEM_FILE_SLOTS_1},
             {.size = {256, 256}, .cell = {51, 64}, .count = 20, .pitch = 51.2f}, 64, DrawSlotImage);
    AddSheet(files, {UI_FILE_SLOT_ICONS}, {.size = {128, 64}, .cell = {32, 32}, .count = 8}, 64, DrawDownloadedArmor);
}

// Adds the marks on items, and the icons of currencies and materials.
void AddItemMarks(std::vector<ContentFile>& files) {
    files.push_back({{ITEM_FILE_LOCKED}, PaintImage(64, 64, DrawLock)});
    files.push_back({{ITEM_FILE_PROTECTED}, PaintImage(32, 64, DrawProtectedMark)});
    files.push_back({{ITEM_FILE_TRASH}, PaintImage(32, 64, DrawBin)});
    AddSheet(files, {ITEM_FILE_COINS}, {.size = {64, 32}, .cell = {32, 32}, .count = 2}, 32, DrawCoinCell);
    files.push_back(
        {{ITEM_FILE_SKILL_POINT}, PaintImage(16, 32, [](Canvas& canvas) { DrawCoin(canvas, 0x88B8F0, 0x305888); })});
    AddSheet(files, {ITEM_FILE_MATERIALS}, {.size = {128, 128}, .cell = {16, 16}, .count = 41}, 56, DrawMaterial);
    files.push_back({{ITEM_FILE_MATERIAL_BACKGROUND},
                     PaintImage(16, 32, [](Canvas& canvas) { DrawPlate(canvas, PLAIN_FACE, PLAIN_EDGE); })});
}

ArtFile PaintBorder(u32 color, f32 width) {
    return PaintImage(32, 32, [=](Canvas& canvas) { canvas.Box(color, {0, 0}, {32, 32}, 2, width); });
}

// Draws a part of the buttons that choose a dye colour.
void DrawSwatch(Canvas& canvas, u32 cell) {
    enum { BORDER, UNUSED, HIGHLIGHTED_BORDER, COLOR };
    constexpr f32 borderWidth = 2, filled = 0;
    if (cell == COLOR)
        canvas.Box(RED, {1, 1}, {31, 31}, 4, filled);
    else
        canvas.Box(cell == HIGHLIGHTED_BORDER ? SELECTED_EDGE : PLAIN_EDGE, {1, 1}, {31, 31}, 4, borderWidth);
}

// Draws a button for the windows where players choose the parts of a cape. Each icon has a normal and a pressed cell.
void DrawElementIcon(Canvas& canvas, u32 cell) {
    enum { FAR_BACK, BACK, FORWARD, FAR_FORWARD, ZOOM };
    const u32 icon = cell / 2;
    const bool isPressed = cell % 2;
    DrawPlate(canvas, isPressed ? SELECTED_FACE : PLAIN_FACE, 0x8C7A58);
    switch (icon) {
    case FAR_BACK:
        DrawArrow(canvas, -1);
        canvas.Line(PALE, {6, 9}, {6, 23}, 3);
        break;
    case BACK: DrawArrow(canvas, -1); break;
    case FORWARD: DrawArrow(canvas, 1); break;
    case FAR_FORWARD:
        DrawArrow(canvas, 1);
        canvas.Line(PALE, {26, 9}, {26, 23}, 3);
        break;
    case ZOOM:
        canvas.Ring(PALE, {14, 14}, 6.75f, 2.5f);
        canvas.Line(PALE, {19, 19}, {25, 25}, 3);
        break;
    }
}

// Draws a button that selects a bag. Each bag has four cells. A bag that isn't selected is only a silhouette.
void DrawBagButton(Canvas& canvas, u32 cell) {
    enum { BACKPACK, EQUIPPED_ITEMS = 4 };                // all others are pouches
    enum { OFF, OFF_PRESSED, ON, ON_PRESSED, STATES };
    const u32 bag = cell / STATES, state = cell % STATES;
    const bool isOn = state == ON || state == ON_PRESSED;
    canvas.Box(isOn ? SELECTED_FACE : OFF_FACE, {1, 1}, {53, 63}, 8);
    // `ink` replaces all colours of the drawings below, which turns them into silhouettes.
    if (state == OFF)
        canvas.ink = 0x605648;
    if (state == OFF_PRESSED)
        canvas.ink = 0x383028;
    switch (bag) {
    case BACKPACK: DrawBackpack(canvas); break;
    case EQUIPPED_ITEMS: DrawChest(canvas); break;
    default: DrawPouch(canvas); break;
    }
}

// Draws the tab of a storage pane, with the pane's number in the lower right. The last tab, for materials, shows a beam
// and an ingot.
void DrawStorageTab(Canvas& canvas, u32 cell) {
    // The number of the storage pane for which each cell is used, or 0 if the cell is unused.
    constexpr u32 numbers[] = {1, 2, 3, 4, 9, 10, 11, 12, 5, 6, 7, 8, 13, 0, 0, 0, 14};
    constexpr u32 materials = std::size(numbers);
    if (cell == materials) {
        canvas.Box(WOOD, {6, 15}, {22, 20}, 2);
        canvas.Box(STEEL, {4, 22}, {24, 28}, 1);
        return;
    }
    const u32 number = numbers[cell];
    if (number < 10)
        return DrawDigit(canvas, number, {4, 11});
    DrawDigit(canvas, 1, {-1, 11});
    DrawDigit(canvas, number % 10, {8, 11});
}

// Draws the eye on the button that sets in which areas a piece of armour is visible. Each setting has two identical
// cells, for a closed and an open menu.
void DrawVisibilityCell(Canvas& canvas, u32 cell) { DrawEye(canvas, cell / 2); }

void DrawVisibilityButton(Canvas& canvas, u32 isOpen) {
    DrawPlate(canvas, isOpen ? SELECTED_FACE : OFF_FACE, PLAIN_EDGE);
}

void DrawBagButtonGlow(Canvas& canvas) { canvas.Box(ArtRgb(0xFFF0C0, 0.25f), {1, 1}, {31, 31}, 5); }

// Adds the images of buttons and tabs.
void AddControls(std::vector<ContentFile>& files) {
    files.push_back({{ITEM_FILE_BAG_FRAME, ITEM_FILE_TILE_FRAME}, PaintBorder(PLAIN_EDGE, 1.5f)});
    files.push_back({{ITEM_FILE_TILE_SELECTED}, PaintBorder(SELECTED_EDGE, 3)});
    files.push_back({{ITEM_FILE_BAG_BUTTON_HIGHLIGHTED},
                     PaintCanvas({32, 32}, 32, DrawBagButtonGlow).ToGlow().WithBrightnessInAlpha().ToTga()});
    AddSheet(files, {ITEM_FILE_SWATCH}, {.size = {128, 32}, .cell = {32, 32}, .count = 4}, 32, DrawSwatch);
    AddSheet(files, {ITEM_FILE_VISIBILITY}, {.size = {128, 64}, .cell = {24, 24}, .count = 8}, 32, DrawVisibilityCell);
    AddSheet(files, {ITEM_FILE_VISIBILITY_BUTTON}, {.size = {64, 32}, .cell = {24, 24}, .count = 2}, 32,
             DrawVisibilityButton);
    AddSheet(files, {ITEM_FILE_ELEMENT_ICONS}, {.size = {128, 64}, .cell = {21, 21}, .count = 10}, 32, DrawElementIcon);
    AddSheet(files, {ITEM_FILE_BAG_BUTTONS}, {.size = {256, 128}, .cell = {32, 32}, .count = 20}, 64, DrawBagButton);
    AddSheet(files, {ITEM_FILE_STORAGE_TABS}, {.size = {256, 256}, .cell = {32, 32}, .count = 18}, 40, DrawStorageTab);
}

// Paints a soft light a little below the middle, which fades to nearly black.
ArtFile PaintAlcove(u32 lightColor) {
    return ArtCompute(64, 64, [=](f32 x, f32 y) {
        const f32 distance = std::hypot(x - 0.5f, (y - 0.55f) * 0.8f);
        return ArtMix(lightColor, Palette::NIGHT, 1.9f * distance);
    }).ToTga();
}

// Paints faint waves. They continue across the edges, so that the image can be repeated.
ArtFile PaintGlowClouds() {
    return ArtCompute(64, 64, [](f32 x, f32 y) {
        const f32 bend = std::sin(TURN * y);
        const f32 light = 0.93f + 0.07f * std::sin(TURN * x + bend) * std::cos(TURN * y);
        return ArtColor{light, light, light, 1};
    }).ToTga();
}

// Adds the backgrounds of character and item models.
void AddModelBackgrounds(std::vector<ContentFile>& files) {
    files.push_back({{ITEM_FILE_EQUIPMENT_OWN}, PaintAlcove(0x5C5040)});
    files.push_back({{ITEM_FILE_EQUIPMENT_HERO}, PaintAlcove(0x405060)});
    files.push_back({{ITEM_FILE_GLOW_RAYS}, PaintAlcove(0xD0D0D0)});
    files.push_back({{ITEM_FILE_GLOW_CLOUDS}, PaintGlowClouds()});
}

// Adds an icon to the model of an item. `mask`, if there is one, paints the area of the icon that a dye colours.
void PaintIcon(ModelFile& model, const Painter& icon, const Painter& mask = {}) {
    model.icon = PaintImage(64, 64, icon);
    if (mask)
        model.iconMask = PaintImage(64, 64, mask);
}

// Adds an item that has an icon, but nothing to show in the world.
void AddIcon(std::vector<ContentFile>& files, u32 file, const Painter& icon) {
    files.push_back({{file}, ModelWrite({.icon = PaintImage(64, 64, icon)})});
}

// Adds an item that is too small to need a shape of its own.
void AddSmallItem(std::vector<ContentFile>& files, u32 file, u32 color, const Painter& icon, const Painter& mask = {}) {
    const u32 texture = file + 100;
    files.push_back({{texture}, PaintImage(4, 1, [&](Canvas& canvas) { canvas.Box(color, {-1, -1}, {2, 2}); })});
    ModelFile model = {.meshes = {{}}, .materials = {{texture}}, .bones = {{}}, .sequences = {{1, 0, {}}}};
    model.radius = model.height = 12;
    ShapeAddRound(model.meshes[0], 0, {{{0, 0, -7}, 4, 4}, {{0, 0, -4}, 4, 4}}, {}, 8, 2);
    PaintIcon(model, icon, mask);
    files.push_back({{file}, ModelWrite(model)});
}

// Adds the images for items whose files have no icon or no mask: a question mark, and an empty mask.
void AddDefaultIcons(std::vector<ContentFile>& files) {
    constexpr u32 noIcon = 54560, noMask = 54561;
    files.push_back({{noIcon}, PaintImage(64, 64, [](Canvas& canvas) {
        canvas.Path(0xB0A490, {{17, 22}, {21, 13}, {31, 13}, {36, 21}, {33, 29}, {26, 35}, {26, 42}}, 5);
        canvas.Disc(0xB0A490, {26, 52}, 3.4f);
    })});
    files.push_back({{noMask}, PaintImage(4, 4, [](Canvas&) {})});
}

// Adds an item that is only shown on a page of the album. The page shows 240 x 330 pixels of the image.
void AddAlbumItem(std::vector<ContentFile>& files, u32 file, const Painter& icon) {
    constexpr f32 height = 512, visibleWidth = 240, iconWidth = 64;
    const Canvas page = PaintCanvas({256, u32(height)}, height / (visibleWidth / iconWidth), icon);
    files.push_back({{file}, ModelWrite({.icon = page.ToTga()})});
}

// Adds the models and icons of all items other than weapons and armour.
void AddSmallItems(std::vector<ContentFile>& files) {
    const auto add = [&](u32 file, u32 modelColor, const Painter& icon, const Painter& mask = {}) {
        AddSmallItem(files, file, modelColor, icon, mask);
    };
    const auto maskFlask = [](Canvas& canvas) { canvas.Disc(PALE, {26, 41}, 12.5f); };
    add(ITEM_MODEL_BACKPACK, LEATHER, DrawBackpack);
    add(ITEM_MODEL_POUCH, LEATHER, DrawPouch);
    add(ITEM_MODEL_TONIC, 0xD8A030, [](Canvas& canvas) { DrawFlask(canvas, 0xD8A030); });
    add(ITEM_MODEL_DYE, PALE, [](Canvas& canvas) { DrawFlask(canvas, RED); }, maskFlask);
    add(ITEM_MODEL_KIT, STEEL, DrawKit);
    add(ITEM_MODEL_TIMBER, WOOD, DrawTimber);
    add(ITEM_MODEL_CLOTH, PALE, DrawCloth);
    add(ITEM_MODEL_INGOT, STEEL, DrawIngot);
    add(ITEM_MODEL_FEATHER, 0x78B4C8, DrawFeather);
    add(ITEM_MODEL_GEM, 0x9860D0, DrawGem);
    add(ITEM_MODEL_BOOK, LEATHER, [](Canvas& canvas) { DrawBook(canvas, 0x7C4028); });
    add(ITEM_MODEL_ALBUM, LEATHER, [](Canvas& canvas) { DrawBook(canvas, 0x3C6848); });
    add(ITEM_MODEL_PRIMER, LEATHER, [](Canvas& canvas) { DrawBook(canvas, 0x3C5C8C); });
    add(ITEM_MODEL_GOLD, GOLD, DrawCoins);
    add(ITEM_MODEL_EDGE, STEEL, DrawBlade);
    add(ITEM_MODEL_LOUPE, GOLD, DrawLoupe);
}

void AddItems(std::vector<ContentFile>& files) {
    constexpr u32 upgrade = 19872;
    constexpr u32 albumFeather = 281705, albumGem = 281702, albumPouch = 281699, albumCoins = 281696;
    AddDefaultIcons(files);
    AddIcon(files, upgrade, DrawKit);
    AddIcon(files, albumFeather, DrawFeather);
    AddAlbumItem(files, albumGem, DrawGem);
    AddAlbumItem(files, albumPouch, DrawPouch);
    AddAlbumItem(files, albumCoins, DrawCoins);
    AddSmallItems(files);
}

}  // namespace

void ContentAddItemArt(std::vector<ContentFile>& files) {
    AddCursors(files);
    AddCells(files);
    AddItemMarks(files);
    AddControls(files);
    AddModelBackgrounds(files);
    AddItems(files);
}

// Dyes colour the handles, and the face of the shield.
void ItemPaintWeaponIcon(ModelFile& model, u32 file) {
    switch (file) {
    case ITEM_MODEL_BOW:
        return PaintIcon(model, DrawBow, [](Canvas& canvas) { canvas.Line(PALE, {32, 17}, {39, 25}, 4.5f); });
    case ITEM_MODEL_STAFF:
        return PaintIcon(model, DrawStaff, [](Canvas& canvas) { canvas.Line(PALE, {18, 48}, {23, 39}, 5); });
    case ITEM_MODEL_SHIELD:
        return PaintIcon(model, DrawShield, [](Canvas& canvas) { canvas.Ring(PALE, {26, 32}, 6, 12); });
    default: return PaintIcon(model, DrawSword, [](Canvas& canvas) { canvas.Line(PALE, {18, 44}, {11, 54}, 4.5f); });
    }
}

static Painter GetArmorPainter(CharacterPart part) {
    switch (part) {
    case CharacterPart::Torso: return DrawChest;
    case CharacterPart::Legs: return DrawLegs;
    case CharacterPart::Feet: return DrawBoots;
    case CharacterPart::Helm: return DrawHelm;
    default: return DrawGloves;
    }
}

// Returns the area of an armour icon that a dye colours: everything but the trim.
static ArtFile PaintDyeMask(const Painter& drawArmor) {
    Canvas mask(64, 64);
    mask.ink = 0xFFFFFF;
    mask.trimInk = 0;
    drawArmor(mask);
    for (ArtColor& pixel : mask.pixels)
        pixel.a *= pixel.r;
    return mask.ToTga();
}

void ItemPaintArmorIcon(ModelFile& model, CharacterPart part) {
    const Painter drawArmor = GetArmorPainter(part);
    PaintIcon(model, drawArmor);
    model.iconMask = PaintDyeMask(drawArmor);
}
