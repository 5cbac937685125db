#pragma once
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlDef.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Controls/DlgMsg.h"
#include "Engine/Controls/Margins.h"
#include "Engine/Text/Text.h"
#include "Ui/UiCtlInstance.h"
#include "Ui/UiPalette.h"
#include "Ui/UiSheet.h"

#include <optional>

// Places children one after another, or only measures the space that they need. So one function describes both the
// layout and the size of a page.
class UiPlacer {
public:
    static constexpr u32 STACK = MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_HEIGHT;        // below the last child
    static constexpr u32 STACK_WIDE = MARGINS_FULL_WIDTH | MARGINS_TOP | MARGINS_TAKE_HEIGHT;
    static constexpr u32 STACK_CENTRED = MARGINS_CENTRE | MARGINS_TOP | MARGINS_TAKE_HEIGHT;
    static constexpr u32 ROW = MARGINS_LEFT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH;        // right of the last child

    UiPlacer(FrameSize availableSize, bool isMeasuring)
        : remaining{0, 0, availableSize.width, availableSize.height}, isMeasuring(isMeasuring) {}

    FrameSize Place(HFrame frame, u32 flags, MarginsSize size = {});      // a hidden frame, or 0, takes no space
    void AddGap(u32 sides, f32 amount) { MarginsShrinkMeasure(sides, remaining, amount, totalSize); }
    void PlaceButtons(std::initializer_list<HFrame> fromTheRight, f32 minWidth);      // a row at the bottom

    FrameRect remaining;
    FrameSize totalSize;                          // the measured size
    const bool isMeasuring;
};

// The base class of all windows and pages. UiCtlInstance.h describes how they handle messages.
class CUiPage : public CUiCtl {
public:
    void OnLayoutChildren(const FrameClientSizeMsg& size) override;
    void OnMeasure(const FrameMeasureMsg& measure) override;

protected:
    static constexpr u32 SIZES = FRAME_STYLE_RELAYOUT_PARENT | FRAME_STYLE_RESIZE_PARENT;    // style of placed children
    // For UiPlacer: all the remaining space, and the remaining width of a row
    static constexpr u32 FILL = MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT;
    static constexpr u32 ROW_REST = MARGINS_FULL_WIDTH | MARGINS_CENTRE | MARGINS_TAKE_WIDTH;
    static constexpr u32 ROW_RIGHT = MARGINS_RIGHT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH;
    static MarginsSize ExactSize(f32 width, f32 height) {
        return {MARGINS_WIDTH_EXACT | MARGINS_HEIGHT_EXACT, std::max(width, 0.f), std::max(height, 0.f)};
    }

    ~CUiPage() = default;
    virtual void Arrange(UiPlacer& placer) {}     // for pages without a form
    // If the form exists, uses it instead of Arrange. The form places the children by their names, and also determines
    // the size of the page if that depends on its content.
    void ApplyForm(const char16_t* name);
    bool HasForm() const { return m_hasForm; }
    void Rearrange() const;                       // call it when the required size has changed

    HFrame Child(u32 id) const { return FrameGetChild(frame, id); }
    bool IsAlive() const { return FrameIsValid(frame) && !FrameIsDestroying(frame); }
    bool HasStyle(u32 style) const { return FrameTestStyle(frame, style); }
    f32  FontHeight() const { return FrameGetFontHeight(frame); }

    // These ignore children that don't exist.
    intptr_t Send(u32 id, u32 message, FrameArg a = {}, FrameArg b = {}) const;
    void Close(u32 id) const;
    void Show(u32 id, bool shown) const;
    void Enable(u32 id, bool enabled) const;
    bool IsShown(u32 id) const { return Child(id) && FrameIsShown(Child(id)); }

    // Registers the frame for messages whose handlers require it. Those in Messages() are registered automatically.
    void RegisterMessages(std::initializer_list<u32> messages) const;
    void HandleDialogKeys() const;                // Enter and Escape work in a UI_DIALOG even without the focus
    void EnableMouse(bool enable) const { FrameSetMouseFlags(frame, enable ? u32(FRAME_MOUSE_DEFAULT) : 0, ~0u); }
    void EnableChildren(bool enable) const;
    // Notifies the parent, then closes the page unless the parent has already done that.
    void Finish(u32 code, FrameArg a = {});

