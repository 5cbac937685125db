/*
 * Picks installed fonts with fontconfig, turns their outlines into coverage bitmaps with FreeType,
 * and blends these into a surface in memory. A font holds a sorted list of candidate files, opens
 * a face when a character first needs it, and keeps each glyph it has made, so measuring and
 * drawing share one cache. Drawing at another scale takes its bitmaps from a second font nested in
 * the first, but places them with the advances of the unscaled one. The public functions that
 * reach FreeType, fontconfig or the glyph cache take one global lock, and the helpers rely on it
 * being held.
 */
#include "Host/HostFont.h"

#include <fontconfig/fontconfig.h>
#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H
#include FT_SYNTHESIS_H

#include <algorithm>
#include <cmath>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace {

// Must be held while FreeType or fontconfig is used.
std::mutex& Lock() {
    // Never deleted, so the lock still works while static objects are destroyed at exit. It isn't
    // recursive: code that already holds it must not call the public functions that take it.
    static std::mutex& lock = *new std::mutex;
    return lock;
}

FT_Library Library() {
    // Tried only once. After a failure this stays null, FT_New_Face then fails for each candidate,
    // and fonts are created without faces.
    static FT_Library library = [] {
        FT_Library created = nullptr;
        return FT_Init_FreeType(&created) ? nullptr : created;
    }();
    return library;
}

struct Face {
    FT_Face handle = nullptr;
    bool    embolden = false;
};

struct Glyph {
    s32 advance = 0;
    s32 left = 0, top = 0;                // of the bitmap, from the pen position, upwards
    s32 width = 0, height = 0;
    // One byte per pixel, 0 to 255, in `width` * `height` bytes without padding between rows.
    // Empty if there is nothing to draw.
    std::vector<u8> coverage;
};

// FreeType measures in 1/64 pixels.
s32 RoundToPixels(FT_Pos length) {
    // Adding half a pixel first rounds to the nearest one: 95 gives 1, and 96 (one and a half
    // pixels) gives 2.
    return s32(length + 32) >> 6;
}

// Reads the next character. An unpaired surrogate is returned as it is.
char32_t ReadChar(const char16_t*& text, const char16_t* end) {
    // The caller must make sure that `text` is before `end`. The pair D83D DE00 gives 0x10000 +
    // 0xF400 + 0x200 = 0x1F600 and moves `text` by two units.
    char32_t c = *text++;
    const bool isSurrogatePair = c >= 0xD800 && c < 0xDC00 && text < end && *text >= 0xDC00 && *text < 0xE000;
    if (isSurrogatePair)
        c = 0x10000 + ((c - 0xD800) << 10) + (*text++ - 0xDC00u);
    return c;
}

}  // namespace

struct HostFont {
    FcFontSet*        candidates = nullptr;           // the requested font, then replacements
    // Has one entry per candidate, with the same index. Empty if the first candidate can't be
    // opened, in which case GetGlyph makes only empty glyphs.
    std::vector<Face> faces;                          // for each candidate, opened when needed
    s32               requestedHeight = 0;            // the argument of HostFontCreate
    s32               height = 0, ascent = 0;
    s32               underlineTop = 0, underlineHeight = 0;     // 0: none
    std::unordered_map<char32_t, Glyph> glyphs;

    std::string family;
    bool        bold = false;
    std::unique_ptr<HostFont> scaledFont;             // this font for surfaces with another scale
    f64         scale = 0;                            // of `scaledFont`

    FT_Size_RequestRec GetSizeRequest(s32 candidate) const {
        const FT_Long height = std::abs(requestedHeight) * 64;           // FreeType counts in 64ths of a pixel
        // A negative height is the height of the characters.
        if (requestedHeight <= 0)
            return {FT_SIZE_REQUEST_TYPE_NOMINAL, 0, height, 0, 0};
        // A replacement for missing characters gets the same character height as the first face.
        const FT_Face firstFace = faces[0].handle;
        // Candidate 0 must not take this path: while it is being opened its handle is already set,
        // but its size isn't, so its scale can't be used yet.
        const bool isReplacement = candidate > 0 && firstFace;
        if (isReplacement) {
            const FT_Long characterHeight = FT_MulFix(firstFace->units_per_EM, firstFace->size->metrics.y_scale);
            return {FT_SIZE_REQUEST_TYPE_NOMINAL, 0, characterHeight, 0, 0};
        }
        // A positive height is the height of a line.
        return {FT_SIZE_REQUEST_TYPE_REAL_DIM, 0, height, 0, 0};
    }

