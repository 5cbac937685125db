#include "Practice/ArtPainting.h"
#include "Base/rtl/Array.h"
#include "Base/rtl/Math.h"
#include "Base/rtl/Random.h"
#include "Engine/Graphics/GrImage.h"

#include <string>

namespace {

using namespace Palette;

// The landscapes, in the order of `ArtLand`.
constexpr struct Land { u32 zenith, glow, sun, far, near; f32 ruggedness; bool hasTrees, hasWater; } LANDS[] = {
    {0x4F7FB0, 0xF6DFA6, 0xFFF6D8, 0x8FA88A, 0x24401F, 0.5f, true, false},
    {0x2C6E96, 0xCFEFE6, 0xFFFFF0, 0x6FA5AC, 0x17434E, 0.9f, false, true},
    {0x3A2758, 0xF2A060, 0xFFE2A8, 0xB87056, 0x3C1E1C, 0.35f, false, false},
    {0x43608E, 0xE4ECF4, 0xFFFFFF, 0xC4D2E4, 0x34465E, 1.5f, true, false},
    {0x24100E, 0xE0602A, 0xFFD27A, 0x7C3020, 0x180A08, 1.3f, false, false},
    {0x0A1028, 0x4C5C90, 0xE8EEFF, 0x2E3A62, 0x090D1C, 0.9f, true, false},
    {0x3C6A64, 0xD8E4A8, 0xFCFFD8, 0x6C9470, 0x12281A, 0.7f, true, false},
};

// Draws an emblem in one colour, in a square from -1 to 1, with y pointing down.
class Pen {
public:
    Pen(ArtCanvas& canvas, u32 color) : m_canvas(canvas), m_color(color) {}

