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

// What a noun says of itself.
enum Noun : u8 {
    Masculine, Feminine, Neuter, MasculinePlural, FemininePlural, NeuterPlural,
    Plural, Singular,
    PluralNumber,               // a number other than 1; counts for an article only when no word lies between
    Proper,
    WithoutArticle,
    WithoutSeparator,           // numbers that name something, such as a year
    MaleText, FemaleText,       // overrule the gender that was asked for
};

enum class Sort : u8 { Boundary, Symbol, Form, Noun, Article };
enum class Place : u8 { Anywhere, StartsWord, FollowsWord };
constexpr u32 ANY_LANGUAGE = TextLanguages;

class Renderer;
struct Mark {
    u32   hash;                 // of the name
    u32   language;
    Sort  sort;
    Place place;
    u32   value = 0;            // a Noun, or a row of the language's forms
    void (Renderer::*render)(size_t run, const Mark& mark) = nullptr;
    const char16_t* form = nullptr;
};

// The text is cut into marks, markup, and characters that are all part of words or all not.
struct Run {
    enum Kind : u8 { IsMark, IsMarkup, IsWord, IsSeparator } kind;
    u16string_view text;
    const Mark*    mark = nullptr;

    bool Says(Noun noun) const { return mark && mark->sort == Sort::Noun && mark->value == noun; }
    bool SaysGender() const { return mark && mark->sort == Sort::Noun && mark->value <= NeuterPlural; }
    bool SaysPlural() const {
        return mark && mark->sort == Sort::Noun && mark->value >= MasculinePlural && mark->value <= Plural;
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
    Renderer(TArray<char16_t>& out, u32 language, u32 gender)
        : m_out(out), m_start(out.Count()), m_language(language), m_isFemale(gender == 1) {}

    void Render(u16string_view text);

    // Each of these writes what its mark stands for.
    void Symbol(size_t, const Mark& mark) { Add(mark.form); }
    void Separator(size_t run, const Mark&);
    void FemaleForm(size_t run, const Mark&);
    void PluralForm(size_t run, const Mark&);
    void PluralEnding(size_t run, const Mark& mark);
    void EnglishThe(size_t run, const Mark&);
    void EnglishAn(size_t run, const Mark&);
    void FrenchUn(size_t run, const Mark&);
    void FrenchLe(size_t run, const Mark&);
    void FrenchAux(size_t run, const Mark&);
    void GermanArticle(size_t run, const Mark& mark);
    void ItalianArticle(size_t run, const Mark& mark);
    void ItalianEnding(size_t run, const Mark& mark);
    void SpanishArticle(size_t run, const Mark& mark);
    void KoreanParticle(size_t run, const Mark& mark);

private:
    void Cut(u16string_view text);
    void AddRun(Run::Kind kind, u16string_view& text, size_t length);
    void AddMark(u16string_view& text, size_t length);
    void Copy(u16string_view text);

    void Add(u16string_view text) { m_out.AddMany(text.data(), text.size()); }
    void AddArticle(size_t run, u16string_view article);
    void ReplaceWord(u16string_view word);

    std::span<const Run> Phrase(size_t article) const;
    bool PhraseSays(size_t article, Noun noun) const;
    Noun PhraseGender(size_t article) const;
    bool IsPhrasePlural(size_t article) const;
    Noun PhraseForm(size_t article) const;
    bool FollowsPlural(size_t run) const;
    using Letters = std::array<char16_t, 5>;
    Letters NextWord(size_t run) const;

    TArray<char16_t>& m_out;
    const u32         m_start;
    const u32         m_language;
    bool              m_isFemale;
    std::vector<Run>  m_runs;
    u16string_view    m_text;
    bool              m_isInWord = false;       // while the text is cut
};

// The marks of any language come last: where one has the name of an ending, its place tells them apart.
const Mark* FindMark(u32 hash, u32 language, Place place) {
    using R = Renderer;
    using enum Sort;
    using enum Place;
    const auto Name = [](const char16_t* name) { return StrHashIW(name); };
    static const Mark marks[] = {
        {Name(u"the"), TextEnglish, Article, Anywhere, 0, &R::EnglishThe},
        {Name(u"an"), TextEnglish, Article, Anywhere, 0, &R::EnglishAn},
        {Name(u"s"), TextEnglish, Form, FollowsWord, 0, &R::PluralEnding, u"s"},

        {Name(u"un"), TextFrench, Article, Anywhere, 0, &R::FrenchUn},
        {Name(u"le"), TextFrench, Article, Anywhere, 0, &R::FrenchLe},
        {Name(u"s"), TextFrench, Form, FollowsWord, 0, &R::PluralEnding, u"s"},
        {Name(u"x"), TextFrench, Form, FollowsWord, 0, &R::PluralEnding, u"x"},
        {Name(u"al"), TextFrench, Form, FollowsWord, 0, &R::FrenchAux},

        {Name(u"der"), TextGerman, Article, Anywhere, 0, &R::GermanArticle},
        {Name(u"den"), TextGerman, Article, Anywhere, 1, &R::GermanArticle},
        {Name(u"dem"), TextGerman, Article, Anywhere, 2, &R::GermanArticle},
        {Name(u"des"), TextGerman, Article, Anywhere, 3, &R::GermanArticle},
        {Name(u"ein"), TextGerman, Article, Anywhere, 4, &R::GermanArticle},
        {Name(u"einen"), TextGerman, Article, Anywhere, 5, &R::GermanArticle},
        {Name(u"einem"), TextGerman, Article, Anywhere, 6, &R::GermanArticle},
        {Name(u"eines"), TextGerman, Article, Anywhere, 7, &R::GermanArticle},
        {Name(u"e"), TextGerman, Form, FollowsWord, 0, &R::PluralEnding, u"e"},
        {Name(u"en"), TextGerman, Form, FollowsWord, 0, &R::PluralEnding, u"en"},
        {Name(u"er"), TextGerman, Form, FollowsWord, 0, &R::PluralEnding, u"er"},
        {Name(u"n"), TextGerman, Form, FollowsWord, 0, &R::PluralEnding, u"n"},
        {Name(u"s"), TextGerman, Form, FollowsWord, 0, &R::PluralEnding, u"s"},

        {Name(u"un"), TextItalian, Article, Anywhere, 0, &R::ItalianArticle},
        {Name(u"il"), TextItalian, Article, Anywhere, 3, &R::ItalianArticle},
        {Name(u"e"), TextItalian, Form, FollowsWord, 0, &R::ItalianEnding, u"e"},
        {Name(u"a"), TextItalian, Form, FollowsWord, 0, &R::ItalianEnding, u"a"},
        {Name(u"i"), TextItalian, Form, FollowsWord, 0, &R::ItalianEnding, u"i"},
        {Name(u"hi"), TextItalian, Form, FollowsWord, 0, &R::ItalianEnding, u"hi"},
        {Name(u"_"), TextItalian, Form, FollowsWord, 0, &R::ItalianEnding, u""},

        {Name(u"un"), TextSpanish, Article, Anywhere, 0, &R::SpanishArticle},
        {Name(u"el"), TextSpanish, Article, Anywhere, 1, &R::SpanishArticle},
        {Name(u"s"), TextSpanish, Form, FollowsWord, 0, &R::PluralEnding, u"s"},
        {Name(u"es"), TextSpanish, Form, FollowsWord, 0, &R::PluralEnding, u"es"},

        {Name(u"이가"), TextKorean, Form, Anywhere, 0, &R::KoreanParticle},
        {Name(u"은는"), TextKorean, Form, Anywhere, 1, &R::KoreanParticle},
        {Name(u"을를"), TextKorean, Form, Anywhere, 2, &R::KoreanParticle},
        {Name(u"과와"), TextKorean, Form, Anywhere, 3, &R::KoreanParticle},
        {Name(u"으로로"), TextKorean, Form, Anywhere, 4, &R::KoreanParticle},

        {Name(u"m"), ANY_LANGUAGE, Sort::Noun, StartsWord, Masculine},
        {Name(u"f"), ANY_LANGUAGE, Sort::Noun, StartsWord, Feminine},
        {Name(u"n"), ANY_LANGUAGE, Sort::Noun, StartsWord, Neuter},
        {Name(u"pm"), ANY_LANGUAGE, Sort::Noun, StartsWord, MasculinePlural},
        {Name(u"pf"), ANY_LANGUAGE, Sort::Noun, StartsWord, FemininePlural},
        {Name(u"pn"), ANY_LANGUAGE, Sort::Noun, StartsWord, NeuterPlural},
        {Name(u"p"), ANY_LANGUAGE, Sort::Noun, StartsWord, Plural},
        {Name(u"sing"), ANY_LANGUAGE, Sort::Noun, Anywhere, Singular},
        {Name(u"plur"), ANY_LANGUAGE, Sort::Noun, Anywhere, PluralNumber},
        {Name(u"proper"), ANY_LANGUAGE, Sort::Noun, StartsWord, Proper},
        {Name(u"u"), ANY_LANGUAGE, Sort::Noun, StartsWord, WithoutArticle},
        {Name(u"nosep"), ANY_LANGUAGE, Sort::Noun, StartsWord, WithoutSeparator},
        {0x0477E01A, ANY_LANGUAGE, Sort::Noun, StartsWord, MaleText},       // their names are not known
        {0x7E23DCAA, ANY_LANGUAGE, Sort::Noun, StartsWord, FemaleText},

        {Name(u"b"), ANY_LANGUAGE, Boundary, Anywhere},
        {Name(u"null"), ANY_LANGUAGE, Sort::Symbol, Anywhere},
        {Name(u"lbracket"), ANY_LANGUAGE, Sort::Symbol, Anywhere, 0, &R::Symbol, u"["},
        {Name(u"rbracket"), ANY_LANGUAGE, Sort::Symbol, Anywhere, 0, &R::Symbol, u"]"},
        {Name(u"sep"), ANY_LANGUAGE, Sort::Symbol, Anywhere, 0, &R::Separator},
        {Name(u"f:\""), ANY_LANGUAGE, Form, FollowsWord, 0, &R::FemaleForm},
        {Name(u"\""), ANY_LANGUAGE, Form, FollowsWord, 0, &R::PluralForm},
        {Name(u"pl:\""), ANY_LANGUAGE, Form, FollowsWord, 0, &R::PluralForm},
    };
    for (const Mark& mark : marks) {
        if (mark.hash == hash && (mark.language == language || mark.language == ANY_LANGUAGE) &&
            (mark.place == place || mark.place == Anywhere))
            return &mark;
    }
    return nullptr;
}

void Renderer::Render(u16string_view text) {
    Cut(text);
    for (const Run& run : m_runs) {
        if (run.Says(MaleText) || run.Says(FemaleText)) {
            m_isFemale = run.Says(FemaleText);
            break;
        }
    }
    for (size_t i = 0; i < m_runs.size(); ++i) {
        const Mark* mark = m_runs[i].mark;
        if (!mark)
            Copy(m_runs[i].text);
        else if (mark->render)
            (this->*mark->render)(i, *mark);
    }
}

void Renderer::Cut(u16string_view text) {
    m_text = text;
    while (!text.empty()) {
        const char16_t c = text[0];
        if (c == u'[' || c == u'<') {
            // Without its other half, within the same literal: a player's "<3" is a character like any other, while
            // behind a "[" the rest of the literal stays as it is.
            const bool isMark = c == u'[';
            const char16_t ends[] = {isMark ? u']' : u'>', TERM_NESTED, u'<'};
            const size_t end = std::min(text.find_first_of(ends, 1, isMark ? 2 : 3), text.size());
            const bool isClosed = end < text.size() && text[end] == ends[0];
            if (isClosed && isMark)
                AddMark(text, end + 1);
            else
                AddRun(Run::IsMarkup, text, isClosed ? end + 1 : isMark ? end : 1);
        } else if (c == u'\\' && text.size() > 1 && text[1] != TERM_NESTED) {
            AddRun(Run::IsSeparator, text, 2);
        } else {
            AddRun(IsWordChar(c) ? Run::IsWord : Run::IsSeparator, text, 1);
        }
    }
}

void Renderer::AddRun(Run::Kind kind, u16string_view& text, size_t length) {
    if (m_runs.empty() || m_runs.back().kind != kind || kind == Run::IsMark)
        m_runs.push_back({kind, text.substr(0, length)});
    else
        m_runs.back().text = {m_runs.back().text.data(), m_runs.back().text.size() + length};
    if (kind != Run::IsMark)
        m_isInWord = kind == Run::IsWord;
    text.remove_prefix(length);
}

// A quoted form belongs to the mark but not to its name, which ends with the first quote.
static u16string_view GetMarkName(u16string_view mark) {
    const u16string_view inner = mark.substr(1, mark.size() - 2);
    const bool hasForm = inner.size() > 1 && inner.back() == u'"';
    return hasForm ? inner.substr(0, inner.find(u'"') + 1) : inner;
}

static u16string_view GetMarkForm(u16string_view mark) {
    const size_t first = mark.find(u'"') + 1, last = mark.rfind(u'"');
    return mark.substr(first, std::max(first, last) - first);
}

void Renderer::AddMark(u16string_view& text, size_t length) {
    const u16string_view written = text.substr(0, length);
    const Place place = m_isInWord ? Place::FollowsWord : Place::StartsWord;
    const u16string_view name = GetMarkName(written);
    const u32 hash = StrHashIW(name.data(), name.size());
    const Mark* mark = FindMark(hash, m_language, place);
    if (!mark && m_language != TextEnglish)
        mark = FindMark(hash, TextEnglish, place);
    if (!mark) {
        LogPrintfOnce(LOG_ERROR, __FILE_NAME__, hash, "Invalid text fixup %S hash %u language %u position %u",
                      written.substr(0, 15), hash, m_language, u32(!m_isInWord));
        LogPrintfOnce(LOG_ERROR, __FILE_NAME__, hash, "in text string \"%S\"", m_text);
        AddRun(Run::IsSeparator, text, length);
        return;
    }
    AddRun(Run::IsMark, text, length);
    m_runs.back().mark = mark;
}

// Without the ends of literals and the backslashes before characters that are meant as they are.
void Renderer::Copy(u16string_view text) {
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] == u'\\' && ++i == text.size())
            return;
        if (text[i] >= STRING_CHAR_FIRST)
            m_out.Add(text[i]);
    }
}

