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

// Replaces "\n" by a line feed and "\s" by a space, which is needed at the end of a text. Any other backslash is part
// of the text.
std::u16string ReadText(std::string_view line) {
    std::string text;
    for (size_t i = 0; i < line.size(); ++i) {
        const char next = line[i] == '\\' && i + 1 < line.size() ? line[i + 1] : 0;
        if (next == 0)
            text += line[i];
        else if (next == 'n' || next == 's')
            text += next == 'n' ? '\n' : ' ';
        else
            text += {'\\', next};
        i += next != 0;
    }
    return StrFromUtf8(text.c_str());
}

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
        const char* const lineEnd = line.data() + line.size();
        u32 first = 0;
        std::from_chars_result number = std::from_chars(line.data(), lineEnd, first);
        u32 last = first;
        if (number.ec == std::errc() && number.ptr != lineEnd && *number.ptr == '-')
            number = std::from_chars(number.ptr + 1, lineEnd, last);
        const std::string_view textPart(number.ptr, lineEnd);
        constexpr u32 end = ConstTextFileCount * ConstTextStringsPerFile;
        if (number.ec != std::errc() || last < first || !textPart.starts_with(" ="))
            throw std::runtime_error(path + ": not a text: " + line);
        if (last >= end)
            throw std::runtime_error(path + ": the numbers end at " + std::to_string(end - 1) + ": " + line);
        const std::u16string text = ReadText(textPart.substr(std::min<size_t>(3, textPart.size())));
        for (u32 id = first; id <= last; ++id) {
            if (!languages[language].emplace(id, text).second)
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

// Missing texts are taken from English. If they don't exist there either, they consist of their number, so that they
// can be noticed and reported.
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

}  // namespace

void ContentAddTexts(std::vector<ContentFile>& files, const std::string& dataFolder) {
    std::array<Texts, TextLanguages> languages;
    for (const std::string& path : ContentListFolder(dataFolder + "/Texts"))
        ReadTexts(path, languages);
    const Texts& english = languages[TextEnglish];
    for (u32 fileNumber = 0; fileNumber < ConstTextFileCount; ++fileNumber) {
        const u32 firstId = fileNumber * ConstTextStringsPerFile;
        // Languages that have no text in a file share the English file.
        ContentFile shared{{}, MakeFile(english, english, firstId)};
        for (u32 language = 0; language < TextLanguages; ++language) {
            const auto names = ConstTextGetLanguageFiles(language);
            if (names.empty())
                continue;
            const u32 fileId = FileNameToId(names[fileNumber]);
            const auto firstText = languages[language].lower_bound(firstId);
            if (language == TextEnglish || firstText == languages[language].end() ||
                firstText->first >= firstId + ConstTextStringsPerFile)
                shared.ids.push_back(fileId);
            else
                files.push_back({{fileId}, MakeFile(languages[language], english, firstId)});
        }
        files.push_back(std::move(shared));
    }
}
