#include "Practice/ArtControls.h"
#include "Practice/ArtCanvas.h"
#include "Ui/Controls/UiCtlDropMenu.h"
#include "Ui/Controls/UiCtlGroupHeader.h"
#include "Ui/Controls/UiCtlMarks.h"
#include "Ui/UiContentFiles.h"

namespace {

using namespace Palette;

ArtFile DrawSeparator(f32 opacity) {
    ArtCanvas canvas(32, 4);
    for (u32 i = 0; i < canvas.pixels.size(); ++i)
        canvas.pixels[i] = ArtRgb(BRASS, opacity * std::min(1.f, f32(std::min(i % 32, 31 - i % 32) + 1) / 4));
    return canvas.ToTga();
}

ArtFile DrawSeparatorBar() {
    ArtCanvas canvas(32, 16);
    canvas.Line(ArtRgb(INK, .7f), {6, 8}, {26, 8}, 12);     // also the background of titles
    canvas.Line(BRONZE, {5, 14}, {27, 14}, 2);
    return canvas.ToTga();
}

ArtFile DrawBullets() {
    ArtCanvas canvas(32, 16);
    canvas.Disc(0x6A6258, {6.5f, 6.5f}, 4);
    canvas.Disc(LIGHT, {19.5f, 6.5f}, 4);
    return canvas.ToTga();
}

// An arrow to the left and one to the right, in cells of 10 x 16.
ArtFile DrawBarArrows() {
    ArtCanvas canvas(32, 16);
    canvas.Polygon(LIGHT, {{1, 6.5f}, {8, 1}, {8, 12}});
    canvas.Polygon(LIGHT, {{12, 1}, {19, 6.5f}, {12, 12}});
    return canvas.ToTga();
}

// The upper half has two sparks with tails, and the lower half has a steady glow. Both fade to black towards their
// upper and lower edges, because the texture is drawn with additive blending.
ArtFile DrawRunningLight() {
    ArtCanvas canvas(64, 16);
    for (u32 y = 0; y < 16; ++y)
        for (u32 x = 0; x < 64; ++x) {
            const f32 across = std::sin((f32(y % 8) + .5f) / 8 * 3.1416f), along = f32(x % 32) / 31;
            const f32 light = across * (y < 8 ? along * along : .35f);
            canvas.pixels[y * 64 + x] = {light, .85f * light, .54f * light, 1};
        }
    return canvas.ToTga();
}

ArtFile DrawSliderTrack(u32 edge) {
    ArtCanvas canvas(32, 16);
    canvas.Line(edge, {4, 8}, {28, 8}, 8);
    canvas.Line(INK, {4, 8}, {28, 8}, 5);
    return canvas.ToTga();
}
ArtFile DrawSliderThumb(u32 edge, u32 face) {
    ArtCanvas canvas(32, 32);
    for (const auto& [color, size] : {std::pair{INK, 20.f}, {edge, 17.f}, {face, 12.f}})
        canvas.Line(color, {16, 16}, {16, 16}, size);
    return canvas.ToTga();
}

// Draws the border of a bar. Its caps take up the outer 7 columns on both sides, and the bar those in between.
ArtFile DrawBarBorder() {
    ArtCanvas canvas(32, 32);
    canvas.Fill(0x2A1F18, [](f32 x, f32) { return std::min(x - 7, 25 - x); });
    for (f32 edge : {0.75f, 31.25f})
        for (const auto& [from, to] : {std::pair<ArtPoint, ArtPoint>{{edge, 0}, {edge, 32}}, {{0, edge}, {32, edge}}})
            canvas.Line(BRONZE, from, to, 1.5f);
    for (f32 x : {6.5f, 25.5f})
        canvas.Line(BRONZE, {x, 0}, {x, 32}, 1);
    return canvas.ToTga();
}

}  // namespace

void ContentAddControlArt(std::vector<ContentFile>& files) {
    files.push_back({{UI_FILE_SEPARATOR}, DrawSeparator(.9f)});
    files.push_back({{UI_FILE_SEPARATOR_FAINT}, DrawSeparator(.4f)});
    files.push_back({{UI_FILE_SEPARATOR_BAR}, DrawSeparatorBar()});
    files.push_back({{UI_FILE_BULLETS}, DrawBullets()});
    files.push_back({{UI_FILE_BAR_BORDER_OPEN}, DrawBarBorder()});
    files.push_back({{UI_FILE_BAR_MARKS}, DrawBarArrows()});
    files.push_back({{UI_FILE_DROP_EDIT}, ArtDrawBox(32, 32, ArtBox::Panel)});
    constexpr u32 grey = 0x5A5248, darkGrey = 0x3A332C;
    files.push_back({{UI_FILE_SLIDER_TRACK}, DrawSliderTrack(BRONZE)});
    files.push_back({{UI_FILE_SLIDER_THUMB}, DrawSliderThumb(LIGHT, BRONZE)});
    files.push_back({{UI_FILE_SLIDER_TRACK_DISABLED}, DrawSliderTrack(darkGrey)});
    files.push_back({{UI_FILE_SLIDER_THUMB_DISABLED}, DrawSliderThumb(grey, darkGrey)});
    files.push_back({{UI_FILE_ANIM_SELECTION}, DrawRunningLight()});
}
