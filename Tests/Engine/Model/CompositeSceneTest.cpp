#include "Base/rtl/File.h"
#include "Engine/Graphics/GrPlain.h"
#include "Engine/Model/CpsApi.h"
#include "Engine/Model/CpsData.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Model/MdlEffects.h"
#include "Engine/Model/MdlSeq.h"
#include "Game/Client/CharData.h"
#include "Practice/ArtSocial.h"
#include "Practice/ContentArchive.h"
#include "Practice/EffectsFile.h"
#include "Practice/CharacterFiles.h"
#include "Tests/Base/rtl/DelayedFile.h"
#include "Tests/Engine/Graphics/GrScene.h"
#include "Tests/Host/TestFolder.h"
#include "Tests/WaitForThreads.h"

#include <set>

namespace {

constexpr u32 COMPOSITE_DATA = 13290, EFFECTS = 206255, EFFECT_HIT = 8;

u32 Look(u32 sex, u32 face, u32 hair, u32 skinColor, u32 hairColor) {
    return sex | face << 15 | hair << 24 | skinColor << 5 | hairColor << 10 | 1 << 20;
}

class CompositeScene : public GrScene {
protected:
    void SetUp() override {
        GrScene::SetUp();
        std::vector<ContentFile> files;
        ContentAddCharacters(files);
        ContentAddSocialArt(files);
        files.push_back({{EFFECTS}, EffectsWrite({{EFFECT_HIT, 0x200808}})});
        const std::u16string path = folder.Path(u"Figures.dat");
        ASSERT_TRUE(ContentWriteArchive(path.c_str(), files, nullptr));
        archive.reset(FileOpenArchive(path.c_str(), ExeFileLoad | ExeFileWrite));
        FileSetDefaultArchive(archive.get());
        CompositeInitialize(COMPOSITE_DATA);
        sun.reset(GrLightCreate(GR_LIGHT_DIRECTIONAL, 0xFFFFFFFF, 1));
        GrLightSetAmbient(sun.get(), 0xFF707078, 1);
        GrLightSetDirection(sun.get(), Vec3Normalize({0.4f, -0.8f, 0.6f}), false);
        GrLightEnable(sun.get());
    }
    void TearDown() override {
        water.reset();
        sun.reset();
        CompositeShutdown();
        ModelFlushCaches();
    }

    // Frames until all textures are painted
    void Show(const std::vector<HModel>& models, const std::string& name, const Vec3& eye = {0, 150, -45},
              const Vec3& target = {0, 0, -37}) {
        LookAt(eye, target);
        ModelViewChanged(eye, Vec3Normalize(target - eye));
        for (u32 i = 0; i < 60; ++i) {
            ModelFinishLoading();
            CompositePollPending();
            ModelAdvanceTime(0.05f);
            std::vector<HGrModel> list;
            for (HModel model : models)
                ModelRender(model, &list, 0, 0);
            if (water)
                list.push_back(water.get());
            Begin(0xFF607080);
            GrModelsCaptureView(u32(list.size()), list.data());
            GrDevRenderModels(nullptr, u32(list.size()), list.data(), 0);
            WaitForThreads();
        }
        Capture("Composite-" + name);
    }

    TestFolder folder;
    HandlePtr<HArchive> archive;
    HandlePtr<HGrLight> sun;
    HandlePtr<HGrModel> water;
};

}  // namespace

TEST_F(CompositeScene, CharactersHaveTheLooksOfTheirWord) {
    const u32 words[] = {Look(0, 0, 0, 0, 0), Look(1, 0, 1, 1, 1), Look(0, 1, 1, 2, 2), Look(1, 1, 0, 3, 3)};
    std::vector<HandlePtr<HComposite>> characters;
    std::vector<HandlePtr<HModel>> owned;
    std::vector<HModel> models;
    for (u32 i = 0; i < std::size(words); ++i) {
        HModel model;
        f32 scale;
        characters.emplace_back(
            CompositePlayerCreate(0, COMPOSITE_FULL, words[i], {f32(i) * 36 - 54, 0, 0}, &model, &scale));
        EXPECT_NEAR(scale, i % 2 ? 0.995f : 1.055f, 0.001f) << i;
        owned.emplace_back(model);
        models.push_back(model);
    }
    CompositePollPending();
    EXPECT_TRUE(ModelIsLoaded(models[0])) << "there in its first frame";
    Show(models, "Looks");
    std::set<u32> skins;
    for (f32 x : {-0.65f, -0.21f, 0.22f, 0.67f})  // their cheeks
        skins.insert(At(x, 0.36f));
    EXPECT_EQ(skins.size(), 4u);
    EXPECT_FALSE(skins.contains(0x607080));
    Show(models, "Faces", {0, 34, -62}, {-18, 0, -62});
}

