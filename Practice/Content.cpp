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

std::vector<u8> Read(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file)
        throw std::runtime_error("cannot read " + path);
    return {std::istreambuf_iterator<char>(file), {}};
}

std::vector<u8> ReadAll(const std::string& folder) {
    std::vector<u8> all;
    for (const std::string& path : ContentListFolder(folder))
        std::ranges::copy(Read(path), std::back_inserter(all));
    return all;
}

// It points with its finger at (8, 0).
ArtFile DrawHand() {
    ArtCanvas canvas(32, 32);
    for (const auto& [color, more] : {std::pair{0x201810u, 2.f}, {0xE8D3A6u, 0.f}}) {
        canvas.Line(ArtRgb(color), {8, 3}, {9, 16}, 3.4f + more);
        canvas.Line(ArtRgb(color), {12, 15}, {18, 17}, 8 + more);
        canvas.Line(ArtRgb(color), {4, 14}, {10, 20}, 3.4f + more);
    }
    return canvas.ToTga();
}
// Two heads around the middle
ArtFile DrawSizing(ArtPoint way) {
    ArtCanvas canvas(32, 32);
    const auto at = [&](f32 along, f32 aside) {
        return ArtPoint{16 + along * way.x - aside * way.y, 16 + along * way.y + aside * way.x};
    };
    for (const auto& [color, more] : {std::pair{0x201810u, 1.5f}, {0xE8D3A6u, 0.f}}) {
        canvas.Line(ArtRgb(color), at(-7, 0), at(7, 0), 2.5f + 2 * more);
        for (f32 side : {-1.f, 1.f})
            canvas.Polygon(ArtRgb(color), {at(side * (13 + more), 0), at(side * (6 - more), side * (5 + more)),
                                           at(side * (6 - more), -side * (5 + more))});
    }
    return canvas.ToTga();
}

