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

using namespace Palette;
constexpr ArtLand CAMPAIGN_LANDS[] = {ArtLand::Vale, ArtLand::Isles, ArtLand::Dusk};

// Eases `t` from 0 to 1: the result changes slowly at both ends.
f32 SmoothStep(f32 t) {
    t = std::clamp(t, 0.f, 1.f);
    return t * t * (3 - 2 * t);
}

// Adds a wooden frame, lit from above. The image is upside down: its lower edge is the top.
void AddCardFrame(std::vector<ContentFile>& files) {
    constexpr f32 inner = 0.357f, outer = 0.41f;
    constexpr ArtPoint middle = {0.4958f, 0.5115f};            // of a card on this image
    files.push_back({{UI_FILE_CARD_FRAME}, ArtCompute(256, 256, [&](f32 u, f32 v) {
        const f32 distance = std::max(std::abs(u - middle.x), std::abs(v - middle.y));
        const f32 position = std::clamp((distance - inner) / (outer - inner), 0.f, 1.f);
        const f32 light = 0.65f + 0.4f * v;
        const f32 brightness = std::sin(PI * position) * light;            // the frame is rounded
        return ArtMix(0x2A1C10, 0xE2C488, brightness * brightness);
    }).ToTga()});
}

// Adds the card for a new character.
void AddEmptyCard(std::vector<ContentFile>& files) {
    ArtCanvas card = ArtCompute(128, 128, [](f32 u, f32 v) {
        return ArtMix(0x43342A, 0x17110D, 1.6f * std::hypot(u - 0.5f, v - 0.45f));
    });
    ArtPaintEmblem(card, ArtEmblem::Person, {64, 62}, 44, 0x54432F);
    ArtPaintEmblem(card, ArtEmblem::Plus, {96, 96}, 22, 0xD8BC84);
    files.push_back({{UI_FILE_CARD_EMPTY}, card.ToTga()});
}

// Adds the backgrounds of portraits. They show the region that a character is in.
void AddRegions(std::vector<ContentFile>& files) {
    constexpr u32 practiceRegion = 21;
    for (u32 file : std::set(std::begin(UI_FILES_REGION), std::end(UI_FILES_REGION))) {
        ArtLand land = ArtLand(file / 2 % u32(ArtLand::Count));            // most files have even numbers
        if (file == UI_FILES_REGION[practiceRegion])
            land = ArtLand::Vale;
        files.push_back({{file}, ArtPaintLand(128, 128, land, file).ToTga()});
    }
}

// Adds the cards for choosing a type of character and a campaign.
void AddCampaignCards(std::vector<ContentFile>& files) {
    constexpr f32 posterWidth = 399;              // the visible part of the texture
    const auto addCard = [&](u32 file, ArtLand land, std::optional<ArtEmblem> emblem) {
        ArtCanvas card = ArtPaintLand(256, 256, land, file, 0.55f);
        ArtShade(card, 180, 250, 0.75f);
        if (emblem)
            ArtPaintMedallion(card, *emblem, {128, 110}, 58);
        files.push_back({{file}, card.ToTga()});
    };
    addCard(UI_FILE_CARD_ROLEPLAY, ArtLand::Vale, ArtEmblem::Book);
    addCard(UI_FILE_CARD_PVP, ArtLand::Embers, ArtEmblem::Swords);
    for (u32 i = 0; i < std::size(CAMPAIGN_LANDS); ++i) {
        addCard(UI_FILES_CAMPAIGN_CARD[i], CAMPAIGN_LANDS[i], {});
        ArtCanvas poster = ArtPaintLand(512, 256, CAMPAIGN_LANDS[i], i);
        ArtShade(poster, 150, 250, 0.8f);
        ArtPaintBorder(poster, 0, 0, posterWidth, 256);
        files.push_back({{UI_FILES_CAMPAIGN_POSTER[i]}, poster.ToTga()});
    }
}

