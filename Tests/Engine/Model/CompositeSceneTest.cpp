/*
 * Draws composite characters from a generated archive and compares pictures to check their
 * appearance, armour, dyes, capes and loading. The fixture makes the archive the default one,
 * starts the composite system and adds a light. Tests create a character, change its items and
 * call Show, which runs the loading steps for many frames and captures the last one. The result is
 * in `pixels`, which every Show overwrites, so a picture needed later must be copied. DelayedFile
 * holds files back to test what is drawn before they arrive.
 */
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

// Has no alpha because At returns colours without it. Show adds the opaque alpha when it clears
// the frame.
constexpr u32 BACKGROUND = 0x607080;
constexpr u32 COMPOSITE_DATA = 13290, EFFECTS = 206255, HIT_EFFECT = 8;

// Packs the fields into bits: sex at 0, skin colour at 5, hair colour at 10, face at 15,
// profession at 20 and hair at 24. The parameters are in another order than the bits. Values
// aren't masked, so one that is too large would spill into the next field; a skin colour of 32
// would read as hair colour 1. MakeAppearance(1, 0, 1, 1, 1) is 0x1100421.
constexpr u32 MakeAppearance(u32 sex, u32 face, u32 hair, u32 skinColor, u32 hairColor, u32 profession = 1) {
    return sex | face << 15 | hair << 24 | skinColor << 5 | hairColor << 10 | profession << 20;
}
constexpr u32 DEFAULT_APPEARANCE = MakeAppearance(0, 0, 0, 0, 0);

class CompositeScene : public GrScene {
protected:
    void SetUp() override {
        GrScene::SetUp();
        std::vector<ContentFile> files;
        ContentAddCharacters(files);
        ContentAddSocialArt(files);
        files.push_back({{EFFECTS}, EffectsWrite({{HIT_EFFECT, 0x200808}})});
        const std::u16string path = folder.Path(u"Characters.dat");
        ASSERT_TRUE(ContentWriteArchive(path.c_str(), files, nullptr));
        archive.reset(FileOpenArchive(path.c_str(), ExeFileLoad | ExeFileWrite));
        // CompositeInitialize gets just a file id, so the archive that holds this file must be the
        // default before the call.
        FileSetDefaultArchive(archive.get());
        CompositeInitialize(COMPOSITE_DATA);
        sun.reset(GrLightCreate(GR_LIGHT_DIRECTIONAL, 0xFFFFFFFF, 1));
        GrLightSetAmbient(sun.get(), 0xFF707078, 1);
        GrLightSetDirection(sun.get(), Vec3Normalize({0.4f, -0.8f, 0.6f}), false);
        GrLightEnable(sun.get());
    }
    // The characters and models of a test are its local variables and are gone by now. The water
    // and the light belong to the fixture and are released here, before the caches are flushed.
    void TearDown() override {
        water.reset();
        sun.reset();
        CompositeShutdown();
        ModelFlushCaches();
    }

