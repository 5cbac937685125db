#pragma once
#include "Base/rtl/Array.h"

#include <initializer_list>

// An encoded string consists of the number of a string in the language's string files, and the values to insert.
// Modules create, store and send encoded strings. They are decoded only for display, in the language that is selected
// at that time. TextFormat.h describes their format.
//
// Each event context has its own language, cache and results. Returned encoded strings are temporary: they are valid
// until the end of the current frame (TextTrimTempBuffers). Copy them to keep them longer.
//
// Encoded arguments may come from a server. A malformed one is logged and treated as string 0, an empty one as no
// string.

// The values of a string. "%num1%" to "%num6%" in the string are replaced with numbers, and "%str1%" to "%str3%" with
// plain text or encoded strings.
enum TextNumber : u32 { TextNum1 = 1, TextNum2, TextNum3, TextNum4, TextNum5, TextNum6,
                        TextPlayer1 = 13, TextPlayer2, TextPlayer3 };     // player numbers, for TextMapArgs
enum TextLiteral : u32 { TextStr1 = 7, TextStr2, TextStr3 };
enum TextNested : u32 { TextEncoded1 = 10, TextEncoded2, TextEncoded3 };

struct TextArg {
    TextArg(TextNumber kind, u32 number) : kind(kind), number(number) {}
    TextArg(TextLiteral kind, const char16_t* text) : kind(kind), text(text) {}
    TextArg(TextNested kind, const char16_t* encoded) : kind(kind), text(encoded) {}

    u32             kind;
    u32             number = 0;
    const char16_t* text = nullptr;
};
using TextArgs = std::initializer_list<TextArg>;

enum : u32 {
    TextIdUnknown = 0,          // for strings that can't be displayed
    TextIdNumber = 4,           // displays only TextNum1
    TextIdPlain = 8,            // displays only TextStr1
    TextIdNone = 100'298,       // no text
};

// Create encoded strings, for example:
//
//     TextEncodeIdArgs(1643, {{TextStr1, name}, {TextEncoded2, message}})
const char16_t* TextEncodeId(u32 id);
const char16_t* TextEncodeIdArgs(u32 id, TextArgs args);
inline const char16_t* TextEncodePlain(const char16_t* text) {
    return TextEncodeIdArgs(TextIdPlain, {{TextStr1, text}});
}
inline const char16_t* TextEncodeNumber(u32 number) { return TextEncodeIdArgs(TextIdNumber, {{TextNum1, number}}); }
const char16_t* TextEncodeCodedArgs(const char16_t* encoded, TextArgs args);    // replaces the first string's values
const char16_t* TextAppendId(const char16_t* encoded, u32 id);
const char16_t* TextAppendIdArgs(const char16_t* encoded, u32 id, TextArgs args);
const char16_t* TextConcat(const char16_t* first, const char16_t* second);

// Write the result to the caller's array. The TextEncode functions replace its contents, the TextAppend functions
// extend them.
const char16_t* TextEncodeIdTo(TArray<char16_t>& result, u32 id);
const char16_t* TextEncodeIdToArgs(TArray<char16_t>& result, u32 id, TextArgs args);
const char16_t* TextAppendIdTo(TArray<char16_t>& result, u32 id);
const char16_t* TextAppendIdToArgs(TArray<char16_t>& result, u32 id, TextArgs args);
const char16_t* TextAppendCodedTo(TArray<char16_t>& result, const char16_t* encoded);

// Replaces the numbers of the kinds `first` to `last` with encoded strings: `map` returns the string for a number, or
// null for an empty string. `first` becomes TextEncoded1, the next kind TextEncoded2, and so on.
using TextMapProc = const char16_t* (*)(u32 number);
const char16_t* TextMapArgs(const char16_t* encoded, TextNumber first, TextNumber last, TextMapProc map);

bool TextIsValidCoded(const char16_t* encoded);

// Decodes an encoded string. The callback gets the text once, possibly before TextDecodeAsync returns, unless the
// request is cancelled. The text may contain markup in angle brackets.
using TextDecodeProc = void (*)(void* parameter, const char16_t* text);
void TextDecodeAsync(const char16_t* encoded, TextDecodeProc callback, void* parameter);
void TextCancelDecode(TextDecodeProc callback, void* parameter);        // all requests with this callback and parameter

enum : u32 {
    TextEnglish, TextKorean, TextFrench, TextGerman, TextItalian, TextSpanish, TextChineseTraditional,
    TextChineseSimplified, TextJapanese, TextPolish, TextRussian,
    TextLanguages = 18,         // 11 to 16 have no strings, 17 has no name
};
void TextSetLanguage(u32 language);
u32  TextGetLanguage();
void TextSetGender(u32 gender);                 // of the player's character, for strings that depend on it; 1: female

// Sets which strings are encrypted: those whose bit in `securityBitmap` is set. Only the server has the keys, so the
// client never refers to these strings itself.
void TextSetStringTable(u32 count, const u32* securityBitmap);
// Each file of a language contains stringsPerFile strings, starting with string 0. The callback gets the archive id of
// each file when the file is first needed, so that it can be downloaded.
using TextLoadProc = void (*)(u32 fileId);
void TextSetLoadCallback(TextLoadProc load, u32 stringsPerFile);
void TextSetLanguageFiles(u32 language, u32 count, const char16_t* const* names);

// Call both once per frame. TextTick decodes the strings whose files have arrived.
void TextTick(u32 elapsedMs);
void TextTrimTempBuffers();
