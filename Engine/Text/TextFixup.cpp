#include "Engine/Text/TextFixup.h"

#include "Base/rtl/Log.h"
#include "Engine/Text/Text.h"
#include "Engine/Text/TextFormat.h"

#include <algorithm>
#include <array>
#include <span>
#include <vector>

using std::u16string_view;

namespace {

// The grammatical properties of nouns. In the strings, a tag beside the noun states them, such as "[f]".
enum NounProperty : u8 {
    Masculine, Feminine, Neuter, MasculinePlural, FemininePlural, NeuterPlural,
    Plural, Singular,
    PluralNumber,               // a number other than 1; affects an article only if no word is between them
    Proper,
    WithoutArticle,
    WithoutSeparator,           // for numbers that identify something, such as a year
    MaleText, FemaleText,       // replace the requested gender
};

enum class TagType : u8 { Boundary, Symbol, Form, Noun, Article };
enum class Position : u8 { Anywhere, StartsWord, FollowsWord };
constexpr u32 ANY_LANGUAGE = TextLanguages;

class Renderer;
struct Tag {
    u32      hash;              // of the name
    u32      language;
    TagType  type;
    Position position;
    u32      value = 0;         // a NounProperty, or a row of the language's forms
    // Writes the text that replaces the tag.
    void (Renderer::*render)(size_t index, const Tag& tag) = nullptr;
    const char16_t* form = nullptr;
};

// A part of the text: a tag, markup, a word, or the characters between words.
struct Run {
    enum Type : u8 { TagRun, MarkupRun, WordRun, SeparatorRun } type;
    u16string_view text;
    const Tag*     tag = nullptr;

    bool Has(NounProperty property) const { return tag && tag->type == TagType::Noun && tag->value == property; }
    bool HasGender() const { return tag && tag->type == TagType::Noun && tag->value <= NeuterPlural; }
    // Returns true for a noun in the plural. PluralNumber isn't one: it belongs to a number.
    bool HasPlural() const {
        return tag && tag->type == TagType::Noun && tag->value >= MasculinePlural && tag->value <= Plural;
    }
};

bool IsDigit(char16_t c) { return c >= u'0' && c <= u'9'; }
bool IsWordChar(char16_t c) {
    return IsDigit(c) || (c >= u'A' && c <= u'Z') || (c >= u'a' && c <= u'z') || c >= 0xC0;
}
bool IsOneOf(char16_t c, u16string_view set) { return set.find(c) != set.npos; }
constexpr u16string_view ITALIAN_VOWELS = u"aeiouàäèëìïòöùü";

class Renderer {
public:
    Renderer(TArray<char16_t>& output, u32 language, u32 gender)
        : m_output(output), m_outputStart(output.Count()), m_language(language), m_isFemale(gender == 1) {}

    void Render(u16string_view text);

    // Each of these writes the text for the tag at this index of m_runs.
    void WriteSymbol(size_t, const Tag& tag) { Add(tag.form); }
    void WriteSeparator(size_t index, const Tag&);
    void WriteFemaleForm(size_t index, const Tag&);
    void WritePluralForm(size_t index, const Tag&);
    void WritePluralEnding(size_t index, const Tag& tag);
    void WriteEnglishThe(size_t index, const Tag&);
    void WriteEnglishAn(size_t index, const Tag&);
    void WriteFrenchUn(size_t index, const Tag&);
    void WriteFrenchLe(size_t index, const Tag&);
    void WriteFrenchAux(size_t index, const Tag&);
    void WriteGermanArticle(size_t index, const Tag& tag);
    void WriteItalianArticle(size_t index, const Tag& tag);
    void WriteItalianEnding(size_t index, const Tag& tag);
    void WriteSpanishArticle(size_t index, const Tag& tag);
    void WriteKoreanParticle(size_t index, const Tag& tag);

private:
    void Split(u16string_view text);
    void SplitOffTag(u16string_view& text);
    void SplitOffMarkup(u16string_view& text);
    void AddRun(Run::Type type, u16string_view& text, size_t length);
    void AddTag(u16string_view& text, size_t length);
    void AddUnescaped(u16string_view text);

