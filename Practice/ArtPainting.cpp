#include "Practice/ArtPainting.h"
#include "Base/rtl/Array.h"
#include "Base/rtl/Math.h"
#include "Base/rtl/Random.h"
#include "Engine/Graphics/GrImage.h"

#include <string>

namespace {

constexpr u32 INK = 0x0E0A08, BRASS = 0xB4946A;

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

// Draws strokes in a square from -1 to 1, with y pointing down.
class Pen {
public:
    Pen(ArtCanvas& canvas, ArtColor color, ArtPoint centre, f32 radius, f32 border)
        : m_canvas(canvas), m_color(color), m_centre(centre), m_radius(radius), m_border(border) {}

    void Stroke(std::initializer_list<ArtPoint> points, f32 width = 0.1f) { Draw({points}, width); }
    void Dot(ArtPoint centre, f32 radius) { Draw({centre, centre}, 2 * radius); }
    void Arc(ArtPoint centre, f32 radius, f32 from, f32 to, f32 width = 0.1f) {
        constexpr u32 steps = 20;
        std::vector<ArtPoint> points;
        for (u32 i = 0; i <= steps; ++i) {
            const f32 angle = (from + (to - from) * f32(i) / steps) * PI / 180;
            points.push_back({centre.x + radius * std::cos(angle), centre.y + radius * std::sin(angle)});
        }
        Draw(points, width);
    }
    // Fills a convex shape. Its corners are in clockwise order.
    void Solid(std::vector<ArtPoint> corners) {
        std::vector<ArtPoint> canvasCorners;
        for (ArtPoint corner : corners)
            canvasCorners.push_back(ToCanvas(corner));
        m_canvas.Polygon(m_color, canvasCorners);
        corners.push_back(corners[0]);
        Draw(corners, 0.02f);
    }
    void Blade(ArtPoint pommel, ArtPoint tip, f32 width) {
        const ArtPoint direction = {tip.x - pommel.x, tip.y - pommel.y};
        const f32 length = std::hypot(direction.x, direction.y);
        const auto pointOnBlade = [&](f32 along, f32 sideways) {
            return ArtPoint{pommel.x + direction.x * along - direction.y / length * sideways,
                            pommel.y + direction.y * along + direction.x / length * sideways};
        };
        Solid({pointOnBlade(0.28f, -width), pointOnBlade(0.86f, -width), tip, pointOnBlade(0.86f, width),
               pointOnBlade(0.28f, width)});
        Stroke({pointOnBlade(0.24f, -3 * width), pointOnBlade(0.24f, 3 * width)}, width);
        Stroke({pommel, pointOnBlade(0.24f, 0)}, width);
        Dot(pommel, width);
    }

private:
    ArtPoint ToCanvas(ArtPoint p) const { return {m_centre.x + p.x * m_radius, m_centre.y + p.y * m_radius}; }
    void Draw(const std::vector<ArtPoint>& points, f32 width) {
        for (size_t i = 1; i < points.size(); ++i)
            m_canvas.Line(m_color, ToCanvas(points[i - 1]), ToCanvas(points[i]), width * m_radius + m_border);
    }