// An article that is left out, and one that ends with an apostrophe, take the space behind them away.
void Renderer::AddArticle(size_t run, u16string_view article) {
    Add(article);
    if (!article.empty() && article.back() != u'\'')
        return;
    if (run + 1 < m_runs.size() && m_runs[run + 1].kind == Run::IsSeparator && m_runs[run + 1].text.starts_with(u' '))
        m_runs[run + 1].text.remove_prefix(1);
}

void Renderer::ReplaceWord(u16string_view word) {
    while (m_out.Count() > m_start && IsWordChar(m_out.Last()))
        m_out.Truncate(m_out.Count() - 1);
    Add(word);
}

// What an article refers to: everything up to the next article or boundary.
std::span<const Run> Renderer::Phrase(size_t article) const {
    const std::span<const Run> rest = std::span(m_runs).subspan(article + 1);
    const auto end = std::find_if(rest.begin(), rest.end(), [](const Run& run) {
        return run.mark && (run.mark->sort == Sort::Article || run.mark->sort == Sort::Boundary);
    });
    return {rest.begin(), end};
}

bool Renderer::PhraseSays(size_t article, Noun noun) const {
    return std::ranges::any_of(Phrase(article), [noun](const Run& run) { return run.Says(noun); });
}

Noun Renderer::PhraseGender(size_t article) const {
    for (const Run& run : Phrase(article)) {
        if (run.SaysGender())
            return Noun(run.mark->value % MasculinePlural);
    }
    return Neuter;
}

