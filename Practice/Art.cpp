#include "Practice/Art.h"
#include "Engine/Graphics/FntRle.h"
#include "Practice/ArtCanvas.h"

namespace {

using Color = ArtColor;
using Point = ArtPoint;
using Canvas = ArtCanvas;
constexpr Color Rgb(u32 color, f32 alpha = 1) { return ArtRgb(color, alpha); }
constexpr u32 DARK = 0x241A14, EDGE = 0x8E7350, LIGHT = 0xE8D3A6, GLOW = 0xFFF2CF, INK = 0x0E0A08;

// Returns the distance from a rounded box that keeps `inset` pixels from the image's edges.
auto RoundedBox(f32 width, f32 height, f32 inset, f32 radius) {
    return [=](f32 x, f32 y) {
        const f32 dx = std::abs(x - width / 2) - (width / 2 - inset - radius);
        const f32 dy = std::abs(y - height / 2) - (height / 2 - inset - radius);
        return std::hypot(std::max(dx, 0.f), std::max(dy, 0.f)) + std::min(std::max(dx, dy), 0.f) - radius;
    };
}

void DrawIcon(Canvas& canvas, ArtIcon icon, Point corner, f32 size, const Color& color) {
    // The functions below take positions in the icon's square, from 0 to 1.
    auto toCanvas = [&](f32 x, f32 y) { return Point{corner.x + x * size, corner.y + y * size}; };
    const f32 thickness = std::max(1.5f, size / 9);
    auto line = [&](f32 fromX, f32 fromY, f32 toX, f32 toY) {
        canvas.Line(color, toCanvas(fromX, fromY), toCanvas(toX, toY), thickness);
    };
    auto triangle = [&](Point a, Point b, Point c) {
        canvas.Polygon(color, {toCanvas(a.x, a.y), toCanvas(b.x, b.y), toCanvas(c.x, c.y)});
    };
    auto frame = [&] {
        line(.2f, .2f, .8f, .2f);
        line(.8f, .2f, .8f, .8f);
        line(.8f, .8f, .2f, .8f);
        line(.2f, .8f, .2f, .2f);
    };
    auto dot = [&](f32 x, f32 y) { canvas.Line(color, toCanvas(x, y), toCanvas(x, y), thickness * 1.2f); };
    auto disc = [&](f32 diameter) { canvas.Line(color, toCanvas(.5f, .5f), toCanvas(.5f, .5f), size * diameter); };
    auto circle = [&](f32 radius, f32 lineWidth) {
        canvas.Fill(color, [&, centre = toCanvas(.5f, .5f)](f32 x, f32 y) {
            return std::abs(std::hypot(x - centre.x, y - centre.y) - size * radius) - lineWidth / 2;
        });
    };
    auto ring = [&] { circle(.36f, thickness / 1.5f); };
    switch (icon) {
    case ArtIcon::None: break;
    case ArtIcon::Info:
        ring();
        dot(.5f, .33f);
        line(.5f, .48f, .5f, .68f);
        break;
    case ArtIcon::Question:
        ring();
        dot(.5f, .7f);
        line(.41f, .37f, .5f, .31f);
        line(.5f, .31f, .58f, .4f);
        line(.58f, .4f, .5f, .5f);
        line(.5f, .5f, .5f, .56f);
        break;
    case ArtIcon::Warning:
        ring();
        line(.5f, .3f, .5f, .54f);
        dot(.5f, .69f);
        break;
    case ArtIcon::Cross:
        line(.28f, .28f, .72f, .72f);
        line(.72f, .28f, .28f, .72f);
        break;
    case ArtIcon::Close:
        line(.28f, .09f, .72f, .53f);
        line(.72f, .09f, .28f, .53f);
        break;
    case ArtIcon::Up: triangle({.5f, .28f}, {.78f, .68f}, {.22f, .68f}); break;
    case ArtIcon::Down: triangle({.22f, .32f}, {.78f, .32f}, {.5f, .72f}); break;
    case ArtIcon::Left: triangle({.28f, .5f}, {.68f, .22f}, {.68f, .78f}); break;
    case ArtIcon::Right: triangle({.32f, .22f}, {.72f, .5f}, {.32f, .78f}); break;
    case ArtIcon::TickedBox: frame(); [[fallthrough]];
    case ArtIcon::Tick:
        line(.3f, .5f, .45f, .66f);
        line(.45f, .66f, .72f, .32f);
        break;
    case ArtIcon::Box: frame(); break;
    case ArtIcon::SelectedCircle: disc(.36f); [[fallthrough]];
    case ArtIcon::Circle: circle(.33f, thickness); break;
    case ArtIcon::Dot: disc(.4f); break;
    case ArtIcon::Minimise: line(.28f, .7f, .72f, .7f); break;
    case ArtIcon::Restore:
        line(.3f, .4f, .7f, .4f);
        frame();
        break;
    }
}

}  // namespace