    void Add(u16string_view text) { m_output.AddMany(text.data(), text.size()); }
    void AddArticle(size_t index, u16string_view article);
    void ReplaceLastWord(u16string_view word);

    std::span<const Run> GetPhrase(size_t articleIndex) const;
    bool PhraseHas(size_t articleIndex, NounProperty property) const;
    NounProperty GetPhraseGender(size_t articleIndex) const;
    bool IsPhrasePlural(size_t articleIndex) const;
    NounProperty GetPhraseForm(size_t articleIndex) const;
    bool FollowsPlural(size_t index) const;
    // The first letters of a word, as many as the rules need
    using Letters = std::array<char16_t, 5>;
    Letters GetNextWord(size_t index) const;

    TArray<char16_t>& m_output;
    const u32         m_outputStart;
    const u32         m_language;
    bool              m_isFemale;
    std::vector<Run>  m_runs;
    u16string_view    m_text;                   // for error messages
    bool              m_isInWord = false;       // during Split: the last characters belong to a word
};

// Returns all tags: first those of each language, then those that apply to every language.
std::span<const Tag> GetTags() {
    using R = Renderer;
    using enum TagType;
    using enum Position;
    const auto Hash = [](const char16_t* name) { return StrHashIW(name); };
    static const Tag tags[] = {
        {Hash(u"the"), TextEnglish, Article, Anywhere, 0, &R::WriteEnglishThe},
        {Hash(u"an"), TextEnglish, Article, Anywhere, 0, &R::WriteEnglishAn},
        {Hash(u"s"), TextEnglish, Form, FollowsWord, 0, &R::WritePluralEnding, u"s"},

        {Hash(u"un"), TextFrench, Article, Anywhere, 0, &R::WriteFrenchUn},
        {Hash(u"le"), TextFrench, Article, Anywhere, 0, &R::WriteFrenchLe},
        {Hash(u"s"), TextFrench, Form, FollowsWord, 0, &R::WritePluralEnding, u"s"},
        {Hash(u"x"), TextFrench, Form, FollowsWord, 0, &R::WritePluralEnding, u"x"},
        {Hash(u"al"), TextFrench, Form, FollowsWord, 0, &R::WriteFrenchAux},

        {Hash(u"der"), TextGerman, Article, Anywhere, 0, &R::WriteGermanArticle},
        {Hash(u"den"), TextGerman, Article, Anywhere, 1, &R::WriteGermanArticle},
        {Hash(u"dem"), TextGerman, Article, Anywhere, 2, &R::WriteGermanArticle},
        {Hash(u"des"), TextGerman, Article, Anywhere, 3, &R::WriteGermanArticle},
        {Hash(u"ein"), TextGerman, Article, Anywhere, 4, &R::WriteGermanArticle},
        {Hash(u"einen"), TextGerman, Article, Anywhere, 5, &R::WriteGermanArticle},
        {Hash(u"einem"), TextGerman, Article, Anywhere, 6, &R::WriteGermanArticle},
        {Hash(u"eines"), TextGerman, Article, Anywhere, 7, &R::WriteGermanArticle},
        {Hash(u"e"), TextGerman, Form, FollowsWord, 0, &R::WritePluralEnding, u"e"},
        {Hash(u"en"), TextGerman, Form, FollowsWord, 0, &R::WritePluralEnding, u"en"},
        {Hash(u"er"), TextGerman, Form, FollowsWord, 0, &R::WritePluralEnding, u"er"},
        {Hash(u"n"), TextGerman, Form, FollowsWord, 0, &R::WritePluralEnding, u"n"},
        {Hash(u"s"), TextGerman, Form, FollowsWord, 0, &R::WritePluralEnding, u"s"},

        {Hash(u"un"), TextItalian, Article, Anywhere, 0, &R::WriteItalianArticle},
        {Hash(u"il"), TextItalian, Article, Anywhere, 3, &R::WriteItalianArticle},
        {Hash(u"e"), TextItalian, Form, FollowsWord, 0, &R::WriteItalianEnding, u"e"},
        {Hash(u"a"), TextItalian, Form, FollowsWord, 0, &R::WriteItalianEnding, u"a"},
        {Hash(u"i"), TextItalian, Form, FollowsWord, 0, &R::WriteItalianEnding, u"i"},
        {Hash(u"hi"), TextItalian, Form, FollowsWord, 0, &R::WriteItalianEnding, u"hi"},
        {Hash(u"_"), TextItalian, Form, FollowsWord, 0, &R::WriteItalianEnding, u""},

        {Hash(u"un"), TextSpanish, Article, Anywhere, 0, &R::WriteSpanishArticle},
        {Hash(u"el"), TextSpanish, Article, Anywhere, 1, &R::WriteSpanishArticle},
        {Hash(u"s"), TextSpanish, Form, FollowsWord, 0, &R::WritePluralEnding, u"s"},
        {Hash(u"es"), TextSpanish, Form, FollowsWord, 0, &R::WritePluralEnding, u"es"},

        {Hash(u"이가"), TextKorean, Form, Anywhere, 0, &R::WriteKoreanParticle},
        {Hash(u"은는"), TextKorean, Form, Anywhere, 1, &R::WriteKoreanParticle},
        {Hash(u"을를"), TextKorean, Form, Anywhere, 2, &R::WriteKoreanParticle},
        {Hash(u"과와"), TextKorean, Form, Anywhere, 3, &R::WriteKoreanParticle},
        {Hash(u"으로로"), TextKorean, Form, Anywhere, 4, &R::WriteKoreanParticle},

        {Hash(u"m"), ANY_LANGUAGE, Noun, StartsWord, Masculine},
        {Hash(u"f"), ANY_LANGUAGE, Noun, StartsWord, Feminine},
        {Hash(u"n"), ANY_LANGUAGE, Noun, StartsWord, Neuter},
        {Hash(u"pm"), ANY_LANGUAGE, Noun, StartsWord, MasculinePlural},
        {Hash(u"pf"), ANY_LANGUAGE, Noun, StartsWord, FemininePlural},
        {Hash(u"pn"), ANY_LANGUAGE, Noun, StartsWord, NeuterPlural},
        {Hash(u"p"), ANY_LANGUAGE, Noun, StartsWord, Plural},
        {Hash(u"sing"), ANY_LANGUAGE, Noun, Anywhere, Singular},
        {Hash(u"plur"), ANY_LANGUAGE, Noun, Anywhere, PluralNumber},
        {Hash(u"proper"), ANY_LANGUAGE, Noun, StartsWord, Proper},
        {Hash(u"u"), ANY_LANGUAGE, Noun, StartsWord, WithoutArticle},
        {Hash(u"nosep"), ANY_LANGUAGE, Noun, StartsWord, WithoutSeparator},
        {0x0477E01A, ANY_LANGUAGE, Noun, StartsWord, MaleText},      // the names of these two are unknown
        {0x7E23DCAA, ANY_LANGUAGE, Noun, StartsWord, FemaleText},

        {Hash(u"b"), ANY_LANGUAGE, Boundary, Anywhere},
        {Hash(u"null"), ANY_LANGUAGE, Symbol, Anywhere},
        {Hash(u"lbracket"), ANY_LANGUAGE, Symbol, Anywhere, 0, &R::WriteSymbol, u"["},
        {Hash(u"rbracket"), ANY_LANGUAGE, Symbol, Anywhere, 0, &R::WriteSymbol, u"]"},
        {Hash(u"sep"), ANY_LANGUAGE, Symbol, Anywhere, 0, &R::WriteSeparator},
        {Hash(u"f:\""), ANY_LANGUAGE, Form, FollowsWord, 0, &R::WriteFemaleForm},
        {Hash(u"\""), ANY_LANGUAGE, Form, FollowsWord, 0, &R::WritePluralForm},
        {Hash(u"pl:\""), ANY_LANGUAGE, Form, FollowsWord, 0, &R::WritePluralForm},
    };
    return tags;
}

// Two tags can have the same name. For example, "[n]" marks a neuter noun at the start of a word, but is the German
// plural ending "n" after a word. The position decides which one is meant.
const Tag* FindTag(u32 hash, u32 language, Position position) {
    for (const Tag& tag : GetTags()) {
        if (tag.hash != hash)
            continue;
        const bool isForLanguage = tag.language == language || tag.language == ANY_LANGUAGE;
        const bool isForPosition = tag.position == position || tag.position == Position::Anywhere;
        if (isForLanguage && isForPosition)
            return &tag;
    }
    return nullptr;
}

void Renderer::Render(u16string_view text) {
    Split(text);
    // A tag in the text can replace the requested gender.
    for (const Run& run : m_runs) {
        if (run.Has(MaleText) || run.Has(FemaleText)) {
            m_isFemale = run.Has(FemaleText);
            break;
        }
    }
    for (size_t i = 0; i < m_runs.size(); ++i) {
        const Tag* tag = m_runs[i].tag;
        if (!tag)
            AddUnescaped(m_runs[i].text);
        else if (tag->render)
            (this->*tag->render)(i, *tag);
    }
}

// Divides the text into runs.
void Renderer::Split(u16string_view text) {
    m_text = text;
    while (!text.empty()) {
        const char16_t c = text[0];
        // A backslash before TERM_NESTED is the last character of its item, so it doesn't escape anything.
        const bool isEscape = c == u'\\' && text.size() > 1 && text[1] != TERM_NESTED;
        if (c == u'[')
            SplitOffTag(text);
        else if (c == u'<')
            SplitOffMarkup(text);
        else if (isEscape)
            AddRun(Run::SeparatorRun, text, 2);
        else
            AddRun(IsWordChar(c) ? Run::WordRun : Run::SeparatorRun, text, 1);
    }
}

// Adds the tag at the start of the text. If it isn't closed within its literal item, the item is copied as it is.
void Renderer::SplitOffTag(u16string_view& text) {
    static constexpr char16_t ends[] = {u']', TERM_NESTED, 0};
    const size_t end = std::min(text.find_first_of(ends, 1), text.size());
    const bool isClosed = end < text.size() && text[end] == u']';
    if (isClosed)
        AddTag(text, end + 1);
    else
        AddRun(Run::MarkupRun, text, end);
}

// Adds the markup at the start of the text. If it isn't closed, "<" is a plain character, such as in a player's "<3".
void Renderer::SplitOffMarkup(u16string_view& text) {
    static constexpr char16_t ends[] = {u'>', u'<', TERM_NESTED, 0};
    const size_t end = text.find_first_of(ends, 1);
    const bool isClosed = end != text.npos && text[end] == u'>';
    AddRun(Run::MarkupRun, text, isClosed ? end + 1 : 1);
}

// Moves the first characters of the text to a run. Tags have a run each; other characters extend the last run if it has
// the same type.
void Renderer::AddRun(Run::Type type, u16string_view& text, size_t length) {
    if (m_runs.empty() || m_runs.back().type != type || type == Run::TagRun)
        m_runs.push_back({type, text.substr(0, length)});
    else
        m_runs.back().text = {m_runs.back().text.data(), m_runs.back().text.size() + length};
    if (type != Run::TagRun)
        m_isInWord = type == Run::WordRun;
    text.remove_prefix(length);
}

// A tag can contain a word in quotes, as in [f:"heroine"]. Its name then ends with the first quote: f:"
static u16string_view GetTagName(u16string_view tag) {
    const u16string_view inner = tag.substr(1, tag.size() - 2);
    const bool hasForm = inner.size() > 1 && inner.back() == u'"';
    return hasForm ? inner.substr(0, inner.find(u'"') + 1) : inner;
}

static u16string_view GetTagForm(u16string_view tag) {
    const size_t first = tag.find(u'"') + 1, last = tag.rfind(u'"');
    return tag.substr(first, std::max(first, last) - first);
}

// Finds the meaning of the tag at the start of the text. Strings that aren't translated have English tags. An unknown
// tag is logged and displayed.
void Renderer::AddTag(u16string_view& text, size_t length) {
    const u16string_view tagText = text.substr(0, length);
    const Position position = m_isInWord ? Position::FollowsWord : Position::StartsWord;
    const u16string_view name = GetTagName(tagText);
    const u32 hash = StrHashIW(name.data(), name.size());
    const Tag* tag = FindTag(hash, m_language, position);
    if (!tag && m_language != TextEnglish)
        tag = FindTag(hash, TextEnglish, position);
    if (!tag) {
        LogPrintfOnce(LOG_ERROR, __FILE_NAME__, hash, "Invalid text fixup %S hash %u language %u position %u",
                      tagText.substr(0, 15), hash, m_language, u32(!m_isInWord));
        LogPrintfOnce(LOG_ERROR, __FILE_NAME__, hash, "in text string \"%S\"", m_text);
        AddRun(Run::SeparatorRun, text, length);
        return;
    }
    AddRun(Run::TagRun, text, length);
    m_runs.back().tag = tag;
}

// Adds the text without the terminators of literal items, and without the backslashes of escaped characters.
void Renderer::AddUnescaped(u16string_view text) {
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] == u'\\' && ++i == text.size())
            return;
        if (text[i] >= STRING_CHAR_FIRST)
            m_output.Add(text[i]);
    }
}