    ArtCanvas& m_canvas;
    const ArtColor m_color;
    const ArtPoint m_centre;
    const f32 m_radius, m_border;
};

void DrawEmblem(Pen pen, ArtEmblem emblem) {
    switch (emblem) {
    case ArtEmblem::Sword: return pen.Blade({0, 0.9f}, {0, -1}, 0.11f);
    case ArtEmblem::Swords:
    case ArtEmblem::Daggers: {
        const f32 turn = emblem == ArtEmblem::Swords ? 1 : -0.85f;
        for (f32 side : {-1.f, 1.f})
            pen.Blade({0.7f * side, 0.75f * turn}, {-0.75f * side, -0.8f * turn}, 0.08f);
        return;
    }
    case ArtEmblem::Bow:
        pen.Arc({-0.65f, 0}, 1.05f, -60, 60);
        pen.Stroke({{-0.12f, -0.9f}, {-0.55f, 0}, {-0.12f, 0.9f}}, 0.03f);
        pen.Stroke({{-0.7f, 0}, {0.7f, 0}}, 0.06f);
        return pen.Solid({{0.65f, -0.16f}, {1, 0}, {0.65f, 0.16f}});
    case ArtEmblem::Leaf:
        pen.Arc({-0.45f, -0.15f}, 0.93f, -61, 61, 0.08f);
        pen.Arc({0.45f, -0.15f}, 0.93f, 119, 241, 0.08f);
        for (f32 y : {-0.25f, 0.05f, 0.35f})
            pen.Stroke({{-0.25f, y - 0.22f}, {0, y}, {0.25f, y - 0.22f}}, 0.05f);
        return pen.Stroke({{0, -0.55f}, {0, 0.98f}}, 0.07f);
    case ArtEmblem::Moon:
        for (f32 i = 0; i < 5; ++i)
            pen.Arc({0.07f * i, 0}, 0.85f - 0.02f * i, 55 + 4.5f * i, 305 - 4.5f * i);
        return pen.Dot({0.4f, 0}, 0.14f);
    case ArtEmblem::Eye:
        pen.Arc({0, 0.6f}, 1.1f, 213, 327);
        pen.Arc({0, -0.6f}, 1.1f, 33, 147);
        pen.Arc({0, 0}, 0.32f, 0, 360, 0.06f);
        return pen.Dot({0, 0}, 0.15f);
    case ArtEmblem::Lightning:
        pen.Solid({{0.35f, -1}, {0.08f, 0.15f}, {-0.5f, 0.15f}});
        return pen.Solid({{-0.08f, -0.15f}, {0.5f, -0.15f}, {-0.35f, 1}});
    case ArtEmblem::Drum:
        pen.Arc({0, 0}, 0.85f, 0, 360);
        for (f32 i = 0; i < 4; ++i)
            pen.Arc({std::fmod(i, 2.f) * 0.13f - 0.06f, 0}, 0.13f * (i + 1), 180 * i, 180 * i + 180, 0.08f);
        return;
    case ArtEmblem::Banner:
        pen.Stroke({{-0.5f, -0.9f}, {-0.5f, 0.95f}}, 0.09f);
        pen.Solid({{-0.4f, -0.8f}, {0.8f, -0.8f}, {-0.4f, 0.1f}});
        return pen.Solid({{-0.4f, -0.8f}, {0.8f, 0.1f}, {-0.4f, 0.1f}});
    case ArtEmblem::Staff:
        pen.Stroke({{-0.25f, 0.98f}, {-0.25f, -0.55f}});
        pen.Arc({0.1f, -0.55f}, 0.35f, 180, 380);
        return pen.Solid({{0.42f, -0.3f}, {0.62f, 0}, {0.42f, 0.3f}, {0.22f, 0}});
    case ArtEmblem::Book:
        pen.Solid({{-0.85f, -0.6f}, {-0.07f, -0.45f}, {-0.07f, 0.62f}, {-0.85f, 0.47f}});
        return pen.Solid({{0.07f, -0.45f}, {0.85f, -0.6f}, {0.85f, 0.47f}, {0.07f, 0.62f}});
    case ArtEmblem::Star:
        pen.Solid({{0, -1}, {0.2f, 0}, {0, 1}, {-0.2f, 0}});
        pen.Solid({{-1, 0}, {0, -0.2f}, {1, 0}, {0, 0.2f}});
        return pen.Arc({0, 0}, 0.6f, 0, 360, 0.05f);
    case ArtEmblem::Plus:
        pen.Stroke({{-0.55f, 0}, {0.55f, 0}}, 0.14f);
        return pen.Stroke({{0, -0.55f}, {0, 0.55f}}, 0.14f);
    case ArtEmblem::Person:
        pen.Dot({0, -0.45f}, 0.34f);
        return pen.Solid({{-0.45f, 0.05f}, {0.45f, 0.05f}, {0.7f, 0.75f}, {-0.7f, 0.75f}});
    case ArtEmblem::Chest:
        pen.Solid({{-0.6f, -0.6f}, {0.6f, -0.6f}, {0.8f, -0.15f}, {-0.8f, -0.15f}});
        pen.Stroke({{-0.75f, 0}, {0.75f, 0}, {0.75f, 0.6f}, {-0.75f, 0.6f}, {-0.75f, 0}});
        return pen.Dot({0, 0.2f}, 0.13f);
    }
}

// Paints the sky with clouds and the sun. `unit` is the scale of the landscape, in pixels.
void PaintSky(ArtCanvas& canvas, const Land& land, u32 seed, f32 horizonRow, ArtPoint sun, f32 unit) {
    for (u32 y = 0; y < canvas.height; ++y)
        for (u32 x = 0; x < canvas.width; ++x) {
            const f32 u = f32(x) / unit, v = f32(y) / unit,
                      sunDistance = std::hypot(f32(x) - sun.x, f32(y) - sun.y) / unit;
            const f32 cloud = std::sin(26 * v + 2 * std::sin(5 * u + f32(seed))) * std::sin(4 * u + 9 * v + f32(seed));
            // The sky gets brighter towards the horizon.
            ArtColor sky = ArtMix(ArtRgb(land.zenith), ArtRgb(land.glow), std::pow(f32(y) / horizonRow, 1.8f));
            sky = ArtMix(sky, ArtRgb(land.glow), 0.25f * cloud * cloud * cloud);
            // A halo, and the disc of the sun
            const f32 sunlight = 0.6f * std::exp(-7 * sunDistance) + std::max((0.05f - sunDistance) * unit, 0.f);
            canvas.pixels[y * canvas.width + x] = ArtMix(sky, ArtRgb(land.sun), sunlight);
        }
}

// Paints a ridge of hills and everything below it. `nearness` is 0 for the most distant ridge and 1 for the nearest.
// `phase` is a random number that makes the ridges differ.
void PaintRidge(ArtCanvas& canvas, const Land& land, f32 nearness, f32 phase, f32 horizonRow, f32 unit) {
    const f32 height = f32(canvas.height);
    const f32 base = horizonRow + (height - horizonRow) * 0.8f * nearness * nearness;
    const bool hasTrees = land.hasTrees && nearness > 0.5f, hasWater = land.hasWater && nearness < 1;
    const ArtColor color = ArtMix(ArtRgb(land.far), ArtRgb(land.near), nearness);
    for (u32 x = 0; x < canvas.width; ++x) {
        const f32 u = f32(x) / unit;
        // Waves of different lengths with sharp peaks
        f32 elevation = 0;
        for (f32 wave = 1; wave < 20; wave *= 2.3f)
            elevation += (0.64f - std::abs(std::sin(wave * (2.6f * u + phase)))) / wave;
        f32 top = base - elevation * unit * 0.11f * land.ruggedness * (1 - 0.6f * nearness);
        if (hasTrees) {
            // Trees are triangles of different heights.
            const f32 tree = u * (34 - 20 * nearness) + phase;       // its whole part is the tree's number
            top -= (0.5f - std::abs(tree - std::floor(tree) - 0.5f)) * unit * 0.16f * nearness *
                   std::max(std::sin(std::floor(tree) * 2.1f) + 0.4f, 0.f);
        }
        for (u32 y = u32(std::max(top, 0.f)); y < canvas.height; ++y) {
            // Mist lies at the foot of distant hills.
            const f32 depth = (f32(y) - top) / unit;
            ArtColor ground = ArtMix(color, ArtRgb(land.glow), (1 - nearness) * depth * 2.5f);
            if (hasWater && f32(y) > base) {
                const ArtColor reflectedSky =
                    ArtMix(ArtRgb(land.glow), ArtRgb(land.zenith), (f32(y) - horizonRow) / (height - horizonRow) * 2);
                const f32 waves = std::sin(f32(y) * 1.3f + 2 * std::sin(30 * u));
                ground = ArtMix(reflectedSky, ArtRgb(land.sun), 0.2f * waves);
            }
            ArtColor& pixel = canvas.pixels[y * canvas.width + x];
            pixel = ArtMix(pixel, ground, f32(y) + 1 - top);
        }
    }
}

}  // namespace

