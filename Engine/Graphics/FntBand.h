#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <vector>

// A line of text is drawn as one long coverage image, which is cut into bands of up to 256 columns. The bands are
// stacked on texture pages of 256 x 256 pixels. Neighbouring bands overlap by one column.
class FntBand {
public:
    // `textSize` is in pixels. `textHeight` is the text's height in world units. Anything outside `clip` isn't drawn.
    void Init(f32 textHeight, const Vec2& origin, const GrRect& clip, const ImgSize& textSize);

    struct Rect { s32 left; u32 top; s32 right; u32 bottom; };    // pixels of the text; `left` may be -1
    bool IsEmpty() const { return m_left >= m_right; }
    Rect VisibleRect() const { return {s32(m_left), m_top, s32(m_right), m_bottom}; }
    u32  Count() const;
    Rect Get(u32 band) const;
    ImgSize ImageSize(u32 band) const;                            // powers of two; the last band may be narrower

    // Returns the index of the page that contains the band. `offset` is the band's position on it.
    u32  GetPageIndex(u32 band, GrPointU& offset) const;
    struct PageLayout { u32 count; ImgSize size, lastSize; u32 levelCount, lastLevelCount; };
    PageLayout GetPageLayout() const;

    // The coverage image of one band with all its mip levels. Clear() sets the first level to zeros and returns it.
    u8*  Clear(const ImgSize& size);
    u8* const* Levels() const { return m_levels.data(); }
    u32  LevelCount() const;

    struct Vertex { Vec3 position; f32 u, v; };
    // Writes four vertices and six indices for each band. Indices count from the first vertex of their page.
    // `pageStarts` receives the index of each page's first vertex, followed by the total number of vertices.
    void BuildQuads(const Vec3& origin, const Vec2& clipCorner, f32 textHeight, const ImgSize& textSize,
                    std::vector<Vertex>& vertices, std::vector<u16>& indices, std::vector<u32>& pageStarts) const;

private:
    u32 ImageWidth() const { return m_right - m_left + 2; }       // one extra column on each side
    u32 ImageHeight() const { return m_bottom - m_top + 1; }

    u32 m_width = 0, m_height = 0;                                // of a band's image
    u32 m_left = 0, m_top = 0, m_right = 0, m_bottom = 0;         // the visible part of the text
    std::vector<u8>  m_pixels;
    std::vector<u8*> m_levels;
};
