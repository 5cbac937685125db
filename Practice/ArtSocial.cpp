#include "Practice/ArtSocial.h"
#include "Game/Const/ConstGuild.h"
#include "Practice/ArtIcons.h"
#include "Practice/ArtPainting.h"
#include "Ui/Controls/UiTabard.h"
#include "Ui/Game/Agent/GmAgentDoll.h"
#include "Ui/Game/Agent/GmAgentStatus.h"
#include "Ui/Game/Agent/GmCommander.h"
#include "Ui/Game/Agent/GmNpc.h"
#include "Ui/Game/Chat/GmChat.h"
#include "Ui/Controls/UiMenuFace.h"
#include "Ui/Game/Guild/VnGuild.h"
#include "Ui/Game/Party/PtUtil.h"

namespace {

constexpr u32 GOLD = 0xF4DFA8, BRONZE = 0x8E7350, DARK = 0x1A1410, GREY = 0x6A6258, GREEN = 0x7CD070, RED = 0xE06050;
using enum ArtEmblem;

// A canvas for one cell of a sheet. Positions are relative to the cell's middle.
struct Cell : ArtCanvas {
    using ArtCanvas::ArtCanvas;
    ArtPoint ToCell(f32 x, f32 y) const { return {f32(width) / 2 + x, f32(height) / 2 + y}; }

