/*
 * Checks how tags in square brackets turn into the grammar of a language. Render wraps a text in
 * the control characters of a literal item and returns what TextFixupRender produces for a
 * language and a gender. The tests are tables of input and expected display form, which cover
 * articles, plurals, particles and digit separators, then gendered forms, and finally text that
 * has to survive unchanged or is cut off in the middle of a tag.
 */
#include "Engine/Text/Text.h"
#include "Engine/Text/TextFixup.h"

#include <gtest/gtest.h>

#include <string>

// Returns the display form of a string, which is passed as one literal item.
static std::u16string Render(const std::u16string& text, u32 language, u32 gender = 0) {
    TArray<char16_t> display;
    // The character 3 opens the literal item and 1 closes it. A test can therefore put both into
    // its text to split it into two items.
    TextFixupRender((u"\x3" + text + u"\x1").c_str(), display, language, gender);
    return display.Data();
}

// Articles depend on the word that follows them, while plural endings depend on the number before
// them. For example, "2[plur] cheval[al]" replaces the ending and gives "chevaux", but after
// "1[sing]" the word stays as it is.
TEST(TextFixup, AppliesGrammarOfEachLanguage) {
    // Some cases depend on pronunciation rather than spelling. English has "an 8" and "an 18" but
    // "a 118", and "a one-handed axe" but "an onyx". Korean particles depend on whether the last
    // syllable ends in a consonant, also for digits: 3 takes the form after a consonant and 5 the
    // one after a vowel. After "x", both forms are shown. A tag such as [m] or [pf] gives the
    // gender and number of a noun; without it, French shows both forms, as in "un(e)".
    struct { u32 language; std::u16string text, shown; } cases[] = {
        {TextEnglish, u"[the] sword, [the] [proper]Lisbon, [the] [u]gold.", u"the sword, Lisbon, gold."},
        {TextEnglish, u"[an] apple, [an] Orc, [an] 8, [an] 9, [an] 18, [an] 118, [an] [proper]Ann, [an]",
         u"an apple, an Orc, an 8, a 9, an 18, a 118, Ann, a(n)"},
        {TextEnglish, u"[an] Hourglass, [an] house, [an] honest foe, [an] honey pot, [an] heirloom, [an] heir",
         u"an Hourglass, a house, an honest foe, a honey pot, an heirloom, an heir"},
        {TextEnglish,
         u"[an] Unicorn Horn, [an] uninjured foe, [an] one-handed axe, [an] onyx, [an] useful axe, [an] us",
         u"a Unicorn Horn, an uninjured foe, a one-handed axe, an onyx, a useful axe, an us"},
        {TextEnglish, u"3[plur] sword[s], 1[sing] sword[s], 2[plur] m[\"mice\"], 1[sing] mouse[pl:\"mice\"]",
         u"3 swords, 1 sword, 2 mice, 1 mouse"},
        {TextEnglish, u"2[plur] [b]sheep[s], 1[sep]234[sep]567[plur], [nosep]1[sep]999[plur]",
         u"2 sheep, 1,234,567, 1999"},

        {TextFrench, u"[un] [m]arc, [un] [f]hache, [un] chose, [un] [pf]épées, [un] [proper][f]Lune, [un] [u]or",
         u"un arc, une hache, un(e) chose, des épées, la Lune, or"},
        {TextFrench,
         u"[le] [m]arbre, [le] [f]épée, [le] [m]bois, [le] roc, [le] 2[plur] [f]clé[s], [le] [proper][m]Hugo",
         u"l'arbre, l'épée, le bois, le(la) roc, les 2 clés, le Hugo"},
        {TextFrench, u"2[plur] cheval[al], 1[sing] cheval[al], 2[plur] feu[x], 1[sep]000[plur]",
         u"2 chevaux, 1 cheval, 2 feux, 1.000"},

        {TextGerman, u"[der] [m]Bär, [der] [f]Axt, [der] [n]Tor, [der] [pm]Riesen",
         u"der Bär, die Axt, das Tor, die Riesen"},
        {TextGerman, u"[den] [m]Bären, [den] [f]Axt, [dem] [n]Tor, [dem] [pm]Riesen, [des] [f]Axt, [des] [m]Königs",
         u"den Bären, die Axt, dem Tor, den Riesen, der Axt, des Königs"},
        {TextGerman, u"[ein] [f]Axt, [einen] [m]Bären, [einem] [f]Axt, [eines] [n]Tors, [ein] 2[plur] [n]Schwert[er]",
         u"eine Axt, einen Bären, einer Axt, eines Tors, 2 Schwerter"},
        {TextGerman, u"[ein] [proper][m]Hammer, [einem] [proper][f]Elster, [ein] [u]Gold, [ein] Schwert 2[plur]",
         u"der Hammer, der Elster, Gold, ein Schwert 2"},
        {TextGerman, u"2[plur] Frau[en], 2[plur] Tag[e], 2[plur] Nadel[n], 2[plur] Auto[s]",
         u"2 Frauen, 2 Tage, 2 Nadeln, 2 Autos"},

        {TextItalian,
         u"[il] [m]libro, [il] [m]zaino, [il] [m]gnomo, [il] [m]sasso, [il] [m]scudo, [il] [m]amico, [il] [m]iato",
         u"il libro, lo zaino, lo gnomo, il sasso, lo scudo, l'amico, lo iato"},
        {TextItalian, u"[un] [f]ascia, [un] [m]arco, [un] [m]zaino, [un] [pf]spade, [un] [pm]scudi, [un] [proper][m]Po",
         u"un'ascia, un arco, uno zaino, delle spade, degli scudi, il Po"},
        {TextItalian, u"[il] 2[plur] [m]lupo[i], [il] 2[plur] [f]spada[e], 2[plur] fungo[hi], 2[plur] uomo[_]ini, [il]",
         u"i 2 lupi, le 2 spade, 2 funghi, 2 uomini, "},

        {TextSpanish, u"[el] [f]espada, [el] [pm]arcos, [un] [pf]espadas, [un] [proper][f]Luna, [un] oro",
         u"la espada, los arcos, unas espadas, la Luna, un oro"},
        {TextSpanish, u"[el] 2[plur] [m]arco[s],[b] 2[plur] flor[es], 1[sing] flor[es]",
         u"los 2 arcos, 2 flores, 1 flor"},

        {TextKorean, u"검[을를] 사과[을를] 5[을를] 3[이가] x[은는] 검[과와] 사과[으로로] 검[으로로] 서울[으로로] 7[으로로]",
         u"검을 사과를 5를 3이 x은(는) 검과 사과로 검으로 서울로 7로"},

        // Languages without rules use the English ones.
        {TextPolish, u"[the] 2[plur] sword[s] 1[sep]000", u"the 2 swords 1,000"},
    };
    // The language is part of the failure message, because the cases of every language share this
    // loop.
    for (const auto& c : cases)
        EXPECT_EQ(Render(c.text, c.language), c.shown) << "language " << c.language;
}