// Removes the space after the article if the article is empty or ends with an apostrophe.
void Renderer::AddArticle(size_t articleIndex, u16string_view article) {
    Add(article);
    if (!article.empty() && article.back() != u'\'')
        return;
    const size_t next = articleIndex + 1;
    if (next < m_runs.size() && m_runs[next].type == Run::SeparatorRun && m_runs[next].text.starts_with(u' '))
        m_runs[next].text.remove_prefix(1);
}

void Renderer::ReplaceLastWord(u16string_view word) {
    while (m_output.Count() > m_outputStart && IsWordChar(m_output.Last()))
        m_output.Truncate(m_output.Count() - 1);
    Add(word);
}

// Returns the part of the text that an article refers to: everything up to the next article or boundary.
std::span<const Run> Renderer::GetPhrase(size_t articleIndex) const {
    const std::span<const Run> following = std::span(m_runs).subspan(articleIndex + 1);
    const auto end = std::find_if(following.begin(), following.end(), [](const Run& run) {
        return run.tag && (run.tag->type == TagType::Article || run.tag->type == TagType::Boundary);
    });
    return {following.begin(), end};
}

bool Renderer::PhraseHas(size_t articleIndex, NounProperty property) const {
    return std::ranges::any_of(GetPhrase(articleIndex), [property](const Run& run) { return run.Has(property); });
}

