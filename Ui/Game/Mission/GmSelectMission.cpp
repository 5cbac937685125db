/*
 * Lets the player choose a map and an option for it, and hands the pair to Finish(). CWindow
 * copies the offered choices, then fills a list of maps and a drop list of options, each starting
 * with an entry that leaves the choice open. Notifications from both lists keep m_map and m_option
 * up to date, and 0 in either stands for the open entry. Accept() replaces an open choice with a
 * random one, so the result has a real map and option.
 */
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

constexpr u32 ANY_MAP = 0;                          // the entry for a random map
enum : u32 { TEXT_ANY_MAP = 841, TEXT_ANY_MAP_DESCRIPTION = 840 };

const char16_t* GetMapName(u32 map) { return TextEncodeId(map == ANY_MAP ? TEXT_ANY_MAP : ConstMissionGet(map).name); }

// Returns the scrolling view, not the text inside it. Code that needs the text itself has to ask
// for the view's content, as CRow does.
HFrame AddDescription(HFrame parent, u32 id, u32 text) {
    const CtlContent content = {0, CtlTextMlProc, TextEncodeId(text)};
    return FrameCreate(parent, CTL_VIEW_VERTICAL, id, UiViewProc, &content);
}

// An entry of the list of maps. Create parameter: the map.
class CRow : public CUiPage {
public:
    static constexpr UiBase BASE = {UiCtlRowProc};
    void OnCreate(FrameArg param) override {
        const u32 map = param.U32();
        UiStyleText(AddText(NAME, GetMapName(map), CTL_TEXT_SINGLE_LINE), UI_FONT_HEADING);
        AddDescription(frame, DESCRIPTION,
                       map == ANY_MAP ? TEXT_ANY_MAP_DESCRIPTION : ConstMissionGet(map).description);
        FrameCreate(frame, 0, IMAGE, UiMapImageProc, map);
        // The view and its content are separate frames, so the mouse flags of both are cleared
        // along with those of the image. Otherwise these parts could take clicks that are meant
        // for the row.
        for (HFrame part : {Child(DESCRIPTION), CtlViewGetContent(Child(DESCRIPTION)), Child(IMAGE)})
            FrameSetMouseFlags(part, 0, ~0u);
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {measure.width, HEIGHT}; }

private:
    // The name doesn't have the id UI_ROW_TEXT, because that child changes its colour when the row is selected.
    enum : u32 { DESCRIPTION = UI_ROW_TEXT + 1, NAME, IMAGE };
    // Also the side of the square image, which therefore fills the full height of the row.
    static constexpr f32 HEIGHT = 100;

    // The order matters, because each call takes its space from what the previous ones left. With
    // a line height of 16, the gaps are 8 at the top and 16 at the bottom, which leaves 76 of the
    // 100 for the name, the gap below it and the description.
    void Arrange(UiPlacer& placer) override {
        const f32 lineHeight = FontHeight();
        placer.Place(Child(IMAGE), UiPlacer::ROW, ExactSize(HEIGHT, HEIGHT));
        placer.AddGap(MARGINS_LEFT | MARGINS_TOP, std::ceil(lineHeight / 2));
        placer.AddGap(MARGINS_BOTTOM, lineHeight);
        placer.Place(Child(NAME), UiPlacer::STACK);
        placer.AddGap(MARGINS_TOP, lineHeight);
        placer.Place(Child(DESCRIPTION), FILL);
    }
};

class CWindow : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        enum : u32 { TEXT_ACCEPT = 31436, TEXT_OPTION = 837 };
        // Must come first, because the state of the button and both lists depend on the stored
        // choices. Without a parameter, both vectors stay empty.
        if (const auto* choices = param.Ptr<const PartyEntryChoices>())
            StoreChoices(*choices);
        // Accept() takes a random number modulo the sizes of these vectors, so the button needs at
        // least one entry in each.
        FrameEnable(AddButton(ACCEPT, TEXT_ACCEPT), !m_maps.empty() && !m_options.empty());
        AddButton(CANCEL, UI_TEXT_CANCEL);
        UiStyleText(AddText(NAME, nullptr, CTL_TEXT_SINGLE_LINE), UI_FONT_HEADING);
        AddText(LABEL, TextEncodeId(TEXT_OPTION), CTL_TEXT_SINGLE_LINE | CTL_TEXT_MIDDLE);
        // The notifications of the two lists write to the name and the description, so these
        // children are created before the lists are filled.
        AddDescription(frame, DESCRIPTION, ANY_OPTION.description);
        AddOptions();
        AddMaps();
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(ACCEPT, CTL_BTN_NOTIFY_CLICK)) {
            Accept();
        } else if (notify.Is(CANCEL, CTL_BTN_NOTIFY_CLICK)) {
            FrameDestroy(frame);
        } else if (notify.Is(MAPS, CTL_FRAME_LIST_NOTIFY_SELECTED)) {
            // AddMaps() uses the map as the id of its entry, so the value needs no translation.
            m_map = notify.a.U32();
            CtlTextSetText(Child(NAME), GetMapName(m_map));
        } else if (notify.Is(MAPS, CTL_FRAME_LIST_NOTIFY_ITEM)) {
            if (notify.a.Ref<const CtlItemNotify>().code == UI_ITEM_NOTIFY_DOUBLE_CLICK)
                Send(ACCEPT, CTL_BTN_CLICK);
        } else if (notify.Is(OPTIONS, CTL_DROP_LIST_NOTIFY_CHOSEN)) {
            m_option = notify.a.U32();
            // Without this, a new description would start in the middle if the player had scrolled
            // down in the previous one.
            CtlViewSetVertScrollPos(Child(DESCRIPTION), 0);
            CtlTextMlSetText(Child(DESCRIPTION), TextEncodeId(GetOption().description));
        }
    }

