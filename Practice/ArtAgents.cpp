#include "Practice/ArtAgents.h"

#include "Base/rtl/Math.h"
#include "Engine/AgentView/AvFiles.h"
#include "Practice/ArtPainting.h"

namespace {

// Calls `colorAt(x, y)` for each pixel, with coordinates from -1 to 1.
template <typename ColorAt>
ArtFile PaintPixels(u32 size, ColorAt colorAt) {
    return ArtCompute(size, size, [&](f32 u, f32 v) { return colorAt(2 * u - 1, 2 * v - 1); }).ToTga();
}

// Returns the height of a smooth bump at `position`: 1 in the middle, falling to 0 at a distance of `halfWidth`.
f32 SmoothBump(f32 position, f32 middle, f32 halfWidth) {
    const f32 t = std::clamp(1 - std::fabs(position - middle) / halfWidth, 0.0f, 1.0f);
    return t * t * (3 - 2 * t);
}

// Draws the strips that the bars above characters are made of.
ArtFile DrawBar() {
    enum Strip : u32 { FULL, FULL_HIGHLIGHTED, EMPTY, RIGHT_END, STRIPS };
    constexpr u32 greys[STRIPS] = {0xE0E0E0, 0xFFFFFF, 0x303030, 0x303030};
    constexpr u32 width = 256, stripHeight = 32;
    constexpr f32 border = 6, rowsAboveShadow = 11;
    ArtCanvas canvas(width, STRIPS * stripHeight);
    for (u32 strip = 0; strip < STRIPS; ++strip) {
        const f32 top = f32(strip * stripHeight);
        // Fills the strip, but leaves a margin of `inset` pixels on all sides and `emptyRows` more at the top.
        const auto fill = [&](const ArtColor& color, f32 inset, f32 emptyRows = 0) {
            canvas.Box(color, {inset, top + inset + emptyRows}, {width - inset, top + stripHeight - inset}, 3);
        };
        fill(ArtRgb(0x000000, 0.85f), 0);
        fill(ArtRgb(greys[strip], 0.9f), border);
        fill(ArtRgb(0x000000, 0.25f), border, rowsAboveShadow);    // darkens the lower half
    }
    return canvas.ToTga();
}

ArtFile DrawPointer() {
    ArtCanvas canvas(32, 32);
    canvas.Polygon(ArtRgb(0x000000, 0.8f), {{2, 4}, {30, 4}, {16, 30}});
    canvas.Polygon(0xFFFFFF, {{6.5f, 6.5f}, {25.5f, 6.5f}, {16, 24.5f}});
    return canvas.ToTga();
}

// Returns the depth of a footprint, from 0 to 1, at a point of the texture. The texture has 4 x 2 footprints, and those
// in its left half are wider.
f32 GetFootprintDepth(f32 x, f32 y) {
    const f32 width = x < 0 ? 0.8f : 0.65f;
    // The position within the footprint, from -1 to 1. The toes are at the top.
    const f32 u = std::fmod(x + 1, 0.5f) * 4 - 1;
    const f32 v = std::fmod(y + 1, 1.0f) * 2 - 1;
    const f32 sole = SmoothBump(std::hypot((u - 0.1f * v) / width, (v + 0.3f) / 0.6f), 0, 1);
    const f32 heel = SmoothBump(std::hypot(u / width / 0.8f, (v - 0.55f) / 0.38f), 0, 1);
    return std::min(2 * (sole + heel), 1.0f);
}

// Middle grey leaves the ground unchanged.
ArtFile DrawFootprints() {
    return PaintPixels(128, [](f32 x, f32 y) {
        const f32 grey = 0.5f - (y < 0 ? 0.28f : 0.2f) * GetFootprintDepth(x, y);
        return ArtColor{grey, grey, grey, 1};
    });
}

// Returns a normal map of the footprints: red and green hold the normal's components along the texture's coordinates.
ArtFile DrawFootprintBumps() {
    return PaintPixels(128, [](f32 x, f32 y) {
        constexpr f32 step = 1.0f / 64, steepness = 0.6f;
        const f32 right = (GetFootprintDepth(x + step, y) - GetFootprintDepth(x, y)) * steepness;
        const f32 down = (GetFootprintDepth(x, y + step) - GetFootprintDepth(x, y)) * steepness;
        const f32 size = std::sqrt(right * right + down * down + 1);
        return ArtColor{0.5f + right / size / 2, 0.5f + down / size / 2, 0.5f + 0.5f / size, 1};
    });
}

// Returns the distance from the tail of a speech balloon: a triangle that points down, with its tip at (32, 63). It
// begins at y = 50 and is at most 8 pixels wide.
f32 GetTailDistance(f32 x, f32 y) {
    const f32 fromAxis = std::fabs(x - 32);
    const f32 fromSide = (fromAxis - (63 - y) * 0.55f) * 0.87f;
    const f32 triangle = std::max(fromSide, 50 - y);
    return std::max(triangle, fromAxis - 4);
}

ArtFile DrawBalloon() {
    constexpr ArtColor border = ArtRgb(0xC8B890, 0.95f), face = ArtRgb(0x1C1A18, 0.95f);
    const auto getDistance = [](f32 x, f32 y) {
        return std::min(ArtGetBoxDistance(x, y, {0, 0}, {64, 57}, 4), GetTailDistance(x, y));
    };
    ArtCanvas canvas(64, 64);
    canvas.Fill(border, getDistance);
    canvas.Fill(face, [&](f32 x, f32 y) { return getDistance(x, y) + 1; });    // one pixel smaller
    return canvas.ToTga();
}

ArtFile DrawNamePanel() {
    ArtCanvas canvas(32, 32);
    canvas.Box(ArtRgb(0x8C7C58, 0.8f), {2, 4}, {30, 28}, 4);
    canvas.Box(ArtRgb(0x101010, 0.9f), {3, 5}, {29, 27}, 3);
    return canvas.ToTga();
}

ArtFile DrawPartyIcon() {
    ArtCanvas canvas(16, 16);
    // Fill needs the distance from the outline: `min` joins two shapes, and `max` cuts off the lower part of a circle.
    const auto drawPerson = [&](f32 middle, u32 color) {
        canvas.Fill(color, [middle](f32 x, f32 y) {
            const f32 head = std::hypot(x - middle, y - 5) - 2.4f;
            const f32 shoulders = std::max(std::hypot(x - middle, y - 13) - 4.5f, y - 14);
            return std::min(head, shoulders);
        });
    };
    drawPerson(5.5f, 0xA0A0A0);
    drawPerson(10.5f, 0xFFFFFF);
    return canvas.ToTga();
}

ArtFile DrawNameMarker() {
    ArtCanvas canvas(32, 32);
    canvas.Polygon(0x201000, {{16, 3}, {29, 16}, {16, 29}, {3, 16}});
    canvas.Polygon(0xF0C040, {{16, 6}, {26, 16}, {16, 26}, {6, 16}});
    return canvas.ToTga();
}

using Stroke = std::vector<ArtPoint>;
using Glyph = std::vector<Stroke>;

// A part of an ellipse that is as wide as a digit. `from` and `to` are in full turns, clockwise from the top.
struct Arc {
    f32 centreY, radiusY;
    f32 from, to;
};

// Returns the points of `start`, followed by those of the arc.
Stroke MakeStroke(Stroke start, const Arc& arc) {
    constexpr u32 steps = 16;
    constexpr f32 centreX = 1, radiusX = 1;
    for (u32 i = 0; i <= steps; ++i) {
        const f32 angle = TURN * std::lerp(arc.from, arc.to, f32(i) / steps);
        start.push_back({centreX + radiusX * std::sin(angle), arc.centreY - arc.radiusY * std::cos(angle)});
    }
    return start;
}

// Returns the digits, a minus and a plus. Each is in a box from (0, 0) at the top left to (2, 4) at the bottom right.
std::vector<Glyph> MakeDigits() {
    const Glyph zero = {MakeStroke({}, {.centreY = 2, .radiusY = 2, .from = 0, .to = 1})};
    const Glyph one = {{{0.3f, 0.8f}, {1.2f, 0}, {1.2f, 4}}};
    const Glyph two = {MakeStroke({{2, 4}, {0, 4}}, {.centreY = 1, .radiusY = 1, .from = 0.35f, .to = -0.22f})};
    const Glyph three = {MakeStroke({}, {.centreY = 0.95f, .radiusY = 0.95f, .from = -0.2f, .to = 0.5f}),
                         MakeStroke({}, {.centreY = 2.95f, .radiusY = 1.05f, .from = 0, .to = 0.7f})};
    const Glyph four = {{{1.5f, 4}, {1.5f, 0}, {0, 2.8f}, {2, 2.8f}}};
    const Glyph five = {
        MakeStroke({{1.9f, 0}, {0.3f, 0}}, {.centreY = 2.75f, .radiusY = 1.25f, .from = -0.13f, .to = 0.68f})};
    const Glyph six = {MakeStroke({{1.4f, 0}}, {.centreY = 2.8f, .radiusY = 1.2f, .from = -0.2f, .to = 0.8f})};
    const Glyph seven = {{{0, 0}, {2, 0}, {0.7f, 4}}};
    const Glyph eight = {MakeStroke({}, {.centreY = 0.92f, .radiusY = 0.92f, .from = 0, .to = 1}),
                         MakeStroke({}, {.centreY = 2.92f, .radiusY = 1.08f, .from = 0, .to = 1})};
    const Glyph nine = {MakeStroke({{0.6f, 4}}, {.centreY = 1.2f, .radiusY = 1.2f, .from = 0.3f, .to = 1.3f})};
    const Glyph minus = {{{0.1f, 2.1f}, {1.9f, 2.1f}}};
    const Glyph plus = {{{0, 2.1f}, {2, 2.1f}}, {{1, 1.1f}, {1, 3.1f}}};
    return {zero, one, two, three, four, five, six, seven, eight, nine, minus, plus};
}

// Draws a glyph in the middle half of its cell, because the cells overlap on the screen.
void DrawGlyph(ArtCanvas& cell, const Glyph& glyph, u32 color, f32 thickness) {
    cell.origin = {22, 12};
    cell.scale = 10;
    for (const Stroke& stroke : glyph)
        cell.Path(color, stroke, thickness);
}

// Returns a sheet with the digits, a minus and a plus, all with a black outline.
ArtFile DrawDigits(u32 color) {
    const std::vector<Glyph> glyphs = MakeDigits();
    const auto drawCell = [&](ArtCanvas& cell, u32 index) {
        DrawGlyph(cell, glyphs[index], 0x000000, 1.1f);
        DrawGlyph(cell, glyphs[index], color, 0.6f);
    };
    return ArtPaintSheet({{256, 256}, {64, 64}, u32(glyphs.size())}, drawCell);
}

// Returns the cube texture that metal reflects on maps without a reflection texture: sky above and grass below.
// Directions are relative to the camera.
ArtFile DrawReflection() {
    return ArtComputeCube(16, [](const Vec3& direction) {
        return ArtMix(0x465A3C, 0xE6C8A0, 0.4f + 0.8f * direction.y);
    });
}

// Returns how much each texel darkens the ground below a character: a soft disc.
ArtFile DrawShadow() {
    return PaintPixels(64, [](f32 x, f32 y) {
        const f32 shade = SmoothBump(std::hypot(x, y), 0, 0.95f);
        return ArtColor{shade, shade, shade, 1};
    });
}

constexpr f32 RING_OPACITY = 0.55f;               // gives the ring the same colour as the name above the character

// Returns the ring on the ground around the selected character.
ArtFile DrawRing() {
    return PaintPixels(128, [](f32 x, f32 y) {
        return ArtRgb(0xFFFFFF, RING_OPACITY * SmoothBump(std::hypot(x, y), 0.84f, 0.11f));
    });
}

// Returns the ring for an enemy. It has six teeth that point inwards.
ArtFile DrawHostileRing() {
    return PaintPixels(128, [](f32 x, f32 y) {
        const f32 tooth = std::max(std::cos(6 * std::atan2(y, x)), 0.0f) * 0.1f;
        const f32 radius = 0.86f - tooth, halfWidth = 0.09f + tooth;
        return ArtRgb(0xFFFFFF, RING_OPACITY * SmoothBump(std::hypot(x, y), radius, halfWidth));
    });
}

}  // namespace

