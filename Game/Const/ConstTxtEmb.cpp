/*
 * Provides built-in strings in the 8-bit encoding of the system. The first request chooses a
 * language, converts all strings and keeps them in a static array. Later requests only index that
 * array, so a change of language has no effect until the program restarts, and the returned
 * pointers stay valid meanwhile.
 */
#include "Game/Const/ConstTxtEmb.h"

#include "Base/Platform/Deploy.h"
#include "Base/Platform/OsLocale.h"
#include "Base/Platform/OsStr.h"
#include "Base/rtl/Str.h"
#include "Engine/Text/Text.h"

#include <array>

static constexpr const char16_t* TEXTS[ConstTxtEmbCount][TextRussian + 1] = {
#include "Game/Const/Data/BuiltInTexts.txt"
};

// Returns the user's language if the system's 8-bit code page can represent it, otherwise English.
static u32 ChooseLanguage() {
    constexpr u32 western = 1;
    static const struct { u32 codePage, language; } table[] = {
        {western, TextFrench}, {western, TextGerman}, {western, TextItalian}, {western, TextSpanish}, {2, TextKorean},
        {3, TextChineseTraditional}, {4, TextChineseSimplified}, {5, TextJapanese}, {6, TextPolish}, {7, TextRussian},
    };
    // Code page and language must both match. The western page fits four languages, so the page
    // alone can't decide.
    for (const auto& row : table) {
        if (row.codePage == OsGetCodePageId() && row.language == OsGetUserLanguage())
            return row.language;
    }
    return TextEnglish;
}

static std::string EncodeAnsi(const std::u16string& text) {
    // The first call has no destination and only measures; the second one writes into the buffer
    // of that size.
    std::string ansi(OsStrToAnsi(nullptr, text.c_str(), 0) + 1, '\0');
    OsStrToAnsi(ansi.data(), text.c_str(), u32(ansi.size()));
    return ansi;
}

static std::array<std::string, ConstTxtEmbCount> MakeTexts() {
    constexpr u32 webSite = 38, supportSite = 39;
    const u32 language = ChooseLanguage();
    std::array<std::string, ConstTxtEmbCount> texts;
    for (u32 i = 0; i < ConstTxtEmbCount; ++i) {
        // A null entry means that the translation is missing, so the English string replaces it.
        const char16_t* translation = TEXTS[i][language];
        std::u16string text = translation ? translation : TEXTS[i][TextEnglish];
        // For these two ids the table holds only what follows the host name; scheme and host come
        // from the deployment settings.
        if (i == webSite || i == supportSite)
            text = StrFormatW(u"%s://%s%s", DeployGet(Deploy::WebScheme), DeployGet(Deploy::WebHost), text);
        texts[i] = EncodeAnsi(text);
    }
    return texts;
}

const char* ConstTxtEmbGetText(u32 id) {
    ASSERT(id < ConstTxtEmbCount);
    static const std::array<std::string, ConstTxtEmbCount> texts = MakeTexts();
    return texts[id].c_str();
}
