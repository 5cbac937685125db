#include "Ui/Pregame/ActMatrixCard.h"
#include "Base/rtl/Random.h"
#include "Base/rtl/Str.h"
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlDef.h"
#include "Engine/Controls/CtlEdit.h"
#include "Engine/Controls/CtlText.h"
#include "Engine/Text/Text.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"

#include <algorithm>
#include <numeric>

namespace {

const char16_t* EncodeCharacter(char16_t character) {
    const char16_t text[] = {character, 0};
    return TextEncodePlain(text);
}

// Draws the player's card without its numbers, to show which of them to type.
class CCard : public CUiPage {
public:
    // The first row and column are headers: the letters A to I, and the digits 1 to 9. The three requested cells show 1
    // to 3, the order in which to type their numbers.
    void OnCreate(FrameArg param) override {
        for (u32 i = 1; i < SIDE; ++i) {
            m_cells[i][0] = {char16_t(u'0' + i), HEADER};
            m_cells[0][i] = {char16_t(u'A' + i - 1), HEADER};
        }
        const u32(&requestedCells)[3] = param.Ref<const u32[3]>();
        for (u32 i = 0; i < std::size(requestedCells); ++i) {
            const u32 cell = requestedCells[i];
            ASSERT(cell < ACT_MATRIX_CELLS);
            const u32 row = cell / ACT_MATRIX_COLUMNS + 1;        // after the headers
            const u32 column = cell % ACT_MATRIX_COLUMNS + 1;
            m_cells[row][column] = {char16_t(u'1' + i), REQUESTED};
        }
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        const f32 cellWidth = content.width / SIDE, cellHeight = content.height / SIDE;
        for (u32 row = 0; row < SIDE; ++row) {
            for (u32 column = 0; column < SIDE; ++column) {
                const f32 left = f32(column) * cellWidth, top = content.height - f32(row) * cellHeight;
                DrawCell(m_cells[row][column], {left, top - cellHeight, left + cellWidth, top}, content);
            }
        }
    }

private:
    static constexpr u32 SIDE = ACT_MATRIX_COLUMNS + 1;    // with the headers
    static constexpr GrColor HEADER = 0x7FFF0000, REQUESTED = 0x7F00FF00;
    struct Cell {
        char16_t letter = 0;
        GrColor color = 0;
    };
    Cell m_cells[SIDE][SIDE];

    void DrawCell(const Cell& cell, const FrameRect& rect, const FrameContentMsg& content) const {
        constexpr u32 backgroundLayer = 0, borderLayer = 1;
        if (cell.color && UiIsBuilding(content, backgroundLayer))
            CtlFillRect(frame, rect, cell.color, backgroundLayer);
        if (UiIsBuilding(content, borderLayer))
            UiDrawImage(frame, rect, ACT_FILE_MATRIX_CELL, {32, 32}, borderLayer);
        if (cell.letter && UiIsBuilding(content, FrameTextLayer))
            FrameAddText(frame,
                         {.text = &cell.letter, .count = 1, .rect = rect,
                          .flags = FRAME_TEXT_CENTRE | FRAME_TEXT_MIDDLE | FRAME_TEXT_SINGLE_LINE},
                         FrameTextLayer);
    }
};

enum : u32 { KEYPAD_NOTIFY_DIGIT = 6, KEYPAD_NOTIFY_CLEAR = 7 };

// A keypad whose keys are in a different order each time, so that no program can work out the digits from the positions
// of the clicks.
class CKeypad : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        for (u32 digit = 0; digit < DIGIT_COUNT; ++digit) {
            const char16_t* label = EncodeCharacter(char16_t(u'0' + digit));
            HFrame key = FrameCreate(frame, CTL_BTN_BACKGROUND, digit, UiCtlBtnProc, label);
            FrameSetDoubleClicks(key, FRAME_DOUBLE_CLICKS_ACCEPT);
        }
        constexpr u32 clearText = 61655;
        AddButton(CHILD_CLEAR, clearText);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code != CTL_BTN_NOTIFY_CLICK)
            return;
        const bool isDigit = notify.childId < DIGIT_COUNT;
        FrameNotifyParent(frame, isDigit ? KEYPAD_NOTIFY_DIGIT : KEYPAD_NOTIFY_CLEAR, notify.childId);
    }
    // Puts the keys into a new random order. In the last row, one key is on the left, and the Clear button fills the
    // remaining space.
    void OnLayoutChildren(const FrameClientSizeMsg& client) override {
        u32 positions[DIGIT_COUNT];
        std::iota(std::begin(positions), std::end(positions), 0);
        for (u32& position : positions)
            std::swap(position, positions[RandomRange(0, DIGIT_COUNT - 1)]);
        const f32 pitch = KEY_SIZE + FontHeight() / 2;      // from key to key
        for (u32 digit = 0; digit < DIGIT_COUNT; ++digit) {
            const u32 column = positions[digit] % COLUMN_COUNT, row = positions[digit] / COLUMN_COUNT;
            FrameSetRect(Child(digit), {pitch * f32(column), client.height - pitch * f32(row + 1)},
                         {KEY_SIZE, KEY_SIZE});
        }
        FrameSetRect(Child(CHILD_CLEAR), {pitch, client.height - ROW_COUNT * pitch}, {pitch + KEY_SIZE, KEY_SIZE});
    }
    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {COLUMN_COUNT * KEY_SIZE + FontHeight(), ROW_COUNT * (KEY_SIZE + FontHeight() / 2)};
    }

