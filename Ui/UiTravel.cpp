#include "Ui/UiTravel.h"
#include "Base/Platform/Param.h"
#include "Base/Platform/Pr.h"
#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Frame/Evt.h"
#include "Engine/Graphics/GrDev.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Map/Map.h"
#include "Engine/Model/MdlDraw.h"
#include "Game/Client/ChCliAttrib.h"
#include "Game/Client/ChCliCounter.h"
#include "Game/Client/ChCliLook.h"
#include "Game/Client/ChCliObject.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/CharData.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/Lang.h"
#include "Game/Client/PyCli.h"
#include "Item/ItCli.h"
#include "Net/Conn/GcRequests.h"
#include "Ui/Game/GmCam.h"
#include "Ui/Pregame/UiChSummary.h"
#include "Ui/UiApi.h"

namespace {

constexpr u32 FADE_MS = 500;

// Draws one frame that isn't shown, so that the terrain and the models are loaded when the first visible one is drawn.
void WarmUp(const CameraView& view) {
    constexpr Vec3 up = {0, 0, -1};
    constexpr f32 aspect = 4.0f / 3, farDistance = 48'000;
    const GrTransScope viewScope(GR_TRANS_VIEW), projectionScope(GR_TRANS_PROJECTION);
    GrTransLookAt(GR_TRANS_VIEW, view.eye, view.target, up);
    GrTransPerspective(GR_TRANS_PROJECTION, view.fieldOfView, aspect, farDistance);
    Vec3 direction;
    std::vector<HGrModel> models;
    MapUpdateView(view.eye, view.target, 0, up, direction);
    ModelViewChanged(view.eye, direction);
    MapRenderReflection(models, 0);
    MapDraw(models, nullptr, 0);
    GrDevEndScene(nullptr);
}

}  // namespace

UiLocation UiTravelCheckLocation(const UiLocation& location) {
    return location.map < MAP_COUNT && ConstMissionGet(location.map).kind != MAP_KIND_UNREACHABLE ? location
                                                                                              : UiLocation{0};
}

// Returns the guild hall or the map that is stored in the character's summary, in the district that the player used
// last.
UiDestination UiTravelGetHome(const GcCharacterRecord& character) {
    const std::optional<CharSummary> summary = UiChSummaryDecode(character);
    if (!summary || ParamGetFlag(ParamResetMap))
        return UiLocation{0};
    if (UiChSummaryHasLocation(*summary))
        return std::bit_cast<MsCliKey>(summary->instance);
    UiLocation home = UiTravelCheckLocation({summary->map}), lastDistrict = home;
    UiApiGetDistrict(home.map, &lastDistrict.region, &lastDistrict.language);
    return DistrictRegionAllowed(GcGetLoginRegion(), lastDistrict.region) ? lastDistrict : home;
}

void UiTravelConnect(const UiDestination& destination) {
    constexpr u32 lastOutpost = 1;
    if (const auto* location = std::get_if<UiLocation>(&destination))
        MsCliConnect(LangGetDistrictKind(location->map), location->map, location->region, location->district,
                     location->language);
    else if (const auto* hall = std::get_if<MsCliKey>(&destination))
        MsCliConnectDistrict(*hall);
    else
        MsCliConnect(lastOutpost, 0, GcRegionCurrent, 0, -1);
}

void UiTravelTo(const UiDestination& destination, bool mayAsk) {
    if (const auto* location = std::get_if<UiLocation>(&destination))
        PyCliTravelMap(location->map, u32(location->region), location->district, u32(location->language), mayAsk);
    else if (const auto* hall = std::get_if<MsCliKey>(&destination))
        PyCliTravelDistrict(*hall, mayAsk);
    else
        PyCliTravelBack(mayAsk);
}

// Loads a map, and everything that depends on it. Returns false if the map can't be loaded.
bool UiTravelLoadMap(const MapLoadMsg& load) {
    SndStopAll(FADE_MS);
    if (!MapLoad(load.file)) {
        MapRelease();
        return false;
    }
    MapSetMissionId(load.map);
    EvtSetMapId(load.map);
    SndSetMusicMap(load.map);
    SndSetMusicState(0, 0);
    AgSetMapBounds(MapGetRect());
    AgentViewInit();
    WarmUp(GmCamComputeSpawnView(load.start.Flat(), load.facing));
    return true;
}

void UiTravelUnloadMap() {
    AgentViewShutdown();
    SndStopAll(FADE_MS);
    MapRelease();
}

