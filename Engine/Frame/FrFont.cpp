#include "Engine/Frame/FrInternal.h"

#include "Base/rtl/File.h"
#include "Base/rtl/MissingFiles.h"
#include "Base/rtl/Str.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Graphics/GrFont.h"

namespace {

struct Definition {
    u32 effects = 0;
    FontSizes sizes = {};                   // a height of 0: not defined
    std::vector<std::pair<FontRange, std::u16string>> faces;
};
using Level = std::vector<Definition>;      // by font id

struct Cached {
    HandlePtr<HGrFont> font;
    u32 effects = 0;
    u32 height = 0;                         // pixels
};

struct Fonts {
    std::vector<std::vector<Level>> languages;
    std::vector<Cached> cache;              // by font id
    u32 language = 0;
    s32 level = 0;
    std::vector<TextStyle> styles;
};
Fonts& State() {
    static Fonts fonts;
    return fonts;
}

constexpr u32 DEFAULT_HEIGHT = 14;
constexpr s32 LEAST_LEVEL = -9;

template <typename T>
T& At(std::vector<T>& list, size_t index) {
    if (list.size() <= index)
        list.resize(index + 1);
    return list[index];
}

// Languages without fonts of their own use the first one's. Null when there are none at all.
const Level* Definitions(u32 language, s32 level) {
    const auto& languages = State().languages;
    if (language >= languages.size() || languages[language].empty())
        language = 0;
    if (languages.empty() || languages[language].empty())
        return nullptr;
    const auto& levels = languages[language];
    return &levels[size_t(std::clamp(level, 0, s32(levels.size()) - 1))];
}

// Glyphs that were missing have come: all texts are laid out again, once for many files.
bool s_hasArrivals = false;
void ShowArrivals(const EvtDispatchInfo&, const void*) {
    s_hasArrivals = false;
    FrameSetTextSize(FrameIsTextSizeAuto() ? FrameTextSizeAuto : FrameGetTextSize());
}
MissingFiles& Missing() {
    static auto* missing = new MissingFiles([](u32) {
        constexpr f32 patience = 0.25f;         // seconds
        if (!std::exchange(s_hasArrivals, true))
            EvtSetTimer(ShowArrivals, 0, patience);
    });
    return *missing;
}

void Build(Cached& cached, const Definition& definition) {
    cached.effects = definition.effects;
    if (definition.faces.empty()) {
        cached.font.reset(GrFontCreateDefault());
        cached.height = definition.sizes.b;
        return;
    }
    cached.font.reset(GrFontCreate(0, {definition.sizes.a, definition.sizes.b}));
    for (const auto& [range, name] : definition.faces)
        if (!name.empty() && !GrFontAddRange(cached.font.get(), range.first, range.end, name.c_str()))
            Missing().Add(FileNameToId(name.c_str()), FILE_USE_REQUESTED);
    GrFontMetrics metrics;
    GrFontGetMetrics(metrics, cached.font.get());
    cached.height = metrics.height;
}

// The nearest definition at or below the id serves.
const Cached& Find(u32 fontId) {
    Fonts& fonts = State();
    if (fontId < fonts.cache.size() && fonts.cache[fontId].font)
        return fonts.cache[fontId];
    At(fonts.cache, fontId);
    const Level* definitions = Definitions(fonts.language, fonts.level);
    u32 n = 0;
    if (!definitions || definitions->empty()) {
        fonts.cache[0].font.reset(GrFontCreateDefault());
        fonts.cache[0].height = DEFAULT_HEIGHT;
    } else {
        n = std::min(fontId, u32(definitions->size()) - 1);
        while (n && !(*definitions)[n].sizes.b)
            --n;
        ASSERT((*definitions)[n].sizes.b);
        if (!fonts.cache[n].font)
            Build(fonts.cache[n], (*definitions)[n]);
    }
    if (n != fontId) {
        fonts.cache[fontId].font.reset(HandleDuplicate(fonts.cache[n].font.get()));
        fonts.cache[fontId].height = fonts.cache[n].height;
    }
    return fonts.cache[fontId];
}

}  // namespace

void FontRegister(u32 language, u32 level, u32 fontId, u32 effects, FontSizes sizes, u32 faceCount,
                  const char16_t* const* faceNames, const FontRange* ranges) {
    ASSERT(sizes.b && (!faceCount || (faceNames && ranges)));
    Definition& definition = At(At(At(State().languages, language), level), fontId);
    ASSERT(definition.faces.empty());
    definition.effects = effects;
    definition.sizes = sizes;
    for (u32 i = 0; i < faceCount; ++i)
        definition.faces.push_back({ranges[i], faceNames[i] ? faceNames[i] : u""});
}

void FontGet(u32 fontId, HGrFont* font, f32* height, u32* effects) {
    const Cached& cached = Find(fontId);
    if (font)
        *font = HandleDuplicate(cached.font.get());
    if (height)
        *height = f32(cached.height) * FrameGetPixelSize();
    if (effects)
        *effects = cached.effects;
}

void FontSetLanguage(u32 language) {
    State().language = language;
    FontFlushCache();
}

void FontSetSize(s32 level) {
    State().level = level;
    FontFlushCache();
}

void FontFlushCache() { State().cache.clear(); }
void FontShutdown() { State() = {}; }

// How much larger the text is than that of the first language at its smallest level.
f32 FontGetScale() {
    const Fonts& fonts = State();
    ASSERT(fonts.level >= LEAST_LEVEL);
    if (fonts.level < 0)
        return 1 + f32(fonts.level) * 0.1f;
    const Level* first = Definitions(0, 0);
    const Level* current = Definitions(fonts.language, fonts.level);
    if (first == current || !first || first->empty() || current->empty() || !(*first)[0].sizes.b)
        return 1;
    return f32((*current)[0].sizes.b) / f32((*first)[0].sizes.b);
}

void TextStyleRegister(u32 style, u32 fontId, u32 effects, Color32 color, const char16_t* name) {
    ASSERT(color.a);
    At(State().styles, style) = {fontId, effects, color, name};
}

const TextStyle& TextStyleGet(u32 style) {
    static constexpr TextStyle plain{0, 0, {255, 255, 255, 255}, nullptr};
    const auto& styles = State().styles;
    if (styles.empty())
        return plain;
    style = std::min(style, u32(styles.size()) - 1);
    while (style && !styles[style].color.a)
        --style;
    ASSERT(styles[style].color.a);
    return styles[style];
}

s32 TextStyleFind(const char16_t* name) {
    const auto& styles = State().styles;
    for (size_t i = 0; i < styles.size(); ++i)
        if (styles[i].name && !StrCompareNIW(styles[i].name, name))
            return s32(i);
    return -1;
}

void FrameSetFont(HFrame id, u32 style) {
    CFrame& frame = FrGet(id);
    frame.textStyle = style;
    FrSend(frame, FRAME_MSG_FONT);
}

f32 FrameGetFontHeight(HFrame frame) { return FrameGetFontIdHeight(FrGet(frame).textStyle); }

f32 FrameGetFontIdHeight(u32 style) {
    ASSERT(style != ~0u);
    f32 height;
    FontGet(TextStyleGet(style).fontId, nullptr, &height, nullptr);
    return height;
}