private:
    static constexpr u32 DIGIT_COUNT = 10;        // the child id of a key is its digit
    static constexpr u32 CHILD_CLEAR = DIGIT_COUNT;
    static constexpr u32 COLUMN_COUNT = 3, ROW_COUNT = 4;
    static constexpr f32 KEY_SIZE = 32;
};

// The dialog in which the player types the requested numbers of the card.
class CMatrixCard : public CUiPage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    void OnCreate(FrameArg param) override {
        enum : u32 { TEXT_SEND = 31, TEXT_TITLE = 58760, TEXT_HINT = 58761 };
        constexpr u32 titleFont = 7;
        FrameSetFont(AddText(CHILD_TITLE, TextEncodeId(TEXT_TITLE), 0), titleFont);
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL, CTL_BTN_CANCEL);
        AddButton(CHILD_SEND, TEXT_SEND, u32(CTL_BTN_DEFAULT) | FRAME_STYLE_DISABLED);
        HFrame code = FrameCreate(frame, CTL_EDIT_MASKED, CHILD_CODE, UiEditBoxClass);
        FrameSendMessage(code, CTL_EDIT_SET_READ_ONLY, 1);
        FrameSendMessage(code, CTL_EDIT_SET_MAX_LENGTH, CODE_CAPACITY);
        AddText(CHILD_HINT, TextEncodeId(TEXT_HINT));
        FrameCreate(frame, 0, CHILD_CARD, UiCtlInstance<CCard>, param);
        FrameCreate(frame, 0, CHILD_KEYPAD, UiCtlInstance<CKeypad>);
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_CANCEL, CTL_BTN_NOTIFY_CLICK))
            FrameNotifyParent(frame, ACT_MATRIX_NOTIFY_CANCELLED);
        else if (notify.Is(CHILD_SEND, CTL_BTN_NOTIFY_CLICK))
            SendCode();
        else if (notify.childId == CHILD_KEYPAD)
            ChangeCode(notify);
    }

private:
    enum : u32 { CHILD_TITLE, CHILD_CANCEL, CHILD_SEND, CHILD_CODE, CHILD_HINT, CHILD_CARD, CHILD_KEYPAD };
    static constexpr u32 CODE_CAPACITY = 32;

    // SendCode and ChangeCode wipe their copies of the code from memory.
    void SendCode() {
        char16_t code[CODE_CAPACITY];
        CtlEditGetText(Child(CHILD_CODE), CODE_CAPACITY, code);
        CtlEditSetText(Child(CHILD_CODE), u"");
        FrameNotifyParent(frame, ACT_MATRIX_NOTIFY_ANSWER, code);
        explicit_bzero(code, sizeof code);
    }
    void ChangeCode(const FrameNotify& key) {
        char16_t code[CODE_CAPACITY];
        CtlEditGetText(Child(CHILD_CODE), CODE_CAPACITY, code);
        if (key.code == KEYPAD_NOTIFY_DIGIT) {
            const char16_t digit[] = {char16_t(u'0' + key.a.U32()), 0};
            StrAppendW(code, digit, CODE_CAPACITY);
        } else if (key.code == KEYPAD_NOTIFY_CLEAR) {
            *code = 0;
        }
        CtlEditSetText(Child(CHILD_CODE), code);
        Enable(CHILD_SEND, *code);
        explicit_bzero(code, sizeof code);
    }

    // The card is on the left. Next to it is everything for typing the numbers.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 cardSize = 256, columnWidth = 120;
        const f32 gap = FontHeight() / 2;
        placer.AddGap(MARGINS_TOP | MARGINS_BOTTOM | MARGINS_LEFT | MARGINS_RIGHT, gap);
        placer.Place(Child(CHILD_TITLE), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, gap);
        placer.Place(Child(CHILD_CARD), MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH, ExactSize(cardSize, cardSize));
        placer.AddGap(MARGINS_LEFT, gap);
        for (u32 id : {CHILD_CANCEL, CHILD_SEND, CHILD_KEYPAD, CHILD_CODE, CHILD_HINT}) {
            placer.Place(Child(id), MARGINS_LEFT | MARGINS_BOTTOM | MARGINS_TAKE_HEIGHT,
                         {MARGINS_WIDTH_EXACT, columnWidth});
            placer.AddGap(MARGINS_BOTTOM, gap);
        }
    }
};

}  // namespace

intptr_t ActMatrixCardProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CMatrixCard>(msg, a, b);
}