    void Stroke(const std::vector<ArtPoint>& points, f32 width = 0.1f) { m_canvas.Path(m_color, points, width); }
    void Dot(ArtPoint centre, f32 radius) { m_canvas.Disc(m_color, centre, radius); }
    // Draws a part of a circle. The ends are in degrees, clockwise from the right.
    void Arc(ArtPoint centre, f32 radius, f32 from, f32 to, f32 width = 0.1f) {
        constexpr u32 steps = 20;
        std::vector<ArtPoint> points;
        for (u32 i = 0; i <= steps; ++i) {
            const f32 angle = (from + (to - from) * f32(i) / steps) * PI / 180;
            points.push_back({centre.x + radius * std::cos(angle), centre.y + radius * std::sin(angle)});
        }
        Stroke(points, width);
    }
    // Fills a convex shape. Its corners are in clockwise order.
    void Solid(std::vector<ArtPoint> corners) {
        m_canvas.Polygon(m_color, corners);
        corners.push_back(corners[0]);
        Stroke(corners, 0.02f);
    }
    // Draws a sword or a dagger. `halfWidth` is that of the blade.
    void Blade(ArtPoint pommel, ArtPoint tip, f32 halfWidth) {
        constexpr f32 guard = 0.24f, bladeStart = 0.28f, tipStart = 0.86f;     // fractions of the length
        const ArtPoint direction = {tip.x - pommel.x, tip.y - pommel.y};
        const f32 length = std::hypot(direction.x, direction.y);
        // `along` is a fraction of the length, `sideways` is a distance.
        const auto point = [&](f32 along, f32 sideways) {
            return ArtPoint{pommel.x + direction.x * along - direction.y / length * sideways,
                            pommel.y + direction.y * along + direction.x / length * sideways};
        };
        Solid({point(bladeStart, -halfWidth), point(tipStart, -halfWidth), tip, point(tipStart, halfWidth),
               point(bladeStart, halfWidth)});
        Stroke({point(guard, -3 * halfWidth), point(guard, 3 * halfWidth)}, halfWidth);
        Stroke({pommel, point(guard, 0)}, halfWidth);          // the grip
        Dot(pommel, halfWidth);
    }

private:
    ArtCanvas& m_canvas;
    const u32 m_color;
};

// The drawings of the emblems. Positions are from -1 to 1, with y pointing down. The arguments of Arc are the centre,
// the radius and the two ends in degrees, clockwise from the right.

void DrawCrossedSwords(Pen& pen) {
    pen.Blade({-0.7f, 0.75f}, {0.75f, -0.8f}, 0.08f);
    pen.Blade({0.7f, 0.75f}, {-0.75f, -0.8f}, 0.08f);
}
void DrawCrossedDaggers(Pen& pen) {
    pen.Blade({-0.7f, -0.6375f}, {0.75f, 0.68f}, 0.08f);
    pen.Blade({0.7f, -0.6375f}, {-0.75f, 0.68f}, 0.08f);
}
void DrawBow(Pen& pen) {
    pen.Arc({-0.65f, 0}, 1.05f, -60, 60);
    pen.Stroke({{-0.12f, -0.9f}, {-0.55f, 0}, {-0.12f, 0.9f}}, 0.03f);     // the string
    pen.Stroke({{-0.7f, 0}, {0.7f, 0}}, 0.06f);                            // the arrow
    pen.Solid({{0.65f, -0.16f}, {1, 0}, {0.65f, 0.16f}});
}
void DrawLeaf(Pen& pen) {
    pen.Arc({-0.45f, -0.15f}, 0.93f, -61, 61, 0.08f);
    pen.Arc({0.45f, -0.15f}, 0.93f, 119, 241, 0.08f);
    for (f32 y : {-0.25f, 0.05f, 0.35f})
        pen.Stroke({{-0.25f, y - 0.22f}, {0, y}, {0.25f, y - 0.22f}}, 0.05f);
    pen.Stroke({{0, -0.55f}, {0, 0.98f}}, 0.07f);
}
// Draws a crescent of arcs that get shorter towards its inner side.
void DrawMoon(Pen& pen) {
    for (f32 i = 0; i < 5; ++i)
        pen.Arc({0.07f * i, 0}, 0.85f - 0.02f * i, 55 + 4.5f * i, 305 - 4.5f * i);
    pen.Dot({0.4f, 0}, 0.14f);
}
void DrawEye(Pen& pen) {
    pen.Arc({0, 0.6f}, 1.1f, 213, 327, 0.14f);
    pen.Arc({0, -0.6f}, 1.1f, 33, 147, 0.14f);
    pen.Dot({0, 0}, 0.27f);
}
void DrawLightning(Pen& pen) {
    pen.Solid({{0.35f, -1}, {0.08f, 0.15f}, {-0.5f, 0.15f}});
    pen.Solid({{-0.08f, -0.15f}, {0.5f, -0.15f}, {-0.35f, 1}});
}
// Draws a circle around a spiral of half circles.
void DrawDrum(Pen& pen) {
    pen.Arc({0, 0}, 0.85f, 0, 360);
    pen.Arc({-0.06f, 0}, 0.13f, 0, 180, 0.08f);
    pen.Arc({0.07f, 0}, 0.26f, 180, 360, 0.08f);
    pen.Arc({-0.06f, 0}, 0.39f, 360, 540, 0.08f);
    pen.Arc({0.07f, 0}, 0.52f, 540, 720, 0.08f);
}
void DrawBanner(Pen& pen) {
    pen.Stroke({{-0.5f, -0.9f}, {-0.5f, 0.95f}}, 0.09f);
    pen.Solid({{-0.4f, -0.8f}, {0.8f, -0.8f}, {-0.4f, 0.1f}});
    pen.Solid({{-0.4f, -0.8f}, {0.8f, 0.1f}, {-0.4f, 0.1f}});
}
void DrawStaff(Pen& pen) {
    pen.Stroke({{-0.25f, 0.98f}, {-0.25f, -0.55f}});
    pen.Arc({0.1f, -0.55f}, 0.35f, 180, 380);
    pen.Solid({{0.42f, -0.3f}, {0.62f, 0}, {0.42f, 0.3f}, {0.22f, 0}});
}
void DrawBook(Pen& pen) {
    pen.Solid({{-0.85f, -0.6f}, {-0.07f, -0.45f}, {-0.07f, 0.62f}, {-0.85f, 0.47f}});
    pen.Solid({{0.07f, -0.45f}, {0.85f, -0.6f}, {0.85f, 0.47f}, {0.07f, 0.62f}});
}
void DrawStar(Pen& pen) {
    pen.Solid({{0, -1}, {0.2f, 0}, {0, 1}, {-0.2f, 0}});
    pen.Solid({{-1, 0}, {0, -0.2f}, {1, 0}, {0, 0.2f}});
    pen.Arc({0, 0}, 0.6f, 0, 360, 0.05f);
}
void DrawPlus(Pen& pen) {
    pen.Stroke({{-0.55f, 0}, {0.55f, 0}}, 0.14f);
    pen.Stroke({{0, -0.55f}, {0, 0.55f}}, 0.14f);
}
void DrawPerson(Pen& pen) {
    pen.Dot({0, -0.45f}, 0.34f);
    pen.Solid({{-0.45f, 0.05f}, {0.45f, 0.05f}, {0.7f, 0.75f}, {-0.7f, 0.75f}});
}
void DrawChest(Pen& pen) {
    pen.Solid({{-0.6f, -0.6f}, {0.6f, -0.6f}, {0.8f, -0.15f}, {-0.8f, -0.15f}});
    pen.Stroke({{-0.75f, 0}, {0.75f, 0}, {0.75f, 0.6f}, {-0.75f, 0.6f}, {-0.75f, 0}});
    pen.Dot({0, 0.2f}, 0.13f);
}
void DrawGear(Pen& pen) {
    constexpr u32 teeth = 8;
    pen.Arc({0, 0}, 0.52f, 0, 360, 0.34f);
    for (u32 i = 0; i < teeth; ++i) {
        const f32 angle = TURN * (f32(i) + 0.5f) / teeth;
        const ArtPoint direction = {std::cos(angle), std::sin(angle)};
        pen.Stroke({{0.6f * direction.x, 0.6f * direction.y}, {0.85f * direction.x, 0.85f * direction.y}}, 0.24f);
    }
}
// Draws a doorway and an arrow that leads out of it.
void DrawDoor(Pen& pen) {
    pen.Stroke({{0.1f, -0.85f}, {-0.75f, -0.85f}, {-0.75f, 0.85f}, {0.1f, 0.85f}}, 0.2f);
    pen.Stroke({{-0.3f, 0}, {0.5f, 0}}, 0.22f);
    pen.Solid({{0.4f, -0.42f}, {0.95f, 0}, {0.4f, 0.42f}});
}
void DrawPeople(Pen& pen) {
    for (f32 x : {-0.5f, 0.5f}) {
        pen.Dot({x, -0.42f}, 0.27f);
        pen.Solid({{x - 0.28f, 0.05f}, {x + 0.28f, 0.05f}, {x + 0.42f, 0.7f}, {x - 0.42f, 0.7f}});
    }
}
void DrawHeart(Pen& pen) {
    pen.Dot({-0.38f, -0.3f}, 0.42f);
    pen.Dot({0.38f, -0.3f}, 0.42f);
    pen.Solid({{0, -0.35f}, {0.7f, -0.04f}, {0, 0.85f}, {-0.7f, -0.04f}});
}
void DrawQuestion(Pen& pen) {
    pen.Arc({0, -0.42f}, 0.42f, 180, 420, 0.24f);
    pen.Stroke({{0.21f, -0.06f}, {0, 0.14f}, {0, 0.34f}}, 0.24f);
    pen.Dot({0, 0.8f}, 0.15f);
}
// Draws a map with two folds.
void DrawMap(Pen& pen) {
    pen.Solid({{-0.95f, -0.5f}, {-0.4f, -0.75f}, {-0.4f, 0.55f}, {-0.95f, 0.8f}});
    pen.Solid({{-0.27f, -0.75f}, {0.27f, -0.5f}, {0.27f, 0.8f}, {-0.27f, 0.55f}});
    pen.Solid({{0.4f, -0.5f}, {0.95f, -0.75f}, {0.95f, 0.55f}, {0.4f, 0.8f}});
}
void DrawBag(Pen& pen) {
    pen.Solid({{-0.45f, -0.9f}, {0.45f, -0.9f}, {0.22f, -0.5f}, {-0.22f, -0.5f}});
    pen.Solid({{-0.28f, -0.3f}, {0.28f, -0.3f}, {0.7f, 0.3f}, {0.7f, 0.6f}, {0.45f, 0.85f}, {-0.45f, 0.85f},
               {-0.7f, 0.6f}, {-0.7f, 0.3f}});
}
void DrawTick(Pen& pen) { pen.Stroke({{-0.7f, 0.05f}, {-0.2f, 0.55f}, {0.7f, -0.55f}}, 0.28f); }
void DrawShield(Pen& pen) {
    pen.Solid({{-0.75f, -0.75f}, {-0.06f, -0.75f}, {-0.06f, 0.9f}, {-0.5f, 0.5f}, {-0.75f, 0}});
    pen.Solid({{0.06f, -0.75f}, {0.75f, -0.75f}, {0.75f, 0}, {0.5f, 0.5f}, {0.06f, 0.9f}});
}

void DrawEmblem(Pen pen, ArtEmblem emblem) {
    switch (emblem) {
    case ArtEmblem::Sword: return pen.Blade({0, 0.9f}, {0, -1}, 0.11f);
    case ArtEmblem::Bow: return DrawBow(pen);
    case ArtEmblem::Leaf: return DrawLeaf(pen);
    case ArtEmblem::Moon: return DrawMoon(pen);
    case ArtEmblem::Eye: return DrawEye(pen);
    case ArtEmblem::Lightning: return DrawLightning(pen);
    case ArtEmblem::Daggers: return DrawCrossedDaggers(pen);
    case ArtEmblem::Drum: return DrawDrum(pen);
    case ArtEmblem::Banner: return DrawBanner(pen);
    case ArtEmblem::Staff: return DrawStaff(pen);
    case ArtEmblem::Book: return DrawBook(pen);
    case ArtEmblem::Star: return DrawStar(pen);
    case ArtEmblem::Plus: return DrawPlus(pen);
    case ArtEmblem::Person: return DrawPerson(pen);
    case ArtEmblem::Chest: return DrawChest(pen);
    case ArtEmblem::Swords: return DrawCrossedSwords(pen);
    case ArtEmblem::Gear: return DrawGear(pen);
    case ArtEmblem::Door: return DrawDoor(pen);
    case ArtEmblem::People: return DrawPeople(pen);
    case ArtEmblem::Heart: return DrawHeart(pen);
    case ArtEmblem::Question: return DrawQuestion(pen);
    case ArtEmblem::Map: return DrawMap(pen);
    case ArtEmblem::Bag: return DrawBag(pen);
    case ArtEmblem::Tick: return DrawTick(pen);
    case ArtEmblem::Shield: return DrawShield(pen);
    }
}

// A landscape that is being painted. Rows and columns are in pixels, while `u` and `v` are multiples of `unit`.
struct Scene {
    ArtCanvas& canvas;
    const Land& land;
    f32 horizonRow;
    f32 unit;                                     // the side of a square with the canvas's area, in pixels
};

// Returns the density of the clouds at a position in the sky, from -1 to 1. They form wavy bands with gaps.
f32 GetCloudDensity(f32 u, f32 v, f32 seed) {
    const f32 bands = std::sin(26 * v + 2 * std::sin(5 * u + seed));
    const f32 gaps = std::sin(4 * u + 9 * v + seed);
    return bands * gaps;
}

// Paints the sky with clouds and the sun.
void PaintSky(const Scene& scene, u32 seed, ArtPoint sun) {
    const Land& land = scene.land;
    const ArtColor zenith = land.zenith, glow = land.glow;
    const f32 unit = scene.unit;
    for (u32 y = 0; y < scene.canvas.height; ++y)
        for (u32 x = 0; x < scene.canvas.width; ++x) {
            // The sky gets brighter towards the horizon.
            ArtColor sky = ArtMix(zenith, glow, std::pow(f32(y) / scene.horizonRow, 1.8f));
            const f32 cloud = GetCloudDensity(f32(x) / unit, f32(y) / unit, f32(seed));
            sky = ArtMix(sky, glow, 0.25f * cloud * cloud * cloud);
            const f32 sunDistance = std::hypot(f32(x) - sun.x, f32(y) - sun.y) / unit;
            const f32 halo = 0.6f * std::exp(-7 * sunDistance);
            // The distance from the sun's edge in pixels serves as the opacity. That makes the edge one pixel wide.
            const f32 disc = std::max((0.05f - sunDistance) * unit, 0.f);
            scene.canvas.pixels[y * scene.canvas.width + x] = ArtMix(sky, land.sun, halo + disc);
        }
}

// Returns the height of hills with sharp peaks. It is 0 on average.
f32 GetHillHeight(f32 u, f32 phase) {
    constexpr f32 mean = 0.64f;                   // of a wave
    f32 height = 0;
    for (f32 frequency = 1; frequency < 20; frequency *= 2.3f)
        height += (mean - std::abs(std::sin(frequency * (2.6f * u + phase)))) / frequency;
    return height;
}

// Returns the height of the trees in pixels. They are triangles of different sizes, with gaps between some of them.
f32 GetTreeHeight(f32 u, f32 phase, f32 nearness, f32 unit) {
    const f32 position = u * (34 - 20 * nearness) + phase;
    const f32 tree = std::floor(position);        // the tree's number
    const f32 shape = 0.5f - std::abs(position - tree - 0.5f);
    const f32 size = std::max(std::sin(tree * 2.1f) + 0.4f, 0.f);
    return shape * unit * 0.16f * nearness * size;
}

// Returns the colour of the lake, which reflects the sky.
ArtColor GetWaterColor(const Scene& scene, f32 u, f32 row) {
    const Land& land = scene.land;
    const f32 nearness = (row - scene.horizonRow) / (f32(scene.canvas.height) - scene.horizonRow);
    const ArtColor reflectedSky = ArtMix(land.glow, land.zenith, nearness * 2);
    const f32 waves = std::sin(row * 1.3f + 2 * std::sin(30 * u));
    return ArtMix(reflectedSky, land.sun, 0.2f * waves);
}

// A row of hills.
struct Ridge {
    f32 nearness;                                 // 0 for the most distant ridge, 1 for the nearest
    f32 phase;                                    // a random number that makes the ridges differ
    f32 baseRow;                                  // the average height of the hills, and the shore of the lake
};

// Returns the row in which the hills or the trees on them begin.
f32 GetRidgeTop(const Scene& scene, const Ridge& ridge, f32 u) {
    const auto& [nearness, phase, baseRow] = ridge;
    const Land& land = scene.land;
    const f32 hillHeight = GetHillHeight(u, phase) * scene.unit * 0.11f * land.ruggedness * (1 - 0.6f * nearness);
    const f32 hillTop = baseRow - hillHeight;
    const bool hasTrees = land.hasTrees && nearness > 0.5f;
    return hasTrees ? hillTop - GetTreeHeight(u, phase, nearness, scene.unit) : hillTop;
}

// Returns the colour of the lake, or of the land below `top`. There is mist at the foot of distant hills.
ArtColor GetGroundColor(const Scene& scene, const Ridge& ridge, f32 u, f32 row, f32 top) {
    const Land& land = scene.land;
    const bool hasWater = land.hasWater && ridge.nearness < 1;
    if (hasWater && row > ridge.baseRow)
        return GetWaterColor(scene, u, row);
    const ArtColor color = ArtMix(land.far, land.near, ridge.nearness);
    const f32 mist = (1 - ridge.nearness) * ((row - top) / scene.unit) * 2.5f;
    return ArtMix(color, land.glow, mist);
}

// Paints a ridge and everything below it.
void PaintRidge(const Scene& scene, f32 nearness, f32 phase) {
    const auto& [canvas, land, horizonRow, unit] = scene;
    const f32 baseRow = horizonRow + (f32(canvas.height) - horizonRow) * 0.8f * nearness * nearness;
    const Ridge ridge = {nearness, phase, baseRow};
    for (u32 x = 0; x < canvas.width; ++x) {
        const f32 u = f32(x) / unit;
        const f32 top = GetRidgeTop(scene, ridge, u);
        for (u32 y = u32(std::max(top, 0.f)); y < canvas.height; ++y) {
            const f32 row = f32(y);
            ArtColor& pixel = canvas.pixels[y * canvas.width + x];
            pixel = ArtMix(pixel, GetGroundColor(scene, ridge, u, row, top), row + 1 - top);       // smooths the edge
        }
    }
}

}  // namespace

