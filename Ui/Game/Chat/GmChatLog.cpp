#include "Ui/Game/Chat/GmChatLog.h"
#include "Base/Platform/OsTime.h"
#include "Base/Platform/Pr.h"
#include "Base/rtl/Str.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Graphics/FntColor.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/CommCli.h"
#include "Game/Client/CtFilter.h"
#include "Game/Client/GmName.h"
#include "Game/Const/ConstTime.h"
#include "Net/Conn/GcEvent.h"
#include "Ui/Game/Template/Templates.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <deque>

using std::u16string;
using std::u16string_view;

namespace {

constexpr f32 SHOWN_SECONDS = 18.5f, FADE_SECONDS = 2.5f;

struct Colors { GrColor text, sender; };
Colors GetColors(u32 channel) {
    static constexpr Colors colors[] = {
        {0xFFE0E0E0, 0xFFFFC060}, {0xFFE0E0E0, 0xFF60A0FF}, {0xFFC0D0FF, 0xFFC0D0FF}, {0xFFFFFFFF, 0xFFFFFF80},
        {0xFFB0B0B0, 0xFFCCCCCC}, {0xFF50FFDF, 0xFF50FFDF}, {0xFFFFFFFF, 0xFFFFFFFF}, {0xFFCCCCCC, 0xFFCCCCCC},
        {0xFF50FFDF, 0xFFCCCCCC}, {0xFFE0E0E0, 0xFF00FF60}, {0xFF80FF80, 0xFF80FF80}, {0xFFE0E0E0, 0xFF80C0FF},
        {0xFFFFC4C0, 0xFFFFC0C4}, {0xFFFF9020, 0xFFFF9020}, {0xFFE0E0E0, 0xFF80C0FF},
    };
    return colors[channel < std::size(colors) ? channel : CHAT_ERROR];
}

u16string FilterText(u16string_view text) {
    u16string filtered(text);
    CtFilterText(filtered.data(), PrGetChatFilterLevel());
    return filtered;
}

using TypeNames = std::array<u16string, TEMPLATE_KINDS>;        // shown before the name of a template
struct LineParam {
    const ChatLogLine* line;
    const TypeNames* typeNames;
    bool wasRead;
};

// Returns the space below each line.
f32 LineGap() {
    const u32 language = TextGetLanguage();
    const bool isAsian = language == TextKorean || (language >= TextChineseTraditional && language <= TextJapanese);
    return isAsian ? 6 : 2;
}

class CLine : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        const auto& lineParam = param.Ref<const LineParam>();
        m_line = *lineParam.line;
        m_typeNames = lineParam.typeNames;
        m_hasStartedFading = m_hasFaded = lineParam.wasRead;
        UiIgnoreMouse(frame);

