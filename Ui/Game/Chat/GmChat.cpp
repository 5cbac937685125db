#include "Ui/Game/Chat/GmChat.h"
#include "Base/Platform/OsInput.h"
#include "Base/Platform/OsUrl.h"
#include "Base/Platform/Pr.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Str.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Graphics/FntColor.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/CommCli.h"
#include "Game/Client/GmName.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/MsCli.h"
#include "Net/Conn/GcAccount.h"
#include "Ui/Controls/UiCtlDropMenu.h"
#include "Ui/Game/Chat/GmChatLog.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/UiApi.h"
#include "Ui/UiArt.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiSkin.h"

using std::u16string;
using std::u16string_view;

namespace {

constexpr u32 LONGEST_LINE = 122;                   // with its channel and the name in front

enum Tab : u32 { TAB_ALL, TAB_ALLIANCE, TAB_GUILD, TAB_TEAM, TAB_TRADE, TAB_WHISPER, TAB_COUNT };
constexpr u32 KEY_APOSTROPHE = 3;
constexpr struct { char16_t prefix; u32 key; u32 text, observerText; GrColor color; } CHAT_TABS[TAB_COUNT] = {
    {u'!', '1', 722, 722, UI_WHITE},   {u'%', '5', 16194, 16194, 0xFFFFC060},
    {u'@', '2', 723, 723, 0xFF00FF60}, {u'#', '3', 725, 724, 0xFF80C0FF},
    {u'$', '4', 726, 726, 0xFFFFC0C4}, {u'"', KEY_APOSTROPHE, 727, 727, 0xFFE0E0E0},
};
constexpr Tab TAB_ORDER[] = {TAB_ALL, TAB_GUILD, TAB_TEAM, TAB_TRADE, TAB_ALLIANCE, TAB_WHISPER};

constexpr struct { u32 channel, text, observerText; } CHAT_FILTERS[] = {
    {CHAT_ALL, 718, 718},   {CHAT_GUILD, 717, 717},        {CHAT_TEAM, 720, 719},
    {CHAT_TRADE, 721, 721}, {CHAT_ALLIANCE, 27504, 27504}, {CHAT_EMOTE, 716, 716},
};

// Not where Shift with this key types what one may begin a line with: a digit in French, an umlaut in German.
bool ChoosesTab(const FrameKeyMsg& key) {
    const char16_t onEnglishKey = key.code == KEY_APOSTROPHE ? u'\'' : char16_t(key.code);
    return key.modifiers & EvtModShift && OsInputKeyToChar(key.code) == onEnglishKey;
}

std::optional<Tab> TabOfKey(u32 key) {
    for (Tab tab : TAB_ORDER)
        if (CHAT_TABS[tab].key == key)
            return tab;
    return {};
}

// A tab or a filter: a label that has a ground while it is checked.
intptr_t SwitchProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (UiCtlAnswerBase(msg, a, CtlBtnProc, CTL_BTN_BACKGROUND))
        return 0;
    switch (msg.message) {
    case FRAME_MSG_DRAW_PART:
        if (const auto& part = a.Ref<FrameDrawPartMsg>(); FrameSendMessage(msg.frame, CTL_BTN_IS_CHECKED))
            FrameAddNineSlice(msg.frame, part.rect, FileIdToName(GM_FILE_CHAT_TAB), {32, 32}, UI_ART_BLEND,
                              UI_ART_TEXTURE, part.layer);
        return 0;
    case CTL_BTN_LABEL: {
        constexpr GrColor disabled = 0xFF707070;
        FrameDrawMsg label = a.Ref<FrameDrawMsg>();
        const bool isGrey = std::exchange(label.words[2], 0).U32() & CTL_LABEL_GREY;
        label.words[0] = label.words[0].U32() | FRAME_TEXT_SINGLE_LINE;
        label.words[1] = FONT_OUTLINE;
        CtlDrawLabel(msg, label, isGrey                                             ? disabled
                                 : FrameIsMouseOver(msg.frame)                      ? UI_COLOR_LABEL_LIT
                                 : FrameSendMessage(msg.frame, CTL_BTN_IS_CHECKED)  ? UI_COLOR_CHOSEN : 0xFFC8C8C8);
        return 0;
    }
    }
    return FrameDefaultProc(msg, a, b);
}

