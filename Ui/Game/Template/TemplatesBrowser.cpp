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

// The three windows that show a list of templates: to load one, to save one, and to tidy up.

namespace {

enum : u32 {
    TEXT_CLOSE = 40, TEXT_LOAD = 50491, TEXT_SAVE = 50492, TEXT_NAME = 50801,
    TEXT_DELETE = 54202, TEXT_REFRESH = 59046, TEXT_OPEN = 59775, TEXT_RENAME = 63266,
};
constexpr f32 BUTTON_WIDTH = 100;

// The list over a row of buttons. While a folder is selected, the window's own button gives way to one that opens it.
class Browser : public CUiPage {
public:
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == LIST && notify.code == TEMPLATE_LIST_NOTIFY_DOUBLE_CLICK)
            OnDoubleClick();
        else if (notify.childId == LIST && notify.code >= FRAME_NOTIFY_USER && m_isStarted)
            Update();
        if (notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        switch (notify.childId) {
        case CANCEL: return Cancel();
        case ACT: return Act();
        case OPEN: Send(LIST, TEMPLATE_LIST_OPEN_FOLDER); return;
        case REFRESH: Send(LIST, TEMPLATE_LIST_RELOAD); return;
        }
    }

protected:
    enum : u32 { CANCEL, ACT, OPEN, REFRESH, LIST, AGENT_GONE, FIRST_OWN };

    virtual void Act() = 0;
    virtual bool UpdateOwn() = 0;                   // whether it can act
    virtual void Cancel() { FrameDestroy(frame); }
    virtual void OnDoubleClick() { Send(ACT, CTL_BTN_CLICK); }

    // When the window's own children are there.
    void Start(u32 kind, u32 agent, u32 actText, u32 cancelText) {
        m_kind = kind;
        AddButton(CANCEL, cancelText, FRAME_STYLE_SIZE_PARENT);
        AddButton(ACT, actText, FRAME_STYLE_SIZE_PARENT);
        AddButton(OPEN, TEXT_OPEN, FRAME_STYLE_SIZE_PARENT);
        AddButton(REFRESH, TEXT_REFRESH, FRAME_STYLE_SIZE_PARENT);
        FrameCreate(frame, 0, LIST, TemplatesListProc, kind);
        Send(LIST, TEMPLATE_LIST_SET_AGENT, agent);
        m_isStarted = true;
        Update();
    }
    void Update() {
        const TemplateListItem selected = Selected();
        Enable(ACT, UpdateOwn());
        FrameShow(Child(ACT), selected.isTemplate);
        FrameShow(Child(OPEN), !selected.isTemplate);
        CtlBtnSetText(Child(OPEN), TextEncodeId(selected.id ? u32(TEXT_OPEN) : UI_TEXT_BACK));
        FrameInvalidateLayout(frame);
    }

    TemplateListItem Selected() const {
        TemplateListItem selected;
        Send(LIST, TEMPLATE_LIST_GET_SELECTED, {}, &selected);
        return selected;
    }
    u32 SelectedTemplate() const {
        return Selected().isTemplate && AcctCliTemplateExists(Selected().id) ? Selected().id : 0;
    }
    std::u16string Path() const {
        std::u16string path;
        Send(LIST, TEMPLATE_LIST_GET_PATH, {}, &path);
        return path;
    }
    // The name that it has got, which may lack some of the characters that were typed.
    static std::u16string Saved(const std::u16string& name) {
        const std::u16string saved = AcctCliTemplateCleanName(name.c_str());
        return (saved.empty() ? name : saved).substr(1);
    }
    void Report(u32 text, const std::u16string& name, const std::u16string& newName = {}) const {
        CommCliPostText(CHAT_NOTICE, TextEncodeIdArgs(text, {{TextCoded1, TemplatesGetKindName(m_kind)},
                                                             {TextStr2, name.c_str()},
                                                             {TextStr3, newName.c_str()}}));
    }
    void SayAgentIsGone(u32 text, const std::u16string& codedName) {
        const HFrame notice = AddText(AGENT_GONE, TextEncodeIdArgs(text, {{TextCoded1, codedName.c_str()}}),
                                      CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE);
        FrameAddProc(notice, UiCtlTipProc);
        FrameSetMouseFlags(notice, FRAME_MOUSE_DEFAULT, 0);
        FrameSetPriority(notice, 1);
        Send(AGENT_GONE, CTL_TEXT_SET_COLOR, &UI_COLOR_WARNING);
    }

