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

// Places children one after another, or only adds up the room that they need: one description serves for both.
class UiPlacer {
public:
    static constexpr u32 STACK = MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_HEIGHT;        // below the last one
    static constexpr u32 STACK_WIDE = MARGINS_FULL_WIDTH | MARGINS_TOP | MARGINS_TAKE_HEIGHT;
    static constexpr u32 STACK_CENTRED = MARGINS_CENTRE | MARGINS_TOP | MARGINS_TAKE_HEIGHT;
    static constexpr u32 ROW = MARGINS_LEFT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH;        // right of the last one

    UiPlacer(FrameSize room, bool onlyMeasures) : remaining{0, 0, room.width, room.height}, isMeasuring(onlyMeasures) {}

    FrameSize Place(HFrame frame, u32 flags, MarginsSize size = {});      // a hidden frame or none takes no room
    void AddGap(u32 sides, f32 amount) { MarginsShrinkMeasure(sides, remaining, amount, totalSize); }
    void PlaceButtons(std::initializer_list<HFrame> fromTheRight, f32 minWidth);      // a row at the bottom

    FrameRect remaining;
    FrameSize totalSize;                          // of what was measured
    const bool isMeasuring;
};

// What every window and page is written on: see UiCtlInstance.h for what it hears.
class CUiPage : public CUiCtl {
public:
    void OnLayoutChildren(const FrameClientSizeMsg& size) override;
    void OnMeasure(const FrameMeasureMsg& measure) override;

protected:
    static constexpr u32 SIZES = FRAME_STYLE_SIZE_PARENT | FRAME_STYLE_SIZE_PARENTS;      // style of placed children
    // For UiPlacer: all that is left, and the rest of a row
    static constexpr u32 FILL = MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT;
    static constexpr u32 ROW_REST = MARGINS_FULL_WIDTH | MARGINS_CENTRE | MARGINS_TAKE_WIDTH;
    static constexpr u32 ROW_RIGHT = MARGINS_RIGHT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH;
    static MarginsSize ExactSize(f32 width, f32 height) {
        return {MARGINS_WIDTH_EXACT | MARGINS_HEIGHT_EXACT, std::max(width, 0.f), std::max(height, 0.f)};
    }

    ~CUiPage() = default;
    virtual void Arrange(UiPlacer& placer) {}     // for pages without a form
    // For pages that have both: the form places the children by their names where there is one of this name, and sizes
    // the page if the content gives it a size.
    void ApplyForm(const char16_t* name);
    bool HasForm() const { return m_hasForm; }
    void Rearrange() const;                       // what it needs has changed

    HFrame Child(u32 id) const { return FrameGetChild(frame, id); }
    bool IsAlive() const { return FrameIsValid(frame) && !FrameIsDestroying(frame); }
    bool HasStyle(u32 style) const { return FrameTestStyle(frame, style); }
    f32  FontHeight() const { return FrameGetFontHeight(frame); }

    // These let a child pass that isn't there.
    intptr_t Send(u32 id, u32 message, FrameArg a = {}, FrameArg b = {}) const;
    void Close(u32 id) const;
    void Show(u32 id, bool shown) const;
    void Enable(u32 id, bool enabled) const;
    bool IsShown(u32 id) const { return Child(id) && FrameIsShown(Child(id)); }

    // For the operations that say so. The list of messages registers by itself.
    void RegisterMessages(std::initializer_list<u32> messages) const;
    void HandleDialogKeys() const;                // Enter and Escape reach a UiDialog even without the focus
    void EnableMouse(bool takes) const { FrameSetMouseFlags(frame, takes ? u32(FRAME_MOUSE_DEFAULT) : 0, ~0u); }
    void EnableChildren(bool enable) const;
    // Tells the parent, and goes unless the parent has seen to that.
    void Finish(u32 code, FrameArg a = {});

