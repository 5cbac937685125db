#include "Base/rtl/File.h"
#include "Base/rtl/Random.h"
#include "Base/rtl/SmoothedValue.h"
#include "Engine/Graphics/FntColor.h"
#include "Ui/Controls/UiCtlMarks.h"
#include "Ui/Game/Item/GmDoll.h"
#include "Ui/Pregame/CrPage.h"
#include "Ui/Pregame/UiPregameFiles.h"
#include "Ui/UiApi.h"
#include "Ui/UiArt.h"

// The page for the face, the hair and their colours. Each of these has a picker: a grid of small characters (dolls),
// one for each option.

namespace {

constexpr u32 COLUMNS = 4, MAX_OPTIONS = 16;
constexpr f32 PICKER_WIDTH = 308, TITLE_HEIGHT = 27;
constexpr f32 PITCH = 73;                         // from one cell to the next
constexpr f32 CELL_SIZE = 68, LARGE_CELL_SIZE = 78.2f, SELECTION_SIZE = 85.1f;
constexpr f32 FADE_SECONDS = 0.5f, INACTIVE_ALPHA = 0.1f;

// Places a cell in its picker. If there is little space, the picker is narrower than PICKER_WIDTH, and its cells are
// smaller.
void PlaceCell(HFrame frame, u32 index, f32 size) {
    const FrameSize picker = FrameGetGeometry(FrameGetParent(frame)).size;
    const f32 scale = picker.width / PICKER_WIDTH;
    const Vec2 centre = Vec2{f32(index % COLUMNS) * PITCH + 42, -f32(index / COLUMNS) * PITCH - 35} * scale;
    size *= scale;
    FrameSetRect(frame, centre + Vec2{0, picker.height - TITLE_HEIGHT} - Vec2{size, size} * 0.5f, {size, size});
}

// An option of the appearance: a doll with a border, which grows while it is selected or under the pointer. Create
// parameter: its index.
class CCell : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CCell::IgnoreMouseWheel>(FRAME_MSG_MOUSE_WHEEL)}; }

    static constexpr u32 NOTIFY_CLICK = 8;

    void OnCreate(FrameArg param) override {
        m_index = param.U32();
        RegisterMessages({FRAME_MSG_TICK});
    }
    // Changes the size and the opacity smoothly.
    void OnTimeTick(const FrameTickMsg& tick) override {
        if (!FrameIsVisible(FrameGetParent(frame)))
            return;
        m_size.target = m_isSelected || m_isHovered ? LARGE_CELL_SIZE : CELL_SIZE;
        m_size.Step(tick.smoothed);
        PlaceCell(frame, m_index, m_size.current);
        const f32 targetAlpha = m_isVisible ? 1 : 0;
        if (m_alpha == targetAlpha)
            return;
        const f32 maxChange = tick.smoothed / FADE_SECONDS;
        m_alpha = std::clamp(targetAlpha, m_alpha - maxChange, m_alpha + maxChange);
        FrameSendMessage(frame, DOLL_SET_ALPHA, &m_alpha);
        FrameSetAlpha(frame, m_alpha);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 layerAboveDoll = 9;
        constexpr f32 margin = 2.5f;
        if (UiIsBuilding(content, layerAboveDoll))
            UiDrawImage(frame, {-margin, -margin, content.width + margin, content.height + margin},
                        UI_FILE_OPTION_FRAME, {64, 64}, layerAboveDoll);
    }
    void OnMeasure(const FrameMeasureMsg&) override {}
    void OnMouseDown(const FrameMouseMsg&) override { FrameNotifyParent(frame, NOTIFY_CLICK, m_index); }
    void OnMouseOver(bool over) override {
        m_isHovered = over;
        UpdatePriority();
    }

    void SetSelected(bool isSelected) {
        m_isSelected = isSelected;
        UpdatePriority();
    }
    void SetVisible(bool isVisible) { m_isVisible = isVisible; }
    intptr_t IgnoreMouseWheel() { return 0; }

