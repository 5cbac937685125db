#include "Ui/Controls/UiCtlDistrict.h"
#include "Base/Platform/Pr.h"
#include "Engine/Controls/CtlDropList.h"
#include "Engine/Controls/DlgMsg.h"
#include "Game/Client/Lang.h"
#include "Game/Client/PyCli.h"
#include "Game/Client/PendingChange.h"
#include "Game/Const/ConstMission.h"
#include "Net/Conn/GcAccount.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiDistrictCounts.h"
#include "Ui/UiLanguage.h"
#include "Ui/UiPregame.h"
#include "Ui/UiSkin.h"

namespace {

constexpr u32 TEXT_ANY = 68155, TEXT_NUMBERED = 68157, TEXT_PLACE = 68159, TEXT_AREA_AND_LANGUAGE = 68160;
constexpr u32 MOST_DISTRICTS = 0xFFF;
constexpr f32 LIST_WIDTH = 150;

// Players know the regions by an area of the world and a language. In the order in which they are offered.
struct Region {
    s32 id;
    u32 area, areaText;
    s32 language;                               // -1: that of the district
};
constexpr Region REGIONS[] = {
    {REGION_AMERICA, 0, 68161, -1},
    {REGION_EUROPE, 4, 68163, -1},
    {REGION_KOREA, 3, 68162, TextKorean},
    {REGION_TAIWAN, 3, 68162, TextChineseTraditional},
    {REGION_JAPAN, 3, 68162, TextJapanese},
    {REGION_CHINA_TWO, 1, 68162, TextChineseSimplified},
    {REGION_CHINA_ONE, 2, 68162, TextChineseSimplified},
    {REGION_INTERNATIONAL, 5, 68164, -1},
};
const Region& RegionOf(s32 id) {
    const auto found = std::ranges::find(REGIONS, id, &Region::id);
    return found == std::end(REGIONS) ? REGIONS[0] : *found;
}
bool IsAllowed(s32 region) { return DistrictRegionAllowed(GcGetLoginRegion(), region); }

UiLocation AnyOf(u32 map, s32 region, u32 language) {
    return {map, region, s32(LangGetDistrictLanguage(region, language))};
}
DistrictCountsKey KeyOf(const UiLocation& place) { return {place.map, place.region}; }

// 0 for any, those that are open, and the place's own.
std::vector<u32> NumbersAt(const UiLocation& place) {
    const u32 open = std::clamp(DistrictCountsGet(KeyOf(place), u32(place.language)), 1u, MOST_DISTRICTS);
    std::vector<u32> numbers;
    for (u32 number = 0; number <= open; ++number)
        numbers.push_back(number);
    if (place.district > open)
        numbers.push_back(place.district);
    return numbers;
}

const char16_t* NameNumber(u32 district) {
    return TextEncodeIdArgs(district ? TEXT_NUMBERED : TEXT_ANY, {{TextNum1, district}});
}
const char16_t* NameLanguage(const UiLocation& place) {
    const s32 fixed = RegionOf(place.region).language;
    return LangGetName(u32(fixed < 0 ? place.language : fixed));
}
const char16_t* NamePlace(const UiLocation& place) {
    const char16_t* area = TextEncodeId(RegionOf(place.region).areaText);
    if (place.region != REGION_INTERNATIONAL)
        area = TextEncodeIdArgs(TEXT_AREA_AND_LANGUAGE, {{TextCoded1, area}, {TextCoded2, NameLanguage(place)}});
    return TextEncodeIdArgs(TEXT_PLACE, {{TextCoded1, area}, {TextCoded2, NameNumber(place.district)}});
}

// A drop list whose entries are places.
struct PlaceList {
    HFrame frame = 0;
    std::vector<UiLocation> places;

