/*
 * Builds a pop-up page about one location on the world map, with its picture, description, the
 * tabard of the guild that holds it and a way to travel there. What it shows follows from
 * m_destination: SetDestination fills that in and calls Refresh, which passes it on to the child
 * controls. The district control changes only the region, language and district in it, and the
 * Travel button hands it to the parent. On a port's page, selecting an entry in the list runs
 * SetDestination again, so one page serves for all of the port's destinations.
 */
#include "Ui/Game/Map/GmMapInfo.h"
#include "Base/rtl/File.h"
#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlList.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Game/Client/GuCli.h"
#include "Game/Const/ConstChar.h"
#include "Ui/Controls/UiCtlDistrict.h"
#include "Ui/Controls/UiMapImage.h"
#include "Ui/Controls/UiTabard.h"
#include "Ui/Game/Map/GmMapArt.h"
#include "Ui/Game/Map/GmMapView.h"
#include "Ui/UiApi.h"
#include "Ui/UiArt.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlHelpers.h"
#include "Ui/UiGame.h"
#include "Ui/UiSkin.h"

namespace {

// The tabard of the guild that holds the location, with a border.
intptr_t MapInfoTabardProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr u32 layer = 9;
    constexpr FrameRect borderInsets = {8, 5, 8, 8};
    if (UiCtlAnswerBase(msg, a, UiTabardViewProc))    // the base procedure, which FrameDefaultProc calls
        return 0;
    if (msg.message == FRAME_MSG_GET_INSETS) {
        b.Ref<FrameRect>() = borderInsets;
        return 0;
    }
    // There is no return here. The message has to go on to FrameDefaultProc, or the border would
    // be added without the tabard.
    if (msg.message == FRAME_MSG_CONTENT_BUILT && UiIsBuilding(a.Ref<FrameContentMsg>(), layer))
        FrameAddNineSlice(msg.frame, a.Ref<FrameContentMsg>().frame, FileIdToName(MAP_FILE_TABARD_FRAME), {32, 32},
                          UI_ART_BLEND, UI_ART_TEXTURE, layer);
    return FrameDefaultProc(msg, a, b);           // which draws the tabard
}

// Returns which guild holds a location, and how the guild's faction is doing.
const char16_t* FormatHolder(const GuildHallRecord* holder) {
    enum : u32 {
        TEXT_NEW_LINE = 2, TEXT_UNKNOWN = 3, TEXT_GUILD = 510, TEXT_HELD_BY = 692, TEXT_NOT_HELD = 693,
        TEXT_FACTION_STANDING = 694,
    };
    constexpr u32 factionCount = 2;
    if (!holder)
        return TextEncodeId(TEXT_NOT_HELD);
    // The guild's name and tag are plain strings, so they are encoded into a text of their own
    // first. That text can then be nested as an encoded argument in the line about the holder.
    const char16_t* guild = TextEncodeIdArgs(TEXT_GUILD, {{TextStr1, holder->name}, {TextStr2, holder->tag}});
    // Only factions 0 and 1 have a name. For any other number, such as 2, the unknown text is used
    // and ConstCharGetFactionName isn't called.
    const u32 factionName = holder->faction < factionCount ? ConstCharGetFactionName(holder->faction) : TEXT_UNKNOWN;
    const u32 factionStanding = holder->number;
    const char16_t* text = TextAppendId(TextEncodeIdArgs(TEXT_HELD_BY, {{TextEncoded1, guild}}), TEXT_NEW_LINE);
    return TextAppendIdArgs(text, TEXT_FACTION_STANDING,
                            {{TextEncoded2, TextEncodeId(factionName)}, {TextNum1, factionStanding}});
}

