#include "Practice/ArtMaps.h"
#include "Practice/ArtSigns.h"
#include "Ui/Game/Map/GmMapArt.h"
#include "Ui/Game/Map/GmMapTagRules.h"

namespace {

using namespace Signs;

constexpr u32 FLAG_COLORS[] = {0x6CC04A, 0xD8503C, 0x4C8CE0, 0xE0C040};
void Flag(ArtCanvas& canvas, u32 color, ArtPoint foot, f32 size) {
    const ArtPoint top = {foot.x, foot.y - size};
    for (const auto& [paint, grow] : {std::pair{INK, 1.2f}, {color, 0.f}})
        canvas.Polygon(ArtRgb(paint), {{top.x - grow, top.y - 1.5f * grow},
                                       {top.x + size * .8f + 2 * grow, top.y + size * .3f},
                                       {top.x - grow, top.y + size * .6f + 1.5f * grow}});
    canvas.Line(ArtRgb(INK), foot, top, 3);
    canvas.Line(ArtRgb(LIGHT), foot, top, 1.4f);
}

// The compass's square is 256 wide here, and its disc has a radius of 104.
void AddCompass(std::vector<ContentFile>& files) {
    files.push_back({{COMPASS_FILE_FACE}, Single(256, [](ArtCanvas& canvas, ArtPoint middle) {
        Ring(canvas, ArtRgb(INK, .9f), middle, 112, 22);
        Ring(canvas, ArtRgb(EDGE), middle, 112, 18);
        Ring(canvas, ArtRgb(WOOD), middle, 112, 14);
    })});
    files.push_back({{COMPASS_FILE_GLASS}, Paint(64, 64, [](f32 u, f32 v) {
        const f32 out = Radius(u, v) / .8125f;
        return ArtRgb(INK, out > 1 ? 0 : .35f * std::pow(out, 6.f));
    })});
    // It lightens and darkens what is below.
    ArtCanvas rose(256, 256);
    const ArtPoint centre = {128, 128};
    for (u32 i = 1; i < 8; ++i)
        rose.Line(ArtRgb(LIGHT), Around(centre, f32(i) / 8, i % 2 ? 112 : 108),
                    Around(centre, f32(i) / 8, i % 2 ? 112 : 116), 3);
    Disc(rose, ArtRgb(INK), {128, 16}, 14);
    Disc(rose, ArtRgb(0xA03828), {128, 16}, 12);
    const ArtPoint letter[] = {{123, 22}, {123, 10}, {133, 22}, {133, 10}};
    for (u32 i = 0; i < 3; ++i)
        rose.Line(ArtRgb(0xFFF2CF), letter[i], letter[i + 1], 2.6f);
    files.push_back({{COMPASS_FILE_ROSE}, rose.ToGlow().WithBrightnessInAlpha().ToTga()});
    files.push_back({{COMPASS_FILE_BUTTON_RING}, Single(256, [](ArtCanvas& canvas, ArtPoint middle) {
        for (const auto& [color, width] : {std::pair{INK, 34.f}, {EDGE, 31.f}, {0x241A14u, 28.f}})
            canvas.Fill(ArtRgb(color), [&](f32 x, f32 y) {
                const f32 turns = std::clamp(std::atan2(x - middle.x, y - middle.y) / TURN, -.065f, .08f);
                const ArtPoint nearest = Around(middle, .5f - turns, 108);
                return std::hypot(x - nearest.x, y - nearest.y) - width / 2;
            });
    })});
    // Each button sits where the ring passes through its cell.
    files.push_back({{COMPASS_FILE_BUTTONS}, Sheet(4, 8, 64, [](ArtCanvas& canvas, u32 cell, ArtPoint) {
        constexpr u32 faces[] = {WOOD, 0x6B4F33, 0x38502C, 0x4E7038, 0xB4946A, 0x241A14};
        constexpr ArtPoint places[] = {{33, 34}, {32, 42}, {32, 41}, {31, 30}, {44, 29}};
        const u32 row = cell / 4, column = cell % 4;
        if (cell > 26)
            return;
        const ArtPoint at = places[row == 6 ? 4 : column];
        const bool isOff = row == 5 || cell == 26;
        Disc(canvas, ArtRgb(isOff ? WOOD : EDGE), at, 13);
        Disc(canvas, ArtRgb(row < 6 ? faces[row] : faces[isOff ? 5 : column]), at, 11.5f);
        if (row < 6)
            return Flag(canvas, isOff ? 0x554C42 : FLAG_COLORS[column], {at.x - 4, at.y + 7}, 14);
        for (f32 side : {-5.f, 5.f})
            canvas.Line(ArtRgb(isOff ? 0x554C42 : LIGHT), {at.x - 5, at.y - side}, {at.x + 5, at.y + side}, 2.4f);
    })});
    files.push_back({{MAP_FILE_PING_RING}, Paint(64, 64, [](f32 u, f32 v) {
        return ArtRgb(WHITE, std::max(1 - std::abs(Radius(u, v) - .88f) / .08f, 0.f));
    })});
    files.push_back({{MAP_FILE_PING, MAP_FILE_MARKER_GLOW}, Paint(32, 32, [](f32 u, f32 v) {
        return ArtRgb(WHITE, std::clamp(1.6f * (1 - Radius(u, v)), 0.f, 1.f));
    })});
    files.push_back({{MAP_FILE_BURST}, Paint(64, 64, [](f32 u, f32 v) {
        const f32 ray = std::pow(std::abs(std::cos(3 * std::atan2(u - .5f, v - .5f))), 8.f);
        return ArtRgb(WHITE, std::clamp(1 - Radius(u, v) / (.3f + .65f * ray), 0.f, 1.f));
    })});
    for (u32 flag = 0; flag < 4; ++flag)
        files.push_back({{COMPASS_CURSOR_FLAG + 2 * flag}, Single(32, [&](ArtCanvas& canvas, ArtPoint) {
            canvas.Polygon(ArtRgb(LIGHT), {{0, 0}, {10, 3}, {3, 10}});
            Flag(canvas, FLAG_COLORS[flag], {12, 29}, 18);
        })});
}

void AddSigns(std::vector<ContentFile>& files) {
    files.push_back({{MAP_FILE_DOTS}, Sheet(2, 2, 16, [](ArtCanvas& canvas, u32 cell, ArtPoint middle) {
        if (cell == 1)
            return Arrow(canvas, WHITE, {8, 9}, 0, 5);
        Disc(canvas, ArtRgb(INK), middle, 7);
        Disc(canvas, ArtRgb(WHITE), middle, 5.4f);
    })});
    files.push_back({{MAP_FILE_TARGET_RINGS}, Sheet(2, 2, 16, [](ArtCanvas& canvas, u32, ArtPoint middle) {
        Ring(canvas, ArtRgb(WHITE), middle, 6.4f, 1.8f);
    })});
    files.push_back({{MAP_FILE_QUEST}, Sheet(2, 1, 32, [](ArtCanvas& canvas, u32 cell, ArtPoint middle) {
        if (cell == 1)
            return Arrow(canvas, 0x60F060, middle, .25f, 12);
        Star(canvas, ArtRgb(INK), middle, 6, 9, 16);
        Star(canvas, ArtRgb(0x60F060), middle, 6, 6.5f, 13);
    })});
    files.push_back({{MAP_FILE_FLAGS}, Sheet(4, 2, 32, [](ArtCanvas& canvas, u32 cell, ArtPoint middle) {
        if (cell >= 4)
            Ring(canvas, ArtRgb(0xFFF2CF), middle, 6, 2);
        Flag(canvas, FLAG_COLORS[cell % 4], middle, 14);
    })});
    for (const auto& [file, color] : {std::pair{MAP_FILE_PLAYER, 0xFFE070u}, {MAP_FILE_OBSERVER, 0x90C8FFu}})
        files.push_back(
            {{file}, Single(32, [&](ArtCanvas& canvas, ArtPoint middle) { Arrow(canvas, color, middle, 0, 8); })});
    files.push_back({{MAP_FILE_FOOTPRINT}, Single(8, [](ArtCanvas& canvas, ArtPoint middle) {
        Disc(canvas, ArtRgb(0xB02818), middle, 1.6f);
    })});
    files.push_back({{ART_MARKER_WELL}, Single(32, [](ArtCanvas& canvas, ArtPoint middle) {
        Disc(canvas, ArtRgb(INK), middle, 8);
        Disc(canvas, ArtRgb(0xB8B0A0), middle, 6.5f);
        Disc(canvas, ArtRgb(0x3C78B0), middle, 4);
    })});
    files.push_back({{MAP_FILE_TABARD_FRAME}, ArtDrawBox(32, 32, ArtBox::Edge)});
    // Each side's band lies on the other's land.
    for (const auto& [file, color] : {std::pair{MAP_FILE_FRONTIER_0, 0xE05040u}, {MAP_FILE_FRONTIER_1, 0x4070E0u}})
        files.push_back(
            {{file}, Paint(16, 16, [&](f32, f32 v) { return ArtRgb(color, std::min(8 * v, 1 - v) * .7f); })});

    files.push_back({{MAP_CURSOR_TRAVEL}, ArtDrawPointer(32, 0x9CE080)});
    files.push_back({{MAP_CURSOR_DRAG}, Single(32, [](ArtCanvas& canvas, ArtPoint) {
        Star(canvas, ArtRgb(INK), {6, 6}, 4, 4, 8);          // around its hot spot
        Star(canvas, ArtRgb(LIGHT), {6, 6}, 4, 2.5f, 6);
    })});
    for (u32 file : {MAP_CURSOR_ZOOM_IN, MAP_CURSOR_ZOOM_OUT})
        files.push_back({{file}, Single(32, [&](ArtCanvas& canvas, ArtPoint) {
            for (const auto& [color, width] : {std::pair{INK, 4.5f}, {LIGHT, 2.f}}) {
                Ring(canvas, ArtRgb(color), {11, 11}, 8, width);
                canvas.Line(ArtRgb(color), {17.5f, 17.5f}, {26, 26}, width + 1);
                canvas.Line(ArtRgb(color), {8, 11}, {14, 11}, width - .5f);
                if (file == MAP_CURSOR_ZOOM_IN)
                    canvas.Line(ArtRgb(color), {11, 8}, {11, 14}, width - .5f);
            }
        })});
}

// Of the world map's icons: a shield for the practice ground, a house for the town, and the pins seen from afar.
void AddTags(std::vector<ContentFile>& files) {
    constexpr u32 pins = 1, arena = 11, outpost = 12;
    const TagImage shield = LocationTagGetImage(arena);
    files.push_back({{shield.file}, Sheet(2, 1, 64, [&](ArtCanvas& canvas, u32 isHovered, ArtPoint) {
        const ArtPoint at = {f32(shield.anchorX), f32(shield.cell.height - shield.anchorY)};
        const u32 colors[] = {INK, isHovered ? 0xFFF2CF : LIGHT, isHovered ? 0x4A78C0u : 0x305490u};
        for (u32 i = 0; i < std::size(colors); ++i) {
            const f32 r = 17 - 2 * f32(i);
            canvas.Polygon(ArtRgb(colors[i]), {{at.x - r, at.y - r}, {at.x + r, at.y - r}, {at.x + r, at.y + r / 2},
                                               {at.x, at.y + r * 1.3f}, {at.x - r, at.y + r / 2}});
        }
        Star(canvas, ArtRgb(LIGHT), at, 4, 4, 10);
    })});
    files.push_back({{LocationTagGetImage(outpost).file}, Sheet(2, 1, 32, [](ArtCanvas& canvas, u32 isLit, ArtPoint) {
        for (f32 grow : {2.f, 0.f}) {
            const u32 wall = isLit ? WHITE : LIGHT, roof = isLit ? 0xE06848 : 0xB04830;
            canvas.Polygon(ArtRgb(grow ? INK : wall),
                           {{7 - grow, 13}, {23 + grow, 13}, {23 + grow, 25 + grow}, {7 - grow, 25 + grow}});
            canvas.Polygon(ArtRgb(grow ? INK : roof),
                           {{15, 4 - 1.5f * grow}, {26 + 2 * grow, 14 + grow}, {4 - 2 * grow, 14 + grow}});
        }
        canvas.Line(ArtRgb(WOOD), {15, 20}, {15, 23}, 4);
    })});
    // A mission's ground, the glow while it is still to be done, and a sign for each degree of success: of the first
    // continent, of the other one, and in the harder mode
    const auto filesOf = [](std::initializer_list<u32> images) {
        std::vector<u32> ids;
        for (u32 image : images)
            ids.push_back(LocationTagGetImage(image).file);
        return ids;
    };
    for (const auto& [ids, rim, lit] : {std::tuple(filesOf({7, 16}), 0xB4946Au, 0xE8D3A6u),
                                        {filesOf({50, 55}), 0x9060A0u, 0xE0B0F0u}})
        files.push_back({ids, Sheet(2, 1, 128, [&](ArtCanvas& canvas, u32 isLit, ArtPoint at) {
            Disc(canvas, ArtRgb(0x4A2420, .35f), at, 16);           // it can lie over the stars
            Ring(canvas, ArtRgb(INK), at, 18.5f, 6);
            Ring(canvas, ArtRgb(isLit ? lit : rim), at, 18, 3);
        })});
    files.push_back({filesOf({8, 17, 51}), Single(128, [](ArtCanvas& canvas, ArtPoint at) {
        canvas.Fill(ArtRgb(0), [](f32, f32) { return -1.f; });
        Ring(canvas, ArtRgb(0x907030), at, 23, 5);
    })});
    for (const auto& [ids, color, size] :
         {std::tuple(filesOf({9, 18, 52}), 0xD8503Cu, 14.f), {filesOf({20, 54}), 0x60C0F0u, 4.f}})
        files.push_back({ids, Single(128, [&](ArtCanvas& canvas, ArtPoint at) {
            Star(canvas, ArtRgb(color), at, 4, size / 2, size);
        })});
    files.push_back({filesOf({10, 19, 53}), Single(128, [](ArtCanvas& canvas, ArtPoint at) {
        for (f32 turns : {.125f, .375f, .625f, .875f})          // between the star's tips, as it can lie below
            Disc(canvas, ArtRgb(0xF4DFA8), Around(at, turns, 11.5f), 3);
    })});
    // The second cell is lit up: under the pointer, and for caves and landmarks once they are done.
    const auto addSign = [&](u32 image, auto paint, u32 dim = 0xB0A088, u32 lit = 0xF4E8C8) {
        const TagImage tag = LocationTagGetImage(image);
        const ImgSize& cell = tag.cell;
        files.push_back({{tag.file}, Cells(tag.texture, cell, 2, [&](ArtCanvas& canvas, u32 isLit, ArtPoint at) {
            for (const auto& [color, grow] : {std::pair{INK, 2.f}, {isLit ? lit : dim, 0.f}})
                paint(canvas, ArtRgb(color), grow, at);
        })});
    };
    enum : u32 {
        PORT = 3, FAR_PORT, GUILD = TAG_GUILD_IMAGE, VILLAGE = 22, FORT, GATE = 45, CAVE = 47, LANDMARK, OPEN_COUNTRY,
        HARD_CAVE = 56, HARD_LANDMARK,
    };
    constexpr u32 hard = 0x9060A0, hardLit = 0xE0B0F0;
    for (const auto& [image, scale] : {std::pair{PORT, 2.f}, {FAR_PORT, 1.f}})
        addSign(image, [&](ArtCanvas& canvas, const ArtColor& color, f32 grow, ArtPoint at) {      // an anchor
            const f32 width = 2.4f * scale + 2 * grow;
            const auto line = [&](f32 x0, f32 y0, f32 x1, f32 y1) {
                canvas.Line(color, {at.x + x0 * scale, at.y + y0 * scale}, {at.x + x1 * scale, at.y + y1 * scale},
                            width);
            };
            line(0, -9, 0, 13);
            line(-6, -5, 6, -5);
            for (f32 side : {-1.f, 1.f}) {
                line(0, 13, side * 7, 10);
                line(side * 7, 10, side * 11, 3);
            }
            Ring(canvas, color, {at.x, at.y - 12 * scale}, 3 * scale, width);
        });
    addSign(GATE, [](ArtCanvas& canvas, const ArtColor& color, f32 grow, ArtPoint at) {
        for (f32 side : {-9.f, 9.f})
            canvas.Line(color, {at.x + side, at.y - 10}, {at.x + side * 1.2f, at.y + 14}, 7 + 2 * grow);
        canvas.Line(color, {at.x - 13, at.y - 12}, {at.x + 13, at.y - 14}, 6 + 2 * grow);
    });
    const auto cave = [](ArtCanvas& canvas, const ArtColor& color, f32 grow, ArtPoint at) {
        canvas.Polygon(color, {{at.x - 14 - 2 * grow, at.y + 13 + grow}, {at.x - 7 - grow, at.y - 10 - grow},
                               {at.x + 4 + grow, at.y - 15 - grow}, {at.x + 14 + 2 * grow, at.y + 13 + grow}});
        if (!grow)
            canvas.Line(ArtRgb(INK), {at.x, at.y + 3}, {at.x, at.y + 8}, 10);
    };
    const auto landmark = [](ArtCanvas& canvas, const ArtColor& color, f32 grow, ArtPoint at) {
        for (f32 side : {-10.f, 0.f, 10.f})
            canvas.Line(color, {at.x + side, at.y - 8 + std::abs(side) / 2}, {at.x + side, at.y + 11}, 6 + 2 * grow);
    };
    addSign(CAVE, cave);
    addSign(LANDMARK, landmark);
    addSign(HARD_CAVE, cave, hard, hardLit);
    addSign(HARD_LANDMARK, landmark, hard, hardLit);
    addSign(OPEN_COUNTRY, [](ArtCanvas& canvas, const ArtColor& color, f32 grow, ArtPoint at) {        // crossed blades
        at.y -= 12;                                                 // its name stands in the lower half
        for (f32 side : {-1.f, 1.f}) {
            canvas.Line(color, {at.x - 12 * side, at.y - 12}, {at.x + 10 * side, at.y + 10}, 3 + 2 * grow);
            canvas.Line(color, {at.x + 12 * side, at.y + 4}, {at.x + 4 * side, at.y + 12}, 3 + 2 * grow);
        }
    }, hardLit, hard);
    addSign(VILLAGE, [](ArtCanvas& canvas, const ArtColor& color, f32 grow, ArtPoint at) {
        for (f32 side : {-10.f, 10.f})
            canvas.Polygon(color, {{at.x + side - 9 - grow, at.y + 12 + grow}, {at.x + side - 9 - grow, at.y},
                                   {at.x + side, at.y - 10 - grow}, {at.x + side + 9 + grow, at.y},
                                   {at.x + side + 9 + grow, at.y + 12 + grow}});
    });
    addSign(FORT, [](ArtCanvas& canvas, const ArtColor& color, f32 grow, ArtPoint at) {
        canvas.Line(color, {at.x - 20, at.y + 10}, {at.x + 20, at.y + 10}, 20 + 2 * grow);
        for (f32 side : {-20.f, 0.f, 20.f})
            canvas.Line(color, {at.x + side, at.y - 14}, {at.x + side, at.y + 10}, 11 + 2 * grow);
    });
    // It takes the colour of the side, and the guild's emblem lies on it.
    addSign(GUILD, [](ArtCanvas& canvas, const ArtColor& color, f32 grow, ArtPoint at) {
        Disc(canvas, grow ? color : ArtRgb(0xC04030), at, 13 + grow);
    });
    files.push_back({{LocationTagGetImage(pins).file}, Sheet(4, 4, 32, [](ArtCanvas& canvas, u32 cell, ArtPoint) {
        canvas.Line(ArtRgb(INK), {16, 30}, {16, 14}, 2.5f);
        Disc(canvas, ArtRgb(INK), {16, 12}, 7);
        Disc(canvas, ArtRgb(FLAG_COLORS[cell / 5]), {16, 12}, 5.4f);
    })});
}

void AddWeather(std::vector<ContentFile>& files) {
    auto grey = [](f32 value) { return ArtColor{value, value, value, 1}; };
    auto cloud = [](f32 u, f32 v) { return std::clamp((ArtNoise(u * 6, v * 6, 4, 6) - .55f) * 4, 0.f, 1.f); };
    files.push_back({{MAP_FILE_CLOUDS, MAP_FILE_HIGH_CLOUDS}, Paint(128, 128, [&](f32 u, f32 v) {
        return ArtRgb(WHITE, .35f * cloud(u, v));
    })});
    files.push_back(
        {{MAP_FILE_CLOUD_SHADOWS}, Paint(128, 128, [&](f32 u, f32 v) { return grey(.12f * cloud(u, v)); })});
    files.push_back(
        {{MAP_FILE_GRAIN}, Paint(128, 128, [&](f32 u, f32 v) { return grey(.1f * ArtNoise(u * 64, v * 64, 1, 64)); })});
    files.push_back({{MAP_FILE_EXPLORED_RAMP}, Paint(64, 64, [](f32 u, f32 v) {
        const f32 t = std::clamp((u + v) * .75f - .25f, 0.f, 1.f);
        return ArtRgb(WHITE, t * t * (3 - 2 * t));
    })});
    files.push_back({{MAP_FILE_BEYOND}, Paint(64, 64, [](f32 u, f32 v) {
        const f32 light = .7f + .6f * ArtNoise(u * 16, v * 16, 2, 16);
        return ArtColor{.24f * light, .38f * light, .175f * light, 1};
    })});
}

}  // namespace

