#include "Ui/Game/Agent/GmAgentDoll.h"
#include "Base/rtl/File.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Frame/FrTip.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliLook.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/CharData.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstMission.h"
#include "Item/ItCli.h"
#include "Item/ItCliEvent.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Game/Item/GmDoll.h"
#include "Ui/Game/Item/GmGold.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/UiArt.h"
#include "Ui/UiPage.h"
#include "Ui/UiSkin.h"

namespace {

// A border just outside its parent: an outline while the doll is selected, and a glow while the mouse is over it.
class CBorder : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        UiIgnoreMouse(frame);
        FrameSetPriority(frame, 2);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 glowBlend = GR_BLEND_MODULATE_2X;
        if (m_isSelected)
            Draw(content, GM_FILE_DOLL_SELECTED, UI_ART_BLEND, 0);
        if (m_isMouseOver)
            Draw(content, GM_FILE_DOLL_HOVER, glowBlend, 5);
    }

    void SetHover(bool isMouseOver) {
        m_isMouseOver = isMouseOver;
        FrameInvalidate(frame);
    }
    void SetSelected(bool isSelected) {
        m_isSelected = isSelected;
        FrameInvalidate(frame);
    }

private:
    void Draw(const FrameContentMsg& content, u32 file, u32 blend, u32 layer) const {
        constexpr f32 margin = 4;
        const FrameRect& border = content.frame;
        if (UiIsBuilding(content, layer))
            FrameAddNineSlice(
                frame, {border.left - margin, border.bottom - margin, border.right + margin, border.top + margin},
                FileIdToName(file), {32, 32}, blend, UI_ART_TEXTURE, layer);
    }

    bool m_isMouseOver = false, m_isSelected = false;
};

