#include "Practice/ArtSocial.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Const/ConstGuild.h"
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

using enum ArtEmblem;
using Palette::BRONZE, Palette::GOLD, Palette::WHITE;

constexpr u32 DARK = 0x1A1410, GREY = 0x6A6258, GREEN = 0x7CD070, RED = 0xE06050, SELECTED_FACE = 0x4A3826;

// A canvas for one cell of a sheet. Positions are relative to the cell's middle.
struct Cell : ArtCanvas {
    Cell(u32 width, u32 height) : ArtCanvas(width, height) { origin = Middle(); }

    // Fills the cell with a rounded box that has a border.
    void Plate(u32 edge, u32 background = DARK, f32 opacity = 1) {
        InnerBox(ArtRgb(background, opacity), 0, 4);
        Fill(edge, [this](f32 x, f32 y) {
            const f32 fromEdge = ArtGetBoxDistance(x, y, {0, 0}, {f32(width), f32(height)}, 4);
            return std::abs(fromEdge + 1) - 0.7f;
        });
    }
    // Paints the plate of a button that can be selected.
    void ButtonPlate(bool isSelected) { Plate(isSelected ? GOLD : BRONZE, isSelected ? SELECTED_FACE : DARK); }
    // `direction` is 1 for an arrow to the right and -1 for one to the left.
    void Arrow(u32 color, f32 direction, f32 x = 0) {
        Path(color, {{x - 2 * direction, -4}, {x + 2 * direction, 0}, {x - 2 * direction, 4}}, 2.2f);
    }
    void Emblem(ArtEmblem emblem, u32 color = GOLD) { ArtPaintEmblem(*this, emblem, {}, f32(height) * 0.36f, color); }
};

ArtFile PaintPlate(u32 edge, u32 background, f32 opacity) {
    return ArtPaintSheet<Cell>({{32, 32}, {32, 32}, 1},
                               [=](Cell& cell, u32) { cell.Plate(edge, background, opacity); });
}

// Returns the light on the row or portrait under the mouse pointer.
ArtFile PaintHover() {
    Cell hover(32, 32);
    hover.Plate(WHITE, GOLD, 0.2f);
    return hover.ToGlow().ToTga();
}

// Paints the button that opens the menu of a row.
void PaintRowMenuButton(Cell& cell, u32 state) {
    enum { CLOSED, OPEN, DISABLED };
    constexpr u32 arrowColors[] = {GOLD, WHITE, GREY};
    cell.Plate(state == DISABLED ? GREY : BRONZE);
    cell.Path(arrowColors[state], {{-4, -2}, {0, 2}, {4, -2}}, 2.2f);
}

// Paints the button that opens the chat: a speech balloon with three dots.
void PaintChatButton(Cell& cell, u32 isOpen) {
    const u32 color = isOpen ? GOLD : BRONZE;
    cell.Plate(BRONZE, DARK, 0.8f);
    cell.Line(color, {-4, -2}, {4, -2}, 14);
    cell.Line(color, {-2, 3}, {-7, 9}, 4);
    for (f32 x : {-5.f, 0.f, 5.f})
        cell.Disc(DARK, {x, -2}, 1.5f);
}

// Paints the icon for one of four conditions that a character can have: an arrowhead that points up or down.
void PaintCondition(Cell& cell, u32 condition) {
    constexpr struct { u32 color; bool isDown; } icons[] = {
        {GOLD, false}, {0xE09040, true}, {0xC070E0, true}, {0x70C0F0, false},
    };
    const auto [color, isDown] = icons[condition];
    const f32 side = isDown ? -2 : 2, tip = isDown ? 3 : -3;
    cell.Path(DARK, {{-4, side}, {0, tip}, {4, side}}, 5);
    cell.Path(color, {{-4, side}, {0, tip}, {4, side}}, 2.6f);
}

void PaintMarker(Cell& cell, u32 marker) {
    constexpr u32 colors[] = {GREEN, GOLD, RED};
    cell.Disc(DARK, {}, 5.5f);
    cell.Disc(colors[marker], {}, 4);
}

