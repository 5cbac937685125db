/*
 * Shows what a character wears, in slots around a doll, and provides a dialog with a check box for
 * each weapon set. The equipment window starts with agent 0. SetAgent switches it to a character:
 * it stores the agent, changes the background, shows or hides what belongs to the player alone,
 * and passes the agent on to the doll and the templates menu. Messages about equipment and guilds
 * run the same refresh methods, which read the whole state again. A drop on a slot is sent out as
 * a request, so the slots change when the item messages arrive.
 */
#include "Ui/Game/Item/InvEquipment.h"

#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlDef.h"
#include "Engine/Controls/CtlImg.h"
#include "Game/Client/AcctTemplate.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/MsCli.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Agent/GmAgentDoll.h"
#include "Ui/Game/Item/GmGold.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/Game/Item/Inv.h"
#include "Ui/Game/Item/InvSlot.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/Game/Template/Templates.h"
#include "Ui/UiMesh.h"
#include "Ui/UiSkin.h"

namespace {

// Indexed by the equipment slot, so the entries must stay in the order of the EQUIP_ numbers. The
// image is shown while the slot is empty.
constexpr struct { const char16_t* name; u32 image; } SLOTS[EQUIP_NONE] = {
    {u"PrimaryHand", INV_IMAGE_MAIN_HAND},   {u"SecondaryHand", INV_IMAGE_OFF_HAND},
    {u"ChestArmor", INV_IMAGE_CHEST},        {u"LegArmor", INV_IMAGE_LEGS},
    {u"Helm", INV_IMAGE_HEAD},               {u"Boots", INV_IMAGE_BOOTS},
    {u"Gloves", INV_IMAGE_GLOVES},           {u"Costume1", INV_IMAGE_COSTUME},
    {u"Costume2", INV_IMAGE_COSTUME_HEAD},
};

class CEquipment : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CEquipment::SetAgent>(INV_EQUIPMENT_SET_AGENT),
            On<&CEquipment::ReportAgent>(UI_MSG_QUERY_EQUIPMENT_AGENT),
            On<&CEquipment::RefreshSlots>(UI_MSG_ITEM_EQUIPPED, UI_MSG_ITEM_UNEQUIPPED),
            On<&CEquipment::RefreshCape>(UI_MSG_GUILD_JOINED, UI_MSG_GUILD_LEFT, UI_MSG_GUILD_RECORD_ADDED,
                                         UI_MSG_GUILD_RECORD_CHANGED, UI_MSG_GUILD_REFRESH, UI_MSG_GUILD_LEVEL_CHANGED),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr u32 textWeaponSets = 1160, textPvpItems = 50515;
        // Read once, at creation: it decides whether the button for PvP items exists and whether
        // the templates menu is visible.
        const bool isPvpCharacter = CharCliIsOwnFlag800();
        UiIgnoreMouse(frame);
        Add(CHILD_BACKGROUND, AT_THE_BACK, CtlImgProc, u"Background");
        Add(CHILD_DOLL, ABOVE_BACKGROUND, GmAgentDollProc, u"Doll");
        AddSlots();
        AddVisibilityMenus();
        AddTemplatesMenu(isPvpCharacter);
        if (isPvpCharacter && MsCliGetInstanceType() == MS_OUTPOST)
            AddSlimButton(CHILD_PVP_ITEMS, textPvpItems, u"PvpItem");
        AddSlimButton(CHILD_WEAPON_SETS, textWeaponSets, u"ConfigEquipSets");
        const HFrame gold = Add(CHILD_GOLD, ABOVE_BUTTONS, GmGoldProc, u"Gold", GOLD_CARRIED | GOLD_LEFT);
        FrameAddProc(gold, UiWindowFrameProc);
        FrameApplyForm(frame, u"Inventory-Equipment");
        // SetAgent returns early for the agent that is already set, and that is 0 at first, so the
        // empty state has to be filled in here.
        RefreshSlots();
        RefreshCape();
    }

    void OnChildNotify(const FrameNotify& notify) override {
        // The cape uses InvSlotProc as well, but its id is outside this range, so nothing dropped
        // on it becomes an equip request.
        const bool isSlot = notify.childId >= CHILD_SLOTS && notify.childId < CHILD_SLOTS + u32(EQUIP_NONE);
        if (isSlot && notify.code == INV_SLOT_NOTIFY_EQUIP)
            RequestEquip(notify.childId - CHILD_SLOTS, notify.a.U32());
        else if (notify.Is(CHILD_WEAPON_SETS, CTL_BTN_NOTIFY_CLICK))
            FrameNotifyParent(frame, INV_EQUIPMENT_NOTIFY_WEAPON_SETS);
        else if (notify.Is(CHILD_PVP_ITEMS, CTL_BTN_NOTIFY_CLICK))
            FrameNotifyParent(frame, INV_EQUIPMENT_NOTIFY_PVP_ITEMS);
    }

    // Shows the equipment of another character.
    void SetAgent(u32 agent) {
        if (m_agent == agent)
            return;
        // Must be stored before the rest, because ShowsPlayer and both refresh methods read it.
        m_agent = agent;
        const UiMaterial background =
            UiMaterialFromFile(ShowsPlayer() ? ITEM_FILE_EQUIPMENT_OWN : ITEM_FILE_EQUIPMENT_HERO);
        const CtlImage image = {background.get()};
        Send(CHILD_BACKGROUND, CTL_IMG_SET, &image);
        for (u32 id : PLAYER_ONLY_CHILDREN)
            FrameShow(Child(id), ShowsPlayer());
        RefreshSlots();
        RefreshCape();
        Send(CHILD_DOLL, GM_AGENT_DOLL_SET_AGENT, m_agent);
        Send(CHILD_TEMPLATES, TEMPLATE_MENU_SET_AGENT, m_agent);
    }
    // Handles the query for the character whose equipment is open.
    void ReportAgent(u32& agent) {
        // If no character is set or the window is hidden, the caller's value stays as it was.
        if (m_agent && FrameIsVisible(frame))
            agent = m_agent;
    }
    // Shows what the character wears. Items that the player has hidden are grey.
    void RefreshSlots() {
        for (u32 slot = 0; slot < EQUIP_NONE; ++slot) {
            bool isVisible;
            const u32 item = ItCliGetEquippedItem(GmItemGetAgentItems(m_agent), slot, &isVisible);
            // The item is tested first, so isVisible isn't read for an empty slot.
            const bool isHidden = item && !isVisible;
            Send(CHILD_SLOTS + slot, INV_SLOT_SET_ITEM, item);
            // The flags are worked out again each time, since they depend on the item and on whose
            // equipment is shown.
            Send(CHILD_SLOTS + slot, INV_SLOT_SET_FLAGS, GetSlotFlags(slot, isHidden));
            Send(CHILD_SLOTS + slot, INV_SLOT_SET_IMAGE, item ? INV_IMAGE_WORN : SLOTS[slot].image);
        }
    }
    u32 GetSlotFlags(u32 slot, bool isHidden) const {
        u32 flags = 0;
        if (isHidden)
            flags |= INV_SLOT_GREY;
        // The mask has one bit for each slot: slot 3 gives 8. Weapon slots are tested first, so a
        // hero's weapons can still be changed, and no slot gets both the left tip and the fixed
        // flag.
        if (GmItemHasWeaponSlot(1u << slot))
            flags |= INV_SLOT_TIP_LEFT;
        else if (!ShowsPlayer())
            flags |= INV_SLOT_FIXED;                // a hero's armour can't be changed
        return flags;
    }
    // This is about the player's own guild, whoever is shown. For a hero, SetAgent has hidden the
    // cape, but its image and tip are kept up to date.
    void RefreshCape() {
        constexpr u32 levelForCape = 20, textWearsCape = 804, textNoCape = 805;
        const u32 guild = GuCliGetOwnGuildIndex();
        // Guild index 0 means no guild, and then the level isn't asked for. Level 19 gives no
        // cape, level 20 does.
        const bool hasCape = guild && GuCliGetGuildFeatureLevel(guild) >= levelForCape;
        Send(CHILD_CAPE, INV_SLOT_SET_IMAGE, hasCape ? INV_IMAGE_CAPE : INV_IMAGE_NO_CAPE);
        UiTipSetText(Child(CHILD_CAPE), TextEncodeId(hasCape ? textWearsCape : textNoCape));
        ItemTipAtLeft(Child(CHILD_CAPE));
        FrameShow(Child(CHILD_VISIBILITY), hasCape && ShowsPlayer());
    }