class CAgentDoll : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CAgentDoll::OnDragOver>(FRAME_MSG_DRAG_OVER), On<&CAgentDoll::OnDrop>(FRAME_MSG_DROP),
            On<&CAgentDoll::SetAgent>(GM_AGENT_DOLL_SET_AGENT), On<&CAgentDoll::SetHover>(GM_AGENT_DOLL_SET_HOVER),
            On<&CAgentDoll::SetSelected>(GM_AGENT_DOLL_SET_SELECTED),
            On<&CAgentDoll::SetMouse>(GM_AGENT_DOLL_SET_MOUSE),
            On<&CAgentDoll::SetBackdrop>(GM_AGENT_DOLL_SET_BACKDROP), On<&CAgentDoll::SetPose>(GM_AGENT_DOLL_SET_POSE),
            On<&CAgentDoll::SetCape>(GM_AGENT_DOLL_SET_CAPE),
            On<&CAgentDoll::UpdateCapeAndDisplay>(UI_MSG_EQUIP_VISIBILITY, UI_MSG_GUILD_JOINED, UI_MSG_GUILD_LEFT,
                                                  UI_MSG_GUILD_REFRESH),
            On<&CAgentDoll::OnGuildChanged>(UI_MSG_GUILD_RECORD_ADDED, UI_MSG_GUILD_RECORD_CHANGED,
                                            UI_MSG_GUILD_LEVEL_CHANGED),
            On<&CAgentDoll::UpdateModelOf>(UI_MSG_AGENT_APPEARED),
            On<&CAgentDoll::OnHeroAppearance>(UI_MSG_HERO_APPEARANCE),
            On<&CAgentDoll::OnItemEquipped>(UI_MSG_ITEM_EQUIPPED),
            On<&CAgentDoll::OnItemUnequipped>(UI_MSG_ITEM_UNEQUIPPED),
        };
    }

    void OnCreate(FrameArg) override {
        if (HasStyle(GM_AGENT_DOLL_FRAMED)) {
            const HFrame edge = FrameCreate(frame, FRAME_STYLE_FILL, EDGE, UiWindowFrameProc);
            FrameSetProcFlags(edge, UiWindowFrameProc, UI_FRAME_OVERLAY, UI_FRAME_OVERLAY);
            FrameSetPriority(edge, 1);
            UiIgnoreMouse(edge);
        }
        u32 dollStyle = u32(FRAME_STYLE_FILL) | DOLL_SAME_HEIGHT;
        if (HasStyle(GM_AGENT_DOLL_BACKDROP))
            dollStyle |= DOLL_GLOW;
        else
            dollStyle |= FRAME_STYLE_HIDDEN;        // there is nothing to see until an agent is set
        FrameCreate(frame, dollStyle, DOLL, GmDollProc);
        FrameSetMouseFlags(frame, FRAME_MOUSE_DROP, 0);
    }

    void SetHover(bool isHovered) { UiCall(FindOrAddBorder(), &CBorder::SetHover, isHovered); }
    void SetSelected(bool isSelected) { UiCall(FindOrAddBorder(), &CBorder::SetSelected, isSelected); }
    void SetMouse(const DollMouse& mouse) { Send(DOLL, DOLL_SET_MOUSE, &mouse); }
    void SetCape(const GuildTabard* capeOrNull) {
        m_cape = capeOrNull ? std::optional(*capeOrNull) : std::nullopt;
        UpdateCapeAndDisplay();
    }
    void OnGuildChanged(const GuildRecordMsg& event) {
        if (event.guild == GuCliGetOwnGuildIndex())
            UpdateCapeAndDisplay();
    }
    void OnHeroAppearance(const HeroData& hero) { UpdateModelOf(hero.agent); }
    void OnItemEquipped(const ItemEquipMsg& change) { UpdateEquipment(change, change.isShown ? change.item : 0); }
    void OnItemUnequipped(const ItemEquipMsg& change) { UpdateEquipment(change, 0); }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == DOLL_NOTIFY_MOUSE_DOWN)
            FrameNotifyParent(frame, GM_AGENT_DOLL_NOTIFY_CLICK, notify.a);
        else if (notify.code == DOLL_NOTIFY_MOUSE_OVER)
            FrameNotifyParent(frame, GM_AGENT_DOLL_NOTIFY_HOVER, notify.a);
    }

    void OnDragOver(const FrameDragMsg& drag) {
        if (drag.kind == GM_DRAG_STORED_GOLD && IsOwnAgent() && GmGoldMaxWithdraw())
            *drag.accept = GM_DROP_REMOVE;
        else if (CanEquip(drag))
            *drag.accept = GM_DROP_EQUIP;
    }
    void OnDrop(const FrameDragMsg& drag) {
        if (!CanEquip(drag))
            return;
        const EquipRequest request = {GmItemGetDragged(drag), m_agent};
        NotifyWindows(UI_MSG_EQUIP_REQUESTED, request);
    }