ArtColor ArtMix(const ArtColor& from, const ArtColor& to, f32 amount) {
    const f32 t = std::clamp(amount, 0.f, 1.f);
    return {std::lerp(from.r, to.r, t), std::lerp(from.g, to.g, t), std::lerp(from.b, to.b, t),
            std::lerp(from.a, to.a, t)};
}

void ArtPaintLand(ArtCanvas& canvas, ArtLand landType, u32 seed, f32 horizon) {
    constexpr u32 ridges = 5;
    const Land& land = LANDS[u32(landType)];
    CRandomLcg random(seed * 7919 + 13);
    const f32 width = f32(canvas.width), height = f32(canvas.height), unit = std::sqrt(width * height);
    const f32 horizonRow = horizon * height;
    const ArtPoint sun = {width * (0.2f + 0.6f * random.NextFloat()), horizonRow - 0.2f * unit};
    PaintSky(canvas, land, seed, horizonRow, sun, unit);
    for (u32 ridge = 0; ridge < ridges; ++ridge)
        PaintRidge(canvas, land, f32(ridge) / (ridges - 1), 100 * random.NextFloat(), horizonRow, unit);
}

void ArtPaintEmblem(ArtCanvas& canvas, ArtEmblem emblem, ArtPoint centre, f32 radius, u32 color) {
    // Strokes visit all pixels of their canvas, so draw on a small one first.
    const u32 size = u32(2.4f * radius) + 4;
    const s32 left = s32(centre.x) - s32(size / 2), top = s32(centre.y) - s32(size / 2);
    const ArtPoint middle = {centre.x - f32(left), centre.y - f32(top)};
    ArtCanvas patch(size, size);
    DrawEmblem({patch, ArtRgb(INK), middle, radius, 2.5f}, emblem);
    DrawEmblem({patch, ArtRgb(color), middle, radius, 0}, emblem);
    for (u32 y = 0; y < size; ++y)
        for (u32 x = 0; x < size; ++x) {
            const u32 canvasX = u32(left) + x, canvasY = u32(top) + y;
            if (canvasX >= canvas.width || canvasY >= canvas.height)
                continue;
            const ArtColor over = patch.pixels[y * size + x];
            const f32 light = 1 - 0.3f * f32(y) / f32(size);       // gold gets darker and redder towards the bottom
            ArtColor& under = canvas.pixels[canvasY * canvas.width + canvasX];
            under = ArtMix(under, {over.r * light, over.g * light * light, over.b * light * light * light, 1}, over.a);
        }
}

