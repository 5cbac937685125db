#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlPage.h"
#include "Engine/Frame/FrTip.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/CommCli.h"
#include "Game/Client/PyCli.h"
#include "Item/ItCliEvent.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Skill/GmSkHelpers.h"
#include "Ui/Game/Template/Templates.h"
#include "Ui/Game/Template/TemplatesHelpers.h"
#include "Ui/Game/Template/TemplatesList.h"
#include "Ui/Game/Template/TemplatesSummary.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

// The three windows with a list of templates: to load one, to save one and to manage them.

namespace {

enum : u32 {
    TEXT_CLOSE = 40, TEXT_LOAD = 50491, TEXT_SAVE = 50492, TEXT_NAME = 50801,
    TEXT_DELETE = 54202, TEXT_REFRESH = 59046, TEXT_OPEN = 59775, TEXT_RENAME = 63266,
};
constexpr f32 BUTTON_WIDTH = 100;

// A list of templates above a row of buttons. While a folder is selected, a button that opens the folder replaces the
// window's action button.
class Browser : public CUiPage {
public:
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == LIST) {
            if (notify.code == TEMPLATE_LIST_NOTIFY_DOUBLE_CLICK)
                OnDoubleClick();
            else if (notify.code >= FRAME_NOTIFY_USER && m_isStarted)       // not while the window is being created
                Update();
            return;
        }
        if (notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        switch (notify.childId) {
        case CANCEL: return Cancel();
        case ACTION: return DoAction();
        case OPEN: Send(LIST, TEMPLATE_LIST_OPEN_FOLDER); return;
        case REFRESH: Send(LIST, TEMPLATE_LIST_RELOAD); return;
        }
    }

protected:
    enum : u32 { CANCEL, ACTION, OPEN, REFRESH, LIST, AGENT_LEFT, FIRST_DERIVED };

    virtual void DoAction() = 0;
    virtual bool UpdateContent() = 0;               // returns whether the action is possible
    virtual void Cancel() { FrameDestroy(frame); }
    virtual void OnDoubleClick() { Send(ACTION, CTL_BTN_CLICK); }

    // Derived classes call this when they have created their own children.
    void CreateListAndButtons(u32 kind, u32 agent, u32 actionText, u32 cancelText) {
        m_kind = kind;
        AddButton(CANCEL, cancelText);
        AddButton(ACTION, actionText);
        AddButton(OPEN, TEXT_OPEN);
        AddButton(REFRESH, TEXT_REFRESH);
        FrameCreate(frame, 0, LIST, TemplatesListProc, kind);
        Send(LIST, TEMPLATE_LIST_SET_AGENT, agent);
        m_isStarted = true;
        Update();
    }
    void Update() {
        const TemplateListItem selected = GetSelected();
        Enable(ACTION, UpdateContent());
        FrameShow(Child(ACTION), selected.isTemplate);
        FrameShow(Child(OPEN), !selected.isTemplate);
        CtlBtnSetText(Child(OPEN), TextEncodeId(selected.id ? u32(TEXT_OPEN) : UI_TEXT_BACK));
        FrameInvalidateLayout(frame);
    }

    TemplateListItem GetSelected() const {
        TemplateListItem selected;
        Send(LIST, TEMPLATE_LIST_GET_SELECTED, {}, &selected);
        return selected;
    }
    // Returns the id of the selected template, or 0.
    u32 GetSelectedTemplate() const {
        return GetSelected().isTemplate && AcctCliTemplateExists(GetSelected().id) ? GetSelected().id : 0;
    }
    std::u16string GetPath() const {
        std::u16string path;
        Send(LIST, TEMPLATE_LIST_GET_PATH, {}, &path);
        return path;
    }
    // Returns the name under which a template is stored, without the characters that aren't allowed.
    static std::u16string GetStoredName(const std::u16string& name) {
        const std::u16string cleanName = AcctCliTemplateCleanName(name.c_str());
        return (cleanName.empty() ? name : cleanName).substr(1);
    }
    void PostNotice(u32 text, const std::u16string& name, const std::u16string& newName = {}) const {
        CommCliPostText(CHAT_NOTICE, TextEncodeIdArgs(text, {{TextEncoded1, TemplatesGetKindName(m_kind)},
                                                             {TextStr2, name.c_str()},
                                                             {TextStr3, newName.c_str()}}));
    }
    void ShowAgentLeft(u32 text, const std::u16string& encodedName) {
        const HFrame notice = AddText(AGENT_LEFT, TextEncodeIdArgs(text, {{TextEncoded1, encodedName.c_str()}}),
                                      CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE);
        FrameAddProc(notice, UiCtlTipProc);
        FrameSetMouseFlags(notice, FRAME_MOUSE_DEFAULT, 0);
        FrameSetPriority(notice, 1);
        CtlTextSetColor(notice, UI_COLOR_WARNING);
    }