private:
    enum : u32 {
        // A slot's id is CHILD_SLOTS plus its number. CHILD_SLOTS is 3 and the gold is fixed at
        // 13, so there is room for ten slots; more would collide with the gold.
        CHILD_BACKGROUND, CHILD_WEAPON_SETS, CHILD_DOLL, CHILD_SLOTS, CHILD_GOLD = 13, CHILD_PVP_ITEMS, CHILD_CAPE,
        // The four ids from CHILD_VISIBILITY on must follow the order of InvVisiblePiece, because
        // AddVisibilityMenus adds the piece to the first.
        CHILD_TEMPLATES, CHILD_VISIBILITY, CHILD_SHOW_HELM, CHILD_SHOW_COSTUME, CHILD_SHOW_COSTUME_HEAD,
    };
    // The cape's menu, CHILD_VISIBILITY, isn't listed because it also depends on the guild.
    // RefreshCape shows or hides it, so SetAgent has to call that as well.
    static constexpr u32 PLAYER_ONLY_CHILDREN[] = {
        CHILD_WEAPON_SETS,
        CHILD_GOLD,
        CHILD_CAPE,
        CHILD_SLOTS + u32(EQUIP_COSTUME),
        CHILD_SLOTS + u32(EQUIP_COSTUME_HEAD),
        CHILD_SHOW_HELM,
        CHILD_SHOW_COSTUME,
        CHILD_SHOW_COSTUME_HEAD,
    };

    bool ShowsPlayer() const { return m_agent == CharCliGetOwnAgentId(); }

    // From the back to the front.
    enum Priority : s32 {
        // The values count up from 0 and serve as frame priorities, so a new layer belongs at its
        // place in this order and not at the end.
        AT_THE_BACK, ABOVE_BACKGROUND, ABOVE_DOLL, ABOVE_SLOTS, ABOVE_MENUS, ABOVE_BUTTONS,
    };
    HFrame Add(u32 id, Priority priority, FrameProc procedure, const char16_t* name, u32 style = 0,
               FrameArg param = {}) {
        HFrame child = FrameCreate(frame, style, id, procedure, param, name);
        FrameSetPriority(child, priority);
        return child;
    }
    void AddSlimButton(u32 id, u32 text, const char16_t* name) {
        const HFrame button = Add(id, ABOVE_MENUS, UiCtlBtnProc, name, CTL_BTN_BACKGROUND, TextEncodeId(text));
        FrameSetProcFlags(button, UiCtlBtnProc, UI_BUTTON_SLIM, 0);
    }
    void AddSlots() {
        for (u32 slot = 0; slot < EQUIP_NONE; ++slot) {
            const HFrame child = Add(CHILD_SLOTS + slot, ABOVE_DOLL, InvSlotProc, SLOTS[slot].name);
            // Each slot gets a mask with just its own bit: slot 2, the chest, gets 4.
            FrameSendMessage(child, INV_SLOT_SET_EQUIP_MASK, 1u << slot);
        }
        // The cape is no item: this slot gets neither a mask nor an item, and RefreshCape sets its
        // image and tip.
        Add(CHILD_CAPE, ABOVE_DOLL, InvSlotProc, u"Cape");
    }
    // Adds a menu for each InvVisiblePiece.
    void AddVisibilityMenus() {
        // In the order of InvVisiblePiece. The index is both the create parameter and the offset
        // of the child id.
        constexpr const char16_t* names[] = {u"VisCape", u"VisHelm", u"VisCostume1", u"VisCostume2"};
        for (u32 piece = 0; piece < std::size(names); ++piece)
            Add(CHILD_VISIBILITY + piece, ABOVE_SLOTS, InvVisibilityStatusProc, names[piece], 0, piece);
    }
    // Only PvP characters can load and save equipment.
    void AddTemplatesMenu(bool isPvpCharacter) {
        constexpr u32 textTemplates = 54245;
        // For other characters the menu is hidden rather than left out, so SetAgent can send it
        // the agent in either case.
        const u32 style = isPvpCharacter ? 0 : u32(FRAME_STYLE_HIDDEN);
        const HFrame menu = Add(CHILD_TEMPLATES, ABOVE_SLOTS, TemplatesStorageMenuProc, u"SaveLoad", style);
        FrameSendMessage(menu, TEMPLATE_MENU_SET_KIND, TEMPLATE_EQUIPMENT);
        UiTipSetText(menu, TextEncodeId(textTemplates));
        ItemTipAtLeft(menu);
    }

    // Called when the player has dropped an item on a slot.
    void RequestEquip(u32 slot, u32 item) const {
        // A worn item that is dropped back on its own slot needs no request.
        const bool isAlreadyWorn = item == ItCliGetEquippedItem(GmItemGetAgentItems(m_agent), slot);
        if (isAlreadyWorn)
            return;
        // The slot was needed just for the test above. The request names the item and the
        // character, but not the slot.
        const EquipRequest request = {item, m_agent};
        NotifyWindows(UI_MSG_EQUIP_REQUESTED, request);
    }

    // 0 until the first SetAgent. While it is 0, ReportAgent gives no answer.
    u32 m_agent = 0;
};

