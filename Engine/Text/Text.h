#pragma once
#include "Base/rtl/Array.h"

#include <initializer_list>

// Texts. A text travels through the program as a coded string: the number of a text in the language's string files and
// the values that go into it. Modules make coded strings, pass them on, keep them and send them; one becomes display
// text only when it is to be shown, in the language of that moment. TextFormat.h describes the words of a coded string.
//
// Everything here belongs to the current event context, which has its own language, cache and results. A returned
// coded string is temporary: it stays until the end of the display frame (TextTrimTempBuffers). Who needs it longer
// copies it.
//
// A coded argument may come from a server. A malformed one is logged and counts as text 0, an empty one as nothing.

// The value for a place in the text. "%num1%" to "%num6%" take numbers, "%str1%" to "%str3%" plain or coded text.
enum TextNumber : u32 { TextNum1 = 1, TextNum2, TextNum3, TextNum4, TextNum5, TextNum6,
                        TextPlayer1 = 13, TextPlayer2, TextPlayer3 };     // player numbers, for TextMapArgs
enum TextLiteral : u32 { TextStr1 = 7, TextStr2, TextStr3 };
enum TextNested : u32 { TextCoded1 = 10, TextCoded2, TextCoded3 };

struct TextArg {
    TextArg(TextNumber kind, u32 number) : kind(kind), number(number) {}
    TextArg(TextLiteral kind, const char16_t* text) : kind(kind), text(text) {}
    TextArg(TextNested kind, const char16_t* coded) : kind(kind), text(coded) {}

    u32             kind;
    u32             number = 0;
    const char16_t* text = nullptr;
};
using TextArgs = std::initializer_list<TextArg>;

enum : u32 {
    TextIdUnknown = 0,          // stands for what cannot be shown
    TextIdNumber = 4,           // just its TextNum1
    TextIdPlain = 8,            // just its TextStr1
    TextIdNone = 100'298,       // no text
};

//     TextEncodeIdArgs(1643, {{TextStr1, name}, {TextCoded2, message}})
const char16_t* TextEncodeId(u32 id);
const char16_t* TextEncodeIdArgs(u32 id, TextArgs args);
inline const char16_t* TextEncodePlain(const char16_t* text) {
    return TextEncodeIdArgs(TextIdPlain, {{TextStr1, text}});
}
inline const char16_t* TextEncodeNumber(u32 number) { return TextEncodeIdArgs(TextIdNumber, {{TextNum1, number}}); }
const char16_t* TextEncodeCodedArgs(const char16_t* coded, TextArgs args);      // its first text with these values only
const char16_t* TextAppendId(const char16_t* coded, u32 id);
const char16_t* TextAppendIdArgs(const char16_t* coded, u32 id, TextArgs args);
const char16_t* TextConcat(const char16_t* first, const char16_t* second);

// The same into an array of the caller's. Encoding replaces what it holds.
const char16_t* TextEncodeIdTo(TArray<char16_t>& out, u32 id);
const char16_t* TextEncodeIdToArgs(TArray<char16_t>& out, u32 id, TextArgs args);
const char16_t* TextAppendIdTo(TArray<char16_t>& out, u32 id);
const char16_t* TextAppendIdToArgs(TArray<char16_t>& out, u32 id, TextArgs args);
const char16_t* TextAppendCodedTo(TArray<char16_t>& out, const char16_t* coded);

// Replaces the numbers of the kinds first to last by what they stand for: the first kind becomes TextCoded1, and so
// on. A number without a text (null) becomes empty.
using TextMapProc = const char16_t* (*)(u32 number);
const char16_t* TextMapArgs(const char16_t* coded, TextNumber first, TextNumber last, TextMapProc map);

bool TextIsValidCoded(const char16_t* coded);

// The text comes once, maybe before this returns, unless it is cancelled. It may hold markup in angle brackets.
using TextDecodeProc = void (*)(void* parameter, const char16_t* text);
void TextDecodeAsync(const char16_t* coded, TextDecodeProc callback, void* parameter);
void TextCancelDecode(TextDecodeProc callback, void* parameter);        // all requests made with this pair

enum : u32 {
    TextEnglish, TextKorean, TextFrench, TextGerman, TextItalian, TextSpanish, TextChineseTraditional,
    TextChineseSimplified, TextJapanese, TextPolish, TextRussian,
    TextLanguages = 18,         // 11 to 16 have no texts, 17 has no name
};
void TextSetLanguage(u32 language);
u32  TextGetLanguage();
void TextSetGender(u32 gender);                 // of the player's character, for texts that differ: 1 female

// The texts whose bit is set are enciphered: only a server knows their keys, and the client never names them itself.
void TextSetStringTable(u32 count, const u32* securityBitmap);
// A language's files hold stringsPerFile texts each, from text 0 on. The procedure is told the archive id of each file
// when it is first needed, so that it can be fetched.
using TextLoadProc = void (*)(u32 fileId);
void TextSetLoadCallback(TextLoadProc load, u32 stringsPerFile);
void TextSetLanguageFiles(u32 language, u32 count, const char16_t* const* names);

// Once in each display frame: TextTick serves the texts whose files have arrived.
void TextTick(u32 elapsedMs);
void TextTrimTempBuffers();
