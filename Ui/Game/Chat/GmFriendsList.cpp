/*
 * Shows friends, ignored players and recently met players in collapsible sections below the
 * player's own status. CFriendsList turns the records of FriendCli into one list of rows, and each
 * row is a small page that gets a record id or a section as its create parameter. Rows don't edit
 * the list themselves: they call FriendCli, and the UI_MSG_FRIEND_ messages then make CFriendsList
 * rebuild the rows and CPerson refresh its texts. SECTION_INFO holds what differs between
 * sections, such as the permitted actions and whether names can be added.
 */
#include "Ui/Game/Chat/GmFriendsList.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Graphics/FntColor.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/FriendCli.h"
#include "Game/Client/GmName.h"
#include "Game/Client/MsCli.h"
#include "Game/Client/PendingChange.h"
#include "Game/Const/ConstMission.h"
#include "Net/Conn/GcAccount.h"
#include "Ui/Controls/UiCtlDropMenu.h"
#include "Ui/Controls/UiCtlSmall.h"
#include "Ui/Controls/UiMenuFace.h"
#include "Ui/Controls/UiReauth.h"
#include "Ui/Controls/UiRowList.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"

namespace {

// The values index ACTION_TEXTS, are the bit numbers in the masks of SECTION_INFO, and travel
// through the drop menu as item values. A new action needs its text at the same position.
enum Action : u32 { WHISPER, BEFRIEND, UNFRIEND, IGNORE, UNIGNORE, ACTION_COUNT };
constexpr u32 ACTION_TEXTS[ACTION_COUNT] = {443, 439, 440, 441, 442};
// Returns a bit mask of these actions.
template <typename... T>
constexpr u32 ActionBits(T... actions) { return ((1u << actions) | ...); }

// The order is the order on screen. The values also index SECTION_INFO and s_isCollapsed, so all
// three must stay in step.
enum Section : u32 { ONLINE, OFFLINE, IGNORED, PARTY_MET, TRADE_MET, SECTION_COUNT };
// `actions` is a mask made by ActionBits: UNFRIEND is 2 and IGNORE is 3, so offline friends have 4
// | 8 = 12. A section that leaves `maxCount` at 0 never gets a field to add names, because no
// count is below 0.
constexpr struct {
    u32 title;
    u32 actions;
    GrColor color;
    u32 type = FRIEND_ANY, maxCount = 0, hint = 0;    // only for sections to which the player can add names
} SECTION_INFO[SECTION_COUNT] = {
    {486, ActionBits(WHISPER, UNFRIEND, IGNORE), UI_COLOR_SELECTED, FRIEND_FRIEND, 100, 497},
    {487, ActionBits(UNFRIEND, IGNORE), UI_COLOR_GREY},
    {488, ActionBits(BEFRIEND, UNIGNORE), UI_COLOR_TEXT, FRIEND_IGNORED, 20, 498},
    {59771, ActionBits(WHISPER, BEFRIEND, IGNORE), UI_COLOR_TEXT},
    {59772, ActionBits(WHISPER, BEFRIEND, IGNORE), UI_COLOR_TEXT},
};
// Kept outside the pages, so that a section stays collapsed when the window is closed and opened
// again. Everything starts as false, which means open.
bool s_isCollapsed[SECTION_COUNT];

// Friends are split by status, so a friend can change section without a change of the record's
// type.
Section GetSection(const FriendRecord& person) {
    switch (person.type) {
    case FRIEND_FRIEND: return FriendIsOnline(person.status) ? ONLINE : OFFLINE;
    case FRIEND_IGNORED: return IGNORED;
    case FRIEND_PARTY_MET: return PARTY_MET;
    // Any type that isn't handled above ends up here too.
    default: return TRADE_MET;
    }
}

constexpr f32 INDENT = 16;

// A row for one player. Create parameter: the id of the FriendRecord.
class CPerson : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CPerson::OnChanged>(UI_MSG_FRIEND_CHANGED)}; }

    // Both lines are created without text. Refresh fills them, so it has to come after they exist.
    void OnCreate(FrameArg param) override {
        m_id = param.U32();
        const UiDropMenuButton button = {UiRowMenuButtonProc};
        Add(MENU, UiCtlDropMenuProc, UI_MENU_PRESS, &button);
        UiStyleText(AddLine(NAME, nullptr), UI_FONT_BODY, {}, FONT_SHADOW);
        UiStyleText(AddLine(STATUS, nullptr), UI_FONT_BODY, UI_COLOR_TEXT);
        Refresh();
    }
    void OnChanged(const FriendChangedMsg& change) {
        // The message tells of a change to any record, so each row picks out its own.
        if (change.record->id == m_id)
            Refresh();
    }
    void OnGetInsets(FrameRect& insets) override { insets = {INDENT, 2, 4, 2}; }
    void OnMouseOver(bool) override { UpdateColor(); }
    void OnMouseDown(const FrameMouseMsg& press) override {
        // Offline and ignored players lack the WHISPER bit, so a double click on them does
        // nothing.
        if (press.button == EvtButtonLeft && press.doubleClick && IsAvailable(WHISPER))
            Perform(WHISPER);
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId != MENU)
            return;
        // The player may have moved to another section since the menu was filled, for example by
        // going offline. The chosen action is therefore checked again before it is performed.
        if (notify.code == UI_MENU_NOTIFY_CHOSEN && IsAvailable(notify.a.U32()))
            Perform(notify.a.U32());
        else if (notify.code == UI_MENU_NOTIFY_FILL)
            FillMenu();
    }