    void PlaceButtons(UiPlacer& placer, HFrame third = 0) {
        placer.Place(Child(REFRESH), MARGINS_BOTTOM | MARGINS_LEFT);
        const HFrame second = Child(FrameIsShown(Child(ACTION)) ? ACTION : OPEN);
        placer.PlaceButtons({Child(CANCEL), second, third}, BUTTON_WIDTH);
        placer.AddGap(MARGINS_BOTTOM, 4);
    }
    // Also gives the window a minimum height at which the list is still visible.
    void PlaceList(UiPlacer& placer) {
        constexpr f32 minListHeight = 120;
        const f32 otherHeight = FrameGetGeometry(frame).size.height - placer.remaining.Height();
        if (!placer.isMeasuring && HasStyle(FRAME_STYLE_WINDOW) && placer.remaining.Height() > 0)
            FrameSetDefSize(frame, {0, u16(otherHeight + minListHeight)});
        for (u32 child : {LIST, AGENT_LEFT})
            placer.Place(Child(child), MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT);
    }

    u32 m_kind = TEMPLATE_SKILLS;

private:
    bool m_isStarted = false;
};

class LoadWindow : public Browser {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&LoadWindow::OnHeroLeft>(UI_MSG_HERO_DEACTIVATED),
            On<&LoadWindow::Update>(UI_MSG_PARTY_LOCK_CHANGED, UI_MSG_PROFESSIONS_CHANGED),
        };
    }

    void OnCreate(FrameArg param) override {
        m_agent = param.Ref<TemplateLoadMsg>().agent;
        m_agentName = CharCliGetAgentName(m_agent);
        FrameCreate(frame, u32(FRAME_STYLE_RELAYOUT_PARENT) | SUMMARY_CODE_BUTTON, SUMMARY, TemplatesSummaryProc);
        Send(SUMMARY, SUMMARY_SET_AGENT, m_agent);
        CreateListAndButtons(param.Ref<TemplateLoadMsg>().kind, m_agent, TEXT_LOAD, UI_TEXT_CANCEL);
    }
    void OnHeroLeft(const ActiveHero& hero) {
        constexpr u32 textHeroLeft = 54099;
        if (m_agent && hero.agent == m_agent) {
            m_agent = 0;
            ShowAgentLeft(textHeroLeft, m_agentName);
            Send(LIST, TEMPLATE_LIST_SET_AGENT, 0);
            Send(SUMMARY, SUMMARY_SET_AGENT, 0);
        }
        Update();
    }