bool Renderer::IsPhrasePlural(size_t article) const {
    bool isBehindWord = false;
    for (const Run& run : Phrase(article)) {
        if (run.kind == Run::IsWord)
            isBehindWord |= !IsDigit(run.text[0]);
        if (run.SaysPlural() || (run.Says(PluralNumber) && !isBehindWord))
            return true;
        if (run.Says(Singular))
            return false;
    }
    return false;
}

// One of the six forms that Italian and Spanish have; without a gender the neuter ones.
Noun Renderer::PhraseForm(size_t article) const {
    const Mark* noun = nullptr;
    bool isPlural = false, isBehindWord = false;
    for (const Run& run : Phrase(article)) {
        if (run.kind == Run::IsWord)
            isBehindWord |= !IsDigit(run.text[0]);
        if (run.SaysGender() && !noun)
            noun = run.mark;
        if (run.Says(Plural) || (run.Says(PluralNumber) && !isBehindWord))
            isPlural = true;
        if (run.Says(Singular))
            isPlural = false;
    }
    const u32 form = noun ? noun->value : u32(Neuter);
    return Noun(isPlural && form < MasculinePlural ? form + MasculinePlural : form);
}

bool Renderer::FollowsPlural(size_t run) const {
    while (run-- > 0) {
        const Run& before = m_runs[run];
        if (before.SaysPlural() || before.Says(PluralNumber))
            return true;
        if (before.Says(Singular))
            return false;
        if (before.mark && (before.mark->sort == Sort::Article || before.mark->sort == Sort::Boundary))
            return false;
    }
    return false;
}