private:
    u32  m_index = 0;
    bool m_isSelected = false, m_isHovered = false, m_isVisible = false;
    f32  m_alpha = 0.01f;                         // not the target, so that the first tick sends it to the doll
    SmoothedValue<f32> m_size{0.075f, CELL_SIZE, CELL_SIZE};

    void UpdatePriority() { FrameSetPriority(frame, m_isSelected || m_isHovered ? 2 : 1); }
};

intptr_t CellProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE) {
        a.Ref<FrameProcQuery>().baseProc = GmDollProc;
        a.Ref<FrameProcQuery>().baseParam = {};
    }
    return UiCtlInstance<CCell>(msg, a, b);
}

intptr_t PickerBackgroundProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CONTENT_BUILT && UiIsBuilding(a.Ref<FrameContentMsg>(), 0))
        FrameAddNineSlice(msg.frame, a.Ref<FrameContentMsg>().client, FileIdToName(UI_FILE_OPTION_BACKGROUND),
                          {128, 128}, UI_ART_BLEND, UI_ART_TEXTURE, 0);
    return FrameDefaultProc(msg, a, b);
}

intptr_t LabelBackgroundProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CONTENT_BUILT && UiIsBuilding(a.Ref<FrameContentMsg>(), 0)) {
        const FrameRect& client = a.Ref<FrameContentMsg>().client;
        UiDrawImage(msg.frame, {-5, -4, client.right, client.top + 4}, UI_FILE_LABEL_BACKGROUND, {256, 64}, 0);
    }
    return FrameDefaultProc(msg, a, b);
}

struct PickerType {
    CharAppearance field;
    u32 title, view;
};
constexpr PickerType PICKERS[] = {
    {CHAR_HAIR_STYLE, 415, DOLL_VIEW_FROM_ABOVE}, {CHAR_HAIR_COLOR, 416, DOLL_VIEW_FROM_ABOVE},
    {CHAR_FACE, 419, DOLL_VIEW_FACE},             {CHAR_SKIN_COLOR, 417, DOLL_VIEW_PORTRAIT},
};

// The options of one field. Only the picker that was last under the pointer displays its dolls. Its child id is its
// index in PICKERS.
class CPicker : public CCrPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CPicker::OnFieldChanged>(CR_NOTICE_APPEARANCE),
            On<&CPicker::OnCharacterChanged>(CR_NOTICE_SEX, CR_NOTICE_PROFESSION),
        };
    }

    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {PICKER_WIDTH, f32((CountOptions() + COLUMNS - 1) / COLUMNS) * PITCH + TITLE_HEIGHT};
    }
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        FrameSetRect(Child(CHILD_TITLE), {14, size.height - 26}, {200, 22});
        UpdateSelection();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId < FIRST_CELL || notify.code != CCell::NOTIFY_CLICK)
            return;
        UiPlaySound(FileIdToName(UI_SOUND_PICK), false);
        m_context->SetAppearanceField(m_type.field, notify.a.U32());
    }
    void OnTimer(const FrameTimerMsg&) override { UpdateNextDoll(); }

    void MoveSelection(u32 arrowKey) {
        const u32 count = CountOptions();
        if (!count)
            return;
        const u32 selected = std::min(GetSelected(), count - 1);
        m_context->SetAppearanceField(m_type.field, CrStepInGrid(selected, count, arrowKey));
    }
    // Only the active picker shows its dolls and updates them.
    void SetActive(bool isActive) {
        constexpr f32 maxPause = 2;
        if (isActive == m_isActive)
            return;
        m_isActive = isActive;
        if (m_isActive)
            UpdateDolls();
        for (u32 i = 0; i < MAX_OPTIONS && Child(FIRST_CELL + i); ++i) {
            const f32 pause = RandomFloat() * maxPause;           // so that their idle animations aren't synchronised
            UiCall(Child(FIRST_CELL + i), &CCell::SetVisible, m_isActive);
            if (m_isActive)
                Send(FIRST_CELL + i, DOLL_PAUSE, &pause);
        }
        UiFadeTo(Child(CHILD_BACKGROUND), m_isActive ? 1 : INACTIVE_ALPHA, FADE_SECONDS);
        UiFadeTo(Child(CHILD_SELECTION), m_isActive, FADE_SECONDS);
    }
    // The other pickers have to show the new face, hair or colour, too.
    void OnFieldChanged(u32 field) {
        if (field == m_type.field) {
            UpdateSelection();
        } else if (field != CHAR_PROFESSION && field != CHAR_SIZE) {
            m_updatedDolls = 0;
            UpdateNextDoll();
        }
    }
    void OnCharacterChanged() {
        m_isStale = true;
        FrameUpdateSize(frame);
        if (m_isActive)
            UpdateDolls();
    }

