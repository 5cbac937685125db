#include "Practice/ServerKits.h"
#include "Game/Client/CommCli.h"
#include "Game/Const/ConstItem.h"
#include "Item/ItCliContext.h"
#include "Net/Conn/ItMsg.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerFight.h"
#include "Practice/ServerGoods.h"
#include "Practice/ServerQuest.h"

namespace {

// Heals the player, and blurs the view for a moment.
void DrinkTonic(ServerLink& link, u32 points) {
    constexpr u32 strength = 3, isSwaying = 1, durationMs = 8000;
    ServerHealPlayer(link, s32(points));
    link.Send(MSG_SCREEN_EFFECT, strength, isSwaying);
    link.Schedule(durationMs, [&link] { link.Send(MSG_SCREEN_EFFECT, 0, 0); });
}

// Books and skill primers open a window. All other items are used up.
void UseItem(ServerLink& link, u32 id) {
    constexpr bool isElite = false;
    ServerClerk clerk(link);
    const ServerItem* item = clerk.Find(id);
    if (!item)
        return;
    if (item->info.type == ITEM_TYPE_BOOK)
        return ServerOpenBook(link, id, *item);
    if (item->name == SERVER_PRIMER)
        return link.Send(MSG_TOME_OPENED, id, link.world.Build().secondary, u32(isElite));
    for (u32 packedModifier : ServerGetModifiers(*item)) {
        const ItemClient::ModifierWord modifier(packedModifier);
        if (modifier.id == SERVER_HEALING)
            DrinkTonic(link, modifier.firstValue);
    }
    clerk.Consume(id, 1);
}

// Identifies an item, which reveals what it is. The tarnished blade only gets its real name now.
void Identify(ServerLink& link, u32 kit, u32 target) {
    constexpr u32 nothingToIdentify = 100'979;
    ServerClerk clerk(link);
    ServerItem* item = clerk.Find(target);
    if (!clerk.Find(kit) || !item)
        return;
    if (!(item->info.flags & ITEM_UNIDENTIFIED))
        return ServerSendChatLine(link, CHAT_ERROR, ServerEncoded(nothingToIdentify));
    item->info.flags &= ~ITEM_UNIDENTIFIED;
    if (item->name == SERVER_TARNISHED_BLADE)
        item->name = SERVER_MOONLIT_BLADE;
    clerk.SendItem(target);
    clerk.Consume(kit, 1);
}

// A salvage has three steps: the server offers what can be salvaged, the player chooses, and the client confirms the
// choice.
void OfferSalvage(ServerLink& link, u32 kit, u32 target) {
    ServerClerk clerk(link);
    const ServerItem* item = clerk.Find(target);
    if (!clerk.Find(kit) || !item)
        return link.Send(MSG_SALVAGE_CANCELLED);
    ServerItemWork& work = clerk.Own().salvage = {kit, target};
    if (item->info.flags & ITEM_PREFIX)
        work.previewItem = clerk.SendNewItem(ServerGetEdge());
    link.Send(MSG_SALVAGE_OFFER, SERVER_INVENTORY, target, work.previewItem != 0, &work.previewItem);
}
// Takes the upgrade out of an item. The item may break: the client displays a chance of 50%.
void SalvageComponent(ServerLink& link, const ServerItemWork& work) {
    ServerClerk clerk(link);
    const ServerItem component = ServerGetEdge();       // the only upgrade that OfferSalvage offers
    clerk.Find(work.target)->info.flags &= ~ITEM_PREFIX;
    clerk.SendItem(work.target);
    if (!clerk.AddSentItem(work.previewItem, component))
        ServerDropAtPlayer(link, component);
    const bool isBroken = link.dice() % 2;
    if (isBroken)
        clerk.Consume(work.target, 1);
}

void SalvageMaterials(ServerLink& link, const ServerItemWork& work) {
    constexpr u32 ironQuantity = 6;
    ServerClerk clerk(link);
    const ServerItem iron = ServerGetIron(ironQuantity);
    clerk.Consume(work.target, 1);
    if (!clerk.Carry(iron))
        ServerDropAtPlayer(link, iron);
}

// Completes a salvage. Items for which the bags have no space are dropped.
void EndSalvage(ServerLink& link) {
    ServerClerk clerk(link);
    const ServerItemWork work = std::exchange(clerk.Own().salvage, {});
    if (!clerk.Find(work.target) || !clerk.Find(work.tool))
        return link.Send(MSG_SALVAGE_CANCELLED);
    if (work.salvagesComponent)
        SalvageComponent(link, work);
    else
        SalvageMaterials(link, work);
    clerk.Consume(work.tool, 1);
    link.Send(MSG_SALVAGE_ENDED);
}

// Returns the upgraded item, or nothing if the upgrade doesn't change it. The tool of an upgrade is the component that
// is added to the item.
std::optional<ServerItem> ApplyUpgrade(ServerClerk& clerk, const ServerItemWork& work) {
    const ServerItem *item = clerk.Find(work.target), *component = clerk.Find(work.tool);
    if (!item || !component)
        return {};
    ServerItem upgraded = *item;
    upgraded.info.flags |= component->info.flags & (ITEM_PREFIX | ITEM_SUFFIX);
    const bool hasEffect = ServerGetModifiers(upgraded) != ServerGetModifiers(*item);
    return hasEffect ? std::optional(upgraded) : std::nullopt;
}

// Starts an upgrade. The client displays the result on a copy of the item.
void OfferUpgrade(ServerLink& link, u32 target) {
    ServerClerk clerk(link);
    const ServerItem* item = clerk.Find(target);
    if (!item)
        return link.Send(MSG_UPGRADE_CLOSED);
    clerk.Own().upgrade = {0, target, clerk.SendNewItem(*item)};
    link.Send(MSG_UPGRADE_OPENED, SERVER_INVENTORY, clerk.Own().upgrade.previewItem, 0, nullptr);
}
// Ends an upgrade and closes its window. The item is only changed if the player accepts the upgrade.
void EndUpgrade(ServerLink& link, bool isAccepted) {
    ServerClerk clerk(link);
    const ServerItemWork work = std::exchange(clerk.Own().upgrade, {});
    std::optional<ServerItem> upgraded;
    if (isAccepted)
        upgraded = ApplyUpgrade(clerk, work);
    if (upgraded) {
        *clerk.Find(work.target) = *upgraded;
        clerk.SendItem(work.target);
        clerk.Consume(work.tool, 1);
        link.Send(MSG_UPGRADE_ACCEPTED);
    }
    link.Send(MSG_UPGRADE_CLOSED);
    if (work.previewItem)
        link.Send(MSG_ITEM_REMOVED, work.previewItem);
}
// Called when the player has chosen a component for the upgrade. Displays its effect on the copy of the item.
void ChooseUpgrade(ServerLink& link, u32 grade, u32 component) {
    constexpr u32 hasNoEffect = 101'030;
    ServerClerk clerk(link);
    ServerItemWork& work = clerk.Own().upgrade;
    work.tool = component;
    const auto upgraded = ApplyUpgrade(clerk, work);
    if (!upgraded) {
        ServerSendChatLine(link, CHAT_ERROR, ServerEncoded(hasNoEffect));
        return EndUpgrade(link, false);
    }
    ServerSendItem(link, work.previewItem, *upgraded);
    link.Send(MSG_UPGRADE_APPLIED, grade, component);
}

void FillPage(ServerLink& link, u32 bookId, u32 itemId, u32 page) {
    ServerClerk clerk(link);
    ServerItem *book = clerk.Find(bookId), *item = clerk.Find(itemId);
    if (!book || !item || page >= 32 || book->pages >> page & 1)
        return;
    book->pages |= 1u << page;
    clerk.SendItem(bookId);
    clerk.Consume(itemId, 1);
}

void EmptyPage(ServerLink& link, u32 bookId, u32 page) {
    ServerClerk clerk(link);
    ServerItem* book = clerk.Find(bookId);
    const auto pageItem = ServerFindPageItem(page);
    if (!book || !pageItem || !(book->pages >> page & 1) || !clerk.Carry(*pageItem))
        return;
    book->pages &= ~(1u << page);
    clerk.SendItem(bookId);
}

}  // namespace