TEST_F(CompositeScene, ClothesCoverTheBodyUntilTheyAreTakenOff) {
    constexpr u32 noColor = 57400;
    HModel model;
    const HandlePtr<HComposite> character(
        CompositePlayerCreate(0, COMPOSITE_HALF, Look(0, 0, 0, 0, 0), {0, 0, 0}, &model, nullptr));
    const HandlePtr<HModel> owned(model);
    Show({model}, "Plain");
    const std::vector<u32> plain = pixels;
    for (CharacterPart part : {CharacterPart::Torso, CharacterPart::Arms, CharacterPart::Legs, CharacterPart::Feet})
        CompositePlayerSetItem(character.get(), CharacterGetArmor(1, part), noColor, 0);
    Show({model}, "Armor");
    EXPECT_NE(pixels, plain);
    CompositePlayerSetItem(character.get(), CharacterGetArmor(2, CharacterPart::Torso), noColor, 0);
    CompositePlayerSetItem(character.get(), 60'000, noColor, 0);              // not for it, and no piece at all
    const std::vector<u32> armed = pixels;
    Show({model}, "Armor");
    EXPECT_EQ(pixels, armed);
    for (u32 color : {0x1234u, noColor}) {
        CompositePlayerSetItem(character.get(), CharacterGetArmor(1, CharacterPart::Torso), color, 0);
        Show({model}, "Dyed");
        EXPECT_EQ(pixels == armed, color == noColor);
    }
    CompositePlayerReset(character.get());
    Show({model}, "Undressed");
    EXPECT_EQ(pixels, plain);

    f32 scale;
    EXPECT_FALSE(CompositePlayerSetAppearance(character.get(), Look(1, 0, 0, 0, 0), &scale)) << "another skeleton";
    EXPECT_TRUE(CompositePlayerSetAppearance(character.get(), Look(0, 0, 0, 3, 0), &scale));
    Show({model}, "Other-Skin");
    EXPECT_NE(pixels, plain);
}

// Also when its wearer lights up, and under water
TEST_F(CompositeScene, ACapeIsOnlyWhereItsPictureIs) {
    constexpr u32 background = 0x607080;
    ModelEffectsLoadDefault(EFFECTS, nullptr);
    HModel model;
    const HandlePtr<HComposite> character(
        CompositePlayerCreate(0, COMPOSITE_FULL, Look(0, 0, 0, 0, 0), {0, 0, 0}, &model, nullptr));
    const HandlePtr<HModel> owned(model);
    const CompositeEmblemDesign notched = {.background = 2};
    CompositePlayerSetEmblem(character.get(), &notched, 0);
    for (const char* name : {"Cape", "Cape-Hit"}) {
        Show({model}, name, {0, -18, -25}, {0, 0, -25});
        EXPECT_NE(At(0.9f, 0.9f), background);
        for (f32 y = -0.9f; y < 0.5f; y += 0.005f)
            for (f32 x = -0.1f; x < 0.1f; x += 0.005f)
                EXPECT_EQ(At(x, y), background) << name << " between the legs, at " << x << ", " << y;
        ModelAddEffect(model, EFFECT_HIT);
    }

    // Water that swallows all light
    constexpr u32 orderOfWater = 5;
    const HandlePtr<HGrTexture> black(GrTextureCreateSolidDefault(0xFF000000));
    water.reset(GrModelCreateQuad(
        {-500, -500, 500, 500}, 0, -90,
        GrPlainMaterial(black.get(), GR_BLEND_MODULATE, 0, GR_MATERIAL_TWO_SIDED, orderOfWater).get()));
    Show({model}, "Cape-Sunk", {0, -50, -140}, {0, 0, -25});
    EXPECT_EQ(std::ranges::count(pixels, 0xFF000000), SIZE * SIZE);
}

// Two professions with trims of their own, each as its clothes are and dyed
TEST_F(CompositeScene, DyesColourBootsLikeTheRestAndNoTrim) {
    constexpr u32 green = 3, cloth = 1;
    constexpr f32 distance = 150, height = 45;
    std::vector<HandlePtr<HComposite>> characters;
    std::vector<HandlePtr<HModel>> owned;
    std::vector<HModel> models;
    f32 scales[4], sides[4] = {-39, -13, 13, 39};
    for (u32 i = 0; i < 4; ++i) {
        const u32 profession = i < 2 ? 3 : 9;
        HModel model;
        characters.emplace_back(CompositePlayerCreate(0, COMPOSITE_FULL, Look(1, 0, 0, 0, 0) + ((profession - 1) << 20),
                                                      {sides[i], 0, 0}, &model, &scales[i]));
        owned.emplace_back(model);
        models.push_back(model);
        for (CharacterPart part : {CharacterPart::Arms, CharacterPart::Feet})
            CompositePlayerSetItem(characters[i].get(), CharacterGetArmor(profession, part), i % 2 ? green : 0, cloth);
    }
    Show(models, "Trims", {0, distance, -height}, {0, 0, -height});
    const auto colorsAt = [&](const Vec3& place) {
        std::vector<u32> colors;
        for (u32 i = 0; i < 4; ++i) {
            const Vec3 at = place * scales[i];
            const f32 half = std::tan(0.5f) * (distance - at.y);
            colors.push_back(At(-(sides[i] + at.x) / half, (-at.z - height) / half));
        }
        return colors;
    };
    const std::vector<u32> boots = colorsAt({4.7f, 2, -6}), cuffs = colorsAt({9.3f, 2.5f, -36});
    EXPECT_FALSE(Near(boots[0], boots[1]));
    EXPECT_TRUE(Near(boots[1], boots[3]));
    EXPECT_TRUE(Near(cuffs[0], cuffs[1]));
    EXPECT_TRUE(Near(cuffs[2], cuffs[3]));
    EXPECT_FALSE(Near(cuffs[0], cuffs[2]));
}

// What is taken off before it comes holds up nothing.
TEST_F(CompositeScene, OnlyWhatIsWornIsWaitedFor) {
    std::vector<u32> ids;
    const u32 shirt = CharacterGetArmor(1, CharacterPart::Torso);
    CompositeAddToManifest({&shirt, 1}, ids);
    const std::vector<DelayedFile> files(ids.begin(), ids.end());
    HModel model;
    const HandlePtr<HComposite> character(
        CompositePlayerCreate(0, COMPOSITE_FULL, Look(0, 0, 0, 0, 0), {0, 0, 0}, &model, nullptr));
    const HandlePtr<HModel> owned(model);
    const auto waits = [&] {
        CompositePollPending();
        return std::ranges::count_if(ids, FileGetPriority);
    };
    const auto bare = waits();
    CompositePlayerSetItem(character.get(), shirt, 0x1234, 0);
    EXPECT_GT(waits(), bare);
    CompositePlayerReset(character.get());
    EXPECT_EQ(waits(), bare);
}

// A body, clothes and their pictures that come one after the other
TEST_F(CompositeScene, FilesMayComeAfterTheCharacter) {
    std::vector<u32> ids;
    const u32 shirt = CharacterGetArmor(1, CharacterPart::Torso);
    CompositeAddToManifest({&shirt, 1}, ids);
    const auto dress = [&](const std::string& name, const std::vector<DelayedFile>& files) {
        HModel model;
        const HandlePtr<HComposite> character(
            CompositePlayerCreate(0, COMPOSITE_FULL, Look(0, 0, 0, 0, 0), {0, 0, 0}, &model, nullptr));
        const HandlePtr<HModel> owned(model);
        CompositePlayerSetItem(character.get(), shirt, 0x1234, 0);
        Show({model}, name + "Before");
        const std::vector<u32> before = pixels;
        for (const DelayedFile& file : files) {
            file.Arrive();
            CompositePollPending();
        }
        Show({model}, name + "After");
        return before;
    };
    dress("OnTime-", {});
    const std::vector<u32> whole = pixels;
    CompositeShutdown();
    ModelFlushCaches();
    EXPECT_TRUE(dress("Late-", {ids.begin(), ids.end()}) != whole);
    EXPECT_TRUE(pixels == whole);

    // Neither its pictures nor those of half the size, which would do meanwhile: the others go on being seen.
    std::vector<u32> pictures;
    for (u32 field : {COMPOSITE_ARMOR, COMPOSITE_DYE_MASK, COMPOSITE_SKIN, COMPOSITE_SKIN_MASK})
        if (const u32 file = CompositeDataFind(shirt)->fields[field])
            pictures.insert(pictures.end(), {file, file + 1});
    CompositeShutdown();
    ModelFlushCaches();
    const std::vector<u32> before = dress("Late-Pictures-", {pictures.begin(), pictures.end()});
    EXPECT_TRUE(pixels == whole);
    pixels = before;
    EXPECT_NE(At(0, 0.4f), 0x607080u) << "a face";

    // At half the resolution the large ones do.
    CompositeShutdown();
    ModelFlushCaches();
    const DelayedFile small(CompositeDataFind(shirt)->fields[COMPOSITE_ARMOR] + 1);
    HModel model;
    const HandlePtr<HComposite> other(
        CompositePlayerCreate(0, COMPOSITE_HALF, Look(0, 0, 0, 0, 0), {0, 0, 0}, &model, nullptr));
    const HandlePtr<HModel> seen(model);
    Show({model}, "Half-Plain");
    const std::vector<u32> plain = pixels;
    CompositePlayerSetItem(other.get(), shirt, 0x1234, 0);
    Show({model}, "Half-From-Full");
    EXPECT_TRUE(pixels != plain);
    small.Arrive();

    // The same when they are there, and are read on the side
    CompositeShutdown();
    ModelFlushCaches();
    ModelEnableAsyncLoading(true);
    HModel doll;
    const HandlePtr<HComposite> own(CompositePlayerCreate(COMPOSITE_LOADED_ITEMS_ONLY, COMPOSITE_FULL,
                                                          Look(1, 0, 0, 0, 0), {0, 0, 0}, &doll, nullptr));
    EXPECT_FALSE(ModelIsLoading(HandlePtr<HModel>(doll).get())) << "a window asks for its size at once";
    dress("Ahead-", {});
    EXPECT_TRUE(pixels == whole);
    ModelEnableAsyncLoading(false);
}
