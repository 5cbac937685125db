/*
 * Gathers the content files of the practice world in memory, each as its bytes together with the
 * numbers it goes by. ContentListFiles runs the steps one after the other on a single list:
 * painted files, forms, fonts, effects, texts, interface images, sounds, and finally the logo,
 * news and licence. Only the painters run in parallel, and their results are put back in a fixed
 * order. A number may occur only once in the whole list, because ContentWriteArchive throws on
 * duplicates. The login library is not in the list; ContentLoginLibrary makes it separately.
 */
#include "Practice/Content.h"
#include "Game/Const/ConstFont.h"
#include "Practice/Art.h"
#include "Practice/ArtAgents.h"
#include "Practice/ArtCanvas.h"
#include "Practice/ArtControls.h"
#include "Practice/ArtItems.h"
#include "Practice/ArtMaps.h"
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

// ContentReadNews looks for the news under the same 10, so the two must change together.
// ContentAsFetched gives numbers up to 10 no version and leaves them out of its file list.
constexpr u32 NEWS = 10, LICENCE = 144741, LICENCE_FRENCH = 151419, LICENCE_SPANISH = 156337;

// Throws if the file can't be opened, so a missing data file stops the whole build. An empty file
// simply gives no bytes. Binary mode keeps line ends as they are on every platform.
std::vector<u8> ReadFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file)
        throw std::runtime_error("cannot read " + path);
    // The empty braces are the iterator for the end of the stream. This kind of iterator reads raw
    // characters, so spaces and line breaks are kept.
    return {std::istreambuf_iterator<char>(file), {}};
}

// Joins the files in the sorted order of ContentListFolder, with nothing in between. A file
// without a line break at its end therefore runs straight into the first line of the next one.
std::vector<u8> ReadFolder(const std::string& folder) {
    std::vector<u8> bytes;
    for (const std::string& path : ContentListFolder(folder))
        std::ranges::copy(ReadFile(path), std::back_inserter(bytes));
    return bytes;
}

constexpr ArtColor CURSOR_OUTLINE = ArtRgb(0x201810);
constexpr u32 CURSOR_COLOR = 0xE8D3A6;

// Draws a hand whose finger points at (8, 0), the hot spot.
ArtFile DrawHand() {
    ArtCanvas canvas(32, 32);
    const auto draw = [&](const ArtColor& color, f32 border) {
        canvas.Line(color, {8, 3}, {9, 16}, 3.4f + border);    // the finger
        canvas.Line(color, {12, 15}, {18, 17}, 8 + border);    // the palm
        canvas.Line(color, {4, 14}, {10, 20}, 3.4f + border);  // the thumb
    };
    // The wider dark shape has to come first, because the second pass paints over its middle and
    // leaves only the rim visible.
    draw(CURSOR_OUTLINE, 2);
    draw(ArtRgb(CURSOR_COLOR), 0);
    return canvas.ToTga();
}

// Draws a double arrow around the middle of the image.
ArtFile DrawSizeCursor(ArtPoint direction) {
    ArtCanvas canvas(32, 32);
    // Turns a position along and across the arrow into one in the image, with (16, 16) as the
    // centre. For the direction (0, 1), point(6, 5) gives (16 - 5, 16 + 6) = (11, 22). The
    // direction should have a length of about 1, or the arrow is scaled as well.
    const auto point = [&](f32 along, f32 sideways) {
        return ArtPoint{16 + along * direction.x - sideways * direction.y,
                        16 + along * direction.y + sideways * direction.x};
    };
    const auto draw = [&](const ArtColor& color, f32 border) {
        canvas.Line(color, point(-7, 0), point(7, 0), 2.5f + 2 * border);
        // The outline pass has a border of 1.5, so its tips are 14.5 from the centre and still fit
        // into the 32 pixels. In both passes the shaft, which ends at 7, reaches into the heads,
        // which begin at 6 or 4.5, so no gap shows.
        const f32 tip = 13 + border, base = 6 - border, halfWidth = 5 + border;
        for (f32 side : {-1.f, 1.f})
            canvas.Polygon(color, {point(side * tip, 0), point(side * base, side * halfWidth),
                                   point(side * base, -side * halfWidth)});
    };
    draw(CURSOR_OUTLINE, 1.5f);
    draw(ArtRgb(CURSOR_COLOR), 0);
    return canvas.ToTga();
}

// The next functions add the images of the controls. Each cell of a sheet is given as an icon, followed by LIT if the
// cell is highlighted.
constexpr bool LIT = true;
using enum ArtIcon;

