/*
 * Browses the stored templates of one kind, one folder at a time, as rows that the user can select
 * or open. Creating or reloading the list makes the client read its templates again, and the
 * messages about that lead to Refill, which rebuilds the rows and finds the old selection again.
 * Sorting and finding the selection both read a row's record through its frame's user data. Rows
 * are addressed by child ids that combine an item's id with its type. While m_isRefilling is set,
 * notifications from the inner list don't reach the parent.
 */
#include "Ui/Game/Template/TemplatesList.h"
#include "Base/Platform/OsPath.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlList.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Frame/FrTip.h"
#include "Game/Client/AcctCli.h"
#include "Game/Client/ChCliEvent.h"
#include "Ui/Controls/UiRowList.h"
#include "Ui/Game/Template/TemplatesHelpers.h"
#include "Ui/Game/Template/TemplatesSummary.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiPage.h"
#include "Ui/UiSheet.h"
#include "Ui/UiSkin.h"

namespace {

// Folders get even child ids and templates odd ones, so equal ids don't collide: folder 5 is 10
// and template 5 is 11. The parent folder is 0 and the empty selection is 1. The top bit of an id
// is lost, so ids have to stay below 0x80000000.
u32 ToChildId(const TemplateListItem& item) { return item.id * 2 + item.isTemplate; }
TemplateListItem ToItem(u32 childId) { return {childId / 2, bool(childId % 2)}; }

// What a row shows and is sorted by. The agent is only filled in for templates, whose tooltip
// needs it.
struct EntryRecord {
    // The sorting, the icon cells and the test for a tooltip all depend on the order of these
    // values.
    enum Rank { UP, FOLDER, USABLE, UNUSABLE } rank;        // in the order of the list
    std::u16string name;
    u32 agent = 0;
};

class Entry : public CUiPage {
public:
    static constexpr UiBase BASE = {UiCtlRowProc};
    static constexpr auto Messages() {
        return UiMessages{
            On<&Entry::SetSelected<false>>(CTL_ITEM_DESELECTED), On<&Entry::SetSelected<true>>(CTL_ITEM_SELECTED),
        };
    }

    void OnCreate(FrameArg record) override {
        // The row keeps a copy, because the list passes a record that only lives for one step of
        // its loop, while the user data set below is read later.
        m_record = record.Ref<EntryRecord>();
        FrameSetUserData(frame, &m_record);
        CtlTextSetLiteral(UiIgnoreMouse(AddLine(NAME, nullptr)), m_record.name.c_str());
        // Comes after the record and the text child are set up, since it reads the rank and
        // colours that child.
        SetSelected<false>();
        const TemplateTip tip = {ToItem(FrameGetChildId(frame)).id, m_record.agent};
        // Leaves out folders and the parent link, which have no template to describe.
        if (m_record.rank > EntryRecord::FOLDER)
            FrameSetTooltip(frame, 0, TemplatesTipProc, &tip, sizeof tip);
    }
    void OnGetInsets(FrameRect& insets) override { insets = {2, 1, 2, 1}; }
    void OnLayout(const FramePlacedMsg& placed) override {
        FrameSetTooltipPlacement(frame, FRAME_TIP_BOTTOM | FRAME_TIP_LEFT, FRAME_TIP_TOP | FRAME_TIP_LEFT,
                                 {std::min(placed.width, 250.f), 0});
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr UiSheet icons = {283991, {64, 16}, {16, 16}};
        // UP has cell 1 and FOLDER cell 0. Both template ranks share cell 2, so an unusable
        // template differs only in the colour of its name.
        constexpr u32 cells[] = {1, 0, 2, 2};       // by rank
        // Centres the icon: in a row of height 20 it reaches from 2 to 18. It ends at x = 17,
        // before the name, which is indented by 20.
        const f32 middle = content.height / 2;
        if (UiIsBuilding(content, 0))
            icons.Draw(frame, {1, middle - 8, 17, middle + 8}, cells[m_record.rank], 0);
    }
    template <bool IsSelected>
    void SetSelected() {
        GrColor color = IsSelected ? UI_COLOR_SELECTED : UI_COLOR_TEXT;
        // An unusable template has its own colour in both states, so selecting it doesn't hide
        // that it can't be used.
        if (m_record.rank == EntryRecord::UNUSABLE)
            color = IsSelected ? 0xFFB4B4B4 : UI_COLOR_GREY;
        CtlTextSetColor(Child(NAME), color);
    }

private:
    enum : u32 { NAME = UI_ROW_TEXT + 1 };          // not UI_ROW_TEXT, because the entry sets its colours

    void Arrange(UiPlacer& placer) override {
        constexpr f32 indent = 20;
        placer.AddGap(MARGINS_LEFT, indent);
        placer.Place(Child(NAME), UiPlacer::ROW, {MARGINS_HEIGHT_MIN, 0, indent});
    }

