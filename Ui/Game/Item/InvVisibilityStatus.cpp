#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliRequest.h"
#include "Ui/Controls/UiCtlDropMenu.h"
#include "Ui/Controls/UiMenuFace.h"
#include "Ui/Controls/UiTip.h"
#include "Ui/Game/Item/InvEquipment.h"
#include "Ui/Game/Item/ItemUi.h"

namespace {

// The character's visibility value has two bits for each piece of equipment. Both the menu's entries and the icons are
// in the order of CHOICE_BITS.
constexpr u32 CHOICE_COUNT = 4;
constexpr u32 CHOICE_BITS[CHOICE_COUNT] = {0b11, 0b01, 0b10, 0b00};
// By InvVisiblePiece.
constexpr struct { u32 title, choices[CHOICE_COUNT]; } TEXTS[] = {
    {810, {812, 813, 815, 817}},
    {811, {812, 813, 814, 816}},
    {89052, {89054, 813, 814, 816}},
    {89053, {89054, 813, 814, 816}},
};

// The visibility value has two bits per piece of equipment, starting with the lowest.
u32 GetShift(u32 piece) { return 2 * piece; }
u32 GetMask(u32 piece) { return 0b11u << GetShift(piece); }
// Returns the index of the current choice.
u32 GetChoice(u32 piece) {
    const u32 bits = CharCliGetEquipVisibility() >> GetShift(piece) & 0b11;
    return u32(std::ranges::find(CHOICE_BITS, bits) - CHOICE_BITS);
}

class CVisibilityTip : public UiTipObject {
public:
    explicit CVisibilityTip(const UiTipSource& source) : m_piece(source.id) {}
    const char16_t* GetText() override {
        return ItemFormatText(TEXTS[m_piece].title, TextEncodeId(TEXTS[m_piece].choices[GetChoice(m_piece)]));
    }
    void CollectEvents(std::vector<u32>& events) override { events.push_back(UI_MSG_EQUIP_VISIBILITY); }
    bool IsInvalidatedBy(const FrameMsg& msg, FrameArg a, FrameArg) override {
        return msg.message == UI_MSG_EQUIP_VISIBILITY && UI_MSG_EQUIP_VISIBILITY.Read(a).mask & GetMask(m_piece);
    }

private:
    const u32 m_piece;
};

constexpr FrameSize ICON_SIZE = {24, 24};

// Draws a part of the menu's button, or the icon of an entry. FrameDrawPartMsg::state is the index of the choice whose
// icon is drawn.
void DrawPart(HFrame frame, const FrameDrawPartMsg& part) {
    constexpr UiSheet icons = {ITEM_FILE_VISIBILITY, {128, 64}, {24, 24}};
    constexpr UiSheet button = {ITEM_FILE_VISIBILITY_BUTTON, {64, 32}, {24, 24}};
    enum : u32 { BUTTON_CLOSED, BUTTON_OPEN };
    const u32 layer = u32(part.layer);
    const u32 firstIcon = 2 * u32(part.state);      // each choice has two icons: for the closed and the open menu
    switch (part.part) {
    case UI_MENU_PART_CLOSED: button.Draw(frame, part.rect, BUTTON_CLOSED, layer); break;
    case UI_MENU_PART_OPEN: button.Draw(frame, part.rect, BUTTON_OPEN, layer); break;
    case UI_MENU_PART_HIGHLIGHT: UI_SHEET_BUTTON_GLOW.Draw(frame, part.rect, 0, layer); break;
    case UI_MENU_PART_ICON_CLOSED: icons.Draw(frame, part.rect, firstIcon, layer); break;
    case UI_MENU_PART_ICON_OPEN: icons.Draw(frame, part.rect, firstIcon + 1, layer); break;
    }
}

// The procedure of the menu's button and of the entries' icons.
intptr_t IconProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (UiCtlAnswerBase(msg, a, UiCtlDropMenuButtonProc))
        return 0;
    switch (msg.message) {
    case FRAME_MSG_MEASURE: *a.Ref<FrameMeasureMsg>().size = ICON_SIZE; return 0;
    case FRAME_MSG_DRAW_PART: DrawPart(msg.frame, a.Ref<FrameDrawPartMsg>()); return 0;
    }
    return FrameDefaultProc(msg, a, b);
}

class CVisibility : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CVisibility::OnChanged>(UI_MSG_EQUIP_VISIBILITY)}; }

    void OnCreate(FrameArg param) override {
        m_piece = param.U32();
        const UiDropMenuButton button = {IconProc, GetChoice(m_piece)};
        FrameCreate(frame, FRAME_STYLE_FILL, CHILD_MENU, UiCtlDropMenuProc, &button);
        UiTipSetObject(HFrame(Send(CHILD_MENU, UI_MENU_GET_BUTTON)), {UiTipMake<CVisibilityTip>, m_piece});
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code == UI_MENU_NOTIFY_CHOSEN)
            Choose(notify.a.U32());
        else if (notify.code == UI_MENU_NOTIFY_FILL)
            FillMenu();
    }
    void OnChanged() { Send(CHILD_MENU, UI_MENU_SET_STATE, GetChoice(m_piece)); }

private:
    static constexpr u32 CHILD_MENU = 0;

    void Choose(u32 choice) const {
        if (choice != GetChoice(m_piece))
            CharCliSendEquipVisibility(CHOICE_BITS[choice] << GetShift(m_piece), GetMask(m_piece));
    }
    void FillMenu() const {
        for (u32 choice = 0; choice < CHOICE_COUNT; ++choice) {
            const UiDropMenuItem entry = {choice, TextEncodeId(TEXTS[m_piece].choices[choice]), IconProc, choice};
            Send(CHILD_MENU, UI_MENU_ADD, &entry);
        }
    }

    u32 m_piece = INV_PIECE_CAPE;
};

}  // namespace

intptr_t InvVisibilityStatusProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CVisibility>(msg, a, b);
}
