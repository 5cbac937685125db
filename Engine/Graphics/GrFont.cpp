#include "Engine/Graphics/GrFont.h"
#include "Base/Platform/Prop.h"
#include "Base/rtl/File.h"
#include "Base/rtl/HandleCache.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/FntBand.h"
#include "Engine/Graphics/FntColor.h"
#include "Engine/Graphics/FntGlyph.h"
#include "Engine/Graphics/GrImage.h"
#include "Engine/Graphics/GrPlain.h"
#include "Engine/Graphics/GrTexInt.h"

#include <algorithm>
#include <memory>

class CGrFont final : public CRefObject {
public:
    explicit CGrFont(const GrFontMetrics& size) : metrics(size) {}

    // The streams of the characters from `first` on; the data must stay.
    void Add(char16_t first, u32 end, std::span<const u8> data, const char16_t* file);

    const GrFontMetrics metrics;
    FntThresholds thresholds;
    FntGlyphTable glyphs;
    std::vector<std::vector<u8>> files;
    THandleCache<HGrMaterial> pictures;           // of lines of text, one for each page
};

namespace {

constexpr u32 PIXEL_BYTES = 2;                    // text is drawn in ARGB 4444

// Letters stand close where their shapes allow it; figures and signs keep their columns.
bool IsLetter(u32 code) {
    return (code >= 65 && code <= 90) || (code >= 97 && code <= 122) || (code >= 192 && code <= 383);
}

// Between two characters. Large ones need more air; bold ones are a pixel wider than their glyph.
u32 GapOf(const GrFontMetrics& metrics, u32 effects) {
    return std::max((metrics.height + 4) / 12, 1u) + (effects & FONT_BOLD ? 1 : 0);
}

CGrFont* Get(HGrFont handle) {
    CGrFont* font = HandleGet(handle, HandleKey("grfo"));
    ASSERT(font);
    return font;
}

// Walks along a line of text; measuring and drawing must agree on every pixel.
class Line {
public:
    Line(const CGrFont& font, u32 effects) : m_font(font), m_gap(GapOf(font.metrics, effects)) {}

