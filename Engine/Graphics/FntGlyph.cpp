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

    // Skip the pixels outside the clip rectangle.
    stream.Skip((top - head.top) * head.width + clip.left);
    for (u32 row = top; row < bottom; ++row) {
        u8* target = pixels + size_t(row - clip.top) * pitch;
        for (u32 column = clip.left; column < right; ++column, ++target) {
            u8 value;
            if (!stream.ReadPixel(value))
                return;
            *target = std::max(*target, value);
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

    // Find the first and the last covered column in each quarter of the cell's height.
    std::array<u32, 4> ends{};
    profile.left.fill(FntGlyphProfile::NOTHING);
    for (u32 row = 0; row < head.height; ++row) {
        u32 quarter = std::min((head.top + row) * 4 / cellHeight, 3u);
        for (u32 column = 0; column < head.width; ++column) {
            u8 value;
            if (!stream.ReadPixel(value) || value < threshold)
                continue;
            profile.left[quarter] = std::min(profile.left[quarter], column);
            ends[quarter] = std::max(ends[quarter], column + 1);
        }
    }
    for (u32 i = 0; i < 4; ++i)
        profile.width[i] = ends[i] > 0 ? ends[i] - profile.left[i] : 0;
}

// Moves a position to the right if a glyph there would overlap the text by more than a third of its width. `ends` is
// where the text ends in each quarter of the height.
static u32 LimitOverlap(u32 position, const std::array<u32, 4>& ends, u32 glyphWidth) {
    const u32 maxOverlap = glyphWidth / 3;
    for (u32 end : ends)
        if (end >= maxOverlap)
            position = std::max(position, end - maxOverlap);
    return position;
}

// Moves the pen to the next glyph, and returns its position. A tight glyph moves left until it touches the text before
// it in one of the four quarters of the height, but never past the pen's previous position. Any other glyph begins
// where the text ends.
u32 FntPen::Place(const FntGlyphProfile& profile, u32 gap) {
    const u32 previousPosition = m_position;
    if (!profile.isTight) {
        const u32 textEnd = *std::max_element(m_ends.begin(), m_ends.end());
        m_position = std::max(previousPosition, textEnd) + gap;
        return m_position;
    }
    u32 position = previousPosition, glyphWidth = 0;
    for (u32 i = 0; i < 4; ++i) {
        if (profile.width[i] == 0)
            continue;
        // The glyph's empty columns on the left may overlap the text. But positions can't be negative, so if the text
        // is narrower than these columns, the glyph doesn't overlap it at all.
        const u32 textEnd = m_ends[i], emptyColumns = profile.left[i];
        const u32 minPosition = emptyColumns <= textEnd ? textEnd - emptyColumns : textEnd;
        position = std::max(position, minPosition);
        glyphWidth = std::max(glyphWidth, emptyColumns + profile.width[i]);
    }
    m_position = LimitOverlap(position + gap, m_ends, glyphWidth);
    return m_position;
}

// Adds the glyph to the text at the current position. In the quarters of the height that the glyph reaches, the text
// now ends where the glyph ends. In the others, it ends where the glyph begins. Every end moves right by at least the
// gap, so that the next glyph keeps this distance even if it touches the text in only one quarter.
u32 FntPen::Commit(const FntGlyphProfile& profile, u32 gap) {
    m_position += gap;
    if (!profile.isTight) {
        const u32 previousEnd = *std::max_element(m_ends.begin(), m_ends.end());
        m_ends.fill(std::max(m_position + profile.width[0], previousEnd + gap));
        return m_ends[0];
    }
    for (u32 i = 0; i < 4; ++i) {
        u32 newEnd = m_position;
        const bool isReached = profile.width[i] > 0;
        if (isReached)
            newEnd += profile.left[i] + profile.width[i];
        const u32 previousEnd = m_ends[i];
        m_ends[i] = std::max(newEnd, previousEnd + gap);
    }
    return *std::max_element(m_ends.begin(), m_ends.end());
}

u32 FntPen::Flush(u32 gap) {
    m_position = std::max(m_position, *std::max_element(m_ends.begin(), m_ends.end()));
    u32 end = m_position;
    m_position += gap;
    m_ends.fill(m_position);
    return end;
}
