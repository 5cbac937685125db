#include "Host/HostDialog.h"

#include "Host/Direct3D/HostD3d.h"
#include "Host/HostDialogAnswers.h"
#include "Host/HostDialogLook.h"
#include "Host/HostError.h"
#include "Host/HostIme.h"
#include "Host/HostInput.h"
#include "Host/HostInternal.h"
#include "Host/HostProcess.h"
#include "Host/HostTextBox.h"
#include "Host/HostWindowState.h"

#include <cstdlib>
#include <memory>
#include <mutex>
#include <span>
#include <utility>

namespace {

constexpr u32 OK = 1, CANCEL = 2;
constexpr u32 POSTED_MESSAGE = HostMsgUser + 1;
constexpr s32 TREE_INDENT = 16;
constexpr s32 FOLDER_WIDTH = 14, FOLDER_HEIGHT = 11;   // the icon of a tree's items
constexpr s32 TREE_MARGIN_X = 4, TREE_MARGIN_Y = 3;   // between a tree's border and its rows
constexpr u32 LEFT_BUTTON = 0;

struct TreeItem {
    u32            parent;
    std::u16string text;
    void*          user;
    bool           hasChildren, isOpen = false;
};

struct TreeRow { u32 item; s32 depth; };

struct Control {
    HostControlKind kind;
    u32             id;
    HostRect        rect;
    std::u16string  text;                 // without the "&"
    size_t          mnemonic = std::u16string::npos;      // index of the underlined letter
    bool            isShown, isEnabled = true, isTicked = false;
    HostFont*       font;
    std::unique_ptr<HostTextBox> box;     // for edit controls
    std::vector<TreeItem> items;          // of a tree; items have the numbers 1, 2, ...
    u32             selectedItem = 0;
    s32             top = 0;    // first visible row of a tree

    bool IsButton() const { return kind == HostControlKind::Button || kind == HostControlKind::DefaultButton; }
    bool CanFocus() const { return isShown && isEnabled && kind != HostControlKind::Text; }
    bool IsEditable() const { return kind == HostControlKind::Edit || kind == HostControlKind::EditLines; }
    bool IsMultiLine() const { return kind == HostControlKind::EditLines || kind == HostControlKind::ReadLines; }
};

// The sizes of a dialog are relative to its font: a horizontal dialog unit is a quarter of a character's average width,
// and a vertical one is an eighth of its height. `x` and `y` are that width and height in pixels.
struct Units {
    s32 x, y;
    s32 ToPixelsX(s32 dialogUnits) const { return dialogUnits * x / 4; }
    s32 ToPixelsY(s32 dialogUnits) const { return dialogUnits * y / 8; }
};

using FontPointer = std::unique_ptr<HostFont, void (*)(HostFont*)>;

bool IsKeyMessage(u32 kind) {
    return kind == HostMsgKeyDown || kind == HostMsgKeyUp || kind == HostMsgChar || kind == HostMsgSysChar;
}

bool IsMouseMessage(u32 kind) {
    return kind == HostMsgMouseMove || kind == HostMsgButtonDown || kind == HostMsgButtonUp || kind == HostMsgWheel;
}

bool Contains(const HostRect& rect, s32 x, s32 y) {
    return x >= rect.left && x < rect.right && y >= rect.top && y < rect.bottom;
}

std::mutex& OpenDialogsLock() {
    static std::mutex& lock = *new std::mutex;
    return lock;
}

std::vector<HostDialog*>& OpenDialogs() {
    static std::vector<HostDialog*>& dialogs = *new std::vector<HostDialog*>;
    return dialogs;
}

// Returns the largest font whose letters are on average no wider than `units.x`.
HostFont* MakeFont(const Units& units) {
    static constexpr char16_t letters[] = u"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
    constexpr s32 letterCount = 52, minHeight = 10;
    const u32 maxWidth = u32(letterCount * units.x + letterCount / 2);       // up to half a pixel more for each letter
    for (s32 height = units.y;; --height) {
        HostFont* font = HostFontCreate("MS Shell Dlg", -height, false, false);
        if (height <= minHeight || HostFontWidth(font, letters, letterCount) <= maxWidth)
            return font;
        HostFontDestroy(font);
    }
}

}  // namespace

struct HostDialog {
    HostWindow*          window = nullptr;
    HostDialogProc       proc = nullptr;
    void*                user = nullptr;
    HostFont*            font = nullptr;
    std::vector<Control> controls;
    Control*             focus = nullptr;
    Control*             pressedControl = nullptr;
    Control*             hoveredControl = nullptr;
    bool                 hasEnded = false, needsDraw = true, isShiftDown = false, isCtrlDown = false;
    bool                 isError = false, hasIcon = false;     // of a message box
    bool                 hasLostFocus = false;
    s32                  result = 0;
    s32                  remainingUnits = 0;           // of the wheel's motion, less than a row

    Control* FindControl(u32 id) {
        for (Control& control : controls)
            if (control.id == id)
                return &control;
        return nullptr;
    }

    void Notify(HostDialogEvent event, u32 a = 0, u32 b = 0) {
        if (proc)
            proc(this, event, a, b, user);
    }

    // In labels, "&" underlines the next character, and "&&" is a normal "&". Edit controls show the text as it is.
    void SetLabel(Control& control, std::u16string_view text) {
        if (control.box) {
            control.box->SetText(text);
            return;
        }
        control.text.clear();
        control.mnemonic = control.text.npos;
        for (size_t i = 0; i < text.size(); ++i) {
            if (text[i] == '&' && i + 1 < text.size()) {
                ++i;
                if (text[i] != '&' && control.mnemonic == control.text.npos)
                    control.mnemonic = control.text.size();
            }
            if (text[i] != '\r')                      // line breaks are a single "\n"
                control.text += text[i];
        }
    }