// Adds the icons of messages, and the buttons in the title bars of windows.
void AddWindowIcons(std::vector<ContentFile>& files) {
    files.push_back({{UI_FILE_CONTROL_ART}, ArtDrawBox(16, 16, ArtBox::Highlight)});
    files.push_back({{UI_FILE_MESSAGE_ICONS}, ArtDrawSheet(256, 64, 64, {{Info}, {Question}, {Warning, LIT}})});
    files.push_back({{UI_FILE_QUESTION_ICONS}, ArtDrawSheet(256, 64, 64, {{Info, LIT}, {Question, LIT}, {Warning}})});
    // Six cells of 21 pixels take up 126 of the 128 columns. Each icon is followed by its
    // highlighted form.
    files.push_back({{UI_FILE_CAPTION_BUTTONS},
                     ArtDrawSheet(128, 32, 21,
                                  {{Cross}, {Cross, LIT}, {Restore}, {Restore, LIT}, {Minimise}, {Minimise, LIT}})});
    files.push_back({{UI_FILE_CLOSE_BUTTON}, ArtDrawSheet(64, 16, 16, {{Close}, {Close, LIT}, {Close, LIT}})});
}

// Adds the arrow, a hand for links in the news, and the resize cursors.
void AddCursors(std::vector<ContentFile>& files) {
    files.push_back({{UI_FILE_CURSOR_0}, ArtDrawPointer(CURSOR_COLOR)});
    files.push_back({{UI_FILE_CURSOR_1}, DrawHand()});
    files.push_back({{UI_FILE_CURSOR_2}, DrawSizeCursor({1, 0})});
    files.push_back({{UI_FILE_CURSOR_3}, DrawSizeCursor({0, 1})});
    // 0.7 is roughly the square root of a half. The length is then about 0.99, so the diagonal
    // arrows look as long as the straight ones.
    files.push_back({{UI_FILE_CURSOR_4}, DrawSizeCursor({0.7f, 0.7f})});
    files.push_back({{UI_FILE_CURSOR_5}, DrawSizeCursor({0.7f, -0.7f})});
}

// Adds the backgrounds of windows and of rows in lists.
void AddPanels(std::vector<ContentFile>& files) {
    files.push_back({{UI_FILE_ICON}, ArtDrawSheet(16, 16, 16, {{Dot}})});
    // A file with several numbers is stored once, and ContentWriteArchive links the other numbers
    // to the first. To give one of these windows its own look, take its number out of this list
    // and add a separate file for it.
    files.push_back({{UI_FILE_PANEL, UI_FILE_DIALOG_PLAIN, UI_FILE_DIALOG, UI_FILE_DIALOG_SIZE_XY,
                      UI_FILE_DIALOG_SIZE_X, UI_FILE_DIALOG_SIZE_Y, UI_FILE_NEWS_PANEL},
                     ArtDrawBox(128, 128, ArtBox::Panel)});
    files.push_back({{UI_FILE_DIALOG_HIGHLIGHT}, ArtDrawBox(128, 128, ArtBox::Veil)});
    files.push_back({{UI_FILE_DIALOG_TITLE}, ArtDrawBox(128, 32, ArtBox::Raised)});
    files.push_back({{UI_FILE_TIP}, ArtDrawBox(32, 32, ArtBox::Panel)});
    files.push_back({{UI_FILE_HIGHLIGHT_SELECTED, UI_FILE_HIGHLIGHT_BOTH}, ArtDrawBox(32, 32, ArtBox::Mark)});
    files.push_back({{UI_FILE_HIGHLIGHT_HOVER}, ArtDrawBox(32, 32, ArtBox::Hover)});
    files.push_back({{UI_FILE_GLOW}, ArtDrawBox(32, 32, ArtBox::Glow)});
}

// Adds the boxes that controls are drawn with.
void AddControlBoxes(std::vector<ContentFile>& files) {
    files.push_back({{UI_FILE_BUTTON, UI_FILE_BUTTON_DEFAULT}, ArtDrawButton(ArtBox::Raised)});
    files.push_back({{UI_FILE_BUTTON_DOWN, UI_FILE_BUTTON_DEFAULT_DOWN}, ArtDrawButton(ArtBox::Pressed)});
    files.push_back({{UI_FILE_BUTTON_DISABLED}, ArtDrawButton(ArtBox::Panel)});
    // The top rows of a tab stay empty, because its label is drawn near the bottom. It is even lower if another tab is
    // selected.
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
}

