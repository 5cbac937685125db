#include "Engine/Graphics/FntColor.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrInternal.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <map>
#include <memory>
#include <tuple>

namespace {

constexpr u32 EFFECT_STEP = 16;                   // difference in effect coverage between two rows
constexpr u32 MAX_IDLE_FRAMES = 6000;

struct Table {
    FntColorRows rows;
    u32 idleFrames = 0;
};
using Key = std::tuple<ImgFormat, GrColor, u32>;
std::map<Key, std::unique_ptr<Table>>& Tables() {
    static auto* tables = new std::map<Key, std::unique_ptr<Table>>;
    return *tables;
}

struct Rgb { u32 c[3]; };                         // blue, green, red

u32 PackPixel(ImgFormat format, const Rgb& color, u32 alpha) {
    const auto& c = color.c;
    u32 argb = alpha << 24 | std::min(c[2], 255u) << 16 | std::min(c[1], 255u) << 8 | std::min(c[0], 255u);
    return ImgFmtConvertPixel(format, IMG_ARGB_8888, argb);
}

// Fills all rows except row 0. They are for a black shadow or outline, which is visible where the glyph is transparent;
// its coverage increases with each row. `alphas` and `colors` are those of the glyph, by coverage. The formulas are the
// usual ones for a translucent colour over another one.
void BuildEffectRows(FntColorRows& rows, ImgFormat format, const u32 (&alphas)[256], const Rgb (&colors)[256]) {
    for (u32 row = 1; row < std::size(rows); ++row) {
        const u32 effectCoverage = (row - 1) * EFFECT_STEP;
        const u32 effectTransparency = 255 - alphas[effectCoverage];          // as for a glyph with this coverage
        for (u32 coverage = 0; coverage < 256; ++coverage) {
            const u32 glyphAlpha = alphas[coverage];
            const u32 alpha = 255 - effectTransparency * (255 - glyphAlpha) / 255;
            Rgb blended = colors[coverage];       // the effect is black, so it only darkens the glyph
            for (u32& c : blended.c)
                c = alpha ? c * glyphAlpha / alpha : c;
            rows[row][coverage] = PackPixel(format, blended, alpha);
        }
    }
}

// Returns the colour at part / whole of the way between two colours.
Rgb Mix(const Rgb& from, const Rgb& to, s32 part, s32 whole) {
    Rgb mixed;
    for (u32 i = 0; i < 3; ++i)
        mixed.c[i] = u32(s32(from.c[i]) + (s32(to.c[i]) - s32(from.c[i])) * part / whole);
    return mixed;
}

// Returns a brighter colour, which is also a little less saturated.
Rgb Brighten(const Rgb& color) {
    Rgb bright;
    for (u32 i = 0; i < 3; ++i) {
        const u32 otherMaximum = std::max(color.c[(i + 1) % 3], color.c[(i + 2) % 3]);
        bright.c[i] = std::min(255u, (5 * color.c[i] + otherMaximum) / 3);
    }
    return bright;
}

// Calculates the pixels of a colour, by coverage. From the edge of a glyph to its inside, the colour changes from a
// darker one to the plain colour and then to a brighter one. The thresholds divide the coverage into these ranges:
//
//     0 to alphaFrom            transparent
//     alphaFrom to alphaTo      dark, increasingly opaque
//     alphaTo to colorFrom      from dark to plain
//     colorFrom to colorTo      from plain to bright
//     colorTo to 255            bright
//
// If colorFrom isn't above alphaTo, there is no darker colour, and colours begin with the plain one.
void BuildTable(FntColorRows& rows, ImgFormat format, GrColor color, const FntThresholds& thresholds) {
    const u32 opacity = color >> 24, alphaFrom = thresholds.alphaFrom, alphaTo = thresholds.alphaTo;
    const u32 colorFrom = std::max<u32>(thresholds.colorFrom, 1), colorTo = thresholds.colorTo;
    const u32 darkTo = std::min(alphaTo, colorFrom);          // the range from dark to plain is empty at colorFrom
    const Rgb plain{{color & 0xFF, color >> 8 & 0xFF, color >> 16 & 0xFF}}, bright = Brighten(plain);
    Rgb dark;
    for (u32 i = 0; i < 3; ++i)
        dark.c[i] = plain.c[i] * darkTo / colorFrom;          // the longer the range, the darker its beginning
    auto getAlpha = [&](u32 coverage) {
        if (coverage <= alphaFrom)
            return 0u;
        if (coverage >= alphaTo)
            return opacity;
        return (coverage - alphaFrom) * opacity / (alphaTo - alphaFrom);
    };
    auto getColor = [&](u32 coverage) {
        if (coverage <= darkTo)
            return dark;
        if (coverage <= colorFrom)
            return Mix(dark, plain, coverage - darkTo, colorFrom - darkTo);
        if (coverage < colorTo)
            return Mix(plain, bright, coverage - colorFrom, colorTo - colorFrom);
        return bright;
    };

    u32 alphas[256];
    Rgb colors[256];
    for (u32 coverage = 0; coverage < 256; ++coverage) {
        alphas[coverage] = getAlpha(coverage);
        colors[coverage] = getColor(coverage);
        rows[0][coverage] = PackPixel(format, colors[coverage], alphas[coverage]);
    }
    BuildEffectRows(rows, format, alphas, colors);
}

// Finds the index in FntColorRows for each pixel of a coverage image: row * 256 + coverage.
class Coverage {
public:
    Coverage(const u8* pixels, const ImgSize& size) : m_pixels(pixels), m_size(size) {}

