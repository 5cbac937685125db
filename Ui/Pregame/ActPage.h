#pragma once
#include "Ui/UiPage.h"

#include <functional>

// The base class of the windows about the account, and the pages in them.

// A window that covers the whole screen, with a title and a row of buttons.
class CActWindow : public CUiPage {
public:
    void OnContentBuilt(const FrameContentMsg& content) override { UiDrawBottomShadow(frame, content); }
    void OnEnable(bool enabled) override { EnableChildren(enabled); }

protected:
    ~CActWindow() = default;
    void SetTitle(u32 childId, u32 text);
    void Leave();                                 // fades out and notifies the parent
};

// Turns a page into a panel with a coloured band at its top. The flags select the band's image and tint.
enum : u32 { ACT_BANNER_SECOND = 0x1, ACT_BANNER_COOL = 0x4, ACT_BANNER_MUTED = 0x8 };
void ActAddBanner(HFrame page, u32 flags);
enum : u32 { ACT_FILE_BANNER = 191398, ACT_FILE_BANNER_SECOND = 191400, ACT_FILE_WELCOME = 192400 };

// Pages for creating an account: one for its name and password, and one for the player's address. After each change, a
// page reports to the parent whether it is complete.
intptr_t ActCrEmailProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t ActCrAddressProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {
    ACT_PAGE_GET = 64,                            // a: LoginCredentials (e-mail page) or GcDetails (address page)
    ACT_PAGE_SET = 65,                            // a: GcDetails
};
enum : u32 { ACT_PAGE_NOTIFY_COMPLETE = 6, ACT_PAGE_NOTIFY_INCOMPLETE = 7 };

// Lists the campaigns and extras that the account has.
intptr_t ActEdContentProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 ACT_CONTENT_NOTIFY_STORE = 6;       // the player wants to open the store

// The type of the player's account, and the products that it has bought.
enum ActAccountKind : u32 {                       // of GcGetAccountKind; Kelder and Ventaro are operators
    ACT_ACCOUNT_KELDER = 4, ACT_ACCOUNT_VENTARO = 8, ACT_ACCOUNT_KELDER_2 = 9, ACT_ACCOUNT_KELDER_3 = 13,
    ACT_ACCOUNT_BILLED_BY_TIME = 10, ACT_ACCOUNT_BILLED_BY_TIME_2 = 12,
};

struct ActHoldings {
    s32 region;
    u32 kind;
    u64 contentMask, featureMask;
    std::function<u32(u16 product)> getProductCount;

    static ActHoldings GetCurrent();
    u32 GetNoCampaignText() const;                // the number of a string: why there is no campaign to play
};
struct ActContentLine {
    u32 text, argument = 0, count = 0;            // the argument is the number of a string, too
    bool operator==(const ActContentLine&) const = default;
};
struct ActContentLists { std::vector<ActContentLine> campaigns, extras; };
ActContentLists ActListContent(const ActHoldings& account);
