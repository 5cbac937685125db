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

#include <optional>

namespace {

constexpr u32 TEXT_ANY = 68155, TEXT_NUMBERED = 68157, TEXT_AREA_AND_NUMBER = 68159, TEXT_AREA_AND_LANGUAGE = 68160;
constexpr u32 MAX_DISTRICTS = 0xFFF;
constexpr f32 LIST_WIDTH = 150;

// Players don't choose a region directly. They choose a part of the world, which is called an area here, and a
// language. The lists show the regions in this order.
struct Region {
    s32 id;
    u32 area, areaText;
    s32 language;                               // -1: the language of the district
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
const Region& FindRegion(s32 id) {
    const auto found = std::ranges::find(REGIONS, id, &Region::id);
    return found == std::end(REGIONS) ? REGIONS[0] : *found;
}
bool IsRegionAllowed(s32 region) { return DistrictRegionAllowed(GcGetLoginRegion(), region); }

// Returns a location without a district number, so that the server chooses the district.
UiLocation GetAnyDistrict(u32 map, s32 region, u32 language) {
    return {map, region, s32(LangGetDistrictLanguage(region, language))};
}
DistrictCountsKey GetCountsKey(const UiLocation& location) { return {location.map, location.region}; }

// Returns the numbers to choose from: 0 for any district, the open districts, and the one of the location, even if it
// is closed.
std::vector<u32> GetDistrictNumbers(const UiLocation& location) {
    const u32 openCount =
        std::clamp(DistrictCountsGet(GetCountsKey(location), u32(location.language)), 1u, MAX_DISTRICTS);
    std::vector<u32> numbers;
    for (u32 number = 0; number <= openCount; ++number)
        numbers.push_back(number);
    if (location.district > openCount)
        numbers.push_back(location.district);
    return numbers;
}

const char16_t* GetNumberText(u32 district) {
    return TextEncodeIdArgs(district ? TEXT_NUMBERED : TEXT_ANY, {{TextNum1, district}});
}
const char16_t* GetLanguageText(const UiLocation& location) {
    const s32 regionLanguage = FindRegion(location.region).language;
    return LangGetName(u32(regionLanguage < 0 ? location.language : regionLanguage));
}
const char16_t* GetLocationText(const UiLocation& location) {
    const char16_t* area = TextEncodeId(FindRegion(location.region).areaText);
    if (location.region != REGION_INTERNATIONAL)
        area =
            TextEncodeIdArgs(TEXT_AREA_AND_LANGUAGE, {{TextEncoded1, area}, {TextEncoded2, GetLanguageText(location)}});
    return TextEncodeIdArgs(TEXT_AREA_AND_NUMBER,
                            {{TextEncoded1, area}, {TextEncoded2, GetNumberText(location.district)}});
}

// A drop-down list whose entries are locations.
struct LocationList {
    HFrame frame = 0;
    std::vector<UiLocation> locations;

    void Clear() {
        locations.clear();
        FrameSendMessage(frame, CTL_DROP_LIST_CLEAR);
    }
    void Add(const char16_t* text, const UiLocation& location) {
        locations.push_back(location);
        CtlDropListAddItem(frame, text, intptr_t(locations.size() - 1));
    }
    s32 Find(const UiLocation& location) const {
        const auto found = std::ranges::find(locations, location);
        return found == locations.end() ? -1 : s32(found - locations.begin());
    }
    void Select(s32 index) const { FrameSendMessage(frame, CTL_DROP_LIST_SELECT, index); }
};

enum : u32 { PICKER_NOTIFY_CHOSEN = 64, PICKER_NOTIFY_CANCELLED, PICKER_NOTIFY_CHANGED };      // a: UiLocation

// A dialog with all districts that the player may travel to. Create parameter: the UiLocation that is selected first.
class CDistrictPicker : public CUiPage {
public:
    static constexpr UiBase BASE = UI_DIALOG;
    static constexpr auto Messages() { return UiMessages{On<&CDistrictPicker::OnCounts>(UI_MSG_DISTRICT_COUNTS)}; }

