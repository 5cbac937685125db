/*
 * Checks that the practice data holds what the client looks up at run time: strings in each
 * language, glyphs in each font, and models with icons for items. The string test goes through a
 * real archive and the text decoder, while the font and item tests inspect the content list
 * directly. A missing or damaged file therefore shows up here as a wrong string, a wrong glyph
 * count or an empty chunk.
 */
#include "Base/Platform/Prop.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Riff.h"
#include "Engine/Graphics/FntRle.h"
#include "Engine/Model/MdlChunks.h"
#include "Engine/Model/MdlLoad.h"
#include "Engine/Text/Text.h"
#include "Game/Const/ConstFont.h"
#include "Game/Const/ConstItemPvp.h"
#include "Game/Const/ConstText.h"
#include "Game/Const/ConstTime.h"
#include "Item/ItCli.h"
#include "Practice/ArtItems.h"
#include "Practice/Content.h"
#include "Practice/ContentArchive.h"
#include "Practice/ContentTexts.h"
#include "Tests/Host/TestFolder.h"

#include <gtest/gtest.h>

#include <chrono>
#include <map>
#include <thread>

// Decoding can finish after the call returns, so this sleeps and ticks the text system up to 5000
// times, at least 5 seconds in all. If no result comes, the placeholder is returned and the
// caller's comparison fails.
static std::u16string Decode(const char16_t* encoded) {
    std::u16string decoded = u"not decoded";
    TextDecodeAsync(
        encoded, [](void* user, const char16_t* text) { *static_cast<std::u16string*>(user) = text; }, &decoded);
    for (u32 i = 0; i < 5000 && decoded == u"not decoded"; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        TextTick(1);
    }
    return decoded;
}

