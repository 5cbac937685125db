#pragma once
#include "Host/HostFont.h"

#include <cmath>
#include <string_view>
#include <vector>

// An image for drawing dialogs, with 24 bits per pixel, as HostWindowPaint requires. Colours are 0xRRGGBB.
class HostCanvas {
public:
    enum Align { Left, Centre };

    // The size, and all positions, are in units of `scale` pixels.
    HostCanvas(s32 width, s32 height, u32 rgb, f64 scale = 1);

    void Fill(const HostRect& rect, u32 rgb);
    // A box with rounded corners and a border of one unit.
    void Box(const HostRect& rect, f32 radius, u32 rgb, u32 borderRgb);
    // Draws a line of text, vertically centred and clipped to the rectangle.
    void Text(const HostRect& rect, HostFont* font, u32 rgb, std::u16string_view text, Align align = Left);
    void TextAt(s32 x, s32 y, HostFont* font, u32 rgb, std::u16string_view text);

    // Limits drawing to this rectangle.
    void SetClip(const HostRect& rect);
    void ClearClip() { m_clip = {0, 0, m_width, m_height}; }

    const u8* Pixels() const { return m_pixels.data(); }
    u32 Width() const { return u32(ToPixels(m_width)); }
    u32 Height() const { return u32(ToPixels(m_height)); }

private:
    s32 ToPixels(s32 position) const { return s32(std::lround(position * m_scale)); }
    HostRect ToPixels(const HostRect& rect) const;
    void Blend(s32 x, s32 y, u32 rgb, f32 coverage);
    HostSurface Surface() { return {m_pixels.data(), Width(), Height(), Width() * 3, 3, m_scale}; }

    s32             m_width, m_height;
    f64             m_scale;
    std::vector<u8> m_pixels;
    HostRect        m_clip;
};

// Breaks text at newlines and, where a line would be wider than `width`, at the last space that fits.
std::vector<std::u16string_view> HostTextWrap(HostFont* font, std::u16string_view text, s32 width);
