/*
 * Masks words in chat text in place. CtFilterText first applies the built-in filter, then looks up
 * the words of the text one by one in a list that it loads on first use and keeps in `s_words`. An
 * entry in the list hides either the matched word or the whole text. CtFilterReset drops the list,
 * so the next call with a valid level reads it again.
 */
#include "Game/Client/CtFilter.h"

#include "Base/Platform/OsPath.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Path.h"
#include "Base/rtl/Profile.h"
#include "Base/rtl/Str.h"
#include "Game/Const/ConstFilterChat.h"

#include <algorithm>
#include <functional>
#include <map>
#include <optional>
#include <span>

namespace {

enum class Treatment { Censor, Suppress };              // hyphens replace the word, or the whole text
using WordList = std::map<std::u16string, Treatment>;   // the words are in lower case
// An empty list also counts as loaded, so a missing file isn't looked for again until
// CtFilterReset.
std::optional<WordList> s_words;                    // loaded when needed

// Changes only A to Z, so an accented letter in the list matches only in the same case.
std::u16string ToLower(std::u16string_view word) {
    std::u16string lower(word);
    for (char16_t& c : lower)
        if (c >= 'A' && c <= 'Z')
            c += 'a' - 'A';
    return lower;
}

WordList ReadWordList(const char16_t* file) {
    constexpr const char16_t* section = u"ChatFilter";
    WordList words;
    HandlePtr<HProfile> profile(ProfileCreate());
    if (!ProfileAddFile(profile.get(), file))
        return words;
    HandlePtr<HProfKeyEnum> keys(ProfileEnumKeys(profile.get(), section));
    if (!keys)
        return words;
    while (const char16_t* word = ProfileKeyEnumNext(keys.get())) {
        // The key is the word and its value is the treatment. Keys with another value are skipped,
        // and of two keys that differ only in case the later one counts.
        const char16_t* value = ProfileGetString(profile.get(), section, word, u"");
        if (StrCompareNIW(value, u"Censor") == 0)
            words[ToLower(word)] = Treatment::Censor;
        else if (StrCompareNIW(value, u"Suppress") == 0)
            words[ToLower(word)] = Treatment::Suppress;
    }
    return words;
}

// The server's list is in the archive. Without it, the list in the program's folder is used.
WordList LoadWordList() {
    constexpr u32 listFile = 10;
    if (FileHasDefaultArchive()) {
        WordList words = ReadWordList(FileIdToName(listFile));
        if (!words.empty())
            return words;
    }
    char16_t folder[OsPathMax], path[OsPathMax];
    PathGetProgramDir(folder, OsPathMax);
    PathJoin(path, folder, u"ChatFilter.ini", OsPathMax);
    return ReadWordList(path);
}

bool IsSpace(char16_t c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
void HideWholeText(std::span<char16_t> text) { std::replace_if(text.begin(), text.end(), std::not_fn(IsSpace), u'-'); }
// Everything from 0xC0 up counts as part of a word, so text in other scripts is split only at
// characters below that.
bool IsInWord(char16_t c) {
    constexpr char16_t firstAccented = 0xC0;
    return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c >= firstAccented;
}

}  // namespace

// Replaces offensive words in the text with hyphens. Some words cause the whole text to be replaced.
void CtFilterText(char16_t* text, u32 level) {
    constexpr u32 maxLevel = 3;
    if (level == 0 || level > maxLevel)
        return;
    ConstFilterChatApply(text, level);
    if (!s_words)
        s_words = LoadWordList();

    const std::span wholeText(text, StrLenW(text));
    auto start = std::find_if(wholeText.begin(), wholeText.end(), IsInWord);
    while (start != wholeText.end()) {
        const auto end = std::find_if_not(start, wholeText.end(), IsInWord);
        const auto found = s_words->find(ToLower({start, end}));
        if (found != s_words->end()) {
            // One such word is enough: "foo bar" becomes "--- ---", whereas Censor for "foo" gives
            // "--- bar".
            if (found->second == Treatment::Suppress)
                return HideWholeText(wholeText);
            std::fill(start, end, u'-');
        }
        start = std::find_if(end, wholeText.end(), IsInWord);
    }
}

void CtFilterReset() { s_words.reset(); }