static Canvas DrawBox(u32 width, u32 height, ArtBox style, ArtIcon icon) {
    Canvas canvas(width, height);
    const f32 w = f32(width), h = f32(height);
    const f32 radius = std::min(w, h) / 8;
    if (style == ArtBox::Highlight || style == ArtBox::Mark || style == ArtBox::Hover) {
        const f32 inset = style == ArtBox::Highlight ? 1 : 2;
        canvas.Fill(Rgb(GLOW, .16f), RoundedBox(w, h, inset, radius));
        if (style != ArtBox::Hover)
            canvas.Fill(Rgb(GLOW, .8f),
                        [&](f32 x, f32 y) { return std::abs(RoundedBox(w, h, inset + .5f, radius)(x, y)) - .5f; });
        return canvas;
    }
    if (style == ArtBox::Edge) {
        canvas.Fill(Rgb(EDGE), [&](f32 x, f32 y) { return std::abs(RoundedBox(w, h, 1, radius)(x, y)) - .5f; });
        return canvas;
    }
    if (style == ArtBox::Glow) {
        canvas.Fill(Rgb(0x808080), [](f32, f32) { return -1.f; });
        canvas.Fill(Rgb(0xA89E90), RoundedBox(w, h, 1, radius));
        return canvas;
    }
    const bool isButton = style == ArtBox::Raised || style == ArtBox::Pressed;
    u32 face = DARK, edge = EDGE;                 // of Panel and Veil
    if (style == ArtBox::Field)
        edge = LIGHT;
    if (style == ArtBox::Raised)
        face = 0x4A3626, edge = 0xB4946A;
    if (style == ArtBox::Pressed)
        face = 0x6B4F33, edge = LIGHT;
    canvas.Fill(Rgb(INK, .9f), RoundedBox(w, h, 0, radius + 1));
    canvas.Fill(Rgb(edge), RoundedBox(w, h, 1, radius));
    canvas.Fill(Rgb(face), RoundedBox(w, h, 2, radius - 1));
    // Buttons are brighter in their upper half. Panels are slightly transparent.
    if (isButton)
        canvas.Fill(Rgb(0xFFFFFF, .08f), [&](f32 x, f32 y) {
            return std::max(RoundedBox(w, h, 2, radius - 1)(x, y), y - h / 2);
        });
    else
        for (u32 y = 4; y < height - 4; ++y)
            for (u32 x = 4; x < width - 4; ++x) {
                f32& alpha = canvas.pixels[y * width + x].a;
                alpha = std::min(alpha, style == ArtBox::Veil ? .6f : .98f);
            }
    const f32 size = h * .6f;
    DrawIcon(canvas, icon, {w - h / 2 - size, (h - size) / 2}, size, Rgb(LIGHT));
    return canvas;
}

ArtFile ArtDrawBox(u32 width, u32 height, ArtBox style, ArtIcon icon, u32 emptyRows) {
    const Canvas box = DrawBox(width, height - emptyRows, style, icon);
    Canvas canvas(width, height);
    std::ranges::copy(box.pixels, canvas.pixels.begin() + emptyRows * width);
    return canvas.ToTga();
}

ArtFile ArtDrawButton(ArtBox style) {
    constexpr u32 side = 32, inset = 2, edge = 3;
    Canvas canvas = DrawBox(side, side, style, ArtIcon::None);
    canvas.Fill(Rgb(INK, .5f), [](f32 x, f32 y) {
        return std::max(RoundedBox(side, side, inset, side / 8 - 1)(x, y), f32(side - inset - edge) - y);
    });
    return canvas.ToTga();
}

ArtFile ArtDrawSheet(u32 width, u32 height, u32 cellSize, const std::vector<ArtCell>& cells) {
    Canvas canvas(width, height);
    const u32 columns = width / cellSize;
    for (u32 i = 0; i < cells.size(); ++i) {
        const Point corner = {f32(i % columns * cellSize), f32(i / columns * cellSize)};
        DrawIcon(canvas, cells[i].icon, {corner.x + .8f, corner.y + .8f}, f32(cellSize), Rgb(INK, .7f));    // a shadow
        DrawIcon(canvas, cells[i].icon, corner, f32(cellSize), Rgb(cells[i].isHighlighted ? GLOW : LIGHT));
    }
    return canvas.ToTga();
}

ArtFile ArtDrawBar(u32 width, u32 height, u32 color, u32 filledColumns, bool isTranslucent) {
    Canvas canvas(width, height);
    for (u32 y = 0; y < height; ++y) {
        const f32 brightness = 1.15f - .6f * std::abs(f32(y) / f32(height) - .3f);
        Color fillColor = Rgb(color);
        fillColor = {std::min(fillColor.r * brightness, 1.f), std::min(fillColor.g * brightness, 1.f),
                     std::min(fillColor.b * brightness, 1.f), isTranslucent ? .4f : 1.f};
        std::fill_n(canvas.pixels.begin() + y * width, width, Rgb(INK, isTranslucent ? 0 : .7f));
        std::fill_n(canvas.pixels.begin() + y * width, filledColumns, fillColor);
    }
    return canvas.ToTga();
}

