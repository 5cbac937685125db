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

// The images of a mission: the background, the first of the stars for the player's success, and the glow of a mission
// that is still to be done.
struct MissionImages {
    u32 background, firstStar, glow;
};
constexpr MissionImages HARD_MISSION = {50, 52, 51};
constexpr u32 HARD_MISSION_COMPLETE = 55;

// Types of location that only have names here. The others are called MAP_KIND_...
enum LocationKind : u32 {
    ARENA_1 = 1, MISSION_6 = 6, MISSION_7, MISSION_8, MISSION_9, OUTPOST = 10, CHALLENGE = 11, ARENA_12 = 12, TOWN = 13,
    DUNGEON = 17, LANDMARK = 18,
};

// The images for a continent, by the type of location. Missions have several.
struct WorldStyle {
    std::map<u32, u32> imageByKind;
    MissionImages mission;
};
// Returns the images of the locations on a continent.
const WorldStyle& GetWorldStyle(u32 world) {
    static const WorldStyle standard = {
        {{ARENA_1, 11}, {ARENA_12, 11}, {MAP_KIND_CHALLENGES, 11}, {MAP_KIND_GUILD_HALL, 0}, {OUTPOST, 12},
         {CHALLENGE, 5}, {TOWN, 13}, {MAP_KIND_INTERNATIONAL, 6}},
        {7, 9, 8}};
    static const WorldStyle world2 = {
        {{ARENA_1, 21}, {ARENA_12, 21}, {MAP_KIND_CHALLENGES, 21}, {MISSION_7, 15}, {MISSION_9, 15}, {OUTPOST, 22},
         {TOWN, 23}},
        {16, 18, 17}};
    static const WorldStyle world4 = {{{ARENA_1, 34}, {MISSION_9, 29}, {OUTPOST, 35}, {TOWN, 36}}, {30, 31, 24}};
    static const WorldStyle world5 = {{{MISSION_8, 37}, {MISSION_9, 38}, {OUTPOST, 43}, {TOWN, 44}}, {39, 40, 24}};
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

    std::vector<TagLayer> Build() && {
        constexpr u32 LAST_WORLD = 5, portImage = 3;
        if (m_facts.flags & MAP_REDIRECTS)
            AddGateway();
        else if (m_facts.world > LAST_WORLD)
            AddPlaceholder();
        else if (m_facts.flags & MAP_PORT)
            Add(portImage + m_facts.isOverview);
        else if (m_facts.isOverview)
            AddPin();
        else
            AddDetail();
        return std::move(m_layers);
    }

private:
    void Add(u32 image) { AddCell(image, m_facts.isHovered); }
    void AddCell(u32 image, u32 cell, bool pulses = false) {
        m_layers.push_back({TagLayer::IMAGE, image, cell, pulses});
    }
    void AddPlaceholder() { m_layers.push_back({TagLayer::PLACEHOLDER, 0, m_facts.isHovered}); }
    void AddGuild() {
        if (m_facts.isContested)
            for (TagLayer::Kind kind : {TagLayer::GUILD_COLOR, TagLayer::GUILD_EMBLEM})
                m_layers.push_back({kind, TAG_GUILD_IMAGE, m_facts.isHovered});
    }

    // Returns true if missions show up to three stars. Elsewhere, the mission and its bonus have an image each.
    bool UsesStars() const { return m_facts.world == 2 || m_facts.world >= 4; }
    u32  GetStars() const { return 2 * m_facts.isDone + m_facts.hasBonus; }
    bool IsMission() const {
        return m_facts.kind == MAP_KIND_MISSION || (m_facts.world == 2 && m_facts.kind == MISSION_6);
    }
    bool IsHighlighted() const {
        return IsMission() && (UsesStars() ? !GetStars() : m_facts.world == 0 && !m_facts.isDone);
    }

    void AddGateway() {
        constexpr u32 background = 25, glow = 26, singleImage = 45;               // each followed by the small version
        constexpr u32 glowingGateways[] = {374, 383}, firstPlainGateway = 756, lastPlainGateway = 758;
        const u32 map = m_facts.map, isSmall = m_facts.isOverview;
        if (std::ranges::count(glowingGateways, map)) {
            AddCell(background + 2 * isSmall, 0);
            Add(glow + 2 * isSmall);
        } else if (map >= firstPlainGateway && map <= lastPlainGateway) {
            Add(singleImage + isSmall);
        } else {
            AddPlaceholder();
        }
    }

    // When zoomed out, a location is a pin. There are five different pins each for missions, towns and arenas.
    void AddPin() {
        constexpr u32 pins = 1, glows = 2;
        u32 cell = m_facts.map % 5;
        switch (m_facts.kind) {
        case MAP_KIND_MISSION: case MISSION_6: case MISSION_7: case MISSION_9: break;
        case TOWN: case MAP_KIND_INTERNATIONAL: cell += 5; break;
        case ARENA_1: case ARENA_12: case MAP_KIND_CHALLENGES: cell += 10; break;
        case MAP_KIND_GUILD_HALL: cell = 15; break;
        default: return;
        }
        AddCell(pins, cell);
        if (IsHighlighted())
            AddCell(glows, cell, true);
    }

    // Adds the images for a location when the map is zoomed in.
    void AddDetail() {
        constexpr u32 areaToClear = 49;
        const WorldStyle& style = GetWorldStyle(m_facts.world);
        const u32 kind = m_facts.kind;
        if (const auto image = style.imageByKind.find(kind); image != style.imageByKind.end()) {
            Add(image->second);
            if (kind != ARENA_1 && kind != ARENA_12 && kind != MAP_KIND_CHALLENGES)
                AddGuild();
        } else if (IsMission()) {
            if (UsesStars())
                AddStarredMission(style.mission);
            else
                AddMissionWithBonus(style.mission);
        } else if (kind == MAP_KIND_EXPLORABLE_AREA) {
            if (m_facts.isHard)
                AddCell(areaToClear, !m_facts.isCleared);
        } else if ((kind == DUNGEON && !UsesStars()) || (kind == LANDMARK && m_facts.world != 5)) {
            const u32 dungeonImage = m_facts.isHard ? 56 : 47, landmarkImage = dungeonImage + 1;
            AddCell(kind == DUNGEON ? dungeonImage : landmarkImage, m_facts.isDone);
        } else {
            AddPlaceholder();
        }
    }

    // Adds the images of the bonus and of the mission first: the background image is drawn over them.
    void AddMissionWithBonus(const MissionImages& normalImages) {
        const MissionImages& images = m_facts.isHard ? HARD_MISSION : normalImages;
        if (m_facts.hasBonus)
            AddCell(images.firstStar + 1, 0);
        if (m_facts.isDone)
            AddCell(images.firstStar, 0);
        Add(m_facts.isHard && GetStars() == 3 ? HARD_MISSION_COMPLETE : images.background);
        if (IsHighlighted())
            AddCell(images.glow, 0, true);
    }

    // In hard mode, the background is in front of the stars.
    void AddStarredMission(const MissionImages& normalImages) {
        const MissionImages& images = m_facts.isHard ? HARD_MISSION : normalImages;
        if (!m_facts.isHard)
            Add(images.background);
        AddGuild();
        for (u32 star = 0; star < GetStars(); ++star)
            AddCell(images.firstStar + star, 0);
        if (IsHighlighted())
            AddCell(images.glow, 0, true);
        if (m_facts.isHard)
            Add(GetStars() == 3 ? HARD_MISSION_COMPLETE : images.background);
    }

    const TagFacts& m_facts;
    std::vector<TagLayer> m_layers;
};

}  // namespace

TagImage LocationTagGetImage(u32 image) {
    ASSERT(image < TAG_IMAGE_COUNT);
    const auto [file, layoutIndex, flags] = IMAGES[image];
    const Layout& layout = LAYOUTS[layoutIndex];
    return {file, flags & SINGLE ? layout.cell : layout.texture, layout.cell, layout.visible, layout.anchorX,
            layout.anchorY, bool(flags & GLOW)};
}

TagFacts LocationTagGetFacts(u32 map) {
    const MapRecord& record = ConstMissionGet(map);
    const bool isHard = PyCliGetPartyMode();
    const u32 stars = isHard ? CharCliGetIdStateB(map) : CharCliGetIdStateA(map);
    return {map, record.world, record.flags, GmApiMapCategory(map), MapGetGuildMapState(map) != MAP_NO_FRONTIER, isHard,
            bool(stars & 2), bool(stars & 1), CharCliGetFlagSet().Get(map)};
}

std::vector<TagLayer> LocationTagBuildLayers(const TagFacts& facts) { return LayerBuilder(facts).Build(); }
