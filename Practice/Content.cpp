#include "Practice/Content.h"
#include "Game/Const/ConstFont.h"
#include "Practice/Art.h"
#include "Practice/ArtAgents.h"
#include "Practice/ArtCanvas.h"
#include "Practice/ArtControls.h"
#include "Practice/ArtItems.h"
#include "Practice/ArtMaps.h"
#include "Practice/ContentShipped.h"
#include "Practice/ArtPregame.h"
#include "Practice/ArtSkills.h"
#include "Practice/ArtSocial.h"
#include "Practice/EffectsFile.h"
#include "Practice/CharacterFiles.h"
#include "Practice/Key.h"
#include "Practice/Scenery.h"
#include "Practice/SoundFiles.h"
#include "Practice/Things.h"
#include "Practice/World.h"
#include "Practice/ArtView.h"
#include "Practice/ContentTexts.h"
#include "Ui/UiContentFiles.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <future>
#include <iterator>
#include <stdexcept>

namespace {

constexpr u32 NEWS = 10, LICENCE = 144741;

std::vector<u8> ReadFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file)
        throw std::runtime_error("cannot read " + path);
    return {std::istreambuf_iterator<char>(file), {}};
}

std::vector<u8> ReadFolder(const std::string& folder) {
    std::vector<u8> bytes;
    for (const std::string& path : ContentListFolder(folder))
        std::ranges::copy(ReadFile(path), std::back_inserter(bytes));
    return bytes;
}

// The finger points at (8, 0), the hot spot.
ArtFile DrawHand() {
    ArtCanvas canvas(32, 32);
    for (const auto& [color, border] : {std::pair{0x201810u, 2.f}, {0xE8D3A6u, 0.f}}) {
        canvas.Line(ArtRgb(color), {8, 3}, {9, 16}, 3.4f + border);
        canvas.Line(ArtRgb(color), {12, 15}, {18, 17}, 8 + border);
        canvas.Line(ArtRgb(color), {4, 14}, {10, 20}, 3.4f + border);
    }
    return canvas.ToTga();
}
// Draws a double arrow around the middle of the image.
ArtFile DrawSizeCursor(ArtPoint direction) {
    ArtCanvas canvas(32, 32);
    const auto point = [&](f32 along, f32 sideways) {
        return ArtPoint{16 + along * direction.x - sideways * direction.y,
                        16 + along * direction.y + sideways * direction.x};
    };
    for (const auto& [color, border] : {std::pair{0x201810u, 1.5f}, {0xE8D3A6u, 0.f}}) {
        canvas.Line(ArtRgb(color), point(-7, 0), point(7, 0), 2.5f + 2 * border);
        for (f32 side : {-1.f, 1.f})
            canvas.Polygon(ArtRgb(color),
                           {point(side * (13 + border), 0), point(side * (6 - border), side * (5 + border)),
                            point(side * (6 - border), -side * (5 + border))});
    }
    return canvas.ToTga();
}

