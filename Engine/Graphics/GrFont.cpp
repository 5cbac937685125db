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
#include "Engine/Graphics/GrStage.h"
#include "Engine/Graphics/GrTexInt.h"

#include <algorithm>
#include <memory>

class CGrFont final : public CRefObject {
public:
    explicit CGrFont(const GrFontMetrics& fontMetrics) : metrics(fontMetrics) {}

    // Adds the glyphs of consecutive characters, beginning with `first`. The font refers to `data`, which must exist as
    // long as the font.
    void AddGlyphs(char16_t first, u32 end, std::span<const u8> data, const char16_t* file);

    const GrFontMetrics metrics;
    FntThresholds thresholds;
    FntGlyphTable glyphs;
    std::vector<std::vector<u8>> files;
    THandleCache<HGrMaterial> textMaterials;      // for each line of text, a material per page
};

namespace {

constexpr u32 PIXEL_BYTES = 2;                    // text is drawn in ARGB 4444

// Letters are moved closer together if their shapes allow it. All other characters keep their full width.
bool IsLetter(u32 code) {
    return (code >= 65 && code <= 90) || (code >= 97 && code <= 122) || (code >= 192 && code <= 383);
}

// Returns the space between two characters, which grows with their size. Bold characters are a pixel wider than their
// glyphs.
u32 GetGlyphGap(const GrFontMetrics& metrics, u32 effects) {
    return std::max((metrics.height + 4) / 12, 1u) + (effects & FONT_BOLD ? 1 : 0);
}

CGrFont* Get(HGrFont handle) {
    CGrFont* font = HandleGet(handle, HandleKey("grfo"));
    ASSERT(font);
    return font;
}

// Places the characters of a line, both for measuring and for drawing it.
class Line {
public:
    Line(const CGrFont& font, u32 effects) : m_font(font), m_gap(GetGlyphGap(font.metrics, effects)) {}