    void OnCreate(FrameArg param) override {
        m_location = param.Ref<const UiLocation>();
        FrameAddProc(frame, UiCtlDlgProc);
        constexpr u32 textTravel = 687, textAccept = 35;
        AddButton(OK, FrameTestStyle(frame, UI_DISTRICT_TRAVELS) ? textTravel : textAccept, CTL_BTN_DEFAULT);
        AddButton(CANCEL, UI_TEXT_CANCEL, CTL_BTN_CANCEL);
        for (u32 id : {AREAS, LANGUAGES, NUMBERS})
            m_lists[id].frame = FrameCreate(frame, SIZES, id, UiDropListProc);
        HandleDialogKeys();
        UpdateLists();
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.childId == OK || notify.childId == CANCEL) {
            const UiLocation location = m_location;    // a copy, because the parent may destroy this page
            if (notify.code == CTL_BTN_NOTIFY_CLICK)
                Finish(notify.childId == OK ? PICKER_NOTIFY_CHOSEN : PICKER_NOTIFY_CANCELLED, &location);
        } else if (notify.code == CTL_DROP_LIST_NOTIFY_CHOSEN) {
            OnChosen(notify.childId, notify.a.U32());
        } else if (notify.Is(NUMBERS, CTL_DROP_LIST_NOTIFY_OPENING)) {
            OnNumbersOpening();
        }
    }
    void OnCounts(const DistrictCountsKey& key) {
        if (key == GetCountsKey(m_location))
            OpenNumbers();
    }
    void OnTimer(const FrameTimerMsg&) override { OpenNumbers(); }

private:
    enum : u32 { AREAS, LANGUAGES, NUMBERS, OK, CANCEL };

    void OnChosen(u32 list, u32 index) {
        const u32 previousNumber = m_location.district;
        m_location = m_lists[list].locations.at(index);
        if (list != NUMBERS && std::ranges::count(GetDistrictNumbers(m_location), previousNumber))
            m_location.district = previousNumber;    // this number also exists in the new region
        UpdateLists();
        FrameNotifyParent(frame, PICKER_NOTIFY_CHANGED, &m_location);
    }
    // If the numbers may have changed, closes the list until the server has sent them.
    void OnNumbersOpening() {
        if (DistrictCountsAreFresh(GetCountsKey(m_location)))
            return;
        Send(NUMBERS, CTL_DROP_LIST_CLOSE);
        m_isLoadingCounts = true;
        UpdateLists();
        FrameSetTimer(frame, 0, ANSWER_TIMEOUT_SECONDS);
        DistrictCountsRequest(GetCountsKey(m_location));
    }
    void OpenNumbers() {
        if (!std::exchange(m_isLoadingCounts, false))
            return;
        UpdateLists();
        Send(NUMBERS, CTL_DROP_LIST_OPEN);
    }
    void UpdateLists() {
        for (LocationList& list : m_lists)
            list.Clear();
        FillAreas();
        FillLanguages();
        FillNumbers();
        for (const LocationList& list : m_lists)
            FrameEnable(list.frame, !m_isLoadingCounts && list.locations.size() > 1);
        FrameShow(m_lists[LANGUAGES].frame, m_location.region != REGION_INTERNATIONAL);
    }
    bool IsAvailable(const Region& region) const {
        return IsRegionAllowed(region.id) || region.id == m_location.region;
    }
    // Lists each area once. The entry is the area's first region; the other ones follow it in the table.
    void FillAreas() {
        const u32 selectedArea = FindRegion(m_location.region).area;
        LocationList& areas = m_lists[AREAS];
        std::optional<u32> lastArea;
        for (const Region& region : REGIONS) {
            if (!IsAvailable(region) || region.area == lastArea)
                continue;
            lastArea = region.area;
            areas.Add(TextEncodeId(region.areaText),
                      GetAnyDistrict(m_location.map, region.id, u32(m_location.language)));
            if (region.area == selectedArea)
                areas.Select(s32(areas.locations.size() - 1));
        }
    }
    // Lists the languages of all regions in the selected area.
    void FillLanguages() {
        const u32 selectedArea = FindRegion(m_location.region).area;
        LocationList& languages = m_lists[LANGUAGES];
        for (const Region& region : REGIONS) {
            if (!IsAvailable(region) || region.area != selectedArea)
                continue;
            for (u32 language : DistrictRegionLanguages(region.id)) {
                const UiLocation location = GetAnyDistrict(m_location.map, region.id, language);
                languages.Add(GetLanguageText(location), location);
            }
        }
        languages.Select(languages.Find({m_location.map, m_location.region, m_location.language}));
    }
    // Lists the districts of the selected region and language.
    void FillNumbers() {
        LocationList& numbers = m_lists[NUMBERS];
        for (u32 number : GetDistrictNumbers(m_location))
            numbers.Add(GetNumberText(number), {m_location.map, m_location.region, m_location.language, number});
        numbers.Select(numbers.Find(m_location));
    }

    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {3 * LIST_WIDTH + 2 * GAP, FrameGetDesiredSize(Child(AREAS), {LIST_WIDTH, 0}).height + GAP +
                                                     FrameGetDesiredSize(Child(OK), {}).height};
    }
    void Arrange(UiPlacer& placer) override {
        placer.PlaceButtons({Child(CANCEL), Child(OK)}, 100);
        for (const LocationList& list : m_lists) {
            placer.Place(list.frame, MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH,
                         {MARGINS_WIDTH_EXACT, LIST_WIDTH});
            placer.AddGap(MARGINS_LEFT, GAP);
        }
    }

