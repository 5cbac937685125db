#pragma once
#include "Base/rtl/Array.h"
#include "Base/rtl/Format.h"

#include <string>

// Zero-terminated text: 8-bit, and UTF-16 in functions whose names end in W. `capacity` is the size of an output buffer
// in characters, including the terminator; longer text is cut off, and always terminated. `maxLength` limits the number
// of characters that are read. Functions that ignore or change the case only do so for A to Z.

inline constexpr size_t STR_ALL = ~size_t(0);    // for `maxLength`: the whole text

char StrHexDigit(u32 value);                   // upper case; only the low 4 bits of the value are used
char16_t StrCharToLowerW(char16_t c);          // including accented letters up to U+00DD

size_t StrLen(const char* text);
size_t StrLenW(const char16_t* text);
inline size_t StrBytes(const char* text) { return StrLen(text) + 1; }
inline size_t StrBytesW(const char16_t* text) { return 2 * StrLenW(text) + 2; }
inline size_t StrUtf8MaxBytes(const char16_t* text) { return 3 * StrLenW(text) + 1; }

void StrCopy(char* buffer, const char* text, size_t capacity);
void StrCopyW(char16_t* buffer, const char16_t* text, size_t capacity);
size_t StrCopyCountW(char16_t* buffer, const char16_t* text, size_t capacity);    // returns the copied length
char* StrAppend(char* buffer, const char* text, size_t capacity);                 // returns the new end of the text
char16_t* StrAppendW(char16_t* buffer, const char16_t* text, size_t capacity);
char* StrDuplicate(const char* text);                                             // to be freed with MemFree
char16_t* StrDuplicateW(const char16_t* text);
void StrLowerW(char16_t* text, size_t capacity);
void StrCopyLowerW(char16_t* buffer, const char16_t* text, size_t capacity);

// Return -1, 0 or 1. 8-bit characters are compared as signed, UTF-16 units as unsigned.
int StrCompareN(const char* a, const char* b, size_t maxLength = STR_ALL);
int StrCompareNW(const char16_t* a, const char16_t* b, size_t maxLength = STR_ALL);
int StrCompareNI(const char* a, const char* b, size_t maxLength = STR_ALL);
int StrCompareNIW(const char16_t* a, const char16_t* b, size_t maxLength = STR_ALL);

// These return a pointer into the text, or null.
const char* StrFindCharN(const char* text, char c, size_t maxLength = STR_ALL);
const char16_t* StrFindCharNW(const char16_t* text, char16_t c, size_t maxLength = STR_ALL);
const char* StrFindCharRev(const char* text, char c);
const char16_t* StrFindCharRevW(const char16_t* text, char16_t c);
const char* StrFind(const char* text, const char* part);
const char16_t* StrFindW(const char16_t* text, const char16_t* part);
const char* StrFindI(const char* text, const char* part);
const char16_t* StrFindIW(const char16_t* text, const char16_t* part);

u32 StrHash(const char* text, size_t maxLength = STR_ALL);
u32 StrHashW(const char16_t* text, size_t maxLength = STR_ALL);
u32 StrHashIW(const char16_t* text, size_t maxLength = STR_ALL);

// `end` receives the end of the number. The first two functions accept the prefixes 0x (hexadecimal) and 0 (octal).
s32 StrParseInt(const char* text, const char** end = nullptr);
s32 StrParseIntW(const char16_t* text, const char16_t** end = nullptr);
u32 StrParseUint(const char* text, const char** end = nullptr, int base = 10);
u32 StrParseUintW(const char16_t* text, const char16_t** end = nullptr, int base = 10);
f32 StrParseFloatW(const char16_t* text, const char16_t** end = nullptr);

// Return the length of the text in the buffer, without the terminator. Text that is too long is cut off.
u32 StrVPrintf(char* buffer, size_t capacity, const char* format, FormatArgs arguments);
u32 StrVPrintfW(char16_t* buffer, size_t capacity, const char16_t* format, FormatArgs arguments);
// These append to the text in the array. Its terminator is also an element of the array.
void StrArrayAppendVPrintf(TArray<char>& text, const char* format, FormatArgs arguments);
void StrArrayAppendVPrintfW(TArray<char16_t>& text, const char16_t* format, FormatArgs arguments);
std::string StrVFormat(const char* format, FormatArgs arguments);
std::u16string StrVFormatW(const char16_t* format, FormatArgs arguments);

// An array of format arguments, which exists until the end of the calling expression.
template <typename... Args>
struct FormatPack {
    FormatArg list[sizeof...(Args) + 1];
    explicit FormatPack(const Args&... arguments) : list{FormatArg(arguments)..., FormatArg(nullptr)} {}
    operator FormatArgs() const { return {list, sizeof...(Args)}; }
};

template <typename... Args>
u32 StrPrintf(char* buffer, size_t capacity, const char* format, const Args&... arguments) {
    return StrVPrintf(buffer, capacity, format, FormatPack<Args...>(arguments...));
}
template <typename... Args>
u32 StrPrintfW(char16_t* buffer, size_t capacity, const char16_t* format, const Args&... arguments) {
    return StrVPrintfW(buffer, capacity, format, FormatPack<Args...>(arguments...));
}
template <typename... Args>
void StrArrayAppendPrintf(TArray<char>& text, const char* format, const Args&... arguments) {
    StrArrayAppendVPrintf(text, format, FormatPack<Args...>(arguments...));
}
template <typename... Args>
void StrArrayAppendPrintfW(TArray<char16_t>& text, const char16_t* format, const Args&... arguments) {
    StrArrayAppendVPrintfW(text, format, FormatPack<Args...>(arguments...));
}
template <typename... Args>
std::string StrFormat(const char* format, const Args&... arguments) {
    return StrVFormat(format, FormatPack<Args...>(arguments...));
}
template <typename... Args>
std::u16string StrFormatW(const char16_t* format, const Args&... arguments) {
    return StrVFormatW(format, FormatPack<Args...>(arguments...));
}

// Reads the next token and moves the cursor past it. Returns false at the end of the text. If the double quote is one
// of the separators, tokens in quotes may contain separators.
bool StrTokenW(const char16_t** cursor, char16_t* buffer, size_t capacity, const char16_t* separators);
bool StrTokenArrayW(const char16_t** cursor, TArray<char16_t>& token, const char16_t* separators);

// Convert each UTF-16 unit separately, including the halves of surrogate pairs. Return the length without the
// terminator.
size_t StrToUtf8(char* buffer, const char16_t* text, size_t capacity);
size_t StrFromUtf8(char16_t* buffer, const char* text, size_t capacity);
std::string StrToUtf8(const char16_t* text);
std::u16string StrFromUtf8(const char* text);

// Convert one character. StrUtf8EncodeChar writes up to three bytes and returns their number. StrUtf8DecodeChar moves
// the cursor past the character, and returns 0 at the end of the text.
size_t StrUtf8EncodeChar(char* buffer, char16_t c);
char16_t StrUtf8DecodeChar(const char** cursor, const char* end = nullptr);

const char16_t* ProductGetName();         // "Tolvane"
const char16_t* ProductGetShortName();    // "Tv", the name of the program and archive files
u32 ProductGetBuildId();                  // sent to the servers
