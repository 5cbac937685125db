#include "Engine/Graphics/FntColor.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrInternal.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <memory>
#include <tuple>

namespace {

constexpr u32 EFFECT_STEP = 16;                   // of effect coverage, from row to row
constexpr u32 IDLE_FRAMES = 6000;

struct Table {
    FntColorRows rows;
    u32 idleFrames = 0;
};
using Key = std::tuple<ImgFormat, GrColor, u32>;
std::map<Key, std::unique_ptr<Table>>& Tables() {
    static auto* tables = new std::map<Key, std::unique_ptr<Table>>;
    return *tables;
}

struct Rgb { u32 c[3]; };

void Build(FntColorRows& rows, ImgFormat format, GrColor color, const FntThresholds& t) {
    const Rgb plain{{color & 0xFF, color >> 8 & 0xFF, color >> 16 & 0xFF}};
    const u32 opacity = color >> 24;
    const u32 colorFrom = std::max<u32>(t.colorFrom, 1);
    Rgb dark, bright;
    for (u32 k = 0; k < 3; ++k) {
        dark.c[k] = plain.c[k] * std::min<u32>(t.alphaTo, colorFrom) / colorFrom;
        u32 other = std::max(plain.c[(k + 1) % 3], plain.c[(k + 2) % 3]);
        bright.c[k] = std::min(255u, (5 * plain.c[k] + other) / 3);
    }
    auto mix = [](const Rgb& a, const Rgb& b, s32 part, s32 whole) {
        Rgb out;
        for (u32 k = 0; k < 3; ++k)
            out.c[k] = u32(s32(a.c[k]) + (s32(b.c[k]) - s32(a.c[k])) * part / whole);
        return out;
    };

    u32 alphas[256];
    Rgb colors[256];
    for (u32 v = 0; v < 256; ++v) {
        alphas[v] = v <= t.alphaFrom ? 0
                    : v >= t.alphaTo ? opacity
                                     : (v - t.alphaFrom) * opacity / (t.alphaTo - t.alphaFrom);
        if (v > colorFrom)
            colors[v] = v < t.colorTo ? mix(plain, bright, v - colorFrom, t.colorTo - colorFrom) : bright;
        else
            colors[v] = v <= t.alphaTo ? dark : mix(dark, plain, v - t.alphaTo, colorFrom - t.alphaTo);
    }
    auto pack = [format](const Rgb& c, u32 alpha) {
        u32 argb = alpha << 24 | std::min(c.c[2], 255u) << 16 | std::min(c.c[1], 255u) << 8 | std::min(c.c[0], 255u);
        return ImgFmtConvertPixel(format, IMG_ARGB_8888, argb);
    };
    for (u32 v = 0; v < 256; ++v)
        rows[0][v] = pack(colors[v], alphas[v]);
    for (u32 row = 1; row < std::size(rows); ++row) {
        u32 under = 255 - alphas[(row - 1) * EFFECT_STEP];
        for (u32 v = 0; v < 256; ++v) {
            u32 alpha = 255 - under * (255 - alphas[v]) / 255;
            Rgb over = colors[v];
            for (u32& c : over.c)
                c = alpha ? c * alphas[v] / alpha : c;
            rows[row][v] = pack(over, alpha);
        }
    }
}

// Index of the pixel in the colour rows: row * 256 + coverage.
class Coverage {
public:
    Coverage(const u8* pixels, const ImgSize& size) : m_pixels(pixels), m_size(size) {}

    u32 Index(u32 effect, u32 x, u32 y) const {
        u32 c = m_pixels[y * m_size.width + x];
        switch (effect) {
            case FONT_BOLD:           return std::max(c, At(x - 1, y));
            case FONT_INVERSE:        return 255 - c;
            case FONT_OUTLINE:        return Over(std::min(Sum(x, y, 1) / 2, 255u), c);
            case FONT_SHADOW:         return Over(At(x - 1, y - 1), c);
            case FONT_SHADOW_INVERSE: return Over(At(x + 1, y + 1), c);
            case FONT_SHADOW_SOFT:    return Over(std::min(Sum(x, y, 2) / 12, 255u), c);
            default:                  return c;
        }
    }

private:
    static u32 Over(u32 effect, u32 c) { return effect ? (effect / EFFECT_STEP + 1) * 256 + c : c; }
    u32 At(u32 x, u32 y) const { return x < m_size.width && y < m_size.height ? m_pixels[y * m_size.width + x] : 0; }
    u32 Sum(u32 x, u32 y, u32 reach) const {
        u32 sum = 0;
        for (u32 row = y - reach; row != y + reach + 1; ++row)
            for (u32 column = x - reach; column != x + reach + 1; ++column)
                sum += At(column, row);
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
        Build(table->rows, format, color, thresholds);
    }
    table->idleFrames = 0;
    return table->rows;
}

void FntColorAgeTables(bool freeAll) {
    std::erase_if(Tables(), [&](auto& entry) { return freeAll || ++entry.second->idleFrames > IDLE_FRAMES; });
}

void FontConvert(u8* const* target, const GrPointU& point, u32 targetWidth, const u8* const* source,
                 const ImgSize& size, u32 levelCount, u32 effects, const FntColorRows& colors, u32 pixelBytes) {
    ASSERT(targetWidth >= size.width && (pixelBytes == 2 || pixelBytes == 4));
    u32 effect = effects & FONT_GLYPH_EFFECTS;
    if (effect & (effect - 1)) {
        LogPrintfOnce(LOG_ERROR, __FILE_NAME__, __LINE__, "FontConvert(): No converter available for effects 0x%x",
                      effect);
        effect = 0;
    }
    const u32* rows = &colors[0][0];
    for (u32 level = 0; level < levelCount; ++level) {
        u32 pitch = std::max(targetWidth >> level, 1u) * pixelBytes;
        ImgSize area{std::max(size.width >> level, 1u), std::max(size.height >> level, 1u)};
        u8* to = target[level] + (point.y >> level) * pitch + (point.x >> level) * pixelBytes;
        Coverage coverage(source[level], area);
        for (u32 y = 0; y < area.height; ++y, to += pitch) {
            for (u32 x = 0; x < area.width; ++x)
                std::memcpy(to + x * pixelBytes, &rows[coverage.Index(effect, x, y)], pixelBytes);
        }
    }
}
