#include "Engine/Frame/FrInternal.h"

#include "Base/rtl/File.h"
#include "Base/rtl/MissingFiles.h"
#include "Base/rtl/Str.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Graphics/GrFont.h"

namespace {

struct Definition {
    u32 effects = 0;
    FontSizes sizes = {};                   // a height of 0: the font isn't defined
    std::vector<std::pair<FontRange, std::u16string>> faceRanges;
};
using FontLevel = std::vector<Definition>;  // by font id

struct CachedFont {
    HandlePtr<HGrFont> font;                // null: not created yet
    u32 effects = 0;
    u32 height = 0;                         // pixels
};

struct Fonts {
    std::vector<std::vector<FontLevel>> languages;
    std::vector<CachedFont> cachedFonts;    // by font id
    u32 language = 0;
    s32 level = 0;
    std::vector<TextStyle> styles;
};
Fonts& State() {
    static Fonts fonts;
    return fonts;
}

constexpr u32 DEFAULT_HEIGHT = 14;
constexpr s32 MIN_LEVEL = -9;

template <typename T>
T& GetOrAdd(std::vector<T>& list, size_t index) {
    if (list.size() <= index)
        list.resize(index + 1);
    return list[index];
}

// Returns the fonts of a language and size level, or null if there are none at all. Languages without fonts use those
// of the first language.
const FontLevel* FindDefinitions(u32 language, s32 level) {
    const auto& languages = State().languages;
    if (language >= languages.size() || languages[language].empty())
        language = 0;
    if (languages.empty() || languages[language].empty())
        return nullptr;
    const auto& levels = languages[language];
    return &levels[size_t(std::clamp(level, 0, s32(levels.size()) - 1))];
}

// When missing glyph files have arrived, all text is laid out again. A short delay lets one update cover many files.
bool s_isUpdatePending = false;
void UpdateTexts(const EvtDispatchInfo&, const void*) {
    s_isUpdatePending = false;
    FrameSetTextSize(FrameIsTextSizeAuto() ? FrameTextSizeAuto : FrameGetTextSize());
}
MissingFiles& GetMissingFiles() {
    static auto* missing = new MissingFiles([](u32) {
        constexpr f32 delaySeconds = 0.25f;
        if (!std::exchange(s_isUpdatePending, true))
            EvtSetTimer(UpdateTexts, 0, delaySeconds);
    });
    return *missing;
}

void CreateFont(CachedFont& cached, const Definition& definition) {
    const u32 glyphWidth = definition.sizes.a, height = definition.sizes.b;
    cached.effects = definition.effects;
    if (definition.faceRanges.empty()) {
        cached.font.reset(GrFontCreateDefault());
        cached.height = height;
        return;
    }
    cached.font.reset(GrFontCreate(0, {glyphWidth, height}));
    for (const auto& [range, name] : definition.faceRanges)
        if (!name.empty() && !GrFontAddRange(cached.font.get(), range.first, range.end, name.c_str()))
            GetMissingFiles().Add(FileNameToId(name.c_str()), FILE_USE_REQUESTED);
    GrFontMetrics metrics;
    GrFontGetMetrics(metrics, cached.font.get());
    cached.height = metrics.height;
}

// Returns this id or, if it has no definition, the next lower id that has one.
u32 FindDefinedId(const FontLevel& definitions, u32 fontId) {
    fontId = std::min(fontId, u32(definitions.size()) - 1);
    while (fontId && !definitions[fontId].sizes.b)
        --fontId;
    ASSERT(definitions[fontId].sizes.b);
    return fontId;
}

// Returns the font with this id, which is created when it is first used. An id without a definition gets the font of
// the next lower id, but not its effects. If there are no definitions at all, all ids get the default font.
const CachedFont& GetCachedFont(u32 fontId) {
    Fonts& fonts = State();
    CachedFont& cached = GetOrAdd(fonts.cachedFonts, fontId);
    if (cached.font)
        return cached;
    const FontLevel* definitions = FindDefinitions(fonts.language, fonts.level);
    const bool hasDefinitions = definitions && !definitions->empty();
    const u32 definedId = hasDefinitions ? FindDefinedId(*definitions, fontId) : 0;
    if (definedId != fontId) {
        const CachedFont& defined = GetCachedFont(definedId);       // a lower id, so the array doesn't grow
        cached.font.reset(HandleDuplicate(defined.font.get()));
        cached.height = defined.height;
    } else if (hasDefinitions) {
        CreateFont(cached, (*definitions)[fontId]);
    } else {
        cached.font.reset(GrFontCreateDefault());
        cached.height = DEFAULT_HEIGHT;
    }
    return cached;
}

// Returns the height of the font with id 0, or 0 if there is none.
u32 GetFirstHeight(const FontLevel* definitions) {
    return definitions && !definitions->empty() ? definitions->front().sizes.b : 0;
}

// The colour of a registered style always has an alpha above 0.
bool IsDefined(const TextStyle& style) { return style.color.a != 0; }

}  // namespace

void FontRegister(u32 language, u32 level, u32 fontId, u32 effects, FontSizes sizes, u32 faceCount,
                  const char16_t* const* faceNames, const FontRange* ranges) {
    ASSERT(sizes.b && (!faceCount || (faceNames && ranges)));
    Definition& definition = GetOrAdd(GetOrAdd(GetOrAdd(State().languages, language), level), fontId);
    ASSERT(definition.faceRanges.empty());
    definition.effects = effects;
    definition.sizes = sizes;
    for (u32 i = 0; i < faceCount; ++i)
        definition.faceRanges.push_back({ranges[i], faceNames[i] ? faceNames[i] : u""});
}

void FontGet(u32 fontId, HGrFont* font, f32* height, u32* effects) {
    const CachedFont& cached = GetCachedFont(fontId);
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

void FontFlushCache() { State().cachedFonts.clear(); }
void FontShutdown() { State() = {}; }

// Returns the scale of the interface. At level 0 and above, this is the text height divided by the height of the first
// language's text at level 0.
f32 FontGetScale() {
    const Fonts& fonts = State();
    ASSERT(fonts.level >= MIN_LEVEL);
    if (fonts.level < 0)                    // these levels use the fonts of level 0, and only scale the interface
        return 1 + f32(fonts.level) * 0.1f;
    const u32 normalHeight = GetFirstHeight(FindDefinitions(0, 0));
    const u32 currentHeight = GetFirstHeight(FindDefinitions(fonts.language, fonts.level));
    if (!normalHeight || !currentHeight)
        return 1;
    return f32(currentHeight) / f32(normalHeight);
}

void TextStyleRegister(u32 style, u32 fontId, u32 effects, Color32 color, const char16_t* name) {
    ASSERT(color.a);
    GetOrAdd(State().styles, style) = {fontId, effects, color, name};
}

// Returns the style with this number. If there is none, returns the one with the next lower number.
const TextStyle& TextStyleGet(u32 style) {
    static constexpr TextStyle plain{0, 0, {255, 255, 255, 255}, nullptr};
    const auto& styles = State().styles;
    if (styles.empty())
        return plain;
    style = std::min(style, u32(styles.size()) - 1);
    while (style && !IsDefined(styles[style]))
        --style;
    ASSERT(IsDefined(styles[style]));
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