// Draws the word at the left edge and returns the opacity of each pixel. `wordWidth` gets the width of the word.
static std::vector<f32> DrawWord(u32 width, u32 height, u32 top, std::string_view word, std::span<const u8> glyphs,
                                 u32& wordWidth) {
    constexpr char firstGlyph = '!';
    constexpr u32 spacing = 16;
    std::vector<f32> opacities(size_t(width) * height);
    u32 left = 0;
    for (char letter : word) {
        FntRle glyph;
        std::span<const u8> remainingGlyphs = glyphs;
        for (char c = firstGlyph; glyph.Open(remainingGlyphs) && c < letter; ++c) {
            glyph.Skip(~0u);
            remainingGlyphs = remainingGlyphs.subspan(glyph.End());
        }
        const FntGlyphHead& head = glyph.Head();
        for (u32 y = 0; y < head.height; ++y)
            for (u32 x = 0; x < head.width; ++x) {
                u8 value = 0;
                glyph.ReadPixel(value);
                if (left + x < width)
                    opacities[(top + head.top + y) * width + left + x] = f32(value) / 255;
            }
        left += head.width + spacing;
    }
    wordWidth = left - spacing;
    return opacities;
}

ArtFile ArtDrawLogo(u32 width, u32 height, std::string_view word, std::span<const u8> glyphs) {
    constexpr u32 fontHeight = 52;
    const u32 top = (height - fontHeight) / 2;
    u32 wordWidth = 0;
    const std::vector<f32> opacities = DrawWord(width, height, top, word, glyphs, wordWidth);
    const s32 left = (s32(width) - s32(wordWidth)) / 2;
    auto getOpacity = [&](s32 x, s32 y) {
        x -= left;
        return x < 0 || y < 0 || x >= s32(width) || y >= s32(height) ? 0.f : opacities[size_t(y) * width + size_t(x)];
    };

    Canvas canvas(width, height);
    const f32 middle = f32(height) / 2, halfWordWidth = f32(wordWidth) / 2;
    for (f32 side : {-1.f, 1.f}) {                // a line with a stud at its inner end
        const f32 inner = f32(width) / 2 + side * (halfWordWidth + 20),
                  outer = f32(width) / 2 + side * (f32(width) / 2 - 8);
        canvas.Line(Rgb(EDGE), {inner, middle}, {outer, middle}, 2);
        canvas.Line(Rgb(LIGHT), {inner, middle}, {inner, middle}, 8);
    }
    constexpr s32 outlineWidth = 3;
    for (s32 y = 0; y < s32(height); ++y)
        for (s32 x = 0; x < s32(width); ++x) {
            f32 outline = 0;
            for (s32 dy = -outlineWidth; dy <= outlineWidth; ++dy)
                for (s32 dx = -outlineWidth; dx <= outlineWidth; ++dx)
                    outline = std::max(
                        outline, getOpacity(x + dx, y + dy) * (1 - std::hypot(f32(dx), f32(dy)) / (outlineWidth + 2)));
            if (outline <= 0)
                continue;
            const f32 depth = std::clamp((f32(y) - f32(top)) / fontHeight, 0.f, 1.f), opacity = getOpacity(x, y);
            const Color gold = {1 - .28f * depth, .93f - .4f * depth, .74f - .5f * depth, 1}, ink = Rgb(INK);
            auto mix = [&](f32 from, f32 to) { return from + (to - from) * opacity; };
            canvas.pixels[size_t(y) * width + size_t(x)] = {mix(ink.r, gold.r), mix(ink.g, gold.g), mix(ink.b, gold.b),
                                                            std::min(outline * 1.6f, 1.f)};
        }
    return canvas.ToTga();
}

ArtFile ArtDrawPointer(u32 size, u32 color) {
    Canvas canvas(size, size);
    const f32 scale = f32(size) / 32;
    // Draws the head and the shaft of the arrow. The tip is the hot spot.
    auto draw = [&](const Color& paint, f32 border) {
        canvas.Polygon(paint, {{-border, -1.5f * border}, {15 * scale + 2 * border, 15 * scale + border},
                               {-border, 21 * scale + 2 * border}});
        canvas.Polygon(paint, {{4 * scale - border, 14 * scale}, {8 * scale + border, 13 * scale},
                               {13 * scale + border, 24 * scale + border}, {9 * scale - border, 26 * scale + border}});
    };
    draw(Rgb(INK), 1.5f);
    draw(Rgb(color), 0);
    return canvas.ToTga();
}