// Adds the images for the chat and for lists of characters.
void AddCharacterArt(std::vector<ContentFile>& files) {
    files.push_back({{GM_FILE_DOLL_HOVER}, PaintHover()});
    files.push_back({{GM_FILE_CHAT_TAB, GM_FILE_ANSWER}, PaintPlate(BRONZE, 0x2A2018, 0.85f)});
    files.push_back({{UI_FILE_ROW_MENU}, ArtPaintSheet<Cell>({{64, 32}, {32, 16}, 3}, PaintRowMenuButton)});
    files.push_back({{GM_FILE_CHAT_BUTTON}, ArtPaintSheet<Cell>({{64, 64}, {40, 32}, 2}, PaintChatButton)});
    files.push_back({{GM_FILE_CONDITIONS}, ArtPaintSheet<Cell>({{32, 32}, {16, 16}, 4}, PaintCondition)});
    files.push_back({{GM_FILE_MARKERS}, ArtPaintSheet<Cell>({{64, 16}, {16, 16}, 3}, PaintMarker)});
    files.push_back({{GM_FILE_READY_MARK}, ArtPaintSheet<Cell>({{128, 32}, {32, 32}, 3}, [](Cell& cell, u32) {
        cell.Path(GREEN, {{-7, 0}, {-2, 6}, {8, -7}}, 4);
    })});
}

// Paints the buttons for the three ways in which a hero or pet fights. Each has a cell for off and one for on.
void PaintFightMode(Cell& cell, u32 index) {
    constexpr ArtEmblem modes[HERO_MODES] = {Swords, Shield, Leaf};
    const bool isOn = index % 2;
    cell.ButtonPlate(isOn);
    cell.Emblem(modes[index / 2], isOn ? GOLD : BRONZE);
}

// Paints the button that makes a hero keep his target.
void PaintHeroTarget(Cell& cell, u32 state) {
    enum { LOCK, LOCKED, DISABLED, DROP_ITEM };
    cell.Plate(BRONZE);
    switch (state) {
    case LOCK: return cell.Emblem(Eye, GOLD);
    case LOCKED: return cell.Emblem(Eye, RED);
    case DISABLED: return cell.Emblem(Eye, GREY);
    case DROP_ITEM: return cell.Emblem(Chest, GOLD);
    }
}

// Adds the images for giving orders to heroes, and for answering other characters. Answers have a normal and a
// highlighted cell each.
void AddHeroAndAnswerArt(std::vector<ContentFile>& files) {
    // The practice servers use the tick for acceptance, the book for a quest and the chest for its reward.
    static constexpr ArtEmblem answers[] = {Tick,  Bow,    Leaf,  Moon,     Eye,  Lightning, Book,
                                            Chest, Banner, Staff, Question, Star, Plus};
    const auto getAnswerColor = [](u32 index) { return index % 2 ? WHITE : GOLD; };
    const auto paintAnswerIcon = [&](Cell& cell, u32 index) { cell.Emblem(answers[index / 2], getAnswerColor(index)); };
    const auto paintAnswerMark = [&](Cell& cell, u32 index) { cell.Arrow(getAnswerColor(index), 1); };
    files.push_back(
        {{GM_FILE_HERO_MODES, GM_FILE_PET_MODES}, ArtPaintSheet<Cell>({{128, 64}, {32, 32}, 6}, PaintFightMode)});
    files.push_back({{GM_FILE_HERO_TARGET}, ArtPaintSheet<Cell>({{128, 32}, {32, 32}, 4}, PaintHeroTarget)});
    files.push_back({{GM_FILE_ANSWER_ICONS}, ArtPaintSheet<Cell>({{256, 128}, {32, 32}, 26}, paintAnswerIcon)});
    files.push_back({{GM_FILE_ANSWER_MARKS}, ArtPaintSheet<Cell>({{128, 64}, {16, 16}, 22}, paintAnswerMark)});
}

// Paints the arrows for requests to join a party: to the left if one was received, to the right if one was sent.
void PaintRequest(Cell& cell, u32 request) {
    enum { RECEIVED, SENT, BOTH };
    if (request == RECEIVED || request == BOTH)
        cell.Arrow(GREEN, -1, -5);
    if (request == SENT || request == BOTH)
        cell.Arrow(GOLD, 1, 5);
}

// Paints the buttons for normal mode and hard mode, each in three states.
void PaintPartyMode(Cell& cell, u32 index) {
    enum { NORMAL, SELECTED, DISABLED, STATES };
    constexpr u32 emblemColors[STATES] = {BRONZE, GOLD, GREY};
    const bool isHardMode = index / STATES;
    const u32 state = index % STATES;
    cell.ButtonPlate(state == SELECTED);
    cell.Emblem(isHardMode ? Lightning : Leaf, emblemColors[state]);
}

// Paints the Invite and Ready buttons. The sheet's other icons are unused, and look like Invite.
void PaintPartyIcon(Cell& cell, u32 icon) {
    cell.ButtonPlate(icon == PT_ICON_INVITE_DOWN);
    if (icon >= PT_ICON_READY)
        cell.Path(icon == PT_ICON_READY ? GREEN : GREY, {{-5, 0}, {-1, 4}, {5, -5}}, 2.2f);
    else
        cell.Emblem(Plus, icon == PT_ICON_INVITE_DISABLED ? GREY : GOLD);
}