// Adds the cards for choosing a profession, of which only 115 x 449 pixels are visible, and the cards for choosing a
// sex.
void AddBodyCards(std::vector<ContentFile>& files) {
    using enum ArtLand;
    constexpr ArtLand lands[] = {Embers, Forest, Vale, Night, Dusk, Snow, Night, Isles, Dusk, Vale};
    for (u32 i = 0; i < std::size(lands); ++i) {
        const ArtEmblem emblem = ArtEmblem(i);                 // the first emblems are those of the professions
        ArtCanvas card = ArtPaintLand(128, 512, lands[i], i, 0.45f);
        ArtShade(card, 230, 440, 0.7f);
        ArtPaintMedallion(card, emblem, {57.5f, 352}, 47);
        files.push_back({{UI_FILES_PROFESSION_CARD[i]}, card.ToTga()});
    }
    for (u32 sex = 0; sex < 2; ++sex) {
        const ArtLand land = sex ? Dusk : Forest;
        files.push_back({{UI_FILES_SEX_CARD[sex]}, ArtPaintLand(128, 256, land, sex, 0.55f).ToTga()});
    }
}

// Adds the images of offers from the store. On the screen, `inset` columns are cut off on both sides of each image.
void AddOffers(std::vector<ContentFile>& files) {
    using enum ArtEmblem;
    struct Offer {
        std::vector<u32> files;
        f32 inset;
        bool hasTextAtTop;
        ArtLand land;
        ArtEmblem emblem;
    };
    const Offer campaigns = {{344372, 344374, 344376, 344378, 344370}, 48, true, ArtLand::Snow, Star};
    const Offer skills = {{344380}, 48, true, ArtLand::Night, Book};
    const Offer services = {{344382, 350610, 350612}, 48, true, ArtLand::Dusk, Person};
    const Offer heroes = {{369091, 354845}, 6, false, ArtLand::Isles, Chest};
    const Offer store = {{344384}, 20, false, ArtLand::Vale, Star};
    for (const Offer& offer : {campaigns, skills, services, heroes, store}) {
        const f32 emblemRow = offer.hasTextAtTop ? 152 : 66;
        ArtCanvas canvas = ArtPaintLand(256, 256, offer.land, offer.files[0], 0.5f);
        ArtShade(canvas, 100, 200, 0.7f);
        if (offer.hasTextAtTop)
            ArtShade(canvas, 130, 30, 0.6f);
        ArtPaintMedallion(canvas, offer.emblem, {128, emblemRow}, 40);
        ArtPaintBorder(canvas, offer.inset, 0, 256 - offer.inset, 256);
        files.push_back({offer.files, canvas.ToTga()});
    }
}

// Adds the shades that darken the scene behind text. Each opacity is a product of factors that fade out towards an
// edge. For example, SmoothStep(5 * v) is 0 at the top and 1 below the first fifth of the height.
void AddShades(std::vector<ContentFile>& files) {
    const auto addShade = [&](u32 file, u32 width, u32 height, auto getOpacity) {
        const ArtCanvas shade =
            ArtCompute(width, height, [&](f32 u, f32 v) { return ArtRgb(INK, getOpacity(u, v)); });
        files.push_back({{file}, shade.ToTga()});
    };
    addShade(UI_FILE_SELECTOR_BAND, 512, 256, [](f32, f32 v) { return 0.8f * SmoothStep((1 - v) * 1.5f); });
    addShade(UI_FILE_BOTTOM_SHADOW, 64, 64, [](f32, f32 v) { return 0.85f * SmoothStep(v * 1.2f); });
    addShade(UI_FILE_INFO_SHADOW, 128, 128, [](f32 u, f32 v) {
        const f32 right = SmoothStep((1 - u) * 1.8f);
        const f32 top = SmoothStep(v * 5), bottom = SmoothStep((1 - v) * 8);
        return 0.7f * right * top * bottom;
    });
    addShade(UI_FILE_LABEL_BACKGROUND, 256, 64, [](f32 u, f32 v) {
        const f32 right = SmoothStep((1 - u) * 1.5f), left = SmoothStep(u * 30);
        const f32 top = SmoothStep(v * 3), bottom = SmoothStep((1 - v) * 4);
        return 0.7f * right * left * top * bottom;
    });
    addShade(UI_FILE_SIZE_BAND, 32, 32, [](f32 u, f32 v) {
        const f32 sides = std::sin(PI * u);
        const f32 top = SmoothStep(v * 4), bottom = SmoothStep(4 - v * 4);
        return 0.5f * sides * top * bottom;
    });
}