    void Clear() {
        places.clear();
        FrameSendMessage(frame, CTL_DROP_LIST_CLEAR);
    }
    void Add(const char16_t* text, const UiLocation& place) {
        places.push_back(place);
        CtlDropListAddItem(frame, text, intptr_t(places.size() - 1));
    }
    s32 Find(const UiLocation& place) const {
        const auto found = std::ranges::find(places, place);
        return found == places.end() ? -1 : s32(found - places.begin());
    }
    void Select(s32 index) const { FrameSendMessage(frame, CTL_DROP_LIST_SELECT, index); }
};

enum : u32 { PICKER_NOTIFY_CHOSEN = 64, PICKER_NOTIFY_CANCELLED, PICKER_NOTIFY_CHANGED };      // a: UiLocation

// Every place that the player may go to. Create parameter: the UiLocation to begin with.
class CPicker : public CUiPage {
public:
    void OnCreate(FrameArg param) override {
        m_place = param.Ref<const UiLocation>();
        FrameAddProc(frame, UiCtlDlgProc);
        AddButton(OK, FrameTestStyle(frame, UI_DISTRICT_TRAVELS) ? 687 : 35, CTL_BTN_DEFAULT);
        AddButton(CANCEL, 24, CTL_BTN_CANCEL);
        for (u32 id : {AREAS, LANGUAGES, NUMBERS})
            m_lists[id].frame = FrameCreate(frame, SIZES, id, UiDropListProc);
        HandleDialogKeys();
        Fill();
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == OK || notify.childId == CANCEL) {
            const UiLocation place = m_place;
            if (notify.code == CTL_BTN_NOTIFY_CLICK)
                Finish(notify.childId == OK ? PICKER_NOTIFY_CHOSEN : PICKER_NOTIFY_CANCELLED, &place);
        } else if (notify.code == CTL_DROP_LIST_NOTIFY_CHOSEN) {
            const u32 number = m_place.district;
            m_place = m_lists[notify.childId].places.at(notify.a.U32());
            if (notify.childId != NUMBERS && std::ranges::count(NumbersAt(m_place), number))
                m_place.district = number;          // there is one of it there, too
            Fill();
            FrameNotifyParent(frame, PICKER_NOTIFY_CHANGED, &m_place);
        } else if (notify.code == CTL_DROP_LIST_NOTIFY_OPENING && notify.childId == NUMBERS &&
                   !DistrictCountsAreFresh(KeyOf(m_place))) {
            Send(NUMBERS, CTL_DROP_LIST_CLOSE);
            m_waits = true;
            Fill();
            FrameSetTimer(frame, 0, ANSWER_TIMEOUT_SECONDS);
            DistrictCountsRequest(KeyOf(m_place));
        }
    }
    void OnCounts(FrameArg a) {
        if (a.Ref<const DistrictCountsKey>() == KeyOf(m_place))
            OpenNumbers();
    }
    void OnTimer(const FrameTimerMsg&) override { OpenNumbers(); }
    static constexpr UiMessage<CPicker> MESSAGES[] = {{UI_MSG_DISTRICT_COUNTS, &CPicker::OnCounts}};

private:
    enum : u32 { AREAS, LANGUAGES, NUMBERS, OK, CANCEL };

    void OpenNumbers() {
        if (!std::exchange(m_waits, false))
            return;
        Fill();
        Send(NUMBERS, CTL_DROP_LIST_OPEN);
    }
    void Fill() {
        const u32 area = RegionOf(m_place.region).area;
        for (PlaceList& list : m_lists)
            list.Clear();
        PlaceList &areas = m_lists[AREAS], &languages = m_lists[LANGUAGES], &numbers = m_lists[NUMBERS];
        for (const Region& region : REGIONS) {
            if (!IsAllowed(region.id) && region.id != m_place.region)
                continue;
            if (areas.places.empty() || RegionOf(areas.places.back().region).area != region.area)
                areas.Add(TextEncodeId(region.areaText), AnyOf(m_place.map, region.id, u32(m_place.language)));
            if (region.area != area)
                continue;
            areas.Select(s32(areas.places.size() - 1));
            for (u32 language : DistrictRegionLanguages(region.id)) {
                const UiLocation place = AnyOf(m_place.map, region.id, language);
                languages.Add(NameLanguage(place), place);
            }
        }
        languages.Select(languages.Find({m_place.map, m_place.region, m_place.language}));
        for (u32 number : NumbersAt(m_place))
            numbers.Add(NameNumber(number), {m_place.map, m_place.region, m_place.language, number});
        numbers.Select(numbers.Find(m_place));

        for (const PlaceList& list : m_lists)
            FrameEnable(list.frame, !m_waits && list.places.size() > 1);
        FrameShow(languages.frame, m_place.region != REGION_INTERNATIONAL);
    }

    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {3 * (LIST_WIDTH + GAP), FrameGetDesiredSize(Child(AREAS), {LIST_WIDTH, 0}).height + GAP +
                                                     FrameGetDesiredSize(Child(OK), {}).height};
    }
    void Arrange(UiPlacer& placer) override {
        placer.PlaceButtons({Child(CANCEL), Child(OK)}, 100);
        for (const PlaceList& list : m_lists) {
            placer.Place(list.frame, MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH,
                         {MARGINS_WIDTH_EXACT, LIST_WIDTH});
            placer.AddGap(MARGINS_LEFT, GAP);
        }
    }

    static constexpr f32 GAP = 6;
    UiLocation m_place = {};
    PlaceList  m_lists[3];
    bool m_waits = false;
};