    // Draws frames until all textures are loaded and painted.
    void Show(const std::vector<HModel>& models, const std::string& name, const Vec3& eye = {0, 150, -45},
              const Vec3& target = {0, 0, -37}) {
        LookAt(eye, target);
        ModelViewChanged(eye, Vec3Normalize(target - eye));
        // A frame may start work that only a later frame can use: files lead to models, and those
        // to textures that must be painted. WaitForThreads at the end lets background work finish,
        // so the next frame can pick up its results. Together the frames advance the animation by
        // 60 * 0.05 = 3 seconds. Tests that compare two pictures thus rely on a pose that doesn't
        // change with time.
        for (u32 i = 0; i < 60; ++i) {
            ModelFinishLoading();
            CompositePollPending();
            ModelAdvanceTime(0.05f);
            std::vector<HGrModel> list;
            for (HModel model : models)
                ModelRender(model, &list, 0, 0);
            // The water joins the same list as the characters, so it is sorted and drawn together
            // with them.
            if (water)
                list.push_back(water.get());
            Begin(0xFF000000 | BACKGROUND);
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

TEST_F(CompositeScene, CharactersHaveRequestedAppearance) {
    const u32 appearances[] = {MakeAppearance(0, 0, 0, 0, 0), MakeAppearance(1, 0, 1, 1, 1),
                               MakeAppearance(0, 1, 1, 2, 2), MakeAppearance(1, 1, 0, 3, 3)};
    std::vector<HandlePtr<HComposite>> characters;
    // The create function returns the model separately, and the caller must release it too.
    // Declared after `characters`, these handles are destroyed first, so each model goes before
    // its composite.
    std::vector<HandlePtr<HModel>> owned;
    std::vector<HModel> models;
    for (u32 i = 0; i < std::size(appearances); ++i) {
        HModel model;
        f32 scale;
        characters.emplace_back(
            CompositePlayerCreate(0, COMPOSITE_FULL, appearances[i], {f32(i) * 36 - 54, 0, 0}, &model, &scale));
        // Odd indices have sex 1 and the smaller scale.
        EXPECT_NEAR(scale, i % 2 ? 0.995f : 1.055f, 0.001f) << i;
        owned.emplace_back(model);
        models.push_back(model);
    }
    // All files are in the archive, so a single poll must be enough to load the model.
    CompositePollPending();
    EXPECT_TRUE(ModelIsLoaded(models[0])) << "in the first frame";
    Show(models, "Appearances");
    std::set<u32> skins;
    for (f32 x : {-0.65f, -0.21f, 0.22f, 0.67f})  // their cheeks
        skins.insert(At(x, 0.36f));
    EXPECT_EQ(skins.size(), 4u);
    // A sample that misses its face would return the background and could pass as a fourth skin
    // colour.
    EXPECT_FALSE(skins.contains(BACKGROUND));
    Show(models, "Faces", {0, 34, -62}, {-18, 0, -62});
}

TEST_F(CompositeScene, ArmorIsShownUntilItIsRemoved) {
    constexpr u32 noColor = 57400;
    HModel model;
    const HandlePtr<HComposite> character(
        CompositePlayerCreate(0, COMPOSITE_HALF, DEFAULT_APPEARANCE, {0, 0, 0}, &model, nullptr));
    const HandlePtr<HModel> owned(model);
    Show({model}, "Plain");
    const std::vector<u32> plain = pixels;
    // The character has profession 1, the default of MakeAppearance, so this armour fits.
    for (CharacterPart part : {CharacterPart::Torso, CharacterPart::Arms, CharacterPart::Legs, CharacterPart::Feet})
        CompositePlayerSetItem(character.get(), CharacterGetArmor(1, part), noColor, 0);
    Show({model}, "Armor");
    EXPECT_NE(pixels, plain);
    const std::vector<u32> armorPixels = pixels;

    // Armour of another profession and unknown components are ignored.
    CompositePlayerSetItem(character.get(), CharacterGetArmor(2, CharacterPart::Torso), noColor, 0);
    CompositePlayerSetItem(character.get(), 60'000, noColor, 0);
    Show({model}, "Armor");
    EXPECT_EQ(pixels, armorPixels);
    // The dye must change the picture, and noColor must then bring back the undyed armour exactly.
    for (u32 color : {0x1234u, noColor}) {
        CompositePlayerSetItem(character.get(), CharacterGetArmor(1, CharacterPart::Torso), color, 0);
        Show({model}, "Dyed");
        EXPECT_EQ(pixels == armorPixels, color == noColor);
    }
    // Reset takes off all items at once, so not a trace of the armour or its dye may remain in the
    // picture.
    CompositePlayerReset(character.get());
    Show({model}, "Undressed");
    EXPECT_EQ(pixels, plain);

    f32 scale;
    // A change of sex is refused, while a new skin colour on the same body is accepted and
    // repaints the character.
    EXPECT_FALSE(CompositePlayerSetAppearance(character.get(), MakeAppearance(1, 0, 0, 0, 0), &scale))
        << "the skeleton can't change";
    EXPECT_TRUE(CompositePlayerSetAppearance(character.get(), MakeAppearance(0, 0, 0, 3, 0), &scale));
    Show({model}, "Other-Skin");
    EXPECT_NE(pixels, plain);
}

// Hit effects must not make the transparent part of the cape visible, and neither must water behind it.
TEST_F(CompositeScene, TransparentPartsOfCapesAreInvisible) {
    ModelEffectsLoadDefault(EFFECTS, nullptr);
    HModel model;
    const HandlePtr<HComposite> character(
        CompositePlayerCreate(0, COMPOSITE_FULL, DEFAULT_APPEARANCE, {0, 0, 0}, &model, nullptr));
    const HandlePtr<HModel> owned(model);
    const CompositeEmblemDesign notched = {.background = 2};
    CompositePlayerSetEmblem(character.get(), &notched, 0);
    // The effect is added at the end of each pass, so the first picture is without it and the
    // second with it. It is still on the model when the water is drawn.
    for (const char* name : {"Cape", "Cape-Hit"}) {
        Show({model}, name, {0, -18, -25}, {0, 0, -25});
        // Proves that something is drawn in this view. Otherwise the loops below would also pass
        // on an empty picture.
        EXPECT_NE(At(0.9f, 0.9f), BACKGROUND);
        for (f32 y = -0.9f; y < 0.5f; y += 0.005f)
            for (f32 x = -0.1f; x < 0.1f; x += 0.005f)
                EXPECT_EQ(At(x, y), BACKGROUND) << name << " between the legs, at " << x << ", " << y;
        ModelAddEffect(model, HIT_EFFECT);
    }

    // Black water, which hides everything below it.
    constexpr u32 waterSortOrder = 5;
    const HandlePtr<HGrTexture> black(GrTextureCreateSolidDefault(0xFF000000));
    // Up is negative z, so the quad at -90 is above the character and below the eye at -140.
    water.reset(GrModelCreateQuad(
        {-500, -500, 500, 500}, 0, -90,
        GrPlainMaterial(black.get(), GR_BLEND_MODULATE, 0, GR_MATERIAL_TWO_SIDED, waterSortOrder).get()));
    Show({model}, "Cape-Under-Water", {0, -50, -140}, {0, 0, -25});
    // Each pixel must be opaque black. If the cape were drawn over the water, or its transparent
    // part left a hole in it, some would differ.
    EXPECT_EQ(std::ranges::count(pixels, 0xFF000000), SIZE * SIZE);
}

// Compares two professions, each without and with a dye. Their armour has trims in different colours.
TEST_F(CompositeScene, DyeColorsBootsButNotTheirTrim) {
    constexpr u32 green = 3, cloth = 1;
    constexpr f32 cameraDistance = 150, cameraHeight = 45;
    std::vector<HandlePtr<HComposite>> characters;
    std::vector<HandlePtr<HModel>> owned;
    std::vector<HModel> models;
    f32 scales[4], positionsX[4] = {-39, -13, 13, 39};
    for (u32 i = 0; i < 4; ++i) {
        // Characters 0 and 1 have profession 3, and 2 and 3 have profession 9. In each pair the
        // second one is dyed.
        const u32 profession = i < 2 ? 3 : 9;
        HModel model;
        characters.emplace_back(CompositePlayerCreate(0, COMPOSITE_FULL, MakeAppearance(1, 0, 0, 0, 0, profession),
                                                      {positionsX[i], 0, 0}, &model, &scales[i]));
        owned.emplace_back(model);
        models.push_back(model);
        for (CharacterPart part : {CharacterPart::Arms, CharacterPart::Feet})
            CompositePlayerSetItem(characters[i].get(), CharacterGetArmor(profession, part), i % 2 ? green : 0, cloth);
    }
    Show(models, "Trims", {0, cameraDistance, -cameraHeight}, {0, 0, -cameraHeight});
    // Projects a point on the unscaled body to the screen and reads the colour there for each
    // character. At the point's depth the view is tan(0.5) * (150 - y) wide to each side. The
    // camera looks towards negative y, which puts positive x on the left, hence the minus sign.
    // With a scale of 1, the boot of the first character has a half width of 0.546 * 148 = 80.9
    // and is at x = 34.3 / 80.9 = 0.42, y = -39 / 80.9 = -0.48.
    const auto getColors = [&](const Vec3& point) {
        std::vector<u32> colors;
        for (u32 i = 0; i < 4; ++i) {
            const Vec3 scaled = point * scales[i];
            const f32 halfWidth = std::tan(0.5f) * (cameraDistance - scaled.y);
            colors.push_back(At(-(positionsX[i] + scaled.x) / halfWidth, (-scaled.z - cameraHeight) / halfWidth));
        }
        return colors;
    };
    const std::vector<u32> boots = getColors({4.7f, 2, -6}), cuffs = getColors({9.3f, 2.5f, -36});
    // The dye changes the boots and makes them alike for both professions. The cuffs keep their
    // colour when dyed but differ between the professions, so their trim comes from the armour
    // itself.
    EXPECT_FALSE(Near(boots[0], boots[1]));
    EXPECT_TRUE(Near(boots[1], boots[3]));
    EXPECT_TRUE(Near(cuffs[0], cuffs[1]));
    EXPECT_TRUE(Near(cuffs[2], cuffs[3]));
    EXPECT_FALSE(Near(cuffs[0], cuffs[2]));
}

// Files of items that were removed before they arrived aren't needed any more.
TEST_F(CompositeScene, WaitsOnlyForFilesOfWornItems) {
    std::vector<u32> ids;
    const u32 shirt = CharacterGetArmor(1, CharacterPart::Torso);
    CompositeAddToManifest({&shirt, 1}, ids);
    // Makes one DelayedFile from each id. This has to happen before the character exists, or the
    // files could be read at once.
    const std::vector<DelayedFile> files(ids.begin(), ids.end());
    HModel model;
    const HandlePtr<HComposite> character(
        CompositePlayerCreate(0, COMPOSITE_FULL, DEFAULT_APPEARANCE, {0, 0, 0}, &model, nullptr));
    const HandlePtr<HModel> owned(model);
    // A file with a priority other than 0 is being waited for. Polling first lets the composite
    // system request or give up files before they are counted.
    const auto countPendingFiles = [&] {
        CompositePollPending();
        return std::ranges::count_if(ids, FileGetPriority);
    };
    // The plain character may already wait for some of these files, so the later counts are
    // compared with this one rather than with 0.
    const auto initialCount = countPendingFiles();
    CompositePlayerSetItem(character.get(), shirt, 0x1234, 0);
    EXPECT_GT(countPendingFiles(), initialCount);
    CompositePlayerReset(character.get());
    EXPECT_EQ(countPendingFiles(), initialCount);
}

// The files of the body, the armour and their textures arrive one after the other.
TEST_F(CompositeScene, CharactersAreUpdatedWhenFilesArrive) {
    std::vector<u32> ids;
    const u32 shirt = CharacterGetArmor(1, CharacterPart::Torso);
    CompositeAddToManifest({&shirt, 1}, ids);
    // Returns the image from before the files arrive. The final one is in `pixels`.
    const auto showDressed = [&](const std::string& name, const std::vector<DelayedFile>& files) {
        HModel model;
        const HandlePtr<HComposite> character(
            CompositePlayerCreate(0, COMPOSITE_FULL, DEFAULT_APPEARANCE, {0, 0, 0}, &model, nullptr));
        const HandlePtr<HModel> owned(model);
        CompositePlayerSetItem(character.get(), shirt, 0x1234, 0);
        Show({model}, name + "Before");
        const std::vector<u32> before = pixels;
        // Polls after each file, so the character passes through every partly loaded state in the
        // order of the list.
        for (const DelayedFile& file : files) {
            file.Arrive();
            CompositePollPending();
        }
        Show({model}, name + "After");
        return before;
    };
    // Without delayed files this gives the reference picture for all later runs.
    showDressed("Complete-", {});
    const std::vector<u32> expected = pixels;
    // Both calls are needed to forget what the first run loaded. Otherwise the second run would
    // find everything in memory and the delays would have no effect.
    CompositeShutdown();
    ModelFlushCaches();
    EXPECT_TRUE(showDressed("Delayed-", {ids.begin(), ids.end()}) != expected);
    EXPECT_TRUE(pixels == expected);

    // The textures of the shirt are missing, and so are those of half the size, which could replace them. The rest of
    // the character stays visible.
    std::vector<u32> textureFiles;
    // A field of 0 means that the shirt has no such texture. The file after a texture is its
    // version of half the size, so both ids are held back.
    for (u32 field : {COMPOSITE_ARMOR, COMPOSITE_DYE_MASK, COMPOSITE_SKIN, COMPOSITE_SKIN_MASK})
        if (const u32 file = CompositeDataFind(shirt)->fields[field])
            textureFiles.insert(textureFiles.end(), {file, file + 1});
    CompositeShutdown();
    ModelFlushCaches();
    const std::vector<u32> before = showDressed("Delayed-Textures-", {textureFiles.begin(), textureFiles.end()});
    EXPECT_TRUE(pixels == expected);
    // At reads from `pixels`, so the earlier picture is put back there to sample the face.
    pixels = before;
    EXPECT_NE(At(0, 0.4f), BACKGROUND) << "the face is visible";

    // At half the resolution, textures of the full size replace missing ones.
    CompositeShutdown();
    ModelFlushCaches();
    // Only the half-size texture is missing here; the full-size one is still in the archive.
    const DelayedFile halfSizeTexture(CompositeDataFind(shirt)->fields[COMPOSITE_ARMOR] + 1);
    HModel model;
    const HandlePtr<HComposite> other(
        CompositePlayerCreate(0, COMPOSITE_HALF, DEFAULT_APPEARANCE, {0, 0, 0}, &model, nullptr));
    const HandlePtr<HModel> ownedModel(model);
    Show({model}, "Half-Plain");
    const std::vector<u32> plain = pixels;
    CompositePlayerSetItem(other.get(), shirt, 0x1234, 0);
    Show({model}, "Half-From-Full");
    // If the character waited for the missing file instead, it would still look plain.
    EXPECT_TRUE(pixels != plain);
    halfSizeTexture.Arrive();

    // The result is the same if the files exist, but are read in the background.
    CompositeShutdown();
    ModelFlushCaches();
    // This setting is global, so it is switched off again at the end to keep it from affecting
    // other tests.
    ModelEnableAsyncLoading(true);
    HModel windowModel;
    const HandlePtr<HComposite> windowCharacter(
        CompositePlayerCreate(COMPOSITE_LOADED_ITEMS_ONLY, COMPOSITE_FULL, MakeAppearance(1, 0, 0, 0, 0), {0, 0, 0},
                              &windowModel, nullptr));
    // Even with loading in the background, this flag must make the create function return a
    // finished model. The temporary handle owns the model and releases it at the end of the
    // statement.
    EXPECT_FALSE(ModelIsLoading(HandlePtr<HModel>(windowModel).get())) << "windows need the size immediately";
    showDressed("Background-", {});
    EXPECT_TRUE(pixels == expected);
    ModelEnableAsyncLoading(false);
}