    void SetFocus(Control* control) {
        focus = control;
        HostImeEnable(window, control && control->IsEditable());
        needsDraw = true;
    }

    // Focuses the next control (1) or the previous one (-1) that can have the focus.
    void MoveFocus(s32 direction) {
        const s32 count = s32(controls.size());
        // If no control has the focus, begin before the first control or after the last one.
        s32 index = direction > 0 ? -1 : count;
        if (focus)
            index = s32(focus - controls.data());
        for (s32 i = 0; i < count; ++i) {
            index = (index + direction + count) % count;
            if (controls[size_t(index)].CanFocus()) {
                SetFocus(&controls[size_t(index)]);
                if (focus->kind == HostControlKind::Edit)
                    focus->box->SelectAll();
                return;
            }
        }
    }

    void ActivateControl(Control& control) {
        if (!control.isShown || !control.isEnabled)
            return;
        if (control.kind == HostControlKind::CheckBox)
            control.isTicked = !control.isTicked;
        needsDraw = true;
        Notify(HostDialogEvent::Command, control.id);
    }

    // Returns true if this letter is underlined in the control's label.
    static bool HasMnemonic(const Control& control, char16_t letter) {
        auto lower = [](char16_t c) { return c >= 'A' && c <= 'Z' ? char16_t(c + 32) : c; };
        return control.mnemonic < control.text.size() && lower(control.text[control.mnemonic]) == lower(letter);
    }

    // Activates the control whose underlined letter was pressed with Alt. For a label, focuses the control after it.
    void ActivateMnemonic(char16_t letter) {
        for (Control& control : controls) {
            if (!control.isShown || !HasMnemonic(control, letter))
                continue;
            if (control.kind == HostControlKind::Text) {
                focus = &control;
                MoveFocus(1);
            } else {
                ActivateControl(control);
            }
            return;
        }
    }

    // Adds the children of an item, and their children if they are open. Items are counted from 1; 0 is the root.
    static void AddVisibleRows(const Control& tree, u32 parent, s32 depth, std::vector<TreeRow>& rows) {
        for (u32 item = 1; item <= tree.items.size(); ++item) {
            if (tree.items[item - 1].parent != parent)
                continue;
            rows.push_back({item, depth});
            if (tree.items[item - 1].isOpen)
                AddVisibleRows(tree, item, depth + 1, rows);
        }
    }

    static std::vector<TreeRow> GetVisibleRows(const Control& tree) {
        std::vector<TreeRow> rows;
        AddVisibleRows(tree, 0, 0, rows);
        return rows;
    }

    // Returns the index of the item's row, or the number of rows if the item isn't visible.
    static s32 FindRow(const std::vector<TreeRow>& rows, u32 item) {
        const auto found = std::find_if(rows.begin(), rows.end(), [&](const TreeRow& row) { return row.item == item; });
        return s32(found - rows.begin());
    }

    s32 GetRowHeight(const Control& tree) const { return s32(HostFontHeight(tree.font)) + 4; }
    s32 GetRowsPerPage(const Control& tree) const {
        return std::max((tree.rect.Height() - 2 * TREE_MARGIN_Y) / GetRowHeight(tree), 1);
    }
    s32 GetMaxTop(const Control& tree, const std::vector<TreeRow>& rows) const {
        return std::max(s32(rows.size()) - GetRowsPerPage(tree), 0);
    }

    static bool HasChild(const Control& tree, u32 item) {
        return std::any_of(tree.items.begin(), tree.items.end(),
                           [&](const TreeItem& other) { return other.parent == item; });
    }

    // Shows the children of an item. If it has none yet, gives the program a chance to add them.
    void OpenItem(Control& tree, u32 item) {
        if (!HasChild(tree, item)) {
            Notify(HostDialogEvent::TreeExpand, tree.id, item);
            tree.items[item - 1].hasChildren = HasChild(tree, item);
        }
        tree.items[item - 1].isOpen = tree.items[item - 1].hasChildren;
        needsDraw = true;
    }

    // Hides the children of an item. If one of them was selected, selects the item instead.
    void CloseItem(Control& tree, u32 item) {
        tree.items[item - 1].isOpen = false;
        needsDraw = true;
        const std::vector<TreeRow> rows = GetVisibleRows(tree);
        tree.top = std::min(tree.top, GetMaxTop(tree, rows));
        const bool isSelectionVisible = FindRow(rows, tree.selectedItem) < s32(rows.size());
        if (tree.selectedItem && !isSelectionVisible)
            SelectRow(tree, rows, FindRow(rows, item));
    }

    void SelectRow(Control& tree, const std::vector<TreeRow>& rows, s32 row) {
        row = std::clamp(row, 0, s32(rows.size()) - 1);
        tree.top = std::clamp(tree.top, std::max(row - GetRowsPerPage(tree) + 1, 0), row);
        needsDraw = true;
        if (tree.selectedItem == rows[size_t(row)].item)
            return;
        tree.selectedItem = rows[size_t(row)].item;
        Notify(HostDialogEvent::TreeSelect, tree.id, tree.selectedItem);
    }

