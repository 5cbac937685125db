#include "Practice/Art.h"
#include "Engine/Graphics/FntRle.h"
#include "Practice/ArtCanvas.h"

namespace {

using namespace Palette;

// Draws an icon in a square. Positions in the icon are fractions of its side, from the upper left corner.
void DrawIcon(ArtCanvas& canvas, ArtIcon icon, ArtPoint corner, f32 size, const ArtColor& color) {
    constexpr ArtPoint middle = {.5f, .5f};
    const f32 thickness = std::max(1.5f, size / 9) / size;
    canvas.origin = corner;
    canvas.scale = size;
    const auto path = [&](const std::vector<ArtPoint>& points) { canvas.Path(color, points, thickness); };
    const auto dot = [&](ArtPoint centre) { canvas.Disc(color, centre, thickness * .6f); };
    // The circle around i, ? and !
    const auto drawSign = [&] { canvas.Ring(color, middle, .36f, thickness / 1.5f); };
    const auto drawTick = [&] { path({{.3f, .5f}, {.45f, .66f}, {.72f, .32f}}); };
    const auto drawFrame = [&] { path({{.2f, .2f}, {.8f, .2f}, {.8f, .8f}, {.2f, .8f}, {.2f, .2f}}); };
    switch (icon) {
    case ArtIcon::None: break;
    case ArtIcon::Info:
        drawSign();
        dot({.5f, .33f});
        path({{.5f, .48f}, {.5f, .68f}});
        break;
    case ArtIcon::Question:
        drawSign();
        dot({.5f, .7f});
        path({{.41f, .37f}, {.5f, .31f}, {.58f, .4f}, {.5f, .5f}, {.5f, .56f}});
        break;
    case ArtIcon::Warning:
        drawSign();
        path({{.5f, .3f}, {.5f, .54f}});
        dot({.5f, .69f});
        break;
    case ArtIcon::Cross:
        path({{.28f, .28f}, {.72f, .72f}});
        path({{.72f, .28f}, {.28f, .72f}});
        break;
    case ArtIcon::Close:                          // higher than Cross, to be level with a window's title
        path({{.28f, .09f}, {.72f, .53f}});
        path({{.72f, .09f}, {.28f, .53f}});
        break;
    case ArtIcon::Up: canvas.Polygon(color, {{.5f, .28f}, {.78f, .68f}, {.22f, .68f}}); break;
    case ArtIcon::Down: canvas.Polygon(color, {{.22f, .32f}, {.78f, .32f}, {.5f, .72f}}); break;
    case ArtIcon::Left: canvas.Polygon(color, {{.28f, .5f}, {.68f, .22f}, {.68f, .78f}}); break;
    case ArtIcon::Right: canvas.Polygon(color, {{.32f, .22f}, {.72f, .5f}, {.32f, .78f}}); break;
    case ArtIcon::Tick: drawTick(); break;
    case ArtIcon::Box: drawFrame(); break;
    case ArtIcon::TickedBox:
        drawFrame();
        drawTick();
        break;
    case ArtIcon::Circle: canvas.Ring(color, middle, .33f, thickness); break;
    case ArtIcon::SelectedCircle:
        canvas.Disc(color, middle, .18f);
        canvas.Ring(color, middle, .33f, thickness);
        break;
    case ArtIcon::Dot: canvas.Disc(color, middle, .2f); break;
    case ArtIcon::Minimise: path({{.28f, .7f}, {.72f, .7f}}); break;
    case ArtIcon::Restore:
        path({{.3f, .4f}, {.7f, .4f}});
        drawFrame();
        break;
    }
}

// Draws a box with a coloured edge and a dark line around it.
void DrawFramedBox(ArtCanvas& canvas, u32 face, u32 edge, f32 radius) {
    canvas.InnerBox(ArtRgb(INK, .9f), 0, radius + 1);
    canvas.InnerBox(edge, 1, radius);
    canvas.InnerBox(face, 2, radius - 1);
}

// Draws a button that is brighter in its upper half.
void DrawButton(ArtCanvas& canvas, u32 face, u32 edge, f32 radius) {
    DrawFramedBox(canvas, face, edge, radius);
    const f32 width = f32(canvas.width), height = f32(canvas.height);
    canvas.Fill(ArtRgb(WHITE, .08f), [&](f32 x, f32 y) {
        return std::max(ArtGetBoxDistance(x, y, {2, 2}, {width - 2, height - 2}, radius - 1), y - height / 2);
    });
}

// Draws a panel that is translucent inside its frame.
void DrawPanel(ArtCanvas& canvas, u32 edge, f32 opacity, f32 radius) {
    constexpr u32 frameWidth = 4;
    DrawFramedBox(canvas, DARK, edge, radius);
    for (u32 y = frameWidth; y < canvas.height - frameWidth; ++y)
        for (u32 x = frameWidth; x < canvas.width - frameWidth; ++x) {
            f32& alpha = canvas.pixels[y * canvas.width + x].a;
            alpha = std::min(alpha, opacity);
        }
}

}  // namespace