    static constexpr f32 GAP = 6;
    UiLocation   m_location = {};
    LocationList m_lists[3];
    bool m_isLoadingCounts = false;
};

// A drop-down list for choosing a district. Its last entry opens a dialog with all districts.
class CDistrict : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CDistrict::SetLocation>(UI_DISTRICT_SET_LOCATION), On<&CDistrict::OnCounts>(UI_MSG_DISTRICT_COUNTS),
            On<&CDistrict::OnTravelRefused>(UI_MSG_PARTY_REFUSED, UI_MSG_CANCELLED),
            On<&CDistrict::OnEntryPending>(UI_MSG_PARTY_ENTRY_PENDING),
        };
    }

    void OnCreate(FrameArg) override {
        UiIgnoreMouse(frame);
        m_list.frame = FrameCreate(frame, SIZES, LIST, UiDropListProc);
    }
    void OnEnable(bool) override { SetState(m_state); }

    void OnChildNotify(const FrameNotify& notify) override {
        const bool isDialogClosed = notify.childId != LIST && notify.code == FRAME_NOTIFY_DESTROYING;
        if (notify.Is(LIST, CTL_DROP_LIST_NOTIFY_OPENING) && m_current.map < MAP_COUNT) {
            OnOpening();
        } else if (notify.Is(LIST, CTL_DROP_LIST_NOTIFY_CHOSEN)) {
            OnChosen(m_list.locations.at(notify.a.U32()));
        } else if (notify.Is(DIALOG_PICKER, PICKER_NOTIFY_CHANGED)) {
            FillList(notify.a.Ref<const UiLocation>());
        } else if (notify.Is(DIALOG_PICKER, PICKER_NOTIFY_CHOSEN) || notify.Is(DIALOG_QUESTION, DLG_MSG_NOTIFY_YES)) {
            ApplySelection();
        } else if (isDialogClosed && m_state == State::InDialog && IsAlive()) {
            ResetSelection();                         // the player has cancelled the dialog
        }
    }

    void SetLocation(const UiLocation& location) {
        if (location == m_current)
            return;
        m_current = location;
        if (m_state == State::LoadingCounts)
            SetState(State::Ready);
        FillList(location);
    }
    void OnCounts(const DistrictCountsKey& key) {
        if (key == GetCountsKey(m_current))
            OpenList();
    }
    // Called when the server hasn't sent the counts in time, or hasn't reacted to the request to travel.
    void OnTimer(const FrameTimerMsg&) override {
        OpenList();
        OnTravelRefused();
    }
    void OnTravelRefused() {
        if (m_state == State::Travelling)
            ResetSelection();
    }
    void OnEntryPending(bool isPending) {
        if (!isPending)
            OnTravelRefused();
    }

