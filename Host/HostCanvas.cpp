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

void HostCanvas::Box(const HostRect& area, f32 radius, u32 rgb, u32 borderRgb) {
    const HostRect rect = ToPixels(area), clip = ToPixels(m_clip);
    radius *= f32(m_scale);
    // The distance from the outline determines how much of a pixel the border and the inside cover.
    f32 halfWidth = f32(rect.Width()) / 2, halfHeight = f32(rect.Height()) / 2;
    f32 centreX = f32(rect.left) + halfWidth, centreY = f32(rect.top) + halfHeight;
    for (s32 y = std::max(rect.top, clip.top); y < std::min(rect.bottom, clip.bottom); ++y) {
        for (s32 x = std::max(rect.left, clip.left); x < std::min(rect.right, clip.right); ++x) {
            f32 cornerX = std::fabs(f32(x) + 0.5f - centreX) - halfWidth + radius;
            f32 cornerY = std::fabs(f32(y) + 0.5f - centreY) - halfHeight + radius;
            f32 cornerDistance = std::hypot(std::max(cornerX, 0.0f), std::max(cornerY, 0.0f));
            f32 distance = cornerDistance + std::min(std::max(cornerX, cornerY), 0.0f) - radius;
            Blend(x, y, borderRgb, 0.5f - distance);
            Blend(x, y, rgb, 0.5f - f32(m_scale) - distance);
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

// Breaks the text into lines, at spaces where possible. A line keeps the space that it ends with.
std::vector<std::u16string_view> HostTextWrap(HostFont* font, std::u16string_view text, s32 width) {
    std::vector<std::u16string_view> lines;
    size_t begin = 0;
    do {
        size_t end = std::min(text.find(u'\n', begin), text.size());
        while (true) {
            size_t fitEnd = begin + HostFontFit(font, text.data() + begin, u32(end - begin), u32(std::max(width, 1)));
            if (fitEnd >= end)
                break;
            size_t space = text.rfind(u' ', fitEnd);
            size_t next = space == text.npos || space < begin ? std::max(fitEnd, begin + 1) : space + 1;
            lines.push_back(text.substr(begin, next - begin));
            begin = next;
        }
        lines.push_back(text.substr(begin, end - begin));
        begin = end + 1;
    } while (begin <= text.size());
    return lines;
}
