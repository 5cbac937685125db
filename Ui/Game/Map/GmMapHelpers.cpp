/*
 * Answers questions about maps from the client's state and the constant map records: where a map
 * lies on the continent's image, what has been explored, and which locations are shown or can be
 * travelled to. Nothing is cached here, so results follow the current instance, quest and unlocks
 * from call to call. Positions pass between world units, where y grows upwards, and image pixels,
 * where y grows downwards. The rectangle from MapGetMissionRect underlies the continent rectangle
 * and the anchors of maps without an icon.
 */
#include "Ui/Game/Map/GmMapHelpers.h"
#include "Engine/Map/MapQuery.h"
#include "Game/Client/ChCliMap.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/ChCliQuest.h"
#include "Game/Client/GuCli.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstWorld.h"

#include <algorithm>

namespace {

bool IsUnlocked(u32 map) {
    constexpr u32 unlockedMaps = 5;
    return CharCliGetIdSet(unlockedMaps).Get(map);
}

// Returns the main outpost of each campaign that the player owns, if it is unlocked. The last campaign is first.
std::vector<u32> GetUnlockedMainOutposts() {
    std::vector<u32> outposts;
    // Stops before group 0, whose outpost is the lobby; MapGetOutpostList adds that one by its own
    // rules.
    for (u32 campaign = MAP_GROUPS - 1; campaign > 0; --campaign) {
        const u32 outpost = ConstMissionGetGroup(campaign).outpost;
        const bool isOwned = MsCliGetChapterMask() >> campaign & 1;
        if (isOwned && outpost != MAP_NONE && IsUnlocked(outpost))
            outposts.push_back(outpost);
    }
    return outposts;
}

}  // namespace

// Keeps the view inside the limits, separately for each axis. With limits from 0 to 1000, a view
// of 400 can have its centre between 200 and 800, while a view of 1200 is fixed at 500. The size
// test also keeps the bounds of std::clamp in order.
Vec2 MapClampCentre(Vec2 wanted, Vec2 viewSize, const Rect& limits) {
    auto clamp = [](f32 centre, f32 size, f32 minimum, f32 maximum) {
        return maximum - minimum > size ? std::clamp(centre, minimum + size / 2, maximum - size / 2)
                                        : (minimum + maximum) / 2;
    };
    return {clamp(wanted.x, viewSize.x, limits.left, limits.right),
            clamp(wanted.y, viewSize.y, limits.top, limits.bottom)};
}

std::optional<Vec2> MapPointToPosition(const MapPoint& point) {
    // Infinite coordinates and NaN fail these comparisons too, so they give no position.
    constexpr f32 maxCoordinate = 1'000'000;
    if (std::abs(point.x) < maxCoordinate && std::abs(point.y) < maxCoordinate)
        return point.Flat();
    return {};
}

Vec2 MapWorldToContinent(const MapRectangle& mission, Vec2 point) {
    const Vec2 corner = {f32(mission.left), f32(mission.top)};
    if (MapRectIsEmpty(mission))
        return corner;
    const Rect map = MapGetRect();
    // The y axis flips here: a point at map.bottom lands on the top edge of the mission's
    // rectangle.
    const Vec2 offset = {point.x - map.left, map.bottom - point.y};
    return corner + offset * (1 / MAP_UNITS_PER_PIXEL);
}

Vec2 MapContinentToWorld(const MapRectangle& mission, Vec2 pixel) {
    const Rect map = MapGetRect();
    return {map.left + (pixel.x - f32(mission.left)) * MAP_UNITS_PER_PIXEL,
            map.bottom - (pixel.y - f32(mission.top)) * MAP_UNITS_PER_PIXEL};
}

std::span<const u32> MapGetWorldMaps(u32 world) {
    return world < MAP_GROUPS ? ConstMissionGetList(world) : std::span<const u32>();
}

