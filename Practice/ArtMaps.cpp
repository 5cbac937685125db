#include "Practice/ArtMaps.h"
#include "Practice/ArtIcons.h"
#include "Ui/Game/Map/GmMapArt.h"
#include "Ui/Game/Map/GmMapTagRules.h"

namespace {

using namespace Icons;

constexpr u32 FLAG_COLORS[] = {0x6CC04A, 0xD8503C, 0x4C8CE0, 0xE0C040};
void DrawFlag(ArtCanvas& canvas, u32 color, ArtPoint foot, f32 size) {
    const ArtPoint top = {foot.x, foot.y - size};
    for (const auto& [layerColor, border] : {std::pair{INK, 1.2f}, {color, 0.f}})
        canvas.Polygon(ArtRgb(layerColor), {{top.x - border, top.y - 1.5f * border},
                                            {top.x + size * .8f + 2 * border, top.y + size * .3f},
                                            {top.x - border, top.y + size * .6f + 1.5f * border}});
    canvas.Line(ArtRgb(INK), foot, top, 3);
    canvas.Line(ArtRgb(LIGHT), foot, top, 1.4f);
}

enum CompassButtonState : u32 { NORMAL, HOVERED, PLACED, PLACED_HOVERED, PLACING, UNAVAILABLE };
void DrawButtonFace(ArtCanvas& canvas, u32 state, ArtPoint centre) {
    constexpr u32 faces[] = {WOOD, 0x6B4F33, 0x38502C, 0x4E7038, 0xB4946A, 0x241A14};
    Disc(canvas, ArtRgb(state == UNAVAILABLE ? WOOD : EDGE), centre, 13);
    Disc(canvas, ArtRgb(faces[state]), centre, 11.5f);
}

constexpr u32 UNAVAILABLE_SYMBOL = 0x554C42;      // the colour of a flag or cross that can't be clicked
void DrawFlagButton(ArtCanvas& canvas, u32 flag, u32 state) {
    constexpr ArtPoint centres[] = {{33, 34}, {32, 42}, {32, 41}, {31, 30}};    // where the ring crosses the cells
    const ArtPoint centre = centres[flag];
    DrawButtonFace(canvas, state, centre);
    const u32 color = state == UNAVAILABLE ? UNAVAILABLE_SYMBOL : FLAG_COLORS[flag];
    DrawFlag(canvas, color, {centre.x - 4, centre.y + 7}, 14);
}

// Draws the button that removes the flags, with a cross.
void DrawClearButton(ArtCanvas& canvas, u32 state) {
    constexpr ArtPoint centre = {44, 29};
    DrawButtonFace(canvas, state, centre);
    const ArtColor color = ArtRgb(state == UNAVAILABLE ? UNAVAILABLE_SYMBOL : LIGHT);
    canvas.Line(color, {centre.x - 5, centre.y + 5}, {centre.x + 5, centre.y - 5}, 2.4f);
    canvas.Line(color, {centre.x - 5, centre.y - 5}, {centre.x + 5, centre.y + 5}, 2.4f);
}

// Draws a cell of the sheet. The first rows have the buttons of the four flags, each row in another state. The next row
// has the button that removes the flags, in three states.
void DrawCompassButton(ArtCanvas& canvas, u32 cell, ArtPoint) {
    constexpr u32 clearRow = UNAVAILABLE + 1, clearStates[] = {NORMAL, HOVERED, UNAVAILABLE};
    const u32 row = cell / 4, column = cell % 4;
    if (row < clearRow)
        DrawFlagButton(canvas, column, row);
    else if (row == clearRow && column < std::size(clearStates))
        DrawClearButton(canvas, clearStates[column]);
}

// The compass's image is 256 wide here, and its disc has a radius of 104.
void AddCompass(std::vector<ContentFile>& files) {
    files.push_back({{COMPASS_FILE_FACE}, PaintSingle(256, [](ArtCanvas& canvas, ArtPoint middle) {
        Ring(canvas, ArtRgb(INK, .9f), middle, 112, 22);
        Ring(canvas, ArtRgb(EDGE), middle, 112, 18);
        Ring(canvas, ArtRgb(WOOD), middle, 112, 14);
    })});
    files.push_back({{COMPASS_FILE_GLASS}, PaintPixels(64, 64, [](f32 u, f32 v) {
        const f32 distance = DistanceFromMiddle(u, v) / .8125f;
        return ArtRgb(INK, distance > 1 ? 0 : .35f * std::pow(distance, 6.f));
    })});
    // The marks for the eight directions lighten and darken what is below them.
    ArtCanvas rose(256, 256);
    const ArtPoint centre = {128, 128};
    for (u32 i = 1; i < 8; ++i)
        rose.Line(ArtRgb(LIGHT), PointOnCircle(centre, f32(i) / 8, i % 2 ? 112 : 108),
                  PointOnCircle(centre, f32(i) / 8, i % 2 ? 112 : 116), 3);
    Disc(rose, ArtRgb(INK), {128, 16}, 14);
    Disc(rose, ArtRgb(0xA03828), {128, 16}, 12);
    const ArtPoint letter[] = {{123, 22}, {123, 10}, {133, 22}, {133, 10}};
    for (u32 i = 0; i < 3; ++i)
        rose.Line(ArtRgb(0xFFF2CF), letter[i], letter[i + 1], 2.6f);
    files.push_back({{COMPASS_FILE_ROSE}, rose.ToGlow().WithBrightnessInAlpha().ToTga()});
    files.push_back({{COMPASS_FILE_BUTTON_RING}, PaintSingle(256, [](ArtCanvas& canvas, ArtPoint middle) {
        for (const auto& [color, width] : {std::pair{INK, 34.f}, {EDGE, 31.f}, {0x241A14u, 28.f}})
            canvas.Fill(ArtRgb(color), [&](f32 x, f32 y) {
                const f32 turns = std::clamp(std::atan2(x - middle.x, y - middle.y) / TURN, -.065f, .08f);
                const ArtPoint nearest = PointOnCircle(middle, .5f - turns, 108);
                return std::hypot(x - nearest.x, y - nearest.y) - width / 2;
            });
    })});
    files.push_back({{COMPASS_FILE_BUTTONS}, PaintSheet(4, 8, 64, DrawCompassButton)});
    files.push_back({{MAP_FILE_PING_RING}, PaintPixels(64, 64, [](f32 u, f32 v) {
        return ArtRgb(WHITE, std::max(1 - std::abs(DistanceFromMiddle(u, v) - .88f) / .08f, 0.f));
    })});
    files.push_back({{MAP_FILE_PING, MAP_FILE_MARKER_GLOW}, PaintPixels(32, 32, [](f32 u, f32 v) {
        return ArtRgb(WHITE, std::clamp(1.6f * (1 - DistanceFromMiddle(u, v)), 0.f, 1.f));
    })});
    files.push_back({{MAP_FILE_BURST}, PaintPixels(64, 64, [](f32 u, f32 v) {
        const f32 ray = std::pow(std::abs(std::cos(3 * std::atan2(u - .5f, v - .5f))), 8.f);
        return ArtRgb(WHITE, std::clamp(1 - DistanceFromMiddle(u, v) / (.3f + .65f * ray), 0.f, 1.f));
    })});
    for (u32 flag = 0; flag < 4; ++flag)
        files.push_back({{COMPASS_CURSOR_FLAG + 2 * flag}, PaintSingle(32, [&](ArtCanvas& canvas, ArtPoint) {
            canvas.Polygon(ArtRgb(LIGHT), {{0, 0}, {10, 3}, {3, 10}});
            DrawFlag(canvas, FLAG_COLORS[flag], {12, 29}, 18);
        })});
}

void AddIcons(std::vector<ContentFile>& files) {
    files.push_back({{MAP_FILE_DOTS}, PaintSheet(2, 2, 16, [](ArtCanvas& canvas, u32 cell, ArtPoint middle) {
        if (cell == 1)
            return Arrow(canvas, WHITE, {8, 9}, 0, 5);
        Disc(canvas, ArtRgb(INK), middle, 7);
        Disc(canvas, ArtRgb(WHITE), middle, 5.4f);
    })});
    files.push_back({{MAP_FILE_TARGET_RINGS}, PaintSheet(2, 2, 16, [](ArtCanvas& canvas, u32, ArtPoint middle) {
        Ring(canvas, ArtRgb(WHITE), middle, 6.4f, 1.8f);
    })});
    files.push_back({{MAP_FILE_QUEST}, PaintSheet(2, 1, 32, [](ArtCanvas& canvas, u32 cell, ArtPoint middle) {
        if (cell == 1)
            return Arrow(canvas, 0x60F060, middle, .25f, 12);
        Star(canvas, ArtRgb(INK), middle, 6, 9, 16);
        Star(canvas, ArtRgb(0x60F060), middle, 6, 6.5f, 13);
    })});
    files.push_back({{MAP_FILE_FLAGS}, PaintSheet(4, 2, 32, [](ArtCanvas& canvas, u32 cell, ArtPoint middle) {
        if (cell >= 4)
            Ring(canvas, ArtRgb(0xFFF2CF), middle, 6, 2);
        DrawFlag(canvas, FLAG_COLORS[cell % 4], middle, 14);
    })});
    for (const auto& [file, color] : {std::pair{MAP_FILE_PLAYER, 0xFFE070u}, {MAP_FILE_OBSERVER, 0x90C8FFu}})
        files.push_back(
            {{file}, PaintSingle(32, [&](ArtCanvas& canvas, ArtPoint middle) { Arrow(canvas, color, middle, 0, 8); })});
    files.push_back({{MAP_FILE_FOOTPRINT}, PaintSingle(8, [](ArtCanvas& canvas, ArtPoint middle) {
        Disc(canvas, ArtRgb(0xB02818), middle, 1.6f);
    })});
    files.push_back({{ART_MARKER_WELL}, PaintSingle(32, [](ArtCanvas& canvas, ArtPoint middle) {
        Disc(canvas, ArtRgb(INK), middle, 8);
        Disc(canvas, ArtRgb(0xB8B0A0), middle, 6.5f);
        Disc(canvas, ArtRgb(0x3C78B0), middle, 4);
    })});
    files.push_back({{MAP_FILE_TABARD_FRAME}, ArtDrawBox(32, 32, ArtBox::Edge)});
    // The frontier between the two factions. Each faction's colour is a band along the border, on the land of the other
    // one.
    for (const auto& [file, color] : {std::pair{MAP_FILE_FRONTIER_0, 0xE05040u}, {MAP_FILE_FRONTIER_1, 0x4070E0u}})
        files.push_back(
            {{file}, PaintPixels(16, 16, [&](f32, f32 v) { return ArtRgb(color, std::min(8 * v, 1 - v) * .7f); })});

    files.push_back({{MAP_CURSOR_TRAVEL}, ArtDrawPointer(32, 0x9CE080)});
    files.push_back({{MAP_CURSOR_DRAG}, PaintSingle(32, [](ArtCanvas& canvas, ArtPoint) {
        Star(canvas, ArtRgb(INK), {6, 6}, 4, 4, 8);          // around the hot spot
        Star(canvas, ArtRgb(LIGHT), {6, 6}, 4, 2.5f, 6);
    })});
    for (u32 file : {MAP_CURSOR_ZOOM_IN, MAP_CURSOR_ZOOM_OUT})
        files.push_back({{file}, PaintSingle(32, [&](ArtCanvas& canvas, ArtPoint) {
            for (const auto& [color, width] : {std::pair{INK, 4.5f}, {LIGHT, 2.f}}) {
                Ring(canvas, ArtRgb(color), {11, 11}, 8, width);
                canvas.Line(ArtRgb(color), {17.5f, 17.5f}, {26, 26}, width + 1);
                canvas.Line(ArtRgb(color), {8, 11}, {14, 11}, width - .5f);
                if (file == MAP_CURSOR_ZOOM_IN)
                    canvas.Line(ArtRgb(color), {11, 8}, {11, 14}, width - .5f);
            }
        })});
}

// Adds the world map's icons of the practice ground, a shield, and of the town, a house.
void AddArenaAndOutpostIcons(std::vector<ContentFile>& files) {
    constexpr u32 arena = 11, outpost = 12;
    const TagImage shield = LocationTagGetImage(arena);
    files.push_back({{shield.file}, PaintSheet(2, 1, 64, [&](ArtCanvas& canvas, u32 isHovered, ArtPoint) {
        const ArtPoint centre = {f32(shield.anchorX), f32(shield.cell.height - shield.anchorY)};
        const u32 colors[] = {INK, isHovered ? 0xFFF2CF : LIGHT, isHovered ? 0x4A78C0u : 0x305490u};
        for (u32 i = 0; i < std::size(colors); ++i) {
            const f32 r = 17 - 2 * f32(i);
            canvas.Polygon(ArtRgb(colors[i]),
                           {{centre.x - r, centre.y - r}, {centre.x + r, centre.y - r},
                            {centre.x + r, centre.y + r / 2}, {centre.x, centre.y + r * 1.3f},
                            {centre.x - r, centre.y + r / 2}});
        }
        Star(canvas, ArtRgb(LIGHT), centre, 4, 4, 10);
    })});
    const auto paintHouse = [](ArtCanvas& canvas, u32 isHighlighted, ArtPoint) {
        for (f32 border : {2.f, 0.f}) {
            const u32 wall = isHighlighted ? WHITE : LIGHT, roof = isHighlighted ? 0xE06848 : 0xB04830;
            canvas.Polygon(ArtRgb(border ? INK : wall), {{7 - border, 13}, {23 + border, 13},
                                                         {23 + border, 25 + border}, {7 - border, 25 + border}});
            canvas.Polygon(ArtRgb(border ? INK : roof),
                           {{15, 4 - 1.5f * border}, {26 + 2 * border, 14 + border}, {4 - 2 * border, 14 + border}});
        }
        canvas.Line(ArtRgb(WOOD), {15, 20}, {15, 23}, 4);
    };
    files.push_back({{LocationTagGetImage(outpost).file}, PaintSheet(2, 1, 32, paintHouse)});
}

// Missions have a background, a glow until they are completed, and an icon for each degree of success. There are
// versions for the first continent, for the other one and for the hard mode.
void AddMissionIcons(std::vector<ContentFile>& files) {
    const auto getFiles = [](std::initializer_list<u32> images) {
        std::vector<u32> ids;
        for (u32 image : images)
            ids.push_back(LocationTagGetImage(image).file);
        return ids;
    };
    for (const auto& [ids, color, highlightColor] :
         {std::tuple(getFiles({7, 16}), 0xB4946Au, 0xE8D3A6u), {getFiles({50, 55}), 0x9060A0u, 0xE0B0F0u}})
        files.push_back({ids, PaintSheet(2, 1, 128, [&](ArtCanvas& canvas, u32 isHighlighted, ArtPoint centre) {
            Disc(canvas, ArtRgb(0x4A2420, .35f), centre, 16);       // may be drawn over the stars
            Ring(canvas, ArtRgb(INK), centre, 18.5f, 6);
            Ring(canvas, ArtRgb(isHighlighted ? highlightColor : color), centre, 18, 3);
        })});
    files.push_back({getFiles({8, 17, 51}), PaintSingle(128, [](ArtCanvas& canvas, ArtPoint centre) {
        canvas.Fill(ArtRgb(0), [](f32, f32) { return -1.f; });
        Ring(canvas, ArtRgb(0x907030), centre, 23, 5);
    })});
    for (const auto& [ids, color, size] :
         {std::tuple(getFiles({9, 18, 52}), 0xD8503Cu, 14.f), {getFiles({20, 54}), 0x60C0F0u, 4.f}})
        files.push_back({ids, PaintSingle(128, [&](ArtCanvas& canvas, ArtPoint centre) {
            Star(canvas, ArtRgb(color), centre, 4, size / 2, size);
        })});
    files.push_back({getFiles({10, 19, 53}), PaintSingle(128, [](ArtCanvas& canvas, ArtPoint centre) {
        for (f32 turns : {.125f, .375f, .625f, .875f})          // between the tips of a star that covers it
            Disc(canvas, ArtRgb(0xF4DFA8), PointOnCircle(centre, turns, 11.5f), 3);
    })});
}

// Adds the icons of all other places. The second cell of each is highlighted: for icons under the mouse pointer, and
// for caves and landmarks that are completed.
void AddPlaceIcons(std::vector<ContentFile>& files) {
    const auto addIcon = [&](u32 image, auto paint, u32 color = 0xB0A088, u32 highlightColor = 0xF4E8C8) {
        const TagImage tag = LocationTagGetImage(image);
        const auto paintCell = [&](ArtCanvas& canvas, u32 isHighlighted, ArtPoint centre) {
            paint(canvas, ArtRgb(INK), 2, centre);
            paint(canvas, ArtRgb(isHighlighted ? highlightColor : color), 0, centre);
        };
        files.push_back({{tag.file}, PaintCells(tag.texture, tag.cell, 2, paintCell)});
    };
    enum : u32 {
        PORT = 3, FAR_PORT, GUILD = TAG_GUILD_IMAGE, VILLAGE = 22, FORT, GATE = 45, CAVE = 47, LANDMARK, OPEN_COUNTRY,
        HARD_CAVE = 56, HARD_LANDMARK,
    };
    constexpr u32 hard = 0x9060A0, hardHighlight = 0xE0B0F0;
    for (const auto& [image, scale] : {std::pair{PORT, 2.f}, {FAR_PORT, 1.f}})
        addIcon(image, [&](ArtCanvas& canvas, const ArtColor& color, f32 border, ArtPoint centre) {    // an anchor
            const f32 width = 2.4f * scale + 2 * border;
            const auto line = [&](f32 x0, f32 y0, f32 x1, f32 y1) {
                canvas.Line(color, {centre.x + x0 * scale, centre.y + y0 * scale},
                            {centre.x + x1 * scale, centre.y + y1 * scale}, width);
            };
            line(0, -9, 0, 13);
            line(-6, -5, 6, -5);
            for (f32 side : {-1.f, 1.f}) {
                line(0, 13, side * 7, 10);
                line(side * 7, 10, side * 11, 3);
            }
            Ring(canvas, color, {centre.x, centre.y - 12 * scale}, 3 * scale, width);
        });
    addIcon(GATE, [](ArtCanvas& canvas, const ArtColor& color, f32 border, ArtPoint centre) {
        for (f32 side : {-9.f, 9.f})
            canvas.Line(color, {centre.x + side, centre.y - 10}, {centre.x + side * 1.2f, centre.y + 14},
                        7 + 2 * border);
        canvas.Line(color, {centre.x - 13, centre.y - 12}, {centre.x + 13, centre.y - 14}, 6 + 2 * border);
    });
    const auto drawCave = [](ArtCanvas& canvas, const ArtColor& color, f32 border, ArtPoint centre) {
        canvas.Polygon(color, {{centre.x - 14 - 2 * border, centre.y + 13 + border},
                               {centre.x - 7 - border, centre.y - 10 - border},
                               {centre.x + 4 + border, centre.y - 15 - border},
                               {centre.x + 14 + 2 * border, centre.y + 13 + border}});
        if (!border)
            canvas.Line(ArtRgb(INK), {centre.x, centre.y + 3}, {centre.x, centre.y + 8}, 10);
    };
    const auto drawLandmark = [](ArtCanvas& canvas, const ArtColor& color, f32 border, ArtPoint centre) {
        for (f32 side : {-10.f, 0.f, 10.f})
            canvas.Line(color, {centre.x + side, centre.y - 8 + std::abs(side) / 2}, {centre.x + side, centre.y + 11},
                        6 + 2 * border);
    };
    addIcon(CAVE, drawCave);
    addIcon(LANDMARK, drawLandmark);
    addIcon(HARD_CAVE, drawCave, hard, hardHighlight);
    addIcon(HARD_LANDMARK, drawLandmark, hard, hardHighlight);
    const auto drawCrossedBlades = [](ArtCanvas& canvas, const ArtColor& color, f32 border, ArtPoint centre) {
        centre.y -= 12;                             // the name is in the lower half
        for (f32 side : {-1.f, 1.f}) {
            canvas.Line(color, {centre.x - 12 * side, centre.y - 12}, {centre.x + 10 * side, centre.y + 10},
                        3 + 2 * border);
            canvas.Line(color, {centre.x + 12 * side, centre.y + 4}, {centre.x + 4 * side, centre.y + 12},
                        3 + 2 * border);
        }
    };
    addIcon(OPEN_COUNTRY, drawCrossedBlades, hardHighlight, hard);
    addIcon(VILLAGE, [](ArtCanvas& canvas, const ArtColor& color, f32 border, ArtPoint centre) {
        for (f32 side : {-10.f, 10.f})
            canvas.Polygon(color, {{centre.x + side - 9 - border, centre.y + 12 + border},
                                   {centre.x + side - 9 - border, centre.y},
                                   {centre.x + side, centre.y - 10 - border},
                                   {centre.x + side + 9 + border, centre.y},
                                   {centre.x + side + 9 + border, centre.y + 12 + border}});
    });
    addIcon(FORT, [](ArtCanvas& canvas, const ArtColor& color, f32 border, ArtPoint centre) {
        canvas.Line(color, {centre.x - 20, centre.y + 10}, {centre.x + 20, centre.y + 10}, 20 + 2 * border);
        for (f32 side : {-20.f, 0.f, 20.f})
            canvas.Line(color, {centre.x + side, centre.y - 14}, {centre.x + side, centre.y + 10}, 11 + 2 * border);
    });
    // The guild's icon takes the colour of its side, and has the guild's emblem drawn on it.
    addIcon(GUILD, [](ArtCanvas& canvas, const ArtColor& color, f32 border, ArtPoint centre) {
        Disc(canvas, border ? color : ArtRgb(0xC04030), centre, 13 + border);
    });
}

// Adds the pins that replace icons when the map is zoomed out.
void AddPins(std::vector<ContentFile>& files) {
    constexpr u32 pins = 1;
    files.push_back({{LocationTagGetImage(pins).file}, PaintSheet(4, 4, 32, [](ArtCanvas& canvas, u32 cell, ArtPoint) {
        canvas.Line(ArtRgb(INK), {16, 30}, {16, 14}, 2.5f);
        Disc(canvas, ArtRgb(INK), {16, 12}, 7);
        Disc(canvas, ArtRgb(FLAG_COLORS[cell / 5]), {16, 12}, 5.4f);
    })});
}

void AddWeather(std::vector<ContentFile>& files) {
    auto grey = [](f32 value) { return ArtColor{value, value, value, 1}; };
    auto getOpacity = [](f32 u, f32 v) { return std::clamp((ArtNoise(u * 6, v * 6, 4, 6) - .55f) * 4, 0.f, 1.f); };
    files.push_back({{MAP_FILE_CLOUDS, MAP_FILE_HIGH_CLOUDS}, PaintPixels(128, 128, [&](f32 u, f32 v) {
        return ArtRgb(WHITE, .35f * getOpacity(u, v));
    })});
    files.push_back(
        {{MAP_FILE_CLOUD_SHADOWS}, PaintPixels(128, 128, [&](f32 u, f32 v) { return grey(.12f * getOpacity(u, v)); })});
    files.push_back({{MAP_FILE_GRAIN}, PaintPixels(128, 128, [&](f32 u, f32 v) {
        return grey(.1f * ArtNoise(u * 64, v * 64, 1, 64));
    })});
    files.push_back({{MAP_FILE_EXPLORED_RAMP}, PaintPixels(64, 64, [](f32 u, f32 v) {
        const f32 opacity = std::clamp((u + v) * .75f - .25f, 0.f, 1.f);
        return ArtRgb(WHITE, opacity * opacity * (3 - 2 * opacity));
    })});
    files.push_back({{MAP_FILE_BEYOND}, PaintPixels(64, 64, [](f32 u, f32 v) {
        const f32 light = .7f + .6f * ArtNoise(u * 16, v * 16, 2, 16);
        return ArtColor{.24f * light, .38f * light, .175f * light, 1};
    })});
}

}  // namespace