// Handles requests to salvage an item. Returns false if the message is another request.
static bool HandleSalvage(ServerLink& link, const u32* record) {
    ServerItemWork& salvage = ServerClerk(link).Own().salvage;
    switch (record[0]) {
    case REQUEST_SALVAGE: {
        const auto [inventory, kit, target] = ItMsgSendSalvage.Take(record);
        OfferSalvage(link, kit, target);
        return true;
    }
    case REQUEST_CANCEL_SALVAGE:
        salvage = {};
        link.Send(MSG_SALVAGE_CANCELLED);
        return true;
    case REQUEST_SALVAGE_MATERIALS:
        link.Send(MSG_SALVAGED_MATERIALS);
        return true;
    case REQUEST_SALVAGE_COMPONENT:
        salvage.salvagesComponent = true;
        link.Send(MSG_SALVAGED_COMPONENT, 0);
        return true;
    case REQUEST_CONFIRM_SALVAGE:
        EndSalvage(link);
        return true;
    default: return false;
    }
}

// Handles requests to use, salvage or upgrade items. Returns false if the message is for another module.
bool ServerKitsHandleMessage(ServerLink& link, const u32* record) {
    if (HandleSalvage(link, record))
        return true;
    // Most functions below have the fields of the request as their parameters, in the same order.
    const u32* fields = record + 1;
    switch (record[0]) {
    case REQUEST_USE_ITEM: UseItem(link, fields[0]); break;
    case REQUEST_USE_KIT: Identify(link, fields[0], fields[1]); break;
    case REQUEST_LEARN_FROM_TOME: {
        const u32 tome = fields[0], skill = fields[1];
        ServerClerk clerk(link);
        if (clerk.Find(tome) && ServerLearnSkill(link, skill))
            clerk.Consume(tome, 1);
        break;
    }
    case REQUEST_START_UPGRADE: {
        const auto [inventory, target] = ItMsgSendUpgrade.Take(record);
        OfferUpgrade(link, target);
        break;
    }
    case REQUEST_CHOOSE_UPGRADE: ChooseUpgrade(link, fields[0], fields[1]); break;
    case REQUEST_CANCEL_UPGRADE: EndUpgrade(link, false); break;
    case REQUEST_CONFIRM_UPGRADE: EndUpgrade(link, true); break;
    case REQUEST_ADD_TO_BOOK: FillPage(link, fields[0], fields[1], fields[2]); break;
    case REQUEST_TAKE_FROM_BOOK: EmptyPage(link, fields[0], fields[1]); break;
    default: return false;
    }
    return true;
}