private:
    enum : u32 { MENU, NAME, STATUS };

    void FillMenu() const {
        for (u32 action = 0; action < ACTION_COUNT; ++action) {
            if (!IsAvailable(action))
                continue;
            // The record can be used without a check, because IsAvailable is false if there is
            // none.
            const char16_t* text = TextEncodeIdArgs(ACTION_TEXTS[action], {{TextStr1, FriendFindById(m_id)->name}});
            const UiDropMenuItem item = {action, text};
            Send(MENU, UI_MENU_ADD, &item);
        }
    }

    // Looks the section up anew each time, so the answer follows the current status. For an
    // offline friend the mask is 12: WHISPER is bit value 1 and gives 0, while IGNORE is 8 and is
    // available. Without a record nothing is available, which FillMenu and Perform rely on.
    bool IsAvailable(u32 action) const {
        const FriendRecord* person = FriendFindById(m_id);
        return person && SECTION_INFO[GetSection(*person)].actions & ActionBits(action);
    }

    // Shows the player's name, current character and map, as far as they are available, and the status.
    void Refresh() {
        // The record must exist: OnChanged calls this only for a message that carries the record
        // with this id.
        const FriendRecord& person = *FriendFindById(m_id);
        CtlTextSetText(Child(NAME), FormatDescription(person));
        CtlTextSetText(Child(STATUS), TextEncodeId(GetStatusText(person.status)));
        UpdateColor();
    }

    static const char16_t* FormatDescription(const FriendRecord& person) {
        enum : u32 { PLAYING_AS = 489, IN_BRACKETS = 2067 };
        const char16_t* description = TextEncodePlain(person.name);
        // For these two sections the character and the map are left out, even if the record has
        // them.
        if (GetSection(person) == OFFLINE || GetSection(person) == IGNORED)
            return description;
        // A character with the same name as the player isn't mentioned a second time.
        if (*person.characterName && StrCompareNW(person.characterName, person.name) != 0)
            description = TextEncodeIdArgs(PLAYING_AS, {{TextStr1, person.name}, {TextStr2, person.characterName}});
        // Map 0 stands for no map, so there is nothing to put in brackets.
        if (!person.map)
            return description;
        // The text's first argument is what comes before the brackets. It is empty, because the description is already
        // there.
        const char16_t* map = TextEncodeId(ConstMissionGet(person.map).name);
        return TextAppendIdArgs(description, IN_BRACKETS, {{TextStr1, u""}, {TextEncoded2, map}});
    }

    // Only busy and away get a text. Whether a friend is online can already be seen from the
    // section.
    static u32 GetStatusText(u32 status) {
        enum : u32 { AWAY = 495, BUSY = 496 };
        switch (status) {
        case FRIEND_BUSY: return BUSY;
        case FRIEND_AWAY: return AWAY;
        }
        return UI_TEXT_EMPTY;
    }

    // The name of a player who is online is highlighted while the pointer is over it, because a double click starts a
    // whisper.
    void UpdateColor() const {
        // Mouse events can reach the row when its record no longer exists. The name then keeps its
        // color.
        const FriendRecord* person = FriendFindById(m_id);
        if (!person)
            return;
        const bool isHighlighted = FrameIsMouseOver(frame) && IsAvailable(WHISPER);
        CtlTextSetColor(Child(NAME),
                        isHighlighted ? UI_COLOR_LABEL_HIGHLIGHTED : SECTION_INFO[GetSection(*person)].color);
    }

    // Callers must check IsAvailable first. It also makes sure that the record exists, which is
    // used here without a check.
    void Perform(u32 action) const {
        const FriendRecord& person = *FriendFindById(m_id);
        switch (action) {
        case WHISPER:
            // The whisper goes to the current character if its name is known, and otherwise to the
            // player's name in the list.
            return NotifyWindows(UI_MSG_WHISPER_TO, *person.characterName ? person.characterName : person.name);
        case BEFRIEND: return FriendSetType(m_id, FRIEND_FRIEND);
        case IGNORE: return FriendSetType(m_id, FRIEND_IGNORED);
        // UNFRIEND and UNIGNORE both come here, since either one takes the record off the list.
        default: return FriendRemove(m_id);
        }
    }

    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(MENU), UiPlacer::ROW);
        placer.AddGap(MARGINS_LEFT, 4);
        // The status is placed before the name, because the name takes whatever width is left.
        placer.Place(Child(STATUS), ROW_RIGHT);
        placer.AddGap(MARGINS_RIGHT, 6);
        placer.Place(Child(NAME), ROW_REST);
    }

    // An id instead of a pointer, because the record can disappear while the row still exists.
    // Methods look it up when they need it.
    u32 m_id = 0;
};

