#include "Base/rtl/Log.h"
#include "Engine/Text/TextContext.h"
#include "Engine/Text/TextFixup.h"
#include "Engine/Text/TextFormat.h"

namespace {

// Converts an encoded string to one that consists of literal items, by inserting its values into the strings of the
// string files. Nested strings are converted first.
class Resolver {
public:
    Resolver(TextContext& context, u32 language) : m_context(context), m_text(context.resolved), m_language(language) {}

    // Returns false if the result is too long. The length can grow exponentially if strings are nested and each of them
    // inserts its value several times.
    bool Run(const char16_t* encoded) {
        m_text.Clear();
        TextReader reader(encoded);
        for (;;) {
            const TextReader::Part part = reader.Next();
            if (part == TextReader::End)
                break;
            m_text.Add(CONCAT_LITERAL);
            AddItem(part, reader);
            m_text.Add(TERM_NESTED);
        }
        m_text.Add(TERM_FINAL);
        return m_written <= MAX_WRITTEN;
    }

private:
    static constexpr u32 MAX_WRITTEN = 1 << 20;
    // The values of a string have these indices: 1 to 6 for %num1% to %num6%, and 7 to 9 for %str1% to %str3%. Index 0
    // stands for unknown names, and its value is always empty.
    static constexpr u32 VALUE_COUNT = 10;

    // Where a value of a string is in m_text. The values stay there until the string is complete.
    struct Value { u32 begin = 0, end = 0; };

    void Add(std::u16string_view text) {
        m_written += text.size();
        if (m_written <= MAX_WRITTEN)
            m_text.AddMany(text.data(), text.size());
    }

    void AddItem(TextReader::Part part, TextReader& reader) {
        if (part == TextReader::Literal)
            Add(reader.characters);
        else
            AddText(reader);
    }

    // Plain text and encoded strings share the placeholders %str1% to %str3%, and therefore also the indices.
    static u32 GetValueIndex(u32 kind) {
        const bool isEncodedString = kind >= TextEncoded1;
        return isEncodedString ? kind - TextEncoded1 + TextStr1 : kind;
    }

    // Reads the values of a string, and adds them to m_text. If several have the same name, the first one counts.
    void AddValues(TextReader& reader, Value (&values)[VALUE_COUNT]) {
        for (TextReader::Part part = reader.Next(); part != TextReader::EndText; part = reader.Next()) {
            const u32 index = GetValueIndex(reader.kind);
            const u32 begin = m_text.Count();
            AddValue(part, reader);
            const bool isKnown = index < VALUE_COUNT;
            if (isKnown && values[index].end == 0)
                values[index] = {begin, m_text.Count()};
        }
    }

    // Adds a string from the string files. Its values are added first, so m_text then ends with "[values][string with
    // the values inserted]". Finally, the part with the values is removed.
    void AddText(TextReader& reader) {
        const u32 id = reader.id;
        const u64 key = reader.key;
        const u32 valuesStart = m_text.Count();
        Value values[VALUE_COUNT];
        AddValues(reader, values);
        const u32 valuesLength = m_text.Count() - valuesStart;
        AddFilledText(LoadText(id, key), values);
        m_text.RemoveAt(valuesStart, valuesLength);
    }

    void AddValue(TextReader::Part part, TextReader& reader) {
        if (part == TextReader::Number) {
            AddNumber(reader.number);
        } else if (part == TextReader::String) {
            Add(reader.characters);
        } else {
            for (TextReader::Part item = reader.Next(); item != TextReader::EndNested; item = reader.Next())
                AddItem(item, reader);
        }
    }

    // Also adds tags for TextFixup.cpp, which inserts separators there and chooses between singular and plural.
    void AddNumber(u32 value) {
        const std::string digits = std::to_string(value);
        for (size_t i = 0; i < digits.size(); ++i) {
            const size_t remainingCount = digits.size() - i;
            if (i > 0 && remainingCount % 3 == 0)
                Add(u"[sep]");
            const char16_t digit = char16_t(digits[i]);
            Add({&digit, 1});
        }
        Add(value == 1 ? u"[sing]" : u"[plur]");
    }

    std::u16string_view LoadText(u32 id, u64 key) {
        TArray<char16_t>& text = m_context.unpacked;
        text.Clear();
        if (m_written > MAX_WRITTEN)
            return {};
        if (!TextUnpack(*m_context.files.Find(m_language, id), key, text)) {
            LogPrintfOnce(LOG_ERROR, __FILE_NAME__, id, "Text: Text %u contains characters that are not allowed", id);
            text.Clear();
        }
        m_written += text.Count();
        return {text.Data(), text.Count()};
    }

