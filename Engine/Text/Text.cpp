#include "Engine/Text/Text.h"

#include "Base/Platform/Prop.h"
#include "Base/rtl/Log.h"
#include "Engine/Text/TextContext.h"
#include "Engine/Text/TextFormat.h"

static const bool s_isRegistered = [] {
    PropRegisterDestroyer(PropText, [](void* context) { delete static_cast<TextContext*>(context); });
    return true;
}();

TextContext& TextContext::Get() {
    auto* context = static_cast<TextContext*>(PropGet(PropText));
    if (!context) {
        context = new TextContext;
        PropSet(PropText, context);
    }
    return *context;
}

void TextSetLanguage(u32 language) { TextContext::Get().language = language; }
u32  TextGetLanguage() { return TextContext::Get().language; }
void TextSetGender(u32 gender) { TextContext::Get().gender = gender; }

void TextSetStringTable(u32 count, const u32* securityBitmap) {
    TextContext& context = TextContext::Get();
    ASSERT(context.stringCount == 0 || context.stringCount == count);
    context.stringCount = count;
    context.securityBitmap = securityBitmap;
}

void TextSetLoadCallback(TextLoadProc load, u32 stringsPerFile) {
    TextContext::Get().files.SetLoadCallback(load, stringsPerFile);
}

void TextSetLanguageFiles(u32 language, u32 count, const char16_t* const* names) {
    TextContext::Get().files.SetLanguage(language, {names, count});
}

// Returns an empty array that is valid until the end of the frame.
static TArray<char16_t>& GetTempBuffer() {
    TextContext& context = TextContext::Get();
    if (context.freeBuffers.empty())
        context.freeBuffers.push_back(std::make_unique<TArray<char16_t>>(128));
    context.usedBuffers.push_back(std::move(context.freeBuffers.back()));
    context.freeBuffers.pop_back();
    context.usedBuffers.back()->Clear();
    return *context.usedBuffers.back();
}

void TextTrimTempBuffers() {
    constexpr size_t maxFreeBuffers = 16;
    TextContext& context = TextContext::Get();
    std::ranges::move(context.usedBuffers, std::back_inserter(context.freeBuffers));
    context.usedBuffers.clear();
    if (context.freeBuffers.size() > maxFreeBuffers)
        context.freeBuffers.resize(maxFreeBuffers);
}

// The nesting depth is limited because the string may come from a server.
static bool IsWellFormed(const char16_t* encoded, u32 maxDepth) {
    TextReader reader(encoded);
    for (;;) {
        const TextReader::Part part = reader.Next();
        if (part == TextReader::End)
            return true;
        if (part == TextReader::Malformed || reader.depth > maxDepth)
            return false;
    }
}

bool TextIsValidCoded(const char16_t* encoded) {
    constexpr u32 maxDepth = 64;
    return (*encoded & ~WORD_BIT_MORE) >= WORD_VALUE_BASE && IsWellFormed(encoded, maxDepth);
}

const char16_t* TextCheckEncoded(const char16_t* encoded) {
    static constexpr char16_t unknown[] = {WORD_VALUE_BASE + TextIdUnknown, TERM_FINAL};
    ASSERT(encoded);
    if (*encoded == TERM_FINAL || TextIsValidCoded(encoded))
        return encoded;
    constexpr size_t maxLoggedWords = 32;
    const std::u16string_view words = encoded;
    LogPrintfOnce(LOG_ERROR, __FILE_NAME__, __LINE__, "Text: Malformed encoded string of %u words: %s", words.size(),
                  TextFormatWords(words.substr(0, maxLoggedWords)).c_str());
    return unknown;
}

static void AddWords(TArray<char16_t>& result, std::u16string_view words) {
    result.AddMany(words.data(), words.size());
}

// Writes the most significant digit first.
static void AddNumber(TArray<char16_t>& result, u32 value, char16_t moreFlag = 0) {
    if (value >= WORD_VALUE_RANGE)
        AddNumber(result, value / WORD_VALUE_RANGE, WORD_BIT_MORE);
    result.Add(char16_t(moreFlag | (WORD_VALUE_BASE + value % WORD_VALUE_RANGE)));
}

// Adds plain text, such as the name of a player or a file. Escapes the characters that mark tags, and skips characters
// that aren't allowed in strings.
static void AddCharacters(TArray<char16_t>& result, const char16_t* text) {
    for (; *text; ++text) {
        if (*text == u'[' || *text == u'\\' || *text == u']')
            result.Add(u'\\');
        if (*text >= STRING_CHAR_FIRST)
            result.Add(*text);
    }
}

static bool IsPlainText(u32 kind) { return kind >= TextStr1 && kind <= TextStr3; }
static bool IsText(u32 kind) { return IsPlainText(kind) || (kind >= TextEncoded1 && kind <= TextEncoded3); }

