#include "Item/ItCliSalvage.h"

#include "Item/ItCliContext.h"
#include "Item/ItCliEvent.h"
#include "Item/ItCliServer.h"
#include "Net/Conn/ItMsg.h"

using ItemClient::Salvage;

namespace {

Salvage& GetSalvage() { return ItCliContext::Get().salvage; }

// Call this before a request. No other salvage starts until the server has answered, or the time has run out.
void WaitForServer(Salvage::Step step) {
    GetSalvage().step = step;
    GetSalvage().pendingStep.Request(step);
}

// Returns false if there is no offer, or if it has already been answered.
bool AnswerOffer() {
    if (GetSalvage().step != Salvage::Offered)
        return false;
    WaitForServer(Salvage::Answered);
    return true;
}

// Sends the next order of the queue to the server, unless another salvage is in progress. Orders whose item or kit
// doesn't exist any more are skipped.
void StartNext() {
    Salvage& salvage = GetSalvage();
    while (salvage.step == Salvage::Idle && !salvage.queue.empty()) {
        salvage.current = salvage.queue.front();
        salvage.queue.pop_front();
        const auto [kit, item] = salvage.current;
        if (!ItCliItemExists(kit) || !ItCliItemExists(item))
            continue;
        WaitForServer(Salvage::Started);            // changes `step`, which ends the loop
        ItMsgSendSalvage(ItCliGetItemOwner(item), kit, item);
    }
}

void Finish(FrameEvent<> event) {
    GetSalvage().pendingStep.Reset();
    GetSalvage().step = Salvage::Idle;              // before the event: closing windows call ItCliCancelSalvage
    NotifyWindows(event);
    StartNext();
}

}  // namespace

// The server may still carry out the request, so the items in the queue aren't salvaged automatically.
void ItemClient::Salvage::OnTimeout() {
    GetSalvage().queue.clear();
    Finish(UI_MSG_SALVAGE_CANCELLED);
}

void ItCliStartSalvage(u32 kit, u32 item) {
    Salvage& salvage = GetSalvage();
    const SalvageOrder order = {kit, item};
    const bool isRunning = salvage.step != Salvage::Idle && salvage.current == order;
    if (isRunning || std::ranges::count(salvage.queue, order))
        return;
    salvage.queue.push_back(order);
    ItCliCancelSalvage();                           // if the player hasn't answered the previous offer
    StartNext();
}

void ItCliCancelSalvage() {
    if (AnswerOffer())
        ItMsgSendSalvageCancel();
}
void ItCliSalvageMaterials() {
    if (AnswerOffer())
        ItMsgSendSalvageMaterials();
}
void ItCliSalvageComponent(u32 component) {
    if (AnswerOffer())
        ItMsgSendSalvageComponent(component);
}
// A result that arrives after the timeout can still be confirmed, unless another salvage has started since.
void ItCliConfirmSalvage() {
    if (GetSalvage().step == Salvage::Started || GetSalvage().step == Salvage::Offered)
        return;
    WaitForServer(Salvage::Answered);
    ItMsgSendSalvageConfirm();
}

SalvageOrder ItCliGetSalvage() { return GetSalvage().current; }

void ItCliOnSalvageOffer(u32, u32 item, std::span<const u32> components) {
    Salvage& salvage = GetSalvage();
    // Some servers offer a copy of the item, which is in no inventory.
    const bool isCurrentItem = item == salvage.current.item || !ItCliGetItemOwner(item);
    if (!ItCliItemExists(item) || !isCurrentItem)
        return GameMsgRefuse(__func__, item, "Another item is being salvaged");
    salvage.pendingStep.Reset();
    salvage.step = Salvage::Offered;
    ItemSessionMsg offer = {item, {}};
    std::ranges::copy(components, offer.components);
    NotifyWindows(UI_MSG_SALVAGE_OFFER, offer);
}
void ItCliOnSalvageCancelled() { Finish(UI_MSG_SALVAGE_CANCELLED); }
void ItCliOnSalvageEnded() { Finish(UI_MSG_SALVAGE_ENDED); }
void ItCliOnSalvagedMaterials() { NotifyWindows(UI_MSG_SALVAGED_MATERIALS); }
void ItCliOnSalvagedComponent(u32 result) { NotifyWindows(UI_MSG_SALVAGED_COMPONENT, result); }