// An edit box that adds names to a section, which is the create parameter. The player can enter the next name before
// the server has answered.
class CNameEntry : public CUiPage {
public:
    // Listens for both added and changed records, because OnChildNotify either adds a name or
    // changes the type of a record that is already listed.
    static constexpr auto Messages() {
        return UiMessages{
            On<&CNameEntry::OnRefused>(UI_MSG_FRIEND_REFUSED),
            On<&CNameEntry::StopWaitingIfListed>(UI_MSG_FRIEND_ADDED, UI_MSG_FRIEND_CHANGED),
        };
    }

    void OnCreate(FrameArg param) override {
        m_type = SECTION_INFO[param.U32()].type;
        Add(EDIT, UiCtlEditReleaseFocusProc, CTL_EDIT_INPUT_METHODS | CTL_EDIT_SELECT_ON_FOCUS);
        FrameSetProcFlags(Child(EDIT), UiCtlEditReleaseFocusProc, UI_EDIT_KEEP_ON_TAB, UI_EDIT_KEEP_ON_TAB);
        Send(EDIT, CTL_EDIT_SET_MAX_LENGTH, GcNameSize);
        Send(EDIT, CTL_EDIT_SET_HINT, TextEncodeId(SECTION_INFO[param.U32()].hint));
    }
    void OnGetInsets(FrameRect& insets) override { insets = {INDENT, 3, 4, 3}; }

    // Called when the server has refused a name. Puts it back to be corrected, unless the player is typing another one.
    void OnRefused(const char16_t* name) {
        // The comparison passes over refusals of names that another entry field has sent, and of
        // earlier names from this one. If the player enters A and then B, a refusal of A no longer
        // matches and isn't put back.
        if (m_requestedName == name && CtlEditGetText(Child(EDIT)).empty() && !FrameHasFocus(Child(EDIT)))
            CtlEditSetText(Child(EDIT), name);
    }
    void OnTimer(const FrameTimerMsg&) override { OnRefused(m_requestedName.c_str()); }
    // Stops waiting for the server's answer once the name is on the list. Otherwise, when the time is up, the name
    // would be treated as refused.
    void StopWaitingIfListed() {
        // The type has to match as well, because a name that is being moved here may still be
        // listed under its old type.
        const FriendRecord* listed = FriendFindByName(m_requestedName.c_str());
        if (listed && listed->type == m_type)
            FrameKillTimer(frame, 0);
    }

    // Adds the name that the player has entered to the section, or moves it there from another one.
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == CTL_EDIT_NOTIFY_ESCAPE)
            CtlEditSetText(Child(EDIT), u"");
        if (notify.code != CTL_EDIT_NOTIFY_ENTER)
            return;
        char16_t name[GcNameSize];
        CtlEditGetText(Child(EDIT), GcNameSize, name);
        // A name that can't be normalized stays in the field to be corrected, since the field is
        // cleared only at the end.
        if (!GmNameNormalize(name))
            return;
        if (const FriendRecord* listed = FriendFindByName(name))
            FriendSetType(listed->id, m_type);
        else
            FriendAdd(name, name, m_type);
        // Must be set before StopWaitingIfListed, which looks this name up.
        m_requestedName = name;
        FrameSetTimer(frame, 0, ANSWER_TIMEOUT_SECONDS);
        // The name may be listed by now, for instance if it was in this section all along and no
        // message follows. The check comes after FrameSetTimer, so that it stops the new timer.
        StopWaitingIfListed();
        CtlEditSetText(Child(EDIT), u"");
    }

private:
    enum : u32 { EDIT };
    void Arrange(UiPlacer& placer) override { placer.Place(Child(EDIT), UiPlacer::STACK_WIDE); }

    u32 m_type = FRIEND_ANY;
    // Only the last name entered. A further name replaces it, even if the earlier one hasn't been
    // answered.
    std::u16string m_requestedName;
};