// Its children side by side: each has what it needs, and an equal part of the rest. With its create parameter all are
// equally wide where they have room. Its parent hears of a click as NOTIFY_CLICK with the child's id.
class CStrip : public CUiPage {
public:
    static constexpr u32 NOTIFY_CLICK = 6;
    void OnCreate(FrameArg isEven) override {
        m_isEven = bool(isEven);
        UiIgnoreMouse(frame);
    }
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        const auto needs = [](HFrame child) { return FrameGetDesiredSize(child, {}).width; };
        const f32 part = client.width / f32(TAB_COUNT);
        f32 rest = client.width, widest = 0, left = 0;
        CtlForEachChild(frame, [&](HFrame child) {
            rest -= needs(child);
            widest = std::max(widest, needs(child));
        });
        const bool isEven = m_isEven && widest <= part;
        CtlForEachChild(frame, [&](HFrame child) {
            const f32 width = isEven ? part : needs(child) + rest / f32(TAB_COUNT);
            FrameSetRect(child, {FrameSnapToPixel(std::exchange(left, left + width)), 0}, {width - 1, client.height});
        });
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == CTL_BTN_NOTIFY_CLICK)
            FrameNotifyParent(frame, NOTIFY_CLICK, notify.childId);
    }

private:
    bool m_isEven = false;
};
intptr_t StripProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CStrip>(msg, a, b); }

// Its user data tells whether the window is open.
intptr_t StateButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr UiSheet faces = {GM_FILE_CHAT_BUTTON, {64, 64}, {40, 32}};
    constexpr u32 layer = 5;
    if (UiCtlAnswerBase(msg, a, CtlBtnProc, CTL_BTN_NO_LABEL))
        return 0;
    if (msg.message == FRAME_MSG_DRAW_PART)
        return 0;
    if (msg.message == FRAME_MSG_CONTENT_BUILT && UiIsBuilding(a.Ref<FrameContentMsg>(), layer))
        faces.Draw(msg.frame, a.Ref<FrameContentMsg>().client, FrameGetUserData(msg.frame).U32(), layer);
    return FrameDefaultProc(msg, a, b);
}

// On both lines: the window sees each key first, and its character is dropped with it. The user data is the colour.
constexpr u32 LINE_NOTIFY_KEY = 13;                 // a: FrameKeyMsg; answered: used up
intptr_t LineProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    void*& isKeyUsed = *msg.instance;
    switch (msg.message) {
    case FRAME_MSG_KEY_DOWN:
        isKeyUsed = reinterpret_cast<void*>(FrameNotifyParent(msg.frame, LINE_NOTIFY_KEY, a));
        if (isKeyUsed)
            return 0;
        break;
    case FRAME_MSG_CHAR:
        if (std::exchange(isKeyUsed, nullptr))
            return 0;
        break;
    case FRAME_MSG_KEY_UP: isKeyUsed = nullptr; break;
    case CTL_EDIT_LABEL:
        if (const GrColor color = FrameGetUserData(msg.frame).U32(); color && !a.Ref<FrameDrawMsg>().words[2])
            return CtlDrawLabel(msg, a.Ref<FrameDrawMsg>(), color), 0;
        break;
    }
    return FrameDefaultProc(msg, a, b);
}

// The window's frame, which keeps its room while it isn't drawn: that is, without flags.
intptr_t GroundProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    const bool isBare = msg.message == FRAME_MSG_CONTENT_BUILT && !(msg.procFlags & UI_FRAME_2);
    return isBare ? FrameDefaultProc(msg, a, b) : UiWindowFrameProc(msg, a, b);
}