const MapRecord& MapGetCurrentRecord() {
    // Static, because the function returns a reference to it when there is no valid current map.
    static constexpr MapRecord none;
    return MsCliGetMapId() < MAP_COUNT ? ConstMissionGet(MsCliGetMapId()) : none;
}

MapRectangle MapGetMissionRect(u32 map) {
    if (map >= MAP_COUNT)
        return {};
    const MapRecord& record = ConstMissionGet(map);
    // A map can have one rectangle for its outpost and one for its mission. If one is missing, the other is used for
    // both.
    const bool usesFirst = MsCliGetInstanceType() == MS_OUTPOST ? !MapRectIsZero(record.first)
                                                                : MapRectIsZero(record.second);
    return usesFirst ? record.first : record.second;
}

MapRectangle MapGetWorldRect(u32 world) {
    const WorldRecord& record = ConstWorldGet(world);
    return {record.left, record.top, record.right, record.bottom};
}

MapRectangle MapGetContinentRect() {
    const MapRectangle rect = MapGetMissionRect(MsCliGetMapId());
    const MapRecord& record = MapGetCurrentRecord();
    // Without a rectangle, the result has no width or height and lies at the icon's position.
    return MapRectIsZero(rect) ? MapRectangle{record.iconX, record.iconY, record.iconX, record.iconY} : rect;
}

MapRectangle MapGetImageRect() {
    if (!MapIsLocalMapMode())
        return MapGetContinentRect();
    const Vec2 size = MapGetRect().GetSize();
    return {0, 0, u32(size.x / MAP_UNITS_PER_PIXEL), u32(size.y / MAP_UNITS_PER_PIXEL)};
}

Vec2 MapWorldAnchor(u32 map) {
    const MapRecord& record = ConstMissionGet(map);
    if (MapHasIcon(record))
        return {f32(record.iconX), f32(record.iconY)};
    return MapRectCentre(MapRectToFloat(MapGetMissionRect(map)));
}

std::optional<Vec2> MapGetMissionAnchor(const MapRectangle& viewer, u32 map) {
    // Positions on another continent's image can't be compared with the viewer's, so such maps
    // have no anchor.
    if (map >= MAP_COUNT || MapRectIsEmpty(viewer) || ConstMissionGet(map).world != MsCliGetMapWorld())
        return {};
    constexpr f32 heightAboveIcon = 35;
    if (MapHasIcon(ConstMissionGet(map)))
        return MapWorldAnchor(map) - Vec2{0, heightAboveIcon};
    if (MapRectIsZero(MapGetMissionRect(map)))
        return {};
    return MapWorldAnchor(map);
}

bool MapIsLocalMapMode() {
    const MapRecord& record = MapGetCurrentRecord();
    return MsCliIsObserving() ||
           (record.localImage && record.flags & MAP_PVP && MsCliGetInstanceType() == MS_OUTPOST);
}

bool MapShowsTrail() {
    return MsCliGetInstanceType() != MS_OUTPOST && !(MapGetCurrentRecord().flags & MAP_PVP);
}

bool MapIsCellExplored(s32 column, s32 row) {
    // Without a cell map, everything counts as explored.
    const CellMapSize size = CharCliGetCellMapSize();
    if (!size.width)
        return true;
    // The casts turn negative cells into huge numbers, so one comparison per axis rejects both
    // sides.
    if (u32(column) >= size.width || u32(row) >= size.height)
        return false;
    // Cells are stored row by row, 32 to a word. With a width of 40, column 3 of row 2 is bit 83:
    // bit 19 of word 2. Bits beyond the end of the array count as unexplored.
    const u64 bit = u64(row) * size.width + u32(column);
    const TArray<u32>& cells = CharCliGetCellMap();
    return bit / 32 < cells.Count() && cells[u32(bit / 32)] >> bit % 32 & 1;
}

bool MapIsExplored(Vec2 pixel) {
    // Rounding down matters left of and above the image: -0.5 cells becomes -1, which is rejected,
    // whereas truncation would give cell 0.
    return MapIsCellExplored(s32(std::floor(pixel.x / MAP_CELL)), s32(std::floor(pixel.y / MAP_CELL)));
}

