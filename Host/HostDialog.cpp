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

namespace {

constexpr u32 OK = 1, CANCEL = 2;
constexpr u32 POSTED = HostMsgUser + 1;
constexpr s32 TREE_INDENT = 16;

struct TreeItem {
    u32            parent;
    std::u16string text;
    void*          user;
    bool           hasChildren, open = false;
};

struct TreeRow { u32 item; s32 depth; };

struct Control {
    HostControlKind kind;
    u32             id;
    HostRect        rect;
    std::u16string  text;                 // without the "&"
    size_t          mark = std::u16string::npos;      // the underlined letter
    bool            shown, enabled = true, ticked = false;
    HostFont*       font;
    std::unique_ptr<HostTextBox> box;     // of an edit
    std::vector<TreeItem> items;          // of a tree; item n is items[n - 1]
    u32             chosen = 0;
    s32             top = 0;

    bool IsButton() const { return kind == HostControlKind::Button || kind == HostControlKind::DefaultButton; }
    bool TakesFocus() const { return shown && enabled && kind != HostControlKind::Text; }
    bool IsTyped() const { return kind == HostControlKind::Edit || kind == HostControlKind::EditLines; }
    bool HasLines() const { return kind == HostControlKind::EditLines || kind == HostControlKind::ReadLines; }
};

struct Units { s32 x, y; };               // pixels for 4 and 8 dialog units

bool Contains(const HostRect& rect, s32 x, s32 y) {
    return x >= rect.left && x < rect.right && y >= rect.top && y < rect.bottom;
}

std::mutex& LiveLock() {
    static std::mutex& lock = *new std::mutex;
    return lock;
}

std::vector<HostDialog*>& Live() {
    static std::vector<HostDialog*>& dialogs = *new std::vector<HostDialog*>;
    return dialogs;
}

// The largest face whose letters are on average no wider than the dialog unit assumes.
HostFont* MakeFont(const Units& units) {
    static constexpr char16_t letters[] = u"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
    for (s32 height = units.y;; --height) {
        HostFont* font = HostFontCreate("MS Shell Dlg", -height, false, false);
        if (height <= 10 || HostFontWidth(font, letters, 52) <= u32(52 * units.x + 26))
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
    Control*             pressed = nullptr;
    Control*             over = nullptr;
    bool                 ended = false, dirty = true, shift = false, ctrl = false, isError = false, hasSign = false;
    bool                 hadKeyboard = false;
    s32                  result = 0;
    s32                  wheelRest = 0;                // a touchpad turns it by parts of a row

    Control* Find(u32 id) {
        for (Control& control : controls)
            if (control.id == id)
                return &control;
        return nullptr;
    }

    void Tell(HostDialogEvent event, u32 a = 0, u32 b = 0) {
        if (proc)
            proc(this, event, a, b, user);
    }

    void SetLabel(Control& control, std::u16string_view text) {
        if (control.box) {
            control.box->SetText(text);
            return;
        }
        control.text.clear();
        control.mark = control.text.npos;
        for (size_t i = 0; i < text.size(); ++i) {
            if (text[i] == '&' && i + 1 < text.size()) {
                if (text[++i] != '&' && control.mark == control.text.npos)
                    control.mark = control.text.size();
            }
            if (text[i] != '\r')
                control.text += text[i];
        }
    }

    void Focus(Control* control) {
        focus = control;
        HostImeEnable(window, control && control->IsTyped());
        dirty = true;
    }

    void MoveFocus(s32 direction) {
        s32 count = s32(controls.size());
        s32 at = focus ? s32(focus - controls.data()) : direction > 0 ? -1 : count;
        for (s32 i = 0; i < count; ++i) {
            at = (at + direction + count) % count;
            if (controls[size_t(at)].TakesFocus()) {
                Focus(&controls[size_t(at)]);
                if (focus->kind == HostControlKind::Edit)
                    focus->box->SelectAll();
                return;
            }
        }
    }

    void Command(Control& control) {
        if (!control.shown || !control.enabled)
            return;
        if (control.kind == HostControlKind::CheckBox)
            control.ticked = !control.ticked;
        dirty = true;
        Tell(HostDialogEvent::Command, control.id);
    }

    // Alt and a letter.
    void PressMark(char16_t letter) {
        auto lower = [](char16_t c) { return c >= 'A' && c <= 'Z' ? char16_t(c + 32) : c; };
        for (size_t i = 0; i < controls.size(); ++i) {
            Control& control = controls[i];
            if (!control.shown || control.mark >= control.text.size() ||
                lower(control.text[control.mark]) != lower(letter))
                continue;
            if (control.kind == HostControlKind::Text) {
                focus = &control;
                MoveFocus(1);
            } else {
                Command(control);
            }
            return;
        }
    }

    std::vector<TreeRow> Rows(const Control& tree) const {
        std::vector<TreeRow> rows;
        auto add = [&](auto& self, u32 parent, s32 depth) -> void {
            for (u32 item = 1; item <= tree.items.size(); ++item) {
                if (tree.items[item - 1].parent != parent)
                    continue;
                rows.push_back({item, depth});
                if (tree.items[item - 1].open)
                    self(self, item, depth + 1);
            }
        };
        add(add, 0, 0);
        return rows;
    }

    static s32 RowOf(const std::vector<TreeRow>& rows, u32 item) {
        return s32(std::find_if(rows.begin(), rows.end(), [&](const TreeRow& row) { return row.item == item; }) -
                   rows.begin());
    }

    s32 RowHeight(const Control& tree) const { return s32(HostFontHeight(tree.font)) + 4; }
    s32 RowsShown(const Control& tree) const {
        return std::max((tree.rect.Height() - 6) / RowHeight(tree), 1);
    }

    void Open(Control& tree, u32 item, bool open) {
        auto hasChild = [&] {
            return std::any_of(tree.items.begin(), tree.items.end(),
                               [&](const TreeItem& i) { return i.parent == item; });
        };
        if (open && !hasChild()) {
            Tell(HostDialogEvent::TreeExpand, tree.id, item);
            tree.items[item - 1].hasChildren = hasChild();
        }
        tree.items[item - 1].open = open && tree.items[item - 1].hasChildren;
        dirty = true;
        if (open)
            return;
        std::vector<TreeRow> rows = Rows(tree);
        tree.top = std::min(tree.top, std::max(s32(rows.size()) - RowsShown(tree), 0));
        if (tree.chosen && RowOf(rows, tree.chosen) == s32(rows.size()))
            Choose(tree, rows, RowOf(rows, item));    // what was chosen inside is no longer seen
    }

    void Choose(Control& tree, const std::vector<TreeRow>& rows, s32 row) {
        row = std::clamp(row, 0, s32(rows.size()) - 1);
        tree.top = std::clamp(tree.top, std::max(row - RowsShown(tree) + 1, 0), row);
        dirty = true;
        if (tree.chosen == rows[size_t(row)].item)
            return;
        tree.chosen = rows[size_t(row)].item;
        Tell(HostDialogEvent::TreeSelect, tree.id, tree.chosen);
    }

    void TreeKey(Control& tree, u32 key) {
        std::vector<TreeRow> rows = Rows(tree);
        if (rows.empty())
            return;
        if (!tree.chosen) {
            Choose(tree, rows, 0);
            return;
        }
        s32 row = RowOf(rows, tree.chosen);
        TreeItem& item = tree.items[tree.chosen - 1];
        switch (key) {
        case HostVkUp: Choose(tree, rows, row - 1); break;
        case HostVkDown: Choose(tree, rows, row + 1); break;
        case HostVkPageUp: Choose(tree, rows, row - RowsShown(tree)); break;
        case HostVkPageDown: Choose(tree, rows, row + RowsShown(tree)); break;
        case HostVkHome: Choose(tree, rows, 0); break;
        case HostVkEnd: Choose(tree, rows, s32(rows.size()) - 1); break;
        case HostVkRight:
            if (item.hasChildren && !item.open)
                Open(tree, tree.chosen, true);
            else if (item.open)
                Choose(tree, rows, row + 1);
            break;
        case HostVkLeft:
            if (item.open) {
                Open(tree, tree.chosen, false);
            } else if (item.parent) {
                Choose(tree, rows, RowOf(rows, item.parent));
            }
            break;
        }
    }

    void TreePress(Control& tree, s32 x, s32 y, bool twice) {
        std::vector<TreeRow> rows = Rows(tree);
        s32 row = tree.top + (y - 3) / RowHeight(tree);
        if (row < 0 || row >= s32(rows.size()))
            return;
        u32 item = rows[size_t(row)].item;
        s32 sign = 4 + rows[size_t(row)].depth * TREE_INDENT;
        bool onSign = x >= sign && x < sign + TREE_INDENT;
        if (!onSign)
            Choose(tree, rows, row);
        if ((onSign || twice) && tree.items[item - 1].hasChildren)
            Open(tree, item, !tree.items[item - 1].open);
    }

    Control* At(s32 x, s32 y) {
        for (Control& control : controls)
            if (control.TakesFocus() && Contains(control.rect, x, y))
                return &control;
        return nullptr;
    }

    void Press(const HostMessage& message) {
        pressed = message.value == 0 ? At(message.x, message.y) : nullptr;
        if (!pressed)
            return;
        HostWindowCapture(window);
        Focus(pressed);
        s32 x = message.x - pressed->rect.left, y = message.y - pressed->rect.top;
        if (pressed->box) {
            pressed->box->Press(x, y, shift);
            if (message.flags & 1)
                pressed->box->PressTwice();
        } else if (pressed->kind == HostControlKind::Tree) {
            TreePress(*pressed, x, y, message.flags & 1);
        }
    }

    void Release(const HostMessage& message) {
        HostWindowCapture(nullptr);
        Control* control = std::exchange(pressed, nullptr);
        dirty = true;
        if (control && control->box)
            control->box->Release();
        else if (control && control->kind != HostControlKind::Tree && Contains(control->rect, message.x, message.y))
            Command(*control);
    }

    void Move(const HostMessage& message) {
        Control* now = At(message.x, message.y);
        dirty = dirty || now != over || pressed;
        over = now;
        if (pressed && pressed->box)
            pressed->box->Drag(message.x - pressed->rect.left, message.y - pressed->rect.top);
    }

    void Wheel(const HostMessage& message) {
        Control* control = over ? over : focus;
        const s32 turned = wheelRest - s32(message.value) * 3;
        const s32 rows = turned / HostWheelNotch;
        wheelRest = turned % HostWheelNotch;
        if (control && control->box && control->HasLines())
            control->box->Scroll(rows);
        else if (control && control->kind == HostControlKind::Tree)
            control->top =
                std::clamp(control->top + rows, 0, std::max(s32(Rows(*control).size()) - RowsShown(*control), 0));
        dirty = true;
    }

    void Key(const HostMessage& message) {
        u32 key = message.value;
        dirty = true;
        if (message.flags & HostKeyAlt)
            return;
        bool inLines = focus && focus->kind == HostControlKind::EditLines;
        if (key == HostVkTab) {
            MoveFocus(shift ? -1 : 1);
        } else if (key == HostVkEscape) {
            Tell(HostDialogEvent::Command, CANCEL);
        } else if (key == HostVkSpace && focus && (focus->IsButton() || focus->kind == HostControlKind::CheckBox)) {
            Command(*focus);
        } else if ((key & 0xFF) == HostVkEnter && !inLines) {
            if (focus && focus->IsButton()) {
                Command(*focus);
                return;
            }
            for (Control& control : controls) {
                if (control.kind == HostControlKind::DefaultButton) {
                    Command(control);
                    return;
                }
            }
        } else if (focus && focus->box) {
            focus->box->Key(key, shift, ctrl);
        } else if (focus && focus->kind == HostControlKind::Tree) {
            TreeKey(*focus, key);
        } else if (key == HostVkLeft || key == HostVkUp) {
            MoveFocus(-1);
        } else if (key == HostVkRight || key == HostVkDown) {
            MoveFocus(1);
        }
    }

    void Type(const HostMessage& message) {
        bool typed = message.value >= ' ' || (message.value == '\r' && focus && focus->HasLines());
        if (focus && focus->box && typed && message.value != 127)
            focus->box->Type(char16_t(message.value));
        dirty = true;
    }

    // Wraps the label at blanks; a text that needs more room than it has gets a smaller face.
    void DrawLabel(HostCanvas& canvas, const Control& control, const HostRect& rect, u32 colour) {
        HostFont* face = control.font;
        s32 width = rect.Width(), height = rect.Height();
        std::vector<std::u16string_view> lines = HostTextWrap(face, control.text, width);
        std::unique_ptr<HostFont, void (*)(HostFont*)> smaller(nullptr, HostFontDestroy);
        for (s32 size = 10; size >= 8 && s32(lines.size() * HostFontHeight(face)) > height + 3; --size) {
            smaller.reset(HostFontCreate("MS Shell Dlg", -size, false, false));
            face = smaller.get();
            lines = HostTextWrap(face, control.text, width);
        }
        s32 y = rect.top;
        for (std::u16string_view line : lines) {
            canvas.TextAt(rect.left, y, face, colour, line);
            y += s32(HostFontHeight(face));
            size_t begin = size_t(line.data() - control.text.data());
            if (control.mark >= begin && control.mark < begin + line.size()) {
                s32 x = rect.left + s32(HostFontWidth(face, line.data(), u32(control.mark - begin)));
                canvas.Fill({x, y - 1, x + s32(HostFontWidth(face, &control.text[control.mark], 1)), y}, colour);
            }
        }
    }

    void DrawMark(HostCanvas& canvas, const Control& control, const HostRect& text, u32 colour) {
        if (control.mark >= control.text.size())
            return;
        u32 before = HostFontWidth(control.font, control.text.data(), u32(control.mark));
        u32 width = HostFontWidth(control.font, control.text.data() + control.mark, 1);
        s32 y = (text.top + text.bottom + s32(HostFontHeight(control.font))) / 2 - 1;
        canvas.Fill({text.left + s32(before), y, text.left + s32(before + width), y + 1}, colour);
    }

    void DrawButton(HostCanvas& canvas, const Control& control) {
        bool down = pressed == &control && over == &control, isDefault = control.kind == HostControlKind::DefaultButton;
        u32 fill = down ? HostLookButtonDown : over == &control ? HostLookButtonOver : HostLookButton;
        u32 colour = HostLookText, line = focus == &control ? HostLookAccent : HostLookLine;
        if (!control.enabled) {
            fill = HostLookQuiet;
            colour = HostLookFaint;
        } else if (isDefault) {
            fill = down ? HostLookAccentDark : over == &control ? HostLookAccentLight : HostLookAccent;
            colour = HostLookOnAccent;
            line = HostLookAccentDark;
        }
        canvas.Box(control.rect, HostLookRadius, fill, line);
        HostRect inside = {control.rect.left + 2, control.rect.top + 2, control.rect.right - 2,
                           control.rect.bottom - 2};
        if (focus == &control)
            canvas.Box(inside, HostLookRadius - 2, fill, isDefault ? HostLookOnAccent : HostLookAccent);
        s32 width = s32(HostFontWidth(control.font, control.text.data(), u32(control.text.size())));
        HostRect text = inside;
        text.left = std::max((inside.left + inside.right - width) / 2, inside.left + 2);
        canvas.Text(text, control.font, colour, control.text);
        DrawMark(canvas, control, text, colour);
    }

    void DrawCheckBox(HostCanvas& canvas, const Control& control) {
        constexpr s32 size = 13;
        s32 top = (control.rect.top + control.rect.bottom - size) / 2, left = control.rect.left;
        u32 line = focus == &control || over == &control ? HostLookAccent : HostLookLine;
        bool filled = control.ticked && control.enabled;
        canvas.Box({left, top, left + size, top + size}, 3, filled ? HostLookAccent : HostLookField,
                   filled ? HostLookAccentDark : line);
        for (s32 i = 0; control.ticked && i < 7; ++i) {
            // A tick: three steps down, four up.
            s32 x = left + 3 + i, y = top + (i < 3 ? 5 + i : 9 - i);
            canvas.Fill({x, y, x + 1, y + 3}, control.enabled ? HostLookOnAccent : HostLookFaint);
        }
        HostRect text = {left + size + 6, control.rect.top, control.rect.right, control.rect.bottom};
        u32 colour = control.enabled ? HostLookText : HostLookFaint;
        canvas.Text(text, control.font, colour, control.text);
        DrawMark(canvas, control, text, colour);
    }

    void DrawTree(HostCanvas& canvas, const Control& tree) {
        const HostRect& rect = tree.rect;
        canvas.Box(rect, HostLookRadius, HostLookField, focus == &tree ? HostLookAccent : HostLookLine);
        std::vector<TreeRow> rows = Rows(tree);
        canvas.SetClip({rect.left + 2, rect.top + 2, rect.right - 2, rect.bottom - 2});
        s32 y = rect.top + 3, height = RowHeight(tree);
        for (size_t i = size_t(tree.top); i < rows.size() && y < rect.bottom; ++i, y += height) {
            const TreeItem& item = tree.items[rows[i].item - 1];
            s32 x = rect.left + 4 + rows[i].depth * TREE_INDENT;
            if (item.hasChildren) {
                // A triangle that points to the right, or down when the item is open.
                for (s32 step = 0; step < 4; ++step) {
                    s32 middleX = x + 6, middleY = y + height / 2;
                    HostRect bar =
                        item.open
                            ? HostRect{middleX - 3 + step, middleY - 2 + step, middleX + 4 - step, middleY - 1 + step}
                            : HostRect{middleX - 2 + step, middleY - 3 + step, middleX - 1 + step, middleY + 4 - step};
                    canvas.Fill(bar, HostLookText);
                }
            }
            // A folder.
            s32 icon = x + TREE_INDENT, top = y + (height - 11) / 2;
            canvas.Fill({icon, top, icon + 6, top + 3}, 0xC99A3E);
            canvas.Fill({icon, top + 2, icon + 14, top + 11}, 0xE3B75C);
            canvas.Fill({icon, top + 10, icon + 14, top + 11}, 0xC99A3E);
            s32 text = icon + 19, width = s32(HostFontWidth(tree.font, item.text.data(), u32(item.text.size())));
            bool isChosen = rows[i].item == tree.chosen;
            if (isChosen)
                canvas.Box({text - 3, y, text + width + 4, y + height}, 3, HostLookAccent, HostLookAccent);
            canvas.Text({text, y, rect.right, y + height}, tree.font, isChosen ? HostLookOnAccent : HostLookText,
                        item.text);
        }
        canvas.ClearClip();
        HostBarDraw(canvas, rect, tree.top, RowsShown(tree), s32(rows.size()));
    }

    void DrawSign(HostCanvas& canvas) {
        constexpr s32 left = 16, top = 16, size = 32;
        u32 colour = isError ? HostLookError : HostLookAccent;
        canvas.Box({left, top, left + size, top + size}, size / 2, colour, colour);
        canvas.Fill({left + 14, top + (isError ? 7 : 13), left + 18, top + (isError ? 20 : 25)}, HostLookOnAccent);
        s32 dot = top + (isError ? 22 : 7);
        canvas.Fill({left + 14, dot, left + 18, dot + 4}, HostLookOnAccent);
    }

    void Draw() {
        dirty = false;
        HostRect client, insets;
        HostWindowGetClient(window, client, insets);
        HostCanvas canvas(client.Width(), client.Height(), HostLookBack,
                          HostWindowGetScale(window));
        if (hasSign)
            DrawSign(canvas);
        for (Control& control : controls) {
            if (!control.shown)
                continue;
            if (control.box)
                control.box->Draw(canvas, control.rect, focus == &control, control.enabled);
            else if (control.kind == HostControlKind::Text)
                DrawLabel(canvas, control, control.rect, HostLookText);
            else if (control.kind == HostControlKind::CheckBox)
                DrawCheckBox(canvas, control);
            else if (control.kind == HostControlKind::Tree)
                DrawTree(canvas, control);
            else
                DrawButton(canvas, control);
        }
        if (focus && focus->IsTyped())
            HostImeSetRect(focus->box->CaretRect());
        HostWindowPaint(window, canvas.Pixels(), canvas.Width(), canvas.Height());
    }

    bool Handle(const HostMessage& message) {
        switch (message.kind) {
        case HostMsgPaint: dirty = true; break;
        case HostMsgClose: Tell(HostDialogEvent::Close); break;
        case HostMsgTimer: Tell(HostDialogEvent::Timer); break;
        case POSTED: Tell(HostDialogEvent::Posted, message.value, message.flags); break;
        case HostMsgMouseMove: Move(message); break;
        case HostMsgButtonDown: Press(message); break;
        case HostMsgButtonUp: Release(message); break;
        case HostMsgWheel: Wheel(message); break;
        case HostMsgChar: Type(message); break;
        case HostMsgSysChar: PressMark(char16_t(message.value)); break;
        case HostMsgMouseLeave:
            over = nullptr;
            dirty = true;
            break;
        case HostMsgFocusOut:
            shift = ctrl = false;
            hadKeyboard = true;
            break;
        case HostMsgKeyDown:
        case HostMsgKeyUp: {
            bool down = message.kind == HostMsgKeyDown;
            if (message.value == HostVkShift)
                shift = down;
            else if ((message.value & 0xFF) == HostVkCtrl)
                ctrl = down;
            else if (down)
                Key(message);
            break;
        }
        case HostMsgImeText:
        case HostMsgImeEnd:
            if (focus && focus->box)
                focus->box->Compose(message.kind == HostMsgImeText ? message.text : u"");
            dirty = true;
            break;
        default:
            return false;
        }
        return message.kind == HostMsgClose;
    }

    // The command of a control, as if the player had used it.
    void Answer(u32 id) {
        if (Control* control = Find(id))
            Command(*control);
    }

    // It belongs to a full screen and stays above it. To ask for more would end the full screen under i3.
    void Raise() {
        if (!HostWindowFindFullScreen())
            HostWindowShow(window, HostShow::Raise);
    }

    s32 Run() {
        Tell(HostDialogEvent::Open);
        if (!focus)
            MoveFocus(1);
        if (HostDialogAnswers().opened)
            HostDialogAnswers().opened(this);
        HostWindowShow(window, HostShow::Show);
        Raise();
        while (!ended) {
            if (dirty && !HostMessagePeek())
                Draw();
            HostMessage message = {};
            if (!HostMessageGet(message)) {
                HostMessageQuit();                    // for the loop behind this one
                return -1;
            }
            // The other windows of the thread live on, but take no orders. A click on them, or only the pointer, may have
            // given them the keyboard.
            bool isKey = message.kind >= HostMsgKeyDown && message.kind <= HostMsgSysChar;
            if (isKey && hadKeyboard)
                message.window = window;
            bool isOrder = isKey || message.kind == HostMsgClose ||
                           (message.kind >= HostMsgMouseMove && message.kind <= HostMsgWheel);
            if (message.window == window || !isOrder)
                HostMessageDispatch(message);
            else if (message.kind == HostMsgButtonDown)
                Raise();
            if (message.window != window && message.kind == HostMsgPaint)
                HostD3dPresentAgain(message.window);  // the game waits, and draws nothing
        }
        return result;
    }
};

// Batch runs have nobody, unless a test answers.
bool HostDialogMayShow() {
    return (!std::getenv("HOST_BATCH") || HostDialogAnswers().opened) && HostDisplayPresent();
}

namespace {

s32 Run(const HostDialogDesc& desc, const Units& units, const std::function<void(HostDialog&)>& prepare) {
    HostDialog dialog;
    dialog.proc = desc.proc;
    dialog.user = desc.user;
    s32 width = desc.width * units.x / 4, height = desc.height * units.y / 8;
    HostMonitor monitor = {};
    HostMonitorGet(HostWindowActive(), monitor);
    s32 left = std::max((monitor.work.left + monitor.work.right - width) / 2, monitor.work.left);
    s32 top = std::max((monitor.work.top + monitor.work.bottom - height) / 2, monitor.work.top);
    HostWindowProc proc = [](const HostMessage& message, void* user) {
        return static_cast<HostDialog*>(user)->Handle(message);
    };
    dialog.window = HostWindowCreate({"Quillmark_Dialog", desc.title, {left, top, left + width, top + height},
                                      HostStyleFrame | HostStyleClose | HostStyleArrow | (desc.top ? u32(HostStyleTop) : 0), proc, &dialog});
    if (!dialog.window)
        return -1;
    std::unique_ptr<HostFont, void (*)(HostFont*)> font(MakeFont(units), HostFontDestroy);
    dialog.font = font.get();
    dialog.controls.reserve(desc.count);
    for (const HostControl& from : std::span(desc.controls, desc.count)) {
        Control& control = dialog.controls.emplace_back();
        control.kind = from.kind;
        control.id = from.id;
        control.rect = {from.x * units.x / 4, from.y * units.y / 8, (from.x + from.width) * units.x / 4,
                        (from.y + from.height) * units.y / 8};
        control.shown = !from.hidden;
        control.font = dialog.font;
        if (control.HasLines() || control.kind == HostControlKind::Edit) {
            control.box = std::make_unique<HostTextBox>(control.HasLines(), control.kind == HostControlKind::ReadLines);
            control.box->SetFont(dialog.font);
        }
        dialog.SetLabel(control, from.text ? from.text : u"");
    }
    if (prepare)
        prepare(dialog);
    {
        std::lock_guard guard(LiveLock());
        Live().push_back(&dialog);
    }
    s32 result = dialog.Run();
    {
        std::lock_guard guard(LiveLock());
        std::erase(Live(), &dialog);
    }
    dialog.Tell(HostDialogEvent::Destroy);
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
    dialog->ended = true;
}

void HostDialogPost(HostDialog* dialog, u32 a, u32 b) {
    std::lock_guard guard(LiveLock());
    if (std::find(Live().begin(), Live().end(), dialog) != Live().end())
        HostMessagePost({dialog->window, POSTED, 0, 0, a, b, nullptr, nullptr});
}

void HostDialogSetText(HostDialog* dialog, u32 id, const char16_t* text) {
    if (!id)
        HostWindowSetTitle(dialog->window, text);
    else if (Control* control = dialog->Find(id))
        dialog->SetLabel(*control, text);
    dialog->dirty = true;
}

u32 HostDialogGetText(HostDialog* dialog, u32 id, char16_t* out, u32 n) {
    const Control* control = dialog->Find(id);
    std::u16string text = !control ? std::u16string() : control->box ? control->box->GetText() : control->text;
    if (n)
        HostTextCopy(out, n, text);
    return u32(text.size());
}

void HostDialogSetState(HostDialog* dialog, u32 id, bool shown, bool enabled) {
    Control* control = dialog->Find(id);
    if (!control)
        return;
    control->shown = shown;
    control->enabled = enabled;
    if (dialog->focus == control && !control->TakesFocus())
        dialog->MoveFocus(1);
    dialog->dirty = true;
}

void HostDialogSetTicked(HostDialog* dialog, u32 id, bool on) {
    if (Control* control = dialog->Find(id))
        control->ticked = on;
    dialog->dirty = true;
}

bool HostDialogGetTicked(HostDialog* dialog, u32 id) {
    const Control* control = dialog->Find(id);
    return control && control->ticked;
}

void HostDialogSetFocus(HostDialog* dialog, u32 id) {
    if (Control* control = dialog->Find(id))
        dialog->Focus(control);
}

void HostDialogSetLimit(HostDialog* dialog, u32 id, u32 characters) {
    if (Control* control = dialog->Find(id); control && control->box)
        control->box->SetLimit(characters);
}

void HostDialogSetFont(HostDialog* dialog, u32 id, HostFont* font) {
    Control* control = dialog->Find(id);
    if (!control)
        return;
    control->font = font;
    if (control->box)
        control->box->SetFont(font);
    dialog->dirty = true;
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
    dialog->dirty = true;
}

u32 HostTreeAdd(HostDialog* dialog, u32 id, u32 parent, const char16_t* text, void* user, bool hasChildren) {
    Control* tree = dialog->Find(id);
    if (!tree)
        return 0;
    tree->items.push_back({parent, text, user, hasChildren});
    dialog->dirty = true;
    return u32(tree->items.size());
}

void* HostTreeUser(HostDialog* dialog, u32 id, u32 item) {
    const Control* tree = dialog->Find(id);
    return tree && item && item <= tree->items.size() ? tree->items[item - 1].user : nullptr;
}

HostDialogAnswerer& HostDialogAnswers() {
    static HostDialogAnswerer& answers = *new HostDialogAnswerer;
    return answers;
}

void HostDialogCommand(HostDialog* dialog, u32 id) {
    dialog->Answer(id);
}

HostWindow* HostDialogWindow(HostDialog* dialog) {
    return dialog->window;
}

namespace {

constexpr char BOX_TASK[] = "HostMessageBox";

u32 ShowBox(std::u16string_view text, const char16_t* caption, bool error, bool withCancel) {
    constexpr s32 margin = 16, sign = 32 + margin, widest = 400, buttonWidth = 84, buttonHeight = 26;
    // Laid out in pixels: one dialog unit is one.
    constexpr Units pixels = {4, 8};
    std::unique_ptr<HostFont, void (*)(HostFont*)> font(HostFontCreate("MS Shell Dlg", -13, false, false),
                                                        HostFontDestroy);
    std::vector<std::u16string_view> lines = HostTextWrap(font.get(), text, widest);
    u32 textWidth = 0;
    for (std::u16string_view line : lines)
        textWidth = std::max(textWidth, HostFontWidth(font.get(), line.data(), u32(line.size())));
    s32 textHeight = s32(lines.size() * HostFontHeight(font.get()));
    s32 width = std::max(2 * margin + sign + s32(textWidth), 300);
    s32 top = margin + std::max(textHeight, 32) + margin;
    // A short text stands beside the middle of the sign.
    s32 textTop = margin + std::max((32 - textHeight) / 2, 0);
    s32 cancel = width - margin - buttonWidth, ok = withCancel ? cancel - buttonWidth - 8 : cancel;
    std::u16string label;
    for (char16_t c : text)
        label += c == '&' ? u"&&" : std::u16string(1, c);
    HostControl controls[] = {
        {HostControlKind::Text, 10, margin + sign, textTop, s32(textWidth) + 1, textHeight, label.c_str(), false},
        {HostControlKind::DefaultButton, OK, ok, top, buttonWidth, buttonHeight, u"OK", false},
        {HostControlKind::Button, CANCEL, cancel, top, buttonWidth, buttonHeight, u"Cancel", !withCancel}};
    HostDialogProc proc = [](HostDialog* dialog, HostDialogEvent event, u32 id, u32, void* user) {
        if (event == HostDialogEvent::Command || event == HostDialogEvent::Close)
            HostDialogEnd(dialog, event == HostDialogEvent::Command && id == OK ? s32(OK) : *static_cast<s32*>(user));
    };
    s32 closed = withCancel ? CANCEL : OK;
    HostDialogDesc desc = {caption, width, top + buttonHeight + margin, 0, true, controls, 3, proc, &closed};
    s32 result = Run(desc, pixels, [&](HostDialog& dialog) {
        dialog.hasSign = true;
        dialog.isError = error;
        for (Control& control : dialog.controls)
            control.font = font.get();
    });
    return result < 0 ? OK : u32(result);
}

// The caption and the text.
u32 ShowBoxTask(const void* data, u32) {
    const auto* caption = static_cast<const char16_t*>(data);
    return HostMessageBox(caption + std::char_traits<char16_t>::length(caption) + 1, caption, true, false);
}

const HostTask TASKS[] = {{BOX_TASK, ShowBoxTask}, {}};
const bool s_added = (HostTaskAdd(TASKS), true);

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
        const std::u16string all = std::u16string(caption) + u'\0' + text + u'\0';
        HostTaskReplace(BOX_TASK, all.data(), u32(all.size()) * 2);
    }
    HostDebugText(HostTextToUtf8(text).c_str());
    HostProcessExit(1);
}
