#pragma once
#include "Engine/Controls/CtlInstance.h"
#include "Game/Client/ChCliRequest.h"
#include "Ui/Game/Item/GmGold.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/Game/Vendor/VnFrame.h"
#include "Ui/Game/Vendor/VnItem.h"

// The base class of pages on which items change hands. They have a list, a pane for the selected item, a button that
// makes the deal and one that closes the window. The list shows the vendor's items or, as a VnPlayerInventoryProc, the
// player's.

class CVnItemPage : public CVnPage {
public:
    void OnChildNotify(const FrameNotify& notify) override;

protected:
    enum : u32 {
        CHILD_DEAL, CHILD_EXIT, CHILD_GOODS, CHILD_OWN_ITEMS, CHILD_DETAIL, CHILD_HELP, CHILD_GOLD, CHILD_GOLD_LABEL,
        CHILD_NOTICE, CHILD_QUESTION, CHILD_FIRST_FREE,
    };

    ~CVnItemPage() = default;
    virtual void MakeDeal() = 0;
    virtual void OnItemSelected(u32 item);          // shows the item in the pane; 0: none
    virtual void OnDoubleClick();                   // on a row: makes the deal
    virtual bool CanOrder(u32 item) const { return !m_request.IsPending(item); }

    void AddHelp(u32 text, u32 style = CTL_TEXT_BOTTOM);
    void AddButtons(u32 dealText, const char16_t* dealName);
    void AddDetail(FrameProc entry, const char16_t* name, u32 style = 0);
    void AddCarriedGold(const char16_t* labelName = u"TxtGold");
    HFrame AddItemList();                           // an empty list
    void AddItems(std::span<const u32> items, FrameProc entry, u32 style = 0);

    u32 GetSelectedItem() const { return u32(Send(CHILD_DETAIL, VN_ITEM_GET)); }
    u32 GetQuantity() const { return u32(Send(CHILD_DETAIL, VN_ITEM_GET_QUANTITY)); }
    void SetDealPossible(bool isPossible);          // apart from pending orders
    void AddOrder(bool wasSent, u32 subject = 0, std::span<const VnAmount> given = {});    // see VnRequest::Sent

private:
    void OnDealClicked();
    void OnAnswered() override { UpdateDealButton(); }
    void UpdateDealButton() const { Enable(CHILD_DEAL, m_isDealPossible && CanOrder(GetSelectedItem())); }

    bool m_isDealPossible = false;
};

// Returns true if a request can contain this amount of gold.
constexpr bool VnGoldFitsRequest(u64 gold) { return gold <= UINT32_MAX; }
