#include "Ui/Game/Map/GmMapTagRules.h"
#include "Game/Client/ChCliMap.h"
#include "Game/Client/PyCli.h"
#include "Ui/Game/GmApi.h"
#include "Ui/Game/Map/GmMapHelpers.h"

#include <algorithm>
#include <map>

namespace {

// Sizes that several images have in common.
struct Layout {
    ImgSize texture, cell, visible;
    u32 anchorX, anchorY;
};
constexpr Layout LAYOUTS[] = {
    {{256, 128}, {128, 128}, {48, 74}, 64, 64}, {{128, 64}, {64, 64}, {48, 60}, 30, 40},
    {{128, 128}, {32, 32}, {28, 32}, 16, 2}, {{64, 32}, {32, 32}, {26, 28}, 15, 20},
    {{256, 128}, {128, 128}, {90, 90}, 64, 64}, {{128, 64}, {64, 64}, {44, 44}, 32, 32},
    {{128, 64}, {64, 64}, {32, 38}, 32, 32}, {{256, 128}, {128, 128}, {68, 68}, 64, 64},
    {{256, 128}, {128, 128}, {72, 84}, 64, 64}, {{128, 64}, {64, 64}, {50, 60}, 32, 32},
    {{256, 128}, {128, 128}, {86, 86}, 64, 64}, {{256, 128}, {128, 128}, {82, 96}, 64, 64},
    {{256, 128}, {128, 128}, {92, 92}, 64, 64}, {{256, 128}, {128, 128}, {94, 94}, 64, 64},
    {{128, 64}, {64, 64}, {48, 48}, 32, 32}, {{256, 128}, {128, 128}, {56, 56}, 64, 64},
    {{256, 128}, {128, 128}, {88, 88}, 64, 64}, {{128, 64}, {64, 64}, {64, 64}, 32, 32},
    {{64, 32}, {32, 32}, {32, 32}, 16, 16}, {{128, 64}, {64, 64}, {32, 46}, 32, 32},
    {{128, 64}, {64, 64}, {40, 40}, 32, 32}, {{256, 128}, {128, 128}, {92, 92}, 64, 64},
    {{256, 128}, {256, 64}, {256, 64}, 128, 56},
};

enum : u32 { SINGLE = 0x1, GLOW = 0x2 };          // SINGLE: the file only has one cell
constexpr struct { u32 file, layout, flags = 0; } IMAGES[TAG_IMAGE_COUNT] = {
    {55410, 1}, {79517, 2}, {79518, 2, GLOW}, {164508, 4}, {164510, 5}, {164512, 0}, {337393, 1}, {175139, 0},
    {175141, 0, SINGLE | GLOW}, {175143, 0, SINGLE}, {175145, 0, SINGLE}, {175147, 1}, {175149, 3}, {175151, 1},
    {175153, 6}, {175155, 8}, {175157, 7}, {175159, 7, SINGLE | GLOW}, {175161, 7, SINGLE}, {175163, 7, SINGLE},
    {175165, 7, SINGLE}, {175167, 8}, {175169, 9}, {175171, 7}, {265592, 12, SINGLE | GLOW}, {265594, 13, SINGLE},
    {265596, 13, GLOW}, {265594, 14, SINGLE}, {265596, 14, GLOW}, {229446, 11}, {229448, 12}, {229452, 12, SINGLE},
    {229454, 12, SINGLE}, {229456, 12, SINGLE}, {229458, 12}, {205483, 15}, {205485, 16}, {275558, 10}, {229462, 11},
    {229464, 12}, {229468, 12, SINGLE}, {229470, 12, SINGLE}, {229472, 12, SINGLE}, {205487, 15}, {205489, 16},
    {329775, 17}, {329775, 18}, {329777, 19}, {329776, 20}, {284001, 22}, {284003, 21}, {284005, 21, SINGLE | GLOW},
    {284007, 21, SINGLE}, {284009, 21, SINGLE}, {284011, 21, SINGLE}, {284013, 21}, {329779, 19}, {329778, 20},
};

// Indices into IMAGES for the images that the code below refers to by name.
enum TagImageIndex : u32 {
    IMAGE_PINS = 1, IMAGE_PIN_GLOWS = 2, IMAGE_PORT = 3, IMAGE_SMALL_PORT = 4,
    IMAGE_GATEWAY = 25, IMAGE_GATEWAY_GLOW = 26, IMAGE_SMALL_GATEWAY = 27, IMAGE_SMALL_GATEWAY_GLOW = 28,
    IMAGE_PLAIN_GATEWAY = 45, IMAGE_SMALL_PLAIN_GATEWAY = 46,
    IMAGE_DUNGEON = 47, IMAGE_LANDMARK = 48, IMAGE_AREA_TO_CLEAR = 49,
    IMAGE_HARD_MISSION_COMPLETE = 55, IMAGE_HARD_DUNGEON = 56, IMAGE_HARD_LANDMARK = 57,
};

// The images of a mission: the background, the first mark of the player's success, and the glow of a mission that is
// still to be done. The marks are either three stars, or one for the mission and one for its bonus.
struct MissionImages {
    u32 background, firstMark, glow;
};
constexpr MissionImages HARD_MISSION = {.background = 50, .firstMark = 52, .glow = 51};
constexpr u32 MAX_STARS = 3;

// Types of location that have no MAP_KIND_ name.
enum LocationKind : u32 {
    ARENA_1 = 1, MISSION_6 = 6, MISSION_7, MISSION_8, MISSION_9, OUTPOST = 10, CHALLENGE = 11, ARENA_12 = 12, TOWN = 13,
    DUNGEON = 17, LANDMARK = 18,
};

// The images for a continent, by the type of location. Missions have several.
struct WorldStyle {
    std::map<u32, u32> imageByKind;
    MissionImages mission;
};
// Returns the images of the locations on a continent, as indices into IMAGES.
const WorldStyle& GetWorldStyle(u32 world) {
    static const WorldStyle standard = {
        .imageByKind = {{ARENA_1, 11}, {ARENA_12, 11}, {MAP_KIND_CHALLENGES, 11}, {MAP_KIND_GUILD_HALL, 0},
                        {OUTPOST, 12}, {CHALLENGE, 5}, {TOWN, 13}, {MAP_KIND_INTERNATIONAL, 6}},
        .mission = {.background = 7, .firstMark = 9, .glow = 8},
    };
    static const WorldStyle world2 = {
        .imageByKind = {{ARENA_1, 21}, {ARENA_12, 21}, {MAP_KIND_CHALLENGES, 21}, {MISSION_7, 15}, {MISSION_9, 15},
                        {OUTPOST, 22}, {TOWN, 23}},
        .mission = {.background = 16, .firstMark = 18, .glow = 17},
    };
    static const WorldStyle world4 = {
        .imageByKind = {{ARENA_1, 34}, {MISSION_9, 29}, {OUTPOST, 35}, {TOWN, 36}},
        .mission = {.background = 30, .firstMark = 31, .glow = 24},
    };
    static const WorldStyle world5 = {
        .imageByKind = {{MISSION_8, 37}, {MISSION_9, 38}, {OUTPOST, 43}, {TOWN, 44}},
        .mission = {.background = 39, .firstMark = 40, .glow = 24},
    };
    switch (world) {
    case 2: return world2;
    case 4: return world4;
    case 5: return world5;
    default: return standard;
    }
}

class LayerBuilder {
public:
    explicit LayerBuilder(const TagFacts& facts) : m_facts(facts) {}

