#pragma once
#include "Engine/Controls/CtlPage.h"
#include "Engine/Frame/FrInput.h"
#include "Game/Client/MsCli.h"
#include "Item/ItCliContext.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/ArtItems.h"
#include "Practice/ServerGoods.h"
#include "Practice/ServerHero.h"
#include "Practice/ServerItems.h"
#include "Practice/ServerSocial.h"
#include "Tests/Net/Conn/Relay.h"
#include "Tests/Ui/Player.h"

// Tests in which the player moves items with the mouse in the practice world.
class ItemStage : public testing::Test, protected Relay, protected Player {
protected:
    // The items that the practice server gives to a character. Those from STAFF on are in the first bag.
    enum : u32 { BACKPACK = 1, POUCH, SWORD, COAT, STAFF = 8, SHIELD, TONICS, DYE, TIMBER, LINEN, FEATHERS, GEM };
    static constexpr u32 OWN = SERVER_INVENTORY, FIRST_BAG_ID = 1;

    explicit ItemStage(u32 map = SERVER_TOWN, ServerOptions server = {}) : Player(Relay::Port(), std::move(server)) {
        ConnectTo(net.server.Port());
        EnterWorld(map);
    }

    void Settle(u32 frames = 3) {
        while (frames--)
            net.Window().Run();
    }
    bool IsEnabled(HFrame frame) { return Query([=] { return FrameIsEnabled(frame); }); }

    void PointAt(HFrame frame) {
        ASSERT_TRUE(frame);
        const Vec2 centre = GetCentre(frame);
        net.Window().Move(centre.x, centre.y);
        Settle(1);
    }
    using Player::Click;
    void Click(HFrame frame, bool isDoubleClick = false,
               std::source_location caller = std::source_location::current()) {
        if (isDoubleClick)
            Click(frame, false, caller);
        const testing::ScopedTrace trace(caller.file_name(), int(caller.line()), "Click");
        PointAt(frame);
        net.AdvanceTime(350);
        for (bool isSecond : {false, true}) {
            if (isSecond && !isDoubleClick)
                break;
            net.Window().Press(EvtButtonLeft, isSecond);
            Settle(1);
            net.Window().Release();
            Settle();
        }
    }
    void PickUp(HFrame frame) {
        PointAt(frame);
        net.Window().Press();
        Settle(1);
        net.Window().Move(500, 760);
        Settle(1);
    }
    void DropOn(HFrame frame) {
        PointAt(frame);
        net.Window().Release();
        Settle();
    }
    using Player::Drag;
    void Drag(HFrame from, HFrame to) {
        PickUp(from);
        DropOn(to);
    }

    void Give(u32 id, const ServerItem& item) {
        RunOnServer([&](ServerLink& link) {
            ServerSendItem(link, id, item);
            if (item.bag)
                link.Send(MSG_ITEM_ADDED, OWN, id, item.bag, item.slot);
        });
        Settle();
    }

    // Puts a salvage kit into the first bag. `kind` is a value such as KIT_SALVAGE.
    void GiveKit(u32 id, u32 kind, u32 slot) {
        Give(id, {.name = SERVER_HAMMER, .info = {ITEM_MODEL_KIT, ITEM_TYPE_KIT, 0, 0, 5, ITEM_USABLE},
                  .modifier = ItemClient::MODIFIER_KIT_KIND << 20 | kind << 8, .bag = FIRST_BAG_ID, .slot = slot});
    }

    // Returns a frame on a page of the vendor's window. `childIds` lead to it from the page.
    HFrame FindOnVendorPage(u32 page, const std::vector<u32>& childIds) {
        constexpr u32 pages = 0;
        const HFrame tabs = FindFrame(GM_WINDOW_VENDOR, {pages});
        return Query([=] {
            HFrame frame = HFrame(FrameSendMessage(tabs, CTL_PAGE_GET, page));
            for (u32 id : childIds)
                frame = FrameGetChild(frame, id);
            return frame;
        });
    }
    // Returns the edit box for the number of pieces.
    HFrame FindQuantityEdit(u32 page) {
        enum : u32 { DETAIL = 4, QUANTITY = 6, EDIT = 0 };
        return FindOnVendorPage(page, {DETAIL, QUANTITY, EDIT});
    }

    // Runs an action while no data passes between the client and the game server.
    template <typename F>
    void RunBeforeAnswer(F&& action) {
        Hold(GAME);
        action();
        Restore();
    }
};

// With the inventory and the first bag open.
class InventoryStage : public ItemStage {
protected:
    enum : u32 { BAGS = 6, EQUIPMENT = 7, TRASH = 5, EQUIPMENT_SLOTS = 3, GOLD = 13 };      // frames in the inventory

    explicit InventoryStage(u32 map = SERVER_TOWN, ServerOptions server = {}) : ItemStage(map, std::move(server)) {
        OpenWindow(GM_WINDOW_INVENTORY);
        Click(FindBag(0));
    }
    // Adds two heroes to the party, and shows the equipment of the second one.
    void SelectHero() {
        constexpr u32 hero = 3, agent = SERVER_HIRELING, equipmentType = 2, roster = 9;
        constexpr u32 otherHero = 2, otherAgent = agent - 1, otherInventory = 3;
        Receive(MSG_HERO_AVAILABLE, otherHero, 20, 1, 2, 0, 0, 0, 0);
        Receive(MSG_HERO_ACTIVATED, otherHero, otherAgent, otherInventory, 0);
        Receive(MSG_BAG, SERVER_HERO_INVENTORY, equipmentType, BAG_INDEX_NONE, SERVER_HERO_WORN, EQUIP_NONE, 0);
        Receive(MSG_HERO_AVAILABLE, hero, 20, 1, 2, 0, 0, 0, 0);
        Receive(MSG_HERO_ACTIVATED, hero, agent, SERVER_HERO_INVENTORY, 0);
        Receive(MSG_HERO_JOINED, SERVER_PARTY, Query(MsCliGetPlayerNumber), agent, hero, 20);
        Settle();
        Click(FindFrame(GM_WINDOW_INVENTORY, {roster, agent}));
    }
    HFrame FindBag(u32 bag) { return FindFrame(GM_WINDOW_INVENTORY, {BAGS, bag}); }
    HFrame FindSlot(u32 slot, u32 bag = 0) { return FindFrame(GM_WINDOW_INVENTORY, {bag, slot}); }
    HFrame FindEquipment(u32 slot) { return FindFrame(GM_WINDOW_INVENTORY, {EQUIPMENT, EQUIPMENT_SLOTS + slot}); }
    void DropOnGround(HFrame frame) {
        PickUp(frame);
        net.Window().Move(400, 200);
        Settle(1);
        net.Window().Release();
        Settle();
    }
};
