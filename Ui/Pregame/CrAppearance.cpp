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

// Face, hair and colours: for each of them a grid of small dolls, each of which wears one option.

namespace {

constexpr u32 COLUMNS = 4, MOST_OPTIONS = 16;
constexpr f32 PITCH = 73, CELL = 68, LARGE_CELL = 78.2f, SELECTION = 85.1f, WIDTH = 308, TITLE = 27;
constexpr f32 FADE_SECONDS = 0.5f, FAINT = 0.1f;

// In its picker, which is narrower where there is little room, with smaller cells.
void PlaceCell(HFrame frame, u32 index, f32 size) {
    const FrameSize picker = FrameGetGeometry(FrameGetParent(frame)).size;
    const f32 scale = picker.width / WIDTH;
    const Vec2 centre = Vec2{f32(index % COLUMNS) * PITCH + 42, -f32(index / COLUMNS) * PITCH - 35} * scale;
    size *= scale;
    FrameSetRect(frame, centre + Vec2{0, picker.height - TITLE} - Vec2{size, size} * 0.5f, {size, size});
}

// Lies in front of a doll's procedure. Create parameter: its index.
class CCell : public CUiPage {
public:
    enum : u32 { SET_SELECTED = 78, FADE };       // a: whether it is selected, or seen
    static constexpr u32 NOTIFY_CLICK = 8;

    void OnCreate(FrameArg param) override {
        m_index = param.U32();
        RegisterMessages({FRAME_MSG_TICK});
    }
    void OnTimeTick(const FrameTickMsg& tick) override {
        if (!FrameIsVisible(FrameGetParent(frame)))
            return;
        m_size.target = m_isSelected || m_isHovered ? LARGE_CELL : CELL;
        m_size.Step(tick.smoothed);
        PlaceCell(frame, m_index, m_size.current);
        if (m_alpha == f32(m_isSeen))
            return;
        const f32 step = tick.smoothed / FADE_SECONDS;
        m_alpha = std::clamp(f32(m_isSeen), m_alpha - step, m_alpha + step);
        FrameSendMessage(frame, DOLL_SET_ALPHA, &m_alpha);
        FrameSetAlpha(frame, m_alpha);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        constexpr u32 overTheDoll = 9;
        constexpr f32 margin = 2.5f;
        if (UiIsBuilding(content, overTheDoll))
            UiDrawImage(frame, {-margin, -margin, content.width + margin, content.height + margin},
                        UI_FILE_OPTION_FRAME, {64, 64}, overTheDoll);
    }
    void OnMeasure(const FrameMeasureMsg&) override {}
    void OnMouseDown(const FrameMouseMsg&) override { FrameNotifyParent(frame, NOTIFY_CLICK, m_index); }
    void OnMouseOver(bool over) override {
        m_isHovered = over;
        Raise();
    }

    intptr_t SetSelected(FrameArg a, FrameArg) {
        m_isSelected = bool(a);
        return Raise(), 0;
    }
    intptr_t Fade(FrameArg a, FrameArg) { return m_isSeen = bool(a); }
    intptr_t Swallow(FrameArg, FrameArg) { return 0; }
    static constexpr UiMessage<CCell> MESSAGES[] = {
        {SET_SELECTED, &CCell::SetSelected}, {FADE, &CCell::Fade}, {FRAME_MSG_MOUSE_WHEEL, &CCell::Swallow}};

private:
    u32  m_index = 0;
    bool m_isSelected = false, m_isHovered = false, m_isSeen = false;
    f32  m_alpha = 0.01f;                         // not at its target, so that the doll is told
    SmoothedValue<f32> m_size{0.075f, CELL, CELL};

    void Raise() { FrameSetPriority(frame, m_isSelected || m_isHovered ? 2 : 1); }
};

intptr_t CellProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_QUERY_BASE) {
        a.Ref<FrameProcQuery>().baseProc = GmDollProc;
        a.Ref<FrameProcQuery>().baseParam = {};
    }
    return UiCtlInstance<CCell>(msg, a, b);
}

intptr_t GroundProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CONTENT_BUILT && UiIsBuilding(a.Ref<FrameContentMsg>(), 0))
        FrameAddNineSlice(msg.frame, a.Ref<FrameContentMsg>().client, FileIdToName(UI_FILE_OPTION_BACKGROUND),
                          {128, 128}, UI_ART_BLEND, UI_ART_TEXTURE, 0);
    return FrameDefaultProc(msg, a, b);
}

intptr_t LabelGroundProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CONTENT_BUILT && UiIsBuilding(a.Ref<FrameContentMsg>(), 0)) {
        const FrameRect& client = a.Ref<FrameContentMsg>().client;
        UiDrawImage(msg.frame, {-5, -4, client.right, client.top + 4}, UI_FILE_LABEL_BACKGROUND, {256, 64}, 0);
    }
    return FrameDefaultProc(msg, a, b);
}