NounProperty Renderer::GetPhraseGender(size_t articleIndex) const {
    for (const Run& run : GetPhrase(articleIndex)) {
        if (run.HasGender())
            return NounProperty(run.tag->value % MasculinePlural);
    }
    return Neuter;
}

// The first noun that is marked as singular or plural determines the result. A number other than 1 also counts as a
// plural, but only if there is no word between the article and the number.
bool Renderer::IsPhrasePlural(size_t articleIndex) const {
    bool isAfterWord = false;
    for (const Run& run : GetPhrase(articleIndex)) {
        if (run.type == Run::WordRun && !IsDigit(run.text[0]))      // the number itself doesn't count
            isAfterWord = true;
        if (run.HasPlural() || (run.Has(PluralNumber) && !isAfterWord))
            return true;
        if (run.Has(Singular))
            return false;
    }
    return false;
}

// Returns one of the six forms of Italian and Spanish articles: Masculine to NeuterPlural. The first noun with a gender
// determines the gender; without such a noun, it is neuter. The form is plural if that noun has a plural tag (such as
// MasculinePlural), or if the last tag that only states the number says "plural".
NounProperty Renderer::GetPhraseForm(size_t articleIndex) const {
    const std::span<const Run> phrase = GetPhrase(articleIndex);
    const auto noun = std::ranges::find_if(phrase, &Run::HasGender);
    const u32 form = noun != phrase.end() ? noun->tag->value : u32(Neuter);
    bool isPlural = false, isAfterWord = false;
    for (const Run& run : phrase) {
        if (run.type == Run::WordRun && !IsDigit(run.text[0]))
            isAfterWord = true;
        // Don't use HasPlural, which includes MasculinePlural and the like. These only count if they determine `form`.
        if (run.Has(Plural) || (run.Has(PluralNumber) && !isAfterWord))
            isPlural = true;
        if (run.Has(Singular))
            isPlural = false;
    }
    // The plural forms follow the singular ones in the same order of genders.
    const bool isSingularForm = form < MasculinePlural;
    return NounProperty(isPlural && isSingularForm ? form + MasculinePlural : form);
}