// Draws a box that fills its canvas. Panels and buttons can have an icon on the right. The gap between the icon and the
// right edge is half of the box's height.
static ArtCanvas DrawBox(u32 width, u32 height, ArtBox style, ArtIcon icon) {
    ArtCanvas canvas(width, height);
    const f32 radius = f32(std::min(width, height)) / 8;
    switch (style) {
    case ArtBox::Highlight:
        canvas.InnerBox(ArtRgb(GLOW, .16f), 1, radius);
        canvas.InnerBox(ArtRgb(GLOW, .8f), 1, radius + .5f, 1);
        return canvas;
    case ArtBox::Mark:
        canvas.InnerBox(ArtRgb(GLOW, .16f), 2, radius);
        canvas.InnerBox(ArtRgb(GLOW, .8f), 2, radius + .5f, 1);
        return canvas;
    case ArtBox::Hover: canvas.InnerBox(ArtRgb(GLOW, .1f), 2, radius); return canvas;
    case ArtBox::Edge: canvas.InnerBox(BRONZE, .5f, radius + .5f, 1); return canvas;
    case ArtBox::Glow:
        std::ranges::fill(canvas.pixels, ArtColor(0x808080));
        canvas.InnerBox(0xA89E90, 1, radius);
        return canvas;
    case ArtBox::Panel: DrawPanel(canvas, BRONZE, .98f, radius); break;
    case ArtBox::Veil: DrawPanel(canvas, BRONZE, .6f, radius); break;
    case ArtBox::Field: DrawPanel(canvas, LIGHT, .98f, radius); break;
    case ArtBox::Raised: DrawButton(canvas, WOOD, BRASS, radius); break;
    case ArtBox::Pressed: DrawButton(canvas, 0x6B4F33, LIGHT, radius); break;
    }
    const f32 w = f32(width), h = f32(height);
    const f32 iconSize = h * .6f;
    DrawIcon(canvas, icon, {w - h / 2 - iconSize, (h - iconSize) / 2}, iconSize, LIGHT);
    return canvas;
}

ArtFile ArtDrawBox(u32 width, u32 height, ArtBox style, ArtIcon icon, u32 emptyRows) {
    const ArtCanvas box = DrawBox(width, height - emptyRows, style, icon);
    ArtCanvas canvas(width, height);
    std::ranges::copy(box.pixels, canvas.pixels.begin() + emptyRows * width);
    return canvas.ToTga();
}

ArtFile ArtDrawButton(ArtBox style) {
    constexpr u32 side = 32;
    constexpr f32 inset = 2, faceEnd = side - inset, edgeTop = faceEnd - 3;
    ArtCanvas canvas = DrawBox(side, side, style, ArtIcon::None);
    canvas.Fill(ArtRgb(INK, .5f), [&](f32 x, f32 y) {
        return std::max(ArtGetBoxDistance(x, y, {inset, inset}, {faceEnd, faceEnd}, side / 8 - 1), edgeTop - y);
    });
    return canvas.ToTga();
}

// Draws a sheet of icons, each with a shadow.
ArtFile ArtDrawSheet(u32 width, u32 height, u32 cellSize, const std::vector<ArtCell>& cells) {
    return ArtPaintSheet({{width, height}, {cellSize, cellSize}, u32(cells.size())}, [&](ArtCanvas& cell, u32 index) {
        const auto [icon, isHighlighted] = cells[index];
        DrawIcon(cell, icon, {.8f, .8f}, f32(cellSize), ArtRgb(INK, .7f));
        DrawIcon(cell, icon, {0, 0}, f32(cellSize), isHighlighted ? GLOW : LIGHT);
    });
}

// Draws a bar that is filled from the left. The rest of it is dark, or transparent.
ArtFile ArtDrawBar(u32 width, u32 height, u32 color, u32 filledColumns, bool isTranslucent) {
    const f32 fillOpacity = isTranslucent ? .4f : 1;
    const f32 emptyOpacity = isTranslucent ? 0 : .7f;
    const ArtColor baseColor = color;
    ArtCanvas canvas(width, height);
    for (u32 y = 0; y < height; ++y) {
        // Brightest at 30% of the height, like a rounded tube that is lit from above.
        const f32 brightness = 1.15f - .6f * std::abs(f32(y) / f32(height) - .3f);
        const ArtColor fillColor = {std::min(baseColor.r * brightness, 1.f), std::min(baseColor.g * brightness, 1.f),
                                    std::min(baseColor.b * brightness, 1.f), fillOpacity};
        const auto row = canvas.pixels.begin() + y * width;
        std::fill_n(row, width, ArtRgb(INK, emptyOpacity));
        std::fill_n(row, filledColumns, fillColor);
    }
    return canvas.ToTga();
}

