#include "Practice/ContentTexts.h"

#include "Base/rtl/File.h"
#include "Base/rtl/Str.h"
#include "Engine/Text/Text.h"
#include "Engine/Text/TextFile.h"
#include "Game/Const/ConstText.h"

#include <array>
#include <charconv>
#include <fstream>
#include <map>
#include <stdexcept>

namespace {

using Texts = std::map<u32, std::u16string>;

u32 FindLanguage(std::string_view name) {
    constexpr std::string_view names[] = {"English", "Korean", "French", "German", "Italian", "Spanish",
                                          "Traditional Chinese", "Simplified Chinese", "Japanese", "Polish", "Russian"};
    for (u32 language = 0; language < std::size(names); ++language) {
        if (names[language] == name)
            return language;
    }
    throw std::runtime_error("texts: no such language: " + std::string(name));
}

// Replaces "\n" with a line feed and "\s" with a space. A string that ends with a space has to use "\s" for it. Any
// other backslash is part of the text.
std::u16string ReadText(std::string_view line) {
    std::string text;
    for (size_t i = 0; i < line.size(); ++i) {
        const bool isEscape = line[i] == '\\' && i + 1 < line.size();
        if (!isEscape) {
            text += line[i];
            continue;
        }
        ++i;
        switch (line[i]) {
        case 'n': text += '\n'; break;
        case 's': text += ' '; break;
        default: text += {'\\', line[i]}; break;
        }
    }
    return StrFromUtf8(text.c_str());
}

// Removes a number from the start of `text` and stores it in `number`. Returns false if there is none.
bool TakeNumber(std::string_view& text, u32& number) {
    const std::from_chars_result result = std::from_chars(text.data(), text.data() + text.size(), number);
    text.remove_prefix(size_t(result.ptr - text.data()));
    return result.ec == std::errc();
}

// A line of a text file, such as "12 = Yes". In "12-15 = Yes", the numbers 12 to 15 have the same text.
struct TextLine {
    u32 first = 0, last = 0;
    std::string_view text;
};
TextLine ParseLine(const std::string& path, const std::string& line) {
    constexpr u32 end = ConstTextFileCount * ConstTextStringsPerFile;
    TextLine parsed = {.text = line};
    bool hasNumbers = TakeNumber(parsed.text, parsed.first);
    parsed.last = parsed.first;
    if (hasNumbers && parsed.text.starts_with('-')) {
        parsed.text.remove_prefix(1);
        hasNumbers = TakeNumber(parsed.text, parsed.last);
    }
    if (!hasNumbers || parsed.last < parsed.first || !parsed.text.starts_with(" ="))
        throw std::runtime_error(path + ": not a text: " + line);
    if (parsed.last >= end)
        throw std::runtime_error(path + ": the numbers end at " + std::to_string(end - 1) + ": " + line);
    parsed.text.remove_prefix(2);
    if (!parsed.text.empty())                     // an empty string may have no space behind the equals sign
        parsed.text.remove_prefix(1);
    return parsed;
}

// Reads a file of strings. Each language begins with its name in brackets. Comments begin with a semicolon.
void ReadTexts(const std::string& path, std::array<Texts, TextLanguages>& languages) {
    std::ifstream file(path);
    if (!file)
        throw std::runtime_error("cannot read " + path);
    u32 language = 0;
    for (std::string line; std::getline(file, line);) {
        if (line.empty() || line[0] == ';')
            continue;
        if (line[0] == '[') {
            language = FindLanguage(std::string_view(line).substr(1, line.size() - 2));
            continue;
        }
        const TextLine parsed = ParseLine(path, line);
        const std::u16string text = ReadText(parsed.text);
        for (u32 id = parsed.first; id <= parsed.last; ++id) {
            const bool isNew = languages[language].emplace(id, text).second;
            if (!isNew)
                throw std::runtime_error(path + ": another text has the number " + std::to_string(id) + ": " + line);
        }
    }
}

void AddEntry(std::vector<u8>& file, const std::u16string& text) {
    const size_t size = TextEntryHeader + text.size() * 2;
    if (size > 0xFFFF)
        throw std::runtime_error("a text is too long");
    file.insert(file.end(), {u8(size), u8(size >> 8), 0, 0, 16, 0});
    for (char16_t c : text)
        file.insert(file.end(), {u8(c), u8(c >> 8)});
}

// Missing strings are taken from English. If a string is missing there too, its number is shown instead, so that
// players notice and report it.
std::vector<u8> MakeFile(const Texts& texts, const Texts& english, u32 firstId) {
    std::vector<u8> file;
    for (u32 id = firstId; id < firstId + ConstTextStringsPerFile; ++id) {
        if (const auto text = texts.find(id); text != texts.end())
            AddEntry(file, text->second);
        else if (const auto text = english.find(id); text != english.end())
            AddEntry(file, text->second);
        else
            AddEntry(file, id == TextIdNone ? u"" : StrFormatW(u"%u", id));
    }
    return file;
}

// Returns true if the file that begins with `firstId` has any of the strings.
bool HasTexts(const Texts& texts, u32 firstId) {
    const auto text = texts.lower_bound(firstId);
    return text != texts.end() && text->first < firstId + ConstTextStringsPerFile;
}

}  // namespace

// Each language has the same number of files, with the same number of strings in each.
void ContentAddTexts(std::vector<ContentFile>& files, const std::string& dataFolder) {
    std::array<Texts, TextLanguages> languages;
    for (const std::string& path : ContentListFolder(dataFolder + "/Texts"))
        ReadTexts(path, languages);
    const Texts& english = languages[TextEnglish];
    for (u32 fileNumber = 0; fileNumber < ConstTextFileCount; ++fileNumber) {
        const u32 firstId = fileNumber * ConstTextStringsPerFile;
        // Languages that have no text in a file share the English file.
        ContentFile englishFile{{}, MakeFile(english, english, firstId)};
        for (u32 language = 0; language < TextLanguages; ++language) {
            const auto names = ConstTextGetLanguageFiles(language);
            if (names.empty())
                continue;
            const u32 fileId = FileNameToId(names[fileNumber]);
            if (language != TextEnglish && HasTexts(languages[language], firstId))
                files.push_back({{fileId}, MakeFile(languages[language], english, firstId)});
            else
                englishFile.ids.push_back(fileId);
        }
        files.push_back(std::move(englishFile));
    }
}