// Adds the marks and arrows on controls. Check boxes and radio buttons have six cells: off, off and highlighted, on, on
// and highlighted, on and disabled, off and disabled.
void AddControlMarks(std::vector<ContentFile>& files) {
    // The last two cells repeat the plain pictures, so the sheet itself has no separate look for
    // disabled boxes. Note that on comes before off there, unlike in the first four cells.
    files.push_back({{UI_FILE_CHECK_MARKS},
                     ArtDrawSheet(128, 32, 21,
                                  {{Box}, {Box, LIT}, {TickedBox}, {TickedBox, LIT}, {TickedBox}, {Box}})});
    files.push_back({{UI_FILE_RADIO_MARKS},
                     ArtDrawSheet(128, 32, 21,
                                  {{Circle}, {Circle, LIT}, {SelectedCircle}, {SelectedCircle, LIT}, {SelectedCircle},
                                   {Circle}})});
    // Two cells fit into each row here, so the four cells form two rows.
    files.push_back({{UI_FILE_EXPAND_ARROWS}, ArtDrawSheet(32, 32, 16, {{Right}, {Right, LIT}, {Down}, {Down, LIT}})});
    files.push_back({{UI_FILE_SMALL_BUTTON}, ArtDrawSheet(64, 32, 16, {{Dot}, {None}, {Dot, LIT}, {None}})});
    files.push_back({{UI_FILE_SCROLL_ARROWS}, ArtDrawSheet(64, 16, 16, {{Down}, {Up}, {Down, LIT}, {Up, LIT}})});
    files.push_back({{UI_FILE_SCROLL_ARROWS_SPINNER},
                     ArtDrawSheet(64, 16, 16, {{Right}, {Left}, {Right, LIT}, {Left, LIT}})});
}

// Adds the bars for health, energy and other values, in two sizes.
void AddBars(std::vector<ContentFile>& files) {
    // These four colours are named because the narrow and the wide bars share them.
    constexpr u32 energy = 0x3A64B8, experience = 0xC89A3C, teamHealth = 0xB03028, rank = 0x8A58B0;
    // The position in this list decides the number of the file, counted from UI_FILE_BAR. An entry
    // inserted in the middle would shift all later colours to other bars.
    constexpr u32 bars[] = {
        0xB03028,                                 // health
        0x5C9A34,                                 // poisoned
        0xB0604C,                                 // bleeding
        energy, experience, teamHealth, rank,
        0x8C8478,                                 // UI_FILE_BAR_SECOND
        0x4C9A92,
        0xB03028,                                 // UI_FILE_BAR_TEAM
        0x8C8478,                                 // UI_FILE_BAR_LAST
    };
    for (u32 i = 0; i < std::size(bars); ++i) {
        const u32 file = UI_FILE_BAR + i;
        // Compares the file number, not the index, so the translucent bar stays the right one only
        // while the list agrees with the UI_FILE_BAR constants.
        const bool isTranslucent = file == UI_FILE_BAR_SECOND;
        files.push_back({{file}, ArtDrawBar(16, 16, bars[i], 1, isTranslucent)});
    }
    // Numbered by position as well, from UI_FILE_WIDE_BAR.
    constexpr u32 wideBars[] = {energy, experience, teamHealth, rank};
    constexpr u32 filledColumns = 183;            // the client expects the end of the bar between columns 180 and 186
    for (u32 i = 0; i < std::size(wideBars); ++i)
        files.push_back({{UI_FILE_WIDE_BAR + i}, ArtDrawBar(256, 16, wideBars[i], filledColumns)});
    files.push_back({{UI_FILE_BAR_BORDER}, ArtDrawBox(16, 16, ArtBox::Edge)});
    files.push_back({{UI_FILE_WIDE_BAR_BORDER}, ArtDrawBox(32, 32, ArtBox::Edge)});
    files.push_back(
        {{UI_FILE_BAR_LIT_0, UI_FILE_BAR_LIT_1, UI_FILE_BAR_LIT_BOTH}, ArtDrawBox(16, 16, ArtBox::Highlight)});
    files.push_back({{UI_FILE_WIDE_BAR_PULSE_0, UI_FILE_WIDE_BAR_PULSE_1}, ArtDrawBox(32, 32, ArtBox::Highlight)});
}

void AddArt(std::vector<ContentFile>& files) {
    AddWindowIcons(files);
    AddCursors(files);
    AddPanels(files);
    AddControlBoxes(files);
    AddControlMarks(files);
    AddBars(files);
    // At 17 pixels a cell, a row of 128 has room for seven, so the 24 equal dots need four rows.
    files.push_back({{UI_FILE_INPUT_MODES}, ArtDrawSheet(128, 128, 17, std::vector<ArtCell>(24, {Dot}))});
}