    // Returns the face of the font with this index in `candidates`, and opens it if necessary. Returns null if the
    // font's file can't be used.
    FT_Face OpenFace(s32 candidate) {
        Face& face = faces[size_t(candidate)];
        if (face.handle)
            return face.handle;
        FcChar8* file = nullptr;
        int index = 0;
        FcBool embolden = FcFalse;
        FcPattern* pattern = candidates->fonts[candidate];
        FcPatternGetInteger(pattern, FC_INDEX, 0, &index);
        FcPatternGetBool(pattern, FC_EMBOLDEN, 0, &embolden);
        if (FcPatternGetString(pattern, FC_FILE, 0, &file) != FcResultMatch ||
            FT_New_Face(Library(), reinterpret_cast<const char*>(file), index, &face.handle))
            return nullptr;
        FT_Size_RequestRec size = GetSizeRequest(candidate);
        // A face without a size can't be used, so it is closed again. The null handle makes this
        // return null, and a later call tries again.
        if (FT_Request_Size(face.handle, &size)) {
            FT_Done_Face(face.handle);
            face.handle = nullptr;
        }
        face.embolden = embolden;
        return face.handle;
    }

    // Returns the first candidate that has the character and can be opened. If there is none, it
    // returns 0, so the first face draws its own sign for a missing character.
    s32 FindCandidate(char32_t c) {
        for (s32 i = 0; i < candidates->nfont; ++i) {
            FcCharSet* characters = nullptr;
            if (FcPatternGetCharSet(candidates->fonts[i], FC_CHARSET, 0, &characters) == FcResultMatch &&
                FcCharSetHasChar(characters, c) && OpenFace(i))
                return i;
        }
        return 0;
    }

    const Glyph& GetGlyph(char32_t c) {
        // The entry is added before anything can fail, so a character that can't be loaded stays
        // cached as an empty glyph and isn't tried again. References to elements of an
        // unordered_map survive later insertions, so callers may keep the result while other
        // glyphs are added.
        auto [found, isNew] = glyphs.try_emplace(c);
        Glyph& glyph = found->second;
        if (!isNew || c < ' ' || faces.empty())
            return glyph;
        s32 candidate = FindCandidate(c);
        FT_Face face = OpenFace(candidate);
        if (!face || FT_Load_Char(face, c, FT_LOAD_FORCE_AUTOHINT | FT_LOAD_NO_BITMAP))
            return glyph;
        FT_GlyphSlot slot = face->glyph;
        // Must come before the advance is read, because emboldening also widens that.
        if (faces[size_t(candidate)].embolden)
            FT_GlyphSlot_Embolden(slot);
        // Set before rendering, so that a character whose bitmap can't be made still takes up its
        // space.
        glyph.advance = RoundToPixels(slot->advance.x);
        if (FT_Render_Glyph(slot, FT_RENDER_MODE_NORMAL) || slot->bitmap.pixel_mode != FT_PIXEL_MODE_GRAY)
            return glyph;
        glyph.left = slot->bitmap_left;
        glyph.top = slot->bitmap_top;
        glyph.width = s32(slot->bitmap.width);
        glyph.height = s32(slot->bitmap.rows);
        // Copied because the face reuses its slot for the next character. Going by `pitch` skips
        // the padding that may follow each row.
        for (s32 row = 0; row < glyph.height; ++row) {
            const u8* pixels = slot->bitmap.buffer + row * slot->bitmap.pitch;
            glyph.coverage.insert(glyph.coverage.end(), pixels, pixels + glyph.width);
        }
        return glyph;
    }

    ~HostFont() {
        // Needs the lock, as closing a face changes the FreeType library. `scaledFont` is
        // destroyed after this body and closes its own faces in the same way.
        for (const Face& face : faces)
            if (face.handle)
                FT_Done_Face(face.handle);
        if (candidates)
            FcFontSetDestroy(candidates);
    }
};

