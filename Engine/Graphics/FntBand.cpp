#include "Engine/Graphics/FntBand.h"

#include <algorithm>
#include <bit>

namespace {

constexpr u32 PAGE_SIDE = 256, MIN_SIDE = 4;

u32 RoundToPowerOfTwo(u32 value) {
    return std::max(std::bit_ceil(value), MIN_SIDE);
}

// Returns the columns and rows of a string that are inside the clip rectangle, or an empty area if nothing is visible.
GrRectU GetVisibleArea(f32 textHeight, const Vec2& origin, const GrRect& clip, const ImgSize& textSize) {
    constexpr GrRectU empty = {0, 0, 0, 0};
    const u32 columnCount = textSize.width, rowCount = textSize.height;
    if (!columnCount || !rowCount || !(textHeight > 0))
        return empty;
    const f32 textWidth = f32(columnCount) * textHeight / f32(rowCount);
    const auto unitsToColumns = [&](f32 units) { return units * f32(columnCount) / textWidth; };
    const auto unitsToRows = [&](f32 units) { return units * f32(rowCount) / textHeight; };
    GrRectU visible = {0, 0, columnCount, rowCount};
    if (clip.x0 > origin.x)
        visible.left = MathFloorU(std::min(unitsToColumns(clip.x0 - origin.x), f32(columnCount)));
    if (origin.x + textWidth > clip.x1)
        visible.right = std::min(columnCount, MathCeilU(unitsToColumns(std::max(clip.x1 - origin.x, 0.0f))));
    // Rows are counted from the top, but y points up.
    if (clip.y0 > origin.y)
        visible.bottom = rowCount - MathFloorU(std::min(unitsToRows(clip.y0 - origin.y), f32(rowCount)));
    if (origin.y + textHeight > clip.y1)
        visible.top = MathFloorU(std::min(unitsToRows(origin.y + textHeight - clip.y1), f32(rowCount)));
    return visible.left < visible.right && visible.top < visible.bottom ? visible : empty;
}

// Returns the size of a page that is only as large as its bands, which have the same height and are stacked.
ImgSize GetLastPageSize(u32 bandCount, const ImgSize& lastBand) {
    ImgSize size = {PAGE_SIDE, RoundToPowerOfTwo(lastBand.height * bandCount)};
    // With a single band, the page may be narrower, but it is at least as wide as high.
    if (bandCount == 1)
        size = {std::max(lastBand.width, lastBand.height), lastBand.height};
    constexpr u32 maxAspect = 8;                  // devices reject textures that are flatter
    while (size.width > maxAspect * size.height)
        size.height *= 2;
    return size;
}

// Allocates an image with all its mip levels in `pixels`. Returns the address of each level.
std::vector<u8*> AllocateLevels(const ImgSize& size, u32 levelCount, std::vector<u8>& pixels) {
    std::vector<size_t> offsets;
    size_t byteCount = 0;
    for (u32 level = 0; level < levelCount; ++level) {
        offsets.push_back(byteCount);
        byteCount += size_t(std::max(size.width >> level, 1u)) * std::max(size.height >> level, 1u);
    }
    pixels.resize(byteCount);
    std::vector<u8*> levels;
    for (size_t offset : offsets)
        levels.push_back(&pixels[offset]);
    return levels;
}

}  // namespace

// Calculates the visible part of the text, and the size of the bands into which it is cut.
void FntBand::Init(f32 textHeight, const Vec2& origin, const GrRect& clip, const ImgSize& textSize) {
    const GrRectU visible = GetVisibleArea(textHeight, origin, clip, textSize);
    m_left = visible.left;
    m_top = visible.top;
    m_right = visible.right;
    m_bottom = visible.bottom;
    m_width = RoundToPowerOfTwo(std::min(ImageWidth(), PAGE_SIDE));
    m_height = RoundToPowerOfTwo(std::min(ImageHeight(), PAGE_SIDE));
    m_levels.clear();
}

u32 FntBand::LevelCount() const { return u32(std::bit_width(std::max(m_width, m_height))); }

u32 FntBand::Count() const {
    // Band i begins at column left + i * step - 1.
    const u32 step = m_width - 1, columnCount = m_right - m_left + 1;
    return IsEmpty() ? 0 : (columnCount + step - 1) / step;
}