    EntryRecord m_record = {};
};

// Returns true if a belongs after b. The rank decides first, so a folder named z comes before a
// template named a; the names only matter within a rank.
bool TemplatesListCompare(HFrame a, HFrame b) {
    const auto &entry1 = FrameGetUserData(a).Ref<EntryRecord>(), &entry2 = FrameGetUserData(b).Ref<EntryRecord>();
    return entry1.rank != entry2.rank ? entry1.rank > entry2.rank
                                      : CtlTextSelectableCompareNumeric(entry1.name.c_str(), entry2.name.c_str()) > 0;
}

class List : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&List::GetPath>(TEMPLATE_LIST_GET_PATH), On<&List::GetSelected>(TEMPLATE_LIST_GET_SELECTED),
            On<&List::OpenFolder>(TEMPLATE_LIST_OPEN_FOLDER), On<&List::Reload>(TEMPLATE_LIST_RELOAD),
            On<&List::Select>(TEMPLATE_LIST_SELECT), On<&List::SetAgent>(TEMPLATE_LIST_SET_AGENT),
            On<&List::OnRemoved>(UI_MSG_TEMPLATE_REMOVED),
            On<&List::Refill>(UI_MSG_TEMPLATE_ADDED, UI_MSG_TEMPLATE_CHANGED, UI_MSG_TEMPLATE_KIND_LOADED,
                              UI_MSG_PROFESSIONS_CHANGED),
        };
    }

    void OnCreate(FrameArg kind) override {
        constexpr u32 pathFont = 3;
        m_kind = kind.U32();
        AddList(ENTRIES, CtlFrameListSelectProc);
        CtlFrameListSetSortFunc(Child(ENTRIES), TemplatesListCompare);
        FrameSetFont(AddText(PATH, nullptr), pathFont);
        RegisterMessages({UI_MSG_TEMPLATE_KIND_LOADED}); // sent while Reload is running
        Reload();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        // Refill clears and selects rows itself, and the parent shouldn't take that for a choice
        // of the user.
        if (notify.childId != ENTRIES || m_isRefilling)
            return;
        if (notify.code == CTL_FRAME_LIST_NOTIFY_SELECTED) {
            FrameNotifyParent(frame, TEMPLATE_LIST_NOTIFY_SELECTED);
        } else if (notify.code == CTL_FRAME_LIST_NOTIFY_DESELECTED) {
            FrameNotifyParent(frame, TEMPLATE_LIST_NOTIFY_DESELECTED);
        } else if (notify.code == CTL_FRAME_LIST_NOTIFY_ITEM) {
            // Entries only send a notification when they are double-clicked.
            if (GetSelection().isTemplate)
                FrameNotifyParent(frame, TEMPLATE_LIST_NOTIFY_DOUBLE_CLICK);
            else
                OpenFolder();
        }
    }

    void GetPath(FrameArg, std::u16string& path) { path = m_path; }
    void GetSelected(FrameArg, TemplateListItem& item) { item = GetSelection(); }
    // The rank and the tooltip of a template depend on the agent, so the rows are built again.
    void SetAgent(u32 agent) {
        m_agent = agent;
        Refill();
    }
    void OnRemoved(u32 id) {
        // The default of isTemplate makes this the child id of a template. During a reload the
        // rows stay until Refill, which needs the name of the selected one.
        if (AcctCliTemplateIsListed(m_kind))        // false while the templates are only read again
            Send(ENTRIES, CTL_FRAME_LIST_REMOVE, ToChildId({id}));
    }

