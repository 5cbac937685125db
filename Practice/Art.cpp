#include "Practice/Art.h"
#include "Engine/Graphics/FntRle.h"
#include "Practice/ArtCanvas.h"

namespace {

using Color = ArtColor;
using Point = ArtPoint;
using Canvas = ArtCanvas;
constexpr Color Rgb(u32 color, f32 alpha = 1) { return ArtRgb(color, alpha); }
constexpr u32 DARK = 0x241A14, EDGE = 0x8E7350, LIGHT = 0xE8D3A6, GLOW = 0xFFF2CF, INK = 0x0E0A08;

// Returns a function that computes the distance of a point from a rounded box, negative inside it. The box is inset by
// `inset` pixels from the image's edges.
auto RoundedBox(f32 width, f32 height, f32 inset, f32 radius) {
    return [=](f32 x, f32 y) {
        const f32 dx = std::abs(x - width / 2) - (width / 2 - inset - radius);
        const f32 dy = std::abs(y - height / 2) - (height / 2 - inset - radius);
        return std::hypot(std::max(dx, 0.f), std::max(dy, 0.f)) + std::min(std::max(dx, dy), 0.f) - radius;
    };
}

// Draws the lines and shapes of an icon. Positions and radii are fractions of the icon's side, from its upper left
// corner.
class IconPen {
public:
    IconPen(Canvas& canvas, Point corner, f32 size, const Color& color)
        : m_canvas(canvas), m_corner(corner), m_size(size), m_color(color), m_thickness(std::max(1.5f, size / 9)) {}

    void Line(Point from, Point to) { m_canvas.Line(m_color, ToCanvas(from), ToCanvas(to), m_thickness); }
    void Dot(Point centre) {
        m_canvas.Line(m_color, ToCanvas(centre), ToCanvas(centre), m_thickness * 1.2f);
    }
    void Triangle(Point a, Point b, Point c) { m_canvas.Polygon(m_color, {ToCanvas(a), ToCanvas(b), ToCanvas(c)}); }
    void Tick() {
        Line({.3f, .5f}, {.45f, .66f});
        Line({.45f, .66f}, {.72f, .32f});
    }
    void Frame() {
        Line({.2f, .2f}, {.8f, .2f});
        Line({.8f, .2f}, {.8f, .8f});
        Line({.8f, .8f}, {.2f, .8f});
        Line({.2f, .8f}, {.2f, .2f});
    }

    // These shapes are centred on the icon.
    void Disc(f32 radius) { m_canvas.Line(m_color, ToCanvas(MIDDLE), ToCanvas(MIDDLE), m_size * 2 * radius); }
    void Circle(f32 radius) { DrawRing(radius, m_thickness); }
    void ThinCircle(f32 radius) { DrawRing(radius, m_thickness / 1.5f); }

private:
    static constexpr Point MIDDLE = {.5f, .5f};

    Point ToCanvas(Point point) const { return {m_corner.x + point.x * m_size, m_corner.y + point.y * m_size}; }
    void DrawRing(f32 radius, f32 lineWidth) {
        const Point centre = ToCanvas(MIDDLE);
        m_canvas.Fill(m_color, [&](f32 x, f32 y) {
            return std::abs(std::hypot(x - centre.x, y - centre.y) - m_size * radius) - lineWidth / 2;
        });
    }