private:
    enum : u32 { CHILD_BACKGROUND, CHILD_TITLE, CHILD_SELECTION, FIRST_CELL };
    PickerType m_type;
    bool m_isActive = false;
    bool m_isStale = true;                        // the dolls have another sex or profession
    u32  m_updatedDolls = 0;                      // how many dolls show the current values of the other fields

    u32 CountOptions() const {
        return std::min(CrLookCountOptions(m_context->GetAppearance(), m_type.field), MAX_OPTIONS);
    }
    u32 GetSelected() const { return CrLookGetOption(m_context->GetAppearance(), m_type.field); }

    void Build() override {
        m_type = PICKERS[FrameGetChildId(frame)];
        FrameSetAlpha(FrameCreate(frame, FRAME_STYLE_FILL, CHILD_BACKGROUND, PickerBackgroundProc), INACTIVE_ALPHA);
        FrameSetPriority(CrAddLabel(frame, CHILD_TITLE, m_type.title), 1);
        HFrame selection = FrameCreate(frame, 0, CHILD_SELECTION, UiCtlAnimSelectionProc);
        FrameSetAlpha(selection, 0);
        FrameSetPriority(selection, 4);
        UiIgnoreMouse(selection);
    }

    void AddCell(u32 index) {
        constexpr u32 bodyParts = 0xFFFFFFF0;
        const DollFocus focus = {m_type.view, true};
        const DollMouse mouse = {false, false, m_type.view};
        HFrame cell = FrameCreate(frame, DOLL_GLOW_APART | DOLL_SECOND_SKELETON, FIRST_CELL + index, CellProc, index);
        FrameSendMessage(cell, DOLL_FOCUS, &focus);
        FrameSendMessage(cell, DOLL_HIDE_PARTS, bodyParts);
        FrameSendMessage(cell, DOLL_SET_MOUSE, &mouse);
        UiCall(cell, &CCell::SetVisible, true);
    }
    void UpdateDoll(u32 index) {
        const u32 appearance = CrLookWithOption(m_context->GetAppearance(), m_type.field, index);
        Send(FIRST_CELL + index, DOLL_SET_APPEARANCE, CrLookWithField(appearance, CHAR_SIZE, ~0u));
    }
    // Updates one doll at a time, because that takes a while. A timer continues with the next one.
    void UpdateNextDoll() {
        constexpr f32 pause = 1.f / 32;
        if (!m_isActive || m_updatedDolls >= CountOptions())
            return;
        UpdateDoll(m_updatedDolls++);
        FrameSetTimer(frame, 0, pause);
    }
    // Creates and removes dolls if the number of options may have changed. Otherwise, only continues updating them.
    void UpdateDolls() {
        if (!std::exchange(m_isStale, false))
            return UpdateNextDoll();
        for (u32 i = 0; i < MAX_OPTIONS; ++i) {
            if (i >= CountOptions()) {
                Close(FIRST_CELL + i);
                continue;
            }
            if (!Child(FIRST_CELL + i))
                AddCell(i);
            UpdateDoll(i);
        }
        m_updatedDolls = CountOptions();
        UpdateSelection();
    }
    void UpdateSelection() {
        for (u32 i = 0; i < MAX_OPTIONS && Child(FIRST_CELL + i); ++i)
            UiCall(Child(FIRST_CELL + i), &CCell::SetSelected, i == GetSelected());
        PlaceCell(Child(CHILD_SELECTION), GetSelected(), SELECTION_SIZE);
    }
};