    void OnTreeKey(Control& tree, u32 key) {
        std::vector<TreeRow> rows = GetVisibleRows(tree);
        if (rows.empty())
            return;
        if (!tree.selectedItem) {
            SelectRow(tree, rows, 0);
            return;
        }
        s32 row = FindRow(rows, tree.selectedItem);
        TreeItem& item = tree.items[tree.selectedItem - 1];
        switch (key) {
        case HostVkUp: SelectRow(tree, rows, row - 1); break;
        case HostVkDown: SelectRow(tree, rows, row + 1); break;
        case HostVkPageUp: SelectRow(tree, rows, row - GetRowsPerPage(tree)); break;
        case HostVkPageDown: SelectRow(tree, rows, row + GetRowsPerPage(tree)); break;
        case HostVkHome: SelectRow(tree, rows, 0); break;
        case HostVkEnd: SelectRow(tree, rows, s32(rows.size()) - 1); break;
        case HostVkRight:
            if (item.hasChildren && !item.isOpen)
                OpenItem(tree, tree.selectedItem);
            else if (item.isOpen)
                SelectRow(tree, rows, row + 1);
            break;
        case HostVkLeft:
            if (item.isOpen)
                CloseItem(tree, tree.selectedItem);
            else if (item.parent)
                SelectRow(tree, rows, FindRow(rows, item.parent));
            break;
        }
    }

    // Selects an item, or opens or closes it after a click on its arrow or a double click. `x` and `y` are measured
    // from the corner of the tree.
    void OnTreePress(Control& tree, s32 x, s32 y, bool isDoubleClick) {
        std::vector<TreeRow> rows = GetVisibleRows(tree);
        s32 row = tree.top + (y - TREE_MARGIN_Y) / GetRowHeight(tree);
        if (row < 0 || row >= s32(rows.size()))
            return;
        u32 item = rows[size_t(row)].item;
        s32 arrowX = TREE_MARGIN_X + rows[size_t(row)].depth * TREE_INDENT;
        bool isOnArrow = x >= arrowX && x < arrowX + TREE_INDENT;
        if (!isOnArrow)
            SelectRow(tree, rows, row);
        const bool shouldToggle = isOnArrow || isDoubleClick;
        if (!shouldToggle || !tree.items[item - 1].hasChildren)
            return;
        if (tree.items[item - 1].isOpen)
            CloseItem(tree, item);
        else
            OpenItem(tree, item);
    }

    Control* FindControlAt(s32 x, s32 y) {
        for (Control& control : controls)
            if (control.CanFocus() && Contains(control.rect, x, y))
                return &control;
        return nullptr;
    }

    void OnPress(const HostMessage& message) {
        pressedControl = message.value == LEFT_BUTTON ? FindControlAt(message.x, message.y) : nullptr;
        if (!pressedControl)
            return;
        HostWindowCapture(window);
        SetFocus(pressedControl);
        s32 x = message.x - pressedControl->rect.left, y = message.y - pressedControl->rect.top;
        if (pressedControl->box) {
            pressedControl->box->Press(x, y, isShiftDown);
            if (message.flags & HostPressDouble)
                pressedControl->box->SelectWord();
        } else if (pressedControl->kind == HostControlKind::Tree) {
            OnTreePress(*pressedControl, x, y, message.flags & HostPressDouble);
        }
    }

    void OnRelease(const HostMessage& message) {
        HostWindowCapture(nullptr);
        Control* control = std::exchange(pressedControl, nullptr);
        needsDraw = true;
        if (control && control->box)
            control->box->Release();
        else if (control && control->kind != HostControlKind::Tree && Contains(control->rect, message.x, message.y))
            ActivateControl(*control);
    }

    void OnMove(const HostMessage& message) {
        Control* control = FindControlAt(message.x, message.y);
        needsDraw = needsDraw || control != hoveredControl || pressedControl;
        hoveredControl = control;
        if (pressedControl && pressedControl->box)
            pressedControl->box->Drag(message.x - pressedControl->rect.left, message.y - pressedControl->rect.top);
    }

    // Scrolls three rows for each notch of the wheel. Touchpads report fractions of a notch, so `remainingUnits` keeps
    // what doesn't make up a whole row. Upwards is positive for the wheel, but negative for rows.
    void OnWheel(const HostMessage& message) {
        constexpr s32 rowsPerNotch = 3;
        Control* control = hoveredControl ? hoveredControl : focus;
        const s32 scrolledUnits = remainingUnits - s32(message.value) * rowsPerNotch;
        const s32 rows = scrolledUnits / HostWheelNotch;
        remainingUnits = scrolledUnits % HostWheelNotch;
        if (control && control->box && control->IsMultiLine())
            control->box->Scroll(rows);
        else if (control && control->kind == HostControlKind::Tree)
            control->top = std::clamp(control->top + rows, 0, GetMaxTop(*control, GetVisibleRows(*control)));
        needsDraw = true;
    }

    void ActivateDefaultButton() {
        for (Control& control : controls) {
            if (control.kind == HostControlKind::DefaultButton) {
                ActivateControl(control);
                return;
            }
        }
    }

    void OnKey(const HostMessage& message) {
        const u32 key = message.value;
        needsDraw = true;
        if (message.flags & HostKeyAlt)
            return;
        const bool isOnButton = focus && focus->IsButton();
        const bool isOnCheckBox = focus && focus->kind == HostControlKind::CheckBox;
        const bool isInMultiLineEdit = focus && focus->kind == HostControlKind::EditLines;
        const bool isEnter = (key & 0xFF) == HostVkEnter;            // either Enter key
        if (key == HostVkTab) {
            MoveFocus(isShiftDown ? -1 : 1);
        } else if (key == HostVkEscape) {
            Notify(HostDialogEvent::Command, CANCEL);
        } else if (key == HostVkSpace && (isOnButton || isOnCheckBox)) {
            ActivateControl(*focus);
        } else if (isEnter && isOnButton) {
            ActivateControl(*focus);
        } else if (isEnter && !isInMultiLineEdit) {
            ActivateDefaultButton();
        } else if (focus && focus->box) {
            focus->box->Key(key, isShiftDown, isCtrlDown);
        } else if (focus && focus->kind == HostControlKind::Tree) {
            OnTreeKey(*focus, key);
        } else if (key == HostVkLeft || key == HostVkUp) {
            MoveFocus(-1);
        } else if (key == HostVkRight || key == HostVkDown) {
            MoveFocus(1);
        }
    }

