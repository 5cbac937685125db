#pragma once
#include "Ui/Game/Vendor/VnFrame.h"
#include "Ui/Game/Vendor/VnRewardPoints.h"
#include "Ui/UiPage.h"

// What the player asks of those who teach and unlock goes as an answer of the conversation, with a number added.
enum VnAnswer : u32 {
    VN_ANSWER_LEARN = 0x0A000000, VN_ANSWER_HERO = 0x0E000000, VN_ANSWER_ITEMS = 0x0F000000,
    VN_ANSWER_SKILLS = 0x10000000,
};
constexpr u32 VN_TEXT_UNLOCKED = 1076;

// A list of what can be unlocked, under a row of buttons that choose what the vendor shows. The page's own list of
// messages has the answers to its request, and ShowSelection for what changes the price or what the player can pay.
class CVnUnlockPage : public CUiPage {
public:
    void OnChildNotify(const FrameNotify& notify) override;
    void ShowSelection();
    void OnResult(FrameArg a);
    void OnDone(FrameArg a);

protected:
    enum : u32 { SUMMARY, ACCEPT, CANCEL, NOTICE, DETAIL, LIST, BALANCE, COST, HELP, FIRST_FILTER };
    struct Look {
        VendorKind kind;
        u32 acceptText, helpText;
        FrameProc filterButton;
        std::span<const u32> filters;
        f32 gapBelowFilters, minListHeight;
    };

    ~CVnUnlockPage() = default;
    void Start(const Look& look, u32 filter);       // once the list is there
    void OnListed();                                // by the server, anew

    virtual u32 Selected() const = 0;               // a number that no other entry has; 0: none
    virtual VnUnlockPrice SelectedPrice() const = 0;
    virtual void Filter(u32 value) = 0;             // empties the list and asks for another
    virtual bool Unlock() = 0;                      // whether the request was sent

private:
    void Arrange(UiPlacer& placer) override;

    const Look* m_look = nullptr;
    VnRequest m_request;
    u32 m_askedFor = 0;                             // the list shows it as unlocked some time after the purchase
};