// Paints a sky and several ridges of hills in front of each other.
ArtCanvas ArtPaintLand(u32 columns, u32 rows, ArtLand landType, u32 seed, f32 horizon) {
    ArtCanvas canvas(columns, rows);
    constexpr u32 ridges = 5;
    CRandomLcg random(seed * 7919 + 13);
    const f32 width = f32(canvas.width), height = f32(canvas.height);
    const Scene scene = {canvas, LANDS[u32(landType)], horizon * height, std::sqrt(width * height)};
    const ArtPoint sun = {width * (0.2f + 0.6f * random.NextFloat()), scene.horizonRow - 0.2f * scene.unit};
    PaintSky(scene, seed, sun);
    for (u32 ridge = 0; ridge < ridges; ++ridge)
        PaintRidge(scene, f32(ridge) / (ridges - 1), 100 * random.NextFloat());
    return canvas;
}

// Draws an emblem over the canvas. The emblem gets darker and redder towards its bottom, so that it looks like gold.
// `left` and `top` are the position of the emblem's image, which may extend beyond the canvas.
static void BlendEmblem(ArtCanvas& canvas, const ArtCanvas& emblem, s32 left, s32 top) {
    for (u32 y = 0; y < emblem.height; ++y)
        for (u32 x = 0; x < emblem.width; ++x) {
            const s32 canvasX = left + s32(x), canvasY = top + s32(y);
            if (canvasX < 0 || canvasY < 0 || canvasX >= s32(canvas.width) || canvasY >= s32(canvas.height))
                continue;
            const ArtColor over = emblem.pixels[y * emblem.width + x];
            const f32 light = 1 - 0.3f * f32(y) / f32(emblem.height);
            const ArtColor gold = {over.r * light, over.g * light * light, over.b * light * light * light, 1};
            ArtColor& under = canvas.pixels[u32(canvasY) * canvas.width + u32(canvasX)];
            under = ArtMix(under, gold, over.a);
        }
}

