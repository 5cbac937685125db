#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Ui/Controls/UiCtlPlace.h"
#include "Ui/Game/GmView.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Options/UiOptions.h"
#include "Ui/UiCtl.h"
#include "Ui/UiPage.h"

namespace {

bool ArePlacementsEqual(const PrWindowPlacement& left, const PrWindowPlacement& right) {
    return left.flags == right.flags && left.a == right.a && left.b == right.b && left.c == right.c &&
           left.d == right.d;
}

class CCustomize : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CCustomize::OnPlacement>(PrMessageWindow)}; }

    void OnCreate(FrameArg) override {
        enum : u32 {
            TEXT_HOW_TO_MOVE = 758, TEXT_HOW_TO_HIDE = 760, TEXT_HEADING = 38704, TEXT_RESET = 41930, TEXT_UNDO = 41982,
        };
        AddButton(RESET, TEXT_RESET);
        AddButton(UNDO, TEXT_UNDO);
        AddText(HOW_TO_MOVE, TextEncodeId(TEXT_HOW_TO_MOVE));
        AddText(HOW_TO_HIDE, TextEncodeId(TEXT_HOW_TO_HIDE));
        UiStyleText(AddText(HEADING, TextEncodeId(TEXT_HEADING)), UI_FONT_HEADING);
        const HFrame list = AddList(LIST, CtlFrameListProc);

        GmHudTable hud;
        NotifyWindows(UI_MSG_GET_HUD, hud);
        for (const GmHudRow& row : hud.rows) {
            AddMovingFrame(hud.view, row);
            if (!row.isLocked)
                AddCheckBox(list, row.placement, FrameGetChild(hud.view, row.child));
        }
        UpdateNames();
        UpdateControls();
    }
    void OnLanguageChanged(const FrameLanguageMsg&) override { FrameSetTimer(frame, 0, 0); }
    void OnTimer(const FrameTimerMsg&) override { UpdateNames(); }
    void OnDestroy() override { NotifyWindows(UI_MSG_ARRANGING_ENDED); }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(LIST, CTL_FRAME_LIST_NOTIFY_ITEM)) {
            const auto& item = notify.a.Ref<const CtlItemNotify>();
            if (item.code == CTL_BTN_NOTIFY_CHECKED || item.code == CTL_BTN_NOTIFY_UNCHECKED)
                PrSetWindowVisible(item.id, item.code == CTL_BTN_NOTIFY_CHECKED);
        } else if (notify.Is(RESET, CTL_BTN_NOTIFY_CLICK)) {
            for (const auto& [index, placement] : m_previousPlacements)
                PrResetWindowPlacement(index);
        } else if (notify.Is(UNDO, CTL_BTN_NOTIFY_CLICK)) {
            for (const auto& [index, placement] : m_previousPlacements)
                PrSetWindowPlacement(index, placement);
        }
    }

    // Shows which windows are visible, and enables the buttons that would change something.
    void UpdateControls() {
        bool areDefault = true, areUnchanged = true;
        for (const auto& [index, previous] : m_previousPlacements) {
            PrWindowPlacement current;
            PrGetWindowPlacement(index, &current);
            if (!PrIsWindowPlacementDefault(index))
                areDefault = false;
            if (!ArePlacementsEqual(current, previous))
                areUnchanged = false;
            if (const HFrame checkBox = CtlFrameListGetItem(Child(LIST), index))
                FrameSendMessage(checkBox, CTL_BTN_SET_CHECKED, PrIsWindowVisible(index));
        }
        Enable(RESET, !areDefault);
        Enable(UNDO, !areUnchanged);
    }
    void OnPlacement(const PrChange& changed) {
        UpdateControls();
        // The window that has moved is in front now. Bring this page back to the front, so that it gets the next
        // clicks.
        if (std::ranges::count(m_previousPlacements, changed.index, &Placement::first))
            FrameActivate(frame);
    }

private:
    enum : u32 { RESET, UNDO, HOW_TO_MOVE, HOW_TO_HIDE, HEADING, LIST };
    static constexpr s32 BEHIND_WINDOWS = -1;

    // Adds a frame with which the player can move a window of the game, and remembers the window's placement for Undo.
    void AddMovingFrame(HFrame gameView, const GmHudRow& row) {
        const UiPlaceTarget target = {row.child, row.placement};
        const u32 id = GM_CHILD_FREE + u32(m_previousPlacements.size());
        FrameSetPriority(FrameCreate(gameView, FRAME_STYLE_HIDDEN, id, UiCtlPlaceProc, &target), BEHIND_WINDOWS);
        PrWindowPlacement placement;
        PrGetWindowPlacement(row.placement, &placement);
        m_previousPlacements.emplace_back(row.placement, placement);
    }

    // Adds a check box that shows or hides a window, if the window exists.
    void AddCheckBox(HFrame list, u32 placement, HFrame window) {
        if (!window)
            return;
        CtlFrameListAddItem(list, SIZES | CTL_BTN_CHECK, placement, UiCtlBtnProc);
        m_windows.emplace_back(placement, window);
    }

    // Labels the check boxes with the titles of the windows. After a change of the language, some titles may still be
    // loading.
    void UpdateNames() {
        bool isComplete = true;
        for (const auto& [placement, window] : m_windows) {
            const char16_t* title = FrameIsValid(window) ? FrameGetTitle(window) : u"";
            isComplete &= *title != 0;
            CtlBtnSetText(CtlFrameListGetItem(Child(LIST), placement), TextEncodePlain(title));
        }
        constexpr f32 retrySeconds = 0.1f;
        if (!isComplete)
            FrameSetTimer(frame, 0, retrySeconds);
    }

    // The list is on the left, and a column with the explanations and buttons is on the right.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 columnWidth = 210, minButtonWidth = 140;
        const f32 lineHeight = FontHeight();
        placer.Place(Child(HEADING), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, lineHeight / 2);
        FrameRect listArea = placer.remaining, columnArea = placer.remaining;
        const f32 columnLeft = std::max(listArea.left, listArea.right - columnWidth);
        listArea.right = columnLeft;
        columnArea.left = columnLeft;

        placer.remaining = columnArea;
        placer.AddGap(MARGINS_LEFT, lineHeight / 2);
        for (u32 text : {HOW_TO_MOVE, HOW_TO_HIDE}) {
            placer.Place(Child(text), UiPlacer::STACK);
            placer.AddGap(MARGINS_TOP, lineHeight);
        }
        for (u32 button : {RESET, UNDO})
            placer.Place(Child(button), UiPlacer::STACK_CENTRED, {MARGINS_WIDTH_MIN, minButtonWidth});

        placer.remaining = listArea;
        placer.AddGap(MARGINS_RIGHT, lineHeight / 2);
        placer.Place(Child(LIST), FILL);
    }

    using Placement = std::pair<u32, PrWindowPlacement>;
    std::vector<Placement> m_previousPlacements;                    // the placements when the page was opened
    std::vector<std::pair<u32, HFrame>> m_windows;    // the listed ones, with the indices of their placements
};

}  // namespace

intptr_t DlgOptCustomizeProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CCustomize>(msg, a, b);
}