// Returns true if the noun before this tag is in the plural, or a number other than 1 is before it.
bool Renderer::FollowsPlural(size_t index) const {
    while (index-- > 0) {
        const Run& run = m_runs[index];
        if (run.HasPlural() || run.Has(PluralNumber))
            return true;
        if (run.Has(Singular))
            return false;
        if (run.tag && (run.tag->type == TagType::Article || run.tag->type == TagType::Boundary))
            return false;
    }
    return false;
}

// Returns the beginning of the next word in lower case, or only zeros if there is none.
Renderer::Letters Renderer::GetNextWord(size_t index) const {
    Letters letters = {};
    do
        ++index;
    while (index < m_runs.size() && m_runs[index].type != Run::WordRun);
    if (index < m_runs.size()) {
        const u16string_view word = m_runs[index].text.substr(0, letters.size());
        std::ranges::transform(word, letters.begin(), StrCharToLowerW);
    }
    return letters;
}

// Separates groups of three digits, unless the number identifies something.
void Renderer::WriteSeparator(size_t index, const Tag&) {
    for (size_t i = index; i-- > 0;) {
        if (m_runs[i].Has(WithoutSeparator))
            return;
        if (m_runs[i].type == Run::SeparatorRun || (m_runs[i].tag && m_runs[i].tag->type == TagType::Boundary))
            break;
    }
    Add(m_language >= TextFrench && m_language <= TextSpanish ? u"." : u",");
}