// Returns the description of a location. For one that guilds can hold, it begins with the current holder.
const char16_t* FormatDescription(const MapRecord& map, const GuildHallRecord* holder) {
    enum : u32 { TEXT_NEW_LINE = 2, TEXT_PARAGRAPH = 7 };
    // A location without a description gets a line break, so that TextIdNone is never encoded.
    const u32 description = map.description == TextIdNone ? TEXT_NEW_LINE : map.description;
    // Refresh makes the same test before it looks for a holder. Past this point, a null holder
    // therefore means that no guild was found for a location that can be held, and FormatHolder
    // says so.
    const bool canBeHeld = map.hallLevel;
    if (!canBeHeld)
        return TextEncodeId(description);
    return TextAppendId(TextAppendId(FormatHolder(holder), TEXT_PARAGRAPH), description);
}

class CMapInfo : public CUiPage {
public:
    static constexpr UiBase BASE = {UiCtlDlgProc, FRAME_STYLE_WINDOW | FRAME_STYLE_POPUP};
    // Another guild may hold the location after the frontier has changed, so the description and
    // the tabard are set again.
    static constexpr auto Messages() { return UiMessages{On<&CMapInfo::Refresh>(UI_MSG_FRONTIER_CHANGED)}; }

    // The order matters: SetDestination sends to the children through Refresh, so they have to
    // exist by then. AddPorts comes after it because it replaces the destination with the first
    // entry of its list.
    void OnCreate(FrameArg param) override {
        enum : u32 { TEXT_TRAVEL = 687 };
        const auto& location = param.Ref<const MapInfoLocation>();
        const MapRecord& record = ConstMissionGet(location.map);
        m_icon = location.icon;
        AddButton(CHILD_CANCEL, UI_TEXT_CANCEL, CTL_BTN_CANCEL, u"BtnCancel");
        AddButton(CHILD_TRAVEL, TEXT_TRAVEL, CTL_BTN_DEFAULT, u"BtnTravel");
        // A guild hall has no choice of district. Refresh checks whether this child exists before
        // it sends anything to it.
        if (record.kind != MAP_KIND_GUILD_HALL)
            FrameCreate(frame, UI_DISTRICT_FULL_WIDTH, CHILD_DISTRICT, UiCtlDistrictProc, {}, u"District");
        // The image starts without a map. Refresh sets the real one at the end of SetDestination.
        FrameCreate(frame, 0, CHILD_IMAGE, UiMapImageProc, MAP_NONE, u"ImgThumb");
        const HFrame tabard = FrameCreate(frame, 0, CHILD_TABARD, MapInfoTabardProc, {}, u"TabardAlliance");
        FrameSetPriority(tabard, 2);              // it covers a corner of the image
        const CtlContent description = {0, CtlTextMlProc, {}};
        FrameCreate(frame, CTL_VIEW_VERTICAL, CHILD_DESCRIPTION, UiViewProc, &description, u"TxtDesc");
        const HFrame title = AddText(CHILD_TITLE, nullptr, UI_STYLE_CENTRED_LINE, u"TxtTitle");
        FrameSetFont(title, UI_FONT_HEADING);
        // For a port, this shows the port itself, with Travel disabled. It stays that way if the
        // list turns out to be empty.
        SetDestination(location.map);
        if (record.flags & MAP_PORT)
            AddPorts(record.world);
        ApplyForm(GetForm(record));
    }
    // The kind is tested before the port flag, in line with OnCreate, which leaves out the
    // district control for every guild hall.
    static const char16_t* GetForm(const MapRecord& record) {
        if (record.kind == MAP_KIND_GUILD_HALL)
            return u"GmMapInfo-GuildHall";
        return record.flags & MAP_PORT ? u"GmMapInfo-UsingPortList" : u"GmMapInfo";
    }
    void OnContentBuilt(const FrameContentMsg& content) override { MapDrawWedge(frame, content, m_icon); }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_CANCEL, CTL_BTN_NOTIFY_CLICK)) {
            FrameDestroy(frame);
        } else if (notify.Is(CHILD_TRAVEL, CTL_BTN_NOTIFY_CLICK)) {
            // The parent does the travelling, and this page doesn't close itself. The pointer
            // leads to a member, so the parent has to copy the location if it needs it after the
            // page is gone.
            FrameNotifyParent(frame, MAP_INFO_NOTIFY_TRAVEL, &m_destination);
        } else if (notify.Is(CHILD_DISTRICT, UI_DISTRICT_NOTIFY_CHOSEN)) {
            const auto& location = notify.a.Ref<const UiLocation>();
            // The map is kept from m_destination and not taken from the control, because Refresh
            // gave the control the map that the redirect leads to.
            m_destination = {m_destination.map, location.region, location.language, location.district};
        } else if (notify.childId == CHILD_PORTS) {
            OnPortsNotify(notify);
        }
    }

    // This size is for a page without a form: 380 wide, or 380 + 180 + 8 = 568 with the column for
    // a port's list. PlacePorts takes the same 188 off again.
    void OnMeasure(const FrameMeasureMsg& measure) override {
        constexpr f32 height = 250;
        if (!HasForm())
            *measure.size = {Child(CHILD_PORTS) ? WIDTH + PORTS_WIDTH + GAP : WIDTH, height};
    }

    // Shows the selected destination. A port itself can't be selected, only the destinations in its list.
    void Refresh() {
        const MapRecord& record = ConstMissionGet(m_destination.map);
        // The holder is null both for a location that can't be held and for one that nobody holds.
        // FormatDescription tells these apart by the record, while the tabard is hidden in both
        // cases.
        const GuildHallRecord* holder = record.hallLevel ? GuCliFindHallRecord(m_destination.map) : nullptr;
        const bool isPort = record.flags & MAP_PORT;
        if (Child(CHILD_DISTRICT)) {
            UiLocation location = m_destination;
            // Only this copy follows the redirect. The image, the title and the location sent to
            // the parent keep using the original map.
            location.map = MapFollowRedirect(m_destination.map);
            Send(CHILD_DISTRICT, UI_DISTRICT_SET_LOCATION, &location);
            Enable(CHILD_DISTRICT, !isPort);
        }
        Enable(CHILD_TRAVEL, !isPort);
        Send(CHILD_IMAGE, UI_MAP_IMAGE_SET, m_destination.map);
        CtlTextSetText(Child(CHILD_TITLE), TextEncodeId(record.name));
        CtlTextMlSetText(Child(CHILD_DESCRIPTION), FormatDescription(record, holder));
        FrameShow(Child(CHILD_TABARD), holder);
        const UiTabard tabard = {0, holder ? &holder->tabard : nullptr};
        Send(CHILD_TABARD, UI_TABARD_SET, &tabard);
    }