struct WordImage {
    std::vector<f32> opacities;                   // of each pixel
    u32 wordWidth;
};

// Draws the word at the left edge of an image.
static WordImage DrawWord(u32 width, u32 height, u32 top, std::string_view word, std::span<const u8> glyphs) {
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
    return {std::move(opacities), left - spacing};
}

// Draws a line with a stud at its inner end, on both sides of the word.
static void DrawLogoOrnaments(ArtCanvas& canvas, f32 wordWidth) {
    constexpr f32 wordMargin = 20, edgeMargin = 8;
    const ArtPoint middle = {f32(canvas.width) / 2, f32(canvas.height) / 2};
    for (f32 side : {-1.f, 1.f}) {
        const ArtPoint inner = {middle.x + side * (wordWidth / 2 + wordMargin), middle.y};
        const ArtPoint outer = {middle.x + side * (middle.x - edgeMargin), middle.y};
        canvas.Line(BRONZE, inner, outer, 2);
        canvas.Line(LIGHT, inner, inner, 8);
    }
}

// Returns the opacity of the letters' outline at a pixel. It fades with the distance from the letters.
// `getLetterOpacity(x, y)` returns the opacity of the letters themselves.
template <typename GetLetterOpacity>
static f32 GetOutlineOpacity(s32 x, s32 y, GetLetterOpacity getLetterOpacity) {
    constexpr s32 outlineWidth = 3;
    constexpr f32 fadeDistance = outlineWidth + 2;     // greater than the distance of the corners visited below
    constexpr f32 strength = 1.6f;
    f32 opacity = 0;
    for (s32 dy = -outlineWidth; dy <= outlineWidth; ++dy)
        for (s32 dx = -outlineWidth; dx <= outlineWidth; ++dx) {
            const f32 nearness = 1 - std::hypot(f32(dx), f32(dy)) / fadeDistance;
            opacity = std::max(opacity, getLetterOpacity(x + dx, y + dy) * nearness);
        }
    return std::min(opacity * strength, 1.f);
}

// Returns the colour of a pixel in the word: gold letters over a dark outline. `depth` goes from 0 at the top of the
// letters to 1 at their bottom, where the gold is darker.
static ArtColor GetLogoColor(f32 depth, f32 letterOpacity, f32 outlineOpacity) {
    const ArtColor gold = {1 - .28f * depth, .93f - .4f * depth, .74f - .5f * depth, 1}, ink = INK;
    const auto mix = [&](f32 from, f32 to) { return from + (to - from) * letterOpacity; };
    return {mix(ink.r, gold.r), mix(ink.g, gold.g), mix(ink.b, gold.b), outlineOpacity};
}

// Draws a word in gold letters, in the middle of the image and between two ornaments.
ArtFile ArtDrawLogo(u32 width, u32 height, std::string_view word, std::span<const u8> glyphs) {
    constexpr u32 fontHeight = 52;
    const u32 top = (height - fontHeight) / 2;
    const auto [opacities, wordWidth] = DrawWord(width, height, top, word, glyphs);
    const s32 left = (s32(width) - s32(wordWidth)) / 2;
    const auto getLetterOpacity = [&](s32 x, s32 y) {
        const s32 column = x - left;              // DrawWord has drawn the word at the left edge
        if (column < 0 || y < 0 || column >= s32(width) || y >= s32(height))
            return 0.f;
        return opacities[size_t(y) * width + size_t(column)];
    };

    ArtCanvas canvas(width, height);
    DrawLogoOrnaments(canvas, f32(wordWidth));
    for (s32 y = 0; y < s32(height); ++y) {
        const f32 depth = std::clamp((f32(y) - f32(top)) / fontHeight, 0.f, 1.f);
        for (s32 x = 0; x < s32(width); ++x) {
            const f32 outlineOpacity = GetOutlineOpacity(x, y, getLetterOpacity);
            if (outlineOpacity > 0)
                canvas.pixels[size_t(y) * width + size_t(x)] =
                    GetLogoColor(depth, getLetterOpacity(x, y), outlineOpacity);
        }
    }
    return canvas.ToTga();
}

// Draws an arrow whose tip, the pointer's hot spot, is in the upper left corner.
ArtFile ArtDrawPointer(u32 color) {
    ArtCanvas canvas(32, 32);
    // `border` moves the corners outwards, further at the sharp ones.
    const auto drawArrow = [&](u32 paint, f32 border) {
        canvas.Polygon(paint, {{-border, -1.5f * border}, {15 + 2 * border, 15 + border}, {-border, 21 + 2 * border}});
        canvas.Polygon(paint,
                       {{4 - border, 14}, {8 + border, 13}, {13 + border, 24 + border}, {9 - border, 26 + border}});
    };
    drawArrow(INK, 1.5f);
    drawArrow(color, 0);
    return canvas.ToTga();
}