    struct Character {
        const FntGlyphRecord* glyph;              // null for a space
        u32 x;
        u32 lineWidth;                            // up to and including this character
    };
    // Adds a character at the end of the line.
    Character Add(char16_t code) {
        constexpr char16_t yWithDots = 0xFF;      // the only letter that the font files lack
        auto found = m_font.glyphs.find(code);
        if (found == m_font.glyphs.end() && code == yWithDots)
            found = m_font.glyphs.find(u'y');
        if (found == m_font.glyphs.end()) {
            // Spaces, and characters that the font doesn't have, become a gap.
            const u32 spaceWidth = m_font.metrics.height / 4;
            const u32 gapStart = m_pen.Flush(std::max(spaceWidth, 2u));
            return {nullptr, 0, gapStart + spaceWidth};
        }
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

// Writes the next smaller mip level: each pixel is the mean of four.
void HalveImage(u8* target, const u8* source, const ImgSize& size) {
    const u32 width = std::max(size.width / 2, 1u), height = std::max(size.height / 2, 1u);
    // Offsets of the neighbouring pixels, or 0 if the image has only one column or row.
    const u32 right = size.width > 1, below = size.height > 1 ? size.width : 0;
    for (u32 y = 0; y < height; ++y) {
        for (u32 x = 0; x < width; ++x) {
            const u8* pixel = source + 2 * y * size.width + 2 * x;
            *target++ = u8((pixel[0] + pixel[right] + pixel[below] + pixel[below + right] + 2) / 4);
        }
    }
}

// Draws the part of a character that is in a band (see FntBand.h). `pixels` is the band's image, `pitch` pixels wide.
void DrawCharacter(const Line::Character& character, const FntBand::Rect& band, u8* pixels, u32 pitch) {
    const s32 columnInBand = s32(character.x) - band.left, bandWidth = band.right - band.left;
    if (!character.glyph || columnInBand >= bandWidth)
        return;
    // If the column is negative, the glyph begins in the previous band. Skip the part that is there.
    const u32 firstGlyphColumn = columnInBand < 0 ? u32(-columnInBand) : 0;
    const u32 endGlyphColumn = u32(bandWidth - columnInBand);
    FntGlyphBlit(character.glyph->data, pixels + std::max(columnInBand, 0), pitch,
                 {firstGlyphColumn, band.top, endGlyphColumn, band.bottom});
}

// Draws one band of a line of text, with all mip levels of the band.
void DrawBand(FntBand& band, u32 index, const std::vector<Line::Character>& line, u32 cellHeight, u32 effects) {
    FntBand::Rect rect = band.Get(index);
    ImgSize size = band.ImageSize(index);
    u8* pixels = band.Clear(size);
    for (const Line::Character& character : line)
        DrawCharacter(character, rect, pixels, size.width);
    auto drawHorizontalLine = [&](u32 row) {
        if (row >= rect.top && row < rect.bottom)
            std::fill_n(pixels + (row - rect.top) * size.width, rect.right - rect.left, u8(255));
    };
    if (effects & GR_TEXT_STRIKEOUT)
        drawHorizontalLine(cellHeight / 2);
    if (effects & GR_TEXT_UNDERLINE)
        drawHorizontalLine(cellHeight - 1);
    for (u32 level = 1; level < band.LevelCount(); ++level)
        HalveImage(band.Levels()[level], band.Levels()[level - 1], ImgCalcLevelSize(size, level - 1));
}

HandlePtr<HGrMaterial> CreatePageMaterial(const TextPage& page) {
    constexpr u32 flags = GR_TEX_TAKE_PIXELS | GR_TEX_FIXED_DETAIL | GR_TEX_KEEP_LEVELS;
    // The text is blended over what has already been drawn, with the opacity of the model.
    constexpr u32 op = GR_BLEND_BY_ALPHA, materialFlags = GR_MATERIAL_FLAT;
    constexpr u32 layerFlags = GR_LAYER_CLAMPED | GR_LAYER_MODULATE_COLOR | GR_LAYER_CONSTANT_ALPHA;
    HandlePtr<HGrTexture> texture(GrTextureCreate(page.levels, IMG_ARGB_4444, page.size, page.levelCount, flags));
    return GrPlainMaterial(texture.get(), op, layerFlags, materialFlags);
}

// Draws a line of text on textures. Returns a material for each of them.
THandleCache<HGrMaterial>::Objects DrawPages(const CGrFont& font, FntBand& band,
                                             const std::vector<Line::Character>& line, GrColor color, u32 effects) {
    const FntBand::PageLayout layout = band.GetPageLayout();
    std::vector<TextPage> pages;
    for (u32 i = 0; i < layout.count; ++i) {
        bool isLast = i + 1 == layout.count;
        TextPage page{nullptr, isLast ? layout.lastSize : layout.size,
                      isLast ? layout.lastLevelCount : layout.levelCount};
        page.levels = ImgMemAlloc(IMG_ARGB_4444, page.size, page.levelCount, nullptr);
        for (u32 level = 0; level < page.levelCount; ++level)
            std::memset(page.levels[level], 0, ImgCalcLevelBytes(IMG_ARGB_4444, page.size, level));
        pages.push_back(page);
    }
    const FntColorRows& colors = FntColorGetTable(IMG_ARGB_4444, color, font.thresholds);
    for (u32 i = 0; i < band.Count(); ++i) {
        DrawBand(band, i, line, font.metrics.height, effects);
        GrPointU offset;
        const TextPage& page = pages[band.GetPageIndex(i, offset)];
        FontConvert(page.levels, offset, page.size.width, band.Levels(), band.ImageSize(i),
                    std::min(page.levelCount, band.LevelCount()), effects, colors, PIXEL_BYTES);
    }
    THandleCache<HGrMaterial>::Objects materials;
    for (const TextPage& page : pages)
        materials.push_back(CreatePageMaterial(page));
    return materials;
}

}  // namespace

void CGrFont::AddGlyphs(char16_t first, u32 end, std::span<const u8> data, const char16_t* file) {
    constexpr u32 allPixels = 0xFFFFFFFF;
    for (u32 code = first; code < end; ++code) {
        // Read the glyph to its end, where the next one begins.
        FntRle stream;
        bool isValid = !data.empty() && stream.Open(data) && stream.Skip(allPixels);
        if (!isValid) {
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
    HGrFont font = GrFontCreate(0, {set.maxWidth, set.cellHeight});
    Get(font)->AddGlyphs(set.first, 127, set.data, u"built-in");
    return font;
}

// Returns true if the file exists, even if it can't be read.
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
    font->AddGlyphs(char16_t(first), end, font->files.back(), name);
    return true;
}

void GrFontGetMetrics(GrFontMetrics& metrics, HGrFont font) {
    metrics = Get(font)->metrics;
}

void GrFontMeasure(HGrFont handle, const char16_t* text, u32 count, f32 width, f32 size, u32 effects, u32& fitting,
                   f32& fittingWidth) {
    const CGrFont& font = *Get(handle);
    f32 pixelsPerUnit = f32(font.metrics.height) / size;
    f64 limit = f64(width) * pixelsPerUnit + 0.5;
    Line line(font, effects);
    u32 fittingPixels = 0;
    for (fitting = 0; fitting < count; ++fitting) {
        u32 lineWidth = line.Add(text[fitting]).lineWidth;
        if (lineWidth > limit)
            break;
        fittingPixels = lineWidth;
    }
    fittingWidth = f32(fittingPixels) / pixelsPerUnit;
}

HGrModel GrFontBuildModel(HGrFont handle, const char16_t* text, u32 count, f32 size, const Vec3& position,
                          const GrRect& clip, GrColor color, u32 effects) {
    // These keep their capacity from one string to the next.
    static std::string key;
    static std::vector<Line::Character> characters;
    static std::vector<FntBand::Vertex> vertices;
    static std::vector<u16> indices;
    static std::vector<u32> pageStarts;
    static std::vector<HGrGeoset> geosets;
    static std::vector<HGrMaterial> materials;

    // Place the characters.
    CGrFont& font = *Get(handle);
    Line line(font, effects);
    characters.clear();
    for (u32 i = 0; i < count; ++i)
        characters.push_back(line.Add(text[i]));
    const ImgSize textSize{characters.empty() ? 0 : characters.back().lineWidth, font.metrics.height};

    FntBand band;
    band.Init(size, {position.x, position.y}, clip, textSize);
    if (band.Count() == 0)
        return GrModelCreate(0, nullptr, nullptr, nullptr, nullptr);

    // Draw the visible part of the text, or use the textures of an equal text.
    key.assign(reinterpret_cast<const char*>(text), count * sizeof(*text));
    AppendToKey(key, band.VisibleRect());
    AppendToKey(key, color);
    AppendToKey(key, effects);
    auto& pages = font.textMaterials.Get(key);
    if (pages.empty())
        pages = DrawPages(font, band, characters, color, effects);

    // Create a part for each texture.
    band.BuildQuads(position, {clip.x0, clip.y0}, size, textSize, vertices, indices, pageStarts);
    geosets.clear();
    materials.clear();
    const u16* pageIndices = indices.data();
    for (u32 i = 0; i < pages.size(); ++i) {
        const FntBand::Vertex* pageVertices = &vertices[pageStarts[i]];
        u32 vertexCount = pageStarts[i + 1] - pageStarts[i], indexCount = vertexCount / 4 * 6;
        geosets.push_back(
            GrGeosetCreateCached(vertexCount, GR_FVF_POSITION | GR_FVF_TEX0, pageVertices, indexCount, pageIndices));
        materials.push_back(pages[i].get());
        pageIndices += indexCount;
    }
    HGrModel model = GrModelCreate(u32(pages.size()), geosets.data(), materials.data(), nullptr, nullptr);
    for (HGrGeoset geoset : geosets)
        HandleClose(geoset);
    GrModelSetLayer(model, GR_LAYER_UI);
    return model;
}
