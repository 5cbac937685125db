#include "Engine/Graphics/FntBand.h"

#include <algorithm>
#include <bit>

namespace {

constexpr u32 PAGE_SIDE = 256, MIN_SIDE = 4;

u32 RoundToPowerOfTwo(u32 value) {
    return std::max(std::bit_ceil(value), MIN_SIDE);
}

}  // namespace

// Calculates the visible part of the text and the size of its bands.
void FntBand::Init(f32 textHeight, const Vec2& origin, const GrRect& clip, const ImgSize& textSize) {
    m_left = m_top = m_right = m_bottom = 0;
    const u32 columnCount = textSize.width, rowCount = textSize.height;
    if (columnCount && rowCount && textHeight > 0) {
        f32 textWidth = f32(columnCount) * textHeight / f32(rowCount);
        m_right = columnCount;
        m_bottom = rowCount;
        // Remove the columns and rows outside the clip rectangle. Rows are counted from the top, but y points up.
        auto unitsToColumns = [&](f32 units) { return units * f32(columnCount) / textWidth; };
        auto unitsToRows = [&](f32 units) { return units * f32(rowCount) / textHeight; };
        if (clip.x0 > origin.x)
            m_left = MathFloorU(std::min(unitsToColumns(clip.x0 - origin.x), f32(columnCount)));
        if (origin.x + textWidth > clip.x1)
            m_right = std::min(columnCount, MathCeilU(unitsToColumns(std::max(clip.x1 - origin.x, 0.0f))));
        if (clip.y0 > origin.y)
            m_bottom = rowCount - MathFloorU(std::min(unitsToRows(clip.y0 - origin.y), f32(rowCount)));
        if (origin.y + textHeight > clip.y1)
            m_top = MathFloorU(std::min(unitsToRows(origin.y + textHeight - clip.y1), f32(rowCount)));
        if (m_left >= m_right || m_top >= m_bottom)
            m_left = m_top = m_right = m_bottom = 0;
    }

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
    u32 bandsPerPage = std::max(PAGE_SIDE / m_height, 1u), bandCount = std::max(Count(), 1u);
    u32 bandsOnLastPage = (bandCount - 1) % bandsPerPage + 1;
    PageLayout pages{};
    pages.count = (bandCount + bandsPerPage - 1) / bandsPerPage;
    pages.lastSize = {PAGE_SIDE, RoundToPowerOfTwo(m_height * bandsOnLastPage)};
    if (bandsOnLastPage == 1)                     // a single band may be narrower than a page
        pages.lastSize = {std::max(ImageSize(bandCount - 1).width, m_height), m_height};
    while (pages.lastSize.width > 8 * pages.lastSize.height)      // devices reject textures that are flatter
        pages.lastSize.height *= 2;
    pages.size = pages.count > 1 ? ImgSize{PAGE_SIDE, PAGE_SIDE} : pages.lastSize;
    pages.lastLevelCount =
        std::min(LevelCount(), u32(std::bit_width(std::max(pages.lastSize.width, pages.lastSize.height))));
    pages.levelCount = pages.count > 1 ? LevelCount() : pages.lastLevelCount;
    return pages;
}

u8* FntBand::Clear(const ImgSize& size) {
    if (m_levels.empty()) {                       // most texts are cached and never need the image
        size_t bytes = 0;
        std::vector<size_t> starts;
        for (u32 level = 0; level < LevelCount(); ++level) {
            starts.push_back(bytes);
            bytes += size_t(std::max(m_width >> level, 1u)) * std::max(m_height >> level, 1u);
        }
        m_pixels.resize(bytes);
        for (size_t start : starts)
            m_levels.push_back(&m_pixels[start]);
    }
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
        // Pixel centres are on the quad's left and top edges, and texel centres half a texel further in. These texture
        // coordinates join them, so that each pixel shows exactly one texel.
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