void Renderer::WriteFemaleForm(size_t index, const Tag&) {
    if (m_isFemale)
        ReplaceLastWord(GetTagForm(m_runs[index].text));
}

void Renderer::WritePluralForm(size_t index, const Tag&) {
    if (FollowsPlural(index))
        ReplaceLastWord(GetTagForm(m_runs[index].text));
}

void Renderer::WritePluralEnding(size_t index, const Tag& tag) {
    if (FollowsPlural(index))
        Add(tag.form);
}

void Renderer::WriteEnglishThe(size_t index, const Tag&) {
    AddArticle(index, PhraseHas(index, Proper) || PhraseHas(index, WithoutArticle) ? u"" : u"the");
}

// Returns true if the word begins with a vowel sound. Its first letter can mislead: an hourglass, a unicorn.
static bool BeginsWithEnglishVowel(const auto& letters) {
    constexpr u16string_view silentH[] = {u"heir", u"hones", u"honor", u"honou", u"hour"};
    constexpr u16string_view consonantSounds[] = {u"eu",   u"ewe",  u"once", u"one",  u"ubiq", u"unic",
                                                  u"unif", u"unio", u"uniq", u"unis", u"unit", u"univ",
                                                  u"use",  u"usu",  u"uten", u"util"};
    const u16string_view word(letters.data(), letters.size());
    const auto begins = [word](u16string_view beginning) { return word.starts_with(beginning); };
    const bool beginsWithEight = word[0] == u'8';
    const bool isElevenOrEighteen = word[0] == u'1' && IsOneOf(word[1], u"18") && !IsDigit(word[2]);
    if (beginsWithEight || isElevenOrEighteen || std::ranges::any_of(silentH, begins))
        return true;
    return IsOneOf(word[0], u"aeiou") && std::ranges::none_of(consonantSounds, begins);
}

