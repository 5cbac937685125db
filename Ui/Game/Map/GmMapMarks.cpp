/*
 * Reads markers, agents, flags and the active quest from the client and turns them into positions,
 * dots and textures for the maps. The functions keep no state between calls; only a MapQuestMark
 * remembers what it read, so that Update can compare. The table of passes drives both the drawing
 * of the dots and the list of agents that have one, which keeps the two in step. For a map's own
 * image, the file is converted to plain pixels, padded and then made into a texture.
 */
#include "Ui/Game/Map/GmMapMarks.h"
#include "Base/rtl/File.h"
#include "Engine/AgentView/AvApi.h"
#include "Engine/Graphics/GrImage.h"
#include "Engine/Graphics/GrTex.h"
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliQuest.h"
#include "Game/Client/PyCli.h"
#include "Ui/Game/Agent/GmHeroCommander.h"
#include "Ui/Game/GmCam.h"
#include "Ui/Game/Map/GmMapArt.h"
#include "Ui/UiPage.h"

#include <algorithm>
#include <bit>

namespace {

// Which agents are drawn as dots, and how. Later passes are drawn over earlier ones.
struct DotPass {
    u32  agents;                                  // AvCategory
    bool isDimmed;
    // Index of the dot's shape in an image of two by two cells, each 16 pixels wide. The ring's
    // image is read with the same cell, so its layout has to match.
    u32  cell;
};
constexpr u32 NO_LIVING_ENEMIES = AV_NO_LIVING_ALLIES << 2;
// The order is the drawing order, as all sprites go into one mesh. The three dimmed passes come
// first so that they can't cover the bright dots.
constexpr DotPass DOT_PASSES[] = {
    {AV_ENEMIES | AV_NO_LIVING, true, 0},
    {AV_PLAYERS | AV_NO_DEAD_ALLIES | AV_NO_LIVING_ALLIES | NO_LIVING_ENEMIES, true, 0},
    {AV_ALLIES | AV_NO_LIVING_ALLIES, true, 0},
    {AV_FRIENDS | AV_MINIONS | AV_RESIDENTS | AV_NO_DEAD, false, 1},
    {AV_ENEMIES | AV_NO_DEAD, false, 0},
    {AV_PLAYERS | AV_NO_DEAD | AV_NO_LIVING_ALLIES, false, 0},
    {AV_ALLIES | AV_NO_DEAD_ALLIES, false, 0},
};

Vec2 GetAgentPosition(u32 agent) {
    const Vec3 position = AgentViewGetPosition(agent);
    return {position.x, position.y};
}

GrColor GetDotColor(u32 agent, bool isDimmed) {
    constexpr GrColor opaque = 0xFF000000;
    GrColor color = AgentViewGetAllegianceColor(agent, false);
    // The mask removes the bits that the shift moves into the next channel. For example,
    // 0xFFC08040 becomes 0x7FE04020 and then 0x604020. This also loses the alpha, which is set
    // again below.
    if (isDimmed)                                 // halve the brightness of red, green and blue
        color = color >> 1 & 0x7F7F7F;
    return opaque | color;
}

}  // namespace

// Returns the markers that have all of these flags and are visible: the player has explored that place, or it is always
// shown.
std::vector<MapMarker> MapGetShownMarkers(u32 requiredFlags) {
    const bool showsAll = MapIsLocalMapMode();
    const MapRectangle imageRect = MapGetImageRect();
    std::vector<MapMarker> shown;
    MapMarker marker;
    // CharCliNextMarker moves the cursor on by itself and returns false after the last marker.
    for (u32 cursor = 0; CharCliNextMarker(cursor, marker);) {
        const std::optional<Vec2> position = MapPointToPosition(marker.point);
        // All required flags have to be set: with 0x2 required, a marker with 0x3 passes and one
        // with 0x1 doesn't. With 0, every marker passes.
        if (!position || (marker.flags & requiredFlags) != requiredFlags)
            continue;
        const bool isAlwaysShown = showsAll || marker.flags & MARKER_ALWAYS;
        // Exploration is looked up in pixels of the continent, so the position is converted first.
        // On a map with its own image, imageRect refers to that image instead, but showsAll then
        // skips this test.
        if (isAlwaysShown || MapIsExplored(MapWorldToContinent(imageRect, *position)))
            shown.push_back(marker);
    }
    return shown;
}