f32 ArtNoise(f32 x, f32 y, u32 octaves, u32 period) {
    f32 sum = 0, totalWeight = 0, weight = 1;
    for (u32 octave = 0; octave < octaves; ++octave, x *= 2, y *= 2, period *= 2, weight /= 2) {
        auto getCornerHeight = [&](u32 column, u32 row) {
            u32 hash = column % period * 0x9E3779B1 ^ row % period * 0x85EBCA77 ^ octave * 0xC2B2AE3D;
            hash = (hash ^ hash >> 15) * 0x2C1B3C6D;
            return f32((hash ^ hash >> 13) & 0xFFFF) / 0xFFFF;
        };
        auto ease = [](f32 t) { return t * t * (3 - 2 * t); };
        const u32 column = u32(x), row = u32(y);
        const f32 weightX = ease(x - f32(column)), weightY = ease(y - f32(row));
        const f32 above = getCornerHeight(column, row) * (1 - weightX) + getCornerHeight(column + 1, row) * weightX;
        const f32 below =
            getCornerHeight(column, row + 1) * (1 - weightX) + getCornerHeight(column + 1, row + 1) * weightX;
        sum += weight * (above + (below - above) * weightY);
        totalWeight += weight;
    }
    return sum / totalWeight;
}

void ContentAddMapArt(std::vector<ContentFile>& files) {
    AddCompass(files);
    AddIcons(files);
    AddArenaAndOutpostIcons(files);
    AddMissionIcons(files);
    AddPlaceIcons(files);
    AddPins(files);
    AddWeather(files);
}