struct PickerKind {
    CharAppearance field;
    u32 title, view;
};
constexpr PickerKind PICKERS[] = {
    {CHAR_HAIR_STYLE, 415, DOLL_VIEW_FROM_ABOVE}, {CHAR_HAIR_COLOR, 416, DOLL_VIEW_FROM_ABOVE},
    {CHAR_FACE, 419, DOLL_VIEW_FACE},             {CHAR_SKIN_COLOR, 417, DOLL_VIEW_PORTRAIT},
};

// Only the one under the pointer shows its dolls. Its child id tells its kind.
class CPicker : public CCrPage {
public:
    static constexpr u32 ACTIVATE = 64;           // a: 0 or 1
    static constexpr u32 STEP = 65;               // a: an arrow key

    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {WIDTH, f32((Count() + COLUMNS - 1) / COLUMNS) * PITCH + TITLE};
    }
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        FrameSetRect(Child(CHILD_TITLE), {14, size.height - 26}, {200, 22});
        MarkSelection();
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId < FIRST_CELL || notify.code != CCell::NOTIFY_CLICK)
            return;
        UiPlaySound(FileIdToName(UI_SOUND_PICK), false);
        m_context->SetAppearanceField(m_kind.field, notify.a.U32());
    }
    // Dressing a doll takes a while: one at a time.
    void OnTimer(const FrameTimerMsg&) override {
        constexpr f32 pause = 1.f / 32;
        if (!m_isActive || m_dressed >= Count())
            return;
        Dress(m_dressed++);
        FrameSetTimer(frame, 0, pause);
    }

    void Step(FrameArg a) {
        if (Count())
            m_context->SetAppearanceField(m_kind.field,
                                          CrStepInGrid(std::min(Chosen(), Count() - 1), Count(), a.U32()));
    }
    void Activate(FrameArg a) {
        constexpr f32 longestPause = 2;
        if (std::exchange(m_isActive, bool(a)) == bool(a))
            return;
        if (m_isActive)
            Refresh();
        for (u32 i = 0; i < MOST_OPTIONS && Child(FIRST_CELL + i); ++i) {
            const f32 pause = RandomFloat() * longestPause;       // so that they do not breathe in step
            Send(FIRST_CELL + i, CCell::FADE, m_isActive);
            if (m_isActive)
                Send(FIRST_CELL + i, DOLL_PAUSE, &pause);
        }
        UiFadeTo(Child(CHILD_GROUND), m_isActive ? 1 : FAINT, FADE_SECONDS);
        UiFadeTo(Child(CHILD_SELECTION), m_isActive, FADE_SECONDS);
    }
    void OnField(FrameArg a) {
        if (a.U32() == m_kind.field) {
            MarkSelection();
        } else if (a.U32() != CHAR_PROFESSION && a.U32() != CHAR_SIZE) {
            m_dressed = 0;
            OnTimer({});
        }
    }
    void OnOtherFigure() {
        m_isStale = true;
        FrameUpdateSize(frame);
        if (m_isActive)
            Refresh();
    }
    static constexpr UiMessage<CPicker> MESSAGES[] = {
        {ACTIVATE, &CPicker::Activate},           {CR_NOTICE_APPEARANCE, &CPicker::OnField},
        {CR_NOTICE_SEX, &CPicker::OnOtherFigure}, {CR_NOTICE_PROFESSION, &CPicker::OnOtherFigure},
        {STEP, &CPicker::Step},
    };

