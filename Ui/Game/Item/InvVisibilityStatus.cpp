#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliRequest.h"
#include "Ui/Controls/UiCtlDropMenu.h"
#include "Ui/Controls/UiMenuFace.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Item/InvEquipment.h"
#include "Ui/Game/Item/ItemUi.h"

namespace {

// Each piece has two bits in the character's visibility value. The menu shows the choices in this order, which is also
// that of their icons.
constexpr u32 CHOICE_COUNT = 4;
constexpr u32 CHOICE_BITS[CHOICE_COUNT] = {0b11, 0b01, 0b10, 0b00};
// By InvVisiblePiece.
constexpr struct { u32 title, choices[CHOICE_COUNT]; } TEXTS[] = {
    {810, {812, 813, 815, 817}},
    {811, {812, 813, 814, 816}},
    {89052, {89054, 813, 814, 816}},
    {89053, {89054, 813, 814, 816}},
};

u32 GetMask(u32 piece) { return 0b11u << 2 * piece; }
u32 GetChoice(u32 piece) {
    return u32(std::ranges::find(CHOICE_BITS, CharCliGetEquipVisibility() >> 2 * piece & 0b11) - CHOICE_BITS);
}

class CVisibilityTip : public UiTipObject {
public:
    explicit CVisibilityTip(const UiTipSource& source) : m_piece(source.id) {}
    const char16_t* GetText() override {
        return ItemFormatText(TEXTS[m_piece].title, TextEncodeId(TEXTS[m_piece].choices[GetChoice(m_piece)]));
    }
    void CollectEvents(std::vector<u32>& events) override { events.push_back(UI_MSG_EQUIP_VISIBILITY); }
    bool IsInvalidatedBy(const FrameMsg& msg, FrameArg a, FrameArg) override {
        return msg.message == UI_MSG_EQUIP_VISIBILITY && a.Ref<EquipVisibilityMsg>().mask & GetMask(m_piece);
    }

private:
    const u32 m_piece;
};

// Draws the menu's button, and the icon of each entry. FrameDrawPartMsg::state is the index of the choice whose icon is
// drawn.
intptr_t IconProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr UiSheet icons = {ITEM_FILE_VISIBILITY, {128, 64}, {24, 24}};
    constexpr UiSheet button = {ITEM_FILE_VISIBILITY_BUTTON, {64, 32}, {24, 24}};
    if (UiCtlAnswerBase(msg, a, UiCtlDropMenuButtonProc))
        return 0;
    if (msg.message == FRAME_MSG_MEASURE)
        return *a.Ref<FrameMeasureMsg>().size = {24, 24}, 0;
    if (msg.message != FRAME_MSG_DRAW_PART)
        return FrameDefaultProc(msg, a, b);
    const auto& part = a.Ref<FrameDrawPartMsg>();
    const u32 layer = u32(part.layer);
    if (part.part == UI_MENU_PART_OPEN || part.part == UI_MENU_PART_CLOSED)
        button.Draw(msg.frame, part.rect, part.part == UI_MENU_PART_OPEN, layer);
    else if (part.part == UI_MENU_PART_HIGHLIGHT)
        UI_SHEET_BUTTON_GLOW.Draw(msg.frame, part.rect, 0, layer);
    else if (part.part == UI_MENU_PART_ICON_OPEN || part.part == UI_MENU_PART_ICON_CLOSED)
        icons.Draw(msg.frame, part.rect, 2 * u32(part.state) + (part.part == UI_MENU_PART_ICON_OPEN), layer);
    return 0;
}

class CVisibility : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        m_piece = param.U32();
        const UiDropMenuButton button = {IconProc, GetChoice(m_piece)};
        FrameCreate(frame, FRAME_STYLE_FILL, CHILD_MENU, UiCtlDropMenuProc, &button);
        UiTipSetObject(HFrame(Send(CHILD_MENU, UI_MENU_GET_BUTTON)), {UiTipMake<CVisibilityTip>, m_piece});
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == UI_MENU_NOTIFY_CHOSEN && notify.a.U32() != GetChoice(m_piece))
            CharCliSendEquipVisibility(CHOICE_BITS[notify.a.U32()] << 2 * m_piece, GetMask(m_piece));
        if (notify.code != UI_MENU_NOTIFY_FILL)
            return;
        for (u32 choice = 0; choice < CHOICE_COUNT; ++choice) {
            const UiDropMenuItem entry = {choice, TextEncodeId(TEXTS[m_piece].choices[choice]), IconProc, choice};
            Send(CHILD_MENU, UI_MENU_ADD, &entry);
        }
    }
    intptr_t OnChanged(FrameArg, FrameArg) { return Send(CHILD_MENU, UI_MENU_SET_STATE, GetChoice(m_piece)); }
    static constexpr UiMessage<CVisibility> MESSAGES[] = {{UI_MSG_EQUIP_VISIBILITY, &CVisibility::OnChanged}};

private:
    static constexpr u32 CHILD_MENU = 0;
    u32 m_piece = INV_PIECE_CAPE;
};

}  // namespace

intptr_t InvVisibilityStatusProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CVisibility>(msg, a, b);
}
