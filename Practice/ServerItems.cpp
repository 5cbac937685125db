#include "Practice/ServerItems.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Const/ConstColor.h"
#include "Item/ItCliContext.h"
#include "Net/Conn/CharMsg.h"
#include "Net/Conn/ItMsg.h"
#include "Practice/ArtItems.h"
#include "Practice/FigureFiles.h"
#include "Practice/ServerLink.h"
#include "Practice/ServerQuest.h"
#include "Practice/ServerWorld.h"
#include "Ui/Game/Vendor/VnFrame.h"

using namespace ItemClient;

namespace {

enum Text : u32 {
    MERCHANT = 9600,
    KEEPER,
    SWORD,
    STAFF,
    SHIELD,
    BACKPACK,
    POUCH,
    TONIC,
    DYE,
    FEATHER,
    GEM,
    COAT,
    TROUSERS,
    BOOTS,
    GLOVES,
    TIMBER = 2527,
    CLOTH = 2554,
};
enum : u32 { TYPE_SHIELD = 24, TYPE_STAFF = 26, TYPE_SWORD = 27, TYPE_TROPHY = 30 };
enum Refusal : u32 { NO_GOLD = 3, NO_ROOM = 5, NOT_OFFERED = 10 };

// The first items are the containers of the two bags.
constexpr u32 WORN = BAG_INDEX_NONE + 1, FIRST_BAG = 1, MATERIALS = BAG_MATERIALS + 1;
constexpr struct { u32 id, type, size, container; } BAGS[] = {
    {FIRST_BAG, 1, 20, 1}, {FIRST_BAG + 1, 1, 5, 2}, {MATERIALS, 5, 41, 0}, {BAG_STORAGE + 1, BAG_TYPE_STORAGE, 20, 0},
    {BAG_STORAGE + 2, BAG_TYPE_STORAGE, 20, 0}, {WORN, BAG_TYPE_EQUIPMENT, EQUIP_NONE, 0},
};

ServerItem Material(u32 name, u32 model, u32 kind, u32 quantity) {
    return {name, {model, ITEM_TYPE_MATERIAL, 0, 0, 4, ITEM_STACKS | ITEM_COMMON_MATERIAL}, quantity,
            MODIFIER_MATERIAL << 20 | kind << 8};
}
ServerItem Dye(u16 color) {
    return {DYE, {ITEM_MODEL_DYE, ITEM_TYPE_DYE, 0, color, 30, ITEM_STACKS | ITEM_USABLE | ITEM_IS_DYED}};
}
ServerItem Tonic(u32 quantity) {
    return {TONIC, {ITEM_MODEL_TONIC, ITEM_TYPE_USABLE, 0, 0, 10, ITEM_STACKS | ITEM_USABLE}, quantity};
}
const ServerItem A_SWORD = {SWORD, {ITEM_MODEL_SWORD, TYPE_SWORD, 0, 0, 60, ITEM_CUSTOMIZABLE | ITEM_IS_DYED}};
const ServerItem A_SHIELD = {SHIELD, {ITEM_MODEL_SHIELD, TYPE_SHIELD, 0, 0, 45, ITEM_UNCOMMON | ITEM_IS_DYED}};

constexpr u32 FIRST_OFFERED = 1'000'000;
std::vector<ServerItem> Offered() {
    return {Tonic(1), Dye(2), Dye(3), Dye(5), Material(TIMBER, ITEM_MODEL_TIMBER, 0, 1), A_SWORD, A_SHIELD};
}

ServerInventory Begin(u32 profession) {
    ServerInventory own = {.gold = 1250, .storedGold = 4000};
    const auto add = [&](ServerItem item, u32 bag = 0, u32 slot = 0) {
        item.bag = bag;
        item.slot = slot;
        own.items[++own.lastItem] = item;
    };
    const auto wear = [&](u32 name, FigurePart part, u8 type) {
        add({name, {FigureGetArmor(profession, part), type, 1, 0, 0, ITEM_COMPOSITE | ITEM_BOUND | ITEM_IS_DYED}}, WORN,
            ItCliGetEquipSlotOfType(type));
    };
    add({BACKPACK, {ITEM_MODEL_BACKPACK, ITEM_TYPE_CONTAINER, 0, 0, 0, ITEM_BOUND}});
    add({POUCH, {ITEM_MODEL_POUCH, ITEM_TYPE_CONTAINER, 0, 0, 0, ITEM_BOUND}});
    add(A_SWORD, WORN, EQUIP_MAIN_HAND);
    wear(COAT, FigurePart::Torso, ITEM_TYPE_CHEST);
    wear(TROUSERS, FigurePart::Legs, ITEM_TYPE_LEGS);
    wear(BOOTS, FigurePart::Feet, ITEM_TYPE_BOOTS);
    wear(GLOVES, FigurePart::Arms, ITEM_TYPE_GLOVES);
    const ServerItem carried[] = {
        {STAFF, {ITEM_MODEL_STAFF, TYPE_STAFF, 0, 0, 140, ITEM_RARE | ITEM_IS_DYED | ITEM_CUSTOMIZABLE}},
        A_SHIELD,
        Tonic(12),
        Dye(5),
        Material(TIMBER, ITEM_MODEL_TIMBER, 0, 125),
        Material(CLOTH, ITEM_MODEL_CLOTH, 1, 8),
        {FEATHER, {ITEM_MODEL_FEATHER, TYPE_TROPHY, 0, 0, 7, ITEM_STACKS}, 3},
    };
    for (u32 slot = 0; slot < std::size(carried); ++slot)
        add(carried[slot], FIRST_BAG, slot);
    add({GEM, {ITEM_MODEL_GEM, TYPE_TROPHY, 0, 0, 400, ITEM_UNIQUE}}, FIRST_BAG + 1, 0);
    add(ServerGetNotebook(), FIRST_BAG, BAGS[0].size - 1);
    return own;
}

// One request's work on the inventory, each change of which the client is told.
class Clerk {
public:
    explicit Clerk(ServerLink& link) : m_link(link), m_own(link.world.inventories[link.world.player.name]) {}