class CAppearancePage : public CCrPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CAppearancePage::OnMouseOverChanged>(FRAME_MSG_MOUSE_OVER_CHANGED),
        };
    }

    // Each side of the screen has a column of two pickers.
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        PlaceColumn(Side::Left, 0, 1, size.Size());
        PlaceColumn(Side::Right, 2, 3, size.Size());
    }
    void OnKeyDown(const FrameKeyMsg& key) override { UiCall(Child(m_active), &CPicker::MoveSelection, key.code); }

    void OnMouseOverChanged(const FrameMouseOverMsg& over) {
        const HFrame hovered = over.frame;
        for (u32 id = 0; hovered && id < std::size(PICKERS); ++id)
            if (id != m_active && (hovered == Child(id) || FrameContains(Child(id), hovered))) {
                UiCall(Child(m_active), &CPicker::SetActive, false);
                m_active = id;
                UiCall(Child(m_active), &CPicker::SetActive, true);
            }
    }

private:
    u32 m_active = 0;

    // Returns the height of a picker's dolls at their full size.
    f32 GetGridHeight(u32 id) const { return FrameGetDesiredSize(Child(id), {}).height - TITLE_HEIGHT; }

    enum class Side { Left, Right };
    // Places two pickers, one below the other. If there is little space, they are scaled down, except for their titles.
    void PlaceColumn(Side side, u32 upper, u32 lower, FrameSize size) const {
        constexpr f32 margin = 20, topMargin = 36, gap = 40;
        const f32 availableHeight = size.height - topMargin - gap - 2 * TITLE_HEIGHT;
        const f32 scale = std::clamp(availableHeight / (GetGridHeight(upper) + GetGridHeight(lower)), 0.f, 1.f);
        const f32 width = PICKER_WIDTH * scale;
        const f32 left = side == Side::Left ? margin : size.width - width - margin;
        f32 top = size.height - topMargin;
        for (u32 id : {upper, lower}) {
            const f32 height = TITLE_HEIGHT + GetGridHeight(id) * scale;
            FrameSetRect(Child(id), {left, top - height}, {width, height});
            top -= height + gap;
        }
    }

    void Build() override {
        for (u32 id = 0; id < std::size(PICKERS); ++id)
            FrameCreate(frame, FRAME_STYLE_RELAYOUT_PARENT, id, UiCtlInstance<CPicker>, m_context);
        for (u32 key : {EvtKeyDown, EvtKeyLeft, EvtKeyRight, EvtKeyUp})
            FrameRegisterHotkey(frame, key, FRAME_HOTKEY_ANY);
        UiCall(Child(m_active), &CPicker::SetActive, true);
    }
};

}  // namespace

intptr_t CrAppearanceProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CAppearancePage>(msg, a, b);
}

HFrame CrAddLabel(HFrame parent, u32 id, u32 text, const char16_t* name) {
    HFrame label = FrameCreate(parent, CTL_TEXT_MIDDLE, id, CtlTextProc, TextEncodeId(text), name);
    FrameAddProc(label, LabelBackgroundProc);
    UiStyleText(label, UI_FONT_HEADING, UI_COLOR_LABEL, FONT_SHADOW);
    return label;
}

// Returns the next option in the direction of an arrow key. At the edge of the grid, continues on the opposite side.
u32 CrStepInGrid(u32 index, u32 count, u32 key) {
    switch (key) {
    case EvtKeyLeft: return (index + count - 1) % count;
    case EvtKeyRight: return (index + 1) % count;
    case EvtKeyDown: return index + COLUMNS < count ? index + COLUMNS : index % COLUMNS;
    case EvtKeyUp: return index >= COLUMNS ? index - COLUMNS : index + (count - 1 - index) / COLUMNS * COLUMNS;
    default: return index;
    }
}