std::optional<Vec2> MapGetFocusPoint() {
    // If the focus is on something other than a character, the marker is tried next.
    if (const u32 agent = AgentViewGetFocusAgent(); AgentViewGetKind(agent) == AV_KIND_CHARACTER)
        return GetAgentPosition(agent);
    MapMarker marker;
    if (const u32 number = AgentViewGetFocusPointId(); number && CharCliGetMarker(number, marker))
        return MapPointToPosition(marker.point);
    return {};
}

std::optional<Vec2> MapGetCameraDirection(bool canLookBehind) {
    const Vec3 view = GmCamGetViewVector(canLookBehind);
    Vec2 direction = {view.x, view.y};
    // The limit applies to the squared length. A view of (0.03, 0) gives 0.0009 and has no
    // direction, while (0.04, 0) gives 0.0016 and becomes (1, 0).
    if (Vec2LengthSq(direction) > 0.001f && direction.Normalize())
        return direction;
    return {};
}

void MapDrawAgentDots(HFrame frame, UiMaterialSet& materials, u32 layer, f32 radius, u32 ringedAgent,
                      const std::function<std::optional<Vec2>(Vec2)>& toFrame) {
    constexpr GrColor ringColor = 0xFFFFFF00;
    constexpr f32 ringScale = 1.5f;
    UiMesh dots, ring;
    std::vector<u32> agents;
    for (const DotPass& pass : DOT_PASSES) {
        // AgentViewCollectAgents adds to the list, which MapGetDottedAgents relies on. Without
        // clearing, agents of earlier passes would be drawn again in the style of this one.
        agents.clear();
        AgentViewCollectAgents(pass.agents, agents);
        const Rect cell = MapArtCell(pass.cell, 2, 2, 16);
        for (u32 agent : agents) {
            const std::optional<Vec2> centre = toFrame(GetAgentPosition(agent));
            if (!centre)
                continue;
            dots.AddSprite(*centre, {radius, radius}, 0, cell, GetDotColor(agent, pass.isDimmed));
            // An agent may turn up in more than one pass. The ring is blended additively, so a
            // second one on top would make it brighter.
            const bool needsRing = agent == ringedAgent && ring.IsEmpty();
            if (needsRing)
                ring.AddSprite(*centre, Vec2{radius, radius} * ringScale, 0, cell, ringColor);
        }
    }
    dots.Draw(frame, materials.File(MAP_FILE_DOTS), layer);
    ring.Draw(frame, materials.File(MAP_FILE_TARGET_RINGS, UI_BLEND_ADD), layer);
}

// Agents that are out of the frame are included, since no position is checked here.
std::vector<u32> MapGetDottedAgents() {
    std::vector<u32> agents;
    for (const DotPass& pass : DOT_PASSES)
        AgentViewCollectAgents(pass.agents, agents);
    return agents;
}

u32 CompassHeroAgentId(u32 flag) {
    // Flag 0 belongs to the whole party and flags from 1 on to heroes, so flag 3 is the hero at
    // index 2. Testing for 0 first keeps the subtraction from wrapping round.
    const PartyHero* hero = flag ? HeroAtIndex(flag - 1) : nullptr;
    return hero && CharCliFindHeroByAgent(hero->agent) ? hero->agent : 0;
}

MapPoint MapGetFlag(u32 flag) {
    if (flag == 0)
        return CharCliGetMapPosition();
    const u32 agent = CompassHeroAgentId(flag);
    return agent ? CharCliGetHeroFlag(agent) : MapPoint{};
}

bool MapHasCompanions() {
    if (CharCliGetHeroCount())
        return true;
    // Henchmen and party heroes only count for the leader, who commands them. The player's own
    // heroes have been counted above, whoever leads.
    return PyCliIsLeader() && (!PyCliGetHenchmen(PARTY_OWN).empty() || !PyCliGetHeroes(PARTY_OWN).empty());
}