    // Returns the index of a pixel. An outline reaches full strength if two of the adjacent pixels are fully covered, a
    // soft shadow if twelve of the pixels around it are.
    u32 GetRowsIndex(u32 effect, u32 x, u32 y) const {
        u32 coverage = m_pixels[y * m_size.width + x];
        switch (effect) {
        case FONT_BOLD: return std::max(coverage, CoverageAt(x - 1, y));
        case FONT_INVERSE: return 255 - coverage;
        case FONT_OUTLINE: return IndexWithEffect(std::min(SumAround(x, y, 1) / 2, 255u), coverage);
        case FONT_SHADOW: return IndexWithEffect(CoverageAt(x - 1, y - 1), coverage);
        case FONT_SHADOW_INVERSE: return IndexWithEffect(CoverageAt(x + 1, y + 1), coverage);
        case FONT_SHADOW_SOFT: return IndexWithEffect(std::min(SumAround(x, y, 2) / 12, 255u), coverage);
        default: return coverage;
        }
    }

private:
    static u32 IndexWithEffect(u32 effect, u32 glyph) {
        return effect ? (effect / EFFECT_STEP + 1) * 256 + glyph : glyph;
    }
    u32 CoverageAt(u32 x, u32 y) const {
        return x < m_size.width && y < m_size.height ? m_pixels[y * m_size.width + x] : 0;
    }
    // Returns the coverage of all pixels up to this distance. Coordinates beyond the left and upper edge wrap around to
    // large numbers, which are outside the image, too.
    u32 SumAround(u32 x, u32 y, u32 distance) const {
        u32 sum = 0;
        for (u32 row = y - distance; row != y + distance + 1; ++row)
            for (u32 column = x - distance; column != x + distance + 1; ++column)
                sum += CoverageAt(column, row);
        return sum;
    }

    const u8* m_pixels;
    const ImgSize m_size;
};

}  // namespace

const FntColorRows& FntColorGetTable(ImgFormat format, GrColor color, const FntThresholds& thresholds) {
    u32 packed;
    std::memcpy(&packed, &thresholds, sizeof(packed));
    std::unique_ptr<Table>& table = Tables()[{format, color, packed}];
    if (!table) {
        table = std::make_unique<Table>();
        BuildTable(table->rows, format, color, thresholds);
    }
    table->idleFrames = 0;
    return table->rows;
}

void FntColorAgeTables(bool freeAll) {
    std::erase_if(Tables(), [&](auto& entry) { return freeAll || ++entry.second->idleFrames > MAX_IDLE_FRAMES; });
}

void FontConvert(u8* const* target, const GrPointU& point, u32 targetWidth, const u8* const* source,
                 const ImgSize& size, u32 levelCount, u32 effects, const FntColorRows& colors, u32 pixelBytes) {
    ASSERT(targetWidth >= size.width && (pixelBytes == 2 || pixelBytes == 4));
    u32 effect = effects & FONT_GLYPH_EFFECTS;
    if (std::popcount(effect) > 1) {
        LogPrintfOnce(LOG_ERROR, __FILE_NAME__, __LINE__, "FontConvert(): No converter available for effects 0x%x",
                      effect);
        effect = 0;
    }
    const u32* rows = &colors[0][0];
    for (u32 level = 0; level < levelCount; ++level) {
        u32 pitch = std::max(targetWidth >> level, 1u) * pixelBytes;
        ImgSize area{std::max(size.width >> level, 1u), std::max(size.height >> level, 1u)};
        u8* targetRow = target[level] + (point.y >> level) * pitch + (point.x >> level) * pixelBytes;
        Coverage coverage(source[level], area);
        for (u32 y = 0; y < area.height; ++y, targetRow += pitch) {
            for (u32 x = 0; x < area.width; ++x)
                std::memcpy(targetRow + x * pixelBytes, &rows[coverage.GetRowsIndex(effect, x, y)], pixelBytes);
        }
    }
}