namespace {

bool HasProperty(FcPattern* font, const char* property) {
    // Stays false if the font doesn't have the property.
    FcBool value = FcFalse;
    FcPatternGetBool(font, property, 0, &value);
    return value;
}

// Returns the faces for a family, the best one first. The others replace it for characters that it lacks. Only two
// families have a meaning (see HostFontCreate). All others are replaced by the system's sans-serif font.
FcFontSet* FindFaces(const char* family, bool bold) {
    std::string_view requestedFamily = family ? family : "";
    FcPattern* pattern = FcPatternCreate();
    auto add = [&](const char* name) {
        FcPatternAddString(pattern, FC_FAMILY, reinterpret_cast<const FcChar8*>(name));
    };
    // The order is the order of preference: Verdana comes first, and sans-serif takes over if it
    // isn't installed.
    if (requestedFamily == "Verdana")
        add("Verdana");
    add(requestedFamily == "Courier New" ? "monospace" : "sans-serif");
    FcPatternAddInteger(pattern, FC_WEIGHT, bold ? FC_WEIGHT_BOLD : FC_WEIGHT_NORMAL);
    FcPatternAddBool(pattern, FC_SCALABLE, FcTrue);
    FcPatternAddBool(pattern, FC_COLOR, FcFalse);
    // FcFontSort only prefers scalable fonts without colours, and also returns others. They are removed below.
    FcConfigSubstitute(nullptr, pattern, FcMatchPattern);
    FcDefaultSubstitute(pattern);
    FcResult result = FcResultNoMatch;
    // FcTrue drops fonts that add no characters to those before them, which keeps the list that
    // FindCandidate searches short.
    FcFontSet* sorted = FcFontSort(nullptr, pattern, FcTrue, nullptr, &result);
    FcFontSet* faces = FcFontSetCreate();
    for (s32 i = 0; sorted && i < sorted->nfont; ++i) {
        FcPattern* font = sorted->fonts[i];
        // FcFontRenderPrepare makes a new pattern, which the set then owns. This is why `sorted`
        // and `pattern` can be destroyed below while the result lives on.
        if (HasProperty(font, FC_SCALABLE) && !HasProperty(font, FC_COLOR))
            FcFontSetAdd(faces, FcFontRenderPrepare(nullptr, pattern, font));
    }
    if (sorted)
        FcFontSetDestroy(sorted);
    FcPatternDestroy(pattern);
    return faces;
}

void Blend(HostSurface& surface, s32 x, s32 y, u32 rgb, u32 coverage) {
    // The caller must have clipped x and y to the surface. Channel 0 is the lowest byte of `rgb`,
    // blue, which is also the first byte of a pixel. A fourth byte is left alone.
    u8* pixel = surface.pixels + size_t(y) * surface.pitch + size_t(x) * surface.pixelBytes;
    for (u32 channel = 0; channel < 3; ++channel) {
        u32 colour = rgb >> (8 * channel) & 0xFF;
        // Adding 127 rounds to the nearest value. White on black with a coverage of 128 gives
        // (32640 + 127) / 255 = 128, and a coverage of 255 gives exactly the colour.
        pixel[channel] = u8((colour * coverage + pixel[channel] * (255 - coverage) + 127) / 255);
    }
}

std::unique_ptr<HostFont> CreateFont(const char* family, s32 height, bool bold, bool underline) {
    constexpr s32 defaultHeight = -12;                // negative: the height of the characters
    auto font = std::make_unique<HostFont>();
    font->family = family ? family : "";
    font->bold = bold;
    font->requestedHeight = height ? height : defaultHeight;
    font->candidates = FindFaces(family, bold);
    font->faces.resize(size_t(font->candidates->nfont));
    // Opened at once because the metrics below come from it, and GetSizeRequest derives the size
    // of replacements from it.
    FT_Face face = font->candidates->nfont ? font->OpenFace(0) : nullptr;
    if (!face) {
        font->faces.clear();
        font->height = std::abs(font->requestedHeight);
        return font;
    }
    const FT_Size_Metrics& metrics = face->size->metrics;
    const auto toPixels = [&](s32 fontUnits) { return RoundToPixels(FT_MulFix(fontUnits, metrics.y_scale)); };
    font->ascent = toPixels(face->ascender);
    // A requested line height is kept exactly, since the rounded sum could differ from it by a
    // pixel. The descender is negative below the baseline, hence the sign.
    font->height = height > 0 ? height : font->ascent + toPixels(-face->descender);
    if (underline) {
        font->underlineHeight = std::max(toPixels(face->underline_thickness), 1);
        const s32 distanceBelowBaseline = std::max(toPixels(-face->underline_position), 1);
        const s32 lowestTop = font->height - font->underlineHeight;
        // Moves the underline up if it would leave the line. With a height of 16, an ascent of 13,
        // a distance of 4 and a thickness of 1, it starts at min(17, 15) = 15.
        font->underlineTop = std::min(font->ascent + distanceBelowBaseline, lowestTop);
    }
    return font;
}

HostFont& GetScaledFont(HostFont& font, f64 scale) {
    if (scale == 1)
        return font;
    // Only one other scale is kept, so alternating between two scales builds the font and its
    // glyphs anew each time. That also ends the life of the font returned before.
    if (font.scale != scale) {
        font.scale = scale;
        // Keeps the sign and with it the meaning of the height: -12 at a scale of 1.5 becomes -18.
        const s32 height = s32(std::lround(font.requestedHeight * scale));
        font.scaledFont = CreateFont(font.family.c_str(), height, font.bold, font.underlineHeight > 0);
    }
    return *font.scaledFont;
}

}  // namespace