// The child id of a check box is the number of its weapon set, from 1 on.
class CEquipSet : public CUiPage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    void OnCreate(FrameArg) override {
        constexpr u32 textTitle = 1161, textExplanation = 1162, textLabel = 1163;
        constexpr const char16_t* names[WEAPON_SETS] = {u"CheckF1", u"CheckF2", u"CheckF3", u"CheckF4"};
        FrameSetTitle(frame, TextEncodeId(textTitle));
        AddText(0, TextEncodeId(textExplanation), 0, u"Text");
        // Starts at 1 because id 0 is the explanation. The names count from 0, hence set - 1.
        for (u32 set = 1; set <= WEAPON_SETS; ++set) {
            FrameCreate(frame, CTL_BTN_CHECK, set, UiCtlBtnProc, TextEncodeIdArgs(textLabel, {{TextNum1, set}}),
                        names[set - 1]);
            Send(set, CTL_BTN_SET_CHECKED, PrGetFlag(GetPreference(set)));
        }
        FrameApplyForm(frame, u"Inventory-EquipSet");
    }
    // Each click is stored at once, so there is nothing to confirm or to lose when the dialog
    // closes.
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == CTL_BTN_NOTIFY_CHECKED || notify.code == CTL_BTN_NOTIFY_UNCHECKED)
            PrSetFlag(GetPreference(notify.childId), notify.code == CTL_BTN_NOTIFY_CHECKED);
    }

private:
    // Relies on the flags of the sets following one another: set 1 gives PrFlagWeaponSet1Shown
    // itself, and set 4 the flag three after it. Set 0 would give the flag before the first.
    static u32 GetPreference(u32 set) { return PrFlagWeaponSet1Shown + set - 1; }
};

}  // namespace

intptr_t InvEquipmentProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CEquipment>(msg, a, b); }
intptr_t InvEquipSetProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CEquipSet>(msg, a, b); }