static void AddArgs(TArray<char16_t>& result, TextArgs args) {
    for (const TextArg& arg : args) {
        result.Add(char16_t(WORD_VALUE_BASE + arg.kind));
        if (!arg.text) {
            ASSERT(!IsText(arg.kind));
            AddNumber(result, arg.number);
            continue;
        }
        if (IsPlainText(arg.kind))
            AddCharacters(result, arg.text);
        else
            AddWords(result, TextCheckEncoded(arg.text));
        result.Add(TERM_NESTED);
    }
}

// Replaces the terminator of the string in the array with a separator, so that another item can be added.
static void BeginItem(TArray<char16_t>& result) {
    ASSERT(result.IsEmpty() || result.Last() == TERM_FINAL);
    if (result.Count() > 1)
        result.Last() = CONCAT_ENCODED;
    else
        result.Clear();
}

static const char16_t* Terminate(TArray<char16_t>& result) {
    result.Add(TERM_FINAL);
    ASSERT(IsWellFormed(result.Data(), ~0u));
    return result.Data();
}

static bool IsEncrypted(u32 id) {
    const TextContext& context = TextContext::Get();
    return context.securityBitmap && id < context.stringCount && context.securityBitmap[id / 32] >> id % 32 & 1;
}

const char16_t* TextAppendIdToArgs(TArray<char16_t>& result, u32 id, TextArgs args) {
    BeginItem(result);
    if (IsEncrypted(id)) {
        LogPrintf(LOG_ERROR, "Text: Encoding encrypted string (%u). Check this string's security field.", id);
        id = TextIdUnknown;
    }
    AddNumber(result, id);
    AddArgs(result, args);
    return Terminate(result);
}

const char16_t* TextAppendCodedTo(TArray<char16_t>& result, const char16_t* encoded) {
    const std::u16string_view words = TextCheckEncoded(encoded);
    if (words.empty() && !result.IsEmpty())
        return result.Data();
    BeginItem(result);
    AddWords(result, words);
    return Terminate(result);
}

const char16_t* TextAppendIdTo(TArray<char16_t>& result, u32 id) { return TextAppendIdToArgs(result, id, {}); }
const char16_t* TextEncodeIdTo(TArray<char16_t>& result, u32 id) { return TextEncodeIdToArgs(result, id, {}); }
const char16_t* TextEncodeIdToArgs(TArray<char16_t>& result, u32 id, TextArgs args) {
    result.Clear();
    return TextAppendIdToArgs(result, id, args);
}

const char16_t* TextEncodeId(u32 id) { return TextAppendIdToArgs(GetTempBuffer(), id, {}); }
const char16_t* TextEncodeIdArgs(u32 id, TextArgs args) { return TextAppendIdToArgs(GetTempBuffer(), id, args); }

const char16_t* TextEncodeCodedArgs(const char16_t* encoded, TextArgs args) {
    TArray<char16_t>& result = GetTempBuffer();
    TextReader reader(TextCheckEncoded(encoded));
    if (reader.Next() != TextReader::Text)
        return TextAppendIdToArgs(result, TextIdUnknown, args);
    AddWords(result, reader.Words());
    AddArgs(result, args);
    return Terminate(result);
}

const char16_t* TextAppendId(const char16_t* encoded, u32 id) { return TextAppendIdArgs(encoded, id, {}); }
const char16_t* TextAppendIdArgs(const char16_t* encoded, u32 id, TextArgs args) {
    TArray<char16_t>& result = GetTempBuffer();
    TextAppendCodedTo(result, encoded);
    return TextAppendIdToArgs(result, id, args);
}

const char16_t* TextConcat(const char16_t* first, const char16_t* second) {
    TArray<char16_t>& result = GetTempBuffer();
    TextAppendCodedTo(result, first);
    return TextAppendCodedTo(result, second);
}

const char16_t* TextMapArgs(const char16_t* encoded, TextNumber first, TextNumber last, TextMapProc map) {
    ASSERT(first <= last && last - first <= TextEncoded3 - TextEncoded1);
    TArray<char16_t>& result = GetTempBuffer();
    TextReader reader(TextCheckEncoded(encoded));
    for (TextReader::Part part = reader.Next(); part != TextReader::End; part = reader.Next()) {
        const bool isReplaced = part == TextReader::Number && reader.kind >= first && reader.kind <= last;
        if (!isReplaced) {
            AddWords(result, reader.Words());
            continue;
        }
        const u32 index = reader.kind - first;
        const char16_t* mapped = map(reader.number);
        const u32 newKind = mapped ? TextEncoded1 + index : TextStr1 + index;   // if it is null, insert empty text
        result.Add(char16_t(WORD_VALUE_BASE + newKind));
        if (mapped)
            AddWords(result, mapped);
        result.Add(TERM_NESTED);
    }
    result.Add(TERM_FINAL);
    return TextCheckEncoded(result.Data());
}