private:
    enum : u32 { SUMMARY = FIRST_DERIVED };

    // Returns true if the selected template can be loaded.
    bool UpdateContent() override {
        AnyTemplate stored;
        TemplatesLoad(GetSelectedTemplate(), stored);
        Send(SUMMARY, SUMMARY_SHOW_STORED, GetSelectedTemplate());
        const char16_t* problem = TemplatesGetProblemText(m_agent, TemplatesCheck(m_agent, stored));
        if (problem)
            UiTipSetText(Child(ACTION), problem);
        else
            FrameClearTooltip(Child(ACTION));
        return TemplatesCanApply(m_agent, stored);
    }
    // Loads the template and reports the result in the chat.
    void DoAction() override {
        enum : u32 { TEXT_LOADED = 50524, TEXT_BAD_CODE = 54096, TEXT_NO_FILE = 54097, TEXT_FAILED = 54098 };
        const u32 id = GetSelectedTemplate();
        AnyTemplate stored;
        const u32 loadResult = TemplatesLoad(id, stored);
        u32 text = TEXT_FAILED;
        const char16_t* problem = nullptr;
        if (TemplatesApply(m_agent, stored))            // never succeeds if the template couldn't be loaded
            text = TEXT_LOADED;
        else if (loadResult == TEMPLATE_BAD_CODE)
            text = TEXT_BAD_CODE;
        else if (loadResult == TEMPLATE_FILE_FAILED)
            text = TEXT_NO_FILE;
        else
            problem = TemplatesGetProblemText(m_agent, TemplatesCheck(m_agent, stored));
        CommCliPostText(CHAT_NOTICE, problem ? problem : FormatResult(text, id));
        FrameDestroy(frame);
    }
    const char16_t* FormatResult(u32 text, u32 templateId) const {
        const char16_t* templateName = templateId ? AcctCliTemplateGetName(templateId) : u"";
        const char16_t* kindName = TemplatesGetKindName(m_kind);
        return TextEncodeIdArgs(
            text, {{TextEncoded1, m_agentName.c_str()}, {TextEncoded2, kindName}, {TextStr3, templateName}});
    }
    void Arrange(UiPlacer& placer) override {
        // The summary has this height from the start. Otherwise, the first click of a double click would make the list
        // smaller, and the second one could hit another row.
        const f32 summaryHeight = m_kind == TEMPLATE_SKILLS ? 150 : 220;
        PlaceButtons(placer);
        placer.Place(Child(SUMMARY), MARGINS_BOTTOM | MARGINS_FULL_WIDTH | MARGINS_TAKE_HEIGHT,
                     {MARGINS_HEIGHT_MIN, 0, summaryHeight});
        placer.AddGap(MARGINS_BOTTOM, 3);
        PlaceList(placer);
    }

    u32 m_agent = 0;
    std::u16string m_agentName;                     // encoded string
};

// Places a label and an edit box in a row at the bottom of the remaining space.
void PlaceNameRow(UiPlacer& placer, HFrame label, HFrame edit) {
    UiPlacer row = placer;
    row.remaining.top = row.remaining.bottom + FrameGetDesiredSize(edit, row.remaining.Size()).height;
    placer.AddGap(MARGINS_BOTTOM, row.remaining.Height());
    row.Place(label, UiPlacer::ROW);
    row.AddGap(MARGINS_LEFT, 5);
    row.Place(edit, MARGINS_FULL_WIDTH | MARGINS_CENTRE);
}

class SaveWindow : public Browser {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&SaveWindow::OnHeroLeft>(UI_MSG_HERO_DEACTIVATED),
            On<&SaveWindow::OnEquipmentReceived>(UI_MSG_EQUIPMENT_TEMPLATE_READY),
            On<&SaveWindow::OnEquipmentChanged>(UI_MSG_ITEM_EQUIPPED, UI_MSG_ITEM_UNEQUIPPED),
            On<&SaveWindow::OnSkillsChanged>(UI_MSG_SKILLBAR_CHANGED, UI_MSG_ATTRIBUTE_CHANGED,
                                             UI_MSG_AGENT_PROFESSION_RECORD),
        };
    }

    void OnCreate(FrameArg param) override {
        const auto& params = param.Ref<TemplateSaveMsg>();
        m_agent = params.agent;
        m_agentName = m_agent ? CharCliGetAgentName(m_agent) : u"";
        m_template = m_agent ? TemplatesCapture(m_agent, params.kind)
                             : AnyTemplate{params.kind, params.skills, params.equipment};
        FrameCreate(frame, u32(FRAME_STYLE_RELAYOUT_PARENT) | SUMMARY_CODE_BUTTON, SUMMARY, TemplatesSummaryProc);
        UiStyleText(AddText(LABEL, TextEncodeId(TEXT_NAME)), UI_FONT_BODY, UI_COLOR_LABEL);
        FrameSetFocus(AddEdit(NAME, TEMPLATE_PATH_SIZE, CTL_EDIT_INPUT_METHODS));
        CreateListAndButtons(params.kind, 0, TEXT_SAVE, UI_TEXT_CANCEL);
    }
    // Keeps the typed name and the selected template the same: whichever the player changes, the other follows.
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == NAME)
            return OnNameNotify(notify.code);
        if (notify.childId == LIST)
            OnListNotify(notify.code);
        Browser::OnChildNotify(notify);
    }
    void OnHeroLeft(const ActiveHero& hero) {
        constexpr u32 textHeroLeft = 55528;
        if (!m_agent || hero.agent != m_agent)
            return;
        m_agent = 0;
        if (!IsCaptured())
            ShowAgentLeft(textHeroLeft, m_agentName);
    }
    void OnEquipmentReceived(u32 inventory) {
        if (m_kind == TEMPLATE_EQUIPMENT && TemplatesCaptureEquipment(m_agent, inventory, m_template))
            Update();
    }
    // Changes that the player makes while the window is open will be saved, too.
    void OnSkillsChanged() {
        if (m_kind != TEMPLATE_SKILLS || !m_agent)
            return;
        m_template = TemplatesCapture(m_agent, m_kind);
        Update();
    }
    void OnEquipmentChanged() {
        if (m_kind == TEMPLATE_EQUIPMENT && m_agent)
            TemplatesCapture(m_agent, m_kind);      // only requests the equipment
    }