// In lower case, as far as the rules look at it; empty at the end of the text.
Renderer::Letters Renderer::NextWord(size_t run) const {
    Letters letters = {};
    while (++run < m_runs.size()) {
        if (m_runs[run].kind != Run::IsWord)
            continue;
        const u16string_view word = m_runs[run].text.substr(0, letters.size());
        std::ranges::transform(word, letters.begin(), StrCharToLowerW);
        break;
    }
    return letters;
}

void Renderer::Separator(size_t run, const Mark&) {
    for (size_t i = run; i-- > 0;) {
        if (m_runs[i].Says(WithoutSeparator))
            return;
        if (m_runs[i].kind == Run::IsSeparator || (m_runs[i].mark && m_runs[i].mark->sort == Sort::Boundary))
            break;
    }
    Add(m_language >= TextFrench && m_language <= TextSpanish ? u"." : u",");
}

void Renderer::FemaleForm(size_t run, const Mark&) {
    if (m_isFemale)
        ReplaceWord(GetMarkForm(m_runs[run].text));
}

void Renderer::PluralForm(size_t run, const Mark&) {
    if (FollowsPlural(run))
        ReplaceWord(GetMarkForm(m_runs[run].text));
}

void Renderer::PluralEnding(size_t run, const Mark& mark) {
    if (FollowsPlural(run))
        Add(mark.form);
}