private:
    enum : u32 {
        CHILD_CANCEL = 1, CHILD_TRAVEL, CHILD_DISTRICT, CHILD_PORTS = 5, CHILD_IMAGE, CHILD_TABARD, CHILD_DESCRIPTION,
        CHILD_PORTS_TITLE, CHILD_TITLE,
    };
    static constexpr f32 WIDTH = 380, PORTS_WIDTH = 180, GAP = 8;

    // A double click on a destination travels there.
    void OnPortsNotify(const FrameNotify& notify) {
        if (notify.code == CTL_FRAME_LIST_NOTIFY_SELECTED) {
            // The entry's id is the number of its map, as AddPorts has set it.
            SetDestination(notify.a.U32());
        } else if (notify.code == CTL_FRAME_LIST_NOTIFY_ITEM) {
            const auto& item = notify.a.Ref<CtlItemNotify>();
            // The click goes through the Travel button, so that a double click takes the same path
            // in OnChildNotify as the button does.
            if (item.code == CTL_SELECTABLE_NOTIFY_DOUBLE_CLICK)
                Send(CHILD_TRAVEL, CTL_BTN_CLICK);
        }
    }

    // Adds the list of destinations that a port leads to.
    void AddPorts(u32 world) {
        constexpr u32 textDestinations = 697;
        const HFrame title =
            AddText(CHILD_PORTS_TITLE, TextEncodeId(textDestinations), CTL_TEXT_SINGLE_LINE, u"TxtPorts");
        FrameSetFont(title, UI_FONT_HEADING);
        const HFrame list = AddList(CHILD_PORTS, CtlFrameListSelectProc, CTL_FRAME_LIST_SELECT_FIRST, u"ListPorts");
        // Destinations on the port's own continent are left out. For a port on world 0, for
        // example, an outpost with world 0 is skipped and one with world 2 is listed.
        for (u32 map : MapGetOutpostList(world))
            if (ConstMissionGet(map).world != world)
                CtlFrameListAddItem(list, CTL_SELECTABLE_CENTRE, map, UiSelectableTextProc,
                                    TextEncodeId(ConstMissionGet(map).name));
        // The list has selected its first entry.
        u32 selectedMap;
        // selectedMap has no value unless the call succeeds. With an empty list, the port remains
        // the destination and can't be travelled to.
        if (CtlFrameListGetSelection(list, &selectedMap))
            SetDestination(selectedMap);
    }

    // Starts from a fresh location, so a district chosen for the previous destination is dropped.
    // The region and language are then filled in for the new map, before Refresh passes them to
    // the district control.
    void SetDestination(u32 map) {
        m_destination = {map};
        UiApiGetDistrict(map, &m_destination.region, &m_destination.language);
        // Without this, a new description would appear scrolled down as far as the last one was
        // left.
        CtlViewSetVertScrollPos(Child(CHILD_DESCRIPTION), 0);
        Refresh();
    }

    // Each step uses up part of the remaining space, so the order decides the layout. The title
    // takes the top, the buttons and then the district take the bottom, and the image and
    // description share what is left.
    void Arrange(UiPlacer& placer) override {
        constexpr f32 buttonWidth = 100;
        constexpr FrameSize tabardSize = {44, 70};
        // The column has to come first to get the full height. The title is then centred over the
        // rest of the page only.
        if (Child(CHILD_PORTS))
            PlacePorts(placer);
        placer.Place(Child(CHILD_TITLE), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, GAP);
        placer.PlaceButtons({Child(CHILD_CANCEL), Child(CHILD_TRAVEL)}, buttonWidth);
        placer.AddGap(MARGINS_BOTTOM, GAP / 2);
        placer.Place(Child(CHILD_DISTRICT), MARGINS_BOTTOM | MARGINS_FULL_WIDTH | MARGINS_TAKE_HEIGHT);
        placer.AddGap(MARGINS_BOTTOM, GAP);
        // The tabard is placed directly and takes no space from the placer. The image goes into
        // the same corner next, and the priority set in OnCreate keeps the tabard in front of it.
        FrameSetRect(Child(CHILD_TABARD), placer.remaining.Corner(), tabardSize);
        placer.Place(Child(CHILD_IMAGE), MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH);
        placer.AddGap(MARGINS_LEFT, GAP);
        placer.Place(Child(CHILD_DESCRIPTION), FILL);
    }
    // The list has a column of its own at the left.
    void PlacePorts(UiPlacer& placer) const {
        // The column has a placer of its own, so its title and list don't use up height in the
        // main one. The main placer only loses the column's width and a gap on its left.
        UiPlacer column({PORTS_WIDTH, placer.remaining.Height()}, false);
        column.Place(Child(CHILD_PORTS_TITLE), UiPlacer::STACK_WIDE);
        column.AddGap(MARGINS_TOP, GAP);
        column.Place(Child(CHILD_PORTS), FILL);
        placer.AddGap(MARGINS_LEFT, PORTS_WIDTH + GAP);
    }

    UiLocation m_destination = {MAP_NONE};
    FramePoint m_icon;
};

}  // namespace

intptr_t MapInfoProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CMapInfo>(msg, a, b); }