    // Adds a string. Replaces "%name%" with the value of that name, and "%%" with a percent sign.
    void AddFilledText(std::u16string_view text, const Value (&values)[VALUE_COUNT]) {
        while (!text.empty()) {
            const size_t plainLength = std::min(text.find(u'%'), text.size());
            Add(text.substr(0, plainLength));
            text.remove_prefix(plainLength);
            const size_t end = text.find(u'%', 1);
            if (end == text.npos)
                return;
            if (end == 1) {
                Add(u"%");
            } else {
                const Value value = values[FindValue(text.substr(1, end - 1))];
                if (value.end > value.begin)
                    AddCopy(value);
            }
            text.remove_prefix(end + 1);
        }
    }

    // Returns the index of a value, or 0 if the name is unknown.
    static u32 FindValue(std::u16string_view name) {
        if (name.size() != 4)
            return 0;
        const u32 digit = u32(name[3] - u'0');
        if (StrCompareNIW(name.data(), u"num", 3) == 0 && digit >= 1 && digit <= 6)
            return digit;
        if (StrCompareNIW(name.data(), u"str", 3) == 0 && digit >= 1 && digit <= 3)
            return TextStr1 - 1 + digit;
        return 0;
    }

    // Copies a part of m_text to its end. Reserves the memory first, so that the source doesn't move.
    void AddCopy(Value value) {
        m_text.Reserve(m_text.Count() + value.end - value.begin);
        Add({m_text.Data() + value.begin, value.end - value.begin});
    }

    TextContext&      m_context;
    TArray<char16_t>& m_text;
    const u32         m_language;
    size_t            m_written = 0;
};

} // namespace

// Checks all strings even if a file is missing, so that all missing files begin to load.
static bool HasFiles(TextContext& context, const char16_t* encoded, u32 language) {
    bool hasAll = true;
    TextReader reader(encoded);
    for (TextReader::Part part = reader.Next(); part != TextReader::End; part = reader.Next()) {
        if (part == TextReader::Text && !context.files.Find(language, reader.id))
            hasAll = false;
    }
    return hasAll;
}

static void LogInvalid(std::u16string_view text) {
    constexpr size_t wordsPerLine = 8;
    LogPrintf(LOG_ERROR, "Invalid string:");
    for (; !text.empty(); text.remove_prefix(std::min(wordsPerLine, text.size())))
        LogPrintf(LOG_ERROR, "%s", TextFormatWords(text.substr(0, wordsPerLine)).c_str());
}

static bool IsDisplayable(char16_t c) {
    return c >= u' ' || c == u'\n';
}

// Decodes a string whose files are loaded, and calls the callback. `text` borrows the memory of `context.display` and
// returns it at the end. The callback may decode another string, which then gets memory of its own.
static void Decode(TextContext& context, const TextRequest& request, const char16_t* encoded) {
    TArray<char16_t> text = std::move(context.display);
    text.Clear();
    if (Resolver(context, request.language).Run(encoded)) {
        TextFixupRender(context.resolved.Data(), text, request.language, request.gender);
    } else {
        LogPrintf(LOG_ERROR, "Text: An encoded string becomes too long when its values are inserted");
        text.Add(0);
    }
    // The last character is the terminator.
    if (!std::all_of(text.begin(), text.end() - 1, IsDisplayable)) {
        LogInvalid({text.Data(), text.Count() - 1});
        text[0] = 0;
    }
    request.callback(request.parameter, text.Data());
    context.display = std::move(text);
}

void TextDecodeAsync(const char16_t* encoded, TextDecodeProc callback, void* parameter) {
    ASSERT(callback);
    TextContext& context = TextContext::Get();
    encoded = TextCheckEncoded(encoded);
    TextRequest request{callback, parameter, context.language, context.gender};
    if (HasFiles(context, encoded, request.language)) {
        Decode(context, request, encoded);
        return;
    }
    request.encoded = encoded;
    context.waiting.push_back(std::move(request));
    TextTick(0);                        // begins to load the files
}

void TextCancelDecode(TextDecodeProc callback, void* parameter) {
    const auto isCancelled = [&](const TextRequest& request) {
        return request.callback == callback && request.parameter == parameter;
    };
    TextContext& context = TextContext::Get();
    context.waiting.remove_if(isCancelled);
    context.ready.remove_if(isCancelled);
}

// Callbacks may request strings, cancel requests and call this function. So each request is removed from its list
// before its callback is called.
void TextTick(u32 elapsedMs) {
    TextContext& context = TextContext::Get();
    if (context.files.Tick(elapsedMs))
        context.ready.splice(context.ready.end(), context.waiting);
    while (!context.ready.empty()) {
        std::list<TextRequest> request;     // a list, so that the request is moved without being copied
        request.splice(request.end(), context.ready, context.ready.begin());
        const char16_t* encoded = request.front().encoded.c_str();
        if (HasFiles(context, encoded, request.front().language))
            Decode(context, request.front(), encoded);
        else
            context.waiting.splice(context.waiting.end(), request);
    }
}
