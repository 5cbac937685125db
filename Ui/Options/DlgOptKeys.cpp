#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlList.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Controls/Margins.h"
#include "Engine/Frame/EvtOs.h"
#include "Engine/Frame/FrText.h"
#include "Engine/Text/Text.h"
#include "Game/Const/ConstKey.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Options/UiOptions.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

#include <algorithm>
#include <array>

// The page with the key bindings. The player selects a command, and presses the key that should trigger it. Each change
// takes effect immediately.

namespace {

// The commands in the order of the list, grouped by topic.
constexpr struct { u32 first, count = 1; } COMMANDS[] = {
    // Using and walking
    {GM_KEY_ACT}, {GM_KEY_FORWARD}, {GM_KEY_BACKWARD}, {GM_KEY_TURN_LEFT}, {GM_KEY_TURN_RIGHT}, {GM_KEY_STRAFE_LEFT},
    {GM_KEY_STRAFE_RIGHT}, {GM_KEY_TURN_AROUND}, {GM_KEY_AUTORUN}, {GM_KEY_FOLLOW}, {GM_KEY_DROP_BUNDLE},
    {GM_KEY_CANCEL}, {GM_KEY_LOOK_BEHIND}, {GM_KEY_FREE_LOOK}, {GM_KEY_ZOOM_IN}, {GM_KEY_ZOOM_OUT},
    // Targets
    {GM_KEY_NEAREST_FOE}, {GM_KEY_NEXT_FOE}, {GM_KEY_PREVIOUS_FOE}, {GM_KEY_CALLED_TARGET}, {GM_KEY_NEAREST_ALLY},
    {GM_KEY_NEAREST_ITEM}, {GM_KEY_NEXT_ITEM}, {GM_KEY_PREVIOUS_ITEM}, {GM_KEY_SELF}, {GM_KEY_MEMBER, 8},
    {GM_KEY_MEMBER_9, 4}, {GM_KEY_NEXT_MEMBER}, {GM_KEY_PREVIOUS_MEMBER}, {GM_KEY_CLEAR_TARGET}, {GM_KEY_SUPPRESS},
    {GM_KEY_SHOW_OTHERS}, {GM_KEY_SHOW_TARGETS},
    // Skills and weapons
    {GM_KEY_SKILL, 8}, {GM_KEY_WEAPON_SET, 4}, {GM_KEY_NEXT_WEAPON_SET},
    // Windows
    {GM_KEY_HERO}, {GM_KEY_INVENTORY}, {GM_KEY_ALL_BAGS}, {GM_KEY_BAG, 4}, {GM_KEY_SKILLS}, {GM_KEY_QUESTS},
    {GM_KEY_WORLD_MAP}, {GM_KEY_MISSION_MAP}, {GM_KEY_PARTY}, {GM_KEY_FRIENDS}, {GM_KEY_GUILD}, {GM_KEY_TEMPLATES, 5},
    {GM_KEY_PVP_EQUIPMENT}, {GM_KEY_MINIONS}, {GM_KEY_SCORES}, {GM_KEY_OBSERVE}, {GM_KEY_HELP}, {GM_KEY_OPTIONS},
    {GM_KEY_CUSTOMISE}, {GM_KEY_CLOSE_WINDOWS},
    // Chat
    {GM_KEY_CHAT}, {GM_KEY_CHAT_COMMAND}, {GM_KEY_REPLY}, {GM_KEY_TOGGLE_CHAT},
    // The game itself
    {GM_KEY_SCREENSHOT}, {GM_KEY_LANGUAGE_PEEK}, {GM_KEY_LOG_OUT},
    // Heroes and pets
    {GM_KEY_FLAG, 4}, {GM_KEY_FLAG_4, 4}, {GM_KEY_CLEAR_FLAGS}, {GM_KEY_COMMAND_HERO, 3}, {GM_KEY_COMMAND_HERO_4, 4},
    {GM_KEY_COMMAND_PET, 4}, {GM_KEY_COMMAND_PET_4, 4}, {GM_KEY_HERO_SKILL, 3 * 8}, {GM_KEY_HERO_SKILL_4, 4 * 8},
};
static_assert([] {
    std::array<u32, ConstKeyLastCommand - ConstKeyFirstCommand + 1> counts = {};
    for (const auto& range : COMMANDS)
        for (u32 i = 0; i < range.count; ++i)
            ++counts.at(range.first + i - ConstKeyFirstCommand);
    return std::ranges::count(counts, 1u) == std::ssize(counts);
}(), "each command is in the list once");

constexpr s32 NO_KEY = -1;
enum : u32 { CAPTURE_NOTIFY_KEY = 12 };           // a: the key, or NO_KEY

constexpr uintptr_t NAME_TEXT = 0x4B657943;      // identifies the name of the key when its text is ready

// Called when a key is pressed in a KeyCaptureProc. Returns false if the key keeps its usual function.
bool CaptureKey(HFrame box, const FrameKeyMsg& pressed) {
    if (pressed.repeat)
        return true;
    const u32 key = pressed.code;
    const bool hasText = FrameSendMessage(box, CTL_EDIT_GET_LENGTH);
    const bool controlsDialog = key == EvtKeyEscape || key == EvtKeyEnter || key == EvtKeyTab;
    if (hasText && controlsDialog)
        return false;
    if (hasText && key == EvtKeyBackspace) {
        CtlEditSetText(box, u"");
        FrameNotifyParent(box, CAPTURE_NOTIFY_KEY, NO_KEY);
    } else if (key < EvtKeyOther) {
        FrameTextSetKeyed(box, ConstKeyGetName(key), NAME_TEXT);
        FrameNotifyParent(box, CAPTURE_NOTIFY_KEY, key);
    }
    return true;
}

// While the box has the focus, it gets all keys first. Otherwise, some would trigger their commands.
void SetCapturesAllKeys(HFrame box, bool capturesAll) {
    constexpr u32 flags = FRAME_HOTKEY_FIRST | FRAME_HOTKEY_ANY;
    for (u32 key = 0; key < EvtKeyOther; ++key) {
        if (capturesAll)
            FrameRegisterHotkey(box, key, flags);
        else
            FrameUnregisterHotkey(box, key, flags);
    }
}

// An edit box that shows the name of the key that is pressed in it. Backspace clears it. Escape, Enter and Tab can be
// captured, too, but only in an empty box. Otherwise, they keep their usual function.
intptr_t KeyCaptureProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    switch (msg.message) {
    case FRAME_MSG_QUERY_BASE: a.Ref<FrameProcQuery>().baseProc = UiEditBoxClass; return 0;
    case FRAME_MSG_CHAR: return 0;
    case FRAME_MSG_FOCUS: SetCapturesAllKeys(msg.frame, bool(a)); break;
    case FRAME_MSG_TEXT:
        if (a.Ref<FrameTextMsg>().key == NAME_TEXT)
            CtlEditSetText(msg.frame, a.Ref<FrameTextMsg>().text);
        break;
    case FRAME_MSG_KEY_DOWN:
        if (CaptureKey(msg.frame, a.Ref<const FrameKeyMsg>()))
            return 0;
        break;
    }
    return FrameDefaultProc(msg, a, b);
}