private:
    enum : u32 { CHILD_GROUND, CHILD_TITLE, CHILD_SELECTION, FIRST_CELL };
    PickerKind m_kind;
    bool m_isActive = false;
    bool m_isStale = true;                        // the dolls are of another sex or profession
    u32  m_dressed = 0;                           // cells that show the other fields as they are now

    u32 Count() const { return std::min(CrLookCountOptions(m_context->GetAppearance(), m_kind.field), MOST_OPTIONS); }
    u32 Chosen() const { return CrLookGetOption(m_context->GetAppearance(), m_kind.field); }

    void Build() override {
        m_kind = PICKERS[FrameGetChildId(frame)];
        FrameSetAlpha(FrameCreate(frame, FRAME_STYLE_FILL, CHILD_GROUND, GroundProc), FAINT);
        FrameSetPriority(CrAddLabel(frame, CHILD_TITLE, m_kind.title), 1);
        HFrame selection = FrameCreate(frame, 0, CHILD_SELECTION, UiCtlAnimSelectionProc);
        FrameSetAlpha(selection, 0);
        FrameSetPriority(selection, 4);
        FrameSetMouseFlags(selection, 0, ~0u);
    }

    void AddCell(u32 index) {
        constexpr u32 body = 0xFFFFFFF0;
        const DollFocus focus = {m_kind.view, true};
        const DollMouse mouse = {false, false, m_kind.view};
        HFrame cell = FrameCreate(frame, DOLL_GLOW_APART | DOLL_SECOND_KIND, FIRST_CELL + index, CellProc, index);
        FrameSendMessage(cell, DOLL_FOCUS, &focus);
        FrameSendMessage(cell, DOLL_HIDE_PARTS, body);
        FrameSendMessage(cell, DOLL_SET_MOUSE, &mouse);
        FrameSendMessage(cell, CCell::FADE, true);
    }
    void Dress(u32 index) {
        const u32 appearance = CrLookWithOption(m_context->GetAppearance(), m_kind.field, index);
        Send(FIRST_CELL + index, DOLL_SET_APPEARANCE, CrLookWithField(appearance, CHAR_SIZE, ~0u));
    }
    void Refresh() {
        if (!std::exchange(m_isStale, false))
            return OnTimer({});
        for (u32 i = 0; i < MOST_OPTIONS; ++i) {
            if (i >= Count()) {
                Close(FIRST_CELL + i);
                continue;
            }
            if (!Child(FIRST_CELL + i))
                AddCell(i);
            Dress(i);
        }
        m_dressed = Count();
        MarkSelection();
    }
    void MarkSelection() {
        for (u32 i = 0; i < MOST_OPTIONS && Child(FIRST_CELL + i); ++i)
            Send(FIRST_CELL + i, CCell::SET_SELECTED, i == Chosen());
        PlaceCell(Child(CHILD_SELECTION), Chosen(), SELECTION);
    }
};

class CAppearance : public CCrPage {
public:
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        constexpr f32 margin = 20, fromTop = 36, between = 40;
        for (u32 column = 0; column < 2; ++column) {
            const auto cells = [&](u32 id) { return FrameGetDesiredSize(Child(id), {}).height - TITLE; };
            const f32 room = size.height - fromTop - between - 2 * TITLE;
            const f32 scale = std::clamp(room / (cells(2 * column) + cells(2 * column + 1)), 0.f, 1.f);
            f32 top = size.height - fromTop;
            for (u32 id : {2 * column, 2 * column + 1}) {
                const FrameSize picker = {WIDTH * scale, TITLE + cells(id) * scale};
                FrameSetRect(Child(id), {column ? size.width - picker.width - margin : margin, top - picker.height},
                             picker);
                top -= picker.height + between;
            }
        }
    }
    void OnKeyDown(const FrameKeyMsg& key) override { Send(m_active, CPicker::STEP, key.code); }

    void OnMouseOverChanged(FrameArg a) {
        const HFrame over = a.Ref<FrameMouseOverMsg>().frame;
        for (u32 id = 0; over && id < std::size(PICKERS); ++id)
            if (id != m_active && (over == Child(id) || FrameContains(Child(id), over))) {
                Send(std::exchange(m_active, id), CPicker::ACTIVATE, false);
                Send(id, CPicker::ACTIVATE, true);
            }
    }
    static constexpr UiMessage<CAppearance> MESSAGES[] = {
        {FRAME_MSG_MOUSE_OVER_CHANGED, &CAppearance::OnMouseOverChanged}};

private:
    u32 m_active = 0;

    void Build() override {
        for (u32 id = 0; id < std::size(PICKERS); ++id)
            FrameCreate(frame, FRAME_STYLE_SIZE_PARENT, id, UiCtlInstance<CPicker>, m_context);
        for (u32 key : {EvtKeyDown, EvtKeyLeft, EvtKeyRight, EvtKeyUp})
            FrameRegisterHotkey(frame, key, FRAME_HOTKEY_ANY);
        Send(m_active, CPicker::ACTIVATE, true);
    }
};

}  // namespace

intptr_t CrAppearanceProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CAppearance>(msg, a, b); }

HFrame CrAddLabel(HFrame parent, u32 id, u32 text, const char16_t* name) {
    HFrame label = FrameCreate(parent, CTL_TEXT_MIDDLE, id, CtlTextProc, TextEncodeId(text), name);
    FrameAddProc(label, LabelGroundProc);
    UiStyleText(label, UI_FONT_HEADING, UI_COLOR_LABEL, FONT_SHADOW);
    return label;
}

u32 CrStepInGrid(u32 index, u32 count, u32 key) {
    switch (key) {
    case EvtKeyLeft: return (index + count - 1) % count;
    case EvtKeyRight: return (index + 1) % count;
    case EvtKeyDown: return index + COLUMNS < count ? index + COLUMNS : index % COLUMNS;
    case EvtKeyUp: return index >= COLUMNS ? index - COLUMNS : index + (count - 1 - index) / COLUMNS * COLUMNS;
    default: return index;
    }
}
