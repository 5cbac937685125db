#pragma once
#include "Engine/Model/CpsBase.h"
#include "Engine/Model/CpsTex.h"

#include <optional>

// A composite character. Each of eight parts of the body has a base component, which the character's appearance value
// selects, and can have another one that the character wears there. The model is rebuilt at most once a frame.

// A component with its textures, and the colours in which it is shown.
struct CompositeComponent {
    u32  id = 0;                                  // 0: none
    u32  geometry = 0;                            // file number
    bool tintsDye = false, tintsSkin = false, isOverlay = false;
    struct Texture {
        u32  file = 0;
        HandlePtr<HGrTexture> texture;
        bool isPending = false;                   // not opened yet, or replaced because its file is missing
    } textures[4];                                // armor, dye mask, skin, skin mask
    std::optional<ColorTransform> dye, skin;

    // Selects a component, but doesn't open its textures, which is slow. Returns false if LoadTextures still has to
    // open some.
    bool Set(u32 compositeId, u32 sex);
    // Returns false if textures are still pending, and adds their files to `missing`.
    bool LoadTextures(u32 resolution, MissingFiles& missing);
    bool HasAllTextures() const;                  // including replacements for missing files
    void Paint(HModel model, const CompositeTextureArea& area) const;
};

class CICompositePlayer final : public CIComposite {
public:
    CICompositePlayer(u32 createFlags, u32 resolution, u32 appearance, const Vec3& position);

    bool SetAppearance(u32 appearance);
    void SetItem(u32 compositeId, u32 color, u32 itemFlags, u32 dye);
    void ClearItems();
    void SetVisibility(u32 showBase, u32 hideBase, u32 showItems, u32 hideItems);
    void SetEmblem(const CompositeEmblemDesign* design, u32 teamColor);
    void ClearEmblem();
    void GetData(CompositePlayerData& out) const;
    f32  GetScale() const { return m_scale; }
    u32  GetSex() const { return m_sex; }

    u32  GetItemClassFlags(u32 slot) const override;
    void ApplySlot(u32 slot) override;
    void RefreshSlot(u32 slot) override;
    void RemoveItem(u32 slot) override;
    void Update() override;
    bool AcceptLinkedModel(HModel linked) const override;
    u32  GetProfession() const override { return m_profession; }
    bool IsAssembled() const override { return true; }

private:
    void ChooseAssets();
    void BuildBase();
    void SetFace(u32 appearance);
    void SetHair(u32 appearance);
    void SetBaseComponent(u32 part, u32 compositeId);
    u32 FindWornPart(u32 compositeId) const;
    ColorTransform GetHairColor(u32 appearance) const;
    ColorTransform GetSkinColor(u32 appearance) const;
    void MarkTexturesDirty(u32 parts);
    void MarkGeometryDirty(u32 parts);            // also marks the textures, which have to be painted again
    u32 GetPartsHiddenByCostumes() const;
    void UpdateScale(u32 appearance);
    bool LoadComponents();
    void LoadPendingTextures();
    void MarkChangedParts();
    bool HasAllTextures(u32 part) const;          // including replacements for missing files
    bool IsBaseShown(u32 part) const;
    bool IsWornShown(u32 part) const;
    void PaintParts();
    void AddPartFile(u32 file, bool isAvailable, std::vector<u32>& files);
    std::vector<u32> ListPartFiles();
    void RebuildModel();
    bool HasEmblemFiles(const CompositeEmblemDesign* design);
    bool DrawEmblem();                            // false if a file of it is missing
    void ShowEmblem(u32 compositeId);

    const u32 m_createFlags, m_resolution;
    u32 m_appearance;
    u32 m_profession, m_race, m_sex;              // from the appearance, or substitutes if components are missing
    f32 m_scale = 1;

    CompositeComponent m_base[COMPOSITE_PARTS], m_worn[COMPOSITE_PARTS];
    struct Emblem {
        std::optional<CompositeEmblemDesign> design;
        u32 teamColor;
    };
    std::optional<Emblem> m_pendingEmblem;
    u32 m_fileClassFlags[2 * COMPOSITE_PARTS] = {};             // of each part file of the model
    u8  m_wornFileIndices[COMPOSITE_PARTS];       // the part file of each worn component; 255: none
    std::vector<u32> m_missingPartFiles;          // those that the archive doesn't have yet
    // These masks have a bit for each part of the body.
    u32 m_geometryDirty = 0xFF, m_textureDirty = 0xFF, m_pendingTextures = 0, m_visibleBase = 0xFF,
        m_visibleWorn = 0xFF;
    u32 m_hiddenByCostumes = 0;                   // takes precedence over the two above
};

// Creates the model of a composite character, with empty textures that components are painted on.
HandlePtr<HModel> CompositeCreatePlayerModel(u32 skeletonFile, u32 resolution, const Vec3& position, u32 modelFlags);
u32 CompositeFindSkeleton(u32 type, u32 race, u32 profession, u32 sex);       // file number, or 0
