/*
 * Tells the text engine which archive files hold a language's strings. File numbers come from a
 * short list of exceptions or from a formula, and are turned into names once, for all languages
 * together. Callers get a view of that static table, so it stays valid after the call.
 */
#include "Game/Const/ConstText.h"

#include "Base/rtl/File.h"
#include "Engine/Text/Text.h"

namespace {

// Files that aren't numbered by the formula in GetFileId.
constexpr struct { u32 language, file, id; } FILE_IDS[] = {
    {TextEnglish, 0, 13230}, {TextEnglish, 1, 185424}, {TextEnglish, 2, 185425}, {TextEnglish, 3, 185426},
    {TextEnglish, 96, 372042}, {TextEnglish, 97, 376561}, {TextEnglish, 98, 377032},
    {TextKorean, 0, 13231}, {TextKorean, 1, 185452}, {17, 0, 13232}, {17, 1, 185676},
};

// The exceptions take precedence. Language 17, file 1 is listed as 185676, but file 2 is not, so
// it gets 910001 + 17 * 100 + 2 = 911703.
u32 GetFileId(u32 language, u32 file) {
    constexpr u32 firstId = 910'001, idsPerLanguage = 100;
    for (const auto& row : FILE_IDS) {
        if (row.language == language && row.file == file)
            return row.id;
    }
    return firstId + language * idsPerLanguage + file;
}

struct FileNames {
    FileStreamName  names[TextLanguages][ConstTextFileCount];
    const char16_t* pointers[TextLanguages][ConstTextFileCount];

    FileNames() {
        for (u32 language = 0; language < TextLanguages; ++language) {
            for (u32 file = 0; file < ConstTextFileCount; ++file) {
                names[language][file] = FileIdToName(GetFileId(language, file));
                pointers[language][file] = names[language][file];
            }
        }
    }
};

} // namespace

std::span<const char16_t* const> ConstTextGetLanguageFiles(u32 language) {
    ASSERT(language < TextLanguages);
    static const FileNames names;
    constexpr u32 languageWithoutName = 17;
    // Names exist for these languages too, but an empty span reports that they have no strings.
    if (language > TextRussian && language != languageWithoutName)
        return {};
    return names.pointers[language];
}

const u32* ConstTextGetSecurityBitmap() {
    // One bit for each string, rounded up to whole words: 100298 strings need 3135.
    static constexpr u32 bitmap[(ConstTextStringCount + 31) / 32] = {};
    return bitmap;
}
