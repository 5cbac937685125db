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

constexpr u32 MAX_LINE_LENGTH = 122;                // including the channel's prefix and the recipient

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

// Returns true if Shift with this key selects a tab. This is only the case if the key has the same character as on a US
// keyboard. Otherwise, players may need Shift to type a digit (French) or an umlaut (German) with it.
bool SelectsTab(const FrameKeyMsg& key) {
    const char16_t englishCharacter = key.code == KEY_APOSTROPHE ? u'\'' : char16_t(key.code);
    return key.modifiers & EvtModShift && OsInputKeyToChar(key.code) == englishCharacter;
}

std::optional<Tab> FindTabOfKey(u32 key) {
    for (Tab tab : TAB_ORDER)
        if (CHAT_TABS[tab].key == key)
            return tab;
    return {};
}

GrColor GetSwitchLabelColor(HFrame button, bool isDisabled) {
    constexpr GrColor disabled = 0xFF707070, unchecked = 0xFFC8C8C8;
    if (isDisabled)
        return disabled;
    if (FrameIsMouseOver(button))
        return UI_COLOR_LABEL_HIGHLIGHTED;
    return FrameSendMessage(button, CTL_BTN_IS_CHECKED) ? UI_COLOR_SELECTED : unchecked;
}

// The indices of the values in `FrameDrawMsg::words` when a label is drawn.
enum LabelWord { LABEL_ALIGNMENT, LABEL_EFFECTS, LABEL_STATE };

// Draws the label of a tab or a filter in its own colour, outlined and on one line.
void DrawSwitchLabel(const FrameMsg& msg, FrameDrawMsg label) {
    const bool isDisabled = label.words[LABEL_STATE].U32() & CTL_LABEL_GREY;
    label.words[LABEL_ALIGNMENT] = label.words[LABEL_ALIGNMENT].U32() | FRAME_TEXT_SINGLE_LINE;
    label.words[LABEL_EFFECTS] = FONT_OUTLINE;
    label.words[LABEL_STATE] = FrameArg();      // otherwise, CtlDrawLabel would replace the colour
    CtlDrawLabel(msg, label, GetSwitchLabelColor(msg.frame, isDisabled));
}

// A tab or a filter: a label that has a background while it is checked.
intptr_t SwitchProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (UiCtlAnswerBase(msg, a, CtlBtnProc, CTL_BTN_BACKGROUND))
        return 0;
    switch (msg.message) {
    case FRAME_MSG_DRAW_PART:
        if (FrameSendMessage(msg.frame, CTL_BTN_IS_CHECKED)) {
            const auto& part = a.Ref<FrameDrawPartMsg>();
            FrameAddNineSlice(msg.frame, part.rect, FileIdToName(GM_FILE_CHAT_TAB), {32, 32}, UI_ART_BLEND,
                              UI_ART_TEXTURE, part.layer);
        }
        return 0;
    case CTL_BTN_LABEL:
        DrawSwitchLabel(msg, a.Ref<FrameDrawMsg>());
        return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

// Places its children next to each other. If the create parameter is true and their labels fit, all of them get the
// same width. Otherwise, each gets the width of its label and an equal part of the spare width. The parent receives
// NOTIFY_CLICK with the id of the clicked child.
class CStrip : public CUiPage {
public:
    static constexpr u32 NOTIFY_CLICK = 6;
    void OnCreate(FrameArg isEven) override {
        m_isEven = bool(isEven);
        UiIgnoreMouse(frame);
    }
    // In an even strip, all buttons have the same width if their labels fit. Otherwise, each button is as wide as its
    // label and an equal share of the spare width.
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        const auto getWidth = [](HFrame child) { return FrameGetDesiredSize(child, {}).width; };
        static_assert(std::size(CHAT_FILTERS) == TAB_COUNT);        // strips of both types have this number of buttons
        const f32 equalWidth = client.width / f32(TAB_COUNT);
        f32 spareWidth = client.width, maxWidth = 0;
        CtlForEachChild(frame, [&](HFrame child) {
            spareWidth -= getWidth(child);
            maxWidth = std::max(maxWidth, getWidth(child));
        });
        const bool isEven = m_isEven && maxWidth <= equalWidth;
        f32 left = 0;
        CtlForEachChild(frame, [&](HFrame child) {
            const f32 width = isEven ? equalWidth : getWidth(child) + spareWidth / f32(TAB_COUNT);
            FrameSetRect(child, {FrameSnapToPixel(left), 0}, {width - 1, client.height});
            left += width;
        });
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == CTL_BTN_NOTIFY_CLICK)
            FrameNotifyParent(frame, NOTIFY_CLICK, notify.childId);
    }