// Adds the background of titles: a band with a line below it. Both fade out at their ends.
void AddTitleBanner(std::vector<ContentFile>& files) {
    const ArtCanvas banner = ArtCompute(512, 32, [](f32 u, f32 v) {
        const f32 opacity = SmoothStep(3 * u) * SmoothStep(3 - 3 * u);
        const bool isLine = std::abs(v - 0.95f) < 0.02f;
        if (isLine)
            return ArtRgb(BRASS, opacity);
        return ArtRgb(INK, 0.7f * opacity * SmoothStep(3 * v));
    });
    files.push_back({{UI_FILE_TITLE_BANNER}, banner.ToTga()});
}

// Adds the marks that show whether a condition is met: a tick and a cross.
void AddConditionIcons(std::vector<ContentFile>& files) {
    constexpr ArtPoint met = {48, 16}, notMet = {48, 48};
    ArtCanvas icons(64, 64);
    icons.Disc(INK, met, 14.5f);
    icons.Disc(0x3E8A3C, met, 12.5f);
    icons.Disc(INK, notMet, 14.5f);
    icons.Disc(0xA43C30, notMet, 12.5f);
    // A tick
    icons.Path(WHITE, {{41, 16}, {46, 22}, {55, 11}}, 3.4f);
    // A cross
    icons.Line(WHITE, {43, 43}, {53, 53}, 3.4f);
    icons.Line(WHITE, {53, 43}, {43, 53}, 3.4f);
    files.push_back({{UI_FILE_CONDITION_ICONS}, icons.ToTga()});
}

// Adds the bar that shows the steps of creating a character, and its dots.
void AddStepBar(std::vector<ContentFile>& files) {
    constexpr ArtPoint completed = {48, 16}, anyStep = {16, 48};           // the second and the third cell
    ArtCanvas dots(64, 64);
    dots.Disc(GOLD, completed, 5);
    dots.Disc(INK, anyStep, 10.5f);
    dots.Disc(BRASS, anyStep, 9);
    dots.Disc(DARK, anyStep, 7.5f);
    files.push_back({{UI_FILE_STEP_DOTS}, dots.ToTga()});

    constexpr ArtPoint left = {16, 16}, right = {48, 16};
    ArtCanvas bar(64, 32);
    bar.Line(INK, left, right, 31);
    bar.Line(GOLD, left, right, 28);
    bar.Line(WOOD, left, right, 25);
    files.push_back({{UI_FILE_STEP_BAR}, bar.ToTga()});
}

void AddOptionImages(std::vector<ContentFile>& files) {
    ArtCanvas border(64, 64);
    ArtPaintBorder(border, 0, 0, 64, 64);
    files.push_back({{UI_FILE_OPTION_FRAME}, border.ToTga()});
    files.push_back({{UI_FILE_OPTION_BACKGROUND}, ArtDrawBox(128, 128, ArtBox::Panel)});
}

// Adds the slider for the size of the character.
void AddSizeSlider(std::vector<ContentFile>& files) {
    // A line with a knob at its right end. The other end fades out: on the screen, it is next to the character's head.
    constexpr ArtPoint knob = {240, 16};
    ArtCanvas track = ArtCompute(256, 32, [](f32 u, f32 v) {
        const bool isLine = std::abs(v - 0.5f) < 0.04f;
        return ArtRgb(GOLD, isLine ? SmoothStep(u * 3) : 0);
    });
    track.Disc(INK, knob, 13);
    track.Disc(GOLD, knob, 11);
    track.Disc(0x6B4F33, knob, 7);
    files.push_back({{UI_FILE_SIZE_TRACK}, track.ToTga()});

    // A vertical line with a short line at each end
    ArtCanvas marker(32, 32);
    marker.Line(BRASS, {16, 2}, {16, 30}, 3);
    marker.Line(BRASS, {8, 2}, {24, 2}, 2);
    marker.Line(BRASS, {8, 30}, {24, 30}, 2);
    files.push_back({{UI_FILE_SIZE_MARKER}, marker.ToTga()});
}

