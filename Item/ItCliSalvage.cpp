#include "Item/ItCliSalvage.h"

#include "Item/ItCliContext.h"
#include "Item/ItCliEvent.h"
#include "Item/ItCliServer.h"
#include "Net/Conn/ItMsg.h"

using ItemClient::Salvage;

namespace {

Salvage& Get() { return ItCliContext::Get().salvage; }

// The next request stands open until the server has said something.
void Await(Salvage::Step step) {
    Get().answer.Request(Get().step = step);
}

// One answer to each offer.
bool Choose() {
    if (Get().step != Salvage::Offered)
        return false;
    Await(Salvage::Chosen);
    return true;
}

void GoOn() {
    Salvage& salvage = Get();
    while (salvage.step == Salvage::Over && !salvage.waiting.empty()) {
        const auto [kit, item] = salvage.current = salvage.waiting.front();
        salvage.waiting.pop_front();
        if (!ItCliItemExists(kit) || !ItCliItemExists(item))
            continue;
        Await(Salvage::Begun);
        ItMsgSendSalvage(ItCliGetItemOwner(item), kit, item);
    }
}

void End(u32 event) {
    Get().answer.Reset();
    Get().step = Salvage::Over;                     // so that a window that goes now cancels nothing
    NotifyWindows(event);
    GoOn();
}

}  // namespace

// A server that says nothing for so long may still do what it was asked: nothing else is begun by itself.
void ItemClient::Salvage::GiveUp() {
    Get().waiting.clear();
    End(UI_MSG_SALVAGE_CANCELLED);
}

void ItCliStartSalvage(u32 kit, u32 item) {
    Salvage& salvage = Get();
    const SalvageOrder order = {kit, item};
    const bool isUnderWay = salvage.step != Salvage::Over && salvage.current == order;
    if (isUnderWay || std::ranges::count(salvage.waiting, order))
        return;
    salvage.waiting.push_back(order);
    ItCliCancelSalvage();                           // what he is still asked about the last one
    GoOn();
}

void ItCliCancelSalvage() {
    if (Choose())
        ItMsgSendSalvageCancel();
}
void ItCliSalvageMaterials() {
    if (Choose())
        ItMsgSendSalvageMaterials();
}
void ItCliSalvageComponent(u32 component) {
    if (Choose())
        ItMsgSendSalvageComponent(component);
}
// Also what is won so late that it was given up, unless something else has been begun since.
void ItCliConfirmSalvage() {
    if (Get().step == Salvage::Begun || Get().step == Salvage::Offered)
        return;
    Await(Salvage::Chosen);
    ItMsgSendSalvageConfirm();
}

SalvageOrder ItCliGetSalvage() { return Get().current; }

void ItCliOnSalvageOffer(u32, u32 item, std::span<const u32> components) {
    Salvage& salvage = Get();
    // Some servers offer a copy, which lies nowhere.
    if (!ItCliItemExists(item) || (item != salvage.current.item && ItCliGetItemOwner(item)))
        return GameMsgRefuse(__func__, item, "Something else is being taken apart");
    salvage.answer.Reset();
    salvage.step = Salvage::Offered;
    ItemSessionMsg offer = {item, {}};
    std::ranges::copy(components, offer.components);
    NotifyWindows(UI_MSG_SALVAGE_OFFER, offer);
}
void ItCliOnSalvageCancelled() { End(UI_MSG_SALVAGE_CANCELLED); }
void ItCliOnSalvageEnded() { End(UI_MSG_SALVAGE_ENDED); }
void ItCliOnSalvagedMaterials() { NotifyWindows(UI_MSG_SALVAGED_MATERIALS); }
void ItCliOnSalvagedComponent(u32 result) { NotifyWindows(UI_MSG_SALVAGED_COMPONENT, result); }