class CChat : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        CreateChildren();
        m_isInGuild = !GuCliIsDataReady() || GuCliGetOwnGuildIndex();

        const ChatDraft draft = ChatEditGetText();
        CtlEditSetText(Child(MESSAGE), draft.text.c_str());
        CtlEditSetText(Child(NAME), *ChatEditGetName() ? ChatEditGetName() : ChatEditGetLastWhisper());
        const u32 state = u32(PrGetInt(PrIntChatState)), tab = u32(PrGetInt(PrIntChatTab));
        m_state = state < STATE_COUNT ? State(state) : COLLAPSED;
        m_tab = tab < TAB_COUNT && (tab != TAB_WHISPER || !Name().empty()) ? Tab(tab) : TAB_ALL;
        if (m_state == COLLAPSED && ShowsFirstHint())
            m_state = TYPING;
        UpdateTabs();
        UpdateFilters();
        UpdateNames();
        if (draft.hasFocus && FrameSetFocus(Child(MESSAGE)))
            CtlEditSetSelection(Child(MESSAGE), CTL_EDIT_END, CTL_EDIT_END);

        for (Tab one : TAB_ORDER)
            FrameRegisterHotkey(frame, CHAT_TABS[one].key, FRAME_HOTKEY_SHIFT);
        FrameRegisterHotkey(frame, GM_KEY_CHAT_COMMAND, FRAME_HOTKEY_ANY);
    }

    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = measure.Available(); }
    // The warning stands beside the line, towards the middle of the screen.
    void OnLayoutChildren(const FrameClientSizeMsg&) override {
        constexpr f32 widest = 400;
        const HFrame warning = Child(WARNING);
        if (!warning)
            return;
        const FrameGeometry line = FrameGetGeometry(Child(MESSAGE));
        const FrameSize size = FrameGetDesiredSize(warning, {widest, 0}), screen = FrameGetScreenSize();
        const Vec2 half = Vec2{line.size.width, line.size.height} * 0.5f;
        const FramePoint middle = FrameMapPoint(frame, line.position + half, 0);
        FrameSetRect(warning, line.position + Vec2{middle.x < screen.width / 2 ? line.size.width : -size.width,
                                                   middle.y < screen.height / 2 ? line.size.height : -size.height},
                     size);
    }

    void OnKeyDown(const FrameKeyMsg& key) override {
        if (const std::optional<Tab> tab = TabOfKey(key.code))
            return SelectTab(*tab);
        if (key.code != GM_KEY_CHAT_COMMAND)
            return;
        SetState(OpenState(), m_tab);
        FrameSetFocus(Child(MESSAGE));
        SetMessage(u"/");
    }

    void OnMessage(u32 message, FrameArg a, FrameArg) {
        switch (message) {
        case GM_CHAT_COLLAPSE: return SetState(COLLAPSED, m_tab);
        case GM_CHAT_FOCUS: return Focus();
        case GM_CHAT_OPEN_FULL: return SetState(m_state == COLLAPSED ? FULL : m_state, m_tab);
        case GM_CHAT_OPEN: return SetState(OpenState(), m_tab);
        case GM_CHAT_WHISPER: return StartWhisper(a.Ptr<const char16_t>());
        case UI_MSG_CHAT_APPEND_LINK: return AppendLink(a.Ptr<const char16_t>());
        case UI_MSG_CHAT_NAMES_CHANGED: return UpdateNames();
        case PrMessageFlag: return UpdateFilters();
        case UI_MSG_GUILD_JOINED:
        case UI_MSG_GUILD_LEFT:
        case UI_MSG_GUILD_READY:
            m_isInGuild = GuCliGetOwnGuildIndex();
            return UpdateTabs();
        }
    }

    intptr_t IsCollapsed(FrameArg, FrameArg b) { return CtlAnswer(b, m_state == COLLAPSED); }
    intptr_t OnNotify(FrameArg a, FrameArg) {
        const auto& notify = a.Ref<const FrameNotify>();
        if (notify.code == LINE_NOTIFY_KEY)
            return OnLineKey(notify.childId, notify.a.Ref<const FrameKeyMsg>());
        if (notify.code == FRAME_NOTIFY_DESTROYING && notify.childId == MESSAGE)
            ChatEditSetText({CtlEditGetText(notify.frame), m_isTyping});
        else if (notify.code == FRAME_NOTIFY_DESTROYING && notify.childId == NAME)
            ChatEditSetName(CtlEditGetText(notify.frame).c_str());
        else if (notify.childId == MESSAGE &&
                 (notify.code == CTL_EDIT_NOTIFY_FOCUS || notify.code == CTL_EDIT_NOTIFY_FOCUS_LOST))
            m_isTyping = notify.code == CTL_EDIT_NOTIFY_FOCUS || !IsAlive();
        else if (notify.code == FRAME_NOTIFY_USER)
            OnChildUsed(notify.childId, notify.a);
        return 0;
    }
    static constexpr UiMessage<CChat> MESSAGES[] = {
        {GM_CHAT_IS_COLLAPSED, &CChat::IsCollapsed}, {FRAME_MSG_CHILD_NOTIFY, &CChat::OnNotify},
        GM_CHAT_COLLAPSE, GM_CHAT_FOCUS, GM_CHAT_OPEN_FULL, GM_CHAT_OPEN, GM_CHAT_WHISPER, UI_MSG_CHAT_NAMES_CHANGED,
        UI_MSG_GUILD_JOINED, UI_MSG_GUILD_LEFT, UI_MSG_GUILD_READY, PrMessageFlag,
        {UI_MSG_CHAT_APPEND_LINK, &CChat::OnMessage},
    };