        constexpr u32 effects = FONT_OUTLINE | FONT_SHADOW;
        constexpr GrColor hoverColor = 0xFFFF0000;
        const Colors colors = GetColors(m_line.channel);
        AddMarkup(TEXT, nullptr, FRAME_STYLE_FILL);
        Send(TEXT, CTL_TEXT_ML_SET_REWRITE, true);
        Send(TEXT, CTL_TEXT_ML_SET_EFFECTS, effects);
        Send(TEXT, CTL_TEXT_ML_SET_LINK_EFFECTS, effects);
        Send(TEXT, CTL_TEXT_ML_SET_HOVER_COLOR, &hoverColor);
        CtlTextMlSetColor(Child(TEXT), colors.text);
        Send(TEXT, CTL_TEXT_ML_SET_LINK_COLOR, &colors.sender);
        Compose();
        if (!m_hasStartedFading)
            FrameSetTimer(frame, 0, SHOWN_SECONDS);
    }

    void OnGetInsets(FrameRect& insets) override { insets = {0, LineGap(), 0, 0}; }
    // Caches the size, because hundreds of lines are measured whenever one is added.
    void OnMeasure(const FrameMeasureMsg& measure) override {
        if (m_measured.width != measure.width)
            m_measured = {measure.width, FrameGetDesiredSize(Child(TEXT), {measure.width, 0}).height};
        *measure.size = m_measured;
    }

    // Called when the line begins to fade out, and again when it has faded.
    void OnTimer(const FrameTimerMsg&) override {
        if (std::exchange(m_hasStartedFading, true) || m_isExpanded) {
            m_hasFaded = true;
            return UpdateShown();
        }
        FrameAnimateAlpha(frame, 0, 1, 0, FADE_SECONDS);
        FrameSetTimer(frame, 0, FADE_SECONDS);
    }

    // Also called after a channel was hidden or shown.
    void SetExpanded(bool isExpanded) {
        if (std::exchange(m_isExpanded, isExpanded) != isExpanded && m_hasStartedFading) {
            // A line that was fading out is shown or hidden immediately.
            m_hasFaded = true;
            FrameAnimateAlpha(frame, FRAME_FADE_FROM_START, 1, 1, 0);
        }
        UpdateShown();
    }
    // Builds the text, with the time in front if the player wants that. Called again when something in it has changed.
    void Compose() {
        constexpr u32 quoteTag = 57736;
        const char16_t* text = PrGetFlag(PrFlagChatTimeStamps) ? FormatTimeStamp() : TextEncodeId(UI_TEXT_EMPTY);
        if (m_line.channel == CHAT_ADVICE)          // these lines come without the tag, which Rewrite needs
            text = TextAppendId(text, quoteTag);
        CtlTextMlSetText(Child(TEXT), TextConcat(text, m_line.text.c_str()));
    }
    void OnChildNotify(const FrameNotify& notify) override {
        switch (notify.code) {
        case FRAME_NOTIFY_SIZE:
            m_measured = {};
            return FrameUpdateSize(frame);
        case CTL_TEXT_ML_NOTIFY_CLICK: return OnLink(notify.a.U32(), bool(notify.b));
        case CTL_TEXT_ML_NOTIFY_REWRITE: {
            const u16string text = Rewrite(notify.a.Ref<TArray<char16_t>>().Data());
            CtlAnswerText(notify.a, text);
            m_hasText = !text.empty();
            return UpdateShown();
        }
        }
    }

