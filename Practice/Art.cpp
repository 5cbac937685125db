#include "Practice/Art.h"
#include "Engine/Graphics/FntRle.h"
#include "Practice/ArtCanvas.h"

namespace {

using Color = ArtColor;
using Point = ArtPoint;
using Canvas = ArtCanvas;
constexpr Color Rgb(u32 color, f32 alpha = 1) { return ArtRgb(color, alpha); }
constexpr u32 DARK = 0x241A14, EDGE = 0x8E7350, LIGHT = 0xE8D3A6, GLOW = 0xFFF2CF, INK = 0x0E0A08;

// Distance from a box with round corners that keeps `inset` from the picture's edge.
auto RoundBox(f32 width, f32 height, f32 inset, f32 radius) {
    return [=](f32 x, f32 y) {
        const f32 dx = std::abs(x - width / 2) - (width / 2 - inset - radius);
        const f32 dy = std::abs(y - height / 2) - (height / 2 - inset - radius);
        return std::hypot(std::max(dx, 0.f), std::max(dy, 0.f)) + std::min(std::max(dx, dy), 0.f) - radius;
    };
}

void DrawSign(Canvas& canvas, ArtSign sign, Point at, f32 size, const Color& color) {
    auto p = [&](f32 x, f32 y) { return Point{at.x + x * size, at.y + y * size}; };
    const f32 pen = std::max(1.5f, size / 9);
    auto line = [&](Point a, Point b) { canvas.Line(color, a, b, pen); };
    auto frame = [&] {
        line(p(.2f, .2f), p(.8f, .2f)), line(p(.8f, .2f), p(.8f, .8f));
        line(p(.8f, .8f), p(.2f, .8f)), line(p(.2f, .8f), p(.2f, .2f));
    };
    auto circle = [&](f32 radius, f32 thickness) {
        canvas.Fill(color, [&, centre = p(.5f, .5f)](f32 x, f32 y) {
            return std::abs(std::hypot(x - centre.x, y - centre.y) - size * radius) - thickness / 2;
        });
    };
    auto ring = [&] { circle(.36f, pen / 1.5f); };
    auto dot = [&](Point a) { canvas.Line(color, a, a, pen * 1.2f); };
    switch (sign) {
    case ArtSign::None: break;
    case ArtSign::Info: ring(), dot(p(.5f, .33f)), line(p(.5f, .48f), p(.5f, .68f)); break;
    case ArtSign::Question:
        ring(), dot(p(.5f, .7f)), line(p(.41f, .37f), p(.5f, .31f)), line(p(.5f, .31f), p(.58f, .4f));
        line(p(.58f, .4f), p(.5f, .5f)), line(p(.5f, .5f), p(.5f, .56f));
        break;
    case ArtSign::Warning: ring(), line(p(.5f, .3f), p(.5f, .54f)), dot(p(.5f, .69f)); break;
    case ArtSign::Cross: line(p(.28f, .28f), p(.72f, .72f)), line(p(.72f, .28f), p(.28f, .72f)); break;
    case ArtSign::Close: line(p(.28f, .09f), p(.72f, .53f)), line(p(.72f, .09f), p(.28f, .53f)); break;
    case ArtSign::Up: canvas.Polygon(color, {p(.5f, .28f), p(.78f, .68f), p(.22f, .68f)}); break;
    case ArtSign::Down: canvas.Polygon(color, {p(.22f, .32f), p(.78f, .32f), p(.5f, .72f)}); break;
    case ArtSign::Left: canvas.Polygon(color, {p(.28f, .5f), p(.68f, .22f), p(.68f, .78f)}); break;
    case ArtSign::Right: canvas.Polygon(color, {p(.32f, .22f), p(.72f, .5f), p(.32f, .78f)}); break;
    case ArtSign::TickedBox: frame(); [[fallthrough]];
    case ArtSign::Tick: line(p(.3f, .5f), p(.45f, .66f)), line(p(.45f, .66f), p(.72f, .32f)); break;
    case ArtSign::Box: frame(); break;
    case ArtSign::ChosenCircle: canvas.Line(color, p(.5f, .5f), p(.5f, .5f), size * .36f); [[fallthrough]];
    case ArtSign::Circle: circle(.33f, pen); break;
    case ArtSign::Dot: canvas.Line(color, p(.5f, .5f), p(.5f, .5f), size * .4f); break;
    case ArtSign::Minimise: line(p(.28f, .7f), p(.72f, .7f)); break;
    case ArtSign::Restore: line(p(.3f, .4f), p(.7f, .4f)); frame(); break;
    }
}

}  // namespace