    ServerItem* Find(u32 id) {
        const auto found = m_own.items.find(id);
        return found != m_own.items.end() && found->second.bag ? &found->second : nullptr;
    }
    u32 At(u32 bag, u32 slot) const {
        for (const auto& [id, item] : m_own.items) {
            if (item.bag == bag && item.slot == slot)
                return id;
        }
        return 0;
    }
    // The wanted one if the bag has it, or its first free one.
    std::optional<u32> SlotIn(u32 bagId, u32 wanted) const {
        const auto bag = std::ranges::find(BAGS, bagId, [](const auto& entry) { return entry.id; });
        for (u32 slot = 0; bag != std::end(BAGS) && bagId != WORN && slot < bag->size; ++slot) {
            if (wanted == BAG_ANY_SLOT ? !At(bagId, slot) : slot == wanted)
                return slot;
        }
        return {};
    }

    void ShowWorn() {
        for (u32 slot = 0; slot < EQUIP_NONE; ++slot)
            m_link.Send(111, SERVER_OWN_AGENT, slot, At(WORN, slot));
        m_link.Send(330, SERVER_INVENTORY, 0, At(WORN, EQUIP_MAIN_HAND), At(WORN, EQUIP_OFF_HAND));
    }

    // What lies there takes the item's old place, unless the two make one stack.
    void Put(u32 id, u32 bag, u32 slot) {
        ServerItem &item = *Find(id), *other = Find(At(bag, slot));
        const bool changesLook = bag == WORN || item.bag == WORN;
        if (other == &item || (other && item.bag == WORN && bag != WORN))
            return;
        if (other && Stack(item, *other)) {
            const u32 moved = std::min(item.quantity, ITEM_MAX_STACK - other->quantity);
            m_link.Send(349, At(bag, slot), other->quantity += moved);
            return Consume(id, moved);
        }
        if (other) {
            m_link.Send(341, SERVER_INVENTORY, id, At(bag, slot));
            std::tie(other->bag, other->slot) = std::pair(item.bag, item.slot);
        } else {
            m_link.Send(334, SERVER_INVENTORY, id, bag, slot);
        }
        std::tie(item.bag, item.slot) = std::pair(bag, slot);
        if (changesLook)
            ShowWorn();
    }
    void Move(u32 id, u32 bag, u32 wanted) {
        if (const auto slot = SlotIn(bag, wanted); slot && Find(id))
            Put(id, bag, *slot);
    }
    void Equip(u32 id) {
        if (const u32 slot = Find(id) ? ItCliGetEquipSlotOfType(Find(id)->info.type) : EQUIP_NONE; slot != EQUIP_NONE)
            Put(id, WORN, slot);
    }
    void Split(u32 id, u32 quantity, u32 bag, u32 wanted) {
        if (Find(id) && quantity && quantity < Find(id)->quantity && Give(*Find(id), quantity, bag, wanted))
            Consume(id, quantity);
    }
    bool Give(ServerItem item, u32 quantity, u32 bag, u32 wanted) {
        const auto slot = SlotIn(bag, wanted);
        if (!slot)
            return false;
        if (ServerItem* other = Find(At(bag, *slot))) {
            if (!Stack(item, *other) || other->quantity + quantity > ITEM_MAX_STACK)
                return false;
            return m_link.Send(349, At(bag, *slot), other->quantity += quantity), true;
        }
        std::tie(item.quantity, item.bag, item.slot) = std::tuple(quantity, bag, *slot);
        ServerSendItem(m_link, ++m_own.lastItem, item);
        m_link.Send(321, SERVER_INVENTORY, m_own.lastItem, bag, *slot);
        m_own.items[m_own.lastItem] = item;
        return true;
    }
    void Consume(u32 id, u32 quantity) {
        ServerItem* item = Find(id);
        if (!item)
            return;
        if (quantity < item->quantity)
            return m_link.Send(349, id, item->quantity -= quantity);
        const bool wasWorn = std::exchange(item->bag, 0) == WORN;
        if (wasWorn)
            ShowWorn();
        m_own.items.erase(id);
        m_link.Send(346, id);
    }
    void ApplyDyes(u32 id, std::span<const u32> dyes) {
        u32 mix = 0;
        for (u32 dye : dyes) {
            if (!Find(dye) || !Find(id) || dye == id)
                return;
            mix = mix << 4 | Find(dye)->info.color;
            Consume(dye, 1);
        }
        m_link.Send(351, id, Find(id)->info.color = u16(mix));
    }

