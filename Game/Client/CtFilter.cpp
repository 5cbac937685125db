#include "Game/Client/CtFilter.h"

#include "Base/Platform/OsPath.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Path.h"
#include "Base/rtl/Profile.h"
#include "Base/rtl/Str.h"
#include "Game/Const/ConstFilterChat.h"

#include <algorithm>
#include <map>
#include <optional>
#include <span>

namespace {

enum class Treatment { Censor, Suppress };              // the word, or all of the text that holds it
using WordList = std::map<std::u16string, Treatment>;   // in lower case
std::optional<WordList> s_words;

std::u16string Lower(std::u16string_view word) {
    std::u16string lower(word);
    for (char16_t& c : lower)
        if (c >= 'A' && c <= 'Z')
            c += 'a' - 'A';
    return lower;
}

WordList Read(const char16_t* file) {
    constexpr const char16_t* section = u"ChatFilter";
    WordList words;
    HandlePtr<HProfile> profile(ProfileCreate());
    if (!ProfileAddFile(profile.get(), file))
        return words;
    HandlePtr<HProfKeyEnum> keys(ProfileEnumKeys(profile.get(), section));
    while (const char16_t* word = keys ? ProfileKeyEnumNext(keys.get()) : nullptr) {
        const char16_t* value = ProfileGetString(profile.get(), section, word, u"");
        if (StrCompareNIW(value, u"Censor") == 0)
            words[Lower(word)] = Treatment::Censor;
        else if (StrCompareNIW(value, u"Suppress") == 0)
            words[Lower(word)] = Treatment::Suppress;
    }
    return words;
}

WordList Load() {
    constexpr u32 storedFile = 10;
    if (FileHasDefaultArchive())
        if (WordList stored = Read(FileIdToName(storedFile)); !stored.empty())
            return stored;
    char16_t folder[OsPathMax], path[OsPathMax];
    PathGetProgramDir(folder, OsPathMax);
    PathJoin(path, folder, u"ChatFilter.ini", OsPathMax);
    return Read(path);
}

bool IsSpace(char16_t c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
bool IsInWord(char16_t c) {
    constexpr char16_t firstAccented = 0xC0;
    return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c >= firstAccented;
}

}  // namespace

void CtFilterText(char16_t* text, u32 level) {
    constexpr u32 highestLevel = 3;
    if (level == 0 || level > highestLevel)
        return;
    ConstFilterChatApply(text, level);
    if (!s_words)
        s_words = Load();

    const std::span all(text, StrLenW(text));
    for (auto start = all.begin(); (start = std::find_if(start, all.end(), IsInWord)) != all.end();) {
        const auto end = std::find_if_not(start, all.end(), IsInWord);
        if (const auto found = s_words->find(Lower({start, end})); found != s_words->end()) {
            if (found->second == Treatment::Suppress)
                return std::replace_if(all.begin(), all.end(), std::not_fn(IsSpace), u'-');
            std::fill(start, end, u'-');
        }
        start = end;
    }
}

void CtFilterReset() { s_words.reset(); }