private:
    enum : u32 { TEXT };
    enum : u32 { LINK_SENDER = 1, LINK_FIRST_TEMPLATE };
    struct Link { u32 type; u16string code, name; };

    void UpdateShown() {
        const bool isShown = m_hasText && !ChatLogIsHidden(m_line.channel) && (m_isExpanded || !m_hasFaded);
        if (isShown == FrameIsShown(frame))
            return;
        FrameShow(frame, isShown);
        FrameUpdateSize(frame);
    }

    const char16_t* FormatTimeStamp() const {
        constexpr u32 timeStamp = 100270;
        constexpr GrColor color = 0xC8FFFFFF;
        const u16string colorNumber = StrFormatW(u"%u", color);     // for the markup in the text
        const char16_t* time = ConstTimeFormatTimeOfDay(OsTimeGetClockFormat(), m_line.fileTime);
        const char16_t* stamp = TextEncodeIdArgs(timeStamp, {{TextStr1, colorNumber.c_str()}, {TextEncoded2, time}});
        return TextConcat(stamp, TextEncodePlain(u" "));
    }

    // Called for the decoded line. A player has typed the text after the quote tag: nothing in it is treated as markup,
    // but templates become links.
    u16string Rewrite(u16string_view decoded) {
        constexpr u16string_view quote = u"<quote>";
        m_links.clear();
        const size_t quoteStart = decoded.find(quote);
        if (quoteStart == decoded.npos)
            return FilterText(decoded);
        const u16string typed = CleanTypedText(decoded.substr(quoteStart + quote.size()));
        const u16string shown = FilterText(typed);
        const u16string beforeQuote = FilterText(decoded.substr(0, quoteStart));
        // In the public channels, templates stay plain text.
        const bool isPublic = m_line.channel == CHAT_ALL || m_line.channel == CHAT_TRADE;
        return beforeQuote + (isPublic ? CtlTextMlQuote(shown) : LinkTemplates(typed, shown));
    }

    // Returns the text that a player has typed, with links in place of templates. `shown` is the filtered text, which
    // has the same length. Everything visible comes from it, but the codes come from `typed`, because the filter could
    // change them.
    u16string LinkTemplates(const u16string& typed, const u16string& shown) {
        u16string text;
        size_t copiedEnd = 0;                               // the end of the part of `shown` that `text` contains
        size_t searchStart = 0;
        size_t bracket = typed.find(u']');
        while (bracket != typed.npos) {
            if (const std::optional<TemplateText> found = FindTemplate(typed, searchStart, bracket)) {
                const u16string_view textBefore = u16string_view(shown).substr(copiedEnd, found->start - copiedEnd);
                const u16string name = shown.substr(found->nameStart, found->nameLength);
                text += CtlTextMlQuote(textBefore);
                text += AddTemplateLink({found->type, found->code, name});
                copiedEnd = bracket + 1;
            }
            searchStart = bracket + 1;
            bracket = typed.find(u']', searchStart);
        }
        const u16string_view textAfter = u16string_view(shown).substr(copiedEnd);
        return text + CtlTextMlQuote(textAfter);
    }

    // Returns the markup for the link.
    u16string AddTemplateLink(const Link& link) {
        const u32 id = LINK_FIRST_TEMPLATE + u32(m_links.size());
        m_links.push_back(link);
        return FormatLink(link, id);
    }

    // Removes line breaks, with which players could add a line that looks like one of the game's own.
    u16string CleanTypedText(u16string_view text) const {
        constexpr u16string_view paragraph = u"<p>";
        u16string typed(text);
        if (m_line.channel == CHAT_TEAM)
            for (size_t position = 0; (position = typed.find(paragraph, position)) != typed.npos;)
                typed.erase(position, paragraph.size());
        if (m_line.channel != CHAT_ADVICE)
            std::ranges::replace_if(typed, [](char16_t c) { return c < u' '; }, u' ');
        return typed;
    }

    // A template in a line, which is written as [name;code].
    struct TemplateText {
        size_t start;                               // the position of the opening bracket
        size_t nameStart, nameLength;
        u16string code;
        u32 type;
    };
    // Returns the template whose closing bracket is at `end`. Returns nothing if the text before that bracket isn't a
    // valid template, or if it begins before `start`.
    static std::optional<TemplateText> FindTemplate(u16string_view text, size_t start, size_t end) {
        const u16string_view part = text.substr(start, end - start);
        const size_t semicolon = part.rfind(u';'), bracket = part.substr(0, semicolon).rfind(u'[');
        if (semicolon == part.npos || bracket == part.npos)
            return {};
        const u16string_view name = part.substr(bracket + 1, semicolon - bracket - 1);
        const u16string code(part.substr(semicolon + 1));
        if (name.empty() || code.empty())
            return {};
        const u32 type = AcctTemplateDecode(code.c_str());
        if (type == TEMPLATE_INVALID)
            return {};
        return TemplateText{
            .start = start + bracket,
            .nameStart = start + bracket + 1,
            .nameLength = name.size(),
            .code = code,
            .type = type,
        };
    }

    // Returns the markup for a link: a template's type and name in brackets. Only the name has the line's colour.
    u16string FormatLink(const Link& link, u32 id) const {
        return StrFormatW(u"<a=%u color=@Quest>[", id) + (*m_typeNames)[link.type] + u"</a>" +
               StrFormatW(u"<a=%u color=%u>", id, GetColors(m_line.channel).text) + CtlTextMlQuote(link.name) +
               u"</a>" + StrFormatW(u"<a=%u color=@Quest>]</a>", id);
    }

    // Called when the player clicks on a link: a template, or the name of the sender.
    void OnLink(u32 id, bool selectsSender) {
        if (id == LINK_SENDER)
            OnSenderLink(selectsSender);
        else if (id >= LINK_FIRST_TEMPLATE && id - LINK_FIRST_TEMPLATE < m_links.size())
            OpenTemplate(m_links[id - LINK_FIRST_TEMPLATE]);
    }

    // `link` is a copy: it stays valid even if handling the message changes m_links.
    void OpenTemplate(const Link link) const {
        const TemplateCodeMsg request = {0, link.type, link.code.c_str(), link.name.c_str()};
        NotifyWindows(UI_MSG_TEMPLATE_CODE_OPEN, request);
    }

    // Selects the sender if `selectsSender` is set and the sender is in sight. Otherwise, begins a whisper.
    void OnSenderLink(bool selectsSender) const {
        TArray<char16_t> sender;
        CtlTextMlGetLinkText(Child(TEXT), LINK_SENDER, sender);
        char16_t name[GcNameSize];
        ChatNormalizeName(name, sender.Data(), GcNameSize);
        const u32 agent = CharCliGetPlayerAgentId(CharCliFindPlayerByName(name));
        if (selectsSender && AgentViewIsLive(agent)) {
            FrameSetFocus(0);
            AgentViewSelect(agent);
        } else {
            FrameNotifyParent(frame, GM_CHAT_LOG_NOTIFY_NAME, name);
        }
    }

    ChatLogLine m_line;
    const TypeNames* m_typeNames = nullptr;
    std::vector<Link> m_links;
    FrameSize m_measured;
    bool m_hasText = false, m_isExpanded = false;
    bool m_hasStartedFading = false, m_hasFaded = false;
};