    std::vector<TagLayer> Build() {
        constexpr u32 lastWorld = 5;
        if (m_facts.flags & MAP_REDIRECTS)
            AddGateway();
        else if (m_facts.world > lastWorld)
            AddPlaceholder();
        else if (m_facts.flags & MAP_PORT)
            Add(m_facts.isOverview ? IMAGE_SMALL_PORT : IMAGE_PORT);
        else if (m_facts.isOverview)
            AddPin();
        else
            AddDetail();
        return m_layers;
    }

private:
    // Adds an image whose second cell is for a location that the pointer is over.
    void Add(u32 image) { AddCell(image, m_facts.isHovered); }
    void AddCell(u32 image, u32 cell) { m_layers.push_back({TagLayer::IMAGE, image, cell}); }
    void AddPulsingCell(u32 image, u32 cell) { m_layers.push_back({TagLayer::IMAGE, image, cell, true}); }
    void AddPlaceholder() { m_layers.push_back({TagLayer::PLACEHOLDER, 0, m_facts.isHovered}); }
    void AddGuild() {
        if (!m_facts.isContested)
            return;
        m_layers.push_back({TagLayer::GUILD_COLOR, TAG_GUILD_IMAGE, m_facts.isHovered});
        m_layers.push_back({TagLayer::GUILD_EMBLEM, TAG_GUILD_IMAGE, m_facts.isHovered});
    }