private:
    enum : u32 { LIST, DIALOG_PICKER, DIALOG_QUESTION };
    enum class State { Ready, LoadingCounts, InDialog, Travelling };
    static constexpr UiLocation OTHER_DISTRICTS = {MAP_NONE};    // the entry that opens the picker

    bool ShouldTravel() const { return FrameTestStyle(frame, UI_DISTRICT_TRAVELS); }
    void SetState(State state) {
        m_state = state;
        FrameEnable(m_list.frame, FrameIsEnabled(frame) && state == State::Ready);
    }
    void ResetSelection() {
        SetState(State::Ready);
        FillList(m_current);
    }

    // Called when the server has sent the counts, or takes too long. The list then shows the districts that are cached.
    void OpenList() {
        if (m_state != State::LoadingCounts)
            return;
        SetState(State::Ready);
        FillList(m_selected);
        Send(LIST, CTL_DROP_LIST_OPEN);
    }
    // If the counts are too old, closes the list until the server has sent new ones.
    void OnOpening() {
        if (DistrictCountsAreFresh(GetCountsKey(m_current)))
            return FillList(m_selected);
        Send(LIST, CTL_DROP_LIST_CLOSE);
        SetState(State::LoadingCounts);
        FrameSetTimer(frame, 0, ANSWER_TIMEOUT_SECONDS);
        DistrictCountsRequest(GetCountsKey(m_current));
    }
    // Called when the player has selected a district, or the entry that opens the dialog with all districts.
    void OnChosen(UiLocation location) {
        constexpr u32 dialogStyle = FRAME_STYLE_MODAL | FRAME_STYLE_WINDOW, textConfirm = 1144;
        if (location == OTHER_DISTRICTS) {
            SetState(State::InDialog);
            FillList(m_selected);
            FrameCreate(frame, dialogStyle | FrameTestStyle(frame, UI_DISTRICT_TRAVELS), DIALOG_PICKER,
                        UiCtlInstance<CDistrictPicker>, &m_selected);
            return;
        }
        m_selected = location;
        if (!ShouldTravel())
            return ApplySelection();
        if (location == UiDistrictGetCurrent())
            return;
        SetState(State::InDialog);
        Ask(DIALOG_QUESTION, TextEncodeId(textConfirm));
    }
    // Travels to the selected district, or passes it to the parent.
    void ApplySelection() {
        UiLocation location = m_selected;
        const DistrictCountsKey countsKey = GetCountsKey(location);
        const bool isClosed = DistrictCountsAreFresh(countsKey) &&
                              location.district > DistrictCountsGet(countsKey, u32(location.language));
        if (isClosed)
            location.district = 0;                    // the server chooses another one
        if (ShouldTravel()) {
            SetState(State::Travelling);
            FrameSetTimer(frame, 0, ANSWER_TIMEOUT_SECONDS);
            NotifyWindows(UI_MSG_TRAVEL_MAP, location);
        } else {
            SetState(State::Ready);
            FrameNotifyParent(frame, UI_DISTRICT_NOTIFY_CHOSEN, &location);
        }
    }

    // Returns true if the player can't choose another region or language for this map.
    bool HasOnlyOneChoice() const {
        const bool isMapInternational = ConstMissionGet(m_current.map).kind == MAP_KIND_INTERNATIONAL;
        if (isMapInternational && IsRegionAllowed(REGION_INTERNATIONAL))
            return true;
        for (const Region& region : REGIONS) {
            if (!IsRegionAllowed(region.id))
                continue;
            const bool isOtherRegion = region.id != m_current.region;
            if (isOtherRegion || DistrictRegionLanguages(region.id).size() >= 2)
                return false;
        }
        return true;
    }
    // Returns the district that the player last used outside the international region. If it no longer exists, returns
    // one for the login region and the player's language.
    UiLocation GetHomeDistrict() const {
        const s32 region = PrGetInt(PrIntHomeDistrictRegion), language = PrGetInt(PrIntHomeDistrictLanguage);
        const UiLocation home = GetAnyDistrict(m_current.map, region, u32(language));
        const bool isValidRegion = region >= 0 && region < REGION_COUNT;
        if (isValidRegion && IsRegionAllowed(region) && home.language == language)
            return home;
        return GetAnyDistrict(m_current.map, GcGetLoginRegion(), UiLanguageGetChosen(UI_LANGUAGE_TEXT));
    }

    // Lists the districts of this region, and a few others that the player is likely to want.
    void FillList(UiLocation selected) {
        m_selected = selected;
        m_list.Clear();
        if (m_current.map >= MAP_COUNT)
            return;
        for (u32 number : GetDistrictNumbers(m_current))
            AddDistrict({m_current.map, m_current.region, m_current.language, number});
        AddDistrict(selected);
        // English is available almost everywhere.
        for (u32 language : DistrictRegionLanguages(m_current.region))
            if (language == TextEnglish || language == UiLanguageGetChosen(UI_LANGUAGE_TEXT))
                AddDistrict(GetAnyDistrict(m_current.map, m_current.region, language));
        if (!HasOnlyOneChoice())
            AddOtherRegions();
        m_list.Select(m_list.Find(selected));
    }
    void AddDistrict(const UiLocation& location) {
        if (m_list.Find(location) < 0)
            m_list.Add(GetLocationText(location), location);
    }
    // Adds an international district or, if the player is in one, a district of the home region. Then adds the entry
    // that opens the dialog.
    void AddOtherRegions() {
        constexpr u32 textOther = 68165;
        if (m_current.region == REGION_INTERNATIONAL)
            AddDistrict(GetHomeDistrict());
        else if (IsRegionAllowed(REGION_INTERNATIONAL))
            AddDistrict(GetAnyDistrict(m_current.map, REGION_INTERNATIONAL, TextEnglish));
        m_list.Add(TextEncodeId(textOther), OTHER_DISTRICTS);
    }

    void OnMeasure(const FrameMeasureMsg& measure) override {
        const FrameSize list = FrameGetDesiredSize(m_list.frame, {measure.width, 0});
        const bool isFull = FrameTestStyle(frame, UI_DISTRICT_FULL_WIDTH);
        *measure.size = {isFull ? measure.width : std::max(list.width, LIST_WIDTH), list.height};
    }
    void OnLayoutChildren(const FrameClientSizeMsg& size) override { FrameSetRect(m_list.frame, {}, size.Size()); }

    UiLocation   m_current = {MAP_NONE}, m_selected = {MAP_NONE};
    LocationList m_list;
    State m_state = State::Ready;
};

}  // namespace

intptr_t UiCtlDistrictProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CDistrict>(msg, a, b); }

UiLocation UiDistrictGetCurrent() {
    return {MsCliGetMapId(), GcGetRegion(), s32(MsCliGetDistrictLanguage()), MsCliGetDistrictNumber()};
}
