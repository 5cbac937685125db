#pragma once
#include "Base/rtl/File.h"
#include "Engine/Text/Text.h"

#include <span>
#include <string>
#include <vector>

// String files. A file contains the strings of consecutive ids, without a header:
//
//     u16 size, including these 6 bytes; u16 base character; u8 bits per code; u8 unused; the codes
//
// Codes are packed starting with the lowest bit. Code 0 ends the string, 1 to 31 are the characters of TextFixedChars,
// and higher ones are relative to the base character. If the base is 0 and codes have 16 bits, the string is plain
// UTF-16. If a string's bit is set in the security bitmap, its codes are encrypted with a key that the encoded string
// contains.
//
// "%num1%" is a placeholder for a value. Tags such as "[the]" are replaced according to the grammar of the language;
// see TextFixup.h.
constexpr u32 TextEntryHeader = 6;
constexpr char16_t TextFixedChars[] = u"0123456strnum()[]<>%#/:-'\" ,.!\n";

// Returns the entries of a file's strings, starting with firstId. Entries are empty if the file doesn't have them, and
// after the first corrupt one.
std::vector<std::span<const u8>> TextSplitFile(std::span<const u8> data, u32 language, u32 firstId, u32 count);
// Returns false if the entry contains characters that aren't allowed in strings.
bool TextUnpack(std::span<const u8> entry, u64 key, TArray<char16_t>& text);

// Loads string files when they are needed, and caches those whose strings were used within the last minute.
class TextFiles {
public:
    ~TextFiles();
    void SetLoadCallback(TextLoadProc load, u32 stringsPerFile);
    void SetLanguage(u32 language, std::span<const char16_t* const> names);

    // Returns null if the text's file isn't loaded; the first call starts loading it. The result is valid until the
    // next Tick.
    const std::span<const u8>* Find(u32 language, u32 id);
    bool Tick(u32 elapsedMs);           // returns true if a file has been loaded

private:
    struct File {
        std::u16string name;
        u32   language;
        u32   firstId;
        bool  isRequested = false;
        bool  isPending = false;
        u32   waitedMs = 0;
        HFile handle = nullptr;
        u32   lastUse = 0;
        std::vector<u8> data;
        std::vector<std::span<const u8>> entries;       // empty until the file has been loaded
    };
    bool Poll(File& file, u32 elapsedMs);
    void Load(File& file);

    TextLoadProc       m_load = nullptr;
    u32                m_stringsPerFile = 0;
    u32                m_clock = 0;
    std::vector<File>  m_filesByLanguage[TextLanguages];
    std::vector<File*> m_pending;
    std::vector<File*> m_loaded;
};
