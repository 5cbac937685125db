#pragma once
#include "Engine/Model/CpsBase.h"
#include "Engine/Model/CpsTex.h"

#include <optional>

// A character that is put together: for each of eight parts of the body a base piece, which its appearance word
// chooses, and what it wears there. All changes of a frame lead to one rebuild.

// A piece with the colours that it is shown in.
struct CompositeComponent {
    u32  id = 0;                                  // of the piece; 0: none
    u32  geometry = 0;                            // file
    bool tintsDye = false, tintsSkin = false, isOverlay = false;
    struct Texture {
        u32  file = 0;
        HandlePtr<HGrTexture> texture;
        bool isLate = false;                      // not opened yet, or a substitute for a file that is on its way
    } textures[4];                                // armor, dye mask, skin, skin mask
    std::optional<ColorTransform> dye, skin;

    // False when some of it is late: pictures take long to open, so that is left to Refresh.
    bool Set(u32 compositeId, u32 sex);
    bool Refresh(u32 resolution, MissingFiles& missing);      // these get what is still to come
    bool HasPictures() const;                     // if only substitutes
    void Paint(HModel model, const CompositePlace& place) const;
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
    bool IsPutTogether() const override { return true; }

private:
    void ChooseAssets();
    void BuildBase();
    void SetFace(u32 appearance);
    void SetHair(u32 appearance);
    void SetBase(u32 part, u32 compositeId);
    ColorTransform HairColor(u32 appearance) const;
    ColorTransform SkinColor(u32 appearance) const;
    void Mark(u32 parts, bool geometryToo = true);
    u32 HiddenByCostumes() const;
    void UpdateScale(u32 appearance);
    bool ArePartsRead();
    bool DrawEmblem();                            // false: a part of it is still on its way

    const u32 m_createFlags, m_resolution;
    u32 m_appearance;
    u32 m_profession, m_race, m_sex;              // as far as there are pieces for them
    f32 m_scale = 1;

    CompositeComponent m_base[COMPOSITE_PARTS], m_worn[COMPOSITE_PARTS];
    struct Emblem {
        std::optional<CompositeEmblemDesign> design;
        u32 team;
    };
    std::optional<Emblem> m_lateEmblem;
    u32 m_partFlags[2 * COMPOSITE_PARTS] = {};    // class flags of the files that the model is made of
    u8  m_fileOf[COMPOSITE_PARTS];                // which of them is the worn piece; 255 none
    std::vector<u32> m_lateFiles;                 // that the archive doesn't have yet
    // A bit for each part
    u32 m_geometryDirty = 0xFF, m_textureDirty = 0xFF, m_pending = 0, m_showsBase = 0xFF, m_showsWorn = 0xFF;
    u32 m_hidden = 0;                             // by costumes, whatever is to be shown
};

// The model of a composite character; null textures become empty ones to be painted on.
HandlePtr<HModel> CompositeCreatePlayerModel(u32 skeletonFile, u32 resolution, const Vec3& position, u32 modelFlags);
u32 CompositeFindSkeleton(u32 type, u32 race, u32 profession, u32 sex);       // file; 0: none