private:
    enum : u32 { ENTRIES, PATH };

    void Arrange(UiPlacer& placer) override {
        placer.AddGap(MARGINS_TOP, FontHeight() / 2);
        placer.Place(Child(PATH), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, FontHeight() / 2);
        placer.Place(Child(ENTRIES), MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT);
    }

    // Without a selection, this is the default item: id 0 with isTemplate set. The parent folder
    // also has id 0, but with isTemplate false.
    TemplateListItem GetSelection() const {
        u32 id;
        return CtlFrameListGetSelection(Child(ENTRIES), &id) ? ToItem(id) : TemplateListItem{};
    }
    // An item without a row clears the selection, so passing the default item deselects.
    void Select(const TemplateListItem& item) {
        if (CtlFrameListGetItem(Child(ENTRIES), ToChildId(item)))
            CtlFrameListSelectItem(Child(ENTRIES), ToChildId(item));
        else
            CtlFrameListClearSelection(Child(ENTRIES));
    }
    // Returns the path without its last folder: `\a\` for `\a\b\`.
    static std::u16string GetParentPath(const std::u16string& path) {
        const size_t lastBackslash = path.size() - 1;
        return path.substr(0, path.rfind(u'\\', lastBackslash - 1) + 1);
    }
    // Opens the selected folder, or the parent folder.
    void OpenFolder() {
        const TemplateListItem folder = GetSelection();
        // Also returns if nothing is selected, because isTemplate is set then too.
        if (folder.isTemplate)
            return;
        // A folder's name is its whole path without the last backslash, such as \a\b, so it
        // replaces m_path instead of being appended.
        if (folder.id)
            m_path = AcctCliTemplateGetFolderName(folder.id) + std::u16string(u"\\");
        else
            m_path = GetParentPath(m_path);
        m_isRefilling = true;                       // the parent shouldn't be notified that nothing is selected
        // With the selection gone, Refill doesn't look for the old entry in the new folder. Refill
        // also resets m_isRefilling.
        CtlFrameListClearSelection(Child(ENTRIES));
        Refill();
        FrameNotifyParent(frame, TEMPLATE_LIST_NOTIFY_FOLDER_OPENED);
    }
    void Reload() {
        AcctCliTemplateForget(m_kind);
        AcctCliTemplateList(m_kind);
    }

    std::u16string GetSelectedName() const {
        const HFrame row = CtlFrameListGetItem(Child(ENTRIES), ToChildId(GetSelection()));
        return row ? FrameGetUserData(row).Ref<EntryRecord>().name : u"";
    }
    // Updates the entries and keeps the selected one. A template gets a new id when it is read again, so it is also
    // recognised by its name. The parent is only notified if the selection has another id now, or no longer exists.
    void Refill() {
        // The selection and its name are read first, because clearing the list removes the row
        // that they come from.
        const TemplateListItem selected = GetSelection();
        const std::u16string selectedName = GetSelectedName();
        TemplateListItem newSelection;
        m_isRefilling = true;
        Send(ENTRIES, CTL_FRAME_LIST_CLEAR);
        // The order of the entries doesn't matter, since the inner list sorts its rows with
        // TemplatesListCompare.
        for (const auto& [item, record] : GetEntries()) {
            CtlFrameListAddItem(Child(ENTRIES), 0, ToChildId(item), UiCtlInstance<Entry>, &record);
            const bool isSame = item.id == selected.id || record.name == selectedName;
            // The type has to match as well, or a folder could replace a selected template of the
            // same name.
            if (isSame && item.isTemplate == selected.isTemplate)
                newSelection = item;
        }
        Select(newSelection);
        m_isRefilling = false;
        ShowPath();
        // If template 5 was read again as 9, its child id went from 11 to 19, and the parent must
        // drop the old id. If nothing was selected before or after, both are 1.
        if (ToChildId(newSelection) != ToChildId(selected))
            FrameNotifyParent(frame, TEMPLATE_LIST_NOTIFY_DESELECTED);
    }
    struct ListedEntry {
        TemplateListItem item;
        EntryRecord record;
    };
    // Returns what is in the current folder: the link to the parent folder, the folders and the templates.
    std::vector<ListedEntry> GetEntries() const {
        std::vector<ListedEntry> entries;
        const bool hasParent = m_path.size() > 1;
        if (hasParent)
            entries.push_back({{.id = 0, .isTemplate = false}, {.rank = EntryRecord::UP, .name = u".."}});
        // The id is both the position of the search and its result; 0 starts it.
        for (u32 id = 0; AcctCliTemplateNextFolder(m_kind, m_path.c_str(), id);) {
            const std::u16string path = AcctCliTemplateGetFolderName(id);
            const std::u16string name = path.substr(path.rfind(u'\\') + 1);
            entries.push_back({{.id = id, .isTemplate = false}, {.rank = EntryRecord::FOLDER, .name = name}});
        }
        for (u32 id = 0; AcctCliTemplateNextTemplate(m_kind, m_path.c_str(), id);) {
            const auto rank = IsUsable(id) ? EntryRecord::USABLE : EntryRecord::UNUSABLE;
            const std::u16string name = AcctCliTemplateGetName(id);
            entries.push_back({{.id = id, .isTemplate = true}, {.rank = rank, .name = name, .agent = m_agent}});
        }
        return entries;
    }
    void ShowPath() const {
        char16_t root[TEMPLATE_PATH_SIZE];
        AcctCliTemplateGetFolderPath(m_kind, root);
        // m_path begins with a backslash, so none is added between the parts.
        CtlTextSetLiteral(Child(PATH), OsPathForDisplay((root + m_path).c_str()).c_str());
    }
    // Without an agent, all templates count as usable. With one, a template that can't be loaded
    // is listed as unusable instead of being left out.
    bool IsUsable(u32 id) const {
        AnyTemplate stored;
        return !m_agent || (TemplatesLoad(id, stored) == TEMPLATE_OK && TemplatesCheck(m_agent, stored).isUsable);
    }

    u32 m_kind = TEMPLATE_SKILLS, m_agent = 0;
    // Begins and ends with a backslash; GetParentPath and GetEntries rely on it.
    std::u16string m_path = u"\\";
    bool m_isRefilling = false;
};

}  // namespace

intptr_t TemplatesListProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<List>(msg, a, b); }
