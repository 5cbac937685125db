#include "Engine/Controls/CtlMarkup.h"

#include "Base/rtl/Str.h"
#include "Engine/Frame/FrText.h"

#include <algorithm>

using std::u16string;
using std::u16string_view;

namespace {

bool IsSame(u16string_view a, const char16_t* b) {
    return a.size() == StrLenW(b) && StrCompareNIW(u16string(a).c_str(), b, a.size()) == 0;
}

// "#rrggbb", "@" and a name, or a decimal 0xAARRGGBB. 0 for anything else.
GrColor ParseColor(u16string_view value) {
    static constexpr struct { const char16_t* name; GrColor color; } names[] = {
        {u"@Label", 0xFFFFEAB8},       {u"@Warning", 0xFFFC423B},      {u"@Quest", 0xFF00FF00},
        {u"@ItemUnique", 0xFF00FF00},  {u"@ItemRare", 0xFFFFD232},     {u"@ItemUncommon", 0xFFAF78FF},
        {u"@ItemDull", 0xFFA0A0A0},    {u"@ItemBonus", 0xFFA0F5F8},    {u"@ItemEnhance", 0xFFA0F5F8},
        {u"@CinName", 0xFFF0F0F0},     {u"@ItemCommon", 0xFFF0F0F0},   {u"@ItemBasic", 0xFFF0F0F0},
        {u"@ItemAssign", 0xFFF0F0F0},  {u"@ItemCustom", 0xFFF0F0F0},   {u"@ItemRestrict", 0xFFF0F0F0},
    };
    const u16string text(value);
    if (text.starts_with(u'#'))
        return 0xFF000000 | StrParseUintW(text.c_str() + 1, nullptr, 16);
    for (const auto& entry : names) {
        if (IsSame(value, entry.name))
            return entry.color;
    }
    return StrParseUintW(text.c_str());
}

class Parser {
public:
    std::vector<CtlMarkupBlock> Parse(u16string_view text) {
        while (!text.empty()) {
            const size_t plain = std::min(text.find(u'<'), text.size());
            Add(text.substr(0, plain));
            text.remove_prefix(plain);
            if (text.empty())
                break;
            const size_t end = text.find(u'>');
            const bool isTag = end != text.npos && end > 1 && (IsLetter(text[1]) || text[1] == u'/');
            if (!isTag) {
                Add(text.substr(0, 1));
                text.remove_prefix(1);
                continue;
            }
            const u16string_view tag = text.substr(1, end - 1);
            text.remove_prefix(end + 1);
            if (const size_t quoted = GetQuoted(tag, text.size())) {
                Add(text.substr(0, quoted));
                text.remove_prefix(quoted);
            } else {
                Apply(tag);
            }
        }
        return std::move(m_blocks);
    }

private:
    static bool IsLetter(char16_t c) { return (c | 0x20) >= u'a' && (c | 0x20) <= u'z'; }

    // How much of the rest a quote tag makes plain text.
    static size_t GetQuoted(u16string_view tag, size_t rest) {
        const size_t equals = std::min(tag.find(u'='), tag.size());
        if (!IsSame(tag.substr(0, equals), u"quote"))
            return 0;
        return equals == tag.size() ? rest
                                    : std::min<size_t>(StrParseUintW(u16string(tag.substr(equals + 1)).c_str()), rest);
    }

    void Apply(u16string_view tag) {
        const size_t equals = std::min(tag.find(u'='), tag.size());
        const u16string_view name = tag.substr(0, equals);
        const u16string_view value = tag.substr(std::min(equals + 1, tag.size()));
        if (IsSame(name, u"c")) {
            m_colors.push_back(ParseColor(value));
        } else if (IsSame(name, u"/c")) {
            if (!m_colors.empty())
                m_colors.pop_back();
        } else if (IsSame(name, u"a")) {
            constexpr u16string_view color = u"color=";
            const size_t colorAt = value.find(color);
            m_isLink = true;
            m_link = StrParseUintW(u16string(value).c_str());
            m_linkColor = colorAt == value.npos ? 0 : ParseColor(value.substr(colorAt + color.size()));
        } else if (IsSame(name, u"/a")) {
            m_isLink = false;
        } else if (IsSame(name, u"p")) {
            Add(u"\n\n");
        } else if (name.starts_with(u'/')) {
            if (TextStyleFind(u16string(name.substr(1)).c_str()) == m_style)
                SetStyle(-1);
        } else if (const s32 style = TextStyleFind(u16string(name).c_str()); style >= 0) {
            SetStyle(style);
        }
    }

    // The lines of another style are lines of their own, whether the text breaks there or not.
    void SetStyle(s32 style) {
        if (style == m_style)
            return;
        m_style = style;
        if (!m_blocks.empty() && m_blocks.back().text.ends_with(u'\n'))
            m_blocks.back().text.pop_back();
        m_beginsBlock = true;
    }

    void Add(u16string_view text) {
        if (m_beginsBlock && !m_blocks.empty() && text.starts_with(u'\n'))
            text.remove_prefix(1);
        if (text.empty())
            return;
        if (std::exchange(m_beginsBlock, false))
            m_blocks.push_back({m_style, {}, {}});
        CtlMarkupBlock& block = m_blocks.back();
        const GrColor color = m_isLink ? m_linkColor : m_colors.empty() ? 0 : m_colors.back();
        block.runs.push_back({block.text.size(), text.size(), color, m_isLink, m_link});
        block.text += text;
    }

    std::vector<CtlMarkupBlock> m_blocks;
    std::vector<GrColor>        m_colors;
    s32     m_style = -1;
    bool    m_beginsBlock = true;
    bool    m_isLink = false;
    u32     m_link = 0;
    GrColor m_linkColor = 0;
};

} // namespace

std::vector<CtlMarkupBlock> CtlMarkupParse(u16string_view text) { return Parser().Parse(text); }