    void Plate(u32 edge, u32 background = DARK, f32 opacity = 1) {
        auto depth = [&](f32 x, f32 y) {
            constexpr f32 radius = 4;
            const f32 dx = std::abs(x - ToCell(0, 0).x) - ToCell(0, 0).x + radius,
                      dy = std::abs(y - ToCell(0, 0).y) - ToCell(0, 0).y + radius;
            return std::hypot(std::max(dx, 0.f), std::max(dy, 0.f)) - radius;
        };
        Fill(ArtRgb(background, opacity), depth);
        Fill(ArtRgb(edge), [&](f32 x, f32 y) { return std::abs(depth(x, y) + 1) - 0.7f; });
    }
    void Stroke(u32 color, std::initializer_list<ArtPoint> points, f32 thickness = 2.2f) {
        for (const ArtPoint* point = points.begin() + 1; point < points.end(); ++point)
            Line(ArtRgb(color), ToCell(point[-1].x, point[-1].y), ToCell(point->x, point->y), thickness);
    }
    void Dot(u32 color, f32 size, f32 x = 0, f32 y = 0) { Line(ArtRgb(color), ToCell(x, y), ToCell(x, y), size); }
    void Arrow(u32 color, f32 direction, f32 centreX = 0) {
        Stroke(color, {{centreX - 2 * direction, -4}, {centreX + 2 * direction, 0}, {centreX - 2 * direction, 4}});
    }
    void Emblem(ArtEmblem emblem, u32 color = GOLD) {
        ArtPaintEmblem(*this, emblem, ToCell(0, 0), f32(height) * 0.36f, color);
    }
};

template <typename Draw>
ArtFile PaintSheet(ImgSize size, ImgSize cellSize, u32 count, Draw paint) {
    return Icons::PaintCells<Cell>(size, cellSize, count, [&](Cell& cell, u32 index, ArtPoint) { paint(cell, index); });
}

ArtFile PaintPlate(u32 edge, u32 background, f32 opacity) {
    return PaintSheet({32, 32}, {32, 32}, 1, [=](Cell& cell, u32) { cell.Plate(edge, background, opacity); });
}

void AddWindowArt(std::vector<ContentFile>& files) {
    auto add = [&](u32 id, ImgSize sheetSize, ImgSize cellSize, u32 count, auto paint) {
        files.push_back({{id}, PaintSheet(sheetSize, cellSize, count, paint)});
    };
    Cell hover(32, 32);
    hover.Plate(0xFFFFFF, GOLD, 0.2f);
    files.push_back({{GM_FILE_DOLL_HOVER}, hover.ToGlow().ToTga()});
    files.push_back({{GM_FILE_CHAT_TAB, GM_FILE_ANSWER}, PaintPlate(BRONZE, 0x2A2018, 0.85f)});
    add(UI_FILE_ROW_MENU, {64, 32}, {32, 16}, 3, [](Cell& cell, u32 state) {
        cell.Plate(state == 2 ? GREY : BRONZE);
        cell.Stroke(state == 2 ? GREY : state ? 0xFFFFFF : GOLD, {{-4, -2}, {0, 2}, {4, -2}});
    });
    add(GM_FILE_CHAT_BUTTON, {64, 64}, {40, 32}, 2, [](Cell& cell, u32 isOpen) {
        cell.Plate(BRONZE, DARK, 0.8f);
        cell.Stroke(isOpen ? GOLD : BRONZE, {{-4, -2}, {4, -2}}, 14);
        cell.Stroke(isOpen ? GOLD : BRONZE, {{-2, 3}, {-7, 9}}, 4);
        for (f32 x : {-5.f, 0.f, 5.f})
            cell.Dot(DARK, 3, x, -2);
    });
    add(GM_FILE_CONDITIONS, {32, 32}, {16, 16}, 4, [](Cell& cell, u32 index) {
        constexpr u32 colors[] = {GOLD, 0xE09040, 0xC070E0, 0x70C0F0};
        const f32 direction = index == 1 || index == 2 ? 1 : -1;
        for (const auto& [color, thickness] : {std::pair{DARK, 5.f}, {colors[index], 2.6f}})
            cell.Stroke(color, {{-4, -2 * direction}, {0, 3 * direction}, {4, -2 * direction}}, thickness);
    });
    add(GM_FILE_MARKERS, {64, 16}, {16, 16}, 3, [](Cell& cell, u32 index) {
        cell.Dot(DARK, 11);
        cell.Dot(index == 0 ? GREEN : index == 1 ? GOLD : RED, 8);
    });
    add(GM_FILE_READY_MARK, {128, 32}, {32, 32}, 3, [](Cell& cell, u32) {
        cell.Stroke(GREEN, {{-7, 0}, {-2, 6}, {8, -7}}, 4);
    });
    for (u32 file : {GM_FILE_HERO_MODES, GM_FILE_PET_MODES})
        add(file, {128, 64}, {32, 32}, 6, [file](Cell& cell, u32 index) {
            const bool isPet = file == GM_FILE_PET_MODES;
            const ArtEmblem modes[] = {isPet ? Daggers : Swords, Banner, isPet ? Moon : Leaf};
            cell.Plate(index % 2 ? GOLD : BRONZE, index % 2 ? 0x4A3826 : DARK);
            cell.Emblem(modes[index / 2], index % 2 ? GOLD : BRONZE);
        });
    add(GM_FILE_HERO_TARGET, {128, 32}, {32, 32}, 4, [](Cell& cell, u32 index) {
        constexpr u32 colors[] = {GOLD, RED, GREY, GOLD};
        cell.Plate(BRONZE);
        cell.Emblem(index == 3 ? Chest : Eye, colors[index]);
    });
    add(GM_FILE_ANSWER_ICONS, {256, 128}, {32, 32}, 26, [](Cell& cell, u32 index) {
        cell.Emblem(ArtEmblem(index / 2), index % 2 ? 0xFFFFFF : GOLD);
    });
    add(GM_FILE_ANSWER_MARKS, {128, 64}, {16, 16}, 22,
        [](Cell& cell, u32 index) { cell.Arrow(index % 2 ? 0xFFFFFF : GOLD, 1); });

    add(PT_FILE_REQUESTS, {128, 16}, {32, 16}, 3, [](Cell& cell, u32 index) {
        if (index != 1)
            cell.Arrow(GREEN, -1, -5);
        if (index != 0)
            cell.Arrow(GOLD, 1, 5);
    });
    add(PT_FILE_MODES, PT_MODES.size, PT_MODES.cell, 6, [](Cell& cell, u32 index) {
        enum { NORMAL, SELECTED, DISABLED };
        const u32 state = index % 3;
        cell.Plate(state == SELECTED ? GOLD : BRONZE, state == SELECTED ? 0x4A3826 : DARK);
        cell.Emblem(index / 3 ? Lightning : Leaf, state == SELECTED ? GOLD : state == DISABLED ? GREY : BRONZE);
    });
    add(PT_FILE_ICONS, PT_ICONS.size, PT_ICONS.cell, PT_ICON_NOT_READY + 1, [](Cell& cell, u32 icon) {
        cell.Plate(icon == PT_ICON_INVITE_DOWN ? GOLD : BRONZE, icon == PT_ICON_INVITE_DOWN ? 0x4A3826 : DARK);
        if (icon >= PT_ICON_READY)
            cell.Stroke(icon == PT_ICON_READY ? GREEN : GREY, {{-5, 0}, {-1, 4}, {5, -5}});
        else
            cell.Emblem(Plus, icon == PT_ICON_INVITE_DISABLED ? GREY : GOLD);
    });
    add(PT_FILE_ASSIST, {64, 32}, {32, 16}, 4, [](Cell& cell, u32 index) {
        cell.Plate(BRONZE);
        cell.Arrow(index >= 2 ? 0xFFFFFF : RED, index % 2 ? 1 : -1, index % 2 ? -8 : 8);
    });
    add(PT_FILE_COMMANDER, {64, 32}, {20, 20}, 2, [](Cell& cell, u32 isOpen) {
        cell.Plate(isOpen ? GOLD : BRONZE, isOpen ? 0x4A3826 : DARK);
    });
    add(PT_FILE_TEAM, {128, 64}, {32, 32}, 6, [](Cell& cell, u32 index) {
        // Normal, selected, pressed, highlighted; then an arrow in two colours
        constexpr u32 edges[] = {BRONZE, GOLD, GREY, 0xFFFFFF, BRONZE, GOLD};
        cell.Plate(edges[index], DARK, index >= 4);
        if (index >= 4)
            cell.Stroke(GOLD, {{-6, 6}, {6, -6}, {-2, -6}, {6, -6}, {6, 2}});
    });

    add(VN_FILE_SERVICE_ICONS, {256, 256}, {64, 64}, 14, [](Cell& cell, u32 index) {
        constexpr ArtEmblem emblems[] = {Chest, Moon,   Leaf,  Star,   Book, Drum, Eye,
                                         Staff, Person, Sword, Banner, Plus, Bow,  Daggers};
        ArtPaintMedallion(cell, emblems[index], cell.ToCell(0, 0), 30);
    });
    add(VN_FILE_EMBLEM_TILE, {256, 64}, {64, 64}, 3, [](Cell& cell, u32 index) {
        if (index == 1)                             // only the light, with the border drawn over it
            return cell.Fill(ArtRgb(GOLD, 0.4f), [](f32, f32) { return -1.f; });
        cell.Plate(BRONZE, DARK, index == 2);
    });
}

// Textures of capes are rotated: their top is at the right. All are red, and the designs turn that into other hues.

constexpr u32 CLOTH = 0xB03028;

// Returns how far above the bottom a cut ends, as a fraction of the cape's length. `across` goes from -1 to 1.
f32 GetHemHeight(u32 cut, f32 across) {
    const f32 side = std::abs(across);
    const f32 hems[] = {0, side, 1 - side, side * side, 1 - side * side, std::abs(2 * side - 1), (across + 1) / 2,
                        std::abs(std::sin(across * 4.7f)) / 2, side > 0.4f ? 0.8f : 0};
    return 0.01f + 0.18f * hems[cut];
}

// Returns true if the pattern covers a point. `down` goes from 0 at the top to 1 at the bottom.
bool IsPatternAt(u32 pattern, f32 across, f32 down) {
    const f32 side = std::abs(across);
    const bool covers[] = {across > 0, down > 0.6f, side < 0.4f, side > 0.7f, (across > 0) != (down > 0.35f),
                           down > 0.55f + side * 0.25f, std::abs(across * 0.4f + 0.5f - down) < 0.12f,
                           int(down * 8) % 2 == 1};
    return covers[(pattern - 1) % std::size(covers)];
}

// Compresses each layer, because the layers of a cape are combined block by block.
template <typename ColorAt>
ArtFile PaintCape(ColorAt colorAt) {
    return ArtCompress(ArtCompute(256, 128, [&](f32 u, f32 v) { return colorAt(2 * v - 1, 1 - u); }));
}

// Adds two layers for each shape of the hem: the cloth, and the trim along its bottom and sides.
void AddCapeCuts(std::vector<ContentFile>& files) {
    constexpr f32 length = 256, trimWidth = 9;    // in pixels
    for (u32 cut = 0; cut < ConstGuildGetPatternCount(); ++cut) {
        const auto getHeightAboveHem = [cut](f32 across, f32 down) {
            return (1 - down - GetHemHeight(cut, across)) * length;
        };
        const auto colorCloth = [&](f32 across, f32 down) {
            return ArtRgb(CLOTH, std::clamp(getHeightAboveHem(across, down), 0.f, 1.f));
        };
        const auto colorTrim = [&](f32 across, f32 down) {
            const f32 height = getHeightAboveHem(across, down);
            const bool isTrim = height > 0 && (height < trimWidth || std::abs(across) > 0.88f);
            return ArtRgb(CLOTH, isTrim);
        };
        files.push_back({{ConstGuildGetPattern(cut).baseFile}, PaintCape(colorCloth)});
        files.push_back({{ConstGuildGetPattern(cut).trimFile}, PaintCape(colorTrim)});
    }
}

void AddCapePatterns(std::vector<ContentFile>& files) {
    for (u32 pattern = 1; const u32 file = ConstGuildGetTabardFile(pattern); ++pattern) {
        const auto colorPattern = [pattern](f32 across, f32 down) {
            return ArtRgb(CLOTH, IsPatternAt(pattern, across, down));
        };
        files.push_back({{file}, PaintCape(colorPattern)});
    }
}

// Adds the light and shade of the folds, which get stronger towards the bottom.
void AddCapeFolds(std::vector<ContentFile>& files) {
    const auto colorFolds = [](f32 across, f32 down) {
        const f32 light = 1 - (0.08f + 0.2f * down) * (1 + std::sin(across * 11 + down * 2)) / 2;
        return ArtColor{light, light, light, 1};
    };
    files.push_back({{UI_FILE_TABARD_FOLDS}, PaintCape(colorFolds)});
}

void AddCapeEmblems(std::vector<ContentFile>& files) {
    constexpr u32 size = 128;
    for (u32 emblem = 1; const u32 file = ConstGuildGetEmblem(emblem); ++emblem) {
        ArtCanvas upright(size, size), rotated(size, size);
        ArtPaintEmblem(upright, ArtEmblem(emblem - 1), {size / 2, size / 2}, 46, CLOTH);
        for (u32 y = 0; y < size; ++y)
            for (u32 x = 0; x < size; ++x)
                rotated.pixels[y * size + x] = upright.pixels[(size - 1 - x) * size + y];
        files.push_back({{file}, ArtCompress(rotated)});
    }
}

}  // namespace

void ContentAddSocialArt(std::vector<ContentFile>& files) {
    AddWindowArt(files);
    AddCapeCuts(files);
    AddCapePatterns(files);
    AddCapeFolds(files);
    AddCapeEmblems(files);
}