// The time at which the previous chat log was destroyed, for example when the map changed. The player hasn't seen any
// lines that are newer than this.
u64 s_closedTime = 0;

// The content of the view: the lines, from the bottom to the top.
class CLines : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CLines::SetExpanded>(GM_CHAT_LOG_SET_EXPANDED), On<&CLines::ComposeLines>(UI_MSG_CHAT_FILTER_CHANGED),
            On<&CLines::OnPreferenceChanged>(PrMessageFlag), On<&CLines::OnLine>(UI_MSG_CHAT_LINE),
            On<&CLines::OnAgentLine>(UI_MSG_CHAT_AGENT), On<&CLines::OnNamedLine>(UI_MSG_CHAT_NAMED),
            On<&CLines::OnPlayerLine>(UI_MSG_CHAT_PLAYER),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr u64 shownDuration = u64(SHOWN_SECONDS * 10'000'000);
        UiIgnoreMouse(frame);
        RequestTypeNames();
        for (u32 cursor = 0; const ChatLogLine* line = ChatLogNext(cursor);)
            AddLine(*line, line->fileTime + shownDuration < s_closedTime);
    }
    void OnDestroy() override { s_closedTime = ChatLogGetTime(); }
    void OnLanguageChanged(const FrameLanguageMsg&) override { RequestTypeNames(); }
    void OnTextReady(const FrameTextMsg& ready) override {
        m_typeNames[ready.key] = ready.text;
        ComposeLines();
    }

    void SetExpanded(bool isExpanded) {
        m_isExpanded = isExpanded;
        for (HFrame line : m_lines)
            UiCall(line, &CLine::SetExpanded, isExpanded);
    }
    void ComposeLines() {
        for (HFrame line : m_lines)
            UiCall(line, &CLine::Compose);
    }
    void OnPreferenceChanged(const PrChange& change) {
        if (change.index == PrFlagChatTimeStamps)
            ComposeLines();
        else
            SetExpanded(m_isExpanded);              // the preference may have hidden or shown a channel
    }
    void OnLine(const ChatMsg& line) { AddChat(UI_MSG_CHAT_LINE, line); }
    void OnAgentLine(const ChatMsg& line) { AddChat(UI_MSG_CHAT_AGENT, line); }
    void OnNamedLine(const ChatMsg& line) { AddChat(UI_MSG_CHAT_NAMED, line); }
    void OnPlayerLine(const ChatMsg& line) { AddChat(UI_MSG_CHAT_PLAYER, line); }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == FRAME_NOTIFY_SIZE)
            Rearrange();
        else if (notify.code == GM_CHAT_LOG_NOTIFY_NAME)
            FrameNotifyParent(frame, notify.code, notify.a);
    }

    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {measure.width, 0};
        for (HFrame line : m_lines)
            measure.size->height += Height(line, measure.width);
    }
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        f32 bottom = 0;
        for (auto line = m_lines.rbegin(); line != m_lines.rend(); ++line)
            if (const f32 height = Height(*line, client.width)) {
                FrameSetRect(*line, {0, bottom}, {client.width, height});
                bottom += height;
            }
    }

    static constexpr u32 NOTIFY_LINE_REMOVED = 7;   // a: s32, the height of a line that was removed at the top

