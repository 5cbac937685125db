#include "Engine/Controls/CtlMarkup.h"
#include "Engine/Frame/Frame.h"
#include "Engine/Graphics/FntGlyph.h"
#include "Tests/Fuzz/Fuzz.h"
#include "Tests/Host/TestFolder.h"

// What windows are made from: their forms, their marked-up texts, and the letters.

static void Forms(Bytes body) {
    static const TestFolder folder;
    static const std::u16string path = folder.Path(u"forms.ini");
    folder.Write("forms.ini", {body.begin(), body.end()});
    FrameLoadForms(path.c_str());
}

static void Glyph(Bytes body) {
    constexpr u32 pitch = 32, rows = 20;
    FntRle stream;
    if (!stream.Open(body) || !stream.Skip(~0u))
        return;
    FntGlyphRecord record{body.first(stream.End()), {}};
    FntGlyphComputeProfile(record, rows, 100, body[0] & 1);
    std::vector<u8> pixels(pitch * rows);
    FntGlyphBlit(record.data, pixels.data(), pitch, {3, 2, 35, 20});
}

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    return FuzzOneOf({Forms,
                      [](Bytes body) { CtlMarkupParse(std::u16string(body.begin(), body.end())); }, Glyph},
                     data, size);
}