    Canvas& m_canvas;
    const Point m_corner;
    const f32 m_size;
    const Color m_color;
    const f32 m_thickness;
};

// Draws an icon in a square. Positions in the icon are fractions of its side, from the upper left corner.
void DrawIcon(Canvas& canvas, ArtIcon icon, Point corner, f32 size, const Color& color) {
    constexpr f32 signRadius = .36f;              // of the circle around i, ? and !
    IconPen pen(canvas, corner, size, color);
    switch (icon) {
    case ArtIcon::None: break;
    case ArtIcon::Info:
        pen.ThinCircle(signRadius);
        pen.Dot({.5f, .33f});
        pen.Line({.5f, .48f}, {.5f, .68f});
        break;
    case ArtIcon::Question:
        pen.ThinCircle(signRadius);
        pen.Dot({.5f, .7f});
        pen.Line({.41f, .37f}, {.5f, .31f});
        pen.Line({.5f, .31f}, {.58f, .4f});
        pen.Line({.58f, .4f}, {.5f, .5f});
        pen.Line({.5f, .5f}, {.5f, .56f});
        break;
    case ArtIcon::Warning:
        pen.ThinCircle(signRadius);
        pen.Line({.5f, .3f}, {.5f, .54f});
        pen.Dot({.5f, .69f});
        break;
    case ArtIcon::Cross:
        pen.Line({.28f, .28f}, {.72f, .72f});
        pen.Line({.72f, .28f}, {.28f, .72f});
        break;
    case ArtIcon::Close:                          // higher than Cross, to be level with a window's title
        pen.Line({.28f, .09f}, {.72f, .53f});
        pen.Line({.72f, .09f}, {.28f, .53f});
        break;
    case ArtIcon::Up: pen.Triangle({.5f, .28f}, {.78f, .68f}, {.22f, .68f}); break;
    case ArtIcon::Down: pen.Triangle({.22f, .32f}, {.78f, .32f}, {.5f, .72f}); break;
    case ArtIcon::Left: pen.Triangle({.28f, .5f}, {.68f, .22f}, {.68f, .78f}); break;
    case ArtIcon::Right: pen.Triangle({.32f, .22f}, {.72f, .5f}, {.32f, .78f}); break;
    case ArtIcon::Tick: pen.Tick(); break;
    case ArtIcon::Box: pen.Frame(); break;
    case ArtIcon::TickedBox:
        pen.Frame();
        pen.Tick();
        break;
    case ArtIcon::Circle: pen.Circle(.33f); break;
    case ArtIcon::SelectedCircle:
        pen.Disc(.18f);
        pen.Circle(.33f);
        break;
    case ArtIcon::Dot: pen.Disc(.2f); break;
    case ArtIcon::Minimise: pen.Line({.28f, .7f}, {.72f, .7f}); break;
    case ArtIcon::Restore:
        pen.Line({.3f, .4f}, {.7f, .4f});
        pen.Frame();
        break;
    }
}

// Fills a rounded box that is inset by `inset` pixels from the canvas's edges.
void FillBox(Canvas& canvas, const Color& color, f32 inset, f32 radius) {
    canvas.Fill(color, RoundedBox(f32(canvas.width), f32(canvas.height), inset, radius));
}

// Draws the outline of a rounded box, one pixel wide. The box is inset by `inset` pixels from the canvas's edges.
void DrawOutline(Canvas& canvas, const Color& color, f32 inset, f32 radius) {
    const auto getBoxDistance = RoundedBox(f32(canvas.width), f32(canvas.height), inset, radius);
    canvas.Fill(color, [&](f32 x, f32 y) { return std::abs(getBoxDistance(x, y)) - .5f; });
}

// Draws a box with a coloured edge and a dark line around it.
void DrawFramedBox(Canvas& canvas, u32 face, u32 edge, f32 radius) {
    FillBox(canvas, Rgb(INK, .9f), 0, radius + 1);
    FillBox(canvas, Rgb(edge), 1, radius);
    FillBox(canvas, Rgb(face), 2, radius - 1);
}

// Draws a button that is brighter in its upper half.
void DrawButton(Canvas& canvas, u32 face, u32 edge, f32 radius) {
    DrawFramedBox(canvas, face, edge, radius);
    const f32 middle = f32(canvas.height) / 2;
    const auto getFaceDistance = RoundedBox(f32(canvas.width), f32(canvas.height), 2, radius - 1);
    canvas.Fill(Rgb(0xFFFFFF, .08f), [&](f32 x, f32 y) { return std::max(getFaceDistance(x, y), y - middle); });
}

// Draws a panel that is translucent inside its frame.
void DrawPanel(Canvas& canvas, u32 edge, f32 opacity, f32 radius) {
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
static Canvas DrawBox(u32 width, u32 height, ArtBox style, ArtIcon icon) {
    Canvas canvas(width, height);
    const f32 radius = f32(std::min(width, height)) / 8;
    switch (style) {
    case ArtBox::Highlight:
        FillBox(canvas, Rgb(GLOW, .16f), 1, radius);
        DrawOutline(canvas, Rgb(GLOW, .8f), 1.5f, radius);
        return canvas;
    case ArtBox::Mark:
        FillBox(canvas, Rgb(GLOW, .16f), 2, radius);
        DrawOutline(canvas, Rgb(GLOW, .8f), 2.5f, radius);
        return canvas;
    case ArtBox::Hover: FillBox(canvas, Rgb(GLOW, .1f), 2, radius); return canvas;
    case ArtBox::Edge: DrawOutline(canvas, Rgb(EDGE), 1, radius); return canvas;
    case ArtBox::Glow:
        std::ranges::fill(canvas.pixels, Rgb(0x808080));
        FillBox(canvas, Rgb(0xA89E90), 1, radius);
        return canvas;
    case ArtBox::Panel: DrawPanel(canvas, EDGE, .98f, radius); break;
    case ArtBox::Veil: DrawPanel(canvas, EDGE, .6f, radius); break;
    case ArtBox::Field: DrawPanel(canvas, LIGHT, .98f, radius); break;
    case ArtBox::Raised: DrawButton(canvas, 0x4A3626, 0xB4946A, radius); break;
    case ArtBox::Pressed: DrawButton(canvas, 0x6B4F33, LIGHT, radius); break;
    }
    const f32 w = f32(width), h = f32(height);
    const f32 iconSize = h * .6f;
    DrawIcon(canvas, icon, {w - h / 2 - iconSize, (h - iconSize) / 2}, iconSize, Rgb(LIGHT));
    return canvas;
}

ArtFile ArtDrawBox(u32 width, u32 height, ArtBox style, ArtIcon icon, u32 emptyRows) {
    const Canvas box = DrawBox(width, height - emptyRows, style, icon);
    Canvas canvas(width, height);
    std::ranges::copy(box.pixels, canvas.pixels.begin() + emptyRows * width);
    return canvas.ToTga();
}

ArtFile ArtDrawButton(ArtBox style) {
    constexpr u32 side = 32, inset = 2, edgeHeight = 3;
    constexpr f32 edgeTop = side - inset - edgeHeight;
    Canvas canvas = DrawBox(side, side, style, ArtIcon::None);
    const auto getFaceDistance = RoundedBox(side, side, inset, side / 8 - 1);
    canvas.Fill(Rgb(INK, .5f), [&](f32 x, f32 y) { return std::max(getFaceDistance(x, y), edgeTop - y); });
    return canvas.ToTga();
}

// Draws a sheet of icons, each with a shadow.
ArtFile ArtDrawSheet(u32 width, u32 height, u32 cellSize, const std::vector<ArtCell>& cells) {
    Canvas canvas(width, height);
    const u32 columns = width / cellSize;
    for (u32 i = 0; i < cells.size(); ++i) {
        const Point corner = {f32(i % columns * cellSize), f32(i / columns * cellSize)};
        const Point shadowCorner = {corner.x + .8f, corner.y + .8f};
        DrawIcon(canvas, cells[i].icon, shadowCorner, f32(cellSize), Rgb(INK, .7f));
        DrawIcon(canvas, cells[i].icon, corner, f32(cellSize), Rgb(cells[i].isHighlighted ? GLOW : LIGHT));
    }
    return canvas.ToTga();
}

// Draws a bar that is filled from the left. The rest of it is dark, or transparent.
ArtFile ArtDrawBar(u32 width, u32 height, u32 color, u32 filledColumns, bool isTranslucent) {
    const f32 fillOpacity = isTranslucent ? .4f : 1;
    const f32 emptyOpacity = isTranslucent ? 0 : .7f;
    const Color baseColor = Rgb(color);
    Canvas canvas(width, height);
    for (u32 y = 0; y < height; ++y) {
        // Brightest at 30% of the height, like a rounded tube that is lit from above.
        const f32 brightness = 1.15f - .6f * std::abs(f32(y) / f32(height) - .3f);
        const Color fillColor = {std::min(baseColor.r * brightness, 1.f), std::min(baseColor.g * brightness, 1.f),
                                 std::min(baseColor.b * brightness, 1.f), fillOpacity};
        const auto row = canvas.pixels.begin() + y * width;
        std::fill_n(row, width, Rgb(INK, emptyOpacity));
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
static void DrawLogoOrnaments(Canvas& canvas, f32 wordWidth) {
    constexpr f32 wordMargin = 20, edgeMargin = 8;
    const Point middle = {f32(canvas.width) / 2, f32(canvas.height) / 2};
    for (f32 side : {-1.f, 1.f}) {
        const Point inner = {middle.x + side * (wordWidth / 2 + wordMargin), middle.y};
        const Point outer = {middle.x + side * (middle.x - edgeMargin), middle.y};
        canvas.Line(Rgb(EDGE), inner, outer, 2);
        canvas.Line(Rgb(LIGHT), inner, inner, 8);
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
static Color GetLogoColor(f32 depth, f32 letterOpacity, f32 outlineOpacity) {
    const Color gold = {1 - .28f * depth, .93f - .4f * depth, .74f - .5f * depth, 1}, ink = Rgb(INK);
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

    Canvas canvas(width, height);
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
ArtFile ArtDrawPointer(u32 size, u32 color) {
    Canvas canvas(size, size);
    const f32 scale = f32(size) / 32;             // the corners below are in a square of 32 x 32
    // `border` moves the corners outwards, further at the sharp ones.
    const auto drawArrow = [&](const Color& paint, f32 border) {
        const std::vector<Point> head = {{-border, -1.5f * border},
                                         {15 * scale + 2 * border, 15 * scale + border},
                                         {-border, 21 * scale + 2 * border}};
        const std::vector<Point> shaft = {{4 * scale - border, 14 * scale},
                                          {8 * scale + border, 13 * scale},
                                          {13 * scale + border, 24 * scale + border},
                                          {9 * scale - border, 26 * scale + border}};
        canvas.Polygon(paint, head);
        canvas.Polygon(paint, shaft);
    };
    drawArrow(Rgb(INK), 1.5f);
    drawArrow(Rgb(color), 0);
    return canvas.ToTga();
}

