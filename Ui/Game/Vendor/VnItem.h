#pragma once
#include "Ui/Controls/UiRowList.h"

// An item on a vendor's page: a row of a select list, or the pane that tells more of the chosen one. Create parameter:
// the item, or 0.
intptr_t VnItemProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { VN_ITEM_DETAIL = 0x400, VN_ITEM_PLAIN_FORM = 0x800 };      // style
enum : u32 {                                        // 64 and 65 are CTL_ITEM_DESELECTED and CTL_ITEM_SELECTED
    VN_ITEM_FORGET = 66,                            // nothing is drawn anew: hide it too
    VN_ITEM_GET = 68,                               // answers the item
    VN_ITEM_SET = 69,                               // a: the item
    VN_ITEM_SET_SHOWN_QUANTITY = 70,                // a: that its name tells; 0: its own
};
enum : u32 { VN_ITEM_NOTIFY_CLICK = 7, VN_ITEM_NOTIFY_DOUBLE_CLICK = 8 };

// What a page's own entry derives from, for TCtlInstance. Its OnMessage ends with this one; it makes its own children
// before it hands FRAME_MSG_CREATE on, and applies its form afterwards.
class CVnItem {
public:
    explicit CVnItem(const FrameMsg& msg) : m_frame(msg.frame) {}
    virtual ~CVnItem() = default;
    static void OnClassMessage(const FrameMsg& msg, FrameArg a);
    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b);

protected:
    // Named "ImgItem", "TxtDesc" (only in the pane) and "TxtName" for forms. The name keeps its colour.
    enum : u32 { CHILD_IMAGE = UI_ROW_TEXT + 1, CHILD_DESCRIPTION, CHILD_NAME, CHILD_FIRST_FREE };

    virtual void AdjustNameFlags(u32& /*flags*/) {}
    virtual void Refresh(bool isNewItem);
    virtual void SetTooltip();

    HFrame Child(u32 id) const { return FrameGetChild(m_frame, id); }
    bool IsDetail() const { return FrameTestStyle(m_frame, VN_ITEM_DETAIL); }

    const HFrame m_frame;
    u32 m_item = 0;

private:
    void CreateChildren();
    void SetItem(u32 item);
    void UpdateImage();

    u32 m_shownQuantity = 0;
};

// The answer to FRAME_MSG_PLACED: the frame's tooltip opens towards the middle of the screen.
void VnItemPlaceTooltip(HFrame frame, const FramePlacedMsg& placed);