// Stores the current district as the preferred one. Only ordinary outposts have a choice of districts.
void UiTravelRememberDistrict() {
    const s32 region = GcGetRegion(), language = s32(MsCliGetDistrictLanguage());
    const u32 mapKind = MsCliGetMapType();
    const bool hasDistricts =
        MsCliGetInstanceType() == MS_OUTPOST && mapKind != MAP_KIND_GUILD_HALL && mapKind != MAP_KIND_INTERNATIONAL;
    if (!hasDistricts)
        return;
    const bool isValid = PrIsDistrictRegionValid(region) && PrIsDistrictLanguageValid(language, region);
    if (!isValid)
        return;
    PrSetInt(PrIntDistrictRegion, region);
    PrSetInt(PrIntDistrictLanguage, language);
    // The home district is the last one that isn't international.
    if (region == REGION_INTERNATIONAL)
        return;
    PrSetInt(PrIntHomeDistrictRegion, region);
    PrSetInt(PrIntHomeDistrictLanguage, language);
}

// Lists the armour that the player's character wears. While the inventory is unknown, the stored equipment stays.
static void UpdateEquipment(CharSummary& summary) {
    constexpr u32 helmInOutposts = 3;             // number of the option whether the helm is displayed there
    if (!ItCliHasInventory())
        return;
    summary.items.clear();
    for (u32 slot = EQUIP_CHEST; slot <= EQUIP_GLOVES; ++slot) {
        const ItemInfo* item = ItCliFindItemInfo(ItCliGetEquippedItem(ItCliGetInventoryAgent(), slot));
        if (!item)
            continue;
        if (item->flags & ITEM_COMPOSITE)
            summary.items.push_back({item->model, item->color, item->dyeMaterial});
        if (slot == EQUIP_HEAD)
            summary.stateBit = CharCliIsEquipVisible(helmInOutposts);
    }
}

// Updates what the summary says about the character itself, but not where the character is.
static void UpdateCharacter(CharSummary& summary) {
    const u32 ownAgent = CharCliGetOwnAgentId();
    summary.appearance = CharCliGetPlayerDefinition(MsCliGetPlayerNumber()).appearance;
    if (const u32 level = CharCliGetAgentLevel(ownAgent))    // 0 if the server has already removed the character
        summary.level = level;
    summary.isPvp = CharCliIsOwnFlag800();
    if (const u32 secondary = CharCliGetSecondaryProfession(ownAgent); secondary != PROFESSION_UNKNOWN)
        summary.secondary = secondary;
    UpdateEquipment(summary);
}

// Returns the guild hall that the player is in, or an empty key.
static GuildKey GetCurrentGuildHall() {
    const bool isInGuildHall =
        MsCliGetMapType() == MAP_KIND_GUILD_HALL && GuCliGetGuildFeatureLevel(0) >= GUILD_LEVEL_HALL;
    return isInGuildHall ? GuCliGetOwnHallLocation() : GuildKey();
}

// Updates where the character is, or where it will be after travelling to `map`. MAP_NONE stands for the current map.
static void UpdateLocation(CharSummary& summary, u32 map) {
    const bool isCurrentMap = map == MAP_NONE;
    summary.map = isCurrentMap ? MsCliGetMapId() : map;
    summary.marker = MsCliGetMarker();
    const GuildKey guildHall = isCurrentMap ? GetCurrentGuildHall() : GuildKey();
    summary.instance = std::bit_cast<std::array<u32, 4>>(guildHall);
}

// Updates the summary of the character that the player is playing, and sends it to the server if it has changed. `map`
// is the map that the character is travelling to, or MAP_NONE for the current one.
void UiTravelStoreSummary(u32 map) {
    GcCharacterRecord character;
    GcGetCharacterByName(MsCliGetCharacterName(), &character);
    const bool isOnAccount = *character.name;
    const bool isPlaying =
        CharacterObject::Find(CharCliGetOwnAgentId()) && MsCliGetMapId() != MAP_NONE && !MsCliIsObserving();
    const bool isValidMap = map <= MAP_NONE;
    if (!isOnAccount || !isPlaying || !isValidMap)
        return;

    const std::optional<CharSummary> decoded = UiChSummaryDecode(character);
    CharSummary summary = decoded.value_or(CharSummary());
    CharSummary current = summary;
    UpdateCharacter(current);
    // A summary that is too old to be read is replaced. The appearance counts campaigns from 0.
    if (!decoded)
        current.campaign = CharCliUnpackAppearance(CHAR_CAMPAIGN, current.appearance) + 1;
    UpdateLocation(current, map);

    // The location changes when the character travels, and while it is in an outpost.
    const bool updatesLocation = map != MAP_NONE || MsCliGetInstanceType() == MS_OUTPOST;
    const bool hasChanged = UiChSummaryUpdate(summary, current, updatesLocation);
    // GcCreateCharacter also replaces the summary of a character that exists.
    if (hasChanged)
        GcCreateCharacter(character.name, character.key, CharSummaryEncode(summary));
}