// The gender argument selects between the word and the form in the tag: 0 keeps "king", and 1
// replaces the whole word with "queen".
TEST(TextFixup, UsesFormsOfRequestedGender) {
    const std::u16string text = u"king[f:\"queen\"]!";
    EXPECT_EQ(Render(text, TextEnglish, 0), u"king!");
    EXPECT_EQ(Render(text, TextEnglish, 1), u"queen!");
    // These made-up names have the hashes of the two tags that override the gender.
    EXPECT_EQ(Render(text + u"[fdmfpawd]", TextEnglish, 0), u"queen!");
    // The override stands after the word that it changes, so the gender has to be known before the
    // forms are chosen.
    EXPECT_EQ(Render(text + u"[mnoijjjz]", TextEnglish, 1), u"king!");
}

// Unknown tags and single brackets are shown as they are, whereas a backslash is removed and
// protects the character after it. A "<" that doesn't begin markup must not prevent later tags
// from working.
TEST(TextFixup, KeepsMarkupAndInvalidTags) {
    // The last two cases cross the border between two items: a tag at the start of the second item
    // still works, and a backslash at the end of the first one is dropped without affecting the
    // second. An unclosed quote after a plural removes the word, which leaves "2 ".
    struct { std::u16string text, shown; } cases[] = {
        {u"<c=@Warn>x</c> \\[sep\\] C:\\\\a [lbracket]b[rbracket][null]", u"<c=@Warn>x</c> [sep] C:\\a [b]"},
        {u"a [nomark] b [", u"a [nomark] b ["},
        {u"i <3 u [", u"i <3 u ["},
        {u"i <3 you sells 2[sep]000[plur] sword[s] <c=@Warn>[an] apple",
         u"i <3 you sells 2,000 swords <c=@Warn>an apple"},
        {u"\\", u""},
        {u"[]", u"[]"},
        {u"2[plur] a[\"]", u"2 "},
        {u"a\x1\x3[the] b", u"athe b"},
        {u"a\\\x1\x3g", u"ag"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Render(c.text, TextEnglish), c.shown);
}
