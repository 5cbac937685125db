#pragma once
#include "Ui/Store/StoreCart.h"
#include "Ui/Store/StoreFiles.h"
#include "Ui/UiMesh.h"
#include "Ui/UiPage.h"

// Functions and controls for the pages of the store.

constexpr f32 STORE_FADE_SECONDS = 0.25f, STORE_GAP = 8;

StoreCart& StoreGetCart();                        // of the open store
void StoreClickSound();

const char16_t* StoreAmountText(u32 currency, f32 amount);
const char16_t* StorePriceText(const StorePrice& price);          // with markup

struct StoreImage {
    u32 file = 0;
    FrameSize size;
    Rect part = UI_WHOLE_TEXTURE;                 // texture coordinates
};
// Returns an image that only fills the upper left part of its texture.
constexpr StoreImage StoreImageInTexture(u32 file, FrameSize size, FrameSize textureSize) {
    return {file, size, {0, 0, size.width / textureSize.width, size.height / textureSize.height}};
}
StoreImage StoreGetCover(u32 entry, f32 height);
void StoreDrawImage(HFrame frame, const FrameRect& rect, u32 file, u32 layer, const Rect& part = UI_WHOLE_TEXTURE,
                    UiBlend blend = UI_BLEND_OVER);
constexpr Rect STORE_MIRRORED = {1, 0, 0, 1};     // texture coordinates for drawing an image mirrored
void StoreDrawHighlight(HFrame frame, const FrameRect& rect, u32 layer);
void StoreSetImage(HFrame image, const StoreImage& newImage);

// Add these procedures to a frame with FrameAddProc.
intptr_t StoreBorderProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 STORE_BORDER_CART = 1;              // flag
intptr_t StoreHoverFrameProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// An icon with a label. Clicks on it send CTL_BTN_NOTIFY_CLICK.
HFrame StoreTabCreate(HFrame parent, u32 id, StoreFile icon, u32 text);
enum : u32 { STORE_TAB_SET_PULSE = 65, STORE_TAB_SET_SELECTED = 66 };             // a: on or off

// The amounts of a quote or a purchase.
intptr_t StoreOrderSummaryProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 STORE_SUMMARY_SET = 64;             // a: GcStorePaymentResult

// Shows an image that flies along a curved path from one position in its parent to another, and then disappears.
void StoreFlyImage(HFrame parent, u32 id, const StoreImage& image, const FrameRect& from, const FrameRect& to);

// The characters that an edit box accepts.
enum StoreFilter : u32 {
    STORE_FILTER_NONE = 0, STORE_FILTER_DIGITS = 1, STORE_FILTER_ALPHANUMERIC = 2, STORE_FILTER_NO_SPACES = 3,
};

class CStorePage : public CUiPage {
public:
    void OnTimer(const FrameTimerMsg& timer) override;

protected:
    ~CStorePage() = default;

    void FocusAfterLayout(u32 id);                // frames can't get the focus before they are laid out
    HFrame AddLabel(u32 id, u32 text, u32 font = UI_FONT_BODY, u32 style = 0);
    HFrame AddMarkup(u32 id, const char16_t* encoded, u32 font = UI_FONT_BODY, u32 style = 0);
    HFrame AddImage(u32 id, const StoreImage& image);
    HFrame AddSeparator(u32 id);                  // place it over the full width
    HFrame AddFilteredEdit(u32 id, u32 capacity, StoreFilter filter, u32 style = 0);
    // Shows "Please wait" in front of everything. With a request type, the box can cancel requests of that type.
    void   AddWaitBox(u32 id, u32 requestType = 0);
    HFrame AddList(u32 id);                       // creates a view with a frame list, and returns the list

private:
    static constexpr u32 TIMER_FOCUS = 9;
    u32 m_childToFocus = 0;
};

struct OsCalendarTime;
OsCalendarTime StoreGetToday();