private:
    bool m_isEven = false;
};

// The button that opens and closes the window. Its user data is whether the window is open.
intptr_t StateButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr UiSheet images = {GM_FILE_CHAT_BUTTON, {64, 64}, {40, 32}};
    constexpr u32 layer = 5;
    if (UiCtlAnswerBase(msg, a, CtlBtnProc, CTL_BTN_NO_LABEL))
        return 0;
    if (msg.message == FRAME_MSG_DRAW_PART)
        return 0;
    if (msg.message == FRAME_MSG_CONTENT_BUILT && UiIsBuilding(a.Ref<FrameContentMsg>(), layer))
        images.Draw(msg.frame, a.Ref<FrameContentMsg>().client, FrameGetUserData(msg.frame).U32(), layer);
    return FrameDefaultProc(msg, a, b);
}

constexpr u32 LINE_NOTIFY_KEY = 13;                 // a: FrameKeyMsg; returns whether the key was handled

// The instance of LineProc isn't an object: it only remembers whether the window has handled the last key.
void SetKeyHandled(const FrameMsg& msg, bool isHandled) {
    *msg.instance = reinterpret_cast<void*>(intptr_t(isHandled));
}
bool IsKeyHandled(const FrameMsg& msg) { return *msg.instance; }

// Added to both input lines. The window gets each key first. If it handles the key, the line also ignores the
// character. The user data is the colour of the text.
intptr_t LineProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_KEY_DOWN:
        SetKeyHandled(msg, FrameNotifyParent(msg.frame, LINE_NOTIFY_KEY, a));
        if (IsKeyHandled(msg))
            return 0;
        break;
    case FRAME_MSG_CHAR:
        if (IsKeyHandled(msg)) {
            SetKeyHandled(msg, false);
            return 0;
        }
        break;
    case FRAME_MSG_KEY_UP: SetKeyHandled(msg, false); break;
    case CTL_EDIT_LABEL: {
        const auto& label = a.Ref<FrameDrawMsg>();
        const GrColor color = FrameGetUserData(msg.frame).U32();
        const bool isNormal = !label.words[LABEL_STATE];
        if (color && isNormal) {
            CtlDrawLabel(msg, label, color);
            return 0;
        }
        break;
    }
    }
    return FrameDefaultProc(msg, a, b);
}

// The border and background of the window. Without UI_FRAME_PANEL, they aren't drawn, but keep their space.
intptr_t BackgroundProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    const bool isInvisible = msg.message == FRAME_MSG_CONTENT_BUILT && !(msg.procFlags & UI_FRAME_PANEL);
    return isInvisible ? FrameDefaultProc(msg, a, b) : UiWindowFrameProc(msg, a, b);
}