// Reads the strings as the client does: from the archive, through the tables of file names.
TEST(ContentStrings, AreAvailableInEveryLanguage) {
    // The setup order matters: the archive becomes the default and the property table is installed
    // before strings are loaded, and the file names are registered before a language is chosen.
    const TestFolder folder;
    std::vector<ContentFile> files;
    ContentAddTexts(files, PRACTICE_DATA);
    ASSERT_TRUE(ContentWriteArchive(folder.Path(u"Tv.dat").c_str(), files, nullptr));
    HandlePtr<HArchive> archive(FileOpenArchive(folder.Path(u"Tv.dat").c_str(), ExeFileLoad));
    FileSetDefaultArchive(archive.get());

    PropTable* table = PropTableCreate(PropEmpty);
    PropSetThreadTable(table);
    TextSetLoadCallback([](u32) {}, ConstTextStringsPerFile);
    // A language without file names of its own is left unregistered, but the loop below still
    // tests it.
    for (u32 language = 0; language < TextLanguages; ++language) {
        const auto names = ConstTextGetLanguageFiles(language);
        if (!names.empty())
            TextSetLanguageFiles(language, u32(names.size()), names.data());
    }
    for (u32 language = 0; language < TextLanguages; ++language) {
        TextSetLanguage(language);
        // Brackets and a backslash in an argument must come out unchanged, not be taken for
        // markup. The next line expects id 99000 to be shown as its number.
        EXPECT_EQ(Decode(TextEncodeIdArgs(TextIdPlain, {{TextStr1, u"a [b] \\"}})), u"a [b] \\") << language;
        EXPECT_EQ(Decode(TextEncodeId(99'000)), u"99000") << language;
        EXPECT_EQ(Decode(TextEncodeId(TextIdNone)), u"") << language;
    }
    // Polish and Russian use one abbreviation for both numbers, and Korean is expected to show the
    // English words.
    constexpr struct { u32 language; const char16_t *one, *two; } hours[] = {
        {TextEnglish, u"1 hour", u"2 hours"},    {TextFrench, u"1 heure", u"2 heures"},
        {TextGerman, u"1 Stunde", u"2 Stunden"}, {TextItalian, u"1 ora", u"2 ore"},
        {TextSpanish, u"1 hora", u"2 horas"},    {TextPolish, u"1 godz.", u"2 godz."},
        {TextRussian, u"1 ч", u"2 ч"},           {TextKorean, u"1 hour", u"2 hours"},
    };
    for (const auto& [language, one, two] : hours) {
        TextSetLanguage(language);
        EXPECT_EQ(Decode(ConstTimeFormatDurationUnit(3'600)), one);
        EXPECT_EQ(Decode(ConstTimeFormatDurationUnit(7'200)), two);
    }
    // The language is global state, so it is set back to English for tests that run later in this
    // process.
    TextSetLanguage(TextEnglish);
    PropTableDestroy(table);
}

TEST(ContentStrings, EditorBackupFilesAreIgnored) {
    const TestFolder folder;
    // Names that end in ~ or begin with a dot or # must be left out. The result is compared in
    // order, so the list has to be sorted by name, whatever order the file system returns.
    for (const char* name : {"A.txt", "A.txt~", ".A.txt.swp", ".#A.txt", "#A.txt#", "B.ini"})
        folder.Write(name, "");
    EXPECT_EQ(ContentListFolder(folder.native),
              (std::vector<std::string>{folder.native + "/A.txt", folder.native + "/B.ini"}));
}

TEST(ContentFonts, EveryFontHasAllEuropeanCharacters) {
    // Maps file names to bytes, because fonts refer to their faces by name while the content list
    // uses ids. A file with several ids is entered under each name.
    std::map<std::u16string, std::vector<u8>> content;
    for (const ContentFile& file : ContentListFiles(PRACTICE_DATA)) {
        for (u32 id : file.ids)
            content[FileIdToName(id).text] = file.bytes;
    }
    const auto ranges = ConstFontGetGlyphRanges();
    for (u32 font = 0; font < ConstFontCount; ++font) {
        for (u32 range = 0; range < ConstFontEuropeanRanges; ++range) {
            std::span<const u8> remaining = content[ConstFontGet(font).faces[range]];
            u32 count = 0;
            // Glyphs lie one after another without a table, so the only way to count them is to
            // decode. Skip(~0u) runs through the whole glyph, and End then tells where the next
            // one begins. A glyph that fails to open or decode stops the count, and the comparison
            // fails if that is too early.
            for (FntRle glyph; !remaining.empty() && glyph.Open(remaining) && glyph.Skip(~0u); ++count)
                remaining = remaining.subspan(glyph.End());
            EXPECT_EQ(count, ranges[range].end - ranges[range].first) << font << ", range " << range;
        }
        // The other ranges need only a face name; their glyphs are not counted.
        for (const char16_t* face : ConstFontGet(font).faces)
            EXPECT_TRUE(face) << font << ": chat messages in East Asian characters can appear in any font";
    }
}

TEST(PracticeContent, ItemsHaveModelsAndIcons) {
    const std::vector<ContentFile> files = ContentListFiles(PRACTICE_DATA);
    std::vector<u32> items = {ITEM_MODEL_SWORD, ITEM_MODEL_BOW, ITEM_MODEL_STAFF, ITEM_MODEL_SHIELD,
                              ITEM_MODEL_MOONLIT, ITEM_MODEL_BACKPACK, ITEM_MODEL_PRIMER};
    for (u32 i = 0; i < PVP_ITEMS; ++i) {
        const PvpItem& item = ConstItemPvpGetItem(i);
        // Items without a model file and composite items are not looked up.
        if (item.modelFile && !(item.flags & ITEM_COMPOSITE))
            items.push_back(item.modelFile);
    }
    for (u32 item : items) {
        const auto file =
            std::ranges::find_if(files, [&](const ContentFile& f) { return std::ranges::count(f.ids, item); });
        // Must stop the test here, since the lines below dereference the iterator.
        ASSERT_NE(file, files.end()) << item;
        // The reader is opened on the bytes held by files, which must stay alive and unchanged
        // while it is used.
        const HandlePtr<HRiff> riff(RiffOpen(RiffInPlace, u32(file->bytes.size()), file->bytes.data()));
        for (u32 chunk : {MDL_PACKED_GEOMETRY, MDL_UI_IMAGE})
            EXPECT_FALSE(MdlChunkData(riff.get(), chunk).Bytes().empty()) << item << " " << chunk;
    }
}
