#include "Host/HostCanvas.h"

HostCanvas::HostCanvas(s32 width, s32 height, u32 rgb, f64 scale)
    : m_width(width), m_height(height), m_scale(scale), m_pixels(size_t(Width()) * Height() * 3),
      m_clip{0, 0, width, height} {
    Fill(m_clip, rgb);
}

void HostCanvas::SetClip(const HostRect& rect) {
    m_clip = {std::max(rect.left, 0), std::max(rect.top, 0), std::min(rect.right, m_width),
              std::min(rect.bottom, m_height)};
}

HostRect HostCanvas::ToPixels(const HostRect& rect) const {
    return {ToPixels(rect.left), ToPixels(rect.top), ToPixels(rect.right), ToPixels(rect.bottom)};
}

void HostCanvas::Fill(const HostRect& area, u32 rgb) {
    const HostRect rect = ToPixels(area), clip = ToPixels(m_clip);
    for (s32 y = std::max(rect.top, clip.top); y < std::min(rect.bottom, clip.bottom); ++y)
        for (s32 x = std::max(rect.left, clip.left); x < std::min(rect.right, clip.right); ++x)
            for (u32 channel = 0; channel < 3; ++channel)
                m_pixels[(size_t(y) * Width() + size_t(x)) * 3 + channel] = u8(rgb >> (8 * channel));
}

void HostCanvas::Blend(s32 x, s32 y, u32 rgb, f32 coverage) {
    if (coverage <= 0)
        return;
    u8* pixel = &m_pixels[(size_t(y) * Width() + size_t(x)) * 3];
    for (u32 channel = 0; channel < 3; ++channel) {
        f32 colour = f32(rgb >> (8 * channel) & 0xFF);
        pixel[channel] = u8(f32(pixel[channel]) + (colour - f32(pixel[channel])) * std::min(coverage, 1.0f) + 0.5f);
    }
}

// Returns the distance of a point from the outline of a box with rounded corners. It is negative inside the box. `x`
// and `y` are measured from the centre of the box.
static f32 DistanceFromOutline(f32 x, f32 y, f32 halfWidth, f32 halfHeight, f32 radius) {
    // How far the point is beyond the centre of the circle that rounds the nearest corner.
    const f32 beyondCircleX = std::fabs(x) - halfWidth + radius;
    const f32 beyondCircleY = std::fabs(y) - halfHeight + radius;
    // At most one of these two is nonzero: the first one near the edges and corners, the second one further inside.
    const f32 outerDistance = std::hypot(std::max(beyondCircleX, 0.0f), std::max(beyondCircleY, 0.0f));
    const f32 innerDistance = std::min(std::max(beyondCircleX, beyondCircleY), 0.0f);
    return outerDistance + innerDistance - radius;
}

void HostCanvas::Box(const HostRect& area, f32 radius, u32 rgb, u32 borderRgb) {
    const HostRect rect = ToPixels(area), clip = ToPixels(m_clip);
    const f32 pixelRadius = radius * f32(m_scale), borderWidth = f32(m_scale);
    const f32 halfWidth = f32(rect.Width()) / 2, halfHeight = f32(rect.Height()) / 2;
    const f32 centreX = f32(rect.left) + halfWidth, centreY = f32(rect.top) + halfHeight;
    for (s32 y = std::max(rect.top, clip.top); y < std::min(rect.bottom, clip.bottom); ++y) {
        for (s32 x = std::max(rect.left, clip.left); x < std::min(rect.right, clip.right); ++x) {
            // The distance determines how much of a pixel the border and the inside cover.
            const f32 distance = DistanceFromOutline(f32(x) + 0.5f - centreX, f32(y) + 0.5f - centreY, halfWidth,
                                                     halfHeight, pixelRadius);
            Blend(x, y, borderRgb, 0.5f - distance);
            Blend(x, y, rgb, 0.5f - borderWidth - distance);
        }
    }
}

void HostCanvas::Text(const HostRect& rect, HostFont* font, u32 rgb, std::u16string_view text, Align align) {
    HostRect previousClip = m_clip;
    SetClip({std::max(rect.left, m_clip.left), std::max(rect.top, m_clip.top), std::min(rect.right, m_clip.right),
             std::min(rect.bottom, m_clip.bottom)});
    s32 x = rect.left;
    if (align == Centre)
        x += std::max((rect.Width() - s32(HostFontWidth(font, text.data(), u32(text.size())))) / 2, 0);
    TextAt(x, (rect.top + rect.bottom - s32(HostFontHeight(font))) / 2, font, rgb, text);
    m_clip = previousClip;
}

void HostCanvas::TextAt(s32 x, s32 y, HostFont* font, u32 rgb, std::u16string_view text) {
    HostSurface surface = Surface();
    HostFontDraw(surface, font, x, y, &m_clip, rgb, text.data(), u32(text.size()));
}

// Finds where to break a string that is too long for a single line. Returns the length of the first line, given the
// number of characters that fit. The line ends after a space, which may extend beyond the edge. If there is no space,
// the line has at least one character.
static size_t GetLineLength(std::u16string_view text, size_t fittingLength) {
    const size_t space = text.rfind(u' ', fittingLength);
    if (space != text.npos)
        return space + 1;
    return std::max<size_t>(fittingLength, 1);
}

static void WrapParagraph(HostFont* font, std::u16string_view paragraph, s32 width,
                          std::vector<std::u16string_view>& lines) {
    std::u16string_view rest = paragraph;
    while (true) {
        const size_t fittingLength = HostFontFit(font, rest.data(), u32(rest.size()), u32(std::max(width, 1)));
        if (fittingLength >= rest.size())
            break;
        const size_t lineLength = GetLineLength(rest, fittingLength);
        lines.push_back(rest.substr(0, lineLength));
        rest.remove_prefix(lineLength);
    }
    lines.push_back(rest);
}

std::vector<std::u16string_view> HostTextWrap(HostFont* font, std::u16string_view text, s32 width) {
    std::vector<std::u16string_view> lines;
    size_t begin = 0;
    while (true) {
        const size_t end = std::min(text.find(u'\n', begin), text.size());
        WrapParagraph(font, text.substr(begin, end - begin), width, lines);
        if (end == text.size())
            return lines;
        begin = end + 1;
    }
}