class CChat : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CChat::IsCollapsed>(GM_CHAT_IS_COLLAPSED), On<&CChat::OnNotify>(FRAME_MSG_CHILD_NOTIFY),
            On<&CChat::Collapse>(GM_CHAT_COLLAPSE), On<&CChat::Focus>(GM_CHAT_FOCUS),
            On<&CChat::OpenFull>(GM_CHAT_OPEN_FULL), On<&CChat::Open>(GM_CHAT_OPEN),
            On<&CChat::StartWhisper>(GM_CHAT_WHISPER), On<&CChat::AppendLink>(UI_MSG_CHAT_APPEND_LINK),
            On<&CChat::UpdateNames>(UI_MSG_CHAT_NAMES_CHANGED), On<&CChat::UpdateFilters>(PrMessageFlag),
            On<&CChat::OnGuildChanged>(UI_MSG_GUILD_JOINED, UI_MSG_GUILD_LEFT, UI_MSG_GUILD_READY),
        };
    }

    // Restores the state that the window had before the map changed, including the text that the player was typing.
    void OnCreate(FrameArg) override {
        CreateChildren();
        // While the guild isn't known yet, leave its tabs enabled.
        m_isInGuild = !GuCliIsDataReady() || GuCliGetOwnGuildIndex();
        const ChatDraft draft = ChatEditGetText();
        CtlEditSetText(Child(MESSAGE), draft.text.c_str());
        CtlEditSetText(Child(NAME), *ChatEditGetName() ? ChatEditGetName() : ChatEditGetLastWhisper());
        RestoreState();
        UpdateTabs();
        UpdateFilters();
        UpdateNames();
        if (draft.hasFocus && FrameSetFocus(Child(MESSAGE)))
            CtlEditSetSelection(Child(MESSAGE), CTL_EDIT_END, CTL_EDIT_END);

        for (Tab tab : TAB_ORDER)
            FrameRegisterHotkey(frame, CHAT_TABS[tab].key, FRAME_HOTKEY_SHIFT);
        FrameRegisterHotkey(frame, GM_KEY_CHAT_COMMAND, FRAME_HOTKEY_ANY);
    }

    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = measure.Available(); }
    // The warning touches the input line at the corner that is nearest to the middle of the screen.
    void OnLayoutChildren(const FrameClientSizeMsg&) override {
        constexpr f32 maxWidth = 400;
        const HFrame warning = Child(WARNING);
        if (!warning)
            return;
        const FrameGeometry line = FrameGetGeometry(Child(MESSAGE));
        const Vec2 halfSize = Vec2{line.size.width, line.size.height} * 0.5f;
        const FramePoint lineCentre = FrameMapPoint(frame, line.position + halfSize, 0);
        const FrameSize size = FrameGetDesiredSize(warning, {maxWidth, 0}), screen = FrameGetScreenSize();
        const bool isLineAtLeft = lineCentre.x < screen.width / 2, isLineAtBottom = lineCentre.y < screen.height / 2;
        const Vec2 offset = {isLineAtLeft ? line.size.width : -size.width,
                             isLineAtBottom ? line.size.height : -size.height};
        FrameSetRect(warning, line.position + offset, size);
    }

    void OnKeyDown(const FrameKeyMsg& key) override {
        if (const std::optional<Tab> tab = FindTabOfKey(key.code))
            return SelectTab(*tab);
        if (key.code != GM_KEY_CHAT_COMMAND)
            return;
        SetState(GetOpenState(), m_tab);
        FrameSetFocus(Child(MESSAGE));
        SetMessage(u"/");
    }

    void Collapse() { SetState(COLLAPSED, m_tab); }
    void OpenFull() { SetState(m_state == COLLAPSED ? FULL : m_state, m_tab); }
    void Open() { SetState(GetOpenState(), m_tab); }
    void OnGuildChanged() {
        m_isInGuild = GuCliGetOwnGuildIndex();
        UpdateTabs();
    }

    intptr_t IsCollapsed(FrameArg, FrameArg b) { return CtlAnswer(b, m_state == COLLAPSED); }
    intptr_t OnNotify(const FrameNotify& notify) {
        switch (notify.code) {
        case LINE_NOTIFY_KEY: return OnLineKey(notify.childId, notify.a.Ref<const FrameKeyMsg>());
        case FRAME_NOTIFY_DESTROYING: SaveDraft(notify); break;
        case CTL_EDIT_NOTIFY_FOCUS:
            if (notify.childId == MESSAGE)
                m_isTyping = true;
            break;
        case CTL_EDIT_NOTIFY_FOCUS_LOST:
            // If the window is being destroyed, remember the focus: the recreated window restores it.
            if (notify.childId == MESSAGE)
                m_isTyping = !IsAlive();
            break;
        case FRAME_NOTIFY_USER: OnChildAction(notify.childId, notify.a); break;
        }
        return 0;
    }