    void PlaceButtons(UiPlacer& placer, HFrame third = 0) {
        placer.Place(Child(REFRESH), MARGINS_BOTTOM | MARGINS_LEFT);
        placer.PlaceButtons({Child(CANCEL), FrameIsShown(Child(ACT)) ? Child(ACT) : Child(OPEN), third}, BUTTON_WIDTH);
        placer.AddGap(MARGINS_BOTTOM, 4);
    }
    // The window can't be made so small that the list is gone.
    void PlaceList(UiPlacer& placer) {
        constexpr f32 leastHeight = 120;
        const f32 taken = FrameGetGeometry(frame).size.height - placer.remaining.Height();
        if (!placer.isMeasuring && HasStyle(FRAME_STYLE_WINDOW) && placer.remaining.Height() > 0)
            FrameSetDefSize(frame, {0, u16(taken + leastHeight)});
        for (u32 child : {LIST, AGENT_GONE})
            placer.Place(Child(child), MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT);
    }

    u32 m_kind = TEMPLATE_SKILLS;

private:
    bool m_isStarted = false;
};

class LoadWindow : public Browser {
public:
    void OnCreate(FrameArg param) override {
        m_agent = param.Ref<TemplateLoadMsg>().agent;
        m_agentName = CharCliGetAgentName(m_agent);
        FrameCreate(frame, u32(FRAME_STYLE_SIZE_PARENT) | SUMMARY_CODE_BUTTON, SUMMARY, TemplatesSummaryProc);
        Send(SUMMARY, SUMMARY_SET_AGENT, m_agent);
        Start(param.Ref<TemplateLoadMsg>().kind, m_agent, TEXT_LOAD, UI_TEXT_CANCEL);
    }
    void OnHeroLeft(FrameArg a) {
        constexpr u32 heroLeft = 54099;
        if (m_agent && a.Ref<ActiveHero>().agent == m_agent) {
            m_agent = 0;
            SayAgentIsGone(heroLeft, m_agentName);
            Send(LIST, TEMPLATE_LIST_SET_AGENT, 0);
            Send(SUMMARY, SUMMARY_SET_AGENT, 0);
        }
        Update();
    }
    static constexpr UiMessage<LoadWindow> MESSAGES[] = {{UI_MSG_HERO_DEACTIVATED, &LoadWindow::OnHeroLeft},
                                                         UI_MSG_PARTY_LOCK_CHANGED,
                                                         {UI_MSG_PROFESSIONS_CHANGED, &LoadWindow::Update}};

private:
    enum : u32 { SUMMARY = FIRST_OWN };

    bool UpdateOwn() override {
        AnyTemplate stored;
        TemplatesLoad(SelectedTemplate(), stored);
        Send(SUMMARY, SUMMARY_SHOW_STORED, SelectedTemplate());
        const char16_t* problem = TemplatesGetProblemText(m_agent, TemplatesCheck(m_agent, stored));
        problem ? UiTipSetText(Child(ACT), problem) : FrameClearTooltip(Child(ACT));
        return TemplatesCanApply(m_agent, stored);
    }
    void Act() override {
        enum : u32 { TEXT_LOADED = 50524, TEXT_BAD_CODE = 54096, TEXT_NO_FILE, TEXT_FAILED };
        const u32 id = SelectedTemplate();
        AnyTemplate stored;
        const u32 result = TemplatesLoad(id, stored);
        const u32 text = TemplatesApply(m_agent, stored)    ? TEXT_LOADED
                         : result == TEMPLATE_BAD_CODE      ? TEXT_BAD_CODE
                         : result == TEMPLATE_FILE_FAILED ? TEXT_NO_FILE
                                                          : TEXT_FAILED;
        const char16_t* problem = text == TEXT_FAILED
                                      ? TemplatesGetProblemText(m_agent, TemplatesCheck(m_agent, stored))
                                      : nullptr;
        CommCliPostText(CHAT_NOTICE, problem
                                         ? problem
                                         : TextEncodeIdArgs(text, {{TextCoded1, m_agentName.c_str()},
                                                                   {TextCoded2, TemplatesGetKindName(m_kind)},
                                                                   {TextStr3, id ? AcctCliTemplateGetName(id) : u""}}));
        FrameDestroy(frame);
    }
    void Arrange(UiPlacer& placer) override {
        // Free from the start, or the first of two clicks would take the row from under the pointer.
        const f32 usual = m_kind == TEMPLATE_SKILLS ? 150 : 220;
        PlaceButtons(placer);
        placer.Place(Child(SUMMARY), MARGINS_BOTTOM | MARGINS_FULL_WIDTH | MARGINS_TAKE_HEIGHT,
                     {MARGINS_HEIGHT_MIN, 0, usual});
        placer.AddGap(MARGINS_BOTTOM, 3);
        PlaceList(placer);
    }

