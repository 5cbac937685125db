/*
 * Offers a drop-down menu that opens the windows for loading, saving and managing templates and
 * for their codes. The owner sets the agent and the kind by message; this refills the menu, as
 * does the opening or closing of a template window. Filling picks the entries that fit the current
 * agent and kind and asks the windows which of them are open. A chosen entry becomes a message to
 * the windows, so the menu creates none itself.
 */
#include "Game/Client/MsCli.h"
#include "Ui/Controls/UiCtlDropMenu.h"
#include "Ui/Controls/UiMenuFace.h"
#include "Ui/Game/Template/Templates.h"
#include "Ui/UiCtlHelpers.h"

namespace {

constexpr UiMenuFace FACE = {{265577, {64, 32}, {24, 24}}, 0, 1, {265579, {128, 64}, {24, 24}}};

enum Command : u32 { LOAD = 1, SAVE, MANAGE, CODE };        // also the cells of their icons; cell 0 is for the button
// Describes one entry. The array of windows is indexed by the template kind.
struct MenuEntry {
    Command command;
    u32  text;
    bool needsKind, needsAgent;                     // else the entry is left out
    TemplateWindow windows[TEMPLATE_KINDS];
};
constexpr MenuEntry ENTRIES[] = {
    {LOAD, 54455, true, true, {TEMPLATE_WINDOW_LOAD_SKILLS, TEMPLATE_WINDOW_LOAD_EQUIPMENT}},
    {SAVE, 54457, true, true, {TEMPLATE_WINDOW_SAVE_SKILLS, TEMPLATE_WINDOW_SAVE_EQUIPMENT}},
    {MANAGE, 54456, false, false, {TEMPLATE_WINDOW_MANAGE, TEMPLATE_WINDOW_MANAGE}},
    {CODE, 59953, true, false, {TEMPLATE_WINDOW_CODE_SKILLS, TEMPLATE_WINDOW_CODE_EQUIPMENT}},
};

class StorageMenu : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&StorageMenu::SetAgent>(TEMPLATE_MENU_SET_AGENT), On<&StorageMenu::SetKind>(TEMPLATE_MENU_SET_KIND),
            On<&StorageMenu::Refill>(UI_MSG_TEMPLATE_WINDOW_CLOSE, UI_MSG_TEMPLATE_LOAD_OPEN,
                                     UI_MSG_TEMPLATE_SAVE_OPEN, UI_MSG_TEMPLATE_MANAGE_OPEN, UI_MSG_TEMPLATE_CODE_OPEN),
        };
    }

    void OnCreate(FrameArg) override {
        const UiDropMenuButton face = {UiMenuFaceProc<FACE>, {}};
        FrameCreate(frame, FRAME_STYLE_FILL | FRAME_STYLE_RESIZE_PARENT, 0, UiCtlDropMenuProc, &face);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { UiCtlMeasureChild(frame, 0, measure); }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == UI_MENU_NOTIFY_FILL)
            Fill();
        else if (notify.code == UI_MENU_NOTIFY_CHOSEN)
            Open(Command(notify.a.U32()));
    }

    void SetAgent(u32 agent) {
        m_agent = agent;
        Refill();
    }
    void SetKind(u32 kind) {
        m_kind = kind;
        Refill();
    }
    void Refill() { Send(0, UI_MENU_REFILL); }

private:
    // Entries are disabled if their window is already open. Loading is also disabled in combat instances.
    void Fill() {
        const bool hasKind = m_kind < TEMPLATE_KINDS;
        for (const MenuEntry& entry : ENTRIES) {
            // With a kind but no agent, for example, MANAGE and CODE remain.
            if ((entry.needsKind && !hasKind) || (entry.needsAgent && !m_agent))
                continue;
            // Without a valid kind, index 0 is used. Only MANAGE gets this far then, and its
            // window is the same for both kinds.
            TemplateWindowQuery query = {entry.windows[hasKind ? m_kind : 0]};
            // The windows answer in the query itself, so isOpen may only be read after this call.
            NotifyWindows(UI_MSG_TEMPLATE_WINDOW_QUERY, query);
            const UiDropMenuItem item = {
                .value = entry.command,
                .text = TextEncodeId(entry.text),
                .icon = UiMenuFaceProc<FACE, UI_MENU_BUTTON_PLAIN>,
                .iconParam = entry.command,
            };
            const bool isBlockedByCombat = entry.command == LOAD && MsCliGetInstanceType() == MS_COMBAT;
            Send(0, query.isOpen || isBlockedByCombat ? UI_MENU_ADD_DISABLED : UI_MENU_ADD, &item);
        }
    }
    void Open(Command command) const {
        switch (command) {
        case LOAD: return NotifyWindows(UI_MSG_TEMPLATE_LOAD_OPEN, {m_kind, m_agent});
        case SAVE: return NotifyWindows(UI_MSG_TEMPLATE_SAVE_OPEN, {m_kind, m_agent});
        case MANAGE: return NotifyWindows(UI_MSG_TEMPLATE_MANAGE_OPEN, {m_kind});
        // This message has the agent before the kind, unlike those for loading and saving.
        case CODE: return NotifyWindows(UI_MSG_TEMPLATE_CODE_OPEN, {m_agent, m_kind});
        }
    }

    // Until the owner sets these, the menu only offers the entry that needs neither.
    u32 m_agent = 0, m_kind = TEMPLATE_INVALID;
};

}  // namespace

intptr_t TemplatesStorageMenuProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<StorageMenu>(msg, a, b);
}
