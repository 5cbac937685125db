#pragma once
#include "Base/rtl/File.h"
#include "Engine/Text/Text.h"

#include <span>
#include <string>
#include <vector>

// The string files of the languages. A string file holds the texts of consecutive ids back to back, without a header:
//
//     u16 size, with these 6 bytes; u16 base character; u8 bits for each code; u8 unused; the codes
//
// Codes are packed from the lowest bit up. Code 0 ends the text, 1 to 31 are the characters of TextFixedChars, and 32
// and up count from the base character. With the base 0 and 16 bits the text is plain UTF-16. A text whose bit is set
// in the security bitmap has its codes enciphered with a key that comes with the coded string.
//
// "%num1%" in a text stands for a value and "[the]" for what the language's rules make of it; see TextFixup.h.
constexpr u32 TextEntryHeader = 6;
constexpr char16_t TextFixedChars[] = u"0123456strnum()[]<>%#/:-'\" ,.!\n";

// The entries of a file's texts from firstId on. Those that the file does not have are empty, and so are all from the
// first damaged one on.
std::vector<std::span<const u8>> TextSplitFile(std::span<const u8> data, u32 language, u32 firstId, u32 count);
// False when the entry holds characters that no text may have.
bool TextUnpack(std::span<const u8> entry, u64 key, TArray<char16_t>& out);

// Keeps the files whose texts were used in the last minute.
class TextFiles {
public:
    ~TextFiles();
    void SetLoadCallback(TextLoadProc load, u32 stringsPerFile);
    void SetLanguage(u32 language, std::span<const char16_t* const> names);

    // Null while the text's file is not there yet, which is then on its way. Valid until the next Tick.
    const std::span<const u8>* Find(u32 language, u32 id);
    bool Tick(u32 elapsedMs);           // whether a file has arrived

private:
    struct File {
        std::u16string name;
        u32   language;
        u32   firstId;
        bool  isRequested = false;
        bool  isWanted = false;
        u32   waitedMs = 0;
        HFile file = nullptr;
        u32   lastUse = 0;
        std::vector<u8> data;
        std::vector<std::span<const u8>> entries;       // empty until the file is loaded
    };
    bool Poll(File& file, u32 elapsedMs);
    void Load(File& file);

    TextLoadProc       m_load = nullptr;
    u32                m_stringsPerFile = 0;
    u32                m_clock = 0;
    std::vector<File>  m_languages[TextLanguages];
    std::vector<File*> m_wanted;
    std::vector<File*> m_loaded;
};
