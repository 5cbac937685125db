#pragma once
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlDef.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Controls/Margins.h"
#include "Engine/Text/Text.h"
#include "Ui/UiCtlInstance.h"

#include <optional>

// Places children one after another, or only adds up the room that they need: one description serves for both.
class UiPlacer {
public:
    static constexpr u32 STACK = MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_HEIGHT;        // below the last one
    static constexpr u32 STACK_WIDE = MARGINS_FULL_WIDTH | MARGINS_TOP | MARGINS_TAKE_HEIGHT;
    static constexpr u32 STACK_CENTRED = MARGINS_CENTRE | MARGINS_TOP | MARGINS_TAKE_HEIGHT;
    static constexpr u32 ROW = MARGINS_LEFT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH;        // right of the last one

    UiPlacer(FrameSize room, bool onlyMeasures) : left{0, 0, room.width, room.height}, measures(onlyMeasures) {}

    FrameSize Place(HFrame frame, u32 flags, MarginsSize size = {});      // a hidden frame or none takes no room
    void Gap(u32 sides, f32 amount) { MarginsShrinkMeasure(sides, left, amount, total); }
    void Buttons(std::initializer_list<HFrame> fromTheRight, f32 leastWidth);         // a row at the bottom

    FrameRect left;
    FrameSize total;                              // of what was measured
    const bool measures;
};

// A window that is made of the usual controls.
class CUiPage : public CUiCtl {
public:
    void OnLayoutChildren(const FrameClientSizeMsg& size) override;
    void OnMeasure(const FrameMeasureMsg& measure) override;

protected:
    static constexpr u32 SIZES = FRAME_STYLE_SIZE_PARENT | FRAME_STYLE_SIZE_PARENTS;      // style of placed children

    ~CUiPage() = default;
    virtual void Arrange(UiPlacer& placer) {}     // for pages without a form

    HFrame Child(u32 id) const { return FrameGetChild(frame, id); }
    bool IsAlive() const { return FrameIsValid(frame) && !FrameIsDestroying(frame); }
    void Close(u32 id) {
        if (HFrame child = Child(id))
            FrameDestroy(child);
    }
    intptr_t Send(u32 id, u32 message, FrameArg a = {}, FrameArg b = {}) const {
        return FrameSendMessage(Child(id), message, a, b);
    }
    void Hears(std::initializer_list<u32> messages) const;
    void TakeDialogKeys() const;                  // Enter and Escape reach a UiDialog even without the focus
    void EnableChildren(bool enable) const;
    // Tells the parent, and goes unless the parent has seen to that.
    void Finish(u32 code, FrameArg a = {});

    HFrame AddButton(u32 id, u32 text, u32 style = 0, const char16_t* name = nullptr);
    HFrame AddText(u32 id, const char16_t* codedOrNull, u32 style = 0, const char16_t* name = nullptr);
    HFrame AddEdit(u32 id, u32 capacity, u32 style = 0, const char16_t* name = nullptr);
};

// The procedure of a page in which Enter, Escape and Tab work as in a dialog.
template <typename T>
intptr_t UiDialog(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE)
        a.Ref<FrameProcQuery>().baseProc = CtlDefProc;
    return UiCtlInstance<T>(msg, a, b);
}

// Text styles, by what they are for.
enum UiFont : u32 { UI_FONT_BODY, UI_FONT_EMPHASIS, UI_FONT_FAINT, UI_FONT_LABEL = 7, UI_FONT_HEADING, UI_FONT_BANNER };
constexpr GrColor UI_COLOR_LABEL = 0xFFFFEAB8;
void UiStyleText(HFrame text, u32 font, std::optional<GrColor> color = {}, u32 effects = 0);

// A whole picture of the archive over a rectangle.
void UiDrawPicture(HFrame frame, const FrameRect& rect, u32 file, const ImgSize& size, u32 layer);
inline bool UiIsBuilding(const FrameContentMsg& content, u32 layer) { return content.layers & 1u << layer; }

// A shadow along the bottom of a whole screen, for its buttons.
void UiDrawFoot(HFrame screen, const FrameContentMsg& content);

bool UiIsFileThere(u32 file);                     // it need not be fetched

// From wherever its opacity is now.
void UiFadeTo(HFrame frameOrNone, f32 alpha, f32 seconds);