static Canvas DrawBox(u32 width, u32 height, ArtBox look, ArtSign sign) {
    Canvas canvas(width, height);
    const f32 w = f32(width), h = f32(height);
    const f32 radius = std::min(w, h) / 8;
    if (look == ArtBox::Highlight || look == ArtBox::Mark || look == ArtBox::Hover) {
        const f32 rim = look == ArtBox::Highlight ? 1 : 2;
        canvas.Fill(Rgb(GLOW, .16f), RoundBox(w, h, rim, radius));
        if (look != ArtBox::Hover)
            canvas.Fill(Rgb(GLOW, .8f),
                        [&](f32 x, f32 y) { return std::abs(RoundBox(w, h, rim + .5f, radius)(x, y)) - .5f; });
        return canvas;
    }
    if (look == ArtBox::Edge) {
        canvas.Fill(Rgb(EDGE), [&](f32 x, f32 y) { return std::abs(RoundBox(w, h, 1, radius)(x, y)) - .5f; });
        return canvas;
    }
    if (look == ArtBox::Glow) {
        canvas.Fill(Rgb(0x808080), [](f32, f32) { return -1.f; });
        canvas.Fill(Rgb(0xA89E90), RoundBox(w, h, 1, radius));
        return canvas;
    }
    const bool isPanel = look <= ArtBox::Field;
    const u32 face = isPanel ? DARK : look == ArtBox::Raised ? 0x4A3626 : 0x6B4F33;
    const u32 edge = look < ArtBox::Field ? EDGE : look == ArtBox::Raised ? 0xB4946A : LIGHT;
    canvas.Fill(Rgb(INK, .9f), RoundBox(w, h, 0, radius + 1));
    canvas.Fill(Rgb(edge), RoundBox(w, h, 1, radius));
    canvas.Fill(Rgb(face), RoundBox(w, h, 2, radius - 1));
    // Dialogs let a little of the world through; buttons catch light on their upper half.
    if (isPanel)
        for (u32 y = 4; y < height - 4; ++y)
            for (u32 x = 4; x < width - 4; ++x) {
                f32& alpha = canvas.pixels[y * width + x].a;
                alpha = std::min(alpha, look == ArtBox::Veil ? .6f : .98f);
            }
    else
        canvas.Fill(Rgb(0xFFFFFF, .08f), [&](f32 x, f32 y) {
            return std::max(RoundBox(w, h, 2, radius - 1)(x, y), y - h / 2);
        });
    const f32 size = h * .6f;
    DrawSign(canvas, sign, {w - h / 2 - size, (h - size) / 2}, size, Rgb(LIGHT));
    return canvas;
}

ArtFile ArtDrawBox(u32 width, u32 height, ArtBox look, ArtSign sign, u32 above) {
    const Canvas box = DrawBox(width, height - above, look, sign);
    Canvas canvas(width, height);
    std::ranges::copy(box.pixels, canvas.pixels.begin() + above * width);
    return canvas.ToTga();
}

ArtFile ArtDrawButton(ArtBox look) {
    constexpr u32 side = 32, rim = 2, edge = 3;
    Canvas canvas = DrawBox(side, side, look, ArtSign::None);
    canvas.Fill(Rgb(INK, .5f), [](f32 x, f32 y) {
        return std::max(RoundBox(side, side, rim, side / 8 - 1)(x, y), f32(side - rim - edge) - y);
    });
    return canvas.ToTga();
}

ArtFile ArtDrawSheet(u32 width, u32 height, u32 cell, const std::vector<ArtCell>& cells) {
    Canvas canvas(width, height);
    const u32 columns = width / cell;
    for (u32 i = 0; i < cells.size(); ++i) {
        const Point at = {f32(i % columns * cell), f32(i / columns * cell)};
        DrawSign(canvas, cells[i].sign, {at.x + .8f, at.y + .8f}, f32(cell), Rgb(INK, .7f));      // a shadow
        DrawSign(canvas, cells[i].sign, at, f32(cell), Rgb(cells[i].lit ? GLOW : LIGHT));
    }
    return canvas.ToTga();
}