    void SetGold(u32 carried, u32 stored) {
        m_link.Send(carried > m_own.gold ? 323 : 338, SERVER_INVENTORY, u32(std::abs(s64(carried) - m_own.gold)));
        m_link.Send(stored > m_own.storedGold ? 336 : 339, SERVER_INVENTORY,
                    u32(std::abs(s64(stored) - m_own.storedGold)));
        m_own.gold = carried;
        m_own.storedGold = stored;
    }
    void ShareGold(u32 carried, u32 stored) {
        if (u64(carried) + stored == u64(m_own.gold) + m_own.storedGold)
            SetGold(carried, stored);
    }
    void SetVisibility(u32 bits, u32 mask) {
        m_own.visibility = (m_own.visibility & ~mask) | (bits & mask);
        m_link.Send(240, bits, mask);
    }

    // These give 0, or why not. Without a quantity all of it is meant.
    u32 Buy(u32 offer, u32 quantity) {
        if (offer - FIRST_OFFERED >= Offered().size())
            return NOT_OFFERED;
        const ServerItem item = Offered()[offer - FIRST_OFFERED];
        const u32 each = item.info.flags & ITEM_STACKS ? std::max(quantity, 1u) : 1, price = 2 * item.info.value * each;
        for (u32 bought = 0; bought < std::max(quantity, 1u); bought += each) {
            if (price > m_own.gold)
                return NO_GOLD;
            if (!Give(item, each, FIRST_BAG, BAG_ANY_SLOT) && !Give(item, each, FIRST_BAG + 1, BAG_ANY_SLOT))
                return NO_ROOM;
            SetGold(m_own.gold - price, m_own.storedGold);
        }
        return 0;
    }
    u32 Sell(u32 id, u32 quantity) {
        const ServerItem* item = Find(id);
        if (!item || quantity > item->quantity)
            return NOT_OFFERED;
        quantity = quantity ? quantity : item->quantity;
        SetGold(m_own.gold + item->info.value * quantity, m_own.storedGold);
        return Consume(id, quantity), 0;
    }
    void Deal(u32 kind, std::span<const u32> items, std::span<const u8> quantities) {
        const u32 quantity = quantities.empty() ? 0 : quantities[0];
        const u32 result = items.empty()        ? NOT_OFFERED
                           : kind == VENDOR_BUY ? Buy(items[0], quantity)
                                                : Sell(items[0], quantity);
        if (result)
            m_link.Send(199, kind, result);
        else
            m_link.Send(205, kind);
    }

private:
    static bool Stack(const ServerItem& a, const ServerItem& b) {
        return a.info.flags & ITEM_STACKS && a.name == b.name && a.info.color == b.info.color;
    }

    ServerLink& m_link;
    ServerInventory& m_own;
};

void OpenShop(ServerLink& link) {
    std::vector<u32> list = {0};                    // begins with a collector's sample
    for (const ServerItem& item : Offered())
        ServerSendItem(link, list.emplace_back(FIRST_OFFERED + list.size() - 1), item);
    link.Send(197, SERVER_MERCHANT);
    link.Send(132, list.size(), list.data());
    link.Send(198, VENDOR_BUY, u"");
    link.Send(196, VENDOR_SELL, 0);
}

}  // namespace

