#pragma once
#include "Ui/UiPage.h"

#include <functional>

// What the windows about the account have in common, and their pages.

// Over the whole screen: a title, and a row of buttons.
class CActWindow : public CUiPage {
public:
    void OnContentBuilt(const FrameContentMsg& content) override { UiDrawBottomShadow(frame, content); }
    void OnEnable(bool enabled) override { EnableChildren(enabled); }

protected:
    ~CActWindow() = default;
    void SetTitle(u32 childId, u32 text);
    void Leave();                                 // fades, and tells the owner
};

// A panel with a band of colour at its top. The bits choose the picture and its tint.
enum : u32 { ACT_BANNER_SECOND = 0x1, ACT_BANNER_COOL = 0x4, ACT_BANNER_MUTED = 0x8 };
void ActAddBanner(HFrame page, u32 bits);
enum : u32 { ACT_FILE_BANNER = 191398, ACT_FILE_BANNER_SECOND = 191400, ACT_FILE_WELCOME = 192400 };

// Both tell after each change whether they are complete.
intptr_t ActCrEmailProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t ActCrAddressProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {
    ACT_PAGE_GET = 64,                            // a: LoginCredentials from the first, GcDetails from the second
    ACT_PAGE_SET = 65,                            // a: GcDetails
};
enum : u32 { ACT_PAGE_NOTIFY_COMPLETE = 6, ACT_PAGE_NOTIFY_INCOMPLETE = 7 };

// What the account holds.
intptr_t ActEdContentProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 ACT_CONTENT_NOTIFY_STORE = 6;

struct ActHoldings {
    s32 region;
    u32 kind;
    u64 content, features;
    std::function<u32(u16 product)> count;

    static ActHoldings OfAccount();
    u32 ExplainNothing() const;                   // a text: why there is no campaign to play
};
struct ActContentLine {
    u32 text, argument = 0, count = 0;            // the argument is a text too
    bool operator==(const ActContentLine&) const = default;
};
struct ActContentLists { std::vector<ActContentLine> major, minor; };
ActContentLists ActListContent(const ActHoldings& account);