void Renderer::EnglishThe(size_t run, const Mark&) {
    AddArticle(run, PhraseSays(run, Proper) || PhraseSays(run, WithoutArticle) ? u"" : u"the");
}

// By the sound, which the first letter doesn't always tell: an hourglass, a unicorn.
static bool BeginsWithEnglishVowel(const auto& letters) {
    constexpr u16string_view silent[] = {u"heir", u"hones", u"honor", u"honou", u"hour"};
    constexpr u16string_view consonants[] = {u"eu",   u"ewe",  u"once", u"one",  u"ubiq", u"unic", u"unif", u"unio",
                                             u"uniq", u"unis", u"unit", u"univ", u"use",  u"usu",  u"uten", u"util"};
    const u16string_view word(letters.data(), letters.size());
    const auto begins = [word](u16string_view beginning) { return word.starts_with(beginning); };
    const bool isEleven = word[0] == u'1' && IsOneOf(word[1], u"18") && !IsDigit(word[2]);       // or eighteen
    return isEleven || std::ranges::any_of(silent, begins) ||
           (IsOneOf(word[0], u"8aeiou") && std::ranges::none_of(consonants, begins));
}

void Renderer::EnglishAn(size_t run, const Mark&) {
    const auto word = NextWord(run);
    if (PhraseSays(run, Proper) || PhraseSays(run, WithoutArticle))
        AddArticle(run, u"");
    else
        Add(word[0] == 0 ? u"a(n)" : BeginsWithEnglishVowel(word) ? u"an" : u"a");
}

void Renderer::FrenchUn(size_t run, const Mark& mark) {
    static constexpr u16string_view forms[] = {u"un", u"une", u"un(e)"};
    if (PhraseSays(run, WithoutArticle))
        AddArticle(run, u"");
    else if (PhraseSays(run, Proper))
        FrenchLe(run, mark);
    else
        Add(IsPhrasePlural(run) ? u"des" : forms[PhraseGender(run)]);
}

void Renderer::FrenchLe(size_t run, const Mark&) {
    static constexpr u16string_view forms[] = {u"le", u"la", u"le(la)"};
    if (PhraseSays(run, WithoutArticle))
        AddArticle(run, u"");
    else if (IsPhrasePlural(run))
        Add(u"les");
    else
        AddArticle(run, IsOneOf(NextWord(run)[0], u"aeiouyàâäéèêëîïôöùûüœ") ? u"l'" : forms[PhraseGender(run)]);
}