// Paints the buttons that select the target of a party member. They are to the left or right of the party window. The
// arrow points away from the window, but is in the half of the button that is nearer to the window.
void PaintAssistButton(Cell& cell, u32 index) {
    enum { LEFT, RIGHT, LEFT_HIGHLIGHTED, RIGHT_HIGHLIGHTED };
    cell.Plate(BRONZE);
    switch (index) {
    case LEFT: return cell.Arrow(RED, -1, 8);
    case RIGHT: return cell.Arrow(RED, 1, -8);
    case LEFT_HIGHLIGHTED: return cell.Arrow(WHITE, -1, 8);
    case RIGHT_HIGHLIGHTED: return cell.Arrow(WHITE, 1, -8);
    }
}

// Paints the frame of a team's button, or the button that opens another window.
void PaintTeamButton(Cell& cell, u32 index) {
    enum { PLAIN, SELECTED, PRESSED, HOVERED, NEW_WINDOW, NEW_WINDOW_PRESSED };
    constexpr u32 edges[] = {BRONZE, GOLD, GREY, WHITE, BRONZE, GOLD};
    const bool isNewWindow = index == NEW_WINDOW || index == NEW_WINDOW_PRESSED;
    cell.Plate(edges[index], DARK, isNewWindow ? 1 : 0);
    if (isNewWindow)
        cell.Path(GOLD, {{-6, 6}, {6, -6}, {-2, -6}, {6, -6}, {6, 2}}, 2.2f);      // an arrow to the upper right
}

// Adds the buttons and icons of the party window.
void AddPartyArt(std::vector<ContentFile>& files) {
    const auto paintCommanderButton = [](Cell& cell, u32 isOpen) { cell.ButtonPlate(isOpen); };
    files.push_back({{PT_FILE_REQUESTS}, ArtPaintSheet<Cell>({{128, 16}, {32, 16}, 3}, PaintRequest)});
    files.push_back({{PT_FILE_MODES}, ArtPaintSheet<Cell>({PT_MODES.size, PT_MODES.cell, 6}, PaintPartyMode)});
    files.push_back(
        {{PT_FILE_ICONS}, ArtPaintSheet<Cell>({PT_ICONS.size, PT_ICONS.cell, PT_ICON_NOT_READY + 1}, PaintPartyIcon)});
    files.push_back({{PT_FILE_ASSIST}, ArtPaintSheet<Cell>({{64, 32}, {32, 16}, 4}, PaintAssistButton)});
    files.push_back({{PT_FILE_COMMANDER}, ArtPaintSheet<Cell>({{64, 32}, {20, 20}, 2}, paintCommanderButton)});
    files.push_back({{PT_FILE_TEAM}, ArtPaintSheet<Cell>({{128, 64}, {32, 32}, 6}, PaintTeamButton)});
}

void PaintServiceIcon(Cell& cell, u32 service) {
    constexpr ArtEmblem emblems[] = {Chest, Moon,   Leaf,  Star,   Book, Bag, Eye,
                                     Staff, Person, Sword, Banner, Plus, Bow, Daggers};
    ArtPaintMedallion(cell, emblems[service], {}, 30);
}

// Paints a part of the tiles for choosing an emblem. The border is drawn over the highlight.
void PaintEmblemTile(Cell& cell, u32 part) {
    enum { BORDER, HIGHLIGHT, BACKGROUND };
    switch (part) {
    case BORDER: return cell.Plate(BRONZE, DARK, 0);
    case HIGHLIGHT: std::ranges::fill(cell.pixels, ArtRgb(GOLD, 0.4f)); return;
    case BACKGROUND: return cell.Plate(BRONZE, DARK, 1);
    }
}

void AddGuildArt(std::vector<ContentFile>& files) {
    files.push_back({{VN_FILE_SERVICE_ICONS}, ArtPaintSheet<Cell>({{256, 256}, {64, 64}, 14}, PaintServiceIcon)});
    files.push_back({{VN_FILE_EMBLEM_TILE}, ArtPaintSheet<Cell>({{256, 64}, {64, 64}, 3}, PaintEmblemTile)});
}

// Textures of capes are rotated: their top is at the right. All are red, and the designs turn that into other hues.

constexpr u32 CLOTH = 0xB03028;

// Returns how high the hem is above the lowest point of the cape, as a fraction of the cape's length. `cut` is the
// shape of the hem. `across` goes from -1 at the left to 1 at the right.
f32 GetHemHeight(u32 cut, f32 across) {
    const f32 side = std::abs(across);
    const f32 hems[] = {
        0,                                        // straight
        side,                                     // a tip in the middle
        1 - side,                                 // a tip at each side
        side * side,                              // round
        1 - side * side,                          // a round notch
        std::abs(2 * side - 1),                   // two tips
        (across + 1) / 2,                         // slanted
        std::abs(std::sin(across * 4.7f)) / 2,    // scallops
        side > 0.4f ? 0.8f : 0,                   // a strip in the middle
    };
    return 0.01f + 0.18f * hems[cut];
}

