/*
 * Draws the picture buttons that filter what a vendor shows. One class template serves both kinds:
 * its argument supplies the sheets, the order of the cells and the tooltip, while the template
 * keeps the value and handles the messages. VN_FILTER_SET changes the value, which picks the
 * tooltip at once and the cell at the next draw. The checked and highlighted states belong to
 * CtlBtnProc, and the drawing code asks for them each time.
 */
#include "Ui/Game/Vendor/VnFilterButton.h"
#include "Engine/Frame/FrInput.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/GmApi.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/Game/Skill/GmSkHelpers.h"
#include "Ui/UiPage.h"

namespace {

constexpr ImgSize CELL = {32, 32}, SHEET = {256, 128};
constexpr UiSheet SELECTION = {152641, CELL};

// The sheet has two cells for each of the VALUES (normal and highlighted), and then two for all other values.
struct Professions {
    static constexpr UiSheet IMAGES = {152638, SHEET, CELL}, HOVER = {152639, CELL, CELL, UiSheet::GLOW};
    // The order is that of the cells in the sheet, so the position of a value picks its picture,
    // not the value itself. Profession 5 is at index 2 and uses cells 4 and 5.
    static constexpr u32 VALUES[] = {1, 2, 5, 6, 4, 3, 7, 8, 10, 9};
    static const char16_t* GetTooltip(u32 profession) { return GmSkProfessionText(profession); }
};

struct Tags {
    static constexpr UiSheet IMAGES = {152635, SHEET, CELL}, HOVER = {152636, CELL, CELL, UiSheet::GLOW};
    // These 12 values take cells 0 to 23, and other values use 24 and 25. The sheet holds 8 x 4 =
    // 32 cells, so there is room for 15 values at most.
    static constexpr u32 VALUES[] = {0, 27, 2, 15, 5, 26, 32, 35, 36, 40, 12, 22};

    // Each tag selects two classes of upgrades, usually the prefixes and the suffixes for one type of item.
    struct UpgradeClass { u32 tag, itemClass; };
    struct UpgradeClasses { UpgradeClass first, second; };
    static UpgradeClasses GetClasses(u32 tag) {
        enum : u32 { ARMOR = 0, FOCUS = 12, SHIELD = 24, INSCRIPTIONS = 40 };
        switch (tag) {
        // The suffix comes first here, unlike in the default case, and the tooltip lists the names
        // in this order.
        case ARMOR: return {{ARMOR, ITEM_SUFFIX}, {ARMOR, ITEM_PREFIX}};
        // One button covers the suffixes of two tags: 12 selects those of 12 and of 24.
        case FOCUS: return {{FOCUS, ITEM_SUFFIX}, {SHIELD, ITEM_SUFFIX}};
        case INSCRIPTIONS: return {{INSCRIPTIONS, ITEM_PREFIX}, {INSCRIPTIONS, ITEM_INSCRIPTION}};
        default: return {{tag, ITEM_PREFIX}, {tag, ITEM_SUFFIX}};
        }
    }
    // Names the classes of upgrades that the tag selects, one on each line. Returns null if they have no names.
    static const char16_t* GetTooltip(u32 tag) {
        enum : u32 { TEXT_LINE = 54505, TEXT_TWO_LINES = 54506 };
        const auto [first, second] = GetClasses(tag);
        const u32 firstName = GmApiUnlockTextId(first.tag, first.itemClass);
        const u32 secondName = GmApiUnlockTextId(second.tag, second.itemClass);
        const auto encodeLine = [](u32 name) { return ItemFormatText(TEXT_LINE, TextEncodeId(name)); };
        if (firstName == TextIdNone && secondName == TextIdNone)
            return nullptr;
        if (firstName == TextIdNone)
            return encodeLine(secondName);
        // If the first class has a name, so does the second one.
        return TextEncodeIdArgs(TEXT_TWO_LINES,
                                {{TextEncoded1, encodeLine(firstName)}, {TextEncoded2, encodeLine(secondName)}});
    }
};

template <typename Type>
class Button {
public:
    explicit Button(const FrameMsg& msg) : m_frame(msg.frame) {}
    static void OnClassMessage(const FrameMsg& msg, FrameArg a) { UiCtlAnswerBase(msg, a, CtlBtnProc); }

    intptr_t OnMessage(const FrameMsg& msg, FrameArg a, FrameArg b) {
        switch (msg.message) {
        // Creation goes on to the default procedure, while the cases that return are finished
        // here.
        case FRAME_MSG_CREATE: FrameSetTooltipPlacement(m_frame, FRAME_TIP_TOP, FRAME_TIP_BOTTOM, {}); break;
        case FRAME_MSG_DRAW_PART: Draw(a.Ref<FrameDrawPartMsg>()); return 0;
        case FRAME_MSG_MEASURE: *a.Ref<FrameMeasureMsg>().size = {f32(CELL.width), f32(CELL.height)}; return 0;
        case VN_FILTER_GET: return CtlAnswer(b, m_value);
        case VN_FILTER_SET:
            m_value = a.U32();
            if (const char16_t* tooltip = Type::GetTooltip(m_value))
                UiTipSetText(m_frame, tooltip);
            FrameInvalidate(m_frame);
            return 0;
        }
        return FrameDefaultProc(msg, a, b);
    }

private:
    void Draw(const FrameDrawPartMsg& draw) const {
        constexpr s32 buttonPart = 0;                   // the other parts aren't visible
        if (draw.part != buttonPart)
            return;
        // A value that isn't listed gives the number of VALUES as its index, which leads to the
        // two cells after the last pair. Profession 0 gets index 10 and so cell 20, or 21 when
        // highlighted.
        const u32 valueIndex = u32(std::ranges::find(Type::VALUES, m_value) - Type::VALUES);
        u32 cell = 2 * valueIndex;
        if (FrameSendMessage(m_frame, CTL_BTN_IS_HIGHLIGHTED))
            ++cell;
        // The last argument is the layer: the picture is lowest, then the selection, then the glow
        // under the mouse.
        Type::IMAGES.Draw(m_frame, draw.rect, cell, 0);
        if (FrameSendMessage(m_frame, CTL_BTN_IS_CHECKED))
            SELECTION.Draw(m_frame, draw.rect, 0, 1);
        if (FrameIsMouseOver(m_frame))
            Type::HOVER.Draw(m_frame, draw.rect, 0, 2);
    }

    const HFrame m_frame;
    u32 m_value = 0;
};

}  // namespace

intptr_t VnProfessionButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return TCtlInstance<Button<Professions>>::Proc(msg, a, b);
}
intptr_t UnlockTagButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return TCtlInstance<Button<Tags>>::Proc(msg, a, b);
}