    u32 m_agent = 0;
    std::u16string m_agentName;                     // coded
};

// A label at the left of an edit box, at the bottom of what is left.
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
    void OnCreate(FrameArg param) override {
        const auto& open = param.Ref<TemplateSaveMsg>();
        m_agent = open.agent;
        m_agentName = m_agent ? CharCliGetAgentName(m_agent) : u"";
        m_template = m_agent ? TemplatesCapture(m_agent, open.kind)
                             : AnyTemplate{open.kind, open.skills, open.equipment};
        FrameCreate(frame, u32(FRAME_STYLE_SIZE_PARENT) | SUMMARY_CODE_BUTTON, SUMMARY, TemplatesSummaryProc);
        UiStyleText(AddText(LABEL, TextEncodeId(TEXT_NAME), FRAME_STYLE_SIZE_PARENT), UI_FONT_BODY, UI_COLOR_LABEL);
        FrameSetFocus(AddEdit(NAME, TEMPLATE_PATH_SIZE, CTL_EDIT_INPUT_METHODS));
        Start(open.kind, 0, TEXT_SAVE, UI_TEXT_CANCEL);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == LIST && notify.code == TEMPLATE_LIST_NOTIFY_SELECTED && !m_isTyping) {
            m_hasTypedFolder = false;
            if (SelectedTemplate())
                CtlEditSetText(Child(NAME), AcctCliTemplateGetName(SelectedTemplate()));
        }
        if (notify.childId == LIST && notify.code == TEMPLATE_LIST_NOTIFY_FOLDER_OPENED)
            FollowName();
        if (notify.childId != NAME)
            Browser::OnChildNotify(notify);
        else if (notify.code == CTL_EDIT_NOTIFY_CHANGED)
            FollowName();
        else if (notify.code == CTL_EDIT_NOTIFY_ENTER)
            Send(FrameIsShown(Child(ACT)) ? ACT : OPEN, CTL_BTN_CLICK);
        else if (notify.code == CTL_EDIT_NOTIFY_ESCAPE)
            FrameSetFocus(0);
    }
    void OnHeroLeft(FrameArg a) {
        constexpr u32 heroLeft = 55528;
        if (!m_agent || a.Ref<ActiveHero>().agent != m_agent)
            return;
        m_agent = 0;
        if (!IsCaptured())
            SayAgentIsGone(heroLeft, m_agentName);
    }
    void OnEquipment(u32 request) {
        if (m_kind == TEMPLATE_EQUIPMENT && TemplatesCaptureEquipment(m_agent, request, m_template))
            Update();
    }
    // What he changes while the window is open is saved, too.
    void OnSkills() {
        if (m_kind != TEMPLATE_SKILLS || !m_agent)
            return;
        m_template = TemplatesCapture(m_agent, m_kind);
        Update();
    }
    void OnItem() {
        if (m_kind == TEMPLATE_EQUIPMENT && m_agent)
            TemplatesCapture(m_agent, m_kind);      // only asks for it
    }
    static constexpr UiMessage<SaveWindow> MESSAGES[] = {{UI_MSG_HERO_DEACTIVATED, &SaveWindow::OnHeroLeft},
                                                         {UI_MSG_EQUIPMENT_TEMPLATE_READY, &SaveWindow::OnEquipment},
                                                         UI_MSG_ITEM_EQUIPPED,
                                                         {UI_MSG_ITEM_UNEQUIPPED, &SaveWindow::OnItem},
                                                         UI_MSG_SKILLBAR_CHANGED, UI_MSG_ATTRIBUTE_CHANGED,
                                                         {UI_MSG_AGENT_PROFESSION_RECORD, &SaveWindow::OnSkills}};