Rect MapGetFlagCell(u32 flag, bool isOnMarker) {
    constexpr u32 flagCount = 4, columns = 4, rows = 2, cellSize = 32;
    // Flags 0 to 3 have a column each, and higher ones share column 1. Flag 5 on a marker thus
    // gets cell 4 + 1 = 5, the second one in the second row.
    const u32 column = flag < flagCount ? flag : 1;
    const u32 firstCell = isOnMarker ? columns : 0;               // the second row is for flags on markers
    return MapArtCell(firstCell + column, columns, rows, cellSize);
}

// Without an active quest, all members keep their defaults, so two such marks compare as equal.
MapQuestMark::MapQuestMark() {
    const CurrentQuest current = CharCliGetCurrentQuest();
    if (!current.quest)
        return;
    quest = current.quest;
    position = MapPointToPosition(current.point);
    map = current.map;
}

// Reads the active quest again. Returns false if nothing has changed, as when the server confirms the player's own
// selection.
bool MapQuestMark::Update() {
    // The comparison covers the position and map as well, so an objective that moves within the
    // same quest also counts as a change.
    const MapQuestMark previous = *this;
    *this = MapQuestMark();
    return *this != previous;
}

constexpr size_t BYTES_PER_PIXEL = 4;

MapPixels MapLoadPixels(u32 fileId) {
    if (!FileIsId(fileId))
        return {};
    ImgMipChain image = nullptr;
    ImgFormat format;
    u32 levelCount;
    MapPixels pixels;
    if (!GrImageLoadFile(FileIdToName(fileId), &image, nullptr, &format, &pixels.size, &levelCount))
        return {};
    // Convert the largest level.
    pixels.argb.resize(size_t(pixels.size.width) * pixels.size.height * BYTES_PER_PIXEL);
    // The pointer is taken after the buffer has been resized, since resizing may move it.
    // GrImageBlt expects a list of levels, and the address of this one pointer serves as a list of
    // one.
    u8* const target = pixels.argb.data();
    GrImageBlt(&target, nullptr, IMG_ARGB_8888, image, nullptr, format, pixels.size, 1, 0);
    GrImageFree(image);
    return pixels;
}

// Returns a larger image with the original in its upper left corner. The rest is transparent.
static MapPixels PadImage(const MapPixels& source, const ImgSize& paddedSize) {
    const size_t sourcePitch = source.size.width * BYTES_PER_PIXEL;
    const size_t paddedPitch = paddedSize.width * BYTES_PER_PIXEL;
    MapPixels padded;
    padded.size = paddedSize;
    padded.argb.resize(paddedPitch * paddedSize.height);
    // The rows have different lengths in the two images, so they are copied one at a time. For a
    // width of 300 padded to 512, row 2 moves from byte 2400 to byte 4096. The resize has filled
    // the other bytes with zeros, which makes them transparent.
    for (size_t row = 0; row < source.size.height; ++row)
        std::copy_n(&source.argb[row * sourcePitch], sourcePitch, &padded.argb[row * paddedPitch]);
    return padded;
}

MapLocalImage MapLoadLocalImage(u32 fileId, MissingFiles& missing) {
    constexpr u32 maxSize = 4096;
    constexpr u32 fullSizeOnly = 0x30;            // texture flags
    // The file is only noted here, and loading is still tried below. If that fails, the result has
    // no material, and the caller has to ask again later.
    if (FileIsId(fileId) && !UiIsFileAvailable(fileId))
        missing.Add(fileId, FILE_USE_REQUESTED);
    const MapPixels image = MapLoadPixels(fileId);
    const ImgSize size = image.size;
    // An empty image has to be caught before its size is used for a texture. As the limit is
    // itself a power of two, padding can't take a side beyond 4096.
    if (image.argb.empty() || size.width > maxSize || size.height > maxSize)
        return {};
    // The texture's sides have to be powers of two.
    const MapPixels padded = PadImage(image, {std::bit_ceil(size.width), std::bit_ceil(size.height)});
    const u8* level = padded.argb.data();
    // An image of 300 by 200 gets a texture of 512 by 256. Both sizes are returned, so that the
    // caller can leave out the transparent padding when drawing.
    const HandlePtr<HGrTexture> texture(GrTextureCreate(&level, IMG_ARGB_8888, padded.size, 1, fullSizeOnly));
    return {
        .material = UiMaterialSet::Make(texture.get()),
        .size = {f32(size.width), f32(size.height)},
        .textureSize = {f32(padded.size.width), f32(padded.size.height)},
    };
}