    void OnChar(const HostMessage& message) {
        bool isText = message.value >= ' ' || (message.value == '\r' && focus && focus->IsMultiLine());
        if (focus && focus->box && isText && message.value != 127)
            focus->box->Type(char16_t(message.value));
        needsDraw = true;
    }

    // Returns true if the label fits the rectangle. It may be up to 3 pixels too tall, because labels aren't clipped,
    // and a smaller font would be harder to read.
    static bool DoesLabelFit(const Control& control, const HostRect& rect, HostFont* font) {
        const size_t lineCount = HostTextWrap(font, control.text, rect.Width()).size();
        return s32(lineCount * HostFontHeight(font)) <= rect.Height() + 3;
    }

    // Returns a smaller font for a label that doesn't fit into the rectangle, or null if it fits.
    static FontPointer MakeSmallerFont(const Control& control, const HostRect& rect) {
        constexpr s32 maxSize = 10, minSize = 8;
        FontPointer font(nullptr, HostFontDestroy);
        if (DoesLabelFit(control, rect, control.font))
            return font;
        for (s32 size = maxSize; size >= minSize; --size) {
            font.reset(HostFontCreate("MS Shell Dlg", -size, false, false));
            if (DoesLabelFit(control, rect, font.get()))
                break;
        }
        return font;
    }

    // Draws the label, broken into lines at spaces.
    void DrawLabel(HostCanvas& canvas, const Control& control, const HostRect& rect, u32 colour) {
        const FontPointer smallerFont = MakeSmallerFont(control, rect);
        HostFont* font = smallerFont ? smallerFont.get() : control.font;
        s32 y = rect.top;
        for (std::u16string_view line : HostTextWrap(font, control.text, rect.Width())) {
            canvas.TextAt(rect.left, y, font, colour, line);
            y += s32(HostFontHeight(font));
            // The lines are views of the label's text, so their addresses show where in the text they begin.
            const size_t begin = size_t(line.data() - control.text.data());
            const bool hasMnemonic = control.mnemonic >= begin && control.mnemonic < begin + line.size();
            if (hasMnemonic) {
                s32 x = rect.left + s32(HostFontWidth(font, line.data(), u32(control.mnemonic - begin)));
                canvas.Fill({x, y - 1, x + s32(HostFontWidth(font, &control.text[control.mnemonic], 1)), y}, colour);
            }
        }
    }

    // Underlines the letter that activates the control with Alt. `text` is where the label was drawn.
    void DrawUnderline(HostCanvas& canvas, const Control& control, const HostRect& text, u32 colour) {
        if (control.mnemonic >= control.text.size())
            return;
        u32 widthBefore = HostFontWidth(control.font, control.text.data(), u32(control.mnemonic));
        u32 width = HostFontWidth(control.font, control.text.data() + control.mnemonic, 1);
        s32 y = (text.top + text.bottom + s32(HostFontHeight(control.font))) / 2 - 1;
        canvas.Fill({text.left + s32(widthBefore), y, text.left + s32(widthBefore + width), y + 1}, colour);
    }

    struct ButtonColours { u32 fill, text, border; };

    ButtonColours GetButtonColours(const Control& button) const {
        const u32 border = focus == &button ? HostLookAccent : HostLookLine;
        if (!button.isEnabled)
            return {HostLookReadOnly, HostLookDisabled, border};
        const bool isHovered = hoveredControl == &button;
        const bool isDown = isHovered && pressedControl == &button;
        if (button.kind == HostControlKind::DefaultButton) {
            u32 fill = isHovered ? HostLookAccentLight : HostLookAccent;
            if (isDown)
                fill = HostLookAccentDark;
            return {fill, HostLookOnAccent, HostLookAccentDark};
        }
        u32 fill = isHovered ? HostLookButtonOver : HostLookButton;
        if (isDown)
            fill = HostLookButtonDown;
        return {fill, HostLookText, border};
    }

    // Draws a button. If it has the focus, it gets a second border inside the first one.
    void DrawButton(HostCanvas& canvas, const Control& control) {
        const bool isDefault = control.kind == HostControlKind::DefaultButton;
        const ButtonColours colours = GetButtonColours(control);
        canvas.Box(control.rect, HostLookRadius, colours.fill, colours.border);
        HostRect inside = {control.rect.left + 2, control.rect.top + 2, control.rect.right - 2,
                           control.rect.bottom - 2};
        if (focus == &control)
            canvas.Box(inside, HostLookRadius - 2, colours.fill, isDefault ? HostLookOnAccent : HostLookAccent);
        s32 width = s32(HostFontWidth(control.font, control.text.data(), u32(control.text.size())));
        HostRect text = inside;
        text.left = std::max((inside.left + inside.right - width) / 2, inside.left + 2);
        canvas.Text(text, control.font, colours.text, control.text);
        DrawUnderline(canvas, control, text, colours.text);
    }

    // Draws a tick of 7 columns: three steps down, four up.
    static void DrawTick(HostCanvas& canvas, s32 left, s32 top, u32 colour) {
        for (s32 column = 0; column < 7; ++column) {
            const s32 x = left + column, y = top + (column < 3 ? column : 4 - column);
            canvas.Fill({x, y, x + 1, y + 3}, colour);
        }
    }