// cheval, chevaux
void Renderer::FrenchAux(size_t run, const Mark&) {
    if (!FollowsPlural(run) || m_out.Count() == m_start || m_out.Last() != u'l')
        return;
    m_out.Last() = u'u';
    m_out.Add(u'x');
}

void Renderer::GermanArticle(size_t run, const Mark& mark) {
    constexpr u32 firstIndefinite = 4, plural = 3;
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
    const bool becomesDefinite = mark.value >= firstIndefinite && PhraseSays(run, Proper);
    const u32 row = becomesDefinite ? mark.value - firstIndefinite : mark.value;
    if (PhraseSays(run, WithoutArticle))
        AddArticle(run, u"");
    else
        AddArticle(run, forms[row][IsPhrasePlural(run) ? plural : u32(PhraseGender(run))]);
}

// Which article an Italian word takes depends on how it sounds.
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

void Renderer::ItalianArticle(size_t run, const Mark& mark) {
    constexpr u32 firstDefinite = 3;
    static constexpr u16string_view forms[][6] = {
        {u"un", u"una", u"un", u"dei", u"delle", u"un"},
        {u"un", u"un'", u"un", u"degli", u"delle", u"un"},
        {u"uno", u"una", u"uno", u"degli", u"delle", u"uno"},
        {u"il", u"la", u"il", u"i", u"le", u"il"},
        {u"l'", u"l'", u"l'", u"gli", u"le", u"l'"},
        {u"lo", u"la", u"lo", u"gli", u"le", u"lo"},
    };
    const auto word = NextWord(run);
    const u32 firstRow = PhraseSays(run, Proper) ? firstDefinite : mark.value;
    if (PhraseSays(run, WithoutArticle))
        AddArticle(run, u"");
    else if (word[0] != 0)
        AddArticle(run, forms[firstRow + GetItalianSound(word)][PhraseForm(run)]);
}

void Renderer::ItalianEnding(size_t run, const Mark& mark) {
    if (!FollowsPlural(run) || m_out.Count() == m_start || !IsOneOf(m_out.Last(), ITALIAN_VOWELS))
        return;
    m_out.Truncate(m_out.Count() - 1);
    Add(mark.form);
}

void Renderer::SpanishArticle(size_t run, const Mark& mark) {
    static constexpr u16string_view forms[][6] = {
        {u"un", u"una", u"un", u"unos", u"unas", u"un"},
        {u"el", u"la", u"el", u"los", u"las", u"el"},
    };
    const u32 row = PhraseSays(run, Proper) ? 1 : mark.value;
    AddArticle(run, PhraseSays(run, WithoutArticle) ? u"" : forms[row][PhraseForm(run)]);
}

// Depends on whether the word before it ends with a consonant, also as the digits are spoken. The last one takes an "l"
// like a vowel.
void Renderer::KoreanParticle(size_t run, const Mark& mark) {
    static constexpr u16string_view forms[][3] = {
        {u"이", u"가", u"이(가)"},
        {u"은", u"는", u"은(는)"},
        {u"을", u"를", u"을(를)"},
        {u"과", u"와", u"과(와)"},
        {u"으로", u"로", u"(으)로"},
    };
    enum { AfterConsonant, AfterVowel, Unknown } end = Unknown;
    constexpr char16_t firstSyllable = 0xAC00, lastSyllable = 0xD7A3;
    constexpr u32 finals = 28, finalL = 8;      // syllables are ordered by their final consonant, none first
    const bool takesL = mark.value == std::size(forms) - 1;
    while (run > 0 && m_runs[run - 1].kind != Run::IsWord)
        --run;
    const char16_t last = run > 0 ? m_runs[run - 1].text.back() : u'\0';
    const u32 final = (last - firstSyllable) % finals;
    if (last >= firstSyllable && last <= lastSyllable)
        end = final == 0 || (takesL && final == finalL) ? AfterVowel : AfterConsonant;
    else if (IsDigit(last))
        end = IsOneOf(last, takesL ? u"1245789" : u"2459") ? AfterVowel : AfterConsonant;
    Add(forms[mark.value][end]);
}

} // namespace

void TextFixupRender(const char16_t* resolved, TArray<char16_t>& out, u32 language, u32 gender) {
    Renderer(out, language, gender).Render(resolved);
    out.Add(0);
}