void ArtPaintMedallion(ArtCanvas& canvas, ArtEmblem emblem, ArtPoint centre, f32 radius) {
    const auto distance = [=](f32 x, f32 y) { return std::hypot(x - centre.x, y - centre.y); };
    canvas.Fill(ArtRgb(INK, 0.72f), [&](f32 x, f32 y) { return distance(x, y) - radius; });
    canvas.Fill(ArtRgb(0xD8BC84), [&](f32 x, f32 y) { return std::abs(distance(x, y) - radius) - radius / 40 - 0.3f; });
    canvas.Fill(ArtRgb(BRASS, 0.6f), [&](f32 x, f32 y) { return std::abs(distance(x, y) - radius * 0.9f) - 0.2f; });
    ArtPaintEmblem(canvas, emblem, centre, radius * 0.72f);
}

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

void ArtPaintNumber(ArtCanvas& canvas, u32 number, ArtPoint centre, f32 height) {
    const std::string digits = std::to_string(number);
    const f32 scale = height / 20, left = centre.x - 5.5f * scale * f32(digits.size()) - 4.5f * scale;
    for (const auto& [color, width] : {std::pair{INK, 5.f}, {0xF4DFA8u, 2.4f}}) {
        for (size_t i = 0; i < digits.size(); ++i) {
            const std::vector<ArtPoint>& stroke = ArtGetDigit(u32(digits[i] - '0'));
            const ArtPoint corner = {left + 11 * scale * f32(i), centre.y - 10 * scale};
            const auto toCanvas = [&](ArtPoint point) {
                return ArtPoint{corner.x + point.x * scale, corner.y + point.y * scale};
            };
            for (size_t point = 1; point < stroke.size(); ++point)
                canvas.Line(ArtRgb(color), toCanvas(stroke[point - 1]), toCanvas(stroke[point]), width * scale);
        }
    }
}