FntBand::Rect FntBand::Get(u32 band) const {
    s32 left = s32(m_left + band * (m_width - 1)) - 1;
    return {left, m_top, std::min(left + s32(m_width), s32(m_right) + 1), m_bottom};
}

ImgSize FntBand::ImageSize(u32 band) const {
    Rect rect = Get(band);
    return {std::min(m_width, RoundToPowerOfTwo(u32(rect.right - rect.left))), m_height};
}

u32 FntBand::GetPageIndex(u32 band, GrPointU& offset) const {
    u32 bandsPerPage = std::max(PAGE_SIDE / m_height, 1u);
    offset = {0, m_height * (band % bandsPerPage)};
    return band / bandsPerPage;
}

// All pages have the full size, except for the last one: that is only as large as its bands.
FntBand::PageLayout FntBand::GetPageLayout() const {
    const u32 bandsPerPage = std::max(PAGE_SIDE / m_height, 1u), bandCount = std::max(Count(), 1u);
    const u32 bandsOnLastPage = (bandCount - 1) % bandsPerPage + 1;
    PageLayout pages{};
    pages.count = (bandCount + bandsPerPage - 1) / bandsPerPage;
    pages.lastSize = GetLastPageSize(bandsOnLastPage, ImageSize(bandCount - 1));
    const u32 possibleLevelCount = u32(std::bit_width(std::max(pages.lastSize.width, pages.lastSize.height)));
    pages.lastLevelCount = std::min(LevelCount(), possibleLevelCount);
    if (pages.count > 1) {
        pages.size = {PAGE_SIDE, PAGE_SIDE};
        pages.levelCount = LevelCount();
    } else {
        pages.size = pages.lastSize;
        pages.levelCount = pages.lastLevelCount;
    }
    return pages;
}

// The first call allocates the image, because most strings are cached and never need it.
u8* FntBand::Clear(const ImgSize& size) {
    if (m_levels.empty())
        m_levels = AllocateLevels({m_width, m_height}, LevelCount(), m_pixels);
    std::fill_n(m_levels[0], size_t(size.width) * size.height, u8(0));
    return m_levels[0];
}

void FntBand::BuildQuads(const Vec3& origin, const Vec2& clipCorner, f32 textHeight, const ImgSize& textSize,
                         std::vector<Vertex>& vertices, std::vector<u16>& indices,
                         std::vector<u32>& pageStarts) const {
    PageLayout pages = GetPageLayout();
    f32 scale = textHeight / f32(textSize.height);
    f32 x = std::max(origin.x, clipCorner.x), y = std::max(origin.y, clipCorner.y);
    vertices.clear();
    indices.clear();
    pageStarts.assign(1, 0);
    for (u32 band = 0; band < Count(); ++band) {
        Rect rect = Get(band);
        f32 width = f32(rect.right - rect.left), height = f32(rect.bottom - rect.top);
        GrPointU offset;
        u32 page = GetPageIndex(band, offset);
        ImgSize size = page + 1 == pages.count ? pages.lastSize : pages.size;
        if (page + 1 > pageStarts.size())
            pageStarts.push_back(u32(vertices.size()));

        f32 x1 = x + scale * (width - 1), y1 = y + scale * height;
        // The quad's left and top edges pass through pixel centres, but texel centres are half a texel away from the
        // edges of their area. These texture coordinates line up both, so that each pixel shows exactly one texel.
        const f32 left = f32(offset.x) + 0.5f, top = f32(offset.y) + 0.5f;
        f32 u0 = left / f32(size.width), u1 = (left + width - 1) / f32(size.width);
        f32 v0 = top / f32(size.height), v1 = (top + height) / f32(size.height);
        u16 firstVertex = u16(vertices.size() - pageStarts.back());
        vertices.insert(vertices.end(), {{{x, y1, origin.z}, u0, v0}, {{x1, y1, origin.z}, u1, v0},
                                         {{x, y, origin.z}, u0, v1}, {{x1, y, origin.z}, u1, v1}});
        indices.insert(indices.end(), {firstVertex, u16(firstVertex + 1), u16(firstVertex + 2), u16(firstVertex + 2),
                                       u16(firstVertex + 1), u16(firstVertex + 3)});
        x = x1;
    }
    pageStarts.push_back(u32(vertices.size()));
}
