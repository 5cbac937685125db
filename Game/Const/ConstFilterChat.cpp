#include "Game/Const/ConstFilterChat.h"

#include <array>
#include <map>
#include <string>

namespace {

constexpr u32 LEVELS = 3;

// Where a word is replaced.
enum Rule : u8 {
    NEVER,
    PART_OF_WORD,                       // also inside another word
    ANYWHERE,                           // even if there are spaces between its letters
    START_OF_WORD,
    WHOLE_WORD,
};

// A letter in the tree of all filtered words. Rules are set at the last letter of a word, one for each level.
struct Node {
    std::map<char16_t, Node> next;
    std::array<Rule, LEVELS> rules{};
};

const Node& GetWordTree() {
    static const Node root = [] {
        static constexpr struct { const char16_t* word; std::array<Rule, LEVELS> rules; } words[] = {
#include "Game/Const/Data/BadWords.txt"
        };
        Node root;
        for (const auto& row : words) {
            Node* node = &root;
            for (const char16_t* c = row.word; *c; ++c)
                node = &node->next[*c];
            node->rules = row.rules;
        }
        return root;
    }();
    return root;
}

// Maps characters that read the same to one of them, and all punctuation to a space. The order of the steps matters:
// full-width characters become ASCII characters first, to which the next steps apply.
char16_t Normalize(char16_t c) {
    static constexpr char16_t halfwidthKana[] =
        u"をぁぃぅぇぉゃゅょっーあいうえおかきくけこさしすせそたちつてとなにぬねのはひふへほまみむめもやゆよらりるれろわん゛゜";
    constexpr char16_t firstHalfwidth = 0xFF66, lastHalfwidth = 0xFF9F;
    static_assert(std::size(halfwidthKana) == lastHalfwidth - firstHalfwidth + 2);
    static constexpr struct { char16_t first, last; } spaces[] = {
        {u' ', u'/'}, {u':', u'@'}, {u'[', u'`'}, {u'{', u'\u00BF'},     // ASCII and Latin-1 punctuation
        {0x2010, 0x2670}, {0x3000, 0x301F}, {0xFF61, 0xFF65},
    };
    constexpr char16_t firstKatakana = 0x30A1, lastKatakana = 0x30F6, firstHiragana = 0x3041;
    if (c >= 0xFF01 && c <= 0xFF5E)                         // full-width forms of ASCII characters
        c -= 0xFF01 - u'!';
    if (c >= u'A' && c <= u'Z')
        return c + (u'a' - u'A');
    for (const auto& range : spaces) {
        if (c >= range.first && c <= range.last)
            return u' ';
    }
    if (c >= firstKatakana && c <= lastKatakana)
        return c - firstKatakana + firstHiragana;
    return c >= firstHalfwidth && c <= lastHalfwidth ? halfwidthKana[c - firstHalfwidth] : c;
}

// Returns true if the rule applies to a match. Only ANYWHERE also applies if there are spaces within the match.
bool IsFiltered(Rule rule, bool startsWord, bool endsWord, bool hasSpace) {
    switch (rule) {
    case NEVER: return false;
    case ANYWHERE: return true;
    case PART_OF_WORD: return !hasSpace;
    case START_OF_WORD: return !hasSpace && startsWord;
    case WHOLE_WORD: return !hasSpace && startsWord && endsWord;
    }
    return false;
}

// Returns the end of the longest filtered word that starts at `begin`, or `begin` if there is none.
size_t FindWordEnd(const std::u16string& text, size_t begin, u32 level) {
    const bool startsWord = begin == 0 || text[begin - 1] == u' ';
    bool hasSpace = false;
    size_t end = begin;
    const Node* node = &GetWordTree();
    for (size_t i = begin; i < text.size(); ++i) {
        if (text[i] == u' ') {
            hasSpace = true;
            continue;
        }
        const auto found = node->next.find(text[i]);
        if (found == node->next.end())
            break;
        node = &found->second;
        const bool endsWord = i + 1 == text.size() || text[i + 1] == u' ';
        if (IsFiltered(node->rules[level - 1], startsWord, endsWord, hasSpace))
            end = i + 1;
    }
    return end;
}

}  // namespace

// Replaces the letters of all filtered words with hyphens.
void ConstFilterChatApply(char16_t* text, u32 level) {
    if (level == 0 || level > LEVELS)
        return;
    std::u16string normalized = text;
    for (char16_t& c : normalized)
        c = Normalize(c);
    for (size_t begin = 0; begin < normalized.size(); ++begin) {
        if (normalized[begin] == u' ')
            continue;
        const size_t end = FindWordEnd(normalized, begin, level);
        for (size_t i = begin; i < end; ++i) {
            if (normalized[i] != u' ')
                text[i] = u'-';
        }
    }
}