// Painting takes seconds, so all painters run at the same time. Their files stay in the same order, so that the same
// content always results in the same archive.
void AddPaintedFiles(std::vector<ContentFile>& files) {
    // The order here is the order of the files in the list. The painters run on different threads,
    // so a new one must not rely on the results of another or change data that they share.
    constexpr void (*painters[])(std::vector<ContentFile>&) = {
        ContentAddCharacters, ContentAddItemArt, ContentAddScenery, ContentAddAgentArt,
        ContentAddObjects, ContentAddPregameArt, ContentAddStoreArt, ContentAddWorld,
        ContentAddMapArt, ContentAddContinent, ContentAddBookArt, ContentAddMatchArt,
        ContentAddControlArt, ContentAddSocialArt, ContentAddViewArt, ContentAddSkillArt};
    std::vector<std::future<std::vector<ContentFile>>> results;
    // The async policy forces a thread for each painter. With the default policy, the library
    // could put the work off until get() is called, and the painters would run one by one.
    for (const auto painter : painters)
        results.push_back(std::async(std::launch::async, [painter] {
            // Each painter fills a list of its own, so the shared list needs no lock.
            std::vector<ContentFile> painted;
            painter(painted);
            return painted;
        }));
    // Waits in the order of starting, not of finishing: if the last painter is done first, its
    // files still come last. An exception in a painter is thrown again by get(), on this thread.
    for (auto& result : results)
        std::ranges::move(result.get(), std::back_inserter(files));
}

// Adds the glyphs of the European characters in all sizes.
void AddFonts(std::vector<ContentFile>& files, const std::string& fontFolder) {
    for (u32 height = 0; height < std::size(ConstFontHeights); ++height)
        for (u32 range = 0; range < ConstFontEuropeanRanges; ++range) {
            // The name contains the size itself, while ConstFontGetFile takes its index in the
            // table. A size of 52 and range 0 give "52-0.glyphs". Each combination needs its file,
            // or ReadFile throws.
            const std::string name = std::to_string(ConstFontHeights[height]) + "-" + std::to_string(range);
            files.push_back({{ConstFontGetFile(height, range)}, ReadFile(fontFolder + name + ".glyphs")});
        }
}

// Adds the file that defines how effects change the colours of models.
void AddModelEffects(std::vector<ContentFile>& files) {
    enum Effect : u32 { CHILLED = 3, TARGETED = 5, HIT = 8, TEAM_COLOR = 10 };
    // The shift is done before the |, so this is 0x0508: HIT in the lowest byte and TARGETED in
    // the one above.
    constexpr u32 hitWhileTargeted = HIT | TARGETED << 8;      // one byte for each effect
    // The colour for both effects together is the sum of the two single ones: 0x302818 + 0x200808
    // = 0x503020. Adjust it when either of them changes.
    files.push_back({{UI_FILE_MODEL_EFFECTS}, EffectsWrite({
        {.effect = CHILLED, .color = 0x102040},
        {.effect = TARGETED, .color = 0x302818},
        {.effect = HIT, .color = 0x200808},
        {.effect = TEAM_COLOR, .color = 0x404040, .isTinted = true},
        {.effect = hitWhileTargeted, .color = 0x503020},
    })});
}

}  // namespace

// Looks only at the folder itself, not at folders inside it. A folder that doesn't exist causes an
// exception from the directory iterator.
std::vector<std::string> ContentListFolder(const std::string& folder) {
    std::vector<std::string> paths;
    for (const auto& entry : std::filesystem::directory_iterator(folder)) {
        const std::string name = entry.path().filename();
        // Skips hidden files such as ".a.txt" and backups such as "a.txt~". The endings must be in
        // lower case.
        if (name[0] != '.' && (name.ends_with(".txt") || name.ends_with(".ini")))
            paths.push_back(entry.path());
    }
    // The directory iterator promises no order, and ReadFolder joins files in the order returned
    // here. Names are compared as text, so "10.txt" comes before "2.txt".
    std::ranges::sort(paths);
    return paths;
}

std::vector<ContentFile> ContentListFiles(const std::string& dataFolder) {
    const std::string fontFolder = dataFolder + "/Fonts/";
    std::vector<ContentFile> files;
    AddPaintedFiles(files);
    files.push_back({{UI_FILE_FORMS}, ReadFolder(dataFolder + "/Forms")});
    AddFonts(files, fontFolder);
    AddModelEffects(files);
    ContentAddTexts(files, dataFolder);
    AddArt(files);
    ContentAddSounds(files, dataFolder + "/Sounds");
    // Follows the naming of AddFonts: size 52, range 0. The glyphs are read here on their own
    // because AddFonts leaves its bytes only in the list.
    const std::vector<u8> capitals = ReadFile(fontFolder + "52-0.glyphs");
    files.push_back({{UI_FILE_LOGO}, ArtDrawLogo(512, 128, "TOLVANE", capitals)});
    files.push_back({{NEWS}, ReadFile(dataFolder + "/News.ini")});
    // All three languages get the same text.
    files.push_back({{LICENCE, LICENCE_FRENCH, LICENCE_SPANISH}, ReadFile(dataFolder + "/Licence.txt")});
    return files;
}

ContentFile ContentLoginLibrary(const std::string& path) {
    constexpr u32 loginLibrary = 376457;
    std::vector<u8> image = ReadFile(path);
    // Signs the bytes in place, so this must come before they are moved into the result.
    PracticeSign(image);
    return {{loginLibrary}, std::move(image)};
}