private:
    static f32 Height(HFrame line, f32 width) {
        return FrameIsShown(line) ? FrameGetDesiredSize(line, {width, 0}).height : 0;
    }

    void RequestTypeNames() {
        enum : u32 { EQUIPMENT = 75647, SKILLS = 75648 };
        FrameTextSetKeyed(frame, TextEncodeId(EQUIPMENT), TEMPLATE_EQUIPMENT);
        FrameTextSetKeyed(frame, TextEncodeId(SKILLS), TEMPLATE_SKILLS);
    }

    // The event says which of the line's fields are set.
    void AddChat(FrameEvent<ChatMsg> event, const ChatMsg& line) {
        if (line.channel != CHAT_ERROR)
            AddLine({line.channel, ChatFormatLine(event, line), ChatLogGetTime()}, false);
    }
    // Adds a line at the bottom, and removes the oldest one if there are too many.
    void AddLine(const ChatLogLine& line, bool wasRead) {
        if (m_lines.size() == CHAT_LOG_LINES) {
            const HFrame oldest = m_lines.front();
            m_lines.pop_front();
            // The parent scrolls by this height, so that the other lines stay where they are.
            const s32 removedHeight = s32(std::lround(Height(oldest, FrameGetGeometry(frame).size.width)));
            FrameNotifyParent(frame, NOTIFY_LINE_REMOVED, removedHeight);
            FrameDestroy(oldest);
        }
        const LineParam param = {&line, &m_typeNames, wasRead};
        m_lines.push_back(FrameCreate(frame, FRAME_STYLE_HIDDEN, 0, UiCtlInstance<CLine>, &param));
        UiCall(m_lines.back(), &CLine::SetExpanded, m_isExpanded);
        Rearrange();
    }

    std::deque<HFrame> m_lines;
    TypeNames m_typeNames;
    bool m_isExpanded = false;
};

class CChatLog : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CChatLog::SetExpanded>(GM_CHAT_LOG_SET_EXPANDED)}; }

    void OnCreate(FrameArg) override {
        UiIgnoreMouse(frame);
        const CtlContent lines = {0, UiCtlInstance<CLines>};
        FrameCreate(frame, CTL_VIEW_CHAT | CTL_VIEW_BAR_AT_LEFT, VIEW, UiViewProc, &lines);
    }
    // Rounds the height to whole lines, so that none is cut off at the top.
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        const f32 lineHeight = FontHeight() + LineGap();
        FrameSetRect(Child(VIEW), {0, 0},
                     {client.width, std::max(std::floor(client.height / lineHeight), 1.0f) * lineHeight});
    }

    void SetExpanded(bool isExpanded) {
        FrameSetMouseFlags(Child(VIEW), isExpanded ? u32(FRAME_MOUSE_DEFAULT) : 0, ~0u);
        Send(VIEW, CTL_VIEW_SET_ACTIVE, isExpanded);
        Send(VIEW, GM_CHAT_LOG_SET_EXPANDED, isExpanded);
        CtlViewSetVertScrollPos(Child(VIEW), m_newestPosition);
    }

    void OnChildNotify(const FrameNotify& notify) override {
        switch (notify.code) {
        case GM_CHAT_LOG_NOTIFY_NAME: FrameNotifyParent(frame, notify.code, notify.a); break;
        case CTL_VIEW_NOTIFY_CONTENT: UpdateScrollPosition(notify.frame, 0); break;
        case CLines::NOTIFY_LINE_REMOVED: UpdateScrollPosition(notify.frame, notify.a.S32()); break;
        }
    }

private:
    enum : u32 { VIEW };

    // Called when the content has changed. If the player has scrolled back, the same lines stay in sight. Otherwise,
    // the newest line does. `removedHeight` is what was removed at the top.
    void UpdateScrollPosition(HFrame view, s32 removedHeight) {
        const CtlViewScroll scroll = CtlViewGetVertScroll(view);
        const bool wasAtNewest = scroll.position >= m_newestPosition;
        m_newestPosition = scroll.maximum - scroll.page + 1;
        CtlViewSetVertScrollPos(view, wasAtNewest ? m_newestPosition : scroll.position - removedHeight);
    }

    s32 m_newestPosition = 0;                       // the scroll position that shows the newest line
};

}  // namespace

intptr_t GmChatLogProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CChatLog>(msg, a, b); }