private:
    enum : u32 { SUMMARY = FIRST_DERIVED, LABEL, NAME };

    bool IsCaptured() const { return m_template.kind != TEMPLATE_INVALID; }
    void OnDoubleClick() override {}                // only "Save" may overwrite a template

    void OnListNotify(u32 code) {
        if (code == TEMPLATE_LIST_NOTIFY_FOLDER_OPENED) {
            HandleTypedName();
        } else if (code == TEMPLATE_LIST_NOTIFY_SELECTED && !m_ignoresSelection) {
            m_opensFolderOnInput = false;
            if (GetSelectedTemplate())
                CtlEditSetText(Child(NAME), AcctCliTemplateGetName(GetSelectedTemplate()));
        }
    }
    void OnNameNotify(u32 code) {
        if (code == CTL_EDIT_NOTIFY_CHANGED)
            HandleTypedName();
        else if (code == CTL_EDIT_NOTIFY_ENTER)
            Send(FrameIsShown(Child(ACTION)) ? ACTION : OPEN, CTL_BTN_CLICK);
        else if (code == CTL_EDIT_NOTIFY_ESCAPE)
            FrameSetFocus(0);
    }

    // Called when the player has typed something, or when a folder has been opened. Typing `pvp\` selects the folder
    // `pvp` and empties the box. The next letter then opens the folder.
    void HandleTypedName() {
        const bool hasInput = !CtlEditGetText(Child(NAME)).empty();
        if (m_opensFolderOnInput && hasInput) {
            m_opensFolderOnInput = false;
            Send(LIST, TEMPLATE_LIST_OPEN_FOLDER);  // calls this function again, which then selects the entry
        } else {
            SelectTypedEntry();
        }
    }
    // Selects the template that would be overwritten, or the typed folder. Selects nothing if the name is new: its
    // template then has the id 0, which isn't in the list.
    void SelectTypedEntry() {
        const TemplateListItem typed = FindTypedEntry();
        const bool isFolder = !typed.isTemplate;
        if (isFolder)
            CtlEditSetText(Child(NAME), u"");
        m_ignoresSelection = true;
        Send(LIST, TEMPLATE_LIST_SELECT, &typed);
        m_ignoresSelection = false;
        m_opensFolderOnInput = !GetSelected().isTemplate;
        Update();
    }
    // Returns the entry of the open folder that has the typed name: a folder if the name ends with a backslash, and
    // otherwise a template, whose id is 0 if there is none.
    TemplateListItem FindTypedEntry() const {
        const std::u16string name = CtlEditGetText(Child(NAME));
        const std::u16string fullName = GetPath() + name;
        if (const u32 found = FindTemplateInOpenFolder(fullName))
            return {found, true};
        if (const u32 found = FindFolder(fullName))
            return {found, false};
        const bool isParentFolder = name == u"..\\";
        return {0, !isParentFolder};
    }
    // `nameWithBackslash` is the whole path of a folder. Returns 0 if the open folder doesn't contain it.
    u32 FindFolder(const std::u16string& nameWithBackslash) const {
        const std::u16string path = GetPath();
        u32 found = 0;
        for (u32 id = 0; AcctCliTemplateNextFolder(m_kind, path.c_str(), id);) {
            const std::u16string folder = AcctCliTemplateGetFolderName(id) + std::u16string(u"\\");
            if (StrCompareNIW(folder.c_str(), nameWithBackslash.c_str()) == 0)
                found = id;
        }
        return found;
    }
    u32 FindTemplateInOpenFolder(const std::u16string& fullName) const {
        const std::u16string path = GetPath();
        const u32 found = AcctCliTemplateFind(m_kind, fullName.c_str());        // may be in another folder
        for (u32 id = 0; AcctCliTemplateNextTemplate(m_kind, path.c_str(), id);)
            if (id == found)
                return found;
        return 0;
    }
    // Returns true if the template can be saved.
    bool UpdateContent() override {
        const std::u16string name = CtlEditGetText(Child(NAME));
        Send(SUMMARY, SUMMARY_SHOW, &m_template);
        const char16_t* title = TextEncodeId(TEMPLATE_TEXT_NONE);
        if (!name.empty())
            title = TextEncodePlain(name.c_str());
        else if (!m_agentName.empty())
            title = TemplatesGetOwnerTitle(m_kind, m_agentName.c_str());
        Send(SUMMARY, SUMMARY_SET_TITLE, title);
        return IsCaptured() && !name.empty();
    }
    // Saves the template and reports the result in the chat.
    void DoAction() override {
        enum : u32 { TEXT_SAVED = 50529, TEXT_NOT_WRITTEN = 54103, TEXT_FAILED };
        const std::u16string name = GetPath() + CtlEditGetText(Child(NAME));
        const u32 result = TemplatesSave(name.c_str(), m_template);
        u32 text = TEXT_FAILED;
        if (result == TEMPLATE_OK)
            text = TEXT_SAVED;
        else if (result == TEMPLATE_FILE_FAILED)
            text = TEXT_NOT_WRITTEN;
        PostNotice(text, GetStoredName(name));
        if (result == TEMPLATE_OK)
            FrameDestroy(frame);
    }
    void Arrange(UiPlacer& placer) override {
        PlaceButtons(placer);
        PlaceNameRow(placer, Child(LABEL), Child(NAME));
        placer.Place(Child(SUMMARY), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP | MARGINS_BOTTOM, 4);
        PlaceList(placer);
    }

    u32 m_agent = 0;
    std::u16string m_agentName;                     // encoded string
    AnyTemplate m_template;
    bool m_ignoresSelection = false;                // while SelectTypedEntry selects an entry
    bool m_opensFolderOnInput = false;              // the next typed character opens the selected folder
};

