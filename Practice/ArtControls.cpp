#include "Practice/ArtControls.h"
#include "Practice/ArtCanvas.h"
#include "Ui/Controls/UiCtlGroupHeader.h"
#include "Ui/Controls/UiCtlMarks.h"

namespace {

ArtFile Separator(f32 opacity) {
    ArtCanvas canvas(32, 4);
    for (u32 i = 0; i < canvas.pixels.size(); ++i)
        canvas.pixels[i] = ArtRgb(0xB4946A, opacity * std::min(1.f, f32(std::min(i % 32, 31 - i % 32) + 1) / 4));
    return canvas.ToTga();
}

ArtFile SeparatorBar() {
    ArtCanvas canvas(32, 16);
    canvas.Line(ArtRgb(0x0E0A08), {5, 8}, {27, 8}, 7);
    canvas.Line(ArtRgb(0x8E7350), {5, 8}, {27, 8}, 4);
    return canvas.ToTga();
}

ArtFile Bullets() {
    ArtCanvas canvas(32, 16);
    canvas.Line(ArtRgb(0xE8D3A6), {6.5f, 6.5f}, {6.5f, 6.5f}, 8);
    canvas.Line(ArtRgb(0x6A6258), {19.5f, 6.5f}, {19.5f, 6.5f}, 8);
    return canvas.ToTga();
}

// Two sparks with tails above, a steady glow below; both fade inwards.
ArtFile RunningLight() {
    ArtCanvas canvas(64, 16);
    for (u32 y = 0; y < 16; ++y)
        for (u32 x = 0; x < 64; ++x) {
            const f32 across = std::sin((f32(y % 8) + .5f) / 8 * 3.1416f), along = f32(x % 32) / 31;
            canvas.pixels[y * 64 + x] = ArtRgb(0xFFD98A, across * (y < 8 ? along * along : .35f));
        }
    return canvas.ToTga();
}

}  // namespace

void ContentAddControlArt(std::vector<ContentFile>& files) {
    files.push_back({{UI_FILE_SEPARATOR}, Separator(.9f)});
    files.push_back({{UI_FILE_SEPARATOR_FAINT}, Separator(.4f)});
    files.push_back({{UI_FILE_SEPARATOR_BAR}, SeparatorBar()});
    files.push_back({{UI_FILE_BULLETS}, Bullets()});
    files.push_back({{UI_FILE_ANIM_SELECTION}, RunningLight()});
}