    // Returns true if missions on this continent show up to three stars. On other continents, the mission and its bonus
    // have one image each.
    bool UsesStars() const { return m_facts.world == 2 || m_facts.world >= 4; }
    // The mission is worth two stars, and its bonus one.
    u32 GetStars() const {
        u32 stars = 0;
        if (m_facts.isDone)
            stars += 2;
        if (m_facts.hasBonus)
            stars += 1;
        return stars;
    }
    bool IsMission() const {
        return m_facts.kind == MAP_KIND_MISSION || (m_facts.world == 2 && m_facts.kind == MISSION_6);
    }
    // Returns true for a mission that is still to be done. Only some continents highlight these.
    bool IsHighlighted() const {
        if (!IsMission())
            return false;
        if (UsesStars())
            return GetStars() == 0;
        return m_facts.world == 0 && !m_facts.isDone;
    }

    void AddGateway() {
        constexpr u32 glowingGateways[] = {374, 383}, firstPlainGateway = 756, lastPlainGateway = 758;       // maps
        const bool isGlowing = std::ranges::count(glowingGateways, m_facts.map);
        const bool isPlain = m_facts.map >= firstPlainGateway && m_facts.map <= lastPlainGateway;
        if (isGlowing) {
            AddCell(m_facts.isOverview ? IMAGE_SMALL_GATEWAY : IMAGE_GATEWAY, 0);
            Add(m_facts.isOverview ? IMAGE_SMALL_GATEWAY_GLOW : IMAGE_GATEWAY_GLOW);
        } else if (isPlain) {
            Add(m_facts.isOverview ? IMAGE_SMALL_PLAIN_GATEWAY : IMAGE_PLAIN_GATEWAY);
        } else {
            AddPlaceholder();
        }
    }

    // When zoomed out, a location is a pin. There are five different pins each for missions, towns and arenas. The
    // map's number selects one of them, so a location always has the same pin.
    void AddPin() {
        constexpr u32 pinsPerKind = 5;
        enum : u32 { FIRST_MISSION = 0, FIRST_TOWN = 5, FIRST_ARENA = 10, GUILD_HALL = 15 };        // cells
        const u32 variant = m_facts.map % pinsPerKind;
        u32 cell;
        switch (m_facts.kind) {
        case MAP_KIND_MISSION: case MISSION_6: case MISSION_7: case MISSION_9: cell = FIRST_MISSION + variant; break;
        case TOWN: case MAP_KIND_INTERNATIONAL: cell = FIRST_TOWN + variant; break;
        case ARENA_1: case ARENA_12: case MAP_KIND_CHALLENGES: cell = FIRST_ARENA + variant; break;
        case MAP_KIND_GUILD_HALL: cell = GUILD_HALL; break;
        default: return;
        }
        AddCell(IMAGE_PINS, cell);
        if (IsHighlighted())
            AddPulsingCell(IMAGE_PIN_GLOWS, cell);
    }