// Returns true if the pattern covers a point. `down` goes from 0 at the top to 1 at the bottom. Patterns are numbered
// from 1, and repeat after the first eight.
bool IsPatternAt(u32 pattern, f32 across, f32 down) {
    const f32 side = std::abs(across);
    enum {
        HALF, LOWER_PART, MIDDLE_STRIPE, SIDE_STRIPES, QUARTERS, TRIANGLE, DIAGONAL_STRIPE, HORIZONTAL_STRIPES, PATTERNS
    };
    switch ((pattern - 1) % PATTERNS) {
    case HALF: return across > 0;
    case LOWER_PART: return down > 0.6f;
    case MIDDLE_STRIPE: return side < 0.4f;
    case SIDE_STRIPES: return side > 0.7f;
    case QUARTERS: return (across > 0) != (down > 0.35f);
    case TRIANGLE: return down > 0.55f + side * 0.25f;
    case DIAGONAL_STRIPE: return std::abs(across * 0.4f + 0.5f - down) < 0.12f;
    case HORIZONTAL_STRIPES: return int(down * 8) % 2 == 1;
    default: return false;
    }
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
        // Opaque from one pixel above the hem, which smooths the edge.
        const auto colorCloth = [&](f32 across, f32 down) {
            return ArtRgb(CLOTH, std::clamp(getHeightAboveHem(across, down), 0.f, 1.f));
        };
        const auto colorTrim = [&](f32 across, f32 down) {
            const f32 height = getHeightAboveHem(across, down);
            const bool isAtBottom = height < trimWidth;
            const bool isAtSide = std::abs(across) > 0.88f;
            const bool isTrim = height > 0 && (isAtBottom || isAtSide);
            return ArtRgb(CLOTH, isTrim ? 1 : 0);
        };
        files.push_back({{ConstGuildGetPattern(cut).baseFile}, PaintCape(colorCloth)});
        files.push_back({{ConstGuildGetPattern(cut).trimFile}, PaintCape(colorTrim)});
    }
}

void AddCapePatterns(std::vector<ContentFile>& files) {
    for (u32 pattern = 1; const u32 file = ConstGuildGetTabardFile(pattern); ++pattern) {
        const auto colorPattern = [pattern](f32 across, f32 down) {
            return ArtRgb(CLOTH, IsPatternAt(pattern, across, down) ? 1 : 0);
        };
        files.push_back({{file}, PaintCape(colorPattern)});
    }
}

// Adds the light and shade of the folds. They fade out above the hem, because they also shade what is behind the cape.
void AddCapeFolds(std::vector<ContentFile>& files) {
    const auto colorFolds = [](f32 across, f32 down) {
        constexpr f32 fadeStart = 0.65f, highestHem = 0.83f;
        const f32 opacity = std::clamp((highestHem - down) / (highestHem - fadeStart), 0.f, 1.f);
        const f32 depth = (0.08f + 0.2f * down) * opacity;
        const f32 light = 1 - depth * (1 + std::sin(across * 11 + down * 2)) / 2;
        return ArtColor{light, light, light, 1};
    };
    files.push_back({{UI_FILE_TABARD_FOLDS}, PaintCape(colorFolds)});
}

// Adds the emblems of capes. Like all textures of capes, they are rotated: their top is at the right.
void AddCapeEmblems(std::vector<ContentFile>& files) {
    constexpr u32 size = 128;
    for (u32 emblem = 1; const u32 file = ConstGuildGetEmblem(emblem); ++emblem) {
        ArtCanvas upright(size, size), rotated(size, size);
        ArtPaintEmblem(upright, ArtEmblem(emblem - 1), {size / 2, size / 2}, 46, CLOTH);
        for (u32 y = 0; y < size; ++y)
            for (u32 x = 0; x < size; ++x) {
                const u32 uprightX = y, uprightY = size - 1 - x;
                rotated.pixels[y * size + x] = upright.pixels[uprightY * size + uprightX];
            }
        files.push_back({{file}, ArtCompress(rotated)});
    }
}

}  // namespace

void ContentAddSocialArt(std::vector<ContentFile>& files) {
    AddCharacterArt(files);
    AddHeroAndAnswerArt(files);
    AddPartyArt(files);
    AddGuildArt(files);
    AddCapeCuts(files);
    AddCapePatterns(files);
    AddCapeFolds(files);
    AddCapeEmblems(files);
}
