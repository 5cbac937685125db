/*
 * Passes the input to one of three parsers, which FuzzOneOf selects by the first byte. Forms go
 * through a file on disk, while markup and glyphs are read from memory.
 */
#include "Engine/Controls/CtlMarkup.h"
#include "Engine/Frame/Frame.h"
#include "Engine/Graphics/FntGlyph.h"
#include "Tests/Fuzz/Fuzz.h"
#include "Tests/Host/TestFolder.h"

// Parsers for the contents of windows: forms, text with markup, and glyphs.

static void LoadForms(Bytes body) {
    static const TestFolder folder;
    static const std::u16string path = folder.Path(u"forms.ini");
    folder.Write("forms.ini", {body.begin(), body.end()});
    FrameLoadForms(path.c_str());
}

static void DrawGlyph(Bytes body) {
    constexpr u32 pitch = 32, rowCount = 20;
    FntRle stream;
    // Skipping as far as possible finds the end of the glyph, which determines the size of the
    // record below.
    if (!stream.Open(body) || !stream.Skip(~0u))
        return;
    FntGlyphRecord record{body.first(stream.End()), {}};
    FntGlyphComputeProfile(record, rowCount, 100, body[0] & 1);
    std::vector<u8> pixels(pitch * rowCount);
    FntGlyphBlit(record.data, pixels.data(), pitch, {3, 2, 35, 20});
}

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    // For markup, each byte becomes one character, so codes above 255 don't occur.
    return FuzzOneOf({LoadForms, [](Bytes body) { CtlMarkupParse(std::u16string(body.begin(), body.end())); },
                      DrawGlyph},
                     data, size);
}