    void DrawCheckBox(HostCanvas& canvas, const Control& control) {
        constexpr s32 size = 13;
        s32 top = (control.rect.top + control.rect.bottom - size) / 2, left = control.rect.left;
        const HostRect box = {left, top, left + size, top + size};
        const bool isHighlighted = focus == &control || hoveredControl == &control;
        if (control.isTicked && control.isEnabled)
            canvas.Box(box, 3, HostLookAccent, HostLookAccentDark);
        else
            canvas.Box(box, 3, HostLookField, isHighlighted ? HostLookAccent : HostLookLine);
        if (control.isTicked)
            DrawTick(canvas, left + 3, top + 5, control.isEnabled ? HostLookOnAccent : HostLookDisabled);
        HostRect text = {left + size + 6, control.rect.top, control.rect.right, control.rect.bottom};
        u32 colour = control.isEnabled ? HostLookText : HostLookDisabled;
        canvas.Text(text, control.font, colour, control.text);
        DrawUnderline(canvas, control, text, colour);
    }

    // Draws a triangle that points down for an open item, and to the right for a closed one. It consists of four bars
    // that get shorter towards the tip.
    static void DrawArrow(HostCanvas& canvas, s32 middleX, s32 middleY, bool isOpen) {
        for (s32 step = 0; step < 4; ++step) {
            if (isOpen) {
                const s32 y = middleY - 2 + step;
                canvas.Fill({middleX - 3 + step, y, middleX + 4 - step, y + 1}, HostLookText);
            } else {
                const s32 x = middleX - 2 + step;
                canvas.Fill({x, middleY - 3 + step, x + 1, middleY + 4 - step}, HostLookText);
            }
        }
    }

    static void DrawFolder(HostCanvas& canvas, s32 left, s32 top) {
        constexpr u32 light = 0xE3B75C, dark = 0xC99A3E;
        const s32 right = left + FOLDER_WIDTH, bottom = top + FOLDER_HEIGHT;
        canvas.Fill({left, top, left + 6, top + 3}, dark);                   // the tab
        canvas.Fill({left, top + 2, right, bottom}, light);
        canvas.Fill({left, bottom - 1, right, bottom}, dark);                // the bottom edge
    }

    // Draws the arrow, folder and text of an item. `y` is the top of the row.
    void DrawTreeRow(HostCanvas& canvas, const Control& tree, const TreeRow& row, s32 y) {
        const TreeItem& item = tree.items[row.item - 1];
        const s32 height = GetRowHeight(tree);
        const s32 arrowX = tree.rect.left + TREE_MARGIN_X + row.depth * TREE_INDENT;
        const s32 folderX = arrowX + TREE_INDENT, textX = folderX + FOLDER_WIDTH + 5;
        if (item.hasChildren)
            DrawArrow(canvas, arrowX + 6, y + height / 2, item.isOpen);
        DrawFolder(canvas, folderX, y + (height - FOLDER_HEIGHT) / 2);
        const s32 textWidth = s32(HostFontWidth(tree.font, item.text.data(), u32(item.text.size())));
        const bool isSelected = row.item == tree.selectedItem;
        if (isSelected)
            canvas.Box({textX - 3, y, textX + textWidth + 4, y + height}, 3, HostLookAccent, HostLookAccent);
        canvas.Text({textX, y, tree.rect.right, y + height}, tree.font, isSelected ? HostLookOnAccent : HostLookText,
                    item.text);
    }

    void DrawTree(HostCanvas& canvas, const Control& tree) {
        const HostRect& rect = tree.rect;
        canvas.Box(rect, HostLookRadius, HostLookField, focus == &tree ? HostLookAccent : HostLookLine);
        std::vector<TreeRow> rows = GetVisibleRows(tree);
        canvas.SetClip({rect.left + 2, rect.top + 2, rect.right - 2, rect.bottom - 2});
        s32 y = rect.top + TREE_MARGIN_Y;
        for (size_t i = size_t(tree.top); i < rows.size() && y < rect.bottom; ++i, y += GetRowHeight(tree))
            DrawTreeRow(canvas, tree, rows[i], y);
        canvas.ClearClip();
        HostScrollBarDraw(canvas, rect, tree.top, GetRowsPerPage(tree), s32(rows.size()));
    }

    // Draws a disc with an exclamation mark for errors, or an "i" for information.
    void DrawIcon(HostCanvas& canvas) {
        constexpr s32 left = 16, top = 16, size = 32;
        const u32 colour = isError ? HostLookError : HostLookAccent;
        canvas.Box({left, top, left + size, top + size}, size / 2, colour, colour);
        const s32 stemTop = top + (isError ? 7 : 13), stemBottom = top + (isError ? 20 : 25);
        const s32 dotTop = top + (isError ? 22 : 7);
        canvas.Fill({left + 14, stemTop, left + 18, stemBottom}, HostLookOnAccent);
        canvas.Fill({left + 14, dotTop, left + 18, dotTop + 4}, HostLookOnAccent);
    }

    void Draw() {
        needsDraw = false;
        HostRect client, insets;
        HostWindowGetClient(window, client, insets);
        HostCanvas canvas(client.Width(), client.Height(), HostLookBack, HostWindowGetScale(window));
        if (hasIcon)
            DrawIcon(canvas);
        for (Control& control : controls) {
            if (!control.isShown)
                continue;
            if (control.box)
                control.box->Draw(canvas, control.rect, focus == &control, control.isEnabled);
            else if (control.kind == HostControlKind::Text)
                DrawLabel(canvas, control, control.rect, HostLookText);
            else if (control.kind == HostControlKind::CheckBox)
                DrawCheckBox(canvas, control);
            else if (control.kind == HostControlKind::Tree)
                DrawTree(canvas, control);
            else
                DrawButton(canvas, control);
        }
        if (focus && focus->IsEditable())
            HostImeSetRect(focus->box->CaretRect());
        HostWindowPaint(window, canvas.Pixels(), canvas.Width(), canvas.Height());
    }