// Paints an emblem with a dark border.
void ArtPaintEmblem(ArtCanvas& canvas, ArtEmblem emblem, ArtPoint position, f32 size, u32 color) {
    const ArtPoint centre = canvas.ToPixels(position);
    const f32 radius = size * canvas.scale;
    // Strokes visit all pixels of their canvas, so draw on a small one first.
    const u32 side = u32(2.4f * radius) + 4;
    const s32 left = s32(centre.x) - s32(side / 2), top = s32(centre.y) - s32(side / 2);
    ArtCanvas image(side, side);
    image.origin = {centre.x - f32(left), centre.y - f32(top)};
    image.scale = radius;
    image.border = 2.5f;
    DrawEmblem({image, INK}, emblem);
    image.border = 0;
    DrawEmblem({image, color}, emblem);
    BlendEmblem(canvas, image, left, top);
}

// Paints an emblem on a dark disc with a golden edge.
void ArtPaintMedallion(ArtCanvas& canvas, ArtEmblem emblem, ArtPoint centre, f32 radius) {
    canvas.Disc(ArtRgb(INK, 0.72f), centre, radius);
    canvas.Ring(0xD8BC84, centre, radius, radius / 20 + 0.6f);
    canvas.Ring(ArtRgb(BRASS, 0.6f), centre, radius * 0.9f, 0.4f);
    ArtPaintEmblem(canvas, emblem, centre, radius * 0.72f);
}