void AddArt(std::vector<ContentFile>& files) {
    using enum ArtIcon;
    constexpr u32 cursorColor = 0xE8D3A6;
    files.push_back({{UI_FILE_CONTROL_ART}, ArtDrawBox(16, 16, ArtBox::Highlight)});
    files.push_back({{UI_FILE_MESSAGE_ICONS}, ArtDrawSheet(256, 64, 64, {{Info}, {Question}, {Warning, true}})});
    files.push_back({{UI_FILE_QUESTION_ICONS},
                     ArtDrawSheet(256, 64, 64, {{Info, true}, {Question, true}, {Warning}})});
    files.push_back({{UI_FILE_CAPTION_BUTTONS},
                     ArtDrawSheet(128, 32, 21,
                                  {{Cross}, {Cross, true}, {Restore}, {Restore, true}, {Minimise}, {Minimise, true}})});
    files.push_back({{UI_FILE_CLOSE_BUTTON}, ArtDrawSheet(64, 16, 16, {{Close}, {Close, true}, {Close, true}})});
    // The arrow, a hand for links in the news, and the cursors for sizes: horizontal, vertical, both diagonals
    files.push_back({{UI_FILE_CURSOR_0}, ArtDrawPointer(32, cursorColor)});
    files.push_back({{UI_FILE_CURSOR_1}, DrawHand()});
    for (u32 i = 0; i < 4; ++i) {
        constexpr ArtPoint directions[] = {{1, 0}, {0, 1}, {0.7f, 0.7f}, {0.7f, -0.7f}};
        files.push_back({{UI_FILE_CURSOR_2 + i}, DrawSizeCursor(directions[i])});
    }
    files.push_back({{UI_FILE_ICON}, ArtDrawSheet(16, 16, 16, {{Dot}})});
    files.push_back({{UI_FILE_PANEL, UI_FILE_DIALOG_PLAIN, UI_FILE_DIALOG, UI_FILE_DIALOG_SIZE_XY,
                      UI_FILE_DIALOG_SIZE_X, UI_FILE_DIALOG_SIZE_Y, UI_FILE_NEWS_PANEL},
                     ArtDrawBox(128, 128, ArtBox::Panel)});
    files.push_back({{UI_FILE_DIALOG_HIGHLIGHT}, ArtDrawBox(128, 128, ArtBox::Veil)});
    files.push_back({{UI_FILE_DIALOG_TITLE}, ArtDrawBox(128, 32, ArtBox::Raised)});
    files.push_back({{UI_FILE_TIP}, ArtDrawBox(32, 32, ArtBox::Panel)});
    files.push_back({{UI_FILE_HIGHLIGHT_SELECTED, UI_FILE_HIGHLIGHT_BOTH}, ArtDrawBox(32, 32, ArtBox::Mark)});
    files.push_back({{UI_FILE_HIGHLIGHT_HOVER}, ArtDrawBox(32, 32, ArtBox::Hover)});
    files.push_back({{UI_FILE_GLOW}, ArtDrawBox(32, 32, ArtBox::Glow)});

    files.push_back({{UI_FILE_BUTTON, UI_FILE_BUTTON_DEFAULT}, ArtDrawButton(ArtBox::Raised)});
    files.push_back({{UI_FILE_BUTTON_DOWN, UI_FILE_BUTTON_DEFAULT_DOWN}, ArtDrawButton(ArtBox::Pressed)});
    files.push_back({{UI_FILE_BUTTON_DISABLED}, ArtDrawButton(ArtBox::Panel)});
    // The labels of tabs are low, and even lower if another tab is selected.
    files.push_back({{UI_FILE_TAB_CURRENT}, ArtDrawBox(32, 32, ArtBox::Raised, None, 6)});
    files.push_back({{UI_FILE_TAB}, ArtDrawBox(32, 32, ArtBox::Panel, None, 9)});
    files.push_back({{UI_FILE_BUTTON_SLIM_DISABLED, UI_FILE_HINT_1, UI_FILE_WINDOW_FRAME, UI_FILE_WINDOW_FRAME_1,
                      UI_FILE_WINDOW_FRAME_2, UI_FILE_WINDOW_FRAME_4, UI_FILE_WINDOW_FRAME_PLAIN, UI_FILE_TAB_AREA},
                   ArtDrawBox(32, 32, ArtBox::Panel)});
    files.push_back({{UI_FILE_BUTTON_SLIM, UI_FILE_HINT_2}, ArtDrawBox(32, 32, ArtBox::Raised)});
    files.push_back({{UI_FILE_BUTTON_SLIM_DOWN, UI_FILE_HINT_3}, ArtDrawBox(32, 32, ArtBox::Pressed)});
    files.push_back({{UI_FILE_WINDOW_FRAME_OVER}, ArtDrawBox(32, 32, ArtBox::Highlight)});
    files.push_back({{UI_FILE_EDIT}, ArtDrawBox(32, 16, ArtBox::Panel)});
    files.push_back({{UI_FILE_EDIT_FOCUS}, ArtDrawBox(32, 16, ArtBox::Field)});
    files.push_back({{UI_FILE_DROP_LIST}, ArtDrawBox(128, 32, ArtBox::Raised, Down)});
    files.push_back({{UI_FILE_DROP_LIST_OPEN}, ArtDrawBox(128, 32, ArtBox::Pressed, Down)});
    files.push_back({{UI_FILE_DROP_LIST_DISABLED}, ArtDrawBox(128, 32, ArtBox::Panel, Down)});
    files.push_back({{UI_FILE_SCROLL_TRACK}, ArtDrawBox(16, 16, ArtBox::Panel)});
    files.push_back({{UI_FILE_SCROLL_THUMB}, ArtDrawBox(16, 16, ArtBox::Pressed)});

    files.push_back({{UI_FILE_CHECK_MARKS}, ArtDrawSheet(128, 32, 21, {{Box}, {Box, true}, {TickedBox},
                                                                      {TickedBox, true}, {TickedBox}, {Box}})});
    files.push_back({{UI_FILE_RADIO_MARKS},
                     ArtDrawSheet(128, 32, 21, {{Circle}, {Circle, true}, {SelectedCircle},
                                                {SelectedCircle, true}, {SelectedCircle}, {Circle}})});
    files.push_back({{UI_FILE_EXPAND_ARROWS},
                     ArtDrawSheet(32, 32, 16, {{Right}, {Right, true}, {Down}, {Down, true}})});
    files.push_back({{UI_FILE_SMALL_BUTTON}, ArtDrawSheet(64, 32, 16, {{Dot}, {None}, {Dot, true}, {None}})});
    files.push_back({{UI_FILE_SCROLL_ARROWS},
                     ArtDrawSheet(64, 16, 16, {{Down}, {Up}, {Down, true}, {Up, true}})});
    files.push_back({{UI_FILE_SCROLL_ARROWS_SPINNER},
                     ArtDrawSheet(64, 16, 16, {{Right}, {Left}, {Right, true}, {Left, true}})});

    // Health, poisoned, bleeding, energy, experience, a team's health, a rank, the second value, and others
    constexpr u32 bars[] = {0xB03028, 0x5C9A34, 0xB0604C, 0x3A64B8, 0xC89A3C, 0xB03028,
                            0x8A58B0, 0x8C8478, 0x4C9A92, 0xB03028, 0x8C8478};
    for (u32 i = 0; i < std::size(bars); ++i)
        files.push_back({{UI_FILE_BAR + i}, ArtDrawBar(16, 16, bars[i], 1, i == 7)});
    for (u32 i = 0; i < 4; ++i)
        files.push_back({{UI_FILE_WIDE_BAR + i}, ArtDrawBar(256, 16, bars[i + 3], 183)});
    files.push_back({{UI_FILE_BAR_BORDER}, ArtDrawBox(16, 16, ArtBox::Edge)});
    files.push_back({{UI_FILE_WIDE_BAR_BORDER}, ArtDrawBox(32, 32, ArtBox::Edge)});
    files.push_back(
        {{UI_FILE_BAR_LIT_0, UI_FILE_BAR_LIT_1, UI_FILE_BAR_LIT_BOTH}, ArtDrawBox(16, 16, ArtBox::Highlight)});
    files.push_back({{UI_FILE_WIDE_BAR_PULSE_0, UI_FILE_WIDE_BAR_PULSE_1}, ArtDrawBox(32, 32, ArtBox::Highlight)});
    files.push_back({{UI_FILE_INPUT_MODES}, ArtDrawSheet(128, 128, 17, std::vector<ArtCell>(24, {Dot}))});
}

}  // namespace