    struct Placed {
        const FntGlyphRecord* glyph;              // null for a space
        u32 x;
        u32 reach;                                // how far the line extends with it
    };
    Placed Add(char16_t character) {
        constexpr char16_t yWithDots = 0xFF;          // the one letter between the ranges of the font files
        auto found = m_font.glyphs.find(character);
        if (found == m_font.glyphs.end() && character == yWithDots)
            found = m_font.glyphs.find(u'y');
        if (found == m_font.glyphs.end())
            return {nullptr, 0, m_pen.Flush(std::max(m_font.metrics.height / 4, 2u)) + m_font.metrics.height / 4};
        const FntGlyphProfile& profile = found->second.profile;
        u32 x = m_pen.Place(profile, 0);
        return {&found->second, x, m_pen.Commit(profile, m_gap)};
    }

private:
    const CGrFont& m_font;
    const u32 m_gap;
    FntPen m_pen;
};

struct TextPage {
    ImgMipChain levels;
    ImgSize size;
    u32 levelCount;
};

void HalveInto(u8* to, const u8* from, const ImgSize& size) {
    u32 width = std::max(size.width / 2, 1u), height = std::max(size.height / 2, 1u);
    u32 right = size.width > 1, below = size.height > 1 ? size.width : 0;
    for (u32 y = 0; y < height; ++y) {
        for (u32 x = 0; x < width; ++x) {
            const u8* at = from + (below ? 2 * y : y) * size.width + (right ? 2 * x : x);
            *to++ = u8((at[0] + at[right] + at[below] + at[below + right] + 2) / 4);
        }
    }
}

void DrawBand(FntBand& band, u32 index, const std::vector<Line::Placed>& line, u32 cellHeight, u32 effects) {
    FntBand::Rect rect = band.Get(index);
    ImgSize size = band.ImageSize(index);
    u8* pixels = band.Clear(size);
    for (const Line::Placed& placed : line) {
        s32 offset = s32(placed.x) - rect.left;
        if (!placed.glyph || s32(placed.x) >= rect.right)
            continue;
        u32 left = offset < 0 ? u32(-offset) : 0;
        FntGlyphBlit(placed.glyph->data, pixels + std::max(offset, 0), size.width,
                     {left, rect.top, u32(rect.right - s32(placed.x)), rect.bottom});
    }
    auto rule = [&](u32 row) {
        if (row >= rect.top && row < rect.bottom)
            std::fill_n(pixels + (row - rect.top) * size.width, rect.right - rect.left, u8(255));
    };
    if (effects & GR_TEXT_STRIKEOUT)
        rule(cellHeight / 2);
    if (effects & GR_TEXT_UNDERLINE)
        rule(cellHeight - 1);
    for (u32 level = 1; level < band.LevelCount(); ++level)
        HalveInto(band.Levels()[level], band.Levels()[level - 1], ImgCalcLevelSize(size, level - 1));
}

HandlePtr<HGrMaterial> PageMaterial(const TextPage& page) {
    constexpr u32 flags = GR_TEX_TAKE_PIXELS | GR_TEX_FIXED_DETAIL | GR_TEX_KEEP_LEVELS;
    // Blended over the picture, with the opacity of the model.
    constexpr u32 op = GR_BLEND_BY_ALPHA, layerFlags = 0x192, materialFlags = GR_MATERIAL_FLAT;
    HandlePtr<HGrTexture> texture(GrTextureCreate(page.levels, IMG_ARGB_4444, page.size, page.levelCount, flags));
    return GrPlainMaterial(texture.get(), op, layerFlags, materialFlags);
}

THandleCache<HGrMaterial>::Objects DrawPages(const CGrFont& font, FntBand& band,
                                             const std::vector<Line::Placed>& placed, GrColor color, u32 effects) {
    const FntBand::Pages layout = band.GetPages();
    std::vector<TextPage> pages;
    for (u32 i = 0; i < layout.count; ++i) {
        bool last = i + 1 == layout.count;
        TextPage page{nullptr, last ? layout.lastSize : layout.size, last ? layout.lastLevels : layout.levels};
        page.levels = ImgMemAlloc(IMG_ARGB_4444, page.size, page.levelCount, nullptr);
        for (u32 level = 0; level < page.levelCount; ++level)
            std::memset(page.levels[level], 0, ImgCalcLevelBytes(IMG_ARGB_4444, page.size, level));
        pages.push_back(page);
    }
    const FntColorRows& colors = FntColorGetTable(IMG_ARGB_4444, color, font.thresholds);
    for (u32 i = 0; i < band.Count(); ++i) {
        DrawBand(band, i, placed, font.metrics.height, effects);
        GrPointU at;
        const TextPage& page = pages[band.PageOf(i, at)];
        FontConvert(page.levels, at, page.size.width, band.Levels(), band.ImageSize(i),
                    std::min(page.levelCount, band.LevelCount()), effects, colors, PIXEL_BYTES);
    }
    THandleCache<HGrMaterial>::Objects materials;
    for (const TextPage& page : pages)
        materials.push_back(PageMaterial(page));
    return materials;
}

}  // namespace

void CGrFont::Add(char16_t first, u32 end, std::span<const u8> data, const char16_t* file) {
    for (u32 code = first; code < end; ++code) {
        FntRle stream;
        bool good = !data.empty() && stream.Open(data) && stream.Skip(0xFFFFFFFF);
        if (!good) {
            LogPrintf(LOG_ERROR, "Font '%S' has no usable glyphs from character %u onwards", file, code);
            return;
        }
        FntGlyphRecord record{data.subspan(0, stream.End()), {}};
        FntGlyphComputeProfile(record, metrics.height, (thresholds.alphaFrom + thresholds.alphaTo) / 2, IsLetter(code));
        glyphs[char16_t(code)] = record;
        data = data.subspan(stream.End());
    }
}

