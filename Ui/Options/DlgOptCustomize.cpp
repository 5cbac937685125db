#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Ui/Controls/UiCtlPlace.h"
#include "Ui/Game/GmView.h"
#include "Ui/Game/GmViewEvent.h"
#include "Ui/Options/UiOptions.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"

namespace {

class CCustomize : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        AddButton(RESET, 41930);
        AddButton(UNDO, 41982);
        AddText(HOW_TO_MOVE, TextEncodeId(758), FRAME_STYLE_SIZE_PARENT);
        AddText(HOW_TO_HIDE, TextEncodeId(760), FRAME_STYLE_SIZE_PARENT);
        UiStyleText(AddText(HEADING, TextEncodeId(38704), FRAME_STYLE_SIZE_PARENT), UI_FONT_HEADING);
        const HFrame list = AddList(LIST, CtlFrameListProc);

        GmHudTable hud;
        FrameBroadcastMessage(UI_MSG_GET_HUD, &hud);
        for (const GmHudRow& row : hud.rows) {
            const UiPlaceTarget target = {row.child, row.placement};
            const u32 id = GM_CHILD_FREE + u32(m_before.size());
            FrameSetPriority(FrameCreate(hud.view, FRAME_STYLE_HIDDEN, id, UiCtlPlaceProc, &target), BEHIND_WINDOWS);
            PrGetWindowPlacement(row.placement, &m_before.emplace_back(row.placement, PrWindowPlacement{}).second);
            if (const HFrame window = FrameGetChild(hud.view, row.child); window && !row.isLocked) {
                CtlFrameListAddItem(list, SIZES | CTL_BTN_CHECK, row.placement, UiCtlBtnProc);
                m_windows.emplace_back(row.placement, window);
            }
        }
        Name();
        Update();
    }
    void OnLanguageChanged(const FrameLanguageMsg&) override { FrameSetTimer(frame, 0, 0); }
    void OnTimer(const FrameTimerMsg&) override { Name(); }
    void OnDestroy() override { FrameBroadcastMessage(UI_MSG_ARRANGING_ENDED); }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == LIST && notify.code == CTL_FRAME_LIST_NOTIFY_ITEM) {
            const auto& box = notify.a.Ref<const CtlItemNotify>();
            if (box.code == CTL_BTN_NOTIFY_CHECKED || box.code == CTL_BTN_NOTIFY_UNCHECKED)
                PrSetWindowVisible(box.id, box.code == CTL_BTN_NOTIFY_CHECKED);
        } else if (notify.childId <= UNDO && notify.code == CTL_BTN_NOTIFY_CLICK) {
            for (const auto& [index, placement] : m_before)
                notify.childId == RESET ? PrResetWindowPlacement(index) : PrSetWindowPlacement(index, placement);
        }
    }

    void Update() {
        bool areDefault = true, areAsBefore = true;
        for (const auto& [index, before] : m_before) {
            PrWindowPlacement now;
            PrGetWindowPlacement(index, &now);
            areDefault &= PrIsWindowPlacementDefault(index);
            areAsBefore &= std::tie(now.flags, now.a, now.b, now.c, now.d) ==
                           std::tie(before.flags, before.a, before.b, before.c, before.d);
            if (const HFrame box = CtlFrameListGetItem(Child(LIST), index))
                FrameSendMessage(box, CTL_BTN_SET_CHECKED, PrIsWindowVisible(index));
        }
        Enable(RESET, !areDefault);
        Enable(UNDO, !areAsBefore);
    }
    void OnPlacement(FrameArg a) {
        Update();
        // What was moved has come to the front, and would take the presses that are meant for this page.
        if (std::ranges::count(m_before, a.Ref<PrChange>().index, &Placement::first))
            FrameActivate(frame);
    }
    static constexpr UiMessage<CCustomize> MESSAGES[] = {{PrMessageWindow, &CCustomize::OnPlacement}};

private:
    enum : u32 { RESET, UNDO, HOW_TO_MOVE, HOW_TO_HIDE, HEADING, LIST };
    static constexpr s32 BEHIND_WINDOWS = -1;

    // The parts of the interface by their titles, which may still be on their way in another language.
    void Name() {
        bool isComplete = true;
        for (const auto& [placement, window] : m_windows) {
            const char16_t* title = FrameIsValid(window) ? FrameGetTitle(window) : u"";
            isComplete &= *title != 0;
            CtlBtnSetText(CtlFrameListGetItem(Child(LIST), placement), TextEncodePlain(title));
        }
        constexpr f32 soon = 0.1f;
        if (!isComplete)
            FrameSetTimer(frame, 0, soon);
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 columnWidth = 210;
        const f32 line = FontHeight();
        placer.Place(Child(HEADING), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, line / 2);
        FrameRect list = placer.remaining;
        list.right = placer.remaining.left = std::max(list.left, list.right - columnWidth);
        placer.AddGap(MARGINS_LEFT, line / 2);
        for (u32 text : {HOW_TO_MOVE, HOW_TO_HIDE}) {
            placer.Place(Child(text), UiPlacer::STACK);
            placer.AddGap(MARGINS_TOP, line);
        }
        for (u32 button : {RESET, UNDO})
            placer.Place(Child(button), UiPlacer::STACK_CENTRED, {MARGINS_WIDTH_MIN, 140});
        placer.remaining = list;
        placer.AddGap(MARGINS_RIGHT, line / 2);
        placer.Place(Child(LIST), UI_LAYOUT_FILL);
    }

    using Placement = std::pair<u32, PrWindowPlacement>;
    std::vector<Placement> m_before;                                // the placements when the page was opened
    std::vector<std::pair<u32, HFrame>> m_windows;                  // by placement
};

}  // namespace

intptr_t DlgOptCustomizeProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    return UiCtlInstance<CCustomize>(msg, a, b);
}