HostFont* HostFontCreate(const char* family, s32 height, bool bold, bool underline) {
    std::lock_guard guard(Lock());
    return CreateFont(family, height, bold, underline).release();
}

void HostFontDestroy(HostFont* font) {
    std::lock_guard guard(Lock());
    delete font;
}

u32 HostFontHeight(HostFont* font) {
    // Needs no lock, because the height doesn't change once the font has been created.
    return u32(font->height);
}

u32 HostFontWidth(HostFont* font, const char16_t* text, u32 count) {
    std::lock_guard guard(Lock());
    s32 width = 0;
    for (const char16_t* end = text + count; text < end;)
        width += font->GetGlyph(ReadChar(text, end)).advance;
    return u32(width);
}

u32 HostFontFit(HostFont* font, const char16_t* text, u32 count, u32 width) {
    std::lock_guard guard(Lock());
    const char16_t* current = text;
    s32 used = 0;
    for (const char16_t* end = text + count; current < end;) {
        const char16_t* next = current;
        used += font->GetGlyph(ReadChar(next, end)).advance;
        // Text that fills the width exactly still fits. With advances of 7 and a width of 20, two
        // characters fit, as the third would end at 21.
        if (used > s32(width))
            break;
        // Moves on by whole characters, so the returned number of UTF-16 units never splits a
        // surrogate pair.
        current = next;
    }
    return u32(current - text);
}

void HostFontDraw(HostSurface& surface, HostFont* font, s32 x, s32 y, const HostRect* clip, u32 rgb,
                  const char16_t* text, u32 count) {
    std::lock_guard guard(Lock());
    const auto toPixels = [&](s32 position) { return s32(std::lround(position * surface.scale)); };
    // In real pixels, unlike `clip`, x and y, which are scaled first. Right and bottom are
    // exclusive, and an empty intersection makes the loops below draw nothing.
    HostRect inside = {0, 0, s32(surface.width), s32(surface.height)};
    if (clip)
        inside = {std::max(toPixels(clip->left), 0), std::max(toPixels(clip->top), 0),
                  std::min(toPixels(clip->right), inside.right), std::min(toPixels(clip->bottom), inside.bottom)};
    HostFont& scaledFont = GetScaledFont(*font, surface.scale);
    const s32 baseline = toPixels(y + font->ascent);
    s32 penX = x;
    for (const char16_t* end = text + count; text < end;) {
        const char32_t c = ReadChar(text, end);
        const Glyph& glyph = scaledFont.GetGlyph(c);
        s32 left = toPixels(penX) + glyph.left, top = baseline - glyph.top;
        for (s32 row = std::max(top, inside.top); row < std::min(top + glyph.height, inside.bottom); ++row)
            for (s32 column = std::max(left, inside.left); column < std::min(left + glyph.width, inside.right);
                 ++column)
                if (u8 coverage = glyph.coverage[size_t((row - top) * glyph.width + column - left)])
                    Blend(surface, column, row, rgb, coverage);
        // The pen moves in unscaled units by the advances that HostFontWidth adds up, so text
        // takes the measured width at any scale, and rounding errors don't build up along the
        // line.
        penX += font->GetGlyph(c).advance;
    }
    // Drawn once from the start to the final pen position, so it also runs under spaces. Without
    // an underline the height is 0 and the loop doesn't run.
    const s32 underlineTop = toPixels(y + font->underlineTop);
    for (s32 row = underlineTop; row < underlineTop + scaledFont.underlineHeight; ++row)
        for (s32 column = std::max(toPixels(x), inside.left); column < std::min(toPixels(penX), inside.right); ++column)
            if (row >= inside.top && row < inside.bottom)
                Blend(surface, column, row, rgb, 255);
}