// The points of each digit are connected by one line.
const std::vector<ArtPoint>& ArtGetDigit(u32 digit) {
    static const std::vector<std::vector<ArtPoint>> strokes = {
        {{8, 3}, {12, 3}, {14, 6}, {14, 14}, {12, 17}, {8, 17}, {6, 14}, {6, 6}, {8, 3}},
        {{7, 6}, {11, 3}, {11, 17}},
        {{6, 6}, {8, 3}, {12, 3}, {14, 6}, {13, 9}, {6, 17}, {14, 17}},
        {{6, 4}, {12, 3}, {14, 6}, {10, 10}, {14, 13}, {12, 17}, {6, 16}},
        {{12, 17}, {12, 3}, {5, 13}, {15, 13}},
        {{14, 3}, {7, 3}, {6, 9}, {12, 9}, {14, 13}, {12, 17}, {6, 16}},
        {{13, 3}, {9, 4}, {6, 10}, {6, 14}, {8, 17}, {12, 17}, {14, 13}, {12, 9}, {6, 11}},
        {{6, 3}, {14, 3}, {9, 17}},
        {{10, 10}, {6, 6}, {8, 3}, {12, 3}, {14, 6}, {6, 14}, {8, 17}, {12, 17}, {14, 14}, {10, 10}},
        {{14, 9}, {8, 11}, {6, 7}, {8, 3}, {12, 3}, {14, 6}, {14, 10}, {11, 16}, {7, 17}},
    };
    return strokes[digit];
}