    // Adds the images for a location when the map is zoomed in.
    void AddDetail() {
        const WorldStyle& style = GetWorldStyle(m_facts.world);
        const auto image = style.imageByKind.find(m_facts.kind);
        if (image != style.imageByKind.end())
            return AddSingleImage(image->second);
        if (IsMission())
            return AddMission(style.mission);
        // On continents without an image for dungeons or landmarks, these are shown with the placeholder image.
        const bool hasDungeonImage = !UsesStars();
        const bool hasLandmarkImage = m_facts.world != 5;
        const u32 progressCell = m_facts.isDone ? 1 : 0;
        if (m_facts.kind == MAP_KIND_EXPLORABLE_AREA)
            AddAreaToClear();
        else if (m_facts.kind == DUNGEON && hasDungeonImage)
            AddCell(m_facts.isHard ? IMAGE_HARD_DUNGEON : IMAGE_DUNGEON, progressCell);
        else if (m_facts.kind == LANDMARK && hasLandmarkImage)
            AddCell(m_facts.isHard ? IMAGE_HARD_LANDMARK : IMAGE_LANDMARK, progressCell);
        else
            AddPlaceholder();
    }
    // Guilds can't hold arenas.
    void AddSingleImage(u32 image) {
        Add(image);
        const u32 kind = m_facts.kind;
        const bool isArena = kind == ARENA_1 || kind == ARENA_12 || kind == MAP_KIND_CHALLENGES;
        if (!isArena)
            AddGuild();
    }
    // Only hard mode shows whether all enemies of an area have been defeated.
    void AddAreaToClear() {
        if (m_facts.isHard)
            AddCell(IMAGE_AREA_TO_CLEAR, !m_facts.isCleared);
    }

    const MissionImages& ChooseImagesForMode(const MissionImages& normalImages) const {
        return m_facts.isHard ? HARD_MISSION : normalImages;
    }
    u32 GetMissionBackground(const MissionImages& normalImages) const {
        const bool isHardComplete = m_facts.isHard && GetStars() == MAX_STARS;
        return isHardComplete ? u32(IMAGE_HARD_MISSION_COMPLETE) : ChooseImagesForMode(normalImages).background;
    }

    void AddMission(const MissionImages& normalImages) {
        if (UsesStars())
            AddStarredMission(normalImages);
        else
            AddMissionWithBonus(normalImages);
    }
    // Adds the images of the bonus and of the mission first: the background image is drawn over them.
    void AddMissionWithBonus(const MissionImages& normalImages) {
        const MissionImages& images = ChooseImagesForMode(normalImages);
        const u32 missionImage = images.firstMark, bonusImage = images.firstMark + 1;
        if (m_facts.hasBonus)
            AddCell(bonusImage, 0);
        if (m_facts.isDone)
            AddCell(missionImage, 0);
        Add(GetMissionBackground(normalImages));
        if (IsHighlighted())
            AddPulsingCell(images.glow, 0);
    }

    // In hard mode, the background is in front of the stars.
    void AddStarredMission(const MissionImages& normalImages) {
        const MissionImages& images = ChooseImagesForMode(normalImages);
        if (!m_facts.isHard)
            Add(GetMissionBackground(normalImages));
        AddGuild();
        for (u32 star = 0; star < GetStars(); ++star)
            AddCell(images.firstMark + star, 0);
        if (IsHighlighted())
            AddPulsingCell(images.glow, 0);
        if (m_facts.isHard)
            Add(GetMissionBackground(normalImages));
    }

    const TagFacts& m_facts;
    std::vector<TagLayer> m_layers;
};

}  // namespace

TagImage LocationTagGetImage(u32 image) {
    ASSERT(image < TAG_IMAGE_COUNT);
    const auto [file, layoutIndex, flags] = IMAGES[image];
    const Layout& layout = LAYOUTS[layoutIndex];
    return {
        .file = file,
        .texture = flags & SINGLE ? layout.cell : layout.texture,
        .cell = layout.cell,
        .visible = layout.visible,
        .anchorX = layout.anchorX,
        .anchorY = layout.anchorY,
        .isGlow = bool(flags & GLOW),
    };
}

TagFacts LocationTagGetFacts(u32 map) {
    enum : u32 { HAS_BONUS = 0x1, IS_DONE = 0x2 };
    const MapRecord& record = ConstMissionGet(map);
    const bool isHard = PyCliGetPartyMode();
    const u32 progress = isHard ? CharCliGetIdStateB(map) : CharCliGetIdStateA(map);
    return {
        .map = map,
        .world = record.world,
        .flags = record.flags,
        .kind = GmApiMapCategory(map),
        .isContested = MapGetGuildMapState(map) != MAP_NO_FRONTIER,
        .isHard = isHard,
        .isDone = bool(progress & IS_DONE),
        .hasBonus = bool(progress & HAS_BONUS),
        .isCleared = CharCliGetFlagSet().Get(map),
    };
}

std::vector<TagLayer> LocationTagBuildLayers(const TagFacts& facts) { return LayerBuilder(facts).Build(); }