    bool HandleMessage(const HostMessage& message) {
        switch (message.kind) {
        case HostMsgPaint: needsDraw = true; break;
        case HostMsgClose: Notify(HostDialogEvent::Close); break;
        case HostMsgTimer: Notify(HostDialogEvent::Timer); break;
        case POSTED_MESSAGE: Notify(HostDialogEvent::Posted, message.value, message.flags); break;
        case HostMsgMouseMove: OnMove(message); break;
        case HostMsgButtonDown: OnPress(message); break;
        case HostMsgButtonUp: OnRelease(message); break;
        case HostMsgWheel: OnWheel(message); break;
        case HostMsgChar: OnChar(message); break;
        case HostMsgSysChar: ActivateMnemonic(char16_t(message.value)); break;
        case HostMsgMouseLeave:
            hoveredControl = nullptr;
            needsDraw = true;
            break;
        case HostMsgFocusOut:
            isShiftDown = isCtrlDown = false;
            hasLostFocus = true;
            break;
        case HostMsgKeyDown:
        case HostMsgKeyUp: {
            bool down = message.kind == HostMsgKeyDown;
            if (message.value == HostVkShift)
                isShiftDown = down;
            else if ((message.value & 0xFF) == HostVkCtrl)
                isCtrlDown = down;
            else if (down)
                OnKey(message);
            break;
        }
        case HostMsgImeText:
        case HostMsgImeEnd:
            if (focus && focus->box)
                focus->box->Compose(message.kind == HostMsgImeText ? message.text : u"");
            needsDraw = true;
            break;
        }
        return message.kind == HostMsgClose;          // the dialog's procedure decides whether to close it
    }

    // Activates a control as if the user had clicked it.
    void RunCommand(u32 id) {
        if (Control* control = FindControl(id))
            ActivateControl(*control);
    }

    // Raises the dialog, unless there is a full-screen window: the dialog is attached to that window and stays above it
    // anyway. Under i3, raising the dialog would end full screen.
    void Raise() {
        if (!HostWindowFindFullScreen())
            HostWindowShow(window, HostShow::Raise);
    }

    // Handles a message to any window of the thread. Windows other than the dialog still work, but get no input.
    void RouteMessage(HostMessage& message) {
        // Another window may have received the keyboard focus, by a click or because the focus follows the pointer.
        // Keys for that window go to the dialog.
        const bool isKey = IsKeyMessage(message.kind);
        if (isKey && hasLostFocus)
            message.window = window;
        if (message.window == window) {
            HostMessageDispatch(message);
            return;
        }
        if (message.kind == HostMsgButtonDown) {      // a click elsewhere brings the dialog to the front
            Raise();
            return;
        }
        const bool isInput = isKey || IsMouseMessage(message.kind) || message.kind == HostMsgClose;
        if (!isInput)
            HostMessageDispatch(message);
        if (message.kind == HostMsgPaint)
            HostD3dPresentAgain(message.window);      // the game is waiting and draws nothing itself
    }

    // Shows the dialog and handles messages until HostDialogEnd. Returns -1 if the program quits.
    s32 Run() {
        Notify(HostDialogEvent::Open);
        if (!focus)
            MoveFocus(1);
        if (HostDialogAnswers().opened)
            HostDialogAnswers().opened(this);
        HostWindowShow(window, HostShow::Show);
        Raise();
        while (!hasEnded) {
            if (needsDraw && !HostMessagePeek())
                Draw();
            HostMessage message = {};
            if (!HostMessageGet(message)) {
                HostMessageQuit();                    // for the loop that runs this one
                return -1;
            }
            RouteMessage(message);
        }
        return result;
    }
};

// Returns false if nobody could answer a dialog. Batch runs have no user, but a test may answer instead.
bool HostDialogMayShow() {
    return (!std::getenv("HOST_BATCH") || HostDialogAnswers().opened) && HostDisplayPresent();
}