// Paints a number around `centre`, with a dark outline.
void ArtPaintNumber(ArtCanvas& canvas, u32 number, ArtPoint centre, f32 height) {
    // Each digit is in the middle of a square of 20 x 20. The squares overlap, so that the digits are closer together.
    constexpr f32 squareSize = 20, squareMiddle = 10, halfPitch = 5.5f, pitch = 2 * halfPitch;
    constexpr f32 squareMargin = squareMiddle - halfPitch;     // between the edges of a square and of the digit in it
    const std::string digits = std::to_string(number);
    const f32 scale = height / squareSize;
    const f32 numberLeft = centre.x - halfPitch * scale * f32(digits.size());
    const f32 firstSquareLeft = numberLeft - squareMargin * scale;
    const f32 top = centre.y - squareMiddle * scale;
    const auto paintDigit = [&](size_t i, u32 color, f32 width) {
        const std::vector<ArtPoint>& stroke = ArtGetDigit(u32(digits[i] - '0'));
        const f32 squareLeft = firstSquareLeft + pitch * scale * f32(i);
        const auto toCanvas = [&](ArtPoint p) { return ArtPoint{squareLeft + p.x * scale, top + p.y * scale}; };
        for (size_t point = 1; point < stroke.size(); ++point)
            canvas.Line(color, toCanvas(stroke[point - 1]), toCanvas(stroke[point]), width * scale);
    };
    for (size_t i = 0; i < digits.size(); ++i)    // the outlines first, because they overlap
        paintDigit(i, INK, 5);
    for (size_t i = 0; i < digits.size(); ++i)
        paintDigit(i, GOLD, 2.4f);
}

