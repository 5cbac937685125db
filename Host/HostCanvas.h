#pragma once
#include "Host/HostFont.h"

#include <cmath>
#include <string_view>
#include <vector>

// A picture that dialogs are drawn into: 24 bits for each pixel, as HostWindowPaint takes it. Colours are 0xRRGGBB.
class HostCanvas {
public:
    enum Align { Left, Centre };

    HostCanvas(s32 width, s32 height, u32 rgb, f64 scale = 1);    // so many pixels for each unit of what is drawn

    void Fill(const HostRect& rect, u32 rgb);
    // A box with round corners and a line of one pixel around it.
    void Box(const HostRect& rect, f32 radius, u32 rgb, u32 line);
    // One line of text, centred from top to bottom, cut at the rectangle's edges.
    void Text(const HostRect& rect, HostFont* font, u32 rgb, std::u16string_view text, Align align = Left);
    void TextAt(s32 x, s32 y, HostFont* font, u32 rgb, std::u16string_view text);

    // Nothing is drawn outside of it.
    void SetClip(const HostRect& rect);
    void ClearClip() { m_clip = {0, 0, m_width, m_height}; }

    const u8* Pixels() const { return m_pixels.data(); }
    u32 Width() const { return u32(ToPixels(m_width)); }
    u32 Height() const { return u32(ToPixels(m_height)); }

private:
    s32 ToPixels(s32 at) const { return s32(std::lround(at * m_scale)); }
    HostRect ToPixels(const HostRect& rect) const;
    void Blend(s32 x, s32 y, u32 rgb, f32 part);
    HostSurface Surface() { return {m_pixels.data(), Width(), Height(), Width() * 3, 3, m_scale}; }

    s32             m_width, m_height;
    f64             m_scale;
    std::vector<u8> m_pixels;
    HostRect        m_clip;
};

// Cuts a text at its line ends, and after the last blank that fits into the width.
std::vector<std::u16string_view> HostTextWrap(HostFont* font, std::u16string_view text, s32 width);
