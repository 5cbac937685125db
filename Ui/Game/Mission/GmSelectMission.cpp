#include "Base/rtl/Random.h"
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Game/Client/PyCli.h"
#include "Game/Const/ConstMission.h"
#include "Ui/Controls/UiMapImage.h"
#include "Ui/Controls/UiRowList.h"
#include "Ui/Game/Mission/GmMission.h"
#include "Ui/Game/Party/PtFrame.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"

#include <cmath>

namespace {

constexpr u32 ANY_MAP = 0;

const char16_t* NameOf(u32 map) { return TextEncodeId(map == ANY_MAP ? 841 : ConstMissionGet(map).name); }

HFrame AddDescription(HFrame parent, u32 id, u32 text) {
    const CtlContent content = {0, CtlTextMlProc, TextEncodeId(text)};
    return FrameCreate(parent, CTL_VIEW_VERTICAL, id, UiViewProc, &content);
}

class CRow : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        const u32 map = param.U32();
        UiStyleText(AddText(NAME, NameOf(map), u32(FRAME_STYLE_SIZE_PARENT) | CTL_TEXT_SINGLE_LINE), UI_FONT_HEADING);
        AddDescription(frame, DESCRIPTION, map == ANY_MAP ? 840 : ConstMissionGet(map).description);
        FrameCreate(frame, 0, PICTURE, UiMapImageProc, map);
        for (HFrame part : {Child(DESCRIPTION), CtlViewGetContent(Child(DESCRIPTION)), Child(PICTURE)})
            FrameSetMouseFlags(part, 0, ~0u);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {measure.width, HEIGHT}; }

private:
    enum : u32 { DESCRIPTION = UI_ROW_TEXT + 1, NAME, PICTURE };       // the name keeps its colour
    static constexpr f32 HEIGHT = 100;

    void Arrange(UiPlacer& placer) override {
        const f32 line = FontHeight();
        placer.Place(Child(PICTURE), UiPlacer::ROW, ExactSize(HEIGHT, HEIGHT));
        placer.AddGap(MARGINS_LEFT | MARGINS_TOP, std::ceil(line / 2));
        placer.AddGap(MARGINS_BOTTOM, line);
        placer.Place(Child(NAME), UiPlacer::STACK);
        placer.AddGap(MARGINS_TOP, line);
        placer.Place(Child(DESCRIPTION), UI_LAYOUT_FILL);
    }
};
intptr_t RowProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstanceOn<CRow>(UiCtlRowProc, msg, a, b); }

class CWindow : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        if (const auto* choices = param.Ptr<const PartyEntryChoices>()) {
            std::ranges::copy_if(choices->maps, std::back_inserter(m_maps),
                                 [](u32 map) { return map != ANY_MAP && map < MAP_NONE; });
            m_options.assign(choices->options.begin(), choices->options.end());
        }
        FrameEnable(AddButton(ACCEPT, 31436), !m_maps.empty() && !m_options.empty());
        AddButton(CANCEL, 24);
        UiStyleText(AddText(NAME, nullptr, SIZES | CTL_TEXT_SINGLE_LINE), UI_FONT_HEADING);
        AddText(LABEL, TextEncodeId(837), SIZES | CTL_TEXT_SINGLE_LINE | CTL_TEXT_MIDDLE);
        AddDescription(frame, DESCRIPTION, ANY_OPTION.description);

        const HFrame options = FrameCreate(frame, 0, OPTIONS, UiDropListProc);
        CtlDropListAddItem(options, TextEncodeId(ANY_OPTION.name), 0);
        for (const PartyEntryOption& option : m_options)
            CtlDropListAddItem(options, TextEncodeId(option.name), 0);
        Send(OPTIONS, CTL_DROP_LIST_SELECT, 0);

        const HFrame list = AddList(MAPS, CtlFrameListSelectProc, CTL_FRAME_LIST_SELECT_FIRST);
        CtlFrameListAddItem(list, 0, ANY_MAP, RowProc, ANY_MAP);
        for (u32 map : m_maps)
            CtlFrameListAddItem(list, 0, map, RowProc, map);
    }

    void OnChildNotify(const FrameNotify& notify) override {
        const auto Is = [&](u32 child, u32 code) { return notify.childId == child && notify.code == code; };
        if (Is(ACCEPT, CTL_BTN_NOTIFY_CLICK)) {
            Accept();
        } else if (Is(CANCEL, CTL_BTN_NOTIFY_CLICK)) {
            FrameDestroy(frame);
        } else if (Is(MAPS, CTL_FRAME_LIST_NOTIFY_SELECTED)) {
            m_map = notify.a.U32();
            CtlTextSetText(Child(NAME), NameOf(m_map));
        } else if (Is(MAPS, CTL_FRAME_LIST_NOTIFY_ITEM)) {
            if (notify.a.Ref<const CtlItemNotify>().code == UI_ITEM_NOTIFY_DOUBLE_CLICK)
                Send(ACCEPT, CTL_BTN_CLICK);
        } else if (Is(OPTIONS, CTL_DROP_LIST_NOTIFY_CHOSEN)) {
            m_option = notify.a.U32();
            CtlViewSetVertScrollPos(Child(DESCRIPTION), 0);
            CtlTextMlSetText(Child(DESCRIPTION),
                             TextEncodeId((m_option ? m_options[m_option - 1] : ANY_OPTION).description));
        }
    }

private:
    enum : u32 { ACCEPT, CANCEL, MAPS, NAME, LABEL, OPTIONS, DESCRIPTION };
    static constexpr PartyEntryOption ANY_OPTION = {0, 838, 839};

    void Accept() {
        const PtMapChoice choice = {m_map == ANY_MAP ? m_maps[RandomU32() % m_maps.size()] : m_map,
                                    m_options[m_option ? m_option - 1 : RandomU32() % m_options.size()].value};
        Finish(SELECT_MISSION_NOTIFY_CHOSEN, &choice);
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 optionsHeight = 160;
        const f32 line = FontHeight(), gap = std::ceil(line / 2);
        placer.PlaceButtons({Child(CANCEL), Child(ACCEPT)}, 100);
        const FrameRect all = placer.remaining;
        placer.remaining.bottom = std::min(all.bottom + optionsHeight, all.top);
        placer.Place(Child(MAPS), UI_LAYOUT_FILL);
        placer.remaining = {all.left + gap, all.bottom + gap, all.right, placer.remaining.bottom - line};
        placer.Place(Child(NAME), UiPlacer::STACK);
        placer.AddGap(MARGINS_LEFT | MARGINS_TOP, gap);
        placer.Place(Child(LABEL), MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH,
                     {MARGINS_HEIGHT_EXACT, 0, FrameGetDesiredSize(Child(OPTIONS), {}).height});
        placer.AddGap(MARGINS_LEFT, gap);
        placer.Place(Child(OPTIONS), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_LEFT | MARGINS_RIGHT | MARGINS_TOP, gap);
        placer.Place(Child(DESCRIPTION), UI_LAYOUT_FILL);
    }

    std::vector<u32> m_maps;
    std::vector<PartyEntryOption> m_options;
    u32 m_map = ANY_MAP, m_option = 0;          // as in the list: 0 is any
};

}  // namespace

intptr_t GmSelectMissionProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CWindow>(msg, a, b); }