void ArtShade(ArtCanvas& canvas, f32 fromRow, f32 toRow, f32 opacity) {
    canvas.Fill(ArtRgb(INK, opacity), [=](f32, f32 y) { return 0.5f - (y - fromRow) / (toRow - fromRow); });
}

// Paints a border of brass with dark edges inside a rectangle.
void ArtPaintBorder(ArtCanvas& canvas, f32 left, f32 top, f32 right, f32 bottom) {
    // Returns the distance from the middle of the border, which is 4 pixels wide and inside the rectangle.
    const auto getDistance = [=](f32 x, f32 y) {
        const f32 fromRectangle = std::max({left - x, x - right, top - y, y - bottom});
        return std::abs(fromRectangle + 2);
    };
    canvas.Fill(INK, [&](f32 x, f32 y) { return getDistance(x, y) - 2; });
    canvas.Fill(BRASS, [&](f32 x, f32 y) { return getDistance(x, y) - 1; });
}

// Returns an image file of the given type, with all mip levels.
static ArtFile Compress(const ArtCanvas& canvas, ImgFormat format, const char* type) {
    const ImgSize size = {canvas.width, canvas.height};
    const u32 levels = GrImageMaxLevels(size);
    const ImgMipChain plain = GrImageAlloc(IMG_ARGB_8888, size, levels, nullptr);
    const ImgMipChain blocks = GrImageAlloc(format, size, levels, nullptr);
    // Saving the canvas as a TGA file converts it to four bytes per pixel. The pixels are at the end of the file.
    const ArtFile tga = canvas.ToTga();
    std::copy(tga.end() - 4 * std::ssize(canvas.pixels), tga.end(), plain[0]);
    GrImageGenerateMips(plain, IMG_ARGB_8888, size, 1, levels);
    GrImageBlt(blocks, nullptr, format, plain, nullptr, IMG_ARGB_8888, size, levels, 0);
    TArray<u8> file;
    GrImageSaveMemory(file, type, blocks, nullptr, format, size, levels);
    GrImageFree(plain);
    GrImageFree(blocks);
    return {file.Data(), file.Data() + file.Count()};
}

