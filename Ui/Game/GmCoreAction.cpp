/*
 * Decides what the player can do with an agent, offers it in a drop-down menu and carries out the
 * choice. GmCoreActionDefault picks one action from the agent's kind, state and allegiance, and
 * GmCoreActionList adds the others that apply. The menu stores only the agent's id and asks for
 * the list when it is filled; a choice then goes to GmCoreActionPerform or GmCoreActionCall. The
 * agent may disappear in between, so both check it again.
 */
#include "Ui/Game/GmCoreAction.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliLook.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliRequest.h"
#include "Game/Client/MsCli.h"
#include "Item/ItCli.h"
#include "Ui/Controls/UiCtlDropMenu.h"
#include "Ui/Game/GmCommand.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Game/GmWalk.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiCtlInstance.h"

namespace {

enum Announcement : u32 { ANNOUNCE_DEAD = 0, ANNOUNCE_FOLLOWING = 3, ANNOUNCE_TARGET = 10 };

bool IsDead(u32 agent) { return AgentViewGetStateFlags(agent) & AV_STATE_DEAD; }
// False for gadgets and items as well as for the dead. Such agents are walked to, not followed.
bool IsLiving(u32 agent) { return AgentViewGetKind(agent) == AV_KIND_CHARACTER && !IsDead(agent); }

intptr_t FillPart(HFrame frame, const FrameDrawPartMsg& part, GrColor color) {
    CtlFillRect(frame, part.rect, color, u32(part.layer));
    return 0;
}

// The button that opens the menu. All its parts are plain rectangles.
intptr_t ButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (UiCtlAnswerBase(msg, a, UiCtlDropMenuButtonProc))
        return 0;
    if (msg.message != FRAME_MSG_DRAW_PART)
        return FrameDefaultProc(msg, a, b);
    const auto& draw = a.Ref<const FrameDrawPartMsg>();
    switch (draw.part) {
    case UI_MENU_PART_OPEN: return FillPart(msg.frame, draw, 0xFF404040);
    case UI_MENU_PART_CLOSED: return FillPart(msg.frame, draw, 0xFF808080);
    case UI_MENU_PART_HIGHLIGHT: return FillPart(msg.frame, draw, 0x80FFFFFF);
    case UI_MENU_PART_ICON_OPEN: return FillPart(msg.frame, draw, 0x808080FF);
    case UI_MENU_PART_ICON_CLOSED: return FillPart(msg.frame, draw, 0x8080FF80);
    }
    // A part without a case above is left undrawn.
    return 0;
}

class CActionMenu : public CUiCtl {
public:
    static constexpr auto Messages() { return UiMessages{On<&CActionMenu::SetAgent>(GM_CORE_ACTION_SET_AGENT)}; }

    void OnCreate(FrameArg) override {
        const UiDropMenuButton button = {ButtonProc, {}};
        m_menu = FrameCreate(frame, FRAME_STYLE_FILL, 0, UiCtlDropMenuProc, &button);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { UiCtlMeasureChild(frame, 0, measure); }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == UI_MENU_NOTIFY_FILL)
            FillMenu();
        else if (notify.code == UI_MENU_NOTIFY_CHOSEN && notify.a.U32() == ENTRY_CALL)
            GmCoreActionCall(m_agent);
        else if (notify.code == UI_MENU_NOTIFY_CHOSEN)
            GmCoreActionPerform(GmCoreAction(notify.a.U32()), m_agent, false);
    }

    void SetAgent(u32 agent) {
        // The new agent is stored before the message is sent, so that FillMenu reads it when the
        // menu refills. Setting the same agent again, or 0, causes no refill.
        const u32 previousAgent = std::exchange(m_agent, agent);
        if (previousAgent != m_agent && m_agent)
            FrameSendMessage(m_menu, UI_MENU_REFILL);
    }

private:
    // Entry ids are GmCoreAction values, so this one has to differ from all of them.
    static constexpr u32 ENTRY_CALL = GM_ACTION_NONE + 1;

    void FillMenu() {
        constexpr u32 callText = 38888, nothingText = 38889;
        if (!AgentViewGetKind(m_agent) || MsCliIsObserving())
            return AddEntry(UI_MENU_ADD_DISABLED, GM_ACTION_NONE, nothingText);
        // The list is empty for the player's own character, or if that character is dead. The menu
        // then offers only the call.
        for (GmCoreAction action : GmCoreActionList(m_agent))
            AddEntry(UI_MENU_ADD, action, GetActionText(action));
        AddEntry(UI_MENU_ADD, ENTRY_CALL, callText);
    }

    void AddEntry(u32 message, u32 entry, u32 text) const {
        const UiDropMenuItem item = {entry, TextEncodeId(text)};
        FrameSendMessage(m_menu, message, &item);
    }

    u32 GetActionText(GmCoreAction action) const {
        switch (action) {
        case GM_ACTION_ATTACK: return 38887;
        // The same test as in GmCoreActionPerform, so the text matches what will happen.
        case GM_ACTION_MOVE_TO: return IsLiving(m_agent) ? 38890 : 38891;       // follow it, or walk there
        case GM_ACTION_TALK: return 38892;
        case GM_ACTION_PICK_UP: return 38893;
        case GM_ACTION_TRADE: return 38894;
        case GM_ACTION_USE: return 38895;
        case GM_ACTION_NONE: break;
        }
        return TextIdNone;
    }

    HFrame m_menu = 0;
    u32 m_agent = 0;
};

}  // namespace

