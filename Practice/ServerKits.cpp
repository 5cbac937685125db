#include "Practice/ServerKits.h"
#include "Game/Client/CommCli.h"
#include "Game/Const/ConstItem.h"
#include "Item/ItCliContext.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerCodes.h"
#include "Practice/ServerFight.h"
#include "Practice/ServerGoods.h"
#include "Practice/ServerQuest.h"

namespace {

void UseItem(ServerLink& link, u32 id) {
    constexpr u32 isElite = 0;
    ServerClerk clerk(link);
    const ServerItem* item = clerk.Find(id);
    if (!item)
        return;
    if (item->info.type == ITEM_TYPE_BOOK)
        return ServerOpenBook(link, id, *item);
    if (item->name == SERVER_PRIMER)
        return link.Send(MSG_TOME_OPENED, id, link.world.Build().secondary, isElite);
    for (u32 packedModifier : ServerGetModifiers(*item)) {
        if (const auto [modifier, points, _] = ItemClient::ModifierWord(packedModifier); modifier == SERVER_HEALING) {
            ServerHealPlayer(link, s32(points));
            constexpr u32 strength = 3, isSwaying = 1, ms = 8000;      // tonics blur the view for a moment
            link.Send(MSG_SCREEN_EFFECT, strength, isSwaying);
            link.Schedule(ms, [&link] { link.Send(MSG_SCREEN_EFFECT, 0, 0); });
        }
    }
    clerk.Consume(id, 1);
}

void Identify(ServerLink& link, u32 kit, u32 target) {
    constexpr u32 nothingToIdentify = 100'979;
    ServerClerk clerk(link);
    ServerItem* item = clerk.Find(target);
    if (!clerk.Find(kit) || !item)
        return;
    if (!(item->info.flags & ITEM_UNIDENTIFIED))
        return ServerSendChatLine(link, CHAT_ERROR, ServerCoded(nothingToIdentify));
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
// Completes a salvage. Items for which the bags have no space are dropped.
void EndSalvage(ServerLink& link) {
    constexpr u32 ironQuantity = 6;
    ServerClerk clerk(link);
    const ServerItemWork work = std::exchange(clerk.Own().salvage, {});
    ServerItem* item = clerk.Find(work.target);
    if (!item || !clerk.Find(work.tool))
        return link.Send(MSG_SALVAGE_CANCELLED);
    if (work.salvagesComponent) {
        item->info.flags &= ~ITEM_PREFIX;
        clerk.SendItem(work.target);
        if (!clerk.AddSentItem(work.previewItem, ServerGetEdge()))
            ServerDropAtPlayer(link, ServerGetEdge());
        if (link.visit.dice() % 2)                  // the client displays this chance
            clerk.Consume(work.target, 1);
    } else {
        clerk.Consume(work.target, 1);
        if (const ServerItem iron = ServerGetIron(ironQuantity); !clerk.Carry(iron))
            ServerDropAtPlayer(link, iron);
    }
    clerk.Consume(work.tool, 1);
    link.Send(MSG_SALVAGE_ENDED);
}

// Returns the upgraded item, or nothing if the upgrade doesn't change it.
std::optional<ServerItem> ApplyUpgrade(ServerClerk& clerk, const ServerItemWork& work) {
    const ServerItem *item = clerk.Find(work.target), *upgrade = clerk.Find(work.tool);
    if (!item || !upgrade)
        return {};
    ServerItem upgraded = *item;
    upgraded.info.flags |= upgrade->info.flags & (ITEM_PREFIX | ITEM_SUFFIX);
    return ServerGetModifiers(upgraded) != ServerGetModifiers(*item) ? std::optional(upgraded) : std::nullopt;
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
void EndUpgrade(ServerLink& link, bool isAccepted) {
    ServerClerk clerk(link);
    const ServerItemWork work = std::exchange(clerk.Own().upgrade, {});
    if (const auto upgraded = isAccepted ? ApplyUpgrade(clerk, work) : std::nullopt) {
        *clerk.Find(work.target) = *upgraded;
        clerk.SendItem(work.target);
        clerk.Consume(work.tool, 1);
        link.Send(MSG_UPGRADE_ACCEPTED);
    }
    link.Send(MSG_UPGRADE_CLOSED);
    if (work.previewItem)
        link.Send(MSG_ITEM_REMOVED, work.previewItem);
}
void ChooseUpgrade(ServerLink& link, u32 grade, u32 component) {
    constexpr u32 hasNoEffect = 101'030;
    ServerClerk clerk(link);
    ServerItemWork& work = clerk.Own().upgrade;
    work.tool = component;
    const auto upgraded = ApplyUpgrade(clerk, work);
    if (!upgraded) {
        ServerSendChatLine(link, CHAT_ERROR, ServerCoded(hasNoEffect));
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

bool ServerKitsHandleMessage(ServerLink& link, const u32* record) {
    // Most functions below have the fields of the request as their parameters, in the same order.
    const u32* fields = record + 1;
    ServerItemWork& salvage = ServerClerk(link).Own().salvage;
    switch (record[0]) {
    case REQUEST_USE_ITEM: UseItem(link, fields[0]); break;
    case REQUEST_USE_KIT: Identify(link, fields[0], fields[1]); break;
    case REQUEST_LEARN_FROM_TOME:
        if (ServerClerk(link).Find(fields[0]) && ServerLearnSkill(link, fields[1]))
            ServerClerk(link).Consume(fields[0], 1);
        break;
    case REQUEST_SALVAGE: OfferSalvage(link, fields[1], fields[2]); break;
    case REQUEST_CANCEL_SALVAGE:
        salvage = {};
        link.Send(MSG_SALVAGE_CANCELLED);
        break;
    case REQUEST_CONFIRM_SALVAGE: EndSalvage(link); break;
    case REQUEST_SALVAGE_MATERIALS: link.Send(MSG_SALVAGED_MATERIALS); break;
    case REQUEST_SALVAGE_COMPONENT:
        salvage.salvagesComponent = true;
        link.Send(MSG_SALVAGED_COMPONENT, 0);
        break;
    case REQUEST_START_UPGRADE: OfferUpgrade(link, fields[1]); break;
    case REQUEST_CHOOSE_UPGRADE: ChooseUpgrade(link, fields[0], fields[1]); break;
    case REQUEST_CANCEL_UPGRADE: EndUpgrade(link, false); break;
    case REQUEST_CONFIRM_UPGRADE: EndUpgrade(link, true); break;
    case REQUEST_ADD_TO_BOOK: FillPage(link, fields[0], fields[1], fields[2]); break;
    case REQUEST_TAKE_FROM_BOOK: EmptyPage(link, fields[0], fields[1]); break;
    default: return false;
    }
    return true;
}
