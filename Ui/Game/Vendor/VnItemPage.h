#pragma once
#include "Engine/Controls/CtlInstance.h"
#include "Game/Client/ChCliRequest.h"
#include "Ui/Game/Item/GmGold.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/Game/Vendor/VnFrame.h"
#include "Ui/Game/Vendor/VnItem.h"

// What the pages share on which items change hands: a list, a pane for the chosen item, a button that closes the deal
// and one that leaves. The list is the vendor's or a VnPlayerInventoryProc.

class CVnItemPage : public CUiPage {
public:
    void OnChildNotify(const FrameNotify& notify) override;
    void OnResult(FrameArg a);
    void OnDone(FrameArg a);
    static constexpr UiMessage<CVnItemPage> MESSAGES[] = {{UI_MSG_VENDOR_RESULT, &CVnItemPage::OnResult},
                                                          {UI_MSG_VENDOR_DONE, &CVnItemPage::OnDone}};

protected:
    enum : u32 {
        CHILD_DEAL, CHILD_EXIT, CHILD_GOODS, CHILD_OWN_ITEMS, CHILD_DETAIL, CHILD_HELP, CHILD_GOLD, CHILD_GOLD_LABEL,
        CHILD_NOTICE, CHILD_QUESTION, CHILD_FIRST_FREE,
    };

    ~CVnItemPage() = default;
    virtual void OnDeal() = 0;
    virtual void OnChosen(u32 item);                // 0: none. Shows it in the pane
    virtual void OnDoubleClick();                   // on a row: closes the deal
    virtual bool MayOrder(u32 item) const { return !m_request.IsPending(item); }

    void AddHelp(u32 text, u32 style = CTL_TEXT_BOTTOM);
    void AddButtons(u32 dealText, const char16_t* dealName);
    void AddDetail(FrameProc entry, const char16_t* name, u32 style = 0);
    void AddCarriedGold(const char16_t* labelName = u"TxtGold");
    HFrame AddGoods();                              // an empty list
    void AddOffered(std::span<const u32> items, FrameProc entry, u32 style = 0);

    u32 Chosen() const { return u32(Send(CHILD_DETAIL, VN_ITEM_GET)); }
    u32 Quantity() const { return u32(Send(CHILD_DETAIL, VN_ITEM_GET_QUANTITY)); }
    void SetPossible(bool isPossible);              // whether the deal can be made, but for what is under way
    void Ordered(bool wasSent, u32 about = 0, std::span<const VnShare> given = {});       // see VnRequest::Sent

    VnRequest m_request;

private:
    void Deal();
    void UpdateDeal() const { Enable(CHILD_DEAL, m_isPossible && MayOrder(Chosen())); }

    bool m_isPossible = false;
};

// Whether so much gold can be named in a request.
constexpr bool VnFitsRequest(u64 gold) { return gold <= UINT32_MAX; }