void ContentAddAgentArt(std::vector<ContentFile>& files) {
    constexpr u32 reflection = 296939;
    files.push_back({{reflection}, DrawReflection()});
    files.push_back({{AV_FILE_SHADOW}, DrawShadow()});
    files.push_back({{AV_FILE_RING}, DrawRing()});
    files.push_back({{AV_FILE_RING_HOSTILE}, DrawHostileRing()});
    files.push_back({{AV_FILE_BAR}, DrawBar()});
    files.push_back({{AV_FILE_POINTER}, DrawPointer()});
    files.push_back({{AV_FILE_FOOTPRINTS}, DrawFootprints()});
    files.push_back({{AV_FILE_FOOTPRINT_BUMPS}, DrawFootprintBumps()});
    files.push_back({{AV_FILE_PARTY_ICON}, DrawPartyIcon()});
    files.push_back({{AV_FILE_NAME_MARK}, DrawNameMarker()});
    files.push_back({{AV_FILE_NAME_PANEL}, DrawNamePanel()});
    files.push_back({{AV_FILE_BALLOON}, DrawBalloon()});
    files.push_back({{AV_FILE_DIGITS_HEALED}, DrawDigits(0x60E8F0)});
    files.push_back({{AV_FILE_DIGITS_OTHER}, DrawDigits(0xFFFFFF)});
    files.push_back({{AV_FILE_DIGITS_TAKEN}, DrawDigits(0xFF6050)});
    files.push_back({{AV_FILE_DIGITS_DEALT}, DrawDigits(0xFFE040)});
    files.push_back({{AV_FILE_DIGITS_ENERGY}, DrawDigits(0xB080FF)});
}