bool GmCoreActionCanAttack() {
    // The character needs a weapon. Of the items for this hand, only weapons can be customised, so that flag identifies
    // them. A carried bundle replaces the weapon.
    const u32 weapon = ItCliGetEquippedItem(ItCliGetInventoryAgent(), EQUIP_MAIN_HAND);
    // Both conditions are needed: with a bundle in hand, the weapon is still looked up in its slot
    // but can't be used.
    return ItCliGetItemInfo(weapon).flags & ITEM_CUSTOMIZABLE && !CharCliGetAgentBundle(CharCliGetOwnAgentId());
}

// Returns what a click on the agent does, or GM_ACTION_NONE.
GmCoreAction GmCoreActionDefault(u32 agent) {
    switch (AgentViewGetKind(agent)) {
    case AV_KIND_CHARACTER: break;
    case AV_KIND_GADGET: return GM_ACTION_USE;
    case AV_KIND_ITEM: return GM_ACTION_PICK_UP;
    default: return GM_ACTION_NONE;
    }
    // Comes before the allegiance, so a dead enemy is approached and not attacked.
    if (IsDead(agent))
        return GM_ACTION_MOVE_TO;
    switch (AgentViewGetAllegiance(agent)) {
    case CHAR_RELATION_ANIMAL:
    // An unarmed player walks to the enemy instead, and GmCoreActionList then has no attack to
    // offer.
    case CHAR_RELATION_ENEMY: return GmCoreActionCanAttack() ? GM_ACTION_ATTACK : GM_ACTION_MOVE_TO;
    case CHAR_RELATION_RESIDENT: return GM_ACTION_TALK;
    case CHAR_RELATION_ALLY:
    case CHAR_RELATION_FRIEND:
    case CHAR_RELATION_MINION:
        // NPCs of these allegiances are talked to only in an outpost. Elsewhere, they are followed
        // like players.
        return MsCliGetInstanceType() == MS_OUTPOST && AgentViewIsNpcFlag(agent) ? GM_ACTION_TALK : GM_ACTION_MOVE_TO;
    default: return GM_ACTION_NONE;
    }
}

std::vector<GmCoreAction> GmCoreActionList(u32 agent) {
    const u32 ownAgent = CharCliGetOwnAgentId();
    if (!AgentViewGetKind(agent) || MsCliIsObserving() || agent == ownAgent || IsDead(ownAgent))
        return {};
    // Moving is possible for each agent that gets this far. The default action goes in front of
    // it, unless it is the same or none. An armed player gets attack, move for an enemy; an item
    // gives pick up, move; a friendly player gives move, trade.
    std::vector<GmCoreAction> actions = {GM_ACTION_MOVE_TO};
    const GmCoreAction defaultAction = GmCoreActionDefault(agent);
    if (defaultAction != GM_ACTION_MOVE_TO && defaultAction != GM_ACTION_NONE)
        actions.insert(actions.begin(), defaultAction);
    // A player number of 0 rules out trading, as does an enemy allegiance.
    if (AgentViewGetPlayerNumber(agent) && AgentViewGetAllegiance(agent) != CHAR_RELATION_ENEMY)
        actions.push_back(GM_ACTION_TRADE);
    return actions;
}

// Sends the request for the action.
void GmCoreActionPerform(GmCoreAction action, u32 agent, bool neverCalls) {
    // The agent may have vanished since the menu was filled or the action was chosen.
    if (!AgentViewGetKind(agent) || !AgExists(agent))
        return;
    // Holding the key also announces the target to others, unless the caller forbids it.
    const bool callsTarget = !neverCalls && GmCommandIsHeld(GM_KEY_SHOW_TARGETS);
    switch (action) {
    case GM_ACTION_ATTACK:
        CharCliSendAgentAction(agent, callsTarget);
        // A target that was selected automatically becomes the player's own selection.
        if (agent == AgentViewGetSecondaryTarget())
            AgentViewSelect(agent);
        return;
    case GM_ACTION_MOVE_TO:
        if (IsLiving(agent))
            CharCliSendAgentFollow(agent);
        else
            GmWalkTo(AgGetPosition(agent));
        // Neither following nor walking takes the call flag that the other requests carry, so the
        // announcement is sent separately.
        if (callsTarget)
            CharCliSendRequest40(ANNOUNCE_FOLLOWING, agent);
        return;
    case GM_ACTION_TALK: return CharCliSendAgentAction2(agent, callsTarget);
    case GM_ACTION_PICK_UP: {
        // Sent even if the bags are full. The check for space below affects only the selection.
        CharCliSendAgentAction3(agent, callsTarget);
        // If the bags are full, the item stays there. Let the next key press choose another item, but no enemy.
        const bool isOtherItemNear = AgentViewItemGetList(AgentViewGetSecondaryTarget()) != 0;
        const bool staysThere = !ItCliHasSpaceFor(AgentViewItemGetList(agent));
        // The selection is cleared only if it is this item and the secondary target is an item
        // too. With no other item near, or with space in the bags, it stays.
        if (agent == AgentViewGetSelection() && staysThere && isOtherItemNear)
            AgentViewSelect(0);
        return;
    }
    // Sends no request itself: the windows are notified and take over. A held call key has no
    // effect here.
    case GM_ACTION_TRADE: return NotifyWindows(UI_MSG_TRADE_REQUESTED, agent);
    case GM_ACTION_USE: return CharCliSendAgentAction5(agent, callsTarget);
    case GM_ACTION_NONE: return;
    }
}

void GmCoreActionCall(u32 agent) {
    // Announces a dead agent differently from other targets. An agent that no longer has a kind is
    // not announced.
    if (AgentViewGetKind(agent))
        CharCliSendRequest40(IsDead(agent) ? ANNOUNCE_DEAD : ANNOUNCE_TARGET, agent);
}

intptr_t GmCoreActionProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CActionMenu>(msg, a, b); }