private:
    enum : u32 { SUMMARY = FIRST_OWN, LABEL, NAME };

    bool IsCaptured() const { return m_template.kind != TEMPLATE_INVALID; }
    void OnDoubleClick() override {}                // nothing is overwritten before "Save"

    // The list shows what would be overwritten, or the folder whose name is typed with a backslash behind it. What is
    // typed next goes into that.
    void FollowName() {
        if (!CtlEditGetText(Child(NAME)).empty() && std::exchange(m_hasTypedFolder, false))
            return void(Send(LIST, TEMPLATE_LIST_OPEN_FOLDER));    // comes back here
        const std::u16string name = CtlEditGetText(Child(NAME)), path = Path();
        const auto is = [](const std::u16string& a, const std::u16string& b) {
            return !StrCompareNIW(a.c_str(), b.c_str());
        };
        TemplateListItem match = {0, name != u"..\\"};
        for (u32 id = 0; AcctCliTemplateNextFolder(m_kind, path.c_str(), id);)
            if (is(AcctCliTemplateGetFolderName(id) + std::u16string(u"\\"), path + name))
                match = {id, false};
        const u32 replaced = AcctCliTemplateFind(m_kind, (path + name).c_str());
        for (u32 id = 0; AcctCliTemplateNextTemplate(m_kind, path.c_str(), id);)
            if (id == replaced)
                match = {id, true};
        if (!match.isTemplate)
            CtlEditSetText(Child(NAME), u"");
        m_isTyping = true;
        Send(LIST, TEMPLATE_LIST_SELECT, &match);
        m_isTyping = false;
        m_hasTypedFolder = !Selected().isTemplate;
        Update();
    }
    bool UpdateOwn() override {
        const std::u16string name = CtlEditGetText(Child(NAME));
        Send(SUMMARY, SUMMARY_SHOW, &m_template);
        Send(SUMMARY, SUMMARY_SET_TITLE,
             !name.empty()          ? TextEncodePlain(name.c_str())
             : !m_agentName.empty() ? TemplatesGetOwnerTitle(m_kind, m_agentName.c_str())
                                    : TextEncodeId(TEMPLATE_TEXT_NONE));
        return IsCaptured() && !name.empty();
    }
    void Act() override {
        enum : u32 { TEXT_SAVED = 50529, TEXT_NOT_WRITTEN = 54103, TEXT_FAILED };
        const std::u16string name = Path() + CtlEditGetText(Child(NAME));
        const u32 result = TemplatesSave(name.c_str(), m_template);
        Report(result == TEMPLATE_OK ? TEXT_SAVED : result == TEMPLATE_FILE_FAILED ? TEXT_NOT_WRITTEN : TEXT_FAILED,
               Saved(name));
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
    std::u16string m_agentName;                     // coded
    AnyTemplate m_template;
    bool m_isTyping = false, m_hasTypedFolder = false;
};