class CDistrict : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        UiIgnoreMouse(frame);
        m_list.frame = FrameCreate(frame, SIZES, LIST, UiDropListProc);
    }
    void OnEnable(bool) override { Enter(m_state); }

    void OnChildNotify(const FrameNotify& notify) override {
        const auto Is = [&](u32 child, u32 code) { return notify.childId == child && notify.code == code; };
        if (Is(LIST, CTL_DROP_LIST_NOTIFY_OPENING) && m_current.map < MAP_COUNT) {
            OnOpening();
        } else if (Is(LIST, CTL_DROP_LIST_NOTIFY_CHOSEN)) {
            OnChosen(m_list.places.at(notify.a.U32()));
        } else if (Is(DIALOG_PICKER, PICKER_NOTIFY_CHANGED)) {
            Show(notify.a.Ref<const UiLocation>());
        } else if (Is(DIALOG_PICKER, PICKER_NOTIFY_CHOSEN) || Is(DIALOG_QUESTION, DLG_MSG_NOTIFY_YES)) {
            Take();
        } else if (notify.childId != LIST && notify.code == FRAME_NOTIFY_DESTROYING && m_state == State::Asking &&
                   IsAlive()) {
            GiveUp();
        }
    }

    void SetLocation(FrameArg a) {
        if (const auto& place = a.Ref<const UiLocation>(); place != m_current) {
            m_current = place;
            if (m_state == State::Counting)
                Enter(State::Ready);
            Show(place);
        }
    }
    void OnCounts(FrameArg a) {
        if (a.Ref<const DistrictCountsKey>() == KeyOf(m_current))
            OpenList();
    }
    void OnTimer(const FrameTimerMsg&) override {
        OpenList();
        OnNoTravel();
    }
    void OnNoTravel() {
        if (m_state == State::Travelling)
            GiveUp();
    }
    void OnEntryPending(FrameArg isPending) {
        if (!isPending)
            OnNoTravel();
    }
    static constexpr UiMessage<CDistrict> MESSAGES[] = {
        {UI_DISTRICT_SET_LOCATION, &CDistrict::SetLocation}, {UI_MSG_DISTRICT_COUNTS, &CDistrict::OnCounts},
        {UI_MSG_PARTY_REFUSED, &CDistrict::OnNoTravel},      {UI_MSG_CANCELLED, &CDistrict::OnNoTravel},
        {UI_MSG_PARTY_ENTRY_PENDING, &CDistrict::OnEntryPending},
    };