private:
    enum : u32 { BUTTON, MESSAGE, NAME, FILTERS, LOG, TABS, WARNING };
    enum State : u32 { COLLAPSED, FULL, TYPING, STATE_COUNT };          // TYPING collapses when the line is left

    static bool ShowsFirstHint() { return PrGetFlag(PrFlagFirstChat) && !MsCliGetStateBit0(); }
    u16string Message() const { return CtlEditGetText(Child(MESSAGE)); }
    u16string Name() const { return CtlEditGetText(Child(NAME)); }
    State OpenState() const { return m_state == COLLAPSED ? TYPING : m_state; }
    HFrame TabButton(u32 tab) const { return FrameGetChild(Child(TABS), tab); }

    void CreateChildren() {
        constexpr u32 nameHint = 730;
        const bool isObserving = MsCliIsObserving();
        FrameAddProc(frame, GroundProc);
        FrameCreate(frame, 0, BUTTON, StateButtonProc, {}, u"BtnStateSwitch");
        FrameAddProc(FrameCreate(frame, CTL_EDIT_INPUT_METHODS, MESSAGE, UiEditBoxClass, {}, u"EditMessage"), LineProc);
        constexpr u32 nameStyle = u32(CTL_EDIT_INPUT_METHODS) | CTL_EDIT_SELECT_ON_FOCUS;
        const HFrame name = FrameCreate(frame, nameStyle, NAME, UiCtlDropEditProc, {}, u"EditName");
        FrameSendMessage(name, CTL_EDIT_SET_MAX_LENGTH, GcNameSize);
        FrameAddProc(name, LineProc);
        FrameSendMessage(name, CTL_EDIT_SET_HINT, TextEncodeId(nameHint));

        const HFrame filters = FrameCreate(frame, 0, FILTERS, StripProc, true, u"Filters");
        for (const auto& filter : CHAT_FILTERS)
            FrameCreate(filters, CTL_BTN_CHECK | FRAME_STYLE_SIZE_PARENT, filter.channel, SwitchProc,
                        TextEncodeId(isObserving ? filter.observerText : filter.text));
        FrameSetPriority(FrameCreate(frame, 0, LOG, GmChatLogProc, {}, u"Log"), -1);
        const HFrame tabs = FrameCreate(frame, 0, TABS, StripProc, {}, u"Tabs");
        for (Tab tab : TAB_ORDER)
            FrameCreate(tabs, CTL_BTN_RADIO | FRAME_STYLE_SIZE_PARENT, tab, SwitchProc,
                        TextEncodeId(isObserving ? CHAT_TABS[tab].observerText : CHAT_TABS[tab].text));
        FrameApplyForm(frame, u"GmChat");
    }

    void UpdateFilters() const {
        for (const auto& filter : CHAT_FILTERS)
            FrameSendMessage(FrameGetChild(Child(FILTERS), filter.channel), CTL_BTN_SET_CHECKED,
                             !ChatLogIsHidden(filter.channel));
    }

    void UpdateNames() const {
        std::vector<const char16_t*> names;
        for (const u16string& name : ChatEditGetWhisperNames())
            names.push_back(name.c_str());
        const CtlEditCompletions completions = {u32(names.size()), names.data()};
        Send(NAME, CTL_EDIT_SET_COMPLETIONS, &completions);
    }

    void UpdateTabs() {
        for (Tab tab : {TAB_ALL, TAB_TRADE})
            FrameEnable(TabButton(tab), !MsCliIsObserving());
        for (Tab tab : {TAB_GUILD, TAB_ALLIANCE})
            FrameEnable(TabButton(tab), m_isInGuild);
        for (u32 next = 0; !FrameIsEnabled(TabButton(m_tab)); ++next)
            m_tab = Tab(next);
        ShowState();
    }

    void SetState(State state, Tab tab) {
        if (state == m_state && tab == m_tab)
            return;
        if (std::exchange(m_state, state) != state)
            PrSetInt(PrIntChatState, state);
        if (std::exchange(m_tab, tab) != tab)
            PrSetInt(PrIntChatTab, tab);
        ShowState();
    }

    void ShowState() {
        const bool isOpen = m_state != COLLAPSED, isFull = m_state == FULL, isWhisper = m_tab == TAB_WHISPER;
        if (!isOpen && (FrameHasFocus(Child(MESSAGE)) || FrameHasFocus(Child(NAME))))
            FrameSetFocus(0);
        FrameShow(Child(MESSAGE), isOpen);
        FrameShow(Child(NAME), isOpen && isWhisper);
        FrameShow(Child(TABS), isOpen);
        FrameShow(Child(FILTERS), isFull);
        FrameApplyForm(frame, isWhisper ? u"GmChat-NameAndMessage" : u"GmChat-MessageOnly");
        FrameSetProcFlags(frame, GroundProc, isFull ? u32(UI_FRAME_2) : 0, UI_FRAME_2);
        EnableMouse(isFull);
        FrameSetUserData(Child(BUTTON), isOpen);
        FrameInvalidate(Child(BUTTON));
        FrameInvalidate(frame);
        FrameSendMessage(TabButton(m_tab), CTL_BTN_SET_CHECKED, true);
        Send(LOG, GM_CHAT_LOG_SET_EXPANDED, isFull);
        UpdateHint();
        CheckMessage();
    }

    void UpdateHint() const {
        enum : u32 { FIRST_HINT = 728, WHISPER_HINT = 729 };
        Send(MESSAGE, CTL_EDIT_SET_HINT, m_tab == TAB_WHISPER ? TextEncodeId(WHISPER_HINT)
                                         : ShowsFirstHint()   ? TextEncodeId(FIRST_HINT) : nullptr);
    }

    void SetMessage(const char16_t* text) {
        CtlEditSetText(Child(MESSAGE), text);
        CheckMessage();
    }

    // Its length, and the characters that others in this region could not read.
    void CheckMessage() {
        const u32 inFront = m_tab == TAB_WHISPER ? u32(Name().size()) + 2 : 1;
        if (const u32 capacity = LONGEST_LINE - inFront + 1; std::exchange(m_capacity, capacity) != capacity)
            Send(MESSAGE, CTL_EDIT_SET_MAX_LENGTH, capacity);

        const u16string message = Message();
        const bool isPublic = m_tab == TAB_ALL || m_tab == TAB_TEAM || m_tab == TAB_TRADE;
        char16_t checked[LONGEST_LINE + 1];
        u32 faults = 0;
        ChatTextCheck(checked, message.c_str(), std::size(checked), u32(GcGetRegion()),
                      !isPublic || MsCliIsObserving() || MsCliHasMapFlag4(), &faults);
        std::vector<u32> marks;
        for (size_t i = 0; i < message.size(); ++i)
            marks.push_back(message[i] != checked[i]);
        const CtlEditMarks marked = {u32(marks.size()), marks.data()};
        Send(MESSAGE, CTL_EDIT_SET_MARKS, &marked);
        FrameSetUserData(Child(MESSAGE), faults || message.starts_with(u'/') ? UI_WHITE : CHAT_TABS[m_tab].color);
        ShowWarning(m_state == COLLAPSED ? 0 : faults);
    }

    void ShowWarning(u32 faults) {
        enum : u32 { OTHER = 713, CONTROL = 714, ASIAN = 715 };
        if (std::exchange(m_faults, faults) == faults)
            return;
        Close(WARNING);
        if (!faults)
            return;
        const u32 text = faults & CHAT_TEXT_ASIAN ? ASIAN : faults & CHAT_TEXT_OTHER ? OTHER : CONTROL;
        const HFrame warning = AddMarkup(WARNING, TextEncodeId(text), SIZES | FRAME_STYLE_WINDOW);
        FrameAddProc(warning, UiCtlTipProc);
        FrameSetPriority(warning, 1);
    }

    void Focus() const { FrameSetFocus(Child(m_tab == TAB_WHISPER && Name().empty() ? NAME : MESSAGE)); }

    void LeaveInput() {
        FrameSetFocus(0);
        if (m_state == TYPING)
            SetState(COLLAPSED, m_tab);
    }

    void SelectTab(Tab tab) {
        if (!FrameIsEnabled(TabButton(tab)))
            return;
        SetMessage(u"");
        if (tab == TAB_WHISPER)
            return StartWhisper(nullptr);
        SetState(OpenState(), tab);
        Focus();
    }

    // What he has half typed stays, as when he clicks on a tab.
    void StartWhisper(const char16_t* nameOrNull) {
        SetState(OpenState(), TAB_WHISPER);
        if (nameOrNull && *nameOrNull) {
            char16_t name[GcNameSize];
            ChatNormalizeName(name, nameOrNull, GcNameSize);
            CtlEditSetText(Child(NAME), name);
        } else if (Name().empty())
            CtlEditSetText(Child(NAME), ChatEditGetLastWhisper());
        CheckMessage();
        Focus();
    }

    void AppendLink(const char16_t* link) {
        constexpr u32 tooLong = 63457;
        constexpr size_t longest = 120;
        SetState(m_state == COLLAPSED ? FULL : m_state, m_tab);
        const u16string message = Message() + link;
        if (message.size() > std::min<size_t>(longest, m_capacity - 1))
            return CommCliPostText(CHAT_ERROR, TextEncodeId(tooLong));
        SetMessage(message.c_str());
    }

    // Every child tells what the player does to it with its first code.
    void OnChildUsed(u32 child, FrameArg value) {
        switch (child) {
        case BUTTON: return SetState(m_state == COLLAPSED ? FULL : COLLAPSED, m_tab);
        case MESSAGE:
        case NAME: return CheckMessage();
        case FILTERS: return ChatLogSetHidden(value.U32(), !ChatLogIsHidden(value.U32()));
        case LOG: return StartWhisper(value.Ptr<const char16_t>());
        case TABS:
            SetState(m_state, Tab(value.U32()));
            return Focus();
        }
    }

    bool OnLineKey(u32 line, const FrameKeyMsg& key) {
        const bool isEnter = key.code == EvtKeyEnter || key.code == EvtKeyKeypadEnter;
        const std::optional<Tab> tab = TabOfKey(key.code);
        if (isEnter && key.repeat)
            return true;
        if (key.code == EvtKeyTab || (line == NAME && isEnter && !Name().empty()))
            FrameSetFocus(Child(line == NAME ? MESSAGE : NAME));
        else if (line == NAME && (isEnter || key.code == EvtKeyEscape))
            LeaveInput();
        else if (isEnter && m_faults)
            return true;                            // the warning stands, and what he has typed is not lost
        else if (isEnter && m_tab == TAB_WHISPER && Name().empty() && !Message().empty() && !HasPrefix(Message()))
            FrameSetFocus(Child(NAME));             // to whom?
        else if (isEnter || key.code == EvtKeyEscape) {
            const u16string message = Message();
            SetMessage(u"");
            ChatEditResetHistory();
            LeaveInput();
            if (isEnter)
                Say(message);
        } else if (line == MESSAGE && (key.code == EvtKeyUp || key.code == EvtKeyDown))
            SetMessage(ChatEditStepHistory(key.code == EvtKeyUp ? ChatHistoryStep::Older : ChatHistoryStep::Newer,
                                           Message().c_str()));
        else if (tab && ChoosesTab(key) && CtlEditGetText(Child(line)).empty())
            SelectTab(*tab);
        else
            return false;
        return true;
    }

    static bool HasPrefix(const u16string& message) {           // of a channel or a command
        constexpr u16string_view prefixes = u"!\"#$%/@";
        return !message.empty() && prefixes.find(message[0]) != prefixes.npos;
    }
    void Say(const u16string& message) {
        constexpr u16string_view blanks = u" \t\n\v\f\r";
        const bool hasPrefix = HasPrefix(message);
        if (message.find_first_not_of(blanks, hasPrefix) == message.npos)
            return;
        ChatEditAddHistory(message.c_str());
        const bool isCommand = message[0] == u'/';
        if (isCommand && RunCommand(message))
            return;
        const u16string line =
            hasPrefix ? message : CHAT_TABS[m_tab].prefix + (m_tab == TAB_WHISPER ? Name() + u',' : u"") + message;
        CommCliSendChat(line.c_str(), isCommand && AgentViewGetSelection() ? AgentViewGetEffectiveTarget() : 0);
        if (!MsCliIsObserving())                        // where he has less choice
            PrSetInt(PrIntChatTab, m_tab);
        if (ShowsFirstHint()) {
            PrSetFlag(PrFlagFirstChat, false);
            UpdateHint();
        }
    }

    // False: it is for the server.
    bool RunCommand(const u16string& message) const {
        static constexpr const char16_t* help[] = {u"help", u"도움", u"도움줘", u"aide", u"hilfe", u"aiuto",
                                                   u"ayuda", u"幫助", u"帮助", u"ヘルプ", u"pomoc"};
        const size_t end = std::min(message.find(u' '), message.size());
        const u16string word = message.substr(1, end - 1), name = Name();
        const u16string rest = message.substr(std::min(message.find_first_not_of(u' ', end), message.size()));
        const auto is = [&](const char16_t* command) { return StrCompareNIW(word.c_str(), command) == 0; };
        const bool isDeveloper = MsCliHasMapFlag8();

        if (isDeveloper && is(u".chatDump"))
            ChatLogDump();
        else if (isDeveloper && is(u".examine") && rest.empty() && AgentViewGetSelection())
            FrameBroadcastMessage(UI_MSG_EXAMINE);
        else if (isDeveloper && is(u".toggleexamine"))
            FrameBroadcastMessage(UI_MSG_EXAMINE_TOGGLE);
        else if (is(u"wiki"))
            OpenWiki(rest);
        else if (std::ranges::any_of(help, is))
            FrameBroadcastMessage(UI_MSG_OPEN_HELP);
        else if (is(u"report") && rest.empty() && m_tab == TAB_WHISPER && !name.empty()) {
            const ReportPlayerMsg report = {0, name.c_str()};
            FrameBroadcastMessage(UI_MSG_REPORT_PLAYER, &report);
        } else
            return false;
        return true;
    }

    static void OpenWiki(const u16string& search) {
        constexpr u32 startPage = 20;
        if (search.empty())
            return UiApiOpenUrl(startPage);
        char address[2048];                         // each character may take nine
        OsUrlFormatSearch(search.c_str(), std::size(address), address);
        UiApiOpenUrlText(address);
    }

    State m_state = COLLAPSED;
    Tab  m_tab = TAB_ALL;
    bool m_isInGuild = true;
    bool m_isTyping = false;                        // in the message line, also while the window is being destroyed
    u32  m_capacity = 0;
    u32  m_faults = 0;                              // of ChatTextCheck
};

}  // namespace

intptr_t GmChatProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CChat>(msg, a, b); }

bool IsActionKeyHeld() { return !MsCliIsObserving() && GmCommandIsHeld(GM_KEY_SHOW_TARGETS); }