    // These functions create a child. All except AddEdit and AddList add SIZES to its style.
    HFrame Add(u32 id, FrameProc procedure, u32 style = 0, FrameArg param = {}, const char16_t* name = nullptr);
    HFrame AddButton(u32 id, u32 text, u32 style = 0, const char16_t* name = nullptr);
    HFrame AddText(u32 id, const char16_t* encodedOrNull, u32 style = 0, const char16_t* name = nullptr);
    HFrame AddLine(u32 id, const char16_t* encodedOrNull, u32 style = 0, const char16_t* name = nullptr);
    HFrame AddMarkup(u32 id, const char16_t* encodedOrNull, u32 style = 0, const char16_t* name = nullptr);
    HFrame AddEdit(u32 id, u32 capacity, u32 style = 0, const char16_t* name = nullptr);
    HFrame AddIcon(u32 id, const UiSheetCell& cell, u32 style = 0);
    HFrame AddList(u32 id, FrameProc list, u32 listStyle = 0, const char16_t* name = nullptr);    // in a bordered view
    HFrame GetList(u32 viewId) const;

    HFrame Ask(u32 id, const char16_t* question) const;           // UiAsk in this page

    // Call this after sending a request to a server. Disables the page and creates a "Connecting" box as its child
    // `id`, which becomes visible if the answer takes a while. OnEvent gets the answer and must close the box. With a
    // request type, the player can cancel requests of that type in the box.
    void WaitForServer(u32 id, u32 requestType = 0);

private:
    bool m_hasForm = false;
};

constexpr UiBase UI_DIALOG = {CtlDefProc};        // Enter, Escape and Tab work as in a dialog

// Shows a message box as the parent's child `id`, replacing the last one. The style selects the buttons and the icon;
// the buttons get their default labels. The parent gets DLG_MSG_NOTIFY_YES and so on.
constexpr u32 UI_ASK_YES_NO = DLG_MSG_HAS_YES | DLG_MSG_HAS_NO | DLG_MSG_ICON_1;
constexpr u32 UI_ASK_OK_CANCEL = DLG_MSG_HAS_OK | DLG_MSG_HAS_CANCEL | DLG_MSG_ICON_2;
constexpr u32 UI_ASK_OK = DLG_MSG_HAS_OK | DLG_MSG_ICON_2;
HFrame UiAsk(HFrame parent, u32 id, const char16_t* question, u32 style = UI_ASK_YES_NO | FRAME_STYLE_MODAL);
void UiLabelButtons(HFrame box);                  // default labels, for a UiDlgFrameProc that was created directly

// For frames that only display something: the frame behind gets the mouse instead.
inline HFrame UiIgnoreMouse(HFrame frame) {
    FrameSetMouseFlags(frame, 0, ~0u);
    return frame;
}

enum UiText : u32 {                               // common labels and strings
    UI_TEXT_EMPTY = 1, UI_TEXT_OK = 23, UI_TEXT_CANCEL, UI_TEXT_YES, UI_TEXT_NO, UI_TEXT_BACK, UI_TEXT_NEXT,
    UI_TEXT_SOMEBODY = 704,
};

// Text styles by their purpose.
enum UiFont : u32 { UI_FONT_BODY, UI_FONT_EMPHASIS, UI_FONT_FAINT, UI_FONT_LABEL = 7, UI_FONT_HEADING, UI_FONT_BANNER };
void UiStyleText(HFrame text, u32 font, std::optional<GrColor> color = {}, u32 effects = 0);

// Draws an entire image from the content archive into a rectangle.
void UiDrawImage(HFrame frame, const FrameRect& rect, u32 file, const ImgSize& size, u32 layer);
inline bool UiIsBuilding(const FrameContentMsg& content, u32 layer) { return content.layers & 1u << layer; }

// Draws a shadow along the bottom of a screen, behind its buttons.
void UiDrawBottomShadow(HFrame screen, const FrameContentMsg& content);

bool UiIsFileAvailable(u32 file);                 // false: it has to be downloaded first

// Fades a frame from its current opacity to `alpha`.
void UiFadeTo(HFrame frameOrNone, f32 alpha, f32 seconds);