void ServerSendItem(ServerLink& link, u32 id, const ServerItem& item) {
    constexpr u32 anyProfession = 11;
    const char16_t name[] = {char16_t(0x100 + item.name), 0};
    const ItemInfo& info = item.info;
    link.Send(357, id, info.model, info.type, info.look, info.color, item.recipe, anyProfession, info.flags, info.value,
              info.model, item.quantity, name, 2, item.modifier,
              item.pages ? MODIFIER_BOOK_PAGES << 20 | item.pages : 0);
}

void ServerItemsEnter(ServerLink& link, u32 profession) {
    const ServerInventory& own =
        link.world.inventories.try_emplace(link.world.player.name, Begin(profession)).first->second;
    link.Send(325, SERVER_INVENTORY);
    for (const auto& [id, item] : own.items)
        ServerSendItem(link, id, item);
    for (const auto& bag : BAGS)
        link.Send(322, SERVER_INVENTORY, bag.type, bag.id - 1, bag.id, bag.size, bag.container);
    for (const auto& [id, item] : own.items) {
        if (item.bag)
            link.Send(321, SERVER_INVENTORY, id, item.bag, item.slot);
    }
    link.Send(323, SERVER_INVENTORY, own.gold);
    link.Send(336, SERVER_INVENTORY, own.storedGold);
    link.Send(240, own.visibility, 0xFF);
    Clerk(link).ShowWorn();
    ServerAddCharacter(link, {SERVER_MERCHANT, MERCHANT, FIGURE_VILLAGER_FILE, {-330, 150}, CHAR_RESIDENT});
    ServerAddCharacter(link, {SERVER_KEEPER, KEEPER, FIGURE_VILLAGER_FILE, {-390, 40}, CHAR_RESIDENT});
}

bool ServerItemsAnswer(ServerLink& link, const u32* record) {
    static constexpr u32 storage = 0, withMaterials = 0x1;
    const u32* field = record + 1;
    switch (record[0]) {
    case ItMsgSend110.MsgCode: Clerk(link).Consume(field[0], ~0u); break;
    case ItMsgSend111.MsgCode: Clerk(link).ApplyDyes(field[0], std::get<1>(ItMsgSend111.Take(record))); break;
    case ItMsgSend119.MsgCode: Clerk(link).Move(field[0], field[1], field[2]); break;
    case ItMsgSend122.MsgCode: Clerk(link).Split(field[0], field[1], field[2], field[3]); break;
    case ItMsgSend129.MsgCode: Clerk(link).ShareGold(field[0], field[1]); break;
    case ItMsgSend131.MsgCode:
        if (const ServerItem* item = Clerk(link).Find(field[0]); item && item->pages)
            ServerOpenNotebook(link, field[0]);
        else
            Clerk(link).Consume(field[0], 1);
        break;
    case ItMsgSend138.MsgCode: link.Send(352, SERVER_INVENTORY, 0); break;      // nothing of it is for the arenas
    case CharMsgSend54.MsgCode: Clerk(link).Equip(field[0]); break;
    case CharMsgSend56.MsgCode: link.Send(331, SERVER_INVENTORY, 0); break;     // it keeps only one weapon set
    case CharMsgSend85.MsgCode: Clerk(link).Move(Clerk(link).At(WORN, field[0]), field[1], field[2]); break;
    case CharMsgSend92.MsgCode: Clerk(link).SetVisibility(field[0], field[1]); break;
    case CharMsgSend63.MsgCode:
        if (field[0] == SERVER_MERCHANT)
            ServerApproach(link, SERVER_MERCHANT, [&link] { OpenShop(link); });
        else if (field[0] == SERVER_KEEPER)
            ServerApproach(link, SERVER_KEEPER, [&link] { link.Send(131, SERVER_KEEPER, storage, withMaterials); });
        return field[0] == SERVER_MERCHANT || field[0] == SERVER_KEEPER;
    case CharMsg80.MsgCode:
    case CharMsg83.MsgCode: {
        if (field[0] != VENDOR_BUY && field[0] != VENDOR_SELL)
            return false;
        const bool buys = field[0] == VENDOR_BUY;
        if (record[0] == CharMsg80.MsgCode) {
            const auto [kind, paid, given, wanted, asked] = CharMsg80.Take(record);
            Clerk(link).Deal(kind, buys ? asked : given, {});
        } else {
            const auto [kind, paid, given, givenCounts, wanted, asked, askedCounts] = CharMsg83.Take(record);
            Clerk(link).Deal(kind, buys ? asked : given, buys ? askedCounts : givenCounts);
        }
        break;
    }
    default: return false;
    }
    return true;
}