private:
    enum : u32 { EDGE, DOLL, BORDER };

    bool IsOwnAgent() const { return m_agent && m_agent == CharCliGetOwnAgentId(); }

    bool CanEquip(const FrameDragMsg& drag) const {
        if (drag.kind != GM_DRAG_ITEM || !m_agent || !GmItemGetAgentItems(m_agent))
            return false;
        const u32 item = GmItemGetDragged(drag);
        if (!ItCliItemExists(item) || !ItCliIsItemEquippable(item))
            return false;
        // Heroes don't wear the player's armour.
        const bool isHero = CharCliFindHeroByAgent(m_agent);
        return !isHero || !GmItemHasArmorSlot(ItCliGetItemEquipSlotMask(item));
    }

    HFrame FindOrAddBorder() const {
        return Child(BORDER) ? Child(BORDER) : FrameCreate(frame, FRAME_STYLE_FILL, BORDER, UiCtlInstance<CBorder>);
    }

    // Sets the glow behind the character. Without an agent, only the glow is visible: the doll shows a default
    // character whose parts are all hidden.
    void SetBackdrop(const DollGlow& glow) const {
        Send(DOLL, DOLL_SET_GLOW, &glow);
        if (m_agent)
            return;
        Send(DOLL, DOLL_HIDE_PARTS, ~0u);
        Send(DOLL, DOLL_SET_APPEARANCE, CharCliPackAppearance(CHAR_PROFESSION, 1));
    }

    void SetPose(const DollFocus& focus) const {
        constexpr u32 partsBelowChest = 0xFF70;
        Send(DOLL, DOLL_FOCUS, &focus);
        // Hide the parts below the chest in a portrait, unless the camera is still moving to it: until it arrives, they
        // are in view.
        const bool isPortraitNow = focus.isImmediate && focus.preset == DOLL_VIEW_PORTRAIT;
        Send(DOLL, DOLL_HIDE_PARTS, isPortraitNow ? partsBelowChest : 0);
    }

    // Called when any agent has equipped or taken off an item. `shownItem` is what is now visible in the slot, or 0.
    void UpdateEquipment(const ItemEquipMsg& change, u32 shownItem) const {
        if (m_agent && change.inventory == GmItemGetAgentItems(m_agent))
            ShowEquipment(change.slot, shownItem);
    }

    // Shows an item in a slot, or empties the slot if `item` is 0.
    void ShowEquipment(u32 slot, u32 item) const {
        if (slot >= COMPOSITE_SLOTS)
            return;
        // An override model has its own armour, so only weapons are added to it.
        const bool canShow = GmItemHasWeaponSlot(1u << slot) || !CharCliGetAgentOverrideModel(m_agent);
        const DollSlot equipment = {item, slot};
        if (!item || canShow)
            Send(DOLL, DOLL_SET_SLOT, &equipment);
    }

    // Shows all equipment in an agent's inventory.
    void ShowAllEquipment(u32 inventory) const {
        for (u32 slot = 0; slot < COMPOSITE_SLOTS; ++slot) {
            bool isShown = false;
            const u32 item = ItCliGetEquippedItem(inventory, slot, &isShown);
            ShowEquipment(slot, isShown ? item : 0);
        }
    }

    void SetAgent(u32 agent) {
        if (agent == m_agent)
            return;
        m_agent = agent;
        Show(DOLL, agent);
        FrameClearTooltip(Child(DOLL));
        if (!agent)
            return;
        // Remove the previous agent's equipment.
        for (u32 slot = 0; slot < COMPOSITE_SLOTS; ++slot)
            ShowEquipment(slot, 0);
        UpdateModel();
        UpdateCapeAndDisplay();
        if (const u32 inventory = GmItemGetAgentItems(agent))
            ShowAllEquipment(inventory);
        if (HasStyle(GM_AGENT_DOLL_NAME_TIP)) {
            UiTipSetText(Child(DOLL), CharCliGetAgentName(agent));
            FrameSetTooltipPlacement(Child(DOLL), FRAME_TIP_RIGHT, FRAME_TIP_LEFT, {0, 0});
        }
    }

    // Shows a model that consists of a skeleton and a part. `message` is DOLL_SET_COMPOSITE or
    // DOLL_SET_COMPOSITE_NARROW. Returns false if the server hasn't sent a valid model.
    bool ShowComposite(u32 skeleton, u32 part, u32 message) const {
        if (!FileIsId(skeleton) || (part && !FileIsId(part)))
            return false;
        HModel model = nullptr;
        f32 scale = 1;
        const HandlePtr<HComposite> composite(CompositeCreate(skeleton, part, {}, &model, &scale));
        const HandlePtr<HModel> modelToClose(model);
        Send(DOLL, message, composite.get());
        return true;
    }

    void UpdateModelOf(u32 agent) const {
        if (m_agent && m_agent == agent)
            UpdateModel();
    }

    // Shows the agent's current model. The server sends the appearance of some agents; for others, the model in the
    // world is copied.
    void UpdateModel() const {
        if (IsOwnAgent())
            ShowOwnCharacter();
        else if (!GmDollShowOverride(Child(DOLL), m_agent) && !ShowHero() && !ShowPet())
            GmDollShowModel(Child(DOLL), m_agent);
    }

    void ShowOwnCharacter() const {
        CompositePlayerData player = {CharCliGetPlayerDefinition(MsCliGetPlayerNumber()).appearance};
        CompositePlayerGetData(nullptr, player);    // null: the player's character in the world
        Send(DOLL, DOLL_SET_COMPOSITE, nullptr);
        Send(DOLL, DOLL_SET_APPEARANCE, player.appearance);
    }

    // Returns false if the agent isn't a hero, or if its model isn't known.
    bool ShowHero() const {
        constexpr u32 heroWithNarrowView = 16;
        const ActiveHero* active = CharCliFindHeroByAgent(m_agent);
        const HeroData* hero = active ? CharCliFindHeroData(active->hero) : nullptr;
        if (!hero)
            return false;
        const u32 message = hero->hero == heroWithNarrowView ? DOLL_SET_COMPOSITE_NARROW : DOLL_SET_COMPOSITE;
        return ShowComposite(hero->appearance[0], hero->appearance[1], message);
    }

    // Returns false if the agent isn't a pet, or if its model isn't known.
    bool ShowPet() const {
        PetData pet;
        return CharCliFindPet(m_agent, pet) && ShowComposite(pet.composites, pet.compositeName, DOLL_SET_COMPOSITE);
    }

    // Returns DollDisplay flags for the equipment that is hidden on the player's character in this type of instance.
    // The pieces are in the order of DollDisplay. Each has two settings: one for combat, and then one for outposts.
    static u32 GetHiddenPieces() {
        constexpr u32 pieceCount = 4, mapAllowsCostumes = 0x40000000;
        const u32 instance = MsCliGetInstanceType();
        if (instance == MS_NO_INSTANCE)
            return 0;
        u32 hidden = 0;
        for (u32 piece = 0; piece < pieceCount; ++piece) {
            const u32 setting = 2 * piece + (instance == MS_OUTPOST ? 1 : 0);
            if (!CharCliIsEquipVisible(setting))
                hidden |= 1u << piece;
        }
        const bool isPvp = MsCliGetMapFlags() & MAP_PVP, areCostumesAllowed = MsCliGetMapFlags() & mapAllowsCostumes;
        if (instance == MS_COMBAT && isPvp && !areCostumesAllowed)
            hidden |= DOLL_NO_COSTUME | DOLL_NO_COSTUME_HEAD;
        return hidden;
    }

    void UpdateCapeAndDisplay() const {
        const GuildTabard* cape = IsOwnAgent() ? GuCliGetGuildTabard(0) : nullptr;
        DollDisplayChange display = {~0u, IsOwnAgent() ? GetHiddenPieces() : 0};
        if (m_cape) {                               // a costume would cover the cape
            cape = &*m_cape;
            display.set = (display.set & ~DOLL_NO_CAPE) | DOLL_NO_COSTUME | DOLL_NO_COSTUME_HEAD;
        }
        Send(DOLL, DOLL_SET_CAPE, cape);
        Send(DOLL, DOLL_SET_DISPLAY, &display);
    }

    u32 m_agent = 0;
    std::optional<GuildTabard> m_cape;              // replaces the agent's cape
};

}  // namespace