constexpr u32 RENAME_NOTIFY_CHOSEN = 7;             // a: the new name
// Create parameter: the old name.
class RenameDialog : public CUiPage {
public:
    void OnCreate(FrameArg name) override {
        constexpr u32 textNewName = 63267, textTitle = 63268;
        FrameSetTitle(frame, TextEncodeIdArgs(textTitle, {{TextStr1, name.Ptr<char16_t>()}}));
        AddButton(CANCEL, UI_TEXT_CANCEL);
        AddButton(RENAME, TEXT_RENAME, FRAME_STYLE_DISABLED);
        AddText(LABEL, TextEncodeId(textNewName));
        FrameSetFocus(AddEdit(NAME, TEMPLATE_PATH_SIZE, SIZES | CTL_EDIT_INPUT_METHODS));
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(NAME, CTL_EDIT_NOTIFY_CHANGED))
            Enable(RENAME, !CtlEditGetText(Child(NAME)).empty());
        else if (notify.Is(NAME, CTL_EDIT_NOTIFY_ENTER))
            Send(RENAME, CTL_BTN_CLICK);
        else if (notify.Is(RENAME, CTL_BTN_NOTIFY_CLICK))
            Finish(RENAME_NOTIFY_CHOSEN, CtlEditGetText(Child(NAME)).c_str());
        else if (notify.Is(CANCEL, CTL_BTN_NOTIFY_CLICK) || notify.Is(NAME, CTL_EDIT_NOTIFY_ESCAPE))
            FrameDestroy(frame);
    }

private:
    enum : u32 { CANCEL, RENAME, LABEL, NAME };

    void Arrange(UiPlacer& placer) override {
        placer.PlaceButtons({Child(CANCEL), Child(RENAME)}, BUTTON_WIDTH);
        placer.AddGap(MARGINS_BOTTOM | MARGINS_TOP, FontHeight());
        PlaceNameRow(placer, Child(LABEL), Child(NAME));
        placer.totalSize.width = std::max(placer.totalSize.width, 320.f);
    }
};