HGrFont GrFontCreate(u32 kind, const GrFontMetrics& metrics) {
    ASSERT(PropIsInteractive());
    return HandleCreate(new CGrFont(metrics), "HGrFont", HandleKey("grfo"));
}

HGrFont GrFontCreateDefault() {
    const FntBuiltinSet& set = FntBuiltinGlyphs();
    HGrFont font = GrFontCreate(0, {set.widest, set.cellHeight});
    Get(font)->Add(set.first, 127, set.data, u"built-in");
    return font;
}

bool GrFontAddRange(HGrFont handle, u32 first, u32 end, const char16_t* name) {
    HandlePtr<HFile> file(FileOpen(name, ExeFileLoad));
    if (!file)
        return false;
    CGrFont* font = Get(handle);
    u32 size = 0;
    void* data = FileLoad(file.get(), &size);
    if (!data)
        return true;
    const u8* bytes = static_cast<const u8*>(data);
    font->files.emplace_back(bytes, bytes + size);
    FileFreeLoaded(file.get(), data);
    font->Add(char16_t(first), end, font->files.back(), name);
    return true;
}

void GrFontGetMetrics(GrFontMetrics& out, HGrFont font) {
    out = Get(font)->metrics;
}

void GrFontMeasure(HGrFont handle, const char16_t* text, u32 count, f32 width, f32 size, u32 effects, u32& fitting,
                   f32& fittingWidth) {
    const CGrFont& font = *Get(handle);
    f32 pixelsPerUnit = f32(font.metrics.height) / size;
    f64 limit = f64(width) * pixelsPerUnit + 0.5;
    Line line(font, effects);
    u32 reach = 0;
    for (fitting = 0; fitting < count; ++fitting) {
        u32 next = line.Add(text[fitting]).reach;
        if (next > limit)
            break;
        reach = next;
    }
    fittingWidth = f32(reach) / pixelsPerUnit;
}

HGrModel GrFontBuildModel(HGrFont handle, const char16_t* text, u32 count, f32 size, const Vec3& position,
                          const GrRect& clip, GrColor color, u32 effects) {
    // These keep their room from one text to the next.
    static std::string key;
    static std::vector<Line::Placed> placed;
    static std::vector<FntBand::Vertex> vertices;
    static std::vector<u16> indices;
    static std::vector<u32> starts;
    static std::vector<HGrGeoset> geosets;
    static std::vector<HGrMaterial> materials;

    CGrFont& font = *Get(handle);
    Line line(font, effects);
    placed.clear();
    for (u32 i = 0; i < count; ++i)
        placed.push_back(line.Add(text[i]));
    const ImgSize textSize{placed.empty() ? 0 : placed.back().reach, font.metrics.height};

    FntBand band;
    band.Init(size, {position.x, position.y}, clip, textSize);
    if (band.Count() == 0)
        return GrModelCreate(0, nullptr, nullptr, nullptr, nullptr);
    key.assign(reinterpret_cast<const char*>(text), count * sizeof(*text));
    AppendToKey(key, band.Visible());
    AppendToKey(key, color);
    AppendToKey(key, effects);
    auto& pages = font.pictures.Get(key);
    if (pages.empty())
        pages = DrawPages(font, band, placed, color, effects);

    band.BuildQuads(position, {clip.x0, clip.y0}, size, textSize, vertices, indices, starts);
    geosets.clear();
    materials.clear();
    const u16* index = indices.data();
    for (u32 i = 0; i < pages.size(); ++i) {
        u32 vertexCount = starts[i + 1] - starts[i], indexCount = vertexCount / 4 * 6;
        geosets.push_back(
            GrGeosetCreateCached(vertexCount, GR_FVF_POSITION | GR_FVF_TEX0, &vertices[starts[i]], indexCount, index));
        materials.push_back(pages[i].get());
        index += indexCount;
    }
    HGrModel model = GrModelCreate(u32(pages.size()), geosets.data(), materials.data(), nullptr, nullptr);
    for (HGrGeoset geoset : geosets)
        HandleClose(geoset);
    GrModelSetLayer(model, GR_LAYER_UI);
    return model;
}
