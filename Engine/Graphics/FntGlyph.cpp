#include "Engine/Graphics/FntGlyph.h"

#include <algorithm>

void FntGlyphBlit(std::span<const u8> glyph, u8* pixels, u32 pitch, const GrRectU& clip) {
    FntRle stream;
    if (!stream.Open(glyph))
        return;
    const FntGlyphHead& head = stream.Head();
    u32 right = std::min(clip.right, head.width);
    u32 top = std::max(clip.top, head.top), bottom = std::min(clip.bottom, head.top + head.height);
    if (clip.left >= right || top >= bottom)
        return;

    stream.Skip((top - head.top) * head.width + clip.left);
    for (u32 row = top; row < bottom; ++row) {
        u8* to = pixels + size_t(row - clip.top) * pitch;
        for (u32 column = clip.left; column < right; ++column, ++to) {
            u8 value;
            if (!stream.ReadPixel(value))
                return;
            *to = std::max(*to, value);
        }
        stream.Skip(head.width - right + clip.left);
    }
}

void FntGlyphComputeProfile(FntGlyphRecord& record, u32 cellHeight, u32 threshold, bool tight) {
    FntRle stream;
    FntGlyphProfile& profile = record.profile;
    profile = {};
    if (!stream.Open(record.data))
        return;
    const FntGlyphHead& head = stream.Head();
    profile.isTight = tight;
    if (!tight) {
        profile.width.fill(head.width);
        return;
    }

    std::array<u32, 4> end{};
    profile.left.fill(FntGlyphProfile::NOTHING);
    for (u32 row = 0; row < head.height; ++row) {
        u32 quarter = std::min((head.top + row) * 4 / cellHeight, 3u);
        for (u32 column = 0; column < head.width; ++column) {
            u8 value;
            if (!stream.ReadPixel(value) || value < threshold)
                continue;
            profile.left[quarter] = std::min(profile.left[quarter], column);
            end[quarter] = std::max(end[quarter], column + 1);
        }
    }
    for (u32 i = 0; i < 4; ++i)
        profile.width[i] = end[i] > 0 ? end[i] - profile.left[i] : 0;
}

u32 FntPen::Place(const FntGlyphProfile& profile, u32 gap) {
    if (!profile.isTight) {
        m_position = std::max(m_position, *std::max_element(m_extent.begin(), m_extent.end())) + gap;
        return m_position;
    }
    u32 reach = 0;
    for (u32 i = 0; i < 4; ++i) {
        if (profile.width[i] == 0)
            continue;
        u32 room = profile.left[i] > m_extent[i] ? m_extent[i] : m_extent[i] - profile.left[i];
        m_position = std::max(m_position, room);
        reach = std::max(reach, profile.left[i] + profile.width[i]);
    }
    m_position += gap;
    for (u32 extent : m_extent) {
        if (extent >= reach / 3)
            m_position = std::max(m_position, extent - reach / 3);
    }
    return m_position;
}

u32 FntPen::Commit(const FntGlyphProfile& profile, u32 gap) {
    m_position += gap;
    if (!profile.isTight) {
        m_extent.fill(
            std::max(m_position + profile.width[0], *std::max_element(m_extent.begin(), m_extent.end()) + gap));
        return m_extent[0];
    }
    for (u32 i = 0; i < 4; ++i) {
        u32 end = profile.width[i] ? m_position + profile.left[i] + profile.width[i] : m_position;
        m_extent[i] = std::max(end, m_extent[i] + gap);
    }
    return *std::max_element(m_extent.begin(), m_extent.end());
}

u32 FntPen::Flush(u32 gap) {
    m_position = std::max(m_position, *std::max_element(m_extent.begin(), m_extent.end()));
    u32 end = m_position;
    m_position += gap;
    m_extent.fill(m_position);
    return end;
}