// Adds a mouse whose right button is highlighted. It explains how to turn the camera.
void AddCameraHelp(std::vector<ContentFile>& files) {
    constexpr ArtPoint front = {32, 52}, back = {32, 76};
    constexpr f32 buttonLeft = 33, buttonBottom = 60, buttonRadius = 19;
    ArtCanvas mouse(64, 128);
    mouse.Line(GOLD, front, back, 46);
    mouse.Line(DARK, front, back, 41);
    // The right button: the part of the mouse that is to the right of the middle and above the line below the buttons.
    mouse.Fill(BRASS, [&](f32 x, f32 y) {
        const f32 fromMouse = std::hypot(x - front.x, std::min(y - front.y, 0.f)) - buttonRadius;
        return std::max({buttonLeft - x, y - buttonBottom, fromMouse});
    });
    mouse.Line(GOLD, {11, 61}, {53, 61}, 2);
    mouse.Line(GOLD, {32, 42}, {32, 51}, 7);           // the wheel
    files.push_back({{UI_FILE_CAMERA_HELP}, mouse.ToTga()});
}

// Adds the images of the login screen.
void AddAccountArt(std::vector<ContentFile>& files) {
    // A glow below the upper edge that fades out at both ends
    const ArtCanvas banner = ArtCompute(64, 64, [](f32 u, f32 v) {
        const f32 bottom = SmoothStep(1 - 3 * v), top = SmoothStep(8 * v);
        const f32 left = SmoothStep(3 * u), right = SmoothStep(3 - 3 * u);
        return ArtRgb(0xA8A098, 0.16f * bottom * left * right * top);
    });
    files.push_back({{ACT_FILE_BANNER, ACT_FILE_BANNER_SECOND}, banner.ToTga()});

    // A star between two lines
    ArtCanvas welcome(512, 64);
    for (f32 side : {-1.f, 1.f})
        welcome.Line(BRASS, {256 + side * 44, 32}, {256 + side * 230, 32}, 1.5f);
    ArtPaintMedallion(welcome, ArtEmblem::Star, {256, 32}, 29);
    files.push_back({{ACT_FILE_WELCOME}, welcome.ToTga()});
    files.push_back({{ACT_FILE_MATRIX_CELL}, ArtDrawBox(32, 32, ArtBox::Edge)});
}

// Returns an image with a logo in its upper half, because the login fields cover the lower half.
ArtFile PaintLogo(ArtEmblem emblem) {
    ArtCanvas logo(512, 256);
    ArtPaintMedallion(logo, emblem, {256, 68}, 42);
    return logo.ToTga();
}

// Returns an age rating: three cells with the numbers 1 to 3. The last one is red.
ArtFile PaintRating() {
    constexpr u32 cells = 3;
    constexpr f32 cellWidth = 85, margin = 2;
    ArtCanvas rating(256, 128);
    for (u32 cell = 0; cell < cells; ++cell) {
        const bool isLast = cell == cells - 1;
        const f32 left = cellWidth * f32(cell), right = cellWidth * f32(cell + 1);
        rating.Fill(isLast ? 0xA43C30 : 0xF0E6D0,
                    [=](f32 x, f32) { return std::max(left + margin - x, x - right + margin); });
        ArtPaintNumber(rating, cell + 1, {left + 42, 64}, 70);
    }
    return rating.ToTga();
}

// Adds the images that are only used in some countries.
void AddCountries(std::vector<ContentFile>& files) {
    files.push_back({{UI_FILE_LOGO_CHT}, PaintLogo(ArtEmblem::Moon)});
    files.push_back({{UI_FILE_LOGO_CHS}, PaintLogo(ArtEmblem::Star)});
    files.push_back({{UI_FILE_RATING}, PaintRating()});
}

}  // namespace

void ContentAddPregameArt(std::vector<ContentFile>& files) {
    AddAccountArt(files);
    AddCardFrame(files);
    AddEmptyCard(files);
    AddRegions(files);
    AddCampaignCards(files);
    AddBodyCards(files);
    AddOffers(files);
    AddShades(files);
    AddTitleBanner(files);
    AddConditionIcons(files);
    AddStepBar(files);
    AddOptionImages(files);
    AddSizeSlider(files);
    AddCameraHelp(files);
    AddCountries(files);
}