ArtFile ArtCompress(const ArtCanvas& canvas) { return Compress(canvas, IMG_DXT5, "dds"); }
ArtFile ArtCompressIcon(const ArtCanvas& canvas) { return Compress(canvas, IMG_DXTL, "atex"); }

// Returns an uncompressed DDS file without smaller mipmap levels.
static TArray<u8> ToDds(const ArtCanvas& canvas) {
    std::vector<u8> pixels;
    for (const ArtColor& color : canvas.pixels)
        for (f32 channel : {color.b, color.g, color.r, color.a})
            pixels.push_back(u8(std::clamp(channel, 0.f, 1.f) * 255 + 0.5f));
    const u8* level = pixels.data();
    TArray<u8> file;
    GrImageSaveMemory(file, "dds", &level, nullptr, IMG_ARGB_8888, {canvas.width, canvas.height}, 1);
    return file;
}

// A cube map's file has the header of a single image, and then the pixels of all faces.
ArtFile ArtComputeCube(u32 side, const std::function<ArtColor(const Vec3& direction)>& colorAt) {
    constexpr u32 headerSize = 128, caps2Offset = 112, cubeWithAllFaces = 0xFE00;
    constexpr struct { Vec3 middle, right, down; } faces[] = {         // directions from the centre, and in the image
        {{1, 0, 0}, {0, 0, -1}, {0, -1, 0}}, {{-1, 0, 0}, {0, 0, 1}, {0, -1, 0}},
        {{0, 1, 0}, {1, 0, 0}, {0, 0, 1}},   {{0, -1, 0}, {1, 0, 0}, {0, 0, -1}},
        {{0, 0, 1}, {1, 0, 0}, {0, -1, 0}},  {{0, 0, -1}, {-1, 0, 0}, {0, -1, 0}},
    };
    ArtFile cube;
    for (const auto& face : faces) {
        const ArtCanvas image = ArtCompute(side, side, [&](f32 u, f32 v) {
            return colorAt(Vec3Normalize(face.middle + face.right * (2 * u - 1) + face.down * (2 * v - 1)));
        });
        const TArray<u8> file = ToDds(image);
        const bool isFirst = cube.empty();
        cube.insert(cube.end(), file.Data() + (isFirst ? 0 : headerSize), file.Data() + file.Count());
    }
    cube[caps2Offset + 1] = cubeWithAllFaces >> 8;             // the low byte is 0
    return cube;
}
