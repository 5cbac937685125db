#pragma once
#include "Engine/Map/PrApi.h"
#include "Engine/Services/Partition.h"

#include <unordered_map>

// Internals of the props.

struct PropFile {                                 // shared by all props with the same model
    std::u16string  name;
    ModelExtent     size{};                       // zeros until the first of them is drawn
    bool            neverFades = false;
};

struct Prop : IPartition::Member {
    Vec3 position, forward, up;
    f32  scale = 1;
    u32  flags = 0;                               // PropFlags
    u32  key = u32(-1);
    PropFile* file = nullptr;
    std::u16string texture;                       // replaces the model's own, if not empty
    std::vector<Vec2> extraPoints;

    HandlePtr<HModel> model;                      // null until the prop is first drawn
    bool isFileMissing = false;
    u32  sequence = 0, sequenceFlags = 0;
    f32  colorAdjust[5] = {};                     // arguments of GrTextureAdjust; zeros for no change
    MapPropPainter paint;                         // used instead of `colorAdjust`, if set
    u32  frame = 0;                               // last frame that animated the prop
    u32  pass = 0;                                // last pass that drew the prop; its models are in `Props::rendered`
    u32  firstRendered = 0, renderedCount = 0;

    f32  alpha = 1;
    f32  fadeDelay = 1.5f;                        // see TargetFade.h
};

// Displays for developers, in the order in which PropsCycleDisplayMode shows them.
enum PropDisplay : u32 {
    PROP_DISPLAY_PLAIN,
    PROP_DISPLAY_WALLS,
    PROP_DISPLAY_SHAPES,
    PROP_DISPLAY_SHAPES_AND_WALLS,
    PROP_DISPLAY_ORIGIN,
    PROP_DISPLAY_PART_COUNT,
    PROP_DISPLAY_COUNT,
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
    void PrepareModel(Prop& prop);                // call this before drawing the prop
    void CreateModel(Prop& prop);
    void UpdateFromFile(Prop& prop);              // applies the properties that are read from the file
    void UpdateOpacity(Prop& prop, f32 seconds);
    void UpdateSceneTexture();                    // the texture is replaced when the size of the window changes

    IPartition::CPartition partition;
    std::vector<Prop> list;                       // never grows after the import: `partition` points to its elements
    std::vector<Prop*> alwaysDrawn;
    struct NameHash { size_t operator()(const std::u16string& name) const; };
    struct NameEqual { bool operator()(const std::u16string& a, const std::u16string& b) const; };
    std::unordered_map<std::u16string, PropFile, NameHash, NameEqual> files;
    std::unordered_map<u32, u32> keys;            // prop indices by key
    PropPathData pathData;

    f32  drawDistance;
    bool canFade = true;
    u32  display = PROP_DISPLAY_PLAIN;
    HGrTexture sceneTexture = nullptr;            // for props that refract; not owned
    Vec3 eye, toTarget, direction{0, 1, 0};       // of the last view; `direction` has length 1
    std::vector<Prop*> toDraw, toReflect;
    u32  pass = 1;
    std::vector<HGrModel> rendered;               // models that the last pass has drawn
};

void PropApplyTexture(Prop& prop);

// A prop as PrCollisionBuild needs it.
struct PropPlacement {
    u32  nameIndex;                               // in the list of names
    Vec3 position;
    Vec2 forward;
    f32  scale;
    u32  flags;
    std::vector<Vec2> extraPoints;
    f32  radius = 0;                              // set by PrCollisionBuild
};
// Places the outlines of all props in the world, numbers their surfaces, and sets the radius of each prop.
bool PrCollisionBuild(std::vector<PropPlacement>& props, const MapNames& names, MsProgress& progress, PropPathData& out,
                      bool& isComplete, PropOutlineReader readOutlines = PropsReadFileOutlines);