    HFrame Add(u32 id, FrameProc procedure, u32 style = 0, FrameArg param = {}, const char16_t* name = nullptr);
    HFrame AddButton(u32 id, u32 text, u32 style = 0, const char16_t* name = nullptr);
    HFrame AddText(u32 id, const char16_t* codedOrNull, u32 style = 0, const char16_t* name = nullptr);
    HFrame AddLine(u32 id, const char16_t* codedOrNull, u32 style = 0, const char16_t* name = nullptr);
    HFrame AddMarkup(u32 id, const char16_t* codedOrNull, u32 style = 0, const char16_t* name = nullptr);
    HFrame AddEdit(u32 id, u32 capacity, u32 style = 0, const char16_t* name = nullptr);
    HFrame AddIcon(u32 id, const UiSheetCell& cell, u32 style = 0);
    HFrame AddList(u32 id, FrameProc list, u32 listStyle = 0, const char16_t* name = nullptr);    // in a framed view
    HFrame GetList(u32 viewId) const;

    HFrame Ask(u32 id, const char16_t* question) const;           // UiAsk in this page

    // After a question to a server: the page is disabled and hears the answer in OnEvent, which closes this child. It
    // is a box that shows itself when the answer takes long, and cancels requests of this type if there is one.
    void WaitForServer(u32 id, u32 requestType = 0);

private:
    bool m_hasForm = false;
};

// The procedure of a page in which Enter, Escape and Tab work as in a dialog.
template <typename T>
intptr_t UiDialog(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstanceOn<T>(CtlDefProc, msg, a, b); }

// A box in the place of the parent's last child of that id. The style chooses its buttons and its sign; they have their
// usual labels. The parent hears DLG_MSG_NOTIFY_YES and so on.
constexpr u32 UI_ASK_YES_NO = DLG_MSG_HAS_YES | DLG_MSG_HAS_NO | DLG_MSG_ICON_1;
constexpr u32 UI_ASK_OK_CANCEL = DLG_MSG_HAS_OK | DLG_MSG_HAS_CANCEL | DLG_MSG_ICON_2;
constexpr u32 UI_ASK_OK = DLG_MSG_HAS_OK | DLG_MSG_ICON_2;
HFrame UiAsk(HFrame parent, u32 id, const char16_t* question, u32 style = UI_ASK_YES_NO | FRAME_STYLE_MODAL);
void UiLabelButtons(HFrame box);                  // the usual labels, for a UiDlgFrameProc that was made otherwise

// Of a frame that only shows something: the mouse goes through it.
inline HFrame UiIgnoreMouse(HFrame frame) {
    FrameSetMouseFlags(frame, 0, ~0u);
    return frame;
}

enum UiText : u32 {                               // the labels and texts that are everywhere
    UI_TEXT_EMPTY = 1, UI_TEXT_OK = 23, UI_TEXT_CANCEL, UI_TEXT_YES, UI_TEXT_NO, UI_TEXT_BACK, UI_TEXT_NEXT,
    UI_TEXT_SOMEBODY = 704,
};

// Text styles, by what they are for.
enum UiFont : u32 { UI_FONT_BODY, UI_FONT_EMPHASIS, UI_FONT_FAINT, UI_FONT_LABEL = 7, UI_FONT_HEADING, UI_FONT_BANNER };
void UiStyleText(HFrame text, u32 font, std::optional<GrColor> color = {}, u32 effects = 0);

// A whole picture of the archive over a rectangle.
void UiDrawImage(HFrame frame, const FrameRect& rect, u32 file, const ImgSize& size, u32 layer);
inline bool UiIsBuilding(const FrameContentMsg& content, u32 layer) { return content.layers & 1u << layer; }

// A shadow along the bottom of a whole screen, for its buttons.
void UiDrawBottomShadow(HFrame screen, const FrameContentMsg& content);

bool UiIsFileAvailable(u32 file);                 // it need not be fetched

// From wherever its opacity is now.
void UiFadeTo(HFrame frameOrNone, f32 alpha, f32 seconds);