void Renderer::WriteEnglishAn(size_t index, const Tag&) {
    const auto word = GetNextWord(index);
    if (PhraseHas(index, Proper) || PhraseHas(index, WithoutArticle))
        AddArticle(index, u"");
    else if (word[0] == 0)
        Add(u"a(n)");
    else
        Add(BeginsWithEnglishVowel(word) ? u"an" : u"a");
}

void Renderer::WriteFrenchUn(size_t index, const Tag& tag) {
    static constexpr u16string_view forms[] = {u"un", u"une", u"un(e)"};
    if (PhraseHas(index, WithoutArticle))
        AddArticle(index, u"");
    else if (PhraseHas(index, Proper))
        WriteFrenchLe(index, tag);
    else
        Add(IsPhrasePlural(index) ? u"des" : forms[GetPhraseGender(index)]);
}

void Renderer::WriteFrenchLe(size_t index, const Tag&) {
    static constexpr u16string_view forms[] = {u"le", u"la", u"le(la)"};
    constexpr u16string_view vowels = u"aeiouyàâäéèêëîïôöùûüœ";
    if (PhraseHas(index, WithoutArticle))
        AddArticle(index, u"");
    else if (IsPhrasePlural(index))
        Add(u"les");
    else
        AddArticle(index, IsOneOf(GetNextWord(index)[0], vowels) ? u"l'" : forms[GetPhraseGender(index)]);
}

// Replaces "-al" with "-aux": cheval, chevaux.
void Renderer::WriteFrenchAux(size_t index, const Tag&) {
    if (!FollowsPlural(index) || m_output.Count() == m_outputStart || m_output.Last() != u'l')
        return;
    m_output.Last() = u'u';
    m_output.Add(u'x');
}

void Renderer::WriteGermanArticle(size_t index, const Tag& tag) {
    constexpr u32 firstIndefinite = 4, plural = 3;      // row and column of `forms`
    static constexpr u16string_view forms[][4] = {
        {u"der", u"die", u"das", u"die"},
        {u"den", u"die", u"das", u"die"},
        {u"dem", u"der", u"dem", u"den"},
        {u"des", u"der", u"des", u"der"},
        {u"ein", u"eine", u"ein", u""},
        {u"einen", u"eine", u"ein", u""},
        {u"einem", u"einer", u"einem", u""},
        {u"eines", u"einer", u"eines", u""},
    };
    const bool becomesDefinite = tag.value >= firstIndefinite && PhraseHas(index, Proper);
    const u32 row = becomesDefinite ? tag.value - firstIndefinite : tag.value;
    if (PhraseHas(index, WithoutArticle))
        AddArticle(index, u"");
    else
        AddArticle(index, forms[row][IsPhrasePlural(index) ? plural : u32(GetPhraseGender(index))]);
}

// Returns the row of WriteItalianArticle's forms for the sound at the beginning of a word.
static u32 GetItalianSound(const auto& word) {
    enum { Consonant, Vowel, Special };
    const char16_t first = word[0], second = word[1];
    if (IsOneOf(first, u"iìï") && IsOneOf(second, ITALIAN_VOWELS))
        return Special;
    if (IsOneOf(first, ITALIAN_VOWELS) || first == u'h' || first == u'y')
        return Vowel;
    const bool isSpecial = first == u'x' || first == u'z' || (first == u'g' && second == u'n') ||
                           (first == u'p' && (second == u'n' || second == u's')) ||
                           (first == u's' && !IsOneOf(second, ITALIAN_VOWELS));
    return isSpecial ? Special : Consonant;
}

