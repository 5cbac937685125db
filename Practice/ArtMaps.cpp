#include "Practice/ArtMaps.h"
#include "Practice/ArtCanvas.h"
#include "Ui/Game/Map/GmMapArt.h"
#include "Ui/Game/Map/GmMapTagRules.h"

namespace {

using namespace Palette;

// Draws a star. `outerRadius` is the distance of the tips from the centre, and `innerRadius` that of the corners
// between them.
void Star(ArtCanvas& canvas, const ArtColor& color, ArtPoint centre, u32 rays, f32 innerRadius, f32 outerRadius) {
    for (u32 i = 0; i < rays; ++i) {
        const f32 turns = f32(i) / f32(rays), half = .5f / f32(rays);      // half of the angle between two rays
        canvas.Polygon(
            color, {ArtPointOnCircle(centre, turns, outerRadius), ArtPointOnCircle(centre, turns + half, innerRadius),
                    ArtPointOnCircle(centre, turns + .5f, 1), ArtPointOnCircle(centre, turns - half, innerRadius)});
    }
}
// Draws an arrowhead with a dark border. `turns` is the direction that it points in, in full turns clockwise from the
// top. `size` is the distance of its corners from the centre.
void Arrow(ArtCanvas& canvas, u32 color, ArtPoint centre, f32 turns, f32 size) {
    const auto fill = [&](u32 layerColor, f32 radius) {
        canvas.Polygon(layerColor,
                       {ArtPointOnCircle(centre, turns, radius), ArtPointOnCircle(centre, turns + .39f, radius),
                        ArtPointOnCircle(centre, turns - .39f, radius)});
    };
    fill(INK, size + 3);
    fill(color, size);
}
// Returns 0 in the middle of an image and 1 at the middle of its edges.
f32 DistanceFromMiddle(f32 u, f32 v) { return 2 * std::hypot(u - .5f, v - .5f); }

constexpr u32 FLAG_COLORS[] = {0x6CC04A, 0xD8503C, 0x4C8CE0, 0xE0C040};
// Draws a triangular flag on a pole that is `size` pixels high.
void DrawFlag(ArtCanvas& canvas, u32 color, ArtPoint foot, f32 size) {
    const ArtPoint top = {foot.x, foot.y - size};
    for (const auto& [layerColor, border] : {std::pair{INK, 1.2f}, {color, 0.f}})
        canvas.Polygon(layerColor, {{top.x - border, top.y - 1.5f * border},
                                    {top.x + size * .8f + 2 * border, top.y + size * .3f},
                                    {top.x - border, top.y + size * .6f + 1.5f * border}});
    canvas.Line(INK, foot, top, 3);
    canvas.Line(LIGHT, foot, top, 1.4f);
}

enum CompassButtonState : u32 { NORMAL, HOVERED, PLACED, PLACED_HOVERED, PLACING, UNAVAILABLE };
void DrawButtonFace(ArtCanvas& canvas, u32 state, ArtPoint centre) {
    constexpr u32 faces[] = {WOOD, 0x6B4F33, 0x38502C, 0x4E7038, BRASS, DARK};
    canvas.Disc(state == UNAVAILABLE ? WOOD : BRONZE, centre, 13);
    canvas.Disc(faces[state], centre, 11.5f);
}

constexpr u32 UNAVAILABLE_SYMBOL = 0x554C42;      // the colour of a flag or cross that can't be clicked
void DrawFlagButton(ArtCanvas& canvas, u32 flag, u32 state) {
    constexpr ArtPoint centres[] = {{33, 34}, {32, 42}, {32, 41}, {31, 30}};    // where the ring crosses the cells
    const ArtPoint centre = centres[flag];
    DrawButtonFace(canvas, state, centre);
    const u32 color = state == UNAVAILABLE ? UNAVAILABLE_SYMBOL : FLAG_COLORS[flag];
    DrawFlag(canvas, color, {centre.x - 4, centre.y + 7}, 14);
}

// Draws the button that removes the flags. Its symbol is a cross.
void DrawClearButton(ArtCanvas& canvas, u32 state) {
    constexpr ArtPoint centre = {44, 29};
    DrawButtonFace(canvas, state, centre);
    const ArtColor color = state == UNAVAILABLE ? UNAVAILABLE_SYMBOL : LIGHT;
    canvas.Line(color, {centre.x - 5, centre.y + 5}, {centre.x + 5, centre.y - 5}, 2.4f);
    canvas.Line(color, {centre.x - 5, centre.y - 5}, {centre.x + 5, centre.y + 5}, 2.4f);
}

// Draws a cell of the button sheet. The first rows have the buttons of the four flags, with one row for each state. The
// next row has the button that removes the flags, in three states.
void DrawCompassButton(ArtCanvas& canvas, u32 cell) {
    constexpr u32 clearRow = UNAVAILABLE + 1, clearStates[] = {NORMAL, HOVERED, UNAVAILABLE};
    const u32 row = cell / 4, column = cell % 4;
    if (row < clearRow)
        DrawFlagButton(canvas, column, row);
    else if (row == clearRow && column < std::size(clearStates))
        DrawClearButton(canvas, clearStates[column]);
}

// The parts of the compass. They are drawn for an image 256 pixels wide, in which the disc has a radius of 104.

ArtFile PaintCompassFace() {
    constexpr f32 radius = 112;
    return ArtPaint(256, [](ArtCanvas& canvas) {
        canvas.Ring(ArtRgb(INK, .9f), canvas.Middle(), radius, 22);
        canvas.Ring(BRONZE, canvas.Middle(), radius, 18);
        canvas.Ring(WOOD, canvas.Middle(), radius, 14);
    });
}

// Paints the shadow on the disc, which gets darker towards the edge.
ArtFile PaintCompassGlass() {
    constexpr f32 discRadius = .8125f;            // 104 of 128
    return ArtCompute(64, 64, [](f32 u, f32 v) {
        const f32 distance = DistanceFromMiddle(u, v) / discRadius;
        return ArtRgb(INK, distance > 1 ? 0 : .35f * std::pow(distance, 6.f));
    }).ToTga();
}

// Paints the marks for the eight directions, with a letter for north. They lighten and darken what is below them.
ArtFile PaintCompassRose() {
    constexpr u32 directions = 8;
    constexpr f32 radius = 112;
    constexpr ArtPoint centre = {128, 128}, north = {128, centre.y - radius};
    ArtCanvas rose(256, 256);
    for (u32 i = 1; i < directions; ++i) {
        const f32 turns = f32(i) / directions;
        const f32 halfLength = i % 2 ? 0 : 4;     // the marks between the main directions are dots
        rose.Line(LIGHT, ArtPointOnCircle(centre, turns, radius - halfLength),
                  ArtPointOnCircle(centre, turns, radius + halfLength), 3);
    }
    rose.Disc(INK, north, 14);
    rose.Disc(0xA03828, north, 12);
    rose.Path(GLOW, {{123, 22}, {123, 10}, {133, 22}, {133, 10}}, 2.6f);           // the letter
    return rose.ToGlow().WithBrightnessInAlpha().ToTga();
}

// Paints the arc behind the buttons below the compass.
ArtFile PaintButtonRing() {
    constexpr f32 radius = 108, leftEnd = -.065f, rightEnd = .08f;    // in turns, anticlockwise from the bottom
    return ArtPaint(256, [&](ArtCanvas& canvas) {
        const ArtPoint middle = canvas.Middle();
        const auto paintArc = [&](u32 color, f32 width) {
            canvas.Fill(color, [&](f32 x, f32 y) {
                // Anticlockwise from the bottom. ArtPointOnCircle needs the angle clockwise from the top.
                const f32 turnsFromBottom = std::atan2(x - middle.x, y - middle.y) / TURN;
                const f32 nearestTurns = std::clamp(turnsFromBottom, leftEnd, rightEnd);
                const ArtPoint nearest = ArtPointOnCircle(middle, .5f - nearestTurns, radius);
                return std::hypot(x - nearest.x, y - nearest.y) - width / 2;
            });
        };
        paintArc(INK, 34);
        paintArc(BRONZE, 31);
        paintArc(DARK, 28);
    });
}

// Paints the ring of a ping, which fades on both sides of its line.
ArtFile PaintPingRing() {
    return ArtCompute(64, 64, [](f32 u, f32 v) {
        const f32 fromLine = std::abs(DistanceFromMiddle(u, v) - .88f);
        return ArtRgb(WHITE, std::max(1 - fromLine / .08f, 0.f));
    }).ToTga();
}

// Paints a round light.
ArtFile PaintGlow() {
    return ArtCompute(32, 32, [](f32 u, f32 v) {
        return ArtRgb(WHITE, std::clamp(1.6f * (1 - DistanceFromMiddle(u, v)), 0.f, 1.f));
    }).ToTga();
}

// Paints a light with six rays.
ArtFile PaintBurst() {
    return ArtCompute(64, 64, [](f32 u, f32 v) {
        const f32 angle = std::atan2(u - .5f, v - .5f);
        const f32 ray = std::pow(std::abs(std::cos(3 * angle)), 8.f);    // 1 in the middle of a ray, 0 between two
        const f32 radius = .3f + .65f * ray;
        return ArtRgb(WHITE, std::clamp(1 - DistanceFromMiddle(u, v) / radius, 0.f, 1.f));
    }).ToTga();
}

// Paints the mouse pointer for placing a flag.
ArtFile PaintFlagCursor(u32 flag) {
    return ArtPaint(32, [&](ArtCanvas& canvas) {
        canvas.Polygon(LIGHT, {{0, 0}, {10, 3}, {3, 10}});
        DrawFlag(canvas, FLAG_COLORS[flag], {12, 29}, 18);
    });
}

// Adds the parts of the compass, and the lights for pings.
void AddCompass(std::vector<ContentFile>& files) {
    files.push_back({{COMPASS_FILE_FACE}, PaintCompassFace()});
    files.push_back({{COMPASS_FILE_GLASS}, PaintCompassGlass()});
    files.push_back({{COMPASS_FILE_ROSE}, PaintCompassRose()});
    files.push_back({{COMPASS_FILE_BUTTON_RING}, PaintButtonRing()});
    files.push_back({{COMPASS_FILE_BUTTONS}, ArtPaintSheet({{256, 512}, {64, 64}, 32}, DrawCompassButton)});
    files.push_back({{MAP_FILE_PING_RING}, PaintPingRing()});
    files.push_back({{MAP_FILE_PING, MAP_FILE_MARKER_GLOW}, PaintGlow()});
    files.push_back({{MAP_FILE_BURST}, PaintBurst()});
    for (u32 flag = 0; flag < std::size(FLAG_COLORS); ++flag)  // their files have every other number
        files.push_back({{COMPASS_CURSOR_FLAG + 2 * flag}, PaintFlagCursor(flag)});
}

// Draws the dots for characters. The second cell has an arrow that points up.
void DrawDot(ArtCanvas& canvas, u32 cell) {
    constexpr u32 arrow = 1;
    if (cell == arrow)
        return Arrow(canvas, WHITE, {8, 9}, 0, 5);
    canvas.Disc(INK, canvas.Middle(), 7);
    canvas.Disc(WHITE, canvas.Middle(), 5.4f);
}

// Draws the star on a quest's goal, or the arrow that points to the map's exit.
void DrawQuestMarker(ArtCanvas& canvas, u32 cell) {
    constexpr u32 arrow = 1, green = 0x60F060, rays = 6;
    constexpr f32 toTheRight = .25f;
    if (cell == arrow)
        return Arrow(canvas, green, canvas.Middle(), toTheRight, 12);
    Star(canvas, INK, canvas.Middle(), rays, 9, 16);
    Star(canvas, green, canvas.Middle(), rays, 6.5f, 13);
}

// Draws a flag for the map. The second row has the flags that stand on a map marker, with a ring around the foot.
void DrawFlagCell(ArtCanvas& canvas, u32 cell) {
    const u32 flag = cell % 4;
    const bool isOnMarker = cell >= 4;
    if (isOnMarker)
        canvas.Ring(GLOW, canvas.Middle(), 6, 2);
    DrawFlag(canvas, FLAG_COLORS[flag], canvas.Middle(), 14);
}

// Returns the arrow for the player or an observer, which points up.
ArtFile PaintPositionArrow(u32 color) {
    return ArtPaint(32, [&](ArtCanvas& canvas) { Arrow(canvas, color, canvas.Middle(), 0, 8); });
}

// Draws a well from above.
void DrawWell(ArtCanvas& canvas) {
    canvas.Disc(INK, canvas.Middle(), 8);
    canvas.Disc(0xB8B0A0, canvas.Middle(), 6.5f);
    canvas.Disc(0x3C78B0, canvas.Middle(), 4);
}

// Returns the band that marks a faction's frontier. It runs along the border and is drawn on the other faction's land.
ArtFile PaintFrontier(u32 color) {
    return ArtCompute(16, 16, [&](f32, f32 v) {
        const f32 opacity = std::min(8 * v, 1 - v) * .7f;      // rises steeply at the border, then fades
        return ArtRgb(color, opacity);
    }).ToTga();
}

// Adds the icons of characters, quests and places that the compass and the maps have in common.
void AddIcons(std::vector<ContentFile>& files) {
    files.push_back({{MAP_FILE_DOTS}, ArtPaintSheet({{32, 32}, {16, 16}, 4}, DrawDot)});
    files.push_back({{MAP_FILE_TARGET_RINGS}, ArtPaintSheet({{32, 32}, {16, 16}, 4}, [](ArtCanvas& canvas, u32) {
        canvas.Ring(WHITE, canvas.Middle(), 6.4f, 1.8f);
    })});
    files.push_back({{MAP_FILE_QUEST}, ArtPaintSheet({{64, 32}, {32, 32}, 2}, DrawQuestMarker)});
    files.push_back({{MAP_FILE_FLAGS}, ArtPaintSheet({{128, 64}, {32, 32}, 8}, DrawFlagCell)});
    files.push_back({{MAP_FILE_PLAYER}, PaintPositionArrow(0xFFE070)});
    files.push_back({{MAP_FILE_OBSERVER}, PaintPositionArrow(0x90C8FF)});
    files.push_back({{MAP_FILE_FOOTPRINT}, ArtPaint(8, [](ArtCanvas& canvas) {
        canvas.Disc(0xB02818, canvas.Middle(), 1.6f);
    })});
    files.push_back({{ART_MARKER_WELL}, ArtPaint(32, DrawWell)});
    files.push_back({{MAP_FILE_TABARD_FRAME}, ArtDrawBox(32, 32, ArtBox::Edge)});
    files.push_back({{MAP_FILE_FRONTIER_0}, PaintFrontier(0xE05040)});
    files.push_back({{MAP_FILE_FRONTIER_1}, PaintFrontier(0x4070E0)});
}

// Paints a star around the hot spot.
ArtFile PaintDragCursor() {
    constexpr ArtPoint hotSpot = {6, 6};
    constexpr u32 rays = 4;
    return ArtPaint(32, [&](ArtCanvas& canvas) {
        Star(canvas, INK, hotSpot, rays, 4, 8);
        Star(canvas, LIGHT, hotSpot, rays, 2.5f, 6);
    });
}

// Paints a magnifying glass with a plus or a minus.
ArtFile PaintZoomCursor(bool isZoomingIn) {
    return ArtPaint(32, [&](ArtCanvas& canvas) {
        const auto paintGlass = [&](const ArtColor& color, f32 width) {
            canvas.Ring(color, {11, 11}, 8, width);
            canvas.Line(color, {17.5f, 17.5f}, {26, 26}, width + 1);
            canvas.Line(color, {8, 11}, {14, 11}, width - .5f);
            if (isZoomingIn)
                canvas.Line(color, {11, 8}, {11, 14}, width - .5f);
        };
        paintGlass(INK, 4.5f);
        paintGlass(LIGHT, 2);
    });
}

// Adds the mouse pointers of the maps.
void AddCursors(std::vector<ContentFile>& files) {
    files.push_back({{MAP_CURSOR_TRAVEL}, ArtDrawPointer(0x9CE080)});
    files.push_back({{MAP_CURSOR_DRAG}, PaintDragCursor()});
    files.push_back({{MAP_CURSOR_ZOOM_IN}, PaintZoomCursor(true)});
    files.push_back({{MAP_CURSOR_ZOOM_OUT}, PaintZoomCursor(false)});
}

void DrawShield(ArtCanvas& canvas, u32 color, ArtPoint centre, f32 halfWidth) {
    const f32 left = centre.x - halfWidth, right = centre.x + halfWidth;
    const f32 top = centre.y - halfWidth, sideEnd = centre.y + halfWidth / 2, tip = centre.y + halfWidth * 1.3f;
    canvas.Polygon(color, {{left, top}, {right, top}, {right, sideEnd}, {centre.x, tip}, {left, sideEnd}});
}

// Adds the icon of the practice ground on the world map: a shield with a star.
void AddArenaIcon(std::vector<ContentFile>& files) {
    constexpr u32 arena = 11;
    const TagImage image = LocationTagGetImage(arena);
    const ArtPoint centre = {f32(image.anchorX), f32(image.cell.height - image.anchorY)};    // the anchor's y points up
    files.push_back({{image.file}, ArtPaintSheet({{128, 64}, {64, 64}, 2}, [&](ArtCanvas& canvas, u32 isHovered) {
        DrawShield(canvas, INK, centre, 17);
        DrawShield(canvas, isHovered ? GLOW : LIGHT, centre, 15);
        DrawShield(canvas, isHovered ? 0x4A78C0 : 0x305490, centre, 13);
        Star(canvas, LIGHT, centre, 4, 4, 10);
    })});
}

// Draws the walls and the roof of a house. `border` moves their corners outwards, and sharp corners move further.
void DrawHouse(ArtCanvas& canvas, u32 wall, u32 roof, f32 border) {
    canvas.Polygon(wall, {{7 - border, 13}, {23 + border, 13}, {23 + border, 22 + border}, {7 - border, 22 + border}});
    canvas.Polygon(roof, {{15, 4 - 1.5f * border}, {26 + 2 * border, 14 + border}, {4 - 2 * border, 14 + border}});
}

// Adds the icon of the town on the world map: a house.
void AddOutpostIcon(std::vector<ContentFile>& files) {
    constexpr u32 outpost = 12;
    const auto drawIcon = [](ArtCanvas& canvas, u32 isHighlighted) {
        DrawHouse(canvas, INK, INK, 2);
        if (isHighlighted)
            DrawHouse(canvas, WHITE, 0xE06848, 0);
        else
            DrawHouse(canvas, LIGHT, 0xB04830, 0);
        canvas.Line(WOOD, {15, 18}, {15, 20}, 4);      // the door
    };
    files.push_back({{LocationTagGetImage(outpost).file}, ArtPaintSheet({{64, 32}, {32, 32}, 2}, drawIcon)});
}

// Returns the files of several images.
std::vector<u32> GetTagFiles(std::initializer_list<u32> images) {
    std::vector<u32> files;
    for (u32 image : images)
        files.push_back(LocationTagGetImage(image).file);
    return files;
}

// Returns the ring that is the background of a mission's icon, and its highlighted version.
ArtFile PaintMissionRing(u32 color, u32 highlightColor) {
    return ArtPaintSheet({{256, 128}, {128, 128}, 2}, [&](ArtCanvas& canvas, u32 isHighlighted) {
        canvas.Disc(ArtRgb(0x4A2420, .35f), canvas.Middle(), 16);      // may be drawn over the stars
        canvas.Ring(INK, canvas.Middle(), 18.5f, 6);
        canvas.Ring(isHighlighted ? highlightColor : color, canvas.Middle(), 18, 3);
    });
}

// Returns the ring that is added to the icon of a mission until it is completed.
ArtFile PaintMissionGlow() {
    return ArtPaint(128, [](ArtCanvas& canvas) {
        std::ranges::fill(canvas.pixels, ArtColor(0));
        canvas.Ring(0x907030, canvas.Middle(), 23, 5);
    });
}

ArtFile PaintMissionStar(u32 color, f32 radius) {
    return ArtPaint(128, [&](ArtCanvas& canvas) { Star(canvas, color, canvas.Middle(), 4, radius / 2, radius); });
}

// Returns the four dots that mark the second degree of success on a mission's icon. The star for the first degree is
// drawn over them, but they are visible between its tips.
ArtFile PaintMissionDots() {
    return ArtPaint(128, [](ArtCanvas& canvas) {
        for (f32 turns : {.125f, .375f, .625f, .875f})
            canvas.Disc(GOLD, ArtPointOnCircle(canvas.Middle(), turns, 11.5f), 3);
    });
}

constexpr u32 HARD_COLOR = 0x9060A0, HARD_HIGHLIGHT = 0xE0B0F0;    // of places in hard mode

// Missions have a background, a glow until they are completed, and an icon for each of up to three degrees of success.
// There are versions for the first continent, the other continent and hard mode.
void AddMissionIcons(std::vector<ContentFile>& files) {
    struct MissionImages {
        u32 background, glow, success[3];
    };
    constexpr MissionImages first = {7, 8, {9, 10}};           // without the third degree
    constexpr MissionImages other = {16, 17, {18, 19, 20}};
    constexpr MissionImages hard = {50, 51, {52, 53, 54}};
    constexpr u32 hardComplete = 55;                           // the background for full success
    files.push_back({GetTagFiles({first.background, other.background}), PaintMissionRing(BRASS, LIGHT)});
    files.push_back({GetTagFiles({hard.background, hardComplete}), PaintMissionRing(HARD_COLOR, HARD_HIGHLIGHT)});
    files.push_back({GetTagFiles({first.glow, other.glow, hard.glow}), PaintMissionGlow()});
    files.push_back(
        {GetTagFiles({first.success[0], other.success[0], hard.success[0]}), PaintMissionStar(0xD8503C, 14)});
    files.push_back({GetTagFiles({other.success[2], hard.success[2]}), PaintMissionStar(0x60C0F0, 4)});
    files.push_back({GetTagFiles({first.success[1], other.success[1], hard.success[1]}), PaintMissionDots()});
}

// The drawings of all places that aren't missions, towns or arenas. Each is drawn twice: enlarged by `border` pixels on
// all sides in a dark colour, then without a border in its own colour. Positions are relative to the icon's centre.

// Draws an anchor. `border` widens all its lines by that many pixels on each side.
void DrawAnchor(ArtCanvas& canvas, const ArtColor& color, f32 border) {
    const f32 width = 2.4f + 2 * border / canvas.scale;
    canvas.Line(color, {0, -9}, {0, 13}, width);
    canvas.Line(color, {-6, -5}, {6, -5}, width);
    for (f32 side : {-1.f, 1.f})
        canvas.Path(color, {{0, 13}, {side * 7, 10}, {side * 11, 3}}, width);
    canvas.Ring(color, {0, -12}, 3, width);
}
void DrawLargeAnchor(ArtCanvas& canvas, const ArtColor& color, f32 border) {
    canvas.scale = 2;
    DrawAnchor(canvas, color, border);
}

// Draws two pillars and a beam, widened by `border` pixels on each side.
void DrawGate(ArtCanvas& canvas, const ArtColor& color, f32 border) {
    canvas.Line(color, {-9, -10}, {-10.8f, 14}, 7 + 2 * border);
    canvas.Line(color, {9, -10}, {10.8f, 14}, 7 + 2 * border);
    canvas.Line(color, {-13, -12}, {13, -14}, 6 + 2 * border);
}

// Draws a rock, enlarged by `border` pixels on each side. Without a border, it also has a dark entrance.
void DrawCave(ArtCanvas& canvas, const ArtColor& color, f32 border) {
    canvas.Polygon(color, {{-14 - 2 * border, 13 + border}, {-7 - border, -10 - border},
                           {4 + border, -15 - border}, {14 + 2 * border, 13 + border}});
    if (!border)
        canvas.Line(INK, {0, 3}, {0, 8}, 10);
}

// Draws three standing stones, widened by `border` pixels on each side. The middle one is the tallest.
void DrawLandmark(ArtCanvas& canvas, const ArtColor& color, f32 border) {
    const f32 width = 6 + 2 * border;
    canvas.Line(color, {-10, -3}, {-10, 11}, width);
    canvas.Line(color, {0, -8}, {0, 11}, width);
    canvas.Line(color, {10, -3}, {10, 11}, width);
}

// Draws two crossed swords in the upper half. The name of the area is below them.
void DrawCrossedBlades(ArtCanvas& canvas, const ArtColor& color, f32 border) {
    const f32 width = 3 + 2 * border;
    for (f32 side : {-1.f, 1.f}) {
        canvas.Line(color, {-12 * side, -24}, {10 * side, -2}, width);     // the blade
        canvas.Line(color, {12 * side, -8}, {4 * side, 0}, width);         // the guard
    }
}

// Draws two houses side by side, enlarged by `border` pixels on each side.
void DrawVillage(ArtCanvas& canvas, const ArtColor& color, f32 border) {
    for (f32 middle : {-10.f, 10.f}) {
        const f32 left = middle - 9 - border, right = middle + 9 + border, bottom = 12 + border;
        canvas.Polygon(color, {{left, bottom}, {left, 0}, {middle, -10 - border}, {right, 0}, {right, bottom}});
    }
}

// Draws a wall with three towers, all widened by `border` pixels on each side.
void DrawFort(ArtCanvas& canvas, const ArtColor& color, f32 border) {
    canvas.Line(color, {-20, 10}, {20, 10}, 20 + 2 * border);
    for (f32 x : {-20.f, 0.f, 20.f})
        canvas.Line(color, {x, -14}, {x, 10}, 11 + 2 * border);
}

// Draws the disc of a guild. The client tints it in the colour of the guild's side and draws the guild's emblem on it.
void DrawGuildDisc(ArtCanvas& canvas, const ArtColor& color, f32 border) {
    canvas.Disc(border ? color : 0xC04030, {}, 13 + border);
}

using PlacePainter = void(ArtCanvas& canvas, const ArtColor& color, f32 border);

// Adds the icon of a place in two cells, a normal and a highlighted one. The highlighted one is for icons under the
// mouse pointer, and for caves and landmarks that are completed.
void AddPlaceIcon(std::vector<ContentFile>& files, u32 image, PlacePainter* paint, u32 color = 0xB0A088,
                  u32 highlightColor = 0xF4E8C8) {
    const TagImage tag = LocationTagGetImage(image);
    const auto paintCell = [&](ArtCanvas& canvas, u32 isHighlighted) {
        canvas.origin = canvas.Middle();
        paint(canvas, INK, 2);
        paint(canvas, isHighlighted ? highlightColor : color, 0);
    };
    files.push_back({{tag.file}, ArtPaintSheet({tag.texture, tag.cell, 2}, paintCell)});
}

// Adds the icons of places that are neither missions, towns nor arenas.
void AddPlaceIcons(std::vector<ContentFile>& files) {
    enum : u32 {
        PORT = 3,
        FAR_PORT = 4,
        VILLAGE = 22,
        FORT = 23,
        GATE = 45,
        CAVE = 47,
        LANDMARK = 48,
        AREA_TO_CLEAR = 49,
        HARD_CAVE = 56,
        HARD_LANDMARK = 57,
    };
    AddPlaceIcon(files, PORT, DrawLargeAnchor);
    AddPlaceIcon(files, FAR_PORT, DrawAnchor);
    AddPlaceIcon(files, GATE, DrawGate);
    AddPlaceIcon(files, CAVE, DrawCave);
    AddPlaceIcon(files, LANDMARK, DrawLandmark);
    AddPlaceIcon(files, HARD_CAVE, DrawCave, HARD_COLOR, HARD_HIGHLIGHT);
    AddPlaceIcon(files, HARD_LANDMARK, DrawLandmark, HARD_COLOR, HARD_HIGHLIGHT);
    // The colours are swapped, because the second cell is for areas that aren't cleared yet.
    AddPlaceIcon(files, AREA_TO_CLEAR, DrawCrossedBlades, HARD_HIGHLIGHT, HARD_COLOR);
    AddPlaceIcon(files, VILLAGE, DrawVillage);
    AddPlaceIcon(files, FORT, DrawFort);
    AddPlaceIcon(files, TAG_GUILD_IMAGE, DrawGuildDisc);
}

// Adds the pins that replace icons when the map is zoomed out. There are five each for missions, towns and arenas, and
// one for guild halls.
void AddPins(std::vector<ContentFile>& files) {
    constexpr u32 pins = 1, pinsPerColor = 5;
    constexpr ArtPoint head = {16, 12};
    const auto drawPin = [&](ArtCanvas& canvas, u32 cell) {
        canvas.Line(INK, {16, 30}, {16, 14}, 2.5f);
        canvas.Disc(INK, head, 7);
        canvas.Disc(FLAG_COLORS[cell / pinsPerColor], head, 5.4f);
    };
    files.push_back({{LocationTagGetImage(pins).file}, ArtPaintSheet({{128, 128}, {32, 32}, 16}, drawPin)});
}

ArtColor Grey(f32 value) { return {value, value, value, 1}; }

// Eases `t` from 0 to 1: the result changes slowly at both ends.
f32 Ease(f32 t) { return t * t * (3 - 2 * t); }

// Returns the opacity of the clouds. Only the highest parts of the noise are clouds.
f32 GetCloudOpacity(f32 u, f32 v) {
    constexpr u32 size = 6;                       // of the image, in hills of the noise
    constexpr f32 lowestCloud = .55f;
    return std::clamp((ArtNoise(u * size, v * size, 4, size) - lowestCloud) * 4, 0.f, 1.f);
}

// Adds the clouds of the world map, and the images for unexplored areas.
void AddWeather(std::vector<ContentFile>& files) {
    files.push_back({{MAP_FILE_CLOUDS, MAP_FILE_HIGH_CLOUDS}, ArtCompute(128, 128, [](f32 u, f32 v) {
        return ArtRgb(WHITE, .35f * GetCloudOpacity(u, v));
    }).ToTga()});
    files.push_back({{MAP_FILE_CLOUD_SHADOWS}, ArtCompute(128, 128, [](f32 u, f32 v) {
        return Grey(.12f * GetCloudOpacity(u, v));
    }).ToTga()});
    files.push_back({{MAP_FILE_GRAIN}, ArtCompute(128, 128, [](f32 u, f32 v) {
        return Grey(.1f * ArtNoise(u * 64, v * 64, 1, 64));
    }).ToTga()});
    files.push_back({{MAP_FILE_EXPLORED_RAMP}, ArtCompute(64, 64, [](f32 u, f32 v) {
        const f32 progress = std::clamp((u + v) * .75f - .25f, 0.f, 1.f);      // along the diagonal
        return ArtRgb(WHITE, Ease(progress));
    }).ToTga()});
}

// Returns a random height from 0 to 1 for a point of a grid. It's always the same for the same arguments.
f32 HashToHeight(u32 column, u32 row, u32 octave) {
    u32 hash = column * 0x9E3779B1 ^ row * 0x85EBCA77 ^ octave * 0xC2B2AE3D;
    hash = (hash ^ hash >> 15) * 0x2C1B3C6D;
    return f32((hash ^ hash >> 13) & 0xFFFF) / 0xFFFF;
}

// Returns the height at a position between the points of a grid with random heights. The grid repeats after `period`
// points.
f32 GetHillHeight(f32 x, f32 y, u32 octave, u32 period) {
    const u32 column = u32(x), row = u32(y);
    const f32 weightX = Ease(x - f32(column)), weightY = Ease(y - f32(row));
    const u32 left = column % period, right = (column + 1) % period;
    const u32 top = row % period, bottom = (row + 1) % period;
    const f32 above = HashToHeight(left, top, octave) * (1 - weightX) + HashToHeight(right, top, octave) * weightX;
    const f32 below =
        HashToHeight(left, bottom, octave) * (1 - weightX) + HashToHeight(right, bottom, octave) * weightX;
    return above + (below - above) * weightY;
}

}  // namespace

f32 ArtNoise(f32 x, f32 y, u32 octaves, u32 period) {
    f32 sum = 0, totalWeight = 0, weight = 1;
    for (u32 octave = 0; octave < octaves; ++octave) {
        sum += weight * GetHillHeight(x, y, octave, period);
        totalWeight += weight;
        // The hills of the next octave are half as large and half as high.
        x *= 2;
        y *= 2;
        period *= 2;
        weight /= 2;
    }
    return sum / totalWeight;
}

void ContentAddMapArt(std::vector<ContentFile>& files) {
    AddCompass(files);
    AddIcons(files);
    AddCursors(files);
    AddArenaIcon(files);
    AddOutpostIcon(files);
    AddMissionIcons(files);
    AddPlaceIcons(files);
    AddPins(files);
    AddWeather(files);
}