std::vector<std::string> ContentListFolder(const std::string& folder) {
    std::vector<std::string> paths;
    for (const auto& entry : std::filesystem::directory_iterator(folder)) {
        const std::string name = entry.path().filename();
        if (name[0] != '.' && (name.ends_with(".txt") || name.ends_with(".ini")))
            paths.push_back(entry.path());
    }
    std::ranges::sort(paths);
    return paths;
}

std::vector<ContentFile> ContentListFiles(const std::string& dataFolder) {
    std::vector<ContentFile> files;
    // Painting takes seconds, so all painters run at the same time. The files stay in the same order, so that the same
    // content always results in the same archive.
    constexpr void (*painters[])(std::vector<ContentFile>&) = {
        ContentAddCharacters, ContentAddItemArt, ContentAddScenery, ContentAddAgentArt,
        ContentAddObjects, ContentAddPregameArt, ContentAddStoreArt, ContentAddWorld,
        ContentAddMapArt, ContentAddContinent, ContentAddBookArt, ContentAddMatchArt,
        ContentAddControlArt, ContentAddSocialArt, ContentAddViewArt, ContentAddSkillArt};
    std::vector<std::future<std::vector<ContentFile>>> results;
    for (const auto painter : painters)
        results.push_back(std::async(std::launch::async, [painter] {
            std::vector<ContentFile> painted;
            painter(painted);
            return painted;
        }));
    for (auto& result : results)
        std::ranges::move(result.get(), std::back_inserter(files));
    files.push_back({{UI_FILE_FORMS}, ReadFolder(dataFolder + "/Forms")});
    for (u32 height = 0; height < std::size(ConstFontHeights); ++height) {
        const std::string name = dataFolder + "/Fonts/" + std::to_string(ConstFontHeights[height]) + "-";
        for (u32 range = 0; range < ConstFontEuropeanRanges; ++range)
            files.push_back({{ConstFontGetFile(height, range)}, ReadFile(name + std::to_string(range) + ".glyphs")});
    }
    // The effects are: chilled, targeted, hit, in the colour of a team, and hit while targeted.
    files.push_back({{UI_FILE_MODEL_EFFECTS}, EffectsWrite({{3, 0x102040}, {5, 0x302818}, {8, 0x200808},
                                                            {10, 0x404040, true}, {0x508, 0x503020}})});
    ContentAddTexts(files, dataFolder);
    AddArt(files);
    ContentAddSounds(files, dataFolder + "/Sounds");
    const std::vector<u8> capitals = ReadFile(dataFolder + "/Fonts/52-0.glyphs");
    files.push_back({{UI_FILE_LOGO}, ArtDrawLogo(512, 128, "TOLVANE", capitals)});
    files.push_back({{NEWS}, ReadFile(dataFolder + "/News.ini")});
    files.push_back({{LICENCE}, ReadFile(dataFolder + "/Licence.txt")});
    ContentAddShipped(files);
    return files;
}

ContentFile ContentLoginLibrary(const std::string& path) {
    constexpr u32 loginLibrary = 376457;
    std::vector<u8> image = ReadFile(path);
    PracticeSign(image);
    return {{loginLibrary}, std::move(image)};
}