private:
    enum : u32 { ACCEPT, CANCEL, MAPS, NAME, LABEL, OPTIONS, DESCRIPTION };
    // Only the name and the description of this entry are used. Accept() takes the value from
    // m_options alone.
    static constexpr PartyEntryOption ANY_OPTION = {0, 838, 839};

    // Shifts by one for the open entry: 0 gives ANY_OPTION, and 2 gives m_options[1].
    const PartyEntryOption& GetOption() const {
        return m_option == 0 ? ANY_OPTION : m_options[m_option - 1];
    }

    // Leaves out ids that aren't maps.
    void StoreChoices(const PartyEntryChoices& choices) {
        // A 0 in the data would be a second random entry, and Accept() could then pick it as if it
        // were a real map. A map that occurs twice is kept and is twice as likely to be picked.
        for (u32 map : choices.maps)
            if (map != ANY_MAP && map < MAP_NONE)
                m_maps.push_back(map);
        m_options.assign(choices.options.begin(), choices.options.end());
    }
    // The list sends the index of the chosen option, so the options don't need values.
    void AddOptions() {
        const HFrame options = FrameCreate(frame, 0, OPTIONS, UiDropListProc);
        // Has to be added first, because GetOption() and Accept() expect index 0 to be the open
        // entry and m_options[0] to be at index 1.
        CtlDropListAddItem(options, TextEncodeId(ANY_OPTION.name), 0);
        for (const PartyEntryOption& option : m_options)
            CtlDropListAddItem(options, TextEncodeId(option.name), 0);
        Send(OPTIONS, CTL_DROP_LIST_SELECT, 0);
    }
    void AddMaps() {
        const HFrame list = AddList(MAPS, CtlFrameListSelectProc, CTL_FRAME_LIST_SELECT_FIRST);
        // Comes before the real maps, so that the entry selected at the start agrees with the
        // initial value of m_map.
        CtlFrameListAddItem(list, 0, ANY_MAP, UiCtlInstance<CRow>, ANY_MAP);
        for (u32 map : m_maps)
            CtlFrameListAddItem(list, 0, map, UiCtlInstance<CRow>, map);
    }

    // If the player leaves the map or the option open, selects one at random.
    void Accept() {
        // For example, the random number 10 with 4 maps gives m_maps[2].
        const u32 map = m_map == ANY_MAP ? m_maps[RandomU32() % m_maps.size()] : m_map;
        const u32 optionIndex = m_option ? m_option - 1 : u32(RandomU32() % m_options.size());
        // Lives only until this function returns, so a receiver that needs the choice for longer
        // has to copy it.
        const PtMapChoice choice = {map, m_options[optionIndex].value};
        Finish(SELECT_MISSION_NOTIFY_CHOSEN, &choice);
    }

    // The list of maps is at the top. Below it are the name of the selected map and the options.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 optionsHeight = 160, buttonWidth = 100;
        const f32 lineHeight = FontHeight(), gap = std::ceil(lineHeight / 2);
        placer.PlaceButtons({Child(CANCEL), Child(ACCEPT)}, buttonWidth);
        const FrameRect area = placer.remaining;
        // Vertical positions grow upwards. If the area reaches from 30 to 400, the list gets 190
        // to 400 and the details get the part below. If the area is lower than optionsHeight, the
        // minimum gives the list a height of 0 instead of a negative one.
        const f32 mapsBottom = std::min(area.bottom + optionsHeight, area.top);
        placer.remaining = {area.left, mapsBottom, area.right, area.top};
        placer.Place(Child(MAPS), FILL);
        // There is an empty line between the list and the details.
        placer.remaining = {area.left + gap, area.bottom + gap, area.right, mapsBottom - lineHeight};
        PlaceMapDetails(placer, gap);
    }
    // From the top: the name of the selected map, the options with their label, and the description.
    void PlaceMapDetails(UiPlacer& placer, f32 gap) const {
        // The label gets the height of the drop list, so that its vertically centred text lines up
        // with the chosen option.
        const f32 rowHeight = FrameGetDesiredSize(Child(OPTIONS), {}).height;
        placer.Place(Child(NAME), UiPlacer::STACK);
        placer.AddGap(MARGINS_LEFT | MARGINS_TOP, gap);
        placer.Place(Child(LABEL), MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH,
                     {MARGINS_HEIGHT_EXACT, 0, rowHeight});
        placer.AddGap(MARGINS_LEFT, gap);
        placer.Place(Child(OPTIONS), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_LEFT | MARGINS_RIGHT | MARGINS_TOP, gap);
        placer.Place(Child(DESCRIPTION), FILL);
    }

    std::vector<u32> m_maps;
    std::vector<PartyEntryOption> m_options;
    u32 m_map = ANY_MAP;
    u32 m_option = 0;                           // 0: any of them; otherwise, the index in `m_options` + 1
};

}  // namespace

intptr_t GmSelectMissionProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CWindow>(msg, a, b); }