// The first row of the list: the character's name and a drop list for the player's own status.
// Each choice carries its FRIEND_ value, so the chosen value goes to FriendSetStatus without a
// lookup by position.
class COwnStatus : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 label = 490;
        constexpr struct { u32 text, status; } choices[] = {
            {494, FRIEND_ONLINE}, {491, FRIEND_AWAY}, {492, FRIEND_BUSY}, {493, FRIEND_OFFLINE}};
        UiStyleText(AddLine(NAME, CharCliGetPlayerName(MsCliGetPlayerNumber()), 0, u"CharName"), UI_FONT_HEADING,
                    UI_COLOR_LABEL, FONT_SHADOW);
        AddLine(LABEL, TextEncodeId(label), 0, u"StatusLabel");
        const HFrame list = Add(CHOICE, UiDropListProc, 0, {}, u"StatusList");
        for (const auto& choice : choices)
            CtlDropListAddItem(list, TextEncodeId(choice.text), choice.status);
        CtlDropListSelectValue(list, FriendGetOwnStatus());
        FrameApplyForm(frame, u"FriendsListStatus");
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHOICE, CTL_DROP_LIST_NOTIFY_CHOSEN))
            FriendSetStatus(u32(CtlDropListGetValue(notify.frame)));
    }

private:
    enum : u32 { NAME, LABEL, CHOICE };
};

// Has either LIST or LOG_IN as its child, never both, depending on whether the player is logged
// in. A change of the login state replaces the child.
class CFriendsList : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CFriendsList::Update>(UI_MSG_FRIEND_ADDED, UI_MSG_FRIEND_CHANGED, UI_MSG_FRIEND_REMOVED,
                                      UI_MSG_FRIENDS_REPLACED),
        };
    }

    void OnCreate(FrameArg) override {
        CreateChildren(GcIsLoggedIn());
        RegisterMessages({FRAME_MSG_APP_EVENT});
    }
    void OnEvent(const FrameAppEventMsg& event) override {
        if (event.code == GcEventLoginChanged)
            CreateChildren(GcEventLoginChanged.Read(event.data));
    }
    void Update() {
        // Friend messages can also arrive while the login page is shown, when there are no rows to
        // update.
        if (Child(LIST))
            UpdateRows();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        u32 section;
        bool isOpen;
        // `section` and `isOpen` are set by this call and mean something only if it returns true.
        if (notify.childId == LIST && UiListIsGroupToggled(notify, section, isOpen)) {
            s_isCollapsed[section] = !isOpen;
            UpdateRows();
        }
    }

private:
    enum : u32 { LIST, LOG_IN };

    void CreateChildren(bool isLoggedIn) {
        // Removes the list or the login page, whichever was there, so the ids can be used again.
        FrameDestroyChildren(frame);
        Rearrange();
        if (!isLoggedIn)
            return void(Add(LOG_IN, UiReauthProc));
        AddList(LIST, CtlFrameListProc);
        UpdateRows();
    }

    // Builds the list: the player's status, then the sections, each with a title, a field to add names, and its
    // players.
    void UpdateRows() {
        // The pointers are used only within this call. The rows take the ids of the records.
        std::vector<const FriendRecord*> people[SECTION_COUNT];
        for (u32 cursor = 0; const FriendRecord* person = FriendEnum(cursor);)
            people[GetSection(*person)].push_back(person);

        std::vector<UiRow> rows = {{UiCtlInstance<COwnStatus>, 0}};
        for (u32 section = 0; section < SECTION_COUNT; ++section) {
            const auto& info = SECTION_INFO[section];
            const bool isOpen = !s_isCollapsed[section];
            // Online and offline friends share one type and thus one limit: with 60 online and 40
            // offline, the count reaches 100 and the field disappears.
            const bool canAddNames = FriendCount(info.type) < info.maxCount;
            // A section with a field keeps its title even without players, so that the first name
            // can be added. Other sections disappear when they are empty.
            if (canAddNames || !people[section].empty())
                rows.push_back(UiGroupTitle(section, TextEncodeId(info.title), isOpen));
            // The rows of a collapsed section are passed on too, marked as not open.
            if (canAddNames)
                rows.push_back({UiCtlInstance<CNameEntry>, section, isOpen});
            // Sorts by the player's name, not the character's. Names that compare as equal stay in
            // the order of FriendEnum.
            std::ranges::stable_sort(people[section], [](const FriendRecord* a, const FriendRecord* b) {
                return StrCompareNIW(a->name, b->name) < 0;
            });
            for (const FriendRecord* person : people[section])
                rows.push_back({UiCtlInstance<CPerson>, person->id, isOpen});
        }
        UiListSetRows(GetList(LIST), rows);
    }

    void Arrange(UiPlacer& placer) override { placer.Place(Child(LIST) ? Child(LIST) : Child(LOG_IN), FILL); }
};

}  // namespace

intptr_t GmFriendsListProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CFriendsList>(msg, a, b);
}
