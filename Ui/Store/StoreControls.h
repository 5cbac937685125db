#pragma once
#include "Ui/Store/StoreCart.h"
#include "Ui/Store/StoreFiles.h"
#include "Ui/UiMesh.h"
#include "Ui/UiPage.h"

// What the pages of the store share.

constexpr f32 STORE_FADE_SECONDS = 0.25f, STORE_GAP = 8;

StoreCart& StoreGetCart();                        // of the store that is open
void StoreClickSound();

const char16_t* StoreAmountText(u32 currency, f32 amount);
const char16_t* StorePriceText(const StorePrice& price);          // with markup

struct StorePicture {
    u32 file = 0;
    FrameSize size;
    Rect part = UI_WHOLE_TEXTURE;
};
StorePicture StoreCover(u32 entry, f32 height);
void StoreDrawPicture(HFrame frame, const FrameRect& rect, u32 file, u32 layer, const Rect& part = UI_WHOLE_TEXTURE,
                      UiBlend blend = UI_BLEND_OVER);
constexpr Rect STORE_MIRRORED = {1, 0, 0, 1};     // a part
void StoreDrawHighlight(HFrame frame, const FrameRect& rect, u32 layer);
void StoreSetPicture(HFrame picture, const StorePicture& shown);

// To be added to a frame.
intptr_t StoreBorderProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 STORE_BORDER_OF_CART = 1;           // flag
intptr_t StoreHoverFrameProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// A sign and a text. It notifies CTL_BTN_NOTIFY_CLICK.
HFrame StoreTabCreate(HFrame parent, u32 id, StoreFile sign, u32 text);
enum : u32 { STORE_TAB_SET_PULSE = 65, STORE_TAB_SET_CHOSEN = 66 };               // a: on or off

// The amounts of a quote or a purchase.
intptr_t StoreOrderSummaryProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 STORE_SUMMARY_SET = 64;             // a: GcStorePaymentResult

// A picture that loops from one place of its parent to another, and goes.
void StoreFlyPicture(HFrame parent, u32 id, const StorePicture& picture, const FrameRect& from, const FrameRect& to);

enum StoreFilter : u32 { STORE_ANY = 0, STORE_DIGITS = 1, STORE_LETTERS_AND_DIGITS = 2, STORE_NO_BLANKS = 3 };

class CStorePage : public CUiPage {
public:
    void OnTimer(const FrameTimerMsg& timer) override;

protected:
    ~CStorePage() = default;

    void FocusWhenSeen(u32 id);                   // what has no place on the screen yet refuses the focus
    HFrame AddLabel(u32 id, u32 text, u32 font = UI_FONT_BODY, u32 style = 0);
    HFrame AddMarkup(u32 id, const char16_t* coded, u32 font = UI_FONT_BODY, u32 style = 0);
    HFrame AddImage(u32 id, const StorePicture&   picture);
    HFrame AddSeparator(u32 id);                  // to be placed over the full width
    HFrame AddFilteredEdit(u32 id, u32 capacity, StoreFilter filter, u32 style = 0);
    // "Please wait", over everything. With a button that cancels the requests of this type, if there is one.
    void   AddWait(u32 id, u32 requestType = 0);
    HFrame AddList(u32 id);                       // a view of a frame list; the list

private:
    static constexpr u32 TIMER_FOCUS = 9;
    u32 m_toFocus = 0;
};

struct OsCalendarTime;
OsCalendarTime StoreToday();