class COptKeys : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        std::copy_n(PrGetKeyMap(), ConstKeyCount, m_keys.begin());
        m_previousKeys = m_keys;
        CreateControls();
        CtlFrameListSelectItem(GetList(CHILD_COMMANDS), m_command);
        ShowCommand(m_command);
        UpdateButtons();
    }

    void OnChildNotify(const FrameNotify& notify) override {
        switch (notify.childId) {
        case CHILD_COMMANDS:
            if (notify.code == CTL_FRAME_LIST_NOTIFY_SELECTED)
                ShowCommand(notify.a.U32());
            return;
        case CHILD_KEYS:
            if (notify.code == CTL_LIST_NOTIFY_SELECTED)
                Enable(CHILD_REMOVE, SelectedKey() != NO_KEY);
            return;
        case CHILD_CAPTURE:
            if (notify.code == CAPTURE_NOTIFY_KEY) {
                m_capturedKey = notify.a.S32();
                ShowMeaning();
            }
            return;
        }
        if (notify.code == CTL_BTN_NOTIFY_CLICK)
            OnButton(notify.childId);
    }

    // Places the list of commands on the left, and a column for the selected command on the right.
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        if (!client.width || !client.height)
            return;
        FrameRect remaining = {0, 0, client.width, client.height};
        MarginsPlaceFrame(Child(CHILD_HEADER), AT_TOP, remaining);
        MarginsShrink(MARGINS_TOP, remaining, FontHeight());
        FrameRect commandArea = remaining, keyArea = remaining;
        const f32 keyAreaLeft = std::max(remaining.left, remaining.right - GetKeyColumnWidth(remaining.Size()));
        commandArea.right = keyAreaLeft;
        keyArea.left = keyAreaLeft;
        PlaceKeyColumn(keyArea);
        MarginsShrink(MARGINS_RIGHT, commandArea, FontHeight());
        PlaceCommands(commandArea);
    }

