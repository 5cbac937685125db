#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <vector>

// A line of text is drawn as one long coverage picture, cut into bands of at most 256 columns that lie one above the
// other on texture pages of 256 x 256. Neighbouring bands share a column.
class FntBand {
public:
    // `textHeight` world units are textSize.height pixels; what lies outside the clip rectangle is left out.
    void Init(f32 textHeight, const Vec2& origin, const GrRect& clip, const ImgSize& textSize);

    struct Rect { s32 left; u32 top; s32 right; u32 bottom; };    // text pixels; a band may begin at column -1
    bool IsEmpty() const { return m_left >= m_right; }
    Rect Visible() const { return {s32(m_left), m_top, s32(m_right), m_bottom}; }
    u32  Count() const;
    Rect Get(u32 band) const;
    ImgSize ImageSize(u32 band) const;                            // powers of two; the last band may be narrower

    u32  PageOf(u32 band, GrPointU& offset) const;
    struct Pages { u32 count; ImgSize size, lastSize; u32 levels, lastLevels; };
    Pages GetPages() const;

    // Cleared coverage pictures of a band, the levels one after the other.
    u8*  Clear(const ImgSize& size);
    u8* const* Levels() const { return m_levels.data(); }
    u32  LevelCount() const;

    struct Vertex { Vec3 position; f32 u, v; };
    // Four vertices and six indices for each band; the indices count from the first vertex of their page.
    void BuildQuads(const Vec3& origin, const Vec2& clipCorner, f32 textHeight, const ImgSize& textSize,
                    std::vector<Vertex>& vertices, std::vector<u16>& indices, std::vector<u32>& pageStarts) const;

private:
    u32 ImageWidth() const { return m_right - m_left + 2; }       // a column more on each side
    u32 ImageHeight() const { return m_bottom - m_top + 1; }

    u32 m_width = 0, m_height = 0;                                // of a band
    u32 m_left = 0, m_top = 0, m_right = 0, m_bottom = 0;         // the visible part of the text
    std::vector<u8>  m_pixels;
    std::vector<u8*> m_levels;
};
