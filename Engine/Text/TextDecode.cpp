#include "Base/rtl/Log.h"
#include "Engine/Text/TextContext.h"
#include "Engine/Text/TextFixup.h"
#include "Engine/Text/TextFormat.h"

namespace {

// Puts the texts of a coded string together, from the inside out, as a string of literal items.
class Resolver {
public:
    Resolver(TextContext& context, u32 language) : m_context(context), m_text(context.resolved), m_language(language) {}

    // False for a text that grows beyond all reason, as texts do that repeat a value and are values themselves.
    bool Run(const char16_t* coded) {
        m_text.Clear();
        TextReader reader(coded);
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
    static constexpr u32 SLOT_COUNT = 10;       // 1 to 6 for %num1% to %num6%, 7 to 9 for %str1% to %str3%

    // A value among the values of its text, which lie in m_text until the text is complete.
    struct Slot { u32 begin = 0, end = 0; };

    void Add(const char16_t* text, size_t count) {
        m_written += count;
        if (m_written <= MAX_WRITTEN)
            m_text.AddMany(text, count);
    }

    void AddItem(TextReader::Part part, TextReader& reader) {
        if (part == TextReader::Literal)
            Add(reader.characters.data(), reader.characters.size());
        else
            AddText(reader);
    }

    void AddText(TextReader& reader) {
        const u32 id = reader.id;
        const u64 key = reader.key;
        const u32 start = m_text.Count();
        Slot slots[SLOT_COUNT];
        for (;;) {
            const TextReader::Part part = reader.Next();
            if (part == TextReader::EndText)
                break;
            const u32 slot = reader.kind >= TextCoded1 ? reader.kind - TextCoded1 + TextStr1 : reader.kind;
            const u32 begin = m_text.Count();
            AddValue(part, reader);
            if (slot < SLOT_COUNT && slots[slot].end == 0)
                slots[slot] = {begin, m_text.Count()};
        }
        const u32 values = m_text.Count() - start;
        Fill(GetTemplate(id, key), slots);
        m_text.RemoveAt(start, values);
    }

    void AddValue(TextReader::Part part, TextReader& reader) {
        if (part == TextReader::Number)
            AddNumber(reader.number);
        else if (part == TextReader::String)
            Add(reader.characters.data(), reader.characters.size());
        else
            while ((part = reader.Next()) != TextReader::EndNested)
                AddItem(part, reader);
    }

    // With the marks from which the language rules make separators and the plural.
    void AddNumber(u32 value) {
        const std::string digits = std::to_string(value);
        for (size_t i = 0; i < digits.size(); ++i) {
            if (i > 0 && (digits.size() - i) % 3 == 0)
                Add(u"[sep]", 5);
            const char16_t digit = char16_t(digits[i]);
            Add(&digit, 1);
        }
        if (value == 1)
            Add(u"[sing]", 6);
        else
            Add(u"[plur]", 6);
    }

    std::u16string_view GetTemplate(u32 id, u64 key) {
        TArray<char16_t>& out = m_context.unpacked;
        out.Clear();
        if (m_written > MAX_WRITTEN)
            return {};
        if (!TextUnpack(*m_context.files.Find(m_language, id), key, out)) {
            LogPrintfOnce(LOG_ERROR, __FILE_NAME__, id, "Text: Text %u contains characters that are not allowed", id);
            out.Clear();
        }
        m_written += out.Count();
        return {out.Data(), out.Count()};
    }

    // "%name%" becomes the value of that name, "%%" a percent sign.
    void Fill(std::u16string_view text, const Slot (&slots)[SLOT_COUNT]) {
        while (!text.empty()) {
            const size_t plain = std::min(text.find(u'%'), text.size());
            Add(text.data(), plain);
            text.remove_prefix(plain);
            const size_t close = text.find(u'%', 1);
            if (close == text.npos)
                return;
            if (close == 1)
                Add(text.data(), 1);
            else if (const Slot slot = slots[FindSlot(text.substr(1, close - 1))]; slot.end > slot.begin)
                AddCopy(slot);
            text.remove_prefix(close + 1);
        }
    }

    static u32 FindSlot(std::u16string_view name) {
        if (name.size() != 4)
            return 0;
        const u32 digit = u32(name[3] - u'0');
        if (StrCompareNIW(name.data(), u"num", 3) == 0 && digit >= 1 && digit <= 6)
            return digit;
        if (StrCompareNIW(name.data(), u"str", 3) == 0 && digit >= 1 && digit <= 3)
            return TextStr1 - 1 + digit;
        return 0;
    }

    void AddCopy(Slot slot) {
        m_text.Reserve(m_text.Count() + slot.end - slot.begin);
        Add(m_text.Data() + slot.begin, slot.end - slot.begin);
    }

    TextContext&      m_context;
    TArray<char16_t>& m_text;
    const u32         m_language;
    size_t            m_written = 0;
};

} // namespace

static bool HasFiles(TextContext& context, const char16_t* coded, u32 language) {
    bool hasAll = true;
    TextReader reader(coded);
    for (TextReader::Part part; (part = reader.Next()) != TextReader::End;) {
        if (part == TextReader::Text && !context.files.Find(language, reader.id))
            hasAll = false;
    }
    return hasAll;
}

static void LogInvalid(std::u16string_view text) {
    constexpr size_t perLine = 8;
    LogPrintf(LOG_ERROR, "Invalid string:");
    for (; !text.empty(); text.remove_prefix(std::min(perLine, text.size())))
        LogPrintf(LOG_ERROR, "%s", TextFormatWords(text.substr(0, perLine)).c_str());
}

static bool IsShowable(char16_t c) {
    return c >= u' ' || c == u'\n';
}

// All files that the string needs are there.
static void Decode(TextContext& context, const TextRequest& request, const char16_t* coded) {
    TArray<char16_t> text = std::move(context.display);     // the callback may decode a text of its own
    text.Clear();
    if (Resolver(context, request.language).Run(coded)) {
        TextFixupRender(context.resolved.Data(), text, request.language, request.gender);
    } else {
        LogPrintf(LOG_ERROR, "Text: A coded string expands without end");
        text.Add(0);
    }
    if (!std::all_of(text.begin(), text.end() - 1, IsShowable)) {
        LogInvalid({text.Data(), text.Count() - 1});
        text[0] = 0;
    }
    request.callback(request.parameter, text.Data());
    context.display = std::move(text);
}

void TextDecodeAsync(const char16_t* coded, TextDecodeProc callback, void* parameter) {
    ASSERT(callback);
    TextContext& context = TextContext::Get();
    coded = TextCheckCoded(coded);
    TextRequest request{callback, parameter, context.language, context.gender};
    if (HasFiles(context, coded, request.language)) {
        Decode(context, request, coded);
        return;
    }
    request.coded = coded;
    context.waiting.push_back(std::move(request));
    TextTick(0);
}

void TextCancelDecode(TextDecodeProc callback, void* parameter) {
    const auto isMeant = [&](const TextRequest& r) { return r.callback == callback && r.parameter == parameter; };
    TextContext& context = TextContext::Get();
    context.waiting.remove_if(isMeant);
    context.ready.remove_if(isMeant);
}

// A callback may ask for texts, cancel requests and run the tick again. So each request leaves its list first.
void TextTick(u32 elapsedMs) {
    TextContext& context = TextContext::Get();
    if (context.files.Tick(elapsedMs))
        context.ready.splice(context.ready.end(), context.waiting);
    while (!context.ready.empty()) {
        std::list<TextRequest> request;
        request.splice(request.end(), context.ready, context.ready.begin());
        const char16_t* coded = request.front().coded.c_str();
        if (HasFiles(context, coded, request.front().language))
            Decode(context, request.front(), coded);
        else
            context.waiting.splice(context.waiting.end(), request);
    }
}