private:
    enum : u32 { LIST, DIALOG_PICKER, DIALOG_QUESTION };
    enum class State { Ready, Counting, Asking, Travelling };
    static constexpr UiLocation OTHERS = {MAP_NONE};        // the entry that opens the picker

    bool Travels() const { return FrameTestStyle(frame, UI_DISTRICT_TRAVELS); }
    void Enter(State state) {
        m_state = state;
        FrameEnable(m_list.frame, FrameIsEnabled(frame) && state == State::Ready);
    }
    void GiveUp() {
        Enter(State::Ready);
        Show(m_current);
    }

    // The answer has come, or takes too long: then the list has what is known.
    void OpenList() {
        if (m_state != State::Counting)
            return;
        Enter(State::Ready);
        Show(m_selected);
        Send(LIST, CTL_DROP_LIST_OPEN);
    }
    void OnOpening() {
        if (DistrictCountsAreFresh(KeyOf(m_current)))
            return Show(m_selected);
        Send(LIST, CTL_DROP_LIST_CLOSE);
        Enter(State::Counting);
        FrameSetTimer(frame, 0, ANSWER_TIMEOUT_SECONDS);
        DistrictCountsRequest(KeyOf(m_current));
    }
    void OnChosen(UiLocation place) {
        constexpr u32 dialog = FRAME_STYLE_MODAL | FRAME_STYLE_WINDOW, really = 1144;
        if (place == OTHERS) {
            Enter(State::Asking);
            Show(m_selected);
            FrameCreate(frame, dialog | FrameTestStyle(frame, UI_DISTRICT_TRAVELS), DIALOG_PICKER, UiDialog<CPicker>,
                        &m_selected);
            return;
        }
        m_selected = place;
        if (!Travels())
            return Take();
        if (place == UiDistrictGetCurrent())
            return;
        Enter(State::Asking);
        Ask(DIALOG_QUESTION, TextEncodeId(really));
    }
    void Take() {
        UiLocation place = m_selected;
        const DistrictCountsKey counted = KeyOf(place);
        if (DistrictCountsAreFresh(counted) && place.district > DistrictCountsGet(counted, u32(place.language)))
            place.district = 0;                   // it has closed
        Enter(Travels() ? State::Travelling : State::Ready);
        if (Travels()) {
            FrameSetTimer(frame, 0, ANSWER_TIMEOUT_SECONDS);
            FrameBroadcastMessage(UI_MSG_TRAVEL_MAP, &place);
        } else {
            FrameNotifyParent(frame, UI_DISTRICT_NOTIFY_CHOSEN, &place);
        }
    }

    bool HasOnlyOneChoice() const {
        constexpr u32 worldwideKind = 19;
        if (ConstMissionGet(m_current.map).kind == worldwideKind && IsAllowed(REGION_INTERNATIONAL))
            return true;
        return std::ranges::all_of(REGIONS, [&](const Region& region) {
            return !IsAllowed(region.id) ||
                   (region.id == m_current.region && DistrictRegionLanguages(region.id).size() < 2);
        });
    }
    UiLocation Home() const {
        const s32 region = PrGetInt(PrIntHomeDistrictRegion), language = PrGetInt(PrIntHomeDistrictLanguage);
        const UiLocation home = AnyOf(m_current.map, region, u32(language));
        return region >= 0 && region < REGION_COUNT && IsAllowed(region) && home.language == language
                   ? home
                   : AnyOf(m_current.map, GcGetLoginRegion(), UiLanguageGetChosen(UI_LANGUAGE_TEXT));
    }

    // The districts here, and the few other places that the player is likely to want.
    void Show(UiLocation selected) {
        const auto Offer = [&](const UiLocation& place) {
            if (m_list.Find(place) < 0)
                m_list.Add(NamePlace(place), place);
        };
        const auto [map, region, language, district] = m_current;
        m_selected = selected;
        m_list.Clear();
        if (map >= MAP_COUNT)
            return;
        for (u32 number : NumbersAt(m_current))
            Offer({map, region, language, number});
        Offer(selected);
        for (u32 other : DistrictRegionLanguages(region))
            if (other == 0 || other == UiLanguageGetChosen(UI_LANGUAGE_TEXT))
                Offer(AnyOf(map, region, other));
        if (!HasOnlyOneChoice()) {
            if (region == REGION_INTERNATIONAL)
                Offer(Home());
            else if (IsAllowed(REGION_INTERNATIONAL))
                Offer(AnyOf(map, REGION_INTERNATIONAL, 0));
            m_list.Add(TextEncodeId(68165), OTHERS);
        }
        m_list.Select(m_list.Find(selected));
    }

    void OnMeasure(const FrameMeasureMsg& measure) override {
        const FrameSize list = FrameGetDesiredSize(m_list.frame, {measure.width, 0});
        const bool isFull = FrameTestStyle(frame, UI_DISTRICT_FULL_WIDTH);
        *measure.size = {isFull ? measure.width : std::max(list.width, LIST_WIDTH), list.height};
    }
    void OnLayoutChildren(const FrameClientSizeMsg& room) override { FrameSetRect(m_list.frame, {}, room.Size()); }

    UiLocation m_current = {MAP_NONE}, m_selected = {MAP_NONE};
    PlaceList  m_list;
    State m_state = State::Ready;
};

}  // namespace

intptr_t UiCtlDistrictProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CDistrict>(msg, a, b); }

UiLocation UiDistrictGetCurrent() {
    return {MsCliGetMapId(), GcGetRegion(), s32(MsCliGetDistrictLanguage()), MsCliGetDistrictNumber()};
}