void ArtShade(ArtCanvas& canvas, f32 fromRow, f32 toRow, f32 opacity) {
    canvas.Fill(ArtRgb(INK, opacity), [=](f32, f32 y) { return 0.5f - (y - fromRow) / (toRow - fromRow); });
}

void ArtPaintBorder(ArtCanvas& canvas, f32 left, f32 top, f32 right, f32 bottom) {
    const auto outside = [=](f32 x, f32 y) { return std::max({left - x, x - right, top - y, y - bottom}); };
    canvas.Fill(ArtRgb(INK), [&](f32 x, f32 y) { return std::abs(outside(x, y) + 2) - 2; });
    canvas.Fill(ArtRgb(BRASS), [&](f32 x, f32 y) { return std::abs(outside(x, y) + 2) - 1; });
}

// Returns an image file of the given type, with all mip levels.
static ArtFile Compress(const ArtCanvas& canvas, ImgFormat format, const char* type) {
    const ImgSize size = {canvas.width, canvas.height};
    const u32 levels = GrImageMaxLevels(size);
    const ImgMipChain plain = GrImageAlloc(IMG_ARGB_8888, size, levels, nullptr);
    const ImgMipChain blocks = GrImageAlloc(format, size, levels, nullptr);
    // A TGA file ends with the pixels, four bytes each, so it serves to convert the canvas.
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

ArtFile ArtComputeCube(u32 side, const std::function<ArtColor(const Vec3& direction)>& colorAt) {
    constexpr u32 headerSize = 128, caps2Offset = 112, cubeWithAllFaces = 0xFE00;
    // The middle of each face, and the directions to the right and down in its image
    constexpr Vec3 faces[][3] = {{{1, 0, 0}, {0, 0, -1}, {0, -1, 0}}, {{-1, 0, 0}, {0, 0, 1}, {0, -1, 0}},
                                 {{0, 1, 0}, {1, 0, 0}, {0, 0, 1}},   {{0, -1, 0}, {1, 0, 0}, {0, 0, -1}},
                                 {{0, 0, 1}, {1, 0, 0}, {0, -1, 0}},  {{0, 0, -1}, {-1, 0, 0}, {0, -1, 0}}};
    ArtFile cube;
    for (const auto& [middle, right, down] : faces) {
        std::vector<u8> pixels;
        for (const ArtColor& c : ArtCompute(side, side, [&](f32 u, f32 v) {
                                     return colorAt(Vec3Normalize(middle + right * (2 * u - 1) + down * (2 * v - 1)));
                                 }).pixels)
            for (f32 channel : {c.b, c.g, c.r, c.a})
                pixels.push_back(u8(std::clamp(channel, 0.f, 1.f) * 255 + 0.5f));
        const u8* level = pixels.data();
        TArray<u8> file;
        GrImageSaveMemory(file, "dds", &level, nullptr, IMG_ARGB_8888, {side, side}, 1);
        cube.insert(cube.end(), file.Data() + (cube.empty() ? 0 : headerSize), file.Data() + file.Count());
    }
    cube[caps2Offset + 1] = cubeWithAllFaces >> 8;
    return cube;
}