void Renderer::WriteItalianArticle(size_t index, const Tag& tag) {
    // The indefinite and the definite articles: before a consonant, a vowel and a special sound. The columns are the
    // properties from Masculine to NeuterPlural.
    constexpr u32 firstDefinite = 3;
    static constexpr u16string_view forms[][6] = {
        {u"un", u"una", u"un", u"dei", u"delle", u"un"},
        {u"un", u"un'", u"un", u"degli", u"delle", u"un"},
        {u"uno", u"una", u"uno", u"degli", u"delle", u"uno"},
        {u"il", u"la", u"il", u"i", u"le", u"il"},
        {u"l'", u"l'", u"l'", u"gli", u"le", u"l'"},
        {u"lo", u"la", u"lo", u"gli", u"le", u"lo"},
    };
    const auto word = GetNextWord(index);
    const bool hasNextWord = word[0] != 0;
    const u32 firstRow = PhraseHas(index, Proper) ? firstDefinite : tag.value;
    if (PhraseHas(index, WithoutArticle))
        AddArticle(index, u"");
    else if (hasNextWord)
        AddArticle(index, forms[firstRow + GetItalianSound(word)][GetPhraseForm(index)]);
}

void Renderer::WriteItalianEnding(size_t index, const Tag& tag) {
    if (!FollowsPlural(index) || m_output.Count() == m_outputStart || !IsOneOf(m_output.Last(), ITALIAN_VOWELS))
        return;
    m_output.Truncate(m_output.Count() - 1);
    Add(tag.form);
}

void Renderer::WriteSpanishArticle(size_t index, const Tag& tag) {
    // The columns are the properties from Masculine to NeuterPlural.
    static constexpr u16string_view forms[][6] = {
        {u"un", u"una", u"un", u"unos", u"unas", u"un"},
        {u"el", u"la", u"el", u"los", u"las", u"el"},
    };
    const u32 row = PhraseHas(index, Proper) ? 1 : tag.value;
    AddArticle(index, PhraseHas(index, WithoutArticle) ? u"" : forms[row][GetPhraseForm(index)]);
}

enum KoreanEnding { AfterConsonant, AfterVowel, UnknownEnding };

// Returns whether a word with this last character ends with a consonant or a vowel. Digits are read as words.
static KoreanEnding GetKoreanEnding(char16_t lastCharacter, bool countsLAsVowel) {
    constexpr char16_t firstSyllable = 0xAC00, lastSyllable = 0xD7A3;
    // Syllables are ordered by their final consonant, starting with none.
    constexpr u32 finalConsonants = 28, finalL = 8;
    if (IsDigit(lastCharacter)) {
        const u16string_view vowelDigits = countsLAsVowel ? u"1245789" : u"2459";
        return IsOneOf(lastCharacter, vowelDigits) ? AfterVowel : AfterConsonant;
    }
    if (lastCharacter < firstSyllable || lastCharacter > lastSyllable)
        return UnknownEnding;
    const u32 finalConsonant = (lastCharacter - firstSyllable) % finalConsonants;
    const bool endsWithVowel = finalConsonant == 0 || (countsLAsVowel && finalConsonant == finalL);
    return endsWithVowel ? AfterVowel : AfterConsonant;
}

// The form depends on whether the preceding word ends with a consonant. After a final "l", the particle in the last row
// of `forms` has the same form as after a vowel.
void Renderer::WriteKoreanParticle(size_t index, const Tag& tag) {
    static constexpr u16string_view forms[][3] = {      // the columns are KoreanEnding
        {u"이", u"가", u"이(가)"},
        {u"은", u"는", u"은(는)"},
        {u"을", u"를", u"을(를)"},
        {u"과", u"와", u"과(와)"},
        {u"으로", u"로", u"(으)로"},
    };
    const bool countsLAsVowel = tag.value == std::size(forms) - 1;
    while (index > 0 && m_runs[index - 1].type != Run::WordRun)
        --index;
    const char16_t lastCharacter = index > 0 ? m_runs[index - 1].text.back() : u'\0';
    Add(forms[tag.value][GetKoreanEnding(lastCharacter, countsLAsVowel)]);
}

} // namespace

void TextFixupRender(const char16_t* resolved, TArray<char16_t>& display, u32 language, u32 gender) {
    Renderer(display, language, gender).Render(resolved);
    display.Add(0);
}