private:
    enum : u32 { BUTTON, MESSAGE, NAME, FILTERS, LOG, TABS, WARNING };
    // TYPING is open for a single message, and collapses when the input line loses the focus.
    enum State : u32 { COLLAPSED, FULL, TYPING, STATE_COUNT };

    static bool ShowsFirstHint() { return PrGetFlag(PrFlagFirstChat) && !MsCliGetStateBit0(); }
    u16string Message() const { return CtlEditGetText(Child(MESSAGE)); }
    u16string Name() const { return CtlEditGetText(Child(NAME)); }
    State GetOpenState() const { return m_state == COLLAPSED ? TYPING : m_state; }
    HFrame TabButton(u32 tab) const { return FrameGetChild(Child(TABS), tab); }

    void RestoreState() {
        const u32 savedState = u32(PrGetInt(PrIntChatState)), savedTab = u32(PrGetInt(PrIntChatTab));
        m_state = savedState < STATE_COUNT ? State(savedState) : COLLAPSED;
        if (m_state == COLLAPSED && ShowsFirstHint())
            m_state = TYPING;
        const bool canWhisper = !Name().empty();
        const bool canRestoreTab = savedTab < TAB_COUNT && (savedTab != TAB_WHISPER || canWhisper);
        m_tab = canRestoreTab ? Tab(savedTab) : TAB_ALL;
    }

    // Called when a child is being destroyed. Saves what the player has typed until the chat window is recreated.
    void SaveDraft(const FrameNotify& notify) const {
        if (notify.childId == MESSAGE)
            ChatEditSetText({CtlEditGetText(notify.frame), m_isTyping});
        else if (notify.childId == NAME)
            ChatEditSetName(CtlEditGetText(notify.frame).c_str());
    }

    void CreateChildren() {
        FrameAddProc(frame, BackgroundProc);
        FrameCreate(frame, 0, BUTTON, StateButtonProc, {}, u"BtnStateSwitch");
        CreateInputLines();
        CreateFilters();
        const HFrame log = FrameCreate(frame, 0, LOG, GmChatLogProc, {}, u"Log");
        FrameSetPriority(log, -1);
        CreateTabs();
        FrameApplyForm(frame, u"GmChat");
    }

    void CreateInputLines() const {
        constexpr u32 nameHint = 730, nameStyle = u32(CTL_EDIT_INPUT_METHODS) | CTL_EDIT_SELECT_ON_FOCUS;
        const HFrame message = FrameCreate(frame, CTL_EDIT_INPUT_METHODS, MESSAGE, UiEditBoxClass, {}, u"EditMessage");
        FrameAddProc(message, LineProc);
        const HFrame name = FrameCreate(frame, nameStyle, NAME, UiCtlDropEditProc, {}, u"EditName");
        FrameSendMessage(name, CTL_EDIT_SET_MAX_LENGTH, GcNameSize);
        FrameAddProc(name, LineProc);
        FrameSendMessage(name, CTL_EDIT_SET_HINT, TextEncodeId(nameHint));
    }

    void CreateFilters() const {
        constexpr bool isEven = true;
        const HFrame filters = FrameCreate(frame, 0, FILTERS, UiCtlInstance<CStrip>, isEven, u"Filters");
        for (const auto& filter : CHAT_FILTERS) {
            const u32 text = MsCliIsObserving() ? filter.observerText : filter.text;
            FrameCreate(filters, CTL_BTN_CHECK | FRAME_STYLE_RELAYOUT_PARENT, filter.channel, SwitchProc,
                        TextEncodeId(text));
        }
    }

    void CreateTabs() const {
        const HFrame tabs = FrameCreate(frame, 0, TABS, UiCtlInstance<CStrip>, {}, u"Tabs");
        for (Tab tab : TAB_ORDER) {
            const u32 text = MsCliIsObserving() ? CHAT_TABS[tab].observerText : CHAT_TABS[tab].text;
            FrameCreate(tabs, CTL_BTN_RADIO | FRAME_STYLE_RELAYOUT_PARENT, tab, SwitchProc, TextEncodeId(text));
        }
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
        // If the selected tab is disabled now, select the first one that isn't.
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

    // Applies the window's state and the selected tab to all children.
    void ShowState() {
        const bool isOpen = m_state != COLLAPSED, isFull = m_state == FULL, isWhisper = m_tab == TAB_WHISPER;
        if (!isOpen && (FrameHasFocus(Child(MESSAGE)) || FrameHasFocus(Child(NAME))))
            FrameSetFocus(0);
        FrameShow(Child(MESSAGE), isOpen);
        FrameShow(Child(NAME), isOpen && isWhisper);
        FrameShow(Child(TABS), isOpen);
        FrameShow(Child(FILTERS), isFull);
        FrameApplyForm(frame, isWhisper ? u"GmChat-NameAndMessage" : u"GmChat-MessageOnly");
        FrameSetProcFlags(frame, BackgroundProc, isFull ? u32(UI_FRAME_PANEL) : 0, UI_FRAME_PANEL);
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
        const char16_t* hint = nullptr;
        if (m_tab == TAB_WHISPER)
            hint = TextEncodeId(WHISPER_HINT);
        else if (ShowsFirstHint())
            hint = TextEncodeId(FIRST_HINT);
        Send(MESSAGE, CTL_EDIT_SET_HINT, hint);
    }

    void SetMessage(const char16_t* text) {
        CtlEditSetText(Child(MESSAGE), text);
        CheckMessage();
    }

    // Limits the length of the message, and marks characters that other players in this region couldn't read.
    void CheckMessage() {
        LimitLength();
        const u16string message = Message();
        const bool isPublic = m_tab == TAB_ALL || m_tab == TAB_TEAM || m_tab == TAB_TRADE;
        const bool isDeveloperMap = MsCliHasMapFlag4();
        const bool allowsAllCharacters = !isPublic || MsCliIsObserving() || isDeveloperMap;
        char16_t checked[MAX_LINE_LENGTH + 1];
        u32 faults = 0;
        ChatTextCheck(checked, message.c_str(), std::size(checked), u32(GcGetRegion()), allowsAllCharacters, &faults);
        MarkReplacedCharacters(message, checked);
        const bool hasChannelColor = !faults && !message.starts_with(u'/');
        FrameSetUserData(Child(MESSAGE), hasChannelColor ? CHAT_TABS[m_tab].color : UI_WHITE);
        ShowWarning(m_state == COLLAPSED ? 0 : faults);
    }

    // The line that is sent begins with the channel's prefix. A whisper also has the recipient's name and a comma.
    void LimitLength() {
        const u32 prefixLength = m_tab == TAB_WHISPER ? u32(Name().size()) + 2 : 1;
        const u32 capacity = MAX_LINE_LENGTH - prefixLength + 1;        // including the terminator
        if (capacity == m_capacity)
            return;
        m_capacity = capacity;
        Send(MESSAGE, CTL_EDIT_SET_MAX_LENGTH, capacity);
    }

    // ChatTextCheck replaces the characters that it doesn't accept. `checked` is its result.
    void MarkReplacedCharacters(const u16string& message, const char16_t* checked) const {
        std::vector<u32> isMarked;
        for (size_t i = 0; i < message.size(); ++i)
            isMarked.push_back(message[i] != checked[i]);
        const CtlEditMarks marks = {u32(isMarked.size()), isMarked.data()};
        Send(MESSAGE, CTL_EDIT_SET_MARKS, &marks);
    }

    void ShowWarning(u32 faults) {
        enum : u32 { OTHER = 713, CONTROL = 714, ASIAN = 715 };
        if (std::exchange(m_faults, faults) == faults)
            return;
        Close(WARNING);
        if (!faults)
            return;
        u32 text = CONTROL;
        if (faults & CHAT_TEXT_ASIAN)
            text = ASIAN;
        else if (faults & CHAT_TEXT_OTHER)
            text = OTHER;
        const HFrame warning = AddMarkup(WARNING, TextEncodeId(text), FRAME_STYLE_WINDOW);
        FrameAddProc(warning, UiCtlTipProc);
        FrameSetPriority(warning, 1);
    }

    // Focuses the line that has to be filled in next.
    void Focus() const {
        const bool needsName = m_tab == TAB_WHISPER && Name().empty();
        FrameSetFocus(Child(needsName ? NAME : MESSAGE));
    }

    // Gives the keyboard back to the game.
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
        SetState(GetOpenState(), tab);
        Focus();
    }

    // Opens the whisper tab, with this recipient if there is one. Keeps a half-typed message, like a click on the tab.
    void StartWhisper(const char16_t* nameOrNull) {
        SetState(GetOpenState(), TAB_WHISPER);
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
        constexpr size_t maxLength = 120;
        SetState(m_state == COLLAPSED ? FULL : m_state, m_tab);
        const u16string message = Message() + link;
        if (message.size() > std::min<size_t>(maxLength, m_capacity - 1))
            return CommCliPostText(CHAT_ERROR, TextEncodeId(tooLong));
        SetMessage(message.c_str());
    }

    // Handles FRAME_NOTIFY_USER, which each child sends when the player uses it: clicks on it or changes its text.
    void OnChildAction(u32 child, FrameArg value) {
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

    // Handles a key that was pressed in the message line or in the one for the recipient's name. Returns whether the
    // key was handled.
    bool OnLineKey(u32 line, const FrameKeyMsg& key) {
        switch (key.code) {
        case EvtKeyEnter:
        case EvtKeyKeypadEnter:
            if (!key.repeat)
                OnEnter(line);
            return true;
        case EvtKeyEscape:
            if (line == MESSAGE)
                DiscardMessage();
            else
                LeaveInput();
            return true;
        case EvtKeyTab: FrameSetFocus(Child(line == NAME ? MESSAGE : NAME)); return true;
        case EvtKeyUp:
        case EvtKeyDown: {
            if (line != MESSAGE)
                return false;
            const ChatHistoryStep step = key.code == EvtKeyUp ? ChatHistoryStep::Older : ChatHistoryStep::Newer;
            SetMessage(ChatEditStepHistory(step, Message().c_str()));
            return true;
        }
        }
        const std::optional<Tab> tab = FindTabOfKey(key.code);
        if (!tab || !SelectsTab(key) || !CtlEditGetText(Child(line)).empty())
            return false;
        SelectTab(*tab);
        return true;
    }

    void OnEnter(u32 line) {
        if (line == NAME && Name().empty())
            return LeaveInput();
        if (line == NAME)
            return void(FrameSetFocus(Child(MESSAGE)));
        if (m_faults)                               // keep the message; the warning stays visible
            return;
        const u16string message = Message();
        const bool needsRecipient = m_tab == TAB_WHISPER && !message.empty() && !HasPrefix(message);
        if (needsRecipient && Name().empty())
            return void(FrameSetFocus(Child(NAME)));
        DiscardMessage();
        SendLine(message);
    }

    void DiscardMessage() {
        SetMessage(u"");
        ChatEditResetHistory();
        LeaveInput();
    }

    static bool HasPrefix(const u16string& message) {           // of a channel or a command
        constexpr u16string_view prefixes = u"!\"#$%/@";
        return !message.empty() && prefixes.find(message[0]) != prefixes.npos;
    }
    // Returns what the server needs in front of a message for the current tab's channel.
    u16string GetTabPrefix() const {
        u16string prefix(1, CHAT_TABS[m_tab].prefix);
        if (m_tab == TAB_WHISPER)
            prefix += Name() + u',';
        return prefix;
    }

    // Sends a message to the current tab's channel, or to the one that its prefix selects. Commands of the client are
    // run instead.
    void SendLine(const u16string& message) {
        constexpr u16string_view blanks = u" \t\n\v\f\r";
        const bool hasPrefix = HasPrefix(message);
        const size_t textStart = hasPrefix ? 1 : 0;
        const bool isBlank = message.find_first_not_of(blanks, textStart) == message.npos;
        if (isBlank)
            return;
        ChatEditAddHistory(message.c_str());
        const bool isCommand = message[0] == u'/';
        if (isCommand && RunCommand(message))
            return;
        const u16string line = hasPrefix ? message : GetTabPrefix() + message;
        // The server's commands act on the target, if the player has selected one.
        const u32 commandTarget = isCommand && AgentViewGetSelection() ? AgentViewGetEffectiveTarget() : 0;
        CommCliSendChat(line.c_str(), commandTarget);
        if (!MsCliIsObserving())                        // some tabs are disabled while observing
            PrSetInt(PrIntChatTab, m_tab);
        if (ShowsFirstHint()) {
            PrSetFlag(PrFlagFirstChat, false);
            UpdateHint();
        }
    }

    struct Command {
        u16string name, arguments;
        bool Is(const char16_t* expected) const { return StrCompareNIW(name.c_str(), expected) == 0; }
    };
    // Splits a message like "/name arguments".
    static Command ParseCommand(const u16string& message) {
        const size_t nameStart = 1, nameEnd = std::min(message.find(u' '), message.size());
        const size_t argumentsStart = std::min(message.find_first_not_of(u' ', nameEnd), message.size());
        return {message.substr(nameStart, nameEnd - nameStart), message.substr(argumentsStart)};
    }

    // Returns false if the command is for the server.
    bool RunCommand(const u16string& message) const {
        static constexpr const char16_t* help[] = {u"help", u"도움", u"도움줘", u"aide", u"hilfe", u"aiuto",
                                                   u"ayuda", u"幫助", u"帮助", u"ヘルプ", u"pomoc"};
        const Command command = ParseCommand(message);
        const bool hasDeveloperCommands = MsCliHasMapFlag8();
        if (hasDeveloperCommands && RunDeveloperCommand(command))
            return true;
        if (command.Is(u"wiki")) {
            OpenWiki(command.arguments);
            return true;
        }
        if (std::ranges::any_of(help, [&](const char16_t* name) { return command.Is(name); })) {
            NotifyWindows(UI_MSG_OPEN_HELP);
            return true;
        }
        // Without arguments, /report reports the recipient of the current whisper.
        const u16string recipient = m_tab == TAB_WHISPER ? Name() : u16string();
        if (command.Is(u"report") && command.arguments.empty() && !recipient.empty()) {
            const ReportPlayerMsg report = {.flag = 0, .name = recipient.c_str()};
            NotifyWindows(UI_MSG_REPORT_PLAYER, report);
            return true;
        }
        return false;
    }

    // Returns false if there is no such command, or if it can't be run now.
    static bool RunDeveloperCommand(const Command& command) {
        if (command.Is(u".chatDump"))
            ChatLogDump();
        else if (command.Is(u".examine") && command.arguments.empty() && AgentViewGetSelection())
            NotifyWindows(UI_MSG_EXAMINE);
        else if (command.Is(u".toggleexamine"))
            NotifyWindows(UI_MSG_EXAMINE_TOGGLE);
        else
            return false;
        return true;
    }

    static void OpenWiki(const u16string& search) {
        constexpr u32 startPage = 20;
        if (search.empty())
            return UiApiOpenUrl(startPage);
        char address[2048];                         // a character can take up to nine
        OsUrlFormatSearch(search.c_str(), std::size(address), address);
        UiApiOpenUrlText(address);
    }

    State m_state = COLLAPSED;
    Tab  m_tab = TAB_ALL;
    bool m_isInGuild = true;
    bool m_isTyping = false;                        // the message line has the focus, or had it when destroyed
    u32  m_capacity = 0;
    u32  m_faults = 0;                              // flags of ChatTextCheck
};

}  // namespace

intptr_t GmChatProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CChat>(msg, a, b); }

bool IsActionKeyHeld() { return !MsCliIsObserving() && GmCommandIsHeld(GM_KEY_SHOW_TARGETS); }
