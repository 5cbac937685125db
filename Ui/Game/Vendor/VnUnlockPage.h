#pragma once
#include "Game/Client/AcctCli.h"
#include "Ui/Game/Vendor/VnFrame.h"
#include "Ui/Game/Vendor/VnRewardPoints.h"
#include "Ui/UiPage.h"

// Many requests are sent as an answer in the conversation with the vendor. The answer is one of these values plus what
// the request is about, such as the id of a skill or hero.
enum VnAnswer : u32 {
    VN_ANSWER_LEARN = 0x0A000000, VN_ANSWER_HERO = 0x0E000000, VN_ANSWER_ITEMS = 0x0F000000,
    VN_ANSWER_SKILLS = 0x10000000,
};
constexpr u32 VN_TEXT_UNLOCKED = 1076;

// A list of what can be unlocked, below a row of buttons that filter it.
class CVnUnlockPage : public CVnPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CVnUnlockPage::UpdatePrice>(UI_MSG_ACCOUNT_FEATURE_CHANGED, UI_MSG_COUNTER_CHANGED),
            CVnPage::Messages(),
        };
    }

    void OnChildNotify(const FrameNotify& notify) override;
    void UpdatePrice();
    void OnResult(const VendorMsg& answer) override;

protected:
    enum : u32 { SUMMARY, ACCEPT, CANCEL, NOTICE, DETAIL, LIST, BALANCE, COST, HELP, FIRST_FILTER };
    struct Settings {
        VendorKind kind;
        u32 acceptText, helpText;
        FrameProc filterButton;
        std::span<const u32> filters;
        f32 gapBelowFilters, minListHeight;
    };

    ~CVnUnlockPage() = default;
    void CreateChildren(const Settings& settings, u32 filter);      // call it when the list exists
    void OnListReceived();                          // the server has sent a new list

    virtual u32 GetSelected() const = 0;            // the id of the selected entry; 0: none
    virtual VnUnlockPrice GetSelectedPrice() const = 0;
    virtual void ApplyFilter(u32 value) = 0;        // clears the list and requests a new one
    virtual bool Unlock() = 0;                      // returns whether the request was sent

private:
    void OnAnswered() override { UpdatePrice(); }
    void Arrange(UiPlacer& placer) override;
    f32  PlaceFilters(UiPlacer row) const;          // returns their height
    void PlacePanes(UiPlacer& placer) const;

    const Settings* m_settings = nullptr;
    u32 m_lastRequested = 0;                        // the list may take a while to show it as unlocked
};
