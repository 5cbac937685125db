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

static TArray<char16_t>& TakeBuffer() {
    TextContext& context = TextContext::Get();
    if (context.freeBuffers.empty())
        context.freeBuffers.push_back(std::make_unique<TArray<char16_t>>(128));
    context.usedBuffers.push_back(std::move(context.freeBuffers.back()));
    context.freeBuffers.pop_back();
    context.usedBuffers.back()->Clear();
    return *context.usedBuffers.back();
}

void TextTrimTempBuffers() {
    constexpr size_t keptBuffers = 16;
    TextContext& context = TextContext::Get();
    std::ranges::move(context.usedBuffers, std::back_inserter(context.freeBuffers));
    context.usedBuffers.clear();
    if (context.freeBuffers.size() > keptBuffers)
        context.freeBuffers.resize(keptBuffers);
}

// A server decides what it sends, so the depth to which strings may be nested has a limit.
static bool IsWellFormed(const char16_t* coded, u32 maxDepth) {
    TextReader reader(coded);
    for (;;) {
        const TextReader::Part part = reader.Next();
        if (part == TextReader::End)
            return true;
        if (part == TextReader::Malformed || reader.depth > maxDepth)
            return false;
    }
}

bool TextIsValidCoded(const char16_t* coded) {
    constexpr u32 maxDepth = 64;
    return (*coded & ~WORD_BIT_MORE) >= WORD_VALUE_BASE && IsWellFormed(coded, maxDepth);
}

const char16_t* TextCheckCoded(const char16_t* coded) {
    static constexpr char16_t unknown[] = {WORD_VALUE_BASE + TextIdUnknown, TERM_FINAL};
    ASSERT(coded);
    if (*coded == TERM_FINAL || TextIsValidCoded(coded))
        return coded;
    constexpr size_t shownWords = 32;
    const std::u16string_view words = coded;
    LogPrintfOnce(LOG_ERROR, __FILE_NAME__, __LINE__, "Text: Malformed coded string of %u words: %s", words.size(),
                  TextFormatWords(words.substr(0, shownWords)).c_str());
    return unknown;
}

static void AddWords(TArray<char16_t>& out, std::u16string_view words) {
    out.AddMany(words.data(), words.size());
}

static void AddNumber(TArray<char16_t>& out, u32 value, char16_t more = 0) {
    if (value >= WORD_VALUE_RANGE)
        AddNumber(out, value / WORD_VALUE_RANGE, WORD_BIT_MORE);
    out.Add(char16_t(more | (WORD_VALUE_BASE + value % WORD_VALUE_RANGE)));
}

// What no text may hold is left out: a player's name or a file name can bring it.
static void AddCharacters(TArray<char16_t>& out, const char16_t* text) {
    for (; *text; ++text) {
        if (*text == u'[' || *text == u'\\' || *text == u']')
            out.Add(u'\\');
        if (*text >= STRING_CHAR_FIRST)
            out.Add(*text);
    }
}

static void AddArgs(TArray<char16_t>& out, TextArgs args) {
    for (const TextArg& arg : args) {
        out.Add(char16_t(WORD_VALUE_BASE + arg.kind));
        if (!arg.text) {
            ASSERT(arg.kind < TextStr1 || arg.kind > TextCoded3);
            AddNumber(out, arg.number);
            continue;
        }
        if (arg.kind < TextCoded1)
            AddCharacters(out, arg.text);
        else
            AddWords(out, TextCheckCoded(arg.text));
        out.Add(TERM_NESTED);
    }
}

// Opens the string in the array for another item.
static void BeginItem(TArray<char16_t>& out) {
    ASSERT(out.IsEmpty() || out.Last() == TERM_FINAL);
    if (out.Count() > 1)
        out.Last() = CONCAT_CODED;
    else
        out.Clear();
}

static const char16_t* End(TArray<char16_t>& out) {
    out.Add(TERM_FINAL);
    ASSERT(IsWellFormed(out.Data(), ~0u));
    return out.Data();
}

static bool IsSecured(u32 id) {
    const TextContext& context = TextContext::Get();
    return context.securityBitmap && id < context.stringCount && context.securityBitmap[id / 32] >> id % 32 & 1;
}

const char16_t* TextAppendIdToArgs(TArray<char16_t>& out, u32 id, TextArgs args) {
    BeginItem(out);
    if (IsSecured(id)) {
        LogPrintf(LOG_ERROR, "Text: Encoding encrypted string (%u). Check this string's security field.", id);
        id = TextIdUnknown;
    }
    AddNumber(out, id);
    AddArgs(out, args);
    return End(out);
}

const char16_t* TextAppendCodedTo(TArray<char16_t>& out, const char16_t* coded) {
    const std::u16string_view words = TextCheckCoded(coded);
    if (words.empty() && !out.IsEmpty())
        return out.Data();
    BeginItem(out);
    AddWords(out, words);
    return End(out);
}

const char16_t* TextAppendIdTo(TArray<char16_t>& out, u32 id) { return TextAppendIdToArgs(out, id, {}); }
const char16_t* TextEncodeIdTo(TArray<char16_t>& out, u32 id) { return TextEncodeIdToArgs(out, id, {}); }
const char16_t* TextEncodeIdToArgs(TArray<char16_t>& out, u32 id, TextArgs args) {
    out.Clear();
    return TextAppendIdToArgs(out, id, args);
}

const char16_t* TextEncodeId(u32 id) { return TextAppendIdToArgs(TakeBuffer(), id, {}); }
const char16_t* TextEncodeIdArgs(u32 id, TextArgs args) { return TextAppendIdToArgs(TakeBuffer(), id, args); }

const char16_t* TextEncodeCodedArgs(const char16_t* coded, TextArgs args) {
    TArray<char16_t>& out = TakeBuffer();
    TextReader reader(TextCheckCoded(coded));
    if (reader.Next() != TextReader::Text)
        return TextAppendIdToArgs(out, TextIdUnknown, args);
    AddWords(out, reader.Words());
    AddArgs(out, args);
    return End(out);
}

const char16_t* TextAppendId(const char16_t* coded, u32 id) { return TextAppendIdArgs(coded, id, {}); }
const char16_t* TextAppendIdArgs(const char16_t* coded, u32 id, TextArgs args) {
    TArray<char16_t>& out = TakeBuffer();
    TextAppendCodedTo(out, coded);
    return TextAppendIdToArgs(out, id, args);
}

const char16_t* TextConcat(const char16_t* first, const char16_t* second) {
    TArray<char16_t>& out = TakeBuffer();
    TextAppendCodedTo(out, first);
    return TextAppendCodedTo(out, second);
}

const char16_t* TextMapArgs(const char16_t* coded, TextNumber first, TextNumber last, TextMapProc map) {
    ASSERT(first <= last && last - first <= TextCoded3 - TextCoded1);
    TArray<char16_t>& out = TakeBuffer();
    TextReader reader(TextCheckCoded(coded));
    for (TextReader::Part part; (part = reader.Next()) != TextReader::End;) {
        if (part != TextReader::Number || reader.kind < first || reader.kind > last) {
            AddWords(out, reader.Words());
            continue;
        }
        const char16_t* name = map(reader.number);
        out.Add(char16_t(WORD_VALUE_BASE + (name ? u32(TextCoded1) : u32(TextStr1)) + reader.kind - first));
        if (name)
            AddWords(out, name);
        out.Add(TERM_NESTED);
    }
    out.Add(TERM_FINAL);
    return TextCheckCoded(out.Data());
}