private:
    enum : u32 {
        CHILD_HEADER, CHILD_COMMANDS_LABEL, CHILD_COMMANDS, CHILD_COMMAND, CHILD_KEYS_LABEL, CHILD_KEYS,
        CHILD_CAPTURE_LABEL, CHILD_MEANING, CHILD_CAPTURE, CHILD_ASSIGN, CHILD_REMOVE, CHILD_DEFAULTS, CHILD_UNDO,
    };
    static constexpr u32 AT_TOP = MARGINS_TOP | MARGINS_FULL_WIDTH | MARGINS_TAKE_HEIGHT;
    static constexpr u32 AT_BOTTOM = MARGINS_BOTTOM | MARGINS_FULL_WIDTH | MARGINS_TAKE_HEIGHT;

    void CreateControls() {
        enum : u32 {
            TEXT_ASSIGN = 20, TEXT_REMOVE, TEXT_COMMAND = 167, TEXT_PRESS, TEXT_KEYS, TEXT_HEADER = 38703,
            TEXT_DEFAULTS = 41930, TEXT_UNDO = 41982,
        };
        FrameSetFont(AddText(CHILD_HEADER, TextEncodeId(TEXT_HEADER)), UI_FONT_HEADING);
        AddText(CHILD_COMMANDS_LABEL, TextEncodeId(TEXT_COMMAND));
        AddCommands();
        AddText(CHILD_COMMAND, nullptr, CTL_TEXT_TOP);
        FrameCreate(frame, 0, CHILD_CAPTURE, KeyCaptureProc);
        AddText(CHILD_CAPTURE_LABEL, TextEncodeId(TEXT_PRESS));
        AddText(CHILD_MEANING, nullptr, CTL_TEXT_BOTTOM);
        AddText(CHILD_KEYS_LABEL, TextEncodeId(TEXT_KEYS));
        FrameAddProc(FrameCreate(frame, 0, CHILD_KEYS, UiListEntryProc), UiWindowFrameProc);
        AddButton(CHILD_ASSIGN, TEXT_ASSIGN);
        AddButton(CHILD_REMOVE, TEXT_REMOVE);
        AddButton(CHILD_DEFAULTS, TEXT_DEFAULTS);
        AddButton(CHILD_UNDO, TEXT_UNDO);
    }
    void AddCommands() {
        const HFrame list = AddList(CHILD_COMMANDS, CtlFrameListSelectProc);
        for (const auto& range : COMMANDS)
            for (u32 command = range.first; command < range.first + range.count; ++command)
                CtlFrameListAddItem(list, 0, command, UiSelectableTextProc, ConstKeyGetCommandName(command));
    }

    // Each button changes the key map, which is then applied and shown.
    void OnButton(u32 button) {
        switch (button) {
        case CHILD_ASSIGN:
            m_keys.at(u32(m_capturedKey)) = m_command;
            m_capturedKey = NO_KEY;
            CtlEditSetText(Child(CHILD_CAPTURE), u"");
            break;
        case CHILD_REMOVE: {
            // A key that is mapped to itself has no command.
            const u32 key = u32(SelectedKey());
            m_keys.at(key) = key;
            break;
        }
        case CHILD_DEFAULTS: std::copy_n(ConstKeyGetDefaultBindings(), ConstKeyCount, m_keys.begin()); break;
        case CHILD_UNDO: m_keys = m_previousKeys; break;
        default: return;
        }
        PrSetKeyMap(ConstKeyCount, m_keys.data());
        ShowCommand(m_command);
        UpdateButtons();
    }

    // The column is wide enough for each of its labels.
    f32 GetKeyColumnWidth(FrameSize available) const {
        constexpr f32 minWidth = 162;
        f32 width = minWidth;
        for (u32 id : {CHILD_KEYS_LABEL, CHILD_MEANING, CHILD_CAPTURE_LABEL})
            width = std::max(width, FrameGetDesiredSize(Child(id), available).width);
        return width;
    }
    // Below its label, the column is filled from the bottom. The list of keys gets the space that remains.
    void PlaceKeyColumn(FrameRect area) const {
        const f32 lineHeight = FontHeight();
        MarginsSize meaningSize = {MARGINS_HEIGHT_MIN, 0, 2.5f * lineHeight};
        MarginsPlaceFrame(Child(CHILD_KEYS_LABEL), AT_TOP, area);
        PlaceButton(CHILD_UNDO, area);
        PlaceButton(CHILD_DEFAULTS, area);
        MarginsShrink(MARGINS_BOTTOM, area, lineHeight / 2);
        PlaceButton(CHILD_REMOVE, area);
        PlaceButton(CHILD_ASSIGN, area);
        MarginsShrink(MARGINS_BOTTOM, area, lineHeight / 2);
        MarginsPlaceFrame(Child(CHILD_MEANING), AT_BOTTOM, area, &meaningSize);
        MarginsShrink(MARGINS_BOTTOM, area, lineHeight / 2);
        MarginsPlaceFrame(Child(CHILD_CAPTURE), AT_BOTTOM, area);
        MarginsPlaceFrame(Child(CHILD_CAPTURE_LABEL), AT_BOTTOM, area);
        MarginsShrink(MARGINS_BOTTOM, area, lineHeight / 2);
        MarginsPlaceFrame(Child(CHILD_KEYS), FILL, area);
    }
    void PlaceButton(u32 id, FrameRect& area) const {
        constexpr f32 minWidth = 130;
        MarginsSize size = {MARGINS_WIDTH_MIN, minWidth, 0};
        MarginsPlaceFrame(Child(id), MARGINS_BOTTOM | MARGINS_CENTRE | MARGINS_TAKE_HEIGHT, area, &size);
    }
    // Places the list of commands, and below it the name of the selected one.
    void PlaceCommands(FrameRect area) const {
        const f32 lineHeight = FontHeight();
        MarginsSize nameSize = {MARGINS_HEIGHT_MIN, 0, 4.5f * lineHeight};
        MarginsPlaceFrame(Child(CHILD_COMMANDS_LABEL), AT_TOP, area);
        MarginsPlaceFrame(Child(CHILD_COMMAND), AT_BOTTOM, area, &nameSize);
        MarginsShrink(MARGINS_BOTTOM, area, lineHeight);
        MarginsPlaceFrame(Child(CHILD_COMMANDS), FILL, area);
    }
    s32 SelectedKey() const { return s32(Send(CHILD_KEYS, CTL_LIST_GET_SELECTED)); }

    // Selects a command, and lists its keys.
    void ShowCommand(u32 command) {
        m_command = command;
        CtlTextSetText(Child(CHILD_COMMAND), ConstKeyGetCommandName(command));
        Send(CHILD_KEYS, CTL_LIST_CLEAR);
        for (u32 key = 0; key < ConstKeyCount; ++key) {
            if (m_keys[key] != command)
                continue;
            constexpr s32 atEnd = -1;
            const CtlListEntry entry = {.value = key, .position = atEnd, .text = ConstKeyGetName(key)};
            Send(CHILD_KEYS, CTL_LIST_ADD, &entry);
        }
        Enable(CHILD_REMOVE, false);
        ShowMeaning();
    }

    // Shows the current command of the key that the player has pressed.
    void ShowMeaning() {
        enum : u32 { TEXT_CURRENT_COMMAND = 164, TEXT_NO_COMMAND = 165 };
        if (m_capturedKey == NO_KEY) {
            Enable(CHILD_ASSIGN, false);
            CtlTextSetText(Child(CHILD_MEANING), TextEncodeId(UI_TEXT_EMPTY));
            return;
        }
        const u32 currentCommand = m_keys[u32(m_capturedKey)];
        Enable(CHILD_ASSIGN, currentCommand != m_command);
        const bool hasCommand = currentCommand >= ConstKeyFirstCommand && currentCommand <= ConstKeyLastCommand;
        const char16_t* name = hasCommand ? ConstKeyGetCommandName(currentCommand) : TextEncodeId(TEXT_NO_COMMAND);
        CtlTextSetText(Child(CHILD_MEANING), TextEncodeIdArgs(TEXT_CURRENT_COMMAND, {{TextEncoded1, name}}));
    }

    void UpdateButtons() {
        const std::span defaultKeys(ConstKeyGetDefaultBindings(), ConstKeyCount);
        Enable(CHILD_DEFAULTS, !std::ranges::equal(m_keys, defaultKeys));
        Enable(CHILD_UNDO, m_keys != m_previousKeys);
    }

    std::array<u32, ConstKeyCount> m_keys, m_previousKeys;        // the command of each key
    u32 m_command = COMMANDS[0].first;
    s32 m_capturedKey = NO_KEY;
};

}  // namespace

intptr_t DlgOptKeysProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<COptKeys>(msg, a, b); }