namespace {

void AddControl(HostDialog& dialog, const HostControl& description, const Units& units) {
    Control& control = dialog.controls.emplace_back();
    control.kind = description.kind;
    control.id = description.id;
    control.rect = {units.ToPixelsX(description.x), units.ToPixelsY(description.y),
                    units.ToPixelsX(description.x + description.width),
                    units.ToPixelsY(description.y + description.height)};
    control.isShown = !description.isHidden;
    control.font = dialog.font;
    if (control.IsMultiLine() || control.kind == HostControlKind::Edit) {
        const bool isReadOnly = control.kind == HostControlKind::ReadLines;
        control.box = std::make_unique<HostTextBox>(control.IsMultiLine(), isReadOnly);
        control.box->SetFont(dialog.font);
    }
    dialog.SetLabel(control, description.text ? description.text : u"");
}

// Creates the dialog's window, centred on the monitor of the active window.
HostWindow* CreateDialogWindow(HostDialog& dialog, const HostDialogDesc& desc, const Units& units) {
    const s32 width = units.ToPixelsX(desc.width), height = units.ToPixelsY(desc.height);
    HostMonitor monitor = {};
    HostMonitorGet(HostWindowActive(), monitor);
    s32 left = std::max((monitor.work.left + monitor.work.right - width) / 2, monitor.work.left);
    s32 top = std::max((monitor.work.top + monitor.work.bottom - height) / 2, monitor.work.top);
    HostWindowProc proc = [](const HostMessage& message, void* user) {
        return static_cast<HostDialog*>(user)->HandleMessage(message);
    };
    const u32 style = HostStyleFrame | HostStyleClose | HostStyleArrow | (desc.isOnTop ? u32(HostStyleTop) : 0);
    return HostWindowCreate(
        {"Quillmark_Dialog", desc.title, {left, top, left + width, top + height}, style, proc, &dialog});
}

// Shows a dialog until it ends, and returns its result. `prepare` can change the controls before it is shown.
s32 Run(const HostDialogDesc& desc, const Units& units, const std::function<void(HostDialog&)>& prepare) {
    HostDialog dialog;
    dialog.proc = desc.proc;
    dialog.user = desc.user;
    dialog.window = CreateDialogWindow(dialog, desc, units);
    if (!dialog.window)
        return -1;
    const FontPointer font(MakeFont(units), HostFontDestroy);
    dialog.font = font.get();
    dialog.controls.reserve(desc.count);
    for (const HostControl& description : std::span(desc.controls, desc.count))
        AddControl(dialog, description, units);
    if (prepare)
        prepare(dialog);
    {
        std::lock_guard guard(OpenDialogsLock());
        OpenDialogs().push_back(&dialog);
    }
    s32 result = dialog.Run();
    {
        std::lock_guard guard(OpenDialogsLock());
        std::erase(OpenDialogs(), &dialog);
    }
    dialog.Notify(HostDialogEvent::Destroy);
    HostWindowDestroy(dialog.window);
    return result;
}

}  // namespace

s32 HostDialogRun(const HostDialogDesc& desc) {
    if (!HostDialogMayShow())
        return -1;
    return Run(desc, desc.points > 8 ? Units{8, 18} : Units{6, 13}, nullptr);
}

void HostDialogEnd(HostDialog* dialog, s32 result) {
    dialog->result = result;
    dialog->hasEnded = true;
}

void HostDialogPost(HostDialog* dialog, u32 a, u32 b) {
    std::lock_guard guard(OpenDialogsLock());
    if (std::find(OpenDialogs().begin(), OpenDialogs().end(), dialog) != OpenDialogs().end())
        HostMessagePost({dialog->window, POSTED_MESSAGE, 0, 0, a, b, nullptr, nullptr});
}

void HostDialogSetText(HostDialog* dialog, u32 id, const char16_t* text) {
    if (!id)
        HostWindowSetTitle(dialog->window, text);
    else if (Control* control = dialog->FindControl(id))
        dialog->SetLabel(*control, text);
    dialog->needsDraw = true;
}

u32 HostDialogGetText(HostDialog* dialog, u32 id, char16_t* out, u32 n) {
    const Control* control = dialog->FindControl(id);
    std::u16string text;
    if (control)
        text = control->box ? control->box->GetText() : control->text;
    if (n)
        HostTextCopy(out, n, text);
    return u32(text.size());
}

void HostDialogSetState(HostDialog* dialog, u32 id, bool isShown, bool isEnabled) {
    Control* control = dialog->FindControl(id);
    if (!control)
        return;
    control->isShown = isShown;
    control->isEnabled = isEnabled;
    if (dialog->focus == control && !control->CanFocus())
        dialog->MoveFocus(1);
    dialog->needsDraw = true;
}

void HostDialogSetTicked(HostDialog* dialog, u32 id, bool on) {
    if (Control* control = dialog->FindControl(id))
        control->isTicked = on;
    dialog->needsDraw = true;
}

bool HostDialogGetTicked(HostDialog* dialog, u32 id) {
    const Control* control = dialog->FindControl(id);
    return control && control->isTicked;
}

void HostDialogSetFocus(HostDialog* dialog, u32 id) {
    if (Control* control = dialog->FindControl(id))
        dialog->SetFocus(control);
}

void HostDialogSetLimit(HostDialog* dialog, u32 id, u32 characters) {
    if (Control* control = dialog->FindControl(id); control && control->box)
        control->box->SetLimit(characters);
}

void HostDialogSetFont(HostDialog* dialog, u32 id, HostFont* font) {
    Control* control = dialog->FindControl(id);
    if (!control)
        return;
    control->font = font;
    if (control->box)
        control->box->SetFont(font);
    dialog->needsDraw = true;
}

void HostDialogSetTimer(HostDialog* dialog, u32 ms) {
    HostWindowSetTimer(dialog->window, ms);
}

void HostDialogGrow(HostDialog* dialog, s32 pixels) {
    HostRect client, insets;
    HostWindowGetClient(dialog->window, client, insets);
    const s32 top = client.top - s32(pixels * HostWindowGetScale(dialog->window));
    const s32 height = client.Height() + 2 * pixels;
    HostWindowSetClient(dialog->window, {client.left, top, client.right, top + height});
    dialog->needsDraw = true;
}

u32 HostTreeAdd(HostDialog* dialog, u32 id, u32 parent, const char16_t* text, void* user, bool hasChildren) {
    Control* tree = dialog->FindControl(id);
    if (!tree)
        return 0;
    tree->items.push_back({parent, text, user, hasChildren});
    dialog->needsDraw = true;
    return u32(tree->items.size());
}

void* HostTreeUser(HostDialog* dialog, u32 id, u32 item) {
    const Control* tree = dialog->FindControl(id);
    return tree && item && item <= tree->items.size() ? tree->items[item - 1].user : nullptr;
}

HostDialogAnswerer& HostDialogAnswers() {
    static HostDialogAnswerer& answers = *new HostDialogAnswerer;
    return answers;
}

void HostDialogCommand(HostDialog* dialog, u32 id) {
    dialog->RunCommand(id);
}