void AddArt(std::vector<ContentFile>& out) {
    using S = ArtSign;
    constexpr u32 hand = 0xE8D3A6;
    out.push_back({{UI_FILE_CONTROL_ART}, ArtDrawBox(16, 16, ArtBox::Highlight)});
    out.push_back({{UI_FILE_MESSAGE_ICONS}, ArtDrawSheet(256, 64, 64, {{S::Info}, {S::Question}, {S::Warning, true}})});
    out.push_back({{UI_FILE_QUESTION_ICONS},
                   ArtDrawSheet(256, 64, 64, {{S::Info, true}, {S::Question, true}, {S::Warning}})});
    out.push_back({{UI_FILE_CAPTION_BUTTONS},
                   ArtDrawSheet(128, 32, 21, {{S::Cross}, {S::Cross, true}, {S::Restore}, {S::Restore, true},
                                              {S::Minimise}, {S::Minimise, true}})});
    out.push_back({{UI_FILE_CLOSE_BUTTON}, ArtDrawSheet(64, 16, 16, {{S::Close}, {S::Close, true}, {S::Close, true}})});
    // The arrow, a hand for what can be clicked in the news, and those for sizing: across, up and down, both diagonals
    out.push_back({{UI_FILE_CURSOR_0}, ArtDrawPointer(32, hand)});
    out.push_back({{UI_FILE_CURSOR_1}, DrawHand()});
    for (u32 i = 0; i < 4; ++i) {
        constexpr ArtPoint ways[] = {{1, 0}, {0, 1}, {0.7f, 0.7f}, {0.7f, -0.7f}};
        out.push_back({{UI_FILE_CURSOR_2 + i}, DrawSizing(ways[i])});
    }
    out.push_back({{UI_FILE_ICON}, ArtDrawSheet(16, 16, 16, {{S::Dot}})});
    out.push_back({{UI_FILE_PANEL, UI_FILE_DIALOG_PLAIN, UI_FILE_DIALOG, UI_FILE_DIALOG_SIZE_XY, UI_FILE_DIALOG_SIZE_X,
                    UI_FILE_DIALOG_SIZE_Y, UI_FILE_NEWS_PANEL},
                   ArtDrawBox(128, 128, ArtBox::Panel)});
    out.push_back({{UI_FILE_DIALOG_HIGHLIGHT}, ArtDrawBox(128, 128, ArtBox::Veil)});
    out.push_back({{UI_FILE_DIALOG_TITLE}, ArtDrawBox(128, 32, ArtBox::Raised)});
    out.push_back({{UI_FILE_TIP}, ArtDrawBox(32, 32, ArtBox::Panel)});
    out.push_back({{UI_FILE_HIGHLIGHT_SELECTED, UI_FILE_HIGHLIGHT_BOTH}, ArtDrawBox(32, 32, ArtBox::Mark)});
    out.push_back({{UI_FILE_HIGHLIGHT_HOVER}, ArtDrawBox(32, 32, ArtBox::Hover)});
    out.push_back({{UI_FILE_GLOW}, ArtDrawBox(32, 32, ArtBox::Glow)});

    out.push_back({{UI_FILE_BUTTON, UI_FILE_BUTTON_DEFAULT}, ArtDrawButton(ArtBox::Raised)});
    out.push_back({{UI_FILE_BUTTON_DOWN, UI_FILE_BUTTON_DEFAULT_DOWN}, ArtDrawButton(ArtBox::Pressed)});
    out.push_back({{UI_FILE_BUTTON_DISABLED}, ArtDrawButton(ArtBox::Panel)});
    // Labels of tabs lie low, and lower yet when another tab is chosen.
    out.push_back({{UI_FILE_TAB_CURRENT}, ArtDrawBox(32, 32, ArtBox::Raised, S::None, 6)});
    out.push_back({{UI_FILE_TAB}, ArtDrawBox(32, 32, ArtBox::Panel, S::None, 9)});
    out.push_back({{UI_FILE_BUTTON_SLIM_DISABLED, UI_FILE_HINT_1, UI_FILE_WINDOW_FRAME, UI_FILE_WINDOW_FRAME_1,
                    UI_FILE_WINDOW_FRAME_2, UI_FILE_WINDOW_FRAME_4, UI_FILE_WINDOW_FRAME_PLAIN, UI_FILE_TAB_AREA},
                   ArtDrawBox(32, 32, ArtBox::Panel)});
    out.push_back({{UI_FILE_BUTTON_SLIM, UI_FILE_HINT_2}, ArtDrawBox(32, 32, ArtBox::Raised)});
    out.push_back({{UI_FILE_BUTTON_SLIM_DOWN, UI_FILE_HINT_3}, ArtDrawBox(32, 32, ArtBox::Pressed)});
    out.push_back({{UI_FILE_WINDOW_FRAME_OVER}, ArtDrawBox(32, 32, ArtBox::Highlight)});
    out.push_back({{UI_FILE_EDIT}, ArtDrawBox(32, 16, ArtBox::Panel)});
    out.push_back({{UI_FILE_EDIT_FOCUS}, ArtDrawBox(32, 16, ArtBox::Field)});
    out.push_back({{UI_FILE_DROP_LIST}, ArtDrawBox(128, 32, ArtBox::Raised, S::Down)});
    out.push_back({{UI_FILE_DROP_LIST_OPEN}, ArtDrawBox(128, 32, ArtBox::Pressed, S::Down)});
    out.push_back({{UI_FILE_DROP_LIST_DISABLED}, ArtDrawBox(128, 32, ArtBox::Panel, S::Down)});
    out.push_back({{UI_FILE_SCROLL_TRACK}, ArtDrawBox(16, 16, ArtBox::Panel)});
    out.push_back({{UI_FILE_SCROLL_THUMB}, ArtDrawBox(16, 16, ArtBox::Pressed)});

    out.push_back({{UI_FILE_CHECK_MARKS}, ArtDrawSheet(128, 32, 21, {{S::Box}, {S::Box, true}, {S::TickedBox},
                                                                    {S::TickedBox, true}, {S::TickedBox}, {S::Box}})});
    out.push_back({{UI_FILE_RADIO_MARKS},
                   ArtDrawSheet(128, 32, 21, {{S::Circle}, {S::Circle, true}, {S::ChosenCircle},
                                              {S::ChosenCircle, true}, {S::ChosenCircle}, {S::Circle}})});
    out.push_back({{UI_FILE_EXPAND_ARROWS},
                   ArtDrawSheet(32, 32, 16, {{S::Right}, {S::Right, true}, {S::Down}, {S::Down, true}})});
    out.push_back({{UI_FILE_SMALL_BUTTON}, ArtDrawSheet(64, 32, 16, {{S::Dot}, {S::None}, {S::Dot, true}, {S::None}})});
    out.push_back({{UI_FILE_SCROLL_ARROWS},
                   ArtDrawSheet(64, 16, 16, {{S::Down}, {S::Up}, {S::Down, true}, {S::Up, true}})});
    out.push_back({{UI_FILE_SCROLL_ARROWS_SPINNER},
                   ArtDrawSheet(64, 16, 16, {{S::Right}, {S::Left}, {S::Right, true}, {S::Left, true}})});

    // Health, poisoned, bleeding, energy, experience, of a team, a rank, the second value, and others
    constexpr u32 bars[] = {0xB03028, 0x5C9A34, 0xB0604C, 0x3A64B8, 0xC89A3C, 0xB03028,
                            0x8A58B0, 0x8C8478, 0x4C9A92, 0xB03028, 0x8C8478};
    for (u32 i = 0; i < std::size(bars); ++i)
        out.push_back({{UI_FILE_BAR + i}, ArtDrawBar(16, 16, bars[i], 1, i == 7)});
    for (u32 i = 0; i < 4; ++i)
        out.push_back({{UI_FILE_WIDE_BAR + i}, ArtDrawBar(256, 16, bars[i + 3], 183)});
    out.push_back({{UI_FILE_BAR_BORDER}, ArtDrawBox(16, 16, ArtBox::Edge)});
    out.push_back({{UI_FILE_WIDE_BAR_BORDER}, ArtDrawBox(32, 32, ArtBox::Edge)});
    out.push_back(
        {{UI_FILE_BAR_LIT_0, UI_FILE_BAR_LIT_1, UI_FILE_BAR_LIT_BOTH}, ArtDrawBox(16, 16, ArtBox::Highlight)});
    out.push_back({{UI_FILE_WIDE_BAR_PULSE_0, UI_FILE_WIDE_BAR_PULSE_1}, ArtDrawBox(32, 32, ArtBox::Highlight)});
    out.push_back({{UI_FILE_INPUT_MODES}, ArtDrawSheet(128, 128, 17, std::vector<ArtCell>(24, {S::Dot}))});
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
    // Painting takes seconds, so everybody paints at once. The files keep their order: the same content makes the same
    // archive.
    constexpr void (*painters[])(std::vector<ContentFile>&) = {
        ContentAddCharacters, ContentAddItemArt, ContentAddScenery, ContentAddAgentArt,
        ContentAddThings, ContentAddPregameArt, ContentAddStoreArt, ContentAddWorld,
        ContentAddMapArt, ContentAddContinent, ContentAddBookArt, ContentAddMatchArt,
        ContentAddControlArt, ContentAddSocialArt, ContentAddViewArt, ContentAddSkillArt};
    std::vector<std::future<std::vector<ContentFile>>> painted;
    for (const auto painter : painters)
        painted.push_back(std::async(std::launch::async, [painter] {
            std::vector<ContentFile> own;
            painter(own);
            return own;
        }));
    for (auto& some : painted)
        std::ranges::move(some.get(), std::back_inserter(files));
    files.push_back({{UI_FILE_FORMS}, ReadAll(dataFolder + "/Forms")});
    for (u32 height = 0; height < std::size(ConstFontHeights); ++height) {
        const std::string name = dataFolder + "/Fonts/" + std::to_string(ConstFontHeights[height]) + "-";
        for (u32 range = 0; range < ConstFontEuropeanRanges; ++range)
            files.push_back({{ConstFontGetFile(height, range)}, Read(name + std::to_string(range) + ".glyphs")});
    }
    // Chilled, aimed at, hit, the glow of a side, and hit while aimed at.
    files.push_back({{UI_FILE_MODEL_EFFECTS}, EffectsWrite({{3, 0x102040}, {5, 0x302818}, {8, 0x200808},
                                                            {10, 0x404040, true}, {0x508, 0x503020}})});
    ContentAddTexts(files, dataFolder);
    AddArt(files);
    ContentAddSounds(files, dataFolder + "/Sounds");
    const std::vector<u8> capitals = Read(dataFolder + "/Fonts/52-0.glyphs");
    files.push_back({{UI_FILE_LOGO}, ArtDrawLogo(512, 128, "TOLVANE", capitals)});
    files.push_back({{NEWS}, Read(dataFolder + "/News.ini")});
    files.push_back({{LICENCE}, Read(dataFolder + "/Licence.txt")});
    ContentAddShipped(files);
    return files;
}

ContentFile ContentLoginLibrary(const std::string& path) {
    constexpr u32 loginLibrary = 376457;
    std::vector<u8> image = Read(path);
    PracticeSign(image);
    return {{loginLibrary}, std::move(image)};
}
