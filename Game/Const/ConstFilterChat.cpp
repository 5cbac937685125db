#include "Game/Const/ConstFilterChat.h"

#include <array>
#include <map>
#include <string>

namespace {

constexpr u32 LEVELS = 3;

enum Rule : u8 {
    NEVER,
    IN_A_WORD,                          // no space lies inside it
    ANYWHERE,
    WORD_BEGIN,                         // no space lies inside it, and it begins a word
    WORD,                               // a whole word
};

struct Node {
    std::map<char16_t, Node> next;
    std::array<Rule, LEVELS> rules{};
};

const Node& GetWords() {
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

// Letters that look alike to a reader become the same one, and all that stands between words a space.
char16_t Normalize(char16_t c) {
    static constexpr char16_t halfwidthKana[] =
        u"をぁぃぅぇぉゃゅょっーあいうえおかきくけこさしすせそたちつてとなにぬねのはひふへほまみむめもやゆよらりるれろわん゛゜";
    constexpr char16_t firstHalfwidth = 0xFF66, lastHalfwidth = 0xFF9F;
    static_assert(std::size(halfwidthKana) == lastHalfwidth - firstHalfwidth + 2);
    static constexpr struct { char16_t first, last; } spaces[] = {
        {32, 47}, {58, 64}, {91, 96}, {123, 191}, {0x2010, 0x2670}, {0x3000, 0x301F}, {0xFF61, 0xFF65},
    };
    if (c >= 0xFF01 && c <= 0xFF5E)                         // as wide as a Chinese character
        c -= 0xFF01 - u'!';
    if (c >= u'A' && c <= u'Z')
        return c + (u'a' - u'A');
    for (const auto& range : spaces) {
        if (c >= range.first && c <= range.last)
            return u' ';
    }
    if (c >= 0x30A1 && c <= 0x30F6)                         // katakana
        return c - 96;
    return c >= firstHalfwidth && c <= lastHalfwidth ? halfwidthKana[c - firstHalfwidth] : c;
}

// Where the longest bad word ends that begins here; the beginning when none does. Spaces inside it don't hide it.
size_t FindEnd(const std::u16string& text, size_t begin, u32 level) {
    const bool atWordStart = begin == 0 || text[begin - 1] == u' ';
    bool hasSpace = false;
    size_t end = begin;
    const Node* node = &GetWords();
    for (size_t i = begin; i < text.size(); ++i) {
        if (text[i] == u' ') {
            hasSpace = true;
            continue;
        }
        const auto found = node->next.find(text[i]);
        if (found == node->next.end())
            break;
        node = &found->second;
        const bool atWordEnd = i + 1 == text.size() || text[i + 1] == u' ';
        const Rule rule = node->rules[level - 1];
        if (rule == ANYWHERE || (rule == IN_A_WORD && !hasSpace) || (rule == WORD_BEGIN && !hasSpace && atWordStart) ||
            (rule == WORD && !hasSpace && atWordStart && atWordEnd))
            end = i + 1;
    }
    return end;
}

}  // namespace

void ConstFilterChatApply(char16_t* text, u32 level) {
    if (level == 0 || level > LEVELS)
        return;
    std::u16string normal = text;
    for (char16_t& c : normal)
        c = Normalize(c);
    for (size_t begin = 0; begin < normal.size(); ++begin) {
        if (normal[begin] == u' ')
            continue;
        for (size_t i = begin, end = FindEnd(normal, begin, level); i < end; ++i) {
            if (normal[i] != u' ')
                text[i] = u'-';
        }
    }
}
