#pragma once
#include "Engine/Map/PrApi.h"
#include "Engine/Services/Partition.h"

#include <unordered_map>

// Within the props

struct PropFile {                                 // shared by all props with the same model
    std::u16string  name;
    ModelFileVector size{};                       // zeros until one of them was drawn
    bool            neverFades = false;
};

struct Prop : IPartition::Member {
    Vec3 position, forward, up;
    f32  scale = 1;
    u32  flags = 0;                               // PropFlags
    u32  key = u32(-1);
    PropFile* file = nullptr;
    std::u16string texture;                       // of its own
    std::vector<Vec2> extraPoints;

    HandlePtr<HModel> model;                      // from when it is first drawn on
    bool isWaiting = false;                       // for the model's file
    u32  sequence = 0, sequenceFlags = 0;
    f32  colorAdjust[5] = {};                     // as GrTextureAdjust takes them; zeros: as it is
    MapPropPainter paint;                         // in its place
    u32  frame = 0;                               // the last one that moved it on
    u32  pass = 0;                                // the last one that drew it, and what it drew in it
    u32  firstRendered = 0, renderedCount = 0;

    f32  alpha = 1;
    f32  patience = 1.5f;                         // seconds before it begins to fade, or to come back
};

// For developers, in the order in which they come
enum PropDisplay : u32 {
    PROP_DISPLAY_PLAIN,
    PROP_DISPLAY_WALLS,
    PROP_DISPLAY_SHAPES,
    PROP_DISPLAY_SHAPES_AND_WALLS,
    PROP_DISPLAY_ORIGIN,
    PROP_DISPLAY_PART_COUNT,
    PROP_DISPLAYS,
};

struct Props {
    explicit Props(const Rect& mapRect);
    ~Props() { partition.Clear(); }

    Prop& Get(u32 index) {
        ASSERT(index < list.size());
        return list[index];
    }
    const Prop& Get(u32 index) const { return const_cast<Props*>(this)->Get(index); }
    void Place(Prop& prop, const std::u16string& fileName, f32 radius);
    void PrepareModel(Prop& prop);                // before it is drawn
    void CreateModel(Prop& prop);
    void FitModel(Prop& prop);                    // to what its file says
    void UpdateOpacity(Prop& prop, f32 seconds);
    void UpdateScene();                           // whose texture changes with the size of the window

    IPartition::CPartition partition;
    std::vector<Prop> list;                       // never grows after the import: the partition points into it
    std::vector<Prop*> alwaysDrawn;
    struct NameHash { size_t operator()(const std::u16string& name) const; };
    struct NameEqual { bool operator()(const std::u16string& a, const std::u16string& b) const; };
    std::unordered_map<std::u16string, PropFile, NameHash, NameEqual> files;
    std::unordered_map<u32, u32> keys;            // to the index
    PropPathData pathData;

    f32  drawDistance;
    bool fades = true;
    u32  display = PROP_DISPLAY_PLAIN;
    HGrTexture scene = nullptr;                   // the picture of the frame, as those that refract have it; not ours
    Vec3 eye, toTarget, direction{0, 1, 0};       // of the last view; the direction has length 1
    std::vector<Prop*> toDraw, toReflect;
    u32  pass = 1;
    std::vector<HGrModel> rendered;               // of the last pass
};

void PropApplyTexture(Prop& prop);

// Places the outlines of all props in the world and numbers their surfaces. It also finds each prop's radius.
struct PropPlacement {
    u32  name;                                    // index in the names
    Vec3 position;
    Vec2 forward;
    f32  scale;
    u32  flags;
    std::vector<Vec2> extraPoints;
    f32  radius = 0;                              // the result
};
bool PrCollisionBuild(std::vector<PropPlacement>& props, const MapNames& names, MsProgress& progress, PropPathData& out,
                      bool& isComplete, PropsReadOutlines readOutlines = PropsReadFileOutlines);