std::vector<u32> MapGetOutpostList(u32 world) {
    constexpr u32 lobbyWorld = 3, harbour = 857;
    if (MsCliIsObserving())
        return {};
    // PvP characters can only travel to the lobby. On the lobby's own continent, it isn't in the list, because they can
    // go there without a port. Other characters can travel to the lobby if they can also travel to an outpost.
    std::vector<u32> maps;
    bool canTravelToLobby;
    const bool isPvpCharacter = CharCliIsOwnFlag800();
    if (isPvpCharacter) {
        canTravelToLobby = world != lobbyWorld;
    } else {
        maps = GetUnlockedMainOutposts();
        canTravelToLobby = !maps.empty();
    }
    const u32 lobby = ConstMissionGetGroup(0).outpost;
    if (lobby != MAP_NONE && canTravelToLobby)
        maps.push_back(lobby);
    // The harbour can only be reached through another map on its continent.
    auto isOnHarbourContinent = [](u32 map) { return ConstMissionGet(map).world == ConstMissionGet(harbour).world; };
    // Has to come after the lobby is added, since any map already in the list can provide the way
    // to the harbour.
    if (IsUnlocked(harbour) && std::ranges::any_of(maps, isOnHarbourContinent))
        maps.push_back(harbour);
    return maps;
}

u32 MapGetGuildMapState(u32 map) {
    constexpr u32 contestedWorld = 2;
    const MapRecord& record = ConstMissionGet(map);
    if (record.world != contestedWorld)
        return MAP_NO_FRONTIER;
    if (record.frontierSide != MAP_NO_FRONTIER || !record.hallLevel)
        return record.frontierSide;
    // With a hallLevel of 3, a guild feature level of 2 gives side 1, and a level of 3 gives side
    // 0.
    const bool isClosedToGuild = GuCliGetGuildFeatureLevel(0) < record.hallLevel;
    return isClosedToGuild ? 1 : 0;
}

// Follows a single redirect; the target's own redirect isn't looked at.
u32 MapFollowRedirect(u32 map) {
    const MapRecord& record = ConstMissionGet(map);
    return record.flags & MAP_REDIRECTS && record.redirect != MAP_NONE ? record.redirect : map;
}

MapLocationState MapGetLocationState(u32 map) {
    constexpr u32 unlisted = 14, dungeon = 17, landmark = 18;     // types of location that have no MAP_KIND_ name
    // From here on, everything is judged by the target of the redirect, so a gateway is shown and
    // unlocked like the map it leads to.
    const u32 shownMap = MapFollowRedirect(map);
    const MapRecord& record = ConstMissionGet(shownMap);
    const bool isUnlocked = record.flags & MAP_ALWAYS_KNOWN || IsUnlocked(shownMap);
    const bool isKnown = isUnlocked && !(record.flags & MAP_HIDDEN);
    const bool hasIcon = isKnown && MapHasIcon(record);
    // The location of the active quest is labelled even before the player has been there.
    const bool hasQuest = shownMap == MapGetActiveQuestMap();
    switch (record.kind) {
    case MAP_KIND_EXPLORABLE_AREA: return {.hasLabel = isKnown || hasQuest};
    case unlisted: return {};
    case dungeon:
    case landmark: return {.hasIcon = hasIcon};
    // A quest adds only the label. Travel still needs the icon, and thus a map that is unlocked
    // and not hidden.
    default: return {.canTravel = hasIcon, .hasIcon = hasIcon, .hasLabel = hasIcon || hasQuest};
    }
}

u32 MapGetActiveQuestMap() {
    const CurrentQuest quest = CharCliGetCurrentQuest();
    // MAP_NONE stands for no active quest, so callers can compare the result with a map directly.
    return quest.quest ? quest.map : MAP_NONE;
}