ArtFile ArtDrawBar(u32 width, u32 height, u32 color, u32 filled, bool isClear) {
    Canvas canvas(width, height);
    for (u32 y = 0; y < height; ++y) {
        const f32 light = 1.15f - .6f * std::abs(f32(y) / f32(height) - .3f);
        Color c = Rgb(color);
        c = {std::min(c.r * light, 1.f), std::min(c.g * light, 1.f), std::min(c.b * light, 1.f), isClear ? .4f : 1.f};
        std::fill_n(canvas.pixels.begin() + y * width, width, Rgb(INK, isClear ? 0 : .7f));
        std::fill_n(canvas.pixels.begin() + y * width, filled, c);
    }
    return canvas.ToTga();
}

ArtFile ArtDrawLogo(u32 width, u32 height, std::string_view word, std::span<const u8> glyphs) {
    constexpr char firstGlyph = '!';
    constexpr u32 spacing = 16, cell = 52;
    // Coverage of the letters, in a row from the left.
    std::vector<f32> letters(size_t(width) * height);
    const u32 top = (height - cell) / 2;
    u32 right = 0;
    for (char letter : word) {
        FntRle glyph;
        std::span<const u8> rest = glyphs;
        for (char c = firstGlyph; glyph.Open(rest) && c < letter; ++c) {
            glyph.Skip(~0u);
            rest = rest.subspan(glyph.End());
        }
        const FntGlyphHead& head = glyph.Head();
        for (u32 y = 0; y < head.height; ++y)
            for (u32 x = 0; x < head.width; ++x) {
                u8 value = 0;
                glyph.ReadPixel(value);
                if (right + x < width)
                    letters[(top + head.top + y) * width + right + x] = f32(value) / 255;
            }
        right += head.width + spacing;
    }
    const s32 left = (s32(width) - s32(right - spacing)) / 2;
    auto coverage = [&](s32 x, s32 y) {
        x -= left;
        return x < 0 || y < 0 || x >= s32(width) || y >= s32(height) ? 0.f : letters[size_t(y) * width + size_t(x)];
    };

    Canvas canvas(width, height);
    const f32 middle = f32(height) / 2, reach = f32(right - spacing) / 2;
    for (f32 side : {-1.f, 1.f}) {                // a line and a stud on each side
        const f32 from = f32(width) / 2 + side * (reach + 20), to = f32(width) / 2 + side * (f32(width) / 2 - 8);
        canvas.Line(Rgb(EDGE), {from, middle}, {to, middle}, 2);
        canvas.Line(Rgb(LIGHT), {from, middle}, {from, middle}, 8);
    }
    constexpr s32 edge = 3;
    for (s32 y = 0; y < s32(height); ++y)
        for (s32 x = 0; x < s32(width); ++x) {
            f32 around = 0;
            for (s32 dy = -edge; dy <= edge; ++dy)
                for (s32 dx = -edge; dx <= edge; ++dx)
                    around = std::max(around,
                                      coverage(x + dx, y + dy) * (1 - std::hypot(f32(dx), f32(dy)) / (edge + 2)));
            const f32 light = std::clamp((f32(y) - f32(top)) / cell, 0.f, 1.f), face = coverage(x, y);
            const Color gold = {1 - .28f * light, .93f - .4f * light, .74f - .5f * light, 1};
            auto mix = [&](f32 ink, f32 gold) { return ink + (gold - ink) * face; };
            const Color ink = Rgb(INK);
            if (around > 0)
                canvas.pixels[size_t(y) * width + size_t(x)] = {mix(ink.r, gold.r), mix(ink.g, gold.g),
                                                                mix(ink.b, gold.b), std::min(around * 1.6f, 1.f)};
        }
    return canvas.ToTga();
}

ArtFile ArtDrawPointer(u32 size, u32 color) {
    Canvas canvas(size, size);
    const f32 s = f32(size) / 32;
    auto draw = [&](const Color& paint, f32 grow) {
        // Head and shaft of the arrow; the tip is the hot spot.
        canvas.Polygon(paint,
                       {{0 - grow, -1.5f * grow}, {15 * s + 2 * grow, 15 * s + grow}, {0 - grow, 21 * s + 2 * grow}});
        canvas.Polygon(paint, {{4 * s - grow, 14 * s}, {8 * s + grow, 13 * s}, {13 * s + grow, 24 * s + grow},
                               {9 * s - grow, 26 * s + grow}});
    };
    draw(Rgb(INK), 1.5f);
    draw(Rgb(color), 0);
    return canvas.ToTga();
}
