#include "Engine/Controls/CtlMarkup.h"

#include "Base/rtl/Str.h"

#include <algorithm>

using std::u16string;
using std::u16string_view;

namespace {

bool IsSameText(u16string_view text, const char16_t* other) {
    return text.size() == StrLenW(other) && StrCompareNIW(u16string(text).c_str(), other, text.size()) == 0;
}

// Returns the colour for "#rrggbb", for "@" and a name, or for a decimal number whose value is 0xAARRGGBB. Returns 0
// for anything else.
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
        if (IsSameText(value, entry.name))
            return entry.color;
    }
    return StrParseUintW(text.c_str());
}

class Parser {
public:
    // Divides the text at its tags. A "<" that doesn't begin a tag is plain text.
    CtlMarkup Parse(u16string_view text) {
        while (!text.empty()) {
            const size_t plainLength = std::min(text.find(u'<'), text.size());
            AddText(text.substr(0, plainLength));
            text.remove_prefix(plainLength);
            if (text.empty())
                break;
            const size_t tagEnd = text.find(u'>');
            const bool isTag = tagEnd != text.npos && tagEnd > 1 && (IsLetter(text[1]) || text[1] == u'/');
            if (!isTag) {
                AddText(text.substr(0, 1));
                text.remove_prefix(1);
                continue;
            }
            const u16string_view tag = text.substr(1, tagEnd - 1);
            text.remove_prefix(tagEnd + 1);
            // The text after a quote tag is taken as it is, even if it contains tags.
            const size_t quotedLength = GetQuotedLength(tag, text.size());
            if (quotedLength > 0) {
                AddText(text.substr(0, quotedLength));
                text.remove_prefix(quotedLength);
            } else {
                ApplyTag(tag);
            }
        }
        return std::move(m_markup);
    }

private:
    static bool IsLetter(char16_t c) { return (c | 0x20) >= u'a' && (c | 0x20) <= u'z'; }

    // Returns how many of the following characters are plain text because of this tag: 5 for <quote=5>, and all that
    // remain for <quote>. Returns 0 for other tags.
    static size_t GetQuotedLength(u16string_view tag, size_t remainingLength) {
        const size_t equals = std::min(tag.find(u'='), tag.size());
        if (!IsSameText(tag.substr(0, equals), u"quote"))
            return 0;
        if (equals == tag.size())
            return remainingLength;
        return std::min<size_t>(StrParseUintW(u16string(tag.substr(equals + 1)).c_str()), remainingLength);
    }

    // Starts a link. `value` is the part of the tag after "a=": the link's number and an optional colour, such as
    // "12 color=#ff0000".
    void BeginLink(u16string_view value) {
        constexpr u16string_view colorKey = u"color=";
        const size_t colorStart = value.find(colorKey);
        m_isLink = true;
        m_link = StrParseUintW(u16string(value).c_str());
        m_linkColor = colorStart == value.npos ? 0 : ParseColor(value.substr(colorStart + colorKey.size()));
    }

    void ApplyTag(u16string_view tag) {
        const size_t equals = std::min(tag.find(u'='), tag.size());
        const u16string_view name = tag.substr(0, equals);
        const u16string_view value = tag.substr(std::min(equals + 1, tag.size()));
        if (IsSameText(name, u"c")) {
            m_colors.push_back(ParseColor(value));
        } else if (IsSameText(name, u"/c")) {
            if (!m_colors.empty())
                m_colors.pop_back();
        } else if (IsSameText(name, u"a")) {
            BeginLink(value);
        } else if (IsSameText(name, u"/a")) {
            m_isLink = false;
        } else if (IsSameText(name, u"p")) {
            AddText(u"\n\n");
        } else if (name.starts_with(u'/')) {
            if (!m_styles.empty() && m_styles.back() == TextStyleFind(u16string(name.substr(1)).c_str()))
                m_styles.pop_back();
        } else if (const s32 style = TextStyleFind(u16string(name).c_str()); style >= 0) {
            m_styles.push_back(style);
        }
    }

    // Adds text in the current style, colour and link.
    void AddText(u16string_view text) {
        if (text.empty())
            return;
        const s32 style = m_styles.empty() ? FrameOwnStyle : m_styles.back();
        GrColor color = 0;
        if (m_isLink)
            color = m_linkColor;
        else if (!m_colors.empty())
            color = m_colors.back();
        m_markup.runs.push_back({m_markup.text.size(), text.size(), style, color, m_isLink, m_link});
        m_markup.text += text;
        if (m_markup.styles.empty() || m_markup.styles.back().style != style)
            m_markup.styles.push_back({0, style});
        m_markup.styles.back().length += text.size();
    }

    CtlMarkup            m_markup;
    std::vector<GrColor> m_colors;
    std::vector<s32>     m_styles;
    bool    m_isLink = false;
    u32     m_link = 0;
    GrColor m_linkColor = 0;
};

} // namespace

CtlMarkup CtlMarkupParse(u16string_view text) { return Parser().Parse(text); }