constexpr u32 MANAGE_PAGE_NOTIFY_CLOSE = 6;
class ManagePage : public Browser {
public:
    void OnCreate(FrameArg kind) override {
        AddButton(RENAME, TEXT_RENAME);
        CreateListAndButtons(kind.U32(), 0, TEXT_DELETE, TEXT_CLOSE);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(RENAME, CTL_BTN_NOTIFY_CLICK))
            FrameAddProc(FrameCreate(frame, FRAME_STYLE_WINDOW | FRAME_STYLE_MODAL, DIALOG, UiCtlInstance<RenameDialog>,
                                     AcctCliTemplateGetName(GetSelectedTemplate())),
                         UiCtlDlgProc, UI_DIALOG_CLOSABLE | UI_DIALOG_TITLE);
        else if (notify.Is(DIALOG, RENAME_NOTIFY_CHOSEN) && GetSelectedTemplate())
            Rename(GetPath() + notify.a.Ptr<char16_t>());
        else
            Browser::OnChildNotify(notify);
    }

private:
    enum : u32 { RENAME = FIRST_DERIVED, DIALOG };

    void Cancel() override { FrameNotifyParent(frame, MANAGE_PAGE_NOTIFY_CLOSE); }
    void OnDoubleClick() override {}
    bool UpdateContent() override {
        Enable(RENAME, GetSelectedTemplate());
        return GetSelectedTemplate();
    }
    void DoAction() override {
        constexpr u32 textNotDeleted = 54100, textDeleted = 54102;
        const u32 id = GetSelectedTemplate();
        const std::u16string name = AcctCliTemplateGetName(id);
        PostNotice(AcctCliTemplateDelete(id) == TEMPLATE_OK ? textDeleted : textNotDeleted, name);
    }
    void Rename(const std::u16string& newName) {
        constexpr u32 textRenamed = 63269, textNotRenamed = 63270;
        const u32 id = GetSelectedTemplate();
        const std::u16string name = AcctCliTemplateGetName(id);
        PostNotice(AcctCliTemplateRename(id, newName.c_str()) == TEMPLATE_OK ? textRenamed : textNotRenamed, name,
                   GetStoredName(newName));
        Send(LIST, TEMPLATE_LIST_RELOAD);           // renaming may have created a folder
    }
    void Arrange(UiPlacer& placer) override {
        PlaceButtons(placer, Child(RENAME));
        PlaceList(placer);
        if (const HFrame dialog = placer.isMeasuring ? 0 : Child(DIALOG))
            placer.Place(dialog, MARGINS_CENTRE);
    }
};

void AddManagePages(HFrame window, u32 selectedKind) {
    constexpr u32 textEquipment = 54205, textSkills = 54206;
    constexpr FrameProc page = UiCtlInstance<ManagePage>;
    const HFrame tabs = FrameCreate(window, FRAME_STYLE_FILL, 0, UiPageTabProc);
    CtlPageAdd(tabs, TextEncodeId(textSkills), 0, TEMPLATE_SKILLS, page, TEMPLATE_SKILLS);
    CtlPageAdd(tabs, TextEncodeId(textEquipment), 0, TEMPLATE_EQUIPMENT, page, TEMPLATE_EQUIPMENT);
    const bool showsEquipment = selectedKind == TEMPLATE_EQUIPMENT;         // else the skills, also for no kind
    FrameSendMessage(tabs, CTL_PAGE_SELECT, showsEquipment ? TEMPLATE_EQUIPMENT : TEMPLATE_SKILLS);
}

}  // namespace

intptr_t TemplatesLoadProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<LoadWindow>(msg, a, b); }
intptr_t TemplatesSaveProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<SaveWindow>(msg, a, b); }

// This window has a page for each kind of template.
intptr_t TemplatesManageProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CREATE) {
        const FrameArg createParameter = a.Ref<FrameArg>();
        AddManagePages(msg.frame, createParameter.Ref<TemplateManageMsg>().kind);
        FrameSetDefSize(msg.frame, {460, 240});
    } else if (msg.message == FRAME_MSG_CHILD_NOTIFY) {
        const auto& notify = a.Ref<FrameNotify>();
        if (notify.code == CTL_PAGE_NOTIFY_PAGE && notify.a.Ref<CtlPageNotify>().code == MANAGE_PAGE_NOTIFY_CLOSE)
            FrameDestroy(msg.frame);
    }
    return FrameDefaultProc(msg, a, b);
}
