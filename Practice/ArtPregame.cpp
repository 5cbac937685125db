#include "Practice/ArtPregame.h"
#include "Practice/ArtPainting.h"
#include "Ui/Controls/UiNameCreator.h"
#include "Ui/Pregame/ActMatrixCard.h"
#include "Ui/Pregame/ActPage.h"
#include "Ui/Pregame/UiPregameFiles.h"
#include "Ui/UiContentFiles.h"

#include <optional>
#include <set>

namespace {

constexpr u32 INK = 0x0E0A08, BRASS = 0xB4946A, GOLD = 0xF4DFA8;
constexpr ArtLand CAMPAIGN_LANDS[] = {ArtLand::Vale, ArtLand::Isles, ArtLand::Dusk};

ArtCanvas PaintLand(u32 width, u32 height, ArtLand land, u32 seed, f32 horizon = 0.6f) {
    ArtCanvas canvas(width, height);
    ArtPaintLand(canvas, land, seed, horizon);
    return canvas;
}

f32 SmoothStep(f32 t) {
    t = std::clamp(t, 0.f, 1.f);
    return t * t * (3 - 2 * t);
}

void AddCards(std::vector<ContentFile>& files) {
    // A wooden frame, lit from above. The image is upside down: its lower edge is the top.
    files.push_back({{UI_FILE_CARD_FRAME}, ArtCompute(256, 256, [](f32 u, f32 v) {
        constexpr f32 inner = 0.357f, outer = 0.41f;
        const f32 distance = std::max(std::abs(u - 0.4958f), std::abs(v - 0.5115f));
        const f32 brightness =
            std::sin(PI * std::clamp((distance - inner) / (outer - inner), 0.f, 1.f)) * (0.65f + 0.4f * v);
        return ArtMix(ArtRgb(0x2A1C10), ArtRgb(0xE2C488), brightness * brightness);
    }).ToTga()});

    ArtCanvas empty = ArtCompute(128, 128, [](f32 u, f32 v) {
        return ArtMix(ArtRgb(0x43342A), ArtRgb(0x17110D), 1.6f * std::hypot(u - 0.5f, v - 0.45f));
    });
    ArtPaintEmblem(empty, ArtEmblem::Person, {64, 62}, 44, 0x54432F);
    ArtPaintEmblem(empty, ArtEmblem::Plus, {96, 96}, 22, 0xD8BC84);
    files.push_back({{UI_FILE_CARD_EMPTY}, empty.ToTga()});

    // Region 21 is the practice map's.
    for (u32 file : std::set(std::begin(UI_FILES_REGION), std::end(UI_FILES_REGION))) {
        const ArtLand land = file == UI_FILES_REGION[21] ? ArtLand::Vale : ArtLand(file / 2 % u32(ArtLand::Count));
        files.push_back({{file}, PaintLand(128, 128, land, file).ToTga()});
    }

    const auto addCard = [&](u32 file, ArtLand land, std::optional<ArtEmblem> emblem) {
        ArtCanvas card = PaintLand(256, 256, land, file, 0.55f);
        ArtShade(card, 180, 250, 0.75f);
        if (emblem)
            ArtPaintMedallion(card, *emblem, {128, 110}, 58);
        files.push_back({{file}, card.ToTga()});
    };
    addCard(UI_FILE_CARD_ROLEPLAY, ArtLand::Vale, ArtEmblem::Book);
    addCard(UI_FILE_CARD_PVP, ArtLand::Embers, ArtEmblem::Swords);
    for (u32 i = 0; i < std::size(CAMPAIGN_LANDS); ++i) {
        addCard(UI_FILES_CAMPAIGN_CARD[i], CAMPAIGN_LANDS[i], {});
        ArtCanvas poster = PaintLand(512, 256, CAMPAIGN_LANDS[i], i);
        ArtShade(poster, 150, 250, 0.8f);
        ArtPaintBorder(poster, 0, 0, 399, 256);
        files.push_back({{UI_FILES_CAMPAIGN_POSTER[i]}, poster.ToTga()});
    }

    // The cards of the professions. Only 115 x 449 pixels of them are visible.
    using enum ArtLand;
    constexpr ArtLand lands[] = {Embers, Forest, Vale, Night, Dusk, Snow, Night, Isles, Dusk, Vale};
    for (u32 i = 0; i < std::size(lands); ++i) {
        ArtCanvas card = PaintLand(128, 512, lands[i], i, 0.45f);
        ArtShade(card, 230, 440, 0.7f);
        ArtPaintMedallion(card, ArtEmblem(i), {57.5f, 352}, 47);
        files.push_back({{UI_FILES_PROFESSION_CARD[i]}, card.ToTga()});
    }
    for (u32 sex = 0; sex < 2; ++sex)
        files.push_back({{UI_FILES_SEX_CARD[sex]}, PaintLand(128, 256, sex ? Dusk : Forest, sex, 0.55f).ToTga()});
}

void AddOffers(std::vector<ContentFile>& files) {
    using enum ArtEmblem;
    const struct { std::vector<u32> files; f32 inset; bool hasTextAtTop; ArtLand land; ArtEmblem emblem; } offers[] = {
        {{344372, 344374, 344376, 344378, 344370}, 48, true, ArtLand::Snow, Star},
        {{344380}, 48, true, ArtLand::Night, Book},
        {{344382, 350610, 350612}, 48, true, ArtLand::Dusk, Person},
        {{369091, 354845}, 6, false, ArtLand::Isles, Chest},
        {{344384}, 20, false, ArtLand::Vale, Star},
    };
    for (const auto& offer : offers) {
        ArtCanvas canvas = PaintLand(256, 256, offer.land, offer.files[0], 0.5f);
        ArtShade(canvas, 100, 200, 0.7f);
        if (offer.hasTextAtTop)
            ArtShade(canvas, 130, 30, 0.6f);
        ArtPaintMedallion(canvas, offer.emblem, {128, offer.hasTextAtTop ? 152.f : 66.f}, 40);
        ArtPaintBorder(canvas, offer.inset, 0, 256 - offer.inset, 256);
        files.push_back({offer.files, canvas.ToTga()});
    }
}

// Adds what darkens the scene behind texts.
void AddShades(std::vector<ContentFile>& files) {
    const auto addShade = [&](u32 file, u32 width, u32 height, auto opacity) {
        files.push_back(
            {{file}, ArtCompute(width, height, [&](f32 u, f32 v) { return ArtRgb(INK, opacity(u, v)); }).ToTga()});
    };
    addShade(UI_FILE_SELECTOR_BAND, 512, 256, [](f32, f32 v) { return 0.8f * SmoothStep((1 - v) * 1.5f); });
    addShade(UI_FILE_BOTTOM_SHADOW, 64, 64, [](f32, f32 v) { return 0.85f * SmoothStep(v * 1.2f); });
    addShade(UI_FILE_INFO_SHADOW, 128, 128, [](f32 u, f32 v) {
        return 0.7f * SmoothStep((1 - u) * 1.8f) * SmoothStep(v * 5) * SmoothStep((1 - v) * 8);
    });
    addShade(UI_FILE_LABEL_BACKGROUND, 256, 64, [](f32 u, f32 v) {
        return 0.7f * SmoothStep((1 - u) * 1.5f) * SmoothStep(u * 30) * SmoothStep(v * 3) * SmoothStep((1 - v) * 4);
    });
    addShade(UI_FILE_SIZE_BAND, 32, 32,
             [](f32 u, f32 v) { return 0.5f * std::sin(PI * u) * SmoothStep(v * 4) * SmoothStep(4 - v * 4); });

    // Titles have a band with a line below it. Both fade out at their ends.
    files.push_back({{UI_FILE_TITLE_BANNER}, ArtCompute(512, 32, [](f32 u, f32 v) {
        const f32 opacity = SmoothStep(3 * u) * SmoothStep(3 - 3 * u);
        const bool isLine = std::abs(v - 0.95f) < 0.02f;
        return isLine ? ArtRgb(BRASS, opacity) : ArtRgb(INK, 0.7f * opacity * SmoothStep(3 * v));
    }).ToTga()});
}

// Adds the marks of conditions that are met or not met, and the bar that shows the steps of creating a character.
void AddStepImages(std::vector<ContentFile>& files) {
    ArtCanvas conditions(64, 64);
    for (const auto& [y, color] : {std::pair{16.f, 0x3E8A3Cu}, {48.f, 0xA43C30u}}) {
        conditions.Line(ArtRgb(INK), {48, y}, {48, y}, 29);
        conditions.Line(ArtRgb(color), {48, y}, {48, y}, 25);
    }
    for (const auto& [from, to] : {std::pair<ArtPoint, ArtPoint>{{41, 16}, {46, 22}}, {{46, 22}, {55, 11}},
                                   {{43, 43}, {53, 53}}, {{53, 43}, {43, 53}}})
        conditions.Line(ArtRgb(0xFFFFFF), from, to, 3.4f);
    files.push_back({{UI_FILE_CONDITION_ICONS}, conditions.ToTga()});

    // The second cell is for completed steps, the third one for any step.
    ArtCanvas dots(64, 64);
    dots.Line(ArtRgb(GOLD), {48, 16}, {48, 16}, 10);
    for (const auto& [color, size] : {std::pair{INK, 21.f}, {BRASS, 18.f}, {0x241A14u, 15.f}})
        dots.Line(ArtRgb(color), {16, 48}, {16, 48}, size);
    files.push_back({{UI_FILE_STEP_DOTS}, dots.ToTga()});
    ArtCanvas bar(64, 32);
    for (const auto& [color, size] : {std::pair{INK, 31.f}, {GOLD, 28.f}, {0x4A3626u, 25.f}})
        bar.Line(ArtRgb(color), {16, 16}, {48, 16}, size);
    files.push_back({{UI_FILE_STEP_BAR}, bar.ToTga()});

    ArtCanvas border(64, 64);
    ArtPaintBorder(border, 0, 0, 64, 64);
    files.push_back({{UI_FILE_OPTION_FRAME}, border.ToTga()});
    files.push_back({{UI_FILE_OPTION_BACKGROUND}, ArtDrawBox(128, 128, ArtBox::Panel)});
}

// Adds the slider for the size of the character.
void AddSizeSlider(std::vector<ContentFile>& files) {
    // A line that fades in towards the character's head, with a knob at the other end
    ArtCanvas track = ArtCompute(256, 32, [](f32 u, f32 v) {
        return ArtRgb(GOLD, std::abs(v - 0.5f) < 0.04f ? SmoothStep(u * 3) : 0);
    });
    for (const auto& [color, size] : {std::pair{INK, 26.f}, {GOLD, 22.f}, {0x6B4F33u, 14.f}})
        track.Line(ArtRgb(color), {240, 16}, {240, 16}, size);
    files.push_back({{UI_FILE_SIZE_TRACK}, track.ToTga()});
    ArtCanvas marker(32, 32);
    marker.Line(ArtRgb(BRASS), {16, 2}, {16, 30}, 3);
    for (f32 y : {2.f, 30.f})
        marker.Line(ArtRgb(BRASS), {8, y}, {24, y}, 2);
    files.push_back({{UI_FILE_SIZE_MARKER}, marker.ToTga()});
}

// Adds a mouse whose right button is highlighted. It explains how to turn the camera.
void AddCameraHelp(std::vector<ContentFile>& files) {
    ArtCanvas mouse(64, 128);
    mouse.Line(ArtRgb(GOLD), {32, 52}, {32, 76}, 46);
    mouse.Line(ArtRgb(0x241A14), {32, 52}, {32, 76}, 41);
    mouse.Fill(ArtRgb(BRASS), [](f32 x, f32 y) {
        return std::max({33 - x, y - 60, std::hypot(x - 32, std::min(y - 52, 0.f)) - 19});
    });
    mouse.Line(ArtRgb(GOLD), {11, 61}, {53, 61}, 2);
    mouse.Line(ArtRgb(GOLD), {32, 42}, {32, 51}, 7);
    files.push_back({{UI_FILE_CAMERA_HELP}, mouse.ToTga()});
}

void AddAccountArt(std::vector<ContentFile>& files) {
    files.push_back({{ACT_FILE_BANNER, ACT_FILE_BANNER_SECOND}, ArtCompute(64, 64, [](f32 u, f32 v) {
        return ArtRgb(0xB06A30,
                      0.4f * SmoothStep(1 - 3 * v) * SmoothStep(3 * u) * SmoothStep(3 - 3 * u) * SmoothStep(8 * v));
    }).ToTga()});
    ArtCanvas welcome(512, 64);
    for (f32 side : {-1.f, 1.f})
        welcome.Line(ArtRgb(BRASS), {256 + side * 44, 32}, {256 + side * 230, 32}, 1.5f);
    ArtPaintMedallion(welcome, ArtEmblem::Star, {256, 32}, 29);
    files.push_back({{ACT_FILE_WELCOME}, welcome.ToTga()});
    files.push_back({{ACT_FILE_MATRIX_CELL}, ArtDrawBox(32, 32, ArtBox::Edge)});
}

// Adds the images that are only used in some countries: the logo in other colours, and an age rating with numbered
// cells.
void AddCountries(std::vector<ContentFile>& files) {
    for (const auto& [file, land] : {std::pair(UI_FILE_LOGO_CHT, ArtLand::Dusk), {UI_FILE_LOGO_CHS, ArtLand::Isles}}) {
        ArtCanvas logo(512, 256);
        ArtPaintMedallion(logo, land == ArtLand::Dusk ? ArtEmblem::Moon : ArtEmblem::Star, {256, 68},
                          42);         // entirely above the login
        files.push_back({{file}, logo.ToTga()});
    }
    ArtCanvas rating(256, 128);
    for (u32 cell = 0; cell < 3; ++cell) {
        rating.Fill(ArtRgb(cell == 2 ? 0xA43C30 : 0xF0E6D0),
                    [=](f32 x, f32) { return std::max(85 * f32(cell) + 2 - x, x - 85 * f32(cell + 1) + 2); });
        ArtPaintNumber(rating, cell + 1, {85 * f32(cell) + 42, 64}, 70);
    }
    files.push_back({{UI_FILE_RATING}, rating.ToTga()});
}

// Adds the icons of armour slots, from the third cell on: chest, legs, head, boots and gloves.
void AddSlotIcons(std::vector<ContentFile>& files) {
    constexpr ArtEmblem emblems[] = {ArtEmblem::Person, ArtEmblem::Banner, ArtEmblem::Moon, ArtEmblem::Leaf,
                                     ArtEmblem::Plus};
    ArtCanvas icons(128, 64);
    for (u32 i = 0; i < std::size(emblems); ++i)
        ArtPaintEmblem(icons, emblems[i], {f32((i + 2) % 4 * 32 + 16), f32((i + 2) / 4 * 32 + 16)}, 12);
    files.push_back({{UI_FILE_SLOT_ICONS}, icons.ToTga()});
}

}  // namespace

void ContentAddPregameArt(std::vector<ContentFile>& files) {
    AddAccountArt(files);
    AddCards(files);
    AddOffers(files);
    AddShades(files);
    AddStepImages(files);
    AddSizeSlider(files);
    AddCameraHelp(files);
    AddCountries(files);
    AddSlotIcons(files);
}
