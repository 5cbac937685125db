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

void Use(ServerLink& link, u32 id) {
    constexpr u32 isElite = 0;
    ServerClerk clerk(link);
    const ServerItem* item = clerk.Find(id);
    if (!item)
        return;
    if (item->info.type == ITEM_TYPE_BOOK)
        return ServerOpenBook(link, id, *item);
    if (item->name == SERVER_PRIMER)
        return link.Send(MSG_TOME_OPENED, id, link.world.Build().secondary, isElite);
    for (u32 word : ServerGetModifiers(*item)) {
        if (const auto [modifier, points, _] = ItemClient::ModifierWord(word); modifier == SERVER_HEALING) {
            ServerHealPlayer(link, s32(points));
            constexpr u32 strength = 3, sways = 1, ms = 8000;          // a tonic goes to the head
            link.Send(MSG_SCREEN_EFFECT, strength, sways);
            link.Schedule(ms, [&link] { link.Send(MSG_SCREEN_EFFECT, 0, 0); });
        }
    }
    clerk.Consume(id, 1);
}

void Identify(ServerLink& link, u32 kit, u32 target) {
    constexpr u32 isKnown = 100'979;
    ServerClerk clerk(link);
    ServerItem* item = clerk.Find(target);
    if (!clerk.Find(kit) || !item)
        return;
    if (!(item->info.flags & ITEM_SALVAGE_ASKS))
        return ServerSendChatLine(link, CHAT_ERROR, ServerCoded(isKnown));
    item->info.flags &= ~ITEM_SALVAGE_ASKS;
    if (item->name == SERVER_TARNISHED_BLADE)
        item->name = SERVER_MOONLIT_BLADE;
    clerk.SendItem(target);
    clerk.Consume(kit, 1);
}

// Salvage: first the offer, then the choice, and the client confirms it once more.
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
// What the bags have no room for falls to the ground.
void EndSalvage(ServerLink& link) {
    constexpr u32 ironEach = 6;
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
        if (link.visit.dice() % 2)                  // as the client tells the chance
            clerk.Consume(work.target, 1);
    } else {
        clerk.Consume(work.target, 1);
        if (const ServerItem iron = ServerGetIron(ironEach); !clerk.Carry(iron))
            ServerDropAtPlayer(link, iron);
    }
    clerk.Consume(work.tool, 1);
    link.Send(MSG_SALVAGE_ENDED);
}

// With the part on it; nothing if that makes it no better.
std::optional<ServerItem> Improve(ServerClerk& clerk, const ServerItemWork& work) {
    const ServerItem *item = clerk.Find(work.target), *part = clerk.Find(work.tool);
    if (!item || !part)
        return {};
    ServerItem better = *item;
    better.info.flags |= part->info.flags & (ITEM_PREFIX | ITEM_SUFFIX);
    return ServerGetModifiers(better) != ServerGetModifiers(*item) ? std::optional(better) : std::nullopt;
}

// An upgrade is first shown on a copy.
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
    if (const auto better = isAccepted ? Improve(clerk, work) : std::nullopt) {
        *clerk.Find(work.target) = *better;
        clerk.SendItem(work.target);
        clerk.Consume(work.tool, 1);
        link.Send(MSG_UPGRADE_ACCEPTED);
    }
    link.Send(MSG_UPGRADE_CLOSED);
    if (work.previewItem)
        link.Send(MSG_ITEM_REMOVED, work.previewItem);
}
void ChooseUpgrade(ServerLink& link, u32 grade, u32 part) {
    constexpr u32 isNoBetter = 101'030;
    ServerClerk clerk(link);
    ServerItemWork& work = clerk.Own().upgrade;
    work.tool = part;
    const auto better = Improve(clerk, work);
    if (!better) {
        ServerSendChatLine(link, CHAT_ERROR, ServerCoded(isNoBetter));
        return EndUpgrade(link, false);
    }
    ServerSendItem(link, work.previewItem, *better);
    link.Send(MSG_UPGRADE_APPLIED, grade, part);
}

void FillPage(ServerLink& link, u32 id, u32 filler, u32 page) {
    ServerClerk clerk(link);
    ServerItem *book = clerk.Find(id), *item = clerk.Find(filler);
    if (!book || !item || page >= 32 || book->pages >> page & 1)
        return;
    book->pages |= 1u << page;
    clerk.SendItem(id);
    clerk.Consume(filler, 1);
}

void EmptyPage(ServerLink& link, u32 id, u32 page) {
    ServerClerk clerk(link);
    ServerItem* book = clerk.Find(id);
    const auto filler = ServerFindPageItem(page);
    if (!book || !filler || !(book->pages >> page & 1) || !clerk.Carry(*filler))
        return;
    book->pages &= ~(1u << page);
    clerk.SendItem(id);
}

}  // namespace

bool ServerKitsHandleMessage(ServerLink& link, const u32* record) {
    const u32* field = record + 1;
    ServerItemWork& work = ServerClerk(link).Own().salvage;
    switch (record[0]) {
    case REQUEST_USE_ITEM: Use(link, field[0]); break;
    case REQUEST_USE_KIT: Identify(link, field[0], field[1]); break;
    case REQUEST_LEARN_FROM_TOME:
        if (ServerClerk(link).Find(field[0]) && ServerLearnSkill(link, field[1]))
            ServerClerk(link).Consume(field[0], 1);
        break;
    case REQUEST_SALVAGE: OfferSalvage(link, field[1], field[2]); break;
    case REQUEST_CANCEL_SALVAGE: work = {}, link.Send(MSG_SALVAGE_CANCELLED); break;
    case REQUEST_CONFIRM_SALVAGE: EndSalvage(link); break;
    case REQUEST_SALVAGE_MATERIALS: link.Send(MSG_SALVAGED_MATERIALS); break;
    case REQUEST_SALVAGE_COMPONENT: work.salvagesComponent = true, link.Send(MSG_SALVAGED_COMPONENT, 0); break;
    case REQUEST_START_UPGRADE: OfferUpgrade(link, field[1]); break;
    case REQUEST_CHOOSE_UPGRADE: ChooseUpgrade(link, field[0], field[1]); break;
    case REQUEST_CANCEL_UPGRADE: EndUpgrade(link, false); break;
    case REQUEST_CONFIRM_UPGRADE: EndUpgrade(link, true); break;
    case REQUEST_ADD_TO_BOOK: FillPage(link, field[0], field[1], field[2]); break;
    case REQUEST_TAKE_FROM_BOOK: EmptyPage(link, field[0], field[1]); break;
    default: return false;
    }
    return true;
}