intptr_t GmAgentDollProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CAgentDoll>(msg, a, b); }

bool GmDollShowOverride(HFrame doll, u32 agent) {
    const u32 appearance = CharCliGetAgentOverrideModel(agent);
    if (!appearance)
        return false;
    FrameSendMessage(doll, DOLL_SET_COMPOSITE, nullptr);            // start with a new character
    FrameSendMessage(doll, DOLL_SET_APPEARANCE, appearance);
    for (u32 index = 0; index < CHAR_PIECES; ++index) {
        const u32 packedPiece = CharCliGetAgentOverridePiece(agent, index);
        const DollPiece piece = {.composite = packedPiece & 0xFFFF,
                                 .dyeMaterial = packedPiece >> 16,
                                 .color = CharCliGetAgentOverrideColor(agent, index)};
        if (piece.composite)
            FrameSendMessage(doll, DOLL_SET_PIECE, &piece);
    }
    return true;
}

bool GmDollShowModel(HFrame doll, u32 agent) {
    HModel model = nullptr;
    HComposite composite = nullptr;
    if (!AgentViewCharGetModels(agent, &model, &composite))
        return false;
    FrameSendMessage(doll, DOLL_SET_COMPOSITE, composite);
    HandleCloseSafe(model);
    HandleCloseSafe(composite);
    return true;
}