f32 ArtNoise(f32 x, f32 y, u32 octaves, u32 period) {
    f32 sum = 0, weights = 0, weight = 1;
    for (u32 octave = 0; octave < octaves; ++octave, x *= 2, y *= 2, period *= 2, weight /= 2) {
        auto corner = [&](u32 column, u32 row) {
            u32 hash = column % period * 0x9E3779B1 ^ row % period * 0x85EBCA77 ^ octave * 0xC2B2AE3D;
            hash = (hash ^ hash >> 15) * 0x2C1B3C6D;
            return f32((hash ^ hash >> 13) & 0xFFFF) / 0xFFFF;
        };
        auto ease = [](f32 t) { return t * t * (3 - 2 * t); };
        const u32 column = u32(x), row = u32(y);
        const f32 s = ease(x - f32(column)), t = ease(y - f32(row));
        const f32 above = corner(column, row) * (1 - s) + corner(column + 1, row) * s;
        const f32 below = corner(column, row + 1) * (1 - s) + corner(column + 1, row + 1) * s;
        sum += weight * (above + (below - above) * t);
        weights += weight;
    }
    return sum / weights;
}

void ContentAddMapArt(std::vector<ContentFile>& files) {
    AddCompass(files);
    AddSigns(files);
    AddTags(files);
    AddWeather(files);
}