HostWindow* HostDialogWindow(HostDialog* dialog) {
    return dialog->window;
}

namespace {

constexpr char BOX_TASK[] = "HostMessageBox";

// Returns the text as a label that shows each "&", see HostDialog::SetLabel.
std::u16string EscapeLabel(std::u16string_view text) {
    std::u16string label;
    for (const char16_t c : text) {
        label += c;
        if (c == u'&')
            label += c;
    }
    return label;
}

struct TextSize { s32 width, height; };

TextSize MeasureText(HostFont* font, std::u16string_view text, s32 maxWidth) {
    const std::vector<std::u16string_view> lines = HostTextWrap(font, text, maxWidth);
    u32 width = 0;
    for (const std::u16string_view line : lines)
        width = std::max(width, HostFontWidth(font, line.data(), u32(line.size())));
    return {s32(width), s32(lines.size() * HostFontHeight(font))};
}

// Ends a message box. `user` points to the result for Cancel, Escape and the close box.
void OnBoxEvent(HostDialog* dialog, HostDialogEvent event, u32 id, u32, void* user) {
    const s32* closeResult = static_cast<const s32*>(user);
    const bool isOkPressed = event == HostDialogEvent::Command && id == OK;
    if (isOkPressed)
        HostDialogEnd(dialog, OK);
    else if (event == HostDialogEvent::Command || event == HostDialogEvent::Close)
        HostDialogEnd(dialog, *closeResult);
}

constexpr s32 BUTTON_WIDTH = 84, BUTTON_HEIGHT = 26;

// The positions in a message box, in pixels.
struct BoxLayout { s32 width, height, textX, textY, buttonY, okX, cancelX; };

// Places the text to the right of the icon, and the buttons below it, at the right edge.
BoxLayout LayOutBox(const TextSize& text, bool withCancel) {
    constexpr s32 margin = 16, iconSize = 32, buttonGap = 8, minWidth = 300;
    BoxLayout layout = {};
    layout.textX = margin + iconSize + margin;
    layout.textY = margin + std::max((iconSize - text.height) / 2, 0);       // short text is centred next to the icon
    layout.width = std::max(layout.textX + text.width + margin, minWidth);
    layout.buttonY = margin + std::max(text.height, iconSize) + margin;
    layout.height = layout.buttonY + BUTTON_HEIGHT + margin;
    layout.cancelX = layout.width - margin - BUTTON_WIDTH;
    layout.okX = withCancel ? layout.cancelX - BUTTON_WIDTH - buttonGap : layout.cancelX;
    return layout;
}

// Shows a message box with an icon, the text and one or two buttons. Returns OK or CANCEL.
u32 ShowBox(std::u16string_view text, const char16_t* caption, bool isError, bool withCancel) {
    constexpr s32 maxTextWidth = 400;
    constexpr u32 textId = 10;
    constexpr Units pixels = {4, 8};                  // a dialog unit is one pixel
    const FontPointer font(HostFontCreate("MS Shell Dlg", -13, false, false), HostFontDestroy);
    const TextSize size = MeasureText(font.get(), text, maxTextWidth);
    const BoxLayout layout = LayOutBox(size, withCancel);
    const std::u16string label = EscapeLabel(text);
    const HostControl controls[] = {
        {HostControlKind::Text, textId, layout.textX, layout.textY, size.width + 1, size.height, label.c_str(), false},
        {HostControlKind::DefaultButton, OK, layout.okX, layout.buttonY, BUTTON_WIDTH, BUTTON_HEIGHT, u"OK", false},
        {HostControlKind::Button, CANCEL, layout.cancelX, layout.buttonY, BUTTON_WIDTH, BUTTON_HEIGHT, u"Cancel",
         !withCancel}};
    // Closing the box counts as Cancel if there is such a button.
    s32 closeResult = withCancel ? CANCEL : OK;
    const HostDialogDesc desc = {
        .title = caption,
        .width = layout.width,
        .height = layout.height,
        .points = 0,
        .isOnTop = true,
        .controls = controls,
        .count = u32(std::size(controls)),
        .proc = OnBoxEvent,
        .user = &closeResult,
    };
    const s32 result = Run(desc, pixels, [&](HostDialog& dialog) {
        dialog.hasIcon = true;
        dialog.isError = isError;
        for (Control& control : dialog.controls)
            control.font = font.get();
    });
    return result < 0 ? OK : u32(result);
}

// `data` is the caption and the text, each with a terminator.
u32 ShowBoxTask(const void* data, u32) {
    const auto* caption = static_cast<const char16_t*>(data);
    return HostMessageBox(caption + std::char_traits<char16_t>::length(caption) + 1, caption, true, false);
}

const HostTask TASKS[] = {{BOX_TASK, ShowBoxTask}, {}};
const bool s_isTaskAdded = (HostTaskAdd(TASKS), true);

}  // namespace

u32 HostMessageBox(const char16_t* text, const char16_t* caption, bool error, bool withCancel) {
    if (HostDialogAnswers().box)
        return HostDialogAnswers().box(text, caption);
    if (!HostDialogMayShow()) {
        HostDebugText(HostTextToUtf8(text).c_str());
        return OK;
    }
    return ShowBox(text, caption, error, withCancel);
}

void HostMessageBoxFatal(const char16_t* text, const char16_t* caption) {
    if (HostDialogMayShow()) {
        const std::u16string data = std::u16string(caption) + u'\0' + text + u'\0';
        HostTaskReplace(BOX_TASK, data.data(), u32(data.size()) * 2);
    }
    HostDebugText(HostTextToUtf8(text).c_str());
    HostProcessExit(1);
}