// Create parameter: the old name.
constexpr u32 RENAME_NOTIFY_CHOSEN = 7;             // a: the new one
class RenameDialog : public CUiPage {
public:
    void OnCreate(FrameArg name) override {
        constexpr u32 textNewName = 63267, textTitle = 63268;
        FrameSetTitle(frame, TextEncodeIdArgs(textTitle, {{TextStr1, name.Ptr<char16_t>()}}));
        AddButton(CANCEL, UI_TEXT_CANCEL, SIZES);
        AddButton(RENAME, TEXT_RENAME, SIZES | FRAME_STYLE_DISABLED);
        AddText(LABEL, TextEncodeId(textNewName), SIZES);
        FrameSetFocus(AddEdit(NAME, TEMPLATE_PATH_SIZE, SIZES | CTL_EDIT_INPUT_METHODS));
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == NAME && notify.code == CTL_EDIT_NOTIFY_CHANGED)
            Enable(RENAME, !CtlEditGetText(Child(NAME)).empty());
        else if (notify.childId == NAME && notify.code == CTL_EDIT_NOTIFY_ENTER)
            Send(RENAME, CTL_BTN_CLICK);
        else if (notify.childId == RENAME && notify.code == CTL_BTN_NOTIFY_CLICK)
            Finish(RENAME_NOTIFY_CHOSEN, CtlEditGetText(Child(NAME)).c_str());
        else if (notify.childId == CANCEL && notify.code == CTL_BTN_NOTIFY_CLICK)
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
        AddButton(RENAME, TEXT_RENAME, FRAME_STYLE_SIZE_PARENT);
        Start(kind.U32(), 0, TEXT_DELETE, TEXT_CLOSE);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == RENAME && notify.code == CTL_BTN_NOTIFY_CLICK)
            FrameAddProc(FrameCreate(frame, FRAME_STYLE_WINDOW | FRAME_STYLE_MODAL, DIALOG, UiCtlInstance<RenameDialog>,
                                     AcctCliTemplateGetName(SelectedTemplate())),
                         UiCtlDlgProc, UI_DIALOG_CLOSABLE | UI_DIALOG_TITLE);
        else if (notify.childId == DIALOG && notify.code == RENAME_NOTIFY_CHOSEN && SelectedTemplate())
            Rename(Path() + notify.a.Ptr<char16_t>());
        else
            Browser::OnChildNotify(notify);
    }

private:
    enum : u32 { RENAME = FIRST_OWN, DIALOG };

    void Cancel() override { FrameNotifyParent(frame, MANAGE_PAGE_NOTIFY_CLOSE); }
    void OnDoubleClick() override {}
    bool UpdateOwn() override {
        Enable(RENAME, SelectedTemplate());
        return SelectedTemplate();
    }
    void Act() override {
        constexpr u32 textNotDeleted = 54100, textDeleted = 54102;
        const u32 id = SelectedTemplate();
        const std::u16string name = AcctCliTemplateGetName(id);
        Report(AcctCliTemplateDelete(id) == TEMPLATE_OK ? textDeleted : textNotDeleted, name);
    }
    void Rename(const std::u16string& newName) {
        constexpr u32 textRenamed = 63269, textNotRenamed = 63270;
        const u32 id = SelectedTemplate();
        const std::u16string name = AcctCliTemplateGetName(id);
        Report(AcctCliTemplateRename(id, newName.c_str()) == TEMPLATE_OK ? textRenamed : textNotRenamed, name,
               Saved(newName));
        Send(LIST, TEMPLATE_LIST_RELOAD);           // it may have made a folder
    }
    void Arrange(UiPlacer& placer) override {
        PlaceButtons(placer, Child(RENAME));
        PlaceList(placer);
        if (const HFrame dialog = placer.isMeasuring ? 0 : Child(DIALOG))
            placer.Place(dialog, MARGINS_CENTRE);
    }
};

}  // namespace

intptr_t TemplatesLoadProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<LoadWindow>(msg, a, b); }
intptr_t TemplatesSaveProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<SaveWindow>(msg, a, b); }

intptr_t TemplatesManageProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr u32 textEquipment = 54205, textSkills = 54206;
    if (msg.message == FRAME_MSG_CREATE) {
        const u32 first = a.Ref<FrameArg>().Ref<TemplateManageMsg>().kind;
        const HFrame tabs = FrameCreate(msg.frame, FRAME_STYLE_FILL, 0, UiPageTabProc);
        for (u32 kind : {TEMPLATE_SKILLS, TEMPLATE_EQUIPMENT})
            CtlPageAdd(tabs, TextEncodeId(kind == TEMPLATE_SKILLS ? textSkills : textEquipment), 0, kind,
                       UiCtlInstance<ManagePage>, kind);
        FrameSendMessage(tabs, CTL_PAGE_SELECT, first == TEMPLATE_EQUIPMENT ? TEMPLATE_EQUIPMENT : TEMPLATE_SKILLS);
        FrameSetDefSize(msg.frame, {460, 240});
    } else if (msg.message == FRAME_MSG_CHILD_NOTIFY) {
        const auto& notify = a.Ref<FrameNotify>();
        if (notify.code == CTL_PAGE_NOTIFY_PAGE && notify.a.Ref<CtlPageNotify>().code == MANAGE_PAGE_NOTIFY_CLOSE)
            FrameDestroy(msg.frame);
    }
    return FrameDefaultProc(msg, a, b);
}
